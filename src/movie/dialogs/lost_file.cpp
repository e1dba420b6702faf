// The alert about a file that a movie misses, and the dialog in which the user looks for it.
#include <lumenfold/dialog_utilities.h>
#include <lumenfold/file_dialogs.h>

#include "frame/threads/current_port_scope.h"
#include "frame/threads/library_lock.h"
#include "movie/dialogs/texts.h"
#include "movie/files/lost_files.h"
#include "platform/system/code_page.h"
#include "storage/resources/library_resources.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

constexpr std::int16_t alertId = -19103, searchDialogId = -19102, textsId = -19103;

void setParameter(std::string_view text) {
  DialogSetParamTexts(CountedString(text), nullptr, nullptr, nullptr);
}

// Only noError lets the search go on. An alert that can't be loaded counts as a file that wasn't
// found, not as a cancellation.
ErrorCode askWhetherToSearch(const LostFile& lost) {
  constexpr std::int16_t cancelItem = 1, searchItem = 2;
  setParameter(platform::textOfHostName(lost.name));
  ToolboxDialog* const alert = LoadDialogById(alertId, nullptr, inFront, 0);
  if (!alert) return unresolvedDataReferenceError;
  DialogSetDefaultItem(alert, searchItem);
  DialogSetCancelItem(alert, cancelItem);
  std::int16_t item;
  // Only items 1 and 2 end the loop; a hit on an item with a higher number asks again.
  do item = DialogModalLoop(alert, nullptr);
  while (item > searchItem);
  DialogDisposeWithItems(alert);
  return item == searchItem ? noError : cancelledError;
}

// Without a name the place is left out too. Otherwise each text is filled in by itself before the
// two are joined, so a file name that happens to contain "^1" isn't mistaken for the marker of the
// place.
std::string promptFor(const LostFile& lost, const LibraryResourcesScope& resources) {
  constexpr std::int16_t pleaseLocate = 1, itWasOn = 2, withoutName = 4;
  if (lost.name.empty()) return resources.text(textsId, withoutName);
  return filledIn(resources.text(textsId, pleaseLocate), "^0",
                  platform::textOfHostName(lost.name)) +
         filledIn(resources.text(textsId, itWasOn), "^1", platform::textOfHostName(lost.place));
}

}  // namespace

ErrorCode askUserForLostFile(const LostFile& lost, FileSpec* found) {
  const CurrentPortScope port;
  const LibraryResourcesScope resources;
  if (resources.error()) return resources.error();
  if (const ErrorCode error = askWhetherToSearch(lost)) return error;

  // This takes the place of the bare file name that the alert had in the same parameter, so it has
  // to come after the alert and before the search dialog opens.
  setParameter(promptFor(lost, resources));
  LegacyFileDialogReply reply;
  const WaitScope waits;
  OpenFileDialogCustom({-1, -1}, nullptr, nullptr, allFileTypes, nullptr, nullptr, &reply,
                       searchDialogId, nullptr);
  // Leaving this dialog without a choice gives unresolvedDataReferenceError, while cancelling the
  // alert gives cancelledError. The caller's file is written only after a choice.
  return reply.good ? MakeFileSpec(reply.volume, 0, reply.name, found)
                    : unresolvedDataReferenceError;
}

}  // namespace lumenfold
