// Finds a frame's lines in data that is all there, or that a loading procedure brings in pieces.
#pragma once

#include <lumenfold/image_types.h>

#include "codecs/run_length/line_walk.h"

namespace lumenfold::run_length {

/// How far the reading of a frame has come. It lasts from band to band; the data pointer doesn't.
struct FramePlace {
  RowShape shape;
  int height;
  int nextLine, endLine;    // of the image: the coded lines that are still to come
  const std::uint8_t* end;  // of data that is all there
};

class FrameReader {
 public:
  /// `data` follows the reading. The size is that of the data or of one load; 0: not known.
  FrameReader(const std::uint8_t*& data, std::int32_t size, const DataLoadingProcRecord& loader,
              FramePlace& place)
      : data_(data), size_(std::max(size, 0)), loader_(loader), place_(place) {}

  /// Passes the atoms and the header. With `wantsMap` an image map is read in place of the frame,
  /// and the place gets its shape.
  ErrorCode open(FrameHeader& header, bool wantsMap = false);
  /// Passes the coded lines above this one.
  ErrorCode skipTo(int line);
  bool isAt(int line) const { return place_.nextLine == line && line < place_.endLine; }

  /// `walk` takes the next line out of its CodedBytes, and answers how that ended.
  template <typename Walk>
  ErrorCode readLine(Walk walk) {
    CodedBytes bytes{data_, place_.end};
    if (const ErrorCode error = loader_.procedure ? loadLine(bytes) : noError) return error;
    const LineEnd end = walk(bytes);
    return endLine(end, bytes.next);
  }
  /// After the image's last line: an error when another is coded.
  ErrorCode checkEnd();

 private:
  std::span<const std::uint8_t> headerBytes() const;
  ErrorCode pass(std::int64_t count);
  ErrorCode load(std::int64_t count, CodedBytes& loaded);
  ErrorCode loadLine(CodedBytes& loaded);
  ErrorCode endLine(LineEnd end, const std::uint8_t* next);

  const std::uint8_t*& data_;
  std::int32_t size_;
  DataLoadingProcRecord loader_;
  FramePlace& place_;
};

/// With the atoms before the frame.
ErrorCode measureFrame(const std::uint8_t* data, std::int32_t dataSize,
                       const DataLoadingProcRecord* loader, std::int32_t& size);

/// See searchLine. Only for 8 and 16 bits, or a frame with an image map.
ErrorCode hitTest(const RowShape& shape, int height, const std::uint8_t* data, std::int32_t size,
                  PointVH where, std::uint8_t& hit);

}  // namespace lumenfold::run_length
