#include "modules/video_capture/win/video_capture_ds.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "modules/video_capture/win/pins.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kDefaultRate = 30;
constexpr int32_t kStateTimeoutMs = 1000;

bool IsDv(const GUID& subtype) {
  return subtype == MEDIASUBTYPE_dvsl || subtype == MEDIASUBTYPE_dvsd ||
         subtype == MEDIASUBTYPE_dvhd;
}

}  // namespace

VideoCaptureModule* VideoCaptureDS::Create(int32_t id, const char* device_unique_id) {
  auto* const module = new VideoCaptureDS(id);
  if (module->Init(device_unique_id) == 0) return module;
  delete module;
  return nullptr;
}

VideoCaptureDS::~VideoCaptureDS() {
  if (control_) control_->Stop();
  if (graph_) {
    if (sink_) graph_->RemoveFilter(sink_.get());
    if (camera_) graph_->RemoveFilter(camera_.get());
    if (dv_decoder_) graph_->RemoveFilter(dv_decoder_.get());
  }
}

int32_t VideoCaptureDS::Init(const char* device_unique_id) {
  if (std::strlen(device_unique_id) > kCaptureUniqueIdLength) return -1;
  device_id_ = device_unique_id;
  if (device_info_.Init() != 0) return -1;

  camera_ = device_info_.GetDeviceFilter(device_unique_id);
  if (!camera_) {
    trace_.Error("Failed to create capture filter.");
    return -1;
  }
  if (FAILED(CoCreateInstance(CLSID_FilterGraph, nullptr, CLSCTX_INPROC_SERVER, IGraphBuilder::kId,
                              graph_.ReceiveVoid()))) {
    trace_.Error("Failed to create graph builder.");
    return -1;
  }
  control_ = Query<IMediaControl>(graph_);
  if (!control_) {
    trace_.Error("Failed to create media control builder.");
    return -1;
  }
  if (FAILED(graph_->AddFilter(camera_.get(), u"VideoCaptureFilter"))) {
    trace_.Error("Failed to add the capture device to the graph.");
    return -1;
  }
  camera_pin_ = GetOutputPin(camera_.get(), PIN_CATEGORY_CAPTURE);

  sink_ = ComPointer<CaptureSinkFilter>(new CaptureSinkFilter(*this, trace_.id()));
  if (FAILED(graph_->AddFilter(sink_.get(), u"SinkFilter"))) {
    trace_.Error("Failed to add the send filter to the graph.");
    return -1;
  }
  sink_pin_ = GetInputPin(sink_.get());

  if (SetCameraOutput(requested_) != 0) return -1;
  const HRESULT result = control_->Pause();
  if (FAILED(result)) {
    trace_.Error("Failed to Pause the Capture device. Is it already occupied? %d.", result);
    return -1;
  }
  trace_.Info("Capture device '%s' initialized.", device_unique_id);
  return 0;
}

int32_t VideoCaptureDS::SetCameraOutput(const CaptureCapability& requested) {
  SetRequested(requested);
  CaptureCapability resulting;
  const int32_t number =
      device_info_.GetBestMatchedCapability(device_id_.c_str(), requested, resulting);
  CaptureCapabilityWindows format;
  if (number < 0 || device_info_.GetWindowsCapability(number, format) != 0) return -1;
  resulting.maxFPS = std::min(resulting.maxFPS, requested.maxFPS);
  if (resulting.maxFPS <= 0) resulting.maxFPS = kDefaultRate;
  SetCaptureDelay(resulting.expectedCaptureDelay);

  const auto streams = Query<IAMStreamConfig>(camera_pin_);
  if (!streams) {
    trace_.Error("Can't get the Capture format settings.");
    return -1;
  }
  MediaTypePointer type;
  std::vector<BYTE> ranges(sizeof(VIDEO_STREAM_CONFIG_CAPS));
  HRESULT result = streams->GetStreamCaps(format.stream_index, type.Receive(), ranges.data());
  bool dv_camera = false;
  if (SUCCEEDED(result)) {
    if (format.has_frame_rate_control) {
      // It has the same place in both blocks.
      reinterpret_cast<VIDEOINFOHEADER*>(type->pbFormat)->AvgTimePerFrame =
          static_cast<REFERENCE_TIME>(10000000.0 / resulting.maxFPS);
    }
    sink_->SetMatchingMediaType(resulting);
    result = streams->SetFormat(type.get());
    dv_camera = IsDv(type->subtype);
  }
  if (FAILED(result)) {
    trace_.Error("Failed to set capture device output format");
    return -1;
  }
  result = !sink_pin_  ? E_UNEXPECTED
           : dv_camera ? ConnectDVCamera()
                       : graph_->ConnectDirect(camera_pin_.get(), sink_pin_.get(), nullptr);
  if (result != S_OK) {
    trace_.Error("Failed to connect the Capture graph %d", result);
    return -1;
  }
  connected_ = true;
  return 0;
}

HRESULT VideoCaptureDS::ConnectDVCamera() {
  if (!dv_decoder_) {
    ComPointer<IBaseFilter> decoder;
    HRESULT result = CoCreateInstance(CLSID_DVVideoCodec, nullptr, CLSCTX_INPROC_SERVER,
                                      IBaseFilter::kId, decoder.ReceiveVoid());
    if (FAILED(result)) {
      trace_.Error("Failed to create the dv decoder: %x", static_cast<unsigned>(result));
      return result;
    }
    result = graph_->AddFilter(decoder.get(), u"VideoDecoderDV");
    if (FAILED(result)) {
      trace_.Error("Failed to add the dv decoder to the graph: %x", static_cast<unsigned>(result));
      return result;
    }
    dv_decoder_ = decoder;
  }
  if (!dv_input_pin_) dv_input_pin_ = GetInputPin(dv_decoder_.get());
  if (!dv_input_pin_) {
    trace_.Error("Failed to get input pin from DV decoder");
    return -1;
  }
  if (!dv_output_pin_) dv_output_pin_ = GetOutputPin(dv_decoder_.get(), GUID_NULL);
  if (!dv_output_pin_) {
    trace_.Error("Failed to get output pin from DV decoder");
    return -1;
  }
  HRESULT result = graph_->ConnectDirect(camera_pin_.get(), dv_input_pin_.get(), nullptr);
  if (FAILED(result)) {
    trace_.Error("Failed to connect capture device to the dv devoder: %x",
                 static_cast<unsigned>(result));
    return result;
  }
  result = graph_->ConnectDirect(dv_output_pin_.get(), sink_pin_.get(), nullptr);
  if (result == E_DEVICE_BUSY) {
    trace_.Error("Failed to connect the capture device, busy");
  } else if (FAILED(result)) {
    trace_.Error("Failed to connect capture device to the send graph: 0x%x",
                 static_cast<unsigned>(result));
  }
  return result;
}

int32_t VideoCaptureDS::DisconnectGraph() {
  connected_ = false;
  HRESULT result = control_->Stop();
  result += graph_->Disconnect(camera_pin_.get());
  result += graph_->Disconnect(sink_pin_.get());
  if (dv_decoder_) {
    graph_->Disconnect(dv_input_pin_.get());
    graph_->Disconnect(dv_output_pin_.get());
  }
  if (result == 0) return 0;
  trace_.Error("Failed to Stop the Capture device for reconfiguration %d", result);
  return -1;
}

int32_t VideoCaptureDS::StartCapture(const CaptureCapability& capability) {
  std::lock_guard guard(api_lock_);
  const bool same =
      capability.width == requested_.width && capability.height == requested_.height &&
      capability.maxFPS == requested_.maxFPS && capability.rawType == requested_.rawType &&
      capability.codecType == requested_.codecType &&
      capability.interlaced == requested_.interlaced;
  if (!same || !connected_) {
    DisconnectGraph();
    if (SetCameraOutput(capability) != 0) return -1;
  }
  if (SUCCEEDED(control_->Run())) return 0;
  trace_.Error("Failed to start the Capture device.");
  return -1;
}

int32_t VideoCaptureDS::StopCapture() {
  std::lock_guard guard(api_lock_);
  const HRESULT result = control_->Pause();
  if (SUCCEEDED(result)) return 0;
  trace_.Error("Failed to stop the capture graph. %d", result);
  return -1;
}

bool VideoCaptureDS::CaptureStarted() {
  int32_t state = State_Stopped;
  const HRESULT result = control_->GetState(kStateTimeoutMs, &state);
  if (result != S_OK && result != VFW_S_STATE_INTERMEDIATE) {
    trace_.Error("Failed to get the CaptureStarted status");
    state = State_Stopped;  // an unplugged camera leaves anything there
  }
  trace_.Debug("CaptureStarted %d", state);
  return state == State_Running;
}

int32_t VideoCaptureDS::CaptureSettings(CaptureCapability& settings) {
  std::lock_guard guard(api_lock_);
  settings = requested_;
  return 0;
}

VideoCaptureModule* VideoCaptureFactory::Create(int32_t id, const char* device_unique_id_utf8) {
  return device_unique_id_utf8 ? VideoCaptureDS::Create(id, device_unique_id_utf8) : nullptr;
}

}  // namespace OrvanRTC
