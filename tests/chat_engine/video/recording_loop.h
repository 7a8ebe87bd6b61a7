// A looped engine whose packets can be kept, to be handed in again as the test likes.
#ifndef TESTS_CHAT_ENGINE_VIDEO_RECORDING_LOOP_H_
#define TESTS_CHAT_ENGINE_VIDEO_RECORDING_LOOP_H_

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "modules/vbfec/back_channel/messages.h"
#include "tests/chat_engine/video/video_loop.h"

namespace OrvanRTC {

// Lets a test catch the packets of chosen pictures and hand them to the engine later, in whatever
// order and as often as it wants. Record raises a flag that makes SendVideoPacket keep packets in
// place of passing them to VideoLoop; Receive gives one back under a user's id. The callbacks note
// what the engine reports per user, and one lock guards the flag, the kept packets and those
// notes.
class RecordingLoop final : public VideoLoop {
 public:
  explicit RecordingLoop(const std::string& settings = "") : VideoLoop(settings) {
    engine->init();
    engine->setCodecResolution(64, 48);  // pictures of few packets
  }
  // Ends the engine while the lock and the maps that its callbacks use still exist.
  ~RecordingLoop() { EndEngine(); }

  // The packets of one more picture, of which the user of the loop sees nothing.
  std::vector<LoopedPacket> Record(int32_t width, int32_t height, uint8_t luma) {
    {
      // The lock is dropped before the push, as SendVideoPacket takes it for each packet.
      std::lock_guard<std::mutex> guard(notes_lock_);
      recording_ = true;
    }
    PushInTime(width, height, luma);
    std::unique_lock<std::mutex> guard(notes_lock_);
    // Complete once as many packets are here as the first one announces: with a count of 3, sizes
    // 1 and 2 go on waiting. After 20 seconds whatever has come is returned, possibly nothing.
    recorded_more_.wait_for(guard, std::chrono::seconds(20), [this] {
      return !recorded_.empty() && recorded_.size() >= recorded_[0].info.packet_count;
    });
    recording_ = false;
    return std::exchange(recorded_, {});
  }

  // As the network would do it.
  int32_t Receive(uint32_t uid, const LoopedPacket& packet) {
    // The noted pointer was the sender's, so a copy of the info is pointed at the kept bytes, and
    // the same packet can be received again.
    VideoPacketInfo info = packet.info;
    info.data = packet.data.data();
    info.length = static_cast<uint16_t>(packet.data.size());
    return engine->receiveNetPacket(uid, &info);
  }

  int FirstPictures(uint32_t uid) {
    std::lock_guard<std::mutex> guard(notes_lock_);
    return first_pictures_[uid];
  }
  // Since it was last asked for; 0: the user was not reported.
  int32_t TakeIdleMs(uint32_t uid) {
    std::lock_guard<std::mutex> guard(notes_lock_);
    return std::exchange(idle_ms_[uid], 0);
  }

  std::map<uint32_t, int32_t> TakeStreams() {
    std::lock_guard<std::mutex> guard(notes_lock_);
    return std::exchange(streams_, {});
  }

  // Pictures a second that users were asked for.
  std::map<uint32_t, int32_t> TakeFrameRates() {
    std::lock_guard<std::mutex> guard(notes_lock_);
    return std::exchange(frame_rates_, {});
  }

  int32_t SendVideoMessage(uint32_t uid, const uint8_t* data, uint32_t length) override {
    // Strictly longer than the header, so that the rate byte behind it can be read.
    if (length > kBackChannelHeaderSize && data[2] == kMessageSetFrameRate) {
      std::lock_guard<std::mutex> guard(notes_lock_);
      frame_rates_[uid] = data[kBackChannelHeaderSize];
    }
    return VideoLoop::SendVideoMessage(uid, data, length);
  }
  int32_t SendVideoPacket(const VideoPacketInfo* packet) override {
    std::unique_lock<std::mutex> guard(notes_lock_);
    if (!recording_) {
      // Released first, since the callbacks lock the same mutex and may come out of this call.
      guard.unlock();
      return VideoLoop::SendVideoPacket(packet);
    }
    recorded_.push_back({0, false, *packet, {packet->data, packet->data + packet->length}});
    recorded_more_.notify_one();
    return 0;
  }
  void OnFirstFrameDecoded(uint32_t uid, int32_t, int32_t) override {
    std::lock_guard<std::mutex> guard(notes_lock_);
    ++first_pictures_[uid];
  }
  void OnRemoteVideoIdle(uint32_t uid, int32_t idle_ms) override {
    std::lock_guard<std::mutex> guard(notes_lock_);
    idle_ms_[uid] = idle_ms;
  }
  void OnStreamSwitched(uint32_t uid, int32_t stream) override {
    std::lock_guard<std::mutex> guard(notes_lock_);
    streams_[uid] = stream;
  }

 private:
  std::mutex notes_lock_;
  std::condition_variable recorded_more_;
  bool recording_ = false;
  std::vector<LoopedPacket> recorded_;
  std::map<uint32_t, int> first_pictures_;
  std::map<uint32_t, int32_t> idle_ms_;
  std::map<uint32_t, int32_t> streams_;
  std::map<uint32_t, int32_t> frame_rates_;
};

}  // namespace OrvanRTC

#endif  // TESTS_CHAT_ENGINE_VIDEO_RECORDING_LOOP_H_
