// Frames made by hand, with what the compressor never writes, into every format at every size.

#include "codecs/cinepak/decoder.h"

#include <gtest/gtest.h>

#include "codecs/cinepak/plain_reader.h"
#include "drawing/ports/pixel_formats.h"

using namespace lumenfold;
using namespace lumenfold::cinepak;

namespace {

// 12 by 8 blocks of 4 by 4.
constexpr int width = 48, height = 32;
constexpr std::uint8_t untouched = 0xA5;

Bytes strip(int id, Rectangle r, const Bytes& chunks) {
  Bytes bounds;
  // The sides are 16-bit and big-endian; a negative one such as -6 wraps to 0xFFFA.
  for (const std::uint16_t side : {r.top, r.left, r.bottom, r.right})
    bounds = bounds + bigEndian(2, side);
  return sized(id, bounds + chunks);
}

Bytes frame(int flags, const std::vector<Bytes>& strips) {
  Bytes rest = bigEndian(2, width) + bigEndian(2, height) + bigEndian(2, strips.size());
  for (const Bytes& each : strips) rest = rest + each;
  return sized(flags, rest);
}

/// Half of all entries in an update, else all.
Bytes codebook(int id) {
  // The 4 in an id marks entries of indices, which lack the two bytes for colour; the 1 marks an
  // update.
  const std::size_t entrySize = id & 4 ? 4 : 6;
  if (!(id & 1)) return sized(id, randomBytes(256 * entrySize));
  // An update has a 32-bit mask before each 32 entries. These four bytes have four bits set each,
  // so 16 entries follow, and 8 groups cover all 256.
  Bytes groups;
  for (int group = 0; group < 8; ++group)
    groups = groups + Bytes{0x96, 0x0F, 0xF0, 0x55} + randomBytes(16 * entrySize);
  return sized(id, groups);
}

/// Any bytes are vectors.
Bytes vectors(int id) { return sized(id, randomBytes(400)); }

/// The last strip begins further right and down, and ends within a block.
std::vector<Bytes> film(int indexed) {
  const auto book = [=](int id) { return codebook(id | indexed); };
  const Bytes unknown = sized(0x77, {1, 2, 3});
  const Rectangle upper{0, 0, 12, width}, middle{0, 0, 8, width}, lower{4, 8, 12, width - 2};
  // Unknown chunks stand among the known ones. Strips marked 0x11 update the codebooks they
  // inherit, the last one with empty updates that leave them as they were.
  return {frame(0, {strip(0x10, upper, book(0x20) + unknown + book(0x22) + vectors(0x30)),
                    strip(0x11, middle, book(0x21) + book(0x23) + unknown + vectors(0x30)),
                    strip(0x10, lower, book(0x20) + book(0x22) + vectors(0x32))}),
          frame(1, {strip(0x11, upper, book(0x21) + book(0x23) + vectors(0x31)),
                    strip(0x11, middle, book(0x23) + vectors(0x31)),
                    strip(0x11, lower, sized(0x21, {}) + sized(0x23, {}) + vectors(0x31))})};
}

struct Screen {
  explicit Screen(PixelStyle wanted)
      : style(wanted),
        bytes(bitsPerPixel(style.format) / 8),
        columns(scaled(width, style.scale)),
        rows(scaled(height, style.scale)),
        pixels(columns * rows * bytes, untouched) {}

  void show(Decoder& decoder, const Bytes& data, const Bytes& table = {}) {
    decoder.decode(data, style, {table}, {pixels.data(), columns * bytes, columns, rows});
  }
  Bytes at(int x, int y) const {
    const auto first = pixels.begin() + (y * columns + x) * bytes;
    return {first, first + bytes};
  }
  bool isUntouched() const { return pixels == Bytes(pixels.size(), untouched); }

  PixelStyle style;
  int bytes, columns, rows;
  Bytes pixels;
};

// Keeps the upper five bits of each part: 0xFF8040 gives 31, 16 and 8, or 0x7E08.
int to555(std::uint32_t rgb) {
  return redOf(rgb) / 8 << 10 | greenOf(rgb) / 8 << 5 | blueOf(rgb) / 8;
}

/// A value is 5-5-5 or 8-8-8.
Bytes stored(FourCharacterCode format, std::uint32_t value) {
  const std::uint8_t r = redOf(value), g = greenOf(value), b = blueOf(value);
  // Green grows from five bits to six by repeating its lowest bit: 5 becomes 11, 4 becomes 8.
  const int wide =
      (value >> 10 & 31) << 11 | ((value >> 5 & 31) * 2 + (value >> 5 & 1)) << 5 | (value & 31);
  switch (format) {
    case 16:
      return {g, b};
    case pixelFormat::little555:
      return {b, g};
    case pixelFormat::little565:
      return {std::uint8_t(wide), std::uint8_t(wide >> 8)};
    case 24:
      return {r, g, b};
    case pixelFormat::bgr24:
      return {b, g, r};
    case 32:
      return {0, r, g, b};
    case pixelFormat::abgr:
      return {0, b, g, r};
    case pixelFormat::bgra:
      return {b, g, r, 0};
    default:
      return {r, g, b, 0};
  }
}

// Works out one pixel from what the plain reader holds at its source place. Where no block was
// drawn, the screen's filling must still be there.
Bytes expectedPixel(const PlainCinepak& plain, const Screen& screen, const Bytes& table, int x,
                    int y) {
  const PixelStyle& style = screen.style;
  const auto source = [&](int place) {
    return style.scale == Scale::doubled  ? place / 2
           : style.scale == Scale::halved ? place * 2
                                          : place;
  };
  const auto [entry, shown, v4, drawn] = plain.at(source(x), source(y));
  if (!drawn) return Bytes(screen.bytes, untouched);
  // At half size a pixel covers the 2 by 2 luminances of one V4 entry. Formats of one or two bytes
  // are expected to use all four; wider ones take the one at the source place.
  const bool shrunk = v4 && style.scale == Scale::halved && screen.bytes <= 2;
  const auto& values = entry.values;
  if (entry.indexed) {
    // Indices cannot be averaged, so the position picks one of the four: by column at two bytes,
    // by row and column at one.
    const int index = !shrunk ? shown : values[screen.bytes == 2 ? x % 2 : y % 2 * 2 + x % 2];
    const std::uint32_t value = loadPixel<std::uint32_t>(&table[4 * index]);
    return screen.bytes == 1 ? Bytes{table[4 * index]} : stored(style.format, value);
  }
  const int luminance = shrunk ? (values[0] + values[1] + values[2] + values[3]) / 4 : shown;
  if (isYuv(style.format)) {
    // Even columns carry u and odd ones v, scaled and held to a signed byte: u = 127 gives 149,
    // then 127. "yuvs" stores it with 128 added.
    const int chroma = std::clamp(x % 2 ? entry.v * 10 / 7 : entry.u * 20 / 17, -128, 127);
    return {std::uint8_t(luminance), std::uint8_t(chroma + (style.format == "yuvs"_4cc ? 128 : 0))};
  }
  if (style.format == pixelFormat::grey8) return {std::uint8_t(255 - luminance)};
  if (style.format == 8) {
    const bool inPairs = style.scale == Scale::halved || (v4 && style.scale == Scale::same);
    const int shade = inPairs ? y % 2 * 2 + x % 2 : "3210032121031032"[y % 4 * 4 + x % 4] - '0';
    // Dropping the lowest bit of blue leaves 14 bits, with four shades for each, so the last place
    // is 16383 * 4 + 3 = 65535, the end of the table of 4 << 14 bytes.
    return {table[to555(entry.colorOf(luminance)) / 2 * 4 + shade]};
  }
  if (screen.bytes > 2) return stored(style.format, entry.colorOf(luminance));
  // Adding 4, half a step of five bits, pushes alternate pixels towards the next level. A shrunk
  // V4 pixel goes by column, whether or not the style dithers.
  const bool rounded = shrunk ? x % 2 : style.dithers && (x + y) % 2;
  return stored(style.format, to555(entry.colorOf(luminance, rounded ? 4 : 0)));
}

void expectPlainPixels(const PlainCinepak& plain, const Screen& screen, const Bytes& table = {}) {
  for (int y = 0; y < screen.rows; ++y)
    for (int x = 0; x < screen.columns; ++x)
      ASSERT_EQ(screen.at(x, y), expectedPixel(plain, screen, table, x, y)) << x << ", " << y;
}

TEST(CinepakDecoder, DrawsEveryFormatAtEverySize) {
  using namespace pixelFormat;
  const Bytes table = randomBytes(4 << 14);
  for (const int indexed : {0, 4}) {
    const std::vector<Bytes> frames = film(indexed);
    PlainCinepak plain(width, height);
    for (const Bytes& each : frames) plain.read(each);
    for (const FourCharacterCode format : {32u, bgra, abgr, rgba, 24u, bgr24, 16u, little555,
                                           little565, 8u, grey8, "yuvs"_4cc, "yuvu"_4cc}) {
      for (const Scale scale : {Scale::same, Scale::doubled, Scale::halved}) {
        Screen screen({format, scale, format != little555});
        if (isYuv(screen.style.format) && (indexed || scale != Scale::same)) continue;
        SCOPED_TRACE(testing::Message()
                     << std::hex << format << " " << int(scale) << " " << indexed);
        Decoder decoder;
        for (const Bytes& each : frames) screen.show(decoder, each, table);
        expectPlainPixels(plain, screen, table);
      }
    }
  }
}

TEST(CinepakDecoder, KeepsItsCodebooksWhenTheDestinationChanges) {
  const Rectangle all{0, 0, height, width};
  const Bytes key = frame(0, {strip(0x10, all, codebook(0x20) + codebook(0x22) + vectors(0x30))});
  const Bytes next = frame(1, {strip(0x11, all, codebook(0x21) + codebook(0x23) + vectors(0x30))});
  Decoder decoder;
  // This screen is dropped, and the second one shows the next frame alone. Half of the entries in
  // that frame's codebooks come from the key frame, so the decoder must carry them over to another
  // format and size.
  Screen({pixelFormat::bgra}).show(decoder, key);
  Screen screen({pixelFormat::little565, Scale::doubled, true});
  screen.show(decoder, next);

  PlainCinepak plain(width, height);
  plain.read(key);
  plain.read(next);
  expectPlainPixels(plain, screen);
}

TEST(CinepakDecoder, DrawsNothingOfAFrameWhoseCodebooksAreUnsound) {
  const Rectangle r{0, 0, 8, width};
  const Bytes books = codebook(0x20) + codebook(0x22), blocks = vectors(0x30);
  // Drawable by itself. Where it stands before a faulty strip it must stay undrawn too, so
  // codebooks are checked before the first pixel.
  const Bytes good = strip(0x10, r, books + blocks);
  const std::pair<const char*, Bytes> cases[] = {
      {"unknown flags", frame(2, {good})},
      {"update in a key strip",
       frame(0, {good, strip(0x10, r, codebook(0x21) + codebook(0x22) + blocks)})},
      {"whole codebook in an update", frame(0, {strip(0x11, r, books + blocks)})},
      {"no V1 codebook", frame(0, {strip(0x10, r, codebook(0x20) + blocks)})},
      {"chunk of 3 bytes", frame(0, {strip(0x10, r, Bytes{0x77, 0, 0, 3} + books + blocks)})},
      {"chunk beyond the frame", frame(0, {strip(0x10, r, Bytes{0x20, 1, 0, 0} + books + blocks)})},
      {"strip without bounds", frame(0, {good, sized(0x10, {0, 0})})},
  };
  for (const auto& [name, data] : cases) {
    Decoder decoder;
    Screen screen({32});
    screen.show(decoder, data);
    EXPECT_TRUE(screen.isUntouched()) << name;
  }
}

TEST(CinepakDecoder, StaysWithinItsDataAndItsDestination) {
  // 300 entries are more than a codebook's 256. The other book has one black entry, to which
  // vectors of 0 point; grey8 stores black as 255, so 16 such bytes make a block.
  const Bytes books = sized(0x20, randomBytes(300 * 6)) + sized(0x22, Bytes(6, 0));
  const auto blocksDrawn = [](const Bytes& data) {
    Decoder decoder;
    Screen screen({pixelFormat::grey8});
    screen.show(decoder, data);
    return std::count(screen.pixels.begin(), screen.pixels.end(), 255) / 16.0;
  };
  const auto black = [&](Rectangle r, std::size_t blocks = 999) {
    return strip(0x10, r, books + sized(0x32, Bytes(blocks, 0)));
  };
  const Bytes row = black({0, 0, 4, width});
  // The strip has 24 blocks but vectors for 13.
  EXPECT_EQ(blocksDrawn(frame(0, {black({0, 0, 8, width}, 13)})), 13);
  // The four strips all give their top as 0 and are laid below each other; just three are drawn.
  EXPECT_EQ(blocksDrawn(frame(0, {row, row, row, row})), 3 * 12);
  // Blocks laid from -6 first lie inside at 2. From there 7 whole ones fit down to 30 and 11
  // across to 46.
  EXPECT_EQ(blocksDrawn(frame(0, {black({-6, -6, 70, 70})})), 7 * 11);
}

}  // namespace
