// What the user does with mouse and keyboard, on any thread.

#include <lumenfold/platform/desktop.h>

#include <algorithm>
#include <utility>

#include "platform/gdi/screen.h"
#include "platform/user/input_state.h"
#include "platform/user/messages/queues.h"

namespace lumenfold::platform {
namespace {

/// The keys with signs; each has a plain and a shifted one.
struct SignKey {
  int key;
  char plain, shifted;
};
constexpr SignKey signKeys[] = {
    {'1', '1', '!'},  {'2', '2', '@'},  {'3', '3', '#'},  {'4', '4', '$'},   {'5', '5', '%'},
    {'6', '6', '^'},  {'7', '7', '&'},  {'8', '8', '*'},  {'9', '9', '('},   {'0', '0', ')'},
    {0xBA, ';', ':'}, {0xBB, '=', '+'}, {0xBC, ',', '<'}, {0xBD, '-', '_'},  {0xBE, '.', '>'},
    {0xBF, '/', '?'}, {0xC0, '`', '~'}, {0xDB, '[', '{'}, {0xDC, '\\', '|'}, {0xDD, ']', '}'},
    {0xDE, '\'', '"'}};

UserDeed& addDeed(int key, bool down) {
  constexpr std::size_t mostDeeds = 4096;
  Input& now = input();
  if (now.deeds.size() == mostDeeds) now.deeds.pop_front();
  const bool wasDown = key != 0 && now.down[static_cast<std::size_t>(key)];
  if (key != 0) now.down[static_cast<std::size_t>(key)] = down;
  now.deeds.push_back(
      {++now.deedCount, key, down, wasDown, 1, 0, timeGetTime(), now.mouse, now.down});
  wakeAllQueues();
  return now.deeds.back();
}

bool isKey(int key) { return key > VK_LBUTTON && key < 256; }

}  // namespace

char characterOfKey(int key, const std::bitset<256>& down) {
  const bool shift = down[VK_SHIFT], control = down[VK_CONTROL];
  if (key >= 'A' && key <= 'Z') {
    if (control) return down[VK_MENU] ? 0 : static_cast<char>(key - 'A' + 1);
    return static_cast<char>(shift ? key : key - 'A' + 'a');
  }
  if (key == VK_BACK || key == VK_TAB || key == VK_RETURN || key == VK_ESCAPE || key == VK_SPACE)
    return static_cast<char>(key);
  const auto* sign = std::ranges::find(signKeys, key, &SignKey::key);
  if (control || sign == std::end(signKeys)) return 0;
  return shift ? sign->shifted : sign->plain;
}

// ---- The script

bool hasInputScript() {
  const auto lock = lockGdi();
  return input().script != nullptr;
}

void runInputScript() {
  static thread_local bool running = false;
  std::shared_ptr<std::function<void()>> script;
  {
    const auto lock = lockGdi();
    script = input().script;
  }
  if (!script || std::exchange(running, true)) return;
  const struct Running {
    ~Running() { running = false; }
  } untilItsEnd;
  (*script)();
}

namespace desktop {

void setInputScript(std::function<void()> script) {
  const auto lock = lockGdi();
  input().script = script ? std::make_shared<std::function<void()>>(std::move(script)) : nullptr;
  wakeAllQueues();
}

void setFocused(bool focused) {
  const auto lock = lockGdi();
  input().focused = focused;
  wakeAllQueues();
}

// ---- The mouse

/// A drag may leave the machine's window, but the mouse stays on the desktop, and with it what is
/// dragged.
void moveMouse(int x, int y) {
  const auto lock = lockGdi();
  Input& now = input();
  const POINT place{std::clamp(x, 0, screen().mode.width - 1),
                    std::clamp(y, 0, screen().mode.height - 1)};
  if (std::exchange(now.mouse, place) == place) return;
  if (!now.deeds.empty() && now.deeds.back().key == 0) now.deeds.pop_back();
  addDeed(0, false);
}

void pressMouse() {
  constexpr int reach = 4;
  const auto lock = lockGdi();
  if (input().down[VK_LBUTTON]) return;
  UserDeed& press = addDeed(VK_LBUTTON, true);
  const UserDeed& before = input().lastPress;
  const bool second = before.repeats == 1 && press.time - before.time <= doubleClickMilliseconds &&
                      std::abs(press.point.x - before.point.x) <= reach &&
                      std::abs(press.point.y - before.point.y) <= reach;
  if (second) press.repeats = 2;
  input().lastPress = press;
}

void releaseMouse() {
  const auto lock = lockGdi();
  if (input().down[VK_LBUTTON]) addDeed(VK_LBUTTON, false);
}

// ---- Keys

void pressKey(int key, char character) {
  const auto lock = lockGdi();
  if (isKey(key)) addDeed(key, true).character = character;
}

void pressKey(int key) {
  if (key == VK_LBUTTON) return pressMouse();
  const auto lock = lockGdi();
  pressKey(key, characterOfKey(key, input().down));
}

void releaseKey(int key) {
  if (key == VK_LBUTTON) return releaseMouse();
  const auto lock = lockGdi();
  if (isKey(key) && input().down[static_cast<std::size_t>(key)]) addDeed(key, false);
}

static void typeCharacter(char character) {
  for (const bool shifted : {false, true})
    for (int key = VK_BACK; key < otherCharacterKey; ++key) {
      if (characterOfKey(key, std::bitset<256>().set(VK_SHIFT, shifted)) != character) continue;
      if (shifted) pressKey(VK_SHIFT);
      pressKey(key);
      releaseKey(key);
      if (shifted) releaseKey(VK_SHIFT);
      return;
    }
  pressKey(otherCharacterKey, character);
  releaseKey(otherCharacterKey);
}

void typeText(std::string_view text) {
  for (const char character : text)
    if (character != 0) typeCharacter(character == '\n' ? '\r' : character);
}

}  // namespace desktop
}  // namespace lumenfold::platform
