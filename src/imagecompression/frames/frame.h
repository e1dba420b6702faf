// One frame on its way to one device: what the steps of the frame engine share.
//
//   frame_engine.cpp    the clip, the codec, what has changed, the choice of a path, the report
//   preflight.cpp       asks the codec what it can do with this destination
//   direct_path.cpp     the codec draws into the destination
//   buffer_planning.cpp what kind of buffer it decodes into otherwise
//   buffered_path.cpp   band by band into that buffer, and from there to the destination
#pragma once

#include "imagecompression/sequences/progress.h"
#include "imagecompression/sequences/sequence.h"
#include "imagecompression/transfers/transfers.h"

namespace lumenfold {

struct FrameRequest {
  const PixelMap& destination;
  ScanRegion** clip;
  const std::uint8_t* data;
  ImageOperation operation;
  bool examinesOnly = false;  // everything is made ready, and nothing drawn
};

struct FrameResult {
  ErrorCode error = noError;
  bool reported = false;  // a codec has refused it with a report to its caller
  bool flushed = false;   // it needs a change that those before it were flushed for
};

/// The sequence's port and device are the current ones.
FrameResult drawFrame(Sequence& sequence, const FrameRequest& request);

struct Frame {
  Sequence& sequence;
  const FrameRequest& request;
  const LockedPixels& destination;
  ProgressRelayScope& progress;
  const PixelMap* matte = nullptr;
  const std::uint8_t* data = nullptr;  // from the transcoder, when there is one
  std::int32_t dataSize = 0;
  CodecCompletionProc completion{};  // for the codec that draws; empty when the caller waits
  ScanRegion** clip = nullptr;       // within the destination rectangle; null: all of it shows
  CodecChainEntry* codec = nullptr;
  std::uint16_t outFlags = 0;
  bool codecWillReport = false;
  FrameResult result;

  bool isScheduled() const { return request.operation.frameTime; }
  bool hasFlag(std::uint16_t any) const { return sequence.callFlags & any; }
  bool isComplex() const { return lumenfold::isComplex(sequence.matrix, sequence.matrixClass); }
  std::uint8_t scaleCode() const {
    return isComplex() ? 0 : scaleCodeOf(sequence.sourceRect, sequence.destinationRect);
  }
};

/// How a path has ended.
struct Attempt {
  ErrorCode error = noError;
  bool isCodecsFault = false;  // another one may do better
};

/// After these errors no other codec is tried.
constexpr Attempt afterBand(ErrorCode error) {
  return {error, error != noError && error != codecCancelledError && error != frameQueueError &&
                     error != codecAbortedError};
}

/// Such a codec serves only as a chained one, drawing the buffer that it has made.
inline bool makesOwnBuffer(const PreflightAnswer& answer) {
  return answer.can(codecCan::makeOwnBuffer) && answer.can(codecCan::wantScreen);
}

/// The whole frame, straight into the destination.
CodecDecompressParams destinationParams(Frame& frame);
ErrorCode preflight(Frame& frame);
/// With the frame's out flags and result kept up to date.
ErrorCode decodeBand(Frame& frame, CodecDecompressParams& params);

/// False when there is no memory for the mask bits that the direct path needs.
bool prepareClipForCodec(Frame& frame);
Attempt drawDirectly(Frame& frame);

/// The buffer is there afterwards, and its layout says how it is used.
ErrorCode planBuffer(Frame& frame);
Attempt drawThroughBuffer(Frame& frame);

/// Some lines of the image, where they lie in the buffer, and where they go.
struct Band {
  int startLine, stopLine;
  Rectangle inBuffer;                   // the part that is wanted
  Rectangle destination;                // the bounds of its image
  TransformMatrix matrix;               // from the one to the other
  ScanRegion** turnedPixels = nullptr;  // the only ones to transfer, if not all
};
Band bandOf(const Frame& frame, const BufferLayout& layout, int startLine, int stopLine);
/// The mode of the way from the buffer to the destination.
std::int16_t modeBehindBuffer(const Sequence& sequence, const BufferLayout& layout);

}  // namespace lumenfold
