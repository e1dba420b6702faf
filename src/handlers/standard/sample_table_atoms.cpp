/*
 * Reads a SampleTable from the atoms of a movie and writes it back. For reading, a list pairs each
 * atom type with a method, and readChild() takes the word of version and flags before that method
 * gets the entries. Each method fills its own fields without looking at those of the others, so
 * the atoms may come in any order, and whether they agree is left to the table's lookups. The
 * writer goes through the same fields, remembers the first error and writes nothing after it.
 * storedSizeOf() works out a size from the entry counts alone, without writing.
 */
#include "handlers/standard/sample_table_atoms.h"

#include <lumenfold/sample_descriptions.h>

#include "handlers/atom_tools.h"

namespace lumenfold {
namespace {

/// One less than a number can hold, so that "one behind the last" can be counted too.
constexpr std::int64_t largestCount = std::numeric_limits<std::int32_t>::max() - 1;
/// No read succeeds there.
constexpr std::int32_t unreachableOffset = std::numeric_limits<std::int32_t>::min();

// The "stid" atom holds its numbers with the lowest byte first, while reader and payload work with
// the highest first. Swapping corrects this both ways, as doing it twice gives the number back.
std::uint32_t swapped(std::uint32_t value) { return __builtin_bswap32(value); }

// Serves for one table only, as hasOffsets_ remembers what has been read.
class TableReader {
 public:
  TableReader(SampleTable& table, InstanceReference target) : table_(table), target_(target) {}

  ErrorCode read(AtomReaderCursor* cursor) {
    const AtomParseEntry children[] = {
        child<&TableReader::readDescriptions>("stsd"_4cc),
        child<&TableReader::readTimeRuns>("stts"_4cc),
        child<&TableReader::readTimeRuns>("stgs"_4cc),
        child<&TableReader::readSyncSamples>("stss"_4cc),
        child<&TableReader::readChunkRuns>("stsc"_4cc),
        child<&TableReader::readSizes>("stsz"_4cc),
        child<&TableReader::readOffsets<std::uint32_t>>("stco"_4cc),
        child<&TableReader::readOffsets<std::uint64_t>>("co64"_4cc),
        child<&TableReader::readShadowSyncs>("stsh"_4cc),
        child<&TableReader::readIds>("stid"_4cc),
    };
    // Set before anything is parsed, since keepOthers() and readChunkRuns() depend on it.
    olderLayout_ = cursor->layoutVersion == olderAtomLayout;
    // Works on a copy of the cursor, so the children are still there to be parsed afterwards.
    keepOthers(*cursor, children);
    return AtomReaderParseChildren(cursor, std::size(children), children);
  }

 private:
  using ReadEntries = ErrorCode (TableReader::*)(BigEndianReader&);

  template <ReadEntries Read>
  AtomParseEntry child(FourCharacterCode type) {
    return childReadBy<&TableReader::readChild<Read>>(type, atomOnce, this);
  }

  template <ReadEntries Read>
  ErrorCode readChild(AtomReaderCursor* cursor) {
    const FourCharacterCode type = AtomReaderPeekType(cursor);
    return readPayload(cursor, [&](BigEndianReader& in) {
      // The whole word is kept under the atom's type, so that TableWriter::begin() can write it
      // again.
      const std::uint32_t flags = table_.atomFlags[type] = in.u32();
      return isKnownVersion(flags) ? (this->*Read)(in) : badMovieAtomError;
    });
  }

  /// But not those of a movie that is read in pieces, for want of memory, nor those in the older
  /// layout, which is never written.
  void keepOthers(AtomReaderCursor cursor, std::span<const AtomParseEntry> known) {
    std::span<const std::uint8_t> payload;
    if (cursor.load || olderLayout_ || takePayload(&cursor, &payload) != noError) return;
    // An atom is copied with its head, so writeChildren() can append the bytes as they are.
    for (const StoredAtom& atom : atomsIn(payload))
      if (!std::ranges::count(known, atom.type, &AtomParseEntry::type))
        table_.otherAtoms.insert(table_.otherAtoms.end(), payload.begin() + atom.offset,
                                 payload.begin() + atom.end());
  }

  /// A count of more entries than there are fails the reader.
  static std::uint32_t checked(std::uint32_t count, BigEndianReader& in, std::size_t entrySize) {
    // Dividing avoids a product that could overflow. In 100 bytes there is room for 12 entries of
    // 8 bytes, so a count of 13 fails. The 0 then keeps the callers from reserving memory for
    // entries that don't exist.
    if (count <= in.remaining() / entrySize) return count;
    in.skip(in.remaining() + 1);
    return 0;
  }
  static std::uint32_t countOf(BigEndianReader& in, std::size_t entrySize) {
    return checked(in.u32(), in, entrySize);
  }

  ErrorCode readDescriptions(BigEndianReader& in) {
    table_.descriptions.clear();
    for (std::uint32_t left = countOf(in, sizeof(SampleDescription)); left > 0; --left) {
      // A second reader looks at the size ahead, as the size is itself part of the bytes that are
      // taken next.
      BigEndianReader head = in;
      const auto bytes = in.take(head.u32());
      if (bytes.size() < sizeof(SampleDescription)) return badMovieAtomError;
      OwnedHandle description = handleOfBytes(bytes);
      if (!description) return memoryFullError;
      const FourCharacterCode format = head.u32();
      head.skip(sizeof(SampleDescription::reserved1) + sizeof(SampleDescription::reserved2));
      // The handle holds the bytes as stored, so the common fields are put into native order here.
      // What follows them is left to SampleTableDescriptionToNative(), which needs to find a
      // readable head.
      headOf(description) = {static_cast<std::int32_t>(bytes.size()), format, 0, 0, head.i16()};
      if (const std::int32_t error =
              unlessUnanswered(SampleTableDescriptionToNative(target_, description)))
        return static_cast<ErrorCode>(error);
      table_.descriptions.push_back(std::move(description));
    }
    return noError;
  }

  // The entries (3, 100) and (2, 50) become a run from sample 1 at time 0 and one from sample 4 at
  // time 300, and the duration is 400.
  ErrorCode readTimeRuns(BigEndianReader& in) {
    table_.timeRuns.clear();
    table_.duration = 0;
    std::int32_t firstSample = 1;
    for (std::uint32_t left = countOf(in, 2 * sizeof(std::uint32_t)); left > 0; --left) {
      const std::int64_t count = in.u32();
      // At least 1, because timeToSample() divides by it.
      const TimeValue each = std::max(in.i32(), 1);
      // The product is made in 64 bits, which hold even the largest count and duration. As each
      // sample lasts at least 1, this also limits the number of samples, so firstSample cannot
      // overflow either.
      if (count * each > largestCount - table_.duration) return badMovieAtomError;
      // An empty run would have the same start and first sample as the one behind it.
      if (count == 0) continue;
      table_.timeRuns.push_back(
          {table_.duration, firstSample, static_cast<std::int32_t>(count), each});
      table_.duration += static_cast<TimeValue>(count * each);
      firstSample += static_cast<std::int32_t>(count);
    }
    return noError;
  }

  ErrorCode readSyncSamples(BigEndianReader& in) {
    std::vector<std::int32_t> samples(countOf(in, sizeof(std::uint32_t)));
    // Numbers too large for the table are lowered to the largest count, so that none turns
    // negative.
    for (std::int32_t& sample : samples)
      sample = static_cast<std::int32_t>(std::min<std::int64_t>(in.u32(), largestCount));
    // Moved in only if there are entries: an empty list in the table would mean that no sample is
    // a sync sample.
    if (!samples.empty()) table_.syncSamples = std::move(samples);
    return noError;
  }

  // The usual layout stores only the first chunk of a run, so its first sample follows from the
  // run before. If that has 10 samples per chunk from chunk 1 and sample 1 on, a run from chunk 4
  // on begins with sample 1 + 3 * 10 = 31. The older layout stores the sample as a fourth number.
  ErrorCode readChunkRuns(BigEndianReader& in) {
    table_.chunkRuns.clear();
    SampleTable::ChunkRun last = {};
    for (std::uint32_t left = countOf(in, (olderLayout_ ? 4 : 3) * sizeof(std::uint32_t)); left > 0;
         --left) {
      std::int64_t firstSample = olderLayout_ ? in.i32() : 1;
      const std::int32_t firstChunk = in.i32(), samplesPerChunk = in.i32(),
                         descriptionIndex = in.i32();
      // findRun() searches by chunk and by sample, so both have to ascend from run to run. As
      // `last` begins with zeros, this also refuses a first run below 1. At least one sample per
      // chunk is needed because sampleToChunk() divides by it.
      if (firstChunk <= last.firstChunk || samplesPerChunk < 1) return badMovieAtomError;
      if (!olderLayout_ && !table_.chunkRuns.empty())
        firstSample =
            last.firstSample + std::int64_t{firstChunk - last.firstChunk} * last.samplesPerChunk;
      if (firstSample <= last.firstSample || firstSample > largestCount) return badMovieAtomError;
      last = {static_cast<std::int32_t>(firstSample), firstChunk, samplesPerChunk,
              descriptionIndex};
      table_.chunkRuns.push_back(last);
    }
    return noError;
  }

  ErrorCode readSizes(BigEndianReader& in) {
    const std::int32_t constantSize = in.i32();
    // With a constant size no list follows, so the count can be checked only against the largest
    // one and not against the bytes that are left.
    const std::uint32_t count = constantSize ? in.u32() : countOf(in, sizeof(std::uint32_t));
    if (constantSize < 0 || count > largestCount) return badMovieAtomError;
    table_.constantSize = constantSize;
    table_.sampleCount = static_cast<std::int32_t>(count);
    // One more than there are samples, as [0] stays 0. Sizes of 10, 20 and 30 become 0, 10, 30 and
    // 60, and any range of samples is then a single subtraction.
    table_.sizeSums.assign(constantSize ? 0 : count + 1, 0);
    for (std::size_t sample = 1; sample < table_.sizeSums.size(); ++sample)
      table_.sizeSums[sample] = table_.sizeSums[sample - 1] + in.u32();
    return noError;
  }

  template <typename Offset>
  ErrorCode readOffsets(BigEndianReader& in) {
    // "stco" and "co64" say the same in two widths. The first one read counts, and another is
    // passed over.
    if (std::exchange(hasOffsets_, true)) return noError;
    table_.chunkOffsets.resize(countOf(in, sizeof(Offset)));
    for (std::int32_t& offset : table_.chunkOffsets) {
      const std::uint64_t stored = in.number<Offset>();
      // An offset that needs more than 32 bits doesn't fit. Its chunk stays in the list, so that
      // the chunks behind it keep their numbers, but reading from it fails.
      offset = stored >> 32 ? unreachableOffset : static_cast<std::int32_t>(stored);
    }
    return noError;
  }

  ErrorCode readShadowSyncs(BigEndianReader& in) {
    table_.shadowSyncs.resize(countOf(in, 2 * sizeof(std::uint32_t)));
    // Values in braces are read from left to right, so the sample comes before its sync sample.
    for (auto& pair : table_.shadowSyncs) pair = {in.i32(), in.i32()};
    // Stable, so that several entries for one sample keep the order in which they were stored.
    std::ranges::stable_sort(table_.shadowSyncs, {}, &SampleTable::ShadowSync::sample);
    return noError;
  }

  ErrorCode readIds(BigEndianReader& in) {
    // The count is swapped like the ids and must be so before it is checked.
    table_.sampleIds.resize(checked(swapped(in.u32()), in, sizeof(std::uint32_t)));
    for (std::uint32_t& id : table_.sampleIds) id = swapped(in.u32());
    return noError;
  }

  SampleTable& table_;
  const InstanceReference target_;
  bool olderLayout_ = false, hasOffsets_ = false;
};

// Keeps only references to the table and the writer, so both have to outlive it.
class TableWriter {
 public:
  TableWriter(AtomWriter* writer, const SampleTable& table, InstanceReference target)
      : writer_(writer), table_(table), target_(target) {}

  std::int32_t writeChildren() {
    writeList("stsd"_4cc, table_.descriptions, [&](Payload& out, const OwnedHandle& description) {
      // An error in a description also keeps write() from storing the atom begun here, so no half
      // list gets into the movie.
      if (!error_) error_ = addDescription(out, description);
    });
    writeList("stts"_4cc, table_.timeRuns,
              [](Payload& out, const auto& run) { out.add(run.count, run.duration); });
    // When none is a sync sample there is no list either, and all are when it is read again: kept.
    if (table_.syncSamples)
      writeList("stss"_4cc, *table_.syncSamples,
                [](Payload& out, std::int32_t sample) { out.add(sample); });
    // The first sample is left out, as readChunkRuns() works it out again from the chunks.
    writeList("stsc"_4cc, table_.chunkRuns, [](Payload& out, const auto& run) {
      out.add(run.firstChunk, run.samplesPerChunk, run.descriptionIndex);
    });
    writeSizes();
    writeList("stco"_4cc, table_.chunkOffsets,
              [](Payload& out, std::int32_t offset) { out.add(offset); });
    writeList("stsh"_4cc, table_.shadowSyncs,
              [](Payload& out, const auto& pair) { out.add(pair.sample, pair.syncSample); });
    writeIds();
    return error_ ? error_ : appendBytes(writer_, table_.otherAtoms);
  }

 private:
  Payload begin(FourCharacterCode type) const {
    const auto flags = table_.atomFlags.find(type);
    // An atom that wasn't read, as in a new table, gets 0.
    return Payload().add(flags == table_.atomFlags.end() ? 0 : flags->second);
  }
  void write(FourCharacterCode type, const Payload& payload) {
    if (!error_) error_ = writeLeaf(writer_, type, payload);
  }

  template <typename Entry, typename Add>
  void writeList(FourCharacterCode type, const std::vector<Entry>& entries, Add add) {
    // An empty list gets no atom at all, not one with a count of 0.
    if (entries.empty()) return;
    Payload out = begin(type).add(static_cast<std::uint32_t>(entries.size()));
    for (const Entry& entry : entries) add(out, entry);
    write(type, out);
  }

  std::int32_t addDescription(Payload& out, Handle description) const {
    // Converted in a copy, because the table goes on using the native one.
    const OwnedHandle copy = copyOfHandle(description);
    if (!copy) return memoryFullError;
    if (const std::int32_t error = unlessUnanswered(SampleTableDescriptionToStored(target_, copy)))
      return error;
    // Taken from the original, as the copy is in stored order by now.
    const SampleDescription head = headOf(description);
    auto bytes = bytesOf(copy);
    if (bytes.size() < sizeof head) return badMovieAtomError;
    // A handle may be longer than its description: of 100 bytes with a size of 86, 86 are written.
    // A size that is smaller than the head or larger than the handle is ignored, and the whole
    // handle is written.
    if (head.size >= std::int32_t{sizeof head} && head.size < std::ssize(bytes))
      bytes = bytes.first(static_cast<std::size_t>(head.size));
    out.add(static_cast<std::uint32_t>(bytes.size()), head.format, std::uint32_t{0},
            std::uint16_t{0}, head.dataReferenceIndex);
    out.addBytes(bytes.subspan(sizeof head));
    return noError;
  }

  void writeSizes() {
    if (table_.sampleCount == 0) return;
    // A constant size of 0 tells the reader that a list follows. With any other size sizeSums is
    // empty and the loop adds nothing.
    Payload out = begin("stsz"_4cc).add(table_.constantSize, table_.sampleCount);
    // Turns the sums back into sizes: 0, 10, 30 and 60 give 10, 20 and 30.
    for (std::size_t sample = 1; sample < table_.sizeSums.size(); ++sample)
      out.add(static_cast<std::uint32_t>(table_.sizeSums[sample] - table_.sizeSums[sample - 1]));
    write("stsz"_4cc, out);
  }

  void writeIds() {
    if (table_.sampleIds.empty()) return;
    Payload out = Payload().add(std::uint32_t{0},
                                swapped(static_cast<std::uint32_t>(table_.sampleIds.size())));
    for (const std::uint32_t id : table_.sampleIds) out.add(swapped(id));
    write("stid"_4cc, out);
  }

  AtomWriter* const writer_;
  const SampleTable& table_;
  const InstanceReference target_;
  std::int32_t error_ = noError;  // the first; nothing is written after it
};

}  // namespace

ErrorCode readSampleTable(AtomReaderCursor* cursor, SampleTable& table, InstanceReference target) {
  // Atoms that this movie lacks must leave their defaults and nothing from an earlier table;
  // readSyncSamples(), for one, doesn't clear the old list. After an error the table holds
  // whatever was read until then.
  table = SampleTable();
  return TableReader(table, target).read(cursor);
}

std::int32_t writeSampleTable(AtomWriter* writer, const SampleTable& table,
                              InstanceReference target) {
  return writeAtom(writer, "stbl"_4cc,
                   [&] { return TableWriter(writer, table, target).writeChildren(); });
}

// An estimate: heads and counts of the atoms are left out, and all descriptions are taken to be as
// long as the last.
std::int64_t storedSizeOf(const SampleTable& table) {
  constexpr std::int64_t word = sizeof(std::uint32_t);
  // Each number counts as one word, as in the file; the sums have 64 bits only in memory. A time
  // run, a chunk run and 10 offsets make 2 + 3 + 10 = 15 words, or 60 bytes.
  const std::int64_t words = 2 * std::ssize(table.timeRuns) + 3 * std::ssize(table.chunkRuns) +
                             std::ssize(table.chunkOffsets) + std::ssize(table.sizeSums) +
                             std::ssize(table.sampleIds) + 2 * std::ssize(table.shadowSyncs) +
                             (table.syncSamples ? std::ssize(*table.syncSamples) : 0);
  const std::int64_t descriptions = std::ssize(table.descriptions);
  // Without descriptions there is no last one to measure, hence the check.
  return words * word + std::ssize(table.otherAtoms) +
         (descriptions ? descriptions * GetHandleLength(table.descriptions.back()) : 0);
}

}  // namespace lumenfold
