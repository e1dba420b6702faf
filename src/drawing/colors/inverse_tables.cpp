// Inverse tables: every cell of the RGB cube knows its nearest table entry. Each entry claims the
// cell of its colour, then all grow at once, cell by cell, until the cube is full.

#include <algorithm>
#include <array>
#include <memory>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/drawing_state.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// Turns a colour table into a lookup that gives a colour's nearest entry with one array access.
// buildInverseTable sizes the handle for the resolution and marks it unfinished; a table of pure
// greys is then mapped by brightness alone, and any other is flooded outward from its entries' own
// cells. Both ways leave out reserved entries and write one byte a cell. The tail's links differ:
// brightness to entry for greys, rings of entries that share a cell for colours.
constexpr std::size_t mostEntries = 256;  // a cell has one byte

// Looks into the table's handle without a copy, so the block must stay in place. Members keep this
// order, as flagged is worked out from all. A single value such as 1, with one of its low six bits
// set, makes all values count as indices, and then nothing is reserved.
struct Entries {
  std::span<const ColorEntry> all;
  bool flagged;  // the value words hold flags, as in device tables, and not indices

  explicit Entries(ColorLookupTable** table)
      : all(entriesOf(table).first(std::min(entriesOf(table).size(), mostEntries))),
        flagged(std::none_of(all.begin(), all.end(),
                             [](const ColorEntry& each) { return each.value & 0x3F; })) {}

  bool isReserved(std::size_t i) const { return flagged && all[i].value & reservedEntry; }
  // An empty or wholly reserved table counts as grey too, so a Flood has at least one entry to
  // seed.
  bool onlyGreys() const {
    for (std::size_t i = 0; i < all.size(); ++i) {
      const RGBTriple& c = all[i].color;
      if (!isReserved(i) && (c.red != c.green || c.green != c.blue)) return false;
    }
    return true;
  }
};

// ---- Greys -------------------------------------------------------------------------------------

using LevelMap = std::array<int, 256>;  // brightness to entry; -1: none yet

/// Gaps fill from both ends, one step a pass, so that their middles part evenly.
void fillGaps(LevelMap& map) {
  // After a fill, k skips one more place, or the new value would run through the whole gap in one
  // pass. With entries at levels 0 and 5, the first pass fills 1 and 4, the second 2 and 3. Level
  // 0 must be set beforehand, as neither loop writes it.
  for (bool changed = true; changed;) {
    changed = false;
    for (int k = 1; k < 256; ++k) {
      if (map[k] >= 0 || map[k - 1] < 0) continue;
      map[k] = map[k - 1];
      changed = true;
      ++k;
    }
    for (int k = 254; k > 0; --k) {
      if (map[k] >= 0 || map[k + 1] < 0) continue;
      map[k] = map[k + 1];
      changed = true;
      --k;
    }
  }
}

LevelMap mapLevels(const Entries& entries) {
  LevelMap map;
  map.fill(-1);
  // Of several entries with the same brightness the last one wins. Red stands for all three
  // components, as only greys come here.
  for (std::size_t i = 0; i < entries.all.size(); ++i)
    if (!entries.isReserved(i)) map[entries.all[i].color.red >> 8] = static_cast<int>(i);
  // Tables run from white to black: the ends default to their last and first place. A table that
  // has no such place lends the entry nearest in brightness.
  const auto lend = [&](int level, std::size_t place, int step) {
    if (map[level] >= 0) return;
    if (place < entries.all.size() && !entries.isReserved(place)) {
      map[level] = static_cast<int>(place);
      return;
    }
    int k = level;
    while (k >= 0 && k < 256 && map[k] < 0) k += step;
    map[level] = k >= 0 && k < 256 ? map[k] : 0;
  };
  lend(0, 255, 1);
  lend(255, 0, -1);
  fillGaps(map);
  return map;
}

void buildGreyTable(const Entries& entries, InverseColorTable& table) {
  const LevelMap map = mapLevels(entries);
  InverseTableTail& tail = tailOf(table);
  tail = {.flags = greyInverseTable};
  for (std::size_t level = 0; level < 256; ++level) {
    const auto entry = static_cast<std::size_t>(map[level]);
    tail.links[level] = static_cast<std::uint8_t>(entry);
    // The brightness of the entry itself, not the level asked for. An empty table maps to entry 0,
    // which does not exist, and keeps the level.
    tail.greyLevels[level] = entry < entries.all.size()
                                 ? static_cast<std::uint8_t>(entries.all[entry].color.red >> 8)
                                 : static_cast<std::uint8_t>(level);
  }
  // At resolution 4 each axis has 16 steps, 16 levels apart. Blue runs fastest to agree with
  // cellOf: r 1, g 2, b 3 is cell 0x123.
  const int resolution = table.resolution, steps = 1 << resolution, step = 256 >> resolution;
  std::uint8_t* cell = table.cells;
  for (int r = 0; r < steps; ++r)
    for (int g = 0; g < steps; ++g)
      for (int b = 0; b < steps; ++b) *cell++ = tail.links[brightness(r, g, b) * step >> 4];
}

// ---- Colours -----------------------------------------------------------------------------------

/// Grows the entries' cells through the cube. Each cell enters the queue once.
class Flood {
 public:
  Flood(InverseColorTable& table, std::uint16_t* owners, std::uint16_t* queue)
      : table_(table), tail_(tailOf(table)), owners_(owners), queue_(queue) {
    std::fill_n(owners_, inverseTableCells(table.resolution), unclaimed);
    tail_ = {};
  }

  void seed(const Entries& entries) {
    const std::size_t count = entries.all.size();
    const auto take = [&](std::size_t i) {
      if (!entries.isReserved(i)) seedEntry(static_cast<std::uint8_t>(i), entries.all[i].color);
    };
    // The ends go first so that they win shared cells, and also ties in the growth, where the
    // earlier in the queue claims first.
    take(0);
    if (count > 1) take(count - 1);
    for (std::size_t i = 1; i + 1 < count; ++i) take(i);
  }

  void grow() {
    const int resolution = table_.resolution;
    const unsigned mask = (1u << resolution) - 1;
    // The queue lengthens while it is read. Going through it in order gives a cell to an entry
    // that is the fewest steps along the axes away.
    for (std::size_t next = 0; next < filled_; ++next) {
      const unsigned cell = queue_[next];
      const std::uint16_t owner = owners_[cell];
      for (int shift = 0; shift <= 2 * resolution; shift += resolution) {  // blue, green, red
        const unsigned component = cell >> shift & mask, step = 1u << shift;
        // Staying within the axis keeps a step from carrying into the next: at resolution 4, blue
        // up from 0x12F would give 0x130, another green.
        if (component < mask) claim(cell + step, owner);
        if (component > 0) claim(cell - step, owner);
      }
    }
    for (std::size_t i = 0; i < inverseTableCells(resolution); ++i)
      table_.cells[i] = static_cast<std::uint8_t>(owners_[i]);
  }

 private:
  static constexpr std::uint16_t unclaimed = 0x8000;

  void seedEntry(std::uint8_t index, const RGBTriple& color) {
    const std::size_t cell = cellOf(color, table_.resolution);
    if (owners_[cell] == unclaimed) {
      tail_.links[index] = index;
      claim(static_cast<unsigned>(cell), index);
    } else {
      // The links form a ring through the cell's owner. If 3 owns it and 7 then 9 arrive, the ring
      // is 3, 9, 7 and back to 3, and sharedCells has grown by 2.
      std::uint8_t& first = tail_.links[owners_[cell]];
      tail_.links[index] = first;
      first = index;
      ++tail_.sharedCells;
    }
  }

  void claim(unsigned cell, std::uint16_t owner) {
    // An owner is final, so the queue needs no more room than there are cells.
    if (owners_[cell] != unclaimed) return;
    owners_[cell] = owner;
    queue_[filled_++] = static_cast<std::uint16_t>(cell);
  }

  InverseColorTable& table_;
  InverseTableTail& tail_;
  std::uint16_t* owners_;
  std::uint16_t* queue_;
  std::size_t filled_ = 0;
};

// Resolution 5 makes 32768 cells, whose numbers fit the queue's 16 bits; 6 would make 262144.
constexpr int leastResolution = 3, mostResolution = 5;

}  // namespace

InverseColorTable** newInverseTable() { return newClearedRecord<InverseColorTable>(); }

ErrorCode buildInverseTable(ColorLookupTable** colors, InverseColorTable** inverse,
                            int resolution) {
  if (resolution < leastResolution || resolution > mostResolution) return inverseResolutionError;
  ResizeHandle(asHandle(inverse), inverseTableSize(resolution));
  if (GetMemoryErrorWord() != noError) return inverseTableError;
  InverseColorTable& table = **inverse;
  table.resolution = static_cast<std::uint16_t>(resolution);
  // A complement never equals its original, so a table left unfinished for want of a work queue
  // does not match the colours' seed.
  table.seed = ~(*colors)->seed;  // until it is complete

  const Entries entries(colors);
  if (entries.onlyGreys()) {
    buildGreyTable(entries, table);
  } else {
    const std::size_t cells = inverseTableCells(resolution);
    // One block for both: the owners in the first half, the queue in the second.
    const std::unique_ptr<std::uint16_t[]> work(new (std::nothrow) std::uint16_t[2 * cells]);
    if (!work) return noWorkQueueError;
    Flood flood(table, work.get(), work.get() + cells);
    flood.seed(entries);
    flood.grow();
  }
  table.seed = (*colors)->seed;
  return noError;
}

namespace {

void buildInverseTableOfDevice(ColorLookupTable** colors, InverseColorTable** inverse,
                               std::int16_t resolution) {
  const GraphicsDevice& device = **currentDevice();
  if (!colors) colors = (*device.map)->colorTable;
  if (!inverse) inverse = device.inverseTable;
  setDrawingError(
      buildInverseTable(colors, inverse, resolution ? resolution : resolutionOf(device)));
}

constexpr Implementation operations[] = {
    implements<BuildInverseTable, clearing<buildInverseTableOfDevice>>(),
};
const OperationList inverseTableOperations{operations};

}  // namespace
}  // namespace lumenfold
