// An AIFF or AIFC file is parsed, and what follows its header converted by that description, into
// just the room that the converter names.

#include <lumenfold/lumenfold.h>

#include <cstdlib>

#include "support/plain_sound.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(0);
  static const TemporaryFolder folder;
  if (started < 0) std::abort();
  folder.write("sound", {data, data + size});
  const FileSpec spec = folder.spec("sound");
  FileReference file = 0;
  if (OpenFileSpecDataFork(&spec, FilePermission::read, &file) != noError) {
    if (size == 0 || data[0] != 0) std::abort();
    return 0;  // it looks like a damaged container of forks
  }
  SoundBufferDescription sound;
  std::uint32_t packets = 0, offset = 0, inputBytes = 0, room = 0;
  const ErrorCode error = ParseAIFFHeader(file, &sound, &packets, &offset);
  CloseFileRef(file);
  if (error || offset >= size) return 0;

  TestConverter converter(sound, soundFormat(littleEndianSound, 2));
  const auto wanted = static_cast<std::uint32_t>(size - offset);
  if (converter.error ||
      GetSoundConverterBufferSizes(converter, wanted, &packets, &inputBytes, &room))
    return 0;
  if (inputBytes > wanted) std::abort();
  converter.convert<std::uint8_t>(SoundBytes(data + offset, data + offset + inputBytes), packets,
                                  room);
  return 0;
}
