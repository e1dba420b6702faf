// The definition procedures of the two sliders.
#pragma once

#include <lumenfold/sliders.h>

namespace lumenfold {

std::int32_t pictureSliderDefinition(std::int16_t variation, ControlHandle, std::int16_t message,
                                     Word parameter);
std::int32_t levelSliderDefinition(std::int16_t variation, ControlHandle, std::int16_t message,
                                   Word parameter);

}  // namespace lumenfold
