// Random sequences on several channels at once, beside a plain model of what is to be heard. Each
// program plays once for every channel, with the others mute: they must not disturb it. Half of the
// channels get all their commands at first, the others from their callbacks.

#include <lumenfold/time_bases.h>

#include <deque>
#include <memory>

#include "sound/playing.h"
#include "support/plain_sound.h"
#include "support/seeds.h"

namespace lumenfold {
namespace {

using platform::StereoFrame;

constexpr int outputRate = 22050;
// Three frames are 0.14 ms; compare looks this far to either side and leaves as many frames
// unchecked at both ends of a passage.
constexpr std::ptrdiff_t mostOff = 3;  // frames

struct Passage {
  double start;  // in frames; before it a late sound has begun in silence
  SoundFrames frames;
  // Frames at the front that were due before the channel was free; they aren't compared.
  std::ptrdiff_t leftOut = 0;
};

// Flips the top bit and repeats the byte: 0x80 is silence, 0xFF becomes 0x7F7F.
std::int16_t widened(int byte) { return static_cast<std::int16_t>((byte ^ 0x80) * 0x101); }

/// Linear, one frame late. A sound that follows another at once goes on from its last frame.
class PlainRateConverter {
 public:
  // Also clears the overhang, so that has to be read before.
  void stop() { *this = {}; }
  // The place counts in 1/65536 of an input frame. With step 0x8000 two frames a, b give a, a, a
  // and the middle of a and b: the value runs from the frame before to the one at the place. The
  // input must not be empty, as its last frame is kept.
  SoundFrames convert(const SoundFrames& in, std::uint64_t step) {
    SoundFrames out;
    for (; place_ >> 16 < in.size(); place_ += step) {
      const StereoFrame to = in[place_ >> 16], before = place_ >> 16 ? in[(place_ >> 16) - 1]
                                                        : follows_   ? last_
                                                                     : to;
      // A step of whole frames needs nothing in between, so the frames come as they are and not
      // one late.
      const StereoFrame from = step % 65536 ? before : to;
      const auto between = [&](int a, int b) {
        // A difference of 65535 times a fraction of 65535 wouldn't fit 32 bits.
        return static_cast<std::int16_t>(a + ((b - a) * std::int64_t(place_ & 0xFFFF) >> 16));
      };
      out.push_back({between(from.left, to.left), between(from.right, to.right)});
    }
    // What reaches past the end is carried into a sound that follows at once. Divided by the step
    // it is less than one output frame.
    place_ -= in.size() << 16;
    overhang_ = static_cast<double>(place_) / static_cast<double>(step);
    follows_ = true;
    last_ = in.back();
    return out;
  }
  /// By how much of a frame the sound was longer than it lasts.
  double overhang() const { return overhang_; }

 private:
  std::uint64_t place_ = 0;
  double overhang_ = 0;
  bool follows_ = false;
  StereoFrame last_ = {};
};

/// What one channel is to do, and when that is to be heard.
class Sequence {
 public:
  explicit Sequence(unsigned seed) : random_(seed) {}
  virtual ~Sequence() = default;
  virtual std::int16_t synthesizer() const { return sampledSynthesizer; }
  virtual void add() = 0;
  /// On the client's thread: the others can't build a chain.
  virtual void prepare(TestChannel&) {}

  void addWait() {
    const int halfMilliseconds = pick(1, 700);
    commands.push_back({waitCommand, static_cast<std::int16_t>(halfMilliseconds)});
    // The last sound was rounded up to whole frames; its overhang is taken back, so the wait
    // counts from its exact end. A wait of 200 is 100 ms, or 2205 frames.
    now_ += halfMilliseconds * outputRate / 2000. - converter_.overhang();
    converter_.stop();
  }
  void addSome(int count) {
    while (count-- > 0) pick(0, 2) == 0 ? addWait() : add();
  }

  // They hold addresses into the containers of the subclasses, so a sequence must outlive the
  // channels that play it.
  std::vector<ChannelCommand> commands;
  std::vector<Passage> passages;

 protected:
  int pick(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }

  void append(SoundFrames frames) {
    passages.push_back({now_, std::move(frames)});
    now_ += static_cast<double>(passages.back().frames.size());
  }

  std::mt19937 random_;
  double now_ = 0;
  PlainRateConverter converter_;
};

/// Sounds of one format, as a queue needs them, at any rate.
class Sounds : public Sequence {
 public:
  explicit Sounds(unsigned seed) : Sequence(seed), kind_(pick(0, 3)) {}
  Sounds(unsigned seed, int kind) : Sequence(seed), kind_(kind) {}
  // The kinds 0 to 3 are mono and stereo words, mu-law and IMA. Bytes are left out of the random
  // choice and have to be asked for.
  static constexpr int bytes = 4;

  void add() override {
    const auto [frames, step] = makeSound();
    commands.push_back(play(headers_.back()));
    append(convert(frames, step));
    // Neither is to be heard nor takes time: the model adds no passage, and the converter goes on
    // as if the next sound followed directly.
    if (pick(0, 2) == 0) commands.push_back(play(pick(0, 1) ? skipped_ : empty_));
  }

  void prepare(TestChannel& channel) override {
    channel.now(installSoundCommand, 0, &headers_.front());
  }

 protected:
  struct Made {
    SoundFrames frames;
    std::uint64_t step;
  };
  Made makeSound() {
    static constexpr std::uint16_t rates[] = {8000, 11025, 16000, 22050, 32000, 44100, 48000};
    const std::uint16_t rate = rates[pick(0, 6)];
    const std::size_t packets = pick(20, 150), frames = 64 * packets;
    const bool stereo = kind_ == 1;
    SoundSamples samples = soundNoise(frames * (stereo ? 2 : 1), random_());
    SoundBytes& data = data_.emplace_back();
    AddressedSoundHeader sound = soundHeaderFor(samples, stereo ? 2 : 1, sampleRateOf(rate));
    if (kind_ < 2) {
      data = reinterpreted<std::uint8_t>(samples);
    } else if (kind_ == bytes) {
      for (std::int16_t& sample : samples) {
        data.push_back(static_cast<std::uint8_t>(sample >> 8 ^ 0x80));
        sample = data.back();
      }
      sound.header.extendedSampleSize = 8;
    } else {
      data.resize(kind_ == 2 ? frames : 34 * packets);
      sound.header.encoding = compressedSoundEncoding;
      sound.header.compressionId = compressionByFormat;
      sound.header.compressedSampleSize = 16;
      sound.header.format = kind_ == 2 ? muLawSound : imaSound;
      if (kind_ == 2) {
        // The samples become what a decoder makes of them, so the coding's loss is part of what is
        // expected.
        std::transform(samples.begin(), samples.end(), data.begin(), plain::toMuLaw);
        std::transform(data.begin(), data.end(), samples.begin(), plain::fromMuLaw);
      } else {
        plain::encodeIma(samples, data.data());
        plain::decodeIma(data, samples.data());
        sound.header.frameCount = static_cast<std::uint32_t>(packets);
      }
    }
    // Until here the header points to the local samples. It is set after the data has its final
    // size, for growing may move it.
    sound.samples = data.data();
    headers_.push_back(sound);
    SoundFrames made;
    for (std::size_t i = 0; i < frames; ++i)
      made.push_back(stereo ? StereoFrame{samples[2 * i], samples[2 * i + 1]}
                            : StereoFrame{samples[i], samples[i]});
    return {made, plain::rateStep(rate, outputRate)};
  }

  SoundFrames convert(const SoundFrames& frames, std::uint64_t step) {
    SoundFrames converted = converter_.convert(frames, step);
    // Widening comes last: halfway between 0x80 and 0x81 lies 0x80, heard as 0, where widened
    // values would give 128.
    if (kind_ == bytes)
      for (StereoFrame& frame : converted) frame = {widened(frame.left), widened(frame.right)};
    return converted;
  }

  const int kind_;
  // Both are loud, so compare would notice them. They stand before skipped_ and empty_, which take
  // their addresses when they are built.
  const SoundSamples words_ = SoundSamples(1000, 20000);
  const SoundBytes bytes_ = SoundBytes(1000, 0xFF);
  const AddressedSoundHeader skipped_ =  // its chain can't be built then
      kind_ == bytes ? soundHeaderFor(words_, 1) : soundHeaderFor(bytes_, 1);
  const AddressedSoundHeader empty_ = [this] {
    AddressedSoundHeader sound =
        kind_ == bytes ? soundHeaderFor(bytes_, 1) : soundHeaderFor(words_, 1);
    sound.header.frameCount = 0;
    return sound;
  }();
  // A deque leaves its elements in place as it grows at the end; commands and headers point to
  // them.
  std::deque<SoundBytes> data_;
  std::deque<AddressedSoundHeader> headers_;
};

/// Each at its time by the clock, or as soon as the sound before it is over.
class ScheduledSounds final : public Sounds {
 public:
  using Sounds::Sounds;

  void add() override {
    const auto [frames, step] = makeSound();
    sounds_.push_back({headers_.back(), scheduledAtTime});
    // A negative draw can make a sound late: with now_ at 22050 and -50, it is due at 950 ms or
    // frame 20947.5, and its first 1102 frames are left out.
    milliseconds_.push_back(std::max(0, int(now_ * 1000 / outputRate) + pick(-50, 400)));
    commands.push_back({playScheduledCommand, 0, toWord(&sounds_.back())});
    converter_.stop();
    SoundFrames all = convert(frames, step);
    const double due = milliseconds_.back() * outputRate / 1000.;
    const double late = std::max(now_ - due, 0.);
    now_ = due + static_cast<double>(all.size());
    passages.push_back({due, std::move(all), std::lrint(late)});
  }
  void prepare(TestChannel& channel) override {
    Sounds::prepare(channel);
    ScaledTime now = {};
    InstanceReference clock = 0;
    channel.now(getClockCommand, 0, &clock);
    ClockGetTime(clock, &now);
    // The clock must count millionths of a second, for milliseconds times 1000 are added to its
    // value.
    for (std::size_t i = 0; i < sounds_.size(); ++i)
      sounds_[i].startTime = {now.value + milliseconds_[i] * 1000, now.scale, nullptr};
  }

 private:
  std::deque<ScheduledSound> sounds_;
  std::vector<int> milliseconds_;
};

/// Their waves are level, so that notes can be told apart.
class Notes final : public Sequence {
 public:
  using Sequence::Sequence;
  std::int16_t synthesizer() const override { return waveTableSynthesizer; }

  void add() override {
    const int halfMilliseconds = pick(1, 600);
    const auto duration = static_cast<std::int16_t>(halfMilliseconds);
    // Cut to whole frames, while now_ keeps the fraction, so the error doesn't add up over many
    // notes.
    const auto frames = static_cast<std::size_t>(halfMilliseconds * outputRate / 2000.);
    if (pick(0, 3) == 0) {
      commands.push_back({restCommand, duration});
    } else {
      const auto level = static_cast<std::uint8_t>(4 * pick(1, 31));
      const SoundBytes& wave = waves_.emplace_back(4, level);
      commands.push_back({setWaveTableCommand, 4, toWord(wave.data())});
      commands.push_back({timedNoteCommand, duration, pick(30, 90)});
      // A note is heard at a quarter of its wave's distance from 0x80: level 64 gives 0x60 + 16 =
      // 0x70. As levels are multiples of 4, each has its own value.
      const std::int16_t heard = widened(0x60 + level / 4);
      passages.push_back({now_, SoundFrames(frames, {heard, heard})});
    }
    now_ += halfMilliseconds * outputRate / 2000.;
  }

 private:
  std::deque<SoundBytes> waves_;
};

class Sequences : public testing::TestWithParam<FourCharacterCode> {
 protected:
  using Program = std::vector<std::unique_ptr<Sequence>>;

  static Program makeProgram(unsigned seed) {
    Program program;
    program.push_back(std::make_unique<Sounds>(seed));
    program.push_back(std::make_unique<ScheduledSounds>(seed + 1));
    program.push_back(std::make_unique<Sounds>(seed + 2));
    if (seed % 2)
      program.push_back(std::make_unique<Notes>(seed + 3));
    else  // a second one in 8 bits would be heard through the limiter
      program.push_back(std::make_unique<Sounds>(seed + 3, Sounds::bytes));
    // The order decides which sequences land on odd places and so are fed from callbacks.
    std::shuffle(program.begin(), program.end(), std::mt19937(seed));
    for (const auto& sequence : program) sequence->addSome(12);
    return program;
  }

  static void give(TestChannel& channel, const std::vector<ChannelCommand>& commands,
                   bool throughCallbacks) {
    // From callbacks it queues one command and two by turns (next is 0, 1, 3, 4, 6), and puts the
    // callback behind them while some are left. The commands are held by reference and must
    // outlive the channel.
    channel.atCallback = [&, throughCallbacks,
                          next = std::size_t{0}](const ChannelCommand& callback) mutable {
      for (std::size_t more = throughCallbacks ? 1 + next % 3 : commands.size();
           more > 0 && next < commands.size(); --more)
        EXPECT_EQ(QueueChannelCommand(channel, &commands[next++], true), noError);
      if (next < commands.size()) QueueChannelCommand(channel, &callback, true);
    };
    channel.queue(callbackCommand);
  }

  /// The channel with that index, or all.
  static SoundFrames hear(const Program& program, std::size_t index) {
    const platform::StoppedClock stopped;
    std::deque<TestChannel> channels;
    for (const auto& sequence : program) channels.emplace_back(sequence->synthesizer());
    for (TestChannel& channel : channels) channel.now(switchClockCommand, 1);
    platform::letTimePass(1000);
    // Starts just before the commands are given, so frame 0 of what is heard is place 0 of the
    // passages.
    const platform::SoundListener listener;
    for (std::size_t i = 0; i < channels.size(); ++i) {
      program[i]->prepare(channels[i]);
      if (index < channels.size() && index != i) channels[i].now(setVolumeCommand, 0, 0);
      give(channels[i], program[i]->commands, i % 2);
    }
    // Outlasts 12 scheduled sounds of at most 9600 frames at 8000 a second, each up to 400 ms
    // after the one before: 12 * 1.6 = 19.2 s.
    platform::letTimePass(20'000);
    return listener.heard();
  }

  static void compare(SoundFrames heard, const std::vector<Passage>& passages) {
    heard.resize(21 * outputRate);
    std::vector<bool> mayPlay(heard.size());
    for (const auto& [start, frames, leftOut] : passages) {
      const auto from = std::lrint(start), end = std::ssize(frames) - mostOff;
      const auto isAt = [&](std::ptrdiff_t place) {
        for (std::ptrdiff_t i = leftOut + mostOff; i < end; ++i)
          if (place + i < 0 || heard.at(place + i) != frames[i]) return false;
        return true;
      };
      std::ptrdiff_t off = -mostOff;
      while (off <= mostOff && !isAt(from + off)) ++off;
      EXPECT_LE(off, mostOff) << "the passage at " << from << " of " << frames.size();
      for (std::ptrdiff_t i = leftOut - mostOff; i < end + 2 * mostOff; ++i)
        if (from + i >= 0) mayPlay.at(from + i) = true;
    }
    // Outside the passages silence is required; here a skipped sound or a muted channel that is
    // heard would show.
    for (std::size_t i = 0; i < heard.size(); ++i)
      ASSERT_TRUE(mayPlay[i] || heard[i] == StereoFrame{}) << i;
  }
};
INSTANTIATE_TEST_SUITE_P(, Sequences,
                         testing::Values(waveOutDeviceSubtype, directSoundDeviceSubtype));

TEST_P(Sequences, AreHeardInTimeWhateverElsePlays) {
  SetSoundOutputDevice(soundDevice(GetParam()));
  withEachSeed(3, [](int seed) {
    const Program program = makeProgram(seed);
    for (std::size_t i = 0; i < program.size(); ++i) {
      SCOPED_TRACE(i);
      compare(hear(program, i), program[i]->passages);
    }
    // For all of them together there is no model, so two hearings are compared with each other.
    EXPECT_EQ(hear(program, program.size()), hear(program, program.size()));
  });
}

}  // namespace
}  // namespace lumenfold
