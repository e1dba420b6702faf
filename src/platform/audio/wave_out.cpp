/*
 * Plays buffers through a Voice and hands them back from one thread per stream. waveOutWrite
 * appends the samples and notes the frame at which the buffer ends; the thread sleeps until the
 * voice has come that far, then marks the header and runs the callback. The stream's mutex guards
 * the queue and `closing`, and `changed` wakes the thread when the time it waits for may no longer
 * hold.
 */
#include "platform/audio/wave_out.h"

#include <lumenfold/platform/clock.h>

#include <future>
#include <thread>

#include "platform/audio/voice.h"
#include "platform/system/quiet_thread.h"
#include "platform/system/system.h"

namespace lumenfold::platform {

struct WaveStream {
  struct Queued {
    WAVEHDR* header;
    std::uint64_t endFrame;
  };

  Voice voice;
  const WaveOutProc callback;
  void* const instance;
  WakeEvent changed;
  std::thread thread;

  std::mutex mutex;  // for what follows; held while a callback runs
  std::condition_variable handedBack;
  std::deque<Queued> queue;
  bool closing = false;

  WaveStream(const WAVEFORMATEX& format, WaveOutProc callback, void* instance)
      : voice(format), callback(callback), instance(instance) {
    voice.play();
    std::promise<void> follows;
    const std::future<void> following = follows.get_future();
    thread = quietThread([this, follows = std::move(follows)]() mutable {
      const ClockFollower follower(changed);
      follows.set_value();
      raiseThreadPriority();
      while (const std::uint32_t time = handBackPlayed()) changed.wait(time);
    });
    // Holds the opener until the thread has set up its ClockFollower.
    following.wait();
  }

  /// Answers the time until the next buffer has played; 0 when the stream closes.
  std::uint32_t handBackPlayed() {
    // Since the lock lasts through the callback, a callback must not call functions that take it
    // too, such as waveOutWrite.
    const std::lock_guard lock(mutex);
    for (; !queue.empty(); queue.pop_front()) {
      // Told before the early return below, because waveOutReset may be waiting for just that
      // case: a front buffer written after the reset.
      handedBack.notify_all();
      if (const std::uint32_t time = voice.millisecondsUntilPlayed(queue.front().endFrame))
        return time;
      queue.front().header->dwFlags |= WHDR_DONE;
      if (callback) callback(this, WOM_DONE, instance, queue.front().header);
    }
    handedBack.notify_all();
    return closing ? 0 : WakeEvent::untilSignalled;
  }
};

// 1 or 0; an emulated driver counts as a device.
std::uint32_t waveOutGetNumDevs() { return soundCard().waveOut != SoundCard::absent; }

MMRESULT waveOutOpen(HWAVEOUT* out, std::uint32_t, const WAVEFORMATEX* format, WaveOutProc callback,
                     void* instance, std::uint32_t flags) {
  // One copy serves all the checks, so they can't mix two cards.
  const SoundCard card = soundCard();
  if (card.waveOut == SoundCard::absent) return MMSYSERR_NODRIVER;
  if (!card.plays(*format)) return WAVERR_BADFORMAT;
  if (flags & WAVE_FORMAT_QUERY) return MMSYSERR_NOERROR;
  if (card.failsToOpen) return MMSYSERR_ALLOCATED;
  *out = new WaveStream(*format, flags & CALLBACK_FUNCTION ? callback : nullptr, instance);
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutClose(HWAVEOUT stream) {
  {
    const std::lock_guard lock(stream->mutex);
    if (!stream->queue.empty()) return WAVERR_STILLPLAYING;
    stream->closing = true;
  }
  // The lock is released by now: the thread needs it to see `closing`, and join would otherwise
  // wait for ever.
  stream->changed.signal();
  stream->thread.join();
  delete stream;
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutPrepareHeader(HWAVEOUT, WAVEHDR* header) {
  header->dwFlags |= WHDR_PREPARED;
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutUnprepareHeader(HWAVEOUT stream, WAVEHDR* header) {
  const std::lock_guard lock(stream->mutex);
  for (const WaveStream::Queued& queued : stream->queue)
    if (queued.header == header) return WAVERR_STILLPLAYING;
  header->dwFlags &= ~WHDR_PREPARED;
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutWrite(HWAVEOUT stream, WAVEHDR* header) {
  const std::lock_guard lock(stream->mutex);
  if (!(header->dwFlags & WHDR_PREPARED)) return WAVERR_UNPREPARED;
  header->dwFlags &= ~WHDR_DONE;
  stream->voice.append({header->lpData, header->dwBufferLength});
  // Appends to this voice happen under the stream's lock, so the total is this buffer's end. On a
  // new stream, buffers of 100 and 50 frames end at 100 and 150.
  stream->queue.push_back({header, stream->voice.framesAppended()});
  // With others queued, the thread already waits for an earlier buffer, and this one doesn't
  // change that time.
  if (stream->queue.size() == 1) stream->changed.signal();
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutPause(HWAVEOUT stream) {
  stream->voice.pause();
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutRestart(HWAVEOUT stream) {
  stream->voice.play();
  // The thread may be waiting without limit, as a paused voice tells it to.
  stream->changed.signal();
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutReset(HWAVEOUT stream) {
  std::unique_lock lock(stream->mutex);
  stream->voice.dropQueued();
  // Buffers that end later were written during the wait below, which lets go of the lock; they
  // don't hold the reset up.
  const std::uint64_t end = stream->voice.framesAppended();
  stream->changed.signal();
  stream->handedBack.wait(
      lock, [=] { return stream->queue.empty() || stream->queue.front().endFrame > end; });
  return MMSYSERR_NOERROR;
}

MMRESULT waveOutSetVolume(HWAVEOUT stream, std::uint32_t volume) {
  // 0x8000FFFF gives 0xFFFF on the left and 0x8000 on the right.
  stream->voice.setVolume(static_cast<std::uint16_t>(volume),
                          static_cast<std::uint16_t>(volume >> 16));
  return MMSYSERR_NOERROR;
}

}  // namespace lumenfold::platform
