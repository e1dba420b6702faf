/*
 * Builds tween descriptions as atoms, starts tweens from them and compares the bytes they yield at
 * chosen times. Descriptions mostly go in through stored, in big-endian order, while results and
 * the sequence and interpolator atoms use native order. The fixture owns one atom container and
 * one tween: a test fills the container, calls start, which replaces the former tween, and then
 * asks valueAt. Sequences, interpolators, shapes and types handled by a component each have a
 * test.
 */
#include <gtest/gtest.h>
#include <lumenfold/regions.h>
#include <lumenfold/tweens.h>

#include "support/handles.h"
#include "support/stand_ins.h"

namespace lumenfold {
namespace {

template <typename Number>
std::string native(std::initializer_list<Number> numbers) {
  return {reinterpret_cast<const char*>(numbers.begin()), numbers.size() * sizeof(Number)};
}
template <typename Number>
std::string stored(std::initializer_list<Number> numbers) {
  std::string bytes = native(numbers);
  // Reverses each number by itself, which gives big-endian bytes on a little-endian machine: the
  // shorts 10 and -10 become 00 0A FF F6.
  for (auto each = bytes.begin(); each != bytes.end(); each += sizeof(Number))
    std::reverse(each, each + sizeof(Number));
  return bytes;
}

class Tweens : public testing::Test {
 protected:
  Tweens() { AtomContainerNew(&atoms); }
  ~Tweens() override {
    TweenDispose(tween);
    AtomContainerDispose(atoms);
  }

  // An id of 0 lets the container choose a free one, starting from 1, so the second atom of a type
  // under the same parent gets id 2.
  AtomReference add(AtomReference parent, FourCharacterCode type, const std::string& data = "",
                    AtomId id = 0) {
    AtomReference made = 0;
    EXPECT_EQ(AtomInsertChild(atoms, parent, type, id, 0, data.size(), data.data(), &made), 0);
    return made;
  }
  // Returns the atom it was given, so that a call to add can be nested inside and the result kept
  // for further children.
  AtomReference describe(AtomReference atom, std::uint32_t type, const std::string& data) {
    add(atom, "twnt"_4cc, stored({type}));
    add(atom, "data"_4cc, data);
    return atom;
  }
  ErrorCode start(TimeValue duration) {
    TweenDispose(tween);
    return TweenNew(&tween, atoms, rootAtom, duration);
  }
  // The handle starts empty and the size at -1, so the evaluation has to set both, and they must
  // agree.
  std::string valueAt(TimeValue time) {
    const Handle value = AllocateHandle(0);
    std::int32_t size = -1;
    EXPECT_EQ(TweenEvaluate(tween, time, value, &size, nullptr, nullptr), 0);
    const std::string bytes = contentsOf(value);
    DestroyHandle(value);
    EXPECT_EQ(size, std::ssize(bytes));
    return bytes;
  }

  AtomContainer atoms = nullptr;
  Tween* tween = nullptr;
};

TEST_F(Tweens, EachTypeAtAQuarter) {
  using S = std::int16_t;
  using U = std::uint16_t;
  // The graphics mode keeps its first number, 32, and blends just the colour. The long integers
  // lie 4'000'000'000 apart, more than 32 bits with a sign can hold, so their difference needs a
  // wider type.
  const std::tuple<std::uint32_t, std::string, std::string> cases[] = {
      {tweenType::shortInteger, stored<S>({10, -10}), native<S>({5})},
      {tweenType::longInteger, stored({-2'000'000'000, 2'000'000'000}), native({-1'000'000'000})},
      {tweenType::rectangle, stored<S>({0, 4, 8, 12, 40, 4, 0, 16}), native<S>({10, 4, 6, 13})},
      {tweenType::color, stored<U>({0, 65535, 8, 60000, 3, 8}), native<U>({15000, 49152, 8})},
      {tweenType::graphicsMode, stored<U>({0, 32, 0, 0, 0, 0, 64, 4, 8, 12}),
       native({32}) + native<U>({1, 2, 3})},
      {tweenType::singleFloat, stored({1.f, 2.f}), native({1.25f})},
      {tweenType::doubleFloat, stored({-1., 1.}), native({-.5})},
      {tweenType::fixedPoint, stored({0, 4, fixedOne, 8}), native({fixedOne / 4, 5})},
  };
  for (const auto& [type, data, expected] : cases) {
    SCOPED_TRACE(type);
    // Otherwise the type and data atoms of the former case would still be there and come first.
    AtomRemoveChildren(atoms, rootAtom);
    describe(rootAtom, type, data);
    ASSERT_EQ(start(100), 0);
    EXPECT_EQ(valueAt(25), expected);

    AtomRemoveChildren(atoms, rootAtom);
    // One byte less no longer makes two whole values, so the tween is refused.
    describe(rootAtom, type, data.substr(1));
    EXPECT_EQ(start(100), -50);
  }
}

TEST_F(Tweens, TheSpanIsStoredOrGivenAndFractionsAreCoarse) {
  describe(rootAtom, tweenType::fixed, stored({0, fixedOne}));
  add(rootAtom, "twst"_4cc, stored({10}));
  ASSERT_EQ(start(0), 0);
  // With neither a stored nor a given duration the value jumps from first to last at the start
  // time, 10.
  EXPECT_EQ(valueAt(9), native({0}));
  EXPECT_EQ(valueAt(10), native({fixedOne}));
  ASSERT_EQ(start(3), 0);
  // One third would be 0x5555, but the fraction is cut to 4096ths: 1365 of them, times 16, is
  // 0x5550.
  EXPECT_EQ(valueAt(11), native({0x5550}));
}

TEST_F(Tweens, WholeNumbersStayNearTheStraightLine) {
  for (const auto& [first, last] : {std::pair(10, -10), {-7, 100'000}, {INT32_MAX, INT32_MIN}}) {
    AtomRemoveChildren(atoms, rootAtom);
    describe(rootAtom, tweenType::longInteger, stored({first, last}));
    // Computed as a double, because INT32_MIN - INT32_MAX overflows an int.
    const double span = 1.0 * last - first;
    for (const TimeValue duration : {7, 601, 2'000'000'011}) {
      ASSERT_EQ(start(duration), 0);
      // The added 1 keeps the step above zero for short durations: 7 is tried at every time, 601
      // at every fourth.
      for (std::int64_t time = 0; time <= duration; time += duration / 200 + 1) {
        std::int32_t value = 0;
        std::memcpy(&value, valueAt(time).data(), sizeof value);
        // Allows one step of the coarse fraction, a 4096th of the span, and 1 for rounding.
        ASSERT_NEAR(value, first + span * time / duration, std::abs(span) / 4096 + 1) << time;
      }
    }
  }
}

TEST_F(Tweens, SegmentsTakeOverInBothDirections) {
  // The three numbers are the fraction at which the segment ends, the id of its tween and the id
  // of the data atom it uses.
  add(rootAtom, "seqe"_4cc, native({fixedOne / 4, 7, 1}));
  add(rootAtom, "seqe"_4cc, native({fixedOne, 7, 2}));
  add(describe(add(rootAtom, "twen"_4cc, "", 7), tweenType::longInteger, stored({0, 100})),
      "data"_4cc, stored({1000, 4000}));
  ASSERT_EQ(start(80), 0);
  // Of 80, the first segment takes 0 to 20 and the second 20 to 80. Time 50 is halfway through the
  // second, so 2500; time 20 still belongs to the first; and 99 is held at the end value.
  for (const auto& [time, value] : {std::pair(10, 50), {50, 2500}, {20, 100}, {99, 4000}, {0, 0}})
    EXPECT_EQ(valueAt(time), native({value})) << time;
}

TEST_F(Tweens, ASequenceHasASpanOfItsOwn) {
  for (const AtomId id : {1, 2}) {
    add(rootAtom, "seqe"_4cc, native({id * fixedOne / 2, id, 1}));
    const AtomReference tween =
        describe(add(rootAtom, "twen"_4cc, "", id), tweenType::longInteger, stored({0, id * 100}));
    // These durations have no effect inside a sequence: the results below follow from the
    // segment's share of the whole span.
    add(tween, "twdu"_4cc, stored({5}));
  }
  add(rootAtom, "twst"_4cc, stored({10}));
  add(rootAtom, "twdu"_4cc, stored({80}));
  ASSERT_EQ(start(0), 0);
  // The span is 10 to 90 and each segment has 40 of it, so 30 and 70 are the two midpoints. The
  // duration given below, 160, overrides the stored 80 and moves them to 50 and 130.
  for (const auto& [time, value] : {std::pair(30, 50), {70, 100}, {30, 50}, {90, 200}})
    EXPECT_EQ(valueAt(time), native({value})) << time;
  ASSERT_EQ(start(160), 0);
  for (const auto& [time, value] : {std::pair(50, 50), {130, 100}, {50, 50}})
    EXPECT_EQ(valueAt(time), native({value})) << time;
}

TEST_F(Tweens, ASegmentThatCannotBeSetUpLeavesTheOneBeforeInCharge) {
  add(rootAtom, "seqe"_4cc, native({fixedOne / 2, 7, 1}));
  add(rootAtom, "seqe"_4cc, native({fixedOne, 8, 1}));
  describe(add(rootAtom, "twen"_4cc, "", 7), tweenType::longInteger, stored({5, 5}));
  const AtomReference second =
      describe(add(rootAtom, "twen"_4cc, "", 8), tweenType::longInteger, stored({9, 9}));
  add(second, "intr"_4cc, native({99}));  // which isn't there
  ASSERT_EQ(start(80), 0);
  // Time 60 falls in the second segment, whose interpolator is missing, so the first one's value
  // stays instead of 9.
  EXPECT_EQ(valueAt(60), native({5}));
}

TEST_F(Tweens, AnInterpolatorTurnsTimeRound) {
  describe(rootAtom, tweenType::longInteger, stored({0, 800}));
  add(rootAtom, "intr"_4cc, native({5}));
  // The interpolator is named by id 5, and no such tween exists yet.
  EXPECT_EQ(start(80), -50);
  const AtomReference inner =
      describe(add(rootAtom, "twen"_4cc, "", 5), tweenType::longInteger, stored({26, 10}));
  add(inner, "omin"_4cc, native({10}));
  add(inner, "omax"_4cc, native({26}));
  ASSERT_EQ(start(80), 0);
  // At a quarter the inner tween gives 26 - 4 = 22. Between omin and omax that is (22 - 10) / 16,
  // or three quarters, and three quarters of 800 is 600.
  EXPECT_EQ(valueAt(20), native({600}));
}

TEST_F(Tweens, ShapesAreFittedIntoTheRectangle) {
  using S = std::int16_t;
  describe(rootAtom, tweenType::region, stored<S>({0, 0, 10, 10, 20, 20, 50, 50}));
  EXPECT_EQ(start(2), -2101);
  // A picture that paints its left half.
  add(rootAtom, "PICT"_4cc,
      stored<S>({0, 0, 0, 10, 10, 0x1101}) + '\x01' + stored<S>({10, 0, 0, 10, 10}) + '\x31' +
          stored<S>({0, 0, 10, 5}) + '\xFF');
  ASSERT_EQ(start(2), 0);
  // Halfway the rectangle is 10, 10, 30, 30, and the left half of it ends at column 20. The
  // leading 10 is the region's size in bytes.
  EXPECT_EQ(valueAt(1), native<S>({10, 10, 10, 30, 20}));

  // The region takes precedence over the picture, which is still there. Its top half stays a top
  // half, so it is measured against the ten by ten frame and not stretched from its own bounds.
  const AtomReference region = add(rootAtom, "qdrg"_4cc, stored<S>({10, 0, 0, 5, 10}));
  ASSERT_EQ(start(2), 0);
  EXPECT_EQ(valueAt(1), native<S>({10, 10, 10, 20, 30}));
  // The size, 16, fits the eight shorts, but the scan line has no end marker, so reading on would
  // leave the data.
  const std::string endless = stored<S>({16, 0, 0, 5, 10, 0, 0, 10});
  AtomSetData(atoms, region, endless.size(), endless.data());
  EXPECT_EQ(start(2), -50);
}

struct Tweener {
  static inline int resets = 0;
  std::int32_t reset() { return ++resets, 0; }
  // Hands the fraction itself to the value procedure as a four-byte value, so the test can read
  // what the component was given.
  std::int32_t evaluate(TweenParameters* parameters) {
    return parameters->valueProc(parameters, &parameters->preciseFraction, 4, 1, 0, 0, 0, 0);
  }
};

TEST_F(Tweens, OtherTypesGoToAComponent) {
  describe(rootAtom, "wave"_4cc, "");
  EXPECT_EQ(start(4), -2004);
  const StandIn<Tweener, Accepts<TweenerInitialize>, Answers<TweenerEvaluate, &Tweener::evaluate>,
                Answers<TweenerReset, &Tweener::reset>>
      component(tweenComponentType, "wave"_4cc);
  ASSERT_EQ(start(4), 0);
  EXPECT_EQ(valueAt(1), native({fractionOne / 4}));

  TweenParameters own{.fieldCount = 1, .reference = -7};
  const TweenValueProc answerReference = [](TweenParameters* parameters, auto...) {
    return static_cast<ErrorCode>(parameters->reference);
  };
  // The caller's procedure and parameters reach the component, and the error it returns comes back
  // as the result.
  EXPECT_EQ(TweenEvaluate(tween, 2, nullptr, nullptr, answerReference, &own), -7);
  EXPECT_EQ(own.fraction, fixedOne / 2);
  // Disposed of while the component is still registered, so that the reset can be counted; null
  // keeps the fixture from doing it again.
  TweenDispose(std::exchange(tween, nullptr));
  EXPECT_EQ(Tweener::resets, 1);
}

}  // namespace
}  // namespace lumenfold
