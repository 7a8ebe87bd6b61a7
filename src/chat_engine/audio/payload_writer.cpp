// The payload format's writing side.
#include "chat_engine/audio/payload_writer.h"

namespace OrvanRTC {
int32_t PayloadWriter::SetFrameNumberAndInterleave(int32_t frames, int32_t interleave) {
  std::lock_guard<std::mutex> guard(lock_);
  return SetLayout(frames, interleave);
}

int32_t PayloadWriter::SetLayout(int32_t frames, int32_t interleave) {
  if (frames < 1 || frames > 15 || interleave < 0 || interleave > 7 || interleave >= frames) {
    return -1;
  }
  frames_ = frames;
  interleave_ = interleave;
  for (Stream& stream : streams_) {
    stream.assembler.Configure(frames, frames - interleave, 1);
    stream.assembler.Reset();
  }
  return 0;
}

void PayloadWriter::Reset() {
  std::lock_guard<std::mutex> guard(lock_);
  for (Stream& stream : streams_) stream.assembler.Reset();
}

int32_t PayloadWriter::Write(const EncodedFrame& frame, Payload* payload) {
  std::lock_guard<std::mutex> guard(lock_);
  payload->data = buffer_;
  payload->payload_type = frame.payload_type;
  payload->timestamp = frame.timestamp;
  payload->kind = kSpeechKind;
  BigEndianWriter out(buffer_);
  PayloadHeader header = frame.header;
  int32_t result = 1;
  if ((frame.payload_type & 0x7F) == kRedundancyPayloadType) {
    header.Write(&out, true);
    payload->payload_type = kRedundancyPayloadType;
    result = WriteRedundancy(frame, &out);
  } else {
    Stream& stream = streams_[frame.payload_type & kSecondStreamBit ? 1 : 0];
    const bool too_long = frame.length > kLongestPackedFrame;
    if (too_long != stream.frames_too_long) stream.assembler.Reset();
    stream.frames_too_long = too_long;
    if (frames_ == 1 || too_long) {
      header.Write(&out, false);
      out.WriteBytes({frame.data, static_cast<size_t>(frame.length)});
      payload->kind = KindOfFrame(frame.frame_type);
    } else {
      header.frames = static_cast<uint8_t>(frames_);
      header.interleave = static_cast<uint8_t>(interleave_);
      header.Write(&out, false);
      result = WriteSeveral(frame, &stream, &out, payload);
    }
  }
  payload->length = static_cast<int32_t>(out.Position());
  return out.Failed() ? -1 : result;
}

int32_t PayloadWriter::WriteSeveral(const EncodedFrame& frame, Stream* stream, BigEndianWriter* out,
                                    Payload* payload) {
  int32_t length = stream->assembler.Add(frame.frame_type, frame.payload_type & 0x7F,
                                         frame.timestamp, frame.data, frame.length);
  if (length == 0) {
    length =
        stream->assembler.Pack(out, &payload->payload_type, &payload->kind, &payload->timestamp);
  }
  if (length < 0) {
    SetLayout(1, 0);
    return -1;
  }
  if (length == 0) return 0;
  payload->payload_type |= frame.payload_type & kSecondStreamBit;
  return 1;
}

// RFC 2198: the headers of all blocks, then their data, the primary block last.
int32_t PayloadWriter::WriteRedundancy(const EncodedFrame& frame, BigEndianWriter* out) {
  const FragmentationHeader* parts = frame.fragmentation;
  if (!parts || parts->fragmentationVectorSize == 0) return -1;
  const auto& lengths = parts->fragmentationLength;
  const auto& offsets = parts->fragmentationOffset;
  const auto& types = parts->fragmentationPlType;
  const uint32_t size = static_cast<uint32_t>(frame.length);
  if (offsets[0] > size || lengths[0] > size - offsets[0]) return -1;

  // A block header has 10 bits for the length and 14 for the time; what does not fit stays behind.
  const bool has_copy = parts->fragmentationVectorSize > 1 && lengths[1] < 1024 &&
                        parts->fragmentationTimeDiff[1] < 16384;
  if (has_copy) {
    if (offsets[1] > size || lengths[1] > size - offsets[1]) return -1;
    out->Write8(0x80 | types[1]);
    out->Write24(static_cast<uint32_t>(parts->fragmentationTimeDiff[1]) << 10 | lengths[1]);
  }
  out->Write8(types[0] & 0x7F);
  if (has_copy) out->WriteBytes({frame.data + offsets[1], lengths[1]});
  out->WriteBytes({frame.data + offsets[0], lengths[0]});
  return 1;
}

}  // namespace OrvanRTC
