// The screen's memory through DirectDraw: the library's own object and surface, or a client's.

#include <lumenfold/platform/direct_draw.h>
#include <lumenfold/platform/windows.h>

#include "drawing/screen/screen_surfaces.h"
#include "frame/operations.h"
#include "platform/system/modules.h"

namespace lumenfold {
namespace {

// Loaded when an object is first needed. It stays loaded when a client's object takes the place of
// ours, and goes when the object is set to null.
platform::HMODULE module = nullptr;
platform::IDirectDraw* object = nullptr;
// Decides about ownership: our own object is released when it is replaced, a client's is just
// forgotten.
bool isClientObject = false;

// Borrowed: it is wrapped as not owned, so closing the screen doesn't release it.
platform::IDirectDrawSurface* clientSurface = nullptr;
std::uint32_t clientSurfaceFlags = 0;

void freeModule() {
  if (module) platform::FreeLibrary(module);
  module = nullptr;
}

// Answers the present object, the client's included, and makes one when there is none.
platform::IDirectDraw* directDraw() {
  if (object) return object;
  if (!module) module = platform::LoadLibraryA("ddraw.dll");
  if (!module) return nullptr;
  const auto create = reinterpret_cast<platform::DirectDrawCreateProcedure>(
      platform::GetProcAddress(module, "DirectDrawCreate"));
  if (!create || create(nullptr, &object, nullptr) != platform::DD_OK) {
    // Back to the state before the first call, so that a later call loads the module and tries
    // again.
    object = nullptr;
    freeModule();
  }
  return object;
}

class DirectDrawSurface final : public ScreenSurface {
 public:
  // With owned set, the surface's reference passes to this object, and the destructor releases it.
  DirectDrawSurface(platform::IDirectDrawSurface* surface, bool owned, std::uint32_t access)
      : surface_(surface), owned_(owned) {
    flags = access | accessFlag::directDraw;
  }
  ~DirectDrawSurface() override {
    if (owned_) surface_->Release();
  }

  // The description is dropped, because explore has already stored the address and the row length.
  ErrorCode lock() override {
    platform::DDSURFACEDESC memory;
    return lock(memory);
  }
  ErrorCode unlock() override {
    // Whatever the reason for a failed unlock, it is reported as a lost surface.
    return surface_->Unlock(nullptr) == platform::DD_OK ? noError : surfaceLostError;
  }

  /// Answers whether drawing can use what is there.
  bool explore() {
    platform::DDSURFACEDESC known, memory;
    known.dwFlags = platform::DDSD_WIDTH | platform::DDSD_HEIGHT | platform::DDSD_PIXELFORMAT;
    if (surface_->GetSurfaceDesc(&known) != platform::DD_OK) return false;
    width = static_cast<std::int32_t>(known.dwWidth);
    height = static_cast<std::int32_t>(known.dwHeight);
    rowBytes = known.lPitch;
    const platform::DDPIXELFORMAT& pixels = known.ddpfPixelFormat;
    // The order matters: the lock is tried once the format is known, so that this return leaves
    // nothing locked.
    if (!describeSurface(*this, pixels.dwRGBBitCount, pixels.dwRBitMask, pixels.dwGBitMask,
                         pixels.dwBBitMask) ||
        lock(memory) != noError)
      return false;
    base = static_cast<std::uint8_t*>(memory.lpSurface);
    // The test for banks comes after base has been set, and its answer is kept so that the surface
    // is unlocked whether or not it can be used.
    const bool usable = !isBankedMemory(*this);
    surface_->Unlock(nullptr);
    return usable;
  }

 private:
  ErrorCode lock(platform::DDSURFACEDESC& memory) {
    // DDLOCK_WAIT makes the call wait while the surface is busy instead of failing at once.
    const std::int32_t result = surface_->Lock(nullptr, &memory, platform::DDLOCK_WAIT, nullptr);
    if (result == platform::DD_OK) return noError;
    // A lost surface, as after a change of mode, is told apart from any other refusal.
    return result == platform::DDERR_SURFACELOST ? surfaceLostError : surfaceRefusedError;
  }

  platform::IDirectDrawSurface* surface_;
  bool owned_;
};

std::unique_ptr<DirectDrawSurface> newPrimarySurface(platform::IDirectDraw& directDraw) {
  platform::DDSURFACEDESC wanted;
  wanted.dwFlags = platform::DDSD_CAPS;
  wanted.ddsCaps = platform::DDSCAPS_PRIMARYSURFACE;
  platform::IDirectDrawSurface* surface = nullptr;
  // DirectDraw creates no surface before a cooperative level is set. The normal level leaves the
  // desktop and its mode to be shared with other programs.
  directDraw.SetCooperativeLevel(platform::GetDesktopWindow(), platform::DDSCL_NORMAL);
  if (directDraw.CreateSurface(&wanted, &surface, nullptr) != platform::DD_OK || !surface)
    return nullptr;
  return std::make_unique<DirectDrawSurface>(surface, true, accessFlag::bracketed);
}

// ---- Operations --------------------------------------------------------------------------------

ErrorCode getDirectDrawObject(platform::IDirectDraw** out) {
  *out = directDraw();
  return *out ? noError : noDirectDrawError;
}

// Takes a client's object without adding a reference, so the client must keep it alive for as long
// as it is set. Null goes back to an object of our own, made at the next need.
ErrorCode setDirectDrawObject(platform::IDirectDraw* next) {
  if (next && next == object) return noError;  // it would be released, and kept
  if (object && !isClientObject) object->Release();
  object = next;
  isClientObject = next != nullptr;
  // Comes after the release above, since the code of our object lies in the module.
  if (!next) freeModule();
  return noError;
}

constexpr Implementation operations[] = {
    implements<GetDirectDrawObject, getDirectDrawObject>(),
    implements<SetDirectDrawObject, setDirectDrawObject>(),
};
const OperationList directDrawOperations{operations};

}  // namespace

ScreenSurfacePointer openDirectDrawScreen() {
  // An object is needed even for a client's surface; without one the screen isn't opened this way.
  platform::IDirectDraw* const present = directDraw();
  if (!present) return nullptr;
  // A client's surface goes before the primary one, with the access flags that were given along
  // with it.
  auto surface = clientSurface
                     ? std::make_unique<DirectDrawSurface>(clientSurface, false, clientSurfaceFlags)
                     : newPrimarySurface(*present);
  // A surface that explore turns down is destroyed here, which releases it if it is our own.
  return surface && surface->explore() ? std::move(surface) : nullptr;
}

bool setDisplayMode(int width, int height, int bitsPerPixel) {
  platform::IDirectDraw* const present = directDraw();
  return present && present->SetDisplayMode(
                        static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height),
                        static_cast<std::uint32_t>(bitsPerPixel)) == platform::DD_OK;
}

// Changes nothing that is open: the surface is taken up the next time openDirectDrawScreen runs.
void setClientSurface(platform::IDirectDrawSurface* surface, std::uint32_t flags) {
  clientSurface = surface;
  clientSurfaceFlags = flags;
}

// Surfaces of our own should be destroyed before this, because releasing them runs code in the
// module that may be unloaded here.
void closeDirectDraw() {
  setClientSurface(nullptr, 0);
  setDirectDrawObject(nullptr);
}

}  // namespace lumenfold
