// Ramps, energies and weights of frames that are mixed.
#ifndef MODULES_AUDIO_CONFERENCE_MIXER_FRAME_MIXING_H_
#define MODULES_AUDIO_CONFERENCE_MIXER_FRAME_MIXING_H_

#include <cstdint>
#include <span>

namespace OrvanRTC {

class AudioFrame;

// Over the first 80 samples of a frame; a frame that ramps out is silent behind them.
void RampIn(AudioFrame* frame);
void RampOut(AudioFrame* frame);

uint64_t Energy(const AudioFrame& frame);

// One gain a frame from its noise; the noisiest senders give way a little, never below 0.01.
void ComputeMixGains(std::span<const float> weights, std::span<float> gains);

// Adds half of the frame, scaled, with saturation. A mono frame goes into both channels.
void AddToMix(AudioFrame* mix, AudioFrame* frame, float gain);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CONFERENCE_MIXER_FRAME_MIXING_H_
