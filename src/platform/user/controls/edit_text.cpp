// A field to type in: one line that scrolls sideways, or several that wrap and scroll up.

#include <lumenfold/platform/clipboard.h>

#include <algorithm>

#include "platform/user/controls/control.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

constexpr int margin = 2;
constexpr std::size_t longestText = 30000;
constexpr std::uint32_t caretPause = 530;

constexpr bool isBreak(char c) { return c == '\r' || c == '\n'; }
constexpr bool isLetterOrSign(char c) {
  constexpr char rubOut = 0x7F;
  return static_cast<std::uint8_t>(c) >= ' ' && c != rubOut;
}

/// Where the characters of a text lie, counted from its first one.
class TextLayout {
 public:
  struct Line {
    int start, end;  // without the break that ends it
  };

  /// Width 0: one line.
  TextLayout(std::string_view text, HDC context, int width) : edges_(1, 0) {
    for (const char& c : text) {
      SIZE size{};
      if (!isBreak(c)) GetTextExtentPoint32A(context, &c, 1, &size);
      edges_.push_back(edges_.back() + size.cx);
    }
    const int length = static_cast<int>(text.size());
    int start = 0, behindBlank = 0;
    for (int i = 0; i < length && width > 0; ++i) {
      if (isBreak(text[i])) {
        lines.push_back({start, i});
        i += text.substr(i, 2) == "\r\n";
        start = i + 1;
      } else if (text[i] == ' ') {
        behindBlank = i + 1;
      } else if (i > start && edges_[i + 1] - edges_[start] > width) {
        lines.push_back({start, behindBlank > start ? behindBlank : i});
        start = lines.back().end;
      }
    }
    lines.push_back({start, length});
  }

  int lineOf(int offset) const {
    int line = 0;
    while (line + 1 < std::ssize(lines) && lines[line + 1].start <= offset) ++line;
    return line;
  }
  int xOf(int offset, int line) const { return edges_[offset] - edges_[lines[line].start]; }
  int offsetAt(int x, int line) const {
    line = std::clamp<int>(line, 0, static_cast<int>(lines.size()) - 1);
    int offset = lines[line].start;
    // Where a line wraps, its end is the next one's start.
    const bool wraps = line + 1 < std::ssize(lines) && lines[line + 1].start == lines[line].end;
    while (offset < lines[line].end - wraps && xOf(offset, line) + xOf(offset + 1, line) <= 2 * x)
      ++offset;
    return offset;
  }

  std::vector<Line> lines;

 private:
  std::vector<int> edges_;
};

class EditText final : public Control {
 public:
  using Control::Control;

  LRESULT answer(const Message& message) override {
    const LRESULT usual = Control::answer(message);
    switch (message.number) {
      case WM_CREATE:
        if (GetWindowLongA(window(), GWL_EXSTYLE) & WS_EX_CLIENTEDGE) removeStyles(WS_BORDER);
        break;
      case WM_GETDLGCODE:
        return DLGC_WANTARROWS | DLGC_WANTCHARS | DLGC_HASSETSEL |
               (wantsToo(message.index()) ? DLGC_WANTMESSAGE : 0);
      case WM_SETCURSOR:
        SetCursor(LoadCursorA(nullptr, IDC_IBEAM));
        break;
      case WM_SIZE:
        select(anchor_, caret_);
        break;
      case WM_SETTEXT:
        select(0, 0);
        notify(EN_CHANGE);
        break;
      case EM_GETSEL:
        return MAKELONG(selectionStart(), selectionEnd());
      case EM_SETSEL:
        selectAsAsked(message.index(), static_cast<std::int32_t>(message.lParam));
        break;
      case WM_SETFOCUS:
        select(anchor_, caret_, !isHeld(VK_LBUTTON));
        if (!regainsFocus(window())) notify(EN_SETFOCUS);
        break;
      case WM_KILLFOCUS:
        KillTimer(window(), caretTimer);
        notify(EN_KILLFOCUS);
        break;
      default:
        takeInput(message);
    }
    return usual;
  }

 private:
  int length() const { return static_cast<int>(title().size()); }
  int selectionStart() const { return std::min(anchor_, caret_); }
  int selectionEnd() const { return std::max(anchor_, caret_); }
  bool hasLines() const { return style() & ES_MULTILINE; }
  int room() const { return std::max(client().right - 2 * margin, 1); }

  TextLayout layout() const {
    const WindowContext context(GetDC(window()));
    SelectObject(context, font());
    return {title(), context, hasLines() ? room() : 0};
  }

  /// Where the text's first character is. What has room for one line only, has it in the middle.
  POINT origin() const {
    const int spare = client().bottom - lineHeight();
    return {margin - scrolled_.x,
            (spare < lineHeight() ? spare / 2 : 1) - scrolled_.y * lineHeight()};
  }

  /// Within the field, of a line that shows.
  int offsetAt(POINT point) const {
    const int firstLine = origin().y + scrolled_.y * lineHeight();
    const int down = (point.y < 0 ? point.y : std::max(point.y, firstLine)) - origin().y;
    return layout().offsetAt(point.x - origin().x, down < 0 ? 0 : down / lineHeight());
  }

  // ---- The selection

  /// Scrolls to the caret. But a last line that shows in part stays under the mouse that is on it.
  void select(int anchor, int caret, bool showsWholeLine = true) {
    anchor_ = std::clamp(anchor, 0, length());
    caret_ = std::clamp(caret, 0, length());
    const TextLayout places = layout();
    const int line = places.lineOf(caret_), x = places.xOf(caret_, line);
    const int linesInView = std::max(client().bottom / lineHeight(), 1);
    const int hidden = hasLines() ? 0 : std::max(places.xOf(length(), 0) - room(), 0);
    const int hiddenLines = std::max(static_cast<int>(places.lines.size()) - linesInView, 0);
    scrolled_ = {
        std::min(std::clamp(scrolled_.x, x - room(), x), hidden),
        std::min(std::clamp(scrolled_.y, line - linesInView + showsWholeLine, line), hiddenLines)};
    caretShows_ = true;
    if (hasFocus()) SetTimer(window(), caretTimer, caretPause, nullptr);
    InvalidateRect(window(), nullptr, false);
  }

  void selectAsAsked(int start, int end) {
    start < 0 ? select(caret_, caret_) : select(start, end < 0 ? length() : end);
  }

  void moveCaret(int to, bool showsWholeLine = true) {
    select(isHeld(VK_SHIFT) ? anchor_ : to, to, showsWholeLine);
  }

  void selectWordAt(int offset) {
    constexpr char blanks[] = " \r\n";
    const std::string text = title();
    const std::size_t before = offset > 0 ? text.find_last_of(blanks, offset - 1) : text.npos;
    select(static_cast<int>(before + 1),
           static_cast<int>(std::min(text.find_first_of(blanks, offset), text.size())), false);
  }

  // ---- Input

  /// Besides arrows and characters.
  bool wantsToo(int key) const {
    const bool isForClipboard = key == 'X' || key == 'C' || key == 'V' || key == 'A';
    return key == VK_RETURN ? hasLines() : isForClipboard && isHeld(VK_CONTROL);
  }

  void takeInput(const Message& message) {
    const POINT point = unpackPoint(message.lParam);
    if (message.number == WM_LBUTTONDOWN) {
      SetFocus(window());
      moveCaret(offsetAt(point), false);
      followMouse(window(), onScreen(window(), point), [this](POINT mouse, bool) {
        const POINT at = inClient(window(), mouse);
        select(anchor_, offsetAt(at), at.y >= client().bottom);
      });
    } else if (message.number == WM_LBUTTONDBLCLK) {
      if (hasFocus()) return selectWordAt(offsetAt(point));
      // A first click again, which whoever subclasses the field may refuse.
      SendMessageA(window(), WM_LBUTTONDOWN, message.wParam, message.lParam);
    } else if (message.number == WM_KEYDOWN) {
      pressKey(message.index());
    } else if (message.number == WM_CHAR) {
      type(static_cast<char>(message.wParam));
    } else if (message.number == WM_CUT) {
      cut();
    } else if (message.number == WM_COPY) {
      copy();
    } else if (message.number == WM_PASTE) {
      paste();
    } else if (message.number == WM_CLEAR) {
      replaceSelection("");
    } else if (message.number == WM_TIMER && message.wParam == caretTimer) {
      caretShows_ = !caretShows_;
      InvalidateRect(window(), nullptr, false);
    }
  }

  void pressKey(int key) {
    const TextLayout places = layout();
    const int line = places.lineOf(caret_);
    const bool collapses = anchor_ != caret_ && !isHeld(VK_SHIFT);
    if (!hasLines() && (key == VK_UP || key == VK_DOWN)) key = key == VK_UP ? VK_LEFT : VK_RIGHT;
    if (isHeld(VK_CONTROL) && !isHeld(VK_MENU)) pressCommand(key);
    switch (key) {
      case VK_LEFT:
        return moveCaret(collapses ? selectionStart() : caret_ - 1);
      case VK_RIGHT:
        return moveCaret(collapses ? selectionEnd() : caret_ + 1);
      case VK_UP:
      case VK_DOWN:
        return moveCaret(places.offsetAt(places.xOf(caret_, line), line + (key == VK_UP ? -1 : 1)));
      case VK_HOME:
        return moveCaret(places.lines[line].start);
      case VK_END:
        return moveCaret(places.offsetAt(INT32_MAX / 2, line));
      case VK_DELETE:
        return replace(selectionStart(), selectionEnd() + (anchor_ == caret_), "");
    }
  }

  void pressCommand(int key) {
    if (key == 'A') select(0, length());
    if (key == 'X') cut();
    if (key == 'C') copy();
    if (key == 'V') paste();
  }

  void type(char character) {
    if (character == VK_BACK)
      replace(selectionStart() - (anchor_ == caret_), selectionEnd(), "");
    else if (isLetterOrSign(character) || (character == '\r' && hasLines()))
      replaceSelection({character});
  }

  void replaceSelection(const std::string& added) {
    replace(selectionStart(), selectionEnd(), added);
  }

  void replace(int start, int end, const std::string& added) {
    if (start < 0 || end > length()) return;
    const std::string text = title().replace(start, end - start, added);
    if (text.size() > longestText && !added.empty()) return;
    DefWindowProcA(window(), WM_SETTEXT, 0, reinterpret_cast<LPARAM>(text.c_str()));
    const int behind = start + static_cast<int>(added.size());
    select(behind, behind);
    notify(EN_CHANGE);
  }

  // ---- The clipboard, where texts have the toolbox's format

  static std::uint32_t textFormat() { return RegisterClipboardFormatA("TEXT"); }

  /// False when nothing is selected, or another program has the clipboard.
  bool copy() const {
    const std::string text = title().substr(selectionStart(), selectionEnd() - selectionStart());
    if (text.empty() || !OpenClipboard(window())) return false;
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, text.size());
    if (block) {
      text.copy(static_cast<char*>(GlobalLock(block)), text.size());
      GlobalUnlock(block);
      EmptyClipboard();
      SetClipboardData(textFormat(), block);
    }
    CloseClipboard();
    return block != nullptr;
  }

  void cut() {
    if (copy()) replaceSelection("");
  }

  /// What could have been typed, with a blank for a tab; one line takes no more than the first.
  void paste() {
    if (!OpenClipboard(window())) return;
    const HGLOBAL block = GetClipboardData(textFormat());
    std::string text(static_cast<const char*>(GlobalLock(block)), GlobalSize(block));
    GlobalUnlock(block);
    CloseClipboard();
    if (!hasLines()) text.erase(std::ranges::find_if(text, isBreak), text.end());
    std::ranges::replace(text, '\t', ' ');
    std::erase_if(text, [](char c) { return !isLetterOrSign(c) && !isBreak(c); });
    if (!text.empty()) replaceSelection(text);
  }

  // ---- Painting

  void paint(HDC context) override {
    look::fill(context, client(), isEnabled() ? COLOR_WINDOW : COLOR_BTNFACE);
    SelectObject(context, font());
    SetBkMode(context, TRANSPARENT);
    const std::string text = title();
    const TextLayout places = layout();
    const POINT corner = origin();
    const int height = lineHeight();
    const int last = std::min<int>(places.lines.size(), scrolled_.y + client().bottom / height + 1);
    for (int line = scrolled_.y; line < last; ++line) {
      const auto areaOf = [&](int from, int to) {
        return moved({places.xOf(from, line), 0, places.xOf(to, line), height}, corner.x,
                     corner.y + line * height);
      };
      const auto draw = [&](int from, int to, SystemColor color) {
        SetTextColor(context, GetSysColor(color));
        TextOutA(context, areaOf(from, to).left, areaOf(from, to).top, text.data() + from,
                 to - from);
      };
      const TextLayout::Line all = places.lines[line];
      draw(all.start, all.end, textColor(COLOR_WINDOWTEXT));
      if (!hasFocus()) continue;
      const int from = std::clamp(selectionStart(), all.start, all.end);
      const int to = std::clamp(selectionEnd(), all.start, all.end);
      RECT marked = areaOf(from, to);
      marked.right += anchor_ == caret_ && caretShows_ && places.lineOf(caret_) == line;
      look::fill(context, marked, from == to ? COLOR_WINDOWTEXT : COLOR_HIGHLIGHT);
      draw(from, to, COLOR_HIGHLIGHTTEXT);
    }
  }

  int anchor_ = 0, caret_ = 0;
  POINT scrolled_{};  // pixels across, lines down
  bool caretShows_ = true;
};

const PredefinedClass editTexts(describeControl<EditText>("Edit", CS_DBLCLKS));

}  // namespace
}  // namespace lumenfold::platform
