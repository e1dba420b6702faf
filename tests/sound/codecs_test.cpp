/*
 * Checks the sound codecs and the converter against outside references and against themselves.
 * Small helpers build RIFF files, atom lists and IMA packets in memory, and the tests send them
 * through TestConverter, whose convert takes the input, its number of packets and the room for
 * output elements. Decoded and encoded data is compared with what SoX makes of the same input or
 * with the routines in the plain namespace. Other tests compare the converter with itself: pieces
 * with the whole, backwards with forwards, a round trip with its start.
 */
#include <numeric>

#include "sound/yardstick.h"
#include "storage/byte_order.h"
#include "support/plain_sound.h"

namespace lumenfold {
namespace {

// The defaults of soundFormat fill in the rest, 16 bits at 22050 hertz, so a conversion between
// one of these and another default format changes no rate.
constexpr auto monoWords = soundFormat(littleEndianSound),
               stereoWords = soundFormat(littleEndianSound, 2);

// Each value is cut to its low 16 bits, so a 32-bit field has to be passed as two words, the low
// one first: 22050 goes in as 22050, 0. The words are reinterpreted in the byte order of the host,
// which therefore has to be little-endian.
SoundBytes littleEndian(std::initializer_list<std::size_t> words) {
  return reinterpreted<std::uint8_t>(std::vector<std::uint16_t>(words.begin(), words.end()));
}

// The size counts the data alone, not the eight bytes of id and size. No pad byte follows, which
// RIFF wants after data of odd length, so callers have to pass an even number of bytes.
SoundBytes chunk(std::string_view id, const SoundBytes& data) {
  return SoundBytes(id.begin(), id.end()) +
         littleEndian({data.size() & 0xFFFF, data.size() >> 16}) + data;
}

SoundBytes waveFile(const SoundBytes& format, const SoundBytes& data) {
  return chunk("RIFF",
               SoundBytes{'W', 'A', 'V', 'E'} + chunk("fmt ", format) + chunk("data", data));
}

// Unlike the size of a chunk, the size of an atom is big-endian and includes its own 8-byte
// header: an atom without data says 8, one with two bytes says 10.
SoundBytes atom(FourCharacterCode type, const SoundBytes& data) {
  SoundBytes header(8);
  storeBigEndian(&header[0], static_cast<std::uint32_t>(8 + data.size()));
  storeBigEndian(&header[4], type);
  return header + data;
}

// An empty atom of type 0 ends the list, since the call gets only an address and no length. The
// list is a local, so its address holds just for the duration of the call.
ErrorCode setAtoms(SoundConverter converter, const SoundBytes& atoms) {
  const SoundBytes list = atoms + atom(0, {});
  return SetSoundConverterInfo(converter, soundFormatAtomsInfo, toWord(list.data()));
}

// Takes every code and every 16-bit sample through the converter. Decoding has to match SoX
// exactly, while encoding has to match the plain routine exactly and SoX only to within one step.
TEST(G711, AgreesWithTheYardstick) {
  SoundBytes codes(256);
  SoundSamples samples(65536);
  std::iota(codes.begin(), codes.end(), 0);
  // All 16-bit values in rising order, so samples[i] is i - 32768.
  std::iota(samples.begin(), samples.end(), -32768);
  // expectedOff is the exact number of samples for which our code and that of SoX decode to
  // different values. Any change in how the encoder rounds shows up here, even if each single
  // result stays within a step.
  for (const auto& [format, name, expectedOff] :
       {std::tuple{aLawSound, "-t al ", 1147}, {muLawSound, "-t ul ", 381}}) {
    const std::string mono = "-r 8000 -c 1 ";
    const auto values = throughSox<std::int16_t>(mono + name, codes);
    // The 256 codes pass as 128 stereo frames. Interleaving leaves their order alone, so the
    // result can still be compared with the mono output of SoX.
    EXPECT_EQ(
        TestConverter(soundFormat(format, 2), stereoWords).convert<std::int16_t>(codes, 128, 256),
        values);
    const auto bytes = TestConverter(soundFormat(format), soundFormat(offsetBinarySound, 1, 8))
                           .convert<std::uint8_t>(codes, 256, 256);
    for (const std::uint8_t code : codes) {
      // Decoding to 8 bits drops the low byte without rounding and then moves the zero to 128: a
      // value of -1 gives -1 + 128 = 127. Words made into bytes are rounded instead, as
      // ChangesSizeSignAndChannels shows.
      ASSERT_EQ(bytes.at(code), (values[code] >> 8) + 128);
      ASSERT_EQ(values[code], (format == muLawSound ? plain::fromMuLaw : plain::fromALaw)(code));
    }

    const auto ours =
        TestConverter(monoWords, soundFormat(format)).convert<std::uint8_t>(samples, 65536, 65536);
    const auto theirs = throughSox<std::uint8_t>(mono + soxWords, samples, name);
    // A sorted copy, because values has to stay indexed by code. Duplicates go, as mu-law has two
    // codes for zero, which would otherwise count as a step apart.
    SoundSamples levels = values;
    std::sort(levels.begin(), levels.end());
    levels.erase(std::unique(levels.begin(), levels.end()), levels.end());
    // Finds the place of a decoded value among all values that the format can express, so that the
    // difference of two places is a number of quantizer steps, whatever the size of the steps
    // there.
    const auto levelOf = [&](int code) {
      return std::lower_bound(levels.begin(), levels.end(), values[code]);
    };
    int off = 0;
    for (std::size_t i = 0; i < samples.size(); ++i) {
      ASSERT_EQ(ours.at(i), (format == muLawSound ? plain::toMuLaw : plain::toALaw)(samples[i]));
      // From -31612 down, mu-law is compared with the plain routine only. The line has to stay
      // below that comparison and above the count, or expectedOff changes.
      if (format == muLawSound && samples[i] <= -31612) continue;
      ASSERT_LE(std::abs(levelOf(ours.at(i)) - levelOf(theirs.at(i))), 1) << samples[i];
      // Compares decoded values rather than codes, so the two mu-law zeros count as equal.
      off += values[ours[i]] != values[theirs[i]];
    }
    EXPECT_EQ(off, expectedOff) << name;
  }
}

// An IMA packet holds 64 samples of one channel in 34 bytes. 6400 mono samples make 100 packets,
// or 3400 bytes; the division leaves no room for a last packet that isn't full, so lengths should
// be multiples of 64 per channel.
SoundBytes imaOf(const SoundSamples& samples, std::uint16_t channels = 1) {
  return TestConverter(soundFormat(littleEndianSound, channels), soundFormat(imaSound, channels))
      .convert<std::uint8_t>(samples, samples.size() / channels, samples.size() / 64 * 34);
}

// The converter counts one packet for all channels together, hence the division by channels: 6800
// stereo bytes are 100 packets of 68 bytes and give 12800 samples.
SoundSamples fromIma(const SoundBytes& packets, std::uint16_t channels = 1) {
  return TestConverter(soundFormat(imaSound, channels), soundFormat(littleEndianSound, channels))
      .convert<std::int16_t>(packets, packets.size() / 34 / channels, packets.size() / 34 * 64);
}

TEST(Ima, DecodesAsTheYardstickDoesAndKeepsATone) {
  const SoundSamples tone = sineTone(440, 22050, 6400), noise = soundNoise(6400);
  const SoundBytes packets = imaOf(tone + noise);
  const SoundSamples back = fromIma(packets);
  // The first packet is left out of the measure, as the step size needs some samples to grow to
  // the level of the tone.
  EXPECT_GE(signalToNoise(std::span(tone).subspan(64), std::span(back).subspan(64)), 39);

  // Turns all packets into a single WAV block: four zero bytes for a start at sample 0 and index
  // 0, then the 32 data bytes of each packet without its 2-byte header. SoX thus decodes one
  // unbroken run, and the comparison holds only if our decoder carries its exact state from packet
  // to packet.
  SoundBytes block(4);
  for (std::size_t at = 0; at < packets.size(); at += 34)
    block.insert(block.end(), &packets[at + 2], &packets[at + 2] + 32);
  // The header of a WAV block holds a sample itself, so the block has one more than the packets:
  // 12800 + 1 here. That is also why a 0 stands before the expected samples below.
  const SoundBytes format =
      littleEndian({0x11, 1, 22050, 0, 11100, 0, block.size(), 4, 2, back.size() + 1});
  EXPECT_EQ(throughSox<std::int16_t>("-t wav", waveFile(format, block)), SoundSamples{0} + back);
  SoundSamples plainly(back.size());
  plain::decodeIma(packets, plainly.data());
  EXPECT_EQ(plainly, back);
  SoundBytes plainPackets(packets.size());
  plain::encodeIma(tone + noise, plainPackets.data());
  EXPECT_EQ(plainPackets, packets);

  SoundSamples both;  // each channel has packets of its own
  for (std::size_t i = 0; i < tone.size(); ++i)
    both = std::move(both) + SoundSamples{noise[i], tone[i]};
  const SoundBytes stereo = imaOf(both, 2);
  // Packet 9 lies within the tone, which is the right channel of the stereo sound. A stereo packet
  // is 68 bytes with the left half first, so the right half starts 34 bytes in. It matches the
  // mono packet only if the noise beside it has no influence.
  EXPECT_TRUE(std::equal(&packets[34 * 9], &packets[34 * 10], &stereo[68 * 9 + 34]));
  EXPECT_EQ(fromIma(stereo, 2).at(2 * 5000 + 1), back[5000]);
}

// The big-endian header word keeps the predictor in its upper nine bits and the step index in the
// lower seven. All codes are 0 here, and such a code adds an eighth of the step to the predictor.
TEST(Ima, BeginsWhereAHeaderSays) {
  SoundBytes packet(34);
  packet[0] = 0x12, packet[1] = 0x85;
  // 0x1285 splits into 0x1280 and index 5, where the step is 12; 12 / 8 adds 1, so the first
  // sample is 0x1281.
  EXPECT_EQ(fromIma(packet)[0], 0x1280 + 12 / 8);
  packet[0] = 0x80, packet[1] = 0x7F;  // an index beyond the table
  // 0x807F means -32768 with index 127. The table ends at 88 with a step of 32767, so the index
  // has to be limited before the lookup, and the sample becomes -32768 + 4095.
  EXPECT_EQ(fromIma(packet)[0], -32768 + 32767 / 8);
}

// The counterpart to carrying state between packets: where the second sound begins, its header
// doesn't continue the first one, and the decoder has to start from that header.
TEST(Ima, OfSoundsThatAreJoinedIsEachOfThemAsAlone) {
  for (const std::uint16_t channels : {1, 2}) {
    const SoundBytes first = imaOf(soundNoise(640), channels),
                     second = imaOf(sineTone(440, 22050, 640), channels);
    EXPECT_EQ(fromIma(first + second, channels),
              fromIma(first, channels) + fromIma(second, channels));
  }
}

// Lays out a WAV format block for MS ADPCM. The 32 is the number of extra bytes after it: two for
// the frames per block, two for the count of 7 predictors and 28 for their pairs of 16-bit
// coefficients.
SoundBytes adpcmFormat(std::size_t channels, std::size_t blockBytes, std::size_t frames) {
  return littleEndian({2, channels, 22050, 0, 11100, 0, blockBytes, 4, 32, frames, 7}) +
         reinterpreted<std::uint8_t>(
             std::vector(plain::adpcmCoefficients.begin(), plain::adpcmCoefficients.end()));
}

TEST(MsAdpcm, DecodesAsTheYardstickDoes) {
  for (const std::uint16_t channels : {1, 2}) {
    for (const std::size_t blockBytes : {256, 1024}) {
      // Each channel has a 7-byte header holding two samples, and every further byte holds two
      // codes. One channel in 256 bytes gives 249 * 2 + 2 = 500 frames, two channels give 242 + 2
      // = 244.
      const std::size_t frames = (blockBytes - 7 * channels) * 2 / channels + 2;
      const SoundBytes format = adpcmFormat(channels, blockBytes, frames);
      const SoundBytes blocks = plain::someMsAdpcm(blockBytes, channels, 21);
      TestConverter converter(soundFormat(msAdpcmSound, channels),
                              soundFormat(littleEndianSound, channels));
      // Has to come before the conversion: without settings a 256-byte mono block gives 500
      // frames, as LimitsADeltaThatGrowsAndGrows shows, and other layouts must be announced.
      ASSERT_EQ(setAtoms(converter, atom(msAdpcmSound, format)), noError);
      EXPECT_EQ(converter.convert<std::int16_t>(blocks, 21, 21 * frames * channels),
                throughSox<std::int16_t>("-t wav", waveFile(format, blocks)));
    }
  }
}

TEST(MsAdpcm, RefusesSettingsThatDoNotFitAndSilencesDamage) {
  TestConverter converter(soundFormat(msAdpcmSound), monoWords);
  SoundBytes cut = adpcmFormat(1, 256, 400);
  cut.pop_back();
  // Among these, a single frame is fewer than the two in a block header, 255 bytes hold 498 frames
  // at most and not 500, and the last format lacks its final byte. 2049 frames are refused
  // although 2048 bytes could hold 4084.
  for (const SoundBytes& format :
       {adpcmFormat(0, 256, 500), adpcmFormat(3, 256, 100), adpcmFormat(1, 256, 1),
        adpcmFormat(1, 2048, 2049), adpcmFormat(1, 255, 500), cut})
    EXPECT_EQ(setAtoms(converter, atom(msAdpcmSound, format)), badSoundFormatError);
  EXPECT_EQ(setAtoms(converter, atom("frma"_4cc, {'i', 'm', 'a', '4'})), badSoundFormatError);

  // The same converter goes on with 256-byte blocks of 500 frames, so refused settings must leave
  // the earlier ones in force.
  SoundBytes blocks = plain::someMsAdpcm(256, 1, 6);
  SoundSamples expected(3000);
  plain::decodeMsAdpcm(blocks, expected.data());
  // Predictors run from 0 to 6. The expected samples were decoded beforehand from the intact
  // blocks; only the 500 of the fifth block, from 2000 on, become silence, since every block
  // starts from its own header.
  blocks[4 * 256] = 7;  // no such predictor
  std::fill_n(&expected[2000], 500, 0);
  EXPECT_EQ(converter.convert<std::int16_t>(blocks, 6, 3000), expected);
}

// The delta starts at 0x7F00, and code 7 multiplies it by about 2.4 each time. Unlimited, it would
// pass 32 bits within 13 codes and could turn samples negative. The two zeros come from the block
// header; 7 * 32512 already exceeds the range, so all others stay at 32767.
TEST(MsAdpcm, LimitsADeltaThatGrowsAndGrows) {
  SoundBytes block(256, 0x77);  // each code more than doubles it
  std::fill_n(block.begin(), 7, 0);
  block[2] = 0x7F;
  const auto samples =
      TestConverter(soundFormat(msAdpcmSound), monoWords).convert<std::int16_t>(block, 1, 500);
  EXPECT_EQ(samples, SoundSamples(2) + SoundSamples(498, 32767));
}

TEST(IntegerFormats, GiveSamplesBackExactly) {
  // The known first sample lets each case state its stored bytes. Wider formats repeat the word
  // from the top to fill the low bytes: 0x1234 becomes 0x123412 or 0x12341234. The 24-bit value
  // reads the same in either byte order, so its first bytes don't tell the orders apart.
  const SoundSamples noise = SoundSamples{0x1234} + soundNoise(2 * 1500 - 1);
  const struct {
    FourCharacterCode format;
    bool littleEndian;
    SoundBytes first;
  } cases[] = {{bigEndianSound, false, {0x12, 0x34}},
               {littleEndianSound, false, {0x34, 0x12}},
               {integer24Sound, false, {0x12, 0x34, 0x12}},
               {integer24Sound, true, {0x12, 0x34, 0x12}},
               {integer32Sound, false, {0x12, 0x34, 0x12, 0x34}},
               {integer32Sound, true, {0x34, 0x12, 0x34, 0x12}}};
  for (const auto& [format, isLittleEndian, first] : cases) {
    TestConverter there(stereoWords, soundFormat(format, 2)),
        back(soundFormat(format, 2), stereoWords);
    if (isLittleEndian) {  // the compressor's settings serve the decompressor
      ASSERT_EQ(setAtoms(there, atom("enda"_4cc, {0, 1})), noError);
      Handle settings = nullptr;
      ASSERT_EQ(GetSoundConverterInfo(there, soundFormatAtomsInfo, &settings), noError);
      EXPECT_EQ(GetHandleLength(settings), 30);
      // The list is passed on as it was received, without setAtoms, so it must bring its own end.
      // The handle may be destroyed only after this call has read it.
      ASSERT_EQ(SetSoundConverterInfo(back, soundFormatAtomsInfo, toWord(*settings)), noError);
      DestroyHandle(settings);
    }
    const auto stored = there.convert<std::uint8_t>(noise, 1500, 3000 * first.size());
    EXPECT_TRUE(std::equal(first.begin(), first.end(), stored.begin()));
    EXPECT_EQ(back.convert<std::int16_t>(stored, 1500, 3000), noise);
  }
}

TEST(SoundConverter, ChangesSizeSignAndChannels) {
  // Chosen for rounding: as a byte, 0x7F80 would round up to 128 and is held at 127, 0xFFFF rounds
  // to 0 and 0x0080 to 1. Mixed to mono, the first pair gives (32640 - 32768) / 2 = -64, or
  // 0xFFC0, and the second gives 127 / 2 = 63.
  const SoundBytes words = littleEndian({0x7F80, 0x8000, 0xFFFF, 0x0080}), bytes = {0x00, 0xFF};
  const struct {
    SoundBufferDescription from, to;
    SoundBytes in;
    std::size_t frames;
    SoundBytes out;
  } cases[] = {
      {monoWords, soundFormat(offsetBinarySound, 1, 8), words, 4, {0xFF, 0x00, 0x80, 0x81}},
      {monoWords, soundFormat(littleEndianSound, 1, 8), words, 4, {0x7F, 0x80, 0x00, 0x01}},
      {soundFormat(bigEndianSound), soundFormat(offsetBinarySound, 1, 8), {0x40, 0x00}, 1, {0xC0}},
      {stereoWords, monoWords, words, 2, littleEndian({0xFFC0, 0x003F})},
      {soundFormat(offsetBinarySound, 1, 8),
       soundFormat(offsetBinarySound, 2, 8),
       bytes,
       2,
       {0, 0, 0xFF, 0xFF}},
      {soundFormat(bigEndianSound, 1, 8), monoWords, bytes, 2, littleEndian({0x0000, 0xFFFF})},
      {soundFormat(integer24Sound),
       soundFormat(offsetBinarySound, 1, 8),
       {0x7F, 0xFF, 0},
       1,
       {0xFF}},
      {soundFormat(littleEndianSound, 1, 24), monoWords, {9, 0x34, 0x12}, 1, {0x34, 0x12}},
      {soundFormat(littleEndianSound, 1, 32), monoWords, {9, 9, 0x34, 0x12}, 1, {0x34, 0x12}},
      {monoWords, soundFormat(littleEndianSound, 1, 32), {1, 2}, 1, {1, 2, 1, 2}},
      {soundFormat(littleEndianSound, 1, 24),
       soundFormat(littleEndianSound, 1, 32),
       {9, 1, 2},
       1,
       {1, 2, 1, 2}}};
  for (const auto& each : cases)
    EXPECT_EQ(TestConverter(each.from, each.to)
                  .convert<std::uint8_t>(each.in, each.frames, each.out.size()),
              each.out);

  const std::tuple<SoundBufferDescription, SoundBufferDescription, ErrorCode> refused[] = {
      {soundFormat(littleEndianSound, 0), monoWords, parameterError},
      {soundFormat(offsetBinarySound, 1, 4), monoWords, parameterError},
      {soundFormat(littleEndianSound, 1, 16, 0), monoWords, parameterError},
      {monoWords, soundFormat(bigEndianSound, 1, 8), badSoundFormatError},
      {monoWords, soundFormat(msAdpcmSound), unplayableFormatError},
      {monoWords, soundFormat(sixToOneSound, 1, 8), unplayableFormatError},
      {soundFormat(threeToOneSound, 1, 8), monoWords, noSoundHardwareError}};
  for (const auto& [from, to, error] : refused) EXPECT_EQ(TestConverter(from, to).error, error);
  const ComponentDescription source = {soundFilterType, "sour"_4cc};
  // Neither finished nor refused conversions may leave this component open.
  EXPECT_EQ(GetComponentOpenCount(FindNextMatchingComponent(0, &source)), 0);
}

// Doubling the rate blends neighbouring samples. If the flush kept the last 20000, the first
// results of the second sound would lie between it and 7.
TEST(SoundConverter, BeginsAnewWhenItWasFlushed) {
  TestConverter converter(soundFormat(littleEndianSound, 1, 16, 22050),
                          soundFormat(littleEndianSound, 1, 16, 44100));
  converter.convert<std::int16_t>(SoundSamples(100, 20000), 100, 200);
  // Both start at 1 so that the test sees the zeros being written. Nothing is pending, so there is
  // no need for a buffer.
  std::uint32_t packets = 1, bytes = 1;
  EXPECT_EQ(FlushSoundConverter(converter, nullptr, &packets, &bytes), noError);
  EXPECT_EQ(packets + bytes, 0u);
  EXPECT_EQ(converter.convert<std::int16_t>(SoundSamples(100, 7), 100, 200), SoundSamples(200, 7));
}

TEST(SoundConverter, ConvertsRatesWithinTheRoomThatItNames) {
  for (const auto [from, to, decibels] : {std::array{22050, 44100, 57},
                                          {44100, 48000, 68},
                                          {8000, 22050, 39},
                                          {8000, 48000, 39},
                                          {48000, 44100, 68},
                                          {44100, 11025, 80}}) {
    TestConverter converter(soundFormat(bigEndianSound, 1, 16, from),
                            soundFormat(littleEndianSound, 1, 16, to));
    std::uint32_t frames = 0, inputBytes = 0, outputBytes = 0;
    ASSERT_EQ(GetSoundConverterBufferSizes(converter, 65536, &frames, &inputBytes, &outputBytes),
              noError);
    const SoundSamples tone = sineTone(440, from, frames);
    SoundSamples stored = tone;
    for (std::int16_t& sample : stored) storeBigEndian(&sample, sample);
    // The room is exactly what GetSoundConverterBufferSizes named, so an estimate that is too
    // small would cut the result and fail the comparison below.
    const auto converted = converter.convert<std::int16_t>(stored, frames, outputBytes / 2);

    // Input frames per output frame in 16.16 fixed point: 22050 to 44100 gives 32768, a half.
    const std::uint64_t step = plain::rateStep(from, to);
    SoundSamples expected(outputBytes / 2), ideal;
    expected.resize(plain::resample(tone, 1, step, expected.data()));
    EXPECT_EQ(converted, expected) << from << ' ' << to;
    for (std::size_t i = 8; i < converted.size(); ++i) {
      // With a fractional step the output lags one input frame, because a value is blended from
      // the previous and the current one. For the half step, output 8 lies at 8 * 0.5 - 1 = 3. A
      // whole step, as from 44100 to 11025, has no lag.
      const double place = static_cast<double>(i * step) / 65536 - (step % 65536 ? 1 : 0);
      ideal.push_back(static_cast<std::int16_t>(
          std::lrint(16384 * std::sin(2 * std::numbers::pi * 440 * place / from))));
    }
    EXPECT_GE(signalToNoise(ideal, std::span(converted).subspan(8)), decibels) << from << ' ' << to;
  }
}

TEST(SoundConverter, MakesTheSameOfPiecesAsOfTheWhole) {
  const SoundSamples noise = soundNoise(64 * 1000);
  const SoundBytes samples = reinterpreted<std::uint8_t>(noise), packets = imaOf(noise);
  const struct {
    FourCharacterCode format;
    std::uint16_t channels, sampleSize, from, to;
    std::uint32_t packetBytes, packets, inPiece;
  } cases[] = {{littleEndianSound, 2, 16, 44100, 48000, 4, 44100 / 2, 882},
               {littleEndianSound, 1, 16, 48000, 44100, 2, 48000, 960},
               {littleEndianSound, 1, 16, 48000, 22050, 2, 48000, 1},
               {offsetBinarySound, 1, 8, 8000, 22050, 1, 8000, 77},
               {muLawSound, 2, 16, 16000, 48000, 2, 16000, 1001},
               {imaSound, 1, 16, 32000, 22050, 34, 900, 7}};
  for (const auto& each : cases) {
    const SoundBytes& data = each.format == imaSound ? packets : samples;
    const auto from = soundFormat(each.format, each.channels, each.sampleSize, each.from);
    const auto to = soundFormat(littleEndianSound, each.channels, 16, each.to);
    TestConverter atOnce(from, to), inPieces(from, to);
    // An upper bound for every case: 64 frames in an IMA packet, two channels and three times the
    // rate, as from 16000 to 48000.
    const std::size_t mostFromPacket = 64 * 2 * 3;
    const auto whole =
        atOnce.convert<std::int16_t>(data, each.packets, each.packets * mostFromPacket);
    // The second round runs after a reset and must give the same again, so nothing of the first
    // may survive in the converter.
    for (int round = 0; round < 2; ++round) {
      SoundSamples joined;
      for (std::uint32_t at = 0; at < each.packets; at += each.inPiece) {
        const auto first = data.begin() + at * each.packetBytes;
        // The last piece may be shorter: 8000 packets in pieces of 77 leave 69.
        const std::uint32_t count = std::min(each.inPiece, each.packets - at);
        const auto piece = inPieces.convert<std::int16_t>(
            SoundBytes(first, first + count * each.packetBytes), count, count * mostFromPacket);
        joined.insert(joined.end(), piece.begin(), piece.end());
      }
      EXPECT_EQ(joined, whole) << each.from << ' ' << each.to;
      ResetSoundConverter(inPieces);
    }
  }
}

TEST(SoundConverter, PlaysItsInputBackwards) {
  // A multiple of both 64 and 500, so the length is a whole number of IMA packets and of MS ADPCM
  // blocks.
  constexpr std::uint32_t frames = 500 * 64;
  const SoundBytes data = reinterpreted<std::uint8_t>(soundNoise(frames * 2));
  const SoundBytes blocks = plain::someMsAdpcm(256, 1, frames / 500);
  const struct {
    FourCharacterCode format;
    std::uint16_t channels, sampleSize;
    std::uint32_t packets;
    // Only IMA may differ. Played backwards, a packet can't continue from the one before it and
    // starts from its header, which lacks the low seven bits of the predictor. MS ADPCM headers
    // hold full samples.
    int tolerance;
  } cases[] = {{littleEndianSound, 2, 16, frames, 0}, {littleEndianSound, 1, 16, frames, 0},
               {offsetBinarySound, 1, 8, frames, 0},  {bigEndianSound, 2, 16, frames, 0},
               {muLawSound, 2, 16, frames, 0},        {imaSound, 1, 16, frames / 64, 128},
               {msAdpcmSound, 1, 16, frames / 500, 0}};
  for (const auto& each : cases) {
    const SoundBytes& input = each.format == msAdpcmSound ? blocks
                              : each.format == imaSound   ? imaOf(sineTone(440, 22050, frames))
                                                          : data;
    auto from = soundFormat(each.format, each.channels, each.sampleSize);
    const auto to = soundFormat(littleEndianSound, each.channels);
    const auto forwards =
        TestConverter(from, to).convert<std::int16_t>(input, each.packets, 2 * frames);
    from.flags = soundPlaysBackwards;
    const auto backwards =
        TestConverter(from, to).convert<std::int16_t>(input, each.packets, 2 * frames);
    ASSERT_EQ(backwards.size(), frames * each.channels);
    // Reverses the frames but not the channels within them. Of 64000 stereo samples, 0 is compared
    // with 63998 and 1 with 63999.
    const auto difference = [&](std::size_t i) {
      const std::size_t channel = i % each.channels;
      return std::abs(backwards[i] - forwards[forwards.size() - each.channels - i + 2 * channel]);
    };
    int most = 0;
    for (std::size_t i = 0; i < backwards.size(); ++i) most = std::max(most, difference(i));
    EXPECT_LE(most, each.tolerance) << std::hex << each.format << each.channels;
  }
}

TEST(SoundConverter, NamesBufferSizesInWholePackets) {
  const auto sizes = [](SoundBufferDescription from, SoundBufferDescription to,
                        std::uint32_t wanted) {
    // Starts at zero, and the error isn't looked at, so the case of less than one packet holds
    // whether the call writes zeros or nothing.
    std::array<std::uint32_t, 3> named = {};
    GetSoundConverterBufferSizes(TestConverter(from, to), wanted, &named[0], &named[1], &named[2]);
    return named;
  };
  using Sizes = std::array<std::uint32_t, 3>;
  EXPECT_EQ(sizes(stereoWords, soundFormat(offsetBinarySound, 1, 8, 11025), 4000),
            (Sizes{1000, 4000, 501}));
  // 1000 bytes are 500 frames, of which seven packets of 64 use 448. The limit applies to the
  // uncompressed side, so the opposite direction names the same seven packets.
  EXPECT_EQ(sizes(monoWords, soundFormat(imaSound), 1000), (Sizes{448, 896, 238}));
  EXPECT_EQ(sizes(soundFormat(imaSound), monoWords, 1000), (Sizes{7, 238, 896}));
  EXPECT_EQ(sizes(monoWords, soundFormat(imaSound), 100), Sizes{});
}

TEST(SoundConverter, FlushesJustThePacketThatIsBegun) {
  for (const std::uint16_t hertz : {8000, 22050, 48000}) {
    TestConverter converter(soundFormat(littleEndianSound, 1, 16, hertz), soundFormat(imaSound));
    EXPECT_TRUE(converter.convert<std::uint8_t>(soundNoise(10), 10, 34).empty());
    SoundBytes packet(34);
    // The ten samples stay below 64 at each rate, so the first flush fills up one packet and the
    // second finds nothing left.
    for (const std::uint32_t expected : {34, 0}) {
      std::uint32_t packets = 9, bytes = 9;
      EXPECT_EQ(FlushSoundConverter(converter, packet.data(), &packets, &bytes), noError);
      EXPECT_EQ(bytes, expected) << hertz;
    }
  }
  const SoundSamples noise = soundNoise(6400);  // in pieces, packets are the same
  TestConverter converter(monoWords, soundFormat(imaSound));
  SoundBytes packets;
  // A piece is shorter than a packet: the first 50 samples give nothing, the next 50 give one
  // packet and leave 36 waiting. The length has to be a multiple of 50 for the iterator to meet
  // the end.
  for (auto at = noise.begin(); at != noise.end(); at += 50)
    packets =
        std::move(packets) + converter.convert<std::uint8_t>(SoundSamples(at, at + 50), 50, 34);
  EXPECT_EQ(packets, imaOf(noise));
}

TEST(SoundFormats, HaveNames) {
  CountedString name;
  for (const auto& [format, expected] : {std::pair{offsetBinarySound, "None"},
                                         {imaSound, "IMA 4:1"},
                                         {sixToOneSound, "TESE 6-to-1"}}) {
    EXPECT_EQ(GetSoundFormatName(format, name), noError);
    EXPECT_EQ(name.view(), expected);
  }
  EXPECT_EQ(GetSoundFormatName("what"_4cc, name), unplayableFormatError);
}

TEST(RatioCompression, KeepsAToneAndCarriesItsStateFromCallToCall) {
  constexpr std::uint32_t count = 6000;
  const SoundSamples tone = sineTone(440, 22050, count);
  SoundBytes stereo;  // the tone on the right, beside the loudest noise
  // The shift binds tighter than the exclusive or: the sample is rounded to its high byte, and
  // then the sign bit is flipped to make it offset binary, so silence is 0x80.
  for (std::size_t i = 0; i < count; ++i)
    stereo.insert(stereo.end(), {static_cast<std::uint8_t>(i % 2 * 255),
                                 static_cast<std::uint8_t>((tone[i] + 128) >> 8 ^ 0x80)});
  const struct {
    RatioCompression* compress;
    RatioExpansion* expand;
    // Six samples make one packet of packetBytes. The expanded sound lags the tone by delay
    // samples, which the comparison skips.
    std::uint32_t packetBytes, delay;
    double decibels;
  } ratios[] = {{Compress3to1, Expand3to1, 2, 0, 25}, {Compress6to1, Expand6to1, 1, 4, 23}};
  for (const auto& [compress, expand, packetBytes, delay, decibels] : ratios) {
    SoundBytes packets(count / 6 * packetBytes), back(count), inPieces = packets,
                                                              backInPieces = back;
    compress(stereo.data(), packets.data(), count, nullptr, nullptr, 2, 1);  // the index runs high
    expand(packets.data(), back.data(), count / 6, nullptr, nullptr, 1, 1);
    // Null states mean a fresh start, so the loud left channel compressed just before must leave
    // no trace in this result, which overwrites it.
    compress(stereo.data(), packets.data(), count, nullptr, nullptr, 2, 2);
    expand(packets.data(), back.data(), count / 6, nullptr, nullptr, 1, 1);
    SoundSamples widened;
    for (const int sample : back)
      widened.push_back(static_cast<std::int16_t>((sample - 128) * 256));
    EXPECT_GT(signalToNoise(tone, std::span(widened).subspan(delay)), decibels);

    RatioCompressionState compression = {};
    RatioExpansionState expansion = {};
    // Puts a filler packet for the left channel before each real one, so the expansion has to pick
    // out the right channel.
    SoundBytes twoChannels;
    for (std::size_t i = 0; i < packets.size(); ++i) {
      if (i % packetBytes == 0) twoChannels.insert(twoChannels.end(), packetBytes, 0x55);
      twoChannels.push_back(packets[i]);
    }
    // Each call takes 60 samples, or ten packets, and passes one state as both input and output so
    // that the next call continues. At 60 with two-byte packets, writing starts at byte 20 of
    // inPieces and reading at byte 40 of twoChannels, which holds two packets for every six
    // samples.
    for (std::size_t at = 0; at < count; at += 60) {
      compress(&stereo[2 * at], &inPieces[at / 6 * packetBytes], 60, &compression, &compression, 2,
               2);
      expand(&twoChannels[at / 3 * packetBytes], &backInPieces[at], 10, &expansion, &expansion, 2,
             2);
    }
    EXPECT_EQ(inPieces, packets);
    EXPECT_EQ(backInPieces, back);
    compress(stereo.data(), nullptr, 5, nullptr, nullptr, 2, 2);  // too few to write anything
  }
}

}  // namespace
}  // namespace lumenfold
