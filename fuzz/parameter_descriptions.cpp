// An effect describes its parameters, and their defaults stand for any stored values. The input is
// changes to the atoms of a good description, so that the container itself stays whole:
//
//   which of its parameters stay (1), then: atom (1), size (1), bytes for its data; size 255
//   removes it

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "controller/atom_dialogs/items.h"
#include "resource_compiler.h"
#include "support/atom_descriptions.h"
#include "used_movies.h"

using namespace lumenfold;

// Changes the atoms of a sound effect description and takes the result through a whole dialog:
// defaults are filled in, items built, a page shown, image wells drawn and values read back. The
// dialog is made once, from resources compiled into a temporary file, and serves every run. Each
// run lends it a state of its own through a field of the dialog, and takes it back at the end.
static ToolboxDialog* start() {
  startAsMovieClient();
  resource_compiler::ResourceCompiler compiler;
  compiler.compile("fuzz", atomDialogResources);
  const auto bytes = resource_compiler::appendFork({}, compiler.finish());
  static const std::string path =
      std::filesystem::temp_directory_path() / ("atom_dialog_" + std::to_string(getpid()));
  std::ofstream(path, std::ios::binary) << charactersOf(bytes);
  // Registered after the static path was constructed, so it runs before the path is destroyed.
  std::atexit([] { std::remove(path.c_str()); });
  OpenResourceFileByName(CountedString("C:" + path));
  ToolboxDialog* const dialog = DialogCreateFromResource(500, nullptr, inFront);
  if (!dialog) std::abort();
  DialogItemRef(dialog, 2).setBounds({42, 172, 90, 628});  // so low that there are pages
  return dialog;
}

// Lists atoms level by level, while the vector grows under the loop; hence indices, not iterators.
// The root is always there, so the list is never empty and can serve as a divisor.
static std::vector<AtomReference> atomsOf(AtomContainer container) {
  std::vector<AtomReference> atoms = {rootAtom};
  for (std::size_t parent = 0; parent < atoms.size(); ++parent)
    for (AtomReference child = 0; AtomGetNextChild(container, atoms[parent], child, &child), child;)
      atoms.push_back(child);
  return atoms;
}

/// Small, because items take long to make: the parameters of two ids that follow each other.
static AtomContainer partOfEveryKind(std::uint8_t choice) {
  static std::unique_ptr<ParameterDescription> parts[ripple::mirrored];
  // Ids begin at 1, so a choice that gives 0 keeps only id 1; others keep first and first + 1.
  const AtomId first = choice % ripple::mirrored;
  auto& part = parts[first];
  if (part) return *part;
  describeEveryKind(*(part = std::make_unique<ParameterDescription>()));
  for (AtomId id = 1; id <= ripple::mirrored; ++id) {
    if (id == first || id == first + 1) continue;
    for (const FourCharacterCode type :
         {"type"_4cc, "ditl"_4cc, "data"_4cc, "rang"_4cc, "dflt"_4cc})
      if (const AtomReference atom = childAtom(*part, rootAtom, type, id)) AtomRemove(*part, atom);
  }
  return *part;
}

// The atoms are listed anew for each change, since a removal makes the earlier list stale. With
// ten atoms, the bytes 12 and 70 choose atom 2 and take 70 % 64 = 6 bytes, or what is left; a size
// of 64 empties the atom.
static void change(AtomContainer description, BigEndianReader in) {
  while (in.remaining() >= 2) {
    const std::vector<AtomReference> atoms = atomsOf(description);
    const AtomReference atom = atoms[in.u8() % atoms.size()];
    const std::uint8_t size = in.u8();
    if (size == 255) {
      AtomRemove(description, atom);
      continue;
    }
    const auto bytes = in.take(std::min<std::size_t>(size % 64, in.remaining()));
    AtomSetData(description, atom, static_cast<std::int32_t>(bytes.size()), bytes.data());
  }
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static ToolboxDialog* const dialog = start();
  BigEndianReader in(data, std::min<std::size_t>(size, 256));
  OwnedHandle description;
  // The part is kept for later runs, so only a copy may be changed.
  AtomContainerCopySubtree(partOfEveryKind(in.u8()), rootAtom, description.place());
  change(description, in);

  OwnedHandle values;
  AtomContainerNew(values.place());
  AtomDialogFillDefaults(description, values);
  AtomDialogState state{.values = values, .paneItem = 2};
  dialog->unused = toWord(&state);
  if (AtomDialogBuild(dialog, description, state) == noError) {
    AtomDialogShowPage(dialog, state, 1);
    SetCurrentPort(dialog);
    for (std::int16_t item = 1; item <= state.builtItemCount; ++item) {
      const auto control = controlAtItem(state, item);
      if (control && control->parameter.kind == parameterKind::imageWell)
        AtomDialogDrawImageWell(dialog, item);
    }
    AtomDialogReadValues(dialog, state, values);
  }
  AtomDialogDispose(dialog, state);
  // The state is local to this run while the dialog lives on, so its address must not stay behind.
  // This and the disposal also follow a failed build.
  dialog->unused = 0;
  return 0;
}
