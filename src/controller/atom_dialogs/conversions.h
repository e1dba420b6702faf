// Between a stored number and the setting of its control. Fixed-point numbers travel as their
// 32 bits; so do the settings of 'fixd' fields and of sliders for anything but longs.
#pragma once

#include "controller/atom_dialogs/parameters.h"

namespace lumenfold {

double AtomDialogValueToControl(const AtomParameter& parameter, double value);
/// Sets the flag when a bound was used, and else leaves it alone.
double AtomDialogControlToValue(const AtomParameter& parameter, double setting, bool* adjusted);

enum class RangeEnd { least, most };
/// As a stored value; where there is no bound, as far as values go.
double AtomDialogRangeBound(const AtomParameter& parameter, RangeEnd end);

/// Towards zero, and held within 32 bits.
std::int32_t truncatedToLong(double number);

/// The number that a value's bytes begin with; none when they are too few.
std::optional<double> storedNumber(const AtomParameter& parameter, const AtomBytes& bytes);
AtomBytes bytesOfNumber(const AtomParameter& parameter, double number);

}  // namespace lumenfold
