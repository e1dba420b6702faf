// The values container has 'what', and under the type and id that each parameter names an atom
// with its value: a number, a colour, a counted text or a picture. A pair whose values differ has
// children there instead:
//
//   'twnt' the data type, 'data' start and end back to back      (long, fixed, colour, double)
//   'twnt' 'atom', 'data' start, 'data' end                      (all others)
#pragma once

#include "controller/atom_dialogs/parameters.h"

namespace lumenfold {

/// The bytes that the side's value begins with; none when the container has no such atom.
std::optional<AtomBytes> storedValue(AtomContainer values, const AtomParameter& parameter,
                                     PairSide side);

/// The end comes last: it makes the atom a pair, or a single value when both are equal.
ErrorCode AtomDialogStoreValue(AtomContainer values, const AtomParameter& parameter, PairSide side,
                               const AtomBytes& value);
/// In the place of a pair too.
ErrorCode storeSingleValue(AtomContainer values, const AtomParameter& parameter,
                           const AtomBytes& value);

ErrorCode copyEffectType(AtomContainer description, AtomContainer values);

}  // namespace lumenfold
