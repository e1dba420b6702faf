// The preferences file holds the bytes of one atom container, and other programs write it, too. So
// the first who borrows the container reads the file anew, and whoever saves it puts only what has
// changed since into what the file has by now.

#include "movie/preferences/preferences.h"

#include <lumenfold/system_services.h>

#include <string>

#include "frame/hooks.h"
#include "frame/memory.h"
#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "movie/containers/atom_tree.h"
#include "movie/preferences/special_folders.h"
#include "platform/system/folders.h"
#include "storage/files/file_errors.h"
#include "storage/files/fork_lock.h"
#include "storage/files/forks.h"
#include "storage/preference_loans.h"
#include "storage/resources/library_resources.h"

namespace lumenfold {
namespace {

constexpr std::int16_t fileNameResource = -19102;
constexpr std::int16_t systemDisk = -32768;
constexpr FourCharacterCode fileType = "pref"_4cc, fileCreator = 0x8C6E6436;

/// Under the library lock.
struct {
  // Until startPreferences sets it, and again after stopPreferences, borrow answers
  // parameterError.
  bool started = false;
  AtomContainer container = nullptr;
  OwnedHandle asStored;  // a copy of the container: what differs has been changed here
  int loans = 0;
} preferences;

bool haveSameBytes(Handle a, Handle b) { return std::ranges::equal(bytesOf(a), bytesOf(b)); }

// ---- The file ----------------------------------------------------------------------------------

ErrorCode locateFile(FileSpec* out) {
  const OwnResourcesScope resources;
  const auto name = bytesOf(LoadResourceById("STR "_4cc, fileNameResource));
  if (name.empty()) return resourceNotFoundError;
  const std::string fileName(textOf(name.data()));

  std::int16_t volume;
  std::int32_t directory;
  char folder[longestFolderPath];
  if (const ErrorCode error =
          LocateSpecialFolder(systemDisk, preferencesFolderKind, true, &volume, &directory, folder))
    return error;
  *out = FileSpec(folder + fileName);
  return noError;
}

/// A folder that can't be written, or another user's file, only means that nothing is remembered.
bool isDenial(ErrorCode error) {
  return error == diskProtectedError || error == writeProtectedError ||
         error == accessRefusedError || error == permissionError;
}

/// Null for what is no intact container.
OwnedHandle readContainer(FileReference file) {
  std::int32_t length = 0;
  if (GetFileLength(file, &length) != noError) return {};
  OwnedHandle container(AllocateSystemHandle(length));
  if (!container || ReadFileRef(file, &length, bytesOf(container).data()) != noError) return {};
  if (!AtomTree(container).isIntact()) return {};
  // The lock count is part of the bytes, so a container saved while it was locked would come back
  // locked, with nobody to unlock it.
  std::memset(&bytesOf(container)[AtomTree::lockCountOffset], 0, sizeof(std::uint16_t));
  return container;
}

// `out` must hold null on entry, for what is still null at the end gets an empty container. That
// covers a missing file, one that may not be read, and one whose contents aren't intact; other
// errors go to the caller.
ErrorCode load(AtomContainer* out) {
  FileSpec spec;
  if (const ErrorCode error = locateFile(&spec)) return error;
  FileReference file;
  ErrorCode error = OpenFileSpecDataFork(&spec, FilePermission::read, &file);
  if (error == noError) {
    {  // other programs write into a file that they can't replace
      const ForkLock lock(file, platform::FileAccess::read, 100);
      *out = readContainer(file).release();
    }
    CloseFileRef(file);
  } else if (error == fileNotFoundError) {
    error = CreateFileFromSpec(&spec, fileCreator, fileType, -1);
    if (error == fileExistsError) error = noError;  // another program was faster
  }
  if (error != noError && !isDenial(error)) return error;
  return *out ? noError : AtomContainerNew(out);
}

// ---- Saving ------------------------------------------------------------------------------------

std::vector<ContainedAtom> itemsOf(AtomContainer container) {
  const AtomTree tree(container);
  const auto root = tree.at(rootAtom);
  return root ? tree.childrenOf(*root) : std::vector<ContainedAtom>();
}

/// Whether two containers have an item alike.
bool haveSameItem(AtomContainer a, AtomContainer b, const ContainedAtom& item) {
  // An item that is missing gives an empty span, so two containers that both lack it are alike.
  const auto bytesIn = [&](AtomContainer container) {
    const auto found = AtomTree(container).child(rootAtom, item.type, item.id);
    return found ? bytesOf(container).subspan(found->offset, found->size)
                 : std::span<std::uint8_t>();
  };
  return std::ranges::equal(bytesIn(a), bytesIn(b));
}

/// Makes one of the items in `to` as it is in `from`, where it may be missing.
ErrorCode takeOver(const ContainedAtom& item, AtomContainer from, AtomContainer to) {
  // The old item goes first, and for one that `from` lacks this is all: a removal is carried over
  // just like a change.
  if (const auto old = AtomTree(to).child(rootAtom, item.type, item.id))
    if (const ErrorCode error = AtomRemove(to, old->reference())) return error;
  const auto present = AtomTree(from).child(rootAtom, item.type, item.id);
  if (!present) return noError;
  OwnedHandle copy;
  const ErrorCode error = AtomContainerCopySubtree(from, present->reference(), copy.place());
  return error ? error : AtomInsertChildrenFrom(to, rootAtom, copy);
}

/// What has changed here since the file was read goes into what other programs have made of it.
ErrorCode mergeInto(AtomContainer theirs, AtomContainer ours) {
  // Both lists are needed: an item removed here is only in asStored, one added here only in
  // `ours`. With A=1, B=1 as stored, A=2, B=1 here and A=1, B=3 in the file, A differs from
  // asStored and is taken over, B doesn't and is left, so the file gets A=2, B=3. An item in both
  // lists may be taken over twice, with the same result.
  for (const AtomContainer items : {Handle(preferences.asStored), ours})
    for (const ContainedAtom& item : itemsOf(items))
      if (!haveSameItem(preferences.asStored, ours, item))
        if (const ErrorCode error = takeOver(item, ours, theirs)) return error;
  return noError;
}

ErrorCode writeOver(FileReference file, AtomContainer container) {
  const ForkLock lock(file);
  if (lock.error()) return lock.error();
  const OwnedHandle theirs = readContainer(file);
  // Without an intact container in the file, or with the very bytes last seen here, there is
  // nothing of others to keep, and the container goes in whole.
  if (!theirs || haveSameBytes(theirs, preferences.asStored))
    return replaceFork(file, bytesOf(container));
  const ErrorCode error = mergeInto(theirs, container);
  return error ? error : replaceFork(file, bytesOf(theirs));
}

ErrorCode store(AtomContainer container) {
  FileSpec spec;
  if (const ErrorCode error = locateFile(&spec)) return error;
  const bool hasKeys = !AtomTree(container).childrenOf(rootAtom, accessKeysItem).empty();
  // The permanent keys are written only after restrictToOwner has succeeded for the path;
  // otherwise nothing is written at all.
  if (hasKeys && !platform::restrictToOwner(spec.path())) return lastFileError();

  ErrorCode error = noError;
  // Each round opens the path and reads the contents again, so the merge starts from what the
  // other program has just left.
  do {
    FileReference file = 0;
    error = OpenFileSpecDataFork(&spec, FilePermission::readWrite, &file);
    if (error) return error;
    error = writeOver(file, container);
    CloseFileRef(file);
  } while (error == changedMeanwhileError);  // another program was faster
  // This has to be what is held here, not the merged bytes: an item that only the file has would
  // otherwise be in asStored but not in the container, and the next mergeInto would take it for
  // removed here and delete it.
  if (!error) preferences.asStored = copyOfHandle(container);
  return error;
}

// ---- Loans -------------------------------------------------------------------------------------

ErrorCode borrow(AtomContainer* out) {
  if (!out || !preferences.started) return parameterError;
  *out = nullptr;
  // A purged container still has its handle, but the handle points to null.
  const bool isGone = !preferences.container || !*preferences.container;
  // With no loan out and no changes pending, the file is read anew to see what other programs have
  // written. While somebody has the container, or it holds changes that aren't saved yet, the same
  // one is lent again.
  if (isGone ||
      (preferences.loans == 0 && haveSameBytes(preferences.container, preferences.asStored))) {
    // load needs null here; if it fails, the null also makes the next borrow try again.
    replaceHandle(preferences.container, nullptr);
    if (const ErrorCode error = load(&preferences.container)) return error;
    preferences.asStored = copyOfHandle(preferences.container);
  }
  MarkHandleUnpurgeable(preferences.container);
  ++preferences.loans;
  *out = preferences.container;
  return noError;
}

ErrorCode giveBack(AtomContainer container, bool writeFile) {
  if (!container || container != preferences.container || !*container) return parameterError;
  const ErrorCode error = writeFile ? store(container) : noError;
  if (preferences.loans > 0) --preferences.loans;
  // After a failed save the loan is over, but the container stays unpurgeable, since its changes
  // exist nowhere else.
  if (preferences.loans == 0 && error == noError) MarkHandlePurgeable(container);
  return error;
}

// ---- Items -------------------------------------------------------------------------------------

ErrorCode getItem(FourCharacterCode type, AtomContainer* out) {
  if (type == 0 || !out) return parameterError;
  *out = nullptr;
  const PreferencesLoan loan;
  if (loan.error()) return loan.error();
  // An item that was never set is no error; the caller gets an empty container.
  const auto item = AtomTree(loan.container()).child(rootAtom, type, preferenceItemId);
  return item ? AtomContainerCopySubtree(loan.container(), item->reference(), out)
              : AtomContainerNew(out);
}

ErrorCode setItem(FourCharacterCode type, AtomContainer given) {
  const auto items = AtomTree(given).childrenOf(rootAtom, type);
  if (items.empty()) return parameterError;
  // The copy gets the id, so the container that the caller has given stays as it was. All of this
  // comes before the loan, and an unfit argument never touches the preferences.
  OwnedHandle copy;
  ErrorCode error = AtomContainerCopySubtree(given, items.front().reference(), copy.place());
  if (!error)
    error = AtomSetId(copy, AtomTree(copy).childrenOf(rootAtom, type)[0].offset, preferenceItemId);
  if (error) return error;

  PreferencesLoan loan;
  if (loan.error()) return loan.error();
  // Type and id together name one item, so the old one has to go before the new one comes in.
  if (const auto old = AtomTree(loan.container()).child(rootAtom, type, preferenceItemId))
    error = AtomRemove(loan.container(), old->reference());
  if (!error) error = AtomInsertChildrenFrom(loan.container(), rootAtom, copy);
  return error ? error : loan.save();
}

// Walks from the root through one child per type, each with preferenceItemId; once a child is
// missing, the remaining types are passed over.
bool readLeaf(std::span<const FourCharacterCode> path, std::span<std::uint8_t> out) {
  const PreferencesLoan loan;
  const AtomTree tree(loan.container());
  auto atom = tree.at(rootAtom);
  for (const FourCharacterCode type : path)
    if (atom) atom = tree.child(atom->reference(), type, preferenceItemId);
  if (!atom || atom->childCount != 0) return false;
  const auto data = tree.payloadOf(*atom);
  // Copies the shorter of the two lengths and still answers true: a payload of 2 bytes for 4 in
  // `out` leaves the last 2 as the caller had them.
  std::copy_n(data.begin(), std::min(data.size(), out.size()), out.begin());
  return true;
}

constexpr Implementation operations[] = {
    implements<ReadPreferences, borrow>(),
    implements<WritePreferences, giveBack>(),
    implements<PreferencesGetItem, getItem>(),
    implements<PreferencesSetItem, setItem>(),
};
const OperationList preferenceOperations{operations};

}  // namespace

void startPreferences() {
  preferences.started = true;
  hooks::findSpecialFolder = FindSpecialFolder;
  hooks::readPreference = readLeaf;
}

void stopPreferences() {
  // The hooks go before the container, so that readLeaf can't be reached through them while it is
  // being destroyed.
  hooks::findSpecialFolder = nullptr;
  hooks::readPreference = nullptr;
  destroyRecord(preferences.container);
  preferences = {};
}

}  // namespace lumenfold
