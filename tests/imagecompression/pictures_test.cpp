// Images in pictures: playing them, rewriting pictures and picture files, thumbnails.

#include "support/pictures.h"

#include <gtest/gtest.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/platform/clock.h>

#include <cerrno>

#include "images.h"
#include "support/coded_films.h"
#include "support/picture_walker.h"
#include "support/run_length_extension.h"
#include "support/temporary_folder.h"

namespace {

// Rectangles are written top, left, bottom, right, so this is 320 wide and 240 high.
constexpr Rectangle large{0, 0, 240, 320};
constexpr RGBTriple red{0xFFFF, 0, 0};

struct Photo : ImageWorld {
  // Right and bottom serve as width and height, so size has to begin at 0, 0.
  explicit Photo(const Rectangle& size = frame) : ImageWorld(32, size.right, size.bottom) {
    storeImage(photograph(size.right, size.bottom), map());
  }
  // Draws through the current port, which is what lets a picture record it. The copy is scaled if
  // to differs in size from the photo.
  void copyTo(const Rectangle& to) const {
    TransferBits(&port->bitmap, &GetCurrentPort(nullptr)->bitmap, &bounds, &to, sourceCopy,
                 nullptr);
  }
};

struct CodedPhoto {
  explicit CodedPhoto(FourCharacterCode type, const Rectangle& size = frame)
      : maker(type, size.right, size.bottom),
        data(maker.add(photograph(size.right, size.bottom))) {}
  void draw(const TransformMatrix* matrix = nullptr, ScanRegion** mask = nullptr,
            PixelMap** matte = nullptr) const {
    EXPECT_EQ(DrawImageWithMatrixAndMatte(data.data(), maker.description,
                                          GetCurrentPort(nullptr)->color.map, nullptr, matrix,
                                          sourceCopy, mask, matte, nullptr, highQuality,
                                          CodecChoiceAny, 0, nullptr, nullptr),
              0);
  }
  // Has to stay ahead of data: members are initialised in the order of their declaration, and data
  // comes from maker.add.
  FilmMaker maker;
  std::vector<std::uint8_t> data;
};

/// The component video compressor under another name, and so much slower at each request.
struct BorrowedCompressor : TestCodec {
  explicit BorrowedCompressor(FourCharacterCode type, std::uint32_t milliseconds = 0)
      : TestCodec(100, type, compressorType) {
    // Takes over the real compressor's description of itself, so that callers see the same
    // abilities under the new type.
    CodecGetInfo(real, &info);
    otherwise = [this, milliseconds](const ComponentParamBlock& request) {
      // Moves the clock on instead of sleeping, so time limits run out without the test having to
      // wait.
      platform::putClockForward(milliseconds);
      return DelegateComponentCall(&request, real);
    };
  }
  ~BorrowedCompressor() { CloseComponentInstance(real); }
  const InstanceReference real = OpenFirstMatchingInstance(compressorType, "yuv2"_4cc);
};

// The scenes draw this after an image, to show that what follows the image is still played. The
// pen goes back to black because a coloured one would tint later copies.
void paintDot() {
  constexpr Rectangle dot{20, 20, 40, 50};
  SetForegroundRGB(&red);
  PaintOvalShape(&dot);
  SetForeColorConstant(blackColor);
}

// Gives each scene a new canvas as its port, so two results can be compared without traces of
// earlier drawing. The pixels are read before the canvas goes away.
TestImage drawn(const std::function<void()>& draw, const Rectangle& bounds = frame) {
  Canvas canvas(32, bounds);
  draw();
  return imageOf(**canvas.port()->color.map);
}

TestImage played(RecordedPicture** picture, const Rectangle& bounds = frame, ErrorCode result = 0) {
  return drawn(
      [&] {
        PlayPictureInRect(picture, &bounds);
        // Asked right after playing and inside the scene, before other drawing can change the
        // error. A test that plays a damaged picture passes the error it expects as result.
        EXPECT_EQ(GetDrawingError(), result);
      },
      bounds);
}

// Joins the data of the opcodes with this number in the order they occur. The tests take an empty
// result to mean that the picture has none.
std::string opcodesOf(RecordedPicture** picture, unsigned wanted) {
  std::string data;
  for (const PictureOpcode& each : PictureWalker(bytesOf(picture)).opcodes)
    if (each.opcode == wanted) data += each.data;
  return data;
}

class Pictures : public testing::Test {
 protected:
  // Runs before the members are destroyed, so the file is closed before its folder goes; file is
  // -1 if a test opened none.
  ~Pictures() override { CloseFileRef(file); }

  // Can be called again within a test: the old file is closed first, and the folder is emptied so
  // that neither a link nor another file of the last round remains. Picture files carry 512 bytes
  // ahead of the picture, which pictureInFile skips again.
  void openFileWith(const std::string& picture) {
    if (file != -1) CloseFileRef(file);
    std::filesystem::remove_all(folder.host(""));
    folder.write("picture", std::string(512, 'x') + picture);
    const FileSpec spec = folder.spec("picture");
    ASSERT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file), 0);
  }
  std::string pictureInFile() const { return folder.read("picture").substr(512); }

  Canvas recorder{32};
  // The object is const but its handle is not: the calls under test write the new picture into it.
  const Picture result{std::string()};
  const TemporaryFolder folder;
  FileReference file = -1;
};

TEST_F(Pictures, PlayImagesAsTheyWereDrawn) {
  registerRunLengthCodec();
  const CodedPhoto coded("cvid"_4cc);
  const Photo photo;
  const ImageWorld matte(8, 80, 60);
  // The first half of the bytes is the upper 30 of the 60 rows, so the matte is 255 there and
  // differs below.
  std::ranges::fill(matte.bytes().first(matte.bytes().size() / 2), 255);
  ScanRegion** const mask = NewEmptyRegion();
  SetRegionToRectCoordinates(mask, 5, 7, 61, 43);
  TransformMatrix mirror = identityMatrix;
  // Maps x to 80 - x: column 10 goes to 70, and the mirrored image covers the same 80 columns as
  // before.
  mirror.m[0][0] = -fixedOne;
  mirror.m[2][0] = 80 * fixedOne;
  const std::pair<unsigned, std::function<void()>> cases[] = {
      {0x8200, [&] { coded.draw(); }},
      {0x8200, [&] { coded.draw(&mirror, mask); }},
      {0x8200, [&] { coded.draw(nullptr, nullptr, matte.handle()); }},
      {0x8201,
       [&] {
         // Here the source is a plain pixel map and not compressed data, so the picture has to
         // record it under the other opcode, 0x8201.
         CallImageDrawingProc(*photo.handle(), &frame, &mirror, sourceCopy, mask, nullptr, nullptr,
                              0);
       }},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    // The comma runs both: the image first, then the dot, which has to survive the opcode ahead of
    // it.
    const auto scene = [&] { each.second(), paintDot(); };
    const Picture picture(scene);
    EXPECT_NE(opcodesOf(picture.handle, each.first), "");
    EXPECT_EQ(largestDifference(played(picture.handle), drawn(scene)), 0);
  }
  DisposeRegionHandle(mask);
}

TEST_F(Pictures, DrawWhatFollowsAnImageOnlyInItsPlaceAndRefuseDamage) {
  const CodedPhoto coded("cvid"_4cc);
  const std::string recorded = bytesOf(Picture([&] { coded.draw(); }).handle);
  // Offsets into the image's opcode: the length is at 2, the version at 6, the mask at 70 and the
  // image description at 74. Within the description the type is at 4 and the data size at 44. The
  // cases below damage these fields one at a time.
  const std::size_t opcode = recorded.find("\x82\x00"_bytes), description = opcode + 74;
  const std::string start = recorded.substr(0, recorded.size() - 4), end = "\0\xFF"_bytes;
  // Opcode 0x31 paints the rectangle 0, 0, 60, 80, which is the whole frame, so a black result
  // tells that this was played.
  const std::string paintAll = "\0\x31\0\0\0\0\0\x3C\0\x50"_bytes;
  // The opcode 7 with its operand is what makes the paint a fallback that is skipped once the
  // image is drawn. The case that leaves it out paints black over the image.
  const std::string withFallback = start + "\0\x07\0\xAE\0\x0A"_bytes + paintAll + end;
  // Overwrites as many bytes as it is given and moves nothing, so the offsets above stay valid and
  // just one field is wrong.
  const auto changed = [&](std::size_t at, const std::string& bytes) {
    return std::string(withFallback).replace(at, bytes.size(), bytes);
  };
  const std::string row = "\0\0\0\0\0\1\0\x40"_bytes;  // 64 black pixels, stretched over all
  // The row is given twice, as bounds and as source, followed by the frame as destination. Its
  // data are two packed bytes: 0xF9 stands for eight copies of the next byte, 0xFF, which is 64
  // set bits. The last zero keeps the length even.
  const std::string packedBits =
      "\0\x98\0\x08"_bytes + row + row + paintAll.substr(2) + "\0\0\2\xF9\xFF\0"_bytes;
  const TestImage image = drawn([&] { coded.draw(); }), white = drawn([] {}),
                  black = drawn([] { PaintRectangle(&frame); });
  // The three outcomes tell the paths apart: image means the codec drew, black that the fallback
  // did, and white that neither did. shows is a reference, so these images have to outlive the
  // table.
  const struct {
    std::string picture;
    const TestImage& shows;
    ErrorCode error;
  } cases[] = {
      {withFallback, image, 0},
      {start + end, image, 0},
      {start + packedBits + end, image, 0},
      {(start + packedBits + end).replace(description + 4, 4, "none"), black, noCodecError},
      {changed(opcode + 1, "\2"), image, 0},
      {start + paintAll + end, black, 0},
      {changed(description + 4, "none"), black, noCodecError},
      {changed(opcode + 6, "\0\1"_bytes), white, 0},            // a later version
      {changed(opcode + 6, "\xFF\xFF"), black, 0},              // one without a fallback
      {changed(description + 44, "\0\0\0\0"_bytes), image, 0},  // the data is the rest
      {changed(description + 44, "\0\1"_bytes), white, parameterError},
      {changed(description, "\0\0\0\x55"_bytes), white, parameterError},
      {changed(opcode + 2, "\0\0\0\x40"_bytes), white, parameterError},
      {changed(opcode + 70, "\x7F"), white, parameterError},  // the mask
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    EXPECT_EQ(
        largestDifference(played(Picture(each.picture).handle, frame, each.error), each.shows), 0);
  }
}

/// Its unknown type is uncompressed data under another name.
struct Renamer {
  std::int32_t begin(ImageDescription** source, ImageDescription*** out, const void*,
                     std::int32_t) {
    *out = source;
    // Replaces the handle in out by a copy, which is why out is set to the source first. Without
    // the copy the next line would change the type in the caller's own description.
    CloneHandleInPlace(reinterpret_cast<Handle*>(out));
    (**out)->codecType = rawCodecType;
    return 0;
  }
  // Hands back the caller's data without copying, so there is nothing to free and
  // TranscoderDisposeData can simply be accepted. The caller may pass no outSize.
  std::int32_t convert(const void* data, std::int32_t size, void** out, std::int32_t* outSize) {
    *out = const_cast<void*>(data);
    if (outSize) *outSize = size;
    return 0;
  }
  using Table = ComponentSelectorTable<Renamer, 1, Answers<TranscoderBegin, &Renamer::begin>,
                                       Answers<TranscoderConvert, &Renamer::convert>,
                                       Accepts<TranscoderDisposeData>, Accepts<TranscoderEnd>>;
};

TEST_F(Pictures, ShowAnUnknownTypeThroughATranscoder) {
  const CodedPhoto coded(rawCodecType);
  std::string bytes = bytesOf(Picture([&] { coded.draw(); }).handle);
  const Picture picture(bytes.replace(bytes.find("raw "), 4, "odd!"));
  // Before the transcoder is registered the same picture must fail, which shows that the later
  // success is the transcoder's doing.
  played(picture.handle, frame, noCodecError);
  const ComponentDescription kind{transcoderType, "odd!"_4cc, rawCodecType};
  const ComponentReference transcoder =
      RegisterComponentEntry(&kind, Renamer::Table::answer, 0, nullptr, nullptr, nullptr);
  EXPECT_EQ(largestDifference(played(picture.handle), photograph(80, 60)), 0);
  // Takes the entry out again, so that later tests do not find a transcoder for this type.
  EXPECT_EQ(UnregisterComponentEntry(transcoder), 0);
}

TEST_F(Pictures, AreCompressedAndExpandedAgain) {
  const Photo photo;
  // As large as frame, 80 by 60, but away from the origin, so the rewritten picture has to keep
  // its own frame to play in the right place.
  constexpr Rectangle elsewhere{100, 200, 160, 280};
  const Picture plain(
      [&] {
        photo.copyTo(elsewhere);
        MovePenTo(210, 120);
        DrawStringNative(CountedString("caption"));
      },
      elsewhere);
  ASSERT_EQ(RecompressPicture(plain.handle, result.handle, highQuality, "cvid"_4cc), 0);
  EXPECT_LT(bytesOf(result.handle).size(), bytesOf(plain.handle).size() / 2);
  EXPECT_NE(bytesOf(result.handle).find("caption"), std::string::npos);
  EXPECT_GT(psnr(played(result.handle), photo.image()), 26);

  const Picture other{std::string()};
  ASSERT_EQ(RecompressPicture(result.handle, other.handle, lowQuality, "yuv2"_4cc), 0);
  // Without the request to compress again, images that are already compressed pass through byte
  // for byte, whatever type is asked for. The next call sets that flag to 1, and then the type
  // does change.
  EXPECT_EQ(opcodesOf(other.handle, 0x8200), opcodesOf(result.handle, 0x8200));
  ASSERT_EQ(RecompressPictureWithOptions(result.handle, other.handle, 0, nullptr, lowQuality, 0, 1,
                                         nullptr, "yuv2"_4cc, CodecChoiceAny),
            0);
  EXPECT_NE(opcodesOf(other.handle, 0x8200).find("yuv2"), std::string::npos);
  EXPECT_GT(psnr(played(other.handle), photo.image()), 24);
  // A codec type of 0 expands the images: no compressed opcode may be left, and the pixels must be
  // those the compressed picture showed.
  for (const std::int16_t dither : {std::int16_t{0}, alwaysDither}) {
    ASSERT_EQ(RecompressPictureWithOptions(result.handle, other.handle, 0, nullptr, 0, dither, 0,
                                           nullptr, 0, 0),
              0);
    EXPECT_EQ(opcodesOf(other.handle, 0x8200), "");
    EXPECT_EQ(largestDifference(played(other.handle), played(result.handle)), 0);
  }

  EXPECT_EQ(RecompressPicture(plain.handle, other.handle, 0, "jpeg"_4cc), noCodecError);
  EXPECT_EQ(RecompressPicture(Picture(std::string(10, 0)).handle, other.handle, 0, "cvid"_4cc),
            parameterError);
  EXPECT_EQ(RecompressPictureWithOptions(plain.handle, other.handle, 41, nullptr, 0, 0, 0, nullptr,
                                         "cvid"_4cc, 0),
            parameterError);
}

TEST_F(Pictures, LoseNothingToALosslessCodec) {
  registerRunLengthCodec();
  const CodedPhoto coded("cvid"_4cc);
  const Photo photo;
  const ImageWorld indexed(8, 80, 60);
  // Part and place are both 61 wide and 47 high, so the copy moves the pixels without scaling
  // them.
  constexpr Rectangle part{3, 5, 50, 66}, place{8, 11, 55, 72};
  TransferBits(&photo.port->bitmap, &indexed.port->bitmap, &frame, &frame, sourceCopy, nullptr);
  // A quarter turn: x becomes 70 - y and y becomes x, so the corner 80, 60 goes to 10, 80. The
  // turned image is 80 high and runs past the 60 rows of the frame.
  const TransformMatrix turned{{{0, fixedOne, 0}, {-fixedOne, 0, 0}, {70 * fixedOne, 0, 1 << 30}}};
  const TransformMatrix half = matrixBetween(frame, {30, 0, 60, 40});
  const std::function<void()> scenes[] = {
      [&] { coded.draw(&turned); },
      [&] {
        CallImageDrawingProc(*photo.handle(), &part, &turned, sourceCopy, nullptr, nullptr, nullptr,
                             0);
      },
      [&] {
        TransferBits(&indexed.port->bitmap, &recorder.port()->bitmap, &part, &place, sourceCopy,
                     nullptr);
      },
      [&] {  // the pen tints what is copied, but no image
        SetForegroundRGB(&red);
        photo.copyTo(part);
        coded.draw(&half);
        SetForeColorConstant(blackColor);
      },
  };
  for (const auto& scene : scenes) {
    SCOPED_TRACE(&scene - scenes);
    const Picture picture(scene);
    ASSERT_EQ(RecompressPictureWithOptions(picture.handle, result.handle, 0, nullptr,
                                           losslessQuality, 0, 1, nullptr, "rle "_4cc, 0),
              0);
    EXPECT_NE(opcodesOf(result.handle, 0x8200).find("rle "), std::string::npos);
    EXPECT_EQ(largestDifference(played(result.handle), played(picture.handle)), 0);
  }
}

TEST_F(Pictures, KeepTheAlphaOfTheirImages) {
  const Photo photo;
  for (std::size_t i = 0; i < photo.bytes().size(); i += 4)
    photo.bytes()[i] = static_cast<std::uint8_t>(i / 4 % 80 * 3);
  const Still image(photo.handle(), rawCodecType, 32);
  for (const Rectangle& place : {frame, Rectangle{5, 7, 35, 47}}) {
    const auto scene = [&] {
      // Paints rows 10 to 49 black and leaves the others white, so a lost or altered alpha shows
      // against both.
      constexpr Rectangle ground{10, 0, 50, 80};
      PaintRectangle(&ground);
      image.draw(place, straightAlphaMode);
    };
    const Picture picture(scene);
    const TestImage atOnce = drawn(scene);
    EXPECT_EQ(played(picture.handle), atOnce);
    // Even cvid, asked to compress again, has to give exactly the same pixels, so an image with
    // alpha must lose nothing on any of these ways.
    const std::pair<FourCharacterCode, std::int16_t> ways[] = {
        {0, 0}, {rawCodecType, 0}, {rawCodecType, 1}, {"cvid"_4cc, 0}, {"cvid"_4cc, 1}};
    for (const auto& [type, compressAgain] : ways) {
      ASSERT_EQ(RecompressPictureWithOptions(picture.handle, result.handle, 0, nullptr, highQuality,
                                             0, compressAgain, nullptr, type, 0),
                0);
      EXPECT_EQ(played(result.handle), atOnce) << type << ' ' << compressAgain;
    }
  }
}

TEST_F(Pictures, StopBeingRewrittenWhenTheCallerCancels) {
  // Static because the progress procedure is a plain function and can capture nothing; rewrite
  // empties it before each run.
  static std::vector<int> heard;
  const Photo photo({0, 0, 10, 80});  // work that is half done already shows no progress
  const Picture picture([&] { photo.copyTo(photo.bounds), photo.copyTo(frame); });
  const BorrowedCompressor slow("slow"_4cc, 3000);
  const ProgressProcRecord progress{[](std::int16_t message, FixedPoint, Word cancels) {
                                      // Returns 1, which cancels, only for the update message and
                                      // only if the record's last field is not zero. The closing
                                      // message is still expected after that.
                                      heard.push_back(message);
                                      return ErrorCode{cancels && message == progressUpdate};
                                    },
                                    1};
  openFileWith(bytesOf(picture.handle));
  folder.write("other", "old");
  const FileSpec spec = folder.spec("other");
  FileReference other = 0;
  ASSERT_EQ(OpenFileSpecDataFork(&spec, FilePermission::readWrite, &other), 0);
  const auto rewrite = [&](FileReference into, std::int16_t depth, const ProgressProcRecord* with) {
    heard.clear();
    return RecompressPictureFileWithOptions(file, into, depth, nullptr, 0, 0, 0, with, "slow"_4cc,
                                            0);
  };
  for (const FileReference into : {file, other}) {
    EXPECT_EQ(rewrite(into, 0, &progress), codecCancelledError);
    EXPECT_EQ(heard, (std::vector<int>{progressOpen, progressUpdate, progressClose}));
  }
  // A cancelled rewrite leaves the picture as it was when source and target are one file, while a
  // separate target ends up empty.
  EXPECT_TRUE(pictureInFile() == bytesOf(picture.handle));
  EXPECT_EQ(folder.read("other"), "");
  // The slow compressor makes the default progress due as well. Its window has to be gone once the
  // call returns.
  EXPECT_EQ(rewrite(other, 0, defaultProgress()), 0);
  EXPECT_EQ(GetFrontWindow(), nullptr);
  EXPECT_EQ(rewrite(other, 41, nullptr), parameterError);
  EXPECT_EQ(folder.read("other"), "");
  CloseFileRef(other);
}

TEST_F(Pictures, KeepTheirResolution) {
  std::string bytes = bytesOf(Picture(paintDot).handle);
  // Halves the frame at offset 6 to 30 by 40 and sets both resolutions at offset 20 to 0x00900000,
  // which is 144 in 16.16 fixed point.
  bytes.replace(6, 4, "\0\x1E\0\x28"_bytes).replace(20, 8, "\0\x90\0\0\0\x90\0\0"_bytes);
  ASSERT_EQ(RecompressPicture(Picture(bytes).handle, result.handle, 0, "cvid"_4cc), 0);
  // Covers the frame and the header but leaves out the first two bytes, which hold the size and
  // may change.
  EXPECT_EQ(bytesOf(result.handle).substr(2, 38), bytes.substr(2, 38));
  EXPECT_EQ(largestDifference(played(result.handle), drawn(paintDot)), 0);
}

TEST_F(Pictures, LeaveTheOldOrTheNewFileWhateverFails) {
  const Photo photo;
  const Picture plain([&] { photo.copyTo(frame), paintDot(); });
  ASSERT_EQ(RecompressPicture(plain.handle, result.handle, normalQuality, "yuv2"_4cc), 0);
  // Each round makes a later file call fail, until a round ends without reaching the failing call.
  // That last round has to succeed, so each call of the rewrite has failed once.
  for (int step = 1;; ++step) {
    openFileWith(bytesOf(plain.handle));
    platform::failFileCall(step, EIO);
    const ErrorCode error = RecompressPictureFile(file, file, normalQuality, "yuv2"_4cc);
    const bool failed = platform::stopFailingFileCalls();
    // Goes by error and not by failed: if a call fails and the rewrite still reports success, the
    // new picture has to be there. The first two bytes, the size, are not compared.
    ASSERT_TRUE(pictureInFile().substr(2) ==
                bytesOf(error ? plain.handle : result.handle).substr(2))
        << step << ' ' << error;
    if (failed) continue;
    EXPECT_EQ(error, 0);
    break;
  }
}

TEST_F(Pictures, InAFileThatIsOpenTwiceAreNotOverwrittenWhileTheyAreRead) {
  const Photo photo;
  const Picture plain([&] { photo.copyTo(frame), paintDot(); });
  ASSERT_EQ(RecompressPicture(plain.handle, result.handle, normalQuality, "yuv2"_4cc), 0);
  // The second reference opens the file by its own name and then through a link, so comparing
  // names or reference numbers is not enough to notice that source and target are the same.
  for (const char* name : {"picture", "link"}) {
    openFileWith(bytesOf(plain.handle));
    std::filesystem::create_symlink("picture", folder.host("link"));
    const FileSpec spec = folder.spec(name);
    FileReference again = 0;
    ASSERT_EQ(OpenFileSpecDataFork(&spec, FilePermission::read, &again), 0);
    EXPECT_EQ(RecompressPictureFile(again, file, normalQuality, "yuv2"_4cc), 0);
    CloseFileRef(again);
    EXPECT_TRUE(pictureInFile().substr(2) == bytesOf(result.handle).substr(2)) << name;
  }
}

TEST_F(Pictures, BringNoCodeWithTheirFile) {
  struct {
    ComponentDescription description{"test"_4cc};
    char rest[24] = {};
  } record;
  openFileWith(bytesOf(Picture(paintDot).handle));
  const FileSpec spec = folder.spec("picture");
  CreateResourceFileFromSpec(&spec, 0, 0, 0);
  const ResourceFileRef resources = OpenResourceFileFromSpec(&spec, FilePermission::readWrite);
  Handle resource = nullptr;
  NewHandleFromBytes(&record, &resource, sizeof record);
  AddResourceToCurrentFile(resource, "thng"_4cc, 128, nullptr);
  // Writes the resource to disk before the picture is drawn, so that drawing could come across it.
  UpdateResourceFile(resources);
  EXPECT_EQ(DrawPictureFromFile(file, &frame, nullptr), 0);
  // The fields left at zero match anything, so this counts the components of type test.
  // Registering the file by hand afterwards finds one, which shows that the resource was usable
  // all along.
  EXPECT_EQ(CountMatchingComponents(&record.description), 0);
  EXPECT_EQ(RegisterComponentResourceFile(resources, 0), 1);  // it could have been
  DestroyComponentEntry(FindNextMatchingComponent(0, &record.description));
  CloseResourceFile(resources);
}

TEST(ColorTables, AreGreyOnlyWhenTheirLastEntryIsToo) {
  ColorLookupTable** const colors = GetColorTableResource(1);
  (*colors)->seed = 1000;
  EXPECT_TRUE(ColorTableIsGrey(colors));
  (*colors)->entries[(*colors)->lastIndex].color = red;
  EXPECT_FALSE(ColorTableIsGrey(colors));
  DisposeColorTable(colors);
}

TEST_F(Pictures, StreamWhenMemoryIsScarce) {
  const ScarceMemory little(8'000'000);
  const CodedPhoto coded(rawCodecType, large);
  const Photo photo(large);
  for (const bool compressed : {true, false}) {
    SCOPED_TRACE(compressed);
    // The comma binds more loosely than the choice, so the dot is painted after either kind of
    // image.
    const Picture picture([&] { compressed ? coded.draw() : photo.copyTo(large), paintDot(); },
                          large);
    const TestImage whole = played(picture.handle, large);
    const auto fromFile = [&](std::int32_t memory, ErrorCode error) {
      return drawn(
          [&] {
            // Set inside the scene, after drawn has made its canvas, so the limit bears on the
            // drawing and not on the test's own 320 by 240 pixels, which take 307,200 bytes at
            // four bytes each.
            const ScarceMemory scarce(memory);
            EXPECT_EQ(DrawPictureFromFile(file, &large, nullptr), error);
          },
          large);
    };
    openFileWith(bytesOf(picture.handle));
    EXPECT_EQ(
        largestDifference(drawn([&] { DrawPictureFromFile(file, &large, nullptr); }, large), whole),
        0);
    EXPECT_EQ(largestDifference(fromFile(120'000, 0), whole), 0);
    {
      // The block ends the limit before the result is read back and played.
      const ScarceMemory scarce(250'000);
      EXPECT_EQ(RecompressPictureFile(file, file, normalQuality, "yuv2"_4cc), 0);
    }
    // The rewrite may leave no temporary file beside the picture.
    EXPECT_EQ(folder.count(), 1u);
    EXPECT_GT(psnr(played(Picture(pictureInFile()).handle, large), whole), 30);
    // Cuts the picture short. Only the error counts here, so the image that fromFile returns is
    // dropped.
    openFileWith(bytesOf(picture.handle).substr(0, 100'000));
    fromFile(120'000, endOfFileError);
  }
}

// Draws the same picture in two ways, trimmed to a region and through an equal clip region, and
// wants no pixel to differ. The region spans columns 11 to 46 and rows 13 to 40. The scene runs
// once, to record the picture.
void expectToLookClipped(const std::function<void()>& scene) {
  const Picture picture(scene);
  ScanRegion** const region = NewEmptyRegion();
  SetRegionToRectCoordinates(region, 11, 13, 47, 41);
  const TestImage trimmed = drawn(
      [&] { EXPECT_EQ(DrawPictureInsideRegion(picture.handle, &frame, region, 0, nullptr), 0); });
  EXPECT_EQ(largestDifference(trimmed, drawn([&] {
                                SetPortClipRegion(region),
                                    PlayPictureInRect(picture.handle, &frame);
                              })),
            0);
  DisposeRegionHandle(region);
}

TEST_F(Pictures, InsideARegionLookClipped) {
  const CodedPhoto coded("cvid"_4cc);
  const Photo photo({0, 0, 20, 20});
  expectToLookClipped([&] {
    coded.draw();
    photo.copyTo({0, 0, 20, 20});
    ScanRegion** const box = NewEmptyRegion();
    SetRegionToRectCoordinates(box, 30, 30, 75, 55);
    FrameRegion(box);
    DisposeRegionHandle(box);
    paintDot();
  });
  // The first place shrinks the image to half, and the second doubles it to 160 by 120, well past
  // the frame.
  for (const Rectangle& place : {rectAt(10, 0, 40, 30), rectAt(0, 0, 160, 120)}) {
    const TransformMatrix scaled = matrixBetween(frame, place);
    expectToLookClipped([&] { coded.draw(&scaled); });
  }
  const ImageWorld matte(8, 80, 60);
  for (std::size_t i = 0; i < matte.bytes().size(); ++i) matte.bytes()[i] = i % 80 < 25 ? 255 : 0;
  const TransformMatrix mirror{{{-fixedOne, 0, 0}, {0, fixedOne, 0}, {80 * fixedOne, 0, 1 << 30}}};
  expectToLookClipped([&] { coded.draw(&mirror, nullptr, matte.handle()); });
  // A single pixel stretched to 15 by 15 crosses the region's corner at 11, 13, so there is no
  // whole source pixel to cut away.
  expectToLookClipped([] { Photo({0, 0, 1, 1}).copyTo({0, 0, 15, 15}); });
}

TEST_F(Pictures, InsideARegionAreTrimmedByACodecThatCan) {
  constexpr std::int16_t rowsCut = 8;
  const TestImage image = photograph(80, 60);
  const TestDescription description(testCodecType, 80, 60);
  description->dataSize = 4 * 80 * 60;
  TestCodec codec;
  int trims = 0;
  codec.otherwise = [&](const ComponentParamBlock& request) -> Word {
    // Tells the caller that trimming is the one extra request this codec takes; others get
    // badSelectorResult below.
    if (request.selector == CanDoRequest.selector)
      return request.arguments[0] == CodecTrimImage.selector;
    if (request.selector != CodecTrimImage.selector) return badSelectorResult;
    ImageDescription& trimmed = **fromWord<ImageDescription**>(request.arguments[0]);
    // Drops the first 8 of 60 rows, which leaves 52 rows and 16,640 bytes. The region begins at
    // row 13, so nothing visible is lost.
    trimmed.height -= rowsCut;
    trimmed.dataSize = 4 * 80 * trimmed.height;
    CopyBytes(&image.pixels[80 * rowsCut], fromWord<void*>(request.arguments[4]), trimmed.dataSize);
    // Moves the rectangle up with the rows, so that it still means the same pixels: what was row
    // 13 is now row 5.
    OffsetRectangle(fromWord<Rectangle*>(request.arguments[7]), 0, -rowsCut);
    return ++trims, noError;
  };
  expectToLookClipped([&] {
    DrawImageScaledToRect(image.pixels.data(), description, recorder.port()->color.map, nullptr,
                          &frame, sourceCopy, nullptr);
  });
  // Of the recording and the two drawings, just the one with the region may ask the codec to trim.
  EXPECT_EQ(trims, 1);
}

TEST_F(Pictures, AreDitheredOnlyAsTheCallerSays) {
  const Photo photo;
  const auto copy = [&](std::int16_t mode) {
    TransferBits(&photo.port->bitmap, &GetCurrentPort(nullptr)->bitmap, &frame, &frame, mode,
                 nullptr);
  };
  for (const bool dither : {true, false}) {
    // Records the opposite of what the caller will ask for, so the result can match only if the
    // caller's choice overrides the recorded mode.
    const Picture picture([&] { copy(dither ? sourceCopy : ditherCopy); });
    // Eight bits, because dithering has to show. copy draws into the current port, so it must run
    // before the second canvas is made.
    Canvas wanted(8);
    copy(dither ? ditherCopy : sourceCopy);
    Canvas canvas(8);
    EXPECT_EQ(DrawPictureInsideRegion(picture.handle, &frame, nullptr,
                                      dither ? alwaysDither : neverDither, nullptr),
              0);
    EXPECT_TRUE(canvas.pixels() == wanted.pixels());
  }
}

TEST_F(Pictures, HaveThumbnails) {
  constexpr Rectangle wide{0, 0, 40, 160}, small{0, 0, 20, 80};
  const Picture picture([&] { SetForegroundRGB(&red), PaintRectangle(&wide); }, wide);
  ASSERT_EQ(BuildPictureThumbnail(picture.handle, 0, result.handle, nullptr), 0);
  const std::string thumbnail = bytesOf(result.handle);
  // These bytes are the frame: 0x14 is 20 and 0x50 is 80, so 160 by 40 was halved with its
  // proportions kept.
  EXPECT_EQ(thumbnail.substr(2, 8), "\0\0\0\0\0\x14\0\x50"_bytes);
  EXPECT_EQ(played(result.handle, small).pixels, std::vector<std::uint32_t>(20 * 80, 0xFF0000));
  openFileWith(bytesOf(picture.handle));
  ASSERT_EQ(BuildPictureFileThumbnail(file, 0, result.handle, nullptr), 0);
  EXPECT_EQ(bytesOf(result.handle), thumbnail);

  const Photo photo;
  ASSERT_EQ(BuildPixMapThumbnail(photo.handle(), nullptr, 0, result.handle, nullptr), 0);
  // The photo is 80 by 60 already, so the thumbnail has to keep it pixel for pixel.
  EXPECT_EQ(largestDifference(played(result.handle), photo.image()), 0);
  EXPECT_EQ(BuildPictureThumbnail(picture.handle, 3, result.handle, nullptr), parameterError);
  // Refuses at every message, so the first one it hears cancels the work.
  const ProgressProcRecord stop{[](std::int16_t, FixedPoint, Word) { return ErrorCode{1}; }, 0};
  EXPECT_EQ(BuildPictureThumbnail(picture.handle, 0, result.handle, &stop), codecCancelledError);
}

TEST_F(Pictures, HaveCompressedThumbnailsWhereAClientBringsTheCodec) {
  const Photo photo({0, 0, 120, 160});
  ASSERT_EQ(BuildPixMapThumbnail(photo.handle(), nullptr, 16, result.handle, nullptr), 0);
  // Made while no borrowed compressor is registered, and kept as the measure for the compressed
  // thumbnail.
  const TestImage plain = played(result.handle);
  const BorrowedCompressor codec("rpza"_4cc);
  ASSERT_EQ(BuildPixMapThumbnail(photo.handle(), nullptr, 16, result.handle, nullptr), 0);
  std::string bytes = bytesOf(result.handle);
  ASSERT_NE(opcodesOf(result.handle, 0x8200), "");
  // The data under this name really come from the yuv2 compressor, so the type is put right in the
  // bytes before playing; a decompressor for rpza could not read them.
  EXPECT_GT(psnr(played(Picture(bytes.replace(bytes.find("rpza"), 4, "yuv2")).handle), plain), 30);
}

}  // namespace
