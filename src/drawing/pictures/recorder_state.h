// An open picture: what is written so far, and what it has last said about the port, so that only
// changes are written.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/pictures.h>
#include <lumenfold/transfers.h>

#include <vector>

#include "drawing/colors/brightness.h"

namespace lumenfold {

inline constexpr std::uint16_t pictureVersion1 = 1, pictureVersion2 = 0x02FF;

/// 8 bytes, or everything that the picture says of a pixel pattern.
struct RecordedPattern {
  BitPattern8 bits;
  std::vector<std::uint8_t> pixels;
};

struct PictureRecorder {
  RecordedPicture** picture;
  std::int32_t room = 512;
  std::int32_t length = 10;  // 0: there was no memory, nothing more is written
  std::uint16_t version;

  ScanRegion** clip;
  PointVH origin;
  std::uint32_t foregroundValue = blackColor, backgroundValue = whiteColor;
  RGBTriple foreground = blackRGB, background = whiteRGB;
  RGBTriple operationColor{}, highlightColor{};
  RecordedPattern penPattern, backPattern, fillPattern;
  PointVH penSize{1, 1};
  std::uint16_t penMode = patternCopy;
  PointVH ovalSize{};
  Rectangle lastRect{};
  PointVH lineEnd{};

  std::uint16_t font = 0, textMode = sourceOr, textSize = 0;
  std::uint8_t face = 0;
  FixedPoint spaceExtra = 0;
  std::int16_t characterExtra = 0;
  PointVH textNumerator{1, 1}, textDenominator{1, 1};
  PointVH textLocation{};
  std::uint32_t glyphState = 0x80808080;
  std::vector<std::uint16_t> namedFonts;
};

/// The current port's, or null.
PictureRecorder* openRecorder();

}  // namespace lumenfold
