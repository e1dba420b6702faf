/*
 * Checks sound input from finding a device to finishing a recorded file. The first two tests do
 * without a microphone and cover the built-in entry and the stored preference. The others share a
 * fixture that opens a test microphone and points a parameter block at a buffer; the test then
 * feeds bytes through TestMicrophone::hear or lets a synchronous recording fill the buffer. The
 * expected numbers follow from 88,200 bytes a second.
 */
#include <gtest/gtest.h>
#include <lumenfold/sound_files.h>

#include "sound/files/recording.h"
#include "sound/preferences.h"
#include "sound/test_microphone.h"
#include "support/temporary_folder.h"

namespace lumenfold {
namespace {

TEST(BuiltInSoundInput, IsListedAndDoesNotOpen) {
  CountedString name;
  InstanceReference device = 0;
  EXPECT_EQ(GetIndexedSoundInputDevice(1, name, nullptr), noError);
  EXPECT_EQ(name.view(), "Built-in");
  EXPECT_EQ(GetIndexedSoundInputDevice(2, name, nullptr), noSoundInputDeviceError);
  EXPECT_EQ(GetIndexedSoundInputDevice(0, name, nullptr), parameterError);
  // No name and the built-in name in other capitals fail alike, with the error for a device that
  // is known but cannot be opened. An unknown name gets a different error.
  EXPECT_EQ(OpenSoundInputDevice(nullptr, 1, &device), componentEntryNotFoundError);
  EXPECT_EQ(OpenSoundInputDevice(CountedString("BUILT-IN"), 1, &device),
            componentEntryNotFoundError);
  EXPECT_EQ(OpenSoundInputDevice(CountedString("Other"), 1, &device), noSoundInputDeviceError);
  EXPECT_EQ(CloseSoundInputDevice(0), badSoundInputDeviceError);
}

// The stored value is a length byte followed by the characters. With five bytes stored, a length
// of 4 fits exactly, while a length of 5 would reach past the end and counts as no preference.
TEST(PreferredSoundInput, IsANameThatLiesWithinItsData) {
  CountedString name;
  const auto readBack = [&](std::string_view stored) {
    writeSoundPreference("STR "_4cc, "Input Device", stored.data(), stored.size());
    return GetSoundInputDevicePref(name);
  };
  EXPECT_EQ(GetSoundInputDevicePref(name), resourceNotFoundError);
  EXPECT_EQ(readBack("\4Line"), noError);
  EXPECT_EQ(name.view(), "Line");
  EXPECT_EQ(readBack("\5Line"), resourceNotFoundError);
}

// The microphone is a member, so it exists before SetUp opens it by name. The block points into
// the fixture's own buffer and starts with no length asked for.
class SoundInput : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(OpenSoundInputDevice(CountedString("microphone"), openForRecording, &device),
              noError);
    block = {.device = device, .bufferLength = sizeof buffer, .buffer = buffer};
  }

  const TestMicrophone microphone;
  InstanceReference device = 0;
  std::uint8_t buffer[10000] = {};
  SoundInputParamBlock block;
};

TEST_F(SoundInput, RecordsAtOnceAsMuchAsTheBufferHolds) {
  std::uint32_t value = 1000;
  EXPECT_EQ(SoundInputMillisecondsToBytes(device, &value), noError);
  // A second is 88,200 bytes, but the conversion comes out one lower. Adding that byte again makes
  // the way back give the full 1,000 ms.
  EXPECT_EQ(value, 88199u);
  EXPECT_EQ(SoundInputBytesToMilliseconds(device, &++value), noError);
  EXPECT_EQ(value, 1000u);

  block.milliseconds = 500;
  EXPECT_EQ(RecordSoundInput(&block, false), noError);
  // Half a second would need 44,100 bytes, so the 10,000 of the buffer decide; they last 113.4 ms,
  // reported as 113.
  EXPECT_EQ(std::tuple(block.error, block.byteCount, block.milliseconds),
            std::tuple(0, 10000u, 113u));
  EXPECT_EQ(buffer[9999], 9999 % 256);
  block.buffer = nullptr;
  EXPECT_EQ(RecordSoundInput(&block, false), noRecordingBufferError);
}

TEST_F(SoundInput, RecordsInTheBackgroundUntilFullStoppedOrClosed) {
  // Counting the calls in userValue shows that filling, stopping and closing each complete the
  // request once.
  block.completion = [](SoundInputParamBlock* done) { return ++done->userValue, 0; };
  block.byteCount = 8820;
  ASSERT_EQ(RecordSoundInput(&block, true), noError);
  EXPECT_EQ(block.error, 1);
  EXPECT_EQ(RecordSoundInput(&block, true), soundDeviceBusyError);
  TestMicrophone::hear(882);
  PauseSoundInput(device);
  // These bytes arrive during the pause and must not count: 2 * 882 gives 1,764 bytes or 20 ms,
  // out of 8,820 bytes or 100 ms.
  TestMicrophone::hear(5000);
  ResumeSoundInput(device);
  TestMicrophone::hear(882);
  std::int16_t status;
  std::uint16_t level;
  std::uint32_t total, recorded, totalTime, recordedTime;
  ASSERT_EQ(
      GetSoundInputStatus(device, &status, &level, &total, &recorded, &totalTime, &recordedTime),
      noError);
  EXPECT_EQ(std::tuple(status, level, total, recorded, totalTime, recordedTime),
            std::tuple(1, 0x42, 8820u, 1764u, 100u, 20u));
  // Just 7,056 bytes are still wanted, so the request ends by itself with error 0 and ignores the
  // rest.
  TestMicrophone::hear(10000);
  EXPECT_EQ(std::tuple(block.error, block.milliseconds, block.userValue), std::tuple(0, 100u, 1));

  ASSERT_EQ(RecordSoundInput(&block, true), noError);
  TestMicrophone::hear(40);
  EXPECT_EQ(StopSoundInput(device), noError);
  EXPECT_EQ(std::tuple(block.error, block.byteCount), std::tuple(soundStoppedError, 40u));

  ASSERT_EQ(RecordSoundInput(&block, true), noError);
  EXPECT_EQ(CloseSoundInputDevice(device), noError);
  EXPECT_EQ(block.userValue, 3);
  EXPECT_EQ(PauseSoundInput(device), badSoundInputDeviceError);
}

TEST_F(SoundInput, GetsHeadersByItsSettings) {
  SoundBufferDescription sound;
  std::uint32_t packets = 0, offset = 0;
  const Handle resource = AllocateHandle(84);
  ASSERT_EQ(SetupSoundHeaderFromDevice(resource, device), noError);
  // The result is the whole length, 84 + 4,000. At four bytes a packet the samples make 1,000
  // packets.
  EXPECT_EQ(FinishRecordedSoundHeader(device, resource, 4000), 4084u);
  ASSERT_EQ(GetSoundResourceFormat(resource, &sound, &packets, &offset), noError);
  EXPECT_EQ(packets, 1000u);
  DestroyHandle(resource);

  const TemporaryFolder folder;
  // The file starts out longer than the recording, so finishing has to cut off the old bytes.
  folder.write("take", std::string(20000, 'x'));
  const FileSpec spec = folder.spec("take");
  FileReference file = 0;
  OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file);
  ASSERT_EQ(BeginRecordingToFile(device, file), noError);
  // The device is switched to signed samples for the length of the file recording, and finishing
  // puts the setting back.
  EXPECT_EQ(TestMicrophone::settings[inputSignedSamplesInfo].first, 1u);
  std::int32_t count = 401;
  WriteFileRef(file, &count, buffer);
  ASSERT_EQ(FinishRecordingToFile(device, file, 401), noError);
  EXPECT_EQ(TestMicrophone::settings[inputSignedSamplesInfo].first, 0u);
  SetFilePosition(file, fromStart, 0);
  ASSERT_EQ(ParseAIFFHeader(file, &sound, &packets, &offset), noError);
  EXPECT_EQ(packets, 100u);
  // The odd count of 401 bytes is padded to 402 in the file, while the header counts 100 whole
  // packets.
  EXPECT_EQ(folder.read("take").size(), offset + 402);
  CloseFileRef(file);
}

}  // namespace
}  // namespace lumenfold
