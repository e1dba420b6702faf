// waveOut: buffers are queued on a stream, and a thread of the stream's own hands each back when it
// has played.
#pragma once

#include "platform/audio/sound_card.h"

namespace lumenfold::platform {

using HWAVEOUT = struct WaveStream*;

using MMRESULT = std::uint32_t;
inline constexpr MMRESULT MMSYSERR_NOERROR = 0, MMSYSERR_ALLOCATED = 4, MMSYSERR_NODRIVER = 6,
                          WAVERR_BADFORMAT = 32, WAVERR_STILLPLAYING = 33, WAVERR_UNPREPARED = 34;

/// A buffer is the stream's from waveOutWrite until the callback names it.
struct WAVEHDR {
  std::uint8_t* lpData;
  std::uint32_t dwBufferLength;
  std::uintptr_t dwUser;
  std::uint32_t dwFlags;
};
inline constexpr std::uint32_t WHDR_DONE = 1, WHDR_PREPARED = 2;

inline constexpr std::uint32_t WOM_DONE = 0x3BD;
using WaveOutProc = void (*)(HWAVEOUT, std::uint32_t message, void* instance, WAVEHDR*);

inline constexpr std::uint32_t WAVE_MAPPER = 0xFFFFFFFF;
inline constexpr std::uint32_t WAVE_FORMAT_QUERY = 1, CALLBACK_FUNCTION = 0x30000;

std::uint32_t waveOutGetNumDevs();
/// A query opens nothing. A new stream plays what it is given.
MMRESULT waveOutOpen(HWAVEOUT* out, std::uint32_t device, const WAVEFORMATEX*, WaveOutProc,
                     void* instance, std::uint32_t flags);
/// Refused while buffers are queued. No callback runs afterwards.
MMRESULT waveOutClose(HWAVEOUT);

MMRESULT waveOutPrepareHeader(HWAVEOUT, WAVEHDR*);
MMRESULT waveOutUnprepareHeader(HWAVEOUT, WAVEHDR*);
MMRESULT waveOutWrite(HWAVEOUT, WAVEHDR*);

MMRESULT waveOutPause(HWAVEOUT);
MMRESULT waveOutRestart(HWAVEOUT);
/// Returns when all buffers have been handed back.
MMRESULT waveOutReset(HWAVEOUT);
/// Left in the low word, right in the high one.
MMRESULT waveOutSetVolume(HWAVEOUT, std::uint32_t volume);

}  // namespace lumenfold::platform
