// What all controllers draw with (resources/controller_artwork.txt), and the bar's colours.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/icons.h>

#include <vector>

#include "controller/geometry.h"
#include "drawing/colors/owned_color_table.h"
#include "frame/owned_handle.h"

namespace lumenfold::controller {

/// Cells side by side; below each lies its pressed form.
struct Strip {
  std::vector<std::uint8_t> pixels;  // none: it is missing
  std::uint16_t rowBytes = 0;
  Rectangle bounds = {};
};

/// In colour, or monochrome.
struct Look {
  Strip strip;
  OwnedPattern track, list;
  OwnedHandle volumeSlider, volumeThumb;  // pictures
};

struct Artwork {
  Look monochrome, color;  // of the second, only the patterns are sure to be there
  std::unique_ptr<ColorIconRecord*, DisposedBy<DisposeColorIcon>> badge;
  int users = 0;
};

/// The component keeps it from its first open instance to its last. Only success wants a release.
ErrorCode shareArtwork(InstanceReference self, Artwork*& out);
void releaseArtwork(InstanceReference self, Artwork* artwork);

struct ButtonColors {
  RGBTriple face = {}, text = {};
  static ButtonColors ofSystem();
  friend bool operator==(const ButtonColors&, const ButtonColors&) = default;
};

/// White, four steps to the face, ten on towards black, and the text. Null without memory.
OwnedColorTable newBarColors(const ButtonColors& colors);
inline constexpr int paleEntry = 1, darkEntry = 14;

/// A controller's own copy of a pattern as high as the bar. Patterns are fixed to their port, so it
/// is turned until it begins at the bar's top.
class BarPattern {
 public:
  /// Null colours: its own.
  void copy(PixelPattern** source, ColorLookupTable** colors);
  void fill(const Rectangle& area, int barTop);

 private:
  OwnedPattern pattern_;
  int phase_ = 0;
};

}  // namespace lumenfold::controller
