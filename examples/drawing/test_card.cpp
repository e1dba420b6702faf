// Draws every shape, pattern, transfer mode and kind of copy, text, icons and a picture, at four
// depths, side by side on the desktop, and saves a screenshot: build/release/test_card card.png

#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/desktop.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <string_view>
#include <utility>

#include "support/showing.h"

using namespace lumenfold;

namespace {

// Two panels side by side touch each other, with one margin around the whole: 16 + 480 + 480 + 16
// = 992 pixels across, and 16 + 496 + 496 + 16 = 1024 down.
constexpr int panelWidth = 480, panelHeight = 496, margin = 16;
constexpr RGBTriple black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF}, red{0xFFFF, 0, 0},
    blue{0, 0x2000, 0xFFFF}, green{0, 0x9000, 0}, sky{0x9999, 0xCCCC, 0xFFFF};
// One byte a row. The set bits move one place to the left from row to row, which makes slanting
// lines four pixels apart; the rows of grey alternate, which makes a chequerboard.
constexpr BitPattern8 hatched{{0x11, 0x22, 0x44, 0x88, 0x11, 0x22, 0x44, 0x88}};
constexpr BitPattern8 grey{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};

// Takes a size where SetRectangle takes the right and bottom edges. The sums are made as int and
// then narrowed, so they must fit in 16 bits.
Rectangle at(int left, int top, int width, int height) {
  Rectangle rect;
  SetRectangle(&rect, static_cast<std::int16_t>(left), static_cast<std::int16_t>(top),
               static_cast<std::int16_t>(left + width), static_cast<std::int16_t>(top + height));
  return rect;
}

// Rounds to the nearest pixel. A plain cast would cut towards zero and pull the computed points of
// stars and spokes out of true.
void moveTo(double h, double v) {
  MovePenTo(static_cast<std::int16_t>(std::lround(h)), static_cast<std::int16_t>(std::lround(v)));
}
void lineTo(double h, double v) {
  DrawLineTo(static_cast<std::int16_t>(std::lround(h)), static_cast<std::int16_t>(std::lround(v)));
}

void setColors(const RGBTriple& fore, const RGBTriple& back) {
  SetForegroundRGB(&fore);
  SetBackgroundRGB(&back);
}

// ---- Shapes ------------------------------------------------------------------------------------

Polygon** starIn(const Rectangle& r) {
  // The lines drawn until ClosePolygon become the polygon's edges. Steps of 144 degrees pass over
  // a corner each time, and the sixth point, at 720 degrees, falls on the first again. The caller
  // disposes of the result.
  Polygon** const star = OpenPolygon();
  const double h = (r.left + r.right) / 2.0, v = (r.top + r.bottom) / 2.0;
  for (int i = 0; i <= 5; ++i) {
    const double angle = i * 4 * std::numbers::pi / 5;
    // Half the width less 2 pixels is the radius across, and likewise down, so the tips stay
    // inside the rectangle and the star stretches with it.
    const double x = h + (r.right - h - 2) * std::sin(angle);
    const double y = v - (r.bottom - v - 2) * std::cos(angle);
    if (i == 0) {
      moveTo(x, y);
    } else {
      lineTo(x, y);
    }
  }
  ClosePolygon();
  return star;
}

/// An oval and a rectangle, without what they share.
ScanRegion** regionIn(const Rectangle& r) {
  ScanRegion** const region = NewEmptyRegion();
  // In a rectangle of 54 by 32, the oval covers columns 0 to 36 and the box columns 18 to 54, so
  // they overlap in the middle third. The box is 6 pixels shorter at the top and at the bottom.
  const Rectangle oval = at(r.left, r.top, (r.right - r.left) * 2 / 3, r.bottom - r.top);
  const Rectangle box = at(r.left + (r.right - r.left) / 3, r.top + 6, (r.right - r.left) * 2 / 3,
                           r.bottom - r.top - 12);
  // Until StopRegionRecording, framed outlines are gathered for the region instead of being drawn.
  // The caller owns the region.
  StartRegionRecording();
  FrameOvalShape(&oval);
  FrameRectangle(&box);
  StopRegionRecording(region);
  return region;
}

constexpr int shapeCount = 6;
// Numbers from 0 to shapeCount - 1 pick the shape, and the last falls to the default case. Star
// and region are built anew for each call and disposed of once drawn, so nothing is left to the
// caller.
void drawShape(int shape, ShapeVerb verb, const Rectangle& rect) {
  switch (shape) {
    case 0:
      return DefaultRectProc(verb, &rect);
    case 1:
      return DefaultRoundRectProc(verb, &rect, 16, 12);
    case 2:
      return DefaultOvalProc(verb, &rect);
    case 3:
      return DefaultArcProc(verb, &rect, 30, 250);
    case 4: {
      Polygon** const star = starIn(rect);
      DefaultPolygonProc(verb, star);
      return DisposePolygon(star);
    }
    default: {
      ScanRegion** const region = regionIn(rect);
      DefaultRegionProc(verb, region);
      return DisposeRegionHandle(region);
    }
  }
}

/// A row for each shape; framed with three pens, painted, filled, erased and inverted.
void drawShapes() {
  const Rectangle nowhere{};
  // The standard procedures get a verb but no pattern, so fillShape uses the one in the port.
  // Filling an empty rectangle sets that pattern without touching a pixel.
  FillRectangle(&nowhere, &hatched);  // its pattern stays the port's
  for (int shape = 0; shape < shapeCount; ++shape) {
    int left = 8;
    // Hands out the cells of a row from left to right: it moves `left` on by 64 and returns the
    // place before that. The seven cells of a row begin at 8, 72 and so on up to 392, and rows are
    // 38 pixels apart.
    const auto next = [&left, shape] {
      left += 64;
      return at(left - 64, 6 + shape * 38, 54, 32);
    };
    setColors(black, white);
    for (std::int16_t pen = 1; pen <= 3; ++pen) {
      SetPenSize(pen, pen);
      drawShape(shape, frameShape, next());
    }
    ResetPen();
    setColors(blue, white);
    drawShape(shape, paintShape, next());
    setColors(green, white);
    drawShape(shape, fillShape, next());
    for (const ShapeVerb verb : {eraseShape, invertShape}) {
      // Erasing and inverting need something to work on, so a red rectangle goes down first. The
      // shape is inset by 4 and 3 pixels, which leaves a red border around it.
      Rectangle rect = next();
      setColors(red, white);
      PaintRectangle(&rect);
      InsetRectangle(&rect, 4, 3);
      drawShape(shape, verb, rect);
    }
  }
}

void drawLines() {
  setColors(black, white);
  for (int i = 0; i < 16; ++i) {
    // Sixteen spokes, 22.5 degrees apart, run from 12 to 42 pixels from the centre. The pen's
    // width goes through 1, 2, 3 while its height alternates between 1 and 4, so thickness changes
    // with direction.
    const double angle = i * std::numbers::pi / 8;
    SetPenSize(static_cast<std::int16_t>(1 + i % 3), static_cast<std::int16_t>(1 + i % 2 * 3));
    moveTo(52 + 12 * std::cos(angle), 282 + 12 * std::sin(angle));
    lineTo(52 + 42 * std::cos(angle), 282 + 42 * std::sin(angle));
  }
  ResetPen();
}

/// A grey pen over blue and white: the eight boolean modes, then the eight arithmetic ones.
void drawModes() {
  // The operation colour is the weight for blending: at half, pen and background count equally. It
  // belongs to the port, so setting it once before the loop is enough.
  const RGBTriple half{0x8000, 0x8000, 0x8000};
  SetOperationColor(&half);
  for (int i = 0; i < 16; ++i) {
    const int left = 108 + i % 8 * 28, top = 242 + i / 8 * 42;
    // The red square starts 4 pixels into the blue bar of 14 and is 20 wide, so it lies half over
    // blue and half over white. Each mode thus shows against both.
    const Rectangle below = at(left, top, 14, 34), above = at(left + 4, top + 6, 20, 22);
    setColors(blue, white);
    PaintRectangle(&below);
    setColors(red, white);
    SetPenPattern(&grey);
    // Counts on the constants of each group being consecutive: i = 3 gives patternCopy + 3, and i
    // = 10 gives blendMode + 2.
    SetPenMode(static_cast<std::int16_t>(i < 8 ? patternCopy + i : blendMode + i - 8));
    PaintRectangle(&above);
    // The next blue bar must be painted with a plain pen again, not with this pattern and mode.
    ResetPen();
  }
}

// ---- Copies ------------------------------------------------------------------------------------

constexpr int imageSize = 48;

/// Red grows to the right, green downwards.
DrawingPort* makeImage() {
  DrawingPort* image = nullptr;
  const Rectangle bounds = at(0, 0, imageSize, imageSize);
  if (NewOffscreenWorld(&image, 32, &bounds, nullptr, nullptr, 0) != noError) return nullptr;
  DrawingPort* port;
  GraphicsDevice** device;
  // SetPixelColor draws into the current port, so the caller's port and device are kept here and
  // put back after the loop.
  GetCurrentPortAndDevice(&port, &device);
  SetCurrentPortAndDevice(image, nullptr);
  // 47 is imageSize - 1, so place 0 gives 0 and the last place gives exactly 0xFFFF.
  const auto shade = [](int place) { return static_cast<std::uint16_t>(place * 0xFFFF / 47); };
  for (std::int16_t v = 0; v < imageSize; ++v) {
    for (std::int16_t h = 0; h < imageSize; ++h) {
      const RGBTriple color{shade(h), shade(v), 0x8000};
      SetPixelColor(h, v, &color);
    }
  }
  SetCurrentPortAndDevice(port, device);
  return image;
}

/// Plain, dithered, shrunk, stretched, within a region, through a one-bit mask, and on itself.
void drawCopies(DrawingPort* port) {
  DrawingPort* const image = makeImage();
  if (!image) return;
  setColors(black, white);
  const Rectangle from = at(0, 0, imageSize, imageSize);
  // The source is the whole image each time, so the size of the target alone decides the scaling:
  // 24 by 24 halves it, 96 by 48 stretches it sideways.
  const auto copy = [&](const Rectangle& to, std::int16_t mode, ScanRegion** region) {
    TransferBits(&image->bitmap, &port->bitmap, &from, &to, mode, region);
  };
  const int top = 338;
  copy(at(8, top, imageSize, imageSize), sourceCopy, nullptr);
  copy(at(64, top, imageSize, imageSize), ditherCopy, nullptr);
  copy(at(120, top, imageSize / 2, imageSize / 2), sourceCopy, nullptr);
  copy(at(152, top, 2 * imageSize, imageSize), sourceCopy, nullptr);
  const Rectangle inRegion = at(256, top, imageSize, imageSize);
  // The region limits the copy in the coordinates of the target, so it is built from the target's
  // rectangle and not from the image's.
  ScanRegion** const region = regionIn(inRegion);
  copy(inRegion, sourceCopy, region);
  DisposeRegionHandle(region);

  std::uint8_t stripes[imageSize * 6];
  // Six bytes make a row of 48 bits, so i / 6 is the row. Four rows of 0xF0 take turns with four
  // of 0x3C, the same stripes moved two pixels to the right. Set bits let the image through.
  for (int i = 0; i < imageSize * 6; ++i) stripes[i] = i / 6 % 8 < 4 ? 0xF0 : 0x3C;
  const BitmapRecord mask{stripes, 6, from};
  const Rectangle masked = at(312, top, imageSize, imageSize);
  CopyMaskedBits(&image->bitmap, &mask, &port->bitmap, &from, &from, &masked);

  // Spans both copies below: 368 to 416 and 420 to 468. Scrolling by 20 and 10 moves them right
  // and down, and the strips left bare on the left and at the top are filled with grey.
  const Rectangle scrolled = at(368, top, 100, imageSize);
  copy(at(368, top, imageSize, imageSize), sourceCopy, nullptr);
  copy(at(420, top, imageSize, imageSize), sourceCopy, nullptr);
  ScanRegion** const uncovered = NewEmptyRegion();
  ScrollRectangle(&scrolled, 20, 10, uncovered);
  FillRegion(uncovered, &grey);
  DisposeRegionHandle(uncovered);
  DisposeOffscreenWorld(image);
}

/// Lines that a region clips.
void drawClipped(DrawingPort* port) {
  const Rectangle rect = at(344, 240, 126, 84);
  ScanRegion** const region = regionIn(rect);
  SetPortClipRegion(region);
  setColors(green, white);
  // The upper ends move right as the lower ends move left, so the lines cross in the middle. The
  // last, at i = 136, begins 10 pixels beyond the right edge, where the clip cuts it.
  for (int i = 0; i < 140; i += 4) {
    moveTo(rect.left + i, rect.top);
    lineTo(rect.right - i, rect.bottom);
  }
  // Opens the clip to the whole port again. Otherwise the outline and everything drawn into this
  // panel later would be cut to the region.
  ClipPortToRect(&port->portRect);
  setColors(black, white);
  FrameRegion(region);
  DisposeRegionHandle(region);
}

// ---- Text --------------------------------------------------------------------------------------

/// A line of faces, then sizes, modes and scales.
void drawTexts() {
  constexpr std::int16_t serif = 20, sansSerif = 21;
  SetPortTextSize(14);
  SetPortTextFont(serif);
  moveTo(8, 408);
  // The plus signs turn the constants into int, as a braced list in such a loop needs one type
  // throughout. Each string leaves the pen at its end, so the words follow one another.
  for (const int faces : {0, +boldFace, +italicFace, boldFace | underlineFace}) {
    SetPortTextFace(static_cast<std::uint8_t>(faces));
    DrawStringNative(CountedString("Quartz jig. "));
  }
  SetPortTextFont(sansSerif);
  SetPortTextFace(0);
  moveTo(8, 438);
  for (const std::int16_t size : {9, 12, 18}) {
    SetPortTextSize(size);
    DrawStringNative(CountedString("Size "));
  }
  SetPortTextSize(12);
  setColors(white, blue);
  for (const std::int16_t mode : {+sourceCopy, +grayishTextMode}) {
    SetPortTextMode(mode);
    DrawStringNative(CountedString(" opaque "));
  }
  // Letters alone are drawn from here on, without the background that sourceCopy paints behind
  // them. The mode stays for the text box below.
  SetPortTextMode(sourceOr);
  setColors(red, white);
  // The scales are fractions given as points, vertical part first: {1, 2} over {1, 1} is twice as
  // wide, {2, 1} twice as tall.
  StandardTextProc(5, " wide", {1, 2}, {1, 1});
  StandardTextProc(5, " tall", {2, 1}, {1, 1});
  const Rectangle box = at(380, 396, 94, 54);
  setColors(black, white);
  DrawTextBox("Lines, broken and centred in a box", 34, &box, 1);
}

// ---- Icons -------------------------------------------------------------------------------------

constexpr std::string_view house =
    ".......##......."
    "......#rr#......"
    ".....#rrrr#....."
    "....#rrrrrr#...."
    "...#rrrrrrrr#..."
    "..#rrrrrrrrrr#.."
    ".#rrrrrrrrrrrr#."
    "################"
    "..#yyyyyyyyyy#.."
    "..#y####yyyyy#.."
    "..#y#bb#y###y#.."
    "..#y#bb#y#r#y#.."
    "..#y####y#r#y#.."
    "..#yyyyyy#r#y#.."
    "..#yyyyyy#r#y#.."
    "..############..";

/// A small icon: its outline and what it covers in one bit each, and its pixels in standard
/// colours.
IconFamily** newHouse() {
  // 16 by 16 pixels are 256 bits or 32 bytes. The first half of oneBit is the outline, the second
  // half the mask; colors has a byte for each pixel.
  std::uint8_t oneBit[64] = {}, colors[256] = {};
  for (std::size_t i = 0; i < house.size(); ++i) {
    // The leftmost pixel is the highest bit. The roof's tip, at 7 and 8, sets 0x01 in byte 0 and
    // 0x80 in byte 1, and the same bits in bytes 32 and 33 of the mask.
    const auto bit = static_cast<std::uint8_t>(0x80 >> i % 8);
    if (house[i] == '#') oneBit[i / 8] |= bit;
    if (house[i] != '.') oneBit[32 + i / 8] |= bit;
    constexpr std::uint8_t redPlace = 35, yellowPlace = 4, bluePlace = 156, blackPlace = 255;
    // Dots become black here too, but the mask leaves them out.
    colors[i] = house[i] == 'r'   ? redPlace
                : house[i] == 'y' ? yellowPlace
                : house[i] == 'b' ? bluePlace
                                  : blackPlace;
  }
  IconFamily** family = nullptr;
  Handle member = nullptr;
  NewIconFamily(&family);
  NewHandleFromBytes(oneBit, &member, sizeof oneBit);
  // The family keeps the handle, so `member` can be used again for the next one. DisposeIconFamily
  // with true frees the members along with the family.
  SetIconFamilyMember(member, family, "ics#"_4cc);
  NewHandleFromBytes(colors, &member, sizeof colors);
  SetIconFamilyMember(member, family, "ics8"_4cc);
  return family;
}

/// Each look at twice its size, then labels.
void drawIcons() {
  IconFamily** const family = newHouse();
  int left = 8;
  // Moves `left` on after each icon: five of 32 pixels end the first group at 208, where the seven
  // labelled ones of 16 pixels begin.
  const auto plot = [&](int size, std::int16_t transform) {
    const Rectangle rect = at(left, 458, size, size);
    PlotIconFamily(&rect, 0, transform, family);
    left += size + 8;
  };
  using namespace iconTransform;
  for (const std::int16_t look : {std::int16_t{0}, disabled, offline, open, selected})
    plot(32, look);
  for (int label = 1; label <= 7; ++label) plot(16, labelled(label));
  DisposeIconFamily(family, true);
}

// ---- Pictures ----------------------------------------------------------------------------------

/// Drawn once, shown at two sizes.
void drawPicture() {
  const Rectangle frame = at(0, 0, 104, 72), sun = at(66, 6, 28, 28);
  // Drawing calls are recorded until EndPictureRecording. The picture has its own copy of the
  // hill's points, so the polygon can go before the picture is played.
  RecordedPicture** const picture = BeginPictureRecording(&frame);
  setColors(sky, black);  // on black and white, it is drawn apart from the background
  PaintRectangle(&frame);
  setColors(red, white);
  PaintOvalShape(&sun);
  setColors(green, white);
  Polygon** const hill = OpenPolygon();
  moveTo(0, 70);
  for (const auto& [h, v] : {std::pair{0, 50}, {36, 22}, {70, 56}, {102, 44}, {102, 70}})
    lineTo(h, v);
  ClosePolygon();
  PaintPolygon(hill);
  setColors(black, white);
  FramePolygon(hill);
  FrameRectangle(&frame);
  EndPictureRecording();
  DisposePolygon(hill);
  // The frame of 104 by 72 is shown at about a third of its size and at half.
  for (const Rectangle& place : {at(382, 468, 35, 24), at(422, 458, 52, 36)})
    PlayPictureInRect(picture, &place);
  DisposePicture(picture);
}

// Draws in a world of its own with the origin at its corner, so the same coordinates serve at all
// four depths. Without such a world it returns false and leaves the screen as it was.
bool drawPanel(FourCharacterCode depth, DrawingPort* screen, const Rectangle& place) {
  DrawingPort* panel = nullptr;
  const Rectangle bounds = at(0, 0, panelWidth, panelHeight);
  if (NewOffscreenWorld(&panel, depth, &bounds, nullptr, nullptr, 0) != noError) return false;
  SetCurrentPortAndDevice(panel, nullptr);
  setColors(black, white);
  EraseRectangle(&bounds);
  drawShapes();
  drawLines();
  drawModes();
  drawClipped(panel);
  drawCopies(panel);
  drawTexts();
  drawIcons();
  drawPicture();
  // The screen must be current before the panel is disposed of. Black on white is set because a
  // copy takes on the port's foreground and background colours.
  SetCurrentPortAndDevice(screen, nullptr);
  setColors(black, white);
  TransferBits(&panel->bitmap, &screen->bitmap, &bounds, &place, sourceCopy, nullptr);
  FrameRectangle(&place);
  DisposeOffscreenWorld(panel);
  return true;
}

/// Draws the card on the screen, with the mouse cursor beside its middle.
bool drawCard() {
  DrawingPort screen;
  InitializeColorDrawingPort(&screen);
  const Rectangle all = screen.portRect;
  FillRectangle(&all, &grey);
  bool done = true;
  int place = 0;
  for (const FourCharacterCode depth : {1, 8, 16, 32}) {
    const int column = place % 2, row = place / 2;
    ++place;
    // Unlike &&, &= still calls drawPanel after a failure, so the other panels are drawn. Places 0
    // to 3 fill the card row by row: 1 and 8 bits above, 16 and 32 below.
    done &= drawPanel(
        depth, &screen,
        at(margin + column * panelWidth, margin + row * panelHeight, panelWidth, panelHeight));
  }
  ReleaseColorDrawingPort(&screen);

  static DrawingGlobals ours;  // the library keeps its standard patterns and arrow in there
  InitializeDrawingGlobals(&ours.currentPort);
  SetCursorImage(&ours.arrow);
  // The offsets count from the corner of the 32-bit panel: the cursor goes to (330, 420) in it,
  // which is (826, 932) on the desktop.
  platform::desktop::moveMouse(margin + panelWidth + 330, margin + panelHeight + 420);
  return done;
}

}  // namespace

int main() {
  // The desktop gets its size before the library starts, and drawCard's port then takes its
  // rectangle from it.
  platform::desktop::setMode(
      {.width = 2 * (panelWidth + margin), .height = 2 * (panelHeight + margin)});
  if (LibraryInitialize(0) != 0 || !drawCard()) return 1;
  examples::showPicture("test_card");
  LibraryTerminate();
}
