// Where and how a movie shows. A track's rectangle goes through the track's matrix into the movie's
// space, and through the movie's matrix into the port's ("display").
//
// Regions, colour tables and pictures that are answered belong to the caller; those that are given
// are copied, and null is none. Errors are found as movie_clients.h says.
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/matrix.h>
#include <lumenfold/movie_types.h>
#include <lumenfold/pictures.h>
#include <lumenfold/ports.h>

namespace lumenfold {

// ---- The port ----------------------------------------------------------------------------------

/// Null: the current port and device. The movie erases with the background that the port has now.
/// It draws at once, also while the port records a picture (MovieGetPictureAtTime makes one), and
/// keeps to its own clips, not to the port's.
inline constexpr Operation<2, 22, ErrorCode(Movie, DrawingPort*, GraphicsDevice**)>
    MovieSetPortAndDevice;
inline constexpr Operation<2, 21, void(Movie, DrawingPort** port, GraphicsDevice*** device)>
    MovieGetPortAndDevice;
/// The next TaskMovies draws everything again, or what meets the region.
inline constexpr Operation<2, 31, ErrorCode(Movie)> MovieUpdateDisplay;
inline constexpr Operation<2, 554, ErrorCode(Movie, ScanRegion**)> MovieRedrawRegion;
/// The depth of the pixels that the movie, or one of its tracks, draws into; 0 when there are none.
inline constexpr Operation<2, 28, std::int16_t(Movie, Track, GraphicsDevice*** device)>
    MovieGetTargetDepthAndDevice;
/// A port of its own for one track; null: the movie's. The procedure, which may be null, is called
/// when it has drawn; for a film that plays forward in a window only if the movie has a
/// draw-complete procedure, too.
inline constexpr Operation<
    2, 157, void(Track, DrawingPort*, GraphicsDevice**, TrackAfterDrawProc, Word reference)>
    TrackSetDrawingDestination;

inline constexpr Operation<
    2, 377, void(Movie, MovieRegionProc erase, MovieRegionProc uncover, Word reference)>
    MovieSetDisplayChangeProcs;
inline constexpr Operation<
    2, 477, ErrorCode(Movie, MovieRegionProc* erase, MovieRegionProc* uncover, Word* reference)>
    MovieGetDisplayChangeProcs;
/// Called at the end of a turn in which the movie drew; with the flag, of every turn. So is the
/// procedure of MovieSetDrawCompleteProc.
inline constexpr std::uint32_t drawCompleteAlways = 1;
inline constexpr Operation<2, 478,
                           void(Movie, std::uint32_t flags, MovieDrawCompleteProc, Word reference)>
    MovieSetDrawCompleteProcWithFlags;
inline constexpr Operation<2, 266, void(Movie, MovieDrawCompleteProc, Word reference)>
    MovieSetDrawCompleteProc;

/// On the screen, tracks that aren't opaque meet those behind them in a buffer. Negative hints
/// forbid it.
inline constexpr Operation<2, 638, ErrorCode(Movie, std::int32_t)> MovieSetBufferHints;
inline constexpr Operation<2, 639, ErrorCode(Movie, std::int32_t* out)> MovieGetBufferHints;

/// A buffer of the client's in the place of the movie's own; null takes it back.
inline constexpr Operation<2, 557, void(Movie, DrawingPort* world, GraphicsDevice**)>
    MovieSetClientCompositionWorld;

inline constexpr Operation<2, 517, ErrorCode(Movie, ColorLookupTable**)> MovieSetColorTable;
/// Its own, else that of its first video, else null.
inline constexpr Operation<2, 518, ErrorCode(Movie, ColorLookupTable*** out)> MovieGetColorTable;

// ---- Place and shape ---------------------------------------------------------------------------

inline constexpr Operation<2, 249, void(Movie, Rectangle* out)> MovieGetBox;
/// Changes the movie's matrix, but neither turns nor mirrors it. The next turn erases the old
/// place: call TaskMovies before you draw there. What an inactive movie has drawn stays there until
/// you erase it.
inline constexpr Operation<2, 250, void(Movie, const Rectangle*)> MovieSetBox;
/// In the movie's space.
inline constexpr Operation<2, 556, void(Movie, Rectangle* out)> MovieGetNaturalBox;

/// A null matrix is the identity.
inline constexpr Operation<2, 49, void(Movie, TransformMatrix* out)> MovieGetMatrix;
/// The old place is erased as after MovieSetBox.
inline constexpr Operation<2, 50, void(Movie, const TransformMatrix*)> MovieSetMatrix;
inline constexpr std::uint16_t matrixChangedInPlace = 1, matrixChangeNotCounted = 2;
inline constexpr Operation<2, 188, void(Movie, const TransformMatrix*, std::uint16_t flags)>
    MovieSetMatrixWithFlags;
inline constexpr Operation<2, 86, void(Track, TransformMatrix* out)> TrackGetMatrix;
inline constexpr Operation<2, 87, void(Track, const TransformMatrix*)> TrackSetMatrix;
/// No change is counted.
inline constexpr Operation<2, 384, void(Track, const TransformMatrix*)> TrackReplaceMatrix;
/// From the media's pixels to the port's.
inline constexpr Operation<2, 611, ErrorCode(Track, TransformMatrix* out)> TrackGetDisplayMatrix;
/// The matrix itself. Whoever changes it there says so.
inline constexpr Operation<2, 100, TransformMatrix*(Movie)> MovieMatrixPointer;
inline constexpr Operation<2, 187, void(Movie)> MovieGeometryChanged;
inline constexpr Operation<2, 101, TransformMatrix*(Track)> TrackMatrixPointer;
inline constexpr Operation<2, 151, void(Track)> TrackGeometryChanged;

/// In the movie's space, and saved with it.
inline constexpr Operation<2, 256, ScanRegion**(Movie)> MovieGetStoredClip;
inline constexpr Operation<2, 257, void(Movie, ScanRegion**)> MovieSetStoredClip;
/// In the port's space. What the movie has drawn outside a new one stays there until the client
/// erases it. With a controller use MovieControllerSetClip: whenever the controller places the
/// movie, it sets that clip, or none. Where movies lie over each other in one port, the one that
/// draws last covers the others, and one that is moved can leave a blank place. To keep one in
/// front, clip its box out of those behind, anew after each move, and call TaskMovies for it first.
inline constexpr Operation<2, 252, ScanRegion**(Movie)> MovieGetDisplayClipRegion;
inline constexpr Operation<2, 253, void(Movie, ScanRegion**)> MovieSetDisplayClipRegion;

/// The smaller the layer, the further in front; in one layer, later tracks are. Pictures that lie
/// over each other should have layers before films are joined: where these have their tracks in
/// different orders, a title can get behind a picture.
inline constexpr Operation<2, 80, std::int16_t(Track)> TrackGetLayer;
inline constexpr Operation<2, 81, void(Track, std::int16_t)> TrackSetLayer;
inline constexpr Operation<2, 470, void(Movie, std::int16_t* smallest, std::int16_t* largest)>
    MovieGetLayerRange;
/// New layers for the source's tracks, in front of all of the destination's; null when they are
/// there already. The handle is the caller's: a count, then pairs of old and new, 16 bits each.
inline constexpr Operation<2, 284, Handle(Movie source, Movie destination)>
    MovieMakeLayerShiftTable;
inline constexpr Operation<2, 285, std::int16_t(Handle table, std::int16_t layer)>
    LayerShiftTableLookup;

// ---- What shows now ----------------------------------------------------------------------------

inline constexpr Operation<2, 154, bool(Movie, PointVH)> MoviePointInMovie;
inline constexpr Operation<2, 155, bool(Track, PointVH)> TrackPointInTrack;
/// In the port's space; the visible one lies within the display clip.
inline constexpr Operation<2, 251, ScanRegion**(Movie)> MovieGetDisplayRegion;
inline constexpr Operation<2, 274, ScanRegion**(Track)> TrackGetDisplayRegion;
inline constexpr Operation<2, 551, ScanRegion**(Track)> TrackGetVisibleDisplayRegion;
/// What shows at any time of a span.
inline constexpr Operation<2, 364, ScanRegion**(Movie, TimeValue, TimeValue duration)>
    MovieGetSegmentDisplayRegion;
inline constexpr Operation<2, 363, ScanRegion**(Track, TimeValue, TimeValue duration)>
    TrackGetSegmentDisplayRegion;
/// In the movie's space, and in the track's.
inline constexpr Operation<2, 254, ScanRegion**(Movie)> MovieGetBoundsRegion;
inline constexpr Operation<2, 255, ScanRegion**(Track)> TrackGetMovieBoundsRegion;
inline constexpr Operation<2, 273, ScanRegion**(Track)> TrackGetBoundsRegion;
/// The tracks that take part, in the order in which they draw; null asks for the first or the last.
inline constexpr Operation<2, 506, Track(Movie, Track)> MovieGetNextListedTrack;
inline constexpr Operation<2, 507, Track(Movie, Track)> MovieGetPreviousListedTrack;

// ---- Posters and pictures ----------------------------------------------------------------------

/// Draws it once, if the movie is active; the next turn draws the movie again.
inline constexpr Operation<2, 17, ErrorCode(Movie)> MovieShowPoster;
inline constexpr Operation<2, 367, void(Movie, Rectangle* out)> MovieGetPosterBox;
/// Isn't stored with the movie.
inline constexpr Operation<2, 368, void(Movie, const Rectangle*)> MovieSetPosterBox;
inline constexpr Operation<2, 247, RecordedPicture**(Movie)> MovieGetPosterPicture;
inline constexpr Operation<2, 29, RecordedPicture**(Movie, TimeValue)> MovieGetPictureAtTime;
/// Of the tracks that have all of the track flags.
inline constexpr Operation<2, 271, RecordedPicture**(Movie, TimeValue, std::uint32_t trackFlags)>
    MovieGetPictureWithFlags;
inline constexpr Operation<2, 30, RecordedPicture**(Track, TimeValue)> TrackGetPictureAtTime;

/// The same in steps. The record stays where it is from the beginning to the end; its fields are
/// the library's.
struct MoviePictureCapture {
  DrawingPort port;
  DrawingPort* savedPort;
  Movie movie;
  RecordedPicture** picture;
  TransformMatrix savedMatrix;
  TimeValue savedSegmentStart, savedSegmentEnd;
  bool wasActive, wasCapturing;
};
struct TrackPictureRequest {
  TimeValue time;
  std::uint32_t trackFlags;
  RecordedPicture** picture;
};
inline constexpr Operation<2, 326, bool(MoviePictureCapture*, Movie, TimeValue)>
    MoviePictureCaptureBegin;
inline constexpr Operation<2, 324, ErrorCode(Track, const TrackPictureRequest*)>
    TrackDrawIntoPicture;
inline constexpr Operation<2, 327, RecordedPicture**(MoviePictureCapture*)> MoviePictureCaptureEnd;

// ---- Numbered texts in atom containers ---------------------------------------------------------

inline constexpr Operation<
    2, 634, ErrorCode(AtomContainer, AtomReference parent, std::int32_t index, ConstCountedText)>
    AtomSetIndexedText;
inline constexpr Operation<2, 635,
                           ErrorCode(AtomContainer, AtomReference parent, std::int32_t index)>
    AtomRemoveIndexedText;
/// Text 0 stands in for a missing one; -1 when there is none at all.
inline constexpr Operation<2, 636,
                           ErrorCode(AtomContainer, AtomReference parent, std::int32_t index,
                                     std::int32_t* found, CountedText text)>
    AtomGetIndexedText;

// ---- The steps of a turn, for media handlers and controllers -----------------------------------

/// Where a time is asked for.
inline constexpr TimeValue currentMovieTime = -1;

/// Brings the regions up to date, then erases what the movie no longer covers.
inline constexpr Operation<2, 191, void(Movie, TimeValue)> MovieRecomputeDisplay;
inline constexpr Operation<2, 192, ErrorCode(Movie)> MovieRedrawDisplayChanges;
inline constexpr Operation<2, 219, void(Movie)> MovieRebuildTrackList;
/// Before the rate changes; answers whether the new one goes backward.
inline constexpr Operation<2, 193, bool(Movie, FixedPoint rate)> MovieNoteRateDirection;
/// What the tracks with all these flags cover in a span. `store`: the movie and its tracks keep the
/// regions. `shaped`: as the media handlers shape them.
using DisplayRegionQuery = ScanRegion**(Movie, std::uint16_t usage, TimeValue, TimeValue duration,
                                        bool store, bool shaped);
inline constexpr Operation<2, 164, DisplayRegionQuery> MovieComputeDisplayRegion;
/// The same; a region that is stored stays the movie's.
inline constexpr Operation<2, 307, DisplayRegionQuery> MovieBuildDisplayRegion;
inline constexpr Operation<2, 189, void(Movie, TimeValue)> MovieStoreDisplayRegions;
inline constexpr Operation<2, 162, void(Movie)> MovieClipDisplayRegion;
inline constexpr Operation<2, 163, ScanRegion**(Track, TimeValue, Rectangle* box, bool shaped)>
    TrackGetSourceRegion;
/// Whether it has all these flags and shows anything in the span.
inline constexpr Operation<2, 161, bool(Track, std::uint16_t usage, TimeValue, TimeValue duration)>
    TrackIsActiveInSpan;
/// Gives the port the movie's background for a moment, and erases the region or calls the
/// procedure.
using EraseProc = void (*)(Word argument);
inline constexpr Operation<2, 74, void(Movie, DrawingPort*, EraseProc, Word regionOrArgument)>
    MovieEraseRegion;
/// For a track whose handler hands its samples to other tracks, and so goes first.
inline constexpr Operation<2, 587, void(Track, std::uint32_t flag)> TrackSetUsesOtherTracks;
inline constexpr Operation<2, 727, void(Media, bool sendMatrix, bool sendRegion)>
    TrackUpdateHandlerGeometry;
inline constexpr Operation<2, 79, ErrorCode(Movie)> MovieUpdateCompositionBuffer;
inline constexpr Operation<2, 293, void(Movie, bool tellTracks)> MovieReleaseCompositionBuffer;
inline constexpr Operation<2, 589, ErrorCode(Media, Movie)> TrackAssignDrawingPort;
/// Its handler draws in another way than before: the next turn asks it again.
inline constexpr Operation<2, 393, void(Track)> TrackMarkMovieGeometryDirty;
inline constexpr Operation<2, 546, ErrorCode(Track)> TrackCheckOnly;

}  // namespace lumenfold
