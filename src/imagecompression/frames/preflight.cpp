// Asking the codecs what they can do with a destination, and what follows from the answer.

#include "drawing/geometry/mapping.h"
#include "imagecompression/frames/frame.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/registry/codec_choice.h"

namespace lumenfold {
namespace {

using namespace codecCan;

/// The first generation of one vendor's codecs promises more than it keeps.
bool isUnreliable(const Frame& frame) {
  // The verdict needs everything at once: vendor, data type, both version numbers, and either a
  // strong enlargement or a picture spread over devices.
  const Sequence& sequence = frame.sequence;
  const CodecInfoRecord& info = frame.codec->info;
  const Rectangle &from = sequence.sourceRect, &to = sequence.destinationRect;
  // Exactly double doesn't count: 160 pixels drawn 320 wide pass, 321 wide do not. One direction
  // is enough.
  const bool enlarges = widthOf(to) > 2 * widthOf(from) || heightOf(to) > 2 * heightOf(from);
  return info.vendor == "rops"_4cc &&
         (sequence.codecType == "MPAK"_4cc || sequence.codecType == "jpeg"_4cc) &&
         info.version < 2 && sequence.codecChain.front().info.revision < 2 &&
         (enlarges || sequence.spansDevices);
}

// Edits the sequence's own record in place, so it has to run before takeAnswer copies that record
// and drawConclusions reasons from it.
void correctCapabilities(const Frame& frame, CodecCapabilities& capabilities) {
  std::uint32_t& flags = capabilities.capabilityFlags;
  // Without the scale bit, a scaled frame lacks an ability it needs, and drawConclusions sends it
  // through a buffer.
  if (isUnreliable(frame)) flags &= ~(workAsynchronously | scale);
  // The ability to mark changed pixels survives only if the caller allowed mask bits or the codec
  // marks them in any case.
  if (!(frame.sequence.options & sequenceOption::allowMaskBits) &&
      !(flags & alwaysMarkChangedPixels))
    flags &= ~markChangedPixels;
  // A minimum of 0 or less becomes 1. Negative extensions become 0, because drawConclusions takes
  // an extension other than 0 as a reason never to draw directly.
  capabilities.bandMinimum = std::max<std::int16_t>(capabilities.bandMinimum, 1);
  capabilities.extendWidth = std::max<std::int16_t>(capabilities.extendWidth, 0);
  capabilities.extendHeight = std::max<std::int16_t>(capabilities.extendHeight, 0);
}

/// A codec that writes greys can write an indexed destination; its colours are looked at later.
FourCharacterCode formatAmong(std::span<const FourCharacterCode> formats,
                              const PixelMap& destination) {
  // The codec's order decides: the first format that fits wins, even if an exact match comes
  // later. The result is the codec's format, which for greys differs from the destination's own.
  const FourCharacterCode own = formatOf(destination);
  const auto found = std::ranges::find_if(formats, [own](FourCharacterCode each) {
    return each == own || (isGreyDepth(each) && each == own + greyDepthOffset);
  });
  // 0 means that nothing fits, and drawConclusions then asks for a buffer.
  return found != formats.end() ? *found : 0;
}

/// What a codec must be able to do for this frame to be drawn directly.
std::uint32_t abilitiesNeeded(const Frame& frame) {
  const Sequence& sequence = frame.sequence;
  const PixelMap& destination = frame.destination.map();
  // The distance in bits from the left edge of the pixel map to the first pixel drawn. At 4 bits a
  // pixel, starting 3 pixels in gives 12, which is inside a byte; starting 2 pixels in gives 8,
  // which is not. Depths of 8 and more always land on a whole byte.
  const int firstBit =
      (sequence.destinationRect.left - destination.bounds.left) * destination.pixelSize;
  const ImageDescription& image = **sequence.description;
  std::uint32_t needed = 0;
  if (frame.scaleCode() != scaleCodeSame) needed |= scale;
  if (frame.isComplex()) needed |= transform;
  if (sequence.sourceRect != imageRectOf(sequence.description)) needed |= decodePart;
  if (firstBit % 8 != 0) needed |= startWithinByte;
  if (frame.matte) needed |= matte;
  if (!isCopyMode(sequence.transferMode)) needed |= transferModes;
  if (differsFromDevice(image.horizontalResolution, image.verticalResolution))
    needed |= ignoreResolution;
  return needed;
}

// Fills in the last three fields of the answer, so the formats and capabilities must already be in
// it.
void drawConclusions(const Frame& frame, PreflightAnswer& answer) {
  const Sequence& sequence = frame.sequence;
  const CodecCapabilities& can = answer.capabilities;
  const std::uint32_t needed = abilitiesNeeded(frame);
  // Here the codec writes more than the picture, wants to choose the buffer's size, or the
  // sequence takes its detour. No set of abilities makes up for that.
  const bool neverDirect = can.extendWidth != 0 || can.extendHeight != 0 ||
                           answer.can(chooseBufferSize) || sequence.detour.isTaken();
  const bool unreachable =
      needsWindowSystem(frame.destination.map()) && !answer.can(writeWindowSystemPixels);
  // Has to be set before needsBuffer, which tests it for 0.
  answer.chosenFormat = formatAmong(answer.formats, frame.destination.map());
  // Stricter than being able to draw directly: each need rules a plain copy out, even one the
  // codec can meet, except a differing resolution that it can ignore. A scaled frame is no plain
  // copy although the codec scales. Format, window system and devices aren't considered here, so
  // needsBuffer can be true as well.
  answer.isPlainCopy = !neverDirect && (needed & ~(can.capabilityFlags & ignoreResolution)) == 0;
  answer.needsBuffer = neverDirect || unreachable || sequence.spansDevices ||
                       answer.chosenFormat == 0 || (needed & ~can.capabilityFlags) != 0;
}

// Turns a successful preflight into the sequence's answer. Each step uses what the one before
// left, so the order matters.
void takeAnswer(Frame& frame, const CodecDecompressParams& params) {
  Sequence& sequence = frame.sequence;
  // Must compare before the answer is overwritten below, as that is where the previous codec's
  // instance is remembered.
  if (sequence.answer.codec != frame.codec->instance) disposeIntermediateBuffer(sequence);
  correctCapabilities(frame, sequence.capabilities);
  PreflightAnswer& answer = sequence.answer;
  // The whole answer is replaced, so fields not named here fall back to their defaults until
  // drawConclusions sets them.
  answer = {.codec = frame.codec->instance,
            .capabilities = sequence.capabilities,
            .formats = formatsIn(params.wantedFormats),
            .fillKind = params.fillKind,
            .fillValue = params.fillValue,
            .bufferWidth = params.bufferWidth,
            .bufferHeight = params.bufferHeight};
  // A wanted depth counts as one more format. It goes last, so formats from the codec's list are
  // preferred.
  if (const std::int16_t wanted = sequence.capabilities.wantedPixelSize; wanted > 0)
    answer.formats.push_back(static_cast<FourCharacterCode>(wanted));
  drawConclusions(frame, answer);
  sequence.buffer.preflighted = false;
  sequence.preflightPending = false;
}

}  // namespace

// The parameters point into the sequence and the frame, so they mustn't outlive either. What the
// codec writes through the capabilities pointer lands directly in the sequence.
CodecDecompressParams destinationParams(Frame& frame) {
  Sequence& sequence = frame.sequence;
  std::uint32_t conditions = codecCondition::firstBand | sequence.changes;
  // Until a frame has been drawn there is nothing to build on, so everything counts as changed.
  if (!sequence.drewFrame) conditions |= codecCondition::firstFrame | codecCondition::allChanged;
  if (sequence.spansDevices && sequence.firstDevicePass) conditions |= codecCondition::firstDevice;
  if (frame.hasFlag(frameFlag::catchUp)) conditions |= codecCondition::catchUp;
  return {.sequence = &sequence,
          .description = sequence.description,
          .data = frame.data,
          .bufferSize = frame.dataSize,
          .frameNumber = sequence.frameNumber,
          .stopLine = (*sequence.description)->height,
          .conditionFlags = conditions,
          .callFlags = sequence.callFlags,
          .capabilities = &sequence.capabilities,
          .progressProc = frame.progress.forCodec(),
          .completionProc = frame.completion,
          .dataLoadingProc = sequence.dataLoadingProc,
          .port = sequence.port,
          .destinationPixMap = frame.destination.forCodec(),
          .maskPixMap = frame.matte,
          .sourceRect = sequence.sourceRect,
          .matrix = &sequence.matrix,
          .accuracy = sequence.accuracy,
          .transferMode = sequence.transferMode,
          .frameTime = frame.request.operation.frameTime,
          .scaleCode = frame.scaleCode(),
          .matrixClass = static_cast<std::uint8_t>(sequence.matrixClass),
          .destinationRect = sequence.destinationRect,
          .sourcesSeed = sequence.sourcesSeed,
          .sourcesDataSeed = sequence.sourcesDataSeed,
          .sources = firstSourceOf(sequence),
          .secondaryTime = frame.request.operation.virtualStart,
          .optionBit4 = (sequence.options & sequenceOption::forCodec) != 0,
          .destinationPort = sequence.port,
          .bufferWidth = sequence.answer.bufferWidth,
          .bufferHeight = sequence.answer.bufferHeight};
}

// Asks one codec after another until one accepts, the choice runs out, or the only codec of the
// chain has refused.
ErrorCode preflight(Frame& frame) {
  Sequence& sequence = frame.sequence;
  for (CodecWish wish;; wish.amongAll = false) {
    ErrorCode error = noError;
    CodecChainEntry* const codec = chooseCodec(sequence, wish, error);
    if (!codec) return error;
    frame.codec = codec;
    // A new instance knows nothing of earlier frames. The change must be noted before
    // destinationParams, which copies the changes into the condition flags.
    if (sequence.codecInstance.exchange(codec->instance) != codec->instance)
      sequence.changes |= codecCondition::allChanged;
    CodecDecompressParams params = destinationParams(frame);
    // With several devices the clip isn't handed over as mask bits.
    if (!sequence.spansDevices) params.maskBits = reinterpret_cast<BitmapRecord*>(frame.clip);
    // Cleared for each try, so that a codec which leaves fields alone doesn't inherit those of the
    // one that refused.
    sequence.capabilities = {};
    error = errorOf(CodecPreflightDecompress(codec->instance, &params));
    // After a refusal the earlier answer stays as it was, still naming the codec it came from.
    if (error == noError) takeAnswer(frame, params);
    if (error == noError || sequence.codecChain.size() == 1) return error;
    // The mark is on the chain's entry, not in this loop, so it outlasts the call; nothing here
    // takes it back.
    codec->excluded = true;
  }
}

}  // namespace lumenfold
