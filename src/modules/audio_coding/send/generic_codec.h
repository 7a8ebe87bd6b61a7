// What the encoder wrappers of all codecs share: the store of 10 ms blocks with their timestamps,
// the encode loop, voice detection and comfort noise in pauses.
#ifndef MODULES_AUDIO_CODING_SEND_GENERIC_CODEC_H_
#define MODULES_AUDIO_CODING_SEND_GENERIC_CODEC_H_

#include <cstdint>
#include <memory>

#include "common_audio/vad/vad.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/codecs/cng/cng.h"
#include "modules/common_records.h"
#include "system_wrappers/rw_lock_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

constexpr int kMaxPayloadBytes = 7680;

struct ACMCodecParams {
  CodecInst codec_inst;
  bool enable_dtx = false;
  bool enable_vad = false;
  int32_t vad_mode = 0;
};

// One object serves one codec id. Its own lock guards all of it; the capture thread adds and
// encodes while others configure. A new codec derives from it and supplies the four operations
// marked "pure" below, called with the lock held.
class ACMGenericCodec {
 public:
  explicit ACMGenericCodec(int codec_id);
  ACMGenericCodec(const ACMGenericCodec&) = delete;
  ACMGenericCodec& operator=(const ACMGenericCodec&) = delete;
  virtual ~ACMGenericCodec() = default;

  // Operations answer 0, or -1 on failure, unless stated.

  // 0, -1, or minus the number of samples that went lost because the store was full; the new
  // block is in the store all the same.
  int32_t Add10MsData(uint32_t timestamp, const int16_t* data, int32_t samples_per_channel,
                      int32_t channels);

  // Writes at most kMaxPayloadBytes and answers their number, 0 while there is no full packet. An
  // empty frame has type kNotEncoded and length 1.
  int32_t Encode(uint8_t* bitstream, uint32_t* timestamp, AudioEncodingType* encoding_type);
  bool HasFrameToEncode() const;
  int32_t SamplesLeftToEncode() const;
  uint32_t EarliestTimestamp() const;

  // The flags and the mode come back as they were settled.
  int32_t InitEncoder(ACMCodecParams* params, bool force_initialization);
  int32_t SetVAD(bool* enable_dtx, bool* enable_vad, int32_t* mode);
  int32_t ResetEncoder();
  void DestructEncoder();
  int32_t EncoderParams(ACMCodecParams* params) const;
  int32_t SetBitRate(int32_t rate);
  int32_t ReplaceInternalDTX(bool replace);
  int32_t IsInternalDTXReplaced(bool* replaced);
  void SetUniqueID(int32_t id) { trace_ = Tracer(kModuleAudioCoding, id); }

  // Settings of single codecs; here they are refused with a trace.
  virtual int32_t ConfigAWBBandwidthEstimator(int32_t frame_ms, int32_t rate, bool enforce);
  virtual int32_t SetAWBMaxPayloadSize(int32_t bytes);
  virtual int32_t SetAWBMaxRate(int32_t rate);
  virtual int32_t SetOpusMaxBandwidth(int32_t bandwidth);
  virtual int32_t SetFEC(bool /*enable*/) { return -1; }
  virtual int32_t SetPacketLossRate(int32_t /*percent*/) { return 0; }
  virtual int32_t SetEstimatedBandwidth(int32_t /*bandwidth*/) { return -1; }

  // Reports on the payload that was encoded last.
  virtual int32_t DtxState() const { return 0; }        // 1 empty frame of a pause, 2 refresh
  virtual int32_t RedundantBytes() const { return 0; }  // at its end, to be sent on their own

 protected:
  virtual int32_t Add10MsDataSafe(uint32_t timestamp, const int16_t* data,
                                  int32_t samples_per_channel, int32_t channels);
  virtual void DestructEncoderSafe() = 0;  // pure
  virtual int32_t SetBitRateSafe(int32_t rate);
  virtual int32_t ReplaceInternalDTXSafe(bool /*replace*/) { return -1; }
  virtual int32_t IsInternalDTXReplacedSafe(bool* replaced);
  virtual int32_t EnableDTX();
  virtual int32_t DisableDTX();
  // Encodes from ReadPosition(), calls Consume() for what it took, and answers the bytes written
  // (at most capacity) or a negative value.
  virtual int32_t InternalEncode(uint8_t* bitstream, int32_t capacity) = 0;  // pure
  virtual int32_t InternalInitEncode(const ACMCodecParams& params) = 0;      // pure
  virtual int32_t InternalCreateEncoder() = 0;                               // pure
  virtual int32_t InternalResetEncoder() { return InternalInitEncode(encoder_params_); }
  virtual void CurrentRate(int32_t* /*rate*/) const {}

  const int16_t* ReadPosition() const { return in_audio_ + in_audio_ix_read_; }
  void Consume(int32_t samples) { in_audio_ix_read_ += samples; }
  // A whole packet, all channels.
  int32_t PacketSamples() const { return frame_len_smpl_ * num_channels_; }
  // Reports an error of this codec; for returning at once.
  int32_t Fail(const char* message) const;

  const int32_t codec_id_;
  const int32_t rate_hz_;  // of the codec's row
  Tracer trace_{kModuleAudioCoding, 0};
  int32_t frame_len_smpl_ = -1;
  int32_t num_channels_ = 1;
  bool has_internal_dtx_ = false;
  bool encoder_exist_ = false;
  bool encoder_initialized_ = false;
  bool dtx_enabled_ = false;
  ACMCodecParams encoder_params_;  // of the last successful initialisation

 private:
  static constexpr int kAudioBufferSamples = 7680;
  static constexpr int kTimestampBufferSize = 96;

  struct FreeVad {
    void operator()(VadInst* instance) const { RtcVad_Free(instance); }
  };
  struct FreeCng {
    void operator()(CngEncoder* instance) const { Cng_Free(instance); }
  };

  int32_t EncodePacket(uint8_t* bitstream, AudioEncodingType* encoding_type);
  int32_t NoteDtx(int32_t length, AudioEncodingType* encoding_type);
  int32_t ProcessFrameVADDTX(uint8_t* bitstream, int32_t* length, int32_t* samples_taken);
  int32_t EncodeComfortNoise(const int16_t* block, int32_t samples, uint8_t* bitstream,
                             int32_t* length, int32_t* samples_taken);
  void DropConsumed();
  void DropTimestamps(int32_t count);
  void ClearStore();

  int32_t SetVADSafe(bool* enable_dtx, bool* enable_vad, int32_t* mode);
  int32_t EnableVAD(int32_t mode);
  void DisableVAD();

  const std::unique_ptr<RWLockWrapper> codec_wrapper_lock_;

  int16_t in_audio_[kAudioBufferSamples];        // all channels, interleaved
  uint32_t in_timestamp_[kTimestampBufferSize];  // one for each 10 ms block
  int32_t in_audio_ix_write_ = 0;
  int32_t in_audio_ix_read_ = 0;  // taken by the current Encode
  int32_t in_timestamp_ix_write_ = 0;
  uint32_t last_timestamp_ = 0;
  bool any_timestamp_ = false;

  std::unique_ptr<VadInst, FreeVad> ptr_vad_inst_;  // null while voice detection is off
  int32_t vad_mode_ = 0;
  bool first_block_active_ = true;  // of the packet that is encoded now

  std::unique_ptr<CngEncoder, FreeCng> ptr_dtx_inst_;
  bool sent_cn_previous_ = false;  // the previous packet was comfort noise
  bool prev_frame_cng_ = false;    // the previous 10 ms were
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_SEND_GENERIC_CODEC_H_
