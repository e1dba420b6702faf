/*
 * Runs the modal dialogs in which a user sets a device's buffering or the byte order of a format.
 * Each function fills its OptionsDialog from the current values, lets run() pass on clicks until
 * one of the first two items ends it, and writes the controls' values back only after a
 * confirmation. A dialog that couldn't be loaded counts as not confirmed.
 */
#include "sound/options_dialogs.h"

#include <lumenfold/dialog_utilities.h>
#include <lumenfold/system_services.h>

#include <charconv>

#include "frame/threads/current_port_scope.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

constexpr std::int16_t okItem = 1, cancelItem = 2;

class OptionsDialog {
 public:
  explicit OptionsDialog(std::int16_t id)
      : dialog_(LoadDialogById(
            id, nullptr, inFront,
            loadDialogFlag::firstItemIsDefault | loadDialogFlag::secondItemCancels)) {
    if (dialog_) SetCurrentPort(dialog_);
  }
  ~OptionsDialog() { DialogDisposeWithItems(dialog_); }
  OptionsDialog(const OptionsDialog&) = delete;

  /// Answers whether it was confirmed.
  bool run(ModalFilter filter, const auto& handleOtherItem) const {
    while (dialog_) {
      const std::int16_t item = DialogModalLoop(dialog_, filter);
      if (item <= cancelItem) return item == okItem;
      handleOtherItem(item);
    }
    return false;
  }

  ControlHandle operator[](std::int16_t item) const { return controlOfItem(dialog_, item); }
  void select(std::int16_t item) const { DialogSelectEditText(dialog_, item, 0, INT16_MAX); }

 private:
  // Members are constructed in this order, so both scopes are in place when the dialog is loaded,
  // and still are when it is disposed of.
  const CurrentPortScope port_;
  const LibraryResourcesScope resources_;
  ToolboxDialog* const dialog_;
};

bool refuseAllButDigits(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t*) {
  const auto key = static_cast<char>(event->message);
  const bool isAllowed = (key >= '0' && key <= '9') || key == '\b';
  // Takes key presses that are neither digits nor backspace while a text field is active, and
  // leaves other events to the loop.
  if (event->what != keyDownEvent || dialog->currentEditItem < 0 || isAllowed) return false;
  PlayAlertBeep(1);
  return true;
}

void showNumber(ControlHandle field, std::uint32_t number) {
  DialogSetItemText(field, CountedString(std::to_string(number)));
}

/// A field without a number leaves it as it is.
void takeNumber(ControlHandle field, std::uint32_t& number) {
  CountedString text;
  DialogGetItemText(field, text);
  // Writes the number only on success, so a value above 4294967295 changes nothing either.
  std::from_chars(text.view().data(), text.view().data() + text.view().size(), number);
}

}  // namespace

bool askForBuffering(const SettingsPreference& device, DeviceSettings& settings) {
  constexpr std::int16_t severalBuffersId = -20164, oneBufferId = -20165;
  constexpr std::int16_t defaultItem = 3, lengthItem = 5, countItem = 7;
  const OptionsDialog dialog(device.bufferCount > 1 ? severalBuffersId : oneBufferId);
  // Serves settings and device alike, since both have these two members.
  const auto show = [&](const auto& numbers) {
    showNumber(dialog[lengthItem], numbers.bufferMilliseconds);
    showNumber(dialog[countItem], numbers.bufferCount);
    dialog.select(lengthItem);
  };
  show(settings);
  if (!dialog.run(refuseAllButDigits, [&](std::int16_t item) {
        // Only fills the fields with the device's own values; settings stays as it is until the
        // dialog is confirmed.
        if (item == defaultItem) show(device);
      }))
    return false;
  takeNumber(dialog[lengthItem], settings.bufferMilliseconds);
  takeNumber(dialog[countItem], settings.bufferCount);
  return true;
}

bool askForByteOrder(FourCharacterCode format, bool& littleEndian) {
  constexpr std::int16_t dialogOf24Bits = -20605, dialogOf32Bits = -20603;
  constexpr std::int16_t bigItem = 3, littleItem = 4;
  const OptionsDialog dialog(format == integer24Sound ? dialogOf24Bits : dialogOf32Bits);
  // Works as a pair of radio buttons and doubles as the handler for run(): check(littleItem) sets
  // item 4 to 1 and item 3 to 0.
  const auto check = [&](std::int16_t item) {
    for (const std::int16_t each : {bigItem, littleItem})
      ControlSetValue(dialog[each], each == item);
  };
  check(littleEndian ? littleItem : bigItem);
  if (!dialog.run(nullptr, check)) return false;
  littleEndian = ControlGetValue(dialog[littleItem]);
  return true;
}

}  // namespace lumenfold
