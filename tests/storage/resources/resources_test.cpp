// Resource files through the public operations, checked by a plain reader and writer of their own.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <cerrno>
#include <map>

#include "platform/system/files.h"
#include "storage/resources/resource_files.h"
#include "support/handles.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

namespace {

struct PlainResource {
  std::string name, data;
  int attributes = 0;
  bool operator==(const PlainResource&) const = default;
};
using PlainFile = std::map<std::pair<std::string, int>, PlainResource>;

// Reads `size` bytes, high byte first, into 32 bits, so `size` may be at most 4. at() throws on an
// offset past the end, so a broken fork fails the test instead of yielding stray bytes.
unsigned number(const std::string& bytes, std::size_t at, int size) {
  unsigned value = 0;
  while (size-- > 0) value = value << 8 | static_cast<unsigned char>(bytes.at(at++));
  return value;
}

// Writes the values high byte first and cuts off what `size` can't hold. That is how negative ids
// fit: -9000 in 2 bytes becomes DC D8.
std::string numbers(int size, std::initializer_list<std::size_t> values) {
  std::string bytes;
  for (const std::size_t value : values)
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += char(value >> shift);
  return bytes;
}

// Follows the offsets from the header to the map, from there to the type list and the resource
// lists, and at last to the names and items.
PlainFile readPlainly(const std::string& fork) {
  PlainFile file;
  const unsigned data = number(fork, 0, 4), map = number(fork, 4, 4);
  const unsigned types = map + number(fork, map + 24, 2), names = map + number(fork, map + 26, 2);
  // The count is stored less one. An empty file holds 0xFFFF, which plus one and cut to 16 bits
  // gives 0 types.
  for (unsigned i = 0; i < ((number(fork, types, 2) + 1) & 0xFFFF); ++i) {
    const unsigned type = types + 2 + i * 8;
    for (unsigned j = 0; j <= number(fork, type + 4, 2); ++j) {
      // List offsets count from the start of the type list. An entry takes 12 bytes: id 2, name
      // offset 2, attributes 1, item offset 3, and 4 that are skipped here.
      const unsigned each = types + number(fork, type + 6, 2) + j * 12;
      const unsigned item = data + number(fork, each + 5, 3), name = number(fork, each + 2, 2);
      PlainResource resource{"", fork.substr(item + 4, number(fork, item, 4))};
      if (name != 0xFFFF)
        resource.name = fork.substr(names + name + 1, number(fork, names + name, 1));
      resource.attributes = static_cast<int>(number(fork, each + 4, 1));
      // The cast gives negative ids their sign back: 0xDCD8 becomes -9000 and so matches the key
      // in the expected map.
      file[{fork.substr(type, 4), std::int16_t(number(fork, each, 2))}] = resource;
    }
  }
  return file;
}

// Collects items, names and lists first, since the offsets in the map depend on their sizes.
std::string writePlainly(const PlainFile& file) {
  std::string items, names, lists, types;
  std::map<std::string, std::string> listOfType;
  for (const auto& [key, resource] : file) {
    // The sizes of names and items are taken before this resource is appended, so they are its own
    // offsets. The closing "none" fills the 4 bytes that bring the entry to 12.
    listOfType[key.first] +=
        numbers(2, {std::size_t(key.second), resource.name.empty() ? 0xFFFF : names.size()}) +
        char(resource.attributes) + numbers(3, {items.size()}) + "none";
    items += numbers(4, {resource.data.size()}) + resource.data;
    if (!resource.name.empty()) names += char(resource.name.size()) + resource.name;
  }
  for (const auto& [type, list] : listOfType) {
    // The lists start after the 2-byte count and 8 bytes per type, at 58 with 7 types;
    // lists.size() adds the lists that come before this one.
    types += type + numbers(2, {list.size() / 12 - 1, 2 + 8 * listOfType.size() + lists.size()});
    lists += list;
  }
  // This string begins at byte 24 of the map. Two offsets take 4 bytes, so the type list is at 28
  // and, after its count, the first type at 30. With no types the count wraps to 0xFFFF.
  const std::string map =
      numbers(2, {28, 30 + types.size() + lists.size(), listOfType.size() - 1}) + types + lists +
      names;
  // Items start at 256, after the 16-byte header and 240 zeros. The map repeats the header and
  // adds 8 zeros, hence the 24 in its length.
  const std::string header = numbers(4, {256, 256 + items.size(), items.size(), 24 + map.size()});
  return header + std::string(240, '\0') + items + header + std::string(8, '\0') + map;
}

/// A folder with one resource file, which is open and current.
class Resources : public testing::Test {
 protected:
  Resources() {
    CreateResourceFileByName(CountedString(folder.path("file")));
    EXPECT_EQ(LastResourceError(), noError);
    file = open("file");
  }
  // Runs before the members are destroyed, so the file is closed while its folder still exists.
  ~Resources() override { CloseResourceFile(file); }

  // Gives -1 when the file can't be opened; otherwise the new file becomes the current one.
  ResourceFileRef open(const std::string& name) {
    return OpenResourceFileByName(CountedString(folder.path(name)));
  }
  std::string fork(const std::string& name = "file") const { return folder.read(name + ".#Res"); }
  // Closing stores pending changes unless the file is marked read-only, so what is loaded
  // afterwards comes from the disk.
  void reopen() {
    CloseResourceFile(file);
    file = open("file");
  }
  // Once added, the handle belongs to the file. When the addition is refused it stays with the
  // caller, who has to check LastResourceError and destroy it.
  Handle add(std::string_view data, FourCharacterCode type, std::int16_t id,
             std::string_view name = "") {
    const Handle handle = newHandle(data);
    AddResourceToCurrentFile(handle, type, id, CountedString(name));
    return handle;
  }

  TemporaryFolder folder;
  ResourceFileRef file;
};

// Ids run from -9000 to 16987 and so fit 16 bits. Lengths go through 0 to 256, as 31 and 257 have
// no common factor, so empty data occurs too. One resource in three has a name.
PlainFile manyResources() {
  PlainFile file;
  for (int i = 0; i < 2000; ++i) {
    const std::string type = "TYP" + std::to_string(i % 7);
    file[{type, i * 13 - 9000}] = {i % 3 ? "" : "Name " + std::to_string(i),
                                   std::string(static_cast<std::size_t>(i * 31 % 257), char(i)), 0};
  }
  return file;
}

}  // namespace

TEST_F(Resources, APlainReaderFindsWhatWasWritten) {
  const PlainFile expected = manyResources();
  for (const auto& [key, resource] : expected)
    add(resource.data, number(key.first, 0, 4), static_cast<std::int16_t>(key.second),
        resource.name);
  ASSERT_EQ(LastResourceError(), noError);
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()), expected);

  // One goes, one grows: no gap stays behind.
  PlainFile changed = expected;
  // Entry 7 of manyResources, with the id 7 * 13 - 9000 = -8909. After the removal the handle is
  // no longer the file's, so the test destroys it at the end.
  const Handle removed = LoadResourceById("TYP0"_4cc, -9000 + 7 * 13);
  RemoveResourceFromFile(removed);
  changed.erase({"TYP0", -9000 + 7 * 13});
  const Handle grown = LoadResourceById("TYP1"_4cc, -9000 + 13);
  // The item had 31 bytes, so it can't stay where it was without running into the next.
  ResizeHandle(grown, 5000);
  std::memset(*grown, 'x', 5000);
  MarkResourceChanged(grown);
  changed[{"TYP1", -9000 + 13}].data = std::string(5000, 'x');
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()), changed);
  // The plain writer leaves no space between items, so equal sizes mean that the library has
  // closed its gaps too.
  EXPECT_EQ(fork().size(), writePlainly(changed).size());
  DestroyHandle(removed);
}

TEST_F(Resources, WhatAPlainWriterWroteIsFound) {
  const PlainFile expected = manyResources();
  folder.write("other.#Res", writePlainly(expected));
  const ResourceFileRef other = open("other");
  ASSERT_EQ(LastResourceError(), noError);
  EXPECT_EQ(CountResourceTypesInCurrentFile(), 7);
  for (const auto& [key, resource] : expected) {
    const Handle handle = LoadResourceById(number(key.first, 0, 4), std::int16_t(key.second));
    ASSERT_EQ(contentsOf(handle), resource.data);
    CountedString name;
    GetResourceIdTypeAndName(handle, nullptr, nullptr, name);
    ASSERT_EQ(name.view(), resource.name);
  }
  CloseResourceFile(other);
}

// Both files hold a TEST 1; the one opened later lies on top and hides the one below.
TEST_F(Resources, LookingUpGoesDownTheChainFromTheCurrentFile) {
  add("below", "TEST"_4cc, 1, "First");
  CreateResourceFileByName(CountedString(folder.path("top")));
  const ResourceFileRef top = open("top");
  add("above", "TEST"_4cc, 1);
  add("alone", "TEST"_4cc, 2, "Second");

  EXPECT_EQ(contentsOf(LoadResourceById("TEST"_4cc, 1)), "above");
  // Names match whatever their case. TEST 1 in the upper file has no name, so the search goes on
  // to the file below.
  EXPECT_EQ(contentsOf(LoadResourceByName("TEST"_4cc, CountedString("FIRST"))), "below");
  EXPECT_EQ(LoadResourceByNameInCurrentFile("TEST"_4cc, CountedString("First")), nullptr);
  EXPECT_EQ(LastResourceError(), resourceNotFoundError);
  // Equal ids in two files count separately. Indices start at 1 and run from the top file down, so
  // 3 is "below", while 0 and 4 are out of range.
  EXPECT_EQ(CountResourcesOfType("TEST"_4cc), 3);
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("TEST"_4cc), 2);
  EXPECT_EQ(contentsOf(LoadIndexedResource("TEST"_4cc, 3)), "below");
  EXPECT_EQ(LoadIndexedResource("TEST"_4cc, 0), nullptr);
  EXPECT_EQ(LoadIndexedResource("TEST"_4cc, 4), nullptr);
  EXPECT_EQ(LastResourceError(), resourceNotFoundError);

  SelectResourceFile(file);  // what lies above is counted, but not looked up
  EXPECT_EQ(contentsOf(LoadResourceById("TEST"_4cc, 1)), "below");
  // TEST 2 lies above the current file. This failed search by id leaves noError, so a caller has
  // to look at the handle itself.
  EXPECT_EQ(LoadResourceById("TEST"_4cc, 2), nullptr);
  EXPECT_EQ(LastResourceError(), noError);
  EXPECT_EQ(CountResourcesOfType("TEST"_4cc), 3);
  EXPECT_EQ(ResourceHomeFileRef(LoadIndexedResource("TEST"_4cc, 1)), top);
  SelectResourceFile(12345);
  EXPECT_EQ(LastResourceError(), noResourceFileError);

  SelectResourceFile(top);
  // Closing the current file makes the next one down current.
  CloseResourceFile(top);
  EXPECT_EQ(CurrentResourceFileRef(), file);
}

TEST_F(Resources, HandlesComeEmptyAndFillLater) {
  add("data", "TEST"_4cc, 1);
  // Without this the data would still be in memory and the handle wouldn't come empty.
  reopen();
  SetResourceLoadFlag(0);
  const Handle handle = LoadResourceById("TEST"_4cc, 1);
  // The flag holds for later loads too, so it is set back before the checks, where a failing
  // ASSERT would leave the test early.
  SetResourceLoadFlag(1);
  ASSERT_NE(handle, nullptr);
  EXPECT_EQ(*handle, nullptr);
  EXPECT_EQ(ResourceDataSize(handle), 4);
  ReloadResourceData(handle);
  EXPECT_EQ(contentsOf(handle), "data");
  EXPECT_TRUE(GetHandleFlags(handle) & handleIsResource);

  // The file lets a detached handle go: a new load makes another one, and the test has to destroy
  // this one.
  DetachResourceHandle(handle);
  EXPECT_FALSE(GetHandleFlags(handle) & handleIsResource);
  EXPECT_EQ(ResourceHomeFileRef(handle), -1);
  EXPECT_NE(LoadResourceById("TEST"_4cc, 1), handle);
  DestroyHandle(handle);
}

TEST_F(Resources, RefusesWhatCantBeAdded) {
  const Handle handle = add("data", "TEST"_4cc, 1);
  // Three refusals follow: a handle that is a resource already, a null handle, and an id that is
  // taken.
  AddResourceToCurrentFile(handle, "TEST"_4cc, 2, CountedString());
  EXPECT_EQ(LastResourceError(), resourceNotAddedError);
  AddResourceToCurrentFile(nullptr, "TEST"_4cc, 2, CountedString());
  EXPECT_EQ(LastResourceError(), resourceNotAddedError);
  const Handle other = add("other", "TEST"_4cc, 1);
  EXPECT_EQ(LastResourceError(), resourceNotAddedError);
  SetResourceAttributes(handle, resourceProtected);
  MarkResourceChanged(handle);
  EXPECT_EQ(LastResourceError(), resourceProtectedError);
  SetResourceFileAttributes(file, resourceFileReadOnly);
  AddResourceToCurrentFile(other, "TEST"_4cc, 2, CountedString());
  EXPECT_EQ(LastResourceError(), resourceFileReadOnlyError);
  UpdateResourceFile(file);
  EXPECT_EQ(LastResourceError(), resourceMapReadOnlyError);
  // Replaces the attributes and thereby takes the read-only mark away, so the fixture can close
  // the file as usual.
  SetResourceFileAttributes(file, resourceFileChanged);
  DestroyHandle(other);
}

TEST_F(Resources, ChangesAreDroppedByClosingTheFileAsReadOnly) {
  add("kept", "TEST"_4cc, 1);
  reopen();
  add("new", "TEST"_4cc, 2);
  RemoveResourceFromFile(LoadResourceById("TEST"_4cc, 1));
  // Set before closing, this makes the close drop both the addition and the removal.
  SetResourceFileAttributes(file, resourceFileReadOnly);
  reopen();
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("TEST"_4cc), 1);
  EXPECT_EQ(contentsOf(LoadResourceById("TEST"_4cc, 1)), "kept");
}

TEST_F(Resources, TheMapTakesNoMoreThanItsOffsetsReach) {
  int count = 0;
  // `count` includes the refused attempt, hence the less one below. The 7000 ends the loop should
  // nothing be refused.
  for (ErrorCode error = noError; error == noError && count < 7000; ++count) {
    const Handle handle = add("", "TEST"_4cc, static_cast<std::int16_t>(count));
    error = LastResourceError();
    if (error) DestroyHandle(handle);
  }
  EXPECT_EQ(LastResourceError(), resourceNotAddedError);
  const int added = count - 1;
  // The offset of the name list has 2 bytes. With one type it is 38 + 12 per resource: 5458
  // resources give 65534, and one more gives 65546, past 65535.
  EXPECT_GT(added, 5400);
  reopen();
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("TEST"_4cc), added);

  // With its length byte a name takes 256 bytes. The 256th starts at 255 * 256 = 65280; the next
  // would start at 65536, which 2 bytes can't hold, so 256 names fit.
  const std::string name(255, 'n');
  const Handle handle = LoadResourceById("TEST"_4cc, 0);
  int named = 0;
  for (; named < 300; ++named) {
    SetResourceIdAndName(LoadResourceById("TEST"_4cc, std::int16_t(named)), std::int16_t(named),
                         CountedString(name));
    if (LastResourceError()) break;
  }
  EXPECT_EQ(named, 256);
  EXPECT_EQ(LastResourceError(), resourceNotAddedError);
  SetResourceIdAndName(handle, 0, CountedString("short"));  // a name that goes makes room
  EXPECT_EQ(LastResourceError(), noError);
}

TEST_F(Resources, AFailedUpdateLosesNothing) {
  add("first", "TEST"_4cc, 1);
  add("second", "STR#"_4cc, 2, "Name");
  UpdateResourceFile(file);
  const std::string before = fork();

  const Handle changed = LoadResourceById("TEST"_4cc, 1);
  std::memcpy(*changed, "FIRST", 5);
  MarkResourceChanged(changed);
  add(std::string(3000, 'n'), "TEST"_4cc, 3, "New");
  RemoveResourceFromFile(LoadResourceById("STR#"_4cc, 2));
  const PlainFile after = {{{"TEST", 1}, {"", "FIRST"}},
                           {{"TEST", 3}, {"New", std::string(3000, 'n')}}};

  int n = 1;
  // Fails the first file call, then the second and so on, until an update gets through. Each
  // failure must leave things as they were, since the next round starts from them.
  for (bool failed = true; failed; ++n) {
    ASSERT_LT(n, 100);
    const std::uint8_t marks = GetResourceFileAttributes(file);
    platform::failFileCall(n, n % 2 ? ENOSPC : EIO, true);
    UpdateResourceFile(file);
    const ErrorCode error = LastResourceError();
    // Tells whether the failure was reached, and ends the failing before the checks below read the
    // fork.
    failed = platform::stopFailingFileCalls();
    if (!failed || !error) break;
    ASSERT_EQ(readPlainly(fork()), readPlainly(before)) << "call " << n;
    ASSERT_EQ(GetResourceFileAttributes(file), marks);
    ASSERT_TRUE(GetResourceAttributes(changed) & resourceChanged);
    ASSERT_EQ(contentsOf(changed), "FIRST");
  }
  // The break skips the last ++n, so at least three updates have failed with an error.
  EXPECT_GT(n, 3);
  EXPECT_EQ(readPlainly(fork()), after);
  EXPECT_FALSE(GetResourceAttributes(changed) & resourceChanged);
  EXPECT_EQ(folder.count(), 2u);  // nothing stays beside the file and its fork
}

TEST_F(Resources, ChangedDataIsNotPurged) {
  const Handle handle = newHandle("precious");
  MarkHandlePurgeable(handle);
  AddResourceToCurrentFile(handle, "TEST"_4cc, 1, CountedString());
  // Until the update the only copy is in memory, so being purgeable must not cost the data.
  PurgeHandles(purgeEverything);
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()).at({"TEST", 1}).data, "precious");
  PurgeHandles(purgeEverything);  // now it may go; what is stored stays
  EXPECT_EQ(*handle, nullptr);
  // The handle is empty, so it has nothing to write. The update has to keep the stored bytes
  // rather than store an empty item.
  MarkResourceChanged(handle);
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()).at({"TEST", 1}).data, "precious");
}

TEST_F(Resources, NewAttributesDontLoseANewResource) {
  // These attributes lack resourceChanged, yet the resource isn't stored so far; closing has to
  // write it nonetheless.
  SetResourceAttributes(add("precious", "TEST"_4cc, 1), resourcePurgeable);
  reopen();
  const Handle handle = LoadResourceById("TEST"_4cc, 1);
  EXPECT_EQ(contentsOf(handle), "precious");
  EXPECT_EQ(GetResourceAttributes(handle), resourcePurgeable);
}

TEST_F(Resources, OnlyOneOfTwoMapsMayWrite) {
  add("one", "TEST"_4cc, 1);
  add("two", "TEST"_4cc, 2);
  UpdateResourceFile(file);
  // Opening the file again gives a second map of the same fork, with its own handles and its own
  // changes.
  const ResourceFileRef second = open("file");
  ASSERT_NE(second, file);
  const Handle mine = LoadResourceByIdInCurrentFile("TEST"_4cc, 1);
  std::memcpy(*mine, "ONE", 3);
  MarkResourceChanged(mine);

  SelectResourceFile(file);
  const Handle grown = LoadResourceByIdInCurrentFile("TEST"_4cc, 1);
  ResizeHandle(grown, 100);
  std::memset(*grown, 'g', 100);
  MarkResourceChanged(grown);
  // From here on the offsets in the second map are out of date, and writing by them would damage
  // what this update stored.
  UpdateResourceFile(file);
  const std::string written = fork();

  UpdateResourceFile(second);
  EXPECT_EQ(LastResourceError(), resourceMapReadOnlyError);
  SelectResourceFile(second);
  EXPECT_EQ(contentsOf(LoadResourceByIdInCurrentFile("TEST"_4cc, 2)), "two");  // it has moved
  // Closing tries to store the pending "ONE" and is refused as well.
  CloseResourceFile(second);
  EXPECT_EQ(LastResourceError(), resourceMapReadOnlyError);
  EXPECT_EQ(fork(), written);
}

TEST_F(Resources, PartsOfStoredDataAreReadAndWritten) {
  const Handle handle = add("", "TEST"_4cc, 1);
  // Bytes written past the growing item would show up in this one.
  add("neighbour", "TEST"_4cc, 2);
  UpdateResourceFile(file);
  WriteResourcePart(handle, 4, "5678", 4);  // beyond the end: the item grows first
  EXPECT_EQ(LastResourceError(), noError);
  WriteResourcePart(handle, 0, "1234", 4);
  char part[5] = {};
  ReadResourcePart(handle, 2, part, 4);
  EXPECT_STREQ(part, "3456");
  // Only "78" is left from offset 6, so the last three letters must stay untouched.
  char end[6] = "abcde";
  ReadResourcePart(handle, 6, end, 5);  // stops where the resource ends
  EXPECT_EQ(LastResourceError(), noError);
  EXPECT_STREQ(end, "78cde");
  SetResourceDataSize(handle, 6);
  // A refused size changes nothing: the 6 bytes of the call before are what is found stored below.
  SetResourceDataSize(handle, 0xFFFFFF);
  EXPECT_EQ(LastResourceError(), resourceTooLargeError);
  UpdateResourceFile(file);
  const PlainFile stored = readPlainly(fork());
  EXPECT_EQ(stored.at({"TEST", 1}).data, "123456");
  EXPECT_EQ(stored.at({"TEST", 2}).data, "neighbour");

  // A change in memory is written before the size changes.
  const Handle changed = LoadResourceById("TEST"_4cc, 2);
  std::memcpy(*changed, "N", 1);
  MarkResourceChanged(changed);
  SetResourceDataSize(changed, 12);
  WriteChangedResource(changed);
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()).at({"TEST", 2}).data, std::string("Neighbour\0\0\0", 12));
}

TEST_F(Resources, TextIsStoredInItsOwnCharactersAndStaysInMemory) {
  // The literal is split because a hex escape takes in the hex digits after it, and the A would
  // become part of the first character.
  const std::string stored = numbers(2, {2}) +
                             "\x03"
                             "A&B"
                             "\x02"
                             "\x8E!";  // A&B, e with acute
  folder.write("text.#Res", writePlainly({{{"STR#", 5}, {"", stored, resourcePreload}}}));
  const ResourceFileRef text = open("text");
  CountedString out;
  GetIndexedStringResource(out, 5, 1);
  EXPECT_EQ(out.view(), "A&B");
  GetIndexedStringResource(out, 5, 2);
  // Loading turns the stored 8E into E9, the same letter in the characters used in memory.
  EXPECT_EQ(out.view(), "\xE9!");
  GetIndexedStringResource(out, 5, 3);
  EXPECT_EQ(out.view(), "");
  const Handle list = LoadResourceById("STR#"_4cc, 5);
  const std::string native = contentsOf(list);
  // Writing converts the data for the file. A second round shows that memory kept its own
  // characters and nothing is converted twice.
  for (int i = 0; i < 2; ++i) {
    MarkResourceChanged(list);
    UpdateResourceFile(text);
    EXPECT_EQ(contentsOf(list), native);
    EXPECT_EQ(readPlainly(fork("text")).at({"STR#", 5}).data, stored);
  }
  CloseResourceFile(text);
}

TEST_F(Resources, DamagedFilesAreRefused) {
  // With one type and one resource the places are fixed: from the start of the map, the type count
  // is at 28, the resource count at 34, the list offset at 36, the name offset at 40 and the item
  // offset at 43.
  const std::string sound = writePlainly({{{"TEST", 1}, {"Name", "data"}}});
  const std::size_t map = number(sound, 4, 4);
  const struct {
    const char* damage;
    std::size_t at;
    std::string bytes;
    // Damage to the frame of the map refuses the whole file; damage to one resource lets it open
    // and shows when that resource is used.
    bool opens;
  } cases[] = {
      {"offset and length wrap", 8, numbers(4, {0xFFFFFF00}), false},
      {"a map of 12 bytes", 12, numbers(4, {12}), false},
      {"more types than fit", map + 28, numbers(2, {3000}), false},
      {"more resources than fit", map + 34, numbers(2, {9}), false},
      {"a list outside the map", map + 36, numbers(2, {9000}), false},
      {"a name outside the map", map + 40, numbers(2, {9000}), true},
      {"an item outside the fork", map + 43, numbers(3, {0xFFFF00}), true},
      {"an item longer than the fork", 256, numbers(4, {0xFFFFFFF0}), true},
  };
  for (const auto& each : cases) {
    std::string damaged = sound;
    // The length stays the same, so the other offsets remain right.
    damaged.replace(each.at, each.bytes.size(), each.bytes);
    folder.write("damaged.#Res", damaged);
    folder.write("damaged", "");
    const ResourceFileRef opened = open("damaged");
    EXPECT_EQ(opened != -1, each.opens) << each.damage;
    if (!each.opens) {
      EXPECT_EQ(LastResourceError(), endOfFileError) << each.damage;
      continue;
    }
    const Handle handle = LoadResourceByIdInCurrentFile("TEST"_4cc, 1);
    if (each.at == map + 40) {
      // Starts as "?" so that a name left untouched would be noticed.
      CountedString name("?");
      GetResourceIdTypeAndName(handle, nullptr, nullptr, name);
      EXPECT_EQ(name.view(), "");
    } else {
      EXPECT_EQ(handle, nullptr) << each.damage;
      EXPECT_EQ(LastResourceError(), endOfFileError) << each.damage;
    }
    CloseResourceFile(opened);
  }
  EXPECT_EQ(open("nowhere"), -1);
  EXPECT_EQ(LastResourceError(), fileNotFoundError);
}

TEST_F(Resources, AreRemovedFromTheirOwnFile) {
  const Handle plain = add("plain", "TEST"_4cc, 1), guarded = add("guarded", "TEST"_4cc, 2);
  SetResourceAttributes(guarded, resourceProtected);
  CreateResourceFileByName(CountedString(folder.path("other")));
  const ResourceFileRef other = open("other");  // now the current one
  // The handle decides which file is meant, not the current file.
  RemoveResourceFromFile(plain);
  EXPECT_EQ(LastResourceError(), noError);
  EXPECT_EQ(ResourceHomeFileRef(plain), -1);
  DestroyHandle(plain);
  RemoveResourceFromFile(guarded);
  EXPECT_EQ(LastResourceError(), resourceProtectedError);
  CloseResourceFile(other);
  UpdateResourceFile(file);
  EXPECT_EQ(readPlainly(fork()).size(), 1u);
}

TEST_F(Resources, AConverterThatFailsSpoilsNothing) {
  static ErrorCode failure;
  // Reversing four bytes undoes itself, so one converter serves both directions. On failure it
  // stops halfway and leaves "4231", which shows whether the library keeps the good data.
  InstallResourceConverter("conv"_4cc, [](Handle data, ResourceDirection) {
    auto* bytes = static_cast<char*>(*data);
    std::swap(bytes[0], bytes[3]);
    if (failure == noError) std::swap(bytes[1], bytes[2]);
    return failure;
  });
  failure = noError;
  const Handle value = add("1234", "conv"_4cc, 1);
  UpdateResourceFile(file);
  const std::string before = fork();
  failure = memoryFullError;
  MarkResourceChanged(value);
  for (const auto& write : {std::function([&] { UpdateResourceFile(file); }),
                            std::function([&] { WriteChangedResource(value); })}) {
    write();
    EXPECT_EQ(LastResourceError(), memoryFullError);
    EXPECT_EQ(fork(), before);
    EXPECT_EQ(contentsOf(value), "1234");
  }
  reopen();
  // The converter runs on loading too, so its error comes back here; the stored data is whole and
  // loads once the failure is cleared.
  EXPECT_EQ(LoadResourceById("conv"_4cc, 1), nullptr);
  EXPECT_EQ(LastResourceError(), memoryFullError);
  failure = noError;
  EXPECT_EQ(contentsOf(LoadResourceById("conv"_4cc, 1)), "1234");
}

TEST_F(Resources, AChangeByAnotherProgramIsNotWipedOut) {
  const Handle own = add("own", "TEST"_4cc, 1);
  UpdateResourceFile(file);
  folder.write("new", writePlainly({{{"TEST", 1}, {"", "their"}}}));
  // Puts another file in the place of the fork while the open map still describes the old one.
  std::filesystem::rename(folder.host("new"), folder.host("file.#Res"));
  MarkResourceChanged(own);
  for (const auto& write : {std::function([&] { UpdateResourceFile(file); }),
                            std::function([&] { WriteChangedResource(own); }),
                            std::function([&] { WriteResourcePart(own, 0, "part", 4); })}) {
    write();
    EXPECT_EQ(LastResourceError(), resourceMapReadOnlyError);
  }
  // Closing must not write either, or "own" would replace "their".
  reopen();
  EXPECT_EQ(contentsOf(LoadResourceById("TEST"_4cc, 1)), "their");
}

TEST_F(Resources, AForkIsMadeForAFileThatHasNone) {
  folder.write("plain", "contents");
  CreateResourceFileFromSpec(nullptr, 0, 0, 0);
  EXPECT_EQ(LastResourceError(), parameterError);
  const FileSpec spec = folder.spec("plain");
  CreateResourceFileFromSpec(&spec, 0, 0, 0);
  EXPECT_EQ(LastResourceError(), noError);
  // An empty fork is 256 bytes before the items and a map of 30: 24, two offsets and the type
  // count.
  EXPECT_EQ(fork("plain").size(), 286u);
  EXPECT_EQ(folder.read("plain"), "contents");
  CreateResourceFileFromSpec(&spec, 0, 0, 0);
  EXPECT_EQ(LastResourceError(), fileExistsError);
  CreateResourceFileByName(CountedString());  // no name, no file
  EXPECT_EQ(LastResourceError(), fileNotFoundError);
}

TEST(LibraryResources, AreThereFromTheStart) {
  SelectResourceFile(0);
  const Handle types = LoadResourceById("fttl"_4cc, -19071);
  ASSERT_NE(types, nullptr);
  const auto* words = static_cast<const FourCharacterCode*>(*types);
  EXPECT_EQ(words[1], "AIFC"_4cc);
  EXPECT_EQ(ResourceHomeFileRef(types), 0);
  EXPECT_EQ(GetResourceFileAttributes(0), resourceFileReadOnly);
  EXPECT_EQ(CountResourcesOfType("fttl"_4cc), 2);  // the file is open twice
  SelectResourceFile(moduleResourceFile());
  // The second opening has its own map and so gives another handle for the same resource.
  EXPECT_NE(LoadResourceByIdInCurrentFile("fttl"_4cc, -19071), types);
}
