// The way of a captured block through the components, and that of a played one.
#include "common_audio/audio_frame.h"
#include "engine_profile/engine_profile.h"
#include "modules/audio_processing/audio_processing_impl.h"
#include "modules/audio_processing/debug_dumps.h"
#include "modules/audio_processing/render_gain.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kSplitRate = 32000;         // processed in two bands
constexpr int32_t kUnprocessedRate = 48000;   // passes through
constexpr float kSpeechProbability = 0.1f;    // from here on a block counts as speech
constexpr int32_t kPlainApplicationMode = 1;  // without the later stages

}  // namespace

int32_t AudioProcessingImpl::CheckFormat(const AudioFrame& frame, int32_t num_channels) const {
  if (frame.sample_rate_hz_ != sample_rate_hz_) return kApmBadSampleRateError;
  if (frame.num_channels_ != num_channels) return kApmBadNumberChannelsError;
  // A block lasts 10 ms: at 32000 Hz a frame must hold 320 samples in each channel.
  if (frame.samples_per_channel_ != sample_rate_hz_ / 100) return kApmBadDataLengthError;
  return kApmNoError;
}

// Level estimator and voice detection only read; without others the frame keeps its samples.
bool AudioProcessingImpl::IsDataProcessed() const {
  for (const ProcessingComponent* component : components_) {
    const bool only_measures =
        component == level_estimator_.get() || component == voice_detection_.get();
    // One enabled component that may change samples is enough. ProcessCapture uses the answer to
    // decide on merging the bands and on what it tells InterleaveTo.
    if (component->is_component_enabled() && !only_measures) return true;
  }
  return false;
}

int32_t AudioProcessingImpl::ProcessStream(AudioFrame* frame) {
  if (frame == nullptr) return kApmNullPointerError;
  const int32_t result = ProcessCapture(frame);
  // Files are written without the lock, for which the playout may be waiting.
  if (recordings_.IsAnyRunning()) recordings_.Write();
  return result;
}

// Takes the lock for the whole block, so playout that arrives meanwhile is parked by
// AnalyzeReverseStream. An error from a component returns before InterleaveTo: the processed
// samples are not written back, nothing is injected, and the balance has already been counted.
int32_t AudioProcessingImpl::ProcessCapture(AudioFrame* frame) {
  std::lock_guard guard(*context_.lock);
  // Playout parked while the lock was taken goes first, so that the echo components know it before
  // they see this capture block.
  AnalyzeWaitingPlayout();
  const int32_t format_error = CheckFormat(*frame, context_.num_input_channels);
  if (format_error != kApmNoError) return format_error;
  // One down for a captured block, one up for a played one in AnalyzePlayed, so equal numbers of
  // both leave the balance where it was. Blocks of a wrong format have returned before this.
  --render_capture_balance_;
  // At this rate no component runs. The block is only recorded and mixed into, and the recording
  // comes first so that it lacks the injected sound.
  if (sample_rate_hz_ == kUnprocessedRate) {
    TapUnprocessed(*frame);
    injection_.MixInto(frame);
    return kApmNoError;
  }

  AudioBuffer* audio = capture_audio_.get();
  const bool mixes_down = context_.num_output_channels < context_.num_input_channels;
  const bool adaptive_gain = use_adaptive_gain_ && adaptive_gain_manager_;
  if (adaptive_gain) {
    // The manager sees the frame as captured, with its channels interleaved and before any mixing
    // down. Its other half, Process, follows in RunComponents on the lower band.
    adaptive_gain_manager_->AnalyzePreProcess(frame->data_, frame->num_channels_,
                                              frame->samples_per_channel_);
  }
  audio->DeinterleaveFrom(frame);
  if (mixes_down) audio->MixToMono();
  if (context_.debug_recording) {
    WriteDebugDump(DebugDump::kNearIn, audio->data(0), audio->samples_per_channel());
  }

  const bool is_processed = IsDataProcessed();
  const bool is_split = context_.sample_rate_hz == kSplitRate;
  if (is_split) audio->SplitIntoBands();
  const int32_t error = RunComponents(audio, adaptive_gain);
  if (error != kApmNoError) return error;
  // Must come before the later stages and the level estimator, which follow the work on the bands.
  // It is skipped when only measuring components were enabled.
  if (is_split && is_processed) audio->MergeBands();
  RunLaterStages(audio);
  // Called here and not in RunComponents, so that it measures the level after gain control and the
  // later stages.
  const int32_t level_error = level_estimator_->ProcessCaptureAudio(audio);
  if (level_error != kApmNoError) return level_error;

  if (context_.debug_recording) {
    WriteDebugDump(DebugDump::kNearOut, audio->data(0), audio->samples_per_channel());
  }
  if (recordings_.IsAnyRunning()) {
    recordings_.Push(Recordings::kNear, audio->data(0), audio->samples_per_channel());
  }
  // Set before the samples are written back, because mixing down may have left fewer channels than
  // the frame came with.
  frame->num_channels_ = audio->num_channels();
  audio->InterleaveTo(frame, mixes_down || is_processed);
  // The delay holds for one block and has to be reported again before the next.
  context_.was_stream_delay_set = false;
  // Mixed in last, so neither the components nor the dumps and recordings above contain the
  // injected sound.
  injection_.MixInto(frame);
  return kApmNoError;
}

void AudioProcessingImpl::TapUnprocessed(const AudioFrame& frame) {
  if (!recordings_.IsAnyRunning()) return;
  // Room for 480 samples. This relies on CheckFormat, which has already made sure that a 48000 Hz
  // frame has exactly that many in each channel.
  int16_t left[kUnprocessedRate / 100];
  for (int32_t i = 0; i < frame.samples_per_channel_; ++i) {
    // Samples are interleaved, so stepping by the number of channels picks the first one: 0, 2, 4
    // and so on for stereo.
    left[i] = frame.data_[i * frame.num_channels_];
  }
  recordings_.Push(Recordings::kNear, left, frame.samples_per_channel_);
}

// Runs under the lock held by ProcessCapture. The components work on the same buffer one after
// another, so each gets what the earlier ones left, and the first error ends the chain for this
// block.
int32_t AudioProcessingImpl::RunComponents(AudioBuffer* audio, bool adaptive_gain) {
  const int32_t band_samples = audio->samples_per_split_channel();
  const bool has_upper_band = audio->high_band(0) != nullptr;

  int32_t error = high_pass_filter_->ProcessCaptureAudio(audio);
  // Gain control has two turns: here it looks at the input before echo and noise are reduced, and
  // further down it processes the result.
  if (error == kApmNoError) error = gain_control_->AnalyzeCaptureAudio(audio);
  if (error == kApmNoError && has_upper_band) error = upper_band_noise_->ProcessUpperBand(audio);
  if (error == kApmNoError) error = echo_cancellation_->ProcessCaptureAudio(audio);
  if (error != kApmNoError) return error;
  // The copy has to be made before the next three components change the lower band.
  if (echo_control_mobile_->is_enabled() && noise_suppression_->is_enabled()) {
    audio->CopyLowPassToReference();  // the voice with its noise, which no component asks for yet
  }
  error = echo_control_mobile_->ProcessCaptureAudio(audio);
  if (error == kApmNoError) error = separation_->ProcessCaptureAudio(audio);
  if (error == kApmNoError) error = noise_suppression_->ProcessCaptureAudio(audio);
  if (error != kApmNoError) return error;
  int32_t bins = 0;
  // Read after the suppressor has run, so the estimate includes this block.
  const float* noise = noise_suppression_->noise_estimate(&bins);
  loudness_[kNoise].AddSpectrum(noise, bins);

  error = voice_detection_->ProcessCaptureAudio(audio);
  if (error != kApmNoError) return error;
  float voice_probability = 0;
  if (adaptive_gain) {
    // The last argument is the sample rate of the band: 160 samples in 10 ms make 16000.
    adaptive_gain_manager_->Process(audio->low_band(0), band_samples, band_samples * 100);
    voice_probability = adaptive_gain_manager_->voice_probability();
  }
  // Without adaptive gain there is no probability to go by, and every block counts as speech.
  const bool is_speech = !adaptive_gain || voice_probability > kSpeechProbability;
  if (is_speech) loudness_[kSpeechIn].AddBlock(audio->low_band(0), band_samples);
  error = gain_control_->ProcessCaptureAudio(audio);
  if (error != kApmNoError) return error;
  // The same condition as before gain control, so both meters cover the same blocks and can be
  // compared to see what the gain did.
  if (is_speech) loudness_[kSpeechOut].AddBlock(audio->low_band(0), band_samples);
  return exception_detection_->ProcessCaptureAudio(audio, voice_probability);
}

// They look at the speaker phone only: clicks of the keyboard, and noise between the words.
void AudioProcessingImpl::RunLaterStages(AudioBuffer* audio) {
  if (ProfileIsZuapp() || ProfileApplicationMode() == kPlainApplicationMode) return;
  // Without a manager the block is taken for certain speech.
  const float voice_probability =
      adaptive_gain_manager_ ? adaptive_gain_manager_->voice_probability() : 1;
  const bool cancels_echo = echo_cancellation_->is_enabled();
  if (transient_suppressor_) {
    transient_suppressor_->Process(audio, voice_probability, cancels_echo,
                                   echo_cancellation_->stream_far_end_only() > 0);
  }
  gain_component_->Process(audio, voice_probability, cancels_echo,
                           echo_cancellation_->stream_has_output_activity() > 0);
}

int32_t AudioProcessingImpl::AnalyzeReverseStream(AudioFrame* frame) {
  if (frame == nullptr) return kApmNullPointerError;
  // The playout thread should not wait while a capture block is processed. If the lock is taken,
  // the block is parked and success is reported at once; its format is checked only when it is
  // analysed. Only when it cannot be parked does the call wait.
  std::unique_lock guard(*context_.lock, std::defer_lock);
  if (!guard.try_lock()) {
    // Compression changes what is played, so that sound has to wait.
    if (!compresses_render_ && waiting_playout_.Put(*frame)) return kApmNoError;
    guard.lock();
  }
  // Parked blocks are older than this one and have to be analysed before it to keep the order of
  // playing.
  AnalyzeWaitingPlayout();
  return AnalyzePlayed(frame);
}

// Call with the lock held, since waiting_block_ is shared by both callers. Errors of parked blocks
// are dropped, as their caller has long returned.
void AudioProcessingImpl::AnalyzeWaitingPlayout() {
  while (waiting_playout_.Take(&waiting_block_)) AnalyzePlayed(&waiting_block_);
}

int32_t AudioProcessingImpl::AnalyzePlayed(AudioFrame* frame) {
  if (sample_rate_hz_ == kUnprocessedRate) {
    ++render_capture_balance_;
    return kApmNoError;
  }
  const int32_t format_error = CheckFormat(*frame, context_.num_reverse_channels);
  if (format_error != kApmNoError) return format_error;
  // Counted after the format check, as in ProcessCapture, so that rejected blocks move the balance
  // on neither side.
  ++render_capture_balance_;

  AudioBuffer* audio = render_audio_.get();
  audio->DeinterleaveFrom(frame);
  // Comes before the dump and the echo components, so that they work with the compressed sound.
  if (compresses_render_) gain_control_->CompressRenderAudio(audio);
  if (context_.debug_recording) {
    WriteDebugDump(DebugDump::kFarIn, audio->data(0), audio->samples_per_channel());
  }
  if (context_.sample_rate_hz == kSplitRate) audio->SplitIntoBands();

  int32_t error = echo_cancellation_->ProcessRenderAudio(audio);
  if (error == kApmNoError) error = echo_control_mobile_->ProcessRenderAudio(audio);
  if (error == kApmNoError) error = gain_control_->ProcessRenderAudio(audio);
  if (error == kApmNoError) error = exception_detection_->ProcessRenderAudio(audio);
  return error;
}

void AudioProcessingImpl::FeedRenderLoudness(const AudioFrame* frame) {
  // A lock of its own, so that metering the playout does not wait for a capture block in progress.
  std::lock_guard<std::mutex> guard(playout_meter_lock_);
  loudness_[kPlayout].AddBlock(frame->data_, frame->samples_per_channel_);
}

// Only mono is scaled; frames with more channels pass as they are and still report success.
int32_t AudioProcessingImpl::ApplyRenderGain(AudioFrame* frame) {
  if (frame->num_channels_ != 1) return kApmNoError;
  const float gain = RenderGain(magic_id_, context_.routing);
  if (gain != 1) ScaleSamplesWithClip(frame->data_, frame->samples_per_channel_, gain);
  return kApmNoError;
}

}  // namespace OrvanRTC
