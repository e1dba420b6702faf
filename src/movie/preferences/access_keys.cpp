// A store of access keys is an atom with two children for each type of key, which have one id:
//
//   'ackt'  the type's characters
//   'acks'  an 'acky' atom for each key
//
// The client's own store is the root of a container of its own; the permanent one is an item of the
// preferences.

#include "frame/memory.h"
#include "frame/owned_handle.h"
#include "frame/text.h"
#include "movie/containers/atom_tree.h"
#include "movie/core/error_reports.h"
#include "movie/preferences/preferences.h"
#include "storage/byte_order.h"
#include "storage/preference_loans.h"

namespace lumenfold {
namespace {

// Finds, adds, removes and copies access keys in atom containers. The same functions serve the
// client's own store and the permanent one, because a KeyStore tells them which container to use
// and which atom in it holds the types. Reading joins the keys of both stores in a new container,
// while a change goes to just one, chosen by a flag. The permanent store is reached through a loan
// of the preferences, which is saved again after a change.
constexpr FourCharacterCode typeAtom = "ackt"_4cc, setAtom = "acks"_4cc, keyAtom = "acky"_4cc;

// Only points at a store: the container belongs to the client or to the preferences loan and must
// outlast it.
struct KeyStore {
  AtomContainer container;
  AtomReference atom;

  // Case is ignored, and the first match in the order of the children wins.
  std::optional<ContainedAtom> childWithText(AtomReference parent, FourCharacterCode kind,
                                             std::string_view text) const {
    const AtomTree tree(container);
    for (const ContainedAtom& child : tree.childrenOf(parent, kind))
      if (equalsIgnoringCase(charactersOf(tree.payloadOf(child)), text)) return child;
    return std::nullopt;
  }

  std::optional<ContainedAtom> setOf(std::string_view type) const {
    const auto name = childWithText(atom, typeAtom, type);
    // The shared id joins the two atoms: a type whose name has id 3 keeps its keys in the set with
    // id 3.
    return name ? AtomTree(container).child(atom, setAtom, name->id) : std::nullopt;
  }
};

ErrorCode insertText(AtomContainer container, AtomReference parent, FourCharacterCode kind,
                     AtomId id, std::string_view text) {
  return AtomInsertChild(container, parent, kind, id, 0, static_cast<std::int32_t>(text.size()),
                         text.data(), nullptr);
}

ErrorCode addSet(const KeyStore& store, std::string_view type) {
  AtomReference set = 0;
  AtomId id = 0;
  ErrorCode error = AtomInsertChild(store.container, store.atom, setAtom, 0, 0, 0, nullptr, &set);
  // The set was inserted with id 0, so the id that it really got is read back and given to the
  // name.
  if (!error) error = AtomGetTypeAndId(store.container, set, nullptr, &id);
  return error ? error : insertText(store.container, store.atom, typeAtom, id, type);
}

ErrorCode addKey(const KeyStore& store, std::string_view type, std::string_view key) {
  if (!store.setOf(type))
    if (const ErrorCode error = addSet(store, type)) return error;
  // Looked up again, since the set may have been made just now.
  const auto set = store.setOf(type);
  if (!set) return parameterError;  // a stored type has lost its set
  // Adding a key twice succeeds and leaves the stored one with its spelling, even if the new one
  // differs in case.
  if (store.childWithText(set->reference(), keyAtom, key)) return noError;
  return insertText(store.container, set->reference(), keyAtom, 0, key);
}

// A type or key that is not there counts as removed. The set stays even when its last key goes.
ErrorCode removeKey(const KeyStore& store, std::string_view type, std::string_view key) {
  const auto set = store.setOf(type);
  const auto found = set ? store.childWithText(set->reference(), keyAtom, key) : std::nullopt;
  return found ? AtomRemove(store.container, found->reference()) : noError;
}

// The destination must be another container than the store's, because the text still points into
// the store while it is inserted.
ErrorCode copyKeys(const KeyStore& store, std::string_view type, AtomContainer to) {
  const auto set = store.setOf(type);
  if (!set) return noError;
  for (const ContainedAtom& key : AtomTree(store.container).childrenOf(set->reference(), keyAtom)) {
    const std::string_view text = charactersOf(AtomTree(store.container).payloadOf(key));
    if (const ErrorCode error = insertText(to, rootAtom, keyAtom, 0, text)) return error;
  }
  return noError;
}

// The answer is 0 when the preferences have no such item, and both callers test for that.
AtomReference permanentStore(AtomContainer preferences) {
  return AtomFindChildByIndexLocal(preferences, rootAtom, accessKeysItem, 1, nullptr);
}

ErrorCode getKeys(ConstCountedText type, std::uint32_t, AtomContainer* out) {
  const MovieClient* client = currentMovieClient();
  if (!client) return noMovieClientError;
  if (!type || !out) return parameterError;
  *out = nullptr;
  // Owns the new container until release, so that a return with an error disposes of it.
  OwnedHandle keys;
  ErrorCode error = AtomContainerNew(keys.place());
  if (!error) error = copyKeys({client->accessKeys, rootAtom}, textOf(type), keys);
  if (error) return error;

  const PreferencesLoan loan;
  // Without a permanent store the client's keys alone are the answer. A key that is in both stores
  // appears twice.
  if (const AtomReference store = permanentStore(loan.container()))
    error = copyKeys({loan.container(), store}, textOf(type), keys);
  if (!error) *out = keys.release();
  return error;
}

// Change is addKey or removeKey; everything around it, from the checks to the saving, is the same
// for both.
template <auto Change>
ErrorCode changeKeys(ConstCountedText type, std::uint32_t flags, Handle keyHandle) {
  MovieClient* client = currentMovieClient();
  if (!client) return noMovieClientError;
  if (!type || textOf(type).empty() || !keyHandle) return parameterError;
  // The key is copied out of the handle before any container is altered.
  const std::string key(charactersOf(bytesOf(keyHandle)));
  if (!(flags & permanentAccessKey)) {
    // The client's container is made at the first change that needs it.
    if (!client->accessKeys)
      if (const ErrorCode error = AtomContainerNew(&client->accessKeys)) return error;
    return Change({client->accessKeys, rootAtom}, textOf(type), key);
  }

  PreferencesLoan loan;
  if (loan.error()) return loan.error();
  KeyStore store = {loan.container(), permanentStore(loan.container())};
  ErrorCode error = noError;
  if (!store.atom)
    error =
        AtomInsertChild(store.container, rootAtom, accessKeysItem, 0, 0, 0, nullptr, &store.atom);
  if (!error) error = Change(store, textOf(type), key);
  // Saving is tried even if the change failed, but the error of the change is the one that is
  // returned.
  const ErrorCode saving = loan.save();
  return error ? error : saving;
}

constexpr Implementation operations[] = {
    reported<AccessKeysGet, getKeys>(),
    reported<AccessKeyAdd, changeKeys<addKey>>(),
    reported<AccessKeyRemove, changeKeys<removeKey>>(),
};
const OperationList accessKeyOperations{operations};

}  // namespace
}  // namespace lumenfold
