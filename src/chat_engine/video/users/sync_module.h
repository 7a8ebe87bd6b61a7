// Keeps every remote user's picture in step with the user's voice.
#ifndef CHAT_ENGINE_VIDEO_USERS_SYNC_MODULE_H_
#define CHAT_ENGINE_VIDEO_USERS_SYNC_MODULE_H_

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "system_wrappers/module.h"

namespace OrvanRTC {

class ChEVideoSync;

// Called with no lock of the module held.
class ViESyncCallback {
 public:
  virtual int32_t GetVideoDelay(uint32_t uid) = 0;  // ms, jitter buffer and decoder
  virtual int32_t SetVideoDelay(uint32_t uid, int32_t delay_ms) = 0;
  virtual std::vector<uint32_t> ListUsers() = 0;

 protected:
  ~ViESyncCallback() = default;
};

// Works once a second, on the video engine's process thread.
class ViESyncModule : public Module {
 public:
  // Neither is owned. Without audio interface nothing is synchronised.
  ViESyncModule(ViESyncCallback* callback, ChEVideoSync* audio);

  void ConfigureSync(uint32_t uid);  // a new user
  void RemoveSyncUser(uint32_t uid);
  void EnableSync(bool enable) { enabled_ = enable; }

  int32_t ChangeId(int32_t) override { return 0; }
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

 private:
  struct User {
    uint32_t uid;
    int32_t smoothed_delay_ms = 0;  // custom mode
    int32_t cycles_without_jitter_delay = 0;
  };
  User* Find(uint32_t uid);  // under the lock
  void SyncUser(User* user) const;

  ViESyncCallback* const callback_;
  ChEVideoSync* const audio_;
  std::atomic<bool> enabled_{true};
  std::atomic<int64_t> last_process_ms_;

  std::mutex lock_;  // for the list alone; a cycle works on a copy
  std::vector<User> users_;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_SYNC_MODULE_H_
