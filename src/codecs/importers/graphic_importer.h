// The base importer: the data, the drawing state, and all that is the same for every format. What
// it asks itself goes to its target, where a format's importer may answer.
#pragma once

#include <lumenfold/graphic_importers.h>
#include <lumenfold/transfers.h>

#include <optional>

#include "frame/owned_handle.h"
#include "imagecompression/data_window.h"

namespace lumenfold {

struct GraphicImporter {
  static constexpr std::uint32_t noLimit = UINT32_MAX;

  GraphicImporter() = default;
  GraphicImporter(const GraphicImporter&) = delete;
  ~GraphicImporter();
  std::int32_t open(InstanceReference self);

  /// Fills `description`, unless that is done.
  std::int32_t describe();
  /// Fills `window` from the beginning of the image's data.
  std::int32_t startWindow();
  /// The description, with the size that the data has. Null without memory.
  OwnedRecord<ImageDescription> sizedDescription() const;
  ErrorCode readImage(std::int64_t offset, std::int32_t& count, void* to) const;

  InstanceReference target = 0;
  bool isMovieClient = false;

  OwnedHandle reference;
  FourCharacterCode referenceType = 0;
  std::uint32_t dataOffset = 0, dataLimit = noLimit;
  OwnedInstance dataHandler;
  OwnedRecord<ImageDescription> description;
  std::optional<DataWindow> window;
  std::uint32_t imageOffset = 0, imageSize = 0;

  DrawingPort* port = nullptr;
  GraphicsDevice** device = nullptr;
  OwnedRecord<ScanRegion> clip;
  std::optional<Rectangle> sourceRect;
  TransformMatrix matrix = identityMatrix;
  std::int32_t mode = ditherCopy;
  RGBTriple operationColor{0x8000, 0x8000, 0x8000};
  std::uint32_t quality = normalQuality;
};

// importer_conversions.cpp
std::int32_t saveAsPicture(GraphicImporter& importer, const FileSpec* file, std::int16_t script);
std::int32_t saveAsImageFile(GraphicImporter& importer, const FileSpec* file, std::int16_t script);
std::int32_t getAsPicture(GraphicImporter& importer, RecordedPicture*** out);

}  // namespace lumenfold
