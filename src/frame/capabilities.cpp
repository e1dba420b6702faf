#include "frame/capabilities.h"

#include <lumenfold/capabilities.h>

#include <map>
#include <new>
#include <optional>

#include "frame/globals.h"
#include "frame/operations.h"
#include "frame/startup.h"

namespace lumenfold {
namespace {

std::optional<std::map<FourCharacterCode, std::int32_t>> table;

ErrorCode getCapability(FourCharacterCode selector, std::int32_t* out) {
  *out = 0;
  if (!table) return unknownCapabilityError;
  const auto found = table->find(selector);
  if (found == table->end()) return unknownCapabilityError;
  *out = found->second;
  return noError;
}

ErrorCode newCapability(FourCharacterCode selector, std::int32_t value) {
  if (!table) return memoryFullError;
  try {
    return table->emplace(selector, value).second ? noError : capabilityExistsError;
  } catch (const std::bad_alloc&) {
    return memoryFullError;
  }
}

ErrorCode replaceExistingCapability(FourCharacterCode selector, std::int32_t value) {
  if (!table) return unknownCapabilityError;
  const auto found = table->find(selector);
  if (found == table->end()) return unknownCapabilityError;
  found->second = value;
  return noError;
}

ErrorCode setCapability(FourCharacterCode selector, std::int32_t value) {
  const ErrorCode error = newCapability(selector, value);
  return error == capabilityExistsError ? replaceExistingCapability(selector, value) : error;
}

ErrorCode removeCapability(FourCharacterCode selector) {
  return table && table->erase(selector) ? noError : unknownCapabilityError;
}

constexpr Implementation operations[] = {
    implements<GetCapability, getCapability>(),
    implements<NewCapability, newCapability>(),
    implements<ReplaceExistingCapability, replaceExistingCapability>(),
    implements<SetCapability, setCapability>(),
    implements<RemoveCapability, removeCapability>(),
};
const OperationList capabilityOperations{operations};

}  // namespace

void startCapabilities() {
  // Clients ask for these, and stored movies choose their sources by them: so all are kept, also
  // those that nothing here reads. A 0 is an answer: known, but without features.
  table = std::map<FourCharacterCode, std::int32_t>{
      {"os  "_4cc, 0x30},  // system features, a bit each
      {"lfrs"_4cc, 0},
      {"lfim"_4cc, static_cast<std::int32_t>(libraryVersion())},
      {"evnt"_4cc, 0},
      {"help"_4cc, 0},  // no help tips
      {"fold"_4cc, 0},
      {"sysv"_4cc, 0x750},  // system version
      {"iwrw"_4cc, 1},
      {"iw  "_4cc, 0x200},  // drawing version
      {"addr"_4cc, 1},
      {"snd "_4cc, 0x1DBF},  // sound features, a bit each
      {"ditl"_4cc, 1},
      {"xlat"_4cc, 0},
      {"stdf"_4cc, 1},                                      // standard file dialogs
      {"snhw"_4cc, static_cast<std::int32_t>("wavo"_4cc)},  // the sound device
      {"sysa"_4cc, 4},  // the platform whose component code runs here
      {"scri"_4cc, 0x750},
  };
  globals().extended->capabilityTable = &*table;
}

void stopCapabilities() {
  table.reset();
  globals().extended->capabilityTable = nullptr;
}

}  // namespace lumenfold
