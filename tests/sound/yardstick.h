// sox, as a second opinion on public formats.
#pragma once

#include <gtest/gtest.h>

#include "support/temporary_folder.h"
#include "support/test_sounds.h"

namespace lumenfold {

inline constexpr const char* soxWords = "-t raw -e signed -b 16 -L ";

/// The input as a file of the first description, turned into one of the second, without dither.
template <typename Out, typename In>
std::vector<Out> throughSox(const std::string& from, const std::vector<In>& input,
                            const std::string& to = soxWords) {
  const TemporaryFolder folder;
  folder.write("in", {reinterpret_cast<const char*>(input.data()), input.size() * sizeof(In)});
  const std::string command = "sox -D -V1 " + from + " " + folder.host("in").string() + " " + to +
                              " " + folder.host("out").string();
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
  const std::string output = folder.read("out");
  return reinterpreted<Out>(std::vector(output.begin(), output.end()));
}

}  // namespace lumenfold
