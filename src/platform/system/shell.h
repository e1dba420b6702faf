// The user's shell around the library: beeps, other programs, the task bar, the debugger.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace lumenfold::platform {

void MessageBeep(std::uint32_t sound);

/// Starts a program, "c:\folder\name.exe argument", without waiting for it. The program is the one
/// of that name, without folder and ending, in the search path; no shell reads the line. False when
/// nothing has started.
bool CreateProcessA(const std::string& commandLine);

/// The commands that are registered for opening web pages, the most usual one first.
std::vector<std::string> webPageCommands();

/// Null when there is no task bar.
bool* taskBarVisible();

/// Stops in the debugger; nothing without one.
void DebugBreak();
void OutputDebugStringA(const char* text);

/// Who answers. Only programs are really started; tests put in the rest as they like.
struct UserShell {
  std::function<void(std::uint32_t sound)> beep;  // none: silence
  std::function<bool(const std::vector<std::string>& arguments)> startProgram;
  std::vector<std::string> webPageCommands;
  std::optional<bool> taskBar;
};
UserShell& userShell();

}  // namespace lumenfold::platform
