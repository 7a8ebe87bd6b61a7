// The audio jitter buffer of one received stream: packets go in as the network delivers them, and
// every 10 ms one block of sound comes out.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/codecs/audio_decoder.h"
#include "modules/audio_coding/jitter_buffer/statistics_records.h"
#include "modules/common_records.h"

namespace OrvanRTC {

class Clock;
class SyncBuffer;

enum JitterBufferOutputType {
  kOutputNormal = 0,
  kOutputPLC = 1,
  kOutputCNG = 2,
  kOutputPLCtoCNG = 3,
  kOutputVADPassive = 4,
};

enum JitterBufferPlayoutMode {
  kPlayoutOn = 0,
  kPlayoutOff = 1,
  kPlayoutFax = 2,
  kPlayoutStreaming = 3,
};

// What LastError() answers.
enum JitterBufferError {
  kNoError = 0,
  kOtherError = 1,
  kInvalidRtpPayloadType = 2,
  kUnknownRtpPayloadType = 3,
  kCodecNotSupported = 4,
  kDecoderExists = 5,
  kDecoderNotFound = 6,
  kInvalidSampleRate = 7,
  kInvalidPointer = 8,
  kAccelerateError = 9,
  kPreemptiveExpandError = 10,
  kDecoderErrorCode = 12,  // LastDecoderError() has the code
  kOtherDecoderError = 13,
  kInvalidOperation = 14,
  kDtmfParsingError = 16,
  kDtmfInsertError = 17,
  kSampleUnderrun = 19,
  kDecodedTooMuch = 20,
  kFrameSplitError = 21,
  kRedundancySplitError = 22,
  kPacketBufferCorruption = 23,
  kSyncPacketNotAccepted = 24,
};

// Any thread may call; one lock guards the whole object, decoders included.
class JitterBuffer {
 public:
  struct Config {
    int32_t sample_rate_hz = 16000;
    int32_t max_packets_in_buffer = 150;
    int32_t max_delay_ms = 2000;
    int32_t background_noise_mode = 2;
    int32_t recap_max_packets = 400;  // 4 s of 10 ms
    int32_t recap_seconds = 4;
  };

  // The clock must outlive the buffer; null stands for the system's.
  static std::unique_ptr<JitterBuffer> Create(const Config& config, const Clock* clock = nullptr);

  virtual ~JitterBuffer() = default;

  // 0, 1 when the packet is older than what was already played, -1 on failure (see LastError).
  // receive_timestamp counts samples of the stream's clock.
  virtual int InsertPacket(const RTPHeader& rtp_header, const uint8_t* payload, int length,
                           uint32_t receive_timestamp) = 0;
  // A placeholder that keeps the timing of a stream and decodes to silence.
  virtual int InsertSyncPacket(const RTPHeader& rtp_header, uint32_t receive_timestamp) = 0;

  // The next 10 ms, interleaved; max_samples is the room over all channels. output_type may be
  // null. 0 or -1. After a pause of more than 200 ms nobody hears what was said meanwhile.
  virtual int GetAudio(int max_samples, int16_t* output, int* samples_per_channel,
                       int* num_channels, JitterBufferOutputType* output_type) = 0;

  virtual int RegisterPayloadType(int decoder_type, uint8_t rtp_payload_type) = 0;
  // The decoder stays the caller's and must outlive its registration.
  virtual int RegisterExternalDecoder(AudioDecoder* decoder, int decoder_type,
                                      uint8_t rtp_payload_type) = 0;
  virtual int RemovePayloadType(uint8_t rtp_payload_type) = 0;

  // Delays up to 9999 ms.
  virtual bool SetMinimumDelay(uint32_t delay_ms) = 0;
  virtual bool SetMaximumDelay(uint32_t delay_ms) = 0;  // 0: no limit
  // 3 lets the buffer's own comfort noise fade away.
  virtual bool SetNoiseGeneratorMode(int mode) = 0;
  // What an outside observer measured; urgent keeps the delay up for the next four reports.
  virtual bool SetExternalJitterInfo(int delay_ms, bool urgent) = 0;
  virtual int LeastRequiredDelayMs() const = 0;
  virtual int SetTargetDelay() = 0;  // -2, like the two below: not implemented
  virtual int TargetDelay() = 0;
  virtual int CurrentDelay() = 0;

  virtual void SetPlayoutMode(JitterBufferPlayoutMode mode) = 0;
  virtual JitterBufferPlayoutMode PlayoutMode() const = 0;

  // Reports since the last call, and begins a new period.
  virtual int NetworkStatistics(JitterBufferNetworkStatistics* stats) = 0;
  virtual void WaitingTimes(std::vector<int>* waiting_times) = 0;
  virtual void GetRtcpStatistics(RtcpStatistics* stats) = 0;
  virtual void GetRtcpStatisticsNoReset(RtcpStatistics* stats) = 0;

  virtual void EnableVad() = 0;
  virtual void DisableVad() = 0;

  // False before the first packet.
  virtual bool GetPlayoutTimestamp(uint32_t* timestamp) = 0;

  virtual int SetTargetNumberOfChannels() = 0;  // -2, not implemented
  virtual int SetTargetSampleRate() = 0;        // -2, not implemented

  virtual int LastError() const = 0;
  virtual int LastDecoderError() const = 0;
  virtual void FlushBuffers() = 0;
  virtual void PacketBufferStatistics(int* packets, int* capacity) const = 0;
  // Sequence number and timestamp of the packet that was decoded last; -1 when there is none.
  virtual int DecodedRtpInfo(int* sequence_number, uint32_t* timestamp) const = 0;

  // Replay of the last seconds. StartRecap and StopRecap answer 1 while recap is off.
  virtual int EnableRecap() = 0;
  virtual int DisableRecap() = 0;
  virtual int StartRecap() = 0;
  virtual int StopRecap() = 0;
  // One byte for each 20 ms slot of the history (at most recap_seconds * 100); returns their
  // number.
  virtual int GetRecapAvailability(uint8_t* slots) = 0;

  virtual int GetBufferInfo(int* packets, int* capacity, int* frame_length,
                            int* last_operation) const = 0;
  // Leaves the outputs alone when the buffer is empty.
  virtual int GetBufferTimestampSpan(uint32_t* newest, uint32_t* oldest) const = 0;
  // Sequence numbers taken out since the last call; -1 where there are none.
  virtual int GetExtractedSequenceRange(int* last, int* first) = 0;
  // Samples between what is played now and the newest packet.
  virtual int GetBufferedSpan(int* span) const = 0;

  // span_samples: what one packet carries; repeat_threshold: repetitions of a sequence number that
  // mark a stream with pauses, as many as a packet has frames; interleave: of these frames.
  virtual bool SetPacketTiming(int span_samples, int repeat_threshold, int interleave) = 0;
  virtual int SetDtxMode(int mode) = 0;  // 2: the sender pauses without comfort-noise packets

  virtual const SyncBuffer* GetSyncBuffer() const = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_JITTER_BUFFER_H_
