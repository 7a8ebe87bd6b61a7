#include "modules/audio_coding/receive/acm_receiver.h"

#include <algorithm>
#include <mutex>
#include <numeric>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int kNackThresholdPackets = 2;
constexpr int kLatePacketThreshold = 5;
constexpr int kMaxInitialDelayMs = 10000;

// Of the codec's timestamps. Those of G.722 run at half its rate.
int RtpClockHz(int codec_id) {
  const int type = ACMCodecDB::DecoderType(codec_id);
  const int rate_hz = ACMCodecDB::CodecFreq(codec_id);
  return type == kDecoderG722 || type == kDecoderG722_2ch ? rate_hz / 2 : rate_hz;
}

void SetAudioFrameActivityAndType(JitterBufferOutputType type, AudioFrame* frame) {
  switch (type) {
    case kOutputNormal:
      frame->speech_type_ = AudioFrame::kNormalSpeech;
      frame->vad_activity_ = AudioFrame::kVoiceActive;
      break;
    case kOutputVADPassive:
      frame->speech_type_ = AudioFrame::kNormalSpeech;
      frame->vad_activity_ = AudioFrame::kVoicePassive;
      break;
    case kOutputCNG:
      frame->speech_type_ = AudioFrame::kComfortNoise;
      frame->vad_activity_ = AudioFrame::kVoicePassive;
      break;
    case kOutputPLC:  // activity stays what it was
      frame->speech_type_ = AudioFrame::kConcealment;
      break;
    case kOutputPLCtoCNG:
      frame->speech_type_ = AudioFrame::kConcealmentAndComfortNoise;
      frame->vad_activity_ = AudioFrame::kVoicePassive;
      break;
  }
}

}  // namespace

AcmReceiver::AcmReceiver(const JitterBuffer::Config& config, Clock* clock)
    : crit_sect_(CriticalSectionWrapper::Create()),
      clock_(clock),
      jitter_buffer_(JitterBuffer::Create(config, clock)),
      current_sample_rate_hz_(config.sample_rate_hz) {
  jitter_buffer_->EnableVad();
}

// ---- Registered codecs

int32_t AcmReceiver::AddCodec(int codec_id, uint8_t payload_type, int channels) {
  if (!ACMCodecDB::ValidId(codec_id)) return -1;
  int decoder_type = ACMCodecDB::DecoderType(codec_id);
  if (decoder_type == kDecoderOpus && channels == 2) decoder_type = kDecoderOpus_2ch;

  Decoder old;
  {
    std::lock_guard guard(*crit_sect_);
    old = decoders_[codec_id];
  }
  if (old.registered) {
    if (old.payload_type == payload_type && old.channels == channels) return 0;
    if (jitter_buffer_->RemovePayloadType(old.payload_type) != 0) {
      ENGINE_LOG(kLogError) << "OrvanRTC::acm::AcmReceiver::AddCodec: Cannot remover payload "
                            << static_cast<int>(old.payload_type);
      return -1;
    }
  }
  const bool registered = jitter_buffer_->RegisterPayloadType(decoder_type, payload_type) == 0;

  std::lock_guard guard(*crit_sect_);
  if (!registered) {
    Unregister(codec_id);
    ENGINE_LOG(kLogError) << "\"AcmReceiver::AddCodec\" failed: acm_codec_id=" << codec_id
                          << ", payload_type=" << static_cast<int>(payload_type)
                          << ", channels=" << channels;
    return -1;
  }
  decoders_[codec_id] = {true, payload_type, channels};
  return 0;
}

void AcmReceiver::Unregister(int codec_id) {
  decoders_[codec_id].registered = false;
  if (last_audio_decoder_ == codec_id) last_audio_decoder_ = -1;
}

int AcmReceiver::RegisteredCodec(int payload_type) const {
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    if (decoders_[id].registered && decoders_[id].payload_type == payload_type) return id;
  }
  return -1;
}

int32_t AcmReceiver::RemoveCodec(uint8_t payload_type) {
  int codec_id;
  {
    std::lock_guard guard(*crit_sect_);
    codec_id = RegisteredCodec(payload_type);
  }
  if (codec_id < 0) return 0;
  if (jitter_buffer_->RemovePayloadType(payload_type) != 0) {
    ENGINE_LOG(kLogError) << "\"AcmReceiver::RemoveCodec\" failed: payload_type="
                          << static_cast<int>(payload_type);
    return -1;
  }
  std::lock_guard guard(*crit_sect_);
  Unregister(codec_id);
  return 0;
}

int32_t AcmReceiver::RemoveAllCodecs() {
  int32_t result = 0;
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    Decoder decoder;
    {
      std::lock_guard guard(*crit_sect_);
      decoder = decoders_[id];
    }
    if (!decoder.registered) continue;
    if (jitter_buffer_->RemovePayloadType(decoder.payload_type) != 0) {
      ENGINE_LOG(kLogError) << "OrvanRTC::acm::AcmReceiver::RemoveAllCodecs: Cannot remove payload "
                            << static_cast<int>(decoder.payload_type);
      result = -1;
      continue;
    }
    std::lock_guard guard(*crit_sect_);
    Unregister(id);
  }
  std::lock_guard guard(*crit_sect_);
  last_audio_decoder_ = -1;
  return result;
}

int32_t AcmReceiver::LastAudioCodec(CodecInst* codec) const {
  std::lock_guard guard(*crit_sect_);
  if (last_audio_decoder_ < 0) return -1;
  ACMCodecDB::Codec(last_audio_decoder_, codec);
  codec->pltype = decoders_[last_audio_decoder_].payload_type;
  codec->channels = decoders_[last_audio_decoder_].channels;
  return 0;
}

// ---- Packets

// Bit 7 marks a redundant copy of the same codec; a redundant payload counts as the codec of its
// first block.
int AcmReceiver::PayloadTypeToCodec(uint8_t payload_type, const uint8_t* payload,
                                    int32_t length) const {
  const int codec_id = RegisteredCodec(payload_type & 0x7F);
  if (!ACMCodecDB::IsRedundancy(codec_id)) return codec_id;
  const int inner_id = length > 0 ? RegisteredCodec(payload[0] & 0x7F) : -1;
  return ACMCodecDB::IsRedundancy(inner_id) ? -1 : inner_id;
}

// Wraps around at 32 bits, like the timestamps it is compared with.
uint32_t AcmReceiver::NowToTimestamp(int rate_hz) const {
  return static_cast<uint32_t>(clock_->NowMs()) * static_cast<uint32_t>(rate_hz / 1000);
}

int32_t AcmReceiver::InsertPacket(const ReceivedRtpHeader& header, const uint8_t* payload,
                                  int32_t length) {
  const RTPHeader& rtp_header = header.header;
  uint32_t receive_timestamp;
  InitialDelayManager::SyncStream missing_packets;
  {
    std::lock_guard guard(*crit_sect_);
    const int codec_id = PayloadTypeToCodec(rtp_header.payloadType, payload, length);
    if (codec_id < 0) {
      ENGINE_LOG(kLogError) << "OrvanRTC::acm::AcmReceiver::InsertPacket: Payload-type "
                            << (rtp_header.payloadType & 0x7F) << " is not registered.";
      return -1;
    }
    receive_timestamp = NowToTimestamp(ACMCodecDB::CodecFreq(codec_id));

    InitialDelayManager::PacketType packet_type = InitialDelayManager::kAudioPacket;
    bool new_codec = false;
    if (ACMCodecDB::IsComfortNoise(codec_id)) {
      // There is no comfort noise in stereo.
      if (last_audio_decoder_ >= 0 && decoders_[last_audio_decoder_].channels >= 2) return 0;
      packet_type = InitialDelayManager::kCngPacket;
    } else if (codec_id != last_audio_decoder_) {
      new_codec = true;
      last_audio_decoder_ = codec_id;
      if (nack_) {
        nack_->Reset();
        nack_->UpdateSampleRate(RtpClockHz(codec_id));
      }
    }
    if (nack_) nack_->UpdateLastReceivedPacket(rtp_header.sequenceNumber, rtp_header.timestamp);
    if (initial_delay_manager_) {
      // Comfort noise keeps the speech codec's clock.
      const int clock_hz = RtpClockHz(last_audio_decoder_ >= 0 ? last_audio_decoder_ : codec_id);
      initial_delay_manager_->OnPacketReceived(rtp_header, decoders_[codec_id].payload_type,
                                               NowToTimestamp(clock_hz), packet_type, new_codec,
                                               clock_hz, &missing_packets);
    }
  }
  InsertStreamOfSyncPackets(&missing_packets);

  const int result = jitter_buffer_->InsertPacket(rtp_header, payload, length, receive_timestamp);
  if (result < 0) {
    ENGINE_LOG(kLogError) << "\"AcmReceiver::InsertPacket\" failed: header->payloadType="
                          << static_cast<int>(rtp_header.payloadType) << " Failed to insert packet";
    return -1;
  }
  return result;
}

void AcmReceiver::InsertStreamOfSyncPackets(InitialDelayManager::SyncStream* stream) {
  for (int i = 0; i < stream->num_sync_packets; ++i) {
    jitter_buffer_->InsertSyncPacket(stream->rtp_header, stream->receive_timestamp);
    ++stream->rtp_header.sequenceNumber;
    stream->rtp_header.timestamp += stream->timestamp_step;
    stream->receive_timestamp += stream->timestamp_step;
  }
}

// ---- Playout

int32_t AcmReceiver::GetAudio(int32_t desired_freq_hz, AudioFrame* frame) {
  const bool silence = GetSilence(desired_freq_hz, frame);

  InitialDelayManager::SyncStream late_packets;
  bool nack_enabled;
  {
    std::lock_guard guard(*crit_sect_);
    if (initial_delay_manager_ && last_audio_decoder_ >= 0) {
      initial_delay_manager_->SyncPacketsForLateness(
          NowToTimestamp(RtpClockHz(last_audio_decoder_)), &late_packets);
    }
    nack_enabled = nack_ != nullptr;
  }
  InsertStreamOfSyncPackets(&late_packets);
  if (silence) return 0;

  if (DecodeBlock(desired_freq_hz, frame) < 0) return -1;

  int decoded_number;
  uint32_t decoded_timestamp;
  const bool decoded =
      nack_enabled && jitter_buffer_->DecodedRtpInfo(&decoded_number, &decoded_timestamp) == 0;
  uint32_t playout_timestamp;
  frame->timestamp_ = GetPlayoutTimestamp(&playout_timestamp)
                          ? playout_timestamp - static_cast<uint32_t>(frame->samples_per_channel_)
                          : 0;

  std::lock_guard guard(*crit_sect_);
  if (nack_ && decoded) {
    nack_->UpdateLastDecodedPacket(static_cast<uint16_t>(decoded_number), decoded_timestamp);
  }
  call_stats_.CountJitterBufferOutput(frame->speech_type_);
  return 0;
}

// Fills everything in the frame but its timestamp.
int32_t AcmReceiver::DecodeBlock(int32_t desired_freq_hz, AudioFrame* frame) {
  int samples_per_channel = 0;
  int channels = 0;
  JitterBufferOutputType type = kOutputNormal;
  if (jitter_buffer_->GetAudio(kMaxDataSizeSamples, audio_buffer_, &samples_per_channel, &channels,
                               &type) != 0) {
    // The block is good all the same: concealment after a damaged payload, silence otherwise.
    ENGINE_LOG(kLogError) << "\"AcmReceiver::GetAudio\" failed: JitterBuffer Failed.";
    if (samples_per_channel <= 0 || channels <= 0) return -1;
  }

  int rate_hz = samples_per_channel * 100;
  if (bwe_enabled_ && rate_hz == 8000 && channels == 1) {
    int16_t upsampled[kBweNumSamples / 2];
    const int count = bwe_.Upsample(audio_buffer_, samples_per_channel, upsampled);
    bwe_.Process(upsampled, count, audio_buffer_);
    rate_hz = 16000;
  }
  current_sample_rate_hz_ = rate_hz;

  samples_per_channel = resampler_.Resample10Msec(audio_buffer_, rate_hz,
                                                  desired_freq_hz == -1 ? rate_hz : desired_freq_hz,
                                                  channels, kMaxDataSizeSamples, frame->data_);
  if (samples_per_channel < 0) {
    ENGINE_LOG(kLogError) << "\"AcmReceiver::GetAudio\" failed: Resampler Failed.";
    return -1;
  }

  frame->num_channels_ = channels;
  frame->samples_per_channel_ = samples_per_channel;
  frame->sample_rate_hz_ = samples_per_channel * 100;
  frame->vad_activity_ = previous_audio_activity_;
  SetAudioFrameActivityAndType(type, frame);
  previous_audio_activity_ = frame->vad_activity_;
  return 0;
}

// While the initial delay fills up, silence is played.
bool AcmReceiver::GetSilence(int32_t desired_freq_hz, AudioFrame* frame) {
  {
    std::lock_guard guard(*crit_sect_);
    if (!initial_delay_manager_ || !initial_delay_manager_->buffering()) return false;
  }
  int packets;
  int capacity;
  jitter_buffer_->PacketBufferStatistics(&packets, &capacity);

  std::lock_guard guard(*crit_sect_);
  if (!initial_delay_manager_) return false;
  if (packets * 10 > capacity * 9) {
    initial_delay_manager_->StopBuffering();
    return false;
  }
  call_stats_.CountSilenceOutput();
  frame->num_channels_ = 1;
  if (last_audio_decoder_ >= 0) {
    current_sample_rate_hz_ = ACMCodecDB::CodecFreq(last_audio_decoder_);
    frame->num_channels_ = std::max(1, decoders_[last_audio_decoder_].channels);
  }
  frame->sample_rate_hz_ =
      desired_freq_hz > 0 ? desired_freq_hz : static_cast<int32_t>(current_sample_rate_hz_);
  frame->samples_per_channel_ =
      std::min(frame->sample_rate_hz_ / 100, kMaxDataSizeSamples / frame->num_channels_);
  frame->speech_type_ = AudioFrame::kComfortNoise;
  frame->vad_activity_ = AudioFrame::kVoicePassive;
  std::fill_n(frame->data_, frame->samples_per_channel_ * frame->num_channels_, int16_t{0});
  return true;
}

bool AcmReceiver::GetPlayoutTimestamp(uint32_t* timestamp) const {
  {
    std::lock_guard guard(*crit_sect_);
    if (initial_delay_manager_ && initial_delay_manager_->PlayoutTimestamp(timestamp)) return true;
  }
  return jitter_buffer_->GetPlayoutTimestamp(timestamp);
}

// ---- Delay

int32_t AcmReceiver::SetMinimumDelay(int32_t ms) {
  if (jitter_buffer_->SetMinimumDelay(static_cast<uint32_t>(ms))) return 0;
  ENGINE_LOG(kLogError) << "\"AcmReceiver::SetExtraDelay\" failed: delay_ms=" << ms;
  return -1;
}

int32_t AcmReceiver::SetMaximumDelay(int32_t ms) {
  if (jitter_buffer_->SetMaximumDelay(static_cast<uint32_t>(ms))) return 0;
  ENGINE_LOG(kLogError) << "\"AcmReceiver::SetExtraDelay\" failed: delay_ms=" << ms;
  return -1;
}

int32_t AcmReceiver::SetExternalJitterInfo(int32_t delay_ms, bool urgent) {
  if (jitter_buffer_->SetExternalJitterInfo(delay_ms, urgent)) return 0;
  ENGINE_LOG(kLogWarning) << "\"AcmReceiver::SetExternalJitterInfo\" failed: delay_ms=" << delay_ms;
  return -1;
}

int32_t AcmReceiver::SetInitialDelay(int32_t ms) {
  if (ms < 0 || ms > kMaxInitialDelayMs) return -1;
  if (ms == 0) {
    ResetInitialDelay();
    return 0;
  }
  {
    std::lock_guard guard(*crit_sect_);
    if (initial_delay_manager_ && initial_delay_manager_->PacketBuffered()) return -1;
  }
  if (!jitter_buffer_->SetMinimumDelay(static_cast<uint32_t>(ms))) return -1;
  std::lock_guard guard(*crit_sect_);
  initial_delay_manager_ = std::make_unique<InitialDelayManager>(ms, kLatePacketThreshold);
  return 0;
}

int32_t AcmReceiver::ResetInitialDelay() {
  {
    std::lock_guard guard(*crit_sect_);
    initial_delay_manager_.reset();
  }
  return jitter_buffer_->SetMinimumDelay(0) ? 0 : -1;
}

// The module's modes are 0 voice, 1 fax, 2 streaming, 3 off.
void AcmReceiver::SetPlayoutMode(int32_t mode) {
  switch (mode) {
    case 1:
      return jitter_buffer_->SetPlayoutMode(kPlayoutFax);
    case 2:
      return jitter_buffer_->SetPlayoutMode(kPlayoutStreaming);
    case 3:
      return jitter_buffer_->SetPlayoutMode(kPlayoutOff);
    default:
      return jitter_buffer_->SetPlayoutMode(kPlayoutOn);
  }
}

int32_t AcmReceiver::PlayoutMode() const {
  switch (jitter_buffer_->PlayoutMode()) {
    case kPlayoutFax:
      return 1;
    case kPlayoutStreaming:
      return 2;
    case kPlayoutOff:
      return 3;
    default:
      return 0;
  }
}

// ---- Missing packets

int32_t AcmReceiver::EnableNack(size_t max_list_size) {
  if (max_list_size == 0 || max_list_size > Nack::kListSizeLimit) return -1;
  std::lock_guard guard(*crit_sect_);
  if (!nack_) {
    nack_ = std::make_unique<Nack>(kNackThresholdPackets);
    if (last_audio_decoder_ >= 0) {
      nack_->UpdateSampleRate(RtpClockHz(last_audio_decoder_));
    }
  }
  return nack_->SetMaxNackListSize(static_cast<int>(max_list_size));
}

void AcmReceiver::DisableNack() {
  std::lock_guard guard(*crit_sect_);
  nack_.reset();
}

std::vector<uint16_t> AcmReceiver::GetNackList(int32_t round_trip_time_ms) const {
  if (round_trip_time_ms < 0) {
    trace_.Warning("GetNackList: round trip time cannot be negative. round_trip_time_ms=%d",
                   round_trip_time_ms);
    return {};
  }
  std::lock_guard guard(*crit_sect_);
  return nack_ ? nack_->GetNackList(round_trip_time_ms) : std::vector<uint16_t>();
}

// ---- Statistics

void AcmReceiver::GetDecodingCallStatistics(DecodingCallStats* statistics) const {
  std::lock_guard guard(*crit_sect_);
  *statistics = call_stats_.GetDecodingStatistics();
}

void AcmReceiver::NetworkStatistics(AcmNetworkStatistics* statistics) {
  JitterBufferNetworkStatistics from;
  jitter_buffer_->NetworkStatistics(&from);
  AcmNetworkStatistics to;
  to.current_buffer_size_ms = from.current_buffer_size_ms;
  to.preferred_buffer_size_ms = from.preferred_buffer_size_ms;
  to.jitter_peaks_found = from.jitter_peaks_found != 0;
  to.packet_loss_rate = from.packet_loss_rate;
  to.packets_in_time_percent = from.not_late_percent;
  to.lost_redundant_frames = from.lost_redundant_frames;
  to.preemptive_rate = from.preemptive_rate;
  to.accelerate_rate = from.accelerate_rate;
  to.clock_drift_ppm = from.clockdrift_ppm;
  to.added_zero_samples = from.added_zero_samples;
  to.lost_frames = from.lost_frames;
  to.longest_loss_burst = from.longest_loss_burst;
  to.distinct_packets = from.distinct_sequence_numbers;
  to.accepted_packets = from.accepted_packets;
  to.accepted_late_packets = from.accepted_late_packets;
  to.decode_calls = from.decode_calls;
  to.productive_decode_calls = from.productive_decode_calls;

  std::vector<int> times;
  jitter_buffer_->WaitingTimes(&times);
  if (!times.empty()) {
    std::sort(times.begin(), times.end());
    const size_t middle = times.size() / 2;
    to.median_waiting_time_ms =
        times.size() % 2 ? times[middle] : (times[middle - 1] + times[middle]) / 2;
    to.min_waiting_time_ms = times.front();
    to.max_waiting_time_ms = times.back();
    to.mean_waiting_time_ms =
        static_cast<int32_t>(std::accumulate(times.begin(), times.end(), int64_t{0}) /
                             static_cast<int64_t>(times.size()));
  }
  *statistics = to;
}

}  // namespace OrvanRTC
