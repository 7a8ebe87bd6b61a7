/*
 * Turns both ends into spectra of 128 samples, each made of the previous and the current block of
 * 64. The far end is reduced at once to one band power per block, which waits in a queue. The near
 * end comes in pieces of 80 and is cut into blocks as soon as 64 samples are there, and each of
 * its blocks then takes one power from the queue. far_level_ keeps count of the far samples that
 * wait. Initialize has to run before any sound comes in, as it sets the rate and the silent first
 * half block.
 */
#include "modules/audio_processing/exception_detection/exception_detection_core.h"

#include <algorithm>
#include <cmath>

#include "modules/audio_processing/utility/real_fft128.h"

namespace OrvanRTC {
namespace {

constexpr int kFarBlocks = 250;
constexpr int kFarSamples = 448;

}  // namespace

ExceptionDetectionCore::ExceptionDetectionCore()
    : near_buffer_(RingBuffer_Create(kPiece + kBlock, sizeof(int16_t))),
      far_samples_(RingBuffer_Create(kFarSamples, sizeof(float))),
      far_powers_(RingBuffer_Create(kFarBlocks, sizeof(float))) {}

void ExceptionDetectionCore::Initialize(int rate_hz) {
  for (const Ring* ring : {&near_buffer_, &far_samples_, &far_powers_}) {
    RingBuffer_Init(ring->get());
  }
  RingBuffer_MoveReadPtr(far_samples_.get(), -kBlock);  // silence before the first block
  std::fill_n(near_, 2 * kBlock, 0.f);
  rate_factor_ = rate_hz / 8000;
  far_level_ = 0;
  known_delay_ = 0;
  howling_.Reset(rate_hz);
  overlap_ = {};
}

// Where speech is strongest: 250 to 1700 Hz.
float ExceptionDetectionCore::BandPower(const float spectrum[2 * kBlock]) const {
  // At 8000 Hz a bin is 62.5 Hz wide and bins 4 to 27 are taken; at 16000 Hz it is 125 Hz wide and
  // bins 2 to 13 are.
  const int first = 4 / rate_factor_, bins = 24 / rate_factor_;
  float power = 0;
  for (int i = 2 * first; i < 2 * (first + bins); ++i) power += spectrum[i] * spectrum[i];
  return power / static_cast<float>(bins);
}

void ExceptionDetectionCore::BufferFarend(const int16_t* far, int count) {
  far_level_ += count;
  float span[2 * kBlock];
  for (int i = 0; i < count; ++i) {
    const float sample = far[i];
    RingBuffer_Write(far_samples_.get(), &sample, 1);
  }
  while (RingBuffer_AvailableRead(far_samples_.get()) >= 2 * kBlock) {
    RingBuffer_Read(far_samples_.get(), nullptr, span, 2 * kBlock);
    RingBuffer_MoveReadPtr(far_samples_.get(), -kBlock);
    RealFft128Forward(span);
    const float power = BandPower(span);
    // A full queue gives up its oldest power; going through MoveFarReadPtr takes those 64 samples
    // off far_level_ as well.
    if (RingBuffer_AvailableWrite(far_powers_.get()) == 0) MoveFarReadPtr(1);
    RingBuffer_Write(far_powers_.get(), &power, 1);
  }
}

int ExceptionDetectionCore::MoveFarReadPtr(int blocks) {
  const int moved = RingBuffer_MoveReadPtr(far_powers_.get(), blocks);
  far_level_ -= moved * kBlock;
  return moved;
}

void ExceptionDetectionCore::ProcessPiece(int16_t* low_band, int16_t* high_band, int known_delay,
                                          float voice_probability) {
  // At most 48 samples are left over from earlier pieces, so the 144 places hold them and the new
  // 80.
  RingBuffer_Write(near_buffer_.get(), low_band, kPiece);
  // With less than a piece waiting, old powers are used again: 3 blocks, or 192 samples, at 16000
  // Hz and 2 blocks at 8000 Hz.
  if (far_level_ < kPiece) MoveFarReadPtr(-(rate_factor_ + 1));
  // Held back on purpose, so this does not count as waiting.
  known_delay_ -=
      kBlock *
      RingBuffer_MoveReadPtr(far_powers_.get(), (known_delay_ - known_delay - kBlock / 2) / kBlock);
  while (RingBuffer_AvailableRead(near_buffer_.get()) >= kBlock) ProcessBlock(voice_probability);
  // ProcessBlock reads powers without touching far_level_, so the whole piece is taken off here.
  far_level_ -= kPiece;
  howling_.Apply(low_band, high_band, kPiece, voice_probability);
}

void ExceptionDetectionCore::ProcessBlock(float voice_probability) {
  int16_t block[kBlock];
  RingBuffer_Read(near_buffer_.get(), nullptr, block, kBlock);
  std::copy_n(near_ + kBlock, kBlock, near_);
  std::copy_n(block, kBlock, near_ + kBlock);
  float spectrum[2 * kBlock];
  std::copy_n(near_, 2 * kBlock, spectrum);
  RealFft128Forward(spectrum);

  float magnitudes[kHowlingBins] = {};
  for (int bin = 1; bin < kHowlingBins; ++bin) {
    const float re = spectrum[2 * bin], im = spectrum[2 * bin + 1];
    magnitudes[bin] = std::sqrt(re * re + im * im);
  }
  howling_.Analyze(magnitudes, voice_probability);

  float far_power = 0;
  RingBuffer_Read(far_powers_.get(), nullptr, &far_power, 1);
  overlap_.Add(BandPower(spectrum), far_power, mode_ == kOverlapMode);
}

}  // namespace OrvanRTC
