#include "modules/audio_processing/processing_component.h"

#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {

ProcessingComponent::~ProcessingComponent() { ENGINE_CHECK(!initialized_); }

int32_t ProcessingComponent::EnableComponent(bool enable) {
  if (enable && !enabled_) {
    enabled_ = true;
    const int32_t error = Initialize();
    if (error != kApmNoError) {
      enabled_ = false;
      return error;
    }
  } else {
    enabled_ = enable;
  }
  active_ = enabled_;
  return kApmNoError;
}

int32_t ProcessingComponent::Initialize() {
  if (!enabled_) return kApmNoError;
  num_handles_required_ = num_handles_required();
  if (handles_.size() < static_cast<size_t>(num_handles_required_)) {
    handles_.resize(num_handles_required_, nullptr);
  }
  for (int32_t i = 0; i < num_handles_required_; ++i) {
    if (handles_[i] == nullptr) {
      handles_[i] = CreateHandle();
      if (handles_[i] == nullptr) return kApmCreationFailedError;
    }
    if (InitializeHandle(handles_[i]) != 0) return GetHandleError(handles_[i]);
  }
  num_handles_ = num_handles_required_;
  initialized_ = true;
  return Configure();
}

int32_t ProcessingComponent::Configure() {
  if (!initialized_) return kApmNoError;
  for (int32_t i = 0; i < num_handles_required_; ++i) {
    if (ConfigureHandle(handles_[i]) != 0) return GetHandleError(handles_[i]);
  }
  return kApmNoError;
}

int32_t ProcessingComponent::Destroy() {
  while (!handles_.empty()) {
    if (handles_.back() != nullptr) DestroyHandle(handles_.back());
    handles_.pop_back();
  }
  num_handles_ = num_handles_required_ = 0;
  initialized_ = false;
  return kApmNoError;
}

void* ProcessingComponent::handle(int32_t index) const {
  ENGINE_CHECK(index >= 0 && index < num_handles_required_);
  return handles_[index];
}

}  // namespace OrvanRTC
