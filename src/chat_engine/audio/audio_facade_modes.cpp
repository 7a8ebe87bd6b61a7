// How the host's kind of application, the audio route and the device model choose codec, packets,
// and echo, noise and gain control.
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "chat_engine/audio/audio_facade_impl.h"
#include "chat_engine/audio/statistics_block.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr Tracer kTrace(kModuleChatEngine);
// "appMode" in the profile; "extendedMode" chooses between two.
enum AppMode : int32_t {
  kCallMode,
  kExtendedCallMode,
  kGameMode,
  kExtendedGameMode,
  kLiveMode,
  kExtendedLiveMode,
  kAudienceMode,
};
constexpr int32_t kNoEchoControl = 5;
constexpr int32_t kDesktopEchoControl = 3;
constexpr int32_t kMobileEchoControl = 4;

const char* OnOff(bool on) { return on ? "on" : "off"; }

const char* EchoModeName(int32_t mode) {
  static constexpr const char* kNames[] = {"Unchanged", "Default", "Conference", "C", "S", "N"};
  return mode >= 0 && mode <= 5 ? kNames[mode] : "Unknown";
}

const char* RouteName(int32_t route) {
  switch (route) {
    case 0:
      return "Headset";
    case 2:
      return "HeadsetWithoutMic";
    case 3:
      return "Speakerphone";
    case 4:
      return "LoudSpeaker";
    default:
      return "Earpiece";
  }
}

// Device models of phones, on which games play music through the media stream.
constexpr int32_t kMusicStreamModels[] = {1,   9,   11,  20,  21,  23,  46,  51,  57,  60,  62,
                                          65,  70,  92,  93,  94,  98,  131, 134, 135, 136, 139,
                                          151, 152, 179, 180, 201, 202, 203, 300, 308};

void SelectGameMode(int32_t magic_id) {
  SetProfile("AESforSpeaker", false);
  SetProfile("recordingDevice", 7);
  SetProfile("audioMode", 3);
  SetProfile("audioSampleRate", 16000);
  SetProfile("howlingControlOn", false);
  if ((magic_id >= 92 && magic_id <= 94) || magic_id == 98) SetProfile("recordingDevice", 1);
  const bool music =
      std::binary_search(std::begin(kMusicStreamModels), std::end(kMusicStreamModels), magic_id);
  SetProfile("streamMusic", music);
  kTrace.Info("profile to use %s in game mode", music ? "stream_music" : "stream_voice_call");
}

int32_t DelayOffsetMs(int32_t magic_id) {
  switch (magic_id) {
    case 3001:
      return 140;
    case 3002:
      return 84;
    case 3003:
      return 48;
    default:
      return 0;
  }
}

}  // namespace

int32_t AudioFacadeImpl::selectApplicationMode() {
  if (receive_only_) setApplicationSpecificMode(2);  // another profile doesn't know of it
  const bool extended = ProfileBool("extendedMode", false);
  switch (ProfileInt("applicationMode", 0)) {
    case 0:
      SetProfile("appMode", extended ? kExtendedCallMode : kCallMode);
      break;
    case 1:
      SetProfile("appMode", ProfileBool("receiveMode", false) ? kAudienceMode
                            : extended                        ? kExtendedLiveMode
                                                              : kLiveMode);
      SetProfile("AESforSpeaker", false);
      SetProfile("howlingControlOn", false);
      SetProfile("streamMusic", true);
      break;
    case 2:
      SetProfile("appMode", extended ? kExtendedGameMode : kGameMode);
      SelectGameMode(GetProfileMagicId());
      break;
    case 3:
      SetProfile("AESforSpeaker", false);
      SetProfile("howlingControlOn", false);
      break;
    default:
      break;
  }
  kTrace.Info("Set Application Mode in RTC Engine to No. %d", ProfileInt("appMode", 0));
  return 0;
}

// Who is in the audience neither speaks nor shows anything.
bool AudioFacadeImpl::Sends() const {
  return ProfileInt("appMode", 0) != kAudienceMode && !receive_only_;
}

int32_t AudioFacadeImpl::setApplicationSpecificMode(int32_t type) {
  std::lock_guard<std::recursive_mutex> guard(call_lock_);
  if (type == 2) {
    receive_only_ = true;
    if (base_) base_->StopSend();
    if (!ProfileBool("receiveMode", false)) took_receive_mode_ = true;
    SetProfile("receiveMode", true);
    SetProfile("soloMode", false);
  } else if (type == 0 || type == 1) {
    const bool sent = Sends();
    receive_only_ = took_receive_mode_ = false;
    SetProfile("receiveMode", false);
    SetProfile("soloMode", type == 1);
    if (ProfileInt("appMode", 0) == kAudienceMode) selectApplicationMode();
    if (in_call_ && !sent && Sends()) base_->StartSend();
  }
  kTrace.Info("Set Application Specific Mode to No. %d, rcv mode %d, solo mode %d", type,
              ProfileBool("receiveMode", false), ProfileBool("soloMode", false));
  return 0;
}

void AudioFacadeImpl::LeaveAudience() {
  receive_only_ = false;
  if (std::exchange(took_receive_mode_, false)) SetProfile("receiveMode", false);
}

int32_t AudioFacadeImpl::getNumOfCodecs() { return codec_ ? codec_->NumOfCodecs() : -1; }

int32_t AudioFacadeImpl::getCodecDescription(int32_t index, char* text, int32_t size) {
  CodecInst codec;
  if (!codec_ || !text || size <= 0 || codec_->GetCodec(index, &codec) != 0) return -1;
  snprintf(text, static_cast<size_t>(size), "%s Freq:%d Rate:%d", codec.plname, codec.plfreq,
           codec.rate);
  return 0;
}

int32_t AudioFacadeImpl::FindCodec(const char* name, CodecInst* codec) {
  for (int32_t i = 0; codec_->GetCodec(i, codec) == 0; ++i) {
    if (strcmp(codec->plname, name) == 0) return i;
  }
  return -1;
}

int32_t AudioFacadeImpl::setCodec(int32_t index) {
  if (!codec_) return -1;
  const char* preferred = "DRIM";
  switch (ProfileInt("appMode", 0)) {
    case kExtendedCallMode:
    case kLiveMode:
    case kAudienceMode:
      preferred = "HEAAC";  // in no list of this engine, so that the host's choice stays
      break;
    case kGameMode:
      preferred = "SILKWB";
      break;
    case kExtendedGameMode:
      preferred = "ZELK";
      break;
    default:
      break;
  }
  CodecInst codec;
  if (const int32_t found = FindCodec(preferred, &codec); found >= 0) index = found;
  // DRIM is received, and never sent by a facade's choice.
  if (codec_->GetCodec(index, &codec) == 0 && strcasecmp(codec.plname, "DRIM") == 0) {
    index = FindCodec("SILKWB", &codec);
  }
  if (const int32_t result = codec_->GetCodec(index, &codec); result != 0) {
    kTrace.Error("SetCodec error : index %d not found", index);
    return result;
  }
  if (!ChECodec::CarriesSpeech(codec)) {
    kTrace.Error("SetCodec error : %s alone carries no speech", codec.plname);
    return -1;
  }
  codec_index_ = index;
  kTrace.Info("SetCodec by type : No. %d", codec.pltype);
  codec_->SetSendCodec(codec);  // refused without a sound device; the next call does it again
  return 0;
}

int32_t AudioFacadeImpl::setCodecByName(const char* name) {
  CodecInst codec;
  if (!name || !*name || !codec_) return -1;
  const int32_t index = FindCodec(name, &codec);
  if (index < 0 || !ChECodec::CarriesSpeech(codec)) {
    kTrace.Error("no codec '%s'", name);
    return -1;
  }
  const int32_t result = setCodec(index);
  kTrace.DebugInfo("set codec to '%s' %s", name, result != 0 ? "failed" : "succeeded");
  return result;
}

int32_t AudioFacadeImpl::setDTXMode(int32_t mode) {
  const int32_t app_mode = ProfileInt("appMode", 0);
  if (app_mode == kExtendedGameMode) mode = 2;
  if (app_mode == kExtendedCallMode || app_mode == kLiveMode || app_mode == kExtendedLiveMode) {
    mode = 0;
  }
  kTrace.DebugInfo("Codec DTX mode is set to: %d", mode);
  if (!codec_) return -1;
  if (mode > 2 || mode < 0) {
    kTrace.Error("Setting invalid dtx mode: %d", mode);
    return -1;
  }
  kTrace.Info("Setting dtx mode to %d", mode);
  const int32_t result = codec_->SetVADStatus(mode != 0, 2, mode == 0) + base_->SetDtxMode(mode) +
                         codec_->SetDtxMode(mode);
  if (result == 0) dtx_mode_ = mode;
  return result;
}

int32_t AudioFacadeImpl::setFrameNumAndInterleave(int32_t frames, int32_t interleave) {
  const int32_t app_mode = ProfileInt("appMode", 0);
  if (app_mode == kExtendedCallMode || app_mode == kExtendedGameMode || app_mode == kLiveMode ||
      app_mode == kAudienceMode) {
    frames = app_mode == kExtendedGameMode ? 3 : 1;
    interleave = 0;
  } else {
    if (frames < 1 || frames > 15) frames = frames_per_packet_;
    if (interleave < 0 || interleave > 7) interleave = frame_interleave_;
    if (interleave >= frames) {
      kTrace.Error("%d frames in a packet, %d repeated: must be fewer", frames, interleave);
      return -1;
    }
  }
  frames_per_packet_ = frames;
  frame_interleave_ = interleave;
  kTrace.DebugInfo("Codec FrameNum : %d, FrameInterleave : %d", frames, interleave);
  return base_ ? base_->SetFrameNumberAndInterleave(frames, interleave) : -1;
}

int32_t AudioFacadeImpl::setREDStatus(bool enable) {
  red_on_ = enable;
  kTrace.DebugInfo("Codec RED status is set to: %d", enable);
  return codec_ ? codec_->SetREDStatus(enable) : -1;
}

// They reach the engine when a call starts, which may succeed where the first start did not.
void AudioFacadeImpl::ReadProcessingSwitches() {
  const int32_t mode = ProfileInt("aecMode", -1);
  if (mode >= 0 && mode <= kNoEchoControl) {
    ec_mode_ = mode;
  } else if (ProfileBool("aecOn", true)) {
    ec_mode_ = kDesktopEchoControl;
  }
  if (ProfileBool("nsOn", true)) ns_on_ = true;
  if (ProfileBool("agcOn", true)) agc_on_ = true;
  if (ProfileBool("bssOn", false)) bss_on_ = true;
  agc_gain_db_ = ProfileInt("agcGain", 9);
  kTrace.DebugInfo("Init module: codec %s, NS %s, AEC %s, AGC %s",
                   ProfileString("codec", "DRIM").c_str(), OnOff(ns_on_), EchoModeName(ec_mode_),
                   OnOff(agc_on_));
}

int32_t AudioFacadeImpl::setEcMode(int32_t mode) {
  if (mode < 0 || mode > kNoEchoControl) return -1;
  ec_mode_ = mode;
  if (!in_call_) return -1;
  return processing_->SetEcStatus(mode != kNoEchoControl, mode == kNoEchoControl ? 0 : mode);
}

// Choices for gain and noise go into the profile, from which the next route or call takes them.

int32_t AudioFacadeImpl::setAGC(bool enable) {
  agc_on_ = enable;
  SetProfile("agcOn", enable);
  kTrace.DebugInfo("setAGC, AGC %s, Gain = %d dB", enable ? "On" : "Off", agc_gain_db_.load());
  if (!in_call_) return -1;
  processing_->SetAgcStatus(enable, 1);
  return 0;
}

int32_t AudioFacadeImpl::setNS(bool enable) {
  ns_on_ = enable;
  SetProfile("nsOn", enable);
  if (!in_call_) return -1;
  processing_->SetNsStatus(enable, 0, 0);
  return 0;
}

int32_t AudioFacadeImpl::setBssStatus(bool enable) {
  bss_on_ = enable && video_enabled_;
  if (!in_call_) return -1;
  processing_->SetBssStatus(bss_on_);
  return 0;
}

int32_t AudioFacadeImpl::setAudioRouting(int32_t route) {
  route_ = route;
  const int32_t magic_id = GetProfileMagicId();
  const int32_t effective = magic_id == 990 ? 1 : route;
  SetStatistic(&ChatEngineStats::audio_route, effective);
  if (!base_) return -1;
  base_->EnableStereoPlayout(stereo_playout_ && (effective == 0 || effective == 2));
  base_->SetAudioRouting(route);
  if (!in_call_) {
    kTrace.Warning("failed to set audio route to %s due to not in call now", RouteName(route));
    return -1;
  }

  agc_on_ = ProfileBool("agcOn", true);
  ns_on_ = ProfileBool("nsOn", true);
  const bool separation = ProfileBool("bssOn", false) && video_enabled_ && effective > 2;
  base_->SetDualChannelProcessing(separation);
  SetStatistic(&ChatEngineStats::magic_id, magic_id);
  processing_->SetAPMMagicIDRouting(magic_id, effective);
  const int32_t route_kind = route == 0 || (route >= 2 && route <= 4) ? route : 1;
  ApplyEchoControl(magic_id, route_kind);

  processing_->SetNsStatus(ns_on_, 5, 0);
  processing_->SetAgcStatus(agc_on_, 1);
  processing_->SetAgcConfig({.target_level_dbov = 0, .compression_gain_db = 12, .limiter = true});
  processing_->SetHowlingControl(false);
  processing_->EnableNearEndExceptionDetection(!muted_);

  const int32_t offset = DelayOffsetMs(magic_id);
  kTrace.Info("Config module:  Route %d, NS %s, AEC %s, AGC %s, BF %s", effective, OnOff(ns_on_),
              EchoModeName(ec_mode_), OnOff(agc_on_), OnOff(separation));
  if (agc_on_) {
    kTrace.DebugInfo("Config para: gmode to %d, nmode to %d,TLV to %d, CMG to %d,  delay to  %d", 1,
                     5, 0, 12, offset);
  }
  kTrace.DebugInfo("Config para: MID to %d, ADO to %d, PBL to %d", magic_id, offset,
                   ProfileInt("playoutBufferLength", 0));
  kTrace.Info("MID = %d, Routing = %d", magic_id, effective);
  return 0;
}

void AudioFacadeImpl::ApplyEchoControl(int32_t magic_id, int32_t route_kind) {
  const int32_t mode = ec_mode_;
  setEcMode(mode);
  if (mode == kDesktopEchoControl) {
    const int32_t offset = DelayOffsetMs(magic_id);
    processing_->SetEcMetricsStatus(true);
    processing_->SetDelayOffsetMs(offset);
    processing_->EnableAutoDelayOffset(true);
    processing_->SetAecDeviceParameters(magic_id, ProfileBool("hwAPM", false), offset);
  }
  if (mode == kDesktopEchoControl || mode == kMobileEchoControl) {
    processing_->SetAECMMode(route_kind, true, magic_id);
  }
}

}  // namespace OrvanRTC
