// PCM that the host pushes, kept for each sample rate; what the host has not seen consumed yet is
// added to.
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <vector>

#include "chat_engine/audio/output_mixer.h"
#include "chat_engine/engine_parts.h"
#include "common/numbers.h"

namespace OrvanRTC {
namespace {

// Guards the map and the buffers in it.
std::mutex pcm_lock;

std::map<int32_t, std::vector<int16_t>>& PcmOfRates() {
  // Made on first use and never destroyed, so threads that still run while the process exits find
  // it intact.
  static auto& buffers = *new std::map<int32_t, std::vector<int16_t>>;
  return buffers;
}

}  // namespace

int32_t SetAudioFrameObserver(AudioFrameObserver* observer) {
  GetAudioFrameObserver().Set(observer);
  return 0;
}

int32_t PushHostPcm(const int16_t* samples, int32_t count, int32_t sample_rate_hz, int32_t channels,
                    int32_t volume) {
  constexpr int32_t kRates[] = {8000, 16000, 22050, 32000, 44100, 48000};
  // Checked before the map is touched, since operator[] adds an entry for any new rate. count is
  // per channel and at most one second.
  if (std::find(std::begin(kRates), std::end(kRates), sample_rate_hz) == std::end(kRates) ||
      !samples || count < 1 || count > sample_rate_hz || channels < 1 || channels > 2) {
    return -1;
  }
  std::lock_guard<std::mutex> guard(pcm_lock);
  std::vector<int16_t>& buffer = PcmOfRates()[sample_rate_hz];
  // Only grows, with zeros at the end, so that samples already stored are kept.
  if (buffer.size() < static_cast<size_t>(count)) buffer.resize(static_cast<size_t>(count));
  // Volume is in tenths: 10 leaves samples as they are, 5 halves them.
  const float factor = static_cast<float>(volume) / 10;
  for (int32_t i = 0; i < count; ++i) {
    const int32_t scaled =
        FloatToInt16(std::round(static_cast<float>(samples[i * channels]) * factor));
    int16_t& stored = buffer[static_cast<size_t>(i)];
    // Each push adds from the start of the buffer. 30000 and then 10000 give 32767, not an
    // overflow.
    stored = SaturateToInt16(stored + scaled);
  }
  return 0;
}

}  // namespace OrvanRTC
