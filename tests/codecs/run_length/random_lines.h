// Coded lines with every kind of code, at random.
#pragma once

#include "codecs/coded_bytes.h"

/// Without the end mark.
inline Bytes randomLines(int count, int width, int depth) {
  const int unitBytes = depth == 1 || depth == 16 ? 2 : depth == 24 ? 3 : 4;
  // Rounds up to whole units: 43 pixels of 4 bits are 172 bits, which take 6 units of 32.
  const int units = (width * depth + 8 * unitBytes - 1) / (8 * unitBytes);
  Bytes lines;
  for (int line = 0; line < count; ++line) {
    for (int unit = 0; unit < units;) {
      const Bytes dice = randomBytes(3);
      // Leaves at least one unit to draw, so length can't become 0.
      const int skip = std::min(dice[0] % 3, units - unit - 1);
      const int length = std::min(1 + dice[1] % (line % 2 ? 5 : 30), units - unit - skip);
      // A run of one unit would be written as -1, which is the mark that ends a line.
      const bool run = length > 1 && dice[2] % 2;
      if (depth == 1) {
        lines.push_back(std::uint8_t(skip | (unit == 0 ? 0x80 : 0)));
      } else if (unit == 0 || skip != 0) {
        // Inside a line a 0 code must announce the skip. The first skip has no such code and is
        // written even when it is 0, as 1.
        lines = lines + Bytes(unit != 0, 0) + bigEndian(1, skip + 1);
      }
      lines = lines + bigEndian(1, run ? -length : length) +
              randomBytes(unitBytes * (run ? 1 : length));
      unit += skip + length;
    }
    if (depth != 1) lines.push_back(0xFF);
  }
  return lines;
}

inline Bytes frameOfLines(int firstLine, int lineCount, const Bytes& lines, int depth = 16) {
  return sized(0, bigEndian(2, 8) + bigEndian(4, firstLine << 16) + bigEndian(4, lineCount << 16) +
                      lines + Bytes(depth == 1, 0x80) + Bytes{0});
}
