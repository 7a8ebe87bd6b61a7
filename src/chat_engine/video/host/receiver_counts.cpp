/*
 * Gathers figures for each sending user between two reports. Only OnPacket creates a user's
 * record; the decoding and drawing notices change records that exist, and Take hands out copies
 * and starts the next period. One lock guards all records, so notices may come from several
 * threads.
 */
#include "chat_engine/video/host/receiver_counts.h"

#include <algorithm>

#include "system_wrappers/clock.h"

namespace OrvanRTC {

// Runs the change under the lock, so it must not call back into this class. A late notice for a
// removed user is dropped and doesn't revive the record.
template <typename Change>
void ReceiverCounts::ChangeKnown(uint32_t uid, Change change) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto user = users_.find(uid);
  if (user != users_.end()) change(user->second);
}

void ReceiverCounts::OnPacket(uint32_t uid, const VideoPacketInfo& packet, int32_t loss_percent) {
  std::lock_guard<std::mutex> guard(lock_);
  const auto [entry, added] = users_.try_emplace(uid);
  VideoReceiverStats& user = entry->second;
  if (added) {
    user = {};
    // The first picture's interval counts from here.
    user.last_render_time_ms = static_cast<int32_t>(Clock::SystemClock()->NowMs());
  }
  user.uid = static_cast<int32_t>(uid);
  user.bytes += packet.length;
  user.packets += 1;
  user.largest_loss_percent = std::max(user.largest_loss_percent, loss_percent);
  // The latest packet decides, unlike the loss above, which keeps its peak.
  user.low_stream = packet.stream != 0;
}

void ReceiverCounts::OnDecoded(uint32_t uid, bool succeeded, int32_t decode_ms) {
  ChangeKnown(uid, [=](VideoReceiverStats& user) {
    if (!succeeded) ++user.decode_failures;
    // Failed attempts add their time too.
    user.decode_sum += decode_ms;
  });
}

void ReceiverCounts::OnPicture(uint32_t uid) {
  ChangeKnown(uid, [](VideoReceiverStats& user) { ++user.decoded_frames; });
}

void ReceiverCounts::OnPictureForWindow(uint32_t uid) {
  ChangeKnown(uid, [](VideoReceiverStats& user) { ++user.render_notices; });
}

void ReceiverCounts::OnDrawn(uint32_t uid, int32_t width, int32_t height, int32_t delay_ms) {
  const auto now_ms = static_cast<uint32_t>(Clock::SystemClock()->NowMs());
  ChangeKnown(uid, [=](VideoReceiverStats& user) {
    if (user.last_render_time_ms != 0) {
      // Unsigned subtraction stays right when the 32-bit time wraps: from 4294967290 to 4 is 10
      // ms.
      const auto interval_ms =
          static_cast<int32_t>(now_ms - static_cast<uint32_t>(user.last_render_time_ms));
      user.largest_render_interval_ms = std::max(user.largest_render_interval_ms, interval_ms);
    }
    user.last_render_time_ms = static_cast<int32_t>(now_ms);
    user.render_width = width;
    user.render_height = height;
    ++user.rendered_frames;
    user.largest_render_delay_ms = std::max(user.largest_render_delay_ms, delay_ms);
  });
}

std::vector<VideoReceiverStats> ReceiverCounts::Take(int32_t interval_ms) {
  std::vector<VideoReceiverStats> taken;
  std::lock_guard<std::mutex> guard(lock_);
  for (auto& [uid, user] : users_) {
    // Set again because the reset below wipes it and a silent user gets no packet to restore it.
    user.uid = static_cast<int32_t>(uid);
    user.report_interval_ms = interval_ms;
    taken.push_back(user);
    // Survives the reset, so that a gap spanning two reports is measured in full at the next drawn
    // picture.
    const int32_t last_render_time_ms = user.last_render_time_ms;
    user = {};
    user.last_render_time_ms = last_render_time_ms;
  }
  return taken;
}

void ReceiverCounts::Remove(std::span<const uint32_t> uids) {
  std::lock_guard<std::mutex> guard(lock_);
  for (const uint32_t uid : uids) users_.erase(uid);
}

}  // namespace OrvanRTC
