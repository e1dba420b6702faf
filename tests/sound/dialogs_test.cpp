// The options of devices and compressors, and the recording dialog.
#include <gtest/gtest.h>
#include <lumenfold/sound_output.h>

#include "frame/owned_handle.h"
#include "sound/files/recorder.h"
#include "support/compiled_resources.h"
#include "support/dialog_user.h"
#include "test_microphone.h"

namespace lumenfold {
namespace {

using platform::VK_ESCAPE;
using platform::VK_RETURN;

// The step runs later, while the dialog is in front, so item and text are captured by value;
// references to these parameters would be dead by then.
std::function<void()> expectText(int item, std::string text) {
  return [=] { EXPECT_EQ(itemText(frontDialog(), item), text); };
}

// The steps queued in user are played while SoundSetInfo has its dialog up. The missing front
// window afterwards shows that the script's last step really closed it.
void runOptions(platform::ScriptedUser& user, InstanceReference component) {
  EXPECT_EQ(user.during([&] { return SoundSetInfo(component, 0, soundOptionsDialogInfo, 0); }), 0);
  EXPECT_EQ(GetFrontWindow(), nullptr);
}

TEST(SoundOptions, DevicesKeepConfirmedDigits) {
  constexpr int useDefault = 3, length = 5;
  for (const auto& [subtype, usual] :
       {std::pair(waveOutDeviceSubtype, "30"), {directSoundDeviceSubtype, "60"}}) {
    DesktopUser user;
    const OwnedInstance device(OpenFirstMatchingInstance(soundOutputType, subtype));
    user.then(expectText(length, usual));
    // The x is dropped and the digits replace the usual text, so Return stores 45. The next
    // opening types a 7 but leaves with Escape, and the third must still find 45.
    runOptions(user.type("4x5").key(VK_RETURN), device);
    runOptions(user.then(expectText(length, "45")).type("7").key(VK_ESCAPE), device);
    // These steps stay queued until the next line opens the dialog, so one opening shows 45, then
    // the usual text after the click.
    user.then(expectText(length, "45")).clickAt(dialogItem(useDefault));
    runOptions(user.then(expectText(length, usual)).clickAt(dialogItem(1)), device);
  }
}

TEST(SoundOptions, WideIntegersChangeTheirByteOrder) {
  constexpr int big = 3, little = 4;
  const auto expectChecked = [](int item) {
    return [item] {
      for (const int each : {big, little})
        EXPECT_EQ(ControlGetValue(itemControl(frontDialog(), each)), each == item);
    };
  };
  for (const FourCharacterCode format : {integer24Sound, integer32Sound}) {
    DesktopUser user;
    const OwnedInstance compressor(OpenFirstMatchingInstance(soundCompressorType, format));
    // Escape discards this click, so the next opening must still show big; after Return the choice
    // has to last.
    runOptions(user.clickAt(dialogItem(little)).key(VK_ESCAPE), compressor);
    user.then(expectChecked(big)).clickAt(dialogItem(little)).key(VK_RETURN);
    runOptions(user, compressor);
    runOptions(user.then(expectChecked(little)).key(VK_ESCAPE), compressor);
  }
}

// Items count from 1 in the order listed, and the enum in Recording depends on it: Keep is 1, Play
// is 6, three user items follow, and the first disabled text is 10.
constexpr const char* recordingResources = R"(
  dialog -16482 "" { bounds 0 0 110 380  window 1  hidden }
  items -16482 {
    button 76 304 96 368 "Keep"     button 12 304 32 368 "Cancel"
    button 12 12 40 68 "Record"     button 12 72 40 128 "Stop"
    button 12 132 40 188 "Pause"    button 12 192 40 248 "Play"
    user 10 256 42 288   user 56 12 68 288   user 74 110 92 190
    disabled text 72 240 86 288 ""  disabled text 88 240 102 296 "seconds"
    disabled text 88 240 102 296 "minutes"  disabled text 88 240 102 296 "hours"
    user 72 300 100 372
  })";

// The microphone is optional so that a test can ask for the dialog before any device exists;
// plugIn creates it.
class Recording : public testing::Test {
 protected:
  enum { keep = 1, cancel, record, stop, pause, play, longest = 10 };
  // With mono samples of one byte at 8,000 Hz, second serves both as the rate and as a count of
  // bytes.
  static constexpr int second = 8000, header = 42;

  void plugIn() {
    microphone.emplace();
    auto& settings = TestMicrophone::settings;
    settings[soundSampleRateInfo].first = sampleRateOf(second);
    settings[soundSampleSizeInfo].first = 8;
    settings[soundChannelCountInfo].first = 1;
    settings["asyn"_4cc] = {1, 2};
    settings["qual"_4cc] = {0, 4};
  }
  // The handle's size limits the recording: 125 seconds make 84 + 1,000,000 bytes, which the
  // dialog shows as 2:05.
  ErrorCode run(int seconds) {
    sound = OwnedHandle(AllocateHandle(84 + seconds * second));
    return user.during([&] {
      return RecordSoundDialog(nullptr, {80, 80}, "best"_4cc, sound.place());
    });
  }
  static std::function<void()> hear(int bytes) {
    return [bytes] { TestMicrophone::hear(bytes); };
  }
  static std::function<void()> expectEnabled(int item, bool enabled) {
    return
        [=] { EXPECT_EQ((*itemControl(frontDialog(), item))->hilite != inactiveHilite, enabled); };
  }

  DesktopUser user;
  std::optional<TestMicrophone> microphone;
  OwnedHandle sound;
};

// Each call gets one condition further: 84 bytes leave no room for samples, then the device is
// lacking, then the dialog's resources.
TEST_F(Recording, NeedsRoomADeviceAndADialog) {
  EXPECT_EQ(run(0), -108);
  EXPECT_EQ(run(1), -2092);
  plugIn();
  EXPECT_EQ(run(1), -192);
}

TEST_F(Recording, KeepsTheLastRecordingWithoutItsPauses) {
  plugIn();
  const CompiledResources resources(recordingResources);
  user.then(expectText(longest, "2:05")).then(expectEnabled(keep, false));
  user.clickAt(dialogItem(record)).then(hear(40 * second)).wait(200);
  user.clickAt(dialogItem(stop)).clickAt(dialogItem(record)).then(hear(second));
  // The second heard while paused is lost, so this take has 8,000 + 100 bytes. It also replaces
  // the 40 seconds recorded before it.
  user.clickAt(dialogItem(pause)).then(hear(second)).clickAt(dialogItem(pause)).then(hear(100));
  user.clickAt(dialogItem(stop)).clickAt(dialogItem(play)).then(expectEnabled(record, false));
  user.wait(2000).then(expectEnabled(record, true)).key(VK_RETURN);
  ASSERT_EQ(run(125), 0);
  ASSERT_EQ(GetHandleLength(sound), header + second + 100);
  // The microphone's bytes count upwards modulo 256, so the sample at index 200 is 200 if the take
  // begins right behind the 42 header bytes.
  EXPECT_EQ(bytesOf(sound)[header + 200], 200);
  EXPECT_EQ(TestMicrophone::settings["qual"_4cc].first, "best"_4cc);
}

TEST_F(Recording, StopsWhenFullAndCancellingLeavesTheHandlesSize) {
  plugIn();
  const CompiledResources resources(recordingResources);
  // The microphone offers 488,000 bytes where 480,000 fit, and Stop has to go inactive without a
  // click.
  user.then(expectText(longest, ":60")).key(0x70).wait(500).then(hear(61 * second));
  user.wait(200).then(expectEnabled(stop, false)).key(VK_ESCAPE);
  EXPECT_EQ(run(60), -128);
  EXPECT_EQ(GetHandleLength(sound), 84 + 60 * second);
}

}  // namespace
}  // namespace lumenfold
