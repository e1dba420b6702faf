/*
 * Holds the library's process-wide state in static storage and exposes single fields of it as
 * toolbox operations. startGlobalBlock gives the state its first values and has to run before
 * other code stores into it, because it overwrites the whole block. Plain fields go through the
 * get, set and copyOut templates, which take a member pointer at compile time; fields that need a
 * hook, a null check or an atomic store have functions of their own. The table at the end ties
 * each operation to its function.
 */
#include "frame/globals.h"

#include <lumenfold/os_utilities.h>

#include "frame/hooks.h"
#include "frame/operations.h"
#include "frame/threads/threads.h"

namespace lumenfold {

static LibraryGlobalBlock block;
static ExtendedGlobals extendedGlobals;
static PlatformGlue glue;

LibraryGlobalBlock& globals() { return block; }
PlatformGlue& platformGlue() { return glue; }

void startGlobalBlock() {
  // The fill comes first, since it would wipe out the values stored below. Fields not named here
  // stay at all-ones, so an unset pointer is not null and an unset signed number reads -1.
  std::memset(static_cast<void*>(&block), 0xFF, sizeof block);
  extendedGlobals = {};
  glue = {};
  block.extended = &extendedGlobals;
  block.soundActive = 0;
  block.systemVersion = 0x0700;
  block.doubleClickTime = 32;
  block.fallbackFontNumber = 12;
  // After the fill these two pointers would look set; null marks that there is no step to run and
  // no window in the list.
  block.dialogStep = nullptr;
  block.windowList = nullptr;
  std::memset(block.keyMap, 0, sizeof block.keyMap);  // no key is held
  block.auxiliaryShield = {};
  block.screenState = 0;
  block.menuBarHeight = 0;
}

namespace {

/// Operations that read or store one field.
template <auto Field>
auto get() {
  // Answers a copy, so the caller gets no reference into the block. An atomic field can't go this
  // way, because atomics are not copyable.
  return typename std::remove_cvref_t<decltype(block.*Field)>(block.*Field);
}
template <auto Field>
void set(std::remove_cvref_t<decltype(block.*Field)> value) {
  block.*Field = value;
}
template <auto Field>
void copyOut(std::remove_cvref_t<decltype(block.*Field)>* out) {
  *out = block.*Field;
}

using Block = LibraryGlobalBlock;

std::uint32_t updateTickCount() {
  // One reading is both stored, as a signed number, and returned, so the caller gets the very tick
  // that went into the block.
  const std::uint32_t now = GetTickCount60();
  block.tickCount = static_cast<std::int32_t>(now);
  return now;
}

ScanRegion** getDesktopRegion() {
  // Without the hook the stored region goes out as it is. With it, the answer replaces the stored
  // one, which is -1 after the start-up fill until something is put there.
  if (hooks::refreshDesktopRegion)
    block.desktopRegion = hooks::refreshDesktopRegion(block.desktopRegion);
  return block.desktopRegion;
}

void setCursorShield(const Rectangle* shield) {
  // Null clears the shield to an all-zero rectangle.
  block.cursorShield = shield ? *shield : Rectangle{};
}

// Not done with set, whose parameter would itself be an atomic and could not be assigned to the
// field.
void setSoundActive(std::uint8_t value) { block.soundActive = value; }

constexpr Implementation operations[] = {
    implements<GetCurrentZoneTokenGlobal, get<&Block::currentZoneToken>>(),
    implements<GetApplicationZoneTokenGlobal, get<&Block::applicationZoneToken>>(),
    implements<SetSharedZoneTokenGlobal, set<&Block::sharedZoneToken>>(),
    implements<SetClientLongGlobal, set<&Block::clientLong>>(),
    implements<GetClientWordGlobal, get<&Block::clientWord>>(),
    implements<SetClientWordGlobal, set<&Block::clientWord>>(),
    implements<UpdateTickCountGlobal, updateTickCount>(),
    implements<GetDoubleClickTimeGlobal, get<&Block::doubleClickTime>>(),
    implements<GetSystemVersionGlobal, get<&Block::systemVersion>>(),
    implements<GetExtendedGlobalsRecord, get<&Block::extended>>(),
    implements<GetScreenBaseAddressGlobal, get<&Block::screenBase>>(),
    implements<GetMainDeviceGlobal, get<&Block::mainDevice>>(),
    implements<GetDeviceListGlobal, get<&Block::deviceList>>(),
    implements<GetThreadCurrentDeviceEntry, threadCurrentDevice>(),
    implements<GetCursorDeviceGlobal, get<&Block::cursorDevice>>(),
    implements<GetCursorBusyFlag, get<&Block::cursorBusy>>(),
    implements<GetCursorShieldCountGlobal, get<&Block::cursorShieldCount>>(),
    implements<SetCursorShieldRectGlobal, setCursorShield>(),
    implements<GetShieldAuxRectGlobal, copyOut<&Block::auxiliaryShield>>(),
    implements<GetScreenStateByteGlobal, get<&Block::screenState>>(),
    implements<SetDrawingErrorGlobal, set<&Block::drawingError>>(),
    implements<GetDefaultForeColorGlobal, copyOut<&Block::defaultForeColor>>(),
    implements<GetDefaultBackColorGlobal, copyOut<&Block::defaultBackColor>>(),
    implements<GetWindowListGlobal, get<&Block::windowList>>(),
    implements<GetDesktopRegionGlobal, getDesktopRegion>(),
    implements<GetMenuListGlobal, get<&Block::menuList>>(),
    implements<GetMenuBarHeightGlobal, get<&Block::menuBarHeight>>(),
    implements<SetMenuBarHeightGlobal, set<&Block::menuBarHeight>>(),
    implements<GetFullScreenSavedWordGlobal, get<&Block::fullScreenSavedWord>>(),
    implements<SetFullScreenSavedWordGlobal, set<&Block::fullScreenSavedWord>>(),
    implements<GetSystemResourceFileGlobal, get<&Block::systemResourceFile>>(),
    implements<GetResourceLoadFlagGlobal, get<&Block::resourceLoad>>(),
    implements<GetResourceErrorGlobal, get<&Block::resourceError>>(),
    implements<GetImageCompressionGlobalsGlobal, get<&Block::imageCompressionGlobals>>(),
    implements<SetImageCompressionGlobalsGlobal, set<&Block::imageCompressionGlobals>>(),
    implements<SetSoundActiveGlobal, setSoundActive>(),
};
const OperationList globalOperations{operations};

}  // namespace
}  // namespace lumenfold
