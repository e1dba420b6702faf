// File locators come with movies. Whatever a handle holds, matching and updating it stay within it,
// and what an update writes is a sound locator.

#include <lumenfold/lumenfold.h>

#include <cstdlib>

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  Handle locator;
  if (NewHandleFromBytes(data, &locator, static_cast<std::int32_t>(size)) != noError) return 0;

  static const FileSpec base("C:\\no such folder\\movies\\base.mov");
  FileSpec found;
  std::uint8_t changed;
  ResolveFileLocator(&base, locator, &found, &changed);
  ResolveFileLocator(nullptr, locator, &found, &changed);
  CountedString path;
  GetFileLocatorInfo(locator, 0, path);

  static const FileSpec target("C:\\no such folder\\sound\\target.aif");
  if (UpdateFileLocator(&base, &target, locator, &changed) == noError) {
    if (GetFileLocatorInfo(locator, 0, path) != noError || path.view() != target.path())
      std::abort();
    if (UpdateFileLocator(&base, &target, locator, &changed) != noError || changed) std::abort();
  }
  DestroyHandle(locator);
  return 0;
}
