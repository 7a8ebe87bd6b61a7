/*
 * Keeps a list of observers under a lock and passes frames, delay changes and format queries on to
 * them. Each pass works on a copy of the list taken under the lock, and the observers are called
 * after the lock is released. An observer may therefore register or deregister from within a call,
 * and the copied references keep it alive until the pass ends. Subclasses hear of a changed list
 * through ObserversChanged.
 */
#include "chat_engine/video/engine/frame_provider.h"

#include <algorithm>

namespace OrvanRTC {

// The trace id has the engine in the upper 16 bits and the provider in the lower. Engine 2 with
// provider -1 gives 0x2FFFF; adding -1 itself would give 0x1FFFF, which reads as engine 1.
ViEFrameProviderBase::ViEFrameProviderBase(int32_t provider_id, int32_t engine_id)
    : provider_id_(provider_id),
      engine_id_(engine_id),
      trace_(kModuleVideoEngine, (engine_id << 16) + (provider_id == -1 ? 0xFFFF : provider_id)) {}

ViEFrameProviderBase::~ViEFrameProviderBase() {
  if (!registrations_.empty()) {
    trace_.Error("FrameCallbacks still exist when Provider deleted %d",
                 static_cast<int>(registrations_.size()));
  }
}

int32_t ViEFrameProviderBase::RegisterFrameCallback(int32_t observer_id,
                                                    std::shared_ptr<ViEFrameObserver> observer) {
  constexpr char kName[] = "OrvanRTC::ViEFrameProviderBase::RegisterFrameCallback";
  if (!observer) return -1;
  trace_.DebugInfo("%s(0x%p)", kName, static_cast<void*>(observer.get()));
  int32_t delay_ms;
  {
    std::lock_guard<std::mutex> guard(lock_);
    // Compared by pointer alone, so an observer cannot be registered a second time under another
    // id.
    if (std::ranges::find(registrations_, observer, &Registration::observer) !=
        registrations_.end()) {
      trace_.Warning("%s 0x%p already registered", kName, static_cast<void*>(observer.get()));
      return -1;
    }
    registrations_.push_back({observer_id, observer});
    // Read in the same locked step as the insertion: a SetFrameDelay that comes later finds the
    // observer in the list.
    delay_ms = frame_delay_ms_;
  }
  observer->OnFrameDelayChanged(provider_id_, delay_ms);
  ObserversChanged();
  return 0;
}

int32_t ViEFrameProviderBase::DeregisterFrameCallback(const ViEFrameObserver* observer) {
  constexpr char kName[] = "OrvanRTC::ViEFrameProviderBase::DeregisterFrameCallback";
  trace_.DebugInfo("%s(0x%p, %u)", kName, static_cast<const void*>(observer),
                   static_cast<uint32_t>(provider_id_));
  size_t removed;
  {
    std::lock_guard<std::mutex> guard(lock_);
    removed = std::erase_if(registrations_, [&](const Registration& registration) {
      return registration.observer.get() == observer;
    });
  }
  // The list is unchanged here, so ObserversChanged is not called.
  if (removed == 0) {
    trace_.Warning("%s 0x%p not found", kName, static_cast<const void*>(observer));
    return -1;
  }
  trace_.DebugInfo("%s 0x%p deregistered", kName, static_cast<const void*>(observer));
  ObserversChanged();
  return 0;
}

bool ViEFrameProviderBase::IsFrameCallbackRegistered(const ViEFrameObserver* observer) {
  trace_.DebugInfo("%s(0x%p)", "OrvanRTC::ViEFrameProviderBase::IsFrameCallbackRegistered",
                   static_cast<const void*>(observer));
  std::lock_guard<std::mutex> guard(lock_);
  return std::ranges::any_of(registrations_, [&](const Registration& registration) {
    return registration.observer.get() == observer;
  });
}

int32_t ViEFrameProviderBase::NumberOfRegisteredFrameCallbacks() const {
  std::lock_guard<std::mutex> guard(lock_);
  return static_cast<int32_t>(registrations_.size());
}

std::vector<ViEFrameProviderBase::Registration> ViEFrameProviderBase::Registrations() const {
  std::lock_guard<std::mutex> guard(lock_);
  return registrations_;
}

void ViEFrameProviderBase::DeliverFrame(I420VideoFrame& frame, int32_t target_id,
                                        std::span<const uint32_t> csrcs) {
  const std::vector<Registration> registrations = Registrations();
  if (registrations.empty()) return;
  const bool to_all = target_id == kEveryObserver;
  const int32_t id = to_all ? provider_id_ : target_id;
  // Decides below whether the frame itself can be handed over without a copy.
  const bool is_alone = registrations.size() == 1;
  // A frame without pixels goes to whoever is there.
  if (is_alone && frame.NativeHandle()) {
    ViEFrameObserver& only = *registrations[0].observer;
    if (!to_all || only.OnCapturedFrame(frame)) only.DeliverFrame(id, frame, csrcs);
    return;
  }
  I420VideoFrame* frame_for_first = &frame;
  const auto first = std::ranges::find(registrations, 0, &Registration::id);
  if (to_all && first != registrations.end()) {
    // Asked before the copy is made, so whatever the observer changes in the frame reaches
    // everybody.
    if (!first->observer->OnCapturedFrame(frame)) return;
    if (!is_alone) {
      // Observers may take the planes, so id 0 gets pixels of its own. If the copy fails, nobody
      // gets the frame.
      if (copy_.CopyFrom(frame) != 0) return;
      frame_for_first = &copy_;
    }
  }
  for (const Registration& registration : registrations) {
    if (to_all && registration.id == 0) {
      registration.observer->DeliverFrame(id, *frame_for_first, csrcs);
    } else if (registration.id == target_id) {
      registration.observer->DeliverFrame(id, frame, csrcs);
    }
  }
}

// The maxima are taken separately: 640 x 480 at 30 and 1280 x 720 at 15 give 1280 x 720 at 30.
// Without a valid answer all three stay 0, and the result is still 0.
int32_t ViEFrameProviderBase::PreferredFormat(int32_t* width, int32_t* height,
                                              int32_t* frame_rate) const {
  *width = *height = *frame_rate = 0;
  for (const Registration& registration : Registrations()) {
    int32_t wanted[3] = {};
    if (registration.observer->GetPreferedFrameSettings(&wanted[0], &wanted[1], &wanted[2]) != 0) {
      continue;
    }
    *width = std::max(*width, wanted[0]);
    *height = std::max(*height, wanted[1]);
    *frame_rate = std::max(*frame_rate, wanted[2]);
  }
  return 0;
}

void ViEFrameProviderBase::SetFrameDelay(int32_t delay_ms) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    // Stored before the list is copied, so an observer registered in between is at worst told the
    // new delay twice.
    frame_delay_ms_ = delay_ms;
  }
  for (const Registration& registration : Registrations()) {
    registration.observer->OnFrameDelayChanged(provider_id_, delay_ms);
  }
}

int32_t ViEFrameProviderBase::FrameDelay() const {
  std::lock_guard<std::mutex> guard(lock_);
  return frame_delay_ms_;
}

}  // namespace OrvanRTC
