// Tells the registered listeners about changed endpoint states, on a thread of its own.
#ifndef PLATFORM_ENDPOINT_ANNOUNCER_H_
#define PLATFORM_ENDPOINT_ANNOUNCER_H_

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/com_pointer.h"
#include "platform/core_audio.h"

namespace OrvanRTC {

class EndpointAnnouncer {
 public:
  // The first call starts the thread; it lives as long as the process.
  static EndpointAnnouncer& Get();

  HRESULT Register(IMMNotificationClient* client);
  // Returns when no call of the client is in progress, but for one that calls this itself.
  HRESULT Unregister(IMMNotificationClient* client);
  bool HasListeners();

  // Each listener that is registered now is called once.
  void Announce(const std::u16string& endpoint_id, int state);

 private:
  struct Change {
    std::u16string endpoint_id;
    int state;
    std::vector<ComPointer<IMMNotificationClient>> listeners;
  };

  EndpointAnnouncer();
  void Run();
  bool IsRegistered(const ComPointer<IMMNotificationClient>& client) const;

  std::mutex lock_;  // guards all below
  std::condition_variable changed_;
  std::condition_variable call_ended_;
  std::vector<ComPointer<IMMNotificationClient>> listeners_;
  std::deque<Change> changes_;
  IMMNotificationClient* in_call_ = nullptr;
  std::thread::id thread_id_;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_ENDPOINT_ANNOUNCER_H_
