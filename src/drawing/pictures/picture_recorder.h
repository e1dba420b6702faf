// How drawing procedures write into the current port's open picture. Nothing happens while none is
// open, while the pen is hidden for another reason too, or after an error in the same operation.
#pragma once

#include <lumenfold/pictures.h>
#include <lumenfold/shapes.h>

#include <span>
#include <string_view>

#include "storage/byte_order.h"

namespace lumenfold {

/// As BeginPictureRecordingWithHeader, but a colour port keeps rectangle and resolutions too.
RecordedPicture** beginRecordingInSourceRect(const Rectangle& frame,
                                             const PictureHeaderParams& header);

/// Shapes that are a rectangle and up to two numbers, as the first of their opcodes.
enum class RectangularShape : std::uint8_t {
  rectangle = 0x30,
  roundRectangle = 0x40,  // the width and height of its corners' oval
  oval = 0x50,
  arc = 0x60,  // start angle, arc angle
};

// Whole operations, with the state of the port that they need
void recordRectangularShape(RectangularShape shape, ShapeVerb verb, const Rectangle& rect,
                            std::int16_t first, std::int16_t second);
void recordPolygon(ShapeVerb verb, Polygon** polygon);
void recordRegion(ShapeVerb verb, ScanRegion** region);
/// From the pen's location, which is still where the line begins.
void recordLine(PointVH end);
/// At the pen's location; at most 255 bytes.
void recordText(std::string_view text, PointVH numerator, PointVH denominator);

// An operation by its parts
/// Writes what has changed of the current port. Answers whether the operation is to be recorded.
bool recordChangedPortState();
void recordPictureOpcode(std::uint16_t opcode);
void writePictureBytes(std::span<const std::uint8_t> bytes);
void writePictureRegion(ScanRegion** region);

/// Numbers, points, rectangles and colours one after the other.
template <typename... Values>
void writePicture(const Values&... values) {
  std::uint8_t bytes[(sizeof(Values) + ...)];
  BigEndianWriter out(bytes, sizeof bytes);
  const auto write = [&out](const auto& value) {
    using Value = std::remove_cvref_t<decltype(value)>;
    if constexpr (std::is_integral_v<Value>) {
      out.number(value);
    } else if constexpr (std::is_same_v<Value, BitPattern8>) {
      out.bytes(value.rows);
    } else {  // records of 16-bit numbers
      std::uint16_t words[sizeof(Value) / 2];
      std::memcpy(words, &value, sizeof words);
      for (const std::uint16_t word : words) out.u16(word);
    }
  };
  (write(values), ...);
  writePictureBytes(bytes);
}

template <typename... Values>
void recordPictureOpcode(std::uint16_t opcode, const Values&... values) {
  recordPictureOpcode(opcode);
  writePicture(values...);
}

}  // namespace lumenfold
