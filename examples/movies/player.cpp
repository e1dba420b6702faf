// A movie player: a window, a movie, its controller, and a loop that hands events to that.
//
//   player [FILE]
//
// Space plays and pauses, the arrows step and change the volume, escape ends it.

#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "support/film.h"
#include "support/viewer.h"

using namespace lumenfold;

namespace {

constexpr Rectangle sizeLimits{.top = 60, .left = 120, .bottom = 2000, .right = 2000};

[[noreturn]] void giveUp(const std::string& path, const char* why) {
  std::fprintf(stderr, "%s %s.\n", path.c_str(), why);
  std::exit(EXIT_FAILURE);
}

/// Files are named in UTF-8, and titles are texts of code page 1252. Both have the Latin letters in
/// the same places, but for these.
std::string titleFor(const std::filesystem::path& file) try {
  constexpr std::u32string_view from0x80 = U"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";
  std::string title;
  for (const char32_t each : file.filename().u32string()) {
    const std::size_t place = from0x80.find(each);
    const char32_t code = place < from0x80.size() ? 0x80 + place : each;
    title += code <= 0xFF ? static_cast<char>(code) : '?';
  }
  return title;
} catch (const std::filesystem::filesystem_error&) {  // named in something else
  return file.filename().string();
}

/// It draws into the current port.
Movie openMovie(const std::string& path) {
  FileSpec spec;
  FileReference file = 0;
  Movie movie = nullptr;
  if (MakeFileSpec(0, 0, CountedString(std::filesystem::absolute(path).string()), &spec) != noError)
    giveUp(path, "can't be found");
  if (MovieFileOpen(&spec, &file, FilePermission::read) != noError) giveUp(path, "can't be opened");
  const ErrorCode error = MovieNewFromFile(&movie, file, nullptr, nullptr,
                                           newMovieActive | newMovieWithoutAsking, nullptr);
  MovieFileClose(file);
  if (error != noError || !movie) giveUp(path, "is damaged, or is not a movie");

  // A first turn shows whether its tracks can be played.
  MoviePreroll(movie, 0, 0);
  TaskMovies(movie, 0);
  if (MovieGetDuration(movie) == 0 || MovieGetTrackIdleError(movie, nullptr) != noError)
    giveUp(path, "is a movie that can't be played");
  return movie;
}

/// The controller's filter: the window follows its size.
bool fitWindow(InstanceReference controller, std::int16_t action, Word, Word window) {
  if (action != controllerAction::sizeChanged) return false;
  Rectangle bounds;
  MovieControllerGetBoundsRect(controller, &bounds);
  SizeWindowRecord(fromWord<ToolboxWindow*>(window), bounds.right, bounds.bottom, true);
  return false;
}

/// The movie's own size, unless that is too narrow for the bar or too large for the screen.
Rectangle firstBox(Movie movie) {
  constexpr double margins = 120;
  Rectangle box;
  MovieGetBox(movie, &box);
  const double width = box.right - box.left, height = box.bottom - box.top;
  if (width <= 0 || height <= 0) return {};
  const Rectangle screen = (*GetMainScreenDevice())->rect;
  const double scale =
      std::min({std::max(sizeLimits.left / width, 1.0), (screen.right - margins) / width,
                (screen.bottom - margins) / height});
  return {.bottom = static_cast<std::int16_t>(std::max(height * scale, 1.0)),
          .right = std::max(static_cast<std::int16_t>(width * scale), sizeLimits.left)};
}

InstanceReference newController(Movie movie, ToolboxWindow* window) {
  const Rectangle box = firstBox(movie);
  const InstanceReference controller =
      MovieControllerNew(movie, &box, placeAtTopLeft | placeFilling);
  if (!controller) return 0;
  MovieControllerSetActionFilterWithRef(controller, fitWindow, toWord(window));
  MovieControllerPerformAction(controller, controllerAction::setSizeBoxBounds, toWord(&sizeLimits));
  MovieControllerPerformAction(controller, controllerAction::setKeysEnabled, true);
  MovieControllerPerformAction(controller, controllerAction::sizeChanged, 0);
  return controller;
}

/// While somebody holds the title bar, no event comes, but the window's timer runs. Its number is
/// the controller's.
void playOn(platform::HWND, std::uint32_t, std::uintptr_t controller, std::uint32_t) {
  MovieControllerIdle(static_cast<InstanceReference>(controller));
}

/// False when the user has had enough. No thread plays the movie: null events do.
bool handleNextEvent(InstanceReference controller) {
  constexpr Word escape = 27;
  ToolboxEvent event;
  EventGetNext(eventMask::all, &event);
  if (event.what == keyDownEvent && event.message == escape) return false;
  if (MovieControllerHandleEvent(controller, &event)) return true;
  if (event.what == updateEvent) {
    SetCurrentPort(event.window());
    WindowBeginUpdate(event.window());
    EraseRectangle(&event.window()->portRect);
    WindowEndUpdate(event.window());
  }
  ToolboxWindow* window = nullptr;
  return event.what != mouseDownEvent || FindWindowAtPoint(event.where, &window) != inCloseBox;
}

}  // namespace

int main(int count, char** arguments) {
  examples::Viewer viewer;
  examples::check(LibraryInitialize(0), "Starting the library");
  examples::check(RegisterMovieClient(), "Registering for movies");
  const std::string path = count > 1 ? arguments[1] : examples::sampleFilm();

  constexpr Rectangle place{40, 60, 280, 380};
  const CountedString title(titleFor(path));
  ToolboxWindow* window =
      CreateNativeWindow(nullptr, &place, title, false, windowFrame::titled, inFront, true, 0);
  SetCurrentPortAndDevice(window, nullptr);
  const Movie movie = openMovie(path);
  const InstanceReference controller = newController(movie, window);
  if (!controller) giveUp(path, "asks for a controller that isn't there");
  if (RectangleIsEmpty(&window->portRect)) giveUp(path, "has a size that can't be shown");
  ShowWindowRecord(window);
  platform::SetTimer(GetNativeWindowHandle(window), static_cast<std::uintptr_t>(controller), 20,
                     playOn);

  if (viewer.isReal())
    MovieControllerPerformAction(controller, controllerAction::prerollAndPlay, atPreferredRate);
  viewer.watch(controller, [&] {
    while (handleNextEvent(controller)) continue;
  });

  MovieControllerDispose(controller);
  MovieDispose(movie);
  DisposeWindowRecord(window);
  UnregisterMovieClient();
  LibraryTerminate();
}
