// The component that shows how a long operation gets on, and lets the user stop it.
//
//   const OwnedInstance progress(OpenFirstMatchingInstance(progressComponentType, 0));
//   StdProgressSetTitle(progress, CountedString("Counting Sheep"));
//   StdProgressOpenDialog(progress);
//   for (std::uint8_t stopped = 0; !stopped && work();)
//     StdProgressUpdate(progress, done, &stopped);
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct ToolboxWindow;

inline constexpr FourCharacterCode progressComponentType = "prog"_4cc;

// Both procedures take the instance as their reference value, and do the next three requests.
using PlainProgressProc = ErrorCode (*)(std::int16_t message, FixedPoint fraction, Word reference);
/// For images; it answers codecCancelledError when the user has stopped.
inline constexpr ComponentRequest<1, std::int32_t(PlainProgressProc* out)> StdProgressGetProcedure;
/// For movies; it names the operation, and answers progressStoppedError.
inline constexpr ComponentRequest<2, std::int32_t(ProgressProc* out)>
    StdProgressGetIndexedTitleProcedure;

/// The dialog shows at the first update.
inline constexpr ComponentRequest<3, std::int32_t()> StdProgressOpenDialog;
/// Draws at once, and dispatches the messages that wait: a click into one of the client's modeless
/// dialogs calls its filter meanwhile. The fraction is held within 0 and 1.
inline constexpr ComponentRequest<4, std::int32_t(FixedPoint fraction, std::uint8_t* cancelled)>
    StdProgressUpdate;
inline constexpr ComponentRequest<5, std::int32_t()> StdProgressCloseDialog;

// For the dialogs that are opened from now on
inline constexpr ComponentRequest<6, std::int32_t(ConstCountedText)> StdProgressSetTitle;
inline constexpr ComponentRequest<7, std::int32_t(ToolboxWindow*)> StdProgressPlaceNearWindow;
/// Null is the main screen.
inline constexpr ComponentRequest<8, std::int32_t(GraphicsDevice**)> StdProgressSetScreen;

}  // namespace lumenfold
