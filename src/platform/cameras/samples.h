// A sample whose memory is used again and again by the filter that makes it.
#ifndef PLATFORM_CAMERAS_SAMPLES_H_
#define PLATFORM_CAMERAS_SAMPLES_H_

#include <vector>

#include "platform/cameras/camera_machine.h"

namespace OrvanRTC {

class MediaSample final : public ComObject<IMediaSample> {
 public:
  HRESULT GetPointer(BYTE** buffer) override {
    if (CameraMachine::Get().faults.Fails("IMediaSample::GetPointer")) return E_FAIL;
    *buffer = bytes.data();
    return S_OK;
  }
  LONG GetActualDataLength() override { return length; }

  std::vector<uint8_t> bytes;
  LONG length = 0;  // may be less
};

}  // namespace OrvanRTC

#endif  // PLATFORM_CAMERAS_SAMPLES_H_
