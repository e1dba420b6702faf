// The waveOut device: a row of buffers, each filled anew when the system hands it back.

#include "platform/audio/wave_out.h"

#include <lumenfold/sound_output.h>
#include <lumenfold/startup.h>

#include "sound/output/output_device.h"

namespace lumenfold {
namespace {

using namespace platform;

// Plays sound through the waveOut calls with a fixed row of buffers used in rotation. The device
// asks which formats play, sizes a block and opens a stream, which then takes blocks while a
// buffer is free. The system's callback only counts a buffer as played and wakes the feeding
// thread; the clock is told later, when the stream next looks at its queue under the sound lock.
// The counts of written, played and reported buffers tie the two sides together.
constexpr SettingsPreference waveOutPreference = {waveOutDeviceSubtype, "WaveOut Prefs", 30, 9};

/// The stream that was opened last, while it is open.
constinit std::atomic<HWAVEOUT> audibleStream{nullptr};

void silenceAtCrash() {
  // Taking the handle out leaves null behind, so a second call does nothing.
  if (const HWAVEOUT stream = audibleStream.exchange(nullptr)) {
    waveOutPause(stream);
    waveOutReset(stream);
  }
}

// Scales one channel to waveOut's 16 bits: 0x80 becomes 0x8000. Full volume and above is held at
// 0xFFFF, so that it can't spill into the other channel's half.
std::uint32_t waveVolume(std::uint32_t volume) {
  return volume >= fullSoundVolume ? 0xFFFF : volume << 8;
}

class WaveOutStream final : public OutputStream {
 public:
  WaveOutStream(OutputDevice& device, std::uint32_t bufferBytes)
      : device_(device),
        headers_(device.prepared().bufferCount),
        samples_(headers_.size() * bufferBytes) {
    const WAVEFORMATEX format = device.prepared().format.wave();
    // Any answer but 0 is a failure. It leaves stream_ null, which isOpen() reports and the
    // destructor heeds.
    if (waveOutOpen(&stream_, WAVE_MAPPER, &format, bufferPlayed, this, CALLBACK_FUNCTION)) return;
    for (std::size_t i = 0; i < headers_.size(); ++i) {
      headers_[i] = {&samples_[i * bufferBytes], bufferBytes, i};
      waveOutPrepareHeader(stream_, &headers_[i]);
    }
    audibleStream = stream_;
    AddCrashCleanupProc(silenceAtCrash);
  }

  ~WaveOutStream() override {
    if (!stream_) return;
    RemoveCrashCleanupProc(silenceAtCrash);
    HWAVEOUT own = stream_;
    audibleStream.compare_exchange_strong(own, nullptr);
    // The reset comes first because the system still owns queued buffers, and neither unpreparing
    // nor closing works on those. It hands them back through bufferPlayed, so the members must
    // still be alive here.
    waveOutReset(stream_);
    for (WAVEHDR& header : headers_) waveOutUnprepareHeader(stream_, &header);
    waveOutClose(stream_);
  }

  bool isOpen() const { return stream_ != nullptr; }

  bool hasRoom() override { return queuedBuffers() < headers_.size(); }

  /// An idle stream waits until the row is full, or it would run dry again at once.
  void write(std::span<const std::uint8_t> samples) override {
    if (queuedBuffers() == 0 && !std::exchange(paused_, true)) waveOutPause(stream_);
    // With four buffers, the sixth write (written_ is 5) takes header 1. The caller must have seen
    // hasRoom(), and the samples must fit bufferBytes: the copy checks neither.
    WAVEHDR& header = headers_[written_ % headers_.size()];
    std::copy(samples.begin(), samples.end(), header.lpData);
    header.dwBufferLength = static_cast<std::uint32_t>(samples.size());
    // A refused buffer never comes back as played, so counting it would keep the queue from ever
    // becoming empty.
    if (waveOutWrite(stream_, &header) == MMSYSERR_NOERROR) ++written_;
  }

  bool start() override {
    return std::exchange(paused_, false) && waveOutRestart(stream_) == MMSYSERR_NOERROR;
  }

  bool playOut() override { return queuedBuffers() == 0; }
  std::uint32_t millisecondsToWait() override { return WakeEvent::untilSignalled; }

  void setVolume(std::uint32_t volume) override {
    // The halves change places, since waveOut wants left in the low word: 0x00800040 becomes
    // 0x40008000.
    waveOutSetVolume(stream_, waveVolume(volume & 0xFFFF) << 16 | waveVolume(volume >> 16));
  }

 private:
  /// On the system's thread.
  static void bufferPlayed(HWAVEOUT, std::uint32_t message, void* instance, WAVEHDR*) {
    if (message != WOM_DONE) return;
    auto& self = *static_cast<WaveOutStream*>(instance);
    // Nothing more is done here, as calling waveOut functions from its callback can deadlock.
    ++self.played_;
    self.device_.wakeFeeder();
  }

  /// Buffers come back in their order; the clock hears of each.
  std::size_t queuedBuffers() {
    // write() reuses a header only after it was reported, so the length is still that of the block
    // played. 4096 bytes in frames of 4 tell the clock 1024 frames.
    for (; reported_ != played_; ++reported_)
      device_.tellClock(headers_[reported_ % headers_.size()].dwBufferLength /
                        device_.prepared().format.frameBytes());
    return written_ - reported_;
  }

  OutputDevice& device_;
  std::vector<WAVEHDR> headers_;
  std::vector<std::uint8_t> samples_;
  HWAVEOUT stream_ = nullptr;
  bool paused_ = false;
  std::size_t written_ = 0, reported_ = 0;  // buffers since the stream was opened
  std::atomic<std::size_t> played_{0};
};

class WaveOutDevice final : public OutputDevice {
 public:
  WaveOutDevice() : OutputDevice(waveOutPreference) {}

  std::int32_t registration() { return noError; }  // it has opened

 private:
  PlayableFormats probe() override {
    if (waveOutGetNumDevs() == 0) return {};
    return PlayableFormats([](const WAVEFORMATEX& format) {
      return !waveOutOpen(nullptr, WAVE_MAPPER, &format, nullptr, nullptr, WAVE_FORMAT_QUERY);
    });
  }

  std::uint32_t blockBytes() const override {
    constexpr std::uint64_t unit = 256;
    const std::uint64_t bytes = prepared().format.bytesIn(prepared().bufferMilliseconds);
    // Rounds up to whole units and never answers 0: 1000 bytes give 1024, and 0 gives 256.
    return static_cast<std::uint32_t>(std::max((bytes + unit - 1) / unit * unit, unit));
  }

  std::unique_ptr<OutputStream> openStream() override {
    auto stream = std::make_unique<WaveOutStream>(*this, blockBytes());
    return stream->isOpen() ? std::move(stream) : nullptr;
  }

  std::int32_t confirmOptions(SoundSourceId source, void* value) override {
    return SoundGetInfo(mixer(), source, soundOptionsDialogInfo, value);
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word Win32WaveOutHardwareDispatch(
    const ComponentParamBlock* request, Word storage) {
  return answerAsOutputDevice<WaveOutDevice>(request, storage);
}

}  // namespace lumenfold
