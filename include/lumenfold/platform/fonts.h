// Fonts and text. 8-bit text is in code page 1252.
#pragma once

#include <lumenfold/platform/gdi_objects.h>

namespace lumenfold::platform {

struct LOGFONTA {
  std::int32_t lfHeight = 0;  // negative: of the characters; positive: of the line
  std::int32_t lfWidth = 0;
  std::int32_t lfEscapement = 0;
  std::int32_t lfOrientation = 0;
  std::int32_t lfWeight = 0;  // from 600 on: bold
  std::uint8_t lfItalic = 0;
  std::uint8_t lfUnderline = 0;
  std::uint8_t lfStrikeOut = 0;
  std::uint8_t lfCharSet = 1;
  std::uint8_t lfOutPrecision = 0;
  std::uint8_t lfClipPrecision = 0;
  std::uint8_t lfQuality = 0;
  std::uint8_t lfPitchAndFamily = 0;
  char lfFaceName[32] = {};
};

inline constexpr std::uint8_t DEFAULT_CHARSET = 1;
inline constexpr std::uint8_t SHIFTJIS_CHARSET = 128;
inline constexpr std::uint8_t ANTIALIASED_QUALITY = 4;  // smooth edges on desktops above 8 bits

struct ENUMLOGFONTA {
  LOGFONTA elfLogFont;
  char elfFullName[64];
  char elfStyle[32];
};

struct TEXTMETRICA {
  std::int32_t tmHeight, tmAscent, tmDescent, tmInternalLeading, tmExternalLeading;
  std::int32_t tmAveCharWidth, tmMaxCharWidth, tmWeight;
  std::uint8_t tmItalic, tmUnderlined;
  std::uint8_t tmPitchAndFamily;  // TMPF_FIXED_PITCH: the widths differ
  std::uint8_t tmCharSet;
};
inline constexpr std::uint8_t TMPF_FIXED_PITCH = 1;
inline constexpr std::uint32_t TRUETYPE_FONTTYPE = 4;

using FONTENUMPROCA = std::int32_t (*)(const ENUMLOGFONTA* font, const TEXTMETRICA* metrics,
                                       std::uint32_t fontType, std::intptr_t parameter);

/// Calls back once for each family, always in the same order and "System" among them, until the
/// procedure answers 0; with a family name, for that one only. Answers the last result.
std::int32_t EnumFontFamiliesA(HDC context, const char* family, FONTENUMPROCA procedure,
                               std::intptr_t parameter);

/// An unknown face name gets the sans-serif face.
HFONT CreateFontIndirectA(const LOGFONTA* font);
HFONT CreateFontA(std::int32_t height, std::int32_t width, std::int32_t escapement,
                  std::int32_t orientation, std::int32_t weight, std::uint32_t italic,
                  std::uint32_t underline, std::uint32_t strikeOut, std::uint32_t charSet,
                  std::uint32_t outPrecision, std::uint32_t clipPrecision, std::uint32_t quality,
                  std::uint32_t pitchAndFamily, const char* faceName);

// ---- Measuring: the width of a text is what TextOut moves on by

bool GetTextMetricsA(HDC context, TEXTMETRICA* metrics);
bool GetTextExtentPoint32A(HDC context, const char* text, std::int32_t count, SIZE* size);
bool GetTextExtentPoint32W(HDC context, const char16_t* text, std::int32_t count, SIZE* size);

// ---- Drawing

bool TextOutA(HDC context, std::int32_t x, std::int32_t y, const char* text, std::int32_t count);
bool TextOutW(HDC context, std::int32_t x, std::int32_t y, const char16_t* text,
              std::int32_t count);

inline constexpr std::uint32_t DT_LEFT = 0;
inline constexpr std::uint32_t DT_CENTER = 1;
inline constexpr std::uint32_t DT_RIGHT = 2;
inline constexpr std::uint32_t DT_VCENTER = 4;  // of a single line only
inline constexpr std::uint32_t DT_WORDBREAK = 0x10;
inline constexpr std::uint32_t DT_SINGLELINE = 0x20;
inline constexpr std::uint32_t DT_NOCLIP = 0x100;
inline constexpr std::uint32_t DT_CALCRECT = 0x400;
inline constexpr std::uint32_t DT_NOPREFIX = 0x800;

/// Text in a rectangle; a count of -1 ends it at its zero byte. Answers the height of the text.
std::int32_t DrawTextA(HDC context, const char* text, std::int32_t count, RECT* rectangle,
                       std::uint32_t format);

inline constexpr std::uint32_t TA_LEFT = 0;  // the point is the text's top left corner
inline constexpr std::uint32_t TA_BASELINE = 24;
std::uint32_t SetTextAlign(HDC context, std::uint32_t alignment);

// ---- The transform: text is placed and scaled by it

struct XFORM {
  float eM11 = 1, eM12 = 0, eM21 = 0, eM22 = 1, eDx = 0, eDy = 0;
};
inline constexpr std::int32_t GM_COMPATIBLE = 1;
inline constexpr std::int32_t GM_ADVANCED = 2;

/// Only an advanced context has a transform; it must be the identity before the context goes back.
std::int32_t SetGraphicsMode(HDC context, std::int32_t mode);
bool SetWorldTransform(HDC context, const XFORM* transform);

}  // namespace lumenfold::platform
