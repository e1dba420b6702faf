// Copies of equal size against a plain calculation, pixel by pixel.

#include <gtest/gtest.h>

#include <algorithm>

#include "support/plain_pixels.h"
#include "support/test_images.h"

using namespace lumenfold;
using namespace lumenfold::plain;

namespace {

// Predicts what a transfer should leave in each pixel and compares the library's drawing with that
// prediction. Model::combine takes a source value and the old destination value through the
// boolean modes; ArithmeticModel adds the modes that compute with components and falls back on
// combine for a one-bit world. Both look up the tables of the current device, so a model has to be
// built and evaluated while the world drawn into is current. Most comparisons go through drawsAs,
// which gets one function giving the expected pixel and another that draws. Some tests have no
// model and compare two drawings that must come out alike. The random generators have fixed seeds,
// so a failing round can be repeated.
constexpr RGBTriple black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};

// ---- The plain calculation ---------------------------------------------------------------------

std::uint32_t pack(const RGBTriple& c, int bits) {
  // Keeps the top bits of each 16-bit component, with red highest and blue lowest. With 5 bits,
  // cut is 11: white gives 31 in each place, which is 0x7FFF.
  const int cut = 16 - bits;
  return static_cast<std::uint32_t>(c.red >> cut << 2 * bits | c.green >> cut << bits |
                                    c.blue >> cut);
}

/// Bits of one value where `ink` is set, of the other elsewhere.
std::uint32_t mix(std::uint32_t ink, std::uint32_t set, std::uint32_t clear) {
  // Works on each bit separately, so ink may be a whole colour and not just all ones or all zeros.
  // With ink 0xF0, set 0xAA and clear 0x55 the result is 0xA5.
  return (ink & set) | (~ink & clear);
}

// Puts the light colour where the source has ones and the dark one where it has zeros. White
// becomes light, black becomes dark, and with dark black and light white a colour stays as it is.
RGBTriple mixColors(const RGBTriple& c, const RGBTriple& dark, const RGBTriple& light) {
  const auto each = [](std::uint16_t x, std::uint16_t d, std::uint16_t l) {
    return static_cast<std::uint16_t>(mix(x, l, d));
  };
  return {each(c.red, dark.red, light.red), each(c.green, dark.green, light.green),
          each(c.blue, dark.blue, light.blue)};
}

/// What becomes of a pixel when drawn into the current world.
struct Model {
  // The low two bits choose the operation and bit 4 inverts the source: 0 replaces the
  // destination, 1 puts in the foreground, 2 inverts the destination, 3 puts in the background.
  int mode;
  int sourceDepth, depth;
  const ColorLookupTable* sourceColors;
  RGBTriple fore, back;
  // Converted once, when the model is initialized, for the device that is current then. These
  // members must stay below fore and back, because initializers run in the order of declaration.
  std::uint32_t forePixel = ColorToPixelValue(&fore), backPixel = ColorToPixelValue(&back);

  // Above 8 bits a pixel holds its colour components; up to 8 it is an index into a colour table.
  bool direct() const { return depth > 8; }
  // Bits per component of the source. Indexed sources count as 8, the precision at which their
  // colours are then compared.
  int sourceBits() const { return sourceDepth == 16 ? 5 : 8; }
  // Tells whether the port's colours change the outcome for this kind of mode. Copying depends on
  // both, kind 1 on the foreground and kind 3 on the background; kind 2 uses neither, so the last
  // branch gives false.
  bool colorizes() const {
    const bool plainFore = fore == black, plainBack = back == white;
    const int kind = mode & 3;
    return kind == 0 ? !plainFore || !plainBack : kind == 1 ? !plainFore : kind == 3 && !plainBack;
  }

  // The weights 5, 9 and 2 add up to 16, so the result has four bits more than a component. White
  // with 8 bits gives 16 * 255 = 4080, and half of the range is 2048.
  static std::uint32_t luminance(std::uint32_t color, int bits) {
    const std::uint32_t m = (1u << bits) - 1;
    return 5 * (color >> 2 * bits & m) + 9 * (color >> bits & m) + 2 * (color & m);
  }

  std::uint32_t match(const RGBTriple& c) const {
    // In a one-bit world 1 is black, so a colour darker than half gives 1. The components have 16
    // bits here, the sum stays below 1 << 20, and the limit is half of that.
    if (depth == 1) return 5u * c.red + 9u * c.green + 2u * c.blue < 1u << 19;
    return ColorToPixelValue(&c);
  }

  /// A direct colour as an index of the world.
  std::uint32_t nearest(std::uint32_t color, int bits, bool throughGrey) const {
    // The same halfway test as in match, at the precision of the pixel: with 8 bits the limit is 1
    // << 11, with 5 bits 1 << 8.
    if (depth == 1) return luminance(color, bits) < 1u << (bits + 3);
    const InverseColorTable& table = **(*GetCurrentDevice())->inverseTable;
    const int res = table.resolution;
    // The tail follows directly after the cells, of which there is one for each combination of
    // three components with res bits. With res 4 that is 1 << 12 cells.
    const auto& tail =
        *reinterpret_cast<const InverseTableTail*>(table.cells + (std::size_t{1} << 3 * res));
    if (throughGrey && tail.flags & 0x8000) {
      // Five-bit components are taken as 8 bits straight out of the pixel, so the low three bits
      // of red come from green, those of green from blue, and those of blue are zero. This differs
      // from widened: 0x7FFF becomes 0xFFFFF8, whose luminance is 4066, and so link 254 is taken.
      if (bits == 5)
        color = (color >> 7 & 0xFF) << 16 | (color >> 2 & 0xFF) << 8 | (color << 3 & 0xFF);
      return tail.links[luminance(color, 8) >> 4];
    }
    // Each component loses its low bits until res are left, and the three together form the cell's
    // number. With 5 bits and res 4, the components 31, 0 and 16 become 15, 0 and 8, which is cell
    // 15 * 256 + 8 = 3848. The resolution must not exceed bits, or cut would be negative.
    const std::uint32_t m = (1u << bits) - 1;
    const int cut = bits - res;
    return table.cells[(color >> 2 * bits & m) >> cut << 2 * res |
                       (color >> bits & m) >> cut << res | (color & m) >> cut];
  }

  static std::uint32_t widened(std::uint32_t color) {
    std::uint32_t wide = 0;
    // The top bits of a component are repeated below it, so that 31 becomes 255 and not 248; 16
    // becomes 132.
    for (int i = 0; i < 3; ++i) {
      const std::uint32_t c = color >> 5 * i & 31;
      wide |= (c << 3 | c >> 2) << 8 * i;
    }
    return wide;
  }

  std::uint32_t fromDirect(std::uint32_t s, bool plainCopy) const {
    // Called for sources deeper than 8 bits. An indexed world needs the inverse table, and only a
    // plain copy may go through the grey links.
    if (!direct()) return nearest(s, sourceBits(), plainCopy);
    if (sourceDepth == 16 && depth != 16) return widened(s);
    // Narrowing drops the low three bits of each component without rounding, and also the byte
    // above the colour: 0xFF0000 becomes 0x7C00.
    if (sourceDepth != 16 && depth == 16)
      return (s >> 19 & 31) << 10 | (s >> 11 & 31) << 5 | (s >> 3 & 31);
    return s;
  }

  /// What an index of the world shows, in the source's colours.
  std::uint32_t shown(std::uint32_t pixel) const { return shown(pixel, sourceBits()); }
  // The pixel is used as the position in the table of the current device, and the colour found
  // there is packed at the given precision, so it can be compared with a direct pixel.
  static std::uint32_t shown(std::uint32_t pixel, int bits) {
    return pack((*(*(*GetCurrentDevice())->map)->colorTable)->entries[pixel].color, bits);
  }

  /// Of a colour that the world has, or the nearest.
  std::uint32_t indexOf(std::uint32_t color) const {
    // The inverse table works at a lower precision and may return a neighbour even though the
    // exact colour is in the table. So its answer is checked first, then the table is searched,
    // and the first exact entry wins. Without one, the neighbour stands.
    const std::uint32_t index = nearest(color, 8, true);
    if (shown(index, 8) == color) return index;
    for (std::uint32_t i = 0; i < 1u << depth; ++i)
      if (shown(i, 8) == color) return i;
    return index;
  }

  std::uint32_t combine(std::uint32_t s, std::uint32_t d) const {
    const int kind = mode & 3;
    const bool inverts = mode & 4, oneBit = sourceDepth == 1;
    if (kind == 0 && sourceDepth <= 8) {  // the colours are mixed before they are matched
      // Black in the source's table takes the foreground and white the background; inverting swaps
      // the two. Colours between them are mixed bit by bit, and only the result is matched to the
      // world.
      const RGBTriple& c = sourceColors->entries[s].color;
      return match(inverts ? mixColors(c, back, fore) : mixColors(c, fore, back));
    }
    // A direct source in an indexed world must be coloured before it becomes an index, since
    // mixing the bits of two indexes would give unrelated entries. An uncoloured copy skips this
    // and is matched further below.
    if (kind == 0 && !direct() && (inverts || colorizes())) {
      std::uint32_t light = s;
      // In a one-bit world the source is reduced to black or white first. A 1 from nearest means
      // black, so light becomes zero and the foreground's colour is chosen whole, not mixed.
      if (depth == 1) light = nearest(s, sourceBits(), false) ? 0 : ~0u;
      return nearest(inverts ? mix(light, shown(forePixel), shown(backPixel))
                             : mix(light, shown(backPixel), shown(forePixel)),
                     sourceBits(), false);
    }
    // Kept because s is turned into a pixel of the world below, while the combination through
    // colours still needs the source's own value.
    const std::uint32_t color = s;
    if (oneBit && depth > 1) {
      // A one-bit source counts as ink or no ink, whatever its colour table says. In a direct
      // world a set bit gives 0, in an indexed one all ones; after the inversion further down,
      // both are full ink.
      s = (s != 0) == direct() ? 0 : ~0u;
    } else {
      // For a direct source the grey links are allowed only in mode 0, the plain copy without
      // inversion.
      s = sourceDepth <= 8 ? match(sourceColors->entries[s].color) : fromDirect(s, mode == 0);
    }
    // Beyond one bit, colours are combined: an index says nothing.
    const bool throughColors = kind % 2 != 0 && !direct() && depth > 1 && !oneBit;
    // Kind 3 draws with the background, kind 1 with the foreground. The other kinds don't use this
    // value.
    const std::uint32_t operand = kind == 3 ? backPixel : forePixel;
    if (throughColors) {
      // All three colours are brought to 8 bits per component. An indexed source contributes the
      // colour its matched entry shows in the world, not the one in its own table; a direct one
      // contributes its own, without the top byte.
      const std::uint32_t light = sourceDepth <= 8    ? shown(s, 8)
                                  : sourceDepth == 16 ? widened(color)
                                                      : color & 0xFFFFFF;
      const std::uint32_t under = shown(d, 8), over = shown(operand, 8);
      // Where the source is light the destination stays, and where it is dark the operand comes
      // in. White therefore leaves the pixel alone and black replaces it completely.
      const std::uint32_t result = mix(inverts ? light ^ 0xFFFFFF : light, under, over);
      // A table may hold the same colour twice. When the result equals one of the two inputs, that
      // input's index is returned instead of another entry that looks the same.
      return result == under ? d : result == over ? operand : indexOf(result);
    }
    // From here on a one in ink means dark. Direct pixels have their ones in light colours and are
    // inverted; indexes are taken as they are.
    std::uint32_t ink = direct() ? ~s : s;
    if (inverts) ink = ~ink;
    // Copying with a black foreground and a white background returns a direct source's colour:
    // where ink is set the foreground gives zeros, elsewhere the background gives its ones. Kind 2
    // flips the destination's bits under the ink, and the others put in the operand there.
    return kind == 0 ? mix(ink, forePixel, backPixel) : kind == 2 ? ink ^ d : mix(ink, operand, d);
  }
};

/// Modes 32 to 39 and 50.
struct ArithmeticModel : Model {
  // Must follow the base's members, because the tests initialize this as an aggregate, with the
  // Model in inner braces first.
  RGBTriple weights, highlightColor;

  // The precision of the computation. A 16-bit world always has 5 bits per component; an indexed
  // world takes over the precision of its source, which keeps it equal to sourceBits there.
  int bits() const { return depth == 16 || (!direct() && sourceDepth == 16) ? 5 : 8; }

  std::uint32_t component(std::uint32_t s, std::uint32_t d, std::uint32_t weight) const {
    // Weights have 16 bits and are cut to the component's size when they serve as a limit: 0x7F00
    // is 127 with 8 bits and 15 with 5.
    const std::uint32_t most = (1u << bits()) - 1, limit = weight >> (16 - bits());
    switch (mode) {
      case blendMode:
        // A weighted average, rounded down. With s 200, d 100 and weight 0x4000 it is 50 + 75 =
        // 125.
        return s == d ? s : (s * weight + d * (0x10000 - weight)) >> 16;
      case addPinMode:
        // The sum is held at the weight, not at the largest component: 200 + 100 with a limit of
        // 127 gives 127.
        return std::min(s + d, limit);
      case addOverMode:
        // Overflow wraps around within the component and never carries into its neighbour: 200 +
        // 100 gives 44 with 8 bits.
        return (s + d) & most;
      case subtractPinMode:
        // Compared as a sum, since d - s is unsigned and would wrap below zero. With d 50, s 30
        // and limit 40, 50 is less than 70, so the result is 40.
        return d < s + limit ? limit : d - s;
      case addMaxMode:
        return std::max(s, d);
      case subtractOverMode:
        return (d - s) & most;
      default:
        return std::min(s, d);
    }
  }

  std::uint32_t combineArithmetic(std::uint32_t s, std::uint32_t d) const {
    if (depth == 1) {
      // One bit leaves nothing to compute with, so each mode stands for a boolean one, found by
      // its low three bits: 32 becomes 0, 33 becomes 3, and 50 becomes 2, which inverts. The copy
      // of the base keeps the pixel values already converted.
      constexpr int onOneBit[] = {0, 3, 2, 1, 1, 3, 2, 1};
      Model other = *this;
      other.mode = onOneBit[mode & 7];
      return other.combine(s, d);
    }
    // The source as a pixel of the world. Transparency and highlighting compare these values, so
    // colours that fall on the same index count as equal.
    const std::uint32_t value =
        sourceDepth <= 8 ? match(sourceColors->entries[s].color) : fromDirect(s, false);
    if (mode == transparentMode) return value == backPixel ? d : value;
    if (mode == highlightMode) {
      const std::uint32_t highlight = ColorToPixelValue(&highlightColor);
      // Source pixels of the background's colour leave the destination alone. Under the others,
      // background and highlight change places, and a destination of a third colour stays.
      return value == backPixel ? d : d == backPixel ? highlight : d == highlight ? backPixel : d;
    }
    // Indexes can't be added or compared by size, so the colours behind them are used. An indexed
    // source counts with the colour it was matched to, while a direct one keeps its exact value.
    if (!direct()) {
      s = sourceDepth <= 8 ? shown(value) : s;
      d = shown(d);
    } else {
      s = value;
    }
    std::uint32_t result = 0;
    // Listed from blue upwards because blue has the lowest bits; position i then belongs to shift
    // i * bits().
    const std::uint32_t each[] = {weights.blue, weights.green, weights.red};
    for (int i = 0; i < 3; ++i) {
      const int at = i * bits();
      const std::uint32_t most = (1u << bits()) - 1;
      result |= component(s >> at & most, d >> at & most, each[i]) << at;
    }
    // The computed colour has to become an index again in an indexed world, always through the
    // cells and never through the grey links.
    return direct() ? result : nearest(result, bits(), false);
  }
};

// dh goes to left and right, dv to top and bottom. The members are in the order top, left, bottom,
// right, as in all rectangles written out here, and the sums need casts because braces forbid
// narrowing from int.
constexpr Rectangle moved(const Rectangle& r, int dh, int dv) {
  return {static_cast<std::int16_t>(r.top + dv), static_cast<std::int16_t>(r.left + dh),
          static_cast<std::int16_t>(r.bottom + dv), static_cast<std::int16_t>(r.right + dh)};
}

}  // namespace

TEST(Transfers, AgreeWithPlainCalculationInEveryFormatAndBooleanMode) {
  std::mt19937 random(4);
  const RGBTriple darks[] = {black, {0x6000, 0x0800, 0x1000}, {0, 0x2000, 0x7000}};
  const RGBTriple lights[] = {white, {0xFFFF, 0xF800, 0x9000}, {0xC000, 0xFFFF, 0xE000}};
  // Origins other than zero, some of them negative, show whether coordinates are taken relative to
  // the bounds. The source is large enough for the shifts used below: left edge 5 - 12 = -7,
  // bottom edge 14 + 7 = 21.
  constexpr Rectangle bounds{-3, 5, 14, 90}, sourceBounds{2, -7, 22, 95};
  for (const FormatCase& to : formats) {
    if (to.format == pixelFormat::big565) continue;  // worlds have no such pixels
    const World world(to.format, bounds);
    for (const FormatCase& from : formats) {
      ColorLookupTable** colors = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
      Image source(sourceBounds, from.format, from.depth, colors);
      // Three passes through the eight modes. The first uses plain black and white, the other two
      // draw the colours at random.
      for (int round = 0; round < 24; ++round) {
        const int mode = round % 8;
        const bool plain = round < 8;
        const RGBTriple fore = darks[plain ? 0 : random() % 3],
                        back = lights[plain ? 0 : random() % 3];
        SetForegroundRGB(&fore);
        SetBackgroundRGB(&back);
        const Rectangle rect = randomRectangle(random, bounds);
        const int dv = 5 + static_cast<int>(random() % 3), dh = static_cast<int>(random() % 9) - 12;
        const Rectangle sourceRect = moved(rect, dh, dv);
        source.pixels().fill(random);
        world.pixels().fill(random);
        const Clip clip{randomSet(random, bounds, static_cast<int>(random() % 5))};
        const bool clipped = random() % 2;
        // Built after the world and its colours are set, because the model converts the foreground
        // and background for the current device.
        const Model model{mode, from.depth, to.depth, colors ? *colors : nullptr, fore, back};
        ASSERT_TRUE(drawsAs(
            world,
            [&](int h, int v, std::uint32_t old) {
              if (!contains(rect, h, v) || (clipped && !clip.set.has(h, v))) return old;
              // The source rectangle is the destination's moved by dh and dv, so adding them leads
              // back to the source pixel.
              return model.combine(source.pixels().get(h + dh, v + dv), old);
            },
            [&] {
              TransferBits(source.bitmap(), &world.port()->bitmap, &sourceRect, &rect,
                           static_cast<std::int16_t>(mode), clipped ? clip.region : nullptr);
            }))
            << "from " << from.format << " to " << to.format << " mode " << mode << " round "
            << round;
      }
      if (colors) DisposeColorTable(colors);
    }
  }
}

TEST(Transfers, OrAndClearLookTheSameOnEveryDepth) {
  // The ground leaves the top four rows white and the disc starts at row 2, so the shape lies over
  // both white and the ground's colour.
  constexpr Rectangle bounds{0, 0, 16, 16}, ground{4, 0, 16, 16}, disc{2, 2, 14, 14};
  constexpr RGBTriple blue{0, 0, 0xFFFF};
  PixelPattern** const pattern = NewPixelPattern();
  MakeRGBPattern(pattern, &black);
  for (const FormatCase& from : formats) {
    if (from.format == pixelFormat::big565) continue;
    const World source(from.format, bounds);
    EraseRectangle(&bounds);
    PaintOvalShape(&disc);
    for (const int mode : {sourceOr, sourceClear, notSourceOr, notSourceClear}) {
      // Draws one scene in a new world, which becomes the target of all calls that follow, and
      // returns its picture. The foreground goes back to black after the ground, so that the
      // transfer and the pattern don't depend on the ground's colour.
      const auto drawnInto = [&](FourCharacterCode format, const RGBTriple& color) {
        const World world(format, bounds);
        EraseRectangle(&bounds);
        SetForegroundRGB(&color);
        PaintRectangle(&ground);
        SetForegroundRGB(&black);
        TransferBits(&source.port()->bitmap, &world.port()->bitmap, &bounds, &bounds,
                     static_cast<std::int16_t>(mode), nullptr);
        SetPenPixelPattern(pattern);
        // The pattern modes are the source modes with patternCopy's bit added, so one loop covers
        // both. The corner reaches from row 0 to row 6 and thus lies on white and on the ground as
        // well.
        SetPenMode(static_cast<std::int16_t>(mode | patternCopy));
        constexpr Rectangle corner{0, 12, 7, 16};
        PaintRectangle(&corner);
        return imageOf(**GetOffscreenPixelMap(world.port()));
      };
      for (const FourCharacterCode format : {1, 2, 4, 8, 34, 36, 40, 16}) {
        // Each format is compared with a 32-bit drawing of the same ground colour, so the blue of
        // format 8 is expected in both.
        const RGBTriple& color = format == 8 ? blue : black;
        EXPECT_EQ(drawnInto(format, color), drawnInto(32, color))
            << from.format << " into " << format << ", mode " << mode;
      }
    }
  }
  DisposePixelPattern(pattern);
}

TEST(Transfers, CombineLargeImagesAsTheirParts) {
  std::mt19937 random(6);
  constexpr Rectangle bounds{0, 0, 80, 256};
  for (const FourCharacterCode format : {8, 40}) {
    const World source(format, bounds), whole(format, bounds), parts(format, bounds);
    source.pixels().fill(random);
    for (const int mode : {sourceOr, sourceClear, notSourceOr, notSourceClear}) {
      whole.pixels().fill(random);
      const auto draw = [&](const World& world, const Rectangle& r) {
        // Three worlds exist here, and the one drawn into must be current each time.
        SetCurrentPortAndDevice(world.port(), nullptr);
        TransferBits(&source.port()->bitmap, &world.port()->bitmap, &r, &r,
                     static_cast<std::int16_t>(mode), nullptr);
      };
      // Both worlds start from the same pixels, because these modes leave or combine what was
      // there before.
      for (int v = 0; v < 80; ++v)
        for (int h = 0; h < 256; ++h) parts.pixels().set(h, v, whole.pixels().get(h, v));
      draw(whole, bounds);
      // Four strips of 20 rows cover the 80 rows exactly once, without gap or overlap.
      for (const std::int16_t top : {0, 20, 40, 60})
        draw(parts, {top, 0, static_cast<std::int16_t>(top + 20), 256});
      EXPECT_EQ(imageOf(**GetOffscreenPixelMap(whole.port())),
                imageOf(**GetOffscreenPixelMap(parts.port())))
          << format << ", mode " << mode;
    }
  }
}

TEST(Transfers, ComputeWithColorsInArithmeticModes) {
  std::mt19937 random(11);
  constexpr Rectangle bounds{0, 0, 9, 50};
  constexpr int modes[] = {32, 33, 34, 35, 36, 37, 38, 39, highlightMode};
  constexpr RGBTriple back{0xFFFF, 0xFFFF, 0x3333}, highlight{0, 0xC000, 0xFFFF};
  for (const FormatCase& to : formats) {
    if (to.format == pixelFormat::big565) continue;
    const World world(to.format, bounds);
    SetBackgroundRGB(&back);
    SetHighlightColor(&highlight);
    for (const FormatCase& from : formats) {
      // Indexed pairs of equal depth are left out here; direct pairs of equal depth remain.
      if (from.depth == to.depth && from.depth <= 8) continue;
      ColorLookupTable** colors = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
      const Image source(bounds, from.format, from.depth, colors);
      for (const int mode : modes) {
        const auto weight = [&] { return static_cast<std::uint16_t>(between(random, 1, 0x7F00)); };
        const RGBTriple weights{weight(), weight(), weight()};
        SetOperationColor(&weights);
        source.pixels().fill(random);
        world.pixels().fill(random);
        // Random pixels of deep formats would almost never equal the background or highlight. Row
        // 3 of the destination alternates between the two, and row 4 of the source gets the
        // background where both formats are the same, so its pixels can be set with the world's
        // values.
        for (int h = 0; h < 20; ++h) {  // some that the comparing modes look for
          world.pixels().set(h, 3, ColorToPixelValue(h % 2 ? &back : &highlight));
          if (from.format == to.format) source.pixels().set(h, 4, ColorToPixelValue(&back));
        }
        const ArithmeticModel model{
            {mode, from.depth, to.depth, colors ? *colors : nullptr, black, back},
            weights,
            highlight};
        const Rectangle rect = randomRectangle(random, bounds);
        ASSERT_TRUE(drawsAs(
            world,
            [&](int h, int v, std::uint32_t old) {
              if (!contains(rect, h, v)) return old;
              return model.combineArithmetic(source.pixels().get(h, v), old);
            },
            [&] {
              TransferBits(source.bitmap(), &world.port()->bitmap, &rect, &rect,
                           static_cast<std::int16_t>(mode), nullptr);
            }))
            << "from " << from.format << " to " << to.format << " mode " << mode;
      }
      if (colors) DisposeColorTable(colors);
    }
  }
}

TEST(Transfers, MovePixelsWithinTheirOwnWorld) {
  std::mt19937 random(7);
  constexpr Rectangle bounds{0, 0, 24, 100};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;
    const World world(format.format, bounds);
    for (int round = 0; round < 40; ++round) {
      world.pixels().fill(random);
      // Three pixels of margin on each side keep the moved rectangle within the world.
      const Rectangle from = randomRectangle(random, {3, 3, 21, 97});
      // Odd rounds move sideways only, so source and destination overlap within the same rows,
      // where the direction along a row matters.
      const int dh = between(random, -3, 3), dv = round % 2 ? 0 : between(random, -3, 3);
      const Rectangle to = moved(from, dh, dv);
      const Clip clip{randomSet(random, bounds, round % 3 * 4)};
      const bool clipped = round % 3 != 0;
      // The drawing overwrites part of its own source, so the expected pixels come from a copy
      // made beforehand.
      const Image before(bounds, format.format, format.depth, nullptr);
      for (int v = 0; v < bounds.bottom; ++v)
        for (int h = 0; h < bounds.right; ++h) before.pixels().set(h, v, world.pixels().get(h, v));
      ASSERT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            const bool drawn = contains(to, h, v) && (!clipped || clip.set.has(h, v));
            return drawn ? before.pixels().get(h - dh, v - dv) : old;
          },
          [&] {
            TransferBits(&world.port()->bitmap, &world.port()->bitmap, &from, &to, sourceCopy,
                         clipped ? clip.region : nullptr);
          }))
          << format.format << " moved by " << dh << ", " << dv;
    }
  }
}

TEST(Transfers, MovePixelsBetweenWorldsInOneMemory) {
  constexpr int rowBytes = 120, rows = 12, shared = 2;  // the second one begins so much lower
  // Row 0 of the second world is row 2 of the memory. The transfer moves memory row 1 to row 2,
  // row 2 to row 3 and so on, so copying from the top down would overwrite each row before it is
  // read. The overlap shows only in the addresses, as the two worlds are different ports.
  constexpr Rectangle bounds{0, 0, rows, 30}, from{1, 0, rows, 30}, to{0, 0, rows - 1, 30};
  for (const FourCharacterCode format : {8, 16, 24, 32}) {
    std::vector<std::uint8_t> memory(rowBytes * (rows + shared)), expected;
    // The value changes every seven bytes, so neighbouring rows differ and a row copied from the
    // wrong place is noticed.
    for (std::size_t i = 0; i < memory.size(); ++i) memory[i] = static_cast<std::uint8_t>(i / 7);
    DrawingPort* worlds[2];
    for (int i : {0, 1})
      ASSERT_EQ(NewOffscreenWorldExtended(&worlds[i], format, &bounds, nullptr, nullptr, 0,
                                          &memory[i * shared * rowBytes], rowBytes),
                noError);
    expected = memory;
    // Reads from the untouched memory and writes to the copy, so overlap can't disturb the
    // expectation. Only the bytes of 30 pixels move; at 8 bits the other 90 bytes of a row must
    // stay as they were.
    for (int row = 0; row < to.bottom; ++row)
      std::copy_n(&memory[(row + 1) * rowBytes], 30 * format / 8,
                  &expected[(row + shared) * rowBytes]);
    SetCurrentPortAndDevice(worlds[1], nullptr);
    TransferBits(&worlds[0]->bitmap, &worlds[1]->bitmap, &from, &to, sourceCopy, nullptr);
    EXPECT_EQ(memory, expected) << format;
    // Neither world may remain current when it is disposed of.
    SetCurrentPortAndDevice(nullptr, nullptr);
    for (DrawingPort* each : worlds) DisposeOffscreenWorld(each);
  }
}

TEST(Transfers, EndWhereTheSourceHasNoMorePixels) {
  std::mt19937 random(8);
  // The source has only the pixels of there, and over reaches beyond it on all sides. The targets
  // are one, two and four times the size of over, and beyondBoth also leaves the world. The
  // rectangle beside begins at column 37, where the source ends, so it shares no pixel with it.
  constexpr Rectangle bounds{0, 0, 40, 60}, there{10, 20, 20, 37}, over{5, 14, 24, 41},
      same{8, 9, 27, 36}, doubled{1, 2, 39, 56}, beyondBoth{-9, 3, 67, 111}, beside{5, 37, 20, 50};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;
    // The world is made after the source so that it is the current one when drawing starts.
    const World source(format.format, there), world(format.format, bounds);
    source.pixels().fill(random);
    for (const Rectangle& to : {same, doubled, beyondBoth}) {
      const int scale = (to.right - to.left) / (over.right - over.left);
      EXPECT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            // Goes back from the target to the source. For doubled, column 13 gives 14 + 11 / 2 =
            // 19, just left of the source's pixels, and column 14 gives 20, the first one drawn.
            // Left of or above the target the division would round the wrong way, but contains(to,
            // h, v) excludes those pixels.
            const int x = over.left + (h - to.left) / scale, y = over.top + (v - to.top) / scale;
            const bool drawn = contains(to, h, v) && contains(there, x, y);
            return drawn ? source.pixels().get(x, y) : old;
          },
          [&] {
            TransferBits(&source.port()->bitmap, &world.port()->bitmap, &over, &to, sourceCopy,
                         nullptr);
            // The second transfer finds no source pixels at all, so it must leave the result of
            // the first one unchanged.
            TransferBits(&source.port()->bitmap, &world.port()->bitmap, &beside, &to, sourceCopy,
                         nullptr);
          }))
          << format.format << ", " << scale << " times as large";
    }
  }
}

TEST(Transfers, DrawWhereAMaskIsBlack) {
  std::mt19937 random(9);
  constexpr Rectangle bounds{-5, -9, 20, 70};
  for (const FormatCase& format : formats) {
    if (format.format == pixelFormat::big565) continue;
    const World world(format.format, bounds);
    const Image source(bounds, 32, 32, nullptr);
    for (int round = 0; round < 24; ++round) {
      const bool deep = round % 4 == 0;  // counts as black and white
      const Image mask({1, 2, 25, 75}, deep ? 32 : 1, deep ? 32 : 1, nullptr);
      // Describes the mask's pixels a second time as a plain bitmap, so one-bit masks are passed
      // without a pixel map. It points into the mask's memory and must not outlive it.
      const BitmapRecord bitmap{mask.pixels().base,
                                static_cast<std::uint16_t>(mask.pixels().rowBytes),
                                mask.pixels().bounds};
      source.pixels().fill(random);
      world.pixels().fill(random);
      mask.pixels().fill(random);
      const Rectangle rect = randomRectangle(random, bounds);
      const int dh = between(random, -6, 9), dv = between(random, -6, 9);
      const Rectangle maskRect = moved(rect, dh, dv);
      const Clip clip{randomSet(random, bounds, 4)};
      const Model model{0, 32, format.depth, nullptr, black, white};
      ASSERT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t old) {
            const int maskH = h + dh, maskV = v + dv;
            // The moved rectangle may reach beyond the mask, and where the mask has no pixels
            // nothing is drawn.
            if (!contains(rect, h, v) || !contains(mask.pixels().bounds, maskH, maskV) ||
                !clip.set.has(h, v))
              return old;
            const std::uint32_t value = mask.pixels().get(maskH, maskV);
            // A deep mask draws where it is darker than half: full red has luminance 1275 and
            // counts as black, full green has 2295 and doesn't.
            const bool drawn = deep ? Model::luminance(value, 8) < 1 << 11 : value != 0;
            return drawn ? model.combine(source.pixels().get(h, v), old) : old;
          },
          [&] {
            CopyDeepMaskedBits(source.bitmap(), deep ? mask.bitmap() : &bitmap,
                               &world.port()->bitmap, &rect, &maskRect, &rect, sourceCopy,
                               clip.region);
          }))
          << format.format << " round " << round;
    }
  }
}

TEST(Transfers, MayBeClippedByThreeRegions) {
  std::mt19937 random(15);
  constexpr Rectangle bounds{0, 0, 20, 60};
  const World world(32, bounds);
  const Image source(bounds, 32, 32, nullptr);
  source.pixels().fill(random);
  for (int round = 0; round < 10; ++round) {
    const Clip visible{randomSet(random, bounds, 3)}, clip{randomSet(random, bounds, 3)},
        mask{randomSet(random, bounds, 1)};
    EXPECT_TRUE(drawsAs(
        world,
        [&](int h, int v, std::uint32_t old) {
          // A pixel is drawn only if all three regions contain it.
          const bool drawn = visible.set.has(h, v) && clip.set.has(h, v) && mask.set.has(h, v);
          return drawn ? source.pixels().get(h, v) : old;
        },
        [&] {
          TransferBitsExtended(source.bitmap(), nullptr, &world.port()->bitmap, &bounds, nullptr,
                               &bounds, sourceCopy, 0, visible.region, clip.region, mask.region, 0);
        }));
  }
}

/// The top bit of 16 and the top byte of 32 say nothing about a pixel's colour.
TEST(Transfers, CompareColorsAlone) {
  constexpr Rectangle bounds{0, 0, 1, 8};
  constexpr RGBTriple red{0xFFFF, 0, 0};
  for (const int depth : {16, 32}) {
    const World world(static_cast<FourCharacterCode>(depth), bounds);
    SetHighlightColor(&red);
    Image source(bounds, static_cast<FourCharacterCode>(depth), depth, nullptr);
    // All ones is white with the unused bits set as well. It must still equal the background, so
    // the transparent transfer leaves the 5 in place.
    std::ranges::fill(source.memory(), 0xFF);
    world.pixels().set(3, 0, 5);
    TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, transparentMode,
                 nullptr);
    EXPECT_EQ(world.pixels().get(3, 0), 5u);
    // Now the destination is white with its unused bits set and the source is black. Highlighting
    // must recognize the background in spite of those bits and replace it with red.
    std::memcpy(world.pixels().base, source.memory().data(), source.memory().size());
    std::ranges::fill(source.memory(), 0);
    TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, highlightMode, nullptr);
    EXPECT_EQ(world.pixels().get(3, 0), ColorToPixelValue(&red));
  }
}

TEST(Transfers, TakeUnmanagedPixelsAtTheirAddress) {
  std::mt19937 random(16);
  constexpr Rectangle bounds{0, 0, 9, 30};
  const World from(8, bounds), to(8, bounds);
  from.pixels().fill(random);
  // Both sides are marked, so reading and writing each go through a base address of this kind.
  for (const World* each : {&from, &to})
    MarkPixelStorageUnmanaged(GetOffscreenPixelMap(each->port()));
  EXPECT_TRUE(drawsAs(
      to, [&](int h, int v, std::uint32_t) { return from.pixels().get(h, v); },
      [&] {
        TransferBits(&from.port()->bitmap, &to.port()->bitmap, &bounds, &bounds, sourceCopy,
                     nullptr);
      }));
}

TEST(Transfers, DrawEachPixelAsItWouldBeDrawnAlone) {
  std::mt19937 random(10);
  // The source is two rows and four columns larger on each side, which is as far as the shifts
  // below can go.
  constexpr Rectangle bounds{-3, 5, 9, 50}, wide{-5, 1, 11, 54};
  constexpr int modes[] = {0, 1, 2, 3, 4, 5, 6, 7, 32, 33, 34, 35, 36, 37, 38, 39, highlightMode};
  const auto anyColor = [&] {
    const auto component = [&] { return static_cast<std::uint16_t>(random()); };
    return RGBTriple{component(), component(), component()};
  };
  // The images drawn into are not the current world, so the transfer has to work from the
  // destination's own format and colours.
  const World current(32, bounds);
  for (int round = 0; round < 1500; ++round) {
    const FormatCase& to = formats[random() % std::size(formats)];
    // At least a third of the rounds keep one format, which would be rare if both were chosen
    // freely.
    const FormatCase& from = random() % 3 ? formats[random() % std::size(formats)] : to;
    ColorLookupTable** const colors = to.depth <= 8 ? randomColors(random, to.depth) : nullptr;
    ColorLookupTable** const others = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
    const bool sameColors = from.depth == to.depth && random() % 2;
    Image source(wide, from.format, from.depth, sameColors ? colors : others);
    Image whole(bounds, to.format, to.depth, colors), alone(bounds, to.format, to.depth, colors);
    Image mask(bounds, 1, 1, nullptr);
    for (Image* each : {&source, &whole, &mask})  // bits that carry no colour as well
      for (std::uint8_t& byte : each->memory()) byte = static_cast<std::uint8_t>(random());
    // Both images start from identical bytes, including those outside the rectangle and the bits
    // that are no colour.
    alone.memory() = whole.memory();
    const bool plain = random() % 2;
    const RGBTriple fore = plain ? black : anyColor(), back = plain ? white : anyColor();
    SetForegroundRGB(&fore);
    SetBackgroundRGB(&back);
    SetOperationColor(&fore);
    const auto mode = static_cast<std::int16_t>(modes[random() % std::size(modes)]);
    const Rectangle rect = randomRectangle(random, bounds);
    const int dh = between(random, -4, 4), dv = between(random, -2, 2);
    const Clip clip{randomSet(random, bounds, static_cast<int>(random() % 5))};
    const bool masked = random() % 2;
    const Rectangle sourceRect = moved(rect, dh, dv);
    CopyDeepMaskedBits(source.bitmap(), masked ? mask.bitmap() : nullptr, whole.bitmap(),
                       &sourceRect, &rect, &rect, mode, clip.region);
    for (std::int16_t v = rect.top; v < rect.bottom; ++v) {
      for (std::int16_t h = rect.left; h < rect.right; ++h) {
        // Clip and mask are applied here by leaving out pixels, so the single transfers below need
        // neither.
        if (!clip.set.has(h, v) || (masked && !mask.pixels().get(h, v))) continue;
        const Rectangle pixel = moved({0, 0, 1, 1}, h, v), sourcePixel = moved(pixel, dh, dv);
        TransferBits(source.bitmap(), alone.bitmap(), &sourcePixel, &pixel, mode, nullptr);
      }
    }
    // Compares whole memories, so a stray write outside the rectangle or a different treatment of
    // unused bits fails too.
    ASSERT_EQ(whole.memory(), alone.memory())
        << "from " << from.format << " to " << to.format << " mode " << mode << " round " << round;
    for (ColorLookupTable** table : {colors, others})
      if (table) DisposeColorTable(table);
  }
}

TEST(Transfers, SuitTheDestinationWhateverIsCurrent) {
  std::mt19937 random(5);
  constexpr Rectangle bounds{0, 0, 6, 40};
  for (const FormatCase& to : formats) {
    if (to.format == pixelFormat::big565) continue;
    for (const FormatCase& from : formats) {
      ColorLookupTable** colors = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
      const Image source(bounds, from.format, from.depth, colors);
      source.pixels().fill(random);
      const World own(to.format, bounds);
      TransferBits(source.bitmap(), &own.port()->bitmap, &bounds, &bounds, sourceCopy, nullptr);
      const World other(to.format, bounds);
      // Always of another depth than the destination, so a transfer that used the current device
      // for its conversion would give different pixels.
      const World current(to.depth == 32 ? 8 : 32, bounds);
      GraphicsDevice** const device = GetCurrentDevice();
      const std::uint32_t ink = current.port()->foregroundValue;
      TransferBits(source.bitmap(), &other.port()->bitmap, &bounds, &bounds, sourceCopy, nullptr);
      // The transfer may switch devices while it works, but has to leave the current one and the
      // port's foreground as they were.
      EXPECT_EQ(GetCurrentDevice(), device);
      EXPECT_EQ(current.port()->foregroundValue, ink);
      for (int v = 0; v < bounds.bottom; ++v) {
        for (int h = 0; h < bounds.right; ++h) {
          ASSERT_EQ(other.pixels().get(h, v), own.pixels().get(h, v))
              << "from " << from.format << " to " << to.format << " at " << h << ", " << v;
        }
      }
      if (colors) DisposeColorTable(colors);
    }
  }
}

TEST(Transfers, TakeColorsFromThePaletteThatATableNames) {
  constexpr Rectangle bounds{0, 0, 1, 2};
  constexpr RGBTriple red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0};
  const World world(32, bounds);
  // Two entries, numbered 0 and 1, so the value 2 used below names none.
  ColorPalette** const palette = ColorPaletteNew(2, nullptr, 0, 0);
  SetPaletteEntryColor(palette, 1, &red);
  SetPortPalette(world.port(), palette, 0);
  std::mt19937 random(14);
  ColorLookupTable** const colors = randomColors(random, 1);
  (*colors)->flags |= 0x4000;  // values are the palette's entries
  (*colors)->entries[0] = {1, green};
  (*colors)->entries[1] = {2, green};  // there is none
  const Image source(bounds, 1, 1, colors);
  source.pixels().set(1, 0, 1);
  TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceCopy, nullptr);
  // Pixel 0 has the value 1 and shows the palette's red instead of the table's green. Pixel 1
  // names an entry that doesn't exist and falls back on the colour in the table.
  EXPECT_EQ(world.pixels().get(0, 0), 0xFF0000u);
  EXPECT_EQ(world.pixels().get(1, 0), 0x00FF00u);
  // The port lets go of the palette before it is freed.
  SetPortPalette(world.port(), nullptr, 0);
  FreeColorPalette(palette);
  DisposeColorTable(colors);
}

TEST(Transfers, LetClientsMatchTheColors) {
  std::mt19937 random(6);
  constexpr Rectangle bounds{0, 0, 4, 30};
  const ColorSearchProc greenOnly = [](RGBTriple* color, std::uint32_t* value) -> std::uint8_t {
    *value = color->green >> 8 & 0x7F;
    // A nonzero result says that the colour has been matched and the library should not look
    // further.
    return 1;
  };
  for (const FormatCase& to : {FormatCase{8, 8}, {16, 16}, {32, 32}}) {
    const World world(to.format, bounds);
    // Added after the world is made, since the procedure belongs to the device that is current at
    // that moment.
    AddColorSearchProc(greenOnly);
    for (const FormatCase& from : {FormatCase{4, 4}, {16, 16}, {32, 32}}) {
      ColorLookupTable** colors = from.depth <= 8 ? randomColors(random, from.depth) : nullptr;
      const Image source(bounds, from.format, from.depth, colors);
      source.pixels().fill(random);
      EXPECT_TRUE(drawsAs(
          world,
          [&](int h, int v, std::uint32_t) {
            const std::uint32_t s = source.pixels().get(h, v);
            // Green with 8 bits, whatever the source holds. For 16-bit pixels the top three of its
            // five bits are repeated below: 16 becomes 128 + 4 = 132, and the mask with 0x7F
            // leaves 4.
            const std::uint32_t green = colors             ? (*colors)->entries[s].color.green >> 8
                                        : from.depth == 16 ? (s >> 5 & 31) << 3 | (s >> 7 & 7)
                                                           : s >> 8;
            return green & 0x7F;
          },
          [&] {
            TransferBits(source.bitmap(), &world.port()->bitmap, &bounds, &bounds, sourceCopy,
                         nullptr);
          }))
          << "from " << from.format << " to " << to.format;
      if (colors) DisposeColorTable(colors);
    }
    // What is black in a mask is nobody's choice.
    const Image source(bounds, 32, 32, nullptr), mask(bounds, 32, 32, nullptr);
    // One white pixel in a mask that is otherwise black, so exactly that pixel of the world keeps
    // its old value. The source is black, for which the procedure gives 0, even in the 8-bit
    // world.
    mask.pixels().set(1, 0, 0xFFFFFF);
    world.pixels().fill(random);
    EXPECT_TRUE(drawsAs(
        world, [](int h, int v, std::uint32_t old) { return h == 1 && v == 0 ? old : 0; },
        [&] {
          CopyMaskedBits(source.bitmap(), mask.bitmap(), &world.port()->bitmap, &bounds, &bounds,
                         &bounds);
        }));
    // Taken off while the world it was added for is still current.
    RemoveColorSearchProc(greenOnly);
  }
}
