// The data handler for media data in one resource of a file. The resource is loaded whole, and is
// purgeable between reads.
#include <lumenfold/component_tables.h>
#include <lumenfold/movie_clients.h>
#include <lumenfold/resources.h>

#include <optional>

#include "handlers/data/data_tools.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

// Serves media data out of a single resource. Setting a data reference parses the resource's type
// and id out of the locator and keeps a copy; no resource is loaded until bytes are needed.
// Opening, asking for the size and reading then share one path, withData, which makes the handle
// unpurgeable, loads the resource when there is none or its memory was reclaimed, hands the bytes
// to the caller's function and makes the handle purgeable again.
struct ResourceName {
  FourCharacterCode type;
  std::int16_t id;
  friend bool operator==(const ResourceName&, const ResourceName&) = default;
};

/// What stands behind the reference's locator.
std::optional<ResourceName> resourceNamedBy(Handle reference) {
  constexpr int locatorSizeOffset = 4;
  BigEndianReader in(bytesOf(reference));
  // The 16-bit value behind the first four bytes is the position to seek to; type and id stand
  // there one after the other.
  in.skip(locatorSizeOffset);
  in.seek(in.u16());
  ResourceName name;
  const auto type = in.take(sizeof name.type), id = in.take(sizeof name.id);
  if (in.failed()) return {};
  std::memcpy(&name.type, type.data(), type.size());
  std::memcpy(&name.id, id.data(), id.size());
  return name;
}

class ResourceDataHandler {
 public:
  std::int32_t setDataRef(Handle reference) {
    // The bytes belong to the old reference, so they go first. If the new one names no resource,
    // the old reference and name stay in force and the next use loads them again.
    data_ = {};
    const auto name = resourceNamedBy(reference);
    if (!name) return parameterError;
    name_ = *name;
    reference_ = copyOfHandle(reference);
    return reference_ ? noError : memoryFullError;
  }

  std::int32_t getDataRef(Handle* reference) {
    if (!reference) return parameterError;
    *reference = copyOfHandle(reference_).release();
    // A null handle is a proper answer while no reference is set.
    return reference_ && !*reference ? memoryFullError : noError;
  }

  std::int32_t compareDataRef(Handle other, std::uint8_t* equal) {
    const Handle own = reference_;
    // Equal bytes settle it without a look at the files. Locators of one file may differ, though,
    // so the slower way compares the resource names and then the files.
    tell(equal, own && other &&
                    (HandlesEqual(own, other) ||
                     (resourceNamedBy(other) == name_ && locateSameFile(own, other))));
    return noError;
  }

  std::int32_t canUseDataRef(Handle reference, std::uint32_t* abilities) {
    tell(abilities, bytesOf(reference).empty() ? 0 : dataHandlerCanRead);
    return noError;
  }

  std::int32_t openForRead() {
    return withData([](auto) { return noError; });
  }

  std::int32_t getFileSize(std::int32_t* size) {
    return withData([&](auto bytes) {
      tell(size, static_cast<std::int32_t>(bytes.size()));
      return noError;
    });
  }

  std::int32_t scheduleRead(void* to, std::int32_t offset, std::int32_t size, Word reference,
                            const DataSchedule*, DataCompletionProc procedure) {
    if (offset < 0 || size < 0 || (!to && size > 0))
      return completed(parameterError, procedure, to, reference);
    const ErrorCode result = withData([&](auto bytes) {
      // Of 100 bytes, a read of 20 from offset 90 copies 10 and reports endOfFileError; from
      // offset 120 the clamp gives 0 and nothing is copied.
      const std::int64_t present = std::clamp<std::int64_t>(std::ssize(bytes) - offset, 0, size);
      if (present > 0) std::copy_n(bytes.data() + offset, present, static_cast<std::uint8_t*>(to));
      return std::int64_t{offset} + size > std::ssize(bytes) ? endOfFileError : noError;
    });
    return completed(result, procedure, to, reference);
  }

 private:
  template <typename Use>
  ErrorCode withData(Use use) {
    // Must come before the test below: a handle still purgeable could lose its bytes between the
    // test and their use.
    if (data_) MarkHandleUnpurgeable(data_);
    if (!data_ || !*data_)
      if (const ErrorCode error = load()) return error;
    const ErrorCode result = use(bytesOf(data_));
    MarkHandlePurgeable(data_);
    return result;
  }

  ErrorCode load() {
    data_ = {};
    if (!reference_) return noDataReferenceError;
    FileSpec spec;
    if (const ErrorCode error = locateFile(reference_, spec)) return error;
    const ResourceFileRef before = CurrentResourceFileRef();
    const ResourceFileRef file = OpenResourceFileFromSpec(&spec, FilePermission::read);
    if (file == -1) return LastResourceError();
    SelectResourceFile(file);
    if (const Handle resource = LoadResourceByIdInCurrentFile(name_.type, name_.id)) {
      // Closing a resource file frees the resources that still belong to it, so the handle is
      // detached first.
      DetachResourceHandle(resource);
      SetHandleFlags(resource, 0);
      data_ = OwnedHandle(resource);
    }
    CloseResourceFile(file);
    SelectResourceFile(before);
    return data_ ? noError : resourceNotFoundError;
  }

  OwnedHandle reference_;
  ResourceName name_ = {};
  OwnedHandle data_;
};

}  // namespace

// Closing, tasks and finishing need no work here, as scheduleRead has copied its bytes by the time
// it returns.
extern "C" [[gnu::visibility("default")]] Word ResourceComponentDispatch(
    const ComponentParamBlock* request, Word storage) {
  using Handler = ResourceDataHandler;
  using Table =
      ComponentSelectorTable<Handler, 0x00030001,  //
                             Answers<DataHandlerSetDataRef, &Handler::setDataRef>,
                             Answers<DataHandlerGetDataRef, &Handler::getDataRef>,
                             Answers<DataHandlerCompareDataRef, &Handler::compareDataRef>,
                             Answers<DataHandlerCanUseDataRef, &Handler::canUseDataRef>,
                             Answers<DataHandlerGetFileSize, &Handler::getFileSize>,
                             Answers<DataHandlerOpenForRead, &Handler::openForRead>,
                             Answers<DataHandlerRead, readIntoHandle<Handler>>,
                             Answers<DataHandlerScheduleRead, &Handler::scheduleRead>,
                             Accepts<DataHandlerCloseForRead>, Accepts<DataHandlerTask>,
                             Accepts<DataHandlerFinishReads>, Accepts<DataHandlerDiscardReadAhead>>;
  return Table::answer(request, storage);
}

}  // namespace lumenfold
