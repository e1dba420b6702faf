// Import, export and data that is still arriving, with small components of the test's own.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <thread>

#include "frame/owned_handle.h"
#include "support/arriving_data.h"
#include "support/plain_movie_reader.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode dots = "DOTS"_4cc;
ErrorCode failure;  // of the stand-ins' work

/// Each byte of its data becomes a frame.
struct DotsImporter {
  // Two bytes give two frames of 60 units, so 120 is reported in added. The length is read before
  // the offset is set, since afterwards it would include the empty time in front.
  std::int32_t fromHandle(Handle data, Movie movie, Track, Track*, TimeValue at, TimeValue* added,
                          std::uint32_t, std::uint32_t*) {
    const Track track = addVideoTrack(movie, {.frames = GetHandleLength(data)});
    *added = TrackGetDuration(track);
    return TrackSetOffset(track, at);
  }
  // The file is not read here: a locator for it goes to fromData, so both entry points build the
  // same track.
  std::int32_t fromFile(const FileSpec* file, Movie movie, Track, Track*, TimeValue, TimeValue*,
                        std::uint32_t, std::uint32_t*) {
    OwnedHandle locator;
    MakeFileLocator(file, locator.place(), false);
    return fromData(locator, fileReferenceType, movie, nullptr, nullptr, 0, nullptr, 0, nullptr);
  }
  // The samples are referred to in place: three bytes from offset 0 become three samples of 60
  // units, 180 in all. With "abc" that shows a at 0, b at 60 and c at 120. The count is fixed, so
  // the data must hold at least three bytes. The track already exists when failure is returned, so
  // a failing import leaves work for the caller to undo.
  std::int32_t fromData(Handle reference, FourCharacterCode type, Movie movie, Track, Track*,
                        TimeValue, TimeValue*, std::uint32_t, std::uint32_t*) {
    const Track track = MovieNewTrack(movie, fixedOne, fixedOne, 0);
    const Media media = TrackNewMedia(track, videoMediaType, 600, reference, type);
    const TestHandle described(bytesOfValue(describeVideo({})));
    MediaAddSampleReference(media, 0, 3, 60, described, 3, 0, nullptr);
    TrackInsertMedia(track, 0, 0, 180, fixedOne);
    return failure;
  }
};
using Importer = StandIn<DotsImporter, Answers<MovieImportFromHandle, &DotsImporter::fromHandle>,
                         Answers<MovieImportFromFile, &DotsImporter::fromFile>,
                         Answers<MovieImportFromDataRef, &DotsImporter::fromData>>;

/// Writes the duration as a text.
struct DotsExporter {
  std::int32_t toHandle(Handle to, Movie, Track, TimeValue, TimeValue duration) {
    const std::string text = std::to_string(duration);
    return SetHandleBytes(text.data(), to, text.size());
  }
  // The text is written before failure is returned, so a failing export leaves a file behind that
  // the conversion has to remove.
  std::int32_t toFile(const FileSpec* file, Movie, Track, TimeValue, TimeValue duration) {
    std::ofstream(platform::hostPath(file->path())) << duration;
    return failure;
  }
  std::int32_t auxiliary(Handle to, FourCharacterCode* type) {
    *type = "more"_4cc;
    return SetHandleBytes("more", to, 4);
  }
};
using Exporter = StandIn<DotsExporter, Answers<MovieExportToHandle, &DotsExporter::toHandle>,
                         Answers<MovieExportToFile, &DotsExporter::toFile>,
                         Answers<MovieExportGetAuxiliaryData, &DotsExporter::auxiliary>>;

class Exchange : public testing::Test {
 protected:
  Exchange() {
    failure = noError;
    folder.write("in.dots", "abc");
  }

  const MovieClientScope client;
  const TemporaryFolder folder;
  // Both specs are made by folder, which must stay declared above them because members are
  // initialised in order of declaration.
  const FileSpec input = folder.spec("in.dots"), output = folder.spec("out.mov");
};

TEST_F(Exchange, ImportedMaterialReplacesTheSelectionOrTakesItsLength) {
  const OwnedHandle data(newHandle("ab"));
  EXPECT_EQ(MovieInsertFromImporter(data, dots, MemoryMovie(), 0, 0), noComponentError);
  const Importer importer(movieImporterType, dots, importsHandles);
  ScrapPutData(2, dots, "ab");
  // With beside false the handle is null and the two bytes come from the clipboard. Their 120
  // units replace the 300 selected: the old track shrinks from 600 to 420 and the new one ends at
  // 220. With beside true the old track stays at 600 and the new material is stretched to 300,
  // ending at 400.
  for (const bool beside : {false, true}) {
    const MemoryMovie movie;
    const Track old = addVideoTrack(movie);
    MovieSetSelection(movie, 100, 300);
    ASSERT_EQ(MovieInsertFromImporter(beside ? Handle{data} : nullptr, dots, movie,
                                      exchangeAskingUser | (beside ? insertBesideSelection : 0), 0),
              0);
    TimeValue selected;
    MovieGetSelection(movie, nullptr, &selected);
    EXPECT_EQ(selected, beside ? 300 : 120);
    EXPECT_EQ(TrackGetDuration(MovieGetTrackByIndex(movie, 2)), 100 + selected);
    EXPECT_EQ(TrackGetDuration(old), 300 + selected);
  }
}

TEST_F(Exchange, AFileWithoutAMovieOpensThroughAnImporter) {
  ErrorCode error;
  openMovie(input, 0, &error);
  EXPECT_EQ(error, noMovieFoundError);
  const Importer importer(movieImporterType, dots,
                          importsFiles | importsInPlace | importerByExtension);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(input), 1), 60), "b");
  OwnedHandle locator;
  MakeFileLocator(&input, locator.place(), false);
  ComponentReference found;
  EXPECT_EQ(FindImporterForDataRef(fileReferenceType, locator, 0, &found), 0);
  EXPECT_EQ(found, importer);

  const FileSpec longName = folder.spec(std::string(80, 'n') + ".dots");
  folder.write(std::string(80, 'n') + ".dots", "abc");
  // The holder is emptied before its place is handed out again. The name has 85 characters, and
  // the extension at its end must still lead to the importer.
  MakeFileLocator(&longName, (locator = {}).place(), false);
  EXPECT_EQ(FindImporterForDataRef(fileReferenceType, locator, 0, &found), 0);
}

TEST_F(Exchange, DataWithoutANameOrAMovieIsTakenForText) {
  const OwnedHandle data(newHandle("abcdefghij")), reference(newHandleReference(data));
  const Importer importer(movieImporterType, "TEXT"_4cc, importsFiles | importsInPlace);
  OwnedMovie movie;
  std::int16_t id = 5;
  ASSERT_EQ(MovieNewFromDataRef(movie.place(), 0, &id, reference, handleReferenceType), 0);
  EXPECT_EQ(id, 0);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, 1), 60), "b");
}

TEST_F(Exchange, AnImportedMovieIsNotWrittenOverItsSamples) {
  const FileSpec top = folder.spec("top.mov"), copy = folder.spec("copy.mov");
  {
    FileMovie samples(output), movie(top);
    addVideoTrack(samples);
    MovieInsertSegment(samples, movie, 0, 600, 0);
    movie.save();
  }
  const Importer movies(movieImporterType, "MOV "_4cc, importsFiles | importerByExtension);
  // The movie in top refers to samples that stay in the file of output. Deleting that file first
  // would destroy them, so this target is refused, while copy is accepted.
  for (const auto& [to, answer] : {std::pair{output, parameterError}, {copy, noError}})
    EXPECT_EQ(ImportFileAsMovieFile(&top, &to, 0, 0, nullptr, createDeletingFirst, 0, nullptr, 0),
              answer);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(copy), 1), 60), frameBytes({}, 1));
}

TEST_F(Exchange, AFileIsImportedAsAMovieFile) {
  const auto import = [&](const FileSpec& to) {
    return ImportFileAsMovieFile(&input, &to, 0, 0, nullptr, createDeletingFirst, 0, nullptr, 0);
  };
  // Without an importer the old contents must survive even with createDeletingFirst, so the search
  // for one has to come before the deletion.
  folder.write("out.mov", "precious");
  EXPECT_EQ(import(output), noComponentError);
  EXPECT_EQ(folder.read("out.mov"), "precious");
  const Importer importer(movieImporterType, dots, importsFiles | importerByExtension);
  EXPECT_EQ(import(input), parameterError);
  ASSERT_EQ(import(output), 0);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(openMovie(output), 1), 120), "c");
  failure = progressStoppedError;
  EXPECT_EQ(import(output), progressStoppedError);
  EXPECT_FALSE(folder.has("out.mov"));
  EXPECT_EQ(ImportFileAsMovieFile(&input, &output, 0, 0, nullptr, 0, 0, nullptr, 0),
            progressStoppedError);
  EXPECT_FALSE(folder.has("out.mov"));
}

/// It waits for its material, or for the user.
struct WaitingImporter {
  // Static, so that a test can set what happens during the wait without reaching the component
  // instance. It must be set before an import runs, since calling an empty std::function throws.
  static inline std::function<void()> wait;
  std::int32_t ask(const FileSpec*, Handle, std::uint8_t*) const { return wait(), noError; }
  std::int32_t fromFile(const FileSpec*, Movie, Track, Track*, TimeValue, TimeValue*, std::uint32_t,
                        std::uint32_t*) const {
    return wait(), noError;
  }
};

TEST_F(Exchange, WhileAnImporterWaitsOthersHaveTheirCurrentFile) {
  const StandIn<WaitingImporter, Answers<MovieImportFromFile, &WaitingImporter::fromFile>> importer(
      movieImporterType, dots, importsFiles | importerByExtension);
  const FileSpec others = folder.spec("others");
  CreateResourceFileFromSpec(&others, 0, 0, 0);
  const ResourceFileRef own = OpenResourceFileFromSpec(&others, FilePermission::readWrite);
  ASSERT_EQ(CurrentResourceFileRef(), own);
  for (const bool callsBeforeItResumes : {false, true}) {
    WaitingImporter::wait = [=] {
      const ResourceFileRef film = CurrentResourceFileRef();
      EXPECT_NE(film, own);
      // While the lock is given up, another thread must see own as the current file, not the one
      // that the import has opened. The join comes before the resume, so that thread's call falls
      // within the suspension.
      SuspendLibraryLock();
      std::thread([own] { EXPECT_EQ(CurrentResourceFileRef(), own); }).join();
      // In the first round this short-circuits, and the importing thread makes no call until it
      // resumes. In the second it asks during the suspension and must still get film.
      EXPECT_TRUE(!callsBeforeItResumes || CurrentResourceFileRef() == film);
      ResumeLibraryLock();
      EXPECT_EQ(CurrentResourceFileRef(), film);
    };
    std::int16_t id = 0;  // its resources are opened, and become the current ones
    EXPECT_EQ(ImportFileAsMovieFile(&input, &output, 0, 0, &id, createDeletingFirst, 0, nullptr, 0),
              noError);
    EXPECT_EQ(CurrentResourceFileRef(), own);
  }
  CloseResourceFile(own);
}

/// The next movie may get the same handle.
TEST_F(Exchange, NothingIsInsertedIntoTheNextMovieWhenTheirsIsClosedMeanwhile) {
  const StandIn<WaitingImporter, Answers<MovieImportAskUser, &WaitingImporter::ask>> importer(
      movieImporterType, dots, importsHandles);
  const OwnedHandle data(newHandle("ab"));
  OwnedMovie movie(MovieNew(0));
  // Runs in the middle of the insertion, because exchangeAskingUser leads to ask. The insertion
  // was given the old handle and has to notice that this movie has ended; comparing handle values
  // would not be enough.
  WaitingImporter::wait = [&] {
    movie.dispose();
    *movie.place() = MovieNew(0);
  };
  EXPECT_EQ(MovieInsertFromImporter(data, dots, movie, exchangeAskingUser, 0), invalidMovieError);
}

TEST_F(Exchange, ExportToTheClipboardLeavesBothTypes) {
  const MemoryMovie movie;
  addVideoTrack(movie);
  const Exporter exporter(movieExporterType, dots, exportsToHandles);
  // The movie lasts 600 units, so 500 plus 101 runs one past the end and is refused, while 500
  // plus 100 just fits.
  EXPECT_EQ(MovieExportThroughComponent(movie, nullptr, dots, nullptr, 500, 101, 0, 0),
            invalidDurationError);
  ASSERT_EQ(MovieExportThroughComponent(movie, nullptr, dots, nullptr, 500, 100, 0, 0), 0);
  for (const auto& [type, text] : {std::pair{dots, "100"}, {"more"_4cc, "more"}}) {
    const OwnedHandle data(AllocateHandle(0));
    std::int32_t offset;
    ScrapGetData(data, type, &offset);
    EXPECT_EQ(contentsOf(data), text);
  }
}

TEST_F(Exchange, AMovieIsConvertedToAFile) {
  const FileSpec own = folder.spec("own.mov");
  const FileMovie movie(own);
  addVideoTrack(movie);
  const Track sound = addSoundTrack(movie);
  const auto convert = [&](FileSpec to, FourCharacterCode type, ComponentReference exporter,
                           Track track = nullptr) {
    return MovieConvertToFile(movie, track, &to, type, 0, 0, nullptr, createDeletingFirst,
                              exporter);
  };
  EXPECT_EQ(convert(own, 0, exportAsMovie), parameterError);
  ASSERT_EQ(convert(output, 0, exportAsMovie), 0);
  EXPECT_EQ(plain::top(folder.read("out.mov")).outline(), "moov mdat");
  EXPECT_EQ(MovieGetTrackCount(openMovie(output)), 2);
  FileSpec to = output;
  std::int16_t id = 0;
  ASSERT_EQ(MovieConvertToFile(movie, nullptr, &to, 0, 0, 0, &id, createDeletingFirst, 1), 0);
  EXPECT_EQ(id, 128);
  // Converting neither counts as saving the movie nor redirects it: it still has changes, and new
  // samples still go to its own file.
  EXPECT_TRUE(MovieHasChanged(movie));
  OwnedHandle newSamplesGoTo;
  FileSpec samples;
  MovieGetDefaultDataRef(movie, newSamplesGoTo.place(), nullptr);
  ResolveFileReference(newSamplesGoTo, nullptr, 0, &samples, nullptr);
  EXPECT_EQ(samples.path(), own.path());
  ASSERT_EQ(convert(output, 0, exportAsSelfContainedMovie, sound), 0);
  EXPECT_EQ((plain::top(folder.read("out.mov")) / "mdat").payload, soundBytes(0, 8000));

  // No exporter is there yet, and the file from the conversion before must survive the deleting
  // flag.
  EXPECT_EQ(convert(output, dots, 0), noComponentError);
  EXPECT_TRUE(folder.has("out.mov"));
  const Exporter exporter(movieExporterType, dots, exportsToFiles);
  ASSERT_EQ(convert(output, dots, 0), 0);
  EXPECT_EQ(folder.read("out.mov"), "600");
  failure = diskFullError;
  EXPECT_EQ(convert(output, dots, exporter), diskFullError);
  EXPECT_FALSE(folder.has("out.mov"));
}

// ---- Data that is still arriving ---------------------------------------------------------------

TEST_F(Exchange, AMovieIsLoadedAsFarAsItsDataHasCome) {
  const ArrivingData data(10);
  const MemoryMovie movie, present;
  addVideoTrack(movie);
  addVideoTrack(present);
  data.addTrack(movie, 1);  // its first second needs 200 bytes

  TimeValue time;
  // Here n seconds need 100 * (n + 1) bytes: 500 give 4 seconds, 150 do not reach the 200 for the
  // first, and 999 stay at 8 because one byte is lacking for the ninth.
  for (const auto& [bytes, seconds] : {std::pair{150, 0}, {500, 4}, {999, 8}, {1000, 9}}) {
    data.arrived = bytes;
    ASSERT_EQ(MovieGetLoadedTime(movie, &time), 0);
    EXPECT_EQ(time, seconds * 600);
  }
  std::int32_t needed;
  EXPECT_EQ(MovieGetDataRefNeededSize(movie, data.type, data.reference, &needed), 0);
  EXPECT_EQ(needed, 1000);
  std::uint8_t loading;
  EXPECT_EQ(MovieIsStillLoading(present, &loading), 0);
  EXPECT_FALSE(loading);

  const OwnedHandle table(AllocateHandle(0));
  const Track track = MovieGetTrackByIndex(present, 1);
  // A step of 0 would never reach 600. A step of 1 up to INT32_MAX asks for over two billion
  // entries, which must be answered with an error.
  EXPECT_EQ(TrackGetLoadTable(track, table, 0, 600, 0, 1, 1, nullptr), parameterError);
  EXPECT_EQ(TrackGetLoadTable(track, table, 0, INT32_MAX, 1, 1, 1, nullptr), memoryFullError);
}

}  // namespace
}  // namespace lumenfold
