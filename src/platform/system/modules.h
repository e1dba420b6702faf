// Modules: shared objects, the library and the application among them, and those that the platform
// itself provides by their Windows names. modules.cpp implements all of this; who provides a module
// only announces it:
//
//   static const ModuleEntry entries[] = {{"DirectDrawCreate", asProcedure(DirectDrawCreate)}};
//   static NativeModule directDraw("ddraw.dll", entries);
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace lumenfold::platform {

using FARPROC = void (*)();

template <typename Routine>
FARPROC asProcedure(Routine* routine) {
  return reinterpret_cast<FARPROC>(routine);
}

struct ModuleEntry {
  std::string_view name;
  FARPROC procedure;
};

/// A module that the platform provides, for as long as the process lives.
struct NativeModule {
  NativeModule(std::string_view name, std::span<const ModuleEntry> entries);
  std::string_view name;
  std::span<const ModuleEntry> entries;
  const NativeModule* next;
};

using HMODULE = const NativeModule*;

/// By a Windows path, or the name of a provided module in any case. Null when there is no such
/// module. Each load wants a FreeLibrary.
HMODULE LoadLibraryA(const char* name);
bool FreeLibrary(HMODULE module);

/// The routine that a module itself exports under a name, or null.
FARPROC GetProcAddress(HMODULE module, const char* name);

/// The module that an address lies in. It is not loaded by this, so it wants no FreeLibrary.
HMODULE moduleOfAddress(const void* address);

/// The module of the code that asks.
[[gnu::visibility("hidden")]] inline HMODULE libraryModule() {
  static const HMODULE module = moduleOfAddress(&module);
  return module;
}

/// The Windows path of a module's file; null means the application.
std::string GetModuleFileNameA(HMODULE module);

}  // namespace lumenfold::platform
