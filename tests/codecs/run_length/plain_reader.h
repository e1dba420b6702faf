// A second run-length reader, for sound frames. It keeps the image as rows of units.
#pragma once

#include "codecs/coded_bytes.h"

// Decodes a run-length frame in the simplest way, as a reference for the real drawers. read steps
// over atoms, takes the first line from the header and copies units into rows, moving one position
// through the frame together with readUnits. Afterwards pixel and wasDrawn answer for single
// pixels. rows carries over from one frame to the next, while drawn describes the last frame
// alone.
class PlainRunLength {
 public:
  PlainRunLength(int width, int height, int depth)
      : depth_(depth),
        unitBytes_(depth == 1 || depth == 16 ? 2
                   : depth == 24             ? 3
                                             : 4),
        rows(height, Bytes((width * depth + 8 * unitBytes_ - 1) / (8 * unitBytes_) * unitBytes_)) {}

  /// Answers the size with the atoms.
  std::size_t read(const Bytes& frame) {
    drawn.assign(rows.size(), std::vector<bool>(rows[0].size() / unitBytes_));
    for (next_ = 0; frame.at(next_) & 0x80;) next_ += numberAt(frame, next_ + 1, 3);
    const int more = numberAt(frame, next_ + 4, 2);
    int line = more ? numberAt(frame, next_ + 6, 2) : 0;
    next_ += 6 + more;
    if (depth_ == 1) {
      // Starts one line early, because the first skip byte has its top bit set and moves on to the
      // next line.
      for (--line; numberAt(frame, next_, 2) != 0x8000;) {
        const int skip = frame[next_++], code = std::int8_t(frame[next_++]);
        if (skip & 0x80) ++line, unit_ = 0;
        unit_ += skip & 0x7F;
        if (code != -1) readUnits(frame, line, code);
      }
      return next_ + 2;
    }
    for (; frame.at(next_) != 0; ++line) {
      unit_ = 0;
      // Starting with code 0 makes the line's first byte a skip. Skips are stored one too high, so
      // 1 skips nothing and 3 skips two units.
      for (int code = 0; code != -1; code = std::int8_t(frame.at(next_++))) {
        if (code != 0) {
          readUnits(frame, line, code);
        } else {
          unit_ += frame.at(next_++) - 1;
        }
      }
    }
    return next_ + 1;
  }

  /// As it is stored: an index, 1-5-5-5, 8-8-8 or 8-8-8-8.
  std::uint32_t pixel(int x, int y) const {
    std::uint32_t value = 0;
    // Bits are taken from the highest down: at depth 16, pixel 1 is byte 2 followed by byte 3.
    for (int bit = x * depth_; bit < (x + 1) * depth_; ++bit)
      value = value << 1 | (rows[y][bit / 8] >> (7 - bit % 8) & 1);
    return value;
  }
  bool wasDrawn(int x, int y) const { return drawn[y][x * depth_ / (8 * unitBytes_)]; }

 private:
  void readUnits(const Bytes& frame, int line, int code) {
    for (int i = 0; i < std::abs(code); ++i, ++unit_) {
      for (int byte = 0; byte < unitBytes_; ++byte)
        rows.at(line).at(unit_ * unitBytes_ + byte) = frame.at(next_ + byte);
      drawn[line][unit_] = true;
      // A run reads the same bytes again until its last unit: code -4 stores them four times and
      // moves on once.
      if (code > 0 || i == -code - 1) next_ += unitBytes_;
    }
  }

  int depth_, unitBytes_, unit_ = 0;
  std::size_t next_ = 0;

 public:
  // Declared after unitBytes_ because the constructor needs that value to size the rows.
  std::vector<Bytes> rows;
  std::vector<std::vector<bool>> drawn;  // by the last frame, for each unit
};
