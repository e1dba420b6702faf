/*
 * Encodes a frame as one to three strips. A budget from the quality or the data rate is shared out
 * among them; each strip is analyzed, its V4 and V1 codebooks are trained, and it is written
 * before the next begins. held_ follows the codebooks that the decoder will have, so frames must
 * be encoded in the order in which they are decoded. An inter frame whose activity jumps is
 * encoded again as a key frame, over the same bytes.
 */
#include "codecs/cinepak/encoder.h"

#include <algorithm>
#include <limits>

namespace lumenfold::cinepak {
namespace {

constexpr int pixelsOfStrip = 38400, usualKeyFrameRate = 24, newSceneMeasure = 200;
constexpr double leastV4Gain = 0.005, leastV1Gain = 0.0005;

std::int64_t pixelsOf(const FrameTask& task) { return std::int64_t{task.width} * task.height; }

/// From V1 blocks with one codebook to V4 blocks with three, nearly.
std::int64_t budgetByQuality(const FrameTask& task) {
  // At 320 x 240 and quality 512, least is 6336 and range 17136, which gives 6336 + 7616 = 13952
  // bytes, or 9766 for an inter frame.
  const std::int64_t pixels = pixelsOf(task), least = pixels / 16 + 1536;
  const std::int64_t range = pixels / 4 + pixels / 64 + 3072 - least;
  const std::int64_t budget = least + range * std::max(task.quality, 0) / 1152;
  return task.inter ? budget * 70 / 100 : budget;
}

/// Key frames borrow from the frames between them; every frame pays back a fifth of the debt.
std::int64_t budgetByRate(const FrameTask& task, const DataRate& rate) {
  const std::int64_t wholeKilobytes = rate.bytesPerSecond & ~1023;
  const std::int64_t perFrame = wholeKilobytes * rate.frameDuration / 1000;
  const int percent = task.inter ? 90 : rate.keyFrameRate == 1 ? 100 : 250;
  const std::int64_t budget =
      rate.firstFrame ? std::max(3 * perFrame, pixelsOf(task) / 4) : perFrame * percent / 100;
  const std::int64_t overrun = rate.bytesPerSecond - wholeKilobytes + rate.overrun;
  // A later key frame at 100000 bytes per second and 100 ms has perFrame 9932 and a budget of
  // 24830. The 672 bytes beyond whole kilobytes count as overrun, and 24830 - 25502 / 5 leaves
  // 19730. Savings cannot lift the result above the budget.
  return std::max<std::int64_t>(std::min(budget - (overrun + budget) / 5, budget), 1024);
}

int budgetOf(const FrameTask& task) {
  const std::int64_t budget = task.rate ? budgetByRate(task, *task.rate) : budgetByQuality(task);
  return static_cast<int>(std::min<std::int64_t>(budget, std::numeric_limits<int>::max()));
}

/// The last strip takes the rows that remain, and has some.
struct StripCut {
  int count, height;

  explicit StripCut(const FrameTask& task) {
    const std::int64_t byArea = (pixelsOf(task) + pixelsOfStrip / 2) / pixelsOfStrip;
    // 320 x 240 pixels make two strips of 120 rows. Rounding up to whole blocks can leave the last
    // strip nothing: 8 rows in 3 strips give a height of 4, and 2 * 4 already covers them, so 2
    // strips are tried.
    for (count = static_cast<int>(std::clamp<std::int64_t>(byArea, 1, mostStrips));; --count) {
      height = inWholeBlocks(task.height / count);
      if ((count - 1) * height < task.height) return;
    }
  }
};

/// Tells the progress of one strip, for as long as it lives. From the second strip on it passes 1:
/// that is kept, as clients' progress procedures hear it.
class StripReporter {
 public:
  StripReporter(const StripProgress& progress, int strip, int stripCount)
      : progress_(progress), ofSteps_(4 * mostRefinements * stripCount + 10), strip_(strip) {
    if (progress_.report) progress_.report(StripProgress::Event::opens, 0, ofSteps_);
  }
  ~StripReporter() {
    if (progress_.report) progress_.report(StripProgress::Event::closes, 0, ofSteps_);
  }
  // The destructor reports the closing, so a copy would report it twice.
  StripReporter(const StripReporter&) = delete;

  /// False from the step on that is answered with a stop.
  bool reach(int step) {
    if (progress_.report && stopped == 0)
      stopped =
          progress_.report(StripProgress::Event::advances, step + strip_ * ofSteps_, ofSteps_);
    return stopped == 0;
  }
  // The function holds this reporter and must not outlive it.
  std::function<bool(int)> roundsFrom(int step) {
    return [this, step](int round) { return reach(step + 2 * round); };
  }

  int stopped = 0;

 private:
  const StripProgress& progress_;
  int ofSteps_, strip_;
};

// The steps of a strip's progress.
constexpr int analyzedStep = 10, v4SeededStep = 15, v4TrainedStep = 2 * mostRefinements + 10,
              v1SeededStep = 2 * mostRefinements + 15, v1RoundsStep = 20 * mostRefinements;

TrainedCodebook trainWhole(HeldCodebook& held, const Training& training, StripReporter& reporter,
                           int seededStep) {
  Clustering clustering = initialCodebook(training.vectors, training.target);
  // After a stop the unrefined codebook still replaces the held one; encode() then restores the
  // old state.
  if (!training.vectors.empty() && reporter.reach(seededStep)) refine(clustering, training);
  return held.replace(std::move(clustering));
}

/// False when progress has stopped it.
bool trainAndWrite(const StripTask& strip, const StripAnalysis& analysis, HeldCodebooks& held,
                   StripReporter& reporter, FrameWriter& writer) {
  const Training v4Training{analysis.v4Vectors, analysis.v4Target, leastV4Gain,
                            reporter.roundsFrom(analyzedStep)};
  const Training v1Training{analysis.v1Vectors, analysis.v1Target, leastV1Gain,
                            reporter.roundsFrom(v1RoundsStep)};
  if (!strip.updates && !reporter.reach(analyzedStep)) return false;
  const TrainedCodebook v4 = strip.updates
                                 ? held.v4.update(v4Training)
                                 : trainWhole(held.v4, v4Training, reporter, v4SeededStep);
  if (strip.updates) reporter.reach(v4TrainedStep);
  if (reporter.stopped != 0) return false;
  const TrainedCodebook v1 = strip.updates
                                 ? held.v1.update(v1Training)
                                 : trainWhole(held.v1, v1Training, reporter, v1SeededStep);
  if (reporter.stopped != 0) return false;
  writer.writeStrip(strip, analysis.blocks, v4, v1);
  return true;
}

}  // namespace

std::int64_t largestFrameSize(int width, int height) {
  constexpr int headersAndCodebooks = 9396;
  // A block counts four index bytes and two flag bits, as a V4 block of an inter frame takes: 320
  // x 240 gives 19200 + 1200 + 9396 = 29796.
  const std::int64_t blocks = std::int64_t{inWholeBlocks(width)} * inWholeBlocks(height) >> 4;
  return 4 * blocks + (blocks >> 2) + headersAndCodebooks;
}

EncodedFrame Encoder::encode(FrameTask task, std::uint8_t* frame) {
  const Encoder before = *this;  // a frame that is stopped never reaches the decoder
  if (!task.inter) task.previous = {};
  CodedFrame coded = encodeStrips(task, frame);
  if (coded.inter && showsNewScene(task, coded.activity)) {
    // The codebooks changed by the first run do no harm: a key frame replaces those of its first
    // strip whole and derives the others from them.
    task.inter = false;
    task.previous = {};
    coded = encodeStrips(task, frame);
  }
  if (!coded.inter) framesSinceKey_ = 0;
  // Must follow the reset above: a stopped result has inter false, so framesSinceKey_ is cleared
  // even for an inter frame.
  if (coded.stopped != 0) *this = before;
  return coded;
}

Encoder::CodedFrame Encoder::encodeStrips(const FrameTask& task, std::uint8_t* frame) {
  const StripCut cut(task);
  const bool startsFromLastQuality = task.rate && !task.rate->firstFrame && !task.inter;
  // With a data rate, a key frame after the first starts from the quality lately reached; other
  // frames start from the best.
  Qualities qualities{startsFromLastQuality ? spatialQuality_ : bestQuality, bestQuality};
  FrameWriter writer(frame, task.palette);
  CodedFrame coded{{.inter = task.inter}};
  int similarities = 0, spatialQualities = 0;
  for (int index = 0; index < cut.count; ++index) {
    const int top = index * cut.height;
    // Only the first strip of a key frame has whole codebooks. With 244 rows in two strips, the
    // first takes 124 and the last 120.
    const StripTask strip{.source = task.source,
                          .previous = task.previous,
                          .top = top,
                          .width = task.width,
                          .height = index + 1 < cut.count ? cut.height : task.height - top,
                          .budget = budgetOf(task) / cut.count,
                          .entryBytes = task.chroma ? 6 : 4,
                          .updates = task.inter || index > 0};
    // The decoder makes the same copy under updatesStripAbove, the flag that finish() gets for key
    // frames. Without it, the updates would build on other entries than the decoder's.
    if (!task.inter && index > 0) held_[index] = held_[index - 1];

    StripReporter reporter(task.progress, index, cut.count);
    const StripAnalysis analysis = analyzeStrip(strip, qualities);
    if (!trainAndWrite(strip, analysis, held_[index], reporter, writer))
      return {{.stopped = reporter.stopped}};
    similarities += analysis.similarity;
    spatialQualities += qualities.spatial;
    coded.activity += analysis.activity;
  }

  const auto meanOf = [&](int sum) { return (sum + cut.count / 2) / cut.count; };
  const int reached = meanOf(spatialQualities);
  spatialQuality_ = task.inter ? (spatialQuality_ + reached) / 2 : reached;
  coded.similarity = std::max(meanOf(similarities), 1);
  coded.size = writer.finish(task.inter ? updatesFrameBefore : updatesStripAbove, task.width,
                             task.height, cut.count);
  return coded;
}

/// A sudden rise of the activity counts the more, the longer ago the last key frame is.
bool Encoder::showsNewScene(const FrameTask& task, std::int64_t activitySum) {
  const int keyRate =
      task.rate && task.rate->keyFrameRate != 0 ? task.rate->keyFrameRate : usualKeyFrameRate;
  const std::int64_t activity = activitySum / pixelsOf(task);
  // The first inter frame has nothing to compare with and counts as no rise.
  const std::int64_t rise = activity - lastActivity_.value_or(activity);
  lastActivity_ = activity;
  const int half = keyRate >> 1;
  // At the usual rate of 24, a new scene takes a rise of 401 right after a key frame, 201 when 12
  // inter frames lie between and 101 when 36 do.
  return (half + rise * (half + framesSinceKey_++)) / keyRate > newSceneMeasure;
}

}  // namespace lumenfold::cinepak
