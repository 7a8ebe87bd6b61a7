// A call that loses pictures goes on without key pictures: the far end tells which ones it has, and
// the encoder predicts from those.
#include <gtest/gtest.h>

#include <random>
#include <span>
#include <vector>

#include "modules/video_coding/codecs/avcodec/decoder/parser_264.h"
#include "tools/h264_judge/decoder.h"
#include "tools/h264_judge/trial.h"

namespace OrvanRTC {
namespace {

// Plays both ends of a lossy call. Each Next delivers the confirmations that have fallen due,
// codes one picture, and then either drops it or passes it to a parser and a decoder whose picture
// must equal the encoder's own reconstruction. Whole pictures are queued in reports_ and reach the
// encoder some pictures later, with number_ as the clock. The tests vary the loss, the sync
// interval and the settings through Encoder(). An ASSERT inside Next leaves only Next, so a caller
// has to look at HasFatalFailure.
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
    // Integer division makes this 66 + 4 = 70 at 15 pictures a second, a little more than one
    // picture lasts.
    PassTime(1000 / fps_ + 4);
    // Confirmations go in before the picture is coded, so that it can already be predicted from
    // what they confirm.
    Report();
    const uint8_t* data = nullptr;
    const int size = h264enc_encode(enc_, ImageOf(pictures_[number_ % pictures_.size()]), &data);
    ++number_;
    // A skipped picture has no bytes to judge. It has already advanced number_, so waiting reports
    // still come due.
    if (enc_->enc->fdec->b_skip_frame) return;
    ASSERT_GT(size, 0);
    size_t references = 0;
    while (enc_->enc->frames.reference[references]) ++references;
    ASSERT_LE(references, 16u);
    // The encoder is not told of a loss; it can only notice that no confirmation comes.
    if (lost) return;

    ++delivered;
    const int id = h264enc_query(enc_, kH264QueryFrame);
    const std::span unit{data, static_cast<size_t>(size)};
    const bool whole = parser264_parse_access_unit(&parser_, unit, static_cast<uint32_t>(id)) == 1;
    DrawnPicture shown;
    const bool decoded = decoder_.Decode(unit, &shown);
    if (!whole) {
      ++broken;
      return;
    }
    ASSERT_TRUE(decoded) << id;
    ASSERT_TRUE(shown == Reconstruction(*enc_)) << id;
    // number_ already counts this picture. Picture 10 leaves it at 11, so the report is due at 12
    // to 18 and may overtake those of earlier pictures.
    reports_.push_back({number_ + 1 + static_cast<int>(random_() % 7), id});
  }

  bool Chance(int percent) { return static_cast<int>(random_() % 100) < percent; }

  h264enc_t* Encoder() { return enc_; }

  int delivered = 0;
  int broken = 0;

 private:
  struct ReportOf {
    int due;
    int id;
  };

  void Report() {
    // The layout is a count, then up to 32 ids from index 1, then their flags from index 33: the
    // third report fills values[3] and values[35]. The predicate both collects and removes, and
    // reports beyond 32 stay queued for the next call.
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
  Parser264Context parser_;
  // The fixed seed repeats the same losses and delays in every run; both draw from this one
  // sequence.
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
    // Once the losses end, confirmations get through again, so at most 6 of these 300 pictures may
    // still lack a reference.
    for (int i = 0; i < 300; ++i) call.Next(false);
    EXPECT_LE(call.broken - broken, 6) << c.sync_interval;
  }
}

// Whatever happens to the first picture that needs another parameter set, those behind it decode.
TEST(H264LostPictures, NewSettingsArriveWithALaterPicture) {
  enum { kLost, kSkipped, kLostAndChangedBack };
  for (const int fate : {kLost, kSkipped, kLostAndChangedBack}) {
    LossyCall call(6, 15);
    // Reports take at most 8 pictures, so by now the encoder has confirmed pictures to predict
    // from.
    for (int i = 0; i < 20; ++i) call.Next(false);
    h264enc_t* const enc = call.Encoder();
    const auto set_transform = [enc](int allowed) {
      enc->enc->param.analyse.b_transform_8x8 = allowed;
      h264enc_control(enc, kH264CountCaller, 0, nullptr);
    };
    set_transform(1);
    if (fate == kSkipped) {
      enc->enc->b_skip_enabled = 1;
      h264enc_control(enc, kH264SetExternalSkip, 1, nullptr);
      h264enc_control(enc, kH264SetMinFps, 100, nullptr);
      h264enc_control(enc, kH264RequestSkip, 1, nullptr);
    }
    call.Next(fate != kSkipped);
    if (fate == kSkipped) {
      ASSERT_TRUE(enc->enc->fdec->b_skip_frame);
      h264enc_control(enc, kH264RequestSkip, 0, nullptr);
    }
    // Here one picture with the new setting arrives, and then the first one after the return to
    // the old setting is lost.
    if (fate == kLostAndChangedBack) {
      call.Next(false);
      set_transform(0);
      call.Next(true);
    }
    for (int i = 0; i < 30; ++i) {
      call.Next(false);
      if (HasFatalFailure()) FAIL() << "fate " << fate << ", picture " << i;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
