// Copies of pixels between bitmaps, pixel maps and ports.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

/// How source and destination pixels combine. Bit 3 marks the pattern modes of pens and fills; bit
/// 6 asks for dithering.
enum TransferMode : std::int32_t {
  sourceCopy,
  sourceOr,
  sourceXor,
  sourceClear,
  notSourceCopy,
  notSourceOr,
  notSourceXor,
  notSourceClear,
  patternCopy,
  patternOr,
  patternXor,
  patternClear,
  notPatternCopy,
  notPatternOr,
  notPatternXor,
  notPatternClear,
  blendMode = 32,
  addPinMode,
  addOverMode,
  subtractPinMode,
  transparentMode,
  addMaxMode,
  subtractOverMode,
  addMinMode,
  highlightMode = 50,
  ditherCopy = 64,
};

/// Copies and scales the pixels of one rectangle into the other, each in its bitmap's coordinates.
/// Pixels of 32 bits are averaged when they shrink. The colours of the current port tint the copy:
/// black on white leaves it as it is. The port's own regions clip what goes into the port; the
/// mask, which may be null, always does, in the destination's coordinates. Errors are the drawing
/// error.
inline constexpr Operation<0x1e, 88,
                           void(const BitmapRecord* source, const BitmapRecord* destination,
                                const Rectangle* from, const Rectangle* to, std::int16_t mode,
                                ScanRegion** mask)>
    TransferBits;
/// Copies where the mask is black; of a mask with colours, what comes closest to black. Like
/// CopyDeepMaskedBits it always writes pixels: a port that records a picture or a page doesn't
/// record it. Use TransferBits with a mask region there.
inline constexpr Operation<0x1e, 91,
                           void(const BitmapRecord* source, const BitmapRecord* mask,
                                const BitmapRecord* destination, const Rectangle* from,
                                const Rectangle* maskRect, const Rectangle* to)>
    CopyMaskedBits;
inline constexpr Operation<0x1e, 206,
                           void(const BitmapRecord* source, const BitmapRecord* mask,
                                const BitmapRecord* destination, const Rectangle* from,
                                const Rectangle* maskRect, const Rectangle* to, std::int16_t mode,
                                ScanRegion** region)>
    CopyDeepMaskedBits;
/// For callers who look after screens and devices themselves: copies on the current device only,
/// and is never recorded. The given regions, each of which may be null, clip too.
inline constexpr Operation<
    0x1e, 224,
    void(const BitmapRecord* source, const BitmapRecord* mask, const BitmapRecord* destination,
         const Rectangle* from, const Rectangle* maskRect, const Rectangle* to, std::int16_t mode,
         Word ignored, ScanRegion** visible, ScanRegion** clip, ScanRegion** region, Word unused)>
    TransferBitsExtended;
inline constexpr Operation<0x1e, 124,
                           void(const BitmapRecord* source, const Rectangle* from,
                                const Rectangle* to, std::int16_t mode, ScanRegion** mask)>
    DefaultBitsProc;

}  // namespace lumenfold
