// Reads the source of resources as words, numbers, texts and codes, and knows in which line it is.
#pragma once

#include <lumenfold/types.h>

#include <stdexcept>
#include <string>
#include <string_view>

namespace lumenfold::resource_compiler {

/// A mistake in a source, as "file:line: what is wrong".
struct SourceError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct Token {
  enum class Kind { word, text, code, open, close, end };
  Kind kind = Kind::end;
  std::string text;  // of a text: in the character set that resources are stored in
  int line = 0;
};

class SourceReader {
 public:
  /// The name is for messages only.
  SourceReader(std::string_view name, std::string_view source);

  bool atEnd() const { return next_.kind == Token::Kind::end; }
  bool sees(Token::Kind kind) const { return next_.kind == kind; }
  const Token& peek() const { return next_; }
  Token take();

  /// Takes the word or sign if it comes next.
  bool skip(std::string_view word);
  bool skip(Token::Kind kind);

  std::string word();
  std::string text();
  /// Decimal, or hexadecimal behind 0x.
  std::int64_t number(std::int64_t smallest, std::int64_t largest);
  std::uint16_t shortNumber() { return static_cast<std::uint16_t>(number(-0x8000, 0xFFFF)); }
  std::uint32_t longNumber() {
    return static_cast<std::uint32_t>(number(-0x80000000LL, 0xFFFFFFFF));
  }
  std::int16_t id() { return static_cast<std::int16_t>(number(-0x8000, 0x7FFF)); }
  /// 'four' characters; fewer are filled up with zero bytes. A number will do, too.
  FourCharacterCode code();
  void open();

  [[noreturn]] void fail(const std::string& message) const { fail(message, next_.line); }
  [[noreturn]] void fail(const std::string& message, int line) const;
  std::string place(int line) const;

 private:
  Token read();
  Token readQuoted(char quote);
  void skipBlanks();

  std::string name_, source_;
  std::size_t position_ = 0;
  int line_ = 1;
  Token next_;
};

/// UTF-8 in the character set that resources are stored in. Throws what it can't say.
std::string toStoredCharacters(std::string_view utf8);

}  // namespace lumenfold::resource_compiler
