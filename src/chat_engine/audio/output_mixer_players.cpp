// The mixer's players: packets in, settings for one user or for all.
#include <algorithm>

#include "chat_engine/audio/output_mixer_impl.h"
#include "system_wrappers/trace.h"

namespace OrvanRTC {

void OutputMixerImpl::SetJitterStatisticsCallback(HostObject<JitterStatisticsCallback>* callback) {
  std::lock_guard<std::mutex> guard(lock_);
  statistics_ = callback;
}

OutputMixerImpl::Player OutputMixerImpl::Find(uint32_t uid) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto it = players_.find(uid);
  return it == players_.end() ? nullptr : it->second;
}

OutputMixerImpl::Player OutputMixerImpl::FindOrCreate(uint32_t uid) {
  if (Player player = Find(uid)) return player;
  // Made outside the lock, for which the render thread waits.
  int32_t maximum_delay, minimum_delay, routing, dtx_mode;
  HostObject<JitterStatisticsCallback>* statistics;
  {
    std::lock_guard<std::mutex> guard(lock_);
    maximum_delay = maximum_delay_ms_;
    minimum_delay = minimum_delay_ms_;
    routing = routing_;
    dtx_mode = dtx_mode_;
    statistics = statistics_;
  }
  Player player = std::make_shared<AudioPlayer>(uid, statistics);
  player->coding().SetMaximumPlayoutDelay(maximum_delay);
  player->coding().SetMinimumPlayoutDelay(minimum_delay);
  player->coding().SetAudioRouting(routing);
  player->coding().SetDtxMode(dtx_mode);
  player->coding().EnableRecap(recap_on_);

  std::lock_guard<std::mutex> guard(lock_);
  const size_t before = players_.size();
  if (before > 2) player->place = static_cast<StereoPlace>(before % 3);
  return players_.emplace(uid, player).first->second;  // another thread may have been faster
}

std::vector<OutputMixerImpl::Player> OutputMixerImpl::AllPlayers() {
  std::vector<Player> all;
  std::lock_guard<std::mutex> guard(lock_);
  for (const auto& [uid, player] : players_) all.push_back(player);
  return all;
}

int32_t OutputMixerImpl::PushPacket(uint32_t uid, const uint8_t* payload, int32_t length,
                                    uint8_t payload_type, uint32_t timestamp,
                                    uint16_t sequence_number, uint8_t loudness) {
  return FindOrCreate(uid)->PushPacket(payload, length, payload_type, timestamp, sequence_number,
                                       loudness);
}

void OutputMixerImpl::SetFrameLayout(uint32_t uid, int32_t samples_per_payload, int32_t frames,
                                     int32_t interleave) {
  if (Player player = Find(uid)) player->SetFrameLayout(samples_per_payload, frames, interleave);
}

int32_t OutputMixerImpl::SetAudioRouting(int32_t routing) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    routing_ = routing;
  }
  for (const Player& player : AllPlayers()) player->coding().SetAudioRouting(routing);
  return 0;
}

int32_t OutputMixerImpl::SetDtxMode(int32_t mode) {
  {
    std::lock_guard<std::mutex> guard(lock_);
    dtx_mode_ = mode;
  }
  for (const Player& player : AllPlayers()) player->coding().SetDtxMode(mode);
  return 0;
}

int32_t OutputMixerImpl::SetPlayoutDelay(uint32_t uid, int32_t delay_ms, int32_t* stored,
                                         int32_t (AudioCodingModule::*set)(int32_t)) {
  if (uid != 0) {
    Player player = Find(uid);
    return player ? (player->coding().*set)(delay_ms) : -1;
  }
  {
    std::lock_guard<std::mutex> guard(lock_);
    *stored = delay_ms;
  }
  for (const Player& player : AllPlayers()) (player->coding().*set)(delay_ms);
  return 0;
}

int32_t OutputMixerImpl::SetMaximumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  return SetPlayoutDelay(uid, delay_ms, &maximum_delay_ms_,
                         &AudioCodingModule::SetMaximumPlayoutDelay);
}

int32_t OutputMixerImpl::SetMinimumPlayoutDelay(uint32_t uid, int32_t delay_ms) {
  return SetPlayoutDelay(uid, delay_ms, &minimum_delay_ms_,
                         &AudioCodingModule::SetMinimumPlayoutDelay);
}

int32_t OutputMixerImpl::SetBweEnable(bool enable) {
  for (const Player& player : AllPlayers()) player->coding().EnableBandwidthExtension(enable);
  return 0;
}

int32_t OutputMixerImpl::SetRecapFunctionEnable(int32_t interval_ms) {
  recap_on_ = interval_ms > 0;
  recap_interval_ = std::max(interval_ms / 10, 1);
  if (!recap_on_) return 0;
  for (const Player& player : AllPlayers()) player->coding().EnableRecap(true);
  return 0;
}

int32_t OutputMixerImpl::StartRecapPlaying() {
  if (!recap_on_) return 0;
  for (const Player& player : AllPlayers()) player->coding().StartRecap();
  return 0;
}

int32_t OutputMixerImpl::StopRecapPlaying() {
  if (!recap_on_) return 0;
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
  Trace::Add(kTraceInfo, kModuleAudioEngine, trace_id_,
             "OutputMixer::SetRenderFarendAudioFileMode() replace = %d", mode);
  file_.SetMode(mode != 0);
  return 0;
}

int32_t OutputMixerImpl::SetRenderFarendAudioFileVolume(int32_t percent) {
  file_.SetVolume(percent);
  return 0;
}

}  // namespace OrvanRTC
