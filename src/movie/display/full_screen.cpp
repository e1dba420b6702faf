// Taking the screen over, and giving it back. The desktop's region needs no change for that: it is
// the whole screen at all times.
#include <lumenfold/cursors.h>
#include <lumenfold/devices.h>
#include <lumenfold/errors.h>
#include <lumenfold/globals.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_presentation.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/shapes.h>
#include <lumenfold/system_services.h>

#include <memory>
#include <optional>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "drawing/screen/display.h"
#include "drawing/screen/screen_access.h"
#include "drawing/screen/screen_surfaces.h"
#include "frame/operations.h"

namespace lumenfold {

/// What has been changed; its end changes it back.
struct FullScreenState {
  // The three values as setFullScreenMode takes them, so that the old mode can be handed back
  // unaltered.
  struct Mode {
    std::int32_t width, height;
    FourCharacterCode format;
  };
  // Set only if begin was asked for a size on the main screen. Without it the end leaves the mode
  // alone.
  std::optional<Mode> mode;
  std::optional<std::int16_t> menuBarHeight;
  bool cursorHidden = false, taskBarHidden = false;
  ToolboxWindow* window = nullptr;
  // Owned here and not by the window, whose port goes on using it, so it has to outlive the
  // window.
  PixelPattern** ground = nullptr;  // the window's

  // Runs for end and also for each early return of begin, so every step but the menu bar's
  // redrawing asks whether its change was made. The bar's height has to be back before
  // RedrawMenuBar, and the window has to be gone before the pattern that its port uses is disposed
  // of.
  ~FullScreenState() {
    if (mode) setFullScreenMode(&mode->width, &mode->height, &mode->format);
    if (menuBarHeight) SetMenuBarHeightGlobal(*menuBarHeight);
    if (cursorHidden) ShowMouseCursor();
    if (window) DestroyNativeWindow(window);
    if (ground) DisposePixelPattern(ground);
    RedrawMenuBar();
    if (taskBarHidden) ShowTaskBar(true);
  }
};

namespace {

/// Answers the mode that the screen had. The end goes back to it also when the new one is too large
/// for direct access.
FullScreenState::Mode changeSize(std::int32_t width, std::int32_t height) {
  const PixelMap& screen = mapOf(GetMainScreenDevice());
  const FullScreenState::Mode before{widthOf(screen.bounds), heightOf(screen.bounds),
                                     screen.format};
  // The format asked for is the present one: only the size is to change. The call gets pointers to
  // local copies, so begin reads from the device what size came of it.
  FourCharacterCode format = before.format;
  if ((*(*GetMainScreenDevice())->access)->flags & accessFlag::directDraw)
    setFullScreenMode(&width, &height, &format);
  return before;
}

/// Its ground is a pattern, for copies take the port's plain colours on.
ToolboxWindow* coverWithWindow(const Rectangle bounds, PixelPattern** ground) {
  const CurrentPortScope scope;
  // The word is zero only while the window is made. It is put back before the test for null, so
  // that a failure doesn't leave it at zero.
  const std::int16_t savedWord = GetFullScreenSavedWordGlobal();
  SetFullScreenSavedWordGlobal(0);
  ToolboxWindow* const window = CreateNativeWindow(nullptr, &bounds, CountedString(), true,
                                                   windowFrame::plain, inFront, false, 0);
  SetFullScreenSavedWordGlobal(savedWord);
  if (!window) return nullptr;
  MoveWindowTo(window, bounds.left, bounds.top, false);
  SizeWindowRecord(window, static_cast<std::int16_t>(widthOf(bounds)),
                   static_cast<std::int16_t>(heightOf(bounds)), false);
  SetCurrentPort(window);
  constexpr RGBTriple white{0xFFFF, 0xFFFF, 0xFFFF};
  SetBackgroundRGB(&white);
  // From here on each erasing in this port paints the pattern. The first one follows at once and
  // covers the whole window.
  SetBackPixelPattern(ground);
  EraseRectangle(&window->portRect);
  return window;
}

ErrorCode begin(FullScreenState** out, GraphicsDevice** device, std::int16_t* width,
                std::int16_t* height, ToolboxWindow** window, const RGBTriple* color,
                std::uint32_t flags) {
  if (!out) return parameterError;
  *out = nullptr;
  if (window) *window = nullptr;
  // Held by a unique_ptr until all has succeeded: any return before the release undoes what was
  // done so far.
  auto state = std::make_unique<FullScreenState>();
  const bool isMain = !device || device == GetMainScreenDevice();
  // A zero in either place means that no size is asked for. The mode then stays, and the client
  // only learns the size.
  if (isMain && width && height && *width && *height) state->mode = changeSize(*width, *height);
  // Read after the change of mode, so the client gets the size that the screen really has. If it
  // asks for 800 by 600 and the screen stays at 1024 by 768, it gets 1024 and 768.
  const Rectangle screen = (*(isMain ? GetMainScreenDevice() : device))->rect;
  if (width) *width = static_cast<std::int16_t>(widthOf(screen));
  if (height) *height = static_cast<std::int16_t>(heightOf(screen));
  // The state ends here, which brings the old mode back. The client keeps the size that was
  // reached, and its state pointer stays null.
  if (flags & fullScreenFlag::onlyTrySize) return noError;

  if (isMain && !(flags & fullScreenFlag::keepMenuBar)) {
    state->menuBarHeight = GetMenuBarHeightGlobal();
    SetMenuBarHeightGlobal(0);
  }
  state->cursorHidden = flags & fullScreenFlag::hideCursor;
  if (state->cursorHidden) HideMouseCursor();
  // Noted only if there is a task bar now, so that the end doesn't show one that wasn't there.
  state->taskBarHidden = TaskBarPresent();
  if (state->taskBarHidden) ShowTaskBar(false);
  if (window) {
    constexpr RGBTriple black{};
    state->ground = NewPixelPattern();
    if (!state->ground) return memoryFullError;
    MakeRGBPattern(state->ground, color ? color : &black);
    *window = state->window = coverWithWindow(screen, state->ground);
    if (!*window) return memoryFullError;
  }
  *out = state.release();
  return noError;
}

// The state must come from begin and can be ended only once, for it is deleted here. The flags
// have no effect.
ErrorCode end(FullScreenState* state, std::uint32_t) {
  if (!state) return parameterError;
  delete state;
  return noError;
}

constexpr Implementation operations[] = {
    implements<FullScreenBegin, begin>(),
    implements<FullScreenEnd, end>(),
};
const OperationList fullScreenOperations{operations};

}  // namespace
}  // namespace lumenfold
