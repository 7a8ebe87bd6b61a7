// Finds sound endpoints and reads their names and ids. Both are UTF-8 texts that fit a host's
// buffer: cut at a character boundary to 127 bytes, so that a cut id still finds its endpoint.
#ifndef MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_ENDPOINTS_H_
#define MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_ENDPOINTS_H_

#include <cstdint>
#include <string>

#include "modules/audio_device/audio_device_defines.h"
#include "platform/com_pointer.h"
#include "platform/core_audio.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {

// A failure is traced with its code and the system's text.
bool ComSucceeded(Tracer trace, HRESULT result);

std::string WideToDeviceText(const WCHAR* text);
// Clears the rest of the host's buffer of kDeviceTextSize bytes.
void CopyDeviceText(const std::string& text, char* out);

constexpr ERole EndpointRole(WindowsDeviceType role) {
  return role == kDefaultDevice ? eConsole : eCommunications;
}

class CoreAudioEndpoints {
 public:
  explicit CoreAudioEndpoints(Tracer trace);  // the module's, for the trace

  // Null when the system has none.
  IMMDeviceEnumerator* enumerator() const { return enumerator_.get(); }

  // Active endpoints only. -1 or null when there is no such endpoint or a call fails.
  int32_t Count(EDataFlow flow) const;
  ComPointer<IMMDevice> ByIndex(EDataFlow flow, UINT index) const;
  ComPointer<IMMDevice> ById(EDataFlow flow, const std::string& endpoint_id) const;
  ComPointer<IMMDevice> Default(EDataFlow flow, ERole role) const;
  static constexpr int32_t kLookFailed = -2;  // it may be there
  int32_t IndexOf(EDataFlow flow, const std::string& endpoint_id,
                  ComPointer<IMMDevice>* found = nullptr) const;

  // False: the text reads "<Device not available>".
  bool ReadName(IMMDevice& device, std::string* name) const;
  bool ReadId(IMMDevice& device, std::string* endpoint_id) const;

 private:
  ComPointer<IMMDeviceCollection> Active(EDataFlow flow) const;

  const Tracer trace_;
  ComPointer<IMMDeviceEnumerator> enumerator_;
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_DEVICE_WIN_CORE_AUDIO_ENDPOINTS_H_
