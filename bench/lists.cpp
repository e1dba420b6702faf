// Repainting a list of 10,000 rows, beside one of 30 in the same view.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/windows.h>

using namespace lumenfold;

namespace {

// Fills a one-column list in a native window and times forced repaints of the child window that
// shows it. The view stays 366 pixels high whatever the row count, so extra time for more rows
// comes from rows out of sight.
void repaintList(benchmark::State& state) {
  LibraryInitialize(startWithoutSound);
  constexpr Rectangle place{60, 60, 500, 400}, view{10, 10, 376, 280};
  ToolboxWindow* window =
      CreateNativeWindow(nullptr, &place, nullptr, true, windowFrame::titled, inFront, true, 0);
  const Rectangle bounds{0, 0, static_cast<std::int16_t>(state.range(0)), 1};
  const ListHandle list =
      ListCreate(&view, &bounds, {}, textCells, window, false, false, false, true);
  for (ListCell cell{}; cell.v < bounds.bottom; ++cell.v) ListSetCellData("Row", 3, cell, list);
  ListSelectCell(true, {3, 0}, list);
  ListSetDrawingMode(true, list);

  const platform::HWND frame =
      platform::GetWindow(GetNativeWindowHandle(window), platform::GW_CHILD);
  for (auto _ : state) {
    // UpdateWindow paints at once but does nothing without an invalid area, so the whole client
    // area is marked anew each turn.
    platform::InvalidateRect(frame, nullptr, true);
    platform::UpdateWindow(frame);
  }
  ListDispose(list);
  DestroyNativeWindow(window);
  LibraryTerminate();
}
BENCHMARK(repaintList)->Arg(30)->Arg(10000);

}  // namespace
