// What drawing tells an open picture. Pictures fill these in; a null one means that none can be
// open.
#pragma once

#include <lumenfold/ports.h>

#include <span>

namespace lumenfold {

struct PictureHooks {
  /// Writes what has changed of the current port. Answers whether a picture is being recorded.
  bool (*recordChangedPortState)();
  void (*writeBytes)(std::span<const std::uint8_t>);
  void (*writeRegion)(ScanRegion**);
  /// The rows of direct pixels, packed as the map's pack type says.
  void (*writeDirectPixelRows)(const PixelMap&);
};
inline PictureHooks pictureHooks{};

}  // namespace lumenfold
