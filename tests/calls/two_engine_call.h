// A call between two engines on simulated devices, each in a process of its own, joined by a
// socket. The test's own process stays free of engines, so that calls can run side by side.
#ifndef TESTS_CALLS_TWO_ENGINE_CALL_H_
#define TESTS_CALLS_TWO_ENGINE_CALL_H_

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <vector>

constexpr int kCallRate = 16000;

// What one side brings into the call.
struct CallSide {
  std::string profile;        // JSON
  std::vector<int16_t> said;  // 16 kHz; silence afterwards

  // The way from the speaker into the microphone, from the given second on.
  struct Room {
    double from_seconds;
    int echo_delay_ms;
    float echo_gain;
  };
  std::vector<Room> rooms;
};

// What one side lived through, in seconds since its devices started.
struct CallExperience {
  std::vector<int16_t> heard;  // at the speaker, 16 kHz

  struct Figures {
    float speaker_db, microphone_db;  // volumes of the devices
    int32_t echo_return_loss_db;      // as the engine states it
    int32_t echo_delay_offset_ms;
  };
  std::vector<Figures> figures;  // once a second; the first is of second 1
};

class TwoEngineCall {
 public:
  TwoEngineCall(const CallSide& a, const CallSide& b, double seconds);
  ~TwoEngineCall();
  TwoEngineCall(const TwoEngineCall&) = delete;

  // Waits for the end. An empty experience is of an engine that did not start.
  const CallExperience& a() { return Finish(0); }
  const CallExperience& b() { return Finish(1); }

 private:
  const CallExperience& Finish(int side);

  int reports_[2] = {-1, -1};
  pid_t processes_[2] = {-1, -1};
  CallExperience experiences_[2];
};

#endif  // TESTS_CALLS_TWO_ENGINE_CALL_H_
