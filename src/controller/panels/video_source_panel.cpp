// Where a video channel's pictures come from: device, input, standard and filter.

#include "controller/panels/panel.h"
#include "frame/memory.h"
#include "toolbox/menus/menus.h"

namespace lumenfold {
namespace {

// Puts menus of its own into two pop-ups, fills them from the channel's devices and the
// digitizer's inputs, and applies a choice as soon as it is made. SourceItems is built afresh for
// a request and asks the channel for the digitizer each time, since choosing a device can change
// it. Between requests the panel keeps only the host and the two lent menus, which remove must
// give back while the dialog still has its items. After a choice the controls are set from what
// the channel or digitizer reports, so a refusal shows.
enum Item { devicePopUp = 5, inputPopUp, standardPopUp, filterOffButton, filterOnButton };
constexpr std::int16_t deviceMenuId = -36, inputMenuId = -37, standardCount = 3;
constexpr std::int32_t devicesForMenu = 0, deviceNames = 2;
constexpr FourCharacterCode inputSetting = "vinp"_4cc, standardSetting = "vstd"_4cc,
                            filterSetting = "vflt"_4cc;

/// Counted from 1.
std::optional<std::int16_t> currentStandard(InstanceReference digitizer) {
  std::uint32_t flags = 0, other = 0;
  if (DigitizerGetCurrentFlags(digitizer, &flags, &other) != noError) return std::nullopt;
  // Bit 1 stands for the second standard and bit 2 for the third; with neither set it is the
  // first. Bit 1 is tested first, so flags of 6 give 2.
  return flags & 2 ? 2 : flags & 4 ? 3 : 1;
}

// Takes an input's own name if it has one, and otherwise the name of its format, numbered when
// several inputs share that format. With formats {1, 2, 1} and no names of their own, the third
// input is called by the name of format 1 and " 2", while the second gets no number. The result is
// empty when the inputs can't be counted.
std::vector<std::string> inputNames(InstanceReference digitizer) {
  constexpr std::int16_t formatNames = -19196, otherFormat = 8;
  std::int16_t count = 0;
  if (DigitizerCountInputs(digitizer, &count) != noError || count < 0) return {};
  std::vector<std::int16_t> formats(count);
  for (std::int16_t input = 0; input < count; ++input) {
    DigitizerGetInputFormat(digitizer, input, &formats[input]);
    // Anything outside 1 to 8 is treated as 8, so inputs of unknown formats share a name and are
    // numbered together.
    if (formats[input] < 1 || formats[input] > otherFormat) formats[input] = otherFormat;
  }
  std::vector<std::string> names;
  for (std::int16_t input = 0; input < count; ++input) {
    CountedString own;
    if (DigitizerGetInputName(digitizer, input, own) == noError && !own.view().empty()) {
      names.emplace_back(own.view());
      continue;
    }
    const std::int16_t format = formats[input];
    // Counts the inputs up to and including this one, so numbers start at 1. Those with a name of
    // their own count too, which can leave gaps.
    const auto ordinal = std::count(formats.begin(), formats.begin() + input + 1, format);
    names.push_back(listedString(formatNames, format));
    if (std::ranges::count(formats, format) > 1)
      names.back().append(" ").append(std::to_string(ordinal));
  }
  return names;
}

std::string currentDeviceName(CaptureDeviceList** list) {
  using Entry = CaptureDeviceList::Entry;
  // The fixed part of the list has to be there before current can be read from it.
  if (bytesOf(asHandle(list)).size() < sizeof(CaptureDeviceList)) return {};
  const auto current = static_cast<std::uint16_t>((*list)->current);
  BigEndianReader in(bytesOf(asHandle(list)));
  // The entries follow the fixed part, and a name begins with its length in one byte. With current
  // at 2, this skips the fixed part and two whole entries.
  in.seek(sizeof(CaptureDeviceList) + current * sizeof(Entry) + offsetof(Entry, name));
  return std::string(charactersOf(in.take(in.u8())));
}

/// A menu of the panel's in the place of a pop-up's own.
class LentMenu {
 public:
  LentMenu(const DialogItemRef& popUp, std::int16_t id)
      : popUp_(popUp), menu_(MenuCreate(id, CountedString())), own_(popUp.exchangeMenu(menu_)) {
    // Inserted as a submenu, the menu joins the menu list without getting a title in the bar.
    MenuInsertIntoBar(menu_, asSubMenu);
  }
  // The menu leaves the list before it is disposed of, so the list doesn't keep a dead handle. The
  // pop-up's own menu isn't put back here, as the dialog may be gone by now; takeBack does that.
  ~LentMenu() {
    removeFromMenuList(menu_);
    MenuDispose(menu_);
  }
  LentMenu(const LentMenu&) = delete;

  /// Only while the dialog has the item.
  void takeBack() const { popUp_.exchangeMenu(own_); }

 private:
  DialogItemRef popUp_;
  // The order matters: own_ is initialised by exchanging menu_, which must have been created by
  // then.
  MenuHandle menu_, own_;
};

/// The panel's items, for the length of a request.
struct SourceItems {
  InstanceReference channel;
  ToolboxDialog* dialog;
  int offset;

  // Turns a number of the panel into one of the dialog: with an offset of 10, inputPopUp is item
  // 16.
  DialogItemRef operator[](Item item) const { return {dialog, offset + item}; }
  /// Each device has its own.
  InstanceReference digitizer() const { return CaptureGetDigitizer(channel); }

  void showInputs() const {
    const DialogItemRef popUp = (*this)[inputPopUp];
    // The items are rebuilt each time, because another device brings other inputs.
    deleteMenuItems(popUp.menu());
    for (const std::string& name : inputNames(digitizer())) appendMenuItem(popUp.menu(), name);
    std::int16_t current = 0;
    DigitizerGetInput(digitizer(), &current);
    // Inputs count from 0 and menu items from 1.
    popUp.showMenu(current + 1);
  }

  void showFilter() const {
    std::int16_t filter = 0;
    const bool hasOne = DigitizerGetFilter(digitizer(), &filter) == noError;
    for (const Item button : {filterOffButton, filterOnButton}) {
      (*this)[button].setActive(hasOne);
      // The distance from filterOffButton is 0 for off and 1 for on, the same values that the
      // digitizer uses, so at most one button is set.
      if (hasOne) (*this)[button].setValue(filter == button - filterOffButton);
    }
  }

  void showStandards() const {
    const DialogItemRef popUp = (*this)[standardPopUp];
    std::uint32_t supported = 0;
    if (DigitizerGetStandards(digitizer(), &supported) != noError) supported = 0;
    // Bit 0 belongs to item 1, bit 1 to item 2 and bit 2 to item 3: a value of 5 enables the first
    // and the third. After a failed request the value is 0 and all three are disabled.
    for (std::int16_t item = 1; item <= standardCount; ++item, supported >>= 1)
      supported & 1 ? MenuEnableItem(popUp.menu(), item) : MenuDisableItem(popUp.menu(), item);
    popUp.setValue(currentStandard(digitizer()).value_or(1));
  }
};

class VideoSourcePanel : public SettingsPanel<-19196> {
 public:
  // Has to come before install, which needs the host to fill the menu of devices and to dispose of
  // the list.
  std::int32_t setClient(InstanceReference host) {
    host_ = host;
    return noError;
  }

  std::int32_t install(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset) {
    const SourceItems items{channel, dialog, offset};
    // The menus are lent before anything is added, since the calls below fill whichever menu the
    // pop-up has at that moment.
    deviceMenu_.emplace(items[devicePopUp], deviceMenuId);
    inputMenu_.emplace(items[inputPopUp], inputMenuId);
    CaptureDeviceList** devices = nullptr;
    if (CaptureGetDevices(channel, devicesForMenu, &devices) == noError && devices) {
      HostFillDeviceMenu(host_, devices, items[devicePopUp].menu());
      // A control holds its value to its maximum, so the maximum has to be raised before the value
      // is set.
      ControlSetMaximum(items[devicePopUp].control(), (*devices)->count);
      items[devicePopUp].setValue((*devices)->current + 1);
      HostDisposeDevices(host_, devices);
    }
    items.showInputs();
    items.showFilter();
    items.showStandards();
    return noError;
  }

  std::int32_t itemHit(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset,
                       std::int16_t item) {
    const SourceItems items{channel, dialog, offset};
    // Inputs and standards count from 0, the items from 1. The other cases don't use this.
    const auto index = static_cast<std::int16_t>(DialogItemRef(dialog, item).value() - 1);
    switch (item - offset) {
      case devicePopUp:
        selectDevice(items);
        items.showInputs();
        break;
      case inputPopUp:
        DigitizerSetInput(items.digitizer(), index);
        items.showInputs();
        break;
      case standardPopUp: {
        const InstanceReference digitizer = items.digitizer();
        // The change is made between these two calls, so the channel hears of it both before and
        // after.
        CaptureBeforeNewStandard(channel, 0);
        DigitizerSetStandard(digitizer, index);
        CaptureAfterNewStandard(channel);
        items.showStandards();
        break;
      }
      case filterOffButton:
      case filterOnButton:
        // The comparison gives 1 for on and 0 for off, as showFilter expects to read them.
        DigitizerSetFilter(items.digitizer(), item - offset == filterOnButton);
        items.showFilter();
    }
    return noError;
  }

  std::int32_t remove(InstanceReference, ToolboxDialog*, std::int16_t) {
    for (std::optional<LentMenu>* menu : {&deviceMenu_, &inputMenu_}) {
      // The pop-up gets its own menu back before reset disposes of the lent one; the other way
      // round it would be left with a dead menu. Without an install there is nothing to return.
      if (*menu) (*menu)->takeBack();
      menu->reset();
    }
    return noError;
  }

  // Adds only what the digitizer can report, so a list may lack some of the three settings.
  std::int32_t getSettings(InstanceReference channel, UserData* out) {
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    PanelSettingsWriter settings;
    std::int16_t input = 0, filter = 0;
    if (DigitizerGetInput(digitizer, &input) == noError) settings.add(inputSetting, input);
    if (const auto standard = currentStandard(digitizer)) settings.add(standardSetting, *standard);
    if (DigitizerGetFilter(digitizer, &filter) == noError) settings.add(filterSetting, filter);
    return settings.finish(out);
  }

  std::int32_t setSettings(InstanceReference channel, UserData settings) {
    const InstanceReference digitizer = CaptureGetDigitizer(channel);
    forEachPanelSetting(settings, [&](FourCharacterCode type, std::int16_t value) {
      if (type == filterSetting) DigitizerSetFilter(digitizer, value);
      if (type == inputSetting) DigitizerSetInput(digitizer, value);
      if (type == standardSetting)
        DigitizerSetStandard(digitizer, static_cast<std::int16_t>(value - 1));
    });
    return noError;
  }

 private:
  /// The channel may refuse: the pop-up then shows the device that it has kept.
  void selectDevice(const SourceItems& items) const {
    const DialogItemRef popUp = items[devicePopUp];
    // The device is chosen by its name, so the text of the menu's item has to be the device's
    // name.
    CaptureSelectDevice(items.channel, CountedString(popUp.chosenText()));
    CaptureDeviceList** devices = nullptr;
    if (CaptureGetDevices(items.channel, deviceNames, &devices) != noError || !devices) return;
    // Looks up the channel's present device, whether or not it is the one just asked for.
    const int current = findMenuItem(popUp.menu(), currentDeviceName(devices));
    HostDisposeDevices(host_, devices);
    // Check marks don't exclude one another, so every item is set, which also clears the former
    // mark.
    for (std::int16_t item = MenuCountItems(popUp.menu()); item > 0; --item)
      MenuCheckItem(popUp.menu(), item, item == current);
    // Without a match no item is selected here, and the pop-up's value stays as it is.
    if (current != 0) popUp.setValue(current);
  }

  InstanceReference host_ = 0;
  std::optional<LentMenu> deviceMenu_, inputMenu_;
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word VSComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Panel = VideoSourcePanel;
  return PanelTable<Panel, Answers<PanelSetClient, &Panel::setClient>,
                    Answers<PanelRemove, &Panel::remove>>::answer(request, storage);
}

}  // namespace lumenfold
