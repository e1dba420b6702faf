// Every kind of control and list is worked in a window and in a dialog, on each way to the screen.
// They look the same everywhere. Pictures of all steps are left for people to look at.

#include <gtest/gtest.h>
#include <lumenfold/lists.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/memory.h>

#include "drawing/geometry/rectangles.h"
#include "support/compiled_resources.h"
#include "support/control_sheet.h"
#include "support/screenshots.h"
#include "support/slider_pictures.h"

using namespace lumenfold;
using namespace lumenfold::platform;
namespace ids = controlDefinition;

namespace {

using Image = desktop::Image;

// The grid has 4 times 5 cells, just enough for the 17 entries of controls and the 3 lists that
// follow them. One more of either needs another row; the window and the pictures grow with it.
constexpr int cellWidth = 190, cellHeight = 100, columns = 4, rows = 5;
constexpr std::int16_t clientsFamily = 200;

struct Control {
  const char* name;
  int definition;
  const char* title;
  std::int16_t value, minimum, maximum;
  int width, height;
  POINT click;  // from the control's corner
};

// For the pop-up menus value, minimum and maximum are no range: value holds a popUpTitle constant
// where there is a title, and minimum is 9, the number of the menu in resources.
constexpr Control controls[] = {
    {"push button", ids::pushButton, "Push", 0, 0, 1, 90, 26, {10, 10}},
    {"check box", ids::checkBox, "Check", 1, 0, 1, 90, 20, {10, 10}},
    {"radio button", ids::radioButton, "Radio", 1, 0, 1, 90, 20, {10, 10}},
    {"group box", ids::groupBox, "Group", 0, 0, 1, 120, 60, {20, 30}},
    {"scroll bar", ids::scrollBar, "", 3, 0, 10, 120, 16, {110, 8}},
    {"little arrows", ids::littleArrows, "", 3, 0, 10, 16, 24, {8, 5}},
    {"static text", ids::staticText, "Some words on several lines", 0, 0, 0, 80, 16, {5, 5}},
    {"edit text", ids::editText, "Edit", 0, 0, 0, 100, 20, {60, 10}},
    {"icon", ids::icon, "", 0, 0, 1, 32, 32, {5, 5}},
    {"picture", ids::picture, "", 0, 0, 1, 40, 30, {5, 5}},
    {"user item", ids::userItem, "", 0, 0, 1, 60, 30, {5, 5}},
    {"pop-up menu", ids::popUpMenu, "Size", popUpTitle::leftAlignedLeft, 9, 40, 150, 20, {140, 10}},
    {"titled pop-up menu", ids::popUpMenu, "Size", popUpTitle::above, 9, 40, 110, 20, {100, 30}},
    {"narrow pop-up menu", ids::popUpMenu, "", 0, 9, 0, 10, 20, {5, 10}},
    {"slider", ids::slider, "", 30, 0, 100, 160, 40, {100, 20}},
    {"level slider", ids::levelSlider, "", 30, 0, 100, 160, 45, {100, 6}},
    {"client's control", clientsFamily << 4, "", 0, 0, 9, 60, 30, {30, 10}},
};

/// Fills its place by its value.
std::int32_t drawClientsControl(std::int16_t, ControlHandle control, std::int16_t message,
                                Word parameter) {
  // Three messages matter. bodyRegion gives the whole rectangle as the control's shape, draw
  // paints, and drag first counts the value up and then paints too. The others leave the screen as
  // it is.
  const Rectangle place = (*control)->rectangle;
  if (message == controlMessage::bodyRegion)
    SetRegionToRect(fromWord<ScanRegion**>(parameter), &place);
  if (message == controlMessage::drag) ++(*control)->value;
  if (message != controlMessage::draw && message != controlMessage::drag) return 0;
  Rectangle part = place;
  EraseRectangle(&part);
  FrameRectangle(&part);
  // A value of 0 gives 10 black pixels and one drag makes them 20, so the pictures show whether
  // the click came through.
  part.right = static_cast<std::int16_t>(part.left + 10 * ((*control)->value + 1));
  PaintRectangle(&part);
  return 0;
}

constexpr const char* resources = R"(
  data 'PICT' 1 { shorts 0 5 5 25 45  0x1101 bytes 1 shorts 10 5 5 25 45
    bytes 0x31 shorts 5 5 25 45 bytes 255 }
  menu 9 "Size" { item "Small" item "Medium" item "Large" }
)";

/// The window, its controls and lists, and what is done to them.
class Stage {
 public:
  explicit Stage(bool isDialog)
      : window_({40, 20, 40 + rows * cellHeight, 20 + columns * cellWidth},
                isDialog ? windowFrame::movableDialog : windowFrame::sizable),
        isDialog_(isDialog) {
    ControlRegisterDefinition(clientsFamily, drawClientsControl);
    SetCurrentPort(window_);
    int number = 0;
    for (const Control& each : controls) {
      const PointVH corner = cornerOf(number++);
      controls_.push_back(make(
          each, rectangleOf(corner.v, corner.h, corner.v + each.height, corner.h + each.width)));
    }
    // The number goes on from the controls, so the lists take cells 17 to 19, and work() counts in
    // the same way. Definition 2 gets its drawing procedure in addList().
    for (const std::int16_t definition : {textCells, pictureCells, std::int16_t{2}})
      addList(cornerOf(number++), definition);
  }
  // Frees only the image of the picture cells. Those cells keep the bare handle, so dispose() has
  // to come first.
  ~Stage() { DestroyHandle(image_); }

  void dispose() {
    for (const ControlHandle each : controls_) ControlDispose(each);
    for (const ListHandle each : lists_) ListDispose(each);
  }

  // Counts along the rows and gives the vertical part first. Number 5 is in row 1 and column 1, so
  // its corner is 130 down and 200 to the right.
  static PointVH cornerOf(int number) {
    return {static_cast<std::int16_t>(number / columns * cellHeight + 30),
            static_cast<std::int16_t>(number % columns * cellWidth + 10)};
  }

  /// As a client does that draws all of its window anew.
  void eraseAndDraw() const {
    if (isDialog_) return;
    SetCurrentPort(window_);
    EraseRectangle(&window_->portRect);
    ControlUpdateInRegion(window_, window_->visibleRegion);
  }

  void work(bool byTaps = false) {
    const auto clickAt = [&](PointVH corner, int right, int down) {
      const POINT place = pointIn(window_, {static_cast<std::int16_t>(corner.v + down),
                                            static_cast<std::int16_t>(corner.h + right)});
      // Both sides of ?: must be void here, so the result of click() is cast away.
      byTaps ? user_.tap(place) : void(user_.click(place));
    };
    for (std::size_t i = 0; i < std::size(controls); ++i) {
      const PointVH corner = cornerOf(static_cast<int>(i));
      clickAt(corner, controls[i].click.x, controls[i].click.y);
      if (controls[i].definition == ids::editText) user_.type("ed");
      // The click opens the menu, and the two keys go down in it and choose. Without Return the
      // menu would still be open at the next click.
      if (controls[i].definition == ids::popUpMenu) user_.key(VK_DOWN).key(VK_RETURN);
    }
    for (std::size_t i = 0; i < lists_.size(); ++i) {
      clickAt(cornerOf(static_cast<int>(std::size(controls) + i)), 20, 24);
    }
    user_.finish();
  }

  /// Others in their places, which never had another size.
  void replaceControls() {
    for (std::size_t i = 0; i < std::size(controls); ++i) {
      const ControlHandle old = controls_[i];
      // Takes the size that the old control has now, not the one in the table. It is copied, so
      // make() gets no reference into the old control's record.
      controls_[i] = make(controls[i], Rectangle((*old)->rectangle));
      // make() starts from the table's value, which for a titled pop-up menu is the place of its
      // title. So the value reached by the clicks has to be set afterwards.
      ControlSetValue(controls_[i], ControlGetValue(old));
      if (controls[i].definition == ids::editText) {
        CountedString text;
        kCtrlGetText(ControlGetComponent(old), text);
        kCtrlSetText(ControlGetComponent(controls_[i]), text);
      }
      ControlDispose(old);
    }
  }

  template <typename Change>
  void forEachControl(Change change) const {
    for (const ControlHandle each : controls_) change(each);
  }

  Image picture() const {
    dispatchMessages();
    const Image screen = desktop::picture();
    const POINT corner = pointIn(window_, {0, 0});
    // 750 by 490 pixels from the window's corner, filled row by row. The size never varies, as
    // differencesOf() compares by index.
    Image shot{columns * cellWidth - 10, rows * cellHeight - 10, {}};
    for (int y = 0; y < shot.height; ++y)
      for (int x = 0; x < shot.width; ++x)
        shot.pixels.push_back(screen.at(corner.x + x, corner.y + y));
    return shot;
  }

 private:
  ControlHandle make(const Control& each, const Rectangle& place) const {
    const ControlHandle made =
        ControlCreate(window_, &place, CountedString(each.title), true, each.value, each.minimum,
                      each.maximum, static_cast<std::int16_t>(each.definition), 0);
    if (each.definition == ids::userItem)
      kCtrlSetUserProc(ControlGetComponent(made), 1, drawUserItem);
    return made;
  }
  static void drawUserItem(ToolboxWindow* window, std::int16_t) {
    // The procedure is handed no control, so it looks for the user item in the window's list.
    // There must be one, as nothing else ends the loop. While replaceControls() has both the old
    // and the new one, their rectangles are equal and either will do.
    auto item = reinterpret_cast<ControlHandle>(window->firstControl);
    while ((*item)->definitionId != ids::userItem) item = (*item)->next;
    const Rectangle place = (*item)->rectangle;
    PaintOvalShape(&place);
  }
  static std::int32_t drawClientsCell(std::int16_t message, bool selected, const Rectangle* area,
                                      ListCell, std::int16_t, std::int16_t, ListHandle) {
    if (message != listMessage::drawCell) return 0;
    EraseRectangle(area);
    selected ? PaintOvalShape(area) : FrameOvalShape(area);
    return 0;
  }

  void addList(PointVH corner, std::int16_t definition) {
    const Rectangle view = rectangleOf(corner.v, corner.h, corner.v + 60, corner.h + 120);
    constexpr Rectangle bounds{0, 0, 4, 1};
    const ListHandle list =
        ListCreate(&view, &bounds, {}, definition, window_, true, false, false, true);
    if (definition == 2) ListSetDefinition(drawClientsCell, list);
    std::string data = "Cell";
    if (definition == pictureCells) {
      std::memset(*image_, 0xF0, 128);
      // A picture cell has the bytes of the handle at its start and the label, with its length
      // before it, at pictureCellLabel. The zeros fill what is between.
      data.assign(pictureCellLabel, 0);
      std::memcpy(data.data(), &image_, sizeof image_);
      data += "\5Label";
    }
    for (std::int16_t row = 0; row < bounds.bottom; ++row)
      ListSetCellData(data.data(), static_cast<std::int16_t>(data.size()), {row, 0}, list);
    lists_.push_back(list);
  }

  // Declared before window_, so the resources are loaded before it is made and go after it.
  const CompiledResources resources_{std::string(resources) + sliderPictures};
  const Handle image_ = AllocateClearedHandle(128);
  DesktopUser user_;
  TestWindow window_;
  bool isDialog_;
  std::vector<ControlHandle> controls_;
  std::vector<ListHandle> lists_;
};

constexpr std::uint32_t dialogGround = 0xC0C0C0, windowGround = 0xFFFFFF;

/// How many pixels differ, but for the ground and for what a palette of 256 colours does.
int differencesOf(const Image& one, const Image& other) {
  const auto level = [](std::uint32_t pixel, int shift) {
    return static_cast<int>((pixel == dialogGround ? windowGround : pixel) >> shift & 0xFF);
  };
  int count = 0;
  for (std::size_t i = 0; i < one.pixels.size(); ++i) {
    bool same = true;
    // Each of the three colour parts may be off by up to 0x65. 0xFF beside 0xC0 is 0x3F apart and
    // passes, while 0xFF beside 0x99 is 0x66 apart and counts. A pixel counts once, however many
    // parts differ.
    for (const int shift : {0, 8, 16})
      same = same && std::abs(level(one.pixels[i], shift) - level(other.pixels[i], shift)) < 0x66;
    count += !same;
  }
  return count;
}

/// The part of a picture that has a control.
Image partOf(const Image& picture, std::size_t number, int right, int down) {
  // Takes 170 by 70 pixels from 5 left and 20 above the corner, so paint outside the control's
  // rectangle is seen too, but nothing of the next control. right and down follow a control that
  // was moved.
  const PointVH corner = Stage::cornerOf(static_cast<int>(number));
  Image part{cellWidth - 20, cellHeight - 30, {}};
  for (int y = 0; y < part.height; ++y)
    for (int x = 0; x < part.width; ++x)
      part.pixels.push_back(picture.at(corner.h - 5 + right + x, corner.v - 20 + down + y));
  return part;
}

struct Screen {
  int depth;
  bool direct, inDialog;
  std::string name() const {
    return std::string(inDialog ? "dialog" : "window") + "-" + std::to_string(depth) +
           (direct ? "" : "-without-direct-access");
  }
};

}  // namespace

TEST(EveryKind, LooksAndWorksTheSameWhereverItIs) {
  // Holds the pictures of the first screen, a dialog in 32 bits with direct access. The other
  // seven screens are measured against them.
  std::map<std::string, Image> expected;
  for (const int depth : {32, 8})
    for (const bool direct : {true, false})
      for (const bool inDialog : {true, false}) {
        const Screen screen{depth, direct, inDialog};
        SCOPED_TRACE(screen.name());
        // The library is ended before the mode changes and starts anew in it. The stage lives
        // inside the loop, so the last one is gone by then.
        LibraryTerminate();
        desktop::setMode({.bitsPerPixel = depth});
        ASSERT_EQ(LibraryInitialize(direct ? 0 : startWithoutDirectScreenAccess), 0);
        Stage stage(inDialog);
        const auto show = [&](const std::string& step) {
          const Image picture = stage.picture();
          savePicture("every-kind-" + step + "-" + screen.name(), picture);
          // try_emplace() stores the picture only when the step is new, so the first screen is
          // compared with itself and the later ones with the first. References into a map stay
          // good as more steps are added.
          const Image& first = expected.try_emplace(step, picture).first->second;
          EXPECT_EQ(differencesOf(picture, first), 0) << step;
          return picture;
        };
        const Image made = show("1-made");
        stage.eraseAndDraw();
        EXPECT_EQ(differencesOf(stage.picture(), made), 0);

        stage.work();
        const Image worked = show("2-worked");
        constexpr int right = 8, down = 6;
        stage.forEachControl([](ControlHandle control) {
          const Rectangle place = (*control)->rectangle;
          ControlMoveTo(control, place.left + right, place.top + down);
        });
        const Image moved = show("3-moved");
        // Cutting the part 8 further right and 6 further down must give the picture from before
        // the move. The lists were not moved and are left out.
        for (std::size_t i = 0; i < std::size(controls); ++i)
          EXPECT_EQ(differencesOf(partOf(moved, i, right, down), partOf(worked, i, 0, 0)), 0)
              << controls[i].name;

        stage.forEachControl([](ControlHandle control) {
          const Rectangle place = (*control)->rectangle;
          const bool isBar = (*control)->definitionId == ids::scrollBar;  // all are as thick
          ControlResize(control, widthOf(place) + 10, heightOf(place) + (isBar ? 0 : 4));
        });
        const Image sized = show("4-sized");
        stage.forEachControl(ControlHide.enter);
        const Image hidden = show("5-hidden");
        stage.forEachControl(ControlShow.enter);
        EXPECT_EQ(differencesOf(stage.picture(), sized), 0);
        stage.replaceControls();
        const Image replaced = show("6-replaced");
        for (std::size_t i = 0; i < std::size(controls); ++i) {
          // A control made at this size must look like one that was resized to it, so nothing may
          // be left from the old size.
          EXPECT_EQ(differencesOf(partOf(replaced, i, 0, 0), partOf(sized, i, 0, 0)), 0)
              << controls[i].name;
          const Image blank = partOf(hidden, i, 0, 0);
          EXPECT_EQ(std::ranges::count(blank.pixels, inDialog ? dialogGround : windowGround),
                    std::ssize(blank.pixels))
              << controls[i].name;
        }
        stage.dispose();
        const Image disposed = stage.picture();
        EXPECT_EQ(std::ranges::count(disposed.pixels, inDialog ? dialogGround : windowGround),
                  std::ssize(disposed.pixels));
      }
}

TEST(EveryKind, TakesATapLikeAnyClick) {
  Image worked[2];
  for (const bool byTaps : {false, true}) {
    Stage stage(true);
    stage.work(byTaps);
    worked[byTaps] = stage.picture();
    stage.dispose();
  }
  // The 3 are the lists. They have no entry in the table, so the index is tested before a name is
  // taken from it.
  for (std::size_t i = 0; i < std::size(controls) + 3; ++i)
    EXPECT_EQ(differencesOf(partOf(worked[0], i, 0, 0), partOf(worked[1], i, 0, 0)), 0)
        << (i < std::size(controls) ? controls[i].name : "list");
}
