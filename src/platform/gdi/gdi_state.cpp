/*
 * Holds the lock and the handle table, and works out where and in which pixel values a context
 * draws. Handles join a slot number with a generation, so that one kept after deletion no longer
 * matches its slot. canvasOf reuses a context's drawable area until the screen's arrangement
 * number differs from the one stored with it. The table and the cached areas have no protection of
 * their own: callers hold the lock from lockGdi.
 */
#include "platform/gdi/gdi_state.h"

#include "platform/gdi/screen.h"

namespace lumenfold::platform {

void GdiMutex::lock() {
  // Only the owner can find its own id here, so a nested lock skips the waiting.
  if (owner_ != std::this_thread::get_id()) {
    // A waiting thread holds next_ while it waits for taken_. The thread that just unlocked must
    // queue behind it and can't grab the lock again first.
    const std::lock_guard turn(next_);
    taken_.lock();
    owner_ = std::this_thread::get_id();
  }
  ++levels_;
}

void GdiMutex::unlock() {
  if (--levels_ > 0) return;
  // Cleared before taken_ is released; afterwards it could wipe out the next owner's id.
  owner_ = std::thread::id();
  taken_.unlock();
}

GdiLock lockGdi() {
  static auto& mutex = *new GdiMutex;  // threads may outlive static objects
  return GdiLock(mutex);
}

// ---- Handles

HandleTable& handles() {
  static auto& table = *new HandleTable;
  return table;
}

void* HandleTable::add(std::shared_ptr<Object> object) {
  // The place has to fit the low 16 bits of a handle.
  constexpr std::size_t limit = 0x10000;
  std::size_t place = slots_.size();
  if (!free_.empty()) {
    place = free_.back();
    free_.pop_back();
  } else if (place < limit) {
    slots_.emplace_back();
  } else {
    return nullptr;
  }
  Slot& slot = slots_[place];
  slot.object = std::move(object);
  // Place 5 in generation 1 becomes 0x10005. Generations start at 1, so handles stay above 0xFFFF
  // and apart from the small numbers brushColor takes as system colours.
  slot.object->handle = reinterpret_cast<void*>(slot.generation << 16 | place);
  return slot.object->handle;
}

const std::shared_ptr<Object>& HandleTable::operator[](const void* handle) const {
  static const std::shared_ptr<Object> none;
  const auto number = reinterpret_cast<std::uintptr_t>(handle);
  const std::size_t place = number & 0xFFFF;
  // A null handle has generation 0, which no slot has, so it is refused too.
  if (place >= slots_.size() || slots_[place].generation != number >> 16) return none;
  return slots_[place].object;
}

void HandleTable::remove(const void* handle) {
  if (!(*this)[handle]) return;
  const std::size_t place = reinterpret_cast<std::uintptr_t>(handle) & 0xFFFF;
  Slot& slot = slots_[place];
  // Runs from 1 to 0x7FFF and then back to 1, never 0.
  slot.generation = slot.generation % 0x7FFF + 1;  // handles fit 32 bits, also signed ones
  // Keeps the object until the function ends, so that its destructor runs when the slot is already
  // empty and listed as free.
  const std::shared_ptr<Object> last = std::move(slot.object);
  free_.push_back(place);
}

// ---- Where a context draws

static void workOutDrawable(ContextObject& context, const Raster& raster) {
  Region area(raster.bounds());
  context.origin = {};
  if (context.window) {
    const WindowCanvas window = canvasOfWindow(context);
    context.origin = window.origin;
    area = Region::combine(area, window.visible, RGN_AND);
  }
  if (context.clip) {
    // A copy is shifted, as the context's clip stays in its own coordinates: with origin x 100, a
    // left edge of 10 becomes 110.
    Region clip = *context.clip;
    clip.offset(context.origin.x, context.origin.y);
    area = Region::combine(area, clip, RGN_AND);
  }
  context.drawable = std::move(area);
  context.drawableOf = screen().arrangement;
}

Canvas canvasOf(ContextObject& context) {
  const Raster& raster = context.bitmap ? context.bitmap->raster : screen().bitmap->raster;
  if (context.drawableOf != screen().arrangement) workOutDrawable(context, raster);
  // The rectangles point into the context, so the canvas is good only until its drawable area is
  // worked out again.
  return {raster, context.origin, context.drawable.rectangles()};
}

// ---- Colours

static bool isPaletteIndex(COLORREF color) { return color >> 24 == 1; }

static const PALETTEENTRY* selectedEntry(const ContextObject& context, COLORREF color) {
  const std::size_t index = color & 0xFFFF;
  const auto& palette = context.palette;
  return palette && index < palette->entries.size() ? &palette->entries[index] : nullptr;
}

std::uint32_t colorOf(const ContextObject& context, COLORREF color) {
  if (!isPaletteIndex(color)) return swapColor(color & 0xFFFFFF);
  const PALETTEENTRY* entry = selectedEntry(context, color);
  // An index beyond the palette gives black.
  if (!entry) return 0;
  return colorOf(entry->peFlags & PC_EXPLICIT ? screen().palette[entry->peRed] : *entry);
}

std::uint32_t pixelOf(const ContextObject& context, const Raster& raster, COLORREF color) {
  const bool onHardware = !context.bitmap && raster.layout.indexed();
  if (onHardware && isPaletteIndex(color)) {
    const PALETTEENTRY* entry = selectedEntry(context, color);
    if (entry && entry->peFlags & PC_EXPLICIT) return entry->peRed;
    const std::size_t index = color & 0xFFFF;
    // Only a realised palette has places. Before that, the colour itself is converted below.
    if (entry && index < context.palette->places.size()) return context.palette->places[index];
  }
  return ColorCodec(raster).toPixel(colorOf(context, color));
}

std::optional<COLORREF> brushColor(HBRUSH brush) {
  const auto number = reinterpret_cast<std::uintptr_t>(brush);
  // 6 means system colour 5; 0 is left out because it is the null handle.
  if (number != 0 && number <= 0xFFFF) return GetSysColor(static_cast<std::int32_t>(number) - 1);
  const auto* object = find<BrushObject>(brush);
  if (!object || object->brush.lbStyle != BS_SOLID) return std::nullopt;
  return object->brush.lbColor;
}

}  // namespace lumenfold::platform
