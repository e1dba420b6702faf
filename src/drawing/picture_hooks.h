// What drawing tells an open picture. Pictures fill these in; a null one means that none can be
// open.
#pragma once

#include <lumenfold/shapes.h>

#include <span>
#include <string_view>

namespace lumenfold {

/// Shapes that are a rectangle and up to two numbers, as the first of their opcodes.
enum class RectangularShape : std::uint8_t {
  rectangle = 0x30,
  roundRectangle = 0x40,  // the width and height of its corners' oval
  oval = 0x50,
  arc = 0x60,  // start angle, arc angle
};

struct PictureHooks {
  /// Writes what has changed of the current port. Answers whether a picture is being recorded.
  bool (*recordChangedPortState)();
  void (*writeBytes)(std::span<const std::uint8_t>);
  void (*writeRegion)(ScanRegion**);
  /// The rows of direct pixels, packed as the map's pack type says.
  void (*writeDirectPixelRows)(const PixelMap&);

  // Shapes, with the state of the port that they need; nothing while no picture is open
  void (*recordRectangularShape)(RectangularShape shape, ShapeVerb verb, const Rectangle& rect,
                                 std::int16_t first, std::int16_t second);
  void (*recordPolygon)(ShapeVerb verb, Polygon** polygon);
  void (*recordRegion)(ShapeVerb verb, ScanRegion** region);
  /// From the pen's location, which is still where the line begins.
  void (*recordLine)(PointVH end);
  /// At most 255 bytes, from the pen's location on.
  void (*recordText)(std::string_view text, PointVH numerator, PointVH denominator);
};
inline PictureHooks pictureHooks{};

/// What the image manager puts in for pictures with compressed images.
struct CompressedPictureHook {
  using OpcodeProcedure = decltype(ColorDrawingProcRecord::pictureOpcode);
  OpcodeProcedure opcode;
  OpcodeProcedure otherOpcodes;  // given back: what its own procedure hands all others to
  ErrorCode (*startImageManager)();
};
inline CompressedPictureHook compressedPictureHook{};

}  // namespace lumenfold
