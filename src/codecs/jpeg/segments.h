// The segments that describe an image, each read from its length field on. Bad data fails the
// source.
#pragma once

#include <optional>
#include <vector>

#include "codecs/jpeg/entropy.h"

namespace lumenfold::jpeg {

/// They outlast an image: a frame that has none uses the last ones.
struct Tables {
  std::array<Quantisers, 4> quantisers{};  // scaled
  std::array<HuffmanTable, 4> dc, ac;
};

struct Component {
  int id = 0;
  Sampling sampling;
  BlockCoding coding;
};

struct Frame {
  int width = 0, height = 0;
  bool progressive = false;
  Sampling mcu;
  std::vector<Component> components;  // one or three; none before the frame header

  int mcusAcross() const { return (width + 8 * mcu.h - 1) / (8 * mcu.h); }
  int mcusDown() const { return (height + 8 * mcu.v - 1) / (8 * mcu.v); }
};

void readQuantTables(Source& in, Tables& tables);
void readHuffmanTables(Source& in, Tables& tables);
void readFrameHeader(Source& in, const Tables& tables, Frame& frame);
void skipSegment(Source& in);

/// Gives the components that it names their Huffman tables; answers them in its order.
struct ScanHeader {
  std::vector<int> components;
  int first, last, shiftBefore, shift;
};
ScanHeader readScanHeader(Source& in, const Tables& tables, Frame& frame);

/// From the reserved bytes on; none without the tag.
std::optional<FieldHeader> readFieldHeader(Source& in);

}  // namespace lumenfold::jpeg
