// Movie files: making them, saving a movie into one, and opening movies from wherever they lie.
//
//   FileReference file;
//   MovieFileOpen(&spec, &file, FilePermission::read);
//   MovieNewFromFile(&movie, file, nullptr, nullptr, newMovieActive, nullptr);
//   MovieFileClose(file);
//
// A file keeps samples in its data fork, and movies beside them or as 'moov' resources. Those lie
// in a second file, "NAME.#Res", without which NAME has no movie.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

struct AtomReaderCursor;
struct MovieFileEntry;

inline constexpr FourCharacterCode movieFileType = "MooV"_4cc;
inline constexpr FourCharacterCode movieResourceType = "moov"_4cc;
/// In place of a resource id.
inline constexpr std::int16_t movieInDataFork = -1;

// ---- Files -------------------------------------------------------------------------------------

/// Flags of MovieFileCreate, besides newMovieActive. The first deletes a file of that name in any
/// case. Without a resource fork, the movie can only be saved with movieInDataFork.
inline constexpr std::uint32_t createDeletingFirst = 0x80000000;
inline constexpr std::uint32_t createWithoutMovie = 0x40000000;
inline constexpr std::uint32_t createWithoutOpening = 0x20000000;
inline constexpr std::uint32_t createWithoutResourceFork = 0x10000000;

/// Makes the file, opens it, and makes a movie whose new samples go into it. Either of the last two
/// arguments may be null. To save an open movie over itself, call MovieFileUpdateResource:
/// createDeletingFirst deletes its samples, or answers fileInUseError. Without that flag, a
/// "NAME.#Res" that a deleted file has left behind stays, and opens as the old movie.
inline constexpr Operation<2, 401,
                           ErrorCode(const FileSpec*, FourCharacterCode creator,
                                     std::int16_t script, std::uint32_t flags, FileReference* file,
                                     Movie* movie)>
    MovieFileCreate;
/// Opens the resource fork, or the data fork of a file without one. Opens of one fork share their
/// reference, and each needs its close.
inline constexpr Operation<2, 402, ErrorCode(const FileSpec*, FileReference* out, FilePermission)>
    MovieFileOpen;
inline constexpr Operation<2, 213, ErrorCode(FileReference)> MovieFileClose;
/// fileInUseError while the file is open in this program: also for an active movie that refers to
/// it, and for an inactive one once samples of it were read.
inline constexpr Operation<2, 373, ErrorCode(const FileSpec*)> MovieFileDelete;

// ---- Saving ------------------------------------------------------------------------------------
// Samples that lie in a handle go into the file with the movie. Each track stores its own copy, and
// in a resource all ends at 16 MB; flattening stores what shows, and once.

/// An id of 0 is chosen and told; id and name may be null. To save the movie again, call
/// MovieFileUpdateResource with that id: another resource would be a second movie, behind the
/// first. A data fork has one movie, and either call replaces it. In a file with both kinds a
/// resource hides it from whoever opens the file without an id. The answer is
/// changedMeanwhileError when another program has saved the movie since it was opened.
inline constexpr Operation<2, 215,
                           ErrorCode(Movie, FileReference, std::int16_t* id, ConstCountedText name)>
    MovieFileAddResource;
inline constexpr Operation<2, 216,
                           ErrorCode(Movie, FileReference, std::int16_t id, ConstCountedText name)>
    MovieFileUpdateResource;
inline constexpr Operation<2, 374, ErrorCode(FileReference, std::int16_t id)>
    MovieFileRemoveResource;
inline constexpr Operation<2, 34, ErrorCode(Movie, Handle)> MovieWriteToHandle;
/// A size limit of 0 is none. Beyond another, less 1,024 bytes, the answer is diskFullError.
inline constexpr Operation<
    2, 436, ErrorCode(Movie, FileReference dataFork, std::int32_t offset, std::int32_t sizeLimit)>
    MovieWriteAtomsToDataFork;

/// These remove links between the movies of two files, at both ends. Id 0 means all.
inline constexpr Operation<2, 196, ErrorCode(FileReference, std::int16_t movieId)>
    ResourceFileRemoveForwardMovieLinks;
inline constexpr Operation<2, 280, ErrorCode(FileReference)> ResourceFileRemoveBackwardMovieLinks;

// ---- Opening -----------------------------------------------------------------------------------
// `changed`, which may be null, tells whether a data reference had to be brought up to date. A
// movie of which only some data is lost opens: the answer is 0, and unresolvedDataReferenceError
// stands in the error word. Its tracks that show something of a lost file are off until the movie
// is opened anew, and so are pieces that are copied from them; with such tracks it flattens only
// with flattenEnabledTracksOnly. A movie opens at the time at which it was saved, and a flattened
// one at its start.

/// Beside newMovieActive.
inline constexpr std::uint32_t newMovieWithoutResolving = 2;   // data references stay as they are
inline constexpr std::uint32_t newMovieWithoutAsking = 4;      // for lost files
inline constexpr std::uint32_t newMovieWithoutAlternates = 8;  // none are chosen, now or later

/// Without an id, or with 0, the first movie; the id and name that were found are told. A file
/// without a movie goes to the import components (id 0).
inline constexpr Operation<2, 240,
                           ErrorCode(Movie* out, FileReference, std::int16_t* id, CountedText name,
                                     std::uint32_t flags, std::uint8_t* changed)>
    MovieNewFromFile;
/// From the bytes of a 'moov' atom. With a resource's handle it is as from that resource's file,
/// which may name the components that it needs, but brings no code: a client that trusts the file
/// calls RegisterComponentResourceFile first.
inline constexpr Operation<
    2, 241, ErrorCode(Movie* out, Handle, std::uint32_t flags, std::uint8_t* changed)>
    MovieNewFromHandle;
inline constexpr Operation<2, 544,
                           ErrorCode(Movie* out, std::uint32_t flags, std::int16_t* id,
                                     Handle dataReference, FourCharacterCode type)>
    MovieNewFromDataRef;
inline constexpr Operation<
    2, 272, ErrorCode(Movie* out, const FileSpec*, std::uint32_t flags, std::uint8_t* changed)>
    MovieNewFromDataFork;
/// Offset -1 is the fork's position.
inline constexpr Operation<2, 435,
                           ErrorCode(Movie* out, FileReference dataFork, std::int32_t offset,
                                     std::uint32_t flags, std::uint8_t* changed)>
    MovieNewFromDataForkAt;
/// Whatever the atom's header says.
inline constexpr Operation<2, 641,
                           ErrorCode(Movie* out, Handle locator, FileReference dataFork,
                                     std::int32_t offset, std::int32_t size, std::uint32_t flags,
                                     std::uint8_t* changed)>
    MovieNewFromDataForkAtom;

/// Delivers bytes of a 'moov' atom.
using MovieReadProc = ErrorCode (*)(std::int32_t offset, std::int32_t count, void* to,
                                    Word reference);
inline constexpr Operation<2, 492,
                           ErrorCode(Movie* out, std::uint32_t flags, std::uint8_t* changed,
                                     MovieReadProc, Word reference, Handle defaultDataReference,
                                     FourCharacterCode type)>
    MovieNewFromReadProc;

/// The two steps in which all of them end.
inline constexpr Operation<2, 78,
                           ErrorCode(AtomReaderCursor*, Movie* out, std::uint32_t flags,
                                     std::uint8_t* changed, Handle defaultDataReference,
                                     FourCharacterCode type)>
    MovieNewFromReader;
inline constexpr Operation<2, 465, ErrorCode(Movie*, std::uint32_t flags)> MovieFinishOpening;

// ---- Data references ---------------------------------------------------------------------------

/// Where the samples of new media go. Both work with copies.
inline constexpr Operation<2, 449, ErrorCode(Movie, Handle, FourCharacterCode type)>
    MovieSetDefaultDataRef;
inline constexpr Operation<2, 466, ErrorCode(Movie, Handle* out, FourCharacterCode* type)>
    MovieGetDefaultDataRef;
/// The best one that has all the abilities; 0 when there is none.
inline constexpr Operation<
    2, 493, ComponentReference(Handle reference, FourCharacterCode type, std::uint32_t abilities)>
    FindDataHandlerForReference;

/// A locator that comes out is the caller's. The file need not exist.
inline constexpr Operation<2, 513, ErrorCode(const FileSpec*, Handle* out, bool minimal)>
    MakeFileLocator;
inline constexpr Operation<2, 198, ErrorCode(FileReference, Handle* out)> FileRefToLocator;
/// These bring the locator up to date. The base and `changed` may be null; options have no effect.
inline constexpr Operation<2, 406,
                           ErrorCode(Handle locator, const FileSpec* base, std::uint32_t options,
                                     FileSpec* out, std::uint8_t* changed)>
    ResolveFileReference;
inline constexpr Operation<2, 399,
                           ErrorCode(Handle locator, Handle baseLocator, std::uint32_t options,
                                     FileSpec* out, std::uint8_t* changed, Word, Word)>
    ResolveFileReferenceRelative;
/// Asks the user for a lost file, unless the new-movie flags forbid it.
inline constexpr Operation<2, 405,
                           ErrorCode(Handle locator, Handle baseLocator, std::uint32_t flags,
                                     std::uint8_t* changed, Media, std::int16_t referenceIndex)>
    ResolveFileReferenceInteractively;

// ---- For data handlers -------------------------------------------------------------------------

/// Added to a permission: appended samples are written at once.
inline constexpr std::uint8_t appendUnbuffered = 0x80;

/// The data fork, and the resource fork, of the file that a locator names.
using MovieForkOpening = ErrorCode(Handle locator, FilePermission, FileReference* out, Word unused);
inline constexpr Operation<2, 200, MovieForkOpening> OpenMovieFileRecord;
inline constexpr Operation<2, 413, MovieForkOpening> OpenMovieFileResourceRecord;
inline constexpr Operation<2, 199, ErrorCode(FileReference)> CloseMovieFileRecord;

/// Adds bytes at the end, inside an 'mdat' atom, and tells where (unless `offset` is null). They
/// may wait in a buffer, which the next four know of.
inline constexpr Operation<
    2, 205, ErrorCode(FileReference, std::int32_t* count, const void* data, std::int32_t* offset)>
    MovieFileAppendMediaData;
inline constexpr Operation<2, 201, ErrorCode(FileReference)> MovieFileFlush;
inline constexpr Operation<2, 202, ErrorCode(FileReference, std::int32_t* end)>
    MovieFileGetEndOfFile;
/// With a block, these two are asynchronous and end in its completion routine.
inline constexpr Operation<2, 206,
                           ErrorCode(FileReference, std::int32_t* count, void* to,
                                     std::int32_t offset, FileParamBlock*)>
    MovieFileReadAt;
inline constexpr Operation<2, 560,
                           ErrorCode(FileReference, std::int32_t count, const void* from,
                                     std::int32_t offset, FileParamBlock*)>
    MovieFileFlushAndWrite;

struct AtomHeader {
  std::uint32_t size;  // with this header; at a file's top level, 0 reaches to the end
  FourCharacterCode type;
};
/// Moves the offset on to the next atom. noMovieFoundError for a size that leads to none.
inline constexpr Operation<2, 388, ErrorCode(FileReference, std::int32_t* offset, AtomHeader* out)>
    MovieFileReadAtomHeader;

// ---- For system software -----------------------------------------------------------------------

// A client has one entry for each movie file that it has open.
inline constexpr Operation<2, 379,
                           ErrorCode(const FileSpec*, MovieFileEntry** out, std::uint32_t flags)>
    MovieFileEntryNew;
inline constexpr Operation<2, 380,
                           ErrorCode(const FileSpec*, MovieFileEntry** out, std::uint32_t flags,
                                     std::uint32_t mask)>
    MovieFileEntryFind;
inline constexpr Operation<2, 129, ErrorCode(FileReference, MovieFileEntry** out)>
    MovieFileEntryFindByRef;
inline constexpr Operation<2, 381, ErrorCode(MovieFileEntry*)> MovieFileEntryRemove;

inline constexpr Operation<2, 212, ErrorCode(const FileSpec*)> DeleteFile;
inline constexpr Operation<2, 382, bool(const FileSpec*, bool resourceFork)> FileIsOpenForWriting;
inline constexpr Operation<2, 448, bool(FileReference)> FileRefIsDataFork;
inline constexpr Operation<2, 450, bool(FileReference)> FileRefIsWritable;
inline constexpr Operation<2, 325, bool(const FileSpec*, const FileSpec*)> FileSpecsEqual;
inline constexpr Operation<2, 224, bool(std::int16_t volume)> VolumeIsLocal;
inline constexpr Operation<2, 89, Handle(std::int32_t size, std::uint32_t first)>
    NewUnclearedHandleWithFirstLong;
inline constexpr Operation<2, 389, Handle(std::int32_t size, std::uint32_t first)>
    NewHandleWithFirstLong;
/// Without an effect: the list that it shortens is always empty.
inline constexpr Operation<2, 494, void(std::int16_t key)> DataHandlerListRemoveRef;

}  // namespace lumenfold
