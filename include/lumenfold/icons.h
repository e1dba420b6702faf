// Icons: one-bit and colour icons, and icon families, of which the member that suits size and
// device is drawn.
#pragma once

#include <lumenfold/pixel_maps.h>
#include <lumenfold/regions.h>

namespace lumenfold {

/// The members of a family, in the order of their places: large, small and mini icons, each with
/// one bit and a mask, 4 bits and 8 bits.
inline constexpr FourCharacterCode iconFamilyTypes[] = {"ICN#"_4cc, "icl4"_4cc, "icl8"_4cc,
                                                        "ics#"_4cc, "ics4"_4cc, "ics8"_4cc,
                                                        "icm#"_4cc, "icm4"_4cc, "icm8"_4cc};

struct IconFamily {
  std::uint16_t isCache;
  std::uint16_t label;  // the number in its high byte
  Handle members[9];    // null: none
};

/// Finds a member; null when there is none.
using IconLoader = Handle (*)(FourCharacterCode type, Word data);

/// A family that asks for its members when they are first needed.
struct IconCache : IconFamily {
  Word data;
  IconLoader loader;
};

/// A colour icon with its own colours. The bitmaps get their addresses whenever it is drawn.
struct ColorIconRecord {
  PixelMap map;
  BitmapRecord mask;
  BitmapRecord image;  // for ports without colours
  Handle pixels;
  std::uint8_t bits[];  // of the mask, then of the image
};

/// One of the first row and one of the second, or 0.
namespace iconAlignment {
inline constexpr std::int16_t middle = 1, top = 2, bottom = 3;
inline constexpr std::int16_t center = 4, left = 8, right = 12;
}  // namespace iconAlignment

/// One of the first row, and `selected` and a label as wanted.
namespace iconTransform {
inline constexpr std::int16_t disabled = 1, offline = 2, open = 3;
inline constexpr std::int16_t selected = 0x4000;
constexpr std::int16_t labelled(int label) { return static_cast<std::int16_t>(label << 8); }
}  // namespace iconTransform

/// Which members are meant: a bit each, a byte for each size.
namespace iconSelector {
inline constexpr std::uint32_t large1 = 1, large4 = 2, large8 = 4;
inline constexpr std::uint32_t small1 = 0x100, small4 = 0x200, small8 = 0x400;
inline constexpr std::uint32_t mini1 = 0x10000, mini4 = 0x20000, mini8 = 0x40000;
inline constexpr std::uint32_t all = 0xFFFFFFFF;
}  // namespace iconSelector

/// Anything but 0 ends the walk.
using IconAction = ErrorCode (*)(FourCharacterCode type, Handle* member, Word data);

// Single icons; null when there is none. A colour icon is the caller's, one of one bit its file's.
inline constexpr Operation<0x12, 1, ColorIconRecord**(std::int16_t id)> GetColorIcon;
inline constexpr Operation<0x12, 2, void(const Rectangle*, ColorIconRecord**)> DrawColorIcon;
inline constexpr Operation<0x12, 3, void(ColorIconRecord**)> DisposeColorIcon;
inline constexpr Operation<0x12, 4, Handle(std::int16_t id)> GetMonochromeIcon;
inline constexpr Operation<0x12, 5, void(const Rectangle*, Handle)> DrawMonochromeIcon;

// Families and caches
inline constexpr Operation<0x12, 7, ErrorCode(IconFamily*** out)> NewIconFamily;
/// The family takes the handle itself; the member that it had before stays as it is.
inline constexpr Operation<0x12, 8, ErrorCode(Handle member, IconFamily**, FourCharacterCode type)>
    SetIconFamilyMember;
inline constexpr Operation<0x12, 9, ErrorCode(Handle* out, IconFamily**, FourCharacterCode type)>
    GetIconFamilyMember;
inline constexpr Operation<0x12, 10,
                           ErrorCode(IconFamily**, std::uint32_t selector, IconAction, Word data)>
    ForEachIconFamilyMember;
/// Takes the selected members from resources, in their order up to the first that is missing: those
/// behind it stay out.
inline constexpr Operation<0x12, 11,
                           ErrorCode(IconFamily*** out, std::int16_t id, std::uint32_t selector)>
    GetIconFamily;
/// For a cache too, by a cast. Members that are resources stay with their file.
inline constexpr Operation<0x12, 12, ErrorCode(IconFamily**, std::uint8_t disposeMembers)>
    DisposeIconFamily;
inline constexpr Operation<0x12, 14, ErrorCode(IconCache*** out, IconLoader, Word data)>
    NewIconCache;
inline constexpr Operation<0x12, 29, ErrorCode(IconCache**, Word* out)> GetIconCacheData;
inline constexpr Operation<0x12, 30, ErrorCode(IconCache**, Word data)> SetIconCacheData;
inline constexpr Operation<0x12, 31, ErrorCode(IconCache**, IconLoader* out)> GetIconCacheLoader;
inline constexpr Operation<0x12, 32, ErrorCode(IconCache**, IconLoader)> SetIconCacheLoader;

// Labels: 0 is none, 1 to 7 tint an icon. Either output may be null.
inline constexpr Operation<0x12, 17,
                           ErrorCode(std::int16_t label, RGBTriple* color, CountedText name)>
    GetIconLabel;
inline constexpr Operation<0x12, 27, ErrorCode(IconFamily**, std::int16_t label)>
    SetIconFamilyLabel;
inline constexpr Operation<0x12, 28, std::int16_t(IconFamily**)> GetIconFamilyLabel;

// Drawing. noIconMemberError when there is no member of any size.
inline constexpr Operation<0x12, 6,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, std::int16_t id)>
    PlotIconFromResource;
inline constexpr Operation<0x12, 13,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, IconFamily**)>
    PlotIconFamily;
/// Loads the members that drawing would need.
inline constexpr Operation<0x12, 15,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, IconCache**)>
    LoadIconCache;
inline constexpr Operation<0x12, 16,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, IconLoader, Word data)>
    PlotIconFromProcedure;
inline constexpr Operation<0x12, 33,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, Handle icon)>
    PlotIconHandle;
inline constexpr Operation<0x12, 34,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, Handle icon)>
    PlotSmallIconHandle;
inline constexpr Operation<0x12, 35,
                           ErrorCode(const Rectangle*, std::int16_t alignment,
                                     std::int16_t transform, ColorIconRecord**)>
    PlotColorIconTransformed;

// What an icon's mask covers
inline constexpr Operation<
    0x12, 18, std::uint8_t(PointVH, const Rectangle* icon, std::int16_t alignment, std::int16_t id)>
    PointInIconFromResource;
inline constexpr Operation<
    0x12, 19, std::uint8_t(PointVH, const Rectangle* icon, std::int16_t alignment, IconFamily**)>
    PointInIconFamily;
inline constexpr Operation<0x12, 20,
                           std::uint8_t(PointVH, const Rectangle* icon, std::int16_t alignment,
                                        IconLoader, Word data)>
    PointInIconFromProcedure;
inline constexpr Operation<0x12, 21,
                           std::uint8_t(const Rectangle* tested, const Rectangle* icon,
                                        std::int16_t alignment, std::int16_t id)>
    RectInIconFromResource;
inline constexpr Operation<0x12, 22,
                           std::uint8_t(const Rectangle* tested, const Rectangle* icon,
                                        std::int16_t alignment, IconFamily**)>
    RectInIconFamily;
inline constexpr Operation<0x12, 23,
                           std::uint8_t(const Rectangle* tested, const Rectangle* icon,
                                        std::int16_t alignment, IconLoader, Word data)>
    RectInIconFromProcedure;
inline constexpr Operation<0x12, 24,
                           ErrorCode(ScanRegion**, const Rectangle* icon, std::int16_t alignment,
                                     std::int16_t id)>
    IconFromResourceToRegion;
inline constexpr Operation<
    0x12, 25, ErrorCode(ScanRegion**, const Rectangle* icon, std::int16_t alignment, IconFamily**)>
    IconFamilyToRegion;
inline constexpr Operation<0x12, 26,
                           ErrorCode(ScanRegion**, const Rectangle* icon, std::int16_t alignment,
                                     IconLoader, Word data)>
    IconFromProcedureToRegion;

}  // namespace lumenfold
