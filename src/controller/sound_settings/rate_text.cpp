/*
 * Converts sample rates, fixed-point hertz counted in units of fixedOne, to kilohertz text through
 * whole-number division by 1000, and reads them back in pure integer arithmetic, so that parsing
 * adds no floating-point error.
 */
#include "controller/sound_settings/rate_text.h"

#include <charconv>

namespace lumenfold {

constexpr std::uint32_t hertzPerKilohertz = 1000;

static std::string withThreeDecimals(double number) {
  char text[16];
  return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed, 3).ptr};
}

std::string kilohertzText(SampleRate rate) {
  return withThreeDecimals(static_cast<double>(rate / hertzPerKilohertz) / fixedOne);
}

std::string shortKilohertzText(SampleRate rate) {
  // Rounds half up to whole thousandths before the text is made; 64 bits leave room for the added
  // half.
  const std::uint64_t thousandths =
      (std::uint64_t{rate / hertzPerKilohertz} * 1000 + fixedOne / 2) / fixedOne;
  std::string text = withThreeDecimals(static_cast<double>(thousandths) / 1000);
  // The point stops the erasing, so "8.000" becomes "8." and then "8".
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  return text;
}

std::optional<SampleRate> rateOfKilohertzText(std::string_view text) {
  text = text.substr(0, text.find_last_not_of(' ') + 1);
  const std::string_view lead = text.substr(0, text.find_first_not_of("-+0 "));
  std::uint64_t digits = 0;
  std::optional<int> decimals;
  for (const char each : text.substr(lead.size())) {
    if ((each == '.' || each == ',') && !decimals) {
      decimals = 0;
      continue;
    }
    // The bound keeps digits * 10 + 9 within 64 bits.
    if (each < '0' || each > '9' || digits > (UINT64_MAX - 9) / 10) return std::nullopt;
    digits = digits * 10 + static_cast<unsigned>(each - '0');
    if (decimals) ++*decimals;
  }
  // "44.1" arrives as 441 with one decimal: 441 * 1000 * fixedOne / 10.
  unsigned __int128 rate = static_cast<unsigned __int128>(digits) * hertzPerKilohertz * fixedOne;
  for (int i = 0; i < decimals.value_or(0); ++i) rate /= 10;
  // A minus before zero is accepted.
  const bool negative = rate != 0 && lead.find('-') != lead.npos;
  if (negative || rate > UINT32_MAX) return std::nullopt;
  return static_cast<SampleRate>(rate);
}

}  // namespace lumenfold
