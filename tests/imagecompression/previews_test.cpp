/*
 * Checks how previews are stored in a file's resources, obtained from maker components and found
 * again for viewers. The fixture opens a resource fork for a small text file and registers a
 * Viewer that records the bytes it receives, so shownFor() turns a lookup into a string, and an
 * empty one stands for no preview shown. The test that edits a preview list by hand calls
 * UpdateResourceFile before it looks, whereas StoreFilePreview and GenerateFilePreview are
 * followed by a lookup directly.
 */
#include <gtest/gtest.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/lumenfold.h>

#include "imagecompression/previews/file_preview.h"
#include "support/handles.h"
#include "support/temporary_folder.h"

namespace lumenfold {
namespace {

using namespace std::string_literals;

// A test never holds the instance that gets called, so the bytes go into a static member.
struct Viewer {
  static inline std::string shown;
  std::int32_t show(FourCharacterCode, Handle data, const Rectangle*) {
    shown = contentsOf(data);
    return 0;
  }
  using Table = ComponentSelectorTable<Viewer, 1, Answers<PreviewShowData, &Viewer::show>>;
};

// With refers set, make() declines and the library has to fall back on refer(), which names
// resource 7 of the file instead of supplying data.
struct Maker {
  static inline bool refers = false;
  std::int32_t make(FourCharacterCode* type, Handle* data, const FileSpec*,
                    const ProgressProcRecord*) {
    if (refers) return unimplementedError;
    *type = "mini"_4cc;
    *data = newHandle("made");
    return 0;
  }
  std::int32_t refer(FourCharacterCode* type, std::int16_t* id, const FileSpec*) {
    *type = "mini"_4cc;
    *id = 7;
    return 0;
  }
  using Table = ComponentSelectorTable<Maker, 1, Answers<PreviewMakePreview, &Maker::make>,
                                       Answers<PreviewMakePreviewReference, &Maker::refer>>;
};

class Previews : public testing::Test {
 protected:
  // The fork must be created before it can be opened. The opened file is then the current one, to
  // which the calls for the current file apply.
  Previews() {
    folder.write("story.txt", "once");
    CreateResourceFileFromSpec(&spec, 0, 0, 0);
    file = OpenResourceFileFromSpec(&spec, FilePermission::readWrite);
    add<Viewer>(previewViewerType, "mini"_4cc);
  }
  // The file is closed here because the folder that holds it is destroyed only after this body has
  // run.
  ~Previews() override {
    CloseResourceFile(file);
    std::ranges::for_each(components, DestroyComponentEntry);
  }
  template <typename Component>
  void add(FourCharacterCode type, FourCharacterCode subtype, std::uint32_t flags = 0,
           FourCharacterCode manufacturer = 0) {
    const ComponentDescription kind{type, subtype, manufacturer, flags};
    components.push_back(
        RegisterComponentEntry(&kind, Component::Table::answer, 0, nullptr, nullptr, nullptr));
  }
  // The old bytes are cleared first, so a lookup that reaches no viewer gives an empty string and
  // not the previous answer.
  static std::string shownFor(const FileSpec& spec) {
    Viewer::shown.clear();
    FilePreview preview{.file = spec};
    FindFilePreview(preview);
    return Viewer::shown;
  }
  // Reads what is in the file itself. The count goes in as the room available and comes back as
  // the number of bytes read, to which the string is cut; a fork longer than 4096 bytes would be
  // seen only in part.
  std::string storedFork() const {
    FileReference fork = 0;
    std::string bytes(4096, 0);
    auto count = static_cast<std::int32_t>(bytes.size());
    OpenFileSpecResourceFork(&spec, FilePermission::read, &fork);
    ReadFileRef(fork, &count, bytes.data());
    CloseFileRef(fork);
    return bytes.substr(0, static_cast<std::size_t>(count));
  }

  const TemporaryFolder folder;
  const FileSpec spec = folder.spec("story.txt");
  ResourceFileRef file;
  std::vector<ComponentReference> components;
};

TEST_F(Previews, AreStoredReplacedAndRemoved) {
  ASSERT_EQ(StoreFilePreview(file, "mini"_4cc, newHandle("first")), 0);
  const Handle second = newHandle("second");
  ASSERT_EQ(StoreFilePreview(file, "mini"_4cc, second), 0);
  std::int16_t id = 0;
  // The handle that was stored has itself become the resource, so it can be asked for its id.
  GetResourceIdTypeAndName(second, &id, nullptr, nullptr);
  const std::string fork = storedFork();
  // Looks for a version of 0, the type and the id with its high byte first: id 0x0180 would be the
  // bytes 01 80.
  const std::size_t version =
      fork.find("\0\0mini"s + static_cast<char>(id >> 8) + static_cast<char>(id));
  ASSERT_NE(version, std::string::npos);
  // The length stands eight bytes before the version. Its 12 bytes are four that aren't compared,
  // two of version, four of type and two of id.
  EXPECT_EQ(fork.substr(version - 8, 4), "\0\0\0\x0C"s);
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("mini"_4cc), 1);
  EXPECT_EQ(shownFor(spec), "second");

  // A type of 0 without data removes the preview together with the record that points to it, so no
  // resource type is left.
  ASSERT_EQ(StoreFilePreview(file, 0, nullptr), 0);
  EXPECT_EQ(CountResourceTypesInCurrentFile(), 0);
  EXPECT_EQ(shownFor(spec), "");
}

TEST_F(Previews, ComeFromAMakerAndSpareTheFilesOwnResources) {
  InstanceReference builtIn = 0;
  EXPECT_EQ(OpenFirstMatchingInstanceWithError(previewMakerType, imageFileType, &builtIn),
            componentEntryNotFoundError);
  EXPECT_EQ(GenerateFilePreview(file, nullptr), parameterError);
  FileInformation information{};
  GetFileSpecTypeInfo(&spec, &information);
  // The maker is registered for whatever type the system reports for the file, since the lookup
  // goes by that type.
  add<Maker>(previewMakerType, information.type);
  AddResourceToCurrentFile(newHandle("own"), "mini"_4cc, 7, CountedString(""));
  Maker::refers = true;
  ASSERT_EQ(GenerateFilePreview(file, nullptr), 0);
  EXPECT_EQ(shownFor(spec), "own");
  Maker::refers = false;
  ASSERT_EQ(GenerateFilePreview(file, defaultProgress()), 0);
  EXPECT_EQ(shownFor(spec), "made");
  // Both "own" and "made" are left: replacing a preview that was only referred to mustn't delete
  // the file's resource.
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("mini"_4cc), 2);
}

TEST_F(Previews, ComeFromAnybodysComponentsWhereTheLibrarysHaveNoCode) {
  folder.write("film.mov", "");
  const FileSpec film = folder.spec("film.mov");
  CreateResourceFileFromSpec(&film, 0, 0, 0);
  const ResourceFileRef resources = OpenResourceFileFromSpec(&film, FilePermission::readWrite);
  // The two codes lie at opposite ends of the alphabet, so the result can't depend on one order of
  // manufacturers.
  for (const FourCharacterCode manufacturer : {"aaaa"_4cc, "zzzz"_4cc}) {
    add<Maker>(previewMakerType, movieFileType, 0, manufacturer);
    add<Viewer>(previewViewerType, pictureFileType, 0, manufacturer);
    EXPECT_EQ(GenerateFilePreview(resources, nullptr), 0);
    EXPECT_EQ(shownFor(film), "made");
    ASSERT_EQ(StoreFilePreview(resources, pictureFileType, newHandle("drawn")), 0);
    EXPECT_EQ(shownFor(film), "drawn");
    // Removes this round's maker and viewer, so the next round has only the other manufacturer's.
    // The fixture's own viewer stays.
    for (int i = 0; i < 2; ++i) {
      DestroyComponentEntry(components.back());
      components.pop_back();
    }
  }
  CloseResourceFile(resources);
}

TEST_F(Previews, AreFoundInAnOldListWhichTheNextOneReplaces) {
  AddResourceToCurrentFile(newHandle("old"), "mini"_4cc, 7, CountedString(""));
  // The entry for "mini" 7 is in the list from the start, but with 2 in byte 5 it isn't reached.
  // With 3 there it is found.
  const Handle list = newHandle("\0\0\0\1\0\2"s + std::string(40, 0) + "mini\0\7"s);
  AddResourceToCurrentFile(list, "PRVL"_4cc, 0, CountedString(""));
  UpdateResourceFile(file);
  EXPECT_EQ(shownFor(spec), "");
  static_cast<char*>(*list)[5] = 3;
  // Without this mark the update wouldn't write the byte changed in memory.
  MarkResourceChanged(list);
  UpdateResourceFile(file);
  EXPECT_EQ(shownFor(spec), "old");
  ASSERT_EQ(StoreFilePreview(file, "mini"_4cc, newHandle("new")), 0);
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("PRVL"_4cc), 0);
  EXPECT_EQ(CountResourcesOfTypeInCurrentFile("mini"_4cc), 1);
}

TEST_F(Previews, AreTheFileItselfForAViewerOfFiles) {
  FileInformation information{};
  GetFileSpecTypeInfo(&spec, &information);
  add<Viewer>(previewViewerType, information.type);
  EXPECT_EQ(shownFor(spec), "");
  // Only a viewer with this flag is given the file itself. The data it receives then contains the
  // file's name, not a stored preview.
  add<Viewer>(previewViewerType, information.type, viewerShowsFiles);
  EXPECT_NE(shownFor(spec).find("story.txt"), std::string::npos);
}

TEST_F(Previews, AreFoundAmongSoundAtoms) {
  // The note is 20 bytes long (0x14) and asks for the second "mini" atom. The first one, 9 bytes
  // with its header, is there to be skipped.
  const std::string note = "\0\0\0\x14pnot\0\0\0\1\0\0mini\0\2"s, first = "\0\0\0\x09mini1"s;
  // Eight bytes of header and "two" make 11, so 0x0B fits and 0x0C reaches past the end of the
  // file. In the third case an atom of size 0 extends to the end and hides what follows, and in
  // the fourth the note is too short to name a type.
  const std::pair<std::string, std::string> cases[] = {
      {first + note + "\0\0\0\x0Bminitwo"s, "two"},
      {first + note + "\0\0\0\x0Cminitwo"s, ""},
      {"\0\0\0\0free"s + first + note + first, ""},
      {"\0\0\0\x0Cpnot\0\0\0\1"s + first + first, ""},
  };
  for (const auto& [bytes, shown] : cases) {
    folder.write("film.mov", bytes);
    EXPECT_EQ(shownFor(folder.spec("film.mov")), shown);
  }
}

}  // namespace
}  // namespace lumenfold
