// A strip ('mcpm') is big-endian:
//
//    0  row bytes, with bit 15 set (2)
//    2  top, left, bottom, right (2 each)
//   10  the rows

#include "controller/bar/artwork.h"

#include <lumenfold/errors.h>
#include <lumenfold/platform/gdi_objects.h>

#include "controller/bar/layout.h"
#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/geometry/stored_rectangles.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/pixel_maps.h"
#include "frame/memory.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_converters.h"

namespace lumenfold::controller {
namespace {

// The same number may stand in two fields, because loadLook asks for each with its own resource
// type: in the monochrome set, -19181 names both a strip and a list pattern.
struct LookIds {
  std::int16_t strip, track, list, volumeSlider, volumeThumb;
};
constexpr LookIds monochromeIds{-19181, -19183, -19181, -19182, -19183};
constexpr LookIds colorIds{-19180, -19179, -19178, -19180, -19181};
constexpr std::int16_t badgeId = -19183;

/// Locked, in its stored form; null when it is missing.
OwnedHandle load(InstanceReference self, FourCharacterCode type, std::int16_t id) {
  OwnedHandle resource;
  if (GetComponentResourceHandle(self, type, id, resource.place()) != noError) return {};
  convertResource(type, resource, ResourceDirection::toStored);
  LockHandle(resource);
  return resource;
}

Strip readStrip(std::span<const std::uint8_t> resource) {
  BigEndianReader in(resource);
  Strip strip;
  // The flag must go before the value is used as a length: a stored 0x8020 means 32 bytes a row.
  strip.rowBytes = in.u16() & ~pixelMapFlag;
  strip.bounds = readRectangle(in);
  // The product is unsigned, so a negative height is first raised to 0; otherwise it would turn
  // into an enormous length. A strip of no height ends up with no pixels, which counts as missing.
  const auto rows = in.take(std::uint64_t{strip.rowBytes} * std::max(heightOf(strip.bounds), 0));
  strip.pixels.assign(rows.begin(), rows.end());
  return strip;
}

// The handles for strip and patterns are temporaries that last until their full expression ends,
// long enough for the bytes to be read out. The two pictures stay handles, and the Look keeps
// them.
Look loadLook(InstanceReference self, const LookIds& ids) {
  const auto pattern = [self](std::int16_t id) {
    return OwnedPattern(readPixelPattern(bytesOf(load(self, "ppat"_4cc, id))));
  };
  return {readStrip(bytesOf(load(self, "mcpm"_4cc, ids.strip))), pattern(ids.track),
          pattern(ids.list), load(self, "PICT"_4cc, ids.volumeSlider),
          load(self, "PICT"_4cc, ids.volumeThumb)};
}

// A missing colour strip, colour picture or badge does not make this fail. rebuildBar falls back
// to the monochrome look when the colour strip is empty, and badgeRegion gives an empty region
// when there is no icon.
std::unique_ptr<Artwork> loadArtwork(InstanceReference self) {
  auto artwork = std::make_unique<Artwork>();
  const Look& plain = artwork->monochrome = loadLook(self, monochromeIds);
  const Look& color = artwork->color = loadLook(self, colorIds);
  if (plain.strip.pixels.empty() || !plain.volumeSlider || !plain.volumeThumb || !plain.track ||
      !plain.list || !color.track || !color.list)
    return nullptr;
  if (const OwnedHandle icon = load(self, "cicn"_4cc, badgeId))
    artwork->badge.reset(readColorIcon(bytesOf(icon)));
  return artwork;
}

RGBTriple systemColor(std::int32_t which) { return colorOfNative(platform::GetSysColor(which)); }

}  // namespace

// The component's record word holds the one pointer that its instances share, and users counts
// them. A failed load leaves the word and the count as they were, so the next open tries again.
ErrorCode shareArtwork(InstanceReference self, Artwork*& out) {
  out = fromWord<Artwork*>(GetComponentRecordWord(self));
  if (!out) out = loadArtwork(self).release();
  if (!out) return resourceNotFoundError;
  SetComponentRecordWord(self, toWord(out));
  ++out->users;
  return noError;
}

void releaseArtwork(InstanceReference self, Artwork* artwork) {
  if (--artwork->users > 0) return;
  // The word is cleared before the delete, so that the next open loads anew instead of finding a
  // freed pointer.
  SetComponentRecordWord(self, 0);
  delete artwork;
}

ButtonColors ButtonColors::ofSystem() {
  return {systemColor(platform::COLOR_BTNFACE), systemColor(platform::COLOR_BTNTEXT)};
}

OwnedColorTable newBarColors(const ButtonColors& colors) {
  constexpr int lightSteps = 4, darkSteps = 11, count = 16;
  OwnedColorTable table(newColorTable(count));
  if (!table) return table;
  (*table)->flags = entriesInIndexOrder;
  const std::span<ColorEntry> entries = entriesOf(table.get());
  entries.front().color = whiteRGB;
  for (int index = 1; index <= darkEntry; ++index) {
    for (const auto component : {&RGBTriple::red, &RGBTriple::green, &RGBTriple::blue}) {
      const int face = colors.face.*component;
      // A face component of 49152 gives 61439 in entry 1, 49152 in entry 4, 44683 in entry 5 and
      // 4468 in entry 14.
      entries[index].color.*component = static_cast<std::uint16_t>(
          index <= lightSteps ? (index * face + (lightSteps - index) * 0xFFFF) / lightSteps
                              : face * (darkSteps + lightSteps - index) / darkSteps);
    }
  }
  entries.back().color = colors.text;
  (*table)->seed = NewColorSeed();
  return table;
}

void BarPattern::copy(PixelPattern** source, ColorLookupTable** colors) {
  pattern_.reset(NewPixelPattern());
  // The new copy is unturned, so a phase left from the old one would make fill rotate by the wrong
  // number of rows.
  phase_ = 0;
  if (!pattern_) return;
  CopyPixelPattern(source, pattern_.get());
  if (colors)
    setHandleContents(asHandle((*(*pattern_)->map)->colorTable), bytesOf(asHandle(colors)));
}

void BarPattern::fill(const Rectangle& area, int barTop) {
  if (!pattern_) return;
  // Only the distance modulo 16 counts, and the mask keeps it in 0 to 15 even when the bar moves
  // up. From phase 0 to a top of 20 it is 4: the last four rows go to the front, and the first row
  // falls on 20.
  if (const int rows = (barTop - phase_) & (cellSize - 1)) {
    const std::span<std::uint8_t> bytes = bytesOf((*pattern_)->data);
    std::rotate(bytes.begin(), bytes.end() - rows * (std::ssize(bytes) / cellSize), bytes.end());
    (*pattern_)->expandedDepth = -1;
    phase_ = barTop;
  }
  FillRectangleColorPattern(&area, pattern_.get());
}

}  // namespace lumenfold::controller
