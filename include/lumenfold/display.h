// The screen: how its pixels are reached, and the native objects behind ports.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

namespace platform {  // <lumenfold/platform/direct_draw.h>
class IDirectDraw;
class IDirectDrawSurface;
}  // namespace platform

// ---- Direct access. Whoever reads or writes the screen's memory does it between begin and end.

/// What BeginScreenAccess answers. After the first four there is access to the pixels all the same.
inline constexpr ErrorCode windowMovedNotice = -8981, windowResizedNotice = -8982,
                           windowUncoveredNotice = -8983, noNativeWindowNotice = -8984,
                           surfaceLostError = -8985, surfaceRefusedError = -8980;

/// Calls nest. Each wants an end, whatever it answers: other threads' calls wait for the last one.
inline constexpr Operation<0x1e, 221, ErrorCode(DrawingPort*)> BeginScreenAccess;
inline constexpr Operation<0x1e, 222, ErrorCode(DrawingPort*)> EndScreenAccess;
/// Begin and end at once: notices a screen that has changed.
inline constexpr Operation<0x1e, 225, ErrorCode(DrawingPort*)> CycleScreenAccess;

// ---- A client's own DirectDraw

/// Flags of UseClientDirectDrawSurface.
inline constexpr std::uint32_t surfaceNeedsNoLock = 1, surfaceKeepsVisibleRegion = 2;

/// The main screen is drawn through the client's surface from now on, until it is lost.
/// memoryFullError when it can't be; the surface is then forgotten.
inline constexpr Operation<0x17, 3,
                           ErrorCode(platform::IDirectDrawSurface* surface, std::uint32_t flags)>
    UseClientDirectDrawSurface;
/// Made on first use; noDirectDrawError when it can't be.
inline constexpr Operation<0x17, 4, ErrorCode(platform::IDirectDraw** object)> GetDirectDrawObject;
/// The client's object is never released; null goes back to the library's own.
inline constexpr Operation<0x17, 14, ErrorCode(platform::IDirectDraw* object)> SetDirectDrawObject;

// ---- Native objects behind a port's pixels; null when there are none

inline constexpr Operation<0x17, 7, void*(DrawingPort*)> GetPortMemoryDC;
inline constexpr Operation<0x17, 8, void*(DrawingPort*)> GetPortDIBSection;
/// The colours last shown on an 8-bit screen.
inline constexpr Operation<0x17, 9, ColorLookupTable**(DrawingPort*)> GetPortRealisedColorTable;

}  // namespace lumenfold
