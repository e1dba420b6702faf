// Memory that a codec lends to a sequence's client, or for the buffer of its parent.

#include "frame/operations.h"
#include "imagecompression/frames/intermediate_buffers.h"
#include "imagecompression/registry/codec_choice.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

ErrorCode newCodecMemory(Sequence& sequence, void** out, std::int32_t size, std::int32_t pool,
                         MemoryNoticeProc notice, Word refcon) {
  if (!out || !notice) return parameterError;
  const InstanceReference codec = sequence.codecInstance;
  // Asked first, so that a codec without this request yields `codecUnsupportedError` and no record
  // is made.
  if (codec == 0 || CanDoRequest(codec, CodecNewMemory.selector) <= 0) return codecUnsupportedError;
  // The codec gets the record's address before the call has succeeded, so the record is built in a
  // list of its own. Splicing moves the node without changing that address, and on an error the
  // record goes with the local list.
  std::list<CodecMemoryRecord> added(1);
  CodecMemoryRecord& record = added.front();
  if (const ErrorCode error =
          errorOf(CodecNewMemory(codec, out, size, pool, CodecMemoryNotice, toWord(&record))))
    return error;
  record = {*out, codec, notice, refcon};
  sequence.codecMemory.splice(sequence.codecMemory.begin(), added);
  return noError;
}

ErrorCode disposeCodecMemory(Sequence& sequence, void* memory) {
  const auto record = std::ranges::find(sequence.codecMemory, memory, &CodecMemoryRecord::memory);
  if (!memory || record == sequence.codecMemory.end()) return parameterError;
  // The client may dispose of the block from inside its notice. `takeBack` still uses the record
  // then and removes it afterwards.
  if (record->inNotice) return noError;
  const InstanceReference codec = record->codec;
  sequence.codecMemory.erase(record);
  // A codec of 0 marks a block that the codec has taken back itself: only the record is dropped.
  return codec != 0 ? errorOf(CodecDisposeMemory(codec, memory)) : noError;
}

/// Its chain stays until the next frame: that is whose codec is calling.
void giveUpBufferIn(const void* memory, Sequence& parent) {
  IntermediateBuffer& buffer = parent.buffer;
  if (!buffer.world || buffer.maker != 0 || (*buffer.world->color.map)->base != memory) return;
  // Frames still under way may use these pixels, so they end before the world goes.
  finishFrames(parent);
  DisposeOffscreenWorld(std::exchange(buffer.world, nullptr));
}

// The parent stops using the memory first, then the client is told, and the record goes last.
// `memory` is copied because the record is gone by the end.
void takeBack(Sequence& sequence, CodecMemoryRecord& record) {
  void* const memory = record.memory;
  if (const SharedSequence parent = parentOf(sequence)) giveUpBufferIn(memory, *parent);
  record.inNotice = true;
  if (record.noticeProc) record.noticeProc(memory, record.noticeRefcon);
  record.inNotice = false;
  record.codec = 0;
  disposeCodecMemory(sequence, memory);
}

// The given word is only compared with the records' addresses, so one that matches none does
// nothing. The walk ends at the match, since `takeBack` erases that node.
void codecMemoryNotice(void*, Word given) {
  for (const SharedSequence& sequence : allSequences())
    for (CodecMemoryRecord& record : sequence->codecMemory)
      if (toWord(&record) == given) return takeBack(*sequence, record);
}

constexpr Implementation operations[] = {
    implements<SequenceNewCodecMemory, onSequence<newCodecMemory>>(),
    implements<SequenceDisposeCodecMemory, onSequence<disposeCodecMemory>>(),
    implements<CodecMemoryNotice, codecMemoryNotice>(),
};
const OperationList codecMemoryOperations{operations};

}  // namespace

void returnCodecMemory(Sequence& sequence) {
  // Disposing erases from the list, so the addresses are collected before the first one goes.
  std::vector<void*> blocks;
  for (const CodecMemoryRecord& record : sequence.codecMemory) blocks.push_back(record.memory);
  for (void* block : blocks) disposeCodecMemory(sequence, block);
}

}  // namespace lumenfold
