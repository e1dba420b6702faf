// The decoder's way from the start of an image or field to its entropy-coded data.

#include "codecs/jpeg/decoder.h"

namespace lumenfold::jpeg {

static std::vector<std::uint8_t> componentIds(const Frame& frame) {
  std::vector<std::uint8_t> ids;
  for (const Component& each : frame.components) ids.push_back(static_cast<std::uint8_t>(each.id));
  return ids;
}

Decoder::Decoder(Wrapping wrapping, const StandardTables& standard, NewBlocks newBlocks)
    : wrapping_(wrapping), standard_(standard), newBlocks_(std::move(newBlocks)) {
  useStandardQuantisers();
}

void Decoder::useStandardQuantisers() {
  constexpr int normalQuality = 512;
  for (const int slot : {0, 1})
    tables_.quantisers[slot] = scaledForTransform(standard_.quantisers(slot, normalQuality));
}

void Decoder::beginSample(Source source) {
  endImage();
  in_ = std::move(source);
}

void Decoder::endImage() {
  frame_ = {};
  stored_ = {};
}

ErrorCode Decoder::readHeaders() {
  endImage();
  field_.reset();
  colors_ = {};
  fieldStart_ = in_.position();
  restartInterval_ = nextMcuRow_ = 0;
  if (wrapping_ == Wrapping::motionB)
    readMotionBHeaders();
  else if (wrapping_ == Wrapping::avr)
    readAvrHeaders();
  else
    readInterchangeHeaders();
  if (colors_.tellRgb(componentIds(frame_))) in_.fail();
  ErrorCode error = in_.error();
  if (!error && frame_.progressive) error = readProgressiveScans();
  if (error) endImage();
  beginScan();
  return error;
}

void Decoder::goToNextField() {
  if (wrapping_ != Wrapping::avr) return in_.seek(fieldStart_ + (field_ ? field_->nextField : 0));
  for (int code = 0; !marker::isRestart(code) && code != marker::endOfImage && !in_.error();)
    code = in_.nextMarker();
}

void Decoder::readInterchangeHeaders() {
  if (const auto first = in_.peek(1); !first.empty() && first[0] == marker::startOfScan) in_.fail();
  SeenTables seen;
  while (!in_.error()) {
    const int code = in_.nextMarker();
    if (code == marker::baselineFrame) {
      readFrameHeader(in_, tables_, frame_);
    } else if (code == marker::progressiveFrame && wrapping_ == Wrapping::interchange) {
      frame_.progressive = true;
      return readFrameHeader(in_, tables_, frame_);
    } else if (code == marker::startOfScan) {
      readSharedTables(seen, false);
      return readBaselineScanHeader();
    } else if (code != marker::startOfImage && code != marker::endOfImage &&
               code != marker::temporary && !readOtherSegment(code, seen)) {
      in_.fail();
    }
  }
}

/// What may stand before any scan; false for another marker.
bool Decoder::readOtherSegment(int code, SeenTables& seen) {
  if (code == marker::quantTables) {
    readQuantTables(in_, tables_);
    seen.quant = true;
  } else if (code == marker::huffmanTables) {
    readHuffmanTables(in_, tables_);
    seen.huffman = true;
  } else if (code == marker::restartInterval) {
    if (in_.number(2) < 2) in_.fail();
    restartInterval_ = static_cast<int>(in_.number(2));
  } else if (code == marker::lineCount) {
    in_.skip(4);
  } else if (code == marker::app0 || code == marker::app1 || code == marker::app14) {
    readApplicationSegment(code);
  } else if (code >= marker::app0) {
    skipSegment(in_);
  } else {
    return marker::isRestart(code);
  }
  return true;
}

void Decoder::readApplicationSegment(int code) {
  constexpr int leastOpenDmlSize = 14;
  const int size = static_cast<int>(in_.number(2)) - 2;
  if (size < 0) return in_.fail();
  const std::uint64_t end = in_.position() + size;
  if (code == marker::app1 && size >= FieldHeader::storedSize) {
    if (const auto header = readFieldHeader(in_)) field_ = header;
  } else if (code == marker::app0 && wrapping_ == Wrapping::openDml && size >= leastOpenDmlSize &&
             in_.number(4) == "AVI1"_4cc) {
    in_.skip(2);
    const std::uint32_t fieldSize = in_.number(4);
    field_ = {fieldSize, fieldSize, fieldSize};
  } else if (wrapping_ == Wrapping::interchange) {
    readColorSigns(code, size);
  }
  in_.seek(end);
}

void Decoder::readColorSigns(int code, int size) {
  if (code == marker::app0 && size >= 4) {
    colors_.isJfif |= in_.number(4) == "JFIF"_4cc;
  } else if (code == marker::app14 && size >= ColorSigns::storedSize) {
    std::array<std::uint8_t, ColorSigns::storedSize> segment;
    for (std::uint8_t& byte : segment) byte = static_cast<std::uint8_t>(in_.byte());
    colors_.read(segment);
  }
}

void Decoder::readSharedTables(SeenTables seen, bool needed) {
  const auto read = [&](const std::vector<std::uint8_t>& segment, auto readSegment) {
    if (segment.empty() && !needed) return;
    Source shared(segment.empty() ? nullptr : segment.data(), segment.size());
    readSegment(shared, tables_);
    if (shared.error()) in_.fail();
  };
  if (!seen.quant) read(shared_.quantTables, readQuantTables);
  if (!seen.huffman) read(shared_.huffmanTables, readHuffmanTables);
}

void Decoder::readBaselineScanHeader() {
  const ScanHeader scan = readScanHeader(in_, tables_, frame_);
  if (scan.components.size() != frame_.components.size() || scan.first != 0 || scan.last != 63 ||
      scan.shiftBefore != 0 || scan.shift != 0)
    return in_.fail();
  int kind = 0;
  for (Component& component : frame_.components) {
    BlockCoding& coding = component.coding;
    if (!coding.dc && standardDc_[kind].define(standard_.dcCodes(kind), false))
      coding.dc = &standardDc_[kind];
    if (!coding.ac && standardAc_[kind].define(standard_.acCodes(kind), true))
      coding.ac = &standardAc_[kind];
    if (!coding.dc || !coding.dc->isDefined() || !coding.ac || !coding.ac->isDefined()) in_.fail();
    kind = 1;
  }
}

void Decoder::readMotionBHeaders() {
  field_ = readFieldHeader(in_);
  if (!field_ || !field_->frame || !field_->scan || !field_->data) return in_.fail();
  const auto goTo = [this](std::uint32_t offset) {
    if (offset != 0) in_.seek(fieldStart_ + offset);
    return offset != 0 && !in_.error();
  };
  if (goTo(field_->quantTables)) readQuantTables(in_, tables_);
  if (goTo(field_->huffmanTables)) readHuffmanTables(in_, tables_);
  readSharedTables({field_->quantTables != 0, field_->huffmanTables != 0}, true);
  if (goTo(field_->frame)) readFrameHeader(in_, tables_, frame_);
  if (goTo(field_->scan)) readBaselineScanHeader();
  // No marker stops the bit reader, and what it has loaded too early can't be had again.
  if (goTo(field_->data) && field_->nextField > field_->data)
    in_.loadNoFurtherThan(fieldStart_ + field_->nextField);
}

void Decoder::readAvrHeaders() {
  constexpr std::size_t blockSize = 128;
  readSharedTables({}, true);
  field_.emplace();
  frame_ = {shared_.width, shared_.height, false, {2, 1}};
  for (const int slot : {0, 1, 1}) {
    const BlockCoding coding{&tables_.dc[slot], &tables_.ac[slot], &tables_.quantisers[slot]};
    frame_.components.push_back({0, slot == 0 ? frame_.mcu : Sampling{}, coding});
  }
  const auto block = in_.peek(blockSize);
  if (!block.empty() && block[blockSize - 2] == 0xFF && block[blockSize - 1] == marker::lastRestart)
    in_.skip(blockSize);
}

}  // namespace lumenfold::jpeg
