// One notation for each kind of resource.
#pragma once

#include <string_view>

#include "resource_compiler.h"

namespace lumenfold::resource_compiler {

struct Notation {
  std::string_view keyword;
  FourCharacterCode type;  // unless the source names one
  /// Reads what follows the head and fills in the data.
  void (*read)(SourceReader&, ResourceCompiler&, Resource&);
};

/// Null when nothing begins with the word.
const Notation* findNotation(std::string_view keyword);

}  // namespace lumenfold::resource_compiler
