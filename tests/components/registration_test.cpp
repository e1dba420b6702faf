// Components that a resource file describes. The file is written here; its components have no code,
// so those that must open are aliases of one that the test registers itself.

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <string>
#include <vector>

#include "storage/byte_order.h"
#include "support/handles.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

namespace {

/// A record in host order, as the resource manager hands it out.
struct Record {
  std::vector<std::uint8_t> bytes;

  // Appends the values in order and without padding. The type of each argument sets the width of
  // its field: 0x99u takes four bytes, std::int16_t{128} two and 'E' one. A wrong type would shift
  // all that follows.
  template <typename... T>
  Record& add(T... values) {
    (append(&values, sizeof values), ...);
    return *this;
  }
  // Keeps the first bytes, to make a record that ends too early.
  Record& cut(std::size_t size) {
    bytes.resize(size);
    return *this;
  }
  void append(const void* from, std::size_t size) {
    const auto* begin = static_cast<const std::uint8_t*>(from);
    bytes.insert(bytes.end(), begin, begin + size);
  }
};

constexpr std::uint32_t none = 0;
constexpr std::int16_t noId = 0;
constexpr std::int16_t thisPlatform = 4;
constexpr std::uint32_t autoVersion = 1, comparesFlags = 4, hasPlatforms = 8;

/// What 'thng' and 'thga' begin with: a name that is there, an info that isn't, no icon.
Record common(FourCharacterCode subtype) {
  // 44 bytes: six fields of 4, an id of 2, two pairs of type and id with 6 each, and 6 for the
  // icon. SetUp adds 'STR ' 128 but no 129.
  return Record().add("test"_4cc, subtype, "mine"_4cc, 0x99u, none, none, noId, "STR "_4cc,
                      std::int16_t{128}, "STR "_4cc, std::int16_t{129}, none, noId);
}

// One platform entry; as it stands, it is for this platform and names the resource that holds
// "Entry".
struct Platform {
  std::int16_t number = thisPlatform;
  std::uint32_t flags = 0x11;
  std::int16_t entryNameId = 128;
};

// The default puts an entry for platform 3 first, so that code which just takes the first one
// would get the flags 0x77.
Record thing(FourCharacterCode subtype, std::int32_t version = 1,
             std::uint32_t registration = hasPlatforms,
             std::vector<Platform> platforms = {{3, 0x77, 1}, {}}) {
  // Version, registration flags and an id bring the 44 bytes to 54, and the count of platforms to
  // 58. Each entry then takes 12.
  Record record = common(subtype).add(version, registration, noId,
                                      static_cast<std::uint32_t>(platforms.size()));
  for (const Platform& each : platforms)
    record.add(each.flags, "dlle"_4cc, each.entryNameId, each.number);
  return record;
}

constexpr FourCharacterCode codeType = "code"_4cc;

// The five fields that describe the target add 20 bytes, which makes 64.
Record alias(FourCharacterCode subtype, FourCharacterCode targetSubtype,
             FourCharacterCode targetType = codeType) {
  return common(subtype).add(targetType, targetSubtype, none, none, none);
}

// The answer 0 also lets an open succeed, which the aliases of this component need.
Word answerNothing(const ComponentParamBlock*, Word) { return 0; }

class Registration : public testing::Test {
 protected:
  void SetUp() override {
    const CountedString name(folder.path("components"));
    CreateResourceFileByName(name);
    file = OpenResourceFileByName(name);
    ASSERT_GT(file, 0);
    add("dlle"_4cc, 128, Record().add('E', 'n', 't', 'r', 'y'));  // without a final 0
    add("STR "_4cc, 128, Record().add('\4', 'N', 'a', 'm', 'e'));
    const ComponentDescription description = {"code"_4cc, "real"_4cc};
    coded = RegisterComponentEntry(&description, answerNothing, registerGlobally, nullptr, nullptr,
                                   nullptr);
  }
  void TearDown() override {
    // Both types, since the tests add to "test" and SetUp registers the aliases' target under
    // "code". The file is closed after its components are gone.
    for (const FourCharacterCode type : {"test"_4cc, "code"_4cc}) {
      const ComponentDescription ours = {type};
      while (const ComponentReference left = FindNextMatchingComponent(0, &ours))
        EXPECT_EQ(DestroyComponentEntry(left), noError);
    }
    CloseResourceFile(file);
  }

  Handle add(FourCharacterCode type, std::int16_t id, const Record& record) {
    const Handle handle = newHandle(charactersOf(record.bytes));
    AddResourceToCurrentFile(handle, type, id, nullptr);
    EXPECT_EQ(LastResourceError(), noError);
    return handle;
  }
  ComponentReference addThing(std::int16_t id, const Record& record) {
    const Handle resource = add("thng"_4cc, id, record);
    UpdateResourceFile(file);  // a component looks into the file itself
    return RegisterComponentFromResource(resource, 0);
  }
  ComponentReference addAlias(std::int16_t id, const Record& record) {
    const Handle resource = add("thga"_4cc, id, record);
    UpdateResourceFile(file);
    return RegisterComponentFromResource(resource, 0);
  }
  /// The last letters of the registered subtypes, in the order of a search.
  static std::string registered() {
    const ComponentDescription ours = {"test"_4cc};
    std::string subtypes;
    // The cast keeps the lowest byte, which holds the last letter: "   a" gives 'a'.
    for (ComponentReference each = 0; (each = FindNextMatchingComponent(each, &ours)) != 0;)
      subtypes += static_cast<char>(ResolveComponentReference(each)->subtype);
    return subtypes;
  }

  // Members outlive TearDown, so the file is closed by the time the folder goes.
  TemporaryFolder folder;
  ResourceFileRef file = 0;
  ComponentReference coded = 0;
};

}  // namespace

TEST_F(Registration, OneComponent) {
  const ComponentReference made = addThing(200, thing("   a"_4cc));
  const ComponentRecord* record = ResolveComponentReference(made);
  ASSERT_NE(record, nullptr);
  EXPECT_EQ(record->flags, 0x11u);  // this platform's
  EXPECT_STREQ(record->entryName, "Entry");
  EXPECT_EQ(record->resourceId, 200);
  InstanceReference instance;
  // "Entry" is just a name here with no code behind it. The failed open must not stay in the open
  // count.
  EXPECT_EQ(OpenComponentInstanceWithError(made, &instance), componentCodeNotLoadedError);
  EXPECT_EQ(GetComponentOpenCount(made), 0);
}

TEST_F(Registration, RefusesDamagedRecords) {
  const struct {
    const char* what;
    FourCharacterCode type;
    Record record;
    // Zero or an error, returned in place of a reference. Records in which no entry for this
    // platform can be read give wrongPlatformError; 58 + 23 ends one byte before the second entry
    // does, and 63 is one byte short of a whole alias.
    std::int32_t answer;
  } cases[] = {
      {"no platforms", "thng"_4cc, thing("   a"_4cc, 1, 0), wrongPlatformError},
      {"another platform", "thng"_4cc, thing("   a"_4cc, 1, hasPlatforms, {{3}}),
       wrongPlatformError},
      {"below 54 bytes", "thng"_4cc, thing("   a"_4cc).cut(53), wrongPlatformError},
      {"ends inside the entry", "thng"_4cc, thing("   a"_4cc).cut(58 + 23), wrongPlatformError},
      {"no entry name", "thng"_4cc, thing("   a"_4cc, 1, hasPlatforms, {{4, 0, 99}}), 0},
      {"alias without a target", "thga"_4cc, alias("   a"_4cc, "real"_4cc).cut(63), 0},
      {"another resource", "STR "_4cc, thing("   a"_4cc), 0},
  };
  // A number of its own for each case, as several share a type.
  std::int16_t id = 300;
  for (const auto& each : cases)
    EXPECT_EQ(RegisterComponentFromResource(add(each.type, id++, each.record), 0), each.answer)
        << each.what;
  EXPECT_EQ(registered(), "");
}

TEST_F(Registration, AFileOnceOrTwiceOrItsAliasesAlone) {
  // The list below names 'thng' 2 alone, but 'thng' 1 and the alias are registered too: the list
  // doesn't limit what is taken from the file.
  add("thng"_4cc, 1, thing("   a"_4cc));
  add("thng"_4cc, 2, thing("   b"_4cc));
  add("thga"_4cc, 3, alias("   c"_4cc, "real"_4cc));
  // A list, in stored order: 'thng' 2, one that isn't there, and the beginning of a third.
  add("thn#"_4cc, 1,
      Record().add("gnht"_4cc, std::int16_t{0x200}, "gnht"_4cc, std::int16_t{0x700}, 't'));
  EXPECT_EQ(RegisterComponentResourceFile(file, registerAliasesOnly), 1);
  EXPECT_EQ(registered(), "c");
  // The alias counts among the three although the pass before registered it, and still there is
  // one "c" afterwards. Only the next pass finds nothing to do.
  EXPECT_EQ(RegisterComponentResourceFile(file, registerWithoutDuplicates), 3);  // now trusted
  EXPECT_EQ(RegisterComponentResourceFile(file, registerWithoutDuplicates), 0);
  EXPECT_EQ(registered(), "abc");
  // Without the flag, everything is registered a second time.
  EXPECT_EQ(RegisterComponentResourceFile(file, 0), 3);
  EXPECT_EQ(registered(), "aabbcc");
  EXPECT_EQ(RegisterComponentResourceFile(999, 0), noResourceFileError);
}

TEST_F(Registration, OnlyTheNewestVersionStays) {
  // Hides the fixture's add. All calls describe the same component, so that version, registration
  // flags and platform flags decide.
  const auto add = [this](std::int16_t id, std::int32_t version, std::uint32_t registration,
                          std::uint32_t flags = 0) {
    return addThing(
        id, thing("   a"_4cc, version, hasPlatforms | registration, {{thisPlatform, flags}}));
  };
  const ComponentReference first = add(1, 0x20000, autoVersion);
  EXPECT_NE(first, 0);
  // The same version again is refused even though this record doesn't ask for autoVersion.
  EXPECT_EQ(add(2, 0x20000, 0), 0);
  EXPECT_EQ(add(3, 0x1FFFF, autoVersion), 0);
  // An older version, but comparesFlags makes the flags part of what is compared, and 5 differs
  // from 0.
  EXPECT_NE(add(4, 0x1FFFF, autoVersion | comparesFlags, 5), 0);  // another component
  EXPECT_EQ(registered(), "aa");
  EXPECT_NE(add(5, 0x20001, autoVersion), 0);
  // 0x20001 is one above 0x20000, so the first has given way to it.
  EXPECT_EQ(ResolveComponentReference(first), nullptr);
}

TEST_F(Registration, AnAliasOpensWhatItStandsFor) {
  const ComponentReference stands = addAlias(1, alias("   a"_4cc, "real"_4cc));
  const ComponentReference dangling = addAlias(2, alias("   b"_4cc, "gone"_4cc));
  EXPECT_EQ(ResolveAliasTarget(stands), coded);
  EXPECT_EQ(ResolveAliasTarget(dangling), 0);
  InstanceReference instance;
  EXPECT_EQ(OpenComponentInstanceWithError(dangling, &instance), noComponentError);
  // One that ends in another alias has no code: nobody tries to run what the file may hold.
  const ComponentReference circular = addAlias(3, alias("   c"_4cc, "   c"_4cc, "test"_4cc));
  EXPECT_EQ(OpenComponentInstanceWithError(circular, &instance), componentEntryNotFoundError);
  ASSERT_EQ(OpenComponentInstanceWithError(stands, &instance), noError);
  EXPECT_EQ(GetComponentOpenCount(coded), 1);
  // An instance of the alias counts as a use of its target.
  EXPECT_EQ(UnregisterComponentEntry(coded), componentInUseError);

  // The end of what it stands for closes the alias's instances.
  EXPECT_EQ(DestroyComponentEntry(coded), noError);
  EXPECT_EQ(CloseComponentInstance(instance), badComponentError);
  EXPECT_EQ(GetComponentOpenCount(stands), 0);
  // The alias itself is still registered, but there is nothing left for it to open.
  EXPECT_EQ(OpenComponentInstance(stands), 0);
}

// Whatever a document says: its aliases only add what isn't there.
TEST_F(Registration, ADocumentsAliasTakesNobodysPlace) {
  add("thga"_4cc, 1, alias("   a"_4cc, "real"_4cc));  // of another type
  add("thga"_4cc, 2, alias("   b"_4cc, "   c"_4cc, "test"_4cc));
  UpdateResourceFile(file);
  ASSERT_EQ(RegisterComponentResourceFile(file, registerAliasesOnly), 2);
  const auto find = [](FourCharacterCode subtype) {
    const ComponentDescription wanted = {"test"_4cc, subtype};
    return FindNextMatchingComponent(0, &wanted);
  };
  const auto registerOwn = [](FourCharacterCode subtype) {
    const ComponentDescription description = {"test"_4cc, subtype, "mine"_4cc};
    // It captures nothing and so converts to a plain entry routine.
    const auto answerVersion = [](const ComponentParamBlock* request, Word) -> Word {
      return request->selector == VersionRequest.selector ? 9 : 0;
    };
    return RegisterComponentEntry(&description, answerVersion, 0, nullptr, nullptr, nullptr);
  };
  const ComponentReference target = registerOwn("   c"_4cc);
  // The target "real" is registered, but under "code". An alias that came in through
  // registerAliasesOnly doesn't reach into another type.
  EXPECT_EQ(ResolveAliasTarget(find("   a"_4cc)), 0);
  const ComponentReference stands = find("   b"_4cc);
  // The target was registered after its alias, so it is looked up when asked for and not at
  // registration.
  EXPECT_EQ(ResolveAliasTarget(stands), target);

  const ComponentReference own = registerOwn("   b"_4cc);
  EXPECT_EQ(find("   b"_4cc), own);
  // One "b", though alias and component are both registered: the alias is left out of searches
  // while a component stands in its place, and comes back when that goes.
  EXPECT_EQ(registered(), "abc");
  EXPECT_EQ(DestroyComponentEntry(own), noError);
  EXPECT_EQ(find("   b"_4cc), stands);
  // Version 1 with autoVersion would lose against version 9, if an alias counted as an existing
  // version.
  const ComponentReference older = addThing(5, thing("   b"_4cc, 1, hasPlatforms | autoVersion));
  EXPECT_NE(older, 0) << "the alias's version is 9";
  EXPECT_EQ(find("   b"_4cc), older);
}

TEST_F(Registration, ComponentsHaveResourcesOfTheirOwn) {
  // The count says three, but two strings follow.
  add("STR#"_4cc, 5, Record().add(std::int16_t{3}, '\1', 'x', '\2', 'y', 'z'));
  const ComponentReference made = addThing(1, thing("   a"_4cc));

  // The info starts with 9 bytes, so that the 0 below shows it was emptied.
  const Handle name = AllocateHandle(0), info = AllocateHandle(9);
  EXPECT_EQ(GetComponentDescription(made, nullptr, name, info, nullptr), noError);
  ASSERT_EQ(GetHandleLength(name), 5);
  EXPECT_EQ(std::memcmp(*name, "\4Name", 5), 0);
  EXPECT_EQ(GetHandleLength(info), 0);  // its resource is missing
  DestroyHandle(name);
  DestroyHandle(info);

  Handle first, second, missing;
  EXPECT_EQ(GetComponentResourceHandle(made, "STR "_4cc, 128, &first), noError);
  EXPECT_EQ(GetComponentResourceHandle(made, "STR "_4cc, 128, &second), noError);
  EXPECT_EQ(GetComponentResourceHandle(made, "STR "_4cc, 1, &missing), resourceNotFoundError);
  // Each call gives a handle of its own, and the caller destroys each.
  EXPECT_NE(first, second);
  EXPECT_EQ(GetHandleLength(second), 5);
  DestroyHandle(first);
  DestroyHandle(second);

  const struct {
    std::int16_t index;
    std::string_view text;
  } strings[] = {{0, "x"}, {1, "x"}, {2, "yz"}, {3, ""}, {4, ""}};  // the third is missing
  // Index 0 is taken as the first. An index without a string gives an empty text and no error;
  // "old" shows that the text was written.
  for (const auto& each : strings) {
    CountedString text("old");
    EXPECT_EQ(GetComponentIndexedString(made, text, 5, each.index), noError);
    EXPECT_EQ(text.view(), each.text) << each.index;
  }

  // A component without a file looks into the open ones, where others hold the same resources.
  const Handle held = LoadResourceById("STR#"_4cc, 5);
  CountedString text;
  EXPECT_EQ(GetComponentIndexedString(coded, text, 5, 2), noError);
  EXPECT_EQ(text.view(), "yz");
  EXPECT_EQ(ResourceHomeFileRef(held), file);

  SelectResourceFile(0);
  EXPECT_EQ(CloseComponentFileRef(2), noError);
  EXPECT_EQ(CurrentResourceFileRef(), file);
}
