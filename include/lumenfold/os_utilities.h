// Clocks, delays, dates, queues, timer tasks and service tasks.
#pragma once

#include <lumenfold/wide_math.h>

namespace lumenfold {

// ---- Clocks and dates --------------------------------------------------------------------------

/// The clock in sixtieths of a second. It wraps after two years: compare differences.
inline constexpr Operation<0x0e, 5, std::uint32_t()> GetTickCount60;
/// Waits so many ticks; answers the tick count at the end and stores it too, unless `end` is null.
inline constexpr Operation<0x18, 17, std::uint32_t(std::int32_t ticks, std::uint32_t* end)>
    DelayTicks;
/// The system clock in microseconds, by whole milliseconds; the low word is also answered.
inline constexpr Operation<0x18, 36, std::uint32_t(Wide64* out)> GetMicrosecondCount64;

/// A moment in local time.
struct CalendarDate {
  std::int16_t year;
  std::int16_t month;  // 1 to 12
  std::int16_t day;    // of the month
  std::int16_t hour, minute, second;
  std::int16_t dayOfWeek;  // 0 is Sunday
};

/// The present moment, in seconds since 1 January 1904, local time.
inline constexpr Operation<0x18, 8, void(std::uint32_t* out)> GetLocalSecondsSince1904;
/// The same of any date. One before 1970 or beyond 32 bits answers -1 and stores 0; the day of the
/// week is not looked at.
inline constexpr Operation<0x18, 12, std::uint32_t(const CalendarDate*, std::uint32_t* seconds)>
    DateToSeconds;
/// Seconds that lie before 1970 read as its first moment.
inline constexpr Operation<0x18, 13, void(std::uint32_t seconds, CalendarDate*)> SecondsToDate;

// ---- Queues ------------------------------------------------------------------------------------

/// What every record in a queue begins with.
struct QueueElement {
  QueueElement* link;  // the next element, null at the end
};

/// A queue of records that stay their owner's. It has a mutex of its own.
struct QueueHeader {
  std::int16_t flags;
  void* mutex;
  QueueElement* first;
  QueueElement* last;
};

inline constexpr Operation<0x1d, 16, void(QueueHeader*)> InitQueueHeader;
/// Gives the queue's mutex back; its elements are left alone.
inline constexpr Operation<0x1d, 17, void(QueueHeader*)> CloseQueueHeader;
/// Appends an element, unless it is in the queue already.
inline constexpr Operation<0x18, 19, void(void* element, QueueHeader*)> EnqueueElement;
/// Takes an element out; -1 when the queue doesn't hold it.
inline constexpr Operation<0x18, 20, std::int16_t(void* element, QueueHeader*)> DequeueElement;

// ---- Timer tasks -------------------------------------------------------------------------------

/// A procedure that the library's timer thread runs when a delay has passed, without the library
/// lock. The record stays its owner's.
struct TimerTask {
  TimerTask* link;
  std::uint16_t flags;  // the low 13 bits are the owner's
  void (*procedure)(TimerTask*);
  std::int32_t due;   // after RemoveTimerTask: the milliseconds that were still to go
  std::int32_t base;  // drift-free tasks: when the task was due last, 0 before the first time
};
inline constexpr std::uint16_t timerTaskArmed = 0x8000;
inline constexpr std::uint16_t timerTaskDriftFree = 0x4000;

inline constexpr Operation<0x18, 34, TimerTask*(TimerTask*)> InstallTimerTask;
/// For a task that its own procedure primes again: each delay counts from the moment when the task
/// was due, however late it ran. Such a task counts in whole milliseconds.
inline constexpr Operation<0x18, 35, TimerTask*(TimerTask*)> InstallDriftFreeTimerTask;
/// A positive delay is in milliseconds, a negative one in microseconds. The task never runs early.
/// One that is primed already keeps its time: remove it first.
inline constexpr Operation<0x18, 37, void(TimerTask*, std::int32_t delay)> PrimeTimerTask;
/// Does not wait for a procedure that runs just now.
inline constexpr Operation<0x18, 38, void(TimerTask*)> RemoveTimerTask;
inline constexpr Operation<0x18, 39, std::int32_t(Word)> InstallTaskRecordNoOp;  // always 0

// ---- Service tasks -----------------------------------------------------------------------------

/// A procedure that the library's service thread runs once, as soon as it can, without the library
/// lock. The record stays its owner's; one that waits already isn't queued again.
struct ServiceTask {
  ServiceTask* link;
  Word reserved;
  void (*procedure)(Word argument);
  Word argument;
};

inline constexpr Operation<0x18, 14, std::int16_t(ServiceTask*)> QueueServiceThreadTask;

inline constexpr Operation<0x1d, 5, std::int16_t()> StartTimerAndServiceThreads;
inline constexpr Operation<0x1d, 6, std::int16_t()> StopTimerAndServiceThreads;

}  // namespace lumenfold
