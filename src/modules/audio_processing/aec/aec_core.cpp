#include "modules/audio_processing/aec/aec_core.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <new>
#include <optional>

#include "common_audio/ring_buffer.h"
#include "modules/audio_processing/aec/echo_filter.h"
#include "modules/audio_processing/aec/echo_search.h"
#include "modules/audio_processing/aec/echo_suppressor.h"
#include "modules/audio_processing/utility/delay_estimator_wrapper.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int kFarBlocks = 250;
constexpr int kFrameBufferSize = kAecFrame + kEchoBlock;
constexpr int kFilterCheckBlocks = 10;    // at 8000 Hz
constexpr int kNoiseStartupBlocks = 500;  // at 8000 Hz
constexpr int kNoiseSettlingBlocks = 50;
constexpr int kMaxQuietBlocks = 500;
constexpr float kQuietFarPower = 68719480;
constexpr float kMaxHighSample = 30000;

struct FarBlock {
  EchoSpectrum plain, windowed;
};

// The power of each bin in the quietest moments of the near end.
class NoiseFloor {
 public:
  NoiseFloor() {
    std::fill_n(min_, kEchoBins, 1e6f);
    std::fill_n(period_min_, kEchoBins, kNone);
  }

  void Update(const float power[kEchoBins], int startup_blocks) {
    constexpr float kRamp = 1.0002f;
    if (blocks_ > kNoiseSettlingBlocks) {
      for (int i = 0; i < kEchoBins; ++i) {
        const float lower = power[i] + 0.1f * (min_[i] - power[i]);
        min_[i] = (power[i] < min_[i] ? lower : min_[i]) * kRamp;
        period_min_[i] = std::min(period_min_[i], power[i]);
        inverse_sum_[i] += 1 / power[i];
      }
      if (++period_blocks_ == startup_blocks / kSteadyPeriods) FollowSteadySound();
    }
    is_starting_ = blocks_ < startup_blocks;
    if (!is_starting_) return;
    ++blocks_;
    // Rises from nothing, so that the noise does not begin with a burst.
    for (int i = 0; i < kEchoBins; ++i) {
      initial_min_[i] =
          min_[i] > initial_min_[i] ? 0.999f * initial_min_[i] + 0.001f * min_[i] : min_[i];
    }
  }
  const float* power() const { return is_starting_ ? initial_min_ : min_; }

 private:
  static constexpr float kNone = 1e30f;
  static constexpr int kSteadyPeriods = 4;  // of a second each

  // The ramp takes minutes to reach a fan that begins. A voice is not that steady, music leaves out
  // many bins, and what the filter leaves of a long echo is at its quietest for moments only.
  void FollowSteadySound() {
    constexpr float kRises = 2, kMuchLouder = 4, kMoments = 0.25f;
    int louder_bins = 0;
    for (int i = 0; i < kEchoBins; ++i) {
      // Of the period: 1 for a sound that does not change at all.
      const float share_at_min =
          period_min_[i] * inverse_sum_[i] / static_cast<float>(period_blocks_);
      if (share_at_min < kMoments || period_min_[i] > kRises * steady_min_[i]) {
        steady_min_[i] = kNone;
        steady_periods_[i] = 0;
      }
      ++steady_periods_[i];
      steady_min_[i] = std::min(steady_min_[i], period_min_[i]);
      louder_bins += IsSteady(i) && steady_min_[i] > kMuchLouder * min_[i];
    }
    for (int i = 0; i < kEchoBins; ++i) {
      if (2 * louder_bins > kEchoBins && IsSteady(i)) min_[i] = std::max(min_[i], steady_min_[i]);
    }
    std::fill_n(period_min_, kEchoBins, kNone);
    std::fill_n(inverse_sum_, kEchoBins, 0.f);
    period_blocks_ = 0;
  }
  bool IsSteady(int bin) const { return steady_periods_[bin] >= kSteadyPeriods; }

  int blocks_ = 0;
  bool is_starting_ = true;
  float min_[kEchoBins];
  int period_blocks_ = 0;
  float period_min_[kEchoBins];
  float inverse_sum_[kEchoBins] = {};  // of the powers of a period
  float steady_min_[kEchoBins] = {};   // since that of a period rose much
  int steady_periods_[kEchoBins] = {};
  float initial_min_[kEchoBins] = {};
};

// All that an initialisation begins anew.
struct CoreState {
  explicit CoreState(int rate)
      : rate_hz(rate),
        mult(rate == 8000 ? 1 : 2),
        filter(mult * 8000),
        search(mult * 8000),
        suppressor(mult * 8000) {}

  int rate_hz;
  int mult;
  int system_delay = 0;  // samples
  int known_delay = 0;   // samples by which the far end is held back
  // Since the last frame: blocks of the far end that were skipped, and samples by which an echo
  // that was found out of reach comes later than the filter has it, if it has it.
  int skipped_blocks = 0;
  std::optional<int> echo_later;
  int blocks = 0;
  int far_quiet_blocks = 0;

  // The previous and the current block. The canceller's output lags behind by one block.
  float near[kEchoSpan] = {}, near_high[kEchoSpan] = {};
  float filtered[kEchoSpan] = {};
  float far_power[kEchoBins] = {}, near_power[kEchoBins] = {}, filtered_power[kEchoBins] = {};

  EchoFilter filter;
  EchoSearch search;
  NoiseFloor noise_floor;
  EchoSuppressor suppressor;

  bool has_metrics = false, has_delay_log = false;
  EchoMetrics metrics;
  DelayLog delay_log;
};

struct Free {
  void operator()(RingBuffer* buffer) const { RingBuffer_Free(buffer); }
  void operator()(DelayEstimatorFarend* farend) const { Rtc_FreeDelayEstimatorFarend(farend); }
  void operator()(DelayEstimator* estimator) const { Rtc_FreeDelayEstimator(estimator); }
};
using Ring = std::unique_ptr<RingBuffer, Free>;

Ring FrameBuffer() { return Ring(RingBuffer_Create(kFrameBufferSize, sizeof(int16_t))); }

}  // namespace

struct AecCore {
  // Frames of 80 samples become blocks of 64 and the other way round.
  Ring near = FrameBuffer(), near_high = FrameBuffer();
  Ring out = FrameBuffer(), out_high = FrameBuffer();
  Ring far{RingBuffer_Create(kFarBlocks, sizeof(FarBlock))};
  std::unique_ptr<DelayEstimatorFarend, Free> delay_farend{
      Rtc_CreateDelayEstimatorFarend(kEchoBins, DelayLog::kHistory)};
  std::unique_ptr<DelayEstimator, Free> delay_estimator{
      Rtc_CreateDelayEstimator(delay_farend.get(), DelayLog::kLookahead)};

  DeviceModel device;
  CoreState state{16000};
};

namespace {

const FarBlock& NextFarBlock(AecCore* core, FarBlock* storage) {
  // What is missing is bridged with what was used before.
  if (RingBuffer_AvailableRead(core->far.get()) == 0) RtcAec_MoveFarReadPtr(core, -2);
  void* block = nullptr;
  RingBuffer_Read(core->far.get(), &block, storage, 1);
  return *static_cast<const FarBlock*>(block);
}

void ReadBlock(RingBuffer* buffer, float* block) {
  int16_t samples[kEchoBlock];
  RingBuffer_Read(buffer, nullptr, samples, kEchoBlock);
  std::copy_n(samples, kEchoBlock, block);
}

void LogDelay(AecCore* core, const EchoSpectrum& far, const EchoSpectrum& near) {
  float far_magnitudes[kEchoBins], near_magnitudes[kEchoBins];
  for (int i = 0; i < kEchoBins; ++i) {
    far_magnitudes[i] = std::sqrt(far.Power(i));
    near_magnitudes[i] = std::sqrt(near.Power(i));
  }
  if (Rtc_AddFarSpectrumFloat(core->delay_farend.get(), far_magnitudes, kEchoBins) != 0) return;
  core->state.delay_log.Add(
      Rtc_DelayEstimatorProcessFloat(core->delay_estimator.get(), near_magnitudes, kEchoBins));
}

// Shows the finder the near end and the far end of every delay.
void CompareDelays(AecCore* core) {
  EchoFinder* finder = core->state.search.finder();
  EchoSpectrum near;
  TimeToFrequency(core->state.near, Window::kRounded, &near);
  finder->AddNear(near);
  // From the oldest block to the newest. The one at hand has been read already.
  RingBuffer* far = core->far.get();
  int position = RingBuffer_MoveReadPtr(far, -EchoFinder::kMostBehind - 1);
  const int oldest = -position - 1;
  for (int behind = EchoFinder::kMostBehind; behind >= -EchoFinder::kMostAhead; --behind) {
    FarBlock storage;
    void* block = nullptr;
    const bool is_there = behind <= oldest && RingBuffer_Read(far, &block, &storage, 1) == 1;
    finder->AddFar(behind, is_there ? &static_cast<const FarBlock*>(block)->windowed : nullptr);
    if (is_there) ++position;
  }
  RingBuffer_MoveReadPtr(far, -position);
}

// The filter goes on as if the far end had always been read from where it is read now, and the echo
// had always come from where it comes now.
void MoveFilter(AecCore* core, int samples) {
  EchoFilter* filter = &core->state.filter;
  filter->Move(samples);
  for (int i = RingBuffer_MoveReadPtr(core->far.get(), -kFilterPartitions); i < 0; ++i) {
    FarBlock storage;
    const FarBlock& far = NextFarBlock(core, &storage);
    filter->PushFar(far.plain, far.windowed);
  }
}

void SearchEcho(AecCore* core) {
  CoreState* s = &core->state;
  if (s->far_quiet_blocks > 0 || !s->has_delay_log) return;
  s->search.Add(s->near + kEchoBlock, s->filtered + kEchoBlock, s->suppressor.doubts_filter());
  int delay_ms = 0, quality = 0;
  RtcAec_GetDelayEstimate(core, &delay_ms, &quality);
  s->search.FollowEstimate(delay_ms);
  // While all is well, every other block is enough.
  if (!s->suppressor.doubts_filter() && s->blocks % 2 != 0) return;
  CompareDelays(core);
  if (!s->search.Look(s->filter)) return;
  const int later = s->search.samples_later();
  if (s->search.filter_has_echo()) {
    s->suppressor.FoundEcho(later != 0);
  } else {
    s->suppressor.DoubtFilter();
  }
  if (later != 0 && !s->search.is_out_of_reach()) MoveFilter(core, later);
}

void FollowPowers(CoreState* s, const EchoSpectrum& far, const EchoSpectrum& near) {
  float far_sum = 0;
  for (int i = 0; i < kEchoBins; ++i) {
    const float far_power = far.Power(i);
    far_sum += far_power;
    // The step of the filter is divided by the power in all of its partitions.
    s->far_power[i] =
        0.9f * s->far_power[i] + 0.1f * kFilterPartitions * far_power + kSpectrumFloor;
    s->near_power[i] = 0.9f * s->near_power[i] + 0.1f * near.Power(i) + kSpectrumFloor;
  }
  s->far_quiet_blocks =
      far_sum >= kQuietFarPower ? 0 : std::min(s->far_quiet_blocks + 1, kMaxQuietBlocks + 1);
}

// Leaves the near end without the estimated echo in state.filtered, and learns from the rest.
void FilterBlock(CoreState* s, EchoSpectrum* error) {
  EchoSpectrum echo;
  float time[kEchoSpan];
  s->filter.EstimateEcho(&echo);
  FrequencyToTime(echo, time);
  for (int i = kEchoBlock; i < kEchoSpan; ++i) time[i] = s->near[i] - time[i];
  std::copy_n(time + kEchoBlock, kEchoBlock, s->filtered + kEchoBlock);
  std::fill_n(time, kEchoBlock, 0.f);
  TimeToFrequency(time, Window::kNone, error);
  if (s->search.has_lost_echo()) return;
  s->filter.Adapt(*error, s->far_power, s->suppressor.near_talks() && s->search.HoldsEcho());
}

// An echo without pauses, such as music, is no noise.
void FollowNoise(CoreState* s, const EchoSpectrum& error) {
  float noise_power[kEchoBins];
  for (int i = 0; i < kEchoBins; ++i) {
    // The error has only half of the samples.
    s->filtered_power[i] = 0.9f * s->filtered_power[i] + 0.2f * error.Power(i) + kSpectrumFloor;
    noise_power[i] = std::min(s->near_power[i], s->filtered_power[i]);
  }
  s->noise_floor.Update(noise_power, kNoiseStartupBlocks * s->mult);
}

void ProcessBlock(AecCore* core, int return_loss_db) {
  CoreState* s = &core->state;
  const bool has_high_band = s->rate_hz == 32000;
  ReadBlock(core->near.get(), s->near + kEchoBlock);
  if (has_high_band) {
    ReadBlock(core->near_high.get(), s->near_high + kEchoBlock);
    if (core->device.magic_id == 17 && core->device.routing == kSpeakerphone) {
      for (float& sample : s->near_high)
        sample = std::clamp(sample, -kMaxHighSample, kMaxHighSample);
    }
  }
  FarBlock storage;
  const FarBlock& far = NextFarBlock(core, &storage);
  EchoSpectrum near, error, suppressed;
  TimeToFrequency(s->near, Window::kNone, &near);

  FollowPowers(s, far.plain, near);
  if (s->has_delay_log) LogDelay(core, far.plain, near);

  s->filter.PushFar(far.plain, far.windowed);
  FilterBlock(s, &error);
  FollowNoise(s, error);
  if (s->blocks == 0) s->filter.FindLoudestPartition();
  s->blocks = (s->blocks + 1) % (kFilterCheckBlocks * s->mult);

  int16_t out[kEchoBlock], out_high[kEchoBlock];
  s->suppressor.Process({.near = s->near,
                         .filtered = s->filtered,
                         .near_high = has_high_band ? s->near_high : nullptr,
                         .aligned_far = &s->filter.AlignedFar(),
                         .noise_power = s->noise_floor.power(),
                         .far_is_quiet = s->far_quiet_blocks > kMaxQuietBlocks,
                         .return_loss_db = return_loss_db},
                        core->device, out, out_high, &suppressed);
  // An echo that has moved is found again, and then the filter still knows it.
  if (s->suppressor.filter_has_diverged() && !s->search.HoldsEcho()) s->filter.Forget();
  SearchEcho(core);

  if (s->has_metrics) {
    s->metrics.far.Add(far.plain);
    s->metrics.near.Add(near);
    s->metrics.linear_output.Add(error);
    s->metrics.suppressed_output.Add(suppressed);
    s->metrics.Update(s->suppressor.has_echo());
  }
  RingBuffer_Write(core->out.get(), out, kEchoBlock);
  if (has_high_band) RingBuffer_Write(core->out_high.get(), out_high, kEchoBlock);
  for (float* span : {s->near, s->near_high, s->filtered}) {
    std::copy_n(span + kEchoBlock, kEchoBlock, span);
  }
}

void ReadFrame(RingBuffer* buffer, int16_t* frame) {
  // In the first frames only: a frame is more than one block.
  const int missing = kAecFrame - static_cast<int>(RingBuffer_AvailableRead(buffer));
  if (missing > 0) RingBuffer_MoveReadPtr(buffer, -missing);
  RingBuffer_Read(buffer, nullptr, frame, kAecFrame);
}

}  // namespace

int RtcAec_CreateAec(AecCore** core) {
  std::unique_ptr<AecCore> created(new (std::nothrow) AecCore);
  const bool is_complete = created && created->near && created->near_high && created->out &&
                           created->out_high && created->far && created->delay_estimator;
  *core = is_complete ? created.release() : nullptr;
  return is_complete ? 0 : -1;
}

int RtcAec_FreeAec(AecCore* core) {
  if (core == nullptr) return -1;
  delete core;
  return 0;
}

int RtcAec_InitAec(AecCore* core, int rate_hz) {
  for (const Ring* ring :
       {&core->near, &core->near_high, &core->out, &core->out_high, &core->far}) {
    if (RingBuffer_Init(ring->get()) != 0) return -1;
  }
  if (Rtc_InitDelayEstimatorFarend(core->delay_farend.get()) != 0 ||
      Rtc_InitDelayEstimator(core->delay_estimator.get()) != 0) {
    return -1;
  }
  core->state = CoreState(rate_hz);
  return 0;
}

void RtcAec_SetConfigCore(AecCore* core, int nlp_mode, bool metrics, bool delay_logging) {
  CoreState* s = &core->state;
  s->suppressor.SetLevel(nlp_mode);
  s->has_metrics = metrics;
  if (metrics) s->metrics = {};
  s->has_delay_log = delay_logging;
  if (delay_logging) {
    s->delay_log.ClearHistogram();
  } else {
    s->search = EchoSearch(s->mult * 8000);  // which would wait for an echo without end
  }
}

int RtcAec_SetMagicIdCore(AecCore* core, int magic_id, int routing, int hw_apm) {
  core->device = {.magic_id = magic_id, .routing = routing, .hw_apm = hw_apm};
  return 0;
}

void RtcAec_BufferFarendPartition(AecCore* core, const float far[128]) {
  if (RingBuffer_AvailableWrite(core->far.get()) == 0) RtcAec_MoveFarReadPtr(core, 1);
  float time[kEchoSpan];
  const float gain = FarEndGain(core->device);
  for (int i = 0; i < kEchoSpan; ++i) time[i] = far[i] * gain;
  FarBlock block;
  TimeToFrequency(time, Window::kNone, &block.plain);
  TimeToFrequency(time, Window::kRounded, &block.windowed);
  RingBuffer_Write(core->far.get(), &block, 1);
}

void RtcAec_ProcessFrame(AecCore* core, const int16_t* near, const int16_t* near_high,
                         int known_delay, int16_t* out, int16_t* out_high, int return_loss_db) {
  CoreState* s = &core->state;
  const bool has_high_band = s->rate_hz == 32000;
  RingBuffer_Write(core->near.get(), near, kAecFrame);
  if (has_high_band) RingBuffer_Write(core->near_high.get(), near_high, kAecFrame);

  if (s->system_delay < kAecFrame) RtcAec_MoveFarReadPtr(core, -(s->mult + 1));
  // Held back on purpose, so this does not count as waiting.
  const int moved = RingBuffer_MoveReadPtr(
      core->far.get(), (s->known_delay - known_delay - kEchoBlock / 2) / kEchoBlock);
  s->known_delay -= kEchoBlock * moved;
  if (moved != 0) s->search.finder()->Begin();
  int later = moved * kEchoBlock;
  if (s->echo_later) later += *s->echo_later + s->skipped_blocks * kEchoBlock;
  if (later != 0) MoveFilter(core, later);
  s->echo_later.reset();
  s->skipped_blocks = 0;

  while (RingBuffer_AvailableRead(core->near.get()) >= kEchoBlock) {
    ProcessBlock(core, return_loss_db);
  }
  s->system_delay -= kAecFrame;

  ReadFrame(core->out.get(), out);
  if (has_high_band) ReadFrame(core->out_high.get(), out_high);
}

int RtcAec_MoveFarReadPtr(AecCore* core, int blocks) {
  const int moved = RingBuffer_MoveReadPtr(core->far.get(), blocks);
  core->state.system_delay -= moved * kEchoBlock;
  core->state.skipped_blocks += moved;
  if (moved != 0) {
    core->state.search.finder()->Begin();
    RtcAec_DoubtFilter(core);
  }
  return moved;
}

void RtcAec_DoubtFilter(AecCore* core) { core->state.suppressor.DoubtFilter(); }

int RtcAec_system_delay(const AecCore* core) { return core->state.system_delay; }

void RtcAec_SetSystemDelay(AecCore* core, int delay) {
  ENGINE_CHECK(delay >= 0);
  core->state.system_delay = delay;
}

bool RtcAec_echo_state(const AecCore* core) { return core->state.suppressor.has_echo(); }

bool RtcAec_far_only_state(const AecCore* core) { return core->state.suppressor.is_far_end_only(); }

bool RtcAec_output_activity(const AecCore* core) {
  return core->state.suppressor.has_output_activity();
}

int RtcAec_GetExtraSuppression(const AecCore* core) {
  return core->state.suppressor.ExtraSuppression();
}

const EchoMetrics& RtcAec_GetEchoStats(const AecCore* core) { return core->state.metrics; }

namespace {

int Tell(const DelayLog::Summary& summary, int* median, int* std, float* fraction_poor) {
  *median = summary.median_ms;
  *std = summary.deviation_ms;
  *fraction_poor = summary.fraction_poor;
  return 0;
}

}  // namespace

int RtcAec_GetDelayMetricsCore(AecCore* core, int* median, int* std, float* fraction_poor) {
  CoreState* s = &core->state;
  if (!s->has_delay_log) return -1;
  return Tell(s->delay_log.StartSummaries(kEchoBlock / (8 * s->mult)), median, std, fraction_poor);
}

int RtcAec_LookAtDelayMetrics(const AecCore* core, int* median, int* std, float* fraction_poor) {
  const CoreState& s = core->state;
  if (!s.has_delay_log) return -1;
  return Tell(s.delay_log.Look(kEchoBlock / (8 * s.mult)), median, std, fraction_poor);
}

bool RtcAec_MissesEcho(const AecCore* core) { return core->state.search.MissesEcho(); }

bool RtcAec_MayHaveEchoAt(const AecCore* core, int delay_ms) {
  const CoreState& s = core->state;
  const int ms_per_block = kEchoBlock / (8 * s.mult);
  const int filter_delay_ms = s.filter.loudest_partition() * ms_per_block;
  return !s.search.HoldsEcho() || std::abs(delay_ms - filter_delay_ms) <= 2 * ms_per_block;
}

bool RtcAec_TakeMovedEcho(AecCore* core, int* delay_ms) {
  if (!core->state.search.Take(delay_ms)) return false;
  const EchoSearch& search = core->state.search;
  if (search.filter_has_echo()) core->state.echo_later = search.samples_later();
  // One that only came too early for the filter may have to stay there.
  const bool has_moved = !search.filter_has_echo() || search.samples_later() != 0;
  if (has_moved) Rtc_InitDelayEstimator(core->delay_estimator.get());
  return true;
}

void RtcAec_GetDelayEstimate(const AecCore* core, int* delay_ms, int* quality) {
  const int ms_per_block = kEchoBlock / (8 * core->state.mult);
  const int delay = Rtc_LastDelay(core->delay_estimator.get());
  *delay_ms = ms_per_block * (delay - DelayLog::kLookahead);
  *quality = Rtc_LastDelayQuality(core->delay_estimator.get());
}

}  // namespace OrvanRTC
