// Drawing ports: the state that every drawing operation works on.
#pragma once

#include <lumenfold/pixel_maps.h>
#include <lumenfold/regions.h>

namespace lumenfold {

struct ColorPalette;
struct Polygon;
struct TransformMatrix;

struct FontInfo {
  std::int16_t ascent, descent, widest, leading;
};

/// The procedures through which a port draws. An empty record slot stands for the standard one,
/// which is a public operation: a client's procedure can call it.
struct DrawingProcRecord {
  void (*text)(std::int16_t count, const void* text, PointVH numerator, PointVH denominator);
  void (*line)(PointVH end);
  void (*rectangle)(std::uint8_t verb, const Rectangle*);
  void (*roundRectangle)(std::uint8_t verb, const Rectangle*, std::int16_t ovalWidth,
                         std::int16_t ovalHeight);
  void (*oval)(std::uint8_t verb, const Rectangle*);
  void (*arc)(std::uint8_t verb, const Rectangle*, std::int16_t startAngle, std::int16_t arcAngle);
  void (*polygon)(std::uint8_t verb, Polygon**);
  void (*region)(std::uint8_t verb, ScanRegion**);
  void (*bits)(const BitmapRecord* source, const Rectangle* from, const Rectangle* to,
               std::int16_t mode, ScanRegion** mask);
  void (*pictureComment)(std::int16_t kind, std::int16_t size, Handle data);
  std::int16_t (*measureText)(std::int16_t count, const void* text, PointVH* numerator,
                              PointVH* denominator, FontInfo* out);
  void (*getPictureData)(void* destination, std::int16_t count);
  void (*putPictureData)(const void* source, std::int16_t count);
};

/// Colour ports have these beside them.
struct ColorDrawingProcRecord : DrawingProcRecord {
  void (*pictureOpcode)(Rectangle* frame, const Rectangle* destination, std::uint16_t opcode,
                        std::uint16_t version);
  ErrorCode (*compressedImage)(const BitmapRecord* image, const Rectangle* source,
                               const TransformMatrix*, std::int16_t mode, ScanRegion** mask,
                               const BitmapRecord* matte, const Rectangle* matteRect,
                               std::int16_t flags);
  void* reserved[5];
};

struct ColorPortExtras {
  RGBTriple operationColor;  // the weight of the arithmetic modes
  RGBTriple highlightColor;
  ColorPalette** palette;
  std::uint16_t foregroundEntry, backgroundEntry;  // of the palette
  std::uint16_t flags;
  GraphicsDevice** worldDevice;
  std::uint8_t ownsDevice, pixelsPurgeable;
};
inline constexpr std::uint16_t foregroundFromPalette = 1, backgroundFromPalette = 2,
                               extrasInitialized = 0x8000;

/// What a colour port has in the place of a bitmap.
struct ColorPortPixels {
  PixelMap** map;
  std::uint16_t version;  // its two high bits are set, which no bitmap's row bytes have
  std::int16_t characterExtra;
  std::uint16_t penFraction;
  ColorPortExtras** extras;
};

struct DrawingPort {
  std::int16_t device;
  union {
    BitmapRecord bitmap;
    ColorPortPixels color;
  };
  Rectangle portRect;
  ScanRegion** visibleRegion;
  ScanRegion** clipRegion;
  BitPattern8 backPattern, fillPattern, penPattern;                        // one-bit ports
  PixelPattern **backPixelPattern, **fillPixelPattern, **penPixelPattern;  // colour ports
  RGBTriple foregroundColor, backgroundColor;                              // colour ports
  PointVH penLocation;
  PointVH penSize;  // v height, h width
  std::uint16_t penMode;
  std::int16_t penVisibility;  // negative: hidden
  std::uint16_t font;
  std::uint8_t face;
  std::uint8_t textQuality;  // 3: smooth edges, except over pixels that the client has provided
  std::uint16_t textMode;
  std::uint16_t textSize;
  FixedPoint spaceExtra;
  std::uint32_t foregroundValue, backgroundValue;  // pixel values; one-bit ports: ColorConstant
  std::uint16_t colorBit;
  std::uint16_t patternStretch;
  Handle pictureRecording;
  Handle regionRecording;
  std::uint32_t polygonRecording;
  const DrawingProcRecord* procedures;  // the client's record, not a copy; null: the standard ones

  bool isColor() const { return static_cast<std::int16_t>(color.version) < 0; }
  bool isOffscreenWorld() const {
    return (color.version & offscreenWorldVersion) == offscreenWorldVersion;
  }
};

struct PenSettings {
  PointVH location, size;
  std::uint16_t mode;  // bit 15: a pixel pattern
  union {
    BitPattern8 pattern;
    PixelPattern** pixelPattern;
  };
};

/// The globals that a client may own; the library writes them into the record whose last field's
/// address InitializeDrawingGlobals is given.
struct DrawingGlobals {
  std::uint16_t privateWords[22];
  std::uint16_t flags;
  std::uint16_t morePrivateWords[6];
  struct {
    std::uint16_t size;
    Rectangle box;
  } wideOpenBody;
  void* wideOpenMaster;
  ScanRegion** wideOpenRegion;
  std::int32_t randomSeed;
  BitmapRecord screenBitmap;
  CursorImage arrow;
  BitPattern8 darkGrey, lightGrey, grey, black, white;
  DrawingPort* currentPort;  // not kept up to date: GetCurrentPort knows
};

inline constexpr Operation<0x1e, 1, void(DrawingPort** currentPort)> InitializeDrawingGlobals;

// The record is the caller's and stays where it is until the port is released: the library knows it
// by its address. A port that is initialised or reset becomes the current one and draws into the
// current device. Errors, missing memory above all, are the drawing error.
inline constexpr Operation<0x1e, 2, void(DrawingPort*)> InitializeDrawingPort;
inline constexpr Operation<0x1e, 3, void(DrawingPort*)> ResetDrawingPort;
inline constexpr Operation<0x1e, 4, void(DrawingPort*)> ReleaseDrawingPort;
inline constexpr Operation<0x1e, 136, void(DrawingPort*)> InitializeColorDrawingPort;
inline constexpr Operation<0x1e, 137, void(DrawingPort*)> ResetColorDrawingPort;
inline constexpr Operation<0x1e, 138, void(DrawingPort*)> ReleaseColorDrawingPort;

/// Of the calling thread. Null chooses the default port. The device stays, and colors are matched
/// to its pixels: after an offscreen world, SetCurrentPortAndDevice chooses both.
inline constexpr Operation<0x1e, 5, void(DrawingPort*)> SetCurrentPort;
/// All ones as long as the thread has set none. Drawing then works on the default port.
inline constexpr Operation<0x1e, 6, DrawingPort*(DrawingPort** out)> GetCurrentPort;
/// How the last drawing operation went, whichever thread's it was.
inline constexpr Operation<0x1e, 205, ErrorCode()> GetDrawingError;

// All that follows works on the current port.
/// For one-bit ports. The record is copied, and the pixels stay the caller's.
inline constexpr Operation<0x1e, 8, void(const BitmapRecord*)> SetPortBitmap;
/// The port takes the map itself, not a copy. When it is released it disposes of the one that it
/// has, but not of its colours: give it back its own before, and dispose of yours.
inline constexpr Operation<0x1e, 158, void(PixelMap**)> SetPortPixelMap;
/// These two change the port alone. For a window there are SizeWindowRecord and MoveWindowTo.
inline constexpr Operation<0x1e, 9, void(std::int16_t width, std::int16_t height)> SetPortSize;
inline constexpr Operation<0x1e, 10, void(std::int16_t left, std::int16_t top)> MovePortToGlobal;
/// The clip region keeps its numbers, and so lies over other pixels.
inline constexpr Operation<0x1e, 11, void(std::int16_t h, std::int16_t v)> SetPortOrigin;
/// Both copy the region.
inline constexpr Operation<0x1e, 12, void(ScanRegion**)> SetPortClipRegion;
inline constexpr Operation<0x1e, 13, void(ScanRegion**)> GetPortClipRegion;
inline constexpr Operation<0x1e, 14, void(const Rectangle*)> ClipPortToRect;
inline constexpr Operation<0x1e, 107, void(PointVH*)> LocalToGlobalPoint;
inline constexpr Operation<0x1e, 108, void(PointVH*)> GlobalToLocalPoint;

/// Nothing is drawn while the visibility is negative.
inline constexpr Operation<0x1e, 21, void()> DecrementPenVisibility;
inline constexpr Operation<0x1e, 22, void()> IncrementPenVisibility;
inline constexpr Operation<0x1e, 23, void(PointVH* out)> GetPenLocation;
inline constexpr Operation<0x1e, 24, void(PenSettings* out)> CopyPenSettings;
inline constexpr Operation<0x1e, 25, void(const PenSettings*)> RestorePenSettings;
inline constexpr Operation<0x1e, 26, void(std::int16_t width, std::int16_t height)> SetPenSize;
inline constexpr Operation<0x1e, 27, void(std::int16_t mode)> SetPenMode;
inline constexpr Operation<0x1e, 28, void(const BitPattern8*)> SetPenPattern;
inline constexpr Operation<0x1e, 15, void(const BitPattern8*)> SetBackPattern;
/// The pattern stays the caller's, who must keep it as long as the port has it.
inline constexpr Operation<0x1e, 145, void(PixelPattern**)> SetPenPixelPattern;
inline constexpr Operation<0x1e, 146, void(PixelPattern**)> SetBackPixelPattern;
inline constexpr Operation<0x1e, 29, void()> ResetPen;
inline constexpr Operation<0x1e, 36, void(std::int16_t)> SetPortColorBit;
inline constexpr Operation<0x1e, 165, void(const RGBTriple*)> SetOperationColor;
inline constexpr Operation<0x1e, 166, void(const RGBTriple*)> SetHighlightColor;

inline constexpr Operation<0x1e, 117, void(DrawingProcRecord* out)> GetDefaultDrawingProcs;
inline constexpr Operation<0x1e, 176, void(ColorDrawingProcRecord* out)>
    GetDefaultColorDrawingProcs;

inline constexpr Operation<0x1e, 16, void()> DrawingNoOp16;
inline constexpr Operation<0x1e, 20, void()> DrawingNoOp20;
inline constexpr Operation<0x1e, 171, void()> DrawingNoOp171;

}  // namespace lumenfold
