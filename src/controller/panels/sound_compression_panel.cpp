// A pop-up with the formats that a sound channel can record in.

#include <lumenfold/sound_input.h>
#include <lumenfold/sound_output.h>

#include "controller/panels/panel.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "sound/chain/formats.h"

namespace lumenfold {
namespace {

// Fills a pop-up with the sound formats that can also be played back, and sets the channel's
// format from the chosen item. install builds formats_ in step with the menu, so item n stands for
// formats_[n - 1], and itemHit and showCurrent rely on that. The current format stays with the
// channel: it is asked again after a choice, and getSettings and setSettings carry it to and from
// a list.
constexpr int formatPopUp = 2;
constexpr FourCharacterCode formatSetting = "scmp"_4cc;

// Offset-binary samples are uncompressed too, so they are shown and saved as uncompressedSound,
// which has the menu's first item.
FourCharacterCode shownFormat(FourCharacterCode format) {
  return format == offsetBinarySound ? uncompressedSound : format;
}

// Prefers the name of a compressor component, then a listed name for the two fixed ratios, and
// falls back on the four letters of the code itself.
std::string nameOfFormat(FourCharacterCode format) {
  constexpr std::int16_t names = -19195;
  if (const ComponentReference compressor = findComponentOf(soundCompressorType, format))
    return nameOfComponent(compressor);
  if (format == threeToOneSound) return listedString(names, 3);
  if (format == sixToOneSound) return listedString(names, 4);
  std::string letters(sizeof format, ' ');
  // Big-endian order puts the first letter first, so "scmp" reads as written on any machine.
  storeBigEndian(letters.data(), format);
  return letters;
}

bool canBePlayed(FourCharacterCode format) {
  return format == uncompressedSound || isThreeOrSixToOne(format) ||
         findComponentOf(soundDecompressorType, format) != 0;
}

std::vector<FourCharacterCode> formatsOfDevice(InstanceReference device) {
  SoundInfoList list{};
  if (GetSoundInputInfo(device, inputCompressionListInfo, &list) != noError) return {};
  const OwnedHandle values(list.values);
  const auto bytes = bytesOf(values);
  const auto* formats = reinterpret_cast<const FourCharacterCode*>(bytes.data());
  const int held = static_cast<int>(bytes.size() / sizeof(FourCharacterCode));
  // The count is the device's own claim, so it is held to what the handle contains: a count of 10
  // with 12 bytes of values gives 3 formats, and a negative count gives none.
  return {formats, formats + std::clamp<int>(list.count, 0, held)};
}

class SoundCompressionPanel : public SettingsPanel<-19194> {
 public:
  std::int32_t install(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset) {
    constexpr std::int32_t canCompress = 4;
    const DialogItemRef popUp(dialog, offset + formatPopUp);
    const MenuHandle menu = popUp.menu();
    // The host's menu begins with an item for no compression and a separator, or with fewer.
    MenuDisableItem(menu, 2);
    // Items that are already in the menu get 0, which itemHit ignores. With two items the list
    // becomes {uncompressedSound, 0}, and the next format offered gets place 3.
    formats_.assign(MenuCountItems(menu), 0);
    // An empty menu has no first item, so one is added; front() needs an element to refer to.
    if (formats_.empty()) offer(menu, uncompressedSound);
    formats_.front() = uncompressedSound;
    for (const FourCharacterCode format : formatsOfDevice(CaptureGetSoundInput(channel)))
      offer(menu, format);
    // Formats that the device has listed already are dropped by offer.
    if (hasCapabilityBits("snd "_4cc, canCompress))
      for (const NamedFormat& compressor : offeredSoundCompressors())
        offer(menu, compressor.format);
    showCurrent(channel, popUp);
    return noError;
  }

  std::int32_t itemHit(InstanceReference channel, ToolboxDialog* dialog, std::int16_t offset,
                       std::int16_t item) {
    if (item != offset + formatPopUp) return noError;
    const DialogItemRef popUp(dialog, item);
    const int index = popUp.value() - 1;
    if (index >= 0 && index < std::ssize(formats_) && formats_[index] != 0) {
      // Keeps a format to go back to if the channel refuses the new one; it stays
      // uncompressedSound when the channel can't name its own.
      FourCharacterCode before = uncompressedSound;
      CaptureGetSoundFormat(channel, 0, 0, &before);
      if (CaptureSetSoundFormat(channel, 0, 0, formats_[index]) != noError)
        CaptureSetSoundFormat(channel, 0, 0, before);
    }
    // Shows what the channel has settled on, which after a refusal is not the item that was
    // chosen.
    showCurrent(channel, popUp);
    return noError;
  }

  std::int32_t remove(InstanceReference, ToolboxDialog*, std::int16_t) {
    formats_.clear();
    return noError;
  }

  std::int32_t getSettings(InstanceReference channel, UserData* out) {
    *out = nullptr;
    FourCharacterCode format = 0;
    if (const std::int32_t error = CaptureGetSoundFormat(channel, 0, 0, &format)) return error;
    PanelSettingsWriter settings;
    settings.add(formatSetting, shownFormat(format));
    return settings.finish(out);
  }

  std::int32_t setSettings(InstanceReference channel, UserData settings) {
    std::uint8_t stored[sizeof(FourCharacterCode)];
    const ErrorCode error = UserDataCopyItemData(settings, stored, sizeof stored, formatSetting, 1);
    // A list without this setting is no failure: the channel keeps its format.
    if (error != noError) return error == userDataNotFoundError ? noError : error;
    return CaptureSetSoundFormat(channel, 0, 0, loadBigEndian<FourCharacterCode>(stored));
  }

 private:
  /// Counted from 1; 0 when it isn't listed.
  int placeOf(FourCharacterCode format) const {
    const auto found = std::ranges::find(formats_, format);
    return found == formats_.end() ? 0 : static_cast<int>(found - formats_.begin()) + 1;
  }

  // Adds to formats_ and to the menu together, which keeps their places equal. A format that is
  // already listed or can't be played is passed over.
  void offer(MenuHandle menu, FourCharacterCode format) {
    if (placeOf(format) != 0 || !canBePlayed(format)) return;
    formats_.push_back(format);
    appendMenuItem(menu, nameOfFormat(format));
  }

  void showCurrent(InstanceReference channel, const DialogItemRef& popUp) const {
    FourCharacterCode format = uncompressedSound;
    CaptureGetSoundFormat(channel, 0, 0, &format);
    // A format of 0 counts as uncompressed and shows item 1.
    popUp.showMenu(format != 0 ? placeOf(shownFormat(format)) : 1);
  }

  std::vector<FourCharacterCode> formats_;  // of the menu's items; 0: no choice
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word SCComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Panel = SoundCompressionPanel;
  return PanelTable<Panel, Answers<PanelGetTitle, &Panel::getTitle>,
                    Answers<PanelRemove, &Panel::remove>>::answer(request, storage);
}

}  // namespace lumenfold
