/*
 * Codes one row at a time as skips, literals and runs, in the form that line_walk.h reads back.
 * Each call of encode loads the row, and the previous one if given, as units, then alternates
 * between units that stay and stretches that changed. Both are written through out_, taken from
 * the caller's pointer and handed back at the end. With one bit to the pixel, a skip waits in
 * skipOfNextCode_ for the code that follows it.
 */
#include "codecs/run_length/line_encoder.h"

#include <utility>

namespace lumenfold::run_length {
namespace {

constexpr int lossless = 1024;

/// Of colours with eight bits a channel; the steps grow as the quality falls, and 0 is exact.
int largestDifferenceOf(int quality) {
  // Quality 896 allows a difference of 1, 768 one of 2, 256 one of 10, and 1 one of 17.
  if (quality > 768) return (lossless - quality) >> 7;
  if (quality > 256) return ((768 - quality) >> 6) + 2;
  return quality > 0 ? ((256 - quality) >> 5) + 10 : 0;
}

int squaredDistance(std::uint32_t a, std::uint32_t b, int fieldBits) {
  const std::uint32_t mask = (1u << fieldBits) - 1;
  int sum = 0;
  for (; a != b; a >>= fieldBits, b >>= fieldBits) {
    const int difference = static_cast<int>(a & mask) - static_cast<int>(b & mask);
    sum += difference * difference;
  }
  return sum;
}

}  // namespace

int toleranceOf(std::uint32_t wanted, int depth) {
  if (depth < 16 || wanted > 2 * lossless) return 0;
  // 1025 to 2048 mean the same as 1 to 1024. At depth 16, quality 512 gives (1024 - 512) >> 8 = 2,
  // and so a squared distance of 4.
  const int quality = static_cast<int>(wanted > lossless ? wanted - lossless : wanted);
  const int difference = depth == 16 ? (lossless - quality) >> 8 : largestDifferenceOf(quality);
  return difference * difference;
}

LineEncoder::LineEncoder(RowShape shape, Tolerances tolerances, bool updatesPrevious)
    : shape_(shape),
      tolerances_(tolerances),
      updatesPrevious_(updatesPrevious),
      sourceUnitBytes_(shape.depth == 24 ? 4 : shape.unitBytes()),
      rowBits_(shape.width * (shape.depth == 24 ? 32 : shape.depth)),
      unitMask_(shape.depth == 16   ? 0x7FFF
                : shape.depth == 24 ? 0xFFFFFF
                                    : 0xFFFFFFFF),
      units_(shape.units()),
      previousUnits_(shape.units()) {}

int LineEncoder::encode(const std::uint8_t* row, std::uint8_t* previous, std::uint8_t*& out) {
  load(row, units_);
  if (previous) load(previous, previousUnits_);
  const int units = shape_.units();
  const auto stays = [&](int unit) {
    return previous && isNear(units_[unit], previousUnits_[unit], tolerances_.temporal);
  };

  lineStart_ = out_ = out;
  int coded = 0;
  for (int unit = 0; unit < units;) {
    const int skippedFrom = unit;
    while (unit < units && stays(unit)) ++unit;
    writeSkip(unit - skippedFrom, unit == units);
    const int first = unit;
    while (unit < units && !stays(unit)) ++unit;
    writeStretch(first, unit);
    // Skipped units keep their old value here, so a slow change adds up until it passes the
    // tolerance and is coded.
    if (previous && updatesPrevious_) storeUnits(previous, first, unit);
    coded += unit - first;
  }

  const bool oneBit = shape_.depth == 1;
  // Skips written so far are dropped, and the line shrinks to an empty one. Except with one bit,
  // its first byte can't be 0, which would end the data.
  if (coded == 0) {
    out_ = out;
    *out_++ = oneBit ? 0 : 1;  // skips nothing
  }
  // A one-bit line with codes needs no end code: the mark on whatever follows ends it.
  if (coded == 0 || !oneBit) *out_++ = static_cast<std::uint8_t>(endOfLineCode);
  if (oneBit) *out |= lineStartMark;
  out = out_;
  return coded;
}

void LineEncoder::writeEndMark(std::uint8_t*& out) const {
  if (shape_.depth == 1) *out++ = lineStartMark;
  *out++ = 0;
}

/// What the last unit has beyond the row is not read, and counts as 0.
void LineEncoder::load(const std::uint8_t* row, std::vector<Unit>& units) const {
  const int unitBits = 8 * sourceUnitBytes_, whole = rowBits_ / unitBits,
            rest = rowBits_ % unitBits;
  for (int i = 0; i < whole; ++i, row += sourceUnitBytes_)
    units[i] = unitMask_ & (sourceUnitBytes_ == 2 ? loadBigEndian<std::uint16_t>(row)
                                                  : loadBigEndian<std::uint32_t>(row));
  if (rest == 0) return;
  std::uint8_t bytes[4] = {};
  std::copy_n(row, (rest + 7) / 8, bytes);
  // Six pixels of 8 bits leave rest = 16: two bytes are copied and the unit's low half is cleared,
  // so that isNear never compares padding.
  units[whole] = (loadBigEndian<std::uint32_t>(bytes) & ~(0xFFFFFFFF >> rest)) >> (32 - unitBits);
}

/// Bits beyond the row stay as they are.
void LineEncoder::storeUnits(std::uint8_t* row, int first, int end) const {
  for (int unit = first, byte = first * sourceUnitBytes_; unit < end; ++unit) {
    for (int shift = 8 * (sourceUnitBytes_ - 1); shift >= 0 && 8 * byte < rowBits_;
         shift -= 8, ++byte) {
      // With 4 bits left in the row, kept is 0x0F. The unit has zeros there since load cleared
      // them.
      const int kept = 0xFF >> std::min(rowBits_ - 8 * byte, 8);
      row[byte] = static_cast<std::uint8_t>((row[byte] & kept) | units_[unit] >> shift);
    }
  }
}

bool LineEncoder::isNear(Unit a, Unit b, int tolerance) const {
  return a == b ||
         (tolerance != 0 && squaredDistance(a, b, shape_.depth == 16 ? 5 : 8) <= tolerance);
}

/// A long skip takes several codes. At the row's end the last of them is left out.
void LineEncoder::writeSkip(int count, bool endsRow) {
  if (shape_.depth == 1) {
    constexpr int longest = 127;
    // The end-of-line code draws nothing here and only carries the skip: 300 units take two such
    // codes, and 46 wait for the next one.
    for (; count > longest; count -= longest) {
      skipOfNextCode_ = longest;
      writeCode(endOfLineCode, 0, 0);
    }
    skipOfNextCode_ = count;
    return;
  }
  constexpr int longest = 254;
  for (; count > longest || !endsRow; count -= longest) {
    // A line's first skip needs no code ahead of it. Skips are stored one higher, as 0 would end
    // the line: 300 inside a row becomes 255, newSkipCode, 47.
    if (out_ != lineStart_) *out_++ = newSkipCode;
    *out_++ = static_cast<std::uint8_t>(std::min(count, longest) + 1);
    if (count <= longest) return;
  }
}

/// Two near neighbours begin a run. It keeps to its first unit, so that it doesn't drift.
void LineEncoder::writeStretch(int first, int end) {
  const Unit* units = units_.data();
  const auto repeats = [&](int unit, int model) {
    return unit < end && isNear(units[unit], units[model], tolerances_.spatial);
  };
  while (first < end) {
    int next = first + 1;
    while (next < end && next - first < longestLiteral && !repeats(next, next - 1)) ++next;
    // For A B B B C the search stops at the second B: A becomes a literal of 1, the Bs a run
    // written as -3, and C a literal again.
    const int literalEnd = repeats(next, next - 1) ? next - 1 : next;
    if (literalEnd > first) writeCode(literalEnd - first, first, literalEnd - first);
    if (literalEnd < next) {
      while (next - literalEnd < longestRun && repeats(next, literalEnd)) ++next;
      writeCode(literalEnd - next, literalEnd, 1);
    }
    first = next;
  }
}

void LineEncoder::writeCode(int code, int first, int unitCount) {
  if (shape_.depth == 1) *out_++ = static_cast<std::uint8_t>(std::exchange(skipOfNextCode_, 0));
  *out_++ = static_cast<std::uint8_t>(code);
  const int topShift = 8 * (shape_.unitBytes() - 1);
  for (const Unit unit : std::span(units_).subspan(first, unitCount))
    for (int shift = topShift; shift >= 0; shift -= 8)
      *out_++ = static_cast<std::uint8_t>(unit >> shift);
}

}  // namespace lumenfold::run_length
