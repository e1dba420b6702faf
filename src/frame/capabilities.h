// The table of what the system can do lives from start-up to shut-down.
#pragma once

namespace lumenfold {

void startCapabilities();
void stopCapabilities();

}  // namespace lumenfold
