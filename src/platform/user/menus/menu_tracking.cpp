// The loop that runs while a menu is open.

#include <algorithm>

#include "platform/system/locale.h"
#include "platform/user/menus/menu_state.h"
#include "platform/user/messages/queues.h"
#include "platform/user/windows/frames.h"

namespace lumenfold::platform {
namespace {

// ---- The windows of pop-ups. One that is wider than the screen is scrolled by moving it.

constexpr int scrollStrip = 14;  // at an edge of the screen behind which there is more

enum class Side { none, left, right };

/// Where a pop-up's strip is at a place across the screen.
Side stripAt(const RECT& popUp, int x) {
  const int width = GetSystemMetrics(SM_CXSCREEN);
  // A strip exists only while part of the pop-up is beyond that edge. On a screen 640 wide, the
  // right one covers 626 to 639.
  if (popUp.left < 0 && x < scrollStrip) return Side::left;
  return popUp.right > width && x >= width - scrollStrip ? Side::right : Side::none;
}

void drawStrips(HDC context, const RECT& popUp) {
  const int right = GetSystemMetrics(SM_CXSCREEN) - scrollStrip;
  for (const auto& [side, x, glyph] :
       {std::tuple(Side::left, 0, look::Glyph::left), {Side::right, right, look::Glyph::right}}) {
    if (stripAt(popUp, x) != side) continue;
    // Strips stay at the screen's edges while the pop-up moves, so they are converted to its own
    // coordinates: with its left at -160, the left strip is drawn at 160.
    const RECT strip{x - popUp.left, 1, x - popUp.left + scrollStrip, heightOf(popUp) - 1};
    look::fill(context, strip, COLOR_3DLIGHT);
    look::drawGlyph(context, strip, glyph, COLOR_MENUTEXT);
  }
}

LRESULT popUpProcedure(HWND window, std::uint32_t message, WPARAM wParam, LPARAM lParam) {
  if (message != WM_PAINT) return DefWindowProcA(window, message, wParam, lParam);
  PAINTSTRUCT paint;
  BeginPaint(window, &paint);
  withWindow(window, [&](WindowObject& w) {
    // The menu may have been destroyed while its window is still open; its items are then left
    // out.
    if (const auto* menu = find<MenuObject>(reinterpret_cast<HMENU>(w.words[GWL_USERDATA])))
      drawPopUp(paint.hdc, *menu);
    drawStrips(paint.hdc, w.frame);
  });
  EndPaint(window, &paint);
  return 0;
}

constexpr const char* popUpClassName = "PopUpMenu";
const PredefinedClass popUpClass({.style = CS_SAVEBITS,
                                  .lpfnWndProc = popUpProcedure,
                                  .lpszClassName = popUpClassName});

/// At the corner, or as near to it as the screen allows.
HWND showPopUp(HMENU menu, POINT corner) {
  SIZE size{};
  {
    // The lock is held for the layout only, because creating and showing the window below runs
    // window procedures.
    const auto lock = lockGdi();
    auto* object = find<MenuObject>(menu);
    if (!object || object->items.empty()) return nullptr;
    layOutPopUp(*object);
    size = object->size;
  }
  // A menu 158 wide asked for at 600 on a screen of 640 opens at 482. One wider than the screen
  // begins at 0, and its strips lead to the rest.
  const int x = std::max(0, std::min(corner.x, GetSystemMetrics(SM_CXSCREEN) - size.cx));
  const int y = std::max(0, std::min(corner.y, GetSystemMetrics(SM_CYSCREEN) - size.cy));
  const HWND window = CreateWindowExA(WS_EX_TOPMOST, popUpClassName, "", WS_POPUP, x, y, size.cx,
                                      size.cy, nullptr, nullptr, nullptr, nullptr);
  // Set while the window is still hidden, so the first paint already finds the menu.
  SetWindowLongA(window, GWL_USERDATA, reinterpret_cast<std::intptr_t>(menu));
  ShowWindow(window, SW_SHOWNOACTIVATE);
  UpdateWindow(window);
  return window;
}

char smallLetter(char letter) {
  CharLowerBuffA(&letter, 1);
  return letter;
}

/// The letter behind the & in lower case, or 0.
char mnemonicOf(const std::string& text) {
  // A doubled & stands for the character itself, and the inner step skips its second half:
  // "A&&B&c" gives c. The bound leaves out an & at the very end, which has no letter behind it.
  for (std::size_t i = 0; i + 1 < text.size(); ++i)
    if (text[i] == '&' && text[++i] != '&') return smallLetter(text[i]);
  return 0;
}

// ---- What is open

/// The bar or one pop-up. Window procedures run meanwhile and may change any menu, so the items are
/// looked at anew each time.
struct OpenMenu {
  HMENU menu;
  HWND window;  // the pop-up's own, or the one with the bar
  bool isBar;

  /// With their places on the screen.
  std::vector<MenuItem> items() const {
    // The answer is a copy, so callers can go through it without the lock while the menu changes.
    const auto lock = lockGdi();
    const auto* object = find<MenuObject>(menu);
    std::vector<MenuItem> all = object ? object->items : std::vector<MenuItem>();
    const RECT around = area();
    for (MenuItem& each : all) each.place = moved(each.place, around.left, around.top);
    return all;
  }
  RECT area() const {
    return withWindow(window, [this](WindowObject& w) {
      // The bar's place is relative to its window, whose corner is therefore added.
      return isBar ? moved(partsOf(w).menuBar, w.frame.left, w.frame.top) : w.frame;
    });
  }
  int selected() const {
    const auto lock = lockGdi();
    const auto* object = find<MenuObject>(menu);
    // Items may have been removed since the selection was made; an index beyond the end counts as
    // none.
    return object && object->selected < std::ssize(object->items) ? object->selected : noItem;
  }
  /// A separator when there is none.
  MenuItem selectedItem() const {
    // Held over both calls, so that the index still fits the items when they are fetched.
    const auto lock = lockGdi();
    const int index = selected();
    return index == noItem ? MenuItem{MF_SEPARATOR} : items()[static_cast<std::size_t>(index)];
  }
  /// A column further to the left or right. False at the end.
  bool scroll(Side side) const {
    const RECT before = area();
    const int column = widthOf(items().at(0).place);
    // Only for pop-ups wider than the screen, or the bounds would be the wrong way round. At 800
    // on a screen of 640 the left edge stays within -160 and 0, so a column of 200 moves it to
    // -160 and the next try answers false.
    const int x = std::clamp(before.left + (side == Side::left ? column : -column),
                             GetSystemMetrics(SM_CXSCREEN) - widthOf(before), 0);
    if (x == before.left) return false;
    SetWindowPos(window, nullptr, x, before.top, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    // The strips keep their place on the screen and so shift within the window, which is why all
    // of it is drawn again.
    InvalidateRect(window, nullptr, false);
    return UpdateWindow(window);
  }
  void select(int index) const {
    const auto lock = lockGdi();
    auto* object = find<MenuObject>(menu);
    if (!object) return;
    const int before = std::exchange(object->selected, index);
    // A bar is part of its window's frame and is redrawn with it; in a pop-up, just the two items
    // that changed are.
    if (isBar) return withWindow(window, refreshFrame);
    // The old index may be stale, hence the bounds. The places used here are the menu's own,
    // relative to the window, not those from items().
    for (const int each : {before, index})
      if (each != noItem && each < std::ssize(object->items))
        InvalidateRect(window, &object->items[static_cast<std::size_t>(each)].place, false);
  }
};

// Follows the user from the opening of a menu to a choice or to giving up. run fetches messages,
// and obey turns them into selecting, opening and closing. open_ is a path: the menu at each level
// belongs to the selected item of the level before it, so selecting another item closes all deeper
// levels first. The path keeps at least its first entry until the destructor, so back() and [0]
// can be used throughout.
class MenuTracker {
 public:
  MenuTracker(HWND owner, const OpenMenu& first) : grab_(owner), open_{first} {}
  // Whichever way the loop ended, this unselects what is open and destroys the pop-ups, including
  // the one that TrackPopupMenu made. A bar's window stays.
  ~MenuTracker() {
    KillTimer(grab_.window(), menuScrollTimer);
    keepOpen(0);
  }
  MenuTracker(const MenuTracker&) = delete;

  /// The id of the item chosen.
  std::optional<std::uint32_t> run() {
    while (!done_) {
      // Without a message the loop ends and nothing is chosen.
      const std::optional<MSG> message = grab_.next();
      if (!message) break;
      if (message->message == WM_TIMER && message->wParam == menuScrollTimer)
        scrollUnderMouse();
      else if (!grab_.dispatchUnlessInput(*message))
        obey(*message);
    }
    return choice_;
  }

  // Pressing outside all menus, or on the bar beside its titles, gives up.
  void press(POINT point) {
    const std::optional<Spot> spot = spotAt(point);
    const bool onBar = spot && open_[spot->level].isBar;
    if (!spot || (onBar && spot->item == noItem)) return finish();
    // Pressing the title whose menu is already open closes it, but not before the button is
    // released. On the first press just the bar is open, so this is false.
    closesOnRelease_ = onBar && open_.size() > 1 && open_[0].selected() == spot->item;
    dropped_ = true;
    pointAt(*spot);
  }

  /// False when no item has that letter.
  bool type(char letter) {
    // Only the innermost menu is searched, and the first item with the letter wins.
    const std::vector<MenuItem> items = open_.back().items();
    const auto found = std::ranges::find(
        items, smallLetter(letter), [](const MenuItem& each) { return mnemonicOf(each.text); });
    if (found == items.end()) return false;
    select(open_.size() - 1, static_cast<int>(found - items.begin()));
    enter();
    return true;
  }

  /// To the next item that is no separator, and round.
  void step(std::size_t level, int direction) {
    const std::vector<MenuItem> items = open_[level].items();
    const int count = static_cast<int>(items.size());
    int index = open_[level].selected();
    // Going back from no selection has to reach the last item: with 5 items, starting from 5 gives
    // 4, while starting from -1 would give 3.
    if (index == noItem && direction < 0) index = count;
    // The limit ends the search in a menu that has nothing but separators. Grey items are not
    // passed over.
    for (int tried = 0; tried < count; ++tried) {
      index = (index + direction + count) % count;
      if (items[static_cast<std::size_t>(index)].isSeparator()) continue;
      select(level, index);
      if (!open_[level].isBar) scrollToSelected(open_[level]);
      return;
    }
  }

 private:
  struct Spot {
    std::size_t level;
    int item;
  };

  std::optional<Spot> spotAt(POINT point) const {
    // From the innermost outwards, because a pop-up may cover the menus it was opened from.
    for (std::size_t level = open_.size(); level-- > 0;) {
      if (!contains(open_[level].area(), point)) continue;
      // A strip hides the items beneath it, so they can't be hit there.
      if (!open_[level].isBar && stripAt(open_[level].area(), point.x) != Side::none)
        return Spot{level, noItem};
      for (int index = 0; const MenuItem& each : open_[level].items()) {
        if (contains(each.place, point) && !each.isSeparator()) return Spot{level, index};
        ++index;
      }
      return Spot{level, noItem};
    }
    return std::nullopt;
  }

  void finish() { done_ = true; }

  void keepOpen(std::size_t levels) {
    for (; open_.size() > levels; open_.pop_back()) {
      // The selection is stored in the menu itself and would show again the next time it is
      // opened. It is cleared before the window goes, since that marks part of the window for
      // redrawing.
      open_.back().select(noItem);
      if (!open_.back().isBar) DestroyWindow(open_.back().window);
    }
  }

  void select(std::size_t level, int item) {
    // Without this, moving the mouse within an item would close the submenu it has just opened.
    if (open_[level].selected() == item) return;
    keepOpen(level + 1);
    open_[level].select(item);
    settleExposures();
    if (!open_[level].isBar) UpdateWindow(open_[level].window);
  }

  /// Of the innermost menu's selected item. False when it has none to show.
  bool openSubmenu() {
    const MenuItem item = open_.back().selectedItem();
    // A menu that contains itself, directly or through others, would otherwise open without end.
    const bool isOpen = std::ranges::count(open_, item.submenu, &OpenMenu::menu) > 0;
    if (!item.submenu || !item.isEnabled() || isOpen) return false;
    // Below a title, or to the right of an item. The 3 pixels make up for the room at a pop-up's
    // top, so its first item is level with the one that opened it.
    const HWND window =
        showPopUp(item.submenu, open_.back().isBar ? POINT{item.place.left, item.place.bottom}
                                                   : POINT{item.place.right, item.place.top - 3});
    if (window) open_.push_back({item.submenu, window, false});
    return window;
  }

  /// Opens or chooses the innermost selected item.
  void enter() {
    // Fetched before the submenu opens, as the innermost menu is another one after that. An item
    // that is disabled, or whose submenu can't be opened, ends the menu without a choice.
    const MenuItem item = open_.back().selectedItem();
    dropped_ = true;
    if (openSubmenu()) return step(open_.size() - 1, 1);
    if (item.isEnabled() && !item.submenu) choice_ = item.id;
    finish();
  }

  void pointAt(const Spot& spot) {
    // Passing over the empty part of the bar leaves the open menu alone.
    if (open_[spot.level].isBar && spot.item == noItem) return;
    select(spot.level, spot.item);
    // If there is a deeper level, the item's submenu is already open.
    if (dropped_ && spot.level + 1 == open_.size()) openSubmenu();
  }

  /// Again and again, as long as the mouse is on a strip.
  void scrollUnderMouse() {
    constexpr std::uint32_t pause = 200;
    const std::optional<Spot> spot = spotAt(mouse_);
    const OpenMenu* const menu = spot && !open_[spot->level].isBar ? &open_[spot->level] : nullptr;
    const Side side = menu ? stripAt(menu->area(), mouse_.x) : Side::none;
    // Scrolls one column, and sets the timer again only if that moved something, so it stops by
    // itself at the end.
    scrolls_ = side != Side::none && menu->scroll(side);
    if (scrolls_)
      SetTimer(grab_.window(), menuScrollTimer, pause, nullptr);
    else
      KillTimer(grab_.window(), menuScrollTimer);
  }
  static void scrollToSelected(const OpenMenu& menu) {
    // On a screen of 640, an item is hidden on the right when its last pixel is at 626 or beyond,
    // and on the left when it begins before 0.
    const auto isHiddenAt = [&menu](Side side) {
      const RECT place = menu.selectedItem().place;
      return stripAt(menu.area(),
                     side == Side::left ? place.left + scrollStrip : place.right - 1) == side;
    };
    // The left comes last, so that the start of an item is what shows if its column is too wide
    // for both ends.
    for (const Side side : {Side::right, Side::left})
      while (isHiddenAt(side) && menu.scroll(side)) continue;
  }

  void move(POINT point) {
    // While the timer runs, it alone sets the pace; moving the mouse doesn't scroll faster.
    if (!scrolls_) scrollUnderMouse();
    if (const std::optional<Spot> spot = spotAt(point)) return pointAt(*spot);
    // Outside of everything, a pop-up loses its selection but a bar keeps its own.
    if (!open_.back().isBar) select(open_.size() - 1, noItem);
  }

  /// A click on what can't be chosen leaves the menu open; the drag that opened it ends there.
  void release(POINT point) {
    constexpr int steadiness = 4;  // of a hand
    // True for the release that belongs to the press which opened the menu, and for that one only.
    const bool opening = !std::exchange(clicked_, true);
    const std::optional<Spot> spot = spotAt(point);
    // Opened at (100, 100) and released at (103, 98) counts as a click in place, and a pop-up that
    // lies there stays open.
    const bool inPlace =
        std::max(std::abs(point.x - opened_.x), std::abs(point.y - opened_.y)) <= steadiness;
    // A menu may have appeared under the mouse.
    if (opening && inPlace && !(spot && open_[spot->level].isBar)) return;
    if (!spot || closesOnRelease_) return finish();
    pointAt(*spot);
    // The item under the mouse has its submenu open, so there is nothing to choose yet.
    if (spot->level + 1 < open_.size()) return;
    const MenuItem item = open_.back().selectedItem();
    if (spot->item != noItem && item.isEnabled() && !item.submenu) choice_ = item.id;
    if (choice_ || opening) finish();
  }

  void moveAlongBar(int direction) {
    if (!open_[0].isBar) return;
    // Selecting another title closes the open pop-ups. If the menus are dropped, the new title's
    // menu opens with its first item selected; with a single title nothing changes.
    step(0, direction);
    if (dropped_ && open_.size() == 1 && openSubmenu()) step(1, 1);
  }

  void pressKey(const MSG& message) {
    const std::size_t innermost = open_.size() - 1;
    // Whether there is a pop-up to go back to. With a bar and one pop-up, innermost is 1 and this
    // is false: Escape then ends everything, and Left goes to the previous title.
    const bool isNested = innermost > (open_[0].isBar ? 1 : 0);
    switch (message.wParam) {
      case VK_MENU:
        // Repeats of a key that is still held down from opening the menu must not close it.
        if (!(message.lParam & keyWasDown)) finish();
        return;
      case VK_ESCAPE:
        return isNested ? keepOpen(innermost) : finish();
      case VK_RETURN:
        return enter();
      case VK_UP:
      case VK_DOWN:
        if (!open_.back().isBar) return step(innermost, message.wParam == VK_UP ? -1 : 1);
        dropped_ = true;
        if (openSubmenu()) step(1, 1);
        return;
      case VK_LEFT:
        return isNested ? keepOpen(innermost) : moveAlongBar(-1);
      case VK_RIGHT:
        // innermost was taken before the submenu opened, so the new level is one more.
        return !open_.back().isBar && openSubmenu() ? step(innermost + 1, 1) : moveAlongBar(1);
      default:
        // Turns other keys into WM_CHAR or WM_SYSCHAR, which come back through the loop and reach
        // type().
        TranslateMessage(&message);
    }
  }

  void obey(const MSG& message) {
    switch (message.message) {
      case WM_MOUSEMOVE:
        // Moves that end in the same place are ignored, so a resting mouse doesn't take the
        // selection away from the keys.
        if (std::exchange(mouse_, message.pt) != message.pt) move(message.pt);
        break;
      case WM_LBUTTONDOWN:
        clicked_ = true;
        press(message.pt);
        break;
      case WM_LBUTTONUP:
        release(message.pt);
        break;
      case WM_KEYDOWN:
      case WM_SYSKEYDOWN:
        pressKey(message);
        break;
      case WM_CHAR:
      case WM_SYSCHAR:
        // A letter that no item has leaves the menu as it is.
        type(static_cast<char>(message.wParam));
        break;
    }
  }

  InputGrab grab_;
  // Has to be declared before dropped_, whose first value is read from it.
  std::vector<OpenMenu> open_;  // the outermost first
  // Where the message that opened the menu happened; release() measures the hand's movement from
  // here.
  const POINT opened_ = unpackPoint(GetMessagePos());
  POINT mouse_ = opened_;
  bool dropped_ = !open_[0].isBar;  // selecting an item opens its menu
  bool clicked_ = false;            // the press that opened it is over
  bool closesOnRelease_ = false, scrolls_ = false, done_ = false;
  std::optional<std::uint32_t> choice_;
};

/// The window may build its bar anew when it hears of the start.
template <typename Begin>
void trackBar(HWND window, Begin begin) {
  if (!GetMenu(window)) return;
  ReleaseCapture();
  SendMessageA(window, WM_ENTERMENULOOP, 0, 0);
  // The menu is asked for anew at each step, since either message may have given the window
  // another one.
  SendMessageA(window, WM_INITMENU, reinterpret_cast<WPARAM>(GetMenu(window)), 0);
  std::optional<std::uint32_t> choice;
  if (GetMenuItemCount(GetMenu(window)) > 0) {
    // The tracker's scope ends before WM_EXITMENULOOP, so the window hears of the end when the
    // pop-ups are gone.
    MenuTracker tracker(window, {GetMenu(window), window, true});
    if (begin(tracker)) choice = tracker.run();
  }
  SendMessageA(window, WM_EXITMENULOOP, 0, 0);
  // Posted rather than sent, so the command runs after the menu's loop is over. Only the low 16
  // bits of the id go along: 0x10005 arrives as 5.
  if (choice) PostMessageA(window, WM_COMMAND, LOWORD(*choice), 0);
}

}  // namespace

void trackBarByMouse(HWND window, POINT press) {
  trackBar(window, [press](MenuTracker& tracker) {
    // This may already finish the tracking, in which case run() returns without waiting for a
    // message.
    tracker.press(press);
    return true;
  });
}

void trackBarByKeys(HWND window, char letter) {
  trackBar(window, [letter](MenuTracker& tracker) {
    // The menus of a bar aren't dropped at first, so this selects a title without opening it. With
    // a letter that no title has, the loop isn't entered.
    if (letter == 0) tracker.step(0, 1);
    return letter == 0 || tracker.type(letter);
  });
}

std::int32_t TrackPopupMenu(HMENU menu, std::uint32_t flags, std::int32_t x, std::int32_t y,
                            std::int32_t, HWND owner, const RECT*) {
  if (!IsWindow(owner) || !IsMenu(menu)) return 0;
  const bool notifies = !(flags & TPM_NONOTIFY);
  ReleaseCapture();
  if (notifies) SendMessageA(owner, WM_ENTERMENULOOP, 1, 0);
  const HWND window = showPopUp(menu, {x, y});
  // The tracker is a temporary that lives to the end of this statement, so the pop-up is destroyed
  // before the owner is told.
  const auto choice = window ? MenuTracker(owner, {menu, window, false}).run() : std::nullopt;
  if (notifies) SendMessageA(owner, WM_EXITMENULOOP, 1, 0);
  // 0 means that nothing was chosen or that the menu couldn't be shown.
  if (flags & TPM_RETURNCMD) return static_cast<std::int32_t>(choice.value_or(0));
  if (choice) PostMessageA(owner, WM_COMMAND, LOWORD(*choice), 0);
  // Without TPM_RETURNCMD the answer is whether the menu was shown, even if the user gave up.
  return window != nullptr;
}

}  // namespace lumenfold::platform
