// The window's palette follows the movie's colours: the samples of a track that a visual one refers
// to as 'ctab', else the movie's own table. Nothing happens without the flag useWindowPalette.
#pragma once

#include "controller/state.h"

namespace lumenfold::controller {

/// Applies the colours of the current time too.
void findPaletteTrack(Controller& c);
/// True when the time has reached other colours, which now apply.
bool followPaletteTrack(Controller& c);
/// Disposes of the table. Null: the screen's usual colours.
void setColorTable(Controller& c, ColorLookupTable** table);
void removePalette(Controller& c);

}  // namespace lumenfold::controller
