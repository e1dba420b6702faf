// A baseline encoder. No component compresses with it.
//
//   Encoder encoder(standard, settings);
//   encoder.WriteJpegHeaders();
//   encoder.EncodeJpegMcu(pixels, rowBytes, 32);   // for each MCU, row by row
//   std::vector<std::uint8_t> stream = encoder.finish();
//
// Restart markers, the end marker and the sizes in a field header are left to the caller.
#pragma once

#include <optional>
#include <vector>

#include "codecs/jpeg/format.h"

namespace lumenfold::jpeg {

struct EncoderSettings {
  Wrapping wrapping = Wrapping::interchange;  // or motion A or B
  int width = 0, height = 0;
  int quality = 512;
  int restartInterval = 0;
  bool grey = false;
  Sampling mcu;  // 1 × 1, 2 × 1 or 2 × 2; grey has the first
  FixedPoint horizontalResolution = 72 * fixedOne, verticalResolution = 72 * fixedOne;

  /// In place of the standard ones: for luminance, then for chrominance.
  std::optional<std::array<Quantisers, 2>> quantisers;
  std::optional<std::array<HuffmanCodes, 2>> dcCodes, acCodes;
};

class Encoder {
 public:
  Encoder(const StandardTables& standard, const EncoderSettings& settings);

  void WriteJpegHeaders();
  /// A whole MCU of pixels: 0, red, green and blue, or for grey also indices, white first.
  void EncodeJpegMcu(const std::uint8_t* pixels, std::ptrdiff_t rowBytes, int depth);
  /// Fills the last byte with ones.
  std::vector<std::uint8_t> finish();

 private:
  using Block = std::array<int, 64>;
  struct Code {
    unsigned bits;
    int length;
  };
  using CodeBook = std::array<Code, 256>;
  /// The tables of luminance or of chrominance.
  struct Kind {
    Quantisers plain, scaled;
    HuffmanCodes dc, ac;
    CodeBook dcBook{}, acBook{};
  };

  bool hasMarkers() const { return settings_.wrapping != Wrapping::motionB; }
  int kinds() const { return settings_.grey ? 1 : 2; }

  void put(std::uint32_t number, int bytes);
  void putText(std::string_view text);
  template <typename Body>
  std::uint32_t putSegment(int code, Body body);
  void putIdentification();
  void putQuantTables();
  void putHuffmanTables();
  void putFrameHeader();
  void putScanHeader();

  void putBits(Code code);
  void putValue(const CodeBook& book, int run, int value);
  void encodeBlock(Block block, int component);

  EncoderSettings settings_;
  std::array<Kind, 2> kinds_;
  std::array<int, 3> predictors_{};
  std::vector<std::uint8_t> out_;
  std::uint32_t bits_ = 0;
  int bitCount_ = 0;
};

}  // namespace lumenfold::jpeg
