// Open instances, and the calls that reach them.

#include <atomic>

#include "components/manager.h"
#include "frame/operations.h"

namespace lumenfold {

constinit ComponentInstanceRecord componentInstances[maximumInstances] = {};

namespace {

ComponentManager& manager = componentManager;

constexpr std::uint16_t firstCheck = 129;

/// 129 to 255 and again: a component's generation never looks like it.
std::uint16_t checkAfter(std::uint16_t check) {
  return check == 255 ? firstCheck : static_cast<std::uint16_t>(check + 1);
}

/// Calls read it without the lock, those with the reference of a closed instance too.
std::atomic_ref<std::uint16_t> checkOf(ComponentInstanceRecord& instance) {
  return std::atomic_ref(instance.check);
}

/// For a call that names no open instance, but perhaps a component.
Word callThroughTemporaryInstance(ComponentReference component,
                                  const ComponentParamBlock* request) {
  const OwnedInstance instance(OpenComponentInstance(component));
  return instance == 0 ? badInstanceResult : callComponentUnlocked(instance, request);
}

// ---- Opening and closing -----------------------------------------------------------------------

ComponentInstanceRecord* findFreeSlot() {
  if (manager.openInstanceCount >= manager.slotCount && growInstanceTable(32) != noError)
    return nullptr;
  ComponentInstanceRecord* slot = componentInstances;
  while (slot->component) ++slot;
  return slot;
}

/// One use of a component and, for an alias, of the component that it stands for.
ErrorCode useComponent(ComponentRecord& component) {
  if (!(component.originFlags & componentIsAlias)) return useCode(component);
  ComponentRecord* target = findAliasTarget(component);
  if (!target) return noComponentError;
  if (const ErrorCode error = useCode(*target)) return error;
  if (component.useCount++ == 0) {
    component.aliasTarget = target;
    component.entryPoint = target->entryPoint;
  }
  return noError;
}

void releaseComponent(ComponentRecord& component) {
  if (!component.aliasTarget) return releaseCode(component);
  releaseCode(*component.aliasTarget);
  if (--component.useCount > 0) return;
  component.aliasTarget = nullptr;
  component.entryPoint = nullptr;
}

std::int32_t openComponentInstanceWithError(ComponentReference reference, InstanceReference* out) {
  if (!out) return parameterError;
  *out = 0;
  ComponentRecord* component = findComponent(reference);
  if (!component) return badComponentError;
  if (const ErrorCode error = useComponent(*component)) return error;
  ComponentInstanceRecord* slot = findFreeSlot();
  if (!slot) {
    releaseComponent(*component);
    return memoryFullError;
  }
  ++manager.openInstanceCount;
  component->stateFlags |= componentWasOpened;
  slot->component = component;
  slot->error = noError;
  slot->storage = 0;
  slot->userWord = component->owner;
  if (slot->check == 0) checkOf(*slot) = firstCheck;
  const InstanceReference instance = referenceOf(*slot);
  if (const std::int32_t refusal = OpenRequest(instance, instance)) {
    closeInstance(instance);
    return refusal;
  }
  *out = instance;
  return noError;
}

InstanceReference openComponentInstance(ComponentReference component) {
  InstanceReference instance = 0;
  openComponentInstanceWithError(component, &instance);
  return instance;
}

std::int32_t openFirstMatchingInstanceWithError(FourCharacterCode type, FourCharacterCode subtype,
                                                InstanceReference* out) {
  if (!out) return parameterError;
  *out = 0;
  std::int32_t error = noComponentError;
  // A component may register others while it opens, and itself go.
  const ComponentDescription wanted = {type, subtype};
  for (ComponentReference each = FindNextMatchingComponent(0, &wanted); each != 0;) {
    error = openComponentInstanceWithError(each, out);
    if (error == noError || !findComponent(each)) break;
    each = FindNextMatchingComponent(each, &wanted);
  }
  return error;
}

InstanceReference openFirstMatchingInstance(FourCharacterCode type, FourCharacterCode subtype) {
  InstanceReference instance = 0;
  openFirstMatchingInstanceWithError(type, subtype, &instance);
  return instance;
}

ErrorCode growInstanceTableBy(std::int16_t count) { return growInstanceTable(count); }

// ---- An instance's words -----------------------------------------------------------------------

/// A codec is asked by its client's thread and by its own.
std::atomic_ref<ErrorCode> errorWordOf(ComponentInstanceRecord& instance) {
  return std::atomic_ref(instance.error);
}

ErrorCode takeInstanceError(InstanceReference reference) {
  ComponentInstanceRecord* instance = findInstance(reference);
  return instance ? errorWordOf(*instance).exchange(noError) : badComponentError;
}

void setInstanceError(InstanceReference reference, ErrorCode error) {
  if (ComponentInstanceRecord* instance = findInstance(reference)) errorWordOf(*instance) = error;
}

template <Word ComponentInstanceRecord::*Field>
Word getWord(InstanceReference reference) {
  const ComponentInstanceRecord* instance = findInstance(reference);
  return instance ? instance->*Field : 0;
}

template <Word ComponentInstanceRecord::*Field>
void setWord(InstanceReference reference, Word word) {
  if (ComponentInstanceRecord* instance = findInstance(reference)) instance->*Field = word;
}

// ---- Calls -------------------------------------------------------------------------------------

Word callComponent(InstanceReference instance, const ComponentParamBlock* request) {
  return callComponentUnlocked(instance, request);
}

Word delegateComponentCall(const ComponentParamBlock* request, InstanceReference instance) {
  return callComponentUnlocked(instance, request);
}

/// Calls a routine of `sizeof...(I)` words behind the storage.
template <std::size_t... I>
Word callWithArguments(Word storage, const Word* arguments, void (*routine)(),
                       std::index_sequence<I...>) {
  const auto typed = reinterpret_cast<Word (*)(Word, decltype(I, Word{})...)>(routine);
  return typed(storage, arguments[I]...);
}

using Caller = Word (*)(Word storage, const Word* arguments, void (*routine)());
template <std::size_t... Counts>
constexpr auto callersFor(std::index_sequence<Counts...>) {
  return std::array<Caller, sizeof...(Counts)>{
      [](Word storage, const Word* arguments, void (*routine)()) {
        return callWithArguments(storage, arguments, routine, std::make_index_sequence<Counts>());
      }...};
}
constexpr auto callers = callersFor(std::make_index_sequence<maximumComponentArguments + 1>());

}  // namespace

extern "C" Word callComponentUnlocked(InstanceReference reference,
                                      const ComponentParamBlock* request) {
  ComponentInstanceRecord& instance = componentInstances[reference & 0x7FFF];
  if ((reference >> 16 & 0xFF) != checkOf(instance).load(std::memory_order_relaxed)) [[unlikely]]
    return callThroughTemporaryInstance(reference, request);
  const ComponentRecord* component = instance.component;
  if (!component || !component->entryPoint) [[unlikely]]
    return badInstanceResult;
  return component->entryPoint(request, instance.storage);
}

extern "C" Word callComponentFunctionWithStorage(Word storage, const ComponentParamBlock* request,
                                                 void (*routine)()) {
  const std::size_t count = request->parameterSize / 4;
  return count < callers.size() ? callers[count](storage, request->arguments, routine)
                                : badSelectorResult;
}

InstanceReference referenceOf(const ComponentInstanceRecord& instance) {
  return instance.check << 16 | static_cast<InstanceReference>(&instance - componentInstances);
}

ComponentInstanceRecord* findInstance(InstanceReference reference) {
  const int check = reference >> 16, index = reference & 0xFFFF;
  if (check <= 0 || index >= maximumInstances) return nullptr;
  ComponentInstanceRecord& instance = componentInstances[index];
  return instance.component && instance.check == check ? &instance : nullptr;
}

std::int32_t closeInstance(InstanceReference reference) {
  ComponentInstanceRecord* instance = findInstance(reference);
  if (!instance) return badComponentError;
  const std::int32_t result = CloseRequest(reference, reference);
  if (findInstance(reference) != instance) return result;  // closed by its own component
  ComponentRecord& component = *instance->component;
  --manager.openInstanceCount;
  instance->component = nullptr;
  checkOf(*instance) = checkAfter(instance->check);
  releaseComponent(component);
  return result;
}

ErrorCode growInstanceTable(int count) {
  if (count < 0 || manager.slotCount + count > maximumInstances) return memoryFullError;
  manager.slotCount += count;
  return noError;
}

void closeInstancesWithStorageIn(Word first, Word last) {
  using Address = std::uintptr_t;
  for (int i = 0; i < manager.slotCount; ++i) {
    const ComponentInstanceRecord& instance = componentInstances[i];
    if (instance.component &&
        static_cast<Address>(instance.storage) >= static_cast<Address>(first) &&
        static_cast<Address>(instance.storage) <= static_cast<Address>(last))
      closeInstance(referenceOf(instance));
  }
}

namespace {

constexpr Implementation operations[] = {
    implements<CallComponent, callComponent>(),
    implements<DelegateComponentCall, delegateComponentCall>(),
    implements<OpenComponentInstance, openComponentInstance>(),
    implements<OpenComponentInstanceWithError, openComponentInstanceWithError>(),
    implements<OpenFirstMatchingInstance, openFirstMatchingInstance>(),
    implements<OpenFirstMatchingInstanceWithError, openFirstMatchingInstanceWithError>(),
    implements<CloseComponentInstance, closeInstance>(),
    implements<InstanceSlotFromReference, findInstance>(),
    implements<GrowInstanceTable, growInstanceTableBy>(),
    implements<TakeInstanceError, takeInstanceError>(),
    implements<SetInstanceError, setInstanceError>(),
    implements<GetInstanceStorage, getWord<&ComponentInstanceRecord::storage>>(),
    implements<SetInstanceStorage, setWord<&ComponentInstanceRecord::storage>>(),
    implements<GetInstanceWord, getWord<&ComponentInstanceRecord::userWord>>(),
    implements<SetInstanceWord, setWord<&ComponentInstanceRecord::userWord>>(),
};
const OperationList instanceOperations{operations};

}  // namespace
}  // namespace lumenfold
