// Decides every 10 ms what comes next: play, stretch, compress, conceal, or make noise.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DECISION_LOGIC_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DECISION_LOGIC_H_

#include <cstdint>
#include <memory>

#include "modules/audio_coding/jitter_buffer/jitter_buffer.h"
#include "modules/audio_coding/jitter_buffer/operations.h"

namespace OrvanRTC {

class BufferLevelFilter;
class DecoderDatabase;
class DelayManager;
class PacketBuffer;

enum CngState { kCngOff = 0, kCngRfc3389On = 1, kCngInternalOn = 2 };

enum DtxStreamState {
  kDtxOff = 0,
  kDtxOn = 1,
  kDtxZelkWithoutCng = 2,  // pauses are only visible as leaps of the timestamp
};

// What the jitter buffer and its decisions know together; both write it.
struct StreamState {
  static constexpr int kLatePacket = 20;

  CngState cng_state = kCngOff;
  // Samples played since the stream last advanced, by comfort noise or concealment.
  int generated_noise_samples = 0;
  int packet_length_samples = 0;  // 0 until known
  int sample_memory = 0;          // look-ahead and extracted samples at the last time stretch
  bool prev_time_scale = false;
  DtxStreamState dtx_stream_state = kDtxOff;
  uint32_t playout_position = 0;
  bool speech_buffered = true;  // the newest packet is not comfort noise
  int lateness = 0;             // kLatePacket for each packet that came too late, less 1 a block
};

// Where the playout stands at one decision.
struct Situation {
  uint32_t target_timestamp;       // of the sample that is needed next
  int samples_left;                // decoded and not yet played, beyond what a joint needs
  int decoder_frame_length;        // samples per channel
  const RTPHeader* packet_header;  // of the next packet, null when there is none
  Modes prev_mode;
  bool play_dtmf;
};

class DecisionLogic {
 public:
  static std::unique_ptr<DecisionLogic> Create(int fs_hz, int output_size_samples,
                                               JitterBufferPlayoutMode playout_mode,
                                               DecoderDatabase* decoder_database,
                                               const PacketBuffer& packet_buffer,
                                               DelayManager* delay_manager,
                                               BufferLevelFilter* buffer_level_filter);
  DecisionLogic(int fs_hz, int output_size_samples, JitterBufferPlayoutMode playout_mode,
                DecoderDatabase* decoder_database, const PacketBuffer& packet_buffer,
                DelayManager* delay_manager, BufferLevelFilter* buffer_level_filter);
  virtual ~DecisionLogic() = default;

  void SetSampleRate(int fs_hz, int output_size_samples);
  void SoftReset();
  // The operation that is carried out in the end; concealment counts into num_consecutive_expands_.
  void ExpandDecision(Operations operation);

  // Sets reset_decoder when the decoders should start afresh.
  Operations GetDecision(const Situation& now, bool* reset_decoder);

  JitterBufferPlayoutMode playout_mode() const { return playout_mode_; }

  StreamState state;

 protected:
  virtual Operations GetDecisionSpecialized(const Situation& now, bool* reset_decoder) = 0;

  int32_t Overdue(const Situation& now) const;
  // In a stream with pauses, where packets don't tell the time, the span of their timestamps does.
  int BufferedSamples(int counted_samples, int decoder_frame_length) const;

  DecoderDatabase* const decoder_database_;
  const PacketBuffer& packet_buffer_;
  DelayManager& delay_manager_;
  BufferLevelFilter& buffer_level_filter_;
  int fs_mult_ = 1;
  int output_size_samples_ = 80;
  int timescale_hold_off_;           // blocks until the next time stretch is allowed
  int num_consecutive_expands_ = 0;  // carried out
  int expand_decisions_ = 0;         // decided, by GetDecision
  const JitterBufferPlayoutMode playout_mode_;

 private:
  void FilterBufferLevel(int buffer_size_samples, Modes prev_mode);
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DECISION_LOGIC_H_
