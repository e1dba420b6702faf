// Resource files: typed, numbered and perhaps named pieces of data in the resource fork of a file.
// Open files form a search chain, newest first. A resource arrives as a handle, which stays the
// file's until DetachResourceHandle. LastResourceError answers how the last operation went.
//
// Numbers are stored big-endian. They arrive in host order where the type has a converter, as most
// of the library's own have; those of a client's types arrive as stored, until it installs one.
//
// The texts of known types (strings, TEXT, menus, windows, dialogs and controls) are converted to
// code page 1252 and back. On loading, the ellipsis becomes three dots, curly quotes become
// straight ones, and the trade mark sign is lost.
//
// A resource file holds less than 16 MB, about 5,300 resources (fewer of many types) and 64 KB of
// names. What would pass a limit is refused with an error when it is added or written.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/errors.h>
#include <lumenfold/files.h>

namespace lumenfold {

/// An open resource file: its fork's file reference. -1 means none; 0, given to an operation, means
/// the library's own file.
using ResourceFileRef = FileReference;

/// What GetResourceAttributes answers and SetResourceAttributes takes.
inline constexpr std::uint8_t resourceInSystemHeap = 64;
inline constexpr std::uint8_t resourcePurgeable = 32;
inline constexpr std::uint8_t resourceLocked = 16;
inline constexpr std::uint8_t resourceProtected = 8;
inline constexpr std::uint8_t resourcePreload = 4;
inline constexpr std::uint8_t resourceChanged = 2;
inline constexpr std::uint8_t resourceCompressed = 1;

/// What GetResourceFileAttributes answers and SetResourceFileAttributes takes.
inline constexpr std::uint8_t resourceFileReadOnly = 128;
inline constexpr std::uint8_t resourceFileNeedsCompaction = 64;
inline constexpr std::uint8_t resourceFileChanged = 32;
inline constexpr std::uint8_t resourceFileStaysOpen = 16;

/// Turns one resource's data between the file's byte order and the host's.
enum class ResourceDirection : std::int16_t { toHost = 0, toStored = 1 };
using ResourceConverter = ErrorCode (*)(Handle, ResourceDirection);

// Files. Names are paths. Creating NAME makes an empty file, and "NAME.#Res" beside it for the
// resources. A file that doesn't open is -1, and the error is fileNotFoundError, accessRefusedError
// when it can't be written as asked, or endOfFileError when it has no resources. What is added to
// one that is open for reading only is refused with fileLockedError.
inline constexpr Operation<0x20, 8, ResourceFileRef(ConstCountedText name)> OpenResourceFileByName;
inline constexpr Operation<
    0x20, 43, ResourceFileRef(ConstCountedText name, std::int16_t volume, FilePermission)>
    OpenResourceFileInDirectory;
inline constexpr Operation<0x20, 45,
                           ResourceFileRef(std::int16_t volume, std::int32_t directory,
                                           ConstCountedText name, FilePermission)>
    OpenResourceFileAt;
inline constexpr Operation<0x20, 47, ResourceFileRef(const FileSpec*, FilePermission)>
    OpenResourceFileFromSpec;
inline constexpr Operation<0x20, 7, void(ConstCountedText name)> CreateResourceFileByName;
inline constexpr Operation<0x20, 46,
                           void(std::int16_t volume, std::int32_t directory, ConstCountedText name)>
    CreateResourceFileAt;
inline constexpr Operation<0x20, 48,
                           void(const FileSpec*, FourCharacterCode creator, FourCharacterCode type,
                                std::int16_t script)>
    CreateResourceFileFromSpec;
/// Writes the file back and closes it; its handles go too. 0 closes every one, the library's own
/// last. It is closed also when its changes can't be written, and they are lost: call
/// UpdateResourceFile first. To drop the changes, set the file's attributes to resourceFileReadOnly
/// before; what was written at once, as by WriteChangedResource, may stay.
inline constexpr Operation<0x20, 3, void(ResourceFileRef)> CloseResourceFile;
/// Writes what has changed; on failure the changes keep their marks. The file keeps its old
/// contents until the disk has the new ones. But one that has hard links, belongs to somebody else
/// or lies in a write-protected folder is written in place: a power cut can damage it.
/// Once it has been written otherwise, by another program or through another reference, the answer
/// is changedMeanwhileError: open it anew. A file with the attribute resourceFileReadOnly, as a
/// program's own has, is never written: the answer is resourceMapReadOnlyError, the same number.
inline constexpr Operation<0x20, 38, void(ResourceFileRef)> UpdateResourceFile;
inline constexpr Operation<0x20, 41, std::uint8_t(ResourceFileRef)> GetResourceFileAttributes;
inline constexpr Operation<0x20, 42, void(ResourceFileRef, std::uint8_t attributes)>
    SetResourceFileAttributes;

inline constexpr Operation<0x20, 4, ErrorCode()> LastResourceError;
/// The current file: where looking up by id or name begins, and where resources are added. All
/// threads share it. Opening a file selects it, also a movie file that has a "NAME.#Res".
inline constexpr Operation<0x20, 5, ResourceFileRef()> CurrentResourceFileRef;
inline constexpr Operation<0x20, 9, void(ResourceFileRef)> SelectResourceFile;
/// 0: looking up gives empty handles, which ReloadResourceData fills.
inline constexpr Operation<0x20, 14, void(std::uint8_t load)> SetResourceLoadFlag;

// Finding. The second of each pair looks at the current file only. A missing resource is null, and
// resourceNotFoundError unless it was looked up by its id.
inline constexpr Operation<0x20, 19, Handle(FourCharacterCode type, std::int16_t id)>
    LoadResourceById;
inline constexpr Operation<0x20, 20, Handle(FourCharacterCode type, std::int16_t id)>
    LoadResourceByIdInCurrentFile;
inline constexpr Operation<0x20, 44, Handle(FourCharacterCode type, std::int16_t id)>
    LoadResourceByIdWithRetry;
inline constexpr Operation<0x20, 21, Handle(FourCharacterCode type, ConstCountedText name)>
    LoadResourceByName;
inline constexpr Operation<0x20, 22, Handle(FourCharacterCode type, ConstCountedText name)>
    LoadResourceByNameInCurrentFile;
/// Indices count from 1.
inline constexpr Operation<0x20, 17, Handle(FourCharacterCode type, std::int16_t index)>
    LoadIndexedResource;
inline constexpr Operation<0x20, 18, Handle(FourCharacterCode type, std::int16_t index)>
    LoadIndexedResourceInCurrentFile;
inline constexpr Operation<0x20, 15, std::int16_t(FourCharacterCode type)> CountResourcesOfType;
inline constexpr Operation<0x20, 16, std::int16_t(FourCharacterCode type)>
    CountResourcesOfTypeInCurrentFile;
inline constexpr Operation<0x20, 10, std::int16_t()> CountResourceTypes;
inline constexpr Operation<0x20, 11, std::int16_t()> CountResourceTypesInCurrentFile;
inline constexpr Operation<0x20, 12, void(FourCharacterCode* out, std::int16_t index)>
    GetIndexedResourceType;
inline constexpr Operation<0x20, 13, void(FourCharacterCode* out, std::int16_t index)>
    GetIndexedResourceTypeInCurrentFile;
inline constexpr Operation<0x20, 26, std::int16_t(FourCharacterCode type)> UniqueResourceId;
inline constexpr Operation<0x20, 27, std::int16_t(FourCharacterCode type)>
    UniqueResourceIdInCurrentFile;

/// String `index` (from 1) of a 'STR#' resource; an empty one when there is none.
inline constexpr Operation<0x20, 55, void(CountedText out, std::int16_t id, std::int16_t index)>
    GetIndexedStringResource;
/// The resource itself: not one for DisposePicture.
inline constexpr Operation<0x1e, 212, Handle(std::int16_t id)> GetPictureResource;

// One resource
inline constexpr Operation<0x20, 6, ResourceFileRef(Handle)> ResourceHomeFileRef;
/// Fills an empty handle. One that has data keeps it, changes too.
inline constexpr Operation<0x20, 23, void(Handle)> ReloadResourceData;
/// Every look-up answers the same handle: whoever frees it does so for all. A changed one stays.
inline constexpr Operation<0x20, 24, void(Handle)> FreeResourceHandle;
/// The caller's from then on; the next look-up loads another. A changed one is refused with
/// resourceProtectedError.
inline constexpr Operation<0x20, 25, void(Handle)> DetachResourceHandle;
inline constexpr Operation<0x20, 28, std::uint8_t(Handle)> GetResourceAttributes;
/// Replaces them all. Without resourceChanged an edit that isn't saved yet will not be: that is how
/// to let a changed resource go (FreeResourceHandle, DetachResourceHandle). To save an edit with
/// its attributes, or those alone, call MarkResourceChanged first and set them with |
/// resourceChanged.
inline constexpr Operation<0x20, 35, void(Handle, std::uint8_t attributes)> SetResourceAttributes;
/// Any of the three may be null.
inline constexpr Operation<
    0x20, 29, void(Handle, std::int16_t* id, FourCharacterCode* type, CountedText name)>
    GetResourceIdTypeAndName;
/// The size in memory; while the handle is empty, the stored one.
inline constexpr Operation<0x20, 32, std::int32_t(Handle)> ResourceDataSize;

// Changing
/// The handle is the file's afterwards. It stays the caller's when it is refused, as with an id
/// that is in use.
inline constexpr Operation<
    0x20, 31, void(Handle, FourCharacterCode type, std::int16_t id, ConstCountedText name)>
    AddResourceToCurrentFile;
/// From whichever file it is in. The handle is the caller's afterwards.
inline constexpr Operation<0x20, 37, void(Handle)> RemoveResourceFromFile;
/// Doesn't look whether the id is in use.
inline constexpr Operation<0x20, 30, void(Handle, std::int16_t id, ConstCountedText name)>
    SetResourceIdAndName;
inline constexpr Operation<0x20, 36, void(Handle)> MarkResourceChanged;
/// Writes a changed resource's data at once, over the old where it fits: a power cut may leave a
/// part of each. UpdateResourceFile keeps the old version until the new one is there. New
/// resources, ids and names wait for the next update.
inline constexpr Operation<0x20, 39, void(Handle)> WriteChangedResource;

// Stored data, past the handle: bytes in the file's order
/// Stops where the stored resource ends, and leaves the rest of the buffer as it was.
inline constexpr Operation<0x20, 49,
                           void(Handle, std::int32_t offset, void* buffer, std::int32_t count)>
    ReadResourcePart;
/// A part that reaches beyond the resource's end stores all of it anew, and the old room stays
/// taken until the next update. So set the size first with SetResourceDataSize: written by the
/// kilobyte without that, a resource fills the file, and is refused, at some 180 KB.
inline constexpr Operation<
    0x20, 50, void(Handle, std::int32_t offset, const void* buffer, std::int32_t count)>
    WriteResourcePart;
inline constexpr Operation<0x20, 51, void(Handle, std::int32_t size)> SetResourceDataSize;

/// Names the converter of a type that has none yet.
inline constexpr Operation<0x20, 54, void(FourCharacterCode type, ResourceConverter)>
    InstallResourceConverter;

// Without an effect, for callers that still use them
inline constexpr Operation<0x20, 34, std::int16_t(Word)> UnsupportedResourceQuery;  // always -1
inline constexpr Operation<0x20, 40, void(Word)> ResourceFileNoOp;

}  // namespace lumenfold
