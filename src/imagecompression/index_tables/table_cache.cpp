// Colour index tables are made once for a pair of source colours and device, and shared. One that
// nobody uses stays in its slot, purgeable, until the slot is needed.

#include <lumenfold/image_internals.h>
#include <lumenfold/resources.h>

#include <array>
#include <numeric>

#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/descriptions/descriptions.h"
#include "imagecompression/manager.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

using Slot = ColorIndexTableSlot;
using OwnedTable = OwnedRecord<ColorIndexTable>;

// usedRecently is set each time a table is handed out and taken away by the sweep in slotToReuse.
constexpr std::uint16_t usedRecently = 0x2000, inOwnMemory = 0x4000;
constexpr std::size_t indexCount = 256;
// A word has four bytes. 256 words take 1024 of the 1036, two words for each index take 2048 of
// the 2060, and the direct table's 32 * 32 * 16 words take 0x10000 of the 0x10010.
constexpr std::int32_t translationSize = 1036, fourBitTranslationSize = 2060,
                       directColorsSize = 0x10010, ditheringSize = 4416;

// A slot is empty, in use, or kept with a use count of 0. In the last state its memory may be
// purged at some point, which leaves a handle that points to null.
std::array<Slot, 16> slots;

template <typename Test>
Slot* findSlot(Test test) {
  const auto found = std::ranges::find_if(slots, test);
  return found != slots.end() ? &*found : nullptr;
}

// Callers must rule out null first, since it would match an empty slot.
Slot* slotOf(ColorIndexTable** table) {
  return findSlot([table](const Slot& slot) { return slot.table == table; });
}

// Both tests are needed: the first finds an empty slot, the second a table whose memory was
// purged.
bool holdsTable(const Slot& slot) { return slot.table && *slot.table; }

// Doesn't look at the use count; that is up to the caller.
void clear(Slot& slot) {
  destroyRecord(slot.table);
  slot = {};
}

/// Null when all are in use.
Slot* slotToReuse() {
  // Three choices, best first: a slot that holds nothing, an unused one not marked as recent, and
  // then any unused one after all marks are wiped.
  const auto unused = [](const Slot& slot) { return slot.useCount == 0; };
  if (Slot* slot = findSlot([](const Slot& each) { return !holdsTable(each); })) return slot;
  if (Slot* slot =
          findSlot([&](const Slot& each) { return unused(each) && !(each.flags & usedRecently); }))
    return slot;
  // Wiping the marks, also those of tables in use, starts a new round: a table not asked for again
  // before the next search is then first to go.
  for (Slot& slot : slots) slot.flags &= ~usedRecently;
  return findSlot(unused);
}

// All direct colours share the seed 0, so one table serves them all on a device. fillTable stores
// the same 0 and reads it back as "direct".
std::uint32_t sourceSeedOf(ColorLookupTable** source) {
  const std::uint32_t seed = colorSeedOf(source);
  return isDirectColorSeed(seed) ? 0 : seed;
}

// Direct colours on a device that isn't indexed need no translation, so there is neither a table
// nor an error.
bool needsNoTable(ColorLookupTable** source, GraphicsDevice** device) {
  return sourceSeedOf(source) == 0 && mapOf(device).pixelType != 0;
}

// Dithering tables must be ruled out by their flag: their seeds stay 0 from the cleared record,
// and a source seed of 0 would otherwise look like direct colours. The table must be in memory.
bool isMadeFor(const ColorIndexTable& table, ColorLookupTable** source, GraphicsDevice** device) {
  return !(table.flags & ditheringIndexTable) && table.sourceSeed == sourceSeedOf(source) &&
         table.destinationSeed == colorSeedOf(mapOf(device).colorTable);
}

// ---- Making a table ----------------------------------------------------------------------------

void loadBlueNoise(std::span<std::uint8_t> to) {
  // If the resource can't be had, the bytes stay as they were, which is 0 in a new table. That
  // isn't reported.
  constexpr std::int16_t blueNoiseId = -19199;
  const LibraryResourcesScope resources;
  if (resources.error()) return;
  SetResourceLoadFlag(1);
  if (const Handle noise = LoadResourceById("blue"_4cc, blueNoiseId)) {
    const auto bytes = bytesOf(noise);
    // The smaller size counts, so neither a short nor a long resource runs past an end.
    std::copy_n(bytes.begin(), std::min(bytes.size(), to.size()), to.begin());
    FreeResourceHandle(noise);
  }
}

void fillDitheringTable(ColorIndexTable** table) {
  constexpr std::size_t noiseSize = 64 * 64;
  // Loading the noise can move unlocked memory, and the span below points straight into the table.
  const LockedHandle lock(asHandle(table));
  const auto bytes = bytesOf(asHandle(table));
  (*table)->flags = ditheringIndexTable;
  loadBlueNoise(bytes.subspan(sizeof(ColorIndexTable), noiseSize));
  // The ramp gives each value from 0 to 255 back, and the bytes behind it are all 255. A sum that
  // goes slightly past 255 is thus held at 255 by the lookup alone.
  const auto ramp = bytes.begin() + ColorIndexTable::ditherRampOffset;
  std::iota(ramp, ramp + indexCount, std::uint8_t{0});
  std::fill(ramp + indexCount, bytes.end(), std::uint8_t{0xFF});
}

// Works on the current device, as the build call names none; fillTable makes the given device
// current first.
ErrorCode refreshInverseTable(GraphicsDevice** device) {
  InverseColorTable** inverse = (*device)->inverseTable;
  // The inverse table is current only if it has been built at all and carries the seed of the
  // device's present colours.
  if ((*inverse)->resolution != 0 && (*inverse)->seed == colorSeedOf(mapOf(device).colorTable))
    return noError;
  BuildInverseTable(nullptr, nullptr, 0);
  return drawingError();
}

// The words start at 0 in a cleared record, so indices beyond a short colour table give pixel
// value 0.
void fillWithPixelValues(ColorLookupTable** source, int pixelSize, ColorIndexTable** table) {
  const LockedHandle lock(asHandle(source));
  const auto entries = entriesOf(source);
  bool identity = true;
  for (std::size_t index = std::min(entries.size(), indexCount); index-- > 0;) {
    // The value is that of the current device, hence the scope in fillTable.
    const std::uint32_t value = colorToPixelValue(entries[index].color);
    (*table)->words()[index] = value;
    identity &= value == index;
  }
  // Must be decided on the plain values. Replication turns 5 into 0x05050505, which no longer
  // equals its index. Only entries that exist are judged.
  if (identity) (*table)->flags = identityIndexTable;
  if (pixelSize == 16) ReplicateSixteenBitTable(table);
  if (pixelSize == 8) ReplicateEightBitTable(table);
}

// Expects a cleared record of the size newTable picks; the branches here follow the same order as
// the sizes there.
ErrorCode fillTable(ColorLookupTable** source, GraphicsDevice** device, ColorIndexTable** table) {
  const CurrentDeviceScope scope(device);
  const int pixelSize = mapOf(device).pixelSize;
  (*table)->sourceSeed = sourceSeedOf(source);
  (*table)->destinationSeed = colorSeedOf(mapOf(device).colorTable);
  const bool direct = (*table)->sourceSeed == 0;
  // Only these two kinds look colours up in the inverse table, so the others can't fail for its
  // sake.
  if (direct || pixelSize == 4)
    if (const ErrorCode error = refreshInverseTable(device)) return error;
  if (direct) {
    BuildDitherTable((*device)->inverseTable, mapOf(device).colorTable, table);
  } else if (pixelSize == 1) {
    BuildOneBitTable(source, table);
  } else if (pixelSize == 4) {
    BuildFourBitTable((*device)->inverseTable, source, table);
  } else {
    fillWithPixelValues(source, pixelSize, table);
  }
  return noError;
}

ErrorCode newTable(ColorLookupTable** source, GraphicsDevice** device, bool dithering,
                   OwnedTable& table) {
  // Direct colours are tested before the depth: on a 4-bit device they still need the large table.
  const std::int32_t size = dithering                      ? ditheringSize
                            : sourceSeedOf(source) == 0    ? directColorsSize
                            : mapOf(device).pixelSize == 4 ? fourBitTranslationSize
                                                           : translationSize;
  // Cleared memory is relied upon: flags and unused words are never written when they are to be 0.
  table.reset(newClearedRecord<ColorIndexTable>(size));
  if (!table) return memoryFullError;
  if (!dithering) return fillTable(source, device, table.get());
  fillDitheringTable(table.get());
  return noError;
}

// ---- Operations --------------------------------------------------------------------------------

std::uint16_t answerFlagsOf(ColorIndexTable** table) {
  // An identity table reports no translation, so the caller may use the image's indices as they
  // are.
  return table && !((*table)->flags & identityIndexTable) ? indexTableTranslates : 0;
}

// On success the caller has one use of the table and must give it back with
// releaseColorIndexTable. Success can also mean a null table, when none is needed.
ErrorCode makeColorIndexTable(ColorLookupTable** source, GraphicsDevice** device,
                              ColorIndexTable*** out, std::uint16_t flags,
                              std::uint16_t* outFlags) {
  if (!out) return parameterError;
  *out = nullptr;
  if (outFlags) *outFlags = 0;
  // refreshInverseTable reports the drawing error, so one left from earlier work would look like a
  // failure here.
  setDrawingError(noError);
  if (!device) device = currentDevice();
  if (needsNoTable(source, device)) return noError;
  const bool dithering = flags & ditheringIndexTable;
  // A dithering table depends on neither source nor device, so a single one serves all such
  // requests.
  Slot* slot = findSlot([&](const Slot& each) {
    return holdsTable(each) && (dithering ? (*each.table)->flags & ditheringIndexTable
                                          : isMadeFor(**each.table, source, device));
  });
  if (slot) {
    // A kept table with no users is purgeable. It must be pinned before anything else can claim
    // its memory.
    MarkHandleUnpurgeable(asHandle(*out = slot->table));
  } else {
    OwnedTable table;
    if (const ErrorCode error = newTable(source, device, dithering, table)) return error;
    *out = table.release();
    // If all 16 slots are in use, the table is handed out without one. It then belongs to the
    // caller alone, and its release destroys it.
    if ((slot = slotToReuse())) {
      // The slot may still own an old table or the empty handle of a purged one.
      clear(*slot);
      slot->table = *out;
      slot->flags = inOwnMemory;
    }
  }
  if (slot) {
    // Found and new tables are counted alike, so the first user of a new table brings the count to
    // 1.
    ++slot->useCount;
    slot->flags |= usedRecently;
  }
  if (outFlags) *outFlags = answerFlagsOf(*out);
  return noError;
}

// A table without a slot is destroyed at once. One with a slot only loses a use: from 2 to 1
// nothing else happens, from 1 to 0 it becomes purgeable but can still be found. Surplus releases
// do nothing to it.
ErrorCode releaseColorIndexTable(ColorIndexTable** table) {
  if (!table) return noError;
  Slot* slot = slotOf(table);
  if (!slot) {
    destroyRecord(table);
  } else if (slot->useCount > 0 && --slot->useCount == 0) {
    // Locks that were never undone end with the last user, so the next one starts from 0.
    slot->lockCount = 0;
    SetHandleFlags(asHandle(table), handlePurgeable);
  }
  return noError;
}

ErrorCode updateColorIndexTable(ColorLookupTable** source, GraphicsDevice** device,
                                ColorIndexTable*** inOut, std::uint16_t flags,
                                std::uint16_t* outFlags) {
  if (outFlags) *outFlags = 0;
  if (!inOut) return parameterError;
  if (!device) device = currentDevice();
  // A purged table can't be examined, so it falls through and is replaced.
  if (ColorIndexTable** table = *inOut; table && *table) {
    // It fits each source and device, so it is kept whatever has changed.
    if ((*table)->flags & ditheringIndexTable) return noError;
    if (isMadeFor(**table, source, device) && !needsNoTable(source, device)) {
      if (outFlags) *outFlags = answerFlagsOf(table);
      return noError;
    }
  }
  // From here the old handle may be gone. makeColorIndexTable sets the variable to null before it
  // can fail, so the caller isn't left with it.
  releaseColorIndexTable(*inOut);
  const ErrorCode error = makeColorIndexTable(source, device, inOut, flags, outFlags);
  // Says that the former table was given up, which also holds when none took its place.
  if (outFlags) *outFlags |= indexTableIsNew;
  return error;
}

ErrorCode lockColorIndexTable(ColorIndexTable** table, std::uint8_t lock) {
  if (!table) return parameterError;
  if (!*table) return handleLockedError;
  Slot* slot = slotOf(table);
  if (lock) {
    // Users share the handle, so locks are counted in the slot: after two locks the first unlock
    // changes nothing and the second lets the memory move. A table without a slot has no count and
    // is unlocked at once.
    if (slot) ++slot->lockCount;
    LockHandle(asHandle(table));
  } else if (!slot || (slot->lockCount > 0 && --slot->lockCount == 0)) {
    UnlockHandle(asHandle(table));
  }
  return noError;
}

ErrorCode findColorIndexTableSlot(GraphicsDevice** device, Slot** out) {
  constexpr ErrorCode notCached = -1;
  if (!out) return parameterError;
  *out = nullptr;
  ColorIndexTable** table = nullptr;
  if (const ErrorCode error = makeColorIndexTable(nullptr, device, &table, 0, nullptr))
    return error;
  // The use taken by making the table stays with the caller, who returns it with
  // releaseColorIndexTableSlot.
  if (table && (*out = slotOf(table))) return noError;
  // Reached with a table that got no slot, which is destroyed here, or with none at all, which
  // release accepts.
  releaseColorIndexTable(table);
  return notCached;
}

ErrorCode releaseColorIndexTableSlot(Slot* slot) {
  return releaseColorIndexTable(slot ? slot->table : nullptr);
}

constexpr Implementation operations[] = {
    implements<MakeColorIndexTable, makeColorIndexTable>(),
    implements<UpdateColorIndexTable, updateColorIndexTable>(),
    implements<ReleaseColorIndexTable, releaseColorIndexTable>(),
    implements<LockColorIndexTable, lockColorIndexTable>(),
    implements<FindColorIndexTableSlot, findColorIndexTableSlot>(),
    implements<ReleaseColorIndexTableSlot, releaseColorIndexTableSlot>(),
};
const OperationList tableCacheOperations{operations};

}  // namespace

// Frees the handles whose memory is gone, so that their slots are plainly empty again.
void dropPurgedIndexTables() {
  for (Slot& slot : slots)
    if (!holdsTable(slot)) clear(slot);
}

// Ignores use counts, so no table may be in use any more. Shutting down disposes of the sequences
// first.
void freeIndexTables() { std::ranges::for_each(slots, clear); }

}  // namespace lumenfold
