/*
 * Turns the receivers' reports into rates for H.264's two streams and a frame rate they can
 * follow. Start comes first; then each Decide reads the reports, splits a new rate, updates the
 * frame rate and lets PictureControl judge the picture. That frame rate is used only when the next
 * reports are read.
 */
#include "modules/video_coding/codecs/avcodec/call_control.h"

#include <algorithm>

#include "modules/vbfec/back_channel/bc_manager.h"

namespace OrvanRTC {
namespace {

constexpr double kStartFrameRate = 8;

}  // namespace

void H264CallControl::Start(const Settings& settings) {
  settings_ = settings;
  frame_rate_ = kStartFrameRate;
  const int32_t pixels = settings.width * settings.height;
  main_kbps_ = pixels < PictureControl::kLargePicture ? 200 : 400;
  second_kbps_ = settings.second_kbps / 2;
  pictures_.Start(pixels, main_kbps_);
}

void H264CallControl::ChangeSize(int32_t width, int32_t height) {
  settings_.width = width;
  settings_.height = height;
  pictures_.SetSize(width * height);
  pictures_.BeginAnew(true);
}

std::optional<PictureControl::Decision> H264CallControl::Decide(
    const PictureControl::CodedPicture& last, bool key_frame_wanted, int64_t now_ms) {
  const PictureControl::News news =
      pictures_.ReadReports(settings_.width * settings_.height, frame_rate_, now_ms);
  if (news.encoder_kbps) SetRate(*news.encoder_kbps);
  UpdateFrameRate();
  return pictures_.Decide(last, news.key_frame || key_frame_wanted, main_kbps_, now_ms);
}

void H264CallControl::SetRate(int32_t kbps) {
  main_kbps_ = kbps;
  if (!BcManager::IsDualStreamMode()) return;
  // With 500 kbps, a share of 0.25 and at most 60 for the second stream, 125 is cut to 60 and the
  // main stream keeps 440.
  const auto share = static_cast<int32_t>(static_cast<float>(kbps) * settings_.second_share);
  second_kbps_ = std::min(settings_.second_kbps, share);
  main_kbps_ -= second_kbps_;
}

void H264CallControl::UpdateFrameRate() {
  const int32_t good_percent = pictures_.GoodPercent();
  const int32_t macroblocks = settings_.width * settings_.height / 256;
  if (good_percent == 0 || macroblocks == 0) return;
  const int32_t delay_steps = std::clamp((pictures_.MinRoundTripMs() - 50) / 50, 0, 10);
  // 200 kbps at 320x240 (300 blocks) and a 150 ms round trip give 200000 / (20 * 300) = 33
  // pictures a second.
  const int64_t by_rate = int64_t{main_kbps_} * 1000 / ((delay_steps + 18) * macroblocks);
  const int32_t by_loss = 800 / (good_percent * 34 / 100 + 66);
  frame_rate_ = std::min<double>(static_cast<double>(std::max<int64_t>(by_rate, by_loss)),
                                 settings_.max_frame_rate);
}

H264CallControl::Acknowledgements H264CallControl::ListConfirmations() const {
  const auto numbers = pictures_.Confirmations();
  // Statuses start behind all 32 number slots: three confirmations fill entries 1 to 3 and 33 to
  // 35.
  Acknowledgements list = {static_cast<int>(numbers.size())};
  std::ranges::copy(numbers, list.begin() + 1);
  std::fill_n(list.begin() + 1 + kTraits.most_confirmations, numbers.size(), 1);
  return list;
}

}  // namespace OrvanRTC
