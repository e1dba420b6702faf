/*
 * Builds the filter string of a file dialog from a list of four-character types. Each type becomes
 * a name and a pattern list: the group types for images and movies gather the extensions of the
 * importers, and other types use the extensions registered for them or, without such, their own
 * code. A last entry admits all files.
 */
#include "toolbox/file_dialogs/type_filters.h"

#include <lumenfold/file_dialogs.h>

#include <algorithm>

#include "toolbox/file_dialogs/file_types.h"

namespace lumenfold {
namespace {

using Extensions = std::vector<FourCharacterCode>;

std::string patternsOf(const Extensions& extensions, char separator) {
  std::string patterns;
  for (const FourCharacterCode extension : extensions) {
    if (!patterns.empty()) patterns += separator;
    patterns += "*.";
    // Reads the code from its highest byte down and stops at a zero or at the blanks that pad a
    // short one: 'abc ' gives "*.abc". A blank in first place is kept.
    for (int shift = 24; shift >= 0; shift -= 8) {
      const auto character = static_cast<char>(extension >> shift);
      if (character == 0 || (character == ' ' && shift < 24)) break;
      patterns += character;
    }
  }
  return patterns;
}

std::string entry(std::string_view name, std::string_view patterns) {
  // The name is cut at its first zero, since a zero inside it would end the name early and shift
  // the pairs behind it.
  return std::string(name.substr(0, name.find('\0'))) + '\0' + std::string(patterns) + '\0';
}

/// None for a type that stands for itself.
Extensions importableAs(FourCharacterCode type) {
  if (type == importableImages) return ListGraphicsImporterTypes(true);
  if (type != importableMovies && type != allImportableMovies) return {};
  Extensions extensions = ListMovieImporterTypes(type == allImportableMovies);
  // The library reads its own movies without an importer.
  const Extensions own = ListFileTypesOfKind(importableMovies);
  // One extension in common is enough to leave the own ones out; otherwise they go in front.
  if (std::ranges::find_first_of(extensions, own) == extensions.end())
    extensions.insert(extensions.begin(), own.begin(), own.end());
  const Extensions images = ListGraphicsImporterTypes(type == allImportableMovies);
  extensions.insert(extensions.end(), images.begin(), images.end());
  return extensions;
}

std::string entryOf(FourCharacterCode type) {
  if (const Extensions importable = importableAs(type); !importable.empty())
    return entry(type == importableImages ? "Image Files" : "Movie Files",
                 patternsOf(importable, ';'));
  Extensions extensions = ListFileTypesOfKind(type);
  const auto name = extensions.empty() ? std::nullopt : FindImporterInfoForFileType(type, false);
  // Without extensions the name is not looked up either, so a type 'abcd' shows as
  // "<unknown>(*.abcd)".
  if (extensions.empty()) extensions = {type};
  // Kept: no blank in front of the bracket.
  return entry(name.value_or("<unknown>") + '(' + patternsOf(extensions, ',') + ')',
               patternsOf(extensions, ';'));
}

}  // namespace

std::string fileTypeFilter(std::span<const FourCharacterCode> types) {
  std::string filter;
  for (const FourCharacterCode type : types) filter += entryOf(type);
  // The zero behind this last entry and the string's own ending zero form the double zero that
  // closes the list.
  return filter + entry("All Files (*.*)", "*.*");
}

}  // namespace lumenfold
