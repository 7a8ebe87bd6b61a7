// Collects the packets of one stream into frames and says which frame can be decoded next.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_JITTER_BUFFER_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_JITTER_BUFFER_H_

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "modules/video_coding/main/jitter_buffer/decoding_state.h"
#include "modules/video_coding/main/jitter_buffer/frame_list.h"
#include "modules/video_coding/main/jitter_buffer/missing_packets.h"
#include "modules/video_coding/main/timing/inter_frame_delay.h"
#include "modules/video_coding/main/timing/jitter_estimator.h"
#include "modules/video_coding/video_coding_module.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

struct VCMNextFrame {
  uint32_t timestamp;
  int64_t arrival_ms;     // of its last packet
  bool follows_directly;  // no packet can come in between any more
};

// Packets come on one thread, frames leave on another, and everything is under one lock. A frame
// that was taken out belongs to whoever took it until ReleaseFrame.
class VCMJitterBuffer {
 public:
  using Deadline = std::chrono::steady_clock::time_point;

  VCMJitterBuffer(const Clock* clock, int32_t vcm_id, int32_t receiver_id, bool master);
  ~VCMJitterBuffer();

  void Flush();
  // retransmitted: the packet made a frame ready of which some had been missing.
  VCMFrameBufferResult InsertPacket(const VCMPacket& packet, bool* retransmitted);

  // The oldest frame that can be decoded, once it is complete.
  std::optional<VCMNextFrame> NextComplete(Deadline deadline);
  // The same when frames with errors are wanted, complete or not.
  std::optional<VCMNextFrame> NextMaybeIncomplete();
  // Until another frame than this one is the next, or the deadline.
  void WaitForOtherThan(uint32_t timestamp, Deadline deadline);
  void EndWaiting();  // of the thread that waits at this moment

  VCMFrameBuffer* ExtractFrame(uint32_t timestamp);  // null when it has gone
  void ReleaseFrame(VCMFrameBuffer* frame);

  uint32_t EstimatedJitterMs();
  void UpdateRtt(uint32_t rtt_ms);

  // Thresholds in ms of round trip, -1 for none: from the low one on the estimate leaves no time
  // for retransmissions, from the high one on they are not waited for.
  void SetNackMode(bool enabled, int32_t low_rtt_ms, int32_t high_rtt_ms);
  bool NackEnabled() const;
  void SetNackSettings(size_t max_list_size, int32_t max_packet_age,
                       int32_t max_incomplete_time_ms);
  std::vector<uint16_t> GetNackList(bool* request_key_frame);
  void SetDecodeErrorMode(VCMDecodeErrorMode mode);

  void IncomingRateStatistics(uint32_t* frame_rate, uint32_t* bitrate);
  VCMFrameCount FrameStatistics() const;
  uint32_t DiscardedPackets() const;
  // False when the next frame has gaps, or none is there and several are on their way.
  bool CompleteSequenceWithNextFrame();
  // Timestamps of the oldest and the newest frame that can be decoded; 0 without any.
  void RenderBufferSize(uint32_t* start, uint32_t* end);
  uint32_t LastDecodedTimestamp() const;
  size_t MemoryBytes() const;  // of all payloads, with room for more

  // For dual decoding: all frames and estimates. The settings of both must be equal.
  void CopyFrom(const VCMJitterBuffer& other);

 private:
  struct WaitingSample {  // of a frame that was decoded before all of it had come
    uint32_t timestamp = 0;
    uint32_t frame_bytes = 0;
    int64_t latest_packet_ms = -1;  // -1: none
  };

  // What follows is called under the lock.
  void FlushLocked();
  VCMFrameBufferResult GetFrame(const VCMPacket& packet, VCMFrameBuffer** frame, FrameList** list);
  bool StreamBeganAnew(const VCMPacket& old_packet);
  VCMFrameBuffer* TakeFreeFrame();
  bool GrowPool();
  void Free(VCMFrameBuffer* frame);
  bool IsFree(const VCMFrameBuffer* frame) const;
  size_t MemoryBytesLocked() const;
  void LimitMemory();

  bool IsContinuousInState(const VCMFrameBuffer& frame, const VCMDecodingState& state) const;
  bool IsContinuous(const VCMFrameBuffer& frame) const;
  bool PassesKeyFrame(const VCMFrameBuffer& frame) const;
  void InsertDecodable(VCMFrameBuffer* frame);
  VCMFrameBuffer* NextFrame() const;
  VCMNextFrame Describe(const VCMFrameBuffer& frame) const;
  void CleanUpOldOrEmptyFrames();
  void CleanUpOldOrEmptyFrames(FrameList* list);
  void ForgetDecodedPackets();
  bool RecycleFramesUntilKeyFrame();
  uint32_t RecycleFrom(FrameList* list, const VCMFrameBuffer** key_frame);
  void BeginWithKeyFrame(const VCMFrameBuffer& key_frame);

  bool UpdateNackList(uint16_t number);
  bool HandleTooLargeNackList();
  bool HandleTooOldPackets(uint16_t latest);
  int32_t PacketAge(uint16_t latest) const;
  bool StartsWithoutKeyFrame() const;
  uint32_t UndecodableTicks() const;

  void CountFrame(const VCMFrameBuffer& frame);
  void UpdateWaitingSample(const VCMPacket& packet, int64_t now_ms);
  void UpdateJitterEstimate(const WaitingSample& sample, bool incomplete);
  void UpdateAveragePackets(size_t packets);

  const Clock* const clock_;
  const Tracer trace_;
  const bool master_;

  mutable std::mutex lock_;  // of all that follows
  std::condition_variable next_frame_changed_;
  uint32_t ended_waits_ = 0;
  std::vector<std::unique_ptr<VCMFrameBuffer>> frames_;
  std::vector<VCMFrameBuffer*> free_frames_;
  FrameList decodable_frames_;   // go on from what was decoded, one after the other
  FrameList incomplete_frames_;  // all others
  VCMDecodingState last_decoded_;
  bool first_packet_since_reset_ = true;

  uint32_t received_[kVideoFrameAltRef + 1] = {};  // complete frames by type
  uint32_t incoming_frame_rate_ = 0;
  uint32_t incoming_bitrate_ = 0;
  int64_t last_rates_ms_;         // when these two were computed
  uint32_t incoming_frames_ = 0;  // since then, like the bits
  uint64_t incoming_bits_ = 0;
  uint32_t drop_count_ = 0;
  uint32_t consecutive_old_packets_ = 0;
  int64_t only_old_packets_since_ms_ = -1;  // -1: the last packet was not old
  uint32_t discarded_packets_ = 0;

  VCMJitterEstimator jitter_estimator_;
  VCMInterFrameDelay inter_frame_delay_;
  WaitingSample waiting_sample_;
  uint32_t rtt_ms_;

  bool nack_ = false;
  int32_t low_rtt_nack_ms_ = -1;
  int32_t high_rtt_nack_ms_ = -1;
  MissingPackets missing_;
  uint16_t latest_received_ = 0;
  size_t max_nack_list_size_ = 0;
  int32_t max_packet_age_ = 0;          // in sequence numbers
  int32_t max_incomplete_time_ms_ = 0;  // 0: no limit

  VCMDecodeErrorMode error_mode_ = kNoErrors;
  float average_packets_per_frame_ = 0;
  int32_t averaged_frames_ = 0;  // counted while the average is new
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_JITTER_BUFFER_H_
