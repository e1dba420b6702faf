/*
 * Creates, searches and edits user data lists, which are items of a type and some data packed into
 * one handle. A lookup walks the items from the first one behind the owner field, and an edit
 * splices bytes in or out at the offset found. Offsets and addresses from a lookup are therefore
 * good only until the next splice. Adding or removing an item or a text then marks the owning
 * record as changed. Texts are one level further down: several of them, told apart by language,
 * share the data of one item.
 */
#include "movie/containers/user_data.h"

#include <lumenfold/movie_atoms.h>

#include <limits>
#include <optional>

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/core/error_reports.h"
#include "movie/core/record_operations.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

using Bytes = std::span<const std::uint8_t>;
constexpr std::size_t textHeaderSize = 4, terminatorSize = 4;
// The owner is kept as the Handle itself, copied in and out with memcpy, so a build with pointers
// of another size has to stop here.
static_assert(sizeof(Handle) == userDataHeaderSize);

using Item = StoredAtom;

std::vector<Item> itemsOf(UserData list) { return atomsIn(bytesOf(list), userDataHeaderSize); }

// Gives the offset behind the last item, which is 8 for a list without items. New items go in
// there, ahead of the terminator.
std::size_t endOfItems(UserData list) {
  std::size_t end = userDataHeaderSize;
  while (const auto item = atomAt(bytesOf(list), end)) end = item->end();
  return end;
}

std::optional<Item> findItem(UserData list, FourCharacterCode type, std::int32_t index) {
  const Bytes bytes = bytesOf(list);
  auto item = atomAt(bytes, userDataHeaderSize);
  // The index counts down only on items of the wanted type, because the tests before it stop the
  // others. For index 2 of type a in a, b, a, the first a makes it 1, b leaves it alone and the
  // second a makes it 0. An index of 0 or less matches nothing.
  while (item && !(item->type == type && index > 0 && --index == 0))
    item = atomAt(bytes, item->end());
  return item;
}

Bytes behindHeader(UserData list) {
  const Bytes bytes = bytesOf(list);
  // A handle shorter than the header gives no bytes, where a plain subspan would start out of
  // range.
  return bytes.subspan(std::min(bytes.size(), userDataHeaderSize));
}

// Needs a list whose block holds at least the owner field. A list without an owner is left at
// that.
void markOwnerChanged(UserData list) {
  Handle owner;
  std::memcpy(&owner, *list, sizeof owner);
  if (!owner) return;
  // The record's first four bytes tell which kind of owner it is, and so which cast is right.
  const auto tag = *static_cast<const FourCharacterCode*>(*owner);
  if (tag == "moov"_4cc) markChanged(**reinterpret_cast<Movie>(owner));
  if (tag == "trak"_4cc) markChanged(**reinterpret_cast<Track>(owner));
  if (tag == "mdia"_4cc) markChanged(**reinterpret_cast<Media>(owner));
}

/// Replaces bytes of an item's data.
ErrorCode changeData(UserData list, const Item& item, std::size_t offset, std::size_t removed,
                     Bytes inserted) {
  // The splice may move the block, so the bytes are fetched again for the size. The item's offset
  // still holds because the change lies behind its header. An item of 20 bytes that loses 5 and
  // gains 8 is stored with size 23. If the splice fails, the size stays as it was.
  if (const ErrorCode error = spliceHandle(list, offset, removed, inserted)) return error;
  storeBigEndian(&bytesOf(list)[item.offset],
                 static_cast<std::uint32_t>(item.size() + inserted.size() - removed));
  return noError;
}

// ---- Lists -------------------------------------------------------------------------------------

template <typename Record>
UserData listOf(Record& owner) {
  // The list is made on first request. If that fails, the error is reported, the record keeps a
  // null list and the next request tries again.
  if (!owner.userData) {
    UserData list = nullptr;
    reportMovieError(newUserData({}, false, &list));
    adoptUserData(asHandle(owner.self), owner.userData, list);
  }
  return owner.userData;
}

// The handle holds bare items from its first byte, without owner field.
ErrorCode newFromHandle(Handle items, UserData* out) {
  return out ? newUserData(bytesOf(items), false, out) : parameterError;
}

ErrorCode newList(UserData* out) { return newFromHandle(nullptr, out); }

ErrorCode disposeList(UserData list) {
  if (!list) return parameterError;
  DestroyHandle(list);
  return noError;
}

// Writes the items alone, without owner field or terminator, which is the form that newFromHandle
// takes.
ErrorCode putIntoHandle(UserData list, Handle items) {
  if (!list || !items) return parameterError;
  return setHandleContents(items, behindHeader(list).first(endOfItems(list) - userDataHeaderSize));
}

ErrorCode removePadBytes(UserData list) {
  if (bytesOf(list).size() < userDataHeaderSize) return parameterError;
  OwnedHandle plain;
  // Reads the list's items in the padded layout and builds a second list without the pad bytes.
  if (const ErrorCode error = newUserData(behindHeader(list), true, plain.place())) return error;
  // Only what lies behind the header is replaced, so the list keeps its handle and its owner. The
  // terminator comes along from the new list.
  return spliceHandle(list, userDataHeaderSize, behindHeader(list).size(), behindHeader(plain));
}

// ---- Items -------------------------------------------------------------------------------------

void* addressOfItem(UserData list, FourCharacterCode type, std::int32_t index) {
  // The address is that of the item's header, not of its data, and it points into the list's
  // block.
  const auto item = findItem(list, type, index);
  return item ? &bytesOf(list)[item->offset] : nullptr;
}

std::int32_t countItems(UserData list, FourCharacterCode type) {
  // The report does not end the call, which has no error code to return.
  if (!list) reportMovieError(parameterError);
  return static_cast<std::int32_t>(std::ranges::count(itemsOf(list), type, &Item::type));
}

FourCharacterCode nextType(UserData list, FourCharacterCode after) {
  if (!list) reportMovieError(parameterError);
  return nextAtomType(itemsOf(list), after);
}

// A null target only asks whether the item exists. Index 0 finds nothing here, while copyItemData
// and setItem take it for 1.
ErrorCode getItem(UserData list, Handle to, FourCharacterCode type, std::int32_t index) {
  const auto item = findItem(list, type, index);
  if (!item) return userDataNotFoundError;
  return to ? setHandleContents(to, item->payload) : noError;
}

ErrorCode copyItemData(UserData list, void* to, std::int32_t size, FourCharacterCode type,
                       std::int32_t index) {
  const auto item = findItem(list, type, index == 0 ? 1 : index);
  if (!item) return userDataNotFoundError;
  // Without a buffer the call only tells whether the item exists, and size is not looked at.
  if (!to) return noError;
  const Bytes data = item->payload;
  if (size == 0 || size != std::ssize(data)) return parameterError;  // kept: also for empty items
  std::memcpy(to, data.data(), data.size());
  return noError;
}

ErrorCode appendItem(UserData list, FourCharacterCode type, Bytes data) {
  // The size stored in the header includes the header: 5 bytes of data make an item of 13.
  std::vector<std::uint8_t> item(atomHeaderSize + data.size());
  BigEndianWriter out(item);
  out.bytes(storedAtomHeader(static_cast<std::uint32_t>(item.size()), type));
  out.bytes(data);
  // The item goes behind all others, so it gets the highest index of its type and no existing
  // index shifts.
  if (const ErrorCode error = spliceHandle(list, endOfItems(list), 0, item)) return error;
  markOwnerChanged(list);
  return noError;
}

ErrorCode addItem(UserData list, Handle data, FourCharacterCode type) {
  return list && data ? appendItem(list, type, bytesOf(data)) : parameterError;
}

ErrorCode setItem(UserData list, const void* data, std::int32_t size, FourCharacterCode type,
                  std::int32_t index) {
  // Null data is fine with size 0 and makes an empty item. A negative size must be stopped before
  // it is turned into the length of a span.
  if (size < 0 || (size > 0 && !data)) return parameterError;
  if (index == 0) index = 1;
  const Bytes bytes(static_cast<const std::uint8_t*>(data), size);
  if (const auto item = findItem(list, type, index))  // kept: it counts as no change of the owner
    return changeData(list, *item, item->payloadOffset(), item->payload.size(), bytes);
  // A missing item is added only as the first of its type. With one item present, index 2 is an
  // error and does not append a second.
  return list && index == 1 ? appendItem(list, type, bytes) : userDataNotFoundError;
}

ErrorCode removeItem(UserData list, FourCharacterCode type, std::int32_t index) {
  const auto item = findItem(list, type, index);
  if (!item) return userDataNotFoundError;
  // Header and data go together. Later items of the same type move down by one index, so removing
  // them all means removing index 1 repeatedly.
  if (const ErrorCode error = spliceHandle(list, item->offset, item->size(), {})) return error;
  markOwnerChanged(list);
  return noError;
}

// ---- Texts -------------------------------------------------------------------------------------

struct Text {
  // Kept with the text because changeData needs the item's place and old size to correct its
  // header.
  Item item;
  std::size_t offset, size;  // with its header
};

// Walks the texts inside one item and takes the first in the wanted language. The offset in the
// result counts from the start of the list, not of the item.
std::optional<Text> findText(UserData list, FourCharacterCode type, std::int32_t index,
                             std::int16_t language) {
  const auto item = findItem(list, type, index);
  if (!item) return std::nullopt;
  for (BigEndianReader in(item->payload); in.remaining() >= textHeaderSize;) {
    // Taken before the header is read, so it points at the text's length field. With data starting
    // at 16 and a first text of 5 characters, the second text is at 16 + 4 + 5 = 25.
    const std::size_t offset = item->payloadOffset() + in.position();
    const std::int16_t length = in.i16();
    const bool matches = in.i16() == language;
    // Checked before the match counts, so a text that runs past its item is not returned, and
    // nothing behind it can be located.
    if (length < 0 || static_cast<std::size_t>(length) > in.remaining()) break;
    if (matches) return Text{*item, offset, textHeaderSize + length};
    in.skip(length);
  }
  return std::nullopt;
}

void* addressOfText(UserData list, FourCharacterCode type, std::int32_t index,
                    std::int16_t language, void** entry) {
  const auto text = findText(list, type, index, language);
  // The entry gets the text with its 4 header bytes, while the return value is the item around it.
  giveOut(entry, text ? &bytesOf(list)[text->offset] : nullptr);
  return text ? &bytesOf(list)[text->item.offset] : nullptr;
}

ErrorCode copyText(UserData list, Handle to, FourCharacterCode type, std::int32_t index,
                   std::int16_t language) {
  const auto text = findText(list, type, index, language);
  if (!text) return userDataNotFoundError;
  if (!to) return parameterError;
  // Only the characters are copied, without length and language.
  return setHandleContents(
      to, bytesOf(list).subspan(text->offset + textHeaderSize, text->size - textHeaderSize));
}

ErrorCode removeText(UserData list, FourCharacterCode type, std::int32_t index,
                     std::int16_t language) {
  const auto text = findText(list, type, index, language);
  if (!text) return userDataNotFoundError;
  // Taking the last text out leaves an empty item in place, so the indexes of other items do not
  // change.
  if (const ErrorCode error = changeData(list, text->item, text->offset, text->size, {}))
    return error;
  markOwnerChanged(list);
  return noError;
}

ErrorCode addText(UserData list, Handle text, FourCharacterCode type, std::int32_t index,
                  std::int16_t language) {
  const Bytes characters = bytesOf(text);
  // The length is stored in 16 bits and findText reads it as signed, so 32767 is the longest text
  // it can find again.
  if (!list || !text || characters.size() > std::numeric_limits<std::int16_t>::max())
    return parameterError;
  std::vector<std::uint8_t> entry(textHeaderSize + characters.size());
  BigEndianWriter out(entry);
  out.u16(static_cast<std::uint16_t>(characters.size()));
  out.i16(language);
  out.bytes(characters);

  // A text in the same language is taken out first, so adding replaces it. Its item remains, even
  // if empty, and is found at the same index below.
  if (findText(list, type, index, language))
    if (const ErrorCode error = removeText(list, type, index, language)) return error;
  // Looked up after the removal, because that changed the item's size.
  const auto item = findItem(list, type, index);
  if (!item) return index == 1 ? appendItem(list, type, entry) : userDataNotFoundError;
  // The new text goes in front of the others in the item.
  if (const ErrorCode error = changeData(list, *item, item->payloadOffset(), 0, entry))
    return error;
  markOwnerChanged(list);
  return noError;
}

// copyItemData and copyText each stand behind two calls, so a change to either affects both.
constexpr Implementation operations[] = {
    answering<MovieGetUserData, listOf<MovieRecord>>(),
    answering<TrackGetUserData, listOf<TrackRecord>>(),
    answering<MediaGetUserData, listOf<MediaRecord>>(),
    reported<UserDataNew, newList>(),
    reported<UserDataNewFromHandle, newFromHandle>(),
    reported<UserDataPutIntoHandle, putIntoHandle>(),
    reported<UserDataDispose, disposeList>(),
    implements<UserDataRemovePadBytes, removePadBytes>(),
    implements<UserDataFindItem, addressOfItem>(),
    implements<UserDataCountItems, countItems>(),
    implements<UserDataGetNextType, nextType>(),
    reported<UserDataGetItem, getItem>(),
    implements<UserDataCopyItemData, copyItemData>(),
    reported<UserDataGetItemData, copyItemData>(),
    reported<UserDataAddItem, addItem>(),
    reported<UserDataSetItem, setItem>(),
    reported<UserDataRemoveItem, removeItem>(),
    implements<UserDataFindText, addressOfText>(),
    implements<UserDataCopyText, copyText>(),
    reported<UserDataGetText, copyText>(),
    reported<UserDataAddText, addText>(),
    reported<UserDataRemoveText, removeText>(),
};
const OperationList userDataOperations{operations};

}  // namespace

ErrorCode newUserData(Bytes items, bool padded, UserData* out) {
  // The zeroed header is a null owner.
  std::vector<std::uint8_t> list(userDataHeaderSize);
  for (std::size_t offset = 0; const auto item = atomAt(items, offset);) {
    const Bytes bytes = items.subspan(offset, item->size());
    list.insert(list.end(), bytes.begin(), bytes.end());
    // In the padded layout an item of 13 bytes takes up 14. The pad byte is stepped over and not
    // copied.
    offset = item->end() + (padded ? item->size() % 2 : 0);
  }
  // The added bytes are zero and form the terminator. One item of 13 bytes gives a list of 8 + 13
  // + 4 = 25.
  list.resize(list.size() + terminatorSize);
  return newHandleWith(list, out);
}

void adoptUserData(Handle owner, UserData& place, UserData list) {
  // Overwrites the owner the list had before, which copyUserData relies on, since its copy still
  // names the source's owner.
  if (list) std::memcpy(*list, &owner, sizeof owner);
  replaceHandle(place, list);
}

ErrorCode copyUserData(UserData source, Handle owner, UserData& place) {
  UserData copy = nullptr;
  // A null source leaves copy null, so the record ends up without a list. If copying fails, the
  // record's own list is not touched.
  if (source)
    if (const ErrorCode error = newHandleWith(bytesOf(source), &copy)) return error;
  adoptUserData(owner, place, copy);
  return noError;
}

}  // namespace lumenfold
