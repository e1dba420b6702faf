#include "frame/threads/crash_cleanup.h"

#include <lumenfold/startup.h>

#include <algorithm>
#include <array>
#include <exception>
#include <mutex>
#include <utility>

#include "frame/operations.h"
#include "frame/threads/threads.h"

namespace lumenfold {
namespace {

using Procedure = void (*)();

constinit std::recursive_mutex tableMutex;  // a procedure may take itself out
constinit std::array<Procedure, 256> table = {};
constinit std::uint32_t startThread = 0;
constinit std::terminate_handler handlerBefore = nullptr;

void replaceFirst(Procedure wanted, Procedure replacement) {
  const std::lock_guard lock(tableMutex);
  const auto slot = std::find(table.begin(), table.end(), wanted);
  if (slot != table.end()) *slot = replacement;
}

void addProcedure(Procedure procedure) {
  if (procedure) replaceFirst(nullptr, procedure);
}

void removeProcedure(Procedure procedure) {
  if (procedure) replaceFirst(procedure, nullptr);
}

/// Each procedure runs once, even when one of them fails in its turn.
void runProcedures() {
  const std::lock_guard lock(tableMutex);
  for (Procedure& slot : table)
    if (const Procedure procedure = std::exchange(slot, nullptr)) procedure();
}

void cleanUpAndEnd() {
  if (currentThreadId() == startThread) runProcedures();
  if (handlerBefore) handlerBefore();
  std::abort();
}

constexpr Implementation operations[] = {
    implements<AddCrashCleanupProc, addProcedure>(),
    implements<RemoveCrashCleanupProc, removeProcedure>(),
};
const OperationList crashOperations{operations};

}  // namespace

void installCrashCleanup() {
  {
    const std::lock_guard lock(tableMutex);
    table = {};
  }
  startThread = currentThreadId();
  const std::terminate_handler before = std::set_terminate(cleanUpAndEnd);
  if (before != cleanUpAndEnd) handlerBefore = before;
}

void removeCrashCleanup() {
  if (std::get_terminate() == cleanUpAndEnd) std::set_terminate(handlerBefore);
}

}  // namespace lumenfold
