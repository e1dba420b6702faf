// The plain way to pixels, one at a time, against which the engine is compared.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <random>
#include <vector>

namespace lumenfold::plain {

/// Pixel memory of any format. Values are indices, x-5-5-5 or x-8-8-8.
struct Pixels {
  std::uint8_t* base;
  int rowBytes;
  Rectangle bounds;
  FourCharacterCode format;
  int depth;  // bits in memory

  // The first byte that holds the pixel, with no check of the bounds. At depth 4 the pixel three
  // from the left is in byte 12 / 8 = 1 of its row.
  std::uint8_t* at(int h, int v) const {
    return base + (v - bounds.top) * rowBytes + (h - bounds.left) * depth / 8;
  }

  std::uint32_t get(int h, int v) const {
    const std::uint8_t* p = at(h, v);
    if (depth < 8) {
      // The leftmost pixel has the highest bits. At depth 2 the second one has shift 8 - 2 - 2 =
      // 4, which is bits 5 and 4.
      const int shift = 8 - depth - (h - bounds.left) * depth % 8;
      return *p >> shift & ((1 << depth) - 1);
    }
    if (depth == 8) return *p;
    if (depth == 16) {
      const bool little = format == pixelFormat::little555 || format == pixelFormat::little565;
      const int value = little ? p[1] << 8 | p[0] : p[0] << 8 | p[1];
      // The top bit of a 5-5-5 pixel is no colour and is dropped, so that it cannot spoil a
      // comparison.
      if (format != pixelFormat::little565 && format != pixelFormat::big565) return value & 0x7FFF;
      // Green loses its lowest bit here, so that 5-6-5 pixels compare as 5-5-5 too: green 43 of 63
      // becomes 21 of 31.
      return (value >> 11) << 10 | (value >> 6 & 31) << 5 | (value & 31);
    }
    const auto [r, g, b] = places();
    return p[r] << 16 | p[g] << 8 | p[b];
  }

  // Takes values in the form that get returns; what set stores, get gives back.
  void set(int h, int v, std::uint32_t value) const {
    std::uint8_t* p = at(h, v);
    if (depth < 8) {
      const int shift = 8 - depth - (h - bounds.left) * depth % 8;
      // Only this pixel's bits change; its neighbours in the byte stay.
      const int mask = ((1 << depth) - 1) << shift;
      *p = static_cast<std::uint8_t>((*p & ~mask) | (static_cast<int>(value) << shift & mask));
    } else if (depth == 8) {
      *p = static_cast<std::uint8_t>(value);
    } else if (depth == 16) {
      // Five bits of green become six by repeating the lowest: 21 (10101) is stored as 43
      // (101011), which get turns back into 21.
      if (format == pixelFormat::little565 || format == pixelFormat::big565)
        value = (value >> 10 & 31) << 11 | (value >> 5 & 31) << 6 | (value & 32) | (value & 31);
      const bool little = format == pixelFormat::little555 || format == pixelFormat::little565;
      // The flag serves as an index: the high byte goes to p[1] in a little-endian format and to
      // p[0] otherwise.
      p[little] = static_cast<std::uint8_t>(value >> 8);
      p[!little] = static_cast<std::uint8_t>(value);
    } else {
      // In a 32-bit pixel the fourth byte keeps what it had, and get never looks at it.
      const auto [r, g, b] = places();
      p[r] = static_cast<std::uint8_t>(value >> 16);
      p[g] = static_cast<std::uint8_t>(value >> 8);
      p[b] = static_cast<std::uint8_t>(value);
    }
  }

  // The bits that a value from get can have. drawsAs cuts its rule's results with it.
  std::uint32_t colorMask() const {
    return depth >= 24 ? 0xFFFFFF : depth == 16 ? 0x7FFF : (1u << depth) - 1;
  }

  // Pixels are drawn from the generator row by row, so the same seed gives the same picture.
  // Padding at the row ends is not touched.
  void fill(std::mt19937& random) const {
    for (int v = bounds.top; v < bounds.bottom; ++v)
      for (int h = bounds.left; h < bounds.right; ++h)
        set(h, v, static_cast<std::uint32_t>(random()) & colorMask());
  }

 private:
  struct Places {
    int r, g, b;
  };
  // Meant for depths of 24 and 32 only. What is not named here has its unused byte first, then
  // red, green and blue.
  Places places() const {  // bytes of a pixel
    if (format == 24 || format == pixelFormat::rgba) return {0, 1, 2};
    if (format == pixelFormat::bgr24 || format == pixelFormat::bgra) return {2, 1, 0};
    if (format == pixelFormat::abgr) return {3, 2, 1};
    return {1, 2, 3};
  }
};

/// Pixels of a test's own behind a pixel map that can be given to operations, with a guard behind
/// their last byte.
class Image {
 public:
  Image(const Rectangle& bounds, FourCharacterCode format, int depth, ColorLookupTable** colors)
      : memory_(sizeOf(bounds, depth)),
        pixels_{memory_.data(), rowBytesOf(bounds, depth), bounds, format, depth} {
    map_.base = memory_.data();
    // The flag tells a pixel map from a plain bitmap, and goes only into the map; pixels_ keeps
    // the bare number to reckon with.
    map_.rowBytes = static_cast<std::uint16_t>(pixels_.rowBytes | pixelMapFlag);
    map_.bounds = bounds;
    // Above 8 bits a pixel holds its colour directly, otherwise an index into the table.
    map_.pixelType = depth > 8 ? 16 : 0;
    map_.pixelSize = static_cast<std::uint16_t>(depth);
    map_.format = format;
    // Borrowed: the table stays the caller's and has to outlive the image.
    map_.colorTable = colors;
  }
  // A copied map would still point into the first image's memory.
  Image(const Image&) = delete;

  const BitmapRecord* bitmap() const { return &map_; }
  PixelMap& map() { return map_; }
  const PixelMap& map() const { return map_; }
  const Pixels& pixels() const { return pixels_; }
  std::vector<std::uint8_t>& memory() { return memory_; }

 private:
  // Rows are whole 16-bit words only, so that some end within a word of 32.
  static int rowBytesOf(const Rectangle& r, int depth) {
    // Five pixels at depth 8 are 40 bits: 55 / 16 * 2 = 6 bytes, which ends in the middle of a
    // second 32-bit word.
    return ((r.right - r.left) * depth + 15) / 16 * 2;
  }
  static std::size_t sizeOf(const Rectangle& r, int depth) {
    return static_cast<std::size_t>(rowBytesOf(r, depth) * (r.bottom - r.top));
  }

  // Must stay declared before pixels_, which is initialized with its address.
  std::vector<std::uint8_t> memory_;
  PixelMap map_{};
  Pixels pixels_;
};

/// An offscreen world that is drawn into while it lives.
class World {
 public:
  explicit World(FourCharacterCode format, const Rectangle& bounds = {0, 0, 8, 8},
                 ColorLookupTable** colors = nullptr) {
    GetCurrentPortAndDevice(&previousPort_, &previousDevice_);
    EXPECT_EQ(NewOffscreenWorld(&port_, format, &bounds, colors, nullptr, 0), noError);
    SetCurrentPortAndDevice(port_, nullptr);
    const PixelMap& map = **GetOffscreenPixelMap(port_);
    // Base and row length are read once, so they hold only while the world's pixels stay where
    // they are.
    pixels_ = {map.base, map.bytesPerRow(), map.bounds, format, map.pixelSize};
  }
  ~World() {
    // The earlier port comes back first, so that the current port is not the one being disposed
    // of.
    SetCurrentPortAndDevice(previousPort_, previousDevice_);
    DisposeOffscreenWorld(port_);
  }
  World(const World&) = delete;

  DrawingPort* port() const { return port_; }
  const Pixels& pixels() const { return pixels_; }
  // The table of the world's device, which remains the world's own.
  ColorLookupTable** colors() const { return (*(*GetOffscreenDevice(port_))->map)->colorTable; }

 private:
  DrawingPort* port_ = nullptr;
  DrawingPort* previousPort_;
  GraphicsDevice** previousDevice_;
  Pixels pixels_{};
};

/// A set of pixels, and the region that has the same ones.
class PixelSet {
 public:
  explicit PixelSet(const Rectangle& bounds)
      : bounds_(bounds),
        inside_(
            static_cast<std::size_t>((bounds.right - bounds.left) * (bounds.bottom - bounds.top))) {
  }

  // Outside the bounds the answer is false, and newRegion relies on it when it asks for the row
  // above the first one and for the edges beyond the last.
  bool has(int h, int v) const {
    return h >= bounds_.left && h < bounds_.right && v >= bounds_.top && v < bounds_.bottom &&
           inside_[place(h, v)];
  }
  // Pixels covered twice are out again, so overlapping rectangles make holes and ragged shapes.
  // What lies beyond the bounds is cut off.
  void toggle(const Rectangle& r) {
    for (int v = std::max(r.top, bounds_.top); v < std::min(r.bottom, bounds_.bottom); ++v)
      for (int h = std::max(r.left, bounds_.left); h < std::min(r.right, bounds_.right); ++h)
        inside_[place(h, v)] = !inside_[place(h, v)];
  }

  /// The caller's.
  ScanRegion** newRegion() const {
    // Each line is its v, the places where the difference from the row above starts or stops, and
    // an end mark. The pixels from 2 to 5 in rows 1 and 2 give 1, 2, 5, end, 3, 2, 5, end.
    std::vector<std::int16_t> lines;
    Rectangle box{32767, 32767, -32768, -32768};
    // Goes one past the last row, and the inner loop one past the last column, so that shapes
    // touching those edges are closed.
    for (std::int16_t v = bounds_.top; v <= bounds_.bottom; ++v) {
      const std::size_t start = lines.size();
      lines.push_back(v);
      bool changed = false;
      for (std::int16_t h = bounds_.left; h <= bounds_.right; ++h) {
        const bool now = has(h, v) != has(h, v - 1);
        if (now == changed) continue;
        changed = now;
        lines.push_back(h);
        box.left = std::min(box.left, h);
        box.right = std::max(box.right, h);
      }
      // Nothing differs from the row above, so the line is dropped along with its v.
      if (lines.size() == start + 1) {
        lines.pop_back();
        continue;
      }
      lines.push_back(endOfScanLine);
      box.top = std::min(box.top, v);
      box.bottom = std::max(box.bottom, v);
    }
    // A rectangle takes exactly the 8 numbers of two equal lines. Any other shape that is not
    // empty needs more.
    const bool isRectangle = lines.size() <= 8;
    // The box started inside out for min and max to work on, and without any line it would stay
    // so.
    if (lines.empty()) box = {};
    // A second end mark in a row closes the whole list. It comes after the test for a rectangle,
    // which would otherwise be off by one.
    lines.push_back(endOfScanLine);
    const auto size = static_cast<std::int32_t>(
        rectangularRegionSize + (isRectangle ? 0 : lines.size() * sizeof(std::int16_t)));
    auto** region = reinterpret_cast<ScanRegion**>(AllocateHandle(size));
    (*region)->size = static_cast<std::uint16_t>(size);
    (*region)->box = box;
    // A rectangular region consists of its size and box alone, so it has no room for lines.
    if (!isRectangle) std::memcpy((*region)->lines, lines.data(), lines.size() * 2);
    return region;
  }

 private:
  std::size_t place(int h, int v) const {
    return static_cast<std::size_t>((v - bounds_.top) * (bounds_.right - bounds_.left) + h -
                                    bounds_.left);
  }
  Rectangle bounds_;
  std::vector<bool> inside_;
};

inline Rectangle randomRectangle(std::mt19937& random, const Rectangle& within) {
  const auto pick = [&](int low, int high) {
    return static_cast<std::int16_t>(std::uniform_int_distribution(low, high)(random));
  };
  // Top and left stop one short of the edge, and the other two start one further on, so the result
  // is never empty. The area itself must have at least one pixel.
  const std::int16_t top = pick(within.top, within.bottom - 1),
                     left = pick(within.left, within.right - 1);
  return {top, left, pick(top + 1, within.bottom), pick(left + 1, within.right)};
}

// The rectangles are toggled one over the other, so even with several the set may turn out empty.
inline PixelSet randomSet(std::mt19937& random, const Rectangle& bounds, int rectangles) {
  PixelSet set(bounds);
  while (rectangles-- > 0) set.toggle(randomRectangle(random, bounds));
  return set;
}

// The depth stands beside the format because the code does not always give it: 40 has 8 bits.
struct FormatCase {
  FourCharacterCode format;
  int depth;
};
inline constexpr FormatCase formats[] = {
    {1, 1},
    {2, 2},
    {4, 4},
    {8, 8},
    {40, 8},
    {16, 16},
    {24, 24},
    {32, 32},
    {pixelFormat::little555, 16},
    {pixelFormat::little565, 16},
    {pixelFormat::big565, 16},
    {pixelFormat::bgr24, 24},
    {pixelFormat::bgra, 32},
    {pixelFormat::abgr, 32},
    {pixelFormat::rgba, 32},
};

// For indexed depths, as it makes 1 << depth entries: 256 at depth 8, with a last index of 255.
// The handle is the caller's to dispose of.
inline ColorLookupTable** randomColors(std::mt19937& random, int depth) {
  const int count = 1 << depth;
  const auto size =
      static_cast<std::int32_t>(sizeof(ColorLookupTable) + count * sizeof(ColorEntry));
  auto** table = reinterpret_cast<ColorLookupTable**>(AllocateClearedHandle(size));
  (*table)->seed = NewColorSeed();
  (*table)->flags = entriesInIndexOrder;
  (*table)->lastIndex = static_cast<std::int16_t>(count - 1);
  const auto component = [&] { return static_cast<std::uint16_t>(random()); };
  for (int i = 0; i < count; ++i)
    (*table)->entries[i].color = {component(), component(), component()};
  return table;
}

// The region is built once from the set, which must therefore be declared first. Toggling the set
// later does not change the region.
struct Clip {
  PixelSet set;
  ScanRegion** region = set.newRegion();
  ~Clip() { DisposeRegionHandle(region); }
};

// Both ends can come up, and low must not be above high.
inline int between(std::mt19937& random, int low, int high) {
  return std::uniform_int_distribution(low, high)(random);
}

// The right and bottom edges are outside, as in PixelSet::has.
constexpr bool contains(const Rectangle& r, int h, int v) {
  return v >= r.top && v < r.bottom && h >= r.left && h < r.right;
}

/// Compares a world with what the rule says of every pixel after the drawing.
template <typename Rule, typename Draw>
::testing::AssertionResult drawsAs(const World& world, Rule rule, Draw draw) {
  const Pixels& pixels = world.pixels();
  const Rectangle& bounds = pixels.bounds;
  // Worked out in full before the drawing, because the rule is given the old pixel, which the
  // drawing may overwrite.
  std::vector<std::uint32_t> expected;
  for (int v = bounds.top; v < bounds.bottom; ++v)
    for (int h = bounds.left; h < bounds.right; ++h)
      expected.push_back(rule(h, v, pixels.get(h, v)) & pixels.colorMask());
  draw();
  // Counts along in the same row order in which the expected values were stored; the two loops
  // must stay alike.
  std::size_t i = 0;
  for (int v = bounds.top; v < bounds.bottom; ++v) {
    for (int h = bounds.left; h < bounds.right; ++h, ++i) {
      // Stops at the first pixel that differs, and reports its place in decimal and both values in
      // hexadecimal.
      if (pixels.get(h, v) != expected[i]) {
        return ::testing::AssertionFailure() << "at " << h << ", " << v << std::hex << ": "
                                             << pixels.get(h, v) << ", not " << expected[i];
      }
    }
  }
  return ::testing::AssertionSuccess();
}

}  // namespace lumenfold::plain
