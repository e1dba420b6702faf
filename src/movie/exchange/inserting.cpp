// Data of a handle or the clipboard comes into a movie's selection through an import component.

#include <lumenfold/clipboard.h>
#include <lumenfold/data_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movies.h>

#include <map>

#include "components/answers.h"
#include "components/searching.h"
#include "drawing/geometry/rectangles.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/editing/progress.h"
#include "movie/editing/segments.h"
#include "movie/exchange/given_components.h"
#include "movie/exchange/importing.h"
#include "toolbox/clipboard/clipboard.h"

namespace lumenfold {
namespace {

// The flag is given both as value and as mask, so that only importers able to take handles match.
ComponentDescription handleImporters(FourCharacterCode type, FourCharacterCode mediaType = 0) {
  return {movieImporterType, type, mediaType, importsHandles, importsHandles};
}

// Answers 0 when no movie resource is on the clipboard. With a track, the importer must also fit
// the media type of that track.
ComponentReference scrapImporter(Track track) {
  if (!isOnClipboard(movieResourceType)) return 0;
  return firstComponent(handleImporters(movieResourceType, track ? mediaTypeOf(**track) : 0));
}

// A type of 0 leaves the choice to this function. The type chosen is written back, as the caller
// then opens an importer by it.
ErrorCode readScrap(FourCharacterCode* type, OwnedHandle* out) {
  if (*type == 0 && !scrapImporter(nullptr)) return noScrapDataError;
  if (*type == 0) *type = movieResourceType;
  *out = OwnedHandle(AllocateHandle(0));
  std::int32_t offset = 0;
  return *out && ScrapGetData(*out, *type, &offset) > 0 ? noError : memoryFullError;
}

/// A film on the clipboard needs no importer.
ErrorCode pasteFilm(Movie movie, std::uint32_t flags) {
  // The film is a movie of its own for the length of this call. It is disposed of whether or not
  // the pasting worked.
  const Movie film = MovieNewFromScrap(0);
  if (!film) return movieErrorWord();
  const ErrorCode error =
      flags & insertBesideSelection ? MovieAddTracksFrom(movie, film) : MoviePaste(movie, film);
  MovieDispose(film);
  return error;
}

// Takes the first matching importer that really opens, since one that is listed may still fail to.
// The result is empty when none does.
ComponentInUse openImporter(FourCharacterCode type) {
  for (const ComponentReference each : matchingComponents(handleImporters(type)))
    if (ComponentInUse importer(each); importer) return importer;
  return {};
}

/// Tells the tracks that an import has touched from the others.
class TrackChanges {
 public:
  // Keeps each track's change count by its id, as it stands before the import.
  explicit TrackChanges(const MovieRecord& movie) {
    for (const Track track : movie.tracks) counts_[(*track)->header.id] = (*track)->changeCount;
  }
  // A track whose id wasn't there before is new and counts as touched. Of the old ones, a track
  // with count 7 before and 8 now was touched; one still at 7 was not.
  bool touched(const TrackRecord& track) const {
    const auto before = counts_.find(track.header.id);
    return before == counts_.end() || before->second != track.changeCount;
  }

 private:
  std::map<std::uint32_t, std::uint32_t> counts_;
};

/// Beside the selection the material takes its length; in its place the other tracks make room.
ErrorCode fitMaterial(MovieRecord& movie, const TrackChanges& changes, bool beside, TimeValue start,
                      TimeValue selected, TimeValue added) {
  // Say 300 units were added. Beside a selection of 600, the touched tracks are scaled from 300 to
  // 600 and the selection stays 600 long. In place of the selection, the untouched tracks get an
  // empty segment of 300 at the start, and the selection becomes 300. Beside an empty selection no
  // track is altered here.
  const bool scales = beside && selected != 0;
  for (const Track handle : movie.tracks) {
    TrackRecord& track = **handle;
    ErrorCode error = noError;
    if (scales && changes.touched(track)) error = scaleSegment(track, start, added, selected);
    if (!beside && !changes.touched(track)) error = insertEmptySegment(track, start, added);
    if (error) return error;
  }
  movie.header.selectionTime = start;
  movie.header.selectionDuration = scales ? selected : added;
  Rectangle box = {};
  MovieGetBox(movie.self, &box);
  if (isEmpty(box)) MovieSetMatrix(movie.self, nullptr);
  return noError;
}

ErrorCode importAtSelection(InstanceReference importer, Handle data, MovieRecord& movie,
                            bool beside) {
  // Both are read before the selection is cleared, as the import goes to the old start.
  const TimeValue start = movie.header.selectionTime, selected = movie.header.selectionDuration;
  if (!beside)
    if (const ErrorCode error = MovieClearSelection(movie.self)) return error;
  const TrackChanges changes(movie);  // clearing is no change of the importer's
  if (movie.defaultDataReferenceType == fileReferenceType)
    MovieImportSetMediaFile(importer, movie.defaultDataReference);
  // The importer gets the address of this local record, so the record has to outlive the import
  // call below.
  ImportProgressRecord progress = {movie.progress.procedure, movie.progress.reference};
  MovieImportSetProgressProc(importer, StandardProgressProc, toWord(&progress));
  if (beside) MovieImportSetDuration(importer, selected);

  Track used = nullptr;
  TimeValue added = 0;
  std::uint32_t flags = 0;
  const ErrorCode error =
      errorOf(MovieImportFromHandle(importer, data, movie.self, nullptr, &used, start, &added,
                                    beside ? importInParallel : 0, &flags));
  // When nothing was added there is no length to scale from and no room to make, so the tracks and
  // the selection aren't fitted.
  return error || added == 0 ? error : fitMaterial(movie, changes, beside, start, selected, added);
}

// The data comes from the handle or, without one, from the clipboard. A handle needs a type, as
// nothing else tells which importer to open.
ErrorCode insertFromImporter(Handle data, FourCharacterCode type, Movie movie, std::uint32_t flags,
                             ComponentReference given) {
  if (!movie) return invalidMovieError;
  if (data && type == 0) return parameterError;
  // The film is pasted directly only if the caller left everything open: no data, no type and no
  // component.
  if (!data && type == 0 && !given && isOnClipboard(movieResourceType) && !scrapImporter(nullptr))
    return pasteFilm(movie, flags);
  // Owns the clipboard's data until the function returns; data only borrows it further down.
  OwnedHandle scrap;
  if (!data)
    if (const ErrorCode error = readScrap(&type, &scrap)) return error;
  const ComponentInUse importer = given ? ComponentInUse(given) : openImporter(type);
  if (!importer) return noComponentError;
  if (scrap && !given) MovieImportSetFromScrap(importer, true);
  if (scrap) data = scrap;
  // While the dialog is open the movie may be disposed of. The watch tells this before the movie's
  // record is touched again.
  if (flags & exchangeAskingUser) {
    const MovieWatch watched(**movie);
    if (const ErrorCode error = askImporter(importer, nullptr, data)) return error;
    if (!watched.alive()) return invalidMovieError;
  }
  return importAtSelection(importer, data, **movie, flags & insertBesideSelection);
}

constexpr Implementation operations[] = {
    reported<MovieInsertFromImporter, insertFromImporter>(),
    implements<ScrapFindMovieImporter, scrapImporter>(),
};
const OperationList insertingOperations{operations};

}  // namespace
}  // namespace lumenfold
