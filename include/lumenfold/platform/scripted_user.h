// Somebody who works the desktop after a script, for tests and examples. The steps are taken while
// the program looks at mouse, keys or messages, so they reach into modal and tracking loops:
//
//   ScriptedUser user;
//   user.click({40, 30}).type("Hello").key(VK_RETURN);
//   user.runUntilDone([] { handleOneEvent(); });         // a loop of the caller's, or
//   item = user.during([] { return runModalLoop(); });   // one that the steps are to end
//
// Between two steps a tenth of a second passes, in which the program can catch up. Looking takes
// time too, so that the clock also moves in loops that never sleep. With a StoppedClock every run
// is the same, and none waits.
#pragma once

#include <lumenfold/platform/gdi_types.h>

#include <deque>
#include <functional>
#include <initializer_list>
#include <string>
#include <thread>

namespace lumenfold::platform {

/// One at a time. It acts on the thread that made it; points are the screen's.
class ScriptedUser {
 public:
  ScriptedUser();
  /// Lets go of all that it holds.
  ~ScriptedUser();
  ScriptedUser(const ScriptedUser&) = delete;

  ScriptedUser& moveTo(POINT point);
  /// Never becomes a double click by accident.
  ScriptedUser& press(POINT point);
  ScriptedUser& release();
  ScriptedUser& click(POINT point);
  ScriptedUser& doubleClick(POINT point);
  /// With a stop half way.
  ScriptedUser& drag(POINT from, POINT to);
  /// For a place that is only known when the step is taken.
  ScriptedUser& clickAt(std::function<POINT()> place);

  /// A key, while the others are held: `key('F', {VK_MENU})`.
  ScriptedUser& key(int key, std::initializer_list<int> held = {});
  ScriptedUser& hold(int key);
  ScriptedUser& letGo(int key);
  ScriptedUser& type(std::string text);

  ScriptedUser& wait(std::uint32_t milliseconds);
  ScriptedUser& waitUntil(std::function<bool()> condition);
  /// Looks at the desktop or adds steps, which come next. It runs inside the program's own calls,
  /// so it may read the library's state but not change it.
  ScriptedUser& then(std::function<void()> action);

  /// The last step has been taken, and the pause behind it is over.
  bool isDone() const;

  /// Both throw std::runtime_error when a minute passes without a step: the program is stuck in a
  /// loop, or a condition never holds.
  void runUntilDone(const std::function<void()>& turn);
  template <typename Loop>
  auto during(Loop loop) {
    const Watch watch(*this);
    return loop();
  }

 private:
  struct Step {
    std::function<bool()> take;  // false: not yet
    std::uint32_t pause;
  };
  struct Watch {
    explicit Watch(ScriptedUser& watched);
    ~Watch() { --user.watches_; }
    ScriptedUser& user;
  };

  ScriptedUser& add(std::function<void()> action, std::uint32_t pause);
  ScriptedUser& pressAt(std::function<POINT()> place);
  void look();

  std::deque<Step> steps_;
  std::uint64_t due_;  // of the next step, in milliseconds
  std::uint32_t looks_ = 0;
  int watches_ = 0;
  std::thread::id thread_ = std::this_thread::get_id();
};

}  // namespace lumenfold::platform
