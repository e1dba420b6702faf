// What shows of a window, and what of it is to be drawn again.
#pragma once

#include <lumenfold/platform/gdi_types.h>
#include <lumenfold/windows.h>

namespace lumenfold {

// ---- Visible regions

/// Puts a port on a client area of the screen, whose top left corner has the local coordinates
/// given.
void placePort(DrawingPort& port, const Rectangle& client, PointVH origin);

/// The hooks of the drawing layer.
ErrorCode noticeWindowChange(DrawingPort* port);
void updateAllVisibleRegions();

void copyNativeRegion(platform::HRGN from, ScanRegion** to);

/// A child of the window draws through its port from now on, or with null none does. Answers which
/// one did before.
platform::HWND setDrawingChild(ToolboxWindow* window, platform::HWND child);

// ---- Update regions

/// Adds what the window system wants painted.
void takeNativeUpdateRegion(ToolboxWindow* window);
/// A hook of the drawing layer. The area loses what letters have spoilt: the client is to draw
/// that.
void notePixelsMoved(DrawingPort* port, ScanRegion** area, std::int16_t dh, std::int16_t dv);
/// In local coordinates.
void invalidateInWindow(ToolboxWindow* window, const Rectangle& area);

/// Whether a part of the client area is all drawn anew in an update that is under way.
bool isBeingUpdated(const ToolboxWindow* window, const Rectangle& part);

/// The window has a new visible region: an update that is under way cuts it down, and must not put
/// the old one back.
void noteNewVisibleRegion(ToolboxWindow* window);
/// The window goes away, or all do.
void forgetUpdateOf(ToolboxWindow* window);
void abandonUpdate();

}  // namespace lumenfold
