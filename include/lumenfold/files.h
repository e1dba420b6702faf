// Files. A file has a data fork and a resource fork; each open fork has a reference number and a
// position of its own. Names are Windows paths ("C:\movies\first.mov"), which match in any case.
// Longer than 255 bytes they don't fit: a FileSpec then names no file, and a CountedString another.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>

namespace lumenfold {

/// An open fork. -1 means none.
using FileReference = std::int16_t;

/// Names one file by its path. Volume and directory are carried along and not used for look-up.
struct FileSpec {
  std::int16_t volume = 0;
  std::int32_t directory = 0;
  std::uint8_t name[256] = {};

  FileSpec() = default;
  explicit FileSpec(std::string_view path) { setPath(path); }
  void setPath(std::string_view path) { storeCounted(name, path.size() < sizeof name ? path : ""); }
  std::string_view path() const { return textOf(name); }
};

/// How a fork is opened.
enum class FilePermission : std::int8_t {
  whatIsAllowed = 0,  // reading and writing, or reading alone when the file can't be written
  read = 1,
  write = 2,
  readWrite = 3,
  sharedReadWrite = 4,
  unbufferedHint = 32,  // added to one of the above
  sequentialHint = 64,
};

/// From where an offset counts. Newline mode is added: it ends a transfer behind the character.
inline constexpr std::int16_t fromPosition = 0;  // the offset counts for nothing
inline constexpr std::int16_t fromStart = 1;
inline constexpr std::int16_t fromEnd = 2;
inline constexpr std::int16_t fromMark = 3;
constexpr std::int16_t untilCharacter(std::uint8_t character) {
  return static_cast<std::int16_t>(character << 8 | 0x80);
}

struct FileInformation {
  FourCharacterCode type, creator;
  std::uint8_t flagsAndLocation[8];
};

/// A request to the file manager, and its answer.
struct FileParamBlock {
  FileParamBlock* link = nullptr;
  std::int16_t queueType = 0, trapWord = 0;
  void* command = nullptr;
  /// Runs when an operation that takes one has ended; the result is stored by then.
  void (*completion)(FileParamBlock*) = nullptr;
  ErrorCode result = 0;  // 1 while an asynchronous transfer is under way
  CountedText name = nullptr;
  std::int16_t volume = 0;
  FileReference file = 0;
  std::int8_t version = 0;
  FilePermission permission = FilePermission::whatIsAllowed;
  std::int32_t index = 0;

  struct Transfer {
    void* buffer;
    std::int32_t requestedCount, actualCount;
    std::int16_t positioning;
    std::int32_t offset;
  };
  struct Catalog {
    std::uint8_t attributes, version;
    FileInformation information;
    std::int32_t directory;
    std::uint16_t dataStartBlock;
    std::int32_t dataLength, dataPhysicalLength;
    std::uint16_t resourceStartBlock;
    std::int32_t resourceLength, resourcePhysicalLength;
    std::uint32_t created, modified;  // seconds since 1904, local time
  };
  struct OpenFile {
    std::int32_t fileNumber;
    std::uint16_t flags, startBlock;
    std::int32_t length, physicalLength, position;
    std::int16_t volume;
    std::int32_t clumpSize, parent;
  };
  struct Volume {
    std::uint32_t allocationBlockSize;
    std::uint16_t freeBlocks;
    std::uint16_t attributes;  // 0: nothing is locked
  };
  union {  // by the kind of request
    Transfer transfer = {};
    Catalog catalog;
    OpenFile openFile;
    Volume volumeInformation;
  };
};

/// Bits of Catalog::attributes and of OpenFile::flags.
inline constexpr std::uint8_t catalogResourceForkOpen = 0x84;
inline constexpr std::uint8_t catalogDataForkOpen = 0x88;
inline constexpr std::uint8_t catalogFolder = 0x10;
inline constexpr std::uint8_t catalogLocked = 0x01;
inline constexpr std::uint16_t openFileWritable = 0x100;
inline constexpr std::uint16_t openFileResourceFork = 0x200;

// Requests by parameter block. Each stores its result in the block too.
using FileRequest = ErrorCode(FileParamBlock*);
inline constexpr Operation<0x0f, 4, FileRequest> CloseFileByParamBlock;
inline constexpr Operation<0x0f, 7, FileRequest> ReadFileByParamBlock;
inline constexpr Operation<0x0f, 10, FileRequest> WriteFileByParamBlock;
/// These two answer 0 once the request is accepted: the result and the completion routine tell how
/// it went. A request that is refused (parameterError, fileNotOpenError) has no completion.
inline constexpr Operation<0x0f, 8, FileRequest> ReadFileAsyncByParamBlock;
inline constexpr Operation<0x0f, 11, FileRequest> WriteFileAsyncByParamBlock;
inline constexpr Operation<0x0f, 13, FileRequest> GetVolumeInfoByParamBlock;
inline constexpr Operation<0x0f, 33, FileRequest> GetFileInfoByParamBlock;
inline constexpr Operation<0x0f, 34, FileRequest> GetCatalogInfoAsyncByParamBlock;
/// The length is in the block's requested count.
inline constexpr Operation<0x0f, 45, FileRequest> GetFileLengthByParamBlock;
inline constexpr Operation<0x0f, 47, FileRequest> SetFileLengthByParamBlock;
inline constexpr Operation<0x0f, 53, FileRequest> FlushFileByParamBlock;
inline constexpr Operation<0x0f, 103, FileRequest> GetOpenFileInfoByParamBlock;
inline constexpr Operation<0x0f, 105, FileRequest> GetCatalogInfoByParamBlock;
inline constexpr Operation<0x0f, 109, FileRequest> AllocateFileSpaceByParamBlock;
inline constexpr Operation<0x0f, 117, FileRequest> GetDriveVolumeInfo;
inline constexpr Operation<0x0f, 119, FileRequest> OpenDataForkByParamBlockAlias;
inline constexpr Operation<0x0f, 121, FileRequest> OpenResourceForkByParamBlock;
inline constexpr Operation<0x0f, 123, FileRequest> OpenDataForkByParamBlock;
inline constexpr Operation<0x0f, 125, FileRequest> CreateFileByParamBlock;

// Open forks by reference
inline constexpr Operation<
    0x0f, 68, ErrorCode(ConstCountedText name, std::int16_t volume, FileReference* out)>
    OpenDataForkByName;
inline constexpr Operation<0x0f, 70, ErrorCode(FileReference)> CloseFileRef;
/// The count is what to transfer, and then what was transferred.
inline constexpr Operation<0x0f, 71, ErrorCode(FileReference, std::int32_t* count, void* buffer)>
    ReadFileRef;
inline constexpr Operation<0x0f, 72,
                           ErrorCode(FileReference, std::int32_t* count, const void* buffer)>
    WriteFileRef;
inline constexpr Operation<0x0f, 84, ErrorCode(FileReference, std::int32_t* length)> GetFileLength;
inline constexpr Operation<0x0f, 85, ErrorCode(FileReference, std::int32_t length)> SetFileLength;
inline constexpr Operation<0x0f, 86, ErrorCode(FileReference, std::int32_t* position)>
    GetFilePosition;
inline constexpr Operation<0x0f, 87,
                           ErrorCode(FileReference, std::int16_t positioning, std::int32_t offset)>
    SetFilePosition;
inline constexpr Operation<0x0f, 65, ErrorCode(Word, Word)> FlushAllFiles;

// Files by name
inline constexpr Operation<0x0f, 77, ErrorCode(ConstCountedText name)> DeleteFileByName;
/// Renames a file together with its resource fork. The new name is a path, too, and must be free.
/// fileBusyError also while this program has the file open, as an active movie has its own.
inline constexpr Operation<
    0x0f, 79, ErrorCode(ConstCountedText name, std::int16_t volume, ConstCountedText newName)>
    RenameFileWithCompanion;
inline constexpr Operation<0x0f, 75, ErrorCode(CountedText name, std::int16_t* volume)>
    QueryDefaultVolume;
/// The characters behind the name's last '.', in capitals and filled up with spaces; -1 when there
/// are none.
inline constexpr Operation<0x0f, 74, ErrorCode(ConstCountedText name, Word, FourCharacterCode* out)>
    ExtensionToTypeCode;

// Files by FileSpec
/// A missing file gets its FileSpec too: fileNotFoundError when its folder is there, otherwise
/// parameterError.
inline constexpr Operation<0x0f, 226,
                           ErrorCode(std::int16_t volume, std::int32_t directory,
                                     ConstCountedText name, FileSpec* out)>
    MakeFileSpec;
inline constexpr Operation<0x0f, 227,
                           ErrorCode(const FileSpec*, FilePermission, FileReference* out)>
    OpenFileSpecDataFork;
inline constexpr Operation<0x0f, 228,
                           ErrorCode(const FileSpec*, FilePermission, FileReference* out)>
    OpenFileSpecResourceFork;
inline constexpr Operation<0x0f, 229,
                           ErrorCode(const FileSpec*, FourCharacterCode creator,
                                     FourCharacterCode type, std::int16_t script)>
    CreateFileFromSpec;
/// Deletes a file together with its resource fork.
inline constexpr Operation<0x0f, 231, ErrorCode(const FileSpec*)> DeleteFileSpec;
inline constexpr Operation<0x0f, 232, ErrorCode(const FileSpec*, FileInformation* out)>
    GetFileSpecTypeInfo;

/// What TestForkAccess asks: one of the first three, one of the others.
inline constexpr std::uint32_t testDataFork = 0x001;
inline constexpr std::uint32_t testResourceFork = 0x002;
inline constexpr std::uint32_t testFolder = 0x004;
inline constexpr std::uint32_t testWriting = 0x100;
inline constexpr std::uint32_t testReading = 0x200;
inline constexpr std::uint32_t testCreation = 0x400;
inline constexpr Operation<0x1d, 38, ErrorCode(const FileSpec*, std::uint32_t question)>
    TestForkAccess;

// Without an effect, for callers that still use them
inline constexpr Operation<0x0f, 35, FileRequest> ParamBlockNoOp35;
inline constexpr Operation<0x0f, 36, FileRequest> ParamBlockNoOp36;
inline constexpr Operation<0x0f, 62, ErrorCode(Word, Word)> FileNoOp62;
inline constexpr Operation<0x0f, 162, FileRequest> UnsupportedFileQuery;  // parameterError

}  // namespace lumenfold
