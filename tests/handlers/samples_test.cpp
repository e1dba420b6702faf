// Samples go into a media and come back, checked against plain lists.
#include <gtest/gtest.h>
#include <lumenfold/lumenfold.h>

#include <random>

#include "handlers/media_tools.h"
#include "support/plain_movie_reader.h"
#include "support/stand_ins.h"
#include "support/stored_atoms.h"
#include "support/temporary_folder.h"

using namespace lumenfold;
using plain::Sample;
using stored::atom;
using stored::longs;

namespace {

// Sixteen bytes with no fields of a particular media type, which is enough for generic media.
const std::string plainDescription = bytesOfValue(SampleDescription{16, "test"_4cc});

// Puts a zero long, the version and flags, in front of the words. A test that needs another
// version calls atom() itself.
std::string table(const char* type, std::initializer_list<std::int64_t> words) {
  return atom(type, longs({0}) + longs(words));
}

/// The words behind version and flags of a child of 'stbl'.
std::vector<std::uint32_t> wordsOf(const std::string& minf, const char* type) {
  const plain::Atom found = plain::top(minf) / "minf" / "stbl" / type;
  std::vector<std::uint32_t> words;
  // Starts at 4 to skip version and flags, so index 0 is the first word of the table proper, often
  // its entry count.
  for (std::size_t at = 4; at < found.payload.size(); at += 4) words.push_back(found.at(at));
  return words;
}

Sample sampleOf(std::uint32_t offset, std::uint32_t size, std::uint32_t time,
                std::uint32_t duration, std::uint32_t description, bool sync,
                std::uint32_t chunk = 0) {
  return {offset, size, time, duration, description, sync, chunk};
}

// Decodes 'minf' with the plain reader and not with the media handler, so the expected list does
// not come from the code under test.
std::vector<Sample> storedSamples(const std::string& minf) {
  return plain::samplesOfMedia(plain::top(minf) / "minf");
}

class Samples : public testing::Test {
 protected:
  Media newMedia(FourCharacterCode type = genericMediaType) {
    return TrackNewMedia(MovieNewTrack(movie, 0, 0, 0), type, 600, nullptr, 0);
  }
  // Adds the records under plainDescription. The handler is passed one less than the number of
  // records, so the list must not be empty: zero minus one would wrap around.
  static std::int32_t add(Media media, std::vector<SampleReferenceRecord> records,
                          std::uint16_t flags = addWithoutSearch, TimeValue* time = nullptr) {
    return MediaHandlerAddSampleReferences(MediaGetHandler(media), TestHandle(plainDescription),
                                           flags, time, nullptr, 0, records.size() - 1,
                                           records.data(), nullptr);
  }
  // Makes records of one sync sample each, where each begins at the byte at which the one before
  // ends. With a size of 100 they lie at 0, 100, 200 and so on.
  static std::vector<SampleReferenceRecord> adjacent(int count, std::int32_t size,
                                                     TimeValue duration) {
    std::vector<SampleReferenceRecord> records;
    for (int i = 0; i < count; ++i) records.push_back({i * size, size, duration, 1, 0});
    return records;
  }

  // Members are destroyed in reverse order, so the movie goes first and the client scope, which
  // has to outlast it, goes last.
  MovieClientScope client;
  TemporaryFolder folder;
  MemoryMovie movie;
};

TEST_F(Samples, ComeBackFromAFileAsTheyWentIn) {
  const std::pair<FourCharacterCode, std::string> kinds[] = {
      {videoMediaType, bytesOfValue(describeVideo({}))}, {genericMediaType, plainDescription}};
  for (const auto& [type, firstDescription] : kinds) {
    // Changes just the four format bytes behind the size, every seven samples: 0 to 6 get "efgh",
    // 7 to 13 "abcd", 14 to 20 "efgh" again. Thirty samples thus switch description four times but
    // use two different ones.
    const auto descriptionOf = [&, first = firstDescription](int i) {
      return first.substr(0, 4) + (i / 7 % 2 ? "abcd" : "efgh") + first.substr(8);
    };
    FileMovie written(folder.spec("a.mov"));
    const Track track = addTrack(written, type, 600, 8, 6, [&](Media media) {
      const TestHandle description;  // one handle, changed between the samples
      for (int i = 0; i < 30; ++i) {
        SetHandleBytes(descriptionOf(i).data(), description, descriptionOf(i).size());
        // Sizes differ from sample to sample, durations grow by one every fourth sample, and every
        // fifth sample is a sync sample, so that neither sizes, durations nor flags can be stored
        // as one common value.
        ASSERT_EQ(MediaAddSample(media, TestHandle(noiseBytes(100 + i, i)), 0, 100 + i, 10 + i / 4,
                                 description, 1, i % 5 ? sampleNotSync : 0, nullptr),
                  noError);
      }
      // Before the edits end, the bytes are still in the write buffer.
      const TestHandle data;
      MediaGetSample(media, data, 0, nullptr, 0, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                     nullptr);
      EXPECT_EQ(data.bytes(), noiseBytes(100, 0));
    });
    // Numbers count from 1: sample 3 is i = 2, which is no sync sample, and sample 6 is i = 5,
    // which is one.
    MediaHandlerSetShadowSync(MediaGetHandler(TrackGetMedia(track)), 3, 6);
    MediaSetSampleId(TrackGetMedia(track), 4, 0x01020304);
    written.save();
    const OwnedMovie opened = openMovie(folder.spec("a.mov"));
    const Media media = TrackGetMedia(MovieGetTrackByIndex(opened, 1));
    const std::string file = folder.read("a.mov"), minf = informationOf(media);
    EXPECT_NE(file.find(minf), std::string::npos) << "written anew, 'minf' is the same";
    // The length of 12 is needed because the literal contains zeros, at which a string made from
    // the pointer alone would end. Behind the name and a zero long comes a four with its low byte
    // first.
    EXPECT_NE(minf.find(std::string("stid\0\0\0\0\4\0\0\0", 12)), std::string::npos);
    // Five runs of samples, but a description that returns is found again and not added twice.
    EXPECT_EQ(MediaGetSampleDescriptionCount(media), 2);

    const auto stored = storedSamples(minf);
    ASSERT_EQ(stored.size(), 30u);
    for (int i = 0; i < 30; ++i) {
      const TestHandle data, description;
      TimeValue time = 0, duration = 0;
      std::uint16_t flags = 0;
      // The time asked for lies 3 units into the sample, which lasts at least 10, so the call must
      // find the sample around it and report its start and not the time given.
      ASSERT_EQ(MediaGetSample(media, data, 0, nullptr, stored[i].time + 3, &time, &duration,
                               description, nullptr, 1, nullptr, &flags),
                noError);
      EXPECT_EQ(data.bytes(), noiseBytes(100 + i, i));
      // The plain reader's offset and size must lead to the same bytes in the file that the media
      // returned.
      EXPECT_EQ(file.substr(stored[i].offset, stored[i].size), data.bytes());
      EXPECT_EQ(std::tuple(time, duration, flags == 0),
                std::tuple(TimeValue(stored[i].time), 10 + i / 4, i % 5 == 0));
      // Bytes 8 to 15 are left out on both sides. They include the data reference index, which
      // says where the samples lie and not what they are.
      EXPECT_EQ(description.bytes().erase(8, 8), descriptionOf(i).erase(8, 8));
    }
  }
}

// Stores ten seconds of stereo sound once as plain 16-bit frames of 4 bytes and once as packets of
// 64 frames in 68 bytes, then collects the bytes both through the plain list and through the
// media.
TEST_F(Samples, OfLongSoundAreSplitByBytesAtWholePackets) {
  for (const auto& [format, packetFrames, packetBytes] :
       {std::tuple("twos"_4cc, 1, 4), {"ima4"_4cc, 64, 68}}) {
    SoundDescription description = describeSound({.rate = 22050});
    description.format = format;
    description.channelCount = 2;
    // Rounds down to whole packets: 220500 / 64 is 3445, which leaves 220480 frames and 3445 * 68
    // = 234260 bytes. With single frames nothing is lost, and the sound has 882000 bytes.
    const std::int32_t frames = 220500 / packetFrames * packetFrames;
    const std::string sound = noiseBytes(frames / packetFrames * packetBytes);
    FileMovie written(folder.spec("s.mov"));
    addTrack(written, soundMediaType, 22050, 0, 0,
             [&](Media media) { addSamples(media, description, sound, 1, frames); });
    written.save();
    const OwnedMovie opened = openMovie(folder.spec("s.mov"));
    const Media media = TrackGetMedia(MovieGetTrackByIndex(opened, 1));
    // The size table says that each frame has size 1, whatever the format. The true number of
    // bytes therefore has to come from the sound description.
    EXPECT_EQ(wordsOf(informationOf(media), "stsz"),
              (std::vector<std::uint32_t>{1, std::uint32_t(frames)}));
    // For 'twos' this averages 11025 frames a chunk, half a second. The 3445 packets of 'ima4' do
    // not divide by twenty, so there the chunks cannot all be equally long.
    EXPECT_EQ(wordsOf(informationOf(media), "stco")[0], 20u);
    EXPECT_EQ(MediaGetDataSize(media, 0, frames), std::ssize(sound));
    const std::string file = folder.read("s.mov"), minf = informationOf(media);
    EXPECT_NE(file.find(minf), std::string::npos) << "written anew, 'minf' is the same";
    std::string found;
    const std::vector<Sample> listed = storedSamples(minf);
    // Steps from packet to packet. Since the listed size of a frame is 1, the listed offsets are
    // right only where a chunk begins; within a chunk the offset advances by the bytes of a packet
    // instead. A chunk that ended inside a packet would make the collected bytes differ from the
    // sound.
    for (std::size_t frame = 0, offset = 0; frame < listed.size(); frame += packetFrames) {
      const bool beginsChunk = frame == 0 || listed[frame].chunk != listed[frame - 1].chunk;
      offset = beginsChunk ? listed[frame].offset : offset + packetBytes;
      found += file.substr(offset, packetBytes);
    }
    EXPECT_TRUE(found == sound);

    std::string back;
    // Asks for up to 5000 frames and moves on by the number that came, as one call may return
    // fewer. Each frame lasts one time unit, so the count is also the step in time.
    for (std::int32_t time = 0, count = 0; time < frames; time += count) {
      const TestHandle data;
      ASSERT_EQ(MediaGetSample(media, data, 0, nullptr, time, nullptr, nullptr, nullptr, nullptr,
                               5000, &count, nullptr),
                noError);
      back += data.bytes();
    }
    EXPECT_TRUE(back == sound);
  }
}

// The version 1 fields claim 64 frames in a packet but no bytes, so the size has to follow from
// format, channels and bits. 64 frames of 24-bit stereo take 64 * 2 * 3 = 384 bytes, and one
// 'ima4' packet takes 34 bytes a channel, 68 in all. No channels or 12 bits give an error.
TEST_F(Samples, OfSoundTakeTheirBytesFromADescriptionThatMakesSense) {
  const struct {
    FourCharacterCode format;
    std::int16_t channels, bits;
    std::int32_t bytes;  // of 64 frames, or the error
  } cases[] = {{"twos"_4cc, 2, 24, 64 * 6},
               {"sowt"_4cc, 2, 32, 64 * 8},
               {"in24"_4cc, 2, 24, 64 * 6},
               {"ima4"_4cc, 2, 16, 68},
               {"twos"_4cc, 0, 16, unplayableFormatError},
               {"twos"_4cc, 1, 12, unplayableFormatError}};
  for (const auto& test : cases) {
    SoundDescriptionVersion1 description = {describeSound({}), 64, 0, 0, 2};  // packets of no bytes
    // The size has to cover the added fields, or they would not count as part of the description.
    description.size = sizeof description;
    description.version = 1;
    description.format = test.format;
    description.channelCount = test.channels;
    description.sampleSize = test.bits;
    const InstanceReference handler = MediaGetHandler(newMedia(soundMediaType));
    MediaHandlerFindOrAddDescription(handler, TestHandle(bytesOfValue(description)), nullptr,
                                     nullptr);
    std::int32_t bytes = 0;
    const std::int32_t error = SampleTableGetGroupBytes(handler, 1, 64, 0, &bytes);
    // Folds the error and the byte count into one value, so that one column of the table can hold
    // either.
    EXPECT_EQ(error ? error : bytes, test.bytes);
  }
}

// One media draws its samples from its own movie file, a file named by URL, a block of memory and
// a resource. They must be found in the running movie, after saving and opening, and in a
// flattened copy.
TEST_F(Samples, LieWhereTheirDataReferenceSays) {
  // The file name has a space, which the URL below writes as %20.
  folder.write("url data.bin", "");
  const TestHandle memory;
  const FileSpec resourceFile = folder.spec("r.rsr");
  CreateResourceFileByName(resourceFile.name);
  const ResourceFileRef resources =
      OpenResourceFileFromSpec(&resourceFile, FilePermission::readWrite);
  // The two dots are skipped by the offset of 2 at which the sample is added later; the 15 bytes
  // behind them are "from a resource".
  AddResourceToCurrentFile(newHandle("..from a resource"), "data"_4cc, 300, CountedString(""));
  CloseResourceFile(resources);
  const std::pair<FourCharacterCode, std::string> references[] = {
      {urlReferenceType, "file://" + folder.host("url%20data.bin").string()},
      {handleReferenceType, bytesOfValue(Handle(memory))},
      {resourceReferenceType,
       locatorOf(resourceFile) + bytesOfValue("data"_4cc) + bytesOfValue(std::int16_t{300})}};

  FileMovie written(folder.spec("a.mov"));
  const Media media = TrackGetMedia(addTrack(written, genericMediaType, 600, 0, 0, [](Media own) {
    addSamples(own, SampleDescription{16}, "at home", 1);
  }));
  for (const auto& [type, reference] : references) {
    SampleDescription description = {16, "test"_4cc};
    ASSERT_EQ(MediaAddDataRef(media, &description.dataReferenceIndex, TestHandle(reference), type),
              noError);
    // Chooses the reference that the next opening of the data handlers is for, so it has to come
    // before that call.
    MediaSetDataRefIndex(media, description.dataReferenceIndex);
    if (type == resourceReferenceType) {
      // The resource cannot be opened for writing, so its sample is added by offset and size, and
      // the bytes are those that lie there already.
      EXPECT_NE(MediaOpenDataHandlers(media), noError);
      MediaAddSampleReference(media, 2, 15, 1, TestHandle(bytesOfValue(description)), 1, 0,
                              nullptr);
      continue;
    }
    // Adding bytes has to fail until the data handlers are open, and the failed call must leave no
    // sample behind: the times checked below would shift by one.
    EXPECT_THROW(addSamples(media, description, "too early", 1), std::runtime_error);
    ASSERT_EQ(MediaOpenDataHandlers(media), noError);
    addSamples(media, description, type == urlReferenceType ? "by address" : "in memory", 1);
    MediaCloseDataHandlers(media);
  }
  // Another handler takes the media over, and must find the other files still.
  const ComponentDescription generic = {mediaHandlerType, genericMediaType};
  ASSERT_EQ(MediaSetHandler(media, FindNextMatchingComponent(0, &generic)), noError);
  // The sample "at home" is already in the track at time 0. The other three have media times 1 to
  // 3 and go in at the same track times.
  TrackInsertMedia(MediaGetTrack(media), 1, 1, 3, fixedOne);
  // Each sample lasts one unit, so the track times 0 to 3 stand for the four sources in the order
  // they were added.
  const auto expectSamples = [](Movie holder) {
    ASSERT_NE(holder, nullptr);
    TimeValue time = 0;
    for (const char* bytes : {"at home", "by address", "in memory", "from a resource"})
      EXPECT_EQ(sampleAt(MovieGetTrackByIndex(holder, 1), time++), bytes);
  };
  expectSamples(written);
  written.save();
  written.dispose();
  const OwnedMovie opened = openMovie(folder.spec("a.mov"));
  expectSamples(opened);

  const FileSpec flat = folder.spec("flat.mov");
  std::int16_t id = movieInDataFork;
  MovieFlattenToFile(opened, 0, &flat, 0, 0, createWithoutResourceFork, &id, nullptr);
  ASSERT_EQ(TakeMovieError(), noError);
  // Empties two of the sources. The flattened movie still has to return their samples, which shows
  // that it carries the bytes itself and no longer refers to them.
  folder.write("url data.bin", "");
  ResizeHandle(memory, 0);
  expectSamples(openMovie(flat));
}

// Two tracks that are alike except for the media handler's private data may share segments only if
// that data is equal. Empty data against "one" counts as different too.
TEST_F(Samples, OfMediaWithOtherPrivateDataStayInATrackOfTheirOwn) {
  const auto trackWith = [](Movie holder, const char* data) {
    const Track track = addTrack(holder, genericMediaType, 600, 0, 0, [](Media media) {
      addSamples(media, SampleDescription{16}, "sample", 600);
    });
    DerivedMediaSetPrivateData(TrackGetMediaHandler(track), TestHandle(data));
    return track;
  };
  const Track track = trackWith(movie, "one");
  for (const std::string data : {"one", "two", ""}) {
    const MemoryMovie other;
    EXPECT_EQ(TrackCanShareSegments(trackWith(other, data.c_str()), track), data == "one") << data;
  }
}

TEST_F(Samples, AreListedInATableOfReferencesAndFoundByIt) {
  const Media source = TrackGetMedia(addVideoTrack(movie, {.frames = 6, .syncEvery = 3}));
  const TestHandle description(""), stored("");
  SampleReferenceRecord records[8];
  std::int32_t index = 0, count = 0;
  TimeValue time = -1;
  ASSERT_EQ(
      MediaGetSampleReferenceTable(source, 70, &time, description, &index, 8, &count, records),
      noError);
  // Samples last 60 units, so the time 70 lies in the second sample and the table begins at its
  // start.
  EXPECT_EQ(time, 60);
  ASSERT_EQ(MediaGetSampleDescription(source, index, stored), noError);
  EXPECT_EQ(contentsOf(stored), contentsOf(description));
  EXPECT_EQ(MediaGetSyncSampleCount(source), 2);

  // Such a table can only name samples that a media has already.
  EXPECT_EQ(MediaAddSampleReferenceTable(source, description, count, records, &time), noError);
  EXPECT_EQ(time, 60);
  EXPECT_EQ(MediaGetSampleCount(source), 6);
  EXPECT_EQ(
      MediaAddSampleReferenceTable(newMedia(videoMediaType), description, count, records, &time),
      sampleRecordNotFoundError);
}

TEST_F(Samples, KeepTheirIdsShadowsAndDataReferencesInAFile) {
  FileMovie made(folder.spec("a.mov"));
  Media media = TrackGetMedia(addVideoTrack(made, {.syncEvery = 5}));
  // Set and then read back through the opened file, as are the sample's id and the data reference,
  // so the values have to pass through the stored tables.
  ASSERT_EQ(MediaSetShadowSync(media, 3, 6), noError);
  ASSERT_EQ(MediaSetSampleId(media, 4, 77), noError);
  ASSERT_EQ(MediaSetMaximumChunkSize(media, 5000), noError);
  std::int32_t value = 0;
  EXPECT_EQ(MediaGetMaximumChunkSize(media, &value), noError);
  EXPECT_EQ(value, 5000);
  made.save();

  const OwnedMovie opened = openMovie(folder.spec("a.mov"));
  media = TrackGetMedia(MovieGetTrackByIndex(opened, 1));
  EXPECT_EQ(MediaGetShadowSync(media, 3, &value), noError);
  EXPECT_EQ(value, 6);
  // The reverse of MediaGetSampleId below: the id 77 leads back to sample number 4.
  EXPECT_EQ(MediaFindSampleById(media, 77, &value), noError);
  EXPECT_EQ(value, 4);
  std::uint32_t id = 0;
  EXPECT_EQ(MediaGetSampleId(media, 4, &id), noError);
  EXPECT_EQ(id, 77u);

  FourCharacterCode type = 0;
  CountedString name;
  MediaGetHandlerDescription(media, &type, name, nullptr);
  EXPECT_EQ(type, videoMediaType);
  MediaGetDataHandlerDescription(media, 1, &type, name, nullptr);
  EXPECT_EQ(type, fileReferenceType);
  std::int16_t count = 0;
  EXPECT_EQ(MediaGetDataRefCount(media, &count), noError);
  EXPECT_EQ(count, 1);
  Handle reference = nullptr;
  std::uint32_t attributes = 0;
  ASSERT_EQ(MediaGetDataRef(media, 1, &reference, &type, &attributes), noError);

  // Another movie's media, pointed at this file, finds its samples there.
  const Track other = addVideoTrack(movie, {.blue = 9});
  std::int32_t offset = 0;
  // Takes offset and size of the first sample, which are all the borrower needs besides the
  // reference to the file.
  MediaGetSampleReference(media, &offset, &value, 0, nullptr, nullptr, nullptr, nullptr, 1, nullptr,
                          nullptr);
  const Media borrower = TrackNewMedia(other, videoMediaType, 600, nullptr, 0);
  ASSERT_EQ(MediaSetDataRef(borrower, 1, reference, type), noError);
  // The borrower has to manage without the caller's handle from here on.
  DestroyHandle(reference);
  ASSERT_EQ(MediaAddSampleReference(borrower, offset, value, 600,
                                    TestHandle(bytesOfValue(describeVideo({}))), 1, 0, nullptr),
            noError);
  TrackInsertMedia(other, 0, 0, 600, fixedOne);
  EXPECT_EQ(sampleAt(other, 0), frameBytes({}, 0));
}

TEST_F(Samples, GoToADataHandlerThatDoesNotKnowItsSize) {
  struct Handler {
    std::int32_t abilities(Handle, std::uint32_t* out) {
      // The comma stores the answer and then returns 0, which means no error.
      return *out = dataHandlerCanRead | dataHandlerCanWrite, 0;
    }
    std::int32_t size(std::int32_t* out) { return *out = -1, 0; }
  };
  const StandIn<Handler, Answers<DataHandlerCanUseDataRef, &Handler::abilities>,
                Answers<DataHandlerGetFileSize, &Handler::size>, Accepts<DataHandlerSetDataRef>,
                Accepts<DataHandlerOpenForWrite>, Accepts<DataHandlerAppend>>
      handler(dataHandlerType, "tape"_4cc);
  const Media media = TrackNewMedia(MovieNewTrack(movie, 0, 0, 0), genericMediaType, 600,
                                    TestHandle("reel"), "tape"_4cc);
  ASSERT_EQ(MediaOpenDataHandlers(media), noError);
  addSamples(media, SampleDescription{16, "test"_4cc}, "bytes", 1);
  EXPECT_EQ(MediaGetDuration(media), 1);
  movie.dispose();
}

TEST_F(Samples, AreFoundInTheOlderLayouts) {
  // The two dots make offset 2 the start of "ab" and offset 4 the start of "cd".
  folder.write("data", "..abcdefgh");
  const std::string locator = locatorOf(folder.spec("data"));
  const auto read = [&](Media media, const std::string& storedLocator) {
    // Runs in 'stsc' take four words here and not three, and begin with a sample number. Chunk 1
    // has three samples of two bytes from offset 4, "cd", "ef" and "gh"; chunk 2 has one from
    // offset 2, "ab".
    const std::string tables = atom("stsd", longs({0, 1}) + atom("test", longs({0, 1}))) +
                               table("stgs", {1, 4, 1}) + table("stsz", {2, 4}) +
                               table("stsc", {2, 1, 1, 3, 1, 4, 2, 1, 1}) +
                               table("stco", {2, 4, 2});
    const TestHandle input(
        atom("minf", atom("gmhd", table("gmin", {0, 0, 0})) +
                         atom("dinf", atom("dref", std::string(20, 0) + storedLocator)) +
                         atom("stbl", tables)));
    // The last field selects the layout by which the reader takes the atoms; the bytes themselves
    // do not say it.
    AtomReaderCursor cursor = {input, 0, std::uint32_t(GetHandleLength(input)), olderAtomLayout};
    return MediaHandlerReadInformation(MediaGetHandler(media), &cursor, media);
  };
  // One byte less in the locator has to fail the whole read.
  EXPECT_EQ(read(newMedia(), locator.substr(0, locator.size() - 1)), badMovieAtomError);
  const Media media = newMedia();
  ASSERT_EQ(read(media, locator), noError);
  // The duration is not part of 'minf', so it is set by hand before the insertion uses it.
  MediaSetDuration(media, 4);
  TrackInsertMedia(MediaGetTrack(media), 0, 0, 4, fixedOne);
  // Time 2 is the last sample of the first chunk and time 3 the first of the second, so the pair
  // crosses the change of run.
  EXPECT_EQ(sampleAt(MediaGetTrack(media), 2) + sampleAt(MediaGetTrack(media), 3), "ghab");
}

// Each limit is tried at the exact length and one byte below. Behind the atom's 8-byte header and
// 8 more bytes, video needs 70 bytes of fields and sound needs 20.
TEST_F(Samples, WithDescriptionsOrReferencesThatAreCutShortAreRefused) {
  const auto read = [&](FourCharacterCode type, const std::string& header, std::string fields) {
    const std::string description = atom("test", std::string(8, 0) + fields);
    return readInformation(
        newMedia(type),
        atom("minf", header + atom("stbl", atom("stsd", longs({0, 1}) + description))));
  };
  const std::string video = table("vmhd", {0, 0}), sound = table("smhd", {0});
  EXPECT_EQ(read(videoMediaType, video, std::string(70, 0)), noError);
  EXPECT_EQ(read(videoMediaType, video, std::string(69, 0)), badMovieAtomError);
  EXPECT_EQ(read(videoMediaType, video, std::string(70, 0) + longs({0, 200})),
            badMovieAtomError);  // 201 colours
  EXPECT_EQ(read(soundMediaType, sound, std::string(20, 0)), noError);
  EXPECT_EQ(read(soundMediaType, sound, std::string(19, 0)), badMovieAtomError);
  // The first long sets version 1, which needs 16 bytes more than the plain sound fields, 36 in
  // all. Here there are 4 + 31 = 35.
  EXPECT_EQ(read(soundMediaType, sound, longs({0x10000}) + std::string(31, 0)), badMovieAtomError);

  const OwnedInstance resources(OpenFirstMatchingInstance(dataHandlerType, resourceReferenceType));
  // The reference ends after the resource type and lacks the two bytes of the id.
  EXPECT_EQ(DataHandlerSetDataRef(resources, TestHandle(locatorOf(folder.spec("r")) + "data")),
            parameterError);
}

TEST_F(Samples, WithoutBytesOrDurationKeepTheirPlace) {
  const Media media = newMedia();
  // The first sample has neither bytes nor duration, the second has five bytes but no duration.
  ASSERT_EQ(add(media, {{0, 0, 0, 1, 0}, {0, 5, 0, 1, 0}}), noError);
  // The leading 0 means that sizes are listed one by one: two samples, of 0 and 5 bytes.
  EXPECT_EQ(wordsOf(informationOf(media), "stsz"), (std::vector<std::uint32_t>{0, 2, 0, 5}));
  // A duration of 0 counts as 1, since otherwise both samples would begin at the same time and
  // could not be told apart by it.
  EXPECT_EQ(MediaGetDuration(media), 2);
}

// Builds random samples in a media and in a plain list side by side, then compares the stored
// tables and the answers to lookups. The seeds are fixed, so a failure can be repeated.
TEST_F(Samples, AreFoundAsInAPlainList) {
  for (std::uint32_t seed = 0; seed < 12; ++seed) {
    std::mt19937 random(seed);
    const Media media = newMedia();
    const InstanceReference handler = MediaGetHandler(media);
    // Runs through 0, 700 and 1400 from seed to seed; with 700, for example, no more than seven
    // samples of 100 bytes fit.
    MediaSetMaximumChunkSize(media, seed % 3 * 700);
    std::int16_t lastReference = 0;
    MediaAddDataRef(media, &lastReference, TestHandle(bytesOfValue(Handle{})), handleReferenceType);
    std::vector<Sample> list;
    for (std::int32_t call = 0, offset = 0, time = 0; call < 12; ++call) {
      std::vector<SampleReferenceRecord> records(1 + random() % 6);
      // Three formats and the available data references are mixed, so descriptions return and the
      // handler has to give the index of the earlier one.
      const TestHandle description(bytesOfValue(SampleDescription{
          16, std::uint32_t(random() % 3), 0, 0, std::int16_t(1 + random() % lastReference)}));
      std::int32_t index = 0;
      MediaHandlerFindOrAddDescription(handler, description, &index, nullptr);
      for (auto& record : records) {
        // Every fourth seed uses one size throughout, so both a common size and listed sizes
        // occur.
        const std::int32_t size = seed % 4 ? 100 + random() % 3 * 50 : 100,
                           count = 1 + random() % 8, duration = 1 + random() % 3;
        // The first sample is always a sync sample, which stops the backward search for a key
        // further down. Odd seeds have nothing but sync samples.
        const bool sync = list.empty() || seed % 2 || random() % 3 == 0;
        // One record in four, on average, leaves a gap of 7 bytes, which a chunk cannot span.
        // Offsets only grow, so no new record matches an older sample although the call may search
        // for one.
        record = {offset += random() % 4 ? 0 : 7, size * count, duration, count,
                  sync ? std::uint16_t{0} : sampleNotSync};
        for (int i = 0; i < count; ++i, offset += size, time += duration)
          list.push_back(sampleOf(offset, size, time, duration, index, sync));
      }
      ASSERT_EQ(MediaHandlerAddSampleReferences(handler, description, 0, nullptr, nullptr, 0,
                                                records.size() - 1, records.data(), nullptr),
                noError);
    }
    const auto stored = storedSamples(informationOf(media));
    // The plain list makes no claim about chunks, so these are taken from the stored tables; the
    // other fields are compared. at() throws if too few samples were stored.
    for (std::size_t i = 0; i < list.size(); ++i) list[i].chunk = stored.at(i).chunk;
    ASSERT_EQ(stored, list);

    const std::int32_t count = list.size();
    for (std::int32_t step = 0; step < 3 * count; ++step) {
      // Goes forward, then backward, then at random, so that a lookup may follow one for either
      // neighbour or for a distant sample. With 10 samples, step 10 gives index 9 and step 19
      // gives index 0.
      const std::int32_t i = step < count       ? step
                             : step < 2 * count ? 2 * count - 1 - step
                                                : random() % count;
      std::int32_t number = 0, offset = 0, size = 0, description = 0;
      std::uint16_t flags = 0;
      ChunkPlace place;
      TimeValue start = 0, duration = 0, syncTime = 0, nextSync = 0;
      // Any time within the sample will do, not just its start.
      const TimeValue time = list[i].time + random() % list[i].duration;
      MediaTimeToSample(media, time, &number, nullptr, nullptr);
      MediaGetSampleReference(media, &offset, &size, time, &start, &duration, nullptr, &description,
                              1, nullptr, &flags);
      SampleTableSampleToChunk(handler, number, &place);
      const Sample found =
          sampleOf(offset, size, start, duration, description, flags == 0, place.chunk);
      ASSERT_EQ(std::pair(number, found), std::pair(i + 1, list[i]));

      // The key is the nearest sync sample at or before this one; next is the first one behind it,
      // or count if there is none, for which the handler must answer -1.
      std::int32_t key = i, next = i + 1;
      while (!list[key].sync) --key;
      while (next < count && !list[next].sync) ++next;
      MediaHandlerGetSyncTime(handler, time, &syncTime);
      MediaHandlerFindBoundary(handler, boundaryOfSyncSample, time, fixedOne, &nextSync, 0, -1);
      ASSERT_EQ(
          std::pair(syncTime, nextSync),
          std::pair(TimeValue(list[key].time), next < count ? TimeValue(list[next].time) : -1));
    }
    // The end of the media belongs to no sample: valid times run from 0 to one below the duration.
    EXPECT_EQ(MediaTimeToSample(media, MediaGetDuration(media), nullptr, nullptr, nullptr),
              invalidTimeError);
  }
}

// Expected words are the number of runs, then for each run its first chunk, samples per chunk and
// description. At 600 units a second, two samples of 99 make 198, just under a third of a second,
// and share a chunk. The last case is a single record that lasts far longer and still stays whole,
// so that limit does not split a record.
TEST_F(Samples, ShareChunksWithinTheLimits) {
  const struct {
    std::vector<SampleReferenceRecord> records;
    std::int32_t maximum;
    std::uint16_t flags;
    std::vector<std::uint32_t> chunkRuns;
  } cases[] = {
      {adjacent(10, 1000, 1), 0, 0, {1, 1, 10, 1}},
      {adjacent(10, 1000, 100), 0, 0, {1, 1, 1, 1}},  // two would make a third of a second
      {adjacent(10, 1000, 99), 0, 0, {1, 1, 2, 1}},
      {adjacent(3, 2048, 1), 4096, 0, {2, 1, 2, 1, 2, 1, 1}},
      {adjacent(3, 10, 1), 0, addAsOwnChunks, {1, 1, 1, 1}},
      {{{0, 3145728, 1, 5, 0}}, 0, 0, {1, 1, 1, 1}},
      {{{0, 1000000, 1, 1000000, 0}}, 0, 0, {1, 1, 1000000, 1}},
  };
  for (const auto& test : cases) {
    const Media media = newMedia();
    // Has to be set before samples are added. With 4096, two samples of 2048 bytes fit exactly and
    // the third begins a chunk of its own.
    MediaSetMaximumChunkSize(media, test.maximum);
    ASSERT_EQ(add(media, test.records, test.flags), noError);
    EXPECT_EQ(wordsOf(informationOf(media), "stsc"), test.chunkRuns);
    // Samples of one duration and one size stay compact however many chunks there are: one run of
    // times, and a common size with a count.
    EXPECT_EQ(wordsOf(informationOf(media), "stts").size(), 3u);
    EXPECT_EQ(wordsOf(informationOf(media), "stsz").size(), 2u);
  }
}

TEST_F(Samples, ThatAreThereAlreadyAreShared) {
  const Media media = newMedia();
  add(media, adjacent(10, 100, 99));
  TimeValue time = -1;
  // Samples of 100 bytes and 99 units lie two to a chunk, so the four from offset 300 touch three
  // chunks. The fourth sample begins at 3 * 99 = 297.
  EXPECT_EQ(add(media, {{300, 400, 99, 4, 0}}, addOnlyExisting, &time), noError);  // across chunks
  EXPECT_EQ(time, 297);
  // Each differs in one respect: it starts inside a sample, has another duration, has another sync
  // flag, or runs past the last sample, which ends at byte 1000.
  for (const SampleReferenceRecord other : {SampleReferenceRecord{350, 100, 99, 1, 0},
                                            {300, 100, 98, 1, 0},
                                            {300, 100, 99, 1, sampleNotSync},
                                            {900, 200, 99, 2, 0}})
    EXPECT_EQ(add(media, {other}, addOnlyExisting, &time), samplesNotInTableError);
  // A record of no samples is refused even when nothing is searched for, and the count below shows
  // that it added nothing.
  EXPECT_EQ(add(media, {{0, 0, 1, 0, 0}}), parameterError);
  EXPECT_EQ(MediaGetSampleCount(media), 10);

  const TestHandle ends;
  std::int32_t steps = 0;
  // From 198 to 594 in steps of 198 gives two steps of two samples each. The entries are the
  // offsets where the steps end: samples 3 and 4 end at byte 400, samples 5 and 6 at byte 600. A
  // step of 0 would never arrive and is an error.
  EXPECT_EQ(MediaHandlerGetLoadTable(MediaGetHandler(media), ends, 198, 594, 198, -1, 0, &steps),
            noError);
  EXPECT_EQ(ends.bytes(), bytesOfValue(std::array{400, 600}));
  EXPECT_EQ(MediaHandlerGetLoadTable(MediaGetHandler(media), ends, 0, 594, 0, -1, 0, &steps),
            parameterError);
}

TEST_F(Samples, OfDamagedTablesAreRefused) {
  const std::string description = atom("stsd", longs({0, 1}) + atom("test", std::string(8, 0)));
  const std::string times = table("stts", {1, 4, 0}), sizes = table("stsz", {10, 4}),
                    runs = table("stsc", {1, 1, 2, 1});
  // Returns the error of reading or, if that succeeds, of looking up time 3. The stored durations
  // are 0 and count as 1, so this is the fourth sample, the second one in chunk 2.
  const auto read = [&](const std::string& tables, std::int32_t* offset = nullptr) {
    const Media media = newMedia();
    const std::int32_t error = readInformation(
        media, atom("minf", atom("gmhd", table("gmin", {0, 0, 0})) + atom("stbl", tables)));
    return error ? error
                 : MediaGetSampleReference(media, offset, nullptr, 3, nullptr, nullptr, nullptr,
                                           nullptr, 1, nullptr, nullptr);
  };
  // In turn: fewer entries than announced, a total time of 2^32 that overflows 32 bits, no samples
  // in a chunk, runs that both begin at chunk 2, sizes that are not there, a description that
  // gives its size as 8, and an offset table of version 1.
  for (const std::string& damaged :
       {table("stts", {2, 1, 1}), table("stts", {1, 0x10000, 0x10000}), table("stsc", {1, 1, 0, 1}),
        table("stsc", {2, 2, 1, 1, 2, 1, 1}), table("stsz", {0, 0xFFFFFFFF}),
        table("stsd", {1, 8, 0, 0, 0}), atom("stco", longs({0x01000000, 0}))})
    EXPECT_EQ(read(damaged), badMovieAtomError);
  // Tables that are missing or too short for each other pass the reading and fail at the lookup,
  // with an error that tells which is lacking: here the sizes, then the second chunk, then the
  // description.
  EXPECT_EQ(read(description + times + runs + table("stco", {2, 0, 50})), sampleNumberError);
  EXPECT_EQ(read(description + times + sizes + runs + table("stco", {1, 0})), chunkNumberError);
  EXPECT_EQ(read(times + sizes + runs + table("stco", {2, 0, 50})), descriptionIndexError);
  // Offsets take two longs in 'co64'. With a high long of 0 the sample lies at 50 + 10 = 60; with
  // 1 it lies beyond 32 bits, and the lookup succeeds but reports INT32_MIN as the offset.
  for (const std::uint32_t high : {0, 1}) {
    std::int32_t offset = 0;
    EXPECT_EQ(
        read(description + times + sizes + runs + table("co64", {2, 0, 0, high, 50}), &offset),
        noError);
    EXPECT_EQ(offset, high ? INT32_MIN : 60);
  }
}

// Tables the handler has no use for are carried along unchanged while the samples stay the same,
// and dropped once a sample is added that they do not describe.
TEST_F(Samples, KeepTheTablesOfOtherProgramsUntilOthersAreAdded) {
  const std::string delays = table("ctts", {2, 1, 60, 3, 0}), priorities = atom("stdp", "12345678");
  // The two foreign tables stand between the others here, but are written back behind them, in the
  // order in which they were read.
  const std::string tables = atom("stsd", longs({0, 1}) + atom("test", std::string(8, 0))) +
                             delays + table("stts", {1, 4, 60}) + table("stsz", {10, 4}) +
                             priorities + table("stsc", {1, 1, 2, 1}) + table("stco", {2, 0, 50});
  const Media media = newMedia();
  ASSERT_EQ(readInformation(
                media, atom("minf", atom("gmhd", table("gmin", {0, 0, 0})) + atom("stbl", tables))),
            noError);
  const auto stored = [&] { return informationOf(media); };
  EXPECT_TRUE(stored().ends_with(delays + priorities));
  TimeValue time = 0;
  // This record names the third sample, at the start of chunk 2. With flags of 0 it is searched
  // for and found, so nothing is added and the foreign tables stay.
  EXPECT_EQ(add(media, {{50, 10, 60, 1, 0}}, 0, &time), noError);
  EXPECT_TRUE(stored().ends_with(delays + priorities));
  // Nothing lies at offset 100 yet, so this is a fifth sample, while the delays cover 1 + 3 = 4.
  EXPECT_EQ(add(media, {{100, 10, 60, 1, 0}}), noError);
  EXPECT_EQ((plain::top(stored()) / "minf" / "stbl").outline(), "stsd stts stsc stsz stco");
}

TEST_F(Samples, StayInTheCacheWhileKeptOrInUse) {
  const Media media = TrackGetMedia(addVideoTrack(movie, {.frames = 300}));
  const InstanceReference handler = MediaGetHandler(media);
  const auto state = [&](std::int32_t chunk) {
    // Without a place for the block the call only reports the state of the chunk.
    return ChunkCacheGetBlock(handler, chunk, nullptr, 0);
  };
  Handle block = nullptr, table = nullptr;
  // Each frame is a chunk of its own here, so chunk 300 holds frame 299. Giving each block back
  // before the next load lets one block serve them all.
  for (std::int32_t chunk = 1; chunk <= 300; ++chunk) {
    ASSERT_EQ(ChunkCacheLoad(handler, chunk, &block, nullptr, nullptr), noError);
    ChunkCacheGiveBack(handler, block);
  }
  // The block was given back but keeps its contents until it is used again; the frame follows the
  // header.
  EXPECT_EQ(contentsOf(block).substr(sizeof(ChunkBlockHeader)), frameBytes({}, 299));
  ChunkCacheGetTable(handler, &table);
  EXPECT_EQ(table, nullptr) << "blocks that are given back are used again";

  // Frames last 60 units, so this range covers chunks 1 to 280 and leaves out the last twenty.
  ASSERT_EQ(MediaLoadRange(media, 0, 280 * 60, loadAndKeep), noError);
  MediaHandlerEndLoading(handler);
  ChunkCacheGetTable(handler, &table);
  EXPECT_NE(table, nullptr);
  // Purging takes what nobody holds. The kept chunks survive it, while chunk 300, which was only
  // given back, is absent.
  PurgeHandles(purgeEverything);
  EXPECT_EQ(std::tuple(state(1), state(280), state(300)),
            std::tuple(chunkLoaded, chunkLoaded, chunkAbsent));
  // Releases a range of one frame, so chunk 1 goes and its neighbour stays.
  MediaLoadRange(media, 0, 60, loadRelease);
  EXPECT_EQ(std::pair(state(1), state(2)), std::pair(chunkAbsent, chunkLoaded));
}

}  // namespace
