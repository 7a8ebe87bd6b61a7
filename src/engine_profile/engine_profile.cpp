// The process-wide profile behind one lock, and the table of device profiles.
#include "engine_profile/engine_profile.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <utility>

#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr char kSection[] = "audioEngine";

// Written under the profile's lock, read without it.
struct HotSettings {
  std::atomic<bool> external_device{false};
  std::atomic<int32_t> sample_rate{0};
  std::atomic<int32_t> cpu_power{0};
  std::atomic<bool> zuapp{false};
  std::atomic<int32_t> application_mode{0};
  std::atomic<bool> custom_rotation{false};
};
// Initialised at compile time, so a reader in another static constructor already finds the
// defaults.
constinit HotSettings hot;

// Never destroyed: a thread that did not end in time may still ask after the library's exit code.
struct Profile {
  std::mutex lock;
  JsonNode document;
  const char* fault = nullptr;  // of the text that was set last, until it is traced
};

Profile& GetProfile() {
  static Profile& profile = *new Profile;
  return profile;
}

// 0, which is the default, for rates that no sound has.
int32_t ReadSampleRate(const JsonNode& section) {
  const int32_t rate = section.GetInt("audioSampleRate", 0);
  if (rate == 0 || (rate >= 8000 && rate <= 48000)) return rate;
  Tracer(kModuleChatEngine).Error("audioSampleRate %d in the profile, only 8000 to 48000", rate);
  return 0;
}

// Every change of the document comes through here, so that hot is refreshed under the same lock.
// The change runs with the lock held and must not call ProfileInt or the like, which take it
// again. Readers of hot take no lock and may see some new values beside old ones for a moment.
template <typename Change>
void ChangeProfile(Change change) {
  Profile& profile = GetProfile();
  std::lock_guard<std::mutex> guard(profile.lock);
  change(profile.document);
  if (!profile.document.IsObject()) profile.document = JsonNode();  // a number takes no settings
  // An absent section gives an empty node, and each setting below then falls back to its default.
  JsonNode section = profile.document.GetObject(kSection, false);
  hot.external_device = section.GetBool("useAudioExternalDevice", false);
  hot.sample_rate = ReadSampleRate(section);
  hot.cpu_power = section.GetInt("cpuPower", 0);
  hot.zuapp = section.GetBool("zuapp", false);
  hot.application_mode = section.GetInt("applicationMode", 0);
  hot.custom_rotation = section.GetBool("customRotation", false);
}

// Goes by way of a merge, which replaces a present member: "cpuPower" with 2 becomes
// {"audioEngine":{"cpuPower":2}}.
template <typename Value>
void SetMember(const char* key, Value value) {
  JsonNode fragment;
  fragment.GetObject(kSection, true).Set(key, value);
  MergeChatEngineProfile(std::move(fragment));
}

struct DeviceProfile {
  const char* key;
  const char* fragment;
};

constexpr DeviceProfile kDeviceProfiles[] = {
    {"Windows", "{\"audioEngine\":{\"magicId\":3000,  \"hwAPM\": true, \"AESforSpeaker\": false}}"},
    {"Parallels Software", "{\"audioEngine\":{\"magicId\":3001,  \"AESforSpeaker\": false}}"},
    {"Xiaomi Inc/Mipad2", "{\"audioEngine\":{\"magicId\":3002,  \"AESforSpeaker\": false}}"},
    {"Microsoft Corporation/Surface",
     "{\"audioEngine\":{\"magicId\":3003,  \"AESforSpeaker\": false}}"},
};

}  // namespace

int32_t SetChatEngineProfile(const char* text) {
  JsonNode other(text);  // parsed, and the old document freed, without the lock
  const char* fault = nullptr;
  // A null text empties the profile without counting as a fault.
  if (text && !other.HasObject(kSection)) {
    fault = other.IsValid() ? "has no \"audioEngine\"" : "does not parse";
  }
  ChangeProfile([&](JsonNode& document) {
    // A swap and no move: a move would free the old document right here, under the lock.
    std::swap(document, other);
    // Set under the document's lock, even when null, so that the fault of an earlier text does not
    // outlive it.
    GetProfile().fault = fault;
  });
  return 0;
}

void TraceProfileFault() {
  Profile& profile = GetProfile();
  const char* fault = nullptr;
  {
    std::lock_guard<std::mutex> guard(profile.lock);
    // Taken and cleared in one step, so that of several callers one traces it; the tracing waits
    // until the lock is released.
    fault = std::exchange(profile.fault, nullptr);
  }
  if (!fault) return;
  Tracer(kModuleChatEngine).Error("the profile %s: all settings have their defaults", fault);
}

// Parses before the lock is taken; a text that fails gives an empty node, which merges nothing.
int32_t MergeChatEngineProfile(const char* text) { return MergeChatEngineProfile(JsonNode(text)); }

int32_t MergeChatEngineProfile(JsonNode fragment) {
  ChangeProfile([&](JsonNode& document) { document.Merge(std::move(fragment)); });
  return 0;
}

void SetProfile(const char* key, bool value) { SetMember(key, value); }
void SetProfile(const char* key, int32_t value) { SetMember(key, value); }
void SetProfile(const char* key, const char* value) { SetMember(key, value); }

bool ProfileBool(const char* key, bool default_value) {
  Profile& profile = GetProfile();
  std::lock_guard<std::mutex> guard(profile.lock);
  // GetObject returns a view into the document, not a copy, so the lock must last until the value
  // has been read.
  return profile.document.GetObject(kSection, false).GetBool(key, default_value);
}

int32_t ProfileInt(const char* key, int32_t default_value) {
  Profile& profile = GetProfile();
  std::lock_guard<std::mutex> guard(profile.lock);
  return profile.document.GetObject(kSection, false).GetInt(key, default_value);
}

std::string ProfileString(const char* key, const char* default_value) {
  Profile& profile = GetProfile();
  std::lock_guard<std::mutex> guard(profile.lock);
  // The string is copied into the result before the guard lets go; the pointer from GetString
  // would not outlive a change of the profile.
  return profile.document.GetObject(kSection, false).GetString(key, default_value);
}

int32_t GetProfileMagicId() { return ProfileInt("magicId", 0); }

bool ProfileUsesExternalAudioDevice() { return hot.external_device; }
int32_t ProfileAudioSampleRate() { return hot.sample_rate; }
int32_t ProfileCpuPower() { return hot.cpu_power; }
bool ProfileIsZuapp() { return hot.zuapp; }
int32_t ProfileApplicationMode() { return hot.application_mode; }
bool ProfileCustomRotation() { return hot.custom_rotation; }

const char* FindDeviceProfile(const char* device) {
  if (!device || !*device) return nullptr;
  const DeviceProfile* best = nullptr;
  size_t best_length = 0;
  for (const DeviceProfile& row : kDeviceProfiles) {
    size_t length = strlen(row.key);
    // The longest key that begins the device text wins, whatever the order of the rows; "Windows
    // 11" finds the row "Windows". Case counts.
    if (length > best_length && strncmp(device, row.key, length) == 0) {
      best = &row;
      best_length = length;
    }
  }
  constexpr Tracer trace(kModuleChatEngine);
  if (!best) {
    trace.Info("found 'NULL' device: '%s'", device);
    return nullptr;
  }
  trace.Info("found '%s' for device '%s'", best->key, device);
  return best->fragment;
}

}  // namespace OrvanRTC
