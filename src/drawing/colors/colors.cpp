// Colours to pixel values and back, and the two colours of a port.

#include "drawing/colors/colors.h"

#include <lumenfold/display.h>

#include <cstdlib>

#include "drawing/colors/brightness.h"
#include "drawing/colors/color_procedures.h"
#include "drawing/colors/palettes.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// The components are promoted to int, so differences may be negative, and the largest sum, 3 *
// 65535, fits.
int distance(const RGBTriple& a, const RGBTriple& b) {
  return std::abs(a.red - b.red) + std::abs(a.green - b.green) + std::abs(a.blue - b.blue);
}

/// For a device whose inverse table can't be built.
std::uint32_t searchEntries(std::span<const ColorEntry> entries, const RGBTriple& color) {
  // Without entries the answer is 0, and on a tie the lower index stays.
  std::uint32_t best = 0;
  for (std::uint32_t i = 1; i < entries.size(); ++i)
    if (distance(entries[i].color, color) < distance(entries[best].color, color)) best = i;
  return best;
}

/// Of the entries that share a cell, the nearest; the first one on a tie.
std::uint32_t nearestOfRing(std::uint8_t first, const std::uint8_t* links,
                            std::span<const ColorEntry> entries, const RGBTriple& color) {
  std::uint8_t best = first;
  // A first entry outside the table gets the greatest distance, so that any real one beats it.
  int bestDistance = first < entries.size() ? distance(entries[first].color, color) : INT32_MAX;
  // The links form a ring: each names the next entry of the same cell, and the last leads back to
  // the first. An exact match ends the walk early.
  for (std::uint8_t each = links[first]; each != first && bestDistance > 0; each = links[each]) {
    // A link outside the table can't be followed to a colour, so the best so far stands.
    if (each >= entries.size()) break;
    const int d = distance(entries[each].color, color);
    if (d < bestDistance) {
      best = each;
      bestDistance = d;
    }
  }
  return best;
}

std::uint32_t matchIndexed(GraphicsDevice** device, const RGBTriple& color) {
  ColorLookupTable** colors = mapOf(device).colorTable;
  InverseColorTable** inverse = (*device)->inverseTable;
  // A resolution of 0 marks an inverse table that was never built, and a different seed one built
  // for other colours. Both are built here on first use, so changing a device's colours costs
  // nothing until a colour is matched.
  if ((*inverse)->resolution == 0 || (*inverse)->seed != (*colors)->seed) {
    // If building fails, the error is set but the caller still gets a usable value from the slow
    // search.
    if (const ErrorCode error = buildInverseTable(colors, inverse, resolutionOf(**device))) {
      setDrawingError(error);
      return searchEntries(entriesOf(colors), color);
    }
  }
  // Dereferenced only after the build, so the reference is right wherever the build left the
  // table.
  InverseColorTable& table = **inverse;
  const InverseTableTail& tail = tailOf(table);
  std::uint32_t value;
  if (tail.flags & greyInverseTable) {
    // The weights of brightness add up to 16, so white gives 16 * 65535 = 1048560, and shifted by
    // 12 that is 255. Every colour thus falls on an index from 0 to 255; a component level of
    // 0x8000 throughout gives 128.
    value = tail.links[brightness(color) >> 12];
  } else {
    const std::uint8_t owner = table.cells[cellOf(color, table.resolution)];
    // The ring is searched only if some cell has several entries; otherwise the owner of the cell
    // is the answer.
    value = tail.sharedCells ? nearestOfRing(owner, tail.links, entriesOf(colors), color) : owner;
  }
  // Reports an index beyond the table but returns it all the same.
  if (static_cast<std::int32_t>(value) > (*colors)->lastIndex) setDrawingError(colorIndexError);
  return value;
}

}  // namespace

std::uint32_t colorToPixelValue(const RGBTriple& color) {
  GraphicsDevice** device = currentDevice();
  std::uint32_t value = 0;
  // Clients' procedures go first, on direct devices too. Only when none answers is the colour
  // packed or looked up.
  if ((*device)->searchChain && askSearchProcedures(**device, color, &value)) return value;
  if ((*device)->type == directDevice) return packColor(color, mapOf(device).pixelSize);
  return matchIndexed(device, color);
}

RGBTriple pixelValueToColor(std::uint32_t value) {
  const GraphicsDevice& device = **currentDevice();
  if (device.type == directDevice) return unpackColor(value, (*device.map)->pixelSize);
  const std::span<const ColorEntry> entries = entriesOf((*device.map)->colorTable);
  if (value < entries.size()) return entries[value].color;
  // An index past the end sets the error and gives the last colour, or a default one if the table
  // is empty.
  setDrawingError(colorIndexError);
  return entries.empty() ? RGBTriple{} : entries.back().color;
}

// ---- Colour constants --------------------------------------------------------------------------

RGBTriple colorOfConstant(std::uint32_t constant) {
  // An odd constant carries its place in bits 6 to 8; an even one stands for place 7. 205 is 0xCD,
  // of which the mask leaves 0xC0, so place 3; 30 is even, so place 7.
  const std::uint32_t place = constant & 1 ? (constant & 0x1C0) >> 6 : 7;
  return drawingState().constantColors[place].color;
}

namespace {

ColorConstant nearestConstant(const RGBTriple& color) {
  constexpr ColorConstant byBits[] = {blackColor, blueColor,    greenColor,  cyanColor,
                                      redColor,   magentaColor, yellowColor, whiteColor};
  // The top bits of red, green and blue make an index of three bits. {0xFFFF, 0x9000, 0x1000}
  // gives 1, 1, 0, so 6, yellow.
  return byBits[(color.red >> 15) << 2 | (color.green >> 15) << 1 | color.blue >> 15];
}

// ---- The port's colours ------------------------------------------------------------------------

template <const PortColor& which>
void setRGB(const RGBTriple* given) {
  DrawingPort* port = currentPort();
  if (!port) return;
  // Copied before colorToPixelValue can run a client's procedure, so it doesn't matter if the
  // memory behind the pointer moves.
  const RGBTriple color = *given;
  // A port without colour keeps a colour constant where a colour port keeps a pixel value. getRGB
  // therefore decodes the field, and refreshPortColors leaves such ports alone.
  if (!port->isColor()) {
    port->*which.value = static_cast<std::uint32_t>(nearestConstant(color));
    return;
  }
  // A colour set directly ends the tie to a palette entry. With the flag left on,
  // refreshPortColors would bring the palette's colour back.
  if (port->color.extras)
    (*port->color.extras)->flags &= static_cast<std::uint16_t>(~which.fromPalette);
  port->*which.color = color;
  port->*which.value = colorToPixelValue(color);
}

template <const PortColor& which>
void setConstant(std::int32_t constant) {
  DrawingPort* port = currentPort();
  if (!port) return;
  if (!port->isColor()) {
    port->*which.value = static_cast<std::uint32_t>(constant);
    return;
  }
  // Goes through setRGB, so that a constant also ends the tie to the palette.
  const RGBTriple color = colorOfConstant(static_cast<std::uint32_t>(constant));
  setRGB<which>(&color);
}

template <const PortColor& which>
void getRGB(RGBTriple* out) {
  const DrawingPort* port = currentPort();
  // Without a current port the caller's colour stays untouched.
  if (port) *out = port->isColor() ? port->*which.color : colorOfConstant(port->*which.value);
}

}  // namespace

// Works out both pixel values again for the current device. A colour tied to a palette asks its
// entry first and falls back on the stored RGB when the entry has no value.
void refreshPortColors(DrawingPort& port) {
  if (!port.isColor()) return;
  const ColorPortExtras* extras = port.color.extras ? *port.color.extras : nullptr;
  for (const PortColor& which : {foregroundOfPort, backgroundOfPort}) {
    std::optional<std::uint32_t> value;
    if (extras && extras->flags & which.fromPalette)
      value = pixelValueOfEntry(port, extras->*which.entry);
    port.*which.value = value ? *value : colorToPixelValue(port.*which.color);
  }
}

/// Drawing may find the screen with another depth. Pixel values are kept only after that.
static DrawingPort& withPresentScreen(DrawingPort& port) {
  if (isOnScreen(&port.bitmap)) CycleScreenAccess(&port);
  return port;
}

BlackOnWhiteScope::BlackOnWhiteScope(DrawingPort& port)
    : port_(withPresentScreen(port)),
      foreground_(port.foregroundColor),
      background_(port.backgroundColor),
      foregroundValue_(port.foregroundValue),
      backgroundValue_(port.backgroundValue),
      extrasFlags_(port.isColor() && port.color.extras ? (*port.color.extras)->flags : 0) {
  // setRGB works on the current port, so the port given to this scope must be the current one. It
  // also clears palette flags, which is why those were kept above.
  setRGB<foregroundOfPort>(&blackRGB);
  setRGB<backgroundOfPort>(&whiteRGB);
}

BlackOnWhiteScope::~BlackOnWhiteScope() {
  // Puts the fields back directly. setRGB would match the colours again and cut their tie to the
  // palette.
  port_.foregroundColor = foreground_;
  port_.backgroundColor = background_;
  port_.foregroundValue = foregroundValue_;
  port_.backgroundValue = backgroundValue_;
  if (port_.isColor() && port_.color.extras) (*port_.color.extras)->flags = extrasFlags_;
}

namespace {

void pixelIndexToColor(std::uint32_t value, RGBTriple* out) { *out = pixelValueToColor(value); }

std::uint32_t colorToPixelValueOperation(const RGBTriple* color) {
  return colorToPixelValue(*color);
}

void complementColor(RGBTriple* color) {
  // Without an answer from a client each component is inverted: 0x1234 becomes 0xEDCB.
  if (askComplementProcedures(**currentDevice(), color)) return;
  *color = {static_cast<std::uint16_t>(~color->red), static_cast<std::uint16_t>(~color->green),
            static_cast<std::uint16_t>(~color->blue)};
}

std::uint8_t isRealizableColor(const RGBTriple* color) {
  const RGBTriple shown = pixelValueToColor(colorToPixelValue(*color));
  // Compares only as many top bits as the device's inverse table tells apart. At 5 bits the cut is
  // 11, so 0x1234 and 0x17FF both give 2 and count as the same, while 0x1800 gives 3.
  const int cut = 16 - resolutionOf(**currentDevice());
  return color->red >> cut == shown.red >> cut && color->green >> cut == shown.green >> cut &&
         color->blue >> cut == shown.blue >> cut;
}

/// Puts a table and an inverse table of its own into the device for a scope.
class BorrowedTables {
 public:
  BorrowedTables(GraphicsDevice** device, ColorLookupTable** colors, InverseColorTable** inverse)
      : device_(device), colors_(mapOf(device).colorTable), inverse_((*device)->inverseTable) {
    // Both tables change together, because matchIndexed compares their seeds and would rebuild an
    // inverse table that belongs to other colours.
    mapOf(device).colorTable = colors;
    (*device)->inverseTable = inverse;
  }
  ~BorrowedTables() {
    mapOf(device_).colorTable = colors_;
    (*device_)->inverseTable = inverse_;
  }
  // A copy would put the old tables back a second time, perhaps over newer ones.
  BorrowedTables(const BorrowedTables&) = delete;

 private:
  GraphicsDevice** device_;
  ColorLookupTable** colors_;
  InverseColorTable** inverse_;
};

void matchEntries(ColorLookupTable** table) {
  const LockedHandle locked(asHandle(table));  // search procedures may move memory
  const std::span<ColorEntry> entries = entriesOf(table);
  for (std::size_t i = entries.size(); i-- > 0;)
    entries[i].value = static_cast<std::uint16_t>(colorToPixelValue(entries[i].color));
}

void computeTablePixelValues(ColorLookupTable** table, std::int16_t resolution,
                             std::uint8_t matchInsideTable) {
  if (!table) return;
  // Matches against the device's own colours. The other way, below, matches the entries against
  // the table itself.
  if (!matchInsideTable) return matchEntries(table);
  InverseColorTable** inverse = newInverseTable();
  if (!inverse) return setDrawingError(memoryFullError);
  BuildInverseTable(table, inverse, resolution);
  // If the build failed, the values in the table stay as they were.
  if (drawingError() == noError) {
    // The inner block gives the device its own tables back before the borrowed inverse table is
    // destroyed.
    const BorrowedTables borrowed(currentDevice(), table, inverse);
    matchEntries(table);
  }
  DestroyHandle(asHandle(inverse));
}

constexpr Implementation operations[] = {
    implements<ColorToPixelValue, clearing<colorToPixelValueOperation>>(),
    implements<PixelIndexToColor, clearing<pixelIndexToColor>>(),
    implements<ComplementColor, clearing<complementColor>>(),
    implements<IsRealizableColor, clearing<isRealizableColor>>(),
    implements<ComputeTablePixelValues, clearing<computeTablePixelValues>>(),
    implements<SetForeColorConstant, clearing<setConstant<foregroundOfPort>>>(),
    implements<SetBackColorConstant, clearing<setConstant<backgroundOfPort>>>(),
    implements<SetForegroundRGB, clearing<setRGB<foregroundOfPort>>>(),
    implements<SetBackgroundRGB, clearing<setRGB<backgroundOfPort>>>(),
    implements<GetForegroundRGB, clearing<getRGB<foregroundOfPort>>>(),
    implements<GetBackgroundRGB, clearing<getRGB<backgroundOfPort>>>(),
};
const OperationList colorOperations{operations};

}  // namespace
}  // namespace lumenfold
