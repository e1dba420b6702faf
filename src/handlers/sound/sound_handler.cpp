// The sound handler's settings, its table of requests, and its atom in 'minf':
//
//   'smhd'  version and flags (4), balance (2), reserved (2)
#include "handlers/sound/sound_handler.h"

#include <lumenfold/component_tables.h>
#include <lumenfold/media.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/tracks.h>

#include "handlers/reserved_requests.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode headerType = "smhd"_4cc;
constexpr std::int32_t leastLookAhead = 2100;  // milliseconds

// The cache calls this when a chunk's read ends, as arranged in initialize. The bytes are
// converted before noteChunkRead is told, so that the raw ones aren't taken for playable sound.
// After a failed read they are left as they are.
void readEnded(void* bytes, Word, ErrorCode result) {
  auto& block = headerBefore<SoundBlockHeader>(bytes);
  if (result == noError) block.makePlayable();
  noteChunkRead(block, result);
}

/// What must agree between two media whose sound is to be joined.
struct SoundKind {
  // The whole part of the 16.16 rate; fractions of a hertz don't keep two media apart.
  std::uint32_t hertz;
  OwnedHandle formatAtoms;

  bool operator==(const SoundKind& other) const {
    // Two handles are compared by content. If either is null, they agree only when both are, so a
    // description without atoms differs from one with them.
    const Handle own = formatAtoms, others = other.formatAtoms;
    return hertz == other.hertz && (own && others ? HandlesEqual(own, others) : own == others);
  }
};

std::vector<SoundKind> kindsOfSound(InstanceReference handler) {
  std::vector<SoundKind> kinds;
  Handle description = nullptr;
  for (std::int32_t index = 1; SampleTableGetDescription(handler, index, &description) == noError;
       ++index) {
    // A description too short to read is left out and doesn't end the search; the first error from
    // SampleTableGetDescription does.
    if (!handleHolds(description, 0, sizeof(SoundDescription))) continue;
    Handle atoms = nullptr;
    // Extensions lie behind the version 1 fields, so a description that ends there or earlier is
    // not searched and its atoms stay null.
    if (GetHandleLength(description) > std::int32_t{sizeof(SoundDescriptionVersion1)})
      SoundDescriptionGetExtension(description, &atoms, soundFormatAtomsInfo);
    kinds.push_back(
        {static_cast<const SoundDescription*>(*description)->sampleRate >> 16, OwnedHandle(atoms)});
  }
  return kinds;
}

}  // namespace

// The delegate must be open before its chunk cache can be given a mode.
std::int32_t SoundHandler::open(InstanceReference self) {
  const std::int32_t error = openDelegate(self);
  return error ? error : ChunkCacheSetMode(delegate, chunkCachePoolMode);
}

SoundHandler::~SoundHandler() {
  // The order matters: the queue is cleared while channel and delegate still exist, the time base
  // gives up the channel's clock while drivenTimeBase can still ask the channel for it, and the
  // delegate goes last.
  stop();
  // A master has the same clock from a sound of its own, and keeps it.
  if (timeBase_ && drivenTimeBase() == timeBase_) TimeBaseSetClock(timeBase_, 0, nullptr);
  channel_.close();
  delegate = {};
}

// The delegate comes first, since the chunk loader is started on it. Each block gets room for a
// SoundBlockHeader in front of its bytes, which is where readEnded looks for it.
std::int32_t SoundHandler::initialize(Media media, Handle reference, FourCharacterCode type) {
  if (const std::int32_t error = MediaHandlerInitialize(delegate, media, reference, type))
    return error;
  media_ = media;
  return chunks_.start(delegate, sizeof(SoundBlockHeader), readEnded, toWord(this));
}

// What is queued was calculated from the old edits and scales, so it is dropped before the record
// is taken. The play range is found after that, from the new values, and the delegate is set up
// last.
std::int32_t SoundHandler::setUp(const MediaHandlerSetupRecord* setup) {
  if (!setup) return parameterError;
  stop();
  takeSetUp(*setup);
  playRange_ = findPlayRange();
  rate_ = setup->rate;
  turnTo(rate_);
  // Must come before setVolume, which would otherwise send a level with the gain of an earlier
  // input.
  gains_ = {};
  setVolume(setup->volume);
  useTrackPlacement();
  tellPlayList();
  return MediaHandlerSetUp(delegate, setup);
}

// The three fields are read in the order in which writeInformation writes them. The reserved one
// is kept so that it goes back into the file unchanged.
std::int32_t SoundHandler::readHeader(AtomReaderCursor* cursor) {
  return readPayload(cursor, [&](BigEndianReader& in) {
    headerFlags_ = in.u32();
    balance_ = in.i16();
    headerReserved_ = in.u16();
    sendLevel();
    return isKnownVersion(headerFlags_) ? noError : badMovieAtomError;
  });
}

std::int32_t SoundHandler::readInformation(AtomReaderCursor* cursor, Media media) {
  stop();
  return readInformationWith(cursor, media,
                             childReadBy<&SoundHandler::readHeader>(headerType, 0, this));
}

// The payload has eight bytes: four of version and flags, two of balance, two reserved.
std::int32_t SoundHandler::writeInformation(AtomWriter* writer) {
  return writeInformationWith(writer, [&] {
    return writeLeaf(writer, headerType, Payload().add(headerFlags_, balance_, headerReserved_));
  });
}

// ---- Volume ------------------------------------------------------------------------------------

void SoundHandler::sendLevel() {
  // Both factors have 16 bits, so the product fits in 32. With no gain input the level is the
  // volume itself; a volume of 200 at half of unityGain gives 100.
  const std::int32_t level = volume_ * gains_.valueOr(unityGain) / unityGain;
  // Reached when an input's gain is negative although the track's volume is not: the queue is
  // dropped, and the channel with it unless its clock drives the movie. idle checks the same gain
  // and won't open it again.
  if (level < 0 && volume_ > 0) closeChannel();
  channel_.setLevel(level, balances_.valueOr(balance_), hints_ & hintInterpolateSound);
}

// Zero and negative volumes are accepted and kept; with them idle queues and starts nothing.
std::int32_t SoundHandler::setVolume(std::int16_t volume) {
  volume_ = volume;
  sendLevel();
  return noError;
}

std::int32_t SoundHandler::setBalance(std::int16_t balance) {
  if (std::abs(balance) > fullBalance) return parameterError;
  // Setting the same balance again must not mark the media as changed, or it would look as if it
  // had to be saved.
  if (std::exchange(balance_, balance) == balance) return noError;
  // There is no media before initialize.
  if (media_) MediaMarkChanged(media_);
  sendLevel();
  return noError;
}

std::int32_t SoundHandler::getBalance(std::int16_t* balance) {
  tell(balance, balance_);
  return noError;
}

std::int32_t SoundHandler::setHints(std::uint32_t hints, std::uint32_t mask) {
  // The bits that differ are found first, because only the interpolation hint is part of what
  // sendLevel passes on. Applying them with an exclusive or yields the new hints: 0110 with the
  // difference 0011 becomes 0101.
  const std::uint32_t changed = hints_ ^ withMasked(hints_, hints, mask);
  hints_ ^= changed;
  if (changed & hintInterpolateSound) sendLevel();
  return noError;
}

// ---- Questions ---------------------------------------------------------------------------------

std::int32_t SoundHandler::takeSettings(InstanceReference other, Media) {
  std::int16_t balance = 0;
  const std::int32_t error = MediaHandlerGetBalance(other, &balance);
  // Goes through setBalance, so a copied balance gets the same range check and marks the media
  // when it differs.
  return error ? error : setBalance(balance);
}

std::int32_t SoundHandler::isCompatible(std::uint8_t* compatible, Media other,
                                        InstanceReference otherHandler) {
  if (!compatible) return parameterError;
  // A refusal or an error from the delegate is final; what follows can turn a yes into a no, but
  // not the reverse.
  if (const std::int32_t error =
          MediaHandlerIsCompatible(delegate, compatible, other, otherHandler);
      error || !*compatible)
    return error;
  std::int16_t balance = 0;
  *compatible = MediaHandlerGetBalance(otherHandler, &balance) == noError && balance == balance_;
  const auto others = kindsOfSound(otherHandler);
  // Every kind here must equal every kind there. If this media has 44100 Hz and the other 44100
  // and 22050, one of two matches and the answer is no. A side without readable descriptions adds
  // no objection.
  for (const SoundKind& own : kindsOfSound(delegate))
    if (std::count(others.begin(), others.end(), own) != std::ssize(others)) *compatible = false;
  return noError;
}

// One second, as the media's time scale is the number of units in it.
std::int32_t SoundHandler::getLead(TimeValue* lead) {
  tell(lead, mediaScale_);
  return noError;
}

std::int32_t SoundHandler::getPlaybackMargin(FixedPoint* margin) {
  SoundFormat format;
  const std::int32_t error = formatOf(1, format);
  // The margin shrinks as the sample rate grows: twice toneSampleRate gives half of fixedOne, and
  // at toneSampleRate or below it is fixedOne. The maximum also keeps a rate of 0 from becoming
  // the divisor.
  tell(margin, static_cast<FixedPoint>(std::int64_t{toneSampleRate} * fixedOne /
                                       std::max(format.sampleRate, toneSampleRate)));
  return error;
}

std::int32_t SoundHandler::getLookAhead(std::int32_t* milliseconds) {
  return tellLookAhead(leastLookAhead, milliseconds);
}

std::int32_t SoundHandler::getLastIdleResult(std::int32_t* result) {
  // An idle without errors doesn't clear this; the next preroll does.
  tell(result, lastError_);
  return noError;
}

std::int32_t SoundHandler::getErrorTime(TimeValue* time) {
  // The time is that of the latest idle call, and -1 stands for no error.
  tell(time, lastError_ ? lastIdleTime_ : -1);
  return noError;
}

std::int32_t SoundHandler::hasCharacteristic(FourCharacterCode characteristic, std::uint8_t* has) {
  tell(has, characteristic == audibleCharacteristic);
  return noError;
}

std::int32_t SoundHandler::getName(CountedText name, std::int32_t, std::int32_t* language) {
  return tellName(soundName, name, language);
}

// ---- Input from other tracks -------------------------------------------------------------------

std::int32_t SoundHandler::setInputMap(AtomContainer map) {
  // Values that inputs have already set stay as they are until referencesChanged; the map is
  // consulted when the next data arrive.
  inputMap_ = map;
  return noError;
}

std::int32_t SoundHandler::setAttachedHandle(Handle handle) {
  std::optional<SoundPlacement> placement;
  // A null handle takes the placement away from the channel, while unreadable data leave the
  // present one in force.
  if (handle && !readInput(*handle, GetHandleLength(handle), placement)) return parameterError;
  channel_.setPlacement(placement);
  return noError;
}

void SoundHandler::useTrackPlacement() {
  Handle attached = nullptr;
  if (track_) TrackCopyAttachedHandle(track_, &attached);
  // The track hands out a copy, which the temporary owner disposes of after the call. Without a
  // track the handle stays null and the placement is removed.
  setAttachedHandle(OwnedHandle(attached));
}

std::int32_t SoundHandler::takeInput(std::int32_t input, const void* data, std::int32_t size) {
  const FourCharacterCode type = typeOfInput(inputMap_, input);
  if (type == placementInput) {
    std::optional<SoundPlacement> placement;
    if (!readInput(data, size, placement)) return parameterError;
    placements_.set(input, placement);
    // Placements from inputs come before the track's own, which returns when no input supplies
    // one.
    placements_ ? channel_.setPlacement(*placements_) : useTrackPlacement();
    return noError;
  }
  // Inputs of other types are ignored and are no error.
  if (type != gainInput && type != balanceInput) return noError;
  std::optional<std::int16_t> value;
  if (!readInput(data, size, value)) return parameterError;
  InputValues<std::int16_t>& values = type == gainInput ? gains_ : balances_;
  // What holds without any input: full gain, or the track's own balance. Comparing the effective
  // value before and after means that an input which merely repeats it sends nothing to the
  // channel.
  const std::int16_t usual = type == gainInput ? unityGain : balance_,
                     before = values.valueOr(usual);
  values.set(input, value);
  if (values.valueOr(usual) != before) sendLevel();
  return noError;
}

std::int32_t SoundHandler::setInputData(std::int32_t input, std::int32_t, Handle, const void* data,
                                        std::int32_t size, const CodecCompletionProc* completion,
                                        Word, Word) {
  if (isPauseOfInput(data)) return noError;
  const std::int32_t result = takeInput(input, data, size);
  // takeInput is finished with the data here, so the sender is told at once, also when they were
  // refused; the refusal goes out as the return value.
  inputDone(completion, noError);
  return result;
}

std::int32_t SoundHandler::referencesChanged() {
  // Inputs are numbered by the track's references, so once these change no old value can be
  // assigned to its input any more.
  gains_ = balances_ = {};
  placements_ = {};
  sendLevel();
  // A channel without a placement stage isn't given one just for this.
  if (channel_.hasPlacementStage()) useTrackPlacement();
  return noError;
}

// ---- The table ---------------------------------------------------------------------------------

extern "C" [[gnu::visibility("default")]] Word SoundComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Handler = SoundHandler;
  using Table = ComponentSelectorTable<
      Handler, 0x00040007,  //
      Answers<TargetRequest, &Handler::setTarget>,
      Answers<MediaHandlerInitialize, &Handler::initialize>,
      Answers<MediaHandlerSetUp, &Handler::setUp>,
      Answers<MediaHandlerReadInformation, &Handler::readInformation>,
      Answers<MediaHandlerWriteInformation, &Handler::writeInformation>,
      Answers<MediaHandlerSetVolume, &Handler::setVolume>,
      Answers<MediaHandlerSetBalance, &Handler::setBalance>,
      Answers<MediaHandlerGetBalance, &Handler::getBalance>,
      Answers<SoundHandlerSetBalance, &Handler::setBalance>,
      Answers<SoundHandlerGetBalance, &Handler::getBalance>,
      Answers<MediaHandlerSetHints, &Handler::setHints>,
      Answers<MediaHandlerTakeSettings, &Handler::takeSettings>,
      Answers<MediaHandlerIsCompatible, &Handler::isCompatible>,
      Answers<MediaHandlerGetLead, &Handler::getLead>,
      Answers<MediaHandlerGetPlaybackMargin, &Handler::getPlaybackMargin>,
      Answers<MediaHandlerGetLookAhead, &Handler::getLookAhead>,
      Answers<MediaHandlerGetLastIdleResult, &Handler::getLastIdleResult>,
      Answers<MediaHandlerGetErrorTime, &Handler::getErrorTime>,
      Answers<MediaHandlerHasCharacteristic, &Handler::hasCharacteristic>,
      Answers<MediaHandlerGetName, &Handler::getName>,
      Answers<MediaHandlerSetInputMap, &Handler::setInputMap>,
      Answers<MediaHandlerSetInputData, &Handler::setInputData>,
      Answers<MediaHandlerReferencesChanged, &Handler::referencesChanged>,
      Answers<MediaHandlerSetAttachedHandle, &Handler::setAttachedHandle>,

      // Samples
      Answers<SampleTableDescriptionToNative, &Handler::descriptionToNative>,
      Answers<SampleTableDescriptionToStored, &Handler::descriptionToStored>,
      Answers<MediaHandlerAddSampleReference, &Handler::addSampleReference>,
      Answers<MediaHandlerAddSampleReferences, &Handler::addSampleReferences>,
      Answers<MediaHandlerGetChunkSizes, &Handler::getChunkSizes>,
      Answers<SampleTableTimeToSample, &Handler::findSampleAt>,
      Answers<SampleTableGetBytes, &Handler::getBytes>,
      Answers<SampleTableGetPacketSamples, &Handler::getPacketSamples>,
      Answers<SampleTableGetGroupBytes, &Handler::getGroupBytes>,
      Answers<ChunkCacheGetBlock, &Handler::getBlock>,
      Answers<ChunkCacheCopyBytes, &Handler::copyCachedBytes>,
      Answers<MediaHandlerLoadRange, &Handler::loadRange>,

      // Playing
      Answers<MediaHandlerIdle, &Handler::idle>, Answers<MediaHandlerPreroll, &Handler::preroll>,
      Answers<MediaHandlerPrerollComplete, &Handler::prerollComplete>,
      Answers<MediaHandlerSetRate, &Handler::setRate>,
      Answers<MediaHandlerTimeChanged, &Handler::timeChanged>,
      Answers<MediaHandlerSetEnabled, &Handler::setEnabled>,
      Answers<MediaHandlerEditsChanged, &Handler::editsChanged>,
      Answers<MediaHandlerSetDataRef, &Handler::setDataRef>,
      Answers<MediaHandlerSetPlayRange, &Handler::setPlayRange>,
      Answers<MediaHandlerSetMediaTimeScale, &Handler::setMediaTimeScale>,
      Answers<MediaHandlerSetMovieTimeScale, &Handler::setMovieTimeScale>,
      Answers<MediaHandlerGetClock, &Handler::getClock>,
      Answers<MediaHandlerSetSoundOutput, &Handler::setOutput>,
      Answers<MediaHandlerGetSoundOutput, &Handler::getOutput>,

      Reserved<259, unsupportedFeatureError>, Reserved<260, unsupportedFeatureError>>;
  // The general balance requests and the sound handler's own lead to the same two methods, so the
  // range check holds for both.
  return Table::answer(request, storage);
}

}  // namespace lumenfold
