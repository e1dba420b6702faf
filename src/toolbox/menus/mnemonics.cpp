/*
 * Puts the & into native labels by one of two ways. MnemonicChooser picks a letter and remembers
 * it, so that later labels of the same chooser avoid it; GivenMnemonics takes the letters from a
 * resource read once in its constructor. Both end in markedAt, which doubles the text's own
 * ampersands.
 */
#include "toolbox/menus/mnemonics.h"

#include <lumenfold/resources.h>

#include "frame/memory.h"
#include "frame/text.h"
#include "storage/byte_order.h"
#include "storage/native_text.h"

namespace lumenfold {

constexpr std::size_t longestText = 255;

static std::string markedAt(std::string_view text, std::size_t place) {
  // A failed find arrives as npos and becomes the end, which means no mark. "Save" with place 1
  // gives "S&ave".
  place = std::min(place, text.size());
  const bool canBeMarked = place < text.size() && text[place] != '&';
  const std::string label = literalLabel(text.substr(0, place)) + (canBeMarked ? "&" : "") +
                            literalLabel(text.substr(place));
  return label.substr(0, longestText);
}

std::string MnemonicChooser::mark(std::string_view text, std::uint8_t wanted) {
  const auto letter = static_cast<char>(wanted);
  std::size_t place = text.find(letter);
  if (place == text.npos)
    place = text.find(letter == upperCase(letter) ? lowerCase(letter) : upperCase(letter));
  if (place == text.npos) {
    const auto isTaken = [this](char c) {
      return c == '&' || taken_[static_cast<std::uint8_t>(c)];
    };
    // A letter counts as free only if neither it nor its upper case is taken.
    const auto free =
        std::ranges::find_if(text, [&](char c) { return !isTaken(c) && !isTaken(upperCase(c)); });
    place = static_cast<std::size_t>(free - text.begin());
    if (free != text.end()) wanted = static_cast<std::uint8_t>(*free);
  }
  reserve(wanted);
  return markedAt(text, place);
}

GivenMnemonics::GivenMnemonics(std::int16_t menuId) {
  const Handle resource = LoadResourceById("MENA"_4cc, menuId);
  if (!resource) return;
  BigEndianReader in(bytesOf(resource));
  in.skip(2);
  inBrackets_ = in.u32() & 1;
  characters_ = charactersOf(in.take(in.remaining()));
  std::ranges::transform(characters_, characters_.begin(), toNativeCharacter);
  FreeResourceHandle(resource);
}

// The caller must have asked has(item) first. In brackets, "File" with F becomes "File(&F)".
std::string GivenMnemonics::mark(std::string_view text, std::size_t item) const {
  const char character = characters_[item];
  if (inBrackets_) return markedAt(std::string(text) + '(' + character + ')', text.size() + 1);
  return markedAt(text, text.find(character));
}

}  // namespace lumenfold
