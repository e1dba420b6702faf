// A frame through its compressor: straight from the source, or band by band through a buffer in
// the form that the codec wants.

#include "drawing/geometry/mapping.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/compression/compression.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/manager.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/progress.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

struct Compression {
  Sequence& sequence;
  const CompressionRequest& request;
  const LockedPixels& source;
  ProgressRelayScope& progress;
  WantedPixels wanted{};
  PreviousFrame previous;
  // Set once the codec has accepted the frame and will finish it later; compressBands then leaves
  // the reporting to it.
  bool codecWillReport = false;

  CodecCompressParams& params() const { return sequence.compression.params; }
  bool isLive() const { return sequence.callFlags & compressFlag::live; }
  bool mayFinishLater() const {
    return params().completionProc.procedure &&
           (sequence.capabilities.capabilityFlags & codecCan::workAsynchronously);
  }
};

// Decides and resets the count in one step, so it may run only once per pass. A count below 0, as
// a new sequence has, is due at once. With a rate of 10, a count of 9 isn't due and 10 is. A rate
// of 0 leaves only the caller's flag.
bool takeKeyFrame(Sequence& sequence) {
  CompressionState& state = sequence.compression;
  const bool due = state.keyFrameRate != 0 &&
                   (state.framesSinceKey >= state.keyFrameRate || state.framesSinceKey < 0);
  if (!due && !(sequence.callFlags & compressFlag::forceKeyFrame)) return false;
  state.framesSinceKey = 0;
  return true;
}

void fillParams(Compression& job) {
  Sequence& sequence = job.sequence;
  CompressionState& state = sequence.compression;
  // The quality is tested first, so that without temporal compression the count of frames stays as
  // it is.
  const bool temporal = state.temporalQuality != 0 && !takeKeyFrame(sequence);
  const bool completes = allowsCompletion(job.request.completion);
  // Built anew, so that flags and results of the last frame don't linger. Only the buffer's width
  // and height carry over, read from the old parameters before the assignment.
  state.params = {
      .sequence = &sequence,
      .description = sequence.description,
      .data = job.request.data,
      .bufferSize = sequence.dataSize,
      .frameNumber = sequence.frameNumber,
      .stopLine = heightOf(sequence.sourceRect),
      .conditionFlags =
          codecCondition::firstBand | (sequence.frameNumber == 0 ? codecCondition::firstFrame : 0),
      .callFlags = sequence.callFlags,
      .capabilities = &sequence.capabilities,
      .progressProc = job.progress.forCodec(),
      .completionProc = completes ? defaultCompletionOf(sequence) : CodecCompletionProc{},
      .flushProc = state.flushProc,
      .sourcePixMap = partForCodec(job.source, sequence.sourceRect),
      .spatialQuality = state.spatialQuality,
      .temporalQuality = temporal ? state.temporalQuality : 0,
      .codecSettings = &state.settings,
      .sourcesSeed = sequence.sourcesSeed,
      .sourcesDataSeed = sequence.sourcesDataSeed,
      .sources = firstSourceOf(sequence),
      .transcoderValue = state.transcoderValue,
      .bufferWidth = state.params.bufferWidth,
      .bufferHeight = state.params.bufferHeight};
}

// ---- The source buffer -------------------------------------------------------------------------

/// A live source may lend the pixels beside its rectangle as the extension.
bool needsBuffer(const Compression& job) {
  const Sequence& sequence = job.sequence;
  const PixelMap& source = job.source.map();
  const Rectangle& rect = sequence.sourceRect;
  // At 4 bits a pixel, a rectangle that starts 3 pixels in begins at bit 12, inside a byte; one
  // that starts 4 pixels in begins at bit 16, on a boundary.
  const bool withinByte = (rect.left - source.bounds.left) * source.pixelSize % 8 != 0;
  return job.request.bandSource || sequence.spansDevices || differsInColors(sequence, source) ||
         !hasFormat(source, job.wanted.format) || !sameSize(rect, job.wanted.image) ||
         (job.wanted.extended != job.wanted.image && !job.isLive()) ||
         !contains(source.bounds, offset(job.wanted.extended, rect.left, rect.top)) ||
         (withinByte && !(sequence.capabilities.capabilityFlags & codecCan::startWithinByte));
}

ErrorCode prepareBuffer(Compression& job) {
  Sequence& sequence = job.sequence;
  const WantedPixels& wanted = job.wanted;
  const BufferShape shape{wanted.format, colorSeedOf(wanted.colors), wanted.extended.right,
                          wanted.extended.bottom};
  if (sequence.buffer.world && sequence.buffer.shape == shape) return noError;
  disposeIntermediateBuffer(sequence);
  sequence.buffer.shape = shape;
  const CodecCapabilities& codec = sequence.capabilities;
  // The world may have fewer rows than the shape; compressThroughBuffer takes the real number from
  // its port rectangle.
  return NewBandOffscreen(&sequence.buffer.world, shape.width, shape.height, codec.bandMinimum,
                          codec.bandIncrement, wanted.format, wanted.colors, nullptr, 0,
                          sequence.generousBuffers);
}

ErrorCode fillBuffer(const Compression& job, const Rectangle& from, const Rectangle& to) {
  const Sequence& sequence = job.sequence;
  DrawingPort* const buffer = sequence.buffer.world;
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(buffer, nullptr);
  // The caller's procedure gets no port, only the two rectangles, which is why the buffer is made
  // current first.
  if (job.request.bandSource) return job.request.bandSource(&from, &to);
  const bool dithers =
      job.source.map().pixelSize >= 16 && mapOf(*buffer).pixelSize <= 8 && !job.isLive();
  // Cleared so that the error returned below comes from this transfer and not from earlier
  // drawing.
  setDrawingError(noError);
  TransferThroughRawCodec(&job.source.map(), &buffer->bitmap, &from, &to,
                          dithers ? ditherCopy : sourceCopy, nullptr,
                          sequence.spansDevices ? transferOnAllDevices : 0, nullptr);
  return drawingError();
}

// ---- Bands -------------------------------------------------------------------------------------

ErrorCode compressBand(Compression& job, const PixelMap& source, int startLine, int stopLine) {
  CodecCompressParams& params = job.params();
  params.data = job.request.data;
  params.bufferSize = job.sequence.dataSize;
  params.startLine = startLine;
  params.stopLine = stopLine;
  params.sourcePixMap = source;
  if (stopLine == job.wanted.image.bottom) params.conditionFlags |= codecCondition::lastBand;
  if (params.temporalQuality != 0 && job.previous.pixels) {
    const Rectangle& whole = job.previous.rect;
    const Rectangle band = rectOfSize(widthOf(whole), stopLine - startLine);
    params.previousPixMap =
        partForCodec(*job.previous.pixels, offset(band, whole.left, whole.top + startLine));
  }
  const bool later = job.mayFinishLater();
  // Announced before the call, since the codec may finish before the call returns, and taken back
  // when the codec refuses the band.
  if (later) expectReport(job.sequence, false);
  const ErrorCode error = errorOf(CodecBandCompress(job.sequence.codecInstance, &params));
  if (later && error != noError) forgetReport(job.sequence);
  return error;
}

ErrorCode compressThroughBuffer(Compression& job) {
  Sequence& sequence = job.sequence;
  if (const ErrorCode error = prepareBuffer(job)) return error;
  const Rectangle& image = job.wanted.image;
  const int rows = heightOf(sequence.buffer.world->portRect);
  // With an image of 100 rows and a buffer of 48, the bands are 0 to 48, 48 to 96 and 96 to 100.
  for (int start = 0; start < image.bottom; start += rows) {
    const int stop = std::min<int>(start + rows, image.bottom);
    const Rectangle band = rectOfSize(image.right, stop - start);
    // Bands count in image rows, while the source may have another size. With 480 source rows for
    // an image of 240, image rows 60 to 120 come from rows 120 to 240 of the source rectangle.
    const Rectangle from = mapRectangle(offset(band, 0, start), image, sequence.sourceRect);
    if (const ErrorCode error = fillBuffer(job, from, band)) return error;
    // The extension may go on below the image, but not past the buffer. If it ends at 112 in the
    // example above, the last band has 4 rows of image and 16 with the extension.
    const Rectangle extended =
        rectOfSize(job.wanted.extended.right, std::min(rows, job.wanted.extended.bottom - start));
    extendEdges(sequence.buffer.world, band, extended);
    job.progress.beginBand(stop - start, image.bottom);
    const LockedPixels buffer(mapOf(*sequence.buffer.world));
    if (const ErrorCode error = compressBand(job, partForCodec(buffer, band), start, stop))
      return error;
    // The next band uses the same buffer and parameters, so the codec has to be done with them
    // first.
    finishFrames(sequence);
    job.params().conditionFlags &= ~codecCondition::firstBand;
  }
  return noError;
}

ErrorCode compressFromSource(Compression& job) {
  return compressBand(job, partForCodec(job.source, job.sequence.sourceRect), 0,
                      job.wanted.image.bottom);
}

ErrorCode compressFrame(Compression& job) {
  Sequence& sequence = job.sequence;
  if (imageManager.aborting) return codecCancelledError;
  if (isEmpty(sequence.sourceRect) || !sequence.description) return parameterError;
  fillParams(job);
  if (const ErrorCode error = prepareCompressor(sequence, job.source.map())) return error;
  if (!isImageDescription(sequence.description)) return parameterError;
  job.wanted = wantedPixelsOf(sequence, job.source.map());
  if (const ErrorCode error = findPreviousFrame(sequence, job.wanted, job.previous)) return error;
  // A new previous frame offers nothing to compare with, so this one becomes a key frame. That has
  // to be settled before `renews` is worked out, which depends on the temporal quality.
  if (job.previous.isNew) job.params().temporalQuality = sequence.compression.framesSinceKey = 0;
  const bool buffered = needsBuffer(job);
  const bool renews = renewsPreviousFrame(sequence, job.wanted, job.params().temporalQuality != 0);
  // Only a frame that needs no work after the codec can be left to it: a buffer has to be
  // refilled, and a previous frame renewed, from here.
  if (!buffered && !renews && job.mayFinishLater()) {
    const ErrorCode error = compressFromSource(job);
    job.codecWillReport = error == noError;
    return error;
  }
  const HeldReports held(sequence);
  const ErrorCode error = buffered ? compressThroughBuffer(job) : compressFromSource(job);
  // Comes before the error check, because bands started before a failure have to end too.
  finishFrames(sequence);
  if (error != noError) return error;
  if (renews) renewPreviousFrame(sequence, job.request, job.wanted);
  storeCompressionResults(sequence);
  return noError;
}

ErrorCode compressSequenceBands(Sequence& sequence, PixelMap** source, void* data,
                                const CodecCompletionProc* completion,
                                const ProgressProcRecord* progress, BandSourceProc bandSource) {
  if (!source || !data) return parameterError;
  return compressBands(
      sequence, {**source, static_cast<std::uint8_t*>(data), completion, progress, bandSource});
}

constexpr Implementation operations[] = {
    implements<CompressSequenceBands, onSequence<compressSequenceBands>>(),
};
const OperationList compressedBandOperations{operations};

}  // namespace

ErrorCode compressBands(Sequence& sequence, const CompressionRequest& request) {
  const CurrentPortScope scope;
  const LockedPixels source(request.source);
  ProgressRelayScope progress(request.progress,
                              sequence.callFlags & frameFlag::reportEveryProgress);
  reportTo(sequence, callerRecordOf(request.completion));
  Compression job{sequence, request, source, progress};
  const ErrorCode error = compressFrame(job);
  // One side reports, not both: the codec if it took the frame, otherwise this call, which passes
  // errors on as well.
  if (!job.codecWillReport) finishReporting(sequence, error);
  return error;
}

// Moves only the bounds, not the base address. In a map whose corner is at left 20, top 10, a
// rectangle at left 50, top 30 gets left 30, top 20.
PixelMap partForCodec(const LockedPixels& pixels, const Rectangle& rect) {
  PixelMap part = pixels.forCodec();
  part.bounds = offset(rect, -part.bounds.left, -part.bounds.top);
  return part;
}

// The column goes first, so that the row copied after it has the full width and fills the corner
// too. For an image 100 wide and 50 high, extended to 112 by 64, column 99 fills columns 100 to
// 111, then row 49 fills rows 50 to 63.
void extendEdges(DrawingPort* world, const Rectangle& image, const Rectangle& extended) {
  const auto before = [](std::int16_t edge) { return static_cast<std::int16_t>(edge - 1); };
  if (extended.right > image.right)
    copyIntoWorld(&world->bitmap, {0, before(image.right), image.bottom, image.right}, world,
                  {0, image.right, image.bottom, extended.right}, sourceCopy);
  if (extended.bottom > image.bottom)
    copyIntoWorld(&world->bitmap, {before(image.bottom), 0, image.bottom, extended.right}, world,
                  {image.bottom, 0, extended.bottom, extended.right}, sourceCopy);
}

}  // namespace lumenfold
