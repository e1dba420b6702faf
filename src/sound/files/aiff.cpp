// The headers of AIFF and AIFC files. All is big-endian; a chunk is an id (4), a size (4) and so
// many bytes, padded to an even number.
//
//   'FORM'    'AIFF' or 'AIFC', then the other chunks
//     'FVER'  AIFC: the format's date (4)
//     'COMM'  channels (2), packets (4), sample size (2), rate (80-bit float);
//             AIFC: compression (4), its name (counted, padded)
//     'SSND'  offset of the samples behind these fields (4), block size (4), samples

#include <lumenfold/files.h>
#include <lumenfold/fixed_math.h>
#include <lumenfold/sound_files.h>

#include <array>
#include <cmath>
#include <optional>

#include "frame/math/wide_math.h"
#include "frame/operations.h"
#include "sound/files/stored_format.h"
#include "storage/byte_order.h"

namespace lumenfold {
namespace {

constexpr std::uint32_t chunkHeaderSize = 8, formFieldsSize = 4, versionFieldsSize = 4,
                        commonFieldsSize = 18, compressionFieldSize = 4, soundFieldsSize = 8;
constexpr std::uint32_t aifcDate = 0xA2805140;

// ---- Writing -----------------------------------------------------------------------------------

std::string_view compressionName(FourCharacterCode compression) {
  if (compression == threeToOneSound) return "TESE 3-to-1";
  return compression == sixToOneSound ? "TESE 6-to-1" : "unknown";
}

// Writes only what comes before the samples, at the file's current position, which then stands
// where the samples belong. Only parameterError from the packet count stops it; other answers let
// the header be written.
ErrorCode setupAiffHeader(FileReference file, std::int16_t channelCount, SampleRate sampleRate,
                          std::int16_t sampleSize, FourCharacterCode compression,
                          std::uint32_t dataBytes, std::uint32_t packetCount) {
  StoredFormat format = {channelCount, sampleRate, sampleSize, compression};
  if (format.countPackets(dataBytes, packetCount) == parameterError) return parameterError;
  const bool isAifc = compression != uncompressedSound;
  const std::string_view name = compressionName(compression);
  // The name's length byte and its text, rounded up to an even size: 11 characters need 12 bytes
  // and get (11 + 2) & ~1 = 12, while 7 need 8 and get 8.
  const auto nameSize = static_cast<std::uint32_t>(name.size() + 2) & ~1u;

  // The longest header, AIFC with an 11-character name, takes 12 + 12 + 42 + 16 = 82 bytes. A
  // longer name or a further chunk must still fit in here.
  std::array<std::uint8_t, 96> header = {};
  BigEndianWriter out(header);
  const auto beginChunk = [&out](FourCharacterCode id, std::uint32_t size) {
    out.u32(id);
    out.u32(size);
  };
  // The size is stored at header[4] once the length of the rest is known.
  beginChunk("FORM"_4cc, 0);
  out.u32(isAifc ? "AIFC"_4cc : "AIFF"_4cc);
  if (isAifc) {
    beginChunk("FVER"_4cc, versionFieldsSize);
    out.u32(aifcDate);
  }
  beginChunk("COMM"_4cc, commonFieldsSize + (isAifc ? compressionFieldSize + nameSize : 0));
  out.i16(channelCount);
  out.u32(packetCount);
  out.i16(format.sampleSize);
  out.bytes(format.exactRate().bytes);
  if (isAifc) {
    out.u32(compression);
    storeCounted(out.take(nameSize).data(), name);
  }
  // The chunk's size leaves out the pad byte behind an odd number of sample bytes, though the size
  // of the whole form counts it.
  beginChunk("SSND"_4cc, soundFieldsSize + dataBytes);
  out.zeros(soundFieldsSize);

  auto size = static_cast<std::int32_t>(out.position());
  // All that follows the form's own 8 bytes. An AIFF header is 54 bytes long, so 1001 sample bytes
  // give 54 - 8 + 1001 + 1 = 1048.
  storeBigEndian<std::uint32_t>(&header[4], size - chunkHeaderSize + dataBytes + dataBytes % 2);
  return WriteFileRef(file, &size, header.data());
}

// ---- Reading -----------------------------------------------------------------------------------

std::optional<SampleRate> sampleRateFrom(const Extended80& stored) {
  const double rate = fromExtended80(stored);
  // Put as a negation so that a NaN, for which both comparisons are false, is refused too.
  if (!(rate >= 0 && rate < 65536)) return std::nullopt;
  const double fraction = rate - std::floor(rate);
  FixedPoint fractionBits = 0;
  DoubleToFixed(&fractionBits, &fraction);
  // The whole part is shifted in 64 bits and only the fraction goes through DoubleToFixed: 44100.5
  // becomes 0xAC44 << 16 plus 0x8000, which is 0xAC448000.
  const std::int64_t fixed = (static_cast<std::int64_t>(rate) << 16) + fractionBits;
  // Just below 65536 a fraction that comes back as a full 1.0 would carry into bit 32.
  if (fixed >> 32) return std::nullopt;
  return static_cast<SampleRate>(fixed);
}

// Goes from chunk to chunk and keeps what the common and sound chunks say; the caller checks that
// both were found. Their order is free, but the form has to come before the common chunk, because
// isAifc_ decides whether a compression field is read. If a chunk occurs twice, the later one
// counts.
class AiffWalk {
 public:
  std::optional<SoundBufferDescription> sound;  // it counts packets
  // Counted from the beginning of the file, not of the chunk.
  std::optional<std::uint32_t> dataOffset;

  /// To the end of the file, or of a chunk that claims to go beyond it.
  ErrorCode walk(FileReference file) {
    std::int32_t start = 0, length = 0;
    if (const ErrorCode error = GetFilePosition(file, &start)) return error;
    if (const ErrorCode error = GetFileLength(file, &length)) return error;
    // The walk begins at the file's current position and stops when fewer than 8 bytes are left.
    // `at` has 64 bits because a chunk's size may be nearly 4 GB, and it grows by at least 8 each
    // time, so the loop ends.
    for (std::int64_t at = start; at + chunkHeaderSize <= length;) {
      // Enough for a chunk header and the longest fields read here, those of an AIFC common chunk:
      // 8 + 18 + 4 = 30 bytes.
      std::array<std::uint8_t, chunkHeaderSize + commonFieldsSize + compressionFieldSize> bytes;
      auto count = static_cast<std::int32_t>(std::min<std::int64_t>(bytes.size(), length - at));
      if (const auto error = SetFilePosition(file, fromStart, static_cast<std::int32_t>(at)))
        return error;
      if (const ErrorCode error = ReadFileRef(file, &count, bytes.data())) return error;
      if (const ErrorCode error = readChunk({bytes.data(), static_cast<std::size_t>(count)}, at))
        return error;
    }
    return SetFilePosition(file, fromStart, length);
  }

 private:
  /// From the chunk's first bytes; moves `at` to the next.
  ErrorCode readChunk(BigEndianReader in, std::int64_t& at) {
    const FourCharacterCode id = in.u32();
    const std::int64_t size = in.u32(), contents = at + chunkHeaderSize;
    if (id == "FORM"_4cc) {
      // Steps into the form rather than over it, so the same loop reads the chunks inside. The
      // form's own size isn't used.
      at = contents + formFieldsSize;
      return readForm(in);
    }
    // A chunk at 100 with 5 bytes has its contents at 108 and the next chunk at 108 + 5 + 1 = 114.
    at = contents + size + size % 2;
    // Cut to the chunk's own size, so that a chunk too short for its fields fails instead of
    // reading on into the next one.
    BigEndianReader fields(in.take(std::min<std::uint64_t>(size, in.remaining())));
    if (id == "COMM"_4cc) return readCommon(fields);
    if (id != "SSND"_4cc) return noError;
    const std::int64_t offset = std::int64_t{soundFieldsSize} + fields.u32();
    fields.u32();
    // An offset equal to the size is allowed and means no samples. The last test keeps the
    // position within a signed 32-bit number, as file positions are.
    if (fields.failed() || offset > size || (contents + offset) >> 31)
      return incompleteSoundFileError;
    dataOffset = static_cast<std::uint32_t>(contents + offset);
    return noError;
  }

  ErrorCode readForm(BigEndianReader& in) {
    const FourCharacterCode type = in.u32();
    if (in.failed()) return noError;  // the file has ended
    isAifc_ = type == "AIFC"_4cc;
    return isAifc_ || type == "AIFF"_4cc ? noError : parameterError;
  }

  ErrorCode readCommon(BigEndianReader& in) {
    SoundBufferDescription found = {.channelCount = in.u16()};
    found.frameCount = in.i32();
    // Rounded up to whole bytes: 12 bits count as 16, and 8 stay 8.
    found.sampleSize = static_cast<std::uint16_t>((in.u16() + 7) & ~7);
    Extended80 storedRate;
    for (std::uint8_t& byte : storedRate.bytes) byte = in.u8();
    const FourCharacterCode compression = isAifc_ ? in.u32() : uncompressedSound;
    if (in.failed()) return incompleteSoundFileError;
    const auto rate = sampleRateFrom(storedRate);
    if (!rate) return badSampleRateError;
    found.sampleRate = *rate;
    // Uncompressed samples in these files are big-endian, and the description has to say so.
    found.format = compression == uncompressedSound ? bigEndianSound : compression;
    sound = found;
    return noError;
  }

  bool isAifc_ = false;
};

ErrorCode parseAiffHeader(FileReference file, SoundBufferDescription* description,
                          std::uint32_t* packetCount, std::uint32_t* dataOffset) {
  AiffWalk chunks;
  if (const ErrorCode error = chunks.walk(file)) return error;
  if (!chunks.sound || !chunks.dataOffset) return incompleteSoundFileError;
  *description = *chunks.sound;
  *packetCount = static_cast<std::uint32_t>(description->frameCount);
  *dataOffset = *chunks.dataOffset;
  // Until here frameCount holds packets, which is why packetCount had to be copied from it first.
  return countFrames(compressionByFormat, *description);
}

constexpr Implementation operations[] = {
    implements<SetupAIFFHeader, setupAiffHeader>(),
    implements<ParseAIFFHeader, parseAiffHeader>(),
};
const OperationList aiffOperations{operations};

}  // namespace
}  // namespace lumenfold
