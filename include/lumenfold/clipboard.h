// The clipboard: data of a four-character type, as the native format of that name.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// Replaces all that was there, of whatever type. 0, clipboardError or memoryFullError.
inline constexpr Operation<
    0x21, 6, std::int32_t(std::int32_t length, FourCharacterCode type, const void* data)>
    ScrapPutData;
inline constexpr std::int32_t clipboardError = -1;

/// Answers the length, 0 when there is nothing of the type, or a memory error. The destination,
/// unless it is null, gets that length and the data. The offset is not looked at.
inline constexpr Operation<
    0x21, 4, std::int32_t(Handle destination, FourCharacterCode type, std::int32_t* offset)>
    ScrapGetData;

/// The library keeps nothing in it.
struct ScrapInfo {
  std::int32_t size;
  Handle data;
  std::int16_t count, state;
  CountedText name;
};
inline constexpr Operation<0x21, 1, ScrapInfo*()> GetScrapInfo;
/// Empties that record, not the clipboard.
inline constexpr Operation<0x21, 5, std::int32_t()> ScrapClear;

/// Always clipboardError.
inline constexpr Operation<0x21, 2, std::int32_t()> ScrapUnload;
inline constexpr Operation<0x21, 3, std::int32_t()> ScrapLoad;

}  // namespace lumenfold
