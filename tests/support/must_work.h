// For calls that a test, benchmark or fuzzer only needs on its way.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

inline void mustWork(std::int32_t error, const char* what = "a call") {
  if (error != 0) throw std::runtime_error(std::string(what) + ": " + std::to_string(error));
}
