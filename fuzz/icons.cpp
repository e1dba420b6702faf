// Icons come with clients' files: colour icons, and the members of families, which may have any
// length. The first bytes choose the kind, the size, how the icon looks, and whether it comes
// through a picture.

#include "drawing/icons/icons.h"

#include <lumenfold/lumenfold.h>

#include <algorithm>
#include <cstdlib>
#include <span>

#include "worlds.h"

using namespace lumenfold;

namespace {

using Bytes = std::span<const std::uint8_t>;

struct Request {
  Rectangle rect;
  std::int16_t alignment, transform;
};

constexpr Rectangle bounds{0, 0, 64, 64};

void drawColorIcon(Bytes data, const Request& request) {
  ColorIconRecord** icon = readColorIcon(data);
  if (!icon) return;
  DrawColorIcon(&request.rect, icon);
  PlotColorIconTransformed(&request.rect, request.alignment, request.transform, icon);
  DisposeColorIcon(icon);
}

/// Members of growing length; two bits of the transform's byte leave out some of them.
Handle sliceOf(FourCharacterCode type, Word data) {
  const Bytes& bytes = *reinterpret_cast<const Bytes*>(data);
  const auto place = std::ranges::find(iconFamilyTypes, type) - iconFamilyTypes;
  if (bytes.empty() || bytes[0] >> (place % 8) & 1) return nullptr;
  Handle member = nullptr;
  NewHandleFromBytes(bytes.data(), &member, static_cast<std::int32_t>(bytes.size()));
  return member;
}

void drawFamily(Bytes data, const Request& request) {
  IconCache** cache = nullptr;
  if (NewIconCache(&cache, sliceOf, reinterpret_cast<Word>(&data)) != noError) return;
  auto** family = reinterpret_cast<IconFamily**>(cache);
  LoadIconCache(&request.rect, request.alignment, request.transform, cache);
  PlotIconFamily(&request.rect, request.alignment, request.transform, family);
  PointInIconFamily({9, 9}, &request.rect, request.alignment, family);
  DisposeIconFamily(family, true);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static DrawingPort* const worlds[] = {newWorld(1, bounds), newWorld(4, bounds),
                                        newWorld(8, bounds), newWorld(32, bounds)};
  if (started < 0) std::abort();
  if (size < 6) return 0;
  SetCurrentPortAndDevice(worlds[data[0] & 3], nullptr);
  const Request request{
      {static_cast<std::int16_t>(data[0] >> 3), 3, static_cast<std::int16_t>(data[1] / 4),
       static_cast<std::int16_t>(data[2] / 4)},
      static_cast<std::int16_t>(data[3] & 15),
      static_cast<std::int16_t>(data[4] << 8 | data[5])};
  const Bytes rest{data + 6, size - 6};
  const bool records = data[3] & 16;
  RecordedPicture** const picture = records ? BeginPictureRecording(&bounds) : nullptr;
  (data[0] & 4 ? drawColorIcon : drawFamily)(rest, request);
  if (!records) return 0;
  EndPictureRecording();
  PlayPictureInRect(picture, &bounds);
  if (GetDrawingError() != noError) std::abort();
  DisposePicture(picture);
  return 0;
}
