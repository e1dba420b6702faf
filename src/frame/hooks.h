// Calls that go up: a lower folder calls through a hook, the folder that knows the answer installs
// it when its manager starts and takes it out when it stops. An empty hook means that the manager
// is not there.
#pragma once

#include <lumenfold/components.h>

#include <atomic>
#include <span>

namespace lumenfold::hooks {

/// The calling thread's movie error word, which is cleared before a movie operation.
/// Interrupt-level threads ask too, without the library lock.
inline std::atomic<ErrorCode& (*)()> movieError{nullptr};

/// Ends direct screen access that an exception left open.
inline void (*endScreenAccess)() = nullptr;

/// An open instance loses its component. Whoever calls it from another thread lets go of it.
inline void (*instanceGoes)(InstanceReference) = nullptr;

/// One step of the toolbox's message pump, for SleepAndPumpMessages.
inline std::int32_t (*pumpMessages)() = nullptr;

/// Reads a leaf of the user's preferences, named by the types on the way to it, as far as there is
/// room. False when there is no such leaf.
inline bool (*readPreference)(std::span<const FourCharacterCode> path,
                              std::span<std::uint8_t> out) = nullptr;

/// Brings the visible region of a port up to date when its window has changed, and answers the
/// notice about it (display.h) or noError.
inline ErrorCode (*noticeWindowChange)(DrawingPort*) = nullptr;
/// The same for all windows: the screen is another one.
inline void (*updateVisibleRegions)() = nullptr;
/// A port's pixels have moved by a distance to a local area: what of them was still to be drawn is
/// so there.
inline void (*notePixelsMoved)(DrawingPort*, ScanRegion** area, std::int16_t dh,
                               std::int16_t dv) = nullptr;

/// Brings the desktop region up to date; given the present one or -1, answers the one to keep.
inline ScanRegion** (*refreshDesktopRegion)(ScanRegion** present) = nullptr;

/// Finds a special folder and makes it when asked to; the arguments of LocateSpecialFolder.
inline ErrorCode (*findSpecialFolder)(std::int16_t volume, FourCharacterCode kind, bool create,
                                      std::int16_t* volumeOut, std::int32_t* directory,
                                      char* path) = nullptr;

/// The width in pixels of text in the current port's font.
inline std::int16_t (*textWidth)(const void* text, std::int16_t first,
                                 std::int16_t count) = nullptr;

/// The file type that belongs to an extension in capitals, filled up with zeros; an error when it
/// is not listed.
inline ErrorCode (*fileTypeOfExtension)(FourCharacterCode extension,
                                        FourCharacterCode* type) = nullptr;

}  // namespace lumenfold::hooks
