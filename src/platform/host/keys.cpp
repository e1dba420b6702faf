#include "platform/host/keys.h"

#include <utility>

namespace lumenfold::platform::host {
namespace {

constexpr int firstFunctionKey = 0x70;

constexpr std::pair<SDL_Keycode, int> namedKeys[] = {
    {SDLK_BACKSPACE, 0x08},   {SDLK_TAB, 0x09},       {SDLK_RETURN, 0x0D},
    {SDLK_KP_ENTER, 0x0D},    {SDLK_LSHIFT, 0x10},    {SDLK_RSHIFT, 0x10},
    {SDLK_LCTRL, 0x11},       {SDLK_RCTRL, 0x11},     {SDLK_LALT, 0x12},
    {SDLK_RALT, 0x12},        {SDLK_CAPSLOCK, 0x14},  {SDLK_ESCAPE, 0x1B},
    {SDLK_SPACE, 0x20},       {SDLK_PAGEUP, 0x21},    {SDLK_PAGEDOWN, 0x22},
    {SDLK_END, 0x23},         {SDLK_HOME, 0x24},      {SDLK_LEFT, 0x25},
    {SDLK_UP, 0x26},          {SDLK_RIGHT, 0x27},     {SDLK_DOWN, 0x28},
    {SDLK_INSERT, 0x2D},      {SDLK_DELETE, 0x2E},    {SDLK_SEMICOLON, 0xBA},
    {SDLK_EQUALS, 0xBB},      {SDLK_COMMA, 0xBC},     {SDLK_MINUS, 0xBD},
    {SDLK_PERIOD, 0xBE},      {SDLK_SLASH, 0xBF},     {SDLK_BACKQUOTE, 0xC0},
    {SDLK_LEFTBRACKET, 0xDB}, {SDLK_BACKSLASH, 0xDC}, {SDLK_RIGHTBRACKET, 0xDD},
    {SDLK_QUOTE, 0xDE},
};

}  // namespace

int keyCodeOf(SDL_Keycode key) {
  if (key >= SDLK_a && key <= SDLK_z) return 'A' + (key - SDLK_a);
  if (key >= SDLK_0 && key <= SDLK_9) return '0' + (key - SDLK_0);
  if (key >= SDLK_F1 && key <= SDLK_F12) return firstFunctionKey + (key - SDLK_F1);
  for (const auto& [known, code] : namedKeys)
    if (known == key) return code;
  return 0;
}

}  // namespace lumenfold::platform::host
