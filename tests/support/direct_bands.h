// Drives a format decompressor as its base would, without the manager; for tests, benchmarks and
// fuzzers that choose every field of a request themselves:
//
//   DirectBands codec("cvid"_4cc, width, height, 24);
//   codec.aimAt(destination);
//   const auto result = codec.decode(frame);
#pragma once

#include <lumenfold/base_decompressor.h>
#include <lumenfold/memory.h>
#include <lumenfold/run_length_codec.h>
#include <lumenfold/sample_descriptions.h>

#include <span>
#include <vector>

namespace lumenfold {

/// A description without extensions; depths up to 8 and grey ones have their standard colours.
class PlainDescription {
 public:
  PlainDescription(FourCharacterCode type, int width, int height, int depth)
      : handle_(reinterpret_cast<ImageDescription**>(AllocateClearedHandle(sizeof **handle_))) {
    ImageDescription& image = **handle_;
    image.size = sizeof image;
    image.codecType = type;
    image.width = static_cast<std::int16_t>(width);
    image.height = static_cast<std::int16_t>(height);
    image.horizontalResolution = image.verticalResolution = 72 * fixedOne;
    image.frameCount = 1;
    image.depth = static_cast<std::int16_t>(depth);
    image.colorTableId = static_cast<std::int16_t>(depth <= 8 || depth > 32 ? depth : -1);
  }
  ~PlainDescription() { DestroyHandle(asHandle(handle_)); }
  PlainDescription(const PlainDescription&) = delete;
  operator ImageDescription**() const { return handle_; }

 private:
  ImageDescription** handle_;
};

/// Enough for talking to an instance. The manager wants more: see run_length_extension.h.
inline void registerRunLengthEntry() {
  const ComponentDescription description{decompressorType, runLengthCodecType};
  RegisterComponentEntry(&description, RLE_CDComponentDispatch, registerGlobally, nullptr, nullptr,
                         nullptr);
}

class DirectBands {
 public:
  DirectBands(FourCharacterCode type, int width, int height, int depth)
      : instance(OpenFirstMatchingInstance(decompressorType, type)),
        description(type, width, height, depth) {
    BandCapabilityRecord needs{sizeof needs, 0, true};
    ReportBandNeeds(instance, &needs);
    storage_.resize(needs.bandStateSize);
    request.description = description;
    request.capabilities = &capabilities;
    request.stopLine = height;
    request.matrix = &identityMatrix;
    request.scaleCode = scaleCodeSame;
    request.accuracy = normalQuality;
  }

  /// The image goes to the map's top left.
  void aimAt(const PixelMap& map) {
    request.destinationPixMap = map;
    request.destinationPixMap.rowBytes = map.bytesPerRow();
    request.destinationRect = map.bounds;
    request.conditionFlags = codecCondition::firstBand | codecCondition::lastBand |
                             codecCondition::firstFrame | codecCondition::allChanged;
  }

  /// Answers the formats that the codec wants.
  std::vector<FourCharacterCode> preflight() {
    capabilities = {};
    CodecPreflightDecompress(instance, &request);
    std::vector<FourCharacterCode> formats;
    for (const auto* format = *request.wantedFormats; *format != 0; ++format)
      formats.push_back(*format);
    return formats;
  }

  /// Afterwards `request.data` lies behind what was consumed.
  std::int32_t decode(std::span<const std::uint8_t> data) {
    request.data = data.data();
    request.bufferSize = static_cast<std::int32_t>(data.size());
    return decodeNextBand();
  }

  std::int32_t decodeNextBand() {
    const PixelMap& map = request.destinationPixMap;
    const Rectangle& to = request.destinationRect;
    BandDecodeRecord band{map.base + (to.top - map.bounds.top) * map.rowBytes +
                              (to.left - map.bounds.left) * map.pixelSize / 8,
                          map.rowBytes,
                          request.data,
                          request.progressProc,
                          request.dataLoadingProc,
                          storage_.data()};
    std::int32_t result = StartBand(instance, &request, &band, 0);
    if (result == 0) result = DecodeBand(instance, &band);
    FinishBand(instance, &band, result, 0);
    request.data = band.dataPointer;
    return result;
  }

  const OwnedInstance instance;
  const PlainDescription description;
  CodecCapabilities capabilities{};
  CodecDecompressParams request{};

 private:
  std::vector<std::uint8_t> storage_;
};

}  // namespace lumenfold
