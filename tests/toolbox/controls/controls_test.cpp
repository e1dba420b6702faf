/*
 * Drives controls through toolbox calls and through a simulated user's mouse and keys, then judges
 * them by their fields, by the events and messages that reach their window, and by the pixels on
 * the desktop. Steps given to the user are followed by a call that lets them take effect, such as
 * finish or events, before results are read. Callbacks that can capture nothing leave their traces
 * in statics: the fixture's list of calls, emptied for each test, or a static of the test itself.
 * The pop-up tests at the end add a menu resource and the places to click.
 */
#include <gtest/gtest.h>
#include <lumenfold/dialogs.h>
#include <lumenfold/errors.h>
#include <lumenfold/lists.h>
#include <lumenfold/menus.h>
#include <lumenfold/text_edit.h>

#include <functional>

#include "support/compiled_resources.h"
#include "support/control_sheet.h"
#include "support/native_windows.h"

using namespace lumenfold;
using namespace lumenfold::platform;
namespace ids = controlDefinition;

namespace {

// Rectangles are given as top, left, bottom, right. The second is the first with 20 pixels more on
// each side, so that a frame, a focus mark or a title that spills over the control's own place is
// seen as well.
constexpr Rectangle place{40, 30, 70, 150}, surroundings{20, 10, 90, 170};

class Controls : public testing::Test {
 protected:
  Controls() { calls.clear(); }

  // Static because the toolbox takes plain functions as callbacks, and a lambda without captures
  // can still reach it. It outlives a single test, which is why the constructor has to empty it.
  static inline std::vector<int> calls;
  ControlSheet sheet;
  DesktopUser user;
};

std::string textOfControl(ControlHandle control) {
  CountedString text;
  kCtrlGetText(ControlGetComponent(control), text);
  return std::string(text.view());
}

/// A client's definition, of a text.
std::int32_t selectText(std::int16_t, ControlHandle control, std::int16_t message, Word parameter) {
  const Rectangle all = (*control)->rectangle;
  // Claims the whole rectangle as the control's body, so that a press anywhere in it counts as one
  // on the control.
  if (message == controlMessage::bodyRegion)
    SetRegionToRect(fromWord<ScanRegion**>(parameter), &all);
  // The text lives just as long as this message: it is made over the control's rectangle, given
  // the click and disposed of before the definition returns.
  if (message == controlMessage::drag) {
    const TextEditHandle text = TextEditNew(&all, &all);
    TextEditClick({}, false, text);
    TextEditDispose(text);
  }
  return 0;
}

}  // namespace

TEST_F(Controls, DefinitionsChooseTheirKind) {
  // An id is a definition's number times 16 plus a variation. So 1616 is 101 * 16, a pop-up menu,
  // while 1600 is 100 * 16 and 1647 is 102 * 16 + 15, both taken for a client's definition. A kind
  // of 0 stands for an id that yields no control, as 3, 32 and the negative one do.
  const std::pair<int, FourCharacterCode> cases[] = {{8, "butn"_4cc},
                                                     {9, "chec"_4cc},
                                                     {2, "radi"_4cc},
                                                     {3, 0},
                                                     {15, 0},
                                                     {31, "scro"_4cc},
                                                     {96, "larw"_4cc},
                                                     {160, "gbox"_4cc},
                                                     {256, "stx "_4cc},
                                                     {272, "edit"_4cc},
                                                     {288, "icon"_4cc},
                                                     {304, "user"_4cc},
                                                     {320, "pict"_4cc},
                                                     {1008, "popu"_4cc},
                                                     {1616, "popu"_4cc},
                                                     {1600, "cdef"_4cc},
                                                     {1647, "cdef"_4cc},
                                                     {32, 0},
                                                     {-8, 0}};
  for (const auto& [id, kind] : cases) {
    const ControlHandle control = sheet.add(id, place);
    ASSERT_EQ(control ? (*control)->kindSubtype : 0, kind) << id;
    if (!control) continue;
    const HWND native = nativeWindowOfControl(control);
    EXPECT_EQ(ControlFindByNativeWindow(native), control);
    ControlDispose(control);
    // The native window has to go with its control: the sheet has no child left before the next id
    // is tried.
    EXPECT_EQ(GetWindow(sheet.native(), GW_CHILD), nullptr) << id;
  }
  // The right edge, 9, lies before the left one, 10, and such a rectangle yields no control. The
  // empty list afterwards also shows that the controls disposed of above were unlinked from the
  // window.
  EXPECT_EQ(sheet.add(ids::checkBox, {0, 10, 10, 9}), nullptr);
  EXPECT_EQ(sheet->firstControl, nullptr);
}

TEST_F(Controls, KeepTheirFieldsAndOrder) {
  // The numbers after the title are value, minimum and maximum. Creation takes the value as it is
  // given, so 500 stands although the maximum is 100.
  const ControlHandle first = sheet.add(ids::scrollBar, place, "Bar", 500, 0, 100);
  const ControlHandle button = sheet.add(ids::pushButton, {40, 30, 60, 150});
  const ControlHandle field = sheet.add(ids::editText, {100, 30, 116, 150});
  // Low buttons and fields are made higher around their place: 20 pixels become 25, from 38 to 63,
  // and the field's 16 become 20, from 98 to 118.
  EXPECT_EQ((*button)->rectangle, (Rectangle{38, 30, 63, 150}));
  EXPECT_EQ((*field)->rectangle, (Rectangle{98, 30, 118, 150}));
  EXPECT_EQ(ControlGetValue(first), 500);
  // Setting a value does limit it, so 500 becomes 100. Lowering the maximum to 50 afterwards
  // leaves the value alone, which is why 100 and not 50 is expected.
  ControlSetValue(first, 500);
  ControlSetMaximum(first, 50);
  EXPECT_EQ(ControlGetValue(first), 100);
  // A move to 0, 0 leaves the control where it was.
  ControlMoveTo(first, 0, 0);
  EXPECT_EQ((*first)->rectangle, place);

  ControlHandle found = nullptr;
  // Scroll bar and button overlap at this point. The one made first is found, even while hidden,
  // and the button has its turn once the bar is disposed of.
  ControlHide(first);
  EXPECT_EQ(ControlFindAtPoint({50, 50}, sheet, &found), buttonPart);
  EXPECT_EQ(found, first);
  ControlDispose(first);
  ControlFindAtPoint({50, 50}, sheet, &found);
  EXPECT_EQ(found, button);
  // The right edge is not part of a control: at 150 across, the point is just outside the button,
  // which ends there.
  EXPECT_EQ(ControlFindAtPoint({50, 150}, sheet, &found), 0);

  const InstanceReference component = ControlGetComponent(button);
  EXPECT_EQ(kCtrlSetClickFilter(component, nullptr), badSelectorResult);
  EXPECT_EQ(kCtrlSetWindow(component, nullptr), badSelectorResult);
  EXPECT_EQ(CanDoRequest(component, kCtrlSetWindow.selector), 1);
  EXPECT_EQ(kCtrlTest(component, button, {}), buttonPart);
}

TEST_F(Controls, ShowHideAndMoveWithTheirPixels) {
  const CompiledResources resources(
      "data 'PICT' 1 { shorts 0 5 5 25 45  0x1101 bytes 1 shorts 10 5 5 25 45 "
      "bytes 0x31 shorts 5 5 25 45 bytes 255 }");
  for (const int id : {ids::pushButton, ids::checkBox, ids::radioButton, ids::groupBox,
                       ids::scrollBar, ids::littleArrows, ids::staticText, ids::editText, ids::icon,
                       ids::picture, ids::levelSlider}) {
    const ControlHandle control = sheet.add(id, place, "Title", 1, 0, 1);
    const std::vector<std::uint32_t> before = sheet.pixels(surroundings);
    EXPECT_FALSE(sheet.isBlank(surroundings)) << id;
    if (id == ids::checkBox) {
      EXPECT_TRUE(sheet.isBlank({40, 100, 70, 150}));
    }
    // The move goes 200 across and 100 down, from 30, 40 to 230, 140. The rectangle compared next
    // is the surroundings shifted by as much, so the old place must be blank and the new one must
    // match pixel for pixel, whatever spills over the edges included.
    ControlMoveTo(control, 230, 140);
    EXPECT_TRUE(sheet.isBlank(surroundings)) << id;
    EXPECT_TRUE(sheet.pixels({120, 210, 190, 370}) == before) << id;
    ControlHide(control);
    EXPECT_TRUE(sheet.isBlank({120, 210, 190, 370})) << id;
    ControlDispose(control);
    InvalidateRect(sheet.native(), nullptr, true);  // the next one is made before the erasing
  }
}

TEST_F(Controls, ChangedAndDrawnAgainShowNothingOfBefore) {
  const ControlHandle group = sheet.add(ids::groupBox, place, "A long title");
  const ControlHandle icon = sheet.add(ids::icon, {100, 30, 132, 62}, "", 0, 0, 1);
  const std::vector<std::uint32_t> withIcon = sheet.pixels({100, 30, 132, 62});
  // The long title must leave no trace. These pixels are compared with those of a group that had
  // the short title from the start. The icon is drawn a second time over itself and must not
  // change by it, as half-covered edge pixels would if they were laid on twice.
  ControlSetTitle(group, CountedString("A"));
  ControlDraw(icon);
  const std::vector<std::uint32_t> after = sheet.pixels(surroundings);
  EXPECT_TRUE(sheet.pixels({100, 30, 132, 62}) == withIcon);
  ControlDispose(group);
  // Has the window erased and its messages handled before the second group is made, so that the
  // comparison does not inherit pixels from the first.
  InvalidateRect(sheet.native(), nullptr, true);
  dispatchMessages();
  sheet.add(ids::groupBox, place, "A");
  EXPECT_TRUE(sheet.pixels(surroundings) == after);
}

/// Each & adds as many pixels as the one before.
TEST_F(Controls, ShowEachAmpersandOnce) {
  // This menu is shared by all the ways below. The pop-up finds it by its number, 5, handed over
  // as the control's minimum, so it must stay in the bar until the loop is done.
  const MenuHandle menu = MenuCreate(5, CountedString());
  MenuAppendItems(menu, CountedString("x"));
  MenuInsertIntoBar(menu, asSubMenu);
  ListHandle list = nullptr;
  // Each entry brings the text to the sheet by another road. Title at creation and title set later
  // are tried separately, since either could treat the ampersand in its own manner.
  std::vector<std::function<void(const std::string&)>> ways{
      [&](const std::string& text) {
        DialogSetItemText(sheet.add(ids::staticText, place), CountedString(text));
      },
      [&](const std::string& text) {
        MenuSetItemText(menu, 1, CountedString(text));
        sheet.add(ids::popUpMenu, place, "", 0, 5);
      },
      [&](const std::string& text) {
        const Rectangle oneCell{0, 0, 1, 1};
        // Kept in the variable outside because a list is no control: ControlDisposeAll would not
        // take it away, so the loop has to dispose of it.
        list = ListCreate(&place, &oneCell, {}, textCells, sheet, true, false, false, false);
        ListSetCellData(text.data(), static_cast<std::int16_t>(text.size()), {}, list);
      }};
  for (const int id : {ids::pushButton, ids::checkBox, ids::radioButton, ids::groupBox,
                       ids::staticText, ids::editText})
    ways.emplace_back([=, this](const std::string& text) { sheet.add(id, place, text); });
  for (const int id : {ids::pushButton, ids::checkBox, ids::groupBox})
    ways.emplace_back([=, this](const std::string& text) {
      ControlSetTitle(sheet.add(id, place), CountedString(text));
    });
  // Here the text is the pop-up's own title rather than a menu item. The value chooses the side it
  // stands on, and the minimum of 0 refers to no menu.
  ways.emplace_back([=, this](const std::string& text) {
    sheet.add(ids::popUpMenu, place, text, popUpTitle::leftAlignedLeft, 0, 60);
  });

  for (std::size_t way = 0; way < ways.size(); ++way) {
    // The picture of the blank text is the ground against which the other three are measured. Were
    // an ampersand taken as the mark of a shortcut, as Windows does by default, the single one
    // would vanish and the double one would show once.
    std::vector<std::uint32_t> pictures[4];
    for (int i = 0; const std::string text : {" ", "ab", "a&b", "a&&b"}) {
      ways[way](text);
      pictures[i++] = sheet.pixels(surroundings);
      // The exchange leaves null behind, so that the ways that make no list do not dispose of the
      // last one again.
      ListDispose(std::exchange(list, nullptr));
      ControlDisposeAll(sheet);
      InvalidateRect(sheet.native(), nullptr, true);
      dispatchMessages();
    }
    // Counts the pixels in which a picture differs from the blank one. If ab had 40 of them and
    // a&b had 55, then a&&b would need 70: the second ampersand must add the same 15 as the first.
    const auto ink = [&pictures](int i) {
      int count = 0;
      for (std::size_t at = 0; at < pictures[0].size(); ++at)
        count += pictures[i][at] != pictures[0][at];
      return count;
    };
    EXPECT_GT(ink(2), ink(1)) << way;
    EXPECT_EQ(ink(3) - ink(2), ink(2) - ink(1)) << way;
  }
  MenuRemoveFromBar(5);
  MenuDispose(menu);
}

TEST_F(Controls, StandOnTheirWindowsGround) {
  const TestWindow document({60, 520, 160, 700});
  // The same controls are tried in a plain window and in a dialog, whose grounds have different
  // system colours, so a control that paints a fixed ground fails in one of them.
  const std::pair<ToolboxWindow*, SystemColor> grounds[] = {{document, COLOR_WINDOW},
                                                            {sheet, COLOR_BTNFACE}};
  for (const auto& [window, ground] : grounds)
    for (const int id :
         {ids::checkBox, ids::radioButton, ids::groupBox, ids::staticText, ids::popUpMenu}) {
      const ControlHandle control =
          ControlCreate(window, &place, CountedString("."), true, 0, 0, 20, id, 0);
      dispatchMessages();
      // Six pixels below the top and eight from the left there is ground and no ink, since the
      // title is a mere full stop, which sits low on its line.
      const POINT aboveTheText = pointIn(window, {place.top + 6, place.left + 8});
      EXPECT_EQ(desktop::picture().at(aboveTheText.x, aboveTheText.y), sheet.shown(ground)) << id;
      ControlDispose(control);
      InvalidateRect(GetNativeWindowHandle(window), nullptr, true);
    }
}

TEST_F(Controls, LeaveTheInsideOfGroupsAndUserItemsToTheClient) {
  const TestWindow document({60, 520, 200, 700});
  // Takes across before down, while a point of the toolbox holds them the other way round.
  const auto shown = [&](int h, int v) {
    const POINT place = pointIn(document, {std::int16_t(v), std::int16_t(h)});
    return desktop::picture().at(place.x, place.y);
  };
  constexpr Rectangle itemPlace{90, 30, 110, 150};
  ControlCreate(document, &place, CountedString("Group"), true, 0, 0, 1, ids::groupBox, 0);
  ControlCreate(document, &itemPlace, nullptr, true, 0, 0, 1, ids::userItem, 0);
  dispatchMessages();
  // Two pixels that belong to the group itself, one on its left frame line and one beside its
  // label. They are noted before the client paints and must outlast both colours.
  const std::uint32_t edge = shown(30, 60), underLabel = shown(40, 41);
  for (const RGBTriple& color : {RGBTriple{0xFFFF, 0, 0}, RGBTriple{0, 0, 0xFFFF}}) {
    document.paint(color);
    const std::uint32_t painted = color.red ? 0xFF0000 : 0xFF;
    // The first three points lie inside the group. The last two are the first and the last pixel
    // of the user item, which reaches from 30, 90 up to but not including 150, 110. Painting
    // twice, in red and in blue, rules out a match with a colour that was there before.
    for (const auto& [h, v] : {std::pair{32, 60}, {140, 50}, {100, 67}, {30, 90}, {149, 109}})
      EXPECT_EQ(shown(h, v), painted) << h << ", " << v;
    EXPECT_EQ(shown(30, 60), edge);
    EXPECT_EQ(shown(40, 41), underLabel);
  }
  ControlDisposeAll(document);
}

TEST_F(Controls, ShowWholeAfterAnUpdateOfTheirWindow) {
  const CompiledResources resources(
      "data 'PICT' 1 { shorts 0 0 0 30 120  0x1101 bytes 1 shorts 10 0 0 30 120 "
      "bytes 0x31 shorts 0 0 30 120 bytes 255 }");
  const TestWindow document({60, 520, 200, 700});
  // Static so that the user item's drawing function, which captures nothing, can paint this place.
  static constexpr Rectangle itemPlace{90, 30, 110, 150}, corner{40, 30, 50, 40};
  const ControlHandle item =
      ControlCreate(document, &itemPlace, nullptr, true, 0, 0, 1, ids::userItem, 0);
  kCtrlSetUserProc(ControlGetComponent(item), 1,
                   [](ToolboxWindow*, std::int16_t) { PaintRectangle(&itemPlace); });
  dispatchMessages();
  SetCurrentPort(document);
  // Once the whole window is stale and once a corner of 10 by 10 pixels, the top left of the
  // picture's place. The small one is the harder case: the picture is made and drawn during an
  // update that covers a fraction of it, and still has to be whole afterwards.
  for (const Rectangle& stale : {document->portRect, corner}) {
    WindowInvalidateRect(&stale);
    WindowBeginUpdate(document);
    EraseRectangle(&document->portRect);
    const ControlHandle picture =
        ControlCreate(document, &place, nullptr, true, 0, 0, 1, ids::picture, 0);
    ControlDraw(picture);
    WindowEndUpdate(document);
    dispatchMessages();
    // Two opposite corners of the picture and two of the user item, each a pixel from or right at
    // the edge. Black at all four means that neither was cut off.
    for (const PointVH point : {PointVH{41, 31}, {69, 149}, {91, 31}, {109, 149}}) {
      const POINT at = pointIn(document, point);
      EXPECT_EQ(desktop::picture().at(at.x, at.y), 0u) << point.v << ", " << point.h;
    }
    ControlDispose(picture);
  }
  ControlDisposeAll(document);
}

TEST_F(Controls, LeaveTheKeysThatTheyHaveNoUseForToTheirWindow) {
  const TestWindow document({60, 520, 300, 750});
  static std::string typed;
  for (ToolboxWindow* const window :
       {static_cast<ToolboxWindow*>(document), static_cast<ToolboxWindow*>(sheet)}) {
    SCOPED_TRACE(window == document ? "window" : "dialog");
    // The window's own procedure notes the characters that arrive as its text, which tells them
    // apart from key events that the event loop hands to the client.
    SetClientWindowProcedure(window,
                             [](HWND native, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
                               if (message == WM_CHAR) typed += static_cast<char>(wParam);
                               return DefWindowProcA(native, message, wParam, lParam);
                             });
    // Fetches what is pending first, so that events of an earlier round are not counted. Eight
    // keys follow the click: a, b, space, W with Control, left, Return, Escape and Tab. The result
    // holds those that the clicked control left over, as virtual keys, hence the capital letters.
    const auto keysAfterClickAt = [&](PointVH point) {
      typed.clear();
      user.events();
      user.click(pointIn(window, point)).type("ab ").key('W', {VK_CONTROL}).key(VK_LEFT);
      user.key(VK_RETURN).key(VK_ESCAPE).key(VK_TAB);
      std::vector<Word> keys;
      for (const ToolboxEvent& event : user.events(eventMask::keyDown))
        keys.push_back(event.message);
      return keys;
    };
    const auto add = [window](int id, const Rectangle& place) {
      return ControlCreate(window, &place, nullptr, true, 0, 0, 9, static_cast<std::int16_t>(id),
                           0);
    };
    const ControlHandle field = add(ids::editText, {30, 20, 50, 120});
    add(ids::pushButton, {60, 20, 85, 120});
    constexpr Rectangle view{100, 20, 160, 120}, bounds{0, 0, 3, 1};
    const ListHandle list =
        ListCreate(&view, &bounds, {}, textCells, window, true, false, false, true);
    const Word tab = keyWord::tab, left = keyWord::left;
    // The field keeps letters, space and arrow as its own editing.
    EXPECT_EQ(keysAfterClickAt({40, 60}), (std::vector<Word>{'W', VK_RETURN, VK_ESCAPE, tab}));
    EXPECT_EQ(textOfControl(field), "ab ");
    EXPECT_EQ(typed, "") << "keys are no text of the window's";
    // A button has a use for the space bar alone, so the other seven keys come through.
    EXPECT_EQ(keysAfterClickAt({70, 60}),
              (std::vector<Word>{'A', 'B', 'W', left, VK_RETURN, VK_ESCAPE, tab}));
    EXPECT_EQ(typed.substr(0, 2), "ab");
    // The list keeps the arrow, which moves its selection, and lets the space go.
    EXPECT_EQ(keysAfterClickAt({110, 60}),
              (std::vector<Word>{'A', 'B', ' ', 'W', VK_RETURN, VK_ESCAPE, tab}));
    // In a plain window a click beside the controls takes the keys from the field that had them:
    // all eight arrive, and the field's text stays as it was. The first click makes sure that the
    // field has the focus to lose.
    if (window == document) {
      user.click(pointIn(window, {40, 60}));
      EXPECT_EQ(keysAfterClickAt({190, 60}).size(), 8u);
      EXPECT_EQ(textOfControl(field), "ab ");
    }
    ListDispose(list);
    ControlDisposeAll(window);
  }
}

TEST_F(Controls, LeaveWhatIsTypedBehindAClickToTheWindowsOwnText) {
  const TestWindow document({60, 520, 300, 750});
  static std::string typed;
  SetClientWindowProcedure(document,
                           [](HWND native, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
                             if (message == WM_CHAR) typed += static_cast<char>(wParam);
                             return DefWindowProcA(native, message, wParam, lParam);
                           });
  for (const int id : {ids::pushButton, ids::checkBox, ids::radioButton, ids::popUpMenu}) {
    SCOPED_TRACE(id);
    const ControlHandle control =
        ControlCreate(document, &place, nullptr, true, 0, 0, 9, static_cast<std::int16_t>(id), 0);
    user.events();
    typed.clear();
    user.click(pointIn(document, {55, 40}));
    // The click has dropped the list down, and it must be closed again before the typing, which it
    // would otherwise receive.
    if (id == ids::popUpMenu) user.key(VK_ESCAPE);
    user.type("two words").key(VK_LEFT);
    // Nine characters, the space among them, and the arrow make ten. Even the space bar, which
    // could press a button, goes to the window after a mere click.
    EXPECT_EQ(user.events(eventMask::keyDown).size(), 10u);
    EXPECT_EQ(typed, "two words");
    EXPECT_TRUE(document->highlighted);

    // With the focus given by request the control does keep its key: the arrow down for the
    // pop-up, the space bar for the others.
    kCtrlFocus(ControlGetComponent(control));
    user.key(id == ids::popUpMenu ? VK_DOWN : VK_SPACE);
    EXPECT_TRUE(user.events(eventMask::keyDown).empty()) << "it has the focus by request";
    ControlDispose(control);
  }

  // The focus is given first and the pop-up disabled afterwards, so it is the disabling that makes
  // it let go of the letters.
  const ControlHandle popUp = sheet.add(ids::popUpMenu, place);
  kCtrlFocus(ControlGetComponent(popUp));
  ControlSetHilite(popUp, inactiveHilite);
  user.type("ab");
  EXPECT_EQ(user.events(eventMask::keyDown).size(), 2u) << "a disabled one keeps none";
}

TEST_F(Controls, AClientsOwnControlAndItsOwnLoopGetTheKeysThatTheyAskFor) {
  const TestWindow document({60, 520, 300, 750});
  static std::string got;
  // Answers WM_GETDLGCODE with a wish for characters and arrows, by which a native window tells
  // that it handles these itself. What it receives is written down, an arrow to the left as a
  // less-than sign.
  const WNDPROC procedure = [](HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_CHAR) got += static_cast<char>(wParam);
    if (message == WM_KEYDOWN && wParam == VK_LEFT) got += '<';
    return message == WM_GETDLGCODE ? DLGC_WANTARROWS | DLGC_WANTCHARS
                                    : DefWindowProcA(window, message, wParam, lParam);
  };
  const HWND own = CreateWindowExA(0, paperClass(), "", WS_CHILD | WS_VISIBLE, 20, 20, 50, 50,
                                   document.native(), nullptr, nullptr, nullptr);
  SetWindowLongA(own, GWL_WNDPROC, toWord(procedure));
  user.events();
  SetFocus(own);
  // The letter and the arrow go to the window that asked for them. The Control combination and
  // Return were not asked for and become the two events expected below.
  user.type("a").key(VK_LEFT).key('S', {VK_CONTROL}).key(VK_RETURN);
  const auto keys = user.events(eventMask::keyDown);
  ASSERT_EQ(keys.size(), 2u);
  EXPECT_EQ(std::pair(keys[0].message, keys[1].message), std::pair(Word{'S'}, Word{VK_RETURN}));
  EXPECT_EQ(got, "a<");

  SetFocus(CreateWindowExA(0, "BUTTON", "", WS_CHILD | WS_VISIBLE, 80, 20, 50, 20,
                           document.native(), nullptr, nullptr, nullptr));
  desktop::pressKey('S');
  MSG message;
  // The message is fetched straight from Windows, as a client's own loop would do, and the key
  // press must still be there to be taken.
  EXPECT_TRUE(PeekMessageA(&message, nullptr, WM_KEYDOWN, WM_KEYDOWN, PM_REMOVE));
}

TEST_F(Controls, APictureThatEndsWithinItsFrameShowsNothing) {
  // The data stop after three of the frame's four numbers. The control is made all the same and
  // draws nothing.
  const CompiledResources resources("data 'PICT' 1 { shorts 0 5 5 25 }");
  ASSERT_NE(sheet.add(ids::picture, place, "", 0, 0, 1), nullptr);
  EXPECT_TRUE(sheet.isBlank(surroundings));
}

TEST_F(Controls, AButtonGrowsToBothSidesForItsTitle) {
  const ControlHandle button = sheet.add(ids::pushButton, {40, 200, 70, 220}, "A very long title");
  RECT frame{};
  GetWindowRect(nativeWindowOfControl(button), &frame);
  EXPECT_GT(frame.right - frame.left, 60);
  // The place is 20 pixels wide with its middle at 210. The button needs more than 60 for its
  // title, and has to spread to the left as much as to the right, give or take a pixel for odd
  // widths.
  EXPECT_NEAR((frame.left + frame.right) / 2, sheet.at(210, 40).x, 1);
  EXPECT_EQ(frame.top, sheet.at(210, 40).y);
}

TEST_F(Controls, BoxesAndBarsOnlyTellTheirWindow) {
  const ControlHandle box = sheet.add(ids::checkBox, place, "Loop");
  const ControlHandle bar = sheet.add(ids::scrollBar, {100, 30, 116, 230}, "", 5, 0, 10);
  // The first click meets the box itself, the second the arrow at the right end of the bar, five
  // pixels before its edge. One message comes from the box and two from the bar.
  user.click(sheet.at(36, 55)).click(sheet.at(225, 108));
  user.finish();
  ASSERT_EQ(sheet.heard.size(), 3u);
  EXPECT_EQ(sheet.heard[0].lParam, toWord(nativeWindowOfControl(box)));
  EXPECT_EQ(sheet.heard[1].wParam, SB_LINEDOWN);
  // Neither click changes anything by itself: the bar stays at 5 and the box unchecked until the
  // client sets a value.
  EXPECT_EQ(ControlGetValue(bar), 5);
  EXPECT_EQ(SendMessageA(nativeWindowOfControl(box), BM_GETCHECK, 0, 0), 0);
  ControlSetValue(box, 1);
  EXPECT_EQ(SendMessageA(nativeWindowOfControl(box), BM_GETCHECK, 0, 0), 1);

  // Both highlight values, 254 and the inactive one, disable a control, so the count stays at 3.
  ControlSetHilite(box, 254);
  ControlSetHilite(bar, inactiveHilite);
  user.click(sheet.at(36, 55)).click(sheet.at(225, 108));
  user.finish();
  EXPECT_EQ(sheet.heard.size(), 3u);
}

TEST_F(Controls, LittleArrowsStepWithAnAction) {
  const ControlHandle arrows = sheet.add(ids::littleArrows, {40, 30, 64, 46}, "", -2, -5, 0);
  ControlSetAction(arrows, [](ControlHandle control, std::int16_t part) {
    EXPECT_EQ(part, littleArrowsPart);
    calls.push_back(ControlGetValue(control));
  });
  // The clicks below aim at the new place, so the arrows must have taken their halves along: from
  // 40 to 64 down, 45 is in the upper one and 60 in the lower.
  ControlMoveTo(arrows, 130, 40);
  const POINT up = sheet.at(138, 45), down = sheet.at(138, 60);
  user.click(up).click(up).click(up).click(down);
  user.finish();
  // From -2 the first click up gives -1 and the second 0, the maximum. The third cannot go further
  // but still calls the action, with 0, and the click down leads back to -1. The action runs after
  // the step, as it sees the new value.
  EXPECT_EQ(calls, (std::vector{-1, 0, 0, -1}));
}

/// The alert takes the release of the button, and whatever else the user does before it has gone.
TEST_F(Controls, LetGoOfTheMouseWhenTheClientRaisesAnAlert) {
  const CompiledResources resources(R"(alert 1 { bounds 300 300 400 500 }
                                       items 1 { button 60 100 84 180 "OK" })");
  // Static since the action, a plain function, has to call it, while what it does changes with
  // each round of the loop.
  static std::function<void()> onAction;
  const auto raiseAlert = [] { EXPECT_EQ(AlertRunNoIcon(1, nullptr), 1); };
  const ControlHandle arrows = sheet.add(ids::littleArrows, {40, 30, 64, 46}, "", 0, 0, 9);
  const ControlHandle button = sheet.add(ids::pushButton, {100, 30, 120, 100}, "Next");
  ControlSetAction(arrows, [](ControlHandle control, std::int16_t) {
    calls.push_back(ControlGetValue(control));
    onAction();
  });
  for (const int alertAt : {1, 3}) {  // at the press, and while it repeats
    ControlSetValue(arrows, 0);
    calls.clear(), sheet.heard.clear();
    // Raises the alert at one particular call, the first or the third, and not at those before it.
    onAction = [=] {
      if (std::ssize(calls) == alertAt) raiseAlert();
    };
    user.press(sheet.at(38, 45)).waitUntil([=] { return std::ssize(calls) == alertAt; });
    // Return answers the alert. The click on the other button comes after a pause, when the alert
    // has gone, and shows whether the mouse is free again.
    user.release().key(VK_RETURN).wait(1000).click(pointIn(sheet, {110, 50}));
    user.finish();
    // The value counts the steps, from 0 by one each. If the arrows still took the button for held
    // after the alert, it would go beyond the call that raised it.
    EXPECT_EQ(ControlGetValue(arrows), alertAt);
    EXPECT_EQ(std::ranges::count(sheet.heard, toWord(nativeWindowOfControl(button)), &MSG::lParam),
              1);
  }
}

TEST_F(Controls, LetTimersRunAndTheirTextsShowWhileASliderIsHeld) {
  constexpr Rectangle line{100, 30, 116, 150};
  static ControlHandle text;
  sheet.add(ids::levelSlider, place, "", 0, 0, 100);
  text = sheet.add(ids::staticText, line);
  dispatchMessages();
  // The timer is set while the slider is already held, so its messages have to be handled within
  // the slider's own tracking for the calls to be made at all.
  user.press(sheet.at(90, 46)).then([this] {
    SetTimer(sheet.native(), 1, 50, [](HWND, std::uint32_t, std::uintptr_t, std::uint32_t) {
      // Changes the text on the first call alone, and leaves the rest of the second for it to be
      // drawn.
      if (calls.empty()) ControlSetTitle(text, CountedString("Playing"));
      calls.push_back(0);
    });
  });
  user.wait(1000).then([&] {
    // A second at 50 milliseconds a call makes about 20, and the range of 19 to 23 leaves room for
    // uneven timing.
    EXPECT_NEAR(std::ssize(calls), 21, 2);
    // Black pixels in the line mean that the new text was drawn while the button was still down,
    // and not after the release.
    EXPECT_GT(std::ranges::count(sheet.pixelsNow(line), 0u), 0);
  });
  user.release();
  user.finish();
}

TEST_F(Controls, OfTheClientStayInFrontOfWhatTimersDrawWhileTheyAreHeld) {
  constexpr std::int16_t family = 200;
  ControlRegisterDefinition(family, selectText);
  const TestWindow window({60, 520, 200, 800});
  ControlCreate(window, &place, nullptr, true, 0, 0, 1, family << 4, 0);
  dispatchMessages();
  const auto isBlack = [&](PointVH point) {
    const POINT at = pointIn(window, point);
    return desktop::picture().at(at.x, at.y) == 0;
  };
  // The timer paints black over the control and its surroundings again and again while the
  // definition tracks the press. At 35 down the point is above the control and must be black. At
  // 60 it is inside and must not be, so the control is drawn in front of the paint.
  user.press(pointIn(window, {50, 90})).then([&] {
    SetTimer(window.native(), 1, 50, [](HWND native, std::uint32_t, std::uintptr_t, std::uint32_t) {
      SetCurrentPort(WindowFromNativeWindow(native));
      PaintRectangle(&surroundings);
    });
  });
  user.wait(300).then([&] {
    EXPECT_TRUE(isBlack({35, 90}));
    EXPECT_FALSE(isBlack({60, 90}));
  });
  user.release();
  user.finish();
}

TEST_F(Controls, EditTextOffersItsInputToTheFilter) {
  const ControlHandle field = sheet.add(ids::editText, {40, 30, 60, 200}, "old");
  const InstanceReference component = ControlGetComponent(field);
  kCtrlSetClickFilter(component, [](ControlHandle, ToolboxEvent* event) {
    calls.push_back(event->what);
    // Shows both ways in which a filter can drop a key: turning the event into a null event, as
    // for y, or returning false, as for x and for the character 0xE4.
    if (event->message == 'y') event->what = nullEvent;
    return event->message != 'x' && event->message != 0xE4;
  });
  user.click(sheet.at(150, 50)).type("exyr\xE4!").key(VK_BACK);
  user.finish();
  // The click sets the caret behind old. Of the characters typed, e and r pass, and the
  // exclamation mark is taken back by the last key, which leaves older.
  EXPECT_EQ(textOfControl(field), "older");
  EXPECT_EQ(calls, (std::vector{1, 3, 3, 3, 3, 3, 3}));
  // Selects the characters from 1 up to 3, the ld of older, and typing v replaces them: over.
  kCtrlSelectText(component, 1, 3);
  user.type("v");
  user.finish();
  EXPECT_EQ(textOfControl(field), "over");
  // Setting the text leaves the caret at its end, so that the next letter makes new out of ne.
  kCtrlSetText(component, CountedString("ne"));
  user.type("w");
  user.finish();
  EXPECT_EQ(textOfControl(field), "new");

  SetFocus(nullptr);
  calls.clear();
  kCtrlSetClickFilter(component, [](ControlHandle, ToolboxEvent* event) {
    calls.push_back(event->what);
    return false;
  });
  // Both presses of the double click are offered, and as the filter refuses them, the field must
  // not take the focus either.
  user.doubleClick(sheet.at(150, 50));
  user.finish();
  EXPECT_EQ(calls, (std::vector{1, 1}));
  EXPECT_EQ(GetFocus(), nullptr);
}

TEST_F(Controls, StaticTextKeepsToItsSideAndBottom) {
  // The maximum chooses the side here: with 1 the two letters stand in the last 20 pixels, with 0,
  // as further down, text starts at the left.
  const ControlHandle right = sheet.add(ids::staticText, place, "Hi", 0, 0, 1);
  EXPECT_TRUE(sheet.isBlank({40, 30, 70, 130}));
  EXPECT_FALSE(sheet.isBlank({40, 130, 70, 150}));
  kCtrlSetText(ControlGetComponent(right), CountedString(""));
  EXPECT_TRUE(sheet.isBlank(place));
  const ControlHandle lines =
      sheet.add(ids::staticText, {150, 30, 166, 80}, "Several words that wrap", 0, 0, 0);
  // The place has room for one line, and the text wraps into more. The last line keeps to the
  // place, and the others stand above it, outside the control's rectangle, with nothing below.
  EXPECT_FALSE(sheet.isBlank({120, 30, 150, 80}));
  EXPECT_TRUE(sheet.isBlank({166, 30, 200, 80}));
  // A shorter text has to clean up the lines above its place, and hiding must do the same for them
  // at the end.
  kCtrlSetText(ControlGetComponent(lines), CountedString("One"));
  EXPECT_TRUE(sheet.isBlank({110, 20, 150, 90}));
  EXPECT_FALSE(sheet.isBlank({150, 30, 166, 80}));
  kCtrlSetText(ControlGetComponent(lines), CountedString("Three words again"));
  EXPECT_FALSE(sheet.isBlank({110, 20, 150, 90}));
  ControlHide(lines);
  EXPECT_TRUE(sheet.isBlank({110, 20, 180, 90}));
}

TEST_F(Controls, StaticTextThatSticksOutLiesOnWhatTheClientDraws) {
  constexpr Rectangle textPlace{60, 30, 76, 80}, above{32, 28, 60, 84};
  // Four kinds of client: one that paints its ground in the update and one that does not, each
  // with and without the style that keeps a parent's drawing off its children.
  for (const auto& [erasesItself, clipsChildren] :
       {std::pair{true, false}, {true, true}, {false, false}, {false, true}}) {
    SCOPED_TRACE(testing::Message() << erasesItself << clipsChildren);
    const TestWindow document({60, 520, 200, 700});
    const std::intptr_t style = GetWindowLongA(document.native(), GWL_STYLE);
    if (clipsChildren) SetWindowLongA(document.native(), GWL_STYLE, style | WS_CLIPCHILDREN);
    const ControlHandle text = ControlCreate(document, &textPlace, CountedString("Words that wrap"),
                                             true, 0, 0, 0, ids::staticText, 0);
    const auto shown = [&](std::uint32_t color) {
      const desktop::Image screen = desktop::picture();
      int count = 0;
      for (std::int16_t v = above.top; v < above.bottom; ++v)
        for (std::int16_t h = above.left; h < above.right; ++h)
          count += screen.at(pointIn(document, {v, h}).x, pointIn(document, {v, h}).y) == color;
      return count;
    };
    // Answers updates for 200 turns and tells how many came. Text outside its control's place lies
    // on the client's drawing, so setting it within an update could ask for another update and so
    // on without end. A small count shows that this settles.
    const auto updates = [&](auto textOf) {
      int count = 0;
      for (int turn = 0; turn < 200; ++turn) {
        ToolboxEvent event;
        if (!EventGetNext(eventMask::update, &event) || event.window() != document) continue;
        WindowBeginUpdate(document);
        if (!erasesItself) kCtrlSetText(ControlGetComponent(text), textOf(count));
        // This client covers the lines above the place with blue first and sets the text after it,
        // so the text has to be drawn again even when its words are the same.
        if (erasesItself) document.paint({0, 0, 0xFFFF});
        if (erasesItself) kCtrlSetText(ControlGetComponent(text), textOf(count));
        WindowEndUpdate(document);
        ++count;
      }
      return count;
    };
    const std::uint32_t ground = erasesItself ? 0xFF : 0xFFFFFF;
    const auto sameText = [](int) { return CountedString("Words that wrap"); };
    EXPECT_LE(updates(sameText), 3);
    const int letters = shown(0);
    EXPECT_GT(letters, 0);
    // The strip is 56 by 28 pixels, 1568 in all, and each must be either ground or letter. A patch
    // of another colour behind the lines would break the sum.
    EXPECT_EQ(shown(ground) + letters, (above.right - above.left) * (above.bottom - above.top));
    WindowInvalidateRect(&textPlace);
    // Now the words differ at each update, from It is now 0 onwards, and the updates must still
    // come to an end. Going back to the first text then has to give the same number of black
    // pixels, or older letters were left standing.
    EXPECT_LE(updates([](int time) { return CountedString("It is now " + std::to_string(time)); }),
              3);
    WindowInvalidateRect(&textPlace);
    EXPECT_LE(updates(sameText), 3);
    EXPECT_EQ(shown(0), letters) << "others were left behind";
    kCtrlSetText(ControlGetComponent(text), CountedString("One"));
    EXPECT_LE(updates([](int) { return CountedString("One"); }), 3);
    // One word fits into the place, so the strip above it holds no letters any more.
    EXPECT_EQ(shown(0), 0);
    ControlDispose(text);
  }
}

TEST_F(Controls, StaticTextThatSticksOutStaysWhenTheClientsDrawingScrolls) {
  const TestWindow document({60, 520, 200, 700});
  constexpr Rectangle textPlace{60, 30, 76, 80};
  ControlCreate(document, &textPlace, CountedString("Lines in lines"), true, 0, 0, 0,
                ids::staticText, 0);
  // Lets the client answer its updates by painting everything blue, then takes the whole desktop,
  // so that a text out of place shows wherever it ends up.
  const auto shown = [&] {
    user.wait(1000);  // earlier windows' events come first
    user.handleEvents([&](const ToolboxEvent& event) {
      if (event.what != updateEvent || event.window() != document) return;
      WindowBeginUpdate(document);
      document.paint({0, 0, 0xFFFF});
      WindowEndUpdate(document);
    });
    return desktop::picture().pixels;
  };
  const auto before = shown();
  SetCurrentPort(document);
  // Scrolls once upwards and once down. The lines outside the control's place move along with the
  // client's pixels, and after the update they must be back where they were, without a second
  // copy.
  for (const std::int16_t dv : {-30, 10}) {
    ScrollRectangle(&document->portRect, 5, dv, nullptr);
    EXPECT_TRUE(shown() == before) << dv;
  }
  ScanRegion** const uncovered = NewEmptyRegion();
  ScrollRectangle(&document->portRect, 0, 10, uncovered);
  PaintRegion(uncovered);
  // The client has filled the uncovered part at once and declares the window valid, so no update
  // will come to put the text right. It has to be in its place without one.
  WindowValidateRect(&document->portRect);
  dispatchMessages();
  EXPECT_TRUE(desktop::picture().pixels == before) << "drawn at once, without an update";
  DisposeRegionHandle(uncovered);
  ControlDisposeAll(document);
}

TEST_F(Controls, UserItemsDrawAndMayBeDisposedOfByTheirFilter) {
  const ControlHandle item = sheet.add(ids::userItem, place);
  // Handles the first painting before the function is set, so that the one call expected below
  // comes from the update asked for here.
  dispatchMessages();
  kCtrlSetUserProc(ControlGetComponent(item), 7, [](ToolboxWindow*, std::int16_t number) {
    calls.push_back(number);
    PaintRectangle(&place);
  });
  ControlUpdateInRegion(sheet, sheet->visibleRegion);
  EXPECT_EQ(calls, std::vector{7});
  EXPECT_EQ(sheet.pixel(50, 50), 0u);
  user.click(sheet.at(50, 50));
  user.finish();
  EXPECT_EQ(sheet.heard.size(), 1u);

  // The filter disposes of the very control whose click is being handled. Whatever called it must
  // not use the control afterwards, even though the filter returns true: no further message is
  // heard and the place is blank.
  kCtrlSetClickFilter(ControlGetComponent(item), [](ControlHandle control, ToolboxEvent*) {
    ControlDispose(control);
    return true;
  });
  user.click(sheet.at(50, 50));
  user.finish();
  EXPECT_EQ(sheet.heard.size(), 1u);
  EXPECT_TRUE(sheet.isBlank(place));
}

TEST_F(Controls, AClientsDefinitionGetsItsMessages) {
  // Without a function, family 200 yields no control. The id 3200 is 200 * 16, and 3205 below is
  // the same family with variation 5.
  ControlRegisterDefinition(200, nullptr);
  EXPECT_EQ(sheet.add(3200, place), nullptr);
  ControlRegisterDefinition(
      200, [](std::int16_t variation, ControlHandle, std::int16_t message, Word parameter) {
        // The body is the left half, from 30 to 90 across. Of the two clicks below, the one at 50
        // falls into it and the one at 120 does not.
        constexpr Rectangle leftHalf{40, 30, 70, 90};
        EXPECT_EQ(variation, 5);
        calls.push_back(message);
        if (message == controlMessage::bodyRegion)
          SetRegionToRect(fromWord<ScanRegion**>(parameter), &leftHalf);
        return 0;
      });
  const ControlHandle control = sheet.add(3205, place);
  // Taking the definition away stops new controls, but the one already made goes on sending its
  // messages to the function it was made with.
  ControlRegisterDefinition(200, nullptr);
  EXPECT_EQ(sheet.add(3205, place), nullptr);
  user.click(sheet.at(50, 50)).click(sheet.at(120, 50));
  user.finish();
  ControlSetValue(control, 1);
  ControlHide(control);
  ControlSetValue(control, 0);
  ControlDispose(control);
  // Pins the order as well as the number of messages, so that an extra one, for instance for the
  // value set while the control is hidden, fails the test.
  EXPECT_EQ(calls, (std::vector{3, 0, 10, 11, 7, 10, 11, 0, 4}));
  EXPECT_EQ(sheet.heard.size(), 2u);
}

// ---- Pop-up menus

class PopUps : public Controls {
 protected:
  // The minimum, 9, is the number of the menu in the resources below.
  ControlHandle addList() const {
    return sheet.add(ids::popUpMenu, {40, 30, 60, 230}, "Size:", 0, 9, 50);
  }
  /// Of the list that has dropped down.
  POINT item(int number) const { return sheet.at(120, 54 + 16 * number); }
  const POINT field = sheet.at(120, 50);

  // Six items with the separator as the third. The first, second and fifth can be picked.
  const CompiledResources resources{R"(
    menu 9 "Size" {
      item "Small" item "Medium" bold separator item "Huge" disabled item "Large" item "None" disabled
    })"};
};

TEST_F(PopUps, PickOnlyWhatCanBePicked) {
  const ControlHandle popUp = addList();
  EXPECT_EQ(ControlGetMaximum(popUp), 6);
  // A click on the separator or on the disabled fourth item leaves the value at 2. The native list
  // counts from 0, so its selection is one less than the value.
  for (const auto& [picked, value] : {std::pair{2, 2}, {3, 2}, {4, 2}, {5, 5}}) {
    user.click(field).click(item(picked));
    user.finish();
    EXPECT_EQ(ControlGetValue(popUp), value);
    EXPECT_EQ(SendMessageA(nativeWindowOfControl(popUp), CB_GETCURSEL, 0, 0), value - 1);
  }
  EXPECT_EQ(sheet.heard.back().lParam, toWord(nativeWindowOfControl(popUp)));
  // With the list closed, the arrows skip what cannot be picked. From 5, down finds just the
  // disabled sixth and stays, and up passes 4 and 3 to reach 2. End aims at the disabled last item
  // and changes nothing.
  for (const auto& [key, value] : {std::pair{VK_DOWN, 5}, {VK_UP, 2}, {VK_END, 2}, {VK_DOWN, 5}}) {
    user.key(key);
    user.finish();
    EXPECT_EQ(ControlGetValue(popUp), value) << key;
    EXPECT_EQ(SendMessageA(nativeWindowOfControl(popUp), CB_GETCURSEL, 0, 0), value - 1);
  }
  // The space bar drops the list down first. Return then takes the item reached, while Escape
  // gives back the value from before, so the second row stays at 2.
  for (const auto& [key, ending, value] :
       {std::tuple{VK_UP, VK_RETURN, 2}, {VK_DOWN, VK_ESCAPE, 2}, {VK_DOWN, VK_RETURN, 5}}) {
    user.key(VK_SPACE).key(key).key(ending);
    user.finish();
    EXPECT_EQ(ControlGetValue(popUp), value) << key;
    EXPECT_EQ(SendMessageA(nativeWindowOfControl(popUp), CB_GETCURSEL, 0, 0), value - 1);
  }
}

TEST_F(PopUps, FollowTheirMenuAndLeaveTheClientsAlone) {
  // The client has a menu with the same number in the bar. The pop-up must neither take it for its
  // own nor dispose of it, which the search by number at the end confirms.
  const MenuHandle clients = MenuCreate(9, CountedString("Mine"));
  MenuInsertIntoBar(clients, asSubMenu);
  const ControlHandle popUp = addList();
  const std::vector<std::uint32_t> small = sheet.pixels({39, 30, 61, 230});
  // The control's data begin with the handle of its menu. An item appended there, the seventh, can
  // be picked without telling the control about it.
  MenuAppendItems(*static_cast<MenuHandle*>(*(*popUp)->data), CountedString("More"));
  user.click(field).click(item(7));
  user.finish();
  EXPECT_EQ(ControlGetValue(popUp), 7);
  char text[8];
  EXPECT_EQ(SendMessageA(nativeWindowOfControl(popUp), CB_GETLBTEXT, 6, toWord(&text)), 5);
  EXPECT_STREQ(text, "More");
  // Takes the focus away from the pop-up, as its mark would otherwise make the pixels differ from
  // those taken before the click.
  SetFocus(sheet.native());
  EXPECT_FALSE(sheet.pixels({39, 30, 61, 230}) == small);
  ControlSetValue(popUp, 1);
  EXPECT_TRUE(sheet.pixels({39, 30, 61, 230}) == small);
  ControlHide(popUp);
  EXPECT_TRUE(sheet.isBlank({30, 20, 70, 240}));
  ControlDispose(popUp);
  EXPECT_EQ(MenuFindById(9), clients);
  MenuRemoveFromBar(9);
  MenuDispose(clients);
}

TEST_F(PopUps, ANarrowOneIsAButtonWithAMenu) {
  const ControlHandle popUp = sheet.add(ids::popUpMenu, {40, 30, 60, 50}, "", 0, 9, 0);
  EXPECT_EQ(sheet.pixel(40, 50), 0u);  // the triangle
  // At 20 pixels wide there is no room for an item's text. The first click opens the menu, and the
  // second, well outside the button, picks the second item from it.
  user.click(sheet.at(40, 50)).click(sheet.at(80, 73));
  user.finish();
  EXPECT_EQ(ControlGetValue(popUp), 2);
  ASSERT_EQ(sheet.heard.size(), 1u);
  EXPECT_EQ(sheet.heard[0].lParam, toWord(nativeWindowOfControl(popUp)));
}
