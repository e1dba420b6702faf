// Notes: tones from a wave of 256 bytes, and sampled sounds that loop until they are released.

#include "frame/math/fixed_math.h"
#include "sound/chain/formats.h"
#include "sound/channels/channel.h"

namespace lumenfold {
namespace {

using Channel = ChannelPlaybackState;
using Playing = Channel::Playing;

constexpr int concertPitchNote = 69;
// The step counts wave bytes per output sample in 16.16: 0x50FBA is about 5.06, so the 256 bytes
// of a wave pass in about 50.6 samples.
constexpr FixedPoint concertPitchStep = 0x50FBA;  // 440 waves in a second
constexpr std::int16_t usualTimbre = 80;

/// 2^(k/12) for k from -11 to 11.
constexpr auto semitoneRatios = [] {
  constexpr double semitone = 1.0594630943592952646;
  std::array<Fraction, 23> ratios = {};
  // Starts at half because the loop multiplies before it stores: index 0 gets 2^(-11/12), index 11
  // gets 1, index 22 gets 2^(11/12).
  double ratio = 0.5;
  for (Fraction& each : ratios)
    each = static_cast<Fraction>((ratio *= semitone) * fractionOne + 0.5);
  return ratios;
}();

// Quotient and remainder both round toward zero and so share a sign: -13 gives -1 octave and -1
// semitone, about 0.944 * 0.5 = 0.472. The clamp keeps the shift within 10 octaves.
FixedPoint ratioOf(int semitones) {
  semitones = std::clamp(semitones, -127, 127);
  const int octaves = semitones / 12;
  return multiplyFractions(semitoneRatios[semitones % 12 + 11],
                           octaves < 0 ? fixedOne >> -octaves : fixedOne << octaves);
}

// ---- Tones -------------------------------------------------------------------------------------

constexpr std::array<std::uint8_t, 128> quarterSine = {
    128, 130, 131, 133, 134, 136, 137, 139, 141, 142, 144, 145, 147, 148, 150, 151, 153, 154, 156,
    157, 159, 161, 162, 164, 165, 166, 168, 169, 171, 172, 174, 175, 177, 178, 180, 181, 182, 184,
    185, 187, 188, 189, 191, 192, 193, 195, 196, 197, 199, 200, 201, 202, 204, 205, 206, 207, 209,
    210, 211, 212, 213, 214, 216, 217, 218, 219, 220, 221, 222, 223, 224, 225, 226, 227, 228, 229,
    230, 231, 232, 233, 233, 234, 235, 236, 237, 237, 238, 239, 240, 240, 241, 242, 242, 243, 244,
    244, 245, 245, 246, 247, 247, 248, 248, 249, 249, 249, 250, 250, 251, 251, 251, 252, 252, 252,
    252, 253, 253, 253, 253, 253, 254, 254, 254, 254, 254, 254, 255, 255};

/// Waves have a quarter of the full height, so that several add up.
std::uint8_t quartered(int sample) { return static_cast<std::uint8_t>(0x60 + sample / 4); }

/// The higher the timbre, the sooner the wave is at its top: from round to square.
void shapeWave(Channel::Tone& tone) {
  constexpr int last = quarterSine.size() - 1, half = 128;
  // Noted here so that generateTone doesn't shape the same wave again for its next block.
  tone.timbre = tone.wantedTimbre;
  const int step = std::max(255 - quarterSine[last - (tone.timbre & 0xFF) / 2], 8);
  for (int i = 0; i <= half / 2; ++i)
    tone.wave[i] = tone.wave[half - i] = quartered(quarterSine[std::min(i * step, last)]);
  // The second half is the first one upside down. It also overwrites wave[128], which the
  // mirroring above has set for i = 0.
  for (int i = 0; i < half; ++i) tone.wave[half + i] = static_cast<std::uint8_t>(~tone.wave[i]);
}

bool generateTone(SourceBufferRequest** request) {
  Channel& state = senderOf(request);
  if (state.playing != Playing::note) return false;
  Channel::Tone& tone = state.tone;
  if (tone.wantedTimbre != tone.timbre) shapeWave(tone);
  for (std::uint8_t& sample : tone.samples) {
    // The upper half of the 16.16 phase picks the byte, and the mask wraps it at 256. The phase is
    // kept between blocks, so the wave goes on without a jump.
    sample = tone.wave[tone.phase >> 16 & 0xFF];
    tone.phase += tone.step;
  }
  (*request)->description.frameCount = static_cast<std::int32_t>(tone.samples.size());
  return true;
}

void requestTone(Channel& state) {
  state.renewRequest({0, offsetBinarySound, 1, 8, toneSampleRate, 0, state.tone.samples.data()},
                     generateTone, nullptr);
  // Undoes the channel's multiplier that renewRequest has put in: the pitch of a tone lies in
  // tone.step alone.
  state.request.rateMultiplier = fixedOne;
}

// ---- Sampled notes -----------------------------------------------------------------------------

bool loopSample(SourceBufferRequest** request) {
  Channel& state = senderOf(request);
  const SampledSound& sound = state.sound;
  const bool held = state.playing == Playing::note;
  if (sound.loopEnd == 0 || (!held && state.playing != Playing::releasedNote)) {
    state.playing = Playing::nothing;
    return false;
  }
  // In this state the next call finds the note neither held nor released, and ends it.
  if (!held) state.playing = Playing::noteTail;
  const std::int32_t first = held ? sound.loopStart : sound.loopEnd;
  SoundBufferDescription& part = (*request)->description = sound.description;
  if (held) part.frameCount = sound.loopEnd;
  consume(part, first, packedBytes(sound.packing, first));
  if (part.frameCount == 0) state.playing = Playing::nothing;  // nobody asks again
  return part.frameCount > 0;
}

void requestSampledNote(Channel& state, int note) {
  const SampledSound& sound = state.sound;
  state.renewRequest(sound.description, loopSample, nullptr);
  state.request.rateMultiplier = state.multiplierFor(note - sound.baseNote);
  // The first pass runs from the start of the sound to the end of the loop; loopSample supplies
  // the rest. Without a loop the whole sound plays once.
  if (sound.loopEnd > 0) state.request.description.frameCount = sound.loopEnd;
}

}  // namespace

std::uint32_t Channel::multiplierFor(int semitones) const {
  return multiplyFixed(ratioOf(semitones), static_cast<FixedPoint>(rateMultiplier));
}

void Channel::startTones() {
  quality = 0;
  tone.step = tone.phase = 0;
  // Both are equal, so generateTone won't shape a wave over a table until another timbre is
  // wanted.
  tone.timbre = tone.wantedTimbre = usualTimbre;
  if (synthesizer == noteSynthesizer) shapeWave(tone);
  requestTone(*this);
}

ErrorCode Channel::playNote(int note, std::optional<std::int16_t> duration) {
  if (synthesizer == sampledSynthesizer && !sound.description.buffer) return noError;
  if (note == 0) return quiet();
  if (synthesizer == 0) return badSoundChannelError;
  if (synthesizer == sampledSynthesizer) {
    // Checked before anything changes, so a refusal leaves the present sound and its timer alone.
    if (const ErrorCode error = checkInstalledSound()) return error;
    requestSampledNote(*this, note);
  } else {
    tone.step = multiplyFixed(concertPitchStep, ratioOf(note - concertPitchNote));
    requestTone(*this);
  }
  // Otherwise the duration of the previous note would cut this one short.
  cancelTimer();
  busy = false;
  if (duration) startTimer(*duration);
  // Must precede sendRequest: the refill routines go by it, and a failed send cancels the timer
  // only for a note.
  playing = Playing::note;
  return sendRequest();
}

ErrorCode Channel::setWaveTable(const std::uint8_t* period, std::int16_t length) {
  if (length <= 0) return parameterError;
  for (std::size_t i = 0; i < tone.wave.size(); ++i) {
    // Stays within an int for the greatest length: 255 * 32767 * 256 is below 2^31. With a length
    // of 2, i = 64 gives 0.5, halfway between the two bytes.
    const int place = static_cast<int>(i) * length * 256;  // 16.16
    // The remainder joins the last byte to the first, as the period repeats.
    const int from = period[place >> 16], to = period[((place >> 16) + 1) % length];
    tone.wave[i] = quartered(from + ((to - from) * ((place & 0xFFFF) >> 1) >> 15));
  }
  return noError;
}

}  // namespace lumenfold
