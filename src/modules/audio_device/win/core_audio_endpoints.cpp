#include "modules/audio_device/win/core_audio_endpoints.h"

#include <cstring>

namespace OrvanRTC {
namespace {

constexpr char kNotAvailable[] = "<Device not available>";

}  // namespace

bool ComSucceeded(Tracer trace, HRESULT result) {
  if (SUCCEEDED(result)) return true;
  trace.Error("Core Audio method failed (hr=0x%x)", static_cast<unsigned>(result));
  trace.Error("Error details: %s", ResultText(result));
  return false;
}

std::string WideToDeviceText(const WCHAR* text) {
  char utf8[kDeviceTextSize];
  return std::string(utf8, WideToUtf8(text, utf8, sizeof(utf8)));
}

void CopyDeviceText(const std::string& text, char* out) {
  std::memset(out, 0, kDeviceTextSize);
  text.copy(out, kDeviceTextSize - 1);
}

CoreAudioEndpoints::CoreAudioEndpoints(Tracer trace) : trace_(trace) {
  ComSucceeded(trace_, CoCreateInstance(CLSID_MMDeviceEnumerator, nullptr, CLSCTX_ALL,
                                        IMMDeviceEnumerator::kId, enumerator_.ReceiveVoid()));
}

ComPointer<IMMDeviceCollection> CoreAudioEndpoints::Active(EDataFlow flow) const {
  ComPointer<IMMDeviceCollection> devices;
  if (enumerator_) {
    ComSucceeded(trace_,
                 enumerator_->EnumAudioEndpoints(flow, DEVICE_STATE_ACTIVE, devices.Receive()));
  }
  return devices;
}

int32_t CoreAudioEndpoints::Count(EDataFlow flow) const {
  const ComPointer<IMMDeviceCollection> devices = Active(flow);
  UINT count = 0;
  if (!devices || !ComSucceeded(trace_, devices->GetCount(&count))) return -1;
  return static_cast<int32_t>(count);
}

ComPointer<IMMDevice> CoreAudioEndpoints::ByIndex(EDataFlow flow, UINT index) const {
  const ComPointer<IMMDeviceCollection> devices = Active(flow);
  ComPointer<IMMDevice> device;
  if (devices) ComSucceeded(trace_, devices->Item(index, device.Receive()));
  return device;
}

int32_t CoreAudioEndpoints::IndexOf(EDataFlow flow, const std::string& endpoint_id,
                                    ComPointer<IMMDevice>* found) const {
  const ComPointer<IMMDeviceCollection> devices = Active(flow);
  UINT count = 0;
  if (!devices || !ComSucceeded(trace_, devices->GetCount(&count))) {
    trace_.Error("Device collection not valid");
    return kLookFailed;
  }
  int32_t missing = -1;
  for (UINT i = 0; i < count; ++i) {
    ComPointer<IMMDevice> device;
    std::string text;
    if (!ComSucceeded(trace_, devices->Item(i, device.Receive())) ||
        !ReadId(*device.get(), &text)) {
      missing = kLookFailed;
    } else if (text == endpoint_id) {
      if (found) *found = device;
      return static_cast<int32_t>(i);
    }
  }
  return missing;
}

ComPointer<IMMDevice> CoreAudioEndpoints::ById(EDataFlow flow,
                                               const std::string& endpoint_id) const {
  // Not by its index: the list may change before the next look at it.
  ComPointer<IMMDevice> device;
  IndexOf(flow, endpoint_id, &device);
  return device;
}

ComPointer<IMMDevice> CoreAudioEndpoints::Default(EDataFlow flow, ERole role) const {
  ComPointer<IMMDevice> device;
  if (enumerator_) {
    ComSucceeded(trace_, enumerator_->GetDefaultAudioEndpoint(flow, role, device.Receive()));
  }
  return device;
}

bool CoreAudioEndpoints::ReadName(IMMDevice& device, std::string* name) const {
  *name = kNotAvailable;
  const auto failed = [this](const char* what, HRESULT result) {
    trace_.Error("%s, hr = 0x%08X", what, static_cast<unsigned>(result));
    return false;
  };
  ComPointer<IPropertyStore> properties;
  HRESULT result = device.OpenPropertyStore(STGM_READ, properties.Receive());
  if (FAILED(result)) return failed("IMMDevice::OpenPropertyStore failed", result);
  PROPVARIANT value;
  result = properties->GetValue(PKEY_Device_FriendlyName, &value);
  if (FAILED(result)) return failed("IPropertyStore::GetValue failed", result);
  const bool is_text = value.vt == VT_LPWSTR;
  const bool is_empty = value.vt == VT_EMPTY || (is_text && !(value.pwszVal && *value.pwszVal));
  if (is_text && !is_empty) *name = WideToDeviceText(value.pwszVal);
  PropVariantClear(&value);
  if (is_empty) return failed("IPropertyStore::GetValue returned no value", E_FAIL);
  if (!is_text) return failed("IPropertyStore::GetValue returned unexpected type", E_UNEXPECTED);
  return true;
}

bool CoreAudioEndpoints::ReadId(IMMDevice& device, std::string* endpoint_id) const {
  *endpoint_id = kNotAvailable;
  WCHAR* text = nullptr;
  if (!ComSucceeded(trace_, device.GetId(&text))) return false;
  *endpoint_id = WideToDeviceText(text);
  CoTaskMemFree(text);
  return true;
}

}  // namespace OrvanRTC
