// The decoder's walks over the blocks of an image.

#include "codecs/jpeg/decoder.h"

namespace lumenfold::jpeg {

// Each scan starts with a fresh bit reader, a full restart interval and DC predictors of 0. The
// reader's flag is false only for motion B, whose data has no stuffed zeros.
void Decoder::beginScan() {
  bits_ = BitReader(in_, wrapping_ != Wrapping::motionB);
  untilRestart_ = restartInterval_;
  for (Component& component : frame_.components) component.coding.predictor = 0;
}

// Called before each MCU, or before each block when a component has a scan to itself. With an
// interval of 4 the counter starts at 4, so four calls pass and the fifth restarts.
void Decoder::restartWhenDue() {
  if (restartInterval_ == 0 || untilRestart_-- > 0) return;
  bits_.restart();
  // The unit about to be read already belongs to the new interval, so an interval of 4 leaves 3
  // more calls before the next restart.
  untilRestart_ = restartInterval_ - 1;
  for (Component& component : frame_.components) component.coding.predictor = 0;
}

// ---- Progressive scans

StoredBlock& Decoder::storedBlock(int component, int column, int row) {
  // Rows are as wide as whole MCUs, even for scans that stop at the image's edge, so that all
  // scans find a block at the same index.
  const std::size_t across = frame_.mcusAcross() * frame_.components[component].sampling.h;
  return stored_[component][row * across + column];
}

// Gathers the scans up to the end marker in stored_. Scans add coefficients or bits to what is
// there, so the blocks must start as zeros.
ErrorCode Decoder::readProgressiveScans() {
  const std::size_t mcus = std::size_t{1} * frame_.mcusAcross() * frame_.mcusDown();
  if (mcus == 0) return badCodecDataError;
  for (std::size_t i = 0; i < frame_.components.size(); ++i) {
    stored_[i] = newBlocks_(mcus * frame_.components[i].sampling.blocks());
    if (!stored_[i]) return memoryFullError;
  }
  SeenTables seen;
  for (int code; (code = in_.nextMarker()) != marker::endOfImage && !in_.error();) {
    if (code == marker::startOfScan)
      readProgressiveScan();
    else if (!readOtherSegment(code, seen))
      in_.fail();
  }
  return in_.error();
}

void Decoder::readProgressiveScan() {
  constexpr int largestShift = 13;
  const ScanHeader header = readScanHeader(in_, tables_, frame_);
  // DC has scans of its own, so a band from 0 must also end at 0. A refining pass adds exactly one
  // bit: after shift 2 only shift 1 is accepted.
  if (in_.error() || header.first > header.last || header.last > 63 ||
      (header.first == 0 && header.last != 0) || header.shift > largestShift ||
      (header.shiftBefore != 0 && header.shiftBefore != header.shift + 1))
    return in_.fail();
  ProgressiveScan scan{header.first, header.last, header.shift, header.shiftBefore != 0};
  beginScan();

  // A component alone comes block by block, and only as far as the image reaches.
  const bool alone = header.components.size() == 1;
  const Sampling own = frame_.components[header.components[0]].sampling;
  // At 17 pixels wide, two MCUs of 16 pixels store 4 blocks across, but a lone component with h =
  // 2 codes only (17 + 7) / 8 = 3 of them.
  const int across = alone && own.h == 2 ? (frame_.width + 7) / 8 : frame_.mcusAcross();
  const int down = alone && own.v == 2 ? (frame_.height + 7) / 8 : frame_.mcusDown();
  for (int unit = 0; unit < across * down; ++unit) {
    restartWhenDue();
    for (const int index : header.components) {
      Component& component = frame_.components[index];
      const Sampling size = alone ? Sampling{} : component.sampling;
      for (int i = 0; i < size.blocks(); ++i) {
        // With 2 MCUs across and 2 × 2 blocks in each, unit 5 and i = 3 give column 1 * 2 + 1 = 3
        // and row 2 * 2 + 1 = 5.
        StoredBlock& block = storedBlock(index, unit % across * size.h + i % size.h,
                                         unit / across * size.v + i / size.h);
        if (!scan.decodeBlock(bits_, component.coding, block) || bits_.overran()) return in_.fail();
      }
    }
  }
}

// Fills `out` in the same order as readMcu, component after component, because the painter takes
// both alike.
bool Decoder::fetchMcu(int column, int row, CoefficientBlock* out) {
  for (int index = 0; index < std::ssize(frame_.components); ++index) {
    const Component& component = frame_.components[index];
    const Sampling size = component.sampling;
    for (int i = 0; i < size.blocks(); ++i) {
      const StoredBlock& block =
          storedBlock(index, column * size.h + i % size.h, row * size.v + i / size.h);
      if (!dequantise(block, *component.coding.quantisers, *out++)) return false;
    }
  }
  return true;
}

// ---- Drawing

/// Of a baseline image; null passes it over.
bool Decoder::readMcu(CoefficientBlock* out) {
  // Blocks passed over are still parsed: only their codes tell where they end, and their DC
  // differences move the predictor for the next block.
  restartWhenDue();
  for (Component& component : frame_.components)
    for (int left = component.sampling.blocks(); left > 0; --left)
      if (!(out ? decodeBlock(bits_, component.coding, *out++)
                : skipBlock(bits_, component.coding)))
        return false;
  return !bits_.overran();
}

// The painter is touched only for MCUs that meet the window, so an empty window may come with a
// null painter.
bool Decoder::drawMcuRow(int row, const Area& window, McuPainter* painter) {
  CoefficientBlock blocks[mostBlocksInMcu];
  std::size_t count = 0;
  for (const Component& component : frame_.components) count += component.sampling.blocks();
  const int width = 8 * frame_.mcu.h, height = 8 * frame_.mcu.v, across = frame_.mcusAcross();
  for (int column = 0; column < across; ++column) {
    const Area place{row * height, column * width, (row + 1) * height, (column + 1) * width};
    const bool shows = !(place & window).empty();
    if (frame_.progressive ? shows && !fetchMcu(column, row, blocks)
                           : !readMcu(shows ? blocks : nullptr))
      return false;
    if (shows) painter->paint({blocks, count}, place);
  }
  return true;
}

ErrorCode Decoder::draw(const Target& given, const Progress& progress) {
  if (frame_.components.empty() || in_.error()) return badCodecDataError;
  const int height = 8 * frame_.mcu.v;
  Target target = given;
  target.window = given.window &
                  Area{given.startLine, 0, given.stopLine, frame_.mcusAcross() * 8 * frame_.mcu.h};
  // Stored blocks can be fetched from any row, so a progressive image jumps to the band's first
  // MCU row and stops at the last stored one. A baseline image goes on from where its reader
  // stands and passes over the rows above the window.
  if (frame_.progressive) {
    target.window.bottom = std::min(target.window.bottom, frame_.mcusDown() * height);
    nextMcuRow_ = std::max(given.startLine, 0) / height;
  }
  McuPainter painter(frame_, target);
  while (!target.window.empty() && nextMcuRow_ * height < target.window.bottom) {
    if (!drawMcuRow(nextMcuRow_++, target.window, &painter)) in_.fail();
    if (in_.error()) return in_.error();
    const int done = std::min(nextMcuRow_ * height, target.stopLine) - target.startLine;
    if (progress && done > 0 && !progress(done)) return codecCancelledError;
  }
  return noError;
}

// The scans of a progressive image were already read up to the end marker. For a baseline image
// the remaining MCUs are parsed unpainted, then markers are passed until the end marker.
ErrorCode Decoder::skipImage() {
  if (frame_.progressive) return in_.error();
  while (nextMcuRow_ < frame_.mcusDown() && !in_.error())
    if (!drawMcuRow(nextMcuRow_++, {}, nullptr)) in_.fail();
  while (!in_.error() && in_.nextMarker() != marker::endOfImage) {
  }
  return in_.error();
}

}  // namespace lumenfold::jpeg
