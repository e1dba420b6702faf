// A second Cinepak reader, for sound frames: one pixel at a time, and no tiles.
#pragma once

#include <array>
#include <string>

#include "codecs/coded_bytes.h"
#include "support/test_images.h"

// Codebooks and samples live on from one read to the next, so frames must come in stream order,
// and a block that a frame leaves out keeps the pixels it had.
class PlainCinepak {
 public:
  struct Entry {
    std::array<int, 4> values{};
    int u = 0, v = 0;
    bool indexed = false;

    // Chroma is signed: y 100, u 10, v -20 give red 60, green 100 - (-30 >> 1) = 115 and blue 120.
    // Rounding is added after negative values have become 0.
    std::uint32_t colorOf(int y, int rounding = 0) const {
      const auto channel = [=](int x) { return std::max(x, 0) + rounding; };
      return lumenfold::rgbOf(channel(y + 2 * v), channel(y - ((u + 2 * v) >> 1)),
                              channel(y + 2 * u));
    }
  };
  /// Where a pixel has come from.
  struct Sample {
    Entry entry;
    int value = 0;
    bool v4 = false, drawn = false;
  };

  PlainCinepak(int width, int height) : width_(width), height_(height), samples_(width * height) {}

  void read(const Bytes& frame) {
    chunkIds.clear();
    entriesSent = blocksCoded = 0;
    std::size_t place = 10;
    for (int strip = 0, top = 0; strip < numberAt(frame, 8, 2); ++strip) {
      const std::size_t end = place + numberAt(frame, place + 1, 3);
      // Must run before this strip's chunks, which may replace just some entries of the books
      // taken over.
      if (strip > 0 && frame[0] == 0 && frame[place] == 0x11) books_[strip] = books_[strip - 1];
      const auto field = [&](int index) { return numberAt(frame, place + 4 + 2 * index, 2); };
      const int height = field(2) - field(0);
      // The vertical fields count from the end of the strips before, hence top; columns and rows
      // are in blocks of four pixels.
      const Area area{field(1), top + field(0), (field(3) - field(1)) / 4, height / 4};
      chunkIds.push_back(frame[place]);
      // A chunk's size includes its own four bytes of id and size, so it leads straight to the
      // next one.
      for (place += 12; place < end; place += numberAt(frame, place + 1, 3)) {
        const int id = frame[place];
        chunkIds.push_back(frame[place]);
        payload_.assign(&frame[place] + 4, &frame[place] + numberAt(frame, place + 1, 3));
        next_ = bitsLeft_ = 0;
        if (id >= 0x20 && id <= 0x27) readCodebook(id, books_[strip][id >> 1 & 1]);
        if (id >= 0x30 && id <= 0x32) readBlocks(id, books_[strip], area);
      }
      top += height;
    }
  }

  const Sample& at(int x, int y) const { return samples_.at(y * width_ + x); }

  /// Indices are grey levels without a palette.
  lumenfold::TestImage image(const std::vector<std::uint32_t>& palette = {}) const {
    return lumenfold::paintedImage(width_, height_, [&](int x, int y) {
      const Sample& sample = at(x, y);
      if (!sample.entry.indexed) return sample.entry.colorOf(sample.value);
      return palette.empty() ? 0x010101u * sample.value : palette.at(sample.value);
    });
  }

  // Of the last frame.
  Bytes chunkIds;
  int entriesSent = 0, blocksCoded = 0;

 private:
  using Book = std::array<Entry, 256>;
  struct Area {
    int left, top, columns, rows;
  };

  int byte() { return payload_.at(next_++); }
  // Flags come 32 at a time, high bit first, from wherever the bytes have got to. A new word is
  // fetched when the 32nd has been used, so flags and bytes interleave in the payload.
  bool bit() {
    if (bitsLeft_ == 0)
      for (; bitsLeft_ < 32; bitsLeft_ += 8) bits_ = bits_ << 8 | byte();
    return bits_ >> --bitsLeft_ & 1;
  }

  void readCodebook(int id, Book& book) {
    for (int i = 0; i < 256 && next_ < payload_.size(); ++i) {
      if ((id & 1) && !bit()) continue;
      // Braces evaluate left to right, so the bytes are taken in stream order.
      book[i] = {{byte(), byte(), byte(), byte()}, 0, 0, (id & 4) != 0};
      if (!(id & 4)) book[i].u = std::int8_t(byte()), book[i].v = std::int8_t(byte());
      ++entriesSent;
    }
  }

  void readBlocks(int id, const std::array<Book, 2>& books, const Area& area) {
    for (int block = 0; block < area.columns * area.rows; ++block) {
      if (id == 0x31 && !bit()) continue;
      ++blocksCoded;
      const bool v4 = id != 0x32 && bit();
      int indices[4];
      for (int i = 0; i < 4; ++i) indices[i] = v4 || i == 0 ? byte() : indices[0];
      for (int i = 0; i < 16; ++i) {
        // Pixel x 3, y 1 is in quarter 1: a V4 block takes value 3 of that quarter's entry,
        // another block value 1 of its single entry.
        const int x = i % 4, y = i / 4, quarter = y / 2 * 2 + x / 2;
        const Entry& entry = books[v4 ? 0 : 1][indices[quarter]];
        samples_.at((area.top + block / area.columns * 4 + y) * width_ + area.left +
                    block % area.columns * 4 +
                    x) = {entry, entry.values[v4 ? y % 2 * 2 + x % 2 : quarter], v4, true};
      }
    }
  }

  int width_, height_;
  std::vector<Sample> samples_;
  std::array<Book, 2> books_[3];
  Bytes payload_;
  std::size_t next_ = 0;
  std::uint32_t bits_ = 0;
  int bitsLeft_ = 0;
};
