// Small services of the desktop: beep, colour dialog, task bar, debugger.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

inline constexpr Operation<0x25, 3, void(std::int16_t soundCode)> PlayAlertBeep;

/// Stops in the debugger, if one is attached.
inline constexpr Operation<0x1d, 33, void()> DebuggerBreakOperation;
/// The same, after a line on the debug output.
inline constexpr Operation<0x1d, 34, void(CountedText message)> DebugMessageBreak;

/// Asks the user for a colour; false, and nothing stored, when he cancels. The point has no
/// meaning; the prompt may be null.
inline constexpr Operation<0x1d, 25,
                           bool(PointVH, CountedText prompt, const RGBTriple* in, RGBTriple* out)>
    PickColor;

inline constexpr Operation<0x17, 11, bool(bool show)> ShowTaskBar;
inline constexpr Operation<0x17, 12, bool()> TaskBarPresent;

/// The folder for preferences ('pref') or temporary files ('temp'). The path, zero-terminated,
/// takes up to 260 bytes; volume and directory are always 0.
inline constexpr Operation<0x1d, 26,
                           ErrorCode(std::int16_t volume, FourCharacterCode kind, bool create,
                                     std::int16_t* volumeOut, std::int32_t* directory, char* path)>
    LocateSpecialFolder;

/// The 'CURS' resource of that id.
inline constexpr Operation<0x1e, 211, Handle(std::int16_t id)> GetCursorResource;

}  // namespace lumenfold
