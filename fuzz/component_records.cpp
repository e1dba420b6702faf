// Components of a resource file that somebody else wrote: the input is cut into a 'thng', a 'thga',
// the entry point's name and a 'thn#'. They are registered, asked for their texts and opened.

#include <fuzzer/FuzzedDataProvider.h>
#include <lumenfold/lumenfold.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "platform/system/files.h"

using namespace lumenfold;

namespace {

// Writes the input into four resources of a temporary file, registers the file's components and
// removes them again. ComponentFile makes the file with four empty resources once per process, and
// set refills them for each input. All four share this id, by which the final walk knows its own
// components from those of others.
constexpr std::int16_t ourId = 0x7A11;

class ComponentFile {
 public:
  ComponentFile() {
    // The process number keeps fuzzers that run side by side out of each other's files.
    const auto path =
        std::filesystem::temp_directory_path() / ("component_records." + std::to_string(getpid()));
    path_ = CountedString(platform::windowsPath(path.string()));
    LibraryInitialize(startWithoutSound);
    CreateResourceFileByName(path_);
    reference = OpenResourceFileByName(path_);
    for (const FourCharacterCode type : {"thng"_4cc, "thga"_4cc, "dlle"_4cc, "thn#"_4cc})
      AddResourceToCurrentFile(AllocateHandle(0), type, ourId, nullptr);
  }
  ~ComponentFile() {
    CloseResourceFile(reference);
    DeleteFileByName(path_);
  }

  static void set(FourCharacterCode type, const std::string& bytes) {
    // The resource keeps its handle, which is resized and refilled, so no input adds a second
    // resource of the type.
    const Handle handle = LoadResourceByIdInCurrentFile(type, ourId);
    ResizeHandle(handle, static_cast<std::int32_t>(bytes.size()));
    if (!bytes.empty()) std::memcpy(*handle, bytes.data(), bytes.size());
    MarkResourceChanged(handle);
  }

  ResourceFileRef reference;

 private:
  CountedString path_;
};

void use(ComponentReference component) {
  const Handle text = AllocateHandle(0);
  GetComponentDescription(component, nullptr, text, text, text);
  DestroyHandle(text);
  ResolveAliasTarget(component);
  CloseComponentInstance(OpenComponentInstance(component));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const ComponentFile file;
  FuzzedDataProvider input(data, size);
  const auto choices = input.ConsumeIntegral<std::uint8_t>();
  for (const FourCharacterCode type : {"dlle"_4cc, "thn#"_4cc, "thga"_4cc})
    file.set(type, input.ConsumeRandomLengthString());
  // Takes all that remains, so it must come after the three strings above.
  file.set("thng"_4cc, input.ConsumeRemainingBytesAsString());
  const bool alsoFromDisk = choices >= 0xF0;  // where components look when they are used: slow
  // Only 16 of the 256 values of choices lead here, 0xF0 to 0xFF.
  if (alsoFromDisk) UpdateResourceFile(file.reference);
  RegisterComponentResourceFile(file.reference, choices & 0x0F);

  const ComponentDescription all = {};
  for (ComponentReference each = FindNextMatchingComponent(0, &all); each != 0;) {
    // Fetched before the entry may be destroyed, since the search goes on from it.
    const ComponentReference next = FindNextMatchingComponent(each, &all);
    if (ResolveComponentReference(each)->resourceId == ourId) {
      if (alsoFromDisk) use(each);
      DestroyComponentEntry(each);
    }
    each = next;
  }
  return 0;
}
