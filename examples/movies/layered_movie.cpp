// Makes a movie of three video tracks in memory and plays it: a sunrise at the back; a dial that is
// enlarged, cut round and away for a while; and in front a title, blended with both.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>

#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>

#include "support/showing.h"

using namespace lumenfold;

namespace {

// Draws 45 frames for each of three tracks offscreen, stores them uncompressed in memory, and
// leaves it to the movie to combine the tracks while it plays. addVideo does the work the tracks
// share and takes the drawing function as a parameter; addTracks then sets places, clip, gap and
// blending. The drawing functions paint into the current port, so addVideo makes its world current
// before it calls them. The media name no data reference of their own, so main has to give the
// movie a default one before it calls addTracks.
constexpr int frameCount = 45;
constexpr TimeValue second = defaultMovieTimeScale, frameDuration = second / 15;

void check(std::int32_t error, const char* what) {
  if (error == noError) return;
  std::fprintf(stderr, "%s: error %d\n", what, error);
  std::exit(1);
}

Rectangle at(int left, int top, int width, int height) {
  Rectangle place;
  SetRectangle(&place, left, top, left + width, top + height);
  return place;
}

/// From 0xRRGGBB `from` at 0 to `to` at 1.
RGBTriple mix(int from, int to, double part) {
  // The factor 257 stretches 8 bits over 16 without a gap at the top: 255 becomes 65535, and 0
  // stays 0.
  const auto channel = [=](int shift) {
    return static_cast<std::uint16_t>(
        257 * ((from >> shift & 255) * (1 - part) + (to >> shift & 255) * part));
  };
  return {channel(16), channel(8), channel(0)};
}

void paint(void (*shape)(const Rectangle*), Rectangle place, RGBTriple color) {
  SetForegroundRGB(&color);
  shape(&place);
}

// ---- What the tracks show, as time goes from 0 to 1

void drawSunrise(double time) {
  // One row at a time makes the gradient. The lowest row goes about 55 percent of the way to
  // orange at time 0, and nearly all of it at time 1.
  for (int y = 0; y < 225; ++y) {
    const double low = y / 225.0;
    paint(PaintRectangle, at(0, y, 400, 1), mix(0x1B2A5E, 0xFFB36B, low * (0.55 + 0.45 * time)));
  }
  paint(PaintOvalShape, at(70 + int(70 * time), 140 - int(105 * time), 64, 64),
        mix(0xFF6A3D, 0xFFF3B0, time));
  // The hills follow the sun so that they hide its lower part at the start. Both are larger than
  // what shows of them; the edge of the frame cuts them off.
  paint(PaintOvalShape, at(130, 135, 400, 240), mix(0x2C2F55, 0x6E8B6B, time));
  paint(PaintOvalShape, at(-140, 160, 420, 220), mix(0x171A33, 0x3C6048, time));
}

void drawDial(double time) {
  const Rectangle face = at(4, 4, 56, 56);
  paint(PaintRectangle, at(0, 0, 64, 64), mix(0xF4EFE6, 0, 0));
  paint(PaintOvalShape, face, mix(0x27405F, 0, 0));
  const RGBTriple passed = mix(0x3CC6C0, 0xF2545B, time);
  SetForegroundRGB(&passed);
  // Degrees grow with the time: frame 22 of 0 to 44 has time 0.5 and gets 180, and the last frame
  // gets the full 360.
  PaintArcShape(&face, 0, static_cast<std::int16_t>(360 * time));
}

void drawTitle(double time) {
  // One world serves all frames, so the strip has to be painted over first, or the title's earlier
  // positions would remain.
  paint(PaintRectangle, at(0, 0, 400, 44), {});
  const RGBTriple white = mix(0xFFFFFF, 0, 0);
  SetForegroundRGB(&white);
  SetPortTextMode(sourceOr);
  SetPortTextFace(boldFace);
  SetPortTextSize(22);
  MovePenTo(static_cast<std::int16_t>(20 + 150 * time), 30);
  DrawStringNative(CountedString("Good morning"));
}

// ---- The movie

/// Draws every frame in a world, and adds the world's pixels as an uncompressed sample.
Track addVideo(Movie movie, int width, int height, std::int16_t layer, void (*draw)(double time)) {
  const Rectangle bounds = at(0, 0, width, height);
  DrawingPort* world = nullptr;
  check(NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0), "a world");
  SetCurrentPortAndDevice(world, nullptr);
  PixelMap** pixels = GetOffscreenPixelMap(world);
  LockOffscreenPixels(pixels);
  ImageDescription** description = nullptr;
  check(NewDescriptionForPixMap(pixels, &description), "describing the frames");
  // The size counts whole rows as they lie in memory, with any padding at their ends, which width
  // times four would miss.
  const std::int32_t size = height * (*pixels)->bytesPerRow();
  const Handle frame = AllocateHandle(size);

  const Track track = MovieNewTrack(movie, width * fixedOne, height * fixedOne, 0);
  const Media media = TrackNewMedia(track, videoMediaType, second, nullptr, 0);
  check(MediaOpenDataHandlers(media), "opening the media");
  for (int i = 0; i < frameCount; ++i) {
    // Dividing by 44, not 45, lets the last frame reach exactly 1.
    draw(i / (frameCount - 1.0));
    SetHandleBytes(GetOffscreenPixelsAddress(pixels), frame, size);
    check(
        MediaAddSample(media, frame, 0, size, frameDuration, asHandle(description), 1, 0, nullptr),
        "adding a frame");
  }
  check(MediaCloseDataHandlers(media), "closing the media");
  // Samples in the media don't show by themselves; this puts all of them into the track from its
  // start, at normal speed.
  check(TrackInsertMedia(track, 0, 0, MediaGetDuration(media), fixedOne), "showing the media");
  TrackSetLayer(track, layer);

  DestroyHandle(frame);
  DestroyHandle(asHandle(description));
  DisposeOffscreenWorld(world);
  return track;
}

void place(Track track, FixedPoint scale, std::int16_t left, std::int16_t top) {
  TransformMatrix matrix = identityMatrix;
  // Scaling comes before moving, or the offset would be scaled as well: the dial's 64 pixels
  // become 128, and then its corner goes to 320, 70.
  ScaleMatrixAbout(&matrix, scale, scale, 0, 0);
  OffsetMatrix(&matrix, toFixed(left), toFixed(top));
  TrackSetMatrix(track, &matrix);
}

void clipToOval(Track track, Rectangle oval) {
  ScanRegion** clip = NewEmptyRegion();
  // While the region is recorded, framing an oval adds its outline to the region and draws
  // nothing.
  StartRegionRecording();
  FrameOvalShape(&oval);
  StopRegionRecording(clip);
  TrackSetClipRegion(track, clip);
  DisposeRegionHandle(clip);
}

void addTracks(Movie movie) {
  // The lower the layer, the nearer the front: the sunrise has 2, the dial 1 and the title 0.
  addVideo(movie, 400, 225, 2, drawSunrise);

  const Track dial = addVideo(movie, 64, 64, 1, drawDial);
  place(dial, 2 * fixedOne, 320, 70);
  // The oval is measured in the track's own 64 pixels, not in the 128 it covers in the movie. It
  // takes away the pale corners.
  clipToOval(dial, at(0, 0, 64, 64));
  // Deleting the middle second moves the last one forward; the empty segment pushes it back. So
  // the dial shows frames 0 to 14, nothing for a second, then frames 30 to 44 in step with the
  // other tracks.
  check(TrackDeleteSegment(dial, second, second), "cutting");
  check(TrackInsertEmptySegment(dial, second, second), "leaving a gap");

  const Track title = addVideo(movie, 400, 44, 0, drawTitle);
  place(title, fixedOne, 0, 165);
  // 0xA000 of 0xFFFF is about 62 percent for the title; what lies behind keeps the rest.
  const RGBTriple weight{0xA000, 0xA000, 0xA000};
  check(MediaHandlerSetGraphicsMode(TrackGetMediaHandler(title), blendMode, &weight), "blending");
}

/// Without somebody who watches, a picture is saved in every second of the movie.
void play(Movie movie, bool watched) {
  std::optional<platform::StoppedClock> quickly;  // on a stopped clock, sleeping takes no time
  if (!watched) quickly.emplace();
  check(MovieStart(movie), "starting");
  for (int saved = 0; !MovieIsDone(movie); SleepAndPumpMessages(10, 0)) {
    TaskMovies(movie, 0);
    check(MovieGetTrackIdleError(movie, nullptr), "playing");
    // The pictures fall in the middle of each second, at 0.5, 1.5 and 2.5, and are numbered from
    // 1.
    if (!watched && MovieGetTime(movie, nullptr) >= saved * second + second / 2)
      examples::savePicture("layered_movie_" + std::to_string(++saved));
  }
}

}  // namespace

int main() {
  platform::desktop::setMode({.width = 496, .height = 273});
  check(LibraryInitialize(0), "starting the library");
  check(RegisterMovieClient(), "registering");
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  const RGBTriple wall = mix(0x20232B, 0, 0);
  SetBackgroundRGB(&wall);
  EraseRectangle(&screen.portRect);

  const Movie movie = MovieNew(0);  // in the current port, with its background
  Handle samples = AllocateHandle(0), reference = nullptr;
  // The reference contains the handle's own value, a pointer's worth of bytes, and not the
  // samples.
  NewHandleFromBytes(&samples, &reference, sizeof samples);
  check(MovieSetDefaultDataRef(movie, reference, handleReferenceType), "a place for samples");
  addTracks(movie);
  Rectangle box;
  MovieGetBox(movie, &box);
  // The dial reaches to 320 + 128 = 448, and the sunrise is 225 high, so a margin of 24 on every
  // side fills the desktop of 496 by 273.
  OffsetRectangle(&box, 24, 24);
  MovieSetBox(movie, &box);

  play(movie, platform::desktop::hasDisplay());
  MovieDispose(movie);
  ReleaseColorDrawingPort(&screen);
  LibraryTerminate();
}
