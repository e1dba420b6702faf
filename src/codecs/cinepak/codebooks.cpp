/*
 * Turns codebook entries into tiles of finished pixels for the destination's format and scale. A
 * style selects one tile maker, a template instance built from a painter for the pixel format and
 * a side length, and that function then serves every entry. Setting a style sizes the tile store
 * and rebuilds what can be shown from the stored entries; updating reads a chunk and expands the
 * entries it changes. A style must therefore be set before the first update, as it supplies both
 * the maker and the room for the tiles.
 */
#include "codecs/cinepak/codebooks.h"

#include "drawing/ports/pixel_formats.h"

namespace lumenfold::cinepak {
namespace {

struct Rgb {
  int red, green, blue;
};

/// Not yet limited to bytes.
Rgb colorOf(int luminance, const StoredEntry& entry) {
  // With luminance 100, U 10 and V -20 this gives red 60, green 100 + 15 = 115 and blue 120.
  // Extreme chroma leaves the range of a byte on either side, so painters limit the result.
  return {luminance + 2 * entry.v, luminance - ((entry.u + 2 * entry.v) >> 1),
          luminance + 2 * entry.u};
}

// A painter turns one value of an entry into its shades: the pixels among which a dither chooses by
// the place in the tile.

template <typename Pixel, int Count>
struct Shades {
  Pixel pixels[Count];

  static Shades all(Pixel pixel) {
    Shades shades;
    std::fill_n(shades.pixels, Count, pixel);
    return shades;
  }
};

template <typename Layout>
struct DirectPainter {
  using Result = Shades<typename Layout::Pixel, 1>;
  static constexpr bool averagesHalves = false;

  static constexpr int shadeAt(int, int, int) { return 0; }
  static Result ofLuminance(int y, const StoredEntry& entry, const PixelStyle&, ColorTranslation) {
    const Rgb rgb = colorOf(y, entry);
    return {{Layout::fromRgb(limitedToByte(rgb.red), limitedToByte(rgb.green),
                             limitedToByte(rgb.blue))}};
  }
  static Result ofIndex(unsigned index, ColorTranslation translation) {
    return {{Layout::fromValue(translation.valueOf(index))}};
  }
};

/// A chessboard of the truncated and the rounded colour.
template <typename Layout>
struct Painter16 {
  using Result = Shades<std::uint16_t, 2>;
  static constexpr bool averagesHalves = true;

  static constexpr int shadeAt(int x, int y, int) { return (x + y) & 1; }
  static Result ofLuminance(int y, const StoredEntry& entry, const PixelStyle& style,
                            ColorTranslation) {
    const Rgb rgb = colorOf(y, entry);
    const auto pixel = [&](int rounding) {
      // Negative values become 0 before the rounding is added. In a channel that keeps its upper
      // five bits, 14 gives 1 plain and 18 >> 3 = 2 rounded, so the chessboard mixes both levels.
      // Without dithering the two shades are equal.
      const auto channel = [=](int value) { return limitedToByte(std::max(value, 0) + rounding); };
      return Layout::fromRgb(channel(rgb.red), channel(rgb.green), channel(rgb.blue));
    };
    return {{pixel(0), pixel(style.dithers ? 4 : 0)}};
  }
  static Result ofIndex(unsigned index, ColorTranslation translation) {
    return Result::all(Layout::fromValue(translation.valueOf(index)));
  }
};

struct IndexedPainter {
  using Result = Shades<std::uint8_t, 4>;
  static constexpr bool averagesHalves = true;

  static constexpr int shadeAt(int x, int y, int side) {
    // In each row and column of four the numbers 0 to 3 occur once, so the candidates mix evenly.
    // A tile of side 8 repeats the pattern.
    constexpr int order[4][4] = {{3, 2, 1, 0}, {0, 3, 2, 1}, {2, 1, 0, 3}, {1, 0, 3, 2}};
    return side == 2 ? 2 * y + x : order[y & 3][x & 3];
  }
  static Result ofLuminance(int y, const StoredEntry& entry, const PixelStyle& style,
                            ColorTranslation translation) {
    // Index 0 is white in a grey table, so the level is turned round: luminance 255 becomes 0. No
    // colour translation is needed.
    if (style.format == pixelFormat::grey8) return Result::all(static_cast<std::uint8_t>(255 - y));
    const Rgb rgb = colorOf(y, entry);
    return loadPixel<Result>(translation.candidatesOf(
        cutTo555(limitedToByte(rgb.red), limitedToByte(rgb.green), limitedToByte(rgb.blue))));
  }
  static Result ofIndex(unsigned index, ColorTranslation translation) {
    return Result::all(translation.indexOf(index));
  }
};

/// Even pixels carry U, odd ones V.
struct YuvPainter {
  struct Pixel {
    std::uint8_t luminance, chroma;
  };
  using Result = Shades<Pixel, 2>;
  static constexpr bool averagesHalves = false;

  static constexpr int shadeAt(int x, int, int) { return x & 1; }
  static Result ofLuminance(int y, const StoredEntry& entry, const PixelStyle& style,
                            ColorTranslation) {
    const auto pixel = [&](int chroma) {
      const int offset = style.format == "yuvs"_4cc ? 128 : 0;
      return Pixel{static_cast<std::uint8_t>(y),
                   static_cast<std::uint8_t>(std::clamp(chroma, -128, 127) + offset)};
    };
    // The chroma is stretched and then clamped: U 50 becomes 58 and V 50 becomes 71, while V 100
    // would be 142 and stops at 127. Only yuvs moves the result up by 128; otherwise it is stored
    // as a signed byte.
    return {{pixel(entry.u * 20 / 17), pixel(entry.v * 10 / 7)}};
  }
  static Result ofIndex(unsigned, ColorTranslation) { return {}; }  // see Codebook::canExpand
};

/// Each of the entry's four values fills a quarter of the tile.
template <typename Painter, int Side>
void makeTile(const StoredEntry& entry, const PixelStyle& style, ColorTranslation translation,
              std::uint8_t* tile) {
  typename Painter::Result shades[4];
  for (int i = 0; i < 4; ++i)
    shades[i] = entry.indexed ? Painter::ofIndex(entry.values[i], translation)
                              : Painter::ofLuminance(entry.values[i], entry, style, translation);
  for (int y = 0; y < Side; ++y) {
    for (int x = 0; x < Side; ++x) {
      // The first factor picks the quarter. With side 8, the pixel at x 2 and y 5 has 10 / 8 = 1
      // and 4 / 8 = 0, which is value 2, the lower left.
      const auto pixel =
          shades[2 * y / Side * 2 + 2 * x / Side].pixels[Painter::shadeAt(x, y, Side)];
      storePixel(tile + (y * Side + x) * sizeof pixel, pixel);
    }
  }
}

/// A V4 entry at half size. Where pixels are dithered, it is the mean of its four luminances, and
/// always dithered; elsewhere it is the first of them.
template <typename Painter>
void makeHalvedTile(const StoredEntry& entry, const PixelStyle& style, ColorTranslation translation,
                    std::uint8_t* tile) {
  StoredEntry shown = entry;
  const std::uint8_t* values = entry.values;
  // Indices can't be averaged, so with a dithering painter an indexed entry goes on with its four
  // values unchanged. Luminances of 10, 11, 12 and 13 become 46 / 4 = 11.
  if (!Painter::averagesHalves) {
    std::fill_n(shown.values, 4, values[0]);
  } else if (!entry.indexed) {
    std::fill_n(shown.values, 4, (values[0] + values[1] + values[2] + values[3]) / 4);
  }
  makeTile<Painter, 2>(shown, {style.format, style.scale, true}, translation, tile);
  // In 16 bits the two shades make columns here, not a chessboard.
  if (sizeof(Painter::Result::pixels[0]) == 2) std::memcpy(tile + 4, tile, 4);
}

template <typename Painter>
Codebook::TileMaker tileMakerOf(BookKind kind, Scale scale) {
  if (kind == BookKind::v4 && scale == Scale::halved) return makeHalvedTile<Painter>;
  const int side = tileSide(kind, scale);
  return side == 2 ? makeTile<Painter, 2> : side == 4 ? makeTile<Painter, 4> : makeTile<Painter, 8>;
}

// The layout helpers call the lambda with a tag whose type names the pixel layout. A null result
// means that the format can't be drawn, which bytesPerPixel relies on.
Codebook::TileMaker chooseTileMaker(BookKind kind, const PixelStyle& style) {
  const Scale scale = style.blockScale();
  const auto direct = [=]<typename L>(L) { return tileMakerOf<DirectPainter<L>>(kind, scale); };
  const auto dithered = [=]<typename L>(L) { return tileMakerOf<Painter16<L>>(kind, scale); };
  if (isYuv(style.format)) return tileMakerOf<YuvPainter>(kind, scale);
  if (style.format == 8 || style.format == pixelFormat::grey8)
    return tileMakerOf<IndexedPainter>(kind, scale);
  if (const auto maker = withLayout32(style.format, direct)) return maker;
  if (const auto maker = withLayout24(style.format, direct)) return maker;
  return withLayout16(style.format, dithered);
}

}  // namespace

int bytesPerPixel(FourCharacterCode format) {
  // Any kind and scale would do for this test, since only the format decides whether there is a
  // maker.
  return chooseTileMaker(BookKind::v1, {format}) ? bitsPerPixel(format) / 8 : 0;
}

void Codebook::setStyle(const PixelStyle& style, ColorTranslation translation) {
  if (style == style_) return;
  const int side = tileSide(kind_, style.blockScale());
  tileBytes_ = static_cast<std::size_t>(side * side * bytesPerPixel(style.format));
  // Tiles start as zeros and stay so for entries that can't be expanded in this style.
  tiles_.assign(codebookSize * tileBytes_, 0);
  makeTile_ = chooseTileMaker(kind_, style);
  // Must precede the loop, because canExpand and expand read the stored style.
  style_ = style;
  for (std::size_t index = 0; index < entries_.size(); ++index)
    if (canExpand(entries_[index].indexed, translation)) expand(index, translation);
}

void Codebook::update(std::uint8_t chunkId, std::span<const std::uint8_t> payload,
                      ColorTranslation translation) {
  const bool indexed = (chunkId & indexedBit) && !isYuv(style_.format);
  if (!canExpand(indexed, translation)) return;
  BigEndianReader in(payload);
  std::uint32_t mask = 0;
  for (std::size_t index = 0; index < entries_.size(); ++index, mask <<= 1) {
    // Each mask covers 32 entries, the highest bit first: 0xA0000000 changes entries 0 and 2 of
    // its group. Without masks all entries follow in turn, and the ones are renewed as the shifts
    // use them up.
    if (index % 32 == 0) mask = chunkId & updateBit ? in.u32() : ~0u;
    if (mask >> 31 == 0) continue;
    const auto stored = in.take(indexed ? 4 : 6);
    if (stored.empty()) return;
    entries_[index] = {.indexed = indexed};
    // The stored bytes match the start of StoredEntry: four values, then U and V if there are six.
    // The indexed flag lies behind them and isn't touched; an indexed entry keeps zero chroma.
    std::memcpy(&entries_[index], stored.data(), stored.size());
    expand(index, translation);
  }
}

// Indices need a table to look them up and have no YUV form. Colours need a translation only for
// 8-bit indexed pixels, as grey and direct formats are computed from the entry itself.
bool Codebook::canExpand(bool indexed, ColorTranslation translation) const {
  if (indexed) return translation.translatesIndices() && !isYuv(style_.format);
  return style_.format != 8 || translation.translatesColors();
}

void Codebook::expand(std::size_t index, ColorTranslation translation) {
  makeTile_(entries_[index], style_, translation, tiles_.data() + index * tileBytes_);
}

}  // namespace lumenfold::cinepak
