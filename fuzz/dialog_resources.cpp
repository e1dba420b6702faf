// Dialogs come with clients' files. The input is each of 'DLOG', 'DITL', 'CNTL' and 'ALRT' in turn,
// by its first byte; the others are sound. Whatever they make is shown, gets keys, and goes again.

#include <lumenfold/file_dialogs.h>

#include <deque>

#include "added_resources.h"
#include "support/desktop_user.h"

using namespace lumenfold;
using namespace std::string_view_literals;

namespace {

constexpr std::int16_t id = AddedResource::id;

/// As they are once loaded. The one item is a control.
constexpr std::pair<FourCharacterCode, std::string_view> soundResources[] = {
    {"DLOG"_4cc, "\0\0\0\0d\0\x8c\0\5\0\1\0\0\0\0\0\0\0\x80\0\0"sv},
    {"DITL"_4cc, "\0\0\0\0\0\0\5\0\5\0\x1e\0P\0\7\2\x80\0"sv},
    {"CNTL"_4cc, "\0\0\0\0\x18\0P\0\0\0\1\0\1\0\0\0\0\0\0\0\0\0\2OK"sv},
    {"ALRT"_4cc, "\0\0\0\0d\0\x8c\0\x80\0\0\0"sv}};

void stroke(int key) {
  platform::desktop::pressKey(key);
  platform::desktop::releaseKey(key);
}

/// Hits something whatever the items are.
bool endSoon(ToolboxDialog* dialog, ToolboxEvent* event, std::int16_t* item) {
  if (event->what == nullEvent) *item = 1;
  return DialogStandardFilter(dialog, event, item);
}

std::int16_t cancelWhenIdle(std::int16_t item, ToolboxDialog*, void*) {
  if (item == fileDialogItem::idle) stroke(platform::VK_ESCAPE);
  return item;
}

void workDialog() {
  ToolboxDialog* const dialog = DialogCreateFromResource(id, nullptr, inFront);
  if (!dialog) return;
  ShowWindowRecord(dialog);
  DialogBeginMovableModal(dialog);
  stroke(platform::VK_TAB);
  dispatchMessages();
  DialogAppendItems(dialog, LoadResourceById("DITL"_4cc, id), appendMethod::atBottom);
  DialogDispose(dialog);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const platform::StoppedClock noWaiting;
  startWithResourceFile({160, 120});
  if (size == 0) return 0;
  const FourCharacterCode damaged = soundResources[data[0] % std::size(soundResources)].first;
  const std::string_view input(reinterpret_cast<const char*>(data + 1), size - 1);
  // A handle that the library frees has no data in the file to come back from: each use gets its
  // own.
  const auto withResources = [&](auto use) {
    std::deque<AddedResource> added;
    for (const auto& [type, sound] : soundResources) {
      const std::string_view bytes = type == damaged ? input : sound;
      added.emplace_back(type, bytes.data(), bytes.size());
    }
    use();
  };
  if (damaged != "ALRT"_4cc) withResources(workDialog);
  if (damaged == "ALRT"_4cc) withResources([] { AlertRunStopIcon(id, endSoon); });
  if (damaged == "DLOG"_4cc || damaged == "DITL"_4cc)
    withResources([] {
      FileDialogReply reply;
      platform::ScriptedUser().during([&] {
        OpenFileDialogCustomFull(nullptr, 0, nullptr, &reply, id, {}, cancelWhenIdle, nullptr,
                                 nullptr, nullptr, nullptr);
      });
    });
  return 0;
}
