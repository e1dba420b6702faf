#include "platform/host/sdl.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <unistd.h>

#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

namespace lumenfold::platform::host {
namespace {

/// The same file under another name, for that is what tells libraries apart. Clients may load some
/// from memory too, under the shorter path and with the same number: so this one goes round. Where
/// the system forbids code from such a place, it is the one that the client has.
void* loadOwnCopy(const char* name) {
  void* const common = dlopen(name, RTLD_NOW | RTLD_LOCAL);
  const link_map* map = nullptr;
  if (!common || dlinfo(common, RTLD_DI_LINKMAP, &map) != 0) return common;
  const int file = open(map->l_name, O_RDONLY | O_CLOEXEC);
  const int copy = memfd_create("SDL", MFD_CLOEXEC);
  constexpr std::size_t most = 1 << 30;
  while (sendfile(copy, file, nullptr, most) > 0) {
  }
  void* const own =
      dlopen(("/proc/self/task/../fd/" + std::to_string(copy)).c_str(), RTLD_NOW | RTLD_LOCAL);
  close(file);
  close(copy);
  if (!own) return common;
  dlclose(common);
  return own;
}

std::optional<Sdl> load() {
  void* const library = loadOwnCopy("libSDL2-2.0.so.0");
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
