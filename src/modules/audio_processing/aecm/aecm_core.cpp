/*
 * Removes the echo from frames of 80 samples by cutting them into blocks of 64 and multiplying the
 * spectrum of each with gains. RtcAecm_ProcessFrame passes samples through the rings to
 * RtcAecm_ProcessBlock, which finds the matching far end, lets the detector judge, adapts the echo
 * path and only then suppresses. RtcAecm_InitCore replaces the whole AecmState, so settings and a
 * loaded path have to be given after it.
 */
#include "modules/audio_processing/aecm/aecm_core.h"

#include <algorithm>
#include <memory>
#include <new>

#include "common_audio/ring_buffer.h"
#include "modules/audio_processing/aecm/aecm_comfort_noise.h"
#include "modules/audio_processing/aecm/aecm_detector.h"
#include "modules/audio_processing/aecm/aecm_echo_path.h"
#include "modules/audio_processing/aecm/aecm_gains.h"
#include "modules/audio_processing/aecm/fixed_spectrum.h"
#include "modules/audio_processing/utility/delay_estimator_wrapper.h"

namespace OrvanRTC {
namespace {

constexpr int kFarHistory = 250;  // blocks
// The block count stops here instead of overflowing, so blocks == 1 holds for the first block
// after an initialisation and no other.
constexpr int kMaxBlocks = 1'200'000;
constexpr int kNoGain = 16384;  // Q14

static_assert(kAecmEchoPathSize == kAecmBins);

// The previous and the current block of one signal.
struct Span {
  int16_t samples[kAecmSpan] = {};

  int16_t* Next() {
    std::copy_n(samples + kAecmBlock, kAecmBlock, samples);
    return samples + kAecmBlock;
  }
};

// All that an initialisation begins anew.
struct AecmState {
  explicit AecmState(int rate_hz) : path(rate_hz), gains(rate_hz / 8000) {}

  bool adds_comfort_noise = true;
  bool quiet_earpiece = false;

  Span far, near_noisy, near_clean, near_high;
  int16_t tail[kAecmBlock] = {}, tail_high[kAecmBlock] = {};
  int far_position = kFarHistory - 1;

  AecmEchoPath path;
  AecmCoherence coherence;
  AecmDetector detector;
  AecmEarpieceDetector earpiece;
  AecmGains gains;
  AecmComfortNoise comfort_noise;
};

struct Free {
  void operator()(RingBuffer* buffer) const { RingBuffer_Free(buffer); }
  void operator()(DelayEstimatorFarend* farend) const { Rtc_FreeDelayEstimatorFarend(farend); }
  void operator()(DelayEstimator* estimator) const { Rtc_FreeDelayEstimator(estimator); }
};
using Ring = std::unique_ptr<RingBuffer, Free>;

// Room for a frame on top of what is left of a block. At the input at most 48 samples wait when 80
// more come, which makes 128 of the 144.
Ring FrameRing() { return Ring(RingBuffer_Create(kAecmFrame + kAecmBlock, sizeof(int16_t))); }

}  // namespace

struct AecmCore {
  // Frames of 80 samples become blocks of 64 and the other way round.
  Ring far = FrameRing(), near_noisy = FrameRing(), near_clean = FrameRing();
  Ring near_high = FrameRing(), out = FrameRing(), out_high = FrameRing();
  // These point into the core itself, so it must stay where it was built.
  Ring* const rings[6] = {&far, &near_noisy, &near_clean, &near_high, &out, &out_high};

  // The estimator is built on this far end, so it has to be declared after it; members are
  // destroyed in reverse order.
  std::unique_ptr<DelayEstimatorFarend, Free> delay_farend{
      Rtc_CreateDelayEstimatorFarend(kAecmBins, kFarHistory)};
  std::unique_ptr<DelayEstimator, Free> delay_estimator{
      Rtc_CreateDelayEstimator(delay_farend.get(), 0)};
  FixedTransform transform;

  FixedSpectrum far_history[kFarHistory];
  AecmState state{16000};
};

int RtcAecm_CreateCore(AecmCore** core) {
  // A member that got no memory is left null while new itself succeeds, so success is judged by
  // the members; an incomplete core is freed as created goes out of scope.
  std::unique_ptr<AecmCore> created(new (std::nothrow) AecmCore);
  const bool is_complete = created && created->delay_estimator && created->transform.is_ready() &&
                           std::all_of(std::begin(created->rings), std::end(created->rings),
                                       [](const Ring* ring) { return *ring != nullptr; });
  *core = is_complete ? created.release() : nullptr;
  return is_complete ? 0 : -1;
}

int RtcAecm_FreeCore(AecmCore* core) {
  if (core == nullptr) return -1;
  delete core;
  return 0;
}

int RtcAecm_InitCore(AecmCore* core, int rate_hz) {
  if (rate_hz != 8000 && rate_hz != 16000 && rate_hz != 32000) return -1;
  for (const Ring* ring : core->rings) RingBuffer_Init(ring->get());
  if (Rtc_InitDelayEstimatorFarend(core->delay_farend.get()) != 0 ||
      Rtc_InitDelayEstimator(core->delay_estimator.get()) != 0) {
    return -1;
  }
  std::fill_n(core->far_history, kFarHistory, FixedSpectrum{});
  // At 32000 Hz the core works on the lower band, which has 16000 samples a second, so the gains
  // get 2 as at 16000, and 1 at 8000.
  core->state = AecmState(std::min(rate_hz, 16000));
  return 0;
}

void RtcAecm_SetConfigCore(AecmCore* core, bool comfort_noise, int echo_mode, bool quiet_earpiece,
                           int magic_id) {
  // Models that behave like another one.
  switch (magic_id) {
    case 5:
      magic_id = 2;
      break;
    case 6:
    case 7:
    case 11:
    case 12:
      magic_id = 9;
      break;
    case 15:
    // 17 would miss the range 2..16 that the detector tests; as 14 it falls inside.
    case 17:
      magic_id = 14;
      break;
  }
  core->state.adds_comfort_noise = comfort_noise;
  core->state.quiet_earpiece = quiet_earpiece;
  // What was learnt about the earpiece is dropped, so the check for an echo begins again with each
  // call.
  core->state.earpiece = {};
  core->state.detector.echo_mode = echo_mode;
  core->state.detector.magic_id = magic_id;
}

void RtcAecm_InitEchoPathCore(AecmCore* core, const int16_t path[kAecmEchoPathSize]) {
  core->state.path.Load(path);
}

const int16_t* RtcAecm_EchoPathCore(const AecmCore* core) { return core->state.path.stored(); }

namespace {

// How far the channel's error is followed: the louder the far end, the further.
int CalcStepSize(const AecmDetector& detector) {
  constexpr int kSmallest = 10, kUsual = 9, kLargest = 1, kNothingLeft = 31;
  if (!detector.far_active) return 0;
  if (detector.is_starting()) return kLargest;
  const AecmRange& range = detector.far.range;
  if (range.min >= range.max) return kSmallest;
  return std::clamp(kUsual - (detector.far.now - range.min) * kUsual / range.range, kLargest,
                    kNothingLeft);
}

void Multiply(const FixedSpectrum& in, const int16_t gains[kAecmBins], FixedSpectrum* out) {
  out->q = in.q;
  for (int i = 0; i < kAecmBins; ++i) {
    out->re[i] = static_cast<int16_t>((in.re[i] * gains[i] + 8192) >> 14);
    out->im[i] = static_cast<int16_t>((in.im[i] * gains[i] + 8192) >> 14);
  }
}

// The far end in the block whose echo is heard now; null when that cannot be told.
const FixedSpectrum* AlignedFarend(AecmCore* core, const FixedSpectrum& near) {
  const int position = core->state.far_position;
  const FixedSpectrum& far = core->far_history[position];
  if (Rtc_AddFarSpectrumFix(core->delay_farend.get(), far.magnitude, kAecmBins, far.q) != 0) {
    return nullptr;
  }
  // In nothing at all, as from a muted microphone, any sound of the last seconds fits as well.
  const int delay = near.magnitude_sum == 0
                        ? Rtc_LastDelay(core->delay_estimator.get())
                        : Rtc_DelayEstimatorProcessFix(core->delay_estimator.get(), near.magnitude,
                                                       kAecmBins, near.q);
  if (delay == -1) return nullptr;
  // The history is a ring: at position 3 a delay of 10 means entry 243. Negative answers other
  // than -1 count as no delay.
  return &core->far_history[(position - std::max(delay, 0) + kFarHistory) % kFarHistory];
}

// The new blocks lie in the spans already.
int RtcAecm_ProcessBlock(AecmCore* core, bool has_clean, bool has_high, int16_t* out,
                         int16_t* out_high) {
  AecmState* s = &core->state;
  AecmDetector* detector = &s->detector;
  detector->blocks = std::min(detector->blocks + 1, kMaxBlocks);

  FixedSpectrum noisy, clean, suppressed;
  s->far_position = (s->far_position + 1) % kFarHistory;
  core->transform.ToFrequency(s->far.samples, &core->far_history[s->far_position]);
  core->transform.ToFrequency(s->near_noisy.samples, &noisy);
  if (has_clean) core->transform.ToFrequency(s->near_clean.samples, &clean);
  // Delay, levels and echo path are judged on the noisy sound, while coherence and the output
  // itself use the clean one if there is any.
  const FixedSpectrum& near = has_clean ? clean : noisy;

  const FixedSpectrum* far = AlignedFarend(core, noisy);
  if (far == nullptr) return -1;
  s->coherence.Update(*far, near);
  detector->CalcEnergiesAndDetect(*far, noisy, s->coherence.mean, &s->path);
  if (s->quiet_earpiece) {
    s->earpiece.Update(Rtc_LastDelayQuality(core->delay_estimator.get()), detector->far_active);
  }
  s->path.UpdateChannel(*far, noisy, CalcStepSize(*detector), detector->far.now,
                        detector->far_active && detector->is_starting());

  int16_t gains[kAecmBins];
  s->gains.SuppressionGains(noisy, s->coherence, detector, gains);
  // With full gains the comfort noise is 0 as well, so the near end passes through Multiply
  // unchanged.
  if (s->quiet_earpiece && s->earpiece.needs_no_suppression()) {
    std::fill_n(gains, kAecmBins, int16_t{kNoGain});
  }
  Multiply(near, gains, &suppressed);
  if (s->adds_comfort_noise) s->comfort_noise.Add(near, gains, &suppressed);
  core->transform.ToTime(suppressed, s->tail, out);

  if (has_high) {
    FixedSpectrum high;
    core->transform.ToFrequency(s->near_high.samples, &high);
    // One factor for the whole band; the array is used again here, so the lower band must be
    // finished first.
    std::fill_n(gains, kAecmBins, static_cast<int16_t>(RtcAecm_HighBandGain(*detector) * kNoGain));
    Multiply(high, gains, &suppressed);
    core->transform.ToTime(suppressed, s->tail_high, out_high);
  }
  return 0;
}

void ReadBlock(RingBuffer* ring, Span* span) {
  RingBuffer_Read(ring, nullptr, span->Next(), kAecmBlock);
}

// A frame is more than one block: the first ones are filled up with what came before.
void ReadFrame(RingBuffer* ring, int16_t* frame) {
  // Frames 1 to 3 yield one block each, 64 samples for 80, so the read position goes back by 16
  // each time. The fourth yields two blocks, and from then on 48, 32, 16 and 0 samples remain in
  // turn after reading, so no more filling is needed.
  const int available = static_cast<int>(RingBuffer_AvailableRead(ring));
  if (available < kAecmFrame) RingBuffer_MoveReadPtr(ring, available - kAecmFrame);
  RingBuffer_Read(ring, nullptr, frame, kAecmFrame);
}

}  // namespace

int RtcAecm_ProcessFrame(AecmCore* core, const int16_t* far, const int16_t* near_noisy,
                         const int16_t* near_clean, int16_t* out, const int16_t* near_high,
                         int16_t* out_high) {
  AecmState* s = &core->state;
  const bool has_high = near_high != nullptr && out_high != nullptr;
  const bool has_clean = near_clean != nullptr && !has_high;
  RingBuffer_Write(core->far.get(), far, kAecmFrame);
  RingBuffer_Write(core->near_noisy.get(), near_noisy, kAecmFrame);
  if (has_clean) RingBuffer_Write(core->near_clean.get(), near_clean, kAecmFrame);
  if (has_high) RingBuffer_Write(core->near_high.get(), near_high, kAecmFrame);

  // The far ring stands for all: the others get and give the same amounts, as long as an optional
  // signal comes with each frame since the initialisation.
  while (RingBuffer_AvailableRead(core->far.get()) >= kAecmBlock) {
    ReadBlock(core->far.get(), &s->far);
    ReadBlock(core->near_noisy.get(), &s->near_noisy);
    if (has_clean) ReadBlock(core->near_clean.get(), &s->near_clean);
    if (has_high) ReadBlock(core->near_high.get(), &s->near_high);
    int16_t block[kAecmBlock], block_high[kAecmBlock];
    if (RtcAecm_ProcessBlock(core, has_clean, has_high, block, block_high) != 0) return -1;
    RingBuffer_Write(core->out.get(), block, kAecmBlock);
    if (has_high) RingBuffer_Write(core->out_high.get(), block_high, kAecmBlock);
  }
  ReadFrame(core->out.get(), out);
  if (has_high) ReadFrame(core->out_high.get(), out_high);
  return 0;
}

int RtcAecm_GetStatus(const AecmCore* core) { return core->state.gains.status(); }

int RtcAecm_GetExtraSuppressionLevel(const AecmCore* core) {
  return core->state.gains.ExtraSuppressionLevel();
}

}  // namespace OrvanRTC
