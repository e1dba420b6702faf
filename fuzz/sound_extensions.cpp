// A sound description comes from a movie's file, with any size and any extensions.

#include <lumenfold/lumenfold.h>

#include <cstdlib>

using namespace lumenfold;

// Takes the input as a sound description, removes one kind of extension and adds another of three
// bytes. The description may be too damaged for adding to succeed.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  [[maybe_unused]] static const auto started = LibraryInitialize(startWithoutSound);
  Handle description = nullptr, added = nullptr, found = nullptr;
  NewHandleFromBytes(data, &description, static_cast<std::int32_t>(size));
  NewHandleFromBytes("abc", &added, 3);
  SoundDescriptionRemoveExtension(description, "more"_4cc);
  // A refusal is accepted, but after a success the extension has to be found again.
  if (SoundDescriptionAddExtension(description, added, "wave"_4cc) == noError) {
    SoundDescriptionGetExtension(description, &found, "wave"_4cc);
    if (!found) std::abort();
  }
  for (const Handle handle : {description, added, found}) DestroyHandle(handle);
  return 0;
}
