/*
 * Answers the questions about a run-length image, then reads and draws it band by band.
 * examineRequest offers destination formats and capabilities. startBand refreshes the colour table
 * and the clip mask, opens the frame on the first band and leaves a BandState, from which
 * decodeBand chooses a drawer and loops over the lines. Bands of a divided frame share place_, so
 * they have to be decoded in order; a frame in one band carries its own copy. The drawing_ lock
 * covers the table and the mask, which both calls use.
 */
#include "codecs/run_length/decompressor.h"

#include <lumenfold/sample_descriptions.h>
#include <lumenfold/transfers.h>

#include "imagecompression/area.h"
#include "imagecompression/format_lists.h"

namespace lumenfold::run_length {
namespace {

/// The manager reads only two of these three.
constexpr std::uint32_t clipsItself = codecCan::clipByMaskBits | 0x80 | codecCan::clipByRegion;

// Below 8 bits and at 32 the depths must agree; 8, 16 and 24 bits go to 8, 16 or 32. The cases
// have to match what chooseLineDrawer finds, or decodeBand ends with inconsistentRequestError.
bool drawsDirectly(int depth, int destinationDepth) {
  if (depth < 8 || depth == 32) return destinationDepth == depth;
  return destinationDepth == 8 || destinationDepth == 16 || destinationDepth == 32;
}

/// False when the wanted depth isn't one that has formats to choose from here.
bool appendFormats(FourCharacterCode*& formats, FourCharacterCode destination, int wanted) {
  // The layout lookups serve as mere tests here: true comes back when the format is one of theirs.
  const auto is = [](auto) { return true; };
  const int family = destination == 8                ? 8
                     : withLayout16(destination, is) ? 16
                     : withLayout32(destination, is) ? 32
                                                     : 0;
  // A known destination must have the wanted depth itself; an unknown one leaves 16 and 32 bits to
  // choose from. So 16 wanted bits for an 8-bit destination give false, and the caller then asks
  // for a depth instead of a format.
  if (family != 0 ? wanted != family : wanted != 16 && wanted != 32) return false;
  const FourCharacterCode first = family != 0 ? destination : 0;
  if (wanted == 8) AppendFormatOrDepth8(formats, first);
  if (wanted == 16) AppendFormatsFor16Bit(formats, first);
  if (wanted == 32) AppendFormatsFor32Bit(formats, first);
  return true;
}

/// The destination's pixels, counted from the band's first.
Area roomOf(const CodecDecompressParams& request) {
  return seenFrom(request.destinationRect, request.destinationPixMap.bounds);
}

/// Reads the band's lines once more.
void markChangedPixels(const BitmapRecord& mask, const std::uint8_t* data, FramePlace place) {
  FrameReader reader(data, 0, {}, place);
  const int rows = std::min(mask.bounds.bottom - mask.bounds.top, place.height);
  // A line that fails leaves nextLine where it was, so isAt is false for the following one and the
  // loop ends without a check of the error.
  for (int line = place.nextLine; line < rows && reader.isAt(line); ++line)
    reader.readLine([&](CodedBytes& bytes) {
      return markLine(bytes, place.shape, mask.base + line * mask.bytesPerRow(),
                      mask.bounds.right - mask.bounds.left);
    });
}

}  // namespace

void examineRequest(const CodecDecompressParams& request, FourCharacterCode*& formats) {
  const int depth = bitsOfDepth((*request.description)->depth);
  const int destinationDepth = request.destinationPixMap.pixelSize;
  // Pixels of 24 bits have no destination format of that size here, so 32 counts as their own
  // depth.
  const int ownDepth = depth == 24 ? 32 : depth, mode = request.transferMode & ~ditherCopy;
  const bool sameSize = request.scaleCode & scaleCodeSame, scaled = depth >= 16 && !sameSize;
  CodecCapabilities& can = *request.capabilities;

  int wanted = drawsDirectly(depth, destinationDepth) ? destinationDepth : ownDepth;
  // Blending has no doubled drawers. chooseForAlpha knows 16-bit layouts for the straight mode
  // alone, so the other alpha modes want 32 bits even where the destination has 16.
  if (blendsByAlpha(mode) && depth == 32 && sameSize) {
    can.capabilityFlags |= codecCan::transferModes;
    wanted = destinationDepth == 16 && mode == straightAlphaMode ? 16 : 32;
  }
  // For a finer dither, and to look for a key colour.
  const bool managerTakesColors =
      depth >= 16 && destinationDepth == 8 &&
      (mode == transparentMode ||
       (request.accuracy > normalQuality && (request.transferMode & ditherCopy)));
  if (managerTakesColors) {
    wanted = ownDepth;
  } else if (scaled && (request.scaleCode & scaleCodeDouble)) {
    can.capabilityFlags |= codecCan::scale;
  }
  if (!request.dataLoadingProc.procedure) {
    // Marking reads the lines a second time, so the data has to stay in memory. With a loading
    // procedure startBand treats the frame as banded, and banded frames aren't marked.
    if (depth >= 8) can.capabilityFlags |= codecCan::markChangedPixels;
    // Of the pixel drawers, chooseVariant has a masked one for two-byte units at their own size.
    if (depth == 16 && destinationDepth >= 8 && !scaled) can.capabilityFlags |= clipsItself;
  }
  if (destinationDepth == 8) can.capabilityFlags |= codecCan::mapColors;

  const bool listed = appendFormats(formats, formatOf(request.destinationPixMap), wanted);
  can.wantedPixelSize = static_cast<std::int16_t>(listed ? 0 : wanted);
  can.extendWidth = can.extendHeight = 0;
  // A frame of changes needs a buffer that keeps the whole picture before it. Loaded images are
  // stills.
  can.bandMinimum = can.bandIncrement =
      request.dataLoadingProc.procedure ? std::int16_t{1} : (*request.description)->height;
}

ErrorCode Decompressor::startBand(CodecDecompressParams& request, BandDecodeRecord& band) try {
  const ImageDescription image = **request.description;
  const RowShape shape{bitsOfDepth(image.depth), image.width};
  if (!shape.isValid()) return codecUnsupportedError;
  // Colours come before the style below, which asks indexTable_ whether it translates. Both
  // updates come before the frame opens, so an error in them leaves the data pointer where it was.
  if (const ErrorCode error = updateColors(request, shape.depth)) return error;
  if (const ErrorCode error = updateMask(request, shape.depth)) return error;
  const bool first = request.conditionFlags & codecCondition::firstBand;
  if (const ErrorCode error = first ? openFrame(request, band, shape) : noError) return error;

  const bool banded = !first || band.dataLoadingProc.procedure ||
                      request.stopLine - request.startLine != image.height;
  // Bands go on from the shared place_, which the next frame's first band would replace while this
  // one waits for its time.
  if (banded && request.frameTime) return cannotScheduleError;
  const DrawingStyle style{.depth = shape.depth,
                           .format = formatOf(request.destinationPixMap),
                           .mode = request.transferMode & ~ditherCopy,
                           .dithered = (request.transferMode & ditherCopy) != 0,
                           .doubled = (request.scaleCode & scaleCodeDouble) != 0,
                           .masked = mask_.has_value(),
                           .translated = shape.depth == 8 && indexTable_.translates()};
  // Only a mask keeps a row's pixels from the destination's sides.
  const Area room = roomOf(request);
  // The drawers write full rows without a look at the sides. A doubled image of 320 pixels needs a
  // room from 0 or less to 640 or more.
  if (!style.isMasked() &&
      (room.left > 0 || room.right < shape.width * (style.isDoubled() ? 2 : 1)))
    return parameterError;

  const bool marks =
      !banded && !request.frameTime && (request.conditionFlags & codecCondition::hasMaskBits);
  // A band may reach below the image, so stopLine is cut to the height. drawLines compares the two
  // to know the band that ends the image.
  bandStateOf<BandState>(&band) = {
      .style = style,
      .place = place_,
      .banded = banded,
      .firstLine = banded ? request.startLine : 0,
      .stopLine = banded ? std::min<int>(request.stopLine, image.height) : image.height,
      .firstRow = room.top,
      .endRow = room.bottom,
      .bufferSize = request.bufferSize,
      .changedPixels = marks ? request.maskBits : nullptr,
      .conditionFlags = marks ? &request.conditionFlags : nullptr};
  return noError;
} catch (const std::bad_alloc&) {
  return memoryFullError;
}

ErrorCode Decompressor::updateColors(const CodecDecompressParams& request, int depth) {
  using namespace codecCondition;
  // The tables last from frame to frame and are rebuilt when one of these flags is set.
  if (!(request.conditionFlags & (firstFrame | newFormat | newColors | newDestination)))
    return noError;
  if (depth < 16 && (!imageColors_ || (request.conditionFlags & firstFrame)))
    if (const ErrorCode error = readImageColors(request.description, imageColors_)) return error;

  const int destinationDepth = request.destinationPixMap.pixelSize;
  const std::lock_guard lock(drawing_);
  // Images of 8 bits are translated through their own colours. Deeper ones need a table for
  // destinations of at most 8 bits and have no colours to pass. For other pairs the table stays as
  // it was.
  if (depth == 8 && destinationDepth >= 8 && imageColors_)
    return indexTable_.update(imageColors_.get());
  return depth >= 16 && destinationDepth <= 8 ? indexTable_.update(nullptr) : noError;
}

ErrorCode Decompressor::updateMask(const CodecDecompressParams& request, int depth) {
  using namespace codecCondition;
  if (!(request.conditionFlags & (firstFrame | newClip))) return noError;
  const std::lock_guard lock(drawing_);
  // Dropped first, so that a new clip without a mask removes the old one. With hasMaskBits the
  // bits are the place to mark changed pixels, not a clip.
  mask_.reset();
  if (!request.maskBits || (request.conditionFlags & hasMaskBits)) return noError;
  if (depth < 16) return parameterError;
  const Area room = roomOf(request);
  mask_.emplace(*request.maskBits, MaskSpan{room.left, room.right});
  return noError;
}

ErrorCode Decompressor::openFrame(const CodecDecompressParams& request, BandDecodeRecord& band,
                                  RowShape shape) {
  place_ = {};  // bands after a first one that has failed find no lines
  FramePlace place{shape, (*request.description)->height};
  // The reader moves the band's own data pointer: after open it stands at the first coded line,
  // where drawLines begins.
  FrameReader reader(band.dataPointer, request.bufferSize, band.dataLoadingProc, place);
  FrameHeader header;
  if (const ErrorCode error = reader.open(header)) return error;
  if ((header.flags & unitsAsBeforeFlags) && !knowsUnits_ && shape.depth != 24)
    return codecUnsupportedError;
  knowsUnits_ = true;
  // Set last, so that a failed header leaves the empty place, whose nextLine and endLine are both
  // 0.
  place_ = place;
  return noError;
}

ErrorCode Decompressor::decodeBand(BandDecodeRecord& band) {
  // Held until the band is drawn, since the drawer uses the table and the mask that startBand may
  // want to replace meanwhile.
  const std::lock_guard lock(drawing_);
  auto& state = bandStateOf<BandState>(&band);
  const LineDrawer draw = chooseLineDrawer(state.style, translationOf(indexTable_));
  if (!draw) return inconsistentRequestError;
  if (state.banded) return drawLines(band, place_, draw);

  // Drawing moves the data pointer and the local place. The second pass, which marks, needs both
  // as they were before.
  const std::uint8_t* firstLine = band.dataPointer;
  FramePlace place = state.place;
  if (const ErrorCode error = drawLines(band, place, draw)) return error;
  if (state.changedPixels) {
    markChangedPixels(*state.changedPixels, firstLine, state.place);
    *state.conditionFlags |= codecCondition::changedPixelsMarked;
  }
  return noError;
}

ErrorCode Decompressor::drawLines(BandDecodeRecord& band, FramePlace& place, LineDrawer draw) {
  const auto& state = bandStateOf<BandState>(&band);
  const bool loads = band.dataLoadingProc.procedure;
  const int rowsOfLine = state.style.isDoubled() ? 2 : 1;
  FrameReader reader(band.dataPointer, state.bufferSize, band.dataLoadingProc, place);
  LineTarget target{nullptr, band.rowBytes, place.shape, 0, translationOf(indexTable_)};
  for (int line = state.firstLine; line < state.stopLine; ++line) {
    // This also passes a line that the last turn left unread because its rows lie outside the
    // destination.
    if (const ErrorCode error = reader.skipTo(line)) return error;
    const int done = line - state.firstLine, row = done * rowsOfLine;
    // Lines that the frame doesn't code, above its first or after its last, are left undrawn and
    // keep the picture they have.
    if (reader.isAt(line) && row >= state.firstRow && row + rowsOfLine <= state.endRow) {
      target.row = band.destinationAddress + row * target.rowBytes;
      if (mask_) target.mask = mask_->row(row);
      if (const ErrorCode error =
              reader.readLine([&](CodedBytes& bytes) { return draw(bytes, target); }))
        return error;
      if (!loads) ++target.phase;
    }
    const auto fraction =
        static_cast<FixedPoint>(std::int64_t{done} * fixedOne / (state.stopLine - state.firstLine));
    if (loads && tellProgress(band.progressProc, progressUpdate, fraction))
      return codecCancelledError;
  }
  return state.stopLine == place.height ? reader.checkEnd() : noError;
}

}  // namespace lumenfold::run_length
