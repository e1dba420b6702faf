// Frames of all five JPEG subtypes. Three bytes choose subtype, destination and size; the stream's
// beginning also serves as the description's tables. It is measured whole and loaded in pieces.

#include <lumenfold/lumenfold.h>

#include "support/band_requests.h"
#include "worlds.h"

using namespace lumenfold;

// Wraps the input in a description of a JPEG frame, with extensions for its fields and sometimes
// its tables, and draws it into one of three worlds. The compressed size is then measured twice,
// once with the whole stream in memory and once through a loader.
static void addExtension(ImageDescription** description, FourCharacterCode type,
                         const std::uint8_t* bytes, std::size_t size) {
  const Handle data = AllocateHandle(static_cast<std::int32_t>(size));
  std::copy_n(bytes, size, static_cast<std::uint8_t*>(*data));
  AddDescriptionExtension(description, data, type);
  DestroyHandle(data);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  static constexpr Rectangle canvas{0, 0, 40, 40};
  static DrawingPort* const worlds[] = {newWorld(pixelFormat::bgra, canvas), newWorld(16, canvas),
                                        newWorld(pixelFormat::grey8, canvas)};
  constexpr FourCharacterCode types[] = {"jpeg"_4cc, "mjpa"_4cc, "mjpb"_4cc, "dmb1"_4cc,
                                         "avr "_4cc};
  if (size < 4) return 0;
  const std::uint8_t* const stream = data + 3;
  const auto length = static_cast<std::int32_t>(size - 3);
  auto** const description =
      reinterpret_cast<ImageDescription**>(AllocateClearedHandle(sizeof(ImageDescription)));
  // Sides run from 0 to 47, so an image can be empty, or larger than the canvas of 40.
  const Rectangle bounds{0, 0, std::int16_t(data[1] % 48), std::int16_t(data[2] % 48)};
  **description = {.size = sizeof(ImageDescription),
                   .codecType = types[data[0] % 5],
                   .width = bounds.right,
                   .height = bounds.bottom,
                   .dataSize = length,
                   .depth = 24,
                   .colorTableId = -1};
  // The high bits serve twice: 197 gives a side of 197 % 48 = 5 and a first field byte of 197 >> 6
  // = 3.
  const std::uint8_t fields[] = {std::uint8_t(data[1] >> 6), std::uint8_t(data[2] >> 5)};
  addExtension(description, "fiel"_4cc, fields, sizeof fields);
  // An odd last byte belongs to neither half: a length of 7 gives bytes 0 to 2 and 3 to 5.
  if (data[0] & 0x80) {
    addExtension(description, "mjqt"_4cc, stream, length / 2);
    addExtension(description, "mjht"_4cc, stream + length / 2, length / 2);
  }
  // Dividing by 5 first keeps this choice apart from the subtype's: 71 gives subtype 71 % 5 = 1
  // and world 14 % 3 = 2.
  DrawingPort* const world = worlds[data[0] / 5 % 3];
  SetCurrentPortAndDevice(world, nullptr);
  DrawImageScaledToRect(stream, description, GetOffscreenPixelMap(world), &bounds,
                        data[0] & 0x40 ? &canvas : &bounds, sourceCopy, nullptr);
  std::int32_t measured;
  MeasureCompressedImageSize(description, stream, length, nullptr, &measured);

  constexpr std::int32_t pieceSize = 61;
  std::vector<std::uint8_t> padded(stream, stream + length);
  // The added zeros keep a full piece that begins inside the stream within the vector: with a
  // length of 100, one from byte 99 ends at 160 of 161.
  padded.resize(length + pieceSize);
  PieceLoader loader(padded);
  const DataLoadingProcRecord loading = loader.record();
  MeasureCompressedImageSize(description, padded.data(), pieceSize, &loading, &measured);
  DestroyHandle(asHandle(description));
  return 0;
}
