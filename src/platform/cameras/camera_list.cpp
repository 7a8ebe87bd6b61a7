// How the cameras are listed, named and opened.
#include <algorithm>

#include "platform/cameras/camera_machine.h"

namespace OrvanRTC {

namespace {

// Holds the camera itself, so its names can still be read after it was unplugged.
class Properties final : public ComObject<IPropertyBag> {
 public:
  explicit Properties(std::shared_ptr<Camera> camera) : camera_(std::move(camera)) {}

  HRESULT Read(const WCHAR* name, PROPVARIANT* value, void*) override {
    if (CameraMachine::Get().faults.Fails("IPropertyBag::Read")) return E_FAIL;
    const std::u16string_view asked(name);
    const OptionalText* const text = asked == u"DevicePath"     ? &camera_->path
                                     : asked == u"Description"  ? &camera_->description
                                     : asked == u"FriendlyName" ? &camera_->friendly_name
                                                                : nullptr;
    // A text that was never set is not found, while an empty one succeeds with just the
    // terminator.
    if (!text || !*text) return E_NOTFOUND;
    // The terminator is counted and copied too: "Camera" takes 7 characters. The caller frees the
    // block with CoTaskMemFree.
    const size_t size = (*text)->size() + 1;
    value->vt = VT_LPWSTR;
    value->pwszVal = static_cast<WCHAR*>(CoTaskMemAlloc(size * sizeof(WCHAR)));
    std::copy_n((*text)->c_str(), size, value->pwszVal);
    return S_OK;
  }

 private:
  const std::shared_ptr<Camera> camera_;
};

// Stands for one listed camera. Both binds fail with E_DEVICE_GONE once it is unplugged, though
// the moniker stays valid.
class Moniker final : public ComObject<IMoniker> {
 public:
  explicit Moniker(std::shared_ptr<Camera> camera) : camera_(std::move(camera)) {}

  HRESULT BindToObject(void*, IMoniker*, const GUID& interface_id, void** object) override {
    const HRESULT result = BeginCall("IMoniker::BindToObject");
    return result != S_OK ? result : OpenCamera(camera_)->QueryInterface(interface_id, object);
  }

  HRESULT BindToStorage(void*, IMoniker*, const GUID& interface_id, void** object) override {
    const HRESULT result = BeginCall("IMoniker::BindToStorage");
    if (result != S_OK) return result;
    return ComPointer<IPropertyBag>(new Properties(camera_))->QueryInterface(interface_id, object);
  }

 private:
  HRESULT BeginCall(const char* name) {
    CameraMachine& machine = CameraMachine::Get();
    if (machine.faults.Fails(name)) return E_FAIL;
    return machine.IsPlugged(*camera_) ? S_OK : E_DEVICE_GONE;
  }

  const std::shared_ptr<Camera> camera_;
};

// Walks a copy of the list taken at creation, so plugging and unplugging don't disturb it. A
// camera removed meanwhile still comes up, and binding to it then fails.
class Monikers final : public ComObject<IEnumMoniker> {
 public:
  explicit Monikers(std::vector<std::shared_ptr<Camera>> cameras) : cameras_(std::move(cameras)) {}

  HRESULT Next(ULONG count, IMoniker** monikers, ULONG* fetched) override {
    ULONG found = 0;
    while (found < count && position_ < cameras_.size()) {
      // The reference added for each moniker belongs to the caller.
      monikers[found] = new Moniker(cameras_[position_++]);
      monikers[found++]->AddRef();
    }
    if (fetched) *fetched = found;
    // With three cameras and a count of 2, the first call gives two and S_OK, the second one and
    // S_FALSE. A count of 0 gives S_OK.
    return found == count ? S_OK : S_FALSE;
  }

  HRESULT Reset() override {
    position_ = 0;
    return S_OK;
  }

 private:
  const std::vector<std::shared_ptr<Camera>> cameras_;
  size_t position_ = 0;
};

class DeviceEnumerator final : public ComObject<ICreateDevEnum> {
 public:
  HRESULT CreateClassEnumerator(const GUID& category, IEnumMoniker** monikers, DWORD) override {
    *monikers = nullptr;
    CameraMachine& machine = CameraMachine::Get();
    if (machine.faults.Fails("ICreateDevEnum::CreateClassEnumerator")) return E_FAIL;
    std::lock_guard guard(machine.lock);
    // No cameras means S_FALSE with a null enumerator, which is no failure code, so callers have
    // to compare with S_OK.
    if (category != CLSID_VideoInputDeviceCategory || machine.cameras.empty()) return S_FALSE;
    *monikers = new Monikers(machine.cameras);
    (*monikers)->AddRef();
    return S_OK;
  }
};

// Shares its "CoCreateInstance" fault count with the DV decoder's entry, so whichever is created
// first uses it up.
const ClassEntry device_enumerator(CLSID_SystemDeviceEnum, [](const GUID& interface_id,
                                                              void** object) {
  if (CameraMachine::Get().faults.Fails("CoCreateInstance")) return E_FAIL;
  return ComPointer<ICreateDevEnum>(new DeviceEnumerator)->QueryInterface(interface_id, object);
});

}  // namespace

DWORD GetUserDefaultLCID() { return 0x0409; }

HRESULT OleCreatePropertyFrame(HWND, UINT, UINT, const WCHAR*, ULONG, IUnknown**, ULONG, GUID*,
                               DWORD, DWORD, void*) {
  return E_NOTIMPL;
}

}  // namespace OrvanRTC
