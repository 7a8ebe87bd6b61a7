// The receiving half of an audio coding module: registered codecs, the jitter buffer, and blocks of
// sound at the rate that the caller wants.
#ifndef MODULES_AUDIO_CODING_RECEIVE_ACM_RECEIVER_H_
#define MODULES_AUDIO_CODING_RECEIVE_ACM_RECEIVER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "common_audio/audio_frame.h"
#include "modules/audio_coding/audio_coding_module.h"
#include "modules/audio_coding/band_extension/acm_bwe.h"
#include "modules/audio_coding/jitter_buffer/call_statistics.h"
#include "modules/audio_coding/jitter_buffer/initial_delay_manager.h"
#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "modules/audio_coding/jitter_buffer/nack.h"
#include "modules/audio_coding/receive/acm_resampler.h"
#include "modules/audio_coding/send/codec_database.h"
#include "modules/common_records.h"
#include "system_wrappers/clock.h"
#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// Packets come from one thread, GetAudio from another, settings from any. crit_sect_ guards the
// members; the jitter buffer has a lock of its own, which it holds while it decodes, and is never
// called with crit_sect_ held.
class AcmReceiver {
 public:
  AcmReceiver(const JitterBuffer::Config& config, Clock* clock);

  // Operations answer 0 or -1, unless stated.

  // Two registrations may not run at the same time. A codec that can't be registered is no longer
  // registered with its former payload type either.
  int32_t AddCodec(int codec_id, uint8_t payload_type, int channels);
  int32_t RemoveCodec(uint8_t payload_type);
  int32_t RemoveAllCodecs();

  // 0, 1 for a late packet, or -1.
  int32_t InsertPacket(const ReceivedRtpHeader& header, const uint8_t* payload, int32_t length);
  // The next 10 ms; a rate of -1 keeps the decoder's. Called by one thread at a time.
  int32_t GetAudio(int32_t desired_freq_hz, AudioFrame* frame);

  int32_t SetMinimumDelay(int32_t ms);
  int32_t SetMaximumDelay(int32_t ms);
  // Holds a new stream back for up to 10000 ms; 0 ends it.
  int32_t SetInitialDelay(int32_t ms);
  int32_t ResetInitialDelay();
  int32_t SetExternalJitterInfo(int32_t delay_ms, bool urgent);
  void SetPlayoutMode(int32_t mode);
  int32_t PlayoutMode() const;
  void EnableBandwidthExtension(bool enable) { bwe_enabled_ = enable; }

  int32_t EnableNack(size_t max_list_size);
  void DisableNack();
  std::vector<uint16_t> GetNackList(int32_t round_trip_time_ms) const;

  void NetworkStatistics(AcmNetworkStatistics* statistics);
  void GetDecodingCallStatistics(DecodingCallStats* statistics) const;
  int32_t LastAudioCodec(CodecInst* codec) const;
  int32_t current_sample_rate_hz() const { return current_sample_rate_hz_; }
  bool GetPlayoutTimestamp(uint32_t* timestamp) const;
  void FlushBuffers() { jitter_buffer_->FlushBuffers(); }
  void set_id(int32_t id) { trace_ = Tracer(kModuleAudioCoding, id); }

  JitterBuffer* jitter_buffer() const { return jitter_buffer_.get(); }

 private:
  struct Decoder {
    bool registered = false;
    uint8_t payload_type = 0;
    int channels = 0;
  };

  // These three: with crit_sect_ held.
  int PayloadTypeToCodec(uint8_t payload_type, const uint8_t* payload, int32_t length) const;
  int RegisteredCodec(int payload_type) const;
  void Unregister(int codec_id);
  uint32_t NowToTimestamp(int rate_hz) const;

  int32_t DecodeBlock(int32_t desired_freq_hz, AudioFrame* frame);
  bool GetSilence(int32_t desired_freq_hz, AudioFrame* frame);
  void InsertStreamOfSyncPackets(InitialDelayManager::SyncStream* stream);

  const std::unique_ptr<CriticalSectionWrapper> crit_sect_;
  Clock* const clock_;
  const std::unique_ptr<JitterBuffer> jitter_buffer_;
  Tracer trace_{kModuleAudioCoding, 0};

  Decoder decoders_[ACMCodecDB::kNumCodecs];
  int last_audio_decoder_ = -1;  // codec id of the last audio packet; -1 none
  std::unique_ptr<Nack> nack_;   // while NACK is on
  std::unique_ptr<InitialDelayManager> initial_delay_manager_;  // while an initial delay is set
  CallStatistics call_stats_;
  std::atomic<int32_t> current_sample_rate_hz_;
  std::atomic<bool> bwe_enabled_{false};

  // Owned by the thread that plays.
  int32_t previous_audio_activity_ = AudioFrame::kVoicePassive;
  ACMResampler resampler_;
  AcmBwe bwe_;
  int16_t audio_buffer_[kMaxDataSizeSamples];
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_RECEIVE_ACM_RECEIVER_H_
