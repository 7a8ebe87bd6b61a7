// Looping, volume and conversion of the far-end file.
#include "chat_engine/audio/far_end_file.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "common/numbers.h"
#include "modules/audio_processing/audio_processing.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

int32_t FarEndFile::Start(const char* path, int32_t loops, bool inject, bool replace) {
  // Opened before the lock, for which the render thread waits.
  std::unique_ptr<AudioFileReader> reader = CreateMediaFileReader();
  if (!reader || !path || !reader->Open(path)) return -1;
  std::lock_guard<std::mutex> guard(lock_);
  // The old reader moves into the local variable, which is declared before the guard and so
  // destroyed after the lock is released. Closing the old file therefore does not hold up the
  // render thread.
  std::swap(reader_, reader);
  playing_ = true;
  loops_left_ = loops;
  loops_for_ever_ = loops == -1;
  inject_ = inject;
  inject_adds_ = !replace;
  return reader_->LengthMs();
}

void FarEndFile::Stop() {
  Tracer(kModuleAudioEngine).Info("OutputMixer::StopRenderFarendAudioFile()");
  // Has to stand before the guard, so that the reader is destroyed only after unlocking.
  std::unique_ptr<AudioFileReader> reader;
  std::lock_guard<std::mutex> guard(lock_);
  std::swap(reader_, reader);
  playing_ = false;
}

void FarEndFile::Pause(bool pause) {
  Tracer(kModuleAudioEngine).Info("OutputMixer::PauseRenderFarendAudioFile()");
  std::lock_guard<std::mutex> guard(lock_);
  // Without a file, resuming leaves this false. PlayBlock() uses reader_ unchecked and relies on
  // that.
  playing_ = !pause && reader_;
}

void FarEndFile::SetMode(bool replace) {
  std::lock_guard<std::mutex> guard(lock_);
  inject_adds_ = !replace;
}

void FarEndFile::SetVolume(int32_t percent) {
  std::lock_guard<std::mutex> guard(lock_);
  volume_ = static_cast<float>(percent) / 100;
}

// At the end the file begins anew at once, so that loops have no gap. False when it is over.
bool FarEndFile::ReadBlock() {
  if (reader_->Read10Ms(block_)) return true;
  // Counts plays, not repeats. With 3, the ends of the file leave 2, 1 and 0, and the third is the
  // last. 0 and 1 both play once.
  if (!loops_for_ever_ && --loops_left_ <= 0) return false;
  if (!reader_->Rewind() || !reader_->Read10Ms(block_)) {
    // When the file cannot be read from its start, a silent block stands in and playback stays on.
    std::fill(std::begin(block_), std::end(block_), int16_t{0});
  }
  return true;
}

bool FarEndFile::Play(AudioFrame* frame) {
  bool inject, inject_adds;
  {
    std::lock_guard<std::mutex> guard(lock_);
    if (!playing_ || !PlayBlock(frame)) return false;
    inject = inject_;
    inject_adds = inject_adds_;
  }
  // Done after unlocking, with the flags copied under the lock, so host threads do not wait for
  // the near end.
  if (inject) Inject(*frame, inject_adds);
  return true;
}

bool FarEndFile::PlayBlock(AudioFrame* frame) {
  if (!ReadBlock()) {
    reader_.reset();
    playing_ = false;
    return false;
  }
  // Counts the samples of all channels together, hence the division by channels below.
  const int32_t count = reader_->SamplesPer10Ms();
  if (volume_ != 1) {
    for (int32_t i = 0; i < count; ++i) {
      // At 50 percent a sample of 1001 becomes 500.5 and is rounded away from zero to 501.
      block_[i] = FloatToInt16(std::round(static_cast<float>(block_[i]) * volume_));
    }
  }
  const int32_t channels = reader_->Channels();
  const int result =
      Resample(block_, count / channels, channels, reader_->SampleRate(), frame->data_,
               kMaxDataSizeSamples, frame->num_channels_, frame->sample_rate_hz_, &resampler_);
  if (result < 0) {
    Tracer(kModuleAudioEngine).Info("OutputMixer::MixAudioFileOnFarend(), resample error");
    // Only this block is lost: the file has moved on, playing_ stays true and the next call tries
    // again.
    return false;
  }
  frame->samples_per_channel_ = frame->sample_rate_hz_ / 100;
  return true;
}

void FarEndFile::Inject(const AudioFrame& frame, bool adds) {
  // Room for 10 ms at 48 kHz, so a stereo frame must not have more samples per channel than that.
  // A mono frame is passed on without a copy.
  int16_t mono[480];
  const int16_t* samples = frame.data_;
  if (frame.num_channels_ == 2) {
    AudioFrameOps::StereoToMonoSamples(frame.data_, frame.samples_per_channel_, mono);
    samples = mono;
  }
  near_end_->InjectCaptureAudio(samples, frame.samples_per_channel_, frame.sample_rate_hz_, adds);
}

}  // namespace OrvanRTC
