// A key in a long text beside one in a short text, and a whole layout beside measuring its lines.

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <random>
#include <string>

using namespace lumenfold;

namespace {

/// Paragraphs of words, scrolled so that the insertion point in their middle shows.
struct Document {
  // Expects a length that is a multiple of 500, as 1000 and 30000 are: then the text is whole
  // paragraphs and its middle is the start of one.
  explicit Document(std::int32_t length) {
    constexpr Rectangle page{0, 0, 300, 400};
    LibraryInitialize(startWithoutSound);
    NewOffscreenWorld(&world, 32, &page, nullptr, nullptr, 0);
    SetCurrentPortAndDevice(world, nullptr);
    std::mt19937 random(1);
    std::string paragraph, text;
    while (paragraph.size() < 230) paragraph += std::string(2 + random() % 6, 'n') + ' ';
    // The loop stops between 230 and 237 characters, so this only lengthens the paragraph. With
    // the return it has 250, which makes 4 paragraphs of 1000 characters and 120 of 30000.
    paragraph.resize(249, 'i');
    while (std::ssize(text) < length) text += paragraph + '\r';
    edit = TextEditNew(&page, &page);
    TextEditSetText(text.data(), length, edit);
    // An empty selection 100 characters into the middle paragraph, away from both its ends.
    TextEditSetSelection(length / 2 + 100, length / 2 + 100, edit);
    // Moves the line at the middle of the text to 150, half the page's height.
    TextEditScroll(0, 150 - TextEditPointAtOffset(length / 2, edit).v, edit);
  }
  ~Document() { LibraryTerminate(); }

  DrawingPort* world = nullptr;
  TextEditHandle edit;
};

// Each pass takes back the character it typed, so the text keeps its length however many passes
// run.
void keyAndBackspace(benchmark::State& state) {
  const Document document(state.range(0));
  for (auto _ : state) {
    TextEditKey('i', document.edit);
    TextEditKey(editBackspace, document.edit);
  }
}
BENCHMARK(keyAndBackspace)->Arg(1000)->Arg(30000);

void recalculate(benchmark::State& state) {
  const Document document(30000);
  for (auto _ : state) TextEditRecalculate(document.edit);
}
BENCHMARK(recalculate);

// Reads one line start beyond the last line to get that line's length.
void measureEachLine(benchmark::State& state) {
  const Document document(30000);
  const ToolboxTextEdit& record = **document.edit;
  for (auto _ : state)
    for (int line = 0; line < record.lineCount; ++line)
      MeasureTextSpan(*record.text, record.lineStarts[line],
                      record.lineStarts[line + 1] - record.lineStarts[line]);
}
BENCHMARK(measureEachLine);

}  // namespace
