// The dialog around a SoundRecorder.
#include <lumenfold/absent_services.h>
#include <lumenfold/icons.h>
#include <lumenfold/shapes.h>
#include <lumenfold/text_drawing.h>

#include <cstdio>

#include "drawing/geometry/rectangles.h"
#include "frame/owned_handle.h"
#include "sound/files/recorder.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/windows/window_port_scope.h"

namespace lumenfold {
namespace {

using State = SoundRecorder::State;

constexpr std::int16_t dialogId = -16482, quietMeterIcon = -16487;
// Item numbers as the dialog's resource has them, so the order can't change here alone. run()
// relies on keep and cancel being the two lowest.
enum Item : std::int16_t {
  keepItem = 1,
  cancelItem,
  recordItem,
  stopItem,
  pauseItem,
  playItem,
  meterItem,
  progressItem,
  elapsedItem,
  longestItem,
  secondsItem,
  minutesItem,
  hoursItem,
  outlineItem,
};
constexpr std::uint8_t pressedHilite = 1;
constexpr std::uint32_t minute = 60, hour = 3600, fullProgress = 200;

/// With as many digits as the longest time needs: ":07", "2:05", "1:00:00".
std::string timeText(std::uint32_t seconds, std::uint32_t longest) {
  const auto whole = [](std::uint32_t time) {
    char text[24];
    std::snprintf(text, sizeof text, "%02u:%02u:%02u", time / hour % 100, time / minute % minute,
                  time % minute);
    return std::string(text);
  };
  if (longest <= minute) return (seconds < 10 ? ":0" : ":") + std::to_string(seconds);
  // Cuts off the places that the longest time leaves at zero. For 125 seconds, "00:02:05" has its
  // first other digit at index 4, so 7 seconds come out as "0:07"; for 3600 it is index 1, which
  // gives "0:00:07". The limit of 4 keeps one digit for the minutes.
  return whole(seconds).substr(std::min<std::size_t>(whole(longest).find_first_not_of("0:"), 4));
}

// Lives for one run of the dialog. The window's reference word holds a pointer to this object,
// through which the static callbacks find it, so the object has to stay in place until the window
// is gone.
class RecordingDialog {
 public:
  RecordingDialog(SoundRecorder& recorder, ModalFilter filter)
      : recorder_(recorder), filter_(filter), longest_(recorder.longestSeconds()) {}
  ~RecordingDialog() { DialogDispose(dialog_); }

  ErrorCode run(PointVH corner) {
    dialog_ = DialogCreateFromResource(dialogId, nullptr, inFront);
    if (!dialog_) return resourceNotFoundError;
    // Done before the window shows: drawing it calls drawItem(), which needs the reference word
    // and the item routines that are entered here.
    setUp();
    MoveWindowTo(dialog_, corner.h, corner.v, true);
    ShowWindowRecord(dialog_);
    for (;;) {
      const std::int16_t item = DialogModalLoop(dialog_, filterEvent);
      if (item <= cancelItem) return item == keepItem ? noError : cancelledError;
      press(item);
      showButtons();
      showProgress();
    }
  }

 private:
  static RecordingDialog& of(ToolboxWindow* dialog) {
    return *fromWord<RecordingDialog*>(dialog->reference);
  }

  Rectangle boundsOf(std::int16_t item) const {
    Rectangle bounds{};
    DialogGetItemInfo(dialog_, item, nullptr, nullptr, &bounds);
    return bounds;
  }

  void setUp() {
    constexpr std::int16_t smallFontSetting = 86;
    SetWindowReference(dialog_, toWord(this));
    SetCurrentPort(dialog_);
    DialogSetDefaultItem(dialog_, keepItem);
    DialogSetCancelItem(dialog_, cancelItem);
    // The font number is in the upper 16 bits and the size in the lower: 0x00030009 is font 3 at
    // size 9. Both are set before the label is measured, since its width depends on them.
    const std::int32_t fontAndSize = GetScriptSetting(0, smallFontSetting);
    SetPortTextFont(static_cast<std::int16_t>(fontAndSize >> 16));
    SetPortTextSize(static_cast<std::int16_t>(fontAndSize));

    const CountedString longest(timeText(longest_, longest_));
    const ControlHandle label = controlOfItem(dialog_, longestItem);
    const Rectangle place = boundsOf(longestItem);
    DialogSetItemText(label, longest);
    ControlMoveTo(label, static_cast<std::int16_t>(place.right - MeasureStringWidth(longest)),
                  place.top);
    const Item unit = longest_ <= minute ? secondsItem : longest_ <= hour ? minutesItem : hoursItem;
    for (const Item each : {secondsItem, minutesItem, hoursItem})
      each == unit ? DialogShowItem(dialog_, each) : DialogHideItem(dialog_, each);
    for (const Item each : {meterItem, progressItem, elapsedItem, outlineItem})
      DialogSetItemInfo(dialog_, each, itemKind::user | itemKind::disabled, drawItem, nullptr);
    showButtons();
  }

  // ---- Buttons

  void press(std::int16_t item) {
    if (item == stopItem) recorder_.stop();
    if (item == pauseItem) recorder_.togglePause();
    if (item != recordItem && item != playItem) return;
    // Asked before the state, so that record and play both resume what is paused instead of
    // stopping it. When nothing is paused, either of them stops a busy recorder and starts an idle
    // one.
    if (recorder_.isPaused()) {
      recorder_.togglePause();
    } else if (recorder_.state() != State::idle) {
      recorder_.stop();
    } else {
      item == recordItem ? recorder_.startRecording() : recorder_.startPlayback();
    }
  }

  void showButtons() const {
    const State state = recorder_.state();
    const auto show = [this](Item item, bool enabled, bool pressed = false) {
      ControlSetHilite(controlOfItem(dialog_, item), pressed   ? pressedHilite
                                                     : enabled ? activeHilite
                                                               : inactiveHilite);
    };
    show(keepItem, recorder_.hasSound());
    show(recordItem, state == State::idle, state == State::recording);
    show(stopItem, state != State::idle);
    show(pauseItem, state != State::idle, recorder_.isPaused());
    show(playItem, state == State::idle && recorder_.hasSound(), state == State::playing);
  }

  /// Return and escape are the dialog manager's.
  bool isRecordKey(const ToolboxEvent& event) const {
    constexpr std::uint8_t recordKey = 0x70;
    return event.what == keyDownEvent && static_cast<std::uint8_t>(event.message) == recordKey &&
           recorder_.state() != State::playing;
  }

  // Makes a key press look like a click. It ends with the active look whatever the recorder does;
  // run() then calls press() and showButtons(), which sets the right one.
  void flash(std::int16_t item) const {
    constexpr std::int32_t ticks = 8;
    ControlSetHilite(controlOfItem(dialog_, item), pressedHilite);
    DelayTicks(ticks, nullptr);
    ControlSetHilite(controlOfItem(dialog_, item), activeHilite);
  }

  static bool filterEvent(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* item) {
    RecordingDialog& self = of(dialog);
    // The client's filter goes first, and an event it takes skips everything below, including the
    // check for the end.
    if (self.filter_ && self.filter_(dialog, event, item)) return true;
    const WindowPortScope port(dialog);
    // Only remembered here. The next null event hands it to run() as if the record button had been
    // clicked, and clears it so that one key counts once.
    if (self.isRecordKey(*event)) self.itemOfLastKey_ = recordItem;
    if (self.recorder_.noticeEnd()) self.showButtons();
    self.showProgress();

    // The loop takes a filter's item only with a null event.
    if (event->what != nullEvent || !self.itemOfLastKey_) return false;
    *item = std::exchange(self.itemOfLastKey_, 0);
    self.flash(*item);
    return true;
  }

  // ---- Meter, bar and time

  void showProgress() {
    const SoundRecorder::Progress now = recorder_.progress();
    const auto change = [this](std::uint32_t& shown, std::uint64_t value, Item item) {
      // The new value is stored before drawing, as drawItem() paints from these fields. What
      // hasn't changed isn't drawn again.
      if (std::exchange(shown, static_cast<std::uint32_t>(value)) != value) drawItem(dialog_, item);
    };
    change(level_, static_cast<std::uint32_t>(recorder_.meterLevel()), meterItem);
    // 1,000,000 of 4,000,000 bytes give 50 of 200. The product needs 64 bits, as it exceeds 32
    // from 21,474,837 bytes on. The divisor of at least 1 covers a total of 0.
    change(progress_,
           std::uint64_t{now.recordedBytes} * fullProgress / std::max(now.totalBytes, 1u),
           progressItem);
    change(elapsed_, now.milliseconds / 1000, elapsedItem);
  }

  static void drawItem(ToolboxWindow* dialog, std::int16_t item) {
    const RecordingDialog& self = of(dialog);
    const Rectangle bounds = self.boundsOf(item);
    if (item == meterItem) self.drawMeter(bounds);
    if (item == progressItem) self.drawBar(bounds);
    if (item == elapsedItem) self.drawTime(bounds);
    if (item != outlineItem) return;
    constexpr std::int16_t pen = 3, corner = 16;
    SetPenSize(pen, pen);
    FrameRoundRectangle(&bounds, corner, corner);
    ResetPen();
  }

  void drawMeter(const Rectangle& bounds) const {
    constexpr int steps = 6;
    // The ids go down as the level goes up: level 0 gives -16487, 50 gives -16490 and 100 gives
    // -16493. An icon that can't be loaded leaves the meter as it was.
    const auto id =
        static_cast<std::int16_t>(quietMeterIcon - static_cast<int>(level_) * steps / 100);
    if (const Handle icon = LoadResourceById("ICON"_4cc, id)) DrawMonochromeIcon(&bounds, icon);
  }

  void drawBar(Rectangle bounds) const {
    FrameRectangle(&bounds);
    InsetRectangle(&bounds, 1, 2);
    // The painting below only fills from the left, so this is what clears the bar when the
    // progress is back at 0.
    if (progress_ == 0) return EraseRectangle(&bounds);
    bounds.right = static_cast<std::int16_t>(
        bounds.left + widthOf(bounds) * static_cast<int>(progress_) / int{fullProgress});
    PaintRectangle(&bounds);
  }

  void drawTime(const Rectangle& bounds) const {
    constexpr std::int16_t size = 12, centred = 1;
    const auto sizeBefore = static_cast<std::int16_t>(dialog_->textSize);
    const std::string text = timeText(elapsed_, longest_);
    SetPortTextSize(size);
    DrawTextBox(text.data(), static_cast<std::int32_t>(text.size()), &bounds, centred);
    SetPortTextSize(sizeBefore);
  }

  // The first member, so it exists before setUp() changes the current port and goes after the
  // destructor has disposed of the dialog.
  const CurrentPortScope port_;
  SoundRecorder& recorder_;
  const ModalFilter filter_;
  const std::uint32_t longest_;  // in seconds
  ToolboxDialog* dialog_ = nullptr;
  std::int16_t itemOfLastKey_ = 0;
  std::uint32_t level_ = 0, progress_ = 0, elapsed_ = 0;  // as they are shown
};

// Takes what is free less 30720 bytes for everything else: 1,030,720 free bytes give a handle of
// 1,000,000. The result is null if no room for samples would remain behind the longest header.
Handle allocateAllThatIsFree() {
  constexpr std::int32_t leftFree = 30720;
  std::int32_t grow = 0;
  const std::int32_t size = CompactAndGetFreeBytes(&grow) - leftFree;
  return size > longestSoundResourceHeader ? AllocateHandle(size) : nullptr;
}

}  // namespace

ErrorCode RecordSoundDialog(ModalFilter filter, PointVH corner, FourCharacterCode quality,
                            Handle* sound) {
  if (!sound) return parameterError;
  // Owns just a handle allocated here, so an early return frees that one and leaves the client's
  // alone.
  OwnedHandle made(*sound ? nullptr : allocateAllThatIsFree());
  const Handle room = *sound ? *sound : made;
  if (!room || GetHandleLength(room) <= longestSoundResourceHeader) return memoryFullError;

  SoundRecorder recorder(room);
  if (const ErrorCode error = recorder.open(quality)) return error;
  if (const ErrorCode error = RecordingDialog(recorder, filter).run(corner)) return error;
  // Keep can be pressed during a recording, so it is ended here, before the sound's presence and
  // size are asked.
  recorder.stop();
  if (!recorder.hasSound()) return cancelledError;
  if (const ErrorCode error = setHandleLength(room, recorder.soundSize())) return error;
  // Given up only after the last step that can fail; from here on the caller owns the handle.
  made.release();
  *sound = room;
  return noError;
}

}  // namespace lumenfold
