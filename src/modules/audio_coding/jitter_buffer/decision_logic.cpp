#include "modules/audio_coding/jitter_buffer/decision_logic.h"

#include <algorithm>

#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "modules/audio_coding/jitter_buffer/expand.h"
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int kMinTimescaleInterval = 6;  // blocks between two time stretches
constexpr int kReinitAfterExpands = 100;  // a second of concealment: the decoders start afresh
constexpr int kMaxWaitForPacket = 10;     // blocks of concealment before a later packet is taken
constexpr int kMaxWaitForPacketZelk = 42;

bool IsTimeScale(Modes mode) {
  return mode == kModeAccelerateSuccess || mode == kModeAccelerateLowEnergy ||
         mode == kModePreemptiveExpandSuccess || mode == kModePreemptiveExpandLowEnergy;
}

bool IsComfortNoiseMode(Modes mode) {
  return mode == kModeRfc3389Cng || mode == kModeCodecInternalCng;
}

// For normal playout and streaming.
class DecisionLogicNormal : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 protected:
  Operations GetDecisionSpecialized(const SyncBuffer& sync_buffer, const Expand& expand,
                                    int decoder_frame_length, const RTPHeader* packet_header,
                                    Modes prev_mode, bool play_dtmf, bool* reset_decoder) override;

 private:
  Operations NoPacket(bool play_dtmf) const;
  Operations ExpectedPacketAvailable(Modes prev_mode, bool play_dtmf) const;
  Operations FuturePacketAvailable(int samples_left, int decoder_frame_length, Modes prev_mode,
                                   uint32_t target_timestamp, uint32_t available_timestamp,
                                   bool play_dtmf);
  bool UnderTargetLevel() const;
};

// For fax and data: the timing is never changed.
class DecisionLogicFax : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 protected:
  Operations GetDecisionSpecialized(const SyncBuffer& sync_buffer, const Expand& expand,
                                    int decoder_frame_length, const RTPHeader* packet_header,
                                    Modes prev_mode, bool play_dtmf, bool* reset_decoder) override;
};

Operations DecisionLogicNormal::GetDecisionSpecialized(
    const SyncBuffer& sync_buffer, const Expand& expand, int decoder_frame_length,
    const RTPHeader* packet_header, Modes prev_mode, bool play_dtmf, bool* reset_decoder) {
  if (prev_mode == kModeError) return packet_header ? kUndefined : kExpand;
  if (!packet_header) return NoPacket(play_dtmf);

  const uint32_t target_timestamp = sync_buffer.end_timestamp();
  const uint32_t available_timestamp = packet_header->timestamp;
  if (decoder_database_->IsComfortNoise(packet_header->payloadType)) {
    const int32_t overdue = static_cast<int32_t>(state.generated_noise_samples + target_timestamp -
                                                 available_timestamp);
    if (overdue >= 0) return kRfc3389Cng;
    return prev_mode == kModeRfc3389Cng ? kRfc3389CngNoPacket : kExpand;
  }
  if (num_consecutive_expands_ > kReinitAfterExpands) {
    *reset_decoder = true;
    return kNormal;
  }
  if (target_timestamp == available_timestamp) return ExpectedPacketAvailable(prev_mode, play_dtmf);
  if (IsNewerTimestamp(available_timestamp, target_timestamp)) {
    const int samples_left = sync_buffer.UnplayedLength() - expand.overlap_length();
    return FuturePacketAvailable(samples_left, decoder_frame_length, prev_mode, target_timestamp,
                                 available_timestamp, play_dtmf);
  }
  return kUndefined;  // older than what was played: the stream starts over
}

Operations DecisionLogicNormal::NoPacket(bool play_dtmf) const {
  if (state.cng_state == kCngRfc3389On) return kRfc3389CngNoPacket;
  if (state.cng_state == kCngInternalOn) return kCodecInternalCng;
  return play_dtmf ? kDtmf : kExpand;
}

Operations DecisionLogicNormal::ExpectedPacketAvailable(Modes prev_mode, bool play_dtmf) const {
  if (prev_mode == kModeExpand || play_dtmf) return kNormal;
  int low_limit;
  int high_limit;
  delay_manager_.BufferLimits(&low_limit, &high_limit);
  const int level = buffer_level_filter_.filtered_current_level();
  const bool timescale_allowed = timescale_hold_off_ == 0;
  if ((level >= high_limit && timescale_allowed) || level >= 4 * high_limit) return kAccelerate;
  if (level < low_limit && timescale_allowed) return kPreemptiveExpand;
  return kNormal;
}

Operations DecisionLogicNormal::FuturePacketAvailable(int samples_left, int decoder_frame_length,
                                                      Modes prev_mode, uint32_t target_timestamp,
                                                      uint32_t available_timestamp,
                                                      bool play_dtmf) {
  const uint32_t leap = available_timestamp - target_timestamp;
  if (prev_mode == kModeExpand && leap < 100u * output_size_samples_) {
    // The missing packet may still come.
    const bool zelk = state.dtx_stream_state == kDtxZelkWithoutCng;
    const bool waited_enough = zelk ? expand_decisions_ >= kMaxWaitForPacketZelk
                                    : num_consecutive_expands_ >= kMaxWaitForPacket;
    const bool too_early =
        zelk ? leap >= static_cast<uint32_t>(expand_decisions_ * output_size_samples_)
             : leap > static_cast<uint32_t>(num_consecutive_expands_ * output_size_samples_);
    if (!waited_enough && too_early && UnderTargetLevel()) return play_dtmf ? kDtmf : kExpand;
  }

  const int buffered =
      BufferedSamples(samples_left + packet_buffer_.NumPacketsInBuffer() * decoder_frame_length,
                      decoder_frame_length);
  if (IsComfortNoiseMode(prev_mode)) {
    const int32_t overdue = static_cast<int32_t>(state.generated_noise_samples + target_timestamp -
                                                 available_timestamp);
    const int64_t optimal =
        int64_t{delay_manager_.TargetLevel()} * state.packet_length_samples >> 8;
    if (overdue < 0 && buffered <= 4 * optimal) {
      const int64_t excess = -int64_t{overdue} - optimal;
      if (state.dtx_stream_state != kDtxOff && excess > optimal / 4) {
        state.generated_noise_samples += static_cast<int>(excess);
      }
      return prev_mode == kModeRfc3389Cng ? kRfc3389CngNoPacket : kCodecInternalCng;
    }
    return kNormal;
  }
  if (prev_mode == kModeExpand) return kMerge;
  if (decoder_frame_length < output_size_samples_ && buffered > 160 * fs_mult_) return kMerge;
  return play_dtmf ? kDtmf : kExpand;
}

bool DecisionLogicNormal::UnderTargetLevel() const {
  const int factor = state.dtx_stream_state == kDtxZelkWithoutCng ? 2 : 1;
  return buffer_level_filter_.filtered_current_level() <= factor * delay_manager_.TargetLevel();
}

Operations DecisionLogicFax::GetDecisionSpecialized(const SyncBuffer& sync_buffer, const Expand&,
                                                    int, const RTPHeader* packet_header, Modes,
                                                    bool, bool*) {
  if (packet_header) {
    const int32_t overdue = static_cast<int32_t>(
        state.generated_noise_samples + sync_buffer.end_timestamp() - packet_header->timestamp);
    if (decoder_database_->IsComfortNoise(packet_header->payloadType)) {
      return overdue < 0 ? kRfc3389CngNoPacket : kRfc3389Cng;
    }
    if (packet_header->timestamp == sync_buffer.end_timestamp() || overdue >= 0) return kNormal;
  }
  if (state.cng_state == kCngRfc3389On) return kRfc3389CngNoPacket;
  if (state.cng_state == kCngInternalOn) return kCodecInternalCng;
  if (playout_mode_ == kPlayoutOff) {
    return packet_header ? kAlternativePlcIncreaseTimestamp : kAlternativePlc;
  }
  return packet_header ? kAudioRepetitionIncreaseTimestamp : kAudioRepetition;
}

}  // namespace

std::unique_ptr<DecisionLogic> DecisionLogic::Create(int fs_hz, int output_size_samples,
                                                     JitterBufferPlayoutMode playout_mode,
                                                     DecoderDatabase* decoder_database,
                                                     const PacketBuffer& packet_buffer,
                                                     DelayManager* delay_manager,
                                                     BufferLevelFilter* buffer_level_filter) {
  switch (playout_mode) {
    case kPlayoutOn:
    case kPlayoutStreaming:
      return std::make_unique<DecisionLogicNormal>(fs_hz, output_size_samples, playout_mode,
                                                   decoder_database, packet_buffer, delay_manager,
                                                   buffer_level_filter);
    case kPlayoutOff:
    case kPlayoutFax:
      return std::make_unique<DecisionLogicFax>(fs_hz, output_size_samples, playout_mode,
                                                decoder_database, packet_buffer, delay_manager,
                                                buffer_level_filter);
  }
  return nullptr;
}

DecisionLogic::DecisionLogic(int fs_hz, int output_size_samples,
                             JitterBufferPlayoutMode playout_mode,
                             DecoderDatabase* decoder_database, const PacketBuffer& packet_buffer,
                             DelayManager* delay_manager, BufferLevelFilter* buffer_level_filter)
    : decoder_database_(decoder_database),
      packet_buffer_(packet_buffer),
      delay_manager_(*delay_manager),
      buffer_level_filter_(*buffer_level_filter),
      timescale_hold_off_(kMinTimescaleInterval),
      playout_mode_(playout_mode) {
  delay_manager_.set_streaming_mode(playout_mode == kPlayoutStreaming);
  SetSampleRate(fs_hz, output_size_samples);
}

void DecisionLogic::SetSampleRate(int fs_hz, int output_size_samples) {
  fs_mult_ = fs_hz / 8000;
  output_size_samples_ = output_size_samples;
}

void DecisionLogic::SoftReset() {
  state.sample_memory = 0;
  state.prev_time_scale = false;
  timescale_hold_off_ = kMinTimescaleInterval;
}

void DecisionLogic::ExpandDecision(Operations operation) {
  num_consecutive_expands_ = operation == kExpand ? num_consecutive_expands_ + 1 : 0;
}

Operations DecisionLogic::GetDecision(const SyncBuffer& sync_buffer, const Expand& expand,
                                      int decoder_frame_length, const RTPHeader* packet_header,
                                      Modes prev_mode, bool play_dtmf, bool* reset_decoder) {
  if (prev_mode == kModeExpand || IsComfortNoiseMode(prev_mode)) {
    state.generated_noise_samples += output_size_samples_;
  }
  if (prev_mode == kModeRfc3389Cng) state.cng_state = kCngRfc3389On;
  if (prev_mode == kModeCodecInternalCng) state.cng_state = kCngInternalOn;

  const int samples_left = sync_buffer.UnplayedLength() - expand.overlap_length();
  const int buffered = BufferedSamples(
      samples_left + packet_buffer_.NumSamplesInBuffer(decoder_database_, decoder_frame_length),
      decoder_frame_length);
  ENGINE_LOG(kLogVerbose) << "Buffers: " << packet_buffer_.NumPacketsInBuffer() << " packets * "
                          << decoder_frame_length << " samples/packet + " << samples_left
                          << " samples in sync buffer = " << buffered;

  state.prev_time_scale = state.prev_time_scale && IsTimeScale(prev_mode);
  FilterBufferLevel(buffered, prev_mode);
  const Operations operation =
      GetDecisionSpecialized(sync_buffer, expand, decoder_frame_length, packet_header, prev_mode,
                             play_dtmf, reset_decoder);
  expand_decisions_ = operation == kExpand ? expand_decisions_ + 1 : 0;
  return operation;
}

int DecisionLogic::BufferedSamples(int counted_samples, int decoder_frame_length) const {
  uint32_t newest;
  uint32_t oldest;
  if (state.dtx_stream_state == kDtxOff ||
      packet_buffer_.TimestampSpan(&newest, &oldest) != PacketBuffer::kOK ||
      !IsNewerTimestamp(newest, state.playout_position)) {
    return counted_samples;
  }
  return static_cast<int>(newest - state.playout_position) + decoder_frame_length;
}

void DecisionLogic::FilterBufferLevel(int buffer_size_samples, Modes prev_mode) {
  constexpr int kElapsedMs = 10;
  delay_manager_.UpdateCounters(kElapsedMs);
  // While noise fills a pause, the level says nothing about the network.
  if (state.speech_buffered || !IsComfortNoiseMode(prev_mode)) {
    buffer_level_filter_.SetTargetBufferLevel(delay_manager_.base_target_level());
    const int packet_length = state.packet_length_samples;
    const int buffer_size_packets = packet_length > 0 ? buffer_size_samples / packet_length : 0;
    int sample_memory = 0;
    if (state.prev_time_scale) {
      sample_memory = state.sample_memory;
      timescale_hold_off_ = kMinTimescaleInterval;
    }
    buffer_level_filter_.Update(buffer_size_packets, sample_memory, packet_length);
    state.prev_time_scale = false;
  }
  timescale_hold_off_ = std::max(timescale_hold_off_ - 1, 0);
}

}  // namespace OrvanRTC
