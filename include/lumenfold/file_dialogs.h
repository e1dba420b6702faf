// Asking the user for a file to open, or for a name to save under.
//
//   const FourCharacterCode movies = "MooV"_4cc;
//   FileDialogReply reply;
//   OpenFileDialog(nullptr, 1, &movies, &reply);
//   if (reply.good) open(reply.file);
//
// With the id of a 'DLOG', the items of its list appear beside the system's: all but the first 10
// of an open dialog and the first 12 of a save dialog, which stand for those. Points are not used.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/files.h>

namespace lumenfold {

/// While the dialog runs, both replies follow its selection. Names are whole paths in the library's
/// own form, such as `C:\films\first.mov`: its operations take them as they are, std::filesystem
/// doesn't. They are in UTF-8, as is the name that a save dialog is to offer: a whole path makes it
/// start in that folder. Prompts are ordinary texts.
struct FileDialogReply {
  std::uint8_t good = 0, replacing = 0;  // the second stays 0
  FourCharacterCode type = 0;
  FileSpec file;
  std::uint8_t script = 0;
  std::uint16_t flags = 0;
  std::uint8_t isFolder = 0, isVolume = 0;
  std::int32_t reserved1 = 0;
  std::int16_t reserved2 = 0;
};

struct LegacyFileDialogReply {
  std::uint8_t good = 0, copy = 0;
  FourCharacterCode type = 0;
  std::int16_t volume = 0, version = 0;
  std::uint8_t name[256] = {};
};

/// What a hook is told, besides the numbers of its own items when they are clicked or edited.
namespace fileDialogItem {
/// Before a save dialog opens: there is no dialog, and in the place of the client's data come four
/// characters in which the hook may store an extension for names that have none, such as "mov ".
inline constexpr std::int16_t defaultExtension = -100;
inline constexpr std::int16_t first = -1, confirmed = 1, selectionChanged = 7, nameChanged = 10;
inline constexpr std::int16_t idle = 100, last = -2;  // these two only with a 'DLOG'
}  // namespace fileDialogItem

/// The answers of hook and file filter change nothing. Without a 'DLOG' the dialog is null; the
/// operations that take no data pass null.
using FileDialogHook = std::int16_t (*)(std::int16_t item, ToolboxDialog*, void* data);
/// Called for each file that is selected.
using FileFilter = bool (*)(FileParamBlock* catalog, void* data);
/// Called on each tick, and for clicks and characters in some kinds of items: true swallows these.
using FileDialogFilter = bool (*)(ToolboxDialog*, ToolboxEvent*, std::int16_t* item, void* data);

/// As a count of types: no entry but "All Files".
inline constexpr std::int16_t allFileTypes = -1;
/// Types that stand for all that importers with `importerByExtension` read.
inline constexpr FourCharacterCode importableMovies = "MooV"_4cc,
                                   allImportableMovies = importableMovies | 0x80000000,
                                   importableImages = "lfif"_4cc;
/// The reference of the dialog that hook and filter get.
inline constexpr FourCharacterCode fileDialogReference = "stdf"_4cc;

// ---- Opening. A type that the library doesn't know is an extension, filled up with blanks: "FLM "
// lists *.flm as "<unknown>(*.FLM)". Only the library's types have names, those of their importers.

inline constexpr Operation<0x26, 7,
                           void(FileFilter, std::int16_t typeCount, const FourCharacterCode* types,
                                FileDialogReply*)>
    OpenFileDialog;
inline constexpr Operation<0x26, 8,
                           void(FileFilter, std::int16_t typeCount, const FourCharacterCode* types,
                                FileDialogReply*, std::int16_t dialogId, PointVH, FileDialogHook,
                                FileDialogFilter, const std::int16_t* unusedActiveList,
                                AnyRoutine unusedActivation, void* data)>
    OpenFileDialogCustomFull;
inline constexpr Operation<0x26, 3,
                           void(PointVH, ConstCountedText prompt, FileFilter,
                                std::int16_t typeCount, const FourCharacterCode* types,
                                FileDialogHook, LegacyFileDialogReply*)>
    OpenFileDialogLegacy;
inline constexpr Operation<0x26, 5,
                           void(PointVH, ConstCountedText prompt, FileFilter,
                                std::int16_t typeCount, const FourCharacterCode* types,
                                FileDialogHook, LegacyFileDialogReply*, std::int16_t dialogId,
                                FileDialogFilter)>
    OpenFileDialogCustom;

// ---- Saving. All but the legacy one ask before they answer a file that exists.

inline constexpr Operation<0x26, 6,
                           void(ConstCountedText prompt, ConstCountedText name, FileDialogReply*)>
    SaveFileDialog;
inline constexpr Operation<0x26, 2,
                           void(ConstCountedText prompt, ConstCountedText name, FileDialogReply*,
                                std::int16_t dialogId, PointVH, FileDialogHook, FileDialogFilter,
                                const std::int16_t* unusedActiveList, AnyRoutine unusedActivation,
                                void* data)>
    SaveFileDialogCustomFull;
inline constexpr Operation<0x26, 1,
                           void(PointVH, ConstCountedText prompt, ConstCountedText name,
                                FileDialogHook, LegacyFileDialogReply*)>
    SaveFileDialogLegacy;
inline constexpr Operation<0x26, 4,
                           void(PointVH, ConstCountedText prompt, ConstCountedText name,
                                FileDialogHook, LegacyFileDialogReply*, std::int16_t dialogId,
                                FileDialogFilter)>
    SaveFileDialogCustom;

inline constexpr Operation<0x26, 9, std::int32_t(Word)> FileDialogNoOp;

}  // namespace lumenfold
