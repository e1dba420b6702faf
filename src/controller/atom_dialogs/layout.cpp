/*
 * Turns the tree of parameters into dialog items, row by row down a pane and over as many pages as
 * that takes. While placing, each parameter is laid out twice by the same code: a first pass makes
 * no items and finds the height and the widths of columns, then the cursor goes back and a second
 * pass makes the items. Whatever wouldn't fit starts a new page between the two. Both passes share
 * the cursor, the current group and the first error met, and a pop-up for choosing pages is added
 * last.
 */
#include "controller/atom_dialogs/layout.h"

#include <lumenfold/text_drawing.h>

#include "drawing/geometry/rectangles.h"

namespace lumenfold {
namespace {

constexpr int frameMargin = 10;
constexpr std::string_view noPageTitle = " ";
enum HeaderItem { topRule = 1, leftSide, rightSide, groupTitle };

bool showsTitle(const AtomParameter& header) {
  return !header.label.empty() && !(header.flags & parameterFlag::hidesTitle);
}

}  // namespace

ParameterLayout::ParameterLayout(AtomDialogState& state)
    : state_(state),
      dialog_(state.dialog),
      pane_{state.paneBounds.top, state.paneBounds.left, state.paneBounds.bottom,
            state.paneBounds.right},
      cursor_(pane_) {
  // The metrics are those of the current port, so the dialog must be current, with its font set,
  // before a layout is constructed.
  GetPortFontMetrics(&font_);
}

// ---- The walk

ErrorCode ParameterLayout::layOut() {
  ErrorCode error = layOutAll(state_.parameters, 0);
  // Closes a header that is still open at the top level; when none is, the call does nothing.
  if (error == noError) error = AtomDialogFinishGroup(true);
  // Counted before the pop-up of pages is added, so that searches up to this count, such as the
  // one for drop targets, leave it out.
  state_.builtItemCount = DialogCountItems(dialog_);
  return error == noError && pageMenu_ ? addPagePopUp() : error;
}

ErrorCode ParameterLayout::layOutAll(AtomParameters& parameters, int depth) {
  for (AtomParameter& each : parameters) {
    const bool isLast = depth == 0 && &each == &parameters.back();
    // A nested group overwrites the widths and flags of the one around it, so these are put back
    // once it is done. That mustn't happen between its two passes, since the second needs the
    // widths found by the first.
    const Group outer = group_;
    const ErrorCode error =
        placing_ ? measureAndPlace(each, depth, isLast) : layOutWithMembers(each, depth, isLast);
    if (error != noError) return error;
    if (each.isGroup) group_ = outer;
  }
  return noError;
}

ErrorCode ParameterLayout::measureAndPlace(AtomParameter& parameter, int depth, bool isLast) {
  const Box before = cursor_;
  placing_ = false;
  if (const ErrorCode error = layOutWithMembers(parameter, depth, isLast)) return error;
  placing_ = true;
  // Takes the row that the measuring pass reached and sends the cursor back to where it began.
  // With a pane ending at 300, a group may end at exactly 300, but a single parameter must end by
  // 299.
  const int end = std::exchange(cursor_, before).top;
  const bool fits = parameter.isGroup ? end <= pane_.bottom : end < pane_.bottom;
  // What is too tall for any page needs no empty one before it.
  if (!fits && depth == 0 && !isFirstRow()) AtomDialogStartPage();
  const ErrorCode error = layOutWithMembers(parameter, depth, isLast);
  state_.lowestRow = std::max(state_.lowestRow, cursor_.top);
  return error;
}

ErrorCode ParameterLayout::layOutWithMembers(AtomParameter& parameter, int depth, bool isLast) {
  if (!parameter.isGroup) return AtomDialogLayoutParameter(parameter, depth);
  // A header with neither frame nor title returns without setting this. Were the outer group's
  // header still here, finishing the inner group would close the outer one.
  group_.header = nullptr;
  if (const ErrorCode error = AtomDialogLayoutParameter(parameter, depth)) return error;
  if (const ErrorCode error = layOutAll(parameter.members, depth + 1)) return error;
  return AtomDialogFinishGroup(isLast);
}

ErrorCode ParameterLayout::AtomDialogLayoutParameter(AtomParameter& parameter, int depth) {
  using Self = ParameterLayout;
  using namespace parameterKind;
  static constexpr std::pair<FourCharacterCode, void (Self::*)(AtomParameter&)> kinds[] = {
      {header, &Self::layOutHeader},     {line, &Self::layOutLine},
      {remark, &Self::layOutRemark},     {checkBox, &Self::layOutCheckBoxes},
      {popUp, &Self::layOutPopUps},      {radioButtons, &Self::layOutRadioButtons},
      {textField, &Self::layOutFields},  {longField, &Self::layOutFields},
      {fixedField, &Self::layOutFields}, {doubleField, &Self::layOutFields},
      {slider, &Self::layOutSliders},    {imageWell, &Self::layOutWells},
      {swatch, &Self::layOutSwatches},
  };
  if (parameter.isIncomplete) return parameterError;
  // A page is titled by its first label, and by a second one if that is at the top level: "Blur"
  // and "Edges" are joined by the separator. Measuring is left out, or labels would count twice.
  if (placing_ && (pageTitleLabels_ == 0 || (pageTitleLabels_ == 1 && depth == 0))) {
    if (pageTitleLabels_++ != 0) pageTitle_ += listedString(layoutWords, pageTitleSeparator);
    pageTitle_ += parameter.label;
  }
  for (const auto& [kind, layOutKind] : kinds)
    if (kind == parameter.kind) (this->*layOutKind)(parameter);
  return error_;
}

// ---- Groups

void ParameterLayout::layOutHeader(AtomParameter& parameter) {
  group_.flags = parameter.flags;
  group_.use = parameter.use;
  group_.fieldCount = 0;
  // Columns are used only while placing, because their widths aren't known until the measuring
  // pass has seen every member. That pass starts them again from 0.
  group_.inColumns = placing_ && parameter.flags & parameterFlag::inColumns;
  if (!placing_) group_.labelWidth = group_.controlWidth = 0;
  const bool framed = parameter.flags & parameterFlag::framed;
  if (!framed && !showsTitle(parameter)) return;

  const int base = AtomDialogAppendTemplate(itemTemplate::header);
  group_.header = &parameter;
  group_.ruleTop = cursor_.top + halfLine() + (isFirstRow() ? 3 : 0);
  // The group's other items are found from this one number, both when it is finished and when it
  // is switched as a dependent.
  record(parameter, startSide, base + topRule);
  // A group box draws the frame, once its bottom is known.
  putAway({base + topRule, base + leftSide, base + rightSide});
  int bottom = cursor_.top + font_.descent + 2;
  if (showsTitle(parameter)) {
    const std::string title = parameter.label + suffix_;
    put(base + groupTitle, row(textWidth(title) + 5), title);
    bottom = (framed && !placing_ ? group_.ruleTop : cursor_.top) + lineHeight();
  } else {
    putAway({base + groupTitle});
  }
  cursor_.top = bottom - font_.descent + 12;
  if (!framed) return;
  // AtomDialogFinishGroup() gives these margins back, and tests the same flag to do so.
  cursor_.left += frameMargin;
  cursor_.right -= frameMargin;
}

ErrorCode ParameterLayout::AtomDialogFinishGroup(bool isLast) {
  constexpr std::int16_t groupBox = controlDefinition::groupBox + 4, groupBoxMinimum = 131;
  // Taking the header out of the group keeps it from being closed twice.
  AtomParameter* const header = std::exchange(group_.header, nullptr);
  if (!header) return noError;
  const int closing = AtomDialogAppendTemplate(itemTemplate::line) + 1;
  // Recorded even when the item is put away below, so that it is switched along with the rest of
  // the group.
  if (makesItems()) header->closingItem = closing;
  if (!(group_.flags & parameterFlag::framed)) {
    putAway({closing});
    return error_;
  }
  cursor_.left -= frameMargin;
  cursor_.right += frameMargin;
  if (makesItems()) {
    const bool titled = showsTitle(*header);
    // The frame can be made only now that the cursor has passed the last member. Its top lies 10
    // above the rule with a title and 5 without: a rule at 100 gives 90 or 95.
    const Box frame{group_.ruleTop - (titled ? 10 : 5), cursor_.left, cursor_.top + 1,
                    cursor_.right};
    const Rectangle bounds = frame.rectangle();
    const CountedString title(titled ? header->label + suffix_ : "");
    const int titleItem = header->items[startSide] - topRule + groupTitle;
    // The group box draws the title itself, so the template's text is emptied and moved away.
    DialogItemRef(dialog_, titleItem).setText("");
    putAway({titleItem});
    putControl(closing, itemKind::button,
               ControlCreate(dialog_, &bounds, title, true, 0, groupBoxMinimum, 0, groupBox, 0),
               frame);
  }
  cursor_.top += isLast ? 2 : halfLine();
  return error_;
}

// ---- Pages

void ParameterLayout::AtomDialogStartPage() {
  if (!pageMenu_) pageMenu_ = newMenu("");
  // Ends the page so far: its title goes into the menu and its last item into pageEnds, whose
  // entries must stay in step with the menu's. Items appended from here on belong to the next
  // page.
  appendMenuItem(pageMenu_, std::exchange(pageTitle_, {}));
  pageTitleLabels_ = 0;
  state_.pageEnds.push_back(DialogCountItems(dialog_));
  cursor_ = pane_;
}

std::string ParameterLayout::firstTextOfPage(int page) const {
  // With pageEnds of 30 and 55, page 1 has the items 31 to 55; page 0 begins after the dialog's
  // own items. A page without any text is called by its index, counted from 0.
  const int before = page == 0 ? state_.baseItemCount : state_.pageEnds[page - 1];
  for (int item = before + 1; item <= state_.pageEnds[page]; ++item)
    if (std::string text = DialogItemRef(dialog_, item).text(); !text.empty()) return text;
  return std::to_string(page);
}

ErrorCode ParameterLayout::addPagePopUp() {
  // Ends the last page too, which nothing else does. It has to come before the pop-up's own items
  // are appended, since those belong to no page.
  AtomDialogStartPage();
  for (int page = 0; page < std::ssize(state_.pageEnds); ++page) {
    const auto item = static_cast<std::int16_t>(page + 1);
    if (menuItemText(pageMenu_, item) == noPageTitle)
      MenuSetItemText(pageMenu_, item, CountedString(firstTextOfPage(page)));
  }
  MenuComputeSize(pageMenu_);
  const int base = AtomDialogAppendTemplate(itemTemplate::popUps);
  // Sits 6 above the pane, but not above the dialog's top edge: for a height of 20, a pane at 40
  // puts it at 14 and a pane at 20 puts it at 0.
  const int top = std::max(pane_.top - popUpHeight() - 6, 0);
  putPopUp(base + 1, {top, pane_.left, top + popUpHeight(), pane_.right}, pageMenu_, "", 0);
  putAway({base + 2, base + 3});
  if (error_ == noError) state_.pagePopUpItem = static_cast<std::int16_t>(base + 1);
  return error_;
}

// ---- Items

Rectangle ParameterLayout::Box::rectangle() const {
  // Coordinates are held to one distance either way, so that putAway() can add that distance and
  // still stay below twice as much. A bottom above its top, or a right before its left, gives an
  // empty rectangle.
  const auto held = [](int coordinate) {
    return static_cast<std::int16_t>(std::clamp(coordinate, -putAwayDistance, putAwayDistance - 1));
  };
  return {held(top), held(left), held(std::max(top, bottom)), held(std::max(left, right))};
}

int ParameterLayout::AtomDialogAppendTemplate(std::int16_t id) {
  constexpr int mostItems = 32000;
  // The result is the count before appending, so the template's first item is base + 1. While
  // measuring nothing is appended and the number refers to no new item, which is why the methods
  // that take it check makesItems() first.
  const int base = DialogCountItems(dialog_);
  if (!makesItems()) return base;
  const Handle items = LoadResourceById("DITL"_4cc, id);
  if (!items) {
    // A missing resource may leave no error code behind, so one is supplied.
    error_ = LastResourceError() != noError ? LastResourceError() : resourceNotFoundError;
    return base;
  }
  // Item numbers are passed on as 16 bits, hence the limit. Beyond it nothing is appended, and the
  // unchanged count below reports that just like a failed append.
  if (base < mostItems)
    DialogAppendItems(dialog_, items, static_cast<std::int16_t>(-state_.paneItem));
  FreeResourceHandle(items);
  if (DialogCountItems(dialog_) == base) error_ = memoryFullError;
  return base;
}

void ParameterLayout::put(int item, const Box& box) const {
  if (makesItems()) DialogItemRef(dialog_, item).setBounds(box.rectangle());
}

void ParameterLayout::put(int item, const Box& box, std::string_view text) const {
  put(item, box);
  if (makesItems()) DialogItemRef(dialog_, item).setText(text);
}

/// Hidden too, or the tab key would find them.
void ParameterLayout::putAway(std::initializer_list<int> items) const {
  if (!makesItems()) return;
  for (const int number : items) {
    const DialogItemRef item(dialog_, number);
    // Moving an item a second time would add the distance again and could take it out of 16 bits.
    if (isPutAway(item)) continue;
    ControlHide(item.control());
    item.setBounds(offset(item.bounds(), putAwayDistance, putAwayDistance));
  }
}

/// The new control takes the place of the template's.
void ParameterLayout::putControl(int item, std::int16_t kind, ControlHandle control,
                                 const Box& box) {
  if (!control) error_ = memoryFullError;
  // When the template couldn't be appended, there is no item to hold the control, so it is
  // disposed of here.
  if (!control || item > DialogCountItems(dialog_)) return ControlDispose(control);
  const Rectangle bounds = box.rectangle();
  DialogSetItemInfo(dialog_, static_cast<std::int16_t>(item), kind, control, &bounds);
}

/// A field learns from its first height whether it wraps, so the template's won't do.
void ParameterLayout::putWrappingField(int item, const Box& box) {
  if (!makesItems()) return;
  const Rectangle bounds = box.rectangle();
  putControl(item, itemKind::editText,
             ControlCreate(dialog_, &bounds, CountedString(), true, 0, 0, 1,
                           controlDefinition::editText, 0),
             box);
}

void ParameterLayout::putPopUp(int item, const Box& box, MenuHandle menu, std::string_view title,
                               int titleWidth) {
  constexpr std::int16_t popUp = controlDefinition::popUpMenu + 8;
  if (!menu && makesItems()) error_ = memoryFullError;
  if (!makesItems()) return;
  const Rectangle bounds = box.rectangle();
  putControl(item, itemKind::control,
             ControlCreate(dialog_, &bounds, CountedString(title), true, 0, (*menu)->id,
                           static_cast<std::int16_t>(titleWidth), popUp, 0),
             box);
}

void ParameterLayout::record(AtomParameter& parameter, PairSide side, int item) const {
  if (makesItems()) parameter.items[side] = item;
}

MenuHandle ParameterLayout::newMenu(std::string_view title) {
  // Ids run on from the first by the number of menus made so far: 200 with three menus gives 203.
  // The id must be taken before the new menu joins the list.
  const auto id = static_cast<std::int16_t>(state_.firstMenuId + std::ssize(state_.menus));
  const MenuHandle menu = state_.menus.emplace_back(MenuCreate(id, CountedString(title)));
  // A pop-up control is given just the menu's id, so the menu has to be in the menu bar's list to
  // be found.
  MenuInsertIntoBar(menu, asSubMenu);
  return menu;
}

// ---- Measures

bool ParameterLayout::isPair(const AtomParameter& parameter) const {
  return !parameter.isNeverPair && !(state_.flags & singleValuesOnly);
}

ParameterLayout::Box ParameterLayout::row(int width) const {
  return {cursor_.top, cursor_.left, cursor_.top + lineHeight(), cursor_.left + width};
}

int ParameterLayout::textWidth(std::string_view text) {
  return MeasureStringWidth(CountedString(text));
}

int ParameterLayout::labelWidth(int own) {
  // In columns each label gets the widest width found while measuring: labels of 40 and 65 both
  // get 65. Otherwise a label keeps its own width and may widen the column.
  if (group_.inColumns) return group_.labelWidth;
  group_.labelWidth = std::max(group_.labelWidth, own);
  return own;
}

void ParameterLayout::noteControlWidth(int width) {
  if (!group_.inColumns) group_.controlWidth = std::max(group_.controlWidth, width);
}

}  // namespace lumenfold
