// The records behind Movie, Track and Media. Each lies in a handle that stays locked for its life,
// so a reference to it holds until the record is disposed of. All of it is used under the library
// lock.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/matrix.h>
#include <lumenfold/movie_types.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/files/fork_lock.h"

namespace lumenfold {

struct ImageDecompressionSequence;
struct PixelPattern;

// ---- What movies store, field by field, in host order ------------------------------------------

struct MovieHeader {  // 'mvhd'
  std::uint32_t versionAndFlags = 0;
  std::uint32_t creationTime = 0, modificationTime = 0;
  TimeScale timeScale = 0;
  TimeValue duration = 0;
  FixedPoint preferredRate = fixedOne;
  std::int16_t preferredVolume = fullMovieVolume;
  std::array<std::uint8_t, 10> reserved = {};
  TransformMatrix matrix = identityMatrix;
  TimeValue previewTime = 0, previewDuration = 0;
  TimeValue posterTime = 0;
  TimeValue selectionTime = 0, selectionDuration = 0;
  TimeValue currentTime = 0;  // as stored; the time base has the real one
  std::uint32_t nextTrackId = 1;
};

struct TrackHeader {  // 'tkhd'
  std::uint32_t versionAndFlags = trackEnabled | trackUsageMask;
  std::uint32_t creationTime = 0, modificationTime = 0;
  std::uint32_t id = 0;
  TimeScale editTimeScale = 0;  // when not the movie's; MovieSetTimeScale settles and clears it
  TimeValue duration = 0;
  TimeValue pendingOffset = 0;  // settled together with the edit time scale
  std::uint32_t reserved = 0;
  std::int16_t layer = 0;  // the smaller, the further in front
  std::int16_t alternateGroup = 0;
  std::int16_t volume = 0;
  std::uint16_t reserved2 = 0;
  TransformMatrix matrix = identityMatrix;
  FixedPoint width = 0, height = 0;
};

struct MediaHeader {  // 'mdhd'
  std::uint32_t versionAndFlags = 0;
  std::uint32_t creationTime = 0, modificationTime = 0;
  TimeScale timeScale = 0;
  TimeValue duration = 0;
  std::int16_t language = 0, quality = 0;
};

struct TrackLoadSettings {  // 'load'
  TimeValue preloadStart = 0, preloadDuration = 0;
  std::uint32_t preloadFlags = 0, defaultHints = 0;
};

// ---- Media -------------------------------------------------------------------------------------

/// Some that were copied into another media, in their order.
struct CopiedSamples {
  Media to;
  std::int32_t first, firstCopy, count;
};

struct MediaRecord {
  FourCharacterCode tag = "mdia"_4cc;
  Media self = nullptr;
  Track track = nullptr;
  FourCharacterCode type = 0;     // as asked for; the description's subtype is the handler's
  InstanceReference handler = 0;  // may be none
  HandlerDescription handlerDescription = {};
  Handle handlerName = nullptr;  // counted text
  std::uint32_t changeCount = 0;
  MediaHeader header;
  UserData userData = nullptr;
  std::int16_t dataReferenceIndex = -1;  // where samples are added; -1: none chosen
  bool dataHandlersOpen = false;
  bool excludedFromMasterClock = false;  // while it is disposed of
  AtomContainer inputMap = nullptr;
  std::uint32_t flags = 0;
  // Its handler keeps these:
  std::int64_t tableSize = 0;         // about what it will store of the samples
  std::int32_t lastSampleWithId = 0;  // at most
  std::vector<CopiedSamples> copies;  // since MovieReleaseEditCaches

  /// Of the data reference that new samples go to.
  std::int16_t writingIndex() const { return std::max<std::int16_t>(dataReferenceIndex, 1); }
};

// ---- Tracks ------------------------------------------------------------------------------------

struct DrawingDestination {
  DrawingPort* port = nullptr;
  GraphicsDevice** device = nullptr;
};

/// Where and how a track shows; src/movie/display/ keeps it.
struct TrackDisplay {
  TransformMatrix matrix = identityMatrix;      // the track's, then the movie's
  TransformMatrix fullMatrix = identityMatrix;  // the media's before those
  std::int32_t mediaMatrixSeed = 0;
  ScanRegion** region = nullptr;  // what opaque tracks in front leave of it now
  ScanRegion** bounds = nullptr;  // all of it
  TimeValue nextChange = -1;
  bool boundsValid = false, matricesValid = false, resendMatrix = false;
  bool opaque = true, seeThrough = false;
  bool direct = true;  // not through the composition buffer
  bool usesOtherTracks = false, portChanged = false, needsRedraw = false;
  /// Why its handler has no clip: it doesn't draw until it gets one.
  ErrorCode clipError = 0;
  DrawingDestination own;  // a client's choice
  TrackAfterDrawProc afterDraw = nullptr;
  Word afterDrawReference = 0;
  DrawingDestination current;
};

constexpr bool isEmpty(const EditEntry& edit) { return edit.mediaTime < 0; }

/// The edit that was looked up last; whoever changes the list clears it.
struct CachedEdit {
  std::int32_t index = 0;  // from 1; 0: none
  TimeValue start = 0, end = 0;
};

struct TrackRecord {
  FourCharacterCode tag = "trak"_4cc;
  Track self = nullptr;
  Media media = nullptr;  // may be none
  Movie movie = nullptr;
  std::uint32_t changeCount = 0;
  std::int32_t referenceCount = 1;  // the movie's, and one for each snapshot
  TrackHeader header;
  ScanRegion** clip = nullptr;
  PixelMap** matte = nullptr;
  std::vector<EditEntry> edits;  // operations count them from 1
  std::uint32_t editListVersionAndFlags = 0;
  CachedEdit cachedEdit;
  bool batchEditing = false, editsChangedInBatch = false;
  bool enableRefused = false;  // its handler failed to take it up
  bool storedEnabled = false;
  UserData userData = nullptr;
  Handle references = nullptr;  // the entries of 'tref', in host order
  TrackLoadSettings load;
  Handle attachedHandle = nullptr;
  TrackDisplay display;

  bool enabled() const { return header.versionAndFlags & trackEnabled; }
  /// One that its handler refused, for want of a file maybe, is off only as long as it is open.
  std::uint32_t lastingFlags() const {
    return header.versionAndFlags | (enableRefused && storedEnabled ? trackEnabled : 0);
  }
  bool hasSize() const { return header.width != 0 && header.height != 0; }
  InstanceReference handler() const { return media ? (*media)->handler : 0; }
};

// ---- Movies ------------------------------------------------------------------------------------

/// What a movie covers of its port; src/movie/display/ keeps it. Regions may be null.
struct MovieDisplay {
  std::vector<Track> drawingList;  // those that use other tracks, then back to front
  bool recompute = true;           // the regions are stale
  bool redraw = false;             // they have changed, and nobody has erased yet
  bool fullRedraw = false;
  bool boxValid = false;
  bool portsChanged = false;  // of some track
  bool capturing = false;     // into a picture: the port is left alone
  bool suppressMediaQueries = false;
  TimeValue madeFor = 0, nextChange = -1;  // the regions hold from one to the other
  Rectangle box = {}, naturalBox = {};
  TransformMatrix matrixOfBox = {}, matrixBeforeBox = {};  // after and before MovieSetBox
  Rectangle posterBox = {};
  bool posterBoxGiven = false;
  ScanRegion** clip = nullptr;         // the client's, in the port's space
  ScanRegion** movieBounds = nullptr;  // all tracks, in the movie's space
  ScanRegion** bounds = nullptr;       // those that show now, in the port's space
  ScanRegion** visible = nullptr;      // the same within the clip
  bool drawn = false;                  // a turn has drawn what is visible, in this port
  ScanRegion** pendingUpdate = nullptr;

  RGBTriple foreColor = {}, backColor = {};
  PixelPattern** backPixelPattern = nullptr;  // of a colour port
  std::array<std::uint8_t, 8> backPattern = {};

  MovieRegionProc erase = nullptr, uncover = nullptr;
  Word changeReference = 0;
  MovieDrawCompleteProc drawComplete = nullptr;
  Word drawCompleteReference = 0;
  std::uint32_t drawCompleteFlags = 0;
};

/// The offscreen world in which tracks that aren't opaque meet those behind them.
struct MovieComposition {
  bool needed = false;  // the movie draws this way, even if it got no buffer
  bool bufferWanted = false;
  bool inUse = false;  // tracks are drawing: the buffer stays until their turn is over
  ScanRegion** region = nullptr;
  DrawingDestination buffer;
  GraphicsDevice** target = nullptr;  // the screen that it was made for
  std::uint32_t colorSeed = 0;        // and its colours then

  ImageDecompressionSequence* sequence = nullptr;  // moves the buffer to the port
  ScanRegion** sequenceClip = nullptr;
  DrawingDestination clientWorld;  // while there is one, the movie makes no buffer
  std::int32_t hints = 0;          // negative forbids a buffer
};

struct MovieProgress {
  ProgressProc procedure = nullptr;  // -1: the standard component's
  Word reference = 0;
  std::uint16_t operation = 0;
  std::uint32_t total = 0, done = 0, nextReportTick = 0;
  InstanceReference component = 0;
};

/// How much of its data has arrived. Known to searches/load_state.cpp alone.
struct MovieLoadState;

struct PlaySegment {
  TimeValue start = -1, end = 0;
  bool isSet() const { return start != -1; }
};

/// What a file had in one place: under a resource's id, or in its data fork.
struct StoredMovie {
  std::string path;
  std::optional<platform::FileIdentity> file;
  std::int16_t id;
  std::size_t version;    // tells its bytes from others
  std::size_t tried = 0;  // of a save that failed, and may have written it all the same

  bool sharesFileWith(const StoredMovie& other) const {
    return path == other.path || (file && file == other.file);
  }
};

struct MovieRecord {
  FourCharacterCode tag = "moov"_4cc;
  Movie self = nullptr;
  std::uint64_t serialNumber = 0;  // no other movie has had it, as may happen with the handle
  MovieHeader header;
  std::vector<Track> tracks;
  std::vector<Track> allTracks;  // also those that only a snapshot still holds
  std::uint32_t changeCount = 0;
  ScanRegion** storedClip = nullptr;
  ColorLookupTable** colorTable = nullptr;
  UserData userData = nullptr;
  Handle defaultDataReference = nullptr;  // for new media that name none
  FourCharacterCode defaultDataReferenceType = 0;
  std::optional<FileMark> defaultFile;  // what it led to when that was last used
  std::optional<StoredMovie> stored;    // what the movie was read from, or saved as
  bool disposing = false;
  bool tracksChanged = false;  // the handlers must look at their track references again
  bool creationFlag = false;   // newMovieFlagged
  bool stopAskingForLostFiles = false;
  bool hasItsRoom = false;        // in the file with its samples, which needn't leave any then
  std::int64_t samplesTaken = 0;  // bytes, with their tables, since it was opened

  TimeBase timeBase = nullptr;
  TimeCallback rateCallback = nullptr, jumpCallback = nullptr;
  Track masterClockTrack = nullptr;
  FixedPoint rate = 0, effectiveRate = 0;
  FixedPoint prerolledRate = 0;
  TimeValue prerolledTime = 0;
  std::int16_t volume = fullMovieVolume;
  bool active = false;
  std::uint16_t usage = trackInMovie;
  PlaySegment segment;

  std::int16_t language = 0, alternateGroupCount = 0;
  bool languageIsSet = false;  // by the client, here or where the selection was copied from
  bool choosesAlternates = true;

  DrawingPort* port = nullptr;
  GraphicsDevice** device = nullptr;
  MovieDisplay display;
  MovieComposition composition;

  MovieProgress progress;
  Handle sampleScratch = nullptr;  // MovieReleaseEditCaches
  std::shared_ptr<MovieLoadState> loadState;
};

inline MovieRecord& movieOf(const TrackRecord& track) { return **track.movie; }
inline TrackRecord& trackOf(const MediaRecord& media) { return **media.track; }
inline MovieRecord& movieOf(const MediaRecord& media) { return movieOf(trackOf(media)); }

/// As its handler has it; 0 for a track without a media.
inline FourCharacterCode mediaTypeOf(const TrackRecord& track) {
  return track.media ? (*track.media)->handlerDescription.subtype : 0;
}

/// The play segment, or without one all of the movie.
inline PlaySegment playRangeOf(const MovieRecord& movie) {
  return movie.segment.isSet() ? movie.segment : PlaySegment{0, movie.header.duration};
}

/// Counts a change that must be saved, also in the records above.
inline void markChanged(MovieRecord& movie) { ++movie.changeCount; }
inline void markChanged(TrackRecord& track) {
  ++track.changeCount;
  markChanged(movieOf(track));
}
inline void markChanged(MediaRecord& media) {
  ++media.changeCount;
  markChanged(trackOf(media));
}

}  // namespace lumenfold
