/*
 * Cuts recordings into pieces of one minute and sends a piece through the encoder in frames of 20
 * ms. EncodeMinute starts each piece with a fresh encoder state, so no piece depends on another.
 * While it runs, the encoder reports to silk_training_listener, and on_frame sees the state after
 * each frame.
 */
#include "tools/train_silk_tables/speech_run.h"

#include <algorithm>
#include <memory>

#include "modules/audio_coding/codecs/silk/silk_encoder.h"
#include "tools/parallel.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {

std::vector<Speech> LoadMinutes(const std::vector<std::string>& languages) {
  std::vector<std::string> paths;
  for (const std::string& language : languages) {
    const std::vector<std::string> more = RecordingPaths(language);
    paths.insert(paths.end(), more.begin(), more.end());
  }
  // Sized beforehand, so that each job writes only its own place and the order stays that of the
  // paths.
  std::vector<Speech> recordings(paths.size());
  RunJobs(static_cast<int>(paths.size()), [&](int i) { recordings[i] = ReadRecording(paths[i]); });

  constexpr size_t kMinute = 60 * kRecordedSpeechRateHz;
  std::vector<Speech> minutes(1);
  for (const Speech& recording : recordings) {
    for (size_t at = 0; at < recording.size();) {
      // A new piece is opened only when there is more to put in, so only the last can be short.
      // Without recordings the result is one empty piece.
      if (minutes.back().size() == kMinute) minutes.emplace_back();
      Speech& minute = minutes.back();
      const size_t taken = std::min(kMinute - minute.size(), recording.size() - at);
      minute.insert(minute.end(), recording.begin() + at, recording.begin() + at + taken);
      at += taken;
    }
  }
  return minutes;
}

void EncodeMinute(const SilkTables& tables, const Speech& speech, RunSettings settings,
                  SilkTrainingListener* listener,
                  const std::function<void(const SilkEncoderState&, int)>& on_frame) {
  constexpr int kFrame = kRecordedSpeechRateHz / 50;
  const auto state = std::make_unique<SilkEncoderState>();
  SilkEncoderControl control;
  SilkEnc_Init(state.get(), &control);
  state->tables = &tables;
  control.api_Hz = kRecordedSpeechRateHz;
  control.max_internal_Hz = 1000 * settings.fs_kHz;
  control.packet_size = kFrame;
  control.complexity = 2;

  silk_training_listener = listener;
  // What is left at the end and doesn't fill a frame is not encoded.
  for (size_t at = 0; at + kFrame <= speech.size(); at += kFrame) {
    // A rate too low for the sampling rate would lower that as well: neither the first rate nor the
    // sum of the missing bits may ask for it.
    control.bit_rate = at == 0 ? std::max(settings.bit_rate, 14000) : settings.bit_rate;
    state->rate_difference = 0;
    uint8_t payload[2 * kSilkMaxPayload];
    int32_t bytes = sizeof(payload);
    SilkEnc_Encode(state.get(), control, speech.data() + at, kFrame, payload, &bytes, nullptr);
    on_frame(*state, bytes);
  }
  // Later encoder runs must not report to a listener that may be gone by then.
  silk_training_listener = nullptr;
}

}  // namespace OrvanRTC
