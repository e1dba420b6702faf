// The controller's side of time: playing, stepping, looping, selecting and loading.
#pragma once

#include <lumenfold/movies.h>

#include "controller/state.h"

namespace lumenfold::controller {

std::vector<Track> tracksOf(Movie movie);
bool hasCharacteristic(Track track, FourCharacterCode characteristic);
bool anyTrackHas(Movie movie, FourCharacterCode characteristic);

/// Reads time scale, duration, sound and play segment anew.
void readMovieFacts(Controller& c);

TimeValue currentTime(const Controller& c);
FixedPoint preferredRate(const Controller& c);
Span selectionOf(const Controller& c);
/// Brings the play button up to date too.
bool isPlaying(Controller& c);

// These go through the actions of the same meaning.
void goTo(Controller& c, TimeValue time);
void stop(Controller& c);
void selectBetween(Controller& c, TimeValue from, TimeValue to);
void deselect(Controller& c);

/// From now on the movie selects what it plays, for as long as shift is down.
void anchorSelection(Controller& c);
/// The next end of the selection or the movie in a direction.
TimeValue nextLandmark(const Controller& c, int direction);

/// Gives the movie the play segment that selection and loading ask for.
void updateSegment(Controller& c);
/// Until the next update, all that is loaded can be reached.
void openSegment(Controller& c);
void setUpLooping(Controller& c);
/// Leaves nothing of the controller's with the movie.
void releasePlayback(Controller& c);

// The actions themselves
void play(Controller& c, FixedPoint rate);
void playIfReady(Controller& c);
void serviceMovie(Controller& c);
void goToTime(Controller& c, const ScaledTime& time);
void step(Controller& c, int count);
void setSelectionStart(Controller& c, const ScaledTime& start);
void setSelectionDuration(Controller& c, const ScaledTime& duration);
void checkLoadedTime(Controller& c);
void noteLoadedTime(Controller& c, TimeValue loaded);

}  // namespace lumenfold::controller
