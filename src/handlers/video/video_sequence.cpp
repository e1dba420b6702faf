// The video handler's decompression sequence: how it is set up, and how one frame goes through it.
#include <lumenfold/codec_search.h>
#include <lumenfold/media.h>
#include <lumenfold/regions.h>

#include "drawing/ports/ports.h"
#include "handlers/video/video_handler.h"

namespace lumenfold {
namespace {

/// Of a codec's decompression flags.
constexpr std::uint32_t codecNeedsFramesInOrder = 0x2000;
constexpr std::uint16_t interlacedFrameFlag = 0x800;

/// Where the data lies, and what it is called, makes no difference to a codec.
bool describeSameImages(Handle one, Handle other) {
  // Works on a copy of the fixed record, so the handles being compared stay as they are while the
  // reference index and the name are blanked.
  const auto essence = [](Handle description) {
    ImageDescription image = **asImage(description);
    image.dataReferenceIndex = 0;
    std::ranges::fill(image.name, 0);
    return image;
  };
  // The fixed records are compared first, then whatever bytes each handle has beyond them. Handles
  // of different lengths come out unequal there, as the ranges differ in size.
  const ImageDescription a = essence(one), b = essence(other);
  return std::memcmp(&a, &b, sizeof a) == 0 &&
         std::ranges::equal(bytesOf(one).subspan(sizeof a), bytesOf(other).subspan(sizeof b));
}

}  // namespace

// ---- Where and how -----------------------------------------------------------------------------

/// Tracks that this one feeds keep its frames: they may be about to draw from them.
std::int32_t VideoHandler::invalidate(ScanRegion**) {
  if (consumers_.empty()) flushSequence();
  pictures_.portLost();
  stalled_ = false;
  synchronous_ = true;
  if (sequence_) ForgetBackgroundFill(sequence_);
  return noError;
}

// The image's bounds are fitted to trackRect_ first, and the track's matrix is applied to the
// result. An image of 320 by 240 in a track rectangle of 640 by 480 is thus doubled before
// trackMatrix_ has its say.
TransformMatrix VideoHandler::matrixFor(Handle description) const {
  const Rectangle bounds = imageBoundsOf(description);
  TransformMatrix matrix, toPort = trackMatrix_;
  SetMatrixRectToRect(&matrix, &bounds, &trackRect_);
  MultiplyMatrices(&toPort, &matrix);
  return matrix;
}

// Waiting frames are dealt with before the matrix changes under them. A sequence that refuses the
// new matrix is disposed of; the next decode then finds none and starts one, which gets its matrix
// from matrixFor.
void VideoHandler::sendMatrix() {
  invalidate();
  if (!sequence_) return;
  if (const TransformMatrix matrix = matrixFor(description_);
      SequenceSetMatrix(sequence_, &matrix) != noError)
    disposeSequence();
}

std::int32_t VideoHandler::setDimensions(FixedPoint width, FixedPoint height) {
  trackRect_ = trackRectOf(width, height);
  sendMatrix();
  return noError;
}

std::int32_t VideoHandler::setMatrix(const TransformMatrix* matrix) {
  if (!matrix) return parameterError;
  // An equal matrix must stop here: sendMatrix would take back the waiting frames for nothing.
  if (MatricesEqual(matrix, &trackMatrix_)) return noError;
  trackMatrix_ = *matrix;
  sendMatrix();
  return noError;
}

std::int32_t VideoHandler::setClip(ScanRegion** region, std::uint8_t* kept) {
  // The answer stays false on the early return, where the region isn't taken over and remains the
  // caller's. It turns true at the end, once clip_ owns the region. That return also keeps reset
  // from being handed the region it already holds.
  tell(kept, false);
  if (region == clip_.get() || (region && clip_ && RegionsEqual(region, clip_.get())))
    return noError;
  // What showed whole before needs no drawing when less of it shows.
  Rectangle destination = trackRect_;
  // This has to be compared with the old clip, so it comes before the reset. With a track
  // rectangle of 320 by 240 and an identity matrix, an old clip of just that rectangle only has
  // the sequence flushed; one that is a pixel wider goes through invalidate.
  MapShortRect(&trackMatrix_, &destination, nullptr);
  if (clip_ && (*clip_)->size == rectangularRegionSize && (*clip_)->box == destination) {
    flushSequence();
  } else {
    invalidate();
  }
  if (sequence_) SequenceSetClip(sequence_, region);
  clip_.reset(region);
  othersHaveSize_.reset();
  // With an empty clip nothing shows, so the queued frames are dropped. No region at all means no
  // clipping, and leaves the queue alone.
  if (region && RegionIsEmpty(region)) flushQueue(keepsChunks());
  tell(kept, true);
  return noError;
}

std::int32_t VideoHandler::setPort(DrawingPort* port, GraphicsDevice** device) {
  // A sequence is bound to the port and device it was started with, so it goes before they change.
  // The next decode starts another one on the new port.
  if (sequence_) disposeSequence();  // one that feeds others has none
  port_ = port;
  device_ = device;
  return invalidate();
}

bool VideoHandler::drawsOnScreen() const {
  return isPort(port_) && isOnScreen(&port_->bitmap) && !(hints_ & hintUseImageBuffer);
}

// Without a matte, a null mask and empty bounds are sent, so that clearing the matte also reaches
// a running sequence.
void VideoHandler::sendMatte() {
  const Rectangle bounds = matte_ ? (*matte_)->bounds : Rectangle{};
  if (sequence_) SequenceSetMask(sequence_, matte_, &bounds);
}

std::int32_t VideoHandler::setMatte(PixelMap** matte) {
  invalidate();
  matte_ = matte;
  sendMatte();
  return noError;
}

// Callers must take wasOpaque before they change the mode. The geometry is marked only when
// opacity flips, whereas the sequence is sent the mode each time.
void VideoHandler::modeChanged(bool wasOpaque) {
  if (wasOpaque != isOpaque()) markGeometryChanged(track_);
  invalidate();
  if (sequence_) SequenceSetTransferMode(sequence_, modeInForce().mode, &modeInForce().opColor);
}

std::int32_t VideoHandler::setGraphicsMode(std::int16_t mode, const RGBTriple* opColor) {
  if (media_) MediaMarkChanged(media_);
  const bool wasOpaque = isOpaque();
  // Without a colour, the former one is kept. While overrides_ has a mode of its own, the new one
  // is stored but not sent.
  mode_ = {mode, opColor ? *opColor : mode_.opColor};
  if (!overrides_.mode) modeChanged(wasOpaque);
  return noError;
}

std::int32_t VideoHandler::getGraphicsMode(std::int16_t* mode, RGBTriple* opColor) {
  tell(mode, mode_.mode);
  tell(opColor, mode_.opColor);
  return noError;
}

std::int32_t VideoHandler::getDrawFlags(std::uint32_t* flags) {
  tellOpaque(flags, isOpaque());
  return noError;
}

// ---- The sequence ------------------------------------------------------------------------------

/// Uncompressed frames depend on no others, and fail when they are given a buffer for nothing.
bool VideoHandler::isUncompressed() const {
  // Needs description_ to be set: startSequence copies it before asking for frameFlags, and decode
  // asks only once there is a sequence.
  return (*asImage(description_))->codecType == rawCodecType;
}

/// With those that the hints ask for.
std::uint16_t VideoHandler::frameFlags(std::uint16_t flags) const {
  if (hints_ & hintUseImageBuffer) flags |= frameFlag::useBuffer;
  if (hints_ & hintInterlace) flags |= interlacedFrameFlag;
  // Comes last, so that it takes away the buffer whether the caller or a hint asked for it.
  if (isUncompressed()) flags &= static_cast<std::uint16_t>(~frameFlag::useBuffer);
  return flags;
}

void VideoHandler::sendOptions() {
  using namespace sequenceOption;
  if (!sequence_) return;
  // Depends on the rate, so it has to be sent again when that changes. In a track with dependent
  // frames, and without the single field hint, rate 1 gives sharedTable, rate 0 gives
  // noScreenBuffer, and rate -1 gives both.
  const std::uint32_t options = (rate_ != 0 ? sharedTable : 0) |
                                (rate_ <= 0 && !allAreSyncSamples() ? noScreenBuffer : 0) |
                                (hints_ & hintSingleField ? forCodec : 0);
  // The last argument names all three options, so that those whose condition no longer holds are
  // turned off as well.
  SequenceSetFlags(sequence_, options, sharedTable | noScreenBuffer | forCodec);
}

/// Goes over to the image's description, if the sequence can.
bool VideoHandler::acceptsDescription(const InputImage& image) {
  if (!sequence_) return false;
  if (image.descriptionIndex == descriptionIndex_) return true;
  // Descriptions that differ only in reference or name are accepted without asking the codec.
  std::uint8_t accepted = describeSameImages(description_, image.description);
  if (!accepted &&
      SequenceAcceptsDescription(sequence_, asImage(image.description), &accepted) != noError)
    return false;
  // The index moves on only when description_ could be filled too. If either step fails, the final
  // comparison is false and decode starts a new sequence or asks for a restart.
  if (accepted && fillHandle(description_, image.description) == noError)
    descriptionIndex_ = image.descriptionIndex;
  return descriptionIndex_ == image.descriptionIndex;
}

std::int32_t VideoHandler::startSequence(const InputImage& image) {
  endSequence();
  // A copy of its own, because acceptsDescription later overwrites it with other descriptions.
  description_ = copyOfHandle(image.description);
  if (!description_) return memoryFullError;
  const FourCharacterCode type = (*asImage(image.description))->codecType;
  const CodecPreference preference = preferenceFor(type);
  const TransformMatrix matrix = matrixFor(image.description);
  const GraphicsMode& mode = modeInForce();
  // Held in a local until the start succeeds. On failure sequence_ stays null, as endSequence left
  // it, and the next frame tries again.
  ImageSequence sequence = nullptr;
  if (const ErrorCode error = StartDecompressionSequenceExtended(
          &sequence, asImage(image.description), image.data, image.size, port_, device_, nullptr,
          &matrix, mode.mode, clip_.get(), frameFlags(0), preference.accuracy, preference.codec))
    return error;
  sequence_ = sequence;
  descriptionIndex_ = image.descriptionIndex;
  SequenceSetTimeBase(sequence_, timeBase_);

  ComponentReference decompressor = 0;
  CodecInfoRecord info;
  FindCodecComponents(type, preference.codec, nullptr, &decompressor);
  // If the codec can't be looked up, it counts as needing its frames in order.
  codecNeedsOrder_ =
      LookUpCodecInfo(&info, type, decompressor ? decompressor : preference.codec) != noError ||
      info.decompressionFlags & codecNeedsFramesInOrder;
  if (matte_) sendMatte();
  // The start call took the mode but no colour, so a mode other than a plain copy, dither aside,
  // is sent again with its colour.
  if (mode.withoutDither() != sourceCopy)
    SequenceSetTransferMode(sequence_, mode.mode, &mode.opColor);
  sendOptions();
  for (auto& input : imageInputs_) input.second.attachTo(sequence_);
  return noError;
}

/// Takes back the frames that wait for their time.
void VideoHandler::flushSequence() {
  // Reports are collected first, so that frames already done don't count as in flight, and once
  // more below for those that the flush brings in.
  collectReports();
  lastDueTime_ = -1;
  if (queue_.framesInFlight() == 0) return;
  if (sequence_) FlushImageSequence(sequence_);
  for (const Consumer& consumer : consumers_)
    MediaHandlerFlushInput(consumer.handler, consumer.input);
  collectReports();
  if (!consumers_.empty()) pictures_.portLost();  // the picture is sent anew
}

void VideoHandler::endSequence() {
  // The order matters. Giving back codec memory needs sequence_ to be alive still, and so does the
  // flush. Reports are collected once more after the disposal, and only then are the remaining
  // flights forgotten.
  returnCodecMemory();
  flushSequence();
  if (sequence_) DisposeImageSequence(sequence_);
  collectReports();
  queue_.forgetFlights();
  sequence_ = nullptr;
  for (auto& input : imageInputs_) input.second.attachTo(nullptr);
  pictures_.sequenceEnded();
  descriptionIndex_ = 0;
  codecAnswer_ = 0;
}

void VideoHandler::disposeSequence() {
  endSequence();
  pictures_.portLost();
}

// ---- One frame ---------------------------------------------------------------------------------

/// A frame with a completion is scheduled; it can't have a new sequence.
std::int32_t VideoHandler::decode(const InputImage& image, std::uint16_t flags,
                                  const FrameTimeRecord& time,
                                  const CodecCompletionProc* completion, std::uint16_t& answer) {
  // Set at once, as several paths return without asking the codec.
  answer = 0;
  // A frame to be shown now must not be overtaken by scheduled ones, so those are taken back
  // first.
  if (!completion) flushSequence();
  if (!consumers_.empty()) return sendToConsumers(image, time, completion);
  if (!acceptsDescription(image)) {
    // Starting a sequence would end the present one, with its scheduled frames. The caller is told
    // to restart instead.
    if (completion) return codecRestartError;
    if (const std::int32_t error = startSequence(image)) return error;
  }
  // Nothing is built upon an uncompressed frame, so there is no use in decoding one without
  // showing it.
  if (flags & frameFlag::decodeOnly && isUncompressed()) return noError;
  flags = frameFlags(flags) | frameFlag::stopAfterAbort |
          (codecAborted_ ? frameFlag::resumeAfterAbort : 0);
  const ErrorCode error = RunDecompressionFrameWithParams(sequence_, image.data, image.size, flags,
                                                          &answer, completion, &time);
  // An abort makes the next call carry resumeAfterAbort, and a success ends that. Other errors
  // leave the state as it was.
  if (!error || error == codecAbortedError) codecAborted_ = error != noError;
  if (!error) codecAnswer_ = answer;
  return error;
}

/// The codec isn't told to wait for a time. One that draws by time asks its time base, and learns
/// when the frame began.
std::int32_t VideoHandler::timeOf(std::int32_t sample, TimeValue movieTime, FrameTimeRecord& time) {
  SampleTiming timing;
  if (const std::int32_t error = SampleTableSampleToTime(delegate, sample, &timing)) return error;
  // From the media's scale to the movie's: 100 units at 3000 a second are 100 * 600 / 3000 = 20 at
  // 600. The product is taken in 64 bits, and a scale of zero counts as 1.
  const TimeValue duration =
      clampedTo32Bits(std::int64_t{timing.duration} * movieScale_ / std::max(mediaScale_, 1));
  const auto edit = editAt(movieTime);
  const FrameTimes times = edit ? timesOf(timing, *edit, movieTime) : FrameTimes{};
  // A frame cut by its edit has a virtual start before its value. If such a frame of 20 has lost
  // its first half and starts at 0, it ends at 10, and its virtual start is -10 with a duration of
  // 20.
  time = {.value = times.start,
          .scale = movieScale_,
          .frameDuration = duration,
          .recordSize = sizeof time,
          .frameNumber = sample,
          .frameFlags = frameHasVirtualStart,
          .virtualStart = {times.displayStart, times.end - times.displayStart}};
  return noError;
}

std::int32_t VideoHandler::decodeNow(std::int32_t sample, TimeValue movieTime, std::uint16_t flags,
                                     std::uint16_t& answer) {
  SampleData data;
  FrameTimeRecord time;
  if (const std::int32_t error = timeOf(sample, movieTime, time)) return error;
  if (const std::int32_t error = loadSample(sample, data)) return error;
  const std::int32_t error = decode(data.image, flags, time, nullptr, answer);
  if (!error) pictures_.decoded(sample, answer & frameOutFlag::usedBuffer);
  // After a failure, what the buffer holds can't be counted on.
  if (error && flags & frameFlag::useBuffer) pictures_.bufferLost();
  return error;
}

std::int32_t VideoHandler::readIntoScratch(const SampleLocation& location) {
  InstanceReference dataHandler = 0;
  std::int32_t offset = 0;
  if (const std::int32_t error =
          SampleTableGetChunk(delegate, location.place.chunk, nullptr, &offset))
    return error;
  if (const std::int32_t error =
          SampleTableGetChunkDataHandler(delegate, location.place.chunk, &dataHandler))
    return error;
  if (offset < 0) return parameterError;
  // The size is checked against the data before memory is set aside for it.
  if (const std::int32_t error = checkThatDataHolds(delegate, location.place.chunk, location.size))
    return error;
  if (!makeRoom(scratch_, location.size)) return memoryFullError;
  // A chunk at 4096 with the sample 512 bytes into it is read from 4608. There is no completion to
  // wait for: loadSample hands the bytes out as soon as this returns. They last until the next
  // read into scratch_.
  return DataHandlerScheduleRead(dataHandler, scratch_.get(),
                                 clampedTo32Bits(std::int64_t{offset} + location.offsetInChunk),
                                 location.size, 0, nullptr, nullptr);
}

/// From its chunk when that is in memory or on its way; otherwise the sample alone is read.
std::int32_t VideoHandler::loadSample(std::int32_t sample, SampleData& data) {
  SampleLocation location;
  InputImage& image = data.image;
  if (const std::int32_t error = locateSample(delegate, sample, location)) return error;
  image = {location.place.descriptionIndex, nullptr, nullptr, location.size};
  if (const std::int32_t error =
          SampleTableGetDescription(delegate, image.descriptionIndex, &image.description))
    return error;
  if (!isImageDescription(image.description)) return badMovieAtomError;

  // Asked before the chunk may be loaded below, so that only a chunk this call brought in is
  // marked keepCached.
  const bool wasHeld = chunks_.isHeld(location.place.chunk);
  data.chunk = chunks_.find(location.place.chunk);
  // An error is passed over here: without a chunk, the sample is read alone.
  if (!data.chunk && keepsChunks()) chunks_.load(location.place.chunk, nullptr, data.chunk);
  // Another description may end the sequence, and its codec's memory with it.
  if (data.chunk && data.chunk->borrowed && image.descriptionIndex != descriptionIndex_)
    data.chunk.reset();
  if (data.chunk && !wasHeld) data.chunk->keepCached = true;
  if (data.chunk && !data.chunk->unreadable) {
    // A failure is remembered in the chunk, so that later samples from it go straight to the
    // scratch read.
    data.chunk->unreadable = chunks_.complete(*data.chunk) != noError;
    // The bytes lie inside the chunk, so data has to keep it for as long as the image is used.
    if (!data.chunk->unreadable)
      image.data = data.chunk->bytesAt(location.offsetInChunk, location.size);
  }
  if (image.data) return noError;
  const std::int32_t error = readIntoScratch(location);
  image.data = scratch_.get();
  return error;
}

}  // namespace lumenfold
