// Image files: the importers that read them, and the previews that files keep.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>
#include <lumenfold/image_types.h>

namespace lumenfold {

// ---- Finding an importer -----------------------------------------------------------------------

/// No importer is asked to look at the contents.
inline constexpr std::uint32_t findWithoutValidating = 1;

/// By the file's type, its extension, its MIME type, and last by its contents. The instance is the
/// caller's and knows its data; graphic_importers.h has its requests. noComponentError: none fits.
inline constexpr Operation<0x03, 133,
                           ErrorCode(Handle dataReference, FourCharacterCode type,
                                     InstanceReference* out, std::uint32_t flags)>
    OpenImporterForDataRef;
inline constexpr Operation<
    0x03, 119, ErrorCode(Handle dataReference, FourCharacterCode type, InstanceReference* out)>
    OpenImporterForDataRefNoFlags;
inline constexpr Operation<0x03, 132,
                           ErrorCode(const FileSpec*, InstanceReference* out, std::uint32_t flags)>
    OpenImporterForFileWithFlags;
inline constexpr Operation<0x03, 110, ErrorCode(const FileSpec*, InstanceReference* out)>
    OpenImporterForFile;

// ---- Previews ----------------------------------------------------------------------------------

/// Has a maker make the preview of an open resource file. parameterError when there is no maker for
/// the file: the library has neither makers nor viewers of its own.
inline constexpr Operation<0x03, 69,
                           ErrorCode(FileReference resourceFile, const ProgressProcRecord*)>
    GenerateFilePreview;
/// The handle becomes a resource of the file, in the place of its preview; null only removes that.
inline constexpr Operation<
    0x03, 70, ErrorCode(FileReference resourceFile, FourCharacterCode type, Handle preview)>
    StoreFilePreview;

/// Its subtype is the type of the previews that it shows.
inline constexpr FourCharacterCode previewViewerType = "pnot"_4cc;
inline constexpr std::uint32_t viewerWantsEvents = 1;
inline constexpr std::uint32_t viewerShowsFiles = 2;  // whole files, whose type is its subtype

struct ToolboxEvent;
/// Into the current port. The data is the preview, or the locator of a whole file.
inline constexpr ComponentRequest<1, std::int32_t(FourCharacterCode type, Handle data,
                                                  const Rectangle*)>
    PreviewShowData;
inline constexpr ComponentRequest<4, std::int32_t(ToolboxEvent*, std::uint8_t* handled)>
    PreviewEvent;

/// Its subtype is the type of the files that it serves; `imageFileType` stands for all images.
inline constexpr FourCharacterCode previewMakerType = "pmak"_4cc;
inline constexpr FourCharacterCode imageFileType = "lfif"_4cc, pictureFileType = "PICT"_4cc;

/// The caller stores the data.
inline constexpr ComponentRequest<2, std::int32_t(FourCharacterCode* type, Handle* data,
                                                  const FileSpec*, const ProgressProcRecord*)>
    PreviewMakePreview;
/// Names a resource that the file has already.
inline constexpr ComponentRequest<3, std::int32_t(FourCharacterCode* type, std::int16_t* id,
                                                  const FileSpec*)>
    PreviewMakePreviewReference;

}  // namespace lumenfold
