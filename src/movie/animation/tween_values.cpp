/*
 * Turns a fraction into a tween's value and passes its bytes to the procedure in the parameters.
 * calculatorOf picks one of three kinds of calculator: numbers mixed field by field according to a
 * layout, a region or picture fitted to a changing rectangle, or a component that does the work
 * itself. For the first two, the data atom holds the first and the last value one after the other
 * in big-endian order, while the mixed numbers are in host order. setUp must succeed before
 * deliver, which uses the ends, the shape or the component that setUp prepared.
 */
#include "movie/animation/tween_values.h"

#include <lumenfold/fixed_math.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/pictures.h>
#include <lumenfold/shapes.h>

#include <bit>
#include <map>

#include "components/answers.h"
#include "drawing/geometry/stored_region.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/display/regions.h"
#include "storage/contained_atoms.h"

namespace lumenfold {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The bytes belong to a vector of the calling method, so the procedure has to copy what it wants
// to keep.
ErrorCode handOver(TweenParameters* parameters, const Bytes& value) {
  return parameters->valueProc(parameters, value.data(), static_cast<std::int32_t>(value.size()), 1,
                               0, 0, 0, 0);
}

// ---- Rows of numbers

template <typename Number>
Number loadNumber(const std::uint8_t* stored) {
  if constexpr (std::is_integral_v<Number>) {
    return loadBigEndian<Number>(stored);
  } else {
    using Bits = std::conditional_t<sizeof(Number) == 4, std::uint32_t, std::uint64_t>;
    // Floating-point numbers are stored big-endian too, so their bits are first loaded as an
    // integer of the same size.
    return std::bit_cast<Number>(loadBigEndian<Bits>(stored));
  }
}

template <typename Number>
Number between(Number first, Number last, FixedPoint fraction) {
  if constexpr (std::is_integral_v<Number>) {
    // The difference may need 33 bits: its high part multiplies without a rest.
    const std::int64_t difference = std::int64_t{last} - first, high = difference / fixedOne;
    // The rest is smaller than fixedOne and has the sign of the difference. From 0 to 3 *
    // fixedOne, high is 3 and low is 0, so half way gives exactly 1.5 * fixedOne.
    const auto low = static_cast<FixedPoint>(difference % fixedOne);
    return static_cast<Number>(first + high * fraction + MultiplyFixed(low, fraction));
  } else {
    return static_cast<Number>(first + (double{last} - first) * fraction / fixedOne);
  }
}

/// One number of a value.
struct Field {
  std::size_t size;
  void (*calculate)(const std::uint8_t* first, const std::uint8_t* last, FixedPoint,
                    std::uint8_t* out);
};
using Layout = std::vector<Field>;

// Without Moves the fraction counts as 0 and the first value stays throughout, as for the leading
// number of a graphics mode.
template <typename Number, bool Moves = true>
constexpr Field field{sizeof(Number), [](const std::uint8_t* first, const std::uint8_t* last,
                                         FixedPoint fraction, std::uint8_t* out) {
                        const Number value =
                            between(loadNumber<Number>(first), loadNumber<Number>(last),
                                    Moves ? fraction : 0);
                        std::memcpy(out, &value, sizeof value);
                      }};

/// Empty for a type that is not built in.
Layout layoutOf(std::uint32_t type) {
  constexpr Field narrow = field<std::int16_t>, wide = field<std::int32_t>,
                  channel = field<std::uint16_t>;
  // Built at the first call. The size of a value follows from its fields: a rectangle has 4 * 2 =
  // 8 bytes, a graphics mode 4 + 3 * 2 = 10.
  static const std::map<std::uint32_t, Layout> layouts = {
      {tweenType::shortInteger, {narrow}},
      {tweenType::longInteger, {wide}},
      {tweenType::fixed, {wide}},
      {tweenType::point, Layout(2, narrow)},
      {tweenType::rectangle, Layout(4, narrow)},
      {tweenType::region, Layout(4, narrow)},
      {tweenType::matrix, Layout(9, wide)},
      {tweenType::color, Layout(3, channel)},
      {tweenType::graphicsMode, {field<std::int32_t, false>, channel, channel, channel}},
      {tweenType::singleFloat, {field<float>}},
      {tweenType::doubleFloat, {field<double>}},
      {tweenType::fixedPoint, Layout(2, wide)},
  };
  const auto found = layouts.find(type);
  return found == layouts.end() ? Layout() : found->second;
}

class Numbers : public TweenCalculator {
 public:
  explicit Numbers(Layout layout) : layout_(std::move(layout)) {
    // Goes through the member, since the parameter has been moved from.
    for (const Field& each : layout_) size_ += each.size;
  }

  ErrorCode setUp(AtomContainer container, AtomReference, AtomReference data) override {
    Bytes ends = dataOfAtom(container, data);
    // valueAt reads two whole values without a check of its own, so shorter data is refused here,
    // before the former ends are given up. Bytes beyond the two are ignored.
    if (ends.size() < 2 * size_) return parameterError;
    ends_ = std::move(ends);
    return noError;
  }

  ErrorCode deliver(TweenParameters* parameters) override {
    return handOver(parameters, valueAt(parameters->fraction));
  }

 protected:
  Bytes valueAt(FixedPoint fraction) const {
    Bytes value(size_);
    for (std::size_t at = 0; const Field& each : layout_) {
      // The last value begins size_ bytes after the first: the second number of a graphics mode is
      // mixed from offsets 4 and 14.
      each.calculate(&ends_[at], &ends_[size_ + at], fraction, &value[at]);
      at += each.size;
    }
    return value;
  }

 private:
  const Layout layout_;
  std::size_t size_ = 0;  // of one value
  Bytes ends_;
};

// ---- Shapes

ErrorCode tracePicture(Handle picture, const Rectangle& bounds, ScanRegion** out) {
  constexpr FourCharacterCode oneBit = 1;
  constexpr std::uint32_t creationFlags = 0x1000;
  // The region that deliver passes is already empty and stays so.
  if (isEmpty(bounds)) return noError;
  DrawingPort* world = nullptr;
  ErrorCode error = NewOffscreenWorld(&world, oneBit, &bounds, nullptr, nullptr, creationFlags);
  if (error) return error;
  {
    // This scope closes before the world that becomes current inside it is disposed of.
    const CurrentPortScope scope;
    SetCurrentPortAndDevice(world, nullptr);
    LockOffscreenPixels(GetOffscreenPixelMap(world));
    // Clears the pixels, so that only the picture's own marks end up in the region.
    EraseRectangle(&bounds);
    PlayPictureInRect(reinterpret_cast<RecordedPicture**>(picture), &bounds);
    error = BitmapToRegion(out, pixelsOf(*world));
  }
  DisposeOffscreenWorld(world);
  return error;
}

class Shapes : public Numbers {
 public:
  using Numbers::Numbers;

  // The new shape is loaded into local objects, and Numbers::setUp comes last because it replaces
  // the ends when it succeeds. A failure therefore leaves the former shape and ends as they were.
  ErrorCode setUp(AtomContainer container, AtomReference tween, AtomReference data) override {
    const AtomReference regionAtom = childAtom(container, tween, "qdrg"_4cc);
    const AtomReference shape = regionAtom ? regionAtom : childAtom(container, tween, "PICT"_4cc);
    if (!shape) return atomNotFoundError;
    const Bytes stored = dataOfAtom(container, shape);
    Region region = regionAtom ? loadRegion(stored) : Region();
    OwnedHandle picture;
    if (regionAtom && !region) return parameterError;
    if (!regionAtom && newHandleWith(stored, picture.place())) return memoryFullError;
    if (const ErrorCode error = Numbers::setUp(container, tween, data)) return error;
    // Both members are assigned, so the one not in use becomes empty; deliver tells the two cases
    // apart by that.
    region_ = std::move(region);
    picture_ = std::move(picture);
    return noError;
  }

  ErrorCode deliver(TweenParameters* parameters) override {
    const Rectangle first = boundsAt(0), now = boundsAt(parameters->fraction);
    // Mapping changes a region in place. It works on a copy, so that each fraction starts again
    // from the stored shape, which belongs to the first rectangle.
    const Region shape = region_ ? Region::copyOf(region_) : Region::empty();
    if (!shape) return memoryFullError;
    if (region_) {
      MapRegionBetweenRects(shape, &first, &now);
    } else if (const ErrorCode error = tracePicture(picture_, now, shape)) {
      return error;
    }
    const ScanRegion* const record = *shape;
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(record);
    return handOver(parameters, Bytes(bytes, bytes + record->size));
  }

 private:
  Rectangle boundsAt(FixedPoint fraction) const {
    Rectangle bounds;
    std::memcpy(&bounds, valueAt(fraction).data(), sizeof bounds);
    return bounds;
  }

  Region region_;  // one of these two
  OwnedHandle picture_;
};

// ---- Components

class Tweener : public TweenCalculator {
 public:
  explicit Tweener(OwnedInstance instance) : instance_(std::move(instance)) {}
  // The body runs before instance_ is destroyed, so the component can still be reset.
  ~Tweener() override { reset(); }

  ErrorCode setUp(AtomContainer container, AtomReference tween, AtomReference data) override {
    reset();
    const auto error = errorOf(TweenerInitialize(instance_, container, tween, data));
    initialized_ = !error;
    return error;
  }

  ErrorCode deliver(TweenParameters* parameters) override {
    return errorOf(TweenerEvaluate(instance_, parameters));
  }

 private:
  void reset() {
    // Only a successful initialization is reset, and only once, since the flag is cleared along
    // with the test.
    if (std::exchange(initialized_, false)) TweenerReset(instance_);
  }

  OwnedInstance instance_;
  bool initialized_ = false;
};

}  // namespace

std::unique_ptr<TweenCalculator> calculatorOf(std::uint32_t type) {
  const Layout layout = layoutOf(type);
  // Comes before the general case, because a region has a layout too and would otherwise be
  // treated as plain numbers.
  if (type == tweenType::region) return std::make_unique<Shapes>(layout);
  if (!layout.empty()) return std::make_unique<Numbers>(layout);

  constexpr FourCharacterCode anySubtype = 0, reservedType = "3slc"_4cc;
  // These two types are turned away before any component is looked for.
  if (type == anySubtype || type == reservedType) return nullptr;
  OwnedInstance instance(OpenFirstMatchingInstance(tweenComponentType, type));
  return instance ? std::make_unique<Tweener>(std::move(instance)) : nullptr;
}

}  // namespace lumenfold
