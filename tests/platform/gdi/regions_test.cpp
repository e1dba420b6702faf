// Regions against a grid of cells.

#include <gtest/gtest.h>
#include <lumenfold/platform/gdi_objects.h>
#include <lumenfold/platform/gdi_regions.h>

#include <array>
#include <random>
#include <vector>

using namespace lumenfold::platform;

namespace {

constexpr int side = 12;
using Cells = std::array<bool, side * side>;

// The same area twice: as a region and as a grid of cells that is worked out by plain logic. A
// copy would delete the region twice, so there is none.
struct Area {
  HRGN region = CreateRectRgn(0, 0, 0, 0);
  Cells cells{};
  Area() = default;
  Area(const Area&) = delete;
  ~Area() { DeleteObject(region); }

  void combine(const Area& first, const Area& second, int how) {
    for (std::size_t i = 0; i < cells.size(); ++i) {
      const bool a = first.cells[i], b = second.cells[i];
      // In the order of the modes, which are consecutive numbers from RGN_AND on: and, or, xor,
      // difference, copy.
      const bool results[] = {a && b, a || b, a != b, a && !b, a};
      cells[i] = results[how - RGN_AND];
    }
    const int kind = CombineRgn(region, first.region, second.region, how);
    EXPECT_EQ(kind == NULLREGION, cells == Cells{});
  }
};

std::vector<RECT> rectanglesOf(HRGN region) {
  // Asked without a buffer, the call gives the size needed. The buffer consists of 32-bit words so
  // that the header and rectangles are aligned.
  const std::uint32_t size = GetRegionData(region, 0, nullptr);
  std::vector<std::uint32_t> buffer(size / 4);
  auto* data = reinterpret_cast<RGNDATA*>(buffer.data());
  EXPECT_EQ(GetRegionData(region, size, data), size);
  return {data->rectangles(), data->rectangles() + data->rdh.nCount};
}

}  // namespace

TEST(Regions, CombinationsCoverTheRightCellsInOrderedBands) {
  // The fixed seed gives the same shapes on each run, so a failing round can be repeated.
  std::mt19937 random(7);
  const auto place = [&random] { return static_cast<int>(random() % side); };
  for (int round = 0; round < 300; ++round) {
    Area areas[2], result;
    for (Area& area : areas)
      for (int i = 0; i < 4; ++i) {
        const int left = place(), top = place(), right = place(), bottom = place();
        Area box, before;
        // The corners come in any order, and the region is expected to sort them as min and max do
        // for the cells. Equal sides make an empty box.
        SetRectRgn(box.region, left, top, right, bottom);
        for (int y = std::min(top, bottom); y < std::max(top, bottom); ++y)
          for (int x = std::min(left, right); x < std::max(left, right); ++x)
            box.cells[static_cast<std::size_t>(y * side + x)] = true;
        before.combine(area, area, RGN_COPY);
        // The fourth box is combined by XOR, which can cut holes where it overlaps the others.
        area.combine(before, box, i == 3 ? RGN_XOR : RGN_OR);
      }
    result.combine(areas[0], areas[1], RGN_AND + round % 4);

    Cells covered{};
    const std::vector<RECT> rectangles = rectanglesOf(result.region);
    for (std::size_t i = 0; i < rectangles.size(); ++i) {
      const RECT& r = rectangles[i];
      if (i > 0) {
        const RECT& last = rectangles[i - 1];
        // Rectangles with the same top form a band: they share their bottom too and have a gap
        // between them, as touching ones would have been joined. A new band starts no higher than
        // the last one ended.
        EXPECT_TRUE(last.top == r.top ? last.bottom == r.bottom && last.right < r.left
                                      : last.bottom <= r.top);
      }
      for (int y = r.top; y < r.bottom; ++y)
        for (int x = r.left; x < r.right; ++x)
          covered[static_cast<std::size_t>(y * side + x)] = true;
    }
    ASSERT_EQ(covered, result.cells) << round;
    // Two regions are equal exactly when their cells are, however they were put together.
    ASSERT_EQ(EqualRgn(areas[0].region, areas[1].region), areas[0].cells == areas[1].cells);
  }
}
