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
#include <lumenfold/colors.h>
#include <lumenfold/component_tables.h>

#include <memory>

#include "codecs/destination.h"
#include "drawing/colors/owned_color_table.h"
#include "drawing/ports/pixel_formats.h"
#include "imagecompression/codec_support.h"
#include "imagecompression/descriptions/descriptions.h"

namespace lumenfold {

class FormatCodec {
 public:
  std::int32_t open(InstanceReference reference);
  /// A format's destructor begins with it: the base still sends requests while it closes.
  void closeBase() { delegate = OwnedInstance(); }

  /// From the 'cdci' resource of the component's own file.
  template <std::int16_t Id>
  std::int32_t getInfo(CodecInfoRecord* out) {
    return answerCodecInfo(self, Id, out);
  }

  /// Answers a preflight with the formats that `append` writes at the cursor that it is given.
  template <typename Append>
  void wantFormats(CodecDecompressParams& request, Append append) {
    FourCharacterCode* cursor = *formatList_.handle();
    append(cursor);
    *cursor = 0;
    request.wantedFormats = formatList_.handle();
  }

  InstanceReference self = 0;
  OwnedInstance delegate;     // the base
  bool decompresses = false;  // one entry point may serve a compressor too

 private:
  WantedFormats formatList_;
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

/// In both directions; mirrors don't count. Null is the identity.
bool enlarges(const TransformMatrix* matrix);

/// A compressor's source or previous frame: the pixels within its bounds.
PixelArea boundedPixelsOf(const PixelMap& map);

/// Null for direct colours.
ErrorCode readImageColors(ImageDescription** description, OwnedColorTable& out);

/// Valid until the table is updated.
inline ColorTranslation translationOf(const HeldIndexTable& table) {
  if (!table.words()) return {};
  return {{reinterpret_cast<const std::uint8_t*>(table.words()->data()), 4 * table.size()}};
}

}  // namespace lumenfold
