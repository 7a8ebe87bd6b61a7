/*
 * Converts 16-bit samples between two rates by running each channel through a chain of up to three
 * stages. Reset reduces the rates to a ratio, picks the matching row of kModes and zeroes the
 * filter states. Push checks the lengths, cuts the input into chunks, separates stereo channels
 * and hands each piece to Convert, which runs the chain. The states are kept by channel and stage
 * between calls, so successive Push calls continue one stream.
 */
#include "common_audio/resampler/resampler.h"

#include <algorithm>
#include <numeric>

#include "common_audio/signal_processing/signal_processing.h"

namespace OrvanRTC {
namespace {

// One stage of a chain. Its input is cut into blocks; a converter by two takes any length.
struct Stage {
  BlockConverter convert;
  void (*convert_by_two)(const int16_t* in, int length, int16_t* out, int32_t* state);
  int in;  // block length, or the ratio of a converter by two
  int out;
};

constexpr Stage kUp = {nullptr, SplUpsampleBy2, 1, 2};
constexpr Stage kDown = {nullptr, SplDownsampleBy2, 2, 1};
constexpr Stage k16To48 = {Convert16To48, nullptr, 160, 480};
constexpr Stage k48To16 = {Convert48To16, nullptr, 480, 160};
constexpr Stage k16To22 = {Convert16To22, nullptr, 160, 220};
constexpr Stage k22To16 = {Convert22To16, nullptr, 220, 160};
constexpr Stage k22To8 = {Convert22To8, nullptr, 220, 80};
constexpr Stage k8To22 = {Convert8To22, nullptr, 80, 220};

// Longest chunk that is converted at once: one block, or this much where any length is allowed
// (then the output has at most four times as many samples).
constexpr int kMaxChunk = 480;
// The scratch arrays in Push and Convert rely on this bound. The largest case is two kUp stages,
// which turn 480 samples into 960 and then 1920.
constexpr int kMaxChunkOut = 4 * kMaxChunk;

}  // namespace

struct Resampler::Mode {
  int in;  // reduced ratio of the rates
  int out;
  // Earlier stages must turn it into whole blocks for a later fixed stage: 110 samples double to
  // 220, which k22To16 takes as one block.
  int block;  // the input length is a multiple of it; 1: any length
  int stage_count;
  Stage stages[kMaxStages];
};

const Resampler::Mode Resampler::kModes[] = {
    {1, 1, 1, 0, {}},
    {1, 2, 1, 1, {kUp}},
    {1, 3, 160, 1, {k16To48}},
    {1, 4, 1, 2, {kUp, kUp}},
    {1, 6, 80, 2, {kUp, k16To48}},
    {1, 12, 40, 3, {kUp, kUp, k16To48}},
    {2, 3, 160, 2, {k16To48, kDown}},
    {2, 11, 80, 2, {kUp, k8To22}},
    {4, 11, 80, 1, {k8To22}},
    {8, 11, 160, 1, {k16To22}},
    {11, 16, 110, 2, {kUp, k22To16}},
    {11, 32, 110, 3, {kUp, k22To16, kUp}},
    {2, 1, 1, 1, {kDown}},
    {3, 1, 480, 1, {k48To16}},
    {4, 1, 1, 2, {kDown, kDown}},
    {6, 1, 480, 2, {k48To16, kDown}},
    {12, 1, 480, 3, {k48To16, kDown, kDown}},
    {3, 2, 240, 2, {kUp, k48To16}},
    {11, 2, 220, 2, {k22To8, kDown}},
    {11, 4, 220, 1, {k22To8}},
    {11, 8, 220, 1, {k22To16}},
};

int Resampler::Reset(int in_hz, int out_hz, ResamplerType type) {
  // Both are cleared first and set together on a match, so a failed Reset makes Push refuse input
  // instead of going on with the old mode.
  type_ = kResamplerInvalid;
  mode_ = nullptr;
  in_khz_ = in_hz / 1000;
  out_khz_ = out_hz / 1000;
  std::fill_n(&stage_states_[0][0][0], sizeof(stage_states_) / sizeof(int32_t), 0);
  const int channels = type >> 4;
  if (in_hz < 1 || out_hz < 1 || (channels != 1 && channels != 2)) return -1;

  // The match is exact: 44000 to 16000 reduces to 11:4 and is found, while 44100 to 16000 reduces
  // to 441:160 and is refused.
  const int divisor = std::gcd(in_hz, out_hz);
  for (const Mode& mode : kModes) {
    if (mode.in == in_hz / divisor && mode.out == out_hz / divisor) {
      mode_ = &mode;
      type_ = type;
      return 0;
    }
  }
  return -1;
}

int Resampler::ResetIfNeeded(int in_hz, int out_hz, ResamplerType type) {
  if (mode_ != nullptr && in_hz / 1000 == in_khz_ && out_hz / 1000 == out_khz_ && type == type_) {
    return 0;
  }
  return Reset(in_hz, out_hz, type);
}

int Resampler::Push(const int16_t* in, int in_length, int16_t* out, int out_capacity,
                    int* out_length) {
  if (type_ != kResamplerSynchronous && type_ != kResamplerSynchronousStereo) return -1;
  const int channels = type_ >> 4;
  const int length = in_length / channels;
  const int64_t converted = int64_t{length} * mode_->out / mode_->in;
  if (length < 0 || length % mode_->block != 0 || out_capacity / channels < converted) return -1;

  // 480 is a multiple of 4, so halving twice leaves no remainder between full chunks; a shorter
  // chunk can only be the last.
  const int chunk = mode_->block == 1 ? kMaxChunk : mode_->block;
  int written = 0;
  for (int done = 0; done < length; done += chunk) {
    const int count = std::min(chunk, length - done);
    if (channels == 1) {
      written += Convert(in + done, count, out + written, 0);
      continue;
    }
    int chunk_written = 0;
    // Each channel has its own filter states and yields the same count, so written moves on once,
    // after both are done.
    for (int channel = 0; channel < channels; ++channel) {
      int16_t samples[kMaxChunk];
      int16_t result[kMaxChunkOut];
      for (int i = 0; i < count; ++i) samples[i] = in[(done + i) * channels + channel];
      chunk_written = Convert(samples, count, result, channel);
      for (int i = 0; i < chunk_written; ++i) out[(written + i) * channels + channel] = result[i];
    }
    written += chunk_written;
  }
  *out_length = written * channels;
  return 0;
}

int Resampler::Convert(const int16_t* in, int length, int16_t* out, int channel) {
  int16_t between[2][kMaxChunkOut];
  for (int i = 0; i < mode_->stage_count; ++i) {
    const Stage& stage = mode_->stages[i];
    int32_t* state = stage_states_[channel][i];
    // Two buffers are enough for three stages because the last one writes to out, and no stage
    // reads the buffer it writes.
    int16_t* target = i + 1 == mode_->stage_count ? out : between[i];
    if (stage.convert_by_two != nullptr) {
      stage.convert_by_two(in, length, target, state);
    } else {
      for (int block = 0; block < length / stage.in; ++block) {
        stage.convert(in + block * stage.in, target + block * stage.out, state);
      }
    }
    in = target;
    // For 1:12 the length goes from 40 to 80, 160 and 480.
    length = length * stage.out / stage.in;
  }
  if (mode_->stage_count == 0) std::copy_n(in, length, out);
  return length;
}

}  // namespace OrvanRTC
