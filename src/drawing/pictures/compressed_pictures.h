// What the image manager puts in for pictures with compressed images.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

struct CompressedPictureHook {
  using OpcodeProcedure = decltype(ColorDrawingProcRecord::pictureOpcode);
  OpcodeProcedure opcode;
  OpcodeProcedure otherOpcodes;  // given back: what its own procedure hands all others to
  ErrorCode (*startImageManager)();
};
inline CompressedPictureHook compressedPictureHook{};

}  // namespace lumenfold
