/*
 * Measures a stream's rate and delay in windows that packets open and close. The first packet of a
 * window sets its starting points, later ones add bytes and update the estimate of the queue, and
 * the one that closes it yields the figures. Arrivals are converted to the 90 kHz clock of the
 * timestamps, so that their difference shows changes in the time on the way. Delay extremes and
 * the first readings of the stream outlive a window; a new SSRC replaces them.
 */
#include "modules/vbfec/decoder/bandwidth_window.h"

#include <algorithm>
#include <utility>

#include "common/numbers.h"
#include "common/wrapping.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kTicksPerMs = 90;
constexpr uint32_t kWindowTicks = 1000 * kTicksPerMs;
// The sender must learn soon that the link has become narrow.
constexpr uint32_t kShortWindowTicks = 100 * kTicksPerMs;
constexpr int32_t kGrownQueueTicks = 90 * kTicksPerMs;
constexpr int32_t kNoQueueTicks = 30 * kTicksPerMs;
constexpr uint32_t kYoungQueueTicks = 60 * kTicksPerMs;
constexpr uint16_t kWindowPackets = 90;

}  // namespace

void BandwidthWindow::Readings::Add(uint32_t value) {
  // After Clear the values go in from index 0 again, so the first count_ entries are the valid
  // ones.
  newest_ = count_ == 0 ? 0 : (newest_ + 1) % values_.size();
  values_[newest_] = value;
  if (!IsFull()) ++count_;
}

uint32_t BandwidthWindow::Readings::Average() const {
  const uint32_t newest = values_[newest_];
  int64_t sum = 0;
  // Distances from the newest reading survive a wrap: with 10 the newest and another 20 ticks
  // older, the average is 10 - 20 / 2 = 0. At least one reading is needed, or the division fails.
  for (size_t i = 0; i < count_; ++i) sum += TimestampDifference(values_[i], newest);
  return newest + static_cast<uint32_t>(sum / static_cast<int64_t>(count_));
}

void BandwidthWindow::Wait::BeginStream(uint32_t took) {
  now_ = {took, took};
  // Filled completely, so that the minimum of the latest five never sees values of another stream.
  latest_.fill(took);
}

void BandwidthWindow::Wait::BeginWindow(uint32_t took) {
  before_ = std::exchange(now_, {took, took});
}

int32_t BandwidthWindow::Wait::Add(uint32_t took, bool keeps_order) {
  const auto is_less = [](uint32_t a, uint32_t b) { return TimestampDifference(a, b) < 0; };
  now_.quickest = std::min(now_.quickest, took, is_less);
  now_.slowest = std::max(now_.slowest, took, is_less);
  latest_[oldest_] = took;
  oldest_ = (oldest_ + 1) % latest_.size();
  if (!keeps_order) {
    // A single late packet may be jitter. A queue counts only when even the quickest of the last
    // five took longer than the slowest of the window before.
    took = *std::ranges::min_element(latest_, is_less);
    if (!is_less(before_.slowest, took)) return 0;
  }
  return TimestampDifference(took, std::min(now_.quickest, before_.quickest, is_less));
}

std::optional<BandwidthFigures> BandwidthWindow::OnPacket(int64_t now_ms,
                                                          const FecPacketInfo& packet,
                                                          size_t size) {
  const auto arrival = static_cast<uint32_t>(now_ms * kTicksPerMs);
  const bool known_stream = has_stream_ && packet.ssrc == ssrc_;
  if (running_ && known_stream) {
    const bool newer_timestamp = IsNewerTimestamp(packet.timestamp, last_timestamp_);
    const bool newer_packet = IsNewerSequenceNumber(packet.sequence_number, last_sequence_number_);
    // A window ends where one of the numbers wraps.
    if ((packet.timestamp < last_timestamp_ && newer_timestamp) ||
        (packet.sequence_number < last_sequence_number_ && newer_packet)) {
      // The packet that wraps is not counted at all; the next one opens a window. So plain
      // differences from the window's first numbers suffice below.
      running_ = false;
      return {};
    }
    if (newer_timestamp) last_timestamp_ = packet.timestamp;
    if (newer_packet) {
      last_sequence_number_ = packet.sequence_number;
    } else {
      overtaken_arrival_ = arrival;
    }
    received_bytes_ += static_cast<int64_t>(size);
    if (!first_arrivals_.IsFull()) {
      first_arrivals_.Add(arrival);
      first_timestamps_.Add(packet.timestamp);
    }
  } else {
    if (!known_stream) {
      for (Readings* readings :
           {&latest_arrivals_, &latest_timestamps_, &first_arrivals_, &first_timestamps_}) {
        readings->Clear();
      }
      first_arrivals_.Add(arrival);
      first_timestamps_.Add(packet.timestamp);
      ssrc_ = packet.ssrc;
      least_ = arrival - packet.timestamp;
      has_stream_ = true;
      wait_.BeginStream(arrival - packet.timestamp);
    }
    running_ = true;
    // One ms per window lets the minimum follow a way that stays longer, while a quicker packet
    // lowers it again at once.
    least_ += kTicksPerMs;  // clocks drift, and ways become longer
    wait_.BeginWindow(arrival - packet.timestamp);
    queue_arrival_ = arrival;
    bytes_before_queue_ = 0;
    first_arrival_ = arrival;
    first_timestamp_ = last_timestamp_ = packet.timestamp;
    first_sequence_number_ = last_sequence_number_ = packet.sequence_number;
    received_bytes_ = 0;
  }
  latest_arrivals_.Add(arrival);
  latest_timestamps_.Add(packet.timestamp);

  const uint32_t arrival_span = arrival - first_arrival_;
  const uint32_t media_span = last_timestamp_ - first_timestamp_;
  const auto packets = static_cast<uint16_t>(last_sequence_number_ - first_sequence_number_);
  const uint32_t took = arrival - last_timestamp_;  // overtaken packets don't count
  const bool keeps_order = !overtaken_arrival_ || arrival - *overtaken_arrival_ > 2 * kWindowTicks;
  const int32_t queued = wait_.Add(took, keeps_order);
  // Without a queue the starting point moves along with each packet. The first packet above 30 ms
  // sets it a last time, and it then stays while the queue lasts.
  if (!std::exchange(was_queued_, queued > kNoQueueTicks)) {
    queue_arrival_ = arrival;
    bytes_before_queue_ = received_bytes_;
  }
  if (TimestampDifference(took, least_) < 0) least_ = took;
  // Compared with the least of the stream, not of two windows, because a standing queue soon
  // raises the quickest of both windows.
  passes_at_once_ = keeps_order && TimestampDifference(took, least_) <= kGrownQueueTicks;
  const bool is_queued = queued > kGrownQueueTicks;
  // Ends the window after 100 ms instead of a full second, once the wait exceeds 90 ms.
  const bool queue_grows = is_queued && arrival_span > kShortWindowTicks;
  if (arrival_span < kWindowTicks && packets < kWindowPackets && !queue_grows) return {};
  // A queue that has just begun doesn't show the width yet.
  if (was_queued_ && keeps_order && !queue_grows && arrival_span < kWindowTicks * 5 / 4) return {};
  if (media_span == 0 || arrival_span < kTicksPerMs) return {};  // a burst: nothing to divide by

  // Media of 90000 ticks that takes 99000 to arrive gives -9000, which is -10 percent.
  const int64_t faster = static_cast<int64_t>(media_span) - arrival_span;
  // What a queue lets through says how wide the link is now.
  const int64_t bytes = is_queued ? received_bytes_ - bytes_before_queue_ : received_bytes_;
  // Bytes and time must start at the same packet: the first of the queue, or else the first of the
  // window. Neither count includes that packet's own bytes, as they came before the span.
  const uint32_t span = is_queued ? arrival - queue_arrival_ : arrival_span;
  // What a pause has held up comes at once, and shows no width.
  if (is_queued && span < kYoungQueueTicks) return {};
  // Bytes * 8 * 1000 / ms: 125000 bytes in 1000 ms are 1000000 bit/s, reported as 1000 kbit/s.
  const int64_t bits_per_s = bytes * 8000 / (span / kTicksPerMs);
  // Averages of up to ten readings at either end smooth jitter. If arrivals have advanced 50 ms
  // more than the media since the stream began, the result is -50.
  const uint32_t media_time = latest_timestamps_.Average() - first_timestamps_.Average();
  const uint32_t arrival_time = latest_arrivals_.Average() - first_arrivals_.Average();
  // The closing packet belongs to this window alone. A queue that persists is measured anew from
  // the first packet of the next one.
  running_ = false;
  return BandwidthFigures{
      .bandwidth_kbps = static_cast<uint32_t>(bits_per_s / 1000),
      .delay_indicator = SaturateToInt32(faster * 100 / media_span),
      .accumulated_indicator_ms =
          TimestampDifference(media_time, arrival_time) / static_cast<int32_t>(kTicksPerMs)};
}

}  // namespace OrvanRTC
