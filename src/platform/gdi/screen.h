// The screen itself: its memory and its hardware palette. Under the GDI lock.
#pragma once

#include <lumenfold/platform/desktop.h>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

struct Screen {
  Screen();
  desktop::Mode mode;
  std::shared_ptr<BitmapObject> bitmap;  // a new one with every mode
  std::uint32_t arrangement = 1;         // counts changes of mode and windows
  std::uint32_t accessLost = 0;          // counts what ends direct access
  std::uint32_t modeChanges = 0;
  bool screenSaver = false;
  std::array<PALETTEENTRY, 256> palette{};
  std::array<bool, 256> taken{};  // palette places that the foreground has filled
};
Screen& screen();

/// False when there is no such mode.
bool changeMode(const desktop::Mode& mode);

/// The desktop's ground has these pixels.
std::uint32_t groundPixel();

/// A surface for direct access: it holds on to the screen's memory of its time.
class ScreenAccess {
 public:
  ScreenAccess() : bitmap_(screen().bitmap), time_(screen().accessLost) {}
  const Raster& raster() const { return bitmap_->raster; }
  bool lost() const { return screen().screenSaver || time_ != screen().accessLost; }

 private:
  std::shared_ptr<BitmapObject> bitmap_;
  std::uint32_t time_;
};
struct AccessAllowed {
  bool directDraw = true, dci = true;
};
AccessAllowed& accessAllowed();

desktop::Image imageOf(const Raster& raster);
/// Some rows of it, into an image of the raster's size.
void readColors(const Raster& raster, int top, int bottom, desktop::Image& image);

inline bool isStaticColor(std::size_t index) { return index < 10 || index >= 246; }
void setHardwareColor(std::size_t index, const PALETTEENTRY& entry);

// ---- What drawing asks of the windows (user/windows/)

/// Where a window's context has its origin and may draw, on the screen. Nowhere when it is gone.
struct WindowCanvas {
  POINT origin{};
  Region visible;
};
WindowCanvas canvasOfWindow(const ContextObject& context);

/// The screen is a new one: all on it is painted anew.
void fitDesktopToScreen();
/// Its palette is a new one: the ground, whose pixels were these, and all frames and controls take
/// their colours from that.
void fitDesktopToPalette(std::uint32_t groundBefore);

/// Tells the other top-level windows.
void announcePaletteChange(HWND by);

}  // namespace lumenfold::platform
