// The compressor's frames, as a second reader sees them.

#include "codecs/cinepak/encoder.h"

#include <gtest/gtest.h>
#include <lumenfold/platform/processor.h>

#include "codecs/cinepak/plain_reader.h"

using namespace lumenfold;
using namespace lumenfold::cinepak;

namespace {

/// Compresses each picture against the one before, and reads it back.
class Stream {
 public:
  Stream(int width, int height) : task{.width = width, .height = height}, plain(width, height) {}

  // The last source becomes the previous picture, even when its frame was stopped. A stopped frame
  // is not read, so plain stays at the last finished one.
  EncodedFrame add(const TestImage& picture, bool inter) {
    previous_ = std::exchange(source_, Bytes(4 * picture.pixels.size()));
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
      storeBigEndian(&source_[4 * i], picture.pixels[i]);
    // Both buffers have just been replaced, so the task is pointed at them anew.
    task.source = {source_.data(), 4 * task.width, task.width, task.height};
    task.previous = {previous_.data(), 4 * task.width, task.width, task.height};
    task.inter = inter;
    Bytes room(largestFrameSize(task.width, task.height));
    const EncodedFrame result = encoder_.encode(task, room.data());
    frame.assign(room.begin(), room.begin() + result.size);
    if (result.stopped == 0) plain.read(frame);
    return result;
  }

  FrameTask task;
  Bytes frame;
  PlainCinepak plain;

 private:
  Encoder encoder_;
  Bytes source_, previous_;
};

TEST(CinepakEncoder, FollowsAMovingPictureBySendingWhatHasChanged) {
  const TestImage scenery = photograph(160, 120);
  Stream stream(160, 120);
  stream.add(withMovingBall(scenery, 0), false);
  // A key strip with whole codebooks; the inter frames below have the ids for updates, 1 higher
  // throughout.
  EXPECT_EQ(stream.plain.chunkIds, (Bytes{0x10, 0x20, 0x22, 0x30}));
  EXPECT_NEAR(stream.frame.size(), 5152, 150);  // the budget of normal quality
  EXPECT_GT(psnr(stream.plain.image(), withMovingBall(scenery, 0)), 35);

  for (int number = 1; number < 6; ++number) {
    const TestImage picture = withMovingBall(scenery, number);
    const EncodedFrame result = stream.add(picture, true);
    EXPECT_EQ(stream.frame[0], 1);
    EXPECT_EQ(stream.plain.chunkIds, (Bytes{0x11, 0x21, 0x23, 0x31}));
    EXPECT_LT(stream.plain.blocksCoded, 200);
    EXPECT_LT(stream.plain.entriesSent, 270);
    // The share of the 40 * 30 = 1200 blocks left alone, out of 256: with 100 coded, 1100 * 256 /
    // 1200 = 234.
    EXPECT_EQ(result.similarity, (1200 - stream.plain.blocksCoded) * 256 / 1200);
    EXPECT_GT(psnr(stream.plain.image(), picture), 34);
  }

  EXPECT_EQ(stream.add(withMovingBall(scenery, 5), true).similarity, 256);
  // The headers of the frame, the strip and three chunks, then one bit per block in whole 32-bit
  // words: 38 words, 186 bytes in all.
  EXPECT_EQ(stream.frame.size(), 10 + 12 + 4 + 4 + 4 + (1200 + 31) / 32 * 4);

  const TestImage night = movingPicture(160, 120, 6, 1);
  // An inter frame was asked for, but for a new scene the encoder turns to a key frame and says so
  // in its result.
  EXPECT_FALSE(stream.add(night, true).inter);
  EXPECT_EQ(stream.plain.chunkIds[0], 0x10);
  EXPECT_GT(psnr(stream.plain.image(), night), 33);
}

TEST(CinepakEncoder, KeepsShadesAndSharpEdgesAtAnyQuality) {
  // A clear evening sky, whose shades are a few rows high, over a shore.
  const TestImage land = photograph(256, 144);
  const TestImage evening = paintedImage(256, 144, [&](int x, int y) {
    return y < 112 ? rgbOf(30 + y / 4 * 4, 20 + y / 4 * 2, 90) : land.at(x, y);
  });
  const TestImage checks =
      paintedImage(256, 144, [](int x, int y) { return (x + y) % 2 ? 0xFFFFFFu : 0; });
  for (const int quality : {512, 768, 1024}) {
    Stream stream(256, 144);
    stream.task.quality = quality;
    stream.add(evening, false);
    EXPECT_GT(psnr(stream.plain.image(), evening), 44) << quality;
    stream.add(checks, false);
    // An exact match, although neighbouring pixels are as far apart as they can be.
    EXPECT_EQ(stream.plain.image(), checks) << quality;

    // Where there is room for all, none is blurred for being the faintest.
    const TestImage fading = paintedImage(32, 32, [](int x, int y) {
      // The light falls by 1 per block across and 8 per block down, from 150 to 87, so the 64
      // blocks have 64 shades, far fewer than a codebook's 256 entries.
      const int light = 150 - x / 4 - y / 4 * 8;
      return (x + y) % 2 ? rgbOf(light, light, light) : 0;
    });
    Stream small(32, 32);
    small.task.quality = quality;
    small.add(fading, false);
    EXPECT_LE(largestDifference(small.plain.image(), fading), 2) << quality;
  }
}

TEST(CinepakEncoder, GivesASmallBrightThingInAWideSkyShadesOfItsOwn) {
  const TestImage moonrise = paintedImage(256, 96, [](int x, int y) {
    const bool moon = std::hypot(x - 200, y - 50) < 12;
    return moon ? rgbOf(232 + y / 4, 60 + 2 * y, 40 + y)
                : rgbOf(16 + x / 8 + y / 4, 22 + y / 3, 62 + y / 2 + x / 16);
  });
  const auto moonOf = [](const TestImage& image) {
    // These 16 by 16 pixels lie wholly on the moon: their far corner is 11.3 from its middle,
    // within the radius of 12. Measured over the whole picture, its errors would hardly count.
    return paintedImage(16, 16, [&](int x, int y) { return image.at(192 + x, 42 + y); });
  };
  Stream stream(256, 96);
  stream.task.quality = 1024;
  stream.add(moonrise, false);
  EXPECT_GT(psnr(moonOf(stream.plain.image()), moonOf(moonrise)), 40);
}

TEST(CinepakEncoder, CutsLargeFramesIntoStripsThatBuildOnEachOther) {
  const struct {
    int width, height, strips, firstHeight;
    double leastPsnr;
  } cases[] = {{320, 180, 2, 92, 33.7}, {400, 240, 3, 80, 34.7}, {6000, 16, 2, 8, 25.9}};
  for (const auto& each : cases) {
    const TestImage picture = photograph(each.width, each.height);
    Stream stream(each.width, each.height);
    stream.task.quality = 0;
    stream.add(picture, false);
    // Offset 8 holds the number of strips. The first strip starts at 10 and has its bottom at 18,
    // which is its height since its top is 0.
    EXPECT_EQ(numberAt(stream.frame, 8, 2), each.strips);
    EXPECT_EQ(numberAt(stream.frame, 18, 2), each.firstHeight);
    // A strip gives four ids, so these are the vectors of the first, V1 alone, and the start of
    // the second, which updates the codebooks of the first.
    EXPECT_EQ(Bytes(&stream.plain.chunkIds[3], &stream.plain.chunkIds[7]),
              (Bytes{0x32, 0x11, 0x21, 0x23}));
    EXPECT_GT(psnr(stream.plain.image(), picture), each.leastPsnr);
  }
}

TEST(CinepakEncoder, BringsAFlatColourBackWithinTwo) {
  for (int i = 0; i < 400; ++i) {
    // The three low bits of i switch blue, green and red on, so 5 gives 0xFF00FF.
    const std::uint32_t corner = (i & 1) * 0xFF | (i & 2) * 0x7F80 | (i & 4) * 0x3FC000;
    const TestImage flat(4, 4, i < 8 ? corner : noiseAt(i, 0, 0) >> 8);
    Stream stream(4, 4);
    stream.add(flat, i % 2);  // an instance's first frame may be an inter frame
    EXPECT_LE(largestDifference(stream.plain.image(), flat), 2) << std::hex << flat.pixels[0];
  }
}

TEST(CinepakEncoder, GivesPlainAreasColoursOfTheirOwnAlsoInLaterStripsAndFrames) {
  constexpr std::uint32_t colors[] = {0x0000FF, 0x00FF00, 0xFFFF00, 0xFFFFFF};
  const struct {
    int width, height, top;
    bool inter;
  } cases[] = {{240, 240, 120, false}, {96, 24, 0, true}};  // the first has two strips
  for (const auto& each : cases) {
    const TestImage tiles = paintedImage(each.width, each.height, [&](int x, int y) {
      const bool inTile = x < 96 && x % 24 < 16 && y >= each.top && y < each.top + 16;
      return inTile ? colors[x / 24] : 0;
    });
    Stream stream(each.width, each.height);
    stream.task.quality = 1024;
    // A black frame goes first, so that in the inter frame the tiles are what is new.
    if (each.inter) stream.add(TestImage(each.width, each.height), false);
    ASSERT_EQ(stream.add(tiles, each.inter).inter, each.inter);
    // Takes the middle of each tile: x = 8, 32, 56 and 80, eight rows down.
    const auto middles = [&](const TestImage& image) {
      return paintedImage(4, 1, [&](int x, int) { return image.at(24 * x + 8, each.top + 8); });
    };
    EXPECT_LE(largestDifference(middles(stream.plain.image()), middles(tiles)), 2) << each.inter;
  }
}

TEST(CinepakEncoder, KeepsToADataRate) {
  Stream stream(96, 64);
  stream.task.rate = {.bytesPerSecond = 20 * 1024, .frameDuration = 100, .firstFrame = true};
  const TestImage scenery = photograph(128, 64);
  auto sizeOfNext = [&, number = 0](bool inter) mutable {
    number += 3;
    const auto pan = [&](int x, int y) { return scenery.at(x + number, y); };
    const EncodedFrame result = stream.add(paintedImage(96, 64, pan), inter);
    stream.task.rate->firstFrame = false;
    return result.size;
  };
  EXPECT_GT(sizeOfNext(false), 3000);
  // 20 * 1024 bytes a second for 100 milliseconds are 2048 a frame; 2048 * 0.9 * 0.8 is about
  // 1475.
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(sizeOfNext(true), 2048 * 0.9 * 0.8, 250);
  // An overrun of many frames brings the share down to half, 1024, and not to nothing.
  stream.task.rate->overrun = 100000;
  EXPECT_NEAR(sizeOfNext(true), 1024, 250);
}

TEST(CinepakEncoder, MayBeginWithAnInterFrame) {
  Stream stream(64, 48);
  ASSERT_TRUE(stream.add(photograph(64, 48), true).inter);
  EXPECT_GT(psnr(stream.plain.image(), photograph(64, 48)), 28);
}

TEST(CinepakEncoder, ForgetsAFrameThatWasStopped) {
  Stream stopped(64, 48), other(64, 48);
  for (Stream* stream : {&stopped, &other}) stream->add(movingPicture(64, 48, 0), false);
  std::vector<StripProgress::Event> events;
  // Stops at the third event; the fourth shows that closes is still reported after a stop.
  stopped.task.progress.report = [&](StripProgress::Event event, int, int) {
    events.push_back(event);
    return events.size() == 3 ? 7 : 0;
  };
  EXPECT_EQ(stopped.add(movingPicture(64, 48, 0, 1), false).stopped, 7);
  using enum StripProgress::Event;
  EXPECT_EQ(events, (std::vector{opens, advances, advances, closes}));

  const TestImage next = movingPicture(64, 48, 2);
  stopped.task.progress.report = [](auto, int, int) { return -1; };
  // Stopped as well, but it makes picture 0 the previous one again, as it is in the other stream.
  // Without it the two would compare next with different pictures.
  stopped.add(movingPicture(64, 48, 0), true);
  stopped.task.progress = {};
  for (Stream* stream : {&stopped, &other}) stream->add(next, true);
  EXPECT_EQ(stopped.frame, other.frame);
}

TEST(CinepakEncoder, WritesTheSameFramesWithEveryKindOfVectorCode) {
  std::vector<Bytes> frames;
  for (const auto vectors : {platform::Vectors::none, platform::Vectors::wide}) {
    // The limit belongs to one pass of the loop, so the second pass starts with its own.
    const platform::VectorLimit limit(vectors);
    Stream stream(64, 48);
    stream.task.quality = 1024;
    stream.add(noiseImage(64, 48), false);
    stream.add(movingPicture(64, 48, 0), true);
    frames.push_back(stream.frame);
  }
  EXPECT_EQ(frames[0], frames[1]);
}

}  // namespace
