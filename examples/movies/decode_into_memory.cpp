// Decodes a movie frame by frame into memory of the program's own, as a game does that makes
// textures of its films. No window opens. Every 25th frame goes on a contact sheet.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <cstdio>
#include <vector>

#include "support/film.h"

using namespace lumenfold;
using examples::check;
using platform::desktop::Image;

static void addToSheet(Image& sheet, const Image& frame, int place) {
  const int left = place % 4 * frame.width / 2, top = place / 4 * frame.height / 2;
  sheet.height = top + frame.height / 2;
  sheet.pixels.resize(sheet.width * sheet.height);
  for (int y = 0; y < frame.height / 2; ++y)
    for (int x = 0; x < frame.width / 2; ++x)
      sheet.pixels[(top + y) * sheet.width + left + x] = frame.at(2 * x, 2 * y) & 0xFFFFFF;
}

int main(int count, char** arguments) {
  check(LibraryInitialize(startWithoutSound), "The library doesn't start");
  check(RegisterMovieClient(), "The library takes no client");
  const Movie movie = examples::openMovie(count > 1 ? arguments[1] : examples::sampleFilm());

  Rectangle box;
  MovieGetBox(movie, &box);
  OffsetRectangle(&box, -box.left, -box.top);
  MovieSetBox(movie, &box);
  Image frame{box.right, box.bottom, std::vector<std::uint32_t>(box.right * box.bottom)};
  DrawingPort* world = nullptr;
  check(NewOffscreenWorldExtended(&world, pixelFormat::bgra, &box, nullptr, nullptr, 0,
                                  frame.pixels.data(), 4 * frame.width),
        "The movie has no picture");
  MovieSetPortAndDevice(movie, world, nullptr);

  Image sheet{.width = 2 * frame.width};
  int frames = 0;
  for (TimeValue time = 0; time >= 0; ++frames) {
    MovieSetTimeValue(movie, time);
    TaskMovies(movie, 0);  // draws the frame of that time
    check(MovieGetTrackIdleError(movie, nullptr), "A frame can't be decoded");
    if (frames % 25 == 24) addToSheet(sheet, frame, frames / 25);
    MovieFindNextBoundary(movie, boundaryOfSample, 1, &visualCharacteristic, time, fixedOne, &time,
                          nullptr);
  }
  std::printf("Decoded %d frames of %d x %d\n", frames, frame.width, frame.height);
  if (platform::desktop::savePng("contact_sheet.png", sheet)) std::puts("Saved contact_sheet.png");

  MovieDispose(movie);  // before the world that it draws into
  DisposeOffscreenWorld(world);
  LibraryTerminate();
}
