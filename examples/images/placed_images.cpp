// Compresses a picture once, and draws it onto the screen in seven ways: at 8, 16 and 32 bits, with
// direct access to the screen and through the window system alone. A row of the result is a screen.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

using namespace lumenfold;
namespace desktop = platform::desktop;

namespace {

constexpr std::int16_t width = 96, height = 72, screenWidth = 1000, screenHeight = 190;
// The order is top, left, bottom, right, so height comes before width.
constexpr Rectangle bounds{0, 0, height, width};

// Ends the program at the first failure, so code after a check can count on success.
void check(ErrorCode error, const char* what) {
  if (error == noError) return;
  std::fprintf(stderr, "%s failed with %d\n", what, error);
  std::exit(1);
}

/// A world of 32 bits whose pixels `colorAt(x, y)` gives, with x and y from 0 to 1.
template <typename ColorAt>
DrawingPort* paint(ColorAt colorAt) {
  DrawingPort* world = nullptr;
  check(NewOffscreenWorld(&world, 32, &bounds, nullptr, nullptr, 0), "making a world");
  const PixelMap& map = **GetOffscreenPixelMap(world);
  for (int v = 0; v < height; ++v) {
    // Rows may be longer than 4 * width bytes, so each row's start is worked out from bytesPerRow.
    std::uint8_t* pixel = map.base + v * map.bytesPerRow();
    for (int h = 0; h < width; ++h, pixel += 4) {
      // The half samples the middle of a pixel: the first column of 96 is x = 0.0052, the last
      // 0.9948.
      const std::array<double, 3> color = colorAt((h + 0.5) / width, (v + 0.5) / height);
      // Byte 0 of a pixel is skipped, and red, green and blue go into bytes 1 to 3. Clamping lets
      // the colour functions return values outside 0 to 255.
      for (int i = 0; i < 3; ++i)
        pixel[1 + i] = static_cast<std::uint8_t>(std::clamp(color[i], 0.0, 255.0));
    }
  }
  return world;
}

std::array<double, 3> evening(double x, double y) {
  // The factor 4 / 3 is the image's width over its height and keeps the sun round. The glow falls
  // from 1 at its centre to 0 at a distance of 0.5.
  const double sun = std::hypot((x - 0.7) * 4 / 3, y - 0.4), glow = std::max(0.0, 1 - 2 * sun);
  // The first test that holds wins: water, then the hill with its peak at (0.22, 0.3), then the
  // sun, then the sky. The gleam is a narrow rippled strip below the sun.
  if (y > 0.72) {
    const double gleam = std::max(0.0, 1 - 6 * std::abs(x - 0.7)) * (0.6 + 0.4 * std::sin(110 * y));
    return {25 + 230 * gleam, 60 + 130 * gleam, 120 - 20 * gleam};
  }
  if (y > 0.3 + 1.3 * std::abs(x - 0.22)) return {70 - 60 * y, 55 - 30 * y, 110 - 50 * y};
  if (sun < 0.11) return {255, 245, 200};
  return {70 + 260 * y + 90 * glow, 100 + 70 * y + 90 * glow, 205 - 150 * y};
}

/// The image shows where a matte is dark.
std::array<double, 3> vignette(double x, double y) {
  // Negative, and so black after clamping, up to 0.275 from the centre; white from 0.525 on, as 4
  // * 0.525 - 1.1 = 1.
  const double grey = 255 * (4 * std::hypot(x - 0.5, y - 0.5) - 1.1);
  return {grey, grey, grey};
}

class CompressedImage {
 public:
  explicit CompressedImage(DrawingPort* world) {
    PixelMap** const pixels = GetOffscreenPixelMap(world);
    // The size is not known before compressing, so the codec is asked for the most it could need,
    // and the buffer is made that large.
    std::int32_t room = 0;
    check(EstimateMaxCompressedSize(pixels, nullptr, 0, highQuality, rawCodecType, CodecChoiceAny,
                                    &room),
          "asking for the size");
    data_.resize(static_cast<std::size_t>(room));
    check(
        CompressStillImage(pixels, nullptr, highQuality, rawCodecType, description_, data_.data()),
        "compressing");
  }
  ~CompressedImage() { DestroyHandle(asHandle(description_)); }

  void draw(const TransformMatrix& matrix, ScanRegion** clip = nullptr,
            PixelMap** matte = nullptr) const {
    // Draws into whichever port is current, so one must be set up first. A null clip or matte
    // means none.
    check(DrawImageWithMatrixAndMatte(
              data_.data(), description_, GetCurrentPort(nullptr)->color.map, nullptr, &matrix,
              ditherCopy, clip, matte, nullptr, normalQuality, CodecChoiceAny, 0, nullptr, nullptr),
          "drawing");
  }

 private:
  // Starts as an empty handle, which compression fills in and every drawing reads. The destructor
  // frees it.
  ImageDescription** description_ = reinterpret_cast<ImageDescription**>(AllocateHandle(0));
  std::vector<std::uint8_t> data_;
};

constexpr std::int16_t middle = 94;

/// The image's centre comes to lie at that column.
TransformMatrix placedAt(int column, double scaleX = 1, double scaleY = 1, int degrees = 0) {
  TransformMatrix matrix = identityMatrix;
  // The centre goes to the origin first, so that scaling, mirroring and turning leave it in place,
  // and then to its column. Doubled at 240, the corner (0, 0) goes to (-48, -36), (-96, -72) and
  // at last (144, 22).
  OffsetMatrix(&matrix, -width / 2 * fixedOne, -height / 2 * fixedOne);
  ScaleMatrixAbout(&matrix, static_cast<FixedPoint>(scaleX * fixedOne),
                   static_cast<FixedPoint>(scaleY * fixedOne), 0, 0);
  if (degrees != 0) RotateMatrixAbout(&matrix, degrees * fixedOne, 0, 0);
  OffsetMatrix(&matrix, column * fixedOne, middle * fixedOne);
  return matrix;
}

// The oval fills the place of an unscaled image: at 805 its box starts at (757, 58). The caller
// disposes of the region.
ScanRegion** ovalAt(std::int16_t column) {
  Rectangle oval = bounds;
  OffsetRectangle(&oval, static_cast<std::int16_t>(column - width / 2), middle - height / 2);
  ScanRegion** region = NewEmptyRegion();
  StartRegionRecording();
  FrameOvalShape(&oval);
  StopRegionRecording(region);
  return region;
}

// Centres the text by starting half its width to the left of the column; `line` is the baseline.
void write(std::string_view text, std::int16_t column, std::int16_t line) {
  const CountedString counted(text);
  MovePenTo(static_cast<std::int16_t>(column - MeasureStringWidth(counted) / 2), line);
  DrawStringNative(counted);
}

void drawScreen(const std::string& title) {
  DrawingPort* const picture = paint(evening);
  DrawingPort* const matte = paint(vignette);
  const CompressedImage image(picture);
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  EraseRectangle(&screen.portRect);
  ScanRegion** const oval = ovalAt(805);

  image.draw(placedAt(70));
  image.draw(placedAt(240, 2, 2));
  image.draw(placedAt(395, 0.625, 0.625));
  image.draw(placedAt(500, -1, 1));
  image.draw(placedAt(650, 1, 1, 25));
  image.draw(placedAt(805), oval);
  // This pixel map belongs to the matte's world, which must therefore last until the drawing is
  // done.
  image.draw(placedAt(925), nullptr, GetOffscreenPixelMap(matte));

  write(title, 70, 32);
  const std::pair<const char*, std::int16_t> labels[] = {
      {"as it is", 70}, {"doubled", 240}, {"shrunk", 395},         {"mirrored", 500},
      {"turned", 650},  {"clipped", 805}, {"through a matte", 925}};
  for (const auto& label : labels) write(label.first, label.second, screenHeight - 9);
  DisposeRegionHandle(oval);
  ReleaseColorDrawingPort(&screen);
  DisposeOffscreenWorld(matte);
  DisposeOffscreenWorld(picture);
}

}  // namespace

int main() {
  // Grows downwards: every screen is as wide as the sheet, so its pixels can simply be appended.
  desktop::Image sheet{screenWidth};
  for (const bool direct : {true, false}) {
    for (const int depth : {8, 16, 32}) {
      // The depth is set while the library is stopped, and each of the six rounds starts it
      // afresh, since direct access is chosen at the start.
      desktop::setMode({screenWidth, screenHeight, depth});
      check(LibraryInitialize(startWithoutSound | (direct ? 0 : startWithoutDirectScreenAccess)),
            "starting");
      drawScreen(std::to_string(depth) + (direct ? " bits, direct" : " bits, GDI"));
      // Taken before the library ends, while the drawing is still on the screen.
      const desktop::Image row = desktop::picture();
      sheet.pixels.insert(sheet.pixels.end(), row.pixels.begin(), row.pixels.end());
      sheet.height += row.height;
      LibraryTerminate();
    }
  }
  if (!desktop::savePng("placed_images.png", sheet)) return 1;
  std::puts("Saved placed_images.png");
}
