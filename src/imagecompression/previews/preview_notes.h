// How a file names its preview. All of it is stored big-endian:
//
//   'pnot' 0, or a movie file's 'pnot' atom        'PRVL' 0, an older list; its first entry
//    0  date                                        0  date
//    4  version                                     4  kind: 3 is a preview
//    6  type of the preview; 0: none               46  type
//   10  its resource id, or index among atoms      50  id
//
// Behind its handle the 'pnot' resource is in host order; the list stays as it is stored.
#pragma once

#include <lumenfold/image_files.h>

#include <optional>
#include <span>

namespace lumenfold {

inline constexpr FourCharacterCode previewNoteType = "pnot"_4cc, previewListType = "PRVL"_4cc;

#pragma pack(push, 2)
struct PreviewNote {
  std::uint32_t date;
  std::uint16_t version;
  FourCharacterCode type;
  std::int16_t id;
};
#pragma pack(pop)
/// In the version: the file needs that resource anyway, so it stays when the preview goes.
inline constexpr std::uint16_t previewBelongsToFile = 1;

// Of the current resource file; nothing when it is missing or too short.
std::optional<PreviewNote> readPreviewNote();
std::optional<PreviewNote> readPreviewList();

/// The first that has code: the library's own records have none.
OwnedInstance openPreviewComponent(const ComponentDescription& wanted);
/// Of the file's type, or the one for images when an importer takes the file.
OwnedInstance openPreviewMaker(const FileSpec& file);
/// Whether to offer it; it may turn out that the maker has no code.
bool mayHavePreviewMaker(const FileSpec& file);

}  // namespace lumenfold
