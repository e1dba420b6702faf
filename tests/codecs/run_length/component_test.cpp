// The run-length codec as a client meets it, through the image manager.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <map>

#include "codecs/run_length/plain_reader.h"
#include "support/coded_films.h"
#include "support/run_length_extension.h"
#include "support/scarce_memory.h"
#include "support/test_codec.h"

using namespace lumenfold;

namespace {

// Sends generated frames through compression and decompression sequences of the run-length codec
// and expects the exact source pixels back. FilmMaker holds a source world and yields coded
// frames, and FilmPlayer draws them into a world of its own. Frames must be played in the order in
// which they were made, since a delta frame holds only what differs from the picture before. The
// tests vary depth, palette, clip, scale, available memory and who keeps the previous frame.
constexpr int width = 53, height = 20;

struct RunLength : testing::Test {
  RunLength() { registerRunLengthCodec(); }

  static FilmSettings lossless(std::int16_t depth) {
    // 24-bit pictures come from 32-bit worlds; the other depths serve as their own source format.
    return {depth == 24 ? 32u : depth, depth, losslessQuality, losslessQuality};
  }

  /// Noise and runs in a part of the rows, another part for each frame.
  static void change(const ImageWorld& world, int number) {
    const std::span<std::uint8_t> bytes = world.bytes();
    // Stretches of 16 bytes alternate between one repeated value and noise, so that both runs and
    // literals occur.
    const Bytes noise = randomBytes(bytes.size());
    // Of 1000 bytes, frame 0 writes all, while frame 1 goes from 200 up to 858 and writes 12 of
    // every 36.
    for (std::size_t i = number * bytes.size() / 5; i < bytes.size() - number * bytes.size() / 7;
         ++i)
      if (number == 0 || i / 12 % 3 == 0) bytes[i] = noise[i / 16 % 2 ? i : 0];
  }
};

TEST_F(RunLength, BringsKeyAndDeltaFramesOfEveryDepthBackExactly) {
  const ProgressProcRecord progress{[](std::int16_t, FixedPoint, Word) { return noError; }};
  for (const std::int16_t depth : {1, 2, 4, 8, 16, 24, 32, 34, 40}) {
    SCOPED_TRACE(depth);
    FilmMaker maker(runLengthCodecType, width, height, lossless(depth));
    FilmPlayer same(maker.description, maker.source.map().format),
        deep(maker.description, pixelFormat::bgra);
    // Depths above 32 are greys: 34 has 2 bits a pixel and 40 has 8.
    PlainRunLength plain(width, height, depth > 32 ? depth - 32 : depth);
    for (int number = 0; number < 3; ++number) {
      change(maker.source, number);
      SequenceSetProgressProc(maker.sequence, number == 1 ? &progress : nullptr);
      const Bytes frame = maker.add();
      // The top byte of the size field carries 0x40 for a key frame.
      EXPECT_EQ(frame[0], number == 0 ? 0x40 : 0);
      // 8 announces a first line and a line count in the header; 0 means that neither is there.
      EXPECT_EQ(frame[5], number == 1 ? 0 : 8);  // a watched frame is coded as bands
      EXPECT_EQ(plain.read(frame), frame.size());
      for (FilmPlayer* player : {&same, &deep}) {
        ASSERT_EQ(player->show(frame), noError);
        ASSERT_TRUE(player->world.image() == maker.source.image()) << number << (player == &deep);
      }
    }
    if (depth == 32) {
      EXPECT_EQ(same.world.bytes()[4], maker.source.bytes()[4]);  // alpha
    }
    // Nothing has changed since the last frame, which leaves four bytes of size, two of header and
    // the end code. That code takes two bytes at 1 bit.
    EXPECT_EQ(maker.add().size(), depth == 1 ? 8 : 7);
    EXPECT_EQ(maker.similarity, 255);
  }
}

TEST_F(RunLength, FollowsASourceWhoseColorsChange) {
  FilmMaker maker(runLengthCodecType, width, height, lossless(8));
  FilmPlayer player(maker.description, pixelFormat::bgra);
  for (int number = 0; number < 3; ++number) {
    change(maker.source, number);
    ASSERT_EQ(player.show(maker.add()), noError);
    EXPECT_TRUE(player.world.image() == maker.source.image()) << number;
    ColorLookupTable& colors = **(*maker.source.handle())->colorTable;
    // Each index now means another entry, so even bytes that stay the same have to appear in a new
    // color after the next frame.
    std::reverse(colors.entries, colors.entries + 256);
    colors.seed = 5000 + number;
  }
}

TEST_F(RunLength, ComparesWithTheClientsFrameInAnyFormat) {
  const ImageWorld source(pixelFormat::bgra, width, height),
      previous(pixelFormat::bgra, width, height);
  const TestDescription description;
  ImageSequence sequence = nullptr;
  // The client supplies the previous frame here. keepSourceAsPrevious has each source copied into
  // it, which makes it the reference for the next frame.
  ASSERT_EQ(
      BeginCompressionSequence(&sequence, source.handle(), previous.handle(), nullptr, nullptr, 24,
                               runLengthCodecType, CodecChoiceAny, losslessQuality, losslessQuality,
                               0, nullptr, compressFlag::keepSourceAsPrevious, description),
      noError);
  std::optional<FilmPlayer> player;
  // The dot covers x from 18 to 26 and y from 6 to 11. Going back to 0 between colors shows that a
  // frame is compared with the one just before it.
  for (const std::uint32_t dot : {0, 0xFF0000, 0, 0x00FF00, 0}) {
    const TestImage picture = paintedImage(
        width, height, [dot](int x, int y) { return x / 9 == 2 && y / 6 == 1 ? dot : 0x808080; });
    storeImage(picture, source.map());
    Bytes frame(16384);
    std::int32_t size = 0;
    ASSERT_EQ(
        RunCompressionFrame(sequence, source.handle(), nullptr, compressFlag::keepSourceAsPrevious,
                            frame.data(), &size, nullptr, nullptr),
        noError);
    // One player serves all the frames, because delta frames build on the picture already in its
    // world.
    if (!player) player.emplace(description, pixelFormat::bgra);
    ASSERT_EQ(player->show(std::span(frame).first(size)), noError);
    EXPECT_TRUE(player->world.image() == picture) << std::hex << dot;
  }
  DisposeImageSequence(sequence);
}

TEST_F(RunLength, CompressesSourcesOfOtherFormats) {
  FilmSettings settings = lossless(24);
  settings.sourceFormat = pixelFormat::bgra;
  FilmMaker maker(runLengthCodecType, width, height, settings);
  FilmPlayer player(maker.description, pixelFormat::rgba, 2 * fixedOne);
  for (int number = 0; number < 3; ++number) {
    const TestImage picture = movingPicture(width, height, number);
    ASSERT_EQ(player.show(maker.add(picture)), noError);
    EXPECT_EQ(maker.similarity > 150, number > 0);
    // Doubling and the other channel order must be done straight into the destination, without a
    // buffer in between.
    EXPECT_FALSE(player.outFlags & frameOutFlag::usedBuffer);
    EXPECT_TRUE(player.world.image() == paintedImage(2 * width, 2 * height, [&](int x, int y) {
                  return picture.at(x / 2, y / 2);
                }));
  }
}

TEST_F(RunLength, ClipsSixteenBitsItselfEvenBeyondTheDestination) {
  FilmMaker maker(runLengthCodecType, width, height, lossless(16));
  change(maker.source, 0);
  const Bytes frame = maker.add();
  FilmPlayer player(maker.description, 32);
  ScanRegion **clip = NewEmptyRegion(), **hole = NewEmptyRegion();
  // The order is top, left, bottom, right. The outer rectangle reaches past the 53 x 20 world on
  // all four sides, so the clip alone does not keep the drawing inside it.
  const Rectangle all{-50, -50, 99, 99}, middle{4, 9, 11, 30};
  SetRegionToRect(clip, &all);
  SetRegionToRect(hole, &middle);
  SubtractRegions(clip, hole, clip);
  SequenceSetClip(player.sequence, clip);
  TransformMatrix moved = identityMatrix;
  // Source column 5 lands at x = 0 and source row 0 at y = 3. Nothing is drawn above y = 3 or from
  // x = 48 on.
  moved.m[2][0] = -5 * fixedOne, moved.m[2][1] = 3 * fixedOne;
  SequenceSetMatrix(player.sequence, &moved);

  ASSERT_EQ(player.show(frame), noError);
  EXPECT_FALSE(player.outFlags & frameOutFlag::usedBuffer);
  const TestImage source = maker.source.image();
  EXPECT_TRUE(player.world.image() == paintedImage(width, height, [&](int x, int y) {
                const bool inHole = y >= 4 && y < 11 && x >= 9 && x < 30;
                return inHole || y < 3 || x + 5 >= width ? 0 : source.at(x + 5, y - 3);
              }));
  DisposeRegionHandle(clip);
  DisposeRegionHandle(hole);
}

TEST_F(RunLength, LetsTheManagerTransferOnlyWhatHasChanged) {
  for (const std::int16_t depth : {8, 32}) {
    FilmMaker maker(runLengthCodecType, width, height, lossless(depth));
    FilmPlayer player(maker.description, 24);
    SequenceSetFlags(player.sequence, sequenceOption::allowMaskBits, sequenceOption::allowMaskBits);
    change(maker.source, 0);
    ASSERT_EQ(player.show(maker.add()), noError);
    EXPECT_TRUE(player.world.image() == maker.source.image());

    // With the world wiped, whatever shows afterwards was transferred for the second frame.
    std::ranges::fill(player.world.bytes(), 0);
    // Changes are coded in units of 4 bytes at these depths, so one altered byte brings back four
    // 8-bit pixels or one 32-bit pixel.
    maker.source.bytes()[1] ^= 0x55;
    ASSERT_EQ(player.show(maker.add()), noError);
    const TestImage source = maker.source.image();
    EXPECT_TRUE(player.world.image() == paintedImage(width, height, [&](int x, int y) {
                  return y == 0 && x < 32 / depth ? source.at(x, y) : 0;
                }));
  }
}

TEST_F(RunLength, GoesOnFromThePictureBeforeAtAnySize) {
  constexpr int frames = 6;
  FilmMaker maker(runLengthCodecType, 80, 60, lossless(24));
  std::vector<std::vector<std::uint8_t>> film;
  for (int i = 0; i < frames; ++i)
    film.push_back(maker.add(paintedImage(80, 60, [=](int x, int y) {
      // A disc of radius 7 moves 9 right and 8 down with each frame, so a delta frame has to draw
      // it and also restore the ground behind it.
      return std::hypot(x - 9 * i, y - 8 * i) < 7 ? 0xFF0000u : 0x208040u;
    })));
  // Plays the whole film and returns its final picture, where a change missed in an earlier frame
  // can still be seen.
  const auto last = [&](FixedPoint quarters, std::uint32_t options) {
    FilmPlayer player(maker.description, 32, quarters * fixedOne / 4);
    SequenceSetFlags(player.sequence, options, options);
    for (const auto& frame : film) EXPECT_EQ(player.show(frame), noError);
    return player.world.image();
  };
  std::map<FixedPoint, TestImage> whole;
  // These are scales of 0.75, 1.25 and 1.5, at which source pixels do not fall on whole
  // destination pixels and the edges of a changed area need care.
  for (const FixedPoint quarters : {3, 5, 6}) {
    whole[quarters] = last(quarters, 0);
    EXPECT_TRUE(last(quarters, sequenceOption::allowMaskBits) == whole[quarters]) << quarters;
  }
  // Must come after the pictures in whole are drawn, since they are the reference made without the
  // limit.
  const ScarceMemory scarce(20'000);  // less than a buffer
  for (const auto& [quarters, image] : whole) EXPECT_TRUE(last(quarters, 0) == image) << quarters;
}

}  // namespace
