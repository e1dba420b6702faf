// A folder of a test's own, deleted with everything in it.
#pragma once

#include <lumenfold/files.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/system/files.h"

// Makes a uniquely named folder under the system's temporary one and removes it when the object
// goes. Names are relative to it; host gives the path for the standard library, path and spec the
// form for the code under test.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string path = std::filesystem::temp_directory_path() / "lumenfold-XXXXXX";
    // mkdtemp writes the unique letters over the X's in this very string, so it has to be
    // writable.
    host_ = ::mkdtemp(path.data());
  }
  ~TemporaryFolder() {
    // Takes the error instead of an exception, which must not leave a destructor.
    std::error_code ignored;
    std::filesystem::remove_all(host_, ignored);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;

  std::filesystem::path host(const std::string& name) const { return host_ / name; }
  std::string path(const std::string& name) const {
    return lumenfold::platform::windowsPath(host(name).string());
  }
  lumenfold::FileSpec spec(const std::string& name) const {
    return lumenfold::FileSpec(path(name));
  }

  // Makes the folders within the name too, and replaces a file that exists.
  void write(const std::string& name, const std::string& bytes) const {
    std::filesystem::create_directories(host(name).parent_path());
    std::ofstream(host(name), std::ios::binary) << bytes;
  }
  // A file that can't be opened reads as empty; has tells the two apart.
  std::string read(const std::string& name) const {
    std::ifstream file(host(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  bool has(const std::string& name) const { return std::filesystem::exists(host(name)); }
  std::size_t count() const {
    return std::distance(std::filesystem::directory_iterator(host_), {});
  }

 private:
  std::filesystem::path host_;
};
