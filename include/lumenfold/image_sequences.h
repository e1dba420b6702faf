// Streams of images. A sequence keeps its codec and its buffers from frame to frame:
//
//   ImageSequence sequence;
//   StartDecompressionSequence(&sequence, description, port, nullptr, nullptr, nullptr,
//                              0, nullptr, 0, normalQuality, CodecChoiceAny);
//   for (const auto& frame : frames)
//     RunDecompressionFrame(sequence, frame.data(), frame.size(), 0, nullptr, nullptr);
//   DisposeImageSequence(sequence);
#pragma once

#include <lumenfold/image_types.h>
#include <lumenfold/matrix.h>

namespace lumenfold {

// ---- Drawing -----------------------------------------------------------------------------------

/// Null stands for the current port and device, the whole image, the identity and no clip. The
/// description is copied; the clip stays the caller's and must outlive its use. Frames are drawn at
/// once, also in a port that records a picture, and the port's own clip region doesn't count.
inline constexpr Operation<0x03, 13,
                           ErrorCode(ImageSequence* out, ImageDescription**, DrawingPort*,
                                     GraphicsDevice**, const Rectangle* source,
                                     const TransformMatrix*, std::int16_t mode, ScanRegion** clip,
                                     std::uint16_t flags, std::uint32_t accuracy, CodecChoice)>
    StartDecompressionSequence;
/// The codec is asked, and buffers are made, for a frame like this one; nothing is drawn.
inline constexpr Operation<0x03, 93,
                           ErrorCode(ImageSequence* out, ImageDescription**, const void* data,
                                     std::int32_t size, DrawingPort*, GraphicsDevice**,
                                     const Rectangle* source, const TransformMatrix*,
                                     std::int16_t mode, ScanRegion** clip, std::uint16_t flags,
                                     std::uint32_t accuracy, CodecChoice)>
    StartDecompressionSequenceExtended;

/// Without a completion the frame is drawn when the call returns. With one, the data must stay
/// until the frame is reported; only such a frame can be given a time, and 30 can wait for theirs:
/// the next is refused with frameQueueError. Flags are frameFlag, out flags frameOutFlag.
///
/// A delta frame builds on the one before. After a change of settings, port or flags, and after
/// nothingVisibleError, go on with a key frame: a delta frame can answer 0 and show wrong pixels.
inline constexpr Operation<0x03, 94,
                           ErrorCode(ImageSequence, const void* data, std::int32_t size,
                                     std::uint16_t flags, std::uint16_t* outFlags,
                                     const CodecCompletionProc*, const FrameTimeRecord*)>
    RunDecompressionFrameWithParams;
inline constexpr Operation<0x03, 71,
                           ErrorCode(ImageSequence, const void* data, std::int32_t size,
                                     std::uint16_t flags, std::uint16_t* outFlags,
                                     const CodecCompletionProc*)>
    RunDecompressionFrame;
inline constexpr Operation<0x03, 14,
                           ErrorCode(ImageSequence, const void* data, std::uint16_t flags,
                                     std::uint16_t* outFlags, const CodecCompletionProc*)>
    RunDecompressionFrameUnsized;

/// Frames that still wait for their time are reported with frameWithdrawnError.
inline constexpr Operation<0x03, 95, ErrorCode(ImageSequence)> FlushImageSequence;
/// Above 0 while a codec works on a frame.
inline constexpr Operation<0x03, 26, std::int16_t(ImageSequence)> SequenceBusy;
inline constexpr Operation<0x03, 27, ErrorCode(ImageSequence)> DisposeImageSequence;

/// Null is the identity.
inline constexpr Operation<0x03, 16, ErrorCode(ImageSequence, const TransformMatrix*)>
    SequenceSetMatrix;
inline constexpr Operation<0x03, 53, ErrorCode(ImageSequence, const Rectangle*)>
    SequenceSetSourceRect;
/// A matte, which stays the caller's: the image shows where it is dark. Null rectangle: all of it.
inline constexpr Operation<0x03, 17, ErrorCode(ImageSequence, PixelMap**, const Rectangle*)>
    SequenceSetMask;
/// Not copied: it must outlive its use. Null is none.
inline constexpr Operation<0x03, 18, ErrorCode(ImageSequence, ScanRegion**)> SequenceSetClip;
/// The colour is the transparent one, or the weight of a blend; null keeps it.
inline constexpr Operation<0x03, 19, ErrorCode(ImageSequence, std::int16_t mode, const RGBTriple*)>
    SequenceSetTransferMode;
inline constexpr Operation<0x03, 52, ErrorCode(ImageSequence, std::uint32_t)> SequenceSetAccuracy;
inline constexpr Operation<
    0x03, 20, ErrorCode(ImageSequence, const DataLoadingProcRecord*, std::int32_t bufferSize)>
    SequenceSetDataLoadingProc;
inline constexpr Operation<0x03, 86, ErrorCode(ImageSequence, const ProgressProcRecord*)>
    SequenceSetProgressProc;
inline constexpr Operation<0x03, 81, ErrorCode(ImageSequence, std::int32_t)> SequenceSetFrameNumber;
inline constexpr Operation<0x03, 84, ErrorCode(ImageSequence, std::int32_t* out)>
    SequenceGetFrameNumber;
/// The codec gets both once, before the next frame.
inline constexpr Operation<0x03, 100, ErrorCode(ImageSequence, Word value, Word refcon)>
    SequenceSetFrameNotice;
inline constexpr Operation<0x03, 121, ErrorCode(ImageSequence, TimeBase)> SequenceSetTimeBase;
/// The next frame paints again what the codec wants under its frames.
inline constexpr Operation<0x03, 115, ErrorCode(ImageSequence)> ForgetBackgroundFill;

namespace sequenceOption {
inline constexpr std::uint32_t sharedTable = 0x1;
inline constexpr std::uint32_t allowMaskBits = 0x2;  // only pixels that changed are transferred
inline constexpr std::uint32_t cacheDeviceClip = 0x4;
inline constexpr std::uint32_t noScreenBuffer = 0x8;  // no chained codec that wants the screen
inline constexpr std::uint32_t forCodec = 0x10;       // CodecDecompressParams::optionBit4
}  // namespace sequenceOption
inline constexpr Operation<0x03, 87,
                           ErrorCode(ImageSequence, std::uint32_t values, std::uint32_t mask)>
    SequenceSetFlags;

/// Whether frames of that description can go on in this sequence.
inline constexpr Operation<0x03, 101,
                           ErrorCode(ImageSequence, ImageDescription**, std::uint8_t* accepted)>
    SequenceAcceptsDescription;

/// A chained sequence draws the buffer that its parent's codec decodes into.
enum SequenceRelative : std::int32_t {
  outermostSequence = 0,
  parentOfSequence = 1,
  chainedToSequence = 2,
  innermostSequence = 3,
};
inline constexpr Operation<0x03, 126,
                           ErrorCode(ImageSequence, ImageSequence* out, std::int32_t relative)>
    SequenceRelation;

/// The worlds stay the sequence's; parameterError when it has no such one.
inline constexpr Operation<0x03, 21, ErrorCode(ImageSequence, DrawingPort** out)>
    GetIntermediateBuffer;
inline constexpr Operation<0x03, 22, ErrorCode(ImageSequence, DrawingPort** out)>
    GetIntermediateBufferInUse;
inline constexpr Operation<0x03, 25, ErrorCode(ImageSequence, DrawingPort** out)>
    GetPreviousFrameBuffer;

// ---- Compressing -------------------------------------------------------------------------------

/// Without a previous frame of the caller's the sequence keeps one. Depth 0 is the source's.
/// Temporal quality 0 makes key frames only; 'raw ' and 'yuv2' can do no more, and answer
/// noCodecError to any other. Key frame rate 0 makes only the first frame one, and none beside a
/// previous frame of the caller's: forceKeyFrame does. The description is filled in, at 8 bits and
/// less with the colours of the first frame; it and the given colours must outlive the sequence.
inline constexpr Operation<0x03, 10,
                           ErrorCode(ImageSequence* out, PixelMap** source, PixelMap** previous,
                                     const Rectangle* sourceRect, const Rectangle* previousRect,
                                     std::int16_t depth, FourCharacterCode type, CodecChoice,
                                     std::uint32_t spatialQuality, std::uint32_t temporalQuality,
                                     std::int32_t keyFrameRate, ColorLookupTable**,
                                     std::uint16_t flags, ImageDescription**)>
    BeginCompressionSequence;
/// Flags are compressFlag. A similarity of 0 is a key frame. The size is only told: the data needs
/// the room that EstimateMaxCompressedSize answers.
inline constexpr Operation<0x03, 11,
                           ErrorCode(ImageSequence, PixelMap**, const Rectangle*,
                                     std::uint16_t flags, void* data, std::int32_t* size,
                                     std::uint8_t* similarity, const CodecCompletionProc*)>
    RunCompressionFrame;

inline constexpr Operation<0x03, 23,
                           ErrorCode(ImageSequence, std::uint32_t spatial, std::uint32_t temporal)>
    SequenceSetQuality;
/// Used in place: a frame that a compressFlag keeps for the next one is written into it. Null: the
/// sequence has its own.
inline constexpr Operation<0x03, 24, ErrorCode(ImageSequence, PixelMap**, const Rectangle*)>
    SequenceSetPreviousFrame;
inline constexpr Operation<
    0x03, 51, ErrorCode(ImageSequence, const FlushProcRecord*, std::int32_t bufferSize)>
    SequenceSetFlushProc;
inline constexpr Operation<0x03, 54, ErrorCode(ImageSequence, std::int32_t)>
    SequenceSetKeyFrameRate;
inline constexpr Operation<0x03, 75, ErrorCode(ImageSequence, std::int32_t* out)>
    SequenceGetKeyFrameRate;
/// Null is refused; zeros take the settings back.
inline constexpr Operation<0x03, 80, ErrorCode(ImageSequence, const CodecSettings*)>
    SequenceSetCodecSettings;
inline constexpr Operation<0x03, 83, ErrorCode(ImageSequence, CodecSettings* out)>
    SequenceGetCodecSettings;
/// The compressor finds it in its parameters.
inline constexpr Operation<0x03, 120, ErrorCode(ImageSequence, Word)> SetTranscoderValue;

// ---- Further inputs, and a codec's memory ------------------------------------------------------

/// The source lives until it or its sequence is disposed of; description and data stay the
/// caller's.
inline constexpr Operation<0x03, 104,
                           ErrorCode(ImageSequence, SecondarySource** out, FourCharacterCode type,
                                     std::int32_t index, ImageDescription**, SourceConvertProc,
                                     Word refcon)>
    SequenceNewSource;
inline constexpr Operation<0x03, 105, ErrorCode(SecondarySource*)> DisposeSource;
/// Null, and no error, when there is none.
inline constexpr Operation<0x03, 127,
                           ErrorCode(ImageSequence, SecondarySource** out, FourCharacterCode type,
                                     std::int32_t index)>
    FindSource;
inline constexpr Operation<0x03, 106,
                           ErrorCode(SecondarySource*, const void* data, std::int32_t size)>
    SourceSetData;
inline constexpr Operation<0x03, 107, ErrorCode(SecondarySource*)> SourceMarkChanged;
/// In the place of data: something that only client and codec understand.
inline constexpr Operation<0x03, 123, ErrorCode(SecondarySource*, void* input)> SourceAttachInput;

/// Memory from the sequence's codec, which may take it back after calling the procedure.
inline constexpr Operation<0x03, 102,
                           ErrorCode(ImageSequence, void** out, std::int32_t size,
                                     std::int32_t pool, MemoryNoticeProc, Word refcon)>
    SequenceNewCodecMemory;
inline constexpr Operation<0x03, 103, ErrorCode(ImageSequence, void* memory)>
    SequenceDisposeCodecMemory;

}  // namespace lumenfold
