// The video handler's settings, its table of requests, and its atom in 'minf':
//
//   'vmhd'  version and display flags (4), graphics mode (2), op colour (6)
#include "handlers/video/video_handler.h"

#include <lumenfold/codec_search.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/media.h>

#include "frame/ticks.h"
#include "handlers/reserved_requests.h"
#include "storage/record_byte_order.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode headerType = "vmhd"_4cc;
constexpr std::int32_t leastLookAhead = 1000;  // milliseconds
// The version is in the top byte of the same four bytes, so a header is written with version 0,
// whatever displayFlags_ has up there.
constexpr std::uint32_t displayFlagsMask = 0xFFFFFF;

/// A description without room for colours has none. The two ids read the same in both byte orders.
std::int32_t turnDescription(Handle description, bool (*turn)(RecordBytes)) {
  // The length is checked before any field is read or turned, so a handle that is too short is
  // refused unchanged.
  if (!isImageDescription(description)) return badMovieAtomError;
  if (GetHandleLength(description) == sizeof(ImageDescription) &&
      (*asImage(description))->colorTableId == colorTableFollowsId)
    (*asImage(description))->colorTableId = noColorTableId;
  // The standard handler looks after the fields that all descriptions have.
  const auto head = *static_cast<const SampleDescription*>(*description);
  const bool whole = turn(bytesOf(description));
  *static_cast<SampleDescription*>(*description) = head;
  return whole ? noError : badMovieAtomError;
}

}  // namespace

// The matrix member starts as all zeros, which would map every point to one, so it is made the
// identity before a set-up brings the track's own. The cache mode is a request to the delegate,
// and has to wait until that is open.
std::int32_t VideoHandler::open(InstanceReference self) {
  MakeIdentityMatrix(&trackMatrix_);
  const std::int32_t error = openDelegate(self);
  return error ? error : ChunkCacheSetMode(delegate, chunkCachePoolMode);
}

// The count goes up and never comes down again, so a read that ends during the teardown schedules
// nothing. Queued frames hold chunks that were read through the delegate, so the queue and the
// sequence go first and the delegate last.
VideoHandler::~VideoHandler() {
  ++busy;
  flushQueue(false);
  disposeSequence();
  imageInputs_.clear();
  delegate = {};
}

std::int32_t VideoHandler::initialize(Media media, Handle reference, FourCharacterCode type) {
  // The delegate comes first: if it refuses, no media is noted and no chunk reading is started.
  if (const std::int32_t error = MediaHandlerInitialize(delegate, media, reference, type))
    return error;
  media_ = media;
  resetStatistics();
  // The address of this handler goes along as the word that readEnded gets back, so the handler
  // must stay where it is while reads can end.
  return chunks_.start(delegate, sizeof(ChunkBlockHeader), readEnded, toWord(this));
}

std::int32_t VideoHandler::setUp(const MediaHandlerSetupRecord* setup) {
  if (!setup) return parameterError;
  // The queued frames were made for the old settings, so they go before any of those change.
  flushQueue(false);
  takeSetUp(*setup);
  playRange_ = findPlayRange();
  rate_ = setup->rate;
  trackRect_ = trackRectOf(setup->width, setup->height);
  trackMatrix_ = setup->matrix;
  matte_ = setup->matte;
  // Set after the size, the matrix and the matte, so that the work for the new port finds the new
  // values. The delegate gets the whole record last, and its answer is the result.
  setPort(setup->port, setup->device);
  referencesChanged();
  return MediaHandlerSetUp(delegate, setup);
}

// ---- Media information -------------------------------------------------------------------------

std::int32_t VideoHandler::readHeader(AtomReaderCursor* cursor) {
  return readPayload(cursor, [&](BigEndianReader& in) {
    const std::uint32_t flags = in.u32();
    // Braces evaluate from left to right, so the fields are read in the order of the atom.
    // Arguments of an ordinary call would have no such order.
    const GraphicsMode mode = {in.i16(), {in.u16(), in.u16(), in.u16()}};
    // Both members are assigned only below this check, so a header that is cut short or has an
    // unknown version leaves the settings as they were.
    if (in.failed() || !isKnownVersion(flags)) return badMovieAtomError;
    displayFlags_ = flags;
    mode_ = mode;
    return noError;
  });
}

std::int32_t VideoHandler::readInformation(AtomReaderCursor* cursor, Media media) {
  // Queued frames and the sequence's pictures come from the media as it was, so both go before the
  // delegate reads the new tables.
  flushQueue(false);
  disposeSequence();
  return readInformationWith(cursor, media,
                             childReadBy<&VideoHandler::readHeader>(headerType, 0, this));
}

std::int32_t VideoHandler::writeInformation(AtomWriter* writer) {
  const RGBTriple& color = mode_.opColor;
  // The same order as in readHeader: 4 bytes of version and flags, 2 of mode, then three colour
  // parts of 2 each, 12 in all. A change to one needs the same change in the other.
  const Payload header = Payload().add(displayFlags_ & displayFlagsMask, mode_.mode, color.red,
                                       color.green, color.blue);
  return writeInformationWith(writer, [&] { return writeLeaf(writer, headerType, header); });
}

std::int32_t VideoHandler::descriptionToNative(Handle description) {
  return turnDescription(description, ImageDescriptionToNative);
}
std::int32_t VideoHandler::descriptionToStored(Handle description) {
  return turnDescription(description, ImageDescriptionToBigEndian);
}

// ---- Samples -----------------------------------------------------------------------------------

/// Frames differ in size, and their description must not.
std::int32_t VideoHandler::prepareToAdd(Handle description) {
  // Checked before the size is cleared, because that writes into the caller's own handle and not
  // into a copy.
  if (!isImageDescription(description)) return parameterError;
  (*asImage(description))->dataSize = 0;
  return noError;
}

std::int32_t VideoHandler::addSampleReference(std::int32_t offset, std::int32_t size,
                                              TimeValue duration, Handle description,
                                              std::int32_t count, std::uint16_t flags,
                                              TimeValue* time) {
  if (const std::int32_t error = prepareToAdd(description)) return error;
  const std::int32_t error = MediaHandlerAddSampleReference(delegate, offset, size, duration,
                                                            description, count, flags, time);
  // Sent whether or not the delegate took the samples; its error is returned afterwards.
  sendOptions();
  return error;
}

std::int32_t VideoHandler::addSampleReferences(Handle description, std::uint16_t flags,
                                               TimeValue* time, TimeValue* addedDuration,
                                               std::int32_t first, std::int32_t last,
                                               SampleReferenceRecord* records, std::int32_t* used) {
  if (const std::int32_t error = prepareToAdd(description)) return error;
  const std::int32_t error = MediaHandlerAddSampleReferences(
      delegate, description, flags, time, addedDuration, first, last, records, used);
  sendOptions();
  return error;
}

std::int32_t VideoHandler::replaceDescription(std::int32_t index, Handle description) {
  // The sequence may have been started with the description that is about to be replaced, so it
  // can't go on.
  disposeSequence();
  return MediaHandlerReplaceDescription(delegate, index, description);
}

/// The sequence's buffer has a picture of the old data, and the queue its bytes.
std::int32_t VideoHandler::setDataRef(std::int16_t index, Handle reference,
                                      FourCharacterCode type) {
  flushQueue(false);
  disposeSequence();
  return MediaHandlerSetDataRef(delegate, index, reference, type);
}

bool VideoHandler::allAreSyncSamples() const {
  std::int32_t samples = 0, syncSamples = 0;
  SampleTableCountSamples(delegate, &samples);
  MediaHandlerCountSyncSamples(delegate, &syncSamples);
  // A media without samples counts as all sync, since 0 equals 0.
  return syncSamples == samples;
}

std::int32_t VideoHandler::getChunkSizes(std::int32_t* outPreferred, std::int32_t* outMaximum) {
  std::int32_t preferred = 0, maximum = 0;
  // A maximum of 0 means that the delegate has no sizes of its own. Its preferred size is then
  // ignored too, and the answer is 0 with the usual maximum. The request itself doesn't fail.
  const bool hasOwn =
      MediaHandlerGetChunkSizes(delegate, &preferred, &maximum) == noError && maximum != 0;
  tell(outPreferred, hasOwn ? preferred : 0);
  tell(outMaximum, hasOwn ? maximum : usualChunkSize);
  return noError;
}

std::int32_t VideoHandler::loadRange(TimeValue time, TimeValue duration, std::int32_t flags) {
  // Around a start or an end, the given duration is replaced by half a second of media time: at
  // 600 units a second, 300 units.
  return MediaHandlerLoadRange(
      delegate, time, flags & (loadAroundStart | loadAroundEnd) ? mediaScale_ / 2 : duration,
      flags);
}

// ---- Settings ----------------------------------------------------------------------------------

std::int32_t VideoHandler::isCompatible(std::uint8_t* compatible, Media other,
                                        InstanceReference otherHandler) {
  if (!compatible) return parameterError;
  // The delegate's no is final. Only after its yes is the other handler asked for its graphics
  // mode; one that can't answer is incompatible, which isn't an error. The comparison uses mode_,
  // so a mode that comes from an input doesn't count.
  if (const std::int32_t error =
          MediaHandlerIsCompatible(delegate, compatible, other, otherHandler);
      error || !*compatible)
    return error;
  GraphicsMode mode;
  *compatible = VideoHandlerGetGraphicsMode(otherHandler, &mode.mode, &mode.opColor) == noError &&
                mode_.looksLike(mode);
  return noError;
}

std::int32_t VideoHandler::takeSettings(InstanceReference other, Media) {
  // A handler that doesn't know this request leaves the flags as they are, while one without a
  // graphics mode makes the whole request fail. The flags that were taken before that stay.
  if (std::uint32_t flags = 0; VideoHandlerGetDisplayFlags(other, &flags) == noError)
    displayFlags_ = flags;
  GraphicsMode mode;
  const std::int32_t error = VideoHandlerGetGraphicsMode(other, &mode.mode, &mode.opColor);
  // Goes through the setter, as a request from outside does, and not straight into mode_.
  return error ? error : setGraphicsMode(mode.mode, &mode.opColor);
}

std::int32_t VideoHandler::setHints(std::uint32_t hints, std::uint32_t mask) {
  // Only bits that really differ are left. With hints 5, new hints 2 and mask 3, the result is 6
  // and changed is 3; the exclusive or below then turns 5 into 6. Setting a hint to the value it
  // has costs no sequence.
  const std::uint32_t changed = hints_ ^ withMasked(hints_, hints, mask);
  hints_ ^= changed;
  // This hint changes the accuracy that preferenceFor answers, and a running sequence was started
  // with the old one.
  if (changed & hintHighQuality) disposeSequence();
  if (changed & hintSingleField) sendOptions();
  return noError;
}

std::int32_t VideoHandler::getHints(std::uint32_t* hints) {
  tell(hints, hints_);
  return noError;
}

std::int32_t VideoHandler::setDisplayFlags(std::uint32_t flags, std::uint32_t mask) {
  displayFlags_ = withMasked(displayFlags_, flags, mask);
  return noError;
}

std::int32_t VideoHandler::getDisplayFlags(std::uint32_t* flags) {
  tell(flags, displayFlags_);
  return noError;
}

std::int32_t VideoHandler::setStoppedBudget(std::int32_t ticks) {
  stoppedBudget_ = ticks;
  return noError;
}

VideoHandler::CodecPreference VideoHandler::preferenceFor(FourCharacterCode codecType) const {
  const auto known = codecPreferences_.find(codecType);
  // A codec type that was never set gets the defaults of CodecPreference. The hint raises the
  // accuracy in this copy only, so the stored value counts again once the hint is off.
  CodecPreference preference = known == codecPreferences_.end() ? CodecPreference() : known->second;
  if (hints_ & hintHighQuality) preference.accuracy = losslessQuality;
  return preference;
}

std::int32_t VideoHandler::setCodecPreference(FourCharacterCode codecType, std::uint32_t accuracy,
                                              Word codec) {
  // Replaces both values of an earlier preference for the type. A sequence that is already running
  // is left alone.
  codecPreferences_[codecType] = {accuracy, static_cast<CodecChoice>(codec)};
  return noError;
}

std::int32_t VideoHandler::getCodecPreference(FourCharacterCode codecType, std::uint32_t* accuracy,
                                              Word* codec) {
  // Tells what is in force: under the high quality hint this is lossless accuracy, even if another
  // was set.
  tell(accuracy, preferenceFor(codecType).accuracy);
  tell(codec, preferenceFor(codecType).codec);
  return noError;
}

// ---- Questions ---------------------------------------------------------------------------------

std::int32_t VideoHandler::resetStatistics() {
  // Frames that ended before the reset are collected first, so that their reports don't count for
  // the new period.
  collectReports();
  framesShown_ = 0;
  statisticsStart_ = GetTickCount60();
  return noError;
}

std::int32_t VideoHandler::getFramesPerSecond(FixedPoint* rate) {
  collectReports();
  // The unsigned difference stays right when the tick counter wraps around. At least one tick
  // keeps a question right after a reset from dividing by zero.
  const std::uint32_t ticks = std::max<std::uint32_t>(GetTickCount60() - statisticsStart_, 1);
  // With 60 ticks a second, 90 frames in 180 ticks give 30 times fixedOne, so 30 frames a second.
  // The product is made in 64 bits and cut to the range of the result only at the end.
  tell(rate, clampedTo32Bits(std::int64_t{framesShown_} * ticksPerSecond * fixedOne / ticks));
  return noError;
}

/// A codec's speed is the milliseconds that it takes for an image of 320 by 200.
std::int32_t VideoHandler::getPlaybackMargin(FixedPoint* margin) {
  constexpr double measuredArea = 320 * 200;
  // Told first, so that each early return, and a media whose length or work is 0, leaves a margin
  // of 0.
  tell(margin, 0);
  std::int32_t frames = 0;
  Handle description = nullptr;
  CodecInfoRecord info;
  if (const std::int32_t error = SampleTableCountSamples(delegate, &frames)) return error;
  // The first description stands for the whole media: all frames are reckoned with its codec and
  // its size.
  if (const std::int32_t error = SampleTableGetDescription(delegate, 1, &description)) return error;
  if (!isImageDescription(description)) return parameterError;
  const ImageDescription image = **asImage(description);
  if (const ErrorCode error =
          LookUpCodecInfo(&info, image.codecType, preferenceFor(image.codecType).codec))
    return error;
  // Whole seconds only, so a media shorter than one second has no margin. A scale of 0 is taken as
  // 1 to keep the division possible.
  const std::int32_t seconds = media_ ? MediaGetDuration(media_) / std::max(mediaScale_, 1) : 0;
  // The milliseconds that decoding all frames takes. The leading 1.0 makes the whole product
  // floating point, where integers could overflow.
  const double work =
      1.0 * frames * info.decompressionSpeed * image.width * image.height / measuredArea;
  // The margin is playing time over decoding time. 300 frames of 320 by 200 at 20 milliseconds
  // each are 6000 milliseconds of work; in a media of 10 seconds that gives 10000 / 6000, about
  // 1.67. More than 1 means that decoding is faster than playing. The limit keeps the conversion
  // in range when there is very little work.
  if (seconds > 0 && work > 0)
    tell(margin, static_cast<FixedPoint>(std::min<double>(1000.0 * seconds / work * fixedOne,
                                                          std::numeric_limits<FixedPoint>::max())));
  return noError;
}

std::int32_t VideoHandler::getLookAhead(std::int32_t* milliseconds) {
  return tellLookAhead(leastLookAhead, milliseconds);
}

std::int32_t VideoHandler::getLastIdleResult(std::int32_t* result) {
  tell(result, lastIdleResult_);
  return noError;
}

std::int32_t VideoHandler::hasCharacteristic(FourCharacterCode characteristic, std::uint8_t* has) {
  tell(has, characteristic == visualCharacteristic || characteristic == sendsVideoCharacteristic);
  return noError;
}

std::int32_t VideoHandler::getName(CountedText name, std::int32_t, std::int32_t* language) {
  return tellName(videoName, name, language);
}

// ---- The table ---------------------------------------------------------------------------------

namespace {

/// Not offered, and says so in its answer too.
constexpr ComponentRequest<263, std::int32_t(std::int32_t* out)> RetiredQuestion;
std::int32_t refuseRetiredQuestion(VideoHandler&, std::int32_t* out) {
  tell(out, 0);
  return unsupportedFeatureError;
}

/// Keeps a read that ends meanwhile from scheduling frames.
struct BusyScope {
  // A count and not a flag, so that when a request made within another ends, the outer one still
  // counts as under way.
  explicit BusyScope(VideoHandler& given) : handler(given) { ++handler.busy; }
  ~BusyScope() { --handler.busy; }
  VideoHandler& handler;
};

using Handler = VideoHandler;
using Table = ComponentSelectorTable<
    Handler, 0x00040011,  //
    Answers<TargetRequest, &Handler::setTarget>,
    Answers<MediaHandlerInitialize, &Handler::initialize>,
    Answers<MediaHandlerSetUp, &Handler::setUp>,
    Answers<MediaHandlerReadInformation, &Handler::readInformation>,
    Answers<MediaHandlerWriteInformation, &Handler::writeInformation>,
    Answers<SampleTableDescriptionToNative, &Handler::descriptionToNative>,
    Answers<SampleTableDescriptionToStored, &Handler::descriptionToStored>,
    Answers<MediaHandlerAddSampleReference, &Handler::addSampleReference>,
    Answers<MediaHandlerAddSampleReferences, &Handler::addSampleReferences>,
    Answers<MediaHandlerReplaceDescription, &Handler::replaceDescription>,
    Answers<MediaHandlerSetDataRef, &Handler::setDataRef>,
    Answers<MediaHandlerGetChunkSizes, &Handler::getChunkSizes>,
    Answers<MediaHandlerLoadRange, &Handler::loadRange>,
    Answers<MediaHandlerIsCompatible, &Handler::isCompatible>,
    Answers<MediaHandlerTakeSettings, &Handler::takeSettings>,
    Answers<MediaHandlerSetHints, &Handler::setHints>,
    Answers<MediaHandlerGetHints, &Handler::getHints>,
    Answers<VideoHandlerSetDisplayFlags, &Handler::setDisplayFlags>,
    Answers<VideoHandlerGetDisplayFlags, &Handler::getDisplayFlags>,
    Answers<VideoHandlerSetStoppedBudget, &Handler::setStoppedBudget>,
    Answers<VideoHandlerSetCodecPreference, &Handler::setCodecPreference>,
    Answers<VideoHandlerGetCodecPreference, &Handler::getCodecPreference>,
    Answers<VideoHandlerResetStatistics, &Handler::resetStatistics>,
    Answers<VideoHandlerGetFramesPerSecond, &Handler::getFramesPerSecond>,
    Answers<MediaHandlerGetPlaybackMargin, &Handler::getPlaybackMargin>,
    Answers<MediaHandlerGetLookAhead, &Handler::getLookAhead>,
    Answers<MediaHandlerGetLastIdleResult, &Handler::getLastIdleResult>,
    Answers<MediaHandlerHasCharacteristic, &Handler::hasCharacteristic>,
    Answers<MediaHandlerGetName, &Handler::getName>,

    // Drawing
    Answers<MediaHandlerIdle, &Handler::idle>, Answers<MediaHandlerDrawNow, &Handler::drawNow>,
    Answers<MediaHandlerInvalidate, &Handler::invalidate>,
    Answers<MediaHandlerSetDimensions, &Handler::setDimensions>,
    Answers<MediaHandlerSetClip, &Handler::setClip>,
    Answers<MediaHandlerSetMatrix, &Handler::setMatrix>,
    Answers<MediaHandlerSetPort, &Handler::setPort>,
    Answers<MediaHandlerSetMatte, &Handler::setMatte>,
    Answers<MediaHandlerSetGraphicsMode, &Handler::setGraphicsMode>,
    Answers<MediaHandlerGetGraphicsMode, &Handler::getGraphicsMode>,
    Answers<VideoHandlerSetGraphicsMode, &Handler::setGraphicsMode>,
    Answers<VideoHandlerGetGraphicsMode, &Handler::getGraphicsMode>,
    Answers<MediaHandlerGetDrawFlags, &Handler::getDrawFlags>,

    // Playing
    Answers<MediaHandlerPreroll, &Handler::preroll>,
    Answers<MediaHandlerPrerollComplete, &Handler::prerollComplete>,
    Answers<MediaHandlerSetRate, &Handler::setRate>,
    Answers<MediaHandlerTimeChanged, &Handler::timeChanged>,
    Answers<MediaHandlerSetEnabled, &Handler::setEnabled>,
    Answers<MediaHandlerEditsChanged, &Handler::editsChanged>,
    Answers<MediaHandlerSetPlayRange, &Handler::setPlayRange>,
    Answers<MediaHandlerSetMediaTimeScale, &Handler::setMediaTimeScale>,
    Answers<MediaHandlerSetMovieTimeScale, &Handler::setMovieTimeScale>,

    // Other tracks
    Answers<MediaHandlerReferencesChanged, &Handler::referencesChanged>,
    Answers<MediaHandlerSetInputMap, &Handler::setInputMap>,
    Answers<MediaHandlerGetInputMatrix, &Handler::getInputMatrix>,
    Answers<MediaHandlerGetSourceRegion, &Handler::getSourceRegion>,
    Answers<MediaHandlerSetInputData, &Handler::setInputData>,
    Answers<MediaHandlerQueueInputFrame, &Handler::queueInputFrame>,
    Answers<MediaHandlerFlushInput, &Handler::flushInput>,

    Answers<RetiredQuestion, refuseRetiredQuestion>, Reserved<264, unsupportedFeatureError>,
    Reserved<265, unsupportedFeatureError>, Reserved<266, unsupportedFeatureError>>;

}  // namespace

extern "C" [[gnu::visibility("default")]] Word VideoComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  // These requests are answered without the scope, which touches the handler both before and after
  // the answer. The other selectors need a storage word that is a live handler at both moments.
  if (request->selector < 0) return Table::answer(request, storage);
  const BusyScope busy(*fromWord<Handler*>(storage));
  return Table::answer(request, storage);
}

}  // namespace lumenfold
