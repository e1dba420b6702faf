/*
 * Cuts a source into tokens and keeps one of them, next_, read ahead. The methods that want a
 * word, text, number or code check next_ first and take it only if it fits, which makes read fetch
 * the following one. Quoted tokens are converted to the stored character set while they are read,
 * so later checks of length count stored bytes. Mistakes end in fail, which throws with file and
 * line.
 */
#include "source_reader.h"

#include <cctype>
#include <charconv>
#include <utility>

#include "storage/native_text.h"

namespace lumenfold::resource_compiler {
namespace {

/// Code page 1252, in which texts arrive, from 0x80 to 0x9F: the rest has Unicode's numbers.
constexpr std::u32string_view from0x80 =
    U"€\uFFFF‚ƒ„…†‡ˆ‰Š‹Œ\uFFFFŽ\uFFFF\uFFFF‘’“”•–—˜™š›œ\uFFFFžŸ";
// A character's index plus 0x80 is its byte, so one entry too few would shift those behind it.
// U+FFFF fills the gaps.
static_assert(from0x80.size() == 0x20);

// The minus belongs to words, so -5 arrives as one token, which number() takes apart.
bool isWordCharacter(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-';
}

/// In UTF-8.
std::size_t lengthOfCharacter(char first) {
  const auto byte = static_cast<unsigned char>(first);
  return byte < 0x80 ? 1 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

std::string describe(const Token& token) {
  switch (token.kind) {
    case Token::Kind::word:
      return token.text;
    case Token::Kind::text:
      return "a text";
    case Token::Kind::code:
      return "'" + token.text + "'";
    case Token::Kind::open:
      return "{";
    case Token::Kind::close:
      return "}";
    case Token::Kind::end:
      break;
  }
  return "the end of the file";
}

}  // namespace

std::string toStoredCharacters(std::string_view utf8) {
  std::string stored;
  for (std::size_t i = 0; i < utf8.size();) {
    const auto first = static_cast<unsigned char>(utf8[i]);
    const std::size_t length = lengthOfCharacter(utf8[i]);
    if (length == 1) {
      stored += utf8[i++];
      continue;
    }
    // The mask keeps the first byte's share of the number. For € (E2 82 AC) the length is 3 and
    // the mask 0x0F, leaving 2; the loop makes that 0x82, then 0x20AC, which the table turns into
    // 0x80.
    char32_t character = first & (0x7Fu >> length);
    for (std::size_t j = 1; j < length && i + j < utf8.size(); ++j)
      character = character << 6 | (static_cast<unsigned char>(utf8[i + j]) & 0x3Fu);
    const std::size_t place = from0x80.find(character);
    const char32_t native = place != from0x80.npos ? 0x80 + place : character;
    // From 0x80 to 0x9F only bytes found through the table pass: … becomes 0x85, but the control
    // character U+0085 is refused.
    if (native > 0xFF || (native == character && native < 0xA0))
      throw std::invalid_argument("resources have no character " +
                                  std::string(utf8.substr(i, length)));
    stored += toStoredCharacter(static_cast<char>(native));
    i += length;
  }
  return stored;
}

SourceReader::SourceReader(std::string_view name, std::string_view source)
    : name_(name), source_(source) {
  constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
  if (source.starts_with(byteOrderMark)) position_ = byteOrderMark.size();
  next_ = read();
}

std::string SourceReader::place(int line) const { return name_ + ":" + std::to_string(line); }

// Code that is still reading a token must pass line_, since next_ then holds an earlier token or
// none.
void SourceReader::fail(const std::string& message, int line) const {
  throw SourceError(place(line) + ": " + message);
}

void SourceReader::skipBlanks() {
  for (; position_ < source_.size(); ++position_) {
    // Stops on the line's end, which is then counted and skipped like other blanks. A comment in
    // the last line may have none; the position is then npos, which read() takes for the end.
    if (source_.compare(position_, 2, "//") == 0) position_ = source_.find('\n', position_);
    if (position_ == source_.npos) return;
    if (source_[position_] == '\n') ++line_;
    if (!std::isspace(static_cast<unsigned char>(source_[position_]))) return;
  }
}

Token SourceReader::read() {
  skipBlanks();
  if (position_ >= source_.size()) return {Token::Kind::end, "", line_};
  const char c = source_[position_];
  if (c == '"' || c == '\'') return readQuoted(c);
  const std::size_t start = position_++;
  if (c == '{') return {Token::Kind::open, "{", line_};
  if (c == '}') return {Token::Kind::close, "}", line_};
  if (!isWordCharacter(c))
    fail("there is no sign " + source_.substr(start, lengthOfCharacter(c)) + " here", line_);
  while (position_ < source_.size() && isWordCharacter(source_[position_])) ++position_;
  return {Token::Kind::word, source_.substr(start, position_ - start), line_};
}

/// \n is a new line, \t a tabulator, \xNN the byte of that number, \ and another sign the sign.
Token SourceReader::readQuoted(char quote) {
  // text holds finished bytes, plain the UTF-8 still to be converted. store() empties plain into
  // text before each escape, which keeps the order and spares the bytes of \x the conversion.
  std::string text, plain;
  const auto store = [&] {
    try {
      text += toStoredCharacters(std::exchange(plain, {}));
    } catch (const std::invalid_argument& error) {
      fail(error.what(), line_);
    }
  };
  for (++position_;; ++position_) {
    if (position_ >= source_.size() || source_[position_] == '\n')
      fail("the text has no end in this line", line_);
    const char c = source_[position_];
    if (c == quote) break;
    if (c != '\\') {
      plain += c;
      continue;
    }
    store();
    const char escaped = ++position_ < source_.size() ? source_[position_] : '\n';
    if (escaped == 'n') {
      text += '\r';
    } else if (escaped == 't') {
      text += '\t';
    } else if (escaped == 'x') {
      unsigned byte = 0;
      const char* digits = source_.data() + position_ + 1;
      const char* end = source_.data() + std::min(position_ + 3, source_.size());
      // Both digits must be there: \x41 gives 0x41, while \x4 before the closing quote fails.
      if (std::from_chars(digits, end, byte, 16).ptr != digits + 2)
        fail("\\x wants two hexadecimal digits", line_);
      text += static_cast<char>(byte);
      position_ += 2;
    } else {
      // Goes into plain because it may be the first byte of a longer character, whose rest follows
      // in the next turns.
      plain += escaped;
    }
  }
  store();
  ++position_;
  return {quote == '"' ? Token::Kind::text : Token::Kind::code, text, line_};
}

Token SourceReader::take() {
  Token token = std::move(next_);
  // A mistake in the following token therefore throws here, while the one before it is being
  // taken.
  next_ = read();
  return token;
}

bool SourceReader::skip(std::string_view word) {
  if (!sees(Token::Kind::word) || next_.text != word) return false;
  take();
  return true;
}

bool SourceReader::skip(Token::Kind kind) {
  if (!sees(kind)) return false;
  take();
  return true;
}

std::string SourceReader::word() {
  if (!sees(Token::Kind::word)) fail("a word is missing before " + describe(next_));
  return take().text;
}

std::string SourceReader::text() {
  if (!sees(Token::Kind::text)) fail("a text in \"\" is missing before " + describe(next_));
  return take().text;
}

std::int64_t SourceReader::number(std::int64_t smallest, std::int64_t largest) {
  const std::string& digits = next_.text;
  const bool isNegative = digits.starts_with('-');
  const bool isHexadecimal = digits.compare(isNegative, 2, "0x") == 0;
  const char* start = digits.data() + isNegative + (isHexadecimal ? 2 : 0);
  const char* end = digits.data() + digits.size();
  std::int64_t value = 0;
  const auto [parsed, error] = std::from_chars(start, end, value, isHexadecimal ? 16 : 10);
  // The kind matters because a quoted "12" would parse too. Comparing with the end refuses 12ab,
  // and the last test refuses --5, as from_chars accepts a minus itself.
  if (!sees(Token::Kind::word) || error != std::errc() || parsed != end || *start == '-')
    fail("a number is missing before " + describe(next_));
  if (isNegative) value = -value;
  if (value < smallest || value > largest)
    fail(digits + " is not between " + std::to_string(smallest) + " and " +
         std::to_string(largest));
  // Only now, since digits refers to next_, which this replaces.
  take();
  return value;
}

FourCharacterCode SourceReader::code() {
  if (sees(Token::Kind::word) &&
      std::string_view("-0123456789").find(next_.text[0]) != std::string_view::npos)
    return longNumber();
  if (!sees(Token::Kind::code)) fail("a code in '' is missing before " + describe(next_));
  if (next_.text.size() > 4) fail("a code has at most four characters");
  // The first character lands in the highest byte: 'AB' gives 0x41420000.
  FourCharacterCode code = 0;
  for (std::size_t i = 0; i < 4; ++i)
    code = code << 8 | (i < next_.text.size() ? static_cast<unsigned char>(next_.text[i]) : 0u);
  take();
  return code;
}

void SourceReader::open() {
  if (!skip(Token::Kind::open)) fail("{ is missing before " + describe(next_));
}

}  // namespace lumenfold::resource_compiler
