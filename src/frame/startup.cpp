// Start-up and shut-down, as two tables in their fixed order. A manager adds a row to each.

#include <lumenfold/startup.h>

#include <algorithm>
#include <iterator>
#include <string_view>

#include "drawing/drawing_state.h"
#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

std::int32_t startFlags = 0;

template <auto Start>
ErrorCode run() {
  if constexpr (std::is_void_v<decltype(Start())>) {
    Start();
    return noError;
  } else {
    return static_cast<ErrorCode>(Start());
  }
}

/// What a manager's failure means for the rest.
enum class Failure { ignored, partly, ends };

struct StartStep {
  std::string_view manager;
  ErrorCode (*start)();
  Failure failure = Failure::ignored;
};

constexpr StartStep startSteps[] = {
    {"global block", run<startGlobalBlock>},
    {"memory", run<startMemoryManager>},
    {"drawing", run<startDrawing>, Failure::ends},
    {"first port", run<startFirstPort>},
};

struct StopStep {
  std::string_view manager;  // stops only when the step of this name has run
  void (*stop)();
};

constexpr StopStep stopSteps[] = {
    {"first port", stopFirstPort},
    {"drawing", stopDrawing},
    {"memory", stopMemoryManager},
};

constexpr std::size_t stepOf(std::string_view manager) {
  for (std::size_t i = 0; i < std::size(startSteps); ++i)
    if (startSteps[i].manager == manager) return i;
  throw "a manager stops that never starts";
}
static_assert(std::all_of(std::begin(stopSteps), std::end(stopSteps), [](const StopStep& step) {
  return stepOf(step.manager) < std::size(startSteps);
}));

std::int32_t startCount = 0;
std::size_t stepsRun = 0;

void stopWhatRuns() {
  for (const StopStep& step : stopSteps)
    if (stepOf(step.manager) < stepsRun) step.stop();
  stepsRun = 0;
  startCount = 0;
}

std::int16_t libraryInitialize(std::int32_t flags) {
  if (startCount > 0) {
    ++startCount;
    return 0;
  }
  stopWhatRuns();  // an earlier start that only partly worked
  startFlags = flags;
  bool partly = false;
  for (const StartStep& step : startSteps) {
    ++stepsRun;
    const ErrorCode error = step.start();
    if (error == noError || step.failure == Failure::ignored) continue;
    if (step.failure == Failure::ends) return error;
    partly = true;
  }
  if (partly) return 1;
  startCount = 1;
  return 0;
}

std::int32_t libraryTerminate() {
  if (startCount > 1) return --startCount;
  stopWhatRuns();
  return 0;
}

constexpr Implementation operations[] = {
    implements<LibraryInitialize, libraryInitialize>(),
    implements<LibraryTerminate, libraryTerminate>(),
};
const OperationList startupOperations{operations};

}  // namespace
}  // namespace lumenfold
