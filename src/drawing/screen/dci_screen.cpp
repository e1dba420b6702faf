// The screen's memory through DCI, the older way.

#include "drawing/screen/screen_surfaces.h"
#include "platform/gdi/dci.h"
#include "platform/system/modules.h"

namespace lumenfold {
namespace {

/// What the module does for us; all of it, or it isn't there.
struct DciProcedures {
  // Filled by findIn, which stops at the first name that the module lacks. The pointers may be
  // called once it has answered true.
  platform::DCIOpenProviderProcedure openProvider;
  platform::DCICloseProviderProcedure closeProvider;
  platform::DCICreatePrimaryProcedure createPrimary;
  platform::DCIBeginAccessProcedure beginAccess;
  platform::DCIEndAccessProcedure endAccess;
  platform::DCIDestroyProcedure destroy;

  bool findIn(platform::HMODULE module) {
    const auto find = [module](const char* name, auto& procedure) {
      // The cast takes its type from the member that is being filled, so each name must be paired
      // with its own member.
      procedure = reinterpret_cast<std::remove_reference_t<decltype(procedure)>>(
          platform::GetProcAddress(module, name));
      return procedure != nullptr;
    };
    return find("DCIOpenProvider", openProvider) && find("DCICloseProvider", closeProvider) &&
           find("DCICreatePrimary", createPrimary) && find("DCIBeginAccess", beginAccess) &&
           find("DCIEndAccess", endAccess) && find("DCIDestroy", destroy);
  }
};

class DciSurface final : public ScreenSurface {
 public:
  // Undoes as much of open as was reached, in reverse: the surface belongs to the provider, and
  // the code of both procedures lies in the module, which therefore goes last.
  ~DciSurface() override {
    if (surface_) dci_.destroy(surface_);
    if (provider_) dci_.closeProvider(provider_);
    if (module_) platform::FreeLibrary(module_);
  }

  // Returns early without tidying up; the destructor gives back what was obtained until then.
  bool open() {
    module_ = platform::LoadLibraryA("dciman32.dll");
    if (!module_ || !dci_.findIn(module_)) return false;
    provider_ = dci_.openProvider();
    if (!provider_ || dci_.createPrimary(provider_, &surface_) != platform::DCI_OK || !surface_)
      return false;
    // The size has to be known before lock, which asks for access to this whole rectangle.
    width = static_cast<std::int32_t>(surface_->dwWidth);
    height = static_cast<std::int32_t>(surface_->dwHeight);
    if (lock() != noError) return false;
    // Address and row length are read while access is held, and the tests below still run within
    // it.
    base = reinterpret_cast<std::uint8_t*>(surface_->dwOffSurface);
    rowBytes = surface_->lStride;
    flags = accessFlag::dci | accessFlag::bracketed;
    const bool known = describeSurface(*this, surface_->dwBitCount, surface_->dwMask[0],
                                       surface_->dwMask[1], surface_->dwMask[2]);
    // Banked memory isn't refused here: the surface stays open, but is marked for the window
    // system alone.
    if (known && isBankedMemory(*this)) flags |= accessFlag::windowSystemOnly;
    unlock();
    return known;
  }

  ErrorCode lock() override {
    // Negative codes are failures; zero and the positive ones, which carry a status, count as
    // access granted.
    return dci_.beginAccess(surface_, 0, 0, width, height) < 0 ? surfaceLostError : noError;
  }
  ErrorCode unlock() override {
    dci_.endAccess(surface_);
    return noError;
  }

 private:
  platform::HMODULE module_ = nullptr;
  DciProcedures dci_{};
  platform::HDC provider_ = nullptr;
  platform::DCISURFACEINFO* surface_ = nullptr;
};

}  // namespace

ScreenSurfacePointer openDciScreen() {
  auto surface = std::make_unique<DciSurface>();
  // On failure the unique pointer destroys the half-opened surface, which releases its parts.
  return surface->open() ? std::move(surface) : nullptr;
}

}  // namespace lumenfold
