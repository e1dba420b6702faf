// The screen itself: its memory, its hardware palette and the windows on it. Under the GDI lock.
#pragma once

#include <lumenfold/platform/desktop.h>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

struct WindowObject : ObjectOf<Kind::window> {
  WindowObject* parent = nullptr;       // null: the desktop's own window
  std::vector<WindowObject*> children;  // the topmost first
  RECT frame{};                         // in the parent's client area
  std::uint32_t style = 0, extendedStyle = 0;
  std::string className, title;
};

struct Screen {
  Screen();
  desktop::Mode mode;
  std::shared_ptr<BitmapObject> bitmap;  // a new one with every mode
  std::uint32_t arrangement = 1;         // counts changes of mode and windows
  std::uint32_t accessLost = 0;          // counts what ends direct access
  std::uint32_t modeChanges = 0;
  std::vector<std::uint8_t> blankRow;  // a row with nothing but the ground
  bool screenSaver = false;
  std::array<PALETTEENTRY, 256> palette{};
  std::array<bool, 256> taken{};  // palette places that the foreground has filled
};
Screen& screen();

/// False when there is no such mode.
bool changeMode(const desktop::Mode& mode);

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

// ---- Windows

WindowObject& desktopWindow();
POINT originOnScreen(const WindowObject& window);

/// The part of its client area that no other window covers, in screen coordinates.
Region visibleRegion(const WindowObject& window);

/// Paints the empty ground of whatever shows in an area.
void paintGround(const Region& area);

}  // namespace lumenfold::platform
