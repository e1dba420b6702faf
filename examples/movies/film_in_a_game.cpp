// A program with a window and a message loop of its own, as a game has them, plays its opening film
// there. Any key skips it.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/clock.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/fonts.h>
#include <lumenfold/platform/gdi.h>
#include <lumenfold/platform/windows.h>

#include <optional>

#include "support/film.h"
#include "support/showing.h"

using namespace lumenfold;
using namespace lumenfold::platform;
using examples::check;

// Gives a film its turns inside a plain Win32 message loop, in a window that the program also
// paints itself. The global film links the two: main opens it before there is a window, and the
// window procedure marks it for redrawing when a paint message comes. A key or the close box posts
// a quit message, which handleMessages turns into the end of main's loop. Teardown runs from the
// inside out: movie, port, window, library.
constexpr int width = 640, height = 420;
static Movie film;

static void paint(HWND window) {
  PAINTSTRUCT painting;
  const HDC context = BeginPaint(window, &painting);
  PatBlt(context, 0, 0, width, height, BLACKNESS);
  RECT line{0, height - 44, width, height};
  SetBkColor(context, 0);
  SetTextColor(context, 0x909090);
  DrawTextA(context, "Press any key", -1, &line, DT_CENTER);
  EndPaint(window, &painting);
  if (film) MovieUpdateDisplay(film);  // its next turn draws the picture again
}

static LRESULT gameProcedure(HWND window, std::uint32_t message, WPARAM first, LPARAM second) {
  // Closing is answered here because the default procedure would destroy the window while the port
  // and the movie still use it.
  if (message == WM_PAINT)
    paint(window);
  else if (message == WM_KEYDOWN || message == WM_CLOSE)
    PostQuitMessage(0);
  else
    return DefWindowProcA(window, message, first, second);
  return 0;
}

static HWND openWindow() {
  const WNDCLASSA game{.lpfnWndProc = gameProcedure, .lpszClassName = "Game"};
  RegisterClassA(&game);
  constexpr std::uint32_t style = WS_CAPTION | WS_SYSMENU | WS_VISIBLE;
  RECT frame{40, 56, 40 + width, 56 + height};
  AdjustWindowRectEx(&frame, style, false, 0);
  return CreateWindowExA(0, "Game", "The Lake of Lanterns", style, frame.left, frame.top,
                         frame.right - frame.left, frame.bottom - frame.top, nullptr, nullptr,
                         nullptr, nullptr);
}

/// False when the player has had enough.
static bool handleMessages() {
  // Peeking doesn't wait, so an empty queue hands control straight back to the film.
  for (MSG message; PeekMessageA(&message, nullptr, 0, 0, PM_REMOVE);) {
    if (message.message == WM_QUIT) return false;
    TranslateMessage(&message);
    DispatchMessageA(&message);
  }
  return true;
}

int main(int count, char** arguments) {
  desktop::setMode({.width = width + 80, .height = height + 96});
  check(LibraryInitialize(0), "The library doesn't start");
  check(RegisterMovieClient(), "The library takes no client");
  film = examples::openMovie(count > 1 ? arguments[1] : examples::sampleFilm());

  const HWND window = openWindow();
  ToolboxWindow* const port = AttachPortToNativeWindow(window, nullptr, attachWithoutSubclassing);
  SetCurrentPort(port);
  const RGBTriple black{};
  SetBackgroundRGB(&black);  // what the film leaves, it erases with this
  MovieSetPortAndDevice(film, port, nullptr);
  Rectangle box;
  MovieGetBox(film, &box);
  // Left plus right is twice the middle, so this centres any box: one from 20 to 500 moves by (640
  // - 520) / 2 = 60, to 80 and 560.
  OffsetRectangle(&box, (width - box.left - box.right) / 2, (height - box.top - box.bottom) / 2);
  MovieSetBox(film, &box);

  std::optional<StoppedClock> inNoTime;  // when nobody watches
  if (!desktop::hasDisplay()) inNoTime.emplace();
  check(MovieStart(film), "The film doesn't start");
  while (handleMessages() && !MovieIsDone(film)) {
    TaskMovies(film, 0);
    sleepOnClock(5);
  }
  if (inNoTime) examples::savePicture("film_in_a_game");

  // The global becomes null before the disposal starts, so a late paint message leaves the movie
  // alone.
  MovieDispose(std::exchange(film, nullptr));
  DetachPortFromNativeWindow(port);
  DestroyWindow(window);
  LibraryTerminate();
}
