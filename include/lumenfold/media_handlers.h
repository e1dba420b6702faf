// Media handlers: the components that keep a media's samples and play them. The movie operations
// forward to these requests; a client gets a media's handler from MediaGetHandler.
//
// The standard handler (subtype 'mhlr') keeps sample tables and data references. The video, sound
// and generic handlers delegate to it; media_samples.h has what they ask of it, derived_media.h
// what a handler that builds on the generic one is asked.
//
// Every request answers an error code, or badSelectorResult from a handler that doesn't know it.
// Samples, descriptions and data references count from 1. Times are media times unless their name
// says otherwise. A null pointer for an answer means that it is not wanted.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/matrix.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct AtomWriter;
struct AtomReaderCursor;
struct AtomParseEntry;
struct CodecCompletionProc;
struct FrameTimeRecord;

inline constexpr FourCharacterCode mediaHandlerType = "mhlr"_4cc;
inline constexpr FourCharacterCode videoMediaType = "vide"_4cc;
inline constexpr FourCharacterCode soundMediaType = "soun"_4cc;
inline constexpr FourCharacterCode genericMediaType = "gnrc"_4cc;

// ---- A handler and its track -------------------------------------------------------------------

/// What a handler is told when it is attached to its track.
#pragma pack(push, 2)
struct MediaHandlerSetupRecord {
  std::int16_t version = 1;
  Movie movie;
  Track track;
  Media media;
  TimeScale movieTimeScale, mediaTimeScale;
  TimeValue movieDuration, trackDuration, mediaDuration;
  FixedPoint rate;
  TimeBase timeBase;
  std::int16_t volume;
  FixedPoint width, height;
  TransformMatrix matrix;
  DrawingPort* port;
  GraphicsDevice** device;
  PixelMap** matte;        // may be null; stays the track's
  AtomContainer inputMap;  // may be null; stays the media's
};
#pragma pack(pop)

/// The first request. The reference, which may be null, is copied; it serves until another is
/// added, or for good once there are samples.
inline constexpr ComponentRequest<1, std::int32_t(Media, Handle dataReference,
                                                  FourCharacterCode referenceType)>
    MediaHandlerInitialize;
inline constexpr ComponentRequest<44, std::int32_t(const MediaHandlerSetupRecord*)>
    MediaHandlerSetUp;
/// The cursor stands at the header of the 'minf' atom.
inline constexpr ComponentRequest<37, std::int32_t(AtomReaderCursor*, Media)>
    MediaHandlerReadInformation;
/// Writes the whole 'minf' atom; the standard handler alone writes only its children of it.
inline constexpr ComponentRequest<38, std::int32_t(AtomWriter*)> MediaHandlerWriteInformation;
/// Reading for a handler that delegates: the entries name its own children of 'minf'.
inline constexpr ComponentRequest<70,
                                  std::int32_t(AtomReaderCursor*, Media, std::int16_t entryCount,
                                               const AtomParseEntry* entries)>
    MediaHandlerReadInformationWithEntries;

inline constexpr ComponentRequest<6, std::int32_t(bool enabled)> MediaHandlerSetEnabled;
inline constexpr ComponentRequest<42, std::int32_t(TimeScale)> MediaHandlerSetMediaTimeScale;
inline constexpr ComponentRequest<47, std::int32_t(TimeScale)> MediaHandlerSetMovieTimeScale;
inline constexpr ComponentRequest<43, std::int32_t(TimeValue movieTime, TimeValue movieDuration)>
    MediaHandlerEditsChanged;
inline constexpr ComponentRequest<53, std::int32_t(TimeValue movieStart, TimeValue movieEnd)>
    MediaHandlerSetPlayRange;
/// The container belongs to the handler; null when there is none.
inline constexpr ComponentRequest<77, std::int32_t(AtomContainer*)> MediaHandlerGetProperties;
/// Keeps a copy.
inline constexpr ComponentRequest<78, std::int32_t(AtomContainer)> MediaHandlerSetProperties;
/// The handle, which may be null, stays the track's.
inline constexpr ComponentRequest<83, std::int32_t(Handle)> MediaHandlerSetAttachedHandle;
/// Whether the other media's samples may join this one's.
inline constexpr ComponentRequest<48, std::int32_t(std::uint8_t* compatible, Media other,
                                                   InstanceReference otherHandler)>
    MediaHandlerIsCompatible;
inline constexpr ComponentRequest<49, std::int32_t(InstanceReference otherHandler, Media other)>
    MediaHandlerTakeSettings;

inline constexpr FourCharacterCode visualCharacteristic = "eyes"_4cc;
inline constexpr FourCharacterCode audibleCharacteristic = "ears"_4cc;
inline constexpr FourCharacterCode sendsVideoCharacteristic = "vsnd"_4cc;
inline constexpr ComponentRequest<1306, std::int32_t(FourCharacterCode, std::uint8_t* has)>
    MediaHandlerHasCharacteristic;
inline constexpr ComponentRequest<1309, std::int32_t(CountedText name, std::int32_t wantedLanguage,
                                                     std::int32_t* language)>
    MediaHandlerGetName;

// ---- Playing -----------------------------------------------------------------------------------

/// What an idle is told.
inline constexpr std::uint32_t idleDrawingNow = 0x04;  // into a picture, not for the movie's port
inline constexpr std::uint32_t idleMustDraw = 0x08;    // also when nothing has changed
inline constexpr std::uint32_t idleAtEnd = 0x10;
inline constexpr std::uint32_t idleOnlyAsking = 0x20;   // draw nothing
inline constexpr std::uint32_t idleSynchronous = 0x40;  // finish drawing before returning
/// What it answers.
inline constexpr std::uint32_t idleDrew = 0x01;
inline constexpr std::uint32_t idleWouldDraw = 0x04;
inline constexpr std::uint32_t idleDrawAgain = 0x08;
inline constexpr std::uint32_t idleKnowsChangedRegion = 0x10;

inline constexpr ComponentRequest<2,
                                  std::int32_t(std::uint32_t flags, std::uint32_t* answer,
                                               TimeValue movieTime, const ScaledTime* timeBaseTime)>
    MediaHandlerIdle;
inline constexpr ComponentRequest<46, std::int32_t(std::int32_t* result)>
    MediaHandlerGetLastIdleResult;
/// Sound: the movie time of the last idle when it went wrong, else -1.
inline constexpr ComponentRequest<60, std::int32_t(TimeValue* movieTime)> MediaHandlerGetErrorTime;
inline constexpr ComponentRequest<4, std::int32_t(TimeValue movieTime, FixedPoint rate)>
    MediaHandlerPreroll;
inline constexpr ComponentRequest<65, std::int32_t()> MediaHandlerPrerollComplete;
inline constexpr ComponentRequest<8, std::int32_t()> MediaHandlerTimeChanged;
inline constexpr ComponentRequest<9, std::int32_t(FixedPoint rate)> MediaHandlerSetRate;
/// How far the media's data should lie ahead of other tracks' in a file.
inline constexpr ComponentRequest<45, std::int32_t(TimeValue* duration)> MediaHandlerGetLead;
/// Above 1.0 the machine is fast enough for this media.
inline constexpr ComponentRequest<52, std::int32_t(FixedPoint* margin)>
    MediaHandlerGetPlaybackMargin;
inline constexpr ComponentRequest<76, std::int32_t(std::int32_t* milliseconds)>
    MediaHandlerGetLookAhead;

inline constexpr std::uint32_t hintKeyFramesOnly = 0x0001;
inline constexpr std::uint32_t hintLooping = 0x0002;
inline constexpr std::uint32_t hintKeepChunks = 0x0004;
inline constexpr std::uint32_t hintUseImageBuffer = 0x0020;
inline constexpr std::uint32_t hintInterlace = 0x0040;
inline constexpr std::uint32_t hintInterpolateSound = 0x0080;
inline constexpr std::uint32_t hintHighQuality = 0x0100;  // averages pictures that shrink
inline constexpr std::uint32_t hintBackAndForth = 0x0200;
inline constexpr std::uint32_t hintNoLeanAhead = 0x0400;
inline constexpr std::uint32_t hintSingleField = 0x4000;
inline constexpr ComponentRequest<68, std::int32_t(std::uint32_t hints, std::uint32_t mask)>
    MediaHandlerSetHints;
inline constexpr ComponentRequest<69, std::int32_t(std::uint32_t* hints)> MediaHandlerGetHints;

/// How a range is loaded. Negative flags leave the loaded bytes out of the movie's progress.
inline constexpr std::int32_t loadAndKeep = 0x01;
inline constexpr std::int32_t loadStopKeeping = 0x02;
inline constexpr std::int32_t loadRelease = 0x04;
inline constexpr std::int32_t loadAroundStart = 0x08;  // only as much as starting there needs
inline constexpr std::int32_t loadAroundEnd = 0x10;
inline constexpr std::int32_t loadRestartProgress = 0x20000000;
inline constexpr ComponentRequest<11,
                                  std::int32_t(TimeValue, TimeValue duration, std::int32_t flags)>
    MediaHandlerLoadRange;
inline constexpr ComponentRequest<12, std::int32_t()> MediaHandlerEndLoading;
/// For each reference and step of time: how far its data must have arrived, as 32-bit offsets.
/// A first reference of -1 stands for all.
inline constexpr ComponentRequest<87,
                                  std::int32_t(Handle table, TimeValue start, TimeValue end,
                                               TimeValue step, std::int16_t firstReference,
                                               std::int16_t lastReference, std::int32_t* stepCount)>
    MediaHandlerGetLoadTable;

// ---- Drawing -----------------------------------------------------------------------------------

/// Draws into the current port, whatever has been drawn before. A track that feeds others gives
/// them its sample of that time; a negative time takes back what they have.
inline constexpr ComponentRequest<3, std::int32_t(std::uint32_t flags, TimeValue,
                                                  const ScaledTime* movieTime)>
    MediaHandlerDrawNow;
inline constexpr ComponentRequest<5, std::int32_t(ScanRegion** region)> MediaHandlerInvalidate;
inline constexpr ComponentRequest<14, std::int32_t(FixedPoint width, FixedPoint height)>
    MediaHandlerSetDimensions;
/// A handler that sets `kept` owns the region from then on.
inline constexpr ComponentRequest<15, std::int32_t(ScanRegion** region, std::uint8_t* kept)>
    MediaHandlerSetClip;
inline constexpr ComponentRequest<16, std::int32_t(const TransformMatrix*)> MediaHandlerSetMatrix;
inline constexpr ComponentRequest<18, std::int32_t(DrawingPort*, GraphicsDevice**)>
    MediaHandlerSetPort;
/// The matte, which may be null, stays the track's.
inline constexpr ComponentRequest<64, std::int32_t(PixelMap**)> MediaHandlerSetMatte;
inline constexpr ComponentRequest<79, std::int32_t(DrawingPort*, GraphicsDevice**)>
    MediaHandlerSetCompositionWorld;
/// The flags come as drawsOpaque. What is see-through hides nothing, though it needs no buffer.
inline constexpr std::uint32_t drawsOpaque = 1, drawsSeeThrough = 2;
inline constexpr ComponentRequest<51, std::int32_t(std::uint32_t* flags)> MediaHandlerGetDrawFlags;
inline constexpr ComponentRequest<66, std::int32_t(TimeValue* movieTime)> MediaHandlerGetNextChange;
/// Reshapes the region, which comes as the track's, to what the media covers now.
inline constexpr ComponentRequest<67, std::int32_t(ScanRegion** region, TimeValue)>
    MediaHandlerGetSourceRegion;
/// After an idle that answered idleKnowsChangedRegion.
inline constexpr ComponentRequest<1340, std::int32_t(ScanRegion** region)>
    MediaHandlerGetChangedRegion;
inline constexpr ComponentRequest<1297, std::int32_t(std::int16_t mode, const RGBTriple* opColor)>
    MediaHandlerSetGraphicsMode;
inline constexpr ComponentRequest<1298, std::int32_t(std::int16_t* mode, RGBTriple* opColor)>
    MediaHandlerGetGraphicsMode;

// ---- Sound -------------------------------------------------------------------------------------

inline constexpr ComponentRequest<10, std::int32_t(std::int16_t volume)> MediaHandlerSetVolume;
/// From -128, left, to 128, right.
inline constexpr ComponentRequest<1300, std::int32_t(std::int16_t balance)> MediaHandlerSetBalance;
inline constexpr ComponentRequest<1301, std::int32_t(std::int16_t* balance)> MediaHandlerGetBalance;
/// A clock that can drive the movie, or 0. It stays the handler's.
inline constexpr ComponentRequest<1326, std::int32_t(InstanceReference* clock)>
    MediaHandlerGetClock;
inline constexpr ComponentRequest<1327, std::int32_t(ComponentReference output)>
    MediaHandlerSetSoundOutput;
inline constexpr ComponentRequest<1328, std::int32_t(ComponentReference* output)>
    MediaHandlerGetSoundOutput;

// ---- Input from other tracks -------------------------------------------------------------------

/// A track reference of this type names a track whose samples are this one's input. In the media's
/// input map, the atom with the reference's index as its id says what they mean.
inline constexpr FourCharacterCode inputSourceReferenceType = "ssrc"_4cc;
inline constexpr FourCharacterCode inputAtomType = 0x696E;
inline constexpr FourCharacterCode inputTypeAtomType = 0x7479;  // its child; 32 bits, big-endian
// Another child, 'dtst', is stored like the type and becomes SecondarySource::sourceIndex: by that
// an effect tells its sources apart. Without it, all have 0.

/// The types of input, besides videoMediaType. Their data is in host order. Of several inputs of
/// one type, the last one counts whose track has something at the time. A matrix comes before the
/// track's own, in the track's space, and moves the picture only within the area that the movie's
/// tracks cover at rest. Sound is mixed before it is heard, and so it changes some 50 milliseconds
/// late: a fade-out ends later. Only the first value behind a time without any comes ahead, so that
/// music can fade in from silence.
inline constexpr FourCharacterCode matrixInput = 1;        // a matrix
inline constexpr FourCharacterCode clipInput = 2;          // a region's bytes
inline constexpr FourCharacterCode gainInput = 3;          // 16 bits; 256 changes nothing
inline constexpr FourCharacterCode balanceInput = 4;       // 16 bits
inline constexpr FourCharacterCode graphicsModeInput = 5;  // a GraphicsModeInput
inline constexpr FourCharacterCode placementInput = 10;    // 49 words of 3-D sound settings

struct GraphicsModeInput {
  std::int16_t mode, unused;
  RGBTriple opColor;
};

/// The map, which may be null, stays the media's.
inline constexpr ComponentRequest<81, std::int32_t(AtomContainer)> MediaHandlerSetInputMap;
inline constexpr ComponentRequest<82, std::int32_t()> MediaHandlerReferencesChanged;
/// The matrix that an input has set (parameterError without one), and a count of its changes.
inline constexpr ComponentRequest<80, std::int32_t(std::int32_t* changeCount, TransformMatrix*)>
    MediaHandlerGetInputMatrix;
/// Null data ends the input's effect. The completion is called when the data is no longer needed.
inline constexpr ComponentRequest<
    1315, std::int32_t(std::int32_t input, std::int32_t descriptionIndex, Handle description,
                       const void* data, std::int32_t size, const CodecCompletionProc*, Word, Word)>
    MediaHandlerSetInputData;
inline constexpr ComponentRequest<
    1344, std::int32_t(std::int32_t input, std::int32_t descriptionIndex, Handle description,
                       const void* data, std::int32_t size, const CodecCompletionProc*,
                       const FrameTimeRecord*, Word, Word)>
    MediaHandlerQueueInputFrame;
inline constexpr ComponentRequest<1345, std::int32_t(std::int32_t input)> MediaHandlerFlushInput;

// ---- Data references ---------------------------------------------------------------------------

/// A reference's flags.
inline constexpr std::uint32_t dataInMovieFile = 1;
inline constexpr std::uint32_t dataNotResolved = 2;

inline constexpr ComponentRequest<22, std::int32_t(std::int16_t* count)> MediaHandlerCountDataRefs;
/// The reference is a copy, which belongs to the caller.
inline constexpr ComponentRequest<19, std::int32_t(std::int16_t index, Handle* reference,
                                                   FourCharacterCode* type, std::uint32_t* flags)>
    MediaHandlerGetDataRef;
inline constexpr ComponentRequest<20, std::int32_t(std::int16_t index, Handle reference,
                                                   FourCharacterCode type)>
    MediaHandlerSetDataRef;
/// A reference that is there already is found, not added.
inline constexpr ComponentRequest<517, std::int32_t(std::int16_t* index, Handle reference,
                                                    FourCharacterCode type)>
    MediaHandlerAddDataRef;
inline constexpr ComponentRequest<21, std::int32_t(std::int16_t index, std::uint32_t flags)>
    MediaHandlerSetDataRefFlags;
inline constexpr ComponentRequest<39, std::int32_t(std::int16_t index, Handle reference,
                                                   FourCharacterCode type, std::uint8_t* equal)>
    MediaHandlerCompareDataRef;
/// Whether the located file is long enough for the samples of this reference.
inline constexpr ComponentRequest<54, std::int32_t(std::int16_t index, Handle locator,
                                                   std::uint8_t* complete)>
    MediaHandlerIsFileComplete;
/// Before writing: marks the references that name the movie's own file, which may be null, and
/// makes the others relative to it.
inline constexpr ComponentRequest<63, std::int32_t(FourCharacterCode type, Handle ownReference)>
    MediaHandlerMakeDataRefsRelative;

/// The instance stays the media handler's.
inline constexpr ComponentRequest<40, std::int32_t(std::int16_t index, InstanceReference*)>
    MediaHandlerGetDataHandler;
/// The instance becomes the media handler's.
inline constexpr ComponentRequest<41, std::int32_t(std::int16_t index, InstanceReference)>
    MediaHandlerSetDataHandler;
inline constexpr ComponentRequest<50,
                                  std::int32_t(std::int16_t index, FourCharacterCode* subtype,
                                               CountedText name, FourCharacterCode* manufacturer)>
    MediaHandlerGetDataHandlerDescription;
inline constexpr ComponentRequest<23, std::int32_t(std::int16_t index)> MediaHandlerBeginEdits;
/// 0 stands for all references.
inline constexpr ComponentRequest<24, std::int32_t(std::int16_t index)> MediaHandlerEndEdits;

// ---- Samples -----------------------------------------------------------------------------------

/// Samples of equal duration that follow each other in a data reference.
#pragma pack(push, 2)
struct SampleReferenceRecord {
  std::int32_t offset;
  std::int32_t size;  // of all of them
  TimeValue durationPerSample;
  std::int32_t count;
  std::uint16_t flags;
};
#pragma pack(pop)

/// A sample's flag, and how samples are added.
inline constexpr std::uint16_t sampleNotSync = 0x0001;
inline constexpr std::uint16_t addAsOwnChunks = 0x2000;
inline constexpr std::uint16_t addWithoutSearch =
    0x4000;  // else samples that are there already are shared
inline constexpr std::uint16_t addOnlyExisting = 0x8000;

inline constexpr ComponentRequest<25, std::int32_t(std::int32_t* count)>
    MediaHandlerCountDescriptions;
/// Resizes and fills the caller's handle.
inline constexpr ComponentRequest<26, std::int32_t(std::int32_t index, Handle description)>
    MediaHandlerGetDescription;
inline constexpr ComponentRequest<72, std::int32_t(std::int32_t index, Handle description)>
    MediaHandlerReplaceDescription;
inline constexpr ComponentRequest<789, std::int32_t(Handle description, std::int32_t* index,
                                                    std::int16_t* dataReference)>
    MediaHandlerFindOrAddDescription;

inline constexpr ComponentRequest<27, std::int32_t(std::int32_t* count)> MediaHandlerCountSamples;
inline constexpr ComponentRequest<778, std::int32_t(std::int32_t* count)>
    MediaHandlerCountSyncSamples;
inline constexpr ComponentRequest<28, std::int32_t(std::int32_t sample, TimeValue*,
                                                   TimeValue* duration)>
    MediaHandlerSampleToTime;
inline constexpr ComponentRequest<29, std::int32_t(TimeValue, std::int32_t* sample,
                                                   TimeValue* sampleTime, TimeValue* duration)>
    MediaHandlerTimeToSample;
/// The time of the sync sample at or before a time.
inline constexpr ComponentRequest<36, std::int32_t(TimeValue, TimeValue* syncTime)>
    MediaHandlerGetSyncTime;
inline constexpr ComponentRequest<34,
                                  std::int32_t(TimeValue, TimeValue duration, std::int32_t* size)>
    MediaHandlerGetDataSize;

inline constexpr std::uint16_t boundaryOfSample = 0x0001;
inline constexpr std::uint16_t boundaryOfDescription = 0x0002;
inline constexpr std::uint16_t boundaryOfSyncSample = 0x0008;
inline constexpr std::uint16_t boundaryOfStep = 0x0010;
inline constexpr std::uint16_t boundaryMayBeHere = 0x4000;
/// Finds -1 when there is none. Descriptions are compared with the one at `describedTime`.
inline constexpr ComponentRequest<35, std::int32_t(std::uint16_t flags, TimeValue, FixedPoint rate,
                                                   TimeValue* found, Word unused,
                                                   TimeValue describedTime)>
    MediaHandlerFindBoundary;

inline constexpr ComponentRequest<30, std::int32_t(Handle data, std::int32_t offsetInData,
                                                   std::int32_t size, TimeValue durationPerSample,
                                                   Handle description, std::int32_t count,
                                                   std::uint16_t flags, TimeValue* time)>
    MediaHandlerAddSample;
inline constexpr ComponentRequest<
    31, std::int32_t(std::int32_t offset, std::int32_t size, TimeValue durationPerSample,
                     Handle description, std::int32_t count, std::uint16_t flags, TimeValue* time)>
    MediaHandlerAddSampleReference;
/// Adds records[first] to records[last], or as many of them as it tells.
inline constexpr ComponentRequest<
    73, std::int32_t(Handle description, std::uint16_t flags, TimeValue* time,
                     TimeValue* addedDuration, std::int32_t first, std::int32_t last,
                     SampleReferenceRecord* records, std::int32_t* used)>
    MediaHandlerAddSampleReferences;
/// Accepts only samples that the media has already.
inline constexpr ComponentRequest<75, std::int32_t(Handle description, std::int32_t count,
                                                   SampleReferenceRecord* records, TimeValue* time)>
    MediaHandlerAddExistingSamples;

/// A maximum of 0 sets no limit.
inline constexpr ComponentRequest<
    32, std::int32_t(Handle data, std::int32_t maximumSize, std::int32_t* size, TimeValue,
                     TimeValue* sampleTime, TimeValue* durationPerSample, Handle description,
                     std::int32_t* descriptionIndex, std::int32_t maximumCount, std::int32_t* count,
                     std::uint16_t* flags)>
    MediaHandlerGetSample;
inline constexpr ComponentRequest<
    33,
    std::int32_t(std::int32_t* offset, std::int32_t* size, TimeValue, TimeValue* sampleTime,
                 TimeValue* durationPerSample, Handle description, std::int32_t* descriptionIndex,
                 std::int32_t maximumCount, std::int32_t* count, std::uint16_t* flags)>
    MediaHandlerGetSampleReference;
/// All records of one answer have the same description.
inline constexpr ComponentRequest<
    74, std::int32_t(TimeValue, TimeValue* sampleTime, Handle description,
                     std::int32_t* descriptionIndex, std::int32_t maximumCount,
                     TimeValue maximumDuration, std::int32_t maximumRecords,
                     SampleReferenceRecord* records, std::int32_t* recordCount)>
    MediaHandlerGetSampleReferences;

inline constexpr ComponentRequest<17, std::int32_t(std::int32_t preferred, std::int32_t maximum)>
    MediaHandlerSetChunkSizes;
inline constexpr ComponentRequest<71, std::int32_t(std::int32_t* preferred, std::int32_t* maximum)>
    MediaHandlerGetChunkSizes;
inline constexpr ComponentRequest<61, std::int32_t(std::int32_t sample, std::int32_t syncSample)>
    MediaHandlerSetShadowSync;
/// 0 for a sample without one.
inline constexpr ComponentRequest<62, std::int32_t(std::int32_t sample, std::int32_t* syncSample)>
    MediaHandlerGetShadowSync;
inline constexpr ComponentRequest<84, std::int32_t(std::int32_t sample, std::uint32_t id)>
    MediaHandlerSetSampleId;
inline constexpr ComponentRequest<85, std::int32_t(std::int32_t sample, std::uint32_t* id)>
    MediaHandlerGetSampleId;
inline constexpr ComponentRequest<86, std::int32_t(std::uint32_t id, std::int32_t* sample)>
    MediaHandlerFindSampleById;

// ---- Of the video handler alone ----------------------------------------------------------------

inline constexpr ComponentRequest<257, std::int32_t(std::int16_t* mode, RGBTriple* opColor)>
    VideoHandlerGetGraphicsMode;
inline constexpr ComponentRequest<258, std::int32_t(std::int16_t mode, const RGBTriple* opColor)>
    VideoHandlerSetGraphicsMode;
inline constexpr ComponentRequest<259, std::int32_t(FourCharacterCode codecType,
                                                    std::uint32_t accuracy, Word codec)>
    VideoHandlerSetCodecPreference;
inline constexpr ComponentRequest<260, std::int32_t(FourCharacterCode codecType,
                                                    std::uint32_t* accuracy, Word* codec)>
    VideoHandlerGetCodecPreference;
inline constexpr ComponentRequest<261, std::int32_t()> VideoHandlerResetStatistics;
/// Since the statistics were reset.
inline constexpr ComponentRequest<262, std::int32_t(FixedPoint*)> VideoHandlerGetFramesPerSecond;
inline constexpr std::uint32_t displayWithoutLeanAhead = 1;
inline constexpr ComponentRequest<267, std::int32_t(std::uint32_t* flags)>
    VideoHandlerGetDisplayFlags;
inline constexpr ComponentRequest<268, std::int32_t(std::uint32_t flags, std::uint32_t mask)>
    VideoHandlerSetDisplayFlags;
/// How long an idle of a stopped movie may decode; 0 sets no limit of its own.
inline constexpr ComponentRequest<269, std::int32_t(std::int32_t ticks)>
    VideoHandlerSetStoppedBudget;

// ---- Of the sound handler alone ----------------------------------------------------------------

inline constexpr ComponentRequest<257, std::int32_t(std::int16_t* balance)> SoundHandlerGetBalance;
inline constexpr ComponentRequest<258, std::int32_t(std::int16_t balance)> SoundHandlerSetBalance;

}  // namespace lumenfold
