// Files and data references that come into a movie through import components.

#include "movie/exchange/importing.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_files.h>
#include <lumenfold/movies.h>
#include <lumenfold/offscreen.h>

#include "components/answers.h"
#include "components/searching.h"
#include "drawing/ports/ports.h"
#include "frame/owned_handle.h"
#include "frame/threads/library_lock.h"
#include "movie/core/error_reports.h"
#include "movie/core/steps.h"
#include "movie/editing/progress.h"
#include "movie/exchange/given_components.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "movie/files/open_files.h"
#include "movie/files/saving.h"
#include "storage/files/fork_conventions.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

// As required flags, the two bits of inPlaceFromFiles must both be set in a component for it to
// match.
constexpr FourCharacterCode textFileType = "TEXT"_4cc, movieExtension = "MOV "_4cc;
constexpr std::uint32_t inPlaceFromFiles = importsFiles | importsInPlace;

// Flags named in without are part of the mask but not of the wanted value, so they must be clear.
// With A and without B, the value is A and the mask A | B: a component with A alone matches, one
// with both does not. Flags named in neither are not compared.
ComponentDescription importers(FourCharacterCode subtype, std::uint32_t with,
                               std::uint32_t without = 0) {
  return {movieImporterType, subtype, 0, with, with | without};
}

struct FileKinds {
  FileInformation information = {};
  FourCharacterCode extension = 0;

  // A failed lookup of the extension is no error: its result is dropped, and extension starts at
  // 0, which callers take as none known. Only a failure to read the file information is returned.
  ErrorCode read(const FileSpec& file) {
    FileTypeFromExtension(file.name, 0, &extension);
    return GetFileSpecTypeInfo(&file, &information);
  }
};

// The error of the attempt is ignored; what counts is whether an instance came out, and that one
// is given up again at once.
bool isImageFile(const FileSpec& file) {
  InstanceReference importer = 0;
  withoutReports([&] { return OpenImporterForFile(&file, &importer); });
  return OwnedInstance(importer) != 0;
}

ErrorCode importFile(InstanceReference importer, const FileSpec& file, Movie movie) {
  Track used = nullptr;
  TimeValue added = 0;
  std::uint32_t flags = 0;
  return errorOf(MovieImportFromFile(importer, &file, movie, nullptr, &used, 0, &added, 0, &flags));
}

/// A new movie that an import fills; null after its failure.
template <typename Import>
ErrorCode newImportedMovie(ComponentReference component, std::uint32_t flags, Movie* out,
                           Import import) {
  return withoutReports([&] {
    const OwnedInstance importer(OpenComponentInstance(component));
    if (!importer) return noHandlerComponentError;
    if (*out = MovieNew(flags); !*out) return movieErrorWord();
    const ErrorCode error = import(importer, *out);
    // The pointer is cleared before the movie is disposed, so the caller never holds a dead movie.
    // After success the changed mark that the import may have left is removed, since the client
    // has edited nothing yet.
    error ? MovieDispose(std::exchange(*out, nullptr)) : MovieClearChanged(*out);
    return error;
  });
}

// ---- A file becomes a movie file ---------------------------------------------------------------

std::vector<ComponentReference> importersFor(const FileSpec& file, const FileKinds& kinds) {
  const FourCharacterCode type = kinds.information.type;
  // A known extension decides alone, and the file type is then not searched for. Only without an
  // extension does the type choose the importers.
  auto found = matchingComponents(
      kinds.extension ? importers(kinds.extension, importsFiles | importerByExtension)
                      : importers(type, importsFiles));
  // Importers for images are registered under graphicImporterType as their subtype, not under the
  // type of the image file, so they need a search of their own.
  if (found.empty() && isImageFile(file))
    return matchingComponents(importers(graphicImporterType, 0));
  // The last resort for text files with an extension that no importer claims. Without an extension
  // the first search has already asked for this very type.
  if (found.empty() && kinds.extension && type == textFileType)
    return matchingComponents(importers(textFileType, importsFiles));
  return found;
}

/// A port of its own is current while it lives, whatever the importers draw.
class PrivatePort {
 public:
  PrivatePort() {
    const Rectangle bounds = {0, 0, 1, 1};
    if (NewOffscreenWorld(&world_, 32, &bounds, nullptr, nullptr, 0) == noError)
      SetCurrentPortAndDevice(world_, nullptr);
  }
  ~PrivatePort() {
    // The former port must be current again before the world goes. Left to the member's own
    // destructor, this would happen only after the body, with a disposed world still current.
    before_.reset();
    if (world_) DisposeOffscreenWorld(world_);
  }

 private:
  // Built before the constructor body runs, so it records the caller's port and not the new world.
  std::optional<CurrentPortScope> before_{std::in_place};
  DrawingPort* world_ = nullptr;
};

// One output file serves a series of attempts: run creates it, tryWith makes a movie from the
// input and store puts that movie into it. The file specifications and the id are kept by
// reference or pointer and must outlive the object.
class FileImport {
 public:
  FileImport(const FileSpec& input, const FileSpec& output, std::int16_t* id, std::uint32_t flags,
             ImportProgressRecord progress)
      : input_(input), output_(output), id_(id), flags_(flags), progress_(std::move(progress)) {}

  ErrorCode run(const std::vector<ComponentReference>& candidates, FourCharacterCode creator,
                std::int16_t script) {
    const ResourceSettingsScope before;
    const PrivatePort port;
    // This has to come before the output is created, because creation deletes the old file and
    // with it any samples the input movie still refers to. Only candidates that open the input as
    // a movie can be affected.
    if (flags_ & createDeletingFirst && std::ranges::any_of(candidates, standsForMovies) &&
        inputNeedsOutput())
      return parameterError;
    // Must be asked before creation, since afterwards the output exists in either case.
    const bool isNew = isMadeAnew(output_, flags_);
    // A null id or one equal to movieInDataFork means no resource fork is made; any other id value
    // asks for one.
    const bool asResource = id_ && *id_ != movieInDataFork;
    if (const ErrorCode error = MovieFileCreate(
            &output_, creator, script,
            (flags_ & createDeletingFirst) | (asResource ? 0 : createWithoutResourceFork),
            file_.place(), nullptr))
      return error;
    ErrorCode error = noComponentError;
    // The first success ends the loop, and so does a stop by the user, which must not lead to the
    // next importer starting over. Otherwise the error of the last candidate remains: if the first
    // fails and the second succeeds, the result is noError and a third is not tried.
    for (const ComponentReference candidate : candidates) {
      error = withoutReports([&] { return tryWith(candidate); });
      if (!error || error == cancelledError || error == progressStoppedError) break;
    }
    const ErrorCode closing = file_.close();
    // The file is closed before it is deleted, and an output that was there before stays even
    // after a failed import. An error in closing is reported only when the import itself went
    // well.
    if (error && isNew) DeleteFile(&output_);
    return error ? error : closing;
  }

 private:
  static bool standsForMovies(ComponentReference importer) {
    const ComponentDescription description = descriptionOf(importer);
    return description.subtype == movieExtension && description.flags & importerByExtension;
  }

  /// Whether the input is a movie with samples in the file that is to be replaced.
  bool inputNeedsOutput() const {
    OwnedHandle locator;
    Movie movie = nullptr;
    // An input that does not open as a movie cannot depend on the output, so a failure here means
    // no and lets the import go on.
    if (MakeFileLocator(&output_, locator.place(), false) ||
        withoutReports([&] { return openInput(newMovieWithoutAsking, &movie); }))
      return false;
    const bool needs = holdsSamplesOf(**movie, locator, fileReferenceType);
    MovieDispose(movie);
    return needs;
  }

  ErrorCode tryWith(ComponentReference candidate) {
    Movie movie = nullptr;
    // A candidate that stands for movies is never opened as a component; the input is read
    // directly as a movie file instead.
    ErrorCode error = standsForMovies(candidate) ? openInput(0, &movie) : import(candidate, &movie);
    if (!error) error = store(movie);
    // Tests the movie and not the error, because import can fail after it has made one, for
    // example when the user cancels.
    if (movie) MovieDispose(movie);
    return error;
  }

  ErrorCode openInput(std::uint32_t flags, Movie* out) const {
    OwnedMovieFile file;
    return inTurn([&] { return MovieFileOpen(&input_, file.place(), FilePermission::read); },
                  [&] { return MovieNewFromFile(out, file, nullptr, nullptr, flags, nullptr); });
  }

  ErrorCode import(ComponentReference candidate, Movie* out) {
    // The candidate may be an instance the client has already opened and set up; that one is used
    // as it is and stays open afterwards.
    const ComponentInUse importer(candidate);
    if (!importer) return noHandlerComponentError;
    if (*out = MovieNew(0); !*out) return movieErrorWord();
    OwnedHandle locator;
    if (const ErrorCode error = MakeFileLocator(&output_, locator.place(), false)) return error;
    // Set before the import so that media data the importer creates goes into the output file.
    MovieSetDefaultDataRef(*out, locator, fileReferenceType);
    if (flags_ & exchangeAskingUser)
      if (const ErrorCode error = askImporter(importer, &input_, nullptr)) return error;
    MovieImportSetProgressProc(importer, StandardProgressProc, toWord(&progress_));
    const ErrorCode error = importFile(importer, input_, *out);
    FourCharacterCode type = 0;  // files have no type of their own here
    if (!error) MovieImportGetFileType(importer, &type);
    return error;
  }

  /// Who names no id finds the movie when he opens the file.
  ErrorCode store(Movie movie) {
    const auto put = [&](std::int16_t place) {
      return withoutReports([&] { return putMovieInto(file_, movie, &place); });
    };
    if (id_) return withoutReports([&] { return addMovieTo(file_, movie, id_); });
    // The data fork is tried first, and its error is dropped: the result is then that of the
    // second attempt. The lambda takes the place by value, so each attempt has its own copy to
    // hand out by address.
    return put(movieInDataFork) == noError ? noError : put(0);
  }

  const FileSpec &input_, &output_;
  std::int16_t* const id_;
  const std::uint32_t flags_;
  ImportProgressRecord progress_;
  // Opened by run, written by store in each attempt and closed once at the end of run.
  OwnedMovieFile file_;
};

ErrorCode importAsMovieFile(const FileSpec* input, const FileSpec* output,
                            FourCharacterCode creator, std::int16_t script, std::int16_t* id,
                            std::uint32_t flags, ComponentReference importer,
                            ProgressProc procedure, Word reference) {
  // The same file as input and output is refused only when the output is deleted first, as the
  // input would be gone before it is read.
  if (!input || !output ||
      (flags & createDeletingFirst && isSameFile(input->path(), output->path())))
    return parameterError;
  FileKinds kinds;
  if (const ErrorCode error = kinds.read(*input)) return error;
  // An importer named by the client is the sole candidate, with no fallback to others if it fails.
  const auto candidates = importer ? std::vector{importer} : importersFor(*input, kinds);
  if (candidates.empty()) return noComponentError;
  return FileImport(*input, *output, id, flags, {procedure, reference})
      .run(candidates, creator ? creator : kinds.information.creator, script);
}

// ---- The importer of a data reference ----------------------------------------------------------

ErrorCode findForDataRef(FourCharacterCode type, Handle reference, std::uint32_t flags,
                         ComponentReference* out) {
  if (type == 0 || !reference || !out) return parameterError;
  *out = 0;
  OwnedInstance handler;
  if (const ErrorCode error = openDataHandler(reference, type, dataHandlerCanRead, &handler))
    return error;
  FourCharacterCode fileType = 0;
  // Not knowing the file type is no failure; zero makes the search by type find nothing, and the
  // extension may still decide.
  if (DataHandlerGetFileType(handler, &fileType) != noError) fileType = 0;
  const FourCharacterCode extension = extensionTypeOf(handler);

  const std::uint32_t inPlace = flags & findImporterNotInPlace ? 0 : importsInPlace;
  // One of these bits is enough, which a component description cannot express because it demands
  // all its flags. Hence the search asks only for the common flags and the loop below tests the
  // rest. For a file reference, an importer that reads only files will do.
  const std::uint32_t suitable =
      importsDataReferences | (type == fileReferenceType ? importsFiles : 0);
  const auto first = [&](FourCharacterCode subtype, std::uint32_t with) {
    if (subtype != 0)
      for (const ComponentReference each : matchingComponents(importers(subtype, inPlace | with)))
        if (descriptionOf(each).flags & suitable) return each;
    return 0;
  };
  const ComponentReference byType = first(fileType, 0);
  // With both found, the type wins unless it is TEXT, when the extension wins. With only one
  // found, that one is taken, and with none the result stays 0.
  const ComponentReference byExtension = first(extension, importerByExtension);
  // Anything may be called text.
  *out = byExtension && (!byType || fileType == textFileType) ? byExtension : byType;
  if (!*out && !(flags & findImporterNotForImages)) {
    InstanceReference image = 0;
    withoutReports([&] {
      return OpenImporterForDataRef(reference, type, &image, !(flags & findImporterByValidating));
    });
    // The opened graphics importer only proves that the data is an image. What the client receives
    // is the movie importer for images, which must also meet the in-place condition.
    if (OwnedInstance(image) != 0) *out = firstComponent(importers(graphicImporterType, inPlace));
  }
  return *out ? noError : noComponentError;
}

constexpr Implementation operations[] = {
    reported<ImportFileAsMovieFile, importAsMovieFile>(),
    reported<FindImporterForDataRef, findForDataRef>(),
};
const OperationList importingOperations{operations};

}  // namespace

// An importer that does not implement the question counts as agreement. A cancellation goes before
// the answer, even when the answer reports no error.
ErrorCode askImporter(InstanceReference importer, const FileSpec* file, Handle data) {
  std::uint8_t cancelled = 0;
  const std::int32_t answer = callInWaitScope(MovieImportAskUser, importer, file, data, &cancelled);
  if (isUnanswered(answer)) return noError;
  return cancelled ? cancelledError : errorOf(answer);
}

ErrorCode importFileInPlace(const FileSpec& file, std::uint32_t newMovieFlags, Movie* out) {
  FileKinds kinds;
  if (const ErrorCode error = kinds.read(file)) return error;
  ErrorCode firstError = noError;
  const auto succeedsWith = [&](const ComponentDescription& wanted) {
    // A zero subtype or a missing component just moves on to the next way and leaves no error
    // behind.
    const ComponentReference component = wanted.subtype ? firstComponent(wanted) : 0;
    if (!component) return false;
    const ErrorCode error = newImportedMovie(
        component, newMovieFlags, out,
        [&](InstanceReference importer, Movie movie) { return importFile(importer, file, movie); });
    // The earliest error is kept, as later ways are less specific. If the importer by type fails
    // and no other way applies, its error is returned; if no component was found at all,
    // noMovieFoundError is.
    if (!firstError) firstError = error;
    return error == noError;
  };
  // The order matters: type, then extension, then image. The image test opens an importer, so it
  // runs only after the first two have failed.
  if (succeedsWith(importers(kinds.information.type, inPlaceFromFiles, importerNotForOpening)) ||
      succeedsWith(importers(kinds.extension, inPlaceFromFiles | importerByExtension,
                             importerNotForOpening)) ||
      (isImageFile(file) && succeedsWith(importers(graphicImporterType, inPlaceFromFiles))))
    return noError;
  return firstError ? firstError : noMovieFoundError;
}

ErrorCode importDataInPlace(Handle reference, FourCharacterCode type, FourCharacterCode extension,
                            std::uint32_t newMovieFlags, Movie* out) {
  // Data without a known extension is treated as text.
  const FourCharacterCode subtype = extension ? extension : textFileType;
  // Kept: importers that read files in place are asked, though they get a data reference.
  ComponentReference component = firstComponent(
      importers(subtype, inPlaceFromFiles | importerByExtension, importerNotForOpening));
  // The second search wants importers that go by file type: importerByExtension, required before,
  // must now be clear. The same code thus serves first as an extension and then as a type.
  if (!component)
    component = firstComponent(
        importers(subtype, inPlaceFromFiles, importerByExtension | importerNotForOpening));
  if (!component) return noMovieFoundError;
  return newImportedMovie(
      component, newMovieFlags, out, [&](InstanceReference importer, Movie movie) {
        Track used = nullptr;
        TimeValue added = 0;
        std::uint32_t flags = 0;
        return errorOf(MovieImportFromDataRef(importer, reference, type, movie, nullptr, &used, 0,
                                              &added, 0, &flags));
      });
}

}  // namespace lumenfold
