// Pictures: drawing that a port records, played back at any size.
#pragma once

#include <lumenfold/ports.h>

namespace lumenfold {

/// Behind a picture's handle lie its bytes as they are stored, big-endian throughout: the low 16
/// bits of the size, the frame (top, left, bottom, right), then the opcodes.
struct RecordedPicture;

/// What to record in, when it isn't the screen's 72 dots per inch.
struct PictureHeaderParams {
  Rectangle sourceRect;  // at these resolutions
  FixedPoint horizontalResolution, verticalResolution;
  std::int16_t version;  // 0: -2, the extended header
  std::uint16_t reserved;
  std::uint32_t moreReserved;
};

/// Until EndPictureRecording, the current port records what is drawn and shows nothing. A clip that
/// is set meanwhile stays. Null, with GetDrawingError telling why, when it can't; null without an
/// error when it records already. CopyMaskedBits, CopyDeepMaskedBits, image sequences and movies
/// are not recorded: they draw at once.
inline constexpr Operation<0x1e, 92, RecordedPicture**(const Rectangle* frame)>
    BeginPictureRecording;
inline constexpr Operation<0x1e, 164, RecordedPicture**(const PictureHeaderParams*)>
    BeginPictureRecordingWithHeader;
inline constexpr Operation<0x1e, 94, void()> EndPictureRecording;
inline constexpr Operation<0x1e, 96, void(RecordedPicture**)> DisposePicture;

/// Data of a client's own kind; goes through the port's comment procedure.
inline constexpr Operation<0x1e, 93, void(std::int16_t kind, std::int16_t size, Handle data)>
    RecordPictureComment;

/// Draws into the current port, the picture's frame in the destination. What was drawn outside
/// that frame shows too, unless the port's clip ends there. Text isn't drawn.
inline constexpr Operation<0x1e, 95, void(RecordedPicture**, const Rectangle* destination)>
    PlayPictureInRect;

// The standard procedures, for clients that put their own before them

inline constexpr Operation<0x1e, 125, void(std::int16_t kind, std::int16_t size, Handle data)>
    StandardPictureComment;
/// The next bytes of the picture that is played. The player itself moves on.
inline constexpr Operation<0x1e, 126, void(void* destination, std::int16_t count)>
    StandardGetPictureData;
inline constexpr Operation<0x1e, 127, void(const void* source, std::int16_t count)>
    StandardPutPictureData;

}  // namespace lumenfold
