// A track's matte is a pixel map with pixels of its own. It is stored compressed:
//
//   kmat, cmat   version and flags (4), an image description, as many bytes as that says
//   kmat         in the older layout: 'mtid' with the description, 'mtda' with the bytes

#include <lumenfold/codec_search.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/movie_editing.h>
#include <lumenfold/offscreen.h>
#include <lumenfold/pixel_maps.h>
#include <lumenfold/still_images.h>

#include "drawing/geometry/rectangles.h"
#include "drawing/ports/ports.h"
#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "movie/atoms/atom_reader.h"
#include "movie/atoms/stored_headers.h"
#include "movie/core/error_reports.h"

namespace lumenfold {
namespace {

constexpr FourCharacterCode matteCodec = "rle "_4cc;

ImageDescription** asDescription(Handle handle) {
  return reinterpret_cast<ImageDescription**>(handle);
}

// ---- In memory ---------------------------------------------------------------------------------

ErrorCode duplicate(PixelMap** source, PixelMap*** out) {
  if (!out) return parameterError;
  *out = nullptr;
  if (!source) return parameterError;
  // A copy of the record, since the allocations below may move the one behind the handle.
  const PixelMap map = **source;
  const void* pixels = map.base;
  // With this storage the base is itself a handle, so the pixels are one step further.
  if (pixels && map.storage == handleStorage) pixels = *reinterpret_cast<Handle>(map.base);
  if (!pixels) return parameterError;

  // Every row counts in full, padding included: 10 rows of 32 bytes make 320.
  const std::int32_t size = heightOf(map.bounds) * map.bytesPerRow();
  OwnedHandle copy;
  if (const ErrorCode error = NewHandleFromBytes(pixels, copy.place(), size)) return error;
  if (*out = NewPixelMap(); !*out) return memoryFullError;
  // This also copies the source's base and storage. Both are replaced at once, or the two maps
  // would name the same pixels and dispose would free them twice.
  CopyPixelMap(source, *out);
  (**out)->base = reinterpret_cast<std::uint8_t*>(copy.release());
  (**out)->storage = handleStorage;
  return noError;
}

// Pixels in a handle go with the map. For locked storage the base is a plain pointer, from which
// the handle has to be found again. With other storage the pixels are left alone.
void dispose(PixelMap** matte) {
  if (!matte) return;
  if ((*matte)->storage == handleStorage) DestroyHandle(reinterpret_cast<Handle>((*matte)->base));
  if ((*matte)->storage == lockedStorage) DestroyHandle(HandleFromBlockPointer((*matte)->base));
  DisposePixelMap(matte);
}

// ---- Writing -----------------------------------------------------------------------------------

ErrorCode compress(PixelMap** matte, Handle* descriptionOut, Handle* dataOut) {
  // Both results are cleared first and filled only at the very end, so the caller gets either two
  // handles or none.
  if (!matte || !descriptionOut || !dataOut) return parameterError;
  *descriptionOut = *dataOut = nullptr;
  const Rectangle bounds = (*matte)->bounds;
  std::int32_t size = 0;
  // The compressor writes through a bare pointer and cannot enlarge the handle, so the handle
  // starts at the largest size possible and is cut afterwards.
  if (const ErrorCode error =
          EstimateMaxCompressedSize(matte, &bounds, 0, losslessQuality, matteCodec, {}, &size))
    return error;
  OwnedHandle description(AllocateClearedHandle(sizeof(ImageDescription))),
      data(AllocateHandle(size));
  if (!description || !data) return memoryFullError;
  if (const ErrorCode error = CompressStillImage(matte, &bounds, losslessQuality, matteCodec,
                                                 asDescription(description), bytesOf(data).data()))
    return error;
  // Must come before the conversion on the next line, while dataSize can still be read in native
  // order.
  ResizeHandle(data, (*asDescription(description))->dataSize);
  ImageDescriptionToBigEndian(bytesOf(description));
  *descriptionOut = description.release();
  *dataOut = data.release();
  return noError;
}

ErrorCode write(AtomWriter* writer, PixelMap** matte, FourCharacterCode type) {
  constexpr std::uint8_t versionAndFlags[4] = {};
  OwnedHandle description, data;
  // Compressed before the atom is begun, so a failure here writes nothing. The description comes
  // back in big-endian order, which AppendSizedHandle relies on to find its length.
  if (const ErrorCode error = compress(matte, description.place(), data.place())) return error;
  return writeAtom(
      writer, type, [&] { return appendBytes(writer, versionAndFlags); },
      [&] { return AppendSizedHandle(writer, description); },
      [&] { return appendBytes(writer, bytesOf(data)); });
}

// ---- Reading -----------------------------------------------------------------------------------

ErrorCode expand(PixelMap*** out, Handle description, Handle data) {
  if (!out || !description || !data) return parameterError;
  *out = nullptr;
  DrawingPort* world = nullptr;
  ErrorCode error = NewOffscreenForDescription(&world, asDescription(description), 0);
  // A second attempt, with pixels that may be purged, when the first world cannot be made.
  if (error)
    error = NewOffscreenForDescription(&world, asDescription(description), worldPixelsPurgeable);
  if (error) return error;
  {
    // This block ends before the world is disposed of, so the earlier port is current again by
    // then.
    const CurrentPortScope before;
    // The image is drawn from a bare pointer into the data.
    const LockedHandle locked(data);
    SetCurrentPortAndDevice(world, nullptr);
    PixelMap** const pixels = GetOffscreenPixelMap(world);
    const Rectangle bounds = (*pixels)->bounds;
    // The pixels must stay in place while they are drawn and then copied.
    LockOffscreenPixels(pixels);
    error = DrawImageScaledToRect(*data, asDescription(description), pixels, &bounds, &bounds, 0,
                                  nullptr);
    // The matte has to outlive the world, so it gets a copy of the pixels.
    if (!error) error = duplicate(pixels, out);
  }
  DisposeOffscreenWorld(world);
  return error;
}

/// The data may be longer than the description says.
struct StoredMatte {
  OwnedHandle description, data;
};

ErrorCode readParts(AtomReaderCursor* cursor, StoredMatte& stored) {
  // The layout is a property of the whole movie: readMovieHeader in movie_reader.cpp sets it from
  // the header's version.
  if (cursor && cursor->layoutVersion == olderAtomLayout)
    return parseChildren(cursor, {child<readIntoHandle>("mtid"_4cc, 0, *stored.description.place()),
                                  child<readIntoHandle>("mtda"_4cc, 0, *stored.data.place())});
  std::span<const std::uint8_t> payload;
  if (const ErrorCode error = takePayload(cursor, &payload)) return error;
  BigEndianReader in(payload);
  const bool isKnown = versionOf(in.u32()) == 0;
  // The size is read through a copy of the reader, so the reader itself has not moved and the
  // description is taken with its own size field. If that field says 100, 100 bytes are taken, the
  // four of the field among them.
  const auto description = in.take(BigEndianReader(in).u32());
  if (!isKnown || in.failed()) return badMovieAtomError;
  return inTurn([&] { return newHandleWith(description, stored.description.place()); },
                [&] { return newHandleWith(in.take(in.remaining()), stored.data.place()); });
}

ErrorCode read(AtomReaderCursor* cursor, PixelMap*** out) {
  StoredMatte stored;
  if (const ErrorCode error = readParts(cursor, stored)) return error;
  // Converted in place first, since the sizes checked below are only meaningful in native order.
  if (!ImageDescriptionToNative(bytesOf(stored.description))) return badMovieAtomError;
  const ImageDescription& description = **asDescription(stored.description);
  // The sizes come from the file and later steer the decompressor, so they must fit what was
  // really read. With 300 bytes of data, a dataSize of 280 passes and one of 320 is refused.
  if (description.size < std::int32_t{sizeof description} ||
      description.size > GetHandleLength(stored.description) || description.dataSize < 1 ||
      description.dataSize > std::ssize(bytesOf(stored.data)))
    return badMovieAtomError;
  return expand(out, stored.description, stored.data);
}

ErrorCode readInPlaceOf(AtomReaderCursor* cursor, PixelMap**& matte) {
  // The atom may occur more than once, and the last one counts. The place is emptied before
  // reading, so a failure leaves null there and not a matte already disposed of.
  dispose(std::exchange(matte, nullptr));
  return read(cursor, &matte);
}

ErrorCode readContainer(AtomReaderCursor* cursor, PixelMap*** out) {
  if (!out) return parameterError;
  *out = nullptr;
  return parseChildren(cursor, {child<readInPlaceOf>("kmat"_4cc, 0, *out)});
}

ErrorCode readClip(AtomReaderCursor* cursor, Handle* region, PixelMap*** matte,
                   std::int32_t which) {
  // Holds only the parts that are asked for and have a place to go; others are skipped like
  // unknown atoms.
  std::vector<AtomParseEntry> table;
  if (region && which & readClipRegion) {
    *region = nullptr;
    // The region stays in stored byte order here, and the caller converts it.
    table.push_back(child<readIntoHandle>("crgn"_4cc, 0, *region));
  }
  if (matte && which & readClipMatte) {
    *matte = nullptr;
    table.push_back(child<readInPlaceOf>("cmat"_4cc, 0, *matte));
  }
  return AtomReaderParseChildren(cursor, static_cast<std::int16_t>(table.size()), table.data());
}

constexpr Implementation operations[] = {
    reported<PixelMapDuplicate, duplicate>(),
    implements<MatteDispose, dispose>(),
    implements<CompressMatte, compress>(),
    reported<WriteMatteAtom, write>(),
    implements<MatteFromCompressedImage, expand>(),
    implements<AtomReaderReadMatte, read>(),
    implements<AtomReaderReadMatteContainer, readContainer>(),
    implements<AtomReaderReadClip, readClip>(),
};
const OperationList matteOperations{operations};

}  // namespace
}  // namespace lumenfold
