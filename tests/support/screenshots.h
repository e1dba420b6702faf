// Pictures for people to look at, left in the folder "screenshots" beside the test's program.
#pragma once

#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include <filesystem>

namespace lumenfold {

inline void savePicture(const std::string& name, const platform::desktop::Image& picture) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "screenshots";
  std::filesystem::create_directories(folder);
  platform::desktop::savePng(folder / (name + ".png"), picture);
}

/// Of a window with its frame, as far as it is on the screen.
inline void saveScreenshot(const std::string& name, const ToolboxWindow* window) {
  using namespace platform;
  const desktop::Image screen = desktop::picture();
  RECT area{};
  GetWindowRect(GetNativeWindowHandle(window), &area);
  const int left = std::max(area.left, 0), top = std::max(area.top, 0);
  desktop::Image shot{std::min(area.right, screen.width) - left,
                      std::min(area.bottom, screen.height) - top};
  for (int y = 0; y < shot.height; ++y)
    for (int x = 0; x < shot.width; ++x) shot.pixels.push_back(screen.at(left + x, top + y));
  savePicture(name, shot);
}

}  // namespace lumenfold
