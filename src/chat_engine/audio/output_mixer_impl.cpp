// The mix of one playout block.
#include "chat_engine/audio/output_mixer_impl.h"

#include <algorithm>
#include <cstring>

#include "engine_profile/engine_profile.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kHighestProcessingRate = 32000;
constexpr int32_t kRecapSlots = 512;
constexpr int32_t kBlocksPerPlaceChoice = 1000;

// What the conference mixer knows; other rates take the next one.
int32_t SupportedRate(int32_t rate) {
  for (int32_t supported : {8000, 16000, 32000}) {
    if (rate <= supported) return supported;
  }
  return 48000;
}

void Silence(AudioFrame* frame, int32_t rate, int32_t channels) {
  frame->sample_rate_hz_ = rate;
  frame->samples_per_channel_ = rate / 100;
  frame->num_channels_ = channels;
  std::fill_n(frame->data_, frame->samples_per_channel_ * channels, int16_t{0});
}

}  // namespace

HostObject<AudioFrameObserver>& GetAudioFrameObserver() {
  static HostObject<AudioFrameObserver>& observer = *new HostObject<AudioFrameObserver>;
  return observer;
}

std::unique_ptr<OutputMixer> OutputMixer::Create(int32_t instance_id, AudioProcessing* near_end,
                                                 HostObject<JitterStatisticsCallback>* statistics) {
  Tracer(kModuleAudioEngine, instance_id).Memory("OutputMixer::Create(instanceId=%d)", instance_id);
  auto conference = AudioConferenceMixer::Create(instance_id);
  if (!conference) {
    Tracer(kModuleAudioEngine, instance_id)
        .Error("OutputMixer::Create() unable to allocate memory formixer");
    return nullptr;
  }
  return std::make_unique<OutputMixerImpl>(instance_id, near_end, statistics,
                                           std::move(conference));
}

OutputMixerImpl::OutputMixerImpl(int32_t instance_id, AudioProcessing* near_end,
                                 HostObject<JitterStatisticsCallback>* statistics,
                                 std::unique_ptr<AudioConferenceMixer> conference)
    : trace_(kModuleAudioEngine, instance_id * 65536 + 99),
      near_end_(near_end),
      statistics_(*statistics),
      conference_(std::move(conference)),
      file_(near_end) {
  trace_.Memory("OutputMixer::OutputMixer() - ctor");
  conference_->EnableVolumeReport(false);
}

OutputMixerImpl::~OutputMixerImpl() { trace_.Memory("OutputMixer::~OutputMixer() - dtor"); }

// Takes the players of this block, without those from whom nothing has come for long.
void OutputMixerImpl::TakePlayers() {
  playing_.clear();
  std::lock_guard<std::mutex> guard(lock_);
  for (auto it = players_.begin(); it != players_.end();) {
    if (it->second->IsInactive()) {
      leaving_.push_back(std::move(it->second));
      it = players_.erase(it);
    } else {
      playing_.push_back(it->second);
      ++it;
    }
  }
}

int32_t OutputMixerImpl::MixingRate() {
  if (ProfileUsesExternalAudioDevice()) {
    const int32_t rate = ProfileAudioSampleRate();
    return rate <= 0 ? 48000 : SupportedRate(rate);
  }
  if (GetAudioFrameObserver().IsSet()) return near_end_->sample_rate_hz();
  const int32_t lowest = Settings().band_extension ? 16000 : 8000;
  int32_t rate = 0;
  for (const Player& player : playing_) {
    CodecInst codec;
    if (player->coding().ReceiveCodec(&codec) == 0) rate = std::max({rate, lowest, codec.plfreq});
  }
  return rate == 0 ? 32000 : rate;
}

int32_t OutputMixerImpl::MixPlayout(uint32_t samples_per_channel, uint8_t bytes_per_sample,
                                    uint8_t channels, uint32_t sample_rate_hz, void* samples,
                                    uint32_t& samples_out) {
  samples_out = samples_per_channel;
  TakePlayers();
  for (const Player& player : leaving_) conference_->RemoveParticipant(player->uid());
  leaving_.clear();

  if (playing_.empty()) {
    near_end_->set_render_capture_balance(0);
    Silence(&mixed_, 32000, 1);
    const bool plays_file = file_.Play(&mixed_);
    if (!plays_file) Silence(&mixed_, near_end_->sample_rate_hz(), 1);
    OfferToObserver(&mixed_);
    GiveReference(&mixed_);
    if (!plays_file) {
      memset(samples, 0, size_t{samples_per_channel} * bytes_per_sample);
      return 0;
    }
    return PutOut(samples_per_channel, channels, sample_rate_hz, samples, samples_out);
  }

  const int32_t rate = MixingRate();
  const bool stereo = stereo_;
  if (stereo) {
    MixStereo(rate);
  } else {
    MixMono(rate);
  }
  if (Settings().recap) ReportRecap();
  if (reports_volume_) ReportVolumes();
  AddFile(stereo);
  OfferToObserver(&mixed_);
  TellProcessing();
  if (stereo) {
    SpreadToStereo();
    ChooseStereoPlaces();
  }
  return PutOut(samples_per_channel, channels, sample_rate_hz, samples, samples_out);
}

void OutputMixerImpl::OfferToObserver(AudioFrame* frame) {
  GetAudioFrameObserver().Call(true, [frame](AudioFrameObserver& observer) {
    AudioFrameInfo info{
        0,           frame->samples_per_channel_, 2, frame->num_channels_, frame->sample_rate_hz_,
        frame->data_};
    return observer.OnPlayoutFrame(info);
  });
}

void OutputMixerImpl::Pull(AudioPlayer& player, int32_t rate) {
  work_.sample_rate_hz_ = rate;
  player.GetAudioFrame(&work_);
  work_.id_ = static_cast<int32_t>(player.uid());
  work_.mix_weight_ = player.NoiseWeight();
  GetAudioFrameObserver().Call(true, [this, &player](AudioFrameObserver& observer) {
    AudioFrameInfo info{
        0, work_.samples_per_channel_, 2, work_.num_channels_, work_.sample_rate_hz_, work_.data_};
    return observer.OnUserFrame(player.uid(), info);
  });
}

void OutputMixerImpl::MixMono(int32_t rate) {
  conference_->Set8kHzMixing(rate == 8000);
  for (const Player& player : playing_) {
    Pull(*player, rate);
    conference_->AddParticipantFrame(player->uid(), work_);
  }
  conference_->Process();
  conference_->GetMixedFrame(&mixed_);
}

void OutputMixerImpl::MixStereo(int32_t rate) {
  constexpr float kFarEar = 0.1f;
  Silence(&left_, rate, 1);
  Silence(&right_, rate, 1);
  if (playing_.size() == 1) playing_[0]->place = StereoPlace::kCentre;
  if (playing_.size() == 2) {
    playing_[0]->place = StereoPlace::kLeft;
    playing_[1]->place = StereoPlace::kRight;
  }
  const bool measures = reports_volume_;
  for (const Player& player : playing_) {
    Pull(*player, rate);
    if (measures) conference_->AddParticipantFrame(player->uid(), work_);
    if (work_.num_channels_ == 2) {
      AudioFrameOps::StereoToMonoSamples(work_.data_, work_.samples_per_channel_, work_.data_);
      work_.num_channels_ = 1;
    }
    const StereoPlace place = player->place;
    AudioFrame& near_ear = place == StereoPlace::kRight ? right_ : left_;
    AudioFrame& far_ear = place == StereoPlace::kRight ? left_ : right_;
    near_ear += work_;
    if (place != StereoPlace::kCentre) work_ *= kFarEar;
    far_ear += work_;
  }
  if (measures) conference_->Process();  // for the levels alone
  mixed_.CopyFrom(left_);
  mixed_ += right_;
}

void OutputMixerImpl::AddFile(bool stereo) {
  Silence(&work_, mixed_.sample_rate_hz_, mixed_.num_channels_);
  if (!file_.Play(&work_)) return;
  mixed_ += work_;
  if (!stereo) return;
  left_ += work_;
  right_ += work_;
}

void OutputMixerImpl::SpreadToStereo() {
  mixed_.sample_rate_hz_ = left_.sample_rate_hz_;
  mixed_.samples_per_channel_ = left_.samples_per_channel_;
  mixed_.num_channels_ = 2;
  for (int32_t i = 0; i < left_.samples_per_channel_; ++i) {
    mixed_.data_[2 * i] = left_.data_[i];
    mixed_.data_[2 * i + 1] = right_.data_[i];
  }
}

// Of many users, the three most active ones get places of their own.
void OutputMixerImpl::ChooseStereoPlaces() {
  for (const Player& player : playing_) ++player->activity;
  ++stereo_calls_;
  if (playing_.size() < 3 || stereo_calls_ < kBlocksPerPlaceChoice) return;
  stereo_calls_ = 0;

  AudioPlayer* top[3] = {};  // the most active first; of equals the lower user id
  for (const Player& player : playing_) {
    for (int i = 0; i < 3; ++i) {
      if (top[i] && player->activity <= top[i]->activity) continue;
      std::copy_backward(top + i, top + 2, top + 3);
      top[i] = player.get();
      break;
    }
  }
  // Whoever can keep a place keeps it.
  const auto third = [](StereoPlace a, StereoPlace b) {
    return static_cast<StereoPlace>(3 - static_cast<int>(a) - static_cast<int>(b));
  };
  const StereoPlace a = top[0]->place;
  StereoPlace b = top[1]->place, c = top[2]->place;
  if (a == b && b == c) {
    b = a == StereoPlace::kCentre ? StereoPlace::kLeft : StereoPlace::kCentre;
    c = third(a, b);
  } else if (b == c || a == c) {
    c = third(a, b);
  } else if (a == b) {
    b = third(a, c);
  }
  top[1]->place = b;
  top[2]->place = c;
  for (const Player& player : playing_) player->activity = 0;
}

void OutputMixerImpl::ReportRecap() {
  if (recap_blocks_ < recap_interval_) {
    ++recap_blocks_;
    return;
  }
  recap_blocks_ = 0;
  uint8_t available[kRecapSlots], of_player[kRecapSlots];
  memset(available, 1, sizeof(available));
  int32_t count = 0;
  for (const Player& player : playing_) {
    memset(of_player, 0, sizeof(of_player));
    count = player->coding().RecapAvailability(of_player);
    if (count < 0 || count > kRecapSlots) count = kRecapSlots;
    for (int32_t i = 0; i < count; ++i) available[i] &= of_player[i] != 0;
  }
  statistics_.Tell(
      [&](JitterStatisticsCallback& callback) { callback.OnRecapAvailability(available, count); });
}

void OutputMixerImpl::ReportVolumes() {
  if (volume_blocks_ < volume_interval_) {
    ++volume_blocks_;
    return;
  }
  volume_blocks_ = 0;
  ParticipantLevel levels[kMaxMixedParticipants];
  int32_t count = 0, total = 0;
  conference_->GetVolumeReport(levels, &count, &total);
  if (count < 1) return;
  UserVolume volumes[kMaxMixedParticipants];
  for (int32_t i = 0; i < count; ++i) volumes[i] = {levels[i].uid, levels[i].level};
  statistics_.Tell([&](JitterStatisticsCallback& callback) {
    callback.OnVolumes(volumes, count, total);
    trace_.DebugInfo("Reporting far end speaker total volume : %d", total);
  });
}

void OutputMixerImpl::AnalyzeAtRate(const AudioFrame& played, int32_t rate) {
  if (rate > kHighestProcessingRate ||
      Resample(played.data_, played.samples_per_channel_, 1, played.sample_rate_hz_,
               reference_.data_, kMaxDataSizeSamples, 1, rate, &render_resampler_) < 0) {
    return;
  }
  reference_.sample_rate_hz_ = rate;
  reference_.samples_per_channel_ = rate / 100;
  reference_.num_channels_ = 1;
  reference_.timestamp_ = played.timestamp_;
  near_end_->AnalyzeReverseStream(&reference_);
}

// Recordings and the echo control hear what the speaker plays, whoever made it. Where the sound has
// the echo control's rate it goes there itself, since render compression changes what is played.
void OutputMixerImpl::GiveReference(AudioFrame* played) {
  if (near_end_->is_call_recording() || near_end_->is_far_end_recording()) {
    near_end_->PushFarEndTap(played->data_, played->samples_per_channel_);
  }
  const int32_t rate = near_end_->sample_rate_hz();
  if (played->sample_rate_hz_ == rate && rate <= kHighestProcessingRate) {
    near_end_->AnalyzeReverseStream(played);
  } else {
    AnalyzeAtRate(*played, rate);
  }
}

void OutputMixerImpl::TellProcessing() {
  AudioFrame* played = &mixed_;
  if (mixed_.num_channels_ == 2) {
    work_.CopyFrom(mixed_);
    AudioFrameOps::StereoToMonoSamples(work_.data_, work_.samples_per_channel_, work_.data_);
    work_.num_channels_ = 1;
    played = &work_;
  }
  GiveReference(played);
  if (mixed_.sample_rate_hz_ > kHighestProcessingRate) return;
  near_end_->ApplyRenderGain(&mixed_);
  near_end_->FeedRenderLoudness(&mixed_);
}

int32_t OutputMixerImpl::PutOut(uint32_t samples_per_channel, uint8_t channels, uint32_t rate,
                                void* samples, uint32_t& samples_out) {
  const int result = Resample(mixed_.data_, mixed_.samples_per_channel_, mixed_.num_channels_,
                              mixed_.sample_rate_hz_, static_cast<int16_t*>(samples),
                              static_cast<int>(samples_per_channel * channels), channels,
                              static_cast<int>(rate), &output_resampler_);
  if (result < 0) return -1;
  samples_out = samples_per_channel;
  return 0;
}

}  // namespace OrvanRTC
