// The queue of frames and the rules for a payload's type and kind.
#include "chat_engine/audio/packet_assembler.h"

#include <algorithm>
#include <cstddef>

#include "modules/audio_coding/audio_coding_module.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostFrames = 65;

}  // namespace

FrameKind KindOfFrame(int32_t frame_type) {
  if (frame_type == kDtxPauseFrame) return kPauseKind;
  return frame_type == kDtxKeepAliveFrame ? kKeepAliveKind : kSpeechKind;
}

int32_t PacketAssembler::Configure(int32_t frames, int32_t dropped, int32_t step) {
  if (frames < 1 || dropped < 1 || step < 1) return -1;
  frames_ = frames;
  dropped_ = dropped;
  step_ = step;
  return 0;
}

void PacketAssembler::Reset() { queue_.clear(); }

int32_t PacketAssembler::Add(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                             const uint8_t* data, int32_t length) {
  if (length < 0 || length > kLongestPackedFrame) return -1;
  Frame& frame = queue_.emplace_back();
  std::copy_n(data, length, frame.data);
  frame.length = static_cast<uint8_t>(length);
  frame.payload_type = payload_type;
  frame.kind = KindOfFrame(frame_type);
  frame.timestamp = timestamp;
  if (queue_.size() < kMostFrames) return 0;
  queue_.clear();
  return -1;
}

int32_t PacketAssembler::Pack(BigEndianWriter* out, uint8_t* payload_type, int32_t* kind,
                              uint32_t* timestamp) {
  const auto size = static_cast<int32_t>(out->Remaining());
  const size_t span = static_cast<size_t>((frames_ - 1) * step_ + 1);
  if (queue_.size() < span) return 0;
  int32_t needed = 0;
  for (size_t i = 0; i < span; i += static_cast<size_t>(step_)) needed += queue_[i].length + 1;
  if (needed > size) {
    Tracer(kModuleAudioEngine).Error("Packing too many data (%d) in a packet (%d)!", needed, size);
    return -1;
  }

  *payload_type = queue_.front().payload_type;
  *timestamp = queue_.front().timestamp;
  *kind = kPauseKind;
  for (size_t i = 0; i < span; i += static_cast<size_t>(step_)) {
    const Frame& frame = queue_[i];
    out->Write8(frame.length);
    out->WriteBytes({frame.data, frame.length});
    if (frame.kind == kSpeechKind || (frame.kind == kKeepAliveKind && *kind != kSpeechKind)) {
      *kind = frame.kind;
    }
    // Comfort noise belongs to whatever codec it stands beside.
    if (AudioCodingModule::IsComfortNoise(frame.payload_type)) continue;
    if (AudioCodingModule::IsComfortNoise(*payload_type)) *payload_type = frame.payload_type;
    if (frame.payload_type != *payload_type) {
      queue_.clear();
      Tracer(kModuleAudioEngine).Info("Codec changed, reset packet assembler");
      return 0;
    }
  }

  // The first pause after speech goes out as a keep-alive, a second keep-alive as a pause.
  if (previous_kind_ == kKeepAliveKind && *kind == kKeepAliveKind) {
    *kind = kPauseKind;
  } else {
    if (previous_kind_ == kSpeechKind && *kind == kPauseKind) *kind = kKeepAliveKind;
    previous_kind_ = *kind;
  }
  const auto dropped = std::min<ptrdiff_t>(dropped_, static_cast<ptrdiff_t>(queue_.size()));
  queue_.erase(queue_.begin(), queue_.begin() + dropped);
  return needed;
}

}  // namespace OrvanRTC
