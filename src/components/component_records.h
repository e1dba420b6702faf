// The resources that describe components, as the resource manager loads them: the stored layout,
// its numbers in host order. Offsets are in bytes; code, name, info and icon name a resource by its
// type (4) and id (2).
//
//   'thng' and 'thga'                         'thng' goes on          'thga' goes on
//    0  type, subtype, manufacturer (4 each)  44  version (4)         44  the description (20) of
//   12  flags, flags mask (4 each)            48  registration (4)        the component that it
//   20  code (not for this platform)          52  icon family id (2)      stands for
//   26  name                                  54  platform count (4)
//   32  info                                  58  for each platform (12):
//   38  icon                                      flags (4), entry name, platform number (2)
//
// A 'thn#' lists such resources by type and id. It stays in stored order.
#pragma once

#include <lumenfold/components.h>

#include <optional>
#include <span>
#include <vector>

namespace lumenfold {

/// Registration flags of a 'thng'.
inline constexpr std::uint32_t thingHasAutoVersion = 1;
inline constexpr std::uint32_t thingWantsUnregister = 2;
inline constexpr std::uint32_t thingVersionComparesFlags = 4;
inline constexpr std::uint32_t thingHasPlatforms = 8;

/// What follows a 'thng' resource's common part. All 0 in one that is too short for it.
struct ThingExtension {
  std::int32_t version = 0;
  std::uint32_t registrationFlags = 0;
  std::int16_t iconFamily = 0;
};

/// The entry for one platform.
struct PlatformEntry {
  std::uint32_t flags;
  ComponentCodeSpec entryName;
};

/// Reads one 'thng' or 'thga'. What lies behind the end of the data reads as 0.
class ComponentResource {
 public:
  explicit ComponentResource(std::span<const std::uint8_t> data) : data_(data) {}

  ComponentDescription description() const { return descriptionAt(0); }
  ComponentCodeSpec code() const { return codeSpecAt(20); }
  ComponentCodeSpec name() const { return codeSpecAt(26); }
  ComponentCodeSpec info() const { return codeSpecAt(32); }
  ComponentCodeSpec icon() const { return codeSpecAt(38); }

  ThingExtension extension() const;
  std::optional<PlatformEntry> entryFor(std::int16_t platform) const;

  /// What an alias stands for; none when the data ends before it does.
  std::optional<ComponentDescription> aliasTarget() const;

 private:
  template <typename T>
  T at(std::size_t offset) const {
    T value = 0;
    if (offset + sizeof value <= data_.size())
      std::memcpy(&value, data_.data() + offset, sizeof value);
    return value;
  }
  ComponentDescription descriptionAt(std::size_t offset) const;
  ComponentCodeSpec codeSpecAt(std::size_t offset) const {
    return {at<std::uint32_t>(offset), at<std::int16_t>(offset + 4)};
  }

  std::span<const std::uint8_t> data_;
};

/// The entries of a 'thn#' that lie in its data.
std::vector<ComponentCodeSpec> readThingList(std::span<const std::uint8_t> data);

}  // namespace lumenfold
