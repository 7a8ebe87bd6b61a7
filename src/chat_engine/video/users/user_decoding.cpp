/*
 * Ends one user's decoding in two steps: RequestStop signals unpacker, decoder and thread; Stop
 * then waits for the thread and drops all three references, whatever the result.
 */
#include "chat_engine/video/users/user_decoding.h"

#include "chat_engine/video/receiving/video_unpacker.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/thread_wrapper.h"

namespace OrvanRTC {

void UserDecoding::RequestStop() {
  if (unpacker) unpacker->StopReceiving();
  if (coding_module) coding_module->NotifyDecoder();
  if (thread) thread->SetNotAlive();
}

bool UserDecoding::Stop() {
  const bool stopped = !thread || thread->Stop();
  *this = {};
  return stopped;
}

}  // namespace OrvanRTC
