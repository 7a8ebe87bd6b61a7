#include "modules/audio_processing/agc/agc.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "common/numbers.h"
#include "system_wrappers/check.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kDefaultLevelDbfs = -18;
constexpr int32_t kWindow = 100;  // 1 s
constexpr int32_t kNumAnalysisFrames = 100;
constexpr double kActivityThreshold = 30;  // of these, in sum

// Loudness counts in steps of the histogram's bins.
constexpr double kLoudnessScale = 5.8195460575138;
constexpr double kDbPerNeper = 8.6858896380803;

double DbfsToLoudness(double dbfs) { return (dbfs + 90) * kLoudnessScale / kDbPerNeper; }
double RmsToLoudness(double rms) { return rms == 0 ? -15 : kLoudnessScale * std::log(rms); }
double LoudnessToDb(double loudness) { return loudness * kDbPerNeper / kLoudnessScale; }

}  // namespace

Agc::Agc()
    : target_level_loudness_(DbfsToLoudness(kDefaultLevelDbfs)),
      target_level_dbfs_(kDefaultLevelDbfs),
      histogram_(kWindow) {}

float Agc::AnalyzePreproc(const int16_t* audio, int32_t length) {
  ENGINE_CHECK(length > 0);
  const auto clipped = std::count_if(audio, audio + length, [](int16_t sample) {
    return sample == INT16_MAX || sample == INT16_MIN;
  });
  return static_cast<float>(clipped) / static_cast<float>(length);
}

int32_t Agc::Process(const int16_t* audio, int32_t length, int32_t sample_rate_hz) {
  vad_.ProcessChunk(audio, length, sample_rate_hz);
  const std::vector<double>& rms = vad_.chunkwise_rms();
  const std::vector<double>& probabilities = vad_.chunkwise_voice_probabilities();
  ENGINE_CHECK(rms.size() == probabilities.size());
  for (size_t i = 0; i < rms.size(); ++i) histogram_.Update(rms[i], probabilities[i]);
  return 0;
}

bool Agc::GetRmsErrorDb(int32_t* error) {
  if (histogram_.num_updates() < kNumAnalysisFrames ||
      histogram_.AudioContent() < kActivityThreshold) {
    return false;
  }
  const double missing = target_level_loudness_ - RmsToLoudness(histogram_.CurrentRms());
  *error = FloatToInt32(std::floor(LoudnessToDb(missing) + 0.5));
  histogram_.Reset();
  return true;
}

void Agc::Reset() { histogram_.Reset(); }

int32_t Agc::set_target_level_dbfs(int32_t level) {
  if (level >= 0 || level <= -100) return -1;
  target_level_dbfs_ = level;
  target_level_loudness_ = DbfsToLoudness(level);
  return 0;
}

}  // namespace OrvanRTC
