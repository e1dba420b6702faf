// Every loop against a plain model that works out each destination pixel by itself.
#include <gtest/gtest.h>
#include <lumenfold/platform/processor.h>

#include <random>

#include "drawing/ports/pixel_formats.h"
#include "rawcodec/loops/transfer_loop.h"

namespace lumenfold::raw {
namespace {

using namespace pixelFormat;
using Format = FourCharacterCode;
using Bytes = std::vector<std::uint8_t>;
using enum Geometry;

// The list serves both as sources and as destinations. Pairs without a loop belong here too, since
// the first test also checks that no loop is handed out for them: 4 and big565 have none either
// way, and grey8 has them only as a destination.
constexpr Format allFormats[] = {8,    16,   little555, little565, 24, bgr24, 32,
                                 bgra, abgr, rgba,      grey8,     4,  big565};

// Whole bytes only, so a depth below eight bits gives 0 and fits none of the predicates below.
int sizeOf(Format format) { return bitsPerPixel(format) / 8; }
// big565 is kept out, since get and put would take it for a 1-5-5-5 format.
bool is16(Format format) { return sizeOf(format) == 2 && format != big565; }
bool is24(Format format) { return sizeOf(format) == 3; }
bool is32(Format format) { return sizeOf(format) == 4; }

// The pairs that must have a loop, and by the first test also the only ones that may. A change to
// what SelectPixelTransferLoop offers has to be matched here.
bool hasLoop(const TransferWish& wish) {
  const Format from = wish.source, to = wish.destination;
  const bool toAny = to == 8 || is16(to) || is24(to) || is32(to);
  // Dithering changes what a loop draws but not whether there is one, so the dithered and the
  // plain form of a mode get the same answer.
  const int mode = withoutDither(wish.mode);
  if (mode != sourceCopy) {
    // Anything but a copy is expected only pixel for pixel and without a mask.
    if (wish.masked || wish.geometry != oneToOne) return false;
    if (mode == transparentMode) return from == to && (is16(from) || is32(from));
    if (mode == weightedAlphaMode) return from == to && is32(from);
    // Blends go to 8, the 16 and 32 bit formats and grey8, but not to the 24 bit ones.
    return isAlphaBlend(mode) && is32(from) && ((toAny && !is24(to)) || to == grey8);
  }
  if (to == grey8) return from == 32 && wish.geometry == oneToOne;
  if (is16(from)) return to == 8 || is16(to);
  if (from == 8 || is32(from)) return toAny;
  if (!is24(from)) return false;
  if (from == to) return true;
  // A 24 bit source may be doubled only into its own format, which the line above has already let
  // through. Of the two, 24 alone reaches 8, and neither is turned into the other.
  return wish.geometry != doubling && (is16(to) || is32(to) || (from == 24 && to == 8));
}

/// Red, green and blue of eight or five bits. The fourth is alpha, or bit 15.
using Color = std::array<int, 4>;

/// The bytes of red, green, blue and alpha.
std::array<int, 4> placesOf(Format format) {
  if (format == 32) return {1, 2, 3, 0};
  if (format == abgr) return {3, 2, 1, 0};
  // For the three-byte formats the fourth place is meaningless: get reads it only for 32 bit
  // formats, and put stops after sizeOf bytes.
  return format == bgra || format == bgr24 ? std::array{2, 1, 0, 3} : std::array{0, 1, 2, 3};
}

// The mask matters because colorOf passes whole 32 bit table words. Without it the upper half
// would end up in the bit 15 entry. 0x7C1F becomes 31, 0, 31 and 0.
Color split555(std::uint32_t word) {
  const int value = word & 0xFFFF;
  return {value >> 10 & 31, value >> 5 & 31, value & 31, value >> 15};
}
Color split888(std::uint32_t word) {
  return {int(word >> 16 & 255), int(word >> 8 & 255), int(word & 255), int(word >> 24)};
}
// From eight bits to five by dropping the lower three, so 255 becomes 31 and 7 becomes 0. Alpha
// goes to 0 so that put leaves bit 15 clear.
Color cut(const Color& c) { return {c[0] >> 3, c[1] >> 3, c[2] >> 3, 0}; }
// Inverted brightness: white gives 0 and black 255. The weights add up to 65529, and with the
// rounding term white reaches 16742663 >> 16 = 255, so the result stays within a byte.
int grey(const Color& c) {
  return 255 - ((19589 * c[0] + 38443 * c[1] + 7497 * c[2] + 32768) >> 16);
}

Color get(Format format, const std::uint8_t* p) {
  if (format == 16) return split555(p[0] << 8 | p[1]);
  if (format == little555) return split555(p[1] << 8 | p[0]);
  // Green loses its lowest bit, so that all 16 bit formats yield five bits for each component.
  if (format == little565) return {p[1] >> 3, (p[1] << 8 | p[0]) >> 6 & 31, p[0] & 31, 0};
  const auto at = placesOf(format);
  return {p[at[0]], p[at[1]], p[at[2]], is32(format) ? p[at[3]] : 0};
}

// Components must already have the width of the format, five bits or eight. Nothing is masked
// here, so a larger value would spill into its neighbour.
void put(Format format, std::uint8_t* p, const Color& c) {
  if (is16(format)) {
    // The sixth bit of green repeats the lowest of the five: 31 fills all six bits (0x7E0), and 1
    // gives 0x60. The fourth entry is dropped here but kept as bit 15 by the other formats.
    const int word = format == little565 ? c[0] << 11 | c[1] << 6 | (c[1] & 1) << 5 | c[2]
                                         : c[3] << 15 | c[0] << 10 | c[1] << 5 | c[2];
    // Format 16 stores the high byte first, the little ones the low byte. The comparison serves as
    // the index.
    p[format == 16] = word & 255;
    p[format != 16] = word >> 8;
    return;
  }
  for (int n = 0; n < sizeOf(format); ++n) p[placesOf(format)[n]] = c[n];
}

// Each amount from 0 to 7 occurs twice. They are added to eight-bit components before the lower
// three bits are cut off, which keeps the mean of a flat area.
constexpr int matrix[16] = {5, 1, 4, 0, 3, 7, 2, 6, 4, 0, 5, 1, 2, 6, 3, 7};
// Where the cycle through the four bytes of a table word stands at the last pixel of a row, for
// four rows in turn.
constexpr int lastOfCycle[4] = {0, 3, 1, 2};

// The cap keeps the later cut within five bits: 255 + 7 would be 262, and 262 >> 3 is 32. Alpha is
// left alone.
Color dithered(Color c, int amount) {
  for (int n = 0; n < 3; ++n) c[n] = std::min(c[n] + amount, 255);
  return c;
}

// The fixed seed makes a failure repeatable. 1 << 14 words are just enough for the index that
// indexOf builds from 5 + 5 + 4 bits. The same random words also stand in for palettes.
const std::vector<std::uint32_t> lookup = [] {
  std::mt19937 random(1);
  std::vector<std::uint32_t> words(1 << 14);
  for (std::uint32_t& word : words) word = random();
  return words;
}();

/// One band with random pixels, row bytes, alignment and mask, and what it must become.
class Trial {
 public:
  // The random stream belongs to the caller and moves on with every pick, so adding, removing or
  // reordering picks changes all later trials.
  Trial(const TransferWish& wish, std::mt19937& random, int width, int height, bool byTable)
      : wish_(wish), from_(wish.source), to_(wish.destination), random_(random), byTable_(byTable) {
    block_.width = width, block_.height = height;
    // Has to come first: it sets the source size and row bytes from which the offset table below
    // is made.
    makeSource();
    // Two-byte pixels start at an even offset, 0 or 2, and the others at any of 0 to 3. The
    // doubling model depends on which of the two it is.
    const int lead = sizeOf(to_) == 2 ? 2 * pick(2) : pick(4);
    block_.dstRowBytes = (width + pick(3)) * sizeOf(to_);
    // One spare row above and one below the band take up stray writes, which the final comparison
    // then finds.
    destination_ = noise(lead + (height + 2) * block_.dstRowBytes);
    first_ = lead + block_.dstRowBytes;
    block_.dstBaseAddr = destination_.data() + first_;
    // Three times in four the whole band may be written. Otherwise the area is random and can be
    // empty, as with top 3 and bottom 1, and then nothing may change.
    block_.writable = pick(4) ? Area{-1, -5, height + 1, width + 5}
                              : Area{pick(height), pick(width), 1 + pick(height), 1 + pick(width)};
    block_.maskRowBytes = (width + 7) / 8;
    mask_ = noise(height * block_.maskRowBytes);
    block_.maskBaseAddr = mask_.data();
    block_.maskArea = block_.offsetArea = {0, 0, height, width};
    block_.colors = {lookup.data(), lookup.data() + 1000, opColor()};
    // About a quarter of the entries say that there is no source pixel, and the destination must
    // then keep what it has.
    for (int i = 0; byTable && i < width * height; ++i) {
      const auto offset = pick(rows_) * block_.srcRowBytes + pick(columns_) * sizeOf(from_);
      offsets_.push_back(pick(4) ? offset : noSourcePixel);
    }
    // The address is taken after the last push_back, since a growing vector moves its contents.
    block_.srcOffsetTable = byTable ? offsets_.data() : nullptr;
  }

  // The model works on a copy of the noise and the loop on the original, so both blend over the
  // same old pixels. Comparing whole buffers also covers row padding and the spare rows.
  bool agreesWith(const PixelTransferLoop& loop) {
    Bytes expected = destination_;
    for (int y = 0; y < block_.height; ++y) {
      // The pattern position starts anew in each row, and model then moves it from left to right.
      // The pixels of a row must therefore be visited in order.
      phase_ = 0;
      for (int x = 0; x < block_.width; ++x) {
        std::uint8_t* pixel = expected.data() + first_ + y * block_.dstRowBytes + x * sizeOf(to_);
        // Pixels outside the writable area still pass through the model, into a throwaway buffer,
        // because phase_ has to count them.
        std::uint8_t unseen[4] = {};
        model(x, y, (block_.writable & Area{y, x, y + 1, x + 1}).empty() ? unseen : pixel);
      }
    }
    loop(block_);
    return destination_ == expected;
  }

 private:
  // Gives 0 to below - 1. The argument must be positive, as it is a divisor.
  int pick(int below) { return static_cast<int>(random_() % below); }
  Bytes noise(std::ptrdiff_t count) {
    Bytes bytes(count);
    // A third of the bytes are 0 or 255, so that clear and opaque alpha and the ends of the value
    // range turn up often.
    for (std::uint8_t& byte : bytes) byte = pick(3) ? pick(256) : 255 * pick(2);
    return bytes;
  }

  bool doubles() const { return wish_.geometry == doubling; }
  // With general geometry the model pays no heed to the mask, even if the wish names one.
  bool isMasked() const { return wish_.masked && wish_.geometry != general; }

  void makeSource() {
    // Halving rounds down: a width of 7 gives three source columns, which cover six pixels and
    // leave the seventh untouched.
    columns_ = doubles() ? block_.width / 2 : block_.width;
    rows_ = doubles() ? block_.height / 2 : block_.height;
    block_.srcRowBytes = (columns_ + pick(3)) * sizeOf(from_);
    // The last row has no padding, so a read past its final pixel leaves the buffer.
    source_ = noise((rows_ - 1) * block_.srcRowBytes + columns_ * sizeOf(from_));
    block_.srcBaseAddr = source_.data();
    block_.readable = {0, 0, rows_, columns_};
    const auto stepping = [&](int size) {
      // Steps run from 0x2000 to 0x19FFF, an eighth of a source pixel to somewhat over one and a
      // half, so both enlarging and shrinking occur.
      const FixedPoint step = 0x2000 + pick(0x18000);
      // Mirrored axes, which begin at the far end and step back, are tried with general geometry
      // alone.
      if (wish_.geometry == general && pick(2))
        return Stepping{size * fixedOne + pick(fixedOne), -step};
      return Stepping{pick(fixedOne * 3 / 2), step};
    };
    // One to one keeps the steps the block starts with. Doubling gets random ones too, which the
    // model for doubling does not read.
    if (wish_.geometry != oneToOne) block_.stepRecord = {stepping(columns_), stepping(rows_)};
  }

  /// Grey, coloured, or that of the first source pixel.
  RGBTriple opColor() {
    const auto any = [&] { return static_cast<std::uint16_t>(pick(4) ? pick(65536) : 65535); };
    if (withoutDither(wish_.mode) != transparentMode) {
      const std::uint16_t level = any();
      return pick(2) ? RGBTriple{level, level, level} : RGBTriple{any(), any(), any()};
    }
    // Taking the key from the first source pixel makes sure that the key color occurs in the
    // source.
    const Color key = get(from_, source_.data());
    // The component goes into the top bits and 77 fills the low byte, which must not matter. A
    // five-bit 31 becomes 63565, and >> 8 and then >> 3 give 31 again.
    const auto wide = [&](int n) { return std::uint16_t(key[n] << (is16(from_) ? 11 : 8) | 77); };
    return {wide(0), wide(1), wide(2)};
  }

  // The source index for destination pixel i, not yet held within the source. Backward axes count
  // down from the pixel before the start: a start of 4.5 with step -1 gives 3, 2, 1. Forward, a
  // start of 1.5 with step 0.5 gives 1, 2, 2.
  static int position(const Stepping& axis, int i) {
    const int moved = ((axis.start & 0xFFFF) + i * std::abs(axis.step)) >> 16;
    return axis.step < 0 ? (axis.start >> 16) - 1 - moved : (axis.start >> 16) + moved;
  }
  const std::uint8_t* at(int x, int y) const {
    // Positions beyond either end repeat the edge pixel.
    return source_.data() + std::clamp(y, 0, rows_ - 1) * block_.srcRowBytes +
           std::clamp(x, 0, columns_ - 1) * sizeOf(from_);
  }

  // Works out one pixel. Returning without a write means that the destination keeps its old value.
  void model(int x, int y, std::uint8_t* to) {
    if (withoutDither(wish_.mode) != sourceCopy) return blend(at(x, y), x, y, to);
    // One bit for each pixel, highest first: x = 9 is bit 6 of the second byte.
    if (isMasked() && !(mask_[y * block_.maskRowBytes + x / 8] >> (7 - x % 8) & 1)) return;
    if (doubles()) return doubled(x, y, to);
    const PixelStepRecord& steps = block_.stepRecord;
    const std::uint8_t* from = at(position(steps.columns, x), position(steps.rows, y));
    int column = x;
    if (byTable_) {
      const std::uint32_t offset = offsets_[y * block_.width + x];
      // Leaves before phase_ moves on, so with a table the pattern counts only the pixels that are
      // drawn.
      if (offset == noSourcePixel) return;
      from = source_.data() + offset;
      column = phase_++;
    } else if (!isMasked()) {
      // The pattern advances when the source column changes, not with each pixel, so copies of one
      // source pixel within a row share an amount. Under a mask the plain x is used instead.
      phase_ += x > 0 && position(steps.columns, x) != position(steps.columns, x - 1);
      column = phase_;
    }
    copy(from, to, dithers() ? matrix[y % 4 * 4 + column % 4] : 0, cellByte(x, y));
  }

  // Amounts are added only where eight-bit components are cut to five. Destinations of 8 bits
  // dither by choosing a byte of the table word instead, see cellByte.
  bool dithers() const { return wish_.mode == ditherCopy && sizeOf(from_) > 2 && is16(to_); }

  // Chooses which of the four bytes of a table word is drawn. Loops differ in the edge from which
  // they count, so each case below states the order of one kind of loop.
  int cellByte(int x, int y) const {
    if (wish_.mode != ditherCopy) return 0;
    const int after = block_.width - 1 - x, below = block_.height - 1 - y;
    const bool plain = wish_.geometry == oneToOne;
    // Counted from the right edge. One to one in row 0, lastOfCycle[1] is 3, so the last pixel
    // takes byte 3, the one before it byte 0, then 1 and 2.
    if (from_ == 24) return (after + lastOfCycle[(isMasked() ? y : plain ? y + 1 : below) % 4]) % 4;
    if (isMasked()) return y % 2 * 2 + (after % 2 == 0);
    // A cell of two by two: 3 and 2 above, 1 and 0 below.
    if (doubles()) return 3 - y % 2 * 2 - x % 2;
    if (plain) return y % 2 * 2 + (x % 2 == 0);
    // Sources of 16 bits count rows from the top, the others from the bottom. Without a table the
    // odd byte falls where an odd number of pixels follows, with one where an even number does.
    return (is16(from_) ? y : below) % 2 * 2 + (after % 2 != byTable_);
  }

  Color colorOf(const std::uint8_t* from) const {
    if (from_ != 8) return get(from_, from);
    // For a 16 bit destination the lower half of the table word is the pixel, otherwise the whole
    // word holds eight-bit components.
    return is16(to_) ? split555(lookup[*from]) : split888(lookup[*from]);
  }
  // True when colorOf yields five-bit components. The two must change together, or write and copy
  // would cut a color twice or not at all.
  bool isNarrow() const { return is16(from_) || (from_ == 8 && is16(to_)); }
  // Needs five-bit components. Blue gives up its lowest bit to fit 14 bits, and white reaches
  // 16383, the last word of the table.
  static std::uint8_t indexOf(const Color& c, int byte) {
    return lookup[c[0] << 9 | c[1] << 4 | c[2] >> 1] >> 8 * byte;
  }

  void write(const Color& c, std::uint8_t* to) const {
    put(to_, to, is16(to_) && !isNarrow() ? cut(c) : c);
  }

  void copy(const std::uint8_t* from, std::uint8_t* to, int dither, int byte) const {
    // Must precede the test for equal formats, which would skip the translation.
    if (from_ == 8 && to_ == 8) {
      *to = wish_.translates ? lookup[*from] >> 24 : *from;
    } else if (from_ == to_) {
      // Copying bytes keeps what get would lose, such as the sixth bit of green.
      std::copy_n(from, sizeOf(to_), to);
    } else if (to_ == grey8) {
      *to = grey(colorOf(from));
    } else if (to_ == 8) {
      *to = indexOf(isNarrow() ? colorOf(from) : cut(colorOf(from)), byte);
    } else {
      write(dithered(colorOf(from), dither), to);
    }
  }

  // Only source pixels in even places are taken over as they are, and those between are means. All
  // four pixels of a group come from one source pixel and its neighbours.
  void doubled(int x, int y, std::uint8_t* to) const {
    if (x >= 2 * columns_ || y >= 2 * rows_) return;
    // Pixels are written in pairs of four aligned bytes. If the band starts two bytes off, its
    // first pixel stands alone and the pairs begin one later.
    const int shift = is16(to_) && first_ % 4 == 2;
    if (to_ == 8 || (shift && x == 0)) return copy(at(x / 2, y / 2), to, 0, cellByte(x, y));
    // With a shift, x = 1 and x = 2 both belong to column 1, the second mixed with column 2.
    const int column = (x + shift) / 2, row = y / 2, right = (x + shift) % 2, down = y % 2;
    Color c = colorOf(at(column, row));
    // The last column and row have no neighbour to mix with and go undithered. A shift can bring
    // column to columns_, one too many, which at() holds back.
    if (column >= columns_ - 1 || row == rows_ - 1) return write(c, to);
    int place = 0;
    // The pattern runs on from row to row with a skip read from the matrix itself. With five
    // columns and no shift, row 1 starts at 4 + matrix[4] = 7, and row 2 at 11 + matrix[11] = 12.
    for (int each = 0; each < row; ++each) {
      place += columns_ - 1 - shift;
      place += matrix[place % 16];
    }
    // Added before the mean is taken and to one of the two colors, so mixed pixels get about half
    // the amount.
    if (dithers()) c = dithered(c, matrix[(place + column - shift) % 16]);
    // Just two colors are mixed, even at the lower right, where the second is the diagonal
    // neighbour.
    if (right || down) {
      const Color other = colorOf(at(column + right, row + down));
      for (int n = 0; n < 4; ++n) c[n] = (c[n] + other[n]) / 2;
      if (isNarrow()) c[3] = 0;
    }
    write(c, to);
  }

  void blend(const std::uint8_t* from, int x, int y, std::uint8_t* to) const {
    const int mode = withoutDither(wish_.mode);
    const RGBTriple op = block_.colors.opColor;
    const Color s = get(from_, from), weights{op.red >> 8, op.green >> 8, op.blue >> 8, 0};
    if (mode == transparentMode) {
      // Alpha or bit 15 is cleared, so that it neither hinders the match with the key nor reaches
      // the destination.
      const Color color{s[0], s[1], s[2], 0};
      if (color != (is16(from_) ? cut(weights) : weights)) put(to_, to, color);
      return;
    }
    const int a = s[3];
    const bool weighted = mode == weightedAlphaMode;
    const bool isGrey = weights[0] == weights[1] && weights[1] == weights[2];
    // A grey weight that comes to 0 leaves the pixel alone: weight 100 with alpha 2 gives 200 /
    // 255 = 0. Colored weights go on even then, and the write clears the alpha byte of the
    // destination.
    if (weighted ? isGrey && weights[0] * a / 255 == 0 : a == 0) return;
    // Straight alpha mixes the grey bytes themselves. The other modes treat grey8 like 8, through
    // the palette and the table.
    if (to_ == grey8 && mode == straightAlphaMode) {
      *to = (grey(s) * a + *to * (255 - a)) / 255;
      return;
    }
    const Color d = sizeOf(to_) == 1 ? split888(block_.colors.palette[*to]) : get(to_, to);
    Color c{};
    // The fourth component stays 0, so blended pixels end up with clear alpha or bit 15.
    for (int n = 0; n < 3; ++n)
      c[n] = blended(mode, s[n], weighted ? weights[n] * a / 255 : a, d[n]);
    if (sizeOf(to_) > 1) return put(to_, to, c);
    *to = indexOf(c, (block_.width - 1 - x + lastOfCycle[(block_.height - 1 - y) % 4]) % 4);
  }

  // Takes s in eight bits and returns eight for 32 bit destinations, otherwise five. d has five
  // bits for 16 bit destinations and eight for the rest.
  int blended(int mode, int s, int a, int d) const {
    // Not a mere shortcut: for s = 8 the division below would give 2040 / 2047 = 0, while the
    // loops keep 8 >> 3 = 1.
    if (a == 255) return is32(to_) ? s : s >> 3;
    const int rest = 255 - a;
    // White mode takes the white share back out of s: 255 with alpha 100 leaves 255 - 155 = 100.
    // In black mode s counts in full.
    const int share = mode == whiteAlphaMode   ? std::max(0, s - rest) * 255
                      : mode == blackAlphaMode ? s * 255
                                               : s * a;
    // The cap is needed when s is larger than its alpha allows: s = 255, a = 128 and d = 255 come
    // to 382.
    if (is32(to_)) return std::min((share + d * rest) / 255, 255);
    if (is16(to_)) return std::min((share + (d << 3) * rest) / 2047, 31);
    if (mode == straightAlphaMode) return ((s >> 3) * a + (d >> 3) * rest) / 255;
    // 63457 is 31 * 2047, so the quotient cannot exceed five bits.
    return std::min(share + d * rest, 63457) / 2047;
  }

  const TransferWish wish_;
  const Format from_, to_;
  std::mt19937& random_;
  const bool byTable_;
  // Holds addresses inside the vectors below, which must not be resized once it is filled.
  BlitParameterBlock block_;
  Bytes source_, destination_, mask_;
  std::vector<std::uint32_t> offsets_;
  int columns_ = 0, rows_ = 0, phase_ = 0;
  // An offset and not an address, since it is applied to the expected copy as well as to
  // destination_.
  std::ptrdiff_t first_ = 0;
};

std::string describe(const TransferWish& wish) {
  return (testing::Message() << std::hex << wish.source << " to " << wish.destination << ", mode "
                             << wish.mode << ", geometry " << static_cast<int>(wish.geometry)
                             << (wish.masked ? ", masked" : "")
                             << (wish.translates ? ", translating" : ""))
      .GetString();
}

void tryLoop(const TransferWish& wish, std::mt19937& random, int width, int height) {
  // Stands before the selection and lives until the end, so the loop is both chosen and run under
  // it.
  const platform::VectorLimit limit(platform::allVectors[random() % 3]);
  const PixelTransferLoop loop = SelectPixelTransferLoop(wish);
  // The stream is drawn from only for general geometry, as && stops early otherwise.
  const bool byTable = wish.geometry == general && random() % 2;
  ASSERT_TRUE(Trial(wish, random, width, height, byTable).agreesWith(loop))
      << describe(wish) << ", " << width << " x " << height << (byTable ? " by table" : "");
}

TEST(PixelLoops, EachExistsWhereItShouldAndDrawsWhatTheModelSays) {
  std::mt19937 random(7);
  for (const std::int16_t mode : {0, 0x40, 1, 36, 36 + 0x40, 0x100, 0x141, 0x102, 0x103, 0x104}) {
    for (const Format source : allFormats) {
      for (const Format destination : allFormats) {
        // The lower two bits of kind are the geometry, the next is the mask, and from 8 on the
        // copy translates, which is tried for 8 to 8 alone. Kind 5 is Geometry(1) with a mask.
        for (int kind = 0; kind < (source == 8 && destination == 8 ? 16 : 8); ++kind) {
          TransferWish wish{source,    destination,    false, mode, Geometry(kind % 4),
                            kind >= 8, (kind & 4) != 0};
          ASSERT_EQ(static_cast<bool>(SelectPixelTransferLoop(wish)), hasLoop(wish))
              << describe(wish);
          // Sizes start at 2 because doubling halves them and the source needs at least one pixel.
          // The wrapper is required, since a failed ASSERT leaves only tryLoop.
          for (int round = 0; round < 5 && hasLoop(wish); ++round)
            ASSERT_NO_FATAL_FAILURE(tryLoop(wish, random, 2 + random() % 15, 2 + random() % 7));
          wish.needsWindowSystem = true;
          ASSERT_FALSE(SelectPixelTransferLoop(wish));
        }
      }
    }
  }
}

TEST(PixelLoops, PatternsRunOnFromStripToStrip) {
  std::mt19937 random(8);
  for (const Format destination : {Format{8}, little565, bgra}) {
    // General appears three times because tryLoop decides at random whether it goes by table.
    for (const Geometry geometry : {oneToOne, doubling, scaled, general, general, general}) {
      for (const bool masked : {false, true})
        tryLoop({32, destination, false, ditherCopy, geometry, false, masked}, random,
                2 * longestRun + 7, 4);
    }
  }
}

TEST(PixelLoops, MirrorsAreGeneralAndOnlyTwiceBothWaysDoubles) {
  const auto geometry = [](FixedPoint across, FixedPoint down) {
    const TransformMatrix scale{{{across, 0, 0}, {0, down, 0}, {0, 0, fractionOne}}};
    return geometryOf(&scale, scaleKind);
  };
  EXPECT_EQ(geometry(2 * fixedOne, 2 * fixedOne), doubling);
  EXPECT_EQ(geometry(2 * fixedOne, fixedOne), scaled);
  EXPECT_EQ(geometry(2 * fixedOne, -2 * fixedOne), general);
  EXPECT_EQ(geometryOf(nullptr, translateKind), oneToOne);
}

/// Rows of 'BGRA' pixels over a destination of the same size.
template <typename Pixel>
void drawOver(const std::vector<std::uint32_t>& source, std::vector<Pixel>& destination, int width,
              Format format, std::int16_t mode) {
  // The height follows from the number of pixels, which has to be a multiple of the width. The
  // destination must hold as many.
  const Area all{0, 0, static_cast<int>(source.size()) / width, width};
  SelectPixelTransferLoop({bgra, format, false, mode})(
      {reinterpret_cast<const std::uint8_t*>(source.data()), 4 * width, all,
       reinterpret_cast<std::uint8_t*>(destination.data()), std::ptrdiff_t{sizeof(Pixel)} * width,
       width, all.bottom, all});
}

TEST(PixelLoops, StraightAlphaFollowsItsFormulaForAllValues) {
  // Red, green and blue carry three source values at a time, against one value beneath.
  std::vector<std::uint32_t> source;
  // Alpha 0 is left out. With s from 0 to 85, the offsets 85 and 170 let the three components
  // together cover 0 to 255.
  for (std::uint32_t a = 1; a < 256; ++a)
    for (std::uint32_t s = 0; s < 86; ++s)
      source.push_back(a << 24 | (s + 170) << 16 | (s + 85) << 8 | s);
  const std::uint32_t* colors = source.data();
  const std::size_t count = source.size();
  for (std::uint32_t d = 0; d < 256; ++d) {
    std::vector<std::uint32_t> wide(count, d * 0x010101);
    drawOver(source, wide, 86, bgra, straightAlphaMode);
    const std::uint32_t* got = wide.data();
    for (std::size_t i = 0; i < count; ++i) {
      // Only blue is worked out in full. A component that is 85 higher adds 85 * a to the same
      // sum, so the comparison needs no further products.
      const std::uint32_t a = colors[i] >> 24, sum = (colors[i] & 255) * a + d * (255 - a);
      if (got[i] != ((sum + 170 * a) / 255 << 16 | (sum + 85 * a) / 255 << 8 | sum / 255))
        FAIL() << std::hex << colors[i] << " over " << d;
    }
  }
  double worst = 0;
  for (int d = 0; d < 32; ++d) {
    // 0x421 puts d into each of the three five-bit fields.
    std::vector<std::uint16_t> narrow(count, d * 0x421);
    drawOver(source, narrow, 86, little555, straightAlphaMode);
    for (std::size_t i = 0; i < 3 * count; ++i) {
      // Component i % 3 counts from blue upwards in both formats, in steps of eight bits in the
      // source and five in the result.
      const double a = (colors[i / 3] >> 24) / 255.0, s = colors[i / 3] >> i % 3 * 8 & 255;
      const double off =
          (narrow.data()[i / 3] >> i % 3 * 5 & 31) - (s * 31 / 255 * a + d * (1 - a));
      worst = off > worst ? off : -off > worst ? -off : worst;
    }
  }
  // Measured in steps of the five-bit scale. Cutting off fractions alone can cost almost a whole
  // step.
  EXPECT_LE(worst, 1.1);
}

TEST(PixelLoops, ADitheredCellKeepsTheMeanOfAFlatColor) {
  // Ends at 247, where the largest amount gives 254 and the cap in dithering plays no part.
  for (std::uint32_t level = 0; level <= 247; ++level) {
    std::vector<std::uint16_t> cell(16);
    drawOver(std::vector<std::uint32_t>(16, level << 8), cell, 4, little555, ditherCopy);
    std::uint32_t sum = 0;
    for (const std::uint16_t pixel : cell) sum += pixel >> 5;
    // The amounts 0 to 7 occur twice in a cell. At level 4 those from 4 up carry the value to 8,
    // giving four times two pixels of 1, which is 2 * 4.
    ASSERT_EQ(sum, 2 * level);
  }
}

}  // namespace
}  // namespace lumenfold::raw
