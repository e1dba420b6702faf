/*
 * Builds dialogs from parameter descriptions, works them as a user would and compares the values
 * that come back. A shared fixture owns the dialog, the value container and the dialog's state; a
 * description is filled in first, then built into items, and the user's steps are queued before
 * the modal loop that plays them. A second fixture adds an effect that records the frames it is
 * asked for, and a replacement drag service passes drops to the dialog. The conversions between
 * values and control settings are tested without a dialog.
 */
#include "controller/atom_dialogs/atom_dialog.h"

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cmath>

#include "controller/atom_dialogs/conversions.h"
#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/pictures.h"
#include "controller/editing/dragging.h"
#include "support/atom_descriptions.h"
#include "support/beeps.h"
#include "support/belongings.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/handles.h"
#include "support/screenshots.h"
#include "support/stand_ins.h"
#include "support/test_codec.h"

namespace lumenfold {
namespace {

using stored::longs;
// The items the dialog has before a description is built into it; building adds more, so disposal
// has to bring the count back to 3.
constexpr std::int16_t ok = 1, pane = 2, previewItem = 3;
// Top, left, bottom and right: the pane is 456 wide, and the layout test counts its positions from
// 42, 172 and 628.
constexpr Rectangle paneBounds{42, 172, 358, 628};
constexpr RGBTriple green{0, 0xFFFF, 0}, blue{0, 0, 0xFFFF};

std::string plainPicture(const RGBTriple& color) {
  AtomBytes picture;
  recordPlainPicture(color, &picture);
  return {picture.begin(), picture.end()};
}

class AtomDialog : public testing::Test {
 protected:
  AtomDialog() {
    RegisterMovieClient();
    AtomContainerNew(values.place());
    state.values = values;
    // The modal loop's filter is handed the dialog and not its state, so the dialog carries the
    // state's address.
    dialog->unused = toWord(&state);
    DialogSetDefaultItem(dialog, ok);
    SetCurrentPort(dialog);
    GetPortFontMetrics(&font);
  }
  ~AtomDialog() override {
    // What was built from the description goes while the dialog still exists. Several tests
    // dispose of the state themselves, so this may be a repeated call.
    AtomDialogDispose(dialog, state);
    DialogDispose(dialog);
    UnregisterMovieClient();
  }

  ErrorCode build() {
    // Values already in the container survive this: when APairOfEqualValuesIsOneValue builds a
    // second time, the opacity is still 8.
    EXPECT_EQ(AtomDialogFillDefaults(description, values), noError);
    return AtomDialogBuild(dialog, description, state);
  }
  void buildEveryKind() {
    describeEveryKind(description);
    ASSERT_EQ(build(), noError);
    ShowWindowRecord(dialog);
  }

  /// The loop of an effect's dialog, until the user's steps are taken.
  void run() {
    // It has no captures, so it can't reach the fixture and finds the state through the dialog.
    // Null events are what keeps the previews running.
    const ModalFilter idle = [](ToolboxDialog* shown, ToolboxEvent* event, std::int16_t*) {
      if (event->what == nullEvent) AtomDialogIdle(*atomDialogStateOf(shown));
      return false;
    };
    // OK is clicked after whatever the test has queued, so the steps have to be queued before
    // run() is called.
    user.wait(200).clickAt(dialogItem(ok));
    user.during([&] {
      // The comma runs the dialog before hitItem is tested, so the hit on OK ends the loop without
      // being handled.
      while (DialogRunModal(idle, &state.hitItem), state.hitItem != ok) {
        // Menu rows count from 1 and pages from 0: row 2 shows page 1.
        if (state.hitItem == state.pagePopUpItem)
          AtomDialogShowPage(dialog, state, DialogItemRef(dialog, state.hitItem).value() - 1);
        AtomDialogHandleHit(dialog, state);
      }
    });
    EXPECT_EQ(AtomDialogReadValues(dialog, state, values), noError);
  }

  // Gives 0 if no parameter has the ID or if it has no item for that side, as with the end side
  // under singleValuesOnly. Should an ID occur twice, the later parameter counts.
  int numberOf(AtomId id, PairSide side = startSide) {
    int item = 0;
    AtomDialogWalkParameters(state.parameters, [&](const AtomParameter& each) {
      if (each.id == id) item = each.items[side];
      return noError;
    });
    return item;
  }
  // The last argument steps to neighbouring items: 2 is the third radio button of a group, -1 the
  // label before a field.
  DialogItemRef item(AtomId id, PairSide side = startSide, int after = 0) {
    return {dialog, numberOf(id, side) + after};
  }
  void click(AtomId id, PairSide side = startSide, int after = 0) {
    user.clickAt(dialogItem(numberOf(id, side) + after));
  }
  std::uint32_t pixelOf(int number) {
    const platform::POINT middle = itemMiddle(dialog, number);
    return platform::desktop::picture().at(middle.x, middle.y);
  }

  /// Its data, or its children's behind their types.
  std::string valueOf(AtomId id) {
    const auto dataOf = [&](AtomReference atom) {
      return std::string(charactersOf(dataOfAtom(values, atom)));
    };
    // A single value gives its bare data. A pair such as 8 and 100 gives twnt and the data type 2,
    // then data and both numbers; a pair of texts has one data child for each text.
    const AtomReference atom = AtomFindChildById(values, rootAtom, "valu"_4cc, id, nullptr);
    std::string text = dataOf(atom);
    FourCharacterCode type = 0;
    AtomId childId = 0;
    for (AtomReference child = 0; AtomGetNextChild(values, atom, child, &child), child;) {
      AtomGetTypeAndId(values, child, &type, &childId);
      text += longs({type}) + dataOf(child);
    }
    return text;
  }

  DesktopUser user;
  Beeps beeps;
  // Members are made in the order of declaration: the dialog comes from a resource, so the
  // resources must stand before it.
  const CompiledResources resources{atomDialogResources};
  ToolboxDialog* const dialog = DialogCreateFromResource(500, nullptr, inFront);
  FontInfo font{};
  ParameterDescription description;
  OwnedHandle values;
  AtomDialogState state{.paneItem = pane, .dropBaseItem = previewItem};
};

TEST_F(AtomDialog, ShowingAndReadingBackChangesNoValue) {
  state.selectsFirstField = true;
  buildEveryKind();
  const std::string before = contentsOf(values);
  EXPECT_EQ(state.firstEditItem, numberOf(ripple::count));
  EXPECT_EQ(item(ripple::speed).text(), "0.25");
  EXPECT_EQ(item(ripple::phase).text(), "22.125");
  EXPECT_EQ(item(ripple::caption, endSide).text(), "Storm");
  EXPECT_EQ(item(ripple::shape).chosenText(), "Squares");
  EXPECT_EQ(item(ripple::font).value(), 3);
  EXPECT_EQ(item(ripple::edges, startSide, 2).value(), 1);
  const LevelSliderState slider = **levelSliderOf(item(ripple::strength, endSide));
  EXPECT_EQ(std::tuple(slider.value, slider.maximum), std::tuple(75 << 16, 100 << 16));

  const DialogItemRef pages(dialog, state.pagePopUpItem);
  ASSERT_EQ(MenuCountItems(pages.menu()), 2);
  EXPECT_EQ(pages.chosenText(), "Rings spread from the middle, Waves");
  user.wait(500).then([&] { EXPECT_EQ(pixelOf(numberOf(ripple::color)), 0xFF8000u); });
  user.clickAt(dialogItem(state.pagePopUpItem)).clickAt(popUpRow(state.pagePopUpItem, 2));
  user.wait(500).then([&] {
    EXPECT_FALSE((*item(ripple::count).control())->visible);
    EXPECT_EQ(pixelOf(numberOf(ripple::backdrop, endSide)), 0xFF8000u);
  });
  run();
  EXPECT_EQ(state.currentPage, 1);
  EXPECT_EQ(contentsOf(values), before);
  EXPECT_EQ(beeps.count, 0);
}

TEST_F(AtomDialog, TheUsersSettingsBecomeValues) {
  buildEveryKind();
  click(ripple::edges, startSide, 3);
  click(ripple::shape);
  user.clickAt(popUpRow(numberOf(ripple::shape), 3));
  click(ripple::color, endSide);
  // Red, green and blue of the new end colour. In the value they become 0000 FFFF 0000, which
  // follows the FFFF 8000 0000 of the start side, hence the three longs expected below.
  user.type("0\t255\t0\n");
  click(ripple::strength);
  click(ripple::count);
  user.key(platform::VK_END).type("34");
  click(ripple::tinted);
  click(ripple::color);  // it is inactive now
  user.wait(300).then([&] { saveScreenshot("atom_dialog_inactive", dialog); });
  run();
  EXPECT_EQ(valueOf(ripple::edges), longs({8}));
  EXPECT_EQ(valueOf(ripple::shape), longs({30}));
  EXPECT_EQ(valueOf(ripple::color),
            "twnt" + longs({8}) + "data" + longs({0xFFFF8000, 0, 0xFFFF0000}));
  // The word twnt, the data type and the word data take 12 bytes, so this is the start value.
  // 0x4000 is 0.25 in 16.16, and after the click on the slider it must be something else.
  EXPECT_NE(valueOf(ripple::strength).substr(12, 4), longs({0x4000}));
  EXPECT_EQ(valueOf(ripple::tinted), longs({0x12}));
  EXPECT_EQ(valueOf(ripple::count), longs({500}));
  EXPECT_EQ(item(ripple::count).text(), "500");
  EXPECT_EQ(beeps.count, 1);
}

TEST_F(AtomDialog, APairOfEqualValuesIsOneValue) {
  buildEveryKind();
  const auto valueAfter = [&](AtomId id, const char* start, const char* end) {
    item(id).setText(start);
    item(id, endSide).setText(end);
    EXPECT_EQ(AtomDialogReadValues(dialog, state, values), noError);
    return valueOf(id);
  };
  // Blanks and a sign make no difference: "7" and " +7" are equal numbers, so one value is stored,
  // without twnt.
  EXPECT_EQ(valueAfter(ripple::opacity, "7", " +7"), longs({7}));
  // 99999999999 doesn't fit in 32 bits; it has to come back as 100 and not as some remainder.
  EXPECT_EQ(valueAfter(ripple::opacity, "8", "99999999999"),
            "twnt" + longs({2}) + "data" + longs({8, 100}));
  EXPECT_EQ(valueAfter(ripple::caption, "one", "one"), counted("one"));
  EXPECT_EQ(valueAfter(ripple::caption, "one", ""),
            "twntatomdata" + counted("one") + "data" + counted(""));

  AtomDialogDispose(dialog, state);
  state.flags = singleValuesOnly;
  ASSERT_EQ(build(), noError);
  EXPECT_EQ(numberOf(ripple::opacity, endSide), 0);
  AtomDialogReadValues(dialog, state, values);
  EXPECT_EQ(valueOf(ripple::opacity), longs({8}));
}

TEST_F(AtomDialog, TextsScrollInOneLineAndWrapInSeveral) {
  const std::string text = "The quick brown fox jumps over the lazy dog";
  description.add({"edit", "Line", "text"_4cc, longs({8, 0}), counted("")});
  description.add({"edit", "Lines", "text"_4cc, longs({8, 2}), counted("one\rtwo"),
                   counted(text + text + text)});
  ASSERT_EQ(build(), noError);
  ShowWindowRecord(dialog);
  user.wait(300);
  click(1);
  user.type(text).wait(100).then([&] { saveScreenshot("atom_dialog_texts", dialog); });
  user.key(platform::VK_TAB).then([&] { EXPECT_EQ(dialog->currentEditItem + 1, numberOf(2)); });
  user.then([&] {
    const Rectangle field = item(2, endSide).bounds();
    const platform::POINT secondLine =
        pointIn(dialog, {static_cast<std::int16_t>(field.top + 24), field.left});
    const platform::desktop::Image screen = platform::desktop::picture();
    // Looks at 100 pixels in a row, 24 below the top of the field. If fewer than 100 are white,
    // something is drawn on the second line, so the text has wrapped.
    const auto row = screen.pixels.begin() + secondLine.y * screen.width + secondLine.x;
    EXPECT_LT(std::count(row + 2, row + 102, 0xFFFFFFu), 100);
  });
  run();
  EXPECT_EQ(valueOf(1), counted(text));
  EXPECT_EQ(valueOf(2),
            "twntatomdata" + counted("one\rtwo") + "data" + counted(text + text + text));
}

TEST_F(AtomDialog, DependentsFollowTheirComparison) {
  description.addList(1, {"a", "b", "c"}, 0, 1);
  description.add(
      {.kind = "divi", .members = {{"long", "Field", 2, longs({0, 9, 0}), longs({3})}}});
  // One sign for each setting 0, 1 and 2. In turn the field is active at 1, at everything but 1,
  // from 1 up, and up to 1.
  const char* const activeAt[] = {"-+-", "+-+", "-++", "++-"};
  for (std::uint32_t comparison = 0; comparison < 4; ++comparison)
    description.add({comparison % 2 ? "radi" : "cntl", "", 2, longs({comparison % 2, 3, 0}),
                     longs({comparison % 2}), "", comparison << 4 | 1, 1, 1});
  ASSERT_EQ(build(), noError);
  EXPECT_TRUE(item(2).isActive());
  for (int comparison = 0; comparison < 4; ++comparison) {
    std::string active;
    for (int setting = 0; setting < 3; ++setting) {
      const auto number = static_cast<std::int16_t>(numberOf(3 + comparison));
      controlAtItem(state, number)->setSetting(setting);
      item(3 + comparison).setValue(comparison % 2 ? setting == 0 : 3);  // a slider counts changes
      EXPECT_EQ(AtomDialogItemHit(dialog, state, number), noError);
      active += item(2).isActive() ? '+' : '-';
      EXPECT_EQ(item(2, startSide, -1).isActive(), item(2).isActive());
    }
    EXPECT_EQ(active, activeAt[comparison]);
  }
  // The last setting tried, 2 with "++-", leaves the field inactive; it must still be an edit
  // field and keep its 3.
  EXPECT_EQ(std::pair(item(2).kind(), item(2).text()),
            std::pair(itemKind::editText, std::string("3")));
  // A hit on an item that belongs to no parameter gives this error, which a caller can tell from
  // the one for a parameter's label.
  EXPECT_EQ(AtomDialogItemHit(dialog, state, ok), unsupportedFeatureError);
  EXPECT_EQ(AtomDialogItemHit(dialog, state, static_cast<std::int16_t>(numberOf(2) - 1)),
            parameterError);
}

TEST_F(AtomDialog, RowsFollowTheirArithmetic) {
  const DescribedParameter cell{"long", "x", 2, longs({0, 10, 0}), longs({0})};
  description.addList(1, {"a", "b"}, 0, 1);
  description.add({.kind = "divi",
                   .flags = 0x20000,
                   .use = "3by3",
                   .members = {cell, cell, cell, cell, cell, cell}});
  description.add({"radi", "", "enum"_4cc, longs({1}), longs({0}), longs({0})});
  description.add({.kind = "cntl", .range = longs({0, 9, 0}), .value = longs({0}), .use = "pixl"});
  ASSERT_EQ(build(), noError);
  EXPECT_EQ(state.pagePopUpItem, 0);
  EXPECT_TRUE(state.menus.empty());
  const auto corner = [](const DialogItemRef& of) {
    return std::pair<int, int>(of.bounds().top, of.bounds().left);
  };
  const int line = font.ascent + font.descent, fieldRow = line + font.leading + font.ascent;
  // Ten are kept free at both sides of the pane, so 436 of its 456 are shared by three columns.
  // Index 4 is in row 1, column 1, at 182 + 436 / 3 = 327.
  for (int index = 0; index < 6; ++index)
    EXPECT_EQ(corner(item(2 + index, startSide, -1)),
              std::pair(42 + 14 + index / 3 * fieldRow, 182 + 436 * (index % 3) / 3));
  const Rectangle field = item(2).bounds();
  EXPECT_EQ(field.right - field.left, 3 * MeasureCharacter('0'));
  // Two rows of fields and half a line stand above the buttons. The end side starts two button
  // rows lower, past the two buttons of the start side, and at 400, the middle of the pane.
  const int buttons = 42 + 14 + 2 * fieldRow + line / 2, buttonRow = line + line / 3;
  EXPECT_EQ(corner(item(8)), std::pair(buttons, 172));
  EXPECT_EQ(corner(item(8, endSide)), std::pair(buttons + 2 * buttonRow, 400));
  EXPECT_EQ(item(9).bounds().right, 628 - MeasureStringWidth(CountedString("pixels")) - 10);
}

TEST_F(AtomDialog, PagesBreakBetweenGroupsAndLeaveNothingBehind) {
  DescribedParameter tall{.kind = "divi", .members = {40, {"stat"}}};
  description.add(tall);
  description.add({"line"});
  description.add({"popu", "", 2, longs({1, 1, 0}), longs({1})});
  tall.members.back().label = "Last";
  description.add(tall);
  // Built and disposed of once before the belongings are counted, so that what is set up at first
  // use isn't taken for something left behind.
  build();
  AtomDialogDispose(dialog, state);
  const auto before = belongings();
  ASSERT_EQ(build(), noError);
  const MenuHandle pages = DialogItemRef(dialog, state.pagePopUpItem).menu();
  EXPECT_EQ(pages, MenuFindById(-8000));
  EXPECT_NE(MenuFindById(-7999), nullptr);
  EXPECT_EQ(menuItemText(pages, 1) + menuItemText(pages, 2) + menuItemText(pages, 3), "0, Last");
  AtomDialogDispose(dialog, state);
  EXPECT_EQ(MenuFindById(-7999), nullptr);
  EXPECT_EQ(DialogCountItems(dialog), 3);
  EXPECT_EQ(itemBounds(dialog, pane), paneBounds);
  EXPECT_EQ(belongings(), before);
}

TEST_F(AtomDialog, RefusesAtomsThatAreMissingOrShort) {
  description.add({"doub", "", 11, reals({0, 1, 0}) + longs({2}), reals({1})});
  for (const char* type : {"type", "ditl", "rang", "dflt"}) {
    const AtomReference atom = AtomFindChildById(
        description, rootAtom, loadBigEndian<FourCharacterCode>(type), 1, nullptr);
    const AtomBytes whole = dataOfAtom(description, atom);
    const auto size = static_cast<std::int32_t>(whole.size());
    // The second letter picks out ditl, which is cut to 3 bytes; the other three lose their last
    // byte.
    AtomSetData(description, atom, type[1] == 'i' ? 3 : size - 1, whole.data());
    // Emptied first, because values left from the round before would keep the defaults from being
    // filled in.
    AtomRemoveChildren(values, rootAtom);
    AtomDialogFillDefaults(description, values);
    EXPECT_EQ(AtomDialogBuild(dialog, description, state), parameterError) << type;
    // A build that failed halfway may have added items, and disposal must remove those too.
    AtomDialogDispose(dialog, state);
    EXPECT_EQ(DialogCountItems(dialog), 3);
    AtomSetData(description, atom, size, whole.data());
  }
  SelectResourceFile(0);
  EXPECT_EQ(AtomDialogBuild(dialog, description, state), resourceNotFoundError);
}

TEST(AtomDialogConversions, GoBothWays) {
  struct Case {
    FourCharacterCode kind, type;
    std::string range;
    double value, setting;
  };
  // The smallest value lies above the largest, which leaves the range open, so even INT32_MIN
  // passes unadjusted.
  const std::string open = longs({0x7FFFFFFF, 0x80000000});
  // The third number of a range is a factor, and 0 stands for none: 5 times -3 is -15, and 0x8000,
  // a half in 16.16, times 100 is 50. A radi counts from its smallest value, 7 - 5 = 2, and the
  // cntl of type 11 holds 1.5 * 4 as 6 in 16.16.
  for (const Case& each : {Case{"long"_4cc, 2, open + longs({0}), INT32_MIN, INT32_MIN},
                           {"long"_4cc, 2, open + longs({-3}), 5, -15},
                           {"radi"_4cc, 2, longs({5, 9, 0}), 7, 2},
                           {"long"_4cc, 3, open + longs({100 << 16}), 0x8000, 50},
                           {"cntl"_4cc, 3, open + longs({2 << 16}), 0x100, 0x200},
                           {"cntl"_4cc, 11, reals({0, 1, 4}), 1.5, 6 << 16},
                           {"doub"_4cc, 11, reals({0, 1, 0}), 1e30, 1e30}}) {
    const AtomParameter parameter{
        .kind = each.kind, .dataType = each.type, .range = {each.range.begin(), each.range.end()}};
    bool adjusted = false;
    EXPECT_EQ(AtomDialogValueToControl(parameter, each.value), each.setting);
    EXPECT_EQ(AtomDialogControlToValue(parameter, each.setting, &adjusted), each.value);
    EXPECT_FALSE(adjusted);
  }
}

// ---- The preview

/// Its first source outside a ring that grows with the time, its second one inside.
class AtomDialogPreviews : public AtomDialog {
 protected:
  AtomDialogPreviews() {
    effect.draws = false;
    effect.duringBand = [this](CodecDecompressParams& params) { draw(params); };
    effect.otherwise = [this](const ComponentParamBlock& request) -> Word {
      // Keeping the time base doesn't answer the request: selector 23 still goes on to
      // badSelectorResult, like the others except 36.
      if (request.selector == 23) time = fromWord<TimeBase>(request.arguments[0]);
      if (request.selector != 36) return badSelectorResult;
      ++checks;
      // The answer is parameterError even when the objection is empty, so a refusal differs from
      // consent in the text alone.
      storeCounted(fromWord<CountedText>(request.arguments[2]), objection);
      return parameterError;
    };
    state.effect = instance;
  }
  // The effect and its instance are gone when the base destructor runs, so the preview that uses
  // them is ended here. The base then repeats the call.
  ~AtomDialogPreviews() override { AtomDialogDispose(dialog, state); }

  void draw(const CodecDecompressParams& params) {
    // The time base comes with a request of selector 23, so that must precede the first frame. The
    // time is read in units of 1/120 second.
    times.push_back(TimeBaseGetTime(time, 120, nullptr));
    given.assign(reinterpret_cast<const char*>(params.data), params.bufferSize);
    sources.clear();
    for (const SecondarySource* each = params.sources; each; each = each->nextSource)
      sources[each->sourceType] = loadBigEndian<std::uint32_t>(each->sourceData) & 0xFFFFFF;
    const Rectangle& to = params.destinationRect;
    const PixelMap& map = params.destinationPixMap;
    const std::array<int, 3> places = channelBytesOf(map);
    for (int v = to.top; v < to.bottom; ++v) {
      for (int h = to.left; h < to.right; ++h) {
        // Both terms are twice the distance from the middle, which avoids halves. At time 0 no
        // distance is smaller, so the first source covers everything; at 60 the second one shows
        // within 30 pixels of the middle.
        const double distance = std::hypot(2 * h - to.left - to.right, 2 * v - to.top - to.bottom);
        const std::uint32_t color = sources[distance < times.back() ? "srcb"_4cc : "srca"_4cc];
        std::uint8_t* pixel =
            map.base + (v - map.bounds.top) * map.rowBytes + (h - map.bounds.left) * 4;
        for (int i = 0; i < 3; ++i)
          pixel[places[i]] = static_cast<std::uint8_t>(color >> (16 - 8 * i));
      }
    }
  }

  TestCodec effect;
  const OwnedInstance instance{OpenComponentInstance(effect.component)};
  TimeBase time = nullptr;
  std::vector<std::int64_t> times;
  std::map<FourCharacterCode, std::uint32_t> sources;
  std::string given, objection;
  int checks = 0;
};

TEST_F(AtomDialogPreviews, RunsTheEffectOverItsSources) {
  const OwnedHandle first(newHandle(plainPicture(green))), second(newHandle(plainPicture(blue)));
  state.sourcePictures[0] = reinterpret_cast<RecordedPicture**>(Handle{first});
  state.sourcePictures[1] = reinterpret_cast<RecordedPicture**>(Handle{second});
  buildEveryKind();
  AtomDialogSetPreviewItem(dialog, state, previewItem);
  EXPECT_EQ(sources, (decltype(sources){{"srca"_4cc, 0x00FF00}, {"srcb"_4cc, 0x0000FF}}));
  EXPECT_EQ(pixelOf(previewItem), 0x00FF00u);
  AtomDialogIdle(state);
  EXPECT_EQ(times.size(), 1u);
  // The 181st frame is at 180 - 120 = 60, when the second source covers the middle.
  user.waitUntil([&] { return times.size() > 180; }).then([&] {
    EXPECT_EQ(pixelOf(previewItem), 0x0000FFu);
    saveScreenshot("atom_dialog_1", dialog);
  });
  user.clickAt(dialogItem(state.pagePopUpItem)).clickAt(popUpRow(state.pagePopUpItem, 2));
  user.wait(500).then([&] { saveScreenshot("atom_dialog_2", dialog); });
  run();
  // The time goes up by 1 with each frame, however late it comes, and starts again after 120
  // frames: index 119 is at 119, index 120 at 0.
  for (int frame = 0; frame < 180; ++frame) ASSERT_EQ(times[frame], frame % 120);
}

TEST_F(AtomDialogPreviews, FitsATallSourceAndKeepsItsFrame) {
  std::string tall = plainPicture(green);
  // After the 2 bytes of its size a picture has its frame, top, left, bottom and right: 0, 0, 40
  // and 20, so twice as high as wide.
  tall.replace(2, 8, longs({0, 40 << 16 | 20}));
  const OwnedHandle picture(newHandle(tall));
  state.sourcePictures[0] = reinterpret_cast<RecordedPicture**>(Handle{picture});
  description.add({"stat"});
  ASSERT_EQ(build(), noError);
  ShowWindowRecord(dialog);
  user.wait(300);
  user.finish();
  AtomDialogSetPreviewItem(dialog, state, previewItem);
  const auto pixelAt = [&](PointVH place) {
    const platform::POINT point = pointIn(dialog, place);
    return platform::desktop::picture().at(point.x, point.y);
  };
  const std::uint32_t frame = pixelAt({42, 86}), ground = pixelAt({100, 20});
  platform::letTimePass(100);
  AtomDialogIdle(state);
  EXPECT_EQ(times.size(), 2u);
  EXPECT_EQ(pixelAt({42, 86}), frame);
  // 112 high, so 56 wide in the middle of 148.
  EXPECT_EQ(std::pair(pixelAt({100, 57}), pixelAt({100, 58})), std::pair(ground, 0x00FF00u));
  // The first green column is 58, and 58 + 56 = 114 is the first one past the picture.
  EXPECT_EQ(std::pair(pixelAt({100, 113}), pixelAt({100, 114})), std::pair(0x00FF00u, ground));
}

TEST_F(AtomDialogPreviews, ARefreshTriesAgainAfterAFailure) {
  const OwnedHandle frameless(AllocateClearedHandle(pictureHeaderSize));
  state.sourcePictures[0] = reinterpret_cast<RecordedPicture**>(Handle{frameless});
  description.add({"stat"});
  ASSERT_EQ(build(), noError);
  ShowWindowRecord(dialog);
  AtomDialogSetPreviewItem(dialog, state, previewItem);
  EXPECT_TRUE(times.empty());
  state.sourcePictures[0] = nullptr;
  // 0 names no new item: the preview stays where it was and is made again, now without the picture
  // that failed.
  AtomDialogSetPreviewItem(dialog, state, 0);
  EXPECT_EQ(times.size(), 1u);
}

TEST_F(AtomDialogPreviews, StartsAnewAfterAHitThatTheEffectAccepts) {
  description.add({"chex", "Box", 2, longs({0x11111111}), longs({0})});
  description.insert(rootAtom, "srcs", 1, longs({12}));
  state.flags = singleValuesOnly;
  ASSERT_EQ(build(), noError);
  ShowWindowRecord(dialog);
  AtomDialogSetPreviewItem(dialog, state, previewItem);
  EXPECT_EQ(sources.size(), 10u);
  EXPECT_EQ(std::pair(sources["srci"_4cc], sources["srcj"_4cc]), std::pair(0xFFFFFFu, 0u));
  EXPECT_NE(given.find("srcj"), given.npos);
  platform::letTimePass(100);
  AtomDialogIdle(state);
  // With single values nothing changes over time, so the time that passes brings no second frame.
  EXPECT_EQ(std::pair(times.size(), checks), std::pair(1ul, 0));

  state.hitItem = static_cast<std::int16_t>(numberOf(1));
  objection = "Not like that";
  // Queued before the hit is handled, because the message has to be dismissed by the user while
  // AtomDialogHandleHit runs.
  user.wait(300).then([] { EXPECT_EQ(itemText(frontDialog(), 2), "Not like that"); });
  user.clickAt(dialogItem(ok)).during([&] { return AtomDialogHandleHit(dialog, state); });
  EXPECT_EQ(std::pair(times.size(), checks), std::pair(1ul, 1));
  objection.clear();
  AtomDialogSetPreviewItem(dialog, state, 0);
  // The second 0 shows that the effect started from the beginning, and the line below that it was
  // given the box's new value.
  EXPECT_EQ(times, (std::vector<std::int64_t>{0, 0}));
  EXPECT_NE(given.find(longs({0x11111111})), given.npos);
}

// ---- Images and drops

struct Drags : controller::DragService {
  // Has to be in place before the dialog is built, or the dialog would have no service to give its
  // drop target to.
  Drags() {
    controller::dragService = this;
    SetCapability("drag"_4cc, 1);
  }
  ~Drags() override {
    controller::dragService = nullptr;
    RemoveCapability("drag"_4cc);
  }
  ErrorCode addTarget(DrawingPort*, const void*, controller::DropTarget added) override {
    target = added;
    return noError;
  }
  void removeTarget(DrawingPort*, const void*) override { target = {}; }
  bool beginsDrag(PointVH) override { return false; }
  ErrorCode setImage(PixelMap**, ScanRegion**, std::uint32_t) override { return noError; }
  void track(const ToolboxEvent&, const controller::OutgoingDrag&) override {}
  void showHighlight(const Rectangle& bounds, bool) override { highlight = bounds; }
  void hideHighlight() override { highlight = {}; }

  ErrorCode drop(FourCharacterCode type, const std::string& data, platform::POINT at) {
    using controller::DragMessage;
    const controller::IncomingDrag drag{
        {{{type, 0, {data.begin(), data.end()}}}},
        {static_cast<std::int16_t>(at.y), static_cast<std::int16_t>(at.x)}};
    target.track(DragMessage::enterWindow, drag);
    target.track(DragMessage::inWindow, drag);
    // Looked at before receive(): the highlight must promise exactly what the drop then gives, and
    // be gone once the drag has left.
    const bool marked = highlight != Rectangle{};
    const ErrorCode result = target.receive(drag);
    target.track(DragMessage::leaveWindow, drag);
    EXPECT_EQ(marked, result == noError);
    EXPECT_EQ(highlight, Rectangle{});
    return result;
  }

  controller::DropTarget target;
  Rectangle highlight{};
};

TEST_F(AtomDialog, FieldsTakeDroppedTextsAndWellsPictures) {
  Drags drags;
  buildEveryKind();
  const auto at = [&](AtomId id) { return itemMiddle(dialog, numberOf(id)); };
  EXPECT_EQ(drags.drop("PICT"_4cc, plainPicture(blue), at(ripple::backdrop)), -1857);  // hidden
  AtomDialogShowPage(dialog, state, 1);
  EXPECT_EQ(drags.drop("TEXT"_4cc, "no", at(ripple::backdrop)), -1857);
  EXPECT_EQ(drags.drop("PICT"_4cc, plainPicture(blue), at(ripple::backdrop)), noError);
  EXPECT_EQ(drags.drop("TEXT"_4cc, "45.5", at(ripple::phase)), noError);
  // The selection from 1 to 3 is what the drop replaces, so the C and the m around it stay.
  DialogSelectEditText(dialog, static_cast<std::int16_t>(numberOf(ripple::caption)), 1, 3);
  EXPECT_EQ(drags.drop("TEXT"_4cc, "rea", at(ripple::caption)), noError);
  EXPECT_EQ(item(ripple::caption).text(), "Cream");
  user.wait(300).then([&] { EXPECT_EQ(pixelOf(numberOf(ripple::backdrop)), 0x0000FFu); });
  run();
  EXPECT_EQ(valueOf(ripple::phase), reals({45.5}));
  // The end side still has its old picture, so the value is a pair.
  EXPECT_TRUE(valueOf(ripple::backdrop).starts_with("twntatomdata" + plainPicture(blue) + "data"));
  AtomDialogDispose(dialog, state);
  EXPECT_FALSE(drags.target.receive);
}

struct GreenImporter {
  std::int32_t picture(RecordedPicture*** out) {
    *out = reinterpret_cast<RecordedPicture**>(newHandle(plainPicture(green)));
    return noError;
  }
};

TEST_F(AtomDialog, WellsTakeImageFilesThatAreChosenOrDropped) {
  const StandIn<GreenImporter, Accepts<GraphicImporterSetDataReference>,
                Answers<GraphicImporterGetAsPicture, &GreenImporter::picture>>
      importer(graphicImporterType, "PICT"_4cc);
  const TemporaryFolder folder;
  // These bytes are no picture, so the green seen below must have come from the importer.
  folder.write("green.pct", "any");
  Drags drags;
  buildEveryKind();
  AtomDialogShowPage(dialog, state, 1);
  user.wait(300);
  click(ripple::backdrop);
  user.wait(500).type(folder.path("green.pct")).key(platform::VK_RETURN);
  user.wait(500).then([&] { EXPECT_EQ(pixelOf(numberOf(ripple::backdrop)), 0x00FF00u); });
  run();
  const controller::FileFlavor file{.file = folder.spec("green.pct")};
  const std::string flavor(reinterpret_cast<const char*>(&file), sizeof file);
  drags.drop(controller::fileFlavor, flavor,
             itemMiddle(dialog, numberOf(ripple::backdrop, endSide)));
  AtomDialogReadValues(dialog, state, values);
  // Both sides now hold the same picture, so the pair is stored as one value.
  EXPECT_EQ(valueOf(ripple::backdrop), plainPicture(green));
}

}  // namespace
}  // namespace lumenfold
