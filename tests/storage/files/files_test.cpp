/*
 * Tests the synchronous file calls on real files in a temporary folder: names, positions, shared
 * lengths, parameter blocks, catalog data, access checks and disk errors. The fixture's helpers
 * wrap the calls that pass counts and positions through pointers. Most tests write a file through
 * the folder, work on it through file references and compare what is left on the disk. A file
 * reference keeps its position between calls, so many expectations build on the lines before them.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/temporary_folder.h"

using namespace lumenfold;

class Files : public testing::Test {
 protected:
  FileReference open(const std::string& name,
                     FilePermission permission = FilePermission::readWrite) {
    const FileSpec spec = folder.spec(name);
    FileReference file = -1;
    EXPECT_EQ(OpenFileSpecDataFork(&spec, permission, &file), noError);
    return file;
  }
  // Takes the text by value, because the call is handed a pointer to writable data.
  static ErrorCode write(FileReference file, std::string text) {
    auto count = static_cast<std::int32_t>(text.size());
    return WriteFileRef(file, &count, text.data());
  }
  // The count goes in as the number of bytes wanted and comes back as the number read, and the
  // text is cut to that. Asking for 10 bytes with 4 left gives a string of 4.
  static std::string read(FileReference file, std::int32_t count, ErrorCode expected = noError) {
    std::string text(count, '-');
    EXPECT_EQ(ReadFileRef(file, &count, text.data()), expected);
    return text.substr(0, count);
  }
  static std::int32_t position(FileReference file) {
    // Stays -1, which is no valid position, if the call fails without writing an answer.
    std::int32_t position = -1;
    GetFilePosition(file, &position);
    return position;
  }
  static std::int32_t length(FileReference file) {
    std::int32_t length = -1;
    GetFileLength(file, &length);
    return length;
  }

  TemporaryFolder folder;
};

TEST_F(Files, AreFoundWithoutRegardToCaseAndByHostPath) {
  folder.write("Reels/First Reel.mov", "abc");
  const std::string host = folder.host("Reels/First Reel.mov").string();
  for (const std::string& path : {folder.path("reels/FIRST reel.MOV"),
                                  folder.path("Reels\\..\\reels/.\\first reel.mov"), host}) {
    FileReference file;
    EXPECT_EQ(OpenDataForkByName(CountedString(path), 0, &file), noError) << path;
    EXPECT_EQ(read(file, 3), "abc");

    CountedString name;
    FileParamBlock block;
    block.file = file;
    // The block points to the caller's string, and the call writes the name there: the path as
    // spelled on the disk, whichever spelling opened the file.
    block.name = name;
    EXPECT_EQ(GetOpenFileInfoByParamBlock(&block), noError);
    EXPECT_EQ(name.view(), folder.path("Reels/First Reel.mov"));
    EXPECT_EQ(CloseFileRef(file), noError);
  }
  FileReference file;
  EXPECT_EQ(OpenDataForkByName(CountedString("Q:\\a.mov"), 0, &file), fileNotFoundError);
  EXPECT_EQ(OpenDataForkByName(CountedString("\\\\server\\share\\a.mov"), 0, &file),
            fileNotFoundError);
}

TEST_F(Files, PositionsStayInTheFork) {
  folder.write("a", "0123456789");
  const FileReference file = open("a");
  const struct {
    std::int16_t positioning;
    std::int32_t offset;
    ErrorCode error;
    std::int32_t position;
  } cases[] = {
      {fromStart, 4, noError, 4},
      {fromMark, 3, noError, 7},
      {fromPosition, 99, noError, 7},
      {fromMark, 4, endOfFileError, 10},
      {fromEnd, -8, noError, 2},
      {fromEnd, 5, endOfFileError, 10},
      {fromStart, 11, endOfFileError, 10},
      {fromStart, -1, beforeStartOfFileError, 0},
      {fromEnd, -11, beforeStartOfFileError, 0},
      {fromMark, -1, beforeStartOfFileError, 0},
  };
  // The cases share one open file, so each starts where the one before it ended. From 4, three on
  // from the mark gives 7; fromPosition ignores its 99; four more would be 11, so the position
  // stops at the length, 10, with an error. A move to before the start likewise ends at 0.
  for (const auto& each : cases) {
    EXPECT_EQ(SetFilePosition(file, each.positioning, each.offset), each.error) << each.offset;
    EXPECT_EQ(position(file), each.position) << each.offset;
  }
  // Four before the end is 6, so a read of ten bytes gets the last four and reports the end of the
  // file.
  SetFilePosition(file, fromEnd, -4);
  EXPECT_EQ(read(file, 10, endOfFileError), "6789");
  EXPECT_EQ(position(file), 10);
  CloseFileRef(file);
  EXPECT_EQ(SetFilePosition(file, fromStart, 0), fileNotOpenError);
}

TEST_F(Files, OpensOfOneForkShareItsLength) {
  folder.write("a", "0123");
  const FileReference writer = open("a");
  // The other case of the name still means the same file, so both references work on one fork.
  const FileReference reader = open("A", FilePermission::read);
  SetFilePosition(writer, fromEnd, 0);
  EXPECT_EQ(write(writer, "456"), noError);
  EXPECT_EQ(length(reader), 7);
  EXPECT_EQ(read(reader, 7), "0123456");
  // The reference was opened for reading, and the refusal comes from that, not from the other
  // open.
  EXPECT_EQ(write(reader, "x"), fileLockedError);
  EXPECT_EQ(SetFileLength(writer, 2), noError);
  // The reader stood at 7, beyond the new length of 2, and so gets nothing. The writer's position
  // is pulled back to 2 as well.
  EXPECT_EQ(read(reader, 1, endOfFileError), "");
  EXPECT_EQ(position(writer), 2);
  CloseFileRef(writer);
  CloseFileRef(reader);
  EXPECT_EQ(folder.read("a"), "01");
}

TEST_F(Files, BlocksCarryNewlineModeAndWritesFromTheEnd) {
  folder.write("a", "one\rtwo\rthree");
  FileParamBlock block;
  CountedString name(folder.path("a"));
  block.name = name;
  ASSERT_EQ(OpenDataForkByParamBlock(&block), noError);
  char buffer[20] = "...................";
  // Wants ten bytes from offset 4, but the read stops behind the first return: "two" and the
  // return make 4 bytes, and the offset moves on to 8. The dots show that the rest of the buffer
  // is untouched.
  block.transfer = {buffer, 10, 0, static_cast<std::int16_t>(fromStart | untilCharacter('\r')), 4};
  EXPECT_EQ(ReadFileByParamBlock(&block), noError);
  EXPECT_EQ(block.transfer.actualCount, 4);
  EXPECT_EQ(block.transfer.offset, 8);
  EXPECT_STREQ(buffer, "two\r...............");

  block.transfer = {buffer, 3, 0, fromEnd, -5};  // within the fork: ends where it ends
  EXPECT_EQ(WriteFileByParamBlock(&block), noError);
  block.transfer = {buffer, 1, 0, fromEnd, 0};  // appends
  EXPECT_EQ(WriteFileByParamBlock(&block), noError);
  // A refused write leaves its error in the block as well as returning it.
  block.transfer = {buffer, 3, 0, fromStart, -1};
  EXPECT_EQ(WriteFileByParamBlock(&block), beforeStartOfFileError);
  EXPECT_EQ(block.result, beforeStartOfFileError);
  block.transfer = {buffer, 3, 0, fromStart, 15};  // beyond it: the gap is filled up
  EXPECT_EQ(WriteFileByParamBlock(&block), noError);
  EXPECT_EQ(CloseFileByParamBlock(&block), noError);
  // The first write would start at 13 - 5 = 8 but is moved to 10, so that its three bytes end at
  // 13. The append adds "t" at 13, and the last write starts at 15, which leaves one zero byte at
  // 14 and a length of 18.
  EXPECT_EQ(folder.read("a"), std::string("one\rtwo\rthtwot\0two", 18));
}

TEST_F(Files, CatalogTellsTypeLengthsAndOpenForks) {
  folder.write("a.movie", "12345");
  // An empty companion file for the resource fork; the attributes below must name the data fork
  // alone as open.
  folder.write("a.movie.#Res", "");
  const FileReference file = open("a.movie");
  FileParamBlock block;
  CountedString name(folder.path("a.movie"));
  block.name = name;
  ASSERT_EQ(GetCatalogInfoByParamBlock(&block), noError);
  EXPECT_EQ(block.file, file);
  EXPECT_EQ(block.catalog.attributes, catalogDataForkOpen);
  EXPECT_EQ(block.catalog.information.type, "MOVI"_4cc);
  EXPECT_EQ(block.catalog.information.creator, "LFML"_4cc);
  EXPECT_EQ(block.catalog.dataLength, 5);
  const std::time_t now = std::time(nullptr);
  // The catalog counts in local time, so the offset of the time zone is added. The minute of
  // tolerance covers the time between writing the file and this check.
  const std::int64_t local = now + std::localtime(&now)->tm_gmtoff + 2082844800;
  EXPECT_NEAR(block.catalog.modified, local, 60);
  CloseFileRef(file);

  block.index = 1;
  EXPECT_EQ(GetCatalogInfoByParamBlock(&block), parameterError);
  FileInformation information;
  const FileSpec missing = folder.spec("b");
  EXPECT_EQ(GetFileSpecTypeInfo(&missing, &information), fileNotFoundError);

  FourCharacterCode code;
  // The extension is turned to capitals and filled up with spaces to four characters. A dot in a
  // folder's name doesn't count, and neither does one with nothing behind it.
  EXPECT_EQ(ExtensionToTypeCode(CountedString("C:\\x.y\\a.au"), 0, &code), noError);
  EXPECT_EQ(code, "AU  "_4cc);
  for (const char* without : {"a", "name", "name.", "C:\\x.y\\name"})
    EXPECT_EQ(ExtensionToTypeCode(CountedString(without), 0, &code), -1) << without;
}

TEST_F(Files, SpecsAndAccess) {
  folder.write("a", "1");
  std::filesystem::permissions(folder.host("a"), std::filesystem::perms::owner_read);
  FileSpec spec;
  EXPECT_EQ(MakeFileSpec(3, 4, CountedString(folder.path("a")), &spec), noError);
  // The volume is kept as it was passed, even beside a full path.
  EXPECT_EQ(spec.volume, 3);
  EXPECT_EQ(spec.path(), folder.path("a"));
  EXPECT_EQ(TestForkAccess(&spec, testDataFork | testReading), noError);
  EXPECT_EQ(TestForkAccess(&spec, testDataFork | testWriting), accessRefusedError);
  EXPECT_EQ(TestForkAccess(&spec, testDataFork | testCreation), fileExistsError);
  // There is no resource fork, so writing to it finds no file. Creating one is refused, although
  // the check of the folder two lines on allows writing.
  EXPECT_EQ(TestForkAccess(&spec, testResourceFork | testWriting), fileNotFoundError);
  EXPECT_EQ(TestForkAccess(&spec, testResourceFork | testCreation), accessRefusedError);
  EXPECT_EQ(TestForkAccess(&spec, testFolder | testWriting), noError);
  // A request needs something to do and exactly one thing to do it to; this one lacks the first,
  // and the next names two things.
  EXPECT_EQ(TestForkAccess(&spec, testDataFork), parameterError);
  EXPECT_EQ(TestForkAccess(&spec, testDataFork | testFolder | testReading), parameterError);

  // The spec is filled in even on failure, so a caller can go on to create the file. A missing
  // file and a missing folder give different errors.
  EXPECT_EQ(MakeFileSpec(0, 0, CountedString(folder.path("b")), &spec), fileNotFoundError);
  EXPECT_EQ(spec.path(), folder.path("b"));
  EXPECT_EQ(MakeFileSpec(0, 0, CountedString(folder.path("c/b")), &spec), parameterError);
  EXPECT_EQ(spec.path(), folder.path("c/b"));
  const FileSpec withoutFolder("a new file");
  EXPECT_EQ(TestForkAccess(&withoutFolder, testDataFork | testCreation), noFolderInPathError);

  const FileReference file = open("a", FilePermission::whatIsAllowed);  // falls back to reading
  EXPECT_EQ(write(file, "x"), fileLockedError);
  const FileSpec used = folder.spec("a");
  EXPECT_EQ(DeleteFileSpec(&used), fileLockedError);
  CloseFileRef(file);

  FileParamBlock block;
  // The place needn't exist, as long as its drive does: a folder that isn't there still gets an
  // answer, while drive D is refused.
  for (const std::string& place :
       {std::string("C:"), folder.path("not/there"), folder.host("a").string()}) {
    CountedString name(place);
    block.name = name;
    EXPECT_EQ(GetDriveVolumeInfo(&block), noError) << place;
    EXPECT_GT(block.volumeInformation.allocationBlockSize, 0u);
  }
  CountedString missing("D:\\a");
  block.name = missing;
  EXPECT_EQ(GetDriveVolumeInfo(&block), parameterError);
}

TEST_F(Files, APathThatIsTooLongNamesNone) {
  // Makes the whole path exactly 255 characters, the most that one length byte can count. The
  // second path begins with the same 255, so cutting it off would name the first file.
  const std::string longest(255 - folder.path("").size(), 'n');
  folder.write(longest, "first part");
  const FileSpec first = folder.spec(longest), second = folder.spec(longest + ", second part");
  FileReference file;
  EXPECT_EQ(OpenFileSpecDataFork(&second, FilePermission::read, &file), fileNotFoundError);
  EXPECT_EQ(DeleteFileSpec(&second), fileNotFoundError);
  // Creating must fail as well, and the count below shows that no file has been added or deleted.
  EXPECT_EQ(CreateFileFromSpec(&second, 0, 0, 0), fileNotFoundError);
  Handle locator;
  EXPECT_EQ(MakeFileLocator(&second, &locator, false), fileNotFoundError);
  ASSERT_EQ(MakeFileLocator(&first, &locator, false), noError);
  EXPECT_EQ(UpdateFileLocator(nullptr, &second, locator, nullptr), parameterError);
  DestroyHandle(locator);
  EXPECT_EQ(folder.count(), 1u);
  EXPECT_EQ(DeleteFileSpec(&first), noError);
  EXPECT_EQ(folder.count(), 0u);
}

TEST_F(Files, AFailingDiskIsReported) {
  folder.write("a", "1234");
  const FileReference file = open("a");
  EXPECT_EQ(write(file, "1"), noError);
  for (const auto& [reason, error] :
       {std::pair{ENOSPC, diskFullError}, {EFBIG, diskFullError}, {EIO, inputOutputError}}) {
    // The failure holds for the next file call only, so it is set again before the flush.
    platform::failFileCall(1, reason);
    EXPECT_EQ(write(file, "x"), error);
    platform::failFileCall(1, reason);
    EXPECT_EQ(FlushAllFiles(0, 0), error);
  }
  platform::failFileCall(1, EIO);
  EXPECT_EQ(read(file, 1, inputOutputError), "");
  EXPECT_TRUE(platform::stopFailingFileCalls());
  // The one good write replaced the first byte, and the failed ones have added nothing.
  EXPECT_EQ(length(file), 4);
  CloseFileRef(file);
}
