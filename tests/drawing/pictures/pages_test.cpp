/*
 * Prints pages to a printer that writes PNG files into a temporary folder, and reads the files
 * back to check single dots. The Pages fixture sets up the printer, the page layer and a page
 * record, and takes them down in the destructor. A test that prints runs the print dialog on the
 * record, opens a document, opens, draws and closes each page, and closes the document at the end.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <png.h>

#include <string>

#include "support/temporary_folder.h"

using namespace lumenfold;
namespace desktop = lumenfold::platform::desktop;

namespace {

// Reads a whole image with libpng's simplified interface. The version has to be set before the
// header is read, and the header must be read and the format chosen before PNG_IMAGE_SIZE can tell
// how many bytes the pixels take.
struct Png {
  explicit Png(const std::string& path) {
    image.version = PNG_IMAGE_VERSION;
    png_image_begin_read_from_file(&image, path.c_str());
    image.format = PNG_FORMAT_RGB;
    pixels.resize(PNG_IMAGE_SIZE(image));
    png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr);
  }
  // Gives 0xRRGGBB. The stride of 0 passed when reading means rows without gaps, hence 3 bytes a
  // pixel and width pixels a row; x and y must lie within the image.
  unsigned at(unsigned x, unsigned y) const {
    const std::size_t i = 3 * (std::size_t{y} * image.width + x);
    return unsigned{pixels[i]} << 16 | unsigned{pixels[i + 1]} << 8 | pixels[i + 2];
  }
  png_image image{};
  std::vector<png_byte> pixels;
};

class Pages : public testing::Test {
 protected:
  // The members are initialised before this body runs, so the folder and the record's memory are
  // there when they are needed. The printer is 240 dots wide and 300 high, and the expected
  // positions in the tests rest on that.
  Pages() {
    desktop::setPrinter({.folder = folder.host("").string(), .width = 240, .height = 300});
    OpenPageLayer();
    SetPageRecordDefaults(record);
  }
  ~Pages() override {
    ClosePageLayer();
    desktop::setPrinter({});
    DestroyHandle(asHandle(record));
  }

  TemporaryFolder folder;
  PageRecord** record = reinterpret_cast<PageRecord**>(AllocateHandle(sizeof(PageRecord)));
};

}  // namespace

TEST_F(Pages, HaveARecordThatIsPutRight) {
  EXPECT_FALSE(ValidatePageRecord(record));
  // 576 to 720 is the same shape as the printer's 240 to 300.
  EXPECT_EQ((*record)->paper.pageRect, (Rectangle{0, 0, 720, 576}));
  EXPECT_EQ((*record)->pageHeight, 1200);
  EXPECT_EQ((*record)->lastPage, 9999);
  (*record)->marker = 0xA812;
  (*record)->copies = 5;
  // True says that the record was changed: with its marker overwritten, copies goes from 5 back to
  // 1.
  EXPECT_TRUE(MergePageRecord(nullptr, record));
  EXPECT_EQ((*record)->copies, 1);
}

TEST_F(Pages, ArePrintedAsLargeAsTheyFit) {
  ASSERT_TRUE(RunPageSetupDialog(record));
  ASSERT_TRUE(RunPrintDialog(record));
  PagePort* const page = OpenPageDocument(record, 0, 0);
  // 100 rows by 200 columns. The width allows a scale of 240 / 200 = 1.2 and the height 3, so 1.2
  // is taken: 240 x 120 dots, with (300 - 120) / 2 = 90 left free above. The blue half ends before
  // column 120.
  const Rectangle wide{0, 0, 100, 200}, left{0, 0, 100, 100};
  const RGBTriple blue{0, 0, 0xFFFF};
  for (int i = 0; i < 2; ++i) {
    OpenPage(page, &wide);
    SetForegroundRGB(&blue);
    PaintRectangle(&left);
    ClosePage(page);
    EXPECT_EQ(GetPageError(), noError);
  }
  ClosePageDocument(page);
  ASSERT_TRUE(folder.has("Lumenfold-2.png"));
  const Png printed(folder.host("Lumenfold-1.png").string());
  ASSERT_EQ(printed.image.width, 240u);
  // 240 x 120 dots in the middle of 300
  EXPECT_EQ(printed.at(5, 89), 0xFFFFFFu);
  EXPECT_EQ(printed.at(5, 90), 0x0000FFu);
  EXPECT_EQ(printed.at(119, 209), 0x0000FFu);
  EXPECT_EQ(printed.at(120, 150), 0xFFFFFFu);
  EXPECT_EQ(printed.at(5, 210), 0xFFFFFFu);
}

TEST_F(Pages, ArePrintedWhateverOffscreenWorldsHold) {
  std::vector<DrawingPort*> worlds;
  // Uses up the system's bitmaps with ever smaller worlds, from 16000 rows down to 1, so that
  // little room is left whatever the size. Rows are 4000 * 4 = 16000 bytes long.
  for (std::int16_t height = 16000; height > 0; height /= 2) {
    const Rectangle bounds{0, 0, height, 4000};
    do {
      ASSERT_EQ(NewOffscreenWorld(&worlds.emplace_back(), pixelFormat::bgra, &bounds, nullptr,
                                  nullptr, 0),
                noError);
    } while (GetPortDIBSection(worlds.back()));  // until no more bitmaps of the system are taken
    // The last world was made without a system bitmap and is not needed. It leaves the list too,
    // so that the loop at the end does not dispose of it twice.
    DisposeOffscreenWorld(worlds.back());
    worlds.pop_back();
  }
  ASSERT_TRUE(RunPrintDialog(record));
  PagePort* const page = OpenPageDocument(record, 0, 0);
  const Rectangle all{0, 0, 300, 240};
  OpenPage(page, &all);
  PaintRectangle(&all);
  ClosePage(page);
  ClosePageDocument(page);
  EXPECT_EQ(Png(folder.host("Lumenfold-1.png").string()).at(120, 150), 0u);
  // Kept until the page is printed, for the shortage has to last that long.
  std::ranges::for_each(worlds, DisposeOffscreenWorld);
}

TEST_F(Pages, StayInTheirPlace) {
  ASSERT_TRUE(RunPrintDialog(record));
  PagePort* const page = OpenPageDocument(record, 0, 0);
  // As large as the page, so nothing is scaled and only the origin moves: the corner from 50 to 60
  // covers dots 0 to 9.
  const Rectangle withMargin{50, 50, 350, 290}, corner{50, 50, 60, 60};
  for (const char* name : {"Lumenfold-1.png", "Lumenfold-2.png"}) {
    OpenPage(page, &withMargin);
    PaintRectangle(&corner);
    OpenPage(page, &withMargin);  // goes on with the page that is open
    ClosePage(page);
    // The file can be read once its page is closed, while the document is still open. The names
    // show that opening twice did not begin another page.
    const Png printed(folder.host(name).string());
    EXPECT_EQ(printed.at(9, 9), 0u) << name;
    EXPECT_EQ(printed.at(10, 10), 0xFFFFFFu) << name;
  }
  OpenPage(page, nullptr);
  ClosePageDocument(page);  // with a page that nobody closed
}

TEST_F(Pages, SayThatThereIsNoPrinter) {
  // The print dialog has not been run on this record. A document port still comes back, and the
  // error appears with the page.
  PagePort* const page = OpenPageDocument(record, 0, 0);
  OpenPage(page, nullptr);
  ClosePage(page);
  EXPECT_EQ(GetPageError(), parameterError);
  SetPageError(-7);
  ClosePage(page);  // none is open: the error stays
  EXPECT_EQ(GetPageError(), -7);
  ClosePageDocument(page);
  desktop::setPrinter({.folder = folder.host("").string(), .accepts = false});
  EXPECT_FALSE(RunPrintDialog(record));
}

TEST_F(Pages, AnswerWhatTheyCanDo) {
  // The result starts as 9 so that the 0 below must have been written by the call.
  PageRequest request{.operation = pageResolutions, .result = 9};
  PageGeneral(&request);
  EXPECT_EQ(request.result, 0);
  EXPECT_EQ(request.resolutions.count, 1);
  EXPECT_EQ(request.resolutions.horizontal, 72);
  request.operation = 5;
  PageGeneral(&request);
  EXPECT_EQ(request.result, 2);
}
