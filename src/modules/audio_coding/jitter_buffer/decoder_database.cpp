/*
 * Maps RTP payload types to codecs and hands out the decoder objects for them. Registering stores
 * just the codec and its rate; GetDecoder builds the object at the first request, and the getters
 * of the active speech and comfort noise decoders go through it as well. Switching the active
 * decoder destroys the object of the previous one but keeps its entry, so a return to that type
 * starts without old codec state. Pointers handed out for owned decoders therefore end with a
 * switch, Remove or Reset. Decoders from outside are held by bare pointer and left alive.
 */
#include "modules/audio_coding/jitter_buffer/decoder_database.h"

#include <algorithm>
#include <utility>

namespace OrvanRTC {

void DecoderDatabase::Reset() {
  decoders_.clear();
  active_decoder_ = -1;
  active_cng_decoder_ = -1;
}

int DecoderDatabase::RegisterPayload(uint8_t rtp_payload_type, int codec_type) {
  // RTP payload types have seven bits. Refusing the eighth also keeps kNoPayloadType (0xFF) from
  // becoming a key.
  if (rtp_payload_type & 0x80) return kInvalidPayloadType;
  if (!CodecSupported(codec_type)) return kUnsupportedCodec;
  DecoderInfo info;
  info.codec_type = codec_type;
  info.fs_hz = CodecSampleRateHz(codec_type);
  // try_emplace leaves an existing entry and its decoder as they are, so a type must be removed
  // before it can get another codec.
  const bool inserted = decoders_.try_emplace(rtp_payload_type, std::move(info)).second;
  return inserted ? kOK : kAlreadyRegistered;
}

int DecoderDatabase::InsertExternal(uint8_t rtp_payload_type, int codec_type, int fs_hz,
                                    AudioDecoder* decoder) {
  if (rtp_payload_type & 0x80) return kInvalidPayloadType;
  if (!CodecSupported(codec_type)) return kUnsupportedCodec;
  if (fs_hz != 8000 && fs_hz != 16000 && fs_hz != 32000 && fs_hz != 48000) return kBadSampleRate;
  if (!decoder) return kNullDecoder;
  decoder->Init();
  DecoderInfo info;
  info.codec_type = codec_type;
  info.fs_hz = fs_hz;
  info.decoder = decoder;
  const bool inserted = decoders_.try_emplace(rtp_payload_type, std::move(info)).second;
  return inserted ? kOK : kAlreadyRegistered;
}

int DecoderDatabase::Remove(uint8_t rtp_payload_type) {
  if (decoders_.erase(rtp_payload_type) == 0) return kNotFound;
  // The mark has to go with the entry. Otherwise the same type, registered again with another
  // codec, would already count as active, and SetActiveDecoder would not report it as new.
  if (active_decoder_ == rtp_payload_type) active_decoder_ = -1;
  if (active_cng_decoder_ == rtp_payload_type) active_cng_decoder_ = -1;
  return kOK;
}

const DecoderDatabase::DecoderInfo* DecoderDatabase::GetDecoderInfo(
    uint8_t rtp_payload_type) const {
  const auto found = decoders_.find(rtp_payload_type);
  return found == decoders_.end() ? nullptr : &found->second;
}

uint8_t DecoderDatabase::GetRtpPayloadType(int codec_type) const {
  for (const auto& [payload_type, info] : decoders_) {
    if (info.codec_type == codec_type) return payload_type;
  }
  return kNoPayloadType;
}

AudioDecoder* DecoderDatabase::GetDecoder(uint8_t rtp_payload_type) {
  const auto found = decoders_.find(rtp_payload_type);
  if (found == decoders_.end()) return nullptr;
  DecoderInfo& info = found->second;
  if (info.codec_type == kDecoderRED || info.codec_type == kDecoderAVT) return nullptr;
  if (!info.decoder) {
    // When no decoder can be created the pointer stays null, and the next call tries again.
    info.owned = CreateAudioDecoder(info.codec_type);
    info.decoder = info.owned.get();
    if (info.decoder) info.decoder->Init();
  }
  return info.decoder;
}

bool DecoderDatabase::IsType(uint8_t rtp_payload_type, int codec_type) const {
  const DecoderInfo* info = GetDecoderInfo(rtp_payload_type);
  return info && info->codec_type == codec_type;
}

bool DecoderDatabase::IsComfortNoise(uint8_t rtp_payload_type) const {
  const DecoderInfo* info = GetDecoderInfo(rtp_payload_type);
  // Relies on the comfort noise codecs lying side by side in the enumeration, from kDecoderCNGnb
  // to kDecoderCNGswb48kHz.
  return info && info->codec_type >= kDecoderCNGnb && info->codec_type <= kDecoderCNGswb48kHz;
}

bool DecoderDatabase::IsZelk(uint8_t rtp_payload_type) const {
  return IsType(rtp_payload_type, kDecoderZELK) || IsType(rtp_payload_type, kDecoderDRIM);
}

int DecoderDatabase::SetActiveDecoder(uint8_t rtp_payload_type, bool* new_decoder) {
  if (!GetDecoderInfo(rtp_payload_type)) return kNotFound;
  *new_decoder = active_decoder_ != rtp_payload_type;
  // Setting the same type again keeps the decoder and its state. At the first activation the old
  // type is -1, which DropDecoder ignores.
  if (*new_decoder) DropDecoder(active_decoder_);
  active_decoder_ = rtp_payload_type;
  return kOK;
}

AudioDecoder* DecoderDatabase::GetActiveDecoder() {
  return active_decoder_ < 0 ? nullptr : GetDecoder(static_cast<uint8_t>(active_decoder_));
}

int DecoderDatabase::SetActiveCngDecoder(uint8_t rtp_payload_type) {
  if (!GetDecoderInfo(rtp_payload_type)) return kNotFound;
  if (active_cng_decoder_ != rtp_payload_type) DropDecoder(active_cng_decoder_);
  active_cng_decoder_ = rtp_payload_type;
  return kOK;
}

AudioDecoder* DecoderDatabase::GetActiveCngDecoder() {
  return active_cng_decoder_ < 0 ? nullptr : GetDecoder(static_cast<uint8_t>(active_cng_decoder_));
}

// An empty list passes as known.
int DecoderDatabase::CheckPayloadTypes(const PacketList& packet_list) const {
  const bool all_known = std::all_of(packet_list.begin(), packet_list.end(), [this](auto& packet) {
    return GetDecoderInfo(packet->header.payloadType) != nullptr;
  });
  return all_known ? kOK : kNotFound;
}

void DecoderDatabase::DropDecoder(int rtp_payload_type) {
  if (rtp_payload_type < 0) return;
  const auto found = decoders_.find(static_cast<uint8_t>(rtp_payload_type));
  if (found == decoders_.end() || !found->second.owned) return;
  found->second.owned.reset();
  // GetDecoder takes a null pointer as the sign to create a new object, so this must be cleared
  // together with the owner.
  found->second.decoder = nullptr;
}

}  // namespace OrvanRTC
