/*
 * Keeps an example's result on the screen until the viewer closes the window or presses escape, or
 * writes the desktop to a PNG when there is no display.
 */
#include "support/showing.h"

#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace examples {

namespace platform = lumenfold::platform;
namespace desktop = platform::desktop;

void savePicture(const std::string& name) {
  const std::string path = std::filesystem::absolute(name + ".png");
  if (!desktop::savePng(path)) {
    std::fprintf(stderr, "%s can't be written.\n", path.c_str());
    std::exit(1);
  }
  std::printf("Saved %s\n", path.c_str());
}

void showPicture(const std::string& name) {
  // Between two looks at the window and the key it sleeps, so waiting doesn't occupy the
  // processor.
  if (!desktop::hasDisplay()) return savePicture(name);
  while (!desktop::closeRequested() && !platform::GetAsyncKeyState(27)) platform::sleepOnClock(10);
}

}  // namespace examples
