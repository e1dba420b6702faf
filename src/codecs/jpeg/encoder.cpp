/*
 * Turns pixels into a baseline JPEG stream that grows in one byte vector. The constructor prepares
 * divisors and code books, the headers are written first, and then each MCU is converted to
 * luminance and colour differences, transformed, quantised and Huffman-coded. The bit buffer and
 * the DC predictors carry over from one MCU to the next, so MCUs must come in stream order, and
 * finish() has to flush the last bits. Quantisers contain the scale factors that the transform
 * leaves out, so the two must be changed together.
 */
#include "codecs/jpeg/encoder.h"

#include <bit>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "blit/pixels/pixel_layouts.h"
#include "storage/byte_order.h"

namespace lumenfold::jpeg {
namespace {

/// Luminance, Cb and Cr, less 128, in halves.
std::array<int, 3> samplesOf(const std::uint8_t* pixel) {
  // The first byte of a pixel is ignored. The weights of each colour difference cancel out, 22112
  // + 43424 = 65536, so greys give exactly 0. Pure blue gives 255 halves, which is 127.5.
  const int red = pixel[1], green = pixel[2], blue = pixel[3];
  return {((fixedLumaOf(red, green, blue) + 16384) >> 15) - 256,
          (65536 * blue - 22112 * red - 43424 * green + 32768) >> 16,
          (65536 * red - 54880 * green - 10656 * blue + 32768) >> 16};
}

int greySampleOf(const std::uint8_t* pixel, int depth) {
  // Indices count from white, so index 0 becomes level 255 and sample 2 * 255 - 256 = 254.
  const int level =
      depth == 32 ? (fixedLumaOf(pixel[1], pixel[2], pixel[3]) + 32768) >> 16 : 255 - *pixel;
  return 2 * level - 256;
}

/// The forward transform of Arai, Agui and Nakajima, over a row or a column.
void transform8(int* first, int step) {
  // All eight inputs are read into sums and differences before the first write, so the transform
  // works in place. A step of 1 takes a row, 8 a column.
  const auto x = [=](int i) -> int& { return first[i * step]; };
  // Factors have 13 fraction bits: 5793 / 8192 is cos(π/4), about 0.7071.
  const auto times = [](int value, int factor) { return value * factor >> 13; };
  const int s07 = x(0) + x(7), s16 = x(1) + x(6), s25 = x(2) + x(5), s34 = x(3) + x(4);
  const int d07 = x(0) - x(7), d16 = x(1) - x(6), d25 = x(2) - x(5), d34 = x(3) - x(4);
  const int outer = s07 - s34, turned = times(s16 - s25 + outer, 5793);
  x(0) = s07 + s34 + s16 + s25;
  x(4) = s07 + s34 - s16 - s25;
  x(2) = outer + turned;
  x(6) = outer - turned;
  // The rotation of the odd half shares one product between `low` and `high`, which saves a
  // multiplication. Outputs stay unscaled: eight equal inputs c give 8c in the first place and 0
  // elsewhere.
  const int shared = times(d34 + d25 - d16 - d07, 3135), middle = times(d25 + d16, 5793);
  const int low = times(d34 + d25, 4433) + shared, high = times(d16 + d07, 10703) + shared;
  x(1) = d07 + middle + high;
  x(7) = d07 + middle - high;
  x(5) = d07 - middle + low;
  x(3) = d07 - middle - low;
}

int quantised(int coefficient, int scaledQuantiser) {
  const int divisor = std::max(scaledQuantiser, 1);
  // A flat block of samples s, in halves, has 64s here, which is 16 times its true DC, while the
  // divisor is about 64 times the quantiser; the 4 makes up the difference. Coefficient 1000 with
  // divisor 1024 gives (4000 + 512) / 1024 = 4. The limit of 1023 keeps AC values to 10 bits and
  // DC differences to 11.
  const int size = std::min((4 * std::abs(coefficient) + divisor / 2) / divisor, 1023);
  return coefficient < 0 ? -size : size;
}

}  // namespace

Encoder::Encoder(const StandardTables& standard, const EncoderSettings& settings)
    : settings_(settings) {
  if (settings.grey) settings_.mcu = {};
  for (const int index : {0, 1}) {
    Kind& kind = kinds_[index];
    kind.plain = settings.quantisers ? (*settings.quantisers)[index]
                                     : standard.quantisers(index, settings.quality);
    // The header stores each quantiser in one byte, and 0 would be no divisor. This has to come
    // before scaling, so that the encoder divides by what the decoder will multiply with.
    for (std::uint16_t& value : kind.plain) value = std::clamp<std::uint16_t>(value, 1, 255);
    kind.scaled = scaledForTransform(kind.plain);
    kind.dc = settings.dcCodes ? (*settings.dcCodes)[index] : standard.dcCodes(index);
    kind.ac = settings.acCodes ? (*settings.acCodes)[index] : standard.acCodes(index);
    // Code books are indexed by symbol. A symbol without a code keeps length 0 and would write
    // nothing, so tables given in the settings need codes for all symbols that can occur.
    kind.dc.forEach([&](unsigned code, int length, int symbol) {
      kind.dcBook[symbol] = {code, length};
    });
    kind.ac.forEach([&](unsigned code, int length, int symbol) {
      kind.acBook[symbol] = {code, length};
    });
  }
}

// ---- Headers

void Encoder::put(std::uint32_t number, int bytes) {
  while (bytes-- > 0) out_.push_back(static_cast<std::uint8_t>(number >> 8 * bytes));
}

void Encoder::putText(std::string_view text) { out_.insert(out_.end(), text.begin(), text.end()); }

/// Answers where its length stands.
template <typename Body>
std::uint32_t Encoder::putSegment(int code, Body body) {
  if (hasMarkers()) put(0xFF00 | code, 2);
  const std::size_t start = out_.size();
  put(0, 2);
  body();
  // The length is known only after the body, and counts its own two bytes. The place is found by
  // index because appending may have moved the vector's memory.
  BigEndianWriter(&out_[start], 2).u16(static_cast<std::uint16_t>(out_.size() - start));
  return static_cast<std::uint32_t>(start);
}

void Encoder::putIdentification() {
  constexpr int version = 0x0101, dotsPerInch = 1;
  put(0xFF00 | marker::startOfImage, 2);
  putSegment(marker::app0, [this] {
    // The count of 5 takes in the terminating zero, which belongs to the identifier.
    putText({"JFIF", 5});
    put(version, 2), put(dotsPerInch, 1);
    put(settings_.horizontalResolution >> 16, 2), put(settings_.verticalResolution >> 16, 2);
    put(0, 2);  // no thumbnail
  });
  putSegment(marker::comment, [this] { putText("OrselMark\n"); });
}

void Encoder::putQuantTables() {
  for (int index = 0; index < kinds(); ++index) {
    // The upper four bits of this byte are 0, which means 8-bit values. The values are already in
    // stream order.
    put(index, 1);
    for (const int value : kinds_[index].plain) put(value, 1);
  }
}

void Encoder::putHuffmanTables() {
  const auto putCodes = [this](int classAndSlot, const HuffmanCodes& codes) {
    put(classAndSlot, 1);
    for (const int count : codes.counts) put(count, 1);
    codes.forEach([this](unsigned, int, int symbol) { put(symbol, 1); });
  };
  for (int index = 0; index < kinds(); ++index) {
    putCodes(index, kinds_[index].dc);
    putCodes(0x10 | index, kinds_[index].ac);
  }
}

void Encoder::putFrameHeader() {
  put(8, 1), put(settings_.height, 2), put(settings_.width, 2);
  put(settings_.grey ? 1 : 3, 1);
  // Luminance carries the sampling of the whole MCU, 0x22 for 2 × 2, and the colour differences
  // have one block each.
  put(1, 1), put(settings_.mcu.h << 4 | settings_.mcu.v, 1), put(0, 1);
  for (int id = 2; id <= 3 && !settings_.grey; ++id) put(id, 1), put(0x11, 1), put(1, 1);
}

void Encoder::putScanHeader() {
  put(settings_.grey ? 1 : 3, 1);
  put(1, 1), put(0x00, 1);
  for (int id = 2; id <= 3 && !settings_.grey; ++id) put(id, 1), put(0x11, 1);
  // A baseline scan covers coefficients 0 to 63 in a single pass without a shift.
  put(0, 1), put(63, 1), put(0, 1);
}

void Encoder::WriteJpegHeaders() {
  const auto makeRoomForFieldHeader = [this] {
    out_.resize(out_.size() + FieldHeader::storedSize);
  };
  std::size_t fieldHeaderAt = 0;
  if (hasMarkers()) putIdentification();
  // putSegment answers where the length stands, so the field header begins 2 bytes later. In
  // motion B it has no segment and stands at the very start.
  if (settings_.wrapping == Wrapping::motionA)
    fieldHeaderAt = putSegment(marker::app1, makeRoomForFieldHeader) + 2;
  if (settings_.wrapping == Wrapping::motionB) makeRoomForFieldHeader();

  FieldHeader field{};
  field.quantTables = putSegment(marker::quantTables, [this] { putQuantTables(); });
  field.huffmanTables = putSegment(marker::huffmanTables, [this] { putHuffmanTables(); });
  if (settings_.restartInterval != 0)
    putSegment(marker::restartInterval, [this] { put(settings_.restartInterval, 2); });
  field.frame = putSegment(marker::baselineFrame, [this] { putFrameHeader(); });
  field.scan = putSegment(marker::startOfScan, [this] { putScanHeader(); });
  // Without markers the data begins at a multiple of 16: 35 bytes of headers grow to 48.
  if (!hasMarkers()) out_.resize((out_.size() + 15) / 16 * 16);
  field.data = static_cast<std::uint32_t>(out_.size());

  if (settings_.wrapping == Wrapping::interchange) return;
  // Filled in last, when the offsets are known and the vector no longer grows. Ten numbers of 4
  // bytes make up the 40 stored ones; the three zeros after the tag are the sizes.
  BigEndianWriter header(&out_[fieldHeaderAt], FieldHeader::storedSize);
  for (const std::uint32_t number : {0u, FieldHeader::tag, 0u, 0u, 0u, field.quantTables,
                                     field.huffmanTables, field.frame, field.scan, field.data})
    header.u32(number);
}

// ---- Blocks

void Encoder::putBits(Code code) {
  // At most 7 bits wait between calls, so a code of 16 still fits. The mask drops the sign bits of
  // negative numbers, and bits already written just move out at the top.
  bits_ = bits_ << code.length | (code.bits & ((1u << code.length) - 1));
  for (bitCount_ += code.length; bitCount_ >= 8; bitCount_ -= 8) {
    put(bits_ >> (bitCount_ - 8), 1);
    // A 0xFF in the data would look like a marker, so a zero follows it.
    if (out_.back() == 0xFF && hasMarkers()) put(0, 1);
  }
}

void Encoder::putValue(const CodeBook& book, int run, int value) {
  const int size = static_cast<int>(std::bit_width(static_cast<unsigned>(std::abs(value))));
  putBits(book[run << 4 | size]);
  // Negative numbers are sent less 1, in their low bits: -5 has size 3, and -6 ends in 010. Size 0
  // writes nothing.
  putBits({static_cast<unsigned>(value < 0 ? value - 1 : value), size});
}

// The block is a copy, transformed in place. `block` is row-major while the quantisers are in
// stream order, so only the former is indexed through zigZag.
void Encoder::encodeBlock(Block block, int component) {
  for (int row = 0; row < 8; ++row) transform8(&block[8 * row], 1);
  for (int column = 0; column < 8; ++column) transform8(&block[column], 8);
  const Kind& kind = kinds_[component != 0];
  const int dc = quantised(block[0], kind.scaled[0]);
  putValue(kind.dcBook, 0, dc - std::exchange(predictors_[component], dc));
  int zeros = 0;
  for (int k = 1; k < 64; ++k) {
    const int value = quantised(block[zigZag[k]], kind.scaled[k]);
    if (value == 0) {
      ++zeros;
      continue;
    }
    // Long runs are written only once a value follows: 35 zeros become two codes for sixteen and a
    // run of 3. Zeros at the end need just the one end code, and a block whose last coefficient
    // isn't 0 has none.
    for (; zeros > 15; zeros -= 16) putBits(kind.acBook[sixteenZeros]);
    putValue(kind.acBook, std::exchange(zeros, 0), value);
  }
  if (zeros > 0) putBits(kind.acBook[endOfBand]);
}

void Encoder::EncodeJpegMcu(const std::uint8_t* pixels, std::ptrdiff_t rowBytes, int depth) {
  const Sampling mcu = settings_.mcu;
  Block luma[4], chroma[2] = {};
  for (int y = 0; y < 8 * mcu.v; ++y)
    for (int x = 0; x < 8 * mcu.h; ++x) {
      const std::uint8_t* const pixel = pixels + y * rowBytes + x * depth / 8;
      const auto samples =
          settings_.grey ? std::array{greySampleOf(pixel, depth), 0, 0} : samplesOf(pixel);
      // In an MCU of 2 × 2, pixel x = 9, y = 3 goes to luma[1][25] and is added to place 12 of
      // both colour differences.
      luma[y / 8 * mcu.h + x / 8][y % 8 * 8 + x % 8] = samples[0];
      for (const int i : {0, 1}) chroma[i][y / mcu.v * 8 + x / mcu.h] += samples[1 + i];
    }
  for (int i = 0; i < mcu.blocks(); ++i) encodeBlock(luma[i], 0);
  if (settings_.grey) return;
  for (const int i : {0, 1}) {
    // Half the block count happens to be the shift as well: 1, 2 and 4 blocks give shifts of 0, 1
    // and 2, so each sum becomes a rounded mean.
    for (int& sum : chroma[i]) sum = (sum + mcu.blocks() / 2) >> mcu.blocks() / 2;  // of 1, 2 or 4
    encodeBlock(chroma[i], 1 + i);
  }
}

std::vector<std::uint8_t> Encoder::finish() {
  // Padding goes through putBits, so a last byte of 0xFF is stuffed too. Predictors return to 0
  // and the buffer is left empty, so the MCUs that follow begin anew, as after a restart marker.
  if (bitCount_ > 0) putBits({0xFF, 8 - bitCount_});
  predictors_ = {};
  return std::exchange(out_, {});
}

}  // namespace lumenfold::jpeg
