// Styles come from the clipboard. Whatever they say, the text can be laid out, drawn and edited.

#include <lumenfold/lumenfold.h>

#include "worlds.h"

using namespace lumenfold;

// Inserts text with the input as its style scrap, applies the scrap again to part of it, and edits
// the result with keys. The offscreen world is made once and drawn into by later runs too, while
// the text and scrap are made anew.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(startWithoutSound);
  if (started < 0) std::abort();
  static constexpr Rectangle page{0, 0, 40, 60};
  static DrawingPort* const world = newWorld(8, page);
  SetCurrentPortAndDevice(world, nullptr);

  const Handle scrap = AllocateHandle(static_cast<std::int32_t>(size));
  std::copy_n(data, size, static_cast<std::uint8_t*>(*scrap));
  const TextEditHandle edit = TextEditStyledNew(&page, &page);
  TextEditSetAutoView(true, edit);
  TextEditActivate(edit);
  TextEditInsertStyled("one two\rthree", 13, reinterpret_cast<StyleScrap**>(scrap), edit);
  // The range from 3 to 9 crosses the return at offset 7, so the styles span two paragraphs.
  TextEditSetStyleScrap(3, 9, reinterpret_cast<StyleScrap**>(scrap), true, edit);
  // Leaves a range selected, so that the first key replaces text instead of just inserting.
  TextEditSetSelection(2, 6, edit);
  for (const std::int16_t key : {editReturn, editDown, editBackspace, editUp})
    TextEditKey(key, edit);
  const Handle text = TextEditGetTextHandle(edit);
  TextEditDispose(edit);
  DestroyHandle(text);
  DestroyHandle(scrap);
  return 0;
}
