// Reading the picture that is played, through the current port's procedure for it. After an error
// in the same opcode (drawingError) reads do nothing, and numbers are 0.
#pragma once

#include <lumenfold/shapes.h>

#include <functional>

#include "drawing/pictures/picture_pixels.h"
#include "storage/byte_order.h"

namespace lumenfold {

void readPictureData(void* destination, std::int32_t count);
void skipPictureData(std::uint32_t count);

/// A number, a record of 16-bit numbers or the 8 bytes of a pattern.
template <typename Value>
Value readPicture() {
  std::uint8_t bytes[sizeof(Value)] = {};
  readPictureData(bytes, sizeof bytes);
  if constexpr (std::is_integral_v<Value>) {
    return loadBigEndian<Value>(bytes);
  } else {
    Value value;
    if constexpr (!std::is_same_v<Value, BitPattern8>)
      for (std::size_t i = 0; i < sizeof bytes; i += 2) std::swap(bytes[i], bytes[i + 1]);
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }
}

/// Null with the error set. The caller's to free.
ScanRegion** readPictureRegion();
Polygon** readPicturePolygon();

/// A pixel map or, without the flag in its row bytes, a bitmap. The colour table is the caller's.
enum class ColorTableFollows { indexedPixels, always };
PixelMap readPixelMap(ColorTableFollows follows, std::uint32_t* tableField = nullptr);

/// Rows one below the other; false after an error.
bool readPixelRows(const StoredRows& rows, int count, std::uint8_t* out);
void skipPixelRows(const StoredRows& rows, int count);
/// Reads all rows, as many at a time as there is room for. While `draw` gets their part of `from`,
/// the map holds just them.
void readPixelBands(PixelMap& map, const Rectangle& from,
                    const std::function<void(const Rectangle& band)>& draw);

/// The standard procedures for a picture's data, comments and further opcodes.
void installPictureProcedures(ColorDrawingProcRecord& procedures);

/// Scan lines that go downwards, each with an even number of points, ended within the size.
bool hasSoundLines(const ScanRegion& region);

}  // namespace lumenfold
