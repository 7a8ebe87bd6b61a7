// Several engines in one process, each with a microphone and a speaker of its own, joined by a
// network that delays, shakes and loses packets.
#ifndef TESTS_CALLS_CALL_ROOM_H_
#define TESTS_CALLS_CALL_ROOM_H_

#include <chat_engine/chat_engine.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "examples/call_figures.h"

namespace OrvanRTC {

struct RoomPacket {
  uint32_t from;
  std::vector<uint8_t> data;
  uint8_t payload_type;
  uint32_t timestamp;
  uint16_t sequence_number;
};

struct RoomNetwork {
  double loss_percent = 0;
  int delay_ms = 0;  // without delay and jitter, packets arrive on the sender's thread
  int jitter_ms = 0;

  // What is sent meanwhile is lost, or arrives at once at the end.
  struct Outage {
    double from_seconds;
    int length_ms;
    bool loses;
  };
  std::vector<Outage> outages = {};
};

class CallRoom;

class Caller final : public HostAudioTransport, public HostEventHandler, public HostStatsObserver {
 public:
  Caller(CallRoom* room, uint32_t uid, const std::string& profile, int rate);
  ~Caller();
  Caller(const Caller&) = delete;

  bool Start();
  void Stop();
  // Recorded speech of a language, at a level of SpeechLevel in call_figures.h.
  void Say(const std::string& language, double level_dbfs, double from_seconds, double seconds);
  Sound Said() const { return {rate, said}; }
  Sound Heard() const { return {rate, heard}; }
  AudioFacade* audio() { return engine->GetAudioFacade(); }

  int32_t SendAudioPacket(const uint8_t* data, uint32_t length, uint8_t payload_type, int32_t kind,
                          uint32_t timestamp, uint16_t sequence_number) override;

  const uint32_t uid;
  const std::string microphone, speaker;
  const int rate;
  ChatEngine* engine = nullptr;
  std::vector<int16_t> said;   // silence afterwards
  std::vector<int16_t> heard;  // begins when `said` does
  std::atomic<int> packets_sent{0};

 private:
  friend CallRoom;
  CallRoom* const room_;
  size_t spoken_ = 0;
};

class CallRoom {
 public:
  // One caller for each rate, at which its devices run.
  // on_packet sees every packet first, on the senders' threads, until the room is deleted.
  CallRoom(const std::string& profile, const std::vector<int>& rates, RoomNetwork network = {},
           std::function<void(const RoomPacket&)> on_packet = {});
  ~CallRoom();

  std::vector<std::unique_ptr<Caller>> callers;  // user 1 is the first one

  // Moves sound into the microphones and out of the speakers. The first call sets the beginning of
  // what is said and heard.
  void Run(double seconds);

  void Send(RoomPacket packet);

 private:
  using Clock = std::chrono::steady_clock;
  // When a packet that is sent now arrives; before now when it is lost. Needs the lock.
  Clock::time_point Arrival();
  void Deliver(const RoomPacket& packet);
  void CarryPackets();

  const RoomNetwork network_;
  const std::function<void(const RoomPacket&)> on_packet_;
  std::atomic<Clock::time_point> begin_{};

  std::shared_mutex present_lock_;  // held while packets are handed over
  std::map<uint32_t, AudioFacade*> present_;

  std::mutex lock_;  // the rest
  std::condition_variable changed_;
  std::multimap<Clock::time_point, RoomPacket> under_way_;
  std::mt19937 random_{1};
  bool stop_ = false;
  std::thread carrier_;
};

}  // namespace OrvanRTC

#endif  // TESTS_CALLS_CALL_ROOM_H_
