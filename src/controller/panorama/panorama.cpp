/*
 * Loads the extension library and switches the table that the entries are called through. The
 * table is replaced as a whole, with either the addresses from the library or the defaults, so the
 * two are not mixed. useCount lets loads nest: the first load opens the library and the last
 * release closes it.
 */
#include "controller/panorama/panorama.h"

#include <lumenfold/errors.h>

namespace lumenfold::panorama {
namespace {

constexpr const char* names[] = {
#define PANORAMA_ENTRY(name, ...) #name,
#include "controller/panorama/entries.inc"
#undef PANORAMA_ENTRY
};

const PanoramaEntryTable defaults = {
#define PANORAMA_ENTRY(name, answer, ...) platform::asProcedure(decltype(name)::standIn<answer>),
#include "controller/panorama/entries.inc"
#undef PANORAMA_ENTRY
};

platform::HMODULE extension = nullptr;
std::int32_t useCount = 0;

void unload() {
  // The defaults go in first, so that the table doesn't hold addresses in a library that has been
  // freed.
  ResetPanoramaEntries();
  if (extension) platform::FreeLibrary(std::exchange(extension, nullptr));
}

}  // namespace

PanoramaEntryTable entries = defaults;

void ResetPanoramaEntries() { entries = defaults; }

bool ResolvePanoramaEntries() {
  PanoramaEntryTable found = {};
  for (std::size_t index = 0; extension && index < entryCount; ++index)
    found[index] = platform::GetProcAddress(extension, names[index]);
  // Without an extension all the addresses stay null, which counts as incomplete and selects the
  // defaults.
  const bool isWhole = std::ranges::count(found, nullptr) == 0;
  entries = isWhole ? found : defaults;
  return isWhole;
}

ErrorCode LoadPanoramaExtension() {
  if (useCount == 0) {
    extension = platform::LoadLibraryA("LFVR.LFX");
    if (!ResolvePanoramaEntries()) {
      unload();
      return noPanoramaExtensionError;
    }
  }
  ++useCount;
  return noError;
}

ErrorCode ReleasePanoramaExtension() {
  // A release without a matching load does nothing.
  if (useCount > 0 && --useCount == 0) unload();
  return noError;
}

}  // namespace lumenfold::panorama
