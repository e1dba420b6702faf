/*
 * Packs a version text into one number, with a byte each for major and minor, then the stage and
 * the build.
 */
#include <cstdio>
#include <string>

#include "frame/startup.h"

namespace lumenfold {

static std::uint32_t stageNumber(char letter) {
  switch (letter | 0x20) {
    case 'd':
      return 0x2000;
    case 'a':
      return 0x4000;
    case 'b':
      return 0x6000;
    case 'f':
      return 0x8000;
    default:
      return 0;
  }
}

// The text 3.1b2 becomes 0x03016002. Text that doesn't yield all four parts gives 0x03002000, and
// a build outside 0 to 254 counts as 0.
std::uint32_t versionNumber(std::string_view fileVersion) {
  char major, minor, stage;
  int build;
  if (std::sscanf(std::string(fileVersion).c_str(), "%c.%c%c%d", &major, &minor, &stage, &build) !=
      4)
    return 0x03002000;
  const auto digit = [](char each) { return static_cast<std::uint32_t>(each - '0') & 0xFF; };
  const std::uint32_t low = build >= 0 && build < 255 ? static_cast<std::uint32_t>(build) : 0;
  return digit(major) << 24 | digit(minor) << 16 | stageNumber(stage) | low;
}

std::uint32_t libraryVersion() { return versionNumber(LUMENFOLD_FILE_VERSION); }

}  // namespace lumenfold
