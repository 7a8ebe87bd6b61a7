#include "modules/audio_coding/jitter_buffer/nack.h"

#include <algorithm>

#include "common/wrapping.h"
#include "modules/common_records.h"

namespace OrvanRTC {

void Nack::Reset() {
  nack_list_.clear();
  sequence_num_last_received_rtp_ = 0;
  timestamp_last_received_rtp_ = 0;
  any_rtp_received_ = false;
  sequence_num_last_decoded_rtp_ = 0;
  timestamp_last_decoded_rtp_ = 0;
  any_rtp_decoded_ = false;
  sample_rate_khz_ = 48;
  samples_per_packet_ = 960;
}

void Nack::UpdateSampleRate(int sample_rate_hz) {
  if (sample_rate_hz >= 1000) sample_rate_khz_ = sample_rate_hz / 1000;
}

void Nack::UpdateLastReceivedPacket(uint16_t sequence_number, uint32_t timestamp) {
  if (!any_rtp_received_) {
    sequence_num_last_received_rtp_ = sequence_number;
    timestamp_last_received_rtp_ = timestamp;
    any_rtp_received_ = true;
    if (!any_rtp_decoded_) {
      sequence_num_last_decoded_rtp_ = sequence_number;
      timestamp_last_decoded_rtp_ = timestamp;
    }
    return;
  }
  if (sequence_number == sequence_num_last_received_rtp_) return;

  std::erase_if(nack_list_, [sequence_number](const NackEntry& entry) {
    return entry.sequence_number == sequence_number;
  });
  if (IsNewerSequenceNumber(sequence_num_last_received_rtp_, sequence_number)) return;

  const uint16_t gap = sequence_number - sequence_num_last_received_rtp_;
  samples_per_packet_ = (timestamp - timestamp_last_received_rtp_) / gap;
  MarkMissing(sequence_number);
  AddMissingRange(sequence_number);
  sequence_num_last_received_rtp_ = sequence_number;
  timestamp_last_received_rtp_ = timestamp;
  LimitNackListSize();
}

void Nack::MarkMissing(uint16_t newest) {
  const uint16_t first_late = newest - threshold_packets_;
  for (NackEntry& entry : nack_list_) {
    if (!IsNewerSequenceNumber(first_late, entry.sequence_number)) break;
    entry.is_missing = true;
  }
}

void Nack::AddMissingRange(uint16_t newest) {
  const uint16_t first_late = newest - threshold_packets_;
  // What the limit would take away again is not added in the first place.
  const int gap = static_cast<uint16_t>(newest - sequence_num_last_received_rtp_) - 1;
  for (int distance = std::min(gap, max_nack_list_size_); distance > 0; --distance) {
    const uint16_t number = newest - distance;
    const uint16_t ahead = number - sequence_num_last_received_rtp_;
    const uint32_t estimated = timestamp_last_received_rtp_ + ahead * samples_per_packet_;
    nack_list_.push_back(
        {number, TimeToPlay(estimated), estimated, IsNewerSequenceNumber(first_late, number)});
  }
}

void Nack::UpdateLastDecodedPacket(uint16_t sequence_number, uint32_t timestamp) {
  if (!any_rtp_decoded_ || IsNewerSequenceNumber(sequence_number, sequence_num_last_decoded_rtp_)) {
    sequence_num_last_decoded_rtp_ = sequence_number;
    timestamp_last_decoded_rtp_ = timestamp;
    DropUpTo(sequence_number);
    for (NackEntry& entry : nack_list_) {
      entry.time_to_play_ms = TimeToPlay(entry.estimated_timestamp);
    }
  } else {
    AdvanceBy10ms();
  }
  any_rtp_decoded_ = true;
}

void Nack::AdvanceBy10ms() {
  while (!nack_list_.empty() && nack_list_.front().time_to_play_ms <= 10) nack_list_.pop_front();
  for (NackEntry& entry : nack_list_) entry.time_to_play_ms -= 10;
  timestamp_last_decoded_rtp_ += sample_rate_khz_ * 10;
}

int Nack::SetMaxNackListSize(int max_nack_list_size) {
  if (max_nack_list_size < 1 || max_nack_list_size > kListSizeLimit) return -1;
  max_nack_list_size_ = max_nack_list_size;
  LimitNackListSize();
  return 0;
}

std::vector<uint16_t> Nack::GetNackList(int round_trip_time_ms) const {
  std::vector<uint16_t> sequence_numbers;
  for (const NackEntry& entry : nack_list_) {
    if (entry.is_missing && entry.time_to_play_ms > round_trip_time_ms) {
      sequence_numbers.push_back(entry.sequence_number);
    }
  }
  return sequence_numbers;
}

int Nack::TimeToPlay(uint32_t timestamp) const {
  const uint32_t samples = timestamp - timestamp_last_decoded_rtp_;
  return static_cast<int>(samples / sample_rate_khz_);
}

void Nack::DropUpTo(uint16_t sequence_number) {
  while (!nack_list_.empty() &&
         !IsNewerSequenceNumber(nack_list_.front().sequence_number, sequence_number)) {
    nack_list_.pop_front();
  }
}

void Nack::LimitNackListSize() {
  DropUpTo(static_cast<uint16_t>(sequence_num_last_received_rtp_ - max_nack_list_size_ - 1));
}

}  // namespace OrvanRTC
