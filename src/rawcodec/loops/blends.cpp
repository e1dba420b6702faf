// Every blend is the second step of a conversion: it gets its source in the working format. Pixels
// of 32 bits that it writes have alpha 0. All divisions round down.
#include "rawcodec/loops/blends.h"

#include "blit/pixels/pixel_layouts.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/pixel_formats.h"
#include "rawcodec/loops/transfer_loop.h"

namespace lumenfold::raw {
namespace {

using Source = const std::uint8_t*;
using Target = std::uint8_t*;
using Dithering = const std::uint32_t*;

// Counts from the low end: 0 is blue, 1 green, 2 red.
constexpr std::uint32_t component(std::uint32_t color, int n) { return color >> 8 * n & 0xFF; }

// ---- Alpha into 32 bits ------------------------------------------------------------------------

/// Components as 16-bit numbers, each beside its pixel's alpha.
template <int Mode>
EightHalves blendHalves(EightHalves source, EightHalves under, EightHalves alpha) {
  // For source 200 over 100 with alpha 128, rest is 127.
  const EightHalves rest = 255 - alpha;
  if constexpr (Mode == straightAlphaMode) {
    // (200 * 128 + 100 * 127) / 255 = 38300 / 255 = 150. The sum is at most 255 * 255 = 65025, so
    // it fits 16 unsigned bits.
    return (source * alpha + under * rest) / 255;
  } else if constexpr (Mode == whiteAlphaMode) {
    // The source already holds its share of white, which is taken off first: 200 - 127 = 73, plus
    // 12700 / 255 = 49, gives 122. The comparison yields all ones or zero, so a source not above
    // rest adds nothing instead of wrapping.
    return ((source - rest) & reinterpret_cast<EightHalves>(source > rest)) + under * rest / 255;
  } else {
    // The sum can pass 255: 200 over 255 with alpha 128 is 200 + 127 = 327. Then sum >> 8 is 1,
    // its negative sets all bits, and the mask leaves 255.
    const EightHalves sum = source + under * rest / 255;
    return (sum | -(sum >> 8)) & 255;
  }
}

template <int Mode, typename Layout>
inline FourPixels blendFour(FourPixels colors, FourPixels stored) {
  // The colours are brought into the layout of the destination, so that both sides can be blended
  // byte by byte. Alpha is taken from the working format, where it is the top byte, and doubled to
  // stand beside both halves of its pixel.
  const auto source = reinterpret_cast<EightHalves>(Layout::encode(colors));
  const auto under = reinterpret_cast<EightHalves>(stored);
  const FourPixels alphas = colors >> 24;
  const auto alpha = reinterpret_cast<EightHalves>(alphas | alphas << 16);
  const EightHalves blended = blendHalves<Mode>(source & 255, under & 255, alpha) |
                              blendHalves<Mode>(source >> 8, under >> 8, alpha) << 8;
  // All ones where alpha is 0. Such a pixel keeps its stored bits, its own alpha byte included,
  // whatever colour the source has.
  const auto clear = reinterpret_cast<FourPixels>(alphas == 0);
  const FourPixels drawn = reinterpret_cast<FourPixels>(blended) & Layout::encode(rgbBits);
  // Straight alpha 0 leaves the colour by its formula.
  return (Mode == straightAlphaMode ? drawn : drawn & ~clear) | (stored & clear);
}

template <int Mode, typename Layout>
void blend32(Source from, Target to, int count, const BandColors&, Dithering) {
  for (; count >= 4; count -= 4, from += 16, to += 16)
    storePixel(to, blendFour<Mode, Layout>(loadPixel<FourPixels>(from), loadPixel<FourPixels>(to)));
  if (count == 0) return;
  // One to three pixels are left. They pass through zeroed vectors, so that nothing beyond the run
  // is read or written.
  const auto rest = 4 * static_cast<std::size_t>(count);
  FourPixels colors{}, stored{};
  std::memcpy(&colors, from, rest);
  std::memcpy(&stored, to, rest);
  stored = blendFour<Mode, Layout>(colors, stored);
  std::memcpy(to, &stored, rest);
}

/// Each component's alpha is weighted by that of the operation colour.
template <typename Layout>
void blendWeighted(Source from, Target to, int count, const BandColors& colors, Dithering) {
  const RGBTriple& weights = colors.opColor;
  // The 16-bit weights are cut to bytes, in the order that component() counts.
  const std::uint32_t weight[3] = {weights.blue / 256u, weights.green / 256u, weights.red / 256u};
  const bool isGrey = weight[0] == weight[1] && weight[1] == weight[2];
  for (int i = 0; i < count; ++i, to += 4) {
    const auto source = loadPixel<std::uint32_t>(from + 4 * i);
    // With equal weights, a product below 255 makes every component's alpha 0, as with weight 128
    // and alpha 1, and the pixel stays as it is.
    if (isGrey && weight[0] * (source >> 24) < 255) continue;
    const std::uint32_t under = Layout::decode(loadPixel<std::uint32_t>(to));
    std::uint32_t blended = 0;
    for (int n = 0; n < 3; ++n) {
      // Weight 128 and alpha 200 give 25600 / 255 = 100.
      const std::uint32_t alpha = weight[n] * (source >> 24) / 255;
      blended |= (component(source, n) * alpha + component(under, n) * (255 - alpha)) / 255
                 << 8 * n;
    }
    storePixel(to, Layout::encode(blended));
  }
}

// ---- Alpha into fewer bits ---------------------------------------------------------------------

// In 16 bits and without branches, so that the compiler makes vectors of the loops.
using Half = std::uint16_t;

// One working pixel in two halves: green and alpha in the high bytes, blue and red in the low
// ones.
struct ColorHalves {
  Half greenBlue, alphaRed;
};

constexpr ColorHalves halvesOf(std::uint32_t color) {
  return {static_cast<Half>(color), static_cast<Half>(color >> 16)};
}
// Each five-bit component moves to the top of its byte, so 31 becomes 248. Alpha is 0, as just the
// source's is used.
constexpr ColorHalves halvesFrom555(Half color) {
  return {static_cast<Half>((color & 0x3E0) << 6 | (color & 0x1F) << 3),
          static_cast<Half>(color >> 7 & 0xF8)};
}

/// Bytes become five bits. What is opaque counts 256 times, which only cuts its lowest bits off.
template <int Mode>
constexpr Half blendInto5(Half source, Half under, Half alpha) {
  // Dividing by 2047 takes off the factor of 255 or 256 and three bits at once. An opaque 8 gives
  // 8 * 256 / 2047 = 1; counted 255 times it would be 2040 and fall to 0.
  constexpr Half divisor = 2047, most = 31 * divisor;
  const Half rest = 255 - alpha, whole = alpha == 255;
  const Half share = Mode == straightAlphaMode ? source * (alpha + whole)
                     : Mode == blackAlphaMode  ? source * (255 + whole)
                     : source > rest           ? (source - rest) * (255 + whole)
                                               : 0;
  const Half sum = share + under * rest;
  // A black-alpha sum can wrap in 16 bits: source 200 with alpha 128 over 248 is 51000 + 31496,
  // which wraps to 16960, less than the share. A sum above 63457 is cut too, as from 65504 on the
  // quotient would be 32 and spill into the next component.
  const bool tooLarge = Mode == blackAlphaMode && (sum < share || sum > most);
  return (tooLarge ? most : sum) / divisor;
}

/// Straight alpha over an indexed pixel works in five bits throughout.
constexpr Half blendWithin5(Half source, Half under, Half alpha) {
  // Source 200 over 100 with alpha 128 gives (25 * 128 + 12 * 127) / 255 = 18.
  return static_cast<Half>(source / 8 * alpha + under / 8 * (255 - alpha)) / 255;
}

// Blend must return at most 31, because the three results are joined without masks.
template <auto Blend>
constexpr Half blendTo555(ColorHalves source, ColorHalves under) {
  const Half alpha = source.alphaRed >> 8;
  return static_cast<Half>(Blend(source.greenBlue & 255, under.greenBlue & 255, alpha) |
                           Blend(source.greenBlue >> 8, under.greenBlue >> 8, alpha) << 5 |
                           Blend(source.alphaRed & 255, under.alphaRed & 255, alpha) << 10);
}

template <int Mode, typename Layout>
void blend16(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i, from += 4, to += 2) {
    // The low half, green and blue, comes first in memory.
    const ColorHalves source{loadPixel<Half>(from), loadPixel<Half>(from + 2)};
    const Half under = loadPixel<Half>(to);
    const Half blended = blendTo555<blendInto5<Mode>>(source, halvesFrom555(Layout::decode(under)));
    // At alpha 0 the stored bits go back untouched. Passed through five bits per component, a 565
    // pixel could lose the lowest bit of its green.
    storePixel(to, source.alphaRed >> 8 ? Layout::encode(blended) : under);
  }
}

template <typename Blend>
void forEachVisible(Source from, int count, Blend blend) {
  for (int i = 0; i < count; ++i) {
    const auto source = loadPixel<std::uint32_t>(from + 4 * i);
    if (source >> 24 != 0) blend(i, source);
  }
}

template <int Mode>
void blendIndexed(Source from, Target to, int count, const BandColors& colors, Dithering shifts) {
  // The run may not be longer than longestRun, the size of the buffer. The first pass blends every
  // pixel, hidden ones too; the second writes the visible ones.
  constexpr auto blend = Mode == straightAlphaMode ? blendWithin5 : blendInto5<Mode>;
  std::array<Half, longestRun> blended;
  for (int i = 0; i < count; ++i)
    blended[i] = blendTo555<blend>(halvesOf(loadPixel<std::uint32_t>(from + 4 * i)),
                                   halvesOf(colors.palette[to[i]]));
  forEachVisible(from, count, [&](int i, std::uint32_t) {
    // Without blue's lowest bit the colour is a 14-bit index, below 16384. The shift for this
    // position picks which eight bits of the word become the pixel, so equal colours can get
    // different indices.
    to[i] = static_cast<std::uint8_t>(colors.colorLookup[blended[i] >> 1] >> shifts[i]);
  });
}

// The stored byte is itself a grey, so no palette or lookup is needed: grey 200 over 100 with
// alpha 128 gives 150.
void blendGrey(Source from, Target to, int count, const BandColors&, Dithering) {
  forEachVisible(from, count, [&](int i, std::uint32_t source) {
    const std::uint32_t alpha = source >> 24;
    to[i] = static_cast<std::uint8_t>((greyOf(source) * alpha + to[i] * (255 - alpha)) / 255);
  });
}

// ---- The transparent colour --------------------------------------------------------------------

template <typename Working, typename Layout>
void leaveOutKey(Source from, Target to, int count, const BandColors& colors, Dithering) {
  constexpr bool wide = sizeof(Working) == 4;
  const std::uint32_t key = packColor(colors.opColor, wide ? 32 : 16);
  for (int i = 0; i < count; ++i, from += sizeof(Working), to += sizeof(Working)) {
    // The mask leaves just the colour bits, so alpha has no say in whether a pixel matches the
    // key. The comparison is made in the working format, before the pixel is encoded.
    const auto source =
        static_cast<Working>(loadPixel<Working>(from) & (wide ? rgbBits : rgbBits555));
    if (source != key) storePixel(to, Layout::encode(source));
  }
}

// A step left out of an entry is null, which blendOf passes on as "no such blend".
struct FormatBlends {
  FourCharacterCode destination;
  RunStep straight, white, black;
  RunStep transparent, weighted;  // these two only within one format
};

template <typename Layout>
constexpr FormatBlends blendsInto32(FourCharacterCode format) {
  return {format,
          blend32<straightAlphaMode, Layout>,
          blend32<whiteAlphaMode, Layout>,
          blend32<blackAlphaMode, Layout>,
          leaveOutKey<std::uint32_t, Layout>,
          blendWeighted<Layout>};
}

template <typename Layout>
constexpr FormatBlends blendsInto16(FourCharacterCode format) {
  return {format, blend16<straightAlphaMode, Layout>, blend16<whiteAlphaMode, Layout>,
          blend16<blackAlphaMode, Layout>, leaveOutKey<std::uint16_t, Layout>};
}

// Serves for both ends: a destination takes its steps from here, and a source with alpha must be
// listed too. Grey has its own step for straight alpha alone; white and black alpha go through the
// palette and the lookup.
constexpr FormatBlends formatBlends[] = {
    blendsInto32<LayoutBgra>(pixelFormat::bgra),
    blendsInto32<LayoutArgb>(32),
    blendsInto32<LayoutAbgr>(pixelFormat::abgr),
    blendsInto32<LayoutRgba>(pixelFormat::rgba),
    blendsInto16<LayoutBig555>(16),
    blendsInto16<LayoutLittle555>(pixelFormat::little555),
    blendsInto16<LayoutLittle565>(pixelFormat::little565),
    {8, blendIndexed<straightAlphaMode>, blendIndexed<whiteAlphaMode>,
     blendIndexed<blackAlphaMode>},
    {pixelFormat::grey8, blendGrey, blendIndexed<whiteAlphaMode>, blendIndexed<blackAlphaMode>},
};

const FormatBlends* blendsInto(FourCharacterCode format) {
  for (const FormatBlends& each : formatBlends)
    if (each.destination == format) return &each;
  return nullptr;
}

RunStep blendOf(FourCharacterCode source, FourCharacterCode destination, int mode) {
  const FormatBlends* blends = blendsInto(destination);
  if (!blends) return nullptr;
  // These two modes need equal formats and do not ask for 32 bits, so they are settled before the
  // test for a source with alpha.
  if (mode == transparentMode) return source == destination ? blends->transparent : nullptr;
  if (mode == weightedAlphaMode) return source == destination ? blends->weighted : nullptr;
  if (bitsPerPixel(source) != 32 || !blendsInto(source)) return nullptr;
  if (mode == straightAlphaMode) return blends->straight;
  if (mode == whiteAlphaMode) return blends->white;
  return mode == blackAlphaMode ? blends->black : nullptr;
}

}  // namespace

std::optional<Conversion> blendBetween(FourCharacterCode source, FourCharacterCode destination,
                                       int mode) {
  const RunStep blend = blendOf(source, destination, mode);
  if (!blend) return std::nullopt;
  const int size = bitsPerPixel(source) / 8;
  // The reader keeps the pixel size and the blend changes it: from 32 bits into 8 the sizes are 4,
  // 4 and 1.
  Conversion conversion{size, size, bitsPerPixel(destination) / 8, readerOf(source), blend};
  // blendIndexed turns its colours into indices through this table; blendGrey is the one step into
  // a single byte that does without.
  if (conversion.destinationSize == 1 && blend != blendGrey) conversion.lookup = Lookup::inverse;
  return conversion;
}

}  // namespace lumenfold::raw
