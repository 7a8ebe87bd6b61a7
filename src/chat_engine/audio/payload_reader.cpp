// The payload format's reading side.
#include "chat_engine/audio/payload_reader.h"

#include <strings.h>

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
    if (strcasecmp(codec.plname, "CN") != 0) {
      format.frame_samples = static_cast<uint16_t>(codec.pacsize);
    }
    break;
  }
  return format.frame_samples;
}

void PayloadReader::TellHowling(bool far_end_howls) {
  near_end_->exception_detection()->add_history_flag(far_end_howls);
}

int32_t PayloadReader::Read(uint32_t uid, const uint8_t* payload, int32_t length,
                            uint8_t payload_type, uint32_t timestamp, uint16_t sequence_number) {
  const uint8_t type = payload_type & 0x7F;
  const bool howls = payload[0] & 1;
  const uint8_t loudness = payload[1];
  if (type == kRedundancyPayloadType) {
    const int32_t samples = FrameSamples(uid, payload[2] & 0x7F);
    TellHowling(howls);
    mixer_->SetFrameLayout(uid, samples, 1, 0);
    mixer_->PushPacket(uid, payload + 2, length - 2, payload_type, timestamp, sequence_number,
                       loudness);
    return 0;
  }

  const int32_t frames = payload[2] >> 4;
  const int32_t samples = FrameSamples(uid, type);
  mixer_->SetFrameLayout(uid, samples * frames, frames, payload[2] & 7);
  if (frames == 0) return 1;
  if (frames == 1) {
    TellHowling(howls);
    return mixer_->PushPacket(uid, payload + 3, length - 3, payload_type, timestamp,
                              sequence_number, loudness);
  }

  int32_t result = 1;
  int32_t position = 3;
  for (int32_t i = 0; i < frames; ++i) {
    if (position >= length || payload[position] > length - position - 1) {
      Tracer(kModuleAudioEngine).Warning("ReceivedRawPacket() :Incomplete payload");
      return -1;
    }
    const int32_t size = payload[position];
    TellHowling(howls);
    const int32_t pushed = mixer_->PushPacket(uid, payload + position + 1, size, payload_type,
                                              timestamp + static_cast<uint32_t>(i * samples),
                                              sequence_number, loudness);
    if (pushed < 0 || (pushed == 0 && result == 1)) result = pushed;
    position += 1 + size;
  }
  return result;
}

}  // namespace OrvanRTC
