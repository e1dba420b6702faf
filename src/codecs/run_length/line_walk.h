// The one reader of coded lines. Whoever draws, marks, searches or skips gives it a visitor:
//
//   void literal(int unit, const std::uint8_t* units, int count);
//   void run(int unit, const std::uint8_t* oneUnit, int count);
//
// A visitor is only told of units that lie in the row and in the data.
#pragma once

#include "codecs/run_length/format.h"

namespace lumenfold::run_length {

struct CodedBytes {
  const std::uint8_t *next, *end;

  std::ptrdiff_t left() const { return end - next; }
};

/// The bytes move on only past a line that was `read`.
enum class LineEnd { read, endOfData, cutShort, beyondRow };

/// Visits the units of a literal or run, and moves past them.
template <int UnitBytes, typename Visitor>
[[gnu::always_inline]] inline LineEnd visitCode(int code, CodedBytes& in, int& unit, int units,
                                                Visitor& visitor) {
  const int count = code > 0 ? code : -code, bytes = code > 0 ? code * UnitBytes : UnitBytes;
  if (unit + count > units) return LineEnd::beyondRow;
  if (in.left() < bytes) return LineEnd::cutShort;
  code > 0 ? visitor.literal(unit, in.next, count) : visitor.run(unit, in.next, count);
  in.next += bytes;
  unit += count;
  return LineEnd::read;
}

template <int UnitBytes, typename Visitor>
LineEnd walkLine(CodedBytes& bytes, int units, Visitor visitor) {
  CodedBytes in = bytes;
  if (in.left() < 1) return LineEnd::cutShort;
  if (*in.next == 0) return LineEnd::endOfData;
  for (int unit = 0, code = newSkipCode; code != endOfLineCode;) {
    if (code == newSkipCode) {
      if (in.left() < 1) return LineEnd::cutShort;
      const int skip = *in.next++;
      if (skip == 0) break;
      unit += skip - 1;
      if (unit > units) return LineEnd::beyondRow;
    } else if (const LineEnd end = visitCode<UnitBytes>(code, in, unit, units, visitor);
               end != LineEnd::read) {
      return end;
    }
    if (in.left() < 1) return LineEnd::cutShort;
    code = static_cast<std::int8_t>(*in.next++);
  }
  bytes = in;
  return LineEnd::read;
}

template <typename Visitor>
LineEnd walkOneBitLine(CodedBytes& bytes, int units, Visitor visitor) {
  CodedBytes in = bytes;
  for (int unit = 0;;) {
    if (in.left() < 2) return LineEnd::cutShort;
    const bool first = in.next == bytes.next, marked = in.next[0] & lineStartMark;
    const int skip = in.next[0] & ~lineStartMark, code = static_cast<std::int8_t>(in.next[1]);
    const bool endsData = skip == 0 && code == 0;
    if (first && endsData) return LineEnd::endOfData;
    if (!first && (marked || endsData)) break;
    in.next += 2;
    unit += skip;
    if (unit > units) return LineEnd::beyondRow;
    if (code == 0 || code == endOfLineCode) continue;
    if (const LineEnd end = visitCode<2>(code, in, unit, units, visitor); end != LineEnd::read)
      return end;
  }
  bytes = in;
  return LineEnd::read;
}

/// For visitors that serve every depth.
template <typename Visitor>
LineEnd walkAnyLine(CodedBytes& bytes, const RowShape& shape, Visitor visitor) {
  if (shape.depth == 1) return walkOneBitLine(bytes, shape.units(), visitor);
  if (shape.depth == 16) return walkLine<2>(bytes, shape.units(), visitor);
  if (shape.depth == 24) return walkLine<3>(bytes, shape.units(), visitor);
  return walkLine<4>(bytes, shape.units(), visitor);
}

}  // namespace lumenfold::run_length
