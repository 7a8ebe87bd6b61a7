#include "modules/video_capture/win/sink_filter.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "common_video/pixel_formats.h"
#include "modules/video_capture/win/pins.h"
#include "platform/system_state.h"
#include "system_wrappers/sleep.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kUnitsPerSecond = 10000000;
constexpr int kPauseMs = 60;  // some cameras need it before they start with YUY2

// What the pin proposes, and what it takes.
struct PinFormat {
  GUID subtype;
  DWORD compression;
  WORD bits;
  int32_t raw_type;
};
constexpr PinFormat kFormats[] = {
    {MEDIASUBTYPE_I420, FourCharacters("I420"), 12, kRawI420},
    {MEDIASUBTYPE_YUY2, FourCharacters("YUY2"), 16, kRawYUY2},
    {MEDIASUBTYPE_RGB24, BI_RGB, 24, kRawRGB24},
    {MEDIASUBTYPE_UYVY, FourCharacters("UYVY"), 16, kRawUYVY},
    {MEDIASUBTYPE_MJPG, FourCharacters("MJPG"), 12, kRawMJPEG},
};

int32_t RawTypeOf(const GUID& subtype, DWORD compression) {
  if (subtype == MEDIASUBTYPE_HDYC) return kRawUYVY;  // whatever compression it names
  for (const PinFormat& format : kFormats) {
    if (format.subtype == subtype && format.compression == compression) return format.raw_type;
  }
  return kRawTypeUnknown;
}

}  // namespace

bool IsTakenBySink(int32_t raw_type) {
  return std::any_of(std::begin(kFormats), std::end(kFormats),
                     [=](const PinFormat& format) { return format.raw_type == raw_type; });
}

CaptureInputPin::CaptureInputPin(CaptureSinkFilter* filter, int32_t module_id)
    : CBaseInputPin(filter), sink_(filter), trace_(kModuleVideoCapture, module_id) {}

void CaptureInputPin::SetMatchingMediaType(const CaptureCapability& requested) {
  requested_ = requested;
  resulting_ = {};
}

HRESULT CaptureInputPin::CheckMediaType(const AM_MEDIA_TYPE* type) {
  thread_prepared_ = false;
  if (type->majortype != MEDIATYPE_Video) return E_INVALIDARG;
  const VIDEOINFOHEADER* const short_block = ShortBlock(*type);
  const VIDEOINFOHEADER2* const long_block = LongBlock(*type);
  if (!short_block && !long_block) return E_INVALIDARG;
  const BITMAPINFOHEADER& header = short_block ? short_block->bmiHeader : long_block->bmiHeader;
  trace_.Debug("CheckMediaType width:%d height:%d Compression:0x%x\n", header.biWidth,
               header.biHeight, header.biCompression);

  const int32_t raw_type = RawTypeOf(type->subtype, header.biCompression);
  if (raw_type == kRawTypeUnknown) return E_INVALIDARG;
  const bool bottom_up = type->subtype == MEDIASUBTYPE_RGB24 && header.biHeight > 0;
  resulting_.width = header.biWidth;
  resulting_.height = bottom_up ? -header.biHeight : std::abs(header.biHeight);
  resulting_.rawType = raw_type;
  if (short_block && raw_type == kRawYUY2) SleepMs(kPauseMs);
  return S_OK;
}

HRESULT CaptureInputPin::GetMediaType(int position, AM_MEDIA_TYPE* type) {
  thread_prepared_ = false;
  if (position < 0) return E_INVALIDARG;
  const size_t index =
      static_cast<size_t>(position) + (requested_.codecType == kCodecTypeUncompressed ? 1 : 0);
  if (index >= std::size(kFormats)) return VFW_S_NO_MORE_ITEMS;
  const PinFormat& format = kFormats[index];

  auto* const block = static_cast<VIDEOINFOHEADER*>(CoTaskMemAlloc(sizeof(VIDEOINFOHEADER)));
  if (!block) {
    trace_.Error("CheckMediaType VIDEOINFOHEADER is NULL. Returning...Line:%d\n", 69);
    return E_OUTOFMEMORY;
  }
  *block = {};
  if (requested_.maxFPS != 0) block->AvgTimePerFrame = kUnitsPerSecond / requested_.maxFPS;
  BITMAPINFOHEADER& header = block->bmiHeader;
  header.biSize = sizeof(header);
  header.biPlanes = 1;
  header.biWidth = requested_.width;
  header.biHeight = requested_.height;
  header.biCompression = format.compression;
  header.biBitCount = format.bits;
  header.biSizeImage =
      static_cast<DWORD>(int64_t{requested_.width} * requested_.height * format.bits / 8);

  *type = {};
  type->majortype = MEDIATYPE_Video;
  type->subtype = format.subtype;
  type->bFixedSizeSamples = 1;
  type->lSampleSize = header.biSizeImage;
  type->formattype = FORMAT_VideoInfo;
  type->cbFormat = sizeof(VIDEOINFOHEADER);
  type->pbFormat = reinterpret_cast<BYTE*>(block);
  trace_.Debug("GetMediaType position %d, width %d, height %d, biCompression 0x%x", position,
               header.biWidth, header.biHeight, header.biCompression);
  return S_OK;
}

HRESULT CaptureInputPin::Receive(IMediaSample* sample) {
  if (!thread_prepared_.exchange(true)) {
    SetThreadNameAndPriority("capture_thread", THREAD_PRIORITY_HIGHEST);
  }
  std::lock_guard guard(sink_->receive_lock_);
  const HRESULT result = CBaseInputPin::Receive(sample);
  if (result != S_OK) return result;
  BYTE* buffer = nullptr;
  const LONG length = sample->GetActualDataLength();
  if (FAILED(sample->GetPointer(&buffer))) return S_FALSE;
  if (sink_->State() == State_Running) {
    sink_->observer_.IncomingFrame(buffer, length, resulting_, 0);
  }
  return result;
}

void CaptureSinkFilter::SetMatchingMediaType(const CaptureCapability& requested) {
  std::lock_guard receiving(receive_lock_);
  std::lock_guard guard(filter_lock_);
  pin_.SetMatchingMediaType(requested);
}

HRESULT CaptureSinkFilter::GetClassID(GUID* class_id) {
  *class_id = CLSID_SINKFILTER;
  return S_OK;
}

HRESULT CaptureSinkFilter::Pause() {
  std::lock_guard guard(filter_lock_);
  if (state_ == State_Stopped) {
    const bool connected = pin_.IsConnected();
    if (connected) pin_.Activate();
    state_ = connected ? State_Paused : State_Running;
  } else {
    state_ = State_Paused;
  }
  return S_OK;
}

HRESULT CaptureSinkFilter::Stop() {
  std::lock_guard receiving(receive_lock_);
  std::lock_guard guard(filter_lock_);
  state_ = State_Stopped;
  pin_.Deactivate();
  return S_OK;
}

}  // namespace OrvanRTC
