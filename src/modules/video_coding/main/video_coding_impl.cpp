/*
 * Joins a sending and a receiving half into one module and hands out default codec settings and a
 * table of resolutions. Calls that concern both halves go to the sender first and then to the
 * receiver, even if the sender fails, and the sender's error is the one reported. Either half may
 * be null, and each method settles for itself what that means.
 */
#include "modules/video_coding/main/video_coding_impl.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace OrvanRTC {
namespace {

constexpr int32_t kIdlePeriodMs = 1000;

// Ordered by number of pixels, which is why 512x320 precedes 480x360. Callers select by index, so
// an entry put in the middle shifts those after it.
constexpr struct {
  int32_t width;
  int32_t height;
} kResolutionProfiles[] = {{176, 144}, {264, 216}, {320, 240}, {352, 288},  {512, 320},  {480, 360},
                           {640, 360}, {640, 480}, {960, 540}, {1280, 720}, {1920, 1080}};

}  // namespace

std::shared_ptr<VideoCodingModule> VideoCodingModule::Create(int32_t id) {
  // Both halves run on the same clock, so their times can be compared.
  const Clock* const clock = Clock::SystemClock();
  return std::make_shared<VideoCodingModuleImpl>(std::make_shared<VideoSender>(id, clock),
                                                 std::make_unique<VideoReceiver>(id, clock));
}

int32_t VideoCodingModule::CodecCount() { return 2; }

int32_t VideoCodingModule::GetCodec(int32_t index, VideoCodec* settings) {
  if (!settings) return kVcmParameterError;
  const bool vp8 = index == 0;
  // Checked before the record is touched: a bad index leaves the caller's settings as they were.
  if (!vp8 && index != 1) return kVcmError;
  *settings = {};
  settings->type = vp8 ? kVideoCodecVP8 : kVideoCodecH264;
  strcpy(settings->payload_name, vp8 ? "VP8" : "H264");
  settings->payload_type = vp8 ? kPayloadTypeVP8 : kPayloadTypeH264;
  settings->width = 640;
  settings->height = 360;
  settings->start_bitrate = kStandardStartKbps;
  settings->min_bitrate = 30;
  settings->max_frame_rate = 15;
  settings->max_quantiser = vp8 ? 63 : 37;
  if (vp8) {
    settings->vp8.resilience = 1;
    settings->vp8.temporal_layers = 1;
    settings->vp8.denoising = true;
    settings->vp8.key_frame_interval = 10;
  } else {
    settings->h264.flag = true;
    settings->h264.second_value = 12;
  }
  return kVcmOk;
}

int32_t VideoCodingModule::GetCodecByType(VideoCodecType type, VideoCodec* settings) {
  if (type == kVideoCodecVP8) return GetCodec(0, settings);
  const int32_t result = GetCodec(1, settings);  // what another type leaves in the record, too
  // An unsupported type thus gets the H.264 settings along with an error. A null record keeps its
  // parameter error whatever the type.
  return result == kVcmOk && type != kVideoCodecH264 ? kVcmError : result;
}

int32_t VideoCodingModule::ResolutionProfileCount() {
  return static_cast<int32_t>(std::size(kResolutionProfiles));
}

int32_t VideoCodingModule::GetResolutionProfile(int32_t index, int32_t* width, int32_t* height) {
  // On failure neither output is written. The limit comes from the table's size, so the two cannot
  // drift apart.
  if (index < 0 || index >= ResolutionProfileCount()) return kVcmError;
  *width = kResolutionProfiles[index].width;
  *height = kResolutionProfiles[index].height;
  return kVcmOk;
}

VideoCodingModuleImpl::VideoCodingModuleImpl(std::shared_ptr<VideoSender> sender,
                                             std::unique_ptr<VideoReceiver> receiver)
    : sender_(std::move(sender)), receiver_(std::move(receiver)) {}

VideoCodingModuleImpl::~VideoCodingModuleImpl() {
  // The sender arrives as a shared pointer and may outlive the module, so it is closed here
  // explicitly instead of leaving that to its destruction.
  if (sender_) sender_->Close();
}

int32_t VideoCodingModuleImpl::TimeUntilNextProcess() {
  if (!sender_ || !receiver_) return kIdlePeriodMs;
  // The half that is due sooner sets the pace; Process then runs both.
  return std::min(sender_->TimeUntilNextProcess(), receiver_->TimeUntilNextProcess());
}

int32_t VideoCodingModuleImpl::Process() {
  if (!sender_ || !receiver_) return kVcmError;
  const int32_t sent = sender_->Process();
  const int32_t received = receiver_->Process();
  // A sender result of 0 lets the receiver's through, so 0 and -1 give -1, while -2 and -1 give
  // -2.
  return sent != 0 ? sent : received;
}

int32_t VideoCodingModuleImpl::SetVideoProtection(int32_t kind, bool enable) {
  if (!sender_ || !receiver_) return kVcmError;
  // Nothing is rolled back: if one half refuses, the other keeps the new setting.
  const int32_t sent = sender_->SetVideoProtection(kind, enable);
  const int32_t received = receiver_->SetVideoProtection(kind, enable);
  return sent != 0 ? sent : received;
}

int32_t VideoCodingModuleImpl::AddVideoFrame(const I420VideoFrame& frame,
                                             const VideoContentMetrics* metrics,
                                             const CodecSpecificInfo* info) {
  // Without a sender the frame is dropped and 0 returned, whereas Process reports an error in that
  // case.
  return sender_ ? sender_->AddVideoFrame(frame, metrics, info) : 0;
}

// Both halves report to the same observer. A missing half is passed over silently, as there is no
// result to return.
void VideoCodingModuleImpl::RegisterCodecObserver(CodecObserver* observer) {
  if (sender_) sender_->RegisterCodecObserver(observer);
  if (receiver_) receiver_->RegisterCodecObserver(observer);
}

void VideoCodingModuleImpl::RegisterEncodedDataObserver(EncodedDataObserver* observer) {
  if (sender_) sender_->RegisterEncodedDataObserver(observer);
  if (receiver_) receiver_->RegisterEncodedDataObserver(observer);
}

}  // namespace OrvanRTC
