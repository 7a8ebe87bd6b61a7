// Sends recorded speech through the encoder and keeps what training and judging need of it.
#ifndef TOOLS_TRAIN_SILK_TABLES_SPEECH_RUN_H_
#define TOOLS_TRAIN_SILK_TABLES_SPEECH_RUN_H_

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "modules/audio_coding/codecs/silk/silk_encoder_state.h"
#include "modules/audio_coding/codecs/silk/training_report.h"

namespace OrvanRTC {

using Speech = std::vector<int16_t>;

// All recordings of the languages, in pieces of one minute.
std::vector<Speech> LoadMinutes(const std::vector<std::string>& languages);

struct RunSettings {
  int fs_kHz;
  int bit_rate;
};

// Encodes one minute. on_frame(state, bytes) follows each frame; the state then holds the coded
// frame at the start of its analysis buffer and what the decoder will make of it in nsq.output.
void EncodeMinute(const SilkTables& tables, const Speech& speech, RunSettings settings,
                  SilkTrainingListener* listener,
                  const std::function<void(const SilkEncoderState&, int)>& on_frame);

}  // namespace OrvanRTC

#endif  // TOOLS_TRAIN_SILK_TABLES_SPEECH_RUN_H_
