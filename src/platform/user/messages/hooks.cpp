// Hooks: a chain for each type, of which only the keyboard's is ever run.

#include <algorithm>

#include "platform/system/system.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

struct Hook {
  std::uintptr_t number;  // its handle; later hooks have higher ones
  std::int32_t type;
  HOOKPROC procedure;
  std::uint32_t threadId;
};

/// The oldest first. Under the GDI lock.
std::vector<Hook>& hooks() {
  static auto& all = *new std::vector<Hook>;
  return all;
}

/// The hook that the thread is in: it tells where the chain goes on, also when it has been removed.
thread_local std::uintptr_t runningHook = 0;

std::optional<Hook> keyboardHookBefore(std::uintptr_t number) {
  const auto lock = lockGdi();
  const auto found = std::find_if(hooks().rbegin(), hooks().rend(), [number](const Hook& each) {
    return each.number < number && each.type == WH_KEYBOARD &&
           (each.threadId == 0 || each.threadId == GetCurrentThreadId());
  });
  return found == hooks().rend() ? std::nullopt : std::optional(*found);
}

LRESULT callHookBefore(std::uintptr_t number, std::int32_t code, WPARAM wParam, LPARAM lParam) {
  const std::optional<Hook> hook = keyboardHookBefore(number);
  if (!hook) return 0;
  const struct Running {
    std::uintptr_t before;
    ~Running() { runningHook = before; }
  } running{std::exchange(runningHook, hook->number)};
  return hook->procedure(code, wParam, lParam);
}

}  // namespace

HHOOK SetWindowsHookExA(std::int32_t type, HOOKPROC procedure, HINSTANCE, std::uint32_t threadId) {
  constexpr std::int32_t lastType = 12;
  if (type < 0 || type > lastType || !procedure) return nullptr;
  const auto lock = lockGdi();
  static std::uintptr_t count = 0;
  hooks().push_back({++count, type, procedure, threadId});
  return reinterpret_cast<HHOOK>(count);
}

bool UnhookWindowsHookEx(HHOOK hook) {
  const auto lock = lockGdi();
  const auto number = reinterpret_cast<std::uintptr_t>(hook);
  return std::erase_if(hooks(), [number](const Hook& each) { return each.number == number; }) > 0;
}

LRESULT CallNextHookEx(HHOOK, std::int32_t code, WPARAM wParam, LPARAM lParam) {
  return callHookBefore(runningHook, code, wParam, lParam);
}

bool runKeyboardHooks(WPARAM key, LPARAM keyData) {
  return callHookBefore(UINTPTR_MAX, 0, key, keyData) != 0;
}

}  // namespace lumenfold::platform
