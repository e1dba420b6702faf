// Icon families and caches as records: made, filled, asked and disposed of.

#include <lumenfold/resources.h>

#include <algorithm>

#include "drawing/icons/icons.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Keeps icon families and icon caches as cleared records whose member slots run parallel to
// iconFamilyTypes, so the index of a type in that table is also its slot. A family starts empty
// and is filled by type, or from resources as a selector asks; walking and disposing go through
// the same slots. A cache is a family record that also carries a loader and its data. Its isCache
// mark tells the two apart, and the cache accessors test it before they touch the added fields.
constexpr int memberCount = std::size(iconFamilyTypes);

// The result is read from the memory error word that the allocation has just set, so no other
// memory call may come between the two lines. The output is written on failure too.
template <typename Record>
ErrorCode newRecord(Record*** out) {
  *out = newClearedRecord<Record>();
  return GetMemoryErrorWord();
}

ErrorCode newIconFamily(IconFamily*** out) { return newRecord(out); }

/// Null for a type that families don't have.
Handle* memberOf(IconFamily** family, FourCharacterCode type) {
  const auto* place = std::ranges::find(iconFamilyTypes, type);
  if (!family || place == std::end(iconFamilyTypes)) return nullptr;
  // This points into the record itself, so it holds only until the record moves. Callers use it at
  // once and don't keep it.
  return &(*family)->members[place - iconFamilyTypes];
}

// The slot takes over the handle as it is. A handle that was there before is overwritten, not
// destroyed, so whoever still needs it has to get it first.
ErrorCode setIconFamilyMember(Handle member, IconFamily** family, FourCharacterCode type) {
  Handle* place = memberOf(family, type);
  if (!place) return parameterError;
  *place = member;
  return noError;
}

ErrorCode getIconFamilyMember(Handle* out, IconFamily** family, FourCharacterCode type) {
  const Handle* place = memberOf(family, type);
  if (!place) return parameterError;
  *out = *place;
  return noError;
}

bool isSelected(int place, std::uint32_t selector) {
  // Each size has its own byte of the selector, and the three depths are that byte's lowest bits.
  // Place 4 is the second depth of the second size: 4 / 3 * 8 + 4 % 3 = 9, so it is chosen by
  // 0x200.
  return selector >> (place / 3 * 8 + place % 3) & 1;
}

ErrorCode forEachIconFamilyMember(IconFamily** family, std::uint32_t selector, IconAction action,
                                  Word data) {
  if (!family || !action) return parameterError;
  // The action receives the address of a slot within the record and may allocate, so the record
  // has to stay where it is for the whole walk.
  const LockedHandle locked(asHandle(family));
  for (int i = 0; i < memberCount; ++i) {
    if (!isSelected(i, selector)) continue;
    // Empty slots are handed over as well, so an action can fill them. The first error ends the
    // walk and becomes the result.
    if (const ErrorCode error = action(iconFamilyTypes[i], &(*family)->members[i], data))
      return error;
  }
  return noError;
}

ErrorCode getIconFamily(IconFamily*** out, std::int16_t id, std::uint32_t selector) {
  if (const ErrorCode error = newIconFamily(out)) return error;
  for (int i = 0; i < memberCount; ++i) {
    if (!isSelected(i, selector)) continue;
    // Loaded into a local first: loading can move the new record, so the record is only looked up
    // afterwards.
    const Handle member = LoadResourceById(iconFamilyTypes[i], id);
    // The first selected type without a resource ends the filling, still with noError; the slots
    // from there on stay null.
    if (!member) break;
    (**out)->members[i] = member;
  }
  return noError;
}

ErrorCode disposeIconFamily(IconFamily** family, std::uint8_t disposeMembers) {
  if (!family) return parameterError;
  for (int i = 0; disposeMembers && i < memberCount; ++i) {
    const Handle member = std::exchange((*family)->members[i], nullptr);
    // Handles that belong to resources are left alone, for the resource map still refers to them;
    // only plain ones are destroyed.
    if (member && !(GetHandleFlags(member) & handleIsResource)) DestroyHandle(member);
  }
  DestroyHandle(asHandle(family));
  return GetMemoryErrorWord();
}

ErrorCode setIconFamilyLabel(IconFamily** family, std::int16_t label) {
  // The label goes into the high byte, where a transform has its label bits: 3 is stored as
  // 0x0300. That lets plotFamily merge it without shifting.
  if (!family || label < 0 || label > 7) return parameterError;
  (*family)->label = static_cast<std::uint16_t>(label << 8);
  return noError;
}

std::int16_t getIconFamilyLabel(IconFamily** family) {
  return family ? static_cast<std::int16_t>((*family)->label >> 8) : std::int16_t{0};
}

// ---- Caches ------------------------------------------------------------------------------------

ErrorCode newIconCache(IconCache*** out, IconLoader loader, Word data) {
  if (const ErrorCode error = newRecord(out)) return error;
  IconCache& cache = ***out;
  // Without this mark the accessors refuse the record, and plotting would never ask the loader.
  // The member slots stay null until they are first wanted.
  cache.isCache = 1;
  cache.data = data;
  cache.loader = loader;
  return noError;
}

template <auto IconCache::*field, typename T>
ErrorCode getOfCache(IconCache** cache, T* out) {
  if (!cache || !(*cache)->isCache || !out) return parameterError;
  *out = (*cache)->*field;
  return noError;
}

// Members already loaded stay in their slots, so a new loader or new data only matters for slots
// that are still null.
template <auto IconCache::*field, typename T>
ErrorCode setOfCache(IconCache** cache, T value) {
  if (!cache || !(*cache)->isCache) return parameterError;
  (*cache)->*field = value;
  return noError;
}

constexpr Implementation operations[] = {
    implements<NewIconFamily, newIconFamily>(),
    implements<SetIconFamilyMember, setIconFamilyMember>(),
    implements<GetIconFamilyMember, getIconFamilyMember>(),
    implements<ForEachIconFamilyMember, forEachIconFamilyMember>(),
    implements<GetIconFamily, getIconFamily>(),
    implements<DisposeIconFamily, disposeIconFamily>(),
    implements<SetIconFamilyLabel, setIconFamilyLabel>(),
    implements<GetIconFamilyLabel, getIconFamilyLabel>(),
    implements<NewIconCache, newIconCache>(),
    implements<GetIconCacheData, getOfCache<&IconCache::data, Word>>(),
    implements<SetIconCacheData, setOfCache<&IconCache::data, Word>>(),
    implements<GetIconCacheLoader, getOfCache<&IconCache::loader, IconLoader>>(),
    implements<SetIconCacheLoader, setOfCache<&IconCache::loader, IconLoader>>(),
};
const OperationList iconFamilyOperations{operations};

}  // namespace
}  // namespace lumenfold
