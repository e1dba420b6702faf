/*
 * Drives the file dialog with preview by scripted user input and checks its reply, the files it
 * writes and what it draws. A test queues keys, clicks and checks on the fixture's user first and
 * then calls choose(), during which the script runs, so expectations inside the lambdas are
 * evaluated while a dialog is up. Components built on Helper stand in for importers, preview
 * makers and viewers, and tests steer or read them through its static fields.
 */
#include <gtest/gtest.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_files.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/preview_dialogs.h>
#include <lumenfold/shapes.h>

#include "support/dialog_user.h"
#include "support/file_dialog_user.h"
#include "support/jpeg_streams.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using namespace platform;

constexpr int areaItem = 11, createItem = 14, showItem = 15;

struct Helper {
  static inline ErrorCode importResult;
  static inline int optionsAsked;

  std::int32_t import(const FileSpec*, Movie movie, Track, Track*, TimeValue, TimeValue*,
                      std::uint32_t, std::uint32_t*) {
    // The track goes in only on success, and the conversion test finds it again in the written
    // file.
    if (!importResult) addVideoTrack(movie);
    return importResult;
  }
  std::int32_t ask(const FileSpec*, Handle, std::uint8_t*) { return ++optionsAsked, 0; }
  // The type handed back decides which viewer is looked up, so "blot" must match the subtype under
  // which the viewer is registered.
  std::int32_t make(FourCharacterCode* type, Handle* data, const FileSpec*,
                    const ProgressProcRecord*) {
    *type = "blot"_4cc;
    *data = newHandle("ink");
    return 0;
  }
  // A painted oval covers the middle of its rectangle though not the corners, which is why
  // showsPreview() looks at the middle.
  std::int32_t show(FourCharacterCode, Handle, const Rectangle* area) {
    return PaintOvalShape(area), 0;
  }
};
using Importer = StandIn<Helper, Answers<MovieImportFromFile, &Helper::import>>;

class PreviewDialog : public testing::Test {
 protected:
  PreviewDialog() {
    Helper::importResult = 0;
    folder.write("a.mov", "movie");
    folder.write("b.xyz", "other");
  }

  // The type is passed by address as a list of one. The script has to be queued before this call,
  // which returns once the dialog is done and reply is filled in.
  void choose(FourCharacterCode type = movieFileType) {
    user.during([&] { return ChooseFileWithPreviewStandard(nullptr, 1, &type, &reply); });
  }
  // The title is captured by value because the check runs later, when the argument of this call no
  // longer exists.
  static std::function<void()> expectButton(std::string title) {
    return [title] {
      char text[32] = {};
      GetWindowTextA(fileDialogChild(fileDialogOk), text, sizeof text);
      EXPECT_EQ(text, title);
    };
  }
  // A pixel of 0 is black, the colour that Helper::show leaves in the middle of the preview area.
  static bool showsPreview() {
    const POINT middle = itemMiddle(frontDialog(), areaItem);
    return desktop::picture().at(middle.x, middle.y) == 0;
  }

  const TemporaryFolder folder;
  DesktopUser user;
  FileDialogReply reply;
};

TEST_F(PreviewDialog, MakesAndShowsAPreviewAndRemembersWhetherTo) {
  const StandIn<Helper, Answers<PreviewMakePreview, &Helper::make>> maker(previewMakerType,
                                                                          movieFileType);
  const StandIn<Helper, Answers<PreviewShowData, &Helper::show>> viewer(previewViewerType,
                                                                        "blot"_4cc);
  // A hilite of 0 means an active control. It serves as a condition to wait for, since the button
  // needn't be active at the moment the name has been typed.
  const auto canCreate = [] { return (*itemControl(frontDialog(), createItem))->hilite == 0; };
  int fullWidth = 0;
  // Before a name is typed there is nothing to make a preview of. The width is noted here for
  // comparison with the second dialog.
  user.then([&] {
    EXPECT_FALSE(canCreate());
    fullWidth = frontDialog()->portRect.right;
  });
  user.type(folder.path("a.mov")).waitUntil(canCreate);
  user.clickAt(dialogItem(createItem)).wait(1000).then([] { EXPECT_TRUE(showsPreview()); });
  // Once the preview has been made the button is inactive again. The click on the show item then
  // hides the preview, and the next dialog must open that way.
  user.then([&] { EXPECT_FALSE(canCreate()); }).clickAt(dialogItem(showItem));
  user.clickAt(fileDialogPoint(fileDialogOk));
  choose();
  EXPECT_TRUE(reply.good);
  EXPECT_EQ(reply.file.path(), folder.path("a.mov"));

  user.then([&] { EXPECT_EQ(frontDialog()->portRect.right, fullWidth - 111); });
  // The dialog is 111 narrower while the preview is hidden, so the click has to land 111 further
  // left than the item's reported middle.
  user.clickAt([] {
    POINT place = itemMiddle(frontDialog(), showItem);
    return POINT{place.x - 111, place.y};
  });
  user.then([&] { EXPECT_EQ(frontDialog()->portRect.right, fullWidth); }).key(VK_ESCAPE);
  choose();
  EXPECT_FALSE(reply.good);
}

TEST_F(PreviewDialog, ConvertsIntoAnotherFileThanTheSource) {
  const Importer importer(movieImporterType, "XYZ "_4cc, importsFiles | importerByExtension);
  const std::string source = folder.path("b.xyz");
  // The first Return opens a second dialog for the new name. Escape leaves that one, and the first
  // dialog is back with its button reading "Open" until the source is typed again.
  user.type(source).then(expectButton("Convert...")).key(VK_RETURN);
  user.key(VK_ESCAPE).then(expectButton("Open")).type(source).key(VK_RETURN);
  // Here the source's own path is typed as the name of the result, which has to be refused. The
  // Returns that follow close the message and accept the proposed name, b.mov.
  user.type(source).key(VK_RETURN).key(VK_RETURN).then(
      [] { EXPECT_EQ(itemText(frontDialog(), 2), "You must give the imported file a new name."); });
  user.key(VK_RETURN).key(VK_RETURN);
  choose();
  ASSERT_TRUE(reply.good);
  EXPECT_EQ(reply.file.path(), folder.path("b.mov"));
  EXPECT_EQ(reply.type, movieFileType);
  EXPECT_EQ(folder.read("b.xyz"), "other");
  const MovieClientScope client;
  EXPECT_EQ(MovieGetTrackCount(openMovie(reply.file)), 1);
}

TEST_F(PreviewDialog, OffersTheImportersOptions) {
  constexpr int optionsItem = 13;
  constexpr std::uint32_t hasOptions = 4;
  const StandIn<Helper, Answers<MovieImportFromFile, &Helper::import>,
                Answers<MovieImportAskUser, &Helper::ask>>
      importer(movieImporterType, "XYZ "_4cc, importsFiles | importerByExtension | hasOptions);
  // The options item belongs to the second dialog, so Return has to come before the click.
  user.type(folder.path("b.xyz")).key(VK_RETURN).clickAt(dialogItem(optionsItem));
  user.clickAt(fileDialogPoint(fileDialogOk));
  choose();
  EXPECT_TRUE(reply.good);
  EXPECT_EQ(Helper::optionsAsked, 1);
}

TEST_F(PreviewDialog, MakesAPictureOfAnImageThatItsImporterFindsValid) {
  // The second importer claims the extension but also validates, so the name alone mustn't decide:
  // b.xyz holds the text "other" and gets "Open", while c.xyz holds a real JPEG and gets
  // "Convert...".
  const ComponentDescription base{graphicImporterType, graphicImporterType},
      jfif{graphicImporterType, "XYZ "_4cc, 0, importerByExtension | importerValidates};
  const ComponentReference importers[] = {
      RegisterComponentEntry(&base, ImportGraphicComponentDispatch, 0, nullptr, nullptr, nullptr),
      RegisterComponentEntry(&jfif, ImportJFIFComponentDispatch, 0, nullptr, nullptr, nullptr)};
  const auto jpeg = jpegOf(photograph(24, 16), {});
  folder.write("c.xyz", {jpeg.begin(), jpeg.end()});
  user.type(folder.path("b.xyz")).then(expectButton("Open")).key(VK_ESCAPE);
  choose(pictureFileType);
  user.type(folder.path("c.xyz")).then(expectButton("Convert...")).key(VK_RETURN).key(VK_RETURN);
  choose(pictureFileType);
  EXPECT_TRUE(reply.good);
  EXPECT_EQ(reply.type, pictureFileType);
  // The JPEG's bytes appear unchanged within the picture, so the image was wrapped and not
  // compressed anew.
  EXPECT_NE(folder.read("c.pct").find(folder.read("c.xyz")), std::string::npos);
  // These were registered without a StandIn, so the test has to remove them itself.
  std::ranges::for_each(importers, DestroyComponentEntry);
}

// No maker is registered here and a.mov holds only the word "movie", so making a preview fails
// although the button is active.
TEST_F(PreviewDialog, SaysWhenAPreviewCannotBeMade) {
  user.type(folder.path("a.mov"));
  user.waitUntil([] { return (*itemControl(frontDialog(), createItem))->hilite == 0; });
  user.clickAt(dialogItem(createItem)).then([] {
    EXPECT_EQ(itemText(frontDialog(), 2), "An error occurred while creating the preview.");
  });
  user.key(VK_RETURN).wait(1000);
  user.then([] { EXPECT_NE((*itemControl(frontDialog(), createItem))->hilite, 0); });
  user.clickAt(fileDialogPoint(fileDialogOk));
  choose();
  EXPECT_TRUE(reply.good);
  // Only the start is compared, which allows for something having been appended to the file.
  EXPECT_TRUE(folder.read("a.mov").starts_with("movie"));
}

TEST_F(PreviewDialog, AFailedConversionIsShownAndLeavesNoFile) {
  const Importer importer(movieImporterType, "XYZ "_4cc, importsFiles | importerByExtension);
  // Helper::import now fails before it adds a track, and the importer's error must come through to
  // the user as text.
  Helper::importResult = diskFullError;
  user.type(folder.path("b.xyz")).key(VK_RETURN).key(VK_RETURN);
  user.then([] { EXPECT_EQ(itemText(frontDialog(), 3), "Disk Full Error."); }).key(VK_RETURN);
  choose();
  EXPECT_FALSE(reply.good);
  EXPECT_FALSE(folder.has("b.mov"));
}

TEST_F(PreviewDialog, TheClassicFormTakesAFileThatOpensInPlaceAsAMovie) {
  const Importer importer(movieImporterType, "XYZ "_4cc,
                          importsFiles | importerByExtension | importsInPlace);
  LegacyFileDialogReply classic;
  // The title has no dots because no second dialog follows: a single Return ends the choice, and
  // the reply names the source itself, with the type of a movie.
  user.type(folder.path("b.xyz")).then(expectButton("Convert"));
  user.key(VK_RETURN).during([&] {
    return ChooseFileWithPreview({}, CountedString(), nullptr, 1, &movieFileType, nullptr,
                                 &classic);
  });
  EXPECT_TRUE(classic.good);
  EXPECT_EQ(textOf(classic.name), folder.path("b.xyz"));
  EXPECT_EQ(classic.type, movieFileType);
}

}  // namespace
}  // namespace lumenfold
