// The way back from concealment: it goes on for a moment, the decoded audio is shifted to where it
// fits best, and takes over there.
#include "modules/audio_coding/jitter_buffer/merge.h"

#include <algorithm>

#include "common/numbers.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/expand.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"
#include "system_wrappers/check.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr int kExpandedLength = 202;  // samples, times fs_mult
constexpr int kExpanded4kLength = 100;
constexpr int kDecoded4kLength = 40;
constexpr int kMaxCorrelationLength = 60;  // lags at 4 kHz
constexpr int kMaxPad = 29;                // overlap length - 1 at 48 kHz

}  // namespace

Merge::Merge(int fs_hz, int num_channels, Expand* expand, SyncBuffer* sync_buffer)
    : fs_hz_(fs_hz),
      num_channels_(num_channels),
      fs_mult_(fs_hz / 8000),
      timestamps_per_10ms_(fs_hz / 100),
      expand_(expand),
      sync_buffer_(sync_buffer),
      expanded_(num_channels),
      period_(num_channels),
      input_(num_channels) {
  ENGINE_CHECK(fs_hz == 8000 || fs_hz == 16000 || fs_hz == 32000 || fs_hz == 48000);
  ENGINE_CHECK(num_channels > 0);
  // The last period reaches beyond the length that is kept.
  expanded_.Reserve((kExpandedLength + 120) * fs_mult_);
  period_.Reserve(120 * fs_mult_);
}

int Merge::Process(const int16_t* decoded, int length, int16_t* external_mute_factors,
                   AudioMultiVector* output) {
  ENGINE_CHECK(output->Empty() && length % num_channels_ == 0);
  const int old_length = GetExpandedSignal();
  input_.Clear();
  input_.AppendInterleaved(decoded, length);
  const int input_length = length / num_channels_;

  int offset = 0;
  for (int channel = 0; channel < num_channels_; ++channel) {
    int16_t* const input = input_[channel].data();
    const int16_t* const expanded = expanded_[channel].data();
    int expanded_max;
    int decoded_max;
    const int new_factor = MuteFactor(input, input_length, expanded, &expanded_max, &decoded_max);
    int16_t& external_factor = external_mute_factors[channel];
    external_factor = static_cast<int16_t>((external_factor * expand_->MuteFactor(channel)) >> 14);
    external_factor = static_cast<int16_t>(std::max<int>(external_factor, new_factor));

    // All channels change over at the same place.
    if (channel == 0) {
      offset = FindBestOffset(input, input_length, old_length, expanded_max, decoded_max);
      output->EnsureSize(offset + input_length);
    }
    const int fade_length = std::min({60 * fs_mult_, expanded_.Size() - offset, input_length});
    int16_t* const merged = (*output)[channel].data();
    int16_t* const rest = merged + offset + fade_length;
    if (external_factor < 16384) {
      const int step = 4194 / fs_mult_;  // Q20; back to unity within 30 ms
      DspUtils::UnmuteSignal(input, fade_length, &external_factor, step, input);
      DspUtils::UnmuteSignal(input + fade_length, input_length - fade_length, &external_factor,
                             step, rest);
    } else {
      std::copy(input + fade_length, input + input_length, rest);
    }
    std::copy_n(expanded, offset, merged);
    const int step = 16384 / (fade_length + 1);
    auto expanded_share = static_cast<int16_t>(16384 - step);
    DspUtils::CrossFade(expanded + offset, input, fade_length, &expanded_share,
                        static_cast<int16_t>(step), merged + offset);
  }

  // What the sync buffer held has changed as well.
  sync_buffer_->ReplaceAt(*output, old_length, sync_buffer_->next_index());
  output->PopFront(old_length);
  return output->Size();
}

int Merge::GetExpandedSignal() {
  int old_length = sync_buffer_->UnplayedLength();
  const int overlap_length = expand_->overlap_length();
  if (old_length < overlap_length) {
    Tracer(kModuleAudioCoding)
        .Warning("%s buffer size(%d) future len(%d) expand overlap len(%d)",
                 "OrvanRTC::Merge::GetExpandedSignal", sync_buffer_->Size(), old_length,
                 overlap_length);
    sync_buffer_->SetNextIndex(sync_buffer_->Size() - overlap_length);
    old_length = overlap_length;
  }
  // More than the search covers can only come from a stream that is out of order.
  const int max_length = kExpandedLength * fs_mult_;
  if (old_length > max_length) {
    sync_buffer_->InsertZerosAt(old_length - max_length, sync_buffer_->next_index());
    old_length = max_length;
  }

  expand_->PrepareForMerge();
  period_.Clear();
  expand_->Process(&period_);  // also smooths the end of the sync buffer
  expanded_.Clear();
  expanded_.AppendFrom(*sync_buffer_, sync_buffer_->next_index());
  while (expanded_.Size() < max_length) expanded_.PushBack(period_);
  expanded_.PopBack(expanded_.Size() - max_length);
  return old_length;
}

int Merge::MuteFactor(const int16_t* decoded, int length, const int16_t* expanded,
                      int* expanded_max, int* decoded_max) const {
  length = std::min(length, 64 * fs_mult_);
  *expanded_max = std::max<int>(SplMaxAbsW16(expanded, length), 0);
  *decoded_max = std::max<int>(SplMaxAbsW16(decoded, length), 0);
  const int log_length = 30 - NormShiftW32(fs_mult_) + 6;
  const int expanded_shift = std::max(log_length - NormShiftW32(*expanded_max * *expanded_max), 0);
  const int decoded_shift = std::max(log_length - NormShiftW32(*decoded_max * *decoded_max), 0);
  int32_t expanded_energy = DspUtils::ScaledEnergy(expanded, length, expanded_shift);
  int32_t decoded_energy = DspUtils::ScaledEnergy(decoded, length, decoded_shift);
  const int shift = std::max(expanded_shift, decoded_shift);
  expanded_energy >>= shift - expanded_shift;
  decoded_energy >>= shift - decoded_shift;
  if (decoded_energy <= expanded_energy) return 16384;

  const int norm = NormShiftW32(decoded_energy) - 17;
  return SplSqrtFloor(
      (ShiftLeftW32(expanded_energy, norm + 14) / ShiftLeftW32(decoded_energy, norm)) << 14);
}

int Merge::FindBestOffset(const int16_t* decoded, int decoded_length, int start_position,
                          int expanded_max, int decoded_max) {
  int16_t expanded_4k[kExpanded4kLength];
  DspUtils::DownsampleTo4k(expanded_[0].data(), expanded_.Size(), kExpanded4kLength, fs_hz_, false,
                           expanded_4k);
  int16_t decoded_4k[kDecoded4kLength] = {};
  int decoded_4k_length = kDecoded4kLength;
  if (decoded_length <= timestamps_per_10ms_) {
    decoded_4k_length = std::min(
        (decoded_length - DspUtils::DownsampleHistory(fs_hz_)) / (fs_hz_ / 4000), kDecoded4kLength);
  }
  if (decoded_4k_length > 0) {
    DspUtils::DownsampleTo4k(decoded, decoded_length, decoded_4k_length, fs_hz_, false, decoded_4k);
  }

  const int stop = std::min(expand_->max_lag() / (2 * fs_mult_) + 1, kMaxCorrelationLength);
  const int64_t peak_product = static_cast<int64_t>(expanded_max) * decoded_max;
  // 40 products add up.
  const int shift = peak_product > INT32_MAX / 5 ? 5 : peak_product > 26843546 ? 3 : 0;
  int32_t correlation32[kMaxCorrelationLength];
  SplCrossCorrelation(correlation32, decoded_4k, expanded_4k, kDecoded4kLength, stop, shift, 1);

  // Padded on both sides, and a zero at the end for the peak search.
  const int pad = expand_->overlap_length() - 1;
  int16_t correlation[2 * kMaxPad + kMaxCorrelationLength + 1] = {};
  SplShiftVectorW32ToW16(correlation + pad, stop, correlation32,
                         std::max(0, 17 - NormShiftW32(SplMaxAbsW32(correlation32, stop))));

  // There must be enough for the next 10 ms, and the sync buffer's samples must be covered.
  int start = std::max(start_position, timestamps_per_10ms_ + expand_->overlap_length());
  start = std::max(start - decoded_length, 0);
  const int start_4k = start / (2 * fs_mult_);
  const int searched = std::min(stop, kMaxCorrelationLength + pad - start_4k);
  if (searched <= 0) return start;
  int peak_index;
  int16_t peak_value;
  DspUtils::FindPeaks(correlation + pad + start_4k, searched, 1, fs_mult_, &peak_index,
                      &peak_value);
  return start + peak_index;
}

}  // namespace OrvanRTC
