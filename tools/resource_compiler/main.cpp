// The command line of the resource compiler.

#include <fstream>
#include <iostream>
#include <iterator>

#include "resource_compiler.h"

using namespace lumenfold::resource_compiler;

static constexpr char usage[] =
    R"(usage: lumenfold_resource_compiler FILE SOURCE...

Compiles resources from their readable sources, and puts them behind the contents of FILE, a program
or a shared library that is linked already. Resources that an earlier run has put there give way.)";

// Reads in binary mode, so that no byte of a program is changed as a line ending. Failure is
// thrown and ends in the handler of main.
static std::string readFile(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) throw SourceError(name + ": can't be read");
  return {std::istreambuf_iterator<char>(file), {}};
}

int main(int count, char** arguments) try {
  if (count == 2 && std::string_view(arguments[1]) == "--help") {
    std::cout << usage << '\n';
    return 0;
  }
  // The usage takes the path of all errors: it goes to the error stream, and the result is 1.
  if (count < 3) throw SourceError(usage);
  ResourceCompiler compiler;
  for (int i = 2; i < count; ++i) compiler.compile(arguments[i], readFile(arguments[i]));
  const std::string target = arguments[1], contents = readFile(target);
  // Everything is compiled and joined in memory before the file is opened below, which empties it.
  // A mistake in a source thus leaves the program as it was.
  const auto bytes = appendFork({contents.begin(), contents.end()}, compiler.finish());
  std::ofstream out(target, std::ios::binary | std::ios::trunc);
  out.write(reinterpret_cast<const char*>(bytes.data()),
            static_cast<std::streamsize>(bytes.size()));
  // Writing may only have filled a buffer. Flushing shows whether the bytes could be handed on.
  if (!out.flush()) throw SourceError(target + ": can't be written");
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
