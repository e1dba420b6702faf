// What the library and the desktop hold, to show that something leaves nothing behind. Do it once
// before the first count: caches fill.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/memory.h>
#include <lumenfold/platform/windows.h>

#include <map>
#include <string>

#include "platform/gdi/gdi_state.h"

namespace lumenfold {

/// While no other thread draws.
inline std::map<std::string, std::int64_t> belongings() {
  std::int64_t instances = 0, windows = 0;
  const ComponentDescription any{};
  for (ComponentReference each{}; (each = FindNextMatchingComponent(each, &any));)
    instances += GetComponentOpenCount(each);
  platform::EnumChildWindows(
      platform::GetDesktopWindow(),
      [](platform::HWND, platform::LPARAM count) { return ++*fromWord<std::int64_t*>(count) > 0; },
      toWord(&windows));
  return {{"free bytes", GetFreeMemoryBytes()},
          {"instances", instances},
          {"windows", windows},
          {"drawing objects", static_cast<std::int64_t>(platform::handles().count())}};
}

}  // namespace lumenfold
