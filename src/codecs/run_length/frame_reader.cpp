/*
 * Walks a run-length frame from its atoms through the header to its lines, in memory or piece by
 * piece from a loader. open passes the atoms and fills the place; then skipTo and readLine take
 * one line after another, and endLine moves the line count on. In memory place_.end bounds the
 * reading, with a loader what the load brought. measureFrame adds up sizes without a reader, and
 * hitTest reads one line, of the image map where there is one.
 */
#include "codecs/run_length/frame_reader.h"

#include <limits>

#include "codecs/run_length/line_drawers.h"
#include "imagecompression/codec_support.h"

namespace lumenfold::run_length {
namespace {

// Flags share the word with the size: 0x8000000C belongs to an atom of 12 bytes.
std::uint32_t sizeAt(const std::uint8_t* word) {
  return loadBigEndian<std::uint32_t>(word) & sizeMask;
}

}  // namespace

/// Where nobody knows the data's size, the atom or frame that begins here is believed.
std::span<const std::uint8_t> FrameReader::headerBytes() const {
  if (place_.end) return {data_, place_.end};
  if (!loader_.procedure) return {data_, sizeAt(data_)};
  return {data_,
          static_cast<std::size_t>(size_ != 0 ? std::min(size_, fullHeaderSize) : fullHeaderSize)};
}

ErrorCode FrameReader::open(FrameHeader& header, bool wantsMap) {
  // With a loader the size is that of one load and doesn't tell where the data ends, so end stays
  // null.
  place_.end = size_ != 0 && !loader_.procedure ? data_ + size_ : nullptr;
  bool inMap = false;
  while (!inMap) {
    BigEndianReader in(headerBytes());
    const std::uint32_t word = in.u32(), size = word & sizeMask;
    if ((word >> 24 & atomFlag) == 0) break;
    // The size counts its own word. A size of 0 would keep the loop at the same atom.
    if (size < sizeWordSize) return badCodecDataError;
    inMap = wantsMap && size >= atomHeaderSize && in.u32() == imageMapType;
    if (inMap && size > headerBytes().size()) return badCodecDataError;
    if (inMap) place_.end = data_ + size;
    // An image map is entered behind its size and type, 8 bytes; another atom is passed whole.
    if (const ErrorCode error = pass(inMap ? atomHeaderSize : size)) return error;
    CodedBytes loaded;
    // The next turn looks at a header, which a loader has to bring first.
    if (const ErrorCode error = loader_.procedure ? load(fullHeaderSize, loaded) : noError)
      return error;
  }

  const auto bytes = headerBytes();
  const auto read = readFrameHeader(bytes, place_.height);
  if (!read) return badCodecDataError;
  header = *read;
  // Where the size wasn't known, the frame's own size bounds its lines from here on.
  if (!loader_.procedure) place_.end = bytes.data() + bytes.size();
  place_.nextLine = header.firstLine;
  place_.endLine = header.firstLine + header.lineCount;
  if (inMap) {
    // The map is a frame of its own shape. Its height becomes its last line's, as endLine refuses
    // lines beyond the height.
    place_.shape = {8, header.mapWidth != 0 ? header.mapWidth : place_.shape.width};
    place_.height = place_.endLine;
  }
  return pass(header.size);
}

ErrorCode FrameReader::pass(std::int64_t count) {
  if (!loader_.procedure) {
    if (place_.end && count > place_.end - data_) return badCodecDataError;
    data_ += count;
    return noError;
  }
  // With a buffer of 32 bytes, a count of 100 goes in loads of 32, 32, 32 and 4.
  for (CodedBytes loaded; count > 0; count -= loaded.left()) {
    if (const ErrorCode error = load(count, loaded)) return error;
    data_ = loaded.end;
  }
  return noError;
}

/// At most a buffer full.
ErrorCode FrameReader::load(std::int64_t count, CodedBytes& loaded) {
  const auto asked =
      static_cast<std::int32_t>(size_ != 0 ? std::min<std::int64_t>(count, size_) : count);
  if (const ErrorCode error = loadData(loader_, data_, asked)) return error;
  loaded = {data_, data_ + loadedBytes(loader_, data_, asked)};
  // A load that brings nothing has to fail, or pass would go on asking.
  return loaded.left() > 0 || asked == 0 ? noError : badCodecDataError;
}

/// Four bytes a unit hold nearly every line; the codes of a very long one come on top.
ErrorCode FrameReader::loadLine(CodedBytes& loaded) {
  constexpr int spare = 16;
  for (const int bytesOfUnit : {4, 8}) {
    // A line of 100 pixels at 16 bits asks for 416 bytes, then for 816.
    const int wanted = place_.shape.units() * bytesOfUnit + spare;
    if (const ErrorCode error = load(wanted, loaded)) return error;
    // The trial walks over a copy. A damaged line passes here too; the caller's own walk reports
    // it.
    if (CodedBytes line = loaded; skipLine(line, place_.shape) != LineEnd::cutShort) return noError;
    if (size_ != 0 && wanted > size_) return codecLoadingError;  // the buffer is too small for it
  }
  return badCodecDataError;
}

ErrorCode FrameReader::endLine(LineEnd end, const std::uint8_t* next) {
  // An early end pulls endLine up to the present line, so isAt turns false and skipTo stops
  // without an error.
  if (end == LineEnd::endOfData) {
    place_.endLine = place_.nextLine;
    return noError;
  }
  if (end != LineEnd::read || place_.nextLine >= place_.height) return badCodecDataError;
  data_ = next;
  ++place_.nextLine;
  return noError;
}

ErrorCode FrameReader::skipTo(int line) {
  while (place_.nextLine < std::min(line, place_.endLine))
    if (const ErrorCode error =
            readLine([&](CodedBytes& bytes) { return skipLine(bytes, place_.shape); }))
      return error;
  return noError;
}

ErrorCode FrameReader::checkEnd() { return skipTo(place_.endLine); }

ErrorCode measureFrame(const std::uint8_t* data, std::int32_t dataSize,
                       const DataLoadingProcRecord* loader, std::int32_t& size) {
  const bool loads = loader && loader->procedure;
  const auto asks = [&](const std::uint8_t** place, std::int32_t count) {
    return loader->procedure(place, count, loader->refcon) == noError;
  };
  // Without a known size the limit leaves room for one more 24-bit size, so that the sum still
  // fits in 32 bits.
  const std::int64_t limit =
      dataSize > 0 && !loads ? dataSize
                             : std::numeric_limits<std::int32_t>::max() - std::int64_t{sizeMask};
  for (std::int64_t atoms = 0; atoms + sizeWordSize <= limit;) {
    const auto next = static_cast<std::int32_t>(sizeAt(data));
    if ((*data & atomFlag) == 0) {
      // An atom of 12 bytes before a frame of 500 gives 512.
      size = static_cast<std::int32_t>(atoms + next);
      return noError;
    }
    atoms += next;
    if (next < sizeWordSize || atoms > limit) break;
    // The loader's last call brings the size word that the loop's next turn reads.
    if (!loads) {
      data += next;
    } else if (!asks(&data, 0) || !asks(nullptr, next) || !asks(&data, sizeWordSize)) {
      return codecLoadingError;
    }
  }
  return badCodecDataError;
}

ErrorCode hitTest(const RowShape& shape, int height, const std::uint8_t* data, std::int32_t size,
                  PointVH where, std::uint8_t& hit) {
  hit = 0;
  FramePlace place{shape, height};
  FrameReader reader(data, size, {}, place);
  FrameHeader header;
  if (const ErrorCode error = reader.open(header, true)) return error;
  if (where.v < place.nextLine || where.v >= place.endLine) return noError;
  // After open the shape is the map's where one was found, so an image of 4 bits with a map gets
  // through.
  if (place.shape.depth != 8 && place.shape.depth != 16) return codecUnsupportedError;
  if (const ErrorCode error = reader.skipTo(where.v)) return error;
  if (!reader.isAt(where.v)) return noError;
  return reader.readLine(
      [&](CodedBytes& bytes) { return searchLine(bytes, place.shape, where.h, hit); });
}

}  // namespace lumenfold::run_length
