// Windows: ports with a native window behind them. The system drags, sizes and orders them; what it
// uncovers comes as an update event. An operation on a record that is no window does nothing.
#pragma once

#include <lumenfold/platform/messages.h>
#include <lumenfold/ports.h>

namespace lumenfold {

inline constexpr std::int16_t dialogWindowKind = 2, plainWindowKind = 8;

/// A window is the port of its contents and what the toolbox knows of it.
struct ToolboxWindow : DrawingPort {
  std::int16_t kind;  // one of the two above; attaching leaves what the storage held
  std::uint8_t visible, highlighted;
  ScanRegion** structureRegion;  // these three are global
  ScanRegion** contentRegion;
  ScanRegion** updateRegion;
  Handle info, title, firstControl;
  ToolboxWindow* next;  // behind this one, but for one that it owns: that shows above it
  Word reference;       // the client's
};

// ---- Making and ending

/// The frames that a window can be made with; any other number gives `titled`.
namespace windowFrame {
inline constexpr std::int16_t sizable = 0, dialog = 1, plain = 2, plainToo = 3, titled = 4,
                              movableDialog = 5, minimizable = 8, zoomable = 12,
                              tool = 1985;  // only with the next
/// Added to one of them: the window gets the menu bar, when there is an application frame,
/// unless `behind` makes it a dialog's.
inline constexpr std::int16_t withMenuBar = 666;
}  // namespace windowFrame

/// Values of `behind`. Every window opens in front; these two make it a dialog's, owned by the
/// front window or by none. Such a window, and one with the frame `dialog`, `plain` or
/// `movableDialog`, turns grey each time it shows: set its background after that. What is drawn in
/// it covers its controls: call ControlDrawAll afterwards. The outline of a field comes back only
/// with ControlHide and ControlShow.
inline constexpr Word inFront = -1, asOwnedDialog = -2, asOwnerlessDialog = -3;

/// The storage stays the caller's; null: the library finds some. The bounds give the frame's top
/// left corner and roughly the client area's size: SizeWindowRecord makes it exact. A window that
/// is made visible has an empty menu bar until RedrawMenuBar. The first one that shows goes to the
/// place of the application frame.
using CreateWindowSignature = ToolboxWindow*(void* storage, const Rectangle* bounds,
                                             ConstCountedText title, bool visible,
                                             std::int16_t frame, Word behind, bool closeBox,
                                             Word reference);
inline constexpr Operation<0x2a, 4, CreateWindowSignature> CreateNativeWindow;
inline constexpr Operation<0x2a, 2, CreateWindowSignature> CreateNativeWindow2;
/// From a 'WIND' resource; null when there is none.
inline constexpr Operation<0x2a, 3, ToolboxWindow*(std::int16_t id, void* storage, Word behind)>
    CreateWindowFromResource;
inline constexpr Operation<0x2a, 21, ToolboxWindow*(std::int16_t id, void* storage, Word behind)>
    CreateWindowFromResource21;
/// Both end the record and its native window.
inline constexpr Operation<0x2a, 5, void(ToolboxWindow*)> DestroyNativeWindow;
inline constexpr Operation<0x2a, 6, void(ToolboxWindow*)> DisposeWindowRecord;

// ---- Native windows

/// Without a flag the library's procedure comes before the window's own. With the first one it only
/// makes the port current and keeps close commands back. With either, portRect follows the window's
/// size when something is drawn: until then, ask GetClientRect.
inline constexpr std::uint32_t attachAsClientWindow = 1, attachWithoutSubclassing = 0x100;

/// Gives a window a record, or counts one more use of the one that it has. Each wants a detach.
/// The port's background is the brush of the window's class. Without a brush it is grey, and what
/// TransferBits copies is tinted with it: give the port a white one (SetBackgroundRGB).
inline constexpr Operation<0x1d, 1,
                           ToolboxWindow*(platform::HWND, void* storage, std::uint32_t flags)>
    AttachPortToNativeWindow;
inline constexpr Operation<0x1d, 2, void(ToolboxWindow*)> DetachPortFromNativeWindow;
inline constexpr Operation<0x1d, 3, ToolboxWindow*(platform::HWND)> WindowFromNativeWindow;
/// Null for a port that is no window.
inline constexpr Operation<0x1d, 4, platform::HWND(const DrawingPort*)> GetNativeWindowHandle;

/// The procedure gets what the library passes on, in the place of DefWindowProcA. Answers the one
/// given.
inline constexpr Operation<0x17, 5, platform::WNDPROC(ToolboxWindow*, platform::WNDPROC)>
    SetClientWindowProcedure;
inline constexpr Operation<0x17, 6, platform::WNDPROC(ToolboxWindow*)> GetClientWindowProcedure;

// ---- Updates: the event comes until the window is drawn between WindowBeginUpdate and
// WindowEndUpdate. What the system uncovers comes as WM_PAINT first, and as no event if it is drawn
// then; what the program itself invalidates comes as an event only.

/// These three work on the current port's window, in local coordinates.
inline constexpr Operation<0x2a, 7, void(const Rectangle*)> WindowInvalidateRect;
inline constexpr Operation<0x2a, 8, void(ScanRegion**)> WindowInvalidateRegion;
inline constexpr Operation<0x2a, 9, void(const Rectangle*)> WindowValidateRect;
/// In between, only what was to be drawn again is visible. They don't nest, and leave the current
/// port alone: make the window that first. A film that was to show its next picture would get it
/// only there: call MovieUpdateDisplay alone in between, and let TaskMovies draw the film after
/// WindowEndUpdate.
inline constexpr Operation<0x2a, 40, void(ToolboxWindow*)> WindowBeginUpdate;
inline constexpr Operation<0x2a, 41, void(ToolboxWindow*)> WindowEndUpdate;

// ---- Fields

/// An empty title changes nothing.
inline constexpr Operation<0x2a, 22, void(ToolboxWindow*, ConstCountedText)> SetWindowTitle;
inline constexpr Operation<0x2a, 23, void(ToolboxWindow*, CountedText out)> GetWindowTitle;
inline constexpr Operation<0x2a, 26, void(ToolboxWindow*, Word)> SetWindowReference;
inline constexpr Operation<0x2a, 27, Word(ToolboxWindow*)> GetWindowReference;
inline constexpr Operation<0x2a, 52, std::int16_t(ToolboxWindow*)> GetWindowKind;

// ---- Order, visibility and place

/// The first visible one, or null; never the desktop or the application frame.
inline constexpr Operation<0x2a, 35, ToolboxWindow*()> GetFrontWindow;
inline constexpr Operation<0x2a, 28, void(ToolboxWindow*)> BringWindowToFront;
/// Null: behind all. If it was active, the window that is in front now becomes so.
inline constexpr Operation<0x2a, 34, void(ToolboxWindow*, ToolboxWindow* behind)> SendWindowBehind;

inline constexpr Operation<0x2a, 29, void(ToolboxWindow*)> HideWindowRecord;
/// Draws the menu bar too.
inline constexpr Operation<0x2a, 30, void(ToolboxWindow*)> ShowWindowRecord;
/// 0 hides, others show.
inline constexpr Operation<0x2a, 31, void(ToolboxWindow*, std::uint8_t show)> ShowHideWindow;
inline constexpr std::uint8_t showAsToolWindow = 6;  // without activating it

/// Puts the client area's top left there. Windows that are no dialogs move sideways in steps of 4.
inline constexpr Operation<0x2a, 37,
                           void(ToolboxWindow*, std::int16_t h, std::int16_t v, bool unused)>
    MoveWindowTo;
/// Of the client area. With `update`, a window that grows is drawn again.
inline constexpr Operation<
    0x2a, 38, void(ToolboxWindow*, std::int16_t width, std::int16_t height, bool update)>
    SizeWindowRecord;

enum WindowPart : std::int16_t {
  inNoWindow = 0,
  inMenuBar = 1,
  inContent = 3,  // caption and frame too
  inSizeBox = 5,
  inCloseBox = 6,
  inZoomInBox = 7,
  inZoomOutBox = 8,
};
/// Of a global point: no window, menu bar, content or close box. Where an owned window that clicks
/// don't make active (MA_NOACTIVATE) lies over its owner, the owner is found: ask
/// platform::WindowFromPoint there.
inline constexpr Operation<0x2a, 45, std::int16_t(PointVH, ToolboxWindow** out)> FindWindowAtPoint;
/// For the size and zoom boxes: sizes the window to the client area that was last seen.
inline constexpr Operation<0x2a, 39, void(ToolboxWindow*, std::int16_t part, bool update)>
    ZoomWindowToStoredSize;
/// The nearest point inside, with v in the high half.
inline constexpr Operation<0x2a, 46, std::uint32_t(const Rectangle*, PointVH)> PinPointToRect;

// ---- The desktop

/// Stored too, unless `out` is null.
inline constexpr Operation<0x2a, 24, DrawingPort*(DrawingPort** out)> GetDesktopPort;
inline constexpr Operation<0x2a, 25, DrawingPort*(DrawingPort** out)> GetDesktopPort25;
/// The whole screen. The region stays the library's.
inline constexpr Operation<0x2a, 54, ScanRegion**()> GetGrayRegion;

/// The system does these itself: they only answer.
inline constexpr Operation<0x2a, 50, bool(ToolboxWindow*, PointVH)> TrackWindowCloseBox;  // true
inline constexpr Operation<0x2a, 51, void(ToolboxWindow*, PointVH, const Rectangle*)>
    DragWindowNoOp;

}  // namespace lumenfold
