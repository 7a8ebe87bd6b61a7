// Conceals gaps: goes on with the pitch and the noise of what was played last, ever quieter.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_EXPAND_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_EXPAND_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"
#include "modules/audio_coding/jitter_buffer/audio_vector.h"

namespace OrvanRTC {

class BackgroundNoise;
class RandomVector;
class SyncBuffer;

class Expand {
 public:
  static constexpr int kUnvoicedLpcOrder = 6;

  // All three objects stay the caller's.
  Expand(BackgroundNoise* background_noise, SyncBuffer* sync_buffer, RandomVector* random_vector,
         int fs, int num_channels);

  void Reset();
  // Writes one pitch period to the output, which is empty; smooths the end of the sync buffer into
  // it.
  int Process(AudioMultiVector* output);
  // Before the one period that decoded audio is joined to.
  void PrepareForNormal();
  void PrepareForMerge();

  int16_t MuteFactor(int channel) const { return channels_[channel].mute_factor; }
  int overlap_length() const { return overlap_length_; }
  int max_lag() const { return max_lag_; }

  // Samples until the next packet that waits, -1 when there is none.
  void set_next_packet_distance(int distance) { next_packet_distance_ = distance; }

 private:
  struct ExpandChannelState {
    int16_t mute_factor = 16384;
    int16_t ar_filter[kUnvoicedLpcOrder + 1] = {};
    int16_t ar_filter_state[kUnvoicedLpcOrder] = {};
    int16_t ar_gain = 0;
    int16_t ar_gain_scale = 0;
    int16_t voice_mix_factor = 0;
    int16_t current_voice_mix_factor = 0;
    AudioVector expand_vector0;
    AudioVector expand_vector1;
    bool onset = false;
    int16_t mute_slope = 0;
  };

  void StartExpandPeriod();
  // Finds pitch, voicing and spectrum of what was played last. Fills the first noise samples.
  void AnalyzeHistory(int16_t* random_samples);
  void FindLags(const int16_t* history_end, int* distortion_lag, int* correlation_lag) const;
  void AnalyzeChannel(int channel, int distortion_lag, int correlation_lag);
  void SetMuteSlope(int amplitude_ratio, int distortion_lag, ExpandChannelState* state) const;
  void ModelNoise(const int16_t* history_end, ExpandChannelState* state) const;
  void FillRandom(int16_t increment, int length, int16_t* output);
  void MixPeriod(ExpandChannelState* state, const int16_t* random_samples, const int16_t* voiced,
                 int lag, int16_t* output);
  void Mute(ExpandChannelState* state, int lag, int16_t* samples) const;
  void AddBackgroundNoise(int channel, const int16_t* random_samples, int lag, int16_t* samples);

  RandomVector* const random_vector_;
  SyncBuffer* const sync_buffer_;
  bool first_expand_ = true;
  const int fs_;
  const int fs_mult_;
  int consecutive_expands_ = 0;
  BackgroundNoise* const background_noise_;
  const int overlap_length_;
  int max_lag_ = 0;
  int expand_lags_[3] = {};
  int lag_direction_ = 0;
  int lag_index_ = 0;
  bool stop_muting_ = false;
  int next_packet_distance_ = 0;
  std::vector<ExpandChannelState> channels_;
};

struct ExpandFactory {
  virtual ~ExpandFactory() = default;
  virtual std::unique_ptr<Expand> Create(BackgroundNoise* background_noise, SyncBuffer* sync_buffer,
                                         RandomVector* random_vector, int fs,
                                         int num_channels) const;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_EXPAND_H_
