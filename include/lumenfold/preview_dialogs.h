// The open dialog with a pane that shows the selected file's preview. A file that is not of one of
// the types, but that an importer reads, is converted: the reply then names the converted file.
//
// Filters, hooks and points are as in file_dialogs.h. A dialog of the client's own has the pane if
// it has the library's five items in a row: area, label, a separator one pixel wide, button and
// check box. Each operation answers the error of opening the library's resources.
#pragma once

#include <lumenfold/file_dialogs.h>

namespace lumenfold {

/// For movie importers with the flag importerValidates. The handle is null.
inline constexpr ComponentRequest<14, std::int32_t(const FileSpec*, Handle, std::uint8_t* valid)>
    MovieImportValidate;

/// The filter is not asked about folders, and gets no data.
inline constexpr Operation<0x03, 67,
                           ErrorCode(FileFilter, std::int16_t typeCount,
                                     const FourCharacterCode* types, FileDialogReply*)>
    ChooseFileWithPreviewStandard;
/// Dialog id 0 is the library's own.
inline constexpr Operation<
    0x03, 68,
    ErrorCode(FileFilter, std::int16_t typeCount, const FourCharacterCode* types, FileDialogReply*,
              std::int16_t dialogId, PointVH, FileDialogHook, FileDialogFilter,
              const std::int16_t* unusedActiveList, AnyRoutine unusedActivation, void* data)>
    ChooseFileWithPreviewStandardEx;

inline constexpr Operation<0x03, 65,
                           ErrorCode(PointVH, ConstCountedText prompt, FileFilter,
                                     std::int16_t typeCount, const FourCharacterCode* types,
                                     FileDialogHook, LegacyFileDialogReply*)>
    ChooseFileWithPreview;
inline constexpr Operation<0x03, 66,
                           ErrorCode(PointVH, ConstCountedText prompt, FileFilter,
                                     std::int16_t typeCount, const FourCharacterCode* types,
                                     FileDialogHook, LegacyFileDialogReply*, std::int16_t dialogId,
                                     FileDialogFilter)>
    ChooseFileWithPreviewEx;

}  // namespace lumenfold
