#include "codecs/format_codec.h"

#include <lumenfold/image_descriptions.h>
#include <lumenfold/resources.h>

#include "frame/memory.h"

namespace lumenfold {
namespace {

constexpr std::int32_t formatListSize = 33 * sizeof(FourCharacterCode);

ErrorCode loadInfo(InstanceReference component, std::int16_t id, Handle& info) {
  const std::int16_t fileBefore = CurrentResourceFileRef();
  const std::int16_t file = OpenComponentFileRef(component);
  if (file == -1) return memoryFullError;
  info = LoadResourceByIdInCurrentFile("cdci"_4cc, id);
  const ErrorCode error = LastResourceError();
  if (info) DetachResourceHandle(info);
  CloseComponentFileRef(file);
  SelectResourceFile(fileBefore);
  return info || error != noError ? error : resourceNotFoundError;
}

}  // namespace

FormatCodec::~FormatCodec() { destroyRecord(formatList_); }

std::int32_t FormatCodec::open(InstanceReference reference) {
  self = reference;
  InstanceReference base = 0;
  if (const std::int32_t error =
          OpenFirstMatchingInstanceWithError(decompressorType, baseDecompressorSubtype, &base))
    return error;
  delegate = OwnedInstance(base);
  TargetRequest(base, self);

  ComponentDescription description{};
  GetComponentDescription(self, &description, nullptr, nullptr, nullptr);
  decompresses = description.type == decompressorType;
  formatList_ = newClearedRecord<FourCharacterCode>(formatListSize);
  return formatList_ ? noError : memoryFullError;
}

// Every search for a codec asks; so the component's record word keeps the resource, purgeable.
std::int32_t FormatCodec::readInfo(std::int16_t id, CodecInfoRecord* out) const {
  if (!out) return parameterError;
  auto info = fromWord<Handle>(GetComponentRecordWord(self));
  if (!info || !*info) {
    destroyRecord(std::exchange(info, nullptr));
    const ErrorCode error = loadInfo(self, id, info);
    SetComponentRecordWord(self, toWord(info));
    if (error != noError) return error;
    MarkHandlePurgeable(info);
  }
  const auto bytes = bytesOf(info);
  if (bytes.size() < sizeof *out) return resourceNotFoundError;
  std::memcpy(out, bytes.data(), sizeof *out);
  return noError;
}

BandRoom BandRoom::of(const CodecDecompressParams& request, int width, int height) {
  const PixelMap& map = request.destinationPixMap;
  const Rectangle& to = request.destinationRect;
  if (to.left < map.bounds.left || to.top < map.bounds.top) return {};
  return {std::max(std::min(map.bounds.right - to.left, width), 0),
          std::max(std::min(map.bounds.bottom - to.top, height), 0)};
}

PixelArea boundedPixelsOf(const PixelMap& map) {
  if (!map.base) return {};
  const Rectangle& bounds = map.bounds;
  const std::ptrdiff_t rowBytes = map.bytesPerRow();
  return {map.base + bounds.top * rowBytes + (bounds.left * map.pixelSize >> 3), rowBytes,
          bounds.right - bounds.left, bounds.bottom - bounds.top};
}

ErrorCode readImageColors(ImageDescription** description, OwnedColorTable& out) {
  ColorLookupTable** table = nullptr;
  const ErrorCode error = GetDescriptionColorTable(description, &table);
  out.reset(error == noError ? table : nullptr);
  return error;
}

HeldIndexTable::~HeldIndexTable() {
  if (!table_) return;
  LockColorIndexTable(table_, false);
  ReleaseColorIndexTable(table_);
}

ErrorCode HeldIndexTable::update(ColorLookupTable** source) {
  if (table_) LockColorIndexTable(table_, false);
  translation_ = {};
  const ErrorCode error = UpdateColorIndexTable(source, nullptr, &table_, 0, &flags_);
  if (error != noError) table_ = nullptr;
  if (!table_) return error;
  LockColorIndexTable(table_, true);
  translation_ = {bytesOf(asHandle(table_)).subspan(sizeof(ColorIndexTable))};
  return noError;
}

}  // namespace lumenfold
