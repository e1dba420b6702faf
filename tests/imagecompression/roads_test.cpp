// Whichever road a frame takes, the pixels are the same.

#include <optional>

#include "images.h"

namespace {

// In direct the codec writes the destination's format itself. In the other three it writes a
// different one into a buffer, which is passed on by a chained sequence (chained), by a plain copy
// because the raw codec is hidden (plainTransfer), or by a chained sequence in pieces because
// memory is short (bands).
enum Road { direct, chained, plainTransfer, bands };

/// Without the uncompressed decompressor there are no chained sequences.
class WithoutRawCodec {
 public:
  // The raw codec has to be looked up before it is captured, since a captured component is no
  // longer found by a search.
  explicit WithoutRawCodec(ComponentReference capturing) {
    FindCodecComponents(rawCodecType, CodecChoiceAny, nullptr, &raw_);
    CaptureComponentEntry(raw_, capturing);
  }
  ~WithoutRawCodec() { UncaptureComponentEntry(raw_); }

 private:
  ComponentReference raw_ = 0;
};

class Roads : public testing::TestWithParam<Road> {
 protected:
  // Both obstacles are set up before a sequence exists, because the road is chosen when the
  // sequence looks for its codecs and its memory.
  Roads() {
    if (GetParam() == plainTransfer) hidden_.emplace(codec.component);
    if (GetParam() == bands) scarce_.emplace(12'000);
  }

  // Gives the codec a format equal to the destination's only on the direct road. Otherwise a
  // destination of 32 gets a codec that writes 24, and one of 24, bgra or bgr24 gets 32, so a
  // buffer is unavoidable. On the direct road no later step could clip or cut out a part, so the
  // codec declares that it can do both.
  void writes(FourCharacterCode destination) {
    codec.formats = {GetParam() == direct ? destination : destination == 32 ? 24u : 32u};
    if (GetParam() == direct)
      codec.capabilities.capabilityFlags = codecCan::clipByMaskBits | codecCan::decodePart;
  }

  // Declared before the two optional members and so destroyed after them: the raw codec is
  // released while the component that captured it still exists.
  TestCodec codec;

 private:
  std::optional<WithoutRawCodec> hidden_;
  std::optional<ScarceMemory> scarce_;
};

TEST_P(Roads, EqualAPlainCopyWithAnyClipPartAndPlace) {
  // The road's number is the seed, so a failing round can be repeated exactly.
  std::mt19937 random(GetParam());
  const TestImage image = noiseImage(37, 60);
  // The destination is smaller than the image and doesn't start at 0, 0, so a mix-up of local and
  // absolute coordinates would show.
  const Rectangle bounds = rectAt(-5, 3, 30, 50);
  bool sawBands = false;
  for (const FourCharacterCode format : {24u, 32u, pixelFormat::bgra, pixelFormat::bgr24}) {
    const plain::World world(format, bounds);
    // A red foreground would tint a classic pixel copy. The expected pixels know nothing of it, so
    // a transfer must not let it in.
    const RGBTriple tint{0xFFFF, 0, 0};
    SetForegroundRGB(&tint);
    writes(format);
    Playing playing(image);
    for (int round = 0; round < 30; ++round) {
      world.pixels().fill(random);
      // One round in three shows the whole image. The target below has the part's size, so nothing
      // is scaled and pixels can be compared exactly.
      const Rectangle part =
          round % 3 ? plain::randomRectangle(random, image.bounds()) : image.bounds();
      const Rectangle to = rectAt(plain::between(random, -15, 20), plain::between(random, -10, 30),
                                  part.right - part.left, part.bottom - part.top);
      const plain::Clip clip{plain::randomSet(random, bounds, 1 + round % 5)};
      // One round in four has no clip, and the null region then also takes away the clip of the
      // round before.
      const bool clipped = round % 4 != 0;
      playing.place(part, to);
      SequenceSetClip(playing.sequence, clipped ? clip.region : nullptr);
      // Computes the expected pixel: with to.left 4 and part.left 10, column 6 shows the image's
      // column 12. Outside the target or the clip the old pixel has to remain.
      const auto copied = [&](int h, int v, std::uint32_t old) {
        const bool shows = plain::contains(to, h, v) && (!clipped || clip.set.has(h, v));
        return shows ? image.at(h - to.left + part.left, v - to.top + part.top) : old;
      };
      ErrorCode error = noError;
      ASSERT_TRUE(plain::drawsAs(world, copied, [&] { error = playing.show(image); })) << round;
      // With nothing visible no frame was drawn, so the flags below have no meaning. That the
      // world stayed as it was has been checked already.
      if (error == nothingVisibleError) continue;
      ASSERT_EQ(error, noError);
      EXPECT_EQ((playing.outFlags & frameOutFlag::usedBuffer) != 0, GetParam() != direct);
      EXPECT_EQ(playing.chain() != nullptr, GetParam() == chained || GetParam() == bands);
      // Gathered over the rounds and judged at the end, since a small part may fit into memory at
      // once even on the road with bands.
      sawBands |= playing.outFlags & frameOutFlag::inBands;
    }
  }
  EXPECT_EQ(sawBands, GetParam() == bands);
}

TEST_P(Roads, ASourceRectangleBeyondTheImageDrawsItsPartInItsPlace) {
  const TestImage image = noiseImage(8, 40);
  const plain::World world(32, rectAt(0, 0, 20, 60));
  writes(32);
  Playing playing(image);
  // The source starts 3 left of and 2 above the image and is drawn at its own size, so the image's
  // first pixel lands at 3, 2 and the rest of the world keeps its pixels.
  playing.place(rectAt(-3, -2, 20, 60), world.pixels().bounds);
  const auto copied = [&](int h, int v, std::uint32_t old) {
    return plain::contains(rectAt(3, 2, 8, 40), h, v) ? image.at(h - 3, v - 2) : old;
  };
  EXPECT_TRUE(plain::drawsAs(world, copied, [&] { EXPECT_EQ(playing.show(image), noError); }));
}

TEST_P(Roads, NothingIsAskedOrMadeWhileNothingChanges) {
  const TestImage image = noiseImage(30, 40);
  const plain::World world(32, image.bounds());
  writes(32);
  Playing playing(image);
  ASSERT_EQ(playing.show(image), noError);
  // The buffer is new with the first frame only. The loop checks that later frames reuse it and
  // cause no further preflight.
  EXPECT_EQ((playing.outFlags & frameOutFlag::newBuffer) != 0, GetParam() != direct);
  const int preflights = codec.preflights;
  for (int frame = 1; frame < 4; ++frame) {
    const TestImage next = noiseImage(30, 40, frame);
    Reports reports;
    ASSERT_EQ(playing.show(next, 0, &reports.record), noError);
    EXPECT_EQ(imageOf(world), next);
    EXPECT_FALSE(playing.outFlags & frameOutFlag::newBuffer);
    // The second show has the number 1, which means that numbering starts from 0.
    EXPECT_EQ(codec.lastBand.frameNumber, frame);
    EXPECT_EQ(reports.heard, (std::vector<Reports::Report>{{noError, completionFlag::finished}}));
  }
  EXPECT_EQ(codec.preflights, preflights);
}

TEST_P(Roads, AMirroredImageNeedsACodecThatCanDoIt) {
  const TestImage image = noiseImage(30, 40);
  const plain::World world(32, image.bounds());
  writes(32);
  Playing playing(image);
  // Maps x to 30 - x and leaves y alone, which puts the image back onto its own place, mirrored.
  const TransformMatrix mirror{
      {{-fixedOne, 0, 0}, {0, fixedOne, 0}, {30 * fixedOne, 0, fractionOne}}};
  SequenceSetMatrix(playing.sequence, &mirror);
  // A plain copy can't mirror, and with the raw codec hidden there is nobody else to do it.
  if (GetParam() == plainTransfer) {
    EXPECT_EQ(playing.show(image), noCodecError);
    return;
  }
  ASSERT_EQ(playing.show(image), noError);
  const TestImage shown = imageOf(world);
  // Column x may show column 29 - x or its neighbour 30 - x, depending on rounding. The border
  // columns are left out: for x = 0 the neighbour would be column 30, and the image ends at 29.
  for (int y = 0; y < 40; ++y)
    for (int x = 1; x < 29; ++x)
      ASSERT_TRUE(shown.at(x, y) == image.at(29 - x, y) || shown.at(x, y) == image.at(30 - x, y));
}

INSTANTIATE_TEST_SUITE_P(, Roads, testing::Values(direct, chained, plainTransfer, bands));

// ---- The buffer --------------------------------------------------------------------------------

struct Buffered : testing::Test {
  const TestImage image = noiseImage(16, 12);
  TestCodec codec;
  const plain::World world{pixelFormat::bgra, rectAt(0, 0, 40, 30)};
  // Declared last because it is given only the image: codec and destination must exist before it.
  // It is also the first to be destroyed, so the sequence ends while they are still there.
  Playing playing{image};

  // Reads back an area of the image's size that starts at the given column, so a moved image can
  // be compared as well.
  TestImage shown(int left = 0) const {
    return paintedImage(16, 12, [&](int x, int y) { return world.pixels().get(left + x, y); });
  }
};

TEST_F(Buffered, IsKeptWhenTheImageMovesAndCanBeShownLater) {
  const TestImage before = shown();
  // The frame goes into the buffer only, and the world stays untouched.
  ASSERT_EQ(playing.show(image, frameFlag::decodeOnly), noError);
  EXPECT_EQ(shown(), before);
  playing.place(image.bounds(), rectAt(20, 0, 16, 12));
  // An empty image will do because the pixels come from the buffer. The codec's count of bands
  // stays at 1, which proves that nothing was decoded again.
  ASSERT_EQ(playing.show(TestImage(), frameFlag::transferOnly), noError);
  EXPECT_EQ(shown(20), image);
  EXPECT_EQ(codec.bands, 1);
  DrawingPort* buffer = nullptr;
  ASSERT_EQ(GetIntermediateBufferInUse(playing.sequence, &buffer), noError);
  EXPECT_EQ(imageOf(**buffer->color.map), image);
  ASSERT_EQ(playing.show(image), noError);
  EXPECT_FALSE(playing.outFlags & frameOutFlag::newBuffer);
}

TEST_F(Buffered, RowsThatWereNotDecodedDoNotBleedIntoAnEnlargedPart) {
  // The part below has only 3 rows and is drawn at twice its size. A scaler that smooths could mix
  // in rows beneath the part, and against a single flat colour a foreign value would stand out.
  codec.capabilities.bandMinimum = 8;
  const Rectangle to = rectAt(0, 0, 32, 6);
  playing.place(rectAt(0, 0, 16, 3), to);
  const auto filled = [&](int h, int v, std::uint32_t old) {
    return plain::contains(to, h, v) ? 0x204060 : old;
  };
  EXPECT_TRUE(plain::drawsAs(world, filled, [&] { playing.show(TestImage(16, 12, 0x204060)); }));
  playing.place(rectAt(0, 0, 16, 3), rectAt(1, 1, 32, 6));
  ASSERT_EQ(playing.show(image), noError);
  EXPECT_FALSE(playing.outFlags & frameOutFlag::newBuffer);
}

TEST_F(Buffered, HasTheSizeThatItsCodecAsksFor) {
  codec.capabilities.capabilityFlags = codecCan::chooseBufferSize | codecCan::scale;
  // The test codec is to draw nothing here, as only the parameters it receives are of interest.
  codec.draws = false;
  codec.duringPreflight = [](CodecDecompressParams& params) {
    params.bufferWidth = 16, params.bufferHeight = 6;
  };
  ASSERT_EQ(playing.show(image), noError);
  // The buffer has the 6 rows that were asked for, while stopLine still counts the 12 lines of the
  // source.
  EXPECT_EQ(codec.lastBand.destinationPixMap.bounds, rectAt(0, 0, 16, 6));
  EXPECT_EQ(codec.lastBand.stopLine, 12);
}

TEST_F(Buffered, ACodecThatScalesDoesSoInBandsToo) {
  codec.capabilities = {.capabilityFlags = codecCan::scale, .bandMinimum = 4, .bandIncrement = 4};
  codec.draws = false;
  std::vector<int> stops;
  codec.duringBand = [&](CodecDecompressParams& params) {
    EXPECT_EQ(params.scaleCode, scaleCodeDouble);
    stops.push_back(params.stopLine);
  };
  playing.place(image.bounds(), rectAt(0, 0, 32, 24));
  const ScarceMemory scarce(9000);
  ASSERT_EQ(playing.show(image), noError);
  // The stops are in lines of the source: 12 lines in bands of 4, although the image is drawn 24
  // lines high.
  EXPECT_EQ(stops, (std::vector{4, 8, 12}));
}

TEST_F(Buffered, MayBeMadeAheadOfTheFrame) {
  // Room for two codes: the format 32 and a zero that ends the list. Clearing the first one later
  // makes the list empty.
  const Handle formats = AllocateClearedHandle(8);
  *static_cast<FourCharacterCode*>(*formats) = 32;
  // Folds both outcomes into one number: the error if there is one, otherwise whether a buffer was
  // made.
  const auto prepare = [&] {
    std::uint8_t made = 0;
    const ErrorCode error = PrepareIntermediateBuffer(
        playing.sequence, *mapOf(world), mayChainBuffer, 16, 12, 1, 1,
        reinterpret_cast<FourCharacterCode**>(formats), nullptr, 0, false, &made, nullptr, nullptr);
    return error != noError ? error : made;
  };
  EXPECT_EQ(prepare(), 1);
  EXPECT_NE(playing.chain(), nullptr);
  ASSERT_EQ(playing.show(image), noError);
  EXPECT_EQ(shown(), image);
  *static_cast<FourCharacterCode*>(*formats) = 0;
  // An empty list of formats is refused, and the chain made earlier is gone afterwards.
  EXPECT_EQ(prepare(), parameterError);
  EXPECT_EQ(playing.chain(), nullptr);
  DestroyHandle(formats);
}

// There is no buffer at first, so these flags leave no way to show the frame and the codec isn't
// even called. Once an ordinary frame has made one, forbidding a new buffer does no harm.
TEST_F(Buffered, MayBeForbidden) {
  for (const std::uint16_t flag :
       {frameFlag::refuseBuffer, frameFlag::noNewBuffer, frameFlag::transferOnly})
    EXPECT_EQ(playing.show(image, flag), codecRestartError) << flag;
  EXPECT_EQ(codec.bands, 0);
  EXPECT_EQ(playing.show(image), noError);
  EXPECT_EQ(playing.show(image, frameFlag::noNewBuffer), noError);
}

TEST_F(Buffered, GivesUpOnlyThePixelsThatTheCodecHasMarked) {
  codec.capabilities.capabilityFlags = codecCan::markChangedPixels;
  codec.duringBand = [](CodecDecompressParams& params) {
    // Bits run from the left, so 0x10 is the fourth pixel of the byte; with two rows skipped, it
    // marks the pixel at 3, 2.
    params.maskBits->base[2 * params.maskBits->rowBytes] = 0x10;
    params.conditionFlags |= codecCondition::changedPixelsMarked;
  };
  SequenceSetFlags(playing.sequence, sequenceOption::allowMaskBits, sequenceOption::allowMaskBits);
  ASSERT_EQ(playing.show(image), noError);
  const TestImage next = noiseImage(16, 12, 1);
  ASSERT_EQ(playing.show(next), noError);
  // The first frame came through whole in spite of the mark. The second changes just the marked
  // pixel.
  TestImage expected = image;
  expected.at(3, 2) = next.at(3, 2);
  EXPECT_EQ(shown(), expected);
}

TEST_F(Buffered, TransparentPixelsStayAndABlendIsMadeOnce) {
  const TestImage two =
      paintedImage(16, 12, [](int x, int) { return x < 8 ? 0xFF00FF : 0x404040; });
  const RGBTriple key{0xFFFF, 0, 0xFFFF}, half{0x8000, 0x8000, 0x8000};
  // White is the ground from which both results below are computed.
  EraseRectangle(&world.pixels().bounds);
  SequenceSetTransferMode(playing.sequence, transparentMode, &key);
  ASSERT_EQ(playing.show(two), noError);
  EXPECT_EQ(shown().at(2, 2), 0xFFFFFFu);
  EXPECT_EQ(shown().at(10, 2), 0x404040u);
  SequenceSetTransferMode(playing.sequence, blendMode, &half);
  ASSERT_EQ(playing.show(two), noError);
  // Half of white and half of the key's green, which is 0, give 0x7F. A blend made twice would
  // give about 0x3F.
  EXPECT_NEAR(greenOf(shown().at(2, 2)), 0x7F, 1);
  // The transparent copy works with a key colour, and the port's own background has to be white
  // again afterwards.
  EXPECT_EQ(world.port()->backgroundColor, (RGBTriple{0xFFFF, 0xFFFF, 0xFFFF}));
}

TEST_F(Buffered, MemoryThatTheChainedCodecTakesBackIsAskedForAgain) {
  // The lender decompresses the very format that the codec writes below, so it becomes the chained
  // codec and is asked for the buffer's memory.
  TestCodec lender(100, "B565"_4cc);
  lender.formats = {pixelFormat::bgra};
  lender.draws = codec.draws = false;
  // Twelve rows of 16 pixels with two bytes each, hence the 32 bytes per row.
  std::vector<std::uint8_t> memory(32 * 12);
  std::function<void()> takeBack;
  int lent = 0;
  lender.otherwise = [&](const ComponentParamBlock& request) -> Word {
    // Claims to support only the request for buffer memory. Its count goes up with a loan and down
    // when memory is returned.
    if (request.selector == CanDoRequest.selector)
      return request.arguments[0] == CodecNewImageBufferMemory.selector;
    if (request.selector == CodecDisposeMemory.selector) --lent;
    if (request.selector != CodecNewImageBufferMemory.selector) return badSelectorResult;
    PixelMap& map = fromWord<CodecDecompressParams*>(request.arguments[0])->destinationPixMap;
    map.base = memory.data();
    map.rowBytes = 32;
    // Keeps the notice procedure with its arguments, so calling takeBack() tells the sequence that
    // the memory is gone.
    takeBack =
        std::bind(fromWord<MemoryNoticeProc>(request.arguments[2]), map.base, request.arguments[3]);
    ++lent;
    return noError;
  };
  codec.formats = {pixelFormat::big565};
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(playing.show(image), noError);
    // In the first round there was no buffer yet, and in the second the old one has been taken
    // back, so both have to report a new one.
    EXPECT_TRUE(playing.outFlags & frameOutFlag::newBuffer);
    EXPECT_EQ(codec.lastBand.destinationPixMap.base, memory.data());
    EXPECT_EQ(lender.lastBand.data, memory.data());
    if (round == 0) takeBack();
  }
  DisposeImageSequence(playing.sequence);
  EXPECT_EQ(lent, 1);  // what it took back isn't returned
}

}  // namespace
