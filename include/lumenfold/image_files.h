// Image files: the importers that read them, and the previews that files keep.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>
#include <lumenfold/image_types.h>

namespace lumenfold {

/// The instance is the caller's.
inline constexpr Operation<0x03, 110, ErrorCode(const FileSpec*, InstanceReference* out)>
    OpenImporterForFile;
/// Flag bit 0: no importer is asked to look at the contents.
inline constexpr Operation<0x03, 133,
                           ErrorCode(Handle dataReference, FourCharacterCode type,
                                     InstanceReference* out, std::uint32_t flags)>
    OpenImporterForDataRef;

inline constexpr Operation<0x03, 69,
                           ErrorCode(FileReference resourceFile, const ProgressProcRecord*)>
    GenerateFilePreview;

}  // namespace lumenfold
