// Decompression sequences with other people's codecs: choice, failures, reports and services.

#include <lumenfold/platform/clock.h>

#include <thread>

#include "images.h"
#include "platform/system/system.h"

namespace {

using Heard = std::vector<Reports::Report>;

// The destination has exactly the image's size, so a frame shown at its natural place can be
// compared with the whole world.
struct Sequences : testing::Test {
  const TestImage image = noiseImage(16, 12);
  TestCodec codec;
  const plain::World world{32, image.bounds()};
};

TEST_F(Sequences, ADisposedOneIsRefusedAndItsReportsReachOnlyTheCaller) {
  // The temporary Playing ends with this statement and disposes of its sequence, so what remains
  // is a stale reference.
  const ImageSequence gone = Playing(image).sequence;
  EXPECT_EQ(RunDecompressionFrame(gone, "", 0, 0, nullptr, nullptr), parameterError);
  EXPECT_EQ(SequenceSetMatrix(gone, nullptr), parameterError);
  EXPECT_EQ(FlushImageSequence(gone), parameterError);
  EXPECT_EQ(DisposeImageSequence(gone), parameterError);
  Reports reports;
  // A codec may report after the sequence has gone. The caller's own record is still called, with
  // error and flags unchanged.
  EXPECT_EQ(SignalCodecCompletion(gone, 7, 0x33, &reports.record), noError);
  EXPECT_EQ(reports.heard, (Heard{{7, 0x33}}));

  // Starts out with the stale value, so the test can tell that a failed start sets the reference
  // to null.
  ImageSequence none = gone;
  EXPECT_EQ(StartDecompressionSequence(&none, TestDescription("none"_4cc, 4, 4), nullptr, nullptr,
                                       nullptr, nullptr, 0, nullptr, 0, 0, CodecChoiceAny),
            noCodecError);
  EXPECT_EQ(none, nullptr);
}

TEST_F(Sequences, AStartWithDataAsksTheCodecAndDrawsNothing) {
  ImageSequence sequence = nullptr;
  // The 768 bytes are 16 by 12 pixels of 4 bytes. Data at the start leads to a preflight, but no
  // band is drawn until a frame is run.
  ASSERT_EQ(StartDecompressionSequenceExtended(&sequence, TestDescription(testCodecType, 16, 12),
                                               image.pixels.data(), 768, nullptr, nullptr, nullptr,
                                               nullptr, 0, nullptr, 0, 0, CodecChoiceAny),
            noError);
  EXPECT_EQ(std::pair(codec.preflights, codec.bands), std::pair(1, 0));
  // This call takes no size, so the codec is told 0.
  RunDecompressionFrameUnsized(sequence, image.pixels.data(), 0, nullptr, nullptr);
  EXPECT_EQ(codec.lastBand.bufferSize, 0);
  // On the first frame all twelve low bits are set, so the codec must take everything as changed
  // although the preflight was done at the start.
  EXPECT_EQ(codec.lastBand.conditionFlags, 0xFFFu);
  DisposeImageSequence(sequence);
}

TEST_F(Sequences, TheCodecHearsWhatHasChanged) {
  using namespace codecCondition;
  Playing playing(image);
  const ImageSequence sequence = playing.sequence;
  // Pairs a change with the condition that the codec should hear. Setting the identity matrix
  // again changes nothing and gives 0, while a null clip or mask is reported even though none was
  // set before.
  const std::pair<std::function<void()>, std::uint32_t> cases[] = {
      {[&] { SequenceSetMatrix(sequence, &identityMatrix); }, 0},
      {[&] { SequenceSetAccuracy(sequence, highQuality); }, newAccuracy},
      {[&] { SequenceSetClip(sequence, nullptr); }, newClip},
      {[&] { SequenceSetMask(sequence, nullptr, nullptr); }, newMatte},
      {[&] { SequenceSetTransferMode(sequence, ditherCopy, nullptr); }, newTransferMode},
      {[&] { MarkColorTableChanged((*mapOf(world))->colorTable); }, newColors},
  };
  // This frame uses up the conditions of a first frame, so the loop sees only what its own changes
  // cause.
  playing.show(image);
  for (const auto& [change, conditions] : cases) {
    const int preflights = codec.preflights;
    change();
    ASSERT_EQ(playing.show(image), noError);
    // The frame is drawn in one band, which is therefore first and last at once.
    EXPECT_EQ(codec.lastBand.conditionFlags, firstBand | lastBand | conditions);
    // A reported change costs exactly one new preflight, and no change costs none.
    EXPECT_EQ(codec.preflights - preflights, conditions != 0);
  }
}

TEST_F(Sequences, NewColorsOfTheDestinationShowInTheNextFrame) {
  std::mt19937 random;
  ColorLookupTable** colors = plain::randomColors(random, 8);
  // The world keeps its own table, which is why the one passed in can be disposed of at once.
  const plain::World indexed(8, image.bounds(), colors);
  DisposeColorTable(colors);
  const TestImage white(16, 12, 0xFFFFFF);
  Playing playing(white);
  // White is the only colour in the table apart from black, first at index 5 and then at 77. A
  // mapping kept from the round before would pick an index that is now black.
  for (const int index : {5, 77}) {
    for (int i = 0; i < 256; ++i) (*indexed.colors())->entries[i].color = {};
    (*indexed.colors())->entries[index].color = {0xFFFF, 0xFFFF, 0xFFFF};
    // The entries were written directly, so the table must be marked, or nobody would know of the
    // change.
    MarkColorTableChanged(indexed.colors());
    ASSERT_EQ(playing.show(white), noError);
    EXPECT_EQ(imageOf(indexed), white);
  }
}

TEST_F(Sequences, TheFasterCodecIsTakenAndTheOtherDrawsWhenItRefuses) {
  // Both codecs handle the same type, and this one is preferred as long as it doesn't refuse.
  TestCodec faster(50);
  EXPECT_EQ(Playing(image).show(image), noError);
  EXPECT_EQ(std::pair(faster.bands, codec.bands), std::pair(1, 0));
  // The refusal comes once at the preflight and once at the band. The world is erased each time,
  // so a match proves that the other codec has drawn.
  for (ErrorCode* refusal : {&faster.preflightResult, &faster.bandResult}) {
    EraseRectangle(&world.pixels().bounds);
    *refusal = codecError;
    EXPECT_EQ(Playing(image).show(image), noError);
    EXPECT_EQ(imageOf(world), image);
    *refusal = noError;
  }
  EXPECT_EQ(codec.bands, 2);
  // With both codecs failing there is nobody left to turn to, and the error reaches the caller.
  faster.bandResult = codec.bandResult = badCodecDataError;
  Playing playing(image);
  EXPECT_EQ(playing.show(image), badCodecDataError);
  codec.bandResult = noError;
  EXPECT_EQ(playing.show(image), noError);  // one damaged frame doesn't end the sequence
}

TEST_F(Sequences, AClientsInstancesStayOpen) {
  // The client opened these instances and closes them itself at the end of the test.
  const OwnedInstance first(OpenComponentInstance(codec.component));
  const OwnedInstance second(OpenComponentInstance(codec.component));
  {
    Playing a(image, first), b(image, second);
    EXPECT_EQ(a.show(image), noError);
    // The count stays at two while both sequences play, so they use the given instances and open
    // none. After the block it is still two, so they haven't closed them either.
    EXPECT_EQ(GetComponentOpenCount(codec.component), 2);
  }
  EXPECT_EQ(GetComponentOpenCount(codec.component), 2);
}

TEST_F(Sequences, ACodecWithoutBandSizesOrWithAnUnknownFormatDoesNoHarm) {
  // The band sizes are now zero, and asking for a buffer makes the sequence reckon with them.
  codec.capabilities = {};
  EXPECT_EQ(Playing(image).show(image, frameFlag::useBuffer), noError);
  EXPECT_EQ(imageOf(world), image);
  codec.formats = {"what"_4cc};
  EXPECT_EQ(Playing(image).show(image), parameterError);
  // The codec still has its unknown format here, so an image without rows is recognised before the
  // format matters.
  EXPECT_EQ(Playing(TestImage(16, 0)).show(image), nothingVisibleError);
}

TEST_F(Sequences, TheBackgroundIsFilledOnceForADestination) {
  // The codec draws nothing, so the pixel checked below can only come from the fill or from the
  // erasing.
  codec.draws = false;
  codec.duringPreflight = [](CodecDecompressParams& params) {
    params.fillKind = fillWithColor;
    params.fillValue = 0x123456;
  };
  Playing playing(image);
  // The fill appears only after it has been forgotten. In the middle round the erased white stays,
  // because this destination has already been filled.
  for (const bool forgotten : {true, false, true}) {
    EraseRectangle(&world.pixels().bounds);
    if (forgotten) ForgetBackgroundFill(playing.sequence);
    playing.show(image);
    EXPECT_EQ(world.pixels().get(3, 3), forgotten ? 0x123456u : 0xFFFFFFu);
  }
}

// ---- Reports -----------------------------------------------------------------------------------

TEST_F(Sequences, TheCallerHearsEachFlagOnceAndTheCodecOfAnAbortOnce) {
  // The codec counts as asynchronous, so a frame that has been shown isn't reported until the test
  // does it in the codec's place.
  codec.capabilities.capabilityFlags = codecCan::workAsynchronously;
  Playing playing(image);
  Reports reports;
  // Reports through the record that the codec received with its last band, as a real codec would
  // do later.
  const auto report = [&](std::uint16_t flags) {
    return SignalCodecCompletion(playing.sequence, noError, flags, &codec.lastBand.completionProc);
  };
  ASSERT_EQ(playing.show(image, 0, &reports.record), noError);
  EXPECT_EQ(reports.heard, Heard{});
  report(completionFlag::drawn);
  report(completionFlag::dataDone);
  playing.show(image, 0, &reports.record);
  report(completionFlag::dataDone);
  EXPECT_EQ(report(completionFlag::drawn | completionFlag::screenMissed), sequenceAbortedError);
  EXPECT_EQ(report(completionFlag::drawn), noError);
  // For the first frame "drawn" covers the data too, so 3 is heard and the later "data done" adds
  // nothing. For the second the data comes first as 1, then 0x22 for drawn and screen missed. The
  // codec gets the abort error for that report, and its repetition is neither passed on nor
  // answered with an error.
  EXPECT_EQ(reports.heard, (Heard{{0, 3}, {0, 1}, {0, 0x22}}));
}

TEST_F(Sequences, ACodecThatNeverReportsIsFlushedOnceAndGivenUp) {
  // With the clock stopped, time moves only by what is waited for, so the length of the wait can
  // be checked exactly.
  const platform::StoppedClock stopped;
  int flushes = 0;
  codec.capabilities.capabilityFlags = codecCan::workAsynchronously | codecCan::schedule;
  codec.otherwise = [&](const ComponentParamBlock& request) -> Word {
    flushes += request.selector == CodecFlush.selector;
    return 0;
  };
  Playing playing(image);
  const FrameTimeRecord time{.scale = 1, .base = fromWord<TimeBase>(8)};
  const auto schedule = [&](const CodecCompletionProc* completion) {
    return RunDecompressionFrameWithParams(playing.sequence, image.pixels.data(), 0, 0, nullptr,
                                           completion, &time);
  };
  // A frame for a later time needs a completion procedure, as the caller couldn't learn otherwise
  // when its data is free.
  EXPECT_EQ(schedule(nullptr), cannotScheduleError);
  ASSERT_EQ(schedule(unreportedCompletion()), noError);
  const std::uint32_t start = GetTickCount60();
  DisposeImageSequence(playing.sequence);
  EXPECT_EQ(flushes, 1);
  // At 60 ticks a second this is a little over three seconds, after which the outstanding report
  // is given up.
  EXPECT_EQ(GetTickCount60() - start, 181u);
}

/// The service thread may be the one that is to draw what has not been reported yet.
TEST_F(Sequences, AFlushAtInterruptLevelWaitsForNoReport) {
  const platform::StoppedClock stopped;
  codec.capabilities.capabilityFlags = codecCan::workAsynchronously | codecCan::schedule;
  Playing playing(image);
  const FrameTimeRecord time{.scale = 1, .base = fromWord<TimeBase>(8)};
  ASSERT_EQ(RunDecompressionFrameWithParams(playing.sequence, image.pixels.data(), 0, 0, nullptr,
                                            unreportedCompletion(), &time),
            noError);
  const std::uint64_t start = platform::clockMicroseconds();
  // The thread registers itself as an interrupt thread before it flushes and is joined before the
  // clock is read. As the clock is stopped, a wait would have moved it.
  std::thread([&] {
    RegisterInterruptThread(platform::GetCurrentThreadId(), nullptr);
    FlushImageSequence(playing.sequence);
    UnregisterInterruptThread(platform::GetCurrentThreadId());
  }).join();
  EXPECT_EQ(platform::clockMicroseconds(), start);
}

TEST_F(Sequences, ProgressShowsOnlyForLongWorkAndCanStopIt) {
  const platform::StoppedClock stopped;
  // Static because the procedure is a plain function pointer, and a lambda that captures can't
  // become one.
  static std::vector<std::pair<int, FixedPoint>> heard;
  const ProgressProcRecord progress{[](std::int16_t message, FixedPoint fraction, Word) {
    heard.emplace_back(message, fraction);
    return fraction > fixedOne / 2 ? ErrorCode{1} : noError;
  }};
  std::uint32_t pause = 10;
  std::vector<ErrorCode> answers;
  codec.duringBand = [&](CodecDecompressParams& params) {
    // The codec goes on reporting after it has been told to stop, which shows that the answer
    // stays the same.
    for (const FixedPoint fraction : {0x4000, 0xC000, 0xF000}) {
      platform::putClockForward(pause);
      const ProgressProcRecord& relay = params.progressProc;
      answers.push_back(relay.procedure(progressUpdate, fraction, relay.refcon));
    }
  };
  Playing playing(image);
  SequenceSetProgressProc(playing.sequence, &progress);
  playing.show(image);
  EXPECT_TRUE(heard.empty());
  pause = 2100;
  playing.show(image);
  // In the slow frame the display is opened with 0 just before the first report. The client
  // answers 0xC000, which is more than half, with a stop; 0xF000 is no longer passed on, and 2
  // closes the display.
  EXPECT_EQ(heard, (decltype(heard){{0, 0}, {1, 0x4000}, {1, 0xC000}, {2, 0}}));
  // The first three answers belong to the quick frame, of which the client heard nothing. The
  // codec gets the library's own error for a stop, not the client's 1.
  EXPECT_EQ(answers,
            (std::vector<ErrorCode>{0, 0, 0, 0, codecCancelledError, codecCancelledError}));
}

TEST(ScreenWatches, HearOfDrawingOverTheirRectangle) {
  std::vector<Rectangle> heard;
  ScreenWatch* watch = nullptr;
  NewScreenWatch(
      &watch,
      [](const Rectangle* drawn, Word list, Word) {
        fromWord<std::vector<Rectangle>*>(list)->push_back(*drawn);
      },
      toWord(&heard));
  const Rectangle watched = rectAt(10, 10, 20, 20), over = rectAt(25, 0, 50, 15),
                  beside = rectAt(40, 40, 5, 5);
  // The watch has no rectangle yet, so this drawing isn't heard.
  NotifyScreenWatches(&over);
  SetScreenWatchRect(watch, &watched);
  NotifyScreenWatches(&over);
  NotifyScreenWatches(&beside);
  DisposeScreenWatch(watch);
  NotifyScreenWatches(&over);
  // Only one call was heard, with the overlap alone: columns 25 to 30 and rows 10 to 15 are common
  // to both rectangles.
  EXPECT_EQ(heard, std::vector{rectAt(25, 10, 5, 5)});
}

// ---- Descriptions, sources and memory ----------------------------------------------------------

TEST_F(Sequences, GoOnWithADescriptionThatDiffersInNothingThatShows) {
  std::mt19937 random;
  ColorLookupTable** colors = plain::randomColors(random, 2);
  const TestDescription own(testCodecType, 16, 12, 2), offered(testCodecType, 16, 12, 2);
  SetDescriptionColorTable(own, colors);
  const Playing playing(own);
  const auto accepts = [&] {
    SetDescriptionColorTable(offered, colors);
    // Starts with 2, which is neither answer, so a call that left it untouched would be noticed.
    std::uint8_t accepted = 2;
    EXPECT_EQ(SequenceAcceptsDescription(playing.sequence, offered, &accepted), noError);
    return accepted;
  };
  (*colors)->entries[1].value = 99;
  // The value field of an entry has no influence on the colour shown, so the description is still
  // accepted.
  EXPECT_EQ(accepts(), 1);
  offered->width = 17;
  EXPECT_EQ(accepts(), 0);
  offered->width = 16;
  (*colors)->entries[3].color.blue ^= 1;
  // The lowest bit of one blue component is enough for a refusal, now that the width is right
  // again.
  EXPECT_EQ(accepts(), 0);
  DisposeColorTable(colors);
}

TEST_F(Sequences, ASourceReachesTheCodecInTheFormThatItAsksFor) {
  Playing playing(image);
  const Still picture(photograph(16, 12), rawCodecType, 32);
  SecondarySource *source = nullptr, *found = nullptr;
  ASSERT_EQ(
      SequenceNewSource(playing.sequence, &source, "mask"_4cc, 2, picture.description, nullptr, 0),
      noError);
  SourceSetData(source, picture.data.data(), picture.description->dataSize);
  playing.show(image);
  ASSERT_EQ(codec.lastBand.sources, source);
  EXPECT_EQ(codec.lastBand.sourcesSeed, 1);
  EXPECT_EQ(codec.lastBand.sourcesDataSeed, 2);
  EXPECT_EQ(source->sourceData, picture.data.data());

  // Calls the source's own procedure as a codec would. The result replaces the data, size and
  // description in the source itself.
  const auto convertTo = [&](FourCharacterCode type) {
    return source->sourceDataProc(source->sourceDataRefcon, 0, TestDescription(type, 16, 12), 0, 0,
                                  0);
  };
  ASSERT_EQ(convertTo(rawCodecType), noError);
  const std::uint8_t* pixels = source->sourceData;
  // The raw form asked for has three bytes a pixel, red first, which makes 576 bytes in all.
  EXPECT_EQ(source->sourceDataSize, 16 * 12 * 3);
  EXPECT_EQ(rgbOf(pixels[0], pixels[1], pixels[2]), picture.decoded().at(0, 0));
  ASSERT_EQ(convertTo(rawCodecType), noError);
  // The same pointer means that the converted data was kept and not made a second time.
  EXPECT_EQ(source->sourceData, pixels);
  ASSERT_EQ(convertTo("cvid"_4cc), noError);
  EXPECT_EQ((*source->sourceDescription)->codecType, "cvid"_4cc);
  // A cvid frame carries its own length with the high byte first. Its two lower bytes suffice for
  // an image this small.
  EXPECT_EQ(source->sourceData[2] << 8 | source->sourceData[3], source->sourceDataSize);

  SourceAttachInput(source, &found);
  EXPECT_EQ(SourceMarkChanged(source), parameterError);
  FindSource(playing.sequence, &found, "mask"_4cc, 2);
  EXPECT_EQ(found, source);
  EXPECT_EQ(DisposeSource(source), noError);
  EXPECT_EQ(DisposeSource(source), parameterError);
  // Looking for a source that has gone isn't an error; the answer is null.
  EXPECT_EQ(FindSource(playing.sequence, &found, "mask"_4cc, 2), noError);
  EXPECT_EQ(found, nullptr);
}

TEST_F(Sequences, ACodecsMemoryGoesBackUnlessItHasTakenIt) {
  // The bytes are never read. Their addresses serve as two blocks that can be told apart.
  char blocks[2];
  std::vector<std::function<void()>> takeBack;
  std::vector<Word> returned;
  codec.otherwise = [&](const ComponentParamBlock& request) -> Word {
    const Word* arguments = request.arguments;
    if (request.selector == CodecDisposeMemory.selector) returned.push_back(arguments[0]);
    if (request.selector != CodecNewMemory.selector)
      return request.selector == CanDoRequest.selector;
    // Hands out the blocks in turn by the number of notices kept so far, so memory may be asked
    // for twice at most.
    void* block = *fromWord<void**>(arguments[0]) = &blocks[takeBack.size()];
    takeBack.push_back(std::bind(fromWord<MemoryNoticeProc>(arguments[3]), block, arguments[4]));
    return noError;
  };
  Playing playing(image);
  void *memory = nullptr, *noticed = nullptr;
  const auto ask = [&] {
    return SequenceNewCodecMemory(
        playing.sequence, &memory, 1, 0,
        [](void* block, Word place) { *fromWord<void**>(place) = block; }, toWord(&noticed));
  };
  EXPECT_EQ(ask(), codecUnsupportedError);  // no codec has been chosen yet
  playing.show(image);
  ASSERT_EQ(ask(), noError);
  ASSERT_EQ(ask(), noError);
  // The codec takes back its first block, and the sequence has to pass the notice on to the
  // client.
  takeBack[0]();
  EXPECT_EQ(noticed, &blocks[0]);
  DisposeImageSequence(playing.sequence);
  // On disposal only the second block is returned, since the first was no longer the sequence's to
  // give.
  EXPECT_EQ(returned, std::vector{toWord(&blocks[1])});
}

// ---- Transcoders -------------------------------------------------------------------------------

/// Its data is the test codec's, with every bit inverted.
struct Inverter {
  // Conversions less disposals: 0 at the end means that the converted data has all been given
  // back.
  static inline int buffers = 0;

  std::int32_t begin(ImageDescription** source, ImageDescription*** out, const void*,
                     std::int32_t) {
    *out = source;
    // Replaces the handle by a copy, so the change of type that follows doesn't touch the caller's
    // description.
    CloneHandleInPlace(reinterpret_cast<Handle*>(out));
    (**out)->codecType = testCodecType;
    return noError;
  }
  // The result has the size of the input and belongs to the caller until it comes back through
  // dispose().
  std::int32_t convert(const void* data, std::int32_t size, void** out, std::int32_t* outSize) {
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    *out = AllocatePointer(*outSize = size);
    std::transform(bytes, bytes + size, static_cast<std::uint8_t*>(*out), std::bit_not());
    ++buffers;
    return noError;
  }
  std::int32_t dispose(void* converted) {
    DisposePointerBlock(converted);
    --buffers;
    return noError;
  }
};

TEST_F(Sequences, ATranscoderMakesAnUnknownTypeDrawable) {
  using Table = ComponentSelectorTable<Inverter, 1, Answers<TranscoderBegin, &Inverter::begin>,
                                       Answers<TranscoderConvert, &Inverter::convert>,
                                       Answers<TranscoderDisposeData, &Inverter::dispose>>;
  const TestDescription inverted("invr"_4cc, 16, 12);
  inverted->dataSize = 16 * 12 * 4;
  TestImage data = image;
  // Inverted here and once more by the transcoder, the pixels should come out as those of the
  // original image.
  for (std::uint32_t& pixel : data.pixels) pixel = ~pixel;
  const auto drawStill = [&] {
    return DrawImageScaledToRect(data.pixels.data(), inverted, mapOf(world), nullptr,
                                 &world.pixels().bounds, sourceCopy, nullptr);
  };
  // Nobody knows the type "invr" yet. The same call succeeds as soon as the transcoder is
  // registered.
  EXPECT_EQ(drawStill(), noCodecError);
  const ComponentDescription description{transcoderType, "invr"_4cc, testCodecType};
  const ComponentReference transcoder =
      RegisterComponentEntry(&description, Table::answer, 0, nullptr, nullptr, nullptr);
  EXPECT_EQ(drawStill(), noError);
  EXPECT_EQ(imageOf(world), image);
  // Erased so that the sequence can't pass on the pixels left by the still image.
  EraseRectangle(&world.pixels().bounds);
  EXPECT_EQ(Playing(inverted).show(data), noError);
  EXPECT_EQ(imageOf(world), image);
  EXPECT_EQ(Inverter::buffers, 0);
  EXPECT_EQ(UnregisterComponentEntry(transcoder), noError);  // no instance is left
}

}  // namespace
