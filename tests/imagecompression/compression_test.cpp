// Compression sequences: key frames, the previous frame, and what a compressor is given.

#include "images.h"

namespace {

constexpr int width = 62, height = 46, keyFrameRate = 4;

// Ten frames of a moving picture, compressed one after another, with the numbers of the key frames
// among them. From cutAt on the pictures belong to another scene; a negative cutAt means no cut.
struct Film {
  std::vector<std::vector<std::uint8_t>> frames;
  std::vector<int> keyFrames;
  TestDescription description;

  Film(std::uint16_t flags, PixelMap** previous, int cutAt = -1) {
    const ImageWorld source(pixelFormat::bgra, width, height);
    ImageSequence sequence = nullptr;
    mustWork(BeginCompressionSequence(&sequence, source.handle(), previous, nullptr, nullptr, 24,
                                      "cvid"_4cc, CodecChoiceAny, normalQuality, normalQuality,
                                      keyFrameRate, nullptr, flags, description));
    for (int number = 0; number < 10; ++number) {
      storeImage(movingPicture(width, height, number, cutAt >= 0 && number >= cutAt), source.map());
      std::vector<std::uint8_t> data(32768);
      std::int32_t size = 0;
      std::uint8_t similarity = 0;
      Reports reports;
      mustWork(RunCompressionFrame(sequence, source.handle(), nullptr, flags, data.data(), &size,
                                   &similarity, &reports.record));
      EXPECT_EQ(reports.heard.size(), 1u);
      // The buffer has a fixed size, and only the part that the compressor reports as used is
      // kept.
      frames.emplace_back(data.begin(), data.begin() + size);
      // A similarity of 0 says that the frame was compressed without reference to the one before.
      if (similarity == 0) keyFrames.push_back(number);
    }
    DisposeImageSequence(sequence);
  }

  // Plays the frames from the given one to the end in a fresh player, which has no earlier picture
  // to build on. The result is therefore right only if that frame is a key frame.
  TestImage last(int from) const {
    FilmPlayer player(description, 32);
    for (std::size_t number = from; number < frames.size(); ++number)
      EXPECT_EQ(player.show(frames[number]), noError);
    return player.world.image();
  }
};

TEST(Compression, KeyFramesComeAtTheirRateAndDecodingMayBeginAtAny) {
  using namespace compressFlag;
  const ImageWorld clients(pixelFormat::bgra, width, height);
  const std::pair<int, PixelMap**> ways[] = {{keepSourceAsPrevious, nullptr},
                                             {keepDecodedAsPrevious, nullptr},
                                             {keepSourceAsPrevious | live, nullptr},
                                             {keepDecodedAsPrevious, clients.handle()}};
  for (const auto& [flags, previous] : ways) {
    const Film film(static_cast<std::uint16_t>(flags), previous);
    // At a rate of 4, the ten frames 0 to 9 have their key frames at 0, 4 and 8.
    EXPECT_EQ(film.keyFrames, (std::vector{0, 4, 8})) << flags;
    EXPECT_LT(film.frames[1].size(), film.frames[0].size());
    const TestImage fromStart = film.last(0);
    EXPECT_GT(psnr(fromStart, movingPicture(width, height, 9)), 26);
    for (const int key : film.keyFrames) EXPECT_EQ(film.last(key), fromStart);
    if (previous) {
      // A client that supplies the previous frame's pixels finds the last decoded frame in them.
      EXPECT_EQ(clients.image(), fromStart);
    }
  }
}

TEST(Compression, ACutBeginsTheCountAnew) {
  // The cut at 2 forces a key frame, and the next follows 4 after it, at 6, not at 4. Another
  // would come at 10, past the last frame.
  EXPECT_EQ(Film(compressFlag::keepSourceAsPrevious, nullptr, 2).keyFrames, (std::vector{0, 2, 6}));
}

/// Notes what it is given, and says of each frame what the test wants.
struct Watching : testing::Test {
  TestCodec codec{100, testCodecType, compressorType};
  CodecCapabilities capabilities{.wantedPixelSize = 32, .bandMinimum = 1, .bandIncrement = 1};
  FixedPoint similarity = 0;
  std::vector<CodecCompressParams> bands;
  const ImageWorld source{pixelFormat::bgra, 6, 5};
  const TestDescription description;
  ImageSequence sequence = nullptr;
  std::uint8_t data[1] = {}, answeredSimilarity = 0;
  std::int32_t size = 0;

  Watching() {
    codec.info.formatFlags = 0x20;
    codec.otherwise = [this](const ComponentParamBlock& request) -> Word {
      if (request.selector != CodecPreflightCompress.selector &&
          request.selector != CodecBandCompress.selector)
        return 0;
      // Both requests carry the parameters as their first argument, and both are answered through
      // them. Only bands are recorded, as copies, since the parameters belong to the caller.
      auto& params = *fromWord<CodecCompressParams*>(request.arguments[0]);
      *params.capabilities = capabilities;
      (*params.description)->dataSize = 17;
      // Without temporal quality the frame is a key frame, so its similarity is 0 whatever the
      // test has set.
      params.similarity = params.temporalQuality != 0 ? similarity : 0;
      if (request.selector == CodecBandCompress.selector) bands.push_back(params);
      return noError;
    };
  }
  ~Watching() override { DisposeImageSequence(sequence); }

  ErrorCode begin(std::uint32_t temporalQuality, CodecChoice choice) {
    // The key frame rate of 100 is far above the number of frames that these tests run, so a key
    // frame here has another cause than the count.
    return BeginCompressionSequence(&sequence, source.handle(), nullptr, nullptr, nullptr, 0,
                                    testCodecType, choice, normalQuality, temporalQuality, 100,
                                    nullptr, 0, description);
  }
  ErrorCode run(PixelMap** pixels, const CodecCompletionProc* completion = nullptr,
                std::uint16_t flags = compressFlag::keepSourceAsPrevious) {
    return RunCompressionFrame(sequence, pixels, nullptr, flags, data, &size, &answeredSimilarity,
                               completion);
  }
  // One entry per band, true where the band was compressed against a previous frame.
  std::vector<bool> temporalBands() const {
    std::vector<bool> temporal;
    for (const CodecCompressParams& each : bands) temporal.push_back(each.temporalQuality != 0);
    return temporal;
  }
};

TEST_F(Watching, SourceAndPreviousFrameComeInTheWantedFormatWithTheirEdgesRepeated) {
  capabilities.extendWidth = 2;
  capabilities.extendHeight = 3;
  similarity = 200 * fixedOne;
  EXPECT_EQ(begin(normalQuality, CodecChoiceAny), noCodecError);  // it doesn't say that it can
  ASSERT_EQ(begin(normalQuality, codec.component), noError);
  const TestImage image = noiseImage(6, 5);
  storeImage(image, source.map());
  run(source.handle());
  ASSERT_EQ(run(source.handle()), noError);
  // Two more columns and three more rows make 6 × 5 into 8 × 8, and the pixel at 7, 7 repeats the
  // one at 5, 4.
  const TestImage extended =
      paintedImage(8, 8, [&](int x, int y) { return image.at(std::min(x, 5), std::min(y, 4)); });
  for (PixelMap map : {bands.back().sourcePixMap, bands.back().previousPixMap}) {
    EXPECT_EQ(map.format, 32u);
    EXPECT_EQ(map.bounds, image.bounds());
    // The bounds given to the codec leave out the added edges, so they are widened here to read
    // the pixels that lie beyond them.
    map.bounds = extended.bounds();
    EXPECT_EQ(imageOf(map), extended);
  }
  EXPECT_EQ(size, 17);
  EXPECT_EQ(answeredSimilarity, 200);
}

TEST_F(Watching, AFrameWithLittleInCommonIsCompressedAgainAsAKeyFrame) {
  ASSERT_EQ(begin(normalQuality, codec.component), noError);
  for (const int percent : {0, 6, 5}) {
    similarity = percent * fixedOne;
    run(source.handle());
  }
  // Three frames make four bands. The first has nothing before it, and 6 percent is enough for the
  // second. At 5 the third is done twice, the second time as a key frame, which is why the
  // similarity ends at 0.
  EXPECT_EQ(temporalBands(), (std::vector{false, true, true, false}));
  EXPECT_EQ(answeredSimilarity, 0);
}

TEST_F(Watching, UntilAFrameIsKeptAllAreKeyFrames) {
  similarity = 200 * fixedOne;
  for (const bool byClient : {false, true}) {
    bands.clear();
    ASSERT_EQ(begin(normalQuality, codec.component), noError);
    run(source.handle(), nullptr, 0);
    // Still a key frame in both rounds, since the frame before it wasn't kept. In the first round
    // this one is kept and serves the third.
    run(source.handle(), nullptr, byClient ? 0 : compressFlag::keepSourceAsPrevious);
    DrawingPort* previous = nullptr;
    // Nothing has been kept in this round, but once the client has asked for the buffer, the next
    // frame is compressed against its content.
    if (byClient) GetPreviousFrameBuffer(sequence, &previous);
    EXPECT_EQ(previous != nullptr, byClient);
    run(source.handle(), nullptr, 0);
    EXPECT_EQ(temporalBands(), (std::vector{false, false, true}));
    // Leaves null behind, so that the destructor doesn't dispose of the same sequence again.
    DisposeImageSequence(std::exchange(sequence, nullptr));
  }
}

TEST_F(Watching, ASequenceOutlivesThePortThatWasCurrentWhenItBegan) {
  {
    // Current while the sequence begins and gone before its first frame, so the sequence must not
    // depend on it.
    const plain::World current(32, rectAt(0, 0, 9, 9));
    ASSERT_EQ(begin(0, codec.component), noError);
  }
  EXPECT_EQ(run(source.handle()), noError);
  EXPECT_EQ(bands.size(), 1u);
}

TEST_F(Watching, AnAsynchronousCompressorsResultsComeWithItsReport) {
  capabilities.capabilityFlags = codecCan::workAsynchronously;
  const ImageWorld readable(32, 6, 5);
  ASSERT_EQ(begin(0, CodecChoiceAny), noError);
  Reports reports;
  ASSERT_EQ(run(readable.handle(), &reports.record), noError);
  // The source already has the wanted format, so the codec reads the client's own pixels and not a
  // copy.
  EXPECT_EQ(bands.back().sourcePixMap.base, readable.map().base);
  // The call has succeeded, but the size isn't stored until the codec signals that it has
  // finished. Until then the client must not rely on it.
  EXPECT_EQ(std::pair(size, reports.heard.size()), std::pair(0, std::size_t{0}));
  SignalCodecCompletion(sequence, noError, completionFlag::finished, &bands.back().completionProc);
  EXPECT_EQ(std::pair(size, reports.heard.size()), std::pair(17, std::size_t{1}));
}

}  // namespace
