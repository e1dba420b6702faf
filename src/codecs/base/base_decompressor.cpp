// The base decompressor: it turns the manager's requests, and the events of a band queue, into the
// requests of base_decompressor.h to its target.

#include <lumenfold/base_decompressor.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/time_bases.h>

#include <memory>

#include "codecs/base/lateness.h"
#include "imagecompression/codec_support.h"

namespace lumenfold {
namespace {

constexpr std::int32_t componentVersion = 0x20000;

struct Band {
  BandDecodeRecord record = {};
  Rectangle destinationRect = {};
  std::unique_ptr<std::uint8_t[]> storage;

  // Points the record at the rectangle's top left pixel. With bounds from (10, 20), a rectangle
  // from (12, 24), 200 bytes a row and 16 bits a pixel, the offset is 2 * 200 + (4 * 16 >> 3) =
  // 408. Below 8 bits it rounds down to the byte that holds the pixel.
  void aimAt(const PixelMap& map) {
    record.rowBytes = static_cast<std::int16_t>(map.rowBytes);
    const Word offset = Word{destinationRect.top - map.bounds.top} * record.rowBytes +
                        ((destinationRect.left - map.bounds.left) * map.pixelSize >> 3);
    record.destinationAddress = fromWord<std::uint8_t*>(toWord(map.base) + offset);
  }
};

/// Sends BandQueueClosing from the client's deferred tasks, once for all stops until then.
class ClosingNotice : DeferredTask {
 public:
  // Keeps a reference to the owner's target, not a copy, so a target set later is the one that
  // gets the notice.
  explicit ClosingNotice(const InstanceReference& target)
      : DeferredTask{nullptr,
                     [](DeferredTask* task) { static_cast<ClosingNotice*>(task)->deliver(); }},
        target_(target) {}

  void post() {
    // Only the post that turns the flag from false to true queues the task, so it is never queued
    // twice.
    if (!outstanding_.exchange(true)) DeferredTaskQueue(this);
  }
  // Runs as the deferred task or straight from the destructor, where the task may still be waiting
  // and has to be taken out. The flag is cleared after that, or a post in between could queue a
  // task that is then removed unheard. It is cleared before the target is called, so that a stop
  // during the call is posted anew.
  void deliver() {
    if (!outstanding_) return;
    DeferredTaskDequeue(this);
    outstanding_ = false;
    BandQueueClosing(target_);
  }

 private:
  const InstanceReference& target_;
  std::atomic<bool> outstanding_ = false;
};

class BaseDecompressor final : BandDrawer {
 public:
  // Closing the queue may still post a notice, so the notice is delivered second, while the object
  // is whole. Both belong in the body: lateness_ and closingNotice_ are declared after queue_ and
  // would be destroyed before it, though its callbacks use them.
  ~BaseDecompressor() {
    queue_.close();
    closingNotice_.deliver();
  }

  std::int32_t open(InstanceReference self) { return setTarget(self); }
  std::int32_t setTarget(InstanceReference target) {
    target_ = target;
    return noError;
  }

  std::int32_t preflight(CodecDecompressParams* request);
  std::int32_t decompressBand(CodecDecompressParams* request);
  std::int32_t busy(ImageSequence) { return queue_.busy(); }
  std::int32_t flush() { return queue_.flush(); }
  std::int32_t dropQueuedFrame(std::int32_t which) { return queue_.drop(which); }

 private:
  std::int32_t makeBands();
  std::int32_t startAndSubmit(CodecDecompressParams& request);
  std::int32_t refuse(const CodecDecompressParams& request, std::int32_t error);

  ErrorCode drawBand(int slot, const PixelMap* destination) override;
  void cancelBand(int slot) override {
    FinishBand(target_, &bands_[slot].record, frameWithdrawnError, 0);
  }
  void queueStarted() override {
    lateness_.reset();
    BandQueueOpening(target_);
  }
  void queueStopped(bool atOnce) override {
    if (!atOnce) return closingNotice_.post();
    BandQueueClosing(target_);
  }
  bool isTooLate(const QueuedBand* ended, const QueuedBand& oldest, const QueuedBand& next,
                 const QueuedBand& newest) override {
    return lateness_.isTooLate(queue_.timeBase(), ended, oldest, next, newest);
  }
  // A dropped band ends with noError, for dropping isn't a failure; a cancelled one gets
  // frameWithdrawnError.
  void skipLateBand(int slot) override {
    BandIsDropped(target_, &bands_[slot].record);
    FinishBand(target_, &bands_[slot].record, noError, 0);
    lateness_.bandWasDropped();
  }

  InstanceReference target_ = 0;
  bool hasBands_ = false, asynchronous_ = false;
  Band bands_[BandQueue::slotCount];   // each belongs to whoever has its slot
  std::recursive_mutex requestMutex_;  // one band request at a time; a report may bring the next
  BandQueue queue_{*this};
  Lateness lateness_;
  ClosingNotice closingNotice_{target_};
};

std::int32_t BaseDecompressor::makeBands() {
  BandCapabilityRecord needs{sizeof needs, 0, true};
  if (const std::int32_t error = ReportBandNeeds(target_, &needs)) return error;
  asynchronous_ = needs.asynchronousAllowed;
  for (int slot = 0; slot < BandQueue::slotCount; ++slot) {
    // Bands that may not work asynchronously need storage in the immediate slot alone.
    if (!asynchronous_ && slot != BandQueue::immediateSlot) continue;
    bands_[slot].storage.reset(new (std::nothrow) std::uint8_t[needs.bandStateSize]());
    if (!bands_[slot].storage) return memoryFullError;
  }
  // Set last: after a failed allocation the next preflight starts over, and reset frees what the
  // earlier attempt had allocated.
  hasBands_ = true;
  return noError;
}

std::int32_t BaseDecompressor::preflight(CodecDecompressParams* request) {
  if (const std::int32_t error = hasBands_ ? noError : makeBands()) return error;
  CodecCapabilities& can = *request->capabilities;
  can.capabilityFlags =
      asynchronous_ ? codecCan::workAsynchronously | codecCan::schedule | codecCan::accessScreen
                    : 0;
  // Minimum and increment are both the whole height, so an image isn't cut into smaller bands.
  can.bandMinimum = can.bandIncrement = (*request->description)->height;
  queue_.setSequence(request->sequence);
  // The target comes last, so that it finds the capabilities filled in and can still change them.
  return ExamineBandRequest(target_, request);
}

std::int32_t BaseDecompressor::decompressBand(CodecDecompressParams* request) {
  const std::lock_guard lock(requestMutex_);
  const bool admitted = queue_.admits(request->callFlags);
  if (admitted) tellProgress(request->progressProc, progressOpen);
  const std::int32_t result =
      admitted ? startAndSubmit(*request) : refuse(*request, codecAbortedError);
  tellProgress(request->progressProc, progressUpdate, fixedOne);
  tellProgress(request->progressProc, progressClose);
  return result;
}

// Takes a slot, lets the target start the band, and submits it to the queue. A request with a
// usable frame time is queued for later; without one, or with client procedures, it is submitted
// untimed.
std::int32_t BaseDecompressor::startAndSubmit(CodecDecompressParams& request) {
  // A client's procedures are only called while it waits.
  const bool callsClient = request.dataLoadingProc.procedure || request.progressProc.procedure;
  const FrameTimeRecord* when = callsClient ? nullptr : request.frameTime;
  // A timed band needs one of the slots that makeBands fills only for asynchronous targets. Before
  // a successful preflight there is no room at all, and the request is refused like one that finds
  // the queue full.
  const bool hasRoom = when ? hasBands_ && asynchronous_ : hasBands_;
  const std::optional<int> slot = hasRoom ? queue_.reserve(when) : std::nullopt;
  if (!slot) return refuse(request, frameQueueError);

  Band& band = bands_[*slot];
  // The whole record is replaced, so nothing of the slot's last band remains but its storage. The
  // target may choose another drop class in StartBand; it is read afterwards, when the band is
  // submitted.
  band.record = {.dataPointer = request.data,
                 .progressProc = request.progressProc,
                 .dataLoadingProc = request.dataLoadingProc,
                 .bandStorage = band.storage.get(),
                 .dropClass = neverDropBand};
  band.destinationRect = request.destinationRect;
  band.aimAt(request.destinationPixMap);
  if (const std::int32_t error = StartBand(target_, &request, &band.record, 0)) {
    // The slot is released after FinishBand, since from then on another request may take it and
    // overwrite the record.
    FinishBand(target_, &band.record, error, 0);
    queue_.release(*slot);
    return refuse(request, error);
  }

  const std::uint8_t* started = band.record.dataPointer;  // a timed band is soon another thread's
  const ErrorCode result = queue_.submit(*slot, request, when, band.record.dropClass);
  // Only a timed band is finished here; drawBand calls FinishBand itself for what it draws.
  if (when && result != noError) {
    FinishBand(target_, &band.record, result, 0);
    return refuse(request, result);
  }
  // Tells the caller how far the data was read: up to where StartBand left off for a timed band,
  // up to where the record stands after submitting for an untimed one.
  request.data = when ? started : band.record.dataPointer;
  return result;
}

// Reports the failure through the queue as well as returning it, so that a request which never got
// a slot is completed too.
std::int32_t BaseDecompressor::refuse(const CodecDecompressParams& request, std::int32_t error) {
  queue_.report(request, static_cast<ErrorCode>(error),
                completionFlag::finished | completionFlag::passedUp);
  return error;
}

// Aims the band again, because the destination given now may differ from the one at submission.
// The clock is noted just before decoding, and only for bands that can be dropped. A failed decode
// is still finished, with its error.
ErrorCode BaseDecompressor::drawBand(int slot, const PixelMap* destination) {
  Band& band = bands_[slot];
  band.aimAt(*destination);
  if (band.record.dropClass != neverDropBand) lateness_.bandBegins(queue_.timeBase());
  const std::int32_t result = DecodeBand(target_, &band.record);
  FinishBand(target_, &band.record, result, 0);
  return static_cast<ErrorCode>(result);
}

std::int32_t lacksInfo(BaseDecompressor&, CodecInfoRecord*) { return codecUnsupportedError; }

std::int32_t lacksSize(BaseDecompressor&, ImageDescription**, const std::uint8_t*, std::int32_t,
                       const DataLoadingProcRecord*, std::int32_t*) {
  return codecUnsupportedError;
}

}  // namespace

// Exported without name mangling, so that it can be found by its plain name. The table pairs
// selectors with methods of the decompressor, or with the two functions above that answer
// codecUnsupportedError.
extern "C" [[gnu::visibility("default")]] Word Base_CDComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Base = BaseDecompressor;
  using Table = ComponentSelectorTable<
      Base, componentVersion, Answers<TargetRequest, &Base::setTarget>,
      Answers<CodecGetInfo, lacksInfo>, Answers<CodecPreflightDecompress, &Base::preflight>,
      Answers<CodecBandDecompress, &Base::decompressBand>, Answers<CodecBusy, &Base::busy>,
      Answers<CodecGetCompressedImageSize, lacksSize>, Answers<CodecFlush, &Base::flush>,
      Answers<CodecDropQueuedFrame, &Base::dropQueuedFrame>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
