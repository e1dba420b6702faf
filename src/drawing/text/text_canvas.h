// Native text drawing into any port.
#pragma once

#include <lumenfold/platform/gdi_types.h>
#include <lumenfold/ports.h>

#include <functional>

namespace lumenfold {

/// Draws text into a context that has the port's font and colours. The port's point (0, 0) lies at
/// the origin. It may be called twice.
using TextPainter = std::function<void(platform::HDC context, platform::POINT origin)>;

/// Draws into the current port, clipped as all drawing is. The area, in the port's coordinates, has
/// room for all that is drawn; opaque text gets the background colour behind it. A hidden pen draws
/// nothing.
void paintText(DrawingPort& port, const Rectangle& area, bool opaque, const TextPainter& paint);

}  // namespace lumenfold
