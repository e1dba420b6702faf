// A sound input device for tests, registered while it lives. It hears when the test says so, and
// waits for a thread of its own to complete a recording.
#pragma once

#include <lumenfold/component_tables.h>
#include <lumenfold/sound_input.h>

#include <map>
#include <thread>

namespace lumenfold {

// Stands in for a sound input device whose state is static, so the one recording in progress, the
// pause flag and the settings are shared by whatever reaches the device. The constructor registers
// Table::answer, which routes selectors to the methods of Device. A background recording waits in
// running until hear() has counted it full or a stop request ends it.
class TestMicrophone {
 public:
  /// Settings, each with its size in bytes.
  static inline std::map<FourCharacterCode, std::pair<std::uint32_t, std::size_t>> settings;
  static inline bool paused = false;

  TestMicrophone() {
    // The settings are static and a test may change them, so every construction puts the defaults
    // back.
    settings = {{soundSampleRateInfo, {sampleRateOf(22050), 4}},
                {soundSampleSizeInfo, {16, 2}},
                {soundChannelCountInfo, {2, 2}},
                {inputCompressionFactorInfo, {1, 4}},
                {inputCompressionInfo, {uncompressedSound, 4}},
                {inputLevelMeterInfo, {0x00010042, 4}},
                {inputSignedSamplesInfo, {0, 2}}};
    const ComponentDescription description = {soundInputType, "test"_4cc};
    Handle name = nullptr;
    // One length byte and the ten letters of the name make 11 bytes.
    NewHandleFromBytes(CountedString("Microphone").bytes, &name, 11);
    component_ = RegisterComponentEntry(&description, Table::answer, registerGlobally, name,
                                        nullptr, nullptr);
    DestroyHandle(name);
  }
  ~TestMicrophone() { DestroyComponentEntry(component_); }

  /// So many more bytes, which count upwards.
  static void hear(std::uint32_t bytes) {
    // The loop looks at running again for every byte, because end() clears it once the request is
    // full. With a byteCount of 4, hear(6) stores 0, 1, 2, 3, completes the request and drops the
    // other two bytes, unless the completion has started a new recording.
    for (; running && !paused && bytes > 0; --bytes) {
      // A request without a buffer is still counted and completed.
      if (running->buffer)
        static_cast<std::uint8_t*>(running->buffer)[running->bytesRecorded] =
            static_cast<std::uint8_t>(running->bytesRecorded);
      if (++running->bytesRecorded == running->byteCount) end(noError);
    }
  }

 private:
  static inline SoundInputRequest* running = nullptr;
  static inline bool inBackground = false;

  // Clears running before the completion runs, so that a completion which starts the next
  // recording doesn't have it wiped out afterwards. With nothing running, a stop is no error.
  static std::int32_t end(ErrorCode result) {
    SoundInputRequest* request = std::exchange(running, nullptr);
    if (!request) return noError;
    request->result = result;
    // The completion runs on another thread, yet the join means that it has returned before hear()
    // or stop() does.
    if (inBackground) std::thread([request] { request->completion(request); }).join();
    return noError;
  }

  struct Device {
    template <bool InBackground>
    std::int32_t record(SoundInputRequest* request) {
      running = request;
      paused = false;
      inBackground = InBackground;
      // A foreground recording hears its full length here, so it is over when the call returns;
      // the pause has to be lifted first, or nothing would be heard.
      if (!InBackground) hear(request->byteCount);
      return noError;
    }
    template <bool Paused>
    std::int32_t pause() {
      paused = Paused;
      return noError;
    }
    std::int32_t stop() { return end(soundStoppedError); }
    std::int32_t status(std::int16_t* recording, std::uint32_t* total, std::uint32_t* recorded) {
      *recording = running != nullptr;
      *total = running ? running->byteCount : 0;
      *recorded = running ? running->bytesRecorded : 0;
      return noError;
    }
    template <bool Sets>
    std::int32_t setting(FourCharacterCode info, void* value) {
      if (!settings.contains(info)) return parameterError;
      auto& [own, size] = settings[info];
      // The size decides how much of the four-byte value is copied. On a little-endian machine the
      // first two bytes are the low half, so a sample size of 16 comes out as 16.
      Sets ? std::memcpy(&own, value, size) : std::memcpy(value, &own, size);
      return noError;
    }
  };

  using Table = ComponentSelectorTable<
      Device, 1, Answers<InputRecordInBackground, &Device::record<true>>,
      Answers<InputRecord, &Device::record<false>>, Answers<InputPause, &Device::pause<true>>,
      Answers<InputResume, &Device::pause<false>>, Answers<InputStop, &Device::stop>,
      Answers<InputGetStatus, &Device::status>, Answers<InputGetInfo, &Device::setting<false>>,
      Answers<InputSetInfo, &Device::setting<true>>, Accepts<InputPrepareRecording>>;

  ComponentReference component_;
};

}  // namespace lumenfold
