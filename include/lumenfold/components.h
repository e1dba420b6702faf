// Components: modules that are found by a description, opened, and asked by numbered requests.
//
// A kind of component is a list of requests:
//
//   inline constexpr ComponentRequest<1, std::int32_t(PointVH at, const char* text)> ShowText;
//
// A caller opens an instance and calls the requests like functions:
//
//   const OwnedInstance shower(OpenFirstMatchingInstance("show"_4cc, "text"_4cc));
//   ShowText(shower, PointVH{3, 4}, "hello");
//
// component_tables.h shows how a component answers them.
#pragma once

#include <lumenfold/calls.h>
#include <lumenfold/memory.h>

#include <utility>

namespace lumenfold {

/// Names a registered component; one that was unregistered no longer resolves. Operations on a
/// component take an instance of it as well.
using ComponentReference = std::int32_t;

/// Names an open instance. A closed instance's reference no longer resolves.
using InstanceReference = std::int32_t;

/// What a component is, or what a looked-for component must be: 0 matches any type, subtype or
/// manufacturer, and only the flags in the mask are compared.
struct ComponentDescription {
  FourCharacterCode type, subtype, manufacturer;
  std::uint32_t flags, flagsMask;
};

inline constexpr int maximumComponentArguments = 16;

/// A request on its way to a component.
struct ComponentParamBlock {
  std::uint8_t flags;
  std::uint8_t parameterSize;  // 4 for each argument, whatever a word's width
  std::int16_t selector;
  Word arguments[maximumComponentArguments];  // only as many as the size says are there
};

/// Every component's one routine.
using ComponentRoutine = Word (*)(const ComponentParamBlock* request, Word storage);

/// What a call answers when no component has seen it, and when the component doesn't know the
/// selector. Compare 32 bits.
inline constexpr auto badInstanceResult = static_cast<std::int32_t>(0x80008001);
inline constexpr auto badSelectorResult = static_cast<std::int32_t>(0x80008002);

// ---- The manager's records, to be read only ----------------------------------------------------

struct ComponentRecord {
  ComponentRoutine entryPoint;  // null while the code is not loaded
  FourCharacterCode type, subtype, manufacturer;
  std::uint32_t flags;
  Word userWord;
  Handle name, info, icon;  // 0 none, 1 not loaded yet
  std::uint8_t stateFlags;
  std::uint8_t generation;  // 1 to 127
  std::uint16_t useCount;   // open instances
  std::int16_t fileIndex;   // -2 registered with its entry point, -1 no file
  std::int16_t resourceId;
  FourCharacterCode resourceType;
  Word owner;  // 0 for everybody
  ComponentRecord* next;
  std::uint16_t originFlags;
  ComponentRecord* aliasTarget;  // while an alias has open instances
  const char* entryName;
  Word library;  // -1 when the code is in the library itself
};

struct ComponentInstanceRecord {
  ComponentRecord* component;  // null when closed
  std::uint16_t check;         // 0, or 129 to 255
  ErrorCode error;
  Word storage;
  Word userWord;
};

// ---- Calling -----------------------------------------------------------------------------------

/// Calls an instance, or a component through an instance that lives for this call.
inline constexpr Operation<0x01, 0, Word(InstanceReference, const ComponentParamBlock*)>
    CallComponent;

/// The same on the calling thread alone, without the library lock.
extern "C" [[gnu::visibility("default")]] Word callComponentUnlocked(
    InstanceReference instance, const ComponentParamBlock* request) asm("_CallComponent");

/// Calls routine(storage, arguments...), for entry points that keep tables of their own. The
/// routine takes up to 16 words behind the storage.
extern "C" [[gnu::visibility("default")]] Word callComponentFunctionWithStorage(
    Word storage, const ComponentParamBlock* request,
    void (*routine)()) asm("_CallComponentFunctionWithStorage");

/// Hands a request on, unchanged.
inline constexpr Operation<0x01, 36, Word(const ComponentParamBlock*, InstanceReference)>
    DelegateComponentCall;

/// A request that components of a kind answer. Called like a function, with the instance first.
template <int Selector, typename Signature>
struct ComponentRequest;

template <int Selector, typename R, typename... Parameters>
struct ComponentRequest<Selector, R(Parameters...)> {
  static_assert(sizeof...(Parameters) <= maximumComponentArguments);
  static constexpr std::int16_t selector = Selector;

  R operator()(InstanceReference instance, Parameters... arguments) const {
    ComponentParamBlock block;
    pack(block, arguments...);
    return fromWord<R>(CallComponent(instance, &block));
  }

  /// For threads that must not wait for the library lock.
  R callUnlocked(InstanceReference instance, Parameters... arguments) const {
    ComponentParamBlock block;
    pack(block, arguments...);
    return fromWord<R>(callComponentUnlocked(instance, &block));
  }

 private:
  static void pack(ComponentParamBlock& block, Parameters... arguments) {
    block.flags = 0;
    block.parameterSize = 4 * sizeof...(Parameters);
    block.selector = selector;
    [[maybe_unused]] Word* next = block.arguments;
    ((*next++ = toWord(arguments)), ...);
  }
};

// Requests that every component may get. The manager sends open, close, register and unregister.
inline constexpr ComponentRequest<-1, std::int32_t(InstanceReference self)> OpenRequest;
inline constexpr ComponentRequest<-2, std::int32_t(InstanceReference self)> CloseRequest;
inline constexpr ComponentRequest<-3, std::int32_t(std::int16_t selector)> CanDoRequest;
inline constexpr ComponentRequest<-4, std::int32_t()> VersionRequest;
inline constexpr ComponentRequest<-5, std::int32_t()> RegisterRequest;  // non-zero refuses
inline constexpr ComponentRequest<-6, std::int32_t(InstanceReference inFront)> TargetRequest;
inline constexpr ComponentRequest<-7, std::int32_t()> UnregisterRequest;

// ---- Registering -------------------------------------------------------------------------------

/// Options of a registration.
inline constexpr std::int16_t registerGlobally = 1;
inline constexpr std::int16_t registerWithoutDuplicates = 2;
inline constexpr std::int16_t registerAfterExisting = 4;
/// Of a resource file that isn't trusted. Each stands for a component of its own type, as long as
/// nobody else has registered one of its type and subtype.
inline constexpr std::int16_t registerAliasesOnly = 8;

/// Component flag: the component gets RegisterRequest when it is registered from a resource. Only
/// the answer 0 lets it stay.
inline constexpr std::uint32_t wantsRegisterRequest = 0x80000000;

/// Name, info and icon are copied; each may be null. 0 when there is no room.
inline constexpr Operation<0x01, 1,
                           ComponentReference(const ComponentDescription*, ComponentRoutine,
                                              std::int16_t options, Handle name, Handle info,
                                              Handle icon)>
    RegisterComponentEntry;
/// From a 'thng' or 'thga' resource. 0 when refused, -3003 without an entry for this platform.
inline constexpr Operation<0x01, 18, ComponentReference(Handle resource, std::int16_t options)>
    RegisterComponentFromResource;
/// All of an open resource file; answers how many, or the resource error. The program's own file
/// isn't looked through without it.
inline constexpr Operation<0x01, 20, std::int32_t(std::int16_t file, std::int16_t options)>
    RegisterComponentResourceFile;
/// Those of the "*.LFX" files beside the application and the library.
inline constexpr Operation<0x01, 34, void()> RegisterExtensionFiles;

/// Refused while instances are open.
inline constexpr Operation<0x01, 2, ErrorCode(ComponentReference)> UnregisterComponentEntry;
/// Closes the open instances first.
inline constexpr Operation<0x01, 9, ErrorCode(ComponentReference)> DestroyComponentEntry;

/// Hides a component from every search.
inline constexpr Operation<0x01, 28,
                           ComponentReference(ComponentReference, ComponentReference capturing)>
    CaptureComponentEntry;
inline constexpr Operation<0x01, 29, ErrorCode(ComponentReference)> UncaptureComponentEntry;

/// What SetDefaultComponentEntry makes the component first of.
inline constexpr std::int16_t defaultForAnyManufacturer = 2;
inline constexpr std::int16_t defaultForAnySubtype = 4;
inline constexpr Operation<0x01, 30, ErrorCode(ComponentReference, std::int16_t flags)>
    SetDefaultComponentEntry;

// ---- Finding -----------------------------------------------------------------------------------

inline constexpr Operation<0x01, 3, std::int32_t(const ComponentDescription*)>
    CountMatchingComponents;
/// The next match behind a component, or the first for 0; 0 when there is none.
inline constexpr Operation<
    0x01, 4, ComponentReference(ComponentReference after, const ComponentDescription*)>
    FindNextMatchingComponent;
/// The flags mask receives the component's reference. Handles that are given are filled.
inline constexpr Operation<0x01, 5,
                           ErrorCode(ComponentReference, ComponentDescription*, Handle name,
                                     Handle info, Handle icon)>
    GetComponentDescription;
inline constexpr Operation<0x01, 40,
                           ErrorCode(ComponentReference, Handle name, Handle info, Handle icon)>
    LoadComponentInfoTexts;

/// Counters that move whenever a component, or one of the type, comes or goes.
inline constexpr Operation<0x01, 6, std::uint32_t()> GetRegistryChangeCount;
inline constexpr Operation<0x01, 44, std::uint32_t(FourCharacterCode type)> LookUpRegistryPair;

/// The component that an alias stands for, or 0.
inline constexpr Operation<0x01, 32, ComponentReference(ComponentReference)> ResolveAliasTarget;

// ---- Instances ---------------------------------------------------------------------------------

inline constexpr Operation<0x01, 7, InstanceReference(ComponentReference)> OpenComponentInstance;
/// Answers a manager's error or what the component answered to its open request.
inline constexpr Operation<0x01, 45, std::int32_t(ComponentReference, InstanceReference*)>
    OpenComponentInstanceWithError;
/// The first component of the description that opens.
inline constexpr Operation<0x01, 33,
                           InstanceReference(FourCharacterCode type, FourCharacterCode subtype)>
    OpenFirstMatchingInstance;
inline constexpr Operation<
    0x01, 46, std::int32_t(FourCharacterCode type, FourCharacterCode subtype, InstanceReference*)>
    OpenFirstMatchingInstanceWithError;
/// Answers what the component answered to its close request.
inline constexpr Operation<0x01, 8, std::int32_t(InstanceReference)> CloseComponentInstance;

inline constexpr Operation<0x01, 10, ErrorCode(InstanceReference)> TakeInstanceError;
inline constexpr Operation<0x01, 11, void(InstanceReference, ErrorCode)> SetInstanceError;
inline constexpr Operation<0x01, 12, Word(InstanceReference)> GetInstanceStorage;
inline constexpr Operation<0x01, 13, void(InstanceReference, Word)> SetInstanceStorage;
inline constexpr Operation<0x01, 14, Word(InstanceReference)> GetInstanceWord;
inline constexpr Operation<0x01, 15, void(InstanceReference, Word)> SetInstanceWord;
inline constexpr Operation<0x01, 16, Word(ComponentReference)> GetComponentRecordWord;
inline constexpr Operation<0x01, 17, void(ComponentReference, Word)> SetComponentRecordWord;
inline constexpr Operation<0x01, 19, std::int32_t(ComponentReference)> GetComponentOpenCount;

/// Closes its instance when it goes out of scope.
class OwnedInstance {
 public:
  OwnedInstance() = default;
  explicit OwnedInstance(InstanceReference instance) : instance_(instance) {}
  OwnedInstance(OwnedInstance&& other) noexcept : instance_(std::exchange(other.instance_, 0)) {}
  OwnedInstance& operator=(OwnedInstance&& other) noexcept {
    std::swap(instance_, other.instance_);
    return *this;
  }
  ~OwnedInstance() {
    if (instance_ != 0) CloseComponentInstance(instance_);
  }
  operator InstanceReference() const { return instance_; }

 private:
  InstanceReference instance_ = 0;
};

// ---- A component's own file --------------------------------------------------------------------

/// Opens the resource file that describes the component; -1 when it can't be opened.
inline constexpr Operation<0x01, 21, std::int16_t(ComponentReference)> OpenComponentFileRef;
inline constexpr Operation<0x01, 47, ErrorCode(ComponentReference, std::int16_t* file)>
    OpenComponentFileRefWithError;
/// The alias's own file, not its target's.
inline constexpr Operation<0x01, 31, ErrorCode(ComponentReference, std::int16_t* file)>
    OpenComponentResourceFileEntry;
inline constexpr Operation<0x01, 24, ErrorCode(std::int16_t file)> CloseComponentFileRef;

/// A copy of one of its resources, which belongs to the caller.
inline constexpr Operation<
    0x01, 53, ErrorCode(ComponentReference, FourCharacterCode type, std::int16_t id, Handle*)>
    GetComponentResourceHandle;
/// A string of one of its 'STR#' resources; empty when the list has no such string.
inline constexpr Operation<
    0x01, 54, ErrorCode(ComponentReference, CountedText, std::int16_t listId, std::int16_t index)>
    GetComponentIndexedString;

// ---- For system software -----------------------------------------------------------------------

/// Where a component's code is named.
struct ComponentCodeSpec {
  FourCharacterCode type;
  std::int16_t id;
};

inline constexpr Operation<0x01, 23, void(Word*)> InitComponentManager;
inline constexpr Operation<0x01, 25, std::int32_t()> GetComponentManagerVersion;
inline constexpr Operation<0x01, 35, ComponentRecord*(ComponentReference)>
    ResolveComponentReference;
inline constexpr Operation<0x01, 37, ComponentInstanceRecord*(InstanceReference)>
    InstanceSlotFromReference;
inline constexpr Operation<0x01, 38, ErrorCode(std::int16_t count)> GrowInstanceTable;
inline constexpr Operation<0x01, 39, ErrorCode(std::int16_t count)> GrowComponentTable;
inline constexpr Operation<0x01, 41, ErrorCode(Word, Word*)> UnsupportedReturnsMemFull;
inline constexpr Operation<0x01, 43,
                           std::int16_t(Handle resource, ComponentDescription*, ComponentCodeSpec*)>
    GetComponentPlatformEntry;
inline constexpr Operation<0x01, 49, void(Word)> SetManagerGlobalWord;
inline constexpr Operation<0x01, 50, Word()> GetManagerGlobalWord;
inline constexpr Operation<
    0x01, 51, ErrorCode(ComponentReference, ComponentRecord**, ComponentRoutine*, Word*)>
    LoadComponentCode;
inline constexpr Operation<0x01, 52, ErrorCode(ComponentReference)> ReleaseComponentCode;

}  // namespace lumenfold
