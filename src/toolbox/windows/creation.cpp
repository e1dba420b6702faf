// Making and closing the library's own windows.

#include <lumenfold/resources.h>

#include <algorithm>

#include "drawing/geometry/rectangles.h"
#include "frame/globals.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "toolbox/loaded_reader.h"
#include "toolbox/menus/native_menus.h"
#include "toolbox/windows/application_frame.h"
#include "toolbox/windows/frame_measures.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {
namespace {

using platform::HWND;

// One row of the table that translates a frame code into native window styles.
struct FrameStyle {
  std::int16_t frame;
  std::uint32_t style, extendedStyle;
  bool isDialogClass;
};

const FrameStyle& styleOf(std::int16_t frame) {
  using namespace platform;
  constexpr std::uint32_t titled = WS_POPUP | WS_CAPTION;
  // No row has WS_SYSMENU; createWindow adds it when a close box is wanted.
  static constexpr FrameStyle styles[] = {
      {windowFrame::titled, titled, 0, false},
      {windowFrame::sizable, titled | WS_THICKFRAME, 0, false},
      {windowFrame::dialog, WS_POPUP | WS_DLGFRAME, 0, true},
      {windowFrame::plain, WS_POPUP | WS_BORDER, 0, true},
      {windowFrame::plainToo, WS_POPUP | WS_BORDER, 0, true},
      {windowFrame::movableDialog, titled, 0, true},
      {windowFrame::minimizable, titled | WS_MINIMIZEBOX, 0, false},
      {windowFrame::zoomable, WS_OVERLAPPEDWINDOW & ~WS_SYSMENU, 0, false},
      {windowFrame::tool, titled, WS_EX_TOOLWINDOW | WS_EX_WINDOWEDGE, false},
  };
  const FrameStyle* found = std::ranges::find(styles, frame, &FrameStyle::frame);
  // An unknown code gets the first row, a titled window. The table is static, so the reference
  // outlives the call.
  return found == std::end(styles) ? styles[0] : *found;
}

/// What is added to the bounds. Only for dialog frames is that the frame's true size.
platform::SIZE extraSize(const FrameStyle& style, const FrameMeasures& measures) {
  if (style.frame == windowFrame::dialog)
    return {2 * platform::GetSystemMetrics(platform::SM_CXDLGFRAME),
            2 * platform::GetSystemMetrics(platform::SM_CYDLGFRAME)};
  // WS_CAPTION consists of two bits, one of which is WS_BORDER. A mere test for non-zero would
  // find a caption on the plain frames.
  const bool hasCaption = (style.style & platform::WS_CAPTION) == platform::WS_CAPTION;
  // With a border of 1, a caption of 19 and no menu bar, a titled window of 100 by 80 is created
  // as 101 by 100.
  return {measures.border, measures.border + (hasCaption ? measures.caption : 0) +
                               (style.isDialogClass ? 0 : measures.menuBar)};
}

ToolboxWindow* createWindow(void* storage, const Rectangle* bounds, ConstCountedText title,
                            bool visible, std::int16_t frame, Word behind, bool closeBox,
                            Word reference) {
  const bool isDialog = behind == asOwnedDialog || behind == asOwnerlessDialog;
  for (const char* name : {plainWindowClass, dialogWindowClass})
    registerWindowClass(name, platform::CS_OWNDC, libraryWindowProcedure);
  FrameMeasures measures{platform::GetSystemMetrics(platform::SM_CYCAPTION),
                         platform::GetSystemMetrics(platform::SM_CYBORDER), 0};
  platform::HMENU bar = nullptr;
  if (frame >= windowFrame::withMenuBar) {
    // Codes from withMenuBar upwards are an ordinary code plus that constant. It is taken off even
    // if the window gets no bar, so that styleOf finds the row.
    frame = static_cast<std::int16_t>(frame - windowFrame::withMenuBar);
    if (!isDialog && platformGlue().frameCreated) {
      // A copy, because a window destroys its menu along with itself and the frame still needs its
      // own.
      bar = copyMenuBar(platform::GetMenu(applicationFrame()));
      measures = measureFrame(applicationFrame());
    }
  }
  const FrameStyle& style = styleOf(frame);
  const platform::SIZE extra = extraSize(style, measures);
  // The dialog class goes first, bar or not. The frame's class is registered by createFrame, and a
  // bar exists only after that has succeeded.
  const std::string className = isDialog || style.isDialogClass ? dialogWindowClass
                                : bar                           ? frameClassName()
                                                                : plainWindowClass;
  // An owned dialog belongs to the window at the head of the window list; the others have no
  // owner. The size is that of the bounds plus the extra for the frame.
  const HWND native = platform::CreateWindowExA(
      style.extendedStyle, className.c_str(), std::string(textOfLiteral(title)).c_str(),
      style.style | (closeBox ? platform::WS_SYSMENU : 0), bounds->left, bounds->top,
      widthOf(*bounds) + extra.cx, heightOf(*bounds) + extra.cy,
      behind == asOwnedDialog ? nativeWindowOf(globals().windowList) : nullptr, bar,
      platform::GetModuleHandleA(nullptr), nullptr);

  // Storage from the caller must hold a whole ToolboxWindow. It is cleared before the port is
  // attached, or this would wipe what attaching has written.
  if (native && storage) std::memset(storage, 0, sizeof(ToolboxWindow));
  ToolboxWindow* window = AttachPortToNativeWindow(native, storage, attachWithoutSubclassing);
  if (!window) {
    platform::DestroyWindow(native);
    platform::DestroyMenu(bar);
    return nullptr;
  }
  infoOf(window).isLibraryWindow = true;
  window->reference = reference;
  window->kind = isDialog ? dialogWindowKind : plainWindowKind;
  platform::SetWindowLongA(native, platform::GWL_USERDATA, reference);
  // Shown last, because showing sends messages at once, and the window procedure should then find
  // the kind and the reference filled in.
  if (visible) platform::ShowWindow(native, platform::SW_SHOW);
  return window;
}

#pragma pack(push, 2)
/// A loaded 'WIND' resource; its counted title follows.
struct WindowTemplate {
  // Packing to two bytes lets the 32-bit reference follow the three 16-bit fields without padding,
  // as it does in the resource.
  Rectangle bounds;
  std::int16_t frame, visible, closeBox;
  std::uint32_t reference;
};
#pragma pack(pop)

ToolboxWindow* createFromResource(std::int16_t id, void* storage, Word behind) {
  LoadedReader in(LoadResourceById("WIND"_4cc, id));
  const auto wanted = in.field<WindowTemplate>();
  if (in.failed()) return nullptr;
  // The title is a length byte and then that many characters. The inner read takes the length
  // first, so the order of reads is fixed.
  const CountedString title(charactersOf(in.take(in.field<std::uint8_t>())));
  // A member of a packed struct may not be aligned as a pointer to it requires, so a copy is
  // passed on.
  const Rectangle bounds = wanted.bounds;
  return createWindow(storage, &bounds, title, wanted.visible != 0, wanted.frame, behind,
                      wanted.closeBox != 0, wanted.reference);
}

void closeWindow(ToolboxWindow* window) {
  // Fetched before the port is detached, as it is looked up through the window. A window without a
  // native one is left alone.
  const HWND native = nativeWindowOf(window);
  if (!native) return;
  DetachPortFromNativeWindow(window);
  platform::DestroyWindow(native);
}

// Operations in pairs share one function here, so a change to createWindow, createFromResource or
// closeWindow affects both of its names.
constexpr Implementation operations[] = {
    implements<CreateNativeWindow, createWindow>(),
    implements<CreateNativeWindow2, createWindow>(),
    implements<CreateWindowFromResource, createFromResource>(),
    implements<CreateWindowFromResource21, createFromResource>(),
    implements<DestroyNativeWindow, closeWindow>(),
    implements<DisposeWindowRecord, closeWindow>(),
};
const OperationList creationOperations{operations};

}  // namespace
}  // namespace lumenfold
