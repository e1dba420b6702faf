// The texts of items, and the four that stand for ^0 to ^3.

#include <map>

#include "frame/globals.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "toolbox/dialogs/dialogs.h"

namespace lumenfold {
namespace {

// Reads and writes the text of an item's control, and keeps four parameter texts in handles of the
// library's globals. DialogSetParamTexts fills the handles, and withParameterTexts puts their
// contents into a text in place of the first ^0, ^1, ^2 and ^3 in it. makeParameterTexts has to
// run before either is of use, for a null handle is passed over, and freeParameterTexts leaves
// nulls behind.
void getItemText(ControlHandle control, CountedText out) {
  if (!out) return;
  out[0] = 0;
  if (control) kCtrlGetText((*control)->component, out);
}

void setItemText(ControlHandle control, ConstCountedText text) {
  if (control && text) kCtrlSetText((*control)->component, CountedString(textOfLiteral(text)));
}

void setParameterTexts(ConstCountedText first, ConstCountedText second, ConstCountedText third,
                       ConstCountedText fourth) {
  const auto copy = [](ConstCountedText text) { return CountedString(textOfLiteral(text)); };
  const Handle* stored = globals().parameterText;
  for (const CountedString& text : {copy(first), copy(second), copy(third), copy(fourth)}) {
    const Handle handle = *stored++;
    if (!handle) continue;
    bytesOf(handle)[0] = 0;  // in case there is no room for the new one
    // One more than the characters, for the length byte in front: "abc" takes four bytes.
    setHandleContents(handle, {text.bytes, text.view().size() + 1});
  }
}

constexpr Implementation operations[] = {
    implements<DialogGetItemText, getItemText>(),
    implements<DialogSetItemText, setItemText>(),
    implements<DialogSetParamTexts, setParameterTexts>(),
};
const OperationList textOperations{operations};

}  // namespace

std::string withParameterTexts(std::string text) {
  std::map<std::size_t, Handle, std::greater<>> places;  // found first: a parameter may hold a ^1
  for (std::string marker = "^0"; const Handle parameter : globals().parameterText) {
    if (const std::size_t at = text.find(marker); parameter && at != text.npos)
      places[at] = parameter;
    ++marker.back();
  }
  // Goes from the last place to the first, so that no replacement shifts a place still to come: in
  // "^0 and ^1" the marker at 7 is replaced before the one at 0.
  for (const auto& [at, parameter] : places) text.replace(at, 2, textOf(bytesOf(parameter).data()));
  return text;
}

void makeParameterTexts() {
  for (Handle& each : globals().parameterText) each = AllocateClearedHandle(1);
}

void freeParameterTexts() {
  for (Handle& each : globals().parameterText) destroyRecord(std::exchange(each, nullptr));
}

}  // namespace lumenfold
