// Pixels, lines, shapes and area fills of the current port.
#pragma once

#include <lumenfold/colors.h>
#include <lumenfold/geometry.h>
#include <lumenfold/ports.h>

namespace lumenfold {

enum ShapeVerb : std::uint8_t { frameShape, paintShape, eraseShape, invertShape, fillShape };

struct Polygon {
  std::uint16_t size;
  Rectangle box;
  PointVH points[];
};

// Single pixels
inline constexpr Operation<0x1e, 111, std::uint8_t(std::int16_t h, std::int16_t v)> TestPixelBlack;
inline constexpr Operation<0x1e, 157, void(std::int16_t h, std::int16_t v, const RGBTriple*)>
    SetPixelColor;
inline constexpr Operation<0x1e, 159, void(std::int16_t h, std::int16_t v, RGBTriple* out)>
    GetPixelColor;

// Pen and lines
inline constexpr Operation<0x1e, 30, void(std::int16_t h, std::int16_t v)> MovePenTo;
inline constexpr Operation<0x1e, 31, void(std::int16_t dh, std::int16_t dv)> MovePenBy;
inline constexpr Operation<0x1e, 32, void(std::int16_t h, std::int16_t v)> DrawLineTo;
inline constexpr Operation<0x1e, 33, void(std::int16_t dh, std::int16_t dv)> DrawLineBy;

// Shapes: frame, paint, erase, invert, fill with 8 bytes, fill with a pixel pattern
inline constexpr Operation<0x1e, 44, void(const Rectangle*)> FrameRectangle;
inline constexpr Operation<0x1e, 45, void(const Rectangle*)> PaintRectangle;
inline constexpr Operation<0x1e, 46, void(const Rectangle*)> EraseRectangle;
inline constexpr Operation<0x1e, 47, void(const Rectangle*)> InvertRectangle;
inline constexpr Operation<0x1e, 48, void(const Rectangle*, const BitPattern8*)> FillRectangle;
inline constexpr Operation<0x1e, 149, void(const Rectangle*, PixelPattern**)>
    FillRectangleColorPattern;

inline constexpr Operation<0x1e, 49, void(const Rectangle*)> FrameOvalShape;
inline constexpr Operation<0x1e, 50, void(const Rectangle*)> PaintOvalShape;
inline constexpr Operation<0x1e, 51, void(const Rectangle*)> EraseOvalShape;
inline constexpr Operation<0x1e, 52, void(const Rectangle*)> InvertOvalShape;
inline constexpr Operation<0x1e, 53, void(const Rectangle*, const BitPattern8*)> FillOvalShape;
inline constexpr Operation<0x1e, 150, void(const Rectangle*, PixelPattern**)>
    FillOvalShapeColorPattern;

inline constexpr Operation<0x1e, 54,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight)>
    FrameRoundRectangle;
inline constexpr Operation<0x1e, 55,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight)>
    PaintRoundRectangle;
inline constexpr Operation<0x1e, 56,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight)>
    EraseRoundRectangle;
inline constexpr Operation<0x1e, 57,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight)>
    InvertRoundRectangle;
inline constexpr Operation<0x1e, 58,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight,
                                const BitPattern8*)>
    FillRoundRectangle;
inline constexpr Operation<0x1e, 151,
                           void(const Rectangle*, std::int16_t ovalWidth, std::int16_t ovalHeight,
                                PixelPattern**)>
    FillRoundRectangleColorPattern;

/// Whole degrees, clockwise from twelve o'clock.
inline constexpr Operation<0x1e, 59, void(const Rectangle*, std::int16_t start, std::int16_t arc)>
    FrameArcShape;
inline constexpr Operation<0x1e, 60, void(const Rectangle*, std::int16_t start, std::int16_t arc)>
    PaintArcShape;
inline constexpr Operation<0x1e, 61, void(const Rectangle*, std::int16_t start, std::int16_t arc)>
    EraseArcShape;
inline constexpr Operation<0x1e, 62, void(const Rectangle*, std::int16_t start, std::int16_t arc)>
    InvertArcShape;
inline constexpr Operation<
    0x1e, 63, void(const Rectangle*, std::int16_t start, std::int16_t arc, const BitPattern8*)>
    FillArcShape;
inline constexpr Operation<
    0x1e, 152, void(const Rectangle*, std::int16_t start, std::int16_t arc, PixelPattern**)>
    FillArcShapeColorPattern;

inline constexpr Operation<0x1e, 82, void(ScanRegion**)> FrameRegion;
inline constexpr Operation<0x1e, 83, void(ScanRegion**)> PaintRegion;
inline constexpr Operation<0x1e, 84, void(ScanRegion**)> EraseRegion;
inline constexpr Operation<0x1e, 85, void(ScanRegion**)> InvertRegion;
inline constexpr Operation<0x1e, 86, void(ScanRegion**, const BitPattern8*)> FillRegion;
inline constexpr Operation<0x1e, 153, void(ScanRegion**, PixelPattern**)> FillRegionColorPattern;

inline constexpr Operation<0x1e, 101, void(Polygon**)> FramePolygon;
inline constexpr Operation<0x1e, 102, void(Polygon**)> PaintPolygon;
inline constexpr Operation<0x1e, 103, void(Polygon**)> ErasePolygon;
inline constexpr Operation<0x1e, 104, void(Polygon**)> InvertPolygon;
inline constexpr Operation<0x1e, 105, void(Polygon**, const BitPattern8*)> FillPolygon;
inline constexpr Operation<0x1e, 154, void(Polygon**, PixelPattern**)> FillPolygonColorPattern;

// Polygons, of up to 16,381 points: more are left out, with memoryFullError
/// The lines that the current port draws until ClosePolygon, none of which shows, are its sides. It
/// is the caller's, and whole only then.
inline constexpr Operation<0x1e, 97, Polygon**()> OpenPolygon;
inline constexpr Operation<0x1e, 98, void()> ClosePolygon;
inline constexpr Operation<0x1e, 99, void(Polygon**)> DisposePolygon;
inline constexpr Operation<0x1e, 100, void(Polygon**, std::int16_t dh, std::int16_t dv)>
    OffsetPolygon;
inline constexpr Operation<0x1e, 116, void(Polygon**, const Rectangle* from, const Rectangle* to)>
    MapPolygonBetweenRects;

// The standard procedures, for clients that put their own before them
inline constexpr Operation<0x1e, 135, void(PointVH end)> DefaultLineProc;
inline constexpr Operation<0x1e, 118, void(std::uint8_t verb, const Rectangle*)> DefaultRectProc;
inline constexpr Operation<0x1e, 119,
                           void(std::uint8_t verb, const Rectangle*, std::int16_t ovalWidth,
                                std::int16_t ovalHeight)>
    DefaultRoundRectProc;
inline constexpr Operation<0x1e, 120, void(std::uint8_t verb, const Rectangle*)> DefaultOvalProc;
inline constexpr Operation<
    0x1e, 121, void(std::uint8_t verb, const Rectangle*, std::int16_t start, std::int16_t arc)>
    DefaultArcProc;
inline constexpr Operation<0x1e, 122, void(std::uint8_t verb, Polygon**)> DefaultPolygonProc;
inline constexpr Operation<0x1e, 123, void(std::uint8_t verb, ScanRegion**)> DefaultRegionProc;

// Scrolling and area fills

/// What the current device's reference value points at while a match procedure is asked for
/// colours. It answers 1 in the pixel value for those that the fill stops at.
struct ColorMatchTarget {
  RGBTriple color;
  Word reference;  // the caller's
};

/// What is uncovered is erased, and takes the place of what `update` holds. With null it stays.
/// What user items show moves along: invalidate their places, and where it went.
inline constexpr Operation<
    0x1e, 87, void(const Rectangle*, std::int16_t dh, std::int16_t dv, ScanRegion** update)>
    ScrollRectangle;
/// For images of one bit and so many 16-bit words a row. The destination gets a mask: of what the
/// seed reaches over clear pixels, or with ComputeMaskBits of all that the edges don't reach.
inline constexpr Operation<0x1e, 89,
                           void(const void* source, void* destination, std::int16_t sourceRowBytes,
                                std::int16_t destinationRowBytes, std::int16_t height,
                                std::int16_t words, std::int16_t seedH, std::int16_t seedV)>
    SeedFillBits;
inline constexpr Operation<0x1e, 90,
                           void(const void* source, void* destination, std::int16_t sourceRowBytes,
                                std::int16_t destinationRowBytes, std::int16_t height,
                                std::int16_t words)>
    ComputeMaskBits;
/// Fills what has the colour that the *current* port has at the seed: make the source's port that.
inline constexpr Operation<0x1e, 162,
                           void(const BitmapRecord* source, const BitmapRecord* destination,
                                const Rectangle* from, const Rectangle* to, std::int16_t seedH,
                                std::int16_t seedV, ColorSearchProc match, Word reference)>
    SeedFillColorBits;
inline constexpr Operation<0x1e, 163,
                           void(const BitmapRecord* source, const BitmapRecord* destination,
                                const Rectangle* from, const Rectangle* to, const RGBTriple* color,
                                ColorSearchProc match, Word reference)>
    ComputeMaskColorBits;

}  // namespace lumenfold
