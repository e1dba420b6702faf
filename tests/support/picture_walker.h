// An independent reader of recorded pictures: walks over the opcodes by their lengths alone.
#pragma once

#include <lumenfold/lumenfold.h>

#include <cstdint>
#include <stdexcept>
#include <string>
#include <vector>

// The constructor does the whole walk: step reads an opcode, dataSize works out how many bytes
// belong to it, and both go into the public list until opcode 0xFF ends it. The position at_ and
// the opcode width wide_ carry over from step to step, so one wrong length derails all that
// follows and mostly ends in an exception.
struct PictureOpcode {
  unsigned opcode;
  std::string data;
};

class PictureWalker {
 public:
  explicit PictureWalker(std::string bytes) : bytes_(std::move(bytes)) {
    // The first ten bytes are skipped unread.
    at_ = 10;
    while (opcodes.empty() || opcodes.back().opcode != 0xFF) step();
    if (at_ != bytes_.size()) throw std::runtime_error("bytes after the end of the picture");
  }

  std::vector<PictureOpcode> opcodes;

 private:
  unsigned number(std::size_t place, int size) const {
    unsigned value = 0;
    while (size-- > 0) value = value << 8 | static_cast<unsigned char>(bytes_.at(place++));
    return value;
  }

  void step() {
    // Two-byte opcodes start at even offsets. At 13 the byte there must be 0, and the opcode is
    // read from 14; at an even offset nothing is skipped.
    if (wide_ && at_ % 2 != 0 && bytes_.at(at_++) != 0)
      throw std::runtime_error("an opcode at an odd place");
    const unsigned opcode = number(at_, wide_ ? 2 : 1);
    at_ += wide_ ? 2 : 1;
    const std::size_t size = dataSize(opcode);
    if (at_ + size > bytes_.size()) throw std::runtime_error("data beyond the end");
    opcodes.push_back({opcode, bytes_.substr(at_, size)});
    at_ += size;
    // Bytes 00 11 02 FF from offset 10 are two one-byte opcodes, the second with two bytes of
    // data, so from 14 on opcodes are two bytes wide.
    if (opcode == 0x11) wide_ = opcodes.back().data.size() == 2;
  }

  std::size_t dataSize(unsigned opcode) const {
    // The entries of -1, for 0x01 and 0x11, are never used: the branches above the lookup catch
    // both.
    static constexpr signed char fixed[] = {
        0, -1, 8, 2, 1, 2, 4, 4, 2, 8, 8, 4, 4, 2, 4, 4,  // 0x00
        8, -1, 0, 0, 0, 2, 2, 0, 0, 0, 6, 6, 0, 6, 0, 6,  // 0x10
        8, 4,  6, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  // 0x20
    };
    if (opcode == 0x11) return bytes_.at(at_) == 1 ? 1 : 2;
    if (opcode >= 0x12 && opcode <= 0x14) return patternSize();
    if (opcode >= 0x28 && opcode <= 0x2B) {
      // Where the count byte of the text lies. For 0x28 with five characters the size is 4 + 1 + 5
      // = 10.
      const std::size_t place = opcode == 0x28 ? 4 : opcode == 0x2B ? 2 : 1;
      return place + 1 + number(at_ + place, 1);
    }
    if (opcode >= 0x2C && opcode <= 0x2F) return 2 + number(at_, 2);
    // This length word counts itself, unlike the one of 0x2C to 0x2F, so nothing is added.
    if (opcode == 0x01 || (opcode & 0xF8) == 0x70 || (opcode & 0xF8) == 0x80) return number(at_, 2);
    if (opcode < 0x30) return static_cast<std::size_t>(fixed[opcode]);
    // So 0x30 has 8 bytes, 0x38 none, 0x60 has 12 and 0x68 has 4.
    if (opcode < 0x70) return (opcode & 8 ? 0 : 8) + (opcode >= 0x60 ? 4 : 0);
    if (opcode == 0x9A || opcode == 0x9B) return 4 + bitsSize(at_ + 4, opcode & 1);
    if (opcode == 0xA0) return 2;
    if (opcode == 0xA1) return 4 + number(at_ + 2, 2);
    if (opcode == 0xFF) return 0;
    if (opcode == 0x0C00) return 24;
    if (opcode == 0x8200 || opcode == 0x8201) return 4 + number(at_, 4);
    throw std::runtime_error("an opcode that is not recorded: " + std::to_string(opcode));
  }

  std::size_t rowsEnd(std::size_t map, std::size_t rows) const {
    const unsigned rowBytes = number(map, 2) & 0x7FFF,
                   height = number(map + 6, 2) - number(map + 2, 2);
    const bool direct = number(map + 26, 2) == 16;
    if (rowBytes < 8 || (direct && number(map + 12, 2) == 1)) return rows + rowBytes * height;
    // Packed rows each carry their own length, in one byte up to 250 bytes a row and in two
    // beyond, so they have to be walked one by one.
    const int prefix = rowBytes <= 250 ? 1 : 2;
    // The mask makes up for reading signed edges as unsigned: top -10 reads as 65526, and 30 -
    // 65526 cut to 16 bits is 40 rows.
    for (unsigned i = 0; i < (height & 0xFFFF); ++i)
      rows += static_cast<std::size_t>(prefix) + number(rows, prefix);
    return rows;
  }
  std::size_t bitsSize(std::size_t map, bool masked) const {
    // The mask region, if there is one, starts with its own size in bytes, and the rows follow it.
    const std::size_t mask = map + 46 + 18;
    return rowsEnd(map, mask + (masked ? number(mask, 2) : 0)) - map;
  }
  std::size_t patternSize() const {
    if (number(at_, 2) == 2) return 16;
    const std::size_t map = at_ + 10, colors = map + 46;
    // The word at colors + 6 is the last index, not the count: with 1 there, two entries make a
    // table of 8 + 16 = 24 bytes.
    return rowsEnd(map, colors + 8 + 8 * (number(colors + 6, 2) + 1)) - at_;
  }

  std::string bytes_;
  std::size_t at_ = 0;
  bool wide_ = false;
};
