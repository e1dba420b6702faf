// One-bit members: found in the size that suits, with a mask, and put into their place.

#include <lumenfold/resources.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include "drawing/colors/colors.h"
#include "drawing/geometry/mapping.h"
#include "drawing/geometry/work_region.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "storage/byte_order.h"

namespace lumenfold {

// Turns one-bit icon members into fixed bitmaps of 32 rows and settles where they land.
// findIconShape chooses a size by the destination and asks the finder for that size and then the
// others, while readShape fills image and mask. placeIcon then moves the destination as the
// alignment asks and makes the covered region from the mask, using scaledBits when the drawn
// pixels are wanted exactly. Rows stay big-endian as they are stored, and row and setRow convert
// them, so the leftmost pixel is the highest bit on any host.
std::uint32_t IconBits::row(int v) const { return loadBigEndian<std::uint32_t>(rows[v]); }
void IconBits::setRow(int v, std::uint32_t pixels) { storeBigEndian(rows[v], pixels); }

std::span<const std::uint8_t> bytesOfMember(Handle member) {
  // A purged handle is itself valid but points to null. Whether reloading worked isn't told here;
  // callers compare the length with what they need.
  if (member && !*member) ReloadResourceData(member);
  return bytesOf(member);
}

namespace {

// The values are indices into the layouts and the search order, and times three they give a
// member's place, so their order is fixed.
enum Size { large, small, mini };

struct Layout {
  int width, height;
  std::size_t rowBytes() const { return static_cast<std::size_t>(width) / 8; }
  std::size_t imageSize() const { return rowBytes() * static_cast<std::size_t>(height); }
};

/// Some mini icons have as many rows as small ones.
Layout layoutOf(int size, std::size_t length) {
  constexpr Layout layouts[] = {{32, 32}, {16, 16}, {16, 12}};
  // A mini image has 2 * 12 = 24 bytes, 48 with its mask. A member of 64 bytes is longer than that
  // and is read as 16 rows; one of 48 keeps 12.
  const bool tall = size == mini && length > 2 * layouts[mini].imageSize();
  return layouts[tall ? small : size];
}

int sizeFor(const Rectangle& destination) {
  // One long side is enough for the large size. Below that only the height counts: 12 rows ask for
  // mini, 13 for small.
  if (widthOf(destination) >= 32 || heightOf(destination) >= 32) return large;
  return heightOf(destination) < 13 ? mini : small;
}

void readRows(std::span<const std::uint8_t> bytes, const Layout& layout, IconBits& out) {
  // Rows are packed in the member but lie four bytes apart in IconBits, so they are copied singly.
  // Narrow icons leave the right half of each row as it was cleared.
  for (int v = 0; v < layout.height; ++v)
    std::memcpy(out.rows[v], &bytes[static_cast<std::size_t>(v) * layout.rowBytes()],
                layout.rowBytes());
}

/// Everything that white from outside doesn't reach.
void makeMask(const Layout& layout, IconShape& shape) {
  constexpr std::int16_t rowBytes = sizeof shape.image.rows[0];
  ComputeMaskBits(shape.image.rows, shape.mask.rows, rowBytes, rowBytes,
                  static_cast<std::int16_t>(layout.height),
                  static_cast<std::int16_t>(layout.width / 16));
}

bool readShape(Handle member, int size, IconShape& out) {
  const std::span<const std::uint8_t> bytes = bytesOfMember(member);
  const Layout layout = layoutOf(size, bytes.size());
  // A member that is too short for its image is passed over, and the next size gets its turn.
  if (bytes.size() < layout.imageSize()) return false;
  out = {.size = size,
         .bounds = {0, 0, static_cast<std::int16_t>(layout.height),
                    static_cast<std::int16_t>(layout.width)},
         .image = {},
         .mask = {}};
  readRows(bytes, layout, out.image);
  // A large member needs 2 * 128 = 256 bytes to have its own mask; with 128 to 255 the mask is
  // worked out from the image.
  if (bytes.size() < 2 * layout.imageSize()) {
    makeMask(layout, out);
  } else {
    readRows(bytes.subspan(layout.imageSize()), layout, out.mask);
  }
  return true;
}

/// How far to move an extent so that it sits at the middle (1), the beginning (2) or the end (3) of
/// a range.
int alignedBy(int how, int first, int last, int mappedFirst, int mappedLast) {
  switch (how) {
    case 1:
      // For a range of 0 to 32 and an extent of 4 to 20 this is (32 - 24) / 2 = 4, which puts the
      // extent at 8 to 24.
      return (first + last - mappedFirst - mappedLast) / 2;
    case 2:
      return first - mappedFirst;
    case 3:
      return last - mappedLast;
    default:
      return 0;
  }
}

}  // namespace

ErrorCode findIconShape(const MemberFinder& find, Rectangle& destination, IconShape& out) {
  constexpr int order[][3] = {{large, small, mini}, {small, large, mini}, {mini, small, large}};
  constexpr std::size_t membersOfSize = 3;
  for (const int size : order[sizeFor(destination)]) {
    if (!readShape(find(static_cast<std::size_t>(size) * membersOfSize), size, out)) continue;
    if (size == mini && heightOf(out.bounds) == 16) {
      // A mini icon of 16 rows gets a destination exactly 16 high around the same middle: 10 to 22
      // has its middle at 16 and becomes 8 to 24.
      const int middle = (destination.top + destination.bottom) / 2;
      destination.top = static_cast<std::int16_t>(middle - 8);
      destination.bottom = static_cast<std::int16_t>(middle + 8);
    }
    return noError;
  }
  return noIconMemberError;
}

// The place must be at most 32 x 32, because the result has no room for more; placeIcon makes sure
// of it with scalesPixels.
IconBits scaledBits(const BitmapRecord& bitmap, const Rectangle& place) {
  const BlackOnWhiteScope blackOnWhite(*currentPort());
  IconBits result{};
  const BitmapRecord target = result.bitmap(place);
  TransferBits(&bitmap, &target, &bitmap.bounds, &place, sourceCopy, nullptr);
  return result;
}

bool placeIcon(const BitmapRecord& mask, std::int16_t alignment, Coverage coverage,
               Rectangle& destination, ScanRegion** covered) {
  if (!covered || BitmapToRegion(covered, &mask) != noError || RegionIsEmpty(covered)) return false;
  // Alignment goes by the box of the mask's set pixels, not by the whole cell, so blank margins
  // don't count.
  const Rectangle drawn = mapRectangle((*covered)->box, mask.bounds, destination);
  destination = offset(
      destination,
      alignedBy(alignment >> 2 & 3, destination.left, destination.right, drawn.left, drawn.right),
      alignedBy(alignment & 3, destination.top, destination.bottom, drawn.top, drawn.bottom));
  // A mapped region serves if that is what was asked for, if nothing is scaled, or if the icon is
  // too large for pixel scaling. Otherwise the mask is scaled like the drawing, so that the region
  // matches its pixels.
  if (coverage == Coverage::mapped || sameSize(mask.bounds, destination) ||
      !scalesPixels(destination)) {
    MapRegionBetweenRects(covered, &mask.bounds, &destination);
    return true;
  }
  IconBits drawnMask = scaledBits(mask, destination);
  const BitmapRecord bitmap = drawnMask.bitmap(destination);
  return BitmapToRegion(covered, &bitmap) == noError;
}

}  // namespace lumenfold
