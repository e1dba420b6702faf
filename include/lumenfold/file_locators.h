// File locators: stored descriptions of a file that find it again later, also after it has moved
// together with a base file, such as the movie that refers to it. Movies keep them.
#pragma once

#include <lumenfold/files.h>

namespace lumenfold {

/// A new locator is a handle of the caller's. The base may be null everywhere.
inline constexpr Operation<0x08, 1,
                           ErrorCode(const FileSpec* base, const FileSpec* target, Handle* out)>
    NewFileLocator;
inline constexpr Operation<0x08, 2, ErrorCode(const FileSpec* target, Handle* out)>
    NewFileLocatorFromSpec;
inline constexpr Operation<
    0x08, 3, ErrorCode(std::int16_t length, const char* path, Word, Word, Handle* out)>
    NewFileLocatorFromPath;

/// Finds the target and brings the locator up to date when it had to change.
inline constexpr Operation<
    0x08, 4, ErrorCode(const FileSpec* base, Handle locator, FileSpec* out, std::uint8_t* changed)>
    ResolveFileLocator;
/// Index 0: the target's path, up to 63 characters.
inline constexpr Operation<0x08, 5, ErrorCode(Handle locator, std::int16_t index, CountedText out)>
    GetFileLocatorInfo;
inline constexpr Operation<0x08, 8,
                           ErrorCode(const FileSpec* base, const FileSpec* target, Handle locator,
                                     std::uint8_t* changed)>
    UpdateFileLocator;

/// Rules of MatchFileLocator.
inline constexpr std::int32_t matchStoredPath = 0x100;
inline constexpr std::int32_t matchFromVolume = 0x200;
inline constexpr std::int32_t matchRelativeToBase = 0x400;
/// The count is the room in the array, and then how many were found. The filter is not called: at
/// most one file is found.
inline constexpr Operation<0x08, 9,
                           ErrorCode(const FileSpec* base, std::int32_t rules, Handle locator,
                                     std::int16_t* count, FileSpec* out, std::uint8_t* needsUpdate,
                                     void* filter, void* filterData)>
    MatchFileLocator;

// Without an effect, for callers that still use them
inline constexpr Operation<0x08, 6, ErrorCode(Word, Word, Word, Word)> FileLocatorNoOp6;
inline constexpr Operation<0x08, 7, ErrorCode(Word, Word, Word, Word, Word)> FileLocatorNoOp7;

}  // namespace lumenfold
