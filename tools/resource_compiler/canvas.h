// Images of 16 shades, as sources paint them (docs/resources.md).
#pragma once

#include <map>
#include <string>
#include <vector>

#include "source_reader.h"

namespace lumenfold::resource_compiler {

struct Canvas {
  static constexpr int unpainted = -1, darkest = 15;
  int depth = 4;
  int width = 0;
  std::vector<std::vector<int>> rows;

  int height() const { return static_cast<int>(rows.size()); }
  void growTo(int newWidth, int newHeight);
};

using Pieces = std::map<std::string, Canvas>;

/// Both begin at the opening brace, or the name before it.
Canvas readCanvas(SourceReader& in, const Pieces& pieces);
void readPiece(SourceReader& in, Pieces& pieces);

}  // namespace lumenfold::resource_compiler
