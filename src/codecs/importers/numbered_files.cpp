/*
 * Finds the files of a numbered series from one of its members. The member's name is split around
 * its first run of digits; names in the same folder with equal outer parts are resolved, folders
 * are left out, and the rest come back sorted by number.
 */
#include "codecs/importers/numbered_files.h"

#include <lumenfold/text_utilities.h>

#include <algorithm>
#include <map>
#include <string>

#include "frame/text.h"
#include "platform/system/files.h"

namespace lumenfold {
namespace {

struct NumberedName {
  std::string_view prefix, digits, suffix;
};

// shot012b.tif gives shot, 012 and b.tif. A name without digits becomes all prefix, with the other
// two empty.
NumberedName SplitNumberedFileName(std::string_view name) {
  constexpr std::string_view digits = "0123456789";
  const std::size_t first = std::min(name.find_first_of(digits), name.size());
  const std::size_t end = std::min(name.find_first_not_of(digits, first), name.size());
  return {name.substr(0, first), name.substr(first, end - first), name.substr(end)};
}

bool isFolder(FileSpec file) {
  FileParamBlock block;
  block.name = file.name;
  return GetCatalogInfoByParamBlock(&block) == noError &&
         (block.catalog.attributes & catalogFolder);
}

}  // namespace

std::vector<FileSpec> FindNumberedSequence(const FileSpec& member) {
  const std::string_view path = member.path();
  const std::string folder(path.substr(0, path.find_last_of("\\/") + 1));
  const NumberedName wanted = SplitNumberedFileName(path.substr(folder.size()));
  if (wanted.digits.empty()) return {};
  // Sorted by value, so 9 comes before 10; a multimap, because a1.tif and a01.tif share a number
  // and both are kept.
  std::multimap<std::int32_t, FileSpec> byNumber;
  for (const std::string& name : platform::FindFiles(folder, "*.*")) {
    const NumberedName parts = SplitNumberedFileName(name);
    FileSpec file;
    // The name tests come first, so only matching names are resolved and looked up.
    if (!equalsIgnoringCase(parts.prefix, wanted.prefix) ||
        !equalsIgnoringCase(parts.suffix, wanted.suffix) ||
        MakeFileSpec(member.volume, member.directory, FileSpec(folder + name).name, &file) !=
            noError ||
        isFolder(file))
      continue;
    std::uint8_t digits[256];
    std::int32_t number = 0;
    storeCounted(digits, parts.digits);
    StringToNumber(digits, &number);
    byNumber.emplace(number, file);
  }
  std::vector<FileSpec> files;
  for (const auto& entry : byNumber) files.push_back(entry.second);
  return files;
}

}  // namespace lumenfold
