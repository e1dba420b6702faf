// One uncompressed image, drawn by one sequence: scaled, mirrored, turned, in perspective, through
// a clip, and blended by its alpha.

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "support/showing.h"

using namespace lumenfold;

namespace {

constexpr int width = 96, height = 72;  // of the image
// Twelve cells, as many as drawSheet fills: eight plain ones and four blends.
constexpr int cell = 220, columns = 4, rows = 3;

void check(ErrorCode error) {
  if (error == noError) return;
  std::fprintf(stderr, "error %d\n", error);
  std::exit(1);
}

/// A sailing boat at sunset, as alpha, red, green and blue. Alpha fades towards the edges. The
/// colours may come multiplied with it over a grey of this level.
std::vector<std::uint8_t> paintImage(int multipliedOver = -1) {
  // Four bytes a pixel and no padding between rows: 96 * 72 * 4 = 27648 bytes, as newDescription
  // declares them.
  std::vector<std::uint8_t> bytes;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // Later tests paint over earlier ones: sky, sun, water, sail, hull. The sky's red would pass
      // 255 further down, at y = 49, but the water replaces it from row 48.
      std::array color{70 + 185 * y / 48, 60 + 100 * y / 48, 150 - y};
      if (std::hypot(x - 72, y - 38) < 12) color = {255, 230, 130};
      if (y >= 48) color = {20, 130 - y + static_cast<int>(9 * std::sin(x / 4.0 + 2 * y)), 150};
      if (y > 10 && y < 48 && x >= 26 && x < 26 + (y - 10) * 2 / 3) color = {250, 248, 240};
      if (y >= 50 && y < 58 && x > y - 34 && x < 108 - y) color = {190, 45, 40};
      // 0 in the middle and 1 at the middle of each side. Alpha stays full up to about 0.55, since
      // 2.2 * 0.45 is about 1, and is 0 from 1 outwards.
      const double distance = std::hypot(2.0 * x / width - 1, 2.0 * y / height - 1);
      const double alpha = std::clamp(2.2 * (1 - distance), 0.0, 1.0);
      bytes.push_back(static_cast<std::uint8_t>(255 * alpha));
      for (const int level : color) {
        // With alpha 0.5 over white, a level of 200 becomes 100 + 127.5, stored as 227. A negative
        // multipliedOver means plain levels.
        const double multiplied = level * alpha + multipliedOver * (1 - alpha);
        bytes.push_back(static_cast<std::uint8_t>(multipliedOver < 0 ? level : multiplied));
      }
    }
  }
  return bytes;
}

// Describes the bytes of paintImage: uncompressed, 32 bits a pixel, without a colour table. The
// caller destroys the handle.
ImageDescription** newDescription() {
  auto** description =
      reinterpret_cast<ImageDescription**>(AllocateHandle(sizeof(ImageDescription)));
  **description = {.size = sizeof(ImageDescription),
                   .codecType = rawCodecType,
                   .width = width,
                   .height = height,
                   .horizontalResolution = 72 * fixedOne,
                   .verticalResolution = 72 * fixedOne,
                   .depth = 32,
                   .colorTableId = noColorTableId};
  return description;
}

// Takes a centre and half the size: around(110, 100, 8, 60) runs from 102 to 118 across and from
// 40 to 160 down.
Rectangle around(int h, int v, int across, int down) {
  return {static_cast<std::int16_t>(v - down), static_cast<std::int16_t>(h - across),
          static_cast<std::int16_t>(v + down), static_cast<std::int16_t>(h + across)};
}

/// Matrices are built about the image's middle.
TransformMatrix scaled(double across, double down) {
  TransformMatrix matrix = identityMatrix;
  // With the image's middle at the origin, callers can turn or skew about (0, 0), and show() has
  // only to move the result to its cell.
  OffsetMatrix(&matrix, -width / 2 * fixedOne, -height / 2 * fixedOne);
  ScaleMatrixAbout(&matrix, static_cast<FixedPoint>(across * fixedOne),
                   static_cast<FixedPoint>(down * fixedOne), 0, 0);
  return matrix;
}

class Sheet {
 public:
  explicit Sheet(ImageSequence sequence) : sequence_(sequence) {}

  // Place 5 is column 1 of row 1, so its centre is h = 330, v = 320. The 10 pixels taken off v
  // leave room for the caption.
  int h() const { return place_ % columns * cell + cell / 2; }
  int v() const { return place_ / columns * cell + cell / 2 - 10; }

  void show(const char* caption, TransformMatrix matrix, std::int16_t mode = sourceCopy,
            const std::vector<std::uint8_t>& image = paintImage()) {
    // The matrix is a copy, so the caller's can be used again, as `turned` is.
    OffsetMatrix(&matrix, h() * fixedOne, v() * fixedOne);
    // One sequence draws all the cells, so matrix and mode are set anew before each frame. The
    // clip is not, and stays until the caller changes it.
    check(SequenceSetMatrix(sequence_, &matrix));
    const RGBTriple weights{0xFFFF, 0x8000, 0x2000};
    check(SequenceSetTransferMode(sequence_, mode, &weights));
    check(RunDecompressionFrame(sequence_, image.data(), static_cast<std::int32_t>(image.size()), 0,
                                nullptr, nullptr));
    const CountedString text(caption);
    MovePenTo(static_cast<std::int16_t>(h() - MeasureStringWidth(text) / 2),
              static_cast<std::int16_t>(v() + 100));
    DrawStringNative(text);
    // Comes last, because h() and v() follow from it.
    ++place_;
  }

  void blend(const char* caption, std::int16_t mode, int multipliedOver = -1) {
    const RGBTriple dark{0x2000, 0x5000, 0x4000}, black{};
    SetForegroundRGB(&dark);
    // Five bars, 16 pixels wide and 32 apart, reach beyond the image on all sides, so the blend
    // shows over both the bars and the gaps.
    for (int stripe = -2; stripe <= 2; ++stripe) {
      const Rectangle bar = around(h() + 32 * stripe, v(), 8, 60);
      PaintRectangle(&bar);
    }
    // Black again, or the caption would come out in the colour of the bars.
    SetForegroundRGB(&black);
    show(caption, scaled(1, 1), mode, paintImage(multipliedOver));
  }

 private:
  ImageSequence sequence_;
  int place_ = 0;
};

void drawSheet(ImageSequence sequence) {
  Sheet sheet(sequence);
  sheet.show("as it is", scaled(1, 1));
  sheet.show("doubled", scaled(2, 2));
  sheet.show("scaled and mirrored", scaled(-1.5, 1.5));
  // The other two are copied before `turned` is rotated, so they start from the plain scaled
  // matrix.
  TransformMatrix turned = scaled(1.5, 1.5), skewed = turned, leaning = turned;
  RotateMatrixAbout(&turned, -20 * fixedOne, 0, 0);
  sheet.show("turned", turned);
  SkewMatrixAbout(&skewed, fixedOne / 3, 0, 0, 0);
  sheet.show("skewed", skewed);
  TransformMatrix away = identityMatrix;
  // Divides a point by 1 + h / 300, with h counted from the middle: at 72 by 1.24, at -72 by 0.76.
  // The left side thus looks nearer.
  away.m[0][2] = fractionOne / 300;
  MultiplyMatrices(&away, &leaning);
  sheet.show("in perspective", leaning);

  ScanRegion** porthole = NewEmptyRegion();
  // Uses the centre of the cell that the next show() fills, so it must be worked out before that
  // call moves on.
  const Rectangle circle = around(sheet.h(), sheet.v(), 52, 52);
  StartRegionRecording();
  FrameOvalShape(&circle);
  StopRegionRecording(porthole);
  check(SequenceSetClip(sequence, porthole));
  sheet.show("turned, through a clip", turned);
  // Without this the remaining cells would be clipped to the porthole. It also lets go of the
  // region before it is disposed of.
  check(SequenceSetClip(sequence, nullptr));
  DisposeRegionHandle(porthole);

  TransformMatrix upright = scaled(1.5, 1.5);
  RotateMatrixAbout(&upright, 90 * fixedOne, 0, 0);
  sheet.show("a quarter turn", upright);

  sheet.blend("straight alpha", straightAlphaMode);
  // The level that the colours are multiplied over must fit the mode: 255 for white, 0 for black.
  sheet.blend("multiplied over white", whiteAlphaMode, 255);
  sheet.blend("multiplied over black", blackAlphaMode, 0);
  sheet.blend("alpha weighted by a colour", weightedAlphaMode);
}

}  // namespace

int main() {
  platform::desktop::setMode({.width = columns * cell, .height = rows * cell});
  if (LibraryInitialize(0) != 0) return 1;
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  EraseRectangle(&screen.portRect);
  SetPortTextSize(14);

  ImageDescription** description = newDescription();
  ImageSequence sequence = nullptr;
  // No matrix is given here, since show() sets one before each frame.
  check(StartDecompressionSequence(&sequence, description, &screen, nullptr, nullptr, nullptr,
                                   sourceCopy, nullptr, 0, normalQuality, CodecChoiceAny));
  drawSheet(sequence);
  DisposeImageSequence(sequence);
  DestroyHandle(asHandle(description));

  // Comes before the port is released and the library ended, while the sheet is still on the
  // screen.
  examples::showPicture("turned_and_blended");
  ReleaseColorDrawingPort(&screen);
  LibraryTerminate();
}
