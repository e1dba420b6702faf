/*
 * Exercises the preferences container, the file behind it and the services near it: access keys,
 * special folders and file types. Every test has a temporary preferences folder and a freshly
 * started library. Calling restart drops what the library holds in memory, so whatever is still
 * found afterwards came from the file. Several tests write the file directly, as another program
 * would, and then ask the library again.
 */
#include <gtest/gtest.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/preferences.h>
#include <lumenfold/startup.h>
#include <lumenfold/system_services.h>

#include "frame/owned_handle.h"
#include "platform/system/folders.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "toolbox/file_dialogs/file_types.h"

namespace lumenfold {
namespace {

const std::string fileName = "Lumenfold Preferences";
constexpr FourCharacterCode item = "item"_4cc;

class Preferences : public testing::Test {
 protected:
  Preferences() {
    // Set before the restart, so that the library finds the temporary folder from its first read
    // on.
    platform::setPreferencesFolder(folder.host("").string());
    restart();
  }

  // A void function of its own because ASSERT_EQ returns from the function it stands in, which a
  // constructor doesn't allow.
  static void restart() {
    LibraryTerminate();
    ASSERT_EQ(LibraryInitialize(0), 0);
    RegisterMovieClient();
  }

  // An item that isn't there gives no error but an empty container, 32 bytes long: 12 in front and
  // the 20 of the root's header.
  static std::string itemBytes() {
    OwnedHandle copy;
    EXPECT_EQ(PreferencesGetItem(item, copy.place()), 0);
    return contentsOf(copy);
  }

  /// Each followed by a blank.
  static std::string keysOf(std::string_view type) {
    OwnedHandle keys, key(AllocateHandle(0));
    EXPECT_EQ(AccessKeysGet(CountedString(type), 0, keys.place()), 0);
    std::string all;
    // The same key handle is filled anew for every atom. The walk starts at 0 and ends when 0
    // comes back.
    for (AtomReference atom = 0; AtomGetNextChild(keys, rootAtom, atom, &atom) == 0 && atom;)
      if (AtomCopyDataToHandle(keys, atom, key) == 0) all += contentsOf(key) + ' ';
    return all;
  }

  const TemporaryFolder folder;
};

TEST_F(Preferences, AnItemOutlastsTheLibraryWithItsDataOrItsChildren) {
  for (const bool hasChildren : {false, true}) {
    OwnedHandle given;
    AtomReference atom;
    AtomContainerNew(given.place());
    // The container has to hold an atom of the type being set; this one is still empty.
    EXPECT_EQ(PreferencesSetItem(item, given), parameterError);
    AtomInsertChild(given, rootAtom, item, 1, 0, 4, "data", &atom);
    if (hasChildren) AtomInsertChild(given, atom, "leaf"_4cc, 7, 0, 1, "x", nullptr);
    const std::string bytes = contentsOf(given);
    ASSERT_EQ(PreferencesSetItem(item, given), 0);
    // Freed before the checks, so neither the file nor the library can be leaning on the caller's
    // copy.
    given = {};
    // The item is the sole one, so the file equals the container that was handed in. The second
    // round replaces the item of the first.
    EXPECT_EQ(folder.read(fileName), bytes);
    restart();
    EXPECT_EQ(itemBytes(), bytes);
  }
}

TEST_F(Preferences, ArePurgeableOnlyWhileNobodyHasThem) {
  AtomContainer first, second;
  ASSERT_EQ(ReadPreferences(&first), 0);
  ASSERT_EQ(ReadPreferences(&second), 0);
  // Each ReadPreferences is paired with a WritePreferences, which gives the container back; false
  // says that nothing was changed. The handle becomes purgeable with the last of them.
  EXPECT_EQ(WritePreferences(second, false), 0);
  EXPECT_FALSE(GetHandleFlags(first) & handlePurgeable);
  EXPECT_EQ(WritePreferences(first, false), 0);
  EXPECT_TRUE(GetHandleFlags(first) & handlePurgeable);
  PurgeHandles(purgeEverything);
  // After the purge the preferences are read again, and the missing item comes back as an empty
  // container.
  EXPECT_EQ(itemBytes().size(), 32u);
}

TEST_F(Preferences, WhatOtherProgramsSetMeanwhileStays) {
  const auto has = [](FourCharacterCode type) {
    OwnedHandle copy;
    EXPECT_EQ(PreferencesGetItem(type, copy.place()), 0);
    return contentsOf(copy).size() > 32;
  };
  const auto set = [](AtomContainer in, FourCharacterCode type) {
    EXPECT_EQ(AtomInsertChild(in, rootAtom, type, 1, 0, 4, "data", nullptr), 0);
  };
  // Replaces the file behind the library's back, with just the given types in it.
  const auto writeOtherwise = [&](std::initializer_list<FourCharacterCode> types) {
    OwnedHandle container;
    AtomContainerNew(container.place());
    for (const FourCharacterCode type : types) set(container, type);
    folder.write(fileName, contentsOf(container));
  };
  EXPECT_FALSE(has("one "_4cc));
  writeOtherwise({"one "_4cc, "gone"_4cc});
  EXPECT_TRUE(has("one "_4cc));

  AtomContainer borrowed;
  ASSERT_EQ(ReadPreferences(&borrowed), 0);
  // Changes the file while the container is on loan: "two " is new and "gone" has been dropped.
  writeOtherwise({"one "_4cc, "two "_4cc});
  set(borrowed, "own "_4cc);
  // Writing merges instead of overwriting: "own " is added to what the file holds now, and "gone"
  // doesn't return from the borrowed container.
  EXPECT_EQ(WritePreferences(borrowed, true), 0);
  EXPECT_TRUE(has("one "_4cc) && has("two "_4cc) && has("own "_4cc) && !has("gone"_4cc));
}

TEST_F(Preferences, AreReadWholeWhileAnotherProgramWritesThemInPlace) {
  // Derives from the timer task so that the callback, which gets the base pointer, can cast back
  // to the file and bytes.
  struct OtherProgram : TimerTask {
    static void finish(TimerTask* task) {
      const auto* other = static_cast<OtherProgram*>(task);
      platform::WriteFile(other->file, 0, other->bytes.data(), other->bytes.size());
      platform::unlockFile(other->file);
    }
    platform::FileHandle file;
    std::string bytes;
  };
  OwnedHandle given;
  AtomContainerNew(given.place());
  AtomInsertChild(given, rootAtom, item, 1, 0, 4, "data", nullptr);
  ASSERT_EQ(PreferencesSetItem(item, given), 0);

  const platform::StoppedClock clock;
  // The members are initialized in order and the whole file is read here, before the lock and the
  // cut below.
  OtherProgram other = {
      {.procedure = OtherProgram::finish},
      platform::CreateFileA(folder.path(fileName), platform::FileAccess::readWrite,
                            platform::FileCreation::existing),
      folder.read(fileName)};
  platform::lockFile(other.file, platform::FileAccess::readWrite);
  // Leaves 20 bytes of the file under a lock until the timer writes the rest and unlocks it. A
  // read that didn't wait for the lock would find the torn file.
  platform::SetEndOfFile(other.file, 20);
  InstallTimerTask(&other);
  PrimeTimerTask(&other, 10);
  EXPECT_EQ(itemBytes(), other.bytes);
  // The task is a local variable, so it must leave the timer queue before the function ends.
  RemoveTimerTask(&other);
  platform::CloseHandle(other.file);
}

TEST_F(Preferences, AFullDiskLeavesThemAsTheyWere) {
  OwnedHandle given;
  AtomContainerNew(given.place());
  AtomInsertChild(given, rootAtom, item, 1, 0, 4, "data", nullptr);
  ASSERT_EQ(PreferencesSetItem(item, given), 0);
  const std::string before = folder.read(fileName);
  AtomInsertChild(given, rootAtom, "more"_4cc, 1, 0, 4, "more", nullptr);
  // Lets the first file call fail, then the second and so on, until a save gets through without
  // reaching the failing call. After each failure the file must be unchanged, and after the one
  // success it must differ.
  for (int call = 1, failed = true; failed; ++call) {
    platform::failFileCall(call, ENOSPC, true);
    const ErrorCode error = PreferencesSetItem("more"_4cc, given);
    failed = platform::stopFailingFileCalls();
    EXPECT_EQ(error != noError, failed) << call;
    EXPECT_EQ(folder.read(fileName) == before, failed) << call;
  }
}

TEST_F(Preferences, ADamagedFileCountsAsEmpty) {
  using stored::longs;
  folder.write(fileName,
               longs({0, 0, 0, 40, "sean"_4cc, 1, 2, 0, 20, item, 1, 0, 0}));  // a child short
  restart();
  // The intact child isn't salvaged either; with it the answer would be 52 bytes long.
  EXPECT_EQ(itemBytes().size(), 32u);
}

TEST_F(Preferences, PermanentKeysStayAndAreTheOwnersAlone) {
  const auto change = [](const auto& operation, const char* type, std::uint32_t flags,
                         const char* key) {
    // The temporary frees its handle at the end of the statement, so the operation can't be given
    // ownership of the key.
    return operation(CountedString(type), flags, OwnedHandle(newHandle(key)));
  };
  EXPECT_EQ(change(AccessKeyAdd, "", 0, "key"), parameterError);
  // Types and keys are compared without regard to case, so "KEPT" adds nothing and the first
  // spelling stays.
  for (const char* key : {"kept", "KEPT", "gone"})
    EXPECT_EQ(change(AccessKeyAdd, "Door", permanentAccessKey, key), 0);
  EXPECT_EQ(change(AccessKeyAdd, "door", 0, "private"), 0);
  EXPECT_EQ(change(AccessKeyAdd, "gate", 0, "other"), 0);
  EXPECT_EQ(change(AccessKeyRemove, "DOOR", permanentAccessKey, "Gone"), 0);
  EXPECT_EQ(keysOf("door"), "private kept ");
  restart();
  // A key added without the permanent flag is gone after a restart.
  EXPECT_EQ(keysOf("door"), "kept ");
  EXPECT_EQ(keysOf("gate"), "");
  using std::filesystem::perms;
  EXPECT_EQ(std::filesystem::status(folder.host(fileName)).permissions(),
            perms::owner_read | perms::owner_write);
}

TEST_F(Preferences, SpecialFoldersAreFound) {
  std::int16_t volume;
  std::int32_t directory;
  char path[260];
  EXPECT_EQ(LocateSpecialFolder(0, "temp"_4cc, false, &volume, &directory, path), 0);
  EXPECT_TRUE(std::string_view(path).ends_with('\\'));
  // Asking for the folder to be created doesn't help with an unknown type.
  EXPECT_EQ(LocateSpecialFolder(0, "none"_4cc, true, &volume, &directory, path), fileNotFoundError);
  // Names a folder that doesn't exist yet: without the create flag it isn't found, with it the
  // folder is made.
  platform::setPreferencesFolder(folder.host("new").string());
  EXPECT_EQ(LocateSpecialFolder(0, "pref"_4cc, false, &volume, &directory, path),
            fileNotFoundError);
  EXPECT_EQ(LocateSpecialFolder(0, "pref"_4cc, true, &volume, &directory, path), 0);
  EXPECT_TRUE(folder.has("new"));
}

TEST_F(Preferences, FilesHaveTheTypeOfTheirExtension) {
  folder.write("a.mov", "");
  const FileSpec spec = folder.spec("a.mov");
  FileInformation information;
  ASSERT_EQ(GetFileSpecTypeInfo(&spec, &information), 0);
  EXPECT_EQ(information.type, movieFileType);
  FourCharacterCode type;
  // Extensions are matched without regard to case and filled up with zero bytes to four
  // characters.
  EXPECT_EQ(GetFileTypeListResource("JpG\0"_4cc, &type, nullptr), 0);
  EXPECT_EQ(type, "JPEG"_4cc);
  EXPECT_EQ(GetFileTypeListResource("xyz\0"_4cc, &type, nullptr), userDataNotFoundError);
  EXPECT_EQ(ListFileTypesOfKind(movieFileType), (std::vector{"mov\0"_4cc, "lf\0\0"_4cc}));
}

}  // namespace
}  // namespace lumenfold
