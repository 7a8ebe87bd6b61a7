#include "chat_engine/video/host/sent_counts.h"

namespace OrvanRTC {

void SentCounts::OnPicture(int32_t width, int32_t height) {
  main_.width = width;
  main_.height = height;
  second_.width = width / 2;
  second_.height = height / 2;
}

void SentCounts::OnPacket(int32_t stream, size_t bytes, int32_t frame_number) {
  Stream& sent = stream == 0 ? main_ : second_;
  sent.bytes += static_cast<int32_t>(bytes);
  ++sent.packets;
  if (sent.last_frame_number.exchange(frame_number) == frame_number) return;
  ++pictures_;
  if (stream != 0) ++sent.frames;
}

VideoSendStreamStats SentCounts::Take(Stream* stream) {
  VideoSendStreamStats taken = {};
  taken.width = stream->width;
  taken.height = stream->height;
  taken.last_frame_number = stream->last_frame_number;
  taken.bytes = stream->bytes.exchange(0);
  taken.frames = stream->frames.exchange(0);
  taken.packets = stream->packets.exchange(0);
  return taken;
}

void SentCounts::Take(VideoSendStats* sent) {
  sent->main_stream = Take(&main_);
  sent->second_stream = Take(&second_);
  sent->delivered_frames = captured_.exchange(0);
}

}  // namespace OrvanRTC
