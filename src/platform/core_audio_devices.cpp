// The endpoints of the simulated machine as Core Audio shows them: lists, names and volumes.
#include <algorithm>
#include <cstring>

#include "platform/com_object.h"
#include "platform/com_pointer.h"
#include "platform/core_audio_stream.h"
#include "platform/endpoint_announcer.h"

namespace OrvanRTC {

namespace {

using EndpointPointer = std::shared_ptr<Endpoint>;

// The copy includes the closing zero, hence the + 1: three characters take four units, 8 bytes.
// Bytes are copied as they are, so WCHAR must be as wide as char16_t. The receiver frees the
// memory with CoTaskMemFree.
WCHAR* CopyText(const std::u16string& text) {
  const size_t size = (text.size() + 1) * sizeof(WCHAR);
  return static_cast<WCHAR*>(std::memcpy(CoTaskMemAlloc(size), text.c_str(), size));
}

class EndpointProperties final : public ComObject<IPropertyStore> {
 public:
  explicit EndpointProperties(EndpointPointer endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT GetValue(const PROPERTYKEY& key, PROPVARIANT* value) override {
    if (!value) return E_POINTER;
    *value = PROPVARIANT();
    // Holds the endpoint's lock until the method returns, so it needs a name: a temporary would
    // let go at once. Its result tells whether the endpoint can answer.
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    // An unknown key or an empty name is no error. The value stays empty and S_OK is returned, so
    // callers have to look at vt before using the text.
    if (key == PKEY_Device_FriendlyName && !endpoint_->name.empty()) {
      value->vt = VT_LPWSTR;
      value->pwszVal = CopyText(endpoint_->name);
    }
    return S_OK;
  }

  HRESULT SetValue(const PROPERTYKEY&, const PROPVARIANT&) override { return E_NOTIMPL; }

 private:
  const EndpointPointer endpoint_;
};

class EndpointVolume final : public ComObject<IAudioEndpointVolume> {
 public:
  explicit EndpointVolume(EndpointPointer endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT SetMasterVolumeLevel(float db, const GUID*) override {
    return WithEndpoint([&] {
      // Written as a negated range, since every comparison with NaN is false: this form refuses
      // NaN, while db < kLeastDb || db > kGreatestDb would let it in.
      if (!(db >= kLeastDb && db <= kGreatestDb)) return E_INVALIDARG;
      endpoint_->SetDb(db);
      return S_OK;
    });
  }

  HRESULT GetMasterVolumeLevel(float* db) override {
    if (!db) return E_POINTER;
    // The comma stores the value and then yields S_OK as the result of the lambda. The write thus
    // happens only after the checks of WithEndpoint.
    return WithEndpoint([&] { return *db = endpoint_->db, S_OK; });
  }

  HRESULT GetMasterVolumeLevelScalar(float* level) override {
    if (!level) return E_POINTER;
    return WithEndpoint([&] { return *level = endpoint_->Level(), S_OK; });
  }

  HRESULT SetMute(BOOL mute, const GUID*) override {
    return WithEndpoint([&] {
      // Any BOOL other than 0 means mute, so it is reduced to a bool before the comparison; 1 and
      // 2 count as the same state. The old state has to be read before it is overwritten.
      const bool changes = endpoint_->mute != (mute != 0);
      endpoint_->mute = mute != 0;
      return changes ? S_OK : S_FALSE;
    });
  }

  HRESULT GetMute(BOOL* mute) override {
    if (!mute) return E_POINTER;
    return WithEndpoint([&] { return *mute = endpoint_->mute, S_OK; });
  }

  HRESULT GetVolumeRange(float* minimum_db, float* maximum_db, float* step_db) override {
    if (!minimum_db || !maximum_db || !step_db) return E_POINTER;
    return WithEndpoint([&] {
      *minimum_db = endpoint_->LeastDb();
      *maximum_db = kGreatestDb;
      *step_db = 0.25f;
      return S_OK;
    });
  }

 private:
  // Runs the action under the endpoint's lock, and only if the endpoint answers and has a volume.
  // Callers check their pointers first, so a null pointer is reported even for a failed endpoint.
  template <typename Action>
  HRESULT WithEndpoint(Action action) {
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    return endpoint_->faults.no_volume ? E_FAIL : action();
  }

  const EndpointPointer endpoint_;
};

// The level of a session, which here is the level of the whole endpoint.
class SimpleVolume final : public ComObject<ISimpleAudioVolume> {
 public:
  explicit SimpleVolume(EndpointPointer endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT GetMasterVolume(float* level) override {
    if (!level) return E_POINTER;
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    if (endpoint_->faults.no_volume) return E_FAIL;
    *level = endpoint_->Level();
    return S_OK;
  }

 private:
  const EndpointPointer endpoint_;
};

// Session and flags are ignored: every request gets a new SimpleVolume on the same endpoint.
class SessionManager final : public ComObject<IAudioSessionManager> {
 public:
  explicit SessionManager(EndpointPointer endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT GetSimpleAudioVolume(const GUID*, DWORD, ISimpleAudioVolume** volume) override {
    if (!volume) return E_POINTER;
    *volume = nullptr;
    // The lock ends with this if statement, so the object is made without it. The endpoint may
    // fail right afterwards, which is why SimpleVolume checks again in its own call.
    if (const EndpointCall call(*endpoint_); FAILED(call.result)) return call.result;
    *volume = new SimpleVolume(endpoint_);
    (*volume)->AddRef();
    return S_OK;
  }

 private:
  const EndpointPointer endpoint_;
};

// The way from an endpoint to everything that works on it. The objects made here share the
// endpoint and do not need the Device to stay alive.
class Device final : public ComObject<IMMDevice> {
 public:
  explicit Device(EndpointPointer endpoint) : endpoint_(std::move(endpoint)) {}

  HRESULT Activate(const GUID& interface_id, DWORD, PROPVARIANT*, void** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (const EndpointCall call(*endpoint_); FAILED(call.result)) return call.result;
    // Keeps the new object at a count of 1 while QueryInterface adds the caller's reference. On
    // return the count falls from 2 to 1, and if QueryInterface failed the object is deleted.
    ComPointer<IUnknown> made;
    if (interface_id == IAudioClient::kId) {
      return CreateAudioClient(endpoint_, interface_id, object);
    } else if (interface_id == IAudioEndpointVolume::kId) {
      made = ComPointer<IUnknown>(new EndpointVolume(endpoint_));
    } else if (interface_id == IAudioSessionManager::kId) {
      made = ComPointer<IUnknown>(new SessionManager(endpoint_));
    } else {
      return E_NOINTERFACE;
    }
    return made->QueryInterface(interface_id, object);
  }

  HRESULT OpenPropertyStore(DWORD access, IPropertyStore** properties) override {
    if (!properties) return E_POINTER;
    *properties = nullptr;
    if (const EndpointCall call(*endpoint_); FAILED(call.result)) return call.result;
    // Checked after the endpoint, so a failed endpoint reports its own error even when the access
    // is wrong too.
    if (access != STGM_READ) return E_INVALIDARG;
    *properties = new EndpointProperties(endpoint_);
    (*properties)->AddRef();
    return S_OK;
  }

  HRESULT GetId(WCHAR** endpoint_id) override {
    if (!endpoint_id) return E_POINTER;
    *endpoint_id = nullptr;
    // The lock is held while the id is copied; the caller gets memory of its own.
    const EndpointCall call(*endpoint_);
    if (FAILED(call.result)) return call.result;
    *endpoint_id = CopyText(endpoint_->wide_id);
    return S_OK;
  }

 private:
  const EndpointPointer endpoint_;
};

// New objects start at a count of 0, so AddRef makes the one reference that the caller owns. Each
// call makes another Device, so two pointers may differ for one endpoint; compare the ids instead.
// The callers have checked device.
HRESULT HandOut(EndpointPointer endpoint, IMMDevice** device) {
  *device = new Device(std::move(endpoint));
  (*device)->AddRef();
  return S_OK;
}

// A snapshot: endpoints that come, go or change state later do not alter it. The list is const
// after construction, so it is read without a lock.
class DeviceCollection final : public ComObject<IMMDeviceCollection> {
 public:
  explicit DeviceCollection(std::vector<EndpointPointer> endpoints)
      : endpoints_(std::move(endpoints)) {}

  HRESULT GetCount(UINT* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<UINT>(endpoints_.size());
    return S_OK;
  }

  HRESULT Item(UINT index, IMMDevice** device) override {
    if (!device) return E_POINTER;
    *device = nullptr;
    // The index is unsigned, so this one comparison covers every bad value, and an empty list
    // refuses 0 as well.
    return index < endpoints_.size() ? HandOut(endpoints_[index], device) : E_INVALIDARG;
  }

 private:
  const std::vector<EndpointPointer> endpoints_;
};

class DeviceEnumerator final : public ComObject<IMMDeviceEnumerator> {
 public:
  HRESULT EnumAudioEndpoints(EDataFlow flow, DWORD states, IMMDeviceCollection** devices) override {
    if (!devices) return E_POINTER;
    *devices = nullptr;
    std::vector<EndpointPointer> endpoints;
    SoundMachine& machine = SoundMachine::Get();
    {
      // Guards the list only while it is copied. The shared pointers keep the endpoints alive
      // afterwards.
      std::lock_guard guard(machine.lock);
      std::copy_if(machine.endpoints.begin(), machine.endpoints.end(),
                   std::back_inserter(endpoints), [&](const EndpointPointer& endpoint) {
                     // Compares two bools, so any flow other than eCapture selects the endpoints
                     // that play. With states 9, an endpoint in state 8 passes (8 & 9 is 8) and
                     // one in state 2 does not (2 & 9 is 0).
                     return endpoint->capture == (flow == eCapture) &&
                            (static_cast<DWORD>(endpoint->state) & states) != 0;
                   });
    }
    *devices = new DeviceCollection(std::move(endpoints));
    (*devices)->AddRef();
    return S_OK;
  }

  HRESULT GetDefaultAudioEndpoint(EDataFlow flow, ERole role, IMMDevice** device) override {
    if (!device) return E_POINTER;
    *device = nullptr;
    // Ensures that Default only ever sees one of the three roles.
    if (role < eConsole || role > eCommunications) return E_INVALIDARG;
    SoundMachine& machine = SoundMachine::Get();
    std::lock_guard guard(machine.lock);
    EndpointPointer endpoint = machine.Default(flow == eCapture, role);
    return endpoint ? HandOut(std::move(endpoint), device) : E_NOTFOUND;
  }

  // The announcer is shared by all enumerators, so a registration is not tied to the one it was
  // made through.
  HRESULT RegisterEndpointNotificationCallback(IMMNotificationClient* client) override {
    return EndpointAnnouncer::Get().Register(client);
  }

  HRESULT UnregisterEndpointNotificationCallback(IMMNotificationClient* client) override {
    return EndpointAnnouncer::Get().Unregister(client);
  }
};

const ClassEntry kDeviceEnumerator(CLSID_MMDeviceEnumerator, [](const GUID& interface_id,
                                                                void** object) {
  // Holds the first reference during QueryInterface, so an enumerator asked for an interface it
  // lacks is deleted and not leaked.
  const ComPointer<IMMDeviceEnumerator> enumerator(new DeviceEnumerator);
  return enumerator->QueryInterface(interface_id, object);
});

}  // namespace

}  // namespace OrvanRTC
