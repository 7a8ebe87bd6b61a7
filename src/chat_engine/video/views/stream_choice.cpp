// Which of a remote sender's two streams is asked for, and what the drawn streams report.
#include <algorithm>
#include <iterator>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "common/byte_order.h"
#include "common_video/video_packet.h"

namespace OrvanRTC {
namespace {

constexpr size_t kAlwaysChoosesBelow = 4;  // users who send video
constexpr int32_t kSmallView = 280;        // pixels of its shorter side
constexpr int64_t kWayCheckMs = 500;
constexpr size_t kTimestampOffset = 4;  // in an own packet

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

// With every packet of a picture: the way is looked at twice a second.
void VideoEngineImpl::WatchWay(uint32_t uid, const VideoPacketInfo& packet, int64_t now_ms) {
  NarrowWay::Streams streams;
  {
    std::lock_guard guard(way_lock_);
    arrivals_[uid].OnPacket(
        {packet.frame_number, packet.packet_index, packet.packet_count,
         BigEndianReader(std::span(packet.data, packet.length).subspan(kTimestampOffset)).Read32()},
        now_ms);
    way_bytes_ += packet.length;
    const int64_t passed_ms = now_ms - last_way_check_ms_;
    if (passed_ms < kWayCheckMs) return;
    last_way_check_ms_ = now_ms;
    streams.received_kbps = static_cast<int32_t>(8 * std::exchange(way_bytes_, 0) / passed_ms);
  }
  const int32_t watched_stream = way_is_narrow_ ? 1 : 0;
  const std::vector<uint32_t> uids = participants_.ListActiveParticipants();
  std::vector<uint32_t> senders;
  // A single other user's pictures follow this way.
  if (participants_.ListPresentParticipants().size() > 1) {
    std::ranges::copy_if(uids, std::back_inserter(senders), [&](uint32_t sender) {
      return participants_.GetStreamType(sender) == watched_stream;
    });
  }
  streams.count = static_cast<int32_t>(senders.size());
  streams.senders = std::max(static_cast<int32_t>(uids.size()), 1);
  streams.lost_percent = streams.missing_percent = senders.empty() ? 0 : 100;
  for (const uint32_t sender : senders) {
    streams.lost_percent = std::min(streams.lost_percent, unpacker_->GetUserLossPercent(sender));
  }
  std::optional<int32_t> frame_rate;
  bool changed = false;
  {
    std::lock_guard guard(way_lock_);
    std::erase_if(arrivals_, [&](const auto& entry) {
      return std::ranges::find(uids, entry.first) == uids.end();
    });
    for (const uint32_t sender : senders) {
      const PacketArrival::Figures figures = arrivals_[sender].Take(now_ms);
      streams.missing_percent = std::min(streams.missing_percent, figures.missing_percent);
      if (!figures.queued_ms) continue;
      streams.queued_ms =
          std::min(streams.queued_ms.value_or(*figures.queued_ms), *figures.queued_ms);
    }
    way_.Update(streams, now_ms);
    changed = way_is_narrow_.exchange(way_.IsNarrow()) != way_.IsNarrow();
    frame_rate = way_.FrameRate();
  }
  if (changed) {
    chooseStreams();
  } else if (frame_rate) {
    for (const uint32_t sender : senders) unpacker_->AskForFrameRate(sender, *frame_rate);
  }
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
