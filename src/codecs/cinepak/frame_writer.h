// Writes a frame, strip by strip, where there is room for the largest one.
#pragma once

#include "codecs/cinepak/strip_analysis.h"
#include "codecs/cinepak/training.h"

namespace lumenfold::cinepak {

struct PaletteColor {
  int red, green, blue;  // 0 to 255
};

class FrameWriter {
 public:
  /// Entries of four bytes are indices into the palette, or grey levels without one.
  FrameWriter(std::uint8_t* frame, std::span<const PaletteColor> palette)
      : frame_(frame), next_(frame + frameHeaderSize), palette_(palette) {}

  void writeStrip(const StripTask& task, std::span<const BlockCoding> blocks,
                  const TrainedCodebook& v4, const TrainedCodebook& v1);
  /// Answers the frame's size.
  std::size_t finish(std::uint8_t flags, int width, int height, int stripCount);

 private:
  void writeCodebook(std::uint8_t id, const StripTask& task, const TrainedCodebook& book);
  void writeEntry(const Vector& entry, int entryBytes);
  void writeVectors(bool inter, std::span<const BlockCoding> blocks, const std::uint8_t* v4Indices,
                    const std::uint8_t* v1Indices);
  void writeFlag(bool set);

  std::uint8_t* reserve(std::size_t bytes);
  void endChunk(std::uint8_t* header, std::uint8_t id) const;

  std::uint8_t *frame_, *next_;
  std::span<const PaletteColor> palette_;
  std::uint8_t* flagWord_ = nullptr;
  unsigned flagCount_ = 0;
};

}  // namespace lumenfold::cinepak
