// Linked into tests, fuzzers and benchmarks: they open no window and make no sound, however they
// are started.

#include <cstdlib>

[[gnu::constructor(101)]] static void stayInMemory() { setenv("LUMENFOLD_DESKTOP", "memory", 1); }
