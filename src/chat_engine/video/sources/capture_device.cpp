#include "chat_engine/video/sources/capture_device.h"

#include "modules/video_capture/device_info.h"

namespace OrvanRTC {

std::unique_ptr<CaptureDevice> CaptureDevice::Create(int32_t module_id,
                                                     const std::string& camera_id,
                                                     VideoCaptureDataCallback* callback,
                                                     ProcessThread* process_thread) {
  std::unique_ptr<CaptureDevice> device(
      new CaptureDevice(module_id, camera_id, callback, process_thread));
  std::lock_guard<std::mutex> guard(device->lock_);
  return device->Open() ? std::move(device) : nullptr;
}

bool CaptureDevice::Open() {
  VideoCaptureInput* input = nullptr;
  VideoCaptureModule* const module =
      camera_id_.empty() ? VideoCaptureFactory::CreateExternal(module_id_, &input)
                         : VideoCaptureFactory::Create(module_id_, camera_id_.c_str());
  if (!module) return false;
  module->AddRef();
  module_.reset(module);
  module->RegisterCaptureDataCallback(*callback_);
  if (process_thread_->RegisterModule(module) == 0) return true;
  Release();
  return false;
}

void CaptureDevice::Release() {
  if (!module_) return;
  process_thread_->DeRegisterModule(module_.get());
  module_->StopCapture();
  module_->DeRegisterCaptureDataCallback();
  module_.reset();
}

void CaptureDevice::Close() {
  std::lock_guard<std::mutex> guard(lock_);
  started_ = false;
  Release();
}

int32_t CaptureDevice::Start(const CaptureCapability& format) {
  std::lock_guard<std::mutex> guard(lock_);
  if (!module_) return -1;
  format_ = format;
  const int32_t result = module_->StartCapture(format);
  started_ = result == 0;
  return result;
}

int32_t CaptureDevice::Stop() {
  std::lock_guard<std::mutex> guard(lock_);
  started_ = false;
  return module_ ? module_->StopCapture() : 0;
}

bool CaptureDevice::Settings(CaptureCapability* current) {
  std::lock_guard<std::mutex> guard(lock_);
  return module_ && module_->CaptureStarted() && module_->CaptureSettings(*current) == 0;
}

int32_t CaptureDevice::SetFrameRateCap(bool enable) {
  std::lock_guard<std::mutex> guard(lock_);
  caps_frame_rate_ = enable;
  return module_ ? module_->EnableFrameDecimation(enable) : -1;
}

void CaptureDevice::Recover() {
  std::lock_guard<std::mutex> guard(lock_);
  if (!started_ || camera_id_.empty()) return;
  if (module_) {
    if (module_->CaptureStarted()) return;  // it only shows nothing
    Release();
  }
  if (!IsListed() || !Open()) return;
  module_->EnableFrameDecimation(caps_frame_rate_);
  if (module_->StartCapture(format_) != 0) Release();  // the next try begins anew
}

bool CaptureDevice::IsListed() const {
  const std::unique_ptr<DeviceInfo> cameras(VideoCaptureFactory::CreateDeviceInfo(module_id_));
  const uint32_t count = cameras ? cameras->NumberOfDevices() : 0;
  for (uint32_t i = 0; i < count; ++i) {
    char name[kCaptureNameLength] = "";
    char id[kCaptureUniqueIdLength] = "";
    if (cameras->GetDeviceName(i, name, sizeof(name), id, sizeof(id)) == 0 && camera_id_ == id) {
      return true;
    }
  }
  return false;
}

}  // namespace OrvanRTC
