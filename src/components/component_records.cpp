/*
 * Decodes component resources at fixed byte offsets. Single fields of a 'thng' or 'thga' read as 0
 * when they lie past the end, while whole parts that don't fit come back empty. A 'thn#' is read
 * in sequence instead, as big-endian data.
 */
#include "components/component_records.h"

#include "storage/byte_order.h"

namespace lumenfold {

ComponentDescription ComponentResource::descriptionAt(std::size_t offset) const {
  return {at<std::uint32_t>(offset), at<std::uint32_t>(offset + 4), at<std::uint32_t>(offset + 8),
          at<std::uint32_t>(offset + 12), at<std::uint32_t>(offset + 16)};
}

ThingExtension ComponentResource::extension() const {
  if (data_.size() < 54) return {};
  return {at<std::int32_t>(44), at<std::uint32_t>(48), at<std::int16_t>(52)};
}

std::optional<PlatformEntry> ComponentResource::entryFor(std::int16_t platform) const {
  constexpr std::size_t first = 58, size = 12;
  if (!(extension().registrationFlags & thingHasPlatforms) || data_.size() < first) return {};
  const std::size_t stored = (data_.size() - first) / size;
  // The stored count can't lead past the data. With 82 bytes there is room for (82 - 58) / 12 = 2
  // entries, so a count of 5 becomes 2.
  const std::size_t count = std::min<std::size_t>(at<std::uint32_t>(54) & 0xFFFF, stored);
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t entry = first + i * size;
    if (at<std::int16_t>(entry + 10) == platform)
      return PlatformEntry{at<std::uint32_t>(entry), codeSpecAt(entry + 4)};
  }
  return {};
}

std::optional<ComponentDescription> ComponentResource::aliasTarget() const {
  if (data_.size() < 64) return {};
  return descriptionAt(44);
}

std::vector<ComponentCodeSpec> readThingList(std::span<const std::uint8_t> data) {
  std::vector<ComponentCodeSpec> things;
  // An entry takes 4 + 2 bytes; a shorter rest at the end is dropped.
  for (BigEndianReader in(data); in.remaining() >= 6;) {
    const FourCharacterCode type = in.u32();
    things.push_back({type, in.i16()});
  }
  return things;
}

}  // namespace lumenfold
