// Direct access to the screen on behalf of a sequence. Accesses nest, for each sequence and thread
// by themselves: only the thread that has begun one can end it.
#pragma once

#include "imagecompression/sequences/sequence.h"

namespace lumenfold {

/// Nothing when the thread has none open, also not for a sequence that is gone.
ErrorCode endSequenceAccess(ImageSequence sequence);

/// At its end, whatever the thread has begun since is ended too.
class SequenceAccessScope {
 public:
  SequenceAccessScope();
  ~SequenceAccessScope();
  SequenceAccessScope(const SequenceAccessScope&) = delete;

  /// As BeginCodecScreenAccess.
  ErrorCode begin(Sequence& sequence, std::uint8_t flags);

 private:
  std::size_t openBefore_;
};

/// Whether the answer to a begin leaves the screen's pixels out of reach.
bool isFatalForAccess(ErrorCode answer);

/// The screen's pixels as a port with these bounds addresses them.
PixelMap pixelsOfDevice(GraphicsDevice** device, const Rectangle& portBounds);

/// A window's bounds tell only where the screen begins; codecs need to know where it ends too.
void widenToScreen(PixelMap&);

/// Keeps what BeginCodecScreenAccess compares the destination with.
void rememberVisiblePart(Sequence& sequence);

}  // namespace lumenfold
