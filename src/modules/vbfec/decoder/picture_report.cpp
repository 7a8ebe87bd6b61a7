/*
 * One flag per frame, counted from start_, tells whether it was delivered; whatever has not been
 * marked by the time of the report counts as lost. The Mark methods move the end of the range or
 * change flags, and Take turns the range into messages and lets the next one begin right behind
 * it. Differences of frame numbers are unsigned, so a frame before start_ looks far away and fails
 * the range checks.
 */
#include "modules/vbfec/decoder/picture_report.h"

#include <algorithm>

#include "common/byte_order.h"

namespace OrvanRTC {
namespace {

constexpr int kMaxFramesPerMessage = 255;

}  // namespace

bool PictureReport::Covers(uint32_t frame) const {
  // Those just before the start were reported as lost although some packet of them had come.
  constexpr uint32_t kMostBegun = 16;
  // With start_ at 100, this covers frames 84 to 1108.
  return start_ == 0 || frame - (start_ - kMostBegun) <= kFrames;
}

void PictureReport::BeginAt(uint32_t frame) {
  good_.fill(0);
  start_ = end_ = frame;
  has_frames_ = true;
}

void PictureReport::MarkDelivered(uint32_t frame) {
  if (start_ == 0 || frame - start_ >= kFrames) BeginAt(frame);
  end_ = frame;
  good_[frame - start_] = 1;
}

bool PictureReport::MarkLostBefore(uint32_t frame) {
  if (!has_frames_ || frame <= start_ || frame - start_ > kFrames) return false;
  end_ = frame - 1;
  return true;
}

bool PictureReport::MarkUndecodable(uint32_t frame) {
  if (!has_frames_ || frame - start_ >= kFrames) return false;
  good_[frame - start_] = 0;
  return true;
}

std::vector<BackChannelMessage> PictureReport::Take() {
  std::vector<BackChannelMessage> messages;
  if (!has_frames_) return messages;
  const int frames = static_cast<int>(end_ - start_ + 1);
  int reported = 0;
  // Runs at least once: with nothing new, a message of 0 frames still repeats the history. 300
  // frames make messages of 255 and 45.
  do {
    const int count = std::min(frames - reported, kMaxFramesPerMessage);
    messages.push_back(Build(start_ + reported, count, &good_[reported]));
    reported += count;
  } while (reported < frames);
  good_.fill(0);
  start_ = end_ + 1;
  return messages;
}

BackChannelMessage PictureReport::Build(uint32_t first, int count, const uint8_t* good) {
  // The history must end right before the first frame, or its bits would be read as other frames.
  if (first != last_reported_ + 1) history_ = 0;
  BackChannelMessage message{kMessageGoodBadPictures,
                             std::vector<uint8_t>(5 + (count + kPictureHistoryFrames + 7) / 8)};
  BigEndianWriter writer(message.payload);
  writer.Write8(static_cast<uint8_t>(count));
  writer.Write32(first);
  // The highest bit comes first: bit 9 is 0x40 in the second byte of flags.
  const auto set_bit = [&message](int bit) { message.payload[5 + bit / 8] |= 0x80 >> bit % 8; };
  for (int i = 0; i < count; ++i) {
    if (good[i]) set_bit(i);
  }
  for (int i = 0; i < kPictureHistoryFrames; ++i) {
    if (history_ >> i & 1) set_bit(count + i);
  }
  // Only now, as the message carries the frames before its own.
  for (int i = 0; i < count; ++i) {
    history_ = static_cast<uint8_t>((history_ << 1 | good[i]) & 0x7F);
  }
  last_reported_ = first + count - 1;
  return message;
}

}  // namespace OrvanRTC
