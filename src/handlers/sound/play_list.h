// The runs of sound that wait for a track's channel, in the order in which they play. The client's
// thread adds and removes them; each is handed to the channel by whoever sees its time come: the
// client's thread, the channel's callback when the run before it ends, or a time callback.
//
// The mutex guards the list and what is marked below. It is never held during a channel command.
// Runs are freed only by the client's thread, and only when the channel is done with them.
#pragma once

#include <lumenfold/time_bases.h>

#include <list>
#include <mutex>

#include "handlers/held_chunks.h"
#include "handlers/sound/track_channel.h"

namespace lumenfold {

/// Movie time, negated when playing backward: positions always grow.
using PlayPosition = std::int64_t;

/// Frames that follow each other in one chunk.
struct SoundRun {
  HeldChunks::Hold chunk;
  std::int32_t firstFrame, frameCount;  // in the chunk as it is stored
  std::int32_t descriptionIndex;
  PlayPosition start, end;
  double soundEnd;  // within a unit of the end: where the last frame really ends
  FixedPoint editRate;
  bool wrapped;  // of a loop's next pass, and not to be played before the time wraps

  bool played = false;
  std::int64_t nextPacket = 0;  // with which it goes on, when the channel has got a part of it
  ScheduledSound sound = {};

  SoundBlockHeader& block() const { return static_cast<SoundBlockHeader&>(*chunk->header); }
};

class PlayList {
 public:
  /// What the channel must call.
  static void runEnded(SoundChannel*, ChannelCommand*);

  PlayList(TrackChannel& channel, HeldChunks& chunks) : channel_(channel), chunks_(chunks) {}

  struct Setting {
    InstanceReference handler = 0;  // knows the descriptions
    TimeBase timeBase = nullptr;
    TimeScale timeScale = 1;
    FixedPoint speed = 0;
    bool forward = true;
    bool clocked = false;  // the channel's clock drives the time base
    std::optional<std::pair<PlayPosition, PlayPosition>> loop;  // where the time base may wrap
  };
  /// A new speed takes effect at once; the direction changes only while nothing plays.
  void set(Setting);

  void add(SoundRun);
  /// Stops the channel and empties the list.
  void clear(bool keepCached);
  /// Keeps only the next pass, which is now the present one. Stops the channel unless it has begun
  /// that in time. False when there is none.
  bool beginNextPass(bool keepCached);
  void removePlayed(bool keepCached);

  /// Waits for the bytes of the runs that begin before a position. A run without them is dropped.
  std::int32_t completeReads(PlayPosition before);
  /// Unless something plays: starts what is due, without what lies before the position, or has the
  /// next run start at its time.
  std::int32_t start(PlayPosition now);
  /// The same for a movie that stands at the position.
  void startWhenMoving(PlayPosition);
  /// The movie has stopped there. If it soon goes on from there, its sound does so from the end of
  /// what is still heard.
  void noteStop(PlayPosition position) { stoppedAt_ = position; }

  /// For changes to blocks that may be playing.
  std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

 private:
  using Lock = std::unique_lock<std::mutex>;

  void stopChannel();
  bool hasBegunNextPass();
  bool reachesNextPass(const SoundRun&, const SoundRun& next) const;
  void cancelStart();
  void removeIf(bool keepCached, const std::function<bool(const SoundRun&)>&);
  SoundRun* findNext(PlayPosition);
  void prepareChannel(const SoundRun&);
  void schedule(SoundRun&, PlayPosition);
  PlayPosition timeToStart() const;
  void awaitStart();
  void describe(SoundRun&, PlayPosition from);
  std::int64_t keepTime(SoundHeader&, std::int64_t packets, std::int32_t framesPerPacket);
  static std::optional<ScaledTime> findMoment(const Setting&, PlayPosition);
  ErrorCode startScheduled();
  ErrorCode play(Lock&, SoundRun&, PlayPosition from, std::uint16_t schedule,
                 const ScaledTime& moment = {});

  TrackChannel& channel_;
  HeldChunks& chunks_;
  TimeCallback startCallback_ = nullptr;
  std::atomic<PlayPosition> stoppedAt_ = std::numeric_limits<PlayPosition>::min();

  std::mutex mutex_;  // guards all below
  Setting setting_;
  SoundChannel* output_ = nullptr;
  std::int32_t decoderPacketBytes_ = 0;
  std::list<SoundRun> runs_;
  SoundRun* playing_ = nullptr;
  std::int16_t serial_ = 0;  // tells the callback of the playing run from older ones
  double soundEnd_ = 0;      // the position up to which the channel has got sound
  SampleRate mixedRate_ = 0;
  double secondsBehind_ = 0;              // by how much that will be heard for too long
  std::optional<ScaledTime> nextPassAt_;  // by the channel's clock
  SoundRun* scheduled_ = nullptr;
  PlayPosition scheduledAt_ = 0;
};

}  // namespace lumenfold
