// A user data list is a handle. Numbers in its items are big-endian.
//
//    0  its owner: a Movie, Track or Media, or null      (8)
//    8  items: size with these 8 bytes, type, data
//       zero                                             (4)
//
// The data of a text item is a run of texts: length (2), language (2), bytes.
#pragma once

#include <lumenfold/user_data.h>

#include <span>

namespace lumenfold {

inline constexpr std::size_t userDataHeaderSize = 8;

/// A list without an owner that has the stored items, up to the first one that is damaged. In the
/// older layout a pad byte follows each item of odd size.
ErrorCode newUserData(std::span<const std::uint8_t> items, bool padded, UserData* out);

/// Puts a list, which may be null, in the place of a record's own. The record's handle is the
/// owner.
void adoptUserData(Handle owner, UserData& place, UserData list);
/// The same with a copy.
ErrorCode copyUserData(UserData source, Handle owner, UserData& place);

}  // namespace lumenfold
