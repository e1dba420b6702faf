// For the list of destination formats that a decompressor answers in its preflight. Each routine
// writes the format, unless it is 0, and then those that can be written as well in its place. The
// caller has room for them and ends the list with 0.
#pragma once

#include <lumenfold/pixel_maps.h>

#include <initializer_list>

namespace lumenfold {

/// A format outside the family stands alone.
inline void appendFormatFamily(FourCharacterCode*& cursor, FourCharacterCode format,
                               std::initializer_list<FourCharacterCode> family) {
  if (format != 0) {
    *cursor++ = format;
    if (std::find(family.begin(), family.end(), format) == family.end()) return;
  }
  cursor = std::remove_copy(family.begin(), family.end(), cursor, format);
}

inline void AppendFormatsFor32Bit(FourCharacterCode*& cursor, FourCharacterCode format) {
  appendFormatFamily(cursor, format, {pixelFormat::bgra, 32, pixelFormat::abgr, pixelFormat::rgba});
}
inline void AppendFormatsFor24Bit(FourCharacterCode*& cursor, FourCharacterCode format) {
  appendFormatFamily(cursor, format, {24, pixelFormat::bgr24});
}
inline void AppendFormatsFor16Bit(FourCharacterCode*& cursor, FourCharacterCode format) {
  appendFormatFamily(cursor, format, {pixelFormat::little555, pixelFormat::little565, 16});
}
inline void AppendFormatOrDepth8(FourCharacterCode*& cursor, FourCharacterCode format) {
  *cursor++ = format != 0 ? format : 8;
}

}  // namespace lumenfold
