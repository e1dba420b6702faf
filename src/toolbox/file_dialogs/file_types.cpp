#include "toolbox/file_dialogs/file_types.h"

#include <lumenfold/graphic_importers.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/preferences.h>

#include "components/component_names.h"
#include "components/searching.h"
#include "frame/hooks.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/text.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

constexpr std::int16_t tableResource = -19071;

struct FileTypeEntry {
  FourCharacterCode extension, type, creator;
};

/// Doesn't change while the library runs: any thread may read it.
std::vector<FileTypeEntry> table;

FourCharacterCode inCapitals(FourCharacterCode code) {
  FourCharacterCode capitals = 0;
  for (int shift = 24; shift >= 0; shift -= 8)
    capitals =
        capitals << 8 | static_cast<std::uint8_t>(upperCase(static_cast<char>(code >> shift)));
  return capitals;
}

ErrorCode lookUp(FourCharacterCode extension, FourCharacterCode* type, FourCharacterCode* creator) {
  const auto found = std::ranges::find(table, inCapitals(extension), [](const FileTypeEntry& each) {
    return inCapitals(each.extension);
  });
  const FileTypeEntry entry = found == table.end() ? FileTypeEntry{} : *found;
  if (type) *type = entry.type;
  if (creator) *creator = entry.creator;
  if (found != table.end()) return noError;
  return table.empty() ? resourceNotFoundError : userDataNotFoundError;
}

std::vector<FourCharacterCode> extensionsOfImporters(FourCharacterCode kind, bool all) {
  std::vector<FourCharacterCode> extensions;
  const std::uint32_t mask = importerByExtension | (all ? 0 : importerNotForOpening);
  for (const ComponentReference each : matchingComponents({kind, 0, 0, importerByExtension, mask}))
    extensions.push_back(descriptionOf(each).subtype);
  return extensions;
}

constexpr Implementation operations[] = {implements<GetFileTypeListResource, lookUp>()};
const OperationList fileTypeOperations{operations};

}  // namespace

void startFileTypes() {
  const OwnResourcesScope resources;
  const auto bytes = bytesOf(LoadResourceById("fttl"_4cc, tableResource));
  table.resize(bytes.size() / sizeof(FileTypeEntry));
  if (!table.empty()) std::memcpy(table.data(), bytes.data(), table.size() * sizeof(FileTypeEntry));
  table.erase(std::ranges::find(table, 0u, &FileTypeEntry::extension), table.end());
  hooks::fileTypeOfExtension = [](FourCharacterCode extension, FourCharacterCode* type) {
    return lookUp(extension, type, nullptr);
  };
}

void stopFileTypes() {
  hooks::fileTypeOfExtension = nullptr;
  table.clear();
}

std::vector<FourCharacterCode> ListFileTypesOfKind(FourCharacterCode fileType) {
  std::vector<FourCharacterCode> extensions;
  for (const FileTypeEntry& entry : table)
    if (entry.type == fileType) extensions.push_back(entry.extension);
  return extensions;
}

std::vector<FourCharacterCode> ListMovieImporterTypes(bool all) {
  return extensionsOfImporters(movieImporterType, all);
}

std::vector<FourCharacterCode> ListGraphicsImporterTypes(bool all) {
  return extensionsOfImporters(graphicImporterType, all);
}

std::optional<std::string> FindImporterInfoForFileType(FourCharacterCode fileType,
                                                       bool skipMovieImporters) {
  ComponentReference importer = 0;
  if (!skipMovieImporters)
    importer = firstComponent({movieImporterType, fileType, 0, 0, importerByExtension});
  if (!importer)
    importer = firstComponent({graphicImporterType, fileType, 0, 0, importerByExtension});
  if (!importer) return std::nullopt;
  return nameOfComponent(importer);
}

}  // namespace lumenfold
