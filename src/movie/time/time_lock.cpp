/*
 * Takes the one mutex behind the time records and notes which threads have given it up for a
 * visit, so that another thread can wait until they are back.
 */
#include <algorithm>
#include <condition_variable>

#include "movie/time/time_records.h"

namespace lumenfold {
namespace {

constinit std::mutex timeMutex;
// Serves all Visitors, so every waiter is woken and looks at its own list.
std::condition_variable visitEnded;

}  // namespace

TimeLock::TimeLock() : unique_lock(timeMutex) {}

Visitors::Visit::Visit(Visitors& visitors, TimeLock& lock) : visitors_(visitors), lock_(lock) {
  visitors.threads_.push_back(std::this_thread::get_id());
  lock.unlock();
}

Visitors::Visit::~Visit() {
  // Comes first, because the lock guards threads_ too.
  lock_.lock();
  visitors_.threads_.erase(std::ranges::find(visitors_.threads_, std::this_thread::get_id()));
  visitEnded.notify_all();
}

void Visitors::waitForOthers(TimeLock& lock) const {
  const auto isThisThread = [](std::thread::id id) { return id == std::this_thread::get_id(); };
  visitEnded.wait(lock, [&] { return std::ranges::all_of(threads_, isThisThread); });
}

}  // namespace lumenfold
