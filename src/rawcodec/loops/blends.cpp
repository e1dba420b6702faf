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

constexpr std::uint32_t opaque = 255;
constexpr std::uint32_t fiveBitDivisor = 2047;  // from a sum of products of bytes

constexpr std::uint32_t component(std::uint32_t color, int n) { return color >> 8 * n & 0xFF; }

/// What a source component brings into the sum, times 255.
template <int Mode>
constexpr std::uint32_t share(std::uint32_t source, std::uint32_t alpha) {
  if (Mode == straightAlphaMode) return source * alpha;
  if (Mode == whiteAlphaMode) return (std::max(source + alpha, opaque) - opaque) * 255;
  return source * 255;
}

/// A 5-5-5 colour from what `make` says for blue (0), green and red.
template <typename Make>
std::uint16_t pack555(Make make) {
  return static_cast<std::uint16_t>(make(0) | make(1) << 5 | make(2) << 10);
}

/// Over a colour of three bytes.
template <int Mode>
std::uint16_t blendTo555(std::uint32_t source, std::uint32_t under) {
  const std::uint32_t alpha = source >> 24;
  if (alpha == opaque) return cutTo555(source);
  return pack555([&](int n) {
    const auto sum = share<Mode>(component(source, n), alpha) + component(under, n) * (255 - alpha);
    return std::min(sum / fiveBitDivisor, 31u);
  });
}

// ---- Alpha into 32 bits ------------------------------------------------------------------------

/// Components as 16-bit numbers, each beside its pixel's alpha.
template <int Mode>
EightHalves blendHalves(EightHalves source, EightHalves under, EightHalves alpha) {
  const EightHalves rest = 255 - alpha;
  if constexpr (Mode == straightAlphaMode) {
    return (source * alpha + under * rest) / 255;
  } else if constexpr (Mode == whiteAlphaMode) {
    return ((source - rest) & reinterpret_cast<EightHalves>(source > rest)) + under * rest / 255;
  } else {
    const EightHalves sum = source + under * rest / 255;
    return (sum | -(sum >> 8)) & 255;
  }
}

template <int Mode, typename Layout>
inline FourPixels blendFour(FourPixels colors, FourPixels stored) {
  const auto source = reinterpret_cast<EightHalves>(Layout::encode(colors));
  const auto under = reinterpret_cast<EightHalves>(stored);
  const FourPixels alphas = colors >> 24;
  const auto alpha = reinterpret_cast<EightHalves>(alphas | alphas << 16);
  const EightHalves blended = blendHalves<Mode>(source & 255, under & 255, alpha) |
                              blendHalves<Mode>(source >> 8, under >> 8, alpha) << 8;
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
  const std::uint32_t weight[3] = {weights.blue / 256u, weights.green / 256u, weights.red / 256u};
  const bool isGrey = weight[0] == weight[1] && weight[1] == weight[2];
  for (int i = 0; i < count; ++i, to += 4) {
    const auto source = loadPixel<std::uint32_t>(from + 4 * i);
    if (isGrey && weight[0] * (source >> 24) < 255) continue;
    const std::uint32_t under = Layout::decode(loadPixel<std::uint32_t>(to));
    std::uint32_t blended = 0;
    for (int n = 0; n < 3; ++n) {
      const std::uint32_t alpha = weight[n] * (source >> 24) / 255;
      blended |= (component(source, n) * alpha + component(under, n) * (255 - alpha)) / 255
                 << 8 * n;
    }
    storePixel(to, Layout::encode(blended));
  }
}

// ---- Alpha into fewer bits ---------------------------------------------------------------------

template <typename Blend>
void forEachVisible(Source from, int count, Blend blend) {
  for (int i = 0; i < count; ++i) {
    const auto source = loadPixel<std::uint32_t>(from + 4 * i);
    if (source >> 24 != 0) blend(i, source);
  }
}

template <int Mode, typename Layout>
void blend16(Source from, Target to, int count, const BandColors&, Dithering) {
  forEachVisible(from, count, [&](int i, std::uint32_t source) {
    const std::uint32_t under = paddedFrom555(Layout::decode(loadPixel<std::uint16_t>(to + 2 * i)));
    storePixel(to + 2 * i, Layout::encode(blendTo555<Mode>(source, under)));
  });
}

/// Straight alpha over an indexed pixel works in five bits throughout.
std::uint16_t blendInFiveBits(std::uint32_t source, std::uint32_t under) {
  const std::uint32_t alpha = source >> 24;
  return pack555([&](int n) {
    return (component(source, n) / 8 * alpha + component(under, n) / 8 * (255 - alpha)) / 255;
  });
}

template <int Mode>
void blendIndexed(Source from, Target to, int count, const BandColors& colors, Dithering shifts) {
  constexpr auto blend = Mode == straightAlphaMode ? blendInFiveBits : blendTo555<Mode>;
  forEachVisible(from, count, [&](int i, std::uint32_t source) {
    const std::uint32_t cell = colors.colorLookup[blend(source, colors.palette[to[i]]) >> 1];
    to[i] = static_cast<std::uint8_t>(cell >> shifts[i]);
  });
}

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
    const auto source =
        static_cast<Working>(loadPixel<Working>(from) & (wide ? rgbBits : rgbBits555));
    if (source != key) storePixel(to, Layout::encode(source));
  }
}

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
  Conversion conversion{size, size, bitsPerPixel(destination) / 8, readerOf(source), blend};
  if (conversion.destinationSize == 1 && blend != blendGrey) conversion.lookup = Lookup::inverse;
  return conversion;
}

}  // namespace lumenfold::raw
