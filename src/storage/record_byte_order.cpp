/*
 * Swaps the fields of records in place by walking their layout with a FieldSwapper. Records with a
 * count or an optional part are walked by their own converters, which need the direction because
 * they read numbers on the way; fixed ones are swapped by a layout string alone, the same way in
 * both directions.
 */
#include "storage/record_byte_order.h"

#include <lumenfold/regions.h>
#include <lumenfold/sample_descriptions.h>

#include "storage/field_swapper.h"

namespace lumenfold {
namespace {

constexpr auto toHost = ResourceDirection::toHost, toStored = ResourceDirection::toStored;

// The first word is the region's size in bytes and counts itself, so a size of 10 leaves four
// words to swap. A false answer may come after some words were already swapped.
bool convertRegion(FieldSwapper region) {
  const std::uint16_t size = region.word();
  for (int word = 1; word < size / 2 && !region.failed(); ++word) region.word();
  return size >= rectangularRegionSize && !region.failed();
}

// The table holds its last index, not its count: 1 means two entries, -1 none, and anything lower
// is refused. The swapper comes by reference, so an image description can go on into its table
// with the same one.
bool convertColorTable(FieldSwapper& table) {
  table.fields("l w");
  const int lastIndex = table.number<std::int16_t>();
  for (int entry = 0; entry <= lastIndex && !table.failed(); ++entry) table.fields("4w");
  return lastIndex >= -1 && !table.failed();
}

bool convertImageDescription(FieldSwapper description) {
  description.fields("3l 4w 3l 2w 3l w 32. w");
  const auto colorTableId = description.number<std::int16_t>();
  // Tested before the id is used, since an id from a record cut short means nothing.
  if (description.failed()) return false;
  return colorTableId != colorTableFollowsId || convertColorTable(description);
}

// One direction is enough: swapping the bytes of fixed fields twice restores them.
void swapFields(RecordBytes record, std::string_view layout) {
  FieldSwapper(record, toHost).fields(layout);
}

}  // namespace

bool RegionToNative(RecordBytes region) { return convertRegion({region, toHost}); }
bool RegionToBigEndian(RecordBytes region) { return convertRegion({region, toStored}); }

bool ColorTableToNative(RecordBytes table) {
  FieldSwapper swapper(table, toHost);
  return convertColorTable(swapper);
}

bool ColorTableToBigEndian(RecordBytes table) {
  FieldSwapper swapper(table, toStored);
  return convertColorTable(swapper);
}

bool ImageDescriptionToNative(RecordBytes description) {
  return convertImageDescription({description, toHost});
}

bool ImageDescriptionToBigEndian(RecordBytes description) {
  return convertImageDescription({description, toStored});
}

void MovieHeaderSwap(RecordBytes header) { swapFields(header, "6l 2w 18l"); }
void TrackHeaderSwap(RecordBytes header) { swapFields(header, "7l 6w 11l"); }
void MediaHeaderSwap(RecordBytes header) { swapFields(header, "5l 2w"); }

void LongsSwap(RecordBytes words) {
  // One to three bytes left at the end stay untouched: of 10 bytes, 8 are swapped.
  FieldSwapper swapper(words, toHost);
  while (swapper.remaining() >= sizeof(std::uint32_t)) swapper.longWord();
}

}  // namespace lumenfold
