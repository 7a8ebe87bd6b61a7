// Receiving and playing one user, and the reception report.
#include "chat_engine/audio/audio_player.h"

#include <algorithm>
#include <cmath>

#include "chat_engine/audio/payload_writer.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kInactiveAfterMs = 15000;
constexpr int32_t kPullsPerReport = 200;
constexpr double kPercentOfQ14 = 163.84;
constexpr uint8_t kLeastNoiseScore = 39;  // that senders tell

uint16_t Percent(uint16_t q14) { return static_cast<uint16_t>(q14 / kPercentOfQ14); }

}  // namespace

AudioPlayer::AudioPlayer(uint32_t uid, HostObject<JitterStatisticsCallback>* statistics)
    : uid_(uid),
      coding_(AudioCodingModule::Create(static_cast<int32_t>(uid))),
      statistics_(*statistics),
      last_packet_ms_(TickTime::NowMs()) {}

bool AudioPlayer::TakeCodec(uint8_t payload_type) {
  CodecInst codec;
  if (coding_->ReceiveCodec(&codec) == 0 && codec.pltype == payload_type) return true;
  for (int32_t i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (codec.pltype == payload_type) return coding_->RegisterReceiveCodec(codec) == 0;
  }
  return false;
}

int32_t AudioPlayer::PushPacket(const uint8_t* payload, int32_t length, uint8_t payload_type,
                                uint32_t timestamp, uint16_t sequence_number, uint8_t noise_score) {
  std::lock_guard<std::mutex> guard(push_lock_);
  noise_score_ = std::max(noise_score, kLeastNoiseScore);
  last_packet_ms_ = TickTime::NowMs();
  receiving_ = true;
  uint8_t type = payload_type & 0x7F;
  if (type == kRedundancyPayloadType) {
    if (length < 1) return -1;
    type = payload[0] & 0x7F;
  }
  if (!TakeCodec(type)) return -1;
  return std::max(
      -1, coding_->IncomingPayload(payload, length, payload_type, timestamp, sequence_number));
}

bool AudioPlayer::IsInactive() const {
  return TickTime::NowMs() - last_packet_ms_ > kInactiveAfterMs;
}

float AudioPlayer::NoiseWeight() const {
  return std::exp((static_cast<float>(noise_score_) - 1) / 93.8f);
}

void AudioPlayer::SetFrameLayout(int32_t samples_per_payload, int32_t frames, int32_t interleave) {
  std::lock_guard<std::mutex> guard(push_lock_);
  if (samples_per_payload < 1 || (samples_per_payload == layout_samples_ &&
                                  frames == layout_frames_ && interleave == layout_interleave_)) {
    return;
  }
  layout_samples_ = samples_per_payload;
  layout_frames_ = frames;
  layout_interleave_ = interleave;
  coding_->SetPacketTiming(samples_per_payload, frames, interleave);
}

void AudioPlayer::GetAudioFrame(AudioFrame* frame) {
  if (!receiving_) pulls_ = 0;
  const int32_t rate = frame->sample_rate_hz_;
  const bool played = coding_->PlayoutData10Ms(rate, frame) == 0;
  if (!played || frame->samples_per_channel_ <= 0) {
    frame->sample_rate_hz_ = rate;
    frame->samples_per_channel_ = rate / 100;
    frame->num_channels_ = 1;
    frame->speech_type_ = AudioFrame::kConcealment;
    frame->vad_activity_ = AudioFrame::kVoicePassive;
    std::fill_n(frame->data_, frame->samples_per_channel_, int16_t{0});
  }
  if (!CountPull()) return;
  statistics_.Tell(
      [this](JitterStatisticsCallback& callback) { callback.OnPull(uid_, TickTime::NowMs(), 0); });
  if (++pulls_ >= kPullsPerReport) ReportReception();
}

// False when the jitter buffer has no answer.
bool AudioPlayer::CountPull() {
  int32_t packets = 0, span = 0;
  if (coding_->BufferedPackets(&packets) == -1) return false;
  if (packets != 0 && coding_->BufferedSpan(&span) == -1) return false;
  largest_delay_ = std::max<int64_t>(largest_delay_, span);
  delay_sum_ += span;
  delay_count_ += span != 0;
  return true;
}

void AudioPlayer::ReportReception() {
  int32_t last = -1, first = -1;
  if (coding_->ExtractedSequenceRange(&last, &first) == -1) last = first = -1;
  if (delay_count_ < 20) largest_delay_ = 0;
  AcmNetworkStatistics network{};
  coding_->NetworkStatistics(&network);

  CodecInst codec;
  const int32_t rate = coding_->ReceiveCodec(&codec) == 0 ? std::max(codec.plfreq, 1000) : 16000;
  AudioReceiveStats& host = report_.host;
  host.reserved = 130;
  host.lost_frames = static_cast<int16_t>(network.lost_frames);
  host.largest_delay_ms = static_cast<int32_t>(largest_delay_ * 1000 / rate);
  host.longest_loss_burst = network.longest_loss_burst;
  host.first_sequence_number = first;
  host.last_sequence_number = last;
  host.lost_redundant_frames = static_cast<int16_t>(network.lost_redundant_frames);
  const uint16_t counts[] = {2000,
                             network.distinct_packets,
                             network.accepted_packets,
                             network.accepted_late_packets,
                             network.decode_calls,
                             network.productive_decode_calls};
  for (int i = 0; i < 6; ++i) host.frame_counts[i] = static_cast<int16_t>(counts[i]);

  average_delay_ms_ =
      delay_count_ == 0 ? 0 : static_cast<int32_t>(delay_sum_ / delay_count_ * 1000 / rate);
  report_.average_delay_ms = average_delay_ms_;
  report_.loss_percent = Percent(network.packet_loss_rate);
  report_.lost_redundant_frames = network.lost_redundant_frames;
  report_.preemptive_percent = Percent(network.preemptive_rate);
  report_.accelerate_percent = Percent(network.accelerate_rate);
  report_.waiting_times_ms[0] = network.mean_waiting_time_ms;
  report_.waiting_times_ms[1] = network.median_waiting_time_ms;
  report_.waiting_times_ms[2] = network.min_waiting_time_ms;
  report_.waiting_times_ms[3] = network.max_waiting_time_ms;
  statistics_.Tell(
      [this](JitterStatisticsCallback& callback) { callback.OnReceptionReport(uid_, report_); });
  pulls_ = delay_count_ = 0;
  largest_delay_ = delay_sum_ = 0;
}

}  // namespace OrvanRTC
