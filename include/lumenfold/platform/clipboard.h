// Data that comes from outside the program: the clipboard, dropped files, the command line.
#pragma once

#include <lumenfold/platform/gdi_types.h>

namespace lumenfold::platform {

// ---- Blocks for the clipboard: filled with zeros, and exactly as long as asked for

using HGLOBAL = struct NativeBlock*;
inline constexpr std::uint32_t GMEM_MOVEABLE = 2, GMEM_ZEROINIT = 0x40;

HGLOBAL GlobalAlloc(std::uint32_t flags, std::size_t size);
/// Null when it is freed.
HGLOBAL GlobalFree(HGLOBAL block);
void* GlobalLock(HGLOBAL block);
bool GlobalUnlock(HGLOBAL block);
std::size_t GlobalSize(HGLOBAL block);

// ---- The clipboard: one for the process

/// One number for each name, whatever its case; 0 for an empty name.
std::uint32_t RegisterClipboardFormatA(const char* name);
bool IsClipboardFormatAvailable(std::uint32_t format);

/// False while another window, thread or program has it open. All that follows needs it open.
bool OpenClipboard(HWND window);
bool CloseClipboard();
bool EmptyClipboard();
/// The clipboard takes the block; null when it refuses.
HGLOBAL SetClipboardData(std::uint32_t format, HGLOBAL block);
/// The block stays the clipboard's.
HGLOBAL GetClipboardData(std::uint32_t format);

// ---- Dropped files

using HDROP = struct NativeDrop*;

/// The window gets WM_DROPFILES.
void DragAcceptFiles(HWND window, bool accept);
inline constexpr std::uint32_t numberOfFiles = 0xFFFFFFFF;
/// Copies a path and answers its length, or with `numberOfFiles` how many there are. It is in the
/// library's form, such as `C:\films\first.mov`, which std::ifstream doesn't take.
std::uint32_t DragQueryFileA(HDROP drop, std::uint32_t index, char* out, std::uint32_t size);
/// In client coordinates; true when the point lies in the client area.
bool DragQueryPoint(HDROP drop, POINT* out);
/// The handle is refused from now on.
void DragFinish(HDROP drop);

/// The program's name without folder or spaces, then its arguments, without quotes.
const char* GetCommandLineA();

}  // namespace lumenfold::platform
