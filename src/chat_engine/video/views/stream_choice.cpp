// Which of a remote sender's two streams is asked for, and what the drawn streams report.
#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "chat_engine/video/host/video_registrations.h"
#include "common/byte_order.h"
#include "common_video/video_packet.h"

namespace OrvanRTC {
namespace {

constexpr size_t kAlwaysChoosesBelow = 4;    // users who send video
constexpr int32_t kSmallView = 280;          // pixels of its shorter side
constexpr size_t kSequenceNumberOffset = 2;  // in an own packet; the timestamp follows

}  // namespace

int32_t VideoEngineImpl::setRemoteVideoStream(uint32_t uid, int32_t stream) {
  if (stream != 0 && stream != 1) return -1;
  auto_stream_choice_ = false;
  switchStream(uid, stream);
  return 0;
}

void VideoEngineImpl::switchStream(uint32_t uid, int32_t stream) {
  const int32_t current = participants_.GetStreamType(uid);
  int32_t repeats;
  const int32_t last = participants_.GetWantedStream(uid, &repeats);
  trace_.Info("switchStream (%u): current %d lastRequested %d newRequested %d", uid, current, last,
              stream);
  if (current == stream && last == stream) return;
  transport_.Tell([&](HostVideoTransport& host) {
    host.OnStreamSwitched(uid, stream);
    trace_.Info("switchStream (%u %d): switch to %d", uid, current, stream);
    participants_.SetWantedStream(uid, stream);
  });
}

// Who only watches is heard of by his reports on this end's pictures. Where none leave, there are
// but rare requests for some, with which he would seem to come and go.
bool VideoEngineImpl::IsGroup() const {
  const bool sends = local_send_ && (source_state_.IsOn() || ExternalSourceRotation());
  const auto others =
      sends ? participants_.ListPresentParticipants() : participants_.ListActiveParticipants();
  return others.size() > 1;
}

void VideoEngineImpl::chooseStreams() {
  const std::vector<uint32_t> uids = participants_.ListActiveParticipants();
  if (!CustomCodecModeFlag || uids.empty()) return;
  if (!auto_stream_choice_ && uids.size() >= kAlwaysChoosesBelow) return;
  if (way_is_narrow_) {
    for (const uint32_t uid : uids) switchStream(uid, 1);
    return;
  }
  if (uids.size() == 1) {
    switchStream(uids.front(), 0);
    return;
  }
  const int32_t layout = participants_.GetLayoutType();
  for (const uint32_t uid : uids) {
    if (layout == 0 || layout == 1) {
      int32_t width = 0, height = 0;
      participants_.GetViewSize(uid, &width, &height);
      if (width > 0 && height > 0) switchStream(uid, std::min(width, height) < kSmallView);
    } else if (layout == 2) {
      switchStream(uid, 2);
    } else if (layout == 3) {
      switchStream(uid, 1);
    }
  }
}

// With every packet of a picture.
void VideoEngineImpl::WatchWay(uint32_t uid, const VideoPacketInfo& packet, int64_t now_ms) {
  BigEndianReader header(std::span(packet.data, packet.length).subspan(kSequenceNumberOffset));
  const uint16_t sequence_number = header.Read16();
  {
    std::lock_guard guard(way_lock_);
    if (!way_.OnPacket(uid, {packet.stream, sequence_number, packet.packet_index, header.Read32()},
                       packet.length, now_ms)) {
      return;
    }
  }
  const bool is_group = IsGroup();
  std::vector<IncomingWay::Sender> senders;
  for (const uint32_t sender : participants_.ListActiveParticipants()) {
    senders.push_back(
        {sender, participants_.GetStreamType(sender), unpacker_->GetUserLossPercent(sender)});
  }
  std::optional<int32_t> frame_rate;
  bool changed = false;
  {
    std::lock_guard guard(way_lock_);
    way_.Judge(senders, is_group, now_ms);
    changed = way_is_narrow_.exchange(way_.IsNarrow()) != way_.IsNarrow();
    frame_rate = way_.FrameRate();
  }
  if (changed) chooseStreams();
  if (!frame_rate) return;
  // Already the first picture of a small stream is to leave room for the voice.
  for (const IncomingWay::Sender& sender : senders) {
    unpacker_->AskForFrameRate(sender.uid, *frame_rate);
  }
}

void VideoEngineImpl::ForgetWay() {
  std::lock_guard guard(way_lock_);
  way_ = {};
  way_is_narrow_ = false;
}

void VideoEngineImpl::OnFirstFrameRendered(uint32_t stream_id, int32_t width, int32_t height) {
  if (stream_id == kLocalRenderStream) {
    trace_.Info("Local stream (%u) first rendered with resolution %d * %d", stream_id, width,
                height);
    transport_.Tell(
        [&](HostVideoTransport& host) { host.OnLocalFirstFrameRendered(width, height); });
    return;
  }
  trace_.Info("FIRST_FRAME_ARRIVED: Remote stream (%u) first rendered with resolution %d * %d",
              stream_id, width, height);
  transport_.Tell([&](HostVideoTransport& host) {
    host.OnRemoteFirstFrameRendered(0, stream_id, width, height);
  });
}

void VideoEngineImpl::OnFrameDelay(uint32_t stream_id, int32_t width, int32_t height,
                                   int32_t delay_ms) {
  receiver_counts_.OnDrawn(stream_id, width, height, delay_ms);
}

void VideoEngineImpl::OnIncomingFrame(uint32_t stream_id) {
  receiver_counts_.OnPictureForWindow(stream_id);
}

void VideoEngineImpl::OnViewSizeChanged(uint32_t uid, int32_t width, int32_t height) {
  participants_.SetViewSize(uid, width, height);
  if (uid != 0) chooseStreams();
}

void VideoEngineImpl::OnFrameRendered(uint32_t uid, int32_t width, int32_t height) {
  const auto participant = participants_.GetParticipant(uid);
  if (!participant) return;
  ++participant->rendered_frames;
  ++participant->rendered_frames_in_text;
  participant->video_width = width;
  participant->video_height = height;
}

}  // namespace OrvanRTC
