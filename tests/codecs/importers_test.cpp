// Image files through the importers that a client registers.

#include <gtest/gtest.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/lumenfold.h>

#include <latch>
#include <thread>

#include "frame/owned_handle.h"
#include "support/coded_films.h"
#include "support/handles.h"
#include "support/jpeg_streams.h"
#include "support/scarce_memory.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"

namespace lumenfold {
namespace {

using namespace std::string_literals;

// Returned as a string so that tests can cut, search and splice the file's bytes; a different
// scene gives a different picture of the same size.
std::string jpegFile(int width, int height, const JpegOptions& options = {}, int scene = 0) {
  const auto stream = jpegOf(photograph(width, height, scene), options);
  return {stream.begin(), stream.end()};
}

// Registers a general importer and one for JPEG before each test. Tests add further components
// through add, which are unregistered along with these, and open files through importerOf.
class Importers : public testing::Test {
 protected:
  Importers() {
    add({graphicImporterType, graphicImporterType}, ImportGraphicComponentDispatch);
    add({graphicImporterType, jpegType, 0, importerValidates}, ImportJFIFComponentDispatch);
  }
  ~Importers() override {
    // Last registered goes first. This runs before the members are destroyed, so the client is
    // still there for it.
    std::ranges::for_each(components.rbegin(), components.rend(), DestroyComponentEntry);
  }

  ComponentReference add(const ComponentDescription& kind, ComponentRoutine entry) {
    return components.emplace_back(
        RegisterComponentEntry(&kind, entry, 0, nullptr, nullptr, nullptr));
  }
  // Writes the bytes to the folder and asks for an importer by file. The result holds 0 when none
  // is found, and that must come with noComponentError and no other error.
  OwnedInstance importerOf(const std::string& bytes, const std::string& name = "image.dat",
                           std::uint32_t flags = 0) const {
    folder.write(name, bytes);
    const FileSpec file = folder.spec(name);
    InstanceReference importer = 0;
    const ErrorCode error = OpenImporterForFileWithFlags(&file, &importer, flags);
    EXPECT_EQ(error, importer != 0 ? noError : noComponentError);
    return OwnedInstance(importer);
  }
  // Makes a fresh world the current port for the drawing and returns its pixels. Since draw must
  // return 0, a caller that expects an error keeps it in a variable of its own and returns
  // noError.
  static TestImage drawn(const std::function<ErrorCode(const ImageWorld&)>& draw) {
    const ImageWorld world(32, 640, 480);
    SetCurrentPortAndDevice(world.port, nullptr);
    EXPECT_EQ(draw(world), 0);
    // The world ends with this function, so it must not remain the current port.
    SetCurrentPortAndDevice(nullptr, nullptr);
    return world.image();
  }

  // Declared first, so it is made before the folder and the components and goes after them.
  const MovieClientScope client;
  const TemporaryFolder folder;
  std::vector<ComponentReference> components;
};

TEST_F(Importers, DrawAndSaveFilesThatAreLargerThanTheirWindow) {
  for (const bool progressive : {false, true}) {
    const std::string name = progressive ? "progressive" : "baseline";
    std::string jpeg = jpegFile(640, 480, {.quality = 98, .progressive = progressive});
    ASSERT_GT(jpeg.size(), 100'000u);
    // Byte 13 of a JFIF file is the unit of its density, followed by two 16-bit numbers; 0x012C is
    // 300. The comment goes in at byte 20, where the first segment ends, and its length of 7
    // counts its own two bytes.
    jpeg.replace(13, 5, "\1\1\x2C\1\x2C").insert(20, "\xFF\xFE\0\7hello"s);  // 300 dots per inch
    const OwnedInstance importer = importerOf(jpeg);
    ImageDescription** description = nullptr;
    ASSERT_EQ(GraphicImporterGetImageDescription(importer, &description), 0);
    const TestImage fromMemory = drawn([&](const ImageWorld& world) {
      return DrawImageScaledToRect(jpeg.data(), description, world.handle(), nullptr, &world.bounds,
                                   ditherCopy, nullptr);
    });
    DestroyHandle(asHandle(description));
    EXPECT_GT(psnr(fromMemory, photograph(640, 480)), 30);
    // Draws twice with an erasure between, so the second drawing has to produce the whole picture
    // again from a file that was already read once.
    EXPECT_EQ(largestDifference(fromMemory, drawn([&](const ImageWorld& world) {
                                  GraphicImporterSetGraphicsWorld(importer, world.port, nullptr);
                                  GraphicImporterDraw(importer);
                                  EraseRectangle(&world.bounds);
                                  const auto error =
                                      static_cast<ErrorCode>(GraphicImporterDraw(importer));
                                  // The importer outlives this world and must not go on pointing
                                  // to its port.
                                  GraphicImporterSetGraphicsWorld(importer, nullptr, nullptr);
                                  return error;
                                })),
              0);

    const FileSpec pictureFile = folder.spec(name + ".pic"), imageFile = folder.spec(name + ".img");
    ASSERT_EQ(GraphicImporterSaveAsPicture(importer, &pictureFile, 0), 0);
    // The picture file exists by now, and saving must refuse to replace it.
    EXPECT_EQ(GraphicImporterSaveAsImageFile(importer, &pictureFile, 0), fileExistsError);
    RecordedPicture** inMemory = nullptr;
    ASSERT_EQ(GraphicImporterGetAsPicture(importer, &inMemory), 0);
    // A picture file starts with 512 bytes that are not part of the picture, so they are left out
    // before the rest is played like the one in memory.
    for (const Handle picture :
         {asHandle(inMemory), newHandle(folder.read(name + ".pic").substr(512))}) {
      EXPECT_EQ(largestDifference(fromMemory, drawn([&](const ImageWorld& world) {
                                    PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture),
                                                      &world.bounds);
                                    // Playing returns nothing itself; its failure has to be asked
                                    // for.
                                    return GetDrawingError();
                                  })),
                0);
      DestroyHandle(picture);
    }

    ASSERT_EQ(GraphicImporterSaveAsImageFile(importer, &imageFile, 0), 0);
    const std::string atoms = folder.read(name + ".img");
    // The description takes 0x56 = 86 bytes, and the atom's own size and type make that 0x5E = 94.
    EXPECT_TRUE(atoms.starts_with("\0\0\0\x5Eidsc\0\0\0\x56jpeg"s));
    // The next atom starts at 94, and its type follows four bytes of size.
    EXPECT_EQ(atoms.substr(98, 4), "meta");
    // The JPEG data at the end has the comment too, so finding it before idat shows that it was
    // also copied into the metadata.
    EXPECT_LT(atoms.find("hello"), atoms.find("idat"));
    EXPECT_TRUE(atoms.ends_with("idat" + jpeg));
  }
}

TEST_F(Importers, AreRecordedAndKeepToThePortsClip) {
  const OwnedInstance importer = importerOf(jpegFile(200, 150));
  // Rectangles are top, left, bottom, right: 200 by 150 is drawn at 400 by 300, and the window
  // lies wholly inside that.
  constexpr Rectangle place{20, 30, 320, 430}, window{50, 60, 200, 300};
  GraphicImporterSetBoundsRect(importer, &place);
  const auto draw = [&] {
    // Without a world of its own the importer draws to the current port, and that is a new one in
    // each call of drawn.
    GraphicImporterSetGraphicsWorld(importer, nullptr, nullptr);
    return static_cast<ErrorCode>(GraphicImporterDraw(importer));
  };
  const TestImage atOnce = drawn([&](const ImageWorld&) { return draw(); });
  // Guards the comparisons below, which a blank picture could pass.
  EXPECT_NE(atOnce, TestImage(640, 480));

  RecordedPicture** picture = nullptr;
  EXPECT_EQ(drawn([&](const ImageWorld& world) {
              // Recording has to be ended before draw's error is returned, whatever that error is.
              picture = BeginPictureRecording(&world.bounds);
              const ErrorCode error = draw();
              EndPictureRecording();
              return error;
            }),
            TestImage(640, 480));  // which only records
  EXPECT_EQ(drawn([&](const ImageWorld& world) {
              PlayPictureInRect(picture, &world.bounds);
              return GetDrawingError();
            }),
            atOnce);
  DestroyHandle(asHandle(picture));

  const auto isInside = [&](int x, int y) {
    return x >= window.left && x < window.right && y >= window.top && y < window.bottom;
  };
  EXPECT_EQ(
      drawn([&](const ImageWorld&) {
        // Clips the port rather than the importer; outside the window the world must keep the 0 it
        // started with.
        ClipPortToRect(&window);
        return draw();
      }),
      paintedImage(640, 480, [&](int x, int y) { return isInside(x, y) ? atOnce.at(x, y) : 0; }));
}

TEST_F(Importers, SaveAPictureOfThePlacedImage) {
  const OwnedInstance importer = importerOf(jpegFile(60, 40));
  // The first place doubles the image, the second keeps its size but puts part of it above and to
  // the left of the world.
  for (const Rectangle place : {Rectangle{100, 200, 180, 320}, Rectangle{-10, -20, 30, 40}}) {
    GraphicImporterSetBoundsRect(importer, &place);
    const TestImage atOnce = drawn([&](const ImageWorld&) {
      GraphicImporterSetGraphicsWorld(importer, nullptr, nullptr);
      return static_cast<ErrorCode>(GraphicImporterDraw(importer));
    });
    const FileSpec file = folder.spec("placed.pic");
    ASSERT_EQ(GraphicImporterSaveAsPicture(importer, &file, 0), 0);
    const OwnedHandle picture(newHandle(folder.read("placed.pic").substr(512)));
    // Both rounds use one name, and saving would refuse a file that still exists.
    EXPECT_EQ(DeleteFileSpec(&file), noError);
    EXPECT_EQ(drawn([&](const ImageWorld&) {
                // The frame has the image's own size at the origin, so a picture that simply
                // filled its frame would fail here. The placement must have been saved within it.
                constexpr Rectangle frame{0, 0, 40, 60};
                PlayPictureInRect(reinterpret_cast<RecordedPicture**>(Handle{picture}), &frame);
                return GetDrawingError();
              }),
              atOnce);
  }
}

TEST_F(Importers, DrawACutOffFileAsItsBytesInMemory) {
  for (const bool progressive : {false, true}) {
    const std::string whole = jpegFile(640, 480, {.quality = 98, .progressive = progressive});
    // Two bytes are the marker that ends a JPEG, so the first case loses no image data; the others
    // lose some or half of the file.
    for (const std::size_t missing : {std::size_t{2}, std::size_t{5000}, whole.size() / 2}) {
      SCOPED_TRACE(testing::Message() << "progressive " << progressive << ", without " << missing);
      const std::string jpeg = whole.substr(0, whole.size() - missing);
      const OwnedInstance importer = importerOf(jpeg);
      ImageDescription** description = nullptr;
      ASSERT_EQ(GraphicImporterGetImageDescription(importer, &description), 0);
      const OwnedHandle owned(asHandle(description));
      RecordedPicture** picture = nullptr;
      ASSERT_EQ(GraphicImporterGetAsPicture(importer, &picture), 0);
      const OwnedHandle ownedPicture(asHandle(picture));

      // Drawing a cut-off image may well fail. What counts is that file, memory and picture give
      // the same error and the same pixels.
      ErrorCode error = 0, result = 0;
      const TestImage fromMemory = drawn([&](const ImageWorld& world) {
        // This drawing sets the standard: the error and the pixels of the other two routes are
        // compared with it.
        error = DrawImageScaledToRect(jpeg.data(), description, world.handle(), nullptr,
                                      &world.bounds, ditherCopy, nullptr);
        return noError;
      });
      const TestImage fromFile = drawn([&](const ImageWorld& world) {
        GraphicImporterSetGraphicsWorld(importer, world.port, nullptr);
        result = static_cast<ErrorCode>(GraphicImporterDraw(importer));
        GraphicImporterSetGraphicsWorld(importer, nullptr, nullptr);
        return noError;
      });
      EXPECT_EQ(result, error);
      EXPECT_EQ(largestDifference(fromFile, fromMemory), 0);
      const TestImage fromPicture = drawn([&](const ImageWorld& world) {
        // Holds for the playing alone and ends with the lambda, before the world's pixels are
        // copied out by drawn.
        const ScarceMemory scarce(100'000);
        PlayPictureInRect(picture, &world.bounds);
        result = GetDrawingError();
        return noError;
      });
      EXPECT_EQ(result, error);
      EXPECT_EQ(largestDifference(fromPicture, fromMemory), 0);
    }
  }
}

TEST_F(Importers, DrawFromAHandleAndFromWithinOtherData) {
  const std::string jpeg = jpegFile(64, 48), lead(100, 'x');
  // The source is 32 by 32 within the 64 by 48 image, and doubled is twice the whole image, moved
  // down by 10 and right by 20.
  constexpr Rectangle source{8, 16, 40, 48}, doubled{10, 20, 106, 148};
  const auto shownBy = [&](InstanceReference importer) {
    return drawn([&](const ImageWorld& world) {
      GraphicImporterSetGraphicsWorld(importer, world.port, nullptr);
      // The first drawing is at natural size and stays visible around the second one, so it is
      // part of the wanted picture too.
      EXPECT_EQ(GraphicImporterDraw(importer), 0);
      EXPECT_EQ(GraphicImporterSetBoundsRect(importer, &doubled), 0);  // told to a running sequence
      EXPECT_EQ(GraphicImporterSetSourceRect(importer, &source), 0);
      const auto error = static_cast<ErrorCode>(GraphicImporterDraw(importer));
      GraphicImporterSetGraphicsWorld(importer, nullptr, nullptr);
      return error;
    });
  };
  const TestImage wanted = drawn([&](const ImageWorld& world) {
    ImageDescription** description = nullptr;
    GraphicImporterGetImageDescription(importerOf(jpeg), &description);
    const OwnedHandle owned(asHandle(description));
    // Where the source falls when the whole image fills doubled: its top 8 goes to 10 + 2 * 8 =
    // 26, its left 16 to 52, its bottom 40 to 90 and its right 48 to 116.
    constexpr Rectangle natural{0, 0, 48, 64}, place{26, 52, 90, 116};
    DrawImageScaledToRect(jpeg.data(), description, world.handle(), nullptr, &natural, ditherCopy,
                          nullptr);
    return DrawImageScaledToRect(jpeg.data(), description, world.handle(), &source, &place,
                                 ditherCopy, nullptr);
  });
  const OwnedHandle data(newHandle(lead + jpeg));
  const auto end = static_cast<std::uint32_t>(lead.size() + jpeg.size());
  folder.write("within", lead + jpeg);
  const FileSpec file = folder.spec("within");
  for (const bool inFile : {true, false}) {
    SCOPED_TRACE(inFile);
    // Opened by its type, because the data starts with a hundred other bytes and its contents
    // would not point to an importer.
    const OwnedInstance importer(OpenFirstMatchingInstance(graphicImporterType, jpegType));
    ASSERT_EQ(inFile ? GraphicImporterSetDataFile(importer, &file)
                     : GraphicImporterSetDataHandle(importer, data),
              0);
    // Limits are positions in the data, not a start and a length. A file may name an end far
    // beyond its own.
    GraphicImporterSetDataLimits(importer, 100, inFile ? UINT32_MAX : end);
    EXPECT_EQ(largestDifference(shownBy(importer), wanted), 0);
    FileSpec named;
    Handle held = nullptr;
    // The importer can name just the kind of source it was given, and a handle comes back as the
    // same handle, not as a copy.
    EXPECT_EQ(GraphicImporterGetDataFile(importer, &named), inFile ? noError : parameterError);
    EXPECT_EQ(GraphicImporterGetDataHandle(importer, &held), inFile ? parameterError : noError);
    EXPECT_TRUE(inFile ? named.path() == file.path() : held == data);
  }
}

TEST_F(Importers, DescribeOnlyWhatCanBeDrawn) {
  const std::string jpeg = jpegFile(24, 16);
  // Start of the frame header. Its precision is at 4, its height at 5 and 6 and its width at 7 and
  // 8, each high byte first, which is what the changes below aim at.
  const std::size_t frame = jpeg.find("\xFF\xC0");
  const auto changed = [&](std::size_t at, std::size_t removed, const std::string& bytes) {
    return std::string(jpeg).replace(at, removed, bytes);
  };
  const auto storeRgb = [](jpeg_compress_struct& writer) { jpeg_set_colorspace(&writer, JCS_RGB); };
  // An application segment whose length of 0xEA62 = 60002 counts its own two bytes and the 60000
  // zeros. One or two of them push the frame header far into the file.
  const std::string filler = "\xFF\xE1\xEA\x62"s + std::string(60000, 0);
  const struct {
    std::string file;
    // Density may be given per centimetre, as with unit 2: 28 of those are 71.12 per inch, so 71
    // is expected. A single component is described with depth 40.
    int depth, dotsPerInch;  // 0: refused
  } cases[] = {
      {jpeg, 24, 72},
      {jpegFile(24, 16, {.sampling = {0x11}}), 40, 72},
      {changed(13, 5, "\2\0\x1C\0\x38"s), 24, 71},
      {changed(20, 0, filler), 24, 72},
      {changed(20, 0, filler + filler), 24, 72},
      {changed(20, 0, std::string(110'000, 0)), 0, 0},  // between the segments
      {jpegFile(24, 16, {.adjust = storeRgb}), 0, 0},
      {changed(20, 0, "\xFF\xFE\0\1"s), 0, 0},
      {changed(18, 2, "\1\1"), 0, 0},  // a thumbnail that isn't there
      {changed(frame + 4, 1, "\x0C"), 0, 0},
      {changed(frame + 1, 1, "\xC9"), 0, 0},
      {changed(frame + 5, 1, "\x80"), 0, 0},  // higher, or wider, than a description can say
      {changed(frame + 7, 1, "\x80"), 0, 0},
      {jpeg.substr(0, frame + 6), 0, 0},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    ImageDescription** description = nullptr;
    // A refusal shows as badCodecDataError when the description is asked for.
    ASSERT_EQ(GraphicImporterGetImageDescription(importerOf(each.file), &description),
              each.depth ? noError : badCodecDataError);
    if (each.depth != 0) {
      EXPECT_EQ((*description)->depth, each.depth);
      EXPECT_EQ((*description)->horizontalResolution / fixedOne, each.dotsPerInch);
    }
    DestroyHandle(asHandle(description));
  }
}

/// Takes what its list names. Its data says "loop" to name itself.
struct Listing {
  // Does the actual reading for this importer, which has no data handling of its own.
  OwnedInstance delegate{OpenFirstMatchingInstance(graphicImporterType, graphicImporterType)};
  std::int32_t list(AtomContainer* out) {
    AtomContainerNew(out);
    // One atom lists two extensions, separated by a comma; the 11 is the length of that text.
    return AtomInsertChild(*out, rootAtom, "ext "_4cc, 1, 0, 11, "abc,longest", nullptr);
  }
  // For data that starts with l it hands back its own data reference, so whoever follows it would
  // come to the same file again. Other data gets unimplementedError, which means there is nowhere
  // else to go.
  std::int32_t redirect(Handle* reference, FourCharacterCode* type) {
    // Stays 0 if reading fails, which counts as no redirection.
    char first = 0;
    GraphicImporterReadData(delegate, &first, 0, 1);
    return first == 'l' ? GraphicImporterGetDataReference(delegate, reference, type)
                        : unimplementedError;
  }
  using Table =
      ComponentSelectorTable<Listing, 1, Answers<GraphicImporterGetMimeTypeList, &Listing::list>,
                             Answers<GraphicImporterGetRedirection, &Listing::redirect>>;
};

TEST_F(Importers, AreFoundByNameOrContents) {
  // Subtypes have four characters, so the extension is filled up with spaces, and a.xy must match
  // in spite of its small letters.
  add({graphicImporterType, "XY  "_4cc, 0, importerByExtension | importerHasMimeTypes},
      Listing::Table::answer);
  for (const char* name : {"a.xy", "a.ABC", "a.longest"})
    EXPECT_NE(importerOf("data", name), 0) << name;
  // A listed extension must match in full; ab is merely the start of abc.
  EXPECT_EQ(importerOf("data", "a.ab"), 0);
  // Following the redirection to itself must come to an end, and then without an importer.
  EXPECT_EQ(importerOf("loop", "b.xy"), 0);
  // The name says nothing here, so the importer could be found only through the contents, which
  // this flag leaves unread.
  EXPECT_EQ(importerOf(jpegFile(8, 8), "a.dat", findWithoutValidating), 0);

  const OwnedInstance importer = importerOf("0123456789", "c.xy");
  char part[8] = {};
  GraphicImporterSetDataLimits(importer, 2, 6);
  // Position 1 counts from the lower limit, so reading starts at 3 and meets the limit at 6. The
  // three bytes before it are still delivered, and the zeros in part end the string.
  EXPECT_EQ(GraphicImporterReadData(importer, part, 1, 7), endOfFileError);
  EXPECT_STREQ(part, "345");
}

TEST_F(Importers, HaveTheirListsJoined) {
  // Both importers answer with the same atom and the same id of 1.
  for (const FourCharacterCode subtype : {"one "_4cc, "two "_4cc})
    add({graphicImporterType, subtype, 0, importerHasMimeTypes}, Listing::Table::answer);
  AtomContainer all = nullptr;
  ASSERT_EQ(ImageFileGetMimeTypeList(add({movieImporterType}, EatGraphicComponentDispatch), &all),
            0);
  // The second list must have been given a new id when joined, or one would hide the other.
  for (const AtomId id : {1, 2})
    EXPECT_NE(AtomFindChildById(all, rootAtom, "ext "_4cc, id, nullptr), 0);
  AtomContainerDispose(all);
}

TEST_F(Importers, MakeATrackOfNumberedFiles) {
  const ComponentReference component =
      add({movieImporterType, graphicImporterType}, EatGraphicComponentDispatch);
  // The first three belong together, in this order: 2, 7 and 10, whatever their case, leading
  // zeros or gaps. The fourth has another extension and the fifth another name.
  const char* const names[] = {"IMG2.JPG", "img007.jpg", "img10.jpg", "img3.txt", "other4.jpg"};
  // Each file shows another scene, so its bytes tell which one became a sample.
  for (int i = 0; i < 5; ++i) folder.write(names[i], jpegFile(24, 16, {}, i));
  const OwnedInstance importer(OpenComponentInstance(component)),
      configured(OpenComponentInstance(component));
  const FileSpec file = folder.spec("img007.jpg");
  const OwnedMovie movie(MovieNew(0));
  Track track = nullptr;
  TimeValue added = 0;
  std::uint32_t flags = 0;
  ASSERT_EQ(MovieImportFromFile(importer, &file, movie, nullptr, &track, 0, &added, 0, &flags), 0);
  // Sequences are not enabled yet, so the chosen file alone is imported.
  EXPECT_EQ(added, 40);

  AtomContainer settings = nullptr;
  ImageFileSetSampleDuration(configured, 1, 30);
  ImageFileSetSequenceEnabled(configured, 1);
  ASSERT_EQ(ImageFileGetSettings(configured, &settings), 0);
  // The settings are made in one instance and carried to another, so the import below shows that
  // the container holds both the duration and the sequence.
  ASSERT_EQ(ImageFileSetSettings(importer, settings), 0);
  AtomContainerDispose(settings);
  ASSERT_EQ(MovieImportFromFile(importer, &file, movie, nullptr, &track, 100, &added, 0, &flags),
            0);
  // Three images of 1/30 second add 20 units each.
  EXPECT_EQ(added, 60);
  // Samples begin at the insertion time of 100 and follow at 120 and 140, each with the unchanged
  // bytes of its file.
  for (int i = 0; i < 3; ++i)
    EXPECT_TRUE(sampleAt(track, 100 + 20 * i) == folder.read(names[i])) << i;

  // A file that fits the numbering but holds no image makes the whole import fail. The track count
  // shows that nothing is left behind, as the two earlier imports made one track each.
  folder.write("img11.jpg", "no image");
  EXPECT_EQ(MovieImportFromFile(importer, &file, movie, nullptr, &track, 0, &added, 0, &flags),
            noComponentError);
  EXPECT_EQ(MovieGetTrackCount(movie), 2);
}

/// A client may also answer some requests itself.
Word answerVersionAndPassOn(const ComponentParamBlock* request, Word storage) {
  // Everything but the version request goes on with the storage unchanged, so the real importer
  // runs behind another entry point.
  return request->selector == VersionRequest.selector
             ? 1
             : EatGraphicComponentDispatch(request, storage);
}

TEST_F(Importers, GoOnWhateverTheirProgressProcedureAsksInVain) {
  folder.write("a.jpg", jpegFile(24, 16));
  const FileSpec file = folder.spec("a.jpg"), film = folder.spec("a.mov");
  // Looks for an item that isn't there while the import is running. That error belongs to the
  // procedure and must not become the result of the import.
  const auto ask = [](Movie movie, std::int16_t, std::int16_t, FixedPoint, Word) {
    EXPECT_EQ(UserDataGetItem(MovieGetUserData(movie), nullptr, "none"_4cc, 1),
              userDataNotFoundError);
    return noError;
  };
  const ComponentReference importer =
      add({movieImporterType, graphicImporterType}, EatGraphicComponentDispatch);
  EXPECT_EQ(ImportFileAsMovieFile(&file, &film, 0, 0, nullptr, 0, importer, ask, 0), noError);
}

TEST_F(Importers, KeepOthersOutWhileTheirProgressProcedureWaits) {
  // Tries to dispose of the movie from a second thread while the import is still in its progress
  // procedure.
  struct Other {
    Movie movie = MovieNew(0);
    std::thread thread;
    bool begun = false;

    // Static, because a progress procedure is a plain function; its object comes back through the
    // reference.
    static ErrorCode wait(Movie, std::int16_t, std::int16_t, FixedPoint, Word reference) {
      auto& self = *fromWord<Other*>(reference);
      // The procedure may be called several times, but the thread is started once: assigning to a
      // thread that has not been joined would end the program.
      if (std::exchange(self.begun, true)) return noError;
      std::latch begins{1};
      self.thread = std::thread([&] {
        begins.count_down();
        MovieDispose(self.movie);
      });
      // Returns when the other thread is running, and the delay then gives it time to reach the
      // disposal while this procedure has not yet returned.
      begins.wait();
      DelayTicks(2, nullptr);
      return noError;
    }
  };
  folder.write("a.jpg", jpegFile(24, 16));
  const FileSpec file = folder.spec("a.jpg");
  // Runs once with the importer's own entry and once behind the client's, as the protection must
  // not depend on which one was registered.
  for (const ComponentRoutine entry : {EatGraphicComponentDispatch, answerVersionAndPassOn}) {
    Other other;
    const OwnedInstance importer(
        OpenComponentInstance(add({movieImporterType, graphicImporterType}, entry)));
    MovieImportSetProgressProc(importer, Other::wait, toWord(&other));
    // Succeeds only if the movie survives until the import has finished with it.
    EXPECT_EQ(
        MovieImportFromFile(importer, &file, other.movie, nullptr, nullptr, 0, nullptr, 0, nullptr),
        0);
    // Joined after the import, not within the procedure, which would wait for a thread that is
    // itself kept waiting. It must come before other is destroyed.
    other.thread.join();
  }
}

}  // namespace
}  // namespace lumenfold
