// Everybody at once: a film that plays in a window and two threads that call the library without a
// pause, while the main thread waits for something, in one way after the other.
//
//   const TestWindow window({40, 40, 200, 300});
//   const BusyThreads others(window);
//   for (const WayToWait& each : waysToWait(window)) {
//     const std::jthread ending([&] { each.begins(), others.letAllWork(), each.end(); });
//     each.wait();
//   }
#pragma once

#include <lumenfold/control_components.h>
#include <lumenfold/controls.h>
#include <lumenfold/dialogs.h>
#include <lumenfold/file_dialogs.h>
#include <lumenfold/lists.h>
#include <lumenfold/movie_display.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/pictures.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/platform/input.h>
#include <lumenfold/preview_dialogs.h>
#include <lumenfold/resources.h>
#include <lumenfold/screen_alignment.h>
#include <lumenfold/sliders.h>
#include <lumenfold/sound_channels.h>
#include <lumenfold/sound_settings.h>
#include <lumenfold/text_edit.h>
#include <lumenfold/transfers.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "support/dialog_user.h"
#include "support/stand_ins.h"
#include "support/temporary_folder.h"
#include "support/test_movies.h"
#include "support/test_windows.h"

namespace lumenfold {

/// Makes one call again and again, on a thread of its own.
class CallingThread {
 public:
  using Clock = std::chrono::steady_clock;

  // The loop looks for a stop request between calls, so the destructor, which asks for the stop
  // and joins, waits for a call that is under way.
  explicit CallingThread(std::function<void()> call)
      : thread_([this, call = std::move(call)](const std::stop_token& end) {
          while (!end.stop_requested()) {
            const Clock::time_point begin = Clock::now();
            call();
            // This thread is the sole writer, so a plain load and store will do. The maximum is
            // stored before the count goes up: who sees the new count also sees a maximum that
            // includes that call.
            longest_ = std::max(longest_.load(), Clock::now() - begin);
            ++calls_;
          }
        }) {}

  int calls() const { return calls_; }
  Clock::duration longestCall() const { return longest_; }

 private:
  std::atomic<int> calls_ = 0;
  std::atomic<Clock::duration> longest_ = Clock::duration::zero();
  std::jthread thread_;  // the last: it uses the others
};

/// An offscreen picture, and a call that blends all of it: 1,000,000 pixels.
class LongCall {
 public:
  LongCall() {
    constexpr Rectangle bounds{0, 0, 1000, 1000};
    for (DrawingPort*& each : worlds_)
      mustWork(NewOffscreenWorld(&each, pixelFormat::bgra, &bounds, nullptr, nullptr, 0),
               "a world");
  }
  ~LongCall() {
    for (DrawingPort* each : worlds_) DisposeOffscreenWorld(each);
  }
  LongCall(const LongCall&) = delete;

  // The port is set at each call because the call runs on whichever thread invokes it, not on the
  // one that made the worlds.
  void operator()() const {
    SetCurrentPort(worlds_[1]);
    TransferBits(&worlds_[0]->bitmap, &worlds_[1]->bitmap, &worlds_[0]->portRect,
                 &worlds_[1]->portRect, blendMode, nullptr);
  }

 private:
  DrawingPort* worlds_[2] = {};
};

/// It plays in a window, again and again.
class LoopingFilm {
 public:
  explicit LoopingFilm(ToolboxWindow* window) {
    addVideoTrack(movie_, {.width = 64, .height = 48});
    MovieSetPortAndDevice(movie_, window, nullptr);
    setLooping(movie_);
    mustWork(MovieStart(movie_), "starting the film");
  }
  // The pause of 5 milliseconds limits this to 200 rounds a second at most, so the film's thread
  // leaves room for the others.
  void operator()() const {
    TaskMovies(movie_, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }

 private:
  // Declared before the movie, so that it is there before the movie is made and still there when
  // the movie is disposed of.
  const MovieClientScope client_;
  const MemoryMovie movie_{newMovieActive};
};

// Three threads that run from construction to destruction. The film and the copy are declared
// before the threads that call them, and members are destroyed in reverse, so each thread has been
// joined before the object it uses goes away. Another thread belongs below whatever it calls.
class BusyThreads {
 public:
  explicit BusyThreads(ToolboxWindow* window) : film_(window) {}

  /// Returns once each has called some more times.
  void letAllWork() const {
    constexpr int some = 10;
    // Each thread's count is read when its turn comes: if it stands at 250, this waits for 260. A
    // thread that is shut out of the library doesn't count on, so this doesn't return if the wait
    // on the main thread keeps the others from working.
    for (const CallingThread* each : {&playing_, &inShortCalls_, &inLongCalls_})
      for (const int enough = each->calls() + some; each->calls() < enough;)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  /// For the lock: the calls themselves take no time.
  CallingThread::Clock::duration longestWait() const { return inShortCalls_.longestCall(); }

 private:
  const LoopingFilm film_;
  const LongCall copy_;
  // Passed by reference, since std::function would otherwise need a copy, and LongCall can't be
  // copied.
  const CallingThread playing_{std::cref(film_)}, inLongCalls_{std::cref(copy_)};
  const CallingThread inShortCalls_{[] { DestroyHandle(AllocateHandle(100)); }};
};

/// What a program's main thread may wait in, and how another one ends that.
struct WayToWait {
  const char* name;
  // The main thread runs wait, while another thread runs begins and then end, as in the example at
  // the top. So end must work from outside the waiting thread.
  std::function<void()> wait, end;
  std::function<void()> begins = [] {};  // returns when a client's procedure waits in there
};

// Set by the procedure just before it waits and cleared when the whole way is over. It is atomic
// because the ending thread sleeps on it while the main thread sets it.
inline std::atomic<bool> isInside;  // a client's procedure, in its wait

/// An item of the front dialog that leads to one. A click may come too early to be noticed.
inline void clickUntilInside(platform::ScriptedUser& user, int item) {
  // Each step queues the next one until the procedure is inside, so a click that came too early is
  // simply repeated. While the front window isn't a dialog, the step does nothing but try again.
  // The user is held by reference and must outlive the steps.
  user.then([&user, item] {
    if (isInside) return;
    if (GetWindowKind(GetFrontWindow()) == dialogWindowKind) user.clickAt(dialogItem(item));
    clickUntilInside(user, item);
  });
}

/// Importers, exporters and sound compressors with dialogs of their own, which wait as the caller
/// says.
struct AskingComponent {
  // Shared by all instances, and null until waysToWait() sets it, so that has to run before one of
  // these components is asked.
  static inline void (*wait)();
  std::int32_t askForImport(const FileSpec*, Handle, std::uint8_t* cancelled) const {
    wait();
    *cancelled = true;
    return noError;
  }
  std::int32_t askForExport(Movie, Track, TimeValue, TimeValue, std::uint8_t*) const {
    wait();
    return noError;
  }
  // Claims to have an options dialog and refuses every other question. The dialog itself is then
  // requested through setInfo, which is where the wait takes place.
  std::int32_t getInfo(SoundSourceId, FourCharacterCode info, void* out) const {
    if (info != soundOptionsDialogInfo) return badSelectorResult;
    *static_cast<std::uint16_t*>(out) = true;
    return noError;
  }
  std::int32_t setInfo(SoundSourceId, FourCharacterCode info, Word) const {
    if (info == soundOptionsDialogInfo) wait();
    return noError;
  }
};

/// With a thumb of its client's.
inline ControlHandle makeSlider(ToolboxWindow* owner, const Rectangle& place) {
  // The control gets its pictures from resources, so a temporary file is made to supply them. It
  // is the current resource file while the control is created and is closed only after that.
  constexpr Rectangle thumb{0, 0, 16, 24};
  const TemporaryFolder folder;
  const FileSpec file = folder.spec("pictures");
  CreateResourceFileFromSpec(&file, 0, 0, 0);
  const ResourceFileRef pictures = OpenResourceFileFromSpec(&file, FilePermission::readWrite);
  SetCurrentPort(owner);
  // One black box, 16 high and 24 wide, serves as both thumb and mask, so the whole thumb is
  // opaque. Each picture becomes a resource of the open file, which is why nothing destroys it
  // here.
  for (const std::int16_t id : {sliderResource::thumb, sliderResource::thumbMask}) {
    RecordedPicture** const picture = BeginPictureRecording(&thumb);
    PaintRectangle(&thumb);
    EndPictureRecording();
    AddResourceToCurrentFile(reinterpret_cast<Handle>(picture), "PICT"_4cc, id, CountedString());
  }
  const ControlHandle slider =
      ControlCreate(owner, &place, CountedString(), true, 0, 0, 9, controlDefinition::slider, 0);
  CloseResourceFile(pictures);
  return slider;
}

/// To be used one after the other, in this order. The window must be in sight.
inline std::vector<WayToWait> waysToWait(const TestWindow& window) {
  namespace desktop = platform::desktop;
  // In seconds, to be multiplied by the units of each call: 60 * minute is 3600 ticks, and 1000 *
  // minute is 60,000 milliseconds. One push of the clock thus covers one whole delay.
  constexpr int minute = 60;
  // Shared, because the functions that capture it are returned and outlive this call. All ways use
  // this one flag, which is one reason why they can't overlap.
  const auto ended = std::make_shared<std::atomic<bool>>();
  const auto takeEvents = [ended] {
    // The exchange reads the flag and clears it in one step, so the next way starts with it down.
    // An end that comes before the loop begins isn't lost.
    for (ToolboxEvent event; !ended->exchange(false);) EventGetNext(eventMask::all, &event);
  };
  const auto endLoop = [ended] { *ended = true; };

  // A client's procedure waits, inside the call that takes its messages.
  static bool hasWaited;
  // Static, like hasWaited, so that lambdas without captures can use it. They have to stay without
  // captures to be passed as plain procedure pointers.
  static const auto waitInside = [] {
    // The flag goes up before the delay, because the ending thread may move the clock only once
    // somebody is about to wait. hasWaited follows after the delay and tells the main thread that
    // the procedure has come back.
    isInside = true;
    isInside.notify_one();
    DelayTicks(60 * minute, nullptr);
    hasWaited = true;
  };
  AskingComponent::wait = waitInside;
  // Returns at once if the procedure is already inside, so it doesn't matter which thread gets
  // there first.
  const auto inside = [] { isInside.wait(false); };
  // Keeps taking events until one of them has led to the procedure and the procedure has returned.
  // A click or key that needs several events to arrive is therefore no problem.
  const auto takeEventsUntilItHasWaited = [] {
    for (ToolboxEvent event; !std::exchange(hasWaited, false);)
      EventGetNext(eventMask::all, &event);
  };

  // What a person does may come before anybody waits for it: so it is done until the wait is over.
  const auto untilDone = [ended](const auto& wait) {
    return [=] {
      wait();
      // Cleared here as well, since ways that don't go through takeEventsUntilItHasWaited would
      // leave hasWaited set, and the next way would then stop taking events too soon.
      isInside = hasWaited = false;
      *ended = true;
    };
  };
  // Repeats the act every 10 milliseconds until the wait reports that it is over. If it is over
  // already, the act isn't done at all.
  const auto again = [ended](void (*act)()) {
    return [=] {
      while (!ended->exchange(false)) {
        act();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
    };
  };
  const auto cancel = again([] {
    desktop::pressKey(platform::VK_ESCAPE);
    desktop::releaseKey(platform::VK_ESCAPE);
  });
  const auto letTimeGoBy = again([] { platform::putClockForward(1000 * minute); });
  // For a procedure that waits inside a dialog: the clock ends the delay, and Escape then ends the
  // dialog around it. Neither would be enough alone.
  const auto letTimeGoByAndCancel = again([] {
    platform::putClockForward(1000 * minute);
    desktop::pressKey(platform::VK_ESCAPE);
    desktop::releaseKey(platform::VK_ESCAPE);
  });
  const auto release = again(desktop::releaseMouse);
  const auto press = [](platform::POINT place) {
    desktop::moveMouse(place.x, place.y);
    desktop::pressMouse();
  };
  // The press comes first, and the events are then taken for as long as the button is down. The
  // loop ends when the other thread's release has come through.
  const auto hold = [=](platform::POINT place) {
    press(place);
    ToolboxEvent event;
    do EventGetNext(eventMask::all, &event);
    while (PollMouseButton());
  };
  // The stored function keeps the bare window pointer, so the window must outlive the list of
  // ways.
  const auto holdControl = [=, owner = static_cast<ToolboxWindow*>(window)](std::int16_t kind) {
    return untilDone([=] {
      constexpr Rectangle place{100, 10, 140, 250};
      const ControlHandle control =
          ControlCreate(owner, &place, CountedString(), true, 50, 0, 100, kind, 0);
      // Vertical comes first: 120 lies midway between 100 and 140, and 130 midway between 10 and
      // 250, so the press hits the middle of the control.
      hold(pointIn(owner, {120, 130}));
      ControlDispose(control);
    });
  };

  // Unlike hold(), this takes the mouse-down event itself and hands its place to the call under
  // test, which then follows the mouse until the other thread releases it.
  const auto drag = [=, owner = static_cast<ToolboxWindow*>(window)](
                        void (*follow)(ToolboxWindow*, PointVH where)) {
    return untilDone([=] {
      press(pointIn(owner, {20, 20}));
      ToolboxEvent event;
      do EventGetNext(eventMask::mouseDown, &event);
      while (event.what != mouseDownEvent);
      follow(owner, event.where);
    });
  };

  const auto makeControl = [](ToolboxWindow* owner, std::int16_t kind) {
    // 24 high and 16 wide. The click at {15, 18} falls inside it, so the two places have to be
    // changed together.
    constexpr Rectangle place{10, 10, 34, 26};
    return ControlCreate(owner, &place, CountedString(), true, 0, 0, 9, kind, 0);
  };
  const auto click = [=](ToolboxWindow* owner) {
    press(pointIn(owner, {15, 18}));
    // Press and release are both made before an event is taken: the main thread couldn't release
    // the button while it is held up in the procedure.
    desktop::releaseMouse();
    takeEventsUntilItHasWaited();
  };
  const auto clickControl = [=, owner = static_cast<ToolboxWindow*>(window)](
                                std::int16_t kind, void (*prepare)(ControlHandle)) {
    return untilDone([=] {
      const ControlHandle control = makeControl(owner, kind);
      prepare(control);
      click(owner);
      ControlDispose(control);
    });
  };
  const auto waitInFilter = [](ControlHandle control) {
    kCtrlSetClickFilter(ControlGetComponent(control), [](ControlHandle, ToolboxEvent*) {
      waitInside();
      return false;
    });
  };
  const auto waitInAction = [](ControlHandle control) {
    ControlSetAction(control, [](ControlHandle, std::int16_t) { waitInside(); });
  };
  // The dialog is shared by several ways, so each one removes its control and hides the dialog
  // again. The filter waits at the mouse-down and lets other events pass.
  const auto clickInModelessDialog = [=](ToolboxDialog* dialog, std::int16_t kind) {
    return untilDone([=] {
      const ControlHandle control = makeControl(dialog, kind);
      ShowWindowRecord(dialog);
      DialogSetEventFilter(dialog, [](ToolboxEvent* event, ToolboxDialog*, std::int16_t) {
        if (event->what == mouseDownEvent) waitInside();
      });
      click(dialog);
      HideWindowRecord(dialog);
      ControlDispose(control);
    });
  };
  // A control's number is 16 times its family plus a variation: 16 * 200 = 3200 is variation 0 of
  // family 200.
  constexpr std::int16_t clientsFamily = 200, clientsControl = 16 * clientsFamily;
  ControlRegisterDefinition(
      clientsFamily, [](std::int16_t, ControlHandle control, std::int16_t message, Word parameter) {
        // The control has to report a body, or a click would find nothing to hit. The drag message
        // then leads to the wait.
        if (message == controlMessage::bodyRegion)
          SetRegionToRect(fromWord<ScanRegion**>(parameter), &(*control)->rectangle);
        if (message == controlMessage::drag) waitInside();
        return 0;
      });

  // An item list begins with the number of items less one, in 16 bits. Two bytes of FF are -1,
  // hence no items.
  const TestHandle noItems(std::string(2, '\xFF'));
  constexpr Rectangle place{300, 300, 400, 500};
  ToolboxDialog* const dialog = DialogCreate(nullptr, &place, CountedString("Wait"), false,
                                             windowFrame::dialog, inFront, false, 0, noItems);

  SoundChannel* channel = nullptr;
  mustWork(NewSoundChannel(&channel, sampledSynthesizer, 0, nullptr), "a channel");
  // Static, so that the functions returned below can still point to them after this call has
  // ended.
  static constexpr ChannelCommand pause{pauseQueueCommand}, resume{resumeQueueCommand}, nothing{};
  // The channel is paused from the start, so commands queued later stay in the queue until the
  // last way resumes it.
  RunChannelCommandNow(channel, &pause);

  // The order matters at the end: the way named "a modal dialog" disposes of the shared dialog, so
  // the ways that use the dialog have to stand before it. The channel is disposed of by the last
  // way.
  return {
      {"EventGetNext", takeEvents, endLoop},
      {"EventWaitNext",
       [] {
         ToolboxEvent event;
         EventWaitNext(eventMask::keyDown, &event, 60 * minute, nullptr);
       },
       [] { EventPostPlain(keyDownEvent, 'A'); }},
      {"DelayTicks", [] { DelayTicks(60 * minute, nullptr); },
       [] { platform::putClockForward(1000 * minute); }},
      {"what a key starts that a button has no use for",
       untilDone([=, owner = static_cast<ToolboxWindow*>(window)] {
         using namespace platform;
         const ControlHandle button = makeControl(owner, controlDefinition::pushButton);
         const HWND native = GetNativeWindowHandle(owner);
         // The focus goes to the window's first child, the button. The key has to come back from
         // there to the owner's procedure, which is replaced to catch it.
         SetFocus(GetWindow(native, GW_CHILD));
         // Static, because the replacement can't capture anything and still has to pass messages
         // on to the procedure that was there before.
         static WNDPROC before;
         before = fromWord<WNDPROC>(GetWindowLongA(native, GWL_WNDPROC));
         const WNDPROC waitAtKey = [](HWND to, std::uint32_t message, WPARAM key, LPARAM data) {
           if (message == WM_KEYDOWN) waitInside();
           return CallWindowProcA(before, to, message, key, data);
         };
         SetWindowLongA(native, GWL_WNDPROC, toWord(waitAtKey));
         desktop::pressKey('A');
         desktop::releaseKey('A');
         takeEventsUntilItHasWaited();
         // Put back before the way ends, or later keys would lead into the wait again.
         SetWindowLongA(native, GWL_WNDPROC, toWord(before));
         ControlDispose(button);
       }),
       letTimeGoBy, inside},
      {"a client's window procedure", untilDone([=, owner = static_cast<ToolboxWindow*>(window)] {
         using namespace platform;
         SetClientWindowProcedure(owner, [](HWND to, std::uint32_t message, WPARAM, LPARAM) {
           if (message == WM_USER) waitInside();
           return DefWindowProcA(to, message, 0, 0);
         });
         // Posted rather than sent, so that the procedure runs while the main thread takes its
         // messages, not directly from this line.
         PostMessageA(GetNativeWindowHandle(owner), WM_USER, 0, 0);
         takeEventsUntilItHasWaited();
         SetClientWindowProcedure(owner, nullptr);
       }),
       letTimeGoBy, inside},
      {"what the button of a modeless dialog starts",
       clickInModelessDialog(dialog, controlDefinition::pushButton), letTimeGoBy, inside},
      {"what the user item of a modeless dialog starts",
       clickInModelessDialog(dialog, controlDefinition::userItem), letTimeGoBy, inside},
      {"the filter of an edit text", clickControl(controlDefinition::editText, waitInFilter),
       letTimeGoBy, inside},
      {"the filter of a user item", clickControl(controlDefinition::userItem, waitInFilter),
       letTimeGoBy, inside},
      {"the filter of a pop-up menu", clickControl(controlDefinition::popUpMenu, waitInFilter),
       letTimeGoBy, inside},
      {"the action of little arrows", clickControl(controlDefinition::littleArrows, waitInAction),
       letTimeGoBy, inside},
      {"the action of a slider", untilDone([=, owner = static_cast<ToolboxWindow*>(window)] {
         constexpr Rectangle place{10, 10, 34, 250};
         const ControlHandle slider = makeSlider(owner, place);
         waitInAction(slider);
         click(owner);
         ControlDispose(slider);
       }),
       letTimeGoBy, inside},
      {"a client's control that is dragged", clickControl(clientsControl, [](ControlHandle) {}),
       letTimeGoBy, inside},
      {"ControlTrack", untilDone([=, owner = static_cast<ToolboxWindow*>(window)] {
         const ControlHandle control = makeControl(owner, clientsControl);
         // Called directly, without a click: the tracking itself leads to the drag message and so
         // to the wait.
         ControlTrack(control, {15, 18}, nullptr);
         ControlDispose(control);
       }),
       letTimeGoBy, inside},
      {"an importer's own dialog", untilDone([] {
         const StandIn<AskingComponent, Answers<MovieImportAskUser, &AskingComponent::askForImport>>
             importer(movieImporterType, "wait"_4cc, importsHandles);
         const TestHandle data("data");
         MovieInsertFromImporter(data, "wait"_4cc, MemoryMovie(), exchangeAskingUser, 0);
       }),
       letTimeGoBy, inside},
      {"an exporter's own dialog", untilDone([] {
         constexpr int options = 14;
         const StandIn<AskingComponent, Answers<MovieExportAskUser, &AskingComponent::askForExport>>
             exporter(movieExporterType, "wait"_4cc, exportsToFiles | exporterHasDialog);
         const MemoryMovie movie;
         FileSpec file("film");
         platform::ScriptedUser user;
         // Queued before the call below, because that call doesn't return while its dialog is
         // open.
         clickUntilInside(user, options);
         MovieConvertToFile(movie, nullptr, &file, "wait"_4cc, 0, 0, nullptr, exchangeAskingUser,
                            0);
       }),
       letTimeGoByAndCancel, inside},
      {"a sound compressor's own dialog", untilDone([] {
         constexpr int options = 15;
         const StandIn<AskingComponent, Answers<SoundGetInfo, &AskingComponent::getInfo>,
                       Answers<SoundSetInfo, &AskingComponent::setInfo>>
             compressor(soundCompressorType, "wait"_4cc);
         const OwnedInstance settings(
             OpenFirstMatchingInstance(settingsDialogType, soundSettingsSubtype));
         FourCharacterCode format = "wait"_4cc;
         StdSoundSettingsSetSetting(settings, soundSetting::format, &format);
         platform::ScriptedUser user;
         clickUntilInside(user, options);
         StdSoundSettingsRunDialog(settings);
       }),
       letTimeGoByAndCancel, inside},
      {"what a click in a list starts", untilDone([=, owner = static_cast<ToolboxWindow*>(window)] {
         // Two rows and one column. The press at {20, 20} lies within the view and selects a cell,
         // which brings the notice that waits.
         constexpr Rectangle view{10, 10, 90, 250}, twoRows{0, 0, 2, 1};
         const ListHandle list =
             ListCreate(&view, &twoRows, {}, textCells, owner, true, false, false, false);
         ListSetNotifyProc(
             [](ListHandle, FourCharacterCode notice, void*) {
               if (notice == listNotice::selectionChanged) waitInside();
             },
             list);
         press(pointIn(owner, {20, 20}));
         desktop::releaseMouse();
         takeEventsUntilItHasWaited();
         ListDispose(list);
       }),
       letTimeGoBy, inside},
      {"a held title bar", untilDone([=, caption = window.caption()] { hold(caption); }), release},
      {"a selection in an edit text", holdControl(controlDefinition::editText), release},
      {"a held slider", holdControl(controlDefinition::levelSlider), release},
      {"a selection in a text", drag([](ToolboxWindow* owner, PointVH) {
         SetCurrentPort(owner);
         constexpr Rectangle place{10, 10, 90, 250};
         const TextEditHandle edit = TextEditNew(&place, &place);
         TextEditClick({20, 20}, false, edit);
         DestroyHandle(TextEditGetTextHandle(edit));
         TextEditDispose(edit);
       }),
       release},
      {"an aligned window that is dragged", drag([](ToolboxWindow* owner, PointVH where) {
         constexpr Rectangle bounds{0, 0, 480, 640};
         DragAlignedWindow(owner, where, &bounds, nullptr, nullptr);
       }),
       release},
      {"an alert out of a modal dialog's filter", untilDone([dialog] {
         ShowWindowRecord(dialog);
         std::int16_t item = 0;
         DialogRunModal(
             [](ToolboxDialog*, ToolboxEvent*, std::int16_t* hit) {
               // After the wait, the filter reports item 1 and returns true, which ends the modal
               // dialog without a click.
               waitInside();
               *hit = 1;
               return true;
             },
             &item);
         HideWindowRecord(dialog);
       }),
       letTimeGoBy, inside},
      {"a modal dialog",
       [dialog] {
         // Nothing here ends the dialog: there is no filter, and the other thread disposes of it
         // during the wait. The dialog must not be used after this way.
         ShowWindowRecord(dialog);
         DialogRunModal(nullptr, nullptr);
       },
       [dialog] { DialogDispose(dialog); }},
      {"a file dialog", untilDone([] {
         FileDialogReply reply;
         OpenFileDialog(nullptr, 0, nullptr, &reply);
       }),
       cancel},
      {"the hook of a file dialog", untilDone([] {
         FileDialogReply reply;
         OpenFileDialogCustomFull(
             nullptr, 0, nullptr, &reply, 0, {-1, -1},
             [](std::int16_t item, ToolboxDialog*, void*) {
               // Waits at one item and returns each item unchanged, so the dialog goes on as usual
               // and Escape can still cancel it.
               if (item == fileDialogItem::first) waitInside();
               return item;
             },
             nullptr, nullptr, nullptr, nullptr);
       }),
       letTimeGoByAndCancel, inside},
      {"the event filter of a file dialog", untilDone([] {
         FileDialogReply reply;
         ChooseFileWithPreviewStandardEx(
             nullptr, 0, nullptr, &reply, 0, {-1, -1}, nullptr,
             [](ToolboxDialog*, ToolboxEvent*, std::int16_t*, void*) {
               // Waits at every event, so the clock has to be moved again and again. Returning
               // false leaves the event to the dialog, and so Escape gets through.
               waitInside();
               return false;
             },
             nullptr, nullptr, nullptr);
       }),
       letTimeGoByAndCancel, inside},
      {"a file dialog with a preview", untilDone([] {
         FileDialogReply reply;
         ChooseFileWithPreviewStandard(nullptr, 0, nullptr, &reply);
       }),
       cancel},
      {"the export dialog", untilDone([] {
         const MemoryMovie movie;
         FileSpec file("film.mov");
         MovieConvertToFile(movie, nullptr, &file, 0, 0, 0, nullptr, exchangeAskingUser, 0);
       }),
       cancel},
      {"the sound settings", untilDone([] {
         const OwnedInstance settings(
             OpenFirstMatchingInstance(settingsDialogType, soundSettingsSubtype));
         StdSoundSettingsRunDialog(settings);
       }),
       cancel},
      {"a full channel",
       [channel] {
         // One command more than the queue holds: a length of 128 makes 129. The channel is paused
         // and the calls may wait, so the last one blocks until the other thread resumes the
         // channel.
         for (int i = 0; i <= channel->queueLength; ++i)
           QueueChannelCommand(channel, &nothing, false);
         DisposeSoundChannel(channel, false);
       },
       [channel] { RunChannelCommandNow(channel, &resume); }},
  };
}

}  // namespace lumenfold
