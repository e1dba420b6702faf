/*
 * Picks the colour table that suits the movie's current time and turns it into the window's
 * palette. findPaletteTrack comes first and remembers the track that holds the tables;
 * followPaletteTrack is then asked again as time passes, and reads a new table when the time
 * leaves the remembered sample. Both send the table through the controller's setColorTable action,
 * so that the filter is offered it. removePalette takes the palette from the window and forgets
 * the track and the sample.
 */
#include "controller/tracks/palettes.h"

#include <lumenfold/media.h>
#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/palettes.h>
#include <lumenfold/track_references.h>
#include <lumenfold/tracks.h>

#include "controller/bar/bar.h"
#include "controller/playback.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold::controller {
namespace {

bool usesPalette(const Controller& c) {
  return c.movie && c.display.window && c.has(controllerFlag::useWindowPalette);
}

// Here just the first 'ctab' reference of a track is tried; if it leads nowhere, the search moves
// on to the next visual track.
Track paletteTrackOf(Movie movie) {
  for (const Track track : tracksOf(movie)) {
    if (!TrackIsEnabled(track) || !hasCharacteristic(track, visualCharacteristic)) continue;
    if (TrackCountReferences(track, "ctab"_4cc) == 0) continue;
    if (const Track colors = TrackGetReference(track, "ctab"_4cc, 1)) return colors;
  }
  return nullptr;
}

// The end of the movie lies in no sample, so the time is held one unit before it: with a duration
// of 600, time 600 is looked up as 599. A negative result means that the track has nothing there.
TimeValue paletteMediaTime(const Controller& c) {
  return TrackMapToMediaTime(std::min(currentTime(c), c.duration - 1), c.palette.track);
}

/// Null where the track has none, or a damaged one.
ColorLookupTable** readPaletteSample(Controller& c) {
  const TimeValue time = paletteMediaTime(c);
  const OwnedHandle data(AllocateHandle(0));
  Span sample;
  c.palette.sample.reset();
  if (time < 0 || !data) return nullptr;
  const ErrorCode error = MediaGetSample.clearingError(
      TrackGetMedia(c.palette.track), data, 0, nullptr, time, &sample.start, &sample.duration,
      nullptr, nullptr, 1, nullptr, nullptr);
  if (error != noError) return nullptr;
  // Kept before the table is parsed, so that a damaged table isn't read again while the time stays
  // inside its sample.
  c.palette.sample = sample;
  // The reader works on the bytes in place, so the handle must not move while the color table is
  // allocated.
  LockHandle(data);
  BigEndianReader in(bytesOf(data));
  return readColorTable(in);
}

void applyCurrentColors(Controller& c) {
  ColorLookupTable** table = nullptr;
  if (c.palette.track) {
    table = readPaletteSample(c);
  } else {
    MovieGetColorTable(c.movie, &table);
  }
  perform(c, action::setColorTable, table);
}

ColorLookupTable** usualColors(const Controller& c) {
  constexpr std::uint16_t deepestIndexed = 8;
  // Screens deeper than 8 bits share the table for 8, while a 4-bit screen gets the one for 4.
  // Without a colour screen under the bar there is no table.
  GraphicsDevice** device = deviceUnderBar(c);
  if (!device || !TestDeviceFlag(device, deviceFlag::color)) return nullptr;
  return GetColorTableResource(std::min((*(*device)->map)->pixelSize, deepestIndexed));
}

/// Null takes the window's palette away.
void replacePalette(DrawingPort* window, ColorPalette** palette) {
  constexpr auto updatesAllWindows = static_cast<std::int16_t>(0xE000);
  // The old palette is fetched before the new one replaces it, and freed only when the window no
  // longer uses it.
  ColorPalette** before = GetPortPalette(window);
  SetPortPaletteUpdates(window, palette, updatesAllWindows);
  if (palette) ActivatePortPalette(window);
  if (before) FreeColorPalette(before);
}

}  // namespace

void findPaletteTrack(Controller& c) {
  c.palette.track = usesPalette(c) ? paletteTrackOf(c.movie) : nullptr;
  if (usesPalette(c)) applyCurrentColors(c);
}

bool followPaletteTrack(Controller& c) {
  if (!c.palette.track) return false;
  const TimeValue time = paletteMediaTime(c);
  const std::optional<Span> sample = c.palette.sample;
  // With a sample from 0 to 100, time 99 changes nothing and time 100 reads again. Without a
  // sample, nothing is read as long as the time stays in a gap.
  if (sample ? time >= sample->start && time < sample->end() : time < 0) return false;
  applyCurrentColors(c);
  return c.palette.sample != sample;
}

void setColorTable(Controller& c, ColorLookupTable** table) {
  constexpr std::uint16_t entryUsage = 0x1700 | paletteUsage::tolerant;
  if (!c.has(controllerFlag::useWindowPalette)) return;  // the table stays the client's
  // Takes ownership at once, so the table is disposed of on each of the returns below.
  OwnedColorTable colors(table);
  if (!usesPalette(c)) return;
  if (!colors) colors.reset(usualColors(c));
  // Tells whether a table was given, not whether the usual colours filled in for it.
  c.palette.applied = table != nullptr;
  if (!colors) return;
  // A table stores its last index, not its count: 255 there makes 256 entries.
  ColorPalette** palette =
      ColorPaletteNew(coordinateOf((*colors)->lastIndex + 1), nullptr, paletteUsage::tolerant, 0);
  if (!palette) return;
  ColorTableToPalette(colors.get(), palette, entryUsage, 0);
  replacePalette(c.display.window, palette);
}

void removePalette(Controller& c) {
  // Needs the movie and the window still in place, so it must run before they are let go.
  if (usesPalette(c)) replacePalette(c.display.window, nullptr);
  c.palette = {};
}

}  // namespace lumenfold::controller
