// The movie in its window: taking it on, placing it, and following its changes.
#pragma once

#include "controller/state.h"

namespace lumenfold::controller {

// The requests of the same meaning
std::int32_t setMovie(Controller& c, Movie movie, DrawingPort* window, PointVH topLeft);
std::int32_t setAttached(Controller& c, bool attached);
std::int32_t setPort(Controller& c, DrawingPort* window);
std::int32_t setVisible(Controller& c, bool visible);
std::int32_t position(Controller& c, const Rectangle* movie, const Rectangle* bar,
                      std::uint32_t flags);
std::int32_t movieChanged(Controller& c, Movie movie);
std::int32_t getBoundsRect(Controller& c, Rectangle* out);
std::int32_t setBoundsRect(Controller& c, const Rectangle* bounds);
ScanRegion** getWindowRegion(Controller& c, DrawingPort* window);
std::int32_t setClip(Controller& c, ScanRegion** controller, ScanRegion** movie);
std::int32_t getClip(Controller& c, ScanRegion*** controller, ScanRegion*** movie);
std::int32_t invalidate(Controller& c, DrawingPort* window, ScanRegion** region);

Rectangle boxOf(Movie movie);
/// What the movie covers at any time, without its frame and the controller's clips.
Region wholeDisplayOf(const Controller& c);
/// Keeps the movie within the clips and off the badge.
void applyClips(Controller& c);

/// Asks for an update, if the port is a window and the client lets the controller.
void invalidateIn(const Controller& c, DrawingPort* window, ScanRegion** area);
bool needsUpdate(const DrawingPort* window);
/// Draws the controller's share of an update; true when nothing is left for the client.
bool updateWindow(Controller& c, DrawingPort* window);
void drawWindow(Controller& c, DrawingPort* window);

}  // namespace lumenfold::controller
