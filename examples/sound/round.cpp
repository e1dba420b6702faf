// A round for three voices. A plucked string is calculated once and installed on three channels,
// which play it at every pitch, each from its own place between the loudspeakers.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/loudspeaker.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <numbers>
#include <optional>
#include <vector>

using namespace lumenfold;

constexpr int rate = 22050, concertPitch = 69;
// A note of two eighths lasts 880 half milliseconds, or 0.44 seconds. The longest wait below, 16 *
// 440 * 2 = 14080, still fits the 16 bits of a command's first number.
constexpr std::int16_t eighth = 440;  // in half milliseconds

struct Note {
  int pitch, eighths;
};
constexpr Note melody[] = {{65, 2}, {67, 2}, {69, 2}, {65, 2}, {65, 2}, {67, 2}, {69, 2}, {65, 2},
                           {69, 2}, {70, 2}, {72, 4}, {69, 2}, {70, 2}, {72, 4}, {72, 1}, {74, 1},
                           {72, 1}, {70, 1}, {69, 2}, {65, 2}, {72, 1}, {74, 1}, {72, 1}, {70, 1},
                           {69, 2}, {65, 2}, {65, 2}, {60, 2}, {65, 4}, {65, 2}, {60, 2}, {65, 4}};

static void check(ErrorCode error, const char* what) {
  if (error == noError) return;
  std::fprintf(stderr, "%s: error %d\n", what, error);
  std::exit(1);
}

/// 440 Hz and its overtones, which die away the sooner the higher they are.
static std::vector<std::int16_t> pluckedString() {
  // One second of sound. The five parts add up to at most 1 + 1/2 + 1/3 + 1/4 + 1/5 = 2.28, so
  // 8000 * sum stays below 18300 and fits 16 bits. By the end the slowest part has shrunk by e^-9,
  // to about one step, so the sound stops without a click.
  std::vector<std::int16_t> samples(rate);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const double time = static_cast<double>(i) / rate;
    double sum = 0;
    for (int n = 1; n <= 5; ++n)
      sum += std::sin(2 * std::numbers::pi * 440 * n * time) * std::exp(-(5 + 4 * n) * time) / n;
    samples[i] = static_cast<std::int16_t>(8000 * sum);
  }
  return samples;
}

int main() {
  check(LibraryInitialize(0), "starting");
  // With nobody to listen, the round need not take its time.
  std::optional<platform::StoppedClock> inNoTime;
  if (std::getenv("LUMENFOLD_DESKTOP")) inNoTime.emplace();
  const platform::SoundListener listener;

  const std::vector<std::int16_t> samples = pluckedString();
  // The header holds the address of the samples, and the install command that of the header. Both
  // objects therefore have to outlive the channels, which are disposed of before main ends.
  AddressedSoundHeader string = {{}, samples.data()};
  string.header.samplePointer = samplesAtAddress;
  string.header.encoding = extendedSoundEncoding;
  string.header.channelCount = 1;
  string.header.extendedSampleSize = 16;
  string.header.sampleRate = sampleRateOf(rate);
  string.header.frameCount = static_cast<std::uint32_t>(samples.size());
  // The samples were calculated at 440 Hz, which is note 69, so the other pitches are reckoned
  // from there.
  string.header.baseNote = concertPitch;

  struct {
    Word volumes;  // right << 16 | left
    int transposed;
    SoundChannel* channel = nullptr;
  } voices[] = {{0x0040'0100, 0}, {0x0100'0040, 12}, {0x00C0'00C0, -12}};

  std::int16_t entered = 0;
  for (auto& voice : voices) {
    check(NewSoundChannel(&voice.channel, sampledSynthesizer, 0, nullptr), "opening a channel");
    const auto queue = [&voice](ChannelCommand command) {
      check(QueueChannelCommand(voice.channel, &command, false), "queueing");
    };
    queue({installSoundCommand, 0, toWord(&string)});
    queue({setVolumeCommand, 0, voice.volumes});
    // The counts run 3, 2, 1: the voices still to be queued, this one included, under the common
    // number 1. The countdown precedes the waits and notes, so that these are timed from a common
    // start.
    queue({countdownCommand, static_cast<std::int16_t>(std::ssize(voices) - entered), 1});
    // Each voice enters 16 eighths after the one before, the length of the first eight notes: 7040
    // half milliseconds for the second voice, 14080 for the third.
    if (entered > 0) queue({waitCommand, static_cast<std::int16_t>(16 * eighth * entered)});
    for (const Note note : melody)
      queue({timedNoteCommand, static_cast<std::int16_t>(note.eighths * eighth),
             note.pitch + voice.transposed});
    ++entered;
  }
  for (const auto& voice : voices) check(DisposeSoundChannel(voice.channel, false), "waiting");

  check(listener.save("round.wav") ? noError : inputOutputError, "saving round.wav");
  std::printf("Saved round.wav: %zu seconds\n", listener.heard().size() / rate);
  LibraryTerminate();
}
