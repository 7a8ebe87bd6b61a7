// The payload format's reading side.
#include "chat_engine/audio/payload_reader.h"

#include <span>

#include "chat_engine/audio/output_mixer.h"
#include "chat_engine/audio/payload_writer.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr size_t kMostUsers = 1000;  // whoever is forgotten is looked up again

}  // namespace

int32_t PayloadReader::FrameSamples(uint32_t uid, uint8_t payload_type) {
  std::lock_guard<std::mutex> guard(lock_);
  if (formats_.size() > kMostUsers) formats_.clear();
  Format& format = formats_[uid];
  if (format.payload_type == payload_type) return format.frame_samples;
  CodecInst codec;
  for (int32_t i = 0; AudioCodingModule::Codec(i, &codec) == 0; ++i) {
    if (codec.pltype != payload_type) continue;
    format.payload_type = payload_type;
    if (!AudioCodingModule::IsComfortNoise(payload_type)) {
      format.frame_samples = static_cast<uint16_t>(codec.pacsize);
    }
    return format.frame_samples;
  }
  if (!unknown_types_[payload_type]) {
    Tracer(kModuleAudioEngine)
        .Warning("user %u sends a voice of the unknown payload type %d: it is not heard", uid,
                 payload_type);
  }
  unknown_types_.set(payload_type);
  return format.frame_samples;
}

void PayloadReader::TellHowling(bool far_end_howls) {
  near_end_->exception_detection()->add_history_flag(far_end_howls);
}

int32_t PayloadReader::Read(uint32_t uid, const uint8_t* payload, int32_t length,
                            uint8_t payload_type, uint32_t timestamp, uint16_t sequence_number) {
  const uint8_t type = payload_type & 0x7F;
  const bool is_redundancy = type == kRedundancyPayloadType;
  BigEndianReader reader({payload, static_cast<size_t>(length)});
  const PayloadHeader header = PayloadHeader::Read(&reader, is_redundancy);
  const auto push = [&](std::span<const uint8_t> frame, uint32_t frame_timestamp) {
    TellHowling(header.is_howling);
    return mixer_->PushPacket(uid, frame.data(), static_cast<int32_t>(frame.size()), payload_type,
                              frame_timestamp, sequence_number, header.noise_score);
  };
  if (is_redundancy) {
    const std::span<const uint8_t> blocks = reader.ReadBytes(reader.Remaining());
    mixer_->SetFrameLayout(uid, FrameSamples(uid, blocks[0] & 0x7F), 1, 0);
    push(blocks, timestamp);
    return 0;
  }

  const int32_t samples = FrameSamples(uid, type);
  mixer_->SetFrameLayout(uid, samples * header.frames, header.frames, header.interleave);
  if (header.frames == 1) return push(reader.ReadBytes(reader.Remaining()), timestamp);

  int32_t result = 1;
  for (int32_t i = 0; i < header.frames; ++i) {
    const std::span<const uint8_t> frame = reader.ReadBytes(reader.Read8());
    if (reader.Failed()) {
      Tracer(kModuleAudioEngine).Warning("ReceivedRawPacket() :Incomplete payload");
      return -1;
    }
    const int32_t pushed = push(frame, timestamp + static_cast<uint32_t>(i * samples));
    if (pushed < 0 || (pushed == 0 && result == 1)) result = pushed;
  }
  return result;
}

}  // namespace OrvanRTC
