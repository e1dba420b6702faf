/*
 * Chooses the way to the main screen and describes the screen in the device's pixel map.
 * describeScreen closes the old surface, takes the one that chooseSurface finds and copies its
 * address, layout and colours into the map. The choice depends on the display preference and on
 * drawThroughGdiOnly, which is shared and stays set once it is nonzero. A client's surface and a
 * full-screen mode change what lies beneath, and then look at the access flags or the map to see
 * what came of it.
 */
#include "drawing/screen/display.h"

#include <array>
#include <utility>

#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/screen_access.h"
#include "drawing/screen/screen_palette.h"
#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/startup.h"

namespace lumenfold {
namespace {

// ---- The display preference --------------------------------------------------------------------

/// Each item is a byte; an older form has all of them in one piece.
struct DisplayPreference {
  std::uint8_t onlyGdi = 0, noDci = 0, noDirectDraw = 0, unused = 0, plainOffscreenPixels = 0;
};

// Without a hook all bytes stay 0, which rules out no way to the screen.
DisplayPreference readDisplayPreference() {
  constexpr std::array container{"disp"_4cc};
  constexpr FourCharacterCode items[] = {"fgdi"_4cc, "dgdi"_4cc, "dddr"_4cc, "dddh"_4cc,
                                         "uwfo"_4cc};
  std::array<std::uint8_t, std::size(items)> bytes{};
  // Tries the one-piece form first, all five bytes at once, and asks for the items one by one when
  // that fails.
  if (hooks::readPreference && !hooks::readPreference(container, bytes)) {
    for (std::size_t i = 0; i < bytes.size(); ++i) {
      const std::array path{container[0], items[i]};
      hooks::readPreference(path, {&bytes[i], 1});
    }
  }
  // The bytes go by position, so items must keep the order of the fields in DisplayPreference.
  return {bytes[0], bytes[1], bytes[2], bytes[3], bytes[4]};
}

bool plainOffscreenPixels = false;

// ---- The choice --------------------------------------------------------------------------------

ScreenSurfacePointer chooseSurface() {
  const DisplayPreference wanted = readDisplayPreference();
  plainOffscreenPixels = wanted.plainOffscreenPixels != 0;
  // The preference can turn this on but not off: a value that is already nonzero stays, and later
  // choices go straight to GDI.
  if (drawThroughGdiOnly == 0) drawThroughGdiOnly = wanted.onlyGdi;
  if (drawThroughGdiOnly == 0) {
    if (!wanted.noDirectDraw)
      if (ScreenSurfacePointer surface = openDirectDrawScreen()) return surface;
    if (!wanted.noDci)
      if (ScreenSurfacePointer surface = openDciScreen()) return surface;
  }
  // Reached when the other ways are ruled out or have failed.
  return openGdiScreen();
}

void fillColors(ColorLookupTable** colors, int depth) {
  // Direct pixels hold their colours themselves, so the table shrinks to a seed that stands for
  // the depth.
  if (depth >= 16) {
    (*colors)->seed = directColorSeed(depth);
    (*colors)->lastIndex = 0;
  } else if (ColorLookupTable** standard =
                 GetColorTableResource(static_cast<std::int16_t>(depth))) {
    // The map gets its own copy, because the system's palette is then written into it. With those
    // colours it is no longer the standard table, hence the new seed.
    copyHandleContents(standard, &colors);
    DisposeColorTable(standard);
    takeSystemPalette(colors);
    (*colors)->seed = newColorSeed();
  }
  (*colors)->flags = entriesInIndexOrder;
}

// ---- A client's surface ------------------------------------------------------------------------

ErrorCode useClientDirectDrawSurface(platform::IDirectDrawSurface* surface, std::uint32_t given) {
  // Bracketing is the default and the client has to opt out: surfaceKeepsVisibleRegion alone gives
  // clientOwned, bracketed and keepsVisibleRegion.
  std::uint32_t flags = accessFlag::clientOwned;
  if (!(given & surfaceNeedsNoLock)) flags |= accessFlag::bracketed;
  if (given & surfaceKeepsVisibleRegion) flags |= accessFlag::keepsVisibleRegion;
  ScreenAccessRecord& access = **(*globals().mainDevice)->access;
  // Held to the end of the function, so the surface, the reopening and the reading of the flags
  // belong together.
  const AccessMutexScope alone(access);
  setClientSurface(surface, flags);
  // A GDI-only setting would make chooseSurface pass over DirectDraw, so it is lifted for the
  // reopening and put back after it. A preference for GDI still wins, as chooseSurface reads it
  // again.
  const auto onlyGdi = std::exchange(drawThroughGdiOnly, std::int16_t{0});
  reopenMainScreen();
  drawThroughGdiOnly = onlyGdi;
  const bool used = access.flags & accessFlag::directDraw;
  // A surface that couldn't be used is forgotten, or the next opening would try it again.
  if (!used) setClientSurface(nullptr, 0);
  return used ? noError : memoryFullError;
}

constexpr Implementation operations[] = {
    implements<UseClientDirectDrawSurface, useClientDirectDrawSurface>(),
};
const OperationList displayOperations{operations};

}  // namespace

bool prefersPlainOffscreenPixels() { return plainOffscreenPixels; }

ErrorCode describeScreen(GraphicsDevice** device) {
  ScreenAccessRecord& access = **(*device)->access;
  closeSurface(access);
  access.surface = chooseSurface();
  const ScreenSurface& screen = *access.surface;
  // Leaves before the map is touched, so it still describes the earlier mode.
  if (screen.format == 0) return depthError;
  access.flags = screen.flags | accessFlag::chosen;

  PixelMap& map = mapOf(device);
  map.base = screen.base;
  // The flag shares its word with the row length and marks the record as a pixel map, not a plain
  // bitmap.
  map.rowBytes = static_cast<std::uint16_t>(screen.rowBytes) | pixelMapFlag;
  map.bounds = {0, 0, static_cast<std::int16_t>(screen.height),
                static_cast<std::int16_t>(screen.width)};
  map.storage = plainStorage;
  map.packType = 1;
  map.packSize = 0;
  map.horizontalResolution = map.verticalResolution = screenResolution;
  setPixelLayout(map, screen.format, screen.depth);
  // Counts the fourth byte as a component too. It must follow setPixelLayout, which sets up the
  // layout of the format.
  if (screen.depth == 32) map.componentCount = 4;
  (*map.link)->flags = access.flags;
  fillColors(map.colorTable, screen.depth);
  return noError;
}

ErrorCode setFullScreenMode(std::int32_t* width, std::int32_t* height, FourCharacterCode* format) {
  // Reads the mode from the map, not from the system, so its second call is right once the map has
  // caught up with the change.
  const auto readMode = [] {
    const PixelMap& screen = mapOf(globals().mainDevice);
    return std::tuple<std::int32_t, std::int32_t, FourCharacterCode>(
        widthOf(screen.bounds), heightOf(screen.bounds), screen.format);
  };
  if (readMode() == std::tie(*width, *height, *format)) return noError;
  const bool changes = setDisplayMode(*width, *height, bitsPerPixel(*format));
  if (changes) {
    // Entered and left at once: it is there for what entering does, before the map is read again
    // below.
    const ScreenAccessScope noticeTheChange(true);
  }
  // Done after a failure too, so the caller learns which mode the screen really has.
  std::tie(*width, *height, *format) = readMode();
  return changes ? noError : memoryFullError;
}

}  // namespace lumenfold
