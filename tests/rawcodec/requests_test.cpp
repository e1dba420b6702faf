// The uncompressed codec, asked directly.
#include "raw_images.h"

// Weak, so that the program links without a sanitizer. The address is then null, which the
// allocation test checks before calling.
extern "C" [[gnu::weak]] int __sanitizer_install_malloc_and_free_hooks(
    void (*onAllocation)(const void*, std::size_t), void (*onRelease)(const void*));

namespace lumenfold {
namespace {

using namespace pixelFormat;
using plain::World;
using Formats = std::vector<FourCharacterCode>;

// Members are built in the order they are declared: image and world both need picture.
class RawRequests : public testing::Test {
 protected:
  const OwnedInstance codec{OpenFirstMatchingInstance(decompressorType, rawCodecType)};
  const TestImage picture = noiseImage(10, 20);
  const DescribedImage image = rawImage(picture);
  const World world{bgra, picture.bounds()};

  // Black to begin with, so that comparing with an empty TestImage shows whether anything was
  // drawn.
  void SetUp() override { fillBytes(world, 0); }
};

TEST_F(RawRequests, TellsAboutItself) {
  const ComponentDescription any{decompressorType, 0, 0, 0x00407BFF, 0xFFFFFFFF};
  EXPECT_EQ(CountMatchingComponents(&any), 18);
  CodecInfoRecord info{};
  ASSERT_EQ(CodecGetInfo(codec, &info), noError);
  EXPECT_EQ(textOf(info.name), "None");
  EXPECT_EQ(info.compressionFlags, 0x0060003Fu);
  EXPECT_EQ(info.decompressionSpeed, 100);
  EXPECT_EQ(info.minimumWidth, 1);

  std::int32_t size = 0;
  const Rectangle part = sized(10, 3);
  EXPECT_EQ(CodecGetMaxCompressionSize(codec, nullptr, &part, 24, 0, &size), noError);
  // An upper bound and not the exact size: the same ten by three pixels of depth 24 take 90 bytes
  // below.
  EXPECT_EQ(size, 100);
  EXPECT_EQ(CodecGetMaxCompressionSize(codec, nullptr, &part, 35, 0, &size), parameterError);
  // Three rows each: depth 24 takes 30 bytes a row with nothing added, while depths 1 and 40 take
  // 4 and 12, more than ten pixels fill.
  for (const auto& [depth, wanted] : {std::pair{1, 12}, {24, 90}, {40, 36}}) {
    const DescribedImage other(rawCodecType, depth, 10, 3);
    CodecGetCompressedImageSize(codec, other.description, nullptr, 0, nullptr, &size);
    EXPECT_EQ(size, wanted);
  }

  BandRequestFor request(image, world.port());
  DrawingPort* buffer = nullptr;
  ASSERT_EQ(CodecNewImageBuffer(codec, &request, &buffer, fillNewBuffer), noError);
  // A new buffer comes up white, unlike the world of this fixture.
  EXPECT_EQ(imageOf(**GetOffscreenPixelMap(buffer)), TestImage(10, 20, 0xFFFFFF));
  CodecDisposeImageBuffer(codec, buffer);
}

TEST_F(RawRequests, APreflightOffersOnlyWhatCanBeDrawn) {
  constexpr TransformMatrix mirror = scaledAndMoved(-1, 1),
                            turn{{{0, fixedOne, 0}, {-fixedOne, 0, 0}, {0, 0, fractionOne}}};
  // Where a loop can draw straight into the destination, its own format leads the list. A turned
  // image has no loop to grey8, so that case starts with bgra instead. little565 appears twice in
  // one list, first as the destination and then among the general choices.
  const struct {
    int depth;
    FourCharacterCode destination;
    TransformMatrix matrix;
    std::int16_t mode;
    Formats formats;
    std::uint32_t flags;
    int pixelSize = 0;
  } cases[] = {
      {32, bgra, identityMatrix, 0, {bgra}, 0x2203AA13},
      {32, rgba, identityMatrix, 0, {rgba}, 0x2003AA13},
      {32, grey8, turn, 0, {bgra, 32, abgr, rgba, little555, little565, 16}, 0x2003AA0B},
      {16, little565, mirror, 0, {little565, little555, little565, 16}, 0x2003AA09},
      {8, 4, turn, 0, {8}, 0x2003AA0B},
      {4, bgra, turn, 0, {bgra, 32, abgr, rgba}, 0x2003AA12},
      {32, 16, identityMatrix, 0x140, {16}, 0x00400A10, 8},
      {32, 24, identityMatrix, 0x100, {bgra}, 0x00400A10, 8},
      {24, 16, identityMatrix, 0x104, {bgra}, 0x00400A10, 32},
      {16, 1, identityMatrix, transparentMode, {1}, 0x00400A10, 16},
      {8, 2, identityMatrix, transparentMode, {2}, 0x00400A00, 32},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const World destination(each.destination);
    const DescribedImage source(rawCodecType, each.depth, 4, 4);
    BandRequestFor request(source, destination.port(), each.matrix);
    request.transferMode = each.mode;
    ASSERT_EQ(CodecPreflightDecompress(codec, &request), noError);
    FourCharacterCode* list = *request.wantedFormats;
    // The list ends with a zero. The search stops after 33 entries, so a missing end shows up as a
    // wrong list.
    EXPECT_EQ(Formats(list, std::find(list, list + 33, 0u)), each.formats);
    EXPECT_EQ(request.answer.capabilityFlags, each.flags);
    EXPECT_EQ(request.answer.wantedPixelSize, each.pixelSize);
  }
}

TEST_F(RawRequests, BandsMoveTheDataOnAndReadOnlyTheirOwnRows) {
  for (const std::int16_t mode : {sourceCopy, sourceOr}) {  // by a loop, and without one
    // Over white both modes must give the picture itself, so one expectation serves for both.
    fillBytes(world, 0xFF);
    BandRequestFor request(image, world.port());
    request.transferMode = mode;
    request.startLine = 5, request.stopLine = 12;
    request.conditionFlags &= ~codecCondition::lastBand;
    ASSERT_EQ(request.sendTo(codec), noError);
    // Rows are 40 bytes long. The pointer is left at row 12, where the next band begins.
    EXPECT_EQ(request.data, image.data.data() + 12 * 40);
    request.startLine = 12, request.stopLine = 20;
    request.conditionFlags = codecCondition::lastBand;
    // The rectangle belongs to the band: seven rows, 5 to 11, are already drawn, so row 12 lands
    // at 7. The eight rows that remain end at 15, and below that the white must stay.
    request.destinationRect = {7, 0, 27, 10};
    ASSERT_EQ(CodecBandDecompress(codec, &request), noError);
    EXPECT_EQ(shownIn(world), paintedImage(10, 20, [&](int x, int y) {
                return y < 15 ? picture.at(x, y + 5) : 0xFFFFFF;
              }));
  }
}

TEST_F(RawRequests, RectanglesThatStickOutAreCutOnBothSides) {
  BandRequestFor request(image, world.port());
  // Both rectangles are 20 by 20 and hang over the upper left edges by different amounts.
  // Destination x shows source x - 2, and y shows y + 3. The source ends at row 18, hence y < 15.
  request.sourceRect = {-2, -3, 18, 17};
  request.destinationRect = {-5, -1, 15, 19};
  ASSERT_EQ(request.sendTo(codec), noError);
  EXPECT_EQ(shownIn(world), paintedImage(10, 20, [&](int x, int y) {
              return x >= 2 && y < 15 ? picture.at(x - 2, y + 3) : 0;
            }));

  // The rounded step would run past the second pixel.
  const World wide(bgra, sized(1010, 1));
  const TestImage two = noiseImage(2, 1);
  const DescribedImage small = rawImage(two);
  // A step of 1/505 rounds to 130 of 65536 parts. 1009 steps make 131170, beyond the 131072 at
  // which the second pixel ends.
  ASSERT_EQ(BandRequestFor(small, wide.port(), scaledAndMoved(505, 1)).sendTo(codec), noError);
  EXPECT_EQ(shownIn(wide).at(1009, 0), two.at(1, 0));
}

TEST_F(RawRequests, RowsOfMoreThan16KilobytesNeedALoop) {
  // 9000 pixels of four bytes make rows of 36000 bytes.
  const TestImage panorama = noiseImage(9000, 3);
  const DescribedImage wide = rawImage(panorama);
  // Sends source (x, y) to (3 - y, x), so the three rows become three columns, the last row
  // leftmost.
  const TransformMatrix turn{{{0, fixedOne, 0}, {-fixedOne, 0, 0}, {3 * fixedOne, 0, fractionOne}}};
  ASSERT_EQ(BandRequestFor(wide, world.port(), turn).sendTo(codec), noError);
  EXPECT_EQ(shownIn(world),
            paintedImage(10, 20, [&](int x, int y) { return x < 3 ? panorama.at(y, 2 - x) : 0; }));
  BandRequestFor request(wide, world.port());
  // No loop handles this mode, so the same wide rows are now refused.
  request.transferMode = sourceOr;
  EXPECT_EQ(request.sendTo(codec), parameterError);
}

TEST_F(RawRequests, LoadedChunksGiveThePartThatWasAskedFor) {
  const struct {
    TransformMatrix matrix;
    std::int16_t mode;
    std::vector<std::int32_t> loads;  // after the three rows above
  } cases[] = {{scaledAndMoved(1, 1, -2, -3), sourceCopy, {160, 160, 120}},
               {scaledAndMoved(1, 1, -2, -3), sourceOr, {160, 160, 120}},
               {scaledAndMoved(1, -1, -2, 14), sourceCopy, {200, 200, 40}}};
  for (const auto& each : cases) {
    fillBytes(world, 0xFF);
    PieceLoader loader(image.data);
    BandRequestFor request(image, world.port(), each.matrix);
    // Eleven rows from 3 and seven columns from 2.
    request.sourceRect = {3, 2, 14, 9};
    request.destinationRect = sized(7, 11);
    request.transferMode = each.mode;
    request.dataLoadingProc = loader.record();
    // Room for five rows, fewer than the part has, so several loads are needed.
    request.bufferSize = 5 * 40;
    ASSERT_EQ(request.sendTo(codec), noError);
    // The first three loads are skipped. The others add up to 440 bytes, the eleven rows asked
    // for, and the rows below the part are not loaded. Upright cases go by 4, 4 and 3 rows, the
    // mirrored one by 5, 5 and 1.
    EXPECT_EQ(std::vector(loader.asked.begin() + 3, loader.asked.end()), each.loads);
    EXPECT_EQ(shownIn(world), paintedImage(10, 20, [&](int x, int y) {
                if (x >= 7 || y >= 11) return 0xFFFFFFu;
                // Mirrored, the top line shows row 13, the last of the part.
                return picture.at(x + 2, each.matrix.m[1][1] < 0 ? 13 - y : y + 3);
              }));
  }
}

TEST_F(RawRequests, ProgressIsToldEveryEightRowsAndCanStop) {
  using Messages = std::vector<std::pair<int, FixedPoint>>;
  struct Listener {
    Messages heard;
    std::size_t stopsAt;
  };
  const auto hear = [](std::int16_t message, FixedPoint done, Word refcon) -> ErrorCode {
    auto& listener = *reinterpret_cast<Listener*>(refcon);
    listener.heard.emplace_back(message, done);
    // True counts as an error code other than zero and asks for a stop. A stopsAt of 0 is never
    // met, since the list already holds the new message.
    return listener.heard.size() == listener.stopsAt;
  };
  for (const std::size_t stopsAt : {2, 0}) {
    Listener listener{{}, stopsAt};
    BandRequestFor request(image, world.port());
    request.progressProc = {hear, toWord(&listener)};
    EXPECT_EQ(request.sendTo(codec), stopsAt ? codecCancelledError : noError);
    // After 8 and 16 of 20 rows, 0.4 and 0.8 in 16 bit fractions are 0x6666 and 0xCCCD. Message 2
    // comes even after a stop.
    const Messages all{{0, 0}, {1, 0}, {1, 0x6666}, {1, 0xCCCD}, {2, 0}},
        few{{0, 0}, {1, 0}, {2, 0}};
    EXPECT_EQ(listener.heard, stopsAt ? few : all);
    EXPECT_EQ(shownIn(world) == picture, !stopsAt);
  }
}

TEST_F(RawRequests, RefusedBandsAreReportedWithTheirError) {
  PieceLoader loader(image.data);
  // Makes the very first load fail.
  loader.failsAfter = 0;
  const FrameTimeRecord later{};
  // Used with three sizes around rows of 40 bytes: less than one row, less than two, and exactly
  // two, which is enough to reach the failing load.
  const auto loadsInto = [&](std::int32_t size) {
    return
        [&, size](BandRequestFor& r) { r.dataLoadingProc = loader.record(), r.bufferSize = size; };
  };
  const std::pair<ErrorCode, std::function<void(BandRequestFor&)>> cases[] = {
      {parameterError, [](BandRequestFor& r) { --r.bufferSize; }},
      {parameterError, loadsInto(39)},
      {codecError, loadsInto(79)},
      {codecLoadingError, loadsInto(80)},
      {cannotScheduleError,
       [&](BandRequestFor& r) { r.frameTime = &later, r.transferMode = sourceOr; }},
      {noError, [](BandRequestFor& r) { (*r.description)->height = 0; }},
  };
  const ShownImage shown(image, world.port());
  for (const auto& [error, spoil] : cases) {
    std::vector<std::pair<int, int>> reports;
    BandRequestFor request(image, world.port());
    request.sequence = shown.sequence;
    // Each request must be reported exactly once, with the error it also returns, and that
    // includes the one that succeeds with no rows.
    request.completionProc = {[](ErrorCode result, std::uint16_t flags, Word to) {
                                reinterpret_cast<decltype(reports)*>(to)->emplace_back(result,
                                                                                       flags);
                              },
                              toWord(&reports)};
    // Runs last, so that it can undo what was set up above.
    spoil(request);
    EXPECT_EQ(request.sendTo(codec), error);
    EXPECT_EQ(reports, decltype(reports)({{error, 7}}));
    EXPECT_EQ(shownIn(world), TestImage(10, 20));
  }
}

TEST_F(RawRequests, AMatrixWithoutAnInverseDoesNoHarm) {
  // Scaled to nothing, flattened onto a line, and a bottom row of zeros with perspective.
  for (const TransformMatrix& matrix :
       {scaledAndMoved(0, 0),
        TransformMatrix{{{fixedOne, fixedOne, 0}, {fixedOne, fixedOne, 0}, {0, 0, fractionOne}}},
        TransformMatrix{{{fixedOne, 0, 1}, {0, fixedOne, 0}, {0, 0, 0}}}}) {
    BandRequestFor request(image, world.port(), matrix);
    // Far larger than the world, so that many places are mapped back through the matrix. Only the
    // result code is checked, not the picture.
    request.destinationRect = {-30000, -30000, 30000, 30000};
    EXPECT_EQ(request.sendTo(codec), noError);
  }
}

TEST_F(RawRequests, AfterAnAbortBandsAreRefusedUntilOneResumes) {
  const ShownImage shown(image, world.port());  // has no screen access to give before it has drawn
  BandRequestFor request(image, world.port());
  request.sequence = shown.sequence;
  request.callFlags = frameFlag::stopAfterAbort;
  // Nothing is drawn, yet this is no error: the sequence has not shown a frame yet.
  ASSERT_EQ(request.sendTo(codec), noError);
  EXPECT_EQ(shownIn(world), TestImage(10, 20));

  ASSERT_EQ(shown.draw(), noError);
  fillBytes(world, 0);
  // Bands move the pointer on, so it is set back before the data is used again.
  request.data = image.data.data();
  // callFlags still holds stopAfterAbort. After a frame has been drawn the same flag brings an
  // error.
  EXPECT_EQ(CodecBandDecompress(codec, &request), codecAbortedError);
  request.callFlags = frameFlag::resumeAfterAbort;
  EXPECT_EQ(CodecBandDecompress(codec, &request), noError);
  EXPECT_EQ(shownIn(world), picture);
}

TEST_F(RawRequests, ASteadyFrameAllocatesNothing) {
  if (!__sanitizer_install_malloc_and_free_hooks) GTEST_SKIP() << "only a sanitizer can count";
  // Static, so that a hook without captures can reach it, and one for each thread, so that other
  // threads do not disturb the count.
  static thread_local int allocations = 0;
  __sanitizer_install_malloc_and_free_hooks([](const void*, std::size_t) { ++allocations; },
                                            [](const void*) {});
  const World indexed(8, picture.bounds());
  TransformMatrix turned = identityMatrix;
  RotateMatrixAbout(&turned, 10 * fixedOne, 0, 0);
  for (const TransformMatrix& matrix : {identityMatrix, scaledAndMoved(1.5, 1.5), turned}) {
    BandRequestFor request(image, indexed.port(), matrix);
    // The first frame may allocate what it needs. Only the second is measured.
    ASSERT_EQ(request.sendTo(codec), noError);
    request.data = image.data.data();
    request.conditionFlags = codecCondition::firstBand | codecCondition::lastBand;
    const int before = allocations;
    ASSERT_EQ(CodecBandDecompress(codec, &request), noError);
    EXPECT_EQ(allocations, before);
  }
}

// ---- Compressing -------------------------------------------------------------------------------

TEST_F(RawRequests, CompressedBandsFollowEachOther) {
  const OwnedInstance compressor(OpenFirstMatchingInstance(compressorType, rawCodecType));
  for (const FourCharacterCode format : {bgra, bgr24}) {  // with a loop, and without one
    const World source(format, picture.bounds());
    storeImage(picture, mapOf(source));
    // Room for 200 pixels of three bytes.
    DescribedImage stored(rawCodecType, 24, 10, 20, std::vector<std::uint8_t>(600));
    CodecCapabilities answer{};
    CodecCompressParams request{
        .description = stored.description, .data = stored.data.data(), .capabilities = &answer};
    request.sourcePixMap = mapOf(source);
    ASSERT_EQ(CodecPreflightCompress(compressor, &request), noError);
    for (const std::int16_t line : {0, 10}) {
      // The request has its own copy of the map, so narrowing the bounds to the band does not
      // touch the world. The base address stays where it was.
      request.startLine = request.sourcePixMap.bounds.top = line;
      request.stopLine = request.sourcePixMap.bounds.bottom = line + 10;
      request.conditionFlags = line == 0 ? codecCondition::firstBand : codecCondition::lastBand;
      ASSERT_EQ(CodecBandCompress(compressor, &request), noError);
      // Ten rows of 30 bytes. The data pointer is not set between the bands, so the second must
      // follow the first by itself.
      EXPECT_EQ(request.bufferSize, 300);
    }
    EXPECT_EQ((*stored.description)->dataSize, 600);
    EXPECT_EQ(picture, paintedImage(10, 20, [&](int x, int y) {
                const std::uint8_t* pixel = &stored.data[30 * y + 3 * x];
                return rgbOf(pixel[0], pixel[1], pixel[2]);
              }));

    request.flushProc = {[](const std::uint8_t*, std::int32_t, Word) { return noError; }, 0};
    // One byte less than a row.
    request.bufferSize = 29;
    EXPECT_EQ(CodecBandCompress(compressor, &request), codecLoadingError);
    request.temporalQuality = 1;
    // The buffer is still too small, so this error shows that the quality is checked first.
    EXPECT_EQ(CodecBandCompress(compressor, &request), parameterError);
  }
}

}  // namespace
}  // namespace lumenfold
