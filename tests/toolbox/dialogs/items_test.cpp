// Making dialogs, and the operations on their items.

#include <lumenfold/dialogs.h>

#include "support/belongings.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/handles.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

constexpr char resources[] = R"(
dialog 128 "Items" { bounds 100 100 300 300 window 1 hidden }
items 128 {
  button 10 10 34 70 "OK"
  disabled checkbox 40 10 60 90 "Loop"
  text 70 20 86 190 "^1 ^1 ^0^3"
  edit 100 10 120 90 "Name"
  control 130 10 135 15 128
  control 160 10 180 50 999
  disabled user 160 100 180 190
}
control 128 "Group" { bounds 500 500 520 580 value 3 minimum 2 maximum 9 definition 160 hidden }
control 129 "" { bounds 0 0 20 20 definition 3 }
data 'CNTL' 130 { shorts 0 0 20 20 0 256 1 0 0 }

items 200 { user 5 5 25 45  user 30 50 60 230 }
items 201 { }
items 202 { button 5 5 30 45 "Made"  control 0 0 9 9 129 }
items 203 { control 5 5 15 15 130 }

dialog 300 "" { bounds 0 0 101 201 window 1 items 201 position 0x280A hidden }
dialog 301 "" { bounds 0 0 100 200 window 1 items 201 position 0xB00A hidden }
dialog 302 "" { bounds 7 9 100 200 window 1 items 201 position 0x380A hidden }
dialog 303 "" { bounds 7 9 100 200 items 999 }
data 'DLOG' 304 { shorts 0 0 50 50 1 0 0 0 0 }
)";

class Items : public testing::Test {
 protected:
  Items() { remake(); }
  ~Items() override { DialogDispose(dialog); }

  // Parameter texts go in when the dialog is made, and items appended in one case would stay for
  // the next, so tests make it anew. The first call disposes of null.
  void remake() {
    DialogDispose(dialog);
    dialog = DialogCreateFromResource(128, nullptr, inFront);
  }
  void append(std::int16_t id, int method) {
    DialogAppendItems(dialog, LoadResourceById("DITL"_4cc, id), static_cast<std::int16_t>(method));
  }
  std::int16_t kindOf(std::int16_t item) {
    std::int16_t kind = -1;
    DialogGetItemInfo(dialog, item, &kind, nullptr, nullptr);
    return kind;
  }
  const ToolboxControl& record(int item) { return **itemControl(dialog, item); }

  CompiledResources file{resources};
  ToolboxDialog* dialog = nullptr;
};

TEST_F(Items, BecomeControlsOfTheirKinds) {
  // 0x80 marks a disabled item: 0x85 is the check box, 5, with that bit. Item 6 names a control
  // that isn't there; it keeps its kind 7, but gets the definition of a user item.
  struct {
    std::int16_t kind, definition, hilite;
  } constexpr expected[] = {{4, 0, 0},   {0x85, 1, 255}, {8, 256, 0},   {16, 272, 0},
                            {7, 160, 0}, {7, 304, 0},    {0x80, 304, 0}};
  ASSERT_EQ(DialogCountItems(dialog), std::ssize(expected));
  for (std::int16_t item = 1; const auto& each : expected) {
    EXPECT_EQ(kindOf(item), each.kind) << item;
    EXPECT_EQ(record(item).definitionId, each.definition) << item;
    EXPECT_EQ(record(item).hilite, each.hilite) << item;
    ++item;
  }
  const ToolboxControl group = record(5);
  // The item gives the corner and the control its size: 20 by 80 from 130, 10 ends at 150, 90.
  EXPECT_EQ(group.rectangle, (Rectangle{130, 10, 150, 90}));
  EXPECT_EQ(
      std::tuple(group.minimum, group.value, group.maximum, group.visible, textOf(group.title)),
      std::tuple(2, 3, 9, 0, "Group"));
  EXPECT_EQ(dialog->portRect, (Rectangle{0, 0, 200, 200}));
  EXPECT_EQ(kindOf(8), -1);
  EXPECT_EQ(DialogGetItemControl(dialog, 0, nullptr), 1);
  EXPECT_EQ(DialogFindItem(dialog, {10, 10}), 0);
  EXPECT_EQ(DialogFindItem(dialog, {10, 70}), -1);
}

TEST_F(Items, StaticTextsTakeEachParameterOnce) {
  // The second text is a plain literal that begins with p, not with a length; it comes out as
  // "one".
  DialogSetParamTexts(CountedString("zero"), reinterpret_cast<ConstCountedText>("pone"), nullptr,
                      nullptr);
  remake();
  // The text is "^1 ^1 ^0^3". Only the first ^1 is replaced, and the null for ^3 leaves nothing.
  EXPECT_EQ(itemText(dialog, 3), "one ^1 zero");
  DialogSetParamTexts(nullptr, CountedString("Film ^2"), CountedString("two"), nullptr);
  remake();
  // What has been put in isn't searched again, so its ^2 stays. The null for ^0 takes the earlier
  // "zero" away.
  EXPECT_EQ(itemText(dialog, 3), "Film ^2 ^1 ");
  DialogSetParamTexts(nullptr, CountedString(std::string(255, 'x')), nullptr, nullptr);
  remake();
  EXPECT_EQ(itemText(dialog, 3), std::string(255, 'x'));
}

TEST_F(Items, ReadBackAsTheyWereWritten) {
  const CompiledResources more(R"(
    dialog 400 "Öl & Maß" { bounds 0 0 100 200 hidden }
    items 400 { text 5 5 20 190 "Öl & Maß" edit 40 5 60 190 "Öl & Maß" button 70 5 90 100 "Öl & Maß" })");
  // One byte is expected for each character, and the ampersand must stay an ordinary character in
  // titles.
  const std::string text = "\xD6l & Ma\xDF";
  ToolboxDialog* const made = DialogCreateFromResource(400, nullptr, inFront);
  char title[100];
  platform::GetWindowTextA(GetNativeWindowHandle(made), title, sizeof title);
  EXPECT_EQ(title, text);
  CountedString buttonTitle;
  ControlGetTitle(itemControl(made, 3), buttonTitle);
  EXPECT_EQ(buttonTitle.view(), text);
  for (const int item : {1, 2}) EXPECT_EQ(itemText(made, item), text);
  DialogDispose(made);
}

TEST_F(Items, AreAppendedWhereTheMethodSays) {
  struct {
    std::int16_t list;
    int method;
    PointVH lastCorner, size;
  } constexpr cases[] = {
      {200, 0, {30, 50}, {200, 230}},   {200, 1, {30, 200}, {200, 390}},
      {200, 2, {200, 50}, {240, 200}},  {200, 1002, {200, 50}, {200, 200}},
      {200, -3, {70, 20}, {200, 200}},  {201, 1, {160, 100}, {200, 200}},
      {202, 2, {160, 100}, {200, 200}},  // its second control is refused, and the first goes too
  };
  // The last item of list 200 is 30 high and 180 wide. Method 1 sets its left side at the old
  // edge, 200; it ends at 380 and the port grows to 390. Method 2 does the same downwards: 200,
  // 230, 240. Method 1002 places it alike but leaves the size, and -3 puts it on the corner of
  // item 3.
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::Message() << each.list << " by " << each.method);
    remake();
    append(each.list, each.method);
    const Rectangle last = itemBounds(dialog, DialogCountItems(dialog));
    EXPECT_EQ((PointVH{last.top, last.left}), each.lastCorner);
    EXPECT_EQ((PointVH{dialog->portRect.bottom, dialog->portRect.right}), each.size);
    EXPECT_EQ(record(DialogCountItems(dialog)).next, nullptr);
  }
  // Seven items are left from the last case; a negative count takes none away, and one that is too
  // large takes all.
  DialogShortenItems(dialog, -1);
  DialogShortenItems(dialog, 2);
  EXPECT_EQ(DialogCountItems(dialog), 5);
  DialogShortenItems(dialog, 100);
  EXPECT_EQ(DialogCountItems(dialog), 0);
  EXPECT_EQ(dialog->firstControl, nullptr);
}

TEST_F(Items, AreChangedByTheirInfo) {
  const Rectangle place{50, 100, 80, 180};
  // The kind is given without the disabled bit, so the item becomes active: its hilite goes from
  // 255 to 0.
  DialogSetItemInfo(dialog, 2, itemKind::checkBox, itemControl(dialog, 2), &place);
  EXPECT_EQ(std::tuple(kindOf(2), record(2).hilite, record(2).rectangle, record(2).visible != 0),
            std::tuple(5, 0, place, true));

  static std::vector<int> drawn;
  const UserItemProc draw = [](ToolboxWindow*, std::int16_t item) { drawn.push_back(item); };
  for (const std::int16_t item : {3, 7}) {  // a text becomes a user item
    const Rectangle bounds = itemBounds(dialog, item);
    DialogSetItemInfo(dialog, item, itemKind::user, draw, &bounds);
    EXPECT_EQ(std::tuple(record(item).definitionId, record(item).rectangle),
              std::tuple(304, bounds));
  }
  ShowWindowRecord(dialog);
  dispatchMessages();
  DialogHideItem(dialog, 7);
  // Showing the dialog has drawn items already; only the update asked for below counts, and it
  // passes over the hidden item 7.
  drawn.clear();
  DialogUpdateItems(dialog, dialog->visibleRegion);
  EXPECT_EQ(drawn, std::vector{3});

  DialogSetDefaultItem(dialog, 2);
  DialogSetDefaultItem(dialog, 8);
  EXPECT_EQ(dialog->defaultItem, 2);
}

TEST_F(Items, PositionCodesPlaceTheFrame) {
  const TestWindow front({50, 20, 150, 120}, windowFrame::dialog);
  const auto corner = [](std::int16_t id) {
    ToolboxDialog* const placed = DialogCreateFromResource(id, nullptr, inFront);
    platform::RECT frame{};
    platform::GetWindowRect(GetNativeWindowHandle(placed), &frame);
    DialogDispose(placed);
    return std::pair(frame.left, frame.top);
  };
  EXPECT_EQ(corner(301), std::pair(10, 50 + 3 + 2));  // it would begin left of the screen
  // Half of the odd sizes 201 and 101 is rounded down, to 100 and 50. The pair is left, top, the
  // other way round than in the resource.
  EXPECT_EQ(corner(300), std::pair(512 - 100, 384 - 50));
  EXPECT_EQ(corner(302), std::pair(9, 7));
}

TEST_F(Items, ShortResourcesCountAsMissing) {
  for (const std::int16_t id : {303, 304, 999})
    EXPECT_EQ(DialogCreateFromResource(id, nullptr, inFront), nullptr) << id;
  append(203, 0);
  // Control 130 is too short, so a user item takes its place. List 202, by contrast, is refused as
  // a whole.
  EXPECT_EQ(record(8).definitionId, controlDefinition::userItem);
  const Handle cut = newHandle(contentsOf(LoadResourceById("DITL"_4cc, 200)).substr(0, 25));
  DialogAppendItems(dialog, cut, 0);
  // Item 8 came from list 203. The 25 bytes hold the first item of list 200 whole and end within
  // the second, so one more is added.
  EXPECT_EQ(DialogCountItems(dialog), 9);
  DestroyHandle(cut);
}

TEST_F(Items, ClosingAndDisposingFreeEverythingOnce) {
  const auto before = belongings();
  DialogClose(dialog);
  DialogClose(dialog);
  remake();
  EXPECT_EQ(belongings(), before);

  ToolboxDialog storage;
  std::memset(&storage, 0xAB, sizeof storage);
  ASSERT_EQ(DialogCreateFromResource(128, &storage, inFront), &storage);
  EXPECT_EQ(storage.defaultItem, 0);
  DialogDispose(&storage);
  // The record is the test's own, so it can still be read after DialogDispose; its item list is
  // destroyed by hand.
  DestroyHandle(storage.itemList);
  EXPECT_EQ(belongings(), before);
}

}  // namespace
}  // namespace lumenfold
