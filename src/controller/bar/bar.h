// The bar and the badge on the screen. Nothing of the bar is drawn while it is hidden.
#pragma once

#include <functional>

#include "controller/state.h"

namespace lumenfold::controller {

TimeLine timeLineOf(const Controller& c);
std::int16_t volumeOf(const Controller& c);
bool isInBar(Controller& c, PointVH point);
Part partAt(Controller& c, PointVH point);

/// Finds the places of all parts. A bar that has moved is built anew.
void layOut(Controller& c);
/// The same, and builds and invalidates it in any case.
void renewBar(Controller& c);
void invalidateBar(const Controller& c);

/// The screen with the fewest colours under the bar, or null.
GraphicsDevice** deviceUnderBar(const Controller& c);
/// Makes colours, patterns and buffer for the screen and the system's colours as they are now.
void rebuildBar(Controller& c);
/// True when it was for the screen's sake.
bool rebuildBarIfStale(Controller& c);

/// The window keeps what it shows.
void repaintBuffer(Controller& c);
void drawBar(Controller& c);
void drawPart(Controller& c, Part part);
void drawPressed(Controller& c, Part part, bool pressed);
/// At the current time, with the chapter's name. Only what has changed is drawn.
void drawThumb(Controller& c);
/// Lets a routine paint an area of the bar into the current port.
void paintInBar(Controller& c, const Rectangle& area, const std::function<void()>& paint);

/// After an idle: draws what is due.
void refreshBar(Controller& c);
void postponeRefresh(Controller& c);

// The badge stands for a hidden bar while the movie is stopped.
void updateBadge(Controller& c);
Region badgeRegion(const Controller& c, const Rectangle& place);
void drawBadgeIn(const Controller& c, DrawingPort* port, const Rectangle& place);
std::int32_t drawBadge(Controller& c, ScanRegion** display, ScanRegion*** out);
void zoomOutline(const Controller& c, const Rectangle& from, const Rectangle& to);

}  // namespace lumenfold::controller
