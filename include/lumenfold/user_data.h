// User data: typed items of free-form bytes that are saved with a movie, a track or a media. Items
// count from 1 within their type; a missing one is userDataNotFoundError. A text item holds one
// text for each language.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// These lists stay their owners'.
inline constexpr Operation<2, 62, UserData(Movie)> MovieGetUserData;
inline constexpr Operation<2, 95, UserData(Track)> TrackGetUserData;
inline constexpr Operation<2, 112, UserData(Media)> MediaGetUserData;

// Lists of the caller's. A handle holds items as they are stored: {size, type, data}, big-endian.
inline constexpr Operation<2, 303, ErrorCode(UserData* out)> UserDataNew;
inline constexpr Operation<2, 305, ErrorCode(Handle items, UserData* out)> UserDataNewFromHandle;
inline constexpr Operation<2, 306, ErrorCode(UserData, Handle items)> UserDataPutIntoHandle;
inline constexpr Operation<2, 304, ErrorCode(UserData)> UserDataDispose;

inline constexpr Operation<2, 331, std::int32_t(UserData, FourCharacterCode)> UserDataCountItems;
/// Each type once; after 0 comes the first, after the last 0.
inline constexpr Operation<2, 421, FourCharacterCode(UserData, FourCharacterCode after)>
    UserDataGetNextType;
/// With a null handle it only tells whether the item is there.
inline constexpr Operation<2, 158,
                           ErrorCode(UserData, Handle to, FourCharacterCode, std::int32_t index)>
    UserDataGetItem;
/// The size must be the data's. Here and in UserDataSetItem, index 0 is 1.
using UserDataItemCopy = ErrorCode(UserData, void* to, std::int32_t size, FourCharacterCode,
                                   std::int32_t index);
inline constexpr Operation<2, 294, UserDataItemCopy> UserDataGetItemData;
inline constexpr Operation<2, 159, ErrorCode(UserData, Handle data, FourCharacterCode)>
    UserDataAddItem;
/// Makes item 1 when it is missing.
inline constexpr Operation<2, 302,
                           ErrorCode(UserData, const void* data, std::int32_t size,
                                     FourCharacterCode, std::int32_t index)>
    UserDataSetItem;
inline constexpr Operation<2, 160, ErrorCode(UserData, FourCharacterCode, std::int32_t index)>
    UserDataRemoveItem;

using UserDataTextTransfer = ErrorCode(UserData, Handle text, FourCharacterCode, std::int32_t index,
                                       std::int16_t language);
/// Replaces the language's text, and makes item 1 when it is missing. At most 32,767 bytes.
inline constexpr Operation<2, 332, UserDataTextTransfer> UserDataAddText;
inline constexpr Operation<2, 333, UserDataTextTransfer> UserDataGetText;
inline constexpr Operation<
    2, 334, ErrorCode(UserData, FourCharacterCode, std::int32_t index, std::int16_t language)>
    UserDataRemoveText;

// Without a report to the movie error word
inline constexpr Operation<2, 523, UserDataItemCopy> UserDataCopyItemData;
inline constexpr Operation<2, 522, UserDataTextTransfer> UserDataCopyText;
/// These answer the item's address in the list's block, or null.
inline constexpr Operation<2, 313, void*(UserData, FourCharacterCode, std::int32_t index)>
    UserDataFindItem;
inline constexpr Operation<2, 314,
                           void*(UserData, FourCharacterCode, std::int32_t index,
                                 std::int16_t language, void** entry)>
    UserDataFindText;

}  // namespace lumenfold
