#include "platform/system/modules.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <filesystem>

#include "platform/system/files.h"
#include "platform/system/locale.h"

namespace lumenfold::platform {
namespace {

constexpr const char* programFile = "/proc/self/exe";

constinit const NativeModule* newestModule = nullptr;

bool isProvided(HMODULE module) {
  const NativeModule* each = newestModule;
  while (each && each != module) each = each->next;
  return each != nullptr;
}

/// A shared object's handle travels as the address of a module that isn't provided.
HMODULE fromSystem(void* handle) { return static_cast<HMODULE>(handle); }
void* toSystem(HMODULE module) { return const_cast<NativeModule*>(module); }

/// Modules are asked for with and without ".dll".
std::string_view withoutExtension(std::string_view name) {
  const auto dot = name.rfind('.');
  const std::string_view extension = dot == name.npos ? std::string_view() : name.substr(dot);
  return extension == ".dll" || extension == ".DLL" ? name.substr(0, dot) : name;
}

bool namesSameModule(std::string_view a, std::string_view b) {
  return equalsIgnoringCase(withoutExtension(a), withoutExtension(b));
}

const link_map* linkMapOf(HMODULE module) {
  link_map* map = nullptr;
  return dlinfo(toSystem(module), RTLD_DI_LINKMAP, &map) == 0 ? map : nullptr;
}

}  // namespace

NativeModule::NativeModule(std::string_view name, std::span<const ModuleEntry> entries)
    : name(name), entries(entries), next(newestModule) {
  newestModule = this;
}

HMODULE LoadLibraryA(const char* name) {
  for (const NativeModule* each = newestModule; each; each = each->next)
    if (namesSameModule(each->name, name)) return each;
  std::string path = name;
  // A bare name means a file beside the application, never one of the system's own libraries.
  if (path.find_first_of("\\/") == path.npos) {
    const std::string application = GetModuleFileNameA(nullptr);
    path = application.substr(0, application.rfind('\\') + 1) + path;
  }
  path = hostPath(path);
  if (path.empty()) return nullptr;
  std::error_code error;  // the running program can't be opened by its path
  const bool isProgram = std::filesystem::equivalent(path, programFile, error);
  return fromSystem(dlopen(isProgram ? nullptr : path.c_str(), RTLD_NOW | RTLD_LOCAL));
}

bool FreeLibrary(HMODULE module) { return isProvided(module) || dlclose(toSystem(module)) == 0; }

FARPROC GetProcAddress(HMODULE module, const char* name) {
  if (isProvided(module)) {
    const auto entry = std::find_if(module->entries.begin(), module->entries.end(),
                                    [name](const ModuleEntry& each) { return each.name == name; });
    return entry == module->entries.end() ? nullptr : entry->procedure;
  }
  // The look-up goes on to the libraries that the module uses; their routines are not its own.
  void* symbol = dlsym(toSystem(module), name);
  Dl_info information;
  link_map* home = nullptr;
  if (!symbol || !dladdr1(symbol, &information, reinterpret_cast<void**>(&home), RTLD_DL_LINKMAP) ||
      home != linkMapOf(module))
    return nullptr;
  return reinterpret_cast<FARPROC>(symbol);
}

HMODULE moduleOfAddress(const void* address) {
  Dl_info information;
  if (!dladdr(address, &information)) return nullptr;
  void* handle = dlopen(information.dli_fname, RTLD_NOW | RTLD_NOLOAD);
  if (handle) dlclose(handle);  // whoever has the address keeps it loaded
  return fromSystem(handle);
}

std::string GetModuleFileNameA(HMODULE module) {
  const link_map* map = module ? linkMapOf(module) : nullptr;
  if (module && !map) return {};
  std::error_code error;
  const bool isProgram = !module || !*map->l_name;
  const auto path = std::filesystem::canonical(isProgram ? programFile : map->l_name, error);
  return error ? std::string() : windowsPath(path.string());
}

}  // namespace lumenfold::platform
