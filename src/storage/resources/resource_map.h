// A resource file as it lies in its fork, all numbers big-endian:
//
//   0            offset of the data, offset of the map, length of the data, length of the map
//   data         items, each a length of 4 bytes and that many bytes
//   map   +0     the fork's first 16 bytes once more, then a number that each write raises (4
//                bytes; others may have anything there), then 2 bytes of no meaning
//         +22    attributes (two bytes)
//         +24    offsets of the type list (28) and the name list, from the map's start
//         +28    number of types - 1, then each type: code, number of resources - 1, offset of
//                its list from the type list
//         lists  each resource: id, offset of its name (0xFFFF: none), attributes, offset of its
//                item in the data (three bytes), 4 bytes of no meaning
//         names  a length byte and that many characters each
//
// In memory it is a tree of records. An index by type and id keeps looking up as fast in a large
// file as in a small one. Nothing here calls the rest of the library: the resource compiler uses it
// too.
#pragma once

#include <lumenfold/types.h>

#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace lumenfold {

struct ResourceForkHeader {
  static constexpr std::uint32_t size = 16;
  std::uint32_t dataOffset = 256, mapOffset = 256, dataLength = 0, mapLength = 30;
  friend bool operator==(const ResourceForkHeader&, const ResourceForkHeader&) = default;
};
/// The first 16 bytes of a fork of the length; none when they can't belong to a resource file.
std::optional<ResourceForkHeader> readResourceForkHeader(std::span<const std::uint8_t> bytes,
                                                         std::uint64_t forkLength);

struct ResourceMap;

struct ResourceName {
  std::string text;
  int users;  // stored files may let resources share one
};

struct ResourceRecord {
  static constexpr std::int64_t notStored = -1;

  ResourceMap* map;
  FourCharacterCode type;
  std::int16_t id;
  std::uint8_t attributes = 0;
  std::int64_t item = notStored;  // where its item begins in the data
  ResourceName* name = nullptr;
  Handle handle = nullptr;
  bool purgeableOnceWritten = false;
  std::int64_t reserved = 0;  // bytes of the next update's growth that are its own
};

struct ResourceType {
  FourCharacterCode type;
  std::vector<std::unique_ptr<ResourceRecord>> records;
};

/// The largest fork, and so the largest offset, that the stored form can take.
inline constexpr std::int64_t largestResourceFork = 0x1000000;

struct ResourceMap {
  std::uint8_t attributes = 0, moreAttributes = 0;
  std::vector<ResourceType> types;
  std::list<ResourceName> names;

  // While its file is open
  std::unique_ptr<ResourceMap> next;  // in the search chain
  std::int16_t file = -1;
  ResourceForkHeader header;
  std::uint32_t version = 0;  // the stored map's number
  bool outdated = false;      // another map, here or elsewhere, has written since it was read
  std::int64_t reserved = 0;  // by how much the next update makes the fork longer, at most

  /// Null when the bytes hold no sound map. They begin where the map does.
  static std::unique_ptr<ResourceMap> read(std::span<const std::uint8_t> bytes);
  /// The map as it is stored, without the marks of changes.
  std::vector<std::uint8_t> write(const ResourceForkHeader& header) const;
  std::size_t storedLength() const;
  /// Whether the stored map's 16-bit offsets reach all of it. Only a damaged file's may not.
  bool fits() const;

  const ResourceType* find(FourCharacterCode type) const;
  ResourceRecord* find(FourCharacterCode type, std::int16_t id) const;
  ResourceRecord* find(FourCharacterCode type, std::string_view name) const;

  /// Null, with nothing changed, when the stored map's 16-bit offsets could not reach it.
  ResourceRecord* add(FourCharacterCode type, std::int16_t id, std::string_view name);
  void remove(ResourceRecord* record);
  /// False, with nothing changed, as add.
  bool rename(ResourceRecord* record, std::int16_t id, std::string_view name);

  template <typename Visit>
  void forEach(Visit visit) const {
    for (const ResourceType& type : types)
      for (const auto& record : type.records) visit(*record);
  }

 private:
  using Key = std::uint64_t;
  static Key key(FourCharacterCode type, std::int16_t id) {
    return Key{type} << 16 | static_cast<std::uint16_t>(id);
  }
  bool hasRoomForName(std::string_view name, std::size_t freed) const;
  ResourceName* takeName(std::string_view name);
  void dropName(ResourceRecord* record);
  void enterIntoIndex(ResourceRecord* record);
  void leaveIndex(ResourceRecord* record);

  std::unordered_map<Key, ResourceRecord*> index_;  // the first of each type and id
  std::size_t recordCount_ = 0, namesLength_ = 0;
};

/// Where the version lies in a stored map.
inline constexpr std::uint32_t resourceMapVersionOffset = 16;

/// Puts a fork together: items first, the map last.
class ResourceForkBuilder {
 public:
  /// The bytes in front of the data, at least the header's 16.
  explicit ResourceForkBuilder(std::vector<std::uint8_t> beginning);
  ResourceForkBuilder() : ResourceForkBuilder(std::vector<std::uint8_t>(256)) {}

  /// Answers the item's offset in the data.
  std::int64_t addItem(std::span<const std::uint8_t> data);
  /// Whether every item lies where a map can point.
  bool fits() const;
  /// The fork. The map's records tell their items' offsets by now.
  std::vector<std::uint8_t> finish(const ResourceMap& map);
  const ResourceForkHeader& header() const { return header_; }

 private:
  ResourceForkHeader header_;
  std::vector<std::uint8_t> bytes_;
};

}  // namespace lumenfold
