// The names of the error codes that operations answer. Each family keeps its own group.
//
// -32766 is badSelectorResult (components.h) in the 16 bits of an ErrorCode: a component, such as a
// codec, doesn't answer a request that the operation needs.
#pragma once

#include <lumenfold/types.h>

namespace lumenfold {

// Zero means success, so a caller can test an answer for anything but zero. A test for values
// below zero isn't enough: 6660 and 6661 at the end of the list are errors too. The numbers are
// compiled into each caller as constants, so a changed value reaches only callers that are built
// again.
inline constexpr ErrorCode noError = 0;
// -1 has two more names below, resourceFileReadOnlyError and frameWithdrawnError. The value alone
// can't tell them apart, only the operation that answered can. One switch can't have cases for two
// of them either, since equal case labels don't compile.
inline constexpr ErrorCode behindViewerError = -1;  // a point that a perspective matrix can't map
inline constexpr ErrorCode unimplementedError = -4;
inline constexpr ErrorCode parameterError = -50;

// Memory
inline constexpr ErrorCode memoryFullError = -108;
inline constexpr ErrorCode nullHandleError = -109;
inline constexpr ErrorCode notAHandleError = -111;
inline constexpr ErrorCode handleLockedError = -112;
inline constexpr ErrorCode noSuchBlockError = -115;
inline constexpr ErrorCode blockLockedError = -117;

// Capabilities
inline constexpr ErrorCode unknownCapabilityError = -5551;
inline constexpr ErrorCode capabilityExistsError = -5552;

// Files
inline constexpr ErrorCode notOpenError = -28;
inline constexpr ErrorCode folderFullError = -33;
inline constexpr ErrorCode diskFullError = -34;
inline constexpr ErrorCode inputOutputError = -36;
inline constexpr ErrorCode badFileNameError = -37;
// Being not open has three codes: -28 above, -38 here and -2021 for movie files. A caller that
// handles them alike has to compare with all three.
inline constexpr ErrorCode fileNotOpenError = -38;
inline constexpr ErrorCode endOfFileError = -39;
inline constexpr ErrorCode beforeStartOfFileError = -40;
// Not the same value as memoryFullError: -41 here, -108 there. A test for one lets the other
// through.
inline constexpr ErrorCode fileMemoryFullError = -41;
inline constexpr ErrorCode tooManyFilesError = -42;
inline constexpr ErrorCode fileNotFoundError = -43;
inline constexpr ErrorCode diskProtectedError = -44;
inline constexpr ErrorCode fileLockedError = -45;
inline constexpr ErrorCode forkNotWritableError = -46;
inline constexpr ErrorCode fileInUseError = -47;
inline constexpr ErrorCode fileExistsError = -48;
inline constexpr ErrorCode badFileReferenceError = -51;
inline constexpr ErrorCode permissionError = -54;
inline constexpr ErrorCode writeProtectedError = -61;
// The codes for files are not one range. They run from -28 to -61, go on here at -5000 and -5010,
// and those about forks start at -2110, so test for single codes and not for limits.
inline constexpr ErrorCode accessRefusedError = -5000;
inline constexpr ErrorCode fileBusyError = -5010;

// Where a file keeps its forks
inline constexpr ErrorCode pathTooLongError = -2110;
// The fork codes follow closely on those of atom containers, which end at -2108. A test such as
// "below -2100" would catch both groups.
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
// The same number as resourceMapReadOnlyError. Which of the two is meant follows from the
// operation that was called, and a table from numbers to texts can hold just one entry for both.
inline constexpr ErrorCode changedMeanwhileError = -199;  // a file, by somebody else

// Components
inline constexpr ErrorCode noComponentError = -2003;
// The component codes lie on both sides of other groups: noComponentError is -2003, in the midst
// of the movie codes, these two are -2091 and -2092, and the rest start at -3000.
inline constexpr ErrorCode componentCodeNotLoadedError = -2091;
inline constexpr ErrorCode componentEntryNotFoundError = -2092;
inline constexpr ErrorCode badComponentError = -3000;
inline constexpr ErrorCode componentInUseError = -3001;
inline constexpr ErrorCode componentNotCapturedError = -3002;
inline constexpr ErrorCode wrongPlatformError = -3003;

// Drawing
inline constexpr ErrorCode noDirectDrawError = -26;
// Neighbouring numbers needn't belong together: -26 is DirectDraw's, -27 is soundStoppedError and
// -28 is notOpenError, from three different groups.
inline constexpr ErrorCode noWorkQueueError = -151;
inline constexpr ErrorCode inverseTableError = -152;
inline constexpr ErrorCode colorIndexError = -153;
inline constexpr ErrorCode colorProtectedError = -154;
inline constexpr ErrorCode notIndexedDeviceError = -155;
inline constexpr ErrorCode inverseResolutionError = -156;
inline constexpr ErrorCode depthError = -157;
// Work that was stopped has different codes for different kinds of work: -158 here, -27 for sound
// and -2019 for progress. None of them equals cancelledError, -128.
inline constexpr ErrorCode drawingStoppedError = -158;
inline constexpr ErrorCode regionRecordingError = -500;
inline constexpr ErrorCode regionTooComplexError = -701;
inline constexpr ErrorCode noColorTableError = -702;
inline constexpr ErrorCode noPaletteError = -704;
inline constexpr ErrorCode nullRegionError = -705;
inline constexpr ErrorCode notOneBitError = -706;
// Equal to notOneBitError, so a comparison with either name is true for both. An operation that
// could fail in both ways can't tell its caller which it was.
inline constexpr ErrorCode nullPolygonError = -706;
inline constexpr ErrorCode noIconMemberError = -1000;
// The lowest value in this list. An ErrorCode has 16 bits, so a new code must lie between -32768
// and 32767 and keep clear of -32766. A larger number would wrap: 40000 would become -25536, which
// looks like an ordinary error.
inline constexpr ErrorCode unexpectedOpcodeError = -11005;

// Movies, tracks and media
inline constexpr ErrorCode unresolvedDataReferenceError = -2000;
inline constexpr ErrorCode badMovieAtomError = -2002;
// One below noComponentError, -2003, which stands with the component codes. A range test over the
// movie codes from -2000 down therefore takes in that one as well.
inline constexpr ErrorCode noHandlerComponentError = -2004;
inline constexpr ErrorCode wrongComponentTypeError = -2005;
inline constexpr ErrorCode noMediaHandlerError = -2006;
inline constexpr ErrorCode noDataHandlerError = -2007;
inline constexpr ErrorCode invalidMediaError = -2008;
inline constexpr ErrorCode invalidTrackError = -2009;
inline constexpr ErrorCode invalidMovieError = -2010;
inline constexpr ErrorCode noSampleTableError = -2011;
inline constexpr ErrorCode invalidDataReferenceError = -2012;
inline constexpr ErrorCode invalidHandlerError = -2013;
inline constexpr ErrorCode invalidDurationError = -2014;
inline constexpr ErrorCode invalidTimeError = -2015;
inline constexpr ErrorCode mediaTypesDifferError = -2018;
inline constexpr ErrorCode progressStoppedError = -2019;
inline constexpr ErrorCode noMovieClientError = -2020;
inline constexpr ErrorCode movieFileNotOpenError = -2021;
inline constexpr ErrorCode invalidSnapshotError = -2023;
inline constexpr ErrorCode foreignSnapshotError = -2024;
inline constexpr ErrorCode staleSnapshotError = -2025;
inline constexpr ErrorCode userDataNotFoundError = -2026;
inline constexpr ErrorCode sampleTooLargeError = -2027;
inline constexpr ErrorCode trackIndexError = -2028;
inline constexpr ErrorCode trackIdNotFoundError = -2029;
inline constexpr ErrorCode trackNotInMovieError = -2030;
inline constexpr ErrorCode timeNotInTrackError = -2031;
inline constexpr ErrorCode editIndexError = -2033;
inline constexpr ErrorCode inconsistentRequestError = -2034;
inline constexpr ErrorCode cannotEnableTrackError = -2035;
inline constexpr ErrorCode nullRectangleError = -2036;
inline constexpr ErrorCode sampleNumberError = -2037;
inline constexpr ErrorCode chunkNumberError = -2038;
inline constexpr ErrorCode descriptionIndexError = -2039;
inline constexpr ErrorCode noChunkCacheError = -2040;
inline constexpr ErrorCode noDescriptionError = -2041;
inline constexpr ErrorCode notOpenForWritingError = -2043;
inline constexpr ErrorCode alreadyOpenForWritingError = -2044;
inline constexpr ErrorCode alreadyClosedError = -2045;
inline constexpr ErrorCode noDataReferenceError = -2047;
inline constexpr ErrorCode noMovieFoundError = -2048;
inline constexpr ErrorCode noDataReferenceListError = -2049;
inline constexpr ErrorCode dataReferenceIndexError = -2050;
inline constexpr ErrorCode noDefaultDataReferenceError = -2051;
inline constexpr ErrorCode samplesNotInTableError = -2052;
// Not always a reason to give up: EffectDialogHandleEvent answers it for an event that isn't the
// dialog's. The client's loop then goes on and may handle the event itself.
inline constexpr ErrorCode unsupportedFeatureError = -2053;
inline constexpr ErrorCode sampleRecordNotFoundError = -2059;
inline constexpr ErrorCode textNotFoundError = -2062;
inline constexpr ErrorCode compositingItemKindError = -2065;
inline constexpr ErrorCode compositingItemNotFoundError = -2066;

// Atom containers
inline constexpr ErrorCode atomNotFoundError = -2101;
inline constexpr ErrorCode atomHasChildrenError = -2102;
inline constexpr ErrorCode atomTypesDifferError = -2103;
inline constexpr ErrorCode atomIndexError = -2104;
inline constexpr ErrorCode atomExistsError = -2105;
inline constexpr ErrorCode invalidAtomError = -2106;
inline constexpr ErrorCode invalidAtomContainerError = -2107;
inline constexpr ErrorCode invalidAtomTypeError = -2108;

// Compressed images
inline constexpr ErrorCode frameWithdrawnError = -1;  // reported of a frame that was never drawn
inline constexpr ErrorCode codecError = -8960;
// Also the answer of EffectDialogNew when the list of effects is empty, so there it means that
// there is nothing to choose from.
inline constexpr ErrorCode noCodecError = -8961;
inline constexpr ErrorCode codecUnsupportedError = -8962;
// The series has holes, here at -8963 and further on at -8965 and -8970. Subtracting from -8960
// therefore gives no dense index for a table of messages.
inline constexpr ErrorCode codecBufferError = -8964;
inline constexpr ErrorCode codecLoadingError = -8966;
// Different from cancelledError, -128. A loop that waits for that one, as the effect dialog's
// does, would not end on this.
inline constexpr ErrorCode codecCancelledError = -8967;
inline constexpr ErrorCode codecRestartError = -8968;
inline constexpr ErrorCode badCodecDataError = -8969;
inline constexpr ErrorCode extensionNotFoundError = -8971;
// Separate from depthError, -157, which stands with the drawing codes.
inline constexpr ErrorCode codecDepthError = -8972;
inline constexpr ErrorCode codecOpenError = -8973;
inline constexpr ErrorCode cannotScheduleError = -8974;
inline constexpr ErrorCode frameQueueError = -8975;
inline constexpr ErrorCode nothingVisibleError = -8976;
inline constexpr ErrorCode codecMemoryKeptError = -8977;
inline constexpr ErrorCode codecAbortedError = -8978;
// The next numbers are taken elsewhere: -8980 to -8985 by the answers of screen access in
// display.h, and -8986 by effectDialogConfirmed in effects.h. A new codec code must avoid them, or
// callers would mistake it for a notice or for a confirmed choice.
inline constexpr ErrorCode sequenceAbortedError = -8979;

// Sound
inline constexpr ErrorCode soundStoppedError = -27;
// The sound codes from -201 on come right after the resource codes, which end at -199. A test for
// resource errors needs a lower limit, too.
inline constexpr ErrorCode noSoundHardwareError = -201;
inline constexpr ErrorCode soundQueueFullError = -203;
inline constexpr ErrorCode badSoundResourceError = -204;
inline constexpr ErrorCode badSoundChannelError = -205;
inline constexpr ErrorCode badSoundFormatError = -206;
inline constexpr ErrorCode soundBufferTooSmallError = -207;
inline constexpr ErrorCode incompleteSoundFileError = -208;
inline constexpr ErrorCode soundChannelBusyError = -209;
inline constexpr ErrorCode noSoundInputDeviceError = -221;
inline constexpr ErrorCode noRecordingBufferError = -222;
inline constexpr ErrorCode unplayableFormatError = -223;
inline constexpr ErrorCode badSampleRateError = -225;
inline constexpr ErrorCode badSampleSizeError = -226;
inline constexpr ErrorCode soundDeviceBusyError = -227;
inline constexpr ErrorCode badSoundInputDeviceError = -229;
inline constexpr ErrorCode notAtInterruptLevelError = -624;
inline constexpr ErrorCode noSoundOutputDeviceError = -1856;

// Toolbox and controllers
inline constexpr ErrorCode noScrapDataError = -102;
// One of the two answers that end the effect dialog's event loop; the other is
// effectDialogConfirmed. The dialog still has to be disposed of afterwards, and its description
// then stays without a new choice.
inline constexpr ErrorCode cancelledError = -128;
inline constexpr ErrorCode scrapTooLargeError = -501;
inline constexpr ErrorCode dragRefusedError = -1857;
inline constexpr ErrorCode noDragImagesError = -1858;
inline constexpr ErrorCode editingNotAllowedError = -9995;
inline constexpr ErrorCode controllerHeightError = -9996;
// These two are positive, unlike the other errors here. Code that takes a value above zero for a
// count or for success would miss them, so compare with noError instead.
inline constexpr ErrorCode noPanoramaExtensionError = 6660;
inline constexpr ErrorCode noPanoramaEntryError = 6661;

}  // namespace lumenfold
