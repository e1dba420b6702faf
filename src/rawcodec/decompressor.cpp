/*
 * Runs each request under the mutex as a BandRequest, which either finishes here or leaves a
 * filled slot to the queue; the queue later calls drawBand or cancelBand for it without that
 * mutex.
 */
#include "rawcodec/decompressor.h"

#include "rawcodec/band_request.h"
#include "rawcodec/preflight.h"
#include "rawcodec/stored_image.h"

namespace lumenfold::raw {

Decompressor::~Decompressor() {
  if (sourceColors_) DisposeColorTable(sourceColors_);
}

std::int32_t Decompressor::preflight(CodecDecompressParams* request) {
  if (!wantedFormats_.handle()) return memoryFullError;
  queue_.setSequence(request->sequence);
  answerPreflight(*request, storedFormat(subtype, **request->description),
                  *wantedFormats_.handle());
  request->wantedFormats = wantedFormats_.handle();
  // The lock covers the offset table alone. Queued bands that share the old one keep it alive.
  const std::lock_guard lock(mutex_);
  offsets_.reset();
  return noError;
}

std::int32_t Decompressor::decompressBand(CodecDecompressParams* request) {
  const std::lock_guard lock(mutex_);
  BandRequest band(*this, *request);
  const ErrorCode result = queue_.admits(request->callFlags) ? band.run() : codecAbortedError;
  // One report per band: the queue makes it for what it took, and this line for the rest,
  // including bands it did not admit.
  if (!band.wasHandedToQueue()) queue_.report(*request, result, band.completionFlags());
  // The report has already gone out with the band's own result; a cancellation here changes just
  // the return value.
  const ErrorCode cancelled = tellProgress(request->progressProc, progressClose);
  return cancelled != noError ? cancelled : result;
}

ErrorCode Decompressor::drawBand(int slot, const PixelMap* destination) {
  RawBandElement& band = bands_[slot];
  // Without a destination the band is drawn where it was placed before.
  if (destination) band.place(*destination);
  band.draw();
  cancelBand(slot);
  return noError;
}

/// A large table that the codec has replaced goes with the last band that needs it.
void Decompressor::cancelBand(int slot) {
  bands_[slot].colorLookup.reset();
  bands_[slot].offsets.reset();
}

}  // namespace lumenfold::raw
