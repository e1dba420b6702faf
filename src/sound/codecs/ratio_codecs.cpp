// 3:1 and 6:1 compression of 8-bit samples. A byte holds three codes of 3, 2 and 3 bits, each a
// step from a prediction; an adaptive index chooses the size of the steps.
//
//   3:1  one sample for each code, the first in the lowest bits
//   6:1  two samples for each code, filtered down to one; the first in the highest bits

#include <lumenfold/sound_converter.h>

#include <array>
#include <cmath>

#include "frame/operations.h"

namespace lumenfold {
namespace {

constexpr int rowCount = 128, loudest = 32767;

/// The reciprocals of the rows' step sizes.
constexpr std::array<std::int16_t, rowCount> quantizers = {
    16384, 15684, 15014, 14373, 13759, 13171, 12608, 12070, 11554, 11060, 10588, 10135, 9702,
    9288,  8891,  8511,  8148,  7800,  7466,  7147,  6842,  6550,  6270,  6002,  5746,  5500,
    5265,  5040,  4825,  4619,  4421,  4233,  4052,  3879,  3713,  3554,  3403,  3257,  3118,
    2985,  2857,  2735,  2618,  2507,  2399,  2297,  2199,  2105,  2015,  1929,  1847,  1768,
    1692,  1620,  1551,  1484,  1421,  1360,  1302,  1247,  1193,  1142,  1094,  1047,  1002,
    959,   918,   879,   842,   806,   771,   738,   707,   677,   648,   620,   594,   568,
    544,   521,   498,   477,   457,   437,   419,   401,   384,   367,   352,   337,   322,
    308,   295,   283,   271,   259,   248,   237,   227,   218,   208,   199,   191,   183,
    175,   167,   160,   154,   147,   141,   135,   129,   123,   118,   113,   108,   104,
    99,    95,    91,    87,    83,    80,    76,    73,    70,    67,    64};

/// The steps upwards in a row: four of the 3-bit codes, then two of the 2-bit codes.
using StepRow = std::array<int, 6>;

/// Seven rows are known exactly. The others follow the curve through them, which grows 256-fold.
const std::array<StepRow, rowCount> steps = [] {
  // The fractions matter because the cast below cuts them off: row 16 comes to 75.7 and so to the
  // known 75, while starting from a whole 37 would give 74.
  constexpr double firstRow[] = {37.654, 116.123, 206.57, 330.7, 64.904, 216.47};
  std::array<StepRow, rowCount> rows;
  for (int row = 0; row < rowCount; ++row)
    for (std::size_t i = 0; i < rows[row].size(); ++i)
      rows[row][i] = std::min(static_cast<int>(firstRow[i] * std::pow(256, row / 127.0)), loudest);
  // These must come after the loop, which writes every row and would replace them.
  rows[0] = {37, 116, 206, 330, 64, 216};
  rows[1] = {39, 121, 216, 346, 67, 226};
  rows[16] = {75, 233, 414, 663, 130, 434};
  rows[32] = {152, 469, 835, 1337, 262, 876};
  rows[64] = {615, 1898, 3375, 5405, 1061, 3539};
  rows[96] = {2490, 7679, 13652, 21861, 4292, 14315};
  rows[127] = {9639, 29727, 32767, 32767, 16615, 32767};
  return rows;
}();
// One change for each column of StepRow, in sixteenths of a row. The smallest step of either code
// size makes later steps smaller, the others larger: 222 is nearly 14 rows.
constexpr StepRow indexChanges = {-13, 8, 76, 222, -18, 140};

/// The lower half of the codes steps up, the upper half down, mirrored.
struct Field {
  int bits, shift;
  int codes() const { return 1 << bits; }
  int of(int byte) const { return byte >> shift & (codes() - 1); }
};

struct Ratio {
  // In the order of the samples, not of the bits, because each code changes the prediction for the
  // next.
  std::array<Field, 3> fields;
  std::array<int, 3> limitsOf3Bits;  // the quantized sizes at which the next code begins
  int limitOf2Bits;
};
constexpr Ratio threeToOne = {{{{3, 0}, {2, 3}, {3, 5}}}, {20, 41, 68}, 36};
constexpr Ratio sixToOne = {{{{3, 5}, {2, 3}, {3, 0}}}, {22, 44, 73}, 38};

int symmetricLimit(std::int64_t value) {
  return static_cast<int>(std::clamp<std::int64_t>(value, -loudest, loudest));
}
/// The compressors let -32768 itself pass.
int compressorLimit(std::int64_t value) {
  return value == -loudest - 1 ? -loudest - 1 : symmetricLimit(value);
}

std::uint8_t sampleOf(int level) {
  // The shift leaves -128 to 127, and flipping the top bit makes that offset binary: 0 becomes
  // 0x80, -32767 becomes 0 and 32767 becomes 0xFF.
  return static_cast<std::uint8_t>(symmetricLimit(level) >> 8 ^ 0x80);
}

/// What compressor and expander both keep.
template <int Limit(std::int64_t)>
struct Predictor {
  // Both directions fill these by position, so their order matters. Only 6:1 changes gain and
  // previousLevel.
  int stepIndex, prediction, gain, previousLevel;

  // The clamp is needed in normal use: repeated changes of 222 drive the index up to 7104, where
  // its decay cancels them, and 7104 >> 4 is 444.
  int row() const { return std::clamp(stepIndex >> 4, 0, rowCount - 1); }

  // Divides by the step size through its reciprocal, then compares with the limits; a size equal
  // to a limit gets the higher code. In row 0 at 3:1, 200 scales to 50, between 41 and 68, so code
  // 2; -200 scales to -50, size 49, and gets the mirrored code 5.
  int quantize(int difference, const Ratio& ratio, Field field) const {
    const int scaled = quantizers[row()] * difference >> 16, size = scaled < 0 ? ~scaled : scaled;
    int code = size >= ratio.limitOf2Bits;
    if (field.bits == 3) {
      const auto& limits = ratio.limitsOf3Bits;
      code =
          static_cast<int>(std::upper_bound(limits.begin(), limits.end(), size) - limits.begin());
    }
    return scaled < 0 ? field.codes() - 1 - code : code;
  }

  // Turns a code back into a step and adapts the index. In row 0, code 2 gives 206 and code 5
  // gives ~206, or -207.
  int takeStep(int code, Field field) {
    const bool down = code >= field.codes() / 2;
    const int column = (down ? field.codes() - 1 - code : code) + (field.bits == 2 ? 4 : 0);
    const int step = steps[row()][column];
    // The step must be looked up before this, since row() depends on the index. An index of 320
    // with a change of 222 becomes 320 - 10 + 222 = 532.
    stepIndex = std::max(0, stepIndex - (stepIndex >> 5) + indexChanges[column]);
    return down ? ~step : step;
  }

  /// The prediction is the level, decayed.
  int follow3to1(int code, Field field) {
    const int level = Limit(std::int64_t{prediction} + takeStep(code, field));
    prediction = level - (level >> 3);
    return level;
  }

  /// Its gain grows while the steps keep the level's sign.
  int follow6to1(int code, Field field) {
    const int step = takeStep(code, field), level = Limit(std::int64_t{prediction} + step);
    // Bit 15 is the sign of both numbers. previousLevel must still be that of the code before,
    // hence its update afterwards.
    gain = Limit(std::int64_t{gain} + ((step ^ previousLevel) & 0x8000 ? -314 : 506));
    previousLevel = level;
    // The gain is a fraction of 32768, so 16384 halves the level. Both factors are limited to 16
    // bits, which keeps the product within an int.
    prediction = gain * level >> 15;
    return level;
  }
};

template <typename State>
void keep(const State& state, State* before, State* after) {
  // If after is given, before stays as it was. With neither, the state is dropped.
  if (State* kept = after ? after : before) *kept = state;
}

// ---- Compressing -------------------------------------------------------------------------------

/// A low-pass filter: one value for two samples.
int decimate(RatioCompressionState& state, int first, int second) {
  // Copies, because later lines need the old values once filter has begun to change. A steady
  // input settles at 256 times its distance from 128, the scale of the prediction: samples of 228
  // give 25600, with a and b at 800 and c at 6400.
  const int a = state.filter[0], b = state.filter[1], c = state.filter[2];
  const int sum = (first - 128) * 16 - b + a, half = sum >> 1;
  const int middle = (c >> 1) + b + 2 * a + half;
  state.filter[0] = ((second - 128) * 16 - a + half) >> 1;
  state.filter[1] = half;
  state.filter[2] = a + (sum & ~1) + state.filter[0] + (middle >> 1);
  state.filter[3] = middle;
  return c + 2 * middle + state.filter[2];
}

template <int SamplesInByte>
void compress(const void* samples, void* packets, std::uint32_t sampleCount,
              RatioCompressionState* before, RatioCompressionState* after,
              std::uint32_t channelCount, std::uint32_t channel) {
  constexpr RatioCompressionState fresh = {0, 0, 0, 0, -1, {-1022, -1022, -8177, -8177}, 1};
  constexpr const Ratio& ratio = SamplesInByte == 3 ? threeToOne : sixToOne;
  RatioCompressionState state = before && before->initialised ? *before : fresh;
  Predictor<compressorLimit> predictor = {state.stepIndex, state.prediction, state.gain,
                                          state.previousLevel};
  std::size_t taken = 0;
  const auto nextSample = [&]() -> int {
    // Channels count from 1 and are interleaved: channel 2 of 2 reads samples 1, 3, 5.
    return static_cast<const std::uint8_t*>(samples)[channelCount * taken++ + channel - 1];
  };
  const auto nextCode = [&](Field field) {
    // Read in a statement of its own, since the order in which a call's arguments are evaluated
    // isn't fixed and this sample must come first.
    const int first = nextSample();
    // 32640 is 127.5 * 256, so bytes 0 to 255 lie evenly around zero, from -32640 to 32640.
    const int difference =
        SamplesInByte == 3
            ? compressorLimit((first << 8) - 32640 - predictor.prediction)
            : symmetricLimit(decimate(state, first, nextSample()) - predictor.prediction);
    const int code = predictor.quantize(difference, ratio, field);
    // The compressor predicts from the levels its own codes produce, not from the true samples, so
    // an error in one level enters the next difference.
    SamplesInByte == 3 ? predictor.follow3to1(code, field) : predictor.follow6to1(code, field);
    return code;
  };
  // Fewer than six samples give nothing, and a rest that doesn't fill a byte is left out: 20
  // samples make 6 bytes at 3:1 and 3 at 6:1.
  const std::uint32_t byteCount = sampleCount < 6 ? 0 : sampleCount / SamplesInByte;
  for (std::uint8_t& byte : std::span(static_cast<std::uint8_t*>(packets), byteCount)) {
    int codes = 0;
    for (const Field field : ratio.fields) codes |= nextCode(field) << field.shift;
    byte = static_cast<std::uint8_t>(codes);
  }
  state.stepIndex = static_cast<std::int16_t>(predictor.stepIndex);
  state.prediction = static_cast<std::int16_t>(predictor.prediction);
  state.gain = predictor.gain;
  state.previousLevel = predictor.previousLevel;
  keep(state, before, after);
}

// ---- Expanding ---------------------------------------------------------------------------------

/// Two samples around the middle one of the last three levels.
std::uint8_t* interpolate(RatioExpansionState& state, int level, std::uint8_t* out) {
  const int oldest = state.levels[0] = state.levels[1], middle = state.levels[1] = state.levels[2];
  // The weights are 3/8, 1/2, 1/8 and then the reverse: levels 0, 800 and 1600 give 600 and 1000
  // before narrowing. The output thus lags one level behind.
  state.levels[2] = level;
  *out++ = sampleOf((3 * oldest >> 3) + (middle >> 1) + (level >> 3));
  *out++ = sampleOf((oldest >> 3) + (middle >> 1) + (3 * level >> 3));
  return out;
}

template <int SamplesInByte>
void expand(const void* packets, void* samples, std::uint32_t packetCount,
            RatioExpansionState* before, RatioExpansionState* after, std::uint32_t channelCount,
            std::uint32_t channel) {
  constexpr std::size_t packetBytes = 6 / SamplesInByte;
  RatioExpansionState state = before ? *before : RatioExpansionState{};
  Predictor<symmetricLimit> predictor = {state.stepIndex, state.prediction, state.gain,
                                         state.previousLevel};
  auto* out = static_cast<std::uint8_t*>(samples);
  for (std::size_t i = 0; i < packetCount * packetBytes; ++i) {
    // Packets of the channels are interleaved, the samples written are not. At 3:1, byte 3 of
    // channel 2 of 2 is in packet 1 * 2 + 1 = 3, at offset 7.
    const std::size_t packet = i / packetBytes * channelCount + channel - 1;
    const int byte =
        static_cast<const std::uint8_t*>(packets)[packet * packetBytes + i % packetBytes];
    if constexpr (SamplesInByte == 3) {
      for (const Field field : threeToOne.fields)
        *out++ = sampleOf(predictor.follow3to1(field.of(byte), field));
    } else {
      for (const Field field : sixToOne.fields)
        out = interpolate(state, predictor.follow6to1(field.of(byte), field), out);
    }
  }
  state.stepIndex = predictor.stepIndex;
  state.prediction = predictor.prediction;
  state.gain = predictor.gain;
  state.previousLevel = predictor.previousLevel;
  keep(state, before, after);
}

constexpr Implementation operations[] = {
    implements<Compress3to1, compress<3>>(),
    implements<Expand3to1, expand<3>>(),
    implements<Compress6to1, compress<6>>(),
    implements<Expand6to1, expand<6>>(),
};
const OperationList ratioOperations{operations};

}  // namespace
}  // namespace lumenfold
