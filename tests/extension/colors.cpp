// A media handler that builds on the generic one: each sample is a colour, which fills the track.

#include <lumenfold/colors.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/derived_media.h>
#include <lumenfold/shapes.h>

using namespace lumenfold;

namespace {

struct Colors {
  OwnedInstance delegate;
  Rectangle track = {};
  TransformMatrix matrix = {};

  std::int32_t open(InstanceReference self) {
    delegate = OwnedInstance(OpenFirstMatchingInstance(mediaHandlerType, genericMediaType));
    // Requests that the generic handler makes of itself now come to this component first, so its
    // own answers take effect.
    TargetRequest(delegate, self);
    return DerivedMediaSetFlags(delegate, derivedDraws, derivedDraws);
  }

  std::int32_t setUp(const MediaHandlerSetupRecord* setup) {
    // The track's size comes in fixed point. Dividing by fixedOne gives whole pixels and drops the
    // fraction.
    track = {0, 0, static_cast<std::int16_t>(setup->height / fixedOne),
             static_cast<std::int16_t>(setup->width / fixedOne)};
    matrix = setup->matrix;
    return noError;
  }

  std::int32_t setMatrix(const TransformMatrix* given) {
    matrix = *given;
    return noError;
  }

  std::int32_t draw(TimeValue time, std::uint32_t, std::uint32_t* answer, const ScaledTime*) {
    std::int32_t sample = 0;
    const void* color = nullptr;
    MediaHandlerTimeToSample(delegate, time, &sample, nullptr, nullptr);
    // A failure here leaves before the port is touched, with no sample data to release.
    if (const std::int32_t error =
            DerivedMediaGetSampleData(delegate, sample, &color, nullptr, nullptr))
      return error;
    // The matrix is applied to a copy, so the track keeps its own size for the next drawing,
    // perhaps under another matrix.
    Rectangle area = track;
    MapShortRect(&matrix, &area, nullptr);
    // The caller's foreground colour is put back after painting.
    RGBTriple before;
    GetForegroundRGB(&before);
    SetForegroundRGB(static_cast<const RGBTriple*>(color));
    PaintRectangle(&area);
    SetForegroundRGB(&before);
    *answer |= idleDrew;
    // The colour points into the sample's data, so the release has to wait until the painting is
    // done.
    return DerivedMediaReleaseSampleData(delegate, sample);
  }
};

}  // namespace

extern "C" [[gnu::visibility("default")]] Word ColorsDispatch(const ComponentParamBlock* request,
                                                              Word storage) {
  using Table = ComponentSelectorTable<Colors, 0x10000, Answers<DerivedMediaSetUp, &Colors::setUp>,
                                       Answers<DerivedMediaSetMatrix, &Colors::setMatrix>,
                                       Answers<DerivedMediaDraw, &Colors::draw>>;
  return Table::answer(request, storage);
}
