// Each kind of parameter puts its items at the cursor, and moves the cursor below them.

#include <cmath>

#include "controller/atom_dialogs/conversions.h"
#include "controller/atom_dialogs/items.h"
#include "controller/atom_dialogs/layout.h"
#include "controller/atom_dialogs/pictures.h"
#include "drawing/geometry/rectangles.h"
#include "frame/math/fixed_math.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// Space between neighbours on a row. Sums that allow for a connector count it twice, once for each
// side of the word.
constexpr int gap = 5;
/// Of the templates for fields, sliders and wells.
enum LabelledItem { labelItem = 1, startItem, connectorItem, endItem, unitsItem };

// Walks the list two strings at a time: an odd index holds a key, whose first four bytes are
// compared with the use, and the next index holds its units. The first empty key ends the search.
// No use or no match gives an empty string, on which the callers put the units item away.
std::string AtomDialogUnitsLabel(const AtomParameter& parameter) {
  if (parameter.use == 0) return {};
  for (int index = 1; index < INT16_MAX; index += 2) {
    const std::string key = listedString(unitNames, index);
    if (key.empty()) break;
    if (BigEndianReader(bytesOf(key)).u32() == parameter.use)
      return listedString(unitNames, index + 1);
  }
  return {};
}

// Starts at 1, or at 2 to leave room for a minus sign, and adds 1 for each limit passed: 32767
// passes four and gives 5. The limits end at 1,000,000, so INT32_MAX gives 7.
int AtomDialogDigitCount(std::int32_t number) {
  int count = number < 0 ? 2 : 1;
  for (std::uint32_t limit = 10; limit <= 1'000'000; limit *= 10)
    count += magnitude(number) > limit;
  return count;
}

int charactersOfField(const AtomParameter& parameter) {
  constexpr int longestText = 255;
  // In a range of doubles this is the low half of the first one, so the doubleField case goes to
  // rangeReal and ignores bounded.
  const std::int32_t maximum = parameter.rangeLong(1);
  const bool bounded = maximum != AtomParameter::noMaximum;
  switch (parameter.kind) {
    case parameterKind::longField:
      return AtomDialogDigitCount(bounded ? maximum : INT32_MAX);
    case parameterKind::fixedField:
      return AtomDialogDigitCount(bounded ? fixedToShortRounded(maximum) : INT16_MAX);
    case parameterKind::doubleField:
      return AtomDialogDigitCount(truncatedToLong(parameter.rangeReal(1)));
    default:
      return std::clamp(parameter.rangeLong(0), 0, longestText);
  }
}

// The second number of a text field's range, held within 0 to 255 because fieldBeside multiplies
// the line height by it. At 0 the field stays on its label's row.
int furtherLinesOfField(const AtomParameter& parameter) {
  constexpr int mostLines = 255;
  return parameter.kind == parameterKind::textField
             ? std::clamp(parameter.rangeLong(1), 0, mostLines)
             : 0;
}

// Converts both bounds to control units. A level slider gets them unclamped in its own state; the
// control's own minimum and maximum are set for any item, held to 16 bits.
void giveSliderItsRange(const DialogItemRef& item, const AtomParameter& parameter) {
  const auto settingAt = [&](RangeEnd end) {
    return truncatedToLong(
        AtomDialogValueToControl(parameter, AtomDialogRangeBound(parameter, end)));
  };
  const std::pair<int, int> range =  // a negative scale turns it round
      std::minmax({settingAt(RangeEnd::least), settingAt(RangeEnd::most)});
  if (LevelSliderState** slider = levelSliderOf(item)) {
    LevelSliderState& state = **slider;
    state.hasLongValues = true;
    // Starting at the minimum keeps the value inside the new range, whatever it was before.
    state.value = state.minimum = range.first;
    state.maximum = range.second;
    state.showsFixedPoint =
        parameter.dataType == parameterData::fixed || parameter.dataType == parameterData::real;
    state.decimals = !state.showsFixedPoint     ? 0
                     : parameter.decimals() < 0 ? 5
                                                : parameter.decimals();
    // One unit of the last decimal shown. With fixedOne at 65536, 2 decimals give 655.36, cut to
    // 655; 5 decimals give 0.66, cut to 0 and raised to 1 so that the step is never zero.
    const double step = state.showsFixedPoint ? fixedOne / std::pow(10, state.decimals) : 1;
    state.step = std::max(truncatedToLong(step), 1);
  }
  // Clamped before the cast, which alone would wrap: 40000 becomes 32767 and not -25536.
  const auto held = [](int bound) {
    return static_cast<std::int16_t>(std::clamp(bound, INT16_MIN, INT16_MAX));
  };
  ControlSetMinimum(item.control(), held(range.first));
  ControlSetMaximum(item.control(), held(range.second));
}

}  // namespace

void ParameterLayout::layOutLine(AtomParameter& parameter) {
  const int item = AtomDialogAppendTemplate(itemTemplate::line) + 1;
  put(item, {cursor_.top, cursor_.left, cursor_.top + 1, cursor_.right});
  // While measuring there is no item that could take a drawer.
  if (makesItems()) DialogItemRef(dialog_, item).setDrawer(AtomDialogDrawSwatch);
  record(parameter, startSide, item);
  cursor_.top += 1 + font_.ascent;
}

void ParameterLayout::layOutRemark(AtomParameter& parameter) {
  const int item = AtomDialogAppendTemplate(itemTemplate::remark) + 1;
  put(item, row(textWidth(parameter.label) + halfLine()), parameter.label);
  record(parameter, startSide, item);
  cursor_.top += lineHeight() + halfLine();
}

void ParameterLayout::layOutCheckBoxes(AtomParameter& parameter) {
  const int item = AtomDialogAppendTemplate(itemTemplate::checkBoxes) + 1;
  // The first box of a pair is only as wide as its label and the box itself need, so that the
  // second, which has no text, can follow directly. A single check box takes the full width.
  const Box first =
      row(isPair(parameter) ? textWidth(parameter.label) + lineHeight() + gap : cursor_.width());
  put(item, first, parameter.label);
  record(parameter, startSide, item);
  if (isPair(parameter)) {
    put(item + 1, first.next(0, lineHeight()));
    record(parameter, endSide, item + 1);
  } else {
    putAway({item + 1});
  }
  cursor_.top = first.bottom + halfLine();
}

// ---- Choices

void ParameterLayout::layOutRadioButtons(AtomParameter& parameter) {
  // Every button gets the width of the longest name, so that their right edges agree. The two line
  // heights leave room for the button beside its text.
  int width = 0;
  for (const AtomParameter::Choice& choice : parameter.choices)
    width = std::max(width, textWidth(choice.name) + textWidth(" ") + 2 * lineHeight());
  // A pair can't have two columns, since its end set already takes the right half.
  const bool twoColumns = group_.flags & parameterFlag::twoColumnsOfButtons && !isPair(parameter) &&
                          cursor_.width() > 2 * width;
  layOutButtonSet(parameter, startSide, width, twoColumns);
  if (isPair(parameter)) layOutButtonSet(parameter, endSide, width, false);
  noteControlWidth(twoColumns ? cursor_.width() / 2 : width);
}

void ParameterLayout::layOutButtonSet(AtomParameter& parameter, PairSide side, int width,
                                      bool twoColumns) {
  // An odd count puts the extra button at the left: 5 choices in two columns make 3 rows, with 3
  // buttons at the left and 2 at the right. With no choices rows is 0, but then the loop that
  // divides by it doesn't run.
  const int count = parameter.itemCount(), rows = twoColumns ? (count + 1) / 2 : count;
  const int rowHeight = lineHeight() + lineHeight() / 3;
  const int middle = cursor_.left + cursor_.width() / 2;
  for (int index = 0; index < count; ++index) {
    const int item = AtomDialogAppendTemplate(itemTemplate::radioButton) + 1;
    const bool atRight = side == endSide || index >= rows;
    const int top = cursor_.top + index % rows * rowHeight, left = atRight ? middle : cursor_.left;
    const int right = !twoColumns ? std::min(left + width, cursor_.right)
                      : atRight   ? cursor_.right
                                  : middle;
    put(item, {top, left, top + lineHeight(), right}, parameter.choices[index].name);
    // The first button stands for its whole set; itemCount() tells how many buttons the set has.
    if (index == 0) record(parameter, side, item);
  }
  // The number of choices comes from the description, so the product is made in 64 bits and the
  // cursor stops at INT16_MAX.
  cursor_.top = static_cast<int>(
      std::min<std::int64_t>(cursor_.top + std::int64_t{rows} * rowHeight, INT16_MAX));
}

void ParameterLayout::layOutPopUps(AtomParameter& parameter) {
  const int item = AtomDialogAppendTemplate(itemTemplate::popUps) + 1;
  const std::string title = parameter.label + suffix_;
  const int titleWidth = labelWidth(textWidth(title) + 15);
  Box last{cursor_.top, cursor_.left, cursor_.top + popUpHeight(), cursor_.right};
  // Without a menu, as while measuring, even a pair takes the single branch below. Both branches
  // give the same bottom, so the measured height still holds.
  const MenuHandle menu = makesItems() ? newMenu(title) : nullptr;
  for (const AtomParameter::Choice& choice : parameter.choices) appendMenuItem(menu, choice.name);
  // Has to come after the last choice is appended and before the menu's width is read for a pair.
  MenuComputeSize(menu);
  record(parameter, startSide, item);
  if (!isPair(parameter) || !menu) {
    putPopUp(item, last, menu, title, titleWidth);
    putAway({item + 1, item + 2});
  } else {
    const int listWidth = (*menu)->width + gap;
    Box first = last;
    first.right = first.left + titleWidth + listWidth;
    // When the first pop-up alone would pass the edge, the room is shared. With 300 to fill, a
    // title of 80 and a connector of 20, room is 190 and the first ends at 180: its list and the
    // second pop-up get 100 each.
    if (first.right > cursor_.right) {
      const int room = cursor_.width() - textWidth(connector_) - titleWidth - 2 * gap;
      first.right = first.left + titleWidth + gap + room / 2;
    }
    const Box connector = first.next(0, textWidth(connector_));
    last = connector.next(0, std::min(listWidth, cursor_.right - connector.right));
    putPopUp(item, first, menu, title, titleWidth);
    put(item + 1, connector, connector_);
    // Shares the first one's menu, and has no title because the connector introduces it.
    putPopUp(item + 2, last, menu, "", 0);
    record(parameter, endSide, item + 2);
  }
  noteControlWidth(last.right - cursor_.left);
  cursor_.top = last.bottom + halfLine();
}

// ---- A label, and one control or two

ParameterLayout::Box ParameterLayout::putLabel(int item, const std::string& text, int top, int left,
                                               int margin) {
  const Box label{top, left, top + lineHeight(), left + labelWidth(textWidth(text) + margin)};
  put(item, label, text);
  return label;
}

/// Side by side; answers the last one.
ParameterLayout::Box ParameterLayout::putControls(AtomParameter& parameter, int base,
                                                  const Box& first, const Box& connectorRows) {
  put(base + startItem, first);
  record(parameter, startSide, base + startItem);
  // The template brings a connector and a second control in any case, so a single parameter has to
  // move them out of sight.
  if (!isPair(parameter)) {
    putAway({base + connectorItem, base + endItem});
    return first;
  }
  const Box between = first.next(gap, textWidth(connector_));
  const Box second = between.next(gap, first.width());
  // The connector takes its rows from connectorRows, as a control may be taller than a line of
  // text: beside wells the word stays level with the label.
  put(base + connectorItem, {connectorRows.top, between.left, connectorRows.bottom, between.right},
      connector_);
  put(base + endItem, second);
  record(parameter, endSide, base + endItem);
  return second;
}

ParameterLayout::Box ParameterLayout::fieldBeside(const AtomParameter& parameter, const Box& label,
                                                  int furtherLines) const {
  // A field of several lines goes below its label, any other beside it.
  const int top = furtherLines > 0 ? label.bottom + font_.descent + font_.leading
                                   : label.top + (isFirstRow() ? 3 : 0);
  const int bottom = top + (lineHeight() + font_.leading) * (furtherLines + 1);
  // controlWidth is counted from the label's left, so fields in columns end at one edge, however
  // many characters each would need.
  if (group_.inColumns) return {top, label.right, bottom, label.left + group_.controlWidth};
  if (furtherLines > 0) return {top, cursor_.left, bottom, cursor_.right};
  const int left = label.right, between = textWidth(connector_) + 2 * gap;
  const int right = left + (charactersOfField(parameter) + 2) * textWidth("0");
  if (!isPair(parameter)) return {top, left, bottom, std::min(right, cursor_.right)};
  // The second field is as wide as the first. From 100 to 150 with 30 between, it would end at 2 *
  // 150 - 100 + 30 = 230. If that passes the edge, both are narrowed to half the room less the
  // space between.
  const bool bothFit = 2 * right - left + between <= cursor_.right;
  return {top, left, bottom, bothFit ? right : left + (cursor_.right - left) / 2 - between};
}

void ParameterLayout::layOutFields(AtomParameter& parameter) {
  const int base = AtomDialogAppendTemplate(itemTemplate::fields);
  const int furtherLines = furtherLinesOfField(parameter);
  const int perRow = group_.use == "3by3"_4cc && !isPair(parameter) ? 3 : 1;
  const int position = group_.fieldCount % perRow;
  // Counted only when placing. Measuring the same field beforehand must not move it on to the next
  // position of its row.
  if (placing_) ++group_.fieldCount;
  // In a row of three the positions 0, 1 and 2 start at 0, 100 and 200 of a width of 300. With one
  // field per row the position is always 0.
  const Box label = putLabel(base + labelItem, parameter.label + (furtherLines > 0 ? "" : suffix_),
                             cursor_.top + (isFirstRow() ? 3 : 0),
                             cursor_.left + cursor_.width() * position / 3, 2 * gap);
  const Box first = fieldBeside(parameter, label, furtherLines);
  noteControlWidth(first.right - label.left);
  Box last = putControls(parameter, base, first, first);
  if (furtherLines > 0) putWrappingField(base + startItem, first);
  // putControls has just set the pair side by side. Here the connector and the second field move
  // below the first, and the connector keeps the text it was given there.
  if (isPair(parameter) && furtherLines > 0) {
    const int space = font_.descent + font_.leading, top = first.bottom + space;
    const Box connector{top, first.left, top + lineHeight() + font_.leading, first.right};
    last = {connector.bottom + space, first.left,
            connector.bottom + space + first.bottom - first.top, first.right};
    put(base + connectorItem, connector);
    putWrappingField(base + endItem, last);
  }
  const std::string units = AtomDialogUnitsLabel(parameter);
  // Units are dropped when they don't fit to the right of the last control, as beside a field that
  // fills the pane.
  if (!units.empty() && textWidth(units) + 2 * gap < cursor_.right - last.right) {
    put(base + unitsItem, last.next(gap, textWidth(units) + gap), units);
  } else {
    putAway({base + unitsItem});
  }
  // Kept: a last row that isn't full has no room of its own.
  if (position == perRow - 1) cursor_.top = last.bottom + font_.ascent;
}

void ParameterLayout::layOutSliders(AtomParameter& parameter) {
  // Used when there is no slider to ask for its height, as while measuring, so the choice of page
  // rests on it.
  constexpr int measuredHeight = 42;
  const int base = AtomDialogAppendTemplate(itemTemplate::sliders);
  int right = cursor_.right;
  // The units claim the right edge first, and the sliders share what is left.
  if (const std::string units = AtomDialogUnitsLabel(parameter); !units.empty()) {
    right -= textWidth(units) + 2 * gap;
    put(base + unitsItem, {cursor_.top, right + gap, cursor_.top + lineHeight(), cursor_.right},
        units);
  } else {
    putAway({base + unitsItem});
  }
  const Box label =
      putLabel(base + labelItem, parameter.label + suffix_, cursor_.top, cursor_.left, halfLine());
  // With the label ending at 100, right at 400 and a connector of 30, each slider gets 130: 100 to
  // 230, the word from 235 to 265, then 270 to 400.
  if (isPair(parameter))
    right = label.right + (right - label.right - textWidth(connector_) - 2 * gap) / 2;
  LevelSliderState** const slider =
      makesItems() ? levelSliderOf({dialog_, base + startItem}) : nullptr;
  const int height = slider ? (*slider)->layoutHeight + 6 : measuredHeight;
  const Box first{cursor_.top, label.right, cursor_.top + height, right};
  // Both controls get the range, even if putControls then puts the second away.
  if (makesItems())
    for (const int item : {startItem, endItem})
      giveSliderItsRange({dialog_, base + item}, parameter);
  noteControlWidth(putControls(parameter, base, first, first).right - label.left);
  cursor_.top = first.bottom;
}

void ParameterLayout::layOutWells(AtomParameter& parameter) {
  const int base = AtomDialogAppendTemplate(itemTemplate::wells);
  // Centres the label's line on the height of the well.
  const Box label =
      putLabel(base + labelItem, parameter.label + suffix_,
               cursor_.top + heightOf(wellBounds) / 2 - halfLine(), cursor_.left, gap);
  const Box well{cursor_.top + 1, label.right + gap, cursor_.top + 1 + heightOf(wellBounds),
                 label.right + gap + widthOf(wellBounds)};
  noteControlWidth(well.right - label.left);
  putControls(parameter, base, well, label);
  cursor_.top = well.bottom + halfLine();
}

void ParameterLayout::layOutSwatches(AtomParameter& parameter) {
  const int base = AtomDialogAppendTemplate(itemTemplate::wells);
  const Box label =
      putLabel(base + labelItem, parameter.label + suffix_, cursor_.top, cursor_.left, halfLine());
  // No gap here, because the label's margin of half a line already separates them. The swatch is a
  // square of one line, so it shares the label's rows.
  const Box swatch = label.next(0, lineHeight());
  noteControlWidth(swatch.right - label.left);
  putControls(parameter, base, swatch, label);
  cursor_.top = label.bottom + halfLine();
}

}  // namespace lumenfold
