// One 10 ms step: what to do next, which packets it takes, and what reaches the caller.
#include <algorithm>
#include <utility>

#include "common/wrapping.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer_impl.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {

// Delivers one block of sound for each call, under the lock. GetDecision chooses an operation and
// takes the packets it needs, Decode and Operate turn them into samples in algorithm_buffer_, and
// these pass through sync_buffer_, from which the caller's block is read. Timing rests on the end
// timestamp of sync_buffer_ plus generated_noise_samples, the length of the noise played beyond
// it. Most helpers read or move one of the two, so their order matters.
int JitterBufferImpl::GetAudio(int max_samples, int16_t* output, int* samples_per_channel,
                               int* num_channels, JitterBufferOutputType* output_type) {
  std::lock_guard lock(*crit_sect_);
  ENGINE_LOG(kLogVerbose) << "GetAudio";
  // PlayoutStands measures from last_block_ms_, so it has to run before the next line renews that
  // time.
  if (PlayoutStands()) ResumePlayout();
  last_block_ms_ = clock_.NowMs();
  const int error = GetAudioInternal(max_samples, output, samples_per_channel, num_channels);
  ENGINE_LOG(kLogVerbose) << "Produced " << *samples_per_channel << " samples/channel for "
                          << *num_channels << " channel(s)";
  // Set before the error check, so the caller learns the output type of a failed step too.
  if (output_type) *output_type = LastOutputType();
  if (error != kNoError) {
    trace_.Warning("GetAudioInternal, error %d", error);
    error_code_ = error;
    return -1;
  }
  return 0;
}

// Nobody has asked for sound for longer than a busy machine explains: there is no speaker, or no
// call yet.
bool JitterBufferImpl::PlayoutStands() const {
  constexpr int64_t kLongestStallMs = 200;
  return clock_.NowMs() - last_block_ms_ > kLongestStallMs;
}

// What would have been heard by now.
void JitterBufferImpl::DiscardMissedPackets() {
  // A packet is normally heard one usual delay after it arrives. At time 5000 with a usual delay
  // of 60 ms, those that arrived before 4940 are dropped.
  packet_buffer_.DiscardArrivedBefore(clock_.NowMs() - delay_manager_.UsualDelayMs());
}

// One hears what is said now, as late as before the pause.
void JitterBufferImpl::ResumePlayout() {
  DiscardMissedPackets();
  // A reference, so the changes below reach the decision logic directly.
  int& generated_noise = decision_logic_->state.generated_noise_samples;
  if (const RTPHeader* next = packet_buffer_.NextRtpHeader()) {
    // Playout restarts at the oldest packet kept. Without one, the missed time is counted as
    // generated noise, so the timeline moves on while the end timestamp stands.
    timestamp_ = next->timestamp;
    generated_noise = 0;
  } else {
    timestamp_ = sync_buffer_->end_timestamp();
    generated_noise += SamplesSinceLastBlock();
    if (new_codec_) first_packet_ = true;  // its packets are gone
    // Left set, it would send GetDecision into StartOver, which fails when there is neither a
    // packet nor a tone.
    new_codec_ = false;
  }
  playout_timestamp_ = playout_position_ = timestamp_ + generated_noise;

  // Comes after timestamp_ is settled, because the branch without a packet reads the end timestamp
  // from this buffer.
  sync_buffer_->Flush();
  sync_buffer_->AdvanceEndTimestamp(timestamp_);
  RestoreLookAhead();
  expand_->Reset();
  std::fill(mute_factor_array_.begin(), mute_factor_array_.end(), 0);  // sound rises evenly
}

int JitterBufferImpl::GetAudioInternal(int max_samples, int16_t* output, int* samples_per_channel,
                                       int* num_channels) {
  // Also what a failed step reports.
  const int channels = sync_buffer_->Channels();
  *samples_per_channel = output_size_samples_;
  *num_channels = channels;

  Step step;
  const int decision_error = GetDecision(&step);
  if (decision_error != kNoError) {
    trace_.Warning("GetDecision return value %d", decision_error);
    last_mode_ = kModeError;
    // The caller gets silence for a failed decision, but no more than its array holds: a full
    // block of 2 * 480 with max_samples 500 writes 500 zeros, and a negative max_samples writes
    // none.
    std::fill_n(output, std::clamp(max_samples, 0, output_size_samples_ * channels), 0);
    return decision_error;
  }
  ENGINE_LOG(kLogVerbose) << "GetDecision returned operation=" << step.operation << " and "
                          << step.packets.size() << " packet(s)";

  // A decoding error doesn't end the step. The operation still runs and a block is still produced;
  // the error is returned at the very end, ahead of any from the operation.
  const int decode_error = Decode(&step);
  // GetDecision marked the operation first chosen, and TakePackets may have turned it into kNormal
  // since.
  stats_.CorrectTick(step.operation);
  const bool sid_available = step.operation == kRfc3389Cng && !step.packets.empty();
  vad_.Update(decoded_buffer_.data(), step.decoded_length, step.speech_type, sid_available, fs_hz_);
  if (step.decoded_length > 0 && !sid_available) {
    local_cng_.SetVoiceClass(vad_.activity_class());
    local_cng_.Analyze(decoded_buffer_.data(), step.decoded_length, fs_hz_);
  }

  // Emptied first, so that the PushBack below appends only the samples of this step.
  algorithm_buffer_->Clear();
  int operation_error = Operate(&step);
  if (last_mode_ != kModeRfc3389Cng) comfort_noise_->Reset();
  // Unlike comfort_noise_, local_cng_ also keeps its state through expansion.
  if (last_mode_ != kModeRfc3389Cng && last_mode_ != kModeExpand) local_cng_.Reset();
  sync_buffer_->PushBack(*algorithm_buffer_);

  // The decoder of this step may have changed the shape of the output.
  *samples_per_channel = output_size_samples_;
  *num_channels = sync_buffer_->Channels();
  int total_samples = output_size_samples_ * *num_channels;
  if (max_samples < total_samples) {
    ENGINE_LOG(kLogWarning) << "Output array is too short. " << max_samples << " < "
                            << output_size_samples_ << " * " << *num_channels;
    total_samples = std::max(max_samples, 0);
  }
  // An array too short for a whole block ends in kSampleUnderrun. With two channels of 480 and
  // max_samples 500, room is 250, so fewer than 480 are read and the caller gets 500 zeros.
  const int room = total_samples / *num_channels;
  const int samples_read = room > 0 ? sync_buffer_->ReadNextInterleaved(room, output) : 0;
  ENGINE_LOG(kLogVerbose) << "Sync buffer (" << *num_channels << " channel(s)): insert "
                          << algorithm_buffer_->Size() << " samples, extract " << samples_read
                          << " samples";
  if (samples_read != output_size_samples_) {
    trace_.Error("samples_from_sync (%d) != output_size_samples_ (%d)", samples_read,
                 output_size_samples_);
    std::fill_n(output, total_samples, 0);
    return kSampleUnderrun;
  }

  const int overlap_length = expand_->overlap_length();
  // GetDecision subtracts the overlap from the unplayed length, so at least that much has to
  // remain after each block.
  if (sync_buffer_->UnplayedLength() < overlap_length) {
    trace_.Error("%s size %d, unplayed %d, overlap %d, mode %d",
                 "OrvanRTC::JitterBufferImpl::GetAudioInternal", sync_buffer_->Size(),
                 sync_buffer_->UnplayedLength(), overlap_length, last_mode_);
    RestoreLookAhead();
  }
  if (step.play_dtmf) operation_error = DtmfOverdub(step.dtmf_event, output);

  const bool dtx = dtx_mode_ == kDtxMode;
  // The background is learned only from steps that left the decoded signal as it was. Successful
  // stretches, merges and expansions are left out, and so is comfort noise in DTX mode.
  if (last_mode_ == kModeNormal || last_mode_ == kModeAccelerateFail ||
      last_mode_ == kModePreemptiveExpandFail || (IsComfortNoiseMode(last_mode_) && !dtx)) {
    background_noise_->Update(*sync_buffer_, vad_);
  }
  if (step.operation == kDtmf) sync_buffer_->SetDtmfIndex(sync_buffer_->Size());
  // Has to follow both the append and the read, since it works from what is still unplayed.
  UpdatePlayoutTimestamp();

  if (recap_enabled_) {
    recap_->set_playout_timestamp(playout_timestamp_);
    recap_->GetAudio(max_samples, output, samples_per_channel, num_channels);
    recap_->SetStep(decoder_frame_length_);
  }
  // Cleared when the noise ends, so the pause can be lengthened once in each stretch of comfort
  // noise.
  if (!IsComfortNoiseMode(last_mode_)) cng_level_corrected_ = false;
  return decode_error != kNoError ? decode_error : operation_error;
}

void JitterBufferImpl::UpdatePlayoutTimestamp() {
  // The end of the buffer less what is still waiting there: end 10000 with 400 unplayed gives
  // 9600.
  const uint32_t played = sync_buffer_->end_timestamp() - sync_buffer_->UnplayedLength();
  const uint32_t played_with_noise =
      played + decision_logic_->state.generated_noise_samples + output_size_samples_;
  if (last_mode_ == kModeExpand) {
    playout_position_ = played_with_noise;
    // While sound is being expanded, the reported timestamp moves on by one block a step. It may
    // thus run ahead of playout_position_; afterwards it stands still until the position has
    // passed it, so it doesn't step back.
    playout_timestamp_ += output_size_samples_;
    return;
  }
  const bool noise_counts = dtx_mode_ == kDtxMode && IsComfortNoiseMode(last_mode_);
  playout_position_ = noise_counts ? played_with_noise : played;
  if (IsNewerTimestamp(playout_position_, playout_timestamp_)) {
    playout_timestamp_ = playout_position_;
  }
}

int JitterBufferImpl::GetDecision(Step* step) {
  // Waiting times count steps of 10 ms; ExtractPackets multiplies them by 10 to get milliseconds.
  packet_buffer_.IncrementWaitingTimes(1);
  lbr_stream_.IncrementWaitingTimes(1);
  stats_.IncreaseCounter(output_size_samples_, fs_hz_);

  StreamState& state = decision_logic_->state;
  const uint32_t end_timestamp = sync_buffer_->end_timestamp();
  // After a change of codec the end timestamp still belongs to the old stream and says nothing
  // about which new packets are old. StartOver aligns it first.
  if (!new_codec_) {
    packet_buffer_.DiscardOldPackets(end_timestamp);
    lbr_stream_.DiscardOldPackets(end_timestamp);
  }
  // Done before the headers are looked up, because the inserted copy may become the next packet.
  InsertDueLbrPacket(end_timestamp + state.generated_noise_samples);

  const RTPHeader* newest = packet_buffer_.NewestRtpHeader();
  state.speech_buffered = newest && !decoder_database_.IsComfortNoise(newest->payloadType);
  const RTPHeader* header = packet_buffer_.NextRtpHeader();
  // The distance from the end of the noise to the next packet, or -1 without one. With end 10000,
  // 160 samples of noise and a packet at 10480, it is 320.
  expand_->set_next_packet_distance(
      header ? TimestampDifference(header->timestamp, end_timestamp + state.generated_noise_samples)
             : -1);
  if (header && dtx_mode_ == kDtxMode) {
    const bool zelk_without_cng = decoder_database_.IsZelk(header->payloadType) &&
                                  current_cng_rtp_payload_type_ == kNoPayloadType;
    state.dtx_stream_state = zelk_without_cng ? kDtxZelkWithoutCng : kDtxOn;
  }
  if (!new_codec_ && (state.cng_state == kCngRfc3389On || last_mode_ == kModeRfc3389Cng)) {
    DiscardPastComfortNoise();
    // Looked up again, as the packet that header pointed to may just have been discarded.
    header = packet_buffer_.NextRtpHeader();
  }

  const int samples_left = sync_buffer_->UnplayedLength() - expand_->overlap_length();
  if (last_mode_ == kModeAccelerateSuccess || last_mode_ == kModeAccelerateLowEnergy ||
      last_mode_ == kModePreemptiveExpandSuccess || last_mode_ == kModePreemptiveExpandLowEnergy) {
    // TakePackets stored the samples on hand before the stretch; taking off the block played and
    // what is left gives the number removed. From 1440, with 480 played and 760 left, 200 were
    // removed. After a preemptive expansion the result is negative.
    state.sample_memory -= output_size_samples_ + samples_left;
  }
  step->play_dtmf =
      dtmf_buffer_.EventAt(end_timestamp + state.generated_noise_samples, &step->dtmf_event);
  state.playout_position = playout_position_;
  if (IsComfortNoiseMode(last_mode_)) CorrectLevelDuringComfortNoise(header);

  const Situation now = {end_timestamp, samples_left, decoder_frame_length_,
                         header,        last_mode_,   step->play_dtmf};
  const Operations operation = decision_logic_->GetDecision(now, &reset_decoder_);
  stats_.MarkTick(operation);
  last_operation_ = operation;

  // While there is enough decoded audio, only operations that need a joint take packets.
  if (samples_left >= output_size_samples_ && operation != kMerge && operation != kAccelerate &&
      operation != kPreemptiveExpand) {
    step->operation = kNormal;
    return kNoError;
  }
  decision_logic_->ExpandDecision(operation);

  step->operation = operation;
  if (new_codec_ || operation == kUndefined) {
    const int error = StartOver(header, step);
    if (error != kNoError) return error;
  }
  return TakePackets(header, samples_left, step);
}

// A copy at a low bit rate takes the place of a packet that is due and missing.
void JitterBufferImpl::InsertDueLbrPacket(uint32_t due_timestamp) {
  const RTPHeader* copy = lbr_stream_.NextRtpHeader();
  const RTPHeader* header = packet_buffer_.NextRtpHeader();
  // The copy must start exactly where sound is due, and the main stream must have nothing that
  // early. With sound due at 10160 and the next main packet at 10320, a copy stamped 10160 goes
  // in.
  if (copy && copy->timestamp == due_timestamp &&
      (!header || TimestampDifference(header->timestamp, due_timestamp) > 0)) {
    packet_buffer_.InsertPacket(lbr_stream_.GetNextPacket(nullptr));
  }
}

void JitterBufferImpl::DiscardPastComfortNoise() {
  const uint32_t end_timestamp = sync_buffer_->end_timestamp();
  const int generated_noise = decision_logic_->state.generated_noise_samples;
  while (const RTPHeader* header = packet_buffer_.NextRtpHeader()) {
    // Stops at the first packet that isn't comfort noise or that still lies ahead. With end 10000
    // and 480 samples of noise, a noise packet at 10320 is dropped and one at 10480 stays. The
    // first comparison also drops a packet at the end timestamp itself when no noise was
    // generated.
    if (!decoder_database_.IsComfortNoise(header->payloadType) ||
        (TimestampDifference(header->timestamp, end_timestamp) > 0 &&
         TimestampDifference(header->timestamp, end_timestamp + generated_noise) >= 0)) {
      return;
    }
    packet_buffer_.DiscardNextPacket();
    packet_buffer_.DiscardOldPackets(end_timestamp);
  }
}

// Nobody hears it when a pause becomes a little longer or shorter, so the delay is mended there.
void JitterBufferImpl::CorrectLevelDuringComfortNoise(const RTPHeader* header) {
  StreamState& state = decision_logic_->state;
  // After a stall of playout the buffer may hold a second of noise packets. Without this the words
  // after the pause would come as late.
  const int noise_packets = state.speech_buffered ? 0 : packet_buffer_.NumPacketsInBuffer();
  // Levels are in packets, in Q8. With a target of 512, or two packets, five noise packets are
  // tolerated and the sixth makes the timeline skip one frame in every step until enough are gone.
  if (noise_packets * 256 > delay_manager_.TargetLevel() + 3 * 256) {
    state.generated_noise_samples += decoder_frame_length_;
    return;
  }
  int lower_limit;
  int higher_limit;
  delay_manager_.BufferLimits(&lower_limit, &higher_limit);
  const int level = buffer_level_filter_.filtered_current_level();
  const int missing = delay_manager_.TargetLevel() - level;
  if (!cng_level_corrected_ && level < lower_limit) {
    // Setting the noise count back makes the pause longer, so that packets can gather. With target
    // 1536, lower limit 768 and level 512, the smaller value is 512, which gives 2 packets. The
    // filtered level is raised by as much at once, as if they were there already.
    const int packets = std::min(missing, lower_limit - level + 256) / 256;
    state.generated_noise_samples -= packets * decoder_frame_length_;
    buffer_level_filter_.AddToFilteredLevel(packets * 256);
    cng_level_corrected_ = true;
  } else if (missing < -3 * 256) {
    const uint32_t limit = sync_buffer_->end_timestamp() + state.generated_noise_samples +
                           decoder_frame_length_ + output_size_samples_;
    // Skips a frame of noise only if the next packet lies beyond the frame and the block after it;
    // otherwise the skip could run past that packet. Unlike the lengthening above, this may happen
    // in step after step.
    if (!header || TimestampDifference(header->timestamp, limit) > 0) {
      state.generated_noise_samples += decoder_frame_length_;
      buffer_level_filter_.AddToFilteredLevel(-256);
    }
  }
}

// Begins a stream at the next packet or, without one, at the tone that is due. The end timestamp
// jumps there, and what was learned about level and delay is reset, since it belonged to the old
// stream.
int JitterBufferImpl::StartOver(const RTPHeader* header, Step* step) {
  if (header) {
    timestamp_ = header->timestamp;
    step->operation = decoder_database_.IsComfortNoise(header->payloadType) ? kRfc3389Cng : kNormal;
  } else if (step->play_dtmf) {
    timestamp_ = step->dtmf_event.timestamp;
  } else {
    ENGINE_LOG(kLogError) << "OrvanRTC::JitterBufferImpl::GetDecision: "
                             "Packet missing where it shouldn't.";
    // Leaves before new_codec_ is cleared, so a pending start is tried again in the next step.
    return -1;
  }
  sync_buffer_->AdvanceEndTimestamp(timestamp_ - sync_buffer_->end_timestamp());
  new_codec_ = false;
  decision_logic_->SoftReset();
  buffer_level_filter_.Reset();
  delay_manager_.Reset();
  delay_manager_.set_streaming_mode(decision_logic_->playout_mode() == kPlayoutStreaming);
  stats_.ResetMcu();
  return kNoError;
}

// Settles how many samples the operation needs, and takes that many packets out.
int JitterBufferImpl::TakePackets(const RTPHeader* header, int samples_left, Step* step) {
  StreamState& state = decision_logic_->state;
  // With fs_mult_ 6, that is at 48 kHz, these are 480, 960 and 1440 samples.
  const int samples_10_ms = 80 * fs_mult_;
  const int samples_20_ms = 160 * fs_mult_;
  const int samples_30_ms = 240 * fs_mult_;
  const bool short_frames = decoder_frame_length_ < samples_30_ms;
  // Keeps the number of samples before the stretch, from which the next GetDecision works out how
  // many were removed or added.
  const auto stretch_samples = [&state](int samples) {
    state.sample_memory = samples;
    state.prev_time_scale = true;
  };

  int required_samples = output_size_samples_;
  switch (step->operation) {
    case kMerge:
      // A merge may need more than one block of new sound to find its joint.
      required_samples = std::max(merge_->FutureSamplesNeeded(), output_size_samples_);
      break;
    case kExpand:
    case kRfc3389CngNoPacket:
    case kCodecInternalCng:
      timestamp_ = sync_buffer_->end_timestamp();
      return kNoError;
    case kAccelerate:
      // With 30 ms of decoded audio on hand, the stretch needs no packet. With 10 ms and long
      // frames, normal playout goes on without decoding another frame.
      if (samples_left >= samples_30_ms) {
        stretch_samples(samples_left);
        return kNoError;
      }
      if (samples_left >= samples_10_ms && !short_frames) {
        step->operation = kNormal;
        return kNoError;
      }
      // Two frames now leave enough for the next decision to need one only.
      if (samples_left < samples_20_ms && short_frames) {
        step->operation = kNormal;
        required_samples = 2 * output_size_samples_;
      }
      break;
    case kPreemptiveExpand:
      // With long frames, expansion goes ahead on as little as 10 ms, where acceleration gives way
      // to normal playout.
      if (samples_left >= samples_30_ms || (samples_left >= samples_10_ms && !short_frames)) {
        stretch_samples(samples_left);
        return kNoError;
      }
      if (samples_left < samples_20_ms && short_frames) required_samples = 2 * output_size_samples_;
      break;
    case kDtmf:
      if (state.generated_noise_samples > 0 && last_mode_ != kModeDtmf) {
        // The noise played before the tone becomes part of the timeline. The count is then set to
        // zero, or the same noise would be counted twice.
        sync_buffer_->AdvanceEndTimestamp(state.generated_noise_samples);
      }
      timestamp_ = sync_buffer_->end_timestamp();
      state.generated_noise_samples = 0;
      return kNoError;
    default:
      break;
  }

  int extracted_samples = 0;
  // Depends on the order of the enum: only operations with a value below kAlternativePlc take
  // packets.
  if (header && step->operation < kAlternativePlc) {
    // The end jumps to the next packet, so that its samples get its own timestamps. The gap counts
    // as lost sound only outside comfort noise, where it would just be the pause; hence cng_state
    // is read before it is cleared.
    const int32_t leap = TimestampDifference(header->timestamp, sync_buffer_->end_timestamp());
    sync_buffer_->AdvanceEndTimestamp(leap);
    if (state.cng_state == kCngOff) stats_.LostSamples(leap);
    if (step->operation != kRfc3389Cng) state.cng_state = kCngOff;
    state.generated_noise_samples = 0;
    extracted_samples = ExtractPackets(required_samples, &step->packets);
    if (extracted_samples < 0) {
      ENGINE_LOG(kLogWarning) << "OrvanRTC::JitterBufferImpl::GetDecision: "
                                 "Failed to extract packets from buffer.";
      return kPacketBufferCorruption;
    }
  }
  if (step->operation == kAccelerate || step->operation == kPreemptiveExpand) {
    const int samples = samples_left + extracted_samples;
    stretch_samples(samples);
    // Acceleration needs 30 ms in all. At 48 kHz, 480 samples left and 480 extracted make 960,
    // less than 1440, so they are played as they are.
    if (step->operation == kAccelerate && samples < samples_30_ms) step->operation = kNormal;
  }
  // ExtractPackets left the timestamp of the last packet it took here; decoding begins at the end
  // of the buffer instead.
  timestamp_ = sync_buffer_->end_timestamp();
  return kNoError;
}

int JitterBufferImpl::ExtractPackets(int required_samples, PacketList* packets) {
  const RTPHeader* header = packet_buffer_.NextRtpHeader();
  if (!header) return -1;
  // A copy, because GetNextPacket takes the packet out of the buffer and its header can't be
  // relied on afterwards.
  const RTPHeader first = *header;
  packets_elsewhere_ = 0;
  decoded_sequence_number_ = first.sequenceNumber;
  decoded_packet_timestamp_ = first.timestamp;
  uint16_t previous_number = first.sequenceNumber;
  int extracted_samples = 0;
  bool next_available = true;
  while (next_available && extracted_samples < required_samples) {
    timestamp_ = header->timestamp;
    int discard_count = 0;
    std::unique_ptr<Packet> packet = packet_buffer_.GetNextPacket(&discard_count);
    stats_.PacketsDiscarded(discard_count);
    stats_.StoreWaitingTime(packet->waiting_time * 10);
    const uint16_t number = packet->header.sequenceNumber;
    if (dtx_mode_ == kDtxMode) stats_.RecordPacket(number, packet->header.timestamp);
    if (first_extracted_sequence_ < 0) first_extracted_sequence_ = number;
    last_extracted_sequence_ = number;

    // Assigned, not added up: the span from the start of the first packet to the end of this one.
    // A first packet at 10000 and a second at 10960 lasting 960 give 1920.
    extracted_samples =
        TimestampDifference(packet->header.timestamp, first.timestamp) + PacketDuration(*packet);
    packets->push_back(std::move(packet));

    // Only packets that follow without a gap are decoded together.
    header = packet_buffer_.NextRtpHeader();
    next_available = false;
    if (header && header->payloadType == first.payloadType) {
      // The 16-bit difference survives the wrap: 65535 followed by 0 gives 1. A packet with an
      // unchanged number is accepted if it starts one decoder frame after the first.
      const uint16_t step = header->sequenceNumber - previous_number;
      next_available =
          step == 1 || (step == 0 && TimestampDifference(header->timestamp, first.timestamp) ==
                                         decoder_frame_length_);
      previous_number = header->sequenceNumber;
    }
  }
  return extracted_samples;
}

// Settles how far ExtractPackets has got, so it gives an estimate even when there is no decoder or
// the decoder can't tell.
int JitterBufferImpl::PacketDuration(const Packet& packet) {
  if (packet.sync_packet) return decoder_frame_length_;
  AudioDecoder* decoder = decoder_database_.GetDecoder(packet.header.payloadType);
  if (!decoder) {
    trace_.Warning("Could not find a decoder for a packet about to be extracted, pl %d",
                   packet.header.payloadType);
    return decoder_frame_length_;
  }
  const int duration = DecoderDuration(decoder, packet);
  // A stream of tiny frames must not make a step decode hundreds of packets.
  return duration > 0 ? duration : std::max(decoder_frame_length_, output_size_samples_);
}

// Samples per channel, or nothing above 0 when the decoder can't tell.
int JitterBufferImpl::DecoderDuration(AudioDecoder* decoder, const Packet& packet) {
  const uint8_t* payload = packet.payload.get();
  return packet.primary ? decoder->PacketDuration(payload, packet.payload_length)
                        : decoder->RedundantDuration(payload, packet.payload_length);
}

}  // namespace OrvanRTC
