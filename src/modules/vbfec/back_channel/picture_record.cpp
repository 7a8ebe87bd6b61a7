#include "modules/vbfec/back_channel/picture_record.h"

#include <algorithm>
#include <bit>

#include "common/byte_order.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMaxFrames = 1024;
constexpr size_t kBitsStart = 5;  // behind the count and the first frame's number
// A report of frames that long ago, with numbers this low, means that the counting began anew.
constexpr uint32_t kRestartDistance = 45;
constexpr uint32_t kRestartHighestFrame = 100;

struct Report {
  explicit Report(std::span<const uint8_t> payload) {
    BigEndianReader reader(payload);
    count = reader.Read8();
    first_frame = reader.Read32();
  }

  uint32_t count;
  uint32_t first_frame;
};

}  // namespace

bool PictureRecord::IsWhole(std::span<const uint8_t> payload) {
  return payload.size() >= kBitsStart && payload.size() >= kBitsStart + (payload[0] + 7u) / 8;
}

PictureRecord::Outcome PictureRecord::Add(std::span<const uint8_t> payload) {
  const Report report(payload);
  const uint32_t first = report.first_frame;
  const uint32_t recorded = static_cast<uint32_t>(good_.size());
  if (first > UINT32_MAX - 2 * kMaxFrames) return Outcome::kIgnored;  // numbers never get there
  if (recorded > 0) {
    // Reports in between may have been lost; a repeated or old one changes nothing.
    if (first < start_ || first - start_ < recorded) return Outcome::kIgnored;
    if (first - start_ > kMaxFrames) {
      trace_.Error(
          "%s :start_frame_number_local is too big compared with start_frame_number_send_ "
          "(%u/%u)",
          "OrvanRTC::BcManager::OnMessage", first, start_);
      return Outcome::kIgnored;
    }
    good_.resize(first - start_, 0);
  } else {
    if (first < next_) {
      trace_.Warning("%s :Received good bad info for previous frames (%u/%u)",
                     "OrvanRTC::BcManager::OnMessage", first, LastConsumed());
      const bool restarted = next_ - first > kRestartDistance + 1 && first < kRestartHighestFrame;
      return restarted ? Outcome::kCountsAnew : Outcome::kIgnored;
    }
    start_ = first;
  }

  ApplyHistory(payload);
  if (good_.size() + report.count <= kMaxFrames) {
    for (uint32_t i = 0; i < report.count; ++i) {
      good_.push_back(payload[kBitsStart + i / 8] >> (7 - i % 8) & 1);
    }
  }
  return Outcome::kRecorded;
}

// Behind the reported frames' bits come those of the frames before them, the newest first. They say
// again what a lost report said, so they only ever turn a frame good.
void PictureRecord::ApplyHistory(std::span<const uint8_t> payload) {
  const Report report(payload);
  const uint32_t first = report.first_frame;
  size_t position = kBitsStart + report.count / 8;
  if (first <= next_ || position >= payload.size()) return;

  uint32_t bit_count = 8 - report.count % 8;
  uint32_t bits = payload[position++] & (0xFFu >> (8 - bit_count));
  for (; position < payload.size() && bit_count + 8 <= 32; ++position, bit_count += 8) {
    bits = bits << 8 | payload[position];
  }
  if (bits == 0) return;
  const int unused = std::countr_zero(bits);
  bits >>= unused;
  // The lowest bit is now frame first - frames, and the highest, even when it is 0, first - 1.
  uint32_t frames = bit_count - static_cast<uint32_t>(unused);
  if (first < frames) {
    trace_.Error("%s : start_frame_number_local < redundant_num (%u/%u)", "BcManager::BcmFecDecode",
                 first, frames);
    return;
  }
  frames = std::min(frames, first - next_);

  const uint32_t oldest = first - frames;
  if (oldest < start_) {
    const uint32_t offset = start_ - oldest;
    if (offset + good_.size() >= kMaxFrames) {
      trace_.Error("%s : offset too big (%u/%u)", "BcManager::BcmFecDecode", oldest, start_);
      return;
    }
    good_.insert(good_.begin(), offset, 0);
    start_ = oldest;
  }
  for (uint32_t back = 1; back <= frames; ++back) {
    // Counted from the newest frame, whose bit is the highest of all that were read.
    const uint32_t shift = bit_count - static_cast<uint32_t>(unused) - back;
    if (bits >> shift & 1) good_[first - back - start_] = 1;
  }
}

void PictureRecord::ConsumeUpTo(uint32_t last_frame) {
  next_ = last_frame + 1;
  if (last_frame < start_) return;
  const size_t consumed = std::min<size_t>(last_frame - start_ + 1, good_.size());
  good_.erase(good_.begin(), good_.begin() + static_cast<ptrdiff_t>(consumed));
  start_ += static_cast<uint32_t>(consumed);
}

}  // namespace OrvanRTC
