// Windows as a client and the desktop's user work them.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <deque>
#include <random>
#include <set>

#include "support/compiled_resources.h"
#include "support/native_windows.h"
#include "support/test_windows.h"

using namespace lumenfold;
using platform::POINT;
using platform::RECT;
namespace desktop = platform::desktop;

namespace {

// Components have 16 bits here; in a picture of the screen the same red reads 0xFF0000, with eight
// bits for each.
constexpr RGBTriple red{0xFFFF, 0, 0};

// Takes x before y, while the Toolbox's points put v before h. PtInRect leaves out the right and
// bottom edges, so areas that touch share no pixel.
bool holds(const RECT& area, int x, int y) { return platform::PtInRect(&area, {x, y}); }
// Height comes first, as in PointVH. The casts are needed because a difference of shorts is an
// int, which braces refuse to narrow.
PointVH sizeOf(const Rectangle& r) {
  return {static_cast<std::int16_t>(r.bottom - r.top), static_cast<std::int16_t>(r.right - r.left)};
}

/// Pixels of the screen's top left part on which region and condition disagree.
template <typename Condition>
int differences(ScanRegion** region, Condition wanted) {
  int count = 0;
  // Tests a third of the pixels: columns 0, 3, 6 in row 0, then 1, 4, 7 in row 1 and 2, 5, 8 in
  // row 2. A column is thus met once in three rows, so an upright edge that is one pixel off still
  // counts. The region takes v first, the condition h first. Nothing beyond 450 by 330 is seen, so
  // windows under test must lie within that.
  for (std::int16_t v = 0; v < 330; v += 1)
    for (std::int16_t h = v % 3; h < 450; h += 3)
      count += (PointInRegion({v, h}, region) != 0) != wanted(h, v);
  return count;
}

}  // namespace

TEST(Windows, HaveTheFrameAndSizeOfTheirKind) {
  // Wider and higher say how far the frame's right and bottom edges lie beyond the bounds asked
  // for. Frame 0 with bounds to 301 and 150 must end at 302 and 170. The last two rows are odd
  // frame numbers, which must come out just like frame 4.
  const struct {
    std::int16_t frame;
    std::uint32_t style;
    const char* className;
    int wider, higher;
  } kinds[] = {{0, 0x80CC0000, "TesWindow", 1, 20},  {1, 0x80480000, "TesDialog", 6, 6},
               {3, 0x80880000, "TesDialog", 1, 1},   {4, 0x80C80000, "TesWindow", 1, 20},
               {5, 0x80C80000, "TesDialog", 1, 20},  {8, 0x80CA0000, "TesWindow", 1, 20},
               {12, 0x00CF0000, "TesWindow", 1, 20}, {666 + 4, 0x80C80000, "TesWindow", 1, 20},
               {77, 0x80C80000, "TesWindow", 1, 20}};
  for (const auto& kind : kinds) {
    SCOPED_TRACE(kind.frame);
    const TestWindow window({50, 101, 150, 301}, kind.frame);
    char name[32];
    platform::GetClassNameA(window.native(), name, sizeof name);
    EXPECT_STREQ(name, kind.className);
    // The table's styles lack the visible bit, as it comes from the window being shown and not
    // from its kind.
    EXPECT_EQ(platform::GetWindowLongA(window.native(), platform::GWL_STYLE),
              kind.style | platform::WS_VISIBLE);
    EXPECT_EQ(window.frame(), (RECT{101, 50, 301 + kind.wider, 150 + kind.higher}));
    EXPECT_EQ(window->kind, plainWindowKind);
    EXPECT_EQ(GetFrontWindow(), window);

    // Width is given before height, whereas the rectangle below lists its bottom, 77, before its
    // right, 123.
    SizeWindowRecord(window, 123, 77, false);
    EXPECT_EQ(window->portRect, (Rectangle{0, 0, 77, 123}));
    MoveWindowTo(window, 203, 100, false);
    // The conversion below works on the current port, so the window has to be made current before
    // its corner is asked for.
    SetCurrentPort(window);
    PointVH corner{};
    LocalToGlobalPoint(&corner);
    EXPECT_EQ((POINT{corner.h, corner.v}), (POINT{window.client().left, 100}));
    if (name == std::string("TesDialog")) {
      EXPECT_EQ(corner.h, 203);
    } else {
      // Frames of document windows start on a multiple of four, so a content asked for at 203 may
      // begin anywhere from 200 to 204. Dialogs, in the branch above, land on 203 exactly.
      EXPECT_EQ(window.frame().left % 4, 0);
      EXPECT_NEAR(corner.h, 202, 2);
    }
  }
  // Each window went with its pass of the loop, so none may be left in front.
  EXPECT_EQ(GetFrontWindow(), nullptr);
}

TEST(Windows, AreSizedWhereTheyHadNoSizeBefore) {
  // Gives the owned dialog below a window to belong to.
  const TestWindow owner({10, 10, 50, 200});
  for (const Word behind : {inFront, asOwnedDialog, asOwnerlessDialog}) {
    // Top equals bottom and left equals right, so the window starts with an empty content. Sizing
    // must not depend on the old size, whichever way the window was made.
    const TestWindow window({50, 101, 50, 101}, windowFrame::titled, behind);
    SizeWindowRecord(window, 198, 54, false);
    EXPECT_EQ(window->portRect, (Rectangle{0, 0, 54, 198})) << behind;
  }
}

TEST(Windows, ComeFromResourcesAndKeepTheirFields) {
  // Resource 6 stops before the reference and the title, and there is no resource 7. Both must
  // give a null window instead of one with made up fields.
  const CompiledResources resources(R"(
      data 'WIND' 5 { shorts 40 60 140 260  4 0 1  longs 77  counted "Notes" }
      data 'WIND' 6 { shorts 40 60 140 260  4 0 1 })");
  EXPECT_EQ(CreateWindowFromResource(6, nullptr, inFront), nullptr);
  EXPECT_EQ(CreateWindowFromResource(7, nullptr, inFront), nullptr);
  const TestWindow owner({10, 10, 50, 200});
  ToolboxWindow storage;
  // The caller owns this storage, and the window returned must be that very record. It lives on
  // the stack, so the native window has to be destroyed before the test returns.
  ASSERT_EQ(CreateWindowFromResource(5, &storage, asOwnedDialog), &storage);
  EXPECT_EQ(GetWindowKind(&storage), dialogWindowKind);
  EXPECT_EQ(GetWindowReference(&storage), 77);
  EXPECT_EQ(platform::GetParent(GetNativeWindowHandle(&storage)), owner.native());
  // The resource asks for a hidden window, so nothing of it is visible or due for an update, and
  // the owner stays in front.
  EXPECT_TRUE(RegionIsEmpty(storage.visibleRegion) && RegionIsEmpty(storage.updateRegion));
  EXPECT_EQ(GetFrontWindow(), owner);

  CountedString title;
  SetWindowTitle(&storage, CountedString(""));
  GetWindowTitle(&storage, title);
  EXPECT_EQ(title.view(), "Notes");
  // A plain literal that begins with the letter p where a length should stand. Taken as a count, p
  // would mean 112 characters; the title must come out as the seven letters behind it.
  SetWindowTitle(&storage, reinterpret_cast<ConstCountedText>("pLetters"));
  GetWindowTitle(&storage, title);
  EXPECT_EQ(title.view(), "Letters");

  ShowWindowRecord(&storage);
  BringWindowToFront(owner);  // a dialog stays above its owner
  EXPECT_EQ(platform::GetWindow(owner.native(), platform::GW_HWNDFIRST),
            GetNativeWindowHandle(&storage));
  // Makes the window current on purpose: when it is destroyed, the current port has to fall back
  // to the desktop's and not stay on a record that has lost its window.
  SetCurrentPort(&storage);
  DestroyNativeWindow(&storage);
  EXPECT_EQ(GetNativeWindowHandle(&storage), nullptr);
  EXPECT_EQ(GetCurrentPort(nullptr), GetDesktopPort(nullptr));
  EXPECT_EQ((*GetGrayRegion())->box, (Rectangle{0, 0, 768, 1024}));
}

TEST(Windows, ComeForwardByAClickAndGetBackWhatWasCovered) {
  DesktopUser user;
  const TestWindow back({40, 40, 200, 300}), front({120, 200, 300, 420});
  // Takes the events of the windows' opening off the queue, so that those counted below stem from
  // the click alone.
  user.events();
  back.paint(red);
  user.click(pointIn(back, {5, 7}));
  std::vector<std::pair<int, ToolboxWindow*>> activations;
  int updates = 0, clicks = 0;
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what == activateEvent)
      activations.emplace_back(event.modifiers & eventModifier::activating, event.window());
    if (event.what == mouseDownEvent) {
      ToolboxWindow* found = nullptr;
      EXPECT_EQ(FindWindowAtPoint(event.where, &found), inContent);
      EXPECT_EQ(found, back);
      EXPECT_EQ((POINT{event.where.h, event.where.v}), pointIn(back, {5, 7}));
      ++clicks;
    }
    if (event.what != updateEvent) return;
    ++updates;
    // Both windows still have their old places, so the part due is where the content of the one
    // behind meets the frame that covered it. For another window the empty rectangle demands an
    // empty update region.
    const RECT shown = event.window() == back ? back.client() : RECT{}, cover = front.frame();
    EXPECT_EQ(differences(event.window()->updateRegion,
                          [&](int x, int y) { return holds(shown, x, y) && holds(cover, x, y); }),
              0);
  });
  // The window losing its place must hear of it before the other is activated. The pair is
  // expected twice, in this order both times.
  EXPECT_EQ(activations, (decltype(activations){{0, front}, {1, back}, {0, front}, {1, back}}));
  EXPECT_EQ(updates, 1);
  EXPECT_EQ(clicks, 1);
  EXPECT_EQ(GetFrontWindow(), back);
  EXPECT_TRUE(back->highlighted && !front->highlighted);
  // The pixel at 50, 70 was never covered and keeps its red. The one at 250, 160 lay under the
  // front window and is white, since the handler above draws nothing for the update.
  EXPECT_EQ(desktop::picture().at(50, 70), 0xFF0000u);
  EXPECT_EQ(desktop::picture().at(250, 160), 0xFFFFFFu);

  // With nullptr for the other window, this one goes to the very back.
  SendWindowBehind(back, nullptr);
  EXPECT_EQ(GetFrontWindow(), front);
  EXPECT_EQ(platform::WindowFromPoint({250, 160}), front.native());
  // A click and a call must bring the window back alike. The loop sends it behind again after
  // each, so both start from the same order.
  const std::function<void()> waysBack[] = {[&] {
                                              user.click(pointIn(back, {5, 7})), user.finish();
                                            },
                                            [&] { BringWindowToFront(back); }};
  for (const auto& comeBack : waysBack) {
    comeBack();
    ToolboxWindow* found = nullptr;
    // The same spot as 250, 160 below: the Toolbox's point has v first, the native one x first.
    // Both views of the window order must agree.
    FindWindowAtPoint({160, 250}, &found);
    EXPECT_TRUE(GetFrontWindow() == back && found == back) << &comeBack - waysBack;
    EXPECT_EQ(platform::WindowFromPoint({250, 160}), back.native());
    SendWindowBehind(back, nullptr);
  }
}

TEST(Windows, AreDraggedSizedAndClosedByTheirFrames) {
  DesktopUser user;
  const TestWindow back({40, 40, 200, 300}), front({100, 100, 200, 260});
  user.events();
  front.paint(red);
  const RECT before = front.frame();
  const POINT grip = front.caption();
  // The mouse goes 101 to the right, but the frame's left edge settles on 200, a multiple of four,
  // so the window moves by 100. The 30 downwards are kept as they are.
  user.drag(grip, {grip.x + 101, grip.y + 30});
  user.finish();
  const RECT after = front.frame(), shown = back.client();
  EXPECT_EQ(after, (RECT{200, 130, before.right + 100, before.bottom + 30}));
  // Of the window behind, the part due is what the frame covered before the move and no longer
  // covers after it. What stays covered must not be in it.
  EXPECT_EQ(differences(back->updateRegion,
                        [&](int x, int y) {
                          return holds(shown, x, y) && holds(before, x, y) && !holds(after, x, y);
                        }),
            0);
  EXPECT_TRUE(RegionIsEmpty(front->updateRegion));  // its pixels have moved along
  EXPECT_EQ(desktop::picture().at(after.right - 5, after.bottom - 5), 0xFF0000u);

  const PointVH size = sizeOf(front->portRect);
  const RECT kept = front.client();
  // Two pixels inside the lower right corner is still the sizing border. Moving by 40 and 20 must
  // add exactly that to the width and height.
  user.drag({after.right - 2, after.bottom - 2}, {after.right + 38, after.bottom + 18});
  user.finish();
  EXPECT_EQ(sizeOf(front->portRect),
            (PointVH{std::int16_t(size.v + 20), std::int16_t(size.h + 40)}));
  const RECT grown = front.client();
  // Growing may make just the new strips due: inside the content now, outside it before. The old
  // pixels stay valid.
  EXPECT_EQ(differences(front->updateRegion,
                        [&](int x, int y) { return holds(grown, x, y) && !holds(kept, x, y); }),
            0);

  // Pressed on the close box but let go elsewhere, so the client must hear nothing. The full click
  // that follows gives one press.
  user.drag(front.closeBox(), {5, 5});
  EXPECT_TRUE(user.events(eventMask::mouseDown).empty());
  user.click(front.closeBox());
  const auto clicks = user.events(eventMask::mouseDown);
  ASSERT_EQ(clicks.size(), 1u);
  ToolboxWindow* found = nullptr;
  EXPECT_EQ(FindWindowAtPoint(clicks[0].where, &found), inCloseBox);
  EXPECT_EQ(found, front);

  // With the front window hidden, v 180 and h 250, where it was, belong to the one behind. Where
  // there is no window at all, the pointer must be set to null and not left at its last value.
  HideWindowRecord(front);
  EXPECT_EQ(FindWindowAtPoint({180, 250}, &found), inContent);
  EXPECT_EQ(found, back);
  EXPECT_EQ(FindWindowAtPoint({700, 700}, &found), inNoWindow);
  EXPECT_EQ(found, nullptr);
}

TEST(Windows, AreAllNamedWhenTheyAreToldToCloseAtOnce) {
  DesktopUser user;
  // The first two share their top left corner, so a place near it can't tell them apart. The
  // requests are posted together, before an event is taken, and still each window has to be named.
  const TestWindow first({100, 100, 200, 260}), sameCorner({100, 100, 300, 360}),
      over({60, 60, 200, 260});
  user.events();
  for (const TestWindow* each : {&first, &sameCorner, &over})
    platform::PostMessageA(each->native(), platform::WM_SYSCOMMAND, platform::SC_CLOSE, 0);
  std::set<ToolboxWindow*> closed;
  PointVH where{};
  user.handleEvents([&](const ToolboxEvent& event) {
    if (event.what != mouseDownEvent) return;
    ToolboxWindow* found = nullptr;
    EXPECT_EQ(FindWindowAtPoint(where = event.where, &found), inCloseBox);
    // Asking must not use the answer up: a second question about the same event, even without a
    // place for the window, gives the same part.
    EXPECT_EQ(FindWindowAtPoint(event.where, nullptr), inCloseBox) << "when it is asked again";
    closed.insert(found);
  });
  EXPECT_EQ(closed, (std::set<ToolboxWindow*>{first, sameCorner, over}));

  // A real click where the last request was reported has to count as what lies there, the content
  // of the window now in front, and not as another request to close.
  BringWindowToFront(over);
  user.click({where.h, where.v});  // by chance
  for (const ToolboxEvent& event : user.events(eventMask::mouseDown)) {
    ToolboxWindow* found = nullptr;
    EXPECT_EQ(FindWindowAtPoint(event.where, &found), inContent);
    EXPECT_EQ(found, over);
  }
}

TEST(Windows, HearOfTheirCloseBoxWhereAnotherHasBeenClosed) {
  DesktopUser user;
  const TestWindow below({100, 100, 200, 260});
  TestWindow closed({100, 100, 200, 260});
  // Both windows have the same bounds, so both clicks hit the same pixel. The later window lies on
  // top and is named first; once it is closed, the same place must name the one below.
  for (ToolboxWindow* const expected : std::initializer_list<ToolboxWindow*>{closed, below}) {
    user.click(below.closeBox());
    const auto clicks = user.events(eventMask::mouseDown);
    ASSERT_EQ(clicks.size(), 1u);
    ToolboxWindow* found = nullptr;
    EXPECT_EQ(FindWindowAtPoint(clicks[0].where, &found), inCloseBox);
    EXPECT_EQ(found, expected);
    if (found == closed) closed.close();
  }
}

TEST(Windows, StayOpenWhenTheCloseBoxWasThatOfAnotherInTheirStorage) {
  DesktopUser user;
  ToolboxWindow storage;
  const auto open = [&] {
    const Rectangle bounds{100, 100, 200, 260};
    CreateNativeWindow(&storage, &bounds, CountedString("Test"), true, windowFrame::sizable,
                       inFront, true, 0);
  };
  open();
  RECT frame{};
  platform::GetWindowRect(GetNativeWindowHandle(&storage), &frame);
  // Twelve pixels in from the right and top edges of the frame lies its close box.
  user.click({frame.right - 12, frame.top + 12});
  user.finish();
  // The click is still waiting as an event when its window goes. The next window has the same
  // record and the same bounds, so neither address nor place shows the difference, yet the old
  // click must not close it.
  DestroyNativeWindow(&storage);
  open();
  for (const ToolboxEvent& event : user.events(eventMask::mouseDown))
    EXPECT_NE(FindWindowAtPoint(event.where, nullptr), inCloseBox);
  DestroyNativeWindow(&storage);
}

TEST(Windows, CloseWithTheDesktopOneAfterAnotherUntilOneStaysOpen) {
  DesktopUser user;
  const TestWindow back({20, 20, 80, 160}), stays({100, 100, 200, 260}), front({60, 60, 200, 260});
  std::vector<ToolboxWindow*> told;
  // Plays a client that closes what it is told to, save for one window. Hiding is enough for the
  // closing to pass on to the next window.
  const auto closeAllButOne = [&](const ToolboxEvent& event) {
    ToolboxWindow* found = nullptr;
    if (event.what != mouseDownEvent || FindWindowAtPoint(event.where, &found) != inCloseBox)
      return;
    told.push_back(found);
    if (found != stays) HideWindowRecord(found);
  };
  // The press, the release and both requests pile up before the client takes an event. The front
  // window is named and hidden, then the one that stays. That one is named once, though there were
  // two requests, and the window at the back is not reached.
  user.moveTo({120, 150});
  user.events();
  desktop::pressMouse();  // nobody looks before both requests
  desktop::releaseMouse();
  desktop::requestClose();
  desktop::requestClose();
  user.handleEvents(closeAllButOne);
  EXPECT_EQ(told, (std::vector<ToolboxWindow*>{front, stays}));
  EXPECT_TRUE(desktop::closeRequested());

  // Working in a window withdraws the request. Hiding that window afterwards must therefore not
  // carry the closing on to the last one, and the list keeps its two entries.
  user.click(pointIn(stays, {20, 20}));  // somebody works on
  user.events();
  EXPECT_FALSE(desktop::closeRequested());
  HideWindowRecord(stays);
  user.handleEvents(closeAllButOne);
  EXPECT_EQ(told.size(), 2u);

  // A fresh request begins with the front window still shown, which is now the last one.
  desktop::requestClose();
  user.handleEvents(closeAllButOne);
  EXPECT_EQ(told, (std::vector<ToolboxWindow*>{front, stays, back}));
}

TEST(Windows, ThatDontHeedTheDesktopsClosingHoldTheOthersUpOnce) {
  DesktopUser user;
  const TestWindow document({20, 20, 80, 160}),
      palettes[] = {TestWindow({100, 100, 200, 260}), TestWindow({60, 60, 200, 260})};
  std::vector<ToolboxWindow*> told;
  // The list is emptied for each request, and the windows named are noted but left open. A window
  // that doesn't react thus holds up the others below it.
  const auto requestAndNote = [&] {
    told.clear();
    desktop::requestClose();
    user.wait(100);
    user.handleEvents([&](const ToolboxEvent& event) {
      ToolboxWindow* found = nullptr;
      if (event.what == mouseDownEvent && FindWindowAtPoint(event.where, &found) == inCloseBox)
        told.push_back(found);
    });
    return told;
  };
  user.events();
  using Told = std::vector<ToolboxWindow*>;
  // A request stops at the first window that has not let one pass before. So the first names the
  // top palette, the second also the one beneath it, and the third gets through to the document.
  EXPECT_EQ(requestAndNote(), (Told{palettes[1]}));
  EXPECT_EQ(requestAndNote(), (Told{palettes[1], palettes[0]}));
  EXPECT_EQ(requestAndNote(), (Told{palettes[1], palettes[0], document}));
}

TEST(Windows, StayWithinTheMousesReach) {
  DesktopUser user;
  const TestWindow window({100, 100, 200, 260});
  // The mouse can't get above the screen, so the caption has to stop within reach at y 0. The
  // second drag takes hold of it there and brings it to 120; had it gone up to -200, this drag
  // would miss it.
  user.drag(window.caption(), {250, -200}).drag({250, 0}, {250, 120});
  user.finish();
  EXPECT_EQ(window.caption().y, 120);
}

TEST(Windows, ShowOnlyWhatIsToBeUpdatedDuringAnUpdate) {
  const TestWindow window({40, 40, 200, 300});
  SetCurrentPort(window);
  // Puts local h 100 and v 50 at the content's top left corner, so that local and global
  // coordinates can't be mixed up unnoticed.
  SetPortOrigin(100, 50);
  WindowValidateRect(&window->portRect);
  const Rectangle stale{60, 110, 80, 150}, done{60, 130, 80, 150};
  WindowInvalidateRect(&stale);
  // Takes the right half out of the stale area, which leaves h 110 to 130 and v 60 to 80.
  WindowValidateRect(&done);
  // What is due has to move along with the window. With the content at 120, 90 and the origin at
  // 100, 50, local 110, 60 becomes global 130, 100, the corner expected of the update region. The
  // visible region is in local coordinates and stays as it was.
  for (const int h : {80, 120}) MoveWindowTo(window, h, 90, false);
  EXPECT_EQ((*window->visibleRegion)->box, window->portRect);
  EXPECT_EQ((*window->updateRegion)->box, (Rectangle{100, 130, 120, 150}));

  WindowBeginUpdate(window);
  EXPECT_EQ((*window->visibleRegion)->box, (Rectangle{60, 110, 80, 130}));
  EXPECT_TRUE(RegionIsEmpty(window->updateRegion));
  // Covers the screen from x 200 while the update is under way. Ending the update has to give the
  // region as it is now and not the one from its start: 200 - 120 + 100 makes 180 its right edge.
  const TestWindow cover({0, 200, 400, 600});
  CycleScreenAccess(window);
  WindowEndUpdate(window);
  EXPECT_EQ((*window->visibleRegion)->box.right, 180);
  EXPECT_EQ((*window->visibleRegion)->box.left, 100);

  SetRegionEmpty(window->updateRegion);
  const PointVH size = sizeOf(window->portRect);
  // The same size again makes nothing due, although updating is asked for. One pixel more in width
  // makes the whole content due.
  SizeWindowRecord(window, size.h, size.v, true);
  EXPECT_TRUE(RegionIsEmpty(window->updateRegion));
  SizeWindowRecord(window, size.h + 1, size.v, true);
  EXPECT_EQ((*window->updateRegion)->box, (*window->contentRegion)->box);
}

TEST(Windows, LeaveOthersAloneOnEveryWayToTheScreen) {
  for (const std::int32_t flags : {0, +startWithoutDirectScreenAccess}) {
    SCOPED_TRACE(flags);
    // The way to the screen is chosen when the library starts, so it has to be stopped and started
    // again for each.
    LibraryTerminate();
    ASSERT_EQ(LibraryInitialize(flags), 0);
    const TestWindow window({100, 100, 300, 400}), cover({150, 200, 250, 300});
    cover.paint({0xFFFF, 0, 0});
    // Paints the lower window after the one on top of it. The blue must stop at the cover, whose
    // red is checked at 250, 200.
    window.paint({0, 0, 0xFFFF});
    const platform::desktop::Image before = platform::desktop::picture();
    EXPECT_EQ(before.at(250, 200), 0xFF0000u);
    EXPECT_EQ(before.at(150, 200), 0x0000FFu);

    ScanRegion** const update = NewEmptyRegion();
    constexpr Rectangle all{0, 0, 200, 300};
    ScrollRectangle(&all, 30, 0, update);
    const platform::desktop::Image after = platform::desktop::picture();
    EXPECT_EQ(after.at(320, 200), 0xFFFFFFu);  // the cover hid what would be here
    EXPECT_EQ(after.at(250, 200), 0xFF0000u);
    // The region is local: h 220 is the pixel at x 320, whose source at 290 lay under the cover. H
    // 90 got its pixels from 60, which was in view, so nothing is due there.
    EXPECT_TRUE(PointInRegion({100, 220}, update));
    EXPECT_FALSE(PointInRegion({100, 90}, update));
    DisposeRegionHandle(update);
  }
  // Leaves the library started in the usual way for the tests that follow.
  LibraryTerminate();
  LibraryInitialize(0);
}

TEST(Windows, ShowNoHolesWhenTheyScrollRightAfterSomethingWasUncovered) {
  DesktopUser user;
  const TestWindow window({40, 40, 240, 300});
  const Rectangle page = window->portRect;
  SetCurrentPort(window);
  const TextEditHandle text = TextEditNew(&page, &page);
  std::string lines;
  for (int line = 0; line < 60; ++line) lines += std::to_string(line * 111111) + '\r';
  TextEditSetText(lines.data(), std::ssize(lines), text);
  ScanRegion** const uncovered = NewEmptyRegion();
  int scrolled = 0;
  const struct {
    const char* name;
    std::function<void()> draw;
    std::function<void(std::int16_t)> scroll;
  } contents[] = {{"a client's own",
                   [&] {
                     for (std::int16_t v = 0; v < page.bottom; ++v) {
                       const auto shade = static_cast<std::uint16_t>((v - scrolled) * 997);
                       const RGBTriple color{shade, shade, 0xFFFF};
                       SetForegroundRGB(&color);
                       MovePenTo(0, v);
                       DrawLineBy(page.right, 0);
                     }
                   },
                   [&](std::int16_t dv) {
                     // The drawing above reads this sum, so it has to change together with the
                     // pixels. What the scroll leaves blank is handed on as due.
                     scrolled += dv;
                     ScrollRectangle(&page, 0, dv, uncovered);
                     WindowInvalidateRegion(uncovered);
                   }},
                  {"text edit", [&] { TextEditUpdate(&page, text); },
                   [&](std::int16_t dv) { TextEditScroll(0, dv, text); }}};
  for (const auto& content : contents)
    for (const bool isAskedFirst : {false, true}) {
      SCOPED_TRACE(testing::Message() << content.name << isAskedFirst);
      const auto update = [&](const ToolboxEvent& event) {
        if (event.what != updateEvent || event.window() != window) return;
        // Between begin and end the drawing reaches just what is due. A part wrongly taken for
        // valid therefore stays wrong on the screen and shows in the comparison below.
        WindowBeginUpdate(window);
        SetCurrentPort(window);
        content.draw();
        WindowEndUpdate(window);
      };
      user.handleEvents(update);
      SetCurrentPort(window);
      content.draw();
      {
        // Opens and closes over the page, which leaves a hole in it that has not been redrawn yet.
        const TestWindow dialog({80, 80, 150, 200});
        user.events();
      }
      // Decides whether the window hears of the hole before it scrolls or in the midst of it. Both
      // must end with the same picture.
      if (isAskedFirst) dispatchMessages();
      SetCurrentPort(window);
      // Scrolls three times without an update in between, so the hole moves up by 70 and back by
      // 20, and what is due has to move with it.
      for (const std::int16_t dv : {-35, -35, 20}) content.scroll(dv);
      user.handleEvents(update);
      const auto shown = desktop::picture().pixels;
      // Draws the whole page once more. If the updates had missed a spot, this would change the
      // picture.
      content.draw();
      EXPECT_TRUE(shown == desktop::picture().pixels);
    }
  DisposeRegionHandle(uncovered);
  TextEditDispose(text);
}

TEST(Windows, PinPointsToRectangles) {
  const Rectangle area{0, 0, 100, 200};
  // The result has v in its high half and h in the low one. As right and bottom lie outside, h 300
  // becomes 199, or 0xC7, and v 50 stays 0x32. Below, v 100 becomes 99, or 0x63, and h -10 becomes
  // 0.
  EXPECT_EQ(PinPointToRect(&area, {50, 300}), 0x003200C7u);
  EXPECT_EQ(PinPointToRect(&area, {100, -10}), 0x00630000u);
}

// ---- A client's own windows and loop

namespace {

// Shared by the tests below and filled by recordMessage. A test has to clear it before the
// messages it wants to count.
std::vector<std::uint32_t> received;
DrawingPort* portDuringMessage = nullptr;

// Stands in as a client's window procedure. It notes the message and the port current at that
// moment, then leaves the work to the default, so that a window can still be closed.
platform::LRESULT recordMessage(platform::HWND window, std::uint32_t message,
                                platform::WPARAM wParam, platform::LPARAM lParam) {
  received.push_back(message);
  portDuringMessage = GetCurrentPort(nullptr);
  return platform::DefWindowProcA(window, message, wParam, lParam);
}

/// As a client makes one for itself.
platform::HWND makeNativeWindow(std::uint32_t style) {
  using namespace platform;
  return CreateWindowExA(0, paperClass(), "Mine", WS_OVERLAPPEDWINDOW | WS_VISIBLE | style, 100, 50,
                         200, 120, nullptr, nullptr, nullptr, nullptr);
}

}  // namespace

TEST(ClientWindows, AreAttachedByCountAndKeepTheirMessages) {
  using namespace platform;
  const HWND native = CreateWindowExA(0, paperClass(), "Mine", WS_OVERLAPPEDWINDOW | WS_VISIBLE,
                                      100, 50, 200, 100, nullptr, nullptr, nullptr, nullptr);
  // The client's procedure is in place before the port is attached, and has to go on getting
  // messages afterwards.
  SetWindowLongA(native, GWL_WNDPROC, toWord(recordMessage));
  DrawingPort* const before = GetCurrentPort(nullptr);
  ToolboxWindow* window = AttachPortToNativeWindow(native, nullptr, attachAsClientWindow);
  // A second attachment gives the same window and counts. The first detachment below therefore
  // leaves it attached, and the second one lets it go.
  EXPECT_EQ(AttachPortToNativeWindow(native, nullptr, 0), window);
  EXPECT_EQ(window->portRect, (lumenfold::Rectangle{0, 0, 73, 192}));
  // The new content is due as a whole, in global coordinates. The frame takes 4 pixels at the
  // sides and 23 at the top, so a window at 100, 50 has its content from 104, 73 to 296, 146.
  EXPECT_EQ((*window->updateRegion)->box, (lumenfold::Rectangle{73, 104, 146, 296}));
  DetachPortFromNativeWindow(window);
  ASSERT_EQ(WindowFromNativeWindow(native), window);

  received.clear();
  // While attached, the request to close is kept from the client's procedure and is found as a
  // press on the close box instead. The other message gets through, with the window as current
  // port for as long as it lasts.
  SendMessageA(native, WM_SYSCOMMAND, SC_CLOSE, 0);
  SendMessageA(native, WM_USER, 0, 0);
  EXPECT_EQ(received, std::vector<std::uint32_t>{WM_USER});
  EXPECT_EQ(portDuringMessage, window);
  EXPECT_EQ(GetCurrentPort(nullptr), before);
  ToolboxWindow* found = nullptr;
  EXPECT_EQ(FindWindowAtPoint({52, 102}, &found), inCloseBox);

  DetachPortFromNativeWindow(window);
  EXPECT_EQ(WindowFromNativeWindow(native), nullptr);
  // Now that the port is gone, the same request takes its native way and destroys the window.
  SendMessageA(native, WM_SYSCOMMAND, SC_CLOSE, 0);
  EXPECT_FALSE(IsWindow(native));
}

TEST(ClientWindows, KeepControlsWholeThatATextHasReachedInto) {
  using namespace platform;
  DesktopUser user;
  // With this style the parent's drawing leaves out its child windows, without it the parent draws
  // beneath them. The picture has to be right both ways.
  for (const std::uint32_t style : {0u, +WS_CLIPCHILDREN}) {
    const HWND native = makeNativeWindow(style);
    ToolboxWindow* const window = AttachPortToNativeWindow(native, nullptr, attachAsClientWindow);
    const auto add = [&](std::int16_t top, int definition) {
      const lumenfold::Rectangle place{top, 10, static_cast<std::int16_t>(top + 18), 100};
      return ControlCreate(window, &place, CountedString("Words"), true, 0, 0, 0,
                           static_cast<std::int16_t>(definition), 0);
    };
    add(20, controlDefinition::checkBox);
    const ControlHandle text = add(45, controlDefinition::staticText);
    user.events();
    const auto before = desktop::picture().pixels;
    for (const char* next : {"Words that need three lines and reach into the check box", "Words"}) {
      kCtrlSetText(ControlGetComponent(text), CountedString(next));
      user.events();
      // The long text has to change the picture, and the short one has to bring back the first,
      // with no letters left over and the check box whole.
      EXPECT_EQ(desktop::picture().pixels == before, next == std::string("Words")) << style;
    }
    // Controls go first, then their port, then the native window that carries both.
    ControlDisposeAll(window);
    DetachPortFromNativeWindow(window);
    DestroyWindow(native);
  }
}

TEST(ClientWindows, KeepLettersThatStickOutWhenTheyPaintThemselves) {
  using namespace platform;
  DesktopUser user;
  for (const std::uint32_t style : {0u, +WS_CLIPCHILDREN}) {
    const HWND native = makeNativeWindow(style);
    const WNDPROC paintAll = [](HWND painted, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
      const LRESULT result = DefWindowProcA(painted, message, wParam, lParam);
      constexpr RGBTriple blue{0, 0, 0xFFFF};
      ToolboxWindow* const port = WindowFromNativeWindow(painted);
      // Before the attachment and after the detachment there is no port to draw with. For a paint
      // message the default has done its part by now, so the blue comes on top of it.
      if (message != WM_PAINT || !port) return result;
      SetCurrentPort(port);
      SetForegroundRGB(&blue);
      PaintRectangle(&port->portRect);
      return result;
    };
    SetWindowLongA(native, GWL_WNDPROC, toWord(paintAll));
    ToolboxWindow* const window = AttachPortToNativeWindow(native, nullptr, attachAsClientWindow);
    // 50 pixels wide and 16 high, too small for the words, so that letters reach beyond the
    // control onto what the client paints.
    constexpr lumenfold::Rectangle place{60, 10, 76, 60};
    ControlCreate(window, &place, CountedString("Words that wrap"), true, 0, 0, 0,
                  controlDefinition::staticText, 0);
    user.events();
    const auto before = desktop::picture().pixels;
    const HWND text = GetWindow(native, GW_CHILD);
    constexpr RECT elsewhere{150, 10, 160, 20};
    // Makes the whole parent due, then the text alone, then a spot away from the text. The client
    // paints its whole content each time, and the letters have to survive it. The first pair fixes
    // the list's type, hence its cast.
    for (const auto& [due, area] : {std::pair{native, static_cast<const RECT*>(nullptr)},
                                    {text, nullptr},
                                    {native, &elsewhere}}) {
      InvalidateRect(due, area, true);
      user.events();
      EXPECT_TRUE(desktop::picture().pixels == before) << style << (due == text) << !area;
    }
    ControlDisposeAll(window);
    DetachPortFromNativeWindow(window);
    DestroyWindow(native);
  }
}

TEST(ClientWindows, ShowControlsThoughTheyClipTheirChildrenOnEveryWayToTheScreen) {
  using namespace platform;
  for (const std::int32_t flags : {0, +startWithoutDirectScreenAccess}) {
    LibraryTerminate();
    ASSERT_EQ(LibraryInitialize(flags), 0);
    const HWND native = makeNativeWindow(WS_CLIPCHILDREN);
    ToolboxWindow* const window = AttachPortToNativeWindow(native, nullptr, attachAsClientWindow);
    // Static, as the function given to the control can capture nothing and needs the rectangle's
    // address.
    static constexpr lumenfold::Rectangle place{10, 10, 40, 60};
    const ControlHandle item =
        ControlCreate(window, &place, nullptr, true, 0, 0, 1, controlDefinition::userItem, 0);
    kCtrlSetUserProc(ControlGetComponent(item), 1,
                     [](ToolboxWindow*, std::int16_t) { PaintRectangle(&place); });
    dispatchMessages();
    const POINT middle = pointIn(window, {25, 35});
    EXPECT_EQ(desktop::picture().at(middle.x, middle.y), 0u) << flags;

    static constexpr lumenfold::Rectangle letters{10, 70, 40, 180};
    // Counts black pixels in a strip of the content 50 wide, from v 10 to 39. That is enough to
    // tell whether letters are there and whether more have been added.
    const auto darkIn = [&](int from) {
      const desktop::Image screen = desktop::picture();
      int count = 0;
      for (int y = 10; y < 40; ++y)
        for (int x = from; x < from + 50; ++x)
          count += screen.at(pointIn(window, {0, 0}).x + x, pointIn(window, {0, 0}).y + y) == 0;
      return count;
    };
    const auto write = [](ToolboxWindow*, std::int16_t) {
      MovePenTo(75, 30);
      DrawTextNative("Words", 0, 5);
    };
    SetCurrentPort(window);
    write(window, 0);
    EXPECT_GT(darkIn(70), 0);
    WindowValidateRect(&letters);
    const ControlHandle text = ControlCreate(window, &letters, CountedString("Words"), true, 0, 0,
                                             0, controlDefinition::staticText, 0);
    dispatchMessages();
    const int shown = darkIn(70);
    EXPECT_GT(shown, 0);
    // The client writes over the place of the static text. The count must not change, as the
    // control's pixels are left out of the client's drawing.
    write(window, 0);
    EXPECT_EQ(darkIn(70), shown) << "the client spares it";
    ControlDispose(text);
    // The item gets its new drawing before it moves to the place of the text, now disposed of.
    // There the same letters have to show again, since it is the control that draws them.
    kCtrlSetUserProc(ControlGetComponent(item), 1, write);
    ControlMoveTo(item, 70, 10);
    dispatchMessages();
    EXPECT_GT(darkIn(70), 0);
    ControlDispose(item);
    DetachPortFromNativeWindow(window);
    DestroyWindow(native);
  }
  LibraryTerminate();
  LibraryInitialize(0);
}

TEST(ClientWindows, AnIdleLoopGetsTheHeartbeatAndItsQuitMessage) {
  using namespace platform;
  const StoppedClock stopped;
  const TestWindow window({40, 40, 200, 300});
  SetClientWindowProcedure(window, recordMessage);
  dispatchMessages();
  // Drops the messages of the window's start, so that the ten ticks are counted from the time
  // taken next.
  received.clear();
  const std::uint32_t start = timeGetTime();
  MSG message;
  while (std::ranges::count(received, tickMessage) < 10 && GetMessageA(&message, nullptr, 0, 0))
    DispatchMessageA(&message);
  // Ten ticks in 540 to 600 milliseconds, so about 57 for one.
  EXPECT_NEAR(timeGetTime() - start, 570, 30);

  // The quit message is taken after posted ones, even if asked for first. Pumping has to deliver
  // the other message and still leave the quitting, with its code 3, to the client's own loop.
  PostQuitMessage(3);
  PostMessageA(window.native(), WM_USER, 0, 0);
  while (PumpOneMessage()) continue;
  EXPECT_EQ(std::ranges::count(received, WM_USER), 1);
  EXPECT_FALSE(GetMessageA(&message, nullptr, 0, 0));
  EXPECT_EQ(message.wParam, 3u);
}

TEST(DialogWindows, HaveTheButtonColourAndGiveTheirControlsTheUsualFont) {
  using namespace platform;
  // Set before the dialog opens and changed after it. The port keeps the first colour, with bytes
  // doubled as in 0x10 to 0x1010, while the screen shows the second.
  desktop::setButtonColors(0x102030, 0);
  const TestWindow dialog({40, 40, 200, 300}, windowFrame::titled, asOwnerlessDialog);
  desktop::setButtonColors(0xC0C0C0, 0);
  EXPECT_EQ(dialog->backgroundColor, (RGBTriple{0x1010, 0x2020, 0x3030}));
  EXPECT_EQ(desktop::picture().at(100, 100), 0xC0C0C0u);
  const WNDCLASSA control{.lpfnWndProc = recordMessage, .lpszClassName = "Control"};
  RegisterClassA(&control);
  SetCurrentPort(dialog);
  SetPortTextFont(1);
  for (const std::int16_t size : {12, 9}) {
    SetPortTextSize(size);
    received.clear();
    CreateWindowExA(0, "Control", "", WS_CHILD, 0, 0, 9, 9, dialog.native(), nullptr, nullptr,
                    nullptr);
    // The control is sent a font if the port's text size is 9 and none if it is 12, so the count
    // must be 1 or 0.
    EXPECT_EQ(std::ranges::count(received, WM_SETFONT), size == 9);
  }
}

// ---- Drawing

TEST(Windows, ArePaintedExactlyWhereTheyShowOnEveryWay) {
  constexpr int width = 240, height = 180;
  // A fixed seed, so that a round that fails can be run again. The helper leaves out its upper
  // bound: from 40 to 120 gives 40 to 119.
  std::mt19937 random(7);
  const auto between = [&](int low, int high) {
    return static_cast<std::int16_t>(low + int(random() % (high - low)));
  };
  for (const auto& [directDraw, dci, depth] :
       {std::tuple(true, true, 32), {false, true, 16}, {false, false, 32}, {false, false, 8}}) {
    // Access and depth are set while the library is stopped, because it settles its way to the
    // screen when it starts. The windows of the last pass are closed by then.
    LibraryTerminate();
    desktop::setDirectAccess(directDraw, dci);
    desktop::setMode({width, height, depth});
    LibraryInitialize(0);
    // A deque builds its windows in place and leaves them there when it grows, so they need not be
    // movable.
    std::deque<TestWindow> windows;
    for (const int frame : {0, 1, 2, 4, 12})
      windows.emplace_back(Rectangle{0, 0, between(40, 120), between(40, 150)}, frame);
    for (int round = 0; round < 12; ++round) {
      MoveWindowTo(windows[random() % windows.size()], between(-30, width - 30),
                   between(-20, height - 20), false);
      BringWindowToFront(windows[random() % windows.size()]);
      ShowHideWindow(windows[random() % windows.size()], random() % 4 != 0);
      const TestWindow& painted = windows[random() % windows.size()];
      std::vector<RECT> covers;
      // Goes from the topmost window down to the painted one and collects the frames of those
      // visible. What lies further down can't cover it.
      for (auto each = platform::GetWindow(painted.native(), platform::GW_HWNDFIRST);
           each != painted.native(); each = platform::GetWindow(each, platform::GW_HWNDNEXT))
        if (platform::IsWindowVisible(each)) platform::GetWindowRect(each, &covers.emplace_back());
      // A hidden window gets an empty area, so painting it must not change a pixel.
      const RECT client = platform::IsWindowVisible(painted.native()) ? painted.client() : RECT{};
      const desktop::Image before = desktop::picture();
      painted.paint(red);
      const desktop::Image after = desktop::picture();
      int wrong = 0;
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
          // A pixel in the content and under no cover must be red, and any other must be as it was
          // before.
          const bool shows = holds(client, x, y) &&
                             std::ranges::none_of(covers, [&](auto& r) { return holds(r, x, y); });
          wrong += after.at(x, y) != (shows ? 0xFF0000 : before.at(x, y));
        }
      ASSERT_EQ(wrong, 0) << "round " << round << ", depth " << depth << ", DCI " << dci;
      // Back to white, as red left standing would hide a painting that fails in a later round.
      painted.paint({0xFFFF, 0xFFFF, 0xFFFF});
    }
  }
  LibraryTerminate();
  desktop::setDirectAccess(true, true);
  desktop::setMode({});
  LibraryInitialize(0);
}

TEST(Windows, TellWhoDrawsWhatHasChanged) {
  const TestWindow window({40, 40, 200, 300});
  const platform::HWND native = window.native();
  // Takes the library's procedure off the window, so that changes don't reach it as messages. It
  // has to notice them when drawing begins.
  platform::SetWindowLongA(native, platform::GWL_WNDPROC, toWord(platform::DefWindowProcA));
  const auto notice = [&] {
    const ErrorCode result = BeginScreenAccess(window);
    EndScreenAccess(window);
    return result;
  };
  EXPECT_EQ(notice(), noError);
  platform::SetWindowPos(native, nullptr, 60, 60, 0, 0, platform::SWP_NOSIZE);
  // A move is reported once. The next access finds nothing new.
  EXPECT_EQ(notice(), windowMovedNotice);
  EXPECT_EQ(notice(), noError);
  const platform::HWND child = platform::CreateWindowExA(
      0, platform::paperClass(), "", platform::WS_CHILD | platform::WS_VISIBLE, 0, 0, 1000, 20,
      native, nullptr, nullptr, nullptr);
  // The child covers the top 20 rows, so the visible region must begin beneath it.
  EXPECT_EQ(notice(), windowUncoveredNotice);
  EXPECT_EQ((*window->visibleRegion)->box.top, 20);
  // The value just has to be something other than null, and the child serves for it. The region
  // must then reach up to 0 again.
  platform::SetPropA(native, "IsDialog", child);  // a dialog draws over its controls
  EXPECT_EQ(notice(), windowUncoveredNotice);
  EXPECT_EQ((*window->visibleRegion)->box.top, 0);
}
