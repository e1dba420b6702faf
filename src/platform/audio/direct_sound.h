// DirectSound, the module "dsound.dll": a ring of samples that plays round and round while its
// owner writes behind the play cursor. The ring is to be written in order. Where a sound card would
// play stale samples again because its owner is late, this one waits, its cursor on the last frame.
#pragma once

#include <lumenfold/platform/gdi_types.h>

#include "platform/audio/sound_card.h"

namespace lumenfold::platform {

using DSRESULT = std::uint32_t;
inline constexpr DSRESULT DS_OK = 0, DSERR_ALLOCATED = 0x8878000A, DSERR_INVALIDCALL = 0x88780032,
                          DSERR_BADFORMAT = 0x88780064, DSERR_NODRIVER = 0x88780078,
                          DSERR_BUFFERLOST = 0x88780096;

struct DSCAPS {
  std::uint32_t dwFlags;
};
inline constexpr std::uint32_t DSCAPS_EMULDRIVER = 0x20;

struct DSBUFFERDESC {
  std::uint32_t dwFlags;
  std::uint32_t dwBufferBytes;  // these two not for the primary buffer
  const WAVEFORMATEX* lpwfxFormat;
};
inline constexpr std::uint32_t DSBCAPS_PRIMARYBUFFER = 1, DSBCAPS_CTRLPAN = 0x40,
                               DSBCAPS_CTRLVOLUME = 0x80, DSBCAPS_STICKYFOCUS = 0x4000,
                               DSBCAPS_GETCURRENTPOSITION2 = 0x10000;

inline constexpr std::uint32_t DSSCL_PRIORITY = 2, DSBPLAY_LOOPING = 1;
/// Volumes and pans are in hundredths of a decibel.
inline constexpr std::int32_t DSBVOLUME_MIN = -10000, DSBVOLUME_MAX = 0;

/// One thread at a time uses a buffer. The primary one only takes a format, and plays nothing.
struct IDirectSoundBuffer {
  virtual void Release() = 0;
  virtual DSRESULT SetFormat(const WAVEFORMATEX*) = 0;
  virtual DSRESULT SetVolume(std::int32_t) = 0;
  virtual DSRESULT SetPan(std::int32_t) = 0;
  virtual DSRESULT Play(std::uint32_t flags) = 0;
  virtual DSRESULT Stop() = 0;
  virtual DSRESULT GetCurrentPosition(std::uint32_t* playCursor) = 0;
  /// Forgets what has been written.
  virtual DSRESULT SetCurrentPosition(std::uint32_t) = 0;
  /// A span that goes round the end comes as two.
  virtual DSRESULT Lock(std::uint32_t offset, std::uint32_t bytes, void** first,
                        std::uint32_t* firstBytes, void** second, std::uint32_t* secondBytes) = 0;
  virtual DSRESULT Unlock(void* first, std::uint32_t firstBytes, void* second,
                          std::uint32_t secondBytes) = 0;
  virtual DSRESULT Restore() = 0;

 protected:
  ~IDirectSoundBuffer() = default;
};

struct IDirectSound {
  virtual void Release() = 0;
  virtual DSRESULT GetCaps(DSCAPS*) = 0;
  /// Before any buffer is made.
  virtual DSRESULT SetCooperativeLevel(HWND, std::uint32_t level) = 0;
  virtual DSRESULT CreateSoundBuffer(const DSBUFFERDESC*, IDirectSoundBuffer** out) = 0;

 protected:
  ~IDirectSound() = default;
};

/// The module's "DirectSoundCreate" and "DirectSoundEnumerateA". A null id is the primary device;
/// false ends the enumeration.
using DirectSoundCreateProc = DSRESULT (*)(const void* id, IDirectSound** out);
using DSEnumCallback = bool (*)(const void* id, const char* description, const char* module,
                                void* context);
using DirectSoundEnumerateProc = DSRESULT (*)(DSEnumCallback, void* context);

/// For tests: the rings that exist now are lost, as when another program comes to the front.
void loseSoundBuffers();

}  // namespace lumenfold::platform
