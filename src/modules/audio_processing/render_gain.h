// Some devices play too loud, or too softly, on some of their routes.
#ifndef MODULES_AUDIO_PROCESSING_RENDER_GAIN_H_
#define MODULES_AUDIO_PROCESSING_RENDER_GAIN_H_

#include <cstdint>

namespace OrvanRTC {

// Of a device model on an audio route (see ProcessingContext::routing); 1 for all others.
float RenderGain(int32_t magic_id, int32_t routing);

// Limits the products to 30000 on both sides and truncates them.
void ScaleSamplesWithClip(int16_t* samples, int32_t count, float factor);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_RENDER_GAIN_H_
