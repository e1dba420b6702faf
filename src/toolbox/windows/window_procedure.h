// The procedures of the library's windows. A client's own message loop reaches them without the
// library lock, so they take it.
#pragma once

#include <lumenfold/platform/windows.h>
#include <lumenfold/windows.h>

#include "frame/threads/library_lock.h"

namespace lumenfold {

/// Turns messages into events, keeps the record in step, and passes the message on.
platform::LRESULT libraryWindowProcedure(platform::HWND, std::uint32_t message, platform::WPARAM,
                                         platform::LPARAM);
/// For windows that are attached with attachAsClientWindow.
platform::LRESULT clientWindowProcedure(platform::HWND, std::uint32_t message, platform::WPARAM,
                                        platform::LPARAM);

/// To the client's procedure, else the one that attaching has replaced, else the default one.
platform::LRESULT passMessageOn(platform::HWND, std::uint32_t message, platform::WPARAM,
                                platform::LPARAM);

/// With the arrow cursor and the window colour. False when the name is taken.
bool registerWindowClass(const char* name, std::uint32_t style, platform::WNDPROC procedure);

/// For any procedure that the window system calls.
class LibraryLockScope {
 public:
  LibraryLockScope() { enterLibraryLock(); }
  ~LibraryLockScope() { leaveLibraryLock(); }
  LibraryLockScope(const LibraryLockScope&) = delete;
};

}  // namespace lumenfold
