/*
 * Plays a user of the effect dialog, with effects made here in place of real ones. A test first
 * queues clicks, keys and checks on user. run() then opens the dialog, plays the queue while it
 * passes events on, and returns how the dialog ended. TestEffect answers the calls that the dialog
 * makes to an effect and leaves what it learns in the variables at the top, where the tests read
 * it. The last test does without effects and checks the helpers for plain dialogs.
 */
#include <gtest/gtest.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/effects.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/platform/menus.h>

#include <functional>
#include <latch>
#include <thread>

#include "frame/owned_handle.h"
#include "storage/contained_atoms.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "support/screenshots.h"
#include "support/stand_ins.h"
#include "support/test_windows.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode itemsType = "DITL"_4cc, softAtom = "soft"_4cc, nameAtom = "\251nam"_4cc;
// Used up by the check that reports it, so one text refuses one confirmation and the next goes
// through.
std::string complaint;
Word lastSavedValue, shownPage, lastHit;
// Called from within a component, which lets a test act while the dialog waits for an answer.
std::function<void()> wait = [] {};  // of an effect that is chosen, and of the about box

/// Has a check box, two edit texts and two pages, and commits the atom 'soft'.
template <int Sources>
struct TestEffect {
  ToolboxDialog* dialog = nullptr;
  AtomContainer description = nullptr;
  MenuHandle pages = MenuCreate(900, CountedString());

  ~TestEffect() {
    // Out of the menu bar first, because the bar must not keep a menu that has been disposed of.
    MenuRemoveFromBar(900);
    MenuDispose(pages);
  }
  std::int32_t describe(Handle* out) {
    // Written byte by byte with the high byte first, so the number of sources is in the last one.
    const std::uint8_t count[] = {0, 0, 0, Sources};
    AtomContainerNew(out);
    AtomInsertChild(*out, rootAtom, nameAtom, 1, 0, 4, "Fine", nullptr);
    return AtomInsertChild(*out, rootAtom, effectSourceCountAtom, 1, 0, 4, count, nullptr);
  }
  std::int32_t create(Word, Word described, Word, Word window, Word, Word*) {
    description = fromWord<AtomContainer>(described);
    dialog = fromWord<ToolboxDialog*>(window);
    // The dialog has seven items of its own, so the check box and the two fields become items 8, 9
    // and 10. The tests use these numbers.
    DialogAppendItems(dialog, LoadResourceById(itemsType, 900), appendMethod::overlay);
    wait();
    return 0;
  }
  std::int32_t event(void* offered, Word) {
    const auto& taken = *static_cast<ToolboxEvent*>(offered);
    if (taken.what == mouseDownEvent) lastHit = taken.message;
    // Says that the event was not handled, so the dialog goes on with it as if there were no
    // effect. For a mouse click the message holds the number of the item.
    return unsupportedFeatureError;
  }
  // Takes off exactly the three items that create() appended. A change to the items of resource
  // 900 needs the same change here.
  std::int32_t dispose(Word) { return DialogShortenItems(dialog, 3), 0; }
  std::int32_t act(Word, std::int32_t action, Word value) {
    // Only a commit writes the atom, so finding it in the description proves that the choice was
    // confirmed.
    if (action == effectAction::commit)
      AtomInsertChild(description, rootAtom, softAtom, 1, 0, 1, "y", nullptr);
    if (action == effectAction::saveValue)
      lastSavedValue = fromWord<EffectSavedValue*>(value)->value;
    // The value is the number of the page itself here, while the other actions get a pointer in
    // it.
    if (action == effectAction::showPage) shownPage = value;
    if (action != effectAction::getPageMenu) return 0;
    MenuAppendItems(pages, CountedString("Edges;Colours"));
    MenuInsertIntoBar(pages, asSubMenu);
    (*pages)->width = 100;
    *fromWord<MenuHandle*>(value) = pages;
    return 0;
  }
  std::int32_t validate(Word, std::int32_t, void* message) {
    // The text is copied out before the next line empties it.
    storeCounted(static_cast<CountedText>(message), complaint);
    return std::exchange(complaint, "").empty() ? noError : parameterError;
  }
};

template <typename E>
using Registered = StandIn<
    E, Answers<CodecGetEffectParameterDescription, &E::describe>,
    Answers<CodecCreateEffectDialog, &E::create>, Answers<CodecEffectDialogEvent, &E::event>,
    Answers<CodecDisposeEffectDialog, &E::dispose>, Answers<CodecSetEffectDialogProperty, &E::act>,
    Answers<CodecEffectQuery, &E::validate>>;

class Effects : public testing::Test {
 protected:
  Effects() {
    const FourCharacterCode type = "wipe"_4cc;
    AtomContainerNew(description.place());
    AtomInsertChild(description, rootAtom, effectTypeAtom, 1, 0, 4, &type, nullptr);
  }

  static std::string namesOf(std::int32_t fewest, std::int32_t most, std::uint32_t flags) {
    OwnedHandle list;
    EXPECT_EQ(EffectListNew(list.place(), fewest, most, flags), 0);
    std::string names;
    // Atoms count from 1, and the loop ends at the first index that has none.
    for (int index = 1; const auto name = childAtomAt(list, rootAtom, effectListName, index);
         ++index)
      (names += charactersOf(dataOfAtom(list, name))) += ' ';
    return names;
  }

  void clickRow(int row) {
    // The rows are 18 apart, so row 1 is at 20 + 18 = 38. The point is worked out when the click
    // is played, because there is no dialog yet when it is queued.
    user.clickAt([row] { return pointIn(frontDialog(), {std::int16_t(20 + 18 * row), 60}); });
  }

  ErrorCode run() {
    OwnedHandle list;
    EffectListNew(list.place(), anySourceCount, anySourceCount, effectListWithNone);
    if (const ErrorCode error = EffectDialogNew(list, description, 0, &dialog)) return error;
    const EffectSavedValue saved{3, 77};
    // The value goes in before the user does anything. The variable is then set to 0, so a 77 seen
    // later was handed on by the dialog while it ran.
    EffectDialogHandleItem(dialog, effectAction::saveValue, toWord(&saved));
    lastSavedValue = 0;
    ErrorCode answer = 0;
    user.during([&] {
      // Only a confirmed or a cancelled dialog ends the loop; other answers let it go on.
      for (ToolboxEvent event; answer != effectDialogConfirmed && answer != cancelledError;) {
        EventWaitNext(eventMask::all, &event, 1, nullptr);
        answer = EffectDialogHandleEvent(&event, dialog);
      }
    });
    // Disposed of before the test looks at the result, so the counts of open components can be
    // compared with 0.
    EXPECT_EQ(EffectDialogDispose(dialog), 0);
    return answer;
  }

  FourCharacterCode describedType() const {
    return *valueOfAtom<FourCharacterCode>(description, childAtom(description, 0, effectTypeAtom));
  }

  const CompiledResources resources{R"(
    items 900 { checkbox 40 176 58 300 "Soft edges"  edit 70 176 86 240 "1"  edit 100 176 116 240 "2" }
    picture -18911 { depth 1  "ff" })"};
  // Two sources here and one for the next, which is what the lists are chosen by. Wipe is
  // registered first, so only sorting puts Blur in front.
  const Registered<TestEffect<2>> wipe{decompressorType, "wipe"_4cc, decompressorIsEffect, "Wipe"};
  const Registered<TestEffect<1>> blur{decompressorType, "blur"_4cc, decompressorIsEffect, "Blur"};
  OwnedHandle description;
  EffectDialog* dialog = nullptr;
  DesktopUser user;
};

TEST_F(Effects, ListsAreSortedAndChosenByTheirSources) {
  // None stands in front of the sorted names.
  EXPECT_EQ(namesOf(-1, -1, effectListWithNone), "None Blur Wipe ");
  EXPECT_EQ(namesOf(2, 3, 0), "Wipe ");
  OwnedHandle empty;
  // No effect takes five sources, and a dialog cannot be made from an empty list.
  EffectListNew(empty.place(), 5, 5, 0);
  EffectDialog* dialog = nullptr;
  EXPECT_EQ(EffectDialogNew(empty, description, 0, &dialog), -8961);
  // Starts at 1, so that the 0 below must have been written by the call.
  std::int32_t answer = 1;
  EXPECT_EQ(EffectDescriptionQuery(description, &answer), 0);
  EXPECT_EQ(answer, 0);
}

TEST_F(Effects, OnlyAConfirmedChoiceReachesTheDescription) {
  user.wait(200);
  // With None in row 0, row 1 is Blur. Item 2 cancels, so the description still says wipe although
  // Blur was showing.
  clickRow(1);
  user.clickAt(dialogItem(2));
  EXPECT_EQ(run(), cancelledError);
  EXPECT_EQ(describedType(), "wipe"_4cc);
  EXPECT_EQ(lastSavedValue, 77);

  user.wait(200);
  clickRow(1);
  user.clickAt(dialogItem(1));
  EXPECT_EQ(run(), effectDialogConfirmed);
  EXPECT_EQ(describedType(), "blur"_4cc);
  EXPECT_NE(childAtom(description, rootAtom, softAtom), 0);

  user.wait(200);
  // Confirming None takes the type out of the description.
  clickRow(0);
  user.clickAt(dialogItem(1));
  EXPECT_EQ(run(), effectDialogConfirmed);
  EXPECT_EQ(describedType(), 0u);
  EXPECT_EQ(GetComponentOpenCount(wipe) + GetComponentOpenCount(blur), 0);
}

TEST_F(Effects, ALongComplaintLengthensItsAlertAndKeepsTheDialogOpen) {
  while (complaint.size() < 230) complaint += "The edges are far too soft. ";
  // Confirming brings up the alert with the complaint, and the checks run on that alert. The text
  // must have grown, with the button below it and the dialog's edge below the button.
  user.wait(200).clickAt(dialogItem(1)).then([] {
    const Rectangle text = itemBounds(frontDialog(), 2), button = itemBounds(frontDialog(), 1);
    EXPECT_GT(text.bottom, 60);
    EXPECT_GT(button.top, text.bottom);
    EXPECT_GT(frontDialog()->portRect.bottom, button.bottom);
  });
  // The first click closes the alert. The second can only cancel the effect dialog if the
  // complaint has kept it open.
  user.clickAt(dialogItem(1)).clickAt(dialogItem(2));
  EXPECT_EQ(run(), cancelledError);
}

TEST_F(Effects, AComplaintNeedsNoDialog) {
  std::int16_t items = 0;
  // Counted while the alert is open, since it is gone when the call returns.
  user.then([&] { items = DialogCountItems(frontDialog()); }).clickAt(dialogItem(1));
  user.during([] {
    EXPECT_EQ(EffectDialogHandleItem(nullptr, effectAction::showMessage,
                                     toWord(CountedString("Too soft").bytes)),
              noError);
  });
  EXPECT_EQ(items, 2);
}

struct AboutBox {
  // Each showing adds its name, so a second one would make "FineFine".
  static inline std::string shown;
  std::int32_t show(RecordedPicture**, ConstCountedText name, ConstCountedText, ConstCountedText,
                    ConstCountedText, ModalFilter, Word) {
    wait();
    return shown += textOf(name), 0;
  }
};

TEST_F(Effects, TheUserReachesFieldsPagesAndTheAboutBox) {
  constexpr int pictureItem = 4, pagesItem = 7, checkBox = 8, firstField = 9, secondField = 10;
  const StandIn<AboutBox, Answers<AboutBoxShow, &AboutBox::show>> box(aboutBoxType, "test"_4cc);
  user.wait(200).clickAt(dialogItem(firstField)).key(platform::VK_TAB).type("7");
  // Tab goes to the second field and back, and typing replaces what is in a field: the first holds
  // 8 and the second 7.
  user.key(platform::VK_TAB, {platform::VK_SHIFT}).type("8").then([] {
    saveScreenshot("effects", frontDialog());
    EXPECT_EQ(itemText(frontDialog(), firstField) + itemText(frontDialog(), secondField), "87");
  });
  user.clickAt(dialogItem(pagesItem)).key(platform::VK_DOWN).key(platform::VK_RETURN);
  // The plus makes a value of the constant. A reference to it would need a capture.
  user.clickAt(dialogItem(checkBox)).then([] { EXPECT_EQ(lastHit, +checkBox); });
  // This is the point of row 1. A double click there shows the about box with the name from
  // describe().
  user.then([this] { user.doubleClick(pointIn(frontDialog(), {38, 60})); });
  clickRow(0);
  user.then([] {
    saveScreenshot("no_effect", frontDialog());
    const platform::POINT middle = itemMiddle(frontDialog(), pictureItem);
    // The two points are four pixels apart, on either side of the lower edge of what is drawn.
    EXPECT_EQ(platform::desktop::picture().at(middle.x, middle.y + 30), 0u);
    EXPECT_NE(platform::desktop::picture().at(middle.x, middle.y + 34), 0u);
  });
  user.key(platform::VK_ESCAPE);
  EXPECT_EQ(run(), cancelledError);
  EXPECT_EQ(shownPage, 2);
  EXPECT_EQ(AboutBox::shown, "Fine");
}

TEST_F(Effects, AnotherThreadMayDisposeOfTheDialogWhileAComponentWaits) {
  const StandIn<AboutBox, Answers<AboutBoxShow, &AboutBox::show>> box(aboutBoxType, "test"_4cc);
  // There are two ways into wait(): creating the effect in another row, and showing the about box.
  for (const bool choosesOther : {false, true}) {
    ASSERT_EQ(EffectDialogNew(nullptr, description, 0, &dialog), 0);
    ToolboxEvent event{};
    EffectDialogHandleEvent(&event, dialog);  // shows it
    std::thread other;
    // Set only after the dialog has created its first effect, which would otherwise start the
    // thread too early.
    wait = [&] {
      // Only the first call starts the thread. Assigning to a std::thread that still runs would
      // end the program.
      if (other.joinable()) return;
      std::latch begins{1};
      other = std::thread([&] {
        begins.count_down();
        EffectDialogDispose(dialog);
      });
      // The thread runs before the ticks begin, and the ticks give it time to get into the
      // disposal while the component has not returned yet.
      begins.wait();
      for (int i = 0; i < 20; ++i) DelayTicks(1, nullptr);
    };
    if (choosesOther)
      clickRow(0);
    else
      user.then([this] { user.doubleClick(pointIn(frontDialog(), {38, 60})); });
    user.during([&] {
      while (!other.joinable()) EventWaitNext(eventMask::all, &event, 1, nullptr);
    });
    // The thread uses the locals of this round, and so does wait, so both have to be done with
    // them before the round ends.
    other.join();
    wait = [] {};
  }
}

TEST_F(Effects, TheEditMenuWorksOnTheFieldWithTheFocus) {
  constexpr int firstField = 9, secondField = 10;
  const TestWindow window({0, 0, 50, 50});
  platform::SetMenu(window.native(), platform::CreateMenu());
  const MenuHandle menu = MenuCreate(901, CountedString("Edit"));
  // The keys differ from the usual ones, so a command works only if the dialog looks it up in this
  // menu.
  MenuAppendItems(menu, CountedString("Undo/U;-;Cut/K;Copy/L;Paste/M;Clear/N"));
  MenuInsertIntoBar(menu, 0);
  BuildNativeMenuBar(window.native());
  const auto choose = [this](char key) {
    user.then([this, key] {
      // Goes straight to the dialog and not through the user's keyboard.
      ToolboxEvent event{keyDownEvent, static_cast<Word>(key), 0, {}, eventModifier::control};
      EXPECT_EQ(EffectDialogHandleEvent(&event, dialog), noError);
    });
  };
  user.wait(200).then([this] {
    std::int16_t id = 901;
    EffectDialogHandleItem(dialog, effectAction::setEditMenu, toWord(&id));
  });
  user.clickAt(dialogItem(firstField)).key('A', {platform::VK_CONTROL});
  choose('K');
  user.key(platform::VK_TAB);
  // The first field's "1" has been cut. Pasting puts it in place of the "2", copying without a
  // selection leaves the clipboard alone, and two more pastes make "111".
  for (const char key : {'M', 'L', 'M', 'M'}) choose(key);
  user.then([] {
    EXPECT_EQ(itemText(frontDialog(), firstField), "");
    EXPECT_EQ(itemText(frontDialog(), secondField), "111");
  });
  user.key('A', {platform::VK_CONTROL});
  choose('N');
  user.then([] { EXPECT_EQ(itemText(frontDialog(), secondField), ""); });
  user.key(platform::VK_ESCAPE);
  EXPECT_EQ(run(), cancelledError);
  MenuRemoveFromBar(901);
  MenuDispose(menu);
}

TEST(DialogUtilities, ADialogInTheCallersStorageGetsItsKeysAndAGreyFrame) {
  const CompiledResources resources(R"(
    dialog 5 "" { bounds 50 50 150 250  window 1  position 0x380A }
    items 5 { button 70 130 90 190 "OK"  button 70 60 90 120 "Cancel"  user 10 10 50 50 })");
  EXPECT_EQ(LoadDialogById(6, nullptr, inFront, 0), nullptr);
  ToolboxDialog storage;
  ASSERT_EQ(LoadDialogById(5, &storage, inFront, loadDialogFlag::secondItemCancels), &storage);
  // The flag names only the item that cancels; the default item stays 0.
  EXPECT_EQ(std::pair(+storage.defaultItem, +storage.cancelItem), std::pair(0, 2));
  const platform::POINT corner = pointIn(&storage, {0, 0});
  // The position given replaces the place in the bounds, whose size is 200 by 100. The dialog is
  // centred across the screen, with a third of the free height above it: 412 and 222.
  EXPECT_EQ(corner.x, (1024 - 200) / 2);
  EXPECT_EQ(corner.y, (768 - 100) / 3);
  SetCurrentPort(&storage);
  DialogItemFrameGray(&storage, 3);
  // Two neighbouring pixels of the top edge have the same half tone, so the grey is a colour and
  // not a pattern of dots. The shift takes the 16-bit colour down to 8 bits.
  for (const std::int16_t h : {20, 21}) {
    const platform::POINT place = pointIn(&storage, {10, h});
    EXPECT_NEAR(platform::desktop::picture().at(place.x, place.y) & 0xFF,
                (storage.backgroundColor.blue >> 8) / 2, 2);
  }
  DialogDisposeWithItems(&storage);
  // The storage belongs to the test, so it can still be read after its items are gone.
  EXPECT_EQ(storage.itemList, nullptr);
}

}  // namespace
}  // namespace lumenfold
