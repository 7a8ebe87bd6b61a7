#include "modules/audio_processing/agc/agc_manager_direct.h"

#include <algorithm>
#include <cmath>

#include "system_wrappers/check.h"
#include "system_wrappers/log_message.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kMaxMicLevel = 255;
constexpr int32_t kMinMicLevel = 12;

// A clipping microphone is turned down step by step, never below the minimum.
constexpr int32_t kClippedLevelMin = 170;
constexpr int32_t kClippedLevelStep = 15;
constexpr float kClippedRatioThreshold = 0.1f;
constexpr int32_t kClippedWaitFrames = 300;

// What devices may round a level by; beyond that somebody has moved the slider.
constexpr int32_t kLevelQuantizationSlack = 25;

// dB
constexpr int32_t kDefaultCompressionGain = 7;
constexpr int32_t kMinCompressionGain = 2;
constexpr int32_t kMaxCompressionGain = 25;
// More, when the microphone may not go to its maximum.
constexpr int32_t kSurplusCompressionGain = 6;
constexpr int32_t kMaxResidualGainChange = 15;
constexpr float kCompressionGainStep = 0.05f;

// The gain in dB that each microphone level stands for.
constexpr int32_t kGainMap[kMaxMicLevel + 1] = {
    -56, -54, -52, -50, -48, -47, -45, -43, -42, -40, -38, -37, -35, -34, -33, -31,  //
    -30, -29, -27, -26, -25, -24, -23, -22, -20, -19, -18, -17, -16, -15, -14, -14,  //
    -13, -12, -11, -10, -9,  -8,  -8,  -7,  -6,  -5,  -5,  -4,  -3,  -2,  -2,  -1,   //
    0,   0,   1,   1,   2,   3,   3,   4,   4,   5,   5,   6,   6,   7,   7,   8,    //
    8,   9,   9,   10,  10,  11,  11,  12,  12,  13,  13,  13,  14,  14,  15,  15,   //
    15,  16,  16,  17,  17,  17,  18,  18,  18,  19,  19,  19,  20,  20,  21,  21,   //
    21,  22,  22,  22,  23,  23,  23,  24,  24,  24,  24,  25,  25,  25,  26,  26,   //
    26,  27,  27,  27,  28,  28,  28,  28,  29,  29,  29,  30,  30,  30,  30,  31,   //
    31,  31,  32,  32,  32,  32,  33,  33,  33,  33,  34,  34,  34,  35,  35,  35,   //
    35,  36,  36,  36,  36,  37,  37,  37,  38,  38,  38,  38,  39,  39,  39,  39,   //
    40,  40,  40,  40,  41,  41,  41,  41,  42,  42,  42,  42,  43,  43,  43,  44,   //
    44,  44,  44,  45,  45,  45,  45,  46,  46,  46,  46,  47,  47,  47,  47,  48,   //
    48,  48,  48,  49,  49,  49,  49,  50,  50,  50,  50,  51,  51,  51,  51,  52,   //
    52,  52,  52,  53,  53,  53,  53,  54,  54,  54,  54,  55,  55,  55,  55,  56,   //
    56,  56,  56,  57,  57,  57,  57,  58,  58,  58,  58,  59,  59,  59,  59,  60,   //
    60,  60,  60,  61,  61,  61,  61,  62,  62,  62,  62,  63,  63,  63,  63,  64};

int32_t LevelFromGainError(int32_t gain_error, int32_t level) {
  ENGINE_CHECK(level >= 0 && level <= kMaxMicLevel);
  int32_t new_level = level;
  if (gain_error > 0) {
    while (kGainMap[new_level] - kGainMap[level] < gain_error && new_level < kMaxMicLevel) {
      ++new_level;
    }
  } else {
    while (kGainMap[new_level] - kGainMap[level] > gain_error && new_level > kMinMicLevel) {
      --new_level;
    }
  }
  return new_level;
}

bool Succeeded(int32_t result, const char* operation, const char* argument, int32_t value) {
  if (result == 0) return true;
  ENGINE_LOG(kLogError) << operation << " failed"
                        << ": " << argument << "=" << value;
  return false;
}

// Whether the device has told a level that can be worked with.
bool IsUsable(int32_t level, bool may_be_0) {
  if (level == 0 && !may_be_0) {
    ENGINE_LOG(kLogInfo) << "[agc] VolumeCallbacks returned level=0, taking no action.";
    return false;
  }
  if (level > kMaxMicLevel) {
    ENGINE_LOG(kLogError) << "VolumeCallbacks returned an invalid level=" << level;
    return false;
  }
  return level >= 0;
}

}  // namespace

AgcManagerDirect::AgcManagerDirect(GainControl* gain_control, VolumeCallbacks* volume_callbacks,
                                   int32_t startup_min_level, std::unique_ptr<Agc> agc)
    : agc_(std::move(agc)),
      gain_control_(gain_control),
      volume_callbacks_(volume_callbacks),
      frames_since_clipped_(kClippedWaitFrames),
      max_level_(kMaxMicLevel),
      max_compression_gain_(kMaxCompressionGain),
      target_compression_(kDefaultCompressionGain),
      compression_(kDefaultCompressionGain),
      compression_accumulator_(kDefaultCompressionGain),
      startup_min_level_(std::clamp(startup_min_level, kMinMicLevel, kMaxMicLevel)) {}

int32_t AgcManagerDirect::Initialize() {
  if (initialized_) return 0;
  max_level_ = kMaxMicLevel;
  max_compression_gain_ = kMaxCompressionGain;
  target_compression_ = compression_ = kDefaultCompressionGain;
  compression_accumulator_ = kDefaultCompressionGain;
  capture_muted_ = false;
  check_volume_on_next_process_ = true;

  constexpr int32_t kTargetLevel = 3;
  initialized_ =
      Succeeded(gain_control_->set_mode(GainControl::kFixedDigital), "set_mode", "kAgcFixedDigital",
                GainControl::kFixedDigital) &&
      Succeeded(gain_control_->set_target_level_dbfs(kTargetLevel), "set_target_level_dbfs", "3",
                kTargetLevel) &&
      Succeeded(gain_control_->set_compression_gain_db(kDefaultCompressionGain),
                "set_compression_gain_db", "kDefaultCompressionGain", kDefaultCompressionGain) &&
      Succeeded(gain_control_->enable_limiter(true), "enable_limiter", "true", 1);
  return initialized_ ? 0 : -1;
}

void AgcManagerDirect::SetCaptureMuted(bool muted) {
  if (capture_muted_ == muted) return;
  capture_muted_ = muted;
  if (!muted) check_volume_on_next_process_ = true;
}

void AgcManagerDirect::AnalyzePreProcess(const int16_t* audio, int32_t num_channels,
                                         int32_t samples_per_channel) {
  if (capture_muted_) return;
  if (frames_since_clipped_ < kClippedWaitFrames) {
    ++frames_since_clipped_;
    return;
  }
  const float clipped_ratio = agc_->AnalyzePreproc(audio, num_channels * samples_per_channel);
  if (clipped_ratio <= kClippedRatioThreshold) return;
  ENGINE_LOG(kLogInfo) << "[agc] Clipping detected. clipped_ratio=" << clipped_ratio;
  SetMaxLevel(std::max(kClippedLevelMin, max_level_ - kClippedLevelStep));
  if (level_ > kClippedLevelMin) {
    SetLevel(std::max(kClippedLevelMin, level_ - kClippedLevelStep));
    agc_->Reset();
  }
  frames_since_clipped_ = 0;
}

void AgcManagerDirect::SetMaxLevel(int32_t level) {
  ENGINE_CHECK(level >= kClippedLevelMin);
  max_level_ = level;
  // What the microphone may no longer give, the compressor can.
  const float share = static_cast<float>(kMaxMicLevel - level) / (kMaxMicLevel - kClippedLevelMin);
  max_compression_gain_ = kMaxCompressionGain +
                          static_cast<int32_t>(std::floor(share * kSurplusCompressionGain + 0.5f));
  ENGINE_LOG(kLogInfo) << "[agc] max_level_=" << max_level_
                       << ", max_compression_gain_=" << max_compression_gain_;
}

void AgcManagerDirect::SetLevel(int32_t new_level) {
  const int32_t volume = volume_callbacks_->GetMicVolume();
  if (!IsUsable(volume, false)) return;
  if (std::abs(volume - level_) > kLevelQuantizationSlack) {
    ENGINE_LOG(kLogInfo) << "[agc] Mic volume was manually adjusted. Updating "
                         << "stored level from " << level_ << " to " << volume;
    level_ = volume;
    // The user may know better than the clipping check.
    if (level_ > max_level_) SetMaxLevel(level_);
    agc_->Reset();
    return;
  }
  new_level = std::min(new_level, max_level_);
  if (new_level == level_) return;
  volume_callbacks_->SetMicVolume(new_level);
  ENGINE_LOG(kLogInfo) << "[agc] mic_level=" << volume << ", "
                       << "level_=" << level_ << ", "
                       << "new_level=" << new_level;
  level_ = new_level;
}

void AgcManagerDirect::CheckVolumeAndReset() {
  int32_t level = volume_callbacks_->GetMicVolume();
  if (!IsUsable(level, startup_)) return;
  ENGINE_LOG(kLogInfo) << "[agc] Initial GetMicVolume()=" << level;
  const int32_t min_level = startup_ ? startup_min_level_ : kMinMicLevel;
  if (level < min_level) {
    level = min_level;
    ENGINE_LOG(kLogInfo) << "[agc] Initial volume too low, raising to " << level;
    volume_callbacks_->SetMicVolume(level);
  }
  agc_->Reset();
  level_ = level;
  startup_ = false;
}

void AgcManagerDirect::Process(const int16_t* audio, int32_t length, int32_t sample_rate_hz) {
  if (capture_muted_) return;
  if (check_volume_on_next_process_) {
    check_volume_on_next_process_ = false;
    CheckVolumeAndReset();
  }
  if (agc_->Process(audio, length, sample_rate_hz) != 0) {
    ENGINE_LOG(kLogError) << "Agc::Process"
                          << " failed";
    ENGINE_CHECK(false);
  }
  UpdateGain();
  UpdateCompressor();
}

void AgcManagerDirect::UpdateGain() {
  int32_t rms_error = 0;
  if (!agc_->GetRmsErrorDb(&rms_error)) return;
  // The compressor always adds its minimum, so the microphone has to leave room for it.
  rms_error += kMinCompressionGain;
  const int32_t raw_compression = std::clamp(rms_error, kMinCompressionGain, max_compression_gain_);
  // Half way only, so that it does not swing; but the ends must be reached.
  if ((raw_compression == max_compression_gain_ && target_compression_ == raw_compression - 1) ||
      (raw_compression == kMinCompressionGain && target_compression_ == raw_compression + 1)) {
    target_compression_ = raw_compression;
  } else {
    target_compression_ += (raw_compression - target_compression_) / 2;
  }
  const int32_t residual_gain =
      std::clamp(rms_error - raw_compression, -kMaxResidualGainChange, kMaxResidualGainChange);
  ENGINE_LOG(kLogInfo) << "[agc] rms_error=" << rms_error << ", "
                       << "target_compression=" << target_compression_ << ", "
                       << "residual_gain=" << residual_gain;
  if (residual_gain != 0) SetLevel(LevelFromGainError(residual_gain, level_));
}

// In steps that nobody hears.
void AgcManagerDirect::UpdateCompressor() {
  if (compression_ == target_compression_) return;
  compression_accumulator_ +=
      target_compression_ > compression_ ? kCompressionGainStep : -kCompressionGainStep;
  const int32_t nearest = static_cast<int32_t>(std::floor(compression_accumulator_ + 0.5f));
  if (nearest == compression_ ||
      std::fabs(compression_accumulator_ - static_cast<float>(nearest)) >=
          kCompressionGainStep / 2) {
    return;
  }
  compression_ = nearest;
  compression_accumulator_ = static_cast<float>(nearest);
  Succeeded(gain_control_->set_compression_gain_db(compression_), "set_compression_gain_db",
            "compression_", compression_);
}

std::unique_ptr<AdaptiveGainManager> CreateAdaptiveGainManager(GainControl* gain_control,
                                                               VolumeCallbacks* volume,
                                                               int32_t startup_min_level) {
  return std::make_unique<AgcManagerDirect>(gain_control, volume, startup_min_level);
}

}  // namespace OrvanRTC
