// The map of a resource file: whatever the bytes say, what is read can be searched and changed, and
// what is written back reads as the same.

#include <cstdlib>

#include "storage/resources/resource_map.h"

using namespace lumenfold;

// Reads a resource map from the input, looks up its records by id and name, and compares it with
// what its written form reads as. Then it adds and renames a record and removes them all, down to
// an empty map. A broken expectation aborts, while input that gives no map is passed over.
static void require(bool condition) {
  if (!condition) std::abort();
}

// Compares by position, so writing has to keep the order of types and records too.
static void requireSame(const ResourceMap& a, const ResourceMap& b) {
  require(a.types.size() == b.types.size());
  for (std::size_t i = 0; i < a.types.size(); ++i) {
    const auto &left = a.types[i], &right = b.types[i];
    require(left.type == right.type && left.records.size() == right.records.size());
    for (std::size_t j = 0; j < left.records.size(); ++j) {
      const ResourceRecord &one = *left.records[j], &other = *right.records[j];
      require(one.id == other.id && one.item == other.item && one.attributes == other.attributes);
      // Both names must be present or both absent before their texts are compared.
      require(!one.name == !other.name && (!one.name || one.name->text == other.name->text));
    }
  }
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::span bytes(data, size);
  readResourceForkHeader(bytes, size);
  const auto map = ResourceMap::read(bytes);
  if (!map) return 0;
  map->forEach([&](ResourceRecord& record) {
    // Any record found will do, so two records with the same id pass.
    require(map->find(record.type, record.id) != nullptr);
    if (record.name) require(map->find(record.type, record.name->text) != nullptr);
  });
  // A map that doesn't fit the stored form is not written.
  if (map->fits()) requireSame(*map, *ResourceMap::read(map->write({})));

  ResourceRecord* added = map->add("TEST"_4cc, 5, "name");
  if (added) map->rename(added, 6, "another name");
  while (!map->types.empty()) map->remove(map->types.back().records.front().get());
  require(map->storedLength() == 30 && map->names.empty());
  return 0;
}
