/*
 * Computes a table of colours at compile time and runs a modal dialog around it. The current
 * colour lives in color_, and the grid, the number fields and the sample follow it. A pick in the
 * grid goes through choose, which updates them all, while typing goes through readNumber and show,
 * which leave the fields alone. The caller's record gets the colour when the dialog ends with OK.
 */
#include "platform/user/color_dialog.h"

#include <algorithm>
#include <array>

#include "platform/user/modal_window.h"

namespace lumenfold::platform {
namespace {

// ---- The grid: a column of greys, then one for each hue, from light to dark

constexpr int hues = 12, shades = 7, pureShade = shades / 2;
constexpr SIZE cell{24, 20};

/// Red, green and blue are a third of the circle apart.
constexpr int pureLevel(int hue, int channel) {
  // Counts steps around the circle from the channel's own hue, the shorter way: up to 2 give 255,
  // 3 gives 128, more give 0. Hue 1 lies 1 step from red, 3 from green and 5 from blue, so it is
  // 255, 128, 0: orange.
  const int around = (hue - channel * hues / 3 + hues) % hues;
  return std::clamp((4 - std::min(around, hues - around)) * 128, 0, 255);
}

constexpr int shaded(int level, int shade) {
  // At pureShade the level stays as it is; before it the level nears 255, after it 0. A level of 0
  // runs 192, 128, 64, 0 over shades 0 to 3, and a level of 255 runs 255, 191, 127, 63 over shades
  // 3 to 6.
  const int steps = pureShade + 1;
  return shade < pureShade ? 255 - (255 - level) * (shade + 1) / steps
                           : level * (shades - shade) / steps;
}

constexpr auto gridColors = [] {
  std::array<COLORREF, (1 + hues) * shades> colors{};
  for (int i = 0; i < std::ssize(colors); ++i) {
    // Colours run down one column after another, as a multi-column list box places its rows. Hue
    // -1 stands for the greys.
    const int hue = i / shades - 1, shade = i % shades;
    for (int channel = 0; channel < 3; ++channel) {
      const int level = hue < 0 ? 255 * (shades - 1 - shade) / (shades - 1)
                                : shaded(pureLevel(hue, channel), shade);
      // A COLORREF has red in its lowest byte, then green, then blue.
      colors[i] |= static_cast<COLORREF>(level) << 8 * channel;
    }
  }
  return colors;
}();

// ---- The dialog

enum { gridId = 10, firstNumberId };  // of red; green and blue follow
constexpr RECT sample{10, 168, 102, 246};

class ColorDialog final : public ModalWindow {
 public:
  explicit ColorDialog(CHOOSECOLORA& request)
      : ModalWindow(request.hwndOwner, "Colour", {336, 256}), request_(request) {
    grid_ = add("ListBox", "", LBS_NOTIFY | LBS_OWNERDRAWFIXED | LBS_MULTICOLUMN,
                {10, 10, 14 + (1 + hues) * cell.cx, 14 + shades * cell.cy}, gridId);
    SendMessageA(grid_, LB_SETCOLUMNWIDTH, cell.cx, 0);
    // The rows carry no text: drawCell uses a row's number as the index into gridColors.
    for (std::size_t i = 0; i < gridColors.size(); ++i) SendMessageA(grid_, LB_ADDSTRING, 0, 0);
    for (int channel = 0; channel < 3; ++channel) {
      constexpr const char* names[] = {"Red:", "Green:", "Blue:"};
      const int top = 168 + channel * 28;
      add("Static", names[channel], SS_LEFT, {116, top + 3, 162, top + 19});
      numbers_[channel] = add("Edit", "", 0, {164, top, 206, top + 22}, firstNumberId + channel);
    }
    add("Button", "OK", BS_DEFPUSHBUTTON, {246, 190, 326, 215}, IDOK);
    add("Button", "Cancel", BS_PUSHBUTTON, {246, 221, 326, 246}, IDCANCEL);
    // Comes last because it sends messages to the grid and the fields made above.
    choose(request.rgbResult);
  }

  bool ask() {
    if (request_.lpfnHook)
      request_.lpfnHook(window(), WM_INITDIALOG, 0, reinterpret_cast<LPARAM>(&request_));
    // Selects the whole red number, so that typing replaces it.
    SendMessageA(numbers_[0], EM_SETSEL, 0, -1);
    if (run(numbers_[0]) != IDOK) return false;
    request_.rgbResult = color_;
    return true;
  }

 private:
  void choose(COLORREF color) {
    show(color);
    for (int channel = 0; channel < 3; ++channel) showNumber(channel);
  }

  void show(COLORREF color) {
    color_ = color;
    const auto found = std::ranges::find(gridColors, color);
    // -1 clears the selection when the grid doesn't have the colour.
    const auto row = found == gridColors.end() ? -1 : found - gridColors.begin();
    SendMessageA(grid_, LB_SETCURSEL, row, 0);
    InvalidateRect(window(), &sample, false);
  }

  std::string textOf(int channel) const {
    char text[32] = {};
    GetWindowTextA(numbers_[channel], text, sizeof text);
    return text;
  }

  /// A field that shows it already keeps its caret.
  void showNumber(int channel) const {
    const std::string number = std::to_string(color_ >> 8 * channel & 0xFF);
    if (textOf(channel) != number) SetWindowTextA(numbers_[channel], number.c_str());
  }

  /// The field keeps what is typed until it is left.
  void readNumber(int channel) {
    // Text without digits counts as 0 and 300 as 255; showNumber puts the corrected number in the
    // field once it loses the focus.
    const long number = std::strtol(textOf(channel).c_str(), nullptr, 10);
    const auto typed = static_cast<COLORREF>(std::clamp(number, 0L, 255L));
    const int shift = 8 * channel;
    const COLORREF color = (color_ & ~(0xFFu << shift)) | typed << shift;
    // An EN_CHANGE caused by showNumber ends here, since color_ already has that value.
    if (color != color_) show(color);
  }

  LRESULT answer(const Message& message) override {
    if (message.number == WM_MEASUREITEM)
      message.pointer<MEASUREITEMSTRUCT>()->itemHeight = cell.cy;
    if (message.number == WM_DRAWITEM) drawCell(*message.pointer<DRAWITEMSTRUCT>());
    if (message.number == WM_COMMAND) obey(LOWORD(message.wParam), HIWORD(message.wParam));
    // The messages handled above still go on to the base class; painting is finished here.
    if (message.number != WM_PAINT) return ModalWindow::answer(message);
    PAINTSTRUCT painted;
    const HDC context = BeginPaint(window(), &painted);
    look::drawBevel(context, sample, look::Bevel::sunken);
    look::fill(context, inset(sample, metric::edge), color_);
    return !EndPaint(window(), &painted);
  }

  static void drawCell(const DRAWITEMSTRUCT& item) {
    const RECT all = item.rcItem;
    const bool selected = item.itemState & ODS_SELECTED;
    look::fill(item.hDC, all, selected ? COLOR_HIGHLIGHT : COLOR_WINDOW);
    look::outline(item.hDC, inset(all, 2), selected ? COLOR_WINDOW : COLOR_BTNSHADOW);
    look::fill(item.hDC, inset(all, 3), gridColors[item.itemID]);
  }

  void obey(int id, int code) {
    if (id == gridId && code == LBN_SELCHANGE) {
      choose(gridColors[SendMessageA(grid_, LB_GETCURSEL, 0, 0)]);
    } else if (id == gridId && code == LBN_DBLCLK) {
      press(IDOK);
    } else if (code == EN_CHANGE) {
      readNumber(id - firstNumberId);
    } else if (code == EN_KILLFOCUS) {
      showNumber(id - firstNumberId);
    }
  }

  CHOOSECOLORA& request_;
  HWND grid_ = nullptr;
  HWND numbers_[3] = {};
  COLORREF color_ = 0;
};

}  // namespace

bool ChooseColorA(CHOOSECOLORA* request) { return request && ColorDialog(*request).ask(); }

}  // namespace lumenfold::platform
