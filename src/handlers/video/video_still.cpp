// One frame into the current port, for pictures and printing. The playing sequence is left alone.
#include <lumenfold/image_descriptions.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/still_images.h>

#include "drawing/ports/ports.h"
#include "handlers/video/video_handler.h"

namespace lumenfold {
namespace {

/// A sequence that draws into a world of the images' own format.
struct PrivateSequence {
  DrawingPort* world = nullptr;
  ImageSequence sequence = nullptr;

  ErrorCode start(ImageDescription** description) {
    if (NewOffscreenForDescription(&world, description, worldPixelsPurgeable) != noError)
      if (const ErrorCode error = NewOffscreenForDescription(&world, description, 0)) return error;
    LockOffscreenPixels(GetOffscreenPixelMap(world));
    return StartDecompressionSequence(&sequence, description, world, GetOffscreenDevice(world),
                                      nullptr, nullptr, sourceCopy, nullptr, 0, highestQuality,
                                      CodecChoiceAny);
  }
  ~PrivateSequence() {
    if (sequence) DisposeImageSequence(sequence);
    if (world) DisposeOffscreenWorld(world);
  }
};

}  // namespace

std::int32_t VideoHandler::drawSyncSample(std::int32_t sample) {
  SampleData data;
  if (const std::int32_t error = loadSample(sample, data)) return error;
  if (!consumers_.empty()) return sendToConsumers(data.image, {}, nullptr);
  const DrawingPort* port = currentPort();
  if (!port || !port->isColor()) return noError;
  const Rectangle bounds = imageBoundsOf(data.image.description),
                  matteBounds = matte_ ? (*matte_)->bounds : Rectangle{};
  const TransformMatrix matrix = matrixFor(data.image.description);
  const auto clip = overrides_.mappedClip(track_, trackMatrix_);
  const GraphicsModeScope colors(modeInForce());
  // The size of the data is told by a description, and the media's own has none.
  const OwnedRecord<ImageDescription> description = copyOfRecord(asImage(data.image.description));
  if (!description) return memoryFullError;
  (*description)->dataSize = data.image.size;
  return DrawImageWithMatrixAndMatte(data.image.data, description.get(), port->color.map, &bounds,
                                     &matrix, modeInForce().mode | ditherCopy, clip.get(), matte_,
                                     matte_ ? &matteBounds : nullptr, highestQuality,
                                     CodecChoiceMostAccurate, 0, nullptr, nullptr);
}

std::int32_t VideoHandler::drawFromKeyFrame(std::int32_t keyFrame, std::int32_t wanted) {
  PrivateSequence decoder;
  SampleData data;
  for (std::int32_t sample = keyFrame; sample <= wanted; ++sample) {
    if (const std::int32_t error = loadSample(sample, data)) return error;
    if (const ErrorCode error =
            decoder.sequence ? noError : decoder.start(asImage(data.image.description)))
      return error;
    if (const ErrorCode error = RunDecompressionFrame(decoder.sequence, data.image.data,
                                                      data.image.size, 0, nullptr, nullptr))
      return error;
  }
  const DrawingPort* port = currentPort();
  if (!port || !port->isColor() || !consumers_.empty()) return noError;
  const Rectangle bounds = decoder.world->portRect,
                  matteBounds = matte_ ? (*matte_)->bounds : Rectangle{};
  const TransformMatrix matrix = matrixFor(data.image.description);
  const auto clip = overrides_.mappedClip(track_, trackMatrix_);
  const GraphicsModeScope colors(modeInForce());
  return CallImageDrawingProc(pixelsOf(*decoder.world), &bounds, &matrix,
                              modeInForce().mode | ditherCopy, clip.get(),
                              matte_ ? *matte_ : nullptr, matte_ ? &matteBounds : nullptr, 0);
}

std::int32_t VideoHandler::drawNow(std::uint32_t, TimeValue mediaTime, const ScaledTime*) {
  SampleTiming timing;
  SyncState sync;
  if (const std::int32_t error = SampleTableTimeToSample(delegate, mediaTime, &timing))
    return error;
  if (const std::int32_t error = findSyncState(delegate, timing.sample, sync)) return error;
  return sync.isSync ? drawSyncSample(timing.sample)
                     : drawFromKeyFrame(sync.previous, timing.sample);
}

}  // namespace lumenfold
