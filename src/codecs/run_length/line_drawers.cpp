/*
 * Turns coded lines into pixels, marks of changed pixels or hit answers. A walk over the codes
 * calls a visitor's literal and run with unit positions; the visitors paint through a painter,
 * clip to mask spans, reorder eight pixels at a time, or report the columns covered.
 * chooseLineDrawer settles style, format and processor before the band's lines are drawn, so that
 * their loops are template instances without such questions. A null drawer means that no painter
 * fits.
 */
#include "codecs/run_length/line_drawers.h"

#include <lumenfold/platform/processor.h>

#include "codecs/run_length/painters.h"
#include "drawing/ports/pixel_formats.h"

namespace lumenfold::run_length {
namespace {

template <typename Painter>
struct Painting {
  Painter painter;

  void literal(int unit, const std::uint8_t* units, int count) {
    for (int i = 0; i < count; ++i)
      painter.put(unit + i, painter.valueOf(units + i * Painter::unitBytes));
  }
  void run(int unit, const std::uint8_t* oneUnit, int count) {
    // The unit is converted once for the whole run, then stored count times.
    const auto value = painter.valueOf(oneUnit);
    for (int i = 0; i < count; ++i) painter.put(unit + i, value);
  }
};

/// Paints only what lies within the row's spans.
template <typename Painter>
struct MaskedPainting {
  Painting<Painter> painting;
  std::span<const MaskSpan> spans;  // those that later codes can still meet

  void literal(int unit, const std::uint8_t* units, int count) {
    forEachPart(unit, count, [&](int left, int length) {
      // The data begins at the code's first unit, so a part that starts further right has to skip
      // as many units there.
      painting.literal(left, units + (left - unit) * Painter::unitBytes, length);
    });
  }
  void run(int unit, const std::uint8_t* oneUnit, int count) {
    forEachPart(unit, count, [&](int left, int length) { painting.run(left, oneUnit, length); });
  }

  // Needs codes and spans that go from left to right. With spans 2 to 5 and 8 to 20, a code for
  // units 4 to 10 paints 4 to 5, drops the first span, and paints 8 to 10.
  template <typename Paint>
  void forEachPart(int unit, int count, Paint paint) {
    for (; !spans.empty() && spans[0].left < unit + count; spans = spans.subspan(1)) {
      const int left = std::max(spans[0].left, unit);
      const int right = std::min(spans[0].right, unit + count);
      if (left < right) paint(left, right - left);
      // This span reaches past the code, so it stays for the next one.
      if (spans[0].right > right) return;
    }
  }
};

/// Literals of 32 bits only change the order of their bytes: eight pixels at a time.
template <typename Layout>
struct WidePainting : Painting<DirectPainter<Units32, Layout, false>> {
  using Bytes [[gnu::vector_size(32)]] = std::uint8_t;

  // Coded pixels have red, green and blue in bytes 1, 2 and 3. For a layout with blue first, then
  // green and red, bytes 0 to 3 come from 3, 2, 1 and 0, and byte 6 from 5. The remaining channel
  // takes byte 0.
  static constexpr int sourceOf(int byte) {
    const int channel = byte % 4;
    return byte - channel + (channel == Layout::redByte) + 2 * (channel == Layout::greenByte) +
           3 * (channel == Layout::blueByte);
  }
  template <int... Byte>
  LUMENFOLD_WIDE_VECTORS static void reorder(std::uint8_t* to, const std::uint8_t* from, int size,
                                             std::integer_sequence<int, Byte...>) {
    // Ten pixels are 40 bytes: the first turn takes bytes 0 to 31, the second 8 to 39. The size
    // must be at least 32, or the place would fall before the row.
    for (int next = 0; next < size; next += 32) {
      const int place = std::min(next, size - 32);  // the last eight overlap those before
      Bytes bytes;
      std::memcpy(&bytes, from + place, sizeof bytes);
      bytes = __builtin_shufflevector(bytes, bytes, sourceOf(Byte)...);
      std::memcpy(to + place, &bytes, sizeof bytes);
    }
  }

  void literal(int unit, const std::uint8_t* units, int count) {
    // Fewer than eight pixels don't fill a vector, so they go one by one.
    if (count < 8) return WidePainting::Painting::literal(unit, units, count);
    reorder(this->painter.target.row + 4 * unit, units, 4 * count,
            std::make_integer_sequence<int, 32>());
  }
};

template <typename Layout>
LineEnd drawWideLine(CodedBytes& bytes, const LineTarget& target) {
  return walkLine<4>(bytes, target.shape.units(), WidePainting<Layout>{{{target}}});
}

template <typename Painter>
LineEnd drawLine(CodedBytes& bytes, const LineTarget& target) {
  return walkLine<Painter::unitBytes>(bytes, target.shape.units(), Painting<Painter>{{target}});
}

template <typename Painter>
LineEnd drawMaskedLine(CodedBytes& bytes, const LineTarget& target) {
  return walkLine<Painter::unitBytes>(bytes, target.shape.units(),
                                      MaskedPainting<Painter>{{{target}}, target.mask});
}

LineEnd drawOneBitLine(CodedBytes& bytes, const LineTarget& target) {
  // A unit is two bytes here, 16 pixels that are copied together.
  return walkOneBitLine(bytes, target.shape.units(), Painting<CopyingPainter<2>>{{target}});
}

// ---- Choosing ----------------------------------------------------------------------------------

template <typename Choose>
LineDrawer withLayout16Or32(FourCharacterCode format, Choose choose) {
  // A null drawer tells that the format has no 32-bit layout, and the 16-bit ones are tried next.
  const LineDrawer drawer = withLayout32(format, choose);
  return drawer ? drawer : withLayout16(format, choose);
}

template <typename Plain, typename Doubled>
LineDrawer chooseVariant(const DrawingStyle& style) {
  if (style.isDoubled()) return drawLine<Doubled>;
  if constexpr (Plain::unitBytes == 2) {
    if (style.isMasked()) return drawMaskedLine<Plain>;
  }
  return drawLine<Plain>;
}

template <typename Units>
LineDrawer chooseForPixels(const DrawingStyle& style, ColorTranslation translation) {
  const auto direct = [&]<typename L>(L) {
    return chooseVariant<DirectPainter<Units, L, false>, DirectPainter<Units, L, true>>(style);
  };
  if constexpr (Units::bytes == 4) {
    // The wide loop stores pixels one to one and needs the processor's wide vectors; doubling or
    // another processor takes the painter that goes pixel by pixel.
    if (style.isDoubled() || platform::vectors() != platform::Vectors::wide)
      return withLayout32(style.format, direct);
    return withLayout32(style.format, []<typename L>(L) -> LineDrawer { return drawWideLine<L>; });
  } else {
    if (style.format != 8) return withLayout16Or32(style.format, direct);
    // Direct colours reach an 8-bit destination through the table that updateColors prepares;
    // without it there is no drawer.
    if (!translation.translatesColors()) return nullptr;
    if (style.dithered)
      return chooseVariant<InversePainter<Units, true, false>, InversePainter<Units, true, true>>(
          style);
    return chooseVariant<InversePainter<Units, false, false>, InversePainter<Units, false, true>>(
        style);
  }
}

LineDrawer chooseForGroups(const DrawingStyle& style, ColorTranslation translation) {
  const bool sameDepth = bitsPerPixel(style.format) == style.depth;
  // With equal depth and nothing to translate, units are copied unseen: at 4 bits to the pixel one
  // unit moves eight pixels.
  if (sameDepth && !style.translated)
    return style.depth == 1 ? drawOneBitLine : drawLine<CopyingPainter<4>>;
  // Depths below 8 can be copied but not translated, which is why drawsDirectly wants equal depths
  // for them.
  if (style.depth != 8 || !translation.translatesIndices()) return nullptr;
  const auto translating = []<typename L>(L) -> LineDrawer {
    return drawLine<TranslatingPainter<L>>;
  };
  return sameDepth ? translating(LayoutIndexed{}) : withLayout16Or32(style.format, translating);
}

template <int Mode>
LineDrawer chooseForAlpha(FourCharacterCode format) {
  const auto blending = []<typename L>(L) -> LineDrawer { return drawLine<AlphaPainter<L, Mode>>; };
  // examineRequest follows the same split when it asks for 16 or 32 bits.
  if constexpr (Mode == straightAlphaMode) {
    return withLayout16Or32(format, blending);
  } else {
    return withLayout32(format, blending);
  }
}

/// A visitor that treats literals and runs alike: `cover(left, right, unitOf)` gets their columns,
/// and where a column's unit lies.
template <typename Cover>
struct Covering {
  RowShape shape;
  Cover cover;

  void literal(int unit, const std::uint8_t* units, int count) { visit(unit, units, count, true); }
  void run(int unit, const std::uint8_t* oneUnit, int count) { visit(unit, oneUnit, count, false); }

  void visit(int unit, const std::uint8_t* units, int count, bool literal) {
    // At 8 bits a unit is four pixels. A literal of two units from unit 3 covers columns 12 to 20,
    // cut to the image's width. Column 17 lies in unit 4, which is 4 bytes into the data; in a run
    // it would be the one unit at 0.
    const int pixels = shape.pixelsOfUnit();
    cover(unit * pixels, std::min((unit + count) * pixels, shape.width), [&](int column) {
      return units + (literal ? (column / pixels - unit) * shape.unitBytes() : 0);
    });
  }
};

template <typename Cover>
LineEnd coverLine(CodedBytes& bytes, const RowShape& shape, Cover cover) {
  return walkAnyLine(bytes, shape, Covering<Cover>{shape, cover});
}

}  // namespace

LineDrawer chooseLineDrawer(const DrawingStyle& style, ColorTranslation translation) {
  if (blendsByAlpha(style.mode) && style.depth != 32) return nullptr;
  // The alpha modes come before the depths, since the plain painters for 32 bits would take these
  // images otherwise.
  if (style.mode == straightAlphaMode) return chooseForAlpha<straightAlphaMode>(style.format);
  if (style.mode == whiteAlphaMode) return chooseForAlpha<whiteAlphaMode>(style.format);
  if (style.mode == blackAlphaMode) return chooseForAlpha<blackAlphaMode>(style.format);
  if (style.depth == 32) return chooseForPixels<Units32>(style, translation);
  if (style.depth == 24) return chooseForPixels<Units24>(style, translation);
  if (style.depth == 16) return chooseForPixels<Units16>(style, translation);
  return chooseForGroups(style, translation);
}

LineEnd skipLine(CodedBytes& bytes, const RowShape& shape) {
  // Nothing is painted; what counts is that the walk moves bytes on and tells how the line ended.
  return coverLine(bytes, shape, [](int, int, auto) {});
}

LineEnd markLine(CodedBytes& bytes, const RowShape& shape, std::uint8_t* bits, int width) {
  return coverLine(bytes, shape, [=](int left, int right, auto) {
    right = std::min(right, width);
    // Goes byte by byte, with the leftmost pixel in the highest bit. Columns 5 to 18 set 0x07 in
    // byte 0, 0xFF in byte 1 and 0xC0 in byte 2. Bits that are already set stay.
    for (int x = left; x < right; x = (x | 7) + 1)
      bits[x / 8] |= 0xFF >> x % 8 & 0xFF00 >> std::min(right - (x & ~7), 8);
  });
}

LineEnd searchLine(CodedBytes& bytes, const RowShape& shape, int column, std::uint8_t& found) {
  // Stays 0 when the column lies in units that the line skips.
  found = 0;
  return coverLine(bytes, shape, [&](int left, int right, auto unitOf) {
    // At 8 bits the answer is the pixel's own value, picked from the four in its unit; at other
    // depths 1 says that the line covers the column.
    if (column >= left && column < right) found = shape.depth == 8 ? unitOf(column)[column % 4] : 1;
  });
}

}  // namespace lumenfold::run_length
