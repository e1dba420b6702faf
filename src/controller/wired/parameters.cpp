/*
 * Reads the parameters of a wired action out of big-endian atom data and works out the relative
 * ones. A lookup gives an AtomView, whose bytes are copied out and decoded by the read overload
 * for the wanted type; a failure at any step comes out as an empty optional. For a relative
 * parameter, ActionParameters combines the decoded value with the current one and keeps the result
 * between limits, which the action's own atoms may replace. Nothing is written back: the caller
 * applies the result.
 */
#include "controller/wired/parameters.h"

#include <bit>
#include <cmath>

#include "drawing/geometry/stored_region.h"
#include "frame/memory.h"

namespace lumenfold::controller {
namespace {

// Children of the action itself, each looked up with id 1, beside its "parm" atoms.
constexpr FourCharacterCode flagsAtom = "flag"_4cc, leastAtom = "minv"_4cc, mostAtom = "maxv"_4cc;

template <std::integral T>
void read(BigEndianReader& in, T& value) {
  value = in.number<T>();
}
void read(BigEndianReader& in, float& value) { value = std::bit_cast<float>(in.u32()); }
// Braces evaluate from left to right, so the halves are read in stored order. Arguments of an
// ordinary function call would not promise that.
void read(BigEndianReader& in, PointVH& point) { point = {in.i16(), in.i16()}; }
void read(BigEndianReader& in, ObjectGraphicsMode& mode) {
  mode = {in.i32(), {in.u16(), in.u16(), in.u16()}};
}
void read(BigEndianReader& in, TransformMatrix& matrix) {
  for (auto& row : matrix.m)
    for (std::int32_t& entry : row) entry = in.i32();
}

// ---- Relative values ---------------------------------------------------------------------------

/// A double holds every sum and range of 32-bit numbers exactly.
template <typename T>
T keptWithin(double value, T least, T most, bool wraps) {
  const double range = static_cast<double>(most) - least;
  if (!(value < least || value > most)) return static_cast<T>(value);
  if (!wraps || range <= 0) return value > most ? most : least;
  // fmod keeps the sign of its first operand. Between 0 and 10, a value of 13 gives 0 + 3 = 3, and
  // -3 gives 10 - 3 = 7. An empty range never gets here, since fmod by zero is not a number.
  return static_cast<T>((value > most ? least : most) + std::fmod(value - least, range));
}

template <typename T>
T added(T value, const Relative<T>& to, bool wraps) {
  // The sum is made as a double, so a 32-bit value can't overflow before the limits are applied.
  return keptWithin(static_cast<double>(to.current) + value, to.least, to.most, wraps);
}

/// The same for one field of a record.
template <typename Record, typename T>
void addField(Record& value, T Record::*field, const Relative<Record>& to, bool wraps) {
  // The explicit <T> selects the template for single numbers and rules out the overloads for whole
  // records.
  value.*field =
      added<T>(value.*field, {to.current.*field, to.least.*field, to.most.*field}, wraps);
}

PointVH added(PointVH point, const Relative<PointVH>& to, bool wraps) {
  for (const auto half : {&PointVH::v, &PointVH::h}) addField(point, half, to, wraps);
  return point;
}

// Only the colour is relative. The transfer mode is taken from the action as it stands, without
// limits.
ObjectGraphicsMode added(ObjectGraphicsMode mode, const Relative<ObjectGraphicsMode>& to,
                         bool wraps) {
  for (const auto component : {&RGBTriple::red, &RGBTriple::green, &RGBTriple::blue})
    addField(mode.opColor, component, {to.current.opColor, to.least.opColor, to.most.opColor},
             wraps);
  return mode;
}

// Relative here means multiplied, not added. The limits then apply to each of the nine entries of
// the product by itself.
TransformMatrix added(TransformMatrix matrix, const Relative<TransformMatrix>& to, bool wraps) {
  TransformMatrix result = to.current;
  MultiplyMatrices(&matrix, &result);
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      result.m[row][column] =
          keptWithin(result.m[row][column], to.least.m[row][column], to.most.m[row][column], wraps);
  return result;
}

}  // namespace

// A missing atom has missing children, so lookups can be chained and tested once at the end.
AtomView AtomView::child(FourCharacterCode type, int index) const {
  return {container_, atom_ ? AtomFindChildByIndex(container_, atom_, type, index, nullptr) : 0};
}

AtomView AtomView::childWithId(FourCharacterCode type, AtomId id) const {
  return {container_, atom_ ? AtomFindChildById(container_, atom_, type, id, nullptr) : 0};
}

// An atom without data gives empty bytes, which is not the same as no atom. The copy stays valid
// whatever becomes of the container.
std::optional<Bytes> AtomView::bytes() const {
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom_ || AtomGetDataPointer.clearingError(container_, atom_, &size, &data) != noError)
    return std::nullopt;
  return Bytes(static_cast<std::uint8_t*>(data), static_cast<std::uint8_t*>(data) + size);
}

// A count byte, then that many characters: 2, a, b, c reads as "ab", while 3, a, b fails. A
// missing atom fails at the count.
std::optional<CountedString> AtomView::text() const {
  const Bytes stored = bytes().value_or(Bytes());
  BigEndianReader in(stored);
  const CountedString text(charactersOf(in.take(in.u8())));
  return in.failed() ? std::nullopt : std::optional(text);
}

std::optional<Region> AtomView::region() const {
  Region region = loadRegion(bytes().value_or(Bytes()));
  return region ? std::optional(std::move(region)) : std::nullopt;
}

template <typename T>
std::optional<T> AtomView::value() const {
  // Bytes left over are ignored: 00 01 00 02 read as a 16-bit number gives 1.
  const Bytes stored = bytes().value_or(Bytes());
  BigEndianReader in(stored);
  T value;
  read(in, value);
  return in.failed() ? std::nullopt : std::optional(value);
}

// Without the atom no flag is set, so the parameter is absolute and doesn't toggle.
std::uint32_t ActionParameters::flags() const {
  return action_.childWithId(flagsAtom, 1).value<std::uint32_t>().value_or(0);
}

template <typename T>
std::optional<T> ActionParameters::relative(const Relative<T>& to) const {
  const std::optional<T> value = (*this)[1].value<T>();
  // An absolute value goes back as it is; the limits don't touch it.
  if (!value || !(flags() & parameterIsRelative)) return value;
  // A limit that is absent falls back to the usual one, but one that is there and can't be read
  // voids the whole parameter.
  const auto limit = [this](FourCharacterCode type, T usual) {
    const AtomView atom = action_.childWithId(type, 1);
    return atom ? atom.value<T>() : usual;
  };
  const std::optional<T> least = limit(leastAtom, to.least), most = limit(mostAtom, to.most);
  if (!least || !most) return std::nullopt;
  // With 100 as current value, a parameter of 50 and limits 0 and 120, the sum 150 becomes 120, or
  // 30 if it wraps.
  return added(*value, Relative<T>{to.current, *least, *most}, flags() & parameterWraps);
}

// The templates are defined in this file, so a type that other files ask for needs a line here, or
// linking fails. That includes the types used with toggled, which calls value from the header.
template std::optional<std::uint8_t> AtomView::value() const;
template std::optional<std::int16_t> AtomView::value() const;
template std::optional<std::int32_t> AtomView::value() const;
template std::optional<std::uint32_t> AtomView::value() const;
template std::optional<std::int16_t> ActionParameters::relative(
    const Relative<std::int16_t>&) const;
template std::optional<std::int32_t> ActionParameters::relative(
    const Relative<std::int32_t>&) const;
template std::optional<float> ActionParameters::relative(const Relative<float>&) const;
template std::optional<PointVH> ActionParameters::relative(const Relative<PointVH>&) const;
template std::optional<TransformMatrix> ActionParameters::relative(
    const Relative<TransformMatrix>&) const;
template std::optional<ObjectGraphicsMode> ActionParameters::relative(
    const Relative<ObjectGraphicsMode>&) const;

}  // namespace lumenfold::controller
