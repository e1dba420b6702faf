// The preferences, for those who keep an item in them.
#pragma once

#include <lumenfold/preferences.h>

#include <span>
#include <utility>
#include <vector>

#include "storage/contained_atoms.h"

namespace lumenfold {

inline constexpr AtomId preferenceItemId = 1;

/// Borrows the preferences for a scope.
class PreferencesLoan {
 public:
  PreferencesLoan() : error_(ReadPreferences(&container_)) {}
  ~PreferencesLoan() {
    if (container_) WritePreferences(container_, false);
  }
  PreferencesLoan(const PreferencesLoan&) = delete;

  /// Why there is no container.
  ErrorCode error() const { return error_; }
  AtomContainer container() const { return container_; }
  /// Writes the file, and ends the loan.
  ErrorCode save() { return WritePreferences(std::exchange(container_, nullptr), true); }

 private:
  AtomContainer container_ = nullptr;
  ErrorCode error_;
};

/// An item that is a few bytes, not atoms. One that isn't there is empty.
inline std::vector<std::uint8_t> loadPreferenceItem(FourCharacterCode item) {
  const PreferencesLoan loan;
  if (loan.error()) return {};
  return dataOfAtom(loan.container(), childAtom(loan.container(), rootAtom, item));
}

inline ErrorCode savePreferenceItem(FourCharacterCode item, std::span<const std::uint8_t> bytes) {
  PreferencesLoan loan;
  if (loan.error()) return loan.error();
  if (const AtomReference old = childAtom(loan.container(), rootAtom, item))
    AtomRemove(loan.container(), old);
  const ErrorCode error =
      AtomInsertChild(loan.container(), rootAtom, item, preferenceItemId, 0,
                      static_cast<std::int32_t>(bytes.size()), bytes.data(), nullptr);
  return error ? error : loan.save();
}

}  // namespace lumenfold
