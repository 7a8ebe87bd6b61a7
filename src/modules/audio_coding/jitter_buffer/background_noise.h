// A model of the noise behind the talker, learned from what was played.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_NOISE_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_NOISE_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

class PostDecodeVad;
class SyncBuffer;

// Each channel keeps its own model, but initialized() turns true as soon as one of them has been
// stored; the others then still return their defaults.
class BackgroundNoise {
 public:
  enum Mode { kOn = 0, kFade = 1, kOff = 2 };
  static constexpr int kMaxLpcOrder = 8;

  explicit BackgroundNoise(int num_channels) : channels_(num_channels) {}

  // Puts the defaults back in every channel; the mode and the number of channels stay.
  void Reset();
  void Update(const SyncBuffer& sync_buffer, const PostDecodeVad& vad);

  bool initialized() const { return initialized_; }  // a model has been stored
  int mode() const { return mode_; }
  void set_mode(int mode) { mode_ = mode; }

  int32_t Energy(int channel) const { return channels_[channel].energy; }
  const int16_t* Filter(int channel) const { return channels_[channel].filter; }
  const int16_t* FilterState(int channel) const { return channels_[channel].filter_state; }
  // Takes at most the first 8 samples; a shorter run leaves the remaining entries as they were.
  void SetFilterState(int channel, const int16_t* samples, int length);
  int16_t MuteFactor(int channel) const { return channels_[channel].mute_factor; }
  // Update does not touch this factor, so a newly learned model keeps the value set here.
  void SetMuteFactor(int channel, int16_t value) { channels_[channel].mute_factor = value; }
  int16_t Scale(int channel) const { return channels_[channel].scale; }
  int16_t ScaleShift(int channel) const { return channels_[channel].scale_shift; }

 private:
  struct Channel {
    int32_t energy = 2500;
    int32_t max_energy = 0;
    int32_t energy_update_threshold = 500000;
    int32_t energy_update_fraction = 0;  // below 1, of that threshold; Q16
    int16_t filter_state[kMaxLpcOrder] = {};
    // 4096 is 1.0, so before the first model the filter passes its input unchanged.
    int16_t filter[kMaxLpcOrder + 1] = {4096};  // Q12
    int16_t mute_factor = 0;                    // Q14
    int16_t scale = 20000;
    // Has meaning only together with scale: StoreModel writes both, and this shift takes back what
    // was added for precision before the root.
    int16_t scale_shift = 24;
  };

  void StoreModel(int channel, const int16_t* lpc, const int16_t* filter_state,
                  int32_t sample_energy, int32_t residual_energy);
  void RaiseEnergyThreshold(int channel, int32_t sample_energy);

  std::vector<Channel> channels_;
  bool initialized_ = false;
  int mode_ = kOn;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_BACKGROUND_NOISE_H_
