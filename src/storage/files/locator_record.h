// What a file locator stores. All numbers are big-endian.
//
//     0  user type                                   (4 bytes)
//     4  size of the record, version 2, kind         (2 each; kind 0: a file, 1: a folder)
//    10  volume name, its length first              (28)
//    38  0 (4), 0 (2), 0xFFFF (2), directory (2), 0 (2)
//    50  file name, its length first                (64)
//   114  0                                          (16)
//   130  levels up from the base, down to the target (2 each; -1: no way between them)
//   134  0                                          (16)
//   150  items: tag (2), length (2), data, padding to an even size;
//        tag 0: the folder's name, 2: the whole path, 0xFFFF: the end
//
// Paths are in colon form: X:\a\b is stored as X:a:b, \\server\share as *:server:share.
#pragma once

#include <lumenfold/types.h>

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace lumenfold {

std::string colonPath(std::string_view windowsPath);
std::string windowsPathOfColonPath(std::string_view colonPath);

/// What is read from a record.
struct LocatorRecord {
  std::uint32_t userType;
  std::size_t size;  // bytes behind it in its handle are somebody else's
  std::int16_t levelsUp, levelsDown;
  std::string path;  // in colon form; empty when the record has none
};
/// None when the bytes, a handle's, hold no valid record.
std::optional<LocatorRecord> readLocator(std::span<const std::uint8_t> bytes);

/// Where the target lies, or lay; empty when the bytes don't say it.
std::string storedPath(std::span<const std::uint8_t> bytes);

/// Paths are in colon form; the base is empty when there is none.
std::vector<std::uint8_t> writeLocator(std::string_view base, std::string_view target,
                                       std::uint32_t userType, std::int32_t directory);

/// Where the target lies from another base, in colon form; empty when the levels don't fit the
/// paths.
std::string relativeTarget(const LocatorRecord& record, std::string_view base);

}  // namespace lumenfold
