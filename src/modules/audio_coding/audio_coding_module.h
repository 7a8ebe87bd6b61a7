// The engine's entry point for audio coding: 10 ms blocks become payloads on the sending side,
// payloads become 10 ms blocks on the receiving side.
#ifndef MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_H_
#define MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_H_

#include <cstddef>
#include <cstdint>
#include <vector>

#include "modules/common_records.h"
#include "system_wrappers/module.h"

namespace OrvanRTC {

class AudioFrame;
class Clock;
struct DecodingCallStats;

// What AudioPacketizationCallback::SendData is told about a payload.
enum AudioPayloadKind : int32_t {
  kEmptyFrame = 0,
  kSpeechFrame = 1,
  kComfortNoiseFrame = 2,
  kDtxPauseFrame = 8,      // a silent frame that need not be sent
  kDtxKeepAliveFrame = 9,  // a silent frame that should reach the other side
};

// What ACMVADCallback::OnEncodingType is told about an encoded frame.
enum AudioEncodingType : int16_t {
  kNotEncoded = 0,
  kActiveNormalEncoded = 1,
  kInactiveNormalEncoded = 2,
  kDtxNb = 3,
  kDtxWb = 4,
  kDtxSwb = 5,
  kDtxFb = 6,
};

// Receives every encoded payload, on the thread that calls Process.
class AudioPacketizationCallback {
 public:
  virtual ~AudioPacketizationCallback() = default;

  // frame_type is an AudioPayloadKind; the fragmentation header is null for a single payload.
  // A negative result means that sending failed.
  virtual int32_t SendData(int32_t frame_type, uint8_t payload_type, uint32_t timestamp,
                           const uint8_t* payload, uint16_t length,
                           const FragmentationHeader* fragmentation) = 0;
};

class ACMVADCallback {
 public:
  virtual ~ACMVADCallback() = default;
  virtual int32_t OnEncodingType(int16_t encoding_type) = 0;
};

// Sees the samples that go to the encoder and those that are played.
class AcmPcmObserver {
 public:
  virtual ~AcmPcmObserver() = default;
  virtual void OnPlayoutPcm(uint32_t timestamp, int32_t reserved, const int16_t* samples,
                            int32_t bytes) = 0;
  virtual void OnSendPcm(uint32_t timestamp, int32_t reserved, const int16_t* samples,
                         int32_t bytes) = 0;
};

// Read by byte offset in reception reports: the layout is part of the interface.
struct AcmNetworkStatistics {
  uint16_t current_buffer_size_ms = 0;
  uint16_t preferred_buffer_size_ms = 0;
  bool jitter_peaks_found = false;
  uint16_t packet_loss_rate = 0;         // Q14
  uint16_t packets_in_time_percent = 0;  // 0..100
  uint16_t lost_redundant_frames = 0;    // units of 20 ms
  uint16_t preemptive_rate = 0;          // Q14
  uint16_t accelerate_rate = 0;          // Q14
  int32_t clock_drift_ppm = 0;
  int32_t mean_waiting_time_ms = -1;  // -1: no packet waited
  int32_t median_waiting_time_ms = -1;
  int32_t min_waiting_time_ms = -1;
  int32_t max_waiting_time_ms = -1;
  int32_t added_zero_samples = 0;
  uint16_t lost_frames = 0;         // units of 20 ms
  uint16_t longest_loss_burst = 0;  // units of 20 ms
  uint16_t distinct_packets = 0;
  uint16_t accepted_packets = 0;
  uint16_t accepted_late_packets = 0;
  uint16_t decode_calls = 0;
  uint16_t productive_decode_calls = 0;
};
static_assert(offsetof(AcmNetworkStatistics, current_buffer_size_ms) == 0);
static_assert(offsetof(AcmNetworkStatistics, preferred_buffer_size_ms) == 2);
static_assert(offsetof(AcmNetworkStatistics, jitter_peaks_found) == 4);
static_assert(offsetof(AcmNetworkStatistics, packet_loss_rate) == 6);
static_assert(offsetof(AcmNetworkStatistics, packets_in_time_percent) == 8);
static_assert(offsetof(AcmNetworkStatistics, lost_redundant_frames) == 10);
static_assert(offsetof(AcmNetworkStatistics, preemptive_rate) == 12);
static_assert(offsetof(AcmNetworkStatistics, accelerate_rate) == 14);
static_assert(offsetof(AcmNetworkStatistics, clock_drift_ppm) == 16);
static_assert(offsetof(AcmNetworkStatistics, mean_waiting_time_ms) == 20);
static_assert(offsetof(AcmNetworkStatistics, median_waiting_time_ms) == 24);
static_assert(offsetof(AcmNetworkStatistics, min_waiting_time_ms) == 28);
static_assert(offsetof(AcmNetworkStatistics, max_waiting_time_ms) == 32);
static_assert(offsetof(AcmNetworkStatistics, added_zero_samples) == 36);
static_assert(offsetof(AcmNetworkStatistics, lost_frames) == 40);
static_assert(offsetof(AcmNetworkStatistics, longest_loss_burst) == 42);
static_assert(offsetof(AcmNetworkStatistics, distinct_packets) == 44);
static_assert(offsetof(AcmNetworkStatistics, accepted_packets) == 46);
static_assert(offsetof(AcmNetworkStatistics, accepted_late_packets) == 48);
static_assert(offsetof(AcmNetworkStatistics, decode_calls) == 50);
static_assert(offsetof(AcmNetworkStatistics, productive_decode_calls) == 52);

// One object sends, or receives from one remote user. Unless stated otherwise an operation answers
// 0, or -1 after tracing why it failed. The sending side may be configured from any thread while
// another one calls Add10MsData and Process.
class AudioCodingModule : public Module {
 public:
  // The second form takes a clock of the caller's; it must outlive the module.
  static AudioCodingModule* Create(int32_t id);
  static AudioCodingModule* Create(int32_t id, Clock* clock);

  // The 21 codec settings that can be sent and received.
  static int32_t NumberOfCodecs();
  static int32_t Codec(int32_t list_id, CodecInst* codec);
  static bool IsCodecValid(const CodecInst& codec);
  static bool IsComfortNoise(uint8_t payload_type);

  // ChangeId, TimeUntilNextProcess, Process and the destructor come from Module. Process encodes
  // and sends a packet once there is enough audio; it answers the length of its payload.

  // Sending.
  virtual int32_t InitializeSender() = 0;
  virtual int32_t ResetEncoder() = 0;
  // "CN" and "red" settings only set the payload type that these use.
  virtual int32_t RegisterSendCodec(const CodecInst& codec) = 0;
  virtual int32_t RegisterSecondarySendCodec(const CodecInst& codec) = 0;
  virtual void UnregisterSecondarySendCodec() = 0;
  virtual int32_t SendCodec(CodecInst* codec) const = 0;
  virtual int32_t SecondarySendCodec(CodecInst* codec) const = 0;
  virtual int32_t SendFrequency() const = 0;  // Hz, or -1
  virtual int32_t SendBitrate() const = 0;    // bit/s, or -1
  virtual int32_t SetReceivedEstimatedBandwidth(int32_t bandwidth) = 0;
  virtual int32_t RegisterTransportCallback(AudioPacketizationCallback* transport) = 0;
  virtual int32_t Add10MsData(const AudioFrame& frame) = 0;
  virtual int32_t SetREDStatus(bool enable) = 0;
  virtual bool REDStatus() const = 0;
  virtual int32_t SetCodecFEC(bool enable) = 0;
  virtual bool CodecFEC() const = 0;
  virtual int32_t SetPacketLossRate(int32_t percent) = 0;
  virtual int32_t SetVAD(bool enable_dtx, bool enable_vad, int32_t mode) = 0;  // mode 0..3
  virtual int32_t VAD(bool* dtx_enabled, bool* vad_enabled, int32_t* mode) const = 0;
  virtual int32_t ReplaceInternalDTXWithOwn(bool replace) = 0;
  virtual int32_t IsInternalDTXReplacedWithOwn(bool* replaced) = 0;
  virtual int32_t RegisterVADCallback(ACMVADCallback* callback) = 0;

  // Receiving.
  virtual int32_t InitializeReceiver() = 0;
  virtual int32_t ResetDecoder() = 0;
  virtual int32_t ReceiveFrequency() const = 0;  // Hz of the last codec received
  virtual int32_t PlayoutFrequency() const = 0;  // Hz of the last block played
  virtual int32_t RegisterReceiveCodec(const CodecInst& codec) = 0;
  virtual int32_t UnregisterReceiveCodec(uint8_t payload_type) = 0;
  virtual int32_t ReceiveCodec(CodecInst* codec) const = 0;
  // Both answer 0, 1 for a late payload, or -1.
  virtual int32_t IncomingPacket(const uint8_t* payload, int32_t length,
                                 const ReceivedRtpHeader& header) = 0;
  virtual int32_t IncomingPayload(const uint8_t* payload, int32_t length, uint8_t payload_type,
                                  uint32_t timestamp, uint16_t sequence_number) = 0;
  virtual int32_t SetMinimumPlayoutDelay(int32_t ms) = 0;
  virtual int32_t SetMaximumPlayoutDelay(int32_t ms) = 0;
  virtual int32_t SetAudioRouting(int32_t value) = 0;  // 0..4
  virtual int32_t SetExternalJitterInfo(int32_t delay_ms, bool urgent) = 0;
  virtual int32_t LeastRequiredDelayMs() const = 0;
  virtual int32_t Reserved1(int32_t value) = 0;
  virtual bool Reserved2() = 0;
  virtual int32_t PlayoutTimestamp(uint32_t* timestamp) = 0;
  virtual int32_t DecoderEstimatedBandwidth() const = 0;
  virtual int32_t SetPlayoutMode(int32_t mode) = 0;  // 0 voice, 1 fax, 2 streaming, 3 off
  virtual int32_t PlayoutMode() const = 0;
  // A rate of -1 leaves the block at the decoder's own.
  virtual int32_t PlayoutData10Ms(int32_t desired_freq_hz, AudioFrame* frame) = 0;

  // Settings of single codecs.
  virtual int32_t SetAWBMaxRate(int32_t rate) = 0;
  virtual int32_t SetAWBMaxPayloadSize(int32_t bytes) = 0;
  virtual int32_t ConfigAWBBandwidthEstimator(int32_t frame_ms, int32_t rate, bool enforce) = 0;
  virtual int32_t SetOpusMaxBandwidth(int32_t bandwidth) = 0;
  virtual int32_t SetZelkBitRate(int32_t rate) = 0;  // 8000..40000 bit/s, 0: the codec's own

  // More of receiving.
  virtual int32_t NetworkStatistics(AcmNetworkStatistics* statistics) = 0;
  virtual int32_t SetInitialPlayoutDelay(int32_t ms) = 0;
  virtual int32_t EnableNack(size_t max_nack_list_size) = 0;
  virtual void DisableNack() = 0;
  virtual std::vector<uint16_t> GetNackList(int32_t round_trip_time_ms) const = 0;
  virtual void GetDecodingCallStatistics(DecodingCallStats* statistics) const = 0;
  virtual int32_t StartRecap() = 0;
  virtual int32_t StopRecap() = 0;
  virtual int32_t EnableBandwidthExtension(bool enable) = 0;
  virtual int32_t RecapAvailability(uint8_t* buffer) = 0;  // answers the number of bytes written
  virtual int32_t EnableRecap(bool enable) = 0;
  // Answers 1 when accepted, else 0. The jitter buffer's header says what the numbers mean.
  virtual int32_t SetPacketTiming(int32_t span_samples, int32_t repeat_threshold,
                                  int32_t interleave) = 0;
  virtual int32_t SetDtxMode(int32_t mode) = 0;  // 2 marks pauses instead of sending comfort noise
  virtual int32_t RegisterPcmObserver(AcmPcmObserver* observer) = 0;
  virtual int32_t BufferedPackets(int32_t* packets) = 0;
  virtual int32_t LastOperation(int16_t* operation) = 0;
  virtual int32_t PlayoutTimestamp2(uint32_t* timestamp) = 0;
  virtual int32_t PacketBufferTimestamps(uint32_t* last, uint32_t* first) = 0;
  virtual int32_t ExtractedSequenceRange(int32_t* last, int32_t* first) = 0;
  virtual int32_t BufferedSpan(int32_t* span) = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_AUDIO_CODING_MODULE_H_
