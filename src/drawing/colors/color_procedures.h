// Clients' own colour matching: a chain of procedures on each device, newest first.
#pragma once

#include <lumenfold/devices.h>

namespace lumenfold {

struct DeviceColorProcChain {
  DeviceColorProcChain** next;
  void (*procedure)();  // a ColorSearchProc or a ColorComplementProc
};

/// Whether a client's procedure answered.
bool askSearchProcedures(const GraphicsDevice& device, const RGBTriple& color,
                         std::uint32_t* value);
bool askComplementProcedures(const GraphicsDevice& device, RGBTriple* color);

void disposeColorProcedures(GraphicsDevice& device);

}  // namespace lumenfold
