// Pictures of somebody else's making, images among their opcodes: streamed, trimmed, made small and
// rewritten. The size word, which no player looks at, chooses what is done.

#include <lumenfold/lumenfold.h>

#include <cstring>
#include <vector>

#include "platform/system/system.h"
#include "worlds.h"

using namespace lumenfold;

static constexpr Rectangle canvas{0, 0, 40, 60};

// In place of the platform's: a small machine, so that the ballast which makes memory scarce is
// small too. The leak checker reads all of it.
void platform::GlobalMemoryStatus(MEMORYSTATUS* status) { status->dwTotalPhys = 16 << 20; }

struct File {
  std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(pictureFileHeaderSize);
  std::int32_t position = 0;
};

static ErrorCode load(const std::uint8_t** data, std::int32_t count, Word refcon) {
  File& file = *fromWord<File*>(refcon);
  if (!data) {
    file.position = count;
  } else if (count == 0) {
    *reinterpret_cast<std::int32_t*>(data) = static_cast<std::int32_t>(file.bytes.size());
  } else {
    std::memcpy(const_cast<std::uint8_t*>(*data), file.bytes.data() + file.position,
                static_cast<std::size_t>(count));
    file.position += count;
  }
  return noError;
}

/// With so little memory the picture is not read whole, no image is huge, and a codec has to load
/// those of more than 32 KB in pieces.
static void stream(const std::uint8_t* data, std::size_t size) {
  File file;
  file.bytes.insert(file.bytes.end(), data, data + size);
  file.bytes.resize(file.bytes.size() + 40000);
  const DataLoadingProcRecord loading{load, toWord(&file)};
  void* const rest = AllocatePointer(GetFreeMemoryBytes() - 50'000);
  PlayPictureSource(nullptr, 0, &canvas, data[0], nullptr, &loading);
  DisposePointerBlock(rest);
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static DrawingPort* const world = newWorld(32, canvas);
  [[maybe_unused]] static const void* const ballast =
      AllocatePointer(GetFreeMemoryBytes() - 900'000);
  if (started < 0 || size < 10) return 0;
  SetCurrentPortAndDevice(world, nullptr);
  Handle bytes = nullptr;
  NewHandleFromBytes(data, &bytes, static_cast<std::int32_t>(size));
  const auto picture = reinterpret_cast<RecordedPicture**>(bytes),
             result = reinterpret_cast<RecordedPicture**>(AllocateHandle(0));
  switch (data[1] % 5) {
    case 0:
      stream(data, size);
      break;
    case 1:
      DrawPictureInsideRegion(picture, &canvas, world->visibleRegion, data[0], nullptr);
      break;
    case 2:
      BuildPictureThumbnail(picture, 0, result, nullptr);
      break;
    case 3:
      RecompressPicture(picture, result, 0, 0);
      break;
    default:
      RecompressPictureWithOptions(picture, result, 0, nullptr, 0, 0, data[0] & 1, nullptr,
                                   "yuv2"_4cc, 0);
  }
  DisposePicture(result);
  DisposePicture(picture);
  return 0;
}
