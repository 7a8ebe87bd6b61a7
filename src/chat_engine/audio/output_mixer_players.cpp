// The mixer's players: packets in, settings for one user or for all.
#include <algorithm>

#include "chat_engine/audio/output_mixer_impl.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

OutputMixerImpl::PlayerSettings OutputMixerImpl::Settings() {
  std::lock_guard<std::mutex> guard(lock_);
  return settings_;
}

OutputMixerImpl::Player OutputMixerImpl::Find(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto it = players_.find(uid);
  return it == players_.end() ? nullptr : it->second;
}

OutputMixerImpl::Player OutputMixerImpl::FindOrCreate(uint32_t uid) {
  if (Player player = Find(uid)) return player;
  // Made and set up outside the lock, for which the render thread waits; once more if the settings
  // change meanwhile.
  Player player = std::make_shared<AudioPlayer>(uid, &statistics_);
  AudioCodingModule& coding = player->coding();
  for (PlayerSettings settings = Settings();;) {
    coding.SetMaximumPlayoutDelay(settings.maximum_delay_ms);
    coding.SetMinimumPlayoutDelay(settings.minimum_delay_ms);
    coding.SetAudioRouting(settings.routing);
    coding.SetDtxMode(settings.dtx_mode);
    coding.EnableRecap(settings.recap);
    coding.EnableBandwidthExtension(settings.band_extension);

    std::lock_guard<std::mutex> guard(lock_);
    if (settings == settings_) {
      const auto [it, is_new] = players_.emplace(uid, player);
      if (is_new) {
        ++comers_;
        ChoosePlaceOf(player.get());
      }
      return it->second;  // of another thread, if that was faster
    }
    settings = settings_;
  }
}

// Two share left and right, whoever comes later gets a place in turn.
void OutputMixerImpl::ChoosePlaceOf(AudioPlayer* newcomer) {
  const size_t before = players_.size() - 1;
  if (before == 1) {
    for (const auto& [uid, player] : players_) player->place = StereoPlace::kLeft;
    newcomer->place = StereoPlace::kRight;
  }
  if (before > 2) newcomer->place = static_cast<StereoPlace>(before % 3);
}

std::vector<OutputMixerImpl::Player> OutputMixerImpl::AllPlayers() {
  std::vector<Player> all;
  std::lock_guard<std::mutex> guard(lock_);
  for (const auto& [uid, player] : players_) all.push_back(player);
  return all;
}

int32_t OutputMixerImpl::PushPacket(uint32_t uid, const uint8_t* payload, int32_t length,
                                    uint8_t payload_type, uint32_t timestamp,
                                    uint16_t sequence_number, uint8_t noise_score) {
  return FindOrCreate(uid)->PushPacket(payload, length, payload_type, timestamp, sequence_number,
                                       noise_score);
}

void OutputMixerImpl::SetFrameLayout(uint32_t uid, int32_t samples_per_payload, int32_t frames,
                                     int32_t interleave) {
  if (Player player = Find(uid)) player->SetFrameLayout(samples_per_payload, frames, interleave);
}

int32_t OutputMixerImpl::SetAudioRouting(int32_t routing) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    settings_.routing = routing;
  }
  for (const Player& player : AllPlayers()) player->coding().SetAudioRouting(routing);
  return 0;
}

int32_t OutputMixerImpl::SetDtxMode(int32_t mode) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    settings_.dtx_mode = mode;
  }
  for (const Player& player : AllPlayers()) player->coding().SetDtxMode(mode);
  return 0;
}

int32_t OutputMixerImpl::SetPlayoutDelay(uint32_t uid, int32_t delay_ms,
                                         int32_t PlayerSettings::*stored,
                                         int32_t (AudioCodingModule::*set)(int32_t)) {
  if (uid != 0) {
    Player player = Find(uid);
    return player ? (player->coding().*set)(delay_ms) : -1;
  }
  {
    std::lock_guard<std::mutex> guard(lock_);
    settings_.*stored = delay_ms;
  }
  for (const Player& player : AllPlayers()) (player->coding().*set)(delay_ms);
  return 0;
}

int32_t OutputMixerImpl::SetMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  return SetPlayoutDelay(uid, delay_ms, &PlayerSettings::maximum_delay_ms,
                         &AudioCodingModule::SetMaximumPlayoutDelay);
}

int32_t OutputMixerImpl::SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  return SetPlayoutDelay(uid, delay_ms, &PlayerSettings::minimum_delay_ms,
                         &AudioCodingModule::SetMinimumPlayoutDelay);
}

int32_t OutputMixerImpl::SetBweEnable(bool enable) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    settings_.band_extension = enable;
  }
  for (const Player& player : AllPlayers()) player->coding().EnableBandwidthExtension(enable);
  return 0;
}

int32_t OutputMixerImpl::SetRecapFunctionEnable(int32_t interval_ms) {
  const bool enable = interval_ms > 0;
  {
    std::lock_guard<std::mutex> guard(lock_);
    settings_.recap = enable;
  }
  recap_interval_ = std::max(interval_ms / 10, 1);
  if (!enable) return 0;
  for (const Player& player : AllPlayers()) player->coding().EnableRecap(true);
  return 0;
}

int32_t OutputMixerImpl::StartRecapPlaying() {
  if (!Settings().recap) return 0;
  for (const Player& player : AllPlayers()) player->coding().StartRecap();
  return 0;
}

int32_t OutputMixerImpl::StopRecapPlaying() {
  if (!Settings().recap) return 0;
  for (const Player& player : AllPlayers()) player->coding().StopRecap();
  return 0;
}

int32_t OutputMixerImpl::SetExternalJitterInfo(uint32_t uid, int32_t delay_ms, int32_t value) {
  Player player = Find(uid);
  return player ? player->coding().SetExternalJitterInfo(delay_ms, value != 0) : -1;
}

int32_t OutputMixerImpl::SetInitialPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  Player player = Find(uid);
  return player ? player->coding().SetInitialPlayoutDelay(delay_ms) : -1;
}

int32_t OutputMixerImpl::GetPlayoutTimestamp(uint32_t uid, uint32_t* timestamp) {
  Player player = Find(uid);
  return player && player->coding().PlayoutTimestamp(timestamp) != -1 ? 0 : -1;
}

int32_t OutputMixerImpl::GetAverageDelay(uint32_t uid, int32_t* delay_ms) {
  Player player = Find(uid);
  if (!player) return -1;
  *delay_ms = player->average_delay_ms();
  return 0;
}

int32_t OutputMixerImpl::GetLastPacketTime(uint32_t uid, int64_t* time_ms) {
  Player player = Find(uid);
  if (!player) return -1;
  *time_ms = player->last_packet_ms();
  return 0;
}

int32_t OutputMixerImpl::EnableStereoPlayout(bool enable) {
  stereo_ = enable;
  return 0;
}

int32_t OutputMixerImpl::SetVolumeReportEnable(int32_t interval_ms, int32_t smoothing) {
  reports_volume_ = interval_ms > 0;
  conference_->EnableVolumeReport(interval_ms > 0);
  conference_->SetVolumeReportSmoothing(smoothing);
  volume_interval_ = std::max(interval_ms / 10, 1);
  return 0;
}

int32_t OutputMixerImpl::StopRenderFarendAudioFile() {
  file_.Stop();
  return 0;
}

int32_t OutputMixerImpl::PauseRenderFarendAudioFile(bool pause) {
  file_.Pause(pause);
  return 0;
}

int32_t OutputMixerImpl::SetRenderFarendAudioFileMode(int32_t mode) {
  trace_.Info("OutputMixer::SetRenderFarendAudioFileMode() replace = %d", mode);
  file_.SetMode(mode != 0);
  return 0;
}

int32_t OutputMixerImpl::SetRenderFarendAudioFileVolume(int32_t percent) {
  file_.SetVolume(percent);
  return 0;
}

}  // namespace OrvanRTC
