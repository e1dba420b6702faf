#include "platform/system/shell.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "platform/system/quiet_thread.h"

namespace lumenfold::platform {
namespace {

/// Runs a program of the search path; it gets none of our files but the standard ones.
bool spawn(const std::vector<std::string>& arguments) {
  std::vector<char*> words;
  for (const std::string& argument : arguments)
    words.push_back(const_cast<char*>(argument.c_str()));
  words.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  pid_t child;
  const int error = posix_spawnp(&child, words[0], &files, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) return false;
  quietThread([child] { waitpid(child, nullptr, 0); }).detach();  // leaves no zombie
  return true;
}

/// Blanks separate arguments, except between double quotes.
std::vector<std::string> splitArguments(const std::string& line) {
  std::vector<std::string> arguments;
  bool quoted = false, inside = false;
  for (const char c : line) {
    if (c == ' ' && !quoted) {
      inside = false;
      continue;
    }
    if (!inside) arguments.emplace_back();
    inside = true;
    if (c == '"') {
      quoted = !quoted;
    } else {
      arguments.back() += c;
    }
  }
  return arguments;
}

}  // namespace

UserShell& userShell() {
  static UserShell shell{nullptr, spawn, {"\"C:\\WINDOWS\\XDG-OPEN.EXE\" \"%1\""}, std::nullopt};
  return shell;
}

void MessageBeep(std::uint32_t sound) {
  if (userShell().beep) userShell().beep(sound);
}

std::vector<std::string> webPageCommands() { return userShell().webPageCommands; }

bool CreateProcessA(const std::string& commandLine) {
  // The program's path may hold blanks.
  const std::size_t ending = commandLine.find(".exe");
  if (ending == std::string::npos) return false;
  const std::size_t folder = commandLine.rfind('\\', ending);
  const std::size_t name = folder == std::string::npos ? 0 : folder + 1;
  std::vector<std::string> arguments = splitArguments(commandLine.substr(ending + 4));
  arguments.insert(arguments.begin(), commandLine.substr(name, ending - name));
  return userShell().startProgram(arguments);
}

bool* taskBarVisible() {
  std::optional<bool>& taskBar = userShell().taskBar;
  return taskBar ? &*taskBar : nullptr;
}

void DebugBreak() {
  // A debugger sees the signal before it is thrown away; without one it must not end the process.
  struct sigaction before, ignore{};
  ignore.sa_handler = SIG_IGN;
  sigaction(SIGTRAP, nullptr, &before);
  const bool ends = before.sa_handler == SIG_DFL;
  if (ends) sigaction(SIGTRAP, &ignore, nullptr);
  raise(SIGTRAP);
  if (ends) sigaction(SIGTRAP, &before, nullptr);
}

void OutputDebugStringA(const char* text) { std::fputs(text, stderr); }

}  // namespace lumenfold::platform
