// Areas of an image: what can be reached from a seed, or can't be reached from outside.

#include <lumenfold/offscreen.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "blit/transfers/transfer_core.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Fills areas of one-bit images from a seed, or finds what the outside can't reach, and writes the
// result as a mask. Both kinds of operation end in AreaFlood, which spreads over clear pixels and
// stops at set ones. The plain versions hand it the caller's bits directly. The colour versions
// first turn the source into a one-bit image by copying it to a temporary device whose search
// procedure decides each colour's bit, then flood that image and copy the mask to the destination.
// The procedure finds its target through the current device, so that device must stay current
// throughout the copy.
struct ConstBits {
  const std::uint8_t* first;
  int rowBytes;
  bool has(int h, int v) const {
    // The highest bit of a byte is its leftmost pixel: for h = 10 this is byte 1, mask 0x80 >> 2 =
    // 0x20.
    return first[std::ptrdiff_t{v} * rowBytes + h / 8] & 0x80 >> h % 8;
  }
};
// A negative rowBytes works too: later rows then lie at lower addresses.
struct Bits {
  std::uint8_t* first;
  int rowBytes;
  std::uint8_t* row(int v) const { return first + std::ptrdiff_t{v} * rowBytes; }
};

/// Spreads through clear pixels, up, down, left and right, and flips their bits in the mask.
class AreaFlood {
 public:
  AreaFlood(ConstBits image, Bits mask, int width, int height, bool maskOfOthers)
      : image_(image), mask_(mask), width_(width), height_(height), unreached_(maskOfOthers) {
    // Only whole bytes are set, so the width has to be a multiple of 8. Bytes of a row beyond the
    // width keep what they held.
    for (int v = 0; v < height_; ++v)
      std::fill_n(mask_.row(v), width_ / 8, unreached_ ? std::uint8_t{0xFF} : std::uint8_t{0});
  }

  /// A seed counts even on a set pixel.
  void startAt(int h, int v) {
    // A seed outside leaves the mask as the constructor filled it.
    if (h < 0 || h >= width_ || v < 0 || v >= height_) return;
    // Calls take and not reach, since reach would refuse a seed on a set pixel.
    take(h, v);
    spread();
  }

  // Corners come up twice, and in an image one row high every pixel does; the isTaken test in
  // reach keeps the second visit from flipping the bit back.
  void startAtEdges() {
    for (int h = 0; h < width_; ++h) {
      reach(h, 0);
      reach(h, height_ - 1);
    }
    for (int v = 0; v < height_; ++v) {
      reach(0, v);
      reach(width_ - 1, v);
    }
    spread();
  }

 private:
  struct Pixel {
    int h, v;
  };

  // Taken means that the bit differs from its first value, whichever value that was.
  bool isTaken(int h, int v) const {
    return ((mask_.row(v)[h / 8] & 0x80 >> h % 8) != 0) != unreached_;
  }
  // The bit is flipped, so taking a pixel twice would undo it. Callers make sure that it is not
  // taken yet.
  void take(int h, int v) {
    mask_.row(v)[h / 8] ^= 0x80 >> h % 8;
    open_.push_back({h, v});
  }
  void reach(int h, int v) {
    if (!image_.has(h, v) && !isTaken(h, v)) take(h, v);
  }
  // Works with its own stack instead of recursion, so large areas can't exhaust the call stack.
  // Pixels are marked when they are pushed, not when they are popped, so none is pushed twice and
  // the loop ends.
  void spread() {
    while (!open_.empty()) {
      const auto [h, v] = open_.back();
      open_.pop_back();
      if (h > 0) reach(h - 1, v);
      if (h + 1 < width_) reach(h + 1, v);
      if (v > 0) reach(h, v - 1);
      if (v + 1 < height_) reach(h, v + 1);
    }
  }

  ConstBits image_;
  Bits mask_;
  int width_, height_;
  bool unreached_;
  std::vector<Pixel> open_;
};

/// Rows never reach into the next ones.
int widthWithin(int words, int sourceRowBytes, int destinationRowBytes) {
  // Counts in words of 16 pixels: with 4 words and rows of 6 and 10 bytes, the smallest is 3
  // words, so 48 pixels. Negative row bytes count by their size, and a negative word count gives
  // 0.
  return 16 * std::max(0, std::min({words, std::abs(sourceRowBytes) / 2,
                                    std::abs(destinationRowBytes) / 2}));
}

void seedFillBits(const void* source, void* destination, std::int16_t sourceRowBytes,
                  std::int16_t destinationRowBytes, std::int16_t height, std::int16_t words,
                  std::int16_t seedH, std::int16_t seedV) {
  const int width = widthWithin(words, sourceRowBytes, destinationRowBytes);
  if (width == 0 || height <= 0) return;
  // The mask starts clear, and the pixels reached from the seed become set.
  AreaFlood({static_cast<const std::uint8_t*>(source), sourceRowBytes},
            {static_cast<std::uint8_t*>(destination), destinationRowBytes}, width, height, false)
      .startAt(seedH, seedV);
}

void computeMaskBits(const void* source, void* destination, std::int16_t sourceRowBytes,
                     std::int16_t destinationRowBytes, std::int16_t height, std::int16_t words) {
  const int width = widthWithin(words, sourceRowBytes, destinationRowBytes);
  if (width == 0 || height <= 0) return;
  // The mask starts set and loses what the edges reach. Set pixels of the source stay, and so do
  // clear ones that they enclose.
  AreaFlood({static_cast<const std::uint8_t*>(source), sourceRowBytes},
            {static_cast<std::uint8_t*>(destination), destinationRowBytes}, width, height, true)
      .startAtEdges();
}

// ---- By colour ---------------------------------------------------------------------------------

const RGBTriple& targetColor() {
  // MatchingDevice puts the target's address in referenceValue; the cast holds only while such a
  // device is current.
  return reinterpret_cast<const ColorMatchTarget*>((*GetCurrentDevice())->referenceValue)->color;
}
// Gives the target colour the bit OfTarget and other colours the opposite one. With 0 the flood
// passes through the target colour; with 1 the target colour stops it.
template <std::uint32_t OfTarget>
std::uint8_t matchTarget(RGBTriple* color, std::uint32_t* pixelValue) {
  *pixelValue = *color == targetColor() ? OfTarget : 1 - OfTarget;
  return 1;
}

/// A one-bit device for a scope: a client's procedure says which colours set its pixels.
class MatchingDevice {
 public:
  // Keeps only the target's address, so the target must outlive the device.
  MatchingDevice(const ColorMatchTarget& target, ColorSearchProc match) : match_(match) {
    if (!device_) return;
    setPixelLayout(mapOf(device_), pixelFormat::grey1, 1);
    // Both tables get the same new seed, so that they agree with each other.
    const std::uint32_t seed = newColorSeed();
    (*mapOf(device_).colorTable)->seed = (*(*device_)->inverseTable)->seed = seed;
    (*device_)->referenceValue = reinterpret_cast<Word>(&target);
    setThreadCurrentDevice(device_);
    AddColorSearchProc(match_);
  }
  ~MatchingDevice() {
    if (!device_) return;
    // The device is made current again before the procedure is removed, as it was when the
    // procedure was added.
    setThreadCurrentDevice(device_);
    RemoveColorSearchProc(match_);
    DisposeGraphicsDevice(device_);
  }
  MatchingDevice(const MatchingDevice&) = delete;

  explicit operator bool() const { return device_; }
  PixelMap& map() const { return mapOf(device_); }

 private:
  // Declared first, so it is set up before the device exists and destroyed after the destructor
  // has disposed of it.
  CurrentPortScope restore_;
  ColorSearchProc match_;
  GraphicsDevice** device_ = NewGraphicsDevice(0, deviceMode::none);
};

// Rows are rounded up to whole words: 17 pixels take 4 bytes, which hold 32. The bytes start at
// zero.
struct OneBitImage {
  explicit OneBitImage(const Rectangle& bounds)
      : rowBytes((widthOf(bounds) + 15) / 16 * 2), bytes(rowBytes * heightOf(bounds)) {}
  // The record points into bytes, so it is valid only while the image lives.
  BitmapRecord record(const Rectangle& bounds) {
    return {bytes.data(), static_cast<std::uint16_t>(rowBytes), bounds};
  }
  // Must stay before bytes, whose size is computed from it.
  int rowBytes;
  std::vector<std::uint8_t> bytes;
};

void copyPlainly(const BitmapRecord& source, const BitmapRecord& destination, const Rectangle& from,
                 const Rectangle& to) {
  TransferRequest request{.source = &source, .destination = &destination};
  request.sourceRect = from;
  request.destinationRect = to;
  request.plainColors = true;
  transferEverywhere(request);
}

/// A copy of the pixels as direct colours, or null.
class DirectColors {
 public:
  DirectColors(const BitmapRecord& source, const Rectangle& rect) {
    if (NewOffscreenWorld(&world_, 32, &rect, nullptr, nullptr, 0) != noError) return;
    // The world is current only during the copy; the scope ends with the constructor.
    const CurrentPortScope restore;
    SetCurrentPortAndDevice(world_, nullptr);
    copyPlainly(source, world_->bitmap, rect, rect);
  }
  ~DirectColors() {
    if (world_) DisposeOffscreenWorld(world_);
  }
  DirectColors(const DirectColors&) = delete;

  const BitmapRecord* pixels() const { return world_ ? &world_->bitmap : nullptr; }

 private:
  DrawingPort* world_ = nullptr;
};

/// Which of the source's pixels the procedure chooses; then the fill, and its mask to where it
/// goes.
template <typename Fill>
void fillByColor(const BitmapRecord* source, const BitmapRecord* destination, const Rectangle& from,
                 const Rectangle& to, const ColorMatchTarget& target, ColorSearchProc match,
                 std::uint8_t outside, Fill fill) {
  if (isMissingBitmap(source) || isMissingBitmap(destination))
    return setDrawingError(parameterError);
  if (isEmpty(from) || isEmpty(to)) return;
  // Between one-bit images the transfer would match no colours.
  std::optional<DirectColors> direct;
  // The optional sits outside the condition because source points into its world until the copy
  // below is done.
  if (describePixels(source).pixelSize == 1) source = direct.emplace(*source, from).pixels();
  if (!source) return;
  OneBitImage chosen(from), mask(from);
  // Padding right of the rectangle keeps this value. A rectangle 10 wide has columns 10 to 15 as
  // padding: set bits keep a seed fill out of them, clear bits let a flood from the edge pass
  // through to column 9.
  std::ranges::fill(chosen.bytes, outside);
  {
    const MatchingDevice device(target, match);
    if (!device) return;
    PixelMap& map = device.map();
    // The device now draws into the bytes of chosen. The assignment replaces rowBytes as well, so
    // the flag that marks a pixel map is added again afterwards.
    static_cast<BitmapRecord&>(map) = chosen.record(from);
    map.rowBytes |= pixelMapFlag;
    copyPlainly(*source, map, from, from);
    // The bytes belong to chosen, so the device lets go of them before it is disposed of.
    map.base = nullptr;
  }
  fill(chosen, mask);
  copyPlainly(mask.record(from), *destination, from, to);
}

void seedFillColorBits(const BitmapRecord* source, const BitmapRecord* destination,
                       const Rectangle* from, const Rectangle* to, std::int16_t seedH,
                       std::int16_t seedV, ColorSearchProc match, Word reference) {
  ColorMatchTarget target{.reference = reference};
  // The colour is fetched before fillByColor makes another device current.
  GetPixelColor(seedH, seedV, &target.color);
  fillByColor(source, destination, *from, *to, target, match ? match : matchTarget<0>, 0xFF,
              [&](OneBitImage& chosen, OneBitImage& mask) {
                // The one-bit image starts at 0, 0, so the seed is shifted: with left = 20, seedH
                // = 23 becomes column 3.
                AreaFlood({chosen.bytes.data(), chosen.rowBytes},
                          {mask.bytes.data(), mask.rowBytes}, 8 * chosen.rowBytes, heightOf(*from),
                          false)
                    .startAt(seedH - from->left, seedV - from->top);
              });
}

void computeMaskColorBits(const BitmapRecord* source, const BitmapRecord* destination,
                          const Rectangle* from, const Rectangle* to, const RGBTriple* color,
                          ColorSearchProc match, Word reference) {
  const ColorMatchTarget target{*color, reference};
  // A client's procedure must likewise give 1 to the colours that stop the flood.
  fillByColor(source, destination, *from, *to, target, match ? match : matchTarget<1>, 0,
              [&](OneBitImage& chosen, OneBitImage& mask) {
                AreaFlood({chosen.bytes.data(), chosen.rowBytes},
                          {mask.bytes.data(), mask.rowBytes}, 8 * chosen.rowBytes, heightOf(*from),
                          true)
                    .startAtEdges();
              });
}

constexpr Implementation operations[] = {
    implements<SeedFillBits, clearing<seedFillBits>>(),
    implements<ComputeMaskBits, clearing<computeMaskBits>>(),
    implements<SeedFillColorBits, clearing<seedFillColorBits>>(),
    implements<ComputeMaskColorBits, clearing<computeMaskColorBits>>(),
};
const OperationList areaFillOperations{operations};

}  // namespace
}  // namespace lumenfold
