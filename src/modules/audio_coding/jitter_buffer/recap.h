// Lets a listener hear the last seconds of a stream again, faster, while the call goes on.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_H_

#include <cstdint>
#include <memory>

#include "modules/common_records.h"

namespace OrvanRTC {

class DecoderDatabase;

class Recap {
 public:
  // Copies the registrations of the given database; decoders are its own.
  Recap(int sample_rate_hz, int max_packets, int seconds, const DecoderDatabase& decoder_database);
  ~Recap();

  void RegisterPayload(uint8_t rtp_payload_type, int codec_type);
  void Remove(uint8_t rtp_payload_type);

  // internal_timestamp: the header's timestamp in the jitter buffer's own units (samples), like all
  // timestamps here.
  void InsertPacket(const RTPHeader& rtp_header, uint32_t internal_timestamp,
                    const uint8_t* payload, int length, uint32_t arrival_timestamp);

  // The stream goes on from this timestamp, which may lie before the whole history.
  void FollowLeap(uint32_t timestamp);

  void set_playout_timestamp(uint32_t timestamp);
  // Overwrites the live block while a replay runs; touches nothing otherwise. max_samples is the
  // room over all channels. -1 on a decoding error.
  int GetAudio(int max_samples, int16_t* output, int* samples_per_channel, int* num_channels);
  void SetStep(int samples);
  void SetSampleRate(int sample_rate_hz, int num_channels);

  int Start();
  int Stop(bool flush);
  int AvailabilityMap(uint8_t* slots);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_RECAP_H_
