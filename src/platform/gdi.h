// All of GDI.
#pragma once

#include "platform/fonts.h"
#include "platform/gdi_drawing.h"
#include "platform/gdi_objects.h"
#include "platform/gdi_palettes.h"
#include "platform/gdi_regions.h"
