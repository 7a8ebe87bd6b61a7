// The receiving side of the module: most of it is AcmReceiver's and the jitter buffer's work.
#include "modules/audio_coding/audio_coding_module_impl.h"

namespace OrvanRTC {

int32_t AudioCodingModuleImpl::InitializeReceiver() {
  std::lock_guard guard(*acm_crit_sect_);
  return InitializeReceiverSafe();
}

int32_t AudioCodingModuleImpl::InitializeReceiverSafe() {
  if (receiver_initialized_ && receiver_.RemoveAllCodecs() < 0) return -1;
  receiver_.ResetInitialDelay();
  receiver_.SetMinimumDelay(0);
  receiver_.SetMaximumDelay(0);
  receiver_.FlushBuffers();
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    if (!ACMCodecDB::IsRedundancy(id) && !ACMCodecDB::IsComfortNoise(id)) continue;
    CodecInst row;
    ACMCodecDB::Codec(id, &row);
    if (receiver_.AddCodec(id, static_cast<uint8_t>(row.pltype), 1) < 0) {
      return Fail("Cannot register master codec.");
    }
  }
  receiver_initialized_ = true;
  return 0;
}

int32_t AudioCodingModuleImpl::ReceiveFrequency() const {
  CodecInst codec;
  return receiver_.LastAudioCodec(&codec) == 0 ? codec.plfreq : PlayoutFrequency();
}

int32_t AudioCodingModuleImpl::PlayoutFrequency() const {
  return receiver_.current_sample_rate_hz();
}

int32_t AudioCodingModuleImpl::RegisterReceiveCodec(const CodecInst& codec) {
  std::lock_guard guard(*acm_crit_sect_);
  if (codec.channels < 0 || codec.channels > 2) {
    trace_.Error("Unsupported number of channels, %d.", codec.channels);
    return -1;
  }
  if (!receiver_initialized_ && InitializeReceiverSafe() < 0) {
    return Fail("Cannot initialize receiver, failed registering codec.");
  }
  const int codec_id = ACMCodecDB::ReceiverCodecNumber(codec);
  if (codec_id < 0) return Fail("Wrong codec params to be registered as receive codec");
  if (!ACMCodecDB::ValidPayloadType(codec.pltype)) {
    trace_.Error("Invalid payload-type %d for %.32s.", codec.pltype, codec.plname);
    return -1;
  }
  return receiver_.AddCodec(codec_id, static_cast<uint8_t>(codec.pltype), codec.channels);
}

int32_t AudioCodingModuleImpl::UnregisterReceiveCodec(uint8_t payload_type) {
  std::lock_guard guard(*acm_crit_sect_);
  return receiver_.RemoveCodec(payload_type);
}

int32_t AudioCodingModuleImpl::ReceiveCodec(CodecInst* codec) const {
  return receiver_.LastAudioCodec(codec);
}

// ---- Payloads in

int32_t AudioCodingModuleImpl::IncomingPacket(const uint8_t* payload, int32_t length,
                                              const ReceivedRtpHeader& header) {
  if (length < 0) return Fail("IncomingPacket() Error, payload-length cannot be negative");
  return receiver_.InsertPacket(header, payload, length);
}

int32_t AudioCodingModuleImpl::IncomingPayload(const uint8_t* payload, int32_t length,
                                               uint8_t payload_type, uint32_t timestamp,
                                               uint16_t sequence_number) {
  if (length < 0) return Fail("IncomingPacket() Error, payload-length cannot be negative");

  // A sender that started afresh would stay unheard until its time has caught up.
  uint32_t playout_timestamp;
  if (receiver_.GetPlayoutTimestamp(&playout_timestamp)) {
    const auto second = static_cast<uint32_t>(PlayoutFrequency());
    const uint32_t behind = playout_timestamp - timestamp;
    const bool far_late = timestamp - playout_timestamp >= 0x7FFFFFFF &&
                          playout_timestamp > 4 * second &&
                          ((behind > 2 * second && timestamp < second) || behind > 10 * second);
    far_late_count_ = far_late ? far_late_count_ + 1 : 0;
    if (far_late_count_ > 20) {
      receiver_.FlushBuffers();
      trace_.Info("More than 20 small ts frames arrived, flush jitter buffer buffer");
    }
  }

  ReceivedRtpHeader header;
  header.header.payloadType = payload_type;
  header.header.timestamp = timestamp;
  header.header.sequenceNumber = sequence_number;
  return IncomingPacket(payload, length, header);
}

// ---- Sound out

int32_t AudioCodingModuleImpl::PlayoutData10Ms(int32_t desired_freq_hz, AudioFrame* frame) {
  if (receiver_.GetAudio(desired_freq_hz, frame) < 0) {
    return Fail("PlayoutData failed, RecOut Failed");
  }
  frame->id_ = trace_.id();
  std::lock_guard guard(*observer_crit_sect_);
  if (pcm_observer_) {
    pcm_observer_->OnPlayoutPcm(
        frame->timestamp_, 0, frame->data_,
        frame->num_channels_ * frame->samples_per_channel_ * static_cast<int32_t>(sizeof(int16_t)));
  }
  return 0;
}

int32_t AudioCodingModuleImpl::PlayoutTimestamp(uint32_t* timestamp) {
  return receiver_.GetPlayoutTimestamp(timestamp) ? 0 : -1;
}

// ---- Settings

int32_t AudioCodingModuleImpl::SetMinimumPlayoutDelay(int32_t ms) {
  if (ms >= 0 && ms <= 10000) return receiver_.SetMinimumDelay(ms);
  return Fail("Delay must be in the range of 0-10000 milliseconds.");
}

int32_t AudioCodingModuleImpl::SetMaximumPlayoutDelay(int32_t ms) {
  if (ms >= 0 && ms <= 10000) return receiver_.SetMaximumDelay(ms);
  return Fail("Delay must be in the range of 0-10000 milliseconds.");
}

int32_t AudioCodingModuleImpl::SetInitialPlayoutDelay(int32_t ms) {
  {
    std::lock_guard guard(*acm_crit_sect_);
    if (!receiver_initialized_) InitializeReceiverSafe();
  }
  return receiver_.SetInitialDelay(ms);
}

int32_t AudioCodingModuleImpl::SetAudioRouting(int32_t value) {
  if (value < 0 || value > 4) return Fail("Audio routing value invalid.");
  receiver_.jitter_buffer()->SetNoiseGeneratorMode(value);
  return 0;
}

int32_t AudioCodingModuleImpl::SetExternalJitterInfo(int32_t delay_ms, bool urgent) {
  if (delay_ms < 0) return Fail("External jitter info must be >= 0.");
  return receiver_.SetExternalJitterInfo(delay_ms, urgent);
}

int32_t AudioCodingModuleImpl::LeastRequiredDelayMs() const {
  return receiver_.jitter_buffer()->LeastRequiredDelayMs();
}

int32_t AudioCodingModuleImpl::SetPlayoutMode(int32_t mode) {
  receiver_.SetPlayoutMode(mode);
  return 0;
}

int32_t AudioCodingModuleImpl::PlayoutMode() const { return receiver_.PlayoutMode(); }

int32_t AudioCodingModuleImpl::EnableBandwidthExtension(bool enable) {
  receiver_.EnableBandwidthExtension(enable);
  return 0;
}

int32_t AudioCodingModuleImpl::SetPacketTiming(int32_t span_samples, int32_t repeat_threshold,
                                               int32_t interleave) {
  return receiver_.jitter_buffer()->SetPacketTiming(span_samples, repeat_threshold, interleave);
}

int32_t AudioCodingModuleImpl::SetDtxMode(int32_t mode) {
  {
    std::lock_guard guard(*acm_crit_sect_);
    dtx_mode_ = mode;
  }
  return receiver_.jitter_buffer()->SetDtxMode(mode);
}

// ---- Missing packets, replay and figures

int32_t AudioCodingModuleImpl::EnableNack(size_t max_nack_list_size) {
  return receiver_.EnableNack(max_nack_list_size);
}

void AudioCodingModuleImpl::DisableNack() { receiver_.DisableNack(); }

std::vector<uint16_t> AudioCodingModuleImpl::GetNackList(int32_t round_trip_time_ms) const {
  return receiver_.GetNackList(round_trip_time_ms);
}

int32_t AudioCodingModuleImpl::StartRecap() { return receiver_.jitter_buffer()->StartRecap(); }

int32_t AudioCodingModuleImpl::StopRecap() { return receiver_.jitter_buffer()->StopRecap(); }

int32_t AudioCodingModuleImpl::RecapAvailability(uint8_t* buffer) {
  return receiver_.jitter_buffer()->GetRecapAvailability(buffer);
}

int32_t AudioCodingModuleImpl::EnableRecap(bool enable) {
  return enable ? receiver_.jitter_buffer()->EnableRecap()
                : receiver_.jitter_buffer()->DisableRecap();
}

int32_t AudioCodingModuleImpl::NetworkStatistics(AcmNetworkStatistics* statistics) {
  receiver_.NetworkStatistics(statistics);
  return 0;
}

void AudioCodingModuleImpl::GetDecodingCallStatistics(DecodingCallStats* statistics) const {
  receiver_.GetDecodingCallStatistics(statistics);
}

int32_t AudioCodingModuleImpl::BufferedPackets(int32_t* packets) {
  int capacity;
  receiver_.jitter_buffer()->PacketBufferStatistics(packets, &capacity);
  return 0;
}

int32_t AudioCodingModuleImpl::LastOperation(int16_t* operation) {
  int packets;
  int capacity;
  int frame_length;
  int last_operation;
  receiver_.jitter_buffer()->GetBufferInfo(&packets, &capacity, &frame_length, &last_operation);
  *operation = static_cast<int16_t>(last_operation);
  return 0;
}

int32_t AudioCodingModuleImpl::PacketBufferTimestamps(uint32_t* last, uint32_t* first) {
  return receiver_.jitter_buffer()->GetBufferTimestampSpan(last, first);
}

int32_t AudioCodingModuleImpl::ExtractedSequenceRange(int32_t* last, int32_t* first) {
  return receiver_.jitter_buffer()->GetExtractedSequenceRange(last, first);
}

int32_t AudioCodingModuleImpl::BufferedSpan(int32_t* span) {
  return receiver_.jitter_buffer()->GetBufferedSpan(span);
}

}  // namespace OrvanRTC
