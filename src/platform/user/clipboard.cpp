// The clipboard, dropped files and the command line.

#include <lumenfold/platform/clipboard.h>

#include <algorithm>
#include <fstream>

#include "platform/system/files.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

struct BlockObject : ObjectOf<Kind::block> {
  std::size_t size = 0;
  std::unique_ptr<std::uint8_t[]> bytes;
};

struct DropObject : ObjectOf<Kind::drop> {
  std::vector<std::string> paths;
  // Relative to the client area's top left, so a drop on the frame can give negative values.
  POINT point{};
  bool inClientArea = false;
};

/// Under the GDI lock.
struct Clipboard {
  // By format number. The clipboard owns these blocks and frees them when they are replaced or
  // emptied.
  std::map<std::uint32_t, HGLOBAL> blocks;
  const ThreadQueue* openedBy = nullptr;
  HWND openedFor = nullptr;
  // Makes OpenClipboard refuse; an opening made before goes on.
  bool heldByOthers = false;

  bool isMine() const { return openedBy == ownQueue().get(); }
  void empty() {
    for (const auto& each : std::exchange(blocks, {})) GlobalFree(each.second);
  }
};

Clipboard& clipboard() {
  // Left on the heap for good, so no destructor runs at exit while other code may still call in.
  static auto& only = *new Clipboard;
  return only;
}

}  // namespace

// ---- Blocks

HGLOBAL GlobalAlloc(std::uint32_t, std::size_t size) {
  constexpr std::size_t largest = 0x7FFFFFFF;
  auto block = std::make_shared<BlockObject>();
  block->size = size;
  // Above the limit, or when memory runs out, the bytes stay null and so does the result. The
  // trailing () zeroes the memory, whatever the ignored flags say. Size 0 still yields a pointer
  // that isn't null, so an empty block is a real one.
  if (size <= largest) block->bytes.reset(new (std::nothrow) std::uint8_t[size]());
  if (!block->bytes) return nullptr;
  const auto lock = lockGdi();
  return addObject<HGLOBAL>(std::move(block));
}

// By the Windows convention null means success; a handle that names no block comes back as it is.
HGLOBAL GlobalFree(HGLOBAL block) {
  const auto lock = lockGdi();
  if (!find<BlockObject>(block)) return block;
  handles().remove(block);
  return nullptr;
}

// The pointer outlasts the lock taken here and stays good until GlobalFree.
void* GlobalLock(HGLOBAL block) {
  const auto lock = lockGdi();
  const auto* object = find<BlockObject>(block);
  return object ? object->bytes.get() : nullptr;
}

/// Blocks never move.
bool GlobalUnlock(HGLOBAL) { return false; }

std::size_t GlobalSize(HGLOBAL block) {
  const auto lock = lockGdi();
  const auto* object = find<BlockObject>(block);
  return object ? object->size : 0;
}

// ---- The clipboard

std::uint32_t RegisterClipboardFormatA(const char* name) { return numberOfName(name); }

bool IsClipboardFormatAvailable(std::uint32_t format) {
  const auto lock = lockGdi();
  return clipboard().blocks.contains(format);
}

bool OpenClipboard(HWND window) {
  const auto lock = lockGdi();
  Clipboard& board = clipboard();
  // A second opening passes if it comes from the same queue for the same window. After opening for
  // window A, a call for window B fails even on that thread.
  if (board.heldByOthers || (board.openedBy && (!board.isMine() || board.openedFor != window)))
    return false;
  board.openedBy = ownQueue().get();
  board.openedFor = window;
  return true;
}

bool CloseClipboard() {
  const auto lock = lockGdi();
  // openedFor may keep its old value: it counts just while openedBy is set.
  return clipboard().isMine() && std::exchange(clipboard().openedBy, nullptr);
}

bool EmptyClipboard() {
  const auto lock = lockGdi();
  if (clipboard().isMine()) clipboard().empty();
  return clipboard().isMine();
}

HGLOBAL SetClipboardData(std::uint32_t format, HGLOBAL block) {
  const auto lock = lockGdi();
  // A refusal leaves the block with the caller; success hands it to the clipboard.
  if (!clipboard().isMine() || format == 0 || !find<BlockObject>(block)) return nullptr;
  const HGLOBAL before = std::exchange(clipboard().blocks[format], block);
  // Setting the same block again must not free it.
  if (before != block) GlobalFree(before);
  return block;
}

HGLOBAL GetClipboardData(std::uint32_t format) {
  const auto lock = lockGdi();
  // The clipboard keeps the block, so the caller must not free it. The nested call takes the GDI
  // lock again, which therefore has to be recursive.
  return clipboard().isMine() && IsClipboardFormatAvailable(format) ? clipboard().blocks[format]
                                                                    : nullptr;
}

bool desktop::putOnClipboard(const std::string& format, std::string_view data) {
  const auto lock = lockGdi();
  const std::uint32_t number = numberOfName(format.c_str());
  // Refused while a thread has the clipboard open, as it may be between emptying and setting. The
  // new block is made before the old contents go, so a failure leaves those untouched.
  const HGLOBAL block = number && !clipboard().openedBy ? GlobalAlloc(0, data.size()) : nullptr;
  if (!block) return false;
  data.copy(static_cast<char*>(GlobalLock(block)), data.size());
  clipboard().empty();
  clipboard().blocks[number] = block;
  return true;
}

std::optional<std::string> desktop::readClipboard(const std::string& format) {
  const auto lock = lockGdi();
  const auto place = clipboard().blocks.find(numberOfName(format.c_str()));
  // The clipboard needn't be open for this. A format whose block has been freed counts as absent.
  if (place == clipboard().blocks.end() || !GlobalLock(place->second)) return std::nullopt;
  return std::string(static_cast<const char*>(GlobalLock(place->second)),
                     GlobalSize(place->second));
}

void desktop::holdClipboard(bool held) {
  const auto lock = lockGdi();
  clipboard().heldByOthers = held;
}

// ---- Dropped files

void DragAcceptFiles(HWND window, bool accept) {
  withWindow(window, [accept](WindowObject& w) {
    w.extendedStyle = (w.extendedStyle & ~WS_EX_ACCEPTFILES) | (accept ? WS_EX_ACCEPTFILES : 0);
  });
}

/// The innermost window at the point that accepts files.
static WindowObject* receiverAt(WindowObject& window, POINT point) {
  // The first visible child at the point is followed, and siblings behind it get no chance. If
  // nothing inside it accepts files, the answer falls back to this window, so a drop on a plain
  // label can reach the window around it.
  const auto child = std::ranges::find_if(window.children, [point](const WindowObject* each) {
    return each->has(WS_VISIBLE) && contains(frameOnScreen(*each), point);
  });
  if (child != window.children.end() && contains(clientOnScreen(window), point))
    if (WindowObject* inner = receiverAt(**child, point)) return inner;
  return window.extendedStyle & WS_EX_ACCEPTFILES && takesInput(window) ? &window : nullptr;
}

bool desktop::dropFiles(int x, int y, const std::vector<std::string>& hostPaths) {
  const auto lock = lockGdi();
  const WindowObject* const window = receiverAt(desktopWindow(), {x, y});
  if (!window) return false;
  auto drop = std::make_shared<DropObject>();
  for (const std::string& each : hostPaths) drop->paths.push_back(windowsPath(each));
  const RECT client = clientOnScreen(*window);
  drop->point = {x - client.left, y - client.top};
  drop->inClientArea = contains(client, {x, y});
  const auto handle = addObject<HDROP>(std::move(drop));
  // Once posted, the drop belongs to the receiver, which has to call DragFinish. If posting fails
  // nobody else would, so it is freed here.
  if (PostMessageA(window->hwnd(), WM_DROPFILES, reinterpret_cast<WPARAM>(handle), 0)) return true;
  DragFinish(handle);
  return false;
}

std::uint32_t DragQueryFileA(HDROP drop, std::uint32_t index, char* out, std::uint32_t size) {
  const auto lock = lockGdi();
  const auto* object = find<DropObject>(drop);
  if (object && index == numberOfFiles) return static_cast<std::uint32_t>(object->paths.size());
  if (!object || index >= object->paths.size()) return 0;
  const std::string& path = object->paths[index];
  // Without a buffer the answer is the length without a terminator.
  return static_cast<std::uint32_t>(out ? copyText(path, out, size) : std::ssize(path));
}

// An unknown handle still sets the point, to 0, 0. A drop on the frame gives its point, but false.
bool DragQueryPoint(HDROP drop, POINT* out) {
  const auto lock = lockGdi();
  const auto* object = find<DropObject>(drop);
  *out = object ? object->point : POINT{};
  return object && object->inClientArea;
}

void DragFinish(HDROP drop) {
  const auto lock = lockGdi();
  if (find<DropObject>(drop)) handles().remove(drop);
}

// ---- The command line

static std::string commandLineOfProcess() {
  std::ifstream arguments("/proc/self/cmdline", std::ios::binary);
  std::string line;
  std::getline(arguments, line, '\0');
  // Drops the folder. Without a slash, find_last_of gives npos, and npos + 1 is 0, so nothing is
  // erased.
  line.erase(0, line.find_last_of('/') + 1);
  // Spaces leave the name so that the first one in the line ends it: "/opt/my app/run me" with
  // "-x" becomes "runme -x".
  std::erase(line, ' ');
  for (std::string each; std::getline(arguments, each, '\0');) line += ' ' + each;
  return line;
}

static std::string& commandLine() {
  static auto& line = *new std::string(commandLineOfProcess());
  return line;
}

// The pointer holds until setCommandLine changes the string.
const char* GetCommandLineA() { return commandLine().c_str(); }

void desktop::setCommandLine(const std::string& line) { commandLine() = line; }

}  // namespace lumenfold::platform
