// What the host is told at intervals: records of what was sent and received, and the status texts.
#include <algorithm>
#include <array>
#include <cstdio>
#include <string>

#include "chat_engine/video/engine/video_engine_impl.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostUsersInText = 60;

template <typename... Values>
std::string Format(const char* format, Values... values) {
  std::array<char, 256> text;
  snprintf(text.data(), text.size(), format, values...);
  return text.data();
}

}  // namespace

void VideoEngineImpl::reportStatistics() { TakeStatistics(true, 0); }

int32_t VideoEngineImpl::TakeStatistics(bool report, int32_t interval_ms) {
  VideoSendStats sent = {};
  sent_counts_.Take(&sent);
  sent.report_interval_ms = interval_ms;
  if (const std::shared_ptr<ViECapturer> capturer = inputs_.Capture(capture_id_)) {
    sent.captured_width = std::max(capturer->CapturedSize().width, 0);
    sent.captured_height = std::max(capturer->CapturedSize().height, 0);
  }
  VideoEncoderStatistics encoder;
  const int32_t result = sending_module_->EncoderStatistics(&encoder);
  if (result == 0) {
    sent.round_trip_ms = encoder.round_trip_ms;
    sent.loss = encoder.loss_percent;
    sent.main_stream.quantiser = sent.second_stream.quantiser = encoder.quantiser;
    sent.target_rate_kbps = encoder.target_rate_kbps;
    sent.encode_time_ms = encoder.encode_time_ms;
    sent.encode_calls = encoder.encode_calls;
    sent.main_stream.frames = sent.encoded_frames = encoder.delivered_frames;
    sent.encode_errors = encoder.encode_errors;
    sent.withheld_frames = encoder.withheld_frames;
    sent.smallest_fec_level = encoder.smallest_fec_level;
    sent.max_bandwidth_kbps = encoder.max_bandwidth_kbps;
    sent.largest_interval_ms = encoder.largest_interval_ms;
  }

  const std::vector<VideoReceiverStats> received = receiver_counts_.Take(interval_ms);
  if (!report) return result;
  transport_.Tell([&](HostVideoTransport& host) {
    host.OnStatistics(&sent, received.empty() ? nullptr : received.data(),
                      static_cast<int32_t>(received.size()));
  });
  LogQuality(sent, received);
  return result;
}

// Halves, since the host usually asks every two seconds.
void VideoEngineImpl::LogQuality(const VideoSendStats& sent,
                                 const std::vector<VideoReceiverStats>& received) {
  const int32_t period = qos_log_period_;
  if (period <= 0 || qos_log_counter_++ % static_cast<uint32_t>(period) != 0) return;
  trace_.Info("Sender Side :: Bytes = %d, Frames = %d, Rtt = %d, Loss = %d, QP = %d\n",
              sent.main_stream.bytes / 2, sent.main_stream.frames / 2, sent.round_trip_ms,
              sent.loss, sent.main_stream.quantiser);
  for (const VideoReceiverStats& user : received) {
    trace_.Info("Receiver Side :: UID = %u, Bytes = %d, Frames = %d, Delay = %d\n",
                static_cast<uint32_t>(user.uid), user.bytes / 2, user.rendered_frames / 2,
                user.largest_render_delay_ms);
  }
}

// The host and the adaptation of large groups both ask for the pictures drawn since they last did.
std::string VideoEngineImpl::UserStatus(uint32_t uid, int32_t Participant::*rendered_frames) {
  int32_t view_width = 0, view_height = 0, rendered = 0, width = 0, height = 0;
  bool main_stream = false, connected = false;
  if (const auto user = participants_.GetParticipant(uid)) {
    view_width = user->view_width;
    view_height = user->view_height;
    rendered = std::exchange((*user).*rendered_frames, 0);
    main_stream = user->stream_type != 1;
    width = user->video_width;
    height = user->video_height;
    connected = user->first_frame_decoded;
  }
  return Format(" size %d x %d rendered %d high %d vedio %d x %d uid %u connected %d ", view_width,
                view_height, rendered, main_stream, width, height, uid, connected);
}

const char* VideoEngineImpl::getUserVideoStatus(uint32_t uid) {
  static thread_local std::string text;
  text = UserStatus(uid, &Participant::rendered_frames);
  return text.c_str();
}

const char* VideoEngineImpl::getStatusText() {
  static thread_local std::string text;
  // Who is there comes first, as there may be too many.
  const std::vector<uint32_t> present = participants_.ListPresentParticipants();
  std::vector<uint32_t> uids = participants_.ListAll();
  std::ranges::stable_partition(
      uids, [&](uint32_t uid) { return uid == 0 || std::ranges::binary_search(present, uid); });
  uids.resize(std::min(uids.size(), kMostUsersInText));
  text = Format(" users: %d\n", static_cast<int>(uids.size()));
  for (const uint32_t uid : uids) {
    text += UserStatus(uid, &Participant::rendered_frames_in_text) + "\n";
  }
  // A share has settings of its own, and a camera would begin with those that are set while it is
  // off.
  const bool has_settings = !sent_format_.IsShare() && (isCapturing() || ExternalSourceRotation());
  const auto told = [=](int32_t setting) { return has_settings ? setting : 0; };
  const PictureSize size = sent_format_.Size();
  text += Format(" bpscfg %d fpscfg %d sizecfg %d x %d \n", told(MaxBitrate()),
                 told(target_frame_rate_), told(size.width), told(size.height));
  return text.c_str();
}

int32_t VideoEngineImpl::setLargeGroupVideoMode(bool enable) {
  trace_.Error("[MYDEBUG] Large group video call mode: %d", enable);
  large_group_ = enable;
  LeaveStreamsToRules(enable);
  return 0;
}

}  // namespace OrvanRTC
