// Data handlers: the components that read and write the bytes which a data reference names.
//
//   const OwnedInstance data(OpenFirstMatchingInstance(dataHandlerType, handleReferenceType));
//   DataHandlerSetDataRef(data, reference);
//   DataHandlerScheduleRead(data, buffer, offset, size, 0, nullptr, nullptr);  // reads at once
//
// A handler's subtype is the type of the references that it serves. Every request answers an error
// code, or badSelectorResult from a handler that doesn't know it.
#pragma once

#include <lumenfold/components.h>
#include <lumenfold/movie_types.h>

namespace lumenfold {

inline constexpr FourCharacterCode dataHandlerType = "dhlr"_4cc;

/// A file locator.
inline constexpr FourCharacterCode fileReferenceType = "alis"_4cc;
/// A "file:" address, ended by a zero byte or by the end of its handle.
inline constexpr FourCharacterCode urlReferenceType = "url "_4cc;
/// A `Handle` (null: the handler makes its own), then, if wanted, a counted name.
inline constexpr FourCharacterCode handleReferenceType = "hndl"_4cc;
/// A file locator, then a resource's type and its 16-bit id in host order. Read only.
inline constexpr FourCharacterCode resourceReferenceType = "rsrc"_4cc;

/// Called once when a transfer has ended, however it went, with the address that was given for it.
/// A cancelled read ends with cancelledError. A scheduled read may end on the service thread.
using DataCompletionProc = void (*)(void* data, Word reference, ErrorCode result);

/// When the bytes of a read are needed. A negative time or the scale `noDeadlineScale` sets no
/// deadline: the read waits for the read-ahead, or for DataHandlerFinishReads.
struct DataSchedule {
  ScaledTime time;
  FourCharacterCode extension = "xtnd"_4cc;  // the library's own handlers read only the time
  std::uint32_t flags = 0;
  FixedPoint priority = 100 * fixedOne;
};
inline constexpr auto noDeadlineScale = TimeScale{-1};

/// What DataHandlerCanUseDataRef answers.
inline constexpr std::uint32_t dataHandlerCanRead = 1;
inline constexpr std::uint32_t dataHandlerCanWrite = 8;

// ---- The reference -----------------------------------------------------------------------------

inline constexpr ComponentRequest<1, std::int32_t(Word value, Handle reference,
                                                  FourCharacterCode type)>
    DataHandlerInitialize;
/// The handler keeps a copy.
inline constexpr ComponentRequest<10, std::int32_t(Handle reference)> DataHandlerSetDataRef;
/// A new handle, which belongs to the caller; null without a reference.
inline constexpr ComponentRequest<11, std::int32_t(Handle* reference)> DataHandlerGetDataRef;
inline constexpr ComponentRequest<12, std::int32_t(Handle reference, std::uint8_t* equal)>
    DataHandlerCompareDataRef;
inline constexpr ComponentRequest<19, std::int32_t(Handle reference, std::uint32_t* abilities)>
    DataHandlerCanUseDataRef;

inline constexpr ComponentRequest<18, std::int32_t(std::int32_t* size)> DataHandlerGetFileSize;
inline constexpr ComponentRequest<37, std::int32_t(CountedText name)> DataHandlerGetFileName;
inline constexpr ComponentRequest<39, std::int32_t(FourCharacterCode* type)> DataHandlerGetFileType;
inline constexpr ComponentRequest<43, std::int32_t(FourCharacterCode type)> DataHandlerSetFileType;
/// The file handler leaves this to a preferences component, and never gives a type.
inline constexpr ComponentRequest<40, std::int32_t(CountedText type)> DataHandlerGetMimeType;

// ---- Reading -----------------------------------------------------------------------------------

inline constexpr ComponentRequest<8, std::int32_t()> DataHandlerOpenForRead;
inline constexpr ComponentRequest<9, std::int32_t()> DataHandlerCloseForRead;

/// The handle must have the room. A read past the end delivers what is there and answers
/// endOfFileError.
inline constexpr ComponentRequest<2, std::int32_t(Handle to, std::int32_t offsetInHandle,
                                                  std::int32_t offset, std::int32_t size)>
    DataHandlerRead;
/// Without a schedule the read is done, and its procedure called, before the request returns.
inline constexpr ComponentRequest<14, std::int32_t(void* to, std::int32_t offset, std::int32_t size,
                                                   Word reference, const DataSchedule*,
                                                   DataCompletionProc)>
    DataHandlerScheduleRead;
/// Ends the waiting reads that have this reference value (0: all). parameterError when there is
/// none.
inline constexpr ComponentRequest<15, std::int32_t(Word reference, bool cancel)>
    DataHandlerFinishReads;
/// Serves the reads that are due; to be called regularly.
inline constexpr ComponentRequest<13, std::int32_t()> DataHandlerTask;
inline constexpr ComponentRequest<16, std::int32_t()> DataHandlerDiscardReadAhead;
inline constexpr ComponentRequest<259,
                                  std::int32_t(std::uint32_t flags, std::int32_t firstOffset,
                                               std::int32_t endOffset, std::int32_t bytesPerSecond)>
    DataHandlerSetPlaybackHints;
/// The bytes that all read-ahead buffers of the process may take together.
inline constexpr ComponentRequest<31, std::int32_t(std::int32_t bytes)> DataHandlerSetMemoryBudget;
inline constexpr ComponentRequest<32, std::int32_t(std::int32_t* bytes)> DataHandlerGetMemoryBudget;

// ---- Writing -----------------------------------------------------------------------------------

inline constexpr ComponentRequest<25, std::int32_t(FourCharacterCode creator, bool deleteFirst)>
    DataHandlerCreateFile;
inline constexpr ComponentRequest<5, std::int32_t()> DataHandlerOpenForWrite;
inline constexpr ComponentRequest<6, std::int32_t()> DataHandlerCloseForWrite;
inline constexpr ComponentRequest<4, std::int32_t()> DataHandlerFlush;
/// Adds media data and tells where it went.
inline constexpr ComponentRequest<3, std::int32_t(Handle from, std::int32_t offsetInHandle,
                                                  std::int32_t size, std::int32_t* offset)>
    DataHandlerAppend;
inline constexpr ComponentRequest<21, std::int32_t(const void* from, std::int32_t offset,
                                                   std::int32_t size, DataCompletionProc,
                                                   Word reference)>
    DataHandlerWrite;
inline constexpr ComponentRequest<23, std::int32_t(std::int32_t size)> DataHandlerSetFileSize;
inline constexpr ComponentRequest<34, std::int32_t(Movie, std::int16_t* resourceId)>
    DataHandlerAddMovie;

// ---- Asked by the library, and answered only by handlers from elsewhere ------------------------

inline constexpr ComponentRequest<17, std::int32_t(Handle reference, std::uint8_t* changed,
                                                   bool withoutAsking)>
    DataHandlerResolveDataRef;
/// How long before their time reads should be scheduled.
inline constexpr ComponentRequest<30, std::int32_t(std::int32_t* milliseconds)>
    DataHandlerGetLookAhead;
inline constexpr ComponentRequest<33, std::int32_t(Movie*, std::int16_t* resourceId)>
    DataHandlerGetMovie;
inline constexpr ComponentRequest<38, std::int32_t(std::int32_t* bytes)>
    DataHandlerGetAvailableSize;

}  // namespace lumenfold
