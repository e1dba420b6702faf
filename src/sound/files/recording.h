// Headers for what an input device records, by the device's settings.
#pragma once

#include <lumenfold/files.h>

#include "sound/files/stored_format.h"

namespace lumenfold {

/// Where SetupSoundHeader puts the sound header.
inline constexpr std::int32_t soundHeaderInResource = 20;

ErrorCode getRecordingFormat(InstanceReference device, StoredFormat&);

/// For no samples yet.
ErrorCode SetupSoundHeaderFromDevice(Handle sound, InstanceReference device);
/// Enters the length, and answers the size of the whole resource.
std::uint32_t FinishRecordedSoundHeader(InstanceReference device, Handle sound,
                                        std::uint32_t dataBytes);

// Kept, though only a test calls these two.

/// Leaves the file with an AIFF header and nothing else, and its position behind that.
ErrorCode BeginRecordingToFile(InstanceReference device, FileReference);
/// The file's position is behind the last sample.
ErrorCode FinishRecordingToFile(InstanceReference device, FileReference, std::uint32_t dataBytes);

}  // namespace lumenfold
