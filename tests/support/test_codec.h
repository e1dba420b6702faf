// A decompressor whose abilities the test sets, and which notes what it is asked. Its frames are
// the pixels of a TestImage; it writes them at their own size, at 24 and 32 bits.
#pragma once

#include <lumenfold/component_tables.h>
#include <lumenfold/image_codecs.h>

#include <functional>

#include "support/test_images.h"

namespace lumenfold {

// Registers a codec whose answers come from public fields, which a test may change between
// requests. Opening an instance copies the TestCodec's address from the component's record into
// the instance's storage, and later requests find the object there. A preflight hands out the
// capabilities and formats, a band draws, and both count themselves and then run the test's hook.
inline constexpr FourCharacterCode testCodecType = "test"_4cc;

/// An image description that goes with its scope.
class TestDescription {
 public:
  TestDescription() : handle_(AllocateClearedHandle(sizeof(ImageDescription))) {}
  TestDescription(FourCharacterCode type, int width, int height, int depth = 24)
      : TestDescription() {
    *operator->() = {.size = sizeof(ImageDescription),
                     .codecType = type,
                     .width = static_cast<std::int16_t>(width),
                     .height = static_cast<std::int16_t>(height),
                     .horizontalResolution = 72 * fixedOne,
                     .verticalResolution = 72 * fixedOne,
                     .depth = static_cast<std::int16_t>(depth),
                     .colorTableId = noColorTableId};
  }
  ~TestDescription() { DestroyHandle(handle_); }
  TestDescription(const TestDescription&) = delete;

  operator ImageDescription**() const { return reinterpret_cast<ImageDescription**>(handle_); }
  ImageDescription* operator->() const { return static_cast<ImageDescription*>(*handle_); }
  Handle handle() const { return handle_; }

 private:
  Handle handle_;
};

class TestCodec {
 public:
  explicit TestCodec(std::uint16_t speed = 100, FourCharacterCode type = testCodecType,
                     FourCharacterCode kind = decompressorType) {
    info.compressionSpeed = info.decompressionSpeed = speed;
    const ComponentDescription description{kind, type, "test"_4cc};
    component = RegisterComponentEntry(&description, dispatch, registerAfterExisting, nullptr,
                                       nullptr, nullptr);
    // The component keeps this address, so the object must stay where it is; copying is ruled out
    // for that reason too.
    SetComponentRecordWord(component, toWord(this));
  }
  ~TestCodec() {
    DestroyComponentEntry(component);
    DestroyHandle(list_);
  }
  TestCodec(const TestCodec&) = delete;

  ComponentReference component;
  CodecInfoRecord info{};
  CodecCapabilities capabilities{.bandMinimum = 1, .bandIncrement = 1};
  // One format with the value 32, not 32 formats: the braces make a list.
  std::vector<FourCharacterCode> formats{32};
  ErrorCode preflightResult = noError, bandResult = noError;
  bool draws = true;
  /// Run last in a preflight and in a band; the third answers any other request.
  std::function<void(CodecDecompressParams&)> duringPreflight, duringBand;
  std::function<Word(const ComponentParamBlock&)> otherwise;

  int preflights = 0, bands = 0;
  CodecDecompressParams lastBand{};

  /// A band's first line goes to the top of the destination rectangle.
  static void draw(CodecDecompressParams& params) {
    const int width = (*params.description)->width;
    const Rectangle &from = params.sourceRect, &to = params.destinationRect;
    const PixelMap& map = params.destinationPixMap;
    // The mask counts only when there is a clip region as well.
    const BitmapRecord* mask = params.clipRegion ? params.maskBits : nullptr;
    const std::array<int, 3> places = channelBytesOf(map);
    // On the first band data is at the start of the frame, so the lines above are skipped: 160
    // bytes for width 10 and startLine 4. Later bands go on from where the loop left data.
    if (params.conditionFlags & codecCondition::firstBand)
      params.data += 4 * width * params.startLine;
    // Data advances for lines outside the source rectangle too, or the next line would read the
    // wrong pixels.
    for (int y = params.startLine; y < params.stopLine; ++y, params.data += 4 * width) {
      if (y < from.top || y >= from.bottom) continue;
      const int v = y - from.top - params.startLine;
      for (int h = 0; h < from.right - from.left; ++h) {
        // A set bit lets the pixel through, the highest bit being leftmost: h = 10 tests 0x20 of
        // the second byte.
        if (mask && !(mask->base[v * mask->rowBytes + h / 8] & 0x80 >> h % 8)) continue;
        std::uint8_t* pixel = map.base + (to.top + v - map.bounds.top) * map.rowBytes +
                              (to.left + h - map.bounds.left) * map.pixelSize / 8;
        // Source pixels take four bytes with blue first, so 2 - i reads red, green, blue, and
        // places tells where each goes in the destination.
        const std::uint8_t* blueGreenRed = params.data + 4 * (from.left + h);
        for (int i = 0; i < 3; ++i) pixel[places[i]] = blueGreenRed[2 - i];
      }
    }
  }

 private:
  std::int32_t preflight(CodecDecompressParams& params) {
    ++preflights;
    *params.capabilities = capabilities;
    // A copy gets the closing zero, so formats stays as the test set it; the single 32 becomes 8
    // bytes.
    std::vector<FourCharacterCode> ended = formats;
    ended.push_back(0);
    SetHandleBytes(ended.data(), list_, static_cast<std::int32_t>(4 * ended.size()));
    params.wantedFormats = reinterpret_cast<FourCharacterCode**>(list_);
    // Runs after the fields are filled in, so the hook can overrule the capabilities and the
    // formats.
    if (duringPreflight) duringPreflight(params);
    return preflightResult;
  }

  std::int32_t band(CodecDecompressParams& params) {
    ++bands;
    // Kept before drawing, which moves data on, so a test sees the parameters as they arrived.
    lastBand = params;
    if (draws && bandResult == noError) draw(params);
    if (duringBand) duringBand(params);
    return bandResult;
  }

  static Word dispatch(const ComponentParamBlock* request, Word storage) {
    // A request without parameters has no first argument to read.
    const Word first = request->parameterSize != 0 ? request->arguments[0] : 0;
    auto* self = fromWord<TestCodec*>(storage);
    switch (request->selector) {
      case OpenRequest.selector: {
        const auto instance = static_cast<InstanceReference>(first);
        // Later requests get this word as storage; Open itself must therefore not rely on self.
        SetInstanceStorage(instance, GetComponentRecordWord(instance));
        return noError;
      }
      case CloseRequest.selector:
        return noError;
      case CodecGetInfo.selector:
        *fromWord<CodecInfoRecord*>(first) = self->info;
        return noError;
      case CodecPreflightDecompress.selector:
        return self->preflight(*fromWord<CodecDecompressParams*>(first));
      case CodecBandDecompress.selector:
        return self->band(*fromWord<CodecDecompressParams*>(first));
      default:
        // Without storage there is no object to ask, so the request counts as unknown, as it does
        // when the test has set no answer.
        return self && self->otherwise ? self->otherwise(*request) : badSelectorResult;
    }
  }

  // Initialized before the constructor's body registers the component. Each preflight refills this
  // one handle, so wantedFormats from an earlier one shows the newer list.
  Handle list_ = AllocateHandle(0);
};

}  // namespace lumenfold
