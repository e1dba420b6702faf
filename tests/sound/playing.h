// A channel to send commands to, and somebody who listens, on a stopped clock.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/errors.h>

#include <functional>

#include "support/test_sounds.h"

namespace lumenfold {

// The channel finds its way back to this object through userValue, which holds its address. The
// object must therefore stay where it is, and deleting the copy rules out moves as well;
// containers have to build it in place.
class TestChannel {
 public:
  explicit TestChannel(std::int16_t synthesizer = sampledSynthesizer, std::uint32_t initFlags = 0) {
    EXPECT_EQ(NewSoundChannel(&channel_, synthesizer, initFlags, noteCallback), noError);
    channel_->userValue = toWord(this);
  }
  ~TestChannel() { DisposeSoundChannel(channel_, true); }
  TestChannel(const TestChannel&) = delete;
  operator SoundChannel*() const { return channel_; }

  template <typename Long = Word>
  ErrorCode queue(std::uint16_t number, std::int16_t shortValue = 0, Long longValue = 0) {
    const ChannelCommand command = {number, shortValue, toWord(longValue)};
    return QueueChannelCommand(channel_, &command, true);
  }
  template <typename Long = Word>
  ErrorCode now(std::uint16_t number, std::int16_t shortValue = 0, Long longValue = 0) {
    const ChannelCommand command = {number, shortValue, toWord(longValue)};
    return RunChannelCommandNow(channel_, &command);
  }
  /// All are in the queue before the first runs.
  void queueTogether(std::initializer_list<ChannelCommand> commands) {
    // now() goes past the queue, so the pause holds before the first command is put in. Without it
    // a short one could be over before the next arrived.
    now(pauseQueueCommand);
    for (const ChannelCommand& command : commands)
      EXPECT_EQ(QueueChannelCommand(channel_, &command, true), noError);
    now(resumeQueueCommand);
  }
  SoundChannelStatus status() const {
    SoundChannelStatus status;
    EXPECT_EQ(GetChannelStatus(channel_, sizeof status, &status), noError);
    return status;
  }

  std::vector<std::int16_t> callbacks;  // their short parameters
  std::function<void(const ChannelCommand&)> atCallback;

 private:
  static void noteCallback(SoundChannel* channel, ChannelCommand* command) {
    auto& self = *fromWord<TestChannel*>(channel->userValue);
    self.callbacks.push_back(command->shortParameter);
    // The parameter is already in callbacks when this runs, and it may queue more on the same
    // channel. An empty function would throw if called.
    if (self.atCallback) self.atCallback(*command);
  }

  SoundChannel* channel_ = nullptr;
};

// The command holds the header's address, so the header must outlive the playing; a temporary
// would be gone by then.
inline ChannelCommand play(const AddressedSoundHeader& sound) {
  return {playSoundCommand, 0, toWord(&sound)};
}

inline SoundFrames framesOf(const SoundSamples& stereo) {
  return reinterpreted<platform::StereoFrame>(stereo);
}

class Listening : public testing::Test {
 protected:
  /// What has been heard when so much more time has passed.
  SoundFrames heardAfter(std::uint32_t milliseconds) const {
    platform::letTimePass(milliseconds);
    return audible(listener.heard());
  }

  // Declared before the listener, so the clock already stands still when listening starts and is
  // released after it ends.
  const platform::StoppedClock stopped;
  const platform::SoundListener listener;
};

}  // namespace lumenfold
