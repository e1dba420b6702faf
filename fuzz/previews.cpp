// The same bytes as a file's atoms, as its preview note and as its old list of previews: the
// preview is looked for, and then removed.

#include <lumenfold/lumenfold.h>

#include "imagecompression/previews/file_preview.h"
#include "support/handles.h"
#include "support/temporary_folder.h"

using namespace lumenfold;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) return 0;
  const TemporaryFolder folder;
  const std::string bytes(data, data + size);
  folder.write("film.mov", bytes);
  const FileSpec spec = folder.spec("film.mov");
  CreateResourceFileFromSpec(&spec, 0, 0, 0);
  const ResourceFileRef file = OpenResourceFileFromSpec(&spec, FilePermission::readWrite);
  for (const FourCharacterCode type : {"pnot"_4cc, "PRVL"_4cc})
    AddResourceToCurrentFile(newHandle(bytes), type, 0, CountedString(""));
  FilePreview preview{.file = spec};
  FindFilePreview(preview);
  preview = {};
  StoreFilePreview(file, 0, nullptr);
  CloseResourceFile(file);
  return 0;
}
