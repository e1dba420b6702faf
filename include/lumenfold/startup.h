// Starting and stopping the library.
#pragma once

#include <lumenfold/calls.h>

namespace lumenfold {

/// Flags of LibraryInitialize. Without sound there is no sound input or converter either, and
/// compressed sound is neither copied from one movie to another nor flattened.
inline constexpr std::int32_t startWithoutSound = 1;
inline constexpr std::int32_t startWithoutDirectScreenAccess = 2;

/// Comes before all other work; calls nest. 0, 1 when a secondary manager failed (the library runs
/// all the same), or the drawing layer's error.
inline constexpr Operation<0x1d, 8, std::int16_t(std::int32_t flags)> LibraryInitialize;

/// Answers how many starts are left open; the last one stops the library. In a child forked while
/// the library runs it does nothing: threads, files and unsaved changes are the parent's.
inline constexpr Operation<0x1d, 9, std::int32_t()> LibraryTerminate;

/// Procedures that run once when an exception that nobody takes ends the start-up thread.
inline constexpr Operation<0x1d, 14, void(void (*)())> AddCrashCleanupProc;
inline constexpr Operation<0x1d, 15, void(void (*)())> RemoveCrashCleanupProc;

/// Pictures draw the compressed images in them from then on. Start-up does it.
inline constexpr Operation<0x1d, 35, ErrorCode()> InstallCompressedPictureHook;

}  // namespace lumenfold
