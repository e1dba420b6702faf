// What the library remembers between runs: preferences and access keys; and its table of file
// types.
#pragma once

#include <lumenfold/atom_containers.h>

namespace lumenfold {

// Preferences are one atom container. Each owner has an item in it: a child of the root with id 1.
// All users of an installed library share its file. Who may not write it gets accessRefusedError.

/// Lends the container until WritePreferences gives it back. Loans nest.
inline constexpr Operation<2, 627, ErrorCode(AtomContainer* out)> ReadPreferences;
inline constexpr Operation<2, 628, ErrorCode(AtomContainer, bool writeFile)> WritePreferences;
/// A container of the caller's whose root has a copy of the item, or nothing.
inline constexpr Operation<2, 724, ErrorCode(FourCharacterCode item, AtomContainer* out)>
    PreferencesGetItem;
/// Takes the item from a container of the same form, and writes the file.
inline constexpr Operation<2, 725, ErrorCode(FourCharacterCode item, AtomContainer)>
    PreferencesSetItem;

// Access keys are byte strings that the library keeps for its client, grouped by a type. Keys and
// types are compared without regard to case.

/// The key goes into the preferences, whose file only its owner can read then.
inline constexpr std::uint32_t permanentAccessKey = 1;

/// A container of the caller's with an 'acky' atom for each key, the permanent ones last.
inline constexpr Operation<
    2, 691, ErrorCode(ConstCountedText type, std::uint32_t flags, AtomContainer* out)>
    AccessKeysGet;
using AccessKeyChange = ErrorCode(ConstCountedText type, std::uint32_t flags, Handle key);
inline constexpr Operation<2, 692, AccessKeyChange> AccessKeyAdd;
inline constexpr Operation<2, 693, AccessKeyChange> AccessKeyRemove;

/// Type and creator (either may be null) of the files with an extension, which is filled up with
/// zeros: "mov\0"_4cc. userDataNotFoundError when it is not listed.
inline constexpr Operation<2, 726,
                           ErrorCode(FourCharacterCode extension, FourCharacterCode* type,
                                     FourCharacterCode* creator)>
    GetFileTypeListResource;

}  // namespace lumenfold
