// The current device's colour table as clients work on it: their matching procedures, protected and
// reserved entries, entries set, saved and restored.

#include <algorithm>
#include <vector>

#include "drawing/colors/color_procedures.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "drawing/screen/screen_palette.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

using Chain = DeviceColorProcChain;

// The chain stores procedures of both kinds under one general type. Each must be cast back to the
// type it was added with before it is called.
template <typename Proc>
Proc procedureOf(const Chain& link) {
  return reinterpret_cast<Proc>(link.procedure);
}

}  // namespace

bool askSearchProcedures(const GraphicsDevice& device, const RGBTriple& color,
                         std::uint32_t* value) {
  for (Chain** each = device.searchChain; each; each = (*each)->next) {
    // Each procedure gets a fresh copy, so one that alters the colour and declines doesn't affect
    // the next. The first to accept ends the search.
    RGBTriple copy = color;
    if (procedureOf<ColorSearchProc>(**each)(&copy, value)) return true;
  }
  return false;
}

bool askComplementProcedures(const GraphicsDevice& device, RGBTriple* color) {
  // Here the procedures work on the caller's colour itself, so what one changes before declining
  // is seen by the next.
  for (Chain** each = device.complementChain; each; each = (*each)->next)
    if (procedureOf<ColorComplementProc>(**each)(color)) return true;
  return false;
}

void disposeColorProcedures(GraphicsDevice& device) {
  for (Chain*** head : {&device.searchChain, &device.complementChain}) {
    // The head moves on before its link is destroyed, as the link holds the way to the next. Both
    // chains end up null.
    while (Chain** first = *head) {
      *head = (*first)->next;
      DestroyHandle(asHandle(first));
    }
  }
}

namespace {

template <Chain** GraphicsDevice::*chain, typename Proc>
void addProcedure(Proc procedure) {
  if (!procedure) return;
  Chain** link = newClearedRecord<Chain>();
  if (!link) return setDrawingError(memoryFullError);
  // The device is looked up after the allocation, which may move records that are reached through
  // handles. The new link goes to the front, so the procedure added last is asked first.
  GraphicsDevice& device = **currentDevice();
  **link = {device.*chain, reinterpret_cast<void (*)()>(procedure)};
  device.*chain = link;
}

template <Chain** GraphicsDevice::*chain, typename Proc>
void removeProcedure(Proc procedure) {
  // place points to the chain's head or to the next field of a link, so removing the first link
  // needs no case of its own. One call removes one link: a procedure added twice has to be removed
  // twice. One that isn't there is no error.
  for (Chain*** place = &((*currentDevice())->*chain); *place; place = &(**place)->next) {
    if (procedureOf<Proc>(***place) != procedure) continue;
    Chain** gone = *place;
    *place = (*gone)->next;
    return DestroyHandle(asHandle(gone));
  }
}

// ---- Entries -----------------------------------------------------------------------------------

constexpr std::uint16_t anybody = 255;  // a client id that stands for no particular client

ColorLookupTable** deviceTable() { return mapOf(currentDevice()).colorTable; }

/// The entry of the device's table; null, with the error as the result, beyond its end.
ColorEntry* deviceEntry(int index) {
  // The pointer leads into the table's own memory, so use it before anything that can move the
  // table.
  const std::span<ColorEntry> entries = entriesOf(deviceTable());
  if (index >= 0 && index < std::ssize(entries)) return &entries[static_cast<std::size_t>(index)];
  setDrawingError(colorIndexError);
  return nullptr;
}

void setDeviceClientId(std::int16_t id) {
  (*currentDevice())->clientId = static_cast<std::uint16_t>(id);
}

/// Sets or clears a flag; false when there is no such entry or it has the flag already.
bool flagEntry(ColorEntry* entry, std::uint16_t flag, bool on) {
  if (!entry) return false;
  // Setting a flag twice is an error, while clearing one that isn't set succeeds.
  if (on && entry->value & flag) {
    setDrawingError(colorProtectedError);
    return false;
  }
  entry->value = static_cast<std::uint16_t>(on ? entry->value | flag : entry->value & ~flag);
  return true;
}

void protectDeviceEntry(std::int16_t index, std::uint8_t protect) {
  flagEntry(deviceEntry(index), protectedEntry, protect);
}

void reserveDeviceEntry(std::int16_t index, std::uint8_t reserve) {
  ColorEntry* entry = deviceEntry(index);
  if (!flagEntry(entry, reservedEntry, reserve)) return;
  // The client's id goes into the high byte and the low byte stays. Only 8 bits of the id fit, so
  // client 0x105 is kept as 5, and mayChange compares just those bits. Releasing an entry leaves
  // the id behind, where it means nothing without the flag.
  if (reserve)
    entry->value =
        static_cast<std::uint16_t>((entry->value & 0xFF) | (*currentDevice())->clientId << 8);
  (*deviceTable())->seed = newColorSeed();
}

bool isIndexedDevice() {
  if ((*currentDevice())->type == indexedDevice) return true;
  setDrawingError(notIndexedDeviceError);
  return false;
}

/// A reserved entry is its client's, and whoever the device names as no particular client's.
bool mayChange(const ColorEntry& entry) {
  // Protection holds for everybody, the client who reserved the entry included.
  if (entry.value & protectedEntry) return false;
  const std::uint16_t client = (*currentDevice())->clientId & 0xFF;
  return !(entry.value & reservedEntry) || client == anybody || entry.value >> 8 == client;
}

void setDeviceEntries(std::int16_t start, std::int16_t last, ColorEntry* entries) {
  if (!isIndexedDevice()) return;
  if (drawingState().initialized) drawingGlobals().flags |= 1 << 4;
  // All entries are checked before the first is changed, so an error leaves the whole table as it
  // was. last is the index of the last entry: 0 means one entry, a negative number none.
  for (int i = 0; i <= last; ++i) {
    const ColorEntry* entry = deviceEntry(placeOfEntry(start, i, entries[i]));
    if (!entry) return;
    if (!mayChange(*entry)) return setDrawingError(colorProtectedError);
  }
  bool changed = false;
  for (int i = 0; i <= last; ++i) {
    // The first pass has found each of these places, so the pointer can't be null here. Only the
    // colour is replaced; the value with its flags stays.
    RGBTriple& color = deviceEntry(placeOfEntry(start, i, entries[i]))->color;
    changed |= color != entries[i].color;
    color = entries[i].color;
  }
  // A new seed tells others that the table has changed, so equal colours keep the old one. The
  // screen is shown the colours in either case.
  if (changed) (*deviceTable())->seed = newColorSeed();
  if (hasFlag(**currentDevice(), deviceFlag::screen)) showScreenColors(start, last, entries);
}

void saveDeviceEntries(ColorLookupTable** source, ColorLookupTable** destination,
                       ColorEntryRequest* request) {
  if (!isIndexedDevice()) return;
  // No source means the current device's table.
  if (!source) source = deviceTable();
  const int count = std::max(request->last + 1, 0);
  ResizeHandle(asHandle(destination), colorTableSize(count));
  if (GetMemoryErrorWord() != noError) return setDrawingError(inverseTableError);
  (*destination)->seed = 0;
  (*destination)->flags = 0;
  (*destination)->lastIndex = request->last;
  const std::span<const ColorEntry> from = entriesOf(source);
  const std::span<ColorEntry> to = entriesOf(destination);
  for (std::size_t i = to.size(); i-- > 0;) {
    // A reference, because an index outside the table is replaced by -1 in the caller's request,
    // which restoreDeviceEntries then passes over. With 256 entries and the indices 3 and 300, the
    // first is copied, the second is cleared and its index becomes -1. The error is set, but the
    // other entries are still saved.
    std::int16_t& index = request->indices[i];
    if (index >= 0 && index < std::ssize(from)) {
      to[i] = from[static_cast<std::size_t>(index)];
    } else {
      to[i] = {};
      index = -1;
      setDrawingError(colorIndexError);
    }
  }
}

void restoreDeviceEntries(ColorLookupTable** source, ColorLookupTable** destination,
                          ColorEntryRequest* request) {
  if (!isIndexedDevice()) return;
  if (!destination) destination = deviceTable();
  const std::span<const ColorEntry> from = entriesOf(source);
  const std::span<ColorEntry> to = entriesOf(destination);
  // Limited by both the saved table and the request, whichever has fewer entries.
  const std::size_t count =
      std::min(from.size(), static_cast<std::size_t>(std::max(request->last + 1, 0)));
  bool changed = false;
  // It runs backwards, so if an index occurs twice, the entry that comes first in the request is
  // written last and stays.
  for (std::size_t i = count; i-- > 0;) {
    const std::int16_t index = request->indices[i];
    if (index == -1) continue;  // it could not be saved
    if (index < 0 || index >= std::ssize(to)) {
      setDrawingError(colorIndexError);
      continue;
    }
    // The whole entry goes back, its value with the flags included, unlike in setDeviceEntries.
    to[static_cast<std::size_t>(index)] = from[i];
    changed = true;
  }
  // Another table than the device's is only filled in: it gets no new seed, and nothing is shown.
  if (!changed || destination != deviceTable()) return;
  (*destination)->seed = newColorSeed();
  if (!hasFlag(**currentDevice(), deviceFlag::screen)) return;
  std::vector<ColorEntry> shown(to.begin(), to.end());  // showing them may move the table
  showScreenColors(0, static_cast<std::int16_t>(shown.size() - 1), shown.data());
}

constexpr Implementation operations[] = {
    implements<AddColorSearchProc,
               clearing<addProcedure<&GraphicsDevice::searchChain, ColorSearchProc>>>(),
    implements<AddColorComplementProc,
               clearing<addProcedure<&GraphicsDevice::complementChain, ColorComplementProc>>>(),
    implements<RemoveColorSearchProc,
               clearing<removeProcedure<&GraphicsDevice::searchChain, ColorSearchProc>>>(),
    implements<RemoveColorComplementProc,
               clearing<removeProcedure<&GraphicsDevice::complementChain, ColorComplementProc>>>(),
    implements<SetDeviceClientId, clearing<setDeviceClientId>>(),
    implements<ProtectDeviceEntry, clearing<protectDeviceEntry>>(),
    implements<ReserveDeviceEntry, clearing<reserveDeviceEntry>>(),
    implements<SetDeviceEntries, clearing<setDeviceEntries>>(),
    implements<SaveDeviceEntries, clearing<saveDeviceEntries>>(),
    implements<RestoreDeviceEntries, clearing<restoreDeviceEntries>>(),
};
const OperationList deviceEntryOperations{operations};

}  // namespace
}  // namespace lumenfold
