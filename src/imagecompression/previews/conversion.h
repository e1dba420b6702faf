// Files that the open dialog offers though they are of no wanted type: an importer reads them.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/file_dialogs.h>

#include <span>

namespace lumenfold {

inline constexpr std::int16_t previewDialogTextsId = -19134;

/// What the client has asked for.
struct WantedFiles {
  std::span<const FourCharacterCode> types;  // none: all
  FileFilter filter;
  bool filterSeesFolders;
  void* data;
};

struct FileConversion {
  ComponentReference importer = 0;  // 0: the file is taken as it is
  FourCharacterCode result = 0;     // a movie or a picture
  bool needsNewFile = false;        // or the client opens the file itself, as of that type

  explicit operator bool() const { return importer; }
};

FileConversion findConversion(const FileSpec& file, const WantedFiles& wanted);

enum class ConversionOutcome { converted, failed, cancelled };
/// Asks where to save, and puts that in the place of the file. A failure is shown to the user, over
/// the global rectangle.
ConversionOutcome convertChosenFile(const FileConversion& conversion, FileSpec* file,
                                    const Rectangle& dialogBounds);

/// One of the library's alerts, in the middle of a global rectangle.
void runAlertOver(const Rectangle& bounds, std::int16_t id,
                  std::int16_t (*run)(std::int16_t, ModalFilter));

}  // namespace lumenfold
