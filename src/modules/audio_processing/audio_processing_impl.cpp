// Making the module and its settings; the signal paths are in audio_processing_streams.cpp.
#include "modules/audio_processing/audio_processing_impl.h"

#include <algorithm>

#include "modules/audio_processing/debug_dumps.h"

namespace OrvanRTC {
namespace {

constexpr int32_t kHighestProcessedRate = 32000;
constexpr int32_t kStartupMinMicLevel = 240;
constexpr int32_t kMaxStreamDelayMs = 500;
constexpr int32_t kClickDetectionRate = 16000;
constexpr float kRenderCompressionRatio = 8;
constexpr DebugDump kDumps[] = {DebugDump::kFarIn, DebugDump::kNearIn, DebugDump::kNearOut};

}  // namespace

AudioProcessing* AudioProcessing::Create(int32_t id, AudioFileWriterFactory writer_factory) {
  auto module = std::make_unique<AudioProcessingImpl>(id, std::move(writer_factory));
  return module->Initialize() == kApmNoError ? module.release() : nullptr;
}

AudioProcessingImpl::AudioProcessingImpl(int32_t id, AudioFileWriterFactory writer_factory)
    : id_(id),
      echo_cancellation_(CreateEchoCancellation(&context_)),
      echo_control_mobile_(CreateEchoControlMobile(&context_)),
      gain_control_(CreateGainControl(&context_)),
      high_pass_filter_(CreateHighPassFilter(&context_)),
      level_estimator_(CreateLevelEstimator(&context_)),
      upper_band_noise_(CreateNoiseSuppression(&context_)),
      noise_suppression_(CreateNoiseSuppression(&context_)),
      voice_detection_(CreateVoiceDetection(&context_)),
      separation_(CreateBlindSourceSeparation(&context_)),
      music_detection_(CreateMusicDetection(&context_)),
      exception_detection_(CreateExceptionDetection(&context_)),
      components_{echo_cancellation_.get(), echo_control_mobile_.get(), gain_control_.get(),
                  high_pass_filter_.get(),  level_estimator_.get(),     upper_band_noise_.get(),
                  noise_suppression_.get(), voice_detection_.get(),     separation_.get(),
                  music_detection_.get(),   exception_detection_.get()},
      gain_control_wrapper_(CreateGainControlWrapper(gain_control_.get())),
      recordings_(std::move(writer_factory)) {
  context_.echo_cancellation = echo_cancellation_.get();
  context_.echo_control_mobile = echo_control_mobile_.get();
  context_.blind_source_separation = separation_.get();
}

AudioProcessingImpl::~AudioProcessingImpl() {
  std::lock_guard guard(*context_.lock);
  if (context_.debug_recording) StopDebugRecording();
  for (ProcessingComponent* component : components_) component->Destroy();
}

int32_t AudioProcessingImpl::ChangeId(int32_t id) {
  std::lock_guard guard(*context_.lock);
  id_ = id;
  return kApmNoError;
}

// --- Format --------------------------------------------------------------------------------------

int32_t AudioProcessingImpl::Initialize() {
  std::lock_guard guard(*context_.lock);
  return InitializeLocked();
}

int32_t AudioProcessingImpl::InitializeLocked() {
  const int32_t samples_per_channel = context_.sample_rate_hz / 100;
  render_audio_ = std::make_unique<AudioBuffer>(context_.num_reverse_channels, samples_per_channel);
  capture_audio_ = std::make_unique<AudioBuffer>(context_.num_input_channels, samples_per_channel);
  context_.was_stream_delay_set = false;

  // One component that cannot work in this format must not leave the others in the old one.
  int32_t first_error = kApmNoError;
  for (ProcessingComponent* component : components_) {
    const int32_t error = component->Initialize();
    if (first_error == kApmNoError) first_error = error;
  }

  if (!adaptive_gain_manager_) {
    adaptive_gain_manager_ = CreateAdaptiveGainManager(
        gain_control_.get(), gain_control_wrapper_.get(), kStartupMinMicLevel);
  }
  if (adaptive_gain_manager_) {
    adaptive_gain_manager_->Initialize();
    adaptive_gain_manager_->SetCaptureMuted(is_capture_muted_);
  }
  MakeLaterStages();
  if (transient_suppressor_) {
    transient_suppressor_->Initialize(context_.sample_rate_hz, kClickDetectionRate,
                                      context_.num_output_channels);
  }
  return first_error;
}

// They start switched on; afterwards the host's switch stands.
void AudioProcessingImpl::MakeLaterStages() {
  if (!transient_suppressor_) {
    transient_suppressor_ = CreateTransientSuppressor(&context_);
    if (transient_suppressor_) transient_suppressor_->set_enabled(true);
  }
  if (!gain_component_) gain_component_ = std::make_unique<GainComponent>(&context_);
}

int32_t AudioProcessingImpl::set_sample_rate_hz(int32_t rate) {
  std::lock_guard guard(*context_.lock);
  if (rate == sample_rate_hz_) return kApmNoError;
  if (rate != 8000 && rate != 16000 && rate != 32000 && rate != 48000) return kApmBadParameterError;
  sample_rate_hz_ = rate;
  // At 48000 Hz nothing is processed. What is switched on meanwhile must find a rate it knows.
  context_.sample_rate_hz = std::min(rate, kHighestProcessedRate);
  context_.split_sample_rate_hz = std::min(rate, 16000);
  return rate > kHighestProcessedRate ? kApmNoError : InitializeLocked();
}

int32_t AudioProcessingImpl::set_num_channels(int32_t input, int32_t output) {
  std::lock_guard guard(*context_.lock);
  if (input == context_.num_input_channels && output == context_.num_output_channels) {
    return kApmNoError;
  }
  if (output < 1 || input > 2 || output > input) return kApmBadParameterError;
  context_.num_input_channels = input;
  context_.num_output_channels = output;
  return InitializeLocked();
}

int32_t AudioProcessingImpl::set_num_reverse_channels(int32_t channels) {
  std::lock_guard guard(*context_.lock);
  if (channels == context_.num_reverse_channels) return kApmNoError;
  if (channels != 1 && channels != 2) return kApmBadParameterError;
  context_.num_reverse_channels = channels;
  return InitializeLocked();
}

int32_t AudioProcessingImpl::num_input_channels() const {
  std::lock_guard guard(*context_.lock);
  return context_.num_input_channels;
}

int32_t AudioProcessingImpl::num_output_channels() const {
  std::lock_guard guard(*context_.lock);
  return context_.num_output_channels;
}

int32_t AudioProcessingImpl::num_reverse_channels() const {
  std::lock_guard guard(*context_.lock);
  return context_.num_reverse_channels;
}

// --- Stages --------------------------------------------------------------------------------------

int32_t AudioProcessingImpl::set_capture_muted(bool muted) {
  std::lock_guard guard(*context_.lock);
  is_capture_muted_ = muted;
  if (adaptive_gain_manager_) adaptive_gain_manager_->SetCaptureMuted(muted);
  return kApmNoError;
}

void AudioProcessingImpl::set_magic_id_and_routing(int32_t magic_id, int32_t routing) {
  magic_id_ = magic_id;
  context_.routing = routing;
}

int32_t AudioProcessingImpl::set_render_compression(bool enable) {
  std::lock_guard guard(*context_.lock);
  compresses_render_ = enable;
  if (enable) gain_control_->set_render_compression_ratio(kRenderCompressionRatio);
  return kApmNoError;
}

int32_t AudioProcessingImpl::set_transient_suppression(bool enable) {
  std::lock_guard guard(*context_.lock);
  if (transient_suppressor_) transient_suppressor_->set_enabled(enable);
  gain_component_->set_enabled(enable);
  return kApmNoError;
}

bool AudioProcessingImpl::transient_suppression_enabled() const {
  std::lock_guard guard(*context_.lock);
  return transient_suppressor_ && transient_suppressor_->is_enabled();
}

GainControl* AudioProcessingImpl::gain_control() {
  if (gain_control_wrapper_) return gain_control_wrapper_.get();
  return gain_control_.get();
}

int32_t AudioProcessingImpl::loudness(int32_t index) {
  if (index < 0 || index >= kLoudnessSize) return 0;
  if (index == kPlayout) {
    std::lock_guard<std::mutex> guard(playout_meter_lock_);
    return loudness_[index].TakeLevel();
  }
  std::lock_guard guard(*context_.lock);
  return loudness_[index].TakeLevel();
}

// --- Delay ---------------------------------------------------------------------------------------

int32_t AudioProcessingImpl::set_stream_delay_ms(int32_t delay_ms) {
  const int64_t sum = int64_t{delay_ms} + context_.delay_offset_ms;
  const int64_t delay = std::clamp<int64_t>(sum, 0, kMaxStreamDelayMs);
  context_.stream_delay_ms = static_cast<int32_t>(delay);
  context_.was_stream_delay_set = true;
  return delay == sum ? kApmNoError : kApmBadStreamParameterWarning;
}

int32_t AudioProcessingImpl::set_delay_offset_ms(int32_t offset_ms) {
  context_.delay_offset_ms = offset_ms;
  return kApmNoError;
}

int32_t AudioProcessingImpl::set_render_capture_balance(int32_t balance) {
  render_capture_balance_ = balance;
  return kApmNoError;
}

// --- Recordings, dumps and injection -------------------------------------------------------------

int32_t AudioProcessingImpl::StartDebugRecording(const char* name) {
  if (name == nullptr) return kApmNullPointerError;
  std::lock_guard guard(*context_.lock);
  StopDebugRecording();
  if (!std::all_of(std::begin(kDumps), std::end(kDumps), OpenDebugDump)) {
    StopDebugRecording();
    return kApmUnspecifiedError;
  }
  context_.debug_recording = true;
  return kApmNoError;
}

int32_t AudioProcessingImpl::StopDebugRecording() {
  std::lock_guard guard(*context_.lock);
  context_.debug_recording = false;
  bool all_whole = true;
  for (DebugDump dump : kDumps) all_whole &= CloseDebugDump(dump);
  return all_whole ? kApmNoError : kApmUnspecifiedError;
}

int32_t AudioProcessingImpl::StartCallRecording(const char* path) {
  return recordings_.Start(Recordings::kCall, path);
}
int32_t AudioProcessingImpl::StartNearEndRecording(const char* path) {
  return recordings_.Start(Recordings::kNearEnd, path);
}
int32_t AudioProcessingImpl::StartFarEndRecording(const char* path) {
  return recordings_.Start(Recordings::kFarEnd, path);
}

int32_t AudioProcessingImpl::StopCallRecording() { return recordings_.Stop(Recordings::kCall); }
int32_t AudioProcessingImpl::StopNearEndRecording() {
  return recordings_.Stop(Recordings::kNearEnd);
}
int32_t AudioProcessingImpl::StopFarEndRecording() { return recordings_.Stop(Recordings::kFarEnd); }

int32_t AudioProcessingImpl::PushNearEndTap(const int16_t* samples, int32_t samples_per_channel) {
  return recordings_.Push(Recordings::kNear, samples, samples_per_channel);
}

int32_t AudioProcessingImpl::PushFarEndTap(const int16_t* samples, int32_t samples_per_channel) {
  const int32_t taken = recordings_.Push(Recordings::kFar, samples, samples_per_channel);
  if (recordings_.IsCaptureStill()) recordings_.Write();
  return taken;
}

int32_t AudioProcessingImpl::InjectCaptureAudio(const int16_t* samples, int32_t count,
                                                int32_t sample_rate_hz, int32_t mode) {
  std::lock_guard guard(*context_.lock);
  return injection_.Push(samples, count, sample_rate_hz, mode);
}

}  // namespace OrvanRTC
