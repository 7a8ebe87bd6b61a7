// Ends the threads of several users in the time that one may take.
#ifndef CHAT_ENGINE_VIDEO_USERS_STOP_TOGETHER_H_
#define CHAT_ENGINE_VIDEO_USERS_STOP_TOGETHER_H_

#include <cstdint>
#include <future>
#include <utility>
#include <vector>

namespace OrvanRTC {

// stop(user) may wait for 2 s and answers whether the thread ended. Answers the uids of the others.
template <typename User, typename Stop>
std::vector<uint32_t> StopTogether(std::vector<std::pair<uint32_t, User>>* users, Stop stop) {
  // One alone is stopped on this thread, which may be the very one that shall end.
  const auto policy =
      users->size() == 1 ? std::launch::deferred : std::launch::async | std::launch::deferred;
  std::vector<std::future<bool>> ended;
  for (auto& [uid, user] : *users) ended.push_back(std::async(policy, stop, std::ref(user)));
  std::vector<uint32_t> running;
  for (size_t i = 0; i < ended.size(); ++i) {
    if (!ended[i].get()) running.push_back((*users)[i].first);
  }
  return running;
}

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_STOP_TOGETHER_H_
