// Window classes, and the words, properties and texts that a window holds.

#include <utility>

#include "platform/user/windows/window_state.h"

namespace lumenfold::platform {

// Only the ASCII letters change and bytes above 127 pass as they are, so the result doesn't depend
// on a locale. Classes and properties are both filed under this form: "Button" and "BUTTON" meet
// at "button".
std::string withoutCase(std::string_view name) {
  std::string result(name);
  for (char& c : result)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  return result;
}

// Copies at most size - 1 characters, always ends them with a zero and returns their number
// without it: "Edit" into 3 bytes gives "Ed" and 2. A missing buffer or a size below 1 is left
// untouched.
std::int32_t copyText(std::string_view text, char* out, std::int64_t size) {
  if (!out || size <= 0) return 0;
  const std::size_t length = text.copy(out, static_cast<std::size_t>(size - 1));
  out[length] = 0;
  return static_cast<std::int32_t>(length);
}

// ---- Classes

static auto& classes() {
  // Made at first use and never destroyed, so constructors that register classes before main find
  // it in whatever order they run.
  static auto& all = *new std::map<std::string, std::shared_ptr<WindowClass>>;
  return all;
}

// The caller shares ownership: the class outlives the lock, and as long as the pointer is held
// UnregisterClassA refuses to remove it.
std::shared_ptr<WindowClass> findClass(const char* name) {
  const auto lock = lockGdi();
  const auto place = classes().find(withoutCase(name ? name : ""));
  return place == classes().end() ? nullptr : place->second;
}

// The address of the class table serves as handle of the program: never null and the same at each
// call. Any named module counts as not found.
HINSTANCE GetModuleHandleA(const char* name) { return name ? nullptr : &classes(); }

bool RegisterClassA(const WNDCLASSA* windowClass) {
  if (!windowClass || !windowClass->lpszClassName || !windowClass->lpfnWndProc) return false;
  const auto made = std::make_shared<WindowClass>();
  made->name = windowClass->lpszClassName;
  made->description = *windowClass;
  // The caller's string may go away after the call, so the description points to the copy, which
  // lives as long as the class.
  made->description.lpszClassName = made->name.c_str();
  const auto lock = lockGdi();
  // An entry that is already there stays as it is: a second class of the same name, in whatever
  // case, is refused.
  return classes().emplace(withoutCase(made->name), made).second;
}

PredefinedClass::PredefinedClass(const WNDCLASSA& description) {
  // Only a class that this very call has registered gets the mark, which keeps UnregisterClassA
  // away from it.
  if (RegisterClassA(&description)) findClass(description.lpszClassName)->predefined = true;
}

bool UnregisterClassA(const char* name, HINSTANCE) {
  const auto lock = lockGdi();
  const auto place = classes().find(withoutCase(name ? name : ""));
  // The table itself holds one reference; more means that the class is still in use. findClass
  // hands out new ones under the same lock, so none can appear between this test and the removal.
  if (place == classes().end() || place->second->predefined || place->second.use_count() > 1)
    return false;
  classes().erase(place);
  return true;
}

bool GetClassInfoA(HINSTANCE, const char* name, WNDCLASSA* out) {
  const auto found = findClass(name);
  if (found && out) *out = found->description;
  return found != nullptr;
}

std::int32_t GetClassNameA(HWND window, char* out, std::int32_t size) {
  copyText("", out, size);
  return withWindow(window, [&](WindowObject& w) { return copyText(w.itsClass->name, out, size); });
}

std::intptr_t GetClassLongA(HWND window, std::int32_t index) {
  if (index != GCL_HBRBACKGROUND) return 0;
  return withWindow(window, [](WindowObject& w) {
    return reinterpret_cast<std::intptr_t>(w.itsClass->description.hbrBackground);
  });
}

// ---- Words

std::intptr_t GetWindowLongA(HWND window, std::int32_t index) {
  return withWindow(window, [index](WindowObject& w) -> std::intptr_t {
    if (index == GWL_WNDPROC) return reinterpret_cast<std::intptr_t>(w.procedure);
    if (index == GWL_STYLE) return w.style;
    if (index == GWL_EXSTYLE) return w.extendedStyle;
    // A lookup with [] would add an entry for each index that is merely asked for. One that was
    // never set reads as 0.
    const auto place = w.words.find(index);
    return place == w.words.end() ? 0 : place->second;
  });
}

/// A new style shows with the next SetWindowPos; only that and ShowWindow change the visibility.
std::intptr_t SetWindowLongA(HWND window, std::int32_t index, std::intptr_t value) {
  return withWindow(window, [&](WindowObject& w) {
    const std::intptr_t before = GetWindowLongA(window, index);
    const auto bits = static_cast<std::uint32_t>(value);
    if (index == GWL_WNDPROC) {
      // Zero brings back the default procedure, so the pointer is never null after this.
      w.procedure = value ? reinterpret_cast<WNDPROC>(value) : DefWindowProcA;
    } else if (index == GWL_STYLE) {
      // The visible bit comes from the old style: a shown window given a style without it stays
      // shown, and a hidden one given the bit stays hidden.
      w.style = (bits & ~WS_VISIBLE) | (w.style & WS_VISIBLE);
      ++screen().arrangement;
    } else if (index == GWL_EXSTYLE) {
      w.extendedStyle = bits;
    } else {
      w.words[index] = value;
    }
    return before;
  });
}

// ---- Properties

bool SetPropA(HWND window, const char* name, void* value) {
  return withWindow(window, [&](WindowObject& w) {
    // A second call under the same name replaces the value. A null value is stored too, but
    // GetPropA answers for it as for a property that isn't there.
    w.properties[withoutCase(name)] = value;
    ++screen().arrangement;
    return true;
  });
}

void* GetPropA(HWND window, const char* name) {
  return withWindow(window, [name](WindowObject& w) -> void* {
    // Spares a window without properties the copy of the name.
    if (w.properties.empty()) return nullptr;
    const auto place = w.properties.find(withoutCase(name));
    return place == w.properties.end() ? nullptr : place->second;
  });
}

void* RemovePropA(HWND window, const char* name) {
  return withWindow(window, [name](WindowObject& w) {
    // Taking the entry out whole keeps its value at hand for the return; for an unknown name the
    // result is empty and the answer null.
    const auto taken = w.properties.extract(withoutCase(name));
    ++screen().arrangement;
    return taken ? taken.mapped() : nullptr;
  });
}

// ---- Text

bool SetWindowTextA(HWND window, const char* text) {
  // The text travels as a message, so the window's own procedure can keep or change it.
  // DefWindowProcA stores it as the title.
  return SendMessageA(window, WM_SETTEXT, 0, reinterpret_cast<LPARAM>(text ? text : "")) != 0;
}

// The buffer is emptied before the message goes out, so a procedure that ignores WM_GETTEXT leaves
// an empty string and not what was there before.
std::int32_t GetWindowTextA(HWND window, char* out, std::int32_t size) {
  if (!out || size <= 0) return 0;
  *out = 0;
  return static_cast<std::int32_t>(
      SendMessageA(window, WM_GETTEXT, static_cast<WPARAM>(size), reinterpret_cast<LPARAM>(out)));
}

std::int32_t GetWindowTextLengthA(HWND window) {
  return static_cast<std::int32_t>(SendMessageA(window, WM_GETTEXTLENGTH, 0, 0));
}

}  // namespace lumenfold::platform
