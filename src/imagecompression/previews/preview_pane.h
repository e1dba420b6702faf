// The part of an open dialog that shows the selected file's preview, and makes one.
#pragma once

#include <lumenfold/file_dialogs.h>

#include <optional>

#include "imagecompression/previews/file_preview.h"

namespace lumenfold {

/// Lives while its dialog does, which is the current port in every call.
class PreviewPane {
 public:
  /// The item between pane and files.
  struct Separator {
    std::int16_t item, right;
  };
  /// None for a dialog without a pane.
  static std::optional<Separator> findSeparator(std::int16_t dialogId);

  PreviewPane(ToolboxDialog* dialog, Separator separator, UserItemProc draw);

  /// An empty path is no file.
  void select(const FileSpec& file);
  /// Of a hook's item.
  void handle(std::int16_t item);
  void draw();
  /// Makes a null event of one that the viewer handles.
  void offer(ToolboxEvent* event) const;

 private:
  enum Item { areaItem = -2, createItem = 1, checkBoxItem = 2 };  // counted from the separator

  ControlHandle controlOf(Item item) const;
  void showOrHide();
  void schedule();
  void findPreview();
  void createPreview();

  ToolboxDialog* const dialog_;
  const std::int16_t separator_;
  const std::int16_t width_;
  bool shown_ = true, creationFailed_ = false;
  FileSpec file_;
  FilePreview preview_;
  std::optional<std::uint32_t> selectedAt_;  // in ticks, until the preview has been looked for
};

Rectangle globalBoundsOf(ToolboxDialog* dialog);

}  // namespace lumenfold
