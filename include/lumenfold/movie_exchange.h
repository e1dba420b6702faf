// Flattening a movie into a file that stands alone, and exchanging movies with other formats. The
// library registers no import, export or compression components: their requests are here for
// those who bring one. Where an operation takes a component, an open instance serves too, and 0
// leaves the choice to the library. One long call delays those of all other threads, unless its
// progress procedure lets them in with SuspendLibraryLock: the guide tells how.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>
#include <lumenfold/movie_progress.h>

namespace lumenfold {

// ---- Flattening --------------------------------------------------------------------------------

/// The movie atom goes into the data fork, in front of the samples.
inline constexpr std::uint32_t flattenWithMovieAtom = 0x01;
/// That drops chapters, whose track is usually off.
inline constexpr std::uint32_t flattenEnabledTracksOnly = 0x04;
inline constexpr std::uint32_t flattenWithoutInterleaving = 0x08;
/// The destination is a FlattenDestination, not a FileSpec.
inline constexpr std::uint32_t flattenToDataReference = 0x10;
inline constexpr std::uint32_t flattenCompressingMovieAtom = 0x20;
/// Keeps room for the movie atom in front also when an existing file is extended.
inline constexpr std::uint32_t flattenMeasuringFirst = 0x40;
/// Tracks take turns every half second, or so many times that.
constexpr std::uint32_t flattenInterleaveFactor(std::uint8_t factor) {
  return std::uint32_t{factor} << 24;
}

struct FlattenDestination {
  FourCharacterCode type;
  Handle reference;
};

/// Copies the samples that the movie shows, and answers a movie of the caller's that uses the
/// copies, or null. It isn't active yet. Of the creation flags only createDeletingFirst counts;
/// without it an existing file is extended. With it, the error is parameterError where the movie
/// uses samples of that file, and fileInUseError while that is open, as in an active movie. The
/// earlier file is gone also when the export is stopped: to keep it, export beside it and rename.
/// If it has a "NAME.#Res", delete it by MovieFileDelete before you rename, or the earlier movie
/// goes on opening.
inline constexpr Operation<2, 412,
                           Movie(Movie, std::uint32_t flags, const void* destination,
                                 FourCharacterCode creator, std::int16_t script,
                                 std::uint32_t creationFlags)>
    MovieFlattenToNew;
/// The same, and the new movie is saved in the file as by MovieFileAddResource. That leaves a
/// second file, "NAME.#Res"; the operation above, with flattenWithMovieAtom, leaves one.
inline constexpr Operation<
    2, 411,
    void(Movie, std::uint32_t flags, const void* destination, FourCharacterCode creator,
         std::int16_t script, std::uint32_t creationFlags, std::int16_t* id, ConstCountedText name)>
    MovieFlattenToFile;

/// Components that compress and expand movie atoms; their subtype names the method.
inline constexpr FourCharacterCode dataCompressorType = "dcom"_4cc;
inline constexpr FourCharacterCode dataExpanderType = "ddec"_4cc;
/// Answers the compressed size, or a negative error.
inline constexpr ComponentRequest<1, std::int32_t(const void* from, std::int32_t count, void* to,
                                                  std::int32_t room)>
    DataCompressorCompress;
inline constexpr ComponentRequest<2, std::int32_t(std::int32_t count, std::int32_t* largestSize)>
    DataCompressorGetLargestSize;
inline constexpr ComponentRequest<1, std::int32_t(const void* from, std::int32_t count, void* to,
                                                  std::int32_t expandedSize)>
    DataExpanderExpand;

// ---- Import ------------------------------------------------------------------------------------

/// Its subtype is the file or clipboard type that it reads.
inline constexpr FourCharacterCode movieImporterType = "eat "_4cc;
inline constexpr std::uint32_t importsHandles = 0x1;
inline constexpr std::uint32_t importsFiles = 0x2;
inline constexpr std::uint32_t importerNotForOpening = 0x40;
inline constexpr std::uint32_t importsInPlace = 0x800;        // needs no file for new samples
inline constexpr std::uint32_t importerByExtension = 0x1000;  // its subtype is an extension
inline constexpr std::uint32_t importsDataReferences = 0x40000;

/// A flag of the import requests: the material runs beside what the movie has.
inline constexpr std::uint32_t importInParallel = 2;
inline constexpr ComponentRequest<1, std::int32_t(Handle, Movie, Track target, Track* used,
                                                  TimeValue at, TimeValue* added,
                                                  std::uint32_t flags, std::uint32_t* outFlags)>
    MovieImportFromHandle;
/// The path comes as `C:\films\one.abc` or as `/films/one.abc`. MakeFileSpec takes both.
inline constexpr ComponentRequest<2, std::int32_t(const FileSpec*, Movie, Track target, Track* used,
                                                  TimeValue at, TimeValue* added,
                                                  std::uint32_t flags, std::uint32_t* outFlags)>
    MovieImportFromFile;
inline constexpr ComponentRequest<
    16, std::int32_t(Handle reference, FourCharacterCode type, Movie, Track target, Track* used,
                     TimeValue at, TimeValue* added, std::uint32_t flags, std::uint32_t* outFlags)>
    MovieImportFromDataRef;
/// Where new samples are to go.
inline constexpr ComponentRequest<5, std::int32_t(Handle locator)> MovieImportSetMediaFile;
inline constexpr ComponentRequest<8, std::int32_t(ProgressProc, Word reference)>
    MovieImportSetProgressProc;
inline constexpr ComponentRequest<10, std::int32_t(bool)> MovieImportSetFromScrap;
/// One of the two is null.
inline constexpr ComponentRequest<11,
                                  std::int32_t(const FileSpec*, Handle, std::uint8_t* cancelled)>
    MovieImportAskUser;
inline constexpr ComponentRequest<12, std::int32_t(TimeValue)> MovieImportSetDuration;
inline constexpr ComponentRequest<15, std::int32_t(FourCharacterCode* out)> MovieImportGetFileType;

/// The material goes beside the selection and is scaled to it, instead of replacing it.
inline constexpr std::uint32_t insertBesideSelection = 1;
/// A flag of the insertion, and of the conversions from and to files.
inline constexpr std::uint32_t exchangeAskingUser = 2;
/// A null handle stands for the clipboard.
inline constexpr Operation<2, 203,
                           ErrorCode(Handle, FourCharacterCode type, Movie, std::uint32_t flags,
                                     ComponentReference importer)>
    MovieInsertFromImporter;
inline constexpr Operation<2, 204, ComponentReference(Track orNull)> ScrapFindMovieImporter;
inline constexpr Operation<2, 459,
                           ErrorCode(const FileSpec* input, const FileSpec* output,
                                     FourCharacterCode creator, std::int16_t script,
                                     std::int16_t* id, std::uint32_t creationFlags,
                                     ComponentReference importer, ProgressProc, Word reference)>
    ImportFileAsMovieFile;

inline constexpr std::uint32_t findImporterByValidating = 1;  // of an image's contents
inline constexpr std::uint32_t findImporterNotInPlace = 2;
inline constexpr std::uint32_t findImporterNotForImages = 4;
inline constexpr Operation<2, 711,
                           ErrorCode(FourCharacterCode type, Handle reference, std::uint32_t flags,
                                     ComponentReference* out)>
    FindImporterForDataRef;

// ---- Export ------------------------------------------------------------------------------------

/// Its subtype is the type that it writes, its manufacturer the media type it takes (0: movies).
inline constexpr FourCharacterCode movieExporterType = "spit"_4cc;
inline constexpr std::uint32_t exporterNeedsResourceFork = 0x2;
inline constexpr std::uint32_t exportsToHandles = 0x8;
inline constexpr std::uint32_t exportsToFiles = 0x10;
inline constexpr std::uint32_t exporterHasDialog = 0x20;
inline constexpr std::uint32_t exporterMustValidate = 0x10000;

/// A null track stands for the whole movie.
inline constexpr ComponentRequest<128, std::int32_t(Handle, Movie, Track, TimeValue start,
                                                    TimeValue duration)>
    MovieExportToHandle;
inline constexpr ComponentRequest<129, std::int32_t(const FileSpec*, Movie, Track, TimeValue start,
                                                    TimeValue duration)>
    MovieExportToFile;
inline constexpr ComponentRequest<131, std::int32_t(Handle, FourCharacterCode* type)>
    MovieExportGetAuxiliaryData;
inline constexpr ComponentRequest<132, std::int32_t(ProgressProc, Word reference)>
    MovieExportSetProgressProc;
inline constexpr ComponentRequest<134, std::int32_t(Movie, Track, TimeValue start,
                                                    TimeValue duration, std::uint8_t* cancelled)>
    MovieExportAskUser;
inline constexpr ComponentRequest<135, std::int32_t(FourCharacterCode* out)> MovieExportGetCreator;
inline constexpr ComponentRequest<139, std::int32_t(Movie, Track, std::uint8_t* canExport)>
    MovieExportValidate;
inline constexpr ComponentRequest<142, std::int32_t(FourCharacterCode* out)>
    MovieExportGetExtension;
inline constexpr ComponentRequest<143, std::int32_t(CountedText out)> MovieExportGetShortTypeName;

/// In place of an exporter: the movie is saved as it is, or flattened.
inline constexpr ComponentReference exportAsMovie = 1, exportAsSelfContainedMovie = 2;
/// The dialog offers neither of the two.
inline constexpr std::uint32_t exportWithoutMovieChoices = 4;

/// The flags take createDeletingFirst too. With exchangeAskingUser the file may be null, and what
/// the user chooses is replaced; a file with samples of the movie keeps those, and gets a new
/// movie. A self-contained one takes its own place in the file that the movie came from, unless
/// another resource's id is asked for. So a film from "NAME.#Res" stays in there, and isn't in
/// NAME: the told id says so. The open movie still refers to its parts, and so would the file if
/// that were saved again: open the new one instead.
inline constexpr Operation<2, 460,
                           ErrorCode(Movie, Track orNull, FileSpec*, FourCharacterCode fileType,
                                     FourCharacterCode creator, std::int16_t script,
                                     std::int16_t* id, std::uint32_t flags,
                                     ComponentReference exporter)>
    MovieConvertToFile;
/// A null handle stands for the clipboard.
inline constexpr Operation<2, 461,
                           ErrorCode(Movie, Track orNull, FourCharacterCode type, Handle,
                                     TimeValue start, TimeValue duration, Word unused,
                                     ComponentReference exporter)>
    MovieExportThroughComponent;
/// Asks for a file and a format. An exporter that it has opened is the caller's.
inline constexpr Operation<2, 481,
                           ErrorCode(Movie, Track orNull, const ComponentDescription* search,
                                     FileSpec*, InstanceReference* exporter,
                                     bool offerMovieChoices)>
    MovieExportDialog;
/// A movie of the caller's with this track alone. Selects all of the original.
inline constexpr Operation<2, 482, ErrorCode(Movie, Track, Movie* out)> MovieCopyForTrack;

}  // namespace lumenfold
