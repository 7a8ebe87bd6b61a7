// Learns the noise model from quiet, flat stretches of what was played.
#include "modules/audio_coding/jitter_buffer/background_noise.h"

#include <algorithm>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/post_decode_vad.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"

namespace OrvanRTC {
namespace {

constexpr int kLogLength = 8;
constexpr int kLength = 1 << kLogLength;  // analysed samples
constexpr int kResidualLength = 64;
constexpr int kThresholdIncrement = 229;  // Q16; four times the threshold in 4 s

}  // namespace

void BackgroundNoise::Reset() {
  initialized_ = false;
  std::fill(channels_.begin(), channels_.end(), Channel());
}

void BackgroundNoise::SetFilterState(int channel, const int16_t* samples, int length) {
  std::copy_n(samples, std::min(length, kMaxLpcOrder), channels_[channel].filter_state);
}

// Each channel is judged on its newest 256 samples, so the sync buffer must hold at least that
// many. A running VAD decides by itself whether the block may teach the model; without one, the
// channel's adaptive energy threshold does.
void BackgroundNoise::Update(const SyncBuffer& sync_buffer, const PostDecodeVad& vad) {
  if (vad.running() && vad.active_speech()) return;

  for (int i = 0; i < static_cast<int>(channels_.size()); ++i) {
    Channel& channel = channels_[i];
    // The correlation steps back up to 8 samples before signal, and the zeros keep those reads
    // inside the array.
    int16_t padded[kMaxLpcOrder + kLength] = {};
    int16_t* const signal = padded + kMaxLpcOrder;
    std::copy_n(sync_buffer[i].data() + sync_buffer.Size() - kLength, kLength, signal);
    const int peak = SplMaxAbsW16(signal, kLength);
    // A sum of 256 squares can grow by 8 bits, so what the peak's headroom lacks is shifted out
    // first. A peak of 32767 leaves 1 bit and gives scale 7; the later shift by 8 - 7 completes
    // the division by 256.
    const int scale = std::max(0, kLogLength - NormShiftW32(peak * peak));
    const int32_t energy = SplDotProductScaled(signal, signal, kLength, scale);
    const int32_t sample_energy = energy >> (kLogLength - scale);
    if (!vad.running() && sample_energy >= channel.energy_update_threshold) {
      RaiseEnergyThreshold(i, sample_energy);
      continue;
    }
    if (energy <= 0) return;
    // The threshold follows quieter audio down even if the block then turns out not to be flat.
    if (sample_energy < channel.energy_update_threshold) {
      channel.energy_update_threshold = std::max(sample_energy, 1);
      channel.energy_update_fraction = 0;
    }

    int32_t correlation[kMaxLpcOrder + 1];
    SplCrossCorrelation(correlation, signal, signal, kLength, kMaxLpcOrder + 1, scale, -1);
    int16_t lpc[kMaxLpcOrder + 1];
    int16_t reflection[kMaxLpcOrder];
    if (SplLevinsonDurbin(correlation, lpc, reflection, kMaxLpcOrder) != 1) return;

    // Tones and voices leave little once their prediction is taken off.
    int16_t residual[kResidualLength];
    SplFilterMAQ12(signal + kLength - kResidualLength, residual, lpc, kMaxLpcOrder + 1,
                   kResidualLength);
    const int32_t residual_energy = DspUtils::ScaledEnergy(residual, kResidualLength, 0);
    // Flat means that the residual keeps at least a twentieth of the signal's energy per sample:
    // at a sample_energy of 1000, residual_energy must reach 64 * 50 = 3200.
    const bool flat = int64_t{20} * residual_energy >= int64_t{kResidualLength} * sample_energy;
    // Two zeros would pass as flat, hence the second test.
    if (flat && sample_energy > 0) {
      StoreModel(i, lpc, signal + kLength - kMaxLpcOrder, sample_energy, residual_energy);
    }
  }
}

void BackgroundNoise::StoreModel(int channel_index, const int16_t* lpc, const int16_t* filter_state,
                                 int32_t sample_energy, int32_t residual_energy) {
  Channel& channel = channels_[channel_index];
  std::copy_n(lpc, kMaxLpcOrder + 1, channel.filter);
  std::copy_n(filter_state, kMaxLpcOrder, channel.filter_state);
  channel.energy = std::max(sample_energy, 1);
  channel.energy_update_threshold = channel.energy;
  channel.energy_update_fraction = 0;

  // The gain that gives the noise table the residual's level; an even shift halves in the root.
  int shift = NormShiftW32(residual_energy) - 1;
  // With 6400 over 64 samples the shift goes from 17 to 16, the root is 20480 and scale_shift is
  // 24; 20480 >> (24 - 13) is 10, the residual's RMS value.
  if (shift % 2 != 0) --shift;
  channel.scale = static_cast<int16_t>(SplSqrtFloor(ShiftLeftW32(residual_energy, shift)));
  channel.scale_shift = static_cast<int16_t>(13 + (6 + shift) / 2);
  initialized_ = true;
}

void BackgroundNoise::RaiseEnergyThreshold(int channel_index, int32_t sample_energy) {
  Channel& channel = channels_[channel_index];
  int32_t& threshold = channel.energy_update_threshold;
  int32_t& fraction = channel.energy_update_fraction;
  // Multiplies the threshold by 1 + 229/65536 in two halves, with the remainder carried in
  // fraction. From 500000 and no fraction it gains 229 * 7 + 144 and becomes 501747.
  fraction += ((kThresholdIncrement * static_cast<int16_t>(fraction)) >> 16) +
              kThresholdIncrement * (threshold & 0xFFFF);
  threshold += kThresholdIncrement * (threshold >> 16) + static_cast<int16_t>(fraction >> 16);
  fraction &= 0xFFFF;

  // The loudest level fades by about 1/1024 per call, so that an old peak stops holding the
  // threshold up.
  channel.max_energy -= channel.max_energy >> 10;
  channel.max_energy = std::max(channel.max_energy, sample_energy);
  // No lower than 60 dB below the loudest.
  threshold = std::max(threshold, (channel.max_energy + 524288) >> 20);
}

}  // namespace OrvanRTC
