/*
 * Finds a preview for a file and draws it into the area that the caller has set. FindFilePreview
 * looks for a stored preview in the file's resources, then in its atoms, and then for a viewer
 * that can show the file itself; the first success ends the search and is drawn at once. The type,
 * the viewer and the source stay in the FilePreview, so ShowFilePreview can draw it again without
 * a new search.
 */
#include "imagecompression/previews/file_preview.h"

#include <lumenfold/data_handlers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/icons.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>

#include "components/searching.h"
#include "frame/globals.h"
#include "frame/memory.h"
#include "imagecompression/files.h"
#include "imagecompression/previews/preview_notes.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"
#include "storage/resources/resource_files.h"

namespace lumenfold {

// Where the preview's data comes from: atomData if that is filled, otherwise the resource with
// this id. It keeps the resource file between the search and later drawing.
struct FilePreview::Source {
  explicit Source(const FileSpec& file) : resources(file) {}

  ResourcesOfFile resources;
  std::int16_t id = 0;  // of a resource
  OwnedHandle atomData;
};

namespace {

constexpr FourCharacterCode moviePreview = "moov"_4cc;

// ---- The atoms of a movie file -----------------------------------------------------------------

/// The index counts from 1 among the file's outermost atoms of the type.
std::optional<TopLevelAtom> FindMovieFileAtom(FileReference file, FourCharacterCode type,
                                              int index) {
  ByteSource source = {0, std::bind_front(readFileAt, file)};
  GetFileLength(file, &source.size);
  TopLevel top;
  bool found = false;
  // The walk ends when the callback returns true. The type is compared first, so the index goes
  // down for matching atoms alone: with an index of 2, the first match leaves 1 and the second 0,
  // which ends the walk.
  walkTopLevel(source, &top,
               [&](const AtomHeader& atom) { return found = atom.type == type && --index == 0; });
  // An atom that claims to reach past the end of the file counts as missing.
  if (!found || top.end > source.size) return std::nullopt;
  // The walk stopped at the atom sought, so that is the last one in the list.
  return top.atoms.back();
}

OwnedHandle readAtomData(FileReference file, FourCharacterCode type, int index) {
  const auto atom = FindMovieFileAtom(file, type, index);
  // The handle holds the content without the header. An atom that wasn't found and memory that ran
  // out both end in an empty handle.
  OwnedHandle data(atom ? AllocateHandle(atom->size - atomHeaderSize) : nullptr);
  if (!data) return {};
  // The read writes through a pointer into the block, so the block must not move meanwhile.
  LockHandle(data);
  if (readFileAt(file, atom->offset + atomHeaderSize, bytesOf(data)) != noError) return {};
  UnlockHandle(data);
  return data;
}

// ---- Finding -----------------------------------------------------------------------------------

OwnedInstance openViewer(FourCharacterCode type, std::uint32_t flags = 0) {
  // The flags serve as their own mask: those asked for must be set and the others don't matter.
  // Type 0 would match viewers of any type, so it opens none.
  return type != 0 ? openPreviewComponent({previewViewerType, type, 0, flags, flags})
                   : OwnedInstance();
}

// The source must exist before this is called. The preview counts as found even if there is no
// viewer for its type.
void take(FilePreview& preview, const PreviewNote& note) {
  preview.type = note.type;
  preview.date = note.date;
  preview.source->id = note.id;
  preview.viewer = openViewer(note.type);
  ShowFilePreview(preview);
}

bool findInResources(FilePreview& preview) {
  if (!preview.source->resources.isOpen()) return false;
  auto note = readPreviewNote();
  // The list is consulted when there is no single note or when the note names no type.
  if (!note || note->type == 0) note = readPreviewList();
  if (!note) return false;
  // This pair of type and id means that the movie is the file's own, so there is no resource to
  // load.
  preview.showsFileItself = note->type == moviePreview && note->id == movieInDataFork;
  // A note whose resource can't be loaded is no find, and the search moves on to the atoms.
  if (!preview.showsFileItself && !LoadResourceByIdInCurrentFile(note->type, note->id))
    return false;
  take(preview, *note);
  return true;
}

bool findInAtoms(FilePreview& preview) {
  FileReference file = 0;
  if (OpenFileSpecDataFork(&preview.file, FilePermission::read, &file) != noError) return false;
  const OwnedHandle stored = readAtomData(file, previewNoteType, 1);
  BigEndianReader in(bytesOf(stored));
  // Braces evaluate from left to right, so the fields are read in their stored order, 4 + 2 + 4 +
  // 2 = 12 bytes.
  const PreviewNote note{in.u32(), in.u16(), in.u32(), in.i16()};
  // In an atom's note the id is an index: 1 means the file's first outermost atom of that type.
  if (!in.failed()) preview.source->atomData = readAtomData(file, note.type, note.id);
  CloseFileRef(file);
  if (!preview.source->atomData) return false;
  // Overrides what FindFilePreview found out about the resources, so that has to be set before the
  // search.
  preview.notWritable = true;
  take(preview, note);
  return true;
}

bool showFileItself(FilePreview& preview, FourCharacterCode type, std::uint32_t viewerFlags) {
  if (!(preview.viewer = openViewer(type, viewerFlags))) return false;
  preview.type = type;
  preview.showsFileItself = true;
  // Drawing is itself the test. If it fails, the viewer, the type and the mark are taken back, so
  // that the next attempt can start afresh.
  ShowFilePreview(preview);
  if (!preview.failedToShow) return true;
  preview.viewer = {};
  preview.type = 0;
  preview.showsFileItself = false;
  return false;
}

bool opensAsMovie(const FileSpec& file) {
  OwnedHandle locator;
  ComponentReference importer = 0;
  // Image importers are left out here, so a plain image isn't offered to the movie viewer.
  return NewFileLocatorFromSpec(&file, locator.place()) == noError &&
         FindImporterForDataRef(fileReferenceType, locator, findImporterNotForImages, &importer) ==
             noError &&
         importer != 0;
}

/// Much passes for text, so that viewer comes last.
bool findViewerOfFile(FilePreview& preview, FourCharacterCode fileType) {
  const bool isText = fileType == "TEXT"_4cc;
  return (!isText && showFileItself(preview, fileType, viewerShowsFiles)) ||
         (opensAsMovie(preview.file) && showFileItself(preview, moviePreview, 0)) ||
         (isText && showFileItself(preview, fileType, viewerShowsFiles));
}

bool areResourcesWritable(const FileSpec& file) {
  ErrorCode error = TestForkAccess(&file, testResourceFork | testWriting);
  // A file without a resource fork is still writable if one may be created.
  if (error == fileNotFoundError) error = TestForkAccess(&file, testResourceFork | testCreation);
  return error == noError;
}

bool isVolumeLocked(FileSpec file) {
  constexpr std::uint16_t locks = 0x8080;
  FileParamBlock block;
  block.name = file.name;
  block.volume = file.volume;
  // Either of the two bits is enough. If the volume can't be asked, it counts as unlocked.
  return GetVolumeInfoByParamBlock(&block) == noError &&
         (block.volumeInformation.attributes & locks);
}

FileParamBlock::Catalog catalogOf(FileSpec file) {
  FileParamBlock block;
  block.name = file.name;
  // After a failure the caller gets an empty entry instead of an error.
  return GetCatalogInfoByParamBlock(&block) == noError ? block.catalog : FileParamBlock::Catalog{};
}

// ---- Showing -----------------------------------------------------------------------------------

void drawOwnIcon(const Rectangle& area) {
  constexpr std::int16_t ownIconId = -16455, side = 32;
  // Centres the icon: an area of 0, 0, 100, 200 gives a top of (100 - 32) / 2 = 34 and a left of
  // 84, so the square is 34, 84, 66, 116.
  const auto top = static_cast<std::int16_t>((area.top + area.bottom - side) / 2);
  const auto left = static_cast<std::int16_t>((area.left + area.right - side) / 2);
  const Rectangle square{top, left, static_cast<std::int16_t>(top + side),
                         static_cast<std::int16_t>(left + side)};
  PlotIconFromResource(&square, 0, 0, ownIconId);
}

void showData(const FilePreview& preview, Handle data) {
  if (!data) return;
  // The data must not be purged while the viewer uses it. Restoring the old flags afterwards lets
  // a purgeable resource be purged again.
  const std::uint8_t flags = GetHandleFlags(data);
  MarkHandleUnpurgeable(data);
  PreviewShowData(preview.viewer, preview.type, data, &preview.area);
  SetHandleFlags(data, flags);
}

}  // namespace

void FindFilePreview(FilePreview& preview) {
  constexpr std::uint32_t toleratedSeconds = 60;
  constexpr std::uint16_t hasOwnIcon = 0x0400;
  // Clears the results of an earlier search and keeps just the file and the area.
  preview = {.file = preview.file, .area = preview.area};
  if (preview.file.path().empty()) return;
  const ResourceSettingsScope settings;
  const FileParamBlock::Catalog catalog = catalogOf(preview.file);
  preview.notWritable = !areResourcesWritable(preview.file);
  preview.source = std::make_shared<FilePreview::Source>(preview.file);
  if (!findInResources(preview) && !findInAtoms(preview) &&
      !findViewerOfFile(preview, catalog.information.type)) {
    std::uint16_t desktopFlags = 0;
    std::memcpy(&desktopFlags, catalog.information.flagsAndLocation, sizeof desktopFlags);
    // With no viewer and type 0, ShowFilePreview draws the file's own icon.
    if (desktopFlags & hasOwnIcon) ShowFilePreview(preview);
  }
  // The sum is taken in 64 bits so that it can't wrap. A preview dated 1000 is current for a file
  // modified at 1060 and out of date at 1061. A date of 0 means that none is known.
  preview.outOfDate =
      preview.date != 0 && std::uint64_t{preview.date} + toleratedSeconds < catalog.modified;
  preview.fileLocked = catalog.attributes & catalogLocked;
  preview.volumeLocked = isVolumeLocked(preview.file);
  preview.canBeMade = mayHavePreviewMaker(preview.file);
}

void ShowFilePreview(FilePreview& preview) {
  if (!preview.source) return;
  const FilePreview::Source& source = *preview.source;
  const ResourceSettingsScope settings;
  // The icon and the preview are loaded from the current resource file, so the previewed file has
  // to be selected first.
  if (source.resources.isOpen()) SelectResourceFile(source.resources.reference());
  if (!preview.viewer) {
    // A type other than 0 without a viewer means that a preview exists but can't be shown; the
    // icon doesn't stand in for it.
    if (preview.type == 0 && source.resources.isOpen()) drawOwnIcon(preview.area);
  } else if (preview.showsFileItself) {
    OwnedHandle locator;
    preview.failedToShow =
        NewFileLocatorFromSpec(&preview.file, locator.place()) != noError ||
        PreviewShowData(preview.viewer, fileReferenceType, locator, &preview.area) != noError;
  } else {
    // A resource that can't be loaded gives an empty handle, for which showData draws nothing.
    showData(preview, source.atomData ? source.atomData
                                      : LoadResourceByIdInCurrentFile(preview.type, source.id));
  }
}

bool PreviewComponentWantsEvents(InstanceReference viewer) {
  return descriptionOf(viewer).flags & viewerWantsEvents;
}

}  // namespace lumenfold
