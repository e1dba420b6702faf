// An effect's parameters as items of a dialog, made from their description (parameters.h):
//
//   AtomDialogState state{.values = values, .paneItem = 3};
//   dialog->unused = toWord(&state);  // for the items that draw
//   AtomDialogBuild(dialog, description, state);
//   while (DialogRunModal(filter, &state.hitItem), state.hitItem != ok)
//     AtomDialogHandleHit(dialog, state);
//   AtomDialogReadValues(dialog, state, values);
//   AtomDialogDispose(dialog, state);
//
// Nothing in the library calls these. Whoever does brings the resources that layout.h names.
#pragma once

#include <lumenfold/dialogs.h>
#include <lumenfold/files.h>
#include <lumenfold/menus.h>
#include <lumenfold/pictures.h>

#include <memory>

#include "controller/atom_dialogs/parameters.h"
#include "frame/owned_handle.h"

namespace lumenfold {

class AtomDialogPreview;

/// No pairs, and a preview that stands still.
inline constexpr std::uint32_t singleValuesOnly = 1;
inline constexpr int mostEffectSources = 10;

struct AtomDialogState {
  // The caller's
  InstanceReference effect = 0;  // checks the values before a preview
  std::uint32_t flags = 0;
  AtomContainer values = nullptr;
  RecordedPicture** sourcePictures[mostEffectSources] = {};  // null: a default one
  std::int16_t paneItem = 0;      // a user item; the page pop-up needs room above it
  std::int16_t dropBaseItem = 0;  // the items behind it take drops
  std::int16_t firstMenuId = 0;   // 0 becomes -8000
  bool selectsFirstField = false;
  std::int16_t hitItem = 0;

  // What it may read
  ToolboxDialog* dialog = nullptr;
  std::int16_t baseItemCount = 0, builtItemCount = 0;  // the parameters' items lie between them
  std::int16_t pagePopUpItem = 0;                      // 0: there is one page
  std::int16_t firstEditItem = 0;
  int currentPage = -1;

  OwnedHandle workingCopy;  // of the description
  AtomParameters parameters;
  Rectangle paneBounds{};
  int lowestRow = 0;
  std::vector<std::int16_t> pageEnds;  // each page's last item
  std::vector<MenuHandle> menus;       // of consecutive ids
  std::uint16_t lastFocus = 0;

  std::int16_t previewItem = 0;
  bool checksPreview = false, buildsPreview = false;
  std::shared_ptr<AtomDialogPreview> preview;

  struct Drops {
    bool areAvailable = false, offerText = false, offerPicture = false;
    int highlightedItem = 0;
  } drops;
};

/// Adds the effect's type, and a default for each parameter that has no value.
ErrorCode AtomDialogFillDefaults(AtomContainer description, AtomContainer values);

/// The items that it has made stay after a failure too.
ErrorCode AtomDialogBuild(ToolboxDialog* dialog, AtomContainer description, AtomDialogState& state);
void AtomDialogDispose(ToolboxDialog* dialog, AtomDialogState& state);
/// From 0: the page pop-up's value less 1.
void AtomDialogShowPage(ToolboxDialog* dialog, AtomDialogState& state, int page);

/// A number beyond its bounds is put right, in its field too, and beeps.
ErrorCode AtomDialogReadValues(ToolboxDialog* dialog, AtomDialogState& state, AtomContainer values);

/// Item 0 acts on the state's hit item; any other only switches that item's dependents. Answers
/// unsupportedFeatureError for an item of the caller's, parameterError for one that is no
/// parameter's control, and stillEditing for a field that had the focus before.
ErrorCode AtomDialogItemHit(ToolboxDialog* dialog, AtomDialogState& state, std::int16_t item);
inline constexpr ErrorCode stillEditing = 1;
/// The same with item 0; then the preview follows.
ErrorCode AtomDialogHandleHit(ToolboxDialog* dialog, AtomDialogState& state);

/// Puts a picture, which it disposes of, or else an image file into a well.
ErrorCode AtomDialogSetImage(const FileSpec* file, RecordedPicture** picture,
                             AtomDialogState& state, int item);

/// Makes a user item show the effect. Item 0 starts the preview anew, if the effect likes the
/// values.
void AtomDialogSetPreviewItem(ToolboxDialog* dialog, AtomDialogState& state, std::int16_t item);
/// Draws the preview's next frame when it is due.
void AtomDialogIdle(AtomDialogState& state);

}  // namespace lumenfold
