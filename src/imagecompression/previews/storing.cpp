// Making previews, and putting them into a file's resources.

#include <lumenfold/movie_exchange.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/progress_dialog.h>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "imagecompression/files.h"
#include "imagecompression/previews/file_preview.h"
#include "imagecompression/previews/preview_notes.h"
#include "imagecompression/sequences/progress.h"
#include "storage/byte_order.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

constexpr std::uint8_t noName[] = {0};

// ---- In the current resource file --------------------------------------------------------------

ErrorCode removeResource(FourCharacterCode type, std::int16_t id) {
  // A resource that does not exist counts as removed, so callers need not check first.
  const Handle resource = LoadResourceByIdInCurrentFile(type, id);
  if (!resource) return noError;
  RemoveResourceFromFile(resource);
  if (const ErrorCode error = LastResourceError()) return error;
  // Once removed, the handle no longer belongs to the file and has to be freed here. After an
  // error it is left alone.
  DestroyHandle(resource);
  return noError;
}

/// What a longer note has behind its fields is kept.
ErrorCode writeNote(const PreviewNote& note) {
  Handle resource = LoadResourceByIdInCurrentFile(previewNoteType, 0);
  // Owns a handle only when the note is new; that of an existing note belongs to the resource
  // file.
  OwnedHandle made(resource ? nullptr : AllocateHandle(0));
  if (!resource && !(resource = made)) return memoryFullError;
  // Grows a short note but never shrinks a long one.
  if (bytesOf(resource).size() < sizeof note)
    if (const ErrorCode error = setHandleLength(resource, sizeof note)) return error;
  std::memcpy(*resource, &note, sizeof note);
  made ? AddResourceToCurrentFile(made, previewNoteType, 0, noName) : MarkResourceChanged(resource);
  if (const ErrorCode error = LastResourceError()) return error;
  // The resource file owns the new handle from here on. On the error path above, `made` still
  // frees it.
  made.release();
  return noError;
}

ErrorCode writeNewNote(std::uint16_t version, FourCharacterCode type, std::int16_t id) {
  std::uint32_t now = 0;
  GetLocalSecondsSince1904(&now);
  return writeNote({now, version, type, id});
}

ErrorCode removePreview() {
  // The entry's resource goes before the list that names it. If the note names the same one, it is
  // simply missing by then.
  if (const auto listed = readPreviewList()) {
    if (const ErrorCode error = removeResource(listed->type, listed->id)) return error;
    if (const ErrorCode error = removeResource(previewListType, 0)) return error;
  }
  const auto note = readPreviewNote();
  // A resource marked as the file's own stays, and only the reference to it is dropped.
  if (note && !(note->version & previewBelongsToFile))
    if (const ErrorCode error = removeResource(note->type, note->id)) return error;
  // A note of just the 12 bytes of PreviewNote is removed whole. One of 20 bytes, say, stays for
  // the sake of its other 8 and gets type 0, meaning no preview.
  if (bytesOf(LoadResourceByIdInCurrentFile(previewNoteType, 0)).size() <= sizeof(PreviewNote))
    return removeResource(previewNoteType, 0);
  return writeNote({note->date, note->version, 0, note->id});
}

ErrorCode addPreview(FourCharacterCode type, Handle preview) {
  const std::int16_t id = UniqueResourceIdInCurrentFile(type);
  AddResourceToCurrentFile(preview, type, id, noName);
  if (const ErrorCode error = LastResourceError()) return error;
  SetResourceAttributes(preview, resourcePurgeable);
  MarkResourceChanged(preview);
  if (const ErrorCode error = LastResourceError()) return error;
  // Written last, so the note never names a resource that could not be added. Version 0 lets
  // removePreview() delete this preview later.
  return writeNewNote(0, type, id);
}

/// Removes the file's preview, lets `add` put another in its place, and saves.
template <typename Add>
ErrorCode replacePreview(FileReference file, Add add) {
  const ResourceSettingsScope settings;
  // With loading switched off, resource handles would come back empty and the old note could not
  // be read.
  SetResourceLoadFlag(1);
  SelectResourceFile(file);
  if (const ErrorCode error = LastResourceError()) return error;
  if (const ErrorCode error = removePreview()) return error;
  if (const ErrorCode error = add()) return error;
  // Reached only when both removal and addition succeeded; an earlier error returns without this
  // update.
  UpdateResourceFile(file);
  return LastResourceError();
}

FourCharacterCode fileTypeOf(const FileSpec& file) {
  FileInformation information{};
  GetFileSpecTypeInfo(&file, &information);
  return information.type;
}

bool hasGraphicImporter(const FileSpec& file) {
  InstanceReference importer = 0;
  OpenImporterForFileWithFlags(&file, &importer, 0);
  // The importer is opened only to see whether there is one; the temporary owner closes it again.
  return OwnedInstance(importer) != 0;
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode storeFilePreview(FileReference file, FourCharacterCode type, Handle preview) {
  // A null preview only removes the old one.
  return replacePreview(file, [&] { return preview ? addPreview(type, preview) : noError; });
}

// Asks the maker for preview data first and, if that brings none, for a reference to a resource
// already in the file. Data is stored as a new resource, while a reference gets only a note. The
// file has to be the current resource file, because the old note is read before replacePreview()
// selects it.
ErrorCode makePreview(FileReference file, const FileSpec& spec, InstanceReference maker,
                      const ProgressProcRecord* progress) {
  FourCharacterCode type = 0;
  Handle data = nullptr;
  const ErrorCode error = errorOf(PreviewMakePreview(maker, &type, &data, &spec, progress));
  // A cancel stops here, with the old preview untouched and no second attempt.
  if (error == codecCancelledError) return error;
  if (type != 0 && data) {
    const ErrorCode stored = StoreFilePreview(file, type, data);
    // When stored, the data has become a resource of the file and must stay; if it was not added,
    // it is still a plain handle and is freed.
    if (!resourceOfHandle(data)) DestroyHandle(data);
    return stored;
  }
  std::int16_t id = 0;
  type = 0;
  // If the maker does not answer this call at all, the error from the first attempt tells more and
  // is returned instead.
  if (const ErrorCode refused = errorOf(PreviewMakePreviewReference(maker, &type, &id, &spec)))
    return isUnanswered(refused) && error != noError ? error : refused;
  if (type == 0) return parameterError;
  // The note may name this very resource already, which must not go with the old preview.
  if (auto note = readPreviewNote(); note && note->type == type && note->id == id)
    writeNewNote(previewBelongsToFile, type, id);
  // The flag keeps a later removePreview() from deleting a resource that the file needs itself.
  return replacePreview(file, [&] { return writeNewNote(previewBelongsToFile, type, id); });
}

ErrorCode generateFilePreview(FileReference file, const ProgressProcRecord* progress) {
  FileSpec spec;
  if (const ErrorCode error = findSpecOfOpenFile(file, spec)) return error;
  const ResourceSettingsScope settings;
  SelectResourceFile(file);
  if (const ErrorCode error = LastResourceError()) return error;
  const OwnedInstance maker = openPreviewMaker(spec);
  if (!maker) return parameterError;
  ProgressProcRecord standard{};
  if (asksForDefault(progress)) {
    OpenCreatingPreviewProgress(&standard);
    // Without a progress component the work goes on with no progress procedure.
    progress = standard.refcon != 0 ? &standard : nullptr;
  }
  // Owns only a dialog opened here: with the caller's own procedure, standard.refcon is still 0.
  const OwnedInstance dialog(static_cast<InstanceReference>(standard.refcon));
  return makePreview(file, spec, maker, progress);
}

constexpr Implementation operations[] = {
    implements<StoreFilePreview, storeFilePreview>(),
    implements<GenerateFilePreview, generateFilePreview>(),
};
const OperationList previewOperations{operations};

}  // namespace

std::optional<PreviewNote> readPreviewNote() {
  const auto bytes = bytesOf(LoadResourceByIdInCurrentFile(previewNoteType, 0));
  PreviewNote note;
  // A longer note is accepted, and what follows the fields is ignored.
  if (bytes.size() < sizeof note) return std::nullopt;
  std::memcpy(&note, bytes.data(), sizeof note);
  return note;
}

std::optional<PreviewNote> readPreviewList() {
  constexpr int previewKind = 3, typeOffset = 46;
  BigEndianReader in(bytesOf(LoadResourceByIdInCurrentFile(previewListType, 0)));
  const std::uint32_t date = in.u32();
  if (in.u16() != previewKind) return std::nullopt;
  in.seek(typeOffset);
  // Braces fix the order of the two reads, type before id. A list that ends before byte 52, where
  // the id ends, is caught by failed() below.
  const PreviewNote note{date, 0, in.u32(), in.i16()};
  return in.failed() ? std::nullopt : std::optional(note);
}

OwnedInstance openPreviewComponent(const ComponentDescription& wanted) {
  // A component that does not open is passed over for the next match.
  for (const ComponentReference each : matchingComponents(wanted))
    if (OwnedInstance opened(OpenComponentInstance(each)); opened) return opened;
  return {};
}

OwnedInstance openPreviewMaker(const FileSpec& file) {
  const FourCharacterCode type = fileTypeOf(file);
  // A maker for the file's own type wins. A file of type 0, or one whose type has no maker that
  // opens, gets the maker for images if an importer accepts it.
  OwnedInstance own = type != 0 ? openPreviewComponent({previewMakerType, type}) : OwnedInstance();
  if (own || !hasGraphicImporter(file)) return own;
  return openPreviewComponent({previewMakerType, imageFileType});
}

bool mayHavePreviewMaker(const FileSpec& file) {
  const FourCharacterCode type = fileTypeOf(file);
  return (type != 0 && firstComponent({previewMakerType, type}) != 0) || hasGraphicImporter(file);
}

void OpenCreatingPreviewProgress(ProgressProcRecord* out) {
  constexpr std::int16_t titleId = -19105;
  const InstanceReference dialog = OpenFirstMatchingInstance(progressComponentType, 0);
  *out = {nullptr, dialog};
  // By now the record holds a null procedure and refcon 0, which callers test to see that there is
  // no dialog.
  if (dialog == 0) return;
  StdProgressGetProcedure(dialog, &out->procedure);
  const OwnResourcesScope resources;
  if (const Handle title = LoadResourceById("STR "_4cc, titleId)) {
    // Keeps the title in place while StdProgressSetTitle() reads it through a plain pointer.
    const LockedHandle locked(title);
    StdProgressSetTitle(dialog, bytesOf(title).data());
  }
}

}  // namespace lumenfold
