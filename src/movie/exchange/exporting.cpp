// A movie leaves through an export component, or as a movie file of one of two kinds.

#include <lumenfold/data_handlers.h>
#include <lumenfold/image_files.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movies.h>
#include <lumenfold/tracks.h>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/threads/library_lock.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_handles.h"
#include "movie/core/record_operations.h"
#include "movie/core/steps.h"
#include "movie/editing/progress.h"
#include "movie/exchange/given_components.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/files/open_files.h"
#include "movie/files/saving.h"
#include "movie/files/stored_movies.h"
#include "storage/resources/resource_files.h"
#include "toolbox/clipboard/clipboard.h"

namespace lumenfold {
namespace {

// Marks that the client gave none; through() then asks the exporter for its own.
constexpr FourCharacterCode unknownCreator = "\?\?\?\?"_4cc;

// ability is both the flags wanted and their mask, so a component's other flags don't matter. With
// a track, the search is narrowed to exporters of its media type.
ComponentDescription exporters(FourCharacterCode type, Track track, std::uint32_t ability) {
  return {movieExporterType, type, track ? mediaTypeOf(**track) : 0, ability, ability};
}

ErrorCode copyForTrack(MovieRecord& movie, Track track, Movie* out) {
  if (!track) return invalidTrackError;
  if (!out) return parameterError;
  // The copy is made through the selection, which has to span the whole movie for it.
  MovieSetSelection(movie.self, 0, movie.header.duration);
  if (*out = MovieCopySelection(movie.self); !*out) return movieErrorWord();
  // The copied tracks have handles of their own, so the ids are compared. The loop runs over a
  // copy of the table, from which TrackDispose takes tracks.
  for (const Track each : std::vector((**out)->tracks))
    if ((*each)->header.id != (*track)->header.id) TrackDispose(each);
  return noError;
}

// ---- To a file ---------------------------------------------------------------------------------

struct Conversion {
  MovieRecord& movie;
  Track track;
  const FileSpec& file;
  FourCharacterCode creator;
  std::int16_t script;
  // In: the place wanted, or null. Out: the place that a saved movie got, after success.
  std::int16_t* id;
  bool agreed;  // a person has chosen the file, whatever lies there
  // createDeletingFirst or 0, so it can go straight into the creation flags.
  std::uint32_t deleteFirst;
  bool fileIsNew = false;  // whatever lay there before is gone

  bool holdsData() const { return !deleteFirst && fileLength(file) > 0; }

  ErrorCode create(bool withResourceFork) {
    const ErrorCode error = MovieFileCreate(
        &file, creator, script, deleteFirst | (withResourceFork ? 0 : createWithoutResourceFork),
        nullptr, nullptr);
    fileIsNew |= !error;
    return error;
  }

  /// In the movie's own place, beside the file's movies, in the place of all, or of the one with
  /// which the file opens.
  ErrorCode save(Movie saved, std::optional<std::int16_t> ownPlace = {}) {
    // Without a place of its own, a movie is added when the client passes id and nobody was asked.
    // In a file that a person chose, it replaces the file's movies if id holds something other
    // than 0. The rest goes through putMovieInto.
    const auto put = ownPlace         ? putMovieUnder
                     : id && !agreed  ? addMovieTo
                     : id && *id != 0 ? replaceMoviesBy
                                      : putMovieInto;
    // With no id, the data fork is used if the file is empty or to be deleted; data that stays
    // calls for place 0 and a resource fork.
    std::int16_t place = ownPlace ? *ownPlace : id ? *id : holdsData() ? 0 : movieInDataFork;
    OwnedMovieFile opened;
    const ErrorCode error =
        inTurn([&] { return create(place != movieInDataFork || holdsData()); },
               [&] { return MovieFileOpen(&file, opened.place(), FilePermission::readWrite); },
               [&] { return put(opened, saved, &place); }, [&] { return opened.close(); });
    if (!error) giveOut(id, place);
    return error;
  }

  /// Where the film came from that a flat one is made of: elsewhere that would stay hidden.
  std::optional<std::int16_t> ownPlaceOf(const MovieRecord& flat) const {
    if (!flat.stored || !id || agreed) return {};
    const std::int16_t own = flat.stored->id;
    // The own place wins when the client gives 0, the data fork or that same place. With an own
    // place of 3, an id of 0 gives 3, and an id of 5 gives nothing, so save() adds the movie.
    return *id == 0 || *id == movieInDataFork || *id == own ? std::optional(own) : std::nullopt;
  }

  ErrorCode flatten(Movie source) {
    const FreshErrorWord errors;
    // A file whose content stays gets the samples first and the movie by save(); one made anew
    // gets both at once, the movie in the data fork.
    const bool extends = !isMadeAnew(file, deleteFirst);
    const Movie flat = MovieFlattenToNew(source, extends ? 0 : flattenWithMovieAtom, &file, creator,
                                         script, deleteFirst | createWithoutResourceFork);
    if (!flat) {
      // Nothing of an earlier file is left if it is empty now, so run() may delete it.
      fileIsNew = fileLength(file) == 0;
      return movieErrorWord();
    }
    if (!extends) giveOut(id, movieInDataFork);
    const ErrorCode error = extends ? save(flat, ownPlaceOf(**flat)) : noError;
    if (!error) noteWritten(**source, **flat);
    MovieDispose(flat);
    return error;
  }

  ErrorCode asMovie(ComponentReference choice) {
    Movie reduced = nullptr;
    if (const ErrorCode error = track ? copyForTrack(movie, track, &reduced) : noError)
      return error;
    const Movie source = reduced ? reduced : movie.self;
    const ErrorCode error = choice == exportAsMovie ? save(source) : flatten(source);
    if (reduced) MovieDispose(reduced);
    return error;
  }

  ErrorCode through(InstanceReference exporter) {
    if (creator == unknownCreator) MovieExportGetCreator(exporter, &creator);
    if (const ErrorCode error =
            create(holdsData() || descriptionOf(exporter).flags & exporterNeedsResourceFork))
      return error;
    ImportProgressRecord progress = {movie.progress.procedure, movie.progress.reference};
    MovieExportSetProgressProc(exporter, StandardProgressProc, toWord(&progress));
    return errorOf(MovieExportToFile(exporter, &file, movie.self, track, 0, movie.header.duration));
  }

  ErrorCode throughAnyOf(const ComponentDescription& search) {
    for (const ComponentReference each : matchingComponents(search)) {
      const OwnedInstance exporter(OpenComponentInstance(each));
      // Starts as 1 for an open exporter, so one that leaves the answer alone is tried.
      std::uint8_t can = exporter != 0;
      if (exporter) MovieExportValidate(exporter, movie.self, track, &can);
      if (!can) continue;
      const ErrorCode error = through(exporter);
      // The next exporter gets a turn only after a failure other than a stop, and once a file has
      // been created.
      if (!error || error == progressStoppedError || !fileIsNew) return error;
    }
    return noComponentError;
  }

  /// Only a resource fork can take it.
  void addPreview() const {
    OwnedMovieFile opened;
    if (MovieFileOpen(&file, opened.place(), FilePermission::readWrite) == noError &&
        !FileRefIsDataFork(opened))
      GenerateFilePreview(opened, nullptr);
  }

  ErrorCode run(InstanceReference exporter, const ComponentDescription& search,
                FourCharacterCode type) {
    OwnedHandle locator;
    if (const ErrorCode error = MakeFileLocator(&file, locator.place(), false)) return error;
    followDefaultFile(movie, locator, fileReferenceType);
    // There may be no file to delete: then a copy can be made of what was renamed, and is open.
    const bool copiesRenamed = exporter != exportAsMovie && isMadeAnew(file, 0);
    // Deleting a file that holds the movie's own samples would take away what is to be exported.
    // It is refused, unless a person chose the file and it becomes a movie file, which can go on
    // using them.
    if (deleteFirst &&
        (copiesRenamed ? lacksSamplesOf : holdsSamplesOf)(movie, locator, fileReferenceType)) {
      if (!agreed || !isMovieChoice(exporter)) return parameterError;
      deleteFirst = 0;  // the file keeps the samples, and gets another movie
    }
    const ResourceSettingsScope before;
    const bool isNew = isMadeAnew(file, deleteFirst);
    const ErrorCode error = isMovieChoice(exporter) ? asMovie(exporter)
                            : exporter              ? through(exporter)
                                                    : throughAnyOf(search);
    if (!error && type == movieFileType) addPreview();
    // Deletes a failed file when nothing from before was to stay in it and it has in fact been
    // started.
    if (error && fileIsNew && isNew) DeleteFile(&file);
    return error;
  }
};

ErrorCode convertToFile(MovieRecord& movie, Track track, FileSpec* file, FourCharacterCode type,
                        FourCharacterCode creator, std::int16_t script, std::int16_t* id,
                        std::uint32_t flags, ComponentReference given) {
  FileSpec chosenFile;
  if (!file && !(flags & exchangeAskingUser)) return parameterError;
  if (!file) file = &chosenFile;
  const ComponentDescription search = exporters(type, track, exportsToFiles);
  // The two movie choices are not opened as components; they travel in exporter as they are.
  const ComponentInUse inUse = isMovieChoice(given) ? ComponentInUse() : ComponentInUse(given);
  InstanceReference exporter = isMovieChoice(given) ? given : inUse;
  if (given && !exporter) return noHandlerComponentError;

  OwnedInstance chosen;
  const bool asks = flags & exchangeAskingUser;
  if (asks) {
    const bool offers =
        !(flags & exportWithoutMovieChoices) && (type == 0 || type == movieFileType);
    // Other code may run while the dialog waits, and dispose of the movie or the track. Both are
    // tested before they are used again.
    const MovieWatch watchedMovie(movie);
    const TrackWatch watchedTrack(track);
    const WaitScope waits;
    if (const ErrorCode error =
            MovieExportDialog(movie.self, track, &search, file, &exporter, offers))
      return error;
    // An exporter that the dialog has put here is now owned by this call; the one in inUse already
    // has its keeper.
    if (!isMovieChoice(exporter) && exporter != inUse) chosen = OwnedInstance(exporter);
    if (!watchedMovie.alive()) return invalidMovieError;
    if (!watchedTrack.alive()) return invalidTrackError;
  }
  if (type == 0) type = isMovieChoice(exporter) ? movieFileType : descriptionOf(exporter).subtype;
  // A person who was asked has agreed to replace the file, so deleting first is set whatever the
  // flags say.
  Conversion conversion = {
      movie,  track, *file, creator ? creator : unknownCreator,
      script, id,    asks,  asks ? createDeletingFirst : flags & createDeletingFirst};
  return withoutReports([&] { return conversion.run(exporter, search, type); });
}

// ---- To a handle -------------------------------------------------------------------------------

/// Every put empties the clipboard, so both kinds of data go there at once.
ErrorCode putOnClipboard(InstanceReference exporter, FourCharacterCode type, Handle data) {
  const auto bytes = bytesOf(data);
  // Copied before the auxiliary data is asked for, because that comes in the same handle and takes
  // the place of what is there.
  const std::vector<std::uint8_t> main(bytes.begin(), bytes.end());
  std::vector<ScrapItem> items = {{type, main}};
  // Begins as type, so an exporter that names no other kind adds no second item.
  FourCharacterCode otherType = type;
  if (MovieExportGetAuxiliaryData(exporter, data, &otherType) == noError && otherType != type &&
      otherType != 0)
    items.push_back({otherType, bytesOf(data)});
  return static_cast<ErrorCode>(putScrapItems(items));
}

ErrorCode exportToHandle(MovieRecord& movie, Track track, FourCharacterCode type, Handle to,
                         TimeValue start, TimeValue duration, Word, ComponentReference given) {
  if (type == 0) return parameterError;
  if (duration <= 0) return invalidDurationError;
  if (start < 0 || start > movie.header.duration) return invalidTimeError;
  // Subtracted rather than added, so that start plus duration can't overflow: in a movie of 1000,
  // start 800 allows at most 200.
  if (duration > movie.header.duration - start) return invalidDurationError;
  if (!given) given = firstComponent(exporters(type, track, exportsToHandles));
  if (!given) return noComponentError;
  const ComponentInUse exporter(given);
  if (!exporter) return noHandlerComponentError;
  // Without a handle from the client, the data goes into this one and from there to the clipboard.
  const OwnedHandle own(to ? nullptr : AllocateHandle(0));
  if (!to && !own) return memoryFullError;

  ImportProgressRecord progress = {movie.progress.procedure, movie.progress.reference};
  MovieExportSetProgressProc(exporter, StandardProgressProc, toWord(&progress));
  const ErrorCode error =
      errorOf(MovieExportToHandle(exporter, to ? to : own, movie.self, track, start, duration));
  return error || to ? error : putOnClipboard(exporter, type, own);
}

constexpr Implementation operations[] = {
    reporting<MovieConvertToFile, convertToFile>(),
    reporting<MovieExportThroughComponent, exportToHandle>(),
    reporting<MovieCopyForTrack, copyForTrack>(),
};
const OperationList exportingOperations{operations};

}  // namespace
}  // namespace lumenfold
