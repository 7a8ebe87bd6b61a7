// Of all that two microphones hear, lets through the talker who speaks from the target direction.
#ifndef MODULES_AUDIO_PROCESSING_BSS_BSS_H_
#define MODULES_AUDIO_PROCESSING_BSS_BSS_H_

#include <cstdint>

namespace OrvanRTC {

struct Bss;

constexpr int32_t kBssBlock = 160;  // samples, at 16000 Hz

// All return 0 or a negative number.
int32_t Bss_Create(Bss** instance);
int32_t Bss_Free(Bss* instance);
int32_t Bss_Init(Bss* instance);
// One block of each microphone. The output, which may be mic0, is 96 samples late and six times as
// loud.
int32_t Bss_Process(Bss* instance, const int16_t* mic0, const int16_t* mic1, int16_t* out);

// Both take effect when the target direction is next set by what is heard.
int32_t Bss_SetTargetAngle(Bss* instance, float degrees);     // 0..180, 0 on the side of mic0
int32_t Bss_SetMicSpacing(Bss* instance, float centimetres);  // above 3, up to 30
int32_t Bss_SetDoaTracking(Bss* instance, bool enable);       // follow whoever speaks
float Bss_Ratio(const Bss* instance);  // smoothed, of output to input: 1 while the target speaks

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_PROCESSING_BSS_BSS_H_
