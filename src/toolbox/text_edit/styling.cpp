// The operations that read and change styles.

#include <lumenfold/colors.h>

#include "frame/operations.h"
#include "toolbox/text_edit/showing.h"
#include "toolbox/text_edit/style_runs.h"

namespace lumenfold::text_edit {
namespace {

/// The properties in which two styles agree.
int agreement(const TextStyle& a, const TextStyle& b) {
  // The answer uses the same bits as a mode, so callers can mask one with the other.
  return (a.font == b.font ? styleFont : 0) | (a.face == b.face ? styleFace : 0) |
         (a.size == b.size ? styleSize : 0) | (a.color == b.color ? styleColor : 0);
}

// Takes from `wanted` the properties that the mode names and measures the result, so that the line
// height fits the new font. The returned start is 0; a caller that needs the old one must put it
// back.
ScrapStyleElement restyled(TextStyle style, int mode, const TextStyle& wanted) {
  if (mode & styleFont) style.font = wanted.font;
  if (mode & styleFace) style.face = wanted.face;
  if (mode & styleSize) style.size = wanted.size;
  if (mode & styleColor) style.color = wanted.color;
  style.faceExtra = 0;
  return measured(style);
}

bool togglesFace(int mode) { return (mode & styleToggleFace) && (mode & styleFace); }

/// Of a selection that isn't empty. The face is what all its runs have in common.
int continuousProperties(const OpenText& edit, int mode, TextStyle* out) {
  // stylesOf counts the run at its end offset too. For a selection of 5 to 9 it is asked for 5 to
  // 8, which leaves out a run that begins at 9.
  const Elements runs = stylesOf(edit, {edit->selectionStart, edit->selectionEnd - 1});
  const TextStyle first = *out = runs.front().style;
  for (const ScrapStyleElement& run : runs) {
    if (!(mode & styleAll)) break;
    out->face &= run.style.face;
    // If the first run has a face, it goes on while some part is common: bold italic followed by
    // bold leaves bold. If the first run is plain, the others must be plain too.
    const bool faceGoesOn = first.face ? out->face != 0 : run.style.face == 0;
    const int same = (agreement(first, run.style) & ~styleFace) | (faceGoesOn ? styleFace : 0);
    // Clears the properties that differ and leaves the bits outside styleAll alone.
    mode &= same | ~styleAll;
  }
  return mode;
}

void restyleSelection(const OpenText& edit, int mode, const TextStyle* match, TextStyle wanted) {
  TextStyle common;
  // Asked for the face alone, the loop stops early only when no common face is left, so
  // `common.face` is right for the whole selection.
  continuousProperties(edit, styleFace, &common);
  // Toggling treats the selection as one. Over a bold and a plain run, bold isn't common, so both
  // become bold; toggled again, it is common and is taken from both.
  const std::uint8_t set = wanted.face & ~common.face, cleared = wanted.face & common.face;
  Elements runs = stylesOf(edit, {edit->selectionStart, edit->selectionEnd - 1});
  for (ScrapStyleElement& run : runs) {
    const std::int32_t start = run.start;
    // With a style to match, a run changes only in those properties in which it agrees with it.
    // This can mask out the toggle bit, so the test below looks at the mode itself.
    int properties = match ? mode & agreement(run.style, *match) : mode;
    if (togglesFace(mode)) {
      wanted.face = (run.style.face | set) & ~cleared;
      properties |= styleFace;
    }
    // This sets the start to 0, hence the copy taken above and put back below.
    run = restyled(run.style, properties, wanted);
    run.start = start;
  }
  setStyles(edit, edit.selection(), runs);
}

void restyleInsertionPoint(const OpenText& edit, int mode, TextStyle wanted) {
  const TextStyle present = styleOfNextKey(edit);
  // Flips the wanted parts: bold toggled on a bold italic style leaves italic.
  if (togglesFace(mode)) wanted.face ^= present.face;
  Elements next = nullStyle(edit);
  if (next.empty()) next.resize(1);
  // The text's runs aren't touched. The next key finds the change through styleOfNextKey.
  next.front() = restyled(present, mode, wanted);
  setNullStyle(edit, next);
}

/// The highlight goes while its place is still known.
template <typename Restyle>
void changeStyles(const OpenText& edit, Span span, bool redraw, Restyle restyle) {
  // Hiding comes before the change and showing after the redraw, because new fonts can move the
  // selected characters.
  if (redraw) hideSelection(edit);
  restyle();
  if (!edit.selection().isEmpty()) setNullStyle(edit, {});  // what it had when it was copied
  if (!redraw) return;
  redrawChange(edit, {span, 0, !span.isEmpty()});
  showSelection(edit);
}

void replaceStyle(std::int16_t mode, const TextStyle* match, const TextStyle* wanted, bool redraw,
                  TextEditHandle handle) {
  if (!isStyled(**handle)) return;
  const OpenText edit(handle);
  changeStyles(edit, edit.selection(), redraw, [&] {
    if (edit.selection().isEmpty())
      restyleInsertionPoint(edit, mode, *wanted);
    else
      restyleSelection(edit, mode, match, *wanted);
  });
}

// With nothing to match, the mode's properties apply to the whole selection, whatever its runs
// had.
void setStyle(std::int16_t mode, const TextStyle* wanted, bool redraw, TextEditHandle handle) {
  replaceStyle(mode, nullptr, wanted, redraw, handle);
}

void setStyleScrap(std::int32_t start, std::int32_t end, StyleScrap** scrap, bool redraw,
                   TextEditHandle handle) {
  if (!isStyled(**handle) || !scrap) return;
  const OpenText edit(handle);
  // Offsets outside the text are cut: -3 to 500 in a text of 40 characters becomes 0 to 40.
  const Span span{std::clamp<int>(start, 0, edit->length), std::clamp<int>(end, 0, edit->length)};
  // Data that isn't a usable scrap gives no elements, and setStyles then changes nothing.
  const Elements styles = readScrap(bytesOf(asHandle(scrap)), edit->length);
  changeStyles(edit, span, redraw, [&] { setStyles(edit, span, styles); });
}

StyleScrap** copyStyleScrap(TextEditHandle handle) {
  if (!isStyled(**handle)) return nullptr;
  const OpenText edit(handle);
  // An empty selection still gives one element. One that starts at the selection's end is skipped
  // by setStyles when the scrap is put on a span of the same length.
  const std::vector<std::uint8_t> bytes = scrapBytes(stylesOf(edit, edit.selection()));
  StyleScrap** const scrap = newClearedRecord<StyleScrap>(static_cast<std::int32_t>(bytes.size()));
  if (scrap) std::memcpy(*scrap, bytes.data(), bytes.size());
  return scrap;
}

bool continuousStyle(std::int16_t* mode, TextStyle* out, TextEditHandle handle) {
  const OpenText edit(handle);
  if (!edit.isStyled()) {
    *out = styleOfPort(*currentPort());
  } else if (edit.selection().isEmpty()) {
    *out = styleOfNextKey(edit);
  } else {
    // The answer is true when no asked property dropped out. Otherwise `mode` tells which ones are
    // the same throughout.
    const std::int16_t asked = *mode;
    *mode = static_cast<std::int16_t>(continuousProperties(edit, asked, out));
    return *mode == asked;
  }
  return true;
}

std::int16_t getStyleAt(std::int16_t offset, TextStyle* out, std::int16_t* lineHeight,
                        std::int16_t* ascent, TextEditHandle handle) {
  const ToolboxTextEdit& record = **handle;
  // A plain record has one style, held in its own fields; its colour is given as zeros.
  ScrapStyleElement found{0,
                          {record.lineHeight, record.fontAscent},
                          {record.font, record.face, record.faceExtra, record.size, {}}};
  if (isStyled(record)) {
    found = styleOfRun(record, runAt(record, offset));
    // The caller's byte is kept here, so `out` is read before it is written.
    found.style.faceExtra = out->faceExtra;
  }
  *out = found.style;
  *lineHeight = found.line.height;
  return *ascent = found.line.ascent;
}

std::int32_t countStyles(std::int32_t start, std::int32_t end, TextEditHandle handle) {
  // Counts runs, not distinct styles, with both ends included. With starts 0, 5 and 9, the range 2
  // to 7 touches runs 0 and 1 and gives 2.
  return isStyled(**handle) ? runAt(**handle, end) - runAt(**handle, start) + 1 : 1;
}

TextEditStyleRecord** getStyleHandle(TextEditHandle handle) { return (*handle)->styleRecord; }

TextEditStyleRecord** setStyleHandle(TextEditStyleRecord** styles, TextEditHandle handle) {
  if (!isStyled(**handle) || !styles) return nullptr;
  // A client may hand back the handle it got from getStyleHandle; destroying it then would leave
  // the record with a dead one.
  if (styles != (*handle)->styleRecord) destroyRecord((*handle)->styleRecord);
  return (*handle)->styleRecord = styles;
}

constexpr Implementation operations[] = {
    implements<TextEditSetStyleHandle, setStyleHandle>(),
    implements<TextEditGetStyleHandle, getStyleHandle>(),
    implements<TextEditGetStyleAt, getStyleAt>(),
    implements<TextEditSetStyle, setStyle>(),
    implements<TextEditReplaceStyle, replaceStyle>(),
    implements<TextEditCopyStyleScrap, copyStyleScrap>(),
    implements<TextEditContinuousStyle, continuousStyle>(),
    implements<TextEditSetStyleScrap, setStyleScrap>(),
    implements<TextEditCountStyles, countStyles>(),
};
const OperationList stylingOperations{operations};

}  // namespace
}  // namespace lumenfold::text_edit
