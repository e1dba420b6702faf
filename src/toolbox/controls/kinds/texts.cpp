// Static text, and edit text, whose delegate is a static text.

#include "platform/user/windows/arrangement.h"
#include "toolbox/controls/kinds/kind.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {

using namespace platform;

namespace {

// The window covers the control's place and, above or at the left, the room that its text needs
// beyond it. fit works out that room whenever text, font or place changes, and keeps it in
// overhang_; hit testing, erasing and painting then find the place again from the window's bounds
// through placeOf.
class StaticText : public ControlKind {
 public:
  static constexpr bool takesClickFilter = true, servesAsDelegate = true;

  /// It shows later, so that a text that is hidden at once never flashes up.
  std::int32_t create(ControlHandle control) {
    control_ = control;
    // The first maximum isn't a limit here: 1 asks for a text aligned at the right.
    atTheRight_ = record().maximum == 1;
    const HWND made = makeWindow("STATIC", titleOf(control), SS_SIMPLE);
    hook_.attach(made, this, &StaticText::answer);
    // Posted, so the message is handled only after the client has had the chance to hide the
    // control. For the same reason the window is handed to the delegate directly and not through
    // finishWindow, which would show it.
    if (record().visible) PostMessageA(made, showLater_, 0, 0);
    return kCtrlSetWindow(delegate, made);
  }
  std::int32_t disposeWindow(ControlHandle control) {
    // Done while the window still exists, since its bounds tell what to redraw. control_ is set in
    // create, so an instance that serves as a delegate and made no window skips this.
    if (control_) uncoverParent(window());
    return ControlKind::disposeWindow(control);
  }

  std::int32_t place(ControlHandle control) {
    // A new place starts afresh, so room kept for earlier texts is given up.
    fit(window(), Rectangle((*control)->rectangle), false);
    return noError;
  }

  std::int32_t setText(ConstCountedText text) {
    // This sends WM_SETTEXT to the window, and the hook does the erasing and fitting.
    SetWindowTextA(window(), std::string(textOf(text)).c_str());
    return noError;
  }
  std::int32_t getText(CountedText out) {
    storeCounted(out, textOfWindow(window()));
    return noError;
  }

 private:
  Answer answer(const ChildMessage& m) {
    MSG waiting;
    switch (m.number) {
      case WM_ERASEBKGND:
        erase(m.window, fromWord<HDC>(static_cast<Word>(m.wParam)), true);
        return 1;
      case WM_NCHITTEST:
        // A click on letters outside the control's place belongs to what lies beneath.
        if (!isInPlace(m.window, unpackPoint(m.lParam))) return HTTRANSPARENT;
        break;
      case WM_WINDOWPOSCHANGING:
        // The window still has its old bounds here, so the parent gets to redraw what is about to
        // be uncovered.
        uncoverParent(m.window);
        break;
      case WM_SETTEXT:
        // This has to come before the message is passed on, while the window still has the old
        // text to compare.
        clearFor(m.window, fromWord<const char*>(m.lParam));
        [[fallthrough]];
      case WM_SETFONT: {
        const LRESULT result = m.passOn();
        if (m.number == WM_SETTEXT) {  // all that has to go is erased
          // Validating drops an erase that is still due; the new invalidation then asks for
          // painting alone.
          ValidateRect(m.window, nullptr);
          InvalidateRect(m.window, nullptr, false);
        }
        // Measured only now, when the window has its new text or font.
        fit(m.window, placeOf(m.window), true);
        return result;
      }
      case WM_PAINT:
        paint(m.window);
        return 0;  // what has become due meanwhile waits for its turn
    }
    // The text stays hidden if the client has hidden it meanwhile, or if a message about showing
    // it is still waiting.
    if (m.number == showLater_ && record().visible &&
        !PeekMessageA(&waiting, m.window, WM_SHOWWINDOW, WM_SHOWWINDOW, PM_NOREMOVE | peekPastQuit))
      ShowWindow(m.window, SW_SHOW);
    return {};
  }

  // ---- A text that needs more room sticks out above its place, or at the left. The window is as
  // large as both, so that nothing stays behind; but there it is transparent, and lies on what the
  // client draws.

  /// The control's, in the parent.
  Rectangle placeOf(HWND window) const {
    Rectangle place = nativeChildBounds(window);
    // fit extends the window upward and to the left only, so bottom and right are already those of
    // the place. A window whose top is 80, with an overhang of 20, has its place at 100.
    place.top += overhang_.v;
    place.left += overhang_.h;
    return place;
  }
  bool isInPlace(HWND window, POINT onScreen) const {
    ScreenToClient(GetParent(window), &onScreen);
    return isInside(toPoint(onScreen), placeOf(window));
  }
  /// Only where the parent spares its children, nobody else erases the rest.
  void erase(HWND window, HDC context, bool withRest) const {
    const RECT all = clientAreaOf(window);
    eraseChild(window, context, {overhang_.h, overhang_.v, all.right, all.bottom});
    // The rest is cleared only if the caller asks for it, the text sticks out, and the parent
    // leaves out its children when it draws. Otherwise the place alone is erased.
    if (!withRest || overhang_ == PointVH{} || !parentSparesChildren(window)) return;
    spareNeighbours(window, context);
    eraseChild(window, context, all);
    const RECT drawnByClient = toNative(nativeChildBounds(window));
    // What the client had drawn beneath the letters is gone now, so the parent is asked to draw it
    // again, without erasing.
    InvalidateRect(GetParent(window), &drawnByClient, false);
  }
  static bool parentSparesChildren(HWND window) {
    return GetWindowLongA(GetParent(window), GWL_STYLE) & WS_CLIPCHILDREN;
  }
  template <typename Work>
  static void forEachNeighbour(HWND window, Work work) {
    const Rectangle frame = frameOnScreen(window);
    for (HWND each = GetWindow(GetParent(window), GW_CHILD); each;
         each = GetWindow(each, GW_HWNDNEXT))
      if (each != window && IsWindowVisible(each) && meet(frameOnScreen(each), frame)) work(each);
  }
  /// They don't hear of what is erased there.
  static void spareNeighbours(HWND window, HDC context) {
    const Rectangle frame = frameOnScreen(window);
    const HRGN others = CreateRectRgn(0, 0, 0, 0);
    forEachNeighbour(window, [&](HWND each) {
      findWhatIsHiddenBy(each, others);
      // The region comes in screen coordinates and is shifted to the window's own before it is
      // taken out of the clip region, one neighbour at a time.
      OffsetRgn(others, -frame.left, -frame.top);
      ExtSelectClipRgn(context, others, RGN_DIFF);
    });
    DeleteObject(others);
  }
  /// An update has begun without the letters that stick out (clearTextsThatStickOut).
  void clearFor(HWND window, const char* next) const {
    const std::string shown = textOfWindow(window);
    // Old letters need clearing only if they stick out, if the text really changes and if no
    // update is under way there. A null text counts as empty, and the new one is compared by its
    // first 255 characters.
    const bool leavesLetters = overhang_ != PointVH{} &&
                               shown != std::string_view(next ? next : "").substr(0, 255) &&
                               !isBeingUpdated(record().owner, nativeChildBounds(window));
    erase(window, ChildContext(window), leavesLetters);
    if (leavesLetters) uncoverParent(window);
  }
  static void uncoverParent(HWND window) {
    constexpr int endsOfLetters = 2;  // some begin before their line, or end behind it
    const RECT covered = toNative(inset(nativeChildBounds(window), -endsOfLetters, 0));
    if (!IsWindowVisible(window)) return;
    InvalidateRect(GetParent(window), &covered, true);
    // Such a parent doesn't draw where its children are, so the neighbours have to redraw
    // themselves.
    if (parentSparesChildren(window))
      forEachNeighbour(window, [](HWND each) { InvalidateRect(each, nullptr, true); });
  }

  /// Another text keeps the room of the one before: each change of the frame has the parent drawn.
  void fit(HWND window, const Rectangle& place, bool keepsRoom) {
    const Rectangle text = placeOfText(window, ChildContext(window, fontOf(window)), place);
    const Rectangle before = nativeChildBounds(window), room = keepsRoom ? before : place;
    // For a place from 100 to 116 and a text 32 high, the text's top is 84 and the overhang 16. If
    // the window already began at 80 and keeps its room, it stays at 80 with an overhang of 20.
    const Rectangle frame =
        rectangleOf(std::min({text.top, place.top, room.top}),
                    std::min({text.left, place.left, room.left}), place.bottom, place.right);
    const PointVH overhang{static_cast<std::int16_t>(place.top - frame.top),
                           static_cast<std::int16_t>(place.left - frame.left)};
    // Without a change nothing is moved, which spares the parent a redraw.
    if (frame == before && overhang == overhang_) return;
    // Set before the window is placed, because messages that arrive during the move read it.
    overhang_ = overhang;
    const std::intptr_t style = GetWindowLongA(window, GWL_EXSTYLE) & ~WS_EX_TRANSPARENT;
    // The transparent style makes Windows paint the siblings beneath first; it comes off again
    // once the text fits its place.
    SetWindowLongA(window, GWL_EXSTYLE, overhang == PointVH{} ? style : style | WS_EX_TRANSPARENT);
    hideOnlyBeneath(window, toNative(offset(place, -frame.left, -frame.top)));
    placeChild(window, frame);
  }

  std::uint32_t format() const {
    return DT_WORDBREAK | DT_NOPREFIX | (atTheRight_ ? DT_RIGHT : DT_LEFT);
  }

  Rectangle placeOfText(HWND window, HDC context, const Rectangle& place) const {
    constexpr int unlimited = 10000;
    // A text at the right gets a width that it won't reach, so it doesn't wrap at the place's edge
    // but sticks out at the left. With 120 needed in a place from 100 to 180, it begins at 60.
    RECT needed{0, 0, atTheRight_ ? unlimited : widthOf(place), heightOf(place)};
    DrawTextA(context, textOfWindow(window).c_str(), -1, &needed, format() | DT_CALCRECT);
    // A text that is too high keeps its last line at the bottom of the place and grows upward; one
    // that fits begins at the top.
    const int top = std::min(place.bottom - needed.bottom, +place.top);
    return atTheRight_ ? rectangleOf(top, place.right - needed.right, place.bottom, place.right)
                       : rectangleOf(top, place.left, place.bottom,
                                     place.left + std::min(needed.right, widthOf(place)));
  }

  // The paint scope is opened and closed at once, just to mark the window as painted. The letters
  // are then drawn in the parent's context, and not at all if the owner isn't listed or its clip
  // region is empty.
  void paint(HWND window) const {
    { const PaintScope validating(window); }
    const ToolboxWindow* owner = listedWindow(record().owner);
    if (!owner || RegionIsEmpty(owner->clipRegion)) return;
    const ChildContext context(GetParent(window), fontOf(window), true);
    SetBkMode(context, TRANSPARENT);
    RECT place = toNative(placeOfText(window, context, placeOf(window)));
    DrawTextA(context, textOfWindow(window).c_str(), -1, &place, format() | DT_NOCLIP);
  }

  PointVH overhang_{};  // how far the window goes beyond the control's place
  // A registered number is unique in the session, so it can't be mistaken for another message.
  const std::uint32_t showLater_ = RegisterWindowMessageA("WM_SHOWWINDOW_DEFERRED");
  bool atTheRight_ = false;
};

// Typing and clicks are offered to the control's filter before the edit window sees them. Requests
// that aren't answered here, such as the one for the text, go to the delegate.
class EditText : public ControlKind {
 public:
  static constexpr bool takesClickFilter = true;

  std::int32_t open(InstanceReference self) { return openDelegate(self, controlKind::staticText); }

  std::int32_t create(ControlHandle control) {
    control_ = control;
    // Has to come before the rectangle is read, because it may enlarge it.
    growTo(leastHeight);
    const Rectangle place = record().rectangle;
    const TEXTMETRICA font = ChildContext(ownerWindow()).metrics();
    // With 13 above the line, 3 below and edges of 2, one line needs 13 + 3 + 0 + 4 = 20. A place
    // 20 high gets a field that scrolls sideways, one of 21 a field with several lines.
    const int oneLine =
        font.tmAscent + font.tmDescent + font.tmExternalLeading + 2 * GetSystemMetrics(SM_CYEDGE);
    const std::uint32_t lines = oneLine < heightOf(place) ? ES_MULTILINE : ES_AUTOHSCROLL;
    const HWND made =
        createChild(ownerWindow(), "EDIT", titleOf(control).c_str(), WS_TABSTOP | WS_BORDER | lines,
                    frameAround(place), WS_EX_CLIENTEDGE | WS_EX_NOPARENTNOTIFY);
    hook_.attach(made, this, &EditText::answer);
    return finishWindow(made);
  }

  std::int32_t move(ControlHandle control) {
    const Rectangle place = (*control)->rectangle;
    // Only the corner matters for a move. The rectangle is one by one because frameAround returns
    // an empty one without its edges.
    const Rectangle frame = frameAround(offset({0, 0, 1, 1}, place.left, place.top));
    moveChild(window(), frame.left, frame.top);
    return noError;
  }
  std::int32_t resize(ControlHandle control) {
    const Rectangle frame = frameAround((*control)->rectangle);
    // The height is held to the least one here as well, since growTo runs only when the control is
    // made.
    sizeChild(window(), widthOf(frame), std::max(heightOf(frame), leastHeight));
    return noError;
  }

  std::int32_t setText(ConstCountedText text) {
    const HWND field = window();
    const std::string copy(textOf(text));
    SetWindowTextA(field, copy.c_str());
    // Start and end are both the length, so nothing is selected and the caret stands behind the
    // last character.
    SendMessageA(field, EM_SETSEL, copy.size(), std::ssize(copy));
    return noError;
  }
  std::int32_t select(std::int16_t start, std::int16_t end) {
    const HWND field = window();
    // SetFocus with null would take the keyboard focus from every window, hence the test.
    if (field) SetFocus(field);
    SendMessageA(field, EM_SETSEL, static_cast<WPARAM>(start), end);
    return noError;
  }
  // From 0 to -1 selects the whole text.
  std::int32_t focus() { return select(0, -1); }

 private:
  static constexpr int leastHeight = 20;

  static Rectangle frameAround(const Rectangle& text) {
    constexpr int margins = 4;
    // An empty rectangle stays empty and isn't widened to a visible sliver by margins and edges.
    if (widthOf(text) == 0 || heightOf(text) == 0) return text;
    RECT frame = toNative(text);
    frame.right += margins;
    // Adds the sunken edge around the text. With edges of 2, a text of 100 by 16 at 0, 0 gets a
    // frame from -2 to 106 across and from -2 to 18 down.
    AdjustWindowRectEx(&frame, WS_CHILD, false, WS_EX_CLIENTEDGE);
    return toRectangle(frame);
  }

  Answer answer(const ChildMessage& m) {
    const auto character = static_cast<std::uint8_t>(m.wParam);
    // Control characters such as backspace go to the field without asking. A character that the
    // filter keeps for itself ends here and isn't typed.
    if (m.number == WM_CHAR && character >= ' ' && !offerToFilter(keyDownEvent, character, {}))
      return 0;
    if (m.number == WM_LBUTTONDOWN && !offerClick(m)) return 0;
    return {};
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word StdText_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<StaticText, Answers<kCtrlMoved, &StaticText::place>,
                      Answers<kCtrlResized, &StaticText::place>,
                      Answers<kCtrlSetText, &StaticText::setText>,
                      Answers<kCtrlGetText, &StaticText::getText>>(request, storage);
}

extern "C" [[gnu::visibility("default")]] Word EditText_ComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsKind<
      EditText, Answers<kCtrlMoved, &EditText::move>, Answers<kCtrlResized, &EditText::resize>,
      Answers<kCtrlSetText, &EditText::setText>, Answers<kCtrlSelectText, &EditText::select>,
      Answers<kCtrlFocus, &EditText::focus>>(request, storage);
}

}  // namespace lumenfold
