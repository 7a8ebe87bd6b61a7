// A call that loses pictures goes on without key pictures: the far end tells which ones it has, and
// the encoder predicts from those.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <vector>

#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// A decoder's reference pictures as the standard rules them. It tells whether everything that a
// picture is predicted from is there and whole.
class ReferenceModel {
 public:
  bool Receive(const h264_t& h, int id) {
    const h264_slice_header_t& sh = h.sh;
    const int max = 1 << sh.sps->i_log2_max_frame_num;
    const int frame_num = sh.i_frame_num % max;
    const bool reference = h.i_nal_ref_idc != 0;
    if (sh.i_idr_pic_id >= 0) {
      buffer_.clear();
      if (reference) Keep({.long_term = sh.b_long_term_reference != 0, .id = id});
      previous_ = 0;
      return true;
    }
    if (previous_ >= 0) FillGap(frame_num, max);
    const bool intact = sh.i_type == SLICE_TYPE_I || IsThere(sh, frame_num, max, h);
    if (reference) {
      Mark(sh, frame_num, max, {.intact = intact, .frame_num = frame_num, .id = id});
      previous_ = frame_num;
    }
    return intact;
  }
  size_t Size() const { return buffer_.size(); }

 private:
  struct Picture {
    bool intact = true;
    bool long_term = false;
    int frame_num = 0;
    int index = 0;
    int id = -1;
  };
  static constexpr size_t kPictures = 16;

  // Pictures that never arrived still take a place.
  void FillGap(int frame_num, int max) {
    if (frame_num == previous_) return;
    for (int missing = (previous_ + 1) % max; missing != frame_num; missing = (missing + 1) % max) {
      Keep({.intact = false, .frame_num = missing});
    }
  }

  bool IsThere(const h264_slice_header_t& sh, int frame_num, int max, const h264_t& h) const {
    const h264_ref_pic_order_t& order = sh.ref_pic_list_order[0];
    for (const Picture& picture : buffer_) {
      const int difference = order.idc == 1 ? order.arg + 1 : -order.arg - 1;
      const bool named =
          order.idc == 2
              ? picture.long_term && picture.index == order.i_long_term_pic_num
              : !picture.long_term && picture.frame_num == (frame_num + difference + max) % max;
      if (named) return picture.intact && picture.id == h.param.ext.i_ref_frame_id;
    }
    return false;
  }

  void Mark(const h264_slice_header_t& sh, int frame_num, int max, Picture picture) {
    for (int i = 0; i < sh.i_mmco_command_count; ++i) {
      const h264_mmco_t& mmco = sh.mmco[i];
      const auto remove = [this](auto matches) { std::erase_if(buffer_, matches); };
      if (mmco.i_op == MMCO_UNMARK_SHORT_TERM) {
        const int target = (frame_num - mmco.i_difference_of_pic_nums_minus1 - 1 + max) % max;
        remove([=](const Picture& p) { return !p.long_term && p.frame_num == target; });
      } else if (mmco.i_op == MMCO_MAX_LONG_TERM_IDX) {
        remove([&](const Picture& p) {
          return p.long_term && p.index >= mmco.i_max_long_term_idx_plus1;
        });
      } else {
        remove([&](const Picture& p) { return p.long_term && p.index == mmco.i_long_term_idx; });
        picture.long_term = true;
        picture.index = mmco.i_long_term_idx;
      }
    }
    Keep(picture);
  }

  void Keep(const Picture& picture) {
    if (buffer_.size() == kPictures) {
      const auto oldest = std::find_if(buffer_.begin(), buffer_.end(),
                                       [](const Picture& p) { return !p.long_term; });
      if (oldest != buffer_.end()) buffer_.erase(oldest);
    }
    buffer_.push_back(picture);
  }

  std::deque<Picture> buffer_;
  int previous_ = -1;
};

class LossyCall {
 public:
  LossyCall(int sync_interval, int fps) : fps_(fps) {
    H264Trial trial;
    trial.width = clip_.Draw(0).width;
    trial.height = clip_.Draw(0).height;
    trial.fps = fps;
    trial.bitrate = 100;
    trial.speed_level = 1;
    enc_ = OpenForTrial(trial);
    h264enc_control(enc_, kH264SetSyncInterval, sync_interval, nullptr);
    for (int i = 0; i < 64; ++i) pictures_.push_back(clip_.Draw(i));
  }
  ~LossyCall() { h264enc_close(enc_); }

  // One picture; lost, or judged at the far end, which reports 2 to 8 pictures later.
  void Next(bool lost) {
    PassTime(1000 / fps_ + 4);
    Report();
    const uint8_t* data = nullptr;
    const int size = h264enc_encode(enc_, ImageOf(pictures_[number_ % pictures_.size()]), &data);
    ASSERT_GT(size, 0);
    ++number_;
    size_t references = 0;
    while (enc_->enc->frames.reference[references]) ++references;
    ASSERT_LE(references, 16u);
    if (lost) return;

    ++delivered;
    const int id = h264enc_query(enc_, kH264QueryFrame);
    const bool whole = model_.Receive(*enc_->enc, id);
    DrawnPicture shown;
    const bool decoded = decoder_.Decode({data, static_cast<size_t>(size)}, &shown);
    if (!whole) {
      ++broken;
      return;
    }
    ASSERT_TRUE(decoded) << id;
    ASSERT_TRUE(shown == Reconstruction(*enc_)) << id;
    reports_.push_back({number_ + 1 + static_cast<int>(random_() % 7), id});
  }

  bool Chance(int percent) { return static_cast<int>(random_() % 100) < percent; }

  int delivered = 0;
  int broken = 0;

 private:
  struct ReportOf {
    int due;
    int id;
  };

  void Report() {
    int values[65] = {};
    std::erase_if(reports_, [&](const ReportOf& report) {
      if (report.due > number_ || values[0] == 32) return false;
      const int i = ++values[0];
      values[i] = report.id;
      values[32 + i] = 1;
      return true;
    });
    if (values[0]) {
      ASSERT_EQ(h264enc_control(enc_, kH264Acknowledge, 0, values), 0);
    }
  }

  const int fps_;
  const DrawnClip clip_{"pan", 84, 48};
  std::vector<DrawnPicture> pictures_;
  h264enc_t* enc_;
  H264Decoder decoder_;
  ReferenceModel model_;
  std::mt19937 random_{7};
  std::vector<ReportOf> reports_;
  int number_ = 0;
};

// Half an hour in which every fifth picture gets lost. The more often the encoder goes back to a
// confirmed picture, the fewer pictures a loss costs.
TEST(H264LostPictures, CostAFewPicturesAndNoKeyPicture) {
  constexpr int kFps = 15;
  constexpr struct {
    int minutes;
    int sync_interval;
    int decodable;  // per cent of those delivered
  } kCases[] = {{30, 6, 66}, {10, 2, 88}, {10, 1, 99}};
  for (const auto& c : kCases) {
    LossyCall call(c.sync_interval, kFps);
    for (int i = 0; i < c.minutes * 60 * kFps; ++i) {
      call.Next(call.Chance(20));
      if (HasFatalFailure()) FAIL() << "picture " << i << ", interval " << c.sync_interval;
    }
    EXPECT_GE(100 * (call.delivered - call.broken), c.decodable * call.delivered)
        << call.broken << " of " << call.delivered << ", interval " << c.sync_interval;
    const int broken = call.broken;
    for (int i = 0; i < 300; ++i) call.Next(false);
    EXPECT_LE(call.broken - broken, 6) << c.sync_interval;
  }
}

}  // namespace
}  // namespace OrvanRTC
