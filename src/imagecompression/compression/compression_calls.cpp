// Compressing one image, or a sequence of them with a key frame now and then.

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/progress.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

// ---- Key frames --------------------------------------------------------------------------------

/// A frame that has little in common with the one before is better a key frame, and the more so
/// the sooner one is due anyway.
bool isSceneChange(const CompressionState& state, std::uint8_t similarity) {
  // A similarity of 0 is left out, because compressAdaptively has already counted that frame as a
  // key frame. With a rate of 30, a similarity of 20 passes up to a count of 15 and is a scene
  // change from 16 on; one of 5 is a scene change at any count.
  constexpr int hardlyAlike = 6, littleAlike = 26;
  const bool halfWay = state.framesSinceKey > state.keyFrameRate / 2;
  return similarity != 0 && similarity < (halfWay ? littleAlike : hardlyAlike);
}

/// The caller hears of the frame when it is settled what kind it is.
ErrorCode compressAdaptively(Sequence& sequence, const CompressionRequest& request) {
  CompressionState& state = sequence.compression;
  // Has no completion procedure, as the first attempt may be replaced; tellCaller gives the one
  // report at the end.
  const CompressionRequest unreported{request.source, request.data, nullptr, request.progress};
  // Kept because the first pass may use these pointers up, while a second has to fill in the same
  // places.
  std::int32_t* const sizeOut = state.sizeOut;
  std::uint8_t* const similarityOut = state.similarityOut;
  ErrorCode error = compressBands(sequence, unreported);
  const std::uint8_t similarity = similarityByteOf(state.params.similarity);
  const FlushProcRecord& flush = state.flushProc;
  // A similarity of 0 counts as a key frame, whether or not one was due, so the count starts
  // again.
  if (error == noError && similarity == 0) state.framesSinceKey = 0;
  // When the flush procedure returns an error, the first result stands. Without a procedure, the
  // second pass simply writes to the same address again.
  if (error == noError && isSceneChange(state, similarity) &&
      (!flush.procedure || flush.procedure(nullptr, 0, flush.refcon) == noError)) {
    // takeKeyFrame finds this flag in the second pass, which sets the temporal quality to 0 and
    // the count back to 0.
    sequence.callFlags |= compressFlag::forceKeyFrame;
    state.sizeOut = sizeOut;
    state.similarityOut = similarityOut;
    error = compressBands(sequence, unreported);
  }
  // A key frame leaves 0, so the next frame starts with 1. With a rate of 10 and nothing else that
  // causes a key frame, frames 0, 10 and 20 are key frames.
  if (error == noError) ++state.framesSinceKey;
  tellCaller(request.completion, error);
  return error;
}

// Live frames are compressed once, without a look at their similarity, so they are counted
// beforehand. With a rate of 10, frame 0 is forced, frames 1 to 9 bring the count to 9, and frame
// 10 brings it to 10, at which takeKeyFrame makes a key frame and resets it.
void countLiveFrame(Sequence& sequence) {
  CompressionState& state = sequence.compression;
  if (state.framesSinceKey < state.keyFrameRate && sequence.frameNumber != 0) {
    ++state.framesSinceKey;
  } else {
    state.framesSinceKey = 0;
    sequence.callFlags |= compressFlag::forceKeyFrame;
  }
}

ErrorCode compressSequenceFrame(Sequence& sequence, const CompressionRequest& request) {
  const CompressionState& state = sequence.compression;
  const bool hasKeyFrames = state.temporalQuality != 0 && state.keyFrameRate != 0;
  const bool live = sequence.callFlags & compressFlag::live;
  if (hasKeyFrames && live) countLiveFrame(sequence);
  const ErrorCode error = hasKeyFrames && !live ? compressAdaptively(sequence, request)
                                                : compressBands(sequence, request);
  // A failed frame keeps its number, so a first frame that is tried again still has the firstFrame
  // condition.
  if (error == noError) ++sequence.frameNumber;
  return error;
}

// ---- Still images ------------------------------------------------------------------------------

/// The pixels are given, so any port will do, but it has to be there: one that was current at an
/// earlier frame may have been closed.
void useCurrentPort(Sequence& sequence) {
  sequence.port = currentPort();
  sequence.device = currentDevice();
}

/// The current port, the description and the source rectangle.
void beginCompressing(Sequence& sequence, PixelMap** source, const Rectangle* rect,
                      ImageDescription** description) {
  sequence.compresses = true;
  useCurrentPort(sequence);
  sequence.description = description;
  sequence.sourceRect = rect ? *rect : (*source)->bounds;
  // The sequence calls are given no buffer size, so this stands for no limit; compressWithOptions
  // puts its own size in afterwards.
  sequence.dataSize = INT32_MAX;
}

std::int16_t depthFor(CodecChoice codec, FourCharacterCode type, std::int16_t asked,
                      PixelMap** source) {
  return ChooseCompressionDepth(codec, type, asked,
                                static_cast<std::int16_t>((*source)->pixelSize));
}

ErrorCode compressWithOptions(PixelMap** source, const Rectangle* rect, std::int16_t depth,
                              std::uint32_t quality, FourCharacterCode type, CodecChoice codec,
                              ColorLookupTable** colors, std::uint16_t flags,
                              std::int32_t bufferSize, const FlushProcRecord* flush,
                              const ProgressProcRecord* givenProgress,
                              ImageDescription** description, void* data) {
  if (!source || !description || !data) return parameterError;
  // Finds out that there is no such codec before a sequence is set up for it.
  if (const ErrorCode error = OpenCodec(codec, type, compressorKind).error()) return error;
  const TemporarySequence sequence(type);
  beginCompressing(*sequence, source, rect, description);
  sequence->requestedCodec = codec;
  sequence->callFlags = flags;
  sequence->depth = depthFor(codec, type, depth, source);
  sequence->dataSize = bufferSize;
  sequence->compression.spatialQuality = quality;
  sequence->compression.colorTable = colors;
  if (flush) sequence->compression.flushProc = *flush;
  const ChosenProgress progress(givenProgress);
  const ImageOperation operation{.progress = progress};
  return RunImageOperation(&operation, compressImageWithOptionsMode, sequence.get(), nullptr,
                           &sequence->sourceRect, source, data,
                           walkFlag::everyDevice | walkFlag::deepestDeviceOnly);
}

ErrorCode compressStillImage(PixelMap** source, const Rectangle* rect, std::uint32_t quality,
                             FourCharacterCode type, ImageDescription** description, void* data) {
  return compressWithOptions(source, rect, 0, quality, type, CodecChoiceAny, nullptr, 0, 0, nullptr,
                             nullptr, description, data);
}

// ---- Sequences ---------------------------------------------------------------------------------

ErrorCode beginCompressionSequence(ImageSequence* out, PixelMap** source, PixelMap** previous,
                                   const Rectangle* sourceRect, const Rectangle* previousRect,
                                   std::int16_t depth, FourCharacterCode type, CodecChoice codec,
                                   std::uint32_t spatialQuality, std::uint32_t temporalQuality,
                                   std::int32_t keyFrameRate, ColorLookupTable** colors,
                                   std::uint16_t flags, ImageDescription** description) {
  if (!out || !source || !description) return parameterError;
  *out = nullptr;
  // The codec has to be capable of temporal compression only when the caller asks for it.
  const std::uint32_t needed = temporalQuality != 0 ? codecFlag::temporal : 0;
  if (const ErrorCode error = OpenCodec(codec, type, compressorKind, needed).error()) return error;
  CodecInfoRecord info{};
  ReadCodecInfoCached(codec, type, compressorKind, &info);
  // Checked before newSequence, so that this return has nothing to dispose of.
  if ((depth = depthFor(codec, type, depth, source)) == 0) return parameterError;

  // From here on a failure has to dispose of the sequence, which the caller gets only at the very
  // end.
  Sequence& sequence = *newSequence(type);
  beginCompressing(sequence, source, sourceRect, description);
  sequence.requestedCodec = codec;
  sequence.callFlags = flags;
  sequence.depth = depth;
  CompressionState& state = sequence.compression;
  state.spatialQuality = spatialQuality;
  state.temporalQuality = temporalQuality;
  state.keyFrameRate = keyFrameRate;
  // Below 0, which takeKeyFrame treats as due whenever there is a key frame rate.
  state.framesSinceKey = -1;
  state.colorTable = colors;
  state.previousFrame = previous;
  state.previousFrameRect = previousRect ? *previousRect : sequence.sourceRect;
  const ImageOperation operation{};
  // Takes the same way as a frame, but compressFor returns at once in this mode: no pixels are
  // compressed, so no data address is given.
  if (const ErrorCode error =
          RunImageOperation(&operation, beginCompressionMode, &sequence, nullptr,
                            &sequence.sourceRect, source, nullptr, 0)) {
    disposeSequence(&sequence);
    return error;
  }
  const Rectangle size = movedToOrigin(sequence.sourceRect);
  DescribeCompressedSequence(&sequence, &info, size.right, size.bottom,
                             (*source)->horizontalResolution, (*source)->verticalResolution,
                             description);
  *out = &sequence;
  return noError;
}

ErrorCode runCompressionFrame(Sequence& sequence, PixelMap** source, const Rectangle* rect,
                              std::uint16_t flags, void* data, std::int32_t* size,
                              std::uint8_t* similarity, const CodecCompletionProc* completion) {
  if (!source || !data || !sequence.compresses) return parameterError;
  // A frame that is still with the codec depends on the sequence's fields, so it has to end before
  // they change.
  finishFrames(sequence);
  // Replaces the flags as a whole, so that a key frame forced last time isn't forced again.
  sequence.callFlags = flags;
  sequence.sourceRect = rect ? *rect : (*source)->bounds;
  sequence.compression.sizeOut = size;
  sequence.compression.similarityOut = similarity;
  useCurrentPort(sequence);
  const ImageOperation operation{completion};
  return RunImageOperation(&operation, compressFrameMode, &sequence, nullptr, &sequence.sourceRect,
                           source, data, walkFlag::everyDevice);
}

constexpr Implementation operations[] = {
    implements<CompressStillImage, compressStillImage>(),
    implements<CompressStillImageWithOptions, compressWithOptions>(),
    implements<BeginCompressionSequence, beginCompressionSequence>(),
    implements<RunCompressionFrame, onSequence<runCompressionFrame>>(),
};
const OperationList compressionOperations{operations};

}  // namespace

ErrorCode compressFor(std::int16_t mode, Sequence& sequence, const PixelMap& source,
                      std::uint8_t* data, const ImageOperation& operation) {
  if (mode == beginCompressionMode) return noError;
  // A sequence's frames use the progress procedure kept in the sequence and may have a completion
  // procedure; a still image takes its progress procedure from the operation and has no
  // completion.
  if (mode == compressFrameMode)
    return compressSequenceFrame(sequence,
                                 {source, data, operation.completion, &sequence.progressProc});
  return compressBands(sequence, {source, data, nullptr, operation.progress});
}

}  // namespace lumenfold
