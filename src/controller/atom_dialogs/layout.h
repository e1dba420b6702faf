// Where the parameters' items go. Rows fill the pane from its top. Each parameter or group is
// measured first, by the same arithmetic without items, and begins a new page when it doesn't fit.
// Items come from templates in the open resource files; of these only the items' kinds count.
#pragma once

#include <lumenfold/ports.h>

#include "controller/atom_dialogs/atom_dialog.h"
#include "controller/dialog_tools.h"

namespace lumenfold {

/// 'DITL' resources. A connector is the word between the two controls of a pair.
namespace itemTemplate {
inline constexpr std::int16_t remark = -18902;
inline constexpr std::int16_t popUps = -18903;  // pop-up, connector, pop-up
inline constexpr std::int16_t radioButton = -18904;
inline constexpr std::int16_t sliders = -18905;  // label, slider, connector, slider, units
inline constexpr std::int16_t wells = -18906;    // label, user item, connector, user item
inline constexpr std::int16_t checkBoxes = -18907;
inline constexpr std::int16_t header = -18908;  // top rule, two sides, title
inline constexpr std::int16_t line = -18909;
inline constexpr std::int16_t fields = -18910;  // label, field, connector, field, units
}  // namespace itemTemplate

/// A 'STR#' of these three, and one of pairs: a key that begins with a 'use ' code, and its units.
inline constexpr std::int16_t layoutWords = -18911, unitNames = -18910;
enum LayoutWord { labelSuffix = 2, connectorWord, pageTitleSeparator };

/// Items of a template that a parameter has no use for lie this far out of sight.
inline constexpr int putAwayDistance = 8192;
inline bool isPutAway(const DialogItemRef& item) { return item.bounds().top >= putAwayDistance; }

/// The dialog is the current port while it works.
class ParameterLayout {
 public:
  explicit ParameterLayout(AtomDialogState& state);
  ErrorCode layOut();

 private:
  /// Wide enough for whatever a description asks for.
  struct Box {
    int top, left, bottom, right;

    int width() const { return right - left; }
    /// On the same rows, further right.
    Box next(int gap, int nextWidth) const {
      return {top, right + gap, bottom, right + gap + nextWidth};
    }
    Rectangle rectangle() const;
  };

  struct Group {
    AtomParameter* header = nullptr;  // null: there are no items to close
    std::uint32_t flags = 0;
    FourCharacterCode use = 0;
    int fieldCount = 0, ruleTop = 0;
    int labelWidth = 0, controlWidth = 0;  // the widest so far; the second from the label's left
    bool inColumns = false;
  };

  // layout.cpp: the walk, groups and pages
  ErrorCode layOutAll(AtomParameters& parameters, int depth);
  ErrorCode measureAndPlace(AtomParameter& parameter, int depth, bool isLast);
  ErrorCode layOutWithMembers(AtomParameter& parameter, int depth, bool isLast);
  ErrorCode AtomDialogLayoutParameter(AtomParameter& parameter, int depth);
  void layOutHeader(AtomParameter& parameter);
  ErrorCode AtomDialogFinishGroup(bool isLast);
  void AtomDialogStartPage();
  ErrorCode addPagePopUp();
  std::string firstTextOfPage(int page) const;

  // layout_rows.cpp: the other kinds
  void layOutLine(AtomParameter& parameter);
  void layOutRemark(AtomParameter& parameter);
  void layOutCheckBoxes(AtomParameter& parameter);
  void layOutRadioButtons(AtomParameter& parameter);
  void layOutButtonSet(AtomParameter& parameter, PairSide side, int width, bool twoColumns);
  void layOutPopUps(AtomParameter& parameter);
  void layOutFields(AtomParameter& parameter);
  Box fieldBeside(const AtomParameter& parameter, const Box& label, int furtherLines) const;
  void layOutSliders(AtomParameter& parameter);
  void layOutWells(AtomParameter& parameter);
  void layOutSwatches(AtomParameter& parameter);
  Box putLabel(int item, const std::string& text, int top, int left, int margin);
  Box putControls(AtomParameter& parameter, int base, const Box& first, const Box& connectorRows);

  // While measuring, and after an error, these change nothing.
  /// Answers the item before the template's first.
  int AtomDialogAppendTemplate(std::int16_t id);
  void put(int item, const Box& box) const;
  void put(int item, const Box& box, std::string_view text) const;
  void putAway(std::initializer_list<int> items) const;
  void putControl(int item, std::int16_t kind, ControlHandle control, const Box& box);
  void putWrappingField(int item, const Box& box);
  void putPopUp(int item, const Box& box, MenuHandle menu, std::string_view title, int titleWidth);
  void record(AtomParameter& parameter, PairSide side, int item) const;

  bool makesItems() const { return placing_ && error_ == noError; }
  bool isPair(const AtomParameter& parameter) const;
  bool isFirstRow() const { return cursor_.top == pane_.top; }
  int lineHeight() const { return font_.ascent + font_.descent; }
  int halfLine() const { return lineHeight() / 2; }
  int popUpHeight() const { return lineHeight() + 8; }
  /// One line at the cursor.
  Box row(int width) const;
  static int textWidth(std::string_view text);
  /// The width that a label gets, which in columns is that of the widest.
  int labelWidth(int own);
  void noteControlWidth(int width);
  MenuHandle newMenu(std::string_view title);

  AtomDialogState& state_;
  ToolboxDialog* const dialog_;
  const std::string suffix_ = listedString(layoutWords, labelSuffix);
  const std::string connector_ = listedString(layoutWords, connectorWord);
  FontInfo font_{};
  const Box pane_;
  Box cursor_;  // what is left of the pane
  bool placing_ = true;
  ErrorCode error_ = noError;
  Group group_;
  MenuHandle pageMenu_ = nullptr;
  std::string pageTitle_;
  int pageTitleLabels_ = 0;
};

}  // namespace lumenfold
