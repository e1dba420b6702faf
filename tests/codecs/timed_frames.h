// Frames that wait for their time on a clock that the test drives.
#pragma once

#include <lumenfold/movie_clients.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/time_bases.h>

#include <deque>
#include <functional>
#include <mutex>
#include <ostream>

#include "support/coded_films.h"

// Schedules frames for set times on a time base and collects a report when each completion is
// called. schedule gives a frame a ticket whose address travels through the player as the refcon,
// and note turns it back into a frame number. Completions may come on another thread, so the list
// of reports is kept under a mutex. A test moves the clock and then fetches what has come in with
// takeReports.
struct Report {
  int frame, result, flags;
  friend bool operator==(const Report&, const Report&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Report& report) {
    return out << report.frame << ": " << report.result << "/" << report.flags;
  }
};

/// Outlives the players that it schedules for.
class TimedFrames {
 public:
  TimedFrames() {
    lumenfold::RegisterMovieClient();
    timeBase_ = lumenfold::TimeBaseNew();
    lumenfold::TimeBaseSetRate(timeBase_, lumenfold::fixedOne);
  }
  ~TimedFrames() {
    lumenfold::TimeBaseDispose(timeBase_);
    lumenfold::UnregisterMovieClient();
  }

  /// Frames are numbered as they come, from 0.
  lumenfold::ErrorCode schedule(lumenfold::FilmPlayer& player, std::span<const std::uint8_t> data,
                                int milliseconds) {
    // A deque leaves its elements in place when it grows, so the addresses given to earlier
    // completions stay valid.
    tickets_.push_back({this, static_cast<int>(tickets_.size())});
    const lumenfold::CodecCompletionProc completion{note, lumenfold::toWord(&tickets_.back())};
    // With 1000 units to the second, the time value is in milliseconds.
    const lumenfold::FrameTimeRecord when{milliseconds, 1000, timeBase_, 0, lumenfold::fixedOne};
    return player.show(data, 0, &completion, &when);
  }

  int now() const { return lumenfold::TimeBaseGetTime(timeBase_, 1000, nullptr); }

  /// Those since the last call.
  std::vector<Report> takeReports() {
    const std::lock_guard lock(mutex_);
    return std::exchange(reports_, {});
  }

  // Called on the thread that completes the frame, so it should be set before frames are
  // scheduled.
  std::function<void(const Report&)> onReport;

 private:
  struct Ticket {
    TimedFrames* owner;
    int frame;
  };

  static void note(lumenfold::ErrorCode result, std::uint16_t flags, lumenfold::Word refcon) {
    const Ticket& ticket = *lumenfold::fromWord<Ticket*>(refcon);
    const Report report{ticket.frame, result, flags};
    // Runs before the report is stored and without the lock, so the hook itself may call
    // takeReports.
    if (ticket.owner->onReport) ticket.owner->onReport(report);
    const std::lock_guard lock(ticket.owner->mutex_);
    ticket.owner->reports_.push_back(report);
  }

  // As the first member, it is built before the time base is made and destroyed after everything
  // else.
  const lumenfold::platform::StoppedClock stopped_;
  lumenfold::TimeBase timeBase_;
  std::deque<Ticket> tickets_;
  std::mutex mutex_;
  std::vector<Report> reports_;
};
