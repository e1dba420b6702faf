// Pictures through the image manager and back:
//
//   FilmMaker maker("cvid"_4cc, 160, 120, {.temporalQuality = normalQuality});
//   const auto frame = maker.add(movingPicture(160, 120, 0));
//   FilmPlayer player(maker.description, pixelFormat::bgra);
//   player.show(frame);   // player.world.image() is what came back
#pragma once

#include <lumenfold/codec_search.h>
#include <lumenfold/image_sequences.h>
#include <lumenfold/memory.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/transfers.h>

#include <span>
#include <string>

#include "support/must_work.h"
#include "support/test_images.h"

namespace lumenfold {

/// A world whose pixels stay where they are; all their bits are 0 at first.
class ImageWorld {
 public:
  // The pixels are locked before they are cleared and stay locked for the life of the world. That
  // is what keeps the addresses from map() and bytes() valid between calls.
  ImageWorld(FourCharacterCode format, int width, int height)
      : bounds{0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)} {
    mustWork(NewOffscreenWorld(&port, format, &bounds, nullptr, nullptr, 0));
    LockOffscreenPixels(handle());
    std::ranges::fill(bytes(), 0);
  }
  ~ImageWorld() { DisposeOffscreenWorld(port); }
  ImageWorld(const ImageWorld&) = delete;

  PixelMap** handle() const { return GetOffscreenPixelMap(port); }
  PixelMap map() const { return **handle(); }
  std::span<std::uint8_t> bytes() const {
    // Whole rows, including any padding at their ends: 120 rows of 640 bytes make 76,800 bytes.
    return {map().base, static_cast<std::size_t>(map().bytesPerRow() * bounds.bottom)};
  }
  TestImage image() const { return imageOf(map()); }

  const Rectangle bounds;
  DrawingPort* port = nullptr;
};

struct FilmSettings {
  // By default the source has 32 bits a pixel, while the compressor is asked for a depth of 24.
  // The temporal quality starts at 0, so a test of frames that build on earlier ones has to raise
  // it.
  FourCharacterCode sourceFormat = 32;
  std::int16_t depth = 24;
  std::uint32_t spatialQuality = normalQuality, temporalQuality = 0;
};

class FilmMaker {
 public:
  FilmMaker(FourCharacterCode type, int width, int height, const FilmSettings& settings = {})
      : source(settings.sourceFormat, width, height) {
    // The description starts as an empty handle, and this call fills it. It is therefore of use to
    // a player as soon as the constructor is done.
    mustWork(BeginCompressionSequence(&sequence, source.handle(), nullptr, &source.bounds, nullptr,
                                      settings.depth, type, CodecChoiceAny, settings.spatialQuality,
                                      settings.temporalQuality, 0, nullptr,
                                      compressFlag::keepSourceAsPrevious, description));
    // The most that one frame may need with these settings. Each add() makes its buffer this
    // large, so the settings here must match those of the sequence.
    mustWork(EstimateMaxCompressedSize(source.handle(), &source.bounds, settings.depth,
                                       settings.spatialQuality, type, CodecChoiceAny, &room_));
  }
  ~FilmMaker() {
    // The sequence goes first, while the description and the source it was started with still
    // exist.
    DisposeImageSequence(sequence);
    DestroyHandle(asHandle(description));
  }

  /// Compresses what the source holds.
  std::vector<std::uint8_t> add() {
    // Compressed into a buffer of the largest size and then cut: with room for 60,000 bytes and a
    // frame of 2,500, the caller gets 2,500.
    std::vector<std::uint8_t> frame(room_);
    std::int32_t size = 0;
    // The flag has the source kept as the previous picture for the next frame, so frames depend on
    // the order in which they are added and should be shown in that order.
    mustWork(RunCompressionFrame(sequence, source.handle(), &source.bounds,
                                 compressFlag::keepSourceAsPrevious, frame.data(), &size,
                                 &similarity, nullptr));
    return {frame.begin(), frame.begin() + size};
  }
  /// For a source of 24 or 32 bits.
  std::vector<std::uint8_t> add(const TestImage& picture) {
    // Overwrites the source world, so a later add() without a picture compresses this one again.
    storeImage(picture, source.map());
    return add();
  }

  const ImageWorld source;
  ImageDescription** const description = reinterpret_cast<ImageDescription**>(AllocateHandle(0));
  ImageSequence sequence = nullptr;
  std::uint8_t similarity = 0;  // of the last frame

 private:
  std::int32_t room_ = 0;
};

/// A sequence into a port; null is the current one.
class FramePlayer {
 public:
  explicit FramePlayer(ImageDescription** description, CodecChoice codec = CodecChoiceAny,
                       DrawingPort* port = nullptr, const TransformMatrix& matrix = identityMatrix,
                       std::int16_t mode = sourceCopy) {
    mustWork(StartDecompressionSequence(&sequence, description, port, nullptr, nullptr, &matrix,
                                        mode, nullptr, 0, normalQuality, codec));
  }
  ~FramePlayer() { DisposeImageSequence(sequence); }
  FramePlayer(const FramePlayer&) = delete;

  // Returns the error instead of insisting on success, as the constructor does, so that a test can
  // also show damaged frames and look at the result.
  ErrorCode show(std::span<const std::uint8_t> frame, std::uint16_t flags = 0,
                 const CodecCompletionProc* completion = nullptr,
                 const FrameTimeRecord* when = nullptr) const {
    return RunDecompressionFrameWithParams(sequence, frame.data(),
                                           static_cast<std::int32_t>(frame.size()), flags,
                                           &outFlags, completion, when);
  }

  ImageSequence sequence = nullptr;
  // Mutable, because show() is const and still records the flags of each frame.
  mutable std::uint16_t outFlags = 0;  // of the last frame
};

/// There before the sequence that shows a film in it, and until after it.
struct FilmScreen {
  const ImageWorld world;
};

// The order of the bases matters: FilmScreen comes first, so its world exists when its port is
// passed to FramePlayer, and the sequence is disposed of before the world.
class FilmPlayer : public FilmScreen, public FramePlayer {
 public:
  // World and matrix use the same scale, so the picture fills the world. At half of fixedOne, a
  // film of 160 by 120 gets a world of 80 by 60.
  FilmPlayer(ImageDescription** description, FourCharacterCode format, FixedPoint scale = fixedOne,
             std::int16_t mode = sourceCopy)
      : FilmScreen{{format, (*description)->width * scale / fixedOne,
                    (*description)->height * scale / fixedOne}},
        FramePlayer(description, CodecChoiceAny, world.port,
                    {{{scale, 0, 0}, {0, scale, 0}, {0, 0, fractionOne}}}, mode) {}
};

}  // namespace lumenfold
