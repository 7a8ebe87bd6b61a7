// Choosing, mixing and limiting.
#include "modules/audio_conference_mixer/audio_conference_mixer_impl.h"

#include <algorithm>

#include "engine_profile/engine_profile.h"
#include "modules/audio_conference_mixer/frame_mixing.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

// Matches the length of a frame: Process counts frequency_ / 100 samples per channel, which is 10
// ms.
constexpr int32_t kProcessPeriodMs = 10;
constexpr int32_t kLevelScale = 28;  // turns levels of 0..9 into 0..252

// Rates that only some codecs have are mixed at the next common one.
int32_t CommonFrequency(int32_t hz) {
  // 12000 becomes 16000 and 24000 becomes 32000. Other values pass unchanged, -1 and unsupported
  // ones included, so callers check the result.
  if (hz == 12000) return 16000;
  return hz == 24000 ? 32000 : hz;
}

}  // namespace

std::unique_ptr<AudioConferenceMixer> AudioConferenceMixer::Create(int32_t id) {
  auto mixer = std::make_unique<AudioConferenceMixerImpl>(id);
  return mixer->Init() ? std::move(mixer) : nullptr;
}

bool AudioConferenceMixerImpl::Init() {
  limiter_.reset(AudioProcessing::Create(trace_.id()));
  if (!limiter_) return false;
  // It limits, and has no microphone to turn up or keyboard to silence.
  limiter_->set_use_adaptive_gain(false);
  limiter_->set_transient_suppression(false);
  // The gain is fixed at 0 dB, so only the limiter acts, at 7 dB below full scale. Doubling the
  // frame afterwards adds about 6 dB, which leaves roughly 1 dB of headroom. One refused setting
  // makes Init fail, and Create then returns null.
  GainControl* gain_control = limiter_->gain_control();
  return gain_control->set_mode(GainControl::kFixedDigital) == 0 &&
         gain_control->set_target_level_dbfs(7) == 0 &&
         gain_control->set_compression_gain_db(0) == 0 && gain_control->enable_limiter(true) == 0 &&
         gain_control->Enable(true) == 0;
}

int32_t AudioConferenceMixerImpl::ChangeId(int32_t id) {
  trace_ = Tracer(kModuleAudioEngine, id);
  return 0;
}

int32_t AudioConferenceMixerImpl::TimeUntilNextProcess() {
  std::lock_guard<std::mutex> guard(lock_);
  // With the last run at 1000 ms, a call at 1004 gives 6, and one at 1013 gives -3, which is
  // raised to 0. A negative last_process_ms_ means that Process has not run yet, so it is due at
  // once.
  const int64_t due_ms = last_process_ms_ + kProcessPeriodMs - TickTime::NowMs();
  return last_process_ms_ < 0 ? 0 : static_cast<int32_t>(std::max<int64_t>(due_ms, 0));
}

AudioConferenceMixerImpl::Participant* AudioConferenceMixerImpl::Find(uint32_t uid) const {
  for (const auto& participant : participants_) {
    if (participant->uid == uid) return participant.get();
  }
  return nullptr;
}

int32_t AudioConferenceMixerImpl::AddParticipantFrame(uint32_t uid, const AudioFrame& frame) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* participant = Find(uid);
  if (!participant) {
    participant = participants_.emplace_back(std::make_unique<Participant>()).get();
    participant->uid = uid;
  }
  // The frame is copied, so the caller can reuse its own. A second frame before the next Process
  // replaces the first; there is no queue.
  participant->frame.CopyFrom(frame);
  participant->has_new_frame = true;
  return 0;
}

int32_t AudioConferenceMixerImpl::RemoveParticipant(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  // Candidates point at participants, but Process empties its lists before it releases the lock,
  // so none of them still refers to what is erased here. An unknown uid is no error.
  std::erase_if(participants_, [uid](const auto& participant) { return participant->uid == uid; });
  return 0;
}

int32_t AudioConferenceMixerImpl::SetAnonymousMixabilityStatus(uint32_t uid, bool anonymous) {
  std::lock_guard<std::mutex> guard(lock_);
  Participant* participant = Find(uid);
  if (!participant || participant->is_anonymous == anonymous) {
    trace_.Warning(anonymous ? "participant must be registered before turning it into anonymous"
                             : "unable to remove participant from anonymous list");
    return -1;
  }
  participant->is_anonymous = anonymous;
  return 0;
}

bool AudioConferenceMixerImpl::AnonymousMixabilityStatus(uint32_t uid) const {
  std::lock_guard<std::mutex> guard(lock_);
  const Participant* participant = Find(uid);
  return participant && participant->is_anonymous;
}

int32_t AudioConferenceMixerImpl::GetMixedFrame(AudioFrame* frame) const {
  std::lock_guard<std::mutex> guard(lock_);
  frame->CopyFrom(mixed_);
  return 0;
}

int32_t AudioConferenceMixerImpl::SetMinimumMixingFrequency(int32_t hz) {
  // Converted before the check, so 12000 is stored as 16000. 48000 is refused as a minimum, though
  // ChooseFrequency accepts it when a participant's frame has it.
  const int32_t frequency = CommonFrequency(hz);
  if (frequency != -1 && frequency != 8000 && frequency != 16000 && frequency != 32000) {
    trace_.Error("SetMinimumMixingFrequency incorrect frequency: %i", hz);
    return -1;
  }
  std::lock_guard<std::mutex> guard(lock_);
  minimum_frequency_ = frequency;
  return 0;
}

void AudioConferenceMixerImpl::GetVolumeReport(ParticipantLevel* levels, int32_t* count,
                                               int32_t* total) const {
  std::lock_guard<std::mutex> guard(lock_);
  // The caller's array needs room for kMaxMixedParticipants entries: a report holds only voices
  // from to_mix_, and a participant is in there at most once.
  std::copy_n(report_.begin(), report_count_, levels);
  *count = report_count_;
  *total = report_total_;
}

// Hands out a frame from the pool and makes a new one only when none is free. all_frames_ owns the
// frames, while free_frames_ and the candidates just point at them, so each frame taken has to be
// given back once.
AudioFrame* AudioConferenceMixerImpl::TakeFrame() {
  if (free_frames_.empty()) {
    free_frames_.push_back(all_frames_.emplace_back(std::make_unique<AudioFrame>()).get());
    // With room for every frame that exists, giving frames back does not make the list allocate.
    free_frames_.reserve(all_frames_.size());
  }
  AudioFrame* frame = free_frames_.back();
  free_frames_.pop_back();
  return frame;
}

void AudioConferenceMixerImpl::Return(Candidates* list) {
  for (const Candidate& candidate : *list) free_frames_.push_back(candidate.frame);
  list->clear();
}

// One round under the lock: choose the rate, pick the voices, mix, limit, report, then return the
// frames to the pool. GetMixedFrame copies the result until the next round.
int32_t AudioConferenceMixerImpl::Process() {
  std::lock_guard<std::mutex> guard(lock_);
  last_process_ms_ = TickTime::NowMs();
  if (!ChooseFrequency()) return -1;
  UpdateToMix();
  Mix();
  int32_t result = 0;
  // Mix starts from a sample count of 0, so 0 here means that nobody was mixed. The frame then
  // becomes 10 ms of silence: 160 samples per channel at 16000 Hz.
  if (mixed_.samples_per_channel_ > 0) {
    result = LimitMixedAudio();
  } else {
    mixed_.samples_per_channel_ = frequency_ / 100;
    std::fill_n(mixed_.data_, mixed_.samples_per_channel_ * mixed_.num_channels_, int16_t{0});
  }
  if (reports_volume_) UpdateVolumeReport();
  // This has to come last, since the limiter step counts the voices in these lists and the volume
  // report reads their frames.
  for (Candidates* list : {&to_mix_, &ramp_out_, &anonymous_}) Return(list);
  return result;
}

bool AudioConferenceMixerImpl::ChooseFrequency() {
  // A minimum of -1 loses against 8000, which leaves the choice to the participants. Frames at
  // 8000 and 24000 Hz give 24000, which is then mixed at 32000.
  int32_t frequency = std::max(8000, minimum_frequency_);
  for (const auto& participant : participants_) {
    frequency = std::max(frequency, participant->frame.sample_rate_hz_);
  }
  frequency = CommonFrequency(frequency);
  // On any other rate, such as 44100, Process stops before it takes frames, so the new ones stay
  // marked as new and frequency_ keeps its value.
  if (frequency != 8000 && frequency != 16000 && frequency != 32000 && frequency != 48000) {
    return false;
  }
  frequency_ = frequency;
  return true;
}

// The mix list gets active talkers, then those who fell silent, then silent ones with room to
// spare.
void AudioConferenceMixerImpl::UpdateToMix() {
  for (const auto& participant : participants_) {
    // Whoever delivered nothing since the last round is left out, so an old frame is not mixed
    // twice.
    if (!participant->has_new_frame) continue;
    participant->has_new_frame = false;
    Candidate candidate{participant.get(), TakeFrame(), 0};
    candidate.frame->CopyFrom(participant->frame);
    if (participant->is_anonymous) {
      anonymous_.push_back(candidate);
      continue;
    }
    if (participant->frame.vad_activity_ == AudioFrame::kVoiceUndetermined) {
      trace_.Warning("invalid VAD state from participant");
    }
    if (participant->frame.vad_activity_ == AudioFrame::kVoiceActive) {
      ConsiderActive(candidate);
    } else if (participant->was_mixed) {
      // Silent participants heard in the last round come before new silent ones, which get in only
      // while the three lists together hold fewer than three. With two active and one of these, a
      // new silent one is dropped.
      passive_mixed_.push_back(candidate);
    } else if (active_.size() + passive_mixed_.size() + passive_new_.size() <
               kMaxMixedParticipants) {
      RampIn(candidate.frame);
      passive_new_.push_back(candidate);
    } else {
      free_frames_.push_back(candidate.frame);
    }
  }

  // The order of the lists is the priority. Talkers can still arrive after silent ones were
  // accepted, so the lists may hold more than three together, and the surplus frames go back to
  // the pool.
  for (Candidates* list : {&active_, &passive_mixed_, &passive_new_}) {
    for (const Candidate& candidate : *list) {
      if (to_mix_.size() < kMaxMixedParticipants) {
        to_mix_.push_back(candidate);
      } else {
        free_frames_.push_back(candidate.frame);
      }
    }
    list->clear();
  }
  // Everyone is reset first, also those without a frame, so whoever missed a round fades in on
  // return. Anonymous participants count as mixed and need no fade when they become ordinary ones.
  for (const auto& participant : participants_) participant->was_mixed = participant->is_anonymous;
  for (const Candidate& candidate : to_mix_) candidate.participant->was_mixed = true;
}

void AudioConferenceMixerImpl::ConsiderActive(Candidate candidate) {
  if (!candidate.participant->was_mixed) RampIn(candidate.frame);
  // Measured after the fade-in, so a newcomer competes with the energy of the faded frame.
  candidate.energy = Energy(*candidate.frame);
  if (active_.size() < kMaxMixedParticipants) {
    active_.insert(active_.begin(), candidate);
    return;
  }
  // With the three places taken, the quietest talker is compared with the new one. For energies
  // 50, 20, 70 and a newcomer at 30, the 20 is swapped out. At equal energy the one already listed
  // stays.
  auto quietest =
      std::min_element(active_.begin(), active_.end(),
                       [](const Candidate& a, const Candidate& b) { return a.energy < b.energy; });
  // Whoever has to go fades out, if he was heard before.
  if (quietest->energy < candidate.energy) std::swap(*quietest, candidate);
  // After the swap, candidate is whoever lost, the newcomer or the one displaced. One not heard in
  // the last round needs no fade-out, and the frame goes straight back.
  if (candidate.participant->was_mixed) {
    RampOut(candidate.frame);
    ramp_out_.push_back(candidate);
  } else {
    free_frames_.push_back(candidate.frame);
  }
}

void AudioConferenceMixerImpl::Mix() {
  mixed_.id_ = -1;
  mixed_.timestamp_ = timestamp_;
  mixed_.sample_rate_hz_ = frequency_;
  mixed_.samples_per_channel_ = 0;
  mixed_.speech_type_ = AudioFrame::kNormalSpeech;
  mixed_.vad_activity_ = AudioFrame::kVoicePassive;
  mixed_.energy_ = AudioFrame::kEnergyNotComputed;
  mixed_.num_channels_ = 1;
  // The mix takes the largest channel count among all voices, so one stereo frame makes it stereo.
  for (const Candidates* list : {&to_mix_, &ramp_out_, &anonymous_}) {
    for (const Candidate& candidate : *list) {
      mixed_.num_channels_ = std::max(mixed_.num_channels_, candidate.frame->num_channels_);
    }
  }
  timestamp_ += static_cast<uint32_t>(frequency_ / 100);

  if (to_mix_.size() + ramp_out_.size() + anonymous_.size() == 1) {
    // A single voice passes untouched.
    const Candidates& only =
        !to_mix_.empty() ? to_mix_ : (ramp_out_.empty() ? anonymous_ : ramp_out_);
    const AudioFrame& frame = *only.front().frame;
    mixed_.samples_per_channel_ = frame.samples_per_channel_;
    std::copy_n(frame.data_, frame.samples_per_channel_ * frame.num_channels_, mixed_.data_);
    return;
  }
  // Only the chosen voices are weighted against each other. Anonymous and fading ones go in with a
  // gain of 1.
  AddFrames(to_mix_, true);
  AddFrames(anonymous_, false);
  AddFrames(ramp_out_, false);
}

void AudioConferenceMixerImpl::AddFrames(const Candidates& list, bool weighted) {
  if (list.empty()) return;
  // The array is large enough because only to_mix_ is added with weights, and it holds at most
  // three. The anonymous list can be longer, but then gains is not indexed.
  float gains[kMaxMixedParticipants] = {1, 1, 1};
  if (weighted) {
    float weights[kMaxMixedParticipants];
    for (size_t i = 0; i < list.size(); ++i) weights[i] = list[i].frame->mix_weight_;
    ComputeMixGains({weights, list.size()}, {gains, list.size()});
  }
  for (size_t i = 0; i < list.size(); ++i) {
    AddToMix(&mixed_, list[i].frame, weighted ? gains[i] : 1);
  }
}

int32_t AudioConferenceMixerImpl::LimitMixedAudio() {
  const size_t voices = to_mix_.size() + anonymous_.size();
  // With a nonzero value the limiter is skipped, and a mix of several voices is only doubled to
  // undo the halving.
  if (ProfileCpuPower() != 0) {
    if (voices > 1) mixed_ += mixed_;
    return 0;
  }
  GainControl* gain_control = limiter_->gain_control();
  // Read once, so that the gain and the branches below follow the same setting even if
  // Set8kHzMixing is called meanwhile.
  const bool narrow = mixes_at_8khz_;
  if (gain_control->compression_gain_db() != (narrow ? 6 : 0)) {
    gain_control->set_compression_gain_db(narrow ? 6 : 0);
  }
  // Mix copies a lone frame at full scale, so it is halved here to match the doubling after the
  // limiter: a sample of 1000 goes in as 500.
  if (narrow && voices == 1) mixed_ >>= 1;
  if (!narrow && voices < 2) return 0;

  limiter_->set_sample_rate_hz(frequency_);
  limiter_->set_num_channels(mixed_.num_channels_, mixed_.num_channels_);
  const int32_t error = limiter_->ProcessStream(&mixed_);
  // The frames were halved for the limiter's sake.
  mixed_ += mixed_;
  if (error == 0) return 0;
  trace_.Error("Error from AudioProcessing: %d", error);
  return -1;
}

void AudioConferenceMixerImpl::UpdateVolumeReport() {
  report_count_ = 0;
  const int32_t factor = smoothing_;
  for (const auto& participant : participants_) {
    participant->level.ComputeLevel(participant->frame);
    // A weighted average in tenths. With a factor of 5 and a steady level of 9, which scales to
    // 252, the value rises from 0 to 126 and then to 189. A factor of 10 takes the new level
    // alone.
    participant->smoothed_level = ((10 - factor) * participant->smoothed_level +
                                   factor * participant->level.Level() * kLevelScale) /
                                  10;
    // Levels are updated for all participants, so the smoothing goes on while someone is not
    // mixed, but only active voices in to_mix_ enter the report. Anonymous ones do not appear in
    // it.
    for (const Candidate& candidate : to_mix_) {
      if (candidate.participant == participant.get() &&
          candidate.frame->vad_activity_ == AudioFrame::kVoiceActive) {
        report_[static_cast<size_t>(report_count_++)] = {static_cast<int32_t>(participant->uid),
                                                         participant->smoothed_level};
      }
    }
  }
  // The total is measured on the finished mix, after limiting, and is not smoothed.
  mixed_level_.ComputeLevel(mixed_);
  report_total_ = mixed_level_.Level() * kLevelScale;
}

}  // namespace OrvanRTC
