// The secondary sources of a sequence, and their conversion into what a codec asks for.

#include <lumenfold/codec_search.h>
#include <lumenfold/transfers.h>

#include "drawing/geometry/rectangles.h"
#include "frame/operations.h"
#include "imagecompression/sequences/reports.h"

namespace lumenfold {
namespace {

/// Null for anything but a live source.
SourceRecord* recordOf(const SecondarySource* source) {
  // Compares addresses and doesn't read through the given pointer, so it can be asked about a
  // pointer that belongs to no source.
  for (const SharedSequence& sequence : allSequences())
    for (SourceRecord& record : sequence->sources)
      if (&record == source) return &record;
  return nullptr;
}

// Looks the source up on each call and runs Routine on the record found. For an unknown pointer
// Routine doesn't run and the caller gets parameterError.
template <auto Routine, typename... Parameters>
ErrorCode onSource(SecondarySource* source, Parameters... arguments) {
  SourceRecord* record = recordOf(source);
  return record ? Routine(*record, arguments...) : parameterError;
}

// Must follow each insertion or removal: nextSource is a second chain through the same records,
// and a stale link would lead to a record that is gone. A new list counts as new data too, so both
// seeds rise. The codec isn't called here.
void noteNewList(Sequence& sequence) {
  SecondarySource* next = nullptr;
  // Going backwards, each record gets the address of the one handled before it. For A, B, C this
  // gives C null, B the address of C, and A that of B.
  for (auto each = sequence.sources.rbegin(); each != sequence.sources.rend(); ++each)
    each->nextSource = std::exchange(next, &*each);
  ++sequence.sourcesSeed;
  ++sequence.sourcesDataSeed;
}

// Without an open codec there is nobody to tell; the seeds keep the count of changes meanwhile.
// The answer is not used.
void tellCodec(Sequence& sequence) {
  std::uint32_t answer = 0;
  if (const InstanceReference codec = sequence.codecInstance)
    CodecSourceChanged(codec, sequence.sourcesSeed, sequence.sourcesDataSeed,
                       firstSourceOf(sequence), &answer);
}

// The counts rise first because tellCodec passes the data seed on.
void noteNewData(SourceRecord& source) {
  ++source.sourceChangeCount;
  ++source.sourceSequence->sourcesDataSeed;
  tellCodec(*source.sourceSequence);
}

// ---- Conversion --------------------------------------------------------------------------------

void dropConversion(SourceRecord& source) {
  // The sequences go before the world, since one draws into it and the other compresses from it.
  // The exchange clears each field before its sequence is disposed of.
  disposeSequence(std::exchange(source.convertSequence, nullptr));
  disposeSequence(std::exchange(source.recompressSequence, nullptr));
  source.convertWorld.reset();
  source.wantedDescription.reset();
  source.convertedDescription.reset();
  source.recompressBuffer = {};
  // These may point into the world or the buffer released above, so they return to the client's
  // own data and description.
  source.sourceData = source.rawData;
  source.sourceDataSize = source.rawDataSize;
  source.sourceDescription = source.rawDescription;
}

// Tests against the copy of what was asked for. convertedDescription won't do, because it is
// handed to the compressor.
bool convertsTo(const SourceRecord& source, const ImageDescription& wanted) {
  if (!source.wantedDescription) return false;
  const ImageDescription& present = **source.wantedDescription;
  return present.codecType == wanted.codecType && present.width == wanted.width &&
         present.height == wanted.height && present.depth == wanted.depth &&
         present.colorTableId == wanted.colorTableId;
}

// Needs convertWorld and wantedDescription, which beginConversion sets first.
ErrorCode beginRecompression(SourceRecord& source) {
  PixelMap** const pixels = source.convertWorld->color.map;
  const FourCharacterCode type = (*source.wantedDescription)->codecType;
  const std::int16_t depth = (*source.wantedDescription)->depth;
  std::int32_t size = 0;
  if (const ErrorCode error = EstimateMaxCompressedSize(pixels, nullptr, depth, normalQuality, type,
                                                        CodecChoiceAny, &size))
    return error;
  // Sized once for the largest frame expected, so convertData can have every frame compressed into
  // it without asking for memory.
  source.recompressBuffer.resize(static_cast<std::size_t>(size));
  // A map deeper than 8 bits holds colours rather than indexes and has no table to pass.
  ColorLookupTable** colors = (*pixels)->pixelSize <= 8 ? (*pixels)->colorTable : nullptr;
  return BeginCompressionSequence(&source.recompressSequence, pixels, nullptr, nullptr, nullptr,
                                  depth, type, CodecChoiceAny, normalQuality, 0, 1, colors, 0,
                                  source.convertedDescription.get());
}

// Builds the way from raw data to the wanted form: decode into a world, then compress again if
// needed. An error may leave it half built; convertSource then drops it.
ErrorCode beginConversion(SourceRecord& source, ImageDescription** wanted) {
  if (!isImageDescription(source.rawDescription)) return parameterError;
  DrawingPort* world = nullptr;
  if (const ErrorCode error = NewOffscreenForDescription(&world, wanted, 0)) return error;
  // Owned at once, so that the error exits below don't lose it.
  source.convertWorld.reset(world);
  // One copy stays as asked, for convertsTo; the other becomes the description given out with the
  // converted data.
  source.wantedDescription = copyOfRecord(wanted);
  source.convertedDescription = copyOfRecord(wanted);
  if (!source.wantedDescription || !source.convertedDescription) return memoryFullError;
  TransformMatrix matrix;
  // The matrix scales the whole raw image to the wanted size: 320x240 wanted as 160x120 is halved
  // both ways.
  const Rectangle from = imageRectOf(source.rawDescription), to = imageRectOf(wanted);
  SetMatrixRectToRect(&matrix, &from, &to);
  if (const ErrorCode error = StartDecompressionSequenceExtended(
          &source.convertSequence, source.rawDescription, source.rawData, source.rawDataSize, world,
          nullptr, nullptr, &matrix, ditherCopy, nullptr, 0, normalQuality, CodecChoiceAny))
    return error;
  const FourCharacterCode type = (*wanted)->codecType;
  // If the world already holds pixels in the wanted format, they are the result.
  // recompressSequence then stays null, which convertData takes as its sign to skip the second
  // step.
  const bool isPixels = type == rawCodecType || type == formatOf(**world->color.map);
  return isPixels ? noError : beginRecompression(source);
}

// Needs a conversion that beginConversion has completed.
ErrorCode convertData(SourceRecord& source) {
  if (const ErrorCode error = RunDecompressionFrame(source.convertSequence, source.rawData,
                                                    source.rawDataSize, 0, nullptr, nullptr))
    return error;
  PixelMap** const pixels = source.convertWorld->color.map;
  // The size of the plain pixels, row padding included: 50 rows of 400 bytes make 20000.
  // Compression replaces it with the size of its own result.
  std::int32_t size = (*pixels)->bytesPerRow() * heightOf((*pixels)->bounds);
  std::uint8_t* data = (*pixels)->base;
  if (source.recompressSequence) {
    data = source.recompressBuffer.data();
    if (const ErrorCode error = RunCompressionFrame(source.recompressSequence, pixels, nullptr, 0,
                                                    data, &size, nullptr, nullptr))
      return error;
  }
  // Set together, after both steps have succeeded, so data, size and description belong to each
  // other.
  source.sourceData = data;
  source.sourceDataSize = size;
  source.sourceDescription = source.convertedDescription.get();
  return noError;
}

// The client's own routine comes first, and its success ends the matter. On any other answer the
// raw data are converted here, with the present conversion reused for as long as the same form is
// wanted.
ErrorCode convertSource(SourceRecord& source, Word word, ImageDescription** wanted, Word first,
                        Word second, Word third) {
  if (!isImageDescription(wanted)) return parameterError;
  if (source.clientConvertProc && source.clientConvertProc(source.clientConvertRefcon, word, wanted,
                                                           first, second, third) == noError)
    return noError;
  if (!source.rawData) return parameterError;
  if (!convertsTo(source, **wanted)) {
    dropConversion(source);
    if (const ErrorCode error = beginConversion(source, wanted)) {
      // wantedDescription may be set already. If it stayed, convertsTo would take the half-built
      // conversion for a finished one next time.
      dropConversion(source);
      return error;
    }
  }
  return convertData(source);
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode newSource(Sequence& sequence, SecondarySource** out, FourCharacterCode type,
                    std::int32_t index, ImageDescription** description, SourceConvertProc convert,
                    Word refcon) {
  constexpr std::uint32_t sourceTag = 64;
  if (!out || type == 0) return parameterError;
  // The newest source stands in front. Nothing refuses a second one of the same type and index,
  // and findSource then meets the newer first.
  SourceRecord& source = sequence.sources.emplace_front();
  source.sourceTag = sourceTag;
  source.sourceSequence = &sequence;
  // The source's address is also its refcon, by which ConvertSourceImageProc gets back to this
  // record.
  source.sourceSelf = source.sourceDataRefcon = *out = &source;
  source.sourceType = type;
  source.sourceIndex = index;
  source.sourceDescription = source.rawDescription = description;
  source.sourceChangeCount = 1;
  // Codecs get this routine in place of the client's, which is kept aside for convertSource to try
  // first.
  source.sourceDataProc = ConvertSourceImageProc;
  source.clientConvertProc = convert;
  source.clientConvertRefcon = refcon;
  noteNewList(sequence);
  return noError;
}

ErrorCode disposeSource(SourceRecord& source) {
  // Fetched before the removal, because the record and its fields are gone after remove_if.
  Sequence& sequence = *source.sourceSequence;
  dropConversion(source);
  sequence.sources.remove_if([&](const SourceRecord& each) { return &each == &source; });
  noteNewList(sequence);
  return noError;
}

// Finding nothing is no error: out becomes null.
ErrorCode findSource(Sequence& sequence, SecondarySource** out, FourCharacterCode type,
                     std::int32_t index) {
  if (!out || type == 0) return parameterError;
  const auto found = std::ranges::find_if(sequence.sources, [&](const SourceRecord& each) {
    return each.sourceType == type && each.sourceIndex == index;
  });
  *out = found != sequence.sources.end() ? &*found : nullptr;
  return noError;
}

ErrorCode setData(SourceRecord& source, const void* data, std::int32_t size) {
  source.rawData = static_cast<const std::uint8_t*>(data);
  source.rawDataSize = size;
  // With a conversion running, codecs expect the converted form, so new data are converted at once
  // rather than passed on raw.
  if (!source.convertSequence) {
    source.sourceData = source.rawData;
    source.sourceDataSize = size;
  } else if (data) {
    // Leaves before the seeds rise, so the codec isn't told of data that couldn't be converted.
    if (const ErrorCode error = convertData(source)) return error;
  }
  // Data and an attached input exclude each other; attachInput clears the data in turn.
  source.sourceInput = nullptr;
  noteNewData(source);
  return noError;
}

// For data changed in place. With an input attached the client has no data of its own to announce.
ErrorCode markChanged(SourceRecord& source) {
  if (source.sourceInput) return parameterError;
  noteNewData(source);
  return noError;
}

ErrorCode attachInput(SourceRecord& source, void* input) {
  if (!input && !source.sourceInput) return noError;
  // Frames under way are flushed before one input replaces another. A first input, the same one
  // again or a removal needs no flush.
  if (input && source.sourceInput && input != source.sourceInput)
    flushSequence(*source.sourceSequence);
  source.sourceInput = input;
  source.rawData = source.sourceData = nullptr;
  source.rawDataSize = source.sourceDataSize = 0;
  tellCodec(*source.sourceSequence);
  return noError;
}

// onSource needs the argument types spelled out, as they can't be deduced from the routine's name.
constexpr Implementation operations[] = {
    implements<SequenceNewSource, onSequence<newSource>>(),
    implements<FindSource, onSequence<findSource>>(),
    implements<DisposeSource, onSource<disposeSource>>(),
    implements<SourceSetData, onSource<setData, const void*, std::int32_t>>(),
    implements<SourceMarkChanged, onSource<markChanged>>(),
    implements<SourceAttachInput, onSource<attachInput, void*>>(),
    implements<ConvertSourceImageProc,
               onSource<convertSource, Word, ImageDescription**, Word, Word, Word>>(),
};
const OperationList sourceOperations{operations};

}  // namespace

// Takes the front anew each turn, since disposeSource removes the record it is given.
void disposeSources(Sequence& sequence) {
  while (!sequence.sources.empty()) disposeSource(sequence.sources.front());
}

}  // namespace lumenfold
