// What the movie layer does for sound media. A sound description's extensions are atoms behind its
// version 1 fields, up to its size.

#include <lumenfold/media.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/sound_channels.h>

#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "storage/atoms.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::int32_t firstExtension = sizeof(SoundDescriptionVersion1);

SoundDescription& fieldsOf(Handle description) {
  return *static_cast<SoundDescription*>(*description);
}

ErrorCode check(Handle description, FourCharacterCode type) {
  if (!description || type == 0) return parameterError;
  const std::ptrdiff_t length = std::ssize(bytesOf(description));
  if (length < std::ptrdiff_t{sizeof(SoundDescription)}) return badCodecDataError;
  return fieldsOf(description).size > length ? badCodecDataError : noError;
}

/// That there is none is no error.
ErrorCode findExtension(Handle description, FourCharacterCode type,
                        std::optional<StoredAtom>& found) {
  const auto bytes = bytesOf(description).first(std::max(fieldsOf(description).size, 0));
  for (std::size_t offset = firstExtension; offset < bytes.size() && !found;) {
    const auto atom = atomAt(bytes, offset);
    if (!atom) return badCodecDataError;
    if (atom->type == type) found = atom;
    offset = atom->end();
  }
  return noError;
}

ErrorCode getExtension(Handle description, Handle* out, FourCharacterCode type) {
  if (!out) return parameterError;
  std::optional<StoredAtom> found;
  ErrorCode error = check(description, type);
  if (!error && fieldsOf(description).version == 0) error = extensionNotFoundError;
  if (!error) error = findExtension(description, type, found);
  if (!error && found) {
    const LockedHandle locked(description);
    error = newHandleWith(found->payload, out);
  }
  if (error) *out = nullptr;
  return error;
}

ErrorCode removeExtension(Handle description, FourCharacterCode type) {
  if (const ErrorCode error = check(description, type)) return error;
  if (fieldsOf(description).version == 0) return noError;
  std::optional<StoredAtom> found;
  if (const ErrorCode error = findExtension(description, type, found); error || !found)
    return error;
  if (const ErrorCode error = spliceHandle(description, found->offset, found->size(), {}))
    return error;
  fieldsOf(description).size -= static_cast<std::int32_t>(found->size());
  return noError;
}

ErrorCode addExtension(Handle description, Handle data, FourCharacterCode type) {
  if (!data) return parameterError;
  // Until a walk has reached the end: the new one must be the one that is found.
  for (std::int32_t before = -1; before != GetHandleLength(description);) {
    before = GetHandleLength(description);
    if (const ErrorCode error = removeExtension(description, type)) return error;
  }
  const SoundDescription old = fieldsOf(description);
  const std::int32_t kept =
      old.version == 0 ? std::int32_t{sizeof old} : std::max<std::int32_t>(old.size, sizeof old);
  const std::int32_t offset = std::max(kept, firstExtension);
  const std::int64_t end = std::int64_t{offset} + atomHeaderSize + GetHandleLength(data);
  if (end > INT32_MAX) return memoryFullError;
  ResizeHandle(description, static_cast<std::int32_t>(end));
  if (const ErrorCode error = GetMemoryErrorWord()) return error;

  const std::span bytes = bytesOf(description);
  std::fill(bytes.begin() + kept, bytes.begin() + offset, 0);
  BigEndianWriter out(bytes.subspan(static_cast<std::size_t>(offset)));
  out.bytes(storedAtomHeader(static_cast<std::uint32_t>(end - offset), type));
  out.bytes(bytesOf(data));
  if (old.version == 0) fieldsOf(description).version = 1;
  fieldsOf(description).size = static_cast<std::int32_t>(end);
  return noError;
}

ErrorCode openChannelRetrying(SoundChannel** channel, std::int16_t synthesizer,
                              std::int32_t initialization, ChannelCallback callback) {
  constexpr Word secondTry = 1;
  const auto open = [=] {
    return NewSoundChannel(channel, synthesizer, static_cast<std::uint32_t>(initialization),
                           callback);
  };
  if (!open()) return noError;
  const Word before = GetManagerGlobalWord();
  SetManagerGlobalWord(before | secondTry);
  const ErrorCode error = open();
  SetManagerGlobalWord(before);
  return error;
}

constexpr Implementation operations[] = {
    implements<SoundDescriptionAddExtension, addExtension>(),
    implements<SoundDescriptionGetExtension, getExtension>(),
    implements<SoundDescriptionRemoveExtension, removeExtension>(),
    implements<SoundChannelOpenRetrying, openChannelRetrying>(),
};
const OperationList soundHelperOperations{operations};

}  // namespace
}  // namespace lumenfold
