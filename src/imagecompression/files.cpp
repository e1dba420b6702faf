/*
 * Makes temporary files next to open ones, reads and writes stretches of open files, and opens a
 * file's resources for a while. A temporary file starts from the spec of an open file, gets a name
 * in the same directory, and is then created and opened. The functions report through error codes,
 * while the two classes keep a reference and close only what they opened themselves.
 */
#include "imagecompression/files.h"

#include <lumenfold/picture_internals.h>

#include <string>

#include "frame/operations.h"
#include "storage/files/open_forks.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {
namespace {

/// The file's own name, with a mark and a digit in the place of its first three characters.
FileSpec freeNameBeside(const FileSpec& file) {
  constexpr std::string_view mark =
      "\xAA\xA5"
      "0";
  constexpr int attempts = 10;
  std::string path(file.path());
  const std::size_t name = path.find_last_of("\\/:") + 1;
  // A name shorter than the mark is kept whole and the mark appended, so "ab" stays in front of
  // it; of "movie" only "ie" is left, behind it.
  const std::size_t place = path.size() - name < mark.size() ? path.size() : name;
  path.replace(place, mark.size(), mark);
  FileSpec spec;
  // The digits 0 to 9 are tried in turn until no file of that name is found. With all ten taken,
  // the last one tried is returned.
  for (int i = 0; i < attempts; ++i, ++path[place + mark.size() - 1])
    if (MakeFileSpec(file.volume, file.directory, FileSpec(path).name, &spec) == fileNotFoundError)
      break;
  return spec;
}

FileReference createSiblingTemporaryFile(FileReference beside, FileSpec* out) {
  FileSpec spec;
  if (const ErrorCode error = findSpecOfOpenFile(beside, spec)) return error;
  spec = freeNameBeside(spec);
  if (const ErrorCode error = CreateFileFromSpec(&spec, "mkru"_4cc, "eger"_4cc, 0)) return error;
  FileReference file = 0;
  // The file exists by now, so a failure to open it has to delete it again.
  if (const ErrorCode error = OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file)) {
    DeleteFileSpec(&spec);
    return error;
  }
  if (out) *out = spec;
  return file;
}

std::size_t countOpenResourceFiles() {
  std::size_t count = 0;
  for ([[maybe_unused]] const ResourceMap& map : ResourceMaps::fromTop(ResourceScope::chain))
    ++count;
  return count;
}

constexpr Implementation operations[] = {
    implements<CreateSiblingTemporaryFile, createSiblingTemporaryFile>(),
};
const OperationList temporaryFileOperations{operations};

}  // namespace

ErrorCode findSpecOfOpenFile(FileReference file, FileSpec& out) {
  FileParamBlock block;
  // The name goes straight into out, so only the volume and the directory are left to copy.
  block.name = out.name;
  block.file = file;
  if (const ErrorCode error = GetOpenFileInfoByParamBlock(&block)) return error;
  out.volume = block.openFile.volume;
  out.directory = block.openFile.parent;
  return noError;
}

ErrorCode readFileAt(FileReference file, std::int32_t offset, std::span<std::uint8_t> out) {
  if (const ErrorCode error = SetFilePosition(file, fromStart, offset)) return error;
  auto count = static_cast<std::int32_t>(out.size());
  return count == 0 ? noError : ReadFileRef(file, &count, out.data());
}

ErrorCode writeFileHere(FileReference file, std::span<const std::uint8_t> bytes) {
  auto count = static_cast<std::int32_t>(bytes.size());
  return count == 0 ? noError : WriteFileRef(file, &count, bytes.data());
}

ErrorCode writeFileAt(FileReference file, std::int32_t offset,
                      std::span<const std::uint8_t> bytes) {
  if (const ErrorCode error = SetFilePosition(file, fromStart, offset)) return error;
  return writeFileHere(file, bytes);
}

ResourcesOfFile::ResourcesOfFile(const FileSpec& file) {
  // Opening a file that is open already adds no map to the chain, so only a greater count tells
  // that this object has to close it.
  const std::size_t openBefore = countOpenResourceFiles();
  file_ = OpenResourceFileFromSpec(&file, FilePermission::read);
  openedHere_ = countOpenResourceFiles() > openBefore;
  if (isOpen()) SelectResourceFile(file_);
}

ResourcesOfFile::~ResourcesOfFile() {
  if (openedHere_) CloseResourceFile(file_);
}

TemporaryFile::TemporaryFile(FileReference beside)
    : file_(CreateSiblingTemporaryFile(beside, &spec_)) {
  // Without a name it goes with the program, also when that is killed.
  if (const auto open = findOpenFork(file_)) platform::deleteOpen(spec_.path(), open->file);
}

TemporaryFile::~TemporaryFile() {
  if (file_ >= 0) CloseFileRef(file_);
}

}  // namespace lumenfold
