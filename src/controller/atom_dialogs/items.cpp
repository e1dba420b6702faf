// From the values container into the items, and back.

#include "controller/atom_dialogs/items.h"

#include <lumenfold/system_services.h>

#include <charconv>
#include <cmath>

#include "controller/atom_dialogs/conversions.h"
#include "controller/atom_dialogs/pictures.h"
#include "controller/atom_dialogs/values.h"
#include "storage/byte_order.h"
#include "toolbox/controls/sliders/number_text.h"

namespace lumenfold {
namespace {

using namespace parameterKind;

bool holdsText(const AtomParameter& parameter) {
  return parameter.kind == textField ||
         (parameter.kind == popUp && parameter.flags & parameterFlag::storesText);
}

// Text is ruled out first, since a pop-up may hold either. Wells, swatches, lines, headers and
// remarks hold neither.
bool holdsNumber(const AtomParameter& parameter) {
  const FourCharacterCode kind = parameter.kind;
  return !holdsText(parameter) && (parameter.isField() || kind == slider || kind == checkBox ||
                                   kind == popUp || kind == radioButtons);
}

LevelSliderState* longSliderOf(const DialogItemRef& item) {
  LevelSliderState** state = levelSliderOf(item);
  return state && (*state)->hasLongValues ? *state : nullptr;
}

// Searches depth first, each parameter before its members. A side covers itemCount() items from
// its first: three radio buttons at 14 answer to 14, 15 and 16. The result refers into the
// parameter lists, so it is valid only while they aren't changed.
std::optional<FoundControl> findControl(ToolboxDialog* dialog, AtomParameters& siblings, int item) {
  for (AtomParameter& each : siblings) {
    for (const PairSide side : each.sides())
      if (item >= each.items[side] && item < each.items[side] + each.itemCount())
        return FoundControl{{dialog, each, side}, siblings};
    if (auto found = findControl(dialog, each.members, item)) return found;
  }
  return std::nullopt;
}

// ---- Showing

std::string fieldText(const AtomParameter& parameter, double setting) {
  // Longs skip the number formatter and have no decimals. A fixed-point setting is divided back
  // into its real number, so one and a half times fixedOne is shown as 1.5.
  if (parameter.kind == longField) return std::to_string(truncatedToLong(setting));
  CountedString text;
  AtomDialogFormatNumber(parameter.kind == fixedField ? setting / fixedOne : setting,
                         static_cast<std::int16_t>(std::clamp(parameter.decimals(), -1, INT16_MAX)),
                         text);
  return std::string(text.view());
}

void giveSliderItsDefault(const ParameterControl& control, AtomContainer description) {
  const AtomParameter& parameter = control.parameter;
  // The default comes from the effect's description, not from the values being shown, and goes
  // through the same conversion as a shown value. Without a default, or for a slider without long
  // values, nothing is set.
  const auto value = storedNumber(parameter, dataOfAtom(description, parameter.defaultAtom));
  LevelSliderState* state = longSliderOf(control.item());
  if (!value || !state) return;
  state->defaultValue = truncatedToLong(AtomDialogValueToControl(parameter, *value));
  state->controlKeySetsDefault = true;
}

ErrorCode showNumber(const ParameterControl& control, const AtomBytes& value) {
  const auto number = storedNumber(control.parameter, value);
  if (!number) return parameterError;
  const double setting = AtomDialogValueToControl(control.parameter, *number);
  if (control.parameter.isField()) {
    control.item().setText(fieldText(control.parameter, setting));
  } else {
    // Whatever isn't a field takes whole settings, so a fraction is cut off: 2.9 becomes 2.
    control.setSetting(truncatedToLong(setting));
  }
  return noError;
}

ErrorCode showText(const ParameterControl& control, const AtomBytes& value) {
  BigEndianReader in(value);
  // The first byte is the length: 3, 'a', 'b', 'c' gives "abc", and bytes after that are ignored.
  // A value shorter than its length byte claims is an error.
  const std::string_view text = charactersOf(in.take(in.u8()));
  if (in.failed()) return parameterError;
  if (control.parameter.kind == textField) {
    control.item().setText(text);
  } else if (const int found = findMenuItem(control.item().menu(), text)) {
    control.item().setValue(found);
  }
  return noError;
}

ErrorCode show(const ParameterControl& control, AtomBytes value) {
  const FourCharacterCode kind = control.parameter.kind;
  if (holdsText(control.parameter)) return showText(control, value);
  if (holdsNumber(control.parameter)) return showNumber(control, value);
  if (kind != imageWell && kind != swatch) return noError;
  // Checked before the contents are replaced, because the drawer and boundedColor() read a whole
  // color from them.
  if (kind == swatch && value.size() < storedColorSize) return parameterError;
  control.contents() = std::move(value);
  control.item().setDrawer(kind == swatch ? AtomDialogDrawSwatch : AtomDialogDrawImageWell);
  invalidateItem(control.dialog, control.number());
  return noError;
}

// ---- Reading

/// What the text begins with, or 0.
double typedNumber(const ParameterControl& control) {
  const std::string text = control.item().text();
  // from_chars accepts neither leading blanks nor a plus sign, so both are skipped. A text of
  // nothing else leaves an empty range, and the number stays 0.
  const char* const start = text.data() + std::min(text.find_first_not_of(" +"), text.size());
  const FourCharacterCode kind = control.parameter.kind;
  double number = 0;
  // A long field reads no exponent, so "1e3" gives 1 there and 1000 in the other number fields.
  // Whatever follows the number is ignored, and a failed parse leaves the 0.
  std::from_chars(start, text.data() + text.size(), number,
                  kind == longField ? std::chars_format::fixed : std::chars_format::general);
  if (kind == doubleField) return number;
  // Fixed-point numbers are rounded to the nearest step, while longs lose their fraction. Either
  // is held within 32 bits.
  return truncatedToLong(kind == fixedField ? std::round(number * fixedOne) : number);
}

/// A check box owns only the bits of its mask.
double withCheckedBits(const ParameterControl& control, AtomContainer values) {
  const AtomParameter& parameter = control.parameter;
  // The other bits come from the container being filled, or are 0 when it has no value yet. With
  // 13 stored and a mask of 4, a checked box gives 13 and an unchecked one 9.
  const AtomBytes stored = storedValue(values, parameter, control.side).value_or(AtomBytes{});
  const std::int32_t bits = truncatedToLong(storedNumber(parameter, stored).value_or(0));
  const std::int32_t mask = parameter.rangeLong(0);
  return control.setting() != 0 ? bits | mask : bits & ~mask;
}

// The range holds the least color followed by the most, and each component is bounded by itself.
// The contents must be there, which read() checks.
AtomBytes boundedColor(const ParameterControl& control, bool* adjusted) {
  const std::span<const std::uint8_t> range = control.parameter.range;
  const RGBTriple least = storedColor(range), most = storedColor(range.subspan(storedColorSize));
  const RGBTriple wanted = storedColor(*control.contents());
  RGBTriple color;
  // Should a least component exceed its most, the most wins; std::clamp would be undefined in that
  // case.
  for (const auto part : {&RGBTriple::red, &RGBTriple::green, &RGBTriple::blue})
    color.*part = std::min(std::max(wanted.*part, least.*part), most.*part);
  if (color != wanted) *adjusted = true;
  return bytesOfColor(color);
}

/// None for what has no value to give.
std::optional<AtomBytes> read(const ParameterControl& control, AtomContainer values,
                              bool* adjusted) {
  const AtomParameter& parameter = control.parameter;
  if (holdsText(parameter)) {
    const CountedString text(parameter.kind == popUp ? control.item().chosenText()
                                                     : control.item().text());
    // The length byte goes along with the characters, in the form that showText() expects.
    return AtomBytes(text.bytes, text.bytes + 1 + text.view().size());
  }
  // Has to come before the test for numbers, which is true of check boxes as well and would store
  // the bare 0 or 1 over the other bits.
  if (parameter.kind == checkBox) return bytesOfNumber(parameter, withCheckedBits(control, values));
  if (holdsNumber(parameter)) {
    const double setting = parameter.isField() ? typedNumber(control) : control.setting();
    return bytesOfNumber(parameter, AtomDialogControlToValue(parameter, setting, adjusted));
  }
  if (parameter.kind == swatch && control.contents()) return boundedColor(control, adjusted);
  return control.contents();
}

ErrorCode AtomDialogReadParameter(AtomDialogState& state, AtomParameter& parameter,
                                  AtomContainer values) {
  if (!parameter.hasValue()) return noError;
  // Both come first: what a check box keeps of a value must be its own side's.
  std::optional<AtomBytes> shown[2];
  bool adjusted[2] = {};
  for (const PairSide side : parameter.sides())
    shown[side] = read({state.dialog, parameter, side}, values, &adjusted[side]);
  for (const PairSide side : parameter.sides()) {
    // A side without a value, such as a well that has no contents, leaves the container as it is.
    if (!shown[side]) continue;
    const ErrorCode error = parameter.sides().size() == 1
                                ? storeSingleValue(values, parameter, *shown[side])
                                : AtomDialogStoreValue(values, parameter, side, *shown[side]);
    if (error != noError) return error;
  }
  if (!adjusted[startSide] && !adjusted[endSide]) return noError;
  PlayAlertBeep(1);
  // Shows what was stored, so that the user sees the bounded value in place of the one entered.
  // Then the control concerned is selected; when both sides were adjusted, it is the end side's.
  const ErrorCode error = AtomDialogShowParameterValue(state, parameter, values);
  DialogItemRef(state.dialog, parameter.items[adjusted[endSide] ? endSide : startSide])
      .selectText();
  return error;
}

}  // namespace

std::int32_t ParameterControl::setting() const {
  // With no button on, the answer is 0, the same as for the first button.
  if (parameter.kind == radioButtons) {
    for (int button = 0; button < parameter.itemCount(); ++button)
      if (item(button).value() != 0) return button;
    return 0;
  }
  // The value in a long slider's own state takes precedence over that of its control.
  const LevelSliderState* state = longSliderOf(item());
  return state ? state->value : item().value();
}

void ParameterControl::setSetting(std::int32_t setting) const {
  // Each button is set, so the old one goes off along with the new one going on. An index outside
  // the set turns them all off.
  if (parameter.kind == radioButtons) {
    for (int button = 0; button < parameter.itemCount(); ++button)
      item(button).setValue(button == setting);
    return;
  }
  if (LevelSliderState* state = longSliderOf(item())) state->value = setting;
  item().setValue(setting);
}

std::optional<FoundControl> controlAtItem(AtomDialogState& state, int item) {
  return findControl(state.dialog, state.parameters, item);
}

LevelSliderState** levelSliderOf(const DialogItemRef& item) {
  constexpr int variations = 16;
  const ControlHandle control = item.control();
  // A definition id is the definition times 16 plus a variation, so dividing drops the variation:
  // 48 to 63 all give 3. A slider is thus recognized in any variation.
  return control && (*control)->definitionId / variations ==
                        controlDefinition::levelSlider / variations
             ? levelSliderStateOf(control)
             : nullptr;
}

ErrorCode AtomDialogShowParameterValue(AtomDialogState& state, AtomParameter& parameter,
                                       AtomContainer values) {
  if (!parameter.hasValue()) return noError;
  for (const PairSide side : parameter.sides()) {
    auto value = storedValue(values, parameter, side);
    // A missing value is no error: the control keeps what it shows, and a pair's other side isn't
    // tried after it.
    if (!value) return noError;
    const ParameterControl control{state.dialog, parameter, side};
    if (const ErrorCode error = show(control, std::move(*value))) return error;
    if (parameter.kind == slider) giveSliderItsDefault(control, state.workingCopy);
    // The first field to be shown, in the order of the calls, becomes the first edit item; later
    // ones find it set.
    if (parameter.isField() && state.firstEditItem == 0)
      state.firstEditItem = static_cast<std::int16_t>(control.number());
  }
  return noError;
}

ErrorCode AtomDialogReadValues(ToolboxDialog*, AtomDialogState& state, AtomContainer values) {
  if (!state.workingCopy) return parameterError;
  // The container gets its effect type before any parameter is stored. Parameters are read from
  // the items, but the type can come only from the working copy, hence the check above.
  if (const ErrorCode error = copyEffectType(state.workingCopy, values)) return error;
  return AtomDialogWalkParameters(state.parameters, [&](AtomParameter& parameter) {
    return AtomDialogReadParameter(state, parameter, values);
  });
}

}  // namespace lumenfold
