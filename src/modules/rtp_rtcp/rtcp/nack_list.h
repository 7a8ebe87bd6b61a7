// Which of the packets that are missing have to be asked for now.
#ifndef MODULES_RTP_RTCP_RTCP_NACK_LIST_H_
#define MODULES_RTP_RTCP_RTCP_NACK_LIST_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

// Without a lock of its own.
class NackList {
 public:
  // The part of the list that shall go out: all of it when the last whole one has had time to be
  // answered, else what is new in it. round_trip_ms: 0 when it is unknown.
  std::span<const uint16_t> Select(std::span<const uint16_t> missing, uint16_t round_trip_ms,
                                   uint32_t now_ms);

 private:
  uint32_t last_full_list_ms_ = 0;  // 0: none yet
  uint16_t last_sequence_number_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTCP_NACK_LIST_H_
