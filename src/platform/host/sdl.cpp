#include "platform/host/sdl.h"

#include <dlfcn.h>

#include <cstdlib>
#include <optional>
#include <string_view>

namespace lumenfold::platform::host {
namespace {

std::optional<Sdl> load() {
  void* const library = dlopen("libSDL2-2.0.so.0", RTLD_NOW | RTLD_LOCAL);
  if (!library) return {};
  Sdl found;
#define LUMENFOLD_FIND(name)                                                         \
  found.name = reinterpret_cast<decltype(found.name)>(dlsym(library, "SDL_" #name)); \
  if (!found.name) return {};
  LUMENFOLD_SDL_ROUTINES(LUMENFOLD_FIND)
#undef LUMENFOLD_FIND
  found.SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");  // signals are the client's
  return found;
}

}  // namespace

bool isWanted() {
  const char* const choice = std::getenv("LUMENFOLD_DESKTOP");
  return !choice || std::string_view(choice) != "memory";
}

const Sdl* sdl() {
  if (!isWanted()) return nullptr;
  static const std::optional<Sdl> loaded = load();
  return loaded ? &*loaded : nullptr;
}

}  // namespace lumenfold::platform::host
