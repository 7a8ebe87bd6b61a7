// Learns the spectrum of the background from decoded audio, and makes noise of that spectrum with
// random phases.
#include "modules/audio_coding/jitter_buffer/background_generator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common/numbers.h"
#include "common/sample_queue.h"
#include "common_audio/real_dft.h"
#include "common_audio/signal_processing/signal_processing.h"
#include "modules/audio_coding/jitter_buffer/audio_multi_vector.h"
#include "modules/audio_coding/jitter_buffer/dsp_utils.h"
#include "modules/audio_coding/jitter_buffer/sync_buffer.h"

namespace OrvanRTC {
namespace {

// Estimates the power of the background in each frequency bin and plays noise shaped by it in
// channel 0. Analyze cuts decoded audio into pieces, which a queue regroups into frames for
// LearnFrame. GenerateNoise and AddNoise go through Generate, which has SynthesizeFrame fill a
// second queue until enough is ready. At 32 kHz a filter bank splits off the lower half band on
// the way in and joins it with an empty upper half on the way out; above that rate nothing is
// learned and the noise is silence.
constexpr int kFrame = 64;
constexpr int kFftSize = 2 * kFrame;
constexpr int kBins = kFrame + 1;
constexpr int kPiece = 80;
constexpr int kMaxNoiseLength = 640;
// Has to stay above the start-up length in LearnFrame, which is 1000 frames at 16 and 32 kHz, or
// the spectrum would never count as settled.
constexpr int kMaxFrameCount = 2000;
constexpr int kMaxQuietFrames = 100;
// Keeps the spectra out of the denormals through digital silence.
constexpr float kFloor = 1e-6f;

// How fast the spectra follow a frame.
struct Smoothing {
  float old_weight;
  float new_weight;
  float rise;         // of the minimum, while the power lies above it
  float minimum_mix;  // what stays of the minimum when the power lies below it
};

}  // namespace

struct BackgroundGenerator::State {
  int sample_rate_hz = 32000;
  int fs_mult = 4;

  // At 32 kHz only the lower half of the band is learned and played.
  int32_t analysis_state1[kSplQmfStateSize] = {};
  int32_t analysis_state2[kSplQmfStateSize] = {};
  int32_t synthesis_state1[kSplQmfStateSize] = {};
  int32_t synthesis_state2[kSplQmfStateSize] = {};

  // Carries what is left of a piece over to the next: 80 samples make one frame of 64 and leave
  // 16.
  SampleQueue input;
  SampleQueue output;

  float previous_frame[kFrame];
  float power[kBins];    // smoothed
  float minimum[kBins];  // of the power: the noise between the words
  float start_up[kBins];
  bool settled;  // the minimum is known well enough to be played
  float tail[kFrame];
  int frame_count;
  int quiet_frames;
  uint32_t seed;

  bool first_call = true;
  bool fade = false;
  int fade_gain = 16384;  // Q14
  int voice_class = 0;

  float window[kFftSize];  // half a sine
  // For RealDft, which fills them.
  int dft_order[16] = {};
  float dft_table[kFrame];

  void Clear();
  void AnalyzePiece(const int16_t* piece);
  void LearnFrame(const float* frame);
  void Generate(int16_t* noise, int count);
  // After a second of speech the gaps between its words tell of the background: a codec that sends
  // nothing in pauses may never show one.
  bool KnowsGaps() const {
    // At 8 kHz, 125 frames of 64 are 8000 samples. At 32 kHz the half band runs at 16 kHz, so it
    // takes 250 frames.
    return frame_count >= (sample_rate_hz == 32000 ? 250 : 125 * fs_mult);
  }
  void SynthesizeFrame();
  void ApplyFade(int16_t* noise, int count);
};

void BackgroundGenerator::State::Clear() {
  std::fill(std::begin(previous_frame), std::end(previous_frame), 0.0f);
  std::fill(std::begin(power), std::end(power), kFloor);
  // Starts high, so that the power measured later can pull it down.
  std::fill(std::begin(minimum), std::end(minimum), 100000.0f);
  std::fill(std::begin(start_up), std::end(start_up), 100.0f);
  std::fill(std::begin(tail), std::end(tail), 0.0f);
  settled = false;
  frame_count = 0;
  quiet_frames = 0;
  seed = 777;
  input.Clear();
  output.Clear();
  for (int i = 0; i < kFftSize; ++i) {
    window[i] = static_cast<float>(std::sin(std::numbers::pi * i / kFftSize));
  }
}

void BackgroundGenerator::State::AnalyzePiece(const int16_t* piece) {
  input.Append(piece, kPiece);
  while (input.size() >= kFrame) {
    int16_t samples[kFrame];
    input.Take(samples, kFrame);
    float frame[kFrame];
    std::copy_n(samples, kFrame, frame);
    LearnFrame(frame);
  }
}

void BackgroundGenerator::State::LearnFrame(const float* frame) {
  float data[kFftSize];
  // The last frame and the new one are transformed together, so the old one has to be copied out
  // before it is replaced.
  std::copy_n(previous_frame, kFrame, data);
  std::copy_n(frame, kFrame, data + kFrame);
  std::copy_n(frame, kFrame, previous_frame);
  RealDft(kFftSize, 1, data, dft_order, dft_table);

  Smoothing smoothing = {0.9f, 0.1f, 1.0002f, 0.1f};
  // Classes from 1 up are treated as pauses. The first 100 such frames weigh most, with 0.6 for
  // the new power, so that the background is picked up quickly; later ones change the estimate
  // more slowly.
  if (voice_class >= 1) {
    smoothing = {0.76f, 0.24f, 1.002f, 0.1f};
    if (quiet_frames < kMaxQuietFrames) {
      ++quiet_frames;
      smoothing = {0.4f, 0.6f, 1.05f, 0.05f};
    }
  }
  // 4 s.
  const int start_up_frames = sample_rate_hz == 32000 ? 1000 : 500 * fs_mult;
  const bool starting_up = frame_count < start_up_frames;
  for (int k = 0; k < kBins; ++k) {
    // The transform packs the real part of the top bin into data[1], the place of the imaginary
    // part of bin 0, which is zero.
    const float real = data[k == kFrame ? 1 : 2 * k];
    const float imaginary = k == 0 || k == kFrame ? 0.0f : data[2 * k + 1];
    const float frame_power = real * real + imaginary * imaginary;
    power[k] =
        std::max(smoothing.new_weight * frame_power + smoothing.old_weight * power[k], kFloor);
    // The smoothed power starts at kFloor and has to climb first; a minimum taken earlier would be
    // far too low.
    if (frame_count > 50) {
      minimum[k] =
          power[k] < minimum[k]
              ? ((1.0f - smoothing.minimum_mix) * power[k] + smoothing.minimum_mix * minimum[k]) *
                    1.0002f
              : minimum[k] * smoothing.rise;
      minimum[k] = std::max(minimum[k], kFloor);
    }
    if (starting_up) {
      // Drops to a lower minimum at once, but closes only a thousandth of the gap to a higher one.
      start_up[k] =
          minimum[k] > start_up[k] ? 0.001f * minimum[k] + 0.999f * start_up[k] : minimum[k];
    }
  }
  settled = !starting_up;
  frame_count = std::min(frame_count + 1, kMaxFrameCount);
}

// Silence until enough was heard.
void BackgroundGenerator::State::Generate(int16_t* noise, int count) {
  const bool knows_pauses = quiet_frames >= 5 * fs_mult || KnowsGaps();
  // At 8 kHz, 25 frames are 0.2 s. Besides these, either enough pause frames or a second of any
  // sound is needed.
  if (frame_count < 25 * fs_mult || !knows_pauses || sample_rate_hz > 32000) {
    std::fill_n(noise, count, 0);
    return;
  }
  const bool split = sample_rate_hz == 32000;
  const int block = sample_rate_hz / 100;
  // Rounded up to whole blocks of 10 ms; the surplus stays in the queue for the next call. At 16
  // kHz, 200 samples become 320.
  int target = (count + block - 1) / block * block;
  if (split) target /= 2;
  while (static_cast<int>(output.size()) < target) SynthesizeFrame();

  if (!split) {
    output.Take(noise, count);
    return;
  }
  for (int done = 0; done < count; done += kSplQmfBlock) {
    int16_t low_band[kSplQmfBlock / 2];
    const int16_t high_band[kSplQmfBlock / 2] = {};
    int16_t merged[kSplQmfBlock];
    output.Take(low_band, kSplQmfBlock / 2);
    SplQmfSynthesis(low_band, high_band, merged, synthesis_state1, synthesis_state2);
    // The synthesis yields whole blocks, so the last one is cut to what is still wanted.
    std::copy_n(merged, std::min(kSplQmfBlock, count - done), noise + done);
  }
}

void BackgroundGenerator::State::SynthesizeFrame() {
  int16_t random[kFrame];
  SplRandUniformArray(random, kFrame, &seed);
  // The minimum is used once start-up is over or a second was heard; before that the more cautious
  // start_up has to do.
  const float* const spectrum = settled || KnowsGaps() ? minimum : start_up;
  float data[kFftSize];
  // Nothing at bin 0, so the noise has no constant offset.
  data[0] = 0.0f;
  for (int k = 1; k <= kFrame; ++k) {
    const float magnitude = std::sqrt(spectrum[k]);
    const float phase = 2 * std::numbers::pi_v<float> * static_cast<float>(random[k - 1]) / 32768;
    if (k == kFrame) {
      data[1] = magnitude * std::cos(phase);
    } else {
      data[2 * k] = magnitude * std::cos(phase);
      data[2 * k + 1] = magnitude * std::sin(phase);
    }
  }
  RealDft(kFftSize, -1, data, dft_order, dft_table);

  int16_t samples[kFrame];
  for (int i = 0; i < kFrame; ++i) {
    // The rising half of this frame is laid over the falling half of the last one. At i = 32 both
    // weights are about 0.707; their squares add up to 1, so the power stays even between frames
    // with unrelated phases.
    samples[i] = FloatToInt16(data[i] / kFrame * window[i] + tail[i]);
    tail[i] = data[kFrame + i] / kFrame * window[kFrame + i];
  }
  output.Append(samples, kFrame);
}

void BackgroundGenerator::State::ApplyFade(int16_t* noise, int count) {
  if (!fade) return;
  // At 8 kHz the step is 4, so the gain reaches zero after 4096 samples, about half a second. It
  // stays there until Reset.
  const int step = std::max(5 - fs_mult, 1);
  for (int i = 0; i < count; ++i) {
    noise[i] = static_cast<int16_t>((noise[i] * fade_gain + 8192) >> 14);
    fade_gain = std::max(fade_gain - step, 0);
  }
}

// Clear is needed here, because the spectra and counters have no initial values of their own.
BackgroundGenerator::BackgroundGenerator() : state_(std::make_unique<State>()) { state_->Clear(); }

BackgroundGenerator::~BackgroundGenerator() = default;

int BackgroundGenerator::Init() {
  state_->Clear();
  Reset();
  return 0;
}

// Restarts the joint and the fade but keeps the learned spectra; Init drops those as well.
void BackgroundGenerator::Reset() {
  state_->first_call = true;
  state_->fade_gain = 16384;
}

void BackgroundGenerator::SetFade(bool fade) { state_->fade = fade; }

void BackgroundGenerator::SetVoiceClass(int voice_class) { state_->voice_class = voice_class; }

int BackgroundGenerator::Analyze(const int16_t* samples, int count, int sample_rate_hz) {
  if (samples == nullptr) return -1;
  // Stored even for rates that aren't analyzed, because Generate checks it to answer them with
  // silence.
  state_->sample_rate_hz = sample_rate_hz;
  state_->fs_mult = sample_rate_hz / 8000;
  if (sample_rate_hz > 32000) return 0;
  if (sample_rate_hz < 32000) {
    for (; count >= kPiece; count -= kPiece, samples += kPiece) state_->AnalyzePiece(samples);
    return 0;
  }
  if (count < kSplQmfBlock) return -1;
  int16_t low_band[kSplQmfBlock / 2];
  int16_t high_band[kSplQmfBlock / 2];
  SplQmfAnalysis(samples, low_band, high_band, state_->analysis_state1, state_->analysis_state2);
  state_->AnalyzePiece(low_band);
  state_->AnalyzePiece(low_band + kPiece);
  return 0;
}

int BackgroundGenerator::GenerateNoise(int requested_samples, int overlap_length,
                                       AudioMultiVector* output, SyncBuffer* sync_buffer) {
  if (output == nullptr || sync_buffer == nullptr) return -1;
  // The first call after a reset makes extra samples to blend into the end of the sync buffer.
  // With 480 asked for and an overlap of 40, 520 are made, 40 are blended and dropped from the
  // front, and 480 remain.
  const int overlap = state_->first_call ? overlap_length : 0;
  const int length = requested_samples + overlap;
  output->FillZeros(length);
  int16_t* const noise = (*output)[0].data();
  // A longer request keeps the zeros from FillZeros.
  if (length <= kMaxNoiseLength) state_->Generate(noise, length);
  state_->ApplyFade(noise, length);

  DspUtils::FadeInto(noise, overlap, (*sync_buffer)[0].data() + sync_buffer->Size() - overlap);
  output->PopFront(overlap);
  state_->first_call = false;
  return 0;
}

int BackgroundGenerator::AddNoise(int requested_samples, int overlap_length,
                                  AudioMultiVector* output, SyncBuffer* sync_buffer) {
  if (output == nullptr || sync_buffer == nullptr) return -1;
  const int overlap = state_->first_call ? overlap_length : 0;
  // Limited to the size of the array on the stack.
  const int length = std::min(requested_samples + overlap, kMaxNoiseLength);
  output->EnsureSize(requested_samples);
  int16_t noise[kMaxNoiseLength];
  state_->Generate(noise, length);
  state_->ApplyFade(noise, length);

  // The concealment has joined the two signals already: here the noise only rises.
  DspUtils::ApplyGainRamp(noise, overlap, 0, (1 << 20) / (overlap + 1), noise);
  // The sums are held within 16 bits, since the noise comes on top of sound that may already be
  // loud.
  AddInt16Saturated((*sync_buffer)[0].data() + sync_buffer->Size() - overlap, noise, overlap);
  AddInt16Saturated((*output)[0].data(), noise + overlap, length - overlap);
  state_->first_call = false;
  return 0;
}

}  // namespace OrvanRTC
