#include "call_video.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

#include "picture_file.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kClipPictures = 3 * kCallPicturesPerSecond;
constexpr int kCheckUsersEvery = 2 * kCallPicturesPerSecond;  // pictures

double Now() { return std::chrono::duration<double>(Clock::now().time_since_epoch()).count(); }

}  // namespace

bool CallVideo::Enable(OrvanRTC::ChatEngine* engine) {
  if (engine->EnableVideo() != 0) return false;
  video_ = engine->GetVideoEngine();
  if (video_->setCodecResolution(size_.width, size_.height) != 0) return false;
  video_->setHostVideoTransport(this);
  registerVideoFrameObserver(this);
  registerVideoSource(&camera_);
  return true;
}

void CallVideo::Begin() {
  begin_ = Now();
  sender_ = std::thread([this] { SendQueued(); });
  receiver_ = std::thread([this] { Receive(); });
  camera_thread_ = std::thread([this] { Film(); });
}

void CallVideo::Stop() {
  end_ = Now();
  stop_ = true;
  camera_thread_.join();
  registerVideoSource(nullptr);
  video_->clearHostVideoTransport();
  {
    std::lock_guard<std::mutex> guard(queue_lock_);
    queued_.notify_one();
  }
  sender_.join();
  receiver_.join();
  registerVideoFrameObserver(nullptr);
}

void CallVideo::Film() {
  const Clock::time_point begin = Clock::now();
  for (int i = 0; !stop_; ++i) {
    std::this_thread::sleep_until(begin +
                                  std::chrono::microseconds(1000000) * i / kCallPicturesPerSecond);
    const std::vector<uint8_t> picture =
        ToNv21(DrawTestPicture(size_.width, size_.height, i & 0xFFFF, uid_));
    const auto now =
        std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch());
    camera_.push(camera_.context, picture.data(), size_.width, size_.height, 0, now.count());
    ++pictures_sent_;
    if (i % kCheckUsersEvery == 0) video_->checkRemoteUsers();
  }
}

int32_t CallVideo::SendVideoPacket(const OrvanRTC::VideoPacketInfo* info) {
  NetworkPacket packet;
  if (info->length > sizeof(packet.data)) return -1;
  packet.from = uid_;
  packet.video = *info;
  packet.length = info->length;
  memcpy(packet.data, info->data, info->length);
  codec_ = info->codec;
  bytes_sent_ += info->length;
  Queue(packet);
  return 0;
}

int32_t CallVideo::SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) {
  NetworkPacket packet;
  if (length > sizeof(packet.data)) return 0;
  packet.from = uid_;
  packet.to = uid;
  packet.is_message = true;
  packet.length = length;
  memcpy(packet.data, data, length);
  Queue(packet);
  return static_cast<int32_t>(length);
}

void CallVideo::Queue(const NetworkPacket& packet) {
  std::lock_guard<std::mutex> guard(queue_lock_);
  queue_.push_back(packet);
  queued_.notify_one();
}

void CallVideo::SendQueued() {
  std::unique_lock<std::mutex> guard(queue_lock_);
  while (true) {
    queued_.wait(guard, [this] { return stop_ || !queue_.empty(); });
    if (stop_) return;
    const NetworkPacket packet = queue_.front();
    queue_.pop_front();
    guard.unlock();
    network_.SendWaiting(packet);
    guard.lock();
  }
}

// Reads on until the end, or the network would wait for room here.
void CallVideo::Receive() {
  NetworkPacket packet;
  while (!stop_) {
    if (!network_.Receive(&packet, 50)) continue;
    if (packet.is_message) {
      video_->receiveNetMessage(packet.from, packet.data, packet.length);
    } else {
      packet.video.data = packet.data;
      video_->receiveNetPacket(packet.from, &packet.video);
    }
  }
}

// On a thread of each user's own.
bool CallVideo::OnRenderVideoFrame(uint32_t uid, OrvanRTC::VideoFrameInfo* frame) {
  const double after_ms = 1000 * (Now() - begin_);
  Picture picture = CopyPicture(*frame);
  const double difference = LumaDifference(
      picture, DrawTestPicture(picture.width, picture.height, ReadPictureNumber(picture), uid));
  std::lock_guard<std::mutex> guard(seen_lock_);
  Seen& seen = seen_[uid];
  if (seen.figures.pictures++ == 0) seen.figures.first_after_ms = after_ms;
  seen.figures.difference += difference;
  if (uid_ == 1 && uid == 2 && seen.clip.size() < kClipPictures) seen.clip.push_back(picture);
  seen.last = std::move(picture);
  return true;
}

bool CallVideo::WriteFiles(const std::string& folder) const {
  bool written = true;
  for (const auto& [uid, seen] : seen_) {
    const std::string name = folder + "/seen-" + std::to_string(uid_) + "-" + std::to_string(uid);
    written &= WritePng(name + ".png", seen.last);
    if (!seen.clip.empty()) written &= WriteClip(name + ".y4m", seen.clip, kCallPicturesPerSecond);
  }
  return written;
}

VideoReport CallVideo::Report() const {
  static constexpr const char* kCodecs[] = {"none", "VP8 (RTP)", "H.264 (RTP)", "VP8", "H.264"};
  VideoReport report{};
  snprintf(report.codec, sizeof(report.codec), "%s", kCodecs[std::clamp(codec_.load(), 0, 4)]);
  report.pictures_sent = pictures_sent_;
  report.kbit_per_second = 8 * static_cast<double>(bytes_sent_) / 1000 / (end_ - begin_);
  for (const auto& [uid, seen] : seen_) {
    if (uid < 1 || uid > kMostCallUsers) continue;
    report.seen[uid - 1] = seen.figures;
    report.seen[uid - 1].difference /= seen.figures.pictures;
  }
  return report;
}
