/*
 * Fingerprints a movie as it lies in a file and keeps the result in the movie's record, so that a
 * save can tell whether the place still has what was read there. identifyMovie builds the
 * fingerprint from path, file identity, id and content, testReplacing compares it with what lies
 * there now, and noteWritten or noteTried records how the save went. noteOrigin hands the
 * fingerprint on to a movie made of another.
 */
#include "movie/files/stored_movies.h"

#include <string_view>

#include "frame/memory.h"
#include "movie/exchange/output_files.h"
#include "movie/files/data_references.h"
#include "storage/files/fork_conventions.h"

namespace lumenfold {

ErrorCode identifyMovie(const FileSpec& file, std::int16_t id, const ByteSource& atom,
                        std::optional<StoredMovie>* out) {
  constexpr std::int32_t pieceSize = 0x10000;
  const std::string path = canonicalPath(file.path()), place = platform::pathBehindLinks(path);
  constexpr std::size_t start = 1;  // 0 stands for none
  StoredMovie movie = {place.empty() ? path : place, platform::identityOf(path), id, start};
  std::vector<std::uint8_t> piece;
  // The hashes of the pieces are chained, so the piece size is part of the version: with another
  // size the same atom would count as changed. An atom of 150000 bytes goes in as 65536, 65536 and
  // 18928.
  for (std::int32_t offset = 0; offset < atom.size; offset += pieceSize) {
    piece.resize(static_cast<std::size_t>(std::min(pieceSize, atom.size - offset)));
    if (const ErrorCode error = atom.read(offset, piece)) return error;
    movie.version = movie.version * 31 + std::hash<std::string_view>()(charactersOf(piece));
  }
  *out = std::move(movie);
  return noError;
}

StoredMovie identifyMovie(const FileSpec& file, std::int16_t id, Handle atom) {
  const auto bytes = bytesOf(atom);
  const auto read = [&](std::int32_t offset, std::span<std::uint8_t> to) {
    std::copy_n(bytes.begin() + offset, to.size(), to.begin());
    return noError;
  };
  std::optional<StoredMovie> movie;
  // The error can be dropped, as reading from memory returns none; so the optional is filled, even
  // for an empty atom.
  identifyMovie(file, id, {static_cast<std::int32_t>(bytes.size()), read}, &movie);
  return std::move(*movie);
}

ErrorCode testReplacing(MovieRecord& movie, const StoredMovie& present) {
  auto& known = movie.stored;
  // A movie that came from elsewhere, or from another id, has nothing to compare and passes.
  if (!known || known->id != present.id || !known->sharesFileWith(present)) return noError;
  // What the movie's own failed save left there also differs from the known version, but it is no
  // other program's work.
  if (known->version != present.version && known->tried != present.version)
    return changedMeanwhileError;
  known->version = present.version;
  return noError;
}

void noteTried(MovieRecord& movie, const StoredMovie& tried) {
  if (movie.stored && movie.stored->id == tried.id && movie.stored->sharesFileWith(tried))
    movie.stored->tried = tried.version;
}

void noteOrigin(MovieRecord& made, const MovieRecord& source) {
  const std::string place = defaultPath(made);
  if (source.stored && (isSameFile(source.stored->path, place) ||
                        source.stored->file == platform::identityOf(place)))  // renamed
    made.stored = source.stored;
}

void noteWritten(MovieRecord& movie, const StoredMovie& written) {
  auto& known = movie.stored;
  // A copy written to another file leaves the movie tied to the one it came from.
  if (known && !known->sharesFileWith(written)) return;
  if (!known || known->id == written.id) known = written;
  if (written.file && platform::identityOf(defaultPath(movie)) == written.file)
    noteDefaultFile(movie);
}

void noteWritten(MovieRecord& movie, const MovieRecord& made) {
  if (!movie.stored || !made.stored) return;
  // Its samples don't lie in a file that was made where its own was gone.
  if (hasLostItsFile(movie) &&
      holdsSamplesOf(movie, movie.defaultDataReference, movie.defaultDataReferenceType))
    return;
  noteWritten(movie, *made.stored);
}

}  // namespace lumenfold
