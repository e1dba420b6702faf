// What the image manager adds to a frame, each beside what it should be close to:
//
//   uncompressedFrame   80 % of the speed of copyRows
//   idleFrame           at most 15 times handlePair, however many sequences there are
//   bufferedFrame       at most 1.2 times directFrameAndTransfer

#include <benchmark/benchmark.h>
#include <lumenfold/lumenfold.h>

#include <deque>

#include "support/coded_films.h"
#include "support/test_codec.h"

using namespace lumenfold;

namespace {

// Measures what showing a frame through an image sequence costs, against bare row copies, a handle
// allocation and a separate transfer. FilmPlayer holds the sequence and the world it draws into.
// The three Cinepak cases share one routine and one encoded photograph, and differ in their flags
// and in whether a transfer follows.
const int started = LibraryInitialize(startWithoutSound);
constexpr int width = 1024, height = 768;

void copyRows(benchmark::State& state) {
  const ImageWorld from(pixelFormat::bgra, width, height), to(pixelFormat::bgra, width, height);
  const std::uint8_t* source = from.map().base;
  std::uint8_t* destination = to.map().base;
  for (auto _ : state) {
    // Takes rows to lie 4,096 bytes apart, 1024 pixels of 4 bytes, so one turn moves 3,145,728
    // bytes.
    for (int y = 0; y < height; ++y)
      std::memcpy(destination + y * width * 4, source + y * width * 4, width * 4);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copyRows);

void uncompressedFrame(benchmark::State& state) {
  const ImageWorld frame(pixelFormat::bgra, width, height);
  FilmPlayer player(TestDescription(pixelFormat::bgra, width, height, 32), pixelFormat::bgra);
  for (auto _ : state) mustWork(player.show(frame.bytes()));
}
BENCHMARK(uncompressedFrame);

void handlePair(benchmark::State& state) {
  for (auto _ : state) DestroyHandle(AllocateHandle(100));
}
BENCHMARK(handlePair);

void idleFrame(benchmark::State& state) {
  TestCodec codec;
  codec.draws = false;
  // A deque doesn't move its elements when it grows at the end, so players stay at their addresses
  // while up to 1000 are added.
  std::deque<FilmPlayer> players;
  while (std::ssize(players) < state.range(0))
    players.emplace_back(TestDescription(testCodecType, 8, 8), 32);
  const std::uint8_t data[1] = {};
  // The first player alone is shown; the others merely exist, so a difference between 1 and 1000
  // is the cost of their number.
  for (auto _ : state) mustWork(players.front().show(data));
}
BENCHMARK(idleFrame)->Arg(1)->Arg(1000);

void cinepakFrame(benchmark::State& state, std::uint16_t flags, bool thenTransfer) {
  // Made on first use and deliberately kept to the end of the process, so encoding happens once
  // and outside the timed loops.
  static FilmMaker& maker = *new FilmMaker("cvid"_4cc, width, height);
  static const std::vector<std::uint8_t> frame = maker.add(photograph(width, height));
  const FilmPlayer player(maker.description, pixelFormat::bgra);
  const ImageWorld to(pixelFormat::bgra, width, height);
  SetCurrentPortAndDevice(to.port, nullptr);
  for (auto _ : state) {
    mustWork(RunDecompressionFrame(player.sequence, frame.data(),
                                   static_cast<std::int32_t>(frame.size()), flags, nullptr,
                                   nullptr));
    // Adds the copy from the player's world to a second one, the counterpart of what useBuffer is
    // compared with.
    if (thenTransfer)
      TransferBits(&player.world.port->bitmap, &to.port->bitmap, &to.bounds, &to.bounds, sourceCopy,
                   nullptr);
  }
}
void directFrame(benchmark::State& state) { cinepakFrame(state, 0, false); }
void directFrameAndTransfer(benchmark::State& state) { cinepakFrame(state, 0, true); }
void bufferedFrame(benchmark::State& state) { cinepakFrame(state, frameFlag::useBuffer, false); }
BENCHMARK(directFrame);
BENCHMARK(directFrameAndTransfer);
BENCHMARK(bufferedFrame);

}  // namespace
