// Plays decoded audio, and joins it to what was played before when that was not decoded audio.
#include "modules/audio_coding/jitter_buffer/normal.h"

#include <algorithm>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/codecs/cng/cng.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/decoder_database.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/expand.h"

namespace OrvanRTC {
namespace {

// Brings a channel back to full level within 32 ms.
void RampUp(int step, int16_t* factor, int16_t* samples, int length, int stride = 1) {
  int current = *factor;
  for (int i = 0; i < length; i += stride) {
    samples[i] = static_cast<int16_t>((samples[i] * current + 8192) >> 14);
    current = std::min(current + step, 16384);
  }
  *factor = static_cast<int16_t>(current);
}

}  // namespace

Normal::Normal(int fs_hz, DecoderDatabase* decoder_database,
               const BackgroundNoise& background_noise, Expand* expand)
    : fs_hz_(fs_hz),
      fs_mult_(fs_hz / 8000),
      decoder_database_(decoder_database),
      background_noise_(background_noise),
      expand_(expand),
      expanded_(1) {}

int Normal::Process(const int16_t* decoded, int length, Modes last_mode,
                    int16_t* external_mute_factors, AudioMultiVector* output) {
  output->Clear();
  if (length == 0) return 0;
  output->AppendInterleaved(decoded, length);

  if (last_mode == kModeExpand) {
    JoinToConcealment(external_mute_factors, output);
  } else if (last_mode == kModeRfc3389Cng) {
    std::fill_n(external_mute_factors, output->Channels(), 16384);
    // Without a comfort-noise decoder there is nothing to fade from.
    AudioDecoder* const cng_decoder = decoder_database_->GetActiveCngDecoder();
    if (cng_decoder != nullptr && cng_decoder->cng_state() != nullptr) {
      int16_t noise[32];  // not heard: the call moves the decoder on
      Cng_Generate(cng_decoder->cng_state(), noise, 32, false);
      for (int i = 0; i < output->Channels(); ++i) {
        FadeIn(nullptr, (*output)[i].data(), output->Size());
      }
    }
  } else {
    for (int i = 0; i < output->Channels(); ++i) {
      if (external_mute_factors[i] >= 16384) continue;
      RampUp(64 / fs_mult_, &external_mute_factors[i], (*output)[i].data(), output->Size());
    }
  }
  return length;
}

void Normal::ContinueRamp(int16_t* decoded, int length, int channels,
                          int16_t* external_mute_factors) const {
  for (int i = 0; i < channels; ++i) {
    if (external_mute_factors[i] >= 16384) continue;
    RampUp(64 / fs_mult_, &external_mute_factors[i], decoded + i, length - i, channels);
  }
}

void Normal::JoinToConcealment(int16_t* external_mute_factors, AudioMultiVector* output) {
  if (expanded_.Channels() != output->Channels()) expanded_ = AudioMultiVector(output->Channels());
  expand_->PrepareForNormal();
  expanded_.Clear();
  expand_->Process(&expanded_);
  // The factors of the concealment outlast its reset.
  expand_->Reset();

  const int length = output->Size();
  for (int i = 0; i < output->Channels(); ++i) {
    int16_t* const samples = (*output)[i].data();
    int16_t& factor = external_mute_factors[i];
    factor = static_cast<int16_t>((factor * expand_->MuteFactor(i)) >> 14);
    factor = static_cast<int16_t>(std::max<int>(factor, MuteFactor(samples, length, i)));
    RampUp(64 / fs_mult_, &factor, samples, length);
    FadeIn(expanded_[i].data(), samples, length);
  }
}

int Normal::MuteFactor(const int16_t* samples, int length, int channel) const {
  const int peak = SplMaxAbsW16(samples, length);
  const int energy_length = std::min(64 * fs_mult_, length);
  const int scaling = std::max(6 + 30 - NormShiftW32(fs_mult_) - NormShiftW32(peak * peak), 0);
  const int scaled_length = energy_length >> scaling;
  if (scaled_length == 0) return 16384;
  const int32_t energy = DspUtils::ScaledEnergy(samples, energy_length, scaling) / scaled_length;
  const int32_t background_energy = background_noise_.Energy(channel);
  if (energy == 0 || energy <= background_energy) return 16384;
  const int norm = NormShiftW32(energy) - 16;
  const int32_t ratio = SplDivW32ByW16(ShiftLeftW32(background_energy, norm + 14),
                                       static_cast<int16_t>(ShiftLeftW32(energy, norm)));
  return std::min(SplSqrtFloor(static_cast<int16_t>(ratio) << 14), 16384);
}

void Normal::FadeIn(const int16_t* from, int16_t* samples, int length) const {
  length = std::min(length, 8 * fs_mult_);
  const int increment = 4 >> (30 - NormShiftW32(fs_mult_));
  for (int i = 0; i < length; ++i) {
    const int share = std::min((i + 1) * increment, 32);  // of 32
    const int old = from != nullptr ? (32 - share) * from[i] : 0;
    samples[i] = static_cast<int16_t>((share * samples[i] + old + 8) >> 5);
  }
}

}  // namespace OrvanRTC
