// Media: the samples behind a track. Most operations pass on to the media's handler, and
// media_handlers.h says more of their arguments. Times are in the media's time scale; a description
// is a handle of sample_descriptions.h. Errors are found as movie_clients.h says.
//
//   const Media media = TrackNewMedia(track, videoMediaType, 600, nullptr, 0);
//   MediaOpenDataHandlers(media);
//   MediaAddSample(media, frame, 0, size, 40, asHandle(description), 1, 0, nullptr);
//   MediaCloseDataHandlers(media);
//   TrackInsertMedia(track, 0, 0, MediaGetDuration(media), fixedOne);
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct SampleReferenceRecord;

/// Takes the place of the track's media; the edits stay. Without a data reference it gets the
/// movie's default one.
inline constexpr Operation<2, 398,
                           Media(Track, FourCharacterCode type, TimeScale, Handle dataReference,
                                 FourCharacterCode referenceType)>
    TrackNewMedia;
/// The description, which may be null, is stored in the place of the handler's own.
inline constexpr Operation<2, 463,
                           Media(Track, FourCharacterCode type, TimeScale, Handle dataReference,
                                 FourCharacterCode referenceType, ErrorCode* error,
                                 const HandlerDescription*)>
    TrackNewMediaWithDescription;
/// The track keeps its length.
inline constexpr Operation<2, 97, ErrorCode(Media)> TrackDisposeMedia;
/// Takes any address.
inline constexpr Operation<2, 73, bool(Media)> MediaIsValid;

inline constexpr Operation<2, 197, Track(Media)> MediaGetTrack;
inline constexpr Operation<2, 102, std::uint32_t(Media)> MediaGetCreationTime;
inline constexpr Operation<2, 103, std::uint32_t(Media)> MediaGetModificationTime;
inline constexpr Operation<2, 343, void(Media)> MediaMarkChanged;
inline constexpr Operation<2, 344, std::uint32_t(Media)> MediaGetChangeCount;

inline constexpr Operation<2, 104, TimeScale(Media)> MediaGetTimeScale;
/// The samples keep their durations in units, and the track its length.
inline constexpr Operation<2, 105, ErrorCode(Media, TimeScale)> MediaSetTimeScale;
inline constexpr Operation<2, 106, TimeValue(Media)> MediaGetDuration;
/// How long a span of the media lasts in its movie. A rate of 0 counts as 1.0.
inline constexpr Operation<2, 23, TimeValue(Media, TimeValue span, FixedPoint rate)>
    MediaToMovieDuration;
inline constexpr Operation<2, 211, TimeValue(Media from, Media to, TimeValue span)>
    MediaConvertDuration;

inline constexpr Operation<2, 107, std::int16_t(Media)> MediaGetLanguage;
inline constexpr Operation<2, 108, void(Media, std::int16_t)> MediaSetLanguage;
/// Bit k of the low six: it suits a screen of 2^k bits. The next two are a level of quality.
inline constexpr Operation<2, 109, std::int16_t(Media)> MediaGetQuality;
inline constexpr Operation<2, 110, void(Media, std::int16_t)> MediaSetQuality;

/// The hints of media_handlers.h, and one that the movie sets.
inline constexpr std::uint32_t mediaDrawsOutsideMoviePort = 0x1000;
inline constexpr Operation<2, 418, std::int32_t(Media, std::uint32_t value, std::uint32_t mask)>
    MediaSetFlags;
inline constexpr Operation<2, 718, ErrorCode(Media, std::uint32_t* out)> MediaGetFlags;

// Containers are copied on the way in; only the input map is on the way out.
inline constexpr Operation<2, 585, ErrorCode(Media, AtomContainer* out)> MediaGetInputMap;
inline constexpr Operation<2, 586, ErrorCode(Media, AtomContainer)> MediaSetInputMap;
inline constexpr Operation<2, 559, ErrorCode(Media, AtomContainer* out)> MediaGetHandlerProperties;
inline constexpr Operation<2, 558, ErrorCode(Media, AtomContainer)> MediaSetHandlerProperties;

// ---- Its handler and its data ------------------------------------------------------------------

/// Stays the media's, as does what MediaGetDataHandler answers.
inline constexpr Operation<2, 113, InstanceReference(Media)> MediaGetHandler;
/// The new handler takes over the samples.
inline constexpr Operation<2, 400, ErrorCode(Media, ComponentReference)> MediaSetHandler;
inline constexpr Operation<
    2, 111, void(Media, FourCharacterCode* type, CountedText name, FourCharacterCode* manufacturer)>
    MediaGetHandlerDescription;

inline constexpr Operation<2, 409, ErrorCode(Media, std::int16_t* count)> MediaGetDataRefCount;
/// The reference is a copy for the caller.
inline constexpr Operation<2, 407,
                           ErrorCode(Media, std::int16_t index, Handle* reference,
                                     FourCharacterCode* type, std::uint32_t* attributes)>
    MediaGetDataRef;
inline constexpr Operation<
    2, 408, ErrorCode(Media, std::int16_t* index, Handle reference, FourCharacterCode type)>
    MediaAddDataRef;
inline constexpr Operation<
    2, 457, ErrorCode(Media, std::int16_t index, Handle reference, FourCharacterCode type)>
    MediaSetDataRef;
inline constexpr Operation<2, 458, ErrorCode(Media, std::int16_t index, std::uint32_t attributes)>
    MediaSetDataRefAttributes;
/// Where added samples go; -1 chooses none, and they go to the first.
inline constexpr Operation<2, 480, ErrorCode(Media, std::int16_t index)> MediaSetDataRefIndex;
inline constexpr Operation<2, 415, InstanceReference(Media, std::int16_t index)>
    MediaGetDataHandler;
inline constexpr Operation<2, 416, ErrorCode(Media, std::int16_t index, ComponentReference)>
    MediaSetDataHandler;
inline constexpr Operation<2, 414,
                           void(Media, std::int16_t index, FourCharacterCode* subtype,
                                CountedText name, FourCharacterCode* manufacturer)>
    MediaGetDataHandlerDescription;

// ---- Samples -----------------------------------------------------------------------------------

/// Samples are added between these two. The first answers changedMeanwhileError when another
/// file has taken the place of the movie's.
inline constexpr Operation<2, 114, ErrorCode(Media)> MediaOpenDataHandlers;
inline constexpr Operation<2, 115, ErrorCode(Media)> MediaCloseDataHandlers;
/// Beside sampleNotSync: a sample that the media has already is not added again.
inline constexpr std::uint16_t sampleMayBeShared = 0x4000;
/// A size of 0 stands for a missed frame, which leaves the one before it, or for a pause. With
/// sampleNotSync, that one also shows after a jump or a cut to the missed frame. Sound is counted
/// in frames of duration 1, not in packets, also when it is compressed: 1,000 packets of 'ima4' are
/// a count of 64,000.
/// The description comes back with a `dataSize` of 0, and names its data reference: who adds the
/// same image again keeps the size.
inline constexpr Operation<2, 124,
                           ErrorCode(Media, Handle data, std::int32_t offsetInData,
                                     std::int32_t size, TimeValue durationPerSample,
                                     Handle description, std::int32_t count, std::uint16_t flags,
                                     TimeValue* time)>
    MediaAddSample;
/// Samples that lie in the data already.
inline constexpr Operation<2, 125,
                           ErrorCode(Media, std::int32_t offset, std::int32_t size,
                                     TimeValue durationPerSample, Handle description,
                                     std::int32_t count, std::uint16_t flags, TimeValue* time)>
    MediaAddSampleReference;
/// Accepts only samples that the media has already; MediaAddSampleReference adds others.
inline constexpr Operation<2, 503,
                           ErrorCode(Media, Handle description, std::int32_t count,
                                     SampleReferenceRecord*, TimeValue* time)>
    MediaAddSampleReferenceTable;

/// The data handle grows, but never shrinks: `size` says how much of it is the sample. Beyond a
/// maximum that isn't 0, the answer is sampleTooLargeError.
inline constexpr Operation<2, 126,
                           ErrorCode(Media, Handle data, std::int32_t maximumSize,
                                     std::int32_t* size, TimeValue, TimeValue* sampleTime,
                                     TimeValue* durationPerSample, Handle description,
                                     std::int32_t* descriptionIndex, std::int32_t maximumCount,
                                     std::int32_t* count, std::uint16_t* flags)>
    MediaGetSample;
inline constexpr Operation<
    2, 127,
    ErrorCode(Media, std::int32_t* offset, std::int32_t* size, TimeValue, TimeValue* sampleTime,
              TimeValue* durationPerSample, Handle description, std::int32_t* descriptionIndex,
              std::int32_t maximumCount, std::int32_t* count, std::uint16_t* flags)>
    MediaGetSampleReference;
inline constexpr Operation<2, 565,
                           ErrorCode(Media, TimeValue, TimeValue* sampleTime, Handle description,
                                     std::int32_t* descriptionIndex, std::int32_t maximumRecords,
                                     std::int32_t* recordCount, SampleReferenceRecord*)>
    MediaGetSampleReferenceTable;

inline constexpr Operation<2, 121, std::int32_t(Media)> MediaGetSampleCount;
inline constexpr Operation<2, 690, std::int32_t(Media)> MediaGetSyncSampleCount;
inline constexpr Operation<
    2, 122, ErrorCode(Media, std::int32_t sample, TimeValue* time, TimeValue* duration)>
    MediaSampleToTime;
inline constexpr Operation<2, 123,
                           ErrorCode(Media, TimeValue, std::int32_t* sample, TimeValue* sampleTime,
                                     TimeValue* duration)>
    MediaTimeToSample;
inline constexpr Operation<2, 153, std::int32_t(Media, TimeValue, TimeValue duration)>
    MediaGetDataSize;

inline constexpr Operation<2, 119, std::int32_t(Media)> MediaGetSampleDescriptionCount;
/// Resizes and fills the caller's handle.
inline constexpr Operation<2, 120, ErrorCode(Media, std::int32_t index, Handle description)>
    MediaGetSampleDescription;
inline constexpr Operation<2, 464, ErrorCode(Media, std::int32_t index, Handle description)>
    MediaReplaceSampleDescription;

inline constexpr Operation<2, 289, ErrorCode(Media, std::int32_t sample, std::int32_t syncSample)>
    MediaSetShadowSync;
inline constexpr Operation<2, 290, ErrorCode(Media, std::int32_t sample, std::int32_t* syncSample)>
    MediaGetShadowSync;
inline constexpr Operation<2, 504, ErrorCode(Media, std::int32_t)> MediaSetMaximumChunkSize;
inline constexpr Operation<2, 505, ErrorCode(Media, std::int32_t* out)> MediaGetMaximumChunkSize;
inline constexpr Operation<2, 647, ErrorCode(Media, std::int32_t sample, std::uint32_t id)>
    MediaSetSampleId;
inline constexpr Operation<2, 648, ErrorCode(Media, std::int32_t sample, std::uint32_t* id)>
    MediaGetSampleId;
/// 0, and no error, when there is none.
inline constexpr Operation<2, 649, ErrorCode(Media, std::uint32_t id, std::int32_t* sample)>
    MediaFindSampleById;

/// The flags are those of MediaHandlerLoadRange. The first is the other two, with progress.
inline constexpr Operation<2, 8,
                           ErrorCode(Media, TimeValue, TimeValue duration, std::uint32_t flags)>
    MediaLoadIntoMemory;
inline constexpr Operation<2, 220,
                           ErrorCode(Media, TimeValue, TimeValue duration, std::uint32_t flags)>
    MediaLoadRange;
inline constexpr Operation<2, 218, ErrorCode(Media)> MediaLoadFinish;

// ---- Sound descriptions' extensions ------------------------------------------------------------

/// Takes the place of one of the same type; a description of version 0 gets version 1.
inline constexpr Operation<2, 719,
                           ErrorCode(Handle description, Handle data, FourCharacterCode type)>
    SoundDescriptionAddExtension;
/// A copy for the caller. When there is none, `out` stays as it is, without an error.
inline constexpr Operation<2, 720,
                           ErrorCode(Handle description, Handle* out, FourCharacterCode type)>
    SoundDescriptionGetExtension;
inline constexpr Operation<2, 721, ErrorCode(Handle description, FourCharacterCode type)>
    SoundDescriptionRemoveExtension;

// ---- For media handlers and readers of movies --------------------------------------------------

/// Type 0 makes one without a handler. The error is reported unless there is a place for it.
inline constexpr Operation<2, 33,
                           Media(Track, FourCharacterCode type, Handle dataReference,
                                 FourCharacterCode referenceType, ErrorCode* error,
                                 const HandlerDescription*)>
    MediaRecordNew;
inline constexpr Operation<2, 36,
                           ErrorCode(Media, FourCharacterCode type, Handle dataReference,
                                     FourCharacterCode referenceType, const HandlerDescription*)>
    MediaOpenHandler;
/// Frees it without telling its track.
inline constexpr Operation<2, 467, void(Media)> MediaRelease;
/// No change is counted.
inline constexpr Operation<2, 288, ErrorCode(Media, TimeValue)> MediaSetDuration;

struct SoundChannel;
struct ChannelCommand;
/// Opens a channel as the Sound Manager does, and tries once more when that fails.
inline constexpr Operation<2, 640,
                           ErrorCode(SoundChannel** channel, std::int16_t synthesizer,
                                     std::int32_t initialization,
                                     void (*callback)(SoundChannel*, ChannelCommand*))>
    SoundChannelOpenRetrying;

}  // namespace lumenfold
