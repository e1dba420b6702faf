// The drawing layer's start and end.

#include <lumenfold/memory.h>
#include <lumenfold/shapes.h>
#include <lumenfold/transfers.h>

#include <algorithm>
#include <utility>

#include "drawing/colors/brightness.h"
#include "drawing/colors/colors.h"
#include "drawing/pictures/picture_reader.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/pixel_maps.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/cursors.h"
#include "drawing/screen/screen_access.h"
#include "drawing/screen/window_pixels.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

// The single instance behind drawingState(). startDrawing assigns it as a whole, so lists and
// flags from an earlier run do not survive a new start.
DrawingState state;
// Serves until a client passes the address inside its own record to InitializeDrawingGlobals.
DrawingGlobals ownGlobals;

// Two bytes are enough because each standard pattern repeats every two rows; they alternate over
// the eight.
constexpr BitPattern8 patternOf(std::uint8_t a, std::uint8_t b) {
  return {{a, b, a, b, a, b, a, b}};
}

constexpr std::uint16_t arrowImage[16] = {0x0000, 0x4000, 0x6000, 0x7000, 0x7800, 0x7C00,
                                          0x7E00, 0x7F00, 0x7F80, 0x7C00, 0x6C00, 0x4600,
                                          0x0600, 0x0300, 0x0300, 0x0000};
constexpr std::uint16_t arrowMask[16] = {0xC000, 0xE000, 0xF000, 0xF800, 0xFC00, 0xFE00,
                                         0xFF00, 0xFF80, 0xFFC0, 0xFFE0, 0xFE00, 0xEF00,
                                         0xCF00, 0x8780, 0x0780, 0x0380};

// Built at compile time from the two word tables. Each row is split with its high byte first,
// whatever the machine's byte order: 0x7E00 becomes 0x7E, then 0x00.
constexpr CursorImage arrow = [] {
  CursorImage cursor{.hotSpot = {1, 1}};
  for (int row = 0; row < 16; ++row) {
    cursor.image[2 * row] = arrowImage[row] >> 8;
    cursor.image[2 * row + 1] = arrowImage[row] & 0xFF;
    cursor.mask[2 * row] = arrowMask[row] >> 8;
    cursor.mask[2 * row + 1] = arrowMask[row] & 0xFF;
  }
  return cursor;
}();

void fillDrawingGlobals(DrawingGlobals& record) {
  record = {};
  record.flags = 1;
  record.wideOpenBody = {rectangularRegionSize, wideOpenRectangle};
  // Body, master pointer and handle form a region without any allocation. The pointers lead back
  // into this same record, so it must stay where it is; a copy would still point into the
  // original.
  record.wideOpenMaster = &record.wideOpenBody;
  record.wideOpenRegion = reinterpret_cast<ScanRegion**>(&record.wideOpenMaster);
  record.randomSeed = 1;
  // Needs a current device, which is why startDrawing makes the main device before it gets here.
  record.screenBitmap = oneBitView(mapOf(currentDevice()));
  record.arrow = arrow;
  // The greys differ by the share of set bits: 0x77 and 0xDD have six of eight, 0x88 and 0x22 two,
  // 0xAA and 0x55 four.
  record.darkGrey = patternOf(0x77, 0xDD);
  record.lightGrey = patternOf(0x88, 0x22);
  record.grey = patternOf(0xAA, 0x55);
  record.black = patternOf(0xFF, 0xFF);
  record.white = patternOf(0x00, 0x00);
}

/// The colours that one-bit ports name by constants.
void loadConstantColors() {
  ColorLookupTable** table = GetColorTableResource(127);
  if (!table) return;
  const std::span<const ColorEntry> entries = entriesOf(table);
  // Copies only as many entries as both sides have: a shorter table leaves the remaining constants
  // as they were, and a longer one is cut off.
  std::copy_n(entries.begin(), std::min(entries.size(), std::size(state.constantColors)),
              state.constantColors);
  DisposeColorTable(table);
}

// A client passes the address of the currentPort field in its own record, and the start of the
// record is found by subtracting that field's offset: a field at address 1200 with offset 200
// gives 1000. Null keeps the record in use and only refills it.
void initializeDrawingGlobals(DrawingPort** currentPortField) {
  const bool first = !state.initialized;
  // Stays false while the record is being refilled. The earlier value is kept in first, so the
  // constant colours are loaded only once per start.
  state.initialized = false;
  if (currentPortField) {
    auto* last = reinterpret_cast<std::byte*>(currentPortField);
    state.globals = reinterpret_cast<DrawingGlobals*>(last - offsetof(DrawingGlobals, currentPort));
  }
  fillDrawingGlobals(*state.globals);
  if (first) loadConstantColors();
  globals().highlightColor = {0x3333, 0xFFFF, 0xFFFF};
  state.initialized = true;
}

void resetGlobals() {
  LibraryGlobalBlock& all = globals();
  all.lastColorSeed = -1;
  all.drawingError = noError;
  all.cursorBusy = all.cursorObscured = 0;
  all.cursorLevel = all.cursorShieldCount = 0;
  all.cursorDevice = all.transferDevice = all.mainDevice = all.deviceList = nullptr;
  all.cursorShield = {};
  all.screenBase = nullptr;
  all.defaultForeColor = blackRGB;
  all.defaultBackColor = whiteRGB;
}

ErrorCode makeMainDevice() {
  GraphicsDevice** device = NewGraphicsDevice(0, deviceMode::color);
  if (const ErrorCode error = drawingError(); !device || error != noError) {
    DisposeGraphicsDevice(device);
    return error;
  }
  // The flag constants are bit numbers, not masks, so each is shifted into place; bit number 3
  // would set 0x0008.
  for (const int flag :
       {deviceFlag::mainScreen, deviceFlag::mainScreen + 1, deviceFlag::listed, deviceFlag::screen})
    (*device)->flags |= static_cast<std::uint16_t>(1 << flag);
  LibraryGlobalBlock& all = globals();
  // One device fills all these roles at the start, and the device list begins with it as its only
  // entry.
  all.mainDevice = all.deviceList = all.cursorDevice = all.blitColorDevice = device;
  // isOnScreen compares a bitmap's base with this address, so it must be set before any port is
  // judged.
  all.screenBase = mapOf(device).base;
  setThreadCurrentDevice(device);
  return noError;
}

/// Describes ports whose pixels suit no screen.
void makeTransferDevice() {
  GraphicsDevice** device = NewGraphicsDevice(0, deviceMode::none);
  if (device) ResizeHandle(asHandle(mapOf(device).colorTable), colorTableSize(257));
  globals().transferDevice = device;
}

void installStandardProcedures() {
  // Cleared first so that an entry set neither here nor by installPictureProcedures is empty
  // instead of left over.
  state.procedures = {};
  state.procedures.line = DefaultLineProc;
  state.procedures.rectangle = DefaultRectProc;
  state.procedures.roundRectangle = DefaultRoundRectProc;
  state.procedures.oval = DefaultOvalProc;
  state.procedures.arc = DefaultArcProc;
  state.procedures.polygon = DefaultPolygonProc;
  state.procedures.region = DefaultRegionProc;
  state.procedures.bits = DefaultBitsProc;
  installPictureProcedures(state.procedures);
}

// Null means that there is no first port, either before startFirstPort or after its allocation
// failed.
DrawingPort* firstPort = nullptr;

}  // namespace

DrawingState& drawingState() { return state; }

// The order matters: the globals are cleared before makeMainDevice fills the device fields, and
// the drawing globals come last because they describe the current device's pixels. An error from
// the device or a missing grey table ends the start early.
ErrorCode startDrawing() {
  state = {.globals = &ownGlobals};
  resetGlobals();
  startScreenAccess();
  if (const ErrorCode error = makeMainDevice()) return error;
  installStandardProcedures();
  constexpr std::int16_t greyTables[] = {33, 34, 36, 40};
  std::ranges::transform(greyTables, state.greys, GetColorTableResource);
  if (std::ranges::find(state.greys, nullptr) != std::end(state.greys)) return drawingError();
  makeTransferDevice();
  // Subtracting the offset from this address leads back to ownGlobals, so the library takes the
  // same path as a client with its own record.
  InitializeDrawingGlobals(&ownGlobals.currentPort);
  return noError;
}

void stopDrawing() {
  stopCursors();
  LibraryGlobalBlock& all = globals();
  // Threads are detached from every listed port before the list is emptied. The ports themselves
  // are not freed here.
  for (DrawingPort* port : state.ports)
    replaceCurrentPortEverywhere(port, unsetForThread<DrawingPort>());
  state.ports = {};
  state.initialized = false;
  forgetOffscreenDevices();
  DisposeGraphicsDevice(all.transferDevice);
  // Kept in a local because the globals are cleared before the device is disposed of, so none of
  // them refers to it during its disposal.
  GraphicsDevice** screen = all.mainDevice;
  all.mainDevice = all.deviceList = all.cursorDevice = all.transferDevice = nullptr;
  all.blitColorDevice = nullptr;
  DisposeGraphicsDevice(screen);
  closeWindowPixels();
  closeDirectDraw();
  stopScreenAccess();
  // The exchange empties each slot before its table is disposed of, so the state never holds a
  // handle to a freed table.
  for (ColorLookupTable**& table : state.greys) DisposeColorTable(std::exchange(table, nullptr));
}

void startFirstPort() {
  SetCurrentDevice(GetMainScreenDevice());
  // Drawn from cleared memory and owned by this file: releasing a port frees its contents but not
  // the record, so stopFirstPort has to do both.
  firstPort = static_cast<DrawingPort*>(AllocateClearedPointer(sizeof(DrawingPort)));
  if (!firstPort) return;
  InitializeColorDrawingPort(firstPort);
  SetCurrentPort(firstPort);
}

void stopFirstPort() {
  if (!firstPort) return;
  // The release still reads the port's fields, so it must come before the block is freed. Clearing
  // the pointer afterwards makes a repeated call do nothing.
  ReleaseColorDrawingPort(firstPort);
  DisposePointerBlock(firstPort);
  firstPort = nullptr;
}

static constexpr Implementation operations[] = {
    implements<InitializeDrawingGlobals, clearing<initializeDrawingGlobals>>(),
};
static const OperationList drawingStartOperations{operations};

}  // namespace lumenfold
