// Alerts: dialogs that are made, run until the first hit and disposed of in one call.

#include <lumenfold/system_services.h>

#include <utility>

#include "frame/globals.h"
#include "frame/operations.h"
#include "platform/host/window.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

enum AlertIcon : std::int16_t { noIcon = -1, stopIcon, infoIcon, exclamationIcon };
constexpr Rectangle iconBounds{20, 10, 52, 42};

void countShowing(std::int16_t id) {
  std::int16_t& stage = globals().alertStage;
  const bool isAnother = std::exchange(globals().lastAlertId, id) != id;
  stage = isAnother ? 0 : static_cast<std::int16_t>(std::min(stage + 1, INT16_MAX));
}

std::int16_t defaultItemOf(const AlertTemplate& alert) {
  constexpr int lastStage = 3, bitsOfStage = 4, secondItemIsDefault = 8;
  const int stage = std::min<int>(globals().alertStage, lastStage);
  return alert.stages >> stage * bitsOfStage & secondItemIsDefault ? 2 : 1;
}

ToolboxDialog* makeAlert(std::int16_t id) {
  const auto alert = takeTemplate("ALRT"_4cc, id, readAlertTemplate);
  if (!alert) return nullptr;
  const auto items = takeTemplate("DITL"_4cc, alert->itemsId, readItemTemplates);
  if (!items) return nullptr;
  countShowing(id);
  PlayAlertBeep(1);
  const DialogTemplate window{alert->bounds, windowFrame::dialog, false, false, alert->itemsId, ""};
  ToolboxDialog* const dialog = createDialog(nullptr, window, *items, inFront);
  DialogSetDefaultItem(dialog, defaultItemOf(*alert));
  return dialog;
}

/// The icon is a control of the window, but no item.
template <AlertIcon Icon>
std::int16_t runAlert(std::int16_t id, ModalFilter filter) {
  ToolboxDialog* const dialog = makeAlert(id);
  if (!dialog) return 0;
  const ControlHandle icon = Icon == noIcon ? nullptr
                                            : ControlCreate(dialog, &iconBounds, nullptr, true, 0,
                                                            0, Icon, controlDefinition::icon, 0);
  const platform::HWND native = GetNativeWindowHandle(dialog);
  std::int16_t hit = 0;
  // Without a filter, nothing could end it when it has no items or nobody hits them.
  const bool canEnd =
      filter || (DialogCountItems(dialog) > 0 && platform::host::somebodyCanAnswer());
  if (canEnd && (icon || Icon == noIcon)) {
    ShowWindowRecord(dialog);
    hit = runClientDialog(dialog, filter);
  }
  ControlDispose(icon);
  DialogDispose(openDialogOf(WindowFromNativeWindow(native)));  // a filter may have done so
  return hit;
}

std::int16_t getAlertStage() { return globals().alertStage; }

constexpr Implementation operations[] = {
    implements<AlertRunNoIcon, runAlert<noIcon>>(),
    implements<AlertRunStopIcon, runAlert<stopIcon>>(),
    implements<AlertRunInfoIcon, runAlert<infoIcon>>(),
    implements<AlertRunExclamationIcon, runAlert<exclamationIcon>>(),
    implements<DialogGetAlertStage, getAlertStage>(),
};
const OperationList alertOperations{operations};

}  // namespace
}  // namespace lumenfold
