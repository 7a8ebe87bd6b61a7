// Where the decoding of a stream stands, and which frames go on from there.
#ifndef MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_DECODING_STATE_H_
#define MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_DECODING_STATE_H_

#include <cstdint>

#include "modules/video_coding/main/jitter_buffer/frame_buffer.h"

namespace OrvanRTC {

class VCMDecodingState {
 public:
  void Reset();

  bool in_initial_state() const { return initial_; }  // nothing decoded since the last reset
  uint16_t sequence_number() const { return sequence_number_; }
  uint32_t timestamp() const { return timestamp_; }

  // A frame is taken for decoding; one without packets changes nothing.
  void SetState(const VCMFrameBuffer& frame);
  // Whether it can be decoded after what has been decoded.
  bool ContinuousFrame(const VCMFrameBuffer& frame) const;
  // Whether nothing can come between, so that there is nothing to wait for.
  bool FollowsDirectly(const VCMFrameBuffer& frame) const;
  bool IsOldFrame(const VCMFrameBuffer& frame) const { return IsOld(frame.Timestamp()); }
  bool IsOldPacket(const VCMPacket& packet) const { return IsOld(packet.timestamp); }
  // A late packet of the last decoded frame moves the sequence number on.
  void UpdateOldPacket(const VCMPacket& packet);
  // Passes over a frame without media; false when it must stay.
  bool UpdateEmptyFrame(const VCMFrameBuffer& frame);

 private:
  bool IsOld(uint32_t timestamp) const;
  bool UsesPictureIds(const VCMFrameBuffer& frame) const;
  bool IsNextPictureId(int32_t id) const;
  bool IsNextPacket(const VCMFrameBuffer& frame) const;
  bool StaysInSync(const VCMFrameBuffer& frame) const;

  uint16_t sequence_number_ = 0;  // the highest one that was decoded
  uint32_t timestamp_ = 0;
  // Of the last decoded frame; -1: none.
  int32_t picture_id_ = -1;
  int32_t temporal_id_ = -1;
  int32_t tl0_pic_id_ = -1;
  bool full_sync_ = true;  // all temporal layers can be decoded
  bool initial_ = true;
  bool skipped_packets_ = false;  // since the last key frame
  uint32_t key_frame_timestamp_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CODING_MAIN_JITTER_BUFFER_DECODING_STATE_H_
