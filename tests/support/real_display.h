// For the few tests that run under an X server (*_on_display_test.cpp) or with a real sound driver.
#pragma once

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <lumenfold/platform/desktop.h>

#include <chrono>
#include <cstdio>
#include <memory>
#include <string>
#include <thread>

/// Waits on the machine's own time until the condition holds; false after five minutes, which no
/// machine needs.
template <typename Condition>
bool eventually(Condition holds) {
  using namespace std::chrono;
  for (const auto end = steady_clock::now() + 5min; !holds(); std::this_thread::sleep_for(20ms))
    if (steady_clock::now() > end) return false;
  return true;
}

/// What a command prints.
inline std::string run(const std::string& command) {
  const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
  std::string printed;
  for (int c; pipe && (c = std::fgetc(pipe.get())) != EOF;) printed += static_cast<char>(c);
  return printed;
}

/// The X server's number for the desktop's window; empty while there is none.
inline std::string hostWindow() {
  const std::string found = run("xdotool search --onlyvisible --name '^Lumenfold$'");
  return found.substr(0, found.find('\n'));
}

inline Display* xServer() {
  static Display* const connection = (XInitThreads(), XOpenDisplay(nullptr));
  return connection;
}

/// What the X server shows where that window is.
inline lumenfold::platform::desktop::Image windowScreenshot() {
  const std::string window = hostWindow();
  if (window.empty()) return {};
  const Window root = DefaultRootWindow(xServer());
  XWindowAttributes place;
  XGrabServer(xServer());  // the window keeps its size meanwhile
  XGetWindowAttributes(xServer(), std::stoul(window), &place);
  XImage* const shot =
      XGetImage(xServer(), root, place.x, place.y, place.width, place.height, AllPlanes, ZPixmap);
  XUngrabServer(xServer());
  XFlush(xServer());
  lumenfold::platform::desktop::Image image{place.width, place.height, {}};
  for (int y = 0; y < place.height; ++y)
    for (int x = 0; x < place.width; ++x) image.pixels.push_back(XGetPixel(shot, x, y) & 0xFFFFFF);
  XDestroyImage(shot);
  return image;
}

/// As a window manager does when its close box is clicked.
inline void closeHostWindow() {
  XEvent event{};
  event.xclient = {.type = ClientMessage,
                   .window = std::stoul(hostWindow()),
                   .message_type = XInternAtom(xServer(), "WM_PROTOCOLS", False),
                   .format = 32};
  event.xclient.data.l[0] = static_cast<long>(XInternAtom(xServer(), "WM_DELETE_WINDOW", False));
  XSendEvent(xServer(), event.xclient.window, False, NoEventMask, &event);
  XFlush(xServer());
}
