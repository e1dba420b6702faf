// Compiles the readable source of resources (docs/resources.md) into a resource fork, and puts a
// fork behind the contents of a file.
#pragma once

#include <lumenfold/types.h>

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "canvas.h"
#include "source_reader.h"

namespace lumenfold::resource_compiler {

struct Resource {
  FourCharacterCode type = 0;
  std::int16_t id = 0;
  std::string name;
  std::uint8_t attributes = 0;
  std::vector<std::uint8_t> data;
  std::string place;  // in the source
};

class ResourceCompiler {
 public:
  /// Throws a SourceError.
  void compile(std::string_view fileName, std::string_view source);
  /// The fork of all that was compiled. Throws a SourceError when something is named that isn't
  /// there.
  std::vector<std::uint8_t> finish() const;

  // For the notations

  /// Adds a resource; its type and id must be new.
  void add(Resource resource);
  /// The id of a resource of the type with the data: one that is there, or a new one with the
  /// wanted id if that is free, from that place.
  std::int16_t share(FourCharacterCode type, std::int16_t wantedId, std::vector<std::uint8_t> data,
                     std::string place);
  /// Says that some source must hold the resource, which is named at a place.
  void need(FourCharacterCode type, std::int16_t id, std::string place);
  /// Of images, as far as they have been read.
  Pieces pieces;

 private:
  using Key = std::pair<FourCharacterCode, std::int16_t>;
  std::vector<Resource> resources_;  // in the order of the sources
  std::map<Key, std::size_t> index_;
  std::map<Key, std::string> needed_;  // and where
};

/// A file's contents with the fork behind them. One that is there already gives way.
std::vector<std::uint8_t> appendFork(std::vector<std::uint8_t> file,
                                     const std::vector<std::uint8_t>& fork);

}  // namespace lumenfold::resource_compiler
