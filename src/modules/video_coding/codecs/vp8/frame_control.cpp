/*
 * Paces a call's VP8 pictures and settles how coarsely each is coded, through one record shared
 * with the encoder. Decide turns the receivers' reports into a rate, a list of confirmed frames
 * and a go-ahead. OnEncodeAttempt then notes the time, MustCodeAgain weighs what was coded and may
 * prepare a second try, and OnEncoded closes the picture. Decide has to come before
 * OnEncodeAttempt, as it measures from the previous attempt. Start empties the record, which
 * begins a new history.
 */
#include "modules/video_coding/codecs/vp8/frame_control.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <optional>
#include <utility>

#include "common_video/video_packet.h"
#include "modules/vbfec/back_channel/bc_manager.h"
#include "vp8/common/vp8_tables.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kStartTotalKbps = 128;
constexpr float kMainShare = 0.85f;  // of the rate, beside a second stream
constexpr double kStartFrameRate = 12;
// As many as 640 x 360 has.
constexpr int32_t kLargestWithLadder = 230400;  // pixels
constexpr int32_t kFasterThanAnyCall = 60;      // frames a second
constexpr int32_t kSlowestWithLadder = 10;
constexpr double kLadderStep = 0.7071067812;  // halves the area
constexpr double kLowestLadderRate = 9;
constexpr float kLowestShareOfRate = 0.6f;
constexpr float kLowestRate = 6;  // without a ladder
constexpr int32_t kLeastEncoderKbps = 50;
constexpr int32_t kCoarsest = 115;         // quantiser
constexpr int32_t kMostIdleFrames = 60;    // people who sit still have up to 20
constexpr int32_t kCoarserThanAsked = 10;  // are frames whose ids the encoder is given

// Rounds to the nearest even number: 640 at 0.7071 is about 452.5, plus 1 is cut to 453, and
// clearing the lowest bit leaves 452.
int32_t EvenSide(int32_t side, double scale) { return static_cast<int32_t>(side * scale + 1) & ~1; }

// Sizes and frame rates among which the encoder may move.
void FillLadder(const VideoCodec& codec, vid_codec_extra_t* record) {
  const double frame_rate = codec.max_frame_rate;
  record->ladder_enabled =
      codec.width * codec.height <= kLargestWithLadder && codec.max_frame_rate > kSlowestWithLadder;
  record->ladder_frame_rates[0] = static_cast<float>(frame_rate);
  record->ladder_min_frame_rates[0] = std::min(static_cast<float>(frame_rate), kLowestRate);
  record->ladder_widths[0] = codec.width;
  record->ladder_heights[0] = codec.height;
  // Without a ladder just the first rung is filled, and the others stay 0 from the cleared record.
  if (!record->ladder_enabled) return;
  double scale = 1;
  for (int step = 0; step < 4; ++step, scale *= kLadderStep) {
    // The first rung keeps the codec's own size, even an odd one. From 15 frames a second the
    // rungs get 15, 10.6, 9 and 9.
    if (step > 0) {
      record->ladder_frame_rates[step] =
          static_cast<float>(std::max(frame_rate * scale, kLowestLadderRate));
      record->ladder_widths[step] = EvenSide(codec.width, scale);
      record->ladder_heights[step] = EvenSide(codec.height, scale);
    }
    record->ladder_min_frame_rates[step] = record->ladder_frame_rates[step] * kLowestShareOfRate;
  }
}

}  // namespace

void VP8FrameControl::Start(VideoCodec* codec) {
  // A rate of 90 becomes 15 for a picture 640 wide and 30 for a wider one; 60 itself stays.
  if (codec->max_frame_rate > kFasterThanAnyCall) {
    codec->max_frame_rate = codec->width > 640 ? 30 : 15;
  }
  record_ = {};
  // 0 stands for a key frame, so -1 keeps a picture that was not coded yet from passing for one.
  record_.frame_type = record_.saved_frame_type = -1;
  record_.frame_width = codec->width;
  record_.frame_height = codec->height;
  record_.frame_rate = kStartFrameRate;
  record_.target_bitrate = static_cast<int32_t>(codec->start_bitrate);
  record_.frame_rate_adaptation = 1;
  FillLadder(*codec, &record_);

  max_frame_rate_ = codec->max_frame_rate;
  starting_ = true;
  usual_quantiser_.reset();
  idle_frames_ = 0;
  pictures_.Start(codec->width * codec->height, kStartTotalKbps);
}

VP8FrameControl::Decision VP8FrameControl::Decide(int64_t now_ms, bool key_frame_wanted,
                                                  uint32_t* target_kbps) {
  Decision decision;
  if (std::exchange(starting_, false)) return decision;
  const PictureControl::News news =
      pictures_.ReadReports(record_.frame_width * record_.frame_height, record_.frame_rate, now_ms);
  if (news.encoder_kbps) {
    *target_kbps = static_cast<uint32_t>(*news.encoder_kbps);
    if (BcManager::IsDualStreamMode()) {
      *target_kbps = static_cast<uint32_t>(static_cast<float>(*target_kbps) * kMainShare);
    }
    decision.total_kbps = pictures_.TotalKbps();
  }
  const bool key_frame_asked = news.key_frame || key_frame_wanted;
  // While GoodPercent is 0 the pace is not checked; otherwise a request for a key frame gets past
  // it.
  if (pictures_.GoodPercent() != 0) {
    record_.frame_rate = std::min(record_.frame_rate, max_frame_rate_);
    if (!key_frame_asked && !IsDue(static_cast<uint32_t>(now_ms))) return decision;
  }
  const PictureControl::CodedPicture last = LastFrame();
  const std::optional<PictureControl::Decision> next =
      pictures_.Decide(last, key_frame_asked, static_cast<int32_t>(*target_kbps), now_ms);
  if (!next) return decision;

  record_.adaptive_length = next->adaptive_length;
  record_.target_bitrate = next->encoder_kbps;
  record_.fec_level = next->fec_level;
  const auto numbers = pictures_.Confirmations();
  record_.ack_count = static_cast<int32_t>(numbers.size());
  std::ranges::copy(numbers, record_.acked_frame_ids);
  // Where they are rare every frame serves as a reference.
  const uint32_t since_last_ms =
      static_cast<uint32_t>(now_ms) - static_cast<uint32_t>(record_.rate_history[0][0]);
  // The small picture may be left out beside every second number, but not beside a key picture or
  // right after one, nor when the last attempt is 1.5 frame times old, which is 100 ms at 15
  // frames a second.
  record_.skip_second_stream = BcManager::IsDualStreamMode() && !next->key_frame &&
                               !last.key_frame && since_last_ms * max_frame_rate_ < 1500 &&
                               (record_.frame_id - record_.ref2_frame_id) % 2 == 0;
  // OnEncoded goes back to this type if the encoder takes the picture back.
  record_.saved_frame_type = record_.frame_type;
  decision.withheld = false;
  decision.key_frame = next->key_frame;
  decision.total_kbps = next->total_kbps;
  return decision;
}

// --- Frames in a second ---

uint32_t VP8FrameControl::FrameIntervalMs() const {
  return static_cast<uint32_t>(1000 / std::max(record_.frame_rate, 1.0));
}

// Under half an interval is too soon and over a whole one is due; in between, the intervals used
// up in the last second decide. At 15 frames a second an interval is 66 ms and the tolerance 8: 14
// frames have used 924 ms, and 66 more fit into 1008, but after 15 frames with 990 ms they do not.
bool VP8FrameControl::IsDue(uint32_t now_ms) const {
  constexpr uint32_t kWindowMs = 1000;
  const uint32_t interval_ms = FrameIntervalMs();
  const uint32_t tolerance_ms = interval_ms / 8;
  const auto& history = record_.rate_history;
  if (history[0][0] != 0) {
    const uint32_t age_ms = now_ms - static_cast<uint32_t>(history[0][0]);
    if (age_ms < interval_ms / 2) return false;
    if (age_ms > interval_ms) return true;
  }
  // Each frame has used up the interval of its time.
  uint32_t used_ms = 0;
  for (const auto& [time_ms, credit_ms] : history) {
    // A row without credit was not filled since the start, so nothing older is known.
    if (credit_ms == 0) return true;
    if (now_ms - static_cast<uint32_t>(time_ms) > kWindowMs - tolerance_ms) {
      return used_ms == 0 || used_ms + interval_ms <= kWindowMs + tolerance_ms;
    }
    used_ms += static_cast<uint32_t>(credit_ms);
  }
  return true;
}

void VP8FrameControl::OnEncodeAttempt(uint32_t now_ms) {
  auto& history = record_.rate_history;
  // The rows overlap, hence memmove; the oldest one falls out.
  std::memmove(history[1], history[0], sizeof(history) - sizeof(history[0]));
  history[0][0] = static_cast<int32_t>(now_ms);
  history[0][1] = static_cast<int32_t>(FrameIntervalMs());
}

bool VP8FrameControl::MustCodeAgain() {
  constexpr double kTooLarge = 1.4, kTooSmall = 0.5;
  constexpr double kFitsEasily = 60;  // percent of the room for a picture
  record_.part_percent = 0;
  // A key frame stands as it is, whatever its size.
  if (record_.frame_type == 0) return false;
  const int32_t before = record_.frame_quantiser;
  const double bits = record_.frame_statistic;
  double size = pictures_.RelativeSize(static_cast<size_t>(bits / 8), FrameIntervalMs());
  int32_t quantiser = before;
  if (size > kTooLarge) {
    // Where what is new would fit easily the rest only makes the scene finer, and a coarser picture
    // adds nothing.
    const bool fits_easily = record_.new_percent * size < kFitsEasily;
    if ((fits_easily || idle_frames_ == kMostIdleFrames) && !pictures_.IsOverdue()) {
      // At twice the room, 100 / 2 asks for 50 percent. With 20 percent new such a picture fits
      // easily, since 20 * 2 is below 60.
      CodeAgain(before, std::max(static_cast<int32_t>(100 / size), 1));
      return true;
    }
    idle_frames_ = std::min(idle_frames_ + 1, kMostIdleFrames);
    // Kept from the first coarse picture, so that later ones, coarser already, do not replace it.
    if (!usual_quantiser_) usual_quantiser_ = before;
  } else {
    // After coarse ones it may be much smaller than it could be.
    if (!usual_quantiser_ || pictures_.IsOverdue()) return false;
    // Kilobits a second times ms are bits: 200 kbps over 66 ms give 13200, so 5000 bits are 0.38
    // of the share, small enough to go finer.
    size = bits / (std::max(record_.target_bitrate, kLeastEncoderKbps) * FrameIntervalMs());
    if (size > kTooSmall || before <= *usual_quantiser_) {
      usual_quantiser_.reset();
      return false;
    }
    quantiser = *usual_quantiser_;
  }
  // Size is taken to fall as the step grows: a picture twice too large looks for twice the step,
  // up to kCoarsest. For one that is too small the search begins at the finer, usual quantiser.
  const double step = kVp8AcSteps[before] * size;
  while (quantiser < kCoarsest && kVp8AcSteps[quantiser] < step) ++quantiser;
  // An unchanged quantiser is no reason for a second try unless the encoder took the picture back.
  if (record_.frame_dropped == 0 && quantiser == before) return false;
  CodeAgain(quantiser, 0);
  return true;
}

void VP8FrameControl::CodeAgain(int32_t quantiser, int32_t part_percent) {
  record_.ids_supplied = 1;
  record_.frame_id += record_.frame_dropped > 0;  // the encoder took that back, too
  // 50 goes in as 40, and anything below 10 as 0.
  record_.frame_quantiser = std::max(quantiser - kCoarserThanAsked, 0);
  record_.part_percent = part_percent;
}

bool VP8FrameControl::OnEncoded(int64_t now_ms) {
  constexpr int32_t kMacroblock = 256;  // pixels; with less than a bit for each nothing is added
  // At 640 x 480 more than 1200 bits are needed. A picture coded in part leaves the count alone,
  // so partial coding can go on until a whole picture adds something.
  const bool adds_something =
      record_.frame_statistic > record_.frame_width * record_.frame_height / kMacroblock;
  if (adds_something && record_.part_percent == 0) idle_frames_ = 0;
  pictures_.ForgetConfirmations();
  pictures_.OnCoded(LastFrame(), now_ms);
  if (record_.frame_dropped < 1) return true;
  record_.frame_type = record_.saved_frame_type;
  return false;
}

}  // namespace OrvanRTC
