// What the handlers' tests and their fuzzer share.
#pragma once

#include <lumenfold/file_locators.h>
#include <lumenfold/media_samples.h>
#include <lumenfold/movie_atoms.h>

#include "support/test_movies.h"

namespace lumenfold {

// Each byte is the top eight bits of a generator that wraps at 32 bits, so the same seed gives the
// same bytes again and a test can compare without keeping what it wrote.
inline std::string noiseBytes(std::size_t size, std::uint32_t seed = 1) {
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

inline std::string locatorOf(const FileSpec& spec) {
  Handle locator = nullptr;
  mustWork(NewFileLocatorFromSpec(&spec, &locator), "a locator");
  const std::string bytes = contentsOf(locator);
  // The bytes are already copied into the string, so the handle can go.
  DestroyHandle(locator);
  return bytes;
}

inline OwnedInstance openDataHandler(FourCharacterCode type, const std::string& reference) {
  OwnedInstance handler(OpenFirstMatchingInstance(dataHandlerType, type));
  mustWork(DataHandlerSetDataRef(handler, TestHandle(reference)), "setting a data reference");
  return handler;
}

/// The media's 'minf' atom.
inline std::string informationOf(Media media) {
  const TestHandle output;
  AtomWriter writer = {output};
  mustWork(AtomWriterBegin(&writer, false, false), "a writer");
  mustWork(MediaHandlerWriteInformation(MediaGetHandler(media), &writer), "writing 'minf'");
  // Cut at the writer's fill, so that bytes of the handle behind the written atom never reach a
  // comparison.
  return output.bytes().substr(0, writer.fill);
}

// The error is returned and not thrown, so that tests can expect it from damaged atoms.
inline std::int32_t readInformation(Media media, std::string_view minf) {
  const TestHandle input(minf);
  AtomReaderCursor cursor = {input, 0, static_cast<std::uint32_t>(minf.size())};
  return MediaHandlerReadInformation(MediaGetHandler(media), &cursor, media);
}

}  // namespace lumenfold
