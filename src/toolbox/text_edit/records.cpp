// A record's life and settings.

#include <lumenfold/text_drawing.h>

#include <string>
#include <utility>

#include "frame/operations.h"
#include "toolbox/events/events.h"
#include "toolbox/text_edit/showing.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold {

// The scrap starts as an empty block with length 0, and the globals own it until stopTextEdit
// destroys it.
void startTextEdit() {
  globals().textEditScrapLength = 0;
  globals().textEditScrap = AllocateHandle(0);
}

// The global turns null in the same step, so no one finds the destroyed block through it.
void stopTextEdit() { destroyRecord(std::exchange(globals().textEditScrap, nullptr)); }

namespace text_edit {
namespace {

// ---- The built-in procedures

bool isInWord(const void* text, std::int16_t offset) {
  // Bytes are compared unsigned, so a character above 0x7F counts as part of a word: 0xE9 is 233
  // here, while as a signed char it would be -23 and end the word.
  return static_cast<const std::uint8_t*>(text)[offset] > ' ';
}

bool clickLoop(TextEditHandle handle) {
  scrollTowards(OpenText(handle), mouseInPort());
  return true;
}

bool endsLine(char character) { return character == '\r'; }

void drawSpan(const void* text, std::int16_t first, std::int16_t count, ToolboxTextEdit*,
              TextEditHandle) {
  DrawTextNative(text, first, count);
}

// A span that reaches past the text measures 0. With a length of 10, first 8 and count 3 give 11,
// so nothing is measured; the sum is taken as int and can't overflow 16 bits.
std::int16_t measureSpan(const void* text, std::int16_t first, std::int16_t count,
                         ToolboxTextEdit* record, TextEditHandle) {
  return first + count > record->length ? 0 : MeasureTextSpan(text, first, count);
}

// ---- Life

void fillRecord(ToolboxTextEdit& record, DrawingPort& port) {
  // Font, face, size and mode are taken once, from the port as it is now. The companion is
  // assigned as a whole: the hooks go in by position, in the order of their slots, and what isn't
  // listed becomes zero, so there are no followers, no valid anchor and no disposal yet.
  record.port = &port;
  record.mode = static_cast<std::int16_t>(port.textMode);
  record.font = port.font;
  record.face = port.face;
  record.faceExtra = port.textQuality;
  record.size = static_cast<std::int16_t>(port.textSize);
  record.wordBreak = isInWord;
  record.clickLoop = clickLoop;
  record.highlight = highlightRectangle;
  record.drawCaret = invertCaret;
  **record.companion = {
      {reinterpret_cast<AnyRoutine>(endsLine), reinterpret_cast<AnyRoutine>(drawSpan),
       reinterpret_cast<AnyRoutine>(measureSpan), reinterpret_cast<AnyRoutine>(hitTest)},
      1u << inputMethodFeature};
}

TextEditHandle newPlain(const Rectangle* destination, const Rectangle* view) {
  constexpr int firstLineStarts = 4;
  // Copied before anything is allocated, as the caller's rectangles may lie in a block that an
  // allocation moves.
  const std::pair<Rectangle, Rectangle> places{*destination, *view};
  const LineHeightEntry line = lineOfPortFont();
  const TextEditHandle handle = newClearedRecord<ToolboxTextEdit>(
      sizeof(ToolboxTextEdit) + firstLineStarts * sizeof(std::int16_t));
  auto** const companion = newClearedRecord<TextEditCompanion>();
  const Handle text = AllocateHandle(0);
  // All three blocks are asked for before the check, so one place cleans up whichever of them
  // exist; destroyRecord is also handed the null ones.
  if (!handle || !companion || !text || !currentPort()) {
    destroyRecord(handle), destroyRecord(companion), destroyRecord(text);
    return nullptr;
  }
  // The reference is taken only after the last allocation, because a moving block would leave it
  // dangling.
  ToolboxTextEdit& record = **handle;
  record.destination = places.first;
  record.view = places.second;
  record.lineHeight = line.height;
  record.fontAscent = line.ascent;
  record.text = text;
  record.companion = companion;
  fillRecord(record, *currentPort());
  return handle;
}

// The companion can outlive the record. It is marked as disposed first, then freed here only if
// nobody follows the mouse in it; otherwise the last FollowedText does that.
void dispose(TextEditHandle handle) {
  if (!handle) return;
  if (isStyled(**handle)) disposeStyleRecord((*handle)->styleRecord);
  (*(*handle)->companion)->disposed = true;
  destroyUnlessFollowed((*handle)->companion);
  destroyRecord(handle);
}

TextEditHandle newStyled(const Rectangle* destination, const Rectangle* view) {
  const TextEditHandle handle = newPlain(destination, view);
  if (!handle) return nullptr;
  TextEditStyleRecord** const styles = newStyleRecord();
  ToolboxTextEdit& record = **handle;
  if (!styles) {
    // Releasing the text is not part of dispose, so it is done here, while the record still names
    // the block.
    destroyRecord(record.text);
    dispose(handle);
    return nullptr;
  }
  record.styleRecord = styles;
  // No single size or line height holds for styled text, so these fields carry -1. Code that needs
  // a height must ask for that of a line, as scrollTowards does.
  record.size = record.lineHeight = record.fontAscent = -1;
  record.lineEnd = laterLine;
  resetStyles(OpenText(handle));
  return handle;
}

void setText(const void* characters, std::int32_t length, TextEditHandle handle) {
  length = characters ? std::clamp(length, 0, longestText) : 0;
  // The characters are copied out first, since they may come from this record's own text, which
  // the resizing below can move. Before that the length is cut to 0 to 32767, and null characters
  // count as no text.
  const std::string text(length ? static_cast<const char*>(characters) : "", length);
  if (!makeRoomForLines(OpenText(handle), length) || !resizeBlock((*handle)->text, text.size()))
    return;
  text.copy(static_cast<char*>(*(*handle)->text), text.size());
  // Opened only now that the text block has its final size and contents. The insertion point goes
  // behind the last character before styles and lines are built anew.
  const OpenText edit(handle);
  edit.select(length, length);
  if (edit.isStyled()) resetStyles(edit);
  layOutAllLines(edit);
}

// The selection is hidden under the old state and shown under the new one, because an active
// record inverts its highlight and an inactive one at most outlines it. Changing the field first
// would leave the old drawing on the screen.
template <bool Active>
void setActive(TextEditHandle handle) {
  if (((*handle)->active != 0) == Active) return;
  const OpenText edit(handle);
  hideSelection(edit);
  edit->active = Active;
  if (Active) edit.forgetAnchorUnlessSelected();
  showSelection(edit);
}

// ---- Settings

Handle getTextHandle(TextEditHandle handle) { return (*handle)->text; }

// An unknown value is ignored. Only the field changes; nothing is laid out or drawn here.
void setJustification(std::int16_t justification, TextEditHandle handle) {
  if (justification >= justifyAlwaysLeft && justification <= justifyCenter)
    (*handle)->justification = justification;
}

// Answers 1 or 0 for the state before the call. An action other than set or clear changes nothing
// and so merely asks. Numbers outside 0 to 31 are turned away, since the shift below is undefined
// for them.
std::int16_t featureFlag(std::int16_t feature, std::int16_t action, TextEditHandle handle) {
  if (feature < 0 || feature > 31) return 0;
  std::uint32_t& features = (*(*handle)->companion)->features;
  const std::uint32_t bit = 1u << feature;
  const bool wasSet = features & bit;
  if (action == setFeature) features |= bit;
  if (action == clearFeature) features &= ~bit;
  return wasSet;
}

void setAutoView(bool on, TextEditHandle handle) {
  featureFlag(autoViewFeature, on ? setFeature : clearFeature, handle);
}

// The caller's variable receives the former routine, so a second call with the same variable puts
// it back.
void exchangeHook(std::int16_t slot, AnyRoutine* hook, TextEditHandle handle) {
  if (slot >= endOfLineHook && slot <= hitTestHook)
    std::swap(*hook, (*(*handle)->companion)->hooks[slot]);
}

void setInputReference(TextEditHandle handle, Word value) {
  (*(*handle)->companion)->inputReference = value;
}

Word inputDocument(TextEditHandle) { return 0; }
std::int32_t doNothing(Word, Word) { return 0; }

constexpr Implementation operations[] = {
    implements<TextEditInitialize, startTextEdit>(),
    implements<TextEditNew, newPlain>(),
    implements<TextEditStyledNew, newStyled>(),
    implements<TextEditDispose, dispose>(),
    implements<TextEditSetText, setText>(),
    implements<TextEditGetTextHandle, getTextHandle>(),
    implements<TextEditActivate, setActive<true>>(),
    implements<TextEditDeactivate, setActive<false>>(),
    implements<TextEditSetJustification, setJustification>(),
    implements<TextEditFeatureFlag, featureFlag>(),
    implements<TextEditSetAutoView, setAutoView>(),
    implements<TextEditExchangeHook, exchangeHook>(),
    implements<TextEditSetInputRefCon, setInputReference>(),
    implements<TextEditInputDocument, inputDocument>(),
    implements<TextEditNoOp42, doNothing>(),
};
const OperationList recordOperations{operations};

}  // namespace
}  // namespace text_edit
}  // namespace lumenfold
