#include "support/showing.h"

#include <lumenfold/platform/desktop.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace examples {

namespace desktop = lumenfold::platform::desktop;

void savePicture(const std::string& name) {
  const std::string path = std::filesystem::absolute(name + ".png");
  if (!desktop::savePng(path)) {
    std::fprintf(stderr, "%s can't be written.\n", path.c_str());
    std::exit(1);
  }
  std::printf("Saved %s\n", path.c_str());
}

}  // namespace examples
