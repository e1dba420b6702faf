// What the components on top of the base decompressor have in common:
//
//   struct Format : FormatCodec {
//     ~Format() { closeBase(); }
//     std::int32_t decodeBand(BandDecodeRecord* band);   // bandStateOf<State>(band) is its own
//   };
//   using Table = ComponentSelectorTable<Format, version, KeepsBaseTarget,
//                                        Answers<ReportBandNeeds, needBandState<State>>, ...>;
#pragma once

#include <lumenfold/base_decompressor.h>
#include <lumenfold/color_index_tables.h>
#include <lumenfold/colors.h>
#include <lumenfold/component_tables.h>

#include <memory>

#include "codecs/pixel_layouts.h"

namespace lumenfold {

class FormatCodec {
 public:
  FormatCodec() = default;
  ~FormatCodec();
  FormatCodec(const FormatCodec&) = delete;

  std::int32_t open(InstanceReference reference);
  /// A format's destructor begins with it: the base still sends requests while it closes.
  void closeBase() { delegate = OwnedInstance(); }

  /// From the 'cdci' resource of the component's own file.
  template <std::int16_t Id>
  std::int32_t getInfo(CodecInfoRecord* out) {
    return readInfo(Id, out);
  }

  /// Answers a preflight with the formats that `append` writes at the cursor that it is given.
  template <typename Append>
  void wantFormats(CodecDecompressParams& request, Append append) {
    FourCharacterCode* cursor = *formatList_;
    append(cursor);
    *cursor = 0;
    request.wantedFormats = formatList_;
  }

  InstanceReference self = 0;
  OwnedInstance delegate;     // the base
  bool decompresses = false;  // one entry point may serve a compressor too

 private:
  std::int32_t readInfo(std::int16_t id, CodecInfoRecord* out) const;

  FourCharacterCode** formatList_ = nullptr;
};

/// The line of a table that lets nobody else become the base's target. Can-do still answers for the
/// base.
struct KeepsBaseTarget : Refuses<TargetRequest> {
  static constexpr bool answered = true;
};

template <typename State>
std::int32_t needBandState(FormatCodec&, BandCapabilityRecord* needs) {
  static_assert(std::is_trivially_copyable_v<State>);
  needs->bandStateSize = sizeof(State);
  return noError;
}

template <typename State>
State& bandStateOf(const BandDecodeRecord* band) {
  return *static_cast<State*>(band->bandStorage);
}

/// The pixel size stands in for a format of 0.
inline FourCharacterCode formatOf(const PixelMap& map) {
  return map.format != 0 ? map.format : map.pixelSize;
}

/// How much of the destination lies right of a band's first pixel and below it.
struct BandRoom {
  int width = 0, height = 0;

  /// At most this much; nothing when the band begins outside the destination.
  static BandRoom of(const CodecDecompressParams& request, int width, int height);
  /// Within DecodeBand, when the address is known.
  PixelArea at(const BandDecodeRecord& band) const {
    return {band.destinationAddress, band.rowBytes, width, height};
  }
};

/// A compressor's source or previous frame: the pixels within its bounds.
PixelArea boundedPixelsOf(const PixelMap& map);

/// Grey depths count as the bits that they have.
constexpr int bitsOfDepth(int depth) { return depth > 32 ? depth - 32 : depth; }

struct ColorTableDisposer {
  void operator()(ColorLookupTable** table) const { DisposeColorTable(table); }
};
using OwnedColorTable = std::unique_ptr<ColorLookupTable*, ColorTableDisposer>;

/// Null for direct colours.
ErrorCode readImageColors(ImageDescription** description, OwnedColorTable& out);

/// A colour index table that stays locked while it is held, so that any thread may read it.
class HeldIndexTable {
 public:
  HeldIndexTable() = default;
  ~HeldIndexTable();
  HeldIndexTable(const HeldIndexTable&) = delete;

  /// For the current device; null for direct colours. After an error there is no table.
  ErrorCode update(ColorLookupTable** source);

  ColorTranslation translation() const { return translation_; }
  /// Whether any index becomes another.
  bool translates() const { return flags_ & indexTableTranslates; }

 private:
  ColorIndexTable** table_ = nullptr;
  ColorTranslation translation_;
  std::uint16_t flags_ = 0;
};

}  // namespace lumenfold
