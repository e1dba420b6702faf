// The memory manager's records, where they lie, and how a block's address leads to its record.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace lumenfold {

enum class BlockKind : std::uint8_t { free = 0, pointer = 2, handle = 4 };

struct HandleRecord {
  void* block;
  HandleRecord* self;      // the record's own address while it is a valid handle
  std::uint32_t size;      // as asked for
  std::uint32_t capacity;  // as allocated
  std::uint8_t flags;
  BlockKind kind;
  HandleRecord* next;  // in use: newest first; free: the next free one
  HandleRecord* previous;
  HandleRecord* sameHash;
};

/// Slabs of records, aligned to their size so that an address tells its slab.
class RecordSlabs {
 public:
  static constexpr std::size_t slabBytes = 0x10000;
  static constexpr std::size_t perSlab = slabBytes / sizeof(HandleRecord);

  ~RecordSlabs() { clear(); }

  /// A chain of free records, or null.
  HandleRecord* add() {
    auto* slab = static_cast<HandleRecord*>(std::aligned_alloc(slabBytes, slabBytes));
    if (!slab) return nullptr;
    std::fill_n(slab, perSlab, HandleRecord{});
    for (std::size_t i = 0; i + 1 < perSlab; ++i) slab[i].next = &slab[i + 1];
    slabs_.push_back(slab);
    if (slabs_.size() * 2 > places_.size())
      rehash();
    else
      insert(slab);
    return slab;
  }

  /// Whether a record could lie at the address: it may then be read.
  bool mayHold(const void* address) const {
    const auto number = reinterpret_cast<std::uintptr_t>(address);
    const std::uintptr_t slab = number & ~(slabBytes - 1), offset = number - slab;
    if (places_.empty() || slab == 0 || offset % sizeof(HandleRecord) != 0 ||
        offset / sizeof(HandleRecord) >= perSlab)
      return false;
    for (std::size_t i = place(slab); places_[i] != 0; i = (i + 1) & (places_.size() - 1)) {
      if (places_[i] == slab) return true;
    }
    return false;
  }

  void clear() {
    for (HandleRecord* slab : slabs_) std::free(slab);
    slabs_.clear();
    places_.clear();
  }

 private:
  std::size_t place(std::uintptr_t slab) const {
    return (slab / slabBytes * 0x9E3779B97F4A7C15u >> 32) & (places_.size() - 1);
  }
  void insert(HandleRecord* slab) {
    const auto number = reinterpret_cast<std::uintptr_t>(slab);
    std::size_t i = place(number);
    while (places_[i] != 0) i = (i + 1) & (places_.size() - 1);
    places_[i] = number;
  }
  void rehash() {
    places_.assign(std::max<std::size_t>(16, places_.size() * 2), 0);
    for (HandleRecord* slab : slabs_) insert(slab);
  }

  std::vector<HandleRecord*> slabs_;
  std::vector<std::uintptr_t> places_;  // open addressing, a power of two long
};

/// Finds the record of a block by its address.
class BlockIndex {
 public:
  void insert(HandleRecord* record) {
    if (count_ >= buckets_.size()) grow();
    HandleRecord*& head = buckets_[bucket(record->block)];
    record->sameHash = head;
    head = record;
    ++count_;
  }
  void remove(HandleRecord* record) {
    for (HandleRecord** link = &buckets_[bucket(record->block)]; *link; link = &(*link)->sameHash) {
      if (*link != record) continue;
      *link = record->sameHash;
      --count_;
      return;
    }
  }
  HandleRecord* find(const void* block) const {
    if (buckets_.empty()) return nullptr;
    HandleRecord* record = buckets_[bucket(block)];
    while (record && record->block != block) record = record->sameHash;
    return record;
  }
  void clear() {
    buckets_.clear();
    count_ = 0;
  }

 private:
  std::size_t bucket(const void* block) const {
    const auto number = reinterpret_cast<std::uintptr_t>(block) >> 4;
    return (number * 0x9E3779B97F4A7C15u >> 20) & (buckets_.size() - 1);
  }
  void grow() {
    std::vector<HandleRecord*> old(std::max<std::size_t>(2048, buckets_.size() * 2));
    old.swap(buckets_);
    for (HandleRecord* record : old) {
      while (record) {
        HandleRecord* next = record->sameHash;
        HandleRecord*& head = buckets_[bucket(record->block)];
        record->sameHash = head;
        head = record;
        record = next;
      }
    }
  }

  std::vector<HandleRecord*> buckets_;
  std::size_t count_ = 0;
};

}  // namespace lumenfold
