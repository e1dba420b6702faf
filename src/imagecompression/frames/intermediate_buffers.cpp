/*
 * Finds, makes and disposes of the offscreen buffer that a sequence decodes into, and of the
 * chained sequence that may draw the buffer onward. A preparation first tries to keep what there
 * is, then goes through the wanted formats with and without a chain until one works. A chain is
 * begun before its buffer exists, so that its codec can supply the memory, and is attached last.
 * Preflight marks the buffer stale, which allows it to be kept; each preparation clears the mark.
 * A preparation that fails leaves neither buffer nor chain.
 */
#include "imagecompression/frames/intermediate_buffers.h"

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {
namespace {

// ---- A format that the buffer might have -------------------------------------------------------

struct Candidate {
  // Compared with the present buffer's shape to decide whether that one can serve again.
  BufferShape shape;
  ColorLookupTable** colors = nullptr;  // null: the usual ones
  // Owns the table that colors may point to, so it has to live as long as colors is used.
  OwnedRecord<ColorLookupTable> imageColors;
  OwnedRecord<ImageDescription> description;  // of the buffer, for a chained sequence
};

/// The image's own table gets a new seed with every copy, but never changes.
void chooseColors(const Sequence& sequence, const PixelMap& destination, Candidate& candidate) {
  const FourCharacterCode format = candidate.shape.format;
  const int bits = bitsPerPixel(format);
  // Deeper formats and greys get no table: colors stays null.
  if (bits > 8 || isGreyDepth(format)) return;
  if (sequence.answer.can(codecCan::mapColors) && formatOf(destination) == format &&
      needsColorMapping(sequence, destination, format)) {
    // With several screens no single device's table would do, so colors stays null.
    if (!sequence.spansDevices) candidate.colors = mapOf(currentDevice()).colorTable;
  } else if (bits == bitsOfDepth(sequence.depth)) {
    candidate.imageColors = colorsOf(sequence.description);
    candidate.colors = candidate.imageColors.get();
    // Returns before the seed goes into the shape. With a new seed for every copy, the shape would
    // differ each time and no buffer could ever be kept.
    return;
  } else if (bits == mapOf(currentDevice()).pixelSize) {
    candidate.colors = mapOf(currentDevice()).colorTable;
  }
  candidate.shape.colorSeed = colorSeedOf(candidate.colors);
}

// A candidate without a description means that memory ran out; the callers have to test for it.
Candidate candidateFor(const Sequence& sequence, const BufferRequest& request,
                       FourCharacterCode format) {
  Candidate candidate{{.format = format, .width = request.width, .height = request.height}};
  chooseColors(sequence, request.destination, candidate);
  candidate.description.reset(newClearedRecord<ImageDescription>());
  if (!candidate.description) return candidate;
  // The format does double duty below. A layout code becomes the codec type with depth 0; any
  // other format is itself the depth of raw pixels, so 32 gives raw data of depth 32.
  const ImageDescription& image = **sequence.description;
  **candidate.description = {.size = imageDescriptionSize,
                             .codecType = isLayoutCode(format) ? format : rawCodecType,
                             .spatialQuality = normalQuality,
                             .width = static_cast<std::int16_t>(request.width),
                             .height = static_cast<std::int16_t>(request.height),
                             .horizontalResolution = image.horizontalResolution,
                             .verticalResolution = image.verticalResolution,
                             .depth = static_cast<std::int16_t>(isLayoutCode(format) ? 0 : format),
                             .colorTableId = noColorTableId};
  SetDescriptionColorTable(candidate.description.get(), candidate.colors);
  // The table of four greys has the seed of another standard table: only its id names it.
  if (std::int16_t& id = (*candidate.description)->colorTableId; candidate.imageColors && id > 0) {
    const std::int16_t imageId = (*sequence.description)->colorTableId;
    // An image id above 0 is taken over. Otherwise the depth names the table: id -1 at depth 2
    // gives 2. If the image's id is colorTableFollowsId, the id set above stays.
    if (imageId != colorTableFollowsId) id = imageId > 0 ? imageId : sequence.depth;
  }
  return candidate;
}

// ---- The chained sequence ----------------------------------------------------------------------

/// Codecs of other people could go on chaining for ever.
bool mayChainDeeper(const Sequence& sequence) {
  constexpr int longestChain = 3;
  // Counts the sequence itself and all above it. With two parents the length is 3 and one more
  // link is allowed; with three it is 4 and chaining stops.
  int length = 1;
  for (SharedSequence above = parentOf(sequence); above; above = parentOf(*above)) ++length;
  return length <= longestChain;
}

bool refusesScreenBuffers(const Sequence& sequence) {
  return sequence.options & sequenceOption::noScreenBuffer;
}

/// Null when nobody can draw such a buffer.
ImageSequence startChain(Sequence& sequence, const BufferRequest& request,
                         const Candidate& candidate, ErrorCode& error) {
  const void* const noDataYet = fromWord<const void*>(-1);
  ImageSequence chain = nullptr;
  ErrorCode examination = noError;
  // Two results come back: error tells whether there is a chain at all, examination whether it can
  // draw such a buffer. A chain that fails the second test exists and has to be disposed of.
  error = BeginImageSequence(&chain, candidate.description.get(), noDataYet, 0, sequence.port,
                             sequence.device, request.sourceRect, request.matrix, request.mode,
                             request.clip, 0, sequence.accuracy, CodecChoiceAny, &sequence,
                             &examination);
  if (error != noError) return nullptr;
  chain->clipRegion = nullptr;  // each frame brings its own
  const bool wantsScreen = chain->answer.can(codecCan::wantScreen);
  // Noted even if the chain is turned down just below for wanting the screen. disposeWorld() keeps
  // the mark, and mustBeGivenUp() later judges by it.
  if (examination == noError && wantsScreen) sequence.buffer.onScreen = true;
  if (examination == noError && !(wantsScreen && refusesScreenBuffers(sequence))) return chain;
  // This is noError when only the wish for the screen stood in the way; tryCandidate() turns that
  // into memoryFullError.
  error = examination;
  disposeSequence(chain);
  return nullptr;
}

void attachChain(Sequence& sequence, ImageSequence chain) {
  if (!chain) return;
  // The world may be lower than the image, as it can hold just a band. If 480 lines were asked for
  // and the world has 64, the chain's description gets height 64 and its data size is 64 rows.
  const PixelMap& buffer = mapOf(*sequence.buffer.world);
  (*chain->description)->height = static_cast<std::int16_t>(heightOf(buffer.bounds));
  chain->dataSize = buffer.bytesPerRow() * heightOf(buffer.bounds);
  // The chain is complete before it becomes visible to others under the lock.
  const SequenceLock lock(sequenceMutex);
  sequence.chainedSequence = chain;
}

// ---- The buffer --------------------------------------------------------------------------------

DrawingPort* worldOverLentMemory(Sequence& chain, CodecDecompressParams& params,
                                 FourCharacterCode format) {
  const InstanceReference codec = chain.codecInstance;
  // The record joins the list before the codec is called, because its address goes along with the
  // notice procedure. Every failure below takes it out again.
  CodecMemoryRecord& record = chain.codecMemory.emplace_front();
  // Cleared so that a codec which reports success without giving memory is found out by the test
  // below.
  params.destinationPixMap.base = nullptr;
  DrawingPort* world = nullptr;
  if (CodecNewImageBufferMemory(codec, &params, 0, CodecMemoryNotice, toWord(&record)) == noError &&
      params.destinationPixMap.base) {
    const PixelMap& lent = params.destinationPixMap;
    record = {lent.base, codec};
    if (NewOffscreenWorldExtended(&world, format, &params.sourceRect, nullptr, nullptr, 0,
                                  lent.base, lent.bytesPerRow()) == noError)
      return world;
    // No world could be laid over the memory, so it goes back to the codec before its record is
    // dropped.
    CodecDisposeMemory(codec, lent.base);
  }
  chain.codecMemory.pop_front();
  return nullptr;
}

/// The codec that is to read the buffer knows best where it should lie.
void askChainForBuffer(Sequence& chain, const BufferRequest& request, FourCharacterCode format,
                       IntermediateBuffer& buffer) {
  const InstanceReference codec = chain.codecInstance;
  const Rectangle bounds = rectOfSize(request.width, request.height);
  // Describes a plain copy to the codec: source and destination are the same rectangle, and the
  // matrix is the identity.
  CodecDecompressParams params{.sequence = &chain,
                               .description = chain.description,
                               .capabilities = &chain.capabilities,
                               .port = chain.port,
                               .destinationPixMap = LockedPixels(request.destination).forCodec(),
                               .sourceRect = bounds,
                               .matrix = &identityMatrix,
                               .accuracy = normalQuality,
                               .transferMode = ditherCopy,
                               .destinationRect = bounds,
                               .bufferWidth = request.width,
                               .bufferHeight = request.height};
  DrawingPort* world = nullptr;
  // A codec that makes whole buffers is asked first. If it can't or fails, it may still lend bare
  // memory, over which a world is laid here.
  if (CanDoRequest(codec, CodecNewImageBuffer.selector) > 0 &&
      CodecNewImageBuffer(codec, &params, &world, request.generous) == noError && world) {
    // Tells disposeWorld() to give the world back to this codec. For lent memory maker stays
    // unset, since the world itself was made here.
    buffer.maker = codec;
  } else if (CanDoRequest(codec, CodecNewImageBufferMemory.selector) > 0) {
    world = worldOverLentMemory(chain, params, format);
  } else {
    // A failed call may have left something in world, which must not pass for a buffer.
    world = nullptr;
  }
  buffer.world = world;
  buffer.fromCodec = world != nullptr;
}

void disposeWorld(Sequence& sequence) {
  IntermediateBuffer& buffer = sequence.buffer;
  if (DrawingPort* world = std::exchange(buffer.world, nullptr)) {
    // The thread must not go on with a port that is about to vanish, so the sequence's own port
    // takes its place first.
    if (threadCurrentPort() == world) SetCurrentPortAndDevice(sequence.port, sequence.device);
    if (buffer.maker != 0) {
      CodecDisposeImageBuffer(buffer.maker, world);
    } else {
      DisposeOffscreenWorld(world);
    }
  }
  // Everything about the buffer goes back to its defaults, shape and maker included; only onScreen
  // outlasts the world.
  buffer = {.onScreen = buffer.onScreen};
}

ErrorCode makeWorld(Sequence& sequence, const BufferRequest& request, const Candidate& candidate,
                    ImageSequence chain) {
  IntermediateBuffer& buffer = sequence.buffer;
  const FourCharacterCode format = candidate.shape.format;
  // The old world goes first, so that both needn't fit in memory at once.
  disposeWorld(sequence);
  // Only layout codes are offered to the chain's codec; plain pixel formats go straight to the
  // offscreen world below.
  if (chain && isLayoutCode(format)) askChainForBuffer(*chain, request, format, buffer);
  // Also the way out when the codec has declined. The world may turn out lower than
  // request.height, though not below the minimum that is passed on.
  if (!buffer.world)
    if (const ErrorCode error = NewBandOffscreen(
            &buffer.world, request.width, request.height, request.minimumHeight, request.heightStep,
            format, candidate.colors, request.device, request.worldFlags, request.generous))
      return error;
  // Recorded only once a world exists; after a failure the shape stays cleared by disposeWorld().
  buffer.shape = candidate.shape;
  return noError;
}

// Order matters: the chain is begun first, since makeWorld() may ask its codec for the buffer, and
// is attached only when the world stands.
ErrorCode tryCandidate(Sequence& sequence, const BufferRequest& request, FourCharacterCode format,
                       bool chaining, bool& made) {
  const Candidate candidate = candidateFor(sequence, request, format);
  if (!candidate.description) return memoryFullError;
  ErrorCode error = noError;
  const ImageSequence chain = chaining ? startChain(sequence, request, candidate, error) : nullptr;
  if (chaining && !chain) return error != noError ? error : memoryFullError;
  // A world of the same shape is used again, and made stays false.
  made = !sequence.buffer.world || sequence.buffer.shape != candidate.shape;
  if (made && (error = makeWorld(sequence, request, candidate, chain)) != noError) {
    // The chain isn't attached yet, so nobody else would dispose of it.
    disposeSequence(chain);
    return error;
  }
  attachChain(sequence, chain);
  return noError;
}

ErrorCode tryAllCandidates(Sequence& sequence, const BufferRequest& request, bool& made) {
  const bool chainFirst = request.options != 0;
  ErrorCode error = memoryFullError;
  // Options of 0 try all formats without a chain first, then with one. Any option turns the order
  // round, and mustChainBuffer drops the turn without a chain altogether.
  for (const bool chaining : {chainFirst, !chainFirst}) {
    if (chaining ? !mayChainDeeper(sequence) : (request.options & mustChainBuffer) != 0) continue;
    for (const FourCharacterCode format : request.formats)
      if ((error = tryCandidate(sequence, request, format, chaining, made)) == noError)
        return noError;
  }
  // The error of the last attempt, or memoryFullError if there was none.
  return error;
}

// ---- Keeping what there is ---------------------------------------------------------------------

bool mustBeGivenUp(Sequence& sequence) {
  const Sequence* chain = sequence.chainedSequence;
  // The chain is wrong in two cases: it wants the screen and the sequence refuses that, or it
  // doesn't want it although the sequence would now allow it.
  const bool wrongKindOfChain =
      chain && sequence.buffer.onScreen &&
      refusesScreenBuffers(sequence) == chain->answer.can(codecCan::wantScreen);
  // The loss of the screen is tested first, so that its flag is cleared whatever the other tests
  // say. A buffer that is not stale has had no preflight since it was prepared, and memory from a
  // codec is of no use without its chain.
  return sequence.reports.screenLost.exchange(false) || !sequence.buffer.stale ||
         !sequence.buffer.world || sequence.last.hadMatte != (sequence.maskPixMap != nullptr) ||
         wrongKindOfChain || (sequence.buffer.fromCodec && !chain);
}

// False for a buffer without a chain. Such a buffer isn't lost by that: tryCandidate() can still
// take it over if the shape agrees.
bool chainStillFits(Sequence& sequence, const BufferRequest& request) {
  const ImageSequence chain = sequence.chainedSequence;
  if (!chain || chain->transferMode != request.mode) return false;
  return std::ranges::any_of(request.formats, [&](FourCharacterCode format) {
    const Candidate candidate = candidateFor(sequence, request, format);
    if (!candidate.description || candidate.shape != sequence.buffer.shape) return false;
    (*candidate.description)->height = (*chain->description)->height;  // that of its last band
    // Starts at 0, so a call that fails without an answer counts as a refusal.
    std::uint8_t accepted = 0;
    SequenceAcceptsDescription(chain, candidate.description.get(), &accepted);
    return accepted != 0;
  });
}

ErrorCode keepOrMake(Sequence& sequence, const BufferRequest& request, bool& made) {
  if (mustBeGivenUp(sequence)) disposeIntermediateBuffer(sequence);
  if (chainStillFits(sequence, request)) return noError;
  // From here on a new buffer would be needed, which these flags forbid.
  if (sequence.callFlags & (frameFlag::transferOnly | frameFlag::noNewBuffer))
    return codecRestartError;
  if (request.formats.empty()) return parameterError;
  // The description holds both sizes in 16 bits: 32767 passes, 32768 is refused.
  if (request.width > INT16_MAX || request.height > INT16_MAX) return memoryFullError;
  // A chain that no longer fits takes its buffer with it. A buffer without a chain stays for
  // tryCandidate() to compare.
  if (sequence.chainedSequence) disposeIntermediateBuffer(sequence);
  return tryAllCandidates(sequence, request, made);
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode prepare(Sequence& sequence, const PixelMap* destination, std::uint32_t options,
                  std::int32_t width, std::int32_t height, std::int32_t bandMinimum,
                  std::int32_t bandIncrement, FourCharacterCode** formats, GraphicsDevice** device,
                  std::uint32_t worldFlags, bool generous, std::uint8_t* outMade,
                  const TransformMatrix* matrix, ScanRegion** clip) {
  if (!destination || !sequence.ownedDescription) return parameterError;
  // A codec that blends by itself has applied the transfer mode already, so the request below asks
  // for ditherCopy instead; otherwise the mode would be applied twice.
  const bool codecBlends =
      !isCopyMode(sequence.transferMode) && sequence.answer.can(codecCan::transferModes);
  const std::vector<FourCharacterCode> list = formatsIn(formats);
  bool made = false;
  // The height is at least one band: 10 lines with a minimum of 16 become 16.
  const ErrorCode error = prepareIntermediateBuffer(
      sequence,
      {*destination, options, width, std::max(height, bandMinimum), bandMinimum, bandIncrement,
       list, device, worldFlags, generous, nullptr, matrix,
       codecBlends ? std::int16_t{ditherCopy} : sequence.transferMode, clip},
      made);
  sequence.preflightPending = true;  // the next frame has to find out how its image lies there
  if (outMade) *outMade = made;
  return error;
}

ErrorCode answerWorld(DrawingPort* world, DrawingPort** out) {
  // Having no buffer is an error too, and the caller's variable then keeps its old value.
  if (!world || !out) return parameterError;
  *out = world;
  return noError;
}

ErrorCode getBuffer(Sequence& sequence, DrawingPort** out) {
  return answerWorld(sequence.buffer.world, out);
}
ErrorCode getBufferInUse(Sequence& sequence, DrawingPort** out) {
  // A buffer that exists but isn't needed by the codec is answered like a missing one.
  return answerWorld(sequence.answer.needsBuffer ? sequence.buffer.world : nullptr, out);
}
ErrorCode getPreviousFrameBuffer(Sequence& sequence, DrawingPort** out) {
  sequence.compression.previousFrameIsBlank = false;  // the client may fill it
  return answerWorld(sequence.compression.previousFrameBuffer.get(), out);
}

constexpr Implementation operations[] = {
    implements<PrepareIntermediateBuffer, onSequence<prepare>>(),
    implements<DisposeIntermediateBuffer, onSequence<disposeIntermediateBuffer>>(),
    implements<GetIntermediateBuffer, onSequence<getBuffer>>(),
    implements<GetIntermediateBufferInUse, onSequence<getBufferInUse>>(),
    implements<GetPreviousFrameBuffer, onSequence<getPreviousFrameBuffer>>(),
};
const OperationList intermediateBufferOperations{operations};

}  // namespace

ErrorCode prepareIntermediateBuffer(Sequence& sequence, const BufferRequest& request, bool& made) {
  made = false;
  const ErrorCode error = keepOrMake(sequence, request, made);
  if (error != noError) disposeIntermediateBuffer(sequence);
  // Cleared after failures as well. A second preparation without a preflight in between therefore
  // gives up the buffer and starts anew.
  sequence.buffer.stale = false;
  return error;
}

void disposeIntermediateBuffer(Sequence& sequence) {
  // Queued frames may still depend on the buffer, so they are flushed before the world and then
  // the chain go.
  flushSequence(sequence);
  disposeWorld(sequence);
  disposeChain(sequence);
}

void disposeChain(Sequence& sequence) {
  // Carried across the disposal, so that losing the chain doesn't change whether the buffer may be
  // kept.
  const bool stale = sequence.buffer.stale;
  disposeSequence(sequence.chainedSequence);
  sequence.buffer.stale = stale;
}

bool needsColorMapping(const Sequence& sequence, const PixelMap& destination,
                       FourCharacterCode format) {
  const int id = (*sequence.description)->colorTableId;
  // Compared as int, so a negative id counts as small and not as a table of the image's own.
  const bool ownColors = id == colorTableFollowsId || id > static_cast<int>(firstOwnColorSeed);
  // Destinations deeper than 8 bits need no mapping. At 8 bits, a standard image whose format is 8
  // needs none if the destination's table has seed 8; any other seed calls for it.
  return destination.pixelSize <= 8 && (ownColors || colorSeedOf(destination.colorTable) != format);
}

std::vector<FourCharacterCode> formatsIn(FourCharacterCode** list) {
  if (!list) return {};
  const FourCharacterCode* first = *list;
  const FourCharacterCode* end = first + bytesOf(asHandle(list)).size() / sizeof *first;
  // The list ends at the first 0 or, without one, at the end of the handle: 32, 16, 0, 8 yields 32
  // and 16.
  return {first, std::find(first, end, 0)};
}

}  // namespace lumenfold
