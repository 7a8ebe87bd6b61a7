// The sending side: which codec sends, and with what.
#include <algorithm>

#include "modules/audio_coding/audio_coding_module_impl.h"

namespace OrvanRTC {
namespace {

// Goes by payload name alone. InitEncoder uses the answer to hand the rate kept by SetZelkBitRate
// to the encoder, and ChangeCurrentCodec to initialize the encoder again even when the packet size
// stays the same.
bool TakesZelkRate(const CodecInst& codec) {
  return SamePayloadName(codec.plname, "ZELK") || SamePayloadName(codec.plname, "DRIM");
}

}  // namespace

// Returns a plain pointer into codecs_, which keeps ownership, so callers hold acm_crit_sect_
// while they use it. An index of 0 or more implies a filled slot, because RegisterNewCodec sets
// the index only after the codec exists. Without a send codec the operation's name is logged and
// the result is null, which callers have to check.
ACMGenericCodec* AudioCodingModuleImpl::SendWrapper(const char* operation) const {
  if (current_send_codec_idx_ >= 0) return codecs_[current_send_codec_idx_].get();
  trace_.Error("%s failed: No send codec is registered.", operation);
  return nullptr;
}

// Clears all kMaxFragments entries whatever the size, so that no old length or payload type
// survives. The offsets divide the payload buffer into equal slots: fragment 0 starts at 0,
// fragment 1 at kMaxPayloadBytes, and so on. The size only sets how many entries count.
void AudioCodingModuleImpl::ResetFragmentation(int size) {
  for (int i = 0; i < kMaxFragments; ++i) {
    fragmentation_.fragmentationOffset[i] = i * kMaxPayloadBytes;
    fragmentation_.fragmentationLength[i] = 0;
    fragmentation_.fragmentationTimeDiff[i] = 0;
    fragmentation_.fragmentationPlType[i] = 0;
  }
  fragmentation_.fragmentationVectorSize = static_cast<uint16_t>(size);
}

void AudioCodingModuleImpl::ClearRed(int fragments) {
  std::fill(std::begin(red_buffer_), std::end(red_buffer_), uint8_t{0});
  ResetFragmentation(fragments);
  is_first_red_ = true;
}

int32_t AudioCodingModuleImpl::InitializeSender() {
  std::lock_guard guard(*acm_crit_sect_);
  current_send_codec_idx_ = -1;
  send_codec_inst_ = CodecInst();
  // Only the encoders inside the wrappers are torn down. The wrappers stay in their slots, so a
  // later RegisterNewCodec finds them there and initializes them instead of creating new ones.
  for (const auto& codec : codecs_) {
    if (codec) codec->DestructEncoder();
  }
  is_first_red_ = true;
  // RED decides the fragment count when both are on: 2 with RED, 0 with a secondary encoder alone.
  if (red_enabled_ || secondary_encoder_) ClearRed(red_enabled_ ? 2 : 0);
  return 0;
}

int32_t AudioCodingModuleImpl::ResetEncoder() {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("ResetEncoder");
  return wrapper ? wrapper->ResetEncoder() : -1;
}

// ---- The codec

int AudioCodingModuleImpl::ValidateSendCodec(const CodecInst& codec, bool primary) const {
  // Anything but 1 and 2 stops here, 0 and negative counts included. The limit of the particular
  // codec can be checked only once its id is known.
  if (codec.channels != 1 && codec.channels != 2) {
    trace_.Error("Wrong number of channels (%d, only mono and stereo are supported) for %s encoder",
                 codec.channels, primary ? "primary" : "secondary");
    return -1;
  }
  const int codec_id = ACMCodecDB::CodecNumber(codec);
  if (codec_id < 0) return Fail("Invalid codec setting for the send codec.");
  // A codec may allow less than stereo: with a ChannelSupport of 1, a request for 2 channels
  // passes the first check and fails here.
  if (codec.channels > ACMCodecDB::ChannelSupport(codec_id)) {
    trace_.Error("%d number of channels not supportedn for %.32s.", codec.channels, codec.plname);
    return -1;
  }
  // RED and comfort noise are accepted for the primary call because RegisterSendCodec merely notes
  // their payload types. A secondary codec has to encode a stream itself, so they are refused
  // there.
  if (!primary) {
    if (ACMCodecDB::IsRedundancy(codec_id)) return Fail("RED cannot be secondary codec");
    if (ACMCodecDB::IsComfortNoise(codec_id)) return Fail("DTX cannot be secondary codec");
  }
  return codec_id;
}

// RED and comfort noise never become the send codec: their payload type is stored and the running
// encoder is left as it is. Another codec goes to ChangeCurrentCodec if its id is already the
// current one, otherwise to RegisterNewCodec.
int32_t AudioCodingModuleImpl::RegisterSendCodec(const CodecInst& codec) {
  const int codec_id = ValidateSendCodec(codec, true);
  if (codec_id < 0) return -1;

  std::lock_guard guard(*acm_crit_sect_);
  const auto payload_type = static_cast<uint8_t>(codec.pltype);
  if (ACMCodecDB::IsRedundancy(codec_id)) {
    red_pltype_ = payload_type;
    return 0;
  }
  if (ACMCodecDB::IsComfortNoise(codec_id)) {
    // Comfort noise keeps one payload type per sampling rate. Whatever is neither 8000 nor 16000
    // Hz shares the last one.
    switch (ACMCodecDB::CodecFreq(codec_id)) {
      case 8000:
        cng_nb_pltype_ = payload_type;
        break;
      case 16000:
        cng_wb_pltype_ = payload_type;
        break;
      default:
        cng_swb_pltype_ = payload_type;
        break;
    }
    return 0;
  }

  // This has to come before the encoder is set up, because InitEncoder passes both flags on to it.
  // They stay off even if the registration then fails.
  if (codec.channels == 2 && (vad_enabled_ || dtx_enabled_)) {
    vad_enabled_ = false;
    dtx_enabled_ = false;
    trace_.Warning("VAD/DTX is turned off, not supported when sending stereo.");
  }
  // Both streams must run at one sampling rate, the same rule that RegisterSecondarySendCodec
  // checks from the other side. A secondary codec at 16000 Hz is dropped when the new primary one
  // runs at 32000 Hz.
  if (secondary_encoder_ && secondary_send_codec_inst_.plfreq != ACMCodecDB::CodecFreq(codec_id)) {
    secondary_encoder_.reset();
    ResetFragmentation(0);
  }
  return codec_id == current_send_codec_idx_ ? ChangeCurrentCodec(codec)
                                             : RegisterNewCodec(codec, codec_id);
}

int32_t AudioCodingModuleImpl::InitEncoder(ACMGenericCodec* wrapper, const CodecInst& codec) {
  if (TakesZelkRate(codec)) {
    // Read once, so that the test and the call see the same value even if SetZelkBitRate, which
    // does not take this lock, changes it in between. With 0 stored the codec's own rate is used;
    // with 20000 stored, 20000 is.
    const int32_t rate = zelk_bit_rate_;
    wrapper->SetBitRate(rate > 0 ? rate : codec.rate);
  }
  ACMCodecParams params = {codec, dtx_enabled_, vad_enabled_, vad_mode_};
  if (wrapper->InitEncoder(&params, true) < 0) return -1;
  // The encoder gets the parameters by pointer and may change them, so the members take over what
  // it settled on. After a failure they keep their old values.
  dtx_enabled_ = params.enable_dtx;
  vad_enabled_ = params.enable_vad;
  vad_mode_ = params.vad_mode;
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterNewCodec(const CodecInst& codec, int codec_id) {
  if (!codecs_[codec_id]) {
    codecs_[codec_id] = create_codec_(codec);
    if (!codecs_[codec_id]) {
      Fail("ACMCodecDB::CreateCodecInstance() failed in CreateCodec()");
      return Fail("Cannot Create the codec");
    }
    codecs_[codec_id]->SetUniqueID(trace_.id());
  }
  ACMGenericCodec* wrapper = codecs_[codec_id].get();
  // The index and send_codec_inst_ still describe the earlier codec at this point, so a failure
  // leaves that one sending.
  if (InitEncoder(wrapper, codec) < 0) {
    return Fail(current_send_codec_idx_ < 0
                    ? "Cannot Initialize the encoder No Encoder is registered"
                    : "Cannot Initialize the encoder, continue encoding with the previously "
                      "registered codec");
  }
  is_first_red_ = true;
  if (current_send_codec_idx_ >= 0) codec_fec_enabled_ = false;  // no codec here has its own
  current_send_codec_idx_ = codec_id;
  send_codec_inst_ = codec;
  previous_pltype_ = static_cast<uint8_t>(codec.pltype);
  return 0;
}

// Only the payload type, the packet size and the rate of ZELK and DRIM can differ: the rest makes
// another codec id.
int32_t AudioCodingModuleImpl::ChangeCurrentCodec(const CodecInst& codec) {
  // A new payload type alone does not touch the encoder; it is only recorded below. If a needed
  // initialization fails, send_codec_inst_ keeps the previous settings.
  if ((codec.pacsize != send_codec_inst_.pacsize || TakesZelkRate(codec)) &&
      InitEncoder(codecs_[current_send_codec_idx_].get(), codec) < 0) {
    return Fail("Could not change the codec packet-size.");
  }
  codec_fec_enabled_ = false;
  send_codec_inst_ = codec;
  previous_pltype_ = static_cast<uint8_t>(codec.pltype);
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterSecondarySendCodec(const CodecInst& codec) {
  std::lock_guard guard(*acm_crit_sect_);
  // A secondary codec needs a primary one to run beside, at the same sampling rate.
  if (current_send_codec_idx_ < 0 || codec.plfreq != send_codec_inst_.plfreq) return -1;
  if (ValidateSendCodec(codec, false) < 0) return -1;

  std::unique_ptr<ACMGenericCodec> encoder = create_codec_(codec);
  if (!encoder) return -1;
  encoder->SetUniqueID(trace_.id());
  ACMCodecParams params = {codec, false, false, 0};
  if (encoder->InitEncoder(&params, true) < 0) return -1;
  // The new encoder replaces an earlier secondary one only after it has been initialized, so the
  // failures above leave the old one in place.
  secondary_encoder_ = std::move(encoder);
  secondary_send_codec_inst_ = codec;
  // SetVAD takes acm_crit_sect_ again, so that lock has to be recursive. With both switches off
  // the request passes its dual-streaming check, although secondary_encoder_ is already set.
  SetVAD(false, false, 0);
  ClearRed(0);
  return 0;
}

void AudioCodingModuleImpl::UnregisterSecondarySendCodec() {
  std::lock_guard guard(*acm_crit_sect_);
  if (!secondary_encoder_) return;
  secondary_encoder_.reset();
  ResetFragmentation(0);
}

int32_t AudioCodingModuleImpl::SendCodec(CodecInst* codec) const {
  std::lock_guard guard(*acm_crit_sect_);
  if (current_send_codec_idx_ < 0) return -1;
  ACMCodecParams params;
  // The encoder itself is asked, so the rate that SendBitrate reports is the encoder's. The
  // payload type then comes from the registration, since ChangeCurrentCodec can change it without
  // telling the encoder.
  if (codecs_[current_send_codec_idx_]->EncoderParams(&params) < 0) return -1;
  *codec = params.codec_inst;
  codec->pltype = send_codec_inst_.pltype;
  return 0;
}

int32_t AudioCodingModuleImpl::SecondarySendCodec(CodecInst* codec) const {
  std::lock_guard guard(*acm_crit_sect_);
  if (!secondary_encoder_) return -1;
  *codec = secondary_send_codec_inst_;
  return 0;
}

int32_t AudioCodingModuleImpl::SendFrequency() const {
  std::lock_guard guard(*acm_crit_sect_);
  return current_send_codec_idx_ < 0 ? -1 : send_codec_inst_.plfreq;
}

int32_t AudioCodingModuleImpl::SendBitrate() const {
  CodecInst codec;
  return SendCodec(&codec) < 0 ? -1 : codec.rate;
}

// ---- Redundancy

int32_t AudioCodingModuleImpl::SetREDStatus(bool enable) {
  std::lock_guard guard(*acm_crit_sect_);
  // RED and the codec's own FEC exclude each other. SetCodecFEC makes the mirrored check, so
  // whichever is on must be turned off before the other is enabled.
  if (enable && codec_fec_enabled_) {
    trace_.Warning("Codec internal FEC and RED cannot be co-enabled.");
    return -1;
  }
  // The stored redundancy is cleared only on a real change, but the first-packet flag below is set
  // again even when the status stays the same.
  if (red_enabled_ != enable) ClearRed(2);
  is_first_red_ = true;
  red_enabled_ = enable;
  return 0;
}

bool AudioCodingModuleImpl::REDStatus() const {
  std::lock_guard guard(*acm_crit_sect_);
  return red_enabled_;
}

int32_t AudioCodingModuleImpl::SetCodecFEC(bool enable) {
  std::lock_guard guard(*acm_crit_sect_);
  if (enable && red_enabled_) {
    trace_.Warning("Codec internal FEC and RED cannot be co-enabled.");
    return -1;
  }
  ACMGenericCodec* wrapper = SendWrapper("SetCodecFEC");
  // Without a send codec only the log entry from SendWrapper is made, and the flag is still
  // stored. If the encoder refuses, the flag keeps its old value.
  if (wrapper && wrapper->SetFEC(enable) < 0) return Fail("Set codec internal FEC failed.");
  codec_fec_enabled_ = enable;
  return 0;
}

bool AudioCodingModuleImpl::CodecFEC() const {
  std::lock_guard guard(*acm_crit_sect_);
  return codec_fec_enabled_;
}

int32_t AudioCodingModuleImpl::SetPacketLossRate(int32_t percent) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("SetPacketLossRate");
  if (wrapper && wrapper->SetPacketLossRate(percent) < 0) {
    return Fail("Set packet loss rate failed.");
  }
  return 0;
}

// ---- Voice detection and pauses

int32_t AudioCodingModuleImpl::SetVAD(bool enable_dtx, bool enable_vad, int32_t mode) {
  std::lock_guard guard(*acm_crit_sect_);
  if (mode < 0 || mode > 3) {
    trace_.Error("Invalid VAD Mode %d, no change is made to VAD/DTX status", mode);
    return -1;
  }
  // The mode is kept even when the request is refused below for stereo or dual streaming.
  vad_mode_ = mode;
  const bool stereo = current_send_codec_idx_ >= 0 && send_codec_inst_.channels == 2;
  // Only turning something on can be refused here; a call with both switches off goes through in
  // any setup.
  if ((enable_dtx || enable_vad) && (stereo || secondary_encoder_)) {
    vad_enabled_ = false;
    dtx_enabled_ = false;
    return Fail(stereo ? "VAD/DTX not supported for stereo sending"
                       : "VAD/DTX not supported when dual-streaming is enabled.");
  }
  dtx_enabled_ = enable_dtx;
  vad_enabled_ = enable_vad;
  ACMGenericCodec* wrapper = SendWrapper("SetVAD");
  // The encoder receives pointers to the members and can write back what it granted. On failure
  // both switches end up off, not at their earlier values.
  if (wrapper && wrapper->SetVAD(&dtx_enabled_, &vad_enabled_, &vad_mode_) < 0) {
    vad_enabled_ = false;
    dtx_enabled_ = false;
    return Fail("SetVAD failed");
  }
  return 0;
}

int32_t AudioCodingModuleImpl::VAD(bool* dtx_enabled, bool* vad_enabled, int32_t* mode) const {
  std::lock_guard guard(*acm_crit_sect_);
  *dtx_enabled = dtx_enabled_;
  *vad_enabled = vad_enabled_;
  *mode = vad_mode_;
  return 0;
}

int32_t AudioCodingModuleImpl::ReplaceInternalDTXWithOwn(bool replace) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("ReplaceInternalDTXWithOwn");
  if (!wrapper) {
    return Fail("Cannot replace codec internal DTX when no send codec is registered.");
  }
  const int32_t result = wrapper->ReplaceInternalDTX(replace);
  if (result < 0) {
    trace_.Error("Failed to set ReplaceInternalDTXWithOwn(%d)", replace);
  } else if (result == 1) {
    vad_enabled_ = true;
  }
  return result;
}

int32_t AudioCodingModuleImpl::IsInternalDTXReplacedWithOwn(bool* replaced) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("IsInternalDTXReplacedWithOwn");
  return wrapper ? wrapper->IsInternalDTXReplaced(replaced) : -1;
}

// ---- Settings of single codecs

int32_t AudioCodingModuleImpl::SetReceivedEstimatedBandwidth(int32_t bandwidth) {
  std::lock_guard guard(*acm_crit_sect_);
  // SendWrapper is bypassed, so a missing send codec gives -1 without a log entry.
  return current_send_codec_idx_ < 0
             ? -1
             : codecs_[current_send_codec_idx_]->SetEstimatedBandwidth(bandwidth);
}

int32_t AudioCodingModuleImpl::SetAWBMaxRate(int32_t rate) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("SetAWBMaxRate");
  return wrapper ? wrapper->SetAWBMaxRate(rate) : -1;
}

int32_t AudioCodingModuleImpl::SetAWBMaxPayloadSize(int32_t bytes) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("SetAWBMaxPayloadSize");
  return wrapper ? wrapper->SetAWBMaxPayloadSize(bytes) : -1;
}

int32_t AudioCodingModuleImpl::ConfigAWBBandwidthEstimator(int32_t frame_ms, int32_t rate,
                                                           bool enforce) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("ConfigAWBBandwidthEstimator");
  return wrapper ? wrapper->ConfigAWBBandwidthEstimator(frame_ms, rate, enforce) : -1;
}

int32_t AudioCodingModuleImpl::SetOpusMaxBandwidth(int32_t bandwidth) {
  std::lock_guard guard(*acm_crit_sect_);
  ACMGenericCodec* wrapper = SendWrapper("SetOpusMaxBandwidth");
  return wrapper ? wrapper->SetOpusMaxBandwidth(bandwidth) : -1;
}

int32_t AudioCodingModuleImpl::SetZelkBitRate(int32_t rate) {
  // 0 removes the override, and both limits are allowed: 8000 and 40000 pass, 7999 and 40001 do
  // not. The value reaches an encoder at the next InitEncoder, not at once.
  if (rate != 0 && (rate < 8000 || rate > 40000)) return -1;
  zelk_bit_rate_ = rate;
  return 0;
}

// ---- Callbacks

int32_t AudioCodingModuleImpl::RegisterTransportCallback(AudioPacketizationCallback* transport) {
  // Callbacks have a lock of their own, so registering one does not wait for a codec change under
  // acm_crit_sect_. The pointer is stored as it is, so the object must outlive its registration.
  std::lock_guard guard(*callback_crit_sect_);
  packetization_callback_ = transport;
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterVADCallback(ACMVADCallback* callback) {
  trace_.Debug("RegisterVADCallback()");
  std::lock_guard guard(*callback_crit_sect_);
  vad_callback_ = callback;
  return 0;
}

int32_t AudioCodingModuleImpl::RegisterPcmObserver(AcmPcmObserver* observer) {
  std::lock_guard guard(*observer_crit_sect_);
  pcm_observer_ = observer;
  return 0;
}

}  // namespace OrvanRTC
