/*
 * Translates between "file:" addresses and Windows paths. Reading an address strips its wrapping
 * and scheme, then takes the rest character by character, undoing escapes and dropping parameters,
 * and settles the drive last. Writing goes the other way and escapes '%' and ';', which reading
 * would otherwise take for syntax.
 */
#include "handlers/data/file_urls.h"

#include <algorithm>
#include <charconv>

#include "platform/system/locale.h"

namespace lumenfold {
namespace {

bool skipPrefix(std::string_view& text, std::string_view prefix) {
  if (!platform::equalsIgnoringCase(text.substr(0, prefix.size()), prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// Needs a text that isn't empty. Both digits must be hexadecimal: "%20" gives a space, while "%4G"
// yields a plain '%' and leaves "4G" to be taken next.
char takeCharacter(std::string_view& text) {
  constexpr std::size_t escapeLength = 3;
  if (text.size() >= escapeLength && text[0] == '%') {
    unsigned char value = 0;
    const char* end = text.data() + escapeLength;
    if (std::from_chars(text.data() + 1, end, value, 16).ptr == end) {
      text.remove_prefix(escapeLength);
      return static_cast<char>(value);
    }
  }
  const char character = text[0];
  text.remove_prefix(1);
  return character;
}

bool beginsWithDrive(std::string_view path) {
  const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
  return path.size() >= 2 && isLetter(path[0]) && (path[1] == '|' || path[1] == ':') &&
         (path.size() == 2 || path[2] == '\\');
}

}  // namespace

std::optional<std::string> pathOfFileUrl(std::string_view url) {
  url = url.substr(0, url.find('\0'));
  if (url.starts_with('<') && url.ends_with('>')) url = url.substr(1, url.size() - 2);
  skipPrefix(url, "url:");
  if (!skipPrefix(url, "file:///") && !skipPrefix(url, "file://localhost/")) return {};

  std::string path;
  while (!url.empty()) {
    // Tested before escapes are undone, so "%3B" stays part of the name. The skipping stops at the
    // next slash, which is kept, or at the end.
    if (url[0] == ';') {  // a parameter of this name
      url.remove_prefix(std::min(url.find('/'), url.size()));
      continue;
    }
    const char character = takeCharacter(url);
    path += character == '/' ? '\\' : character;
  }
  // Asked before the colons are replaced, since "C:" counts as a drive too; its colon is put back
  // below.
  const bool hasDrive = beginsWithDrive(path);
  std::ranges::replace(path, ':', '/');
  if (!hasDrive) return "C:\\" + path;  // the root of the system's drive
  path[1] = ':';
  return path;
}

std::string fileUrlOfPath(std::string_view path) {
  std::string url = "file:///";
  if (path.starts_with('\\')) path.remove_prefix(1);
  for (const char character : path) {
    switch (character) {
      case '\\':
        url += '/';
        break;
      case ':':
        url += '|';
        break;
      case '%':
        url += "%25";
        break;
      case ';':
        url += "%3B";
        break;
      default:
        url += character;
    }
  }
  return url;
}

}  // namespace lumenfold
