// Image descriptions come with movies and pictures. Whatever one holds, an extension that is added
// to it is found again, and a sequence draws uncompressed data by it without leaving that data.

#include <lumenfold/lumenfold.h>

#include <vector>

#include "worlds.h"

using namespace lumenfold;

// Takes the input as an image description in a handle, fetches its colour table, draws with it,
// then adds, lists and removes extensions. Drawing comes before the extension work, because that
// work ends by emptying the description of extensions. A broken expectation aborts the process.
static void require(bool holds) {
  if (!holds) std::abort();
}

static std::int32_t countOf(ImageDescription** description, FourCharacterCode type) {
  std::int32_t count = 0;
  CountDescriptionExtensions(description, type, &count);
  return count;
}

// Type 0 stands for extensions of all types here. A refused addition ends the test quietly; after
// an accepted one the counts have to come out right.
static void changeExtensions(ImageDescription** description) {
  constexpr FourCharacterCode added = "fuzz"_4cc;
  const std::int32_t before = countOf(description, 0);
  Handle data = AllocateClearedHandle(3);
  const ErrorCode error = AddDescriptionExtension(description, data, added);
  DestroyHandle(data);
  if (error != noError) return;
  require(SetDescriptionColorTable(description, nullptr) == noError);
  require(countOf(description, 0) == before + 1);
  // The input may already hold extensions of this type, so the new one is sought at the index
  // equal to their count, and must have its three bytes.
  require(CopyDescriptionExtension(description, &data, added, countOf(description, added)) == 0);
  require(GetHandleLength(data) == 3);
  DestroyHandle(data);
  FourCharacterCode type = 0;
  for (int i = 0; i <= before; ++i) NextDescriptionExtensionType(description, &type);
  // Index 1 is removed each time, as the rest move up. With before = 2 there are three extensions,
  // and i runs over 0, 1 and 2.
  for (int i = 0; i <= before; ++i) require(RemoveDescriptionExtension(description, 0, 1) == 0);
  require(countOf(description, 0) == 0);
}

// The bits of way are independent choices: 13 takes the second world (13 & 3 = 1), scales because
// of bit 4, and by a third instead of double because of bit 8.
static void draw(ImageDescription** description, std::uint8_t way) {
  static constexpr Rectangle bounds{0, 0, 24, 24};
  static DrawingPort* const worlds[] = {newWorld(1, bounds), newWorld(4, bounds),
                                        newWorld(8, bounds), newWorld(pixelFormat::bgra, bounds)};
  static const std::vector<std::uint8_t> data(4096, 0xC7);
  if ((*description)->width > 200 || (*description)->height > 200) return;  // only slower
  TransformMatrix matrix = identityMatrix;
  if (way & 4) ScaleMatrixAbout(&matrix, way & 8 ? fixedOne / 3 : 2 * fixedOne, fixedOne / 2, 0, 0);
  if (way & 16) RotateMatrixAbout(&matrix, 40 * fixedOne, 5 * fixedOne, 5 * fixedOne);
  const Rectangle part{-2, 3, 9, 300};
  ImageSequence sequence = nullptr;
  if (StartDecompressionSequence(&sequence, description, worlds[way & 3], nullptr,
                                 way & 32 ? &part : nullptr, &matrix, way & ditherCopy, nullptr, 0,
                                 normalQuality, CodecChoiceAny) != noError)
    return;
  std::uint8_t accepted = 0;
  SequenceAcceptsDescription(sequence, description, &accepted);
  RunDecompressionFrame(sequence, data.data(), static_cast<std::int32_t>(data.size()),
                        way & 128 ? frameFlag::useBuffer : 0, nullptr, nullptr);
  DisposeImageSequence(sequence);
}

/// The first byte says how it is drawn; the rest is a description as it is in memory.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  require(started >= 0);
  Handle handle = nullptr;
  if (size < 2 || NewHandleFromBytes(data + 1, &handle, static_cast<std::int32_t>(size - 1)) != 0)
    return 0;
  auto** const description = reinterpret_cast<ImageDescription**>(handle);
  ColorLookupTable** colors = nullptr;
  if (GetDescriptionColorTable(description, &colors) == noError && colors)
    DisposeColorTable(colors);
  // The leading byte is not part of the description, so only a greater size fills the whole
  // structure, whose width and height are read first.
  if (size > sizeof(ImageDescription)) draw(description, data[0]);
  changeExtensions(description);
  DestroyHandle(handle);
  return 0;
}
