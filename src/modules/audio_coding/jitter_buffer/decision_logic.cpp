/*
 * Chooses what the jitter buffer does for each output block: decode, conceal, merge, stretch time
 * or make noise. GetDecision first brings the shared state up to date (noise time, lateness,
 * hold-off, smoothed level) and then asks the subclass that Create picked for the playout mode.
 * The normal logic weighs the next packet's timestamp against the wanted one and may change the
 * timing; the fax logic only fills gaps. The caller must also report operations through
 * ExpandDecision, because the decoder restart and the usual limit on waiting count those reports.
 */
#include "modules/audio_coding/jitter_buffer/decision_logic.h"

#include <algorithm>

#include "common/wrapping.h"
#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int kMinTimescaleInterval = 6;  // blocks between two time stretches
constexpr int kReinitAfterExpands = 100;  // a second of concealment: the decoders start afresh
constexpr int kMaxWaitForPacket = 10;     // blocks of concealment before a later packet is taken
constexpr int kMaxWaitForPacketZelk = 42;
constexpr int kOftenLate = 3 * StreamState::kLatePacket / 2;

bool IsTimeScale(Modes mode) {
  return mode == kModeAccelerateSuccess || mode == kModeAccelerateLowEnergy ||
         mode == kModePreemptiveExpandSuccess || mode == kModePreemptiveExpandLowEnergy;
}

// For normal playout and streaming.
class DecisionLogicNormal : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 protected:
  Operations GetDecisionSpecialized(const Situation& now, bool* reset_decoder) override;

 private:
  Operations NoPacket(bool play_dtmf) const;
  Operations ExpectedPacketAvailable(const Situation& now) const;
  Operations FuturePacketAvailable(const Situation& now);
  bool ShouldWait(const Situation& now) const;
};

// For fax and data: the timing is never changed.
class DecisionLogicFax : public DecisionLogic {
 public:
  using DecisionLogic::DecisionLogic;

 protected:
  Operations GetDecisionSpecialized(const Situation& now, bool* reset_decoder) override;
};

// The order matters. A noise packet is handled before the restart test and so does not ask for a
// decoder reset; the restart test comes before the timestamps, so after more than 100 expands a
// speech packet is taken wherever it lies.
Operations DecisionLogicNormal::GetDecisionSpecialized(const Situation& now, bool* reset_decoder) {
  const RTPHeader* header = now.packet_header;
  if (now.prev_mode == kModeError) return header ? kUndefined : kExpand;
  if (!header) return NoPacket(now.play_dtmf);
  if (decoder_database_->IsComfortNoise(header->payloadType)) {
    if (Overdue(now) >= 0) return kRfc3389Cng;
    return now.prev_mode == kModeRfc3389Cng ? kRfc3389CngNoPacket : kExpand;
  }
  if (num_consecutive_expands_ > kReinitAfterExpands) {
    *reset_decoder = true;
    return kNormal;
  }
  if (header->timestamp == now.target_timestamp) return ExpectedPacketAvailable(now);
  if (IsNewerTimestamp(header->timestamp, now.target_timestamp)) return FuturePacketAvailable(now);
  return kUndefined;  // older than what was played: the stream starts over
}

// Noise in progress goes before tones, and tones before concealment.
Operations DecisionLogicNormal::NoPacket(bool play_dtmf) const {
  if (state.cng_state == kCngRfc3389On) return kRfc3389CngNoPacket;
  if (state.cng_state == kCngInternalOn) return kCodecInternalCng;
  return play_dtmf ? kDtmf : kExpand;
}

Operations DecisionLogicNormal::ExpectedPacketAvailable(const Situation& now) const {
  if (now.prev_mode == kModeExpand || now.play_dtmf) return kNormal;
  int low_limit;
  int high_limit;
  delay_manager_.BufferLimits(&low_limit, &high_limit);
  const int level = buffer_level_filter_.filtered_current_level();
  const bool timescale_allowed = timescale_hold_off_ == 0;
  // Levels are in packets, Q8. With a high_limit of 1024, a level of 1024 speeds up only when the
  // hold-off has run out, while 4096 does so regardless.
  if ((level >= high_limit && timescale_allowed) || level >= 4 * high_limit) return kAccelerate;
  if (level < low_limit && timescale_allowed) return kPreemptiveExpand;
  return kNormal;
}

Operations DecisionLogicNormal::FuturePacketAvailable(const Situation& now) {
  if (now.prev_mode == kModeExpand && ShouldWait(now)) return now.play_dtmf ? kDtmf : kExpand;

  const int buffered = BufferedSamples(
      now.samples_left + packet_buffer_.NumPacketsInBuffer() * now.decoder_frame_length,
      now.decoder_frame_length);
  if (IsComfortNoiseMode(now.prev_mode)) {
    // Packets in Q8 times samples per packet: a target of 512 with 160 samples gives 320.
    const int64_t optimal =
        int64_t{delay_manager_.TargetLevel()} * state.packet_length_samples >> 8;
    const int64_t wait = -int64_t{Overdue(now)};
    if (wait <= 0 || buffered > 4 * optimal) return kNormal;
    // In a pause without noise packets the delay settles at its best level.
    const int64_t excess = wait - optimal;
    if (state.dtx_stream_state != kDtxOff && excess > optimal / 4) {
      // Counting the excess as noise already played brings the packet's due time forward. With
      // optimal 320 and a wait of 480, 160 is added and a wait of 320 remains.
      state.generated_noise_samples += static_cast<int>(excess);
    }
    return now.prev_mode == kModeRfc3389Cng ? kRfc3389CngNoPacket : kCodecInternalCng;
  }
  if (now.prev_mode == kModeExpand) return kMerge;
  // With frames shorter than a block, more than 20 ms in the buffer is enough to merge without
  // concealment first.
  if (now.decoder_frame_length < output_size_samples_ && buffered > 160 * fs_mult_) return kMerge;
  return now.play_dtmf ? kDtmf : kExpand;
}

// After concealment: the packets before this one may still come.
bool DecisionLogicNormal::ShouldWait(const Situation& now) const {
  // Unsigned, so the distance stays right when the timestamps wrap. With blocks of 80 samples, a
  // leap of 240 ordinarily ends the wait after three expands, when concealment has covered it.
  const uint32_t leap = now.packet_header->timestamp - now.target_timestamp;
  if (leap >= 100u * output_size_samples_) return false;
  const int level = buffer_level_filter_.filtered_current_level();
  const int target = delay_manager_.TargetLevel();
  if (state.dtx_stream_state == kDtxZelkWithoutCng) {
    // This wait is limited by expand_decisions_, which GetDecision counts itself, and goes on up
    // to twice the target level.
    return expand_decisions_ < kMaxWaitForPacketZelk &&
           leap >= static_cast<uint32_t>(expand_decisions_ * output_size_samples_) &&
           level <= 2 * target;
  }
  // Where packets keep coming too late, a longer wait for one of them builds up the delay that all
  // others need.
  return num_consecutive_expands_ < kMaxWaitForPacket &&
         (leap > static_cast<uint32_t>(num_consecutive_expands_ * output_size_samples_) ||
          state.lateness >= kOftenLate) &&
         level <= target;
}

// A packet is played once it is due, by its timestamp or by the noise time elapsed; until then
// gaps are filled without stretching, merging or a decoder reset.
Operations DecisionLogicFax::GetDecisionSpecialized(const Situation& now, bool*) {
  const RTPHeader* header = now.packet_header;
  if (header && decoder_database_->IsComfortNoise(header->payloadType)) {
    return Overdue(now) < 0 ? kRfc3389CngNoPacket : kRfc3389Cng;
  }
  if (header && (header->timestamp == now.target_timestamp || Overdue(now) >= 0)) return kNormal;
  if (state.cng_state == kCngRfc3389On) return kRfc3389CngNoPacket;
  if (state.cng_state == kCngInternalOn) return kCodecInternalCng;
  if (playout_mode_ == kPlayoutOff) {
    return header ? kAlternativePlcIncreaseTimestamp : kAlternativePlc;
  }
  return header ? kAudioRepetitionIncreaseTimestamp : kAudioRepetition;
}

}  // namespace

// The delay manager and the level filter must not be null, as the constructor dereferences them. A
// mode without a case gives nullptr.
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
  // Needs the old fs_mult_, so it has to come before the next line: 160 samples at 8 kHz become
  // 320 at 16 kHz. fs_hz must be at least 8000, since a multiplier of 0 would be the divisor in
  // the next call.
  state.packet_length_samples = state.packet_length_samples / fs_mult_ * (fs_hz / 8000);
  fs_mult_ = fs_hz / 8000;
  output_size_samples_ = output_size_samples;
}

// Drops a time stretch not yet counted in the level and starts the hold-off again; the expand
// counters and the noise state stay.
void DecisionLogic::SoftReset() {
  state.sample_memory = 0;
  state.prev_time_scale = false;
  timescale_hold_off_ = kMinTimescaleInterval;
}

// Counts what the caller reports, while expand_decisions_ follows this class's own decisions; any
// other operation ends the run.
void DecisionLogic::ExpandDecision(Operations operation) {
  num_consecutive_expands_ = operation == kExpand ? num_consecutive_expands_ + 1 : 0;
}

Operations DecisionLogic::GetDecision(const Situation& now, bool* reset_decoder) {
  if (now.prev_mode == kModeExpand || IsComfortNoiseMode(now.prev_mode)) {
    // Added before the decision, since Overdue uses this sum.
    state.generated_noise_samples += output_size_samples_;
  }
  if (now.prev_mode == kModeRfc3389Cng) state.cng_state = kCngRfc3389On;
  if (now.prev_mode == kModeCodecInternalCng) state.cng_state = kCngInternalOn;

  const int buffered =
      BufferedSamples(now.samples_left + packet_buffer_.NumSamplesInBuffer(
                                             decoder_database_, now.decoder_frame_length),
                      now.decoder_frame_length);
  ENGINE_LOG(kLogVerbose) << "Buffers: " << packet_buffer_.NumPacketsInBuffer() << " packets * "
                          << now.decoder_frame_length << " samples/packet + " << now.samples_left
                          << " samples in sync buffer = " << buffered;

  state.lateness = std::max(state.lateness - 1, 0);
  // The flag survives only if the previous block really was stretched; otherwise sample_memory
  // must not correct the level.
  state.prev_time_scale = state.prev_time_scale && IsTimeScale(now.prev_mode);
  FilterBufferLevel(buffered, now.prev_mode);
  const Operations operation = GetDecisionSpecialized(now, reset_decoder);
  expand_decisions_ = operation == kExpand ? expand_decisions_ + 1 : 0;
  return operation;
}

// How long the next packet has been due, with the time that noise has filled; negative before it.
int32_t DecisionLogic::Overdue(const Situation& now) const {
  // The unsigned sum may wrap, and the cast gives it a sign: target 1000 with 160 of noise makes a
  // packet at 1120 overdue by 40, while one at 1320 gives -160.
  return static_cast<int32_t>(now.target_timestamp + state.generated_noise_samples -
                              now.packet_header->timestamp);
}

int DecisionLogic::BufferedSamples(int counted_samples, int decoder_frame_length) const {
  uint32_t newest;
  uint32_t oldest;
  if (state.dtx_stream_state == kDtxOff ||
      packet_buffer_.TimestampSpan(&newest, &oldest) != PacketBuffer::kOK ||
      !IsNewerTimestamp(newest, state.playout_position)) {
    return counted_samples;
  }
  // In a pause few packets can span a long time, so the time is measured instead: newest 4200,
  // playout position 1000 and frames of 160 give 3360 samples.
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
    // A stretch is charged to the level once, then the flag is cleared. The hold-off set here
    // loses one further down in the same call, so it reaches 0 five calls later.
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
