// Where a file's resource fork lies: in a companion file beside it, or inside a file.
#pragma once

#include <string>
#include <string_view>

#include "storage/files/containers.h"

namespace lumenfold {

using ForkConvention = FourCharacterCode;
inline constexpr ForkConvention besideConvention = "#Res"_4cc;  // new forks, path + ".#Res"
inline constexpr ForkConvention trailerConvention = "wack"_4cc;
inline constexpr ForkConvention containerConvention = "ZU#1"_4cc;
inline constexpr ForkConvention percentConvention = "%   "_4cc;  // a container beside the file
inline constexpr ForkConvention rawConvention = "raw "_4cc;      // the file itself is the fork

/// Where a fork has been found.
struct ForkPlace {
  ForkConvention convention = 0;
  std::string path;  // of the file that holds it
  ForkRange range;
  std::int64_t fileSize = 0;
};

/// The longest path that the toolbox's names can hold.
inline constexpr std::size_t longestPath = 255;

/// The file that holds the resource fork of a data file by a convention.
ErrorCode resourceForkPath(std::string_view dataPath, ForkConvention convention, std::string* out);

/// The first convention that gives the file a valid resource fork; noForkConventionError when none
/// does. Another error means that the disk refused to tell.
ErrorCode findResourceFork(std::string_view dataPath, ForkPlace* out);

/// The data fork: the whole file unless the file is a container.
ErrorCode findDataFork(std::string_view dataPath, ForkPlace* out);

/// Whether the fork lies in a companion, a second file beside the data file.
constexpr bool isCompanion(ForkConvention convention) {
  return convention != trailerConvention && convention != containerConvention &&
         convention != rawConvention;
}

/// Whether the fork is a whole file, beside the data file or instead of it.
constexpr bool isWholeFile(ForkConvention convention) {
  return convention != trailerConvention && convention != containerConvention &&
         convention != percentConvention;
}

/// A path from its drive on, spelt as on the disk as far as it exists, with backslashes only; one
/// that would get too long stays as it is.
std::string canonicalPath(std::string_view path);

/// Whether both paths lead to one file, also through links; or would, where there is none.
bool isSameFile(std::string_view a, std::string_view b);

/// The path up to and including its last backslash; empty without one.
std::string_view folderOf(std::string_view path);

inline std::string_view nameIn(std::string_view path) {
  return path.substr(path.find_last_of("\\/") + 1);
}

}  // namespace lumenfold
