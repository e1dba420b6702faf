#pragma once

#include "toolbox/text_edit/open_text.h"

namespace lumenfold::text_edit {

/// What one of the four arrow keys does. The caret is hidden meanwhile.
void moveSelection(const OpenText& edit, TextEditKeyCode arrow);

}  // namespace lumenfold::text_edit
