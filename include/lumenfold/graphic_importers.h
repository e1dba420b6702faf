// Graphic importers: components that describe, draw and convert the image in a file or a handle.
//
//   InstanceReference importer;
//   OpenImporterForFile(&file, &importer);
//   GraphicImporterSetBoundsRect(importer, &where);
//   GraphicImporterDraw(importer);
//
// The library has three components of this family and registers none: a client that wants them
// gives their entry points to RegisterComponentEntry. Whatever a request answers in a handle is the
// caller's.
#pragma once

#include <lumenfold/atom_containers.h>
#include <lumenfold/image_files.h>
#include <lumenfold/matrix.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/pictures.h>

namespace lumenfold {

/// Its subtype is a file type or, with `importerByExtension`, an extension in capitals.
inline constexpr FourCharacterCode graphicImporterType = "grip"_4cc;
inline constexpr std::uint32_t importerValidates = 0x200, importerHasMimeTypes = 0x4000;

extern "C" {
/// Knows no format and does everything else. The others look for it as 'grip', 'grip'.
[[gnu::visibility("default")]] Word ImportGraphicComponentDispatch(const ComponentParamBlock*,
                                                                   Word storage);
/// JPEG files.
[[gnu::visibility("default")]] Word ImportJFIFComponentDispatch(const ComponentParamBlock*,
                                                                Word storage);
/// A movie importer: image files become the samples of a video track, and stay where they are.
[[gnu::visibility("default")]] Word EatGraphicComponentDispatch(const ComponentParamBlock*,
                                                                Word storage);
}

// ---- The data ----------------------------------------------------------------------------------

/// The importer keeps a copy.
inline constexpr ComponentRequest<1, std::int32_t(Handle reference, FourCharacterCode type)>
    GraphicImporterSetDataReference;
inline constexpr ComponentRequest<2, std::int32_t(Handle* reference, FourCharacterCode* type)>
    GraphicImporterGetDataReference;
inline constexpr ComponentRequest<3, std::int32_t(const FileSpec*)> GraphicImporterSetDataFile;
inline constexpr ComponentRequest<4, std::int32_t(FileSpec* out)> GraphicImporterGetDataFile;
/// The handle stays the client's, in both.
inline constexpr ComponentRequest<5, std::int32_t(Handle)> GraphicImporterSetDataHandle;
inline constexpr ComponentRequest<6, std::int32_t(Handle* out)> GraphicImporterGetDataHandle;
/// Where in the file the data begins and ends; a limit of -1 is none.
inline constexpr ComponentRequest<28, std::int32_t(std::uint32_t offset, std::uint32_t limit)>
    GraphicImporterSetDataLimits;
inline constexpr ComponentRequest<29, std::int32_t(std::uint32_t* offset, std::uint32_t* limit)>
    GraphicImporterGetDataLimits;
/// Of the image within the data.
inline constexpr ComponentRequest<8, std::int32_t(std::uint32_t* offset, std::uint32_t* size)>
    GraphicImporterGetDataOffsetAndSize;
/// A read past the end delivers what is there and answers endOfFileError.
inline constexpr ComponentRequest<9,
                                  std::int32_t(void* to, std::uint32_t offset, std::uint32_t count)>
    GraphicImporterReadData;

// ---- What a format's importer answers ----------------------------------------------------------

inline constexpr ComponentRequest<7, std::int32_t(ImageDescription*** out)>
    GraphicImporterGetImageDescription;
/// The data only names the image: the search for an importer goes on there.
inline constexpr ComponentRequest<30, std::int32_t(Handle* reference, FourCharacterCode* type)>
    GraphicImporterGetRedirection;
inline constexpr ComponentRequest<31, std::int32_t(std::uint8_t* valid)> GraphicImporterValidate;
/// Adds to the list.
inline constexpr ComponentRequest<32, std::int32_t(UserData)> GraphicImporterGetMetadata;
/// Atoms 'mime' with a type each, and 'ext ' with extensions between commas.
inline constexpr ComponentRequest<33, std::int32_t(AtomContainer* out)>
    GraphicImporterGetMimeTypeList;
/// 0: it does.
inline constexpr ComponentRequest<34, std::int32_t(std::int16_t* answer)>
    GraphicImporterDrawsAllPixels;

// ---- Drawing -----------------------------------------------------------------------------------

inline constexpr ComponentRequest<15, std::int32_t()> GraphicImporterDraw;
inline constexpr ComponentRequest<14, std::int32_t(Rectangle* out)> GraphicImporterGetNaturalBounds;

// Null is no clip, the whole image, the current port, the identity, the colour as it is.
inline constexpr ComponentRequest<10, std::int32_t(ScanRegion**)> GraphicImporterSetClip;
inline constexpr ComponentRequest<11, std::int32_t(ScanRegion*** out)> GraphicImporterGetClip;
inline constexpr ComponentRequest<12, std::int32_t(const Rectangle*)> GraphicImporterSetSourceRect;
inline constexpr ComponentRequest<13, std::int32_t(Rectangle* out)> GraphicImporterGetSourceRect;
inline constexpr ComponentRequest<16, std::int32_t(DrawingPort*, GraphicsDevice**)>
    GraphicImporterSetGraphicsWorld;
inline constexpr ComponentRequest<17, std::int32_t(DrawingPort**, GraphicsDevice***)>
    GraphicImporterGetGraphicsWorld;
inline constexpr ComponentRequest<18, std::int32_t(const TransformMatrix*)>
    GraphicImporterSetMatrix;
inline constexpr ComponentRequest<19, std::int32_t(TransformMatrix* out)> GraphicImporterGetMatrix;
inline constexpr ComponentRequest<23, std::int32_t(std::int32_t mode, const RGBTriple*)>
    GraphicImporterSetGraphicsMode;
inline constexpr ComponentRequest<24, std::int32_t(std::int32_t* mode, RGBTriple*)>
    GraphicImporterGetGraphicsMode;
/// The matrix, said as where the whole image goes.
inline constexpr ComponentRequest<20, std::int32_t(const Rectangle*)> GraphicImporterSetBoundsRect;
inline constexpr ComponentRequest<21, std::int32_t(Rectangle* out)> GraphicImporterGetBoundsRect;
inline constexpr ComponentRequest<25, std::int32_t(std::uint32_t)> GraphicImporterSetQuality;
inline constexpr ComponentRequest<26, std::int32_t(std::uint32_t* out)> GraphicImporterGetQuality;

// ---- Converting: the image stays compressed, and no file is overwritten ------------------------

/// The frame has the natural size: unless the bounds are the natural ones, the image is small in
/// it, or cut off.
inline constexpr ComponentRequest<22, std::int32_t(const FileSpec*, std::int16_t script)>
    GraphicImporterSaveAsPicture;
/// Description and data as atoms, which none of the library's importers reads.
inline constexpr ComponentRequest<27, std::int32_t(const FileSpec*, std::int16_t script)>
    GraphicImporterSaveAsImageFile;
inline constexpr ComponentRequest<35, std::int32_t(RecordedPicture*** out)>
    GraphicImporterGetAsPicture;

// ---- The movie importer's requests, beside those of movie_exchange.h ---------------------------

inline constexpr ComponentRequest<3, std::int32_t(TimeValue duration, TimeScale)>
    ImageFileSetSampleDuration;
/// Those of all graphic importers.
inline constexpr ComponentRequest<18, std::int32_t(AtomContainer* out)> ImageFileGetMimeTypeList;
inline constexpr ComponentRequest<20, std::int32_t(AtomContainer* out)> ImageFileGetSettings;
inline constexpr ComponentRequest<21, std::int32_t(AtomContainer)> ImageFileSetSettings;
/// Whether "shot7.jpg" brings all files of its folder along that differ in their number only. Each
/// stays open twice: with the usual 1,024 open files of a process, more than 508 are
/// tooManyFilesError. A client that has more raises its limit (setrlimit).
inline constexpr ComponentRequest<256, std::int32_t(std::uint8_t)> ImageFileSetSequenceEnabled;
inline constexpr ComponentRequest<257, std::int32_t(std::uint8_t* out)> ImageFileGetSequenceEnabled;

}  // namespace lumenfold
