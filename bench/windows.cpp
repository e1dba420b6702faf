// A copy into an uncovered window of 800 x 600 pixels while ten others are open, beside memcpy of
// the same rows; and what it costs to find a window's visible region anew.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <cstring>
#include <vector>

using namespace lumenfold;

namespace {

// Opens a stack of windows on the desktop and times three things: rows copied straight to the
// screen's memory, the same picture transferred into the front window, and a change to the
// hindmost window. Each benchmark makes its own Desk, which starts the library and ends it again,
// so two of them must not overlap.
constexpr Rectangle picture{0, 0, 600, 800};

class Desk {
 public:
  Desk() {
    LibraryInitialize(startWithoutSound);
    NewOffscreenWorld(&world, pixelFormat::bgra, &picture, nullptr, nullptr, 0);
    // All eleven share the bottom right corner, and each reaches 8 rows higher and 16 columns
    // further left than the one before, from 100, 200 to 20, 40. Being placed in front, it covers
    // all earlier ones.
    for (std::int16_t i = 0; i <= 10; ++i) {
      const Rectangle place{static_cast<std::int16_t>(100 - 8 * i),
                            static_cast<std::int16_t>(200 - 16 * i), 700, 1000};
      windows.push_back(CreateNativeWindow(nullptr, &place, nullptr, true, windowFrame::sizable,
                                           inFront, true, 0));
    }
    // Only the front window gets the picture's size, so a copy into it needs no scaling.
    SizeWindowRecord(windows.back(), picture.right, picture.bottom, false);
    SetCurrentPort(windows.back());
    const PixelMap& map = **GetOffscreenPixelMap(world);
    std::memset(map.base, 0x5A, std::size_t{map.bytesPerRow()} * picture.bottom);
  }
  ~Desk() {
    // Windows and world go first, as they belong to the library that is ended last.
    for (ToolboxWindow* each : windows) DestroyNativeWindow(each);
    DisposeOffscreenWorld(world);
    LibraryTerminate();
  }
  Desk(const Desk&) = delete;

  DrawingPort* world = nullptr;
  std::vector<ToolboxWindow*> windows;  // the front one last
};

void copyRows(benchmark::State& state) {
  const Desk desk;
  const PixelMap &from = **GetOffscreenPixelMap(desk.world), &to = **(*GetMainScreenDevice())->map;
  PointVH corner{};
  // Turns the front window's origin, the current port's 0, 0, into its place on the screen, where
  // the rows below are written. At column 40 a row would begin 160 bytes in.
  LocalToGlobalPoint(&corner);
  for (auto _ : state) {
    for (int row = 0; row < picture.bottom; ++row)
      std::memcpy(to.base + (corner.v + row) * to.bytesPerRow() + corner.h * 4,
                  from.base + row * from.bytesPerRow(), picture.right * 4);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyRows);

void copyIntoWindow(benchmark::State& state) {
  const Desk desk;
  for (auto _ : state)
    TransferBits(&desk.world->bitmap, &desk.windows.back()->bitmap, &picture, &picture, sourceCopy,
                 nullptr);
}
BENCHMARK(copyIntoWindow);

void followCoveredWindow(benchmark::State& state) {
  const Desk desk;
  for (auto _ : state) {
    // The window at the back is changed, the one with all the others in front of it.
    platform::SetPropA(GetNativeWindowHandle(desk.windows[0]), "changed", nullptr);
    CycleScreenAccess(desk.windows[0]);
  }
}
BENCHMARK(followCoveredWindow);

}  // namespace
