// What two regions make together.
#pragma once

#include <lumenfold/regions.h>

namespace lumenfold {

enum class RegionOperation { intersection = 0, difference = 2, unionOf = 4, exclusiveOr = 6 };

/// The result may be one of the operands. Errors are the drawing result.
void regionSetOperation(RegionOperation operation, ScanRegion** a, ScanRegion** b,
                        ScanRegion** result);

}  // namespace lumenfold
