// Keeps the records, and tells their components of every change.

#include "toolbox/controls/control_manager.h"

#include <lumenfold/control_components.h>

#include <map>
#include <optional>

#include "drawing/geometry/rectangles.h"
#include "drawing/geometry/work_region.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "toolbox/controls/child_windows.h"
#include "toolbox/controls/sliders/sliders.h"
#include "toolbox/windows/window_list.h"
#include "toolbox/windows/window_regions.h"

namespace lumenfold {
namespace {

// Keys are definition ids without their low four bits, so the sixteen variations of a definition
// share one entry. startControlManager puts the two sliders in, and stopControlManager empties the
// map.
std::map<std::int16_t, ControlDefinitionProc> customDefinitions;  // by family

// The four bits dropped here are the variation that CustomControl reads for itself: id 35 is
// family 2, variation 3.
constexpr std::int16_t familyOf(std::int16_t definitionId) {
  return static_cast<std::int16_t>(definitionId >> 4);
}

struct Definition {
  FourCharacterCode kind = 0;  // 0: there is none
  ControlDefinitionProc procedure = nullptr;
};

// Built-in families are looked up before the registered ones, so a procedure registered for a
// built-in family is not reached. An unknown id gives kind 0, on which controlCreate gives up.
Definition findDefinition(std::int16_t id) {
  namespace ids = controlDefinition;
  // The entries that are not named are zero, so remainders 3 to 7 stand for no kind. The remainder
  // is taken by eight, not sixteen: low bits of 9 give a check box, just as 1 does.
  constexpr FourCharacterCode buttons[8] = {controlKind::pushButton, controlKind::checkBox,
                                            controlKind::radioButton};
  // Its family is 101, so the ids 1616 to 1631 make pop-up menus too.
  constexpr std::int16_t otherPopUpMenu = 1616;
  constexpr std::pair<std::int16_t, FourCharacterCode> families[] = {
      {ids::scrollBar, controlKind::scrollBar}, {ids::littleArrows, controlKind::littleArrows},
      {ids::groupBox, controlKind::groupBox},   {ids::staticText, controlKind::staticText},
      {ids::editText, controlKind::editText},   {ids::icon, controlKind::icon},
      {ids::userItem, controlKind::userItem},   {ids::picture, controlKind::picture},
      {ids::popUpMenu, controlKind::popUpMenu}, {otherPopUpMenu, controlKind::popUpMenu}};
  const std::int16_t family = familyOf(id);
  if (family == familyOf(ids::pushButton)) return {buttons[id % std::size(buttons)]};
  for (const auto& [first, kind] : families)
    if (family == familyOf(first)) return {kind};
  const auto custom = customDefinitions.find(family);
  return custom == customDefinitions.end() ? Definition{}
                                           : Definition{controlKind::custom, custom->second};
}

// Takes the family itself, already shifted, and not a definition id. A null procedure removes the
// entry, and a second one replaces the first. Controls already made keep the procedure that was
// copied into their record.
void controlRegisterDefinition(std::int16_t family, ControlDefinitionProc procedure) {
  if (procedure)
    customDefinitions[family] = procedure;
  else
    customDefinitions.erase(family);
}

// A null control, or one whose component is not yet entered in its record, is passed over, so
// callers need not test for either. The request's result is dropped.
template <typename Request, typename... More>
void tell(ControlHandle control, const Request& request, More... more) {
  if (control && (*control)->component != 0) request((*control)->component, control, more...);
}

/// Where the window's list points to the control; with null, its end. Until memory moves.
ControlHandle* linkTo(ControlHandle control, ToolboxWindow* window) {
  // The window's first-control field is treated as if it were one more `next` field, so adding to
  // an empty list or taking out the first control needs no case of its own. The window must be a
  // listed one, as it is read without a test.
  auto* link = reinterpret_cast<ControlHandle*>(&window->firstControl);
  while (*link && *link != control) link = &(**link)->next;
  return link;
}

/// The work may dispose of any of them.
template <typename Work>
void forEachControl(ToolboxWindow* window, Work work) {
  // Goes through a copy of the list, and before each step makes sure that the window is still
  // listed and the control still linked. The handle is only compared for that, not followed, so
  // one that was disposed of meanwhile does no harm here.
  for (const ControlHandle each : controlsOf(window))
    if (listedWindow(window) && *linkTo(each, window)) work(each);
}

// Gives the control's place back to the client to draw, which is needed only where no native
// window draws itself. It depends on the record's visible field and rectangle, so it has to run
// before either is changed.
void invalidateUnlessNative(ControlHandle control) {
  const ToolboxControl record = **control;
  ToolboxWindow* const owner = listedWindow(record.owner);
  if (!record.visible || (record.kindFlags & kCtrlFlagNativeDraw) || !owner || !owner->visible)
    return;
  // Control rectangles count from the port's top left corner, so the corner is added: left 10 in a
  // port that begins at -20 becomes -10.
  invalidateInWindow(owner, offset(record.rectangle, owner->portRect.left, owner->portRect.top));
}

// ---- Making and ending

ControlHandle controlCreate(ToolboxWindow* window, const Rectangle* rectangle,
                            ConstCountedText title, std::uint8_t visible, std::int16_t value,
                            std::int16_t minimum, std::int16_t maximum, std::int16_t definitionId,
                            Word reference) {
  // A rectangle of no width or height is accepted; only one turned inside out is refused.
  if (!listedWindow(window) || !rectangle || widthOf(*rectangle) < 0 || heightOf(*rectangle) < 0)
    return nullptr;
  const Definition definition = findDefinition(definitionId);
  if (definition.kind == 0) return nullptr;
  // The starting value is stored as given, without being fitted between the limits as
  // controlSetValue does.
  ToolboxControl record{nullptr, window,         *rectangle,
                        visible, activeHilite,   value,
                        minimum, maximum,        definition.procedure,
                        nullptr, nullptr,        reference,
                        {},      definitionId,   0,
                        0,       definition.kind};
  storeCounted(record.title, textOfLiteral(title));

  // From here on the component is open, and every way out that makes no control has to close it.
  const InstanceReference component =
      OpenFirstMatchingInstance(controlComponentType, definition.kind);
  if (component == 0) return nullptr;
  // The flags go into the local record before that is copied behind the handle, so they are
  // already there while the component makes its window.
  kCtrlGetFlags(component, &record.kindFlags);
  const ControlHandle control = newClearedRecord<ToolboxControl>();
  if (control) **control = record;
  // While the window is being made, the record names no component and is not in the window's list.
  // A definition procedure that is called meanwhile can change the record, but tell sends nothing
  // on and no search finds the control.
  if (!control || kCtrlCreateWindow(component, control) != 0) {
    CloseComponentInstance(component);
    destroyRecord(control);
    return nullptr;
  }
  (*control)->component = component;
  *linkTo(nullptr, window) = control;
  return control;
}

// The order matters: the component hears of the end while the record is still whole and linked,
// the place is invalidated while the rectangle can be read, and the record goes last because the
// component holds on to its handle.
void controlDispose(ControlHandle control) {
  if (!control) return;
  tell(control, kCtrlDisposeWindow);
  invalidateUnlessNative(control);
  // The owner is looked up only now, as the component's farewell may have run the client's code. A
  // window that is no longer listed has no list to mend.
  if (ToolboxWindow* owner = listedWindow((*control)->owner))
    if (ControlHandle* link = linkTo(control, owner); *link) *link = (*control)->next;
  if ((*control)->component != 0) CloseComponentInstance((*control)->component);
  destroyRecord(control);
}

void controlDisposeAll(ToolboxWindow* window) { forEachControl(window, controlDispose); }

// ---- Showing

void controlShow(ControlHandle control) {
  // Any value but zero counts as visible, and showing what is visible already sends nothing.
  if (!control || (*control)->visible) return;
  (*control)->visible = 255;
  tell(control, kCtrlShow);
}

void controlHide(ControlHandle control) {
  if (!control || !(*control)->visible) return;
  // Has to come before the field is cleared, since a control that is not visible is skipped there.
  invalidateUnlessNative(control);
  (*control)->visible = 0;
  tell(control, kCtrlHide);
}

void controlDraw(ControlHandle control) { tell(control, kCtrlDraw); }
void controlDrawAll(ToolboxWindow* window) { forEachControl(window, controlDraw); }

/// Where a control lies on what the client draws: user items do, and texts that stick out above
/// their place.
std::optional<Rectangle> placeOnClientsDrawing(ControlHandle control) {
  // The flags are asked of the component, so the control must have one. A user item answers
  // without the native flag and gets its record's rectangle, though its window is transparent as
  // well.
  std::uint32_t flags = 0;
  kCtrlGetFlags((*control)->component, &flags);
  if (!(flags & kCtrlFlagNativeDraw)) return (*control)->rectangle;
  const platform::HWND window = windowOfControl(control);
  // The transparent style is what marks a text that sticks out. Other native windows give no
  // place, as they are not drawn along with the client.
  if (!(platform::GetWindowLongA(window, platform::GWL_EXSTYLE) & platform::WS_EX_TRANSPARENT))
    return {};
  return nativeChildBounds(window);
}

void controlUpdateInRegion(ToolboxWindow* window, ScanRegion** region) {
  if (!region || !listedWindow(window)) return;
  const Rectangle& port = window->portRect;
  // The region's box is moved into the controls' coordinates once, before any drawing: with a port
  // that begins at -20, a box from 0 begins at 20. Drawing may run the client's code, and the copy
  // stays as it was.
  forEachControl(
      window, [box = offset((*region)->box, -port.left, -port.top)](ControlHandle control) {
        // Only the box around the region counts, so a control that lies in a gap of the region is
        // drawn too.
        if (const auto place = placeOnClientsDrawing(control); place && meet(*place, box))
          controlDraw(control);
      });
}

// Stores and compares in one step, so the component hears only of a value that differs.
void controlSetHilite(ControlHandle control, std::uint8_t hilite) {
  if (control && std::exchange((*control)->hilite, hilite) != hilite)
    tell(control, kCtrlHiliteChanged);
}

// The control must not be null. Hiding comes first so that the old place is invalidated with the
// old rectangle, and the new one is stored before the request because the component reads it from
// the record.
template <typename Request>
void changeRectangle(ControlHandle control, Rectangle rectangle, const Request& request) {
  // Kept because controlHide clears the field; a hidden control is moved or sized without being
  // shown.
  const bool wasVisible = (*control)->visible;
  controlHide(control);
  (*control)->rectangle = rectangle;
  tell(control, request);
  if (wasVisible) controlShow(control);
}

void controlMoveTo(ControlHandle control, std::int16_t h, std::int16_t v) {
  if (!control || (h == 0 && v == 0)) return;
  changeRectangle(control, movedTo((*control)->rectangle, h, v), kCtrlMoved);
}

void controlResize(ControlHandle control, std::int16_t width, std::int16_t height) {
  if (!control) return;
  const Rectangle old = (*control)->rectangle;
  // The top left corner stays: top 10 and height 20 give bottom 30. The same size again causes no
  // hiding and showing.
  const Rectangle sized = rectangleOf(old.top, old.left, old.top + height, old.left + width);
  if (sized != old) changeRectangle(control, sized, kCtrlResized);
}

// ---- Finding and tracking

std::int16_t controlFindAtPoint(PointVH point, ToolboxWindow* window, ControlHandle* out) {
  // Cleared first, so that the caller finds null there when nothing is hit.
  if (out) *out = nullptr;
  // Goes in the order of making, so where two overlap, the one made first is found.
  for (const ControlHandle each : controlsOf(window)) {
    if (!isInside(point, (*each)->rectangle)) continue;
    if (out) *out = each;
    return buttonPart;
  }
  return 0;
}

// Records hold no native window, so each component is asked for its own. The test for null keeps a
// control without a window from matching a null handle.
ControlHandle controlFindByNativeWindow(platform::HWND native) {
  for (const ToolboxWindow* window : allWindows())
    for (const ControlHandle each : controlsOf(window))
      if (native && windowOfControl(each) == native) return each;
  return nullptr;
}

// Gives 0 whatever the component did; what the tracking brings about shows only through the
// component and the client's procedures.
std::int16_t controlTrack(ControlHandle control, PointVH point, ControlActionProc action) {
  if (control && (*control)->visible && (*control)->component != 0)
    callInWaitScope(kCtrlTrack, (*control)->component, control, point, action);
  return 0;
}

// ---- Fields

template <typename Value, Value ToolboxControl::*Field>
Value getField(ControlHandle control) {
  // A null control reads as zero or null.
  return control ? (*control)->*Field : Value{};
}

// The number is stored before the request, since components such as the check box read it from the
// record. Setting a limit leaves the value as it is.
template <std::int16_t ToolboxControl::*Field, const auto& Request>
void setNumber(ControlHandle control, std::int16_t number) {
  if (control) (*control)->*Field = number;
  tell(control, Request);
}

void controlSetValue(ControlHandle control, std::int16_t value) {
  if (!control) return;
  const ToolboxControl& record = **control;
  // With limits 0 and 10, 15 becomes 10 and -3 becomes 0. Limits the wrong way round are still
  // defined here, unlike in std::clamp: minimum 10 and maximum 5 turn 7 into 5 and 3 into 10.
  value = value > record.maximum ? record.maximum : std::max(value, record.minimum);
  setNumber<&ToolboxControl::value, kCtrlValueChanged>(control, value);
}

void controlSetTitle(ControlHandle control, ConstCountedText title) {
  if (!control || !title) return;
  // The first byte is the length, so a title of five letters takes six bytes. Moving instead of
  // copying allows the text to be the control's own title.
  std::memmove((*control)->title, title, title[0] + 1);
  tell(control, kCtrlTitleChanged);
}

void controlGetTitle(ControlHandle control, CountedText out) {
  // A null control gives an empty title.
  if (out) storeCounted(out, control ? titleOf(control) : "");
}

ControlActionProc controlSetAction(ControlHandle control, ControlActionProc action) {
  // Returns the action just stored. The component is not told of it.
  return control ? (*control)->action = action : nullptr;
}

void controlSetReference(ControlHandle control, Word reference) {
  if (control) (*control)->reference = reference;
}

// Plain getters and the setters of the limits are instances of getField and setNumber, so they
// need an entry here but no function of their own.
constexpr Implementation operations[] = {
    implements<ControlCreate, controlCreate>(),
    implements<ControlDispose, controlDispose>(),
    implements<ControlDisposeAll, controlDisposeAll>(),
    implements<ControlRegisterDefinition, controlRegisterDefinition>(),
    implements<ControlShow, controlShow>(),
    implements<ControlHide, controlHide>(),
    implements<ControlDrawAll, controlDrawAll>(),
    implements<ControlDraw, controlDraw>(),
    implements<ControlUpdateInRegion, controlUpdateInRegion>(),
    implements<ControlSetHilite, controlSetHilite>(),
    implements<ControlMoveTo, controlMoveTo>(),
    implements<ControlResize, controlResize>(),
    implements<ControlFindAtPoint, controlFindAtPoint>(),
    implements<ControlFindByNativeWindow, controlFindByNativeWindow>(),
    implements<ControlTrack, controlTrack>(),
    implements<ControlSetTitle, controlSetTitle>(),
    implements<ControlGetTitle, controlGetTitle>(),
    implements<ControlGetValue, getField<std::int16_t, &ToolboxControl::value>>(),
    implements<ControlSetValue, controlSetValue>(),
    implements<ControlGetMinimum, getField<std::int16_t, &ToolboxControl::minimum>>(),
    implements<ControlSetMinimum, setNumber<&ToolboxControl::minimum, kCtrlMinimumChanged>>(),
    implements<ControlGetMaximum, getField<std::int16_t, &ToolboxControl::maximum>>(),
    implements<ControlSetMaximum, setNumber<&ToolboxControl::maximum, kCtrlMaximumChanged>>(),
    implements<ControlSetAction, controlSetAction>(),
    implements<ControlGetAction, getField<ControlActionProc, &ToolboxControl::action>>(),
    implements<ControlSetReference, controlSetReference>(),
    implements<ControlGetReference, getField<Word, &ToolboxControl::reference>>(),
    implements<ControlGetComponent, getField<InstanceReference, &ToolboxControl::component>>(),
};
const OperationList controlOperations{operations};

}  // namespace

// The handles are copied out, so the list may change while a caller goes through them. A caller
// that runs the client's code in between must check each one again, as forEachControl does.
std::vector<ControlHandle> controlsOf(const ToolboxWindow* window) {
  std::vector<ControlHandle> controls;
  if (!listedWindow(window)) return controls;
  for (auto each = reinterpret_cast<ControlHandle>(window->firstControl); each;
       each = (*each)->next)
    controls.push_back(each);
  return controls;
}

platform::HWND windowOfControl(ControlHandle control) {
  platform::HWND window = nullptr;
  // The control must not be null. The variable starts as null in case the component stores
  // nothing.
  kCtrlGetWindow((*control)->component, &window);
  return window;
}

// The region is both source and target of the union. When no work region can be had, it stays as
// it was.
static void addRectangle(const Rectangle& area, ScanRegion** region) {
  const WorkRegion added;
  if (!added) return;
  SetRegionToRect(added, &area);
  UnionRegions(region, added, region);
}

// The work gets the text's window and its frame in screen coordinates.
template <typename Work>
static void forEachTextThatSticksOut(const ToolboxWindow* window, Work work) {
  for (const ControlHandle each : controlsOf(window)) {
    // Leaves out user items, whose windows are transparent too but which do not draw natively.
    if (!((*each)->kindFlags & kCtrlFlagNativeDraw)) continue;
    const platform::HWND text = windowOfControl(each);
    const bool sticksOut =
        platform::GetWindowLongA(text, platform::GWL_EXSTYLE) & platform::WS_EX_TRANSPARENT;
    if (sticksOut && platform::IsWindowVisible(text)) work(text, frameOnScreen(text));
  }
}

void clearTextsThatStickOut(ToolboxWindow* window) {
  using namespace platform;
  forEachTextThatSticksOut(window, [window](HWND text, const Rectangle& covered) {
    const HWND parent = GetParent(text);
    // The update region grows as texts are added, so a later text that touches only an earlier one
    // is taken in as well.
    if (!RectIntersectsRegion(&covered, window->updateRegion)) return;
    addRectangle(covered, window->updateRegion);
    const RECT onParent = toNative(nativeChildBounds(text));
    InvalidateRect(parent, &onParent, true);
    InvalidateRect(text, nullptr, true);
    // With true as its last argument, GetUpdateRect has the background erased at once if anything
    // is due. The parent comes first, so that the letters are gone before the text's own
    // background is handled.
    for (const HWND erased : {parent, text}) GetUpdateRect(erased, nullptr, true);
    // Takes the area off the parent's list again, as the client's update will draw it. The text
    // itself stays invalid and so paints later.
    ValidateRect(parent, &onParent);
  });
}

void addTextsThatStickOut(const ToolboxWindow* window, ScanRegion** region) {
  constexpr int endsOfLetters = 2;  // some begin before their line, or end behind it
  // Widened at both sides only: a text from 100 to 150 adds 98 to 152, at the same height.
  forEachTextThatSticksOut(window, [region](platform::HWND, const Rectangle& covered) {
    addRectangle(inset(covered, -endsOfLetters, 0), region);
  });
}

void drawTextsThatStickOutSoon(const ToolboxWindow* window) {
  forEachTextThatSticksOut(window, [](platform::HWND text, const Rectangle&) {
    // Nothing is erased, so what the client painted stays beneath the letters.
    platform::InvalidateRect(text, nullptr, false);
  });
}

// The area is in the controls' coordinates, not the screen's. Texts that stick out are redrawn
// along with the user items, as placeOnClientsDrawing gives a place for both.
void drawUserItemsSoon(const ToolboxWindow* window, const Rectangle& area) {
  for (const ControlHandle each : controlsOf(window))
    if (const auto place = placeOnClientsDrawing(each); place && meet(*place, area))
      platform::InvalidateRect(windowOfControl(each), nullptr, false);
}

void startControlManager() {
  // Replaces the whole map, so whatever was registered before this call is lost. The sliders go
  // the same way as the client's own definitions and become custom controls.
  customDefinitions = {{familyOf(controlDefinition::slider), pictureSliderDefinition},
                       {familyOf(controlDefinition::levelSlider), levelSliderDefinition}};
}

void stopControlManager() { customDefinitions.clear(); }

}  // namespace lumenfold
