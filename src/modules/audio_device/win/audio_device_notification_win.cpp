#include "modules/audio_device/win/audio_device_notification_win.h"

namespace OrvanRTC {

AudioDeviceNotificationWindows::AudioDeviceNotificationWindows(Tracer trace,
                                                               AudioDeviceStateSink* sink)
    : trace_(trace), sink_(sink) {
  trace_.Info("OrvanRTC::AudioDeviceNotificationWindows::AudioDeviceNotificationWindows created");
}

AudioDeviceNotificationWindows::~AudioDeviceNotificationWindows() {
  trace_.Info(
      "OrvanRTC::AudioDeviceNotificationWindows::~AudioDeviceNotificationWindows destroyed");
}

HRESULT AudioDeviceNotificationWindows::QueryInterface(const GUID& interface_id, void** object) {
  if (!object) return E_POINTER;
  if (interface_id == IUnknown::kId || interface_id == IAudioSessionEvents::kId) {
    *object = static_cast<IAudioSessionEvents*>(this);
  } else if (interface_id == IMMNotificationClient::kId) {
    *object = static_cast<IMMNotificationClient*>(this);
  } else {
    *object = nullptr;
    return E_NOINTERFACE;
  }
  AddRef();
  return S_OK;
}

ULONG AudioDeviceNotificationWindows::Release() {
  const ULONG left = --references_;
  if (left == 0) delete this;
  return left;
}

HRESULT AudioDeviceNotificationWindows::OnDeviceStateChanged(const WCHAR* endpoint_id,
                                                             DWORD new_state) {
  if (sink_) sink_->OnDeviceStateChanged(endpoint_id, new_state);
  return S_OK;
}

}  // namespace OrvanRTC
