// What the operations do: each fills the algorithm buffer, which then joins the sync buffer.
#include <algorithm>
#include <utility>

#include "modules/audio_coding/jitter_buffer/jitter_buffer_impl.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

// The modes for low energy and for failure follow the one for success.
Modes StretchMode(TimeStretch::ReturnCodes result, Modes success) {
  const int offset = result == TimeStretch::kError ? TimeStretch::kNoStretch : result;
  return static_cast<Modes>(success + offset);
}

}  // namespace

int JitterBufferImpl::Operate(Step* step) {
  int error = kNoError;
  switch (step->operation) {
    case kNormal:
      DoNormal(*step);
      break;
    case kMerge:
      DoMerge(*step);
      break;
    case kExpand:
      DoExpand();
      break;
    case kAccelerate:
      error = DoAccelerate(*step);
      break;
    case kPreemptiveExpand:
      error = DoPreemptiveExpand(*step);
      break;
    case kRfc3389Cng:
    case kRfc3389CngNoPacket:
      error = DoRfc3389Cng(&step->packets);
      break;
    case kCodecInternalCng:
      DoCodecInternalCng();
      break;
    case kDtmf:
      error = DoDtmf(step);
      break;
    case kAlternativePlc:
      DoAlternativePlc(/*increase_timestamp=*/false);
      break;
    case kAlternativePlcIncreaseTimestamp:
      DoAlternativePlc(/*increase_timestamp=*/true);
      break;
    case kAudioRepetitionIncreaseTimestamp:
      sync_buffer_->AdvanceEndTimestamp(output_size_samples_);
      [[fallthrough]];
    case kAudioRepetition:
      algorithm_buffer_->AppendFrom(*sync_buffer_, sync_buffer_->Size() - output_size_samples_);
      expand_->Reset();
      break;
    case kUndefined:
      trace_.Error("Invalid operation kUndefined.");
      algorithm_buffer_->FillZeros(output_size_samples_);
      last_mode_ = kModeError;
      return kInvalidOperation;
  }
  if (!step->play_dtmf) dtmf_tone_generator_.Reset();
  return error;
}

void JitterBufferImpl::DoNormal(const Step& step) {
  normal_->Process(decoded_buffer_.data(), step.decoded_length, last_mode_,
                   mute_factor_array_.data(), algorithm_buffer_.get());
  const bool noise_goes_on = last_mode_ == kModeCodecInternalCng && step.decoded_length == 0;
  if (step.speech_type == AudioDecoder::kComfortNoise || noise_goes_on) {
    last_mode_ = kModeCodecInternalCng;
  } else if (step.decoded_length != 0) {
    last_mode_ = kModeNormal;
  }
}

void JitterBufferImpl::DoMerge(const Step& step) {
  const int merged = merge_->Process(decoded_buffer_.data(), step.decoded_length,
                                     mute_factor_array_.data(), algorithm_buffer_.get());
  CountExpandedSamples(merged - step.decoded_length / sync_buffer_->Channels());
  last_mode_ = step.speech_type == AudioDecoder::kComfortNoise ? kModeCodecInternalCng : kModeMerge;
  expand_->Reset();
}

void JitterBufferImpl::DoExpand() {
  const int overlap_length = expand_->overlap_length();
  while (sync_buffer_->UnplayedLength() - overlap_length < output_size_samples_) {
    algorithm_buffer_->Clear();
    expand_->Process(algorithm_buffer_.get());
    const int samples = algorithm_buffer_->Size();
    local_cng_.AddNoise(samples, overlap_length, algorithm_buffer_.get(), sync_buffer_.get());
    CountExpandedSamples(samples);
    last_mode_ = kModeExpand;
    sync_buffer_->PushBack(*algorithm_buffer_);
  }
  algorithm_buffer_->Clear();
}

void JitterBufferImpl::CountExpandedSamples(int samples) {
  if (expand_->MuteFactor(0) != 0) {
    stats_.ExpandedVoiceSamples(samples);
  } else {
    stats_.ExpandedNoiseSamples(samples);
  }
}

// Time stretching needs 30 ms; what the decoded audio lacks comes from the end of the sync buffer.
// Returns the borrowed samples per channel.
int JitterBufferImpl::BorrowFromSyncBuffer(int* decoded_length) {
  const int channels = sync_buffer_->Channels();
  const int required = 240 * fs_mult_;
  const int borrowed = std::max(required - *decoded_length / channels, 0);
  if (borrowed > 0) {
    const auto decoded = decoded_buffer_.begin();
    std::copy_backward(decoded, decoded + *decoded_length, decoded + required * channels);
    sync_buffer_->ReadInterleavedTail(borrowed, decoded_buffer_.data());
    *decoded_length = required * channels;
  }
  return borrowed;
}

void JitterBufferImpl::ReturnToSyncBuffer(int borrowed) {
  if (borrowed == 0) return;
  const int position = sync_buffer_->Size() - borrowed;
  const int available = std::min(algorithm_buffer_->Size(), borrowed);
  sync_buffer_->ReplaceAt(*algorithm_buffer_, available, position);
  // Less came back than was borrowed: the end moves up.
  if (available < borrowed) sync_buffer_->PrependZeros(borrowed - available);
  algorithm_buffer_->PopFront(available);
}

int JitterBufferImpl::DoAccelerate(const Step& step) {
  const int channels = sync_buffer_->Channels();
  normal_->ContinueRamp(decoded_buffer_.data(), step.decoded_length, channels,
                        mute_factor_array_.data());
  const int decoded_samples = step.decoded_length / channels;
  int error = kNoError;
  if (vad_.activity_class() == PostDecodeVad::kNoSpeech &&
      decoded_samples >= decoder_frame_length_) {
    // Nobody speaks: only as much stays as the playout needs now.
    const int needed =
        output_size_samples_ - sync_buffer_->UnplayedLength() + expand_->overlap_length();
    const int kept = std::min(decoded_samples, std::max(20 * fs_mult_, needed));
    scratch_->Clear();
    scratch_->AppendInterleaved(decoded_buffer_.data() + (decoded_samples - kept) * channels,
                                kept * channels);
    algorithm_buffer_->AppendInterleaved(decoded_buffer_.data(), kept * channels);
    algorithm_buffer_->CrossFade(*scratch_, kept);
    stats_.AcceleratedSamples(decoded_samples - kept);
    last_mode_ = kModeAccelerateLowEnergy;
  } else {
    int length = step.decoded_length;
    const int borrowed = BorrowFromSyncBuffer(&length);
    accelerate_->SetCorrelationThreshold(14746);
    int removed = 0;
    const auto result =
        accelerate_->Process(decoded_buffer_.data(), length, algorithm_buffer_.get(), &removed);
    last_mode_ = StretchMode(result, kModeAccelerateSuccess);
    if (result == TimeStretch::kError) error = kAccelerateError;
    stats_.AcceleratedSamples(removed);
    ReturnToSyncBuffer(borrowed);
  }
  if (step.speech_type == AudioDecoder::kComfortNoise) last_mode_ = kModeCodecInternalCng;
  expand_->Reset();
  return error;
}

int JitterBufferImpl::DoPreemptiveExpand(const Step& step) {
  normal_->ContinueRamp(decoded_buffer_.data(), step.decoded_length, sync_buffer_->Channels(),
                        mute_factor_array_.data());
  int error = kNoError;
  if (InsertComfortNoise(step.decoded_length)) {
    last_mode_ = kModePreemptiveExpandLowEnergy;
  } else {
    int length = step.decoded_length;
    const int unplayed = sync_buffer_->UnplayedLength();
    const int borrowed = BorrowFromSyncBuffer(&length);
    const int already_played = std::max(0, borrowed - unplayed);
    int added = 0;
    const auto result = preemptive_expand_->Process(decoded_buffer_.data(), length, already_played,
                                                    algorithm_buffer_.get(), &added);
    last_mode_ = StretchMode(result, kModePreemptiveExpandSuccess);
    if (result == TimeStretch::kError) error = kPreemptiveExpandError;
    stats_.PreemptiveExpandedSamples(added);
    ReturnToSyncBuffer(borrowed);
  }
  if (step.speech_type == AudioDecoder::kComfortNoise) last_mode_ = kModeCodecInternalCng;
  expand_->Reset();
  return error;
}

// Packets that the buffer lacks to its target level.
int JitterBufferImpl::MissingPackets() const {
  int lower_limit;
  int higher_limit;
  delay_manager_.BufferLimits(&lower_limit, &higher_limit);
  const int level = buffer_level_filter_.filtered_current_level();
  return std::max(std::min(delay_manager_.TargetLevel() - level, lower_limit - level + 256), 0) /
         256;
}

// In a pause the delay grows by whole frames of noise in front of the decoded audio. False when
// that is not possible.
bool JitterBufferImpl::InsertComfortNoise(int decoded_length) {
  const int missing_packets = MissingPackets();
  if (vad_.activity_class() == PostDecodeVad::kNormalSpeech || missing_packets <= 1 ||
      decoded_length <= 80 || sync_buffer_->Channels() != 1) {
    return false;
  }
  const int fade = std::min(20 * fs_mult_, sync_buffer_->UnplayedLength());
  const int head = std::min(20 * fs_mult_, decoded_length);
  const int blocks =
      (std::min(missing_packets, 2) * decoder_frame_length_ + head) / output_size_samples_;
  local_cng_.Reset();
  for (int block = 0; block < blocks; ++block) {
    if (local_cng_.GenerateNoise(output_size_samples_, fade, algorithm_buffer_.get(),
                                 sync_buffer_.get()) != 0) {
      algorithm_buffer_->Clear();
      return false;
    }
    sync_buffer_->PushBack(*algorithm_buffer_);
    algorithm_buffer_->Clear();
  }
  scratch_->Clear();
  scratch_->AppendInterleaved(decoded_buffer_.data(), head);
  sync_buffer_->CrossFade(*scratch_, head);
  algorithm_buffer_->AppendInterleaved(decoded_buffer_.data() + head, decoded_length - head);
  stats_.PreemptiveExpandedSamples(blocks * output_size_samples_ - head);
  return true;
}

int JitterBufferImpl::DoRfc3389Cng(PacketList* packets) {
  int error = kNoError;
  if (!packets->empty()) {
    std::unique_ptr<Packet> packet = std::move(packets->front());
    packets->clear();
    if (comfort_noise_->UpdateParameters(std::move(packet)) == ComfortNoise::kInternalError) {
      ENGINE_LOG(kLogWarning) << "UpdateParameters failed";
      error = -comfort_noise_->internal_error_code();
    }
  }
  const int overlap_length = expand_->overlap_length();
  if (sync_buffer_->UnplayedLength() < overlap_length) {
    RestoreLookAhead();
    local_cng_.Reset();
  }
  if (error == kNoError) {
    local_cng_.GenerateNoise(output_size_samples_, overlap_length, algorithm_buffer_.get(),
                             sync_buffer_.get());
  } else {
    algorithm_buffer_->FillZeros(output_size_samples_);
  }
  expand_->Reset();
  last_mode_ = kModeRfc3389Cng;
  return error;
}

// Some codecs make their own noise when they are given nothing.
void JitterBufferImpl::DoCodecInternalCng() {
  int length = 0;
  if (AudioDecoder* decoder = decoder_database_.GetActiveDecoder()) {
    AudioDecoder::SpeechType speech_type;
    const uint8_t nothing = 0;
    length = std::max(decoder->Decode(&nothing, 0, decoded_buffer_.data(), &speech_type), 0);
    length -= length % sync_buffer_->Channels();
  }
  normal_->Process(decoded_buffer_.data(), length, last_mode_, mute_factor_array_.data(),
                   algorithm_buffer_.get());
  last_mode_ = kModeCodecInternalCng;
  expand_->Reset();
}

int JitterBufferImpl::DoDtmf(Step* step) {
  int result = 0;
  if (!dtmf_tone_generator_.initialized()) {
    result = dtmf_tone_generator_.Init(fs_hz_, step->dtmf_event.event_no, step->dtmf_event.volume);
  }
  if (result == 0) {
    result = dtmf_tone_generator_.Generate(output_size_samples_, algorithm_buffer_.get());
  }
  // Time goes on without a tone as well, or the event would never end.
  if (result < 0) algorithm_buffer_->FillZeros(output_size_samples_);
  sync_buffer_->AdvanceEndTimestamp(output_size_samples_);
  expand_->Reset();
  last_mode_ = kModeDtmf;
  step->play_dtmf = false;
  return std::min(result, 0);
}

void JitterBufferImpl::DoAlternativePlc(bool increase_timestamp) {
  AudioDecoder* decoder = decoder_database_.GetActiveDecoder();
  int samples = output_size_samples_;
  if (decoder && decoder->HasPlc()) {
    const int channels = sync_buffer_->Channels();
    samples = std::max(decoder->DecodePlc(1, decoded_buffer_.data()), 0) / channels;
    algorithm_buffer_->AppendInterleaved(decoded_buffer_.data(), samples * channels);
  } else {
    algorithm_buffer_->FillZeros(samples);
    stats_.AddZeros(samples);
  }
  if (increase_timestamp) sync_buffer_->AdvanceEndTimestamp(samples);
  expand_->Reset();
}

// Plays a tone over the audio that is just leaving.
int JitterBufferImpl::DtmfOverdub(const DtmfEvent& event, int16_t* output) {
  const int tone_ahead = sync_buffer_->dtmf_index() - sync_buffer_->next_index();
  const int start = std::clamp(tone_ahead, 0, output_size_samples_);
  const int length = output_size_samples_ - start;
  int result = 0;
  if (!dtmf_tone_generator_.initialized()) {
    result = dtmf_tone_generator_.Init(fs_hz_, event.event_no, event.volume);
  }
  scratch_->Clear();
  if (result == 0) result = dtmf_tone_generator_.Generate(length, scratch_.get());
  if (result < 0) return result;
  scratch_->ReadInterleaved(length, output + start * scratch_->Channels());
  return kNoError;
}

}  // namespace OrvanRTC
