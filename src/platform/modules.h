// Modules: those that the platform itself provides, by their Windows names, and shared objects.
#pragma once

namespace lumenfold::platform {

using HMODULE = struct NativeModule*;
using FARPROC = void (*)();

/// Null when there is no such module. Each load wants a FreeLibrary.
HMODULE LoadLibraryA(const char* name);
bool FreeLibrary(HMODULE module);

/// The routine that a module exports under a name, or null.
FARPROC GetProcAddress(HMODULE module, const char* name);

}  // namespace lumenfold::platform
