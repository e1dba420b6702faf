// A codec that draws and reports its frames on a thread of its own.

#include <lumenfold/threads.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "images.h"
#include "platform/system/system.h"
#include "support/test_windows.h"

namespace {

/// Draws the bands that it is given, one by one.
class DrawingThread {
 public:
  explicit DrawingThread(bool registered)
      : thread_([this, registered] {
          if (registered) RegisterInterruptThread(platform::GetCurrentThreadId(), nullptr);
          while (std::optional<CodecDecompressParams> band = next()) draw(*band);
        }) {}
  ~DrawingThread() {
    // The empty entry goes behind the bands already given, so the thread draws and reports those
    // before it leaves its loop and can be joined.
    give(std::nullopt);
    thread_.join();
  }

  void give(const std::optional<CodecDecompressParams>& band) {
    const std::lock_guard lock(mutex_);
    bands_.push_back(band);
    changed_.notify_one();
  }

 private:
  // Blocks until there is an entry. An empty one is returned like the others and ends the thread's
  // loop.
  std::optional<CodecDecompressParams> next() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !bands_.empty(); });
    const std::optional<CodecDecompressParams> first = bands_.front();
    bands_.pop_front();
    return first;
  }

  // Draws one band and reports it, whatever came of the access. For a screen band the pixel map
  // returned by the access replaces the band's own, as the window may have moved since the band
  // was made. A notice of such a move still allows drawing; other errors skip it.
  void draw(CodecDecompressParams& band) {
    const bool onScreen = band.conditionFlags & codecCondition::codecAccessesScreen;
    PixelMap destination{};
    const ErrorCode access = BeginCodecScreenAccess(band.sequence, &destination, onScreen);
    if (onScreen) band.destinationPixMap = destination;
    if (access == noError || access == windowMovedNotice) TestCodec::draw(band);
    constexpr std::uint16_t done = completionFlag::finished | completionFlag::endScreenAccess;
    // A copy, as the report may be the last use that the manager has for the band.
    const CodecCompletionProc report = band.completionProc;
    // Flips before it is tested: of three frames, the first and third call the procedure directly
    // and the second goes through the manager.
    if (callsItself_ = !callsItself_; callsItself_)
      report.procedure(noError, done, report.refcon);
    else
      SignalCodecCompletion(band.sequence, noError, done, &report);
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::optional<CodecDecompressParams>> bands_;
  bool callsItself_ = false;  // the band's procedure, at every other one
  std::thread thread_;        // the last: it uses the others
};

/// Where the frames go: into a world of the codec's own format or another one, or a window.
struct Place {
  int depth;
  bool inWindow = false;
};

TEST(ACodecsOwnThread, DrawsAndReportsWhileItsCallerWaits) {
  const TestImage image = noiseImage(16, 12);
  const auto draw = [&](bool registered, Place place, bool closedAtOnce) {
    TestCodec codec;
    const plain::World world(place.depth, image.bounds());
    // Drawn at once by the same codec, this gives the image to compare with. The world is then
    // erased, so a match later can come only from the thread's drawing.
    Playing(image).show(image);
    const TestImage wanted = imageOf(world);
    EraseRectangle(&world.pixels().bounds);
    std::optional<TestWindow> window;
    if (place.inWindow) SetCurrentPort(window.emplace(Rectangle{40, 40, 100, 200}));

    std::atomic<int> reports = 0;
    const CodecCompletionProc completion{[](ErrorCode, std::uint16_t, Word count) {
                                           auto& told = *fromWord<std::atomic<int>*>(count);
                                           ++told;
                                           told.notify_one();
                                         },
                                         toWord(&reports)};
    // Declared after the codec, the world and the counter, so it is joined before they are
    // destroyed.
    DrawingThread thread(registered);
    codec.draws = false;
    codec.capabilities.capabilityFlags = codecCan::workAsynchronously;
    codec.duringBand = [&](const CodecDecompressParams& band) { thread.give(band); };
    {
      // Its scope ends before the count is checked. When closed at once, the sequence goes while
      // bands may still be with the thread, and all three reports must nevertheless have come by
      // then.
      const Playing playing(image);
      for (int frame = 0; frame < 3; ++frame)
        EXPECT_EQ(playing.show(image, 0, &completion), noError);
      // Sleeps until the count differs from the value last read, and is woken by the completion
      // procedure's notify_one.
      for (int told = reports; !closedAtOnce && told < 3; told = reports) reports.wait(told);
    }
    EXPECT_EQ(reports, 3);
    EXPECT_TRUE(place.inWindow || imageOf(world) == wanted);
  };
  for (const bool registered : {false, true})
    for (const Place place : {Place{32}, Place{16}, Place{32, true}})
      for (const bool closedAtOnce : {false, true}) {
        SCOPED_TRACE(testing::Message()
                     << "registered " << registered << ", depth " << place.depth << ", window "
                     << place.inWindow << ", closed at once " << closedAtOnce);
        draw(registered, place, closedAtOnce);
      }
}

}  // namespace
