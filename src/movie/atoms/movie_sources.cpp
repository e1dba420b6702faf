/*
 * Fills a movie whose 'moov' atom holds a compressed movie, a reference to one or several
 * references to choose from, and packs a plain 'moov' into the compressed form. The three readers
 * share a context, where they mark what was found, so that contradictory sources are refused.
 * Expanded bytes are parsed straight into the caller's movie, while a referenced movie is opened
 * separately, pasted in and disposed of. Both ways can lead back into these readers, so the
 * opening flags and the nesting counts are kept per thread, where they reach the inner calls
 * without being passed along.
 */
#include "movie/atoms/movie_sources.h"

#include <lumenfold/capabilities.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>
#include <lumenfold/movies.h>

#include <list>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_reader.h"
#include "movie/containers/atom_tree.h"
#include "movie/core/error_reports.h"
#include "movie/core/records.h"
#include "storage/byte_order.h"
#include "storage/preference_loans.h"

namespace lumenfold {
namespace {

using Bytes = std::span<const std::uint8_t>;

// Read by takeMovie, which sits several calls below the scope that sets it.
thread_local std::uint32_t resolvingFlags = 0;

/// One movie inside another, or named by it. A file may name itself, and each of its choices others
/// that have as many.
class Nesting {
 public:
  // The ninth level sets the mark. It is only ever added to here, so leaving a level does not
  // clear it.
  Nesting() { tooMuch_ |= ++depth_ > deepest; }
  ~Nesting() {
    // Only the outermost level resets the counts; the inner ones share one allowance.
    if (--depth_ > 0) return;
    opened_ = 0;
    tooMuch_ = false;
  }
  Nesting(const Nesting&) = delete;

  /// Before each movie that is opened for another.
  static bool mayOpenOneMore() {
    // Depth alone would not be enough: eight levels with eight choices each could lead to 8^8,
    // more than 16 million openings. The 65th is refused.
    tooMuch_ |= ++opened_ > mostOpened;
    return !tooMuch_;
  }
  /// Stays so until the outermost one ends: the whole opening is given up.
  static bool tooMuch() { return tooMuch_; }

 private:
  static constexpr int deepest = 8, mostOpened = 64;
  static inline thread_local int depth_ = 0, opened_ = 0;
  static inline thread_local bool tooMuch_ = false;
};

// Wraps a reader of plain fields so that it takes a cursor, the form that a table of children
// needs.
template <auto Read, typename Target>
ErrorCode fields(AtomReaderCursor* cursor, Target& target) {
  return readPayload(cursor, [&](BigEndianReader& in) { return Read(in, target); });
}

template <auto Read, typename Target>
AtomParseEntry leaf(FourCharacterCode type, std::uint8_t flags, Target& target) {
  return child<fields<Read, Target>>(type, flags, target);
}

// ---- Compressed movies -------------------------------------------------------------------------

struct CompressedMovie {
  Movie movie;
  // Stays 0 until 'dcom' has been read.
  FourCharacterCode method = 0;
};

ErrorCode readMethod(BigEndianReader& in, CompressedMovie& compressed) {
  compressed.method = in.u32();
  return noError;
}

ErrorCode expandMovie(BigEndianReader& in, CompressedMovie& compressed) {
  const std::int32_t size = in.i32();
  // The method must be known by now, so 'dcom' has to be read before 'cmvd', the order in which
  // MovieAtomCompress writes them. A negative size fails the same test as one too small for a
  // header.
  if (compressed.method == 0 || size < std::int32_t{atomHeaderSize}) return badMovieAtomError;
  const OwnedInstance expander(OpenFirstMatchingInstance(dataExpanderType, compressed.method));
  if (!expander) return noComponentError;
  // Cleared, so that if the expander fills less than promised, the rest reads as zeros.
  const OwnedHandle expanded(AllocateClearedHandle(size));
  if (!expanded) return memoryFullError;
  const Bytes data = in.take(in.remaining());
  if (const ErrorCode error =
          errorOf(DataExpanderExpand(expander, data.data(), static_cast<std::int32_t>(data.size()),
                                     bytesOf(expanded).data(), size)))
    return error;
  AtomReaderCursor cursor = cursorOver(expanded);
  // The expanded bytes are a whole 'moov' and go into the same movie. If that one is compressed
  // again, Nesting counts another level.
  return MovieReadAtoms(&cursor, compressed.movie);
}

// ---- References --------------------------------------------------------------------------------

struct MovieReference {
  FourCharacterCode type = 0;
  OwnedHandle reference;
  std::uint32_t dataRate = 0;
  bool usable = true;
};

ErrorCode readPlainReference(BigEndianReader& in, MovieReference& movie) {
  movie.type = in.u32();
  // There is no length field here: the reference is all that remains of the atom.
  return newHandleWith(in.take(in.remaining()), movie.reference.place());
}

ErrorCode takeMovie(const MovieReference& reference, MovieRecord& into) {
  // Asked before the opening, so a refused movie costs nothing.
  if (!Nesting::mayOpenOneMore()) return badMovieAtomError;
  const FreshErrorWord errors;
  Movie movie = nullptr;
  ErrorCode error =
      MovieNewFromDataRef(&movie, resolvingFlags, nullptr, reference.reference, reference.type);
  errors.forgive();  // the caller answers the error, or tries another
  if (error) return error;
  MovieSetSelection(movie, 0, MovieGetDuration(movie));
  // The properties are copied only if the paste succeeded. The opened movie is disposed of either
  // way.
  error = inTurn([&] { return MoviePaste(into.self, movie); },
                 [&] { return MovieCopyProperties(movie, into.self); });
  MovieDispose(movie);
  return error;
}

// ---- A choice of references --------------------------------------------------------------------

using Choices = std::list<MovieReference>;  // the last one stored comes first

ErrorCode readReference(BigEndianReader& in, MovieReference& movie) {
  constexpr std::uint32_t noReference = 1;
  // Leaves the reference null, which readMovieChoices takes to mean this movie itself.
  if (in.u32() & noReference) return noError;
  movie.type = in.u32();
  return newHandleWith(in.take(in.u32()), movie.reference.place());
}

// Compares a capability of this machine with a stored value. An answer of 0x700 passes "at least
// 0x600"; an answer of 0x15 passes a mask of 0x14 with the value 0x14. An unknown capability or
// kind makes the choice unusable.
ErrorCode readCheck(BigEndianReader& in, MovieReference& movie) {
  enum : std::uint16_t { atLeast = 0, masked = 1 };
  in.skip(4);
  const std::uint32_t capability = in.u32(), value = in.u32(), mask = in.u32();
  const std::uint16_t kind = in.u16();
  std::int32_t answer = 0;
  const bool known = GetCapability(capability, &answer) == noError;
  const auto bits = static_cast<std::uint32_t>(answer);
  movie.usable =
      known && (kind == atLeast ? bits >= value : kind == masked && (bits & mask) == value);
  return noError;
}

ErrorCode readDataRate(BigEndianReader& in, MovieReference& movie) {
  in.skip(4);
  movie.dataRate = in.u32();
  return noError;
}

ErrorCode readChoice(AtomReaderCursor* cursor, Choices& choices) {
  // List elements do not move, so this reference and the pointers that choose collects stay good
  // while the list grows.
  MovieReference& movie = choices.emplace_front();
  return parseChildren(cursor, {leaf<readReference>("rdrf"_4cc, atomOnce | atomRequired, movie),
                                leaf<readCheck>("rmvc"_4cc, 0, movie),
                                leaf<readDataRate>("rmdr"_4cc, atomOnce, movie)});
}

ErrorCode connectionSpeed(std::uint32_t* speed) {
  constexpr FourCharacterCode item = "cspd"_4cc;
  constexpr std::uint32_t defaultSpeed = 2800;
  const PreferencesLoan loan;
  if (loan.error()) return loan.error();
  if (const auto atom = AtomTree(loan.container()).child(rootAtom, item, 1)) {
    // Copied only if it has exactly the size of the result.
    if (atom->payloadSize() == sizeof *speed)
      return AtomCopyDataOut(loan.container(), atom->reference(), false, sizeof *speed, speed,
                             nullptr);
    // An entry of the wrong size has to go first, because the default is inserted under the same
    // type and ID.
    AtomRemove(loan.container(), atom->reference());
  }
  *speed = defaultSpeed;
  return AtomInsertChild(loan.container(), rootAtom, item, 1, 0, sizeof *speed, speed, nullptr);
}

/// The highest rate that the connection can carry, else the lowest of the others.
MovieReference* bestFor(std::uint32_t speed, const std::vector<MovieReference*>& candidates) {
  MovieReference *fitting = nullptr, *above = nullptr;
  for (MovieReference* each : candidates) {
    if (each->dataRate > speed) {
      if (!above || each->dataRate < above->dataRate) above = each;
    } else if (each->dataRate > (fitting ? fitting->dataRate : 0)) {
      fitting = each;
    }
  }
  return fitting ? fitting : above ? above : candidates.back();
}

/// Null when none is usable.
ErrorCode choose(Choices& choices, MovieReference** out) {
  std::vector<MovieReference*> candidates;
  for (MovieReference& each : choices)
    if (each.usable) candidates.push_back(&each);
  std::uint32_t speed = 0;
  // A single candidate wins at any speed, so the preferences are not opened for it.
  if (candidates.size() > 1)
    if (const ErrorCode error = connectionSpeed(&speed)) return error;
  *out = candidates.empty() ? nullptr : bestFor(speed, candidates);
  return noError;
}

}  // namespace

ResolvingScope::ResolvingScope(std::uint32_t newMovieFlags) : before_(resolvingFlags) {
  // Only these two flags are passed on to inner openings; the others concern the outer movie
  // alone.
  resolvingFlags = newMovieFlags & (newMovieWithoutResolving | newMovieWithoutAsking);
}

// Puts back the earlier value rather than 0, so scopes may lie inside one another.
ResolvingScope::~ResolvingScope() { resolvingFlags = before_; }

ErrorCode readCompressedMovie(AtomReaderCursor* cursor, MovieReadContext& context) {
  const Nesting nesting;
  // Marked before the check, so a header that follows is refused even though the contents have
  // already been read.
  context.compressedSeen = true;
  if (context.headerSeen || context.referenceTaken || nesting.tooMuch()) return badMovieAtomError;
  CompressedMovie compressed = {context.movie.self};
  return parseChildren(cursor, {leaf<expandMovie>("cmvd"_4cc, atomOnce | atomRequired, compressed),
                                leaf<readMethod>("dcom"_4cc, atomOnce | atomRequired, compressed)});
}

ErrorCode readMovieReference(AtomReaderCursor* cursor, MovieReadContext& context) {
  const Nesting nesting;
  context.referenceTaken = true;
  if (context.headerSeen || context.compressedSeen || nesting.tooMuch()) return badMovieAtomError;
  MovieReference movie;
  if (const ErrorCode error = parseChildren(
          cursor, {leaf<readPlainReference>("dref"_4cc, atomOnce | atomRequired, movie)}))
    return error;
  // Without a reference there is nothing to open, and the movie stays as it is.
  return movie.reference ? takeMovie(movie, context.movie) : noError;
}

ErrorCode readMovieChoices(AtomReaderCursor* cursor, MovieReadContext& context) {
  const Nesting nesting;
  // Unlike the other two, this reader marks nothing until a movie has really been taken, so that a
  // header can still serve when the choice is to stay here.
  if (context.headerSeen || context.compressedSeen || nesting.tooMuch()) return badMovieAtomError;
  Choices choices;
  ErrorCode error = parseChildren(cursor, {child<readChoice>("rmda"_4cc, 0, choices)});
  if (error || choices.empty()) return error;
  // Better to try one than to give up: the front is the choice stored last.
  if (std::ranges::none_of(choices, &MovieReference::usable)) choices.front().usable = true;

  // A choice that fails is struck off by the loop's last clause, which continue also reaches, and
  // the best of the rest is tried. Each round uses up one, so the loop ends.
  for (MovieReference* chosen = nullptr; !nesting.tooMuch(); chosen->usable = false) {
    if (const ErrorCode failure = choose(choices, &chosen)) return failure;
    // All have been tried, and the last one's error is the answer.
    if (!chosen) return error;
    if (!chosen->reference) return noError;
    if (error = takeMovie(*chosen, context.movie); error) continue;
    // Both marks are needed: taken refuses a compressed movie afterwards, and chosen makes
    // readMovieHeader pass over the header.
    context.referenceTaken = context.referenceChosen = true;
    return noError;
  }
  // Reached only when the allowance of Nesting is used up; trying more choices would be pointless
  // then.
  return badMovieAtomError;
}

ErrorCode MovieAtomCompress(Handle atom) {
  const OwnedInstance compressor(OpenFirstMatchingInstance(dataCompressorType, 0));
  if (!compressor) return noComponentError;
  const std::int32_t size = GetHandleLength(atom);
  std::int32_t room = 0;
  if (const ErrorCode error = errorOf(DataCompressorGetLargestSize(compressor, size, &room)))
    return error;
  // The compressed bytes get a block of their own, since the atom's handle is overwritten
  // afterwards.
  const OwnedHandle compressed(AllocateHandle(room));
  if (!compressed) return memoryFullError;
  const std::int32_t used =
      DataCompressorCompress(compressor, *atom, size, bytesOf(compressed).data(), room);
  if (used < 0) return errorOf(used);

  std::uint8_t method[4], expandedSize[4];
  // The subtype of the compressor in use, by which expandMovie looks for the matching expander.
  storeBigEndian(method, descriptionOf(compressor).subtype);
  storeBigEndian(expandedSize, size);
  // Writes over the atom from its start. Up to this point a failure leaves the atom unchanged.
  AtomWriter writer = {.output = atom};
  const auto writeData = [&] {
    return writeAtom(
        &writer, "cmvd"_4cc, [&] { return appendBytes(&writer, expandedSize); },
        [&] { return AppendAtomHandleBytes(&writer, compressed, used); });
  };
  const auto writeContents = [&] {
    return writeAtom(
        &writer, "cmov"_4cc, [&] { return writeLeaf(&writer, "dcom"_4cc, method); }, writeData);
  };
  // AtomWriterEnd is not needed, as it does nothing for a plain handle, but the slack must be cut
  // off. For 1000 compressed bytes, 'cmvd' takes 8 + 4 + 1000 = 1012, 'dcom' 12, 'cmov' 1032 and
  // 'moov' 1040, which becomes the handle's length.
  return inTurn([&] { return AtomWriterBegin(&writer, false, false); },
                [&] { return writeAtom(&writer, "moov"_4cc, writeContents); },
                [&] { return setHandleLength(atom, writer.fill); });
}

}  // namespace lumenfold
