/*
 * Turns recorded speech into training material by running the codec's own encoder analysis over
 * it. Recordings are loaded and brought to 8 kHz, then a fresh encoder core walks through each one
 * frame by frame, and a callback picks what is wanted from the analysis. Jobs work on whole
 * recordings and write to slots of their own, so results keep the order of the recordings. LSP
 * frames stay grouped by recording because their order matters; voiced frames end up in one flat
 * list.
 */
#include "tools/train_hvxc_tables/speech_analysis.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "common_audio/resampler/push_resampler.h"
#include "modules/audio_coding/codecs/hvxc/encoder_core.h"
#include "modules/audio_coding/codecs/hvxc/hvxc.h"
#include "modules/audio_coding/codecs/hvxc/lsp_quantizer.h"
#include "tools/parallel.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

// Works in blocks of 10 ms. Halving the block length fits a 16 kHz source: 160 samples in, 80 out.
// Samples after the last whole block are dropped.
Recording ToNarrowBand(const std::vector<int16_t>& speech) {
  constexpr int kBlock = kRecordedSpeechRateHz / 100;
  // One resampler serves all blocks of a recording, so its filter state carries over from block to
  // block.
  PushResampler resampler;
  resampler.InitializeIfNeeded(kRecordedSpeechRateHz, 8000, 1);
  const size_t blocks = speech.size() / kBlock;
  Recording narrow(blocks * kBlock / 2);
  for (size_t i = 0; i < blocks; ++i) {
    resampler.Resample(&speech[i * kBlock], kBlock, &narrow[i * kBlock / 2], kBlock / 2);
  }
  return narrow;
}

// Calls on_frame(core, analysis) for each frame of a recording.
template <typename OnFrame>
void Analyse(const HvxcTables& tables, const Recording& recording, const OnFrame& on_frame) {
  // The core keeps state from frame to frame, so each recording gets its own.
  const auto core = std::make_unique<HvxcEncoderCore>();
  HvxcInit(tables, core.get());
  // An incomplete frame at the end is left out.
  for (size_t at = 0; at + kHvxcFrameSamples <= recording.size(); at += kHvxcFrameSamples) {
    HvxcFrameAnalysis analysis;
    HvxcFrameIndices indices;
    AnalyseFrame(&recording[at], true, core.get(), &analysis, &indices);
    on_frame(*core, analysis);
  }
}

// The frames of all recordings, one run a recording.
template <typename Frame>
std::vector<std::vector<Frame>> AnalyseAll(
    const HvxcTables& tables, const std::vector<Recording>& recordings,
    const std::function<void(const HvxcEncoderCore&, const HvxcFrameAnalysis&,
                             std::vector<Frame>*)>& add) {
  // Sized before the jobs start, so no job moves another's run.
  std::vector<std::vector<Frame>> runs(recordings.size());
  RunJobs(static_cast<int>(recordings.size()), [&](int i) {
    Analyse(tables, recordings[i],
            [&](const HvxcEncoderCore& core, const HvxcFrameAnalysis& analysis) {
              add(core, analysis, &runs[i]);
            });
  });
  return runs;
}

}  // namespace

std::vector<Recording> LoadRecordings(const std::vector<std::string>& languages) {
  std::vector<std::string> paths;
  for (const std::string& language : languages) {
    const std::vector<std::string> more = RecordingPaths(language);
    paths.insert(paths.end(), more.begin(), more.end());
  }
  std::vector<Recording> recordings(paths.size());
  RunJobs(static_cast<int>(paths.size()),
          [&](int i) { recordings[i] = ToNarrowBand(ReadRecording(paths[i])); });
  return recordings;
}

std::vector<LspRun> AnalyseLsps(const std::vector<Recording>& recordings) {
  return AnalyseAll<LspFrame>(
      kHvxcTables, recordings,
      [](const HvxcEncoderCore& core, const HvxcFrameAnalysis& analysis, LspRun* run) {
        // Equals an rms of 40.
        constexpr float kLoud = 1600;  // mean square
        LspFrame frame;
        // The encoder's values go up to half the sampling rate as 0.5; doubling gives the 0..1
        // scale that lsp_weights gets here and JudgeLsps halves again.
        for (int i = 0; i < kHvxcOrder; ++i) frame.lsf[i] = 2 * analysis.formants.lsf[i];
        lsp_weights(frame.lsf, frame.weights);
        const float* const samples = core.older.filtered + kHvxcCodedStart;
        float energy = 0;
        for (int i = 0; i < kHvxcFrameSamples; ++i) energy += samples[i] * samples[i];
        // Compares sums instead of means, which saves a division. Quiet frames are marked but
        // still pushed, since the quantizer's prediction has to run through them.
        frame.is_loud = energy > kLoud * kHvxcFrameSamples;
        run->push_back(frame);
      });
}

std::vector<VoicedFrame> AnalyseEnvelopes(const HvxcTables& tables,
                                          const std::vector<Recording>& recordings) {
  const auto runs = AnalyseAll<VoicedFrame>(
      tables, recordings,
      [](const HvxcEncoderCore&, const HvxcFrameAnalysis& analysis, std::vector<VoicedFrame>* run) {
        // Unvoiced frames have no harmonics to train on.
        if (analysis.vuv == 0) return;
        VoicedFrame frame;
        frame.pitch = analysis.pitch;
        // One more than the number of harmonics, because harmonic 1 is at index 1.
        std::copy_n(analysis.magnitudes, kHvxcEnhancedHarmonics + 1, frame.magnitudes);
        // The weights come first, as MeasureEnvelope takes them as input.
        envelope_weighting(analysis.formants.alpha, frame.bin_weights);
        MeasureEnvelope(analysis.magnitudes, frame.pitch, frame.bin_weights, &frame.envelope);
        run->push_back(frame);
      });
  std::vector<VoicedFrame> frames;
  for (const auto& run : runs) frames.insert(frames.end(), run.begin(), run.end());
  return frames;
}

}  // namespace OrvanRTC
