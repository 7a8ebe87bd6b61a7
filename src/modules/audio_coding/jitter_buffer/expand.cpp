// Concealment of missing audio. At the start of a gap the played history is analysed once; then
// every call makes one pitch period from its last two cycles and from noise of its colour.
#include "modules/audio_coding/jitter_buffer/expand.h"

#include <algorithm>
#include <cstdlib>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/background_noise.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/random_vector.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

// Fills a gap in the audio with one pitch period per call of Process. The first call after Reset
// measures the pitch and, for each channel, the last two cycles, the share of voice, a fading
// slope and a noise model; later calls reuse these. A period is mixed from voice and noise, then
// muted, and last gets background noise, which is therefore not muted with it. Process also alters
// the end of the sync buffer to smooth the transition. PrepareForNormal and PrepareForMerge set up
// the next call to hold its level.
constexpr int kMaxFsMult = 6;
constexpr int kMaxLag = 120 * kMaxFsMult;
// Enough for the longest lag plus the overlap, which is 30 samples at 48 kHz.
constexpr int kMaxRandomLength = kMaxLag + 30;
constexpr int kHistoryLength = 256;  // analysed samples, times fs_mult
constexpr int kManyExpands = 200;    // 2 s or more without a packet
constexpr int kNumCandidates = 3;    // pitch lags compared
constexpr int kCandidateReach = 4;   // the distortion search around each, times fs_mult
// Not scaled by the sample rate. ModelNoise counts on its being 2 to the power of 7.
constexpr int kNoiseAnalysisLength = 128;

// Correlation of the last 15 ms at 4 kHz with what lies 10 to 63 samples earlier.
constexpr int kCorrelationLags = 54;
void DownsampledCorrelation(const int16_t* history_end, int fs, int16_t* correlation) {
  constexpr int kLength = 124;
  const int input_length = kLength * (fs / 4000) + DspUtils::DownsampleHistory(fs);
  int16_t signal[kLength];
  DspUtils::DownsampleTo4k(history_end - input_length, input_length, kLength, fs, false, signal);
  // Uses the full 16 bits whatever the volume: a largest value of 1000 is shifted up by 5 bits to
  // 32000.
  SplShiftVectorW16(signal, kLength, signal, 16 - NormShiftW32(SplMaxAbsW16(signal, kLength)));

  int32_t correlation32[kCorrelationLags];
  // Entry i belongs to a lag of 10 + i samples at 4 kHz. FindLags adds the 10, which are 20 *
  // fs_mult_ samples at the full rate.
  SplCrossCorrelation(correlation32, &signal[kLength - 60], &signal[kLength - 70], 60,
                      kCorrelationLags, 6, -1);
  const int norm = NormShiftW32(SplMaxAbsW32(correlation32, kCorrelationLags));
  // Leaves values below 8192, so that FindLags can multiply a peak by 65536 within 32 bits.
  SplShiftVectorW32ToW16(correlation, kCorrelationLags, correlation32, std::max(0, 18 - norm));
}

// Of the two cycles before the gap, Q14.
int CorrelationCoefficient(int32_t energy1, int32_t energy2, int32_t correlation) {
  // A silent cycle resembles nothing, and its root would be a divisor of 0.
  if (energy1 <= 0 || energy2 <= 0) return 0;
  int shift1 = std::max(16 - NormShiftW32(energy1), 0);
  const int shift2 = std::max(16 - NormShiftW32(energy2), 0);
  // The root halves the joint shift, which therefore has to be even.
  if ((shift1 + shift2) % 2 != 0) ++shift1;
  const int32_t root = SplSqrtFloor(static_cast<int16_t>(energy1 >> shift1) *
                                    static_cast<int16_t>(energy2 >> shift2));
  // Two energies of 2^20 are shifted by 6 to 16384 each, so the root is 16384. A correlation of
  // 2^19 is shifted left by 14 - 6 = 8 and divided to 8192, which is 0.5. Just the upper side is
  // clipped; a negative result makes VoiceMixFactor return 0.
  return std::min(SplDivW32ByW16(ShiftLeftW32(correlation, 14 - (shift1 + shift2) / 2),
                                 static_cast<int16_t>(root)),
                  16384);
}

// How much of the concealment repeats the pitch, Q14; the rest is noise.
int16_t VoiceMixFactor(int correlation_coefficient) {
  if (correlation_coefficient <= 7875) return 0;
  const int x1 = correlation_coefficient;
  const int x2 = (x1 * x1) >> 14;
  const int x3 = (x1 * x2) >> 14;
  // A cubic with Q12 coefficients. A coefficient of 8192 gives 5612, and 16384 gives 16424, which
  // is why the clamp is needed.
  const int factor = (-5179 * 16384 + 19931 * x1 - 16422 * x2 + 5776 * x3) / 4096;
  return static_cast<int16_t>(std::clamp(factor, 0, 16384));
}

// The energy ratio of the last two cycles as an amplitude, Q13; false when they differ too much.
bool AmplitudeRatio(int32_t energy1, int32_t energy2, int* ratio) {
  if (energy1 / 4 < energy2 && energy2 / 4 < energy1) {
    // Energies of 2^20 and 2^19 give an energy ratio of 16384 (2.0 in Q13). It is shifted by 13
    // once more so that its root is in Q13 again: 11585, or 1.41.
    const int shift = std::max(16 - NormShiftW32(energy2), 0);
    const int32_t energy_ratio =
        SplDivW32ByW16(ShiftLeftW32(energy1, 13 - shift), static_cast<int16_t>(energy2 >> shift));
    *ratio = SplSqrtFloor(ShiftLeftW32(energy_ratio, 13));
    return true;
  }
  *ratio = energy1 / 4 < energy2 || energy2 == 0 ? 4096 : 16384;
  // The ratio now holds its limit, 0.5 or 2, which SetMuteSlope still uses. A silent earlier cycle
  // counts as 0.5.
  return false;
}

}  // namespace

Expand::Expand(BackgroundNoise* background_noise, SyncBuffer* sync_buffer,
               RandomVector* random_vector, int fs, int num_channels)
    : random_vector_(random_vector),
      sync_buffer_(sync_buffer),
      fs_(fs),
      fs_mult_(fs / 8000),
      background_noise_(background_noise),
      overlap_length_(5 * fs / 8000),
      channels_(num_channels) {
  // The filters and position tables exist for these four rates, and the arrays on the stack are
  // sized for a multiplier of at most 6.
  ENGINE_CHECK(fs == 8000 || fs == 16000 || fs == 32000 || fs == 48000);
  ENGINE_CHECK(num_channels > 0);
  for (ExpandChannelState& state : channels_) {
    state.expand_vector0.Reserve(kMaxLag / kMaxFsMult * fs_mult_ + overlap_length_);
    state.expand_vector1.Reserve(kMaxLag / kMaxFsMult * fs_mult_ + overlap_length_);
  }
}

// Makes the next call of Process analyse the history again. Levels and mix factors are not touched
// here; StartExpandPeriod sets them at that point.
void Expand::Reset() {
  first_expand_ = true;
  consecutive_expands_ = 0;
  max_lag_ = 0;
  next_packet_distance_ = 0;
  for (ExpandChannelState& state : channels_) {
    state.expand_vector0.Clear();
    state.expand_vector1.Clear();
  }
}

// The next period uses lag 0 at a steady level. If that call is the first of a gap,
// StartExpandPeriod overrides these settings.
void Expand::PrepareForNormal() {
  lag_index_ = 0;
  lag_direction_ = 0;
  stop_muting_ = true;
}

void Expand::PrepareForMerge() {
  // Process adds the direction before it uses the index, so -1 leads to lag 0.
  lag_index_ = -1;
  lag_direction_ = 1;
  stop_muting_ = true;
}

int Expand::Process(AudioMultiVector* output) {
  int16_t random_samples[kMaxRandomLength];
  if (first_expand_) {
    AnalyzeHistory(random_samples);
    first_expand_ = false;
  } else {
    // Whichever lag is chosen below, it is no longer than max_lag_.
    FillRandom(2, max_lag_, random_samples);
  }

  // The lags take turns as 0, 1, 2, 1, 0, ..., which sounds less metallic than one lag.
  lag_index_ += lag_direction_;
  if (lag_index_ <= 0) lag_direction_ = 1;
  if (lag_index_ >= 2) lag_direction_ = -1;
  const int lag = expand_lags_[lag_index_];
  // The stored cycles end where the gap begins, so a shorter lag starts further in. With max_lag_
  // 100, lag 80 and overlap 5, the first 20 of 105 values are skipped.
  const int position = max_lag_ - lag;
  const int length = lag + overlap_length_;

  output->EnsureSize(lag);
  for (int channel = 0; channel < static_cast<int>(channels_.size()); ++channel) {
    ExpandChannelState& state = channels_[channel];
    int16_t voiced[kMaxRandomLength];
    const int16_t* const cycle0 = state.expand_vector0.data() + position;
    const int16_t* const cycle1 = state.expand_vector1.data() + position;
    // Lag 0 repeats the last cycle alone, lag 1 takes three quarters of it and one quarter of the
    // cycle before, and lag 2 half of both.
    if (lag_index_ == 0) {
      std::copy_n(cycle0, length, voiced);
    } else if (lag_index_ == 1) {
      SplScaleAndAddVectorsWithRound(cycle0, 3, cycle1, 1, 2, voiced, length);
    } else {
      SplScaleAndAddVectorsWithRound(cycle0, 1, cycle1, 1, 1, voiced, length);
    }

    // The first overlap_length_ values of voiced stand for time already in the sync buffer, so
    // they are faded into its end. This is skipped when the sound is almost gone (below 0.05) or
    // at least half noise.
    if (state.mute_factor > 819 && state.current_voice_mix_factor > 8192) {
      int16_t next[5 * kMaxFsMult];
      for (int i = 0; i < overlap_length_; ++i) {
        // Brings the new cycle to the level that the audio before it has reached.
        next[i] = static_cast<int16_t>((state.mute_factor * voiced[i]) >> 14);
      }
      DspUtils::FadeInto(next, overlap_length_,
                         (*sync_buffer_)[channel].data() + sync_buffer_->Size() - overlap_length_);
    }

    int16_t* const samples = (*output)[channel].data();
    MixPeriod(&state, random_samples, voiced + overlap_length_, lag, samples);
    Mute(&state, lag, samples);
    AddBackgroundNoise(channel, random_samples, lag, samples);
  }
  // Counted after the loop, so that the channels see the same number, which is 0 in the first
  // period. The cap keeps the counter from growing without end while the test for kManyExpands
  // still holds.
  consecutive_expands_ = std::min(consecutive_expands_ + 1, kManyExpands);
  return 0;
}

void Expand::StartExpandPeriod() {
  lag_direction_ = 1;
  lag_index_ = -1;
  stop_muting_ = false;
  random_vector_->ResetIncrement();
  consecutive_expands_ = 0;
  next_packet_distance_ = 0;
  for (int channel = 0; channel < static_cast<int>(channels_.size()); ++channel) {
    channels_[channel].current_voice_mix_factor = 16384;
    channels_[channel].mute_factor = 16384;
    // The background noise starts silent and rises while the concealment fades.
    background_noise_->SetMuteFactor(channel, 0);
  }
}

void Expand::AnalyzeHistory(int16_t* random_samples) {
  // The pointers into the sync buffer run backwards from its end without further checks.
  // DownsampledCorrelation reaches furthest back: 250 of the 256 samples at 8 kHz.
  ENGINE_CHECK(sync_buffer_->Size() >= kHistoryLength * fs_mult_);
  StartExpandPeriod();

  int distortion_lag;
  int correlation_lag;
  // The first channel decides the lags for all, so that the channels get periods of equal length.
  FindLags((*sync_buffer_)[0].data() + sync_buffer_->Size(), &distortion_lag, &correlation_lag);
  max_lag_ = std::max(distortion_lag, correlation_lag);
  // The middle value, and the one beside it towards the correlation lag.
  const int sum = distortion_lag + correlation_lag;
  // Lags of 80 and 83 give 80, 81 and 82. When both are equal, so are the three.
  expand_lags_[0] = distortion_lag;
  expand_lags_[1] = sum / 2;
  expand_lags_[2] = distortion_lag == correlation_lag  ? distortion_lag
                    : distortion_lag > correlation_lag ? (sum - 1) / 2
                                                       : (sum + 1) / 2;

  for (int channel = 0; channel < static_cast<int>(channels_.size()); ++channel) {
    AnalyzeChannel(channel, distortion_lag, correlation_lag);
  }

  // The correlation lag exceeds the distortion lag by at most 4 * fs_mult_, 24 samples at 48 kHz,
  // so the extra 30 cover any lag that Process picks.
  const int noise_length = (distortion_lag > 39 ? 1 : 2) * distortion_lag + 30;
  const int from_table = std::min(noise_length, RandomVector::kTableSize);
  std::copy_n(RandomVector::kTable, from_table, random_samples);
  if (noise_length > from_table) {
    random_vector_->AddToIncrement(2);
    random_vector_->Generate(noise_length - from_table, random_samples + from_table);
  }
}

// Works in two stages: the correlation at 4 kHz proposes three lags cheaply, then a search at the
// full rate around each finds where the last 2.5 ms differ least from earlier audio. The winner
// yields both its searched lag and its correlation lag, which are at most 4 * fs_mult_ apart.
void Expand::FindLags(const int16_t* history_end, int* distortion_lag, int* correlation_lag) const {
  int16_t correlation[kCorrelationLags];
  DownsampledCorrelation(history_end, fs_, correlation);
  int peak_indices[kNumCandidates];
  int16_t peak_values[kNumCandidates];
  DspUtils::FindPeaks(correlation, kCorrelationLags - 3, kNumCandidates, fs_mult_, peak_indices,
                      peak_values);

  const int min_lag = 20 * fs_mult_;
  int32_t distortions[kNumCandidates];
  int lags[kNumCandidates];
  int shift = 0;
  for (int i = 0; i < kNumCandidates; ++i) {
    peak_indices[i] += min_lag;
    lags[i] = DspUtils::LagOfMinDistortion(
        history_end - min_lag, std::max(min_lag, peak_indices[i] - kCandidateReach * fs_mult_),
        std::min(120 * fs_mult_ - 1, peak_indices[i] + kCandidateReach * fs_mult_), min_lag,
        &distortions[i]);
    // One shift for the three distortions, as otherwise their ratios could not be compared.
    shift = std::max(shift, 16 - NormShiftW32(distortions[i]));
  }

  // Much correlation for little distortion.
  int best = 0;
  int32_t best_ratio = INT32_MIN;
  for (int i = 0; i < kNumCandidates; ++i) {
    const int distortion = SaturateToInt16(distortions[i] >> shift);
    int32_t ratio = peak_values[i] != 0 ? INT32_MAX : 0;
    // A peak of 4000 with distortion 2000 scores 131072. Distortion 0 is not divided by, but gets
    // the highest score unless the peak is 0 too. On a tie the earlier candidate stays.
    if (distortion > 0) ratio = peak_values[i] * 65536 / distortion;
    if (ratio > best_ratio) {
      best_ratio = ratio;
      best = i;
    }
  }
  *distortion_lag = lags[best];
  *correlation_lag = peak_indices[best];
}

void Expand::AnalyzeChannel(int channel, int distortion_lag, int correlation_lag) {
  ExpandChannelState& state = channels_[channel];
  const int16_t* const end = (*sync_buffer_)[channel].data() + sync_buffer_->Size();

  // How alike are the last cycles?
  const int length = std::clamp(distortion_lag + 10, 60 * fs_mult_, 120 * fs_mult_);
  // The correlation starts at the shorter of the two lags and tries those up to the longer one.
  const int start = std::min(distortion_lag, correlation_lag);
  constexpr int kMaxLags = kCandidateReach * kMaxFsMult + 1;
  const int lags = std::abs(distortion_lag - correlation_lag) + 1;
  // Guards the correlation array. The search reach keeps the lags within 4 * 6 + 1 = 25.
  ENGINE_CHECK(lags <= kMaxLags);
  const int covered = length + start + lags;
  const int peak = SplMaxAbsW16(end - covered, covered);
  // Chosen so that length products of the loudest sample add up within 32 bits: 60 products of
  // 32767 squared need a shift of 5. The correlation and both energies share the scale, so it
  // cancels out in the coefficient.
  const int scale = std::max(0, 31 - NormShiftW32(peak * peak) - NormShiftW32(length));
  int32_t correlation[kMaxLags];
  SplCrossCorrelation(correlation, end - length, end - length - start, length, lags, scale, -1);
  const int best = SplMaxIndexW32(correlation, lags);
  const int coefficient = CorrelationCoefficient(
      DspUtils::ScaledEnergy(end - length, length, scale),
      DspUtils::ScaledEnergy(end - length - start - best, length, scale), correlation[best]);

  // The last two cycles, brought to the same level.
  const int expansion_length = max_lag_ + overlap_length_;
  const int16_t* const cycle0 = end - expansion_length;
  // One distortion lag earlier, so both cycles are in step and can be added without cancelling.
  const int16_t* const cycle1 = cycle0 - distortion_lag;
  state.expand_vector0.Clear();
  state.expand_vector0.PushBack(cycle0, expansion_length);
  int amplitude_ratio;  // Q13
  if (AmplitudeRatio(DspUtils::ScaledEnergy(cycle0, expansion_length, scale),
                     DspUtils::ScaledEnergy(cycle1, expansion_length, scale), &amplitude_ratio)) {
    state.expand_vector1.Clear();
    state.expand_vector1.Extend(expansion_length);
    DspUtils::ScaleSaturated(cycle1, expansion_length, amplitude_ratio, 13,
                             state.expand_vector1.data());
  } else {
    // With two equal cycles, the mixes in Process come out as the last cycle itself.
    state.expand_vector0.CopyTo(&state.expand_vector1);
  }

  state.voice_mix_factor = VoiceMixFactor(coefficient);
  SetMuteSlope(amplitude_ratio, distortion_lag, &state);
  ModelNoise(end, &state);
}

// Turns the trend of the last two cycles into a loss of gain per sample. Even with the shortest
// lag of 20 the result is at most 26214, which fits the 16-bit field.
void Expand::SetMuteSlope(int amplitude_ratio, int distortion_lag,
                          ExpandChannelState* state) const {
  // A signal that was dying away goes on to; one that was rising is muted sooner.
  int slope;  // Q20
  state->onset = amplitude_ratio > 12288;
  if (state->onset) {
    // At full strength one period would undo the rise. A ratio of 2.0 with lag 80 gives 6553,
    // which takes off half the gain in 80 samples; half of that is used above a ratio of 1.8, an
    // eighth below.
    slope = ((amplitude_ratio - 8192) << 12) / ((distortion_lag * amplitude_ratio) >> 8);
    slope = amplitude_ratio > 14746 ? (slope + 1) / 2 : (slope + 4) / 8;
  } else {
    // Continues the decay seen so far: a ratio of 0.75 with lag 64 gives 4096, a quarter of the
    // gain over 64 samples. A ratio above 1 makes this negative, which the two cases below
    // replace.
    slope = (8192 - amplitude_ratio) * 128 / distortion_lag;
    if (state->voice_mix_factor <= 13107) {
      slope = std::max(5243 / fs_mult_, slope);
    } else if (amplitude_ratio > 8028) {
      // Steady voice doesn't fade at first; Mute raises the slope when the gap lasts.
      slope = 0;
    }
  }
  state->mute_slope = static_cast<int16_t>(slope);
}

// Finds colour and level of the noise that sounds like the history.
void Expand::ModelNoise(const int16_t* history_end, ExpandChannelState* state) const {
  const int analysis_length = 160 * fs_mult_;
  // The zeros in front are what the correlation reads when a lag reaches back beyond the analysed
  // part.
  int16_t analysis[kUnvoicedLpcOrder + 160 * kMaxFsMult] = {};
  int16_t* const analyzed = analysis + kUnvoicedLpcOrder;
  std::copy_n(history_end - analysis_length, analysis_length, analyzed);
  int analysis_scale =
      std::max(2 * std::min(16 - NormShiftW32(SplMaxAbsW16(analyzed, analysis_length)), 0) + 7, 0);
  // Loud audio at the high rates needs more room.
  if (DspUtils::ScaledEnergy(analyzed, analysis_length, analysis_scale) == INT32_MAX) {
    // With 960 samples near full scale the sum needs about 33 bits after a shift of 7, but fits
    // after 10.
    analysis_scale += 3;
  }
  int32_t auto_correlation[kUnvoicedLpcOrder + 1];
  SplCrossCorrelation(auto_correlation, analyzed, analyzed, analysis_length, kUnvoicedLpcOrder + 1,
                      analysis_scale, -1);
  if (auto_correlation[0] > 0) {
    int16_t reflection[kUnvoicedLpcOrder];
    // Without a stable result the noise stays uncoloured: 4096 is 1.0 in Q12.
    if (SplLevinsonDurbin(auto_correlation, state->ar_filter, reflection, kUnvoicedLpcOrder) != 1) {
      std::fill(std::begin(state->ar_filter), std::end(state->ar_filter), 0);
      state->ar_filter[0] = 4096;
    }
  }
  // The noise filter continues from the last real samples.
  std::copy_n(history_end - kUnvoicedLpcOrder, kUnvoicedLpcOrder, state->ar_filter_state);

  // The level of the noise that, filtered, is as loud as the history.
  int16_t residual[kNoiseAnalysisLength];
  // Running the coefficients as a moving average undoes the colouring and leaves the excitation,
  // whose level is measured next.
  SplFilterMAQ12(history_end - kNoiseAnalysisLength, residual, state->ar_filter,
                 kUnvoicedLpcOrder + 1, kNoiseAnalysisLength);
  // Up to 4000, 128 squares add up to at most 2048000000, which fits 32 bits unshifted.
  const int prescale = SplMaxAbsW16(residual, kNoiseAnalysisLength) > 4000 ? 4 : 0;
  const int32_t energy = DspUtils::ScaledEnergy(residual, kNoiseAnalysisLength, prescale);
  int energy_shift = NormShiftW32(energy) - 3;
  // An odd shift makes the sum with 7 - prescale even, so that halving it in the scale is exact. A
  // residual of level 1000 has energy 128000000, shift 1, gain 16000 and scale 17, and 16000 /
  // 2^17 is 1000 / 8192.
  if (energy_shift % 2 == 0) ++energy_shift;
  state->ar_gain = static_cast<int16_t>(SplSqrtFloor(ShiftLeftW32(energy, energy_shift)));
  state->ar_gain_scale = static_cast<int16_t>(13 + (energy_shift + 7 - prescale) / 2);
}

void Expand::FillRandom(int16_t increment, int length, int16_t* output) {
  while (length > 0) {
    const int chunk = std::min(length, RandomVector::kTableSize);
    random_vector_->AddToIncrement(increment);
    random_vector_->Generate(chunk, output);
    output += chunk;
    length -= chunk;
  }
}

void Expand::MixPeriod(ExpandChannelState* state, const int16_t* random_samples,
                       const int16_t* voiced, int lag, int16_t* output) {
  int16_t scaled[kMaxRandomLength];
  DspUtils::ScaleSaturated(random_samples, lag, state->ar_gain, state->ar_gain_scale, scaled);
  int16_t filtered[kUnvoicedLpcOrder + kMaxRandomLength];
  int16_t* const unvoiced = filtered + kUnvoicedLpcOrder;
  std::copy_n(state->ar_filter_state, kUnvoicedLpcOrder, filtered);
  SplFilterARFastQ12(scaled, unvoiced, state->ar_filter, kUnvoicedLpcOrder + 1, lag);
  // Saved so that the noise of the next period continues this one without a click.
  std::copy_n(unvoiced + lag - kUnvoicedLpcOrder, kUnvoicedLpcOrder, state->ar_filter_state);

  // Slide from the pure repetition towards the mix that the history had, faster for a high pitch.
  const int speed = 31 - NormShiftW32(max_lag_) - 5;
  // The step halves when the lag doubles: 64 for a lag of 80, 32 for 160. With muting stopped, the
  // mix stays where it is.
  const int step = stop_muting_ ? 0 : 256 >> speed;
  const int way = state->current_voice_mix_factor - state->voice_mix_factor;
  // The number of samples the slide needs, cut to this period. A way of 8192 at step 64 takes 128
  // samples, so with lag 80 it continues in the next call.
  const int sliding = std::min(way >> (8 - speed), lag);
  DspUtils::CrossFade(voiced, unvoiced, sliding, &state->current_voice_mix_factor,
                      static_cast<int16_t>(step), output);
  if (sliding < lag) {
    // Removes the remainder that is smaller than one step. With step 0 the factor must not jump to
    // its target.
    if (step != 0) state->current_voice_mix_factor = state->voice_mix_factor;
    DspUtils::CrossFade(voiced + sliding, unvoiced + sliding, lag - sliding,
                        &state->current_voice_mix_factor, 0, output + sliding);
  }
}

void Expand::Mute(ExpandChannelState* state, int lag, int16_t* samples) const {
  // The longer the gap, the faster the sound fades, faster still when no packet is near.
  const auto raise_slope = [&](int at_least) {
    // The slope can grow but not shrink here. Dividing by fs_mult_ makes the fade take the same
    // time at the different rates.
    state->mute_slope =
        std::max<int16_t>(state->mute_slope, static_cast<int16_t>(at_least / fs_mult_));
  };
  // The counter holds the periods already made, so 3 means the fourth. It passes each of these
  // values once in a gap.
  if (consecutive_expands_ == 3) raise_slope(1049);
  if (consecutive_expands_ == 7) raise_slope(2097);
  if (next_packet_distance_ > 800 * fs_mult_ || next_packet_distance_ == -1) {
    if (consecutive_expands_ == 4) raise_slope(2097);
    if (consecutive_expands_ == 7) raise_slope(4195);
    if (consecutive_expands_ == 10) raise_slope(8391);
  }

  // After an onset the first period plays at full level, and the factor stays as it is.
  if (consecutive_expands_ == 0 && state->onset) return;
  for (int i = 0; i < lag; ++i) {
    samples[i] = static_cast<int16_t>((samples[i] * state->mute_factor + 8192) >> 14);
  }
  if (stop_muting_) return;
  DspUtils::MuteSignal(samples, state->mute_slope, lag);
  // The level at which the next period begins. 80 samples at slope 1049 bring it from 16384 to
  // 14945.
  const int remaining = std::max(16384 - ((lag * state->mute_slope + 8192) >> 6), 0);
  const auto mute_factor = static_cast<int16_t>((remaining * state->mute_factor + 8192) >> 14);
  // Rounding must not keep an old gap alive.
  const bool stuck = consecutive_expands_ > 3 && mute_factor >= state->mute_factor;
  state->mute_factor = stuck ? 0 : mute_factor;
}

void Expand::AddBackgroundNoise(int channel, const int16_t* random_samples, int lag,
                                int16_t* samples) {
  constexpr int kOrder = BackgroundNoise::kMaxLpcOrder;
  int16_t factor = background_noise_->MuteFactor(channel);
  const int mode = background_noise_->mode();
  if (!background_noise_->initialized() || (mode == BackgroundNoise::kOff && factor == 0)) return;

  int16_t scaled[kMaxRandomLength];
  DspUtils::ScaleSaturated(random_samples, lag, background_noise_->Scale(channel),
                           background_noise_->ScaleShift(channel), scaled);
  int16_t filtered[kOrder + kMaxRandomLength];
  int16_t* const noise = filtered + kOrder;
  std::copy_n(background_noise_->FilterState(channel), kOrder, filtered);
  SplFilterARFastQ12(scaled, noise, background_noise_->Filter(channel), kOrder + 1, lag);
  // Saved before the gain is applied in place below, so the filter continues from noise at its
  // full level.
  background_noise_->SetFilterState(channel, noise + lag - kOrder, kOrder);

  const bool dying = mode == BackgroundNoise::kFade && consecutive_expands_ >= kManyExpands;
  if (dying && factor > 0) {
    // Towards silence, within some 4 s.
    const int step = fs_mult_ == 6 ? -5 : -32 / fs_mult_;
    DspUtils::UnmuteSignal(noise, lag, &factor, step, noise);
  } else if (factor < 16384) {
    const bool steady = stop_muting_ || mode == BackgroundNoise::kOff || dying;
    // Rises at the rate at which the concealment is muted, so the noise takes its place. When
    // steady, the level reached is held, and a fade that has arrived at 0 stays silent.
    const int step = steady ? 0 : channels_[channel].mute_slope;
    DspUtils::UnmuteSignal(noise, lag, &factor, step, noise);
  }
  background_noise_->SetMuteFactor(channel, factor);
  AddInt16Saturated(samples, noise, lag);
}

std::unique_ptr<Expand> ExpandFactory::Create(BackgroundNoise* background_noise,
                                              SyncBuffer* sync_buffer, RandomVector* random_vector,
                                              int fs, int num_channels) const {
  return std::make_unique<Expand>(background_noise, sync_buffer, random_vector, fs, num_channels);
}

}  // namespace OrvanRTC
