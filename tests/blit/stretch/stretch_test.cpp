// Copies that change size or dither. The plain calculation makes a picture of the destination's
// size, which is then copied as it is.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "support/plain_pixels.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

/// The source pixels under each destination pixel from `skipped` on, counted out one by one. At a
/// clipped edge a source pixel counts as used up when the balance is even.
std::vector<std::vector<int>> countOut(int from, int to, int skipped, int count) {
  std::vector<std::vector<int>> result;
  // The balance is the error term of a line-drawing walk, in doubled units: each source pixel adds
  // 2 * to and each destination pixel takes 2 * from. Shrinking 4 to 2 starts at -6, takes pixels
  // 0 and 1 to reach 2, falls back to -6 and takes 2 and 3. Enlarging 2 to 4 starts at -2 and
  // gives 0, 0, 1, 1.
  int balance = to < from ? to - 2 * from : -from, next = 0;
  std::vector<int> run;
  for (int i = 0; i < skipped + count; ++i) {
    // While the balance is not used up the last run stays, which is how enlarging repeats a pixel.
    // A tie moves on only at the first visible pixel: 2 to 3 gives 0, 0, 1 when nothing is
    // skipped, but 1, 1 for the last two when one is.
    if (i == 0 || balance < 0 || (balance == 0 && i == skipped)) {
      run.clear();
      // The last skipped pixel stops at a tie where others take one more. Shrinking 3 to 2 gives
      // {0, 1}, {2} when nothing is skipped; with one skipped, the hidden pixel takes only 0 and
      // the visible one gets {1, 2}. The loop runs at least once, so no run is empty.
      do {
        run.push_back(next++);
        balance += 2 * to;
      } while (balance < 0 || (balance == 0 && i != skipped - 1));
    }
    // Skipped pixels are walked too, since both the balance and the next source pixel carry over
    // from them.
    if (i >= skipped) result.push_back(run);
    balance -= 2 * from;
  }
  return result;
}

// Averages each of the three bytes separately and drops bits 24 and up. The list must not be
// empty, because its size is the divisor.
std::uint32_t average(const std::vector<std::uint32_t>& colors) {
  std::uint32_t result = 0;
  const auto count = static_cast<std::uint32_t>(colors.size());
  for (int shift = 0; shift < 24; shift += 8) {
    // Starting from half the count rounds halves up: 1 and 2 give (1 + 1 + 2) / 2 = 2.
    std::uint32_t sum = count / 2;
    for (const std::uint32_t color : colors) sum += color >> shift & 0xFF;
    result |= sum / count << shift;
  }
  return result;
}

// Spreads three five-bit components over three bytes, keeping their order.
std::uint32_t widen(std::uint32_t value) {
  std::uint32_t wide = 0;
  for (int i = 0; i < 3; ++i) {
    const std::uint32_t c = value >> 5 * i & 31;
    // Repeating the top bits at the bottom lets the range reach both ends: 31 becomes 255, 16
    // becomes 132 and 0 stays 0.
    wide |= (c << 3 | c >> 2) << 8 * i;
  }
  return wide;
}

// Gives a pixel as 0xRRGGBB whatever its depth, so that averages and comparisons can work on one
// form. Up to 8 bits the pixel is an index, which must lie within the map's table; table
// components have 16 bits, of which the upper byte counts.
std::uint32_t colorOf(const PixelMap& map, std::uint32_t pixel) {
  if (map.pixelSize > 8) return map.pixelSize == 16 ? widen(pixel) : pixel;
  const RGBTriple& c = (*map.colorTable)->entries[pixel].color;
  return static_cast<std::uint32_t>(c.red >> 8 << 16 | c.green >> 8 << 8 | c.blue >> 8);
}

constexpr int widthOf(const Rectangle& r) { return r.right - r.left; }
constexpr int heightOf(const Rectangle& r) { return r.bottom - r.top; }

/// Fills a picture that covers what is drawn of the whole destination rectangle: with indices when
/// it has the source's depth, else with colours.
void scale(const Image& source, const Rectangle& from, const Rectangle& to, const Image& scaled) {
  // The bounds of the picture are in destination coordinates and must lie within the destination
  // rectangle, or the skipped counts below would be negative.
  const Rectangle& drawn = scaled.pixels().bounds;
  const auto rows = countOut(heightOf(from), heightOf(to), drawn.top - to.top, heightOf(drawn));
  const auto columns = countOut(widthOf(from), widthOf(to), drawn.left - to.left, widthOf(drawn));
  // Indices cannot be averaged, so the highest one in a run wins. In a one-bit picture a single
  // set pixel is thus enough to set the result.
  const bool indices = scaled.map().pixelSize <= 8;
  for (int v = 0; v < heightOf(drawn); ++v) {
    for (int h = 0; h < widthOf(drawn); ++h) {
      std::vector<std::uint32_t> across;
      for (const int column : columns[h]) {
        std::vector<std::uint32_t> down;
        for (const int row : rows[v]) {
          const std::uint32_t pixel = source.pixels().get(from.left + column, from.top + row);
          down.push_back(indices ? pixel : colorOf(source.map(), pixel));
        }
        // Each column is averaged before the columns are, and this order shows in the rounding.
        // Columns {0, 1} and {0, 0} give 1 and 0, then 1; all four at once would give (2 + 1) / 4
        // = 0.
        across.push_back(indices ? std::ranges::max(down) : average(down));
      }
      scaled.pixels().set(drawn.left + h, drawn.top + v,
                          indices ? std::ranges::max(across) : average(across));
    }
  }
}

// The braces list top, left, bottom, right, and so do the rectangle constants in the tests.
// Rectangles that do not meet give a result that isEmpty() recognizes.
Rectangle common(const Rectangle& a, const Rectangle& b) {
  return {std::max(a.top, b.top), std::max(a.left, b.left), std::min(a.bottom, b.bottom),
          std::min(a.right, b.right)};
}

constexpr bool isEmpty(const Rectangle& r) { return r.left >= r.right || r.top >= r.bottom; }

/// What is drawn of a rectangle: all within the clip's box, unless the clip leaves the same columns
/// of each row.
Rectangle clipped(const Rectangle& rect, const Clip& clip) {
  Rectangle whole = common(rect, (*clip.region)->box);
  // These start values are the wrong way round on purpose: if no pixel is found they are handed
  // on, and isEmpty() then holds for the result.
  std::int16_t left = 32767, right = -32768;
  int count = 0;
  for (std::int16_t v = whole.top; v < whole.bottom; ++v) {
    for (std::int16_t h = whole.left; h < whole.right; ++h) {
      if (!clip.set.has(h, v)) continue;
      ++count;
      left = std::min(left, h);
      right = std::max<std::int16_t>(right, h + 1);
    }
  }
  // The count fills the span only if each row has all of its columns. Three rows that each leave
  // columns 2 to 4 count 9 = 3 * 3 and narrow the rectangle; one more pixel in a single row makes
  // 10 against 4 * 3, and the full width stays. The edge matters because both the scaling walk and
  // the dithering start there.
  if (count == 0 || count == (right - left) * heightOf(whole)) {
    whole.left = left;
    whole.right = right;
  }
  return whole;
}

/// Of a picture that the pixels' edge cuts, a rest of the source's size is copied as it is.
bool restIsUnscaled(const Rectangle& visible, const Rectangle& to, const Rectangle& from) {
  // The visible part is mapped back into the source, and sizes below one pixel count as one. An
  // uncut rectangle of the source's own size also answers true.
  Rectangle mapped = visible;
  MapRectBetweenRects(&mapped, &to, &from);
  return std::max(widthOf(mapped), 1) == widthOf(visible) &&
         std::max(heightOf(mapped), 1) == heightOf(visible);
}

// Compares within the bounds of the first argument, which the second must cover as well. It
// reports the first difference and stops, so that one failure does not flood the log.
bool samePixels(const Pixels& a, const Pixels& b) {
  for (int v = a.bounds.top; v < a.bounds.bottom; ++v)
    for (int h = a.bounds.left; h < a.bounds.right; ++h)
      if (a.get(h, v) != b.get(h, v)) {
        ADD_FAILURE() << "at " << h << ", " << v << std::hex << ": " << a.get(h, v) << ", not "
                      << b.get(h, v);
        return false;
      }
  return true;
}

void copyPixels(const Pixels& from, const Pixels& to) {
  // Copies whole rows, padding included, so both sides need the same bounds and the same row
  // length.
  std::memcpy(to.base, from.base, static_cast<std::size_t>(from.rowBytes * heightOf(from.bounds)));
}

// ---- Dithering ---------------------------------------------------------------------------------

struct Palette {
  int depth;
  const ColorLookupTable* colors;  // of indices
  // Bound when the palette is built, from the device that is current then. Callers must make the
  // right world current first.
  const InverseColorTable& inverse = **(*GetCurrentDevice())->inverseTable;

  const InverseTableTail& tail() const {
    // The tail follows the last cell. There is one cell for each combination of three components
    // of `resolution` bits, so a resolution of 4 puts the tail after 4096 cells.
    return *reinterpret_cast<const InverseTableTail*>(inverse.cells +
                                                      (std::size_t{1} << 3 * inverse.resolution));
  }
  // The depth is tested first, so that the tail is not consulted for direct pixels.
  bool onlyGreys() const { return depth <= 8 && tail().flags & 0x8000; }

  /// Greys are found by brightness, which then is all three components.
  std::uint32_t nearest(const std::array<int, 3>& c) const {
    if (depth == 16)
      return static_cast<std::uint32_t>(c[0] >> 3 << 10 | c[1] >> 3 << 5 | c[2] >> 3);
    // Only the first component is looked at, which is enough once the caller has made all three
    // the same. Dark values become 1, from 128 on they become 0.
    if (depth == 1) return c[0] < 128;
    if (onlyGreys()) return tail().links[c[0]];
    const int res = inverse.resolution, cut = 8 - res;
    // The upper bits of the components are joined into the cell's number. At a resolution of 4,
    // {0xFF, 0x80, 0x10} looks up cell 0xF81.
    return inverse.cells[c[0] >> cut << 2 * res | c[1] >> cut << res | c[2] >> cut];
  }

  // Gives the component that a chosen pixel really stands for, so that the caller can work out the
  // error.
  int shown(std::uint32_t pixel, int part) const {
    // The low three bits stay zero here, unlike in widen(): 31 counts as 248, so even full white
    // leaves an error of 7.
    if (depth == 16) return static_cast<int>(pixel >> (10 - 5 * part) & 31) << 3;
    const RGBTriple& c = colors->entries[pixel].color;
    return (part == 0 ? c.red : part == 1 ? c.green : c.blue) >> 8;
  }
};

/// Pushes each pixel's error ahead and down, row by row; errors that leave the drawn set are lost.
void ditherPlainly(const Image& source, const World& world, const Clip& clip,
                   const Rectangle& drawn) {
  const Pixels& to = world.pixels();
  const ColorLookupTable* const colors =
      to.depth <= 8 ? *(*(*GetCurrentDevice())->map)->colorTable : nullptr;
  const Palette palette{to.depth, colors};
  // Holds one error per drawn column, counted from drawn.left. An entry is read as the error from
  // the row above, then overwritten with the one for the row below.
  std::vector<std::array<int, 3>> below(static_cast<std::size_t>(widthOf(drawn)));
  for (int v = drawn.top; v < drawn.bottom; ++v) {
    // Rows alternate in direction, and the first drawn row goes right. Counting from drawn.top
    // rather than from zero makes the pattern depend on where drawing starts, so `drawn` has to
    // come from clipped().
    const int step = (v - drawn.top) % 2 == 0 ? 1 : -1;
    int h = step > 0 ? drawn.left : drawn.right - 1;
    // Starts at zero for each row, so what the last pixel of a row pushes ahead is dropped.
    std::array<int, 3> ahead{};
    for (int i = 0; i < widthOf(drawn); ++i, h += step) {
      std::array<int, 3>& stored = below[static_cast<std::size_t>(h - drawn.left)];
      if (!clip.set.has(h, v)) {
        // A pixel outside the clip neither passes on the error it would have received nor keeps it
        // for the row below.
        ahead = stored = {};
        continue;
      }
      const std::uint32_t color = source.pixels().get(h, v);
      std::array<int, 3> c{static_cast<int>(color >> 16), static_cast<int>(color >> 8 & 0xFF),
                           static_cast<int>(color & 0xFF)};
      // The weights add up to 16, so white stays 255, while pure red gives 1275 >> 4 = 79.
      if (palette.onlyGreys()) c.fill((5 * c[0] + 9 * c[1] + 2 * c[2]) >> 4);
      // Clamping loses whatever goes past the ends of the range, and it keeps the lookups in
      // nearest() within their tables.
      for (int k = 0; k < 3; ++k) c[k] = std::clamp(c[k] + stored[k] + ahead[k], 0, 255);
      const std::uint32_t pixel = palette.nearest(c);
      for (int k = 0; k < 3; ++k) {
        const int error = c[k] - palette.shown(pixel, k);
        // The two halves always add up to the whole error, and the odd unit goes down: 7 splits
        // into 3 and 4. A negative error rounds away from zero ahead: -7 splits into -4 and -3.
        ahead[k] = error >> 1;
        stored[k] = error - ahead[k];
      }
      to.set(h, v, pixel);
    }
  }
}

}  // namespace

TEST(DitheredCopies, SpreadErrorsOverWhatIsDrawn) {
  std::mt19937 random(8);
  constexpr Rectangle bounds{-2, 3, 25, 70};
  for (const FormatCase& to : formats) {
    // Palette packs 16-bit pixels as three times five bits and knows no deeper ones, so other
    // layouts have no plain counterpart here.
    if (to.depth > 16 || to.format == pixelFormat::big565) continue;
    const World world(to.format, bounds), expected(to.format, bounds);
    const Image source(bounds, 32, 32, nullptr);
    for (int round = 0; round < 20; ++round) {
      source.pixels().fill(random);
      if (round % 2) {  // soft colours show more than noise
        for (int v = bounds.top; v < bounds.bottom; ++v)
          for (int h = bounds.left; h < bounds.right; ++h)
            source.pixels().set(h, v, static_cast<std::uint32_t>(h * 0x30201 + v * 0x10003));
      }
      world.pixels().fill(random);
      // Both worlds start with the same noise, so a pixel drawn outside the clip or the rectangle
      // shows up as a difference.
      copyPixels(world.pixels(), expected.pixels());
      const Rectangle rect = randomRectangle(random, bounds);
      const Clip clip{randomSet(random, bounds, round % 4 == 0 ? 1 : 5)};
      const Rectangle drawn = clipped(rect, clip);
      // This must come before ditherPlainly(), which sizes its row of errors by the width. An
      // empty result has a width of -65535, which would turn into a huge size.
      if (isEmpty(drawn)) continue;
      ditherPlainly(source, expected, clip, drawn);
      SetCurrentPortAndDevice(world.port(), nullptr);
      TransferBits(source.bitmap(), &world.port()->bitmap, &rect, &rect, ditherCopy, clip.region);
      ASSERT_TRUE(samePixels(world.pixels(), expected.pixels())) << to.format << " round " << round;
      // The next round's ditherPlainly() takes its tables from the current device, so the expected
      // world has to be current again by then.
      SetCurrentPortAndDevice(expected.port(), nullptr);
    }
  }
}

TEST(DitheredCopies, KeepOneBitMasksInPlace) {
  std::mt19937 random(26);
  constexpr Rectangle bounds{0, 0, 12, 200};
  const World world(8, bounds);
  const Image black(bounds, 32, 32, nullptr), mask(bounds, 1, 1, nullptr);
  for (int round = 0; round < 60; ++round) {
    mask.pixels().fill(random);
    world.pixels().fill(random);
    const Clip clip{randomSet(random, bounds, 1 + round % 3)};
    const Rectangle rect = randomRectangle(random, bounds);
    ASSERT_TRUE(drawsAs(
        world,
        [&](int h, int v, std::uint32_t old) {
          // The mask is read at the destination's own coordinates, as all three rectangles are the
          // same. Drawn pixels all get the same index, so a mask that slips sideways, as rows run
          // in alternating directions, cannot hide behind the colours.
          const bool drawn = contains(rect, h, v) && clip.set.has(h, v) && mask.pixels().get(h, v);
          return drawn ? 255 : old;
        },
        [&] {
          CopyDeepMaskedBits(black.bitmap(), mask.bitmap(), &world.port()->bitmap, &rect, &rect,
                             &rect, ditherCopy, clip.region);
        }));
  }
}

TEST(DitheredCopies, ChangeNothingWithinADepth) {
  std::mt19937 random(24);
  constexpr Rectangle bounds{0, 0, 9, 30};
  for (const FourCharacterCode format : {FourCharacterCode{16}, pixelFormat::little555}) {
    const World world(format, bounds);
    const Image source(bounds, 16, 16, nullptr);
    source.pixels().fill(random);
    // With five bits per component on both sides there is no error to spread, so each pixel must
    // arrive with its value unchanged, in either byte order.
    EXPECT_TRUE(drawsAs(
        world, [&](int h, int v, std::uint32_t) { return source.pixels().get(h, v); },
        [&] {
          TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, ditherCopy,
                       nullptr);
        }));
  }
}

TEST(DitheredCopies, GiveOperatorsWhatIsShown) {
  std::mt19937 random(21);
  constexpr Rectangle bounds{0, 0, 16, 50};
  constexpr RGBTriple light{0xFFFF, 0xF800, 0x9000};
  for (const FormatCase& to : {FormatCase{4, 4}, {8, 8}, {16, 16}}) {
    const World world(to.format, bounds), expected(to.format, bounds), dithered(to.format, bounds);
    const Image source(bounds, 32, 32, nullptr);
    for (const int mode : {1, 2, 3, 5, 6, 7, 33, 34, 36, 37, 39}) {
      source.pixels().fill(random);
      world.pixels().fill(random);
      // Operators combine with what is already there, so both destinations must start out the
      // same.
      copyPixels(world.pixels(), expected.pixels());
      const auto copy = [&](const BitmapRecord* from, const World& onto, int how) {
        SetCurrentPortAndDevice(onto.port(), nullptr);
        // A copy that only dithers keeps the port's own background, since copies colorize with it.
        // The port must be current before its colour is set.
        if (how & ~ditherCopy) SetBackgroundRGB(&light);
        TransferBits(from, &onto.port()->bitmap, &bounds, &bounds, static_cast<std::int16_t>(how),
                     nullptr);
      };
      copy(source.bitmap(), dithered, ditherCopy);
      // Applying the operator to an already dithered picture is the reference. The single call
      // that follows must give the same, which means that the operator sees the pixels as shown
      // and not the 32-bit colours.
      copy(&dithered.port()->bitmap, expected, mode);
      copy(source.bitmap(), world, mode | ditherCopy);
      ASSERT_TRUE(samePixels(world.pixels(), expected.pixels())) << to.format << " mode " << mode;
    }
  }
}

TEST(DitheredCopies, ColorizeDirectPixelsAfterTheySpread) {
  constexpr Rectangle bounds{0, 0, 4, 20};
  constexpr RGBTriple red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF};
  for (const FormatCase& to : {FormatCase{8, 8}, {16, 16}}) {
    const World world(to.format, bounds), black(32, bounds);
    // Painting goes to the current port, so the source has to be made current before it is filled.
    SetCurrentPortAndDevice(black.port(), nullptr);
    PaintRectangle(&bounds);
    for (const int mode : {sourceCopy, notSourceCopy}) {
      SetCurrentPortAndDevice(world.port(), nullptr);
      SetForegroundRGB(&red);
      SetBackgroundRGB(&blue);
      TransferBits(&black.port()->bitmap, &world.port()->bitmap, &bounds, &bounds,
                   static_cast<std::int16_t>(mode | ditherCopy), nullptr);
      // Black takes the foreground, or the background when the copy inverts. The source is
      // uniform, so one pixel inside the bounds stands for the rest. The expected value is looked
      // up while the world is still current.
      EXPECT_EQ(world.pixels().get(7, 2), ColorToPixelValue(mode == sourceCopy ? &red : &blue))
          << to.format << " mode " << mode;
    }
  }
}

TEST(DitheredCopies, ColorizeIndicesBeforeTheySpread) {
  std::mt19937 random(22);
  constexpr Rectangle bounds{0, 0, 16, 50};
  constexpr std::uint32_t dark = 0x604010, light = 0xE0F0C0;
  // Moves each byte of 0xRRGGBB to the upper half of a 16-bit component: 0x604010 becomes {0x6000,
  // 0x4000, 0x1000}.
  const auto triple = [](std::uint32_t c) {
    return RGBTriple{static_cast<std::uint16_t>(c >> 16 << 8),
                     static_cast<std::uint16_t>(c & 0xFF00), static_cast<std::uint16_t>(c << 8)};
  };
  const RGBTriple fore = triple(dark), back = triple(light);
  PixelSet all(bounds);
  all.toggle(bounds);
  const Clip everywhere{all};
  for (const FormatCase& to : {FormatCase{1, 1}, {8, 8}, {16, 16}}) {
    const World world(to.format, bounds), expected(to.format, bounds);
    ColorLookupTable** const colors = randomColors(random, 4);
    const Image source(bounds, 4, 4, colors), colored(bounds, 32, 32, nullptr);
    source.pixels().fill(random);
    for (const int mode : {sourceCopy, notSourceCopy}) {
      for (int v = 0; v < bounds.bottom; ++v) {
        for (int h = 0; h < bounds.right; ++h) {
          const std::uint32_t c = colorOf(source.map(), source.pixels().get(h, v));
          // Each bit set in the source colour comes from the background and each clear bit from
          // the foreground; inverting swaps the two. Source 0xFF0000 gives 0xE04010, or 0x60F0C0
          // when inverted.
          colored.pixels().set(
              h, v, mode == sourceCopy ? (c & light) | (~c & dark) : (c & dark) | (~c & light));
        }
      }
      // ditherPlainly() builds its palette from the current device, so the switch has to come
      // first.
      SetCurrentPortAndDevice(expected.port(), nullptr);
      ditherPlainly(colored, expected, everywhere, bounds);
      SetCurrentPortAndDevice(world.port(), nullptr);
      SetForegroundRGB(&fore);
      SetBackgroundRGB(&back);
      TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds,
                   static_cast<std::int16_t>(mode | ditherCopy), nullptr);
      EXPECT_TRUE(samePixels(world.pixels(), expected.pixels())) << to.format << " mode " << mode;
    }
    DisposeColorTable(colors);
  }
}

TEST(StretchedCopies, LetClientsMatchEachSourcePixel) {
  std::mt19937 random(23);
  constexpr Rectangle bounds{0, 0, 8, 40}, half{0, 0, 4, 20};
  // Returning 1 tells the caller that the colour has been matched. The mask keeps the value below
  // 128, which fits an 8-bit index: green 0xC800 gives 0x48.
  const ColorSearchProc greenOnly = [](RGBTriple* color, std::uint32_t* value) -> std::uint8_t {
    *value = color->green >> 8 & 0x7F;
    return 1;
  };
  for (const FormatCase& to : {FormatCase{8, 8}, {16, 16}, {32, 32}}) {
    const World world(to.format, bounds);
    AddColorSearchProc(greenOnly);
    const Palette palette{to.depth,
                          to.depth == 8 ? *(*(*GetCurrentDevice())->map)->colorTable : nullptr};
    for (const FormatCase& from : {FormatCase{16, 16}, {32, 32}}) {
      const Image source(half, from.format, from.depth, nullptr);
      source.pixels().fill(random);
      EXPECT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t) {
            // The destination is twice as high and twice as wide, so halving the coordinates finds
            // the source pixel.
            const std::uint32_t color = colorOf(source.map(), source.pixels().get(h / 2, v / 2));
            const std::uint32_t match = color >> 8 & 0x7F;
            // Direct destinations get the client's value as it is. For 8 bits the value is an
            // index whose colour is looked up once more after stretching, so a different index may
            // come out. Palette has no colours to show at 32 bits, so this return must come first.
            if (to.depth > 8) return match;
            return palette.nearest(
                {palette.shown(match, 0), palette.shown(match, 1), palette.shown(match, 2)});
          },
          [&] {
            TransferBits(source.bitmap(), &world.port()->bitmap, &half, &bounds, sourceCopy,
                         nullptr);
          }))
          << "from " << from.format << " to " << to.format;
    }
    RemoveColorSearchProc(greenOnly);
  }
}

TEST(StretchedCopies, AgreeWithPlainScalingThenCopying) {
  std::mt19937 random(3);
  constexpr Rectangle bounds{-3, 5, 22, 75}, sourceBounds{2, -7, 44, 95};
  constexpr RGBTriple dark{0x6000, 0x0800, 0x1000}, light{0xFFFF, 0xF800, 0x9000}, black{},
      white{0xFFFF, 0xFFFF, 0xFFFF};
  constexpr std::int16_t modes[] = {0, 1, 2, 3, 4, 5, 6, 7, 0, 33, 36, 37};
  for (const FormatCase& to : formats) {
    if (to.format == pixelFormat::big565) continue;
    const World world(to.format, bounds), expected(to.format, bounds);
    const bool greys = to.format < 8 || to.format == 40;
    for (const FormatCase& from : formats) {
      ColorLookupTable** colors = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
      const Image source(sourceBounds, from.format, from.depth, colors);
      for (int round = 0; round < 24; ++round) {
        // Greys that an operator has made are found by brightness here, by a coarser table when an
        // equal copy has made them.
        const bool combinesColors =
            modes[round % 12] >= blendMode || (modes[round % 12] % 2 != 0 && from.depth > 1);
        const bool differs = greys && (!colors || combinesColors);
        // The list has 12 modes and there are 24 rounds, so each mode runs once in black and white
        // and once colorized, except where `differs` forces a plain copy.
        const std::int16_t mode = differs ? std::int16_t{sourceCopy} : modes[round % 12];
        const bool plain = round < 12 || differs;
        source.pixels().fill(random);
        world.pixels().fill(random);
        copyPixels(world.pixels(), expected.pixels());
        // This range reaches beyond the world on all sides, so that some rectangles are cut by the
        // edge of the pixels.
        const Rectangle rect = randomRectangle(random, {-9, -5, 30, 90});
        const Rectangle sourceRect = randomRectangle(random, sourceBounds);
        const Clip clip{randomSet(random, bounds, round % 3 == 0 ? 1 : 4)};
        const Rectangle visible = common(rect, bounds), drawn = clipped(visible, clip);
        if (isEmpty(drawn) || restIsUnscaled(visible, rect, sourceRect)) continue;
        // Covers only the drawn part. Indexed sources keep their depth and table, so that scale()
        // picks indices; all others become 32-bit colours.
        const Image scaled(drawn, colors ? from.format : 32, colors ? from.depth : 32, colors);
        scale(source, sourceRect, rect, scaled);
        const auto copy = [&](const World& world, const Image& image, const Rectangle& imageRect,
                              const Rectangle& worldRect) {
          SetCurrentPortAndDevice(world.port(), nullptr);
          SetForegroundRGB(plain ? &black : &dark);
          SetBackgroundRGB(plain ? &white : &light);
          TransferBits(image.bitmap(), &world.port()->bitmap, &imageRect, &worldRect, mode,
                       clip.region);
        };
        // Source and destination rectangles are equal here, so this copy no longer changes the
        // size, while mode, colours and clip are the same as in the copy under test.
        copy(expected, scaled, drawn, drawn);
        copy(world, source, sourceRect, rect);
        ASSERT_TRUE(samePixels(world.pixels(), expected.pixels()))
            << "from " << from.format << " to " << to.format << " mode " << mode << " round "
            << round << " " << widthOf(sourceRect) << " x " << heightOf(sourceRect) << " to "
            << widthOf(rect) << " x " << heightOf(rect) << " at " << rect.left << " " << rect.top
            << " drawn " << drawn.left << " " << drawn.top << " " << drawn.right << " "
            << drawn.bottom;
      }
      if (colors) DisposeColorTable(colors);
    }
  }
}

TEST(StretchedCopies, LeaveOutTheKeyColorOnFewColors) {
  std::mt19937 random(12);
  constexpr Rectangle bounds{0, 0, 4, 4}, smaller{1, 1, 3, 3}, larger{0, 0, 8, 8};
  for (const FourCharacterCode format : {16, 32}) {
    const World source(format, bounds);
    for (const FourCharacterCode few : {2, 4, 8, 34, 36, 40}) {
      const World world(few);
      world.pixels().fill(random);
      for (int round = 0; round < 200; ++round) {
        // Multiplying by 0x101 repeats the byte, so 0xAB becomes 0xABAB.
        const auto level = [&] { return static_cast<std::uint16_t>((random() & 0xFF) * 0x101); };
        const RGBTriple key{level(), level(), level()};
        SetCurrentPortAndDevice(source.port(), nullptr);
        SetBackgroundRGB(&key);
        // Erasing fills the source with the key, so nothing at all may be drawn at any of the
        // three sizes. A 16-bit source keeps five bits per component, and by widen() a stored 0xAB
        // would read back as 0xAD, yet it must still count as the key.
        EraseRectangle(&bounds);
        SetCurrentPortAndDevice(world.port(), nullptr);
        SetBackgroundRGB(&key);
        for (const Rectangle& to : {bounds, smaller, larger})
          ASSERT_TRUE(drawsAs(
              world, [](int, int, std::uint32_t old) { return old; },
              [&] {
                TransferBits(&source.port()->bitmap, &world.port()->bitmap, &bounds, &to,
                             transparentMode, nullptr);
              }))
              << format << " into " << few;
      }
    }
  }
}

TEST(StretchedCopies, TakeMasksOfAnySize) {
  std::mt19937 random(12);
  constexpr Rectangle bounds{0, 0, 20, 60}, maskBounds{-4, 3, 30, 50};
  for (const FormatCase& to : {FormatCase{1, 1}, {8, 8}, {16, 16}, {32, 32}}) {
    const World whole(to.format, bounds), world(to.format, bounds);
    const Image source(bounds, 32, 32, nullptr), mask(maskBounds, 1, 1, nullptr);
    for (int round = 0; round < 24; ++round) {
      source.pixels().fill(random);
      mask.pixels().fill(random);
      world.pixels().fill(random);
      const Rectangle rect = randomRectangle(random, bounds),
                      sourceRect = round % 3 ? randomRectangle(random, bounds) : rect,
                      maskRect = randomRectangle(random, maskBounds);
      const Image flat(rect, 1, 1, nullptr);
      // Scaling by the highest index means that a destination pixel is drawn as soon as one mask
      // pixel under it is set.
      scale(mask, maskRect, rect, flat);
      // The unmasked copy supplies the colours. `whole` is not refilled between rounds, but it is
      // read only within `rect`, which has just been drawn.
      TransferBits(source.bitmap(), &whole.port()->bitmap, &sourceRect, &rect, sourceCopy, nullptr);
      ASSERT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            const bool drawn = contains(rect, h, v) && flat.pixels().get(h, v);
            return drawn ? whole.pixels().get(h, v) : old;
          },
          [&] {
            CopyDeepMaskedBits(source.bitmap(), mask.bitmap(), &world.port()->bitmap, &sourceRect,
                               &maskRect, &rect, sourceCopy, nullptr);
          }))
          << to.format << " round " << round;
    }
  }
}

TEST(StretchedCopies, ReadTheirOwnWorldBeforeTheyDrawOverIt) {
  std::mt19937 random(13);
  constexpr Rectangle bounds{0, 0, 24, 70};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;
    const World world(format.format, bounds);
    const World expected(format.format, bounds);
    for (int round = 0; round < 8; ++round) {
      world.pixels().fill(random);
      copyPixels(world.pixels(), expected.pixels());
      // A separate snapshot gives the reference copy a source that its own drawing cannot change.
      const World before(format.format, bounds);
      copyPixels(world.pixels(), before.pixels());
      const Rectangle from = randomRectangle(random, bounds), to = randomRectangle(random, bounds);
      const auto copy = [&](const World& source, const World& destination) {
        SetCurrentPortAndDevice(destination.port(), nullptr);
        TransferBits(&source.port()->bitmap, &destination.port()->bitmap, &from, &to,
                     round % 2 ? ditherCopy : sourceCopy, nullptr);
      };
      copy(before, expected);
      // Source and destination are the same pixels, and the two rectangles may overlap. A row that
      // is overwritten before it has been read would differ from the copy out of the snapshot.
      copy(world, world);
      ASSERT_TRUE(samePixels(world.pixels(), expected.pixels())) << format.format;
    }
  }
}

TEST(StretchedCopies, HaveNoOtherColorsWhereTheImageEnds) {
  std::mt19937 random(14);
  constexpr Rectangle bounds{0, 0, 20, 30}, around{-20, -30, 40, 60};
  for (const int depth : {16, 32}) {
    const World world(static_cast<FourCharacterCode>(depth), bounds);
    Image source(bounds, static_cast<FourCharacterCode>(depth), depth, nullptr);
    // With the same byte everywhere all pixels are equal, and an average of equal colours is that
    // colour again. Anything read from beyond the image would therefore stand out.
    std::ranges::fill(source.memory(), 0x6D);
    for (int round = 0; round < 200; ++round) {
      // The source rectangle may lie partly or wholly outside the image. Whatever part of it is
      // drawn, the world must look as before.
      const Rectangle from = randomRectangle(random, around), to = randomRectangle(random, bounds);
      const Clip clip{randomSet(random, bounds, 1)};
      copyPixels(source.pixels(), world.pixels());
      ASSERT_TRUE(drawsAs(
          world, [](int, int, std::uint32_t old) { return old; },
          [&] {
            TransferBits(source.bitmap(), &world.port()->bitmap, &from, &to, sourceCopy,
                         clip.region);
          }))
          << depth << " round " << round;
    }
  }
}

TEST(StretchedCopies, KeepToTheirPixelsWithWildRectangles) {
  // The wide rectangle is 65535 pixels across, which as a signed 16-bit number would be -1, so
  // sizes have to be worked out in wider integers.
  constexpr Rectangle bounds{0, 0, 10, 30}, everything{-32768, -32768, 32767, 32767};
  for (const FormatCase& format : {FormatCase{1, 1}, {8, 8}, {16, 16}, {32, 32}}) {
    const World world(format.format, bounds);
    const Image source(bounds, format.format, format.depth, nullptr);
    for (const std::int16_t mode : {sourceCopy, ditherCopy}) {
      // Nothing is compared afterwards: the copies only have to return without touching memory
      // outside the pixels. The first one shrinks from far beyond the image, the second enlarges
      // far beyond the world.
      TransferBits(source.bitmap(), &world.port()->bitmap, &everything, &bounds, mode, nullptr);
      TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &everything, mode, nullptr);
    }
  }
}
