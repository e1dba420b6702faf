// Changes of the text: keys, insertions, and the ways to and from the scraps.

#include <lumenfold/clipboard.h>

#include <string>

#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "storage/byte_order.h"
#include "toolbox/clipboard/clipboard.h"
#include "toolbox/text_edit/selecting.h"
#include "toolbox/text_edit/showing.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold::text_edit {
namespace {

// Changes an open text by typing, cutting, pasting and inserting, all through one path: replace
// alters characters, style runs and record without drawing, and redrawChange shows the Change that
// it returns. The highlight goes away while the old text still stands, because it is found by the
// old offsets. The null style is the state that the operations share: it carries a style from a
// deletion or a copy to the next typed character or paste. Copies go to the clipboard first and
// from there into the private scrap.
constexpr FourCharacterCode textType = "TEXT"_4cc, stylesType = "styl"_4cc;

void putInsertionPoint(const OpenText& edit, int offset) {
  edit.select(offset, offset);
  edit.setAnchor({offset, offset}, true);
}

/// Draws nothing. Nothing changes when the text would become too long, or without memory.
Change replace(const OpenText& edit, Span gone, std::string_view added, const Elements& styles) {
  const auto before = static_cast<std::size_t>(edit->length);
  // Replacing {2, 4} of six characters by three gives 6 - 2 + 3 = 7: inserted becomes {2, 5}, the
  // two characters behind move from 4 to 5, and the growth is 1.
  const std::size_t length = before - gone.length() + added.size();
  // A character makes one line more at most, and two words that become one another.
  const int lines = edit->lineCount + static_cast<int>(added.size()) + 2;
  // Room is made before anything changes, so a failure leaves text and runs as they were. Only a
  // longer text needs its block resized now; a shorter one is cut after its tail has moved.
  const bool hasRoom = length <= longestText && makeRoomForLines(edit, lines) &&
                       (length <= before || resizeBlock(edit->text, length));
  // An empty span with growth 0 stands for no change, so callers can redraw with it and needn't
  // ask.
  if (!hasRoom || (gone.isEmpty() && added.empty())) return {{gone.end, gone.end}};
  const Span inserted{gone.start, gone.start + static_cast<int>(added.size())};
  // Runs are removed by the old offsets, so this comes before the characters move; widening and
  // styling go by the new ones.
  if (edit.isStyled()) removeRuns(edit, gone);
  // Fetched only now, because growing the block may have moved it.
  char* const text = static_cast<char*>(*edit->text);
  std::memmove(text + inserted.end, text + gone.end, before - gone.end);
  added.copy(text + gone.start, added.size());
  edit->length = in16Bits(length);
  if (length < before) resizeBlock(edit->text, length);
  if (edit.isStyled()) {
    widenRuns(edit, inserted);
    setStyles(edit, inserted, styles);
  }
  putInsertionPoint(edit, inserted.end);
  return {inserted, inserted.length() - gone.length()};
}

Change removeSelection(const OpenText& edit) { return replace(edit, edit.selection(), "", {}); }

void replaceSelection(const OpenText& edit, std::string_view added, const Elements& styles) {
  redrawChange(edit, replace(edit, edit.selection(), added, styles));
}

// ---- Keys

/// Whoever deletes a run's first character and types on means to keep its style.
bool keepStyleOfSelection(const OpenText& edit) {
  // Has to run before the removal, since it reads the run that the selection starts in. With a run
  // that starts at 5, a selection from 5 leaves its style in the null style; one from 6 doesn't.
  if (!edit.isStyled() || edit.selection().isEmpty()) return false;
  const ToolboxTextEdit& record = **edit.handle();
  const int start = edit->selectionStart;
  if (spanOfRun(record, runAt(record, start)).start != start) return false;
  setNullStyle(edit, {styleAt(edit, start)});
  return true;
}

void backspace(const OpenText& edit) {
  toggleHighlight(edit);
  // At the start of the text, select clamps -1 to 0: the selection stays empty and replace changes
  // nothing.
  if (edit.selection().isEmpty()) edit.select(edit->selectionStart - 1, edit->selectionEnd);
  if (!keepStyleOfSelection(edit)) setNullStyle(edit, {});
  redrawChange(edit, removeSelection(edit));
  scrollToOffset(edit, edit->selectionStart, Side::earlier);
}

void type(const OpenText& edit, char character) {
  toggleHighlight(edit);
  keepStyleOfSelection(edit);
  // The null style is read after keepStyleOfSelection, so a style saved from the selection reaches
  // the new character.
  replaceSelection(edit, {&character, 1}, nullStyle(edit));
  scrollToOffset(edit, edit->selectionStart, Side::earlier);
}

void key(std::int16_t code, TextEditHandle handle) {
  const OpenText edit(handle);
  code &= 0xFF;
  hideCaret(edit);
  edit.forgetAnchorUnlessSelected();
  if (code == editBackspace)
    backspace(edit);
  else if (code >= editLeft && code <= editDown)
    moveSelection(edit, static_cast<TextEditKeyCode>(code));
  else
    type(edit, static_cast<char>(code));
  // A typed character has used the null style, and a move has left its place. After a backspace it
  // stays for the next character.
  if (code != editBackspace) setNullStyle(edit, {});
  edit->lineEnd = code == editReturn ? laterLine : 0;
  showCaret(edit);
}

// ---- The scraps

std::string fromClipboard(FourCharacterCode kind) {
  const OwnedHandle data(AllocateHandle(0));
  if (!data || ScrapGetData(data, kind, nullptr) <= 0) return {};
  return std::string(charactersOf(bytesOf(data)));
}

void reloadPrivateScrap() {
  constexpr std::int32_t longest = 32000;
  std::int32_t count = ScrapGetData(nullptr, textType, nullptr);
  const Handle scrap = globals().textEditScrap;
  // The first call only asks for the size. Text that is missing or longer than 32000 isn't
  // fetched: the length becomes 0, which empties the private scrap whatever its block still holds.
  count = scrap && count > 0 && count <= longest ? ScrapGetData(scrap, textType, nullptr) : 0;
  globals().textEditScrapLength = in16Bits(std::max(count, 0));
}

/// False while another program has the clipboard.
bool copySelection(const OpenText& edit) {
  const Span selection = edit.selection();
  const std::string text(edit.text().substr(selection.start, selection.length()));
  const std::vector<std::uint8_t> styles =
      edit.isStyled() ? scrapBytes(stylesOf(edit, selection)) : std::vector<std::uint8_t>{};
  const ScrapItem items[] = {{textType, bytesOf(text)}, {stylesType, styles}};
  if (putScrapItems(std::span(items, edit.isStyled() ? 2 : 1)) != noError) return false;
  reloadPrivateScrap();
  return true;
}

template <bool Copies, bool Deletes>
void takeSelection(TextEditHandle handle) {
  const OpenText edit(handle);
  if (edit.selection().isEmpty()) return;
  // Read while the characters are still there. A later paste without styles of its own can fall
  // back on the first of them.
  if (edit.isStyled()) setNullStyle(edit, stylesOf(edit, edit.selection()));
  // A cut whose copy fails ends here, so nothing is deleted that the clipboard didn't take. A
  // plain copy ends here too.
  if ((Copies && !copySelection(edit)) || !Deletes) return;
  hideSelection(edit);
  redrawChange(edit, removeSelection(edit));
  showSelection(edit);
}

void paste(const OpenText& edit, std::string_view text, Elements styles) {
  hideSelection(edit);
  // Text without styles takes that of the first character it replaces, read before that character
  // goes.
  if (edit.isStyled() && styles.empty() && !edit.selection().isEmpty()) {
    styles = {styleAt(edit, edit->selectionStart)};
    setNullStyle(edit, styles);
  }
  replaceSelection(edit, text, styles);
  // Scrolling draws the selection anew only where it uncovers something: show it first.
  showSelection(edit);
  scrollToOffset(edit, edit->selectionStart, Side::earlier);
}

void pastePrivateScrap(TextEditHandle handle) {
  if (!globals().textEditScrap) return;
  // The block may hold more than the scrap, so the stored length decides.
  const std::string text(
      charactersOf(bytesOf(globals().textEditScrap)).substr(0, globals().textEditScrapLength));
  if (!text.empty()) paste(OpenText(handle), text, {});
}

void pasteClipboard(TextEditHandle handle) {
  const std::string text = fromClipboard(textType);
  if (text.empty()) return;
  const OpenText edit(handle);
  Elements styles;
  if (edit.isStyled())
    styles = readScrap(bytesOf(fromClipboard(stylesType)), in16Bits(text.size()));
  if (styles.empty()) {
    styles = nullStyle(edit);
    // The others belong to the words of an earlier copy.
    if (styles.size() > 1) styles.erase(styles.begin() + 1, styles.end());
  }
  paste(edit, text, styles);
}

void insertStyled(const void* characters, std::int32_t length, StyleScrap** scrap,
                  TextEditHandle handle) {
  if (!characters || length < 1 || length > longestText) return;
  const std::string text(static_cast<const char*>(characters), length);  // it may be the record's
  const OpenText edit(handle);
  const Span selection = edit.selection();
  hideSelection(edit);
  // The empty span at the selection's end deletes nothing. With {2, 5} selected, three new
  // characters take 5 to 8. As replace leaves the insertion point at 8, the selection is put back
  // to {2, 5}, which still holds the same characters.
  const Change change = replace(edit, {selection.end, selection.end}, text,
                                readScrap(bytesOf(asHandle(scrap)), length));
  edit.select(selection.start, selection.end);
  refreshNullStyle(edit);
  redrawChange(edit, change);
  showSelection(edit);
}

void insertPlain(const void* text, std::int32_t length, TextEditHandle handle) {
  insertStyled(text, length, nullptr, handle);
}

constexpr Implementation operations[] = {
    implements<TextEditKey, key>(),
    implements<TextEditCut, takeSelection<true, true>>(),
    implements<TextEditCopy, takeSelection<true, false>>(),
    implements<TextEditDelete, takeSelection<false, true>>(),
    implements<TextEditPaste, pastePrivateScrap>(),
    implements<TextEditStyledPaste, pasteClipboard>(),
    implements<TextEditInsert, insertPlain>(),
    implements<TextEditInsertStyled, insertStyled>(),
};
const OperationList editingOperations{operations};

}  // namespace
}  // namespace lumenfold::text_edit
