#include "modules/video_capture/win/device_info_ds.h"

#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <optional>
#include <vector>

#include "common_video/pixel_formats.h"
#include "modules/video_capture/win/pins.h"
#include "modules/video_capture/win/sink_filter.h"

namespace OrvanRTC {
namespace {

constexpr size_t kProductIdLength = 128;  // bytes, with the terminator
constexpr int64_t kUnitsPerSecond = 10000000;

bool JoinApartment(const Tracer& trace) {
  const HRESULT result = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
  if (result == RPC_E_CHANGED_MODE) {
    trace.Warning(
        "VideoCaptureWindowsDSInfo::VideoCaptureWindowsDSInfo CoInitializeEx(NULL, "
        "COINIT_APARTMENTTHREADED) => RPC_E_CHANGED_MODE, error 0x%x",
        static_cast<unsigned>(result));
  }
  return SUCCEEDED(result);
}

std::string ToUtf8(const WCHAR* text) {
  std::string utf8(3 * std::char_traits<WCHAR>::length(text) + 1, 0);
  utf8.resize(WideToUtf8(text, utf8.data(), utf8.size()));
  return utf8;
}

// The first of the properties that the camera has.
std::optional<std::string> ReadText(const ComPointer<IPropertyBag>& properties,
                                    std::initializer_list<const WCHAR*> names) {
  for (const WCHAR* name : names) {
    PROPVARIANT value;
    if (FAILED(properties->Read(name, &value, nullptr))) continue;
    std::optional<std::string> text;
    if (value.vt == VT_LPWSTR) text = ToUtf8(value.pwszVal);
    PropVariantClear(&value);
    if (text) return text;
  }
  return std::nullopt;
}

// Cuts at a character's border.
void CopyText(const std::string& from, char* to, uint32_t size) {
  if (size == 0 || !to) return;
  size_t length = std::min<size_t>(from.size(), size - 1);
  while (length < from.size() && length > 0 && (from[length] & 0xC0) == 0x80) --length;
  from.copy(to, length);
  to[length] = 0;
}

bool IsCamera(const std::string& name) {
  constexpr char kAdapter[] = "Google Camera Adapter";
  return name.find("(VFW)") == std::string::npos &&
         strncasecmp(name.c_str(), kAdapter, sizeof(kAdapter) - 1) != 0;
}

std::string GuidText(const GUID& id) {
  char text[40];
  std::snprintf(text, sizeof(text), "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1,
                id.Data2, id.Data3, id.Data4[0], id.Data4[1], id.Data4[2], id.Data4[3], id.Data4[4],
                id.Data4[5], id.Data4[6], id.Data4[7]);
  return text;
}

int32_t RawTypeOf(const GUID& subtype) {
  constexpr struct {
    GUID subtype;
    int32_t raw_type;
  } kTypes[] = {{MEDIASUBTYPE_I420, kRawI420},     {MEDIASUBTYPE_IYUV, kRawIYUV},
                {MEDIASUBTYPE_RGB24, kRawRGB24},   {MEDIASUBTYPE_YUY2, kRawYUY2},
                {MEDIASUBTYPE_RGB565, kRawRGB565}, {MEDIASUBTYPE_MJPG, kRawMJPEG},
                {MEDIASUBTYPE_dvsl, kRawYUY2},  // as the decoder gives it
                {MEDIASUBTYPE_dvsd, kRawYUY2},     {MEDIASUBTYPE_dvhd, kRawYUY2},
                {MEDIASUBTYPE_UYVY, kRawUYVY},     {MEDIASUBTYPE_HDYC, kRawUYVY}};
  for (const auto& type : kTypes) {
    if (type.subtype == subtype) return type.raw_type;
  }
  return kRawTypeUnknown;
}

// The greatest frame rate of a format whose rate can be set; 0: it can't.
int32_t GreatestRate(IAMVideoControl* control, IPin* pin, int32_t index, SIZE size) {
  LONG count = 0;
  int64_t* durations = nullptr;
  if (FAILED(control->GetFrameRateList(pin, index, size, &count, &durations))) return 0;
  const std::unique_ptr<int64_t, decltype(&CoTaskMemFree)> owner(durations, CoTaskMemFree);
  if (count < 1 || !durations) return 0;
  const int64_t shortest = *std::min_element(durations, durations + count);
  return shortest > 0 ? static_cast<int32_t>(kUnitsPerSecond / shortest) : 0;
}

}  // namespace

DeviceInfoDS::DeviceInfoDS(int32_t id)
    : DeviceInfoImpl(id), joined_apartment_(JoinApartment(trace_)) {}

DeviceInfoDS::~DeviceInfoDS() {
  devices_.Release();
  if (joined_apartment_) CoUninitialize();
}

int32_t DeviceInfoDS::Init() {
  const HRESULT result = CoCreateInstance(CLSID_SystemDeviceEnum, nullptr, CLSCTX_ALL,
                                          ICreateDevEnum::kId, devices_.ReceiveVoid());
  if (SUCCEEDED(result)) return 0;
  trace_.Error("Failed to create CLSID_SystemDeviceEnum, error 0x%x",
               static_cast<unsigned>(result));
  return -1;
}

void DeviceInfoDS::VisitCameras(const Visitor& visitor) const {
  ComPointer<IEnumMoniker> cameras;
  const HRESULT result =
      devices_->CreateClassEnumerator(CLSID_VideoInputDeviceCategory, cameras.Receive(), 0);
  if (result != S_OK) {
    trace_.Error("Failed to enumerate CLSID_SystemDeviceEnum, error 0x%x. No webcam exist?",
                 static_cast<unsigned>(result));
    return;
  }
  cameras->Reset();
  ComPointer<IMoniker> camera;
  while (cameras->Next(1, camera.Receive(), nullptr) == S_OK) {
    ComPointer<IPropertyBag> properties;
    if (FAILED(
            camera->BindToStorage(nullptr, nullptr, IPropertyBag::kId, properties.ReceiveVoid()))) {
      continue;
    }
    if (!visitor(camera.get(), properties)) return;
  }
}

uint32_t DeviceInfoDS::NumberOfDevices() {
  uint32_t count = 0;
  VisitCameras([&count](IMoniker*, const ComPointer<IPropertyBag>& properties) {
    const auto name = ReadText(properties, {u"Description", u"FriendlyName"});
    count += name && IsCamera(*name);
    return true;
  });
  return count;
}

int32_t DeviceInfoDS::GetDeviceName(uint32_t device_number, char* name, uint32_t name_length,
                                    char* unique_id, uint32_t unique_id_length,
                                    char* product_unique_id, uint32_t product_unique_id_length) {
  uint32_t count = 0;
  bool found = false;
  VisitCameras([&](IMoniker*, const ComPointer<IPropertyBag>& properties) {
    const auto camera_name = ReadText(properties, {u"Description", u"FriendlyName"});
    if (!camera_name || !IsCamera(*camera_name) || count++ != device_number) return true;
    found = true;
    CopyText(*camera_name, name, name_length);
    trace_.Debug("%s", camera_name->c_str());
    if (unique_id_length == 0) return false;
    const auto path = ReadText(properties, {u"DevicePath"});
    if (!path) trace_.Error("Failed to get deviceUniqueIdUTF8 using deviceNameUTF8");
    CopyText(path ? *path : *camera_name, unique_id, unique_id_length);
    if (path && product_unique_id && product_unique_id_length > 0) {
      const std::string product_id = GetProductId(*path);
      CopyText(product_id.size() < product_unique_id_length ? product_id : "", product_unique_id,
               product_unique_id_length);
    }
    return false;
  });
  return found ? 0 : -1;
}

// "usb#vid_045e&pid_075d" of "\\?\usb#vid_045e&pid_075d&mi_00#7&...".
std::string DeviceInfoDS::GetProductId(const std::string& device_path) const {
  constexpr char kPrefix[] = "\\\\?\\";
  const size_t prefix = device_path.find(kPrefix);
  if (prefix != std::string::npos) {
    const size_t start = prefix + sizeof(kPrefix) - 1;
    const size_t vendor_end = device_path.find('&', start);
    const size_t end =
        vendor_end == std::string::npos ? vendor_end : device_path.find('&', vendor_end + 1);
    if (end != std::string::npos && end - start < kProductIdLength) {
      return device_path.substr(start, end - start);
    }
  }
  trace_.Error("Failed to get the product Id");
  return {};
}

ComPointer<IBaseFilter> DeviceInfoDS::GetDeviceFilter(const char* unique_id) {
  ComPointer<IBaseFilter> filter;
  if (std::strlen(unique_id) > kCaptureUniqueIdLength) {
    trace_.Error("Device name too long");
    return filter;
  }
  // The beginning of an id will do, but for a camera that has just this one.
  bool found = false;
  for (const bool whole : {true, false}) {
    if (found) break;
    VisitCameras([&](IMoniker* camera, const ComPointer<IPropertyBag>& properties) {
      const auto id = ReadText(properties, {u"DevicePath", u"Description", u"FriendlyName"});
      if (!id || (whole ? *id != unique_id : !id->starts_with(unique_id))) return true;
      found = true;
      const HRESULT result =
          camera->BindToObject(nullptr, nullptr, IBaseFilter::kId, filter.ReceiveVoid());
      if (FAILED(result)) trace_.Error("Failed to bind to the selected capture device %d", result);
      return false;
    });
  }
  return filter;
}

int32_t DeviceInfoDS::GetOrientation(const char*, CaptureRotation& orientation) {
  orientation = CaptureRotation::k0;
  return 0;
}

bool DeviceInfoDS::ReadCapabilities(const char* unique_id,
                                    std::vector<CaptureCapabilityWindows>* capabilities) {
  trace_.Debug("CreateCapabilityMap called for device %s", unique_id);
  const ComPointer<IBaseFilter> filter = GetDeviceFilter(unique_id);
  if (!filter) return false;
  const ComPointer<IPin> pin = GetOutputPin(filter.get(), GUID_NULL);
  if (!pin) {
    trace_.Error("Failed to get capture device output pin");
    return false;
  }
  if (Query<IAMExtDevice>(filter)) trace_.Debug("This is an external device");
  const auto streams = Query<IAMStreamConfig>(pin);
  if (!streams) {
    trace_.Error("Failed to get IID_IAMStreamConfig interface from capture device");
    return false;
  }
  auto rates = Query<IAMVideoControl>(filter);
  if (!rates) trace_.Warning("IID_IAMVideoControl Interface NOT SUPPORTED");

  int count = 0;
  int size = 0;
  if (FAILED(streams->GetNumberOfCapabilities(&count, &size)) || size < 0) {
    trace_.Error("Failed to GetNumberOfCapabilities");
    return false;
  }
  std::vector<BYTE> ranges(static_cast<size_t>(size));

  // The short block is preferred, unless the camera only has the long one or is interlaced.
  bool has_short = false;
  bool has_long = false;
  bool interlaced_device = false;
  for (int i = 0; i < count; ++i) {
    MediaTypePointer type;
    if (FAILED(streams->GetStreamCaps(i, type.Receive(), ranges.data())) ||
        type->majortype != MEDIATYPE_Video) {
      continue;
    }
    if (const VIDEOINFOHEADER2* const block = LongBlock(*type.get())) {
      trace_.Debug(" Device support FORMAT_VideoInfo2");
      has_long = true;
      interlaced_device |= (block->dwInterlaceFlags & AMINTERLACE_IsInterlaced) != 0;
    }
    has_short |= ShortBlock(*type.get()) != nullptr;
  }
  const bool use_long = has_long && (!has_short || interlaced_device);

  const std::string product_id = GetProductId(unique_id);
  for (int i = 0; i < count; ++i) {
    MediaTypePointer type;
    if (FAILED(streams->GetStreamCaps(i, type.Receive(), ranges.data()))) {
      trace_.Error("Failed to GetStreamCaps");
      return false;
    }
    const VIDEOINFOHEADER* const short_block = use_long ? nullptr : ShortBlock(*type.get());
    const VIDEOINFOHEADER2* const long_block = use_long ? LongBlock(*type.get()) : nullptr;
    if (type->majortype != MEDIATYPE_Video || (!short_block && !long_block)) continue;
    const BITMAPINFOHEADER& header = long_block ? long_block->bmiHeader : short_block->bmiHeader;
    const REFERENCE_TIME frame_time =
        long_block ? long_block->AvgTimePerFrame : short_block->AvgTimePerFrame;

    CaptureCapabilityWindows format;
    format.stream_index = i;
    CaptureCapability& capability = format.capability;
    capability.width = header.biWidth;
    capability.height = header.biHeight;
    capability.interlaced =
        long_block && (long_block->dwInterlaceFlags & AMINTERLACE_IsInterlaced) != 0;

    if (rates) {
      capability.maxFPS =
          GreatestRate(rates.get(), pin.get(), i, {header.biWidth, header.biHeight});
      format.has_frame_rate_control = capability.maxFPS > 0;
      if (!format.has_frame_rate_control) {
        trace_.Error("GetMaxAvailableFrameRate NOT SUPPORTED");
        rates.Release();  // nor does it know the other formats
      }
    }
    if (!format.has_frame_rate_control && frame_time > 0) {
      capability.maxFPS = static_cast<int32_t>(kUnitsPerSecond / frame_time);
    }

    capability.rawType = RawTypeOf(type->subtype);
    if (type->subtype == MEDIASUBTYPE_HDYC) trace_.Warning("Device support HDYC.");
    if (capability.rawType == kRawTypeUnknown) {
      trace_.Warning("Device support unknown media type %s, width %d, height %d",
                     GuidText(type->subtype).c_str(), capability.width, capability.height);
      continue;
    }
    format.is_taken = IsTakenBySink(capability.rawType);
    capability.expectedCaptureDelay =
        ExpectedCaptureDelay(product_id.c_str(), capability.width, capability.height);
    trace_.Info("Camera capability, width:%d height:%d type:%d fps:%d", capability.width,
                capability.height, capability.rawType, capability.maxFPS);
    capabilities->push_back(format);
  }
  return true;
}

int32_t DeviceInfoDS::DisplayCaptureSettingsDialogBox(const char* unique_id, const char* title,
                                                      void* parent_window, uint32_t x, uint32_t y) {
  if (!unique_id) return -1;
  const ComPointer<IBaseFilter> filter = GetDeviceFilter(unique_id);
  const auto specifier = Query<ISpecifyPropertyPages>(filter);
  CAUUID pages = {};
  if (!specifier || FAILED(specifier->GetPages(&pages))) return -1;
  constexpr size_t kLongestTitle = 255;
  const std::u16string caption = Utf8ToWide(title ? title : "").substr(0, kLongestTitle);
  IUnknown* object = filter.get();
  const HRESULT result =
      OleCreatePropertyFrame(static_cast<HWND>(parent_window), x, y, caption.c_str(), 1, &object,
                             pages.cElems, pages.pElems, GetUserDefaultLCID(), 0, nullptr);
  CoTaskMemFree(pages.pElems);
  return SUCCEEDED(result) ? 0 : -1;
}

DeviceInfo* VideoCaptureFactory::CreateDeviceInfo(int32_t id) {
  auto info = std::make_unique<DeviceInfoDS>(id);
  return info->Init() == 0 ? info.release() : nullptr;
}

}  // namespace OrvanRTC
