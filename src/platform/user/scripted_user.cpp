/*
 * Plays queued steps as mouse, key and text input, tried on one thread only. Builder calls append
 * steps, each a function that answers whether it is through, with the pause that follows it.
 * `look`, installed as the desktop's input script, tries the front step once `due_` is reached;
 * one that answers false stays and is tried again later. While somebody watches, standing still
 * for too long throws.
 */
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/scripted_user.h>

#include <stdexcept>
#include <utility>

#include "platform/user/input_state.h"

namespace lumenfold::platform {

constexpr std::uint32_t usualPause = 100, patience = 60'000, looksPerMillisecond = 2;

ScriptedUser::ScriptedUser() : due_(clockMilliseconds() + usualPause) {
  desktop::setInputScript([this, own = thread_] {
    if (std::this_thread::get_id() == own) look();
  });
}

ScriptedUser::~ScriptedUser() {
  // The script holds `this`, so it goes first; after that it can't press anything again while the
  // keys are let go.
  desktop::setInputScript({});
  for (int key = VK_LBUTTON; key < 256; ++key) desktop::releaseKey(key);
}

void ScriptedUser::look() {
  const bool matters = watches_ > 0 || !isDone();
  if (matters && clockIsStopped() && ++looks_ % looksPerMillisecond == 0) sleepOnClock(1);
  const std::uint64_t now = clockMilliseconds();
  if (watches_ > 0 && now > due_ + patience) {
    // Moved up before throwing, so that the next complaint takes another 60 seconds instead of
    // coming with the next look.
    due_ = now;
    throw std::runtime_error(steps_.empty() ? "The script is over, but the program goes on waiting."
                                            : "What the script waits for doesn't happen.");
  }
  if (steps_.empty() || now < due_) return;
  std::deque<Step> later = std::exchange(steps_, {});  // those that this one adds come first
  const bool taken = later.front().take();
  if (taken) due_ = now + later.front().pause;
  // With A, B, C queued and A adding X, what remains is X, B, C if A is through, and X, A, B, C if
  // not.
  steps_.insert(steps_.end(), later.begin() + taken, later.end());
}

bool ScriptedUser::isDone() const { return steps_.empty() && clockMilliseconds() >= due_; }

// Only the first watch moves `due_` ahead, so time that passed unwatched doesn't count as standing
// still.
ScriptedUser::Watch::Watch(ScriptedUser& watched) : user(watched) {
  if (user.watches_++ == 0) user.due_ = std::max(user.due_, clockMilliseconds() + usualPause);
}

void ScriptedUser::runUntilDone(const std::function<void()>& turn) {
  const Watch watch(*this);
  while (!isDone()) {
    turn();
    runInputScript();
  }
}

ScriptedUser& ScriptedUser::add(std::function<void()> action, std::uint32_t pause) {
  steps_.push_back({[action = std::move(action)] { return action(), true; }, pause});
  return *this;
}

// ---- The mouse

ScriptedUser& ScriptedUser::moveTo(POINT point) {
  return add([point] { desktop::moveMouse(point.x, point.y); }, usualPause);
}

ScriptedUser& ScriptedUser::pressAt(std::function<POINT()> place) {
  // The place is asked anew at each try, so it may move until the press. After a press at (100,
  // 100) 300 ms ago, (105, 100) has to wait, while (109, 100) is far enough away to be no double
  // click.
  waitUntil([place = std::move(place)] {
    const POINT point = place();
    desktop::moveMouse(point.x, point.y);
    constexpr std::uint32_t longestDoubleClick = 600;  // the toolbox's is longer than the desktop's
    constexpr int near = 8;
    const auto lock = lockGdi();
    const UserDeed& before = input().lastPress;
    return timeGetTime() - before.time > longestDoubleClick ||
           std::abs(point.x - before.point.x) > near || std::abs(point.y - before.point.y) > near;
  });
  return add(desktop::pressMouse, usualPause);
}

ScriptedUser& ScriptedUser::press(POINT point) {
  return pressAt([point] { return point; });
}

ScriptedUser& ScriptedUser::release() { return add(desktop::releaseMouse, usualPause); }

ScriptedUser& ScriptedUser::click(POINT point) { return press(point).release(); }

ScriptedUser& ScriptedUser::clickAt(std::function<POINT()> place) {
  return pressAt(std::move(place)).release();
}

// The second press skips the wait in `pressAt`, which would keep the two from being one double
// click.
ScriptedUser& ScriptedUser::doubleClick(POINT point) {
  return click(point).add(desktop::pressMouse, usualPause).release();
}

ScriptedUser& ScriptedUser::drag(POINT from, POINT to) {
  return press(from).moveTo({(from.x + to.x) / 2, (from.y + to.y) / 2}).moveTo(to).release();
}

// ---- Keys

ScriptedUser& ScriptedUser::hold(int key) {
  return add([key] { desktop::pressKey(key); }, usualPause);
}

ScriptedUser& ScriptedUser::letGo(int key) {
  return add([key] { desktop::releaseKey(key); }, usualPause);
}

ScriptedUser& ScriptedUser::key(int key, std::initializer_list<int> held) {
  for (const int each : held) hold(each);
  hold(key).letGo(key);
  for (const int each : held) letGo(each);
  return *this;
}

ScriptedUser& ScriptedUser::type(std::string text) {
  for (const char character : text)
    add([character] { desktop::typeText({&character, 1}); }, usualPause);
  return *this;
}

// ---- Waiting and looking

ScriptedUser& ScriptedUser::wait(std::uint32_t milliseconds) {
  return add([] {}, milliseconds);
}

ScriptedUser& ScriptedUser::waitUntil(std::function<bool()> condition) {
  steps_.push_back({std::move(condition), usualPause});
  return *this;
}

ScriptedUser& ScriptedUser::then(std::function<void()> action) {
  return wait(usualPause).add(std::move(action), 0);
}

}  // namespace lumenfold::platform
