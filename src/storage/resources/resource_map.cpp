/*
 * Turns a stored resource map into a tree of types and records and back, and puts whole forks
 * together around it. Reading checks counts and offsets against the bytes at hand and enters the
 * records into an index. Later changes keep the tree, the index and the totals recordCount_ and
 * namesLength_ in step, because the room checks and write rely on those totals. Records point to
 * names in a list, whose entries stay in place and count their users. For a new fork the items are
 * added first, the records then get their new offsets, and finish puts the map behind them.
 */
#include "storage/resources/resource_map.h"

#include <lumenfold/resources.h>

#include <algorithm>
#include <utility>

#include "frame/text.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::size_t typeListOffset = 28, firstType = 30, typeSize = 8, recordSize = 12;
constexpr std::uint16_t noName = 0xFFFF;
constexpr std::uint8_t marksOfChange = resourceFileNeedsCompaction | resourceFileChanged;
constexpr std::uint8_t memoryMarks = 16 | 8 | 4 | 2;  // of the second attribute byte

/// Names by their stored offset, so that resources that share one go on doing so.
class StoredNames {
 public:
  StoredNames(std::span<const std::uint8_t> names, std::list<ResourceName>& into)
      : stored_(names), into_(into) {}

  /// Null for a name that does not lie in the map.
  ResourceName* at(std::uint16_t offset) {
    if (offset == noName) return nullptr;
    // The null entered first stays when the name can't be read, so later records with that offset
    // get null without another try.
    const auto [place, isNew] = found_.try_emplace(offset, nullptr);
    if (isNew) {
      BigEndianReader in(stored_);
      in.seek(offset);
      const auto text = in.take(in.u8());
      if (in.failed()) return nullptr;
      into_.push_back({{text.begin(), text.end()}, 0});
      place->second = &into_.back();
    }
    // A new name starts at 0 users, so two records with the same offset bring it to 2.
    if (place->second) ++place->second->users;
    return place->second;
  }

 private:
  std::span<const std::uint8_t> stored_;
  std::list<ResourceName>& into_;
  std::unordered_map<std::uint16_t, ResourceName*> found_;
};

}  // namespace

std::optional<ResourceForkHeader> readResourceForkHeader(std::span<const std::uint8_t> bytes,
                                                         std::uint64_t forkLength) {
  BigEndianReader in(bytes);
  // Held in 64 bits so that the sums below can't wrap: in 32 bits 0xFFFFFFF0 + 0x20 would be 0x10
  // and seem to lie inside the fork.
  const std::uint64_t data = in.u32(), map = in.u32(), dataLength = in.u32(), mapLength = in.u32();
  const bool apart = map >= data || data >= map + mapLength;
  if (in.failed() || data < ResourceForkHeader::size || map < ResourceForkHeader::size ||
      data + dataLength > forkLength || map + mapLength > forkLength || mapLength < firstType ||
      !apart)
    return std::nullopt;
  return ResourceForkHeader{static_cast<std::uint32_t>(data), static_cast<std::uint32_t>(map),
                            static_cast<std::uint32_t>(dataLength),
                            static_cast<std::uint32_t>(mapLength)};
}

std::unique_ptr<ResourceMap> ResourceMap::read(std::span<const std::uint8_t> bytes) {
  auto map = std::make_unique<ResourceMap>();
  BigEndianReader in(bytes);
  in.seek(resourceMapVersionOffset);
  map->version = in.u32();
  in.skip(2);
  map->attributes = in.u8();
  map->moreAttributes = in.u8() & ~memoryMarks;
  const std::uint64_t typeList = in.u16(), nameList = in.u16();
  // A map without types stores 0xFFFF, which the cast wraps to 0; write makes the same value from
  // size() - 1.
  const std::size_t typeCount = static_cast<std::uint16_t>(in.u16() + 1);
  if (in.failed()) return nullptr;

  StoredNames names(bytes.subspan(std::min<std::size_t>(nameList, bytes.size())), map->names);
  std::size_t room = bytes.size() / recordSize;  // lists that overlap could hold more than the map
  for (std::size_t i = 0; i < typeCount; ++i) {
    const FourCharacterCode type = in.u32();
    const std::size_t count = in.u16() + std::size_t{1};
    BigEndianReader list(bytes);
    list.seek(typeList + in.u16());
    // The room is for all lists together: 1200 bytes have room for 100 records, so of two types
    // that claim 60 each the second is refused, even if both point to the same list.
    if (in.failed() || list.failed() || count > room || list.remaining() / recordSize < count)
      return nullptr;
    room -= count;

    ResourceType& entry = map->types.emplace_back(ResourceType{type, {}});
    entry.records.reserve(count);
    for (std::size_t j = 0; j < count; ++j) {
      auto record = std::make_unique<ResourceRecord>(ResourceRecord{map.get(), type, list.i16()});
      record->name = names.at(list.u16());
      const std::uint32_t attributesAndItem = list.u32();
      // The top byte holds the attributes, the rest the offset: 0x20000104 splits into 0x20 and
      // 0x104. A changed mark kept from the file would make markChanged return before it protects
      // the handle from purging.
      record->attributes = attributesAndItem >> 24 & ~resourceChanged;
      record->item = attributesAndItem & 0xFFFFFF;
      list.skip(4);
      map->enterIntoIndex(record.get());
      entry.records.push_back(std::move(record));
    }
    map->recordCount_ += count;
  }
  for (const ResourceName& name : map->names) map->namesLength_ += name.text.size() + 1;
  return map;
}

// Only where the last name starts matters, not where it ends: of 65540 bytes of names the last may
// take 10, as it then starts at 65530. An offset of 0xFFFF would read as no name.
bool ResourceMap::fits() const {
  const std::size_t lastName = names.empty() ? 0 : names.back().text.size() + 1;
  return storedLength() - namesLength_ <= 0xFFFF && namesLength_ - lastName < noName;
}

std::size_t ResourceMap::storedLength() const {
  return firstType + types.size() * typeSize + recordCount_ * recordSize + namesLength_;
}

std::vector<std::uint8_t> ResourceMap::write(const ResourceForkHeader& fork) const {
  std::vector<std::uint8_t> bytes(storedLength());
  const std::size_t lists = firstType + types.size() * typeSize;
  const std::size_t nameList = lists + recordCount_ * recordSize;

  BigEndianWriter out(bytes);
  for (const std::uint32_t each :
       {fork.dataOffset, fork.mapOffset, fork.dataLength, fork.mapLength})
    out.u32(each);
  out.u32(version);
  out.skip(2);
  // The marks are still set in memory here; updateResourceMap clears them only once the fork is in
  // place, so that a failure keeps them.
  out.u8(attributes & ~marksOfChange);
  out.u8(moreAttributes);
  out.u16(typeListOffset);
  out.u16(static_cast<std::uint16_t>(nameList));
  out.u16(static_cast<std::uint16_t>(types.size() - 1));
  // Offsets count from the type list, not from the map: with two types the lists begin at 46,
  // stored as 18, and after 3 records in the first list the second gets 54.
  std::size_t list = lists - typeListOffset;
  for (const ResourceType& type : types) {
    out.u32(type.type);
    out.u16(static_cast<std::uint16_t>(type.records.size() - 1));
    out.u16(static_cast<std::uint16_t>(list));
    list += type.records.size() * recordSize;
  }

  std::unordered_map<const ResourceName*, std::uint16_t> nameOffsets;
  BigEndianWriter nameOut(bytes.data() + nameList, namesLength_);
  for (const ResourceName& name : names) {
    nameOffsets[&name] = static_cast<std::uint16_t>(nameOut.position());
    nameOut.u8(static_cast<std::uint8_t>(name.text.size()));
    nameOut.bytes(bytesOf(name.text));
  }
  forEach([&](const ResourceRecord& record) {
    out.i16(record.id);
    out.u16(record.name ? nameOffsets[record.name] : noName);
    // Every record needs its place by now: notStored is -1 and would fill all 32 bits, attributes
    // included.
    out.u32(std::uint32_t{record.attributes & ~resourceChanged & 0xFFu} << 24 |
            static_cast<std::uint32_t>(record.item));
    out.skip(4);
  });
  return bytes;
}

const ResourceType* ResourceMap::find(FourCharacterCode type) const {
  const auto found = std::ranges::find(types, type, &ResourceType::type);
  return found == types.end() ? nullptr : &*found;
}

ResourceRecord* ResourceMap::find(FourCharacterCode type, std::int16_t id) const {
  const auto found = index_.find(key(type, id));
  return found == index_.end() ? nullptr : found->second;
}

ResourceRecord* ResourceMap::find(FourCharacterCode type, std::string_view name) const {
  for (const ResourceType& each : types) {
    if (each.type != type) continue;
    for (const auto& record : each.records)
      if (record->name && equalsIgnoringCase(record->name->text, name)) return record.get();
  }
  return nullptr;
}

ResourceRecord* ResourceMap::add(FourCharacterCode type, std::int16_t id, std::string_view name) {
  const ResourceType* present = find(type);
  // Counts the new record, and a new type's entry, before anything changes. With a single type
  // 5458 records fit: 30 + 8 + 5458 * 12 is 65534.
  const std::size_t nameList =
      firstType + (types.size() + (present ? 0 : 1)) * typeSize + (recordCount_ + 1) * recordSize;
  if (nameList > 0xFFFF || !hasRoomForName(name, 0)) return nullptr;

  if (!present) present = &types.emplace_back(ResourceType{type, {}});
  auto& records = types[static_cast<std::size_t>(present - types.data())].records;
  ResourceRecord* record = nullptr;
  try {
    record = records.emplace_back(std::make_unique<ResourceRecord>(ResourceRecord{this, type, id}))
                 .get();
    // Counted as soon as the record is in its list, because remove, which undoes a failure further
    // down, takes it off again.
    ++recordCount_;
    record->name = takeName(name);
    enterIntoIndex(record);
  } catch (...) {  // out of memory
    if (record)
      remove(record);
    else if (records.empty())
      types.pop_back();
    throw;
  }
  return record;
}

void ResourceMap::remove(ResourceRecord* record) {
  // The index and the name go first, since both need the record and erasing it from its list
  // destroys it. The handle isn't touched: removeResource unbinds it beforehand.
  leaveIndex(record);
  dropName(record);
  // A damaged file may hold a type twice.
  for (auto type = types.begin(); type != types.end(); ++type) {
    if (type->type != record->type) continue;
    if (std::erase_if(type->records, [&](const auto& each) { return each.get() == record; }) == 0)
      continue;
    --recordCount_;
    if (type->records.empty()) types.erase(type);
    return;
  }
}

bool ResourceMap::rename(ResourceRecord* record, std::int16_t id, std::string_view name) {
  // A shared name stays for its other users, so dropping it here frees no room.
  const bool freesName = record->name && record->name->users == 1;
  if (!hasRoomForName(name, freesName ? record->name->text.size() + 1 : 0)) return false;
  dropName(record);
  record->name = takeName(name);
  // Must come before the new id is set, as the index key is made from the record's present id.
  leaveIndex(record);
  record->id = id;
  enterIntoIndex(record);
  return true;
}

bool ResourceMap::hasRoomForName(std::string_view name, std::size_t freed) const {
  return name.empty() || namesLength_ - freed < noName;
}

ResourceName* ResourceMap::takeName(std::string_view name) {
  if (name.empty()) return nullptr;
  ResourceName* taken = &names.emplace_back(ResourceName{std::string(name), 1});
  namesLength_ += name.size() + 1;
  return taken;
}

void ResourceMap::dropName(ResourceRecord* record) {
  ResourceName* name = std::exchange(record->name, nullptr);
  if (!name || --name->users > 0) return;
  namesLength_ -= name->text.size() + 1;
  names.remove_if([&](const ResourceName& each) { return &each == name; });
}

void ResourceMap::enterIntoIndex(ResourceRecord* record) {
  index_.try_emplace(key(record->type, record->id), record);
}

void ResourceMap::leaveIndex(ResourceRecord* record) {
  const auto place = index_.find(key(record->type, record->id));
  if (place == index_.end() || place->second != record) return;
  index_.erase(place);
  // The record is still in its list, so the loop has to pass over it. Of two records with id 128,
  // the second becomes the one found once the first leaves.
  for (const auto& each : find(record->type)->records) {
    if (each.get() == record || each->id != record->id) continue;
    enterIntoIndex(each.get());  // a damaged file may hold the same id twice
    return;
  }
}

ResourceForkBuilder::ResourceForkBuilder(std::vector<std::uint8_t> beginning)
    : bytes_(std::move(beginning)) {
  header_.dataOffset = static_cast<std::uint32_t>(bytes_.size());
}

std::int64_t ResourceForkBuilder::addItem(std::span<const std::uint8_t> data) {
  const std::size_t start = bytes_.size();
  bytes_.resize(start + 4);
  storeBigEndian(&bytes_[start], static_cast<std::uint32_t>(data.size()));
  bytes_.insert(bytes_.end(), data.begin(), data.end());
  // Offsets leave out the beginning but include the length: behind 256 bytes, a first item of 10
  // bytes gets 0 and the next 14.
  return static_cast<std::int64_t>(start) - header_.dataOffset;
}

bool ResourceForkBuilder::fits() const {
  return static_cast<std::int64_t>(bytes_.size()) < largestResourceFork;
}

std::vector<std::uint8_t> ResourceForkBuilder::finish(const ResourceMap& map) {
  header_.mapOffset = static_cast<std::uint32_t>(bytes_.size());
  header_.dataLength = header_.mapOffset - header_.dataOffset;
  header_.mapLength = static_cast<std::uint32_t>(map.storedLength());
  const auto mapBytes = map.write(header_);
  bytes_.insert(bytes_.end(), mapBytes.begin(), mapBytes.end());
  // The map begins with the fork's header, so its first 16 bytes also fill the space kept at the
  // start.
  std::copy_n(mapBytes.begin(), ResourceForkHeader::size, bytes_.begin());
  // Gives the bytes away, so a builder finishes one fork only; header() still answers afterwards,
  // and updateResourceMap relies on that.
  return std::move(bytes_);
}

}  // namespace lumenfold
