// A colour table that goes away with its owner.
#pragma once

#include <lumenfold/colors.h>

#include <memory>

namespace lumenfold {

struct ColorTableDisposer {
  void operator()(ColorLookupTable** table) const { DisposeColorTable(table); }
};
using OwnedColorTable = std::unique_ptr<ColorLookupTable*, ColorTableDisposer>;

}  // namespace lumenfold
