#include "codecs/jpeg/segments.h"

#include <numeric>

namespace lumenfold::jpeg {
namespace {

struct Nibbles {
  int high, low;
};
Nibbles readNibbles(Source& in) {
  const int byte = in.byte();
  return {byte >> 4, byte & 15};
}

std::uint64_t readEndOfSegment(Source& in) {
  const std::uint64_t start = in.position();
  const std::uint32_t length = in.number(2);
  if (length < 2) in.fail();
  return start + length;
}

/// The tables must fill their segment exactly.
template <typename ReadTable>
void readTables(Source& in, ReadTable readTable) {
  const std::uint64_t end = readEndOfSegment(in);
  while (!in.error() && in.position() < end) {
    const Nibbles kindAndSlot = readNibbles(in);
    if (kindAndSlot.high > 1 || kindAndSlot.low > 3) return in.fail();
    readTable(kindAndSlot.high != 0, kindAndSlot.low);
  }
  if (in.position() != end) in.fail();
}

}  // namespace

void readQuantTables(Source& in, Tables& tables) {
  readTables(in, [&](bool sixteenBits, int slot) {
    Quantisers plain;
    for (std::uint16_t& value : plain)
      value = static_cast<std::uint16_t>(in.number(1 + sixteenBits));
    tables.quantisers[slot] = scaledForTransform(plain);
  });
}

void readHuffmanTables(Source& in, Tables& tables) {
  readTables(in, [&](bool isAc, int slot) {
    HuffmanCodes codes;
    for (std::uint8_t& count : codes.counts) count = static_cast<std::uint8_t>(in.byte());
    const int total = std::accumulate(codes.counts.begin(), codes.counts.end(), 0);
    if (total > std::ssize(codes.symbols)) return in.fail();
    for (int i = 0; i < total; ++i) codes.symbols[i] = static_cast<std::uint8_t>(in.byte());
    if (in.error() || !(isAc ? tables.ac : tables.dc)[slot].define(codes, isAc)) in.fail();
  });
}

void readFrameHeader(Source& in, const Tables& tables, Frame& frame) {
  readEndOfSegment(in);
  const int precision = in.byte();
  frame.height = static_cast<int>(in.number(2));
  frame.width = static_cast<int>(in.number(2));
  const int count = in.byte();
  if (precision != 8 || frame.width == 0 || (count != 1 && count != 3)) return in.fail();
  frame.components.assign(count, {});
  frame.mcu = {};
  for (Component& component : frame.components) {
    component.id = in.byte();
    const Nibbles sampling = readNibbles(in);
    const int slot = in.byte();
    if (slot > 3) return in.fail();
    component.coding.quantisers = &tables.quantisers[slot];
    if (count == 1) return;  // its blocks come one by one, whatever it says
    if (std::min(sampling.high, sampling.low) < 1 || std::max(sampling.high, sampling.low) > 2)
      return in.fail();
    component.sampling = {sampling.high, sampling.low};
    frame.mcu = {std::max(frame.mcu.h, sampling.high), std::max(frame.mcu.v, sampling.low)};
  }
}

void skipSegment(Source& in) {
  const std::uint64_t end = readEndOfSegment(in);
  if (!in.error()) in.seek(end);
}

ScanHeader readScanHeader(Source& in, const Tables& tables, Frame& frame) {
  constexpr int noSlot = 15;  // a baseline component then keeps the tables that it has
  readEndOfSegment(in);
  ScanHeader scan{};
  const int count = in.byte();
  if (count < 1 || count > std::ssize(frame.components)) in.fail();
  for (int i = 0; i < count && !in.error(); ++i) {
    const int id = in.byte();
    const auto named = std::find_if(frame.components.begin(), frame.components.end(),
                                    [id](const Component& each) { return each.id == id; });
    const Nibbles slots = readNibbles(in);
    const auto isBad = [&](int slot) { return slot > 3 && (slot != noSlot || frame.progressive); };
    if (named == frame.components.end() || isBad(slots.high) || isBad(slots.low)) {
      in.fail();
      break;
    }
    if (slots.high != noSlot) named->coding.dc = &tables.dc[slots.high];
    if (slots.low != noSlot) named->coding.ac = &tables.ac[slots.low];
    scan.components.push_back(static_cast<int>(named - frame.components.begin()));
  }
  scan.first = in.byte();
  scan.last = in.byte();
  const Nibbles shifts = readNibbles(in);
  scan.shiftBefore = shifts.high;
  scan.shift = shifts.low;
  return scan;
}

std::optional<FieldHeader> readFieldHeader(Source& in) {
  in.skip(4);
  if (in.number(4) != FieldHeader::tag) return {};
  const auto next = [&in] { return in.number(4); };
  return FieldHeader{next(), next(), next(), next(), next(), next(), next(), next()};
}

}  // namespace lumenfold::jpeg
