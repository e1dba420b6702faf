// Between a codec's progress and the caller's procedure.
#pragma once

#include <lumenfold/image_internals.h>

namespace lumenfold {

inline constexpr std::uint32_t ticksBeforeOpening = 120, ticksBetweenUpdates = 8;

/// Media handlers say -2 where others say -1.
inline bool asksForDefault(const ProgressProcRecord* record) {
  return record == defaultProgress() || toWord(record) == -2;
}

/// The record that a caller means, for as long as an operation runs; null when there is none.
class ChosenProgress {
 public:
  explicit ChosenProgress(const ProgressProcRecord* given);
  ~ChosenProgress();
  ChosenProgress(const ChosenProgress&) = delete;

  operator const ProgressProcRecord*() const { return chosen_; }

 private:
  ProgressProcRecord default_{};
  const ProgressProcRecord* chosen_;
};

/// A relay for one operation. It closes the caller's progress when it has opened it.
class ProgressRelayScope {
 public:
  ProgressRelayScope(const ProgressProcRecord* client, bool everyUpdate);
  ~ProgressRelayScope();
  ProgressRelayScope(const ProgressRelayScope&) = delete;

  /// Empty when the caller has no procedure.
  ProgressProcRecord forCodec();
  /// The codec's next run from 0 to 1 is so many rows of the whole.
  void beginBand(int rows, int ofRows);

  /// For work that keeps its own timing. No `clientProgress`: the caller has no procedure.
  ProgressRelayRecord& record() { return relay_; }
  /// The caller's procedure, at once; its answer is the record's result.
  ErrorCode tell(ProgressMessage message, FixedPoint fraction);

 private:
  ProgressRelayRecord relay_{};
};

}  // namespace lumenfold
