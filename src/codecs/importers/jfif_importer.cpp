// The importer of JPEG files. It says what the data is; the base importer does the rest.

#include <lumenfold/codec_search.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/sample_descriptions.h>
#include <lumenfold/user_data.h>

#include "codecs/importers/jpeg_markers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode jpegType = "jpeg"_4cc;

// A layer over a base importer that it opens as its delegate. Only the answers that need knowledge
// of the format are here: three rest on the data behind target_, the MIME list on a resource of
// the component itself.
class JfifImporter {
 public:
  OwnedInstance delegate;

  // The delegate is told that its target is this instance, so what it asks of its target arrives
  // here first. With no base importer to open, the open fails as a whole.
  std::int32_t open(InstanceReference self) {
    self_ = target_ = self;
    delegate = OwnedInstance(OpenFirstMatchingInstance(graphicImporterType, graphicImporterType));
    return delegate ? TargetRequest(delegate, self) : noHandlerComponentError;
  }
  // From now on data is read through target_, so a component layered on top can supply it; self_
  // stays as it was.
  std::int32_t setTarget(InstanceReference target) {
    target_ = target;
    return noError;
  }

  /// The description is handed out also when the data is bad.
  std::int32_t getImageDescription(ImageDescription*** out) {
    constexpr std::int16_t colorDepth = 24, greyDepth = 40;
    if (!out) return parameterError;
    *out = nullptr;
    JpegSummary image;
    std::uint32_t size = 0;
    const std::int32_t error = walk(image, size);
    // Only badCodecDataError goes on to a description, filled with what the walk found before it
    // gave up; after another error *out stays null.
    if (error != noError && error != badCodecDataError) return error;
    if (!(*out = newClearedRecord<ImageDescription>())) return memoryFullError;
    ***out = {.size = sizeof(ImageDescription),
              .codecType = jpegType,
              .vendor = ownManufacturer,
              .spatialQuality = normalQuality,
              .width = image.width,
              .height = image.height,
              .horizontalResolution = image.horizontalResolution,
              .verticalResolution = image.verticalResolution,
              .dataSize = static_cast<std::int32_t>(size),
              .frameCount = 1,
              .depth = image.components == 1 ? greyDepth : colorDepth,
              .colorTableId = noColorTableId};
    // The codec's name is an extra: a failed look-up leaves it empty and doesn't change the
    // result.
    if (CodecInfoRecord info;
        error == noError && LookUpCodecInfo(&info, jpegType, CodecChoiceAny) == noError)
      storeCounted((**out)->name, textOf(info.name));
    return error;
  }

  // Only the first three bytes count, FF D8 and the FF of the marker after it; the walk isn't run.
  // When they can't be read, the answer is false along with the read's error.
  std::int32_t validate(std::uint8_t* valid) {
    constexpr std::array<std::uint8_t, 3> signature{0xFF, 0xD8, 0xFF};
    if (!valid) return parameterError;
    std::array<std::uint8_t, signature.size()> found{};
    const std::int32_t error = GraphicImporterReadData(target_, found.data(), 0, found.size());
    *valid = error == noError && found == signature;
    return error;
  }

  std::int32_t getMetadata(UserData list) {
    constexpr FourCharacterCode informationText = "\xA9inf"_4cc;
    JpegSummary image;
    std::uint32_t size = 0;
    // An image without a comment adds nothing to the list and gives noError, which is what error
    // holds on that path.
    if (const std::int32_t error = walk(image, size); error != noError || !image.comment)
      return error;
    OwnedHandle text;
    if (const ErrorCode error = newHandleWith(*image.comment, text.place())) return error;
    return UserDataAddText(list, text, informationText, 1, 0);
  }

  // Asked of self_, not target_: the resource belongs to this component, whatever is layered on
  // top.
  std::int32_t getMimeTypeList(AtomContainer* out) {
    constexpr std::int16_t listId = -19095;
    return out ? GetComponentResourceHandle(self_, "mime"_4cc, listId, out) : parameterError;
  }

 private:
  // The lambda keeps the read's result in error, because the walker learns only that a read
  // failed. endOfFileError means a truncated stream and ends as badCodecDataError through
  // image.valid; other errors reach the caller unchanged.
  std::int32_t walk(JpegSummary& image, std::uint32_t& size) const {
    std::uint32_t offset = 0;
    std::int32_t error = GraphicImporterGetDataOffsetAndSize(target_, &offset, &size);
    if (error != noError) return error;
    image = WalkJpegMarkers(size, [&](std::uint32_t at, std::span<std::uint8_t> out) {
      error =
          GraphicImporterReadData(target_, out.data(), at, static_cast<std::uint32_t>(out.size()));
      return error == noError;
    });
    if (error != noError && error != endOfFileError) return error;
    return image.valid ? noError : badCodecDataError;
  }

  InstanceReference self_ = 0, target_ = 0;
};

}  // namespace

Word ImportJFIFComponentDispatch(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<
      JfifImporter, 0x00010001, Refuses<RegisterRequest>,
      Answers<TargetRequest, &JfifImporter::setTarget>,
      Answers<GraphicImporterGetImageDescription, &JfifImporter::getImageDescription>,
      Answers<GraphicImporterValidate, &JfifImporter::validate>,
      Answers<GraphicImporterGetMetadata, &JfifImporter::getMetadata>,
      Answers<GraphicImporterGetMimeTypeList, &JfifImporter::getMimeTypeList>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
