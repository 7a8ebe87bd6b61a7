// Telephone events (RFC 4733) that wait to be played.
#ifndef MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_BUFFER_H_
#define MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_BUFFER_H_

#include <cstdint>
#include <list>

namespace OrvanRTC {

struct DtmfEvent {
  uint32_t timestamp = 0;
  int event_no = 0;  // 0 to 15
  int volume = 0;    // attenuation, 0 to 36 dB
  int duration = 0;  // timestamp units, 1 to 65535
  bool end_bit = false;
};

class DtmfBuffer {
 public:
  enum Result {
    kOK = 0,
    kInvalidPointer = 1,
    kPayloadTooShort = 2,
    kInvalidEventParameters = 3,
    kInvalidSampleRate = 4,
  };

  explicit DtmfBuffer(int sample_rate_hz) { SetSampleRate(sample_rate_hz); }

  static int ParseEvent(uint32_t rtp_timestamp, const uint8_t* payload, int length,
                        DtmfEvent* event);

  void Flush() { events_.clear(); }
  int InsertEvent(const DtmfEvent& event);
  // The event that sounds at this time; event may be null.
  bool EventAt(uint32_t current_timestamp, DtmfEvent* event);
  int Length() const { return static_cast<int>(events_.size()); }
  bool Empty() const { return events_.empty(); }
  int SetSampleRate(int sample_rate_hz);

 private:
  int max_extrapolation_samples_ = 560;  // 70 ms
  int frame_length_samples_ = 80;        // 10 ms
  std::list<DtmfEvent> events_;          // oldest first
};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_JITTER_BUFFER_DTMF_BUFFER_H_
