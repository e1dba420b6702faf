// The preview of the file that is selected in the open dialog.
//
//   FilePreview preview{.file = selection, .area = pane};
//   FindFilePreview(preview);  // shows it too
//   ShowFilePreview(preview);  // at each update
//
// It keeps the file and its viewer open until it is destroyed or gets the value {}.
#pragma once

#include <lumenfold/image_files.h>
#include <lumenfold/resources.h>

#include <memory>

#include "frame/owned_handle.h"

namespace lumenfold {

struct FilePreview {
  FileSpec file;     // aliases are resolved already
  Rectangle area{};  // in the port that is current while it is found and shown

  // What FindFilePreview tells
  FourCharacterCode type = 0;  // 0: it has none
  std::uint32_t date = 0;      // 0: the preview has none
  bool outOfDate = false, canBeMade = false;
  bool notWritable = false, fileLocked = false, volumeLocked = false;
  bool showsFileItself = false, failedToShow = false;
  OwnedInstance viewer;

  /// Where the preview's data lies.
  struct Source;
  std::shared_ptr<Source> source;
};

void FindFilePreview(FilePreview& preview);
void ShowFilePreview(FilePreview& preview);

bool PreviewComponentWantsEvents(InstanceReference viewer);

/// The refcon is an instance that the caller closes; it stays 0 without a progress component.
void OpenCreatingPreviewProgress(ProgressProcRecord* out);

}  // namespace lumenfold
