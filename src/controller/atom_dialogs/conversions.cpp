/*
 * Converts a parameter's value into the setting of its control and back, and into the bytes that
 * are stored. The parameter's data type chooses the arithmetic, and its kind decides whether
 * fractions survive and where counting starts. The two directions mirror each other in scale and
 * offset, so a change to one usually needs its counterpart in the other. Parameters without a
 * value or a data type pass their number through unchanged.
 */
#include "controller/atom_dialogs/conversions.h"

#include <bit>
#include <cmath>

#include "frame/math/fixed_math.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

enum RangeField { minimumField, maximumField, scaleField };

bool keepsFractions(const AtomParameter& parameter) {
  using namespace parameterKind;
  return parameter.kind == slider || parameter.kind == fixedField || parameter.kind == doubleField;
}

/// Radio buttons count from the minimum.
double firstButtonValue(const AtomParameter& parameter) {
  // A minimum of 3 makes value 5 the button setting 2, and the way back adds the 3 again. Without
  // a minimum the count starts from 0.
  const std::int32_t minimum = parameter.rangeLong(minimumField);
  return parameter.kind == parameterKind::radioButtons && minimum != AtomParameter::noMinimum
             ? minimum
             : 0;
}

double boundedSetting(const AtomParameter& parameter, double value) {
  value = std::min(value, AtomDialogRangeBound(parameter, RangeEnd::most));
  value = std::max(value, AtomDialogRangeBound(parameter, RangeEnd::least));
  return value - firstButtonValue(parameter);
}

double boundedValue(const AtomParameter& parameter, double setting, bool* adjusted) {
  const double wanted = setting + firstButtonValue(parameter);
  const double value = std::min(std::max(wanted, AtomDialogRangeBound(parameter, RangeEnd::least)),
                                AtomDialogRangeBound(parameter, RangeEnd::most));
  // The flag is only ever raised, so the caller must clear it beforehand.
  if (value != wanted) *adjusted = true;
  return value;
}

double realScale(const AtomParameter& parameter) {
  const double scale = parameter.dataType == parameterData::real ? parameter.rangeReal(scaleField)
                                                                 : parameter.rangeLong(scaleField);
  // A scale of 0 counts as none, which also keeps the division on the way back from dividing by
  // zero.
  return scale != 0 ? scale : 1;
}

FixedPoint fixedScale(const AtomParameter& parameter) {
  return parameter.rangeLong(scaleField) != 0 ? parameter.rangeLong(scaleField) : fixedOne;
}

int firstChoiceSetting(const AtomParameter& parameter) {
  return parameter.kind == parameterKind::popUp ? 1 : 0;
}

}  // namespace

double AtomDialogValueToControl(const AtomParameter& parameter, double value) {
  if (!parameter.hasValue() || !parameter.dataType) return value;
  // The parameter's first range field serves as a bit mask: with a mask of 4, the value 6 checks
  // the box and 3 doesn't.
  if (parameter.kind == parameterKind::checkBox)
    return (truncatedToLong(value) & parameter.rangeLong(0)) != 0;
  switch (*parameter.dataType) {
    case parameterData::longInteger:
      return boundedSetting(parameter, value) * realScale(parameter);
    case parameterData::fixed: {
      const FixedPoint scaled =
          multiplyFixed(truncatedToLong(boundedSetting(parameter, value)), fixedScale(parameter));
      // Controls without fractions get the nearest whole number, so one and a half becomes 2. The
      // others keep the fixed-point number itself.
      return keepsFractions(parameter) ? scaled : std::floor(double(scaled) / fixedOne + 0.5);
    }
    case parameterData::real: {
      const double scaled = value * realScale(parameter);
      // A slider holds whole numbers, so the fraction is kept by giving it the value in
      // fixed-point units. The way back divides by fixedOne again.
      if (parameter.kind == parameterKind::slider)
        return truncatedToLong(std::round(scaled * fixedOne));
      return keepsFractions(parameter) ? scaled : truncatedToLong(scaled);
    }
    case parameterData::listed: {
      // The setting is the choice's position, from 1 in a pop-up and from 0 elsewhere. A value
      // that isn't among three choices gives the position behind the last, which is 4 in a pop-up.
      const auto found = std::ranges::find(parameter.choices, truncatedToLong(value),
                                           &AtomParameter::Choice::value);
      return static_cast<int>(found - parameter.choices.begin()) + firstChoiceSetting(parameter);
    }
    default:
      return value;
  }
}

double AtomDialogControlToValue(const AtomParameter& parameter, double setting, bool* adjusted) {
  if (!parameter.hasValue() || !parameter.dataType) return setting;
  if (parameter.kind == parameterKind::checkBox) return setting > 0;
  switch (*parameter.dataType) {
    case parameterData::longInteger:
      return boundedValue(parameter, setting / realScale(parameter), adjusted);
    case parameterData::fixed: {
      // Undoes the rounding's change of units: a whole number is raised to fixed point before the
      // scale is divided out.
      const FixedPoint scaled =
          truncatedToLong(keepsFractions(parameter) ? setting : setting * fixedOne);
      return boundedValue(parameter, divideFixed(scaled, fixedScale(parameter)), adjusted);
    }
    // Real values are not held to their bounds here, and leave the adjusted flag as it was.
    case parameterData::real: {
      const double value = setting / realScale(parameter);
      if (parameter.kind == parameterKind::slider) return value / fixedOne;
      return keepsFractions(parameter) ? value : truncatedToLong(value);
    }
    case parameterData::listed: {
      // The second entry of a pop-up, setting 2, is index 1. A setting outside the choices gives
      // -1.
      const int index = truncatedToLong(setting - firstChoiceSetting(parameter));
      return index >= 0 && index < std::ssize(parameter.choices) ? parameter.choices[index].value
                                                                 : -1;
    }
    default:
      return setting;
  }
}

// For a list, the first and the last choice stand for the two ends. The markers for a missing
// bound become the limits of a 32-bit integer, so callers can compare without asking whether there
// is a bound.
double AtomDialogRangeBound(const AtomParameter& parameter, RangeEnd end) {
  const bool least = end == RangeEnd::least;
  const RangeField field = least ? minimumField : maximumField;
  if (parameter.dataType == parameterData::real) return parameter.rangeReal(field);
  if (parameter.dataType == parameterData::listed && !parameter.choices.empty())
    return (least ? parameter.choices.front() : parameter.choices.back()).value;
  const std::int32_t bound = parameter.rangeLong(field);
  if (least) return bound != AtomParameter::noMinimum ? bound : INT32_MIN;
  return bound != AtomParameter::noMaximum ? bound : INT32_MAX;
}

std::int32_t truncatedToLong(double number) {
  // Clamping would let a NaN through, and converting one to an integer is undefined. Other numbers
  // are held to the range first, so 1e12 gives 2147483647, and -2.9 gives -2.
  if (std::isnan(number)) return 0;
  return static_cast<std::int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX));
}

std::optional<double> storedNumber(const AtomParameter& parameter, const AtomBytes& bytes) {
  BigEndianReader in(bytes);
  const double number =
      parameter.dataType == parameterData::real ? std::bit_cast<double>(in.u64()) : in.i32();
  // Eight bytes are read for a real number and four for the rest. Bytes that are too short give no
  // number at all, not a partial one.
  return in.failed() ? std::nullopt : std::optional(number);
}

AtomBytes bytesOfNumber(const AtomParameter& parameter, double number) {
  const bool isReal = parameter.dataType == parameterData::real;
  AtomBytes bytes(isReal ? sizeof(double) : sizeof(std::int32_t));
  BigEndianWriter out(bytes);
  // Anything but a real number loses its fraction here: 2.7 is stored as the bytes 0, 0, 0, 2.
  isReal ? out.u64(std::bit_cast<std::uint64_t>(number)) : out.i32(truncatedToLong(number));
  return bytes;
}

}  // namespace lumenfold
