/*
 * Tests the standard sound settings component, first through its calls and then through its dialog
 * with a simulated user. `Settings` wraps one instance and reads or writes a setting by its code;
 * `sound` gathers rate, sample size, channels and format so they can be compared at once. Settings
 * also travel between instances as a state block or as atoms, and both routes are checked. In the
 * dialog tests a user's steps are queued first, and `run` then carries them out while the dialog
 * is open.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "controller/dialog_tools.h"
#include "controller/sound_settings/rate_text.h"
#include "frame/owned_handle.h"
#include "support/beeps.h"
#include "support/dialog_user.h"
#include "support/handles.h"
#include "support/screenshots.h"
#include "support/stand_ins.h"
#include "support/stored_atoms.h"

namespace lumenfold {
namespace {

using namespace soundSetting;
using Texts = std::vector<std::string>;

// Item numbers in the dialog; the gaps are items the tests do not touch.
enum {
  ok = 1,
  cancel,
  rateField,
  bits8,
  bits16,
  mono,
  stereo,
  rates,
  compressors = 13,
  options = 15
};

// Lays the words out in the machine's own byte order, as the state block has them; atoms are
// compared through `stored::longs` instead.
std::string native(std::initializer_list<std::uint32_t> words) {
  return {reinterpret_cast<const char*>(words.begin()), 4 * words.size()};
}

struct Settings {
  template <typename T>
  T get(FourCharacterCode code) const {
    T value{};
    EXPECT_EQ(StdSoundSettingsGetSetting(instance, code, &value), noError);
    return value;
  }
  template <typename T>
  std::int32_t set(FourCharacterCode code, T value) const {
    return StdSoundSettingsSetSetting(instance, code, &value);
  }
  std::string bytes(FourCharacterCode code) const {
    // A handle from the component belongs to the caller, and "none" tells a missing handle from an
    // empty one.
    const OwnedHandle handle(get<Handle>(code));
    return handle ? contentsOf(handle) : "none";
  }
  void setBytes(FourCharacterCode code, const std::string& bytes) const {
    // The handle is freed at the end of this statement, so the component has to keep a copy.
    EXPECT_EQ(set<Handle>(code, OwnedHandle(newHandle(bytes))), noError);
  }
  auto sound() const {
    return std::tuple(get<SampleRate>(rate), int{get<std::uint16_t>(sampleSize)},
                      int{get<std::uint16_t>(channelCount)}, get<FourCharacterCode>(format));
  }

  OwnedInstance instance{OpenFirstMatchingInstance(settingsDialogType, soundSettingsSubtype)};
};

// The rate is 16.16 fixed point: 0x56EE is 22254, and 0x8BA3 / 65536 adds about 0.545 hertz.
const auto defaults = std::tuple(0x56EE8BA3u, 16, 1, "twos"_4cc);

TEST(SoundSettings, TakesOnlyWhatCanBe) {
  const Settings settings;
  EXPECT_EQ(settings.sound(), defaults);
  EXPECT_EQ(settings.get<std::uint32_t>(preferences), 32u);
  EXPECT_EQ(settings.set<std::uint16_t>(sampleSize, 12), parameterError);
  EXPECT_EQ(settings.set<std::uint16_t>(channelCount, 3), parameterError);
  EXPECT_EQ(settings.set(format, "what"_4cc), noComponentError);
  EXPECT_EQ(settings.set("what"_4cc, 0), extensionNotFoundError);
  EXPECT_EQ(StdSoundSettingsSetSetting(settings.instance, rate, nullptr), parameterError);
  EXPECT_EQ(StdSoundSettingsGetSetting(settings.instance, rate, nullptr), parameterError);
  // None of the refused calls may have changed the sound.
  EXPECT_EQ(settings.sound(), defaults);
  settings.set(format, "NONE"_4cc);
  // "NONE" is accepted but read back as "raw ".
  EXPECT_EQ(settings.get<FourCharacterCode>(format), "raw "_4cc);
}

// Sends the settings from the first instance to the second as a block, and from there to the third
// as atoms, so a loss on either way shows at the end.
TEST(SoundSettings, SurviveBlockAndAtoms) {
  const Settings first, second, third;
  first.set(rate, 0x1F400000);
  first.set<std::uint16_t>(sampleSize, 8);
  first.set<std::uint16_t>(channelCount, 2);
  first.set(format, "ulaw"_4cc);
  first.setBytes(compressorSettings, "own");
  // Each record is its length, its code and its data, and the length counts all three: 12 for a
  // long, 10 for a short, 11 for "own". Records are not padded, and a length of 0 ends the block.
  EXPECT_EQ(first.bytes(state), native({12, rate, 0x1F400000, 10, sampleSize}) +
                                    std::string({8, 0}) + native({10, channelCount}) +
                                    std::string({2, 0}) + native({12, format, "ulaw"_4cc}) +
                                    native({11, compressorSettings}) + "own" + native({0}));
  second.setBytes(state, first.bytes(state));

  OwnedHandle atoms, stored(AllocateHandle(0));
  ASSERT_EQ(StdSoundSettingsGetAtoms(second.instance, atoms.place()), noError);
  const AtomReference parent = AtomFindChildById(atoms, rootAtom, "soun"_4cc, 1, nullptr);
  const AtomReference rateAtom = AtomFindChildById(atoms, parent, rate, 1, nullptr);
  AtomCopyDataToHandle(atoms, rateAtom, stored);
  EXPECT_EQ(contentsOf(stored), stored::longs({0x1F400000}));
  EXPECT_EQ(StdSoundSettingsSetAtoms(third.instance, atoms), noError);
  EXPECT_EQ(third.sound(), first.sound());
  EXPECT_EQ(third.bytes(compressorSettings), "own");
  // Two bytes are too few for a rate, so the whole set of atoms must be refused.
  AtomSetData(atoms, rateAtom, 2, "no");
  EXPECT_NE(StdSoundSettingsSetAtoms(third.instance, atoms), noError);

  // A null state restores the defaults and drops the compressor's settings.
  third.set<Handle>(state, nullptr);
  EXPECT_EQ(third.sound(), defaults);
  EXPECT_EQ(third.bytes(compressorSettings), "none");
}

TEST(SoundSettings, ABlockPlantsNothingAndEndsWithItsHandle) {
  const Settings settings;
  // Only the "ima4" record may take effect. Procedures, allowed formats and a nested state are not
  // taken from a block, the next record has two bytes for a rate, and the last claims 13 bytes
  // where 12 are left.
  settings.setBytes(state, native({64, procedures}) + std::string(56, 'x') +
                               native({16, allowedFormats, 1, 1, 16, state, 1, 1}) +
                               native({10, rate}) + "no" + native({12, format, "ima4"_4cc}) +
                               native({13, rate, 0x1F400000}));
  EXPECT_EQ(settings.sound(), std::tuple(0x56EE8BA3u, 16, 1, "ima4"_4cc));
  EXPECT_EQ(settings.get<SoundSettingsProcedures>(procedures).filter, nullptr);
}

TEST(SoundSettings, DescribesItself) {
  const Settings settings;
  const auto text = [&] {
    OwnedHandle handle;
    StdSoundSettingsDescribe(settings.instance, handle.place());
    return contentsOf(handle);
  };
  // The rate is rounded to three decimals, 22254.545 hertz giving 22.255, and zeros at the end are
  // dropped, as in "10 kHz".
  EXPECT_EQ(text(),
            "Format: 16-bit Big Endian\rSample rate: 22.255 kHz\rSample size: 16\rChannels: 1\r");
  settings.set(format, "raw "_4cc);
  settings.set(rate, 10000 << 16);
  EXPECT_EQ(text(), "Format: Uncompressed\rSample rate: 10 kHz\rSample size: 16\rChannels: 1\r");
}

TEST(SoundSettings, ReadsRatesInKilohertz) {
  // Either a point or a comma marks the decimals, blanks around the number are ignored, and an
  // empty text is 0.
  for (const auto& [text, hertz] : {std::pair{"44.100", 44100.},
                                    {" +008  ", 8000},
                                    {",5", 500},
                                    {"", 0},
                                    {"11.0255", 11025.5},
                                    {"65.535", 65535}})
    EXPECT_EQ(rateOfKilohertzText(text), hertz * 65536) << text;
  // 65.536 kHz is one hertz more than 16 integer bits hold. The last text is 2 to the 64th plus 8,
  // which would pass for 8 if the sum wrapped round in 64 bits.
  for (const char* text :
       {"1.2.3", "1,2.3", "4k", "k4", "4 4", "-8", "65.536", "18446744073709551624"})
    EXPECT_EQ(rateOfKilohertzText(text), std::nullopt) << text;
}

// ---- The dialog

class SoundSettingsDialog : public testing::Test {
 protected:
  static DialogItemRef item(int number) { return {frontDialog(), number}; }
  // Leading blanks are cut off so that only the names are compared.
  static Texts menuOf(int number) {
    Texts texts;
    for (int each = 1; each <= MenuCountItems(item(number).menu()); ++each) {
      const std::string text = menuItemText(item(number).menu(), each);
      texts.push_back(text.substr(text.find_first_not_of(' ')));
    }
    return texts;
  }
  // However the dialog ends, it must leave the current resource file as it was and no window or
  // menu of its own behind.
  std::int32_t run() {
    const ResourceFileRef file = CurrentResourceFileRef();
    const auto result = user.during([&] { return StdSoundSettingsRunDialog(settings.instance); });
    EXPECT_EQ(CurrentResourceFileRef(), file);
    EXPECT_EQ(GetFrontWindow(), nullptr);
    EXPECT_EQ(MenuFindById(-19182), nullptr);
    return result;
  }

  DesktopUser user;
  Beeps beeps;
  Settings settings;
};

TEST_F(SoundSettingsDialog, OkKeepsTheChoiceAndCancelNothing) {
  // Cancel goes first, because the second round again expects to open on the defaults.
  for (const int button : {cancel, ok}) {
    user.wait(300).then([] {
      EXPECT_EQ(item(rateField).text(), "22.255");
      EXPECT_EQ(item(rates).value(), 5);
      EXPECT_EQ(menuOf(rates),
                (Texts{"8.000", "11.025", "11.127", "22.050", "22.255", "44.100", "48.000"}));
      EXPECT_EQ(menuOf(compressors),
                (Texts{"None", "-", "24-bit Integer", "32-bit Integer", "ALaw 2:1", "IMA 4:1",
                       "TESE 3-to-1", "TESE 6-to-1", "\xB5Law 2:1"}));
    });
    user.clickAt(dialogItem(bits8)).clickAt(dialogItem(stereo));
    user.clickAt(dialogItem(rates));
    // Six steps down lead to the sixth row, 44.100.
    for (int row = 0; row < 6; ++row) user.key(platform::VK_DOWN);
    user.key(platform::VK_RETURN);
    // Row 6 is "IMA 4:1", which needs 16 bits: the choice of 8 bits made above is overruled and
    // its button goes inactive.
    user.clickAt(dialogItem(compressors)).clickAt(popUpRow(compressors, 6));
    user.clickAt(dialogItem(compressors)).clickAt(popUpRow(compressors, 2));  // the separator
    user.then([] {
      EXPECT_EQ(item(rateField).text(), "44.100");
      EXPECT_FALSE(item(bits8).isActive());
      saveScreenshot("sound_settings", frontDialog());
    });
    user.clickAt(dialogItem(button));
    EXPECT_EQ(run(), button == ok ? noError : cancelledError);
    EXPECT_EQ(settings.sound(),
              button == ok ? std::tuple(0xAC440000u, 16, 2, "ima4"_4cc) : defaults);
  }
  EXPECT_EQ(beeps.count, 0);
}

TEST_F(SoundSettingsDialog, WantsANumberForTheRate) {
  settings.set(rate, 12345 << 16);
  // A rate that is not in the list is put on top, with a separator below it.
  user.wait(300).then([] { EXPECT_EQ(menuOf(rates)[0] + menuOf(rates)[1], "12.345-"); });
  // The "k" is refused with a beep; the second point is let in, as the text is judged only on
  // Return.
  user.type("1.k2.").then([&] {
    EXPECT_EQ(item(rateField).text(), "1.2.");
    EXPECT_EQ(beeps.count, 1);
  });
  // Return on "1.2." beeps and the dialog stays. Then "92" loses its 9 at the front, the cursor
  // goes right and back, and "3" makes it "32".
  user.key(platform::VK_RETURN).type("92").key(platform::VK_HOME).key(platform::VK_DELETE);
  user.key(platform::VK_RIGHT).key(platform::VK_LEFT).type("3").key(platform::VK_RETURN);
  EXPECT_EQ(run(), noError);
  EXPECT_EQ(beeps.count, 2);
  // Accepting the dialog has also turned the format from "twos" into "raw ".
  EXPECT_EQ(settings.sound(), std::tuple(32000u << 16, 16, 1, "raw "_4cc));
}

/// Mono only; its options become its atoms.
struct FussyCompressor {
  std::int32_t get(SoundSourceId, FourCharacterCode info, void* out) {
    if (info == soundOptionsDialogInfo) *static_cast<std::uint16_t*>(out) = 1;
    if (info == soundFormatAtomsInfo)
      *static_cast<Handle*>(out) =
          newHandle(stored::atom("frma", "fuss") + stored::atom("told", told));
    return noError;
  }
  std::int32_t set(SoundSourceId, FourCharacterCode info, Word value) {
    // Format atoms come as a handle, whose value differs from run to run, so 0 is noted in its
    // place.
    told += stored::longs({info, info == soundFormatAtomsInfo ? 0 : value});
    return noError;
  }
  std::string told;
};

TEST_F(SoundSettingsDialog, AsksTheCompressorForItsOptions) {
  const StandIn<FussyCompressor, Answers<SoundGetInfo, &FussyCompressor::get>,
                Answers<SoundSetInfo, &FussyCompressor::set>>
      compressor(soundCompressorType, "fuss"_4cc);
  settings.setBytes(allowedFormats, native({"fuss"_4cc, "twos"_4cc}));
  // These atoms name another format, so they must not be handed to this compressor.
  settings.setBytes(compressorSettings, stored::atom("frma", "ima4"));
  settings.set<std::uint16_t>(channelCount, 2);
  // Builds the expected atoms: rate and channels in the middle, with whatever else was told before
  // and behind. The rate is 22255 exactly, as the field shows it, and the two channels have become
  // 1.
  const auto atomsAfter = [](std::string before, std::string behind) {
    return stored::atom("frma", "fuss") +
           stored::atom("told",
                        before + stored::longs({"cprt"_4cc, 22255 << 16, "cpct"_4cc, 1}) + behind);
  };
  user.wait(300).then([] {
    EXPECT_EQ(MenuCountItems(item(compressors).menu()), 1);
    EXPECT_FALSE(item(stereo).isActive());
  });
  user.clickAt(dialogItem(ok));
  run();
  EXPECT_EQ(settings.bytes(compressorSettings), atomsAfter("", ""));
  user.wait(300).clickAt(dialogItem(options)).clickAt(dialogItem(ok));
  run();
  // This time the stored atoms are the compressor's own and are given back first; the options
  // button adds the last entry. Nothing of the first run remains in `told`, so each run has a
  // compressor of its own.
  EXPECT_EQ(settings.bytes(compressorSettings),
            atomsAfter(stored::longs({"wave"_4cc, 0}), stored::longs({"optd"_4cc, 0})));
}

TEST_F(SoundSettingsDialog, TheClientsFilterComesFirst) {
  settings.set(procedures,
               SoundSettingsProcedures{
                   .filter =
                       [](ToolboxDialog*, ToolboxEvent*, std::int16_t* hit, Word reference) {
                         *hit = static_cast<std::int16_t>(reference);
                         // Reports the hit as handled, so the dialog ends on Cancel though no user
                         // step was queued.
                         return true;
                       },
                   .reference = cancel});
  EXPECT_EQ(run(), cancelledError);
}

}  // namespace
}  // namespace lumenfold
