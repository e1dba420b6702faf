// The frame that a temporal compressor compares the next one with: the client's or the sequence's
// own. Where the codec can't read the client's, the sequence's own is a copy of it.

#include "drawing/geometry/mapping.h"
#include "drawing/ports/ports.h"
#include "imagecompression/compression/compression.h"

namespace lumenfold {
namespace {

bool codecKeepsItsOwn(const Sequence& sequence) {
  return sequence.capabilities.capabilityFlags & codecCan::keepOwnPreviousFrame;
}

bool isToBeKept(const Sequence& sequence) {
  return sequence.callFlags &
         (compressFlag::keepSourceAsPrevious | compressFlag::keepDecodedAsPrevious);
}

// The display sequence draws into the own buffer or into the view of the client's pixels, so it
// has to go before either of them is replaced.
void dropDisplaySequence(CompressionState& state) {
  disposeSequence(std::exchange(state.displaySequence, nullptr));
}

// The codec reads the client's frame in place, so nothing may need scaling or conversion, and the
// margin has to lie inside the map too. With an extended size of 328 by 248 and the frame at left
// 10, top 20, the map must reach to 338 and 268.
bool isReadable(const PixelMap& map, const Rectangle& rect, const WantedPixels& wanted) {
  return hasFormat(map, wanted.format) && sameSize(rect, wanted.image) && !isOnScreen(&map) &&
         contains(map.bounds, offset(wanted.extended, rect.left, rect.top));
}

// Keeps the buffer while format and extended size stay the same. A new one holds no frame yet,
// which previousFrameIsBlank records for findPreviousFrame.
ErrorCode prepareOwnFrame(CompressionState& state, const WantedPixels& wanted) {
  const DrawingPort* present = state.previousFrameBuffer.get();
  if (present && hasFormat(mapOf(*present), wanted.format) && present->portRect == wanted.extended)
    return noError;
  state.previousFrameIsBlank = true;
  dropDisplaySequence(state);
  ErrorCode error = noError;
  state.previousFrameBuffer = newWorld(wanted.format, wanted.extended, wanted.colors, error);
  return error;
}

/// A port for the client's pixels; null when there can be none.
DrawingPort* viewOf(CompressionState& state, const PixelMap& map) {
  if (const DrawingPort* view = state.previousFrameView.get()) {
    const PixelMap& viewed = mapOf(*view);
    // The client may have moved or reshaped its pixels since the last frame, so the old view
    // serves only while address, bounds and row length agree.
    if (viewed.base == map.base && viewed.bounds == map.bounds && viewed.rowBytes == map.rowBytes)
      return state.previousFrameView.get();
  }
  dropDisplaySequence(state);
  DrawingPort* view = nullptr;
  // The new port lies on the client's own memory, so drawing into it changes the client's frame.
  // For pixels on the screen the view stays null.
  if (!isOnScreen(&map))
    NewOffscreenWorldExtended(&view, formatOf(map), &map.bounds, map.colorTable, nullptr, 0,
                              map.base, map.bytesPerRow());
  state.previousFrameView.reset(view);
  return view;
}

/// Answers whether the new frame is there as a decompressor shows it.
bool showDecoded(Sequence& sequence, const std::uint8_t* data, DrawingPort* port,
                 const Rectangle& to) {
  CompressionState& state = sequence.compression;
  if (!port || state.flushProc.procedure) return false;  // flushed data is gone
  if (state.displaySequence && state.displaySequence->port != port) dropDisplaySequence(state);
  // Opened for the first frame that needs it and kept for the next ones, as long as they go to the
  // same port.
  if (!state.displaySequence) {
    if (StartDecompressionSequence(&state.displaySequence, sequence.description, port, nullptr,
                                   nullptr, nullptr, sourceCopy, nullptr, 0, normalQuality,
                                   CodecChoiceAny) != noError)
      return false;
    (*state.displaySequence->description)->dataSize = 0;  // each frame brings its own
  }
  TransformMatrix matrix;
  const Rectangle image = imageRectOf(sequence.description);
  // The image is scaled to the target rectangle, since a client's frame may have another size than
  // the compressed one.
  SetMatrixRectToRect(&matrix, &image, &to);
  SequenceSetMatrix(state.displaySequence, &matrix);
  return RunDecompressionFrame(state.displaySequence, data, (*sequence.description)->dataSize, 0,
                               nullptr, nullptr) == noError;
}

}  // namespace

// Leaves out untouched when no previous frame is needed. The client's frame is used in place if
// the codec can read it, otherwise it is copied into the own buffer.
ErrorCode findPreviousFrame(Sequence& sequence, const WantedPixels& wanted, PreviousFrame& out) {
  CompressionState& state = sequence.compression;
  if (state.temporalQuality == 0 || codecKeepsItsOwn(sequence)) return noError;
  PixelMap** const clients = state.previousFrame;
  if (clients && isReadable(**clients, state.previousFrameRect, wanted)) {
    out.pixels.emplace(**clients);
    out.rect = state.previousFrameRect;
    return noError;
  }
  if (const ErrorCode error = prepareOwnFrame(state, wanted)) return error;
  DrawingPort* const own = state.previousFrameBuffer.get();
  out.pixels.emplace(mapOf(*own));
  out.rect = wanted.image;
  // Has to be read before the next line clears the flag. With a client's frame the buffer is
  // filled below, so it isn't new.
  out.isNew = state.previousFrameIsBlank && !clients;
  // From here on the buffer counts as filled: by the copy below, or by the renewal after this
  // frame is compressed.
  if (clients || isToBeKept(sequence)) state.previousFrameIsBlank = false;
  if (!clients) return noError;
  const ErrorCode error =
      copyIntoWorld(*clients, state.previousFrameRect, own, wanted.image, sourceCopy);
  // The copy covers only the image; the margin the codec may read gets its pixels from here.
  extendEdges(own, wanted.image, wanted.extended);
  return error;
}

bool renewsPreviousFrame(const Sequence& sequence, const WantedPixels& wanted, bool temporal) {
  const CompressionState& state = sequence.compression;
  // A codec that gets a copy of the client's frame renews only that.
  const bool codecHasIt =
      !state.previousFrame || isReadable(**state.previousFrame, state.previousFrameRect, wanted);
  // The codec's ability to renew counts only for a temporal frame. After a key frame the caller
  // has to renew the previous frame itself, unless the codec keeps its own.
  const bool codecDoes = codecKeepsItsOwn(sequence) ||
                         (temporal && codecHasIt &&
                          (sequence.capabilities.capabilityFlags & codecCan::renewPreviousFrame));
  return isToBeKept(sequence) && !codecDoes && (state.previousFrame || state.previousFrameBuffer);
}

void renewPreviousFrame(Sequence& sequence, const CompressionRequest& request,
                        const WantedPixels& wanted) {
  CompressionState& state = sequence.compression;
  const bool decoded = sequence.callFlags & compressFlag::keepDecodedAsPrevious;
  if (!state.previousFrame) {
    DrawingPort* const own = state.previousFrameBuffer.get();
    // If the new frame can't be shown decoded, the source's pixels take its place, so the buffer
    // gets the new frame either way.
    if (!decoded || !showDecoded(sequence, request.data, own, wanted.image))
      copyIntoWorld(&request.source, sequence.sourceRect, own, wanted.image, sourceCopy);
    return extendEdges(own, wanted.image, wanted.extended);
  }
  // Locked for the rest of the function, because the view holds the address of these pixels.
  const LockedPixels clients(**state.previousFrame);
  const Rectangle& to = state.previousFrameRect;
  DrawingPort* const view = viewOf(state, clients.map());
  if (decoded && showDecoded(sequence, request.data, view, to)) return;
  if (view) {
    copyIntoWorld(&request.source, sequence.sourceRect, view, to, sourceCopy);
  } else {
    // Without a view, as for pixels on the screen, the source is transferred straight to the
    // client's map.
    TransferBits(&request.source, &clients.map(), &sequence.sourceRect, &to, sourceCopy, nullptr);
  }
}

}  // namespace lumenfold
