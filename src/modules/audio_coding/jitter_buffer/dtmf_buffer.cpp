// Parses telephone events, and answers which one sounds at a given time.
#include "modules/audio_coding/jitter_buffer/dtmf_buffer.h"

#include <algorithm>
#include <iterator>

#include "common/byte_order.h"
#include "modules/audio_coding/jitter_buffer/packet.h"

namespace OrvanRTC {
namespace {

// Keeps telephone events in a list sorted by start time and tells which one covers a given moment.
// ParseEvent decodes a payload without judging its values, InsertEvent checks them and merges
// repeats of the same event, and EventAt walks the list from the oldest, removing what is finished
// on the way. The sorting matters because EventAt takes the following entry as the end of an event
// whose own end has not been signalled.
bool OlderFirst(const DtmfEvent& a, const DtmfEvent& b) {
  if (a.timestamp == b.timestamp) return a.event_no < b.event_no;
  return IsOlderTimestamp(a.timestamp, b.timestamp);
}

}  // namespace

int DtmfBuffer::ParseEvent(uint32_t rtp_timestamp, const uint8_t* payload, int length,
                           DtmfEvent* event) {
  if (payload == nullptr || event == nullptr) return kInvalidPointer;
  if (length < 4) return kPayloadTooShort;
  BigEndianReader reader({payload, 4});
  event->event_no = reader.Read8();
  const uint8_t end_and_volume = reader.Read8();
  // The top bit marks the end and the low six bits are the volume; bit 0x40 is ignored. 0x8A is an
  // ended event at volume 10.
  event->end_bit = (end_and_volume & 0x80) != 0;
  event->volume = end_and_volume & 0x3F;
  event->duration = reader.Read16();
  event->timestamp = rtp_timestamp;
  return kOK;
}

int DtmfBuffer::InsertEvent(const DtmfEvent& event) {
  if (event.event_no < 0 || event.event_no > 15 || event.volume < 0 || event.volume > 36 ||
      event.duration < 1 || event.duration > 65535) {
    return kInvalidEventParameters;
  }
  // A key that is held sends its event again and again, ever longer.
  for (DtmfEvent& stored : events_) {
    if (stored.event_no != event.event_no || stored.timestamp != event.timestamp) continue;
    // The duration is updated before the end bit, so the packet that ends the event still counts.
    // After that the duration is fixed, even if an older repeat arrives late.
    if (!stored.end_bit) stored.duration = std::max(stored.duration, event.duration);
    stored.end_bit = stored.end_bit || event.end_bit;
    return kOK;
  }
  events_.push_back(event);
  events_.sort(OlderFirst);
  return kOK;
}

bool DtmfBuffer::EventAt(uint32_t current_timestamp, DtmfEvent* event) {
  for (auto it = events_.begin(); it != events_.end();) {
    const auto next = std::next(it);
    // Relative to the event's start, so that nothing wraps.
    const auto now = static_cast<int32_t>(current_timestamp - it->timestamp);
    int32_t end = it->duration;
    bool next_available = false;
    if (!it->end_bit) {
      // Without an end the event is assumed to go on for 70 ms past its last known duration, but
      // not into the next event. At 8000 Hz a duration of 800 lasts until 1360.
      end += max_extrapolation_samples_;
      if (next != events_.end()) {
        end = std::min(end, static_cast<int32_t>(next->timestamp - it->timestamp));
        next_available = true;
      }
    }

    if (now < 0) {  // not yet
      it = next;
      continue;
    }
    const bool over = now > end;
    if (!over || !next_available) {
      if (event != nullptr) *event = *it;
      // The event is copied out before it is erased. One that has ended goes with its last 10 ms
      // frame: with duration 800 at 8000 Hz that is the call at 720. One that is already over is
      // reported a last time.
      if (over || (it->end_bit && now + frame_length_samples_ >= end)) events_.erase(it);
      return true;
    }
    // Reached when an event without an end bit has run out and another follows, which is then
    // tried in the same call.
    it = events_.erase(it);
  }
  return false;
}

int DtmfBuffer::SetSampleRate(int sample_rate_hz) {
  if (sample_rate_hz != 8000 && sample_rate_hz != 16000 && sample_rate_hz != 32000 &&
      sample_rate_hz != 48000) {
    // The previous lengths stay in force, in the constructor those for 8000 Hz.
    return kInvalidSampleRate;
  }
  max_extrapolation_samples_ = sample_rate_hz * 7 / 100;
  frame_length_samples_ = sample_rate_hz / 100;
  return kOK;
}

}  // namespace OrvanRTC
