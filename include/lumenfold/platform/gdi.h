// All of GDI.
#pragma once

#include <lumenfold/platform/fonts.h>
#include <lumenfold/platform/gdi_drawing.h>
#include <lumenfold/platform/gdi_objects.h>
#include <lumenfold/platform/gdi_palettes.h>
#include <lumenfold/platform/gdi_regions.h>
