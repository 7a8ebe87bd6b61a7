// The sending side, 10 ms at a time: from the captured frame to the payloads that the host gets.
#include <algorithm>

#include "common/wrapping.h"
#include "modules/audio_coding/audio_coding_module_impl.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {
namespace {

constexpr int kKeepAliveIntervalMs = 420;

// With wrap-around; half the range ahead no longer counts.
bool IsOlder(uint32_t timestamp, uint32_t than) { return IsNewerTimestamp(than, timestamp); }

}  // namespace

int32_t AudioCodingModuleImpl::TimeUntilNextProcess() {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("TimeUntilNextProcess");
  return wrapper ? wrapper->SamplesLeftToEncode() / (send_codec_inst_.plfreq / 1000) : -1;
}

// ---- In

int32_t AudioCodingModuleImpl::Add10MsData(const AudioFrame& frame) {
  if (frame.samples_per_channel_ <= 0) {
    return Fail("Cannot Add 10 ms audio, payload length is negative or zero");
  }
  if (frame.sample_rate_hz_ > 48000) {
    return Fail("Cannot Add 10 ms audio, input frequency not valid");
  }
  if (frame.sample_rate_hz_ / 100 != frame.samples_per_channel_) {
    return Fail("Cannot Add 10 ms audio, input frequency and length doesn't match");
  }
  if (frame.num_channels_ != 1 && frame.num_channels_ != 2) {
    return Fail("Cannot Add 10 ms audio, invalid number of channels.");
  }

  uint32_t timestamp;
  const int16_t* samples;  // what the last encoder got
  int32_t bytes;
  {
    std::lock_guard guard(*acm_crit_sect_);
    ACMGenericCodec* wrapper = SendWrapper("Add10MsData");
    if (!wrapper) return -1;
    const AudioFrame* ready = PreprocessToAddData(frame);
    if (!ready) return -1;
    int32_t channels = send_codec_inst_.channels;
    if (AddToEncoder(wrapper, channels, *ready, &samples) < 0) return -1;
    if (secondary_encoder_) {
      channels = secondary_send_codec_inst_.channels;
      if (AddToEncoder(secondary_encoder_.get(), channels, *ready, &samples) < 0) return -1;
    }
    timestamp = ready->timestamp_;
    bytes = channels * ready->samples_per_channel_ * static_cast<int32_t>(sizeof(int16_t));
  }
  std::lock_guard guard(*observer_crit_sect_);
  if (pcm_observer_) pcm_observer_->OnSendPcm(timestamp, 0, samples, bytes);
  return 0;
}

const AudioFrame* AudioCodingModuleImpl::PreprocessToAddData(const AudioFrame& frame) {
  const int32_t codec_rate = send_codec_inst_.plfreq;
  const bool resample = frame.sample_rate_hz_ != codec_rate;
  const bool down_mix = frame.num_channels_ == 2 && send_codec_inst_.channels == 1 &&
                        (!secondary_encoder_ || secondary_send_codec_inst_.channels == 1);

  if (!first_10ms_data_) {
    first_10ms_data_ = true;
    expected_in_ts_ = frame.timestamp_;
    expected_codec_ts_ = frame.timestamp_;
  } else if (frame.timestamp_ != expected_in_ts_) {
    // The codec's time jumps as far as the caller's.
    const int64_t jump = static_cast<int32_t>(frame.timestamp_ - expected_in_ts_);
    expected_codec_ts_ += static_cast<uint32_t>(jump * codec_rate / frame.sample_rate_hz_);
    expected_in_ts_ = frame.timestamp_;
  }
  expected_in_ts_ += static_cast<uint32_t>(frame.samples_per_channel_);
  if (!resample && !down_mix) {
    expected_codec_ts_ += static_cast<uint32_t>(frame.samples_per_channel_);
    return &frame;
  }

  AudioFrame& ready = preprocess_frame_;
  ready.num_channels_ = down_mix ? 1 : frame.num_channels_;
  ready.sample_rate_hz_ = codec_rate;
  ready.samples_per_channel_ = frame.samples_per_channel_;
  ready.timestamp_ = expected_codec_ts_;
  const int16_t* source = frame.data_;
  if (down_mix) {
    int16_t* mixed = resample ? remix_buffer_ : ready.data_;
    AudioFrameOps::StereoToMonoSamples(frame.data_, frame.samples_per_channel_, mixed);
    source = mixed;
  }
  if (resample) {
    ready.samples_per_channel_ =
        resampler_.Resample10Msec(source, frame.sample_rate_hz_, codec_rate, ready.num_channels_,
                                  kMaxDataSizeSamples, ready.data_);
    if (ready.samples_per_channel_ < 0) {
      Fail("Cannot add 10 ms audio, resampling failed");
      return nullptr;
    }
  }
  expected_codec_ts_ += static_cast<uint32_t>(ready.samples_per_channel_);
  return &ready;
}

int32_t AudioCodingModuleImpl::AddToEncoder(ACMGenericCodec* encoder, int32_t channels,
                                            const AudioFrame& frame, const int16_t** samples) {
  *samples = frame.data_;
  if (channels != frame.num_channels_) {
    if (channels == 2) {
      AudioFrameOps::MonoToStereoSamples(frame.data_, frame.samples_per_channel_, remix_buffer_);
    } else {
      AudioFrameOps::StereoToMonoSamples(frame.data_, frame.samples_per_channel_, remix_buffer_);
    }
    *samples = remix_buffer_;
  }
  return encoder->Add10MsData(frame.timestamp_, *samples, frame.samples_per_channel_, channels);
}

// ---- Out

int32_t AudioCodingModuleImpl::Process() {
  uint8_t stream[kMaxFragments * kMaxPayloadBytes];
  Payload payload;
  int32_t result;
  bool dual_stream;
  {
    std::lock_guard guard(*acm_crit_sect_);
    dual_stream = secondary_encoder_ != nullptr;
    result =
        dual_stream ? ProcessDualStream(stream, &payload) : ProcessSingleStream(stream, &payload);
  }
  if (!payload.send) return result;

  std::lock_guard guard(*callback_crit_sect_);
  int32_t sent = 0;
  if (packetization_callback_) {
    const auto send = [&](uint8_t payload_type, const uint8_t* data, int32_t length) {
      return packetization_callback_->SendData(payload.frame_type, payload_type, payload.timestamp,
                                               data, static_cast<uint16_t>(length),
                                               payload.fragmentation.get());
    };
    const int32_t redundant = payload.redundant_bytes;
    if (payload.fragmentation) {
      sent = send(payload.payload_type, stream, payload.length);
    } else if (redundant > 0 && redundant < payload.length) {
      const int32_t primary = payload.length - redundant;
      send(payload.payload_type & 0x7F, stream, primary);
      send(payload.payload_type | 0x80, stream + primary, redundant);
    } else {
      send(payload.payload_type & 0x7F, stream, payload.length);
    }
  }
  // A failed send is the caller's concern only with two streams.
  if (dual_stream) return sent < 0 ? -1 : 0;
  if (vad_callback_) vad_callback_->OnEncodingType(payload.encoding_type);
  return result;
}

int32_t AudioCodingModuleImpl::ProcessSingleStream(uint8_t* stream, Payload* payload) {
  ACMGenericCodec* wrapper = SendWrapper("ProcessSingleStream");
  if (!wrapper) return -1;
  payload->length = wrapper->Encode(stream, &payload->timestamp, &payload->encoding_type);
  if (payload->length < 0) return Fail("ProcessSingleStream(): Encoding Failed");
  if (payload->length == 0) return 0;

  payload->send = true;
  payload->frame_type = kComfortNoiseFrame;
  switch (payload->encoding_type) {
    case kNotEncoded:
      payload->payload_type = previous_pltype_;
      payload->frame_type = kEmptyFrame;
      payload->length = 0;
      break;
    case kActiveNormalEncoded:
    case kInactiveNormalEncoded:
      payload->payload_type = static_cast<uint8_t>(send_codec_inst_.pltype);
      payload->frame_type = kSpeechFrame;
      payload->redundant_bytes = wrapper->RedundantBytes();
      break;
    case kDtxNb:
      payload->payload_type = cng_nb_pltype_;
      break;
    case kDtxWb:
      payload->payload_type = cng_wb_pltype_;
      break;
    case kDtxSwb:
    case kDtxFb:
      payload->payload_type = cng_swb_pltype_;
      break;
  }
  const bool speech = payload->frame_type == kSpeechFrame;
  if (payload->frame_type == kComfortNoiseFrame) is_first_red_ = true;
  previous_pltype_ = payload->payload_type;

  if (dtx_enabled_ && dtx_mode_ == 2) MarkDtxFrame(*wrapper, payload);
  if (red_enabled_ && speech) WrapInRed(stream, payload);
  return payload->length;
}

// Pauses travel as marked frames without content; now and then one says that the sender lives.
void AudioCodingModuleImpl::MarkDtxFrame(const ACMGenericCodec& wrapper, Payload* payload) {
  const uint8_t type = payload->payload_type;
  const uint8_t codec_pause_type =
      send_codec_inst_.plfreq == 16000 ? cng_wb_pltype_ : cng_swb_pltype_;
  const int32_t dtx_state = wrapper.DtxState();
  if (dtx_state == 1) {
    payload->frame_type = dtx_frame_counter_ < 2 ? kDtxKeepAliveFrame : kDtxPauseFrame;
    dtx_frame_counter_ = std::min(dtx_frame_counter_ + 1, 2);
    payload->payload_type = codec_pause_type;
    payload->length = 0;
  } else if (dtx_state == 2) {
    payload->frame_type = kDtxKeepAliveFrame;
    payload->payload_type = codec_pause_type;
    payload->length = 0;
  } else if (type == cng_nb_pltype_ || type == cng_wb_pltype_ || type == cng_swb_pltype_) {
    ++dtx_frame_counter_;
    const int32_t packet_ms = send_codec_inst_.pacsize * 1000 / send_codec_inst_.plfreq;
    const int32_t interval = std::max(1, kKeepAliveIntervalMs / std::max(1, packet_ms));
    payload->frame_type = dtx_frame_counter_ <= 2 || dtx_frame_counter_ % interval == 0
                              ? kDtxKeepAliveFrame
                              : kDtxPauseFrame;
    payload->length = 0;
  } else {
    dtx_frame_counter_ = 0;
    if (payload->frame_type == kEmptyFrame) payload->frame_type = kDtxPauseFrame;
  }
  // The other side needs the first second of a stream whole.
  if (payload->timestamp <= static_cast<uint32_t>(send_codec_inst_.plfreq)) {
    payload->frame_type = kSpeechFrame;
    dtx_frame_counter_ = 0;
  }
}

// Fragment 0 is the new payload, fragment 1 the one before it, behind it in the stream.
void AudioCodingModuleImpl::WrapInRed(uint8_t* stream, Payload* payload) {
  FragmentationHeader& f = fragmentation_;
  const int32_t length = payload->length;
  if (is_first_red_) {
    payload->send = false;
  } else {
    // Without a gap, so that the length tells where the last part ends.
    f.fragmentationOffset[1] = static_cast<uint32_t>(length);
    std::copy_n(red_buffer_, f.fragmentationLength[1], stream + length);
    f.fragmentationPlType[1] = f.fragmentationPlType[0];
    f.fragmentationTimeDiff[1] = static_cast<uint16_t>(payload->timestamp - last_red_timestamp_);
  }
  f.fragmentationLength[0] = static_cast<uint32_t>(length);
  f.fragmentationPlType[0] = payload->payload_type;
  f.fragmentationVectorSize = 2;
  payload->length += static_cast<int32_t>(f.fragmentationLength[1]);
  payload->payload_type = red_pltype_;
  if (payload->send) payload->fragmentation = std::make_unique<FragmentationHeader>(f);

  std::copy_n(stream, length, red_buffer_);
  f.fragmentationLength[1] = static_cast<uint32_t>(length);
  last_red_timestamp_ = payload->timestamp;
  is_first_red_ = false;
}

// ---- Two streams

// Up to three payloads travel together, newest first: one of each encoder, and one of the second
// encoder that had to wait for the first.
int32_t AudioCodingModuleImpl::ProcessDualStream(uint8_t* stream, Payload* payload) {
  ACMGenericCodec* primary = SendWrapper("ProcessDualStream");
  if (!primary) return -1;
  ACMGenericCodec* secondary = secondary_encoder_.get();
  const bool primary_ready = primary->HasFrameToEncode();
  const bool secondary_ready = secondary->HasFrameToEncode();
  if (!primary_ready && !secondary_ready) return 0;

  const auto encode = [](ACMGenericCodec* encoder, uint8_t* to) -> int32_t {
    uint32_t timestamp;
    AudioEncodingType type;
    const int32_t length = encoder->Encode(to, &timestamp, &type);
    return type == kActiveNormalEncoded && length > 0 ? length : -1;
  };

  const uint32_t waiting_length = fragmentation_.fragmentationLength[2];
  if (!primary_ready && waiting_length == 0) {
    last_red_timestamp_ = secondary->EarliestTimestamp();
    const int32_t length = encode(secondary, red_buffer_);
    if (length < 0) return Fail("ProcessDual(): Encoding of secondary encoder Failed");
    fragmentation_.fragmentationLength[2] = static_cast<uint32_t>(length);
    return 0;
  }

  struct Part {
    ACMGenericCodec* encoder;  // null for the payload that waited
    uint32_t timestamp;
    uint8_t payload_type;
  };
  Part parts[kMaxFragments];
  int count = 0;
  const auto insert = [&](const Part& part) {
    int index = count++;
    for (; index > 0 && IsOlder(parts[index - 1].timestamp, part.timestamp); --index) {
      parts[index] = parts[index - 1];
    }
    parts[index] = part;
  };
  const auto secondary_type = static_cast<uint8_t>(secondary_send_codec_inst_.pltype);
  if (primary_ready) {
    insert({primary, primary->EarliestTimestamp(), static_cast<uint8_t>(send_codec_inst_.pltype)});
  }
  if (secondary_ready) insert({secondary, secondary->EarliestTimestamp(), secondary_type});
  if (waiting_length > 0) insert({nullptr, last_red_timestamp_, secondary_type});

  payload->timestamp = parts[0].timestamp;
  ResetFragmentation(0);
  auto fragmentation = std::make_unique<FragmentationHeader>(fragmentation_);
  fragmentation->fragmentationVectorSize = static_cast<uint16_t>(count);
  int32_t result = 0;
  for (int i = 0; i < count; ++i) {
    uint8_t* to = stream + payload->length;
    int32_t length = static_cast<int32_t>(waiting_length);
    if (parts[i].encoder) {
      length = encode(parts[i].encoder, to);
    } else {
      std::copy_n(red_buffer_, waiting_length, to);
    }
    if (length < 0) {
      // The others are encoded all the same, so that no encoder falls behind.
      result = Fail(parts[i].encoder == primary
                        ? "ProcessDualStream(): Encoding of primary encoder Failed"
                        : "ProcessDualStream(): Encoding of secondary encoder Failed");
      continue;
    }
    fragmentation->fragmentationOffset[i] = static_cast<uint32_t>(payload->length);
    fragmentation->fragmentationLength[i] = static_cast<uint32_t>(length);
    fragmentation->fragmentationPlType[i] = parts[i].payload_type;
    fragmentation->fragmentationTimeDiff[i] =
        static_cast<uint16_t>(payload->timestamp - parts[i].timestamp);
    payload->length += length;
  }
  if (result < 0) return result;
  payload->send = true;
  payload->frame_type = kSpeechFrame;
  payload->payload_type = red_pltype_;
  payload->fragmentation = std::move(fragmentation);
  return 0;
}

}  // namespace OrvanRTC
