#include "codecs/jpeg/mcu_painter.h"

#include <lumenfold/platform/processor.h>

#include "codecs/destination.h"

namespace lumenfold::jpeg {
namespace {

constexpr int largestMcu = 16;
constexpr int levelAndRounding = 128 * 8 + 4;

template <typename T>
[[gnu::always_inline]] inline void limit(T& x, int low, int high) {
  x = x < low ? T{} + low : x;
  x = x > high ? T{} + high : x;
}

/// What chroma adds to luma, in eighths.
template <typename T>
struct ColorTerms {
  T red, green, blue;

  [[gnu::always_inline]] void set(const T& givenCb, const T& givenCr, bool whole) {
    T cb = givenCb, cr = givenCr;
    if (whole) {
      cb = (cb + 4) >> 3, cr = (cr + 4) >> 3;
      limit(cb, -256, 255), limit(cr, -256, 255);
      red = (cr * 22970 + 2048) >> 11;
      green = ((cb * -5631 + 2048) >> 11) + ((cr * -11703 + 2048) >> 11);
      blue = (cb * 29000 + 2048) >> 11;
      return;
    }
    red = cr, blue = cb;
    multiply(red, 22970), multiply(blue, 28999), multiply(cb, -22525), multiply(cr, -46812);
    // Rounded in steps that can't overflow.
    red = ((red >> 13) + 1) >> 1;
    blue = ((blue >> 13) + 1) >> 1;
    green = (cb >> 16) + (cr >> 16) + (((cb & 0xFFFF) + (cr & 0xFFFF) + 0x8000) >> 16);
  }

  [[gnu::always_inline]] void store(const T& luma, const Coloring& how, std::uint8_t* to) const {
    const T y = luma + levelAndRounding;
    T r = (y + red) >> 3, g = (y + green) >> 3, b = (y + blue) >> 3;
    limit(r, 0, 255), limit(g, 0, 255), limit(b, 0, 255);
    const T pixels = r << how.redShift | g << how.greenShift | b << how.blueShift;
    std::memcpy(to, &pixels, sizeof pixels);
  }
};

// ---- Pixel by pixel

/// The sample of a component that covers a pixel of the MCU.
class Plane {
 public:
  Plane(const Coloring& how, const SampleBlock* blocks, int component) {
    const Sampling own = how.sampling[component];
    for (int before = 0; before < component; ++before) blocks += how.sampling[before].blocks();
    blocks_ = component == 0 || how.hasChroma ? blocks : nullptr;
    across_ = own.h;
    shiftX_ = how.mcu.h - own.h;
    shiftY_ = how.mcu.v - own.v;
  }
  std::int32_t at(int x, int y) const {
    x >>= shiftX_, y >>= shiftY_;
    return blocks_ ? blocks_[(y >> 3) * across_ + (x >> 3)].values[(y & 7) * 8 + (x & 7)] : 0;
  }
  std::uint8_t levelAt(int x, int y) const {
    return static_cast<std::uint8_t>(limitedToByte((at(x, y) + levelAndRounding) >> 3));
  }

 private:
  const SampleBlock* blocks_;
  int across_, shiftX_, shiftY_;
};

void colorizePlainly(const Coloring& how, const SampleBlock* blocks, std::uint8_t* to,
                     std::ptrdiff_t rowBytes) {
  const Plane luma(how, blocks, 0), cb(how, blocks, 1), cr(how, blocks, 2);
  for (int y = 0; y < 8 * how.mcu.v; ++y, to += rowBytes)
    for (int x = 0; x < 8 * how.mcu.h; ++x) {
      ColorTerms<std::int32_t> terms;
      terms.set(cb.at(x, y), cr.at(x, y), how.wholeChroma);
      terms.store(luma.at(x, y), how, to + 4 * x);
    }
}

void writeGreyIndices(const Coloring& how, const SampleBlock* blocks, std::uint8_t* to,
                      std::ptrdiff_t rowBytes) {
  const Plane luma(how, blocks, 0);
  for (int y = 0; y < 8 * how.mcu.v; ++y, to += rowBytes)
    for (int x = 0; x < 8 * how.mcu.h; ++x) to[x] = static_cast<std::uint8_t>(~luma.levelAt(x, y));
}

void writeYuv(const Coloring& how, const SampleBlock* blocks, std::uint8_t* to,
              std::ptrdiff_t rowBytes) {
  const Plane luma(how, blocks, 0), cb(how, blocks, 1), cr(how, blocks, 2);
  for (int y = 0; y < 8 * how.mcu.v; ++y, to += rowBytes)
    for (int x = 0; x < 8 * how.mcu.h; ++x) {
      const Plane& chroma = x % 2 ? cr : cb;
      const int mean = (chroma.at(x & ~1, y) + chroma.at(x | 1, y)) >> 4;
      to[2 * x] = luma.levelAt(x, y);
      to[2 * x + 1] = static_cast<std::uint8_t>(std::clamp(mean, -128, 127) + how.chromaZero);
    }
}

/// Raises levels by place before they lose three bits, so that neighbours keep their mean. What
/// five bits gain when they are widened again is taken off first, which leaves room above white.
/// Four at a time, for which compilers have vector code.
void dither(std::uint32_t* colors, int count, int row) {
  static constexpr std::uint32_t raises[4][4] = {
      {0, 4, 1, 5}, {6, 2, 7, 3}, {1, 5, 0, 4}, {7, 3, 6, 2}};
  for (int x = 0; x < count; x += 4)
    for (int i = 0; i < 4; ++i)
      colors[x + i] += raises[row & 3][i] * 0x010101 - (colors[x + i] >> 5 & 0x070707);
}

template <typename Layout, int Copies>
void narrowTo16(const std::uint32_t* from, int count, std::uint8_t* to) {
  for (int x = 0; x < count; ++x) {
    const auto pixel = Layout::fromRgb(from[x] >> 16 & 255, from[x] >> 8 & 255, from[x] & 255);
    for (int copy = 0; copy < Copies; ++copy) storePixel(to + 2 * (x * Copies + copy), pixel);
  }
}

// ---- Eight pixels at a time, where each chroma component has one block

template <int Half>
[[gnu::always_inline]] inline void widen(const ColorTerms<Lanes>& terms, ColorTerms<Lanes>& out) {
  constexpr int a = 4 * Half, b = a + 1, c = a + 2, d = a + 3;
  out.red = __builtin_shufflevector(terms.red, terms.red, a, a, b, b, c, c, d, d);
  out.green = __builtin_shufflevector(terms.green, terms.green, a, a, b, b, c, c, d, d);
  out.blue = __builtin_shufflevector(terms.blue, terms.blue, a, a, b, b, c, c, d, d);
}

template <int Across>
LUMENFOLD_WIDE_VECTORS void colorizeWide(const Coloring& given, const SampleBlock* blocks,
                                         std::uint8_t* to, std::ptrdiff_t rowBytes) {
  const Coloring how = given;  // the pixels can't overwrite a copy
  const auto* const luma = reinterpret_cast<const Lanes*>(blocks);
  const Lanes* const chroma = luma + 8 * how.mcu.blocks();
  for (int row = 0, y = 0; row < 8; ++row) {
    ColorTerms<Lanes> terms{}, left, right;
    if (how.hasChroma) terms.set(chroma[row], chroma[8 + row], how.wholeChroma);
    if constexpr (Across == 2) widen<0>(terms, left), widen<1>(terms, right);
    for (int copy = 0; copy < how.mcu.v; ++copy, ++y, to += rowBytes) {
      const Lanes* const samples = luma + (y >> 3) * 8 * Across + (y & 7);
      (Across == 2 ? left : terms).store(samples[0], how, to);
      if constexpr (Across == 2) right.store(samples[8], how, to + sizeof(Lanes));
    }
  }
}

/// The even or the odd ones of sixteen samples.
template <int First>
[[gnu::always_inline]] inline void takeAlternate(const Lanes& a, const Lanes& b, Lanes& out) {
  constexpr int i = First;
  out = __builtin_shufflevector(a, b, i, i + 2, i + 4, i + 6, i + 8, i + 10, i + 12, i + 14);
}

/// Each lane is a pair of pixels; with one block across, the upper four repeat the others.
template <int Across>
LUMENFOLD_WIDE_VECTORS void writeYuvWide(const Coloring& how, const SampleBlock* blocks,
                                         std::uint8_t* to, std::ptrdiff_t rowBytes) {
  const auto* const luma = reinterpret_cast<const Lanes*>(blocks);
  const Lanes* const chroma = luma + 8 * how.mcu.blocks();
  const int copies = how.mcu.v, zero = how.chromaZero;
  for (int row = 0, y = 0; row < 8; ++row) {
    Lanes u{}, v{}, left, right;
    if (how.hasChroma) u = chroma[row], v = chroma[8 + row];
    if constexpr (Across == 1) {
      takeAlternate<0>(u, u, left), takeAlternate<1>(u, u, right), u = (left + right) >> 1;
      takeAlternate<0>(v, v, left), takeAlternate<1>(v, v, right), v = (left + right) >> 1;
    }
    u >>= 3, v >>= 3;
    limit(u, -128, 127), limit(v, -128, 127);
    const Lanes colors = ((u + zero) & 255) << 8 | (v + zero) << 24;
    for (int copy = 0; copy < copies; ++copy, ++y, to += rowBytes) {
      const Lanes* const samples = luma + (y >> 3) * 8 * Across + (y & 7);
      const Lanes& next = samples[8 * (Across - 1)];
      takeAlternate<0>(samples[0], next, left), takeAlternate<1>(samples[0], next, right);
      left = (left + levelAndRounding) >> 3, right = (right + levelAndRounding) >> 3;
      limit(left, 0, 255), limit(right, 0, 255);
      const Lanes pairs = left | right << 16 | colors;
      std::memcpy(to, &pairs, 16 * Across);
    }
  }
}

Coloring coloringOf(const Frame& frame) {
  Coloring how{frame.mcu, {}, frame.components.size() == 3, false, 16, 8, 0};
  for (std::size_t i = 0; i < frame.components.size(); ++i)
    how.sampling[i] = frame.components[i].sampling;
  return how;
}

}  // namespace

McuPainter::McuPainter(const Frame& frame, const Target& target)
    : target_(target), coloring_(coloringOf(frame)), transform_(chooseTransform()) {
  const bool oneChromaBlock =
      coloring_.sampling[1].blocks() == 1 && coloring_.sampling[2].blocks() == 1;
  const bool wide = oneChromaBlock && platform::vectors() == platform::Vectors::wide;
  const bool twoAcross = frame.mcu.h == 2;
  colorize_ = !wide ? colorizePlainly : twoAcross ? colorizeWide<2> : colorizeWide<1>;

  const bool is32Bits = withLayout32(target.format, [this]<typename Layout>(Layout) {
    coloring_.redShift = 8 * Layout::redByte;
    coloring_.greenShift = 8 * Layout::greenByte;
    coloring_.blueShift = 8 * Layout::blueByte;
    return true;
  });
  narrow_ = withLayout16(target.format, [&]<typename Layout>(Layout) -> Narrow {
    return target.doubled ? narrowTo16<Layout, 2> : narrowTo16<Layout, 1>;
  });
  if (is32Bits || narrow_) {
    pixelBytes_ = is32Bits || target.doubled ? 4 : 2;
    // 4:2:0, and 4:2:2 into 16 bits
    coloring_.wholeChroma =
        coloring_.hasChroma && oneChromaBlock && frame.mcu.h == 2 && (frame.mcu.v == 2 || narrow_);
  } else if (isYuv(target.format)) {
    pixelBytes_ = 2;
    coloring_.chromaZero = target.format == "yuvs"_4cc ? 128 : 0;
    colorize_ = !wide ? writeYuv : twoAcross ? writeYuvWide<2> : writeYuvWide<1>;
  } else {
    colorize_ = writeGreyIndices;
  }
  target_.doubled = target.doubled && narrow_;
}

/// All of the MCU, one row for each of its own.
void McuPainter::write(std::uint8_t* to, std::ptrdiff_t rowBytes) {
  if (!narrow_) return colorize_(coloring_, samples_, to, rowBytes);
  std::uint32_t colors[largestMcu][largestMcu];
  colorize_(coloring_, samples_, reinterpret_cast<std::uint8_t*>(colors), sizeof colors[0]);
  const int width = 8 * coloring_.mcu.h;
  for (int y = 0; y < 8 * coloring_.mcu.v; ++y) {
    if (target_.dithered) dither(colors[y], width, y);
    narrow_(colors[y], width, to + y * rowBytes);
  }
}

void McuPainter::paint(std::span<const CoefficientBlock> blocks, const Area& place) {
  transform_(blocks, samples_);
  const Area shown = place & target_.window;
  const int copies = target_.doubled ? 2 : 1;
  std::uint8_t* to =
      target_.address +
      ((shown.top - target_.startLine) * copies * target_.rowBytes + shown.left * pixelBytes_);
  if (shown == place && copies == 1) return write(to, target_.rowBytes);

  std::uint8_t pixels[largestMcu][largestMcu * 4];
  write(pixels[0], sizeof pixels[0]);
  for (int y = shown.top; y < shown.bottom; ++y)
    for (int copy = 0; copy < copies; ++copy, to += target_.rowBytes)
      std::memcpy(to, &pixels[y - place.top][(shown.left - place.left) * pixelBytes_],
                  static_cast<std::size_t>(shown.width() * pixelBytes_));
}

}  // namespace lumenfold::jpeg
