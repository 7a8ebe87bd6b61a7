// How much audio should wait in the buffer, learned from the times between packets. Levels are in
// packets, Q8 where nothing else is said.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_MANAGER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_MANAGER_H_

#include <array>
#include <cstdint>

#include "modules/audio_coding/jitter_buffer/long_period_predictor.h"

namespace OrvanRTC {

class DelayPeakDetector;

class DelayManager {
 public:
  static constexpr int kMaxIat = 64;
  using IATVector = std::array<int32_t, kMaxIat + 1>;

  DelayManager(int max_packets_in_buffer, DelayPeakDetector* peak_detector, const Clock* clock);

  // The histogram: bin k is the probability (Q30) of k packet durations between two packets.
  const IATVector& iat_vector() const { return iat_vector_; }

  // sequence_number counts frames. late: the packet can no longer be played.
  int Update(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz, bool late);
  int CalculateTargetLevel(int iat_packets, bool late);
  int SetPacketAudioLength(int length_ms);
  void Reset();
  // How much later (positive) or earlier than nominal packets arrive, in parts per million.
  int AverageIAT() const;
  bool PeakFound() const;
  void UpdateCounters(int elapsed_time_ms);
  void ResetPacketIatCount() { packet_iat_count_ms_ = 0; }
  // Below the lower limit audio is stretched, above the higher one compressed.
  void BufferLimits(int* lower_limit, int* higher_limit) const;
  int TargetLevel() const { return target_level_; }
  // From a packet's arrival until it has been played.
  int UsualDelayMs() const;
  void LastDecoderType(int decoder_type);

  void SetRequiredDelay(int delay_ms) { required_delay_ms_ = delay_ms; }
  bool SetMinimumDelay(int delay_ms);
  bool SetMaximumDelay(int delay_ms);  // 0: no limit
  int least_required_delay_ms() const { return least_required_delay_ms_; }
  int base_target_level() const { return base_target_level_; }  // whole packets
  void set_streaming_mode(bool value) { streaming_mode_ = value; }
  // What the last packet was: speech, the first speech after a pause, or no speech.
  static constexpr int kSpeech = 0, kSpeechAgain = -1, kNoSpeech = 1;
  int last_pack_cng_or_dtmf() const { return last_pack_cng_or_dtmf_; }
  void set_last_pack_cng_or_dtmf(int value) { last_pack_cng_or_dtmf_ = value; }

 private:
  void UpdateHistogram(int iat_packets);
  void ResetHistogram();
  void UpdateCumulativeSums(int packet_len_ms, uint16_t sequence_number);
  void LimitTargetLevel();

  bool first_packet_received_ = false;
  const int max_packets_in_buffer_;
  IATVector iat_vector_;
  int iat_factor_ = 0;  // Q15
  int histogram_packets_ = 0;
  int packet_iat_count_ms_ = 0;
  int base_target_level_ = 4;
  int target_level_ = 4 << 8;
  int packet_len_ms_ = 0;
  bool streaming_mode_ = false;
  uint16_t last_seq_no_ = 0;
  uint32_t last_timestamp_ = 0;
  int minimum_delay_ms_ = 0;
  int required_delay_ms_ = 0;
  int least_required_delay_ms_ = 1024;
  int maximum_delay_ms_ = 1024;
  int iat_cumulative_sum_ = 0;
  int max_iat_cumulative_sum_ = 0;
  int max_timer_ms_ = 0;
  DelayPeakDetector& peak_detector_;
  int last_pack_cng_or_dtmf_ = kNoSpeech;
  LongPeriodPredictor long_period_predictor_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DELAY_MANAGER_H_
