// Windows.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

/// A window is the port of its contents and what the toolbox knows of it.
struct ToolboxWindow : DrawingPort {
  std::int16_t kind;  // 2 dialogs, 8 others
  std::uint8_t visible, highlighted;
  ScanRegion** structureRegion;  // these three are global
  ScanRegion** contentRegion;
  ScanRegion** updateRegion;
  Handle info, title, firstControl;
  ToolboxWindow* next;  // behind this one
  Word reference;       // the client's
};

/// The first visible one, or null.
inline constexpr Operation<0x2a, 35, ToolboxWindow*()> FrontWindow;
/// A part of the current port's window, in local coordinates, is to be drawn again.
inline constexpr Operation<0x2a, 7, void(const Rectangle*)> WindowInvalidateRect;

/// The system's window of a window port; null for any other port.
inline constexpr Operation<0x1d, 4, void*(const DrawingPort*)> GetNativeWindowHandle;

}  // namespace lumenfold
