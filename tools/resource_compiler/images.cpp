// The stored forms are drawn where the library reads them: src/controller/bar/artwork.cpp and, in
// src/drawing/, ports/pixel_patterns.cpp, pictures/picture_pixels.h and icons/color_icons.cpp.

#include "images.h"

#include "resource_data.h"

namespace lumenfold::resource_compiler {
namespace {

// Set in the row bytes to tell a pixel map from a one-bit image.
constexpr std::uint32_t isPixelMap = 0x8000;

// Shades 8 to 15 count as black. Unpainted cells are -1 and so count as white.
bool isBlack(int shade) { return shade > Canvas::darkest / 2; }
bool isPainted(int shade) { return shade != Canvas::unpainted; }

/// A canvas as rows of bytes.
struct Pixels {
  // The order matters: rowBytes is worked out from width and depth, and bytes from rowBytes and
  // height, as members are initialized in the order of their declaration.
  int width, height, depth, rowBytes;
  std::string bytes;

  // Packs the values from the high bits down and fills each row up to a multiple of rowUnit bytes.
  // Nine pixels of 4 bits need 36 bits, which is 8 bytes with a unit of 4. Pixel 3 then begins at
  // bit 12 and goes into the low half of byte 1.
  template <typename Value>
  Pixels(const Canvas& canvas, int bits, Value valueOf, int rowUnit = 4)
      : width(canvas.width),
        height(canvas.height()),
        depth(bits),
        rowBytes((width * depth + 8 * rowUnit - 1) / (8 * rowUnit) * rowUnit),
        bytes(rowBytes * height, 0) {
    for (int y = 0; y < height; ++y)
      for (int x = 0, bit = 0; x < width; ++x, bit += depth)
        bytes[y * rowBytes + bit / 8] |= valueOf(canvas.rows[y][x]) << (8 - depth - bit % 8);
  }
  // Keeps the depth of the canvas. A number given here is the row unit, whereas in the constructor
  // above the second argument is the bits for each pixel.
  explicit Pixels(const Canvas& canvas, int rowUnit = 4)
      : Pixels(
            canvas, canvas.depth,
            [&](int shade) { return canvas.depth == 1 ? isBlack(shade) : std::max(shade, 0); },
            rowUnit) {}

  void writeBounds(ResourceData& data) const {
    data.zeros(4);
    data.word(height);
    data.word(width);
  }
  void writeShape(ResourceData& data, std::uint32_t flag) const {
    data.word(rowBytes | flag);
    writeBounds(data);
  }
  /// From the row bytes on.
  void writeMap(ResourceData& data, std::uint32_t colorsOffset) const {
    // 72 dots per inch as a fixed-point number, with the whole part in the upper 16 bits.
    constexpr std::uint32_t resolution = 72 << 16;
    writeShape(data, isPixelMap);
    data.zeros(8);
    for (int i = 0; i < 2; ++i) data.longWord(resolution);
    // Pixel type 0, the bits of a pixel, one component, and the bits of that component.
    for (const int each : {0, depth, 1, depth}) data.word(each);
    data.longWord(depth);
    data.longWord(colorsOffset);
    data.zeros(4);
  }
  void writeColors(ResourceData& data) const {
    // A ramp from white at index 0 to black at the last, like the shades. With 4 bits, index 5
    // gets 0xFFFF - 0xFFFF * 5 / 15 = 0xAAAA for all three components.
    const int last = (1 << depth) - 1;
    data.zeros(6);
    data.word(last);
    for (int index = 0; index <= last; ++index) {
      data.word(index);
      for (int component = 0; component < 3; ++component) data.word(0xFFFF - 0xFFFF * index / last);
    }
  }
  /// As a picture has them: long rows as runs, of which ours are all literal.
  void writePackedRows(ResourceData& data) const {
    constexpr int shortestPacked = 8, longestRun = 128, longestWithShortLength = 250;
    if (rowBytes < shortestPacked) return data.characters(bytes);
    // Each run of up to 128 bytes has one byte before it, holding its length less 1. A row of 132
    // bytes becomes 134: 127, 128 bytes, 3, and the other 4. Rows shorter than 8 bytes are stored
    // as they are, without lengths.
    const int packedLength = rowBytes + (rowBytes + longestRun - 1) / longestRun;
    for (int y = 0; y < height; ++y) {
      rowBytes > longestWithShortLength ? data.word(packedLength) : data.byte(packedLength);
      for (int done = 0; done < rowBytes; done += longestRun) {
        const int count = std::min(longestRun, rowBytes - done);
        data.byte(count - 1);
        data.characters(bytes.substr(y * rowBytes + done, count));
      }
    }
  }
};

}  // namespace

void readStrip(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  // The 16 is the row unit: the rows are filled up to multiples of 16 bytes, and the depth stays
  // that of the canvas.
  const Pixels pixels(readCanvas(in, compiler.pieces), 16);
  ResourceData data;
  pixels.writeShape(data, isPixelMap);
  data.characters(pixels.bytes);
  resource.data = data.take();
}

void readPattern(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  // The offsets follow from what is written below and must change with it. The map starts after 2
  // + 4 + 4 + 10 + 8 = 28 bytes, and its 4 zeros and the 46 bytes of writeMap bring the pixels to
  // 78.
  constexpr std::uint32_t ofPixels = 1, mapOffset = 28, pixelsOffset = 78, grey = 0xAA55AA55;
  // The 1 is the row unit, so rows end at the next whole byte. It is not the depth.
  const Pixels pixels(readCanvas(in, compiler.pieces), 1);
  ResourceData data;
  data.word(ofPixels);
  data.longWord(mapOffset);
  data.longWord(pixelsOffset);
  data.zeros(10);
  for (int i = 0; i < 2; ++i) data.longWord(grey);  // for ports without colours
  data.zeros(4);
  pixels.writeMap(data, pixelsOffset + static_cast<std::uint32_t>(pixels.bytes.size()));
  data.characters(pixels.bytes);
  pixels.writeColors(data);
  resource.data = data.take();
}

void readPicture(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  constexpr std::uint32_t version2 = 0x001102FF, clip = 0x0001000A, packedBits = 0x98, end = 0xFF;
  const Pixels pixels(readCanvas(in, compiler.pieces));
  ResourceData body;
  pixels.writeBounds(body);
  body.longWord(version2);
  body.longWord(clip);
  pixels.writeBounds(body);
  body.word(packedBits);
  pixels.writeMap(body, 0);
  pixels.writeColors(body);
  // Both rectangles are the full bounds, so the picture is not scaled.
  for (int i = 0; i < 2; ++i) pixels.writeBounds(body);  // from and to
  body.word(0);                                          // as a plain copy
  pixels.writePackedRows(body);
  // Codes in a picture of version 2 begin at even places, and packed rows can end at an odd one.
  body.evenOut();
  body.word(end);
  ResourceData data;
  // The size counts its own two bytes too.
  data.word(static_cast<std::uint32_t>(body.size()) + 2);
  data.append(body);
  resource.data = data.take();
}

void readColorIcon(SourceReader& in, ResourceCompiler& compiler, Resource& resource) {
  const Canvas canvas = readCanvas(in, compiler.pieces);
  // The mask keeps unpainted cells apart from white ones, which both become 0 in the pixels. Here
  // the 1 is the depth of mask and image.
  const Pixels pixels(canvas), mask(canvas, 1, isPainted), image(canvas, 1, isBlack);
  ResourceData data;
  data.zeros(4);
  pixels.writeMap(data, 0);
  for (const Pixels* each : {&mask, &image}) {
    data.zeros(4);
    each->writeShape(data, 0);
  }
  data.zeros(4);
  // The bits follow in the order in which their shapes were written, and the colours come before
  // the pixels.
  data.characters(mask.bytes + image.bytes);
  pixels.writeColors(data);
  data.characters(pixels.bytes);
  resource.data = data.take();
}

}  // namespace lumenfold::resource_compiler
