// The generic handler's settings, its table of requests, and its atom in 'minf':
//
//   'gmhd'  'gmin'        version and flags (4), mode (2), op colour (6), balance (2), 0 (2)
//           media's type  the target's private data, unless it has none
#include "handlers/generic/generic_handler.h"

#include <lumenfold/component_tables.h>
#include <lumenfold/media.h>
#include <lumenfold/movie_clients.h>

namespace lumenfold {

// Keeps media settings on behalf of the handler in front and moves requests between the parties.
// GenericComponentDispatch maps a request to a member; the member stores what drawing and saving
// use later, hands the general part to delegate and tells the handler behind target_ with a
// DerivedMedia request. Where no handler in front answers such a request, the table's own entries
// can accept it or supply a default. initialize() has to come first, as it stores the media and
// starts the reading of chunks, and setUp() then takes over the track's state.
constexpr FourCharacterCode headerType = "gmhd"_4cc, settingsType = "gmin"_4cc;

GenericHandler::~GenericHandler() {
  // Spelled out because members would otherwise go in the reverse order of their declaration;
  // delegate goes last, after the loans, the sample data and the world.
  takeBackLoans();
  sampleData_.clear();
  disposeOffscreen();
  delegate = {};
}

std::int32_t GenericHandler::initialize(Media media, Handle reference, FourCharacterCode type) {
  if (const std::int32_t error = MediaHandlerInitialize(delegate, media, reference, type))
    return error;
  media_ = media;
  if (media) MediaGetHandlerDescription(media, &mediaType_, nullptr, nullptr);
  // The callback gets the address of the bytes; the chunk's own record lies in front of them,
  // hence the extra size asked for below.
  const auto readEnded = [](void* bytes, Word, ErrorCode result) {
    noteChunkRead(headerBefore<ChunkBlockHeader>(bytes), result);
  };
  return chunks_.start(delegate, sizeof(ChunkBlockHeader), readEnded, toWord(this));
}

std::int32_t GenericHandler::setUp(const MediaHandlerSetupRecord* setup) {
  if (!setup) return parameterError;
  // The members are filled before the target hears of the set-up, so that whatever it asks back
  // meets the new values. The delegate follows only if the target succeeds.
  takeSetUp(*setup);
  MediaGetHandlerDescription(media_, &mediaType_, nullptr, nullptr);
  trackRect_ = trackRectOf(setup->width, setup->height);
  matrix_ = setup->matrix;
  port_ = setup->port;
  device_ = setup->device;
  matte_ = setup->matte;
  volume_ = setup->volume;
  forward_ = setup->rate >= 0;
  if (const std::int32_t error = DerivedMediaSetUp(target_, setup)) return error;
  drawingIsPrepared_ = false;
  if (const std::int32_t error = MediaHandlerSetUp(delegate, setup)) return error;
  return MediaHandlerReferencesChanged(self_);
}

// ---- Media information -------------------------------------------------------------------------

std::int32_t GenericHandler::readSettings(AtomReaderCursor* cursor) {
  return readPayload(cursor, [&](BigEndianReader& in) {
    const std::uint32_t version = in.u32();
    // Braces fix the order of the reads from left to right, as the atom needs; call arguments in
    // parentheses would not.
    const GraphicsMode mode = {in.i16(), {in.u16(), in.u16(), in.u16()}};
    const std::int16_t balance = in.i16();
    // One check covers all the reads above, and nothing has been applied yet, so a short or
    // unknown atom leaves the settings alone.
    if (in.failed() || !isKnownVersion(version)) return badMovieAtomError;
    // Through target_ rather than straight into the members, so that a handler in front may take
    // the request itself.
    MediaHandlerSetGraphicsMode(target_, mode.mode, &mode.opColor);
    MediaHandlerSetBalance(target_, balance);
    return noError;
  });
}

std::int32_t GenericHandler::readPrivateData(AtomReaderCursor* cursor) {
  return readPayload(cursor, [&](BigEndianReader& in) {
    // Freed at the end of the call; a target that wants to keep the data must copy it, as
    // setPrivateData() does.
    const OwnedHandle data = handleOfBytes(in.take(in.remaining()));
    return data ? DerivedMediaSetPrivateData(target_, data) : memoryFullError;
  });
}

std::int32_t GenericHandler::readHeader(AtomReaderCursor* cursor) {
  // The private data's atom bears the media's type, so mediaType_ must be known by now;
  // readInformation() sees to that when it has a media.
  const AtomParseEntry children[] = {
      childReadBy<&GenericHandler::readSettings>(settingsType, atomOnce | atomRequired, this),
      childReadBy<&GenericHandler::readPrivateData>(mediaType_, atomOnce, this),
  };
  return AtomReaderParseChildren(cursor, std::size(children), children);
}

std::int32_t GenericHandler::readInformation(AtomReaderCursor* cursor, Media media) {
  if (media) MediaGetHandlerDescription(media, &mediaType_, nullptr, nullptr);
  return readInformationWith(cursor, media,
                             childReadBy<&GenericHandler::readHeader>(headerType, 0, this));
}

std::int32_t GenericHandler::writeInformation(AtomWriter* writer) {
  const OwnedHandle data(AllocateHandle(0));
  if (!data) return memoryFullError;
  // Asked for before anything is written, so that a failure here leaves no half atom behind.
  if (const std::int32_t error = DerivedMediaGetPrivateData(target_, data)) return error;
  const RGBTriple& color = mode_.opColor;
  // The types set the sizes: 4 + 2 + 6 + 2 + 2 = 16 bytes. mode_ is written and not modeInForce(),
  // so an override stays out of the file.
  const Payload settings = Payload().add(std::uint32_t{0}, mode_.mode, color.red, color.green,
                                         color.blue, balance_, std::uint16_t{0});
  const auto writeChildren = [&]() -> std::int32_t {
    if (const std::int32_t error = writeLeaf(writer, settingsType, settings)) return error;
    return bytesOf(data).empty() ? noError : WriteAtomFromHandle(writer, data, mediaType_);
  };
  return writeInformationWith(writer, [&] { return writeAtom(writer, headerType, writeChildren); });
}

std::int32_t GenericHandler::setPrivateData(Handle data) {
  privateData_ = copyOfHandle(data);
  // Null clears the data and is no error; a null copy of real data is.
  return data && !privateData_ ? memoryFullError : noError;
}

std::int32_t GenericHandler::getPrivateData(Handle data) {
  return data ? fillHandle(data, privateData_) : parameterError;
}

// ---- Time --------------------------------------------------------------------------------------

void GenericHandler::refreshPlayRange() {
  const TimeSpan range = findPlayRange();
  setPlayRange(range.start, range.end);
}

std::int32_t GenericHandler::setPlayRange(TimeValue start, TimeValue end) {
  // The target hears of a change alone, and as start and length: 600 to 1500 goes out as 600 and
  // 900. The difference is taken in 64 bits, since two 32-bit times can be further apart than 32
  // bits hold.
  if (std::exchange(playRange_, {start, end}) != TimeSpan{start, end})
    DerivedMediaSetPlayRange(target_, start, clampedTo32Bits(std::int64_t{end} - start));
  return noError;
}

std::int32_t GenericHandler::setEnabled(bool enabled) {
  enabled_ = enabled;
  if (enabled) {
    mustDraw_ = true;
    // editsChanged() leaves the range alone while disabled, so it is caught up on here.
    refreshPlayRange();
  }
  const std::int32_t error = MediaHandlerSetEnabled(delegate, enabled);
  // Told even when the delegate failed, to keep both in step; the delegate's error comes first.
  const std::int32_t targetError = DerivedMediaSetEnabled(target_, enabled);
  return error ? error : targetError;
}

std::int32_t GenericHandler::preroll(TimeValue time, FixedPoint rate) {
  const std::int32_t error = MediaHandlerPreroll(delegate, time, rate);
  return error ? error : DerivedMediaPreroll(target_, time, rate);
}

std::int32_t GenericHandler::timeChanged() {
  forgetTimes();
  return noError;
}

std::int32_t GenericHandler::setRate(FixedPoint rate) {
  // nextChange_ was looked up for one direction; after a turn it must be found anew. A change of
  // speed alone leaves it.
  if (std::exchange(forward_, rate >= 0) != (rate >= 0)) nextChange_ = -1;
  return DerivedMediaSetRate(target_, rate);
}

std::int32_t GenericHandler::setMediaTimeScale(TimeScale scale) {
  mediaScale_ = scale;
  DerivedMediaSetMediaTimeScale(target_, scale);
  return MediaHandlerSetMediaTimeScale(delegate, scale);
}

std::int32_t GenericHandler::setMovieTimeScale(TimeScale scale) {
  movieScale_ = scale;
  DerivedMediaSetMovieTimeScale(target_, scale);
  const std::int32_t error = MediaHandlerSetMovieTimeScale(delegate, scale);
  // The remembered times and play range are in the old units. The range is worked out after
  // delegate has the new scale.
  forgetTimes();
  refreshPlayRange();
  return error;
}

std::int32_t GenericHandler::editsChanged(TimeValue time, TimeValue duration) {
  forgetTimes();
  const std::int32_t error = MediaHandlerEditsChanged(delegate, time, duration);
  DerivedMediaEditsChanged(target_);
  if (enabled_) refreshPlayRange();
  return error;
}

std::int32_t GenericHandler::findBoundary(std::uint16_t flags, TimeValue time, FixedPoint rate,
                                          TimeValue* found, Word unused, TimeValue describedTime) {
  // Only steps are put to the target. Its errors stand like any answer; just a request it doesn't
  // know goes on to the delegate.
  const std::int32_t result =
      flags & boundaryOfStep
          ? DerivedMediaFindStep(target_, flags, time, rate, found, unused, describedTime)
          : badSelectorResult;
  return isUnanswered(result)
             ? MediaHandlerFindBoundary(delegate, flags, time, rate, found, unused, describedTime)
             : result;
}

// ---- Other settings ----------------------------------------------------------------------------

std::int32_t GenericHandler::sendVolume() {
  // volume_ stays unscaled, so a change of gain needs no more than another call. At a gain of half
  // unityGain, a volume of 200 goes out as 100; multiplying before dividing keeps the fraction.
  return DerivedMediaSetVolume(
      target_, static_cast<std::int16_t>(volume_ * gains_.valueOr(unityGain) / unityGain));
}

std::int32_t GenericHandler::setVolume(std::int16_t volume) {
  volume_ = volume;
  return sendVolume();
}

std::int32_t GenericHandler::setBalance(std::int16_t balance) {
  // As with the graphics mode, an input's passing value must not replace the stored one, which
  // getBalance() answers and writeInformation() saves.
  if (!passingInputOn_) balance_ = balance;
  return noError;
}

std::int32_t GenericHandler::getBalance(std::int16_t* balance) {
  tell(balance, balance_);
  return noError;
}

std::int32_t GenericHandler::setHints(std::uint32_t hints, std::uint32_t mask) {
  if (const std::int32_t error = MediaHandlerSetHints(delegate, hints, mask)) return error;
  hints_ = withMasked(hints_, hints, mask);
  // The target gets the merged hints without a mask, so it must take them as the whole set.
  return DerivedMediaSetHints(target_, hints_);
}

std::int32_t GenericHandler::getHints(std::uint32_t* hints) {
  std::uint32_t others = 0;
  const std::int32_t error = MediaHandlerGetHints(delegate, &others);
  tell(hints, hints_ | others);
  return error;
}

std::int32_t GenericHandler::getLastIdleResult(std::int32_t* out) {
  std::int32_t result = noError;
  // The first failure wins, in the order delegate, target, own drawing, where idle() left
  // drawError_. The error returned is about the asking; what went wrong earlier goes to out.
  std::int32_t error = MediaHandlerGetLastIdleResult(delegate, &result);
  if (!error && !result) error = DerivedMediaGetError(target_, &result);
  if (!error && !result) result = drawError_;
  tell(out, result);
  return error;
}

std::int32_t GenericHandler::isCompatible(std::uint8_t* compatible, Media other,
                                          InstanceReference otherHandler) {
  if (!compatible) return parameterError;
  const std::int32_t error = MediaHandlerIsCompatible(delegate, compatible, other, otherHandler);
  GraphicsMode mode;
  // After the delegate, so this can turn a yes into a no but not the reverse. A handler that
  // doesn't answer about its mode isn't held to differ.
  if (MediaHandlerGetGraphicsMode(otherHandler, &mode.mode, &mode.opColor) == noError &&
      !mode_.looksLike(mode))
    *compatible = false;
  if (error || !*compatible) return error;
  const std::int32_t answer = DerivedMediaIsCompatible(target_, compatible, other, otherHandler);
  // A target with an opinion has the last word; without one, the private data decide.
  if (!isUnanswered(answer)) return answer;
  // In one media, only one of two private data could stay.
  const OwnedHandle own(AllocateHandle(0)), others(AllocateHandle(0));
  if (!own || !others) return memoryFullError;
  DerivedMediaGetPrivateData(target_, own);
  DerivedMediaGetPrivateData(otherHandler, others);
  *compatible = HandlesEqual(own, others);
  return noError;
}

std::int32_t GenericHandler::takeSettings(InstanceReference other, Media) {
  if (GraphicsMode mode; MediaHandlerGetGraphicsMode(other, &mode.mode, &mode.opColor) == noError)
    MediaHandlerSetGraphicsMode(target_, mode.mode, &mode.opColor);
  if (std::int16_t balance = 0; MediaHandlerGetBalance(other, &balance) == noError)
    MediaHandlerSetBalance(target_, balance);
  const OwnedHandle data(AllocateHandle(0));
  if (!data) return memoryFullError;
  // A handler that doesn't know this request leaves nothing to take, which is no failure.
  if (const std::int32_t error = DerivedMediaGetPrivateData(other, data))
    return unlessUnanswered(error);
  return DerivedMediaSetPrivateData(target_, data);
}

std::int32_t GenericHandler::replaceDescription(std::int32_t index, Handle description) {
  if (const std::int32_t error = MediaHandlerReplaceDescription(delegate, index, description))
    return error;
  mustDraw_ = true;
  // The number of the sample may stay the same while its new description makes it look different,
  // so the world's content can't be kept.
  offscreenSample_ = 0;
  return DerivedMediaDescriptionChanged(target_, index);
}

std::int32_t GenericHandler::giveAttachedHandle(OwnedHandle handle) {
  const std::int32_t result = DerivedMediaSetAttachedHandle(target_, handle);
  // The target owns the handle once it reports success; in all other cases it is freed on return.
  if (result == noError) static_cast<void>(handle.release());
  return unlessUnanswered(result);
}

std::int32_t GenericHandler::setAttachedHandle(Handle handle) {
  return giveAttachedHandle(copyOfHandle(handle));
}

std::int32_t GenericHandler::getLoadTable(Handle table, TimeValue start, TimeValue end,
                                          TimeValue step, std::int16_t first, std::int16_t last,
                                          std::int32_t* stepCount) {
  std::int32_t result =
      DerivedMediaGetLoadTable(target_, table, start, end, step, first, last, stepCount);
  // The second form is tried for a range of 1 to 1 alone; after that the delegate answers. A real
  // error from either form ends the search.
  if (isUnanswered(result) && first == 1 && last == 1)
    result =
        DerivedMediaGetFirstLoadTable(target_, table, start, end, step, first, last, stepCount);
  return isUnanswered(result)
             ? MediaHandlerGetLoadTable(delegate, table, start, end, step, first, last, stepCount)
             : result;
}

std::int32_t GenericHandler::hasCharacteristic(FourCharacterCode characteristic,
                                               std::uint8_t* has) {
  tell(has, characteristic == visualCharacteristic && draws());
  return noError;
}

std::int32_t GenericHandler::getName(CountedText name, std::int32_t, std::int32_t* language) {
  return tellName(genericName, name, language);
}

// ---- The table ---------------------------------------------------------------------------------

static std::int32_t dropClip(GenericHandler&, ScanRegion** clip) {
  // setClip() gives its copy away. If no handler in front takes it, it ends here and must be
  // freed.
  destroyRecord(clip);
  return noError;
}

// The DerivedMedia entries at the end serve when the handler in front leaves a request unanswered,
// so that members such as setEnabled() and setRate() can pass on results without checking for
// that. Requests such as DerivedMediaFindStep, DerivedMediaIsCompatible and
// DerivedMediaGetLoadTable have no entry; they come back unanswered, which is what sends
// findBoundary(), isCompatible() and getLoadTable() to their fallback.
extern "C" [[gnu::visibility("default")]] Word GenericComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Handler = GenericHandler;
  using Table = ComponentSelectorTable<
      Handler, 0x00040006,  //
      Answers<TargetRequest, &Handler::setTarget>,
      Answers<MediaHandlerInitialize, &Handler::initialize>,
      Answers<MediaHandlerSetUp, &Handler::setUp>,
      Answers<MediaHandlerReadInformation, &Handler::readInformation>,
      Answers<MediaHandlerWriteInformation, &Handler::writeInformation>,
      Answers<MediaHandlerSetEnabled, &Handler::setEnabled>,
      Answers<MediaHandlerPreroll, &Handler::preroll>,
      Answers<MediaHandlerTimeChanged, &Handler::timeChanged>,
      Answers<MediaHandlerSetRate, &Handler::setRate>,
      Answers<MediaHandlerSetVolume, &Handler::setVolume>,
      Answers<MediaHandlerSetBalance, &Handler::setBalance>,
      Answers<MediaHandlerGetBalance, &Handler::getBalance>,
      Answers<MediaHandlerSetMediaTimeScale, &Handler::setMediaTimeScale>,
      Answers<MediaHandlerSetMovieTimeScale, &Handler::setMovieTimeScale>,
      Answers<MediaHandlerEditsChanged, &Handler::editsChanged>,
      Answers<MediaHandlerSetPlayRange, &Handler::setPlayRange>,
      Answers<MediaHandlerSetHints, &Handler::setHints>,
      Answers<MediaHandlerGetHints, &Handler::getHints>,
      Answers<MediaHandlerGetLastIdleResult, &Handler::getLastIdleResult>,
      Answers<MediaHandlerIsCompatible, &Handler::isCompatible>,
      Answers<MediaHandlerTakeSettings, &Handler::takeSettings>,
      Answers<MediaHandlerReplaceDescription, &Handler::replaceDescription>,
      Answers<MediaHandlerSetAttachedHandle, &Handler::setAttachedHandle>,
      Answers<MediaHandlerFindBoundary, &Handler::findBoundary>,
      Answers<MediaHandlerGetLoadTable, &Handler::getLoadTable>,
      Answers<MediaHandlerHasCharacteristic, &Handler::hasCharacteristic>,
      Answers<MediaHandlerGetName, &Handler::getName>,
      Answers<SampleTableDescriptionToNative,
              &Handler::askTarget<DerivedMediaDescriptionToNative, Handle>>,
      Answers<SampleTableDescriptionToStored,
              &Handler::askTarget<DerivedMediaDescriptionToStored, Handle>>,

      // Drawing
      Answers<MediaHandlerIdle, &Handler::idle>, Answers<MediaHandlerDrawNow, &Handler::drawNow>,
      Answers<MediaHandlerInvalidate, &Handler::invalidateRegion>,
      Answers<MediaHandlerSetDimensions, &Handler::setDimensions>,
      Answers<MediaHandlerSetClip, &Handler::setClip>,
      Answers<MediaHandlerSetMatrix, &Handler::setMatrix>,
      Answers<MediaHandlerSetPort, &Handler::setPort>,
      Answers<MediaHandlerSetMatte, &Handler::setMatte>,
      Answers<MediaHandlerSetGraphicsMode, &Handler::setGraphicsMode>,
      Answers<MediaHandlerGetGraphicsMode, &Handler::getGraphicsMode>,
      Answers<MediaHandlerGetDrawFlags, &Handler::getDrawFlags>,
      Answers<MediaHandlerGetNextChange, &Handler::getNextChange>,
      Answers<MediaHandlerGetSourceRegion, &Handler::getSourceRegion>,
      Answers<MediaHandlerGetChangedRegion, &Handler::getChangedRegion>,

      // Other tracks
      Answers<MediaHandlerSetInputMap, &Handler::setInputMap>,
      Answers<MediaHandlerReferencesChanged, &Handler::referencesChanged>,
      Answers<MediaHandlerGetInputMatrix, &Handler::getInputMatrix>,
      Answers<MediaHandlerSetInputData, &Handler::setInputData>,

      // For the handler in front, and in its place
      Answers<DerivedMediaSetFlags, &Handler::setDerivedFlags>,
      Answers<DerivedMediaInvalidate, &Handler::invalidate>,
      Answers<DerivedMediaSetPrivateData, &Handler::setPrivateData>,
      Answers<DerivedMediaGetPrivateData, &Handler::getPrivateData>,
      Answers<DerivedMediaSetPorts, &Handler::setPorts>,
      Answers<DerivedMediaGetSampleData, &Handler::getSampleData>,
      Answers<DerivedMediaReleaseSampleData, &Handler::releaseSampleData>,
      Answers<DerivedMediaReplaceDescription,
              &Handler::askTarget<MediaHandlerReplaceDescription, std::int32_t, Handle>>,
      Accepts<DerivedMediaSetUp>, Accepts<DerivedMediaDraw>, Accepts<DerivedMediaSetEnabled>,
      Accepts<DerivedMediaSetRate>, Accepts<DerivedMediaGetError>,
      Accepts<DerivedMediaEditsChanged>, Accepts<DerivedMediaSetMediaTimeScale>,
      Accepts<DerivedMediaSetMovieTimeScale>, Accepts<DerivedMediaSetPort>,
      Accepts<DerivedMediaSetDimensions>, Accepts<DerivedMediaSetMatrix>,
      Answers<DerivedMediaSetClip, dropClip>, Accepts<DerivedMediaIsOpaque>,
      Accepts<DerivedMediaSetVolume>, Accepts<DerivedMediaGetNextChange>,
      Accepts<DerivedMediaGetSourceRegion>, Accepts<DerivedMediaPreroll>,
      Accepts<DerivedMediaDescriptionChanged>, Accepts<DerivedMediaGetOffscreenFormat>,
      Accepts<DerivedMediaSetHints>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
