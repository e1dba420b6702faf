// What the tests of the image manager share.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include "support/coded_films.h"
#include "support/plain_pixels.h"
#include "support/scarce_memory.h"
#include "support/test_codec.h"

using namespace lumenfold;

// The arguments run left, top, width, height, but the braces fill top, left, bottom, right:
// rectAt(10, 0, 40, 30) becomes {0, 10, 30, 50}. The sums are made as int and need the cast, since
// braces refuse to narrow; the edges must fit 16 bits.
inline Rectangle rectAt(int left, int top, int width, int height) {
  const auto narrow = [](int x) { return static_cast<std::int16_t>(x); };
  return {narrow(top), narrow(left), narrow(top + height), narrow(left + width)};
}

inline TransformMatrix matrixBetween(const Rectangle& from, const Rectangle& to) {
  TransformMatrix matrix;
  SetMatrixRectToRect(&matrix, &from, &to);
  return matrix;
}

inline PixelMap** mapOf(const plain::World& world) { return world.port()->color.map; }
inline TestImage imageOf(const plain::World& world) { return imageOf(**mapOf(world)); }

/// A compressed image.
struct Still {
  Still(PixelMap** source, FourCharacterCode type, std::int16_t depth = 0,
        const Rectangle* part = nullptr) {
    compress(source, type, depth, part);
  }
  // The pixels pass through a 32-bit world that lives only until the constructor returns; what
  // stays is the compressed copy in data.
  Still(const TestImage& image, FourCharacterCode type, std::int16_t depth = 24) {
    const ImageWorld source(32, image.width, image.height);
    storeImage(image, source.map());
    compress(source.handle(), type, depth, nullptr);
  }

  /// Into the current port.
  ErrorCode draw(const Rectangle& to, std::int16_t mode = sourceCopy,
                 ScanRegion** mask = nullptr) const {
    // The destination is looked up from the main device at each call. decoded counts on this being
    // the world it has just made.
    return DrawImageScaledToRect(data.data(), description, (*GetMainScreenDevice())->map, nullptr,
                                 &to, mode, mask);
  }
  ErrorCode draw(const TransformMatrix& matrix, PixelMap** matte = nullptr) const {
    return DrawImageWithMatrixAndMatte(data.data(), description, (*GetMainScreenDevice())->map,
                                       nullptr, &matrix, sourceCopy, nullptr, matte, nullptr,
                                       normalQuality, CodecChoiceAny, 0, nullptr, nullptr);
  }
  TestImage decoded() const {
    const plain::World world(32, rectAt(0, 0, description->width, description->height));
    // A failed draw is recorded but does not stop the test, so the image returned then shows
    // whatever the world holds.
    EXPECT_EQ(draw(world.pixels().bounds), noError);
    return imageOf(world);
  }

  TestDescription description;
  std::vector<std::uint8_t> data;

 private:
  void compress(PixelMap** source, FourCharacterCode type, std::int16_t depth,
                const Rectangle* part) {
    std::int32_t room = 0;
    // The estimate sets the size of the buffer, so part, depth, quality and type must be the same
    // here as in the compression below, or room may be too small.
    mustWork(EstimateMaxCompressedSize(source, part, depth, normalQuality, type, 0, &room));
    data.resize(static_cast<std::size_t>(room));
    mustWork(CompressStillImageWithOptions(source, part, depth, normalQuality, type, 0, nullptr, 0,
                                           room, nullptr, nullptr, description, data.data()));
    // Cuts the buffer from the estimate down to dataSize by moving in a new vector made from that
    // range.
    data = {data.begin(), data.begin() + description->dataSize};
  }
};

/// A sequence into the current port, for frames of the test codec unless it is told otherwise.
struct Playing : FramePlayer {
  using FramePlayer::FramePlayer;
  explicit Playing(const TestImage& image, CodecChoice codec = CodecChoiceAny)
      : FramePlayer(TestDescription(testCodecType, image.width, image.height), codec) {}

  void place(const Rectangle& from, const Rectangle& to) const {
    const TransformMatrix matrix = matrixBetween(from, to);
    SequenceSetSourceRect(sequence, &from);
    SequenceSetMatrix(sequence, &matrix);
  }
  using FramePlayer::show;
  // The frame's data are the pixels themselves, four bytes each: 80 by 60 pixels make 19,200
  // bytes.
  ErrorCode show(const TestImage& image, std::uint16_t flags = 0,
                 const CodecCompletionProc* completion = nullptr) const {
    return show(
        {reinterpret_cast<const std::uint8_t*>(image.pixels.data()), 4 * image.pixels.size()},
        flags, completion);
  }
  ImageSequence chain() const {
    ImageSequence chained = nullptr;
    SequenceRelation(sequence, &chained, chainedToSequence);
    return chained;
  }
};

/// Keeps what a completion procedure hears.
struct Reports {
  struct Report {
    ErrorCode result;
    std::uint16_t flags;
    friend bool operator==(const Report&, const Report&) = default;
  };
  std::vector<Report> heard;
  // A lambda without captures turns into a plain function pointer, so the object travels as a
  // Word. That address is fixed at construction: a copy's record would still add to the first
  // object's heard, and the object must outlive its pending completions.
  const CodecCompletionProc record{[](ErrorCode result, std::uint16_t flags, Word self) {
                                     fromWord<Reports*>(self)->heard.push_back({result, flags});
                                   },
                                   toWord(this)};
};
