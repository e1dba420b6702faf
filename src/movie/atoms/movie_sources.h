// A 'moov' atom needn't describe its movie itself. In place of a header it may have:
//
//   cmov   dcom: the method;  cmvd: the expanded size (4), then a compressed 'moov' atom
//   mdra   dref: the type (4) and the bytes of a data reference to the movie
//   rmra   rmda...: such references to choose from, each with
//            rdrf   flags (4; bit 0: no reference), type (4), size (4), the reference
//            rmvc   flags, capability, value, mask (4 each), kind of check (2)
//            rmdr   flags (4), the connection speed that it needs (4)
#pragma once

#include <lumenfold/movie_atoms.h>

namespace lumenfold {

/// What has been found in a 'moov' atom so far.
struct MovieReadContext {
  MovieRecord& movie;
  bool headerSeen = false, compressedSeen = false;
  bool referenceTaken = false;   // by 'mdra' or 'rmra'
  bool referenceChosen = false;  // by 'rmra': a header behind it is for those who can't choose
};

/// A movie that another one names is opened in the middle of reading that. While this scope lives,
/// it looks for its data as the other was told to.
class ResolvingScope {
 public:
  explicit ResolvingScope(std::uint32_t newMovieFlags);
  ~ResolvingScope();
  ResolvingScope(const ResolvingScope&) = delete;

 private:
  const std::uint32_t before_;
};

ErrorCode readCompressedMovie(AtomReaderCursor* cursor, MovieReadContext& context);
ErrorCode readMovieReference(AtomReaderCursor* cursor, MovieReadContext& context);
ErrorCode readMovieChoices(AtomReaderCursor* cursor, MovieReadContext& context);

/// Turns the 'moov' atom in a handle into one that holds it compressed.
ErrorCode MovieAtomCompress(Handle atom);

}  // namespace lumenfold
