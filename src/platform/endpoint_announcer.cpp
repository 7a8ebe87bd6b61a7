/*
 * Queues changes of endpoint state and delivers them one by one on a single thread. Announce
 * stores each change with a copy of the listener list, and Run takes it out and calls those that
 * are still registered. The lock is free during a call, so a listener may register, unregister or
 * announce from inside it.
 */
#include "platform/endpoint_announcer.h"

#include <pthread.h>

#include <algorithm>

namespace OrvanRTC {

EndpointAnnouncer& EndpointAnnouncer::Get() {
  // Not deleted, because the detached thread uses it until the process ends.
  static EndpointAnnouncer* const announcer = new EndpointAnnouncer;
  return *announcer;
}

EndpointAnnouncer::EndpointAnnouncer() { std::thread(&EndpointAnnouncer::Run, this).detach(); }

bool EndpointAnnouncer::IsRegistered(const ComPointer<IMMNotificationClient>& client) const {
  return std::find(listeners_.begin(), listeners_.end(), client) != listeners_.end();
}

HRESULT EndpointAnnouncer::Register(IMMNotificationClient* client) {
  if (!client) return E_POINTER;
  const ComPointer<IMMNotificationClient> listener(client);
  std::lock_guard guard(lock_);
  if (!IsRegistered(listener)) listeners_.push_back(listener);
  return S_OK;
}

HRESULT EndpointAnnouncer::Unregister(IMMNotificationClient* client) {
  if (!client) return E_POINTER;
  const ComPointer<IMMNotificationClient> listener(client);  // released after the lock
  std::unique_lock guard(lock_);
  if (!IsRegistered(listener)) return E_NOTFOUND;
  std::erase(listeners_, listener);
  // A client that unregisters inside its own call is on the announcer's thread, and would wait
  // here for itself forever.
  if (std::this_thread::get_id() == thread_id_) return S_OK;
  call_ended_.wait(guard, [&] { return in_call_ != client; });
  return S_OK;
}

bool EndpointAnnouncer::HasListeners() {
  std::lock_guard guard(lock_);
  return !listeners_.empty();
}

void EndpointAnnouncer::Announce(const std::u16string& endpoint_id, int state) {
  std::lock_guard guard(lock_);
  if (listeners_.empty()) return;
  // The copied list keeps the listeners alive until delivery and leaves out those who register
  // later.
  changes_.push_back({endpoint_id, state, listeners_});
  changed_.notify_one();
}

void EndpointAnnouncer::Run() {
  pthread_setname_np(pthread_self(), "sim_announcer");
  std::unique_lock guard(lock_);
  thread_id_ = std::this_thread::get_id();
  for (;;) {
    changed_.wait(guard, [this] { return !changes_.empty(); });
    Change change = std::move(changes_.front());
    changes_.pop_front();
    for (auto& listener : change.listeners) {
      // Checked again at delivery, since a client may have unregistered while the change was
      // queued.
      if (IsRegistered(listener)) {
        in_call_ = listener.get();
        guard.unlock();
        listener->OnDeviceStateChanged(change.endpoint_id.c_str(),
                                       static_cast<DWORD>(change.state));
        guard.lock();
        in_call_ = nullptr;
        call_ended_.notify_all();
      }
      // The last reference may end the listener, which may call back here.
      guard.unlock();
      listener.Release();
      guard.lock();
    }
  }
}

}  // namespace OrvanRTC
