/*
 * Turns a number into decimal text of at most twelve places, trims it and stores it as a counted
 * string.
 */
#include "toolbox/controls/sliders/number_text.h"

#include <cfloat>
#include <charconv>

namespace lumenfold {

void AtomDialogFormatNumber(double value, std::int16_t decimals, CountedText out) {
  constexpr int mostDecimals = 12;
  const int count = decimals == -1 ? mostDecimals : std::clamp<int>(decimals, 0, mostDecimals);
  char digits[DBL_MAX_10_EXP + mostDecimals + sizeof "-1."];
  std::string_view text(
      digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, count).ptr);
  // 1.500 becomes 1.5 and 2.000 becomes 2, while 100 without a point keeps its zeros.
  while (text.find('.') != text.npos && (text.ends_with('0') || text.ends_with('.')))
    text.remove_suffix(1);
  storeCounted(out, text == "-0" ? "0" : text);
}

}  // namespace lumenfold
