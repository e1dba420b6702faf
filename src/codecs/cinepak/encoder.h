// Compresses the frames of one Cinepak stream, in their order:
//
//   Encoder encoder;
//   std::vector<std::uint8_t> frame(largestFrameSize(width, height));
//   const FrameTask task{.source = pixels, .width = width, .height = height};
//   frame.resize(encoder.encode(task, frame.data()).size);
#pragma once

#include "codecs/cinepak/frame_writer.h"

namespace lumenfold::cinepak {

struct DataRate {
  std::int32_t bytesPerSecond;
  std::int32_t overrun;        // bytes by which the frames so far exceed the rate
  std::int32_t frameDuration;  // milliseconds
  std::int32_t keyFrameRate;
  bool firstFrame;
};

/// Progress is told for each strip: it opens, takes steps and closes. An answer to a step that is
/// not 0 stops the frame.
struct StripProgress {
  enum class Event { opens, advances, closes };
  std::function<int(Event, int steps, int ofSteps)> report;
};

struct FrameTask {
  ArgbPixels source, previous;
  int width, height;   // whole blocks, at least one
  bool inter = false;  // builds on the frame before; blocks are skipped if `previous` is given
  int quality = 512;   // sets the frame's size where there is no data rate
  std::optional<DataRate> rate;
  bool chroma = true;                     // else entries are grey levels or indices
  std::span<const PaletteColor> palette;  // for indices
  StripProgress progress;
};

struct EncodedFrame {
  std::size_t size = 0;
  bool inter = false;  // an inter frame that shows a new scene is made a key frame
  int similarity = 0;  // of an inter frame: 1 to 256
  int stopped = 0;     // what progress answered; there is no frame then
};

std::int64_t largestFrameSize(int width, int height);

class Encoder {
 public:
  EncodedFrame encode(FrameTask task, std::uint8_t* frame);

 private:
  struct CodedFrame : EncodedFrame {
    std::int64_t activity = 0;
  };

  CodedFrame encodeStrips(const FrameTask& task, std::uint8_t* frame);
  bool showsNewScene(const FrameTask& task, std::int64_t activitySum);

  std::array<HeldCodebooks, mostStrips> held_;
  int spatialQuality_ = 0;  // that the last frames reached
  std::int64_t framesSinceKey_ = 0;
  std::optional<std::int64_t> lastActivity_;
};

}  // namespace lumenfold::cinepak
