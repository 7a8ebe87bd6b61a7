// Asks remote senders for the stream and the frame rate that are wanted, and takes what the drawn
// streams report.
#include <optional>
#include <span>
#include <vector>

#include "chat_engine/video/engine/video_engine_impl.h"
#include "chat_engine/video/host/video_registrations.h"
#include "common/byte_order.h"
#include "common_video/video_packet.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr size_t kSequenceNumberOffset = 2;  // in an own packet; timestamp and SSRC follow
constexpr int64_t kLongestGapMs = 6000;      // small streams on narrow ways have a picture in 4 s

}  // namespace

// Only 0 and 1 may be asked for here; the 2 that StreamChoice can choose is refused. From then on
// Choose leaves the streams alone where four or more send, unless the rules are overruled.
int32_t VideoEngineImpl::setRemoteVideoStream(uint32_t uid, int32_t stream) {
  if (stream != 0 && stream != 1) return -1;
  {
    std::lock_guard guard(way_lock_);
    stream_choice_.LeaveToHost(true);
    // While the rules choose and the way is narrow, a wish for 0 becomes 1.
    stream = stream_choice_.StreamFor(stream);
  }
  // The lock is free again by now, so that the host is not called under it.
  switchStream(uid, stream);
  return 0;
}

void VideoEngineImpl::switchStream(uint32_t uid, int32_t stream) {
  const int32_t current = participants_.GetStreamType(uid);
  int32_t repeats;
  const int32_t last = participants_.GetWantedStream(uid, &repeats);
  trace_.Info("switchStream (%u): current %d lastRequested %d newRequested %d", uid, current, last,
              stream);
  // Both must match. If stream 1 still comes but 0 was asked for last, a wish for 1 has to go out
  // to take that back.
  if (current == stream && last == stream) return;
  transport_.Tell([&](HostVideoTransport& host) {
    host.OnStreamSwitched(uid, stream);
    trace_.Info("switchStream (%u %d): switch to %d", uid, current, stream);
    participants_.SetWantedStream(uid, stream);
  });
}

// Who only watches is heard of by his reports on this end's pictures. Where none leave, there are
// but rare requests for some, with which he would seem to come and go.
std::optional<bool> VideoEngineImpl::IsGroup() {
  const bool sends = local_send_ && (isCapturing() || ExternalSourceRotation());
  if (sends) return participants_.ListPresentParticipants().size() > 1;
  if (participants_.ListActiveParticipants().size() > 1) return true;
  // Empty means not known, which differs from false: on false Judge forgets the unseen senders, on
  // empty it goes on following them.
  return {};
}

std::vector<StreamChoice::Sender> VideoEngineImpl::ListSenders() const {
  const int64_t now_ms = TickTime::NowMs();
  const bool decodes = !ProfileBool("videoRecording", false);
  std::vector<StreamChoice::Sender> senders;
  for (const uint32_t uid : participants_.ListActiveParticipants()) {
    StreamChoice::Sender sender;
    {
      // Let go at the end of this block, before participants_ is asked again below.
      const auto participant = participants_.GetParticipant(uid);
      // Somebody whose last packet is 6000 ms old still counts as a sender, at 6001 ms no longer.
      if (!participant || now_ms - participant->last_packet_ms > kLongestGapMs) {
        continue;  // the camera is off
      }
      // Without decoding no picture would ever seem to come whole. The present time looks like a
      // new picture at each look, so that UnseenSenders doesn't ask for the small stream.
      sender.decoded_ms = decodes ? participant->decoded_ms : now_ms;
    }
    sender.uid = uid;
    sender.stream = participants_.GetStreamType(uid);
    participants_.GetViewSize(uid, &sender.view_width, &sender.view_height);
    senders.push_back(sender);
  }
  return senders;
}

void VideoEngineImpl::chooseStreams() {
  if (!CustomCodecModeFlag) return;
  // Gathered before way_lock_ is taken, so that the participants are not asked under it.
  const std::vector<StreamChoice::Sender> senders = ListSenders();
  const int32_t layout = participants_.GetLayoutType();
  std::vector<StreamChoice::Wish> wishes;
  {
    std::lock_guard guard(way_lock_);
    wishes = stream_choice_.Choose(senders, layout);
  }
  Ask(wishes);
}

void VideoEngineImpl::Ask(std::span<const StreamChoice::Wish> wishes) {
  for (const StreamChoice::Wish& wish : wishes) {
    // A wish may hold either part. Judge appends the frame rates after the streams, so the
    // switches go out first.
    if (wish.stream) switchStream(wish.uid, *wish.stream);
    if (wish.frame_rate) unpacker_->AskForFrameRate(wish.uid, *wish.frame_rate);
  }
}

// With every packet of a picture.
void VideoEngineImpl::WatchWay(uint32_t uid, const VideoPacketInfo& packet, int64_t now_ms) {
  // Needs at least 12 bytes: 2 skipped, 2 of sequence number, 4 of timestamp and 4 of SSRC. The
  // reads below move the reader on, and a braced list is evaluated from left to right, so the
  // order of the fields must stay that of the packet.
  BigEndianReader header(std::span(packet.data, packet.length).subspan(kSequenceNumberOffset));
  const PacketArrival::Packet position = {.stream = packet.stream,
                                          .sequence_number = header.Read16(),
                                          .index = packet.packet_index,
                                          .timestamp = header.Read32(),
                                          .ssrc = header.Read32()};
  {
    std::lock_guard guard(way_lock_);
    // The lists below are gathered only when the way answers that it is to be judged.
    if (!stream_choice_.OnPacket(uid, position, packet.length, now_ms)) return;
  }
  // The lock is not held while these are gathered, so the host may change who chooses in between;
  // Judge goes by what holds then.
  const std::optional<bool> is_group = IsGroup();
  const std::vector<StreamChoice::Sender> senders = ListSenders();
  const int32_t layout = participants_.GetLayoutType();
  std::vector<StreamChoice::Wish> wishes;
  {
    std::lock_guard guard(way_lock_);
    wishes = stream_choice_.Judge(senders, layout, is_group, now_ms);
  }
  Ask(wishes);
}

void VideoEngineImpl::ForgetWay() {
  std::lock_guard guard(way_lock_);
  // Whether the host or the rules choose stays as it was set.
  stream_choice_.ForgetWay();
}

void VideoEngineImpl::LeaveStreamsToRules(bool leave) {
  std::lock_guard guard(way_lock_);
  // Sets both flags, so that false also takes back what setRemoteVideoStream left to the host.
  stream_choice_.LeaveToRules(leave);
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
  // The new size may cross the border between the streams: in layouts 0 and 1 a shorter side of
  // 279 pixels asks for stream 1, one of 280 for stream 0. User 0 is this end, which has no stream
  // to choose.
  if (uid != 0) chooseStreams();
}

void VideoEngineImpl::OnFrameRendered(uint32_t uid, int32_t width, int32_t height) {
  const auto participant = participants_.GetParticipant(uid);
  // A render thread may still report for a user who has gone; that is dropped.
  if (!participant) return;
  ++participant->rendered_frames;
  ++participant->rendered_frames_in_text;
  participant->video_width = width;
  participant->video_height = height;
}

}  // namespace OrvanRTC
