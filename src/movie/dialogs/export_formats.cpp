/*
 * Turns the exporter components that fit a movie into named menu entries with file name suffixes,
 * and remembers which entry was used last. Each candidate passes through formatOf, which drops
 * those that cannot handle the movie; the rest are sorted, and the choices for saving as a movie
 * go on top if wanted. An entry is remembered as a fixed-size record, and wasChosenLast recognises
 * it by building the same record again and comparing the bytes.
 */
#include "movie/dialogs/export_formats.h"

#include <lumenfold/media_handlers.h>
#include <lumenfold/movie_exchange.h>

#include <optional>

#include "components/component_names.h"
#include "components/searching.h"
#include "movie/core/records.h"
#include "movie/dialogs/texts.h"
#include "storage/byte_order.h"
#include "storage/preference_loans.h"

namespace lumenfold {
namespace {

bool hasTrackOf(Movie movie, FourCharacterCode mediaType) {
  return std::ranges::any_of((*movie)->tracks,
                             [mediaType](Track each) { return mediaTypeOf(**each) == mediaType; });
}

std::string suffixOf(InstanceReference exporter) {
  FourCharacterCode code = 0;
  if (MovieExportGetExtension(exporter, &code) != noError) code = 0;
  char letters[sizeof code + 1] = {};
  storeBigEndian(letters, code);
  // A code shorter than four letters is padded with spaces, so "aif " gives ".aif"; the spare zero
  // byte ends a full one. Without a code, the short type name follows a space instead of a dot, as
  // in " Text".
  const std::string extension(letters, std::strcspn(letters, " "));
  if (!extension.empty()) return '.' + extension;
  CountedString typeName;
  MovieExportGetShortTypeName(exporter, typeName);
  return typeName.view().empty() ? "" : ' ' + std::string(typeName.view());
}

std::optional<ExportFormat> formatOf(ComponentReference exporter, const ExportOffer& offer,
                                     const LibraryResourcesScope& resources) {
  constexpr std::int16_t entryPattern = 1, wholeMovie = 2;
  const ComponentDescription description = descriptionOf(exporter);
  const FourCharacterCode mediaType = description.manufacturer;
  if (mediaType && !hasTrackOf(offer.movie, mediaType)) return {};
  const OwnedInstance instance(OpenComponentInstance(exporter));
  // Exporters that need no validation are accepted at once. For the others this starts at 0, so
  // they are refused unless the call sets it.
  std::uint8_t can = !(description.flags & exporterMustValidate);
  if (!can) MovieExportValidate(instance, offer.movie, offer.track, &can);
  if (!instance || !can) return {};

  std::string source =
      mediaType ? nameOfComponent(firstComponent({mediaHandlerType, mediaType})) : "";
  if (source.empty()) source = resources.text(exportTextsId, wholeMovie);
  const std::string pattern = resources.text(exportTextsId, entryPattern);
  return ExportFormat{exporter, description,
                      filledIn(filledIn(pattern, "^1", nameOfComponent(exporter)), "^0", source),
                      suffixOf(instance)};
}

// ---- The preference: subtype:4 manufacturer:4 flags:4 name:256

constexpr FourCharacterCode choiceItem = "expc"_4cc;

std::vector<std::uint8_t> storedForm(const ExportFormat& format) {
  const CountedString name(format.name);
  // The record has 12 bytes of numbers and 256 of name. All 268 are compared, so changing this
  // layout makes a stored choice unrecognisable.
  std::vector<std::uint8_t> stored(3 * sizeof(std::uint32_t) + sizeof name.bytes);
  BigEndianWriter out(stored);
  out.u32(format.description.subtype);
  out.u32(format.description.manufacturer);
  out.u32(format.description.flags);
  out.bytes(name.bytes);
  return stored;
}

}  // namespace

std::vector<ExportFormat> listExportFormats(const ExportOffer& offer,
                                            const LibraryResourcesScope& resources) {
  constexpr std::int16_t movieChoicesId = -19101, separatorIndex = 3;
  std::vector<ExportFormat> formats;
  for (const ComponentReference each : matchingComponents(offer.search))
    if (auto format = formatOf(each, offer, resources)) formats.push_back(*format);
  std::stable_sort(formats.begin(), formats.end(),
                   [](const auto& a, const auto& b) { return namesAscend(a.name, b.name); });
  if (!offer.withMovieChoices) return formats;

  if (!formats.empty())
    formats.insert(formats.begin(), {0, {}, resources.text(movieChoicesId, separatorIndex), ""});
  // Each insertion goes to the front, so the order here is reversed in the menu: exportAsMovie,
  // exportAsSelfContainedMovie, the separator, then the sorted exporters. Sorting has to come
  // first, or it would mix them.
  for (const ComponentReference choice : {exportAsSelfContainedMovie, exportAsMovie})
    formats.insert(formats.begin(),
                   {choice,
                    {movieExporterType, static_cast<FourCharacterCode>(choice)},
                    resources.text(movieChoicesId, static_cast<std::int16_t>(choice)),
                    ".mov"});
  return formats;
}

bool wasChosenLast(const ExportFormat& format) {
  return loadPreferenceItem(choiceItem) == storedForm(format);
}

void rememberChoice(const ExportFormat& format) {
  savePreferenceItem(choiceItem, storedForm(format));
}

}  // namespace lumenfold
