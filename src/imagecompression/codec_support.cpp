/*
 * Gives codecs plain copies of data that lives in handles, so that their loops need not care
 * whether a handle moves or is replaced. Extension bytes and index table words go into vectors,
 * and a codec's info record is copied out of a resource cached in the component. HeldIndexTable
 * owns the table's handle beside the copied words and drops the two together.
 */
#include "imagecompression/codec_support.h"

#include <lumenfold/image_descriptions.h>

#include "frame/memory.h"

namespace lumenfold {

std::vector<std::uint8_t> extensionBytesOf(ImageDescription** description, FourCharacterCode type) {
  Handle copy = nullptr;
  if (CopyDescriptionExtension(description, &copy, type, 1) != noError) return {};
  const auto bytes = bytesOf(copy);
  std::vector<std::uint8_t> kept(bytes.begin(), bytes.end());
  destroyRecord(copy);
  return kept;
}

ErrorCode HeldIndexTable::update(ColorLookupTable** source, std::uint16_t flags) {
  std::uint16_t answer = 0;
  const ErrorCode error = UpdateColorIndexTable(source, nullptr, &table_, flags, &answer);
  // A success without a usable table also ends here and returns noError, so callers have to look
  // at words() as well.
  const auto bytes = bytesOf(asHandle(table_));
  if (error != noError || bytes.size() < sizeof(ColorIndexTable)) {
    release();
    return error;
  }
  translates_ = answer & indexTableTranslates;
  if (words_ && !(answer & indexTableIsNew)) return noError;
  const std::uint32_t* first = (*table_)->words();
  const std::size_t count = (bytes.size() - sizeof(ColorIndexTable)) / sizeof *first;
  // A new vector, not new contents in the old one, which a waiting band may still share.
  words_ = std::make_shared<std::vector<std::uint32_t>>(first, first + count);
  return noError;
}

void HeldIndexTable::release() {
  if (table_) ReleaseColorIndexTable(std::exchange(table_, nullptr));
  words_.reset();
}

static bool hasOwnFile(InstanceReference component) {
  const std::int16_t file = OpenComponentFileRef(component);
  if (file != -1) CloseComponentFileRef(file);
  return file != -1;
}

ErrorCode answerCodecInfo(InstanceReference self, std::int16_t resourceId, CodecInfoRecord* out) {
  if (!out) return parameterError;
  auto info = fromWord<Handle>(GetComponentRecordWord(self));
  if (!info || !*info) {
    if (info) DestroyHandle(std::exchange(info, nullptr));
    const ErrorCode error = GetComponentResourceHandle(self, "cdci"_4cc, resourceId, &info);
    // Stored even when the lookup failed, since a purged handle has just been destroyed above.
    SetComponentRecordWord(self, toWord(info));
    // A component without a file has been looked up in those that are open.
    if (error == resourceNotFoundError && !hasOwnFile(self)) return memoryFullError;
    if (!info) return error;
    MarkHandlePurgeable(info);
  }
  std::memcpy(out, *info, sizeof *out);
  return noError;
}

WantedFormats::WantedFormats() {
  constexpr std::int32_t room = 33;  // with the final 0
  list_ = newClearedRecord<FourCharacterCode>(room * sizeof(FourCharacterCode));
}

WantedFormats::~WantedFormats() { destroyRecord(list_); }

}  // namespace lumenfold
