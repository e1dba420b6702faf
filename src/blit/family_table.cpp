/*
 * Decides which loop draws a transfer or shape, and lets clients step in. Each family has a chain
 * of choosers, asked from the front until one accepts; the finish routine of that entry then stays
 * pending until runEngineFinish. All of this shares one table, so startEngineFamilies must come
 * first, and choosing for another family replaces a finish that is still pending. A separate
 * linked list holds the client records with their rectangles.
 */
#include "blit/family_table.h"

#include <lumenfold/memory.h>

#include <algorithm>
#include <vector>

#include "drawing/ports/drawing_state.h"

namespace lumenfold {
namespace {

constexpr std::int32_t refused = -1;

struct ChooserEntry {
  EngineChooser chooser;
  EngineFinish finish;
  Word clientData;
};

struct FamilyTable {
  std::vector<ChooserEntry> chains[engineFamilyCount];
  bool enabled = true;
  EngineFinish pendingFinish = nullptr;
  Word currentClientData = 0;
  bool clientAccepts = false;
  EngineClientRecord* clients = nullptr;
};
FamilyTable table;

/// The chooser of every client routine.
bool runClientChooser(EngineContext& context) {
  // Silence counts as acceptance: the routine declines by calling declineClientChoice, which
  // clears this flag. It must be set anew for each routine, or an earlier refusal would stick.
  table.clientAccepts = true;
  reinterpret_cast<EngineClientRoutine>(table.currentClientData)(context);
  return table.clientAccepts;
}

std::int32_t install(Word family, ChooserEntry entry) {
  if (!table.enabled || family < 0 || family >= engineFamilyCount) return refused;
  auto& chain = table.chains[family];
  // The newest entry goes in front and is asked first, which also keeps the built-in one last.
  chain.insert(chain.begin(), entry);
  return 0;
}

std::int32_t remove(Word family, EngineChooser chooser) {
  if (!table.enabled || family < 0 || family >= engineFamilyCount) return refused;
  auto& chain = table.chains[family];
  // The built-in chooser, the last one, stays: without it a chain would have no end.
  const auto end = chain.end() - 1;
  const auto found = std::ranges::find(chain.begin(), end, chooser, &ChooserEntry::chooser);
  if (found == end) return refused;
  chain.erase(found);
  return 0;
}

std::int32_t enableClientChoice(bool enable) {
  if (table.enabled == enable) return refused;
  table.enabled = enable;
  // While client choice is off, the built-in chooser stands in front and is asked before the
  // others. The same swap puts it back, which works because install and remove refuse to touch the
  // chains in between.
  for (auto& chain : table.chains) std::swap(chain.front(), chain.back());
  return 0;
}

Rectangle rectangleOf(Word topLeft, Word bottomRight) {
  // Each word packs one corner as a point, and the rectangle wants top, left, bottom, right.
  const auto point = [](Word packed) { return fromWord<PointVH>(packed); };
  return {point(topLeft).v, point(topLeft).h, point(bottomRight).v, point(bottomRight).h};
}

std::int32_t createClient(EngineControlBlock& block) {
  auto& words = block.words;
  // Cleared before the allocation, so that a failure leaves the caller two null results.
  words[4] = words[5] = 0;
  auto* client = static_cast<EngineClientRecord*>(AllocatePointer(sizeof(EngineClientRecord)));
  if (!client) {
    setDrawingError(GetMemoryErrorWord());
    return refused;
  }
  *client = {reinterpret_cast<ScreenWatcher>(words[0]), rectangleOf(words[2], words[3]),
             table.clients, words[1]};
  table.clients = client;
  words[4] = reinterpret_cast<Word>(&client->rectangle);
  words[5] = reinterpret_cast<Word>(client);
  return 0;
}

/// What points to a client's record; to null when there is no such record.
EngineClientRecord*& linkToClient(Word record) {
  EngineClientRecord** link = &table.clients;
  while (*link && reinterpret_cast<Word>(*link) != record) link = &(*link)->next;
  // The link itself is returned, not the record, so deleteClient can unhook the first record and a
  // later one in the same way.
  return *link;
}

std::int32_t deleteClient(EngineControlBlock& block) {
  EngineClientRecord*& link = linkToClient(block.words[5]);
  if (!link) return refused;
  EngineClientRecord* const client = link;
  link = client->next;
  DisposePointerBlock(client);
  block.words[4] = 0;
  return 0;
}

std::int32_t moveClient(const EngineControlBlock& block) {
  EngineClientRecord* const client = linkToClient(block.words[5]);
  if (!client) return refused;
  // Changed in place: the rectangle's address that createClient handed out stays good.
  client->rectangle = rectangleOf(block.words[2], block.words[3]);
  return 0;
}

}  // namespace

void startEngineFamilies(const EngineChooser (&builtIn)[engineFamilyCount]) {
  table = {};
  // One entry per chain is the least that remove and enableClientChoice can work with, since both
  // take a last entry for granted.
  for (std::size_t i = 0; i < engineFamilyCount; ++i) table.chains[i] = {{builtIn[i], nullptr, 0}};
}

void stopEngineFamilies() { table = {}; }

void callEngineFamilyChooser(EngineContext& context, EngineFamily family) {
  context.loopRoutine = nullptr;
  table.pendingFinish = nullptr;
  const auto& chain = table.chains[family];
  for (std::size_t i = 0; i < chain.size(); ++i) {
    const ChooserEntry entry = chain[i];  // a chooser may install or remove others
    // Choosers receive only the context, so runClientChooser finds its routine here. It has to be
    // set before the call.
    table.currentClientData = entry.clientData;
    if (!entry.chooser(context)) continue;
    table.pendingFinish = entry.finish;
    return;
  }
}

void runEngineFinish(std::uint32_t argument) {
  // A finish routine that answers false is called again with the same argument, until it answers
  // true or nothing is pending any more.
  while (table.pendingFinish && !table.pendingFinish(argument)) {
  }
  table.pendingFinish = nullptr;
}

void runEngineFamily(EngineContext& context, EngineFamily family) {
  callEngineFamilyChooser(context, family);
  // The loop is null unless a chooser stored one; then nothing more is drawn here.
  if (context.loopRoutine) context.loopRoutine(context);
}

void declineClientChoice() { table.clientAccepts = false; }

std::int32_t engineFamilyControl(EngineControl selector, EngineControlBlock* block) {
  // Tested before the null check below, because for this selector the block is only a flag: null
  // turns client choice off.
  if (selector == EngineControl::enableClientChoice) return enableClientChoice(block != nullptr);
  if (!block || selector > EngineControl::enableClientChoice) return refused;
  auto& words = block->words;
  switch (selector) {
    case EngineControl::version:
      words[0] = 256;
      return 0;
    case EngineControl::defaultRoutine:
      words[1] = reinterpret_cast<Word>(&declineClientChoice);
      return 0;
    case EngineControl::installRoutine:
      if (words[1] != reinterpret_cast<Word>(&declineClientChoice))
        return install(words[2], {runClientChooser, nullptr, words[1]});
      // Checked here because remove gives the same answer for a bad family as for a chain with no
      // client routine left, and the loop below takes it as the end.
      if (!table.enabled || words[2] < 0 || words[2] >= engineFamilyCount) return refused;
      while (remove(words[2], runClientChooser) == 0) {
      }
      return 0;
    case EngineControl::createClient:
      return createClient(*block);
    case EngineControl::deleteClient:
      return deleteClient(*block);
    case EngineControl::moveClient:
      return moveClient(*block);
    case EngineControl::installChooser:
      return install(words[2], {reinterpret_cast<EngineChooser>(words[0]),
                                reinterpret_cast<EngineFinish>(words[1]), 0});
    case EngineControl::removeChooser:
      return remove(words[2], reinterpret_cast<EngineChooser>(words[0]));
    default:
      return refused;
  }
}

}  // namespace lumenfold
