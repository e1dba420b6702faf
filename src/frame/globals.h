// The toolbox's process-wide state, one record for all managers. Start-up fills it with all-ones
// bytes; a field reads -1 until its owner stores into it. Fields are used under the library lock;
// those that interrupt-level threads touch too are atomic.
#pragma once

#include <lumenfold/globals.h>
#include <lumenfold/os_utilities.h>

#include <atomic>

namespace lumenfold {

struct ColorPalette;
struct ToolboxWindow;

/// In highlightModeFlags: clients clear it, and the next drawing exchanges background and highlight
/// colour where it would invert.
inline constexpr std::uint8_t highlightUsedUp = 0x80;

struct LibraryGlobalBlock {
  // Frame
  Word currentZoneToken, applicationZoneToken, sharedZoneToken;
  std::int16_t systemVersion;    // 0x0700
  std::int32_t doubleClickTime;  // ticks
  std::int16_t fallbackFontNumber;
  std::atomic<std::int32_t> tickCount;
  Word clientLong;
  std::int16_t clientWord, fullScreenSavedWord;
  ExtendedGlobals* extended;

  // Resources
  std::int16_t systemResourceFile, currentResourceFile;
  std::uint8_t resourceLoad;  // getting a resource reads its data
  std::int16_t resourceError;

  // Drawing
  void* screenBase;
  GraphicsDevice** mainDevice;
  GraphicsDevice** deviceList;
  GraphicsDevice** transferDevice;
  GraphicsDevice** blitColorDevice;
  DrawingPort* defaultPort;  // the desktop's
  DrawingPort* windowManagerPort;
  ErrorCode drawingError;
  std::int32_t lastColorSeed;
  std::uint8_t noColorPortYet, highlightModeFlags;
  RGBTriple highlightColor, defaultForeColor, defaultBackColor;
  ColorPalette** defaultPalette;  // of ports without one
  std::int16_t paletteResourceFile;
  std::int16_t fontZeroSize;
  std::uint8_t defaultFontSize;
  std::uint8_t depth32Mode;

  // Cursor
  std::uint8_t cursorBusy, cursorObscured;
  std::int16_t cursorLevel, cursorShieldCount;
  GraphicsDevice** cursorDevice;
  Rectangle cursorShield, auxiliaryShield;
  std::uint8_t screenState;

  // Windows, menus, dialogs, text edit
  ToolboxWindow* windowList;  // the front one
  ScanRegion** desktopRegion;
  ScanRegion** startupRegion;
  QueueHeader eventQueue;
  Handle menuList;
  std::int16_t menuBarHeight;
  std::int16_t eventMask, lastAlertId, alertStage;
  std::int32_t caretBlinkTime;
  Handle parameterText[4];
  std::int16_t textEditScrapLength;
  Handle textEditScrap;
  std::int16_t fileDialogVolume;  // where file dialogs begin, the volume negated
  std::int32_t fileDialogDirectory;
  void (*dialogStep)();  // runs after each step of a drag or dialog loop
  std::uint8_t keyMap[16];

  // Media
  Word imageCompressionGlobals;
  std::atomic<std::uint8_t> soundActive;
};

LibraryGlobalBlock& globals();

/// What the window layer remembers of the native windows behind it; all 0 at start-up.
struct PlatformGlue {
  const void* applicationInstance;
  void* frameWindow;
  void* frameMenu;
  bool frameCreated;  // by the library
  void* lastEventWindow;
};
PlatformGlue& platformGlue();

/// Fills the block and gives its fields their first values.
void startGlobalBlock();

}  // namespace lumenfold
