// The module object behind AudioCodingModule. Its code lies in three rooms: send_settings.cpp,
// send_path.cpp and receive_side.cpp; creation in audio_coding_module.cpp.
#ifndef MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_IMPL_H_
#define MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_IMPL_H_

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/receive/acm_receiver.h"
#include "modules/audio_coding/receive/acm_resampler.h"
#include "modules/audio_coding/send/codec_database.h"
#include "modules/audio_coding/send/generic_codec.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// acm_crit_sect_ guards the sending side and the registration of receive codecs; the callbacks and
// the observer each have a lock of their own, which is the only one held while they are called. So
// a host that blocks in SendData stops nobody but the thread that sends.
class AudioCodingModuleImpl : public AudioCodingModule {
 public:
  // Tests put their own encoder wrappers in.
  using CodecFactory = std::function<std::unique_ptr<ACMGenericCodec>(const CodecInst&)>;

  AudioCodingModuleImpl(int32_t id, Clock* clock,
                        CodecFactory create_codec = ACMCodecDB::CreateCodecInstance);
  ~AudioCodingModuleImpl() override;

  int32_t ChangeId(int32_t id) override;
  int32_t TimeUntilNextProcess() override;
  int32_t Process() override;

  int32_t InitializeSender() override;
  int32_t ResetEncoder() override;
  int32_t RegisterSendCodec(const CodecInst& codec) override;
  int32_t RegisterSecondarySendCodec(const CodecInst& codec) override;
  void UnregisterSecondarySendCodec() override;
  int32_t SendCodec(CodecInst* codec) const override;
  int32_t SecondarySendCodec(CodecInst* codec) const override;
  int32_t SendFrequency() const override;
  int32_t SendBitrate() const override;
  int32_t SetReceivedEstimatedBandwidth(int32_t bandwidth) override;
  int32_t RegisterTransportCallback(AudioPacketizationCallback* transport) override;
  int32_t Add10MsData(const AudioFrame& frame) override;
  int32_t SetREDStatus(bool enable) override;
  bool REDStatus() const override;
  int32_t SetCodecFEC(bool enable) override;
  bool CodecFEC() const override;
  int32_t SetPacketLossRate(int32_t percent) override;
  int32_t SetVAD(bool enable_dtx, bool enable_vad, int32_t mode) override;
  int32_t VAD(bool* dtx_enabled, bool* vad_enabled, int32_t* mode) const override;
  int32_t ReplaceInternalDTXWithOwn(bool replace) override;
  int32_t IsInternalDTXReplacedWithOwn(bool* replaced) override;
  int32_t RegisterVADCallback(ACMVADCallback* callback) override;

  int32_t InitializeReceiver() override;
  int32_t ResetDecoder() override { return 0; }
  int32_t ReceiveFrequency() const override;
  int32_t PlayoutFrequency() const override;
  int32_t RegisterReceiveCodec(const CodecInst& codec) override;
  int32_t UnregisterReceiveCodec(uint8_t payload_type) override;
  int32_t ReceiveCodec(CodecInst* codec) const override;
  int32_t IncomingPacket(const uint8_t* payload, int32_t length,
                         const ReceivedRtpHeader& header) override;
  int32_t IncomingPayload(const uint8_t* payload, int32_t length, uint8_t payload_type,
                          uint32_t timestamp, uint16_t sequence_number) override;
  int32_t SetMinimumPlayoutDelay(int32_t ms) override;
  int32_t SetMaximumPlayoutDelay(int32_t ms) override;
  int32_t SetAudioRouting(int32_t value) override;
  int32_t SetExternalJitterInfo(int32_t delay_ms, bool urgent) override;
  int32_t LeastRequiredDelayMs() const override;
  int32_t Reserved1(int32_t /*value*/) override { return 0; }
  bool Reserved2() override { return true; }
  int32_t PlayoutTimestamp(uint32_t* timestamp) override;
  int32_t DecoderEstimatedBandwidth() const override { return -1; }  // no codec here estimates it
  int32_t SetPlayoutMode(int32_t mode) override;
  int32_t PlayoutMode() const override;
  int32_t PlayoutData10Ms(int32_t desired_freq_hz, AudioFrame* frame) override;

  int32_t SetAWBMaxRate(int32_t rate) override;
  int32_t SetAWBMaxPayloadSize(int32_t bytes) override;
  int32_t ConfigAWBBandwidthEstimator(int32_t frame_ms, int32_t rate, bool enforce) override;
  int32_t SetOpusMaxBandwidth(int32_t bandwidth) override;
  int32_t SetZelkBitRate(int32_t rate) override;

  int32_t NetworkStatistics(AcmNetworkStatistics* statistics) override;
  int32_t SetInitialPlayoutDelay(int32_t ms) override;
  int32_t EnableNack(size_t max_nack_list_size) override;
  void DisableNack() override;
  std::vector<uint16_t> GetNackList(int32_t round_trip_time_ms) const override;
  void GetDecodingCallStatistics(DecodingCallStats* statistics) const override;
  int32_t StartRecap() override;
  int32_t StopRecap() override;
  int32_t EnableBandwidthExtension(bool enable) override;
  int32_t RecapAvailability(uint8_t* buffer) override;
  int32_t EnableRecap(bool enable) override;
  int32_t SetPacketTiming(int32_t span_samples, int32_t repeat_threshold,
                          int32_t interleave) override;
  int32_t SetDtxMode(int32_t mode) override;
  int32_t RegisterPcmObserver(AcmPcmObserver* observer) override;
  int32_t BufferedPackets(int32_t* packets) override;
  int32_t LastOperation(int16_t* operation) override;
  int32_t PlayoutTimestamp2(uint32_t* timestamp) override { return PlayoutTimestamp(timestamp); }
  int32_t PacketBufferTimestamps(uint32_t* last, uint32_t* first) override;
  int32_t ExtractedSequenceRange(int32_t* last, int32_t* first) override;
  int32_t BufferedSpan(int32_t* span) override;

 private:
  static constexpr int kMaxFragments = 3;
  // What goes to the host once the locks are released.
  struct Payload {
    bool send = false;
    int32_t frame_type = kEmptyFrame;
    uint8_t payload_type = 0;
    uint32_t timestamp = 0;
    int32_t length = 0;
    int32_t redundant_bytes = 0;  // at the end, to be sent on their own
    AudioEncodingType encoding_type = kNotEncoded;
    std::unique_ptr<FragmentationHeader> fragmentation;  // null for a single payload
  };

  // Traces an error and answers -1.
  int32_t Fail(const char* message) const;

  // All below with acm_crit_sect_ held, unless stated.

  // The send codec's wrapper; none, after tracing, when there is no send codec.
  ACMGenericCodec* SendWrapper(const char* operation) const;
  // The codec id, or -1. Needs no lock.
  int ValidateSendCodec(const CodecInst& codec, bool primary) const;
  int32_t RegisterNewCodec(const CodecInst& codec, int codec_id);
  int32_t ChangeCurrentCodec(const CodecInst& codec);
  int32_t InitEncoder(ACMGenericCodec* wrapper, const CodecInst& codec);
  void ResetFragmentation(int size);
  void ClearRed(int fragments);

  // The frame in the send codec's rate and channels, as far as all encoders share them.
  const AudioFrame* PreprocessToAddData(const AudioFrame& frame);
  int32_t AddToEncoder(ACMGenericCodec* encoder, int32_t channels, const AudioFrame& frame,
                       const int16_t** samples);

  // Both answer what Process does, as far as sending goes well.
  int32_t ProcessSingleStream(uint8_t* stream, Payload* payload);
  int32_t ProcessDualStream(uint8_t* stream, Payload* payload);
  void MarkDtxFrame(const ACMGenericCodec& wrapper, Payload* payload);
  void WrapInRed(uint8_t* stream, Payload* payload);

  int32_t InitializeReceiverSafe();

  Tracer trace_;
  const CodecFactory create_codec_;
  const std::unique_ptr<CriticalSectionWrapper> acm_crit_sect_;

  // Sending.
  CodecInst send_codec_inst_;
  int current_send_codec_idx_ = -1;                                  // codec id; -1: no send codec
  std::unique_ptr<ACMGenericCodec> codecs_[ACMCodecDB::kNumCodecs];  // made on first registration
  CodecInst secondary_send_codec_inst_;
  std::unique_ptr<ACMGenericCodec> secondary_encoder_;
  std::atomic<int32_t> zelk_bit_rate_{0};  // 0: the codec's own
  uint8_t cng_nb_pltype_ = 255;
  uint8_t cng_wb_pltype_ = 255;
  uint8_t cng_swb_pltype_ = 255;
  uint8_t red_pltype_ = 255;
  uint8_t previous_pltype_ = 255;

  bool vad_enabled_ = false;
  bool dtx_enabled_ = false;
  int32_t vad_mode_ = 0;
  int32_t dtx_mode_ = 0;
  int32_t dtx_frame_counter_ = 0;  // marked frames in a row

  ACMResampler resampler_;
  AudioFrame preprocess_frame_;
  int16_t remix_buffer_[2 * 960];
  bool first_10ms_data_ = false;  // a first frame has been seen
  uint32_t expected_in_ts_ = 0;
  uint32_t expected_codec_ts_ = 0;

  bool red_enabled_ = false;
  bool codec_fec_enabled_ = false;
  bool is_first_red_ = true;  // the next payload only starts a sequence
  // With RED the previous payload; with two streams a payload of the second one that waits for the
  // first.
  uint8_t red_buffer_[kMaxPayloadBytes] = {};
  uint32_t last_red_timestamp_ = 0;
  FragmentationHeader fragmentation_;

  // Receiving.
  AcmReceiver receiver_;
  bool receiver_initialized_ = false;
  int32_t far_late_count_ = 0;  // owned by the thread that brings payloads

  const std::unique_ptr<CriticalSectionWrapper> callback_crit_sect_;
  AudioPacketizationCallback* packetization_callback_ = nullptr;
  ACMVADCallback* vad_callback_ = nullptr;

  const std::unique_ptr<CriticalSectionWrapper> observer_crit_sect_;
  AcmPcmObserver* pcm_observer_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_IMPL_H_
