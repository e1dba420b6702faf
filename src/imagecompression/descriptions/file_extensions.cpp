// A file's extension as the subtype under which importers register for it.

#include <lumenfold/image_descriptions.h>

#include "frame/operations.h"

namespace lumenfold {
namespace {

FourCharacterCode codeOfExtension(std::string_view name) {
  constexpr std::size_t codeLength = 4;
  const std::size_t dot = name.rfind('.');
  if (name.size() < codeLength || dot == name.npos) return 0;  // kept: so "a.c" has none
  std::string_view extension = name.substr(dot + 1);
  extension = extension.substr(0, extension.rfind(';'));  // the version on a compact disc
  if (extension.size() > codeLength) return 0;
  FourCharacterCode code = 0;
  for (std::size_t i = 0; i < codeLength; ++i) {
    const auto c = static_cast<std::uint8_t>(i < extension.size() ? extension[i] : ' ');
    code = code << 8 | (c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
  }
  return code;
}

ErrorCode fileTypeFromExtension(ConstCountedText name, Word, FourCharacterCode* out) {
  if (!name || !out) return parameterError;
  *out = codeOfExtension(textOf(name));
  return noError;
}

constexpr Implementation operations[] = {
    implements<FileTypeFromExtension, fileTypeFromExtension>(),
};
const OperationList fileExtensionOperations{operations};

}  // namespace
}  // namespace lumenfold
