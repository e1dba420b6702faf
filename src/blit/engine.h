// Start and end of the bit-transfer engine.
#pragma once

namespace lumenfold {

void startTransferEngine();
void stopTransferEngine();

}  // namespace lumenfold
