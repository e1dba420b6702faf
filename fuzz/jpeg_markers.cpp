// JPEG files and their importer. Its walk over the markers ends, and asks for no byte beyond the
// file; drawing reads through a window, which knows where the file ends.

#include "codecs/importers/jpeg_markers.h"

#include <lumenfold/lumenfold.h>

#include <cstring>

#include "support/handles.h"
#include "worlds.h"

using namespace lumenfold;

static InstanceReference newImporter() {
  const ComponentDescription base = {graphicImporterType, graphicImporterType},
                             jpeg = {graphicImporterType, "jpeg"_4cc};
  RegisterComponentEntry(&base, ImportGraphicComponentDispatch, 0, nullptr, nullptr, nullptr);
  return OpenComponentInstance(
      RegisterComponentEntry(&jpeg, ImportJFIFComponentDispatch, 0, nullptr, nullptr, nullptr));
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  static const InstanceReference importer = newImporter();
  static DrawingPort* const world = newWorld(32, {0, 0, 40, 60});
  if (started < 0 || size == 0) return 0;
  WalkJpegMarkers(static_cast<std::uint32_t>(size),
                  [data](std::uint32_t offset, std::span<std::uint8_t> out) {
                    return std::memcpy(out.data(), data + offset, out.size()) != nullptr;
                  });
  const TestHandle file({reinterpret_cast<const char*>(data), size});
  GraphicImporterSetDataHandle(importer, file);
  GraphicImporterSetGraphicsWorld(importer, world, nullptr);
  GraphicImporterDraw(importer);
  return 0;
}
