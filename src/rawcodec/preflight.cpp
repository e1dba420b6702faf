/*
 * Answers a preflight request with a list of destination formats, ended by 0, and with the
 * capabilities and pixel size that go with it. The geometry, the transfer mode, the source format
 * and the destination map decide which list is written. The limits are applied after the list,
 * because choosing the list can withdraw flags that decide which limits hold. Both steps work on
 * the same flags, which are stored in the request at the end.
 */
#include "rawcodec/preflight.h"

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_maps.h"
#include "imagecompression/codec_support.h"
#include "imagecompression/format_lists.h"
#include "rawcodec/loops/transfer_loop.h"
#include "rawcodec/stored_image.h"

namespace lumenfold::raw {
namespace {

using namespace pixelFormat;

// The set that answer() starts from. It lacks codecCan::transform, which is added only for a
// general geometry.
constexpr std::uint32_t usualCapabilities =
    codecCan::scale | codecCan::clipByMaskBits | codecCan::transferModes | codecCan::mapColors |
    codecCan::decodePart | codecCan::startWithinByte | codecCan::writeWindowSystemPixels |
    codecCan::ignoreResolution | codecCan::workAsynchronously | codecCan::schedule |
    codecCan::accessScreen;

/// Blends are drawn one to one, at once and without a mask.
constexpr std::uint32_t blendingCapabilities = codecCan::transferModes | codecCan::mapColors |
                                               codecCan::decodePart | codecCan::wantTransferMode;

bool isAmong(FourCharacterCode format, std::initializer_list<FourCharacterCode> formats) {
  return std::find(formats.begin(), formats.end(), format) != formats.end();
}

class Preflight {
 public:
  Preflight(const CodecDecompressParams& request, FourCharacterCode source,
            FourCharacterCode* formats)
      : request_(request), source_(source), next_(formats) {}

  void answer() {
    const bool general = geometry_ == Geometry::general;
    // Where more shows than any buffer holds, it is blended at its own size, into a copy of the
    // destination.
    const Rectangle shown = intersection(request_.destinationRect, map_.bounds);
    const bool hasBuffer = wordRowBytes(widthOf(shown), 32) < rowBytesEnd;
    // True for a blend that also scales, mirrors or turns. An upright one must fit into a buffer
    // for this; a general one counts without that test.
    const bool blendsLater =
        isAlphaBlend(mode_) && geometry_ != Geometry::oneToOne && (general || hasBuffer);
    if (general) flags_ = (flags_ | codecCan::transform) & ~codecCan::writeWindowSystemPixels;
    if (mode_ == weightedAlphaMode) {
      // A weighted blend offers a single format: the source's own if that has 32 bits, otherwise
      // bgra.
      append(bitsPerPixel(source_) == 32 ? source_ : bgra);
    } else if (blendsLater && bitsPerPixel(source_) == 32) {
      AppendFormatsFor32Bit(next_, 0);
    } else if (general) {
      listForTurning();
    } else {
      listUpright();
    }
    append(0);
    // Tests the flag instead of `general`, since listForTurning() may have withdrawn it. A scaled
    // blend that fits a buffer comes here too, without the flag.
    if ((flags_ & codecCan::transform) || (blendsLater && !general)) {
      limitTurning();
    } else {
      limitBlending();
    }
    *request_.capabilities = {.capabilityFlags = flags_,
                              .wantedPixelSize = wantedPixelSize_,
                              .bandMinimum = 1,
                              .bandIncrement = 1};
  }

 private:
  void append(FourCharacterCode format) { *next_++ = format; }

  /// The drawing layer can't turn or mirror, so only pairs with a loop are offered.
  void listForTurning() {
    if (isAmong(source_, {16, little555, little565})) {
      if (depth_ == 16) append(destination_);
      AppendFormatsFor16Bit(next_, 0);
    } else if (source_ == 8 && !isGrey_) {
      // An indexed source is turned into 8-bit indices for a shallower destination: depth 4 gets
      // 8, while depth 16 gets its own format.
      append(depth_ < 8 ? 8 : destination_);
    } else if (source_ == 24 || source_ == 32) {
      if (depth_ == 16 || depth_ == 32 || (depth_ == 8 && !isGrey_)) append(destination_);
      AppendFormatsFor32Bit(next_, 0);
      AppendFormatsFor16Bit(next_, 0);
      if (!isGrey_) append(8);
    } else if (isAmong(source_, {abgr, bgr24, bgra, rgba})) {
      if (depth_ == 32) append(destination_);
      AppendFormatsFor32Bit(next_, 0);
    } else {
      AppendFormatsFor32Bit(next_, 0);
      // No turning is offered for the other sources. Clearing the flag also sends answer() on to
      // limitBlending().
      flags_ &= ~(codecCan::scale | codecCan::transform);
    }
  }

  void listUpright() {
    if (isAlphaBlend(mode_) && (depth_ == 24 || depth_ < 8)) {
      append(bgra);  // no loop blends into these: the manager does it in its buffer
    } else if (isAmong(destination_,
                       {1, 4, 8, grey1, grey4, grey8, little555, little565, bgr24, bgra})) {
      append(destination_);
    } else if (isAmong(destination_, {2, 16, 24, 32, grey2, abgr, rgba})) {
      // These destinations are offered as they are too, but not for pixels that belong to the
      // window system.
      append(destination_);
      flags_ &= ~codecCan::writeWindowSystemPixels;
    } else {
      // The destination's format is none of those above, so the general lists are offered instead.
      AppendFormatsFor32Bit(next_, 0);
      AppendFormatsFor16Bit(next_, 0);
      for (const FourCharacterCode each : {8u, 4u, 2u, 1u, grey8, grey4, grey2, grey1})
        append(each);
      AppendFormatsFor24Bit(next_, 0);
    }
  }

  /// An image with alpha gets its shape in a buffer first, which is then blended one to one.
  void limitTurning() {
    flags_ &= ~codecCan::transferModes;
    // The pixel size asked for has to keep the alpha, which the blend that follows still needs.
    if (isAlphaBlend(mode_)) wantedPixelSize_ = 32;
    if (request_.matrixClass < linearKind && !request_.maskBits)
      flags_ &= ~codecCan::clipByMaskBits;
  }

  void limitBlending() {
    if (isAlphaBlend(mode_)) {
      // Replaces the flags instead of masking them, so whatever the lists changed no longer
      // counts, and scaling, mask bits and window system pixels are no longer offered.
      flags_ = blendingCapabilities;
      // The weighted loops keep to the source's format, which a plain 32 would be another than.
      const bool hasOwnLayout = isAmong(source_, {abgr, bgra, rgba});
      // For example, straightAlphaMode gives 8, weightedAlphaMode gives 0 from bgra and 32 from a
      // 24-bit source.
      wantedPixelSize_ = mode_ != weightedAlphaMode ? 8 : hasOwnLayout ? 0 : 32;
    } else if (mode_ == transparentMode && (isGrey_ || depth_ < 4) &&
               geometry_ == Geometry::oneToOne) {
      flags_ = blendingCapabilities;
      const int sourceDepth = bitsPerPixel(source_);
      // Sources of 16 and 32 bits keep their depth and the transfer mode. One of 8 bits gets 32
      // here, and as 8 differs from 32, the next line withdraws codecCan::transferModes.
      wantedPixelSize_ = sourceDepth == 16 ? 16 : 32;
      if (sourceDepth != wantedPixelSize_) flags_ &= ~codecCan::transferModes;
    }
  }

  const CodecDecompressParams& request_;
  const FourCharacterCode source_;
  // The place for the next entry. No limit is checked, so the caller's array must have room for
  // the longest list and its closing 0.
  FourCharacterCode* next_;

  // Members are initialised in the order of their declaration. The format, depth and grey test
  // read `map_`, and `map_` reads `request_`, so this order has to stay.
  const PixelMap& map_ = request_.destinationPixMap;
  const FourCharacterCode destination_ = formatOf(map_);
  const int depth_ = map_.pixelSize;
  const bool isGrey_ = hasGreyTable(map_);
  // The dither flag is taken off so that comparisons with a mode hold with or without it.
  const int mode_ = withoutDither(request_.transferMode);
  const Geometry geometry_ = geometryOf(request_.matrix, request_.matrixClass);

  std::uint32_t flags_ = usualCapabilities;
  std::int16_t wantedPixelSize_ = 0;
};

}  // namespace

void answerPreflight(const CodecDecompressParams& request, FourCharacterCode source,
                     FourCharacterCode* formats) {
  Preflight(request, source, formats).answer();
}

}  // namespace lumenfold::raw
