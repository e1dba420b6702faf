// A process registers as a client before it works with movies, and learns here what went wrong.
//
// Movie operations report an error in three ways: the error word keeps the first one of the last
// call; the client's sticky error keeps the first one since it was cleared; the client's error
// procedure gets every one. An operation that answers an error code answers the error word; only
// those that open movies may leave one there and answer 0 (`movie_files.h`). A null movie, track or
// media reports -2010, -2009 or -2008. The words are the process's: where several threads work with
// movies, only the procedure tells whose error it is.
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

/// Registrations nest, and an open data handler or controller holds one too. The last
/// unregistration disposes of the client's movies and time bases.
inline constexpr Operation<2, 1, ErrorCode()> RegisterMovieClient;
inline constexpr Operation<2, 2, void()> UnregisterMovieClient;

// Errors. Only threads at interrupt level have an error word of their own.
/// The error of the last call; clears it.
inline constexpr Operation<2, 3, ErrorCode()> TakeMovieError;
/// The same without clearing; only `keepingError` sees anything but 0.
inline constexpr Operation<2, 37, ErrorCode()> MovieErrorPeek;
inline constexpr Operation<2, 4, ErrorCode()> MovieClientGetStickyError;
inline constexpr Operation<2, 222, void()> MovieClientClearStickyError;
/// Called on the thread that reports.
using MovieErrorProc = void (*)(ErrorCode, Word reference);
inline constexpr Operation<2, 239, void(MovieErrorProc, Word reference)> MovieClientSetErrorProc;
/// Reports an error, unless it is 0.
inline constexpr Operation<2, 27, ErrorCode(ErrorCode)> MovieErrorSet;
inline constexpr Operation<2, 229, ErrorCode()> MovieErrorInvalidMovie;
inline constexpr Operation<2, 230, ErrorCode()> MovieErrorInvalidTrack;
inline constexpr Operation<2, 231, ErrorCode()> MovieErrorInvalidMedia;

inline constexpr Operation<2, 228, std::uint32_t()> MovieLibraryGetVersion;
/// The library's own resources, for reading.
inline constexpr Operation<2, 209, ErrorCode(std::int16_t* file)> OpenLibraryResourceFile;
inline constexpr Operation<2, 210, ErrorCode(std::int16_t file)> CloseLibraryResourceFile;
inline constexpr Operation<2, 24, ErrorCode(FileReference, FileSpec* out)> FileRefToSpec;

// ---- For system software -----------------------------------------------------------------------

inline constexpr Operation<2, 19, MovieClient*()> MovieClientGetCurrent;
inline constexpr Operation<2, 227, MovieClient*(std::uint32_t process)> MovieClientFindByProcess;
/// A client goes in two steps: first what it owns, then its record.
inline constexpr std::uint8_t disposeClientsBelongings = 1, disposeClientsRecord = 0;
inline constexpr Operation<2, 456, void(MovieClient*, std::uint8_t phase)> MovieClientDispose;
/// Those whose records lie between the two addresses.
inline constexpr Operation<2, 223, void(Word low, Word high, std::uint8_t phase)>
    MovieClientsDisposeInRange;
/// Spoils a request to close a fork that an open movie file uses (-54).
inline constexpr Operation<2, 149, void(FileParamBlock*)> OpenMovieFileCloseGuard;

/// The table of all movies, counted from 1.
inline constexpr Operation<2, 234, ErrorCode(Movie)> MovieTableAdd;
inline constexpr Operation<2, 248, void(Movie)> MovieTableRemove;
inline constexpr Operation<2, 491, std::uint32_t(Movie)> MovieTableIndexOf;

// Helpers that report their errors as movie operations do
inline constexpr Operation<2, 131, ErrorCode(ScanRegion*** out)> RegionNewReporting;
/// Null gives null.
inline constexpr Operation<2, 132, ErrorCode(ScanRegion**, ScanRegion*** out)> RegionCopyToNew;
/// Either may be null.
inline constexpr Operation<2, 232, bool(ScanRegion**, ScanRegion**)> RegionsSame;
inline constexpr Operation<2, 309, ErrorCode(Handle source, Handle destination)> CopyHandleContents;
inline constexpr Operation<2, 383, bool(Handle, Handle)> HandlesEqual;
/// Compares as many bytes as the first one's first 32 bits say.
inline constexpr Operation<2, 390, bool(Handle, Handle)> LengthPrefixedEqual;

}  // namespace lumenfold
