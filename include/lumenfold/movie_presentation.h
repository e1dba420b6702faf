// Presenting a movie: on the whole screen, in its information box, and at a text that is asked for.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// ---- The whole screen

struct FullScreenState;

namespace fullScreenFlag {
inline constexpr std::uint32_t hideCursor = 1, keepMenuBar = 4;
inline constexpr std::uint32_t onlyTrySize = 8;  // all is restored at once; there is no state
}  // namespace fullScreenFlag

/// Sizes the screen, if it can, and tells its size. All but `out` may be null. The window covers it
/// until the end. Its ground is a pattern: to erase in another colour, give SetBackPattern white.
inline constexpr Operation<2, 563,
                           ErrorCode(FullScreenState** out, GraphicsDevice**, std::int16_t* width,
                                     std::int16_t* height, ToolboxWindow** window,
                                     const RGBTriple* color, std::uint32_t flags)>
    FullScreenBegin;
inline constexpr Operation<2, 564, ErrorCode(FullScreenState*, std::uint32_t unused)> FullScreenEnd;

// ---- Information

/// The library has no component of this type.
inline constexpr FourCharacterCode aboutBoxType = "nota"_4cc;
struct RecordedPicture;
inline constexpr ComponentRequest<0x1C, std::int32_t(
                                            RecordedPicture**, ConstCountedText name,
                                            ConstCountedText rights, ConstCountedText information,
                                            ConstCountedText title, ModalFilter, Word reference)>
    AboutBoxShow;

/// Poster, name, rights and information. memoryFullError without a component for the box.
inline constexpr Operation<2, 521, ErrorCode(Movie, ModalFilter, Word reference)>
    MovieShowInformation;

// ---- Text

/// The low 16 bits go to the media handlers.
namespace findTextFlag {
inline constexpr std::uint32_t includingCurrentSample = 0x1, fromOffset = 0x10;  // set by an offset
inline constexpr std::uint32_t backwards = 0x4;
inline constexpr std::uint32_t withoutMoving = 0x10000, withoutHighlight = 0x20000,
                               oneTrackOnly = 0x40000, onlyEnabledTracks = 0x80000;
}  // namespace findTextFlag

inline constexpr ErrorCode noTextTrackError = -1;
/// The last three, which may be null, say where to begin and then where the text is. A negative
/// time is the movie's own, a negative offset none. The search wraps round. In the sample that
/// shows it finds a text only when it gets an offset.
inline constexpr Operation<2, 519,
                           ErrorCode(Movie, const void* text, std::int32_t size,
                                     std::uint32_t flags, Track*, TimeValue*, std::int32_t* offset)>
    MovieFindText;

/// What the handlers of media with this characteristic answer; the library has none. Times are the
/// movie's, not the media's, and a search goes on at the other end by itself.
inline constexpr FourCharacterCode textCharacteristic = "text"_4cc;
inline constexpr ComponentRequest<
    0x105, std::int32_t(const void* text, std::int32_t size, std::uint32_t flags, TimeValue from,
                        TimeValue* found, TimeValue* duration, std::int32_t* offset)>
    TextMediaFind;
/// Three times -1 clears all highlights.
inline constexpr ComponentRequest<0x106, std::int32_t(TimeValue, std::int32_t first,
                                                      std::int32_t end, Word unused)>
    TextMediaHighlight;

}  // namespace lumenfold
