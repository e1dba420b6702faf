/*
 * Converts runs of pixels by reading them into a working format of 4 or 2 bytes and writing them
 * out from there. conversionBetween takes both steps from one table of formats, or makes the first
 * a colour table look-up when the source has 8 bits. Calling the resulting Conversion runs the
 * steps through buffers on the stack and adds dither between them where that is asked for.
 * toWorking and fromWorking run the steps singly, for callers that calculate with the working
 * pixels in between.
 */
#include "rawcodec/loops/conversions.h"

#include <lumenfold/platform/processor.h>

#include "blit/pixels/pixel_layouts.h"
#include "drawing/ports/pixel_formats.h"

namespace lumenfold::raw {
namespace {

using Source = const std::uint8_t* __restrict;
using Target = std::uint8_t* __restrict;
using Dithering = const std::uint32_t*;

// `change` must accept four pixels in a vector as well as a single one, which is why the callers
// pass generic lambdas. A run of 7 takes one round of four and three single pixels.
template <typename Change>
void change32(Source from, Target to, int count, Change change) {
  int i = 0;
  for (; i + 4 <= count; i += 4)
    storePixel(to + 4 * i, change(loadPixel<FourPixels>(from + 4 * i)));
  for (; i < count; ++i) storePixel(to + 4 * i, change(loadPixel<std::uint32_t>(from + 4 * i)));
}

// ---- Readers -----------------------------------------------------------------------------------

template <typename Layout>
void read32(Source from, Target to, int count, const BandColors&, Dithering) {
  change32(from, to, count, [](auto pixels) { return Layout::decode(pixels); });
}

template <typename Layout>
void read24(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i, from += 3) storePixel(to + 4 * i, Layout::colorAt(from));
}

template <typename Layout>
void read16(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i)
    storePixel(to + 2 * i, Layout::decode(loadPixel<std::uint16_t>(from + 2 * i)));
}

/// An index for 8 bits stands in the entry's highest byte, colours in its lowest ones.
template <typename Value>
void lookUp(Source from, Target to, int count, const BandColors& colors, Dithering) {
  const std::uint32_t* entries = colors.colorLookup;
  for (int i = 0; i < count; ++i, to += sizeof(Value))
    storePixel(to, static_cast<Value>(entries[from[i]] >> (sizeof(Value) == 1 ? 24 : 0)));
}

// ---- Writers -----------------------------------------------------------------------------------

template <typename Layout>
void write32(Source from, Target to, int count, const BandColors&, Dithering) {
  change32(from, to, count, [](auto pixels) { return Layout::encode(pixels); });
}

// The working pixel lies in memory as blue, green, red and a fourth byte, which is dropped here.
// Green is the middle byte in both 24-bit orders, so only red and blue ask the layout for their
// place.
template <typename Layout>
void write24(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i, from += 4, to += 3) {
    to[Layout::blueByte] = from[0];
    to[1] = from[1];
    to[Layout::redByte] = from[2];
  }
}

/// Of pixel `i` of a run in either working format.
template <typename Working>
std::uint16_t color555(const std::uint8_t* run, int i) {
  const auto color = loadPixel<Working>(run + sizeof(Working) * i);
  if constexpr (sizeof(Working) == 4) return cutTo555(color);
  return static_cast<std::uint16_t>(color);
}

template <typename Working, typename Layout>
void write16(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i)
    storePixel(to + 2 * i, Layout::encode(color555<Working>(from, i)));
}

// Needs a shift for each pixel, so `shifts` must not be null. fromWorking passes null and
// therefore can't serve a conversion that ends here.
template <typename Working>
void writeIndices(Source from, Target to, int count, const BandColors& colors, Dithering shifts) {
  const std::uint32_t* cells = colors.colorLookup;
  for (int i = 0; i < count; ++i) {
    // Dropping the lowest blue bit leaves 5, 5 and 4 bits, an index below 16384. The mask has to
    // come first: a set bit 15 would lead past the end of the table.
    const std::uint32_t cell = cells[(color555<Working>(from, i) & rgbBits555) >> 1];
    // A cell packs four indices, and a shift of 0, 8, 16 or 24 brings the chosen one into the low
    // byte, which the cast keeps.
    to[i] = static_cast<std::uint8_t>(cell >> shifts[i]);
  }
}

void writeGrey(Source from, Target to, int count, const BandColors&, Dithering) {
  for (int i = 0; i < count; ++i) to[i] = greyOf(loadPixel<std::uint32_t>(from + 4 * i));
}

/// Reads and writes format 32, in which most frames come.
LUMENFOLD_WIDE_VECTORS void reverseWide(Source from, Target to, int count, const BandColors& colors,
                                        Dithering) {
  using Bytes = std::uint8_t __attribute__((vector_size(32)));
  // Reverses the bytes within each of eight pixels. The 0 to 7 pixels left over go to read32, so
  // the run may have any length.
  for (; count >= 8; count -= 8, from += sizeof(Bytes), to += sizeof(Bytes)) {
    Bytes bytes;
    std::memcpy(&bytes, from, sizeof bytes);
    bytes =
        __builtin_shufflevector(bytes, bytes, 3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12,
                                19, 18, 17, 16, 23, 22, 21, 20, 27, 26, 25, 24, 31, 30, 29, 28);
    std::memcpy(to, &bytes, sizeof bytes);
  }
  read32<LayoutArgb>(from, to, count, colors, nullptr);
}

// A null step means that the pixels are already in the working format, or that no conversion here
// asks for that step.
struct FormatSteps {
  FourCharacterCode format;
  RunStep read, writeFrom32, writeFrom16;
};
using Wide = std::uint32_t;
using Narrow = std::uint16_t;

constexpr FormatSteps formatSteps[] = {
    {pixelFormat::bgra},
    {32, read32<LayoutArgb>, write32<LayoutArgb>},
    {pixelFormat::abgr, read32<LayoutAbgr>, write32<LayoutAbgr>},
    {pixelFormat::rgba, read32<LayoutRgba>, write32<LayoutRgba>},
    {24, read24<LayoutRgb>, write24<LayoutRgb>},
    {pixelFormat::bgr24, read24<LayoutBgr>, write24<LayoutBgr>},
    {pixelFormat::little555, nullptr, write16<Wide, LayoutLittle555>},
    {16, read16<LayoutBig555>, write16<Wide, LayoutBig555>, write16<Narrow, LayoutBig555>},
    {pixelFormat::little565, read16<LayoutLittle565>, write16<Wide, LayoutLittle565>,
     write16<Narrow, LayoutLittle565>},
    {8, nullptr, writeIndices<Wide>, writeIndices<Narrow>},
    {pixelFormat::grey8, nullptr, writeGrey},
};

// The format must stand in the table, since the result of the search is dereferenced untested.
// Format 32 takes the wide loop only where the processor has wide vectors; reversing bytes undoes
// itself, so one function is both reader and writer.
const FormatSteps& stepsOf(FourCharacterCode format) {
  static constexpr FormatSteps wideArgb{32, reverseWide, reverseWide};
  if (format == 32 && platform::vectors() == platform::Vectors::wide) return wideArgb;
  return *std::find_if(std::begin(formatSteps), std::end(formatSteps),
                       [&](const FormatSteps& each) { return each.format == format; });
}

RunStep writerOf(FourCharacterCode format, int workingSize) {
  return workingSize == 4 ? stepsOf(format).writeFrom32 : stepsOf(format).writeFrom16;
}

// Colour table entries already hold working colours, or destination indices, so the look-up is the
// whole first step. A 24-bit destination has size 3 and works in 4 bytes, a 16-bit one looks up
// 2-byte colours, and an 8-bit one needs no writer after the look-up.
Conversion conversionOfIndices(FourCharacterCode destination, bool translates) {
  const int size = bitsPerPixel(destination) / 8;
  Conversion conversion{.sourceSize = 1, .workingSize = size > 2 ? 4 : size};
  conversion.destinationSize = size;
  conversion.copies = size == 1 && !translates;
  if (conversion.copies) return conversion;
  conversion.lookup = Lookup::translation;
  conversion.read = size == 1 ? lookUp<std::uint8_t> : size == 2 ? lookUp<Narrow> : lookUp<Wide>;
  if (size > 1) conversion.write = writerOf(destination, conversion.workingSize);
  return conversion;
}

}  // namespace

void addDither(Source from, Target to, int count, Dithering dither) {
  const Source amounts = reinterpret_cast<const std::uint8_t*>(dither);
  for (int i = 0; i < 4 * count; ++i) {
    // Holds each byte at 255 by itself, so nothing carries into the next component: level 252 with
    // amount 7 has room for 3 and gives 255, where a plain sum would wrap to 3.
    const std::uint8_t level = from[i], amount = amounts[i], room = 255 - level;
    to[i] = static_cast<std::uint8_t>(level + (amount < room ? amount : room));
  }
}

// The buffer holds 1024 pixels of 4 bytes, so `count` must not exceed longestRun. Use the returned
// pointer, not the buffer, which stays untouched when there is no reader.
const std::uint8_t* Conversion::toWorking(const std::uint8_t* from, int count,
                                          const BandColors& colors, RunBuffer& buffer) const {
  if (!read) return from;
  read(from, buffer.data(), count, colors, nullptr);
  return buffer.data();
}

void Conversion::fromWorking(const std::uint8_t* from, std::uint8_t* to, int count,
                             const BandColors& colors) const {
  if (write) return write(from, to, count, colors, nullptr);
  // Without a writer the working pixel is the destination pixel, so destinationSize is also the
  // right size for the source of the copy.
  std::memcpy(to, from, static_cast<std::size_t>(count * destinationSize));
}

void Conversion::operator()(const std::uint8_t* from, std::uint8_t* to, int count,
                            const BandColors& colors, Dithering dither) const {
  // Tested first because a copying conversion may still have both steps, kept for callers that
  // average. memmove also allows the two runs to overlap, which the __restrict pointers of the
  // steps do not.
  if (copies) {
    std::memmove(to, from, static_cast<std::size_t>(count * destinationSize));
    return;
  }
  // The reader's output is already the destination format, so it goes straight there without a
  // buffer.
  if (!write) return read(from, to, count, colors, dither);
  alignas(16) RunBuffer working, dithered;
  from = toWorking(from, count, colors, working);
  // addDither takes pointers that must not overlap, hence the second buffer. `dither` must have
  // `count` words here.
  if (addsDither) {
    addDither(from, dithered.data(), count, dither);
    from = dithered.data();
  }
  write(from, to, count, colors, dither);
}

RunStep readerOf(FourCharacterCode format) { return stepsOf(format).read; }

Conversion conversionBetween(FourCharacterCode source, FourCharacterCode destination,
                             bool translates) {
  if (source == 8) return conversionOfIndices(destination, translates);
  Conversion conversion{.sourceSize = bitsPerPixel(source) / 8};
  // 16-bit sources stay in 5-5-5 and are not widened; 24-bit and 32-bit ones work in 4 bytes.
  conversion.workingSize = conversion.sourceSize == 2 ? 2 : 4;
  conversion.destinationSize = bitsPerPixel(destination) / 8;
  conversion.copies = source == destination;
  if (destination == 8) conversion.lookup = Lookup::inverse;
  // Averages of whole bytes come out the same in any order.
  if (conversion.copies && conversion.sourceSize == 4) return conversion;
  // Equal formats of 2 or 3 bytes get their steps too, because averaging needs separate components
  // in a known order.
  conversion.read = readerOf(source);
  conversion.write = writerOf(destination, conversion.workingSize);
  return conversion;
}

}  // namespace lumenfold::raw
