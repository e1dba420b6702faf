// Long operations on a movie report to its progress procedure: first after a second and a half,
// unless they are half done by then, and then three times a second.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/image_types.h>
#include <lumenfold/movie_types.h>
#include <lumenfold/progress_dialog.h>

namespace lumenfold {

/// A ProgressProc gets the messages of image_types.h, about one of these operations. It stops them
/// with cancelledError, not with 1 as those for images can.
inline constexpr std::uint16_t progressFlatten = 1, progressInsertTrack = 2,
                               progressInsertMovie = 3, progressPaste = 4, progressAddTracks = 5,
                               progressCopy = 6, progressCut = 7, progressLoadMovie = 8,
                               progressLoadTrack = 9, progressLoadMedia = 10, progressImport = 11,
                               progressExport = 12;

/// In place of a procedure: the progress component's window, which has a Stop button.
inline const auto standardProgressWindow = fromWord<ProgressProc>(-1);

inline constexpr Operation<2, 410, void(Movie, ProgressProc, Word reference)> MovieSetProgressProc;

// For those who do the work. Amounts are bytes of samples.

/// Added to an operation: this movie is the destination, and gets the reports of copies into it.
inline constexpr std::uint16_t progressOfDestination = 0x4000;
inline constexpr std::int32_t totalOfMovie = -1, totalOfSelection = -2;
/// parameterError while another operation is under way.
inline constexpr Operation<2, 128, ErrorCode(Movie, std::uint16_t operation, std::int32_t total)>
    MovieProgressBegin;
/// progressStoppedError when the user wants to stop.
inline constexpr Operation<2, 419, ErrorCode(Movie, std::int32_t amount)> MovieReportProgress;
inline constexpr Operation<2, 130, void(Movie)> MovieProgressEnd;

}  // namespace lumenfold
