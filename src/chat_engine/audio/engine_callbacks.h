// What the audio engine tells the audio facade, and through it the host.
#ifndef CHAT_ENGINE_AUDIO_ENGINE_CALLBACKS_H_
#define CHAT_ENGINE_AUDIO_ENGINE_CALLBACKS_H_

#include <chat_engine/audio_facade.h>

#include <cstddef>
#include <cstdint>

#include "modules/rtp_rtcp/transport.h"

namespace OrvanRTC {

class AudioEngineObserver {
 public:
  virtual void OnDeviceEvent(int32_t code) = 0;
  virtual void OnError(int32_t code) = 0;
  virtual void OnWarning(int32_t code) = 0;
  virtual void OnDeviceChange(const char* device_id, int32_t kind, int32_t state) = 0;
  virtual void OnCallInterrupted(bool interrupted) = 0;
  virtual void OnEvent(int32_t category, int32_t code) = 0;
  virtual void OnRouteChange(int32_t route) = 0;
  virtual ~AudioEngineObserver() = default;
};

// One user's reception over 200 blocks. The host gets the first 36 bytes; their meaning is that of
// AudioReceiveStats.
struct ReceptionReport {
  AudioReceiveStats host;
  int32_t average_delay_ms;
  uint16_t loss_percent;
  uint16_t lost_redundant_frames;
  uint16_t preemptive_percent;
  uint16_t accelerate_percent;
  int32_t waiting_times_ms[4];  // mean, median, minimum, maximum; -1 when there were none
  int32_t unused[4];
  int32_t reserved[4];
};
static_assert(sizeof(ReceptionReport) == 96);
static_assert(offsetof(ReceptionReport, average_delay_ms) == 36);
static_assert(offsetof(ReceptionReport, waiting_times_ms) == 48);

class JitterStatisticsCallback {
 public:
  virtual int32_t OnReceptionReport(uint32_t uid, const ReceptionReport& report) = 0;
  virtual int32_t OnPull(uint32_t uid, int64_t time_ms, int32_t reserved) = 0;
  virtual int32_t OnRecapAvailability(const uint8_t* available, int32_t count) = 0;
  virtual int32_t OnVolumes(const UserVolume* volumes, int32_t count, int32_t total) = 0;
  virtual ~JitterStatisticsCallback() = default;
};

// Takes packets of the engine's own payload format.
class ChETransport {
 public:
  virtual int32_t SendPacket(const uint8_t* data, uint32_t length, uint8_t payload_type,
                             int32_t frame_kind, uint32_t timestamp) = 0;
  virtual ~ChETransport() = default;
};

}  // namespace OrvanRTC

#endif  // CHAT_ENGINE_AUDIO_ENGINE_CALLBACKS_H_
