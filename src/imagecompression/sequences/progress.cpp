/*
 * Passes a codec's progress on to the caller's procedure, holding back what comes too early or too
 * often. A `ProgressRelayScope` gives the codec a record that points into the scope, so it must
 * outlive the codec's work. Updates run through `progressRelay` and `relayUpdate` to `tellClient`,
 * and the scope's end closes what was opened. An error from the caller is kept in the relay, and
 * from then on the codec hears only that it is cancelled. `ChosenProgress` puts a dialog of the
 * library in place of the markers for default progress.
 */
#include "imagecompression/sequences/progress.h"

#include <lumenfold/os_utilities.h>
#include <lumenfold/progress_dialog.h>

#include "drawing/ports/devices.h"
#include "drawing/ports/ports.h"
#include "frame/math/fixed_math.h"
#include "frame/operations.h"
#include "imagecompression/manager.h"

namespace lumenfold {
namespace {

// ---- The relay ---------------------------------------------------------------------------------

ErrorCode cancel(ProgressRelayRecord& relay, ErrorCode reason) {
  // The client's own error stays here for whoever began the operation, while the codec gets
  // `codecCancelledError` whatever the reason.
  relay.relayResult = reason;
  relay.relayFlags |= relayFlag::cancelled;
  return codecCancelledError;
}

ErrorCode tellClient(ProgressRelayRecord& relay, ProgressMessage message, FixedPoint fraction) {
  const CurrentPortScope scope;
  // The codec may have changed the port and device while drawing, so the client gets those that
  // were current when the scope began.
  setThreadCurrentPort(relay.relayPort);
  setThreadCurrentDevice(relay.relayDevice);
  // Taken before the call, so time spent in the client's procedure counts towards the next
  // interval.
  relay.lastTick = GetTickCount60();
  const ProgressProcRecord& client = *relay.clientProgress;
  const ErrorCode answer = client.procedure(message, fraction, client.refcon);
  return answer != noError ? cancel(relay, answer) : noError;
}

/// Work that is over in two seconds, or half done by then, shows no progress.
ErrorCode relayUpdate(ProgressRelayRecord& relay, FixedPoint fraction) {
  const bool everyUpdate = relay.relayFlags & relayFlag::everyUpdate;
  const bool banded = relay.relayFlags & relayFlag::banded;
  // Unsigned, so the difference holds when the counter wraps: from 0xFFFFFFF0 to 0x10 is 32 ticks.
  const std::uint32_t ticks = GetTickCount60() - relay.lastTick;
  if (banded) fraction = multiplyFixed(fraction, relay.bandScale);
  if (!(relay.relayFlags & relayFlag::opened)) {
    if ((ticks <= ticksBeforeOpening && !everyUpdate) || fraction >= fixedOne / 2) return noError;
    // Set before the client is told, so that the scope closes the progress even if the client
    // cancels on opening.
    relay.relayFlags |= relayFlag::opened;
    const ErrorCode error = tellClient(relay, progressOpen, 0);
    if (error != noError || everyUpdate) return error;
  } else if (ticks < ticksBetweenUpdates && !everyUpdate) {
    return noError;
  }
  // With a band scale of 0.25 and a base of 0.5, a codec that is half through its band gives
  // 0.125, and the client sees 0.625.
  if (banded) relay.currentFraction = fraction = wrappingAdd(relay.bandBase, fraction);
  return tellClient(relay, progressUpdate, std::clamp(fraction, 0, fixedOne));
}

ErrorCode progressRelay(std::int16_t message, FixedPoint fraction, Word refcon) {
  auto& relay = *fromWord<ProgressRelayRecord*>(refcon);
  if (relay.relayResult != noError) return codecCancelledError;
  if (imageManager.aborting) return cancel(relay, codecCancelledError);
  if (message == progressUpdate) return relayUpdate(relay, fraction);
  // A codec opens and closes its progress for each band. The client hears nothing of that; the
  // close only moves the base to where the next band starts.
  if (message == progressClose && (relay.relayFlags & relayFlag::banded))
    relay.bandBase = relay.currentFraction;
  return noError;
}

// ---- The library's own dialog ------------------------------------------------------------------

ErrorCode defaultProgressProc(std::int16_t message, FixedPoint fraction, Word refcon) {
  const auto dialog = static_cast<InstanceReference>(refcon);
  if (dialog == 0) return noError;
  std::uint8_t cancelled = 0;
  if (message == progressOpen) StdProgressOpenDialog(dialog);
  if (message == progressUpdate) StdProgressUpdate(dialog, fraction, &cancelled);
  if (message == progressClose) {
    StdProgressCloseDialog(dialog);
    // The instance lasts as long as the dialog, so the record is of no use after a close.
    CloseComponentInstance(dialog);
  }
  return cancelled ? codecCancelledError : noError;
}

ProgressProcRecord* makeDefaultProgressRecord(ProgressProcRecord* record) {
  // Without a record to fill or a component to open the answer is null, which callers take as no
  // progress at all.
  const InstanceReference dialog = record ? OpenFirstMatchingInstance(progressComponentType, 0) : 0;
  if (dialog == 0) return nullptr;
  *record = {DefaultProgressProc, dialog};
  return record;
}

constexpr Implementation operations[] = {
    implements<ProgressRelay, progressRelay>(),
    implements<DefaultProgressProc, defaultProgressProc>(),
    implements<MakeDefaultProgressRecord, makeDefaultProgressRecord>(),
};
const OperationList progressOperations{operations};

}  // namespace

// `default_` is declared before `chosen_` and so is initialised first. The other way round, its
// initialiser would wipe the record just made.
ChosenProgress::ChosenProgress(const ProgressProcRecord* given)
    : chosen_(asksForDefault(given) ? MakeDefaultProgressRecord(&default_) : given) {}

// A dialog that was shown has closed its instance, whose reference then no longer resolves.
ChosenProgress::~ChosenProgress() {
  if (default_.refcon != 0) CloseComponentInstance(static_cast<InstanceReference>(default_.refcon));
}

ProgressRelayScope::ProgressRelayScope(const ProgressProcRecord* client, bool everyUpdate) {
  // The relay stays empty then: `forCodec` gives an empty record and `tell` answers `noError`.
  if (!client || !client->procedure) return;
  relay_ = {.clientProgress = client,
            .relayPort = threadCurrentPort(),
            .relayDevice = currentDevice(),
            .relayFlags = everyUpdate ? relayFlag::everyUpdate : std::uint16_t{0},
            .lastTick = GetTickCount60()};
}

ProgressRelayScope::~ProgressRelayScope() {
  if (relay_.relayFlags & relayFlag::opened) tellClient(relay_, progressClose, 0);
}

ProgressProcRecord ProgressRelayScope::forCodec() {
  if (!relay_.clientProgress) return {};
  return {ProgressRelay, toWord(&relay_)};
}

ErrorCode ProgressRelayScope::tell(ProgressMessage message, FixedPoint fraction) {
  if (!relay_.clientProgress) return noError;
  // Lets the destructor send the matching close.
  if (message == progressOpen) relay_.relayFlags |= relayFlag::opened;
  return tellClient(relay_, message, fraction);
}

void ProgressRelayScope::beginBand(int rows, int ofRows) {
  relay_.relayFlags |= relayFlag::banded;
  // In 64 bits, since 32768 rows times `fixedOne` no longer fits in 32. For 120 of 480 rows the
  // scale is 0.25. `ofRows` must not be 0.
  relay_.bandScale = static_cast<FixedPoint>(std::int64_t{rows} * fixedOne / ofRows);
}

}  // namespace lumenfold
