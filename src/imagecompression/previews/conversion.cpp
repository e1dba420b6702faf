/*
 * Finds an importer for a file that the client can't take as it is, and turns that file into a
 * movie or picture file. findConversion compares the file with the client's wishes and returns the
 * importer, the resulting type and whether a new file is needed. convertChosenFile hands that to a
 * Converter, which asks for a destination, converts and reports a failure. One importer instance
 * serves both the options button of the save dialog and the movie import after it, so the dialog
 * has to come first.
 */
#include "imagecompression/previews/conversion.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/image_files.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/preview_dialogs.h>

#include "components/answers.h"
#include "components/component_names.h"
#include "components/searching.h"
#include "drawing/geometry/rectangles.h"
#include "frame/owned_handle.h"
#include "frame/threads/library_lock.h"
#include "storage/files/fork_conventions.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/dialogs.h"
#include "toolbox/file_dialogs/system_items.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t importerHasOptions = 4, imageOpensAsMovie = 0x800000;

// ---- Finding an importer

struct WantedKinds {
  bool movies, pictures, images;
  bool withAllImporters;  // those that are not meant for opening too
};

WantedKinds kindsOf(const WantedFiles& wanted) {
  // An empty list accepts files of any type, so a file can be unwanted just because a filter
  // refused it. Movies and pictures are then both worth trying.
  if (wanted.types.empty())
    return {wanted.filter != nullptr, wanted.filter != nullptr, false, false};
  const auto listed = [&](FourCharacterCode type) {
    return std::ranges::count(wanted.types, type) > 0;
  };
  // The list can hold requests for imports beside real file types. A request for importable images
  // sets both pictures and images, and findConversion tells the two apart.
  return {listed(importableMovies), listed(pictureFileType) || listed(importableImages),
          listed(importableImages), listed(allImportableMovies)};
}

bool isWantedAsItIs(FileParamBlock& block, const WantedFiles& wanted) {
  const bool isFolder = block.catalog.attributes & catalogFolder;
  const bool isListed = isFolder || wanted.types.empty() ||
                        std::ranges::count(wanted.types, block.catalog.information.type) > 0;
  // A true answer from the filter means that the file is to be hidden. It is asked about listed
  // files, and about folders if the client wants that, but a folder counts as wanted whatever the
  // answer.
  const bool isFiltered = isListed && wanted.filter && (!isFolder || wanted.filterSeesFolders) &&
                          wanted.filter(&block, wanted.data);
  return isFolder || (isListed && !isFiltered);
}

// An importer is refused when it can validate files, did so without error and said no. If a step
// fails, the importer stays in the running.
bool isRefusedBy(ComponentReference importer, const FileSpec& file) {
  const ComponentDescription description = descriptionOf(importer);
  if (!(description.flags & importerValidates)) return false;
  const OwnedInstance instance(OpenComponentInstance(importer));
  std::uint8_t valid = 0;
  if (description.type == movieImporterType)
    return MovieImportValidate(instance, &file, nullptr, &valid) == noError && !valid;
  OwnedHandle locator;
  // A graphic importer must be given its data before it can validate. Each call runs only if the
  // one before it returned no error, so the 0 that valid starts with isn't mistaken for an answer.
  return !MakeFileLocator(&file, locator.place(), true) &&
         !GraphicImporterSetDataReference(instance, locator, fileReferenceType) &&
         !GraphicImporterValidate(instance, &valid) && !valid;
}

/// By the name's extension, and then by the file's type.
ComponentReference findImporter(const FileSpec& file, FourCharacterCode fileType,
                                FourCharacterCode kind, std::uint32_t with, std::uint32_t without) {
  FourCharacterCode extension = 0;
  FileTypeFromExtension(file.name, 0, &extension);
  // Flags in the mask must match exactly: those in with must be set, those in without must be
  // clear. The extension flag is in the mask of both searches, so the second one finds just
  // importers that don't go by extension.
  const std::uint32_t mask = with | without | importerByExtension;
  const ComponentDescription searches[] = {{kind, extension, 0, with | importerByExtension, mask},
                                           {kind, fileType, 0, with, mask}};
  for (const ComponentDescription& search : searches) {
    // A subtype of 0 would match components of every subtype, so a file without an extension or a
    // type skips that search.
    if (!search.subtype) continue;
    for (const ComponentReference each : matchingComponents(search))
      if (!isRefusedBy(each, file)) return each;
  }
  return 0;
}

// ---- Converting

class Converter {
 public:
  Converter(const FileConversion& conversion, const FileSpec& source, const Rectangle& dialogBounds)
      : conversion_(conversion), source_(source), dialogBounds_(dialogBounds) {}

  /// Never the source.
  bool askForDestination(FileSpec* out) {
    constexpr std::int16_t sameNameAlertId = -19132;
    while (runSaveDialog(out)) {
      // Both ways of converting delete what is at the destination first, so saving over the source
      // would destroy the file that is to be read.
      if (!isSameFile(out->path(), source_.path())) return true;
      runAlertOver(dialogBounds_, sameNameAlertId, AlertRunStopIcon);
    }
    return false;
  }

  ErrorCode convertTo(const FileSpec& destination) {
    constexpr FourCharacterCode creator = "DUVE"_4cc;  // kept, as for clippings
    // The instance from importer() is passed, not just the component, since it carries the options
    // set in the save dialog.
    if (makesMovie())
      return ImportFileAsMovieFile.clearingError(&source_, &destination, creator, 0, nullptr,
                                                 createDeletingFirst, importer(),
                                                 standardProgressWindow, 0);
    InstanceReference opened = 0;
    if (const ErrorCode error = OpenImporterForFile(&source_, &opened)) return error;
    const OwnedInstance reader(opened);
    // The result is ignored, as there may be no such file yet.
    DeleteFileSpec(&destination);
    const ErrorCode error = errorOf(GraphicImporterSaveAsPicture(reader, &destination, 0));
    // A failed save must not leave an incomplete picture behind.
    if (error) DeleteFileSpec(&destination);
    return error;
  }

  void showFailure(ErrorCode error) const {
    constexpr std::int16_t alertId = -19129, textsId = -19131;
    // The values are places in the list of texts, counted from 1: diskFull is 2 and inUse is 5.
    // Their order has to follow that of the resource.
    enum Text : std::int16_t { noMovie = 1, diskFull, outOfMemory, noPicture, inUse };
    // The user stopped the work and needs no alert about it.
    if (error == cancelledError || error == progressStoppedError || error == codecCancelledError)
      return;
    // Causes that the user can act on have texts of their own; for the rest, the text goes by the
    // kind of file that was to be made.
    const Text text = error == memoryFullError || error == noWorkQueueError ? outOfMemory
                      : error == diskFullError || error == folderFullError  ? diskFull
                      : error == fileInUseError                             ? inUse
                      : makesMovie()                                        ? noMovie
                                                                            : noPicture;
    DialogSetParamTexts(CountedString(resources_.text(textsId, text)), nullptr, nullptr, nullptr);
    runAlertOver(dialogBounds_, alertId, AlertRunNoIcon);
  }

 private:
  static constexpr std::int16_t optionsItem = 13;

  bool makesMovie() const { return conversion_.result == movieFileType; }

  InstanceReference importer() {
    // Opened at first use and then kept: a second instance would lack the user's options.
    if (!importer_) importer_ = OwnedInstance(OpenComponentInstance(conversion_.importer));
    return importer_;
  }

  bool runSaveDialog(FileSpec* out) {
    constexpr std::int16_t standardId = -19131, classicId = -19130;
    constexpr std::int16_t promptText = 4, movieExtension = 5, pictureExtension = 8;
    std::string name(source_.path());
    // Cuts the extension off, but not at a dot in a folder's name. "clip.avi" becomes "clip",
    // while in "dir.old\clip" the last match is the backslash and the name stays whole.
    if (const std::size_t end = name.find_last_of(".\\"); end != name.npos && name[end] == '.')
      name.resize(end);
    name += resources_.text(previewDialogTextsId, makesMovie() ? movieExtension : pictureExtension);
    FileDialogReply reply;
    const WaitScope waits;
    // Passing this as the data lets the static hook find its converter.
    SaveFileDialogCustomFull(CountedString(resources_.text(previewDialogTextsId, promptText)),
                             CountedString(name), &reply,
                             hasStandardFileDialogs() ? standardId : classicId, {-1, -1}, hook,
                             nullptr, nullptr, nullptr, this);
    *out = reply.file;
    // The destination is filled in even after a cancel, so the caller has to go by this result.
    return reply.good;
  }

  static std::int16_t hook(std::int16_t item, ToolboxDialog* dialog, void* data) {
    if (!dialog) return item;
    Converter& self = *static_cast<Converter*>(data);
    const bool hasOptions =
        self.makesMovie() && flagsOfComponent(self.conversion_.importer) & importerHasOptions;
    // The button is dimmed once, at the dialog's first call, if the importer has no options to
    // offer.
    if (item == fileDialogItem::first && !hasOptions)
      ControlSetHilite(controlOfItem(dialog, optionsItem), inactiveHilite);
    // The cancelled answer isn't used, as the options are kept in the importer and not here.
    if (std::uint8_t cancelled = 0; item == optionsItem && hasOptions)
      callInWaitScope(MovieImportAskUser, self.importer(), &self.source_, nullptr, &cancelled);
    // The item is handed back unchanged, so the dialog goes on to treat it in its usual way.
    return item;
  }

  // Texts and alerts are read from the library's resources during the converter's whole life. As
  // the first member, this scope is entered first and left last.
  const LibraryResourcesScope resources_;
  const FileConversion conversion_;
  const FileSpec source_;
  const Rectangle dialogBounds_;
  OwnedInstance importer_;  // with the options that the user has set
};

}  // namespace

FileConversion findConversion(const FileSpec& file, const WantedFiles& wanted) {
  // The parameter block takes the name by a pointer that isn't const, so it is given a copy that
  // lasts as long as the block.
  FileSpec named = file;
  FileParamBlock block;
  block.name = named.name;
  // An empty result means no conversion, both for a wanted file and for one whose catalog entry
  // can't be read.
  if (GetCatalogInfoByParamBlock(&block) || isWantedAsItIs(block, wanted)) return {};
  const FourCharacterCode type = block.catalog.information.type;
  const WantedKinds kinds = kindsOf(wanted);
  if (!type || (!kinds.movies && !kinds.pictures && !wanted.filter)) return {};

  // Importers not meant for opening are left out when movies are wanted, unless the client has
  // asked for them all.
  const std::uint32_t excluded =
      kinds.movies && !kinds.withAllImporters ? importerNotForOpening : 0;
  // Movie importers have the first try. One that imports in place needs no new file.
  if (const ComponentReference importer =
          kinds.movies ? findImporter(file, type, movieImporterType, importsFiles, excluded) : 0)
    return {importer, movieFileType, !(flagsOfComponent(importer) & importsInPlace)};
  // The client takes no pictures, so an image importer will do if its images open as movies; that
  // needs no new file either.
  if (!kinds.pictures)
    return {findImporter(file, type, graphicImporterType, imageOpensAsMovie, excluded),
            movieFileType, false};
  // The client has asked for importable images as such, so nothing is converted for it.
  if (kinds.images) return {};
  // If no importer is found, the first field is 0 and the whole result tests as false.
  return {findImporter(file, type, graphicImporterType, 0, 0), pictureFileType, true};
}

ConversionOutcome convertChosenFile(const FileConversion& conversion, FileSpec* file,
                                    const Rectangle& dialogBounds) {
  if (RegisterMovieClient.clearingError() != noError) return ConversionOutcome::failed;
  // Being a lambda, this brings its three ways out to the one unregistering below, and the
  // converter closes its importer before that.
  const auto convert = [&] {
    Converter converter(conversion, *file, dialogBounds);
    FileSpec destination;
    if (!converter.askForDestination(&destination)) return ConversionOutcome::cancelled;
    if (const ErrorCode error = converter.convertTo(destination)) {
      converter.showFailure(error);
      return ConversionOutcome::failed;
    }
    *file = destination;
    // The caller's file has been replaced by now; after a cancel or a failure it still names the
    // source.
    return ConversionOutcome::converted;
  };
  const ConversionOutcome outcome = convert();
  UnregisterMovieClient();
  return outcome;
}

void runAlertOver(const Rectangle& bounds, std::int16_t id,
                  std::int16_t (*run)(std::int16_t, ModalFilter)) {
  const LibraryResourcesScope resources;
  // The run function takes no more than an id, so the place is changed in the loaded alert
  // resource itself, whose bounds come first. If the template can't be read, no alert appears.
  const Handle alert = LoadResourceById("ALRT"_4cc, id);
  const auto stored = readAlertTemplate(alert);
  if (!stored) return;
  const Rectangle place = centredIn(stored->bounds, bounds);
  std::memcpy(*alert, &place, sizeof place);
  callInWaitScope(run, id, nullptr);
}

}  // namespace lumenfold
