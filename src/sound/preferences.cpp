// Each sound preference is a child of the preferences' root:
//
//   'sprf'
//     'spid'  type (4), zero (2), name as a counted text (256)
//     'spdt'  the data

#include "sound/preferences.h"

#include <lumenfold/memory.h>
#include <lumenfold/preferences.h>
#include <lumenfold/sound_output.h>

#include <array>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "storage/preference_loans.h"

namespace lumenfold {
namespace {

// Keeps blocks of data under a type and a name, in an atom container that is borrowed for each
// access. The two client operations check their arguments and turn handles into plain bytes, then
// use the same read and write functions as the library's own code. Both of those borrow the
// container, stop if that failed, and search it for the entry; a write then replaces the data or
// adds a group, and saves.
constexpr FourCharacterCode groupAtom = "sprf"_4cc, identityAtom = "spid"_4cc,
                            dataAtom = "spdt"_4cc;
constexpr std::size_t nameOffset = 6;
using Identity = std::array<std::uint8_t, nameOffset + sizeof(CountedString)>;

struct SoundPreferences : PreferencesLoan {
  AtomReference findData(FourCharacterCode type, std::string_view name) const {
    const std::int32_t count = AtomCountChildrenOfType(container(), rootAtom, groupAtom);
    // Atom indexes count from 1. Of several matching groups, the first that has data wins.
    for (std::int32_t index = 1; index <= count; ++index) {
      const auto group = childAtomAt(container(), rootAtom, groupAtom, index);
      const auto identity = dataOfAtom(container(), childAtom(container(), group, identityAtom));
      // The size is tested first, because the type and name are read at fixed places that a
      // shorter record wouldn't have.
      if (identity.size() != sizeof(Identity) ||
          loadBigEndian<FourCharacterCode>(identity.data()) != type ||
          textOf(&identity[nameOffset]) != name)
        continue;
      // A matching group without data counts as not found, so a write adds a new group.
      if (const auto data = childAtom(container(), group, dataAtom)) return data;
    }
    return 0;
  }

  ErrorCode insert(FourCharacterCode type, std::string_view name, const void* data,
                   std::int32_t size) {
    // Zeroed, so that the two bytes behind the type and the rest of the name field are stored as
    // zeros. The record is stored at full size whatever the name's length, as findData skips other
    // sizes.
    Identity identity = {};
    storeBigEndian(identity.data(), type);
    storeCounted(&identity[nameOffset], name);
    AtomReference group = 0;
    if (const auto error =
            AtomInsertChild(container(), rootAtom, groupAtom, 0, 0, 0, nullptr, &group))
      return error;
    if (const auto error = AtomInsertChild(container(), group, identityAtom, 0, 0, sizeof identity,
                                           identity.data(), nullptr))
      return error;
    return AtomInsertChild(container(), group, dataAtom, 0, 0, size, data, nullptr);
  }
};

ErrorCode getSoundPreference(FourCharacterCode type, ConstCountedText name, Handle handle) {
  if (!name || name[0] == 0 || !handle) return parameterError;
  std::vector<std::uint8_t> data;
  // On an error the client's handle keeps its contents.
  if (const ErrorCode error = readSoundPreference(type, textOf(name), data)) return error;
  return setHandleContents(handle, data);
}

ErrorCode setSoundPreference(FourCharacterCode type, ConstCountedText name, Handle handle) {
  if (!name || name[0] == 0 || !handle) return parameterError;
  // Locked until the write is done, since data points into the handle's block.
  const LockedHandle locked(handle);
  const auto data = bytesOf(handle);
  return writeSoundPreference(type, textOf(name), data.data(), data.size());
}

constexpr Implementation operations[] = {
    implements<GetSoundPreference, getSoundPreference>(),
    implements<SetSoundPreference, setSoundPreference>(),
};
const OperationList preferenceOperations{operations};

}  // namespace

ErrorCode readSoundPreference(FourCharacterCode type, std::string_view name,
                              std::vector<std::uint8_t>& data) {
  const SoundPreferences preferences;
  if (preferences.error()) return preferences.error();
  const AtomReference found = preferences.findData(type, name);
  // The caller's vector is left alone when nothing is found.
  if (found == 0) return resourceNotFoundError;
  data = dataOfAtom(preferences.container(), found);
  return noError;
}

ErrorCode writeSoundPreference(FourCharacterCode type, std::string_view name, const void* data,
                               std::size_t size) {
  SoundPreferences preferences;
  if (preferences.error()) return preferences.error();
  const auto length = static_cast<std::int32_t>(size);
  const AtomReference found = preferences.findData(type, name);
  // Replacing the data in place keeps the group and its identity, so repeated writes don't pile up
  // entries.
  const ErrorCode error = found ? AtomSetData(preferences.container(), found, length, data)
                                : preferences.insert(type, name, data, length);
  // The answer tells only whether the container took the data; the outcome of saving is not passed
  // on.
  if (error == noError) preferences.save();  // without the file it holds until the library stops
  return error;
}

}  // namespace lumenfold
