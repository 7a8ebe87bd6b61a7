// The engine profile: one JSON document for the process, from which every module reads its
// settings. Safe from any thread; each call is one whole access.
#ifndef ENGINE_PROFILE_ENGINE_PROFILE_H_
#define ENGINE_PROFILE_ENGINE_PROFILE_H_

#include <cstdint>
#include <string>

#include "engine_profile/json_node.h"

namespace OrvanRTC {

// A text that does not parse leaves an empty profile. Always 0.
int32_t SetChatEngineProfile(const char* text);
// Says, once, when the text that was set last holds no settings. For a moment at which the trace
// runs: a host may start that after it has set the profile.
void TraceProfileFault();
// A text that does not parse changes nothing. Always 0.
int32_t MergeChatEngineProfile(const char* text);
int32_t MergeChatEngineProfile(JsonNode fragment);
// Replaces one member of "audioEngine".
void SetProfile(const char* key, bool value);
void SetProfile(const char* key, int32_t value);
void SetProfile(const char* key, const char* value);

// A member of "audioEngine", or the default when it is absent or of another type.
bool ProfileBool(const char* key, bool default_value);
int32_t ProfileInt(const char* key, int32_t default_value);
std::string ProfileString(const char* key, const char* default_value);
int32_t GetProfileMagicId();  // device-model number, 0 when unknown

// Settings that are asked for with every block or packet: one load, no lock.
bool ProfileUsesExternalAudioDevice();
int32_t ProfileAudioSampleRate();
int32_t ProfileCpuPower();
bool ProfileIsZuapp();
int32_t ProfileApplicationMode();
bool ProfileCustomRotation();

// The profile fragment for a device text (manufacturer/product), or null. Never freed.
const char* FindDeviceProfile(const char* device);

}  // namespace OrvanRTC

#endif  // ENGINE_PROFILE_ENGINE_PROFILE_H_
