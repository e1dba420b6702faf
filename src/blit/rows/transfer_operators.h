// Transfer modes as operators over rows. An operator combines units of the source with units of the
// destination; what a unit is follows from mode and depth.
#pragma once

#include <optional>

#include "blit/engine_context.h"
#include "blit/pixels/pixel_values.h"
#include "blit/rows/transfer_colors.h"
#include "drawing/colors/colors.h"

namespace lumenfold {

enum class WorkingUnit {
  words,    // canonical words of packed pixels
  pixels,   // one pixel value each
  colors,   // one colour each: pixels of an indexed destination by what they show
  indices,  // canonical words of indices that are combined by what they show
};

struct OperatorConstants {
  std::uint32_t a, b;  // what the operator puts where the source is set, or clear
  std::uint32_t mask;  // bits of a unit that carry colour
  std::uint32_t background, highlight;
  int width;  // bits of a colour component
  RGBTriple weights;
  std::uint32_t limits[3];  // of blue, green and red, in their places
};

using CombineRow = void (*)(const OperatorConstants&, std::uint32_t* source,
                            const std::uint32_t* destination, std::size_t count);

struct TransferOperator {
  CombineRow combine = nullptr;  // null: the source replaces the destination
  WorkingUnit unit = WorkingUnit::words;
  /// Of the colour `a`, when an operator only puts that over others; an IndexOperator combines
  /// then.
  std::optional<std::uint32_t> operandIndex{};
  OperatorConstants constants{};
};

/// What the operators are going to see.
struct SourceTraits {
  int depthShift;  // of the source; 4 makes indexed destinations compute in x-5-5-5
  /// Pixels are set or clear. On direct destinations a set (black) one arrives as 0 and a clear one
  /// as all ones, on indexed ones the other way round.
  bool oneBit;
  bool solidPattern = false;
};
SourceTraits sourceTraitsOf(const EngineContext& context);

/// For the prepared mode and colours of a context.
TransferOperator chooseTransferOperator(const EngineContext& context, const SourceTraits& source);

/// The key colour of a transparent copy has to become the index that direct pixels of it become:
/// `convert` is what a source pixel passes.
template <typename Convert>
void convertKeyColor(const EngineContext& context, TransferOperator& chosen, Convert convert) {
  if (withoutDither(context.mode) != transparentMode || !context.dstMap.isIndexed() ||
      context.srcMap.isIndexed() || context.deviceHasSearch)
    return;
  std::uint32_t& key = chosen.constants.background;
  key = packColor(context.backRGB, context.srcMap.depthShift == 4 ? 16 : 32);
  convert(&key);
}

}  // namespace lumenfold
