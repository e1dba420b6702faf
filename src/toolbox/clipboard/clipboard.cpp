/*
 * Exchanges typed data with the Windows clipboard, each type code becoming the name of a
 * registered format. Data going out is copied into global memory blocks by putScrapItems, which
 * putData calls with a single item; getData copies a block into a handle or only tells its size.
 * The scrapInfo record is separate state: getInfo hands out its address and clear frees its
 * contents, but neither touches the Windows clipboard.
 */
#include "toolbox/clipboard/clipboard.h"

#include <lumenfold/errors.h>
#include <lumenfold/platform/clipboard.h>

#include <memory>
#include <vector>

#include "frame/memory.h"
#include "frame/operations.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// 0 when the type makes no name.
std::uint32_t formatOf(FourCharacterCode type) {
  // The fifth byte stays 0 and ends the name. Big-endian order puts the characters in reading
  // order, so the code "PICT" becomes the name PICT.
  char name[5] = {};
  storeBigEndian(name, type);
  return platform::RegisterClipboardFormatA(name);
}

/// False while somebody else has the clipboard.
class OpenedClipboard {
 public:
  OpenedClipboard() : open_(platform::OpenClipboard(nullptr)) {}
  ~OpenedClipboard() {
    if (open_) platform::CloseClipboard();
  }
  OpenedClipboard(const OpenedClipboard&) = delete;
  explicit operator bool() const { return open_; }

 private:
  bool open_;
};

struct FreeBlock {
  void operator()(platform::HGLOBAL block) const { platform::GlobalFree(block); }
};
using Block = std::unique_ptr<platform::NativeBlock, FreeBlock>;

// The clipboard takes movable memory, which has an address only while it is locked.
Block blockWith(std::span<const std::uint8_t> data) {
  Block block(
      platform::GlobalAlloc(platform::GMEM_MOVEABLE | platform::GMEM_ZEROINIT, data.size()));
  if (!block) return block;
  std::ranges::copy(data, static_cast<std::uint8_t*>(platform::GlobalLock(block.get())));
  platform::GlobalUnlock(block.get());
  return block;
}

std::int32_t putData(std::int32_t length, FourCharacterCode type, const void* data) {
  // Must precede the cast below, where -1 would become an enormous size.
  if (length < 0) return memoryFullError;
  const ScrapItem item{type,
                       {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length)}};
  return putScrapItems({&item, 1});
}

std::int32_t getData(Handle destination, FourCharacterCode type, std::int32_t*) {
  // Stays open until the function returns, because the block belongs to the clipboard and is read
  // to the end here.
  const OpenedClipboard clipboard;
  const platform::HGLOBAL block = clipboard ? platform::GetClipboardData(formatOf(type)) : nullptr;
  // A null block has size 0, so a missing format or a busy clipboard is answered with 0, not with
  // an error.
  const auto size = static_cast<std::int32_t>(platform::GlobalSize(block));
  if (!destination) return size;
  ResizeHandle(destination, size);
  // When the handle cannot be resized, a replacement block is tried; the error is then read again
  // to cover either way.
  if (GetMemoryErrorWord() != noError) ReplaceHandleBlock(destination, size);
  if (const ErrorCode error = GetMemoryErrorWord()) return error;
  std::copy_n(static_cast<const std::uint8_t*>(platform::GlobalLock(block)), size,
              bytesOf(destination).data());
  platform::GlobalUnlock(block);
  return size;
}

ScrapInfo scrapInfo;

ScrapInfo* getInfo() { return &scrapInfo; }

std::int32_t clear() {
  destroyRecord(scrapInfo.data);
  if (scrapInfo.name) DisposePointerBlock(scrapInfo.name);
  // Forgets the freed pointers, so that a second call does not free them again.
  scrapInfo = {};
  return noError;
}

std::int32_t refuse() { return clipboardError; }

constexpr Implementation operations[] = {
    implements<ScrapPutData, putData>(), implements<ScrapGetData, getData>(),
    implements<GetScrapInfo, getInfo>(), implements<ScrapClear, clear>(),
    implements<ScrapUnload, refuse>(),   implements<ScrapLoad, refuse>(),
};
const OperationList clipboardOperations{operations};

}  // namespace

std::int32_t putScrapItems(std::span<const ScrapItem> items, OtherScrap others) {
  std::vector<std::pair<std::uint32_t, Block>> blocks;
  for (const ScrapItem& item : items) {
    // All formats and blocks are made before the clipboard is opened, so a failure here leaves its
    // contents alone. Blocks made so far are freed with the vector.
    blocks.emplace_back(formatOf(item.type), blockWith(item.data));
    if (blocks.back().first == 0) return clipboardError;
    if (!blocks.back().second) return memoryFullError;
  }
  const OpenedClipboard clipboard;
  if (!clipboard) return clipboardError;
  if (others == OtherScrap::goes) platform::EmptyClipboard();
  // A block that the clipboard has accepted belongs to the system, so its owner here must give it
  // up.
  for (auto& [format, block] : blocks) platform::SetClipboardData(format, block.release());
  return noError;
}

bool isOnClipboard(FourCharacterCode type) {
  return platform::IsClipboardFormatAvailable(formatOf(type));
}

}  // namespace lumenfold
