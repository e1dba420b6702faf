// Finding the graphic importer for some data: the cheap ways first.

#include <lumenfold/data_handlers.h>
#include <lumenfold/file_locators.h>
#include <lumenfold/graphic_importers.h>
#include <lumenfold/image_descriptions.h>
#include <lumenfold/movie_exchange.h>
#include <lumenfold/movie_files.h>

#include <string>

#include "components/answers.h"
#include "components/searching.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

/// What a data handler knows of its data; any of it may be missing.
struct DataNames {
  FourCharacterCode fileType = 0, extensionType = 0;
  std::string extension, mimeType;
};

ErrorCode askDataHandler(Handle reference, FourCharacterCode type, DataNames& out) {
  InstanceReference opened = 0;
  const ComponentReference component =
      FindDataHandlerForReference(reference, type, dataHandlerCanRead);
  if (component == 0) return noComponentError;
  if (const ErrorCode error = errorOf(OpenComponentInstanceWithError(component, &opened)))
    return error;
  const OwnedInstance handler(opened);
  DataHandlerSetDataRef(handler, reference);
  if (DataHandlerGetFileType(handler, &out.fileType) != noError) out.fileType = 0;
  std::uint8_t text[256] = {};
  if (DataHandlerGetFileName(handler, text) == noError) {
    FileTypeFromExtension(text, 0, &out.extensionType);
    const std::string_view name = textOf(text);
    if (const std::size_t dot = name.rfind('.'); dot != name.npos)
      out.extension = name.substr(dot + 1);
  }
  if (DataHandlerGetMimeType(handler, text) == noError) out.mimeType = textOf(text);
  return noError;
}

/// The first that opens and suits, or 0.
template <typename Suits>
InstanceReference openImporter(FourCharacterCode subtype, std::uint32_t flags, std::uint32_t mask,
                               Suits suits) {
  for (const ComponentReference each :
       matchingComponents({graphicImporterType, subtype, 0, flags, mask})) {
    const InstanceReference importer = OpenComponentInstance(each);
    if (importer == 0) continue;
    if (suits(importer)) return importer;
    CloseComponentInstance(importer);
  }
  return 0;
}

InstanceReference openBySubtype(FourCharacterCode subtype, std::uint32_t flags) {
  return subtype == 0 ? 0
                      : openImporter(subtype, flags, importerByExtension,
                                     [](InstanceReference) { return true; });
}

bool isAmong(std::string_view extension, std::string_view list) {
  for (;;) {
    const std::size_t comma = list.find(',');
    if (equalsIgnoringCase(extension, list.substr(0, comma))) return true;
    if (comma == list.npos) return false;
    list.remove_prefix(comma + 1);
  }
}

bool listsName(InstanceReference importer, const DataNames& names) {
  OwnedHandle list;
  const OwnedHandle data(AllocateHandle(0));
  if (GraphicImporterGetMimeTypeList(importer, list.place()) != noError || !list) return false;
  for (AtomReference atom = 0;
       AtomGetNextChild(list, rootAtom, atom, &atom) == noError && atom != 0;) {
    FourCharacterCode type = 0;
    AtomGetTypeAndId(list, atom, &type, nullptr);
    if (AtomCopyDataToHandle(list, atom, data) != noError) continue;
    const std::string_view text = charactersOf(bytesOf(data));
    if (type == "mime"_4cc && !names.mimeType.empty() && equalsIgnoringCase(names.mimeType, text))
      return true;
    if (type == "ext "_4cc && !names.extension.empty() && isAmong(names.extension, text))
      return true;
  }
  return false;
}

InstanceReference openByNames(const DataNames& names) {
  if (const InstanceReference found = openBySubtype(names.fileType, 0)) return found;
  if (const InstanceReference found = openBySubtype(names.extensionType, importerByExtension))
    return found;
  if (names.mimeType.empty() && names.extension.empty()) return 0;
  return openImporter(0, importerHasMimeTypes, importerHasMimeTypes,
                      [&](InstanceReference importer) { return listsName(importer, names); });
}

InstanceReference openByContents(Handle reference, FourCharacterCode type) {
  return openImporter(0, importerValidates, importerValidates, [&](InstanceReference importer) {
    std::uint8_t valid = 0;
    return GraphicImporterSetDataReference(importer, reference, type) == noError &&
           GraphicImporterValidate(importer, &valid) == noError && valid;
  });
}

ErrorCode openImporterForDataRef(Handle reference, FourCharacterCode type, InstanceReference* out,
                                 std::uint32_t flags) {
  constexpr int mostRedirections = 8;
  if (out) *out = 0;
  if (!reference || type == 0 || !out) return parameterError;
  OwnedHandle redirected;
  for (int i = 0; i <= mostRedirections; ++i) {
    DataNames names;
    if (const ErrorCode error = askDataHandler(reference, type, names)) return error;
    InstanceReference importer = openByNames(names);
    if (importer == 0 && !(flags & findWithoutValidating))
      importer = openByContents(reference, type);
    if (importer == 0) break;
    const ErrorCode error = errorOf(GraphicImporterSetDataReference(importer, reference, type));
    Handle next = nullptr;
    if (error == noError &&
        (GraphicImporterGetRedirection(importer, &next, &type) != noError || !next)) {
      *out = importer;
      return noError;
    }
    CloseComponentInstance(importer);
    if (error != noError) return error;
    redirected = OwnedHandle(reference = next);
  }
  return noComponentError;
}

ErrorCode openForDataRefNoFlags(Handle reference, FourCharacterCode type, InstanceReference* out) {
  return OpenImporterForDataRef(reference, type, out, 0);
}

ErrorCode openForFileWithFlags(const FileSpec* file, InstanceReference* out, std::uint32_t flags) {
  if (out) *out = 0;
  if (!file) return parameterError;
  OwnedHandle locator;
  if (const ErrorCode error = NewFileLocatorFromSpec(file, locator.place())) return error;
  return OpenImporterForDataRef(locator, fileReferenceType, out, flags);
}

ErrorCode openForFile(const FileSpec* file, InstanceReference* out) {
  return OpenImporterForFileWithFlags(file, out, 0);
}

constexpr Implementation operations[] = {
    implements<OpenImporterForDataRef, openImporterForDataRef>(),
    implements<OpenImporterForDataRefNoFlags, openForDataRefNoFlags>(),
    implements<OpenImporterForFileWithFlags, openForFileWithFlags>(),
    implements<OpenImporterForFile, openForFile>(),
};
const OperationList importerSearchOperations{operations};

}  // namespace
}  // namespace lumenfold
