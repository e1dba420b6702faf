// The preferences, and the hooks through which lower folders reach them and the special folders.
#pragma once

#include <lumenfold/preferences.h>

#include <span>
#include <vector>

namespace lumenfold {

void startPreferences();
void stopPreferences();

/// The item that holds the permanent access keys.
inline constexpr FourCharacterCode accessKeysItem = "akey"_4cc;

/// Items that are a few bytes, not atoms. One that isn't there is empty.
std::vector<std::uint8_t> loadPreferenceItem(FourCharacterCode item);
ErrorCode savePreferenceItem(FourCharacterCode item, std::span<const std::uint8_t> bytes);

/// Borrows the preferences for a scope.
class PreferencesLoan {
 public:
  PreferencesLoan();
  ~PreferencesLoan();
  PreferencesLoan(const PreferencesLoan&) = delete;

  /// Why there is no container.
  ErrorCode error() const { return error_; }
  AtomContainer container() const { return container_; }
  /// Writes the file, and ends the loan.
  ErrorCode save();

 private:
  AtomContainer container_ = nullptr;
  ErrorCode error_;
};

}  // namespace lumenfold
