/*
 * Tests a JPEG and Motion JPEG decoder, and at the end an encoder, by drawing streams into
 * offscreen worlds and comparing pixels. Most tests build a stream with jpegOf, may alter its
 * bytes, and pass it to draw, which runs a whole sequence for a single frame; those that need
 * several frames or a scaling matrix keep a FilmPlayer instead. What is expected comes from
 * plain_jpeg::decode, from libjpeg, or from an unclipped drawing of the same stream. The byte
 * helpers in the second half cut streams into segments, so that they can be damaged or rewrapped
 * as Motion JPEG fields.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>
#include <lumenfold/platform/processor.h>

#include "codecs/jpeg/encoder.h"
#include "codecs/jpeg/plain_jpeg.h"
#include "support/coded_films.h"
#include "support/plain_pixels.h"

using namespace lumenfold;

namespace {

using Bytes = std::vector<std::uint8_t>;
using Extensions = std::vector<std::pair<FourCharacterCode, Bytes>>;
using Samplings = std::vector<int>;
// One number for each component: the high four bits are its factor across, the low four its factor
// down. In 0x21, 0x11, 0x11 the first component has twice the columns of the others and equally
// many rows.
const Samplings grey{0x11}, full{0x11, 0x11, 0x11}, halfAcross{0x21, 0x11, 0x11},
    quarter{0x22, 0x11, 0x11};

// What a call of draw may vary. The tests name only the members they change, and designated
// initialisers must keep the order of declaration.
struct Drawing {
  FourCharacterCode type = jpegType;
  FourCharacterCode format = pixelFormat::bgra;
  Extensions extensions;
  std::optional<Rectangle> clip;
  int loadSize = 0;  // not 0: through a data-loading procedure
  ErrorCode expected = noError;
};

/// Hands out a stream in pieces, each in a block of just its size.
struct PieceLoader {
  // Only a reference, so the stream must outlive the loader and the sequence that calls it.
  const Bytes& stream;
  // Offset in the stream of the first byte of piece.
  std::size_t start = 0;
  // One byte long at first, so that there is an address to start from before anything is loaded.
  // That byte is not part of the stream's progress: start moves only by how far the caller's
  // pointer has moved from it.
  Bytes piece{0};

  // On entry *data is how far the decoder has read in the current piece, and the next piece begins
  // exactly there. With a piece at offset 0 and a pointer 280 bytes into it, start becomes 280, so
  // bytes the decoder left unread in a piece of 300 are handed out again.
  static ErrorCode load(const std::uint8_t** data, std::int32_t count, Word refcon) {
    auto& self = *fromWord<PieceLoader*>(refcon);
    if (!data) return parameterError;
    // Has to come before piece is replaced, since the distance is only meaningful within the old
    // block.
    self.start += *data - self.piece.data();
    if (self.start >= self.stream.size()) return endOfFileError;
    // Zeros fill whatever the stream can't: with 50 bytes left and 300 asked for, the last 250 are
    // 0. The end of the file is reported only when no byte is left at all.
    Bytes next(count);
    std::copy_n(&self.stream[self.start], std::min(next.size(), self.stream.size() - self.start),
                next.begin());
    // Frees the old block, so pointers into it are dead from here on and the caller has to go on
    // from the new *data.
    self.piece = std::move(next);
    *data = self.piece.data();
    return noError;
  }
};

void extend(ImageDescription** description, const Extensions& extensions) {
  for (const auto& [type, bytes] : extensions) {
    const Handle data = AllocateHandle(static_cast<std::int32_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), static_cast<std::uint8_t*>(*data));
    AddDescriptionExtension(description, data, type);
    DestroyHandle(data);
  }
}

// Draws one frame in a world of its own and returns its pixels. Failures are recorded with EXPECT
// because the ASSERT macros need a function that returns void; a call therefore still returns an
// image when the frame was meant to fail.
TestImage draw(const Bytes& stream, int width, int height, const Drawing& how = {}) {
  ImageDescription** const description = describeJpeg(width, height, stream.size(), how.type);
  extend(description, how.extensions);
  const Rectangle bounds = TestImage(width, height).bounds();
  const plain::World world(how.format, bounds);
  // Gives pixels that the decoder leaves alone a known value; the clipped comparison counts on 0
  // outside the clip.
  PaintRectangle(&bounds);
  ScanRegion** const clip = NewEmptyRegion();
  if (how.clip) SetRegionToRect(clip, &*how.clip);
  ImageSequence sequence;
  EXPECT_EQ(StartDecompressionSequence(&sequence, description, world.port(), nullptr, nullptr,
                                       nullptr, sourceCopy, how.clip ? clip : nullptr, 0,
                                       normalQuality, CodecChoiceAny),
            noError);
  PieceLoader loader{stream};
  const DataLoadingProcRecord loading{PieceLoader::load, toWord(&loader)};
  // Set before the frame is run. The frame then gets a size of 0 and the loader's one-byte piece,
  // so the stream itself can only be reached through load.
  if (how.loadSize) SequenceSetDataLoadingProc(sequence, &loading, how.loadSize);
  EXPECT_EQ(RunDecompressionFrame(sequence, how.loadSize ? loader.piece.data() : stream.data(),
                                  how.loadSize ? 0 : static_cast<std::int32_t>(stream.size()), 0,
                                  nullptr, nullptr),
            how.expected);
  // The sequence goes first, as it was started with the description, the clip and the world's
  // port. The pixels are read last, while the world still exists.
  DisposeImageSequence(sequence);
  DisposeRegionHandle(clip);
  DestroyHandle(asHandle(description));
  return imageOf(**GetOffscreenPixelMap(world.port()));
}

// What remains of each colour after a trip through five bits: the upper five stay and the upper
// three of them are repeated below. 0x9D becomes 0x98 | 0x04 = 0x9C, while 0xFF and 0 stay as they
// are. The second mask drops bits shifted in from the neighbouring colour.
TestImage inFiveBits(TestImage image) {
  for (std::uint32_t& rgb : image.pixels) rgb = (rgb & 0xF8F8F8) | (rgb >> 5 & 0x070707);
  return image;
}

TEST(Jpeg, EverySamplingGivesThePlainModelsPixels) {
  int turn = 0;
  for (const Samplings& sampling : {grey,
                                    full,
                                    halfAcross,
                                    quarter,
                                    {0x12, 0x11, 0x11},
                                    {0x22, 0x21, 0x12},
                                    {0x11, 0x22, 0x21}}) {
    for (const TestImage& image : {photograph(1, 1), photograph(17, 17), noiseImage(41, 26)}) {
      // Spreads the qualities over 30 to 100. Turn 1 gives 53, turn 2 gives 76 and turn 4 gives 30
      // + 92 % 71 = 51; as 71 is prime, the 21 turns all differ.
      const int quality = 30 + ++turn * 23 % 71;
      const Bytes baseline = jpegOf(image, {quality, sampling});
      // The expected pixels come from a baseline stream even where a progressive one is drawn.
      // Scan order, restart intervals and Huffman tables change how coefficients are stored and
      // not their values, so one image serves all variants.
      const TestImage deep = plain_jpeg::decode(baseline, sampling == quarter);
      // The model's second argument differs by depth: for 16 bits it is also set when the first
      // component is doubled across only.
      const TestImage shallow =
          inFiveBits(plain_jpeg::decode(baseline, sampling == quarter || sampling == halfAcross));
      for (const platform::Vectors vectors : {platform::Vectors::none, platform::Vectors::wide})
        for (const bool progressive : {false, true}) {
          SCOPED_TRACE(testing::Message() << "case " << turn << " progressive " << progressive);
          // Holds until the end of this pass of the loop, so both drawings below run under it.
          const platform::VectorLimit limit(vectors);
          // Odd turns get Huffman tables fitted to the image, even turns keep the writer's
          // defaults.
          const auto ownTables = [&](jpeg_compress_struct& writer) {
            writer.optimize_coding = turn % 2;
          };
          const Bytes stream = jpegOf(image, {quality, sampling, progressive, turn % 4, ownTables});
          const FourCharacterCode formats32[] = {32, pixelFormat::bgra, pixelFormat::abgr,
                                                 pixelFormat::rgba};
          // All three are held to the same five-bit image, so green in little565 is expected to
          // show five bits too.
          const FourCharacterCode formats16[] = {16, pixelFormat::little555,
                                                 pixelFormat::little565};
          EXPECT_TRUE(draw(stream, image.width, image.height, {.format = formats32[turn % 4]}) ==
                      deep);
          EXPECT_TRUE(draw(stream, image.width, image.height,
                           {.format = formats16[turn / 3 % 3]}) == shallow);
        }
    }
  }
}

TEST(Jpeg, IsNearToLibjpeg) {
  const TestImage image = photograph(96, 64);
  for (const Samplings& sampling : {grey, full, quarter})
    for (const int quality : {10, 50, 85}) {
      const Bytes stream = jpegOf(image, {quality, sampling});
      const TestImage ours = draw(stream, 96, 64), theirs = JpegReader(stream).image();
      // Grey is held to tighter limits, having neither enlarged colour planes nor a colour
      // conversion in which two decoders could round differently.
      EXPECT_LE(largestDifference(ours, theirs), sampling == grey ? 2 : 3) << quality;
      EXPECT_GE(psnr(ours, theirs), sampling == grey ? 53 : 49) << quality;
    }
}

/// Small quantisers are rounded coarsely, and colours are not limited before they are converted.
TEST(Jpeg, StraysFromLibjpegAtHighQualitiesAndInNoise) {
  // Each row states how far the two decoders may part: the largest difference in a colour and the
  // lowest PSNR in decibels. They are limits for these images, so a change in the decoder's
  // rounding may call for new ones.
  const struct {
    int quality;
    bool isNoise;
    Samplings sampling;
    int mostDifference, leastPsnr;
  } cases[] = {{90, false, grey, 4, 51},    {90, false, quarter, 3, 51}, {100, false, grey, 10, 40},
               {100, false, full, 7, 41},   {10, true, full, 77, 36},    {75, true, full, 28, 45},
               {90, true, quarter, 11, 48}, {100, true, full, 14, 38}};
  // The reference matters: the trace below finds the row's index from its address, which a copy
  // would not have.
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const Bytes stream = jpegOf(each.isNoise ? noiseImage(96, 64) : photograph(96, 64),
                                {each.quality, each.sampling});
    const TestImage ours = draw(stream, 96, 64), theirs = JpegReader(stream).image();
    EXPECT_LE(largestDifference(ours, theirs), each.mostDifference);
    EXPECT_GE(psnr(ours, theirs), each.leastPsnr);
  }
}

TEST(Jpeg, DrawsStraightIntoARectangularClipThatChanges) {
  const Bytes stream = jpegOf(noiseImage(70, 50));
  ImageDescription** const description = describeJpeg(70, 50, stream.size());
  ScanRegion** const clip = NewEmptyRegion();
  for (const FourCharacterCode format : {pixelFormat::bgra, pixelFormat::little555}) {
    const TestImage whole = draw(stream, 70, 50, {.format = format});
    FilmPlayer player(description, format);
    // Rectangles run top, left, bottom, right, the last two exclusive: the first covers rows 19 to
    // 36 and columns 5 to 42. Its edges cut through blocks of 8 by 8, and the last box is the
    // whole image.
    for (const Rectangle box : {Rectangle{19, 5, 37, 43}, {1, 33, 50, 69}, {0, 0, 50, 70}}) {
      // Clears what the box before left behind; otherwise pixels drawn outside the new clip could
      // go unnoticed.
      std::ranges::fill(player.world.bytes(), 0);
      SetRegionToRect(clip, &box);
      SequenceSetClip(player.sequence, clip);
      ASSERT_EQ(player.show(stream), noError);
      // The pixels alone would not show whether the frame took a detour through a buffer.
      EXPECT_FALSE(player.outFlags & frameOutFlag::usedBuffer);
      EXPECT_TRUE(
          player.world.image() == paintedImage(70, 50, [&](int x, int y) {
            return PointInRectangle({std::int16_t(y), std::int16_t(x)}, &box) ? whole.at(x, y) : 0;
          }));
    }
  }
  DisposeRegionHandle(clip);
  DestroyHandle(asHandle(description));
}

TEST(Jpeg, ClippedOrLoadedInPiecesItHasTheSamePixels) {
  const TestImage image = noiseImage(70, 50);
  constexpr Rectangle clip{19, 5, 37, 43};
  for (const bool progressive : {false, true}) {
    Bytes stream = jpegOf(image, {.progressive = progressive, .restartInterval = 2});
    const TestImage whole = draw(stream, 70, 50);
    // The length 0xA002 counts its own two bytes, so 0xA000 bytes follow. Read as a signed 16-bit
    // number it would be negative.
    const Bytes profile = {0xFF, 0xE2, 0xA0, 0x02};  // longer than a signed length can say
    // The inner insert puts the segment's head right after the two bytes that start the stream and
    // returns its position; 4 further on goes the content. The whole, over 40,000 bytes, exceeds
    // even the larger load size, so skipping it has to cross pieces.
    stream.insert(stream.insert(stream.begin() + 2, profile.begin(), profile.end()) + 4, 0xA000,
                  0xFF);
    for (const int loadSize : {0, 300, 32768})
      EXPECT_TRUE(draw(stream, 70, 50, {.loadSize = loadSize}) == whole);
    EXPECT_TRUE(
        draw(stream, 70, 50, {.clip = clip}) == paintedImage(70, 50, [&](int x, int y) {
          return PointInRectangle({std::int16_t(y), std::int16_t(x)}, &clip) ? whole.at(x, y) : 0;
        }));

    ImageDescription** const description = describeJpeg(70, 50, 0);
    const std::size_t length = stream.size();
    // Adds 100 zeros behind the end of the image, which the measured size must leave out.
    stream.resize(length + 100);
    std::int32_t size = 0;
    EXPECT_EQ(MeasureCompressedImageSize(description, stream.data(), length + 100, nullptr, &size),
              noError);
    EXPECT_EQ(size, length);
    DestroyHandle(asHandle(description));
  }
}

TEST(Jpeg, DrawsScaledAndIntoGreys) {
  const TestImage image = photograph(64, 48);
  const Bytes stream = jpegOf(image, {.quality = 95});
  ImageDescription** const description = describeJpeg(64, 48, stream.size(), "jpeg"_4cc);
  for (const FourCharacterCode format :
       {pixelFormat::bgra, pixelFormat::little555, pixelFormat::grey8})
    for (const int quarters : {1, 4, 6, 8}) {
      // Takes the source pixel under the centre of each wanted one. At 4 quarters, (4 * x + 2) / 4
      // is x itself; at 8, column 3 takes 14 / 8 = 1; at 1, column 15 takes 62. The low PSNR limit
      // leaves room for other ways of scaling.
      const TestImage wanted = paintedImage(16 * quarters, 12 * quarters, [&](int x, int y) {
        return image.at((4 * x + 2) / quarters, (4 * y + 2) / quarters);
      });
      const Rectangle from = image.bounds(), to = wanted.bounds();
      const plain::World world(format, to);
      PixelMap** const map = GetOffscreenPixelMap(world.port());
      EXPECT_EQ(
          DrawImageScaledToRect(stream.data(), description, map, &from, &to, sourceCopy, nullptr),
          noError);
      EXPECT_GT(psnr(imageOf(**map), format == pixelFormat::grey8 ? greyOf(wanted) : wanted), 20)
          << format << " " << quarters;
    }
  DestroyHandle(asHandle(description));
}

TEST(Jpeg, KeepsItsShadesWhenShrunkFromMoreThanABufferOf32BitsHolds) {
  constexpr int cell = 16, shrinking = 4;
  const auto colorOf = [](int shade) { return rgbOf(shade, shade, 255 - shade); };
  // 256 shades of 16 columns each make rows of 4096 pixels, or 16384 bytes at 32 bits. Red and
  // green rise while blue falls, so a lost shade shows in every colour.
  const TestImage shades =
      paintedImage(256 * cell, cell, [&](int x, int) { return colorOf(x / cell); });
  const Bytes stream = jpegOf(shades);
  ImageDescription** const description = describeJpeg(shades.width, shades.height, stream.size());
  const FilmPlayer player(description, pixelFormat::bgra, fixedOne / shrinking);
  ASSERT_EQ(player.show(stream), noError);
  const TestImage shrunk = player.world.image();
  // Each shade is 4 columns wide after shrinking: column 5 comes from 5 * 4 / 16 = shade 1. A
  // tolerance of 3 is less than five bits can cost, as they turn 7 into 0.
  EXPECT_LE(largestDifference(
                shrunk, paintedImage(shrunk.width, shrunk.height,
                                     [&](int x, int) { return colorOf(x * shrinking / cell); })),
            3);

  // Without the matrix the frame is drawn at its own size, first directly and then through a
  // buffer by request. The second result must equal the first reduced to five bits.
  SequenceSetMatrix(player.sequence, nullptr);
  ASSERT_EQ(player.show(stream), noError);
  const TestImage direct = player.world.image();
  ASSERT_EQ(player.show(stream, frameFlag::useBuffer), noError);
  EXPECT_TRUE(player.world.image() == inFiveBits(direct)) << "each byte stays";
  DestroyHandle(asHandle(description));
}

TEST(Jpeg, EnlargedItKeepsItsColorToTheLastColumn) {
  // One column short of a multiple of 8, so the coded blocks reach past the image's right edge.
  constexpr int width = 31;
  const TestImage image(width, 16, 0x2080E0);
  const Bytes stream = jpegOf(image);
  ImageDescription** const description = describeJpeg(width, 16, stream.size());
  for (const int scale : {2, 3})
    for (const std::int16_t left : {0, 16}) {
      FilmPlayer player(description, pixelFormat::bgra, scale * fixedOne);
      const Rectangle part{0, left, 16, width};
      SequenceSetSourceRect(player.sequence, &part);
      ASSERT_EQ(player.show(stream), noError);
      // The rightmost column, 61 at double size and 92 at triple, is where scaling might mix in
      // something from beyond the image.
      const std::uint32_t last = player.world.image().at(scale * width - 1, 8);
      EXPECT_LE(largestDifference(TestImage(1, 1, last), TestImage(1, 1, 0x2080E0)), 4)
          << scale << " from " << left;
    }
  DestroyHandle(asHandle(description));
}

// ---- Streams taken apart

/// Where the segment's length stands.
std::size_t find(const Bytes& stream, int marker) {
  // Starts behind the two bytes that open the stream and jumps by segment lengths, which count
  // themselves but not the marker. The marker must be present ahead of the coded data. From the
  // result, -1 is the marker's code and +2 the first byte of content.
  std::size_t at = 2;
  while (stream[at + 1] != marker) at += 2 + (stream[at + 2] << 8 | stream[at + 3]);
  return at + 2;
}

void append(Bytes& to, const Bytes& more) { to.insert(to.end(), more.begin(), more.end()); }
// Most significant byte first: 40 becomes 0, 0, 0, 40.
void append32(Bytes& to, std::size_t number) {
  for (const int shift : {24, 16, 8, 0}) to.push_back(static_cast<std::uint8_t>(number >> shift));
}

/// All segments of a kind as one, from its length on; the rest of the stream stays.
Bytes takeOut(Bytes& stream, int marker) {
  // Leaves room for the length, which is known only at the end. Without a segment of the kind the
  // result is just these two bytes, with the length 2.
  Bytes joined(2);
  for (std::size_t at = 2; stream[at + 1] != 0xDA;) {
    const std::size_t end = at + 2 + (stream[at + 2] << 8 | stream[at + 3]);
    if (stream[at + 1] == marker) {
      joined.insert(joined.end(), &stream[at + 4], &stream[end]);
      // at stays put, because the next segment has moved to this place.
      stream.erase(stream.begin() + at, stream.begin() + end);
    } else {
      at = end;
    }
  }
  // The length includes its own two bytes: two quantiser tables of 65 bytes give 132, stored as 0
  // and 132.
  joined[0] = joined.size() >> 8, joined[1] = joined.size() & 255;
  return joined;
}

TEST(Jpeg, ReadsQuantisersOfSixteenBits) {
  // FALSE lets libjpeg keep quantisers above 255, which need 16 bits. The high four bits of the
  // table's first byte, checked below, say so.
  Bytes stream = jpegOf(noiseImage(24, 24),
                        {.adjust = [](auto& writer) { jpeg_set_quality(&writer, 15, FALSE); }});
  ASSERT_EQ(stream[find(stream, 0xDB) + 2], 0x10);
  // libjpeg marks such a frame as extended, a kind this decoder refuses, so the marker is set to
  // baseline.
  stream[find(stream, 0xC1) - 1] = 0xC0;
  EXPECT_TRUE(draw(stream, 24, 24) == plain_jpeg::decode(stream, true));
}

TEST(Jpeg, TablesOutlastAFrameEvenABadOne) {
  // Equal settings but different noise: the first frame's tables fit the second, while pixels left
  // over from the first would be noticed.
  const Bytes first = jpegOf(noiseImage(24, 24, 1)), second = jpegOf(noiseImage(24, 24, 2));
  Bytes bare = second;
  takeOut(bare, 0xC4), takeOut(bare, 0xDB);
  ImageDescription** const description = describeJpeg(24, 24, 0);
  FilmPlayer player(description, 32);
  EXPECT_EQ(player.show(std::span(first).first(first.size() - 40)), badCodecDataError);
  EXPECT_EQ(player.show(first), noError);
  EXPECT_EQ(player.show(bare), noError);
  EXPECT_TRUE(player.world.image() == plain_jpeg::decode(second, true));
  DestroyHandle(asHandle(description));
}

TEST(Jpeg, RefusesWhatItCannotDecode) {
  const TestImage image = noiseImage(32, 32);
  // Builds a good stream and overwrites one byte, counted from the segment's length. In a frame
  // header 2 is the sample precision and 7 the number of components; -1 changes the marker, and
  // 0xFE turns the segment into a comment to be skipped.
  const auto changed = [&](int marker, int offset, std::uint8_t value, bool progressive = false) {
    Bytes stream = jpegOf(image, {.progressive = progressive});
    stream[find(stream, marker) + offset] = value;
    return stream;
  };
  Bytes cut = jpegOf(image), withoutTables = cut;
  cut.resize(cut.size() - 40);
  takeOut(withoutTables, 0xC4);
  // Some values need the layout. 60 is too short for a quantiser table of 65 bytes. Offset 3 of a
  // Huffman segment counts the codes of one bit, of which there can't be 3. Offset 11 of a scan
  // header for three components holds the shift, behind the component list and the two ends of the
  // band.
  const std::pair<const char*, Bytes> cases[] = {
      {"4:1:1", jpegOf(image, {.sampling = {0x41, 0x11, 0x11}})},
      {"arithmetic", jpegOf(image, {.adjust = [](auto& writer) { writer.arith_code = TRUE; }})},
      {"extended", changed(0xC0, -1, 0xC1)},
      {"lossless", changed(0xC0, -1, 0xC3)},
      {"four components", changed(0xC0, 7, 4)},
      {"12 bits", changed(0xC0, 2, 12)},
      {"two components", changed(0xC0, 7, 2)},
      {"no frame header", changed(0xC0, -1, 0xFE)},
      {"a scan of one component", changed(0xDA, 2, 1)},
      {"a short segment", changed(0xDB, 1, 60)},
      {"too many codes", changed(0xC4, 3, 3)},
      {"a shift of 14", changed(0xDA, 11, 14, true)},
      {"cut", cut},
      {"no Huffman tables", withoutTables},
  };
  for (const auto& [name, stream] : cases) {
    SCOPED_TRACE(name);
    draw(stream, 32, 32, {.expected = badCodecDataError});
  }
}

/// A stream of libjpeg as one field of a film. The tables go to the description when they must.
Bytes wrapped(FourCharacterCode type, Bytes stream, bool isLast, Extensions& shared) {
  Bytes field;
  if (type == "mjpa"_4cc || type == "dmb1"_4cc) {
    if (type == "dmb1"_4cc) shared.push_back({"mjht"_4cc, takeOut(stream, 0xC4)});
    // Measured after the Huffman tables may have been taken out, so that it is the field's real
    // length.
    const std::size_t size = stream.size() + 44;
    field = type == "mjpa"_4cc
                ? Bytes{0xFF, 0xD8, 0xFF, 0xE1, 0, 42, 0, 0, 0, 0, 'm', 'j', 'p', 'g'}
                : Bytes{0xFF, 0xD8, 0xFF, 0xE0, 0, 42, 'A', 'V', 'I', '1', 0, 0};
    // The third number leads to the next field and is 0 in the last one. Zeros then fill the field
    // up to 46 bytes: 2 for the opening marker and 44 for the segment.
    for (const std::size_t number : {size, size, isLast ? 0 : size}) append32(field, number);
    field.resize(46);
    field.insert(field.end(), stream.begin() + 2, stream.end());
    return field;
  }
  const Bytes quant = takeOut(stream, 0xDB), huffman = takeOut(stream, 0xC4),
              frame = takeOut(stream, 0xC0);
  // Found only after the removals, which would have invalidated these iterators. The scan header's
  // length fits its low byte, scan[1], and adding it leads to the coded data.
  const auto scan = stream.begin() + find(stream, 0xDA), data = scan + scan[1];
  if (type == "avr "_4cc) {
    shared.insert(shared.end(), {{"mjqt"_4cc, quant}, {"mjht"_4cc, huffman}});
    field.resize(126);
    append(field, {0xFF, 0xD7});
    field.insert(field.end(), data, stream.end());
    return field;
  }
  Bytes unstuffed;
  // Undoes byte stuffing: 0x12, 0xFF, 0, 0x34 becomes 0x12, 0xFF, 0x34. The closing marker is left
  // out. Skipping the byte after each 0xFF is right only for data without restart markers.
  for (auto at = data; at < stream.end() - 2; at += *at == 0xFF ? 2 : 1) unstuffed.push_back(*at);
  Bytes body, offsets;
  // Offsets count from the field's start, whose head has 40 bytes: five numbers and five offsets
  // of 4 bytes. With quantisers of 132 bytes the Huffman tables begin at 172.
  for (const Bytes& part : {quant, huffman, frame, Bytes(scan, data), unstuffed}) {
    append32(offsets, 40 + body.size());
    append(body, part);
  }
  const std::size_t size = 40 + body.size();
  for (const std::size_t number :
       {std::size_t{0}, std::size_t{"mjpg"_4cc}, size, size, isLast ? 0 : size})
    append32(field, number);
  append(field, offsets), append(field, body);
  return field;
}

TEST(MotionJpeg, FieldsInterleaveInBothOrders) {
  const Bytes first = jpegOf(noiseImage(40, 20, 1), {.sampling = halfAcross});
  const Bytes second = jpegOf(noiseImage(40, 20, 2), {.sampling = halfAcross});
  const TestImage fields[] = {draw(first, 40, 20), draw(second, 40, 20)};
  for (const FourCharacterCode type : {"mjpa"_4cc, "mjpb"_4cc, "dmb1"_4cc, "avr "_4cc}) {
    SCOPED_TRACE(type);
    // Both fields have the same tables, so those collected from the first serve for both and the
    // rest go to unused.
    Extensions shared, unused;
    const Bytes single = wrapped(type, first, true, shared);
    EXPECT_TRUE(draw(single, 40, 20, {.type = type, .extensions = shared}) == fields[0]);
    Bytes both = wrapped(type, first, false, unused);
    append(both, wrapped(type, second, true, unused));
    for (const std::uint8_t order : {1, 6}) {
      Extensions all = shared;
      all.push_back({"fiel"_4cc, {2, order}});
      // Order 1 adds 1 / 4 = 0, so row 0 comes from the first field; order 6 adds 1, so it comes
      // from the second. Rows y and y + 1, for even y, both show row y / 2 of their fields.
      const TestImage wanted = paintedImage(
          40, 40, [&](int x, int y) { return fields[(y + order / 4) % 2].at(x, y / 2); });
      for (const int loadSize : {0, 1024})
        EXPECT_TRUE(draw(both, 40, 40, {.type = type, .extensions = all, .loadSize = loadSize}) ==
                    wanted);
    }
    ImageDescription** const description = describeJpeg(40, 40, 0, type);
    std::int32_t size = 7;
    EXPECT_EQ(MeasureCompressedImageSize(description, both.data(), both.size(), nullptr, &size),
              noError);
    // Only these two types are held to an exact size; for the others it is enough that measuring
    // succeeds.
    if (type == "mjpa"_4cc || type == "mjpb"_4cc) {
      EXPECT_EQ(size, both.size());
    }
    DestroyHandle(asHandle(description));
  }
  // A bare JPEG stream lacks the segment that mjpa fields carry and must be refused.
  draw(first, 40, 20, {.type = "mjpa"_4cc, .expected = badCodecDataError});
}

TEST(MotionJpeg, AtHalfSizeOneFieldWillDo) {
  Extensions none;
  // The fields have quite different colours, so any share of the second would exceed the tolerance
  // of 4.
  Bytes both = wrapped("mjpa"_4cc, jpegOf(TestImage(40, 20, 0x2080E0)), false, none);
  append(both, wrapped("mjpa"_4cc, jpegOf(TestImage(40, 20, 0xFF0000)), true, none));
  ImageDescription** const description = describeJpeg(40, 40, both.size(), "mjpa"_4cc);
  extend(description, {{"fiel"_4cc, {2, 1}}});
  for (const int size : {20, 10, 13}) {
    // 13 / 40 is rounded down in fixed point, and 40 times the result would fall just short of 13.
    // Adding the smallest step makes up for it; 20 / 40 and 10 / 40 are exact.
    FilmPlayer player(description, 32, size * fixedOne / 40 + (size == 13));
    ASSERT_EQ(player.show(both), noError) << size;
    EXPECT_LE(largestDifference(player.world.image(), TestImage(size, size, 0x2080E0)), 4) << size;
  }
  DestroyHandle(asHandle(description));
}

TEST(JpegEncoder, IsNoCompressor) {
  const ImageWorld source(32, 8, 8);
  ImageDescription** const description = describeJpeg(8, 8, 0);
  std::uint8_t room[1024];
  EXPECT_EQ(CompressStillImage(source.handle(), &source.bounds, normalQuality, jpegType,
                               description, room),
            noCodecError);
  DestroyHandle(asHandle(description));
}

TEST(JpegEncoder, WritesWhatBothDecodersRead) {
  jpeg::StandardTables standard;
  std::memcpy(&standard, *LoadResourceById("htab"_4cc, standard.resourceId), sizeof standard);
  EXPECT_TRUE(std::equal(jpeg::zigZag.begin(), jpeg::zigZag.end(), standard.zigZagOrder));
  const TestImage image = photograph(48, 32);
  const plain::World source(32, image.bounds());
  storeImage(image, **GetOffscreenPixelMap(source.port()));
  // Headers come first, then the units from left to right and top to bottom. 48 by 32 is a
  // multiple of every unit size used here, up to 16 by 16, so no unit reaches beyond the source.
  // The row step is taken from the addresses of two rows, and the end marker is added here after
  // finish.
  const auto encode = [&](jpeg::EncoderSettings settings) {
    settings.width = 48, settings.height = 32;
    jpeg::Encoder encoder(standard, settings);
    encoder.WriteJpegHeaders();
    for (int y = 0; y < 32; y += 8 * settings.mcu.v)
      for (int x = 0; x < 48; x += 8 * settings.mcu.h)
        encoder.EncodeJpegMcu(source.pixels().at(x, y),
                              source.pixels().at(0, 1) - source.pixels().at(0, 0), 32);
    Bytes stream = encoder.finish();
    append(stream, {0xFF, 0xD9});
    return stream;
  };
  // settings is a copy, so its wrapping can be changed below to encode the same image again.
  for (jpeg::EncoderSettings settings : {jpeg::EncoderSettings{.grey = true},
                                         {.quality = 1000},
                                         {.mcu = {2, 1}},
                                         {.mcu = {2, 2}},
                                         {.quality = 100}}) {
    const Bytes stream = encode(settings);
    JpegReader reader(stream);
    const TestImage theirs = reader.image(), ours = draw(stream, 48, 32);
    // Read after image(), since libjpeg counts its warnings while decoding.
    EXPECT_EQ(reader.errors.num_warnings, 0);
    EXPECT_GT(psnr(theirs, settings.grey ? greyOf(image) : image),
              settings.quality > 100 ? 29 : 25);
    EXPECT_GT(psnr(ours, theirs), 45);
    settings.wrapping = jpeg::Wrapping::motionA;
    // Wrapping may change only the container, so the pixels must match the plain stream's exactly.
    EXPECT_TRUE(draw(encode(settings), 48, 32, {.type = "mjpa"_4cc}) == ours);
    settings.wrapping = jpeg::Wrapping::motionB;
    EXPECT_TRUE(draw(encode(settings), 48, 32, {.type = "mjpb"_4cc}) == ours);
  }
}

}  // namespace
