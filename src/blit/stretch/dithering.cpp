/*
 * Picks pixel values for colours that a shallow destination can't show exactly and passes on what
 * they lack. newDitherer chooses a palette by the destination's map and the operator; DithererTo
 * then walks the spans with it, turning each colour into levels, adding the errors that have
 * arrived, asking for the nearest pixel and splitting the new difference. One row of errors is
 * shared by successive calls, so rows should come one after another from the top; after a gap the
 * errors start again from zero.
 */
#include "blit/stretch/dithering.h"

#include <algorithm>

#include "blit/pixels/pixel_layouts.h"
#include "blit/rows/transfer_colors.h"
#include "drawing/colors/brightness.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"

namespace lumenfold {
namespace {

// A palette says which parts of a colour are dithered, which pixel comes nearest to them, and what
// that one shows.

template <int Parts>
using Levels = std::array<int, Parts>;

template <int Parts>
struct Drawn {
  std::uint32_t value;
  Levels<Parts> shown;
};

struct ColorPalette {
  static constexpr int parts = 3;
  static constexpr Levels<3> levelsOf(std::uint32_t color) {
    return {static_cast<int>(color >> 16 & 0xFF), static_cast<int>(color >> 8 & 0xFF),
            static_cast<int>(color & 0xFF)};
  }
};

struct IndexPalette : ColorPalette {
  ColorLookup lookup;
  IndexTable colors;
  bool givesColors;  // the operator works on what the indices show

  Drawn<3> nearest(const Levels<3>& c) const {
    // The top bits of each part, as many as the resolution says, make the cell number side by
    // side: at resolution 4, 0xFF, 0x80 and 0x10 give 0xF81.
    const int resolution = lookup.resolution, cut = 8 - resolution;
    const std::uint32_t index =
        lookup.cells[c[0] >> cut << 2 * resolution | c[1] >> cut << resolution | c[2] >> cut];
    // The error is measured against what the index shows, whichever of the two is handed on.
    return {givesColors ? colors[index] : index, levelsOf(colors[index])};
  }
};

struct Palette555 : ColorPalette {
  // The lower 3 bits are cut off, so 0x87 shows 0x80 and leaves an error of 7, never a negative
  // one.
  static Drawn<3> nearest(const Levels<3>& c) {
    return {cutTo555(c[0], c[1], c[2]), {c[0] & 0xF8, c[1] & 0xF8, c[2] & 0xF8}};
  }
};

struct GreyPalette {
  static constexpr int parts = 1;
  static constexpr Levels<1> levelsOf(std::uint32_t color) {
    const auto [red, green, blue] = ColorPalette::levelsOf(color);
    return {brightness(red, green, blue) >> 4};
  }

  ColorLookup lookup;
  IndexTable colors;

  Drawn<1> nearest(const Levels<1>& level) const {
    const std::uint32_t index = lookup.greyLevels[level[0]];
    return {index, {static_cast<int>(colors[index] & 0xFF)}};
  }
};

struct BlackAndWhite : GreyPalette {
  std::uint32_t black;  // white is 0

  // Hides the base's choice at compile time and needs neither its lookup nor its colours. Level
  // 100 becomes black and leaves 100; level 150 becomes white and leaves -105.
  Drawn<1> nearest(const Levels<1>& level) const {
    return level[0] < 128 ? Drawn<1>{black, {0}} : Drawn<1>{0, {255}};
  }
};

template <typename Palette>
class DithererTo : public Ditherer {
 public:
  DithererTo(const Rectangle& clip, const Palette& palette)
      : palette_(palette),
        left_(clip.left),
        top_(clip.top),
        lastRow_(clip.top - 1),
        errors_(static_cast<std::size_t>(widthOf(clip))) {}

  void dither(int row, std::span<const ColumnSpan> spans, const std::uint32_t* colors,
              std::uint32_t* values) override {
    forgetErrorsOutside(row, spans);
    if (((row - top_) & 1) == 0) {
      for (const ColumnSpan& span : spans)
        walk(span.left - left_, span.right - left_, 1, colors, values);
    } else {
      // Spans and columns both run backwards; the end is one before the left column, because walk
      // stops before it.
      for (std::size_t i = spans.size(); i-- > 0;)
        walk(spans[i].right - 1 - left_, spans[i].left - 1 - left_, -1, colors, values);
    }
  }

 private:
  static constexpr int parts = Palette::parts;

  // Needs spans in ascending order without overlap. In a row of 12 columns with spans from 2 to 5
  // and from 8 to 10, right ends excluded, columns 0-1, 5-7 and 10-11 are cleared. A row that
  // doesn't follow the last one clears them all.
  void forgetErrorsOutside(int row, std::span<const ColumnSpan> spans) {
    const bool follows = row == lastRow_ + 1;
    lastRow_ = row;
    auto from = errors_.begin();
    if (follows) {
      for (const ColumnSpan& span : spans) {
        std::fill(from, errors_.begin() + (span.left - left_), Levels<parts>{});
        from = errors_.begin() + (span.right - left_);
      }
    }
    std::fill(from, errors_.end(), Levels<parts>{});
  }

  void walk(int from, int end, int step, const std::uint32_t* colors, std::uint32_t* values) {
    const Palette palette = palette_;
    Levels<parts>* const errors = errors_.data();
    // Starts at zero for each span, so nothing leaps a gap.
    Levels<parts> carried{};
    for (int column = from; column != end; column += step) {
      Levels<parts> wanted = Palette::levelsOf(colors[column]);
      for (int i = 0; i < parts; ++i)
        wanted[i] = std::clamp(wanted[i] + errors[column][i] + carried[i], 0, 255);
      const Drawn<parts> drawn = palette.nearest(wanted);
      for (int i = 0; i < parts; ++i) {
        const int error = wanted[i] - drawn.shown[i];
        // The shift rounds down and the rest goes below, so halving loses nothing: -105 splits
        // into -53 and -52.
        carried[i] = error >> 1;
        errors[column][i] = error - carried[i];
      }
      values[column] = drawn.value;
    }
  }

  Palette palette_;
  int left_, top_, lastRow_;
  std::vector<Levels<parts>> errors_;  // of the row above, for each column
};

template <typename Palette>
std::unique_ptr<Ditherer> dithererTo(const EngineContext& context, const Palette& palette) {
  return std::make_unique<DithererTo<Palette>>(context.clipRect, palette);
}

}  // namespace

std::unique_ptr<Ditherer> newDitherer(const EngineContext& context,
                                      const TransferOperator& chosen) {
  const PixelMapDescriptor& map = context.dstMap;
  if (!map.isIndexed()) return dithererTo(context, Palette555{});
  const ColorLookup lookup = inverseLookup(currentDevice());
  const bool isBlackAndWhite =
      !chosen.combine && map.depthShift == 0 && seedOf(map.colorTable) == blackAndWhiteSeed;
  // Black has all bits of a pixel set: at 8 bits it is 255.
  if (isBlackAndWhite || context.colorizeOneBit)
    return dithererTo(context, BlackAndWhite{{}, (1u << map.pixelSize) - 1});
  const IndexTable colors = packedColorsOfIndices(map, 8);
  if (!chosen.combine && lookup.greyLevels)
    return dithererTo(context, GreyPalette{.lookup = lookup, .colors = colors});
  return dithererTo(context, IndexPalette{{}, lookup, colors, chosen.unit == WorkingUnit::colors});
}

}  // namespace lumenfold
