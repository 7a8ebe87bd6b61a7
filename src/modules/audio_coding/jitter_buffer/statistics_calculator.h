// Counts what the jitter buffer does and sees, and makes a report of it from time to time.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_CALCULATOR_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_CALCULATOR_H_

#include <array>
#include <bitset>
#include <cstdint>
#include <vector>

#include "modules/audio_coding/jitter_buffer/operations.h"
#include "modules/audio_coding/jitter_buffer/statistics_records.h"

namespace OrvanRTC {

class DelayManager;

// Loss is a picture of 10 ms ticks: concealed ones count, unless the packets around them show that
// the sender was silent.
class StatisticsCalculator {
 public:
  static constexpr int kLenWaitingTimes = 100;
  static constexpr int kTicks = 200;  // 2 s; later ticks count into the last one

  void PreemptiveExpandedSamples(int samples) { preemptive_samples_ += samples; }
  void AcceleratedSamples(int samples) { accelerate_samples_ += samples; }
  void AddZeros(int samples) { added_zero_samples_ += samples; }
  void ExpandedVoiceSamples(int samples) { expanded_voice_samples_ += samples; }
  void ExpandedNoiseSamples(int samples) { expanded_noise_samples_ += samples; }
  void PacketsDiscarded(int packets) { discarded_packets_ += packets; }
  void LostSamples(int samples) { lost_timestamps_ += samples; }

  // Once every 10 ms, before the marks of that tick.
  void IncreaseCounter(int samples, int fs_hz);
  void ResetMcu();

  void StoreWaitingTime(int waiting_time_ms);
  void WaitingTimes(std::vector<int>* waiting_times);

  void SetOutputBlockSize(int samples_per_10ms);
  void SetPacketTiming(int span_samples, int interleave);
  void SetFrameLength(int samples);

  void MarkTick(Operations decision);
  // The operation that was carried out in the end.
  void CorrectTick(Operations operation);
  void RecordPacket(uint16_t sequence_number, uint32_t timestamp);

  void PacketReceived(uint16_t sequence_number, bool repeat, bool comfort_noise);
  void PacketTimeliness(bool late);
  void DuplicateDropped(bool repeat_or_comfort_noise);
  void PacketAccepted(bool late);
  void DecodeDone(int decoded_samples);

  // packet_length_samples: as the decisions know it. Begins a new period.
  void GetNetworkStatistics(int fs_hz, int num_samples_in_buffers,
                            const DelayManager& delay_manager, int packet_length_samples,
                            JitterBufferNetworkStatistics* stats);

 private:
  struct PacketRecord {
    uint16_t sequence_number;
    uint32_t timestamp;
    int tick;  // -1 for the last packet of the previous period
  };
  static constexpr int kMaxRecords = 202;

  const PacketRecord& Record(int age) const;  // 0: the newest
  void ClearTicks(int begin, int end);
  void StartTicksOver();
  void CorrectForPauses();

  int preemptive_samples_ = 0;
  int accelerate_samples_ = 0;
  int added_zero_samples_ = 0;
  int expanded_voice_samples_ = 0;
  int expanded_noise_samples_ = 0;
  int discarded_packets_ = 0;
  int lost_timestamps_ = 0;
  int timestamps_since_last_report_ = 0;

  std::array<int, kLenWaitingTimes> waiting_times_ = {};
  int len_waiting_times_ = 0;
  int next_waiting_time_index_ = 0;

  int samples_per_tick_ = 160;
  int frame_length_samples_ = 640;
  int packet_span_samples_ = 640;
  int packet_count_ = 0;  // the interleave
  int tick_ = -1;
  std::bitset<kTicks> concealed_;

  std::array<PacketRecord, kMaxRecords> records_;
  int next_record_ = 0;
  int num_records_ = 0;

  int packets_received_ = 0;
  int distinct_received_ = 0;
  int packets_not_late_ = 0;
  int dropped_duplicates_ = 0;
  int distinct_speech_ = 0;  // neither repeated nor comfort noise
  int accepted_packets_ = 0;
  int accepted_late_packets_ = 0;
  int decode_calls_ = 0;
  int productive_decode_calls_ = 0;
  std::bitset<512> received_;  // by sequence number modulo 512
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_STATISTICS_CALCULATOR_H_
