// The jitter buffer's parts and how they work together.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_IMPL_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_IMPL_H_

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/jitter_buffer/accelerate.h"
#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"
#include "modules/audio_coding/jitter_buffer/background_generator.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/buffer_level_filter.h"
#include "modules/audio_coding/jitter_buffer/comfort_noise.h"
#include "modules/audio_coding/jitter_buffer/decision_logic.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/delay_manager.h"
#include "modules/audio_coding/jitter_buffer/delay_peak_detector.h"
#include "modules/audio_coding/jitter_buffer/dtmf_buffer.h"
#include "modules/audio_coding/jitter_buffer/dtmf_tone_generator.h"
#include "modules/audio_coding/jitter_buffer/expand.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer_rtcp.h"
#include "modules/audio_coding/jitter_buffer/lbr_stream.h"
#include "modules/audio_coding/jitter_buffer/merge.h"
#include "modules/audio_coding/jitter_buffer/normal.h"
#include "modules/audio_coding/jitter_buffer/operations.h"
#include "modules/audio_coding/jitter_buffer/packet_buffer.h"
#include "modules/audio_coding/jitter_buffer/post_decode_vad.h"
#include "modules/audio_coding/jitter_buffer/preemptive_expand.h"
#include "modules/audio_coding/jitter_buffer/random_vector.h"
#include "modules/audio_coding/jitter_buffer/recap.h"
#include "modules/audio_coding/jitter_buffer/statistics_calculator.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "modules/audio_coding/jitter_buffer/timestamp_scaler.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Public calls hold crit_sect_ from their first line to their last, decoding included: it is the
// decoders' only lock.
class JitterBufferImpl : public JitterBuffer {
 public:
  JitterBufferImpl(const Config& config, const Clock* clock);
  ~JitterBufferImpl() override;

  int InsertPacket(const RTPHeader& rtp_header, const uint8_t* payload, int length,
                   uint32_t receive_timestamp) override;
  int InsertSyncPacket(const RTPHeader& rtp_header, uint32_t receive_timestamp) override;
  int GetAudio(int max_samples, int16_t* output, int* samples_per_channel, int* num_channels,
               JitterBufferOutputType* output_type) override;
  int RegisterPayloadType(int decoder_type, uint8_t rtp_payload_type) override;
  int RegisterExternalDecoder(AudioDecoder* decoder, int decoder_type,
                              uint8_t rtp_payload_type) override;
  int RemovePayloadType(uint8_t rtp_payload_type) override;
  bool SetMinimumDelay(uint32_t delay_ms) override;
  bool SetMaximumDelay(uint32_t delay_ms) override;
  bool SetNoiseGeneratorMode(int mode) override;
  bool SetExternalJitterInfo(int delay_ms, bool urgent) override;
  int LeastRequiredDelayMs() const override;
  int SetTargetDelay() override { return kNotImplemented; }
  int TargetDelay() override { return kNotImplemented; }
  int CurrentDelay() override { return kNotImplemented; }
  void SetPlayoutMode(JitterBufferPlayoutMode mode) override;
  JitterBufferPlayoutMode PlayoutMode() const override;
  int NetworkStatistics(JitterBufferNetworkStatistics* stats) override;
  void WaitingTimes(std::vector<int>* waiting_times) override;
  void GetRtcpStatistics(RtcpStatistics* stats) override;
  void GetRtcpStatisticsNoReset(RtcpStatistics* stats) override;
  void EnableVad() override;
  void DisableVad() override;
  bool GetPlayoutTimestamp(uint32_t* timestamp) override;
  int SetTargetNumberOfChannels() override { return kNotImplemented; }
  int SetTargetSampleRate() override { return kNotImplemented; }
  int LastError() const override;
  int LastDecoderError() const override;
  void FlushBuffers() override;
  void PacketBufferStatistics(int* packets, int* capacity) const override;
  int DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const override;
  int EnableRecap() override;
  int DisableRecap() override;
  int StartRecap() override;
  int StopRecap() override;
  int GetRecapAvailability(uint8_t* slots) override;
  int GetBufferInfo(int* packets, int* capacity, int* frame_length,
                    int* last_operation) const override;
  int GetBufferTimestampSpan(uint32_t* newest, uint32_t* oldest) const override;
  int GetExtractedSequenceRange(int* last, int* first) override;
  int GetBufferedSpan(int* span) const override;
  bool SetPacketTiming(int span_samples, int repeat_threshold, int interleave) override;
  int SetDtxMode(int mode) override;
  const SyncBuffer* GetSyncBuffer() const override;

 private:
  static constexpr int kNotImplemented = -2;
  static constexpr int kDtxMode = 2;
  static constexpr uint8_t kNoPayloadType = DecoderDatabase::kNoPayloadType;

  // One 10 ms step on its way from the decision to the output.
  struct Step {
    Operations operation = kUndefined;
    PacketList packets;
    DtmfEvent dtmf_event;
    bool play_dtmf = false;
    int decoded_length = 0;  // samples of all channels in decoded_buffer_
    AudioDecoder::SpeechType speech_type = AudioDecoder::kSpeech;
  };

  static bool RateSupported(int fs_hz) {
    return fs_hz == 8000 || fs_hz == 16000 || fs_hz == 32000 || fs_hz == 48000;
  }

  // jitter_buffer_impl.cpp
  void SetSampleRateAndChannels(int fs_hz, int channels);
  void CreateDecisionLogic(JitterBufferPlayoutMode mode);
  void RestoreLookAhead();
  JitterBufferOutputType LastOutputType() const;

  // packet_insertion.cpp; results are of JitterBufferError.
  int InsertPacketInternal(const RTPHeader& rtp_header, const uint8_t* payload, int length,
                           uint32_t receive_timestamp, bool is_sync, uint32_t* internal_timestamp);
  int InsertRedundantCopy(const RTPHeader& rtp_header, const uint8_t* payload, int length);
  PacketList WrapPayload(const RTPHeader& rtp_header, const uint8_t* payload, int length) const;
  uint32_t FollowClock(const RTPHeader& rtp_header, const uint8_t* payload, int length,
                       bool starts_over);
  int StorePackets(PacketList* packet_list);
  bool AcceptsSyncPacket(const RTPHeader& rtp_header) const;
  uint8_t CodecPayloadType(uint8_t payload_type, const uint8_t* payload, int length) const;
  bool IsOtherSpeechCodec(uint8_t payload_type) const;
  bool IsStereo(uint8_t payload_type);
  bool IsFarAhead(uint32_t rtp_timestamp) const;
  bool HasStartedAgain(uint32_t rtp_timestamp, bool far_ahead);
  bool CountArrival(uint16_t sequence_number, uint8_t payload_type, uint32_t timestamp,
                    bool starts_over);
  void StartStream(uint32_t ssrc, uint8_t payload_type, uint32_t timestamp, uint32_t frame_index);
  int SplitPackets(PacketList* packet_list, uint8_t* main_payload_type);
  int TakeOutDtmfEvents(PacketList* packet_list);
  void AdaptToNextPacket();
  int64_t FrameIndex() const {
    return unwrapped_timestamp_ / numbered_frame_length_ + frame_index_offset_;
  }
  void NumberFramesBy(int frame_length);
  void FollowPacketLength(int packet_length);
  void UpdateDelayStatistics(uint32_t timestamp, uint16_t frame_index, int new_packets);

  // audio_production.cpp
  int GetAudioInternal(int max_samples, int16_t* output, int* samples_per_channel,
                       int* num_channels);
  bool PlayoutStands() const;
  int SamplesSinceLastBlock() const {
    return static_cast<int>((clock_.NowMs() - last_block_ms_) * fs_hz_ / 1000);
  }
  void DiscardMissedPackets();
  void ResumePlayout();
  void UpdatePlayoutTimestamp();
  int GetDecision(Step* step);
  void InsertDueLbrPacket(uint32_t due_timestamp);
  void DiscardPastComfortNoise();
  void CorrectLevelDuringComfortNoise(const RTPHeader* header);
  int StartOver(const RTPHeader* header, Step* step);
  int TakePackets(const RTPHeader* header, int samples_left, Step* step);
  int ExtractPackets(int required_samples, PacketList* packets);
  int PacketDuration(const Packet& packet);
  static int DecoderDuration(AudioDecoder* decoder, const Packet& packet);

  // decoding.cpp
  int Decode(Step* step);
  AudioDecoder* PrepareDecoder(uint8_t rtp_payload_type);
  int DecodeLoop(AudioDecoder* decoder, Step* step);
  int ExpectedSamples(AudioDecoder* decoder, const Packet& packet);
  int DecodePacket(AudioDecoder* decoder, const Packet& packet, Step* step);

  // signal_operations.cpp
  int Operate(Step* step);
  void DoNormal(const Step& step);
  void DoMerge(const Step& step);
  void DoExpand();
  int DoAccelerate(const Step& step);
  int DoPreemptiveExpand(const Step& step);
  int DoRfc3389Cng(PacketList* packets);
  void DoCodecInternalCng();
  int DoDtmf(Step* step);
  void DoAlternativePlc(bool increase_timestamp);
  int DtmfOverdub(const DtmfEvent& event, int16_t* output);
  bool InsertComfortNoise(int decoded_length);
  int MissingPackets() const;
  int BorrowFromSyncBuffer(int* decoded_length);
  void ReturnToSyncBuffer(int borrowed);
  void CountExpandedSamples(int samples);

  const std::unique_ptr<CriticalSectionWrapper> crit_sect_;
  const Clock& clock_;
  const int background_noise_mode_;
  const int recap_max_packets_;
  const int recap_seconds_;

  BufferLevelFilter buffer_level_filter_;
  DecoderDatabase decoder_database_;
  DelayPeakDetector delay_peak_detector_;
  DelayManager delay_manager_;
  DtmfBuffer dtmf_buffer_;
  DtmfToneGenerator dtmf_tone_generator_;
  PacketBuffer packet_buffer_;
  LbrStream lbr_stream_;
  TimestampScaler timestamp_scaler_;
  PostDecodeVad vad_;
  ExpandFactory expand_factory_;
  AccelerateFactory accelerate_factory_;
  PreemptiveExpandFactory preemptive_expand_factory_;
  RandomVector random_vector_;
  JitterBufferRtcp rtcp_;
  StatisticsCalculator stats_;
  BackgroundGenerator local_cng_;
  std::unique_ptr<DecisionLogic> decision_logic_;

  // Replaced together when the rate or the number of channels changes.
  std::unique_ptr<BackgroundNoise> background_noise_;
  std::unique_ptr<AudioMultiVector> algorithm_buffer_;  // output of the current operation
  std::unique_ptr<AudioMultiVector> scratch_;
  std::unique_ptr<SyncBuffer> sync_buffer_;
  std::unique_ptr<Expand> expand_;
  std::unique_ptr<Normal> normal_;
  std::unique_ptr<Merge> merge_;
  std::unique_ptr<Accelerate> accelerate_;
  std::unique_ptr<PreemptiveExpand> preemptive_expand_;
  std::unique_ptr<ComfortNoise> comfort_noise_;
  std::vector<int16_t> mute_factor_array_;  // Q14, one a channel
  std::vector<int16_t> decoded_buffer_;     // interleaved; see decoded_capacity_

  int fs_hz_ = 0;
  int fs_mult_ = 0;               // fs_hz_ / 8000
  int output_size_samples_ = 0;   // 10 ms of one channel
  int decoder_frame_length_ = 0;  // samples per channel of the last decoded frame, at least 1
  // What one step may decode. The buffer holds one frame of the largest size more, for decoders
  // that can't tell in advance how much they will write.
  int decoded_capacity_ = 0;

  static constexpr Tracer trace_{kModuleAudioCoding};

  int64_t last_block_ms_;  // when sound was asked for, at first the time of creation
  Modes last_mode_ = kModeNormal;
  int last_operation_ = 0;          // as decided, before any change
  uint32_t playout_timestamp_ = 0;  // internal, of the audio that is played now
  uint32_t playout_position_ = 0;   // the same, with generated noise counted in
  uint32_t timestamp_ = 0;          // of the next packet to decode
  bool new_codec_ = false;          // the stream starts over at the next decision
  bool reset_decoder_ = false;
  bool first_packet_ = true;
  uint8_t current_rtp_payload_type_ = kNoPayloadType;
  uint8_t current_cng_rtp_payload_type_ = kNoPayloadType;
  uint32_t ssrc_ = 0;

  int error_code_ = kNoError;
  int decoder_error_code_ = 0;

  int decoded_sequence_number_ = -1;  // of the first packet of the last extraction
  uint32_t decoded_packet_timestamp_ = 0;
  int last_extracted_sequence_ = -1;
  int first_extracted_sequence_ = -1;

  static constexpr uint32_t kNoTimestamp = 0xFFFFFFFF;
  std::array<uint32_t, 512> duplicate_table_;  // timestamps by frame index modulo its size
  int dtx_mode_ = 0;
  uint16_t newest_sequence_number_ = 0;
  uint32_t newest_rtp_timestamp_ = 0;
  int64_t unwrapped_timestamp_ = int64_t{1} << 32;  // internal, of the last packet; above 0
  int numbered_frame_length_ = 160;                 // samples, as are all lengths here
  int64_t frame_index_offset_ = 0;
  int longer_packets_ = 0;     // in a row, than the delay is counted in
  int packets_elsewhere_ = 0;  // in a row, while none was played
  int64_t ms_elsewhere_ = 0;   // from the first to the last of them
  int64_t last_arrival_ms_ = 0;
  int repeated_sequence_count_ = 0;  // negative for one packet after a row of repetitions
  int repeat_threshold_ = 32;
  int packet_span_samples_ = 0;
  bool cng_level_corrected_ = false;  // once in every pause

  int host_minimum_ms_ = 0;  // of the delay; reports of jitter raise it further
  int smoothed_jitter_ms_ = 0;
  int last_jitter_ms_ = 0;
  int jitter_hold_ = -1;  // reports for which an urgent one still counts

  bool recap_enabled_ = false;
  std::unique_ptr<Recap> recap_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_IMPL_H_
