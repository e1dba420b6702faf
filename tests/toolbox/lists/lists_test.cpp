/*
 * Tests list records from two sides: through the library's calls, and through a simulated user who
 * clicks and types in the native box inside a sheet. The fixture holds one list at a time, fills
 * its cells and collects the notices it sends. The tests then compare cell data, selection and
 * screen pixels with a model or with fixed positions worked out from the view. Between simulated
 * input and the checks that depend on it comes finish(). Callbacks are plain functions, so what
 * they share with a test is static.
 */
#include <gtest/gtest.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/lists.h>
#include <lumenfold/memory.h>

#include <random>

#include "support/control_sheet.h"

using namespace lumenfold;
using namespace lumenfold::platform;

namespace {

class Lists : public testing::Test {
 protected:
  // This body runs before the members are destroyed, so the list goes while its sheet still
  // exists. The handle may be null here, when no list was made or a test has given it up.
  ~Lists() override { ListDispose(list); }

  /// Shows five rows and a bit, 180 pixels wide.
  void make(const Rectangle& bounds, bool draws = true, std::int16_t definition = textCells,
            PointVH cellSize = {}) {
    // A test may call this several times, so the previous list goes first. On the first call, and
    // after a refused creation, the handle is null.
    ListDispose(list);
    list = ListCreate(&view, &bounds, cellSize, definition, sheet, draws, false, false, true);
    notices.clear();
    wantsOne = false;
    // The lambda becomes a function pointer and can't capture, hence the static members. A
    // beforeClick notice isn't recorded, so counts of notices leave it out; with wantsOne set, it
    // is answered by writing 0 through the parameter.
    ListSetNotifyProc(
        [](ListHandle, FourCharacterCode notice, void* parameter) {
          if (notice != listNotice::beforeClick) return notices.push_back(notice);
          if (wantsOne) *static_cast<std::int32_t*>(parameter) = 0;
        },
        list);
  }
  void makeFilled(std::int16_t rows, std::int16_t columns) {
    make({0, 0, rows, columns});
    ListCell cell{};
    // The first cell is filled before ListNextCell moves on, along the columns of a row and then
    // to the next row. That takes at least one row and one column to be there.
    do set(cell, "Cell " + std::to_string(cell.v) + "." + std::to_string(cell.h));
    while (ListNextCell(true, true, &cell, list));
  }

  void set(ListCell cell, const std::string& data) const {
    ListSetCellData(data.data(), static_cast<std::int16_t>(data.size()), cell, list);
  }
  std::string get(ListCell cell) const {
    char data[100];
    // Goes in as the room in the buffer and comes back as the length of the data.
    std::int16_t length = sizeof data;
    ListGetCellData(data, &length, cell, list);
    return {data, data + length};
  }
  /// In tens for the row, and ones for the column.
  std::vector<int> selection() const {
    std::vector<int> found;
    // The search begins at the cell itself, so the loop steps past each find to avoid finding it
    // again, and stops when there is no next cell. Row 3, column 1 gives 31, and row 28, column 0
    // gives 280.
    for (ListCell cell{}; ListGetSelectedCell(1, &cell, list);) {
      found.push_back(10 * cell.v + cell.h);
      if (!ListNextCell(true, true, &cell, list)) break;
    }
    return found;
  }
  LRESULT askBox(std::uint32_t message, WPARAM row = 0) const {
    // The native box is two levels down: the first child of the sheet's first child.
    return SendMessageA(GetWindow(GetWindow(sheet.native(), GW_CHILD), GW_CHILD), message, row, 0);
  }
  POINT line(int number, int h = 60) const { return sheet.at(h, 32 + 18 * number); }

  // Top, left, bottom, right. The height of 102 holds five rows of 18 and 12 pixels of a sixth.
  static constexpr Rectangle view{20, 20, 122, 200};
  static inline std::vector<FourCharacterCode> notices;
  static inline bool wantsOne;
  ControlSheet sheet;
  DesktopUser user;
  ListHandle list = nullptr;
};

}  // namespace

TEST_F(Lists, StayEqualToAVectorOfRows) {
  struct Cell {
    std::string data;
    bool selected = false;
  };
  // One column, then three columns without rows, then two columns whose numbers start at row 2 and
  // column 1, so that cell numbers and indexes into the model differ.
  for (const Rectangle bounds : {Rectangle{0, 0, 2, 1}, {0, 0, 0, 3}, {2, 1, 4, 3}}) {
    make(bounds, false);
    const int columns = bounds.right - bounds.left;
    std::vector rows(bounds.bottom - bounds.top, std::vector<Cell>(columns));
    std::mt19937 random(7);
    for (int step = 0; step < 300; ++step) {
      // Reaches size + 1, so some steps name a row behind the last. Changes of data or selection
      // there go to a model cell that is thrown away, because the list must ignore them.
      const int size = static_cast<int>(rows.size()), row = random() % (size + 2);
      const int column = random() % columns, count = random() % 3 + 1, deed = random() % 100;
      const ListCell cell{std::int16_t(bounds.top + row), std::int16_t(bounds.left + column)};
      Cell outside;
      Cell& model = row < size ? rows[row][column] : outside;
      const std::string data(random() % 6, static_cast<char>('a' + step % 26));
      if (deed < 18) {
        // Rows added too far down land at the end: with top 2, three rows and row 4, this is 3 and
        // the call returns 5.
        const int at = std::min(row, size);
        ASSERT_EQ(ListAddRows(count, cell.v, list), bounds.top + at);
        rows.insert(rows.begin() + at, count, std::vector<Cell>(columns));
      } else if (deed < 32) {
        ListDeleteRows(count, cell.v, list);
        // Both ends are clipped, as a deletion may run over the last row.
        rows.erase(rows.begin() + std::min(row, size), rows.begin() + std::min(row + count, size));
      } else if (deed < 33) {
        // A count of zero deletes all rows.
        ListDeleteRows(0, cell.v, list);
        rows.clear();
      } else if (deed < 65) {
        set(cell, model.data = data);
      } else if (deed < 75) {
        ListAddToCell(data.data(), data.size(), cell, list);
        model.data += data;
      } else {
        ListSelectCell(model.selected = count > 1, cell, list);
      }
      // The box counts the rows above the bounds too: two rows that begin at 2 make 4.
      ASSERT_EQ(askBox(LB_GETCOUNT), bounds.top + std::ssize(rows));
      ListCell at{bounds.top, bounds.left};
      for (const std::vector<Cell>& cells : rows)
        for (const Cell& each : cells) {
          ASSERT_EQ(get(at), each.data) << step;
          ASSERT_EQ(ListGetSelectedCell(0, &at, list), each.selected) << step;
          // The box's own selection is compared only in lists of one column.
          if (columns == 1) {
            ASSERT_EQ(askBox(LB_GETSEL, at.v), each.selected);
          }
          ASSERT_EQ(ListNextCell(true, true, &at, list), &each != &rows.back().back());
        }
    }
  }
}

TEST_F(Lists, RefuseWhatTheirRecordCantHold) {
  // Negative numbers are refused, and so are 200 times 200 cells.
  for (const Rectangle bounds : {Rectangle{-1, 0, 3, 1}, {0, -1, 3, 1}, {0, 0, 200, 200}}) {
    make(bounds);
    EXPECT_EQ(list, nullptr);
  }
  make({0, 0, 1, 200});
  // The view's 180 pixels don't give 200 columns a whole pixel each, yet a cell is at least 1
  // wide.
  EXPECT_EQ((*list)->cellSize, (PointVH{18, 1}));
  EXPECT_EQ(ListAddRows(200, 0, list), -1);
  user.click(line(0));
  user.finish();
  set({0, 0}, std::string(32760, 'x'));
  set({0, 1}, "seven..");
  set({0, 1}, "eight...");
  // The first cell's 32760 bytes and these 7 make 32767, the most a 16-bit length holds. One byte
  // more was refused, and the cell kept what it had.
  EXPECT_EQ(get({0, 1}), "seven..");
  EXPECT_TRUE(selection().empty());
  std::int16_t offset = 0, length = 0;
  ListFindCell(&offset, &length, {1, 0}, list);
  EXPECT_EQ(length, -1);
}

TEST_F(Lists, AreSelectedByMouseAndKeys) {
  makeFilled(30, 1);
  user.click(line(1)).hold(VK_SHIFT).click(line(3)).letGo(VK_SHIFT);
  user.hold(VK_CONTROL).click(line(2)).letGo(VK_CONTROL);
  user.finish();
  // Shift extended row 1 to rows 1 to 3, and Control took row 2 out again.
  EXPECT_EQ(selection(), (std::vector{10, 30}));
  EXPECT_EQ(ListLastClick(list), (ListCell{3, 0}));
  EXPECT_EQ(sheet.pixel(150, 50), sheet.shown(COLOR_HIGHLIGHT));
  EXPECT_EQ(sheet.pixel(150, 68), 0xFFFFFFu);
  user.key(VK_END).key(VK_UP, {VK_SHIFT});
  user.finish();
  EXPECT_EQ(selection(), (std::vector{280, 290}));
  // Three clicks and two keys make five notices.
  EXPECT_EQ(notices, std::vector(5, listNotice::selectionChanged));

  user.click(sheet.at(205, 30)).doubleClick(line(0));
  user.finish();  // the bar's upper arrow
  EXPECT_EQ(selection(), std::vector{240});
  EXPECT_EQ(notices.back(), listNotice::doubleClick);
  wantsOne = true;
  // Shift would extend the selection, but the answer to beforeClick leaves row 27 alone.
  user.hold(VK_SHIFT).click(line(3)).letGo(VK_SHIFT);
  user.finish();
  EXPECT_EQ(selection(), std::vector{270});

  user.key(VK_HOME);
  user.finish();
  ListSelectCell(false, {0, 0}, list);
  ListSelectCell(true, {12, 0}, list);
  ListScrollToSelection(list);
  Rectangle area{};
  ListCellRect(&area, {12, 0}, list);
  EXPECT_EQ(area, (Rectangle{20, 20, 38, 200}));
  EXPECT_EQ(sheet.pixel(150, 30), sheet.shown(COLOR_HIGHLIGHT));
}

TEST_F(Lists, BringTheSelectionWhollyIntoView) {
  makeFilled(30, 1);
  ListCell selected{};
  // The rows ask for small and large moves both ways. Row 5 comes first because at the start only
  // 12 of its pixels show.
  for (const std::int16_t row : {5, 6, 4, 29, 23, 0, 7, 12, 28}) {
    ListSelectCell(false, selected, list);
    ListSelectCell(true, selected = {row, 0}, list);
    ListScrollToSelection(list);
    RECT area{}, client{};
    const HWND box = GetWindow(GetWindow(sheet.native(), GW_CHILD), GW_CHILD);
    GetClientRect(box, &client);
    SendMessageA(box, LB_GETITEMRECT, row, toWord(&area));
    EXPECT_TRUE(area.top >= 0 && area.bottom <= client.bottom) << row;
  }
  make({0, 0, 30, 1}, true, textCells, {-1, -1});
  ListSelectCell(true, {20, 0}, list);
  ListScrollToSelection(list);
  EXPECT_LE(askBox(LB_GETTOPINDEX), 20);
}

TEST_F(Lists, ScrollSidewaysToColumnsThatDontFit) {
  constexpr Rectangle bounds{0, 0, 3, 5};
  // Made without make(), for the wider cells and the bar below the view. Five columns of 60 need
  // 300 pixels and the view has 180.
  list = ListCreate(&view, &bounds, {18, 60}, textCells, sheet, true, false, true, true);
  for (std::int16_t column = 0; column < bounds.right; ++column)
    set({0, column}, "Cell " + std::to_string(column));
  const POINT rightArrow = sheet.at(190, 127), leftArrow = sheet.at(30, 127);
  user.click(line(0, 50));
  user.finish();
  EXPECT_EQ(selection(), std::vector{0});
  const std::vector<std::uint32_t> first = sheet.pixels(view);
  // Three steps bring column 3 to the left edge, so column 4 covers 80 to 140 and the click at 110
  // hits it.
  user.click(rightArrow).click(rightArrow).click(rightArrow).click(line(0, 50 + 60));
  user.finish();
  EXPECT_EQ(selection(), std::vector{4});
  Rectangle area{};
  ListCellRect(&area, {0, 4}, list);
  EXPECT_EQ(area, (Rectangle{20, 80, 38, 140}));
  EXPECT_EQ(sheet.pixel(136, 24), sheet.shown(COLOR_HIGHLIGHT));
  user.click(leftArrow).click(leftArrow).click(leftArrow).click(line(0, 50));
  user.finish();
  EXPECT_TRUE(sheet.pixels(view) == first);
  ListSelectCell(false, {0, 0}, list);
  ListSelectCell(true, {2, 4}, list);
  ListScrollToSelection(list);
  ListCellRect(&area, {2, 4}, list);
  EXPECT_TRUE(area.left >= view.left && area.right <= view.right);
}

TEST_F(Lists, DrawOnlyWhatShowsAndHasChanged) {
  static int drawn;
  make({0, 0, 0, 1});
  ListSetDefinition(
      [](std::int16_t message, bool, const Rectangle*, ListCell, std::int16_t, std::int16_t,
         ListHandle) {
        drawn += message == listMessage::drawCell;
        return 0;
      },
      list);
  drawn = 0;
  constexpr std::int16_t rows = 500, rowsInView = 6;
  // ListAddRows returns the number of the new row, which is the cell to fill.
  for (std::int16_t row = 0; row < rows; ++row) set({ListAddRows(1, row, list), 0}, "x");
  EXPECT_LE(drawn, rowsInView * rowsInView);
  // Lets pending drawing happen now, so that it isn't counted with the selections below.
  dispatchMessages();
  drawn = 0;
  for (std::int16_t row = 0; row < rows; ++row) ListSelectCell(true, {row, 0}, list);
  // Five whole rows and the cut one are drawn, though all 500 become selected.
  EXPECT_EQ(drawn, rowsInView);
  EXPECT_EQ(std::ssize(selection()), rows);
}

TEST_F(Lists, WithColumnsSelectSingleCells) {
  makeFilled(30, 3);
  ListClearCell({2, 1}, list);
  // Columns are 60 wide, so 110 is in column 1. The last click meets the cleared cell, which
  // leaves the selection at 31 and sends no third notice.
  user.click(line(0, 170)).click(line(3, 110)).click(line(2, 110));
  user.finish();
  EXPECT_EQ(selection(), std::vector{31});
  EXPECT_EQ(notices.size(), 2u);
  EXPECT_EQ(sheet.pixel(138, 86), sheet.shown(COLOR_HIGHLIGHT));
  EXPECT_EQ(sheet.pixel(78, 86), 0xFFFFFFu);
  user.click(sheet.at(205, 112)).doubleClick(line(4, 40));
  user.finish();
  EXPECT_EQ(selection(), std::vector{50});
  EXPECT_EQ(notices.back(), listNotice::doubleClick);
  SetFocus(GetWindow(GetWindow(sheet.native(), GW_CHILD), GW_CHILD));
  user.key(VK_END);
  user.finish();
  EXPECT_EQ(selection(), std::vector{290});
}

TEST_F(Lists, MayBeDisposedOfInEachNotice) {
  static int rest;
  static ListHandle shown;
  for (const std::int16_t columns : {1, 2}) {
    int notice = 0;
    // Each round disposes of the list one notice later than the round before. The loop ends when a
    // round sends too few notices to reach the disposal, so a count above 6 means at least six
    // notices were tried.
    do {
      makeFilled(3, columns);
      rest = ++notice;
      shown = list;
      ListSetNotifyProc(
          [](ListHandle, FourCharacterCode, void*) {
            if (--rest == 0) ListDispose(std::exchange(shown, nullptr));
          },
          list);
      user.click(line(0)).click(line(1)).key(VK_DOWN);
      user.finish();
      // Null after a disposal, which keeps makeFilled() and the destructor from disposing of the
      // list a second time.
      list = shown;
    } while (!list);
    EXPECT_GT(notice, 6) << columns;
  }
}

TEST_F(Lists, WithColumnsTakeTheArrowKeysOnceTheyAreClicked) {
  for (const std::uint8_t flags : {std::uint8_t{0}, listSelection::onlyOne}) {
    SCOPED_TRACE(int{flags});
    makeFilled(30, 3);
    (*list)->selectionFlags = flags;
    const OwnedInstance onTop(OpenFirstMatchingInstance(listComponentType, listComponentType));
    ListViewCreate(onTop, list);
    user.click(line(3, 110)).key(VK_DOWN);
    user.finish();
    EXPECT_EQ(selection(), std::vector{41});
    EXPECT_EQ(sheet.pixel(138, 104), sheet.shown(COLOR_HIGHLIGHT));
    EXPECT_EQ(sheet.pixel(138, 86), 0xFFFFFFu);
    user.key(VK_UP, {VK_SHIFT}).key(VK_UP, {VK_SHIFT}).click(line(1, 40));
    user.finish();
    EXPECT_EQ(selection(), std::vector{10}) << "and give up what they have selected";
    // Selected by a call, not by the mouse; the next click has to clear this cell as well.
    ListSelectCell(true, {3, 1}, list);
    user.click(line(0, 40));
    user.finish();
    EXPECT_EQ(selection(), std::vector{0});
    for (const std::int16_t v : {50, 86}) EXPECT_EQ(sheet.pixel(138, v), 0xFFFFFFu) << v;
  }
}

TEST_F(Lists, AViewThatIsMadeLaterKnowsTheSelectionFlags) {
  // The unary plus turns both constants into int, so that the two pairs have one type.
  for (const auto& [flags, expected] : {std::pair{+listSelection::onlyOne, std::vector{30}},
                                        {+listSelection::clicksToggle, {10, 30}}}) {
    makeFilled(5, 1);
    (*list)->selectionFlags = static_cast<std::uint8_t>(flags);
    const OwnedInstance onTop(OpenFirstMatchingInstance(listComponentType, listComponentType));
    ListViewCreate(onTop, list);
    user.click(line(1)).click(line(3));
    user.finish();
    ListViewEnable(onTop, false);
    user.click(line(2));
    user.finish();
    EXPECT_EQ(selection(), expected);
  }
}

TEST_F(Lists, DrawPicturesOrWhatTheClientWants) {
  const Handle image = AllocateClearedHandle(128);
  // The first half of the image's bytes is set, so its upper part is black at 40 and its lower
  // part white at 56.
  std::memset(*image, 0xFF, 64);
  std::string data(pictureCellLabel, 0);
  std::memcpy(data.data(), &image, sizeof image);
  make({0, 0, 2, 1}, true, pictureCells, {60, 0});
  for (const std::int16_t row : {0, 1}) set({row, 0}, data + "\5Label");
  ListSelectCell(true, {1, 0}, list);
  EXPECT_EQ(sheet.pixel(110, 40), 0u);
  EXPECT_EQ(sheet.pixel(110, 56), 0xFFFFFFu);
  EXPECT_EQ(sheet.pixel(110, 116), sheet.shown(COLOR_HIGHLIGHT));
  // The second cell reaches down to 140, but the view ends at 122 and nothing may be drawn below
  // it.
  EXPECT_TRUE(sheet.isBlank({122, 20, 150, 200}));

  ListSetDefinition(
      [](std::int16_t message, bool, const Rectangle*, ListCell, std::int16_t, std::int16_t,
         ListHandle drawn) {
        // Paints the whole window on purpose: only the cell being drawn may turn black, as the two
        // pixels below show.
        if (message == listMessage::drawCell) PaintRectangle(&(*drawn)->window->portRect);
        return 0;
      },
      list);
  set({0, 0}, "x");
  EXPECT_EQ(sheet.pixel(40, 40), 0u);
  EXPECT_NE(sheet.pixel(40, 100), 0u);
  // The cells hold just the image's handle, so the test destroys the image itself, after the list
  // that draws it.
  ListDispose(std::exchange(list, nullptr));
  DestroyHandle(image);
}
