// Text in a port: its settings, drawing and measuring; and the fonts that there are. Text is in the
// native 8-bit character set, or in 16-bit characters when the port's font number is negative.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

// The current port's settings. Edges are smooth while the port's `textQuality` is 3.

/// A font menu lists native names, and nothing turns those into numbers: 0 is "System", 1 "MS Sans
/// Serif", 20 "Liberation Serif", 21 "Liberation Sans", 22 "Liberation Mono", 23 "Liberation Sans
/// Narrow". A number that no font has draws as 0.
inline constexpr Operation<0x1f, 1, void(std::int16_t number)> SetPortTextFont;

enum TextFace : std::uint8_t { boldFace = 1, italicFace = 2, underlineFace = 4 };
inline constexpr Operation<0x1f, 2, void(std::uint8_t faces)> SetPortTextFace;

/// sourceOr leaves what is behind the text, all others put the background colour there.
inline constexpr Operation<0x1f, 3, void(std::int16_t mode)> SetPortTextMode;
inline constexpr std::int16_t grayishTextMode = 49;  // as text that can't be chosen

inline constexpr Operation<0x1f, 4, void(std::int16_t size)> SetPortTextSize;

/// Kept for clients and pictures; text is drawn without them.
inline constexpr Operation<0x1f, 5, void(FixedPoint perSpace)> SetPortSpaceExtra;
inline constexpr Operation<0x1f, 14, void(FixedPoint perCharacter)> SetPortCharExtra;

// Drawing: text begins at the pen, on the base line, and moves it on

/// Through the port's own text procedure when it has one.
inline constexpr Operation<0x1f, 6, void(char)> DrawCharacter;

/// Also takes "pText" literals.
inline constexpr Operation<0x1f, 7, void(ConstCountedText)> DrawStringNative;
inline constexpr Operation<0x1f, 8, void(const void* text, std::int16_t first, std::int16_t count)>
    DrawTextNative;

/// What ports without a text procedure of their own draw with. The text is scaled by numerator over
/// denominator.
inline constexpr Operation<
    0x1f, 15, void(std::int16_t count, const void* text, PointVH numerator, PointVH denominator)>
    StandardTextProc;

/// Text broken into lines inside a rectangle, which is erased first. 1 centres the lines, -1 puts
/// them to the right. From line to line it is the font's ascent and descent, without its leading.
inline constexpr Operation<0x27, 18,
                           void(const void* text, std::int32_t length, const Rectangle*,
                                std::int16_t justification)>
    DrawTextBox;

// Measuring, in pixels

/// Through the port's own measuring procedure when it has one.
inline constexpr Operation<0x1f, 9, std::int16_t(char)> MeasureCharacter;
inline constexpr Operation<0x1f, 11,
                           std::int16_t(const void* text, std::int16_t first, std::int16_t count)>
    MeasureTextSpan;
inline constexpr Operation<0x1f, 10, std::int16_t(ConstCountedText)> MeasureStringWidth;
inline constexpr Operation<0x1f, 13, void(FontInfo* out)> GetPortFontMetrics;

/// What ports without a measuring procedure of their own measure with. Answers the width before
/// scaling; the font information, which may be null, gets the scaled ascent and descent.
inline constexpr Operation<0x1f, 16,
                           std::int16_t(std::int16_t count, const void* text, PointVH* numerator,
                                        PointVH* denominator, FontInfo* out)>
    MeasureTextScaled;

inline constexpr Operation<0x1f, 12, void(Word, Word, Word)> FontNoOp12;

// Fonts

/// Empty when no font has the number, or when it is known by its native name only.
inline constexpr Operation<0x2b, 2, void(std::int16_t number, CountedText out)> GetFontNameByNumber;
inline constexpr Operation<0x2b, 3, bool()> FontFeaturePresent;

/// A native font for the port's settings, which the caller deletes.
inline constexpr Operation<0x17, 10, void*(const DrawingPort*)> GetPortNativeFont;

}  // namespace lumenfold
