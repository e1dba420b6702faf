#pragma once

#include <lumenfold/files.h>

#include <vector>

namespace lumenfold {

/// The files of its folder whose names differ from this one's in their first number only, whatever
/// their case, in the order of these numbers. None when the name has no number.
std::vector<FileSpec> FindNumberedSequence(const FileSpec& member);

}  // namespace lumenfold
