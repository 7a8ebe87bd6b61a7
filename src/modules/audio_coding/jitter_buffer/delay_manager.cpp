/*
 * Learns from the gaps between packets how many packets should wait in the buffer. UpdateCounters
 * lets time pass; Update turns the time since the last packet into packet durations, enters them
 * in a histogram that slowly forgets, and reads the target level from it. Peaks, the long period
 * predictor and, in streaming mode, accumulated lateness can raise that level, and the configured
 * delays bound it last. Those delays are in milliseconds, so they take effect once
 * SetPacketAudioLength has given a packet length.
 */
#include "modules/audio_coding/jitter_buffer/delay_manager.h"

#include <algorithm>

#include "common/wrapping.h"
#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"
#include "modules/common_records.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int kOneQ30 = 1 << 30;
// Share of packets that may come later than the target level.
constexpr int kLimitProbability = 53687091;         // 5 %
constexpr int kLimitProbabilityStreaming = 536871;  // 0.05 %
constexpr int kMaxStreamingPeakPeriodMs = 600000;
constexpr int kCumulativeSumDrift = 2;  // Q8
constexpr int kIatFactor = 32748;       // Q15

}  // namespace

DelayManager::DelayManager(int max_packets_in_buffer, DelayPeakDetector* peak_detector,
                           const Clock* clock)
    : max_packets_in_buffer_(max_packets_in_buffer),
      peak_detector_(*peak_detector),
      long_period_predictor_(clock) {
  // Needed here because iat_vector_ has no initial value of its own.
  Reset();
}

int DelayManager::Update(uint16_t sequence_number, uint32_t timestamp, int sample_rate_hz,
                         bool late) {
  if (sample_rate_hz < 1) return -1;
  // The first packet has no predecessor to measure from, so it just sets the reference.
  if (!first_packet_received_) {
    first_packet_received_ = true;
    packet_iat_count_ms_ = 0;
    last_seq_no_ = sequence_number;
    last_timestamp_ = timestamp;
    return 0;
  }

  int packet_len_ms = packet_len_ms_;
  // Both numbers must have moved forward, or the division would give no sensible length; the
  // stored one serves then. Two sequence numbers and 1920 ticks on at 48000 Hz make 960 samples,
  // or 20 ms.
  if (IsNewerTimestamp(timestamp, last_timestamp_) &&
      IsNewerSequenceNumber(sequence_number, last_seq_no_)) {
    const uint16_t packets = sequence_number - last_seq_no_;
    const uint32_t packet_len_samples = (timestamp - last_timestamp_) / packets;
    packet_len_ms = static_cast<int>(uint64_t{packet_len_samples} * 1000 / sample_rate_hz);
  }

  if (packet_len_ms > 0) {
    int iat_packets = packet_iat_count_ms_ / packet_len_ms;
    if (streaming_mode_) UpdateCumulativeSums(packet_len_ms, sequence_number);
    const uint16_t expected = last_seq_no_ + 1;
    if (IsNewerSequenceNumber(sequence_number, expected)) {
      // The elapsed time also covers the packets that were skipped. If 13 follows 10 after 60 ms
      // with 20 ms packets, 3 durations less 2 skipped packets leave 1, the normal gap.
      iat_packets -= static_cast<uint16_t>(sequence_number - expected);
    } else if (!IsNewerSequenceNumber(sequence_number, last_seq_no_)) {
      // A reordered packet is later than the clock shows: 8 after 10 was due 3 places before the
      // expected 11, so 3 is added. A duplicate adds 1.
      iat_packets += static_cast<uint16_t>(expected - sequence_number);
    }
    // Keeps the value a valid index of the histogram.
    iat_packets = std::clamp(iat_packets, 0, kMaxIat);
    UpdateHistogram(iat_packets);
    target_level_ = CalculateTargetLevel(iat_packets, late);
    if (streaming_mode_) target_level_ = std::max(target_level_, max_iat_cumulative_sum_);
    LimitTargetLevel();
  }
  packet_iat_count_ms_ = 0;
  last_seq_no_ = sequence_number;
  last_timestamp_ = timestamp;
  return 0;
}

void DelayManager::UpdateHistogram(int iat_packets) {
  // Collects the total minus 1 in Q30, so it ends as the amount by which the histogram is off.
  int error = -kOneQ30;
  for (int32_t& bin : iat_vector_) {
    bin = static_cast<int32_t>(int64_t{bin} * iat_factor_ >> 15);
    error += bin;
  }
  // The new gap gets the share that the others lost. With a factor of 0 that is 1 << 30, so the
  // first packet after a reset replaces the start histogram entirely.
  const int increase = (32768 - iat_factor_) << 15;
  iat_vector_[iat_packets] += increase;
  error += increase;

  // Rounding must not add up: the histogram always totals 1.
  for (int32_t& bin : iat_vector_) {
    if (error == 0) break;
    // A bin gives or takes at most a sixteenth of itself, so none turns negative and the shape
    // hardly changes.
    const int change = std::min(bin >> 4, std::abs(error));
    const int signed_change = error > 0 ? -change : change;
    bin += signed_change;
    error += signed_change;
  }
  // The first packets count most. A running mean follows, which soon forgets a hiccup among them.
  histogram_packets_ = std::min(histogram_packets_ + 1, 32768);
  // Goes a quarter of the way to kIatFactor per packet: 0, 8187, 14327. The bound of 1 - 1/(n + 1)
  // makes the next packet weigh as much as each one before it.
  iat_factor_ = std::min(iat_factor_ + ((kIatFactor - iat_factor_) >> 2),
                         32768 - 32768 / (histogram_packets_ + 1));
}

// Finds the smallest level, at least 1, that is exceeded no more often than the limit allows. With
// bins of 10, 80, 7 and 3 % and a limit of 5 %, 10 % remain above level 1 and 3 % above level 2,
// so the result is 2, or 512 in Q8.
int DelayManager::CalculateTargetLevel(int iat_packets, bool late) {
  const int limit = streaming_mode_ ? kLimitProbabilityStreaming : kLimitProbability;
  int sum = kOneQ30 - iat_vector_[0];
  int index = 0;
  do {
    ++index;
    sum -= iat_vector_[index];
  } while (sum > limit && index < kMaxIat);
  base_target_level_ = index;

  int target = index;
  // Late packets count in the histogram but are kept from the peak detector and the predictor.
  if (!late) {
    const bool peak_found = peak_detector_.Update(iat_packets, index);
    long_period_predictor_.UpdatePeaks(iat_packets, base_target_level_);
    const int predicted = long_period_predictor_.PredictedDelay();
    target = std::max(target, peak_found ? peak_detector_.MaxPeakHeight() : predicted);
  }
  target_level_ = std::max(target, 1) << 8;
  return target_level_;
}

void DelayManager::UpdateCumulativeSums(int packet_len_ms, uint16_t sequence_number) {
  const int64_t iat_packets_q8 = int64_t{packet_iat_count_ms_} * 256 / packet_len_ms;
  // Adds up how far packets fall behind their sequence numbers. A gap of 60 ms with 20 ms packets
  // and one step gives 768 - 256 - 2 = 510, almost two packets. The clamp at 0 means that early
  // packets earn no credit.
  const int64_t sum = iat_cumulative_sum_ + iat_packets_q8 -
                      int64_t{static_cast<int16_t>(sequence_number - last_seq_no_)} * 256 -
                      kCumulativeSumDrift;
  iat_cumulative_sum_ = static_cast<int>(std::clamp<int64_t>(sum, 0, 1 << 28));
  if (iat_cumulative_sum_ > max_iat_cumulative_sum_) {
    max_iat_cumulative_sum_ = iat_cumulative_sum_;
    max_timer_ms_ = 0;
  }
  // After ten minutes without a new maximum, the old one sinks by 2/256 of a packet with each
  // call.
  if (max_timer_ms_ > kMaxStreamingPeakPeriodMs) max_iat_cumulative_sum_ -= kCumulativeSumDrift;
}

void DelayManager::LimitTargetLevel() {
  const auto packets_q8 = [this](int delay_ms) {
    return static_cast<int>(int64_t{delay_ms} * 256 / packet_len_ms_);
  };
  // Taken before the limits, so it tells what the network alone asks for.
  least_required_delay_ms_ = static_cast<int>(int64_t{target_level_} * packet_len_ms_ >> 8);
  if (packet_len_ms_ > 0) {
    if (minimum_delay_ms_ > 0)
      target_level_ = std::max(target_level_, packets_q8(minimum_delay_ms_));
    if (required_delay_ms_ > 0) {
      target_level_ = std::max(target_level_, packets_q8(required_delay_ms_));
    }
    // Applied after the minimum and the required delay, so the maximum wins where they conflict.
    if (maximum_delay_ms_ > 0)
      target_level_ = std::min(target_level_, packets_q8(maximum_delay_ms_));
  }
  // Three quarters of the buffer's capacity: 200 packets allow a level of 150. The floor of one
  // packet comes last and outranks every other limit.
  const int max_buffer_packets_q8 = 3 * max_packets_in_buffer_ * 256 / 4;
  target_level_ = std::max(std::min(target_level_, max_buffer_packets_q8), 1 << 8);
}

int DelayManager::SetPacketAudioLength(int length_ms) {
  if (length_ms <= 0) {
    ENGINE_LOG(kLogError) << "OrvanRTC::DelayManager::SetPacketAudioLength"
                          << ": "
                          << "length_ms = " << length_ms;
    return -1;
  }
  packet_len_ms_ = length_ms;
  peak_detector_.SetPacketAudioLength(length_ms);
  long_period_predictor_.SetPacketLengthMs(length_ms);
  packet_iat_count_ms_ = 0;
  last_pack_cng_or_dtmf_ = kNoSpeech;
  return 0;
}

void DelayManager::Reset() {
  streaming_mode_ = false;
  peak_detector_.Reset();
  ResetHistogram();
  // The zero factor lets the first measured gap replace the start histogram. Packet length and
  // delay limits survive a reset.
  iat_factor_ = histogram_packets_ = 0;
  packet_iat_count_ms_ = 0;
  max_timer_ms_ = 0;
  iat_cumulative_sum_ = 0;
  max_iat_cumulative_sum_ = 0;
  last_pack_cng_or_dtmf_ = kNoSpeech;
}

void DelayManager::ResetHistogram() {
  // Halves from bin to bin; the start value makes the total exactly 1.
  int value = 16386;
  for (int32_t& bin : iat_vector_) {
    value >>= 1;
    bin = value << 16;
  }
  // Level 4 agrees with the start histogram: about 3 % lie above it, while 6 % lie above level 3,
  // more than the 5 % limit.
  base_target_level_ = 4;
  target_level_ = base_target_level_ << 8;
}

int DelayManager::AverageIAT() const {
  int32_t sum_q24 = 0;
  for (int k = 0; k <= kMaxIat; ++k) sum_q24 += (iat_vector_[k] >> 6) * k;
  // Subtracts the nominal gap of one packet. A mean of 1.01 leaves 0.01, which the scaling turns
  // into 10000 ppm; 15625 >> 11 is a million for a Q17 value.
  sum_q24 -= 1 << 24;
  return static_cast<int>(int64_t{sum_q24 >> 7} * 15625 >> 11);
}

bool DelayManager::PeakFound() const { return peak_detector_.peak_found(); }

void DelayManager::UpdateCounters(int elapsed_time_ms) {
  packet_iat_count_ms_ += elapsed_time_ms;
  max_timer_ms_ += elapsed_time_ms;
  peak_detector_.IncrementCounter(elapsed_time_ms);
}

void DelayManager::BufferLimits(int* lower_limit, int* higher_limit) const {
  if (!lower_limit || !higher_limit) {
    ENGINE_LOG(kLogError) << "OrvanRTC::DelayManager::BufferLimits"
                          << ": "
                          << "NULL pointers supplied as input";
    return;
  }
  // The window is 20 ms in Q8 packets: 256 for 20 ms packets, 512 for 10 ms ones. An unknown
  // length gives a very wide window.
  const int window_20ms = packet_len_ms_ > 0 ? (20 << 8) / packet_len_ms_ : 0x7FFF;
  *lower_limit = target_level_;
  *higher_limit = target_level_ + window_20ms;
}

int DelayManager::UsualDelayMs() const {
  const int target_ms = static_cast<int>(int64_t{target_level_} * packet_len_ms_ >> 8);
  // The packet itself takes time to play: a level of 512 with 20 ms packets gives 40 + 20 = 60 ms.
  return std::max(target_ms, minimum_delay_ms_) + packet_len_ms_;
}

void DelayManager::LastDecoderType(int decoder_type) {
  if (decoder_type == kDecoderAVT ||
      (decoder_type >= kDecoderCNGnb && decoder_type <= kDecoderCNGswb48kHz)) {
    last_pack_cng_or_dtmf_ = kNoSpeech;
  } else if (last_pack_cng_or_dtmf_ != kSpeech) {
    // Stays kSpeechAgain over further speech packets until the setter changes it to kSpeech.
    last_pack_cng_or_dtmf_ = kSpeechAgain;
  }
}

bool DelayManager::SetMinimumDelay(int delay_ms) {
  if (maximum_delay_ms_ > 0 && delay_ms > maximum_delay_ms_) return false;
  // The same three quarters as in LimitTargetLevel: 50 packets of 20 ms allow 750 ms. A refused
  // value leaves the old one in force.
  if (packet_len_ms_ > 0 && delay_ms > int64_t{3} * max_packets_in_buffer_ * packet_len_ms_ / 4) {
    return false;
  }
  minimum_delay_ms_ = delay_ms;
  return true;
}

bool DelayManager::SetMaximumDelay(int delay_ms) {
  if (delay_ms != 0 && (delay_ms < minimum_delay_ms_ || delay_ms < packet_len_ms_ ||
                        delay_ms < required_delay_ms_)) {
    return false;
  }
  maximum_delay_ms_ = delay_ms;
  return true;
}

}  // namespace OrvanRTC
