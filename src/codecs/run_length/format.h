// A run-length frame. Numbers are big-endian.
//
//   atoms    any number, each: 0x80 (1), size (3), type (4), contents. An 'imap' atom holds a key
//            frame of 8 bits, whose values answer hit tests.
//   header   flags (1), size (3), length of the rest (2): 0, or 8 for
//            first line (2), 0 (2), line count (2), 0 or an image map's width (2)
//   lines    a skip byte, then codes:  1 to 127    so many units follow
//                                      -2 to -128  one unit follows, for so many
//                                      0           a skip byte follows
//                                      -1          the line ends
//            A skip byte is one more than the units that stay as they are; 0 ends the line.
//   end      a skip byte of 0 where a line would begin
//
// With one bit to the pixel each code has a skip byte of its own before it: the units that stay,
// plus 0x80 where a line begins. There -1 is a code without units, and 0x80 0x00 the end.
#pragma once

#include <lumenfold/errors.h>

#include <optional>

#include "storage/byte_order.h"

namespace lumenfold::run_length {

inline constexpr std::uint8_t atomFlag = 0x80, keyFrameFlag = 0x40;
inline constexpr std::uint8_t unitsAsBeforeFlags = 0x03;  // no first frame has them, but of 24 bits
inline constexpr std::uint32_t sizeMask = 0xFFFFFF;
inline constexpr FourCharacterCode imageMapType = "imap"_4cc;
inline constexpr int sizeWordSize = 4, atomHeaderSize = 8, shortHeaderSize = 6, fullHeaderSize = 14;

inline constexpr int newSkipCode = 0, endOfLineCode = -1, longestLiteral = 127, longestRun = 128;
inline constexpr int lineStartMark = 0x80;

/// Rows as units: pixels from 16 bits on, below that groups of them.
struct RowShape {
  int depth, width;

  constexpr bool isValid() const {
    return width >= 0 && (depth == 24 || (depth > 0 && depth <= 32 && (depth & (depth - 1)) == 0));
  }
  constexpr int unitBytes() const { return depth == 1 || depth == 16 ? 2 : depth == 24 ? 3 : 4; }
  constexpr int pixelsOfUnit() const { return 8 * unitBytes() / depth; }
  constexpr int units() const { return (width + pixelsOfUnit() - 1) / pixelsOfUnit(); }
  constexpr int endMarkSize() const { return depth == 1 ? 2 : 1; }
  /// That the compressor writes.
  constexpr int longestLine() const { return units() * (unitBytes() + 1) + 4; }
};

struct FrameHeader {
  std::uint8_t flags = 0;
  std::uint32_t frameSize = 0;
  int size = 0;  // of the header
  int firstLine = 0, lineCount = 0, mapWidth = 0;
};

/// A line count of 0 becomes the image's height. The header's own size may lie beyond the bytes.
inline std::optional<FrameHeader> readFrameHeader(std::span<const std::uint8_t> bytes, int height) {
  BigEndianReader in(bytes);
  const std::uint32_t word = in.u32();
  FrameHeader header{static_cast<std::uint8_t>(word >> 24), word & sizeMask,
                     shortHeaderSize + in.u16()};
  if (header.size > shortHeaderSize) {
    header.firstLine = in.u16();
    in.skip(2);
    header.lineCount = in.u16();
    if (header.size >= fullHeaderSize) header.mapWidth = in.u16();
  }
  if (header.lineCount == 0) header.lineCount = height;
  return in.failed() ? std::nullopt : std::optional(header);
}

}  // namespace lumenfold::run_length
