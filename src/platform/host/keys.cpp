#include "platform/host/keys.h"

#include <lumenfold/platform/desktop.h>
#include <lumenfold/platform/input.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "platform/system/code_page.h"
#include "platform/user/input_state.h"

namespace lumenfold::platform::host {
namespace {

constexpr int firstFunctionKey = 0x70;

/// The right alt key is not among them: many layouts make characters with it.
constexpr std::pair<SDL_Keycode, int> namedKeys[] = {
    {SDLK_BACKSPACE, 0x08}, {SDLK_TAB, 0x09},          {SDLK_RETURN, 0x0D},
    {SDLK_KP_ENTER, 0x0D},  {SDLK_LSHIFT, 0x10},       {SDLK_RSHIFT, 0x10},
    {SDLK_LCTRL, 0x11},     {SDLK_RCTRL, 0x11},        {SDLK_LALT, 0x12},
    {SDLK_CAPSLOCK, 0x14},  {SDLK_ESCAPE, 0x1B},       {SDLK_SPACE, 0x20},
    {SDLK_PAGEUP, 0x21},    {SDLK_PAGEDOWN, 0x22},     {SDLK_END, 0x23},
    {SDLK_HOME, 0x24},      {SDLK_LEFT, 0x25},         {SDLK_UP, 0x26},
    {SDLK_RIGHT, 0x27},     {SDLK_DOWN, 0x28},         {SDLK_INSERT, 0x2D},
    {SDLK_DELETE, 0x2E},    {SDLK_SEMICOLON, 0xBA},    {SDLK_EQUALS, 0xBB},
    {SDLK_COMMA, 0xBC},     {SDLK_MINUS, 0xBD},        {SDLK_PERIOD, 0xBE},
    {SDLK_SLASH, 0xBF},     {SDLK_BACKQUOTE, 0xC0},    {SDLK_LEFTBRACKET, 0xDB},
    {SDLK_BACKSLASH, 0xDC}, {SDLK_RIGHTBRACKET, 0xDD}, {SDLK_QUOTE, 0xDE},
    {SDLK_KP_9, 0x21},      {SDLK_KP_3, 0x22},         {SDLK_KP_1, 0x23},
    {SDLK_KP_7, 0x24},      {SDLK_KP_4, 0x25},         {SDLK_KP_8, 0x26},
    {SDLK_KP_6, 0x27},      {SDLK_KP_2, 0x28},         {SDLK_KP_0, 0x2D},
    {SDLK_KP_PERIOD, 0x2E},
};

bool isCursorKey(int key) { return key > VK_SPACE && key <= VK_DELETE; }

bool isKeypadDigit(const SDL_Keysym& pressed) {
  return pressed.mod & KMOD_NUM && pressed.sym >= SDLK_KP_1 && pressed.sym <= SDLK_KP_PERIOD;
}

/// Whether the layout's letters are of another script, such as Greek.
bool hasOtherLetters() {
  constexpr SDL_Keycode endOfLatin = 0x250;
  const SDL_Keycode first = sdl()->GetKeyFromScancode(SDL_SCANCODE_A);
  return first >= endOfLatin && !(first & SDLK_SCANCODE_MASK);
}

/// 0 for a key that the desktop doesn't have. Shortcuts are Latin, so other letters count as those
/// that lie in their place.
int keyCodeOf(const SDL_Keysym& pressed) {
  const SDL_Keycode key = pressed.sym;
  const int place = pressed.scancode - SDL_SCANCODE_A;
  if (place >= 0 && place < 26 && hasOtherLetters()) return 'A' + place;
  if (key >= SDLK_a && key <= SDLK_z) return 'A' + (key - SDLK_a);
  if (key >= SDLK_0 && key <= SDLK_9) return '0' + (key - SDLK_0);
  if (key >= SDLK_F1 && key <= SDLK_F12) return firstFunctionKey + (key - SDLK_F1);
  for (const auto& [known, code] : namedKeys)
    if (known == key) return code;
  return 0;
}

/// The first character of a text, which loses it.
char32_t takeCharacter(std::string_view& utf8) {
  const auto first = static_cast<std::uint8_t>(utf8.front());
  const int leadingOnes = std::countl_one(first);
  const std::string_view bytes = utf8.substr(0, std::max(leadingOnes, 1));
  utf8.remove_prefix(bytes.size());
  char32_t character = first & 0x7F >> leadingOnes;
  for (const char each : bytes.substr(1)) character = character << 6 | (each & 0x3F);
  return character;
}

}  // namespace

void Keyboard::change(const SDL_KeyboardEvent& event) {
  const int key = keyCodeOf(event.keysym);
  commandKeyIsHeld_ = event.keysym.mod & (KMOD_CTRL | KMOD_LALT);
  if (event.state != SDL_PRESSED)
    desktop::releaseKey(key);
  else if (!commandKeyIsHeld_ && key >= VK_SPACE)  // the others make the same on every layout
    waitingKey_ = key;
  else if (!isKeypadDigit(event.keysym))
    desktop::pressKey(key);
}

void Keyboard::type(std::string_view utf8) {
  if (commandKeyIsHeld_) return;
  if (isCursorKey(waitingKey_)) waitingKey_ = 0;  // of the keypad: Num Lock makes it a digit
  while (!utf8.empty()) {
    const char character = inCodePage(takeCharacter(utf8));
    if (waitingKey_ != 0) {
      desktop::pressKey(std::exchange(waitingKey_, 0), character);
    } else if (character != 0) {
      desktop::pressKey(otherCharacterKey, character);
      desktop::releaseKey(otherCharacterKey);
    }
  }
}

void Keyboard::flush() {
  if (waitingKey_ != 0) desktop::pressKey(std::exchange(waitingKey_, 0), 0);
}

}  // namespace lumenfold::platform::host
