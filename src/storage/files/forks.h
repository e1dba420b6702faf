// What the resource files need of the file manager beyond its public operations.
#pragma once

#include <lumenfold/files.h>

#include <span>
#include <string>
#include <string_view>

namespace lumenfold {

void startFileManager();
/// Closes every open fork.
void stopFileManager();

/// Gives an open fork new contents as a whole: they are written to a file aside, which takes the
/// fork file's place last. Until then the fork is as it was; after a failure it stays so. The
/// fork's other opens see the new contents too.
/// A file that can't be replaced unnoticed (its folder can't be written, it has a second name or
/// another owner) is written into instead: only a full disk then surely leaves it as it was.
/// Errors: those of testForkWritable, changedMeanwhileError when another program has put another
/// file in this one's place, or why the disk refused.
ErrorCode replaceFork(FileReference fork, std::span<const std::uint8_t> contents);

/// Whether an open fork could be written: noError, fileLockedError (opened for reading),
/// forkNotWritableError (it lies inside another file) or fileNotOpenError.
ErrorCode testForkWritable(FileReference fork);

/// Gives a path whose resource fork does not exist yet a reference number. What is written to it is
/// kept in memory while it fits an empty resource file, and reaches the disk when it is closed.
/// OpenFileSpecResourceFork answers the number for the path.
FileReference deferFork(std::string_view path);

/// Creates an empty resource fork for a file that has none; fileExistsError when it has one.
ErrorCode createResourceForkFile(std::string_view dataPath);

/// Whether a path still leads to the file that was opened there.
bool isForkStillThere(FileReference fork);

/// Whether both references are one open, or opens of one fork.
bool isSameOpenFork(FileReference a, FileReference b);

/// Lengthens a fork by a count; answers in it what was achieved.
ErrorCode allocateFileSpace(FileReference fork, std::int32_t* count);

}  // namespace lumenfold
