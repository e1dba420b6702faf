/*
 * Checks the writing and parsing of AIFF and AIFC headers, both against the Sox program and
 * against exact bytes and offsets. A header is written to a temporary file and read back as bytes,
 * to which the tests append the samples themselves, as SetupAIFFHeader writes none. Parsed goes
 * the other way: it puts bytes into such a file and keeps what the parser makes of them.
 */
#include <lumenfold/sound_files.h>

#include "sound/yardstick.h"
#include "storage/byte_order.h"
#include "support/plain_sound.h"

namespace lumenfold {
namespace {

class OpenFile {
 public:
  explicit OpenFile(const SoundBytes& contents = {}) {
    folder_.write("sound", {contents.begin(), contents.end()});
    const FileSpec spec = folder_.spec("sound");
    EXPECT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file_), noError);
  }
  ~OpenFile() { CloseFileRef(file_); }
  operator FileReference() const { return file_; }

  SoundBytes contents() const {
    const std::string text = folder_.read("sound");
    return {text.begin(), text.end()};
  }

 private:
  TemporaryFolder folder_;
  FileReference file_ = 0;
};

struct Parsed {
  SoundBufferDescription sound = {};
  std::uint32_t packets = 0, offset = 0;
  // Declared last because its initializer fills the members above through pointers; were it first,
  // their default values would overwrite the results.
  ErrorCode error;

  explicit Parsed(const SoundBytes& file)
      : error(ParseAIFFHeader(OpenFile(file), &sound, &packets, &offset)) {}
};

SoundBytes header(std::int16_t channels, std::int16_t sampleSize, FourCharacterCode compression,
                  std::uint32_t dataBytes) {
  const OpenFile file;
  // The frame count of 77 differs from what the byte counts come to in the known formats, which
  // shows whether the header's count was worked out or just taken over.
  EXPECT_EQ(
      SetupAIFFHeader(file, channels, sampleRateOf(44100), sampleSize, compression, dataBytes, 77),
      noError);
  return file.contents();
}

TEST(Aiff, IsReadByTheYardstick) {
  const SoundSamples noise = soundNoise(2 * 1000);
  const auto stored =
      TestConverter(soundFormat(littleEndianSound, 2), soundFormat(bigEndianSound, 2))
          .convert<std::uint8_t>(noise, 1000, 4000);
  const SoundBytes file = header(2, 16, uncompressedSound, 4000) + stored;
  // A rate or a channel count that it misread would be converted.
  EXPECT_EQ(throughSox<std::int16_t>("-t aiff", file, std::string(soxWords) + "-r 44100 -c 2"),
            noise);
}

TEST(Aiff, OfTheYardstickIsParsed) {
  const SoundSamples noise = soundNoise(2 * 777);
  for (const auto& [type, bits] :
       {std::pair{"aiff", 16}, {"aifc", 16}, {"aiff", 24}, {"aiff", 32}}) {
    const auto file = throughSox<std::uint8_t>(
        std::string(soxWords) + "-r 48000 -c 2", noise,
        std::string("--comment odd -t ") + type + " -b " + std::to_string(bits));
    const Parsed parsed(file);
    ASSERT_EQ(parsed.error, noError);
    EXPECT_EQ(std::tuple(parsed.sound.format, parsed.sound.sampleSize, parsed.sound.sampleRate,
                         parsed.packets),
              std::tuple(bigEndianSound, bits, sampleRateOf(48000), 777u));
    const auto words = soundFormat(littleEndianSound, 2, 16, 48000);
    // Sox stores the comment in the file too, so the place of the samples has to come from the
    // parsed offset.
    const SoundBytes stored(file.begin() + parsed.offset, file.end());
    EXPECT_EQ(TestConverter(parsed.sound, words).convert<std::int16_t>(stored, 777, 2 * 777),
              noise);
    const auto back =
        TestConverter(words, parsed.sound).convert<std::uint8_t>(noise, 777, 2 * 777 * 4);
    EXPECT_EQ(TestConverter(parsed.sound, words).convert<std::int16_t>(back, 777, 2 * 777), noise);
  }
}

TEST(Aiff, CompressedHasTheChunksOfAifc) {
  using namespace std::string_view_literals;
  // The sv suffix keeps the zero bytes, at which a plain C string would end. The literal is split
  // before AIFC and COMM because A and C would be read as further digits of the hex escapes. FORM
  // counts the 78 header bytes less 8, plus 6,800: 0x1AD6.
  const auto expected =
      "FORM\0\0\x1A\xD6"
      "AIFC"
      "FVER\0\0\0\x04\xA2\x80\x51\x40"
      "COMM\0\0\0\x1E\0\x02\0\0\0\x64\0\x10\x40\x0E\xAC\x44\0\0\0\0\0\0ima4\x07unknown"
      "SSND\0\0\x1A\x98\0\0\0\0\0\0\0\0"sv;
  const SoundBytes written = header(2, 4, imaSound, 6800);
  EXPECT_EQ(charactersOf(written), expected);
  const Parsed parsed(written + SoundBytes(6800));
  // A stereo IMA packet takes 2 * 34 bytes, so 6,800 bytes are 100 packets of 64 frames.
  EXPECT_EQ(std::tuple(parsed.sound.format, parsed.packets, parsed.sound.frameCount, parsed.offset),
            std::tuple(imaSound, 100u, 6400, 78u));

  EXPECT_EQ(Parsed(header(1, 8, threeToOneSound, 600)).sound.frameCount, 1800);
  const Parsed unknown(header(1, 8, "what"_4cc, 600));
  EXPECT_EQ(unknown.error, unplayableFormatError);
  // Without a known packet size no count can be worked out, so the 77 stays.
  EXPECT_EQ(unknown.packets, 77u);
  EXPECT_EQ(Parsed(header(2, 16, uncompressedSound, 0x80000001)).packets, 0x20000000u);
  // 54 header bytes less 8, plus 4,001, make 4,047, which is rounded up to an even size.
  EXPECT_EQ(loadBigEndian<std::uint32_t>(&header(2, 16, uncompressedSound, 4001)[4]), 4048u);
  EXPECT_EQ(SetupAIFFHeader(OpenFile(), 1, 1, 0, uncompressedSound, 1, 1), parameterError);
}

TEST(Aiff, DamageIsFound) {
  // Offsets into an uncompressed header: COMM begins at 12, SSND at 38 and the samples at 54.
  constexpr std::size_t form = 8, commonSize = 16, rate = 28, sound = 38, soundSize = 42,
                        dataOffset = 46;
  const auto with = [](std::size_t at, std::uint32_t value) {
    SoundBytes file = header(1, 12, uncompressedSound, 100) + SoundBytes(100);
    storeBigEndian(&file[at], value);
    return Parsed(file);
  };
  EXPECT_EQ(with(form, "WAVE"_4cc).error, parameterError);
  EXPECT_EQ(with(sound, "junk"_4cc).error, incompleteSoundFileError);
  EXPECT_EQ(with(commonSize, 0xFFFFFFF8).error, incompleteSoundFileError);
  // COMM needs 18 bytes, and SSND 8 before its samples, so 16 here and 6 below are too few.
  EXPECT_EQ(with(commonSize, 16).error, incompleteSoundFileError);
  EXPECT_EQ(with(soundSize, 6).error, incompleteSoundFileError);
  EXPECT_EQ(with(dataOffset, 101).error, incompleteSoundFileError);
  EXPECT_EQ(with(rate, 0x400FBB80).error, badSampleRateError);  // 96,000 Hz
  EXPECT_EQ(with(rate, 0x7FFFC000).error, badSampleRateError);  // not a number
  EXPECT_EQ(with(dataOffset, 10).offset, 64u);
  // A sound chunk may claim to run far past the end of the file, which a COMM chunk may not. The
  // 12 bits given to the writer come back as the 16 that hold them.
  const Parsed streamed = with(soundSize, 0xFFFFFFF8);
  EXPECT_EQ(streamed.error, noError);
  EXPECT_EQ(streamed.sound.sampleSize, 16);
}

}  // namespace
}  // namespace lumenfold
