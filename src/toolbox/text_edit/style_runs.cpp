/*
 * Keeps the styles of a text as runs, each a start offset and an index into a table of distinct
 * styles. removeRuns, widenRuns and setStyles copy the runs into a vector, edit the copy and hand
 * it to storeRuns, which tidies it, adds the end mark and writes it back. Lookups go from an
 * offset to a run and from the run to a table entry. A small scrap beside the table holds the
 * style for the next typed character. removeRuns counts with the length before the text changes,
 * widenRuns with the length after it.
 */
#include "toolbox/text_edit/style_runs.h"

#include <algorithm>

namespace lumenfold::text_edit {
namespace {

using Runs = std::vector<StyleRun>;  // without the end mark

TextEditStyleRecord& stylesIn(const ToolboxTextEdit& record) { return **record.styleRecord; }

Runs runsOf(const OpenText& edit) {
  const TextEditStyleRecord& styles = **edit->styleRecord;
  return {styles.runs, styles.runs + styles.runCount};
}

/// Drops empty runs and joins equal neighbours. Without memory the old runs stay.
void storeRuns(const OpenText& edit, const Runs& runs, int textLength) {
  Runs merged;
  for (const StyleRun run : runs) {
    // A later run at the same start wins, and it is compared with the run before the dropped one.
    // With length 12, {0,A} {5,B} {5,C} {9,C} becomes {0,A} {5,C} and the end mark {13,-1}.
    if (!merged.empty() && merged.back().start == run.start) merged.pop_back();
    if (merged.empty() || merged.back().styleIndex != run.styleIndex) merged.push_back(run);
  }
  merged.push_back({in16Bits(textLength + 1), -1});
  const Handle handle = asHandle(edit->styleRecord);
  const std::size_t size = sizeof(TextEditStyleRecord) + merged.size() * sizeof(StyleRun);
  // Nothing has been written yet, so giving up here leaves the old runs whole. The 128 spare bytes
  // let the next few runs fit without another resize.
  if (size > bytesOf(handle).size() && !resizeBlock(handle, size + 128)) return;
  // Dereferenced after the resize, because that can move the block.
  TextEditStyleRecord& styles = **edit->styleRecord;
  std::copy(merged.begin(), merged.end(), styles.runs);
  styles.runCount = in16Bits(std::ssize(merged) - 1);
}

/// The first style when there is no room for a new one.
std::int16_t findOrAddStyle(const OpenText& edit, const ScrapStyleElement& wanted) {
  // This is a handle, so it stays good when the table's block is resized below; a plain pointer to
  // the entries might not.
  TextEditStyleEntry** const table = (*edit->styleRecord)->styles;
  const std::int16_t count = (*edit->styleRecord)->styleCount;
  for (std::int16_t i = 0; i < count; ++i) {
    TextEditStyleEntry& entry = (*table)[i];
    // The element's start plays no part in the match, so runs at different places share an entry.
    if (entry.line != wanted.line || entry.style != wanted.style) continue;
    entry.referenceCount = in16Bits(entry.referenceCount + 1);
    return i;
  }
  const std::size_t size = (count + std::size_t{1}) * sizeof(TextEditStyleEntry);
  // The count is a signed 16-bit number and can't go beyond 0x7FFF. Entry 0 can stand in because
  // resetStyles fills it.
  if (count == 0x7FFF) return 0;
  if (size > bytesOf(asHandle(table)).size() && !resizeBlock(asHandle(table), size + 128)) return 0;
  (*table)[count] = {1, wanted.line, wanted.style};
  // The old count is the new entry's index: with 3 styles, the new one is number 3 and the count
  // becomes 4.
  return (*edit->styleRecord)->styleCount++;
}

StyleScrap** nullScrapOf(const OpenText& edit) { return (*(*edit->styleRecord)->nullStyle)->scrap; }

}  // namespace

TextEditStyleRecord** newStyleRecord() {
  // Room for one run and the end mark, which is what resetStyles stores.
  auto** const record =
      newClearedRecord<TextEditStyleRecord>(sizeof(TextEditStyleRecord) + 2 * sizeof(StyleRun));
  auto** const styles = newClearedRecord<TextEditStyleEntry>();
  auto** const heights = newClearedRecord<LineHeightEntry>();
  auto** const null = newClearedRecord<NullStyleRecord>();
  // Room for one element from the start. refreshNullStyle writes element 0 without checking the
  // size and relies on this.
  auto** const scrap = newClearedRecord<StyleScrap>(sizeof(StyleScrap) + sizeof(ScrapStyleElement));
  // Either all five blocks exist or no record is returned, so the other functions follow these
  // handles without testing them.
  if (!record || !styles || !heights || !null || !scrap) {
    destroyRecord(record), destroyRecord(styles), destroyRecord(heights);
    destroyRecord(null), destroyRecord(scrap);
    return nullptr;
  }
  (*null)->scrap = scrap;
  (*record)->styles = styles;
  (*record)->lineHeights = heights;
  (*record)->nullStyle = null;
  return record;
}

void disposeStyleRecord(TextEditStyleRecord** record) {
  destroyRecord((*record)->styles);
  destroyRecord((*record)->lineHeights);
  // The parts are reached through their parents, so the scrap goes before the null style and the
  // record goes last.
  destroyRecord((*(*record)->nullStyle)->scrap);
  destroyRecord((*record)->nullStyle);
  destroyRecord(record);
}

void resetStyles(const OpenText& edit) {
  TextEditStyleEntry first{1, lineOfPortFont(), styleOfPort(*currentPort())};
  TextEditStyleRecord& styles = **edit->styleRecord;
  // Must be read before the first entry is overwritten. A new record has no styles yet and takes
  // the port's colour.
  if (styles.styleCount > 0) first.style.color = (*styles.styles)->style.color;
  **styles.styles = first;
  **styles.lineHeights = first.line;
  styles.styleCount = 1;
  storeRuns(edit, {{0, 0}}, edit->length);
  setNullStyle(edit, {});
}

int runCount(const ToolboxTextEdit& record) { return stylesIn(record).runCount; }

int runAt(const ToolboxTextEdit& record, int offset) {
  // Also takes -1, which styleOfNextKey asks for when the insertion point is at the start of the
  // text.
  if (offset < 1) return 0;
  if (offset >= record.length) return runCount(record) - 1;
  const StyleRun* const runs = stylesIn(record).runs;
  // Finds the first run that starts after the offset; the one before it holds the offset. With
  // starts 0, 5 and 9, offset 4 gives run 0 and offset 5 gives run 1.
  const auto* const next = std::upper_bound(runs + 1, runs + runCount(record), offset,
                                            [](int at, StyleRun run) { return at < run.start; });
  return static_cast<int>(next - runs) - 1;
}

Span spanOfRun(const ToolboxTextEdit& record, int run) {
  const StyleRun* const runs = stylesIn(record).runs;
  // The last run ends with the text, not at the end mark, which lies one further.
  const int end = run + 1 < runCount(record) ? runs[run + 1].start : record.length;
  return {std::clamp<int>(runs[run].start, 0, record.length), std::min<int>(end, record.length)};
}

ScrapStyleElement styleOfRun(const ToolboxTextEdit& record, int run) {
  const TextEditStyleRecord& styles = stylesIn(record);
  const TextEditStyleEntry& entry = (*styles.styles)[styles.runs[run].styleIndex];
  return {0, entry.line, entry.style};
}

ScrapStyleElement measured(const TextStyle& style) {
  setPortFont(style);
  return {0, lineOfPortFont(), style};
}

// ---- Changes

void removeRuns(const OpenText& edit, Span removed) {
  Runs runs = runsOf(edit);
  // Runs that start inside the removed span collapse onto its start, and later ones move left.
  // Removing 4 to 8 turns the starts 0, 5, 6, 10 into 0, 4, 4, 6; storeRuns then keeps the second
  // of the two at 4.
  for (StyleRun& run : runs)
    if (run.start > removed.start)
      run.start = in16Bits(std::max(removed.start, run.start - removed.length()));
  storeRuns(edit, runs, edit->length - removed.length());
}

void widenRuns(const OpenText& edit, Span inserted) {
  Runs runs = runsOf(edit);
  // A run that starts right at the insertion moves too, so the run before it grows. The lower
  // bound of 1 holds the first run at 0: three characters inserted at 0 turn the starts 0 and 5
  // into 0 and 8.
  for (StyleRun& run : runs)
    if (run.start >= std::max(inserted.start, 1))
      run.start = in16Bits(run.start + inserted.length());
  storeRuns(edit, runs, edit->length);
}

void setStyles(const OpenText& edit, Span span, const Elements& elements) {
  if (span.isEmpty() || elements.empty()) return;
  const Runs old = runsOf(edit);
  Runs runs;
  auto next = old.begin();
  // The new list is built in four parts: old runs before the span, the elements, the old style
  // resumed at the span's end, and the old runs from there on. Putting C on 4 to 6 over {0,A}
  // {10,B} gives {0,A} {4,C} {6,A} {10,B}.
  for (; next != old.end() && next->start < span.start; ++next) runs.push_back(*next);
  for (ScrapStyleElement element : elements) {
    // The elements must rise by start, or this would cut off some that belong in the span.
    if (element.start >= span.length()) break;
    const int start = span.start + element.start;
    // measured() returns an element whose start is 0, so the start is worked out beforehand.
    if (element.line.height <= 0 || element.line.ascent <= 0) element = measured(element.style);
    runs.push_back({in16Bits(start), findOrAddStyle(edit, element)});
  }
  while (next != old.end() && next->start < span.end) ++next;
  // The span isn't empty and the first run starts at 0, so there is a run before `next`. If an old
  // run starts exactly here, storeRuns drops this one in its favour.
  if (span.end < edit->length) runs.push_back({in16Bits(span.end), std::prev(next)->styleIndex});
  runs.insert(runs.end(), next, old.end());
  storeRuns(edit, runs, edit->length);
}

// ---- Scraps

Elements stylesOf(const OpenText& edit, Span span) {
  const ToolboxTextEdit& record = **edit.handle();
  Elements elements;
  // The run at the span's end is included, so an empty span still yields one element.
  for (int run = runAt(record, span.start), last = runAt(record, span.end); run <= last; ++run) {
    elements.push_back(styleOfRun(record, run));
    // The first run may begin before the span. For 7 to 12 over runs at 0, 5 and 9, the starts are
    // 0 and 2.
    elements.back().start = std::max(0, spanOfRun(record, run).start - span.start);
  }
  return elements;
}

Elements readScrap(std::span<const std::uint8_t> data, int textLength) {
  std::int16_t count = 0;
  if (data.size() >= sizeof count) std::memcpy(&count, data.data(), sizeof count);
  // Bytes after the last element are allowed; the null style's block can be longer than its
  // contents.
  if (count < 1 || data.size() < sizeof count + count * sizeof(ScrapStyleElement)) return {};
  Elements elements(count);
  std::memcpy(elements.data(), data.data() + sizeof count, count * sizeof(ScrapStyleElement));
  const bool rises = std::is_sorted(elements.begin(), elements.end(),
                                    [](const auto& a, const auto& b) { return a.start < b.start; });
  if (!rises || elements.front().start != 0 || elements.back().start > textLength) return {};
  return elements;
}

std::vector<std::uint8_t> scrapBytes(const Elements& elements) {
  const std::int16_t count = in16Bits(std::ssize(elements));
  std::vector<std::uint8_t> bytes(sizeof count + count * sizeof(ScrapStyleElement));
  std::memcpy(bytes.data(), &count, sizeof count);
  // Without elements there is no byte behind the count to point at. The two bytes that remain read
  // back as no styles.
  if (count) std::memcpy(&bytes[sizeof count], elements.data(), bytes.size() - sizeof count);
  return bytes;
}

// ---- The null style

Elements nullStyle(const OpenText& edit) {
  if (!edit.isStyled()) return {};
  return readScrap(bytesOf(asHandle(nullScrapOf(edit))), longestText);
}

void setNullStyle(const OpenText& edit, const Elements& elements) {
  if (!edit.isStyled()) return;
  const Handle scrap = asHandle(nullScrapOf(edit));
  const std::vector<std::uint8_t> bytes = scrapBytes(elements);
  // The block grows but doesn't shrink. An empty list just sets the count to 0, and what follows
  // it is ignored.
  if (bytes.size() > bytesOf(scrap).size() && !resizeBlock(scrap, bytes.size())) return;
  std::copy(bytes.begin(), bytes.end(), bytesOf(scrap).begin());
}

TextStyle styleOfNextKey(const OpenText& edit) {
  const Elements next = nullStyle(edit);
  return next.empty() ? styleAt(edit, edit->selectionStart - 1).style : next.front().style;
}

void refreshNullStyle(const OpenText& edit) {
  if (!edit.isStyled() || edit->length == 0) return;
  const Span selection = edit.selection();
  // Typing continues the character before the insertion point, but replaces a selection in the
  // style of its first character. The count stays as it is, so an empty null style remains empty.
  const int offset = selection.isEmpty() ? selection.start - 1 : selection.start;
  (*nullScrapOf(edit))->elements[0] = styleAt(edit, offset);
}

}  // namespace lumenfold::text_edit
