// Menu records, the native menus made of them, and pop-ups. The bar at work:
// application_frame_test.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/menus.h>

#include "support/compiled_resources.h"
#include "support/native_windows.h"
#include "support/test_windows.h"

using namespace lumenfold;
using namespace platform;
using Texts = std::vector<std::string>;

namespace {

// Keeps the menus and the window of one test and clears them away afterwards. Menus reach the
// native bar in a fixed order: make() or keep(), then MenuInsertIntoBar, and buildBar() last,
// since it builds from what is in the bar at that time.
class Menus : public testing::Test {
 protected:
  ~Menus() override {
    for (const MenuHandle each : made_) {
      // The menu leaves the bar first, so that the bar isn't left holding a disposed handle; its
      // id is read while the record still exists.
      MenuRemoveFromBar((*each)->id);
      MenuDispose(each);
    }
    DestroyWindow(window_);
  }

  // Takes over a menu for disposal and returns it, so that calls can be nested. A menu loaded from
  // a resource has to be detached as well.
  MenuHandle keep(MenuHandle menu) { return made_.emplace_back(menu); }
  MenuHandle make(std::int16_t id, std::string_view title, std::string_view items) {
    const MenuHandle menu = keep(MenuCreate(id, CountedString(title)));
    MenuAppendItems(menu, CountedString(items));
    return menu;
  }
  HMENU buildBar() {
    // The window starts with an empty menu bar, which the next call fills. It is null until then,
    // also in the destructor of tests that build no bar.
    window_ = CreateWindowExA(0, paperClass(), "", 0, 0, 0, 300, 100, nullptr, CreateMenu(),
                              nullptr, nullptr);
    return BuildNativeMenuBar(window_);
  }

 private:
  std::vector<MenuHandle> made_;
  HWND window_ = nullptr;
};

Texts textsOf(MenuHandle menu) {
  Texts texts;
  // Items count from 1 here, while the native menu below counts positions from 0.
  for (std::int16_t item = 1; item <= MenuCountItems(menu); ++item) {
    CountedString text;
    MenuGetItemText(menu, item, text);
    texts.emplace_back(text.view());
  }
  return texts;
}

/// A separator is "-"; a checked item begins with "*", a grey one with "(".
Texts textsOf(HMENU menu) {
  Texts texts;
  for (int position = 0; position < GetMenuItemCount(menu); ++position) {
    char text[300];
    // A separator has no text to fetch, so the result uses "-" and never reads the buffer for it.
    MENUITEMINFOA item{.fMask = MIIM_TYPE | MIIM_STATE, .dwTypeData = text, .cch = sizeof text};
    GetMenuItemInfoA(menu, position, true, &item);
    texts.push_back(std::string(item.fState & MF_CHECKED ? "*" : "") +
                    (item.fState & MF_GRAYED ? "(" : "") +
                    (item.fType & MF_SEPARATOR ? "-" : text));
  }
  return texts;
}

}  // namespace

TEST_F(Menus, AreStoredAsDefined) {
  // A semicolon or a return ends an item. "<B" and "<U" add up to style 5, "!" gives the mark, "^"
  // the icon, "/" the key, and "(" disables.
  const MenuHandle menu = make(3, "Ed", "Bold<B<U!\x12^2;(-\rOpen.../O(");
  // The explicit length is needed because the bytes contain zeros. After each text come icon, key,
  // mark and style. In the flags bit 3 is clear for the disabled third item, while the separator
  // keeps its bit.
  const std::string expected(
      "\3\0\0\0\0\0\0\0\0\0\xF7\xFF\xFF\xFF\2Ed"
      "\4Bold\2\0\x12\5"
      "\1-\0\0\0\0"
      "\7Open...\0O\0\0"
      "\0",
      45);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(*menu), GetHandleLength(asHandle(menu))), expected);
  EXPECT_EQ(MenuGetItemCommand(menu, 3, nullptr), 'O');
  // There is no fourth item, and the answer is 0.
  EXPECT_EQ(MenuGetItemMark(menu, 4, nullptr), 0);

  MenuInsertItems(menu, reinterpret_cast<ConstCountedText>("pOne;/X;Two"), 1);
  MenuSetItemText(menu, 1, CountedString("..."));
  MenuSetItemText(menu, 2, CountedString(""));
  MenuDeleteItem(menu, 5);
  // Five items are left by now, so this one finds nothing to delete.
  MenuDeleteItem(menu, 6);
  // An empty text is stored as one blank. A text set later is taken as it is, and the item keeps
  // its style.
  EXPECT_EQ(textsOf(menu), (Texts{"...", " ", " ", "Two", "Open..."}));
  EXPECT_EQ(MenuGetItemStyle(menu, 1, nullptr), 5);

  MenuComputeSize(menu);
  FontInfo font;
  GetPortFontMetrics(&font);
  // The widest item decides the width, with 32 pixels added to it.
  EXPECT_EQ((*menu)->width, MeasureStringWidth(CountedString("Open...")) + 32);
  EXPECT_EQ((*menu)->height, 5 * (font.ascent + font.descent + font.leading));
}

TEST_F(Menus, HaveEnableBitsForThirtyOneItems) {
  const MenuHandle menu = make(3, "Long", "");
  for (int item = 1; item <= 34; ++item)
    MenuAppendItems(menu, CountedString(item > 31 ? "x(" : "x"));
  MenuDisableItem(menu, 32);
  MenuDisableItem(menu, 2);
  // Bit 0 is for the whole menu and bits 1 to 31 are for items, so just bit 2 is clear. Later
  // items can't be greyed, which leaves one "(x" in the native menu.
  EXPECT_EQ(+(*menu)->enableFlags, 0xFFFFFFFBu);
  MenuInsertIntoBar(menu, 0);
  EXPECT_EQ(std::ranges::count(textsOf(GetSubMenu(buildBar(), 0)), "(x"), 1);
}

TEST_F(Menus, BecomeANativeBar) {
  const CompiledResources resources(R"(
      menu 128 "Format" { item "Save" key "S"  separator  item "Sort" mark 18  item "Slant" disabled }
      menu 129 "Other" { item "Alpha" item "Beta" }
      data 'MENA' 129 { 0000 00000001 "XY" }
      data 'MENU' 130 { 0082 0000 0000 00000000 FFFFFFFF 05 41 }
      data 'MBAR' 1 { shorts 9  128 130 129 })");
  MenuInsertIntoBar(make(1, "\x14", "About"), 0);
  MenuInstallBarList(MenuGetBarResource(1));
  // Once detached, these menus no longer belong to the resources, and the fixture can dispose of
  // them like those it made.
  for (const int id : {128, 129}) DetachResourceHandle(asHandle(keep(MenuFindById(id))));
  const MenuHandle edit = make(2, "Fit", "Cut/X;Copy/C;(-;Paste/V;Clear/\b;R&D");
  // Goes between 128 and 129; a 0 adds a menu at the end.
  MenuInsertIntoBar(edit, 2);
  // Item 0 stands for the menu as a whole: its title turns grey and its keys stop working.
  MenuDisableItem(edit, 0);
  // A submenu can be found by its id, but it isn't shown in the bar or counted, and its key Z
  // finds nothing.
  MenuInsertIntoBar(make(9, "Aside", "A/Z"), asSubMenu);
  EXPECT_NE(MenuFindById(9), nullptr);
  EXPECT_EQ(MenuGetResource(130), nullptr);
  // The menus 1, 128, 2 and 129; the bar list goes on without 130, which can't be loaded.
  EXPECT_EQ(static_cast<MenuListRun*>(*GetMenuList())->count, 4);

  const HMENU bar = buildBar();
  // Within one menu no letter is underlined twice: "Format" has F, so "Fit" gets i. A letter that
  // the text lacks is added in parentheses.
  EXPECT_EQ(textsOf(bar), (Texts{"&Format", "(F&it", "Other(&X)", "&Help"}));
  EXPECT_EQ(textsOf(GetSubMenu(bar, 0)), (Texts{"&Save\tCtrl+S", "-", "*S&ort", "(S&lant"}));
  EXPECT_EQ(textsOf(GetSubMenu(bar, 1)), (Texts{"C&ut\tCtrl+X", "&Copy\tCtrl+C", "-",
                                                "&Paste\tCtrl+V", "C&lear\tDel", "&R&&D"}));
  EXPECT_EQ(textsOf(GetSubMenu(bar, 2)), (Texts{"Alpha(&Y)", "&Beta"}));
  EXPECT_EQ(MenuFindByCommandKey('V'), 0);  // the menu is grey
  EXPECT_EQ(MenuFindByCommandKey('Z'), 0);
}

TEST_F(Menus, ShowLettersAndSignsAsTheyWereGiven) {
  const CompiledResources resources(R"(
      menu 128 "Maß & Grössen" { item "Ölen…" key "Ö" item "Hin & Her" item "&" key "&" }
      data 'MENA' 129 { 0000 00000000 "Éâ" }
      menu 129 "CAFÉ" { item "Pâté" })");
  const MenuHandle loaded = keep(MenuGetResource(128)), french = keep(MenuGetResource(129));
  const MenuHandle made = make(3, "\xC4rmel", "\xD6len...;CAF\xC9;A & B;x");
  MenuSetItemText(made, 4, CountedString("C & D"));
  // Loaded texts arrive in one byte per letter, with the ellipsis as three periods, and match
  // those made by call.
  EXPECT_EQ(textsOf(loaded), (Texts{"\xD6len...", "Hin & Her", "&"}));
  EXPECT_EQ(textsOf(made), (Texts{"\xD6len...", "CAF\xC9", "A & B", "C & D"}));

  for (const MenuHandle each : {loaded, french, made}) {
    DetachResourceHandle(asHandle(each));
    MenuInsertIntoBar(each, 0);
  }
  const HMENU bar = buildBar();
  // A real ampersand is doubled for the native menu, so that it isn't taken for the mark of an
  // underlined letter.
  EXPECT_EQ(textsOf(bar), (Texts{"&Ma\xDF && Gr\xF6ssen", "CAF&\xC9", "&\xC4rmel"}));
  EXPECT_EQ(textsOf(GetSubMenu(bar, 0)),
            (Texts{"&\xD6len...\tCtrl+\xD6", "&Hin && Her", "&&\tCtrl+&"}));
  EXPECT_EQ(textsOf(GetSubMenu(bar, 1)), (Texts{"P&\xE2t\xE9"}));
  EXPECT_EQ(MenuFindByCommandKey(0xD6), menuChoice(128, 1));
}

TEST_F(Menus, AreChosenFromByTheKeysOfEnabledItems) {
  const MenuHandle view = make(1, "View", "Larger/=;Smaller/-;Largest/+;Sort/S;Search/S");
  MenuInsertIntoBar(view, 0);
  buildBar();
  // Codes of keys, not characters. The equals key answers to an item with "=" and also to one with
  // "+".
  constexpr std::uint16_t equalsKey = 0xBB, minusKey = 0xBD;
  EXPECT_EQ(MenuFindByCommandKey(equalsKey), menuChoice(1, 1));
  EXPECT_EQ(MenuFindByCommandKey('='), menuChoice(1, 1));
  EXPECT_EQ(MenuFindByCommandKey(minusKey), menuChoice(1, 2));
  // Two items share S and the first enabled one wins: item 4, then 5 once 4 is disabled, then
  // none.
  EXPECT_EQ(MenuFindByCommandKey('S'), menuChoice(1, 4));
  MenuDisableItem(view, 1);
  MenuDisableItem(view, 4);
  EXPECT_EQ(MenuFindByCommandKey(equalsKey), menuChoice(1, 3));
  EXPECT_EQ(MenuFindByCommandKey('S'), menuChoice(1, 5));
  MenuDisableItem(view, 5);
  EXPECT_EQ(MenuFindByCommandKey('S'), 0);
  MenuDisableItem(view, 0);
  EXPECT_EQ(MenuFindByCommandKey(minusKey), 0);
}

TEST_F(Menus, ListTheFontsAndNothingElse) {
  const MenuHandle menu = make(3, "Font", "");
  // A type other than fonts adds no items.
  MenuAddResourceNames(menu, "snd "_4cc);
  EXPECT_EQ(MenuCountItems(menu), 0);
  MenuAddResourceNames(menu, "FONT"_4cc);
  const Texts names = textsOf(menu);
  for (const char* name : {"Liberation Mono", "System", "MS Sans Serif"})
    EXPECT_EQ(std::ranges::count(names, name), 1) << name;
}

TEST_F(Menus, PopUpAndAnswerTheItemChosen) {
  DesktopUser user;
  const TestWindow window({50, 50, 300, 400});
  // Takes waiting events away, so that the check for mouse clicks at the end sees only those of
  // this test.
  user.events();
  window.paint({0xFFFF, 0, 0});
  const MenuHandle menu = make(-7, "", "One;Two;Three(;-;Five");
  // The user's steps are queued first and then carried out while the call waits for a choice.
  const auto choose = [&] {
    return user.during([&] { return MenuPopUpSelect(menu, 100, 100, 2); });
  };
  const POINT one{130, 112}, two{130, 132}, three{130, 152};
  // Taken before the first pop-up, to show that closing it restores what it covered.
  const desktop::Image before = desktop::picture();

  user.then([] { EXPECT_EQ(desktop::picture().at(101, 101), 0xFFFFFFu); }).click(one);
  EXPECT_EQ(choose(), menuChoice(-7, 1));
  EXPECT_TRUE(desktop::picture().pixels == before.pixels);
  // Item 2 is the one named in the call, and a click on it answers 0.
  user.click(two);
  EXPECT_EQ(choose(), 0);
  // A click on the disabled item leaves the menu open. From there three steps up lead to Two, to
  // One and round to Five.
  user.click(three).key(VK_UP).key(VK_UP).key(VK_UP).key(VK_RETURN);
  EXPECT_EQ(choose(), menuChoice(-7, 5));
  user.moveTo(one).key(VK_ESCAPE);
  EXPECT_EQ(choose(), 0);
  user.click({300, 250});
  EXPECT_EQ(choose(), 0);
  // The click that closed the menu outside it must not reach the window below as well.
  EXPECT_TRUE(user.events(eventMask::mouseDown).empty());
  EXPECT_EQ(MenuPopUpSelect(nullptr, 0, 0, 0), parameterError);
}
