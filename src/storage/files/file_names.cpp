/*
 * Carries out what is asked of a file by name, treating the data file and its resource fork as one
 * even when the fork lies in a file of its own. Most routines first make the name canonical, then
 * let findResourceFork tell where the fork is. Deleting and renaming take two steps on disk,
 * ordered so that a failure leaves the pair together where possible. The catalog, file specs and
 * access tests only look, and report what they find in the caller's structures.
 */
#include "storage/files/file_names.h"

#include <optional>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "platform/system/files.h"
#include "storage/files/file_errors.h"
#include "storage/files/forks.h"
#include "storage/files/transfers.h"

namespace lumenfold {
namespace {

// ---- Types -------------------------------------------------------------------------------------

/// Up to four characters behind the last '.' of the file's name, in capitals.
std::optional<FourCharacterCode> extensionCode(std::string_view path) {
  // Only the name is searched, so a dot in a folder doesn't count. "archive.tar.gz" gives 'GZ' and
  // two spaces, "x.jpeg2" gives 'JPEG', and a name that ends in a dot gives four spaces.
  const std::string_view name = nameIn(path);
  const std::size_t dot = name.rfind('.');
  if (dot == name.npos) return std::nullopt;
  FourCharacterCode code = 0;
  for (std::size_t i = 1; i <= 4; ++i) {
    const char character = dot + i < name.size() ? upperCase(name[dot + i]) : ' ';
    code = code << 8 | static_cast<std::uint8_t>(character);
  }
  return code;
}

/// The table of file types fills its codes up with zeros.
FourCharacterCode withZerosForSpaces(FourCharacterCode code) {
  // Goes through the four bytes from the lowest: 'GZ' with two spaces, 0x475A2020, becomes
  // 0x475A0000.
  for (int shift = 0; shift < 32; shift += 8)
    if ((code >> shift & 0xFF) == ' ') code &= ~(0xFFu << shift);
  return code;
}

ErrorCode extensionToTypeCode(ConstCountedText name, Word, FourCharacterCode* out) {
  if (!name || !out) return parameterError;
  const std::string_view text = textOf(name);
  const auto code = extensionCode(text);
  // extensionCode would answer four spaces for a closing dot; here that counts as no extension,
  // and out stays as it was.
  if (!code || text.size() < 2 || text.ends_with('.')) return -1;
  *out = *code;
  return noError;
}

// ---- Deleting and renaming ---------------------------------------------------------------------

/// Why a file that is in use stays.
ErrorCode refusalOf(const std::string& path, bool onlyRead) {
  // Locked means that the file can't be written, either by its attributes or because an open had
  // to fall back to reading. Otherwise somebody is using it.
  const auto attributes = platform::GetFileAttributesExA(path);
  return onlyRead || (attributes && attributes->readOnly) ? fileLockedError : fileInUseError;
}

ErrorCode testUnused(const std::string& path) {
  if (const auto open = findOpenFork(path, ForkKind::data))
    return refusalOf(path, open->fellBackToReading);
  // The attributes of path are those of the data file and say nothing about a fork stored
  // elsewhere, so the open alone decides.
  if (const auto open = findOpenFork(path, ForkKind::resource))
    return open->fellBackToReading ? fileLockedError : fileInUseError;
  return noError;
}

ErrorCode deleteFile(const std::string& path) {
  if (platform::DeleteFileA(path)) return noError;
  // Taken at once, because refusalOf makes platform calls that may change errno.
  const ErrorCode error = lastFileError();
  const bool isRefused = error == accessRefusedError || error == fileBusyError;
  return isRefused ? refusalOf(path, false) : error;
}

ErrorCode testForkless(const std::string& path) {
  ForkPlace fork;
  const ErrorCode search = findResourceFork(path, &fork);
  // Here noForkConventionError is the good answer: no resource fork was found. Other search errors
  // are passed on, since they leave the question open.
  if (search == noForkConventionError) return noError;
  return search == noError ? fileExistsError : search;
}

}  // namespace

FourCharacterCode fileTypeOf(std::string_view path) {
  const auto code = extensionCode(path);
  if (!code) return "\?\?\?\?"_4cc;
  FourCharacterCode type = 0;
  const bool isListed = hooks::fileTypeOfExtension &&
                        hooks::fileTypeOfExtension(withZerosForSpaces(*code), &type) == noError;
  // A type that isn't listed, or a missing hook, leaves the extension itself as the type, with its
  // spaces; zeros are put in only for the lookup.
  return isListed ? type : *code;
}

ErrorCode deleteWithFork(std::string_view name) {
  const std::string path = canonicalPath(name);
  // All tests come before the first deletion, so a refusal leaves both files untouched.
  if (const ErrorCode error = testUnused(path)) return error;
  ForkPlace fork;
  const ErrorCode search = findResourceFork(path, &fork);
  if (search != noError && search != noForkConventionError) return search;
  if (search == noError) {  // resources that stay would become the next file's of this name
    const auto resources = platform::GetFileAttributesExA(fork.path);
    if (resources && resources->readOnly) return fileLockedError;
  }
  // The data file goes first. If it is missing, the work goes on, so that a resource fork left
  // alone can still be deleted.
  const ErrorCode error = deleteFile(path);
  if (error != noError && error != fileNotFoundError) return error;  // the file keeps its resources
  if (search != noError) return error;
  const ErrorCode forkError = deleteFile(fork.path);
  // Once the data file is gone the deletion counts as done, whatever became of the fork. When
  // there was only a fork, its own result is the answer.
  return error == noError ? noError : forkError;
}

ErrorCode renameWithFork(std::string_view name, std::string_view newName) {
  const std::string path = canonicalPath(name);
  std::string newPath = canonicalPath(newName);
  // Both names lead to the same path but are spelled differently, as when "Readme" is to become
  // "README".
  const bool changesCase =
      newPath == path && !nameIn(newName).empty() && nameIn(newName) != nameIn(path);
  // Since newPath equals path, the spelling asked for is lost; it is put back behind the folder.
  // The test for a free name is then skipped, because it could find the file itself.
  if (changesCase) newPath.replace(folderOf(path).size(), newPath.npos, nameIn(newName));
  // Only a name that is surely free will do.
  if (!changesCase &&
      (platform::GetFileAttributesExA(newPath) || lastFileError() != fileNotFoundError))
    return fileExistsError;

  ForkPlace fork;
  std::string newForkPath;
  const ErrorCode search = findResourceFork(path, &fork);
  if (search != noError && search != noForkConventionError) return search;
  if (search != noError && !changesCase) {
    // What lies there would become the file's resources without anybody's asking.
    if (const ErrorCode error = testForkless(newPath)) return error;
  } else if (search == noError && isCompanion(fork.convention)) {
    // The companion keeps its convention under the new name, and moves before the data file.
    if (const ErrorCode error = resourceForkPath(newPath, fork.convention, &newForkPath))
      return error;
    if (!platform::MoveFileA(fork.path, newForkPath)) return lastFileError();
  }
  if (platform::MoveFileA(path, newPath)) return noError;
  // Read before the companion is moved back, as that call may change errno.
  const ErrorCode error = lastFileError();
  const bool movedCompanion = !newForkPath.empty();
  // With no data file there, moving the companion was the whole task, and it has succeeded.
  if (error == fileNotFoundError) return movedCompanion ? noError : error;
  // Puts the companion back beside the file that couldn't be moved; the caller gets the first
  // error, not the result of this move.
  if (movedCompanion) platform::MoveFileA(newForkPath, fork.path);
  return error;
}

static ErrorCode createEmptyFile(const std::string& path) {
  // createNew fails when the file exists, so existing contents are never emptied here.
  const platform::FileHandle file = platform::CreateFileA(path, platform::FileAccess::readWrite,
                                                          platform::FileCreation::createNew);
  if (file == platform::FileHandle::none) return lastFileError();
  platform::CloseHandle(file);
  return noError;
}

ErrorCode createDataFile(std::string_view name) { return createEmptyFile(canonicalPath(name)); }

ErrorCode createResourceForkFile(std::string_view dataPath) {
  const std::string path = canonicalPath(dataPath);
  // A resource fork found by the search, under whatever convention, prevents a second one from
  // being made beside the file.
  if (const ErrorCode error = testForkless(path)) return error;
  std::string forkPath;
  const ErrorCode error = resourceForkPath(path, besideConvention, &forkPath);
  return error == noError ? createEmptyFile(forkPath) : error;
}

// ---- The catalog -------------------------------------------------------------------------------

ErrorCode readFileInformation(std::string_view name, FileInformation* out) {
  const std::string path = canonicalPath(name);
  ForkPlace fork;
  // A file counts as there when only its resource fork exists.
  if (!platform::GetFileAttributesExA(path) && findResourceFork(path, &fork) != noError)
    return fileNotFoundError;
  *out = {fileTypeOf(path), "LFML"_4cc, {}};
  return noError;
}

ErrorCode readCatalog(FileParamBlock* block) {
  if (!block->name || block->index > 0) return parameterError;
  const std::string path = canonicalPath(textOf(block->name));
  // Gathered apart and copied at the end, so a file that isn't found leaves the block as it was.
  FileParamBlock::Catalog catalog = {};
  if (const ErrorCode error = readFileInformation(path, &catalog.information)) return error;

  // A fork that isn't found keeps the length 0 and is no error.
  ForkPlace data, resource;
  if (findDataFork(path, &data) == noError)
    catalog.dataLength = catalog.dataPhysicalLength = in32Bits(data.range.length());
  if (findResourceFork(path, &resource) == noError)
    catalog.resourceLength = catalog.resourcePhysicalLength = in32Bits(resource.range.length());

  auto attributes = platform::GetFileAttributesExA(path);
  // Without a data file, dates and attributes come from the file that holds the resource fork.
  if (!attributes) attributes = platform::GetFileAttributesExA(resource.path);
  if (attributes) {
    catalog.created = fileDate(attributes->created);
    catalog.modified = fileDate(attributes->modified);
    if (attributes->folder) catalog.attributes |= catalogFolder;
    if (attributes->readOnly) catalog.attributes |= catalogLocked;
  }

  // The data fork is looked up last, so its reference wins when both forks are open; 0 means that
  // neither is.
  block->file = 0;
  if (const auto open = findOpenFork(path, ForkKind::resource)) {
    catalog.attributes |= catalogResourceForkOpen;
    block->file = open->reference;
  }
  if (const auto open = findOpenFork(path, ForkKind::data)) {
    catalog.attributes |= catalogDataForkOpen;
    block->file = open->reference;
  }
  block->catalog = catalog;
  return noError;
}

// ---- File specs ---------------------------------------------------------------------------------

static ErrorCode makeFileSpec(std::int16_t volume, std::int32_t directory, ConstCountedText name,
                              FileSpec* out) {
  if (!name || !out) return parameterError;
  const std::string path(textOf(name));
  ErrorCode error = noError;
  if (!platform::GetFileAttributesExA(path)) {
    error = lastFileError();
    if (error != fileNotFoundError) return error;
    // For "C:\a\b.txt" the last separator is at 4, so nameStart is 5 and the folder "C:\a\".
    // Without a separator npos + 1 wraps to 0, and the current folder is tested.
    const std::size_t nameStart = path.find_last_of("\\/") + 1;
    const std::string folder = nameStart == 0 ? "." : path.substr(0, nameStart);
    if (!platform::GetFileAttributesExA(folder)) error = parameterError;
  }
  // The spec is filled in even when the answer is fileNotFoundError, so a caller can go on to
  // create the file; a missing folder gives parameterError instead.
  out->volume = volume;
  out->directory = directory;
  out->setPath(path);
  return error;
}

// ---- Access ------------------------------------------------------------------------------------

/// The item has a full path by now; whoever creates something must have named its folder.
static ErrorCode testNewItem(const std::string& item, std::string_view name) {
  if (platform::GetFileAttributesExA(item)) return fileExistsError;
  // Tests the name as the caller gave it, because item would show a folder in any case.
  if (name.find_first_of("\\/") == name.npos) return noFolderInPathError;
  return platform::mayWrite(folderOf(item)) ? noError : lastFileError();
}

/// The file or folder that a question is about.
static ErrorCode itemInQuestion(const std::string& path, std::uint32_t question, std::string* out) {
  *out = path;
  if (question & testResourceFork) {
    ForkPlace fork;
    // With no fork yet, the question is about the place where createResourceForkFile would put
    // one.
    if (findResourceFork(path, &fork) != noError)
      return resourceForkPath(path, besideConvention, out);
    *out = fork.path;
  } else if (question & testFolder) {
    const auto attributes = platform::GetFileAttributesExA(path);
    // A path that is itself a folder stands for itself; otherwise the folder around it is meant.
    if (!attributes || !attributes->folder) *out = folderOf(path);
  }
  return noError;
}

static ErrorCode testForkAccess(const FileSpec* spec, std::uint32_t question) {
  const auto isOneOf = [&](std::uint32_t bits) {
    // Clearing the lowest set bit must leave nothing: 4 & 3 is 0, one bit, while 6 & 5 is 4, more
    // than one. None at all is refused as well.
    return (question & bits) != 0 && (question & bits & ((question & bits) - 1)) == 0;
  };
  if (!spec || !isOneOf(testDataFork | testResourceFork | testFolder) ||
      !isOneOf(testWriting | testReading | testCreation))
    return parameterError;
  const std::string path = canonicalPath(spec->path());
  std::string item;
  if (const ErrorCode error = itemInQuestion(path, question, &item)) return error;
  // Reading ends here; what follows concerns writing and creation.
  if (question & testReading) return platform::mayRead(item) ? noError : lastFileError();
  if (question & testCreation) {
    if (const ErrorCode error = testNewItem(item, spec->path())) return error;
  } else if (!platform::mayWrite(item)) {
    return lastFileError();
  }
  // Changing a resource fork also takes the right to write the file it belongs to, even when the
  // fork's own place could be written.
  if (question & testResourceFork && !platform::mayWrite(path)) return lastFileError();
  return noError;
}

static constexpr Implementation operations[] = {
    implements<ExtensionToTypeCode, extensionToTypeCode>(),
    implements<MakeFileSpec, makeFileSpec>(),
    implements<TestForkAccess, testForkAccess>(),
};
static const OperationList fileNameOperations{operations};

}  // namespace lumenfold
