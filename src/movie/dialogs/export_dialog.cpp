// The save dialog with a menu of formats, whose choice the file's name follows.
#include <lumenfold/menus.h>

#include <map>

#include "components/searching.h"
#include "frame/threads/library_lock.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_handles.h"
#include "movie/dialogs/export_formats.h"
#include "movie/exchange/given_components.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/file_dialogs/system_items.h"

namespace lumenfold {
namespace {

constexpr std::int16_t standardDialogId = -19099, classicDialogId = -19098, formatMenuId = -19097;
// The hook uses these numbers whichever of the two dialogs is shown, so both templates must number
// their items alike.
constexpr std::int16_t formatItem = 13, optionsItem = 14;

// Set for the lifetime of an ExportDialog. runExportDialog refuses a second one meanwhile, whose
// menu would have the same id as the first.
bool dialogIsOpen = false;

/// Without the suffix that was added last or, when the user has changed that, without an extension.
std::string baseNameOf(const std::string& name, const std::string& lastSuffix) {
  // With ".mov" added last, "clip.mov" becomes "clip" here, and a retyped "clip.avi" does so
  // below. The separators are searched along with the dot, so in "my.files/clip" the dot of the
  // folder is left alone. A suffix may also begin with a space, which only this first test can
  // take off.
  if (!lastSuffix.empty() && name.ends_with(lastSuffix))
    return name.substr(0, name.size() - lastSuffix.size());
  const std::size_t last = name.find_last_of(".\\/");
  return last != name.npos && name[last] == '.' ? name.substr(0, last) : name;
}

class ExportDialog {
 public:
  /// The given exporter stays the caller's.
  ExportDialog(const ExportOffer& offer, std::vector<ExportFormat> formats, InstanceReference given)
      : offer_(offer), formats_(std::move(formats)), given_(given) {
    const auto isGiven = [this](const ExportFormat& each) { return isGivenFormat(each); };
    // The given exporter wins over the remembered choice, and that over the first entry. The last
    // fallback needs a list that is not empty, which runExportDialog checks.
    auto first = std::find_if(formats_.begin(), formats_.end(), isGiven);
    if (first == formats_.end()) first = std::find_if(formats_.begin(), first, wasChosenLast);
    chosen_ = first == formats_.end() ? &formats_.front() : &*first;

    for (const ExportFormat& each : formats_) {
      // A name may hold characters that mean something in a definition.
      MenuAppendItems(menu_, CountedString(each.exporter ? "?" : each.name));
      // The placeholder is replaced by the literal name. Only the separator, whose exporter is 0,
      // has its text read as a definition. Menu item n must stay formats_[n - 1], as showChoice
      // and followMenu count on it.
      if (each.exporter) MenuSetItemText(menu_, MenuCountItems(menu_), CountedString(each.name));
    }
    MenuInsertIntoBar(menu_, asSubMenu);
    dialogIsOpen = true;
  }

  ~ExportDialog() {
    dialogIsOpen = false;
    // The menu leaves the bar before it is disposed of, so that the bar never refers to a dead
    // menu.
    MenuRemoveFromBar(formatMenuId);
    MenuDispose(menu_);
    for (const auto& each : opened_) CloseComponentInstance(each.second);
  }

  ErrorCode run(const std::string& prompt, FileSpec* file, InstanceReference* exporter) {
    const std::string name = baseNameOf(std::string(file->path()), "") + chosen_->suffix;
    FileDialogReply reply;
    const WaitScope waits;
    SaveFileDialogCustomFull(CountedString(prompt), CountedString(name), &reply,
                             hasStandardFileDialogs() ? standardDialogId : classicDialogId,
                             {-1, -1}, hook, nullptr, nullptr, nullptr, this);
    // A cancelled dialog leaves the caller's file and exporter, and the remembered choice, as they
    // were.
    if (!reply.good) return cancelledError;
    rememberChoice(*chosen_);
    const InstanceReference instance = chosenInstance();
    if (!instance) return noHandlerComponentError;
    // Ownership passes to the caller; left in the map, the instance would be closed by the
    // destructor. For a movie choice or the given exporter there is no entry to erase.
    opened_.erase(chosen_->exporter);
    *file = reply.file;
    *exporter = instance;
    return noError;
  }

 private:
  bool isGivenFormat(const ExportFormat& format) const {
    if (!given_ || isMovieChoice(given_)) return given_ && format.exporter == given_;
    // The given exporter is an instance and the format holds a component, so their descriptions
    // are compared, not the references. The list has no movie choices or separator in this case,
    // because runExportDialog leaves them out.
    return format.description.flagsMask == descriptionOf(given_).flagsMask;
  }

  /// It stays open, with the options that the user has set.
  InstanceReference chosenInstance() {
    // A movie choice is a marker value, not a component to open, and is handed on as it is.
    if (isMovieChoice(chosen_->exporter)) return chosen_->exporter;
    if (isGivenFormat(*chosen_)) return given_;
    InstanceReference& instance = opened_[chosen_->exporter];
    if (!instance) instance = OpenComponentInstance(chosen_->exporter);
    return instance;
  }

  static std::int16_t hook(std::int16_t item, ToolboxDialog* dialog, void* data) {
    if (item == fileDialogItem::first) static_cast<ExportDialog*>(data)->showChoice(dialog);
    if (item == formatItem) static_cast<ExportDialog*>(data)->followMenu(dialog);
    if (item == optionsItem) static_cast<ExportDialog*>(data)->askForOptions();
    return item;
  }

  void showChoice(ToolboxDialog* dialog) const {
    ControlSetValue(controlOfItem(dialog, formatItem),
                    static_cast<std::int16_t>(chosen_ - formats_.data() + 1));
    ControlSetHilite(
        controlOfItem(dialog, optionsItem),
        chosen_->description.flags & exporterHasDialog ? activeHilite : inactiveHilite);
  }

  void followMenu(ToolboxDialog* dialog) {
    // A control value of 0 wraps to a huge index and fails the range test. For that, as for the
    // separator, the showChoice call below sets the menu back to the current format.
    const auto index =
        static_cast<std::size_t>(ControlGetValue(controlOfItem(dialog, formatItem)) - 1);
    if (index < formats_.size() && formats_[index].exporter && &formats_[index] != chosen_) {
      // The old suffix must come off before chosen_ moves on: going from ".mov" to ".avi" turns
      // "clip.mov" into "clip" and then "clip.avi".
      const std::string base =
          baseNameOf(systemItemText(dialog, platform::fileDialogName), chosen_->suffix);
      chosen_ = &formats_[index];
      setSystemItemText(dialog, platform::fileDialogName, base + chosen_->suffix);
    }
    showChoice(dialog);
  }

  void askForOptions() {
    const bool isThere = movie_.alive() && track_.alive();  // behind a wait they may be gone
    if (!isThere || !(chosen_->description.flags & exporterHasDialog)) return;
    std::uint8_t cancelled = 0;
    // Options are set on the same instance that run later returns, which is how they reach the
    // export. The range is the whole movie, from 0 to its duration.
    callInWaitScope(MovieExportAskUser, chosenInstance(), offer_.movie, offer_.track, 0,
                    (*offer_.movie)->header.duration, &cancelled);
  }

  // Must stay declared before the two watches, which are initialised from it.
  const ExportOffer offer_;
  const MovieWatch movie_{**offer_.movie};
  const TrackWatch track_{offer_.track};
  const std::vector<ExportFormat> formats_;
  const InstanceReference given_;
  const MenuHandle menu_ = MenuCreate(formatMenuId, CountedString());
  // Points into formats_, which is const so that no reallocation can leave this dangling.
  const ExportFormat* chosen_;
  std::map<ComponentReference, InstanceReference> opened_;
};

ErrorCode runExportDialog(Movie movie, Track track, const ComponentDescription* search,
                          FileSpec* file, InstanceReference* exporter, bool offerMovieChoices) {
  constexpr std::int16_t promptIndex = 3;
  if (!movie) return invalidMovieError;
  if (dialogIsOpen || !search || !file || !exporter) return parameterError;
  const LibraryResourcesScope resources;
  if (resources.error()) return resources.error();
  // Movie choices are offered only when the caller gives no exporter or gives one of these choices
  // itself.
  const ExportOffer offer{movie, track, *search,
                          offerMovieChoices && (!*exporter || isMovieChoice(*exporter))};
  std::vector<ExportFormat> formats = listExportFormats(offer, resources);
  if (formats.empty()) return noComponentError;
  return ExportDialog(offer, std::move(formats), *exporter)
      .run(resources.text(exportTextsId, promptIndex), file, exporter);
}

constexpr Implementation operations[] = {reported<MovieExportDialog, runExportDialog>()};
const OperationList exportDialogOperations{operations};

}  // namespace
}  // namespace lumenfold
