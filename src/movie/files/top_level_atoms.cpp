#include "movie/files/top_level_atoms.h"

#include <lumenfold/data_handlers.h>

#include "components/answers.h"
#include "movie/core/error_reports.h"
#include "movie/core/steps.h"

namespace lumenfold {
namespace {

ErrorCode readAtomHeader(FileReference file, std::int32_t* offset, AtomHeader* out) {
  if (!offset || !out) return parameterError;
  ByteSource source;
  return inTurn([&] { return sourceOfFork(file, &source); },
                [&] { return source.readHeader(*offset, out); },
                [&] { return passAtom(*out, offset); });
}

constexpr Implementation operations[] = {reported<MovieFileReadAtomHeader, readAtomHeader>()};
const OperationList topLevelOperations{operations};

}  // namespace

ErrorCode sourceOfDataHandler(InstanceReference handler, ByteSource* out) {
  out->read = [handler](std::int32_t offset, std::span<std::uint8_t> to) {
    return errorOf(DataHandlerScheduleRead(
        handler, to.data(), offset, static_cast<std::int32_t>(to.size()), 0, nullptr, nullptr));
  };
  return errorOf(DataHandlerGetFileSize(handler, &out->size));
}

ErrorCode findMovieAtom(const ByteSource& source, TopLevelAtom* out) {
  TopLevel top;
  const auto isMovie = [](const AtomHeader& atom) { return atom.type == movieResourceType; };
  if (const ErrorCode error = walkTopLevel(source, &top, isMovie)) return error;
  if (top.atoms.empty() || !isMovie(top.atoms.back())) return noMovieFoundError;
  *out = top.atoms.back();
  return noError;
}

}  // namespace lumenfold
