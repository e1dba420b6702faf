// Sound input: the client's way to the components that record.

#include <lumenfold/sound_input.h>
#include <lumenfold/text_utilities.h>

#include "components/component_names.h"
#include "frame/math/wide_math.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "sound/manager.h"
#include "sound/preferences.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t version = 0x01058000;
constexpr std::int16_t stillRecording = 1;  // in place of an error

std::uint32_t soundInputVersion() { return version; }
ErrorCode unsupported() { return unimplementedError; }

// Passes a call on to the device. Only an invalid instance gets another error, the one that sound
// input clients expect; both sides are narrowed to ErrorCode before they are compared.
template <const auto& Request, typename... Arguments>
ErrorCode askDevice(InstanceReference device, Arguments... arguments) {
  const auto result = static_cast<ErrorCode>(Request(device, arguments...));
  return result == static_cast<ErrorCode>(badInstanceResult) ? badSoundInputDeviceError : result;
}

// ---- Devices -----------------------------------------------------------------------------------

ComponentReference nextDevice(ComponentReference after) {
  const ComponentDescription wanted = {soundInputType};
  return FindNextMatchingComponent(after, &wanted);
}

// Changes *out only on success, when the new handle becomes the client's.
ErrorCode copyIcon(ComponentReference device, Handle* out) {
  OwnedHandle icon(AllocateHandle(0));
  if (!icon) return GetMemoryErrorWord();
  ComponentDescription description;
  const ErrorCode error = GetComponentDescription(device, &description, nullptr, nullptr, icon);
  if (!error) *out = icon.release();
  return error;
}

ErrorCode getIndexedSoundInputDevice(std::int16_t index, CountedText name, Handle* icon) {
  // Devices count from 1: index 3 moves on twice from the first device.
  if (index < 1) return parameterError;
  ComponentReference device = nextDevice(0);
  while (device && --index > 0) device = nextDevice(device);
  if (!device) return noSoundInputDeviceError;
  if (name) storeCounted(name, nameOfComponent(device));
  // A client asks for the icon by a nonzero value in *icon, which the new handle then replaces.
  return icon && *icon ? copyIcon(device, icon) : noError;
}

ErrorCode getSoundInputDevicePref(CountedText name) {
  std::vector<std::uint8_t> stored;
  if (const ErrorCode error = readSoundPreference("STR "_4cc, "Input Device", stored)) return error;
  // The first byte is the text's length and doesn't count itself: a length of 5 needs 6 stored
  // bytes. This keeps textOf() within what was read.
  if (stored.empty() || stored[0] >= stored.size()) return resourceNotFoundError;
  storeCounted(name, textOf(stored.data()));
  return noError;
}

// A null or empty name takes the first device found. *out is set only when all has worked; if
// preparing fails, the instance just opened is closed again.
ErrorCode openSoundInputDevice(ConstCountedText name, std::uint16_t mode, InstanceReference* out) {
  const auto isWanted = [name](ComponentReference component) {
    return !name || name[0] == 0 ||
           CountedStringsEqual(name, CountedString(nameOfComponent(component)), false, true);
  };
  ComponentReference component = nextDevice(0);
  while (component && !isWanted(component)) component = nextDevice(component);
  if (!component) return noSoundInputDeviceError;
  InstanceReference device = 0;
  std::int32_t error = OpenComponentInstanceWithError(component, &device);
  if (!error && mode == openForRecording) error = InputPrepareRecording(device);
  if (!error)
    *out = device;
  else if (device)
    CloseComponentInstance(device);
  return static_cast<ErrorCode>(error);
}

void endRecording() {
  if (SoundManagerGlobals* globals = soundGlobals()) globals->recording = false;
}

ErrorCode closeSoundInputDevice(InstanceReference device) {
  if (!device) return badSoundInputDeviceError;
  // The recording has to stop while the instance that carries it out is still open.
  if (soundGlobals() && soundGlobals()->recording) {
    InputStop(device);
    endRecording();
  }
  return CloseComponentInstance(device) ? badSoundInputDeviceError : noError;
}

// ---- Bytes and milliseconds --------------------------------------------------------------------

/// All three are 16.16.
struct Pace {
  SampleRate rate = 0;
  std::uint32_t frameBytes = 0;  // before compression
  std::uint32_t scale = 0;       // a thousand times the compression factor

  // Fills the fields from the device's current settings, so the result holds only until those
  // change. Both conversions divide by what is set here and need a successful call first.
  ErrorCode ask(InstanceReference device) {
    std::uint16_t sampleSize = 0, channels = 0;
    std::uint32_t factor = 0;
    const std::pair<FourCharacterCode, void*> settings[] = {{soundSampleRateInfo, &rate},
                                                            {soundSampleSizeInfo, &sampleSize},
                                                            {soundChannelCountInfo, &channels},
                                                            {inputCompressionFactorInfo, &factor}};
    for (const auto& [info, value] : settings)
      if (const ErrorCode error = GetSoundInputInfo(device, info, value)) return error;
    // 16-bit stereo gives 2 * 2 = 4 bytes, stored as 0x40000.
    frameBytes = (sampleSize / 8u * channels) << 16;
    // The product comes before the shift. A factor of 2 gives 2000 << 16; factors up to 65 fit in
    // the 32 bits.
    scale = factor * 1000 << 16;
    return noError;
  }

  // The inner step gives bytes per millisecond in 16.16, the outer one takes the fraction off
  // again. At 8000 Hz with 4 bytes a frame and factor 1 that is 8000 * 4 / 1000 = 32, so 500
  // milliseconds make 16000 bytes.
  std::uint32_t bytesIn(std::uint32_t milliseconds) const {
    return multiplyDivide(multiplyDivide(rate, frameBytes, scale), milliseconds, fixedOne);
  }
  // The way back, by whole frames: 16000 bytes at 4 a frame are 4000 frames, and 4000 * 1000 /
  // 8000 gives 500 milliseconds.
  std::uint32_t millisecondsOf(std::uint32_t bytes) const {
    return multiplyDivide(multiplyDivide(bytes, fixedOne, frameBytes), scale, rate);
  }
};

// Replaces the value in place, and leaves it alone if the device doesn't tell its settings.
ErrorCode millisecondsToBytes(InstanceReference device, std::uint32_t* value) {
  Pace pace;
  if (const ErrorCode error = pace.ask(device)) return error;
  *value = pace.bytesIn(*value);
  return noError;
}

ErrorCode bytesToMilliseconds(InstanceReference device, std::uint32_t* value) {
  Pace pace;
  if (const ErrorCode error = pace.ask(device)) return error;
  *value = pace.millisecondsOf(*value);
  return noError;
}

// ---- Recording ---------------------------------------------------------------------------------

/// The one that runs. It ends on the device's own thread, perhaps while a client that stops it
/// holds the library lock: so the device is asked for its pace beforehand.
struct Recording {
  SoundInputRequest request;  // the device's until then
  Pace pace;
  ErrorCode paceError;
};
constinit Recording recording = {};

/// The error comes last: a client that polls it finds the rest in place, and may record again.
ErrorCode report(const SoundInputRequest& done) {
  auto& block = *fromWord<SoundInputParamBlock*>(done.userValue);
  // `done` lies in the shared recording, which the next one overwrites as soon as endRecording()
  // has run. So result and pace error are copied before that.
  const auto result = static_cast<ErrorCode>(done.result);
  const ErrorCode error = recording.paceError;
  // Without a pace the milliseconds keep the number of bytes.
  block.milliseconds = block.byteCount = done.bytesRecorded;
  if (!error) block.milliseconds = recording.pace.millisecondsOf(done.bytesRecorded);
  endRecording();
  // Atomic, because the client may poll the field from another thread while this one writes it.
  std::atomic_ref(block.error) = result;
  // The answer tells whether the pace was known; how the recording itself went is in the block's
  // error.
  return error;
}

std::int32_t recordingEnds(SoundInputRequest* done) {
  auto* block = fromWord<SoundInputParamBlock*>(done->userValue);
  // Read before report(), because a client that sees the error written may start to reuse the
  // block.
  const auto completion = block->completion;
  report(*done);
  return completion ? completion(block) : noError;
}

ErrorCode recordSoundInput(SoundInputParamBlock* block, bool inBackground) {
  if (!soundGlobals()) return noSoundHardwareError;
  if (soundGlobals()->recording) return soundDeviceBusyError;
  // These are references into the shared recording, so they may be touched only after the busy
  // test above.
  auto& [request, pace, paceError] = recording;
  paceError = pace.ask(block->device);
  // An unknown pace matters at once only to a client that gives a time; one that gives bytes can
  // still record.
  if (paceError && block->milliseconds) return paceError;
  std::uint32_t bytes = block->milliseconds ? pace.bytesIn(block->milliseconds) : 0;
  // The longer of the two wishes, cut to the buffer. If the time comes to 4000 bytes, byteCount is
  // 1000 and the buffer holds 3000, then 3000 are recorded.
  bytes = std::min(std::max(bytes, block->byteCount), block->bufferLength);
  if (!block->buffer && !inBackground) return noRecordingBufferError;

  request = {.completion = recordingEnds,
             .interruptRoutine = block->interruptRoutine,
             .byteCount = block->buffer ? bytes : 1,
             .buffer = block->buffer,
             .userValue = toWord(block)};
  // Set before the device starts, because a background recording may end before the call returns.
  // Set afterwards, the flag would stay up with nothing running, and stillRecording would cover
  // the final result.
  soundGlobals()->recording = true;
  if (inBackground) block->error = stillRecording;
  const auto error =
      static_cast<ErrorCode>(inBackground ? InputRecordInBackground(block->device, &request)
                                          : InputRecord(block->device, &request));
  if (error) endRecording();
  return error || inBackground ? error : report(request);
}

// The byte totals are also put into the two millisecond results, which are then converted in
// place. When a conversion fails, its result still holds bytes.
ErrorCode getSoundInputStatus(InstanceReference device, std::int16_t* recordingStatus,
                              std::uint16_t* meterLevel, std::uint32_t* totalBytes,
                              std::uint32_t* recordedBytes, std::uint32_t* totalMilliseconds,
                              std::uint32_t* recordedMilliseconds) {
  std::uint16_t meter[2] = {};
  std::uint32_t total = 0, recorded = 0;
  if (const ErrorCode error = GetSoundInputInfo(device, inputLevelMeterInfo, meter)) return error;
  if (const auto error = askDevice<InputGetStatus>(device, recordingStatus, &total, &recorded))
    return error;
  *meterLevel = meter[0];
  *totalMilliseconds = *totalBytes = total;
  *recordedMilliseconds = *recordedBytes = recorded;
  if (const ErrorCode error = bytesToMilliseconds(device, totalMilliseconds)) return error;
  return bytesToMilliseconds(device, recordedMilliseconds);
}

constexpr Implementation operations[] = {
    implements<SoundInputVersion, soundInputVersion>(),
    implements<UnsupportedSoundInputOp4, unsupported>(),
    implements<UnsupportedSoundInputOp5, unsupported>(),
    implements<UnsupportedSoundOp54, unsupported>(),
    implements<GetIndexedSoundInputDevice, getIndexedSoundInputDevice>(),
    implements<GetSoundInputDevicePref, getSoundInputDevicePref>(),
    implements<OpenSoundInputDevice, openSoundInputDevice>(),
    implements<CloseSoundInputDevice, closeSoundInputDevice>(),
    implements<RecordSoundInput, recordSoundInput>(),
    implements<PauseSoundInput, askDevice<InputPause>>(),
    implements<ResumeSoundInput, askDevice<InputResume>>(),
    implements<StopSoundInput, askDevice<InputStop>>(),
    implements<GetSoundInputInfo, askDevice<InputGetInfo, FourCharacterCode, void*>>(),
    implements<SetSoundInputInfo, askDevice<InputSetInfo, FourCharacterCode, void*>>(),
    implements<GetSoundInputStatus, getSoundInputStatus>(),
    implements<SoundInputMillisecondsToBytes, millisecondsToBytes>(),
    implements<SoundInputBytesToMilliseconds, bytesToMilliseconds>(),
};
const OperationList inputOperations{operations};

}  // namespace
}  // namespace lumenfold
