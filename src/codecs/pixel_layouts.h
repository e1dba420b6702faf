// How a decoder's colours lie in a destination's memory. A loop is a template over a layout, which
// is chosen once from the destination's format:
//
//   const auto loop = withLayout32(format, []<typename Layout>(Layout) { return &draw<Layout>; });
//   storePixel(address, Layout::fromRgb(red, green, blue));   // inside the loop
#pragma once

#include <lumenfold/pixel_maps.h>

#include <bit>
#include <cstddef>
#include <span>

namespace lumenfold {

/// Pixels that a decoder may write; it touches nothing outside them.
struct PixelArea {
  std::uint8_t* base = nullptr;
  std::ptrdiff_t rowBytes = 0;
  int width = 0, height = 0;

  std::uint8_t* row(int y) const { return base + y * rowBytes; }
};

/// A layout's `Pixel` is the number that gives its bytes when it is stored in the host's order.
template <typename Pixel>
void storePixel(std::uint8_t* to, Pixel pixel) {
  std::memcpy(to, &pixel, sizeof pixel);
}

template <typename Pixel>
Pixel loadPixel(const std::uint8_t* from) {
  Pixel pixel;
  std::memcpy(&pixel, from, sizeof pixel);
  return pixel;
}

inline constexpr bool hostIsLittleEndian = std::endian::native == std::endian::little;

constexpr unsigned limitedToByte(int value) {
  return value < 0 ? 0 : value > 255 ? 255 : static_cast<unsigned>(value);
}

/// The top five bits of each channel, red highest.
constexpr unsigned rgb555Of(unsigned red, unsigned green, unsigned blue) {
  return (red >> 3) << 10 | (green >> 3) << 5 | blue >> 3;
}

/// Four bytes; the parameters say which of them holds each channel.
template <int AlphaByte, int RedByte, int GreenByte, int BlueByte>
struct Layout32 {
  using Pixel = std::uint32_t;
  static constexpr int alphaByte = AlphaByte, redByte = RedByte, greenByte = GreenByte,
                       blueByte = BlueByte;

  static constexpr int shiftOf(int byte) { return 8 * (hostIsLittleEndian ? byte : 3 - byte); }
  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue, unsigned alpha = 0) {
    return alpha << shiftOf(AlphaByte) | red << shiftOf(RedByte) | green << shiftOf(GreenByte) |
           blue << shiftOf(BlueByte);
  }
  static constexpr Pixel from555(unsigned value) {
    const auto widened = [](unsigned bits) { return (bits & 31) << 3 | (bits & 31) >> 2; };
    return fromRgb(widened(value >> 10), widened(value >> 5), widened(value));
  }
  /// From a device's pixel value, as a colour index table holds it: 0x00RRGGBB.
  static constexpr Pixel fromValue(std::uint32_t value) {
    return fromRgb(value >> 16 & 255, value >> 8 & 255, value & 255);
  }
};
using LayoutArgb = Layout32<0, 1, 2, 3>;
using LayoutBgra = Layout32<3, 2, 1, 0>;
using LayoutAbgr = Layout32<0, 3, 2, 1>;
using LayoutRgba = Layout32<3, 0, 1, 2>;

template <bool RedFirst>
struct Layout24 {
  struct Pixel {
    std::uint8_t first, green, last;
  };

  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue) {
    return {static_cast<std::uint8_t>(RedFirst ? red : blue), static_cast<std::uint8_t>(green),
            static_cast<std::uint8_t>(RedFirst ? blue : red)};
  }
  static constexpr Pixel fromValue(std::uint32_t value) {
    return fromRgb(value >> 16 & 255, value >> 8 & 255, value & 255);
  }
};
using LayoutRgb = Layout24<true>;
using LayoutBgr = Layout24<false>;

/// Five bits of each channel. A green of six bits repeats the lowest of the five.
template <bool LittleEndian, bool SixBitGreen>
struct Layout16 {
  using Pixel = std::uint16_t;

  static constexpr Pixel ordered(unsigned bits) {
    return static_cast<Pixel>(LittleEndian == hostIsLittleEndian ? bits : bits << 8 | bits >> 8);
  }
  /// Bit 15 stays where the layout has room for it.
  static constexpr Pixel from555(unsigned value) {
    return ordered(SixBitGreen ? (value & 0x7FE0) << 1 | (value & 0x3F) : value);
  }
  static constexpr unsigned to555(Pixel pixel) {
    const unsigned bits = ordered(pixel);
    return SixBitGreen ? (bits >> 1 & 0x7FE0) | (bits & 0x1F) : bits & 0x7FFF;
  }
  static constexpr Pixel fromRgb(unsigned red, unsigned green, unsigned blue) {
    return from555(rgb555Of(red, green, blue));
  }
  static constexpr Pixel fromValue(std::uint32_t value) { return from555(value & 0xFFFF); }
};
using LayoutBig555 = Layout16<false, false>;
using LayoutLittle555 = Layout16<true, false>;
using LayoutLittle565 = Layout16<true, true>;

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

/// The data of a colour index table: four bytes for each index of an image's colours, or, in an
/// inverse table, four destination indices to dither with for each colour of 5, 5 and 4 bits.
struct ColorTranslation {
  std::span<const std::uint8_t> bytes;

  bool translatesIndices() const { return bytes.size() >= 4 << 8; }
  bool translatesColors() const { return bytes.size() >= 4 << 14; }

  std::uint32_t valueOf(unsigned index) const {
    return loadPixel<std::uint32_t>(bytes.data() + 4 * index);
  }
  std::uint8_t indexOf(unsigned index) const { return bytes.data()[4 * index]; }
  const std::uint8_t* candidatesOf(unsigned rgb555) const {
    return bytes.data() + 4 * ((rgb555 & 0x7FFF) >> 1);
  }
};

}  // namespace lumenfold
