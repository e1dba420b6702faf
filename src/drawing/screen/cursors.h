#pragma once

namespace lumenfold {

/// Destroys the cursor that was set last.
void stopCursors();

}  // namespace lumenfold
