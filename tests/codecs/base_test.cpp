// The base decompressor, under a format of the test's own that notes what it is asked.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "codecs/timed_frames.h"
#include "support/band_requests.h"

using namespace lumenfold;

namespace {

/// A frame says what is to happen to it.
struct Frame {
  // The struct's own bytes serve as the coded frame, and start and decode return the answers as
  // they stand.
  char name;
  std::uint8_t dropClass = neverDropBand;
  std::int16_t startAnswer = 0, decodeAnswer = 0, milliseconds = 0;
};

// The log and the flag are static because tests use them without holding an instance, and the log
// must still be there after the instance has closed.
struct Format {
  static inline std::string log;
  static inline bool asynchronous;
  static inline Format* last;

  // Lets the base decompressor go while this object is still whole, since closing it can finish
  // bands that wait and so call back into the format.
  ~Format() { delegate = OwnedInstance(); }
  // Names self as the target of the base instance, so that what the base asks of its format
  // arrives at the table registered below.
  std::int32_t open(InstanceReference self) {
    last = this;
    delegate = OwnedInstance(OpenFirstMatchingInstance(decompressorType, baseDecompressorSubtype));
    return TargetRequest(delegate, self);
  }
  std::int32_t info(CodecInfoRecord* out) {
    *out = {.formatFlags = 0x60};
    return noError;
  }
  std::int32_t needs(BandCapabilityRecord* needs) {
    needs->bandStateSize = sizeof(Frame);
    needs->asynchronousAllowed = asynchronous;
    return noError;
  }
  std::int32_t examine(CodecDecompressParams* request) {
    request->capabilities->wantedPixelSize = 32;
    return noError;
  }
  // The copy comes first because frameOf reads the band's storage, not the data. The later calls
  // for this band read the same copy.
  std::int32_t start(CodecDecompressParams*, BandDecodeRecord* band, std::int32_t) {
    std::memcpy(band->bandStorage, band->dataPointer, sizeof(Frame));
    band->dropClass = frameOf(band).dropClass;
    return frameOf(band).startAnswer;
  }
  // The letter is logged and drawn even when the answer is an error. At 32 bits, byte rowBytes + 1
  // is the red of the pixel at (0, 1), so 'c' shows there as rgbOf('c', 0, 0). Moving the clock
  // stands for time spent on decoding.
  std::int32_t decode(BandDecodeRecord* band) {
    log += frameOf(band).name;
    band->destinationAddress[band->rowBytes + 1] = frameOf(band).name;
    if (frameOf(band).milliseconds != 0) platform::putClockForward(frameOf(band).milliseconds);
    return frameOf(band).decodeAnswer;
  }
  std::int32_t finish(BandDecodeRecord*, std::int32_t result, std::int32_t) {
    return note(result == 0 ? "." : "(" + std::to_string(result) + ")");
  }
  std::int32_t dropped(BandDecodeRecord* band) { return note({'-', frameOf(band).name}); }
  std::int32_t opening() { return note("["); }
  std::int32_t closing() { return note("]"); }

  static const Frame& frameOf(const BandDecodeRecord* band) {
    return *static_cast<const Frame*>(band->bandStorage);
  }
  static std::int32_t note(const std::string& text) {
    log += text;
    return noError;
  }

  OwnedInstance delegate;
};

struct BaseDecompressor : testing::Test {
  static void SetUpTestSuite() {
    using Table = ComponentSelectorTable<
        Format, 0x10000, Answers<CodecGetInfo, &Format::info>,
        Answers<ReportBandNeeds, &Format::needs>, Answers<ExamineBandRequest, &Format::examine>,
        Answers<StartBand, &Format::start>, Answers<DecodeBand, &Format::decode>,
        Answers<FinishBand, &Format::finish>, Answers<BandIsDropped, &Format::dropped>,
        Answers<BandQueueOpening, &Format::opening>, Answers<BandQueueClosing, &Format::closing>>;
    const ComponentDescription kind{decompressorType, "test"_4cc};
    RegisterComponentEntry(&kind, Table::answer, registerGlobally, nullptr, nullptr, nullptr);
  }
  BaseDecompressor() { open(true); }

  // The flag is set before the player is made, so that its codec finds it when asked for its
  // needs. emplace destroys the old player first, and clearing the log last removes what its
  // closing wrote.
  void open(bool asynchronous) {
    Format::asynchronous = asynchronous;
    player.emplace(description, 32);
    Format::log.clear();
  }
  static std::span<const std::uint8_t> bytesOf(const Frame& frame) {
    return {reinterpret_cast<const std::uint8_t*>(&frame), sizeof frame};
  }
  ErrorCode schedule(const Frame& frame, int milliseconds) {
    return timed.schedule(*player, bytesOf(frame), milliseconds);
  }
  static std::string takeLog() { return std::exchange(Format::log, {}); }

  const PlainDescription description{"test"_4cc, 4, 4, 32};
  TimedFrames timed;
  std::optional<FilmPlayer> player;
};

TEST_F(BaseDecompressor, AnswersWhatTheFormatHasFoundAndGoesOn) {
  EXPECT_EQ(player->show(bytesOf({.name = 'a', .startAnswer = -50})), parameterError);
  EXPECT_EQ(player->show(bytesOf({.name = 'b', .decodeAnswer = -8969})), badCodecDataError);
  EXPECT_EQ(player->show(bytesOf({'c'})), noError);
  // Frame a has no letter here: its start failed, so decode was not called, yet finish still got
  // the error.
  EXPECT_EQ(takeLog(), "(-50)b(-8969)c.");
  EXPECT_EQ(player->world.image().at(0, 1), rgbOf('c', 0, 0));

  schedule({.name = 'd', .decodeAnswer = -8969}, 10);
  schedule({'e'}, 20);
  platform::letTimePass(30);
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{0, badCodecDataError, 0x13}, {1, 0, 0x13}}));
}

TEST_F(BaseDecompressor, OpensAQueueAtOnceAndClosesItFromTheClientsTasks) {
  schedule({'a'}, 10);
  schedule({'b'}, 20);
  EXPECT_EQ(takeLog(), "[");
  platform::letTimePass(30);
  EXPECT_EQ(takeLog(), "a.b.");
  MovieClientRunDeferred(MovieClientGetCurrent(), deferredForClient);
  EXPECT_EQ(takeLog(), "]");

  // A second queue opens for c. It is not due yet when the player goes, so it is finished with -1
  // before the queue closes.
  schedule({'c'}, 99);
  player.reset();
  EXPECT_EQ(takeLog(), "[(-1)]");
}

TEST_F(BaseDecompressor, DropsTheOldestAndWithdrawsTheNewestOnRequest) {
  // Due at 10, 20 and 30. Dropping the oldest takes a and withdrawing the newest takes c, which
  // leaves b for 20, after the log is read at 15.
  for (const char name : {'a', 'b', 'c'}) schedule({name}, 10 * (name - 'a' + 1));
  CodecDropQueuedFrame(Format::last->delegate, dropOldestFrame);
  CodecDropQueuedFrame(Format::last->delegate, withdrawNewestFrame);
  platform::letTimePass(15);
  EXPECT_EQ(takeLog(), "[(-1)(-1)");
  platform::letTimePass(30);
  // The dropped frame reports no error and 0x43, the withdrawn one -1 and 3, although finish got
  // -1 for both.
  EXPECT_EQ(timed.takeReports(), (std::vector<Report>{{0, 0, 0x43}, {2, -1, 3}, {1, 0, 0x13}}));
}

TEST_F(BaseDecompressor, DropsLateBandsByTheirClass) {
  const struct {
    // One digit per frame, its dropClass. With frames 10 apart that take 50, classes 0 and 2 stay
    // throughout, and in "11031" the 3 goes while the 1s stay.
    const char* classes;
    int interval;
    std::int16_t decodeTime;
    const char* expected;
  } cases[] = {
      {"11111", 40, 20, "[a.b.c.d.e."},    // in time
      {"11111", 40, 39, "[a.-b.c.d.e."},   // too near the limit
      {"11111", 100, 99, "[a.b.-c.d.e."},  // as long as a quarter second is in hand
      {"11111", 0, 5, "[a.-b.c.-d.e."},    // no interval to measure a load by
      {"00000", 10, 50, "[a.b.c.d.e."},   {"22222", 10, 50, "[a.b.c.d.e."},
      {"11031", 10, 50, "[a.b.c.-d.e."},
  };
  int start = 0;
  // The clock and the frame numbers run on from case to case, so due times count from start and
  // report.frame % 5 finds the letter: frame 12 is c in the third case, and "-c" in its string
  // calls for 0x43.
  for (const auto& each : cases) {
    open(true);
    for (int i = 0; i < 5; ++i)
      schedule({.name = char('a' + i),
                .dropClass = std::uint8_t(each.classes[i] - '0'),
                .milliseconds = each.decodeTime},
               start + 10 + i * each.interval);
    platform::letTimePass(2000);
    EXPECT_EQ(takeLog(), each.expected) << each.classes << " " << each.decodeTime;
    for (const Report& report : timed.takeReports()) {
      const bool dropped =
          std::strstr(each.expected, std::string{'-', char('a' + report.frame % 5)}.c_str());
      EXPECT_EQ(report.flags, dropped ? 0x43 : 0x13);
    }
    start = timed.now();
  }
}

TEST_F(BaseDecompressor, RefusesBandsAfterMissingTheScreenUntilTheyResume) {
  const OwnedInstance codec(OpenFirstMatchingInstance(decompressorType, "test"_4cc));
  const DescribedImage image("test"_4cc, 32, 4, 4, std::vector<std::uint8_t>(sizeof(Frame)));
  BandRequestFor request(image, player->world.port);  // without a sequence there is no screen
  request.callFlags = frameFlag::stopAfterAbort;
  EXPECT_EQ(request.sendTo(codec), noError);
  // The refused request leaves no second "(-1)" in the log, so the format was not asked about it.
  EXPECT_EQ(request.sendTo(codec), codecAbortedError);
  EXPECT_EQ(takeLog(), "(-1)");
  request.callFlags = frameFlag::resumeAfterAbort;
  EXPECT_EQ(request.sendTo(codec), noError);
  EXPECT_EQ(takeLog(), "(-1)");
}

TEST_F(BaseDecompressor, DrawsAtOnceForAClientThatWatchesOrAFormatThatCannotWait) {
  const ProgressProcRecord progress{[](std::int16_t, FixedPoint, Word) { return noError; }};
  SequenceSetProgressProc(player->sequence, &progress);
  EXPECT_EQ(schedule({'a'}, 500), noError);
  // No "[" appears and no time has passed, so the frame due at 500 was drawn during the call,
  // without a queue.
  EXPECT_EQ(takeLog(), "a.");

  open(false);
  EXPECT_EQ(schedule({'b'}, 500), cannotScheduleError);
  EXPECT_EQ(player->show(bytesOf({'c'})), noError);
  EXPECT_EQ(takeLog(), "c.");
}

}  // namespace
