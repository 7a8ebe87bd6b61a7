// What decodes one remote user's video.
#ifndef CHAT_ENGINE_VIDEO_USERS_USER_DECODING_H_
#define CHAT_ENGINE_VIDEO_USERS_USER_DECODING_H_

#include <memory>

namespace OrvanRTC {

class ThreadWrapper;
class ViEUnpacker;
class VideoCodingModule;

// Taken out of the participant under the manager's lock and ended after it: the decode thread may
// need that lock to get to its end.
struct UserDecoding {
  std::shared_ptr<VideoCodingModule> coding_module;
  std::shared_ptr<ViEUnpacker> unpacker;  // standard mode only
  std::shared_ptr<ThreadWrapper> thread;  // standard mode only

  // Asks the thread to end and does not wait.
  void RequestStop();
  // Waits up to 2 s. False: the thread goes on alone and keeps what it uses.
  bool Stop();
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_VIDEO_USERS_USER_DECODING_H_
