// The icons of alerts: a coloured shape with a sign of round strokes on it, smooth on any ground.

#include <lumenfold/platform/controls.h>
#include <lumenfold/platform/gdi.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace lumenfold::platform {

// A line with round ends, or a disc where both ends are one point. Measured in pixels of the icon
// from its top left corner.
struct Stroke {
  double x0, y0, x1, y1, radius;
  COLORREF color;
};

/// Later strokes lie over earlier ones.
struct NativeIcon {
  SystemIcon name;
  std::vector<Stroke> strokes;
};

namespace {

constexpr int iconSize = 32;
constexpr COLORREF red = 0x3838D8, amber = 0x20B8F8, blue = 0xD07828, white = 0xFFFFFF,
                   ink = 0x202020;

// The three amber lines leave the middle of the triangle open; the disc of radius 10 fills it, and
// must come before the ink.
NativeIcon icons[] = {
    {IDI_HAND,
     {{16, 16, 16, 16, 15, red}, {11, 11, 21, 21, 1.8, white}, {21, 11, 11, 21, 1.8, white}}},
    {IDI_ASTERISK,
     {{16, 16, 16, 16, 15, blue}, {16, 9, 16, 9, 2.2, white}, {16, 15, 16, 23, 2, white}}},
    {IDI_EXCLAMATION,
     {{16, 5, 4, 26, 3.5, amber},
      {16, 5, 28, 26, 3.5, amber},
      {4, 26, 28, 26, 3.5, amber},
      {16, 19, 16, 19, 10, amber},
      {16, 11, 16, 19, 1.9, ink},
      {16, 24.5, 16, 24.5, 2, ink}}},
};

/// How much of a pixel, from 0 to 1.
double coverage(const Stroke& stroke, int column, int row) {
  const double dx = stroke.x1 - stroke.x0, dy = stroke.y1 - stroke.y0;
  const double x = column + 0.5 - stroke.x0, y = row + 0.5 - stroke.y0;
  // The nearest point of the line, as a share of its length. The 1.0 keeps a disc, whose length is
  // 0, from dividing by zero.
  const double along = std::clamp((x * dx + y * dy) / std::max(dx * dx + dy * dy, 1.0), 0.0, 1.0);
  // The edge fades over one pixel: at radius 15, a centre 14.5 away counts 1, 15 away 0.5 and 15.5
  // away 0.
  return std::clamp(stroke.radius + 0.5 - std::hypot(x - along * dx, y - along * dy), 0.0, 1.0);
}

COLORREF blend(COLORREF ground, COLORREF color, double share) {
  COLORREF result = 0;
  for (const int shift : {0, 8, 16}) {
    const double level = (ground >> shift & 255) * (1 - share) + (color >> shift & 255) * share;
    result |= static_cast<COLORREF>(std::lround(level)) << shift;
  }
  return result;
}

}  // namespace

HICON LoadIconA(HINSTANCE, SystemIcon which) {
  // The handle points into the table, so it stays valid and nobody has to free it.
  for (NativeIcon& icon : icons)
    if (icon.name == which) return &icon;
  return nullptr;
}

bool DrawIcon(HDC context, std::int32_t x, std::int32_t y, HICON icon) {
  if (!icon) return false;
  for (int row = 0; row < iconSize; ++row)
    for (int column = 0; column < iconSize; ++column) {
      const COLORREF ground = GetPixel(context, x + column, y + row);
      COLORREF color = ground;
      for (const Stroke& stroke : icon->strokes)
        color = blend(color, stroke.color, coverage(stroke, column, row));
      // A pixel that no stroke touches has blended back to its ground and is left alone.
      if (color != ground) SetPixel(context, x + column, y + row, color);
    }
  return true;
}

}  // namespace lumenfold::platform
