// What the export dialog offers, and which of it was chosen the last time.
#pragma once

#include <lumenfold/movie_exchange.h>

#include <string>
#include <vector>

#include "storage/resources/library_resources.h"

namespace lumenfold {

struct ExportFormat {
  ComponentReference exporter;       // or one of the two movie choices; 0 is a separator
  ComponentDescription description;  // a movie choice is its own subtype
  std::string name;
  std::string suffix;  // of file names: with its full stop or blank
};

struct ExportOffer {
  Movie movie;
  Track track;
  ComponentDescription search;
  bool withMovieChoices;
};

inline constexpr std::int16_t exportTextsId = -19100;

/// In the order of the menu.
std::vector<ExportFormat> listExportFormats(const ExportOffer& offer,
                                            const LibraryResourcesScope& resources);

bool wasChosenLast(const ExportFormat& format);
void rememberChoice(const ExportFormat& format);

}  // namespace lumenfold
