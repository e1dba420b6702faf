// One frame into the current port, for pictures and printing. The playing sequence is left alone.
#include <lumenfold/codec_search.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/movies.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/still_images.h>
#include <lumenfold/time_bases.h>

#include "drawing/ports/ports.h"
#include "handlers/video/video_handler.h"

namespace lumenfold {
namespace {

/// A sequence that draws into a world of the images' own format, on a clock that stands still.
struct PrivateSequence {
  DrawingPort* world = nullptr;
  ImageSequence sequence = nullptr;
  TimeBase clock = TimeBaseNew();

  ErrorCode start(ImageDescription** description) {
    // Purgeable pixels are tried first; if that fails, the world is asked for once more without
    // flags.
    if (NewOffscreenForDescription(&world, description, worldPixelsPurgeable) != noError)
      if (const ErrorCode error = NewOffscreenForDescription(&world, description, 0)) return error;
    // Purgeable pixels could go away while unlocked, so they are locked before anything draws into
    // them, and stay so until the world is disposed of.
    LockOffscreenPixels(GetOffscreenPixelMap(world));
    if (const ErrorCode error = StartDecompressionSequence(
            &sequence, description, world, GetOffscreenDevice(world), nullptr, nullptr, sourceCopy,
            nullptr, 0, highestQuality, CodecChoiceAny))
      return error;
    // Whatever was made before an error is left to the destructor, so a failed start needs no
    // cleaning up by the caller.
    return SequenceSetTimeBase(sequence, clock);
  }
  ~PrivateSequence() {
    // The sequence goes first, as it draws into the world and reads the clock.
    if (sequence) DisposeImageSequence(sequence);
    if (world) DisposeOffscreenWorld(world);
    if (clock) TimeBaseDispose(clock);
  }
};

}  // namespace

/// What an effect shows isn't in its data: it draws by time, or from other tracks.
bool VideoHandler::isEffect(std::int32_t sample) {
  // A track that takes images from others counts as an effect without a look at its data.
  if (!imageInputs_.empty()) return true;
  SampleLocation location;
  Handle description = nullptr;
  if (locateSample(delegate, sample, location) != noError ||
      SampleTableGetDescription(delegate, location.place.descriptionIndex, &description) !=
          noError ||
      !isImageDescription(description))
    return false;
  ComponentReference component = 0;
  FindCodecComponents((*asImage(description))->codecType, CodecChoiceAny, nullptr, &component);
  // The codec is opened just to ask whether it takes a time base, and closed on return. If no
  // component is found, or it can't be opened, the sample counts as an ordinary image.
  const OwnedInstance codec(component ? OpenComponentInstance(component) : 0);
  return codec && CanDoRequest(codec, CodecSetTimeBase.selector) > 0;
}

std::int32_t VideoHandler::drawSyncSample(std::int32_t sample) {
  SampleData data;
  if (const std::int32_t error = loadSample(sample, data)) return error;
  // Consumers get the compressed image as it is, whatever the current port may be.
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
  // The size is written into this copy, so the media's own description stays unchanged.
  if (!description) return memoryFullError;
  (*description)->dataSize = data.image.size;
  return DrawImageWithMatrixAndMatte(data.image.data, description.get(), port->color.map, &bounds,
                                     &matrix, modeInForce().mode | ditherCopy, clip.get(), matte_,
                                     matte_ ? &matteBounds : nullptr, highestQuality,
                                     CodecChoiceMostAccurate, 0, nullptr, nullptr);
}

// The wanted sample must not come before the key frame, nor be a missed one: otherwise nothing is
// decoded, and the world used after the loop doesn't exist.
std::int32_t VideoHandler::drawFromKeyFrame(std::int32_t keyFrame, std::int32_t wanted,
                                            TimeValue movieTime) {
  PrivateSequence decoder;
  // Codecs that draw by time ask this clock, so it is set before the first frame.
  TimeBaseSetTimeValue(decoder.clock, movieTime, movieScale_);
  SampleData data;
  // The frames build on each other in the world, and the last one is the picture. From key frame
  // 10 to 13, with 12 missed, this decodes 10, 11 and 13.
  for (std::int32_t sample = keyFrame; sample <= wanted; ++sample) {
    if (isMissed(sample)) continue;
    FrameTimeRecord time;
    if (const std::int32_t error = timeOf(sample, movieTime, time)) return error;
    if (const std::int32_t error = loadSample(sample, data)) return error;
    // Started late, because it takes the description of the first sample that is there.
    if (!decoder.sequence) {
      if (const ErrorCode error = decoder.start(asImage(data.image.description))) return error;
      for (auto& input : imageInputs_) input.second.lendTo(decoder.sequence);
    }
    if (const ErrorCode error = RunDecompressionFrameWithParams(
            decoder.sequence, data.image.data, data.image.size, 0, nullptr, nullptr, &time))
      return error;
  }
  if (!consumers_.empty()) return sendPixels(decoder.world->color.map, data.image.descriptionIndex);
  const DrawingPort* port = currentPort();
  if (!port || !port->isColor()) return noError;
  const Rectangle bounds = decoder.world->portRect,
                  matteBounds = matte_ ? (*matte_)->bounds : Rectangle{};
  const TransformMatrix matrix = matrixFor(data.image.description);
  const auto clip = overrides_.mappedClip(track_, trackMatrix_);
  const GraphicsModeScope colors(modeInForce());
  return CallImageDrawingProc(pixelsOf(*decoder.world), &bounds, &matrix,
                              modeInForce().mode | ditherCopy, clip.get(),
                              matte_ ? *matte_ : nullptr, matte_ ? &matteBounds : nullptr, 0);
}

/// Consumers get this frame alone, and none of those before it. As a description's number tells
/// whether it is another one, that of the pixels is no sample's.
std::int32_t VideoHandler::sendPixels(PixelMap** pixels, std::int32_t descriptionIndex) {
  ImageDescription** made = nullptr;
  if (const ErrorCode error = NewDescriptionForPixMap(pixels, &made)) return error;
  // Owns the new description and frees it on return, also when sending fails.
  const OwnedRecord<ImageDescription> description(made);
  // For description 2 the number sent is -2, which can't be mistaken for a sample's own.
  return sendToConsumers({-descriptionIndex, asHandle(made), (*pixels)->base, (*made)->dataSize},
                         {}, nullptr);
}

std::int32_t VideoHandler::drawNow(std::uint32_t, TimeValue mediaTime, const ScaledTime* when) {
  // A negative time means that there is no media to show: the port's picture is given up, and
  // consumers have theirs withdrawn.
  if (mediaTime < 0) {
    pictures_.portLost();
    withdrawFromConsumers();
    return noError;
  }
  SampleTiming timing;
  SyncState sync;
  if (const std::int32_t error = SampleTableTimeToSample(delegate, mediaTime, &timing))
    return error;
  const std::int32_t sample = notMissed(timing.sample);
  // With no frame to fall back on, nothing is drawn, and that is no error.
  if (sample == 0) return noError;
  if (const std::int32_t error = findKeyFrames(sample, sync)) return error;
  // Only a key frame that is no effect can be drawn from its data alone. Others go through a
  // sequence, which has a clock and the frames before them.
  if (sync.isSync && !isEffect(sample)) return drawSyncSample(sample);
  // The caller's time is preferred; otherwise it is the movie's present one.
  const TimeValue movieTime = when ? clampedTo32Bits(when->value) : MovieGetTime(movie_, nullptr);
  return drawFromKeyFrame(sync.previous, sample, movieTime);
}

}  // namespace lumenfold
