// JPEG (ISO/IEC 10918-1) and the ways in which Motion JPEG wraps it. All numbers are big-endian.
//
//   interchange  FF D8, segments, entropy-coded data, FF D9
//   segment      FF, marker, length (2, counts itself), body
//   motion A     one interchange image for each field, with a FieldHeader in an APP1 segment
//   motion B     FieldHeader, segments without their markers, data without stuffed zeros
//   OpenDML      one interchange image for each field; APP0 has "AVI1", 2 bytes, the field's size
//   AVR          perhaps 128 bytes that end with FF D7, then the data alone: 4:2:2, and the tables
//                are in the image description
#pragma once

#include <lumenfold/types.h>

#include <algorithm>
#include <array>
#include <optional>
#include <span>

namespace lumenfold::jpeg {

enum class Wrapping { interchange, motionA, motionB, openDml, avr };

namespace marker {
inline constexpr int temporary = 0x01, baselineFrame = 0xC0, progressiveFrame = 0xC2,
                     huffmanTables = 0xC4, firstRestart = 0xD0, lastRestart = 0xD7,
                     startOfImage = 0xD8, endOfImage = 0xD9, startOfScan = 0xDA, quantTables = 0xDB,
                     lineCount = 0xDC, restartInterval = 0xDD, app0 = 0xE0, app1 = 0xE1,
                     app14 = 0xEE, comment = 0xFE;
constexpr bool isRestart(int code) { return code >= firstRestart && code <= lastRestart; }
}  // namespace marker

/// 4 reserved bytes, the tag, then these. Offsets count from the field's start; 0 is none.
struct FieldHeader {
  static constexpr FourCharacterCode tag = "mjpg"_4cc;
  static constexpr int storedSize = 40;
  std::uint32_t size, paddedSize, nextField, quantTables, huffmanTables, frame, scan, data;
};

/// What tells red, green and blue components from luminance and colour differences: JFIF knows only
/// the latter, an APP14 segment says it, and without one the components' ids may.
struct ColorSigns {
  static constexpr int storedSize = 12;

  bool isJfif = false;
  std::optional<int> transform;  // 0 is none

  /// An APP14 segment: a name, three words, the transform.
  void read(const std::array<std::uint8_t, storedSize>& segment) {
    constexpr std::uint8_t name[] = {'A', 'd', 'o', 'b', 'e'};
    if (std::equal(std::begin(name), std::end(name), segment.begin())) transform = segment.back();
  }
  bool tellRgb(std::span<const std::uint8_t> ids) const {
    if (ids.size() != 3 || isJfif) return false;
    return transform ? *transform == 0 : ids[0] == 'R' && ids[1] == 'G' && ids[2] == 'B';
  }
};

inline constexpr std::uint8_t endOfBand = 0x00, sixteenZeros = 0xF0;  // AC symbols

/// The row-major place of each coefficient in the order of the stream.
inline constexpr auto zigZag = [] {
  std::array<std::uint8_t, 64> order{};
  std::size_t next = 0;
  for (int diagonal = 0; diagonal < 15; ++diagonal)
    for (int step = 0; step <= diagonal; ++step) {
      const int row = diagonal % 2 ? step : diagonal - step, column = diagonal - row;
      if (row < 8 && column < 8) order[next++] = static_cast<std::uint8_t>(row * 8 + column);
    }
  return order;
}();

/// How many codes each length from 1 to 16 has, and what they stand for.
struct HuffmanCodes {
  std::array<std::uint8_t, 16> counts{};
  std::array<std::uint8_t, 256> symbols{};
  friend bool operator==(const HuffmanCodes&, const HuffmanCodes&) = default;

  /// Calls `visit(code, length, symbol)`, the shortest first. False when the codes don't fit.
  template <typename Visit>
  bool forEach(Visit visit) const {
    unsigned code = 0, next = 0;
    for (int length = 1; length <= 16; ++length, code *= 2)
      for (int left = counts[length - 1]; left > 0; --left) {
        if (code >> length != 0 || next == symbols.size()) return false;
        visit(code++, length, symbols[next++]);
      }
    return true;
  }
};

/// In the order of the stream.
using Quantisers = std::array<std::uint16_t, 64>;

/// The same with the factors that the fast transforms leave to them, times 64.
Quantisers scaledForTransform(const Quantisers& plain);

/// The 'htab' resource: the tables of the standard's annex K. Index 0 is luminance, 1 chrominance.
struct StandardTables {
  static constexpr std::int16_t resourceId = -19131;

  std::uint8_t zigZagOrder[64];
  std::uint8_t luminance[64], chrominanceStart[26];  // row-major; the rest is 99
  std::uint8_t dcSymbols[12];
  std::uint8_t dcCounts[2][17], acCounts[2][17];  // the first byte is unused
  std::uint8_t acSymbols[2][162];

  HuffmanCodes dcCodes(int index) const;
  HuffmanCodes acCodes(int index) const;
  /// Quality 0 to 1024; none is above 255.
  Quantisers quantisers(int index, int quality) const;
};
static_assert(sizeof(StandardTables) == 558);

/// Blocks of a component, or of a whole minimum coded unit (MCU), across and down: 1 or 2.
struct Sampling {
  int h = 1, v = 1;
  int blocks() const { return h * v; }
  friend bool operator==(const Sampling&, const Sampling&) = default;
};

}  // namespace lumenfold::jpeg
