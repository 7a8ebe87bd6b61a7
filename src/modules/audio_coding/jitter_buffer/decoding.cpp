// Turns the packets of one step into samples.
#include <algorithm>

#include "modules/audio_coding/jitter_buffer/jitter_buffer_impl.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {

// The front packet decides the course: comfort noise there means that no speech decoder is
// prepared. Otherwise the decoder is made ready, a pending reset is served, DecodeLoop fills
// decoded_buffer_, and the end timestamp of the sync buffer follows. If packets were due but gave
// no samples, the operation becomes kExpand.
int JitterBufferImpl::Decode(Step* step) {
  AudioDecoder* decoder = nullptr;
  const bool packets_to_decode =
      !step->packets.empty() &&
      !decoder_database_.IsComfortNoise(step->packets.front()->header.payloadType);
  int error = kNoError;
  if (packets_to_decode) {
    decoder = PrepareDecoder(step->packets.front()->header.payloadType);
    if (!decoder) {
      // packets_to_decode keeps its value although the list is now empty, so the branch below
      // still switches to concealment.
      step->packets.clear();
      error = kDecoderNotFound;
    }
  }
  // Comes after PrepareDecoder, so that the decoder about to be used is the one that starts
  // afresh.
  if (reset_decoder_) {
    if (decoder) decoder->Init();
    if (AudioDecoder* cng_decoder = decoder_database_.GetActiveCngDecoder()) cng_decoder->Init();
    reset_decoder_ = false;
  }
  if (step->operation == kRfc3389Cng) return error;  // the packet stays for later

  if (decoder) {
    if (step->operation == kMerge && decoder->HasPlc()) {
      // decoded_length does not grow here, so the concealed samples are not counted as output;
      // what matters is the codec's inner state.
      decoder->DecodePlc(1, decoded_buffer_.data());  // tells the codec of the gap
    }
    error = DecodeLoop(decoder, step);
  }
  if (packets_to_decode && step->decoded_length <= 0) {
    // Concealment fills the time of the packets.
    step->decoded_length = 0;
    sync_buffer_->AdvanceEndTimestamp(decoder_frame_length_);
    step->operation = kExpand;
  } else if (step->speech_type != AudioDecoder::kComfortNoise) {
    // Timestamps count samples per channel: 960 decoded samples in 2 channels advance the end by
    // 480. Comfort noise made by the speech codec itself does not move it.
    sync_buffer_->AdvanceEndTimestamp(step->decoded_length / sync_buffer_->Channels());
  }
  return error;
}

// Makes the decoder of that type the active one and gives the output its shape.
AudioDecoder* JitterBufferImpl::PrepareDecoder(uint8_t rtp_payload_type) {
  AudioDecoder* decoder = decoder_database_.GetDecoder(rtp_payload_type);
  const auto* info = decoder_database_.GetDecoderInfo(rtp_payload_type);
  // info is null for an unknown type, but then decoder is null too, and the first test keeps info
  // from being read.
  if (!decoder || !RateSupported(info->fs_hz)) {
    trace_.Warning("GetDecoder error, payloadtype %d", rtp_payload_type);
    return nullptr;
  }
  bool new_decoder;
  decoder_database_.SetActiveDecoder(rtp_payload_type, &new_decoder);
  // Comfort noise may have had another rate since this decoder was used last.
  const bool new_shape = info->fs_hz != fs_hz_ || decoder->channels() != sync_buffer_->Channels();
  if (new_shape) SetSampleRateAndChannels(info->fs_hz, decoder->channels());
  if (new_decoder || new_shape) {
    // Advancing by the difference brings the end timestamp to timestamp_, so that buffer and
    // playout start from the same point with the new decoder or shape.
    sync_buffer_->AdvanceEndTimestamp(timestamp_ - sync_buffer_->end_timestamp());
    playout_timestamp_ = timestamp_;
    playout_position_ = timestamp_;
  }
  return decoder;
}

int JitterBufferImpl::DecodeLoop(AudioDecoder* decoder, Step* step) {
  const int channels = sync_buffer_->Channels();
  if (decoder->HasPendingOutput()) {
    // Leftover output goes to the start of the buffer, so it must come before the packets, whose
    // samples are appended behind decoded_length.
    step->decoded_length += decoder->TakePendingOutput(decoded_buffer_.data());
  }
  while (!step->packets.empty() &&
         !decoder_database_.IsComfortNoise(step->packets.front()->header.payloadType)) {
    const std::unique_ptr<Packet> packet = std::move(step->packets.front());
    step->packets.pop_front();
    const int expected = ExpectedSamples(decoder, *packet);
    // Checked before decoding because the decoder writes straight into the buffer. With room for
    // 2880 samples and 1920 taken, a packet of 960 still fits.
    if (step->decoded_length + expected > decoded_capacity_) {
      trace_.Warning("Decoded too much");
      step->packets.clear();
      return kDecodedTooMuch;
    }

    int decoded = DecodePacket(decoder, *packet, step);
    stats_.DecodeDone(decoded);
    if (decoded < 0) {
      ENGINE_LOG(kLogWarning) << "Decode failed: decode_length=" << decoded
                              << ", payload_length=" << packet->payload_length;
      step->packets.clear();
      // Drops the samples of earlier packets in this step too, so Decode sees a length of 0 and
      // conceals. The overflow exits, in contrast, keep what was decoded before.
      step->decoded_length = 0;
      const int error_code = decoder->ErrorCode();
      ENGINE_LOG(kLogWarning) << "DecodeLoop failed: error_code=" << error_code;
      if (error_code == 0) return kOtherDecoderError;
      decoder_error_code_ = error_code;
      return kDecoderErrorCode;
    }
    // Cuts off an incomplete last sample group: 961 samples in 2 channels become 960.
    decoded -= decoded % channels;
    // Only a decoder that could not tell the length in advance gets here.
    if (step->decoded_length + decoded > decoded_capacity_) {
      trace_.Warning("Decoded too much");
      step->packets.clear();
      return kDecodedTooMuch;
    }
    // Skips the update below, so decoder_frame_length_ keeps the last real length, which
    // ExpectedSamples and the silence in DecodePacket depend on.
    if (decoded == 0) continue;
    step->decoded_length += decoded;
    decoder_frame_length_ = decoded / channels;
    stats_.SetFrameLength(decoder_frame_length_);
    ENGINE_LOG(kLogVerbose) << "Decoded " << decoded << " samples (" << channels
                            << " channel(s) -> " << decoder_frame_length_
                            << " samples per channel)";
  }
  return kNoError;
}

// How much the decoder may write, as far as it can be known.
int JitterBufferImpl::ExpectedSamples(AudioDecoder* decoder, const Packet& packet) {
  const int channels = sync_buffer_->Channels();
  if (packet.sync_packet || packet.payload_length == 0) return decoder_frame_length_ * channels;
  // A negative duration counts as 0, so such a packet passes the first capacity check and is
  // measured again after decoding.
  return std::max(DecoderDuration(decoder, packet), 0) * channels;
}

int JitterBufferImpl::DecodePacket(AudioDecoder* decoder, const Packet& packet, Step* step) {
  const auto log = [&packet](const char* what) {
    ENGINE_LOG(kLogVerbose) << what << " ts=" << packet.header.timestamp
                            << ", sn=" << packet.header.sequenceNumber
                            << ", pt=" << int{packet.header.payloadType}
                            << ", ssrc=" << packet.header.ssrc << ", len=" << packet.payload_length;
  };
  int16_t* output = decoded_buffer_.data() + step->decoded_length;
  const uint8_t* payload = packet.payload.get();
  int decoded = 0;
  if (packet.sync_packet) {
    log("Decoding sync-packet: ");
  } else if (packet.primary) {
    log("Decoding packet:");
    decoded = decoder->Decode(payload, packet.payload_length, output, &step->speech_type);
  } else {
    log("Decoding packet (redundant):");
    decoded = decoder->DecodeRedundant(payload, packet.payload_length, output, &step->speech_type);
  }
  // A sync packet, or an empty primary packet that gave nothing, becomes one frame of silence.
  // ExpectedSamples has reserved the same length for both cases, so the fill stays within the
  // buffer.
  if (packet.sync_packet || (packet.primary && packet.payload_length == 0 && decoded == 0)) {
    decoded = decoder_frame_length_ * sync_buffer_->Channels();
    std::fill_n(output, decoded, 0);
  }
  return decoded;
}

}  // namespace OrvanRTC
