// Collects a resource's data, big-endian.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace lumenfold::resource_compiler {

// Bytes are only ever added at the end, and the wider numbers are built from byte, high part
// first: word(0x1234) adds 0x12, then 0x34.
class ResourceData {
 public:
  std::size_t size() const { return bytes_.size(); }

  void byte(std::uint32_t value) { bytes_.push_back(static_cast<std::uint8_t>(value)); }
  void word(std::uint32_t value) {
    byte(value >> 8);
    byte(value);
  }
  void longWord(std::uint32_t value) {
    word(value >> 16);
    word(value);
  }
  void characters(std::string_view text) { bytes_.insert(bytes_.end(), text.begin(), text.end()); }
  // The length gets a single byte, so the text may have at most 255 characters.
  void countedText(std::string_view text) {
    byte(static_cast<std::uint32_t>(text.size()));
    characters(text);
  }
  void append(const ResourceData& other) {
    bytes_.insert(bytes_.end(), other.bytes_.begin(), other.bytes_.end());
  }
  void zeros(std::size_t count) { bytes_.resize(bytes_.size() + count); }
  // Adds one zero byte to an odd size: 5 becomes 6, 4 stays.
  void evenOut() { zeros(bytes_.size() % 2); }

  // Moves the bytes out, so ask for size() before.
  std::vector<std::uint8_t> take() { return std::move(bytes_); }

 private:
  std::vector<std::uint8_t> bytes_;
};

}  // namespace lumenfold::resource_compiler
