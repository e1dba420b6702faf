// The dialog with the list of effects. The chosen effect puts items of its own into it. Controls
// report their hits while the client pumps messages; the next event that is handed in takes them.
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/image_codecs.h>
#include <lumenfold/lists.h>
#include <lumenfold/menus.h>
#include <lumenfold/movie_controller.h>
#include <lumenfold/shapes.h>
#include <lumenfold/system_services.h>
#include <lumenfold/text_drawing.h>

#include <array>

#include "components/answers.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "movie/containers/atom_tree.h"
#include "movie/dialogs/effects.h"
#include "movie/display/regions.h"
#include "storage/contained_atoms.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/dialogs/modal_states.h"
#include "toolbox/windows/window_port_scope.h"
#include "toolbox/windows/window_procedure.h"

namespace lumenfold {
namespace {

constexpr std::int16_t dialogId = -19097;
enum Item : std::int16_t {
  okItem = 1,
  cancelItem,
  parametersItem,
  pictureItem,
  listItem,
  listFocusItem,  // out of sight
  pagesItem,      // too, until an effect has pages
};
constexpr ErrorCode notHandled = unsupportedFeatureError;

}  // namespace

struct EffectDialog {
 public:
  EffectDialog(std::vector<ListedEffect> effects, AtomContainer description, Word options)
      : effects_(std::move(effects)), clientsDescription_(description), options_(options) {}

  ~EffectDialog() {
    const CurrentPortScope port;
    if (keyboardHook_) platform::UnhookWindowsHookEx(keyboardHook_);
    closeEffect();
    ListDispose(list_);
    DialogDisposeWithItems(dialog_);
  }

  ErrorCode open() {
    using namespace loadDialogFlag;
    const CurrentPortScope port;
    const ErrorCode error =
        clientsDescription_
            ? AtomContainerCopySubtree(clientsDescription_, rootAtom, description_.place())
            : AtomContainerNew(description_.place());
    if (error) return error;
    {
      const LibraryResourcesScope resources;
      dialog_ = LoadDialogById(dialogId, nullptr, inFront,
                               firstItemIsDefault | secondItemCancels | tracksCursor);
    }
    if (!dialog_) return resourceNotFoundError;
    SetCurrentPort(dialog_);
    SetWindowReference(dialog_, toWord(this));
    DialogSetEventFilter(dialog_, noteHit);
    area_ = inset(boundsOf(parametersItem), 10, 10);
    DialogSetItemInfo(dialog_, parametersItem, itemKind::user, nullptr, &area_);
    // It lies over the items that effects add, and would take their clicks.
    ControlSetHilite(controlOfItem(dialog_, parametersItem), inactiveHilite);
    keyboardHook_ = platform::SetWindowsHookExA(platform::WH_KEYBOARD, hookKey, nullptr, 0);

    const auto described =
        std::ranges::find(effects_, effectTypeOf(description_), &ListedEffect::type);
    const auto row =
        static_cast<std::int16_t>(described == effects_.end() ? 0 : described - effects_.begin());
    return makeList(row) ? choose(row) : memoryFullError;
  }

  ErrorCode handleEvent(ToolboxEvent event) {
    const WindowPortScope port(dialog_);
    if (!std::exchange(shown_, true)) ShowWindowRecord(dialog_);
    // The client's event is lost to the dialog then; an update comes again by itself.
    const std::int16_t item = std::exchange(pendingItem_, 0);
    if (item) event = pendingEvent_;
    const bool taken = (!item && takeKey(event)) || (item != pagesItem && offerToEffect(event)) ||
                       (!item && takeClick(event));
    if (takeWindowEvent(event)) return noError;
    return item ? handleHit(item) : taken ? noError : notHandled;
  }

  ErrorCode act(std::int32_t action, Word value) {
    const WindowPortScope port(dialog_);
    if (action == effectAction::setEditMenu)
      editMenu_ = value ? *fromWord<std::int16_t*>(value) : 0;
    if (action == effectAction::setTitle && value)
      SetWindowTitle(dialog_, fromWord<ConstCountedText>(value));
    if (action == effectAction::saveValue && value) {
      const auto saved = *fromWord<const EffectSavedValue*>(value);
      saved_[(static_cast<std::uint32_t>(saved.slot) - 1) % saved_.size()] = saved.value;
    }
    return tell(action, value);
  }

  ErrorCode finish() {
    const WindowPortScope port(dialog_);
    if (confirmed_) tell(effectAction::commit, 0);
    const ErrorCode answer = closeEffect();
    const ErrorCode error = confirmed_ && clientsDescription_ ? storeChoice() : noError;
    return error ? error : answer;
  }

 private:
  static EffectDialog& of(ToolboxWindow* dialog) {
    return *fromWord<EffectDialog*>(dialog->reference);
  }

  /// Null for any other window.
  static EffectDialog* find(ToolboxWindow* window) {
    const ToolboxDialog* const dialog = openDialogOf(window);
    return dialog && listOf(dialog).modelessFilter == noteHit ? &of(window) : nullptr;
  }

  Rectangle boundsOf(std::int16_t item) const { return (*controlOfItem(dialog_, item))->rectangle; }

  // ---- The list

  bool makeList(std::int16_t row) {
    constexpr std::int16_t scrollBarWidth = 15;
    constexpr std::uint8_t selectionFlags = 0x84;
    Rectangle view = inset(boundsOf(listItem), 1, 1);
    view.right -= scrollBarWidth;
    const Rectangle cells{0, 0, static_cast<std::int16_t>(effects_.size()), 1};
    list_ = ListCreate(&view, &cells, {}, textCells, dialog_, true, false, false, true);
    if (!list_) return false;
    (*list_)->selectionFlags = selectionFlags;
    for (std::int16_t each = 0; const ListedEffect& effect : effects_)
      ListSetCellData(effect.name.data(), static_cast<std::int16_t>(effect.name.size()),
                      {each++, 0}, list_);
    ListSelectCell(true, {row, 0}, list_);
    ListScrollToSelection(list_);
    ListSetNotifyProc(followList, list_);
    return true;
  }

  static void followList(ListHandle list, FourCharacterCode notice, void* parameter) {
    EffectDialog& self = of((*list)->window);
    if (notice == listNotice::beforeClick) {
      *static_cast<std::int32_t*>(parameter) = 0;
      return;
    }
    ToolboxWindow* const window = (*list)->window;
    ListCell cell{};
    if (ListGetSelectedCell(1, &cell, list) && cell.v != self.row_) self.choose(cell.v);
    if (notice == listNotice::doubleClick) self.effect_.showAboutBox(filterAboutBox, toWord(&self));
    if (const EffectDialog* const still = find(window)) still->drawFocus();
  }

  // ---- The effect

  ErrorCode tell(std::int32_t action, Word value) const {
    if (!effect_.instance) return noError;
    return errorOf(CodecSetEffectDialogProperty(effect_.instance, effectsItems_, action, value));
  }

  /// One that fails leaves the dialog without an effect, and OK without one either.
  ErrorCode choose(std::int16_t row) {
    closeEffect();
    row_ = row;
    const FourCharacterCode type = effects_[static_cast<std::size_t>(row)].type;
    DialogSetItemInfo(dialog_, pictureItem, itemKind::user,
                      type ? DialogItemContents() : drawDefaultEffectPicture, nullptr);
    EraseRectangle(&area_);
    WindowInvalidateRect(&dialog_->portRect);
    const ErrorCode error = type ? openEffect(type) : noError;
    ControlSetHilite(controlOfItem(dialog_, okItem), error ? inactiveHilite : activeHilite);
    return error;
  }

  ErrorCode openEffect(FourCharacterCode type) {
    Effect effect;
    if (const ErrorCode error = effect.openType(type)) return error;
    if (const std::int32_t error = CodecCreateEffectDialog(
            effect.instance, toWord(Handle{effect.parameters}), toWord(Handle{description_}),
            options_, toWord(dialog_), parametersItem, &effectsItems_))
      return errorOf(error);
    effect_ = std::move(effect);
    for (EffectSavedValue each{1, 0}; const Word value : saved_) {
      if ((each.value = value)) tell(effectAction::saveValue, toWord(&each));
      ++each.slot;
    }
    DialogSelectEditText(dialog_, static_cast<std::int16_t>(focusedEditItem(dialog_) + 1), 0,
                         INT16_MAX);
    addPages();
    return noError;
  }

  void addPages() {
    constexpr std::int16_t definition = controlDefinition::popUpMenu + 8, margin = 5,
                           narrowest = 50;
    MenuHandle menu = nullptr;
    tell(effectAction::announceDialog, 4);
    tell(effectAction::setEventProc, toWord(EffectWindowEventProc{takeEventFromEffect}));
    if (tell(effectAction::getPageMenu, toWord(&menu)) || !menu) return;

    FontInfo font;
    GetPortFontMetrics(&font);
    const int height = font.ascent + font.descent + 8;
    const int width = std::max<int>((*menu)->width, narrowest) + margin;
    const Rectangle bounds =
        offset({0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)},
               area_.left + margin, std::max(area_.top - height - 2, 2));
    const ControlHandle pages =
        ControlCreate(dialog_, &bounds, nullptr, true, 0, (*menu)->id, 0, definition, 0);
    if (pages) DialogSetItemInfo(dialog_, pagesItem, itemKind::control, pages, nullptr);
    hasPages_ = pages;
  }

  ErrorCode closeEffect() {
    // The pop-up goes first: its menu is the effect's.
    if (constexpr Rectangle outOfSight{0, 4000, 20, 4020}; std::exchange(hasPages_, false))
      DialogSetItemInfo(dialog_, pagesItem, itemKind::user, nullptr, &outOfSight);
    const Effect closing = std::move(effect_);
    return closing.instance ? errorOf(CodecDisposeEffectDialog(closing.instance, effectsItems_))
                            : noError;
  }

  ErrorCode storeChoice() {
    const FourCharacterCode type = effects_[static_cast<std::size_t>(row_)].type;
    const AtomReference atom = childAtom(description_, rootAtom, effectTypeAtom);
    if (const ErrorCode error = atom ? AtomSetData(description_, atom, sizeof type, &type)
                                     : AtomInsertChild(description_, rootAtom, effectTypeAtom, 1, 0,
                                                       sizeof type, &type, nullptr))
      return error;
    const auto chosen = bytesOf(description_), old = bytesOf(clientsDescription_);
    std::vector<std::uint8_t> bytes(chosen.begin(), chosen.end());
    std::copy_n(old.begin(), AtomTree::lockCountOffset, bytes.begin());
    std::fill(bytes.begin() + AtomTree::lockCountOffset, bytes.begin() + AtomTree::rootOffset, 0);
    return setHandleContents(clientsDescription_, bytes);
  }

  // ---- Hits

  static void noteHit(ToolboxEvent* event, ToolboxDialog* dialog, std::int16_t item) {
    if (item == 0 || item == listFocusItem) return;
    of(dialog).pendingItem_ = item;
    of(dialog).pendingEvent_ = *event;
  }

  ErrorCode handleHit(std::int16_t item) {
    confirmed_ = item == okItem && parametersAreValid();
    if (confirmed_) return effectDialogConfirmed;
    if (item == cancelItem) return cancelledError;
    if (item == pagesItem)
      tell(effectAction::showPage, ControlGetValue(controlOfItem(dialog_, pagesItem)));
    drawFocus();
    return noError;
  }

  /// Says why they aren't.
  bool parametersAreValid() const {
    OwnedHandle parameters;
    if (!effect_.instance || AtomContainerNew(parameters.place())) return true;
    tell(effectAction::getParameters, toWord(Handle{parameters}));
    CountedString message;
    const std::int32_t answer =
        CodecEffectQuery(effect_.instance, toWord(Handle{parameters}), 1, message.bytes);
    if (answer != parameterError || message.view().empty()) return true;
    showEffectMessage(message);
    return false;
  }

  // ---- Events

  bool offerToEffect(ToolboxEvent event) const {
    return effect_.instance &&
           CodecEffectDialogEvent(effect_.instance, &event, effectsItems_) == noError;
  }

  bool takeKey(const ToolboxEvent& event) {
    if (event.what != keyDownEvent || GetFrontWindow() != dialog_) return false;
    const auto character = static_cast<std::uint8_t>(event.message);
    if (event.modifiers & eventModifier::control)
      return obeyEditMenu(MenuFindByCommandKey(character));
    if (character == '\t') selectNextEditText(event.modifiers & eventModifier::shift);
    return character == '\t';
  }

  /// Whether it is a choice of that menu, whose commands go to the field that is typed in.
  bool obeyEditMenu(MenuChoice choice) const {
    using namespace platform;
    constexpr std::pair<std::int16_t, std::uint32_t> commands[] = {{editMenuItem::cut, WM_CUT},
                                                                   {editMenuItem::copy, WM_COPY},
                                                                   {editMenuItem::paste, WM_PASTE},
                                                                   {editMenuItem::clear, WM_CLEAR}};
    if (!editMenu_ || menuIdOf(choice) != editMenu_) return false;
    for (const auto& [item, command] : commands)
      if (menuItemOf(choice) == item && focusedEditItem(dialog_) >= 0)
        SendMessageA(GetFocus(), command, 0, 0);
    return true;
  }

  /// Keys that a control gets never become events, so tab, return and escape are taken on their
  /// way.
  static platform::LRESULT hookKey(std::int32_t code, platform::WPARAM key, platform::LPARAM data) {
    using namespace platform;
    const LibraryLockScope lock;
    EffectDialog* const self = find(GetFrontWindow());
    const bool isPressed = code >= 0 && !(data & (keyGoesUp | keyWithAlt));
    if (isPressed && self && self->takeKeyOfControl(key, data)) return 1;
    return CallNextHookEx(nullptr, code, key, data);
  }

  bool takeKeyOfControl(platform::WPARAM key, platform::LPARAM data) {
    using namespace platform;
    if (GetActiveWindow() != GetNativeWindowHandle(dialog_)) return false;
    if (key != VK_TAB) return handleDialogKey(key, data);
    const WindowPortScope port(dialog_);
    selectNextEditText(GetKeyState(VK_SHIFT) < 0);
    return true;
  }

  void selectNextEditText(bool backwards) {
    constexpr std::int16_t hiddenFrom = 8192;
    const int count = DialogCountItems(dialog_),
              current = std::max<int>(focusedEditItem(dialog_), 0);
    for (int step = 1; step <= count; ++step) {
      const auto index =
          static_cast<std::size_t>((current + (backwards ? count - step : step)) % count);
      const auto item = static_cast<std::int16_t>(index + 1);
      if (itemsOf(dialog_)[index].kind != itemKind::editText || boundsOf(item).left >= hiddenFrom)
        continue;
      DialogSelectEditText(dialog_, item, 0, INT16_MAX);
      break;
    }
    drawFocus();
  }

  bool takeClick(const ToolboxEvent& event) const {
    if (event.what != mouseDownEvent) return false;
    ToolboxWindow* window = nullptr;
    if (FindWindowAtPoint(event.where, &window) == inMenuBar) {
      obeyEditMenu(MenuSelectAtPoint(event.where));
    } else if (window != dialog_) {
      PlayAlertBeep(1);
    }
    return true;
  }

  bool takeWindowEvent(const ToolboxEvent& event) {
    if ((event.what != updateEvent && event.what != activateEvent) || event.window() != dialog_)
      return false;
    const WindowPortScope port(dialog_);
    if (event.what == updateEvent) {
      updateDialog(dialog_);
    } else {
      ListActivate(event.modifiers & eventModifier::activating, list_);
    }
    drawFocus();
    return true;
  }

  static void takeEventFromEffect(ToolboxEvent* event) {
    if (EffectDialog* const self = find(event->window())) self->takeWindowEvent(*event);
  }

  static bool filterAboutBox(ToolboxDialog*, ToolboxEvent* event, std::int16_t*) {
    takeEventFromEffect(event);
    return false;
  }

  void drawFocus() const {
    const Region before = Region::empty(), clip = Region::of(dialog_->portRect);
    if (!before || !clip) return;
    GetPortClipRegion(before);
    if (hasPages_) SubtractRegions(clip, Region::of(boundsOf(pagesItem)), clip);
    SetPortClipRegion(clip);
    const int focused = focusedEditItem(dialog_) + 1;
    const bool listHasFocus = focused == 0 || focused == listFocusItem;
    const bool active = GetFrontWindow() == dialog_;
    drawFocusFrame(boundsOf(listItem), active && listHasFocus);
    drawFocusFrame(area_, active && !listHasFocus);
    SetPortClipRegion(before);
  }

  static void drawFocusFrame(const Rectangle& around, bool shows) {
    const Region frame = Region::of(inset(around, -3, -3));
    SubtractRegions(frame, Region::of(inset(around, -1, -1)), frame);
    shows ? PaintRegion(frame) : EraseRegion(frame);
  }

  const std::vector<ListedEffect> effects_;
  const AtomContainer clientsDescription_;
  const Word options_;
  OwnedHandle description_;  // the copy that effects work on
  std::array<Word, 10> saved_{};
  std::int16_t editMenu_ = 0;

  ToolboxDialog* dialog_ = nullptr;
  ListHandle list_ = nullptr;
  platform::HHOOK keyboardHook_ = nullptr;
  Rectangle area_{};  // of the effect's items
  bool shown_ = false, hasPages_ = false, confirmed_ = false;
  std::int16_t pendingItem_ = 0;
  ToolboxEvent pendingEvent_{};

  std::int16_t row_ = 0;
  Effect effect_;
  Word effectsItems_ = 0;
};

namespace {

ErrorCode newDialog(AtomContainer list, AtomContainer description, Word options,
                    EffectDialog** out) {
  if (!out) return parameterError;
  *out = nullptr;
  OwnedHandle all;
  if (const ErrorCode error =
          list ? noError : EffectListNew(all.place(), anySourceCount, anySourceCount, 0))
    return error;
  std::vector<ListedEffect> effects = readEffectList(list ? list : all);
  if (effects.empty()) return noCodecError;
  auto dialog = std::make_unique<EffectDialog>(std::move(effects), description, options);
  if (const ErrorCode error = dialog->open()) return error;
  *out = dialog.release();
  return noError;
}

ErrorCode handleEvent(ToolboxEvent* event, EffectDialog* dialog) {
  return event && dialog ? dialog->handleEvent(*event) : parameterError;
}

ErrorCode handleItem(EffectDialog* dialog, std::int32_t action, Word value) {
  if (action == effectAction::showMessage) {  // an effect may have no dialog, but a preview
    const CurrentPortScope port;
    return showEffectMessage(fromWord<ConstCountedText>(value));
  }
  return dialog ? dialog->act(action, value) : parameterError;
}

ErrorCode disposeDialog(EffectDialog* dialog) {
  return dialog ? std::unique_ptr<EffectDialog>(dialog)->finish() : parameterError;
}

constexpr Implementation operations[] = {
    implements<EffectDialogNew, newDialog>(),
    implements<EffectDialogHandleEvent, handleEvent>(),
    implements<EffectDialogHandleItem, handleItem>(),
    implements<EffectDialogDispose, disposeDialog>(),
};
const OperationList effectDialogOperations{operations};

}  // namespace
}  // namespace lumenfold
