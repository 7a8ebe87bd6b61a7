/*
 * Creates the audio coding module, gives it its first state and answers questions about the codec
 * table. The static queries work on ACMCodecDB alone and need no module object. The constructor
 * takes its default payload types from the same table and then initializes the receiver, while
 * ChangeId later passes a new id to the tracer, the encoders and the receiver.
 */
#include "modules/audio_coding/audio_coding_module.h"

#include "modules/audio_coding/audio_coding_module_impl.h"
#include "modules/audio_coding/send/codec_database.h"
#include "system_wrappers/clock.h"

namespace OrvanRTC {

AudioCodingModule* AudioCodingModule::Create(int32_t id) {
  return Create(id, Clock::SystemClock());
}

AudioCodingModule* AudioCodingModule::Create(int32_t id, Clock* clock) {
  // The caller owns the object and must delete it.
  return new AudioCodingModuleImpl(id, clock);
}

int32_t AudioCodingModule::NumberOfCodecs() { return ACMCodecDB::kNumCodecs; }

int32_t AudioCodingModule::Codec(int32_t list_id, CodecInst* codec) {
  return ACMCodecDB::Codec(list_id, codec);
}

bool AudioCodingModule::IsComfortNoise(uint8_t payload_type) {
  for (int id = 0; id < ACMCodecDB::kNumCodecs; ++id) {
    CodecInst row;
    // The order matters: row is filled by Codec, so its payload type is read only after that call
    // succeeded. The match is against the table's numbers, not those a module was given through
    // RegisterSendCodec.
    if (ACMCodecDB::IsComfortNoise(id) && ACMCodecDB::Codec(id, &row) == 0 &&
        row.pltype == payload_type) {
      return true;
    }
  }
  return false;
}

bool AudioCodingModule::IsCodecValid(const CodecInst& codec) {
  if (ACMCodecDB::CodecNumber(codec) >= 0) return true;
  Tracer(kModuleAudioCoding).Error("Invalid codec setting");
  return false;
}

AudioCodingModuleImpl::AudioCodingModuleImpl(int32_t id, Clock* clock, CodecFactory create_codec)
    : trace_(kModuleAudioCoding, id),
      create_codec_(std::move(create_codec)),
      acm_crit_sect_(CriticalSectionWrapper::Create()),
      receiver_(JitterBuffer::Config(), clock),
      callback_crit_sect_(CriticalSectionWrapper::Create()),
      observer_crit_sect_(CriticalSectionWrapper::Create()) {
  // Payload type -1 marks that no codec is registered yet.
  const CodecInst none = {-1, "noCodecRegistered", 0, 0, 0, 0};
  send_codec_inst_ = none;
  secondary_send_codec_inst_ = none;
  const auto payload_type = [](const char* name, int rate_hz) {
    CodecInst row;
    ACMCodecDB::Codec(ACMCodecDB::CodecId(name, rate_hz, 1, -1), &row);
    return static_cast<uint8_t>(row.pltype);
  };
  red_pltype_ = payload_type("RED", -1);
  cng_nb_pltype_ = payload_type("CN", 8000);
  cng_wb_pltype_ = payload_type("CN", 16000);
  cng_swb_pltype_ = payload_type("CN", 32000);
  fragmentation_.EnsureSize(kMaxFragments);
  ResetFragmentation(kMaxFragments);

  receiver_.set_id(id);
  // A constructor has no result to give, so a failure is only traced and the object exists all the
  // same.
  if (InitializeReceiver() < 0) Fail("Cannot initialize receiver");
  trace_.Memory("Created");
}

AudioCodingModuleImpl::~AudioCodingModuleImpl() { trace_.Memory("Destroyed"); }

int32_t AudioCodingModuleImpl::Fail(const char* message) const {
  trace_.Error("%s", message);
  return -1;
}

int32_t AudioCodingModuleImpl::ChangeId(int32_t id) {
  std::lock_guard guard(*acm_crit_sect_);
  trace_ = Tracer(kModuleAudioCoding, id);
  for (const auto& codec : codecs_) {
    // Slots stay null until their codec is first registered.
    if (codec) codec->SetUniqueID(id);
  }
  if (secondary_encoder_) secondary_encoder_->SetUniqueID(id);
  receiver_.set_id(id);
  return 0;
}

}  // namespace OrvanRTC
