/*
 * Decides where the tracks of a movie draw, and keeps the offscreen buffer in which they are put
 * together. updateCompositionBuffer keeps, replaces or drops the buffer according to the screen,
 * its colours and the part of the movie that can be seen. For each drawing turn beginComposing
 * locks and erases the buffer, the tracks draw, and endComposing moves the result to the port and
 * unlocks it. A client's own world can stand in for the buffer, and is then neither replaced nor
 * disposed of by the update and release calls. When the buffer changes, the tracks are given their
 * new ports before the old world goes.
 */
#include "movie/display/composition.h"

#include <lumenfold/display.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/media.h>
#include <lumenfold/movies.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/transfers.h>

#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_formats.h"
#include "frame/memory.h"
#include "movie/core/record_operations.h"
#include "movie/core/telling_handlers.h"
#include "movie/display/display.h"

namespace lumenfold {
namespace {

// ---- Where a movie draws -----------------------------------------------------------------------

GraphicsDevice** deepestScreenUnder(const DrawingPort& port, const Rectangle& box) {
  // The box is in the port's coordinates, the screens are in global ones. If the pixel map's
  // bounds begin at -100, the port's 0 lies at global 100, and a box at 10 moves to 110.
  const Rectangle& origin = pixelsOf(port)->bounds;
  const Rectangle global = offset(box, -origin.left, -origin.top);
  GraphicsDevice** deepest = nullptr;
  // Only a greater depth replaces the screen found so far, so among equals the first in the list
  // wins. Null if the box meets no screen.
  for (GraphicsDevice** each = GetDeviceListHead(); each; each = (*each)->next)
    if (meet((*each)->rect, global) &&
        (!deepest || mapOf(each).pixelSize > mapOf(deepest).pixelSize))
      deepest = each;
  return deepest;
}

/// Under the track, or without one under the whole movie.
GraphicsDevice** targetDevice(MovieRecord& movie, const TrackRecord* track) {
  // A track without bounds covers nothing, so no device lies under it.
  if (!movie.port || (track && !track->display.bounds)) return nullptr;
  if (!isOnScreen(&movie.port->bitmap))
    return movie.device ? movie.device : GetOffscreenDevice(movie.port);
  // With a single screen the overlap isn't tested: that screen is the answer even for a movie
  // outside it. Only with several can the answer be none.
  GraphicsDevice** first = GetDeviceListHead();
  if (!first || !(*first)->next) return first;
  return deepestScreenUnder(*movie.port, track ? boxOf(track->display.bounds) : currentBox(movie));
}

std::int16_t depthOf(const PixelMap& map) { return static_cast<std::int16_t>(map.pixelSize); }

std::int16_t getTargetDepth(MovieRecord& movie, Track track, GraphicsDevice*** deviceOut) {
  if (movie.port && track) {
    // The track's own port goes first, then the movie's buffer, unless the track draws directly.
    // If that gives no colour port, the device under the track answers, with a depth of 0 when
    // there is none.
    const TrackDisplay& display = (*track)->display;
    DrawingPort* own =
        display.own.port || display.direct ? display.own.port : movie.composition.buffer.port;
    if (own && own->isColor()) {
      giveOut(deviceOut, GetOffscreenDevice(own));
      return depthOf(**own->color.map);
    }
  }
  GraphicsDevice** device = targetDevice(movie, track ? *track : nullptr);
  giveOut(deviceOut, device);
  return device ? depthOf(mapOf(device)) : std::int16_t{0};
}

// The seed changes with the contents of a colour table, so comparing two numbers is enough to
// notice other colours. Devices without a table all give 0.
std::uint32_t colorSeedOf(GraphicsDevice** device) {
  ColorLookupTable** colors = mapOf(device).colorTable;
  return colors ? (*colors)->seed : 0;
}

bool isActiveScreen(GraphicsDevice** device) {
  return device && hasFlag(**device, deviceFlag::screen) && hasFlag(**device, deviceFlag::listed);
}

// ---- The buffer --------------------------------------------------------------------------------

/// Nobody sees more of a film than its port and some room around that. Without the room there would
/// be a new buffer at each step of a scroll, and in a new one the tracks begin at their key frames.
Rectangle roomAround(const Rectangle& port) {
  // Rounds outwards to multiples of 256, also below zero: a port from -10 to 300 gets room from
  // -256 to 512. Scrolling within these steps leaves the room as it is.
  constexpr int step = 256;
  return rectangleOf(port.top & -step, port.left & -step, (port.bottom + step - 1) & -step,
                     (port.right + step - 1) & -step);
}

/// The film may lie outside the port just now.
Rectangle partToBuffer(const MovieRecord& movie, const Rectangle& composed) {
  const Rectangle part = intersection(composed, roomAround(movie.port->portRect));
  if (!isEmpty(part) || isEmpty(composed)) return part;
  // One pixel at the film's corner keeps a buffer in being while nothing shows. suits accepts it
  // as long as the film stays outside the port, and asks for a real one once it comes in.
  return {composed.top, composed.left, static_cast<std::int16_t>(composed.top + 1),
          static_cast<std::int16_t>(composed.left + 1)};
}

/// It holds what can be seen, and isn't from a larger window.
bool suits(const DrawingPort& buffer, const MovieRecord& movie, const Rectangle& composed) {
  const Rectangle& port = movie.port->portRect;
  // The buffer must contain what is seen and must itself lie within the present room. When a port
  // shrinks from 600 to 300 in width, its room goes from 768 to 512, so a buffer 768 wide no
  // longer suits.
  const Rectangle seen = intersection(composed, port), room = roomAround(port);
  return isEmpty(seen) || (enclosing(buffer.portRect, seen) == buffer.portRect &&
                           enclosing(buffer.portRect, room) == room);
}

FourCharacterCode bufferFormatFor(const PixelMap& screen) {
  const FourCharacterCode format = formatOf(screen);
  // On a screen with either of the two 24 formats the buffer is bgra; otherwise it has the
  // screen's own format.
  return format == 24 || format == pixelFormat::bgr24 ? pixelFormat::bgra : format;
}

/// Without a sequence the buffer is moved by a plain transfer.
ErrorCode startSequence(MovieRecord& movie, const Rectangle& bounds) {
  MovieComposition& composition = movie.composition;
  PixelMap** pixels = GetOffscreenPixelMap(composition.buffer.port);
  // At fewer than 8 bits a pixel there is no sequence, and moveBufferToPort uses the plain
  // transfer.
  if ((*pixels)->pixelSize < 8) return noError;
  LockOffscreenPixels(pixels);
  ImageDescription** description = nullptr;
  const ErrorCode error = NewDescriptionForPixMap(pixels, &description);
  UnlockOffscreenPixels(pixels);
  if (error) return error;
  TransformMatrix place = identityMatrix;
  // The sequence's image starts at 0, 0, so it has to be moved to where the buffer lies in the
  // port.
  OffsetMatrix(&place, toFixed(bounds.left), toFixed(bounds.top));
  Region clip = Region::empty();
  ImageSequence sequence = nullptr;
  // Failure here isn't reported, since the plain transfer still works. The composition takes over
  // the clip only together with a sequence; otherwise the clip is freed on return.
  if (clip &&
      !StartDecompressionSequence(&sequence, description, movie.port, movie.device, nullptr, &place,
                                  ditherCopy, clip, 0, normalQuality, CodecChoiceAny)) {
    composition.sequence = sequence;
    composition.sequenceClip = clip.release();
  }
  destroyRecord(description);
  return noError;
}

void endSequence(MovieComposition& composition) {
  // The sequence goes before the clip region that it was given.
  if (composition.sequence) DisposeImageSequence(std::exchange(composition.sequence, nullptr));
  replaceRegion(composition.sequenceClip);
}

ErrorCode makeBuffer(MovieRecord& movie, GraphicsDevice** screen, const Rectangle& bounds) {
  MovieComposition& composition = movie.composition;
  // Kept to be compared at the next update: another screen, or another seed on the same one, makes
  // the buffer out of date.
  composition.target = screen;
  composition.colorSeed = colorSeedOf(screen);
  DrawingPort* world = nullptr;
  // Having no memory for a world is no error either: the buffer stays empty and the tracks draw
  // into the port.
  if (NewOffscreenWithPixelFormat(&world, bufferFormatFor(mapOf(screen)), &bounds,
                                  mapOf(screen).colorTable, screen, worldUsesGivenDevice) ||
      !world)
    return noError;
  composition.buffer = {world, GetOffscreenDevice(world)};
  movie.display.fullRedraw = true;  // it holds nothing yet
  return startSequence(movie, bounds);
}

/// Handlers may hold on to a world until they are given another one, so it goes last.
void disposeBuffer(MovieRecord& movie, DrawingPort* world, bool tellTracks) {
  if (tellTracks) assignDrawingPorts(movie);
  if (world) DisposeOffscreenWorld(world);
}

// The world passes to the caller, who must dispose of it, but only after the tracks have another
// port. The sequence ends first because it reads from this world.
DrawingPort* takeBuffer(MovieComposition& composition) {
  endSequence(composition);
  return std::exchange(composition.buffer, {}).port;
}

void setClientWorld(MovieRecord& movie, DrawingPort* world, GraphicsDevice** device) {
  MovieComposition& composition = movie.composition;
  DrawingPort* old = takeBuffer(composition);
  // A world that a client gave earlier isn't ours to dispose of; only a buffer made here is.
  if (old == composition.clientWorld.port) old = nullptr;
  // A null world ends the client's part: both fields become empty, and the next update may make a
  // buffer again.
  composition.buffer = composition.clientWorld = {world, device};
  movie.display.fullRedraw = true;
  disposeBuffer(movie, old, composition.needed);
  forEachTrack(movie, [=](TrackRecord& track) {
    tellHandler(track.handler(), MediaHandlerSetCompositionWorld, world, device);
  });
}

ErrorCode setHints(MovieRecord& movie, std::int32_t hints) {
  // Setting the same hints again neither marks the movie as changed nor touches the buffer. A
  // negative value, which means the top bit is set, turns the buffer off.
  if (std::exchange(movie.composition.hints, hints) == hints) return noError;
  markChanged(movie);
  return updateCompositionBuffer(movie);
}

ErrorCode getHints(MovieRecord& movie, std::int32_t* out) {
  giveOut(out, movie.composition.hints);
  return out ? noError : parameterError;
}

void moveBufferToPort(MovieRecord& movie, PixelMap** pixels, const Rectangle& area) {
  const MovieComposition& composition = movie.composition;
  // With a composed region only that part is moved, because tracks that draw directly already have
  // their pixels in the port and would be painted over.
  ScanRegion** mask = composition.region ? composition.region : movie.display.visible;
  const PlainDrawingScope drawing({movie.port, movie.device});
  if (!composition.sequence)
    return TransferBits(&composition.buffer.port->bitmap, &movie.port->bitmap, &area, &area,
                        ditherCopy, mask);
  // The sequence keeps one clip region, refilled at each turn: the area, cut down to the mask if
  // there is one.
  SetRegionToRect(composition.sequenceClip, &area);
  if (mask) IntersectRegions(composition.sequenceClip, mask, composition.sequenceClip);
  SequenceSetClip(composition.sequence, composition.sequenceClip);
  // All rows of the buffer, not only those of the area: 240 rows of 1280 bytes give 307200. The
  // clip limits what reaches the port.
  const std::int32_t size = heightOf((*pixels)->bounds) * (*pixels)->bytesPerRow();
  RunDecompressionFrame(composition.sequence, GetOffscreenPixelsAddress(pixels), size, 0, nullptr,
                        nullptr);
}

/// A screen with other colours needs another buffer, and may suit other tracks.
ErrorCode updateDisplay(MovieRecord& movie) {
  MovieComposition& composition = movie.composition;
  // Without a buffer the device is null, so the comparison of colours is skipped.
  GraphicsDevice** device = composition.buffer.port ? targetDevice(movie, nullptr) : nullptr;
  if (device && colorSeedOf(device) != composition.colorSeed) {
    // The alternates are chosen first, since other tracks may need another buffer.
    if (movie.choosesAlternates && movie.alternateGroupCount) MovieSelectAlternates(movie.self);
    updateCompositionBuffer(movie);
  }
  if (!portIsThere(movie.port)) return noError;
  CycleScreenAccess(movie.port);  // more of its window may show since it was last drawn on
  return MovieRedrawRegion(movie.self, movie.port->visibleRegion);
}

ErrorCode assignPortOfMedia(MediaRecord& media, Movie) { return assignDrawingPort(trackOf(media)); }

constexpr Implementation operations[] = {
    reporting<MovieUpdateCompositionBuffer, updateCompositionBuffer>(),
    answering<MovieReleaseCompositionBuffer, releaseCompositionBuffer>(),
    answering<MovieSetClientCompositionWorld, setClientWorld>(),
    reporting<TrackAssignDrawingPort, assignPortOfMedia>(),
    reporting<MovieSetBufferHints, setHints>(),
    reporting<MovieGetBufferHints, getHints>(),
    answering<MovieGetTargetDepthAndDevice, getTargetDepth>(),
    reporting<MovieUpdateDisplay, updateDisplay>(),
};
const OperationList compositionOperations{operations};

}  // namespace

ErrorCode updateCompositionBuffer(MovieRecord& movie) {
  MovieComposition& composition = movie.composition;
  if (composition.clientWorld.port) return noError;
  const Rectangle box = currentBox(movie);
  // Before there is a composed region, the whole box of the movie stands in for it.
  const Rectangle composed = composition.region ? boxOf(composition.region) : box;
  GraphicsDevice** screen = targetDevice(movie, nullptr);
  // A buffer is made only for an active screen, so a movie that draws into an offscreen world has
  // none.
  const bool wanted = !isEmpty(composed) && isActiveScreen(screen) && composition.hints >= 0;
  const DrawingPort* present = composition.buffer.port;
  if (wanted && present && composition.target == screen &&
      composition.colorSeed == colorSeedOf(screen) && suits(*present, movie, composed))
    return noError;

  // From here until the tracks are told, their handlers still hold the old world, so it is only
  // set aside and disposed of at the end.
  DrawingPort* old = takeBuffer(composition);
  const ErrorCode error =
      wanted ? makeBuffer(movie, screen, partToBuffer(movie, composed)) : noError;
  // False only when a buffer was wanted and couldn't be made.
  composition.needed = !wanted || composition.buffer.port;
  if (!wanted) composition.bufferWanted = false;
  // Without a buffer before or after, the ports of the tracks haven't changed and nobody needs to
  // be told.
  disposeBuffer(movie, old, old || composition.buffer.port);
  return error;
}

bool bufferFitsPort(const MovieRecord& movie) {
  const MovieComposition& composition = movie.composition;
  // True also when there is nothing to judge: no composed region, no buffer, a client's world, or
  // no valid port.
  return !composition.region || !composition.buffer.port || composition.clientWorld.port ||
         !isPort(movie.port) || suits(*composition.buffer.port, movie, boxOf(composition.region));
}

void releaseCompositionBuffer(MovieRecord& movie, bool tellTracks) {
  MovieComposition& composition = movie.composition;
  // A client's world stays until the client takes it back through setClientWorld.
  if (composition.clientWorld.port || !composition.buffer.port) return;
  composition.needed = false;
  disposeBuffer(movie, takeBuffer(composition), tellTracks);
}

void beginComposing(MovieRecord& movie, const Rectangle& area) {
  const MovieComposition& composition = movie.composition;
  const CurrentPortScope port;
  if (composition.buffer.port) {
    // The pixels stay locked while the tracks draw, until endComposing unlocks them. The two calls
    // must come in pairs, with the same buffer in between.
    LockOffscreenPixels(GetOffscreenPixelMap(composition.buffer.port));
    SetCurrentPortAndDevice(composition.buffer.port, composition.buffer.device);
    eraseForMovie(movie, Region::of(area), nullptr);
  } else if (movie.port && composition.region) {
    // Tracks that draw directly are not asked to draw again, so their pixels must stay.
    SetCurrentPortAndDevice(movie.port, movie.device);
    eraseForMovie(movie, Region::copyOf(movie.display.visible),
                  Region::clipped(Region::of(area), composition.region));
  }
}

void endComposing(MovieRecord& movie, const Rectangle& area, bool tracksDrew) {
  if (!movie.composition.buffer.port) return;
  PixelMap** pixels = GetOffscreenPixelMap(movie.composition.buffer.port);
  // If no track drew, the port keeps what it shows, but the pixels must be unlocked all the same.
  if (tracksDrew && movie.port) moveBufferToPort(movie, pixels, area);
  UnlockOffscreenPixels(pixels);
}

DrawingDestination sharedDestination(const TrackRecord& track) {
  const MovieRecord& movie = movieOf(track);
  const bool buffered = movie.composition.buffer.port && !track.display.direct;
  return buffered ? movie.composition.buffer : DrawingDestination{movie.port, movie.device};
}

ErrorCode assignDrawingPort(TrackRecord& track) {
  if (!track.handler()) return noError;
  // A track's own port goes before the shared one, even while the movie has a buffer.
  const DrawingDestination to =
      track.display.own.port ? track.display.own : sharedDestination(track);
  track.display.current = to;
  // The flag is set when the track draws anywhere but in the movie's port, and cleared when it
  // returns there; the mask leaves the other flags alone.
  MediaSetFlags(track.media, to.port == movieOf(track).port ? 0 : mediaDrawsOutsideMoviePort,
                mediaDrawsOutsideMoviePort);
  return tellHandler(track.handler(), MediaHandlerSetPort, to.port, to.device);
}

void assignDrawingPorts(MovieRecord& movie) {
  // Also those that a snapshot may bring back: their port may be about to go.
  for (const Track track : std::vector(movie.allTracks)) assignDrawingPort(**track);
}

}  // namespace lumenfold
