// Runs the voice detector over decoded blocks, in the frame lengths that it knows.
#include "modules/audio_coding/jitter_buffer/post_decode_vad.h"

#include "common_audio/signal_processing/signal_processing.h"
#include "common_audio/vad/vad.h"

namespace OrvanRTC {
namespace {

constexpr int kVadMode = 2;
constexpr int kRestartAfterCalls = 3000;
constexpr int kFaintPeak = 325;
constexpr float kFaintEnergy = 1.049f;  // per sample, with each square shifted right by 10

}  // namespace

PostDecodeVad::~PostDecodeVad() {
  if (detector_ != nullptr) RtcVad_Free(detector_);
}

void PostDecodeVad::Enable() {
  if (detector_ == nullptr && RtcVad_Create(&detector_) != 0) {
    detector_ = nullptr;
    enabled_ = false;
    running_ = false;
    return;
  }
  Restart();
  enabled_ = true;
}

void PostDecodeVad::Init(int sample_rate_hz) {
  sample_rate_hz_ = sample_rate_hz;
  Restart();
}

void PostDecodeVad::Restart() {
  running_ = false;
  if (detector_ == nullptr) return;
  RtcVad_Init(detector_);
  RtcVad_SetMode(detector_, kVadMode);
  running_ = true;
}

void PostDecodeVad::Update(const int16_t* signal, int length, AudioDecoder::SpeechType speech_type,
                           bool sid_frame, int sample_rate_hz) {
  if (detector_ == nullptr || !enabled_) return;
  if (speech_type == AudioDecoder::kComfortNoise || sid_frame) {
    active_speech_ = true;
    sid_interval_counter_ = 0;
  } else if (!running_) {
    ++sid_interval_counter_;
  }
  if (sid_interval_counter_ >= kRestartAfterCalls) Restart();

  if (length == 0) activity_class_ = kNormalSpeech;
  if (length <= 0) return;

  if (running_) {
    active_speech_ = false;
    int position = 0;
    for (const int frame_ms : {30, 20, 10}) {
      const int frame_length = sample_rate_hz * frame_ms / 1000;
      for (; length - position >= frame_length; position += frame_length) {
        if (RtcVad_Process(detector_, sample_rate_hz, signal + position, frame_length) == 1) {
          active_speech_ = true;
        }
      }
    }
  }
  if (sid_frame) return;
  if (!active_speech_) {
    activity_class_ = kNoSpeech;
    return;
  }
  const auto energy = static_cast<uint32_t>(SplDotProductScaled(signal, signal, length, 10));
  const bool faint = SplMaxAbsW16(signal, length) < kFaintPeak &&
                     static_cast<float>(energy) / static_cast<float>(length) < kFaintEnergy;
  activity_class_ = faint ? kFaintSpeech : kNormalSpeech;
}

}  // namespace OrvanRTC
