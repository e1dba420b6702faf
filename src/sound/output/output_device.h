// What the output devices share: a mixer, settings, a clock, and a thread that pulls the mixer as
// the hardware has room. A device adds the way to its hardware, an OutputStream.
//
// The stream exists only while sound flows. When the mixer runs dry it is played out and closed;
// what is started meanwhile waits for that, so that it begins when it is first pulled.
#pragma once

#include <lumenfold/component_tables.h>

#include <memory>
#include <span>

#include "frame/threads/worker_thread.h"
#include "sound/output/device_settings.h"

namespace lumenfold {

/// Open hardware. It is used under the sound lock, and never waits.
class OutputStream {
 public:
  /// Stops at once.
  virtual ~OutputStream() = default;

  /// Whether one more block can be written now.
  virtual bool hasRoom() = 0;
  virtual void write(std::span<const std::uint8_t> samples) = 0;
  /// Sets what is written going, if it stands still; true when it did.
  virtual bool start() = 0;
  /// Nothing more will be written. True when all has been played.
  virtual bool playOut() = 0;
  /// Until when there is nothing to do, unless the stream wakes the feeding thread.
  virtual std::uint32_t millisecondsToWait() = 0;
  /// Left << 16 | right.
  virtual void setVolume(std::uint32_t) = 0;
};

class OutputDevice {
 public:
  OutputDevice(const OutputDevice&) = delete;

  std::int32_t open(InstanceReference self);
  /// Plays what is queued out, and saves changed settings.
  void close();

  std::int32_t prepare(std::uint32_t);
  std::int32_t getSource(SoundSourceId, InstanceReference* mixer);
  std::int32_t removeSource(SoundSourceId);
  std::int32_t getInfo(SoundSourceId, FourCharacterCode, void*);
  std::int32_t setInfo(SoundSourceId, FourCharacterCode, Word);
  std::int32_t startSources(std::int16_t count, const SoundSourceId*);
  std::int32_t setSourceBuffer(SoundSourceId, SourceBufferRequest*, std::uint32_t actions);
  Word passToMixer(const ComponentParamBlock&);

  // For streams
  const DeviceSettings& prepared() const { return prepared_; }
  void tellClock(std::uint32_t frames) const;
  void wakeFeeder() { feeder_.wake(); }

 protected:
  explicit OutputDevice(const SettingsPreference& preference) : preference_(preference) {}
  virtual ~OutputDevice() = default;

  virtual PlayableFormats probe() = 0;
  /// What one pull of the mixer makes, by the prepared settings.
  virtual std::uint32_t blockBytes() const = 0;
  /// On the feeding thread. Null when the hardware is not to be had.
  virtual std::unique_ptr<OutputStream> openStream() = 0;
  /// On the thread that starts a sound, before the stream is opened for it.
  virtual void aboutToPlay() {}
  /// The answer when a client asks whether there is an options dialog.
  virtual std::int32_t confirmOptions(SoundSourceId, void*) { return noError; }

  InstanceReference mixer() const { return mixer_; }

 private:
  DeviceSettings& settings();
  std::int32_t runOptionsDialog();
  std::int32_t setFormat(FourCharacterCode info, std::uint32_t value);
  void applyVolume();
  std::int32_t switchClock(SoundSourceId, bool on);

  void play();
  std::uint32_t feed();
  bool leaveOutLostTime();
  std::span<const std::uint8_t> pull(double microsecondsAhead);
  /// In microseconds, with their parts: blocks add up to hours.
  double durationOf(std::span<const std::uint8_t> samples) const;
  std::size_t bytesIn(double microseconds) const;  // of whole frames
  std::uint32_t playIntoNothing();
  bool playOut();

  const SettingsPreference& preference_;
  InstanceReference self_ = 0;
  PlayableFormats playable_;
  WorkerThread feeder_;

  // Under the sound lock
  DeviceSettings* settings_ = nullptr;  // in the component's record, for all its instances
  DeviceSettings prepared_;
  InstanceReference mixer_ = 0, clock_ = 0;
  int clockUses_ = 0;
  std::unique_ptr<OutputStream> stream_;
  bool playing_ = false;        // the mixer is to be pulled
  bool startedInPull_ = false;  // so an empty answer is not the end
  bool playsOut_ = false;       // the stream gets no more
  double runsDryAt_ = 0;        // when the stream will have played what it has got
  double silentUntil_ = 0;      // without a stream: when the last pull would have been played
  std::vector<std::uint8_t> widened_;
};

/// A line of a device's table: the request is the mixer's.
template <const auto& Request>
struct MixerAnswers : Accepts<Request> {
  template <typename Device>
  static Word answer(const ComponentParamBlock& request, Word storage) {
    return fromWord<Device*>(storage)->passToMixer(request);
  }
};

/// The entry point of a device, which has `registration`: its answer to RegisterRequest.
template <typename Device>
Word answerAsOutputDevice(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      Device, 0x10310, Answers<RegisterRequest, &Device::registration>,
      Answers<SoundPrepareOutput, &OutputDevice::prepare>,
      Answers<SoundGetSource, &OutputDevice::getSource>,
      Answers<SoundRemoveSource, &OutputDevice::removeSource>,
      Answers<SoundGetInfo, &OutputDevice::getInfo>, Answers<SoundSetInfo, &OutputDevice::setInfo>,
      Answers<SoundStartSources, &OutputDevice::startSources>,
      Answers<SoundSetSourceBuffer, &OutputDevice::setSourceBuffer>, MixerAnswers<SoundAddSource>,
      MixerAnswers<SoundStopSources>, MixerAnswers<SoundPauseSources>>;
  auto* device = fromWord<Device*>(storage);
  if (request->selector == CloseRequest.selector && device) device->close();
  if (request->selector >= firstPassedSoundSelector && !Table::names(request->selector))
    return device->passToMixer(*request);
  return Table::answer(request, storage);
}

}  // namespace lumenfold
