// Registers the run-length codec from the extension file that the build keeps in a folder apart.
#pragma once

#include <lumenfold/files.h>
#include <lumenfold/image_types.h>
#include <lumenfold/resources.h>
#include <lumenfold/run_length_codec.h>

#include <string>

#include "platform/system/modules.h"

namespace lumenfold {

inline void registerRunLengthCodec() {
  const ComponentDescription wanted{decompressorType, runLengthCodecType};
  if (CountMatchingComponents(&wanted) != 0) return;
  const std::string program = platform::GetModuleFileNameA(nullptr);
  const std::string path = program.substr(0, program.rfind('\\')) + "\\extensions\\RunLength.LFX";
  const ResourceFileRef before = CurrentResourceFileRef();
  const ResourceFileRef file = OpenResourceFileByName(CountedString(path));
  RegisterComponentResourceFile(file, registerGlobally);
  CloseResourceFile(file);
  SelectResourceFile(before);
}

}  // namespace lumenfold
