// Any bytes as sound of each format, with any settings:
//
//   format (1), flags (1), rate (1), size of the settings (1), settings, samples

#include <lumenfold/lumenfold.h>

#include <cstdlib>

#include "storage/byte_order.h"
#include "support/plain_sound.h"

using namespace lumenfold;

// Takes a format, flags, a rate and settings from the input, builds a converter from them and
// feeds it the remaining bytes in growing portions. The settings reach the converter wrapped as
// atoms, before any conversion. The same samples also go through the two expanding operations,
// which need no converter.
static void giveSettings(SoundConverter converter, FourCharacterCode type,
                         std::span<const std::uint8_t> settings) {
  // Eight bytes for the header and eight for the closing atom: 5 bytes of settings make 21, of
  // which the first atom claims 13.
  SoundBytes atoms(settings.size() + 16);
  BigEndianWriter out(atoms);
  out.u32(static_cast<std::uint32_t>(8 + settings.size()));
  out.u32(type);
  out.bytes(settings);
  out.u32(8);
  SetSoundConverterInfo(converter, soundFormatAtomsInfo, toWord(atoms.data()));
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const std::int16_t started = LibraryInitialize(0);
  if (started < 0) std::abort();
  constexpr FourCharacterCode formats[] = {msAdpcmSound,  imaSound,       aLawSound,
                                           muLawSound,    integer24Sound, integer32Sound,
                                           bigEndianSound};
  BigEndianReader in(data, size);
  const FourCharacterCode format = formats[in.u8() % std::size(formats)];
  const std::uint8_t flags = in.u8();
  // The signed byte gives rates from 290 to 43640, so the sum stays positive and fits 16 bits.
  auto from =
      soundFormat(format, 1 + (flags & 1), 16, static_cast<std::uint16_t>(22050 + in.i8() * 170));
  if (flags & 2) from.flags = soundPlaysBackwards;
  const SoundBufferDescription targets[] = {
      soundFormat(littleEndianSound, 2), soundFormat(imaSound),
      soundFormat(offsetBinarySound, 2, 8), soundFormat(integer24Sound)};
  // Bits 2 and 3 choose the target: flags of 0x0A mean one channel, played backwards, into target
  // 2, 8-bit offset binary.
  TestConverter converter(from, targets[flags >> 2 & 3]);
  if (converter.error) std::abort();
  giveSettings(converter, format == msAdpcmSound ? format : "enda"_4cc, in.take(in.u8()));

  const auto samples = in.take(in.remaining());
  // With 10 bytes of samples there are 30 bytes of room and a count of 5, which is 6 bytes for
  // each one counted.
  SoundBytes expanded(3 * samples.size());
  Expand3to1(samples.data(), expanded.data(), samples.size() / 2, nullptr, nullptr, 1, 1);
  Expand6to1(samples.data(), expanded.data(), samples.size() / 2, nullptr, nullptr, 2, 2);

  // The sizes shrink to what is wanted on both sides, so ask for more until the input is too short.
  std::uint32_t packets = 0, inputBytes = 0, room = 0;
  for (std::uint32_t wanted = 64; wanted <= 1 << 16; wanted *= 4) {
    // An error here may just mean that this size is too small, so the next, four times larger, is
    // tried.
    if (GetSoundConverterBufferSizes(converter, wanted, &packets, &inputBytes, &room)) continue;
    // Copying this many bytes would read past the samples.
    if (inputBytes > samples.size()) break;
    converter.convert<std::uint8_t>(SoundBytes(samples.begin(), samples.begin() + inputBytes),
                                    packets, room);
    if (converter.error) std::abort();
  }
  return 0;
}
