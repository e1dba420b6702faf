// All of Lumenfold. Start with LibraryInitialize(0), end with LibraryTerminate().
#pragma once

#include <lumenfold/absent_services.h>
#include <lumenfold/calls.h>
#include <lumenfold/capabilities.h>
#include <lumenfold/component_tables.h>
#include <lumenfold/components.h>
#include <lumenfold/errors.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/files.h>
#include <lumenfold/globals.h>
#include <lumenfold/matrix.h>
#include <lumenfold/memory.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/resources.h>
#include <lumenfold/startup.h>
#include <lumenfold/system_services.h>
#include <lumenfold/text_utilities.h>
#include <lumenfold/types.h>
#include <lumenfold/wide_math.h>
