// What the generic, video and sound handlers have in common: the standard handler behind them, and
// the track that they play.
#pragma once

#include <lumenfold/media_samples.h>

#include <optional>
#include <vector>

#include "handlers/atom_tools.h"
#include "handlers/held_chunks.h"

namespace lumenfold {

/// A stretch of movie time, or of media time.
struct TimeSpan {
  TimeValue start = -1, end = -1;
  friend bool operator==(const TimeSpan&, const TimeSpan&) = default;
};

/// An edit, and how its two times correspond.
struct TrackEdit {
  Track track;
  std::int32_t index;
  TimeSpan span;
  TimeValue mediaTime;
  FixedPoint rate;

  bool isEmpty() const { return mediaTime < 0; }
  /// Rounded as the track does it: a frame must come and go when the track says so.
  TimeValue mediaTimeAt(TimeValue movieTime) const;
  /// The first movie time at which the media has come so far. Both stay within the edit.
  TimeValue movieTimeAt(TimeValue mediaTime) const;
};

/// A handler of another track that takes this track's samples, and its number for them.
struct Consumer {
  InstanceReference handler;
  std::int32_t input;
};

inline constexpr FourCharacterCode informationType = "minf"_4cc;
/// The largest chunk of a media that has no other limit.
inline constexpr std::int32_t usualChunkSize = 0x8000;

class PlayingHandler {
 public:
  std::int32_t setTarget(InstanceReference);

  /// The standard handler. Whoever derives closes it in its destructor, as reads end until then.
  OwnedInstance delegate;

 protected:
  /// The places of names in the handlers' list of strings.
  enum NameIndex : std::int16_t { videoName = 2, soundName = 3, genericName = 9 };

  std::int32_t openDelegate(InstanceReference self);
  void takeSetUp(const MediaHandlerSetupRecord&);
  std::int32_t tellName(NameIndex, CountedText name, std::int32_t* language) const;

  /// 'minf' with one child of the handler's own, which must be there when it is read.
  std::int32_t readInformationWith(AtomReaderCursor*, Media, AtomParseEntry header) const;
  template <typename WriteHeader>
  std::int32_t writeInformationWith(AtomWriter* writer, WriteHeader writeHeader) const {
    return writeAtom(writer, informationType, [&] {
      const std::int32_t error = writeHeader();
      return error ? error : MediaHandlerWriteInformation(delegate, writer);
    });
  }

  /// The start is negative when the track has nothing to play.
  TimeSpan findPlayRange() const;
  std::optional<TrackEdit> editNumbered(std::int32_t index) const;
  /// The track's very end counts to its last edit.
  std::optional<TrackEdit> editAt(TimeValue movieTime) const;
  bool loops() const { return (hints_ & (hintLooping | hintBackAndForth)) == hintLooping; }
  bool keepsChunks() const { return hints_ & hintKeepChunks; }
  /// The delegate's, but at least so many milliseconds.
  std::int32_t tellLookAhead(std::int32_t least, std::int32_t* milliseconds) const;
  /// The target's, in movie time.
  TimeValue findLookAheadUnit() const;

  /// Also tells the track whether it has any.
  std::vector<Consumer> findConsumers() const;

  InstanceReference self_ = 0, target_ = 0;
  Movie movie_ = nullptr;
  Track track_ = nullptr;
  Media media_ = nullptr;
  TimeBase timeBase_ = nullptr;
  TimeScale movieScale_ = 1, mediaScale_ = 1;
  TimeSpan playRange_;
  std::uint32_t hints_ = 0;
  AtomContainer inputMap_ = nullptr;
  HeldChunks chunks_;
};

inline Rectangle trackRectOf(FixedPoint width, FixedPoint height) {
  const auto rounded = [](FixedPoint value) {
    return static_cast<std::int16_t>((std::int64_t{value} + fixedOne / 2) / fixedOne);
  };
  return {0, 0, rounded(height), rounded(width)};
}

/// A duration at a rate, whatever the rate's sign.
inline TimeValue atRate(TimeValue duration, FixedPoint rate) {
  return clampedTo32Bits(std::abs(std::int64_t{duration} * rate) / fixedOne);
}

}  // namespace lumenfold
