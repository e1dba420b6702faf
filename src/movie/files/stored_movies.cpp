#include "movie/files/stored_movies.h"

#include <string_view>

#include "frame/memory.h"
#include "movie/core/error_reports.h"

namespace lumenfold {
namespace {

std::vector<StoredMovie> savedHere;  // the last of each place, under the library lock

bool haveSamePlace(const StoredMovie& a, const StoredMovie& b) {
  return a.file == b.file && a.id == b.id;
}

ErrorCode hash(const ByteSource& atom, std::size_t* out) {
  constexpr std::int32_t pieceSize = 0x10000;
  std::vector<std::uint8_t> piece;
  for (std::int32_t offset = 0; offset < atom.size; offset += pieceSize) {
    piece.resize(static_cast<std::size_t>(std::min(pieceSize, atom.size - offset)));
    if (const ErrorCode error = atom.read(offset, piece)) return error;
    *out = *out * 31 + std::hash<std::string_view>()(charactersOf(piece));
  }
  return noError;
}

}  // namespace

ErrorCode identifyMovie(const FileSpec& file, std::int16_t id, const ByteSource& atom,
                        std::optional<StoredMovie>* out) {
  out->reset();
  const auto identity = platform::identityOf(file.path());
  if (!identity) return noError;
  StoredMovie movie = {*identity, id, 0};
  const ErrorCode error = hash(atom, &movie.version);
  if (!error) *out = movie;
  return error;
}

bool isNewsFor(const MovieRecord& movie, const std::optional<StoredMovie>& present) {
  return present && movie.stored && haveSamePlace(*movie.stored, *present) &&
         movie.stored != present && std::ranges::find(savedHere, *present) == savedHere.end();
}

std::optional<StoredMovie> identifyMovie(const FileSpec& file, std::int16_t id, Handle atom) {
  const auto bytes = bytesOf(atom);
  const auto read = [&](std::int32_t offset, std::span<std::uint8_t> to) {
    std::copy_n(bytes.begin() + offset, to.size(), to.begin());
    return noError;
  };
  std::optional<StoredMovie> movie;
  identifyMovie(file, id, {static_cast<std::int32_t>(bytes.size()), read}, &movie);
  return movie;
}

void noteSaved(const std::optional<StoredMovie>& movie) {
  if (!movie) return;
  std::erase_if(savedHere, [&](const StoredMovie& old) { return haveSamePlace(old, *movie); });
  savedHere.push_back(*movie);
}

std::optional<StoredMovie> savedMovie(const FileSpec& file, std::int16_t id) {
  const auto identity = platform::identityOf(file.path());
  for (const StoredMovie& saved : savedHere)
    if (identity == saved.file && saved.id == id) return saved;
  return std::nullopt;
}

}  // namespace lumenfold
