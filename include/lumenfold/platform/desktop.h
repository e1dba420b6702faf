// The desktop from the outside: what somebody at the machine sees and does. For tests and examples;
// the library itself calls the platform's services.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lumenfold::platform::desktop {

// ---- The screen

struct Mode {
  int width = 1024;
  int height = 768;
  int bitsPerPixel = 32;  // 8, 16, 24 or 32; 1, 2 and 4 exist for callers that must refuse them
  /// Where the colours lie in a pixel; all 0: as usual at this depth (16 bits: 5, 6 and 5).
  std::uint32_t redMask = 0, greenMask = 0, blueMask = 0;
};

/// Clears the screen. Surfaces for direct access are lost, windows stay where they are. A screen
/// that is 4,096 pixels wide or more when the library starts must stay so until LibraryTerminate:
/// films would paint over the windows in front of theirs.
void setMode(const Mode& mode);
Mode mode();

/// Whether the desktop shows in a window of the machine's own screen as soon as something is on it,
/// until LibraryTerminate. Not without a display, nor with LUMENFOLD_DESKTOP=memory in the
/// environment.
bool hasDisplay();

/// Colours as 0xRRGGBB, rows from the top.
struct Image {
  int width = 0;
  int height = 0;
  std::vector<std::uint32_t> pixels;
  std::uint32_t at(int x, int y) const {
    return pixels[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) +
                  static_cast<std::size_t>(x)];
  }
};

/// What shows now, without or with the mouse cursor.
Image picture(bool withCursor = false);

/// The screen's memory as it is, without the padding of its rows.
std::vector<std::uint8_t> memory();

/// False when the file can't be written.
bool savePng(const std::string& path, bool withCursor = true);
bool savePng(const std::string& path, const Image& image);

// ---- Mouse and keys. Any thread may call these; scripted_user.h works them step by step.

void moveMouse(int x, int y);
void pressMouse();
void releaseMouse();
/// A second press within this time and 4 pixels makes a double click.
inline constexpr std::uint32_t doubleClickMilliseconds = 500;

/// Windows key codes: letters and digits as themselves, 13 return, 27 escape. Pressing a key that
/// is down repeats it.
void pressKey(int key);
/// The same with the character, of code page 1252, that another keyboard has there; 0: none.
void pressKey(int key, char character);
void releaseKey(int key);
/// Presses and releases the keys of each character, shift included.
void typeText(std::string_view text);

/// Turning to another program does what a click on the bare desktop does. On the return, the window
/// that was active before is active again.
void setFocused(bool focused);

/// Runs whenever the program looks at the mouse, a key or its messages, before it gets the answer:
/// this moves the mouse while a loop runs. It must not change the library's state. Empty: nothing
/// runs.
void setInputScript(std::function<void()> script);

// ---- Data from outside

/// On the window at that place. False when it accepts none.
bool dropFiles(int x, int y, const std::vector<std::string>& hostPaths);

/// As other programs would. Putting replaces all formats, and fails while the clipboard is open.
bool putOnClipboard(const std::string& format, std::string_view data);
std::optional<std::string> readClipboard(const std::string& format);
/// While it is held, nobody else can open it.
void holdClipboard(bool held);

/// In the place of the process's own; not while anybody reads it.
void setCommandLine(const std::string& line);

/// What closing the desktop's window on the real screen does. It is meant for the whole program:
/// its windows get the commands of their close boxes one after another, from the front. The next
/// one's turn comes when the last has gone, and those behind a modal dialog wait for its end. One
/// that has stayed open the last time, and asked nothing, holds the others up no more. They all
/// stay as soon as somebody works on in a window or dialog that was open before.
void requestClose();
/// From then until somebody does. For those who get no such command: a loop without
/// windows, and the filter of a modal dialog, which can end it. False while a dialog asks about a
/// window that was told to close.
bool closeRequested();

// ---- The system around

/// The ways to the screen's memory can be closed; their modules then refuse to start.
void setDirectAccess(bool directDraw, bool dci);

/// While it runs, surfaces for direct access are lost.
void setScreenSaver(bool running);

/// COLOR_BTNFACE and COLOR_BTNTEXT, as 0xRRGGBB; at first 0xC0C0C0 and 0.
void setButtonColors(std::uint32_t face, std::uint32_t text);

struct MessageBox {
  std::string text, caption;
  std::uint32_t type = 0;
};
/// Message boxes shown since the last call. Each was answered at once, with OK.
std::vector<MessageBox> takeMessageBoxes();

struct Printer {
  std::string folder;  // a host path; empty: there is no printer
  int width = 2400;    // of the page, in dots
  int height = 3000;
  int dotsPerInch = 300;
  bool accepts = true;  // false: the user cancels the print dialogs
};
/// Pages become "Document-1.png" and so on, with the document's own name.
void setPrinter(const Printer& printer);

}  // namespace lumenfold::platform::desktop
