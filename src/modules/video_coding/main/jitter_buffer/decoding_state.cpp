/*
 * Remembers where decoding stands and judges from it whether another frame can follow. SetState
 * records a frame's last packet, timestamp and picture and layer ids; ContinuousFrame and
 * FollowsDirectly compare a candidate with that record. Late packets and empty frames can move the
 * position on without touching the ids.
 */
#include "modules/video_coding/main/jitter_buffer/decoding_state.h"

#include "common/wrapping.h"

namespace OrvanRTC {
namespace {

// Without picture ids nobody can tell whether a skipped packet mattered. For so long after a key
// frame the damage is taken in exchange for moving pictures.
constexpr uint32_t kMaxTicksWithGaps = 120000;

}  // namespace

// The key frame's time survives, so the span of kMaxTicksWithGaps still counts from it.
void VCMDecodingState::Reset() {
  const uint32_t key_frame_timestamp = key_frame_timestamp_;
  *this = {};
  key_frame_timestamp_ = key_frame_timestamp;
}

void VCMDecodingState::SetState(const VCMFrameBuffer& frame) {
  const VCMSessionInfo& session = frame.session();
  if (session.HighSequenceNumber() < 0) return;
  // This and IsNextPacket below compare with the previous frame, so both must run before the
  // fields are overwritten.
  if (!initial_) full_sync_ = StaysInSync(frame);
  if (frame.IsKeyFrame()) {
    skipped_packets_ = false;
    key_frame_timestamp_ = frame.Timestamp();
  } else if (!IsNextPacket(frame)) {
    skipped_packets_ = true;
  }
  // Applies to key frames too: an incomplete one sets again what was cleared above.
  if (!session.complete()) skipped_packets_ = true;
  sequence_number_ = static_cast<uint16_t>(session.HighSequenceNumber());
  timestamp_ = frame.Timestamp();
  picture_id_ = session.PictureId();
  temporal_id_ = session.TemporalId();
  tl0_pic_id_ = session.Tl0PicId();
  initial_ = false;
}

bool VCMDecodingState::StaysInSync(const VCMFrameBuffer& frame) const {
  const VCMSessionInfo& session = frame.session();
  if (session.TemporalId() < 0 || session.Tl0PicId() < 0) return true;
  if (frame.IsKeyFrame() || session.LayerSync()) return true;
  // Once lost, sync comes back only through the cases above.
  if (!full_sync_) return false;
  if (!UsesPictureIds(frame)) return IsNextPacket(frame);
  return session.Tl0PicId() - tl0_pic_id_ <= 1 && IsNextPictureId(session.PictureId());
}

bool VCMDecodingState::ContinuousFrame(const VCMFrameBuffer& frame) const {
  if (frame.IsKeyFrame()) return true;
  if (initial_) return false;
  const VCMSessionInfo& session = frame.session();
  const int32_t temporal_id = session.TemporalId();
  const int32_t tl0_pic_id = session.Tl0PicId();
  if (temporal_id == 0 && tl0_pic_id >= 0) {
    const bool first_with_layers = temporal_id_ < 0 && tl0_pic_id_ < 0;
    // A base layer frame needs just the base frame before it, so lost upper layers do not matter.
    // The id has 8 bits: 0 follows 255.
    if (first_with_layers || tl0_pic_id == ((tl0_pic_id_ + 1) & 0xFF)) return true;
  }
  if (tl0_pic_id != tl0_pic_id_) return false;
  if (!full_sync_ && !session.LayerSync()) return false;
  if (UsesPictureIds(frame)) return IsNextPictureId(session.PictureId());
  // The unsigned difference survives a wrap of the timestamp: 0x100 minus 0xFFFFFF00 is 512 ticks.
  return (!skipped_packets_ && IsNextPacket(frame)) ||
         frame.Timestamp() - key_frame_timestamp_ <= kMaxTicksWithGaps;
}

// Stricter than ContinuousFrame: neither the step between base frames nor the time since a key
// frame excuses a gap.
bool VCMDecodingState::FollowsDirectly(const VCMFrameBuffer& frame) const {
  if (initial_ || IsNextPacket(frame)) return true;
  return UsesPictureIds(frame) && IsNextPictureId(frame.session().PictureId());
}

bool VCMDecodingState::UsesPictureIds(const VCMFrameBuffer& frame) const {
  return picture_id_ != -1 && frame.session().PictureId() != -1;
}

// Picture ids have 7 or 15 bits.
bool VCMDecodingState::IsNextPictureId(int32_t id) const {
  const int32_t next = picture_id_ + 1;
  if (id >= picture_id_) return id == next;
  // A smaller id is next only after a wrap, whose width is told by the last id: 0 follows 127 as
  // well as 32767.
  return id == (next & (picture_id_ >= 0x80 ? 0x7FFF : 0x7F));
}

bool VCMDecodingState::IsNextPacket(const VCMFrameBuffer& frame) const {
  // The cast makes 0 follow 65535.
  return frame.session().LowSequenceNumber() == static_cast<uint16_t>(sequence_number_ + 1);
}

bool VCMDecodingState::IsOld(uint32_t timestamp) const {
  return !initial_ && !IsNewerTimestamp(timestamp, timestamp_);
}

void VCMDecodingState::UpdateOldPacket(const VCMPacket& packet) {
  if (packet.timestamp != timestamp_) return;
  sequence_number_ = LatestSequenceNumber(packet.sequence_number, sequence_number_);
}

bool VCMDecodingState::UpdateEmptyFrame(const VCMFrameBuffer& frame) {
  const VCMSessionInfo& session = frame.session();
  const int32_t high = session.HighSequenceNumber();
  // Nothing is recorded yet to follow on, so the state stays as it is and only a frame of a single
  // sequence number passes.
  if (initial_) return high == session.LowSequenceNumber();
  if (!IsNextPacket(frame)) return false;  // a picture may still come in between
  // The picture and layer ids stay, as the next picture has to follow the last real one.
  sequence_number_ = static_cast<uint16_t>(high);
  timestamp_ = frame.Timestamp();
  return true;
}

}  // namespace OrvanRTC
