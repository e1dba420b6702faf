// Resources of a test's own, written in the notation of docs/resources.md. Their file is open, and
// current, while they live.
#pragma once

#include <gtest/gtest.h>
#include <lumenfold/resources.h>

#include "resource_compiler.h"
#include "support/temporary_folder.h"

class CompiledResources {
 public:
  explicit CompiledResources(std::string_view source) {
    lumenfold::resource_compiler::ResourceCompiler compiler;
    compiler.compile("test", source);
    const auto file = lumenfold::resource_compiler::appendFork({}, compiler.finish());
    folder_.write("resources", {file.begin(), file.end()});
    file_ = lumenfold::OpenResourceFileByName(lumenfold::CountedString(folder_.path("resources")));
    EXPECT_NE(file_, -1);
  }
  ~CompiledResources() { lumenfold::CloseResourceFile(file_); }
  CompiledResources(const CompiledResources&) = delete;

  lumenfold::ResourceFileRef file() const { return file_; }

 private:
  TemporaryFolder folder_;
  lumenfold::ResourceFileRef file_;
};
