// A decoder's codebooks. Each entry is kept as it came and as a tile of finished destination
// pixels, so that drawing a block only copies.
#pragma once

#include <array>
#include <vector>

#include "codecs/cinepak/format.h"
#include "codecs/destination.h"

namespace lumenfold::cinepak {

enum class Scale : std::uint8_t { same, doubled, halved };

constexpr int scaled(int pixels, Scale scale) {
  return scale == Scale::doubled ? 2 * pixels : scale == Scale::halved ? pixels / 2 : pixels;
}

/// What the pixels are made for.
struct PixelStyle {
  FourCharacterCode format = 0;
  Scale scale = Scale::same;
  bool dithers = false;  // into 16 bits

  /// Pairs of pixels that share their chroma are drawn at their own size.
  Scale blockScale() const { return isYuv(format) ? Scale::same : scale; }
  friend bool operator==(const PixelStyle&, const PixelStyle&) = default;
};

enum class BookKind { v4, v1 };

/// A V1 tile is a whole block, a V4 tile a quarter. At half size a quarter is one pixel: the tile
/// then holds the four that it would be in each quarter.
constexpr int tileSide(BookKind kind, Scale scale) {
  if (scale == Scale::halved) return 2;
  return scaled(kind == BookKind::v1 ? blockSide : blockSide / 2, scale);
}

/// 0 for a format that can't be drawn.
int bytesPerPixel(FourCharacterCode format);

struct StoredEntry {
  std::uint8_t values[4];  // luminances or indices
  std::int8_t u, v;
  bool indexed;
};

class Codebook {
 public:
  explicit Codebook(BookKind kind) : kind_(kind) {}

  /// Makes the tiles anew when they were made for another style. The format can be drawn.
  void setStyle(const PixelStyle& style, ColorTranslation translation);
  /// Takes in a codebook chunk, as far as its payload goes.
  void update(std::uint8_t chunkId, std::span<const std::uint8_t> payload,
              ColorTranslation translation);

  const std::uint8_t* tiles() const { return tiles_.data(); }

  using TileMaker = void (*)(const StoredEntry&, const PixelStyle&, ColorTranslation,
                             std::uint8_t* tile);

 private:
  bool canExpand(bool indexed, ColorTranslation translation) const;
  void expand(std::size_t index, ColorTranslation translation);

  BookKind kind_;
  PixelStyle style_;
  TileMaker makeTile_ = nullptr;
  std::size_t tileBytes_ = 0;
  std::array<StoredEntry, codebookSize> entries_{};
  std::vector<std::uint8_t> tiles_;
};

struct StripCodebooks {
  Codebook v4{BookKind::v4}, v1{BookKind::v1};
};

}  // namespace lumenfold::cinepak
