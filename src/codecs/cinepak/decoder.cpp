/*
 * Decodes a frame in two passes over the same bytes. The first takes the strips' codebooks into
 * books_; the second looks the strips' blocks up there and draws them, and runs only if the first
 * succeeded. Each pass has its own ChunkWalk, which must be asked for strip, codebooks and vectors
 * in stream order. books_ lives on between frames, since an update changes only some entries.
 */
#include "codecs/cinepak/decoder.h"

#include <optional>

#include "codecs/cinepak/block_loops.h"

namespace lumenfold::cinepak {
namespace {

struct Chunk {
  std::uint8_t id;
  std::span<const std::uint8_t> payload;
};

struct Strip {
  bool updates;
  Rectangle bounds;
  std::size_t end;  // in the frame
};

/// Goes through a frame's chunks. It steps into strips and over everything else.
class ChunkWalk {
 public:
  explicit ChunkWalk(std::span<const std::uint8_t> frame) : frame_(frame) {}

  std::optional<Strip> nextStrip() {
    const auto chunk = next(frame_.size(), [](int id) { return (id & ~updateBit) == stripId; });
    if (!chunk) return {};
    BigEndianReader in(chunk->payload);
    const Strip strip{
        (chunk->id & updateBit) != 0, {in.i16(), in.i16(), in.i16(), in.i16()}, place_};
    if (in.failed()) return {};
    // next() has already gone to the strip's end, kept as `end`; going back by the unread rest
    // leads to the strip's first chunk. A strip of 100 bytes at 10 moves place_ to 110, then back
    // by 88 to 22.
    place_ -= in.remaining();
    return strip;
  }
  std::optional<Chunk> nextCodebook(const Strip& strip) {
    return next(strip.end, [](int id) { return id >= v4CodebookId && id < v4CodebookId + 8; });
  }
  std::optional<Chunk> nextVectors(const Strip& strip) {
    return next(strip.end, [](int id) { return id >= intraVectorsId && id <= v1VectorsId; });
  }

 private:
  std::optional<Chunk> next(std::size_t end, bool (*wanted)(int id)) {
    // The first test also guards the subtraction: a frame whose size field says less than 10
    // starts with place_ beyond its end.
    while (place_ < end && frame_.size() - place_ >= chunkHeaderSize) {
      const auto rest = frame_.subspan(place_);
      const std::size_t size = sizeAt(rest.data());
      // A size of 0 would keep the walk on the same chunk for good.
      if (size < chunkHeaderSize || size > rest.size()) break;
      place_ += size;
      if (wanted(rest[0])) return Chunk{rest[0], rest.first(size).subspan(chunkHeaderSize)};
    }
    return {};
  }

  std::span<const std::uint8_t> frame_;
  std::size_t place_ = frameHeaderSize;
};

bool isV4(const Chunk& codebook) {
  return (codebook.id & ~(updateBit | indexedBit)) == v4CodebookId;
}

/// A strip may lack its V4 codebook, but not the V1 codebook behind it.
bool readStripCodebooks(ChunkWalk& walk, const Strip& strip, StripCodebooks& books,
                        ColorTranslation translation) {
  const auto takeIn = [&](const Chunk& chunk, Codebook& book) {
    // A whole codebook in an updating strip, or the reverse, fails the frame before anything is
    // drawn.
    if (((chunk.id & updateBit) != 0) != strip.updates) return false;
    book.update(chunk.id, chunk.payload, translation);
    return true;
  };
  auto chunk = walk.nextCodebook(strip);
  if (chunk && isV4(*chunk)) {
    if (!takeIn(*chunk, books.v4)) return false;
    chunk = walk.nextCodebook(strip);
  }
  // A second V4 chunk here is accepted unread, and v1 stays as it was.
  return chunk && (isV4(*chunk) || takeIn(*chunk, books.v1));
}

}  // namespace

void Decoder::decode(std::span<const std::uint8_t> frame, const PixelStyle& style,
                     ColorTranslation translation, const PixelArea& area) {
  if (frame.size() < frameHeaderSize || frame[0] > updatesFrameBefore) return;
  if (bytesPerPixel(style.format) == 0) return;
  const int stripCount = std::min<int>(loadBigEndian<std::uint16_t>(&frame[8]), mostStrips);
  // Bytes behind the frame's own size are cut off; a size beyond the data changes nothing.
  frame = frame.first(std::min<std::size_t>(frame.size(), sizeAt(frame.data())));
  if (readCodebooks(frame, stripCount, style, translation))
    drawStrips(frame, stripCount, style, area);
}

bool Decoder::readCodebooks(std::span<const std::uint8_t> frame, int stripCount,
                            const PixelStyle& style, ColorTranslation translation) {
  ChunkWalk walk(frame);
  for (int index = 0; index < stripCount; ++index) {
    const auto strip = walk.nextStrip();
    if (!strip) return false;
    StripCodebooks& books = books_[index];
    // Copied before the strip's own chunks are read, so that they change the codebooks of the
    // strip above. Under updatesFrameBefore, books_[index] goes on from the last frame.
    if (index > 0 && strip->updates && frame[0] == updatesStripAbove) books = books_[index - 1];
    books.v4.setStyle(style, translation);
    books.v1.setStyle(style, translation);
    if (!readStripCodebooks(walk, *strip, books, translation)) return false;
  }
  return true;
}

void Decoder::drawStrips(std::span<const std::uint8_t> frame, int stripCount,
                         const PixelStyle& style, const PixelArea& area) const {
  ChunkWalk walk(frame);
  // Strips may each count their rows from 0: two with bounds from 0 to 120 are drawn one below the
  // other.
  int rowsAbove = 0;
  for (int index = 0; index < stripCount; ++index) {
    const auto strip = walk.nextStrip();
    const auto vectors = strip ? walk.nextVectors(*strip) : std::nullopt;
    if (!vectors) return;
    const Rectangle& bounds = strip->bounds;
    const int height = bounds.bottom - bounds.top;
    drawStrip({.left = scaled(bounds.left, style.scale),
               .top = rowsAbove + scaled(bounds.top, style.scale),
               .columns = (bounds.right - bounds.left) / blockSide,
               .rows = height / blockSide,
               .vectorsId = vectors->id,
               .vectors = vectors->payload},
              books_[index], style, area);
    rowsAbove += scaled(height, style.scale);
  }
}

}  // namespace lumenfold::cinepak
