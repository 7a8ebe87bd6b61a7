// Hands pictures from one source to all who want them.
#ifndef CHAT_ENGINE_VIDEO_ENGINE_FRAME_PROVIDER_H_
#define CHAT_ENGINE_VIDEO_ENGINE_FRAME_PROVIDER_H_

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "common_video/i420_video_frame.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr int32_t kEveryObserver = -1;  // as the target of a frame

// Called with no lock held. A call may still be in progress when the observer is deregistered; it
// keeps the observer alive.
class ViEFrameObserver {
 public:
  // May take the frame's planes.
  virtual void DeliverFrame(int32_t id, I420VideoFrame& frame, std::span<const uint32_t> csrcs) = 0;
  // False: nobody gets the frame. Only the observer with id 0 is asked.
  virtual bool OnCapturedFrame(I420VideoFrame& frame) = 0;
  virtual void OnFrameDelayChanged(int32_t id, int32_t delay_ms) = 0;
  // 0 when the values are valid.
  virtual int32_t GetPreferedFrameSettings(int32_t* width, int32_t* height,
                                           int32_t* frame_rate) = 0;
  virtual void OnProviderGone(int32_t id) = 0;
  virtual ~ViEFrameObserver() = default;
};

// Results are 0 or -1 unless stated.
class ViEFrameProviderBase {
 public:
  ViEFrameProviderBase(int32_t provider_id, int32_t engine_id);
  virtual ~ViEFrameProviderBase();
  ViEFrameProviderBase(const ViEFrameProviderBase&) = delete;
  ViEFrameProviderBase& operator=(const ViEFrameProviderBase&) = delete;

  virtual int32_t RegisterFrameCallback(int32_t observer_id,
                                        std::shared_ptr<ViEFrameObserver> observer);
  virtual int32_t DeregisterFrameCallback(const ViEFrameObserver* observer);
  virtual bool IsFrameCallbackRegistered(const ViEFrameObserver* observer);
  int32_t NumberOfRegisteredFrameCallbacks() const;

  // To the observers registered under the target. kEveryObserver: to all under that number and,
  // as a copy, to the one with id 0, who may refuse the frame for everybody; from one thread only.
  void DeliverFrame(I420VideoFrame& frame, int32_t target_id, std::span<const uint32_t> csrcs);

  // Each of the three is the largest that any observer wants.
  int32_t PreferredFormat(int32_t* width, int32_t* height, int32_t* frame_rate) const;
  void SetFrameDelay(int32_t delay_ms);
  int32_t FrameDelay() const;

 protected:
  virtual void ObserversChanged() = 0;  // with no lock held

  const int32_t provider_id_;
  const int32_t engine_id_;

 private:
  struct Registration {
    int32_t id;
    std::shared_ptr<ViEFrameObserver> observer;
  };
  std::vector<Registration> Registrations() const;

  const Tracer trace_;
  I420VideoFrame copy_;  // of the delivering thread

  mutable std::mutex lock_;  // taken alone
  std::vector<Registration> registrations_;
  int32_t frame_delay_ms_ = 0;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_ENGINE_FRAME_PROVIDER_H_
