// The engine's end of a camera's graph: a filter with one pin, which hands every sample on.
#ifndef MODULES_VIDEO_CAPTURE_WIN_SINK_FILTER_H_
#define MODULES_VIDEO_CAPTURE_WIN_SINK_FILTER_H_

#include <atomic>
#include <mutex>

#include "modules/video_capture/video_capture.h"
#include "platform/direct_show.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr GUID CLSID_SINKFILTER = {
    0x88CDBBDC, 0xA73B, 0x4AFA, {0xAC, 0xBF, 0x15, 0xD5, 0xE2, 0xCE, 0x12, 0xC3}};

class CaptureSinkFilter;

bool IsTakenBySink(int32_t raw_type);

class CaptureInputPin final : public CBaseInputPin {
 public:
  CaptureInputPin(CaptureSinkFilter* filter, int32_t module_id);

  // What the camera is asked for. Not while samples are under way.
  void SetMatchingMediaType(const CaptureCapability& requested);

  HRESULT CheckMediaType(const AM_MEDIA_TYPE* type) override;
  HRESULT GetMediaType(int position, AM_MEDIA_TYPE* type) override;
  HRESULT Receive(IMediaSample* sample) override;

 private:
  CaptureSinkFilter* const sink_;
  const Tracer trace_;
  CaptureCapability requested_;
  CaptureCapability resulting_;  // what the connected type delivers
  std::atomic<bool> thread_prepared_{false};
};

// The receive lock is taken before the filter lock.
class CaptureSinkFilter final : public CBaseFilter {
 public:
  // The observer is not owned.
  CaptureSinkFilter(VideoCaptureInput& observer, int32_t module_id)
      : observer_(observer), pin_(this, module_id) {}

  void SetMatchingMediaType(const CaptureCapability& requested);

  HRESULT GetClassID(GUID* class_id) override;
  HRESULT Pause() override;
  HRESULT Stop() override;
  int GetPinCount() override { return 1; }
  IPin* GetPin(int index) override { return index == 0 ? &pin_ : nullptr; }

 private:
  friend class CaptureInputPin;

  std::mutex receive_lock_;  // held while a sample is handed on
  VideoCaptureInput& observer_;
  CaptureInputPin pin_;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_WIN_SINK_FILTER_H_
