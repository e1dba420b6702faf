// Compressed images in pictures: the image manager's procedure comes before the standard one for
// picture opcodes.

#include "drawing/pictures/compressed_pictures.h"

#include <lumenfold/startup.h>

#include "drawing/ports/drawing_state.h"
#include "frame/operations.h"

namespace lumenfold {
namespace {

ErrorCode installCompressedPictureHook() {
  auto& standard = drawingState().procedures.pictureOpcode;
  CompressedPictureHook& hook = compressedPictureHook;
  if (hook.opcode && standard != hook.opcode) {
    hook.otherOpcodes = standard;
    standard = hook.opcode;
  }
  return hook.startImageManager ? hook.startImageManager() : noError;
}

constexpr Implementation operations[] = {
    implements<InstallCompressedPictureHook, installCompressedPictureHook>(),
};
const OperationList compressedPictureOperations{operations};

}  // namespace
}  // namespace lumenfold
