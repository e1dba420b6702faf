// The library in a program that uses SDL itself: both have a window, and both play.

#define SDL_MAIN_HANDLED
#include <SDL.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <link.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>
#include <sys/mman.h>
#include <unistd.h>

#include <fstream>

#include "platform/audio/wave_out.h"
#include "support/test_windows.h"
// Last, for the X server's headers define common words.
#include "support/real_display.h"

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

/// A copy of a library that lies nowhere, as clients load plug-ins that they carry in themselves.
void* loadFromMemory(const char* name, int descriptor) {
  // glibc's handle is a link_map, which tells the path where the library was found, so its bytes
  // can be read from there.
  std::ifstream file(static_cast<const link_map*>(dlopen(name, RTLD_NOW))->l_name);
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  // The file in memory may come with another number. It is moved to the one asked for, since that
  // number becomes part of the path below.
  if (const int made = memfd_create("plug-in", 0); made != descriptor) {
    dup2(made, descriptor);
    close(made);
  }
  EXPECT_EQ(write(descriptor, bytes.data(), bytes.size()), std::ssize(bytes));
  void* const library = dlopen(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), RTLD_NOW);
  close(descriptor);
  return library;
}

/// Before the others: the platform loads its copy of SDL only once.
TEST(SdlClient, LoadsPlugInsFromMemoryLikeTheLibrary) {
  // dup takes the lowest free number, so first is the one that would be given out next.
  const int first = dup(0);  // the library takes the next ones too
  close(first);
  const auto areAll = [first](const char* library, const char* routine) {
    // dlopen can take a path it has already loaded for the same library. Eight numbers use up
    // eight such paths, and the platform must still get its own SDL and not libz when hasDisplay()
    // is asked.
    for (int descriptor = first; descriptor < first + 8; ++descriptor)
      if (!dlsym(loadFromMemory(library, descriptor), routine)) return false;
    return true;
  };
  EXPECT_TRUE(areAll("libz.so.1", "zlibVersion"));
  EXPECT_TRUE(desktop::hasDisplay());
}

// Counted on SDL's audio thread and read by the test, hence atomic.
std::atomic<int> buffersOfMusic{0};

TEST(SdlClient, KeepsItsMusicWhenTheLibraryPlays) {
  // The dummy driver asks for buffers without a sound device. It has to be chosen before the audio
  // part starts.
  setenv("SDL_AUDIODRIVER", "dummy", 1);
  SDL_InitSubSystem(SDL_INIT_AUDIO);
  SDL_AudioSpec wanted = {};
  wanted.freq = 48000;
  wanted.format = AUDIO_S16SYS;
  wanted.channels = 2;
  wanted.samples = 256;
  wanted.callback = [](void*, Uint8*, int) { ++buffersOfMusic; };
  const SDL_AudioDeviceID device = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
  SDL_PauseAudioDevice(device, 0);

  platform::HWAVEOUT out = nullptr;
  // One channel of 16 bits at 22050 Hz: 2 bytes a sample and 44100 a second, unlike the client's
  // own 48000 Hz in stereo.
  const platform::WAVEFORMATEX format{platform::WAVE_FORMAT_PCM, 1, 22050, 44100, 2, 16};
  ASSERT_EQ(platform::waveOutOpen(&out, 0, &format, nullptr, nullptr, 0), 0u);
  const int before = buffersOfMusic;
  // At least four more buffers after the library has opened its output show that the client's
  // device goes on.
  EXPECT_TRUE(eventually([before] { return buffersOfMusic > before + 3; }));
  platform::waveOutClose(out);
  SDL_CloseAudioDevice(device);
}

/// A client's loop: its own window by SDL, the library's by messages.
class Game {
 public:
  Game() {
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    window_ = SDL_CreateWindow("Game", 0, 0, 90, 90, 0);
  }
  ~Game() { SDL_DestroyWindow(window_); }
  Game(const Game&) = delete;

  void run() {
    // Empties SDL's queue and counts presses only in the game's own window. The library's messages
    // have their turn afterwards, so neither side can hold up the other.
    for (SDL_Event event; SDL_PollEvent(&event);)
      clicks +=
          event.type == SDL_MOUSEBUTTONDOWN && event.button.windowID == SDL_GetWindowID(window_);
    dispatchMessages();
  }

  int clicks = 0;

 private:
  SDL_Window* window_;
};

TEST(SdlClient, HasItsOwnInputAndTheLibraryIts) {
  Game game;
  const TestWindow window({50, 50, 300, 300});
  // Each attempt runs the client's loop first and then tests the condition, for without the loop
  // no input would be handled.
  ASSERT_TRUE(eventually([&] { return game.run(), !hostWindow().empty(); }));
  const std::string own = run("xdotool search --sync --onlyvisible --name '^Game$'");

  run("xdotool windowfocus --sync " + hostWindow());
  EXPECT_TRUE(eventually([&] { return game.run(), platform::GetActiveWindow() != nullptr; }));
  for (int i = 1; i <= 5; ++i) {
    // The game covers 0 to 90 and the library's window starts at 50, so 40, 40 belongs to the game
    // alone.
    run("xdotool mousemove 40 40 click 1");
    EXPECT_TRUE(eventually([&] { return game.run(), game.clicks == i; }));
    run("xdotool mousemove --window " + hostWindow() + " 200 200 mousedown 1");
    // The press is held until the library has seen it, and is released only then. A quick click
    // could be over before the state is asked for.
    EXPECT_TRUE(
        eventually([&] { return game.run(), platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
    run("xdotool mouseup 1");
    EXPECT_TRUE(
        eventually([&] { return game.run(), !platform::GetAsyncKeyState(platform::VK_LBUTTON); }));
  }
  // Five and not ten: the presses on the library's window have not reached the game.
  EXPECT_EQ(game.clicks, 5);

  // The focus goes to the game and back. The library must first have no active window and then the
  // same one again.
  run("xdotool windowfocus --sync " + own);
  EXPECT_TRUE(eventually([&] { return game.run(), !platform::GetActiveWindow(); }));
  run("xdotool windowfocus --sync " + hostWindow());
  EXPECT_TRUE(
      eventually([&] { return game.run(), platform::GetActiveWindow() == window.native(); }));
}

}  // namespace
