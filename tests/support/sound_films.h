// A movie as they are met: Cinepak frames, 15 a second, with 'ima4' sound in stereo.
#pragma once

#include "support/coded_films.h"
#include "support/test_movies.h"

namespace lumenfold {

// Writes a movie file with a picture track of painted frames and then a sound track of about the
// same length, and saves it once both are in. Each frame goes through the compressor in order, and
// what the compressor says of its similarity decides whether the sample is marked as not sync.
struct SoundFilm {
  static constexpr int framesPerSecond = 15, soundRate = 22050;
  static constexpr int packetFrames = 64, packetBytes = 68;
  int width, height, frames;
  int pan = 0;  // pixels a frame that the camera turns; at 0 only a ball moves

  // Rounded down to whole packets: 150 frames last 220500 sound frames, which hold 3445 packets,
  // so the sound may end just short of the picture.
  int packets() const { return frames * soundRate / framesPerSecond / packetFrames; }

  void write(const FileSpec& spec) const {
    FileMovie movie(spec);
    FilmMaker maker("cvid"_4cc, width, height, {.temporalQuality = normalQuality});
    addTrack(movie, videoMediaType, framesPerSecond, width, height, [&](Media media) {
      // Wide enough for the last view: 320 pixels with a pan of 2 over 100 frames make 520, and
      // the last frame reads up to 517.
      const TestImage land = photograph(width + pan * frames, height);
      for (int number = 0; number < frames; ++number) {
        const auto inView = [&](int x, int y) { return land.at(x + pan * number, y); };
        const auto frame = maker.add(withMovingBall(paintedImage(width, height, inView), number));
        addSamples(media, **maker.description, std::string(frame.begin(), frame.end()), 1, 1,
                   maker.similarity ? sampleNotSync : 0);
      }
    });
    SoundDescription description = describeSound({.rate = soundRate});
    description.format = "ima4"_4cc;
    description.channelCount = 2;
    addTrack(movie, soundMediaType, soundRate, 0, 0, [&](Media media) {
      addSamples(media, description, soundBytes(0, packets() * packetBytes / 2), 1,
                 packets() * packetFrames);
    });
    movie.save();
  }
};

}  // namespace lumenfold
