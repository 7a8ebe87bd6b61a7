// Codec, size and rates of what is sent, the change between the two codec modes, and what the
// encoder asks for.
#include <algorithm>
#include <cmath>
#include <utility>

#include "chat_engine/audio/che_video_sync.h"
#include "chat_engine/video/engine/video_engine_impl.h"
#include "engine_profile/engine_profile.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kFirstCustomIndex = 6;  // 6 and 7: VP8 and H.264 in the engine's own packets
constexpr int32_t kMaxSide = 16383;
constexpr int32_t kMostMacroblocks = 36864;  // of H.264's highest levels: 4096 x 2304
constexpr int32_t kLowLoadKbps = 80;
constexpr int64_t kLowLoadMs = 500;

constexpr char kSetCodec[] = "orvan::media::VideoEngine::setCodec";

// What decoders are made for.
bool CanBeSent(int32_t width, int32_t height) {
  return std::min(width, height) > 0 && std::max(width, height) <= kMaxSide &&
         ((width + 15) / 16) * ((height + 15) / 16) <= kMostMacroblocks;
}

}  // namespace

int32_t VideoEngineImpl::setCodec(int32_t index, int32_t width, int32_t height) {
  return ChangeSize(index, {width, height});
}

// A share is shown whole, and as large as the size allows until it ends.
int32_t VideoEngineImpl::ChangeSize(std::optional<int32_t> index, const PictureSize& size) {
  if (!CanBeSent(size.width, size.height)) {
    trace_.Error("%s: no picture can be sent with %d x %d", kSetCodec, size.width, size.height);
    return -1;
  }
  CodecChange change = {.index = index};
  if (!sent_format_.IsShare()) change.size = size;
  if (ChangeCodec(change) != 0) return -1;
  if (sent_format_.LimitShare(size)) settings_are_due_ = true;  // also one that has just begun
  return 0;
}

int32_t VideoEngineImpl::ChangeCodec(const CodecChange& change) {
  if (!CheckInit("setCodec")) return -1;
  std::unique_lock<std::mutex> guard(codec_lock_, std::defer_lock);
  // Whoever has the lock may be waiting for the encode thread.
  if (!sending_module_->IsEncodeThread()) {
    guard.lock();
  } else if (!guard.try_lock()) {
    settings_are_due_ = true;
    return -1;
  }
  return ChangeCodecLocked(change);
}

// Not while the transport blocks, which would only hold up the source and refuse this again.
void VideoEngineImpl::FollowSettings() {
  if (!settings_are_due_ || transport_.IsInUse()) return;
  settings_are_due_ = false;  // before, since this may be refused, too
  ChangeCodec({});
  UseMaxBitrate();
}

int32_t VideoEngineImpl::ChangeCodecLocked(const CodecChange& change) {
  const int32_t index = change.index.value_or(codec_index_);
  const int32_t frame_rate = change.frame_rate.value_or(target_frame_rate_);
  auto [width, height] = change.size.value_or(sent_format_.Size());
  trace_.Info("%s: index=%d width=%d height=%d framerate=%d", kSetCodec, index, width, height,
              frame_rate);
  VideoCodec codec;
  if (VideoCodingModule::GetCodec(index, &codec) != 0) {
    trace_.ApiCall("%s: Could not get codec for index: %u", kSetCodec,
                   static_cast<uint32_t>(index));
    return -1;
  }
  if (codec.type == kVideoCodecH264) {  // has no odd sizes; the picture is scaled to the next one
    width = std::max(width & ~1, 2);
    height = std::max(height & ~1, 2);
  }
  VideoCodec current;
  const bool has_codec = sending_module_->SendCodec(&current) == 0;
  const bool new_type = !has_codec || current.type != codec.type;
  if (!new_type && current.width == width && current.height == height &&
      current.max_frame_rate == frame_rate) {
    hardware_encoder_ = current.hardware;
    if (!change.size) return 0;
    SetTargetSize({width, height});
    // VP8 may have been given smaller pictures than it began with.
    if (codec.type == kVideoCodecVP8) {
      processing_->SetTargetResolution(static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                       static_cast<uint32_t>(frame_rate));
    }
    return 0;
  }
  if (width < height) trace_.Warning("%s: width %d < height %d", kSetCodec, width, height);
  codec.width = static_cast<uint16_t>(width);
  codec.height = static_cast<uint16_t>(height);
  codec.max_frame_rate = static_cast<uint8_t>(frame_rate);
  const int32_t max_bitrate = MaxBitrate();
  if (max_bitrate > 999) codec.max_bitrate = static_cast<uint32_t>(max_bitrate / 1000);
  if (!ReplaceCodec(index, codec, has_codec ? &current : nullptr)) return -1;
  codec_index_ = index;
  if (sending_module_->SendCodec(&current) == 0) hardware_encoder_ = current.hardware;
  sending_module_->RegisterCodecObserver(this);
  if (change.size) SetTargetSize({width, height});
  if (packer_->RegisterSendPayload(codec, new_type) != 0) {
    trace_.Error("%s: VideoPacker could not register send codec %d, %s", kSetCodec, index,
                 codec.payload_name);
    return -1;
  }
  if (new_type) sending_module_->IntraFrameRequest(0);
  unpacker_->ResetAllBackChannels();
  trace_.ApiCall("%s : %d :%s", kSetCodec, index, codec.payload_name);
  return 0;
}

bool VideoEngineImpl::ReplaceCodec(int32_t index, const VideoCodec& codec,
                                   const VideoCodec* current) {
  // The encoder may have asked for smaller pictures than it began with.
  const uint32_t sent_width = processing_->DecimatedWidth();
  const uint32_t sent_height = processing_->DecimatedHeight();
  if (processing_->SetTargetResolution(codec.width, codec.height, codec.max_frame_rate) != 0) {
    trace_.Error("%s : Could not set VPM target dimensions", kSetCodec);
    return false;
  }
  if (sending_module_->RegisterSendCodec(&codec, cores_, packer_->MaxPayloadLength()) == 0) {
    // The old encoder may have asked for smaller ones just now.
    processing_->SetTargetResolution(codec.width, codec.height, codec.max_frame_rate);
    return true;
  }
  trace_.Error("%s: VCM Could not register send codec %d, %s", kSetCodec, index,
               codec.payload_name);
  if (!current) return false;
  // Its encoder is gone if the new one was the one to refuse.
  VideoCodec running;
  const bool goes_on = sending_module_->SendCodec(&running) == 0;
  processing_->SetTargetResolution(goes_on ? sent_width : current->width,
                                   goes_on ? sent_height : current->height,
                                   static_cast<uint32_t>(target_frame_rate_.load()));
  if (goes_on) {
    settings_are_due_ = true;
  } else {
    sending_module_->RegisterSendCodec(current, cores_, packer_->MaxPayloadLength());
    unpacker_->ResetAllBackChannels();  // frames are counted anew
  }
  return false;
}

int32_t VideoEngineImpl::setCodec(int32_t index) {
  trace_.Info("%s: switch codec to index %d", kSetCodec, index);
  const bool custom = index >= kFirstCustomIndex;
  const int32_t codec = custom ? index - kFirstCustomIndex : index;
  if (codec != 0 && codec != 1) {
    trace_.Error("%s: switch codec to invalid index %d", kSetCodec, index);
    return -1;
  }
  if (!CheckInit("setCodec")) return -1;
  if (custom == CustomCodecModeFlag) return ChangeCodec({.index = codec});
  if (switching_mode_.exchange(true)) return -1;  // another thread is at it
  const int32_t result = SwitchCodecMode(custom, codec);
  switching_mode_ = false;
  return result;
}

// Packets of one mode must not meet decoders or an encoder of the other.
int32_t VideoEngineImpl::SwitchCodecMode(bool custom, int32_t index) {
  const int32_t former_index = codec_index_;
  // Refused on the encoder's own thread, from which hosts get their packets.
  if (sending_module_->InitializeSender() != 0) return -1;
  receiving_.Set(nullptr);
  RemoveUsers(ParticipantManager::Instance().ListParticipants());
  const auto enter = [&](bool mode, int32_t codec) {
    std::lock_guard<std::mutex> guard(codec_lock_);
    // Another thread may have set a codec of the old mode meanwhile.
    if (sending_module_->InitializeSender() != 0) return -1;
    CustomCodecModeFlag = mode;
    ChooseStreamCount();
    PrepareRtpForMode();
    sending_module_->RegisterTransportCallback(this);
    return ChangeCodecLocked({.index = codec});
  };
  const int32_t result = enter(custom, index);
  if (result != 0) enter(!custom, former_index);
  if (sent_format_.IsShare()) settings_are_due_ = true;  // the rate depends on the mode
  if (inited_) receiving_.Set(this);
  return result;
}

void VideoEngineImpl::PrepareRtpForMode() {
  if (CustomCodecModeFlag) {
    rtp_rtcp_->DeregisterRtpHeaderExtension(RTPExtensionType::VideoOrientation);
    rtp_rtcp_->SetStartTimestamp(0);
  } else {
    rtp_rtcp_->RegisterRtpHeaderExtension(RTPExtensionType::VideoOrientation,
                                          static_cast<uint8_t>(ProfileInt("cvoID", 4)));
  }
}

int32_t VideoEngineImpl::setCodecResolution(int32_t width, int32_t height) {
  constexpr char kName[] = "orvan::media::VideoEngine::setCodecResolution";
  if (!CheckInit("setCodecResolution")) return -1;
  if (width < height) {
    trace_.Warning("%s: width %d < height %d", kName, width, height);
    std::swap(width, height);
  }
  trace_.Info("%s: set to %d x %d", kName, width, height);
  if (PictureSize{width, height} == sent_format_.Size() && !sent_format_.IsShare()) return 0;
  // Also for VP8, which takes smaller pictures as they come, but would ask for its own size again.
  return ChangeSize({}, {width, height});
}

int32_t VideoEngineImpl::setCodecRates(int32_t, int32_t frame_rate) {
  constexpr char kName[] = "orvan::media::VideoEngine::setCodecRates";
  if (!CheckInit("setCodecRates")) return -1;
  trace_.Info("%s: set frame rate to %d", kName, frame_rate);
  if (frame_rate < 1) return -1;
  frame_rate = std::min(frame_rate, kMostFrameRate);
  if (!isCapturing()) {
    if (ChangeCodec({.frame_rate = frame_rate}) != 0) return -1;
    capture_frame_rate_ = frame_rate;
  } else if (frame_rate > capture_frame_rate_) {
    trace_.Warning(
        "%s: set frame rate to %d might not work because it higher than the capture frameRate is "
        "roughly %d",
        kName, frame_rate, capture_frame_rate_.load());
    frame_rate = capture_frame_rate_;
  }
  // Not the size: the encoder may have asked for smaller pictures, and takes no others.
  processing_->SetTargetFrameRate(static_cast<uint32_t>(frame_rate));
  sending_module_->SetTargetBitrate(frame_rate);
  target_frame_rate_ = frame_rate;
  // An encoder that was made for fewer pictures takes no more.
  VideoCodec codec;
  if (sending_module_->SendCodec(&codec) == 0 && codec.max_frame_rate < frame_rate) {
    settings_are_due_ = true;
  }
  return 0;
}

int32_t VideoEngineImpl::setMaxVideoBitrate(int32_t bits_per_second) {
  if (!CheckInit("setMaxVideoBitrate")) return -1;
  if (bits_per_second > 0 && bits_per_second < kLeastMaxBitrate) {
    trace_.Error("%s: nobody can see a picture of %d bit/s",
                 "orvan::media::VideoEngine::setMaxVideoBitrate", bits_per_second);
    return -1;
  }
  sent_format_.SetMaxBitrate(bits_per_second);
  return UseMaxBitrate();
}

int32_t VideoEngineImpl::MaxBitrate() const {
  const int32_t most = max_bitrate_supported_, rate = sent_format_.MaxBitrate();
  return most > 0 && (rate < 1 || rate > most) ? most : rate;
}

int32_t VideoEngineImpl::UseMaxBitrate() {
  const int32_t bits_per_second = MaxBitrate();
  trace_.Info("%s: max bitrate=%d", "orvan::media::VideoEngine::setMaxVideoBitrate",
              bits_per_second);
  return sending_module_->SetMaxBitrate(bits_per_second);
}

int32_t VideoEngineImpl::setRemoteLowStreamRequest(uint32_t uid, int32_t value) {
  GetCodingModule(uid, false, -1, -1);  // the request may come before the user's first packet
  {
    const ParticipantManager::Held participant = ParticipantManager::Instance().GetParticipant(uid);
    if (!participant) return -1;
    participant->low_stream_request = value;
    participant->KeepLowStream(sent_counts_.pictures());
  }
  // The encoder learns from the back channel whose reports it needs, and who begins with a stream.
  unpacker_->SetUserLowStreamRequest(uid, value);
  if (value != 0) {
    trace_.Info("low bit rate stream requested - send Multi Streams");
    ChooseStreamCount();
  }
  return 0;
}

// Large groups always get two, in own packets.
void VideoEngineImpl::ChooseStreamCount() {
  const auto wants_two = [this] {
    return CustomCodecModeFlag &&
           (large_group_ || participants_.IsLowStreamTaken(sent_counts_.pictures()));
  };
  bool two;
  do {
    two = wants_two();
    single_stream_ = !two;
    BcManager::SetDualStreamMode(two);
  } while (two != wants_two());  // somebody has just asked on another thread
}

int32_t VideoEngineImpl::SetVideoQMSettings(uint32_t frame_rate, uint16_t width, uint16_t height) {
  return processing_->SetTargetResolution(width, height, frame_rate);
}

int32_t VideoEngineImpl::onRequestVideoFrameResize(int32_t width, int32_t height) {
  constexpr char kName[] = "orvan::media::VideoEngine::onRequestVideoFrameResize";
  // Those that are small already may become larger again.
  const int64_t sent_pixels =
      int64_t{processing_->DecimatedWidth()} * processing_->DecimatedHeight();
  if (!auto_resize_ && int64_t{width} * height < sent_pixels) return -1;
  VideoCodec codec;
  if (std::min(width, height) < 1 || sending_module_->SendCodec(&codec) != 0) return -1;
  if (codec.width * codec.height < int64_t{width} * height) {
    trace_.Error("%s : resize to a bigger resolution than initialized values", kName);
    return -1;
  }
  const float ratio = static_cast<float>(width) / static_cast<float>(height);
  const PictureSize target = sent_format_.Size();
  const float target_ratio = static_cast<float>(target.width) / static_cast<float>(target.height);
  if (std::abs(ratio - target_ratio) >= 0.05f) {
    trace_.Error("%s : Could not resize to a new ratio (%d / %d)", kName, width, height);
    return -1;
  }
  if (processing_->SetTargetResolution(static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                       static_cast<uint32_t>(target_frame_rate_.load())) != 0) {
    trace_.Error("%s : Could not set VPM target dimensions", kName);
    return -1;
  }
  if (codec_index_ == 1) sending_module_->SetEncoderMode(kEncoderBeginsAnew);
  trace_.Info("%s: request (%d x %d)", kName, width, height);
  return 0;
}

void VideoEngineImpl::OnSendBitrate(int32_t kbps) {
  if (kbps < 1) return;
  const int64_t now_ms = Clock::SystemClock()->NowMs();
  int32_t state = load_state_;
  if (kbps > kLowLoadKbps) {
    load_timer_ms_ = -1;
    state = 1;
  } else if (load_timer_ms_ <= 0) {
    load_timer_ms_ = now_ms;
  } else if (now_ms - load_timer_ms_ >= kLowLoadMs) {
    state = 0;
  }
  if (state == load_state_) return;
  transport_.Tell([&](HostVideoTransport& transport) {
    load_state_ = state;
    transport.OnLoadState(state);
  });
}

void VideoEngineImpl::OnTestInputRestart() {
  if (audio_sync_) audio_sync_->rewind_requested = true;
}

}  // namespace OrvanRTC
