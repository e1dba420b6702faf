/*
 * Checks file locators from their stored bytes up to finding files that have moved. The first test
 * pins down the layout of the record, and the last one damages fields at offsets of that same
 * layout. Between them, locators are made in a temporary folder, the folders are renamed, and the
 * same locators are resolved again. Resolving may rewrite a locator, so the order of the calls
 * within a test matters.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "support/handles.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

// Builds a fixed field: a length byte, the text, then zeros up to the room. counted("X", 28) gives
// 1, the letter and 26 zeros.
static std::string counted(const char* text, std::size_t room) {
  std::string field = std::string(1, static_cast<char>(std::strlen(text))) + text;
  field.resize(room);
  return field;
}

TEST(FileLocators, AreStoredExactly) {
  const FileSpec base("X:\\movies\\cuts\\b.mov");
  FileSpec target("X:\\movies\\sound\\a.mov");
  // Wider than 16 bits on purpose: the record below holds just the low half, 0x23 0x45.
  target.directory = 0x12345;
  Handle locator;
  ASSERT_EQ(NewFileLocator(&base, &target, &locator), noError);
  const std::string zeros(16, '\0');
  // The fields follow at offsets 0, 10 (volume name), 38, 50 (file name), 114, 130 (levels), 134
  // and 150 (items). The levels are 2 and 2, since both files lie two steps below the shared
  // folder movies. An item of odd length gets a zero byte behind it, so "sound" takes 4 + 5 + 1 =
  // 10 bytes.
  std::string expected =
      std::string("\0\0\0\0\0\xD4\0\2\0\0", 10) + counted("X", 28) +
      std::string("\0\0\0\0\0\0\xFF\xFF\x23\x45\0\0", 12) + counted("a.mov", 64) + zeros +
      std::string("\0\2\0\2", 4) + zeros + std::string("\0\0\0\5sound\0", 10) +
      std::string("\0\2\0\x14X:movies:sound:a.mov", 24) + std::string("\xFF\xFF\0\0", 4);
  // The parts above come to 188 bytes, and zeros fill them up to 210. Byte 5, the low byte of the
  // record size, then takes that length in place of the one in the literal.
  expected.resize(164 + 10 + 24 + 4 * 3);
  expected[5] = static_cast<char>(expected.size());
  EXPECT_EQ(contentsOf(locator), expected);

  CountedString info;
  EXPECT_EQ(GetFileLocatorInfo(locator, 0, info), noError);
  EXPECT_EQ(info.view(), target.path());
  EXPECT_EQ(GetFileLocatorInfo(locator, 3, info), noError);
  EXPECT_EQ(info.view(), "?");
  DestroyHandle(locator);
}

TEST(FileLocators, TakeFullPathsOnly) {
  const struct {
    const char* path;
    ErrorCode error;
    int kind;
  } cases[] = {{"C:\\a\\", noError, 1},
               {"\\\\server\\share\\f", noError, 0},
               {"plain", parameterError, 0},
               {"\\a", parameterError, 0}};
  for (const auto& each : cases) {
    Handle locator;
    const auto length = static_cast<std::int16_t>(std::strlen(each.path));
    EXPECT_EQ(NewFileLocatorFromPath(length, each.path, 0, 0, &locator), each.error) << each.path;
    // The handle starts without a value, so this check relies on a failed call setting it to null.
    if (!locator) continue;
    // Byte 9 is the low byte of the kind: 1 for the path that ends in a backslash, a folder, and 0
    // for a file.
    EXPECT_EQ(contentsOf(locator)[9], each.kind) << each.path;
    CountedString path;
    GetFileLocatorInfo(locator, 0, path);
    EXPECT_EQ(path.view(), each.path);
    DestroyHandle(locator);
  }
}

TEST(FileLocators, FindTheTargetAfterBothHaveMoved) {
  const TemporaryFolder folder;
  folder.write("movies/a.mov", "");
  // The base b.mov is never created; its path alone is enough to work out the way to the target.
  const FileSpec target = folder.spec("movies/a.mov"), base = folder.spec("movies/b.mov");
  Handle locator, alone;
  ASSERT_EQ(NewFileLocator(&base, &target, &locator), noError);
  ASSERT_EQ(NewFileLocatorFromSpec(&target, &alone), noError);
  FileSpec found;
  // Starts at a value that is neither answer, so the 0 below must have been written by the call.
  std::uint8_t changed = 9;
  EXPECT_EQ(ResolveFileLocator(&base, locator, &found, &changed), noError);
  EXPECT_EQ(changed, 0);

  std::filesystem::create_directory(folder.host("disk2"));
  // The stored full path now leads nowhere, and the target can be reached only by its position
  // relative to the new base. The locator made without a base has no such way and fails below.
  std::filesystem::rename(folder.host("movies"), folder.host("disk2/movies"));
  const FileSpec newBase = folder.spec("disk2/movies/b.mov");
  EXPECT_EQ(ResolveFileLocator(&newBase, locator, &found, &changed), noError);
  EXPECT_EQ(found.path(), folder.path("disk2/movies/a.mov"));
  EXPECT_EQ(changed, 1);
  EXPECT_EQ(ResolveFileLocator(nullptr, locator, &found, &changed), noError);  // it was updated
  EXPECT_EQ(ResolveFileLocator(&newBase, alone, &found, &changed), fileNotFoundError);

  AppendBytesToHandle("mine", locator, 4);  // behind the record: the client's own
  // The target still names the old place, so the first update rewrites the record, and the same
  // call again finds nothing to change. The four bytes behind the record have to survive both.
  EXPECT_EQ(UpdateFileLocator(&newBase, &target, locator, &changed), noError);
  EXPECT_EQ(changed, 1);
  EXPECT_EQ(UpdateFileLocator(&newBase, &target, locator, &changed), noError);
  EXPECT_EQ(changed, 0);
  EXPECT_TRUE(contentsOf(locator).ends_with("mine"));
  DestroyHandle(locator);
  DestroyHandle(alone);
}

TEST(FileLocators, GoByTheFileBehindALinkForWhatLiesThere) {
  const TemporaryFolder folder;
  for (const char* name : {"cuts/v3/a.mov", "cuts/v3/b.mov", "cuts/a.mov", "films/c.mov"})
    folder.write(name, "");
  // This link is relative and keeps working when cuts is renamed as a whole; the next one is
  // absolute and leads out of films.
  std::filesystem::create_symlink("v3/b.mov", folder.host("cuts/b.mov"));
  std::filesystem::create_symlink(folder.host("cuts/v3/b.mov"), folder.host("films/b.mov"));
  const auto foundFrom = [&](const char* base, Handle locator) {
    const FileSpec from = folder.spec(base);
    FileSpec found;
    EXPECT_EQ(ResolveFileLocator(&from, locator, &found, nullptr), noError);
    return std::string(found.path());
  };
  const auto locatorOf = [&](const char* base, const char* target) {
    const FileSpec from = folder.spec(base), to = folder.spec(target);
    Handle locator = nullptr;
    EXPECT_EQ(NewFileLocator(&from, &to, &locator), noError);
    return OwnedHandle(locator);
  };
  const OwnedHandle made = locatorOf("cuts/v3/b.mov", "cuts/v3/a.mov"),
                    throughLink = locatorOf("cuts/b.mov", "cuts/v3/a.mov"),
                    besideLink = locatorOf("films/b.mov", "films/c.mov");
  // Going by the folder of the link would find cuts/a.mov, which exists to catch just that
  // mistake.
  EXPECT_EQ(foundFrom("cuts/b.mov", made), folder.path("cuts/v3/a.mov")) << "and no namesake";
  // Here the target lies beside the link and not beside the file behind it, so the way has to
  // start from the link's own folder.
  std::filesystem::rename(folder.host("films"), folder.host("moved"));
  EXPECT_EQ(foundFrom("moved/b.mov", besideLink), folder.path("moved/c.mov"));
  std::filesystem::rename(folder.host("cuts"), folder.host("old"));
  EXPECT_EQ(foundFrom("old/b.mov", throughLink), folder.path("old/v3/a.mov"));
  // Now the link itself is broken, and the base is the real file. The locator made through the
  // link still works, as it leads to a neighbour of that file.
  std::filesystem::rename(folder.host("old/v3"), folder.host("old/v4"));
  EXPECT_EQ(foundFrom("old/v4/b.mov", throughLink), folder.path("old/v4/a.mov"));
}

TEST(FileLocators, DamagedOnesFindNothing) {
  const TemporaryFolder folder;
  folder.write("a", "");
  const FileSpec target = folder.spec("a"), base = folder.spec("b");
  const struct {
    int offset;
    std::uint16_t value;
    ErrorCode error;
  } cases[] = {
      {4, 155, parameterError},          // record size
      {6, 1, parameterError},            // version
      {8, 2, parameterError},            // kind
      {10, 0x1C00, parameterError},      // length of the volume name
      {50, 0x4000, parameterError},      // length of the file name
      {152, 0xFFF0, fileNotFoundError},  // length of the first item
      {130, 0x7000, noError},  // levels that the base doesn't have: the stored path serves
  };
  for (const auto& each : cases) {
    Handle locator;
    ASSERT_EQ(NewFileLocator(&base, &target, &locator), noError);
    // Overwrites two bytes. At offset 10, 0x1C00 makes the length 28, one more than the 27 letters
    // that a 28-byte field has room for; at offset 50, 0x4000 makes it 64 where 63 fit.
    storeBigEndian(static_cast<char*>(*locator) + each.offset, each.value);
    FileSpec found;
    std::uint8_t changed;
    EXPECT_EQ(ResolveFileLocator(&base, locator, &found, &changed), each.error) << each.offset;
    // Whatever the case has damaged, a handle cut to 155 bytes is too short for a record and must
    // be refused.
    ResizeHandle(locator, 155);
    EXPECT_EQ(ResolveFileLocator(&base, locator, &found, &changed), parameterError);
    DestroyHandle(locator);
  }
}
