// The names of the error codes that operations answer. Each family keeps its own group.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

inline constexpr ErrorCode noError = 0;
inline constexpr ErrorCode behindViewerError = -1;  // a point that a perspective matrix can't map
inline constexpr ErrorCode unimplementedError = -4;
inline constexpr ErrorCode parameterError = -50;

// Memory
inline constexpr ErrorCode memoryFullError = -108;
inline constexpr ErrorCode nullHandleError = -109;
inline constexpr ErrorCode notAHandleError = -111;
inline constexpr ErrorCode handleLockedError = -112;
inline constexpr ErrorCode noSuchBlockError = -115;

// Capabilities
inline constexpr ErrorCode unknownCapabilityError = -5551;
inline constexpr ErrorCode capabilityExistsError = -5552;

// Files
inline constexpr ErrorCode diskFullError = -34;
inline constexpr ErrorCode inputOutputError = -36;
inline constexpr ErrorCode badFileNameError = -37;
inline constexpr ErrorCode fileNotOpenError = -38;
inline constexpr ErrorCode endOfFileError = -39;
inline constexpr ErrorCode beforeStartOfFileError = -40;
inline constexpr ErrorCode fileMemoryFullError = -41;
inline constexpr ErrorCode tooManyFilesError = -42;
inline constexpr ErrorCode fileNotFoundError = -43;
inline constexpr ErrorCode fileLockedError = -45;
inline constexpr ErrorCode forkNotWritableError = -46;
inline constexpr ErrorCode fileInUseError = -47;
inline constexpr ErrorCode fileExistsError = -48;
inline constexpr ErrorCode badFileReferenceError = -51;
inline constexpr ErrorCode writeProtectedError = -61;
inline constexpr ErrorCode accessRefusedError = -5000;
inline constexpr ErrorCode fileBusyError = -5010;

// Where a file keeps its forks
inline constexpr ErrorCode pathTooLongError = -2110;
inline constexpr ErrorCode noFolderInPathError = -2111;
inline constexpr ErrorCode noForkConventionError = -2112;
inline constexpr ErrorCode noContainerConventionError = -2114;
inline constexpr ErrorCode noTrailerError = -2115;
inline constexpr ErrorCode noTrailerEntryError = -2116;
inline constexpr ErrorCode trailerBeyondFileError = -2117;
inline constexpr ErrorCode notAContainerError = -2122;
inline constexpr ErrorCode noForkKindInContainerError = -2123;
inline constexpr ErrorCode noContainerEntryError = -2124;

// Resources
inline constexpr ErrorCode resourceFileReadOnlyError = -1;
inline constexpr ErrorCode badCompressedResourceError = -186;
inline constexpr ErrorCode resourceNotFoundError = -192;
inline constexpr ErrorCode noResourceFileError = -193;
inline constexpr ErrorCode resourceNotAddedError = -194;
inline constexpr ErrorCode resourceTooLargeError = -195;
inline constexpr ErrorCode resourceProtectedError = -198;
inline constexpr ErrorCode resourceMapReadOnlyError = -199;

// Components
inline constexpr ErrorCode noComponentError = -2003;
inline constexpr ErrorCode componentCodeNotLoadedError = -2091;
inline constexpr ErrorCode componentEntryNotFoundError = -2092;
inline constexpr ErrorCode badComponentError = -3000;
inline constexpr ErrorCode componentInUseError = -3001;
inline constexpr ErrorCode componentNotCapturedError = -3002;
inline constexpr ErrorCode wrongPlatformError = -3003;

// Drawing
inline constexpr ErrorCode noDirectDrawError = -26;
inline constexpr ErrorCode noWorkQueueError = -151;
inline constexpr ErrorCode inverseTableError = -152;
inline constexpr ErrorCode colorIndexError = -153;
inline constexpr ErrorCode colorProtectedError = -154;
inline constexpr ErrorCode notIndexedDeviceError = -155;
inline constexpr ErrorCode inverseResolutionError = -156;
inline constexpr ErrorCode depthError = -157;
inline constexpr ErrorCode regionRecordingError = -500;
inline constexpr ErrorCode regionTooComplexError = -701;
inline constexpr ErrorCode noColorTableError = -702;
inline constexpr ErrorCode noPaletteError = -704;
inline constexpr ErrorCode nullRegionError = -705;
inline constexpr ErrorCode notOneBitError = -706;
inline constexpr ErrorCode nullPolygonError = -706;
inline constexpr ErrorCode noIconMemberError = -1000;

}  // namespace lumenfold
