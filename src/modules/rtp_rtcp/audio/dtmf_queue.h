// Key presses that wait to be sent as telephone events.
#ifndef MODULES_RTP_RTCP_AUDIO_DTMF_QUEUE_H_
#define MODULES_RTP_RTCP_AUDIO_DTMF_QUEUE_H_

#include <cstdint>
#include <deque>
#include <mutex>

namespace OrvanRTC {

// Callable from any thread. Results are 0 or -1.
class DtmfQueue {
 public:
  int32_t AddDTMF(uint8_t key, uint16_t duration_ms, uint8_t level);  // at most 20 wait
  int32_t NextDTMF(uint8_t* key, uint16_t* duration_ms, uint8_t* level);

 private:
  struct Event {
    uint8_t key;
    uint16_t duration_ms;
    uint8_t level;
  };

  std::mutex lock_;
  std::deque<Event> events_;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_AUDIO_DTMF_QUEUE_H_
