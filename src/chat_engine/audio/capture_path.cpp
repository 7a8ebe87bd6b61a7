// Resampling, processing, reports and encoding of captured sound.
#include "chat_engine/audio/capture_path.h"

#include <algorithm>
#include <cstring>

#include "chat_engine/audio/output_mixer.h"
#include "chat_engine/audio/statistics_block.h"
#include "engine_profile/engine_profile.h"
#include "system_wrappers/log_message.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kMaxSamplesPerChannel = 960;  // 10 ms at 96 kHz
constexpr int32_t kHowling = 1024;               // state of the detector while it damps
constexpr int32_t kFullLevel = 127;
constexpr int32_t kCallsPerCheck = 600;
constexpr int32_t kCheckIntervalMs = 4000;

void LogFailure(int32_t result, const char* call, const char* argument, int64_t value) {
  if (result == 0) return;
  ENGINE_LOG(kLogWarning) << call << " failed: " << argument << "=" << value;
}

}  // namespace

uint32_t CapturePath::OnRecordedBlock(const int16_t* samples, uint32_t samples_per_channel,
                                      uint8_t channels, uint32_t sample_rate_hz, uint32_t delay_ms,
                                      int32_t clock_drift, uint32_t mic_level) {
  const int64_t start_ms = TickTime::NowMs();
  uint32_t new_mic_level = 0;
  if (ProfileUsesExternalAudioDevice()) {
    DescribeExternalBlock(samples_per_channel, channels, sample_rate_hz);
  } else if (!ProcessCapturedAudio(samples, samples_per_channel, channels, sample_rate_hz, delay_ms,
                                   clock_drift, mic_level, &new_mic_level)) {
    return 0;
  }
  test_file_.Mix(frame_.num_channels_, frame_.sample_rate_hz_, frame_.data_);

  const bool wanted = GetAudioFrameObserver().Call(true, [this](AudioFrameObserver& observer) {
    AudioFrameInfo info{
        0,           frame_.samples_per_channel_, 2, frame_.num_channels_, frame_.sample_rate_hz_,
        frame_.data_};
    return observer.OnRecordedFrame(info);
  });
  if (!wanted) {
    // Otherwise the listeners would take the pause for a delay.
    send_timestamp_ += static_cast<uint32_t>(frame_.samples_per_channel_);
    return new_mic_level;
  }
  EncodeAndSend();
  AddToStatistic(&ChatEngineStats::capture_time_ms,
                 static_cast<int32_t>(TickTime::NowMs() - start_ms));
  ++recorded_calls_;
  return new_mic_level;
}

// The external device is a clock only: what is sent is what the host's observer writes. It has one
// channel, so that the division changes nothing.
void CapturePath::DescribeExternalBlock(uint32_t samples_per_channel, uint8_t channels,
                                        uint32_t rate) {
  frame_.id_ = shared_.report().id();
  frame_.timestamp_ = 0xFFFFFFFF;
  frame_.samples_per_channel_ =
      static_cast<int32_t>(samples_per_channel / std::max<uint8_t>(channels, 1));
  frame_.num_channels_ = channels;
  frame_.sample_rate_hz_ = static_cast<int32_t>(rate);
  frame_.speech_type_ = AudioFrame::kNormalSpeech;
  frame_.vad_activity_ = AudioFrame::kVoiceUndetermined;
  memset(frame_.data_, 0, sizeof(frame_.data_));
}

bool CapturePath::ProcessCapturedAudio(const int16_t* samples, uint32_t samples_per_channel,
                                       uint8_t channels, uint32_t rate, uint32_t delay_ms,
                                       int32_t drift, uint32_t mic_level, uint32_t* new_mic_level) {
  GainControl* gain_control = shared_.near_end()->gain_control();
  // The gain control knows levels of 0 to 255, whatever the device's scale.
  uint32_t max_level = 0;
  int32_t level = 0;
  if (gain_control->mode() == GainControl::kAdaptiveAnalog &&
      shared_.device()->MaxMicrophoneVolume(&max_level) == 0 && max_level != 0) {
    level = static_cast<int32_t>((uint64_t{mic_level} * 255 + max_level / 2) / max_level);
    if (level > 255) {
      level = 255;
      max_level = mic_level;
    }
  } else {
    max_level = 0;
  }
  // Rounding must not look like a hand on the slider.
  if (mic_level == last_device_level_) level = last_proposed_level_;

  ReportLevel();
  if (!GenerateAudioFrame(samples, samples_per_channel, channels, rate)) return false;
  ConfigureProcessing(delay_ms, drift, level);
  const int32_t error = shared_.near_end()->ProcessStream(&frame_);
  if (error != 0) {
    ENGINE_LOG(kLogError) << "ProcessStream() error: " << error;
  }

  const int32_t proposed = gain_control->stream_analog_level();
  last_proposed_level_ = proposed;
  last_device_level_ = mic_level;
  if (proposed != level) {
    *new_mic_level =
        static_cast<uint32_t>((static_cast<uint64_t>(proposed) * max_level + 127) / 255);
    return true;
  }
  PublishStatistics();
  if (recorded_calls_ % kCallsPerCheck == 0 && recorded_calls_ > 400) CheckPace();
  return true;
}

bool CapturePath::GenerateAudioFrame(const int16_t* samples, uint32_t samples_per_channel,
                                     uint8_t channels, uint32_t rate) {
  CodecInst codec;
  if (shared_.coding()->SendCodec(&codec) != 0 || samples_per_channel > kMaxSamplesPerChannel ||
      channels < 1 || channels > 2) {
    return false;
  }
  int16_t mono[kMaxSamplesPerChannel];
  if (channels == 2 && !dual_channel_) {
    AudioFrameOps::StereoToMonoSamples(samples, static_cast<int>(samples_per_channel), mono);
    samples = mono;
    channels = 1;
  }
  if (resampler_.InitializeIfNeeded(static_cast<int>(rate), codec.plfreq, channels) != 0) {
    shared_.report().Error("TransmitMixer::GenerateAudioFrame() unable to resample form %d to %d",
                           static_cast<int>(rate), codec.plfreq);
    return false;
  }
  const int length = resampler_.Resample(samples, static_cast<int>(samples_per_channel) * channels,
                                         frame_.data_, kMaxDataSizeSamples);
  if (length < 0) {
    shared_.report().Error("TransmitMixer::GenerateAudioFrame() resampling failed");
    return false;
  }
  frame_.id_ = shared_.report().id();
  frame_.timestamp_ = 0xFFFFFFFF;
  frame_.samples_per_channel_ = length / channels;
  frame_.num_channels_ = channels;
  frame_.sample_rate_hz_ = codec.plfreq;
  frame_.speech_type_ = AudioFrame::kNormalSpeech;
  frame_.vad_activity_ = AudioFrame::kVoiceUndetermined;
  return true;
}

void CapturePath::ConfigureProcessing(uint32_t delay_ms, int32_t drift, int32_t level) {
  AudioProcessing* processing = shared_.near_end();
  LogFailure(processing->set_num_channels(frame_.num_channels_, frame_.num_channels_),
             "set_num_channels", "_recordFrame.num_channels_", frame_.num_channels_);
  LogFailure(processing->set_sample_rate_hz(frame_.sample_rate_hz_), "set_sample_rate_hz",
             "_recordFrame.sample_rate_hz_", frame_.sample_rate_hz_);
  LogFailure(processing->set_stream_delay_ms(static_cast<int32_t>(delay_ms)), "set_stream_delay_ms",
             "audio_delay_milliseconds", delay_ms);
  LogFailure(processing->gain_control()->set_stream_analog_level(level), "set_stream_analog_level",
             "current_mic_level", level);
  EchoCancellation* echo = processing->echo_cancellation();
  if (echo->is_drift_compensation_enabled()) echo->set_stream_drift_samples(drift);
}

void CapturePath::ReportLevel() {
  level_.ComputeLevel(frame_);
  smoothed_level_ = (84 * level_.Level() + 7 * smoothed_level_) / 10;
  ++level_blocks_;
  const int32_t interval = report_interval_;
  if (suppress_report_ || interval <= 0 || level_blocks_ % interval != 0) return;
  shared_.jitter_statistics().Tell([this](JitterStatisticsCallback& callback) {
    const UserVolume local{0, smoothed_level_};
    callback.OnVolumes(&local, 1, smoothed_level_);
    shared_.report().DebugInfo("Reporting near end speaker volume : %d", smoothed_level_);
  });
}

void CapturePath::PublishStatistics() {
  AudioProcessing* processing = shared_.near_end();
  const int32_t howling = processing->exception_detection()->howling_state();
  if (howling_state_ <= kHowling && howling > kHowling) {
    observer_.Tell([](AudioEngineObserver& observer) { observer.OnWarning(kHowlingEvent); });
  }
  howling_state_ = howling;
  SetStatistic(&ChatEngineStats::howling_state, howling);
  SetStatistic(&ChatEngineStats::render_capture_balance,
               processing->render_capture_balance() + 200);

  EchoCancellation* echo = processing->echo_cancellation();
  int32_t offset = 1, erl = 1, erle = 1, poor_delays = 1, quality = 1;
  if (echo->is_enabled()) {
    offset = echo->effective_delay_offset_ms();
    erl = erle = poor_delays = quality = -10;
    echo->GetEchoQuality(&erl, &erle, &poor_delays, &quality);
  }
  SetStatistic(&ChatEngineStats::echo_delay_offset_ms, offset);
  SetStatistic(&ChatEngineStats::echo_return_loss_db, erl);
  SetStatistic(&ChatEngineStats::echo_return_loss_enhancement_db, erle);
  SetStatistic(&ChatEngineStats::poor_echo_delays, poor_delays);
  SetStatistic(&ChatEngineStats::echo_delay_quality, quality);

  SetStatistic(&ChatEngineStats::half_capture_callbacks, recorded_calls_ / 2);
  SetStatistic(&ChatEngineStats::half_playout_callbacks, counters_.playout_calls / 2);
  SetStatistic(&ChatEngineStats::silent_frames, counters_.silent_frames);
  SetStatistic(&ChatEngineStats::sent_frames, counters_.framed);
  SetStatistic(&ChatEngineStats::recorded_blocks, shared_.device()->RecordedBlockCount());
  SetStatistic(&ChatEngineStats::playout_requests, shared_.device()->PlayoutRequestCount());
}

void CapturePath::CheckPace() {
  const int32_t level = shared_.near_end()->level_estimator()->RMS();
  SetStatistic(&ChatEngineStats::capture_level, level);
  const int64_t now_ms = TickTime::NowMs();
  const int64_t elapsed_ms = now_ms - checked_time_ms_;
  if (!observer_.IsSet() || elapsed_ms <= kCheckIntervalMs) return;
  const int32_t calls = recorded_calls_ - checked_calls_;
  checked_time_ms_ = now_ms;
  checked_calls_ = recorded_calls_;
  if (2 * static_cast<int64_t>(calls) > elapsed_ms) {
    shared_.report().Warning("Abnormal Record Call, %d calls in 4s", calls);
    observer_.Tell([](AudioEngineObserver& observer) { observer.OnError(kCallsTooOftenEvent); });
  }
  if (level == kFullLevel) {
    shared_.report().Warning("nearend level = %d", level);
    observer_.Tell([](AudioEngineObserver& observer) { observer.OnError(kFullLevelEvent); });
  }
}

int32_t CapturePath::EncodeAndSend() {
  if (frame_.samples_per_channel_ == 0) {
    shared_.report().Warning("EncodeAndSend() invalid audio frame");
    return -1;
  }
  frame_.id_ = shared_.report().id();
  frame_.timestamp_ = send_timestamp_;
  if (shared_.coding()->Add10MsData(frame_) != 0) {
    shared_.report().Error("EncodeAndSend() ACM encoding failed");
    return -1;
  }
  send_timestamp_ += static_cast<uint32_t>(frame_.samples_per_channel_);
  return shared_.coding()->Process();
}

}  // namespace OrvanRTC
