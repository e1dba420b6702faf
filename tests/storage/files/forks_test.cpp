// Where resource forks lie, and how a file and its fork stay together.

#include "storage/files/forks.h"

#include <dirent.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/modules.h"
#include "storage/byte_order.h"
#include "storage/files/fork_conventions.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

// Counts the calls that pass through the opendir below. Only the change after a reset means
// anything, as opening a fork may look through folders too.
static int foldersRead = 0;

// A definition in the test program comes before the C library's when the dynamic linker looks the
// name up, so calls from the code under test land here as well. RTLD_NEXT then finds the real
// function, which still does the work. The name must stay extern "C", or it would match nothing.
extern "C" DIR* opendir(const char* name) {
  static const auto next = reinterpret_cast<decltype(&opendir)>(dlsym(RTLD_NEXT, "opendir"));
  ++foldersRead;
  return next(name);
}

/// As on a mounted share, where all files have one mode.
static bool refusesModes = false;

// Stands in front of the C library's chmod in the same way. While refusesModes is set it leaves
// the file alone and reports EPERM through errno, as a real failure would.
extern "C" int chmod(const char* name, mode_t mode) noexcept {
  static const auto next = reinterpret_cast<decltype(&chmod)>(dlsym(RTLD_NEXT, "chmod"));
  if (!refusesModes) return next(name, mode);
  errno = EPERM;
  return -1;
}

// Each number becomes four bytes, highest first: 286 is 0x11E and gives 00 00 01 1E. The cast
// keeps the low eight bits of each shifted value.
static std::string bigEndian(std::initializer_list<std::uint32_t> numbers) {
  std::string bytes;
  for (const std::uint32_t number : numbers)
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

/// An empty resource file: 286 bytes.
static std::string emptyFork() {
  // The four numbers are where the data starts, where the map starts, the data's length and the
  // map's. With no data both start at 256, and 256 + 30 gives the 286 bytes. The map begins with a
  // copy of this header: 16 + 240 + 16 + 14 = 286.
  const std::string header = bigEndian({256, 256, 0, 30});
  std::string fork = header + std::string(240, '\0') + header + std::string(14, '\0');
  // These are the low bytes of two 16-bit offsets from the map's start: the type list lies at 28,
  // the name list at 30, where the map ends. The 16 bits at 284 hold the number of types less one,
  // so 0xFFFF means none.
  fork[281 - 256 + 256] = 28;
  fork[283] = 30;
  fork[284] = fork[285] = '\xFF';
  return fork;
}

// Two entries of kind, start and length, then the 12-byte tag, 36 bytes in all. The 512 zeros
// before them keep contents and fork out of the file's last 512 bytes, the part that a search for
// a trailer is given in these tests. For "data" and an empty fork, trailer(4, 286) puts the fork
// at 4, right behind the data.
static std::string trailer(std::uint32_t dataLength, std::uint32_t forkLength) {
  return std::string(512, '\0') + bigEndian({"data"_4cc, 0, dataLength}) +
         bigEndian({"rsrc"_4cc, dataLength, forkLength}) + "mkLumenfold\xAA";
}

// The head takes 24 bytes, the number of entries 2 and the two entries 12 each, so contents start
// at 50. With "data" the fork starts at 54. The length passed for "\0\2" is needed because the
// text starts with a zero byte.
static std::string container(std::uint32_t magic, const std::string& data) {
  const auto start = static_cast<std::uint32_t>(50 + data.size());
  return bigEndian({magic, 0, 0, 0, 0, 0}) + std::string("\0\2", 2) +
         bigEndian({1, 50, static_cast<std::uint32_t>(data.size())}) + bigEndian({2, start, 286}) +
         data + emptyFork();
}

// Googletest makes a new object for each test, so every test here starts with a folder of its own
// and no companion left by another.
class Forks : public testing::Test {
 protected:
  // Checks the result but doesn't end the test, so a caller that expects an error can ignore what
  // comes back. The reference starts as -1 to be recognizable if the call leaves it alone.
  FileReference openResourceFork(const std::string& name, ErrorCode expected = noError,
                                 FilePermission permission = FilePermission::readWrite) {
    const FileSpec spec = folder.spec(name);
    FileReference file = -1;
    EXPECT_EQ(OpenFileSpecResourceFork(&spec, permission, &file), expected);
    return file;
  }
  // Goes back to the start first, because earlier reads and writes through the same reference have
  // moved its position. It leaves the position moved as well, so a test that wants to know the
  // position must ask before calling this.
  static std::string readAll(FileReference file) {
    std::int32_t count = 0;
    GetFileLength(file, &count);
    std::string bytes(count, '\0');
    SetFilePosition(file, fromStart, 0);
    ReadFileRef(file, &count, bytes.data());
    return bytes;
  }
  // The text is taken by value because the block needs a pointer to bytes that aren't const. The
  // offset counts from the fork's start, not the file's, and may be negative to try for what lies
  // before it.
  static ErrorCode writeAt(FileReference file, std::int32_t offset, std::string bytes) {
    FileParamBlock block;
    block.file = file;
    block.transfer = {bytes.data(), static_cast<std::int32_t>(bytes.size()), 0, fromStart, offset};
    return WriteFileByParamBlock(&block);
  }

  TemporaryFolder folder;
};

TEST_F(Forks, AreFoundByEachConvention) {
  const std::string fork = emptyFork();
  // Each case names the file that holds the fork, what is in it, what a write to the fork returns
  // and what the data fork must then show. Only the last case replaces the default "data": there
  // the file is itself a resource file, so both forks are the same bytes.
  const struct {
    const char* file;
    std::string contents;
    ErrorCode writing;
    std::string data = "data";
  } cases[] = {
      {"a.mov.#Res", fork, noError},
      {"a.lfr", fork, noError},
      {"a.mov", "data" + fork + trailer(4, 286), fileLockedError},
      {".rsrc/a.mov", std::string(512, 'x') + fork, noError},
      {".resourcea.mov", fork, noError},
      {"resource.frk/a.mov", fork, noError},
      {"%a.mov", container(0x00051607, ""), forkNotWritableError},
      {"a.mov", container(0x00051600, "data"), forkNotWritableError},
      {".HSResource/a.mov", fork, noError},
      {"a.mov", fork, noError, fork},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.file);
    // A folder for each case, so that a companion from the case before can't be found first.
    const TemporaryFolder own;
    own.write("a.mov", "data");
    // Where the case names a.mov itself, this takes the place of the plain "data" written above.
    own.write(each.file, each.contents);
    const FileSpec spec = own.spec("a.mov");
    FileReference file = -1, data = -1;
    // With whatIsAllowed even the forks that can't be written to open without an error; the
    // refusal comes with the first write.
    ASSERT_EQ(OpenFileSpecResourceFork(&spec, FilePermission::whatIsAllowed, &file), noError);
    EXPECT_EQ(readAll(file), fork);
    // The empty fork ends at 286, so this appends to it.
    EXPECT_EQ(writeAt(file, 286, "more"), each.writing);
    // In .rsrc/a.mov the fork starts 512 bytes into the file, so offset -1 is an existing byte of
    // the prefix. It must be refused there too, and not merely where the file begins.
    EXPECT_EQ(writeAt(file, -1, "x"),
              each.writing == noError ? beforeStartOfFileError : each.writing);
    if (each.writing == noError) {
      EXPECT_EQ(own.read(each.file), each.contents + "more");
    }
    // Takes "more" off again. In the last case the data fork is the same file and would otherwise
    // be read with four bytes too many.
    SetFileLength(file, 286);
    EXPECT_EQ(CloseFileRef(file), noError);
    ASSERT_EQ(OpenFileSpecDataFork(&spec, FilePermission::read, &data), noError);
    EXPECT_EQ(readAll(data), each.data);
    EXPECT_EQ(CloseFileRef(data), noError);
  }
}

// File "a" has a full fork at its own end, yet the empty companion wins and the fork reads as
// empty. A file without any fork gives endOfFileError, a file that doesn't exist
// fileNotFoundError.
TEST_F(Forks, TheCompanionComesFirstAndMayBeEmpty) {
  folder.write("a", "data" + emptyFork() + trailer(4, 286));
  folder.write("a.#Res", "");
  const FileReference file = openResourceFork("a");
  EXPECT_EQ(readAll(file), "");
  CloseFileRef(file);
  folder.write("b", "data");
  openResourceFork("b", endOfFileError);
  openResourceFork("c", fileNotFoundError);
}

TEST_F(Forks, TheLibrarysOwnFileCanOnlyBeRead) {
  // The address of an exported function leads to the module that contains it, and so to the
  // library's path wherever it was loaded from. Opening for writing succeeds; it is the write that
  // is refused.
  const FileSpec library(platform::GetModuleFileNameA(
      platform::moduleOfAddress(reinterpret_cast<void*>(theLFMLDispatcher))));
  FileReference file = -1;
  ASSERT_EQ(OpenFileSpecResourceFork(&library, FilePermission::readWrite, &file), noError);
  EXPECT_EQ(writeAt(file, 0, "x"), fileLockedError);
  CloseFileRef(file);
}

TEST_F(Forks, DamagedContainersHoldNoFork) {
  // Both searches take at most 512 bytes, from the end or the start of the file, together with the
  // size of the whole. The size lets them check ranges that lie outside the bytes they see.
  const auto kindOf = [](const std::string& bytes, bool atEnd) {
    ForkRange range;
    const auto all = bytesOf(bytes);
    const auto size = static_cast<std::int64_t>(bytes.size());
    return atEnd ? findTrailerFork(all.last(std::min<std::size_t>(512, all.size())), size,
                                   resourceForkKind, &range)
                 : findContainerFork(all.first(std::min<std::size_t>(512, all.size())), size,
                                     resourceForkKind, &range);
  };
  const std::string tag = "mkLumenfold\xAA";
  const std::string end = std::string(12, '\0');
  // The tag counts in any mix of cases, so this is a trailer whose two zeroed entries name no
  // resource fork.
  EXPECT_EQ(kindOf(end + end + "MKlumenFOLD\xAA", true), noTrailerEntryError);
  EXPECT_EQ(kindOf(end + "mkLumenfol\0\xAA", true), noTrailerError);
  // A tag with fewer than two 12-byte entries before it, here none and then one, isn't taken for a
  // trailer at all.
  EXPECT_EQ(kindOf(tag, true), noTrailerError);
  EXPECT_EQ(kindOf(bigEndian({"data"_4cc, 0, 0}) + tag, true), noTrailerError);
  // In 32 bits 0xFFFFFFF0 + 0x20 wraps round to 0x10, which would seem to fit into these 36 bytes.
  // The end must be worked out with more bits.
  EXPECT_EQ(kindOf(end + bigEndian({"rsrc"_4cc, 0xFFFFFFF0, 0x20}) + tag, true),
            trailerBeyondFileError);

  // The head promises 65535 entries, but the search gets only 512 bytes and must stop where they
  // end. None of the entries it can see is of the wanted kind.
  std::string many = bigEndian({0x00051600, 0, 0, 0, 0, 0}) + "\xFF\xFF" + std::string(600, '\1');
  EXPECT_EQ(kindOf(many, false), noContainerEntryError);
  // The head with its number of entries takes 26 bytes, so 25 are one too few.
  EXPECT_EQ(kindOf(many.substr(0, 25), false), notAContainerError);
  // The second entry begins at 26 + 12 = 38 and its start lies in bytes 42 to 45. The two changes
  // turn 54 into 0x7F007F36, far behind the 340 bytes there are, and such an entry counts as
  // missing.
  std::string behind = container(0x00051600, "data");
  behind[44] = '\x7F';  // the resource fork's start, behind the file
  behind[42] = '\x7F';
  EXPECT_EQ(kindOf(behind, false), noContainerEntryError);
}

TEST_F(Forks, PathsFollowTheConventions) {
  // The folder has a dot in its name on purpose: a convention that replaces the extension may only
  // look at the last part of the path. The separators already there stay, and a folder that a
  // convention adds is followed by a slash.
  const std::pair<ForkConvention, const char*> cases[] = {
      {"#Res"_4cc, "C:\\dir.x\\file.mov.#Res"},
      {".lfr"_4cc, "C:\\dir.x\\file.lfr"},
      {"NTFS"_4cc, "C:\\dir.x\\file.mov:QXV_Resource"},
      {"rsrc"_4cc, "C:\\dir.x\\.rsrc/file.mov"},
      {"cap "_4cc, "C:\\dir.x\\.resourcefile.mov"},
      {"%   "_4cc, "C:\\dir.x\\%file.mov"},
      {"raw "_4cc, "C:\\dir.x\\file.mov"},
  };
  std::string path;
  for (const auto& [convention, expected] : cases) {
    EXPECT_EQ(resourceForkPath("C:\\dir.x\\file.mov", convention, &path), noError);
    EXPECT_EQ(path, expected);
  }
  // Without an extension .lfr is appended. Cutting at the last dot of the whole path would give
  // C:\dir.lfr instead.
  EXPECT_EQ(resourceForkPath("C:\\dir.x\\file", ".lfr"_4cc, &path), noError);
  EXPECT_EQ(path, "C:\\dir.x\\file.lfr");
  // A bare name has no folder to put .rsrc into, so the current one is written out.
  EXPECT_EQ(resourceForkPath("file", "rsrc"_4cc, &path), noError);
  EXPECT_EQ(path, "./.rsrc/file");
  // The suffix ":QXV_Resource" has 13 characters and makes 263 of the 250, which is too long,
  // while the next convention still fits with the same name.
  EXPECT_EQ(resourceForkPath(std::string(250, 'a'), "NTFS"_4cc, &path), pathTooLongError);
  EXPECT_EQ(resourceForkPath(std::string(250, 'a'), "wack"_4cc, &path), noError);
  EXPECT_EQ(resourceForkPath("a", "none"_4cc, &path), noForkConventionError);
}

TEST_F(Forks, ADeferredForkReachesTheDiskWhenItIsClosed) {
  folder.write("a", "data");
  // From here the fork exists only in memory. Opening it with whatIsAllowed finds this same
  // reference, but opening it to read looks for a fork on the disk and finds none.
  const FileReference deferred = deferFork(folder.path("a"));
  ASSERT_GE(deferred, 100);
  EXPECT_EQ(openResourceFork("a", noError, FilePermission::whatIsAllowed), deferred);
  openResourceFork("a", endOfFileError, FilePermission::read);
  const std::string fork = emptyFork();
  // The header and the map are written apart, as two pieces with a gap from 16 to 255. The gap
  // must read as zeros for the whole to equal the empty fork below.
  EXPECT_EQ(writeAt(deferred, 0, fork.substr(0, 16)), noError);
  EXPECT_EQ(writeAt(deferred, 256, fork.substr(256)), noError);
  EXPECT_EQ(writeAt(deferred, -5, "x"), beforeStartOfFileError);
  // The last good write ended at 256 + 30 = 286. The refused one at -5 must not have moved the
  // position.
  std::int32_t position = -1;
  GetFilePosition(deferred, &position);
  EXPECT_EQ(position, 286);
  EXPECT_EQ(readAll(deferred), fork);
  EXPECT_FALSE(folder.has("a.#Res"));
  EXPECT_EQ(CloseFileRef(deferred), noError);
  EXPECT_EQ(folder.read("a.#Res"), fork);

  folder.write("b", "data");
  const FileReference grows = deferFork(folder.path("b"));
  EXPECT_EQ(writeAt(grows, 0, fork), noError);
  // Adding to a fork that is already complete brings it to the disk at once: the companion is
  // checked before the reference is closed.
  EXPECT_EQ(writeAt(grows, 286, "more"), noError);
  EXPECT_EQ(folder.read("b.#Res"), fork + "more");
  CloseFileRef(grows);

  folder.write("c", "data");
  folder.write("d", "data");
  // Two forks are deferred at the same time, and replacing the first must reach its own companion
  // without waiting for it to be closed.
  const FileReference replaced = deferFork(folder.path("c")), other = deferFork(folder.path("d"));
  EXPECT_EQ(replaceFork(replaced, bytesOf("new")), noError);
  EXPECT_EQ(folder.read("c.#Res"), "new");
  CloseFileRef(replaced);
  CloseFileRef(other);
  EXPECT_EQ(folder.read("d.#Res"), "");  // nobody has written to it
}

TEST_F(Forks, ReplacingAForkIsAllOrNothing) {
  // The fork starts behind 512 bytes that belong to something else. Replacing it has to carry them
  // over unchanged, which is why the whole file is compared below.
  const std::string prefix(512, 'x');
  folder.write("a", "data");
  folder.write(".rsrc/a", prefix + emptyFork());
  const FileReference file = openResourceFork("a");
  // A second reference to the same fork, which must see the old contents after a failure and the
  // new ones after a success, though it took no part in the change.
  const FileReference other = openResourceFork("a", noError, FilePermission::read);
  const std::string fresh = emptyFork() + "fresh";
  for (const bool lasting : {false, true}) {
    int n = 1;
    // Makes the first file call fail, then the second and so on, until a replacement gets through
    // without reaching the call chosen. After each failure the error is reported and the old fork
    // is whole.
    for (bool failed = true; failed; ++n) {
      platform::failFileCall(n, ENOSPC, lasting);
      const ErrorCode error = replaceFork(file, bytesOf(fresh));
      failed = platform::stopFailingFileCalls();
      EXPECT_EQ(error, failed ? diskFullError : noError) << n;
      EXPECT_EQ(folder.read(".rsrc/a"), prefix + (failed ? emptyFork() : fresh)) << n;
      EXPECT_EQ(readAll(other), failed ? emptyFork() : fresh) << n;
      // Only the companion may be in the folder, so no half-written file is left behind either.
      EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.host(".rsrc")), {}), 1);
    }
    // The count goes up once more after the success, so more than 5 means that at least four
    // different calls were made to fail. Otherwise the loop might prove nothing.
    EXPECT_GT(n, 5);
    // Puts the old contents back, which the second round compares with.
    EXPECT_EQ(replaceFork(file, bytesOf(emptyFork())), noError);
  }
  EXPECT_EQ(replaceFork(other, bytesOf(fresh)), fileLockedError);
  CloseFileRef(file);
  CloseFileRef(other);
}

TEST_F(Forks, AreReplacedWithoutALookThroughTheirFolder) {
  folder.write("a", "data");
  folder.write("a.#Res", emptyFork());
  const FileReference file = openResourceFork("a");
  // Set back only after the fork is open, as finding it may read the folder. From here on its
  // place is known.
  foldersRead = 0;
  EXPECT_EQ(replaceFork(file, bytesOf("fresh")), noError);
  EXPECT_EQ(foldersRead, 0);
  CloseFileRef(file);
}

TEST_F(Forks, AreReplacedOnADiskThatSetsNoModes) {
  folder.write("a", "data");
  folder.write("a.#Res", emptyFork());
  const FileReference file = openResourceFork("a");
  // Chmod fails from here to the reset below. The check between them is an EXPECT and not an
  // ASSERT, so a failure can't leave the switch on for later tests.
  refusesModes = true;
  EXPECT_EQ(replaceFork(file, bytesOf("fresh")), noError);
  refusesModes = false;
  CloseFileRef(file);
  EXPECT_EQ(folder.read("a.#Res"), "fresh");
}

TEST_F(Forks, KeepTheirAccessListWhenTheyAreReplaced) {
  // A version; then what the owner, user 1234, the group, the mask and all others may do.
  constexpr std::uint32_t none = 0xFFFFFFFF;
  // Eleven 32-bit numbers: the version and five pairs. The low half of a pair's first number says
  // who is meant, the high half what they may do: 0x60002 with 1234 lets that user read and write.
  // The second number is a user or all ones where none is named.
  const std::vector<std::uint32_t> accessList{2,    0x60001, none, 0x60002, 1234, 4,
                                              none, 0x60010, none, 32,      none};
  const auto give = [&](const std::string& name, const char* list) {
    return setxattr(folder.host(name).c_str(), list, accessList.data(), 4 * accessList.size(), 0);
  };
  for (const std::string name : {"private", "shared"}) {
    folder.write(name, "data");
    folder.write(name + ".#Res", emptyFork());
  }
  // Set after the files were written, so they have no list yet, but a file made in this folder
  // from now on inherits one. The replacement for "private" must therefore lose what it inherits,
  // and the one for "shared" must get the old file's list.
  if (give(".", "system.posix_acl_default") != 0) GTEST_SKIP() << "the disk has no such lists";
  ASSERT_EQ(give("shared.#Res", "system.posix_acl_access"), 0);
  for (const std::string name : {"private", "shared"}) {
    const std::string path = folder.host(name + ".#Res");
    struct stat before, after;
    stat(path.c_str(), &before);
    const FileReference file = openResourceFork(name.c_str());
    EXPECT_EQ(replaceFork(file, bytesOf("fresh")), noError);
    CloseFileRef(file);
    stat(path.c_str(), &after);
    EXPECT_NE(after.st_ino, before.st_ino);  // in a single step
    EXPECT_EQ(after.st_mode, before.st_mode);
    std::vector<std::uint32_t> kept(accessList.size());
    const ssize_t size =
        getxattr(path.c_str(), "system.posix_acl_access", kept.data(), 4 * kept.size());
    // For "private" the call fails with -1, since there must be no list to read.
    EXPECT_EQ(size > 0, name == "shared");
    if (size > 0) {
      EXPECT_EQ(kept, accessList);
    }
  }
}

TEST_F(Forks, AreWrittenIntoWhereReplacingWouldShow) {
  namespace fs = std::filesystem;
  // Saves a longer and then a shorter fork through one reference. The shorter one shows that a
  // file written in place is also cut to its new length.
  const auto saves = [&](const std::string& name) {
    const std::string longer = emptyFork() + "fresh", shorter = emptyFork() + "x";
    const FileReference file = openResourceFork(name.c_str());
    for (const std::string& contents : {longer, shorter}) {
      EXPECT_EQ(replaceFork(file, bytesOf(contents)), noError) << name;
      EXPECT_EQ(folder.read(name + ".#Res"), contents) << name;
    }
    CloseFileRef(file);
  };
  for (const std::string name : {"linked", "foreign", "locked/a"}) {
    folder.write(name, "data");
    folder.write(name + ".#Res", emptyFork());
  }
  // Putting a new file in the place of the companion would leave the second name with the old
  // contents. Both names must go on showing the same file.
  fs::create_hard_link(folder.host("linked.#Res"), folder.host("second name"));
  saves("linked");
  EXPECT_EQ(folder.read("second name"), folder.read("linked.#Res"));

  // Only the administrator can give files away, and only others are kept out of a folder.
  constexpr uid_t nobody = 65534;
  const bool isAdministrator = geteuid() == 0;
  if (isAdministrator) {
    for (const char* name : {"foreign.#Res", "locked/a", "locked/a.#Res", "."})
      ASSERT_EQ(chown(folder.host(name).c_str(), nobody, nobody), 0);
    saves("foreign");
    struct stat status;
    stat(folder.host("foreign.#Res").c_str(), &status);
    EXPECT_EQ(status.st_uid, nobody);
  }
  // Nobody can make or rename a file in this folder now, but the files in it can still be written
  // to.
  fs::permissions(folder.host("locked"), fs::perms(0555));
  // Permissions don't hold the administrator back, so the test goes on as another user, to whom
  // the folders and files were given above. It must turn back before anything else that needs the
  // administrator.
  ASSERT_TRUE(!isAdministrator || seteuid(nobody) == 0);
  saves("locked/a");
  ASSERT_TRUE(!isAdministrator || seteuid(0) == 0);
  // Files in a folder that can't be written to couldn't be removed afterwards.
  fs::permissions(folder.host("locked"), fs::perms(0755));
}

TEST_F(Forks, AFileThatIsAForkIsReplacedForItsDataToo) {
  folder.write("a", emptyFork());
  const FileSpec spec = folder.spec("a");
  // The file is its own resource fork, so this reference and the one for the data lead to the same
  // bytes. Replacing them through one must not leave the other with the old file.
  const FileReference file = openResourceFork("a");
  FileReference data = -1;
  OpenFileSpecDataFork(&spec, FilePermission::readWrite, &data);
  const std::string fresh = emptyFork() + "fresh";
  EXPECT_EQ(replaceFork(file, bytesOf(fresh)), noError);
  EXPECT_EQ(readAll(data), fresh);
  CloseFileRef(file);
  CloseFileRef(data);
}

TEST_F(Forks, OfTwoFilesWhoseCaseDiffersEachKeepsItsOwn) {
  const auto openData = [&](const char* name) {
    const FileSpec spec = folder.spec(name);
    FileReference file = -1;
    EXPECT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file), noError);
    return file;
  };
  folder.write("a.jpg", "lower");
  const FileReference lower = openData("A.JPG");  // there is no other yet
  EXPECT_EQ(readAll(lower), "lower");
  // Now a name with exactly this spelling exists and comes before one that differs in case. The
  // reference opened earlier stays with a.jpg and must not be mixed up with the new file.
  folder.write("A.JPG", "upper");
  const FileReference upper = openData("A.JPG");
  EXPECT_EQ(readAll(upper), "upper");
  EXPECT_EQ(writeAt(upper, 0, "UPPER"), noError);
  EXPECT_EQ(readAll(lower), "lower");
  CloseFileRef(lower);
  CloseFileRef(upper);
  EXPECT_EQ(folder.read("a.jpg") + folder.read("A.JPG"), "lowerUPPER");
  for (const char* name : {"a.jpg", "A.JPG"}) std::filesystem::remove(folder.host(name));

  for (const std::string companion :
       {"album.alb.#Res", "album.lfr", ".rsrc/album.alb", "%album.alb"}) {
    SCOPED_TRACE(companion);
    // In .rsrc the fork starts behind 512 bytes; the companion with a percent sign needs a
    // container, the others hold the bare fork.
    const std::string prefix(companion.starts_with('.') ? 512 : 0, 'x');
    const std::string bytes =
        companion.starts_with('%') ? container(0x00051607, "") : prefix + emptyFork();
    folder.write(companion, bytes);
    folder.write("Album.alb", "data");
    CloseFileRef(openResourceFork("Album.alb"));  // it serves the only file
    folder.write("album.alb", "data");
    // The companion is spelled like the new file and now belongs to it alone, so Album.alb has no
    // fork any more and gets a companion of its own below.
    openResourceFork("Album.alb", endOfFileError);
    EXPECT_EQ(createResourceForkFile(folder.path("Album.alb")), noError);
    EXPECT_TRUE(folder.has("Album.alb.#Res"));
    const FileSpec other = folder.spec("Album.alb");
    // Deleting a file may take along only its own companion. The other goes with album.alb, and
    // with both files gone the next round starts afresh.
    EXPECT_EQ(DeleteFileSpec(&other), noError);
    EXPECT_EQ(folder.read(companion), bytes);
    const FileSpec own = folder.spec("album.alb");
    EXPECT_EQ(DeleteFileSpec(&own), noError);
    EXPECT_FALSE(folder.has(companion));
  }
}

TEST_F(Forks, AFileThatWasReplacedIsAnother) {
  folder.write("a", "data");
  folder.write("a.#Res", emptyFork());
  const FileReference old = openResourceFork("a");
  folder.write("new", emptyFork() + "new");
  // Another file takes over the name while the old one is still open. The old reference goes on
  // reading what it was opened on, but may not replace the fork, as that would destroy the newer
  // file.
  std::filesystem::rename(folder.host("new"), folder.host("a.#Res"));
  const FileReference current = openResourceFork("a");
  EXPECT_EQ(readAll(current), emptyFork() + "new");
  EXPECT_EQ(readAll(old), emptyFork());
  EXPECT_EQ(replaceFork(old, bytesOf("old")), resourceMapReadOnlyError);
  EXPECT_EQ(replaceFork(current, bytesOf("newer")), noError);
  EXPECT_EQ(folder.read("a.#Res"), "newer");
  CloseFileRef(old);
  CloseFileRef(current);
}

TEST_F(Forks, WhatAPersonKeepsBesideAFileStays) {
  // Names that a replacement might pick for a file of its own are already taken. It must neither
  // write over them nor leave one more file behind.
  for (const char* name : {"a", "a~1", "a~2", "a.#Res~1"}) folder.write(name, emptyFork());
  const FileReference file = openResourceFork("a");
  EXPECT_EQ(replaceFork(file, bytesOf("new")), noError);
  CloseFileRef(file);
  for (const char* name : {"a~1", "a~2", "a.#Res~1"}) EXPECT_EQ(folder.read(name), emptyFork());
  EXPECT_EQ(folder.count(), 4u);
}

TEST_F(Forks, AreReplacedOnTheDiskToWhichALinkLeads) {
  // Usually a different file system from the one with the test's folder, and a file can't be
  // renamed from one to another. The new contents have to be prepared beside the real file, not
  // beside the link. Mkdtemp fills in the last six letters in place.
  std::string disk = "/dev/shm/lumenfold-XXXXXX";
  ASSERT_TRUE(mkdtemp(disk.data()));
  const std::filesystem::path real = disk + "/real";
  std::ofstream(real) << emptyFork();
  constexpr gid_t someGroup = 12345;
  const bool isAdministrator = geteuid() == 0;
  if (isAdministrator) {
    // The -1 leaves the owner as it is; only the group changes, and the replaced file must still
    // have it.
    ASSERT_EQ(chown(real.c_str(), -1, someGroup), 0);
  }
  std::filesystem::create_symlink(real, folder.host("a"));
  const FileReference file = openResourceFork("a");
  EXPECT_EQ(replaceFork(file, bytesOf("new")), noError);
  CloseFileRef(file);
  EXPECT_TRUE(std::filesystem::is_symlink(folder.host("a")));
  EXPECT_EQ(folder.read("a"), "new");
  struct stat status;
  stat(real.c_str(), &status);
  EXPECT_TRUE(!isAdministrator || status.st_gid == someGroup);
  std::filesystem::remove_all(disk);
}

TEST_F(Forks, GoWithTheirFile) {
  const auto rename = [&](const char* from, const char* to) {
    return RenameFileWithCompanion(CountedString(folder.path(from)), 0,
                                   CountedString(folder.path(to)));
  };
  folder.write("a", "data");
  folder.write("%a", container(0x00051607, ""));
  EXPECT_EQ(rename("a", "b"), noError);
  EXPECT_TRUE(folder.has("b") && folder.has("%b") && folder.count() == 2);
  folder.write("c", "");
  EXPECT_EQ(rename("b", "c"), fileExistsError);
  EXPECT_EQ(rename("nothing", "d"), fileNotFoundError);
  folder.write("e.#Res", emptyFork());
  EXPECT_EQ(rename("c", "e"), fileExistsError);  // it would inherit the fork

  // Only the case changes.
  EXPECT_EQ(rename("b", "B"), noError);
  EXPECT_TRUE(folder.has("B") && folder.has("%B") && !folder.has("b") && !folder.has("%b"));
  // The same spelling is refused because the file exists. In the next line the file on the disk is
  // still "B", found in spite of its case, so "b" to "b" is a real change.
  EXPECT_EQ(rename("B", "B"), fileExistsError);
  EXPECT_EQ(rename("b", "b"), noError);

  // The data file is in use: its companion comes back.
  const FileSpec spec = folder.spec("b");
  FileReference file;
  OpenFileSpecDataFork(&spec, FilePermission::read, &file);
  EXPECT_EQ(rename("b", "d"), fileBusyError);
  EXPECT_TRUE(folder.has("%b") && !folder.has("%d"));
  EXPECT_EQ(DeleteFileSpec(&spec), fileInUseError);
  EXPECT_TRUE(folder.has("b") && folder.has("%b"));
  CloseFileRef(file);

  // If the delete fails at its very first file call, the companion must still be there.
  platform::failFileCall(1, EIO);
  EXPECT_NE(DeleteFileSpec(&spec), noError);
  platform::stopFailingFileCalls();
  EXPECT_TRUE(folder.has("%b"));
  // A companion that can't be written to stops the delete before the data file is touched, so the
  // two are never parted.
  std::filesystem::permissions(folder.host("%b"), std::filesystem::perms::owner_read);
  EXPECT_EQ(DeleteFileSpec(&spec), fileLockedError);
  EXPECT_TRUE(folder.has("b"));
  std::filesystem::permissions(folder.host("%b"), std::filesystem::perms::owner_all);
  EXPECT_EQ(DeleteFileSpec(&spec), noError);
  EXPECT_FALSE(folder.has("b") || folder.has("%b"));
  EXPECT_EQ(DeleteFileSpec(&spec), fileNotFoundError);

  // As long as the disk doesn't tell where the fork is, the file stays with it.
  folder.write("u", "data");
  folder.write("u.#Res", emptyFork());
  int n = 1;
  // Each file call of the rename fails in turn. Both files must then have their old names, or both
  // the new ones after a success.
  for (bool failed = true; failed; ++n) {
    platform::failFileCall(n, EMFILE);
    const ErrorCode error = rename("u", "v");
    failed = platform::stopFailingFileCalls();
    EXPECT_EQ(error != noError, failed) << n;
    EXPECT_TRUE(failed ? folder.has("u") && folder.has("u.#Res")
                       : folder.has("v") && folder.has("v.#Res"))
        << n;
  }
  EXPECT_GT(n, 4);
  const FileSpec moved = folder.spec("v");
  // The same holds for deleting: without an answer about the companion, nothing is removed.
  platform::failFileCall(1, EMFILE);
  EXPECT_EQ(DeleteFileSpec(&moved), tooManyFilesError);
  platform::stopFailingFileCalls();
  EXPECT_TRUE(folder.has("v") && folder.has("v.#Res"));

  // A new file takes nothing over from a deleted one.
  folder.write("t", "data" + emptyFork() + trailer(4, 286));
  const FileSpec again = folder.spec("t");
  EXPECT_EQ(DeleteFileSpec(&again), noError);
  EXPECT_EQ(CreateFileFromSpec(&again, 0, 0, 0), noError);
  EXPECT_EQ(CreateFileFromSpec(&again, 0, 0, 0), fileExistsError);
  OpenFileSpecDataFork(&again, FilePermission::readWrite, &file);
  EXPECT_EQ(writeAt(file, 0, "new"), noError);
  CloseFileRef(file);
}
