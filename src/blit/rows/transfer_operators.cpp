/*
 * Picks the function that combines a row of source units with the destination's and fills in the
 * constants it works with. chooseTransferOperator sets a component width, lets the boolean or the
 * arithmetic side choose function, unit and operands, and derives masks and key colours last,
 * because that choice may still change unit and width. Boolean modes come from two tables, one for
 * values where black is 0 and one for indices where it is all ones. The row functions are
 * templates over small operators, so one indirect call serves a whole row.
 */
#include "blit/rows/transfer_operators.h"

#include <algorithm>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"

namespace lumenfold {
namespace {

using Constants = OperatorConstants;
using U32 = std::uint32_t;

// Boolean operators: s is the source's unit, d the destination's. With an operand they go bit by
// bit, so that colours between black and white take part of it.
constexpr U32 operandWhereSet(const Constants& k, U32 s, U32 d) {
  // Set source bits take a, clear ones keep d. With mask 0xFF, s 0x0F, d 0x33 and a 0xAA this is
  // (0xF0 & 0x99) ^ 0xAA = 0x3A.
  return ((k.mask ^ s) & (d ^ k.a)) ^ k.a;
}
// The reverse choice: clear source bits take a. The same numbers give (0x99 & 0x0F) ^ 0xAA = 0xA3.
constexpr U32 operandWhereClear(const Constants& k, U32 s, U32 d) { return ((d ^ k.a) & s) ^ k.a; }
// The destination has no part in this: a goes where the source is clear, b where it is set.
constexpr U32 twoColors(const Constants& k, U32 s, U32) { return (~s & k.mask & k.a) | (s & k.b); }
constexpr U32 either(const Constants&, U32 s, U32 d) { return s | d; }
constexpr U32 both(const Constants&, U32 s, U32 d) { return s & d; }
constexpr U32 exclusive(const Constants&, U32 s, U32 d) { return s ^ d; }
constexpr U32 equal(const Constants& k, U32 s, U32 d) { return k.mask ^ s ^ d; }
constexpr U32 inverted(const Constants& k, U32 s, U32) { return k.mask ^ s; }
constexpr U32 eitherInverted(const Constants& k, U32 s, U32 d) { return (k.mask ^ s) | d; }
constexpr U32 bothInverted(const Constants& k, U32 s, U32 d) { return (k.mask ^ s) & d; }

// Arithmetic operators, component by component
template <auto Component>
constexpr U32 eachComponent(const Constants& k, U32 s, U32 d) {
  // Places 0, 1 and 2 are blue, green and red. A component's result must fit into its width, or it
  // would spill into its neighbour. Bits above the three components come out as 0.
  const U32 component = (1u << k.width) - 1;
  U32 result = 0;
  for (int place = 0; place < 3; ++place) {
    const int shift = place * k.width;
    result |= Component(k, place, s >> shift & component, d >> shift & component) << shift;
  }
  return result;
}

constexpr U32 blended(const Constants& k, int place, U32 s, U32 d) {
  const U32 weight = place == 2 ? k.weights.red : place == 1 ? k.weights.green : k.weights.blue;
  // The weights of both sides add up to 0x10000, so the sum is at most 255 * 0x10000 and fits 32
  // bits. With a weight of 0x7FFF, 255 over 0 gives 127.
  return (s * weight + d * (0x10000 - weight)) >> 16;
}
constexpr U32 sumToLimit(const Constants& k, int place, U32 s, U32 d) {
  return std::min(s + d, k.limits[place]);
}
// Goes through signed numbers, since d - s may be negative: 10 - 30 has to end at the limit, not
// at a huge unsigned value.
constexpr U32 differenceToLimit(const Constants& k, int place, U32 s, U32 d) {
  return static_cast<U32>(
      std::max(static_cast<int>(d) - static_cast<int>(s), static_cast<int>(k.limits[place])));
}
// Wraps round within the component: 200 + 100 gives 44 at a width of 8.
constexpr U32 sum(const Constants& k, int, U32 s, U32 d) { return (d + s) & ((1u << k.width) - 1); }
// Wraps the other way: 10 - 30 gives 236 at a width of 8.
constexpr U32 difference(const Constants& k, int, U32 s, U32 d) {
  return (d - s) & ((1u << k.width) - 1);
}
constexpr U32 larger(const Constants&, int, U32 s, U32 d) { return std::max(s, d); }
constexpr U32 smaller(const Constants&, int, U32 s, U32 d) { return std::min(s, d); }
constexpr U32 average(const Constants&, int, U32 s, U32 d) { return (s + d) >> 1; }

constexpr U32 blend(const Constants& k, U32 s, U32 d) {
  return s == d ? s : eachComponent<blended>(k, s, d);
}

/// The destination's bits that carry no colour stay.
constexpr U32 subtractOver(const Constants& k, U32 s, U32 d) {
  return eachComponent<difference>(k, s, d) | (d & ~k.mask);
}

// Bits that carry no colour don't count when colours are compared.
constexpr U32 transparent(const Constants& k, U32 s, U32 d) {
  return ((s ^ k.background) & k.mask) == 0 ? d : s;
}
// A second pass brings the first colours back, as long as highlight and background differ. Pixels
// of other colours stay, and the source isn't looked at.
constexpr U32 exchangeHighlight(const Constants& k, U32, U32 d) {
  return ((d ^ k.background) & k.mask) == 0  ? k.highlight
         : ((d ^ k.highlight) & k.mask) == 0 ? k.background
                                             : d;
}
// Source pixels in the background colour leave the destination alone; the others exchange its two
// colours.
constexpr U32 highlight(const Constants& k, U32 s, U32 d) {
  return ((s ^ k.background) & k.mask) == 0 ? d : exchangeHighlight(k, s, d);
}

template <auto Operator>
void combineRow(const Constants& constants, U32* source, const U32* destination,
                std::size_t count) {
  // The result goes into the source's row, so what was there is gone afterwards.
  const Constants k = constants;  // a local copy: the rows can't change it
  for (std::size_t i = 0; i < count; ++i) source[i] = Operator(k, source[i], destination[i]);
}

enum class Operand { none, foreground, background };

// `a` names the port's colour that becomes operand a; the other one becomes b. With none they stay
// in the order foreground, background.
struct BooleanMode {
  CombineRow plain, colorized;
  Operand a = Operand::none;
};

// From sourceCopy to notSourceClear. Black is 0 in direct pixels and in the colours that indices
// show, and all ones in indices themselves.
constexpr BooleanMode colorModes[8] = {
    {nullptr, combineRow<twoColors>, Operand::foreground},
    {combineRow<both>, combineRow<operandWhereClear>, Operand::foreground},
    {combineRow<equal>, combineRow<equal>},
    {combineRow<eitherInverted>, combineRow<operandWhereClear>, Operand::background},
    {combineRow<inverted>, combineRow<twoColors>, Operand::background},
    {combineRow<bothInverted>, combineRow<operandWhereSet>, Operand::foreground},
    {combineRow<exclusive>, combineRow<exclusive>},
    {combineRow<either>, combineRow<operandWhereSet>, Operand::background},
};
// Set and clear trade places against the table above: sourceOr is s | d here, where black is all
// ones, and s & d there, where it is 0. notSourceCopy uses the port's two pixel values even when
// it isn't colourized.
constexpr BooleanMode indexModes[8] = {
    {nullptr, combineRow<twoColors>, Operand::background},
    {combineRow<either>, combineRow<operandWhereSet>, Operand::foreground},
    {combineRow<exclusive>, combineRow<exclusive>},
    {combineRow<bothInverted>, combineRow<operandWhereSet>, Operand::background},
    {combineRow<twoColors>, combineRow<twoColors>, Operand::foreground},
    {combineRow<eitherInverted>, combineRow<operandWhereClear>, Operand::foreground},
    {combineRow<equal>, combineRow<equal>},
    {combineRow<both>, combineRow<operandWhereClear>, Operand::background},
};

/// Whether a mode combines what an indexed destination shows, and not its indices: those between
/// black and white mean nothing bit by bit.
bool combinesShownColors(const EngineContext& context, const SourceTraits& source) {
  // Direct pixels are colours already, and pixels that are set or clear just select. An uncoloured
  // copy needs no detour through colours either, because it only moves indices.
  if (!context.dstMap.isIndexed() || source.oneBit) return false;
  switch (context.mode & 7) {
    case sourceCopy:
      return context.colorize;
    case notSourceCopy:
      return true;
    case sourceXor:
    case notSourceXor:
      return false;  // a second one takes the first one back
    default:
      return context.dstMap.depthShift > 0;
  }
}

/// What an index shows on the current device.
U32 colorOfIndex(U32 index, int depthShift, int colorBits) {
  const auto entries = entriesOf((*(*currentDevice())->map)->colorTable);
  // The index may come as a word full of repeated pixels; this keeps one of them, for example the
  // low 8 bits at depthShift 3.
  index &= (1u << (1 << depthShift)) - 1;
  // Indices beyond the colour table count as black.
  if (index >= entries.size()) return 0;
  return packColor(entries[index].color, colorBits == 8 ? 32 : 16);
}

void useShownColors(const EngineContext& context, const SourceTraits& source,
                    TransferOperator& chosen) {
  const int depthShift = context.dstMap.depthShift;
  Constants& k = chosen.constants;
  chosen.unit = WorkingUnit::colors;
  if ((context.mode & 3) != sourceCopy) {
    // Pairs of indices are only worth a table where there are many.
    constexpr int manyPixels = 1 << 14, bytePixels = 3;
    // 1 << 14 pixels are an area of 128 x 128. Both sides must have at most 8 bits, the
    // destination exactly 8.
    if (source.depthShift <= bytePixels && depthShift == bytePixels &&
        widthOf(context.clipRect) * heightOf(context.clipRect) >= manyPixels)
      chosen.unit = WorkingUnit::indices;
    // The index has to be saved here, because k.a turns into a colour below. The width is also set
    // before that, as colorOfIndex packs for it.
    chosen.operandIndex = k.a & ((1u << (1 << depthShift)) - 1);
    k.width = 8;
  }
  k.a = colorOfIndex(k.a, depthShift, k.width);
  k.b = colorOfIndex(k.b, depthShift, k.width);
}

void chooseBooleanMode(const EngineContext& context, const SourceTraits& source,
                       TransferOperator& chosen) {
  const int mode = context.mode & 7;
  const bool copies = (mode & 3) == 0, onColors = combinesShownColors(context, source);
  const BooleanMode& row =
      (context.dstMap.isIndexed() && !onColors ? indexModes : colorModes)[mode];
  // Pixels that are set or clear only say where the port's colours go. An inverted copy has black
  // and white as the indices show them.
  const bool colorizes = context.colorize || (copies ? onColors : source.oneBit);
  // For a plain sourceCopy this is null, which means that the source replaces the destination.
  chosen.combine = colorizes ? row.colorized : row.plain;
  Constants& k = chosen.constants;
  k.a = context.forePixels;
  k.b = context.backPixels;
  // This has to come before useShownColors, which saves the index of a and then turns both
  // operands into colours.
  if (row.a == Operand::background) std::swap(k.a, k.b);
  if (onColors) useShownColors(context, source, chosen);
}

void chooseArithmeticMode(const EngineContext& context, const SourceTraits& source,
                          TransferOperator& chosen) {
  Constants& k = chosen.constants;
  const RGBTriple w = context.operationWeights;
  k.weights = w;
  // Brings 16-bit limits down to the component's width: 0xFFFF becomes 0xFF with 8 bits and 0x1F
  // with 5.
  const int cut = 16 - k.width;
  k.limits[0] = w.blue >> cut;
  k.limits[1] = w.green >> cut;
  k.limits[2] = w.red >> cut;
  chosen.unit = context.dstMap.isIndexed() ? WorkingUnit::colors : WorkingUnit::pixels;
  // Weights this close to a half, the default grey of 0x7FFF among them, are served by a plain
  // average without multiplications.
  const auto aboutHalf = [](std::uint16_t weight) { return weight >= 0x7F80 && weight <= 0x807F; };
  switch (context.mode & ~(patternCopy | ditherCopy)) {
    case blendMode:
      chosen.combine = aboutHalf(w.red) && aboutHalf(w.green) && aboutHalf(w.blue)
                           ? combineRow<eachComponent<average>>
                           : combineRow<blend>;
      break;
    case addPinMode:
      chosen.combine = combineRow<eachComponent<sumToLimit>>;
      break;
    case addOverMode:
      chosen.combine = combineRow<eachComponent<sum>>;
      break;
    case subtractPinMode:
      chosen.combine = combineRow<eachComponent<differenceToLimit>>;
      break;
    case transparentMode:
      chosen.combine = combineRow<transparent>;
      // Comparing with the background needs pixel values, not the colours that an indexed
      // destination shows.
      chosen.unit = WorkingUnit::pixels;
      break;
    case addMaxMode:
      chosen.combine = combineRow<eachComponent<larger>>;
      break;
    case subtractOverMode:
      chosen.combine = combineRow<subtractOver>;
      break;
    case addMinMode:
      chosen.combine = combineRow<eachComponent<smaller>>;
      break;
    default:
      // A solid pattern has no background pixels to leave out, so the exchange can ignore the
      // source.
      chosen.combine = source.solidPattern ? combineRow<exchangeHighlight> : combineRow<highlight>;
      chosen.unit = WorkingUnit::pixels;
  }
}

constexpr bool isArithmetic(std::int32_t mode) { return mode & blendMode; }

}  // namespace

// Besides one-bit sources, those drawn to a one-bit destination count as set or clear if the
// device has a search. solidPattern stays false; whoever knows better sets it.
SourceTraits sourceTraitsOf(const EngineContext& context) {
  const int depthShift = context.srcMap.depthShift;
  return {depthShift,
          depthShift == 0 || (context.dstMap.depthShift == 0 && context.deviceHasSearch)};
}

TransferOperator chooseTransferOperator(const EngineContext& context, const SourceTraits& source) {
  const int depthShift = context.dstMap.depthShift;
  const bool indexed = context.dstMap.isIndexed();
  TransferOperator chosen;
  Constants& k = chosen.constants;
  // Five bits are for 16-bit destinations and for indexed ones that are drawn to from 16-bit
  // sources.
  k.width = depthShift == 4 || (indexed && source.depthShift == 4) ? 5 : 8;
  if (isArithmetic(context.mode)) {
    chooseArithmeticMode(context, source, chosen);
  } else {
    chooseBooleanMode(context, source, chosen);
  }
  // Read after the choice above, since useShownColors may have raised the width from 5 to 8.
  const U32 colorMask = k.width == 5 ? 0x7FFF : 0xFFFFFF;
  if (chosen.unit == WorkingUnit::colors || chosen.unit == WorkingUnit::indices) {
    k.mask = colorMask;
  } else if (chosen.unit == WorkingUnit::pixels) {
    // One index fills 1 << depthShift bits, so depthShift 2 gives a mask of 0xF.
    k.mask = indexed ? (1u << (1 << depthShift)) - 1 : colorMask;
  } else {
    k.mask = indexed ? ~0u : repeatPixel(colorMask, depthShift);
  }
  // The context repeats its colours over a word. Operators that see one pixel at a time need a
  // single one to compare with.
  const U32 onePixel = chosen.unit == WorkingUnit::words ? ~0u : k.mask;
  k.background = context.backPixels & onePixel;
  k.highlight = context.highlightPixels & onePixel;
  return chosen;
}

}  // namespace lumenfold
