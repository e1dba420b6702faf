#include "toolbox/menus/mnemonics.h"

#include <lumenfold/resources.h>

#include "frame/memory.h"
#include "frame/text.h"
#include "storage/byte_order.h"

namespace lumenfold {

constexpr std::size_t longestText = 255;

static std::string markedAt(std::string text, std::size_t place) {
  if (place < text.size()) text.insert(place, 1, '&');
  return text.substr(0, longestText);
}

std::string MnemonicChooser::mark(std::string text, std::uint8_t wanted) {
  const auto letter = static_cast<char>(wanted);
  std::size_t place = text.find(letter);
  if (place == text.npos)
    place = text.find(letter == upperCase(letter) ? lowerCase(letter) : upperCase(letter));
  if (place == text.npos) {
    const auto isTaken = [this](char c) { return taken_[static_cast<std::uint8_t>(c)]; };
    const auto free =
        std::ranges::find_if(text, [&](char c) { return !isTaken(c) && !isTaken(upperCase(c)); });
    place = static_cast<std::size_t>(free - text.begin());
    if (free != text.end()) wanted = static_cast<std::uint8_t>(*free);
  }
  reserve(wanted);
  return markedAt(std::move(text), place);
}

GivenMnemonics::GivenMnemonics(std::int16_t menuId) {
  const Handle resource = LoadResourceById("MENA"_4cc, menuId);
  if (!resource) return;
  BigEndianReader in(bytesOf(resource));
  in.skip(2);
  inBrackets_ = in.u32() & 1;
  characters_ = charactersOf(in.take(in.remaining()));
  FreeResourceHandle(resource);
}

std::string GivenMnemonics::mark(std::string text, std::size_t item) const {
  const char character = characters_[item];
  if (inBrackets_) return markedAt(text + '(' + character + ')', text.size() + 1);
  return markedAt(text, text.find(character));
}

}  // namespace lumenfold
