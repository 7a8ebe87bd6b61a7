// Cleans captured audio, one 10 ms frame at a time, with the played audio as echo reference; also
// measures levels, records calls and mixes other audio into the capture.
#ifndef MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_H_
#define MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_H_

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

#include "system_wrappers/module.h"

namespace OrvanRTC {

class AudioFrame;
class BlindSourceSeparation;
class EchoCancellation;
class EchoControlMobile;
class ExceptionDetection;
class GainControl;
class HighPassFilter;
class LevelEstimator;
class MusicDetection;
class NoiseSuppression;
class VoiceDetection;
struct AecCore;

// Results of the module and its components.
enum AudioProcessingError : int32_t {
  kApmNoError = 0,
  kApmUnspecifiedError = -1,
  kApmCreationFailedError = -2,
  kApmUnsupportedFunctionError = -4,
  kApmNullPointerError = -5,
  kApmBadParameterError = -6,
  kApmBadSampleRateError = -7,
  kApmBadDataLengthError = -8,
  kApmBadNumberChannelsError = -9,
  kApmStreamParameterNotSetError = -11,
  kApmNotEnabledError = -12,
  kApmBadStreamParameterWarning = -13,  // clamped; the block is processed all the same
  kApmNoHandleError = -14,
};

// Takes 16-bit samples in 10 ms blocks; implemented with the sound files of the engine.
class AudioFileWriter {
 public:
  virtual ~AudioFileWriter() = default;
  virtual bool Open(const char* path, int32_t sample_rate_hz, int32_t channels) = 0;
  virtual int32_t Write(const int16_t* block) = 0;  // all channels of 10 ms
  virtual bool Close() = 0;  // false when the file is not whole
  virtual void SetChannels(int32_t channels) = 0;
  virtual void SetSampleRate(int32_t rate) = 0;
  virtual void SetSamplesPer10Ms(int32_t samples) = 0;  // all channels
  // Only coded files have a bit rate, and the payload of the last block.
  virtual void SetBitRate(int32_t bits_per_second) = 0;
  virtual const uint8_t* EncodedData() const = 0;
  virtual int32_t EncodedLength() const = 0;
};

enum class RecordingFormat { kWav, kAac };
using AudioFileWriterFactory = std::function<std::unique_ptr<AudioFileWriter>(RecordingFormat)>;

class AudioProcessing : public Module {
 public:
  // Without a factory nothing can be recorded. Null when a component cannot be made.
  static AudioProcessing* Create(int32_t id, AudioFileWriterFactory writer_factory = nullptr);

  virtual int32_t Initialize() = 0;
  struct Options {};
  virtual void ApplyOptions(const Options& options) = 0;
  // 8000, 16000, 32000 or 48000; at 48000 frames pass through untouched.
  virtual int32_t set_sample_rate_hz(int32_t rate) = 0;
  virtual int32_t sample_rate_hz() const = 0;
  virtual int32_t set_num_channels(int32_t input, int32_t output) = 0;
  virtual int32_t num_input_channels() const = 0;
  virtual int32_t num_output_channels() const = 0;
  virtual int32_t set_num_reverse_channels(int32_t channels) = 0;
  virtual int32_t num_reverse_channels() const = 0;
  virtual int32_t set_capture_muted(bool muted) = 0;
  virtual void set_magic_id_and_routing(int32_t magic_id, int32_t routing) = 0;
  virtual int32_t magic_id() const = 0;
  virtual int32_t routing() const = 0;
  virtual void set_use_adaptive_gain(bool use) = 0;

  virtual int32_t ProcessStream(AudioFrame* frame) = 0;         // capture, in place
  virtual int32_t AnalyzeReverseStream(AudioFrame* frame) = 0;  // playout
  virtual void FeedRenderLoudness(const AudioFrame* frame) = 0;
  virtual int32_t ApplyRenderGain(AudioFrame* frame) = 0;  // playout, in place
  virtual int32_t render_capture_balance() const = 0;
  virtual int32_t set_render_capture_balance(int32_t balance) = 0;
  virtual int32_t PushNearEndTap(const int16_t* samples, int32_t samples_per_channel) = 0;
  virtual int32_t PushFarEndTap(const int16_t* samples, int32_t samples_per_channel) = 0;
  // Mono audio that is heard on the other side; mode 0 replaces the capture, 1 adds to it.
  virtual int32_t InjectCaptureAudio(const int16_t* samples, int32_t count, int32_t sample_rate_hz,
                                     int32_t mode) = 0;
  virtual bool is_call_recording() const = 0;
  virtual bool is_near_end_recording() const = 0;
  virtual bool is_far_end_recording() const = 0;

  // From playing a sample to recording its echo, as the devices state it.
  virtual int32_t set_stream_delay_ms(int32_t delay_ms) = 0;
  virtual int32_t stream_delay_ms() const = 0;
  virtual int32_t set_delay_offset_ms(int32_t offset_ms) = 0;
  virtual int32_t delay_offset_ms() const = 0;

  virtual int32_t StartDebugRecording(const char* name) = 0;
  virtual int32_t StopDebugRecording() = 0;
  virtual int32_t StartCallRecording(const char* path) = 0;
  virtual int32_t StopCallRecording() = 0;
  virtual int32_t StartNearEndRecording(const char* path) = 0;
  virtual int32_t StopNearEndRecording() = 0;
  virtual int32_t StartFarEndRecording(const char* path) = 0;
  virtual int32_t StopFarEndRecording() = 0;
  virtual int32_t set_render_compression(bool enable) = 0;
  virtual int32_t set_transient_suppression(bool enable) = 0;
  virtual bool transient_suppression_enabled() const = 0;

  virtual EchoCancellation* echo_cancellation() = 0;
  virtual EchoControlMobile* echo_control_mobile() = 0;
  virtual GainControl* gain_control() = 0;
  virtual HighPassFilter* high_pass_filter() = 0;
  virtual LevelEstimator* level_estimator() = 0;
  virtual NoiseSuppression* upper_band_noise_suppression() = 0;
  virtual NoiseSuppression* noise_suppression() = 0;
  virtual VoiceDetection* voice_detection() = 0;
  virtual BlindSourceSeparation* blind_source_separation() = 0;
  virtual MusicDetection* music_detection() = 0;
  virtual ExceptionDetection* exception_detection() = 0;

  // 0 noise, 1 speech before and 2 after gain control, 3 playout; 0..127, and measures anew.
  virtual int32_t loudness(int32_t index) = 0;
};

// Setters of a component answer 0 or an AudioProcessingError.

class EchoCancellation {
 public:
  struct Statistic {
    int32_t instant, average, maximum, minimum;
  };
  struct Metrics {
    Statistic residual_echo_return_loss;
    Statistic echo_return_loss;
    Statistic echo_return_loss_enhancement;
    Statistic a_nlp;
  };

  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t enable_drift_compensation(bool enable) = 0;
  virtual bool is_drift_compensation_enabled() const = 0;
  virtual int32_t set_device_sample_rate_hz(int32_t rate) = 0;
  virtual int32_t device_sample_rate_hz() const = 0;
  virtual int32_t set_stream_drift_samples(int32_t drift) = 0;
  virtual int32_t stream_drift_samples() const = 0;
  virtual int32_t enable_nlp(bool enable) = 0;
  virtual bool is_nlp_enabled() const = 0;
  virtual int32_t set_suppression_level(int32_t level) = 0;  // 0..2
  virtual int32_t suppression_level() const = 0;
  virtual int32_t stream_has_echo() const = 0;
  virtual int32_t stream_far_end_only() const = 0;
  virtual int32_t stream_has_output_activity() const = 0;
  virtual int32_t enable_metrics(bool enable) = 0;
  virtual bool are_metrics_enabled() const = 0;
  virtual int32_t extra_suppression_level() const = 0;
  virtual int32_t GetMetrics(Metrics* metrics) = 0;
  virtual int32_t enable_delay_logging(bool enable) = 0;
  virtual bool is_delay_logging_enabled() const = 0;
  virtual int32_t enable_auto_delay_offset(bool enable) = 0;
  virtual bool is_auto_delay_offset_enabled() const = 0;
  virtual int32_t effective_delay_offset_ms() const = 0;
  virtual int32_t set_magic_id(int32_t magic_id, int32_t hw_apm, int32_t delay_offset_ms) = 0;
  virtual int32_t GetDelayMetrics(int32_t* median, int32_t* std, float* fraction_poor_delays) = 0;
  virtual int32_t GetEchoQuality(int32_t* erl, int32_t* erle, int32_t* poor_delays,
                                 int32_t* delay_quality) = 0;
  virtual AecCore* aec_core() const = 0;

 protected:
  virtual ~EchoCancellation() = default;
};

class EchoControlMobile {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t set_routing_mode(int32_t mode) = 0;  // 0..4
  virtual int32_t enable_comfort_noise(bool enable) = 0;
  virtual bool is_comfort_noise_enabled() const = 0;
  virtual int32_t set_magic_id(int32_t magic_id) = 0;
  virtual int32_t status() const = 0;
  virtual int32_t extra_suppression_level() const = 0;
  virtual int32_t SetEchoPath(const void* echo_path, size_t size) = 0;  // 130 bytes
  virtual int32_t GetEchoPath(void* echo_path, size_t size) const = 0;

 protected:
  virtual ~EchoControlMobile() = default;
};

class GainControl {
 public:
  enum Mode { kAdaptiveAnalog = 1, kAdaptiveDigital = 2, kFixedDigital = 3 };

  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t set_stream_analog_level(int32_t level) = 0;
  virtual int32_t stream_analog_level() = 0;  // after a frame: the proposed microphone level
  virtual int32_t set_mode(int32_t mode) = 0;
  virtual int32_t mode() const = 0;
  virtual int32_t set_target_level_dbfs(int32_t level) = 0;  // 0..31, below full scale
  virtual int32_t target_level_dbfs() const = 0;
  virtual int32_t set_compression_gain_db(int32_t gain) = 0;  // 0..90
  virtual int32_t compression_gain_db() const = 0;
  virtual int32_t enable_limiter(bool enable) = 0;
  virtual bool is_limiter_enabled() const = 0;
  virtual int32_t set_analog_level_limits(int32_t minimum, int32_t maximum) = 0;
  virtual int32_t analog_level_minimum() const = 0;
  virtual int32_t analog_level_maximum() const = 0;
  virtual bool stream_is_saturated() const = 0;

 protected:
  virtual ~GainControl() = default;
};

class HighPassFilter {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;

 protected:
  virtual ~HighPassFilter() = default;
};

class LevelEstimator {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t RMS() = 0;  // 0..127, where 127 is full scale; measures anew
  virtual int32_t extra_level() = 0;
  virtual int32_t block_level() const = 0;  // of what is left; goes with every packet
  virtual int32_t set_boost(int32_t factor) = 0;

 protected:
  virtual ~LevelEstimator() = default;
};

class NoiseSuppression {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t set_level(int32_t level) = 0;  // 0..3
  virtual int32_t level() const = 0;
  virtual float speech_probability() const = 0;
  virtual const float* noise_estimate(int32_t* count) = 0;  // mean spectrum, owned by the component
  virtual int32_t snr_score() const = 0;                    // 0..255
  virtual int32_t noise_score() const = 0;  // of what is left; goes with every packet

 protected:
  virtual ~NoiseSuppression() = default;
};

class VoiceDetection {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual bool has_voice() const = 0;
  virtual int32_t set_has_voice(bool has_voice) = 0;       // stands for the next block
  virtual int32_t set_likelihood(int32_t likelihood) = 0;  // 0..3
  virtual int32_t likelihood() const = 0;
  virtual int32_t set_frame_size_ms(int32_t size) = 0;  // 10
  virtual int32_t frame_size_ms() const = 0;

 protected:
  virtual ~VoiceDetection() = default;
};

class BlindSourceSeparation {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t set_level(int32_t level) = 0;
  virtual int32_t level() const = 0;
  virtual bool target_absent() const = 0;
  virtual int32_t set_target_angle(float degrees) = 0;            // 0..180
  virtual int32_t set_microphone_spacing(float centimetres) = 0;  // above 3, up to 30
  virtual int32_t set_doa_tracking(bool enable) = 0;

 protected:
  virtual ~BlindSourceSeparation() = default;
};

class MusicDetection {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual float music_probability() const = 0;

 protected:
  virtual ~MusicDetection() = default;
};

// Catches a feedback loop that starts to howl.
class ExceptionDetection {
 public:
  virtual int32_t Enable(bool enable) = 0;
  virtual bool is_enabled() const = 0;
  virtual int32_t set_device_sample_rate_hz(int32_t rate) = 0;
  virtual int32_t device_sample_rate_hz() const = 0;
  virtual int32_t set_metrics_status(bool enable) = 0;
  virtual bool metrics_status() const = 0;
  virtual int32_t set_delay_logging_status(bool enable) = 0;
  virtual bool delay_logging_status() const = 0;
  virtual int32_t set_detection_mode(int32_t value, int32_t mode) = 0;
  virtual int32_t loudness_overlap_percent() const = 0;
  virtual int32_t GetDelayMetrics(int32_t* median, int32_t* std, float* third) = 0;
  virtual int32_t enable_howling_control(bool enable) = 0;
  virtual int32_t howling_state() = 0;  // 1024 while active, plus the frames damped since
  virtual bool howling_event(float* peak_frequency_hz) = 0;
  virtual int32_t add_history_flag(int32_t flag) = 0;
  virtual bool tone_detected() const = 0;
  virtual void* core_handle() const = 0;

 protected:
  virtual ~ExceptionDetection() = default;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AUDIO_PROCESSING_H_
