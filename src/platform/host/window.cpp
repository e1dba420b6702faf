// Clients write into the screen's memory without telling anybody, so the thread looks for changes:
// often while things move, seldom while they rest. It goes by the machine's time, not the
// platform's clock.

#include "platform/host/window.h"

#include <lumenfold/platform/desktop.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>

#include "platform/host/keys.h"
#include "platform/system/process.h"
#include "platform/system/quiet_thread.h"
#include "platform/user/screen_copy.h"

namespace lumenfold::platform::host {
namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;

constexpr auto livelyPause = 8ms, restingPause = 60ms, livelyFor = 500ms;

/// A display that hangs is waited for only once, and no longer. One at the far end of a slow line
/// takes 10 s.
constexpr auto patience = 30s;

constinit std::atomic<bool> windowIsAllowed{true};

/// Once: somebody waits for a window.
void complain(const char* reason) {
  if (static bool complained = false; !std::exchange(complained, true))
    std::fprintf(stderr, "Lumenfold can't open its window. %s\n", reason);
}

class Window {
 public:
  explicit Window(const Sdl& sdl) : sdl_(sdl) {}
  ~Window() {
    if (window_) sdl_.DestroyWindow(window_);
    desktop::releaseMouse();  // nobody hears when a button that is held goes up
  }
  Window(const Window&) = delete;

  void show(const ScreenCopy& copy, RowRange rows) {
    const desktop::Image& image = copy.image();
    const bool anew = fit(image.width, image.height) || std::exchange(damaged_, false);
    if (anew) rows = {0, image.height};
    SDL_Surface* const surface = window_ ? sdl_.GetWindowSurface(window_) : nullptr;
    if (!surface) return complain(sdl_.GetError());
    sdl_.ShowCursor(copy.hasOwnCursor() ? SDL_DISABLE : SDL_ENABLE);
    const SDL_Rect area{0, rows.top, std::min(image.width, surface->w),
                        std::min(rows.bottom, surface->h) - rows.top};
    if (area.h <= 0) return;
    const SDL_Rect all{0, 0, surface->w, surface->h};  // a window manager may make it larger
    if (anew) std::memset(surface->pixels, 0, static_cast<std::size_t>(surface->pitch) * all.h);
    sdl_.ConvertPixels(
        area.w, area.h, SDL_PIXELFORMAT_XRGB8888, image.pixels.data() + area.y * image.width,
        image.width * 4, surface->format->format,
        static_cast<char*>(surface->pixels) + area.y * surface->pitch, surface->pitch);
    sdl_.UpdateWindowSurfaceRects(window_, anew ? &all : &area, 1);
  }

  /// Waits for input and passes it on; false when none came.
  bool takeInput(std::chrono::milliseconds patience) {
    SDL_Event event;
    if (!sdl_.WaitEventTimeout(&event, static_cast<int>(patience.count()))) return false;
    do {
      pass(event);
    } while (sdl_.PollEvent(&event));
    keyboard_.flush();
    return true;
  }

 private:
  /// True when the window is new or has a new size.
  bool fit(int width, int height) {
    if (width == width_ && height == height_) return false;
    width_ = width;
    height_ = height;
    if (window_)
      sdl_.SetWindowSize(window_, width, height);
    else
      window_ = sdl_.CreateWindow("Lumenfold", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED,
                                  width, height, 0);
    return true;
  }

  void pass(const SDL_Event& event) {
    if (event.type == SDL_TEXTINPUT) return keyboard_.type(event.text.text);
    keyboard_.flush();
    switch (event.type) {
      case SDL_MOUSEMOTION:
        return desktop::moveMouse(event.motion.x, event.motion.y);
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        if (event.button.button != SDL_BUTTON_LEFT) return;
        if (event.button.state == SDL_PRESSED &&
            (event.button.x >= width_ || event.button.y >= height_))
          return;  // beside the desktop
        desktop::moveMouse(event.button.x, event.button.y);
        return event.button.state == SDL_PRESSED ? desktop::pressMouse() : desktop::releaseMouse();
      case SDL_KEYDOWN:
      case SDL_KEYUP:
        return keyboard_.change(event.key);
      case SDL_DROPFILE: {
        SDL_Point mouse, corner;
        sdl_.GetGlobalMouseState(&mouse.x, &mouse.y);  // no motion is reported during a drag
        sdl_.GetWindowPosition(window_, &corner.x, &corner.y);
        desktop::dropFiles(mouse.x - corner.x, mouse.y - corner.y, {event.drop.file});
        return sdl_.free(event.drop.file);
      }
      case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_CLOSE) desktop::requestClose();
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED) desktop::setFocused(true);
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) desktop::setFocused(false);
        if (event.window.event == SDL_WINDOWEVENT_HIDDEN) desktop::releaseMouse();  // see ~Window
        damaged_ |= event.window.event == SDL_WINDOWEVENT_EXPOSED ||
                    event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED;
        return;
    }
  }

  const Sdl& sdl_;
  SDL_Window* window_ = nullptr;
  Keyboard keyboard_;
  int width_ = 0, height_ = 0;
  bool damaged_ = false;
};

/// Null when there is no display that somebody could see.
const Sdl* startVideo() {
  const Sdl* const found = sdl();
  if (!found) {
    complain("SDL 2 can't be loaded");
    return nullptr;
  }
  found->SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
  found->SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
  found->SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
  if (found->InitSubSystem(SDL_INIT_VIDEO) != 0) {
    complain(found->GetError());
    return nullptr;
  }
  const std::string_view driver = found->GetCurrentVideoDriver();
  // Copying is quicker than texturing, but Wayland has no other way.
  if (driver != "wayland") found->SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  if (driver != "offscreen" && driver != "dummy") return found;
  if (!std::getenv("SDL_VIDEODRIVER")) complain("No display answers");
  found->QuitSubSystem(SDL_INIT_VIDEO);
  return nullptr;
}

/// The thread, and what others tell it and learn from it, under the mutex.
class Watcher {
 public:
  Watcher() {
    quietThread([this] {
      run();
      enter(State::ended);
    }).detach();
  }

  bool findsDisplay() {
    std::unique_lock lock(mutex_);
    if (!asked_) asked_ = Time::now();
    changed_.notify_all();
    changed_.wait_until(lock, *asked_ + patience, [this] { return state_ != State::undecided; });
    return state_ == State::showing;
  }

  /// A thread that hangs on the display doesn't keep the process.
  void end() {
    std::unique_lock lock(mutex_);
    ending_ = true;
    changed_.notify_all();
    changed_.wait_for(lock, 500ms, [this] { return state_ == State::ended; });
  }

 private:
  enum class State { undecided, showing, ended };

  void enter(State state) {
    const std::lock_guard lock(mutex_);
    state_ = state;
    changed_.notify_all();
  }

  /// Until there is something to show, or `enough` holds.
  template <typename Condition>
  void waitForPicture(Condition enough) {
    while (!windowIsAllowed || isDesktopBlank()) {
      std::unique_lock lock(mutex_);
      if (changed_.wait_for(lock, restingPause, [&] { return ending_ || enough(); })) return;
    }
  }

  void run() {
    waitForPicture([this] { return asked_.has_value(); });
    const Sdl* const video = ending_ ? nullptr : startVideo();
    if (!video) return;
    enter(State::showing);
    while (!ending_) {
      waitForPicture([] { return false; });
      show(*video);
    }
  }

  void show(const Sdl& video) {
    Window window(video);
    ScreenCopy copy;
    for (auto stirred = Time::now(); !ending_ && windowIsAllowed;) {
      const RowRange changed = copy.refresh();
      window.show(copy, changed);
      const bool lively = Time::now() - stirred < livelyFor;
      if (window.takeInput(lively ? livelyPause : restingPause) || !changed.isEmpty())
        stirred = Time::now();
    }
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  State state_ = State::undecided;
  std::optional<Time::time_point> asked_;  // since when somebody waits for an answer
  std::atomic<bool> ending_{false};
};

bool namesDisplay() {
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"})
    if (const char* value = std::getenv(name); value && *value) return true;
  return false;
}

/// Null where nobody can watch.
Watcher* watcher() {
  static Watcher* const only = []() -> Watcher* {
    if (!isWanted() || !namesDisplay()) return nullptr;
    atProcessExit([] { watcher()->end(); });
    return new Watcher;
  }();
  return only;
}

}  // namespace

void watchDesktop() { watcher(); }

void allowWindow(bool allowed) { windowIsAllowed = allowed; }

bool somebodyCanAnswer() { return !isWanted() || hasInputScript() || desktop::hasDisplay(); }

}  // namespace lumenfold::platform::host

bool lumenfold::platform::desktop::hasDisplay() {
  return host::windowIsAllowed && host::watcher() && host::watcher()->findsDisplay();
}
