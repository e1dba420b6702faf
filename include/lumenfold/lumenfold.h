// All of Lumenfold. Start with LibraryInitialize(0), end with LibraryTerminate().
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>
#include <lumenfold/globals.h>
#include <lumenfold/memory.h>
#include <lumenfold/os_utilities.h>
#include <lumenfold/resources.h>
#include <lumenfold/startup.h>
#include <lumenfold/types.h>
