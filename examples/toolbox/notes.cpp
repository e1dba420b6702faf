// A small application in the toolbox's style: windows with styled text, a menu bar and an event
// loop. With a display it is yours to work; without one, a scripted user writes two notes.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/scripted_user.h>

#include <cstdio>
#include <string>

#include "support/showing.h"

using namespace lumenfold;

namespace {

// The menus of notes.txt.
constexpr std::int16_t menuBar = 128, fileMenu = 128, editMenu = 129, styleMenu = 130;
// Unnumbered names count on from the one before, so closeItem is 2; the gap at 3 has to stay for
// quitItem to match the menu.
enum FileItem { newItem = 1, closeItem, quitItem = 4 };
enum EditItem { cutItem = 1, copyItem, pasteItem, selectAllItem = 5 };
// restyle tells the kinds apart by these ranges: up to 3 is a face, up to 6 a size, and from 8 on
// a colour. Items 8 to 10 pick colors 0 to 2.
enum StyleItem { boldItem = 1, underlineItem = 3, largerItem = 5, smallerItem, firstColorItem = 8 };
constexpr RGBTriple colors[] = {{0, 0, 0}, {0x1F1F, 0x4F4F, 0xA0A0}, {0xC0C0, 0x2828, 0x5050}};

bool quitting = false;

// ---- Notes: a window, and its text as the window's reference

TextEditHandle textOf(ToolboxWindow* window) {
  // openNote stores the handle here. The event code takes null to mean that the window isn't a
  // note.
  return fromWord<TextEditHandle>(GetWindowReference(window));
}

Rectangle pageOf(const ToolboxWindow* window) {
  // The order is top, left, bottom, right: a port of {0, 0, 200, 380} gives a page of {10, 12,
  // 196, 368}.
  const Rectangle& all = window->portRect;
  return {10, 12, static_cast<std::int16_t>(all.bottom - 4),
          static_cast<std::int16_t>(all.right - 12)};
}

void fitTextTo(ToolboxWindow* window) {
  const TextEditHandle text = textOf(window);
  (*text)->destination = (*text)->view = pageOf(window);
  // Line breaks follow from the destination's width, so they are worked out again once it has
  // changed.
  TextEditRecalculate(text);
  SetCurrentPort(window);
  // New line breaks can move any of the text, so the whole window is drawn again, not just the
  // strip that resizing uncovers.
  WindowInvalidateRect(&window->portRect);
}

/// On the system's message, and so also while a person drags a window. What the program has
/// invalidated itself comes as an update event.
void paint(ToolboxWindow* window) {
  SetCurrentPort(window);
  WindowBeginUpdate(window);
  // Has to come before the text is drawn, or it would wipe it out.
  EraseRectangle(&window->portRect);
  TextEditUpdate(&window->portRect, textOf(window));
  WindowEndUpdate(window);
}

/// The menus say what the selection is like.
void adjustMenus(TextEditHandle text) {
  // A mere caret has start equal to end, which leaves nothing to cut or copy.
  const bool selected = (*text)->selectionStart < (*text)->selectionEnd;
  for (const std::int16_t item : {cutItem, copyItem})
    selected ? MenuEnableItem(MenuFindById(editMenu), item)
             : MenuDisableItem(MenuFindById(editMenu), item);
  // Goes in as the attributes to ask about and comes back as those that the whole selection
  // shares. A face or colour that varies leaves its items unchecked.
  std::int16_t same = styleAll;
  TextStyle style{};
  TextEditContinuousStyle(&same, &style, text);
  const MenuHandle menu = MenuFindById(styleMenu);
  // Item 1 tests bit 0 of the face and item 3 tests bit 2, the same mapping that restyle uses to
  // set them.
  for (std::int16_t item = boldItem; item <= underlineItem; ++item)
    MenuCheckItem(menu, item, same & styleFace && style.face >> (item - boldItem) & 1);
  for (std::int16_t item = firstColorItem; const RGBTriple& color : colors)
    MenuCheckItem(menu, item++, same & styleColor && style.color == color);
}

/// Key events name keys; the characters that they make only come as messages. Control-M and
/// control-H make those of return and backspace.
platform::LRESULT noteProcedure(platform::HWND native, std::uint32_t message,
                                platform::WPARAM wParam, platform::LPARAM lParam) {
  ToolboxWindow* window = WindowFromNativeWindow(native);
  // GetKeyState is negative while the key is down, so return and backspace count as text only with
  // Control up. Other control characters are dropped here, since pressKey treats those chords as
  // commands.
  const bool isText = wParam >= ' ' || ((wParam == editReturn || wParam == editBackspace) &&
                                        platform::GetKeyState(platform::VK_CONTROL) >= 0);
  if (message == platform::WM_CHAR && isText)
    TextEditKey(static_cast<std::int16_t>(wParam), textOf(window));
  if (message == platform::WM_SIZE) fitTextTo(window);
  if (message == platform::WM_PAINT) paint(window);
  // Doing this as the menus open means that no other code has to follow changes of the selection.
  if (message == platform::WM_ENTERMENULOOP) adjustMenus(textOf(window));
  return platform::DefWindowProcA(native, message, wParam, lParam);
}

void openNote() {
  static int count = 0;
  // The top goes 30, 70, 110, 150 and then 30 again. It uses the count before the title raises it,
  // so note 1 is at 30.
  const Rectangle place{static_cast<std::int16_t>(30 + count % 4 * 40), 200, 0, 0};
  const CountedString title("M\xFCller & S\xF6hne, note " + std::to_string(++count));
  // Stays hidden until the end of the function, when its size, text and procedure are all in
  // place.
  ToolboxWindow* window =
      CreateNativeWindow(nullptr, &place, title, false,
                         windowFrame::withMenuBar + windowFrame::zoomable, inFront, true, 0);
  SizeWindowRecord(window, 380, 200, false);
  SetCurrentPort(window);
  constexpr std::int16_t applicationFont = 1;
  // Font and size are set before the text is made, because a new text starts with the style of the
  // current port.
  SetPortTextFont(applicationFont);
  SetPortTextSize(12);
  constexpr RGBTriple paleBlue{0xC8C8, 0xDEDE, 0xF6F6};
  SetHighlightColor(&paleBlue);
  const Rectangle page = pageOf(window);
  SetWindowReference(window, toWord(TextEditStyledNew(&page, &page)));
  TextEditSetAutoView(true, textOf(window));
  TextEditFeatureFlag(textOnlyHighlightFeature, setFeature, textOf(window));
  // Only now, with the text in the window's reference: noteProcedure reaches through that handle
  // on a size message, such as the resizing above may cause.
  SetClientWindowProcedure(window, noteProcedure);
  ShowWindowRecord(window);
}

void closeNote(ToolboxWindow* window) {
  // Fetched first, since the reference can't be read once the window is gone.
  const TextEditHandle text = textOf(window);
  // The window goes before its text, so that no later message finds a text already disposed of.
  DestroyNativeWindow(window);
  DestroyHandle(TextEditGetTextHandle(text));
  TextEditDispose(text);
}

// ---- Commands

void edit(TextEditHandle text, int item) {
  if (item == cutItem) TextEditCut(text);
  if (item == copyItem) TextEditCopy(text);
  if (item == pasteItem) TextEditStyledPaste(text);
  if (item == selectAllItem) TextEditSetSelection(0, (*text)->length, text);
}

void restyle(TextEditHandle text, int item) {
  std::int16_t same = styleAll;
  TextStyle style{.size = 12};
  TextEditContinuousStyle(&same, &style, text);
  if (item <= underlineItem) {
    // Bold, item 1, gives 1, and underline, item 3, gives 4.
    style.face = static_cast<std::uint8_t>(1 << (item - boldItem));
    TextEditSetStyle(styleFace | styleToggleFace, &style, true, text);
  } else if (item <= smallerItem) {
    // Steps of 6 points, kept within 6 to 72: 12 grows to 18, 10 shrinks to 6 rather than 4, and
    // 72 stays.
    style.size =
        static_cast<std::int16_t>(std::clamp(style.size + (item == largerItem ? 6 : -6), 6, 72));
    TextEditSetStyle(styleSize, &style, true, text);
  } else {
    style.color = colors[item - firstColorItem];
    TextEditSetStyle(styleColor, &style, true, text);
  }
}

void obey(MenuChoice choice) {
  ToolboxWindow* front = GetFrontWindow();
  if (choice == menuChoice(fileMenu, newItem)) openNote();
  // Only sets the flag; the loop in main ends once the current event has been dealt with.
  if (choice == menuChoice(fileMenu, quitItem)) quitting = true;
  // New and Quit work with no window open; the commands below need one.
  if (!front) return;
  // This frees the text, but the two lines below don't touch it, as the choice belongs to the File
  // menu.
  if (choice == menuChoice(fileMenu, closeItem)) closeNote(front);
  if (menuIdOf(choice) == editMenu) edit(textOf(front), menuItemOf(choice));
  if (menuIdOf(choice) == styleMenu) restyle(textOf(front), menuItemOf(choice));
}

// ---- Events

void click(const ToolboxEvent& event) {
  ToolboxWindow* window = nullptr;
  const std::int16_t part = FindWindowAtPoint(event.where, &window);
  // Comes before the test for a note, because choosing from a menu needs no window under the
  // mouse.
  if (part == inMenuBar) return obey(MenuSelectAtPoint(event.where));
  if (!textOf(window)) return;
  if (part == inCloseBox) return closeNote(window);
  PointVH local = event.where;
  // The conversion to local coordinates goes by the current port, so the port is set first.
  SetCurrentPort(window);
  GlobalToLocalPoint(&local);
  TextEditClick(local, event.modifiers & eventModifier::shift, textOf(window));
}

void pressKey(const ToolboxEvent& event) {
  const auto key = static_cast<std::uint16_t>(event.message);
  const TextEditHandle text = textOf(GetFrontWindow());
  if (event.modifiers & eventModifier::control) return obey(MenuFindByCommandKey(key));
  // Only the arrow range is passed on. Characters reach the text through noteProcedure, and would
  // be typed twice if they were taken here too.
  if (text && key >= editLeft && key <= editDown) TextEditKey(static_cast<std::int16_t>(key), text);
}

void handleNextEvent() {
  ToolboxEvent event;
  // The wait is short so that TextEditIdle below gets its turn even when nothing happens.
  EventWaitNext(eventMask::all, &event, 6, nullptr);
  if (event.what == mouseDownEvent) click(event);
  if (event.what == keyDownEvent || event.what == autoKeyEvent) pressKey(event);
  if (event.what == updateEvent && textOf(event.window())) paint(event.window());
  if (event.what == activateEvent && textOf(event.window()))
    event.modifiers& eventModifier::activating ? TextEditActivate(textOf(event.window()))
                                               : TextEditDeactivate(textOf(event.window()));
  // The front window is asked for again, since the event may have closed the one that was there.
  if (const TextEditHandle text = textOf(GetFrontWindow())) TextEditIdle(text);
}

// ---- The user who stands in for you

/// Only mouse and keys. Closing the last window chooses "Quit".
bool writeTwoNotes() {
  using namespace platform;
  const StoppedClock noWaiting;
  ScriptedUser user;
  const auto style = [&user](char letter) -> ScriptedUser& {
    // Alt and T open the menu, and the letter alone then picks the item.
    return user.key('T', {VK_MENU}).key(letter);
  };
  const auto makeHeading = [&] {
    for (const char letter : {'B', 'L', 'E'}) style(letter);
  };

  user.type("Shooting list\nThe harbour at first light, from the ");
  user.key('I', {VK_CONTROL}).type("old pier").key('I', {VK_CONTROL});
  user.type(".\nGulls over the market, in slow motion.\nAsk about the ");
  style('R').type("red lantern");
  style('A').type(
      ".\nOver the caf\xE9: the steam & the cups, as the waiter sees them, and whoever ");
  user.type("reads the paper. Bring the long lens.");
  // Must match the end of what was just typed: each of its 21 characters takes one Shift-Left, and
  // the selected sentence is then cut and pasted elsewhere.
  const std::string_view last = " Bring the long lens.";
  for (std::size_t i = 0; i < last.size(); ++i) user.key(VK_LEFT, {VK_SHIFT});
  user.key('X', {VK_CONTROL}).click({400, 136}).key('V', {VK_CONTROL});
  user.drag({61, 104}, {250, 104});
  makeHeading();

  // The first drag moves the new note, the second pulls its lower right corner in by 20 and 40.
  // Both rely on where openNote places the second window.
  user.key('N', {VK_CONTROL}).drag({300, 82}, {332, 212}).drag({617, 443}, {597, 403});
  user.type("Sound\nRopes, bells and ").key('U', {VK_CONTROL}).type("footsteps on wet wood");
  user.key('U', {VK_CONTROL}).type(".").doubleClick({260, 260});
  makeHeading();

  user.moveTo({520, 350}).then([] { examples::savePicture("notes"); });
  user.click({328, 233}).moveTo({380, 275}).then([] { examples::savePicture("notes_menu"); });
  // Escape closes the menu left open for the picture. One note then goes by its close box and the
  // other by Control-W, which tries both ways to closeNote.
  user.key(VK_ESCAPE).click({587, 212}).key('W', {VK_CONTROL});
  // The same handler as in main's loop, so the script goes through the code that a person would
  // use.
  user.runUntilDone(handleNextEvent);
  return quitting;
}

}  // namespace

int main() {
  // The script's mouse positions are meant for a desktop of this size.
  platform::desktop::setMode({640, 480});
  const ApplicationFrameRecord frame;
  if (LibraryInitialize(startWithoutSound) < 0 || !CreateApplicationFrame(&frame)) return 1;
  MenuInstallBarList(MenuGetBarResource(menuBar));
  SetQuitMenuItem(fileMenu, quitItem);
  // The script types into this note at once, so it has to be open before either kind of user
  // starts.
  openNote();
  if (platform::desktop::hasDisplay()) {
    while (!quitting) handleNextEvent();
  } else if (!writeTwoNotes()) {
    std::fputs("Closing the last note didn't end the application.\n", stderr);
    return 1;
  }
  DestroyApplicationFrame();
  LibraryTerminate();
}
