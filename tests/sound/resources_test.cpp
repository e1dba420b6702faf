/*
 * Writes sounds as resource data in text, compiles and loads them, and compares what is heard with
 * frames worked out by hand. Malformed ones must be refused before their first command runs. Two
 * further tests go the other way: they let the library fill in a header, then read back its
 * description from memory or its bytes from a file. The texts are put together from the two
 * headers below and withCommand, and the offsets in them must fit the bytes in front of the
 * header.
 */
#include <lumenfold/sound_files.h>

#include "sound/playing.h"
#include "support/compiled_resources.h"
#include "support/plain_sound.h"

namespace lumenfold {
namespace {

using SoundResources = Listening;

// The leading 0 stands where an address could be: the samples follow the header instead. Then come
// 2 channels and, after the bytes, 2 frames; the last four shorts are their samples.
const std::string stereoHeader =
    "longs 0 2 0x56220000 0 0 bytes 0xFF 60 longs 2 shorts 0 0 0 0 0 "
    "longs 0 0 0 shorts 16 0 longs 0 0 0 shorts 1 -2 300 -32768";
const std::string byteHeader = "longs 0 3 0x56220000 0 0 bytes 0 60 0xFF 0 0x81";

/// Format 1, for the sampled synthesizer, with one command: what follows lies at offset 20.
std::string withCommand(const std::string& number, const std::string& shortParameter,
                        const std::string& longParameter, const std::string& rest) {
  // Three shorts, a long, three shorts and a long make 6 + 4 + 6 + 4 = 20 bytes; a change here
  // shifts the offsets in the tests.
  return "shorts 1 1 5 longs 0 shorts 1 " + number + " " + shortParameter + " longs " +
         longParameter + " " + rest;
}

class StoredSound : CompiledResources {
 public:
  explicit StoredSound(const std::string& data)
      : CompiledResources("data 'snd ' 1 { " + data + " }") {}
  operator Handle() const { return LoadResourceById("snd "_4cc, 1); }
};

TEST_F(SoundResources, PlayInBothFormatsThroughEitherDevice) {
  const SoundFrames stereo = {{1, -2}, {300, -32768}};
  // A byte is heard with its top bit flipped and repeated in both halves: 0 becomes 0x80, then
  // 0x8080, which is -0x7F80.
  const SoundFrames bytes = {{0x7F7F, 0x7F7F}, {-0x7F80, -0x7F80}, {0x101, 0x101}};
  const std::pair<std::string, SoundFrames> cases[] = {
      {withCommand("0x8051", "0", "20", stereoHeader), stereo},
      {withCommand("0x8051", "0", "21", "bytes 0 " + stereoHeader), stereo},  // at an odd address
      {"shorts 1 2 5 longs 0 shorts 1 longs 0 shorts 1 0x8051 0 longs 26 " + byteHeader, bytes},
      {"shorts 2 0 1 0x8050 0 longs 20 " + stereoHeader, stereo}};
  for (const FourCharacterCode device : {waveOutDeviceSubtype, directSoundDeviceSubtype}) {
    SetSoundOutputDevice(soundDevice(device));
    for (const auto& [data, frames] : cases) {
      const StoredSound sound(data);
      const platform::SoundListener listener;
      const std::uint8_t flags = GetHandleFlags(sound);
      // Without a channel the whole sound must have been heard on return, although true would not
      // wait on a channel of one's own. The handle's flags must then be as before.
      EXPECT_EQ(PlaySoundResource(nullptr, sound, true), noError);
      EXPECT_EQ(audible(listener.heard()), frames);
      EXPECT_EQ(GetHandleFlags(sound), flags);
    }
  }
}

TEST_F(SoundResources, PlayNotesOnAChannelWithoutASynthesizer) {
  // Two commands: note 69 for 1000 half milliseconds, then a callback with 9. Played twice, that
  // makes 2 * 500 ms, or 22050 frames.
  const StoredSound tune("shorts 1 0 2  40 1000 longs 69 shorts 13 9 longs 0");
  TestChannel channel(0);
  EXPECT_EQ(PlaySoundResource(channel, tune, true), noError);
  EXPECT_TRUE(channel.callbacks.empty());
  EXPECT_EQ(PlaySoundResource(channel, tune, false), noError);
  EXPECT_EQ(channel.callbacks.size(), 2u);
  const SoundFrames heard = heardAfter(100);
  EXPECT_NEAR(heard.size(), 22050, 3);
  EXPECT_NEAR(pitchOf(std::span(heard).first(10000)), 440, 0.44);
}

TEST_F(SoundResources, MayNameNoAddressAndNothingOutsideThemselves) {
  // Among them: an offset that would wrap round when the header's size is added, 4 samples
  // announced with 3 there, an address in place of the 0, a header cut short and a wave of 4 bytes
  // that has 3.
  std::vector<std::string> cases = {
      "shorts 3 0 0",
      "shorts 1",
      "shorts 1 9 5 longs 0",
      "shorts 1 0 2 13 0 longs 0",
      "shorts 2 0 0",
      withCommand("0x8051", "0", "0xFFFFFFF0", byteHeader),
      withCommand("0x8051", "0", "20", "longs 0 4 0x56220000 0 0 bytes 0 60 1 2 3"),
      withCommand("0x8051", "0", "20", "longs 8 1 0x56220000 0 0 bytes 0 60 1"),
      withCommand("0x8051", "0", "20", "longs 0 1 0 0 0 bytes 0 60 1"),
      withCommand("0x8051", "0", "20", "longs 0 1 0x56220000 0 0 bytes 0xFF 60 1 2 3"),
      withCommand("0x803C", "4", "20", "bytes 1 2 3"),
      "shorts 1 0 2 13 0 longs 0 shorts 45 0 longs 4096"};  // its first command doesn't run
  // Without 0x8000 the 20 would be an address rather than an offset.
  for (const int number : {60, 80, 81, 83})
    cases.push_back(withCommand(std::to_string(number), "1", "20", byteHeader));
  for (const int number : {45, 47, 51, 52, 53, 84, 85, 87})
    cases.push_back(withCommand(std::to_string(0x8000 + number), "0", "20", stereoHeader));
  TestChannel channel(0);
  for (const std::string& data : cases)
    EXPECT_EQ(PlaySoundResource(channel, StoredSound(data), false), badSoundFormatError) << data;
  EXPECT_TRUE(channel.callbacks.empty());
  EXPECT_EQ(PlaySoundResource(nullptr, nullptr, false), badSoundResourceError);
}

TEST_F(SoundResources, AreDescribedAsTheyWereSetUp) {
  // The setups are for 6800 bytes. With 2 channels an IMA packet takes 2 * 34 bytes, so there are
  // 100 of 64 frames, or 6400; a 6:1 packet is one byte for 6 frames, which makes 40800.
  const struct {
    FourCharacterCode compression;
    std::int16_t channels, sampleSize, headerSize;
    FourCharacterCode format;
    std::uint32_t packets;
    std::int32_t frames;
  } cases[] = {{uncompressedSound, 1, 8, 42, offsetBinarySound, 6800, 6800},
               {uncompressedSound, 2, 8, 84, offsetBinarySound, 3400, 3400},
               {uncompressedSound, 2, 16, 84, littleEndianSound, 1700, 1700},
               {imaSound, 2, 16, 84, imaSound, 100, 6400},
               {threeToOneSound, 2, 8, 84, threeToOneSound, 1700, 10200},
               {sixToOneSound, 1, 8, 84, sixToOneSound, 6800, 40800}};
  const Handle sound = AllocateClearedHandle(84);
  std::int16_t size = 0;
  for (const auto& each : cases) {
    ASSERT_EQ(SetupSoundHeader(sound, each.channels, toneSampleRate, each.sampleSize,
                               each.compression, 60, 6800, &size),
              noError);
    SoundBufferDescription found;
    std::uint32_t packets = 0, offset = 0;
    ASSERT_EQ(GetSoundResourceFormat(sound, &found, &packets, &offset), noError);
    EXPECT_EQ(std::tuple(size, found.format, found.channelCount, found.sampleSize, packets,
                         found.frameCount),
              std::tuple(each.headerSize, each.format, each.channels, each.sampleSize, each.packets,
                         each.frames));
    EXPECT_EQ(found.sampleRate, toneSampleRate);
    EXPECT_EQ(offset, static_cast<std::uint32_t>(size));
  }
  // Reads what the last case of the loop has left in the handle, so a case added after it would
  // change the number.
  EXPECT_EQ(static_cast<std::uint16_t*>(*sound)[3], 0x480);  // mono, 6:1
  EXPECT_EQ(SetupSoundHeader(sound, 0, toneSampleRate, 16, uncompressedSound, 60, 4, &size),
            parameterError);
  EXPECT_EQ(SetupSoundHeader(sound, 1, toneSampleRate, 4, offsetBinarySound, 60, 4, &size),
            parameterError);
  EXPECT_EQ(SetupSoundHeader(sound, 1, toneSampleRate, 16, "what"_4cc, 60, 4, &size),
            unplayableFormatError);
  ResizeHandle(sound, 83);
  SoundBufferDescription found;
  std::uint32_t number;
  EXPECT_EQ(GetSoundResourceFormat(sound, &found, &number, &number), badSoundFormatError);
  DestroyHandle(sound);
}

TEST_F(SoundResources, HaveTheirExactRateBigEndianInAFile) {
  const TemporaryFolder folder;
  CreateResourceFileByName(CountedString(folder.path("file")));
  const ResourceFileRef file = OpenResourceFileByName(CountedString(folder.path("file")));
  const Handle sound = AllocateClearedHandle(84);
  ASSERT_EQ(SetupSoundHeader(sound, 2, sampleRateOf(22050), 16, uncompressedSound, 60, 0, nullptr),
            noError);
  AddResourceToCurrentFile(sound, "snd "_4cc, 128, CountedString());
  // The file must be closed before it is read, and the handle goes with it, so it isn't destroyed
  // here.
  CloseResourceFile(file);
  // 0xAC doesn't fit a signed char, hence the character; and the zeros would end the string if its
  // size weren't given.
  constexpr char rate[] = {0x40, 0x0D, '\xAC', 0x44, 0, 0, 0, 0, 0, 0};
  EXPECT_NE(folder.read("file.#Res").find(std::string_view(rate, sizeof rate)), std::string::npos);
}

}  // namespace
}  // namespace lumenfold
