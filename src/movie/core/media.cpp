// The life of a media: it gets a handler, and the handler is attached to the track.

#include <lumenfold/media.h>
#include <lumenfold/movie_atoms.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/owned_handle.h"
#include "movie/core/media_attachment.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// The name comes from the component in either case; a given description replaces only the type,
// flags and the like. The old name is destroyed first, so when memory is full the media is left
// with a null name.
ErrorCode describeHandler(MediaRecord& media, ComponentReference component,
                          const HandlerDescription* given) {
  destroyRecord(media.handlerName);
  media.handlerName = AllocateClearedHandle(4);
  if (!media.handlerName) return memoryFullError;
  ComponentDescription own = {};
  GetComponentDescription(component, &own, media.handlerName, nullptr, nullptr);
  media.handlerDescription =
      given ? *given
            : HandlerDescription{
                  0, own.type, own.subtype, own.manufacturer, own.flags, own.flagsMask, 0};
  return noError;
}

// Takes the first media handler component whose subtype is the given type. The instance is stored
// in the media only after it has been described and initialized; until then it belongs to this
// function, which closes it on failure, so that a later freeMedia finds no handler to close.
ErrorCode openHandler(MediaRecord& media, FourCharacterCode type, Handle reference,
                      FourCharacterCode referenceType, const HandlerDescription* description) {
  const ComponentReference component = firstComponent({mediaHandlerType, type, 0, 0, 0});
  if (!component) return noComponentError;
  const InstanceReference handler = OpenComponentInstance(component);
  if (!handler) return noHandlerComponentError;
  ErrorCode error = describeHandler(media, component, description);
  if (!error)
    error = errorOf(MediaHandlerInitialize(handler, media.self, reference, referenceType));
  if (error)
    CloseComponentInstance(handler);
  else
    media.handler = handler;
  return error;
}

/// The clock that drives the movie may be the handler's, and goes with it. Other tracks may be
/// sending it their samples. A clock that they share is theirs again once the handler, as it
/// closed, has taken it from the movie.
void closeHandler(MediaRecord& media) {
  MovieRecord& movie = movieOf(media);
  // Keeps this media out while a clock is chosen below, or the movie could get back the very clock
  // that is about to go. The mark is taken off at the end, because setHandler puts a new handler
  // into the same media.
  media.excludedFromMasterClock = true;
  if (movie.masterClockTrack == media.track) MovieChooseMasterClock(movie.self, 0);
  // Remembered only for the comparison after the closing. If the time base has another clock by
  // then, the handler took its clock away as it closed, and the movie needs a new choice.
  const InstanceReference clock = TimeBaseGetClock(movie.timeBase);
  if (media.handler) CloseComponentInstance(media.handler);
  media.handler = 0;
  if (TimeBaseGetClock(movie.timeBase) != clock) MovieChooseMasterClock(movie.self, 0);
  media.excludedFromMasterClock = false;
  movie.tracksChanged = true;
}

// The track lets go of the media before the drawing list is rebuilt, so that the list is made
// without it. The track is looked up at the start because the media's record is gone after
// freeMedia.
void disposeMedia(MediaRecord& media) {
  TrackRecord& track = trackOf(media);
  if (track.media == media.self) track.media = nullptr;
  rebuildDrawingList(movieOf(track));
  freeMedia(media);
  markChanged(track);
}

// An error goes one way only: to errorOut if the caller gave one, otherwise to the error word. The
// media may be null when there is an error, since it is looked at only on success.
Media answerMedia(MediaRecord* media, ErrorCode error, ErrorCode* errorOut) {
  if (errorOut)
    *errorOut = error;
  else
    reportMovieError(error);
  return error ? nullptr : media->self;
}

// Makes the record, opens its handler and only then puts it in the track, so a failure leaves the
// track's present media alone. A type of 0 makes a media without a handler. Telling the handler
// about its track is left to the caller, as newMediaWithDescription does through joinMovie.
Media newMediaRecord(Track track, FourCharacterCode type, Handle reference,
                     FourCharacterCode referenceType, ErrorCode* errorOut,
                     const HandlerDescription* description) {
  if (!track) return answerMedia(nullptr, invalidTrackError, errorOut);
  MediaRecord* media = newRecordInHandle<MediaRecord>();
  if (!media) return answerMedia(nullptr, memoryFullError, errorOut);
  // Needed before anything can fail: freeMedia finds the track and the movie through this field,
  // and the handler is given the media while it initializes.
  media->track = track;
  media->type = type;
  const ErrorCode error =
      type ? openHandler(*media, type, reference, referenceType, description) : noError;
  if (error) {
    freeMedia(*media);
    return answerMedia(nullptr, error, errorOut);
  }
  markGeometryStale(**track);
  // The new media takes its place before the old one is freed. freeMedia clears the track's field
  // only where it still names the media being freed, so the new one stays.
  if (const Media old = std::exchange((*track)->media, media->self)) freeMedia(**old);
  rebuildDrawingList(movieOf(**track));
  return answerMedia(media, noError, errorOut);
}

// ---- A handler and its track -------------------------------------------------------------------

MediaHandlerSetupRecord setupFor(MediaRecord& media) {
  // Does more than gather values: the track's current drawing destination is set anew here, and
  // the record's port and device are taken from it. The device is dropped when the port isn't the
  // movie's.
  TrackRecord& track = trackOf(media);
  MovieRecord& movie = movieOf(track);
  DrawingDestination& to = track.display.current;
  to = sharedDestination(track);
  if (to.port != movie.port) to.device = nullptr;
  const TimeBase timeBase = MovieGetTimeBase(movie.self);
  return {.movie = movie.self,
          .track = track.self,
          .media = media.self,
          .movieTimeScale = movie.header.timeScale,
          .mediaTimeScale = media.header.timeScale,
          .movieDuration = movie.header.duration,
          .trackDuration = track.header.duration,
          .mediaDuration = media.header.duration,
          .rate = movie.effectiveRate,
          .timeBase = timeBase,
          .volume = effectiveVolume(track),
          .width = track.header.width,
          .height = track.header.height,
          .matrix = track.display.fullMatrix,
          .port = to.port,
          .device = to.device,
          .matte = track.matte,
          .inputMap = media.inputMap};
}

// Sets up the handler that the media already has; a media without one has nothing to attach. It
// serves new media, a changed handler and, through attachHandlerToTrack, other callers.
ErrorCode attach(MediaRecord& media) {
  if (!media.handler) return noError;
  TrackRecord& track = trackOf(media);
  MovieRecord& movie = movieOf(track);
  if (movie.display.recompute) {  // handlers that aren't set up yet can't say how they draw
    // The earlier value is put back rather than false, so that a caller who had already suppressed
    // the queries keeps them suppressed. All this precedes setupFor, which copies the track's
    // display values into the record.
    const bool suppressed = std::exchange(movie.display.suppressMediaQueries, true);
    recomputeDisplay(movie);
    movie.display.suppressMediaQueries = suppressed;
  }
  const MediaHandlerSetupRecord setup = setupFor(media);
  if (const auto error = errorOf(MediaHandlerSetUp(media.handler, &setup))) {
    // The track stays refused until setDataRef succeeds in giving the media another reference. An
    // unresolved reference is answered as noError, so a new media is kept although its data is
    // missing; the steps below are skipped for it too.
    TrackSetEnabled(track.self, false);
    track.enableRefused = true;
    return error == unresolvedDataReferenceError ? noError : error;
  }
  if (track.matte) movie.display.recompute = true;
  tellPlayRange(track);
  if (track.attachedHandle)
    tellHandler(media.handler, MediaHandlerSetAttachedHandle, track.attachedHandle);
  return noError;
}

// Attaches the handler, then lets the movie take account of it. The handler is enabled only if
// both the track is enabled and the movie is active.
ErrorCode joinMovie(MediaRecord& media) {
  if (const ErrorCode error = attach(media)) return error;
  MovieRecord& movie = movieOf(media);
  if (trackOf(media).enabled()) {
    if (movie.active)
      if (const ErrorCode error = tellHandler(media.handler, MediaHandlerSetEnabled, true))
        return error;
    // Starts as opaque, so a handler that succeeds without setting the flags counts as opaque. One
    // that fails to answer causes no recomputing either, unless the movie needs composition
    // anyway.
    std::uint32_t flags = drawsOpaque;
    if (movie.composition.needed ||
        (!tellHandler(media.handler, MediaHandlerGetDrawFlags, &flags) && !(flags & drawsOpaque)))
      movie.display.recompute = true;
  }
  // A time base that follows a master has its time from there. Otherwise the clock is chosen
  // again, now that this media's handler can be considered.
  if (!TimeBaseGetMaster(movie.timeBase)) MovieChooseMasterClock(movie.self, 0);
  return noError;
}

// The track's old media is disposed of before the new one is made, so after a failure the track
// has none. Without a reference, the movie's default reference and its type are used together, and
// the given referenceType is ignored.
Media newMediaWithDescription(Track track, FourCharacterCode type, TimeScale scale,
                              Handle reference, FourCharacterCode referenceType,
                              ErrorCode* errorOut, const HandlerDescription* description) {
  if (!track) return answerMedia(nullptr, invalidTrackError, errorOut);
  if ((*track)->media) disposeMedia(**(*track)->media);
  if (!reference) {
    reference = movieOf(**track).defaultDataReference;
    referenceType = movieOf(**track).defaultDataReferenceType;
  }
  ErrorCode error = noError;
  // The error is caught in a local variable, which keeps newMediaRecord from reporting it;
  // answerMedia below then hands it on just once.
  const Media media = newMediaRecord(track, type, reference, referenceType, &error, description);
  if (!media) return answerMedia(nullptr, error, errorOut);
  (*media)->header.timeScale = scale;
  // The time scale must be in the header by now, because attach passes it to the handler in the
  // setup record.
  error = joinMovie(**media);
  if (!error) return answerMedia(*media, noError, errorOut);
  disposeMedia(**media);
  return answerMedia(nullptr, error, errorOut);
}

// Type and scale are checked here and not in newMediaWithDescription. The null errorOut sends
// errors to the error word.
Media newMedia(Track track, FourCharacterCode type, TimeScale scale, Handle reference,
               FourCharacterCode referenceType) {
  if (type == 0) return answerMedia(nullptr, noMediaHandlerError, nullptr);
  if (scale < 1) return answerMedia(nullptr, invalidTimeError, nullptr);
  return newMediaWithDescription(track, type, scale, reference, referenceType, nullptr, nullptr);
}

// ---- Another handler ---------------------------------------------------------------------------

/// What one handler leaves to the next.
struct Inheritance {
  OwnedHandle reference;
  FourCharacterCode referenceType = 0;
  OwnedHandle atoms;
  std::uint32_t atomsSize = 0;
};

// Only the first data reference is passed on, and a failure to get it doesn't stop the change; a
// failure to write the information does. The output is taken over even then, so that it is
// released with the Inheritance.
ErrorCode takeInheritance(InstanceReference handler, Inheritance& taken) {
  MediaHandlerGetDataRef(handler, 1, taken.reference.place(), &taken.referenceType, nullptr);
  AtomWriter writer;
  std::int32_t error = AtomWriterBegin(&writer, false, false);
  if (!error) error = MediaHandlerWriteInformation(handler, &writer);
  taken.atoms = OwnedHandle(writer.output);
  // The writer's fill, not the size of its block, later limits what giveInheritance lets the new
  // handler read.
  taken.atomsSize = writer.fill;
  return static_cast<ErrorCode>(error);
}

// Initializing comes before reading, as the information is read into a handler that knows its
// media. If there was no earlier handler, the reference is null, the type 0, and nothing is read.
ErrorCode giveInheritance(MediaRecord& media, const Inheritance& given) {
  std::int32_t error =
      MediaHandlerInitialize(media.handler, media.self, given.reference, given.referenceType);
  AtomReaderCursor cursor{.buffer = given.atoms, .available = given.atomsSize};
  if (!error && cursor.buffer)
    error = MediaHandlerReadInformation(media.handler, &cursor, media.self);
  return static_cast<ErrorCode>(error);
}

// All that can be refused without loss comes first: until closeHandler, an error leaves the media
// with its old handler. After that the new one is in the media for good, also when an error is
// answered.
ErrorCode setHandler(MediaRecord& media, ComponentReference component) {
  ComponentDescription description;
  if (const ErrorCode error =
          GetComponentDescription(component, &description, nullptr, nullptr, nullptr))
    return error;
  if (description.type != mediaHandlerType) return wrongComponentTypeError;
  const InstanceReference handler = OpenComponentInstance(component);
  if (!handler) return noHandlerComponentError;
  Inheritance inheritance;
  // Must happen while the old handler is still open, for it writes its information itself.
  if (const ErrorCode error =
          media.handler ? takeInheritance(media.handler, inheritance) : noError) {
    CloseComponentInstance(handler);
    return error;
  }
  TrackRecord& track = trackOf(media);
  MovieRecord& movie = movieOf(track);
  // Asked before closeHandler, which may give the movie another master clock. The track can have
  // the role back only after the new handler is attached.
  const bool droveMovie = movie.masterClockTrack == track.self;
  closeHandler(media);
  media.handler = handler;
  if (const ErrorCode error = giveInheritance(media, inheritance)) return error;
  if (const ErrorCode error = attach(media)) return error;
  markGeometryStale(track);  // the new handler knows nothing of its clip yet
  rebuildDrawingList(movie);
  if (droveMovie) MovieChooseMasterClock(movie.self, 0);
  return tellHandler(handler, MediaHandlerSetEnabled, track.enabled() && movie.active);
}

// Takes the Media and not its record, so null is dealt with here: the type becomes 0, the error is
// reported, and name and manufacturer are left as they were.
void getHandlerDescription(Media media, FourCharacterCode* type, CountedText name,
                           FourCharacterCode* manufacturer) {
  giveOut(type, media ? (*media)->handlerDescription.subtype : 0);
  if (!media) return void(reportNull(media));
  giveOut(manufacturer, (*media)->handlerDescription.manufacturer);
  if (!name) return;
  const std::span stored = bytesOf((*media)->handlerName);
  // The stored length is limited to the bytes that follow it. A block of 4 bytes that claims a
  // length of 10 gives 3 characters; an empty one gives an empty name.
  name[0] = stored.empty()
                ? 0
                : static_cast<std::uint8_t>(std::min<std::size_t>(stored[0], stored.size() - 1));
  if (name[0]) std::copy_n(stored.begin() + 1, name[0], name + 1);
}

template <std::int16_t MediaHeader::*field>
void setHeaderField(MediaRecord& media, std::int16_t value) {
  // The value is stored either way, but setting the same one again doesn't count as a change.
  if (std::exchange(media.header.*field, value) != value) markChanged(media);
}

constexpr Implementation operations[] = {
    implements<MediaRecordNew, newMediaRecord>(),
    implements<TrackNewMedia, newMedia>(),
    implements<TrackNewMediaWithDescription, newMediaWithDescription>(),
    reporting<MediaOpenHandler, openHandler>(),
    reporting<MediaSetHandler, setHandler>(),
    reporting<TrackDisposeMedia, disposeMedia>(),
    answering<MediaRelease, freeMedia>(),
    implements<MediaIsValid, isRecordHandle<MediaRecord, "mdia"_4cc>>(),
    answering<MediaGetTrack, &MediaRecord::track>(),
    answering<MediaGetHandler, &MediaRecord::handler>(),
    implements<MediaGetHandlerDescription, getHandlerDescription>(),
    answering<MediaGetCreationTime>([](MediaRecord& media) { return media.header.creationTime; }),
    answering<MediaGetModificationTime>(
        [](MediaRecord& media) { return media.header.modificationTime; }),
    answering<MediaMarkChanged>([](MediaRecord& media) { markChanged(media); }),
    answering<MediaGetChangeCount, &MediaRecord::changeCount>(),
    answering<MediaGetLanguage>([](MediaRecord& media) { return media.header.language; }),
    answering<MediaSetLanguage, setHeaderField<&MediaHeader::language>>(),
    answering<MediaGetQuality>([](MediaRecord& media) { return media.header.quality; }),
    answering<MediaSetQuality, setHeaderField<&MediaHeader::quality>>(),
};
const OperationList mediaOperations{operations};

}  // namespace

// reportMovieError answers the first error since the word was cleared, so an earlier error may
// come back from here although the attaching went well.
ErrorCode attachHandlerToTrack(MediaRecord& media) { return reportMovieError(attach(media)); }

// Releases a media in any state, also one whose handler never opened. It neither rebuilds the
// drawing list nor marks the track as changed; disposeMedia does both. The handler is closed
// first, while the record, the track and the handles that it was given still exist.
void freeMedia(MediaRecord& media) {
  closeHandler(media);
  if (trackOf(media).media == media.self) trackOf(media).media = nullptr;
  for (const Handle handle : {media.userData, media.handlerName, media.inputMap})
    destroyRecord(handle);
  freeRecordInHandle(media);
}

}  // namespace lumenfold
