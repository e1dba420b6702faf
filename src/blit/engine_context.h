// The working record of one transfer or shape: what family set-ups, choosers and loops are given.
#pragma once

#include <lumenfold/devices.h>
#include <lumenfold/transfers.h>

#include <array>
#include <vector>

#include "blit/pixels/pixel_rows.h"
#include "drawing/geometry/region_scan.h"

namespace lumenfold {

/// A bitmap, pixel map or port described alike. Packed pixels of 24 bits count as pixels of 32 bits
/// in rows of twice the bytes; PixelRows knows where they lie.
struct PixelMapDescriptor {
  std::uint8_t* base;
  std::int32_t rowBytes;
  Rectangle bounds;
  std::int32_t pixelType, pixelSize, componentCount, componentSize;
  ColorLookupTable** colorTable;
  int depthShift;  // log2 of the pixel size
  bool isPixelMap, isScreen;
  FourCharacterCode pixelFormat;
  PixelMapLink** deviceLink;
  Handle storage;  // the handle that holds the pixels, when one does

  bool isIndexed() const { return depthShift < 4; }
  /// Pixels that only the window system reaches.
  bool needsWindowSystem() const {
    return deviceLink && (*deviceLink)->flags & linkNeedsWindowSystem;
  }
  WordGrid grid() const { return {bounds.left, depthShift}; }
};

/// The device describes the screen; null is the current one.
PixelMapDescriptor describePixels(const BitmapRecord* any, GraphicsDevice** device = nullptr);
/// Gives a map pixels of the same kind.
void setPixelLayout(PixelMap& map, const PixelMapDescriptor& example);
/// The description must outlive them.
PixelRows pixelRowsOf(const PixelMapDescriptor& map);
/// Whether every pixel of a rectangle can be reached by PixelRows::bytes.
bool liesInMemory(const PixelRows& rows, const PixelMapDescriptor& map, const Rectangle& r);

/// One value for each index of up to 8 bits.
using IndexTable = std::array<std::uint32_t, 256>;

/// What a shape is filled with.
struct FillPattern {
  int type;               // 0: 8 x 8 bits in the port's colours; otherwise the pixel pattern's
  BitPattern8 bits;       // of type 0
  bool solid;             // all bits are set
  PixelPattern** pixels;  // of the other types
  PointVH origin;         // the port's point (0, 0) has this place in the pattern

  /// The rows as words of the destination, made by prepareFillPattern. They repeat to the right
  /// from the first column of the destination's pixels, and downwards from the port's row
  /// -origin.v.
  std::vector<std::uint32_t> words;
  int wordsPerRow;

  int rowCount() const { return static_cast<int>(words.size()) / wordsPerRow; }
};

class PatternPainter;
struct EngineContext;
/// Draws what a context describes.
using EngineLoop = void (*)(EngineContext&);

struct EngineContext {
  DrawingPort* port;
  bool isColorPort;
  std::int32_t mode;                     // prepared for the destination; patterns may rewrite it
  bool colorize;                         // the mode colours the source: not plain black on white
  std::uint32_t forePixels, backPixels;  // pixel values, repeated over 32 bits
  RGBTriple foreRGB, backRGB;
  RGBTriple operationWeights;     // of the arithmetic modes, each at least 1
  std::uint32_t highlightPixels;  // repeated over 32 bits

  PixelMapDescriptor srcMap, dstMap, maskMap;
  Rectangle srcRect, dstRect, maskRect;
  Rectangle srcRectGiven, dstRectGiven, maskRectGiven;
  Rectangle clipRect;  // what can change: dstRect within the boxes of all regions

  /// The port's visible and clip region when it is drawn into, then the request's; some are null.
  ScanRegion** regions[5];
  int regionKind;  // 0: clipRect is all there is to clip by
  bool hasMask;    // a one-bit mask bitmap takes part

  bool translateColors;  // source pixels pass the translation table
  bool colorizeOneBit;   // a one-bit source in a colouring mode on deeper pixels
  bool deviceHasSearch;  // clients match the current device's colours
  IndexTable translationTable;

  std::int32_t topRow, bottomRow, rowDirection;  // first row, where to stop, 1 down or -1 up

  PixelRows srcPixels, dstPixels;
  FillPattern pattern;           // shapes
  PointVH lineStart, lineEnd;    // lines: the upper end comes first
  PatternPainter* spanPainter;   // what the built-in loop for spans draws with
  EngineLoop loopRoutine;        // stored by the chooser that accepts
  std::uint32_t finishArgument;  // for its finish routine

  bool isMasked() const { return regionKind != 0 || hasMask; }
};

/// Has the rows of a rectangle drawn, downwards.
void setRows(EngineContext& context, const Rectangle& covered);

/// A copy to be done. The records that it names are the caller's, of any kind that a client may
/// pass as a bitmap.
struct TransferRequest {
  const BitmapRecord* source;
  const BitmapRecord* mask;
  const BitmapRecord* destination;
  Rectangle sourceRect, maskRect, destinationRect;
  std::int32_t mode;
  ScanRegion** regions[3];  // clip as well; null ones are wide open
  bool plainColors;         // black on white, whatever the port's colours
};

}  // namespace lumenfold
