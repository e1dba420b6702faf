// The start of a decompression sequence.

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"
#include "imagecompression/manager.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/sequence.h"

namespace lumenfold {
namespace {

/// The sequence takes the description that the transcoder makes.
ErrorCode insertTranscoder(Sequence& sequence, const DecompressionStart& start, OpenCodec& codec) {
  // Called when no codec opened for the original description, so codec still carries that error.
  // It is the answer when there is no transcoder either, or when the transcoder's description is
  // unusable.
  ImageDescription** converted = nullptr;
  const ErrorCode error = BeginImageTranscoder(&sequence.transcoder, start.description, 0,
                                               &converted, start.data, start.dataSize);
  if (error != noError) return error == noComponentError ? codec.error() : error;
  // Taken over before it is checked, so that a bad description is freed with the sequence too.
  sequence.ownedDescription.reset(converted);
  if (!isImageDescription(converted)) return codec.error();
  // Replaces the failed codec with one for the converted type; whether that opens decides the
  // result.
  codec = OpenCodec(start.codec, (*converted)->codecType, decompressorKind);
  return codec.error();
}

/// Where there is nothing to choose from, the instance that is open already serves the sequence.
void keepIfOnlyChoice(Sequence& sequence, OpenCodec& codec) {
  // Needs codecType and requestedCodec to be set already. A requested codec above 0 is adopted as
  // it is; otherwise the instance is kept only if exactly one decompressor matches the type. With
  // two or more, nothing is adopted here and the choice stays open.
  const ComponentDescription wanted{decompressorType, sequence.codecType};
  if (sequence.requestedCodec > 0) {
    adoptCodec(sequence, sequence.requestedCodec, codec.release());
  } else if (CountMatchingComponents(&wanted) == 1) {
    adoptCodec(sequence, FindNextMatchingComponent(0, &wanted), codec.release());
  }
}

ErrorCode takeImage(Sequence& sequence, const DecompressionStart& start) {
  // Opening a codec is also the test of whether the image can be decoded as it is. Only when that
  // fails is a transcoder tried.
  OpenCodec codec(start.codec, (*start.description)->codecType, decompressorKind);
  if (codec) {
    // A copy, so the sequence doesn't depend on what the caller does with its description
    // afterwards.
    sequence.ownedDescription = copyOfRecord(start.description);
    if (!sequence.ownedDescription) return memoryFullError;
  } else if (const ErrorCode error = insertTranscoder(sequence, start, codec)) {
    return error;
  }
  // From here on the owned description counts. If type A has no codec and is transcoded to B,
  // codecType becomes B and the depth is that of B's description.
  sequence.description = sequence.ownedDescription.get();
  sequence.codecType = (*sequence.description)->codecType;
  sequence.depth = (*sequence.description)->depth;
  sequence.requestedCodec = start.codec;
  keepIfOnlyChoice(sequence, codec);
  return noError;
}

ErrorCode takeDestination(Sequence& sequence, const DecompressionStart& start) {
  DrawingPort* port = start.port ? meantPort(start.port) : currentPort();
  if (!port) return parameterError;
  if (!port->isColor()) {
    sequence.standIn = StandInPort::make(*port);
    if (!sequence.standIn) return memoryFullError;
    port = sequence.standIn->port();
  }
  sequence.port = port;
  // The caller's device counts only for a port that isn't an offscreen world; otherwise the port
  // is asked for its device.
  sequence.device =
      start.device && !port->isOffscreenWorld() ? start.device : GetOffscreenDevice(port);
  return noError;
}

ErrorCode examine(Sequence& sequence, const void* data) {
  // Restores the caller's current port when the examination is over, on any return.
  const CurrentPortScope scope;
  SetCurrentPortAndDevice(sequence.port, sequence.device);
  // Only a sequence without a parent clears the flag, so starting a chained one can't undo an
  // abort meant for the work around it. The parent must therefore be set before this call.
  if (!sequence.parentSequence) imageManager.aborting = false;
  const ImageOperation operation{};
  return RunImageOperation(&operation, beginDecompressionMode, &sequence, sequence.clipRegion,
                           &sequence.destinationRect, sequence.port->color.map, data,
                           walkFlag::openPortClip | walkFlag::matchPortColors);
}

// A failed set-up fails the call and leaves out null. A failed examination doesn't: its error goes
// to the examination parameter alone, while the caller gets the sequence and noError and must
// dispose of it.
ErrorCode beginImageSequence(ImageSequence* out, ImageDescription** description, const void* data,
                             std::int32_t size, DrawingPort* port, GraphicsDevice** device,
                             const Rectangle* source, const TransformMatrix* matrix,
                             std::int16_t mode, ScanRegion** clip, std::uint16_t flags,
                             std::uint32_t accuracy, CodecChoice codec, ImageSequence parent,
                             ErrorCode* examination) {
  // Set first, so that it holds a defined value even when the call fails before anything is
  // examined.
  if (examination) *examination = noError;
  if (!out || !isImageDescription(description)) return parameterError;
  *out = nullptr;
  // Listed from the start with type 0; takeImage fills in the real type.
  const SharedSequence sequence = newSequence(0);
  if (const ErrorCode error = setUpDecompression(
          *sequence,
          {description, data, size, port, device, source, matrix, mode, accuracy, codec})) {
    disposeSequence(sequence.get());
    return error;
  }
  sequence->clipRegion = clip;
  sequence->callFlags = flags;
  // A parent that is null or no longer listed is ignored, and the sequence starts on its own. The
  // color and detour are copied as they are now. Only the link from child to parent is made here.
  if (const SharedSequence above = findSequence(parent)) {
    sequence->parentSequence = parent;
    sequence->opColor = above->opColor;
    sequence->detour = above->detour;
  }
  // With a transcoder, size and data describe the untranscoded image, which the sequence's codec
  // can't read. So the size isn't noted, and the examination gets null.
  if (!sequence->transcoder) sequence->dataSize = size;
  const ErrorCode examined = examine(*sequence, sequence->transcoder ? nullptr : data);
  if (examination) *examination = examined;
  *out = sequence.get();
  return noError;
}

ErrorCode startExtended(ImageSequence* out, ImageDescription** description, const void* data,
                        std::int32_t size, DrawingPort* port, GraphicsDevice** device,
                        const Rectangle* source, const TransformMatrix* matrix, std::int16_t mode,
                        ScanRegion** clip, std::uint16_t flags, std::uint32_t accuracy,
                        CodecChoice codec) {
  // With no examination pointer, an error of the examination is dropped and the start still
  // succeeds.
  return beginImageSequence(out, description, data, size, port, device, source, matrix, mode, clip,
                            flags, accuracy, codec, nullptr, nullptr);
}

ErrorCode startWithoutData(ImageSequence* out, ImageDescription** description, DrawingPort* port,
                           GraphicsDevice** device, const Rectangle* source,
                           const TransformMatrix* matrix, std::int16_t mode, ScanRegion** clip,
                           std::uint16_t flags, std::uint32_t accuracy, CodecChoice codec) {
  return startExtended(out, description, nullptr, 0, port, device, source, matrix, mode, clip,
                       flags, accuracy, codec);
}

constexpr Implementation operations[] = {
    implements<BeginImageSequence, beginImageSequence>(),
    implements<StartDecompressionSequenceExtended, startExtended>(),
    implements<StartDecompressionSequence, startWithoutData>(),
};
const OperationList sequenceStartOperations{operations};

}  // namespace

// The image comes first because the default source rectangle is read from the sequence's
// description, which after transcoding is the converted one. On an error what was taken so far
// stays in the sequence, and the caller has to dispose of it.
ErrorCode setUpDecompression(Sequence& sequence, const DecompressionStart& start) {
  if (!isImageDescription(start.description)) return parameterError;
  if (const ErrorCode error = takeImage(sequence, start)) return error;
  if (const ErrorCode error = takeDestination(sequence, start)) return error;
  sequence.transferMode = start.mode;
  sequence.accuracy = start.accuracy;
  setGeometry(sequence, start.sourceRect ? *start.sourceRect : imageRectOf(sequence.description),
              start.matrix ? *start.matrix : identityMatrix);
  return noError;
}

}  // namespace lumenfold
