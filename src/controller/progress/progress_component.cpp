// A modeless dialog with a title, a bar and a Stop button. Nothing runs between two updates, so
// each of them also does the work of an event loop.

#include <lumenfold/capabilities.h>
#include <lumenfold/colors.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/geometry.h>
#include <lumenfold/globals.h>
#include <lumenfold/image_types.h>
#include <lumenfold/platform/messages.h>
#include <lumenfold/progress_dialog.h>
#include <lumenfold/regions.h>
#include <lumenfold/shapes.h>

#include "controller/dialog_tools.h"
#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"

namespace lumenfold {
namespace {

constexpr std::int16_t drawnBarDialog = -19183, controlBarDialog = -19176, operationTitles = -19183;
enum Item : std::int16_t { stopItem = 1, titleItem, barItem };
// The control's value for a finished operation; half done is 2500.
constexpr int fullBarControl = 5000;

struct BarColors {
  RGBTriple done, toDo;
};
constexpr BarColors usualColors{{0x4000, 0x4000, 0x4000}, {0xCCCC, 0xCCCC, 0xFFFF}};
constexpr BarColors blackOnWhite{{0, 0, 0}, {0xFFFF, 0xFFFF, 0xFFFF}};

// The conversion works on the current port, so the window is made current for it and the scope
// puts the old port back. With its local origin at 100 across, a port from 0 to 300 lies at 100 to
// 400.
Rectangle globalBoundsOf(DrawingPort* window) {
  const CurrentPortScope scope;
  SetCurrentPort(window);
  PointVH origin{};
  LocalToGlobalPoint(&origin);
  return offset(window->portRect, origin.h, origin.v);
}

// One screen of fewer than 8 bits a pixel is enough, even if the window only partly lies on it.
bool meetsShallowScreen(const Rectangle& global) {
  for (GraphicsDevice** each = GetDeviceListHead(); each; each = GetNextDeviceInList(each)) {
    if (hasFlag(**each, deviceFlag::screen) && mapOf(each).pixelSize < 8 &&
        meet(global, (*each)->rect))
      return true;
  }
  return false;
}

/// Centred across, and a third of the way down.
Rectangle placedWithin(const Rectangle& area, const Rectangle& bounds) {
  // On an area of 640 by 480, a dialog of 300 by 120 gets left (640 - 300) / 2 = 170 and top (480
  // - 120) / 3 = 120.
  const int left = (area.left + area.right - widthOf(bounds)) / 2;
  const int top = area.top + (heightOf(area) - heightOf(bounds)) / 3;
  return movedTo(bounds, left, top);
}

void paintIn(const Rectangle& area, const RGBTriple& color) {
  SetForegroundRGB(&color);
  PaintRectangle(&area);
  // Black is set again because later drawing, such as the frame of the bar, uses the foreground
  // colour.
  SetForeColorConstant(blackColor);
}

// Only looks and leaves the message in the queue. A quit message does not count, so it stays for
// the application's own loop.
bool messageWaits() {
  using namespace platform;
  MSG message;
  return PeekMessageA(&message, nullptr, 0, 0, PM_NOREMOVE) && message.message != WM_QUIT;
}

// The reference is the component instance, through which each message becomes a component call. A
// cancelled update takes precedence over its result, as the error is the caller's only sign to
// stop.
ErrorCode StdProgressProc(std::int16_t message, FixedPoint fraction, Word reference) {
  const auto instance = static_cast<InstanceReference>(reference);
  std::uint8_t cancelled = 0;
  std::int32_t result = noError;
  if (message == progressOpen) result = StdProgressOpenDialog(instance);
  if (message == progressUpdate) result = StdProgressUpdate(instance, fraction, &cancelled);
  if (message == progressClose) result = StdProgressCloseDialog(instance);
  return cancelled ? codecCancelledError : static_cast<ErrorCode>(result);
}

ErrorCode StdMovieProgressProc(Movie, std::int16_t message, std::int16_t operation,
                               FixedPoint fraction, Word reference) {
  if (message == progressOpen) {
    const auto instance = static_cast<InstanceReference>(reference);
    // The title has to be set before the dialog opens, because openDialog is what puts it into the
    // dialog.
    CountedString title;
    GetComponentIndexedString(instance, title, operationTitles, operation);
    StdProgressSetTitle(instance, title);
  }
  const ErrorCode result = StdProgressProc(message, fraction, reference);
  // Movie operations report a stop by the user with a different error from image operations.
  return result == codecCancelledError ? progressStoppedError : result;
}

// Title and area are kept here until openDialog uses them; changing them later does not touch an
// open dialog. The dialog points back to this object, which therefore closes it before it goes.
class ProgressComponent {
 public:
  ~ProgressComponent() { closeDialog(); }

  std::int32_t open(InstanceReference self) {
    constexpr std::int32_t firstColorDrawing = 0x100;
    std::int32_t drawing = 0;
    GetCapability("iw  "_4cc, &drawing);
    if (drawing < firstColorDrawing) return parameterError;
    self_ = self;
    hasBarControl_ = hasCapabilityBits("appr"_4cc, 1);
    // Gives the area a default, so that a dialog can be placed without any call from the client.
    return setScreen(nullptr);
  }

  std::int32_t getProcedure(PlainProgressProc* out) {
    *out = StdProgressProc;
    return noError;
  }
  std::int32_t getMovieProcedure(ProgressProc* out) {
    *out = StdMovieProgressProc;
    return noError;
  }

  std::int32_t setTitle(ConstCountedText title) {
    title_ = textOf(title);
    return noError;
  }

  std::int32_t placeNearWindow(ToolboxWindow* window) {
    if (!window) return parameterError;
    // Shares its field with setScreen, so the later of the two calls decides where the dialog
    // opens.
    area_ = globalBoundsOf(window);
    return noError;
  }

  std::int32_t setScreen(GraphicsDevice** device) {
    GraphicsDevice** const main = GetMainScreenDevice();
    if (!device) device = main;
    area_ = (*device)->rect;
    // On the main screen the menu bar is left out of the area in which the dialog is placed.
    if (device == main) area_.top += GetMenuBarHeightGlobal();
    return noError;
  }

  std::int32_t openDialog() {
    // Opening twice replaces the first dialog, and an earlier Stop is forgotten.
    closeDialog();
    cancelled_ = false;
    const ComponentResourcesScope resources(self_);
    if (!resources.isOpen()) return memoryFullError;
    const CurrentDeviceScope screen(GetMainScreenDevice());
    if (hasBarControl_) {
      loadDialog(controlBarDialog);
      // Unless a client has registered that control, the dialog has no items at all.
      hasBarControl_ = dialog_ && item(barItem).control();
      // The dialog without a bar is closed before the one with a drawn bar takes its place. From
      // then on, this instance stays with the drawn bar.
      if (!hasBarControl_) closeDialog();
    }
    if (!hasBarControl_) loadDialog(drawnBarDialog);
    // A missing dialog is no error: the operation runs on without one, and its updates do nothing.
    if (!dialog_) return noError;
    // The filter finds this object through the reference, so it is set first.
    SetWindowReference(dialog_, toWord(this));
    DialogSetEventFilter(dialog_, StdProgressDialogFilter);
    if (!title_.empty()) item(titleItem).setText(title_);
    // Chosen once, for the place where the dialog opens.
    colors_ = meetsShallowScreen(globalBoundsOf(dialog_)) ? blackOnWhite : usualColors;
    return noError;
  }

  std::int32_t update(FixedPoint fraction, std::uint8_t* cancelled) {
    *cancelled = dialog_ && cancelled_;
    // After a click on Stop, further updates report it again without doing any work.
    if (!dialog_ || cancelled_) return noError;
    const CurrentPortScope scope;
    SetCurrentPort(dialog_);
    SetCurrentDevice(GetMainScreenDevice());
    // The first update shows the window, so an operation that ends before it has none on screen.
    // The drawing is done here because no event loop would do it.
    if (!dialog_->visible) {
      ShowWindowRecord(dialog_);
      drawAll();
    }
    // Painting messages erase the window: they come before the bar.
    *cancelled = userStops();
    // Tested again because the events just handled may have closed the dialog. Fractions outside 0
    // to 1 are cut to that range.
    if (dialog_) showFraction(std::clamp(fraction, 0, fixedOne));
    return noError;
  }

  std::int32_t closeDialog() {
    if (!dialog_) return noError;
    const CurrentPortScope scope;  // the caller is in the middle of its work
    SetCurrentDevice(GetMainScreenDevice());
    // The field is emptied before the dialog goes, so that code running during the disposal finds
    // none.
    DialogDispose(std::exchange(dialog_, nullptr));
    return noError;
  }

 private:
  // Only leaves a mark; the operation hears of it from the update that is running or the next one.
  static void StdProgressDialogFilter(ToolboxEvent*, ToolboxDialog* dialog, std::int16_t hit) {
    if (hit == stopItem)
      fromWord<ProgressComponent*>(GetWindowReference(dialog))->cancelled_ = true;
  }

  DialogItemRef item(Item number) const { return {dialog_, number}; }

  // The bounds are changed in the resource before the dialog is made from it. Doing this again for
  // a later dialog is harmless, since placing replaces the position and keeps the size.
  void loadDialog(std::int16_t id) {
    if (DialogResourceStart* resource = loadDialogResource(id))
      resource->bounds = placedWithin(area_, resource->bounds);
    dialog_ = LoadDialogById(id, nullptr, inFront, 0);
  }

  void drawAll() {
    DialogDrawItems(dialog_);
    // A bar control is drawn with the other items; only the plain bar needs a frame and a filling.
    if (hasBarControl_) return;
    Rectangle bar = item(barItem).bounds();
    FrameRectangle(&bar);
    InsetRectangle(&bar, 1, 1);
    paintIn(bar, colors_.toDo);
  }

  void showFraction(FixedPoint fraction) {
    if (hasBarControl_) return item(barItem).setValue(multiplyFixed(fraction, fullBarControl));
    SetCurrentPort(dialog_);
    // Parts that were uncovered are drawn first, since the lines below paint nothing but the
    // finished share of the bar.
    if (!RegionIsEmpty(dialog_->updateRegion)) {
      WindowBeginUpdate(dialog_);
      drawAll();
      WindowEndUpdate(dialog_);
    }
    Rectangle done = item(barItem).bounds();
    // For a bar from 10 to 210, a quarter done reaches to 10 + 50 = 60. The inset that follows
    // spares the frame's top and bottom lines.
    done.right = static_cast<std::int16_t>(done.left + multiplyFixed(fraction, widthOf(done)));
    InsetRectangle(&done, 0, 1);
    paintIn(done, colors_.done);
  }

  /// A click is several messages, and updates are rare: this takes all that wait. The button
  /// tracks by itself, and its hit comes to the filter. A mouse-down elsewhere is thrown away.
  /// Kept: a key cancels this update only, the button all until the dialog opens again.
  bool userStops() {
    // The limit on turns keeps a steady stream of messages from holding up the operation that is
    // being shown.
    constexpr int mostMessages = 100, firstWithCancelKeys = 0x0700;
    for (int turn = 0; turn < mostMessages && dialog_ && !cancelled_; ++turn) {
      if (!messageWaits() && !eventWaits()) break;
      if (GetSystemVersionGlobal() >= firstWithCancelKeys && EventCheckUserCancel(nullptr)) {
        flashStopButton();
        return true;
      }
      ToolboxEvent event;
      if (messageWaits() || EventAvailable(eventMask::mouseDown, &event))
        EventGetNext(eventMask::mouseDown, &event);  // would sleep without any
    }
    // Also true if the filter set it while the loop was taking events.
    return cancelled_;
  }

  /// A click, or a key that cancels.
  static bool eventWaits() {
    ToolboxEvent event;
    return EventAvailable(eventMask::mouseDown, &event) ||
           (EventAvailable(eventMask::keyDown, &event) && EventIsCancel(&event));
  }

  // Shows the button pressed for 5 ticks, a twelfth of a second, as if the key had clicked it. The
  // operation waits meanwhile.
  void flashStopButton() {
    constexpr int ticks = 5;
    ControlSetHilite(item(stopItem).control(), buttonPart);
    DelayTicks(ticks, nullptr);
    ControlSetHilite(item(stopItem).control(), activeHilite);
  }

  InstanceReference self_ = 0;
  std::string title_;
  ToolboxDialog* dialog_ = nullptr;
  Rectangle area_{};  // global
  BarColors colors_ = usualColors;
  // The first is set by the filter and cleared by openDialog. The second starts as what the system
  // offers and turns false when the dialog proves to lack the control.
  bool cancelled_ = false, hasBarControl_ = false;
};

}  // namespace

// Entry point for each request to the component; the table finds the method that answers its
// selector.
extern "C" [[gnu::visibility("default")]] Word StdProgressComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Self = ProgressComponent;
  using Table =
      ComponentSelectorTable<Self, 0x10007, Answers<StdProgressGetProcedure, &Self::getProcedure>,
                             Answers<StdProgressGetIndexedTitleProcedure, &Self::getMovieProcedure>,
                             Answers<StdProgressOpenDialog, &Self::openDialog>,
                             Answers<StdProgressUpdate, &Self::update>,
                             Answers<StdProgressCloseDialog, &Self::closeDialog>,
                             Answers<StdProgressSetTitle, &Self::setTitle>,
                             Answers<StdProgressPlaceNearWindow, &Self::placeNearWindow>,
                             Answers<StdProgressSetScreen, &Self::setScreen>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
