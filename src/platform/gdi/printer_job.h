// The printer, and the paper and document of a printer's context.
#pragma once

#include <lumenfold/platform/desktop.h>

#include "platform/gdi/gdi_state.h"

namespace lumenfold::platform {

/// Under the GDI lock.
desktop::Printer& printer();

struct PrintJob {
  desktop::Printer printer;   // as it was when the context was made
  std::string document = {};  // of the file names; empty: none begun
  int pages = 0;
  bool pageOpen = false;
};

}  // namespace lumenfold::platform
