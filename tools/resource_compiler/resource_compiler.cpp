/*
 * Turns the words of sources into a list of resources, and that list into the bytes of a fork.
 * compile finds the notation for a keyword, reads the head, has the notation fill in the data and
 * passes the result to add, while pieces of images go into a store of their own. The list and its
 * index by type and id grow in step. References noted by need are checked in finish, so compile
 * all sources before calling it. appendFork works on plain bytes, apart from the compiler.
 */
#include "resource_compiler.h"

#include <lumenfold/resources.h>

#include <algorithm>
#include <span>

#include "notations.h"
#include "resource_data.h"
#include "storage/files/containers.h"
#include "storage/native_text.h"
#include "storage/resources/resource_map.h"

namespace lumenfold::resource_compiler {
namespace {

struct Attribute {
  std::string_view word;
  std::uint8_t bit;
};
constexpr Attribute attributes[] = {{"purgeable", resourcePurgeable},
                                    {"locked", resourceLocked},
                                    {"protected", resourceProtected},
                                    {"preload", resourcePreload}};

std::string describe(FourCharacterCode type, std::int16_t id) {
  std::string text = "'";
  for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(type >> shift);
  return text + "' " + std::to_string(id);
}

/// What stands between the keyword and the contents: [type] id [named "..."] [attributes].
Resource readHead(SourceReader& in, const Notation& notation) {
  Resource resource;
  resource.place = in.place(in.peek().line);
  // Only a quoted code counts as a type here. A bare number is the id, though code() would accept
  // it as well.
  const bool namesType = in.sees(Token::Kind::code);
  if (!namesType && notation.type == 0) in.fail("the type of the data is missing");
  resource.type = namesType ? in.code() : notation.type;
  resource.id = in.id();
  // Names are compared as they are, so they lie there as clients write them.
  if (in.skip("named")) {
    const int line = in.peek().line;
    resource.name = toNativeText(in.text());
    // Counted after the conversion, so an é is one character here, not its two bytes of UTF-8.
    if (resource.name.size() > 255) in.fail("the name has more than 255 characters", line);
  }
  // Goes through the table until a whole pass finds nothing, so the order of the words is free:
  // "locked purgeable" takes two passes and a third that ends it.
  for (bool found = true; found;) {
    found = false;
    for (const Attribute& each : attributes) {
      if (!in.skip(each.word)) continue;
      resource.attributes |= each.bit;
      found = true;
    }
  }
  return resource;
}

}  // namespace

void ResourceCompiler::compile(std::string_view fileName, std::string_view source) {
  SourceReader in(fileName, source);
  while (!in.atEnd()) {
    const int line = in.peek().line;
    const std::string keyword = in.word();
    if (keyword == "piece") {
      readPiece(in, pieces);
      continue;
    }
    const Notation* notation = findNotation(keyword);
    if (!notation) in.fail("there is no kind of resource called " + keyword, line);
    Resource resource = readHead(in, *notation);
    // The resource isn't in the index yet, so a notation that calls share or add meanwhile won't
    // find it there.
    notation->read(in, *this, resource);
    add(std::move(resource));
  }
}

void ResourceCompiler::add(Resource resource) {
  // The size before push_back is the new resource's position. On a duplicate the old entry stays,
  // which lets the message name both places.
  const auto [place, isNew] = index_.try_emplace({resource.type, resource.id}, resources_.size());
  if (!isNew)
    throw SourceError(resource.place + ": " + describe(resource.type, resource.id) +
                      " is there already, from " + resources_[place->second].place);
  resources_.push_back(std::move(resource));
}

std::int16_t ResourceCompiler::share(FourCharacterCode type, std::int16_t wantedId,
                                     std::vector<std::uint8_t> data, std::string place) {
  // Equal data wins over the wanted id, whatever name or attributes the resource has. Otherwise
  // the id counts up: with 128 and 129 taken, a wanted 128 becomes 130.
  for (const Resource& each : resources_)
    if (each.type == type && each.data == data) return each.id;
  while (index_.contains({type, wantedId})) ++wantedId;
  add({.type = type, .id = wantedId, .data = std::move(data), .place = std::move(place)});
  return wantedId;
}

void ResourceCompiler::need(FourCharacterCode type, std::int16_t id, std::string place) {
  // Keeps the first place that named the resource; later ones change nothing.
  needed_.try_emplace({type, id}, std::move(place));
}

std::vector<std::uint8_t> ResourceCompiler::finish() const {
  for (const auto& [key, place] : needed_)
    if (!index_.contains(key))
      throw SourceError(place + ": there is no " + describe(key.first, key.second));

  ResourceMap map;
  map.attributes = resourceFileReadOnly;
  ResourceForkBuilder fork;
  for (const Resource& each : resources_) {
    ResourceRecord* record = map.add(each.type, each.id, each.name);
    if (!record) throw SourceError(each.place + ": there are too many resources for one file");
    record->attributes = each.attributes;
    record->item = fork.addItem(each.data);
    if (!fork.fits()) throw SourceError(each.place + ": the resources exceed 16 MB");
  }
  return fork.finish(map);
}

// The end of the file: 512 zero bytes; the kind, offset and length of its data and of its resource
// fork; the tag.
std::vector<std::uint8_t> appendFork(std::vector<std::uint8_t> file,
                                     const std::vector<std::uint8_t>& fork) {
  const auto tail = std::span(file).last(std::min(file.size(), containerWindow));
  ForkRange data;
  // Cutting at the end of the data drops an older fork and its trailer. Without a trailer the
  // whole file is data.
  if (findTrailerFork(tail, static_cast<std::int64_t>(file.size()), dataForkKind, &data) == noError)
    file.resize(static_cast<std::size_t>(data.end));
  // Taken after the cut and before the fork is inserted, as it's both the data's length and the
  // fork's offset: 1000 bytes of data and a fork of 300 give 0, 1000 and 1000, 300.
  const auto dataLength = static_cast<std::uint32_t>(file.size());
  ResourceData trailer;
  trailer.zeros(512);
  trailer.longWord(dataForkKind);
  trailer.longWord(0);
  trailer.longWord(dataLength);
  trailer.longWord(resourceForkKind);
  trailer.longWord(dataLength);
  trailer.longWord(static_cast<std::uint32_t>(fork.size()));
  trailer.characters(trailerTag);
  const auto end = trailer.take();
  file.insert(file.end(), fork.begin(), fork.end());
  file.insert(file.end(), end.begin(), end.end());
  return file;
}

}  // namespace lumenfold::resource_compiler
