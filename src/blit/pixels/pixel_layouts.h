// Direct colours: their arithmetic, and how each pixel format lies in memory. The engine and all
// codecs take both from here. A loop is a template over a layout, which is chosen once:
//
//   const auto loop = withLayout32(format, []<typename Layout>(Layout) { return &draw<Layout>; });
//   storePixel(address, Layout::fromRgb(red, green, blue));   // inside the loop
//
// A colour is the number 0xAARRGGBB, or 0RRRRRGGGGGBBBBB where its name says 555. A layout's
// `decode` makes a colour of the number that a pixel's bytes are to this processor; `encode` is the
// way back.
#pragma once

#include <lumenfold/pixel_maps.h>

#include <bit>
#include <cstring>

namespace lumenfold {

static_assert(std::endian::native == std::endian::little);

using FourPixels = std::uint32_t __attribute__((vector_size(16)));
using EightHalves = std::uint16_t __attribute__((vector_size(16)));

/// Pixels need no alignment.
template <typename Pixel>
inline Pixel loadPixel(const std::uint8_t* from) {
  Pixel pixel;
  std::memcpy(&pixel, from, sizeof pixel);
  return pixel;
}
template <typename Pixel>
inline void storePixel(std::uint8_t* to, Pixel pixel) {
  std::memcpy(to, &pixel, sizeof pixel);
}

// ---- Colours -----------------------------------------------------------------------------------

inline constexpr std::uint32_t rgbBits = 0x00FFFFFF;
inline constexpr std::uint16_t rgbBits555 = 0x7FFF;

constexpr unsigned limitedToByte(int value) {
  return value < 0 ? 0 : value > 255 ? 255 : static_cast<unsigned>(value);
}

/// The top five bits of each component.
constexpr unsigned cutTo555(unsigned red, unsigned green, unsigned blue) {
  return (red >> 3) << 10 | (green >> 3) << 5 | blue >> 3;
}
constexpr std::uint16_t cutTo555(std::uint32_t color) {
  return static_cast<std::uint16_t>((color >> 9 & 0x7C00) | (color >> 6 & 0x3E0) |
                                    (color >> 3 & 0x1F));
}

/// Each component's three new bits are 0.
constexpr std::uint32_t paddedFrom555(std::uint32_t color) {
  return (color & 0x7C00) << 9 | (color & 0x3E0) << 6 | (color & 0x1F) << 3;
}
/// They repeat its highest ones, so that white stays white.
constexpr std::uint32_t widenedFrom555(std::uint32_t color) {
  const std::uint32_t high = paddedFrom555(color);
  return high | (high >> 5 & 0x070707);
}

/// Of one pixel or of two side by side. Green's sixth bit is dropped; back, it repeats the fifth.
constexpr std::uint32_t from565(std::uint32_t pixels) {
  return (pixels & 0xFFC0FFC0) >> 1 | (pixels & 0x001F001F);
}
constexpr std::uint32_t to565(std::uint32_t colors) {
  return (colors & 0x7FE07FE0) << 1 | (colors & 0x003F003F);
}
static_assert(to565(from565(0xF81F07E0)) == 0xF81F07E0);

/// The components' shares in the luminance of video, 16.16.
inline constexpr int lumaPerRed = 19589, lumaPerGreen = 38443, lumaPerBlue = 7497;
constexpr int fixedLumaOf(int red, int green, int blue) {
  return lumaPerRed * red + lumaPerGreen * green + lumaPerBlue * blue;
}

// ---- 32 bits: the names give the order in memory; a formula takes one pixel or four ------------

template <typename Pixels>
constexpr Pixels withHalvesExchanged(Pixels pixels) {
  return pixels << 16 | pixels >> 16;
}
constexpr std::uint32_t withBytesReversed(std::uint32_t pixel) { return __builtin_bswap32(pixel); }
inline FourPixels withBytesReversed(FourPixels pixels) {
  const auto halves = reinterpret_cast<EightHalves>(pixels);
  const EightHalves turned = halves << 8 | halves >> 8;
  return reinterpret_cast<FourPixels>(
      __builtin_shufflevector(turned, turned, 1, 0, 3, 2, 5, 4, 7, 6));
}

/// The parameters say which of the four bytes holds each component.
template <int AlphaByte, int RedByte, int GreenByte, int BlueByte>
struct Layout32 {
  using Pixel = std::uint32_t;
  static constexpr int redByte = RedByte, greenByte = GreenByte, blueByte = BlueByte;

  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue, unsigned alpha = 0) {
    return alpha << 8 * AlphaByte | red << 8 * RedByte | green << 8 * GreenByte |
           blue << 8 * BlueByte;
  }
  /// From a device's pixel value, as a colour index table holds it: 0x00RRGGBB.
  static constexpr Pixel fromValue(std::uint32_t value) {
    return fromRgb(value >> 16 & 255, value >> 8 & 255, value & 255);
  }
  static constexpr Pixel from555(unsigned color) { return fromValue(widenedFrom555(color)); }
};

struct LayoutBgra : Layout32<3, 2, 1, 0> {
  static constexpr auto decode(auto stored) { return stored; }
  static constexpr auto encode(auto color) { return color; }
};
struct LayoutArgb : Layout32<0, 1, 2, 3> {
  static constexpr auto decode(auto stored) { return withBytesReversed(stored); }
  static constexpr auto encode(auto color) { return withBytesReversed(color); }
};
struct LayoutAbgr : Layout32<0, 3, 2, 1> {
  static constexpr auto decode(auto stored) { return stored >> 8 | stored << 24; }
  static constexpr auto encode(auto color) { return color << 8 | color >> 24; }
};
struct LayoutRgba : Layout32<3, 0, 1, 2> {
  static constexpr auto decode(auto stored) {
    return (stored & 0xFF00FF00) | withHalvesExchanged(stored & 0x00FF00FF);
  }
  static constexpr auto encode(auto color) { return decode(color); }
};

// ---- 24 bits -----------------------------------------------------------------------------------

template <bool RedFirst>
struct Layout24 {
  struct Pixel {
    std::uint8_t first, green, last;
  };
  static constexpr int redByte = RedFirst ? 0 : 2, blueByte = 2 - redByte;

  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue) {
    return {static_cast<std::uint8_t>(RedFirst ? red : blue), static_cast<std::uint8_t>(green),
            static_cast<std::uint8_t>(RedFirst ? blue : red)};
  }
  static constexpr Pixel fromValue(std::uint32_t value) {
    return fromRgb(value >> 16 & 255, value >> 8 & 255, value & 255);
  }
  static constexpr std::uint32_t colorAt(const std::uint8_t* pixel) {
    return LayoutBgra::fromRgb(pixel[redByte], pixel[1], pixel[blueByte]);
  }
};
using LayoutRgb = Layout24<true>;
using LayoutBgr = Layout24<false>;

// ---- 16 bits: the two layouts of 5-5-5 carry bit 15 along --------------------------------------

template <bool LittleEndian, bool SixBitGreen>
struct Layout16 {
  using Pixel = std::uint16_t;

  static constexpr Pixel decode(Pixel stored) {
    return static_cast<Pixel>(SixBitGreen ? from565(ordered(stored)) : ordered(stored));
  }
  static constexpr Pixel encode(Pixel color) {
    return ordered(static_cast<Pixel>(SixBitGreen ? to565(color) : color));
  }
  static constexpr Pixel from555(unsigned color) { return encode(static_cast<Pixel>(color)); }
  static constexpr Pixel fromValue(std::uint32_t value) { return from555(value); }
  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue) {
    return from555(cutTo555(red, green, blue));
  }

 private:
  static constexpr Pixel ordered(Pixel bits) {
    return LittleEndian ? bits : static_cast<Pixel>(bits << 8 | bits >> 8);
  }
};
using LayoutBig555 = Layout16<false, false>;
using LayoutLittle555 = Layout16<true, false>;
using LayoutLittle565 = Layout16<true, true>;

// ---- Choosing ----------------------------------------------------------------------------------

/// What `choose` answers for the format's layout; an empty answer for a format of another size.
template <typename Choose>
auto withLayout32(FourCharacterCode format, Choose choose) -> decltype(choose(LayoutArgb{})) {
  if (format == 32) return choose(LayoutArgb{});
  if (format == pixelFormat::bgra) return choose(LayoutBgra{});
  if (format == pixelFormat::abgr) return choose(LayoutAbgr{});
  if (format == pixelFormat::rgba) return choose(LayoutRgba{});
  return {};
}

template <typename Choose>
auto withLayout24(FourCharacterCode format, Choose choose) -> decltype(choose(LayoutRgb{})) {
  if (format == 24) return choose(LayoutRgb{});
  if (format == pixelFormat::bgr24) return choose(LayoutBgr{});
  return {};
}

template <typename Choose>
auto withLayout16(FourCharacterCode format, Choose choose) -> decltype(choose(LayoutBig555{})) {
  if (format == 16) return choose(LayoutBig555{});
  if (format == pixelFormat::little555) return choose(LayoutLittle555{});
  if (format == pixelFormat::little565) return choose(LayoutLittle565{});
  return {};
}

}  // namespace lumenfold
