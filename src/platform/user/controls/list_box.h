// Rows of one height to choose from. A combo box drops one down.
#pragma once

#include "platform/user/controls/bar.h"

namespace lumenfold::platform {

class ListBox : public Control {
 public:
  using Control::Control;
  LRESULT answer(const Message& message) override;

  /// Who draws the rows in place of the parent, and how high they are.
  void drawRowsWith(std::function<void(DRAWITEMSTRUCT&)> draw, int height);

  /// -1 where there is none.
  int rowAt(POINT inClient) const;
  /// False when the point of the screen is on no scroll bar.
  bool trackBarAt(POINT point);
  int rowsInView() const { return std::max(client().bottom / rowHeight_, 1); }

 private:
  struct Row {
    std::string text;
    bool selected = false;
  };

  int count() const { return static_cast<int>(rows_.size()); }
  bool has(int row) const { return row >= 0 && row < count(); }
  bool selectsSeveral() const { return style() & (LBS_MULTIPLESEL | LBS_EXTENDEDSEL); }
  bool hasColumns() const { return style() & LBS_MULTICOLUMN; }

  std::optional<LRESULT> answerAboutRows(const Message& message);
  std::optional<LRESULT> answerAboutSelection(const Message& message);
  int insert(int at, const char* text);
  int remove(int row);
  void rowsChanged();

  /// A line is what one step of the scroll bar moves: a row, or a column of them.
  int rowsInLine() const { return hasColumns() ? rowsInView() : 1; }
  int linesInView() const;
  int lastTopLine() const;
  RECT areaOf(int row) const;
  void scrollToLine(int line);
  /// Where rows are wider than the box.
  int lastLeftColumn() const;
  void scrollToColumn(int column);
  void reveal(int row);
  Bar barOf(bool vertical) const;
  void drawBars() const;

  void measureRows();
  void paint(HDC context) override;
  void show() const;
  void showRow(int row) const;

  void selectOnly(int from, int to);
  void moveTo(int row, bool extends);
  void click(POINT point);
  bool togglesRow(int key) const { return key == VK_SPACE && style() & LBS_MULTIPLESEL; }
  void pressKey(int key);
  void tell(std::uint16_t code) const;

  std::vector<Row> rows_;
  std::function<void(DRAWITEMSTRUCT&)> drawRow_;
  int rowHeight_ = 16, columnWidth_ = 100;
  int topLine_ = 0;
  int rowsWidth_ = 0, leftColumn_ = 0;
  int focusRow_ = -1, anchor_ = -1;
  bool draws_ = true;
};

/// The row that a key leads to; none for a key that doesn't move.
std::optional<int> rowAfterKey(int key, int row, int count, int page, int sideways);

/// What a parent is asked with WM_MEASUREITEM.
int askRowHeight(HWND control, std::uint32_t type, int usual);
/// A row that nobody else draws.
void drawTextRow(const DRAWITEMSTRUCT& row, std::string_view text, HFONT font);

}  // namespace lumenfold::platform
