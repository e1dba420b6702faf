// Makes the native labels of menus and items: an & marks the letter that chooses one, and an & of
// the text is doubled.
#pragma once

#include <bitset>
#include <cstdint>
#include <string>

namespace lumenfold {

/// Chooses letters for the titles of a bar, or for the items of one menu.
class MnemonicChooser {
 public:
  void reserve(std::uint8_t character) { taken_.set(character); }

  /// The wanted character in either case, else the first one that is free.
  std::string mark(std::string_view text, std::uint8_t wanted = '@');

 private:
  std::bitset<256> taken_;
};

/// A menu's 'MENA' resource, for languages whose letters can't be chosen by rule:
///
///   0  2 bytes, unused
///   2  flags, 32 bits big-endian; bit 0: the mnemonic follows the text in brackets
///   6  the title's mnemonic, then one for each item
class GivenMnemonics {
 public:
  explicit GivenMnemonics(std::int16_t menuId);

  /// Item 0 is the title.
  bool has(std::size_t item) const { return item < characters_.size(); }
  std::string mark(std::string_view text, std::size_t item) const;

 private:
  bool inBrackets_ = false;
  std::string characters_;
};

}  // namespace lumenfold
