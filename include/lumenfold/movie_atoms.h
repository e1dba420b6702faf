// Reading and writing a movie's stored form, a tree of atoms {size, type, payload}. Clients save
// and open movies with movie_files.h; these operations are for media handlers, which write and read
// their own atoms through the writer and the cursor that they are given:
//
//   std::uint32_t start;                            const AtomParseEntry children[] = {
//   BeginAtom(writer, &start, "minf"_4cc);              {"smhd"_4cc, atomOnce, readHeader, self}};
//   WriteAtomFromHandle(writer, data, "smhd"_4cc);  AtomReaderParseChildren(cursor, 1, children);
//   EndAtom(writer, start);
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/files.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

// ---- Writing -----------------------------------------------------------------------------------

/// In place of a writer's file: the bytes go to its data handler.
inline constexpr FileReference throughDataHandler = -1;

/// Gathers bytes in a handle. When memory is short, a writer to a resource or a file passes them on
/// early. Offsets of atoms count in the whole tree.
struct AtomWriter {
  Handle output = nullptr;
  std::uint32_t fill = 0;
  Handle selfDataReference = nullptr;  // locates the file that will hold the movie; may be null
  std::uint32_t base = 0;              // bytes that were passed on already
  bool flushAtEnd = false;
  std::uint32_t capacity = 0;
  Handle resource = nullptr;
  FileReference file = 0;
  std::uint32_t fileOffset = 0;  // where the tree starts
  std::uint32_t sizeLimit = 0;   // a file offset not to pass, or 0; set it after AtomWriterBegin
  InstanceReference dataHandler = 0;
  ErrorCode (*grow)(AtomWriter*, std::uint32_t count) = nullptr;
  ErrorCode (*patch)(AtomWriter*, std::uint32_t offset, const void* fourBytes) = nullptr;
  Movie movie = nullptr;
};

/// To a resource: put its handle into `output` first; the writer disposes of its own buffer at the
/// end. To a file: set `file` and `fileOffset` afterwards. Otherwise to `output`, which is made
/// when it is null; it is the caller's, and its length may be more than `fill`.
inline constexpr Operation<2, 468, ErrorCode(AtomWriter*, bool toResource, bool toFile)>
    AtomWriterBegin;
inline constexpr Operation<2, 469, ErrorCode(AtomWriter*)> AtomWriterEnd;

inline constexpr Operation<2, 310, ErrorCode(AtomWriter*, std::uint32_t* start, FourCharacterCode)>
    BeginAtom;
inline constexpr Operation<2, 462, ErrorCode(AtomWriter*, std::uint32_t start)> EndAtom;
/// Makes room and tells where it is. The caller writes there at once and adds the count to `fill`.
inline constexpr Operation<2, 311, ErrorCode(AtomWriter*, std::int32_t count, std::uint8_t** room)>
    AppendAtomBytes;
inline constexpr Operation<2, 403, ErrorCode(AtomWriter*, Handle, std::int32_t count)>
    AppendAtomHandleBytes;
/// A handle that begins with its own length, big-endian; for null a zero word is written.
inline constexpr Operation<2, 385, ErrorCode(AtomWriter*, Handle)> AppendSizedHandle;
/// All of a handle but the 8 bytes that user data begins with.
inline constexpr Operation<2, 315, ErrorCode(AtomWriter*, Handle)> AppendHandleAfterHeader;
inline constexpr Operation<2, 438, ErrorCode(AtomWriter*, Handle, FourCharacterCode)>
    WriteAtomFromHandle;

inline constexpr Operation<2, 316, ErrorCode(AtomWriter*, UserData)> WriteUserDataAtom;
inline constexpr Operation<2, 495, ErrorCode(AtomWriter*, Handle references)>
    WriteTrackReferenceAtom;
/// Two new handles: a big-endian image description, and the data.
inline constexpr Operation<2, 437, ErrorCode(PixelMap** matte, Handle* description, Handle* data)>
    CompressMatte;
inline constexpr Operation<2, 439, ErrorCode(AtomWriter*, PixelMap** matte, FourCharacterCode)>
    WriteMatteAtom;
inline constexpr Operation<2, 440, ErrorCode(AtomWriter*, ScanRegion** clip, PixelMap** matte)>
    WriteClipAndMatteAtoms;
/// The name, a counted text, may be null.
inline constexpr Operation<2, 376, ErrorCode(AtomWriter*, const HandlerDescription*, Handle name)>
    WriteHandlerAtom;
inline constexpr Operation<2, 441, ErrorCode(AtomWriter*, Media)> WriteMediaHeaderAtom;
inline constexpr Operation<2, 442, ErrorCode(AtomWriter*, Media, Handle selfDataReference)>
    WriteMediaAtom;
inline constexpr Operation<2, 443, ErrorCode(AtomWriter*, Track)> WriteTrackHeaderAtom;
inline constexpr Operation<2, 444, ErrorCode(AtomWriter*, Track)> WriteEditListAtom;
inline constexpr Operation<2, 445, ErrorCode(AtomWriter*, Track)> WriteEditsAtom;
inline constexpr Operation<2, 446, ErrorCode(AtomWriter*, Track, Handle selfDataReference)>
    WriteTrackAtom;
inline constexpr Operation<2, 447, ErrorCode(AtomWriter*, Movie)> WriteMovieHeaderAtom;
/// The whole 'moov' atom, as all of the writer's output.
inline constexpr Operation<2, 48, ErrorCode(Movie, AtomWriter*)> MovieWriteAtoms;

// ---- Reading -----------------------------------------------------------------------------------

/// The layout of movies whose header has version 0xFF.
inline constexpr std::uint16_t olderAtomLayout = 0xFFFF;

/// Stands in a buffer that holds all of a source, or a window on it. A cursor over a handle needs
/// only `buffer` and `available`. Whatever lies outside the source is a badMovieAtomError.
struct AtomReaderCursor {
  Handle buffer = nullptr;
  std::uint32_t position = 0;   // in the buffer
  std::uint32_t available = 0;  // bytes of the buffer that are filled
  std::uint16_t layoutVersion = 0;
  std::uint32_t base = 0;  // where the buffer begins in the source
  bool streaming = false;
  std::uint32_t capacity = 0;
  const void* source = nullptr;  // for `load`
  /// Moves the window so that it begins at the position and has so many bytes. Null: it can't.
  ErrorCode (*load)(AtomReaderCursor*, std::uint32_t count) = nullptr;
};

inline constexpr std::uint8_t atomOnce = 1;
inline constexpr std::uint8_t atomRequired = 4;

/// How one type of child is read. The procedure finds the cursor at the child's header and leaves
/// it at the child's end.
struct AtomParseEntry {
  FourCharacterCode type;
  std::uint8_t flags;
  ErrorCode (*parse)(AtomReaderCursor*, Word reference);
  Word reference;
};

/// Reads the container at the cursor; children that the table doesn't name are skipped.
inline constexpr Operation<
    2, 434, ErrorCode(AtomReaderCursor*, std::int16_t entryCount, const AtomParseEntry*)>
    AtomReaderParseChildren;

/// 0 when the header is not in the buffer.
inline constexpr Operation<2, 319, FourCharacterCode(const AtomReaderCursor*)> AtomReaderPeekType;
/// Brings the whole atom into the buffer, stands behind its header and tells where it ends there.
inline constexpr Operation<2, 433, ErrorCode(AtomReaderCursor*, std::uint32_t* end)>
    AtomReaderEnter;
inline constexpr Operation<2, 320, ErrorCode(AtomReaderCursor*, std::uint32_t* end)>
    AtomReaderEnter320;

// From the header of an atom to its end. A handle that comes out is the caller's.
inline constexpr Operation<2, 321, ErrorCode(AtomReaderCursor*)> AtomReaderSkip;
inline constexpr Operation<2, 432, ErrorCode(AtomReaderCursor*, void* to, std::int32_t count)>
    AtomReaderReadBytes;
inline constexpr Operation<
    2, 322, ErrorCode(AtomReaderCursor*, Handle to, std::int32_t offset, std::int32_t count)>
    AtomReaderReadBytesAt;
/// Null for an empty payload.
inline constexpr Operation<2, 425, ErrorCode(AtomReaderCursor*, Handle* out)>
    AtomReaderReadRestToHandle;
/// As it is stored: big-endian.
inline constexpr Operation<2, 428, ErrorCode(AtomReaderCursor*, Handle* out)> AtomReaderReadRegion;
inline constexpr Operation<2, 317, ErrorCode(AtomReaderCursor*, UserData* out)>
    AtomReaderReadUserData;
inline constexpr Operation<2, 429, ErrorCode(AtomReaderCursor*, PixelMap*** out)>
    AtomReaderReadMatte;
inline constexpr Operation<2, 431, ErrorCode(AtomReaderCursor*, PixelMap*** out)>
    AtomReaderReadMatteContainer;
inline constexpr std::int32_t readClipRegion = 1, readClipMatte = 2;
inline constexpr Operation<
    2, 430, ErrorCode(AtomReaderCursor*, Handle* region, PixelMap*** matte, std::int32_t which)>
    AtomReaderReadClip;
inline constexpr Operation<2, 118, ErrorCode(AtomReaderCursor*, Movie)> MovieReadAtoms;
/// This one leaves the cursor at the header. A null name is made, another one filled.
inline constexpr Operation<2, 318, ErrorCode(AtomReaderCursor*, HandlerDescription*, Handle* name)>
    AtomReaderReadHandlerDescription;

// Bytes inside an atom. A null handle is made, a short one lengthened.
inline constexpr Operation<2, 404, ErrorCode(AtomReaderCursor*, Handle*, std::int32_t count)>
    AtomReaderReadIntoHandle;
/// What AppendSizedHandle wrote.
inline constexpr Operation<2, 386, ErrorCode(AtomReaderCursor*, Handle*)> AtomReaderReadSizedHandle;

inline constexpr Operation<2, 426, ErrorCode(UserData)> UserDataRemovePadBytes;
/// A description with this component flag may be served by the generic media handler.
inline constexpr std::uint32_t mayUseGenericHandler = 1;
inline constexpr Operation<2, 427, ErrorCode(InstanceReference* out, const HandlerDescription*)>
    FindMediaHandlerComponent;
/// The description is in host order.
inline constexpr Operation<2, 424, ErrorCode(PixelMap*** out, Handle description, Handle data)>
    MatteFromCompressedImage;
inline constexpr Operation<2, 330, void(PixelMap** matte)> MatteDispose;

}  // namespace lumenfold
