/*
 * Builds the frame in place, with next_ as the end of what is written. A chunk starts by reserving
 * its header, and endChunk() fills it in once the content stands behind it; so inner chunks are
 * closed before outer ones, and finish() comes last. Flag words work likewise: each is reserved
 * when its first bit is needed, and later bits go back into it while entries or indices follow
 * behind.
 */
#include "codecs/cinepak/frame_writer.h"

#include <algorithm>
#include <limits>

namespace lumenfold::cinepak {
namespace {

/// The nearest colour's index. `carried` takes its difference on to the entry's next pixel.
std::uint8_t matchPalette(std::span<const PaletteColor> palette, int y, int u, int v,
                          PaletteColor& carried) {
  const PaletteColor wanted{std::clamp(y + 2 * v + carried.red, 0, 255),
                            std::clamp(y - (2 * v + u) / 2 + carried.green, 0, 255),
                            std::clamp(y + 2 * u + carried.blue, 0, 255)};
  const PaletteColor* nearest = nullptr;
  int least = std::numeric_limits<int>::max();
  for (const PaletteColor& color : palette) {
    const int red = color.red - wanted.red, green = color.green - wanted.green,
              blue = color.blue - wanted.blue;
    // Of equal errors the first colour wins. With colours from 0 to 255 an error is at most
    // 195075, so a palette that is not empty always yields a match.
    if (const int error = red * red + green * green + blue * blue; error < least) {
      least = error, nearest = &color;
      carried = {red, green, blue};
    }
  }
  return static_cast<std::uint8_t>(nearest - palette.data());
}

}  // namespace

void FrameWriter::writeStrip(const StripTask& task, std::span<const BlockCoding> blocks,
                             const TrainedCodebook& v4, const TrainedCodebook& v1) {
  std::uint8_t* header = reserve(stripHeaderSize);
  storeBigEndian(header + 8, static_cast<std::uint16_t>(task.height));  // top and left are 0
  storeBigEndian(header + 10, static_cast<std::uint16_t>(task.width));
  writeCodebook(v4CodebookId, task, v4);
  writeCodebook(v1CodebookId, task, v1);
  writeVectors(task.inter(), blocks, v4.chosen.data(), v1.chosen.data());
  endChunk(header, stripId | (task.updates ? updateBit : 0));
}

std::size_t FrameWriter::finish(std::uint8_t flags, int width, int height, int stripCount) {
  endChunk(frame_, flags);
  BigEndianWriter out(frame_ + chunkHeaderSize, frameHeaderSize - chunkHeaderSize);
  for (const int field : {width, height, stripCount}) out.u16(static_cast<std::uint16_t>(field));
  return static_cast<std::size_t>(next_ - frame_);
}

void FrameWriter::writeCodebook(std::uint8_t id, const StripTask& task,
                                const TrainedCodebook& book) {
  std::uint8_t* header = reserve(chunkHeaderSize);
  flagCount_ = 0;
  for (std::size_t i = 0; i < codebookSize && book.sent.any(); ++i) {
    if (task.updates) writeFlag(book.sent[i]);
    // A whole codebook carries no mask, so its sent entries must run from the first without a gap:
    // the decoder numbers them by their place.
    if (book.sent[i]) writeEntry(book.entries[i], task.entryBytes);
  }
  endChunk(header, id | (task.updates ? updateBit : 0) | (task.entryBytes == 4 ? indexedBit : 0));
}

void FrameWriter::writeEntry(const Vector& entry, int entryBytes) {
  // Chroma is stored as a signed distance from 128: 118 becomes -10, the byte 246.
  const int u = entry.u - 128, v = entry.v - 128;
  PaletteColor carried{};
  for (const int y : {entry.y0, entry.y1, entry.y2, entry.y3})
    *next_++ =
        palette_.empty() ? static_cast<std::uint8_t>(y) : matchPalette(palette_, y, u, v, carried);
  if (entryBytes == 4) return;
  *next_++ = static_cast<std::uint8_t>(u);
  *next_++ = static_cast<std::uint8_t>(v);
}

void FrameWriter::writeVectors(bool inter, std::span<const BlockCoding> blocks,
                               const std::uint8_t* v4Indices, const std::uint8_t* v1Indices) {
  // A coded block of an inter frame has two flags; a key frame without V4 blocks has none, and its
  // blocks take one byte each.
  const bool flagged = inter || std::count(blocks.begin(), blocks.end(), BlockCoding::v4) != 0;
  std::uint8_t* header = reserve(chunkHeaderSize);
  flagCount_ = 0;
  for (const BlockCoding block : blocks) {
    if (inter) writeFlag(block != BlockCoding::skipped);
    if (block == BlockCoding::skipped) continue;
    if (flagged) writeFlag(block == BlockCoding::v4);
    if (block == BlockCoding::v4) {
      next_ = std::copy_n(v4Indices, 4, next_);
      // The index lists hold nothing for skipped blocks or those of the other kind, so each moves
      // on only with its own.
      v4Indices += 4;
    } else {
      *next_++ = *v1Indices++;
    }
  }
  // Pads the chunk to a multiple of 4: after 10 bytes, -10 & 3 adds 2.
  reserve((header - next_) & 3);
  endChunk(header, inter ? interVectorsId : flagged ? intraVectorsId : v1VectorsId);
}

void FrameWriter::writeFlag(bool set) {
  const unsigned place = flagCount_++ % 32;
  if (place == 0) flagWord_ = reserve(4);
  // Flags fill a word from its highest bit, byte by byte: place 9 is 0x40 in the second byte.
  if (set) flagWord_[place / 8] |= 0x80 >> place % 8;
}

/// The bytes are cleared.
std::uint8_t* FrameWriter::reserve(std::size_t bytes) {
  // writeFlag() only sets bits, so a flag word must start from zero.
  next_ = std::fill_n(next_, bytes, 0);
  return next_ - bytes;
}

void FrameWriter::endChunk(std::uint8_t* header, std::uint8_t id) const {
  storeBigEndian(header, std::uint32_t{id} << 24 | static_cast<std::uint32_t>(next_ - header));
}

}  // namespace lumenfold::cinepak
