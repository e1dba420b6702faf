/*
 * Checks how components are registered, found, opened, called, captured and removed. Three small
 * components serve for it: an adder that keeps a sum, a doubler that hands on what it doesn't
 * answer to an adder instance of its own, and a listener that writes down the selectors it gets. A
 * component's routine receives a parameter block and the instance's storage, and a selector table
 * picks the method. The fixture registers adder and doubler before each test and destroys whatever
 * is left of their type afterwards.
 */
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <vector>

using namespace lumenfold;

namespace {

// A kind of component: it adds up numbers, and reads them from memory.
inline constexpr ComponentRequest<1, std::int32_t(std::int32_t number)> AddNumber;
inline constexpr ComponentRequest<2, std::int32_t()> GetSum;
inline constexpr ComponentRequest<3, std::int32_t(const std::int16_t* from, std::int16_t count)>
    AddNumbers;
inline constexpr ComponentRequest<300, void()> Flush;
inline constexpr ComponentRequest<301, void()> Reset;
// Stands in no table here, so that it shows what becomes of an unknown selector.
inline constexpr ComponentRequest<1700, void()> Unheard;

struct Adder {
  // What open answers; anything but 0 refuses the instance. It is static because a test has to set
  // it before there is an instance, and TearDown sets it back.
  static inline std::int32_t refusal = 0;
  // Constructed minus destroyed adders. TearDown expects 0, so an instance whose storage isn't
  // freed fails the test that left it.
  static inline int alive = 0;

  Adder() { ++alive; }
  ~Adder() { --alive; }
  std::int32_t open(InstanceReference) { return refusal; }
  std::int32_t add(std::int32_t number) { return sum += number; }
  std::int32_t addAll(const std::int16_t* from, std::int16_t count) {
    while (count-- > 0) sum += *from++;
    return sum;
  }
  std::int32_t getSum() const { return sum; }

  std::int32_t sum = 0;
};

// The table's number, 0x10002, is the answer to VersionRequest. Accepted selectors have no method,
// yet CanDoRequest answers 1 for them.
Word adder(const ComponentParamBlock* request, Word storage) {
  using Table =
      ComponentSelectorTable<Adder, 0x10002, Answers<AddNumber, &Adder::add>,
                             Answers<AddNumbers, &Adder::addAll>, Answers<GetSum, &Adder::getSum>,
                             Accepts<Flush>, Accepts<Reset>>;
  return Table::answer(request, storage);
}

// Adds doubled numbers to an adder of its own; the rest it leaves to that.
struct Doubler {
  // Without an adder to delegate to, the open fails, so an open doubler has a delegate.
  std::int32_t open(InstanceReference) {
    delegate = OwnedInstance(OpenFirstMatchingInstance("test"_4cc, "add "_4cc));
    return delegate == 0 ? noComponentError : noError;
  }
  // Owned, so the adder closes together with the doubler that opened it.
  OwnedInstance delegate;
};

// A free function can answer too; it gets the storage as its first parameter. Adding 4 puts 8 into
// the delegate's sum.
std::int32_t addDoubled(Doubler& self, std::int32_t number) {
  return AddNumber(self.delegate, 2 * number);
}

Word doubler(const ComponentParamBlock* request, Word storage) {
  using Table = ComponentSelectorTable<Doubler, 1, Answers<AddNumber, addDoubled>, Refuses<Reset>>;
  return Table::answer(request, storage);
}

// Writes down what it is asked and answers 0.
std::vector<int> heard;
// Opening and closing come through here as well, as selectors -1 and -2, and the answer 0 lets the
// open succeed.
Word listener(const ComponentParamBlock* request, Word) {
  heard.push_back(request->selector);
  return 0;
}

ComponentReference registerAs(FourCharacterCode type, FourCharacterCode subtype,
                              ComponentRoutine routine, std::int16_t options = registerGlobally,
                              std::uint32_t flags = 0) {
  const ComponentDescription description = {type, subtype, "mine"_4cc, flags};
  return RegisterComponentEntry(&description, routine, options, nullptr, nullptr, nullptr);
}

class Components : public testing::Test {
 protected:
  void SetUp() override {
    heard.clear();
    adding = registerAs("test"_4cc, "add "_4cc, adder);
    doubling = registerAs("test"_4cc, "doub"_4cc, doubler);
  }
  void TearDown() override {
    const ComponentDescription ours = {"test"_4cc};
    // Each search starts from 0 again, because the component just found is gone and can't serve as
    // the place to go on from.
    while (const ComponentReference left = FindNextMatchingComponent(0, &ours))
      EXPECT_EQ(DestroyComponentEntry(left), noError);
    EXPECT_EQ(Adder::alive, 0);
    Adder::refusal = 0;
  }
  ComponentReference adding, doubling;
};

}  // namespace

TEST_F(Components, AnswerTypedRequests) {
  const OwnedInstance first(OpenComponentInstance(adding)), second(OpenComponentInstance(adding));
  const std::int16_t numbers[] = {-5, 10, 20};
  EXPECT_EQ(AddNumber(first, -7), -7);
  // The sum goes on from the call before: -7 - 5 + 10 + 20 = 18.
  EXPECT_EQ(AddNumbers(first, numbers, 3), 18);
  EXPECT_EQ(GetSum.callUnlocked(first), 18);
  EXPECT_EQ(GetSum(second), 0);
  EXPECT_EQ(VersionRequest(first), 0x10002);
  EXPECT_EQ(CanDoRequest(first, GetSum.selector), 1);
  EXPECT_EQ(CanDoRequest(first, Flush.selector), 1);
  EXPECT_EQ(CanDoRequest(first, Unheard.selector), 0);

  const ComponentParamBlock unheard = {.selector = Unheard.selector};
  EXPECT_EQ(CallComponent(first, &unheard), badSelectorResult);
  EXPECT_EQ(GetComponentOpenCount(adding), 2);
}

TEST_F(Components, PassOnWhatTheyDontAnswer) {
  const OwnedInstance instance(OpenComponentInstance(doubling));
  EXPECT_EQ(AddNumber(instance, 4), 8);
  EXPECT_EQ(GetSum(instance), 8);  // the delegate's
  EXPECT_EQ(CanDoRequest(instance, GetSum.selector), 1);
  EXPECT_EQ(CanDoRequest(instance, Unheard.selector), 0);
  EXPECT_EQ(CanDoRequest(instance, Reset.selector), 0);  // refused, though the delegate would
}

TEST_F(Components, ClosedInstancesAnswerNoCalls) {
  const InstanceReference closed = OpenComponentInstance(adding);
  EXPECT_EQ(CloseComponentInstance(closed), noError);
  const OwnedInstance sameSlot(OpenComponentInstance(adding));
  // The low 16 bits name the slot, which the new instance has taken over. The bits above must tell
  // the two apart, or the closed reference would reach the new instance.
  EXPECT_EQ(sameSlot & 0xFFFF, closed & 0xFFFF);
  for (const InstanceReference bad : {closed, 0, -1, 0x7FFF, 0x00FF7FFF}) {
    EXPECT_EQ(GetSum(bad), badInstanceResult) << bad;
    EXPECT_EQ(CloseComponentInstance(bad), badComponentError) << bad;
    EXPECT_EQ(GetInstanceStorage(bad), 0) << bad;
  }
}

TEST_F(Components, ACallToAComponentOpensItForTheCall) {
  const ComponentReference listening = registerAs("test"_4cc, "hear"_4cc, listener);
  EXPECT_EQ(GetSum(listening), 0);
  // Open, the request itself (GetSum is 2) and close.
  EXPECT_EQ(heard, (std::vector<int>{-1, 2, -2}));
  EXPECT_EQ(GetComponentOpenCount(listening), 0);
}

TEST_F(Components, ARefusedOpenIsClosedAgain) {
  // The low 16 bits of this answer are 0, so an answer cut to 16 bits would pass for success.
  Adder::refusal = 0x10000;
  // Starts at 1 so that the 0 expected below must have been written by the call.
  InstanceReference instance = 1;
  EXPECT_EQ(OpenComponentInstanceWithError(adding, &instance), 0x10000);
  EXPECT_EQ(instance, 0);
  EXPECT_EQ(Adder::alive, 0);
  EXPECT_EQ(OpenFirstMatchingInstanceWithError("test"_4cc, "add "_4cc, &instance), 0x10000);
  EXPECT_EQ(OpenFirstMatchingInstanceWithError("none"_4cc, 0, &instance), noComponentError);
  // This succeeds only while no instance is open, so the failed opens have left none behind.
  EXPECT_EQ(UnregisterComponentEntry(adding), noError);
}

TEST_F(Components, MoreInstancesThanTheFirstTableHolds) {
  std::vector<OwnedInstance> instances;
  for (int i = 0; i < 100; ++i) instances.emplace_back(OpenComponentInstance(adding));
  // A different number for each instance, so that a mix-up while the table grows would show in the
  // sums.
  for (int i = 0; i < 100; ++i) AddNumber(instances[i], i);
  for (int i = 0; i < 100; ++i) EXPECT_EQ(GetSum(instances[i]), i);
}

TEST_F(Components, InstancesKeepTheirWords) {
  const OwnedInstance instance(OpenComponentInstance(adding));
  // An address serves as the word, since a pointer has to survive being stored there.
  const Word wide = toWord(&instance);
  SetInstanceWord(instance, wide);
  EXPECT_EQ(GetInstanceWord(instance), wide);
  SetInstanceError(instance, -50);
  EXPECT_EQ(TakeInstanceError(instance), -50);
  // Taking the error has cleared it.
  EXPECT_EQ(TakeInstanceError(instance), noError);
  SetComponentRecordWord(instance, wide);  // the component's, through its instance
  EXPECT_EQ(GetComponentRecordWord(adding), wide);
}

TEST_F(Components, EntryPointsCanSpreadTheArguments) {
  // 14 bytes are three arguments of 4 and a rest of 2. Each value has its own decimal place, so a
  // missing or doubled one can be read from the sum: 1 + 20 + 300 + 4000 = 4321.
  ComponentParamBlock request = {.parameterSize = 3 * 4 + 2, .arguments = {20, 300, 4000}};
  const auto sum = +[](Word storage, Word a, Word b, Word c) { return storage + a + b + c; };
  const auto routine = reinterpret_cast<void (*)()>(sum);
  EXPECT_EQ(callComponentFunctionWithStorage(1, &request, routine), 4321);
  // Seventeen arguments are more than it spreads, and it answers with an error.
  request.parameterSize = 17 * 4;
  EXPECT_EQ(callComponentFunctionWithStorage(1, &request, routine), badSelectorResult);
}

// ---- The registry ------------------------------------------------------------------------------

static std::vector<ComponentReference> allOf(const ComponentDescription& description) {
  std::vector<ComponentReference> found;
  // 0 starts a search, and each reference found is where the next step goes on; 0 also ends it.
  ComponentReference each = 0;
  while ((each = FindNextMatchingComponent(each, &description)) != 0) found.push_back(each);
  EXPECT_EQ(CountMatchingComponents(&description), std::ssize(found));
  return found;
}

TEST_F(Components, AreFoundInTheirOrder) {
  using References = std::vector<ComponentReference>;
  const ComponentReference newer = registerAs("test"_4cc, "add "_4cc, adder);
  const ComponentReference last =
      registerAs("test"_4cc, "aaaa"_4cc, adder, registerGlobally | registerAfterExisting, 0x11);
  const ComponentReference other = registerAs("tesu"_4cc, "aaaa"_4cc, adder);
  const ComponentReference end =
      registerAs("test"_4cc, "zzzz"_4cc, adder, registerGlobally | registerAfterExisting);
  // The newer adder stands before the older one of the same subtype. The two registered with
  // registerAfterExisting stand behind the whole type, though "aaaa" would sort before "add ".
  EXPECT_EQ(allOf({"test"_4cc}), (References{newer, adding, doubling, last, end}));
  // The last field is a mask: 0x11 & 0x30 is 0x10 and matches, while the flags of the others are
  // 0.
  EXPECT_EQ(allOf({"test"_4cc, 0, 0, 0x10, 0x30}), (References{last}));
  EXPECT_EQ(allOf({0, "aaaa"_4cc}), (References{last, other}));

  EXPECT_EQ(SetDefaultComponentEntry(adding, 0), noError);
  // With defaultForAnySubtype it passes the whole type; without it, adding above went in front of
  // newer, which has its subtype.
  EXPECT_EQ(SetDefaultComponentEntry(doubling, defaultForAnySubtype), noError);
  EXPECT_EQ(allOf({"test"_4cc}), (References{doubling, adding, newer, last, end}));
  // TearDown clears the type "test" alone, so this one has to go here.
  EXPECT_EQ(DestroyComponentEntry(other), noError);
}

TEST_F(Components, CapturedOnesAreHidden) {
  const std::uint32_t changes = GetRegistryChangeCount();
  EXPECT_EQ(CaptureComponentEntry(adding, doubling), adding);
  EXPECT_EQ(CaptureComponentEntry(adding, doubling), 0);
  EXPECT_EQ(CaptureComponentEntry(adding, 0), badComponentError);
  EXPECT_EQ(allOf({"test"_4cc}), (std::vector{doubling}));
  EXPECT_EQ(UncaptureComponentEntry(adding), noError);
  EXPECT_EQ(UncaptureComponentEntry(adding), componentNotCapturedError);
  // Two changes: the capture and the uncapture that worked. The three refused calls count for
  // nothing.
  EXPECT_EQ(GetRegistryChangeCount(), changes + 2);
}

TEST_F(Components, GoOnlyWhenNobodyUsesThem) {
  EXPECT_EQ(LookUpRegistryPair("tmp "_4cc), 0u);
  const ComponentReference gone = registerAs("tmp "_4cc, 0, adder);
  // A plain reference, because destroying the component below ends the instance.
  const InstanceReference instance = OpenComponentInstance(gone);
  EXPECT_EQ(UnregisterComponentEntry(gone), componentInUseError);
  EXPECT_EQ(DestroyComponentEntry(gone), noError);
  EXPECT_EQ(GetSum(instance), badInstanceResult);
  EXPECT_EQ(UnregisterComponentEntry(gone), badComponentError);
  // One registration and one removal have brought it from 0 to 2; the refused attempts added
  // nothing.
  EXPECT_EQ(LookUpRegistryPair("tmp "_4cc), 2u);

  // A reference doesn't come to name what takes its record.
  const ComponentReference next = registerAs("tmp "_4cc, 0, adder);
  EXPECT_NE(next, gone);
  EXPECT_EQ(ResolveComponentReference(gone), nullptr);
  EXPECT_EQ(DestroyComponentEntry(next), noError);
}

TEST_F(Components, TellWhatTheyAre) {
  Handle name = nullptr;
  const Handle out = AllocateHandle(0);
  // The first byte of such a name is its length, but 'p' says 112 where 5 letters follow. The name
  // comes back with the length 5.
  NewHandleFromBytes("pAdder", &name, 6);
  const ComponentDescription description = {"test"_4cc, "name"_4cc, "mine"_4cc, 5, 7};
  const ComponentReference named =
      RegisterComponentEntry(&description, adder, registerGlobally, name, nullptr, nullptr);
  ComponentDescription found;
  EXPECT_EQ(GetComponentDescription(named, &found, out, nullptr, nullptr), noError);
  EXPECT_EQ(found.subtype, "name"_4cc);
  EXPECT_EQ(found.flags, 5u);
  // On return this field holds the component's reference, not the mask 7 it was registered with.
  EXPECT_EQ(found.flagsMask, static_cast<std::uint32_t>(named));
  ASSERT_EQ(GetHandleLength(out), 6);
  EXPECT_EQ(std::memcmp(*out, "\5Adder", 6), 0);
  EXPECT_EQ(GetComponentDescription(named, nullptr, nullptr, nullptr, out), noError);
  EXPECT_EQ(GetHandleLength(out), 0);  // no icon
  DestroyHandle(name);
  DestroyHandle(out);
}
