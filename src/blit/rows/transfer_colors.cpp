/*
 * Works out the colours a transfer draws with and the tables that carry source indices over to the
 * destination. prepareTransferModeAndColors goes first: it settles the mode, takes foreground and
 * background from the port and adds what arithmetic modes need. buildTransferTranslation builds on
 * that and folds the copying modes into a table, which alters the context's mode and colours once
 * more. The tables rest on colorsOfIndices, which has an answer even where a colour table is
 * short. Matching goes by the current device and port, so these have to be set to the
 * destination's beforehand.
 */
#include "blit/rows/transfer_colors.h"

#include <algorithm>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/colors/palettes.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/ports/ports.h"

namespace lumenfold {
namespace {

/// 0 for the light half of all colours, 1 for the dark one.
constexpr std::uint32_t darkBit(const RGBTriple& c) { return 1 - (brightness(c) >> 19); }

/// On few colours two different ones may look the same; drawing would then show nothing.
void keepColorsApart(EngineContext& context, std::uint32_t& fore, std::uint32_t& back) {
  // Steps in at depths of one or two bits, when different colours ended up with the same pixel
  // value. Equal colours are drawn as asked for, and so are those on a device with a colour
  // search.
  if (hasColorSearch(currentDevice()) || context.dstMap.depthShift > 1 || fore != back ||
      context.foreRGB == context.backRGB)
    return;
  // The complement of the foreground is tried first. foreRGB then takes the colour that the new
  // value really shows, so that later comparisons with black go by what is drawn.
  RGBTriple other = context.foreRGB;
  ComplementColor(&other);
  fore = colorToPixelValue(other);
  context.foreRGB = pixelValueToColor(fore);
  if (fore != back) return;
  // The complement fell on the background's value as well, so the port's foreground returns and
  // both values are matched anew from their colours.
  context.foreRGB = context.port->foregroundColor;
  fore = colorToPixelValue(context.foreRGB);
  back = colorToPixelValue(context.backRGB);
}

void resolveColors(EngineContext& context) {
  const DrawingPort& port = *context.port;
  const int depthShift = context.dstMap.depthShift;
  std::uint32_t fore = port.foregroundValue, back = port.backgroundValue;
  if (context.isColorPort) {
    context.foreRGB = port.foregroundColor;
    context.backRGB = port.backgroundColor;
    keepColorsApart(context, fore, back);
  } else if (depthShift > 0) {
    context.foreRGB = colorOfConstant(fore);
    context.backRGB = colorOfConstant(back);
    fore = colorToPixelValue(context.foreRGB);
    back = colorToPixelValue(context.backRGB);
  } else {
    // A constant has a bit for each plane of a colour printer; one of them is looked at.
    const int plane = port.colorBit & 31;
    // For plane 1 a constant of 6 (binary 110) gives 6 >> 1 & 1 = 1 and hence black, while 5
    // (binary 101) gives 0 and white.
    fore = fore >> plane & 1;
    back = back >> plane & 1;
    context.foreRGB = fore ? blackRGB : whiteRGB;
    context.backRGB = back ? blackRGB : whiteRGB;
  }
  context.forePixels = repeatPixel(fore, depthShift);
  context.backPixels = repeatPixel(back, depthShift);
}

/// Patterns are coloured when they are expanded, and exclusive or takes no colours.
bool modeColorizes(const EngineContext& context) {
  // Black on white needs no colouring. Or puts down just the foreground and clear just the
  // background, so the other colour doesn't matter to them. The mask of 3 below treats inverted
  // modes like their plain partners.
  const bool plainFore = context.foreRGB == blackRGB, plainBack = context.backRGB == whiteRGB;
  if (context.mode & (blendMode | patternCopy)) return false;
  switch (context.mode & 3) {
    case sourceCopy:
      return !plainFore || !plainBack;
    case sourceOr:
      return !plainFore;
    case sourceClear:
      return !plainBack;
    default:
      return false;
  }
}

void resolveArithmeticColors(EngineContext& context) {
  constexpr RGBTriple grey{0x7FFF, 0x7FFF, 0x7FFF};
  const int mode = context.mode & 7;
  // Without extras in the port, blending takes half of both sides, a pinned sum may rise to white
  // and a pinned difference may fall to black.
  RGBTriple weights = mode == 0 ? grey : mode == 1 ? whiteRGB : blackRGB;
  RGBTriple highlight = globals().highlightColor;
  if (context.isColorPort && context.port->color.extras) {
    weights = (*context.port->color.extras)->operationColor;
    highlight = (*context.port->color.extras)->highlightColor;
  }
  const auto atLeastOne = [](std::uint16_t w) { return std::max<std::uint16_t>(w, 1); };
  context.operationWeights = {atLeastOne(weights.red), atLeastOne(weights.green),
                              atLeastOne(weights.blue)};
  const int depthShift = context.dstMap.depthShift;
  context.highlightPixels = repeatPixel(colorToPixelValue(highlight), depthShift);
  // Exchanging two equal values would show nothing, so the highlight gives way to its complement.
  if (context.highlightPixels == context.backPixels) {
    ComplementColor(&highlight);
    context.highlightPixels = repeatPixel(colorToPixelValue(highlight), depthShift);
  }
}

// Chooses bit by bit: where a component has zeros the foreground comes through, where it has ones
// the background. Black thus becomes the foreground and white the background. For 0x00FF with
// 0x1234 and 0xABCD the result is 0x12CD.
RGBTriple colorize(const RGBTriple& c, const Colorizing& colors) {
  const auto mix = [](std::uint16_t x, std::uint16_t fore, std::uint16_t back) {
    return static_cast<std::uint16_t>((fore & ~x) | (back & x));
  };
  const auto& [fore, back] = colors;
  return {mix(c.red, fore.red, back.red), mix(c.green, fore.green, back.green),
          mix(c.blue, fore.blue, back.blue)};
}

}  // namespace

void prepareTransferModeAndColors(EngineContext& context) {
  const GraphicsDevice& device = **currentDevice();
  const PixelMap& map = **device.map;
  // Different seeds mean that the inverse table was made for other colours. It is rebuilt before
  // resolveColors starts matching.
  if (map.pixelSize <= 8 && device.inverseTable && map.colorTable &&
      (*device.inverseTable)->seed != (*map.colorTable)->seed)
    BuildInverseTable(map.colorTable, device.inverseTable,
                      static_cast<std::int16_t>(device.resolution));

  // The flags are set aside so that the comparisons see the bare mode, and go back in afterwards.
  const std::int32_t flags = context.mode & (patternCopy | ditherCopy);
  std::int32_t base = context.mode & ~(patternCopy | ditherCopy);
  constexpr std::int32_t exchangeColors = 162;
  // 162 is none of the modes that chooseArithmeticMode names and so reaches its default case,
  // which exchanges highlight and background. On one-bit destinations booleanMode makes it
  // sourceXor again, because 162 & 7 is 2.
  if (base == sourceXor && !(globals().highlightModeFlags & highlightUsedUp)) base = exchangeColors;
  if (context.dstMap.depthShift == 0) base = booleanMode(base);
  context.mode = base | flags;
  // The order matters: modeColorizes compares the colours set here, and resolveArithmeticColors
  // needs backPixels.
  resolveColors(context);
  context.colorize = modeColorizes(context);
  if (base & blendMode) resolveArithmeticColors(context);
}

bool hasColorSearch(GraphicsDevice** device) { return (*device)->searchChain != nullptr; }

std::uint32_t seedOf(ColorLookupTable** table) {
  return table ? (*table)->seed : blackAndWhiteSeed;
}

IndexColors colorsOfIndices(const PixelMapDescriptor& map) {
  IndexColors colors{};
  const std::size_t count = std::size_t{1} << map.pixelSize;
  std::array<bool, 256> known{};
  std::size_t given = 0;
  if (map.colorTable) {
    const ColorLookupTable& table = **map.colorTable;
    const auto all = entriesOf(map.colorTable);
    const auto entries = all.first(std::min(all.size(), count));
    given = entries.size();
    colors.namePaletteEntries = table.flags & entriesNamePaletteEntries;
    const bool byPlace = isOrderedByPlace(table, entries);
    // Going backwards lets the first of several entries for one index win. Values beyond the depth
    // are passed over.
    for (std::size_t i = given; i-- > 0;) {
      const std::size_t place = byPlace ? i : entries[i].value & 0xFF;
      if (place >= count) continue;
      colors.entries[place] = entries[i];
      known[place] = true;
    }
  }
  if (given == count) return colors;
  // For two bits without a table there are 3 steps of 0x55550000. Index 3 gets 0, index 2 0x5555,
  // index 1 0xAAAA and index 0 0xFFFF. A single free index has no steps and becomes black.
  const std::size_t steps = count - given - 1;
  const std::uint32_t step = steps > 0 ? static_cast<std::uint32_t>(0xFFFF0000u / steps) : 0;
  std::uint32_t level = 0x8000;
  for (std::size_t i = count, left = count - given; i-- > 0 && left > 0;) {
    if (known[i]) continue;
    const auto grey = static_cast<std::uint16_t>(level >> 16);
    colors.entries[i] = {0, {grey, grey, grey}};
    level += step;
    --left;
  }
  return colors;
}

bool haveSameColors(const PixelMapDescriptor& a, const PixelMapDescriptor& b) {
  const IndexColors first = colorsOfIndices(a), second = colorsOfIndices(b);
  // Maps that name palette entries don't count as alike, since what those show depends on the
  // port's palette.
  return !first.namePaletteEntries && !second.namePaletteEntries &&
         std::ranges::equal(first.entries, second.entries, {}, &ColorEntry::color,
                            &ColorEntry::color);
}

IndexTable packedColorsOfIndices(const PixelMapDescriptor& map, int colorBits) {
  IndexTable packed{};
  if (!map.isIndexed()) return packed;
  const IndexColors colors = colorsOfIndices(map);
  std::ranges::transform(colors.entries, packed.begin(), [colorBits](const ColorEntry& entry) {
    return packColor(entry.color, colorBits == 5 ? 16 : 32);
  });
  return packed;
}

IndexTable matchIndices(const PixelMapDescriptor& map, int destinationDepthShift,
                        const Colorizing* colors) {
  IndexTable values{};
  if (!map.isIndexed()) return values;
  const IndexColors indices = colorsOfIndices(map);
  // One-bit destinations go by brightness, dark to 1 and light to 0, unless clients match colours
  // for the device.
  const bool byLuminance = destinationDepthShift == 0 && !hasColorSearch(currentDevice());
  for (std::size_t i = 0; i < std::size_t{1} << map.pixelSize; ++i) {
    auto [value, color] = indices.entries[i];
    // An entry that has no value in the port's palette is matched by its own colour. Neither case
    // is colourized.
    if (indices.namePaletteEntries) {
      const auto inPalette = pixelValueOfEntry(*currentPort(), value & 0xFF);
      values[i] = inPalette ? *inPalette : colorToPixelValue(color);
      continue;
    }
    if (colors) color = colorize(color, *colors);
    values[i] = byLuminance ? darkBit(color) : colorToPixelValue(color);
  }
  return values;
}

// Call it once for a prepared context. A second call would find sourceCopy with colorize cleared
// and build a table without the colours.
void buildTransferTranslation(EngineContext& context) {
  bool colorizes = false;
  const std::int32_t mode = withoutDither(context.mode);
  // An inverted copy is a plain copy with the two colours exchanged. Black on white then becomes
  // white on black, which does need colouring.
  if (mode == notSourceCopy) {
    context.mode &= ~notSourceCopy;
    std::swap(context.foreRGB, context.backRGB);
    std::swap(context.forePixels, context.backPixels);
    colorizes = context.foreRGB != blackRGB || context.backRGB != whiteRGB;
  } else if (mode == sourceCopy) {
    colorizes = context.colorize;
  }
  // The table does the colouring now, so the row operators must not do it a second time.
  if (mode == notSourceCopy || mode == sourceCopy) context.colorize = false;
  const Colorizing colors{context.foreRGB, context.backRGB};
  const PixelMapDescriptor& from = context.srcMap;
  const PixelMapDescriptor& to = context.dstMap;
  context.translationTable = matchIndices(from, to.depthShift, colorizes ? &colors : nullptr);
  const std::size_t count = std::size_t{1} << from.pixelSize;
  // The first and last index get the values that operators expect of one-bit sources. On a direct
  // destination index 0 turns into all ones and the last one into 0.
  if (context.colorizeOneBit) {
    const std::uint32_t ones = to.depthShift == 4   ? 0x7FFF
                               : to.depthShift == 5 ? 0xFFFFFF
                                                    : (1u << to.pixelSize) - 1;
    context.translationTable[0] = to.isIndexed() ? 0 : ones;
    context.translationTable[count - 1] = to.isIndexed() ? ones : 0;
  }
  // Between different depths the table stays in use, even if it maps indices to themselves.
  if (from.depthShift != to.depthShift) return;
  std::size_t same = 0;
  while (same < count && context.translationTable[same] == same) ++same;
  if (same == count) context.translateColors = false;
}

// Without a usable inverse table the lookup gets 512 zero cells, as many as resolution 3 can
// address (8 x 8 x 8), and so finds index 0.
ColorLookup inverseLookup(GraphicsDevice** device) {
  static constexpr std::uint8_t nothing[512] = {};
  ColorLookup lookup;
  lookup.cells = nothing;
  lookup.resolution = 3;
  InverseColorTable** const inverse = (*device)->inverseTable;
  if (!inverse || !*inverse) return lookup;
  InverseColorTable& table = **inverse;
  if (table.resolution < 3 || table.resolution > 5) return lookup;
  lookup.cells = table.cells;
  lookup.resolution = table.resolution;
  lookup.seed = table.seed;
  const InverseTableTail& tail = tailOf(table);
  if (tail.flags & greyInverseTable) lookup.greyLevels = tail.links;
  return lookup;
}

}  // namespace lumenfold
