// The dialogs for lost files and for export.
#include <gtest/gtest.h>
#include <lumenfold/capabilities.h>
#include <lumenfold/file_dialogs.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_exchange.h>

#include "support/dialog_user.h"
#include "support/file_dialog_user.h"
#include "support/screenshots.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using namespace platform;

// Gives each test a client, an empty folder and a user. The client comes first among the members,
// so it is unregistered last, after the folder and the user have gone.
class MovieFileDialogs : public testing::Test {
 protected:
  const MovieClientScope client;
  /// "top.mov", whose data was in "Maß.mov" and lies in "b.mov" now.
  void makeMovieWithLostData() const {
    {
      // Only top is saved. The segment inserted into it refers to the data file, and both files
      // are closed at the end of this block, before the rename takes the data away.
      FileMovie data(folder.spec("Maß.mov")), top(folder.spec("top.mov"));
      addVideoTrack(data);
      addVideoTrack(data);  // one question serves both
      ASSERT_EQ(MovieInsertSegment(data, top, 0, 600, 0), 0);
      top.save();
    }
    std::filesystem::rename(folder.host("Maß.mov"), folder.host("b.mov"));
  }

  const TemporaryFolder folder;
  DesktopUser user;
};

TEST_F(MovieFileDialogs, TheUserFindsALostFileOrGivesUp) {
  makeMovieWithLostData();
  ErrorCode error = 0;
  const auto open = [&] { return openMovie(folder.spec("top.mov"), 0, &error); };

  user.then([] {
    saveScreenshot("lost_file", frontDialog());
    // The dialog holds its text with one byte for each character, and \337 is the sharp s.
    EXPECT_NE(itemText(frontDialog(), 4).find("Ma\337.mov"), std::string::npos);
  });
  user.clickAt(dialogItem(1)).during(open);
  EXPECT_EQ(error, -128);
  // Escape after item 2 gives a different error from item 1: -2000 and not -128.
  user.clickAt(dialogItem(2)).key(VK_ESCAPE).during(open);
  EXPECT_EQ(error, -2000);

  // Return in the first dialog leads on to the one that locates the file.
  user.key(VK_RETURN).then([] {
    saveScreenshot("locate_file", frontDialog());
    EXPECT_TRUE(itemText(frontDialog(), 11).starts_with("Please locate the file"));
    EXPECT_NE(itemText(frontDialog(), 11).find("Ma\337.mov"), std::string::npos);
  });
  // One path is typed although two tracks have lost their data, so the answer has to serve both.
  // Reading a sample from each proves it.
  const OwnedMovie movie = user.type(folder.path("b.mov")).key(VK_RETURN).during(open);
  ASSERT_EQ(error, 0);
  for (const int track : {1, 2})
    EXPECT_EQ(sampleAt(MovieGetTrackByIndex(movie, track), 0), frameBytes({}, 0));
}

TEST_F(MovieFileDialogs, WhereNobodyCanAnswerAllAnswersAreCancel) {
  makeMovieWithLostData();
  desktop::setInputScript({});  // the user has gone
  // The variable holds for the whole process, so it is set again at the end for the tests that
  // follow.
  unsetenv("LUMENFOLD_DESKTOP");
  ErrorCode error = 0;
  openMovie(folder.spec("top.mov"), 0, &error);
  EXPECT_EQ(error, cancelledError);
  FileDialogReply reply;
  // The plain file dialog has to give up in the same way as the question about the lost file.
  OpenFileDialog(nullptr, 0, nullptr, &reply);
  EXPECT_FALSE(reply.good);
  setenv("LUMENFOLD_DESKTOP", "memory", 1);
}

struct Exporter {
  // Static, because it is read when the instance that wrote it may be closed.
  static inline std::string exported;
  // Belongs to one instance, so "with options" appears only if the same instance was asked and
  // then wrote the file.
  bool hasOptions = false;

  std::int32_t extension(FourCharacterCode* out) { return *out = "txt "_4cc, 0; }
  std::int32_t ask(Movie, Track, TimeValue, TimeValue, std::uint8_t*) {
    return hasOptions = true, 0;
  }
  std::int32_t write(const FileSpec* file, Movie, Track, TimeValue, TimeValue) {
    // Only notes the path and writes nothing, so a file found in the folder was not made here.
    exported = std::string(file->path()) + (hasOptions ? " with options" : "");
    return 0;
  }
};
using TestExporter = StandIn<Exporter, Answers<MovieExportGetExtension, &Exporter::extension>,
                             Answers<MovieExportAskUser, &Exporter::ask>,
                             Answers<MovieExportToFile, &Exporter::write>>;

TEST_F(MovieFileDialogs, TheNameFollowsTheExportFormatWhichIsRemembered) {
  constexpr int formats = 13, options = 14;
  const TestExporter text(movieExporterType, "TEXT"_4cc, exportsToFiles | exporterHasDialog,
                          "Text");
  // Asks to be validated, but none of the calls answered here does that.
  const TestExporter unable(movieExporterType, "none"_4cc, exportsToFiles | exporterMustValidate);
  const MemoryMovie movie;
  addVideoTrack(movie);
  // The ending is wrong on purpose: the chosen format has to turn "film.old" into "film.txt".
  FileSpec file = folder.spec("film.old");
  const auto convert = [&] {
    return MovieConvertToFile(movie, nullptr, &file, 0, 0, 0, nullptr,
                              exchangeAskingUser | createDeletingFirst, 0);
  };
  const auto expectChoice = [](int choice, std::uint8_t optionsHilite) {
    // Copies the arguments, because the check runs long after expectChoice() has returned.
    return [=] {
      saveScreenshot("export", frontDialog());
      EXPECT_EQ(ControlGetMaximum(itemControl(frontDialog(), formats)), 4);
      EXPECT_EQ(ControlGetValue(itemControl(frontDialog(), formats)), choice);
      EXPECT_EQ((*itemControl(frontDialog(), options))->hilite, optionsHilite);
    };
  };

  // The first time, format 1 is chosen and has no options. End then goes to the last of the four,
  // whose options can be opened.
  user.then(expectChoice(1, inactiveHilite)).clickAt(dialogItem(formats));
  user.key(VK_END).key(VK_RETURN).clickAt(dialogItem(options));
  EXPECT_EQ(user.clickAt(fileDialogPoint(fileDialogOk)).during(convert), 0);
  EXPECT_EQ(Exporter::exported, folder.path("film.txt") + " with options");

  // The second dialog starts with format 4 and its options button active, which is what the first
  // one left.
  user.then(expectChoice(4, activeHilite)).clickAt(fileDialogPoint(fileDialogCancel));
  EXPECT_EQ(user.during(convert), -128);
  // The call may delete an existing file first, but not when the user cancels.
  EXPECT_TRUE(std::filesystem::exists(folder.host("film.txt")));
  EXPECT_EQ(GetComponentOpenCount(text), 0);
}

/// Others work while the dialog is open. The next movie or track may get the same handle.
TEST_F(MovieFileDialogs, NothingIsExportedThatGoesMeanwhile) {
  FileSpec file = folder.spec("film.mov");
  for (const bool onlyTrack : {false, true}) {
    OwnedMovie movie(MovieNew(0));
    const Track track = MovieNewTrack(movie, fixedOne, fixedOne, 0);
    // Runs while the dialog is open, when the call already holds the old handles. New records are
    // made right after the old ones go, so a handle that looks valid is not enough to prove that
    // it is the same movie or track.
    user.then([&] {
      if (onlyTrack) {
        TrackDispose(track);
      } else {
        movie.dispose();
        *movie.place() = MovieNew(0);
      }
      MovieNewTrack(movie, fixedOne, fixedOne, 0);
    });
    EXPECT_EQ(user.key(VK_RETURN).during([&] {
      return MovieConvertToFile(movie, track, &file, 0, 0, 0, nullptr, exchangeAskingUser, 0);
    }),
              onlyTrack ? invalidTrackError : invalidMovieError);
    // The error has to come before the file is created.
    EXPECT_FALSE(folder.has("film.mov"));
  }
}

TEST_F(MovieFileDialogs, TheClassicExportDialogSavesATrackThatStandsAlone) {
  const MemoryMovie movie;
  addVideoTrack(movie);
  const Track second = addVideoTrack(movie);
  // Brings up the classic dialog, and holds beyond this test unless it is set back as below.
  SetCapability("stdf"_4cc, 0);
  user.then([&] {
    saveScreenshot("classic_export", frontDialog());
    EXPECT_EQ(DialogCountItems(frontDialog()), 13);
    EXPECT_EQ(ControlGetMaximum(itemControl(frontDialog(), 13)), 2);
  });
  // The ending typed is that of another format. End picks the second of the two, and the file is
  // found as "alone.mov".
  user.type(folder.path("alone.avi")).clickAt(dialogItem(13)).key(VK_END).key(VK_RETURN);
  user.clickAt(fileDialogPoint(fileDialogOk));
  EXPECT_EQ(user.during([&] {
    return MovieConvertToFile(movie, second, nullptr, 0, 0, 0, nullptr, exchangeAskingUser, 0);
  }),
            0);
  SetCapability("stdf"_4cc, 1);
  const OwnedMovie saved = openMovie(folder.spec("alone.mov"));
  // Only the track that was passed is saved, with its sample in the new file.
  ASSERT_EQ(MovieGetTrackCount(saved), 1);
  EXPECT_EQ(sampleAt(MovieGetTrackByIndex(saved, 1), 0), frameBytes({}, 0));
}

TEST_F(MovieFileDialogs, NothingOfAFilmIsLeftThatThePersonReplaces) {
  const FileSpec file = folder.spec("old.mov");
  // Four frames with a blue of their own, so they cannot be mistaken for those of the old film.
  constexpr TestVideo added = {.frames = 4, .blue = 7};
  const auto lastFrame = [&] {
    const OwnedMovie movie = openMovie(file);
    // The added track is the last one, and time 180 lies in its fourth frame, which is number 3
    // counted from 0.
    return sampleAt(MovieGetTrackByIndex(movie, MovieGetTrackCount(movie)), 180);
  };
  struct Case {
    // The movie to be saved was opened from the very file that is replaced and still needs the
    // data in it.
    bool needsItsFile;
    int choice;
    std::int16_t id = 0;
  };
  // The cases cross both kinds of movie with both choices, and then with different ids. 128 is the
  // id that the old movie is saved under below, and 200 is one that it does not have.
  for (const auto& [needsItsFile, choice, asked] : {Case{false, 1},
                                                    {false, 2},
                                                    {true, 1},
                                                    {true, 2},
                                                    {true, 1, movieInDataFork},
                                                    {true, 2, movieInDataFork},
                                                    {true, 1, 128},
                                                    {true, 1, 200}}) {
    SCOPED_TRACE(testing::Message() << needsItsFile << choice << ' ' << asked);
    {
      FileMovie old(file, 0);
      addVideoTrack(old);
      old.save(128);
    }
    const MemoryMovie another;
    // Opened after the old file is saved and closed. The movie in memory is made in every round,
    // but takes the new track only if nothing was opened.
    const OwnedMovie opened = needsItsFile ? openMovie(file) : OwnedMovie();
    const Movie movie = opened ? Movie(opened) : Movie(another);
    addVideoTrack(movie, added);
    // The call gets the address of the id, so each round works on a copy of its own.
    std::int16_t id = asked;
    // The first Return accepts the name, and the second agrees to replace the file.
    user.type(folder.path("old.mov")).key(VK_RETURN).key(VK_RETURN);
    EXPECT_EQ(user.during([&] {
      return MovieConvertToFile(movie, nullptr, nullptr, 0, 0, 0, &id, exchangeAskingUser, choice);
    }),
              0);
    EXPECT_EQ(lastFrame(), frameBytes(added, 3));
    // A movie that came from the file keeps its old track beside the new one. One from memory
    // leaves just its own, so nothing of the old film remains.
    EXPECT_EQ(MovieGetTrackCount(openMovie(file)), needsItsFile ? 2 : 1);
  }
}

}  // namespace
}  // namespace lumenfold
