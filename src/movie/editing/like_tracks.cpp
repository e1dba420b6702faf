/*
 * Makes tracks that resemble others, and tells whether two resemble each other enough for segments
 * of one to go into the other. A new track is made in three steps: an empty one of the source's
 * size and volume, a media of the same kind, then the copied settings; if a later step fails, the
 * track is disposed of again. The comparison goes from header fields over matrix, clip and matte
 * to the media, whose handler has the last word. Inserting into another movie uses both halves:
 * the comparison finds partners, and tracks without one get a copy.
 */
#include "movie/editing/like_tracks.h"

#include <lumenfold/colors.h>
#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_atoms.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/tracks.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/containers/user_data.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "storage/atoms.h"

namespace lumenfold {
namespace {

// ---- Copying settings --------------------------------------------------------------------------

ErrorCode copyMediaProperties(const MediaRecord& source, MediaRecord& destination) {
  destination.header.language = source.header.language;
  destination.header.quality = source.header.quality;
  if (source.handler && destination.handler) {
    MediaHandlerTakeSettings(destination.handler, source.handler, source.self);
    AtomContainer properties = nullptr;
    // Failure to read or set the properties is dropped, so the user data and the input map are
    // still copied.
    if (MediaHandlerGetProperties(source.handler, &properties) == noError)
      withoutReports([&] { return MediaHandlerSetProperties(destination.handler, properties); });
  }
  if (const ErrorCode error =
          copyUserData(source.userData, asHandle(destination.self), destination.userData))
    return error;
  // Goes on when only the destination has a map, so that the source's null takes its place.
  if (!source.inputMap && !destination.inputMap) return noError;
  return MediaSetInputMap(destination.self, source.inputMap);
}

// Doesn't stop at a failing step: the later settings are still copied, and the answer is what the
// movie error word holds at the end.
ErrorCode copyProperties(const TrackRecord& source, Track to) {
  if (!to) return reportNull(to);
  TrackRecord& destination = **to;
  const FreshErrorWord errors;
  destination.load = source.load;
  destination.header.matrix = source.header.matrix;
  TrackSetVolume(to, source.header.volume);
  TrackSetClipRegion(to, source.clip);
  reportMovieError(copyUserData(source.userData, asHandle(to), destination.userData));
  std::uint32_t flags = source.lastingFlags() & atomFlagsMask;
  // Here the destination can't be switched on, and the source is off at the moment. What the
  // source's lasting flags say of being enabled is kept in `storedEnabled`, and the track itself
  // stays off.
  if (destination.enableRefused && !source.enabled()) {
    destination.storedEnabled = flags & trackEnabled;
    flags &= ~trackEnabled;
  }
  TrackSetFlags(to, flags, atomFlagsMask);
  // A null from the source must get through as well, or the destination would keep a handle of its
  // own. The same goes for the matte.
  if (source.attachedHandle || destination.attachedHandle)
    TrackSetAttachedHandle(to, source.attachedHandle);
  if (source.matte || destination.matte) TrackSetMatte(to, source.matte);
  if (source.media && destination.media)
    reportMovieError(copyMediaProperties(**source.media, **destination.media));
  // The matrix was written straight into the header, so the change has to be announced here.
  TrackGeometryChanged(to);
  markChanged(destination);
  return movieErrorWord();
}

// Without a reference, the source's first one is used, and its type replaces the argument.
ErrorCode newMediaLike(const MediaRecord& source, Track track, Handle reference,
                       FourCharacterCode type) {
  // Declared out here because `reference` borrows the handle until the media is made.
  OwnedHandle first;
  if (!reference) {
    MediaHandlerGetDataRef(source.handler, 1, first.place(), &type, nullptr);
    reference = first;
  }
  const HandlerDescription& description = source.handlerDescription;
  const auto attempt = [&](FourCharacterCode mediaType, const HandlerDescription* stored) {
    return withoutReports([&] {
      ErrorCode error = noError;
      const Media made = TrackNewMediaWithDescription(track, mediaType, source.header.timeScale,
                                                      reference, type, &error, stored);
      // A null media without an error still has to count as a failure.
      return made || error ? error : memoryFullError;
    });
  };
  // The handler of the source's own kind comes first. Only if that fails, and the description
  // allows it, does the generic one stand in; it gets the stored description and the source's
  // handler name, so that the media still tells what it really is.
  ErrorCode error = attempt(description.subtype, nullptr);
  if (!error || !(description.flags & mayUseGenericHandler)) return error;
  if ((error = attempt(genericMediaType, &description)) || !source.handlerName) return error;
  return setHandleContents((*(*track)->media)->handlerName, bytesOf(source.handlerName));
}

ErrorCode newLike(const TrackRecord& source, Movie movie, Handle reference, FourCharacterCode type,
                  Track* out) {
  giveOut(out, nullptr);
  if (!movie) return invalidMovieError;
  TrackRecord* made = nullptr;
  const ErrorCode error = newTrackLike(source, **movie, reference, type, &made);
  if (made) giveOut(out, made->self);
  return error;
}

// ---- Comparing ---------------------------------------------------------------------------------

bool pixelsAgree(const PixelMap& a, const PixelMap& b) {
  // Needs two maps of equal bounds and depth, since only those of `a` are read. A missing address
  // agrees only with another missing one.
  const std::uint8_t *row = pixelAddress(a), *other = pixelAddress(b);
  if (!row || !other) return row == other;
  // Bits rounded up to whole bytes: 10 pixels of 1 bit give (10 + 7) / 8 = 2. What fills a row
  // behind these bytes isn't compared.
  const std::size_t used = (std::size_t{a.pixelSize} * widthOf(a.bounds) + 7) / 8;
  for (int y = a.bounds.top; y < a.bounds.bottom; ++y) {
    if (std::memcmp(row, other, used) != 0) return false;
    row += a.bytesPerRow();
    other += b.bytesPerRow();
  }
  return true;
}

bool mattesAgree(PixelMap** a, PixelMap** b) {
  if (!a || !b) return a == b;
  const auto form = [](const PixelMap& map) {
    return std::tuple(map.rowBytes, map.bounds, map.pixelType, map.pixelSize, map.componentCount,
                      map.componentSize, map.format);
  };
  const auto colors = [](const PixelMap& map) {
    const auto bytes = bytesOf(asHandle(map.colorTable));
    // Leaves out the leading structure, so two tables that differ only there agree. The minimum
    // keeps the offset within a table that is shorter.
    return bytes.subspan(std::min(bytes.size(), sizeof(ColorLookupTable)));
  };
  // The form has to be compared first, because `pixelsAgree` relies on it.
  return form(**a) == form(**b) && std::ranges::equal(colors(**a), colors(**b)) &&
         pixelsAgree(**a, **b);
}

bool mediaAgree(const MediaRecord& a, const MediaRecord& b) {
  if (a.handlerDescription.subtype != b.handlerDescription.subtype ||
      a.header.language != b.header.language || a.header.timeScale != b.header.timeScale ||
      a.header.quality != b.header.quality)
    return false;
  std::uint8_t compatible = 0;
  const auto ask = [&] {
    // The handler of `b` judges the media of `a`, as `b` would take in the samples. An error
    // counts as a no.
    return MediaHandlerIsCompatible(b.handler, &compatible, a.self, a.handler);
  };
  return withoutReports(ask) == noError && compatible;
}

/// Whether what `a` shows looks and sounds the same when it goes into `other`.
bool canShare(const TrackRecord& a, Track other) {
  if (!other || !a.handler() || !(*other)->handler()) return false;
  const TrackRecord& b = **other;
  const auto look = [](const TrackHeader& header) {
    // Which of several alternates is enabled changes with the user's language.
    const bool isAlternate = header.alternateGroup > 0;
    const std::uint32_t kept = isAlternate ? trackUsageMask : trackUsageMask | trackEnabled;
    // `isAlternate` is compared too, so an alternate never agrees with a track outside any group.
    return std::tuple(header.width, header.height, header.versionAndFlags & kept, header.volume,
                      header.layer, isAlternate);
  };
  // What is off only for want of a file counts as on, unless the other track wants one, too.
  TrackHeader header = a.header;
  if (!b.enableRefused) header.versionAndFlags = a.lastingFlags();
  return look(header) == look(b.header) && MatricesEqual(&a.header.matrix, &b.header.matrix) &&
         RegionsSame(a.clip, b.clip) && mattesAgree(a.matte, b.matte) &&
         mediaAgree(**a.media, **b.media);
}

constexpr Implementation operations[] = {
    reporting<TrackNewLike, newLike>(),
    answering<TrackCopyProperties, copyProperties>(),
    answering<TrackCanShareSegments, canShare>(),
};
const OperationList likeTrackOperations{operations};

}  // namespace

// Leaves the layer and the alternate group to the caller. When not even an empty track can be
// made, `out` isn't written, so callers start it at null.
ErrorCode newTrackLike(const TrackRecord& source, MovieRecord& movie, Handle dataReference,
                       FourCharacterCode type, TrackRecord** out) {
  const TrackHeader& header = source.header;
  const Track track = MovieNewTrack(movie.self, header.width, header.height, header.volume);
  if (!track) return memoryFullError;
  // A source without a handler gives a track without media, which is no error.
  ErrorCode error =
      source.handler() ? newMediaLike(**source.media, track, dataReference, type) : noError;
  if (!error) error = copyProperties(source, track);
  if (error) TrackDispose(track);
  *out = error ? nullptr : *track;
  return error;
}

// Overwrites the flags that `copyProperties` has set, so it comes after that. It also has to come
// before references are translated, since these take the id from the copy's header.
void takeIdentity(const TrackRecord& source, TrackRecord& copy) {
  copy.header.versionAndFlags = source.header.versionAndFlags;
  copy.header.creationTime = source.header.creationTime;
  copy.header.id = source.header.id;
  movieOf(copy).tracksChanged = true;  // references name tracks by their ids
  copy.header.reserved = source.header.reserved;
}

}  // namespace lumenfold
