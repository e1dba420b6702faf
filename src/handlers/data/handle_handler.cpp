// The data handler for media data in a handle. Every transfer is done at once.
#include <lumenfold/component_tables.h>

#include <optional>
#include <string>

#include "handlers/data/data_tools.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// The reference begins with the value of another handle. Null when it is too short to hold one, or
// holds null.
Handle handleNamedBy(Handle reference) {
  Handle handle = nullptr;
  if (handleHolds(reference, 0, sizeof handle)) std::memcpy(&handle, *reference, sizeof handle);
  return handle;
}

class HandleDataHandler {
 public:
  // A reference that names a handle makes the handler work on that handle; one that names null may
  // bring its data along, which is copied into a handle of the handler's own. A null reference
  // clears just the name and leaves the data.
  std::int32_t setDataRef(Handle reference) {
    name_.reset();
    if (!reference) return noError;
    const Handle named = handleNamedBy(reference);
    if (!named) {
      const auto stored = storedDataBehind(reference);
      // Copied once: an owned handle that exists already is kept, with whatever was written to it.
      // With nothing stored and nothing owned, data_ becomes null until an opening or a write
      // makes an empty handle.
      if (!owned_ && !stored.empty() && !(owned_ = handleOfBytes(stored))) return memoryFullError;
      data_ = owned_;
      return noError;
    }
    // getDataRef gives out the owned handle too, so it can come back here as the named one and
    // must then be kept.
    if (named != owned_) owned_ = {};
    data_ = named;
    // A counted name may follow the handle: its first byte is the length, and a length beyond the
    // end is cut to the bytes that are there.
    if (const auto name = bytesOf(reference).subspan(sizeof named); !name.empty())
      name_ = std::string(charactersOf(name).substr(1, name[0]));
    return noError;
  }

  std::int32_t getDataRef(Handle* reference) {
    if (!reference) return parameterError;
    *reference = nullptr;
    return data_ ? NewHandleFromBytes(&data_, reference, sizeof data_) : noError;
  }

  std::int32_t compareDataRef(Handle reference, std::uint8_t* equal) {
    tell(equal, data_ && handleNamedBy(reference) == data_);
    return noError;
  }

  std::int32_t canUseDataRef(Handle reference, std::uint32_t* abilities) {
    tell(abilities, bytesOf(reference).empty() ? 0 : dataHandlerCanRead | dataHandlerCanWrite);
    return noError;
  }

  // Without a name the caller still gets an empty string, along with the error.
  std::int32_t getFileName(CountedText name) {
    if (!name) return parameterError;
    storeCounted(name, name_.value_or(""));
    return name_ ? noError : parameterError;
  }

  std::int32_t getFileSize(std::int32_t* size) {
    tell(size, hasData() ? GetHandleLength(data_) : 0);
    return noError;
  }

  std::int32_t makeDataIfNone() {
    if (data_) return noError;
    owned_ = OwnedHandle(AllocateHandle(0));
    data_ = owned_;
    return data_ ? noError : memoryFullError;
  }

  std::int32_t scheduleRead(void* to, std::int32_t offset, std::int32_t size, Word reference,
                            const DataSchedule*, DataCompletionProc procedure) {
    return completed(read(to, offset, size), procedure, to, reference);
  }

  // The bytes go behind the present end, and offset tells where they begin: 20 bytes appended to
  // 100 are reported at 100.
  std::int32_t append(Handle from, std::int32_t offsetInHandle, std::int32_t size,
                      std::int32_t* offset) {
    if (!handleHolds(from, offsetInHandle, size)) return parameterError;
    if (const std::int32_t error = prepareToWrite()) return error;
    const std::int32_t end = GetHandleLength(data_);
    if (const ErrorCode error = growHandleTo(data_, std::int64_t{end} + size)) return error;
    // Both addresses are fetched after the growth, which may move the memory behind a handle.
    std::copy_n(bytesOf(from).data() + offsetInHandle, size, bytesOf(data_).data() + end);
    tell(offset, end);
    return noError;
  }

  std::int32_t writeAt(const void* from, std::int32_t offset, std::int32_t size,
                       DataCompletionProc procedure, Word reference) {
    return completed(write(from, offset, size), procedure, from, reference);
  }

  std::int32_t setFileSize(std::int32_t size) {
    const std::int32_t error = prepareToWrite();
    return error ? error : setHandleLength(data_, size);
  }

  std::int32_t createFile(FourCharacterCode, bool deleteFirst) {
    return deleteFirst && hasData() ? setHandleLength(data_, 0) : noError;
  }

 private:
  /// A reference may come from a file, or outlive its handle: its value is never trusted.
  bool hasData() const {
    if (!data_) return false;
    // Called for the error it leaves behind, not for the length.
    GetHandleLength(data_);
    return GetMemoryErrorWord() == noError;
  }

  ErrorCode prepareToWrite() {
    if (makeDataIfNone() != noError) return memoryFullError;
    return hasData() ? noError : fileNotFoundError;
  }

  // Copies what there is and reports the shortfall: 20 bytes asked for at offset 90 of 100 give 10
  // bytes and endOfFileError. An offset at the very end is an error even for a size of zero.
  ErrorCode read(void* to, std::int32_t offset, std::int32_t size) const {
    if (offset < 0 || size < 0 || (!to && size > 0)) return parameterError;
    if (!hasData()) return fileNotFoundError;
    const auto bytes = bytesOf(data_);
    if (offset >= std::ssize(bytes)) return endOfFileError;
    const std::int64_t present = std::min<std::int64_t>(size, std::ssize(bytes) - offset);
    std::copy_n(bytes.data() + offset, present, static_cast<std::uint8_t*>(to));
    return present < size ? endOfFileError : noError;
  }

  ErrorCode write(const void* from, std::int32_t offset, std::int32_t size) {
    if (offset < 0 || size < 0 || (!from && size > 0)) return parameterError;
    if (const ErrorCode error = prepareToWrite()) return error;
    const std::int32_t end = GetHandleLength(data_);
    // Summed in 64 bits, as offset and size together can exceed 32.
    if (const ErrorCode error = growHandleTo(data_, std::int64_t{offset} + size)) return error;
    // A write beyond the end leaves a gap, which is zeroed: with 10 bytes present and a write at
    // 15, bytes 10 to 14.
    if (offset > end) std::fill_n(bytesOf(data_).data() + end, offset - end, 0);
    std::copy_n(static_cast<const std::uint8_t*>(from), size, bytesOf(data_).data() + offset);
    return noError;
  }

  Handle data_ = nullptr;
  OwnedHandle owned_;  // the data, when the handler made it
  std::optional<std::string> name_;
};

}  // namespace

// Both openings lead to makeDataIfNone, so opening for reading can create the handle too. As no
// read is ever left pending, the selectors for closing, tasks, finishing reads and discarding
// read-ahead are merely accepted.
extern "C" [[gnu::visibility("default")]] Word HandleComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Handler = HandleDataHandler;
  using Table = ComponentSelectorTable<
      Handler, 0x00030005,  //
      Answers<DataHandlerSetDataRef, &Handler::setDataRef>,
      Answers<DataHandlerGetDataRef, &Handler::getDataRef>,
      Answers<DataHandlerCompareDataRef, &Handler::compareDataRef>,
      Answers<DataHandlerCanUseDataRef, &Handler::canUseDataRef>,
      Answers<DataHandlerGetFileName, &Handler::getFileName>,
      Answers<DataHandlerGetFileSize, &Handler::getFileSize>,
      Answers<DataHandlerOpenForRead, &Handler::makeDataIfNone>,
      Answers<DataHandlerOpenForWrite, &Handler::makeDataIfNone>,
      Answers<DataHandlerRead, readIntoHandle<Handler>>,
      Answers<DataHandlerScheduleRead, &Handler::scheduleRead>,
      Answers<DataHandlerAppend, &Handler::append>, Answers<DataHandlerWrite, &Handler::writeAt>,
      Answers<DataHandlerSetFileSize, &Handler::setFileSize>,
      Answers<DataHandlerCreateFile, &Handler::createFile>, Accepts<DataHandlerCloseForRead>,
      Accepts<DataHandlerCloseForWrite>, Accepts<DataHandlerTask>, Accepts<DataHandlerFinishReads>,
      Accepts<DataHandlerDiscardReadAhead>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
