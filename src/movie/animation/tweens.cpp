// From a time to a tween's fraction: through its interpolator, its span and its segments.
#include <lumenfold/fixed_math.h>

#include <tuple>

#include "frame/operations.h"
#include "frame/owned_handle.h"
#include "movie/animation/tween_values.h"
#include "storage/contained_atoms.h"

namespace lumenfold {
namespace {

// In a sequence, the tween and segment atoms are children of the root, and the data atoms are
// children of their tween.
constexpr FourCharacterCode tweenAtomType = "twen"_4cc, dataAtomType = "data"_4cc,
                            segmentAtomType = "seqe"_4cc;

std::int32_t within32Bits(std::int64_t value) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
}

// An empty span counts as completed. Other ratios are rounded down to a multiple of 1/4096: 1 of 3
// becomes 1365/4096.
FixedPoint coarseRatio(std::int64_t part, std::int64_t whole) {
  constexpr FixedPoint finestStep = fixedOne / 4096;
  return whole <= 0 ? fixedOne : DivideFixed(within32Bits(part), within32Bits(whole)) & -finestStep;
}

// Where storeValue puts a result; either member may be null.
struct ValueDestination {
  Handle value;
  std::int32_t* size;
};

ErrorCode storeValue(TweenParameters* parameters, const void* value, std::int32_t size,
                     std::int32_t, Word, Word, Word, Word) {
  const auto& to = *fromWord<const ValueDestination*>(parameters->reference);
  if (size < 0) return parameterError;
  if (to.size) *to.size = size;
  const std::span bytes(static_cast<const std::uint8_t*>(value), static_cast<std::size_t>(size));
  return to.value ? setHandleContents(to.value, bytes) : noError;
}

// Receives an interpolator's value, which must begin with a TimeValue in host order; further bytes
// are ignored.
ErrorCode storeTime(TweenParameters* parameters, const void* value, std::int32_t size, std::int32_t,
                    Word, Word, Word, Word) {
  if (size < static_cast<std::int32_t>(sizeof(TimeValue))) return parameterError;
  std::memcpy(fromWord<TimeValue*>(parameters->reference), value, sizeof(TimeValue));
  return noError;
}

}  // namespace

// One tween or a sequence of them, with an optional interpolator that is itself a Tween. start
// must succeed before evaluate, which needs the calculator. evaluate sends the time through the
// interpolator, turns it into a fraction of the span and, in a sequence, into a fraction of the
// current segment, and then lets the calculator deliver the value.
struct Tween {
 public:
  /// The depth counts the tweens whose interpolator it is.
  Tween(AtomContainer container, AtomReference root, int depth)
      : container_(container), root_(root), depth_(depth) {}

  ErrorCode start(TimeValue duration) {
    isSequence_ = childAtomAt(container_, root_, segmentAtomType, 1);
    const auto first =
        isSequence_ ? findSegment(0) : Segment{root_, childAtom(container_, root_, dataAtomType)};
    // A sequence has one calculator, chosen by the type of its first segment; moving to another
    // segment only sets it up again.
    const auto type = first ? storedNumber(first->tween, "twnt"_4cc) : std::nullopt;
    if (!type) return parameterError;
    calculator_ = calculatorOf(static_cast<std::uint32_t>(*type));
    if (!calculator_) return noHandlerComponentError;

    current_ = *first;
    // Later sources win, each only for what it holds: the tween, then the root of a sequence, then
    // the caller's duration. This has to precede setUp, which passes the duration on to the
    // interpolator.
    readSpan(current_.tween);
    if (isSequence_) readSpan(root_);
    if (duration) duration_ = duration;
    return setUp();
  }

  ErrorCode evaluate(TimeValue time, TweenParameters* parameters) {
    // reshape overwrites the time, so the steps below work with the interpolated one.
    if (const ErrorCode error = interpolator_ ? reshape(time) : noError) return error;
    const std::int64_t offset = std::int64_t{time} - start_;
    // The end is exclusive. With start 100 and duration 50, time 125 gives one half, while 150 is
    // outside and gives fixedOne. With duration 0, the tween is complete from its start on.
    const bool isInside = offset >= 0 && offset < duration_;
    FixedPoint fraction = isInside ? coarseRatio(offset, duration_) : offset < 0 ? 0 : fixedOne;
    if (parameters->fieldCount > 0)
      parameters->preciseFraction = isInside     ? DivideFractions(within32Bits(offset), duration_)
                                    : offset < 0 ? 0
                                                 : fractionOne;

    if (isSequence_) {
      // A segment excludes its start and includes its end, in step with findSegment. Fraction 0 is
      // not above a start of 0, so it searches again, and moveTo leaves early if the data is the
      // same.
      if (fraction <= current_.start || fraction > current_.end) moveTo(fraction);
      // In a segment from 1/4 to 3/4, a fraction of 1/2 has covered 1/4 of a length of 1/2, which
      // is again one half.
      fraction = coarseRatio(std::int64_t{fraction} - current_.start,
                             std::int64_t{current_.end} - current_.start);
    }
    parameters->container = container_;
    parameters->tweenAtom = current_.tween;
    parameters->dataAtom = current_.data;
    parameters->fraction = fraction;
    return calculator_->deliver(parameters);
  }

 private:
  struct Segment {
    AtomReference tween, data;
    FixedPoint start = 0, end = fixedOne;
  };

  std::optional<std::int32_t> storedNumber(AtomReference parent, FourCharacterCode type) const {
    return storedNumberOfAtom(container_, childAtom(container_, parent, type));
  }

  // What the tween does not store keeps its present value.
  void readSpan(AtomReference tween) {
    start_ = storedNumber(tween, "twst"_4cc).value_or(start_);
    duration_ = storedNumber(tween, "twdu"_4cc).value_or(duration_);
  }

  ErrorCode setUp() {
    const ErrorCode error = calculator_->setUp(container_, current_.tween, current_.data);
    return error ? error : chooseInterpolator();
  }

  // ---- Sequences

  std::optional<Segment> findSegment(FixedPoint fraction) const {
    FixedPoint start = 0;
    const std::int32_t count = AtomCountChildrenOfType(container_, root_, segmentAtomType);
    for (std::int32_t index = 1; index <= count; ++index) {
      const auto entry = valueOfAtom<TweenSegment>(
          container_, childAtomAt(container_, root_, segmentAtomType, index));
      if (!entry) break;
      // A fraction equal to an end still belongs to the segment that ends there. With ends at 1/4,
      // 3/4 and 1, a fraction of 1/2 passes over the first and gets the second, which starts at
      // 1/4. This relies on ends that ascend in stored order.
      if (entry->end < fraction) {
        start = entry->end;
        continue;
      }
      const AtomReference tween = childAtom(container_, root_, tweenAtomType, entry->tween);
      const AtomReference data =
          tween ? childAtom(container_, tween, dataAtomType, entry->data) : 0;
      if (!data) break;
      return Segment{tween, data, start, entry->end};
    }
    return {};
  }

  /// Stays with the current segment when there is no other that can be set up.
  void moveTo(FixedPoint fraction) {
    const std::optional<Segment> next = findSegment(fraction);
    if (!next) return;
    const std::tuple before(current_, start_, duration_);
    const Segment left = std::exchange(current_, *next);
    // With the same data, the new limits are already in place and the calculator and interpolator
    // still fit.
    if (left.data == current_.data) return;
    const bool hasOwnSpan = storedNumber(root_, "twdu"_4cc).has_value();
    if (left.tween != current_.tween && !hasOwnSpan) readSpan(current_.tween);
    if (setUp() == noError) return;
    // The failed attempt may have changed the calculator's data or dropped the interpolator, so
    // the old segment has to be set up again as well.
    std::tie(current_, start_, duration_) = before;
    setUp();
  }

  // ---- Interpolators

  ErrorCode chooseInterpolator() {
    constexpr int deepestNesting = 32;  // search links can lead in a circle
    interpolator_.reset();
    AtomId dataId = 1;
    FourCharacterCode type = 0;
    if (current_.data) AtomGetTypeAndId(container_, current_.data, &type, &dataId);
    // The link bears the ID of the data atom it is for, or 1 if there is none, so data atoms of
    // one tween can have different interpolators.
    const AtomReference link = childAtom(container_, current_.tween, "intr"_4cc, dataId);
    if (!link) return noError;
    const std::optional<AtomId> id = valueOfAtom<AtomId>(container_, link);
    const AtomReference atom = id ? childAtom(container_, root_, tweenAtomType, *id) : 0;
    // The caller's tween has depth 0, so a chain can hold 32 interpolators. A longer one fails as
    // a whole, since each start passes the error on.
    if (!atom || depth_ == deepestNesting) return parameterError;

    const auto limit = [&](FourCharacterCode which) {
      return valueOfAtom<std::int32_t>(container_, childAtomAt(container_, atom, which, 1));
    };
    const std::optional<std::int32_t> maximum = limit("omax"_4cc);
    minimum_ = limit("omin"_4cc).value_or(0);
    // Values from 0 to 100 over a duration of 600 give a scale of 6, with which reshape turns 50
    // into time 300.
    scale_ = maximum ? DivideFixed(duration_, within32Bits(std::int64_t{*maximum} - minimum_)) : 0;

    auto made = std::make_unique<Tween>(container_, atom, depth_ + 1);
    // The interpolator runs over this tween's duration, which overrides its own stored one unless
    // it is 0.
    if (const ErrorCode error = made->start(duration_)) return error;
    interpolator_ = std::move(made);
    return noError;
  }

  ErrorCode reshape(TimeValue& time) {
    TweenParameters parameters{};
    parameters.fieldCount = 1;
    parameters.valueProc = storeTime;
    // storeTime writes straight over this time; the interpolator's evaluate works on its own copy.
    parameters.reference = toWord(&time);
    const ErrorCode error = interpolator_->evaluate(time, &parameters);
    if (scale_) time = within32Bits((std::int64_t{time} - minimum_) * scale_ / fixedOne);
    return error;
  }

  const AtomContainer container_;
  const AtomReference root_;
  const int depth_;
  bool isSequence_ = false;
  Segment current_{};
  TimeValue start_ = 0, duration_ = 0;
  std::unique_ptr<TweenCalculator> calculator_;

  std::unique_ptr<Tween> interpolator_;
  std::int32_t minimum_ = 0;  // of its values
  FixedPoint scale_ = 0;      // from these to times; 0: they are times
};

namespace {

ErrorCode newTween(Tween** out, AtomContainer container, AtomReference atom, TimeValue duration) {
  // Cleared first, so that a later failure leaves the caller with null. After success the caller
  // owns the tween until disposeTween.
  if (out) *out = nullptr;
  if (!out || !container) return parameterError;
  auto tween = std::make_unique<Tween>(container, atom, 0);
  if (const ErrorCode error = tween->start(duration)) return error;
  *out = tween.release();
  return noError;
}

ErrorCode evaluateTween(Tween* tween, TimeValue time, Handle value, std::int32_t* size,
                        TweenValueProc procedure, TweenParameters* parameters) {
  if (!tween) return parameterError;
  // Emptied before the evaluation, so that a failure there leaves no former value behind.
  if (value) setHandleLength(value, 0);
  TweenParameters own{};
  own.fieldCount = 1;
  if (!parameters) parameters = &own;
  parameters->valueProc = procedure ? procedure : storeValue;
  if (procedure) return tween->evaluate(time, parameters);

  const ValueDestination destination{value, size};
  // storeValue finds its destination through the reference, which is borrowed for the call and put
  // back because the destination ends with this function. A procedure of the caller's has already
  // been served above with the reference untouched.
  const Word reference = std::exchange(parameters->reference, toWord(&destination));
  const ErrorCode error = tween->evaluate(time, parameters);
  parameters->reference = reference;
  return error;
}

ErrorCode disposeTween(Tween* tween) {
  if (!tween) return parameterError;
  // Takes the calculator and the whole chain of interpolators with it.
  delete tween;
  return noError;
}

constexpr Implementation operations[] = {
    implements<TweenNew, newTween>(),
    implements<TweenEvaluate, evaluateTween>(),
    implements<TweenDispose, disposeTween>(),
};
const OperationList tweenOperations{operations};

}  // namespace
}  // namespace lumenfold
