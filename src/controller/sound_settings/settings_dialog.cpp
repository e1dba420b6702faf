// The dialog works on its own items and a copy of the compressor's atoms; only OK changes settings.

#include <lumenfold/dialog_utilities.h>
#include <lumenfold/system_services.h>
#include <lumenfold/text_drawing.h>

#include "controller/dialog_tools.h"
#include "controller/sound_settings/rate_text.h"
#include "controller/sound_settings/settings.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/threads/library_lock.h"
#include "sound/codecs/format_atoms.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

using Settings = SoundSettingsStorage;
using Bytes = Settings::Bytes;

constexpr std::int16_t dialogId = -19181;
// These are item numbers in the dialog resource and must agree with it; the gaps are items that
// this code doesn't touch.
enum Item : std::int16_t {
  okItem = 1,
  cancelItem,
  rateField,
  eightBitButton,
  sixteenBitButton,
  monoButton,
  stereoButton,
  ratePopUp,
  compressorPopUp = 13,
  optionsButton = 15,
};

/// In the order of their texts' making, the widest first; the menu has them the other way round.
constexpr SampleRate usualRates[] = {sampleRateOf(48000), sampleRateOf(44100), toneSampleRate,
                                     sampleRateOf(22050), toneSampleRate / 2,  sampleRateOf(11025),
                                     sampleRateOf(8000)};

// For a text of spaces only the search gives npos; the min turns that into the text's length, as
// substr would throw beyond it.
std::string_view withoutLeadingSpaces(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// In the menu's item syntax "(" disables the item and "-" draws a line, so the user can't choose
// it.
void appendSeparator(MenuHandle menu) { MenuAppendItems(menu, CountedString("(-")); }

// ---- The compressor

constexpr FourCharacterCode compressionRateInfo = "cprt"_4cc, compressionChannelsInfo = "cpct"_4cc;

// The first format atom decides, and later ones aren't looked at. A list without one belongs to no
// format.
bool areAtomsFor(FourCharacterCode format, const Bytes& bytes) {
  for (const StoredAtom& atom : atomsIn(bytes))
    if (atom.type == formatAtom) return BigEndianReader(atom.payload).u32() == format;
  return false;
}

// An open compressor instance, closed with the object. Format 0 opens none, and a format without a
// compressor gives a false object too. hasOptions() checks for that itself; callers of the other
// methods must do so first.
class Compressor {
 public:
  explicit Compressor(FourCharacterCode format)
      : instance_(format != 0 ? OpenFirstMatchingInstance(soundCompressorType, format) : 0) {}

  explicit operator bool() const { return instance_ != 0; }

  bool hasOptions() const {
    std::uint32_t answer = 0;
    return *this && SoundGetInfo(instance_, 0, soundOptionsDialogInfo, &answer) == noError &&
           answer != 0;
  }
  // True when the compressor reports noError; a cancelled options dialog and a failed one are
  // treated alike.
  bool runOptions() const {
    return callInWaitScope(SoundSetInfo, instance_, 0, soundOptionsDialogInfo, 0) == noError;
  }

  // The results aren't looked at, so a compressor that refuses either value is used all the same.
  void setSound(const Settings::Sound& sound) const {
    SoundSetInfo(instance_, 0, compressionRateInfo, sound.rate);
    SoundSetInfo(instance_, 0, compressionChannelsInfo, sound.channelCount);
  }

  /// It isn't told their length, so it gets a list that is sure to end.
  void setAtoms(const Bytes& bytes) {
    // Held in a member because the compressor gets a bare pointer: a local list would be gone when
    // this method returns.
    given_ = terminatedAtoms(bytes);
    SoundSetInfo(instance_, 0, soundFormatAtomsInfo, toWord(given_.data()));
  }

  std::optional<Bytes> atoms() const {
    OwnedHandle atoms;
    // A call that succeeds but yields a null handle counts as having no atoms. The handle is
    // disposed of here once its bytes are copied.
    if (SoundGetInfo(instance_, 0, soundFormatAtomsInfo, atoms.place()) != noError || !atoms)
      return std::nullopt;
    const auto bytes = bytesOf(atoms);
    return Bytes(bytes.begin(), bytes.end());
  }

 private:
  // Declared before instance_ and so destroyed after it: the instance closes while the list it was
  // given still exists.
  Bytes given_;
  const OwnedInstance instance_;
};

// ---- The dialog

class SettingsDialog {
 public:
  // The order matters. The filter finds the settings through the window's reference, and the text
  // widths are measured in the current port, so both are set first. fillRateMenu reads the rate
  // field, and showWhatFormatAllows reads the compressor menu, so each follows what fills its
  // source. The window is shown last, when its items are complete.
  SettingsDialog(Settings& settings, ToolboxDialog* dialog)
      : settings_(settings), dialog_(dialog), atoms_(settings.compressorSettings) {
    SetWindowReference(dialog, toWord(&settings));
    SetCurrentPort(dialog);
    const Settings::Sound sound = settings.sound.over(Settings::defaults);
    showRate(paddedText(sound.rate));
    showSampleSize(sound.sampleSize);
    showChannelCount(sound.channelCount);
    fillRateMenu();
    fillCompressorMenu(sound.format);
    showWhatFormatAllows();
    ShowWindowRecord(dialog);
  }
  /// The pop-ups take their menus along.
  ~SettingsDialog() { DialogDispose(dialog_); }
  SettingsDialog(const SettingsDialog&) = delete;

  // An OK with an unreadable rate doesn't leave the loop: shownSound has beeped and selected the
  // field, and the user goes on. The settings' sound and compressor bytes change in keep() alone.
  ErrorCode run() {
    for (;;) {
      const std::int16_t hit = DialogModalLoop(dialog_, filter);
      if (hit == cancelItem || hit == 0) return cancelledError;
      if (hit != okItem) {
        act(hit);
      } else if (const auto sound = shownSound()) {
        keep(*sound);
        return noError;
      }
    }
  }

 private:
  // The client's filter gets the event first, then the standard one, and the check of typed keys
  // sees what both left over.
  static bool filter(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* hit) {
    const auto& client = fromWord<const Settings*>(GetWindowReference(dialog))->procedures;
    if (client.filter && client.filter(dialog, event, hit, client.reference)) return true;
    if (DialogFilterWithDrag(dialog, event, hit)) return true;
    // Kept: a comma can't be typed, though a rate is read with one.
    const auto typed = static_cast<std::uint8_t>(event->message);
    // Besides digits and the point, codes below the space pass, among them Return, Backspace and
    // the arrow keys. The check covers key-down events, whichever item has the focus.
    if (event->what != keyDownEvent || typed < ' ' || typed == '.' ||
        (typed >= '0' && typed <= '9'))
      return false;
    PlayAlertBeep(1);
    *hit = 0;
    return true;
  }

  DialogItemRef item(Item number) const { return {dialog_, number}; }

  void act(std::int16_t hit) {
    if (hit == eightBitButton || hit == sixteenBitButton)
      showSampleSize(hit == eightBitButton ? 8 : 16);
    if (hit == monoButton || hit == stereoButton) showChannelCount(hit == monoButton ? 1 : 2);
    // The menu's texts are padded for alignment; the field gets the bare number.
    if (hit == ratePopUp) showRate(withoutLeadingSpaces(item(ratePopUp).chosenText()));
    if (hit == compressorPopUp) showWhatFormatAllows();
    if (hit == optionsButton) runOptions();
  }

  // ---- Showing

  void showRate(std::string_view text) {
    item(rateField).setText(text);
    // Selected so that typing replaces the whole rate.
    item(rateField).selectText();
  }
  void showSampleSize(int bits) {
    item(eightBitButton).setValue(bits == 8);
    item(sixteenBitButton).setValue(bits == 16);
  }
  void showChannelCount(int count) {
    item(monoButton).setValue(count == 1);
    item(stereoButton).setValue(count == 2);
  }

  // Puts spaces in front until the text is as wide as the widest one so far, which lines up the
  // decimals in a proportional font. The widest text is kept in the settings and so outlasts the
  // dialog. A text made before a wider one is known stays unpadded, hence the order of usualRates.
  std::string paddedText(SampleRate rate) {
    const auto widthOf = [](const std::string& text) {
      return MeasureStringWidth(CountedString(text));
    };
    // The most a string with a length byte can hold; it also ends the loop if spaces add no width.
    constexpr std::size_t longest = 255;
    std::string text = kilohertzText(rate);
    const int widest = widthOf(settings_.widestRateText);
    if (widthOf(text) > widest) settings_.widestRateText = text;
    while (widthOf(text) < widest && text.size() < longest) text.insert(text.begin(), ' ');
    return text;
  }

  void fillRateMenu() {
    const std::string shown = item(rateField).text();
    std::vector<std::string> texts;
    // Inserting in front turns the descending list round: 48.000 is made first and ends up last,
    // 8.000 stands on top.
    for (const SampleRate rate : usualRates) texts.insert(texts.begin(), paddedText(rate));
    const auto found = std::ranges::find_if(texts, [&](const std::string& each) {
      // Compared without padding, because the shown text was made before the others and may have
      // fewer spaces.
      return withoutLeadingSpaces(each) == withoutLeadingSpaces(shown);
    });
    const MenuHandle menu = item(ratePopUp).menu();
    MenuInsertIntoBar(menu, asSubMenu);
    deleteMenuItems(menu);
    // A rate that isn't among the usual ones gets an item of its own at the top, set off by a
    // line.
    if (found == texts.end()) {
      appendMenuItem(menu, shown);
      appendSeparator(menu);
    }
    for (const std::string& text : texts) appendMenuItem(menu, text);
    // Items count from 1: 22.050 has index 3 in texts and is item 4.
    item(ratePopUp).showMenu(found == texts.end() ? 1
                                                  : static_cast<int>(found - texts.begin()) + 1);
  }

  // The list is packed four-byte codes in host order; a remainder shorter than that is ignored. No
  // list allows every format, while an empty list allows none.
  bool allows(FourCharacterCode format) const {
    if (!settings_.allowedFormats) return true;
    const Bytes& list = *settings_.allowedFormats;
    for (std::size_t at = 0; at + sizeof format <= list.size(); at += sizeof format)
      if (std::memcmp(&list[at], &format, sizeof format) == 0) return true;
    return false;
  }

  // Fills the menu and formats_ in step, so that item n has its format at formats_[n - 1]. An item
  // added to one without the other would shift every later choice.
  void fillCompressorMenu(FourCharacterCode current) {
    std::vector<NamedFormat> compressors = offeredSoundCompressors();
    std::erase_if(compressors, [&](const NamedFormat& each) { return !allows(each.format); });
    std::ranges::stable_sort(compressors, {}, &NamedFormat::name);
    const MenuHandle menu = item(compressorPopUp).menu();
    MenuInsertIntoBar(menu, asSubMenu);
    // The menu arrives with its item for uncompressed sound, which stays in place if allowed; that
    // is why nothing is appended for it below.
    if (!allows(offsetBinarySound)) {
      deleteMenuItems(menu);
    } else {
      formats_ = {offsetBinarySound};
      if (!compressors.empty()) {
        appendSeparator(menu);
        formats_.push_back(0);
      }
    }
    // A current format that isn't in the menu falls back to the first item.
    int chosen = 1;
    for (const NamedFormat& each : compressors) {
      appendMenuItem(menu, each.name);
      formats_.push_back(each.format);
      // The size after the push is the item's number: behind uncompressed sound and the separator,
      // the first compressor is 3.
      if (each.format == current) chosen = static_cast<int>(formats_.size());
    }
    item(compressorPopUp).showMenu(chosen);
  }

  // Adapts the buttons to the chosen format and must run after each change of the compressor menu.
  // It may change the shown sample size and channel count, not just what can be clicked.
  void showWhatFormatAllows() {
    const FourCharacterCode format = chosenFormat();
    // 0 leaves both sizes open, as for uncompressed sound.
    int onlySize = 0;
    if (format != 0 && format != offsetBinarySound) {
      CompressionInfo info;
      FindSoundDecompressor(compressionByFormat, format, 1, 8, &info);
      onlySize = info.bytesPerSample == 1 ? 8 : 16;
      showSampleSize(onlySize);
    }
    item(eightBitButton).setActive(onlySize != 16);
    item(sixteenBitButton).setActive(onlySize != 8);
    // This instance is opened for the question alone and closed at the end of the statement.
    item(optionsButton).setActive(Compressor(format).hasOptions());

    // Starts out with stereo allowed, which stands where there is no compressor to describe, as
    // with uncompressed sound.
    ComponentDescription description{.flags = producesStereo};
    if (const ComponentReference compressor = findComponentOf(soundCompressorType, format))
      GetComponentDescription(compressor, &description, nullptr, nullptr, nullptr);
    item(stereoButton).setActive(description.flags & producesStereo);
    // Otherwise a stereo choice made earlier would remain on a disabled button and be read back by
    // shownSound.
    if (!(description.flags & producesStereo)) showChannelCount(1);
  }

  // ---- Reading

  FourCharacterCode chosenFormat() const {
    const int chosen = item(compressorPopUp).value();
    // 0 stands for no usable choice, such as an empty menu.
    return chosen >= 1 && chosen <= std::ssize(formats_) ? formats_[chosen - 1] : 0;
  }

  /// None when the rate is no number; the user is told so. What the dialog can't show exactly
  /// changes also by a mere OK, such as 22,254.54 Hz into 22,255: kept.
  std::optional<Settings::Sound> shownSound() {
    const std::optional<SampleRate> rate = rateOfKilohertzText(item(rateField).text());
    if (!rate) {
      item(rateField).selectText();
      PlayAlertBeep(1);
      return std::nullopt;
    }
    return Settings::Sound{*rate, static_cast<std::uint16_t>(item(eightBitButton).value() ? 8 : 16),
                           static_cast<std::uint16_t>(item(monoButton).value() ? 1 : 2),
                           chosenFormat()};
  }

  // Works on atoms_, so the options chosen here are lost if the main dialog is cancelled. The
  // earlier atoms go in before the shown rate and channel count, which gives the latter the last
  // word. A cancelled options dialog, or a compressor that returns no atoms, leaves atoms_
  // unchanged.
  void runOptions() {
    const auto sound = shownSound();
    if (!sound) return;
    Compressor compressor(sound->format);
    if (!compressor) return;
    if (atoms_) compressor.setAtoms(*atoms_);
    compressor.setSound(*sound);
    if (!compressor.runOptions()) return;
    if (auto chosen = compressor.atoms()) atoms_ = std::move(chosen);
  }

  void keep(const Settings::Sound& sound) {
    // Atoms made for another format don't fit the one being kept. They are replaced by what its
    // compressor gives for this sound, or by nothing if it has no compressor.
    if (!atoms_ || !areAtomsFor(sound.format, *atoms_)) {
      atoms_.reset();
      if (const Compressor compressor(sound.format); compressor) {
        compressor.setSound(sound);
        atoms_ = compressor.atoms();
      }
    }
    // Zero fields keep their earlier values: an emptied rate field reads as 0, so the old rate
    // stays.
    settings_.sound = sound.over(settings_.sound);
    // Leaves atoms_ moved from, which is fine because run() returns right after.
    settings_.compressorSettings = std::move(atoms_);
  }

  Settings& settings_;
  ToolboxDialog* const dialog_;
  // The dialog's working copy: replaced by runOptions and handed to the settings in keep().
  std::optional<Bytes> atoms_;
  std::vector<FourCharacterCode> formats_;  // of the compressor menu's items; 0: its separator
};

}  // namespace

std::int32_t runSoundSettingsDialog(Settings& settings) {
  // Brings the caller's port back, since the dialog makes its own one current. The SettingsDialog
  // below is a temporary that ends with the return statement, so its window is disposed of before
  // the port and the resources are restored.
  const CurrentPortScope port;
  const ComponentResourcesScope resources(settings.self);
  DialogResourceStart* const resource = loadDialogResource(dialogId);
  if (!resource) return resourceNotFoundError;
  // Written into the loaded resource, so it must happen before the dialog is built from it.
  resource->frame = settings.preferences & movableSettingsDialog ? windowFrame::movableDialog
                                                                 : windowFrame::dialog;
  ToolboxDialog* const dialog =
      LoadDialogById(dialogId, nullptr, inFront,
                     loadDialogFlag::firstItemIsDefault | loadDialogFlag::secondItemCancels);
  return dialog ? SettingsDialog(settings, dialog).run() : cancelledError;
}

}  // namespace lumenfold
