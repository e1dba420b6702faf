/*
 * Runs three settings panels, for sound compression, video image and video source, inside a real
 * dialog and checks what they ask of the components around them. Each test first fills in the
 * answers of `channel`, `device` and `host`, because `install` already makes the panel ask for
 * them, and then changes controls through a simulated user or a direct hit. Requests reach an
 * `Answering` by selector number, and its lambdas read and write the test's local variables, which
 * therefore show what the panel did.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "controller/dialog_tools.h"
#include "frame/owned_handle.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/handles.h"
#include "support/screenshots.h"
#include "support/stored_atoms.h"

namespace lumenfold {

extern "C" Word SCComponentDispatch(const ComponentParamBlock*, Word),
    VIComponentDispatch(const ComponentParamBlock*, Word),
    VSComponentDispatch(const ComponentParamBlock*, Word);

namespace {

using stored::atom;
using stored::word;
using Texts = std::vector<std::string>;

// Items are numbered in the order of the text, and the tests rely on it: the labels are 1 to 7,
// the button is 8 and the sliders are 9 to 15, so "Hue" is labelled by item 1 and set by item 9.
std::string panelResources() {
  std::string labels, sliders;
  int top = 40;
  for (const char* name :
       {"Hue", "Saturation", "Brightness", "Contrast", "Sharpness", "Black", "White"}) {
    const std::string row = std::to_string(top), end = std::to_string(top + 16);
    labels += " text " + row + " 12 " + end + " 80 \"" + name + "\"";
    sliders += " control " + row + " 84 " + end + " 290 1";
    // Rows are 16 high and 38 apart, so the first spans 40 to 56 and the seventh 268 to 284.
    top += 38;
  }
  return "items -19195 {" + labels + " button 8 200 33 290 \"Defaults\"" + sliders + R"( }
    control 1 "" { bounds 0 0 36 206 maximum 256 definition 1605 }
    data 'PICT' -19071 { shorts 0 0 0 16 24 0x1101 bytes 1 shorts 10 0 0 16 24
      bytes 0x30 shorts 0 0 16 24 bytes 255 }
    data 'PICT' -19070 { shorts 0 0 0 16 24 0x1101 bytes 1 shorts 10 0 0 16 24
      bytes 0x31 shorts 0 0 16 24 bytes 255 }
    dialog 1 "Capture" { bounds 60 60 370 364 window 5 }
    items 1 { button 8 12 33 80 "OK" }

    items -19194 { text 53 12 69 80 "Format:"  control 50 84 70 290 2 }
    control 2 "" { bounds 0 0 22 206 minimum 2 definition 1008 }
    menu 2 "" { item "None" separator }

    items -19196 {
      text 53 12 69 80 "Source:"  text 83 12 99 80 "Input:"  text 113 12 129 80 "Standard:"
      text 143 12 159 80 "Filter:"  control 50 84 70 290 3  control 80 84 100 290 3
      control 110 84 130 290 4  radio 141 84 159 140 "Off"  radio 141 150 159 210 "On"
    }
    control 3 "" { bounds 0 0 22 206 definition 1008 }
    control 4 "" { bounds 0 0 22 206 minimum 4 definition 1008 }
    menu 4 "" { item "First" item "Second" item "Third" }
    strings -19196 { "Plain" "Split" "3" "4" "5" "6" "7" "Other" }
  )";
}

/// A component that answers by selector, as one written from the numbers alone would.
class Answering {
 public:
  using Answer = std::function<Word(const Word* arguments)>;

  Answering() {
    const ComponentDescription description{"test"_4cc};
    component_ = RegisterComponentEntry(&description, dispatch, 0, nullptr, nullptr, nullptr);
    instance_ = OpenComponentInstance(component_);
    SetInstanceStorage(instance_, toWord(this));
  }
  ~Answering() { DestroyComponentEntry(component_); }
  operator InstanceReference() const { return instance_; }

  // Keeps a reference, so each request reads the variable's value at that moment. `argument` picks
  // the argument word that holds the address to write to.
  template <typename T>
  void gives(int selector, const T& variable, int argument = 0) {
    answers[selector] = [&variable, argument](const Word* words) {
      return *fromWord<T*>(words[argument]) = variable, 0;
    };
  }
  // Here the first argument word is the value itself, not an address as in `gives`.
  void takes(int selector, std::int16_t& variable) {
    answers[selector] = [&](const Word* words) {
      return variable = fromWord<std::int16_t>(*words), 0;
    };
  }

  std::map<int, Answer> answers;
  std::vector<int> asked;

 private:
  // Negative selectors are answered before the storage is touched, since the instance is opened
  // before the constructor stores `this` in it. Other selectors are recorded in `asked` even if
  // they have no answer and get `badSelectorResult`.
  static Word dispatch(const ComponentParamBlock* request, Word storage) {
    if (request->selector < 0) return noError;
    auto& self = *fromWord<Answering*>(storage);
    self.asked.push_back(request->selector);
    const auto found = self.answers.find(request->selector);
    return found != self.answers.end() ? found->second(request->arguments) : badSelectorResult;
  }

  ComponentReference component_;
  InstanceReference instance_;
};

class Panels : public testing::Test {
 protected:
  // Dialog 1 has one item of its own, the OK button, so item n of a panel is item 1 + n of the
  // dialog.
  static constexpr std::int16_t offset = 1;

  Panels() { RegisterMovieClient(); }
  ~Panels() override {
    // Removal must succeed even when repeated: VideoSource has already removed its panel when it
    // gets here.
    EXPECT_EQ(PanelRemove(panel, channel, dialog, offset), noError);
    DialogDispose(dialog);
    DestroyComponentEntry(component);
    UnregisterMovieClient();
  }

  // Registers and opens the panel, merges its items into the dialog and only then installs it,
  // since the panel is told the offset at which its items already stand.
  void install(ComponentRoutine entry, const char* name) {
    const ComponentDescription description{"panl"_4cc};
    component = RegisterComponentEntry(&description, entry, 0, nullptr, nullptr, nullptr);
    panel = OpenComponentInstance(component);
    OwnedHandle items;
    SelectResourceFile(0);
    // With no resource file selected the items cannot be found, which shows that the panel takes
    // them from the current file.
    EXPECT_EQ(PanelGetItems(panel, items.place()), resourceNotFoundError);
    SelectResourceFile(resources.file());
    ASSERT_EQ(PanelGetItems(panel, items.place()), noError);
    DialogAppendItems(dialog, items, appendMethod::overlay);
    PanelSetClient(panel, host);
    EXPECT_EQ(PanelInstall(panel, channel, dialog, offset), noError);
    user.wait(300);
    user.finish();
    saveScreenshot(name, dialog);
  }

  DialogItemRef item(int number) const { return {dialog, offset + number}; }
  // Changes a control without the user, then reports the hit as the dialog's loop would.
  void hit(int number, int value) {
    item(number).setValue(value);
    PanelItemHit(panel, channel, dialog, offset, static_cast<std::int16_t>(offset + number));
  }
  /// The host's loop, until the user's steps are taken.
  void run() {
    constexpr std::int16_t ok = 1;
    // The click on OK is queued behind the steps a test has queued before, so the loop passes
    // their hits to the panel before it ends.
    user.wait(100).clickAt(dialogItem(ok)).during([&] {
      for (std::int16_t hit = 0; DialogRunModal(nullptr, &hit), hit != ok;)
        PanelItemHit(panel, channel, dialog, offset, hit);
    });
  }
  void choose(int number, int row) {
    user.clickAt(dialogItem(offset + number)).clickAt(popUpRow(offset + number, row));
    run();
  }
  // Takes 200 pixels from the screen, 100 on either side of the item's middle, to tell whether a
  // control was drawn anew.
  std::vector<std::uint32_t> pixelsOf(int number) const {
    const platform::desktop::Image screen = platform::desktop::picture();
    const platform::POINT middle = itemMiddle(dialog, offset + number);
    const auto row = screen.pixels.begin() + middle.y * screen.width;
    return {row + middle.x - 100, row + middle.x + 100};
  }
  Texts menuOf(int number) const {
    Texts texts;
    for (int each = 1; each <= MenuCountItems(item(number).menu()); ++each)
      texts.push_back(menuItemText(item(number).menu(), each));
    return texts;
  }

  // The atoms are compared as one string, so their order counts as well as their contents.
  std::string settings() {
    UserData list = nullptr;
    const OwnedHandle stored(AllocateHandle(0));
    EXPECT_EQ(PanelGetSettings(panel, channel, &list), noError);
    UserDataPutIntoHandle(list, stored);
    UserDataDispose(list);
    return contentsOf(stored);
  }
  void set(const std::string& stored) {
    UserData list = nullptr;
    UserDataNewFromHandle(OwnedHandle(newHandle(stored)), &list);
    EXPECT_EQ(PanelSetSettings(panel, channel, list), noError);
    UserDataDispose(list);
  }

  DesktopUser user;
  // Must stay ahead of `dialog`, which is created from these resources; members are initialised in
  // the order of declaration.
  const CompiledResources resources{panelResources()};
  ToolboxDialog* const dialog = DialogCreateFromResource(1, nullptr, inFront);
  Answering channel, host, device;
  ComponentReference component = 0;
  InstanceReference panel = 0;
};

TEST_F(Panels, SoundCompression) {
  FourCharacterCode format = "raw "_4cc;
  // One format is unknown and one comes twice.
  const FourCharacterCode offered[] = {"ulaw"_4cc, "what"_4cc, "ulaw"_4cc, "NONE"_4cc};
  device.answers[InputGetInfo.selector] = [&](const Word* words) {
    *fromWord<SoundInfoList*>(words[1]) = {4,
                                           newHandle({reinterpret_cast<const char*>(offered), 16})};
    return noError;
  };
  channel.answers[257] = [&](const Word*) { return InstanceReference{device}; };
  channel.gives(264, format, 2);
  // The format is stored even when it is refused, so the test can see whether the panel puts the
  // former one back.
  channel.answers[263] = [&](const Word* words) {
    format = static_cast<FourCharacterCode>(words[2]);
    return format == "ima4"_4cc ? parameterError : noError;
  };
  install(SCComponentDispatch, "sound_panel");
  const Texts menu = menuOf(2);
  ASSERT_EQ(menu.size(), 9u);
  EXPECT_EQ(menu[2], "\xB5Law 2:1");
  // The channel's "raw " is written to the settings as "NONE".
  EXPECT_EQ(settings(), atom("scmp", "NONE"));
  choose(2, 3);
  choose(2, findMenuItem(item(2).menu(), "IMA 4:1"));
  // The device refused "ima4", so both the format and the menu are back at row 3, "ulaw".
  EXPECT_EQ(std::pair(format, item(2).value()), std::pair("ulaw"_4cc, 3));
  set(atom("scmp", "alaw"));
  set(atom("else", "ulaw"));
  EXPECT_EQ(format, "alaw"_4cc);
}

TEST_F(Panels, VideoImage) {
  // In the order of the sliders; sharpness is missing.
  constexpr std::pair<int, int> selectors[] = {{19, 15}, {21, 17}, {13, 12}, {18, 14},
                                               {0, 0},   {56, 55}, {58, 57}};
  std::vector<std::uint16_t> levels{0x1000, 0x2001, 0x3000, 0x4000, 0, 0x6000, 0xFFF0};
  for (int each = 0; each < 7; ++each) {
    device.gives(selectors[each].first, levels[each]);
    device.answers[selectors[each].second] = [&, each](const Word* words) {
      return levels[each] = *fromWord<std::uint16_t*>(*words), 0;
    };
  }
  // Writes 1 to 7 through the seven addresses, so that the levels found later show which argument
  // belongs to which slider.
  device.answers[59] = [](const Word* words) {
    for (int each = 0; each < 7; ++each)
      *fromWord<std::uint16_t*>(words[each]) = static_cast<std::uint16_t>(each + 1);
    return noError;
  };
  channel.answers[263] = [&](const Word*) { return InstanceReference{device}; };
  install(VIComponentDispatch, "image_panel");
  // Levels become slider positions in steps of 256, rounded up: 0x2001 gives 0x21 and 0xFFF0 gives
  // 256.
  EXPECT_EQ(std::tuple(item(10).value(), item(15).value()), std::tuple(0x21, 256));
  EXPECT_FALSE(item(13).isActive());
  EXPECT_EQ(settings(), atom("hue ", word(0x1000)) + atom("satr", word(0x2001)) +
                            atom("trst", word(0x4000)) + atom("blkl", word(0x6000)) +
                            atom("whtl", word(0xFFF0)) + atom("brit", word(0x3000)));
  user.clickAt(dialogItem(offset + 9));
  run();
  // A click in the middle of the first slider sets 0x8000, and the other levels are written back
  // from their positions: 0x21 gives 0x2100, and 256 is held to 0xFFFF as 0x10000 does not fit.
  EXPECT_EQ(levels, (decltype(levels){0x8000, 0x2100, 0x3000, 0x4000, 0, 0x6000, 0xFFFF}));
  EXPECT_EQ(channel.asked.back(), 18);
  hit(8, 0);
  set(atom("else", word(1)) + atom("trst", word(0x1234)));
  // The defaults arrive as black 1, white 2, brightness 3, hue 4 and saturation 5. Contrast was 6
  // until the atom replaced it, and the unknown atom changed nothing.
  EXPECT_EQ(levels, (decltype(levels){4, 5, 3, 0x1234, 0, 1, 2}));
  EXPECT_EQ(item(15).value(), 1);
}

TEST_F(Panels, VideoSource) {
  const Texts devices{"Camera", "Tape (old)", "Busy"};
  const std::int16_t inputCount = 4, formats[] = {1, 2, 1, 99};
  std::int16_t current = 0, input = 2, filter = 1, standard = 0;
  // Counts the device lists handed out and not yet given back to the host; it must return to 0.
  int lists = 0;
  channel.answers[263] = [&](const Word*) { return InstanceReference{device}; };
  channel.answers[143] = [&](const Word* words) {
    auto** list = reinterpret_cast<CaptureDeviceList**>(AllocateClearedHandle(4 + 3 * 80));
    (*list)->count = 3, (*list)->current = current;
    for (int each = 0; each < 3; ++each) storeCounted((*list)->entries[each].name, devices[each]);
    return ++lists, *fromWord<CaptureDeviceList***>(words[1]) = list, 0;
  };
  // Reports success for each name but switches only to the second device. Asking for "Busy"
  // therefore leaves `current` as it was, and the panel has to notice.
  channel.answers[144] = [&](const Word* words) {
    return current |= textOf(fromWord<ConstCountedText>(*words)) == devices[1], 0;
  };
  host.answers[34] = [&](const Word* words) {
    return --lists, DestroyHandle(fromWord<Handle>(*words)), 0;
  };
  host.answers[35] = [&](const Word* words) {
    for (const std::string& name : devices) appendMenuItem(fromWord<MenuHandle>(words[1]), name);
    return noError;
  };
  const std::uint32_t supported = 0b101;
  device.gives(25, supported);
  device.answers[26] = [&](const Word* words) {
    return *fromWord<std::uint32_t*>(*words) = 1 << standard, 0;
  };
  device.takes(64, standard);
  device.gives(42, filter), device.takes(41, filter);
  device.gives(63, input), device.takes(62, input);
  device.gives(60, inputCount);
  // Turning the formats by `current` gives each device its own inputs: input 2 is format 1 on the
  // first and 99 on the second.
  device.answers[61] = [&](const Word* words) {
    return *fromWord<std::int16_t*>(words[1]) = formats[(*words + current) % inputCount], 0;
  };
  install(VSComponentDispatch, "source_panel");
  // Formats 1 and 2 select the first two strings, and 99, beyond the list, falls to the last.
  // Names that occur twice are numbered.
  EXPECT_EQ(menuOf(6), (Texts{"Plain 1", "Split", "Plain 2", "Other"}));
  EXPECT_EQ(std::tuple(item(6).value(), item(8).value(), item(9).value()), std::tuple(3, 0, 1));
  // Bit 0 of the flags belongs to the whole menu, so row n is bit n; the second row is disabled.
  EXPECT_EQ((*item(7).menu())->enableFlags >> 1 & 7, supported);

  const auto firstDevicesInput = pixelsOf(6);
  choose(5, 2);
  EXPECT_EQ(item(6).chosenText(), "Other");
  EXPECT_FALSE(pixelsOf(6) == firstDevicesInput);
  choose(5, 3);
  // The menu returns to row 2, the device still in use.
  EXPECT_EQ(std::tuple(current, item(5).value(), lists), std::tuple(1, 2, 0));
  choose(6, 2);
  hit(8, 0);
  channel.asked.clear();
  choose(7, 3);
  // Requests for the device may come in any number; the other two must come once each, in this
  // order.
  std::erase(channel.asked, 263);
  EXPECT_EQ(channel.asked, (std::vector{257, 265}));
  // Inputs are stored from 0 and standards from 1: row 2 of the inputs is 1, while the third
  // standard, 2 to the device, is 3.
  EXPECT_EQ(settings(), atom("vinp", word(1)) + atom("vstd", word(3)) + atom("vflt", word(0)));
  set(atom("vstd", word(2)) + atom("vinp", word(3)) + atom("vflt", word(1)));
  EXPECT_EQ(std::tuple(standard, input, filter), std::tuple(1, 3, 1));
  PanelRemove(panel, channel, dialog, offset);
  EXPECT_EQ(MenuFindById(-36), nullptr);
}

}  // namespace
}  // namespace lumenfold
