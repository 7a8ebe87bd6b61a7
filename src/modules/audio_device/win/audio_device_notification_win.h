// Forwards changed endpoint states from the system to the Core Audio device.
#ifndef MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_NOTIFICATION_WIN_H_
#define MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_NOTIFICATION_WIN_H_

#include <atomic>

#include "platform/core_audio.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Called on a thread of the system.
class AudioDeviceStateSink {
 public:
  virtual void OnDeviceStateChanged(const WCHAR* endpoint_id, DWORD new_state) = 0;

 protected:
  ~AudioDeviceStateSink() = default;
};

// One reference count for both interfaces. The sink, which may be null, must stay until the object
// is unregistered.
class AudioDeviceNotificationWindows final : public IAudioSessionEvents,
                                             public IMMNotificationClient {
 public:
  AudioDeviceNotificationWindows(Tracer trace, AudioDeviceStateSink* sink);

  HRESULT QueryInterface(const GUID& interface_id, void** object) override;
  ULONG AddRef() override { return ++references_; }
  ULONG Release() override;

  HRESULT OnDisplayNameChanged(const WCHAR*, const GUID*) override { return S_OK; }
  HRESULT OnIconPathChanged(const WCHAR*, const GUID*) override { return S_OK; }
  HRESULT OnSimpleVolumeChanged(float, BOOL, const GUID*) override { return S_OK; }
  HRESULT OnChannelVolumeChanged(DWORD, float*, DWORD, const GUID*) override { return S_OK; }
  HRESULT OnGroupingParamChanged(const GUID*, const GUID*) override { return S_OK; }
  HRESULT OnStateChanged(AudioSessionState) override { return S_OK; }
  HRESULT OnSessionDisconnected(AudioSessionDisconnectReason) override { return S_OK; }

  HRESULT OnDeviceStateChanged(const WCHAR* endpoint_id, DWORD new_state) override;
  HRESULT OnDeviceAdded(const WCHAR*) override { return S_OK; }
  HRESULT OnDeviceRemoved(const WCHAR*) override { return S_OK; }
  HRESULT OnDefaultDeviceChanged(EDataFlow, ERole, const WCHAR*) override { return S_OK; }
  HRESULT OnPropertyValueChanged(const WCHAR*, const PROPERTYKEY) override { return S_OK; }

 private:
  ~AudioDeviceNotificationWindows();

  const Tracer trace_;
  AudioDeviceStateSink* const sink_;
  std::atomic<ULONG> references_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_AUDIO_DEVICE_NOTIFICATION_WIN_H_
