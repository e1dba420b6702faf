// One JPEG image or field after the other:
//
//   decoder.beginSample(Source(data, size));
//   if (decoder.readHeaders() == noError) decoder.draw(target, {});   // or band after band
#pragma once

#include <memory>

#include "codecs/jpeg/mcu_painter.h"

namespace lumenfold::jpeg {

/// What a film's description says for the frames that don't.
struct SharedHeaders {
  std::vector<std::uint8_t> quantTables, huffmanTables;  // a segment each, from its length on
  int width = 0, height = 0;
};

class Decoder {
 public:
  /// Is told how many lines of a band are done; false stops.
  using Progress = std::function<bool(int lines)>;
  /// Blocks of zeros for a progressive image; null when there is no memory for so many.
  using NewBlocks = std::function<std::shared_ptr<StoredBlock[]>(std::size_t count)>;

  Decoder(Wrapping wrapping, const StandardTables& standard, NewBlocks newBlocks);
  Decoder(const Decoder&) = delete;

  void setSharedHeaders(SharedHeaders shared) { shared_ = std::move(shared); }
  void useStandardQuantisers();

  void beginSample(Source source);
  Source& source() { return in_; }

  /// Of the image or field at the source's position; a progressive image is decoded whole here.
  ErrorCode readHeaders();
  const std::optional<FieldHeader>& fieldHeader() const { return field_; }
  void goToNextField();

  /// Bands come from the top down; lines between them are passed over.
  ErrorCode draw(const Target& target, const Progress& progress);
  /// Leaves the source behind the image's end marker.
  ErrorCode skipImage();
  /// Frees what a progressive image holds.
  void endImage();

 private:
  struct SeenTables {
    bool quant = false, huffman = false;
  };

  void readInterchangeHeaders();
  void readMotionBHeaders();
  void readAvrHeaders();
  bool readOtherSegment(int code, SeenTables& seen);
  void readApplicationSegment(int code);
  void readColorSigns(int code, int size);
  void readSharedTables(SeenTables seen, bool needed);
  void readBaselineScanHeader();

  ErrorCode readProgressiveScans();
  void readProgressiveScan();
  StoredBlock& storedBlock(int component, int column, int row);

  void beginScan();
  void restartWhenDue();
  bool readMcu(CoefficientBlock* out);
  bool fetchMcu(int column, int row, CoefficientBlock* out);
  bool drawMcuRow(int row, const Area& window, McuPainter* painter);

  const Wrapping wrapping_;
  const StandardTables standard_;
  const NewBlocks newBlocks_;
  SharedHeaders shared_;
  Tables tables_;
  std::array<HuffmanTable, 2> standardDc_, standardAc_;  // made when a scan names no table

  Source in_;
  BitReader bits_;
  Frame frame_;
  ColorSigns colors_;
  std::optional<FieldHeader> field_;
  std::uint64_t fieldStart_ = 0;
  int restartInterval_ = 0, untilRestart_ = 0;
  int nextMcuRow_ = 0;
  std::array<std::shared_ptr<StoredBlock[]>, 3> stored_;  // of a progressive image
};

}  // namespace lumenfold::jpeg
