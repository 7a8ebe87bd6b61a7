// Which packets are missing and could still come in time if they were asked for again.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_NACK_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_NACK_H_

#include <cstdint>
#include <deque>
#include <vector>

namespace OrvanRTC {

// Not thread-safe.
class Nack {
 public:
  static constexpr int kListSizeLimit = 500;

  // A gap counts as missing once it lies this many packets behind the newest one.
  explicit Nack(int threshold_packets) : threshold_packets_(threshold_packets) {}

  void Reset();
  void UpdateSampleRate(int sample_rate_hz);
  void UpdateLastReceivedPacket(uint16_t sequence_number, uint32_t timestamp);
  // Once for every 10 ms of playout, also when no new packet was decoded.
  void UpdateLastDecodedPacket(uint16_t sequence_number, uint32_t timestamp);
  // 1 to kListSizeLimit; -1 for other sizes.
  int SetMaxNackListSize(int max_nack_list_size);
  // Oldest first.
  std::vector<uint16_t> GetNackList(int round_trip_time_ms) const;

 private:
  struct NackEntry {
    uint16_t sequence_number;
    int time_to_play_ms;
    uint32_t estimated_timestamp;
    bool is_missing;  // or merely late
  };

  int TimeToPlay(uint32_t timestamp) const;
  void DropUpTo(uint16_t sequence_number);
  void LimitNackListSize();
  void MarkMissing(uint16_t newest);
  void AddMissingRange(uint16_t newest);
  void AdvanceBy10ms();

  const int threshold_packets_;
  uint16_t sequence_num_last_received_rtp_ = 0;
  uint32_t timestamp_last_received_rtp_ = 0;
  bool any_rtp_received_ = false;
  uint16_t sequence_num_last_decoded_rtp_ = 0;
  uint32_t timestamp_last_decoded_rtp_ = 0;
  bool any_rtp_decoded_ = false;
  int sample_rate_khz_ = 48;
  uint32_t samples_per_packet_ = 960;
  std::deque<NackEntry> nack_list_;  // oldest first
  int max_nack_list_size_ = kListSizeLimit;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_NACK_H_
