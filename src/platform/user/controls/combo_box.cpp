// A field that shows one of several rows, and drops a list of all of them down.

#include "platform/user/controls/list_box.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

constexpr char dropDownClass[] = "ComboList";
constexpr int fieldMargin = 3;

// The window itself is just the closed field. The list is a separate popup that exists while
// dropDown runs, and its rows are empty: both draw through drawRow, which looks the text up in
// texts_.
class ComboBox final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    if (const auto result = answerAboutRows(message)) return *result;
    switch (message.number) {
      case WM_CREATE:
        close(message.pointer<CREATESTRUCTA>()->cx, message.pointer<CREATESTRUCTA>()->cy);
        return 0;
      case WM_WINDOWPOSCHANGING:
        keepClosedHeight(*message.pointer<WINDOWPOS>());
        return 0;
      case WM_GETDLGCODE:
        // Asks for Space in a dialog too, because it drops the list.
        return DLGC_WANTARROWS | (message.wParam == VK_SPACE ? DLGC_WANTMESSAGE : 0);
      case WM_LBUTTONDOWN:
        takeFocus();
        dropDown();
        return 0;
      case WM_KEYDOWN:
        pressKey(message.index());
        return 0;
    }
    return Control::answer(message);
  }

 private:
  int count() const { return static_cast<int>(texts_.size()); }
  int closedHeight() const { return rowHeight_ + 2 * fieldMargin; }
  int rowsDropped() const {
    const int height = std::min(openHeight_, GetSystemMetrics(SM_CYSCREEN) / 2);
    // Takes the closed field and the list's two border lines off the open height. With rows of 16
    // the field is 22 high, so an open height of 120 leaves (120 - 22 - 2) / 16 = 6 rows, or 4 if
    // there are just 4. At least one row shows, even in an empty list.
    return std::clamp((height - closedHeight() - 2) / rowHeight_, 1, std::max(count(), 1));
  }

  // An empty result means the message isn't about rows, and answer goes on with it. A row that
  // doesn't exist gives -1.
  std::optional<LRESULT> answerAboutRows(const Message& message) {
    const int row = message.index();
    const bool exists = row >= 0 && row < count();
    switch (message.number) {
      case CB_ADDSTRING:
        texts_.emplace_back(message.lParam ? message.pointer<const char>() : "");
        return count() - 1;
      case CB_DELETESTRING:
        if (!exists) return -1;
        texts_.erase(texts_.begin() + row);
        // Keeps the choice on the same text: with row 5 chosen, deleting row 2 makes it 4, and
        // deleting row 5 itself leaves nothing chosen.
        select(chosen_ == row ? -1 : chosen_ - (chosen_ > row));
        return count();
      case CB_RESETCONTENT:
        texts_.clear();
        select(-1);
        return 0;
      case CB_GETCOUNT:
        return count();
      case CB_GETCURSEL:
        // While the list is down, the lit row is the current one; chosen_ changes when dropDown
        // ends.
        return dropped_ ? dropped_->answer({LB_GETCURSEL, 0, 0}) : chosen_;
      case CB_SETCURSEL:
        if (dropped_) return dropped_->answer({LB_SETCURSEL, message.wParam, 0});
        select(exists ? row : -1);
        return chosen_;
      case CB_GETLBTEXT:
        // Sets no real limit, so the buffer must hold the whole row; CB_GETLBTEXTLEN tells its
        // length.
        return exists ? copyText(texts_[row], message.pointer<char>(), INT32_MAX) : -1;
      case CB_GETLBTEXTLEN:
        return exists ? std::ssize(texts_[row]) : -1;
    }
    return {};
  }

  /// What a row shows may have changed though it is the same row.
  void select(int row) {
    chosen_ = row;
    InvalidateRect(window(), nullptr, false);
  }

  void close(int width, int height) {
    // Has to come before SetWindowPos, as the closed height depends on the row height.
    if (style() & CBS_OWNERDRAWFIXED) rowHeight_ = askRowHeight(window(), ODT_COMBOBOX, rowHeight_);
    removeStyles(WS_BORDER | WS_VSCROLL);  // they are meant for the list
    // Brings WM_WINDOWPOSCHANGING, where keepClosedHeight splits the height asked for into an open
    // and a closed one.
    SetWindowPos(window(), nullptr, 0, 0, width, height,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
  }

  void keepClosedHeight(WINDOWPOS& place) {
    if (place.flags & SWP_NOSIZE) return;
    // The height given means the open list, unless it is the closed height, which a caller that
    // just moves the field hands back. Created with 120, the field becomes 22 high and remembers
    // 120; a later 22 leaves that alone.
    if (place.cy != closedHeight()) openHeight_ = place.cy;
    place.cy = closedHeight();
  }

  // ---- Painting

  void drawRow(DRAWITEMSTRUCT& row) const {
    // The list's rows come through here as well, so the owner sees them as rows of the combo box.
    row.CtlType = ODT_COMBOBOX;
    row.CtlID = id();
    row.hwndItem = window();
    SelectObject(row.hDC, font());
    if (style() & CBS_OWNERDRAWFIXED)
      SendMessageA(GetParent(window()), WM_DRAWITEM, id(), reinterpret_cast<LPARAM>(&row));
    else if (row.itemID >= 0 && row.itemID < count())
      drawTextRow(row, texts_[row.itemID], font());
  }

  void paint(HDC context) override {
    const RECT all = client();
    const RECT button{all.right - metric::scrollBar - 2, 0, all.right, all.bottom};
    RECT field = inset(all, fieldMargin);
    field.right = button.left - 2;
    look::fill(context, all, COLOR_WINDOW);
    // While the list is down the highlight is on its lit row, not on the field.
    const std::uint32_t state = !isEnabled()              ? ODS_DISABLED
                                : hasFocus() && !dropped_ ? ODS_SELECTED
                                                          : 0;
    DRAWITEMSTRUCT row{0, 0, chosen_, ODA_DRAWENTIRE, state, nullptr, context, field, 0};
    drawRow(row);
    look::outline(context, all, COLOR_BTNSHADOW);
    drawArrowButton(context, button, look::Glyph::down, dropped_ != nullptr, isEnabled());
  }

  // ---- Choosing

  void pressKey(int key) {
    // With the list down, trackList sends keys to this window, and they reach the list from here.
    if (dropped_) return void(dropped_->answer({WM_KEYDOWN, static_cast<WPARAM>(key), 0}));
    if (key == VK_SPACE) return dropDown();
    const std::optional<int> row = rowAfterKey(key, chosen_, count(), rowsDropped(), 1);
    if (!row || *row == chosen_) return;
    select(*row);
    notify(CBN_SELENDOK);
    notify(CBN_SELCHANGE);
  }

  /// Below the field, or above it where the screen ends.
  HWND openList() const {
    RECT field{};
    GetWindowRect(window(), &field);
    const int height = rowsDropped() * rowHeight_ + 2;
    const bool fitsBelow = field.bottom + height <= GetSystemMetrics(SM_CYSCREEN);
    const std::uint32_t bar = rowsDropped() < count() ? WS_VSCROLL : 0;
    const HWND list = CreateWindowExA(WS_EX_TOPMOST, dropDownClass, "", WS_POPUP | WS_BORDER | bar,
                                      field.left, fitsBelow ? field.bottom : field.top - height,
                                      widthOf(field), height, nullptr, nullptr, nullptr, nullptr);
    if (!list) return nullptr;
    // Captures this, so the list must not outlive the combo box; dropDown destroys it before it
    // returns.
    controlOf<ListBox>(list)->drawRowsWith([this](DRAWITEMSTRUCT& row) { drawRow(row); },
                                           rowHeight_);
    for (int row = 0; row < count(); ++row) SendMessageA(list, LB_ADDSTRING, 0, 0);
    SendMessageA(list, LB_SETCURSEL, static_cast<WPARAM>(chosen_), 0);
    // Shows the list without activating it, so the focus stays with the combo box.
    ShowWindow(list, SW_SHOWNA);
    UpdateWindow(list);
    return list;
  }

  /// The row picked, or -1.
  int trackList(ListBox& list) const {
    // Runs until a row is picked, the list is dismissed or the grab has no more messages, which
    // counts as dismissed. Letting go over a row picks it, so press, drag and release work in one
    // move; the release of the opening click over the field does nothing. A press outside the rows
    // closes the list unless it is on its scroll bar.
    const InputGrab grab(window());
    while (const std::optional<MSG> message = grab.next()) {
      if (grab.dispatchUnlessInput(*message)) continue;
      const std::uint32_t what = message->message;
      const int row = list.rowAt(inClient(list.window(), message->pt));
      const auto lit = static_cast<int>(list.answer({LB_GETCURSEL, 0, 0}));
      if (what == WM_KEYDOWN) {
        if (message->wParam == VK_RETURN || message->wParam == VK_SPACE) return lit;
        if (message->wParam == VK_ESCAPE || message->wParam == VK_TAB) break;
        SendMessageA(window(), what, message->wParam, message->lParam);
      } else if (what == WM_MOUSEMOVE && row >= 0 && row != lit) {
        list.answer({LB_SETCURSEL, static_cast<WPARAM>(row), 0});
      } else if (what == WM_LBUTTONUP && row >= 0) {
        return row;
      } else if ((what == WM_LBUTTONDOWN || what == WM_LBUTTONDBLCLK) && row < 0 &&
                 !list.trackBarAt(message->pt)) {
        break;
      }
    }
    return -1;
  }

  void dropDown() {
    // Sent before the list is built, so the owner can still fill in rows.
    notify(CBN_DROPDOWN);
    int picked = -1;
    {
      const std::unique_ptr<std::remove_pointer_t<HWND>, bool (*)(HWND)> list(openList(),
                                                                              DestroyWindow);
      if (list) dropped_ = controlOf<ListBox>(list.get());
      repaint();
      if (dropped_) picked = trackList(*dropped_);
      // Cleared before the list's window is destroyed at the end of this block, so messages no
      // longer go to it.
      dropped_ = nullptr;
    }
    // Rows may have been deleted while the list was down, so the number is checked again.
    const bool isPicked = picked >= 0 && picked < count();
    // Set before the notifications, so a handler that asks for CB_GETCURSEL gets the new row. A
    // pick sends CBN_SELENDOK, CBN_SELCHANGE and CBN_CLOSEUP, even for the row chosen before;
    // otherwise it is CBN_SELENDCANCEL and CBN_CLOSEUP.
    select(isPicked ? picked : chosen_);
    notify(isPicked ? CBN_SELENDOK : CBN_SELENDCANCEL);
    if (isPicked) notify(CBN_SELCHANGE);
    notify(CBN_CLOSEUP);
  }

  std::vector<std::string> texts_;
  int chosen_ = -1;
  // openHeight_ is the height last asked for, with the list down; the window itself stays at
  // closedHeight.
  int rowHeight_ = 16, openHeight_ = 0;
  std::shared_ptr<ListBox> dropped_;  // the list, while it is down
};

const PredefinedClass comboBoxes(describeControl<ComboBox>("ComboBox"));
// The ordinary list box under a name of its own, which openList creates.
const PredefinedClass dropDownLists(describeControl<ListBox>(dropDownClass, CS_SAVEBITS));

}  // namespace
}  // namespace lumenfold::platform
