// What the manager asks a codec on a client's behalf, and the progress dialog that it brings
// itself.

#include <lumenfold/platform/clock.h>
#include <lumenfold/progress_dialog.h>

#include "images.h"
#include "support/dialog_user.h"
#include "support/stand_ins.h"

namespace {

/// Answers one request, and keeps its arguments.
struct Asked {
  // Takes over the codec's handler for other requests, in place of an earlier one. The handler
  // holds this object's address, so the object must outlive the requests and not be moved. Other
  // selectors get badSelectorResult, as from a codec that lacks them.
  Asked(TestCodec& codec, int selector, std::function<void(const std::vector<Word>&)> answer = {}) {
    codec.otherwise = [=, this](const ComponentParamBlock& request) -> Word {
      if (request.selector != selector) return badSelectorResult;
      // Arguments are counted as four bytes apiece. Each answered request overwrites those of the
      // one before.
      arguments.assign(request.arguments, request.arguments + request.parameterSize / 4);
      if (answer) answer(arguments);
      return noError;
    };
  }
  std::vector<Word> arguments;
};

TEST(CodecQuestions, AHitTestWithFlagsFallsBackToThePlainOne) {
  TestCodec codec;
  const plain::World world(32);
  const Playing playing(TestImage(8, 8));
  const std::uint8_t data[1] = {};
  std::int32_t hit = -1;
  EXPECT_EQ(HitTestSequenceDataWithFlags(playing.sequence, nullptr, 1, {2, 3}, &hit, 0),
            parameterError);
  const Asked plainly(codec, CodecHitTestData.selector,
                      [](const auto& arguments) { *fromWord<std::uint8_t*>(arguments[4]) = 1; });
  EXPECT_EQ(HitTestSequenceDataWithFlags(playing.sequence, data, 1, {2, 3}, &hit, 7), noError);
  EXPECT_EQ(hit, 1);
  const Asked withFlags(codec, CodecHitTestDataWithFlags.selector,
                        [](const auto& arguments) { *fromWord<std::int32_t*>(arguments[4]) = 9; });
  EXPECT_EQ(HitTestSequenceDataWithFlags(playing.sequence, data, 1, {2, 3}, &hit, 7), noError);
  EXPECT_EQ(hit, 9);
  // The client's flags arrive as the last argument.
  EXPECT_EQ(withFlags.arguments.back(), 7);
}

TEST(CodecQuestions, EstimatesGetADepthThatTheCompressorHas) {
  TestCodec codec(100, testCodecType, compressorType);
  codec.info.formatFlags = 0x20;  // 32 bits alone
  const ImageWorld source(16, 6, 5);
  std::uint32_t quality = 0;
  const Asked time(codec, CodecGetCompressionTime.selector, [&](const auto& arguments) {
    // Read while the request is being answered, as the pointer need not be valid after it. The
    // client passes no quality, and the codec is handed normalQuality.
    quality = *fromWord<std::uint32_t*>(arguments[4]);
  });
  const auto estimateTime = [](PixelMap** pixels) {
    return EstimateCompressionTime(pixels, nullptr, 0, testCodecType, CodecChoiceAny, nullptr,
                                   nullptr, nullptr);
  };
  EXPECT_EQ(estimateTime(nullptr), parameterError);
  ASSERT_EQ(estimateTime(source.handle()), noError);
  // The source has 16 bits per pixel, but this compressor takes 32 alone, so it is asked about 32.
  EXPECT_EQ(time.arguments[2], 32);
  EXPECT_EQ(quality, normalQuality);

  const TestDescription description;
  ImageSequence sequence = nullptr;
  ASSERT_EQ(BeginCompressionSequence(&sequence, source.handle(), nullptr, nullptr, nullptr, 0,
                                     testCodecType, CodecChoiceAny, lowQuality, 0, 0, nullptr, 0,
                                     description),
            noError);
  SecondarySource* second = nullptr;
  SequenceNewSource(sequence, &second, "mask"_4cc, 1, nullptr, nullptr, 0);
  const Asked size(codec, CodecGetMaxCompressionSizeWithSources.selector);
  std::int32_t room = 0;
  ASSERT_EQ(EstimateMaxCompressedSizeWithSources(sequence, source.handle(), &room), noError);
  // Depth and quality come from the compressor and the sequence, not from the caller, who gives
  // neither. The second source is handed on with them.
  EXPECT_EQ(std::vector(size.arguments.begin() + 2, size.arguments.end()),
            (std::vector<Word>{32, lowQuality, toWord(second), toWord(&room)}));
  DisposeImageSequence(sequence);
}

TEST(CodecQuestions, TrimmingIsUpToTheCodec) {
  TestCodec codec;
  std::uint8_t data[2] = {};
  Rectangle part = rectAt(1, 1, 4, 4);
  const auto trim = [&](FourCharacterCode type) {
    return TrimCompressedImage(TestDescription(type, 8, 8), data, 1, nullptr, data + 1, 2, nullptr,
                               &part, nullptr);
  };
  // The raw codec has no trimming of its own, and its refusal reaches the client unchanged.
  EXPECT_EQ(trim(rawCodecType), static_cast<ErrorCode>(badSelectorResult));
  const Asked asked(codec, CodecTrimImage.selector);
  ASSERT_EQ(trim(testCodecType), noError);
  // The first argument is left out of the comparison. The zeros stand where the client passed
  // null.
  EXPECT_EQ(std::vector(asked.arguments.begin() + 1, asked.arguments.end()),
            (std::vector<Word>{toWord(+data), 1, 0, toWord(data + 1), 2, 0, toWord(&part), 0}));
}

TEST(CodecQuestions, OneVendorsFirstCodecsAreNotLeftToEnlargeMuch) {
  TestCodec codec(1, "MPAK"_4cc), slower(2, "MPAK"_4cc);
  codec.info.vendor = "rops"_4cc;
  codec.capabilities.capabilityFlags = codecCan::scale;
  codec.draws = false;
  const plain::World world(32, rectAt(0, 0, 24, 24));
  const TestImage image(8, 8);
  Playing playing(TestDescription("MPAK"_4cc, 8, 8));
  // Twice the size, 8 to 16, is left to the codec, whose band then reaches to 16. At three times
  // the size the codec gets a band of 8, the image's own width, although it says that it can
  // scale.
  for (const int size : {16, 24}) {
    playing.place(image.bounds(), rectAt(0, 0, size, size));
    ASSERT_EQ(playing.show(image), noError);
    EXPECT_EQ(codec.lastBand.destinationRect.right, size == 16 ? 16 : 8);
  }
}

TEST(SequenceRecords, MayLieInACallersMemory) {
  SequenceRecordStorage storage;
  const auto sequence = reinterpret_cast<ImageSequence>(&storage);
  ASSERT_EQ(InitSequenceRecord(&storage), noError);
  EXPECT_EQ(SequenceSetFrameNumber(sequence, 3), noError);
  // The range runs from the record's first byte to just past its last. Afterwards the storage is
  // no longer accepted as a sequence, though the memory itself still exists.
  ReleaseManagerMemoryRange(toWord(&storage), toWord(&storage + 1));
  EXPECT_EQ(SequenceSetFrameNumber(sequence, 3), parameterError);
}

struct Dialog {
  // Shared by all instances, so it keeps the order of events across both images and outlives the
  // dialogs.
  static inline std::string log;
  ~Dialog() { log += " gone"; }
  std::int32_t show() { return log += " shown", noError; }
  // Asks to cancel at every update, so an image whose dialog is being updated stops at once.
  std::int32_t update(FixedPoint, std::uint8_t* cancelled) { return *cancelled = 1, noError; }
  std::int32_t hide() { return log += " hidden", noError; }
};

TEST(DefaultProgress, ShowsForSlowImagesCanStopThemAndIsClosedOnce) {
  const StandIn<Dialog, Answers<StdProgressOpenDialog, &Dialog::show>,
                Answers<StdProgressUpdate, &Dialog::update>,
                Answers<StdProgressCloseDialog, &Dialog::hide>>
      dialog(progressComponentType, "test"_4cc);
  SetDefaultComponentEntry(dialog, defaultForAnyManufacturer | defaultForAnySubtype);
  const platform::StoppedClock stopped;
  TestCodec codec;
  const TestImage image(8, 8);
  const plain::World world(32);
  const auto* const ofMediaHandlers = fromWord<const ProgressProcRecord*>(-2);
  for (const int milliseconds : {100, 3000}) {
    codec.duringBand = [&](CodecDecompressParams& params) {
      // With the clock stopped, this is all the time that the image takes: 100 ms in the first
      // round and 3000 in the second. The procedure's answer becomes the band's result, which is
      // how a cancel gets back to the caller.
      platform::putClockForward(milliseconds);
      codec.bandResult =
          params.progressProc.procedure(progressUpdate, 1, params.progressProc.refcon);
    };
    EXPECT_EQ(DrawImageWithMatrixAndMatte(
                  image.pixels.data(), TestDescription(testCodecType, 8, 8), mapOf(world), nullptr,
                  nullptr, sourceCopy, nullptr, nullptr, nullptr, 0, 0, 0, nullptr,
                  milliseconds == 100 ? ofMediaHandlers : defaultProgress()),
              milliseconds == 100 ? noError : codecCancelledError);
  }
  // The quick image ends its dialog without showing it, hence the first " gone". The slow one has
  // it shown, hidden and released, once each.
  EXPECT_EQ(Dialog::log, " gone shown hidden gone");
}

TEST(DefaultProgress, IsTheStandardDialogWhoseButtonStopsTheImage) {
  DesktopUser user;
  const platform::StoppedClock stopped;
  TestCodec codec;
  const TestImage image(8, 8);
  const plain::World world(32);
  codec.duringBand = [&](CodecDecompressParams& params) {
    const auto update = [&] {
      platform::putClockForward(3000);
      return params.progressProc.procedure(progressUpdate, 1, params.progressProc.refcon);
    };
    // Three seconds have passed by this first update, which brings the dialog up but doesn't stop
    // anything yet.
    EXPECT_EQ(update(), noError);
    ASSERT_NE(frontDialog(), nullptr);
    user.clickAt(dialogItem(1)).during([&] {
      // The click is handled during these updates. The loop ends at the first error, or after 100
      // turns if the button has no effect.
      for (int turn = 0; turn < 100 && codec.bandResult == noError; ++turn)
        codec.bandResult = update();
    });
  };
  EXPECT_EQ(DrawImageWithMatrixAndMatte(image.pixels.data(), TestDescription(testCodecType, 8, 8),
                                        mapOf(world), nullptr, nullptr, sourceCopy, nullptr,
                                        nullptr, nullptr, 0, 0, 0, nullptr, defaultProgress()),
            codecCancelledError);
  // The dialog is gone, and the world is the current port again, as it was before the image was
  // drawn.
  EXPECT_EQ(GetFrontWindow(), nullptr);
  EXPECT_EQ(GetCurrentPort(nullptr), world.port());
}

}  // namespace
