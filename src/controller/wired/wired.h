// The mouse among the objects of wired tracks, and the actions with which they answer.
#pragma once

#include "controller/state.h"

namespace lumenfold::controller {

/// Finds the wired tracks, and forgets objects whose track has gone.
void wireUp(Controller& c);
void unwire(Controller& c);

/// Ends a press whose button is up, and tells objects that the pointer enters or leaves.
void followWiredObjects(Controller& c);
/// True when an object has taken the click.
bool pressWiredObject(Controller& c, PointVH point);
/// At a point of the screen.
void releaseWiredObject(Controller& c, PointVH global);

void runEventActions(Controller& c, const WiredActionRequest& event);
std::int32_t runWiredAction(Controller& c, const WiredActionRequest& request);
void openWebAddressIn(Handle text);

}  // namespace lumenfold::controller
