// Start-up and shut-down, as two tables in their fixed order. A manager adds a row to each, and a
// function for each to its folder's header.

#include "frame/startup.h"

#include <lumenfold/startup.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <mutex>
#include <string_view>

#include "blit/engine.h"
#include "components/manager.h"
#include "drawing/colors/palettes.h"
#include "drawing/icons/icons.h"
#include "drawing/ports/drawing_state.h"
#include "frame/capabilities.h"
#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/threads/crash_cleanup.h"
#include "frame/threads/threads.h"
#include "frame/threads/timers.h"
#include "imagecompression/manager.h"
#include "movie/core/clients.h"
#include "movie/preferences/preferences.h"
#include "platform/host/window.h"
#include "platform/system/system.h"
#include "sound/manager.h"
#include "storage/files/forks.h"
#include "storage/resources/resource_files.h"
#include "toolbox/controls/control_manager.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/events/events.h"
#include "toolbox/file_dialogs/file_types.h"
#include "toolbox/lists/list_manager.h"
#include "toolbox/menus/menus.h"
#include "toolbox/text_edit/open_text.h"
#include "toolbox/windows/window_list.h"

namespace lumenfold {
namespace {

/// A row's function: answers an error or nothing.
template <auto Start>
ErrorCode run() {
  if constexpr (std::is_void_v<decltype(Start())>) {
    Start();
    return noError;
  } else {
    return static_cast<ErrorCode>(Start());
  }
}

/// What a manager's failure means for the rest. None fails partly today, but clients know the
/// answer.
enum class Failure { ignored, partly, ends };

struct StartStep {
  std::string_view manager;
  ErrorCode (*start)();
  Failure failure = Failure::ignored;
  std::int32_t unlessFlag = 0;  // of LibraryInitialize
};

constexpr StartStep startSteps[] = {
    {"the machine's screen", run<[] { platform::host::allowWindow(true); }>},
    {"interrupt-level threads", run<[] {}>},  // those that registered before stay
    {"crash clean-up", run<installCrashCleanup>},
    {"timer and service queues", run<clearTimerAndServiceQueues>},
    {"global block", run<startGlobalBlock>},
    {"memory", run<startMemoryManager>},
    {"capabilities", run<startCapabilities>},
    {"events", run<startEventManager>},
    {"files", run<startFileManager>},
    {"resources", run<startResourceManager>},
    {"movies", run<startMovieLayer>},
    {"preferences", run<startPreferences>},
    {"file types", run<startFileTypes>},
    {"components", run<startComponents>},
    {"drawing", run<startDrawing>, Failure::ends},
    {"bit-transfer engine", run<startTransferEngine>},
    {"windows", run<startWindowManager>},
    {"text", run<startText>},
    {"text edit", run<startTextEdit>},
    {"controls", run<startControlManager>},
    {"lists", run<forgetLists>},
    {"dialogs", run<startDialogManager>},
    {"menus", run<StartMenuManager.enter>},
    {"sound", run<startSoundManager>, Failure::ignored, startWithoutSound},
    {"compressed pictures", run<InstallCompressedPictureHook.enter>},
    {"first port", run<startFirstPort>},
    {"palettes", run<startPalettes>},
    {"icons", run<startIcons>},
    {"timer and service threads", run<StartTimerAndServiceThreads>},
};

/// Runs when start-up came as far as the manager, also when the manager itself failed to start or
/// a flag kept it from starting.
struct StopStep {
  std::string_view manager;
  void (*stop)();
};

constexpr StopStep stopSteps[] = {
    {"crash clean-up", removeCrashCleanup},
    {"timer and service threads", [] { StopTimerAndServiceThreads(); }},
    {"first port", stopFirstPort},
    {"movies", stopMovieLayer},
    {"compressed pictures", stopImageManager},
    {"sound", stopSoundManager},
    {"lists", forgetLists},
    {"controls", stopControlManager},
    {"palettes", stopPalettes},
    {"icons", stopIcons},
    {"components", stopComponentManager},
    {"menus", stopMenuManager},
    {"dialogs", stopDialogManager},
    {"text edit", stopTextEdit},
    {"text", stopText},
    {"windows", stopWindowManager},
    {"bit-transfer engine", stopTransferEngine},
    {"drawing", stopDrawing},
    {"file types", stopFileTypes},
    {"preferences", stopPreferences},
    {"resources", stopResourceManager},
    {"files", stopFileManager},
    {"events", stopEventManager},
    {"capabilities", stopCapabilities},
    {"memory", stopMemoryManager},
    {"timer and service queues", clearTimerAndServiceQueues},
    {"interrupt-level threads", forgetInterruptThreads},
    {"the machine's screen", [] { platform::host::allowWindow(false); }},
};

constexpr std::size_t stepOf(std::string_view manager) {
  for (std::size_t i = 0; i < std::size(startSteps); ++i)
    if (startSteps[i].manager == manager) return i;
  throw "a manager stops that never starts";
}
static_assert(std::all_of(std::begin(stopSteps), std::end(stopSteps), [](const StopStep& step) {
  return stepOf(step.manager) < std::size(startSteps);
}));

/// Starts and stops wait for each other, but not for those of an extension that one of them runs.
constinit std::recursive_mutex startupMutex;
std::int32_t startCount = 0;
std::size_t stepsRun = 0;
constinit std::atomic<std::uint32_t> startedIn{0};  // this process

void stopWhatRuns() {
  for (const StopStep& step : stopSteps)
    if (stepOf(step.manager) < stepsRun) step.stop();
  stepsRun = 0;
  startCount = 0;
  startedIn = 0;
}

/// Such a child has neither the library's threads nor the say over what its parent has open, and a
/// lock that another thread held is never given back there.
bool isForkedFromStarted() {
  const std::uint32_t process = startedIn;
  return process != 0 && process != platform::GetCurrentProcessId();
}

std::int16_t libraryInitialize(std::int32_t flags) {
  const std::lock_guard lock(startupMutex);
  if (startCount > 0) {
    ++startCount;
    return 0;
  }
  stopWhatRuns();  // an earlier start that only partly worked
  startedIn = platform::GetCurrentProcessId();
  drawThroughGdiOnly = (flags & startWithoutDirectScreenAccess) != 0;
  bool partly = false;
  for (const StartStep& step : startSteps) {
    ++stepsRun;
    if (flags & step.unlessFlag) continue;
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
  if (isForkedFromStarted()) return 0;
  const std::lock_guard lock(startupMutex);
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
