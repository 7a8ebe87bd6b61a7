/*
 * Sends each back-channel message through the outlet that registered last, from a process-wide
 * list under one mutex. A send notes its outlet and thread, calls the outlet without the lock,
 * then removes the note. The destructor of a registration takes its outlet off the list and waits
 * until no other thread's note names it.
 */
#include "modules/vbfec/back_channel/message_outlet.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace OrvanRTC {
namespace {

struct Outlets {
  struct Call {
    BackChannelOutlet* outlet;
    std::thread::id thread;
  };

  std::mutex lock;
  std::condition_variable call_ended;
  std::vector<BackChannelOutlet*> registered;  // the newest is last
  std::vector<Call> calls;                     // in progress
};

// Never destroyed: a thread that outlives the engine may still want to send.
Outlets& AllOutlets() {
  static Outlets& outlets = *new Outlets;
  return outlets;
}

}  // namespace

BackChannelOutletRegistration::BackChannelOutletRegistration(BackChannelOutlet* outlet)
    : outlet_(outlet) {
  Outlets& outlets = AllOutlets();
  std::lock_guard guard(outlets.lock);
  outlets.registered.push_back(outlet);
}

BackChannelOutletRegistration::~BackChannelOutletRegistration() {
  Outlets& outlets = AllOutlets();
  std::unique_lock guard(outlets.lock);
  // Goes before the wait, which releases the lock: no new send can pick this outlet meanwhile.
  std::erase(outlets.registered, outlet_);
  // A host that shuts down from inside of a message's delivery must not wait for itself.
  outlets.call_ended.wait(guard, [&] {
    return std::none_of(outlets.calls.begin(), outlets.calls.end(), [&](const Outlets::Call& call) {
      return call.outlet == outlet_ && call.thread != std::this_thread::get_id();
    });
  });
}

int32_t SendThroughNewestOutlet(int32_t destination, std::span<const uint8_t> bytes) {
  Outlets& outlets = AllOutlets();
  const std::thread::id thread = std::this_thread::get_id();
  std::unique_lock guard(outlets.lock);
  if (outlets.registered.empty()) return 0;
  BackChannelOutlet* const outlet = outlets.registered.back();
  // Noted before the lock is released, so that a destructor that gets it next sees this call and
  // waits.
  outlets.calls.push_back({outlet, thread});
  guard.unlock();

  const int32_t result = outlet->SendMessage(destination, bytes);

  // The outlet may be gone by now if this very thread destroyed it during the call, so its pointer
  // is only compared.
  guard.lock();
  const auto call = std::find_if(
      outlets.calls.begin(), outlets.calls.end(),
      [&](const Outlets::Call& one) { return one.outlet == outlet && one.thread == thread; });
  outlets.calls.erase(call);
  outlets.call_ended.notify_all();
  return result;
}

}  // namespace OrvanRTC
