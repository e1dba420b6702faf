// What the drawing layer's own folders need of ports beyond the public operations.
#pragma once

#include <lumenfold/ports.h>

#include <algorithm>

#include "drawing/ports/drawing_state.h"
#include "frame/threads/current_port_scope.h"
#include "frame/threads/threads.h"

namespace lumenfold {

/// Neither null nor the mark of a thread that has set none.
inline bool isPort(const DrawingPort* port) {
  return port && port != unsetForThread<DrawingPort>();
}

/// Of a port that somebody has kept: whether it has not gone away meanwhile.
inline bool portIsThere(const DrawingPort* port) {
  return std::ranges::count(drawingState().ports, port) != 0;
}

/// The port that is meant: all ones, which a thread without a port of its own reads, stand for the
/// default port. Null when there is none.
template <typename Port>
Port* meantPort(Port* given) {
  if (given == unsetForThread<Port>()) given = globals().defaultPort;
  return isPort(given) ? given : nullptr;
}

/// The calling thread's current port; the default port when it has set none.
inline DrawingPort* currentPort() { return meantPort(threadCurrentPort()); }

template <auto Routine, typename R, typename... Parameters>
R runOnCurrentPort(Parameters... arguments) {
  DrawingPort* port = currentPort();
  if (port) return Routine(*port, arguments...);
  return R();
}
template <auto Routine, typename R, typename... Parameters>
constexpr auto portRoutine(R (*)(DrawingPort&, Parameters...)) {
  return &runOnCurrentPort<Routine, R, Parameters...>;
}
/// The routine of an operation that works on the current port; nothing while there is none.
template <auto Routine>
inline constexpr auto onPort = portRoutine<Routine>(Routine);

/// Whatever a client may pass as a bitmap (a bitmap, a pixel map, a port's bitmap field) as the
/// record with the pixels; it is a PixelMap when isPixelMap says so.
inline const BitmapRecord* resolvePortBitmap(const BitmapRecord* any) {
  if ((any->rowBytes & colorPortVersion) != colorPortVersion) return any;
  return *reinterpret_cast<const ColorPortPixels*>(any)->map;
}
inline bool isPixelMap(const BitmapRecord& resolved) { return resolved.rowBytes & pixelMapFlag; }

/// The pixels that a port draws into.
inline const BitmapRecord* pixelsOf(const DrawingPort& port) {
  return resolvePortBitmap(&port.bitmap);
}

/// Whether any kind of bitmap has the screen's pixels.
inline bool isOnScreen(const BitmapRecord* any) {
  return resolvePortBitmap(any)->base == globals().screenBase;
}

enum class PatternField { pen, back, fill };
inline constexpr PatternField patternFields[] = {PatternField::pen, PatternField::back,
                                                 PatternField::fill};

/// Where a colour port keeps the pattern.
inline PixelPattern**& pixelPatternOf(DrawingPort& port, PatternField field) {
  return field == PatternField::pen    ? port.penPixelPattern
         : field == PatternField::back ? port.backPixelPattern
                                       : port.fillPixelPattern;
}

/// Puts a pattern into a port, one-bit or colour; the standard way for pen, background and fills.
void setPatternField(DrawingPort& port, PatternField field, const BitPattern8& pattern);
void setPatternField(DrawingPort& port, PatternField field, PixelPattern** pattern);

}  // namespace lumenfold
