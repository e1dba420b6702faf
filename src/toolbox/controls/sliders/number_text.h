// Numbers as sliders and parameter dialogs show them.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

/// Rounded to so many decimals, without zeros at the end. -1 asks for the most there are: 12.
void AtomDialogFormatNumber(double value, std::int16_t decimals, CountedText out);

}  // namespace lumenfold
