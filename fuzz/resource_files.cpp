// Whole resource files through the public operations: everything is loaded, changed and written
// back, and the new file opens again. The file lies in memory, as an update waits for the disk.

#include <lumenfold/lumenfold.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

using namespace lumenfold;

// Writes the input as a resource fork, opens it, marks its resources as changed, updates the file
// and opens it once more. An input that doesn't open is accepted, but a file whose update reported
// no error has to open again. Both passes load the resources through loadAll, whose indexes run
// from the count down to 1.
static void loadAll(void (*use)(Handle)) {
  for (std::int16_t i = CountResourceTypesInCurrentFile(); i > 0; --i) {
    FourCharacterCode type;
    GetIndexedResourceTypeInCurrentFile(&type, i);
    for (std::int16_t j = CountResourcesOfTypeInCurrentFile(type); j > 0; --j)
      if (const Handle handle = LoadIndexedResourceInCurrentFile(type, j)) use(handle);
  }
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  // The process number keeps fuzzers that run side by side out of each other's files.
  static const std::string path = "/dev/shm/lumenfold-fuzz-" + std::to_string(getpid());
  static const std::string fork = path + ".#Res";
  std::ofstream(fork, std::ios::binary)
      .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));

  CountedString name(path);
  if (const ResourceFileRef file = OpenResourceFileByName(name); file != -1) {
    loadAll([](Handle handle) {
      SetResourceAttributes(handle, 0);
      MarkResourceChanged(handle);
    });
    // Keeps at most the changed bit, so that other attributes from the input don't influence the
    // update.
    SetResourceFileAttributes(file, GetResourceFileAttributes(file) & resourceFileChanged);
    UpdateResourceFile(file);
    // Asked before closing, which could replace the update's error with its own.
    const bool isWritten = LastResourceError() == noError;
    CloseResourceFile(file);
    if (isWritten) {
      const ResourceFileRef again = OpenResourceFileByName(name);
      if (again == -1) std::abort();
      loadAll([](Handle) {});
      CloseResourceFile(again);
    }
  }
  unlink(fork.c_str());
  return 0;
}
