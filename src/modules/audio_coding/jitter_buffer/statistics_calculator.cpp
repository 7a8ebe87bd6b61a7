/*
 * Collects counters and a map of concealed ticks between two reports and turns them into one set
 * of network figures. IncreaseCounter opens a tick, MarkTick and CorrectTick settle its bit, and
 * RecordPacket notes the tick in which a packet was played. GetNetworkStatistics has
 * CorrectForPauses strike out concealment that fell into sender silence, counts what remains and
 * clears the period. A change of block size or packet timing restarts the map, since old ticks and
 * records no longer fit the new sizes.
 */
#include "modules/audio_coding/jitter_buffer/statistics_calculator.h"

#include <algorithm>

#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int kResetIntervalSeconds = 60;

// The early returns also keep a zero denominator out of the division, as a positive numerator is
// then at least as large and gives 16384. For 160 of 640 the result is 4096, a quarter.
uint16_t CalculateQ14Ratio(int numerator, int denominator) {
  if (numerator <= 0) return 0;
  if (numerator >= denominator) return 1 << 14;
  return static_cast<uint16_t>((int64_t{numerator} << 14) / denominator);
}

}  // namespace

void StatisticsCalculator::IncreaseCounter(int samples, int fs_hz) {
  timestamps_since_last_report_ += samples;
  if (timestamps_since_last_report_ > fs_hz * kResetIntervalSeconds) ResetMcu();
  // The first call of a period lifts tick_ from -1 to 0, and at 199 it stays, so that it remains a
  // valid index into concealed_.
  tick_ = std::min(tick_ + 1, kTicks - 1);
}

void StatisticsCalculator::ResetMcu() {
  discarded_packets_ = 0;
  lost_timestamps_ = 0;
  timestamps_since_last_report_ = 0;
}

void StatisticsCalculator::StoreWaitingTime(int waiting_time_ms) {
  waiting_times_[next_waiting_time_index_] = waiting_time_ms;
  next_waiting_time_index_ = (next_waiting_time_index_ + 1) % kLenWaitingTimes;
  len_waiting_times_ = std::min(len_waiting_times_ + 1, kLenWaitingTimes);
}

// Values come in slot order, not by age: with 103 stored, slots 0 to 2 hold the newest and slot 3
// the oldest. Both indexes return to 0 because the copy starts there. A null pointer leaves
// everything untouched.
void StatisticsCalculator::WaitingTimes(std::vector<int>* waiting_times) {
  if (!waiting_times) return;
  waiting_times->assign(waiting_times_.begin(), waiting_times_.begin() + len_waiting_times_);
  len_waiting_times_ = 0;
  next_waiting_time_index_ = 0;
}

void StatisticsCalculator::SetOutputBlockSize(int samples_per_10ms) {
  // samples_per_tick_ is a divisor in the report and must stay above zero.
  if (samples_per_10ms < 1) return;
  if (samples_per_10ms != samples_per_tick_) StartTicksOver();
  samples_per_tick_ = samples_per_10ms;
}

void StatisticsCalculator::SetPacketTiming(int span_samples, int interleave) {
  if (span_samples < 1 || interleave < 0) return;
  if (span_samples != packet_span_samples_ || interleave != packet_count_) {
    StartTicksOver();
    // More than a period expects, so that it reports no lost redundancy.
    dropped_duplicates_ = 10000;
  }
  packet_span_samples_ = span_samples;
  packet_count_ = interleave;
}

void StatisticsCalculator::SetFrameLength(int samples) {
  if (samples > 0) frame_length_samples_ = samples;
}

void StatisticsCalculator::StartTicksOver() {
  num_records_ = 0;
  concealed_.reset();
}

void StatisticsCalculator::MarkTick(Operations decision) {
  if (tick_ >= 0) concealed_[tick_] = decision == kExpand;
}

// Tick 0 takes the operation as it is. A later tick can only lose its mark, and only if the tick
// before it was not concealed: a mark on tick 5 survives any operation when tick 4 is concealed.
void StatisticsCalculator::CorrectTick(Operations operation) {
  if (tick_ == 0) {
    concealed_[0] = operation == kExpand;
  } else if (tick_ > 0 && operation != kExpand && !concealed_[tick_ - 1]) {
    concealed_[tick_] = false;
  }
}

void StatisticsCalculator::RecordPacket(uint16_t sequence_number, uint32_t timestamp) {
  records_[next_record_] = {sequence_number, timestamp, tick_};
  next_record_ = (next_record_ + 1) % kMaxRecords;
  num_records_ = std::min(num_records_ + 1, kMaxRecords);
}

const StatisticsCalculator::PacketRecord& StatisticsCalculator::Record(int age) const {
  // Adding kMaxRecords avoids a negative dividend: with next_record_ at 0, age 0 gives 201.
  return records_[(next_record_ - 1 - age + kMaxRecords) % kMaxRecords];
}

void StatisticsCalculator::PacketReceived(uint16_t sequence_number, bool repeat,
                                          bool comfort_noise) {
  ++packets_received_;
  // 512 divides the 16-bit range, so the mapping runs on evenly across the wrap. Numbers such as 5
  // and 517 share a bit and count once per period, and the first arrival decides whether that is
  // speech.
  const int bit = sequence_number % received_.size();
  if (received_[bit]) return;
  received_[bit] = true;
  ++distinct_received_;
  if (!repeat && !comfort_noise) ++distinct_speech_;
}

void StatisticsCalculator::PacketTimeliness(bool late) {
  if (!late) ++packets_not_late_;
}

void StatisticsCalculator::DuplicateDropped(bool repeat_or_comfort_noise) {
  if (!repeat_or_comfort_noise) ++dropped_duplicates_;
}

void StatisticsCalculator::PacketAccepted(bool late) {
  ++accepted_packets_;
  if (late) ++accepted_late_packets_;
}

void StatisticsCalculator::DecodeDone(int decoded_samples) {
  ++decode_calls_;
  if (decoded_samples > 0) ++productive_decode_calls_;
}

void StatisticsCalculator::ClearTicks(int begin, int end) {
  for (int tick = begin; tick < end; ++tick) concealed_[tick] = false;
}

// Walks over the packets that were played. Where their timestamps lie further apart than their
// sequence numbers explain, the sender was silent and the concealment between them was no loss.
void StatisticsCalculator::CorrectForPauses() {
  if (num_records_ == 0) return;
  const PacketRecord newest = Record(0);
  ClearTicks(newest.tick + 1, kTicks);  // belongs to a gap that has not ended

  for (int age = 0; age + 1 < num_records_; ++age) {
    const PacketRecord& current = Record(age);
    const PacketRecord& previous = Record(age + 1);
    // The 16-bit cast carries the difference across the wrap: from 65534 to 2 it is 4.
    const int numbers_apart =
        static_cast<int16_t>(current.sequence_number - previous.sequence_number);
    int tick = std::max(previous.tick, 0);
    const int end = std::max(current.tick, 0);
    if (numbers_apart == 0) {
      ClearTicks(tick, std::max(end, 1));
      continue;
    }
    if (numbers_apart < 0) {
      Tracer(kModuleAudioCoding)
          .Warning("statistics calculator seqn error prev %d curr %d", previous.sequence_number,
                   current.sequence_number);
      continue;
    }
    // Samples that the missing packets alone would have brought. With span and frame at 640,
    // packet_count_ at 0 and numbers 3 apart, this is 1280.
    const int64_t lost =
        int64_t{numbers_apart - 1} *
        std::max<int64_t>(packet_span_samples_ - int64_t{frame_length_samples_} * packet_count_, 0);
    const int64_t silent = static_cast<int32_t>(current.timestamp - previous.timestamp) -
                           (frame_length_samples_ + lost);
    // In that example a timestamp step of 3200 leaves 3200 - 640 - 1280 = 1280 silent samples,
    // while a step of 1920 leaves none and the concealment stands as loss.
    if (silent <= 0) continue;
    int64_t lost_ticks = lost / samples_per_tick_;
    // Skips the concealed ticks that the lost packets account for, 8 at 160 samples per tick, and
    // leaves them marked. The first tick is passed in any case.
    do {
      lost_ticks -= concealed_[tick];
      ++tick;
    } while (tick < end && lost_ticks > 0);
    int64_t silent_ticks = silent / samples_per_tick_;
    // Clears until as many concealed ticks are gone as the silence explains, again 8; marks after
    // those remain loss. A silence shorter than a tick still clears one tick.
    while (tick < end) {
      silent_ticks -= concealed_[tick];
      concealed_[tick] = false;
      ++tick;
      if (silent_ticks <= 0) break;
    }
  }

  // The newest packet also begins the next period.
  records_[0] = {newest.sequence_number, newest.timestamp, -1};
  // The kept record has tick -1, so the next period measures its first packet against it from tick
  // 0, across the report.
  next_record_ = 1;
  num_records_ = 1;
}

void StatisticsCalculator::GetNetworkStatistics(int fs_hz, int num_samples_in_buffers,
                                                const DelayManager& delay_manager,
                                                int packet_length_samples,
                                                JitterBufferNetworkStatistics* stats) {
  stats->added_zero_samples = added_zero_samples_;
  stats->current_buffer_size_ms =
      static_cast<uint16_t>(int64_t{num_samples_in_buffers} * 1000 / fs_hz);
  stats->preferred_buffer_size_ms = static_cast<uint16_t>((delay_manager.TargetLevel() >> 8) *
                                                          (packet_length_samples / (fs_hz / 1000)));
  stats->jitter_peaks_found = delay_manager.PeakFound();
  stats->clockdrift_ppm = delay_manager.AverageIAT();
  stats->packet_loss_rate = CalculateQ14Ratio(lost_timestamps_, timestamps_since_last_report_);
  stats->accelerate_rate = CalculateQ14Ratio(accelerate_samples_, timestamps_since_last_report_);
  stats->preemptive_rate = CalculateQ14Ratio(preemptive_samples_, timestamps_since_last_report_);
  // Not earlier, since the three rates above need lost_timestamps_ and their common denominator.
  ResetMcu();
  preemptive_samples_ = 0;
  accelerate_samples_ = 0;
  added_zero_samples_ = 0;
  expanded_voice_samples_ = 0;
  expanded_noise_samples_ = 0;

  // Must precede the burst count, as it clears bits in concealed_.
  CorrectForPauses();
  tick_ = -1;
  int longest_burst = 0;
  int burst = 0;
  for (int tick = 0; tick < kTicks; ++tick) {
    burst = concealed_[tick] ? burst + 1 : 0;
    longest_burst = std::max(longest_burst, burst);
  }
  // Two ticks make a frame, rounded up: 5 concealed ticks give 3.
  stats->lost_frames = static_cast<uint16_t>((concealed_.count() + 1) / 2);
  stats->longest_loss_burst = static_cast<uint16_t>((longest_burst + 1) / 2);

  // Expects packet_count_ copies of each distinct speech packet and subtracts the duplicates that
  // came. With 50 packets, 2 copies and 90 duplicates, 10 are missing; at 4 ticks per frame that
  // is 40 ticks, or 20 frames. A negative result is clamped to 0.
  const int64_t missing_copies = int64_t{distinct_speech_} * packet_count_ - dropped_duplicates_;
  const int64_t lost_redundant_ticks = frame_length_samples_ / samples_per_tick_ * missing_copies;
  stats->lost_redundant_frames =
      static_cast<uint16_t>(std::clamp<int64_t>(lost_redundant_ticks / 2, 0, UINT16_MAX));
  // Both steps round down: 45 of 50 gives 14745 and then 89.
  stats->not_late_percent =
      static_cast<uint16_t>(CalculateQ14Ratio(packets_not_late_, packets_received_) * 100 >> 14);
  stats->distinct_sequence_numbers = static_cast<uint16_t>(distinct_received_);
  stats->accepted_packets = static_cast<uint16_t>(accepted_packets_);
  stats->accepted_late_packets = static_cast<uint16_t>(accepted_late_packets_);
  stats->decode_calls = static_cast<uint16_t>(decode_calls_);
  stats->productive_decode_calls = static_cast<uint16_t>(productive_decode_calls_);

  concealed_.reset();
  received_.reset();
  packets_received_ = 0;
  distinct_received_ = 0;
  packets_not_late_ = 0;
  dropped_duplicates_ = 0;
  distinct_speech_ = 0;
  accepted_packets_ = 0;
  accepted_late_packets_ = 0;
  decode_calls_ = 0;
  productive_decode_calls_ = 0;
}

}  // namespace OrvanRTC
