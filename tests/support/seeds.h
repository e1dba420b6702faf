// Random tests whose failures can be played again: LUMENFOLD_TEST_SEEDS=7, or 1-500 for more of
// them.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace lumenfold {

template <typename Try>
void withEachSeed(int usual, Try tryOut) {
  int first = 1, last = usual;
  if (const char* given = std::getenv("LUMENFOLD_TEST_SEEDS"))
    if (std::sscanf(given, "%d-%d", &first, &last) == 1) last = first;
  for (int seed = first; seed <= last; ++seed) {
    SCOPED_TRACE("LUMENFOLD_TEST_SEEDS=" + std::to_string(seed));
    tryOut(seed);
  }
}

}  // namespace lumenfold
