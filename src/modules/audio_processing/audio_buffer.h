// The working copy of one 10 ms frame: its channels apart, at 32000 Hz also in two bands, which the
// components read and write in place.
#ifndef MODULES_AUDIO_PROCESSING_AUDIO_BUFFER_H_
#define MODULES_AUDIO_PROCESSING_AUDIO_BUFFER_H_

#include <cstdint>
#include <vector>

namespace OrvanRTC {

class AudioFrame;

class AudioBuffer {
 public:
  static constexpr int32_t kMaxSamplesPerChannel = 320;
  static constexpr int32_t kMaxSamplesPerSplitChannel = 160;

  AudioBuffer(int32_t max_num_channels, int32_t samples_per_channel);
  AudioBuffer(const AudioBuffer&) = delete;
  AudioBuffer& operator=(const AudioBuffer&) = delete;

  // A mono frame is worked on in place: it must live until InterleaveTo.
  void DeinterleaveFrom(AudioFrame* frame);
  // Writes the voice activity, and the samples when they were changed.
  void InterleaveTo(AudioFrame* frame, bool data_changed) const;

  // Two channels to one, the mean of both.
  void MixToMono();
  void MixLowPassToMono();  // into mixed_low_band
  void CopyLowPassToReference();

  // Between the full band and the two bands of every channel; only at 320 samples per channel.
  void SplitIntoBands();
  void MergeBands();

  int16_t* data(int32_t channel);
  int16_t* low_band(int32_t channel);     // 0..8 kHz; the full band when there is only one
  int16_t* high_band(int32_t channel);    // 8..16 kHz, or null
  const int16_t* mixed_low_band() const;  // after MixLowPassToMono
  const int16_t* low_band_reference(int32_t channel) const;  // null without CopyLowPassToReference

  int32_t num_channels() const { return num_channels_; }
  int32_t samples_per_channel() const { return samples_per_channel_; }
  int32_t samples_per_split_channel() const { return samples_per_split_channel_; }
  // The frame's energy is 0. No frame here has its energy computed, so this is never true.
  bool is_muted() const { return is_muted_; }
  void set_activity(int32_t activity) { activity_ = activity; }  // AudioFrame::VoiceActivity

 private:
  struct SplitChannel {
    int16_t low_band[kMaxSamplesPerSplitChannel] = {};
    int16_t high_band[kMaxSamplesPerSplitChannel] = {};
    int32_t analysis_state1[6] = {};
    int32_t analysis_state2[6] = {};
    int32_t synthesis_state1[6] = {};
    int32_t synthesis_state2[6] = {};
  };
  struct Channel {
    int16_t samples[kMaxSamplesPerChannel] = {};
  };

  const int32_t max_num_channels_;
  const int32_t samples_per_channel_;
  const int32_t samples_per_split_channel_;
  int32_t num_channels_ = 0;
  bool has_mixed_low_band_ = false;
  bool data_was_mixed_ = false;
  bool reference_copied_ = false;
  bool is_muted_ = false;
  int32_t activity_;
  int16_t* data_ = nullptr;                   // the samples of a mono frame
  std::vector<Channel> channels_;             // with room for more than one
  std::vector<SplitChannel> split_channels_;  // at 320 samples per channel
  Channel mixed_low_band_;
  std::vector<Channel> low_band_reference_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_AUDIO_BUFFER_H_
