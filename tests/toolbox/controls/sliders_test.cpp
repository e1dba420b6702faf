/*
 * Works the picture slider and the level slider with a played mouse and by direct calls, and
 * checks their values and pixels; a last test covers the text of numbers. Each fixture has a sheet
 * for the controls and a user for the mouse, and the picture slider's also loads its pictures
 * first. Drags mostly start from the thumb, which is found by asking the definition for its
 * region. A drag is a chain of steps, and its result is read after finish(), or within then()
 * while it goes on. Many expected values follow from the length of the track in pixels.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "drawing/geometry/rectangles.h"
#include "support/belongings.h"
#include "support/compiled_resources.h"
#include "support/control_sheet.h"
#include "support/slider_pictures.h"
#include "toolbox/controls/port_scopes.h"
#include "toolbox/controls/sliders/number_text.h"

using namespace lumenfold;
using namespace lumenfold::platform;

namespace {

std::int32_t ask(ControlHandle slider, std::int16_t message, Word parameter) {
  return (*slider)->definition(0, slider, message, parameter);
}

Rectangle thumbOf(ControlHandle slider) {
  ScanRegion** const region = NewEmptyRegion();
  // The flag travels in the same word as the region's handle and asks for the thumb instead of the
  // whole control. The box is copied out before the region is freed.
  ask(slider, controlMessage::region, toWord(region) | thumbRegionFlag);
  const Rectangle box = (*region)->box;
  DisposeRegionHandle(region);
  return box;
}

/// The thumb is 24 by 16 pixels, and its left edge goes from 24 to 224.
class PictureSlider : public testing::Test {
 protected:
  static constexpr Rectangle place{40, 20, 90, 252};
  // With a maximum of 1000 each of the track's 200 pixels is worth 5.
  ControlHandle add(int variation, std::int16_t maximum = 1000) const {
    return sheet.add(controlDefinition::slider + variation, place, "", 0, 0, maximum);
  }
  /// By the thumb's middle, until its left edge has gone so far along the track.
  void drag(ControlHandle slider, int way) {
    // 12 and 8 are half the thumb, so it is held in its middle, and a way of 55 takes the mouse to
    // 24 + 55 + 12 = 91. The thumb may start anywhere.
    const Rectangle thumb = thumbOf(slider);
    user.press(sheet.at(thumb.left + 12, thumb.top + 8));
    user.moveTo(sheet.at(24 + way + 12, thumb.top + 8)).release();
    user.finish();
  }

  const CompiledResources resources{sliderPictures};
  ControlSheet sheet;
  DesktopUser user;
};

/// The thumb's middle goes from 30 to 330.
class LevelSlider : public testing::Test {
 protected:
  static constexpr Rectangle place{40, 20, 85, 341};
  ControlHandle add(std::int16_t minimum, std::int16_t maximum) {
    return slider = sheet.add(controlDefinition::levelSlider, place, "", minimum, minimum, maximum);
  }
  LevelSliderState& state() const { return **levelSliderStateOf(slider); }
  // 6 down is on the track and 13 down is beside it, where a press makes steps.
  POINT at(int h, int down = 6) const { return sheet.at(h, state().body.top + down); }
  POINT thumb() const { return at(thumbOf(slider).left + 7); }

  ControlSheet sheet;
  DesktopUser user;
  ControlHandle slider = nullptr;
};

}  // namespace

TEST_F(PictureSlider, IsDrawnFromTheClientsResources) {
  const ControlHandle slider = add(0);
  ControlSetValue(slider, 500);
  const Rectangle thumb = thumbOf(slider);
  // 500 of 1000 is half of the 200 pixels, so the left edge is at 24 + 100.
  EXPECT_EQ(thumb, (Rectangle{53, 124, 69, 148}));
  EXPECT_EQ(sheet.pixel(26, 60), 0u);
  EXPECT_EQ(sheet.pixel(80, 60), 0xFF0000u);
  EXPECT_EQ(sheet.pixel(126, 60), 0xFFFFFFu);
  EXPECT_EQ(sheet.pixel(86, 70), 0u);  // a tick
  EXPECT_FALSE(sheet.isBlank({72, 70, 90, 100}));
  const std::vector<std::uint32_t> active = sheet.pixels(place);
  ControlMoveTo(slider, 120, 140);
  EXPECT_TRUE(sheet.pixels({140, 120, 190, 352}) == active);

  // The parameter has the vertical place in its high half: 160 down and 200 across, on the track
  // of the moved slider.
  EXPECT_EQ(ask(slider, controlMessage::hitTest, 160 << 16 | 200), sliderPart);
  ControlSetHilite(slider, inactiveHilite);
  EXPECT_EQ(ask(slider, controlMessage::hitTest, 160 << 16 | 200), 0);
  EXPECT_FALSE(sheet.pixels({140, 120, 190, 352}) == active);
  ControlSetHilite(slider, activeHilite);
  EXPECT_TRUE(sheet.pixels({140, 120, 190, 352}) == active);
}

TEST_F(PictureSlider, FollowsTheMouseSnapsAndFallsBack) {
  const ControlHandle free = add(sliderWithoutSnapping);
  // Five per pixel, so 55 gives 275. 220 and -10 go past the ends and are held at 200 and 0
  // pixels. The last one leaves the value at 0, which the next press counts on.
  for (const auto& [way, value] : {std::pair{55, 275}, {3, 15}, {220, 1000}, {-10, 0}}) {
    drag(free, way);
    EXPECT_EQ(ControlGetValue(free), value);
  }
  // A press on the track brings the thumb's middle there. Its left edge is then at 138, which is
  // 114 pixels along, times 5.
  user.press(sheet.at(150, 60)).then([&] { EXPECT_EQ(ControlGetValue(free), 570); });
  // The mouse is now 30 pixels below the slider, and letting go there brings back the value from
  // before the press.
  user.moveTo(sheet.at(150, 120)).release();
  user.finish();
  EXPECT_EQ(ControlGetValue(free), 0);
  ControlDispose(free);

  const ControlHandle snapping = add(0);
  // The results are all multiples of 125. 55 pixels would be 275 and go to 250, and 195 would be
  // 975 and go to 1000.
  for (const auto& [way, value] :
       {std::pair{55, 250}, {75, 375}, {195, 1000}, {100, 500}, {225, 1000}}) {
    drag(snapping, way);
    EXPECT_EQ(ControlGetValue(snapping), value);
  }
  // The action disposes the slider in the middle of its drag, which then has to end without the
  // control.
  ControlSetAction(snapping, [](ControlHandle control, std::int16_t) { ControlDispose(control); });
  drag(snapping, 20);
  EXPECT_EQ(sheet->firstControl, nullptr);

  const ControlHandle empty = add(0, 0);
  drag(empty, 100);
  EXPECT_EQ(thumbOf(empty).left, 24);
}

TEST_F(PictureSlider, AndOtherControlsLookTheSameWhateverTheClientHasLeftInThePort) {
  constexpr RGBTriple red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0};
  const CompiledResources picture(R"(data 'PICT' 1 { shorts 0 5 5 25 45  0x1101 bytes 1
    shorts 10 5 5 25 45  bytes 0x31 shorts 5 5 25 45 bytes 255 })");
  const TestWindow document({60, 520, 400, 800});
  for (const auto& [definition, top] : {std::pair{controlDefinition::slider, 10},
                                        {controlDefinition::levelSlider, 70},
                                        {controlDefinition::picture, 130}}) {
    const Rectangle place = rectangleOf(top, 20, top + 50, 252);
    ControlCreate(document, &place, nullptr, true, 0, 0, 1, definition, 0);
  }
  constexpr Rectangle view{190, 20, 260, 200}, cells{0, 0, 2, 2};
  const ListHandle list =
      ListCreate(&view, &cells, {}, textCells, document, true, false, false, true);
  for (const ListCell cell : {ListCell{0, 0}, {1, 1}}) ListSetCellData("Cell", 4, cell, list);
  const auto draw = [&] {
    InvalidateRect(document.native(), nullptr, true);
    dispatchMessages();
    return desktop::picture().pixels;
  };
  const auto plain = draw();
  SetCurrentPort(document);
  // Origin, clip and colours are changed as a client might leave them. Drawing must neither be
  // changed by them nor change them.
  SetPortOrigin(30, 40);
  constexpr Rectangle small{50, 50, 60, 60};
  ClipPortToRect(&small);
  SetForegroundRGB(&red);
  SetBackgroundRGB(&green);
  EXPECT_TRUE(draw() == plain);
  EXPECT_EQ(document->portRect.left, 30);
  EXPECT_EQ((*document->clipRegion)->box, small);
  EXPECT_EQ(document->foregroundColor, red);
  EXPECT_EQ(document->backgroundColor, green);

  static std::vector<std::int16_t> seen;
  const auto slider = reinterpret_cast<ControlHandle>(document->firstControl);
  ControlSetAction(slider, [](ControlHandle, std::int16_t) {
    seen.push_back(GetCurrentPort(nullptr)->portRect.left);
  });
  user.drag(pointIn(document, {35, 40}), pointIn(document, {35, 150}));
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 1);
  // The action must see the client's origin each time. An empty list would pass this count, so the
  // next check is needed.
  EXPECT_EQ(std::ranges::count(seen, 30), std::ssize(seen));
  EXPECT_FALSE(seen.empty());
  ListDispose(list);
  ControlDisposeAll(document);
}

TEST_F(PictureSlider, AndTheLevelSliderStandOnThePortsBackgroundOfWhenTheyWereMade) {
  constexpr RGBTriple sand{0xFFFF, 0xCCCC, 0x6666}, red{0xFFFF, 0, 0};
  SetCurrentPort(sheet);
  SetBackgroundRGB(&sand);
  for (const int definition : {controlDefinition::slider, controlDefinition::levelSlider}) {
    const ControlHandle slider = sheet.add(definition, place);
    // The port turns red after the slider was made, and the slider must still draw on sand.
    SetBackgroundRGB(&red);
    ControlSetValue(slider, 1);
    const auto shown = sheet.pixels(place);
    EXPECT_GT(std::ranges::count(shown, 0xFFCC66u), 100) << definition;
    SetBackgroundRGB(&sand);
    ControlSetValue(slider, 0);
    ControlSetValue(slider, 1);
    EXPECT_TRUE(sheet.pixels(place) == shown) << definition;
    ControlDispose(slider);
  }
}

TEST_F(PictureSlider,
       AndTheLevelSliderGiveAllOfTheirPlaceTheirGroundAndSpareTextsThatReachInThere) {
  constexpr RGBTriple sand{0xFFFF, 0xCCCC, 0x6666};
  // Four pixels high and right under the slider, too low for its words, so they reach up into it.
  constexpr Rectangle below{place.bottom, 20, place.bottom + 4, 252};
  for (const int definition : {controlDefinition::slider, controlDefinition::levelSlider}) {
    const TestWindow document({60, 520, 200, 800});
    SetCurrentPort(document);
    SetBackgroundRGB(&sand);
    const ControlHandle slider =
        ControlCreate(document, &place, CountedString("Title"), true, 0, 0, 100, definition, 0);
    ControlCreate(document, &below, CountedString("Words that reach up into the slider"), true, 0,
                  0, 0, controlDefinition::staticText, 0);
    dispatchMessages();
    const desktop::Image shown = desktop::picture();
    for (const PointVH corner : {PointVH{place.top, place.left}, {place.top, place.right - 1}}) {
      const POINT pixel = pointIn(document, corner);
      EXPECT_EQ(shown.at(pixel.x, pixel.y), 0xFFCC66u) << definition;
    }
    for (const std::int16_t value : {100, 0}) ControlSetValue(slider, value);
    dispatchMessages();
    EXPECT_TRUE(desktop::picture().pixels == shown.pixels) << definition;
    ControlDisposeAll(document);
  }
}

TEST_F(PictureSlider, StaysWhenItsActionPaintsTheWholeWindow) {
  const TestWindow document({60, 520, 200, 800});
  const ControlHandle slider =
      ControlCreate(document, &place, nullptr, true, 0, 0, 1000, controlDefinition::slider, 0);
  ControlSetAction(slider, [](ControlHandle control, std::int16_t) {
    PaintRectangle(&(*control)->owner->portRect);
  });
  user.drag(pointIn(document, {60, 36}), pointIn(document, {60, 150}));
  user.finish();
  EXPECT_GT(ControlGetValue(slider), 0);
  const POINT track = pointIn(document, {60, 80});
  // The action has painted over everything, so red here means that the slider was drawn again
  // after it.
  EXPECT_EQ(desktop::picture().at(track.x, track.y), 0xFF0000u);
  ControlDispose(slider);
}

TEST_F(PictureSlider, AndTheLevelSliderKeepWhatIsChosenWhileATimerSetsThemToAFilmsTime) {
  static ControlHandle slider;
  for (const int id :
       {controlDefinition::slider + sliderWithoutSnapping, controlDefinition::levelSlider + 0}) {
    slider = sheet.add(id, place, "", 0, 0, 1000);
    const int row = thumbOf(slider).top + 6;
    const POINT thumb = sheet.at(thumbOf(slider).left + 7, row), end = sheet.at(170, row);
    const auto valueAfter = [&](auto drag) {
      ControlSetValue(slider, 0);
      ControlSheet::heard.clear();
      drag();
      user.finish();
      return ControlGetValue(slider);
    };
    const auto plainDrag = [&] { user.drag(thumb, end); };
    const int wanted = valueAfter(plainDrag);
    EXPECT_GT(wanted, 500) << id;
    // Sets the value to 1 every 10 ms, but only until something has been heard from the sheet.
    SetTimer(sheet.native(), 1, 10, [](HWND, std::uint32_t, std::uintptr_t, std::uint32_t) {
      if (ControlSheet::heard.empty()) ControlSetValue(slider, 1);
    });
    EXPECT_EQ(valueAfter(plainDrag), wanted) << id;
    EXPECT_EQ(valueAfter([&] { user.dragInTimer(thumb, end, sheet.native()); }), wanted) << id;
    // The same window and number, so this replaces the first timer. It acts once the drag has come
    // to 600, and the value of 0 keeps it from acting again at once.
    SetTimer(sheet.native(), 1, 10, [](auto...) {
      if (ControlGetValue(slider) < 600 || !ControlSheet::heard.empty()) return;
      ControlSetMaximum(slider, 100);  // a shorter film begins
      ControlSetValue(slider, 0);
    });
    EXPECT_LE(valueAfter(plainDrag), 100) << id;
    // Comes before the slider is disposed, since the timer uses it.
    KillTimer(sheet.native(), 1);
    ControlDispose(slider);
  }
}

TEST_F(PictureSlider, AndTheLevelSliderCountNothingBehindTheReleaseWhileATimerWorks) {
  const ControlHandle slider = sheet.add(controlDefinition::levelSlider, place, "", 0, 0, 100);
  const int row = thumbOf(slider).top + 6;
  const POINT beside = sheet.at(200, row + 7);
  user.dragInTimer(beside, beside, sheet.native());
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 2);  // steps; the second one comes after 167 ms
  const int middle = thumbOf(slider).left + 7;
  // With Alt each pixel is worth one, so 20 pixels make 22 of the 2.
  user.hold(VK_MENU);
  user.dragInTimer(sheet.at(middle, row), sheet.at(middle + 20, row), sheet.native());
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 22);
}

TEST_F(PictureSlider, AndTheLevelSliderLeaveTheWindowToTheClientWhileTheyAreHeld) {
  const ApplicationFrameRecord frame{};
  ASSERT_TRUE(CreateApplicationFrame(&frame));  // then all messages come meanwhile
  for (const int definition : {controlDefinition::slider, controlDefinition::levelSlider}) {
    const TestWindow document({60, 520, 200, 800});
    SetClientWindowProcedure(document, [](HWND window, std::uint32_t message, WPARAM, LPARAM) {
      if (message != WM_PAINT) return LRESULT{0};
      ValidateRect(window, nullptr);
      EraseRectangle(&GetCurrentPort(nullptr)->portRect);
      drawTextAt(20, 20, "The client's own words");
      return LRESULT{0};
    });
    SetCurrentPort(document);
    const ControlHandle slider =
        ControlCreate(document, &place, nullptr, true, 30, 0, 100, definition, 0);
    dispatchMessages();
    const Rectangle thumb = thumbOf(slider);
    const PointVH middle{static_cast<std::int16_t>(thumb.top + 6),
                         static_cast<std::int16_t>(thumb.left + 7)};
    std::vector<std::uint32_t> held;
    user.press(pointIn(document, middle)).wait(100).then([&] {
      held = desktop::picture().pixels;
      // One pixel is enough to make the client paint, which must not disturb the slider that is
      // held.
      constexpr RECT corner{0, 0, 1, 1};
      InvalidateRect(document.native(), &corner, false);
    });
    user.wait(100).then([&] {
      EXPECT_TRUE(desktop::picture().pixels == held) << definition;
      (*document->visibleRegion)->box.left = 1;  // until the region is found anew
    });
    // The 1 set just before is a mark. Had the region been found anew in the meantime, it would be
    // gone.
    user.wait(100).then([&] { EXPECT_EQ((*document->visibleRegion)->box.left, 1) << definition; });
    user.release();
    user.finish();
    ControlDispose(slider);
  }
  DestroyApplicationFrame();
}

TEST_F(PictureSlider, LeavesTheOneAloneThatTakesItsPlaceWhenItsActionRebuildsThePanel) {
  const ControlHandle slider = add(0);
  static ControlHandle next;
  ControlSetAction(slider, [](ControlHandle control, std::int16_t) {
    ToolboxWindow* const panel = (*control)->owner;
    ControlDisposeAll(panel);
    next = ControlCreate(panel, &place, nullptr, true, 0, 0, 1000, controlDefinition::slider, 0);
  });
  user.press(sheet.at(36, 60));
  for (const int h : {80, 120, 160}) user.moveTo(sheet.at(h, 60));
  user.release();
  user.finish();
  // The new slider has got the old one's handle, so a look at the handle alone cannot tell them
  // apart.
  EXPECT_EQ(next, slider);  // by its handle
  EXPECT_EQ(ControlGetValue(next), 0);
}

TEST_F(PictureSlider, AndTheLevelSliderLeaveNothingBehindHoweverNarrow) {
  const auto clickEach = [&] {
    for (const int definition : {controlDefinition::slider, controlDefinition::levelSlider})
      for (const std::int16_t right : {41, 52, 252}) {  // the first two are as wide as a thumb
        const ControlHandle slider = sheet.add(definition, {40, 20, 90, right}, "", 5, 0, 100);
        const Rectangle thumb = thumbOf(slider);
        user.drag(sheet.at(thumb.left + 7, thumb.top + 6), sheet.at(45, thumb.top + 6));
        user.finish();
        ControlDispose(slider);
      }
  };
  // The first round is not counted, as things that are made once and kept would look like
  // something left behind.
  clickEach();
  const auto before = belongings();
  clickEach();
  EXPECT_EQ(belongings(), before);
}

TEST_F(PictureSlider, AndTheLevelSliderAreMovedOnlyWhereTheyShow) {
  for (const std::int16_t id : {controlDefinition::slider, controlDefinition::levelSlider}) {
    const ControlHandle slider = sheet.add(id, place, "", 0, 0, 100);
    const PointVH onTrack{static_cast<std::int16_t>(thumbOf(slider).top + 6), 150};
    ControlHide(slider);
    user.click(sheet.at(onTrack.h, onTrack.v));
    user.events();
    ControlTrack(slider, onTrack, nullptr);
    EXPECT_EQ(ControlGetValue(slider), 0) << id;
    ControlShow(slider);
    ControlTrack(slider, onTrack, nullptr);
    EXPECT_NE(ControlGetValue(slider), 0) << id;
    ControlDispose(slider);
  }
}

// Does without the fixture, which would load the pictures.
TEST(PictureSliderWithoutPictures, IsNotThere) {
  const ControlSheet sheet;
  const ControlHandle slider = sheet.add(controlDefinition::slider, {40, 20, 90, 252});
  EXPECT_TRUE(sheet.isBlank({40, 20, 90, 252}));
  EXPECT_EQ(ask(slider, controlMessage::hitTest, 62 << 16 | 30), 0);
}

TEST_F(LevelSlider, IsDraggedWithABalloonThatLeavesNoTrace) {
  add(-50, 100);
  EXPECT_EQ(ControlGetReference(slider), toWord((*slider)->data));
  std::vector<std::uint32_t> dragged;
  user.press(thumb()).moveTo(at(101)).then([&] { dragged = sheet.pixelsNow(place); });
  user.release();
  user.finish();
  // The thumb goes 71 pixels, from 30 to 101. 71 * 150 / 300 is 35.5, and the added 150 rounds it
  // up to 36, so the value is -14.
  EXPECT_EQ(ControlGetValue(slider), -50 + (150 + 71 * 150) / 300);
  const std::vector<std::uint32_t> left = sheet.pixels(place);
  EXPECT_FALSE(left == dragged);
  // The whole window is painted anew. A trace of the balloon would go with that and show up as a
  // difference.
  InvalidateRect(sheet.native(), nullptr, true);
  EXPECT_TRUE(left == sheet.pixels(place));

  // The mouse leaves the slider far below before the release, so the value from before the press
  // comes back.
  user.press(thumb()).moveTo(at(200)).moveTo(at(200, 90)).release();
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), -14);
  // 27 is the thumb's half of 7 and 20 pixels more. With Alt each pixel counts one, so -14 becomes
  // 6; without it 20 pixels would be worth only 10.
  user.hold(VK_MENU).press(thumb()).moveTo(at(thumbOf(slider).left + 27)).release();
  user.letGo(VK_MENU);
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 6);
}

TEST_F(LevelSlider, HasTheColorsOfEveryNewMode) {
  const desktop::Mode before = desktop::mode();
  add(0, 100);
  const std::vector<std::uint32_t> all = sheet.pixels(place);
  ControlDispose(slider);
  desktop::setMode({before.width, before.height, 8});
  add(0, 100);
  EXPECT_FALSE(sheet.pixels(place) == all);
  // This slider was made with 256 colours and lives through the change, so it has to take the new
  // ones.
  desktop::setMode(before);
  EXPECT_TRUE(sheet.pixels(place) == all);
}

TEST_F(LevelSlider, SnapsOnItsTrackAndStepsBesideIt) {
  add(0, 100);
  // 210 of 300 pixels would be 70, which goes to 75 as the mouse is on the track.
  user.click(at(240));
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 75);
  user.click(at(100, 13));
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 74);
  // Steps go on while the button is down and end when the thumb has come under the mouse: 120 of
  // 300 pixels is 40.
  user.press(at(150, 13)).wait(3000).release();
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 40);  // under the mouse
  ControlSetHilite(slider, inactiveHilite);
  EXPECT_EQ(ask(slider, controlMessage::hitTest, 46 << 16 | 100), 0);
}

TEST_F(LevelSlider, HasLongValuesWhenItIsMadeWithNone) {
  add(0, 0);
  user.drag(thumb(), at(200));
  user.finish();
  EXPECT_EQ(ControlGetValue(slider), 0);
  state().maximum = 110 * fixedOne;
  state().defaultValue = 7;
  state().showsFixedPoint = state().controlKeySetsDefault = true;
  user.press(thumb()).moveTo(at(329)).release();
  user.finish();
  // LL has the product counted in 64 bits, as 299 * 110 * fixedOne can be too large for 32. The
  // 150 is half the track and rounds.
  EXPECT_EQ(state().value, (150 + 299LL * 110 * fixedOne) / 300);
  EXPECT_EQ(ControlGetValue(slider), 1);
  user.hold(VK_CONTROL).click(at(100)).letGo(VK_CONTROL);
  user.finish();
  EXPECT_EQ(state().value, 7);
}

TEST_F(LevelSlider, ThinsOutLabelsThatDontFit) {
  add(0, 100);
  const std::string name(30, 'W');
  // The length is given, as the bytes have zeros in them that would end the string.
  const std::string table = std::string("\2\0\x32\0\0\0\x1E", 7) + name;  // the second is missing
  Handle texts = nullptr;
  NewHandleFromBytes(table.data(), &texts, table.size());
  state().valueTexts = texts;
  ControlDraw(slider);
  EXPECT_EQ(state().ticksShown, 4);  // without 50
  EXPECT_EQ(GetHandleLength(texts), std::ssize(table));
  ControlDispose(slider);
  DestroyHandle(texts);
}

// Does without the fixture, since its sheet would be made before the library starts anew.
TEST(LevelSliderOnAnyScreen, HasTheDialogsGround) {
  for (const int depth : {8, 16, 32}) {
    LibraryTerminate();
    desktop::setMode({.bitsPerPixel = depth});
    LibraryInitialize(0);
    const ControlSheet sheet;
    sheet.add(controlDefinition::levelSlider, {40, 20, 85, 341});
    EXPECT_EQ(sheet.pixel(70, 80), sheet.pixel(70, 100)) << depth;
  }
}

TEST(NumberText, IsRoundedAndHasNoZerosAtItsEnd) {
  // 1.996 becomes 2.00 and loses its zeros, -0.001 loses its minus as well, and with -1 for the
  // decimals a third comes out with twelve of them.
  const std::tuple<double, std::int16_t, std::string_view> cases[] = {
      {0.25, 2, "0.25"}, {100, 3, "100"},   {1.996, 2, "2"},
      {-0.001, 1, "0"},  {-12.7, 0, "-13"}, {1.0 / 3, -1, "0.333333333333"}};
  for (const auto& [value, decimals, expected] : cases) {
    CountedString text;
    AtomDialogFormatNumber(value, decimals, text);
    EXPECT_EQ(text.view(), expected);
  }
}
