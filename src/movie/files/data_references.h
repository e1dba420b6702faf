// Data references, and the handlers that serve them.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

#include <string>

namespace lumenfold {

/// Opens the best handler that has the abilities, and gives it the reference. What the handler
/// makes of that is not asked: the data needn't exist yet.
ErrorCode openDataHandler(Handle reference, FourCharacterCode type, std::uint32_t abilities,
                          OwnedInstance* out);

/// Data that a data handler has made for itself can't be reached by its reference, and ends with
/// the handler.
bool belongsToItsHandler(Handle reference, FourCharacterCode type);

/// The file to which the movie's default reference leads now; empty when there is none.
std::string defaultPath(const MovieRecord& movie);
/// Whether the file that the movie knows lies there, or another. Neither when there is none.
bool hasItsFile(const MovieRecord& movie);
bool hasLostItsFile(const MovieRecord& movie);
/// Whether a reference names the place of the movie's own file, whatever lies there.
bool leadsToItsFile(const MovieRecord& movie, Handle reference, FourCharacterCode type);
/// Whether samples of the source lie in the file that has replaced the other movie's own. That one
/// reads nothing there.
bool isNewerVersion(const MovieRecord& source, const MovieRecord& other);
/// The movie has just been written to what lies there, or has it open.
void noteDefaultFile(MovieRecord& movie);
/// The movie had it open until now. It isn't what lies there if that has another identity.
void noteEndOfWriting(MovieRecord& movie);
/// If its file was renamed to the one that a reference names, the movie goes on there.
void followDefaultFile(MovieRecord& movie, Handle reference, FourCharacterCode type);

/// Whether the file that a data handler reads still lies where it was opened. Only the library's
/// own file handler answers.
inline constexpr ComponentRequest<768, std::int32_t(std::uint8_t* isThere)>
    DataHandlerIsFileStillThere;
/// Whether a media reads what lay in the place of the movie's own file before: that file's samples
/// would be taken for the older one's. Only the standard handler answers the request.
inline constexpr ComponentRequest<860, std::int32_t(Movie, std::uint8_t* reads)>
    MediaHandlerReadsOlderFile;
bool readsOlderFile(InstanceReference mediaHandler, const MovieRecord& movie);

/// The type that the extension of the data's name stands for; 0 when it has none.
FourCharacterCode extensionTypeOf(InstanceReference dataHandler);

}  // namespace lumenfold
