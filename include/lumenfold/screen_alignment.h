// Images are drawn fastest where their rows begin on a word of the screen's memory. These
// operations put rectangles and windows there, and keep them there while the user drags.
#pragma once

#include <lumenfold/devices.h>
#include <lumenfold/windows.h>

namespace lumenfold {

/// Has the last word on a global rectangle that was aligned. Null is none, everywhere.
struct AlignmentProcRecord {
  void (*procedure)(Rectangle* inOut, Word refcon);
  Word refcon;
};

/// Moves a global rectangle sideways, to the nearest place that suits the screens under it.
inline constexpr Operation<0x03, 76, void(Rectangle* inOut, const AlignmentProcRecord*)>
    AlignScreenRect;

// The part of the window that is to be aligned is in its coordinates; null is all of it.
inline constexpr Operation<
    0x03, 77, void(ToolboxWindow*, bool toFront, const Rectangle* part, const AlignmentProcRecord*)>
    AlignWindow;
inline constexpr Operation<0x03, 78,
                           void(ToolboxWindow*, PointVH start, const Rectangle* bounds,
                                const Rectangle* part, const AlignmentProcRecord*)>
    DragAlignedWindow;

enum DragAxis : std::int16_t { dragFreely = 0, dragHorizontally = 1, dragVertically = 2 };
inline constexpr PointVH releasedOutside{INT16_MIN, INT16_MIN};

/// The region's outline follows the mouse in the current port, as far as the limit; beyond the slop
/// it vanishes. Answers how far it went, or `releasedOutside`; the region ends as that outline. It
/// goes to the mouse once even when the button is up already: ask IsMouseButtonDown first.
inline constexpr Operation<0x03, 79,
                           PointVH(ScanRegion**, PointVH start, const Rectangle* limit,
                                   const Rectangle* slop, std::int16_t axis, void (*action)(),
                                   const Rectangle* aligned, const AlignmentProcRecord*)>
    DragAlignedGrayRegion;

/// Either place may be null.
inline constexpr Operation<0x03, 85, ErrorCode(GraphicsDevice*** device, Rectangle* global)>
    GetCurrentDeviceRect;

// No screen magnifies its pixels: the scale is 1.0. notIndexedDeviceError for a device without a
// driver's reference, which are all that the library makes.
inline constexpr Operation<0x03, 90,
                           ErrorCode(GraphicsDevice**, std::int16_t depth, FixedPoint* inOut)>
    DeviceHasScale;
inline constexpr Operation<0x03, 91,
                           ErrorCode(GraphicsDevice**, FixedPoint* scale, std::int16_t* flags)>
    GetDeviceScale;
inline constexpr Operation<0x03, 92,
                           ErrorCode(GraphicsDevice**, FixedPoint scale, std::int16_t flags)>
    SetDeviceScale;

// Without an effect, for callers that still use them
inline constexpr Operation<0x03, 88, ErrorCode(Word, Word)> ImageManagerNoOp88;
inline constexpr Operation<0x03, 89, ErrorCode(Word, Word)> ImageManagerNoOp89;

}  // namespace lumenfold
